// The settings of a world, as pages and scenes read and change them: parameters 30003001 to 30003510.

#include <algorithm>
#include <climits>

#include "core/sample_count.h"
#include "core/scalar.h"
#include "entity/param_table.h"
#include "entity/universe_mgr.h"
#include "scene/world.h"

namespace {

// As an upper limit this stands for none: Setting turns it into FLT_MAX for a float member, while
// for an unsigned one it is simply the largest int.
constexpr int kNoLimit = INT_MAX;

// The settings record that holds a member.
template <class T>
T& GetRecord(CZWorld& world) {
    // The choice is made at compile time, so only the branch whose record has type T is compiled
    // for it. Whatever isn't named here falls through to the environment settings, so a further
    // kind of record needs a branch of its own.
    if constexpr (std::is_same_v<T, CZRTRenderSettings>)
        return world.GetRenderSettings();
    else if constexpr (std::is_same_v<T, CZRTLightTracingSettings>)
        return world.GetLightTracingSettings();
    else if constexpr (std::is_same_v<T, CZRTSamplingSettings>)
        return world.GetSamplingSettings();
    else if constexpr (std::is_same_v<T, CZRTToneMapSettings>)
        return world.GetToneMapSettings();
    else
        return world.GetEnvironmentSettings();
}
// Takes the record's type from the pointer to member, so that a row names only the member:
// &CZRTSamplingSettings::m_rounds gives CZRTSamplingSettings.
template <auto value>
using RecordOf = typename param_table::Owner<std::remove_const_t<decltype(value)>>::Type;

// Returns a reference into the record, not a copy. Whoever needs the old value after a Store has
// to copy it first, as Source does.
template <auto value>
const auto& Get(CZWorld& world) {
    return GetRecord<RecordOf<value>>(world).*value;
}

bool AreEqual(const auto& a, const auto& b) {
    return a == b;
}
// For two colors this overload wins over the template above, so they are compared with Equals.
bool AreEqual(const CZColor& a, const CZColor& b) {
    return a.Equals(b);
}

// Stores a value. Counts the change and returns true if it differs from the old one.
template <auto value, auto changeCount = &RecordOf<value>::m_changeCount, class T>
bool Store(CZWorld& world, const T& given) {
    // The count is reached through the same record as the value, so changeCount must point to a
    // member of the record that holds the value.
    auto& record = GetRecord<RecordOf<value>>(world);
    // Setting a value again that is already there leaves the count alone, so it doesn't look like
    // a change.
    if (AreEqual(record.*value, given)) return false;
    record.*value = given;
    ++(record.*changeCount);
    return true;
}

// A setting clamped to limits.
template <auto value, auto low = 0, auto high = kNoLimit, auto changeCount = &RecordOf<value>::m_changeCount>
constexpr CZParamRow Setting(int id) {
    // The member's type, not that of the given value, decides how the limits apply. A member that
    // is neither uint32_t nor float is stored as given, and low and high have no effect on it.
    constexpr auto set = [](CZWorld& world, const auto& given) {
        using T = std::remove_cvref_t<decltype(Get<value>(world))>;
        // Clamped as an int before the conversion, so that a negative value ends at the lower
        // limit. With limits 0 and 10, -5 becomes 0; converted first, it would be a huge unsigned
        // number and end at 10.
        if constexpr (std::is_same_v<T, uint32_t>)
            Store<value, changeCount>(world, uint32_t(std::clamp(int(given), int(low), int(high))));
        else if constexpr (std::is_same_v<T, float>)
            Store<value, changeCount>(world, ZLimit(given, low, high == kNoLimit ? FLT_MAX : float(high)));
        else
            Store<value, changeCount>(world, given);
    };
    return ZParam<&Get<value>, set>(id);
}

// A setting that changes how the picture is made or shown, but not what is traced.
template <auto value, auto low = 0, auto high = kNoLimit>
constexpr CZParamRow Display(int id) {
    // Raises the second count in place of m_changeCount, so the two kinds of change can be told
    // apart. That count is a member of the render settings, so only their members can be used
    // here.
    return Setting<value, low, high, &CZRTRenderSettings::m_secondChangeCount>(id);
}

// A code: values out of range are ignored.
template <auto value, int low, int high>
constexpr CZParamRow Code(int id) {
    // A code names a choice, so the nearest valid one would be a different choice, not an
    // approximation. With limits 0 and 3, a given 7 leaves the old code in place, where Setting
    // would store 3.
    constexpr auto set = [](CZWorld& world, int given) {
        if (given >= low && given <= high) Store<value>(world, uint32_t(given));
    };
    return ZParam<&Get<value>, set>(id);
}

// A setting that can switch a light source on or off; the framework is told when it does.
template <auto value>
constexpr CZParamRow Source(int id) {
    // The value is taken as a copy, because a float is limited in place: a negative intensity
    // becomes 0, which means off.
    constexpr auto set = [](CZWorld& world, auto given) {
        if constexpr (std::is_same_v<decltype(given), float>) given = ZLimit(given, 0, FLT_MAX);
        // Both the old value and the enabled state have to be read before Store, which overwrites
        // the first and, when the setting is m_enabled itself, the second as well.
        const auto old = Get<value>(world);
        const bool mattered = world.GetEnvironmentSettings().m_enabled;
        if (!Store<value>(world, given)) return;
        const bool matters = world.GetEnvironmentSettings().m_enabled;
        // Only a step between zero and nonzero counts. With the environment enabled, a sun
        // intensity going from 0 to 2 is reported and one going from 2 to 3 isn't. While it is
        // disabled, intensities change silently; enabling it later reports them, since
        // ApplyEmitterLighting reads all the values afresh. Disabling it is reported too, because
        // it mattered before.
        if ((mattered || matters) && !old != !given) world.ApplyEmitterLighting();
    };
    return ZParam<&Get<value>, set>(id);
}

// The view modes that pages use, and those of the renderer.
constexpr int kModeOfPage[] = {kZViewShaded,    kZViewToon,       kZViewWireframe,
                               kZViewWireframe, kZViewByMaterial, kZViewFlat,
                               kZViewNothing,   kZViewNothing,    kZViewHiddenLine};
// Indexed by the renderer's mode. This is no exact inverse of the table above, where two pairs of
// page modes share a renderer mode: 2 and 6 don't occur here, so a page that sets one of them
// reads back another number.
constexpr int kPageOfMode[] = {4, 3, 0, 1, 3, 5, 7, 7, 8};

int GetViewMode(CZWorld& world) {
    const uint32_t mode = world.GetRenderSettings().m_viewMode;
    // A mode beyond the end of the table reads as 0.
    return mode < std::size(kPageOfMode) ? kPageOfMode[mode] : 0;
}
void SetViewMode(CZWorld& world, int mode) {
    // The clamp keeps the index within the nine entries: -1 is taken as 0, and 12 as 8.
    world.GetRenderSettings().SetMode(uint32_t(kModeOfPage[std::clamp(mode, 0, 8)]));
}

// A negative count becomes 0 before it is quantized. Store compares the quantized count, so a
// request that comes out at the present count isn't a change.
void SetSamples(CZWorld& world, int count) {
    Store<&CZRTRenderSettings::m_samplesPerPixel>(world,
                                                  uint32_t(ZRTQuantizeSampleCount(std::max(count, 0))));
}

// Both sides stay 0 while the world has no framework. The two functions below exist because a
// row's getter takes nothing but the world.
int GetViewportSide(CZWorld& world, bool wantsHeight) {
    int width = 0, height = 0;
    if (world.GetFramework()) world.GetFramework()->GetViewportSize(&width, &height);
    return wantsHeight ? height : width;
}
int GetViewportWidth(CZWorld& world) {
    return GetViewportSide(world, false);
}
int GetViewportHeight(CZWorld& world) {
    return GetViewportSide(world, true);
}
float GetFrameRate(CZWorld& world) {
    return world.GetFramework() ? world.GetFramework()->GetFrameRate() : 0;
}
float GetCameraFactor(CZWorld& world) {
    return world.GetFramework() ? world.GetFramework()->GetActiveCameraFactor() : 0;
}

}  // namespace

// The setters are written inside this method because they reach private members of the world.
// These members have no change count, so they are assigned directly and not through Store.
const CZParamRow* CZWorld::FindParam(int id) {
    constexpr auto setLengthTolerance = [](CZWorld& world, float value) {
        // The lower limit is the one that ReadData applies, so the tolerance stays positive
        // whichever way it is set.
        world.m_lengthTolerance = ZLimit(value, kZMinLengthTolerance, FLT_MAX);
    };
    constexpr auto setMergeTolerance = [](CZWorld& world, float value) {
        // Negative values turn merging off, and they all end at -0.01 or between that and 0: -5
        // becomes -0.01, while 3 becomes 1.
        world.m_mergeTolerance = ZLimit(value, -0.01f, 1);
    };
    constexpr auto setOrientationMode = [](CZWorld& world, int value) {
        // The upper limit has to agree with kMaxOrientationMode in world.cpp, because WriteData
        // writes the mode as one of six values.
        world.m_orientationMode = std::clamp(value, 0, 5);
    };
    // One constant table serves all worlds, as each getter and setter is handed the world it works
    // on. In a new row, use Setting for a value to be clamped, Display for one that must not raise
    // the main count, Code for a choice, and Source for one that can switch a light source. Being
    // static, the rows outlive the call that returns a pointer to one.
    static constexpr CZParamRow kRows[] = {
        ZParam<GetViewportWidth>(kZParamWorldViewportWidth).NotSettable(),
        ZParam<GetViewportHeight>(kZParamWorldViewportHeight).NotSettable(),
        ZParam<GetFrameRate>(kZParamWorldFrameRate).NotSettable(),
        ZParam<&CZWorld::m_lengthTolerance, setLengthTolerance>(kZParamWorldLengthTolerance),
        ZParam<GetCameraFactor>(kZParamWorldCameraFactor).NotSettable(),
        ZParam<&CZWorld::m_textureScale>(kZParamWorldTextureScale),
        ZParam<&CZWorld::m_sceneRadius>(kZParamWorldSceneRadius),
        ZParam<&CZWorld::m_orientationMode, setOrientationMode>(kZParamWorldOrientationMode),
        ZParam<&CZWorld::m_mergeTolerance, setMergeTolerance>(kZParamWorldMergeTolerance),

        Setting<&CZRTRenderSettings::m_transmissionDepth, 0, 10>(kZParamWorldTransmissionDepth),
        Setting<&CZRTRenderSettings::m_reflectionDepth, 0, 10>(kZParamWorldReflectionDepth),
        Setting<&CZRTRenderSettings::m_antiAliasingShadows>(kZParamWorldAntiAliasingShadows),
        Display<&CZRTRenderSettings::m_showUnfinished>(kZParamWorldShowUnfinished),
        Display<&CZRTRenderSettings::m_showProgressBar>(kZParamWorldShowProgressBar),
        ZParam<GetViewMode, SetViewMode>(kZParamWorldViewMode),
        Display<&CZRTRenderSettings::m_stepTime, 50, kNoLimit>(kZParamWorldStepTime),
        Code<&CZRTRenderSettings::m_antiAliasingMode, kZRTAntiAliasingNone, kZRTAntiAliasingAll>(
            kZParamWorldAntiAliasing),
        ZParam<Get<&CZRTRenderSettings::m_samplesPerPixel>, SetSamples>(kZParamWorldSamples),
        Setting<&CZRTRenderSettings::m_antiAliasingThreshold, 0, 1>(kZParamWorldAntiAliasingThreshold),
        Display<&CZRTRenderSettings::m_objectLighting>(kZParamWorldObjectLighting),
        Setting<&CZRTRenderSettings::m_shadowTests>(kZParamWorldShadowTests),
        Setting<&CZRTRenderSettings::m_brightShare, 0, 1>(kZParamWorldBrightShare),
        Setting<&CZRTRenderSettings::m_renderDistance, 0, kNoLimit>(kZParamWorldRenderDistance),
        Setting<&CZRTRenderSettings::m_panoramic>(kZParamWorldPanoramic),
        Display<&CZRTRenderSettings::m_smartUpdate>(kZParamWorldSmartUpdate),
        Display<&CZRTRenderSettings::m_legacyMode>(kZParamWorldLegacyMode),
        Setting<&CZRTLightTracingSettings::m_enabled>(kZParamWorldLightTracing),
        Setting<&CZRTLightTracingSettings::m_lightPaths, 1000, kNoLimit>(kZParamWorldLightPaths),
        Setting<&CZRTLightTracingSettings::m_bounces, 1, kNoLimit>(kZParamWorldLightBounces),
        Setting<&CZRTLightTracingSettings::m_resolution, 0, 1>(kZParamWorldLightResolution),
        Setting<&CZRTLightTracingSettings::m_colorShare, 0, 1>(kZParamWorldLightColorShare),
        Setting<&CZRTLightTracingSettings::m_brightness, 0, kNoLimit>(kZParamWorldLightBrightness),
        Setting<&CZRTSamplingSettings::m_multiPass>(kZParamWorldMultiPass),
        Setting<&CZRTSamplingSettings::m_rounds, 1, 1000>(kZParamWorldSamplingRounds),
        Setting<&CZRTSamplingSettings::m_filter>(kZParamWorldSamplingFilter),
        Setting<&CZRTSamplingSettings::m_rotation>(kZParamWorldSamplingRotation),
        Setting<&CZRTSamplingSettings::m_lightSamples, 0, 1000>(kZParamWorldLightSamples),
        Setting<&CZRTSamplingSettings::m_defaultLightSize, 0, kNoLimit>(kZParamWorldDefaultLightSize),
        Setting<&CZRTSamplingSettings::m_occlusionSamples, 0, 250>(kZParamWorldOcclusionSamples),
        Setting<&CZRTSamplingSettings::m_occlusionSetting, 1, 250>(kZParamWorldOcclusionSetting),
        Setting<&CZRTSamplingSettings::m_occlusionDistance, 0.1f, kNoLimit>(kZParamWorldOcclusionDistance),
        Setting<&CZRTSamplingSettings::m_reflectionSamples, 0, 500>(kZParamWorldReflectionSamples),
        Setting<&CZRTSamplingSettings::m_twoLuminanceLayers>(kZParamWorldTwoLuminanceLayers),
        Setting<&CZRTSamplingSettings::m_blendRounds, 0, 1000>(kZParamWorldBlendRounds),
        Setting<&CZRTSamplingSettings::m_occlusionStrength, 0, 1>(kZParamWorldOcclusionStrength),
        Setting<&CZRTSamplingSettings::m_scale, 0.25f, 5>(kZParamWorldSamplingScale),
        Setting<&CZRTSamplingSettings::m_pageOption>(kZParamWorldPageOption),
        Code<&CZRTToneMapSettings::m_operator, 0, 3>(kZParamWorldToneMapper),
        Setting<&CZRTToneMapSettings::m_exposure, -8, 8>(kZParamWorldExposure),
        Setting<&CZRTToneMapSettings::m_contrast, 0, 1>(kZParamWorldContrast),
        Setting<&CZRTToneMapSettings::m_lightAdaptation, 0, 1>(kZParamWorldLightAdaptation),
        Setting<&CZRTToneMapSettings::m_chromaticAdaptation, 0, 1>(kZParamWorldChromaticAdaptation),
        Setting<&CZRTToneMapSettings::m_lowThreshold, 0, 1>(kZParamWorldLowThreshold),
        Setting<&CZRTToneMapSettings::m_highThreshold, 0, 1>(kZParamWorldHighThreshold),
        Setting<&CZRTToneMapSettings::m_locked>(kZParamWorldToneMapperLocked),
        Setting<&CZRTToneMapSettings::m_toeStrength, 0, 1>(kZParamWorldToeStrength),
        Setting<&CZRTToneMapSettings::m_toeEnd, 0, 1>(kZParamWorldToeEnd),
        Source<&CZRTEnvironmentSettings::m_enabled>(kZParamWorldEnvironment),
        Setting<&CZRTEnvironmentSettings::m_sunColor>(kZParamWorldSunColor),
        Source<&CZRTEnvironmentSettings::m_sunIntensity>(kZParamWorldSunIntensity),
        Setting<&CZRTEnvironmentSettings::m_sunSize, 0, kNoLimit>(kZParamWorldSunSize),
        Setting<&CZRTEnvironmentSettings::m_sunAzimuth, -180, 180>(kZParamWorldSunAzimuth),
        Setting<&CZRTEnvironmentSettings::m_sunElevation, 0, 90>(kZParamWorldSunElevation),
        Setting<&CZRTEnvironmentSettings::m_skyColor>(kZParamWorldSkyColor),
        Setting<&CZRTEnvironmentSettings::m_horizonColor>(kZParamWorldHorizonColor),
        Source<&CZRTEnvironmentSettings::m_skyIntensity>(kZParamWorldSkyIntensity),
        Setting<&CZRTEnvironmentSettings::m_groundColor>(kZParamWorldGroundColor),
    };
    return ZFindParam<kRows>(id);
}

// Without a framework nothing is passed on, and nothing is remembered for later.
void CZWorld::ApplyEmitterLighting() {
    if (!GetFramework()) return;
    const CZRTEnvironmentSettings& environment = m_environmentSettings;
    // Both answers are worked out from the present settings, so the call is right whichever of
    // them changed, and repeating it passes the same values. Enabled with sun 0 and sky 1, it
    // passes false and true; disabled, it passes false twice, whatever the intensities are.
    GetFramework()->SetEmitterTracking(environment.m_enabled && environment.m_sunIntensity != 0,
                                       environment.m_enabled && environment.m_skyIntensity != 0);
}
