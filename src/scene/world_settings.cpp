/*
 * Loads and saves five groups of world settings as plain runs of fields in a stream. The Write
 * methods put out one layout, the newest, without any version test. Where a layout has grown, Read
 * asks the stream for its version and mostly skips what older layouts lack, so a skipped field
 * keeps the value it had. Fields are told apart by position alone, which is why Read must take
 * them in the order in which Write puts them. Reading and resetting also raise the change
 * counters, by which users of the settings notice new values.
 */
#include "scene/world_settings.h"

#include <algorithm>

#include "core/persist_context.h"

namespace {
// The default of the first versions, which was far too large.
constexpr float kOldRenderDistance = 170688.0f;

// Reads a mode from a byte; ignores values beyond the last mode.
void ReadMode(CZIStream& stream, uint32_t max, uint32_t* mode) {
    // The test below is value < max, so max is the number of modes: with 4, the values 0 to 3 are
    // taken and 4 is dropped. A failed read leaves *mode as it was, too.
    uint32_t value = 0;
    if (!ZFailed(stream.ReadBoundedValue(max, &value)) && value < max) *mode = value;
}
}  // namespace

// Render settings.

void CZRTRenderSettings::SetMode(uint32_t mode) {
    // Setting the current mode again returns early as well, so the counter moves only for a real
    // change. It is the second counter because the view mode doesn't affect tracing.
    if (mode == m_viewMode || mode == kZViewDefault || mode == kZViewRayTraced) return;
    m_viewMode = mode;
    ++m_secondChangeCount;
}

// The defaults of a new world, except for the object lighting and the step time. The shadow tests stay as
// they are.
void CZRTRenderSettings::ResetForOldStream() {
    // Starts from a fresh object, so fields not named here return to the defaults of the class,
    // including those that are never stored.
    CZRTRenderSettings old;
    old.m_objectLighting = false;
    old.m_stepTime = 250;
    old.m_shadowTests = m_shadowTests;
    // The fresh object counts from 0. Carrying the counts on, say from 7 to 8, lets a user who
    // remembers 7 see the change; a restart could land on a number that it already knows.
    old.m_changeCount = m_changeCount + 1;
    old.m_secondChangeCount = m_secondChangeCount + 1;
    *this = old;
}

// Both counters rise before the first field is read, so even a read that fails halfway counts as a
// change.
int CZRTRenderSettings::Read(CZIStream& stream) {
    ++m_changeCount;
    ++m_secondChangeCount;

    // The byte of flags has grown over the versions.
    if (stream.IsVersionAtLeast(5, 0, 107))
        stream.ReadBools6(&m_shadowTests, &m_antiAliasingShadows, &m_showUnfinished, &m_showProgressBar,
                          &m_objectLighting, &m_panoramic);
    else if (stream.IsVersionAtLeast(3, 0, 54))
        stream.ReadBools5(&m_shadowTests, &m_antiAliasingShadows, &m_showUnfinished, &m_showProgressBar,
                          &m_objectLighting);
    else if (stream.IsVersionAtLeast(3, 0, 53))
        stream.ReadBools4(&m_antiAliasingShadows, &m_showUnfinished, &m_showProgressBar, &m_objectLighting);
    else
        stream.ReadBools3(&m_antiAliasingShadows, &m_showUnfinished, &m_showProgressBar);

    stream.ReadUInt(&m_transmissionDepth);
    stream.ReadUInt(&m_reflectionDepth);

    if (stream.IsVersionAtLeast(5, 0, 2)) {
        stream.ReadFloat(&m_renderDistance);
        // Only this exact number is replaced: 170688 becomes 16000, while another large distance
        // such as 170000 stays.
        if (m_renderDistance == kOldRenderDistance) m_renderDistance = 16000.0f;
    } else {
        // Streams before 5.0.2 hold no distance, so it is set here instead of keeping what the
        // object held before.
        m_renderDistance = 16000.0f;
    }

    stream.ReadUInt(&m_stepTime);
    ReadMode(stream, 9, &m_viewMode);
    // From 3.0.53 on the stream has these three fields, as well as the flag for object lighting
    // above.
    if (stream.IsVersionAtLeast(3, 0, 53)) {
        ReadMode(stream, 4, &m_antiAliasingMode);
        stream.ReadUInt(&m_samplesPerPixel);
        stream.ReadFloat(&m_antiAliasingThreshold);
    }
    if (stream.IsVersionAtLeast(5, 0, 1)) stream.ReadFloat(&m_brightShare);
    // The results of the single reads are ignored, so the stream's own status has to speak for
    // them.
    return stream.GetStatus();
}

// Writes the layout that Read expects from 5.0.107 on, with six flags, the distance and the share.
// If the stream carried an older version number, Read would take the fields apart at the wrong
// places.
int CZRTRenderSettings::Write(CZOStream& stream) const {
    stream.WriteBools6(m_shadowTests, m_antiAliasingShadows, m_showUnfinished, m_showProgressBar,
                       m_objectLighting, m_panoramic);
    stream.WriteUInt(m_transmissionDepth);
    stream.WriteUInt(m_reflectionDepth);
    stream.WriteFloat(m_renderDistance);
    stream.WriteUInt(m_stepTime);
    // The bounds 9 and 4 must stay equal to those that Read passes to ReadMode.
    stream.WriteBoundedValue(9, m_viewMode);
    stream.WriteBoundedValue(4, m_antiAliasingMode);
    stream.WriteUInt(m_samplesPerPixel);
    stream.WriteFloat(m_antiAliasingThreshold);
    return stream.WriteFloat(m_brightShare);
}

// Light-tracing settings.

void CZRTLightTracingSettings::ResetForOldStream() {
    ++m_changeCount;
    m_lightPaths = 20000;
    // Ten bounces, against 4 in a new world. The other values set here equal the defaults of the
    // class, and m_enabled isn't touched.
    m_bounces = 10;
    m_resolution = 0.07f;
    m_colorShare = 0.5f;
    m_brightness = 0.0f;
}

// The same five fields are read whatever the version. m_brightness isn't among them and keeps its
// value through a load.
int CZRTLightTracingSettings::Read(CZIStream& stream) {
    ++m_changeCount;
    stream.ReadBool(&m_enabled);
    stream.ReadUInt(&m_lightPaths);
    stream.ReadUInt(&m_bounces);
    stream.ReadFloat(&m_resolution);
    return stream.ReadFloat(&m_colorShare);
}

int CZRTLightTracingSettings::Write(CZOStream& stream) const {
    stream.WriteBool(m_enabled);
    stream.WriteUInt(m_lightPaths);
    stream.WriteUInt(m_bounces);
    stream.WriteFloat(m_resolution);
    return stream.WriteFloat(m_colorShare);
}

// Sampling settings.

int CZRTSamplingSettings::Read(CZIStream& stream) {
    ++m_changeCount;
    // One test covers the fourth flag and, further down, the occlusion strength and the blend
    // rounds. A 5.0.97 stream gives three flags and leaves those three members alone.
    const bool hasLayers = stream.IsVersionAtLeast(5, 0, 98);
    if (hasLayers)
        stream.ReadBools4(&m_multiPass, &m_filter, &m_rotation, &m_twoLuminanceLayers);
    else
        stream.ReadBools3(&m_multiPass, &m_filter, &m_rotation);

    stream.ReadUInt(&m_rounds);
    stream.ReadUInt(&m_lightSamples);
    stream.ReadFloat(&m_defaultLightSize);
    stream.ReadUInt(&m_occlusionSamples);
    stream.ReadUInt(&m_occlusionSetting);
    stream.ReadFloat(&m_occlusionDistance);
    stream.ReadUInt(&m_reflectionSamples);
    if (hasLayers) {
        stream.ReadFloat(&m_occlusionStrength);
        stream.ReadUInt(&m_blendRounds);
    }
    // The scale needs a later layout than the layers: a 5.0.100 stream has the layers but ends
    // this record without a scale.
    if (stream.IsVersionAtLeast(5, 0, 103)) stream.ReadFloat(&m_scale);
    return stream.GetStatus();
}

int CZRTSamplingSettings::Write(CZOStream& stream) const {
    stream.WriteBools4(m_multiPass, m_filter, m_rotation, m_twoLuminanceLayers);
    stream.WriteUInt(m_rounds);
    stream.WriteUInt(m_lightSamples);
    stream.WriteFloat(m_defaultLightSize);
    stream.WriteUInt(m_occlusionSamples);
    stream.WriteUInt(m_occlusionSetting);
    stream.WriteFloat(m_occlusionDistance);
    stream.WriteUInt(m_reflectionSamples);
    stream.WriteFloat(m_occlusionStrength);
    stream.WriteUInt(m_blendRounds);
    return stream.WriteFloat(m_scale);
}

// Tone-map settings.

int CZRTToneMapSettings::Read(CZIStream& stream) {
    ++m_changeCount;
    // The three versions rise in this order, so a stream with toe values also has the stored
    // parameters, and the early return below can't skip a stored toe value. A 5.0.104 stream gives
    // the stored parameters without toe values; 5.0.106 adds the strength alone.
    const bool hasStored = stream.IsVersionAtLeast(5, 0, 103);
    const bool hasToeStrength = stream.IsVersionAtLeast(5, 0, 106);
    const bool hasToeEnd = stream.IsVersionAtLeast(5, 0, 107);

    ReadMode(stream, 4, &m_operator);
    for (float* value : {&m_exposure, &m_contrast, &m_lightAdaptation, &m_chromaticAdaptation,
                         &m_lowThreshold, &m_highThreshold})
        stream.ReadFloat(value);
    if (hasToeStrength) stream.ReadFloat(&m_toeStrength);
    if (hasToeEnd) stream.ReadFloat(&m_toeEnd);

    // The stored parameters.
    if (!hasStored) return stream.GetStatus();
    stream.ReadBool(&m_locked);
    stream.ReadFloat(&m_storedExposureFactor);
    ReadMode(stream, 4, &m_storedOperator);
    stream.ReadFloats(m_storedAdaptationColor, 3);
    for (float* value : {&m_storedWhiteSquared, &m_storedScale, &m_storedChromaticAdaptation,
                         &m_storedLightAdaptation, &m_storedIntensityFactor, &m_storedContrast})
        stream.ReadFloat(value);
    if (hasToeStrength) stream.ReadFloat(&m_storedToeStrength);
    if (hasToeEnd) stream.ReadFloat(&m_storedToeEnd);
    return stream.GetStatus();
}

// In both groups the toe values follow the other floats, strength before end, because Read looks
// for them there.
int CZRTToneMapSettings::Write(CZOStream& stream) const {
    stream.WriteBoundedValue(4, m_operator);
    for (float value : {m_exposure, m_contrast, m_lightAdaptation, m_chromaticAdaptation, m_lowThreshold,
                        m_highThreshold, m_toeStrength, m_toeEnd})
        stream.WriteFloat(value);
    stream.WriteBool(m_locked);
    stream.WriteFloat(m_storedExposureFactor);
    stream.WriteBoundedValue(4, m_storedOperator);
    stream.WriteFloats(m_storedAdaptationColor, 3);
    for (float value :
         {m_storedWhiteSquared, m_storedScale, m_storedChromaticAdaptation, m_storedLightAdaptation,
          m_storedIntensityFactor, m_storedContrast, m_storedToeStrength})
        stream.WriteFloat(value);
    return stream.WriteFloat(m_storedToeEnd);
}

// Environment settings.

int CZRTEnvironmentSettings::Read(CZIStream& stream) {
    ++m_changeCount;
    stream.ReadBool(&m_enabled);
    m_sunColor.Read(stream);
    stream.ReadFloat(&m_sunIntensity);
    stream.ReadFloat(&m_sunSize);
    stream.ReadFloat(&m_sunAzimuth);
    stream.ReadFloat(&m_sunElevation);
    m_skyColor.Read(stream);
    m_horizonColor.Read(stream);
    stream.ReadFloat(&m_skyIntensity);
    const int status = m_groundColor.Read(stream);

    // One version stored the intensities in thousands.
    if (stream.IsVersionEqual(5, 0, 95)) {
        // A sun stored as 4 becomes 4000, the scale of the class defaults. Write stores the
        // intensities unscaled, so the factor must stay limited to exactly 5.0.95.
        m_sunIntensity *= 1000.0f;
        m_skyIntensity *= 1000.0f;
    }
    return status;
}

int CZRTEnvironmentSettings::Write(CZOStream& stream) const {
    stream.WriteBool(m_enabled);
    m_sunColor.Write(stream);
    stream.WriteFloat(m_sunIntensity);
    stream.WriteFloat(m_sunSize);
    stream.WriteFloat(m_sunAzimuth);
    stream.WriteFloat(m_sunElevation);
    m_skyColor.Write(stream);
    m_horizonColor.Write(stream);
    stream.WriteFloat(m_skyIntensity);
    return m_groundColor.Write(stream);
}
