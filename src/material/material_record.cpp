// The record of a material in a stream, in all its versions.
#include <algorithm>

#include "core/persist_context.h"
#include "entity/entity_refs.h"
#include "entity/universe_mgr.h"
#include "material/image.h"
#include "material/material.h"
#include "material/material_optics.h"

namespace {

// The ranges of values stored in one byte.
constexpr unsigned kModelRange = 9;
// Each range is one more than the largest code of its enum: kZMaterialDielectric is 3, so the
// range is 4. Reading and writing must use the same range.
constexpr unsigned kKindRange = 4;
constexpr unsigned kEmitterRange = 3;

// In old streams, the same roughness spreads highlights differently.
float ConvertOldRoughness(float r) {
    // Small values hardly change and large ones shrink: 0.5 becomes 0.4875, and 1 becomes 0.8.
    const float cube = r * r * r;
    return (1 - cube) * r + 0.8f * r * cube;
}

}  // namespace

// Reads the parts in the order in which WriteData stores them, and fills in what older streams
// lack. The order also matters between the parts: the flags decide how the colours are stored, and
// the layers may copy the active colour.
int CZMaterial::ReadData(CZIStream& stream) {
    // Counted before reading, because even a read that fails halfway may have replaced some
    // values.
    ++m_changeCounter;
    if (stream.IsVersionBefore(1, 0, 839)) return ReadOldRecord(stream);

    // Streams before 5.0.109 don't store these two, and a material that is read again must not
    // keep its previous ones.
    m_extraScale = 1;
    m_extraWeight = 0;
    const int status = CZProperty::ReadData(stream);
    if (ZFailed(status)) return status;
    stream.ReadBoundedValue(kModelRange, &m_lightingModel);
    if (stream.IsVersionAtLeast(3, 0, 35)) stream.ReadBoundedValue(kKindRange, &m_kind);
    ReadFlags(stream);
    if (stream.IsVersionAtLeast(5, 0, 103)) stream.ReadBool(&m_rayTrace);
    ReadColors(stream);

    // A negative value means that the stream has no gloss. ReadLayers raises a stored gloss to at
    // least 0, so the two can't be confused.
    float pendingGloss = -1;
    ReadLayers(stream, &pendingGloss);
    ReadOutline(stream);
    if (pendingGloss >= 0) SetGloss(pendingGloss);
    m_placement.Read(stream);

    // Explicit colours under a model without support for them, such as kZModelFlat, become a base
    // colour and a luminosity. Clearing the flag first lets the derivation below run for these
    // materials too.
    if (m_explicitColors && !IsExplicitColorModel()) {
        TakeColorFromGLColors();
        m_explicitColors = false;
    }
    if (!m_explicitColors) UpdateDerivedColors();
    // The results of the reads in between aren't checked; the stream's own status stands for them.
    return stream.GetStatus();
}

// The positions of the flags differ between versions.
int CZMaterial::ReadFlags(CZIStream& stream) {
    constexpr bool CZMaterialValues::*kUnused = nullptr;
    struct Layout {
        int major, minor, build;  // the last version that has it
        // Slot i names the flag in bit i + 2, as bits 0 and 1 have the same meaning in every
        // layout. A null slot, whether kUnused or left out, is skipped, and a flag without a slot
        // keeps its value.
        bool CZMaterialValues::*flags[6];
    };
    // Sorted by version, so the search below stops at the first layout that isn't too old; the
    // last row ends it for any newer stream. Version 3.0.40 uses the fourth row, with the double
    // layer in bit 6, and version 4.0.0 the fifth, with it in bit 5.
    static const Layout kLayouts[] = {
        {1, 5, 117, {}},
        {3, 0, 14, {&CZMaterial::m_jointPoints, &CZMaterial::m_silhouette}},
        {3, 0, 33, {&CZMaterial::m_jointPoints, &CZMaterial::m_silhouette, &CZMaterial::m_spare}},
        {3,
         0,
         49,
         {&CZMaterial::m_jointPoints, &CZMaterial::m_silhouette, &CZMaterial::m_spare, kUnused,
          &CZMaterial::m_doubleLayer}},
        {4,
         5,
         7,
         {&CZMaterial::m_jointPoints, &CZMaterial::m_silhouette, &CZMaterial::m_spare,
          &CZMaterial::m_doubleLayer}},
        {5,
         0,
         9,
         {&CZMaterial::m_jointPoints, &CZMaterial::m_silhouette, &CZMaterial::m_spare,
          &CZMaterial::m_doubleLayer, &CZMaterial::m_environmentMapOn}},
        {INT16_MAX,
         INT16_MAX,
         INT16_MAX,
         {&CZMaterial::m_jointPoints, &CZMaterial::m_silhouette, &CZMaterial::m_spare,
          &CZMaterial::m_doubleLayer, &CZMaterial::m_environmentMapOn, &CZMaterial::m_emitterOn}},
    };

    uint8_t bits = 0;
    const int status = stream.ReadByte(&bits);
    if (ZFailed(status)) return status;
    m_isDefault = bits & 1;
    m_explicitColors = bits >> 1 & 1;
    const Layout* layout = kLayouts;
    while (stream.IsVersionAfter(layout->major, layout->minor, layout->build)) ++layout;
    for (int i = 0; i < 6; ++i)
        if (layout->flags[i]) this->*layout->flags[i] = bits >> (i + 2) & 1;
    return status;
}

int CZMaterial::ReadColors(CZIStream& stream) {
    // Explicit colours come without luminosity and emitter values, just as WriteData leaves them
    // out.
    if (m_explicitColors) {
        for (CZColor* color : {&m_ambient, &m_diffuse, &m_specular, &m_emissive}) color->Read(stream);
        return stream.GetStatus();
    }
    m_color.Read(stream);
    stream.ReadFloat(&m_luminosity);

    // Streams before 5.0.95, and those of 5.0.96, don't store the kind of emitter. It follows from the flag,
    // the strength and the range.
    const bool hasKind = stream.IsVersionAtLeast(5, 0, 95) && !stream.IsVersionEqual(5, 0, 96);
    m_emitterKind = kZEmitterInert;
    if (hasKind) {
        int kind = kZEmitterInert;
        stream.ReadBoundedValue(kEmitterRange, &kind);
        stream.ReadFloat(&m_emitterSoftness);
        m_emitterKind = std::clamp<int>(kind, kZEmitterInert, kZEmitterPortal);
    }
    // Streams from 5.0.92 to 5.0.94 have the strength and the range but no kind. Their emitters
    // become lights if switched on, and never portals. The flag was read by ReadFlags before.
    if (stream.IsVersionAtLeast(5, 0, 92)) {
        stream.ReadFloat(&m_emitterIntensity);
        stream.ReadFloat(&m_emitterRange);
        if (!hasKind && m_emitterOn && m_emitterIntensity > 0 && m_emitterRange > 0)
            m_emitterKind = kZEmitterLight;
    }
    return stream.GetStatus();
}

// Roughness, coat and transparency.
int CZMaterial::ReadLayers(CZIStream& stream, float* pendingGloss) {
    // Without a coat in the stream, the top colour takes red, green and blue from the active
    // colour and keeps its own alpha. ReadColors must therefore have run before.
    const bool hasCoat = stream.IsVersionAfter(3, 0, 33);
    const bool hasNewRoughness = stream.IsVersionAtLeast(5, 0, 103);
    if (hasCoat)
        m_topColor.Read(stream);
    else
        m_topColor = {GetActiveColor().r, GetActiveColor().g, GetActiveColor().b, m_topColor.a};

    // The shininess belongs to the roughness as read, before its conversion below.
    float value = 0;
    // The same place holds a roughness in streams with a coat and a shininess in older ones. A
    // roughness of 0.5 from before 5.0.103 gives a shininess of about 0.02, and then becomes
    // 0.4875 itself.
    stream.ReadFloat(&value);
    m_roughness = hasCoat ? value : ZRoughnessFromShininess(value);
    m_shininess = hasCoat ? ZShininessFromRoughness(value) : value;
    if (!hasNewRoughness) m_roughness = ConvertOldRoughness(m_roughness);

    if (hasCoat) {
        stream.ReadFloat(&m_topWeight);
        // Older streams don't store the base roughness, so the value that the material has already
        // is converted; the default 0.8 becomes about 0.718.
        if (!hasNewRoughness)
            m_baseRoughness = ConvertOldRoughness(m_baseRoughness);
        else
            stream.ReadFloat(&m_baseRoughness);
        stream.ReadLong(&m_reflectionLevel);
        m_reflectionLevel = std::max(m_reflectionLevel, 0);
    } else if (stream.IsVersionAtLeast(3, 0, 15)) {
        stream.ReadFloat(&value);
        *pendingGloss = std::max(value, 0.0f);
    }
    // These streams hold two values that no field takes. They must still be read, or everything
    // after them would be read from the wrong position.
    if (stream.IsVersionAtLeast(3, 0, 16) && stream.IsVersionBefore(3, 0, 35)) {
        float dropped[2];
        stream.ReadFloats(dropped, 2);
    }
    stream.ReadFloat(&m_transmission);

    if (stream.IsVersionAtLeast(5, 0, 109)) {
        stream.ReadFloat(&m_extraScale);
        stream.ReadFloat(&m_extraWeight);
        m_extraVector.Read(stream);
    }
    return stream.GetStatus();
}

// Shared by the current and the first record format, which store these four values in the same
// order.
int CZMaterial::ReadOutline(CZIStream& stream) {
    stream.ReadFloat(&m_toonAngle);
    m_outlineColor.Read(stream);
    stream.ReadFloat(&m_outlineWidth);
    return stream.ReadFloat(&m_outlineOffset);
}

// The first streams store lighting colours only, with the transparency in the diffuse one.
int CZMaterial::ReadOldRecord(CZIStream& stream) {
    // Streams before 1.0.819 have no model, outline or explicit flag, so their materials become
    // shaded ones with derived colours.
    const bool hasModel = stream.IsVersionAtLeast(1, 0, 819);
    const int status = CZProperty::ReadData(stream);
    if (ZFailed(status)) return status;
    if (hasModel) stream.ReadBoundedValue(kModelRange, &m_lightingModel);
    for (CZColor* color : {&m_ambient, &m_diffuse, &m_specular, &m_emissive}) color->Read(stream);
    stream.ReadFloat(&m_shininess);
    m_roughness = ZRoughnessFromShininess(m_shininess);
    if (hasModel) {
        ReadOutline(stream);
        stream.ReadBools2(&m_isDefault, &m_explicitColors);
    } else {
        stream.ReadBool(&m_isDefault);
        m_lightingModel = kZModelShaded;
        m_explicitColors = false;
    }

    // The base colour has to be found first, because the top colour below copies the active one.
    if (!m_explicitColors) TakeColorFromGLColors();
    m_topColor = {GetActiveColor().r, GetActiveColor().g, GetActiveColor().b, m_topColor.a};
    // An alpha of 0.3 becomes a transparency of 0.7. The diffuse colour is then made opaque, so
    // that only one field holds the transparency.
    m_transmission = 1 - m_diffuse.a;
    m_diffuse.a = 1;
    return m_placement.Read(stream);
}

// Writes the newest layout only; a change to it needs a version test in ReadData to keep existing
// streams readable. The shininess and the derived colours are left out, because reading computes
// them again from the roughness and the base colour.
int CZMaterial::WriteData(CZOStream& stream) {
    const int status = CZProperty::WriteData(stream);
    if (ZFailed(status)) return status;
    stream.WriteBoundedValue(kModelRange, unsigned(m_lightingModel));
    stream.WriteBoundedValue(kKindRange, unsigned(m_kind));
    // The order of the arguments is that of the bits in the last layout of ReadFlags, from the
    // default flag in bit 0 to the emitter flag in bit 7.
    stream.WriteBools8(m_isDefault, m_explicitColors, m_jointPoints, m_silhouette, m_spare, m_doubleLayer,
                       m_environmentMapOn, m_emitterOn);
    stream.WriteBool(m_rayTrace);

    if (m_explicitColors) {
        for (const CZColor* color : {&m_ambient, &m_diffuse, &m_specular, &m_emissive}) color->Write(stream);
    } else {
        m_color.Write(stream);
        stream.WriteFloat(m_luminosity);
        stream.WriteBoundedValue(kEmitterRange, unsigned(m_emitterKind));
        const float emitter[] = {m_emitterSoftness, m_emitterIntensity, m_emitterRange};
        stream.WriteFloats(emitter, 3);
    }

    m_topColor.Write(stream);
    const float layers[] = {m_roughness, m_topWeight, m_baseRoughness};
    stream.WriteFloats(layers, 3);
    stream.WriteLong(m_reflectionLevel);
    const float rest[] = {m_transmission, m_extraScale, m_extraWeight};
    stream.WriteFloats(rest, 3);
    m_extraVector.Write(stream);
    stream.WriteFloat(m_toonAngle);
    m_outlineColor.Write(stream);
    stream.WriteFloat(m_outlineWidth);
    stream.WriteFloat(m_outlineOffset);
    return m_placement.Write(stream);
}

// Both flags come before the references, so that ReadRefs knows which ones follow. After a
// failure, nothing more is written.
int CZMaterial::WriteRefs(CZOStream& stream) {
    int status = stream.WriteBools2(m_imageMap != nullptr, m_environmentImage != nullptr);
    if (!ZFailed(status) && m_imageMap) status = ZWriteRef(*this, stream, m_imageMap);
    if (!ZFailed(status) && m_environmentImage) status = ZWriteRef(*this, stream, m_environmentImage);
    return status;
}

int CZMaterial::ReadRefs(CZIStream& stream) {
    bool hasImageMap = false, hasEnvironment = false;
    // Streams before 5.0.0 have one flag only, and the environment then counts as absent.
    int status = stream.IsVersionBefore(5, 0, 0) ? stream.ReadBool(&hasImageMap)
                                                 : stream.ReadBools2(&hasImageMap, &hasEnvironment);
    if (!ZFailed(status) && hasImageMap) {
        CZImageMap* map = nullptr;
        status = ZReadRef(*this, stream, kZClassImageMap, &map);
        // Set through the setter instead of the field, so a picture that the material already has
        // must be detached before reading.
        if (!ZFailed(status)) SetImageMap(map);
    }
    if (!ZFailed(status) && hasEnvironment) {
        CZImage* image = nullptr;
        status = ZReadRef(*this, stream, kZClassImage, &image);
        if (!ZFailed(status)) SetEnvironmentImage(image);
    }
    return status;
}
