// A material as a set of numbered parameters, those of its texture placement included.
#include <algorithm>
#include <iterator>

#include "core/param_value.h"
#include "material/material.h"

namespace {

constexpr int kFirstMaterialParam = kZParamMaterialAmbient;
constexpr int kLastMaterialParam = kZParamMaterialExtraWeight;

// Parameters that only old pages know. They read as fixed values.
constexpr int kParamUntyped = 20001008;
constexpr int kParamFixedLarge = 20001020;
constexpr int kParamFixedOne = 20001021;
constexpr int kParamFixedOff = 20001022;

// Pages count the lighting models from 0, in their own order.
constexpr int kModelsOfPages[] = {kZModelShaded, kZModelToon, kZModelWireframe, kZModelFlat,
                                  kZModelHiddenLine};

int GetPageModel(int model) {
    for (int i = 0; i < int(std::size(kModelsOfPages)); ++i)
        if (kModelsOfPages[i] == model) return i;
    return 0;
}

}  // namespace

int CZMaterial::GetParamType(int id) const {
    switch (id) {
        case kZParamMaterialAmbient:
        case kZParamMaterialUnused:
        case kZParamMaterialSpecular:
        case kZParamMaterialEmissive:
        case kZParamMaterialColor:
        case kZParamMaterialOutlineColor:
        case kZParamMaterialTopColor:
            return kZParamTypeColor;
        case kZParamMaterialLightingModel:
        case kZParamMaterialReflectionLevel:
        case kZParamMaterialKind:
        case kZParamMaterialEmitterKind:
        case kZParamTextureMode:
        case kZParamTextureUVProjection:
        case kZParamTextureProjectionAxis:
            return kZParamTypeLong;
        case kZParamMaterialExplicitColors:
        case kZParamMaterialTransient:
        case kZParamMaterialSilhouette:
        case kZParamMaterialJointPoints:
        case kZParamMaterialSpare:
        case kParamFixedOff:
        case kZParamMaterialDoubleLayer:
        case kZParamMaterialEnvironmentMap:
        case kZParamMaterialEmitterOn:
        case kZParamMaterialRayTrace:
        case kZParamTextureEnabled:
        case kZParamTextureTileHorizontally:
        case kZParamTextureTileVertically:
        case kZParamTextureSphereMapping:
        case kZParamTextureSmooth:
        case kZParamTextureMipMap:
            return kZParamTypeBool;
        case kZParamMaterialExtraVector:
            return kZParamTypeVct3;
        case kZParamTexturePosition:
        case kZParamTextureScale:
            return kZParamTypeVct2;
        case kZParamTextureOrientation:
            return kZParamTypeFloat;
        case kParamUntyped:
            return CZProperty::GetParamType(id);
    }
    return id >= kFirstMaterialParam && id <= kLastMaterialParam ? kZParamTypeFloat
                                                                 : CZProperty::GetParamType(id);
}

bool CZMaterial::IsParamSettable(int id) const {
    switch (id) {
        case kZParamMaterialAmbient:
        case kZParamMaterialUnused:
        case kZParamMaterialSpecular:
        case kZParamMaterialEmissive:
            return m_explicitColors && IsExplicitColorModel();
        case kZParamMaterialShininess:
        case kParamFixedLarge:
        case kParamFixedOne:
        case kParamFixedOff:
            return false;
    }
    return CZProperty::IsParamSettable(id);
}

bool CZMaterial::GetParamBool(int id) {
    switch (id) {
        case kZParamTextureEnabled:
            return m_placement.IsEnabled();
        case kZParamTextureTileHorizontally:
            return m_placement.IsTiledHorizontally();
        case kZParamTextureTileVertically:
            return m_placement.IsTiledVertically();
        case kZParamTextureSphereMapping:
            return m_placement.GetUVProjection() == kZUVSphereMapping;
        case kZParamTextureSmooth:
            return m_placement.IsSmooth();
        case kZParamTextureMipMap:
            return m_placement.IsMipMapped();
        case kZParamMaterialExplicitColors:
            return m_explicitColors;
        case kZParamMaterialTransient:
            return m_transient;
        case kZParamMaterialSilhouette:
            return m_silhouette;
        case kZParamMaterialJointPoints:
            return m_jointPoints;
        case kZParamMaterialSpare:
            return m_spare;
        case kParamFixedOff:
            return false;
        case kZParamMaterialDoubleLayer:
            return m_doubleLayer;
        case kZParamMaterialEnvironmentMap:
            return m_environmentMapOn;
        case kZParamMaterialEmitterOn:
            return m_emitterOn;
        case kZParamMaterialRayTrace:
            return m_rayTrace;
    }
    return CZProperty::GetParamBool(id);
}

void CZMaterial::SetParamBool(int id, bool value) {
    switch (id) {
        case kZParamTextureEnabled:
            return m_placement.SetEnabled(value);
        case kZParamTextureTileHorizontally:
            return m_placement.SetTileHorizontally(value);
        case kZParamTextureTileVertically:
            return m_placement.SetTileVertically(value);
        case kZParamTextureSphereMapping:
            return m_placement.SetSphereMapping(value);
        case kZParamTextureSmooth:
            return m_placement.SetSmooth(value);
        case kZParamTextureMipMap:
            return m_placement.SetMipMapped(value);
        case kZParamMaterialExplicitColors:
            return SetExplicitColors(value);
        case kZParamMaterialTransient:
            return SetTransientFlag(value);
        case kZParamMaterialSilhouette:
            m_silhouette = value;
            return;
        case kZParamMaterialJointPoints:
            m_jointPoints = value;
            return;
        case kZParamMaterialSpare:
            m_spare = value;
            return;
        case kParamFixedOff:
            return;
        case kZParamMaterialDoubleLayer:
            return SetDoubleLayer(value);
        case kZParamMaterialEnvironmentMap:
            return SetEnvironmentMapOn(value);
        case kZParamMaterialEmitterOn:
            return SetEmitterOn(value);
        case kZParamMaterialRayTrace:
            return SetRayTraceFlag(value);
    }
    CZProperty::SetParamBool(id, value);
}

int CZMaterial::GetParamLong(int id, int qualifier) {
    switch (id) {
        case kZParamTextureMode:
            return m_placement.GetTextureMode();
        case kZParamTextureUVProjection:
            return m_placement.GetUVProjection();
        case kZParamTextureProjectionAxis:
            return m_placement.GetProjectionAxis();
        case kZParamMaterialLightingModel:
            return GetPageModel(m_lightingModel);
        case kZParamMaterialKind:
            return m_kind;
        case kZParamMaterialReflectionLevel:
            return m_reflectionLevel;
        case kZParamMaterialEmitterKind:
            return m_emitterKind;
    }
    return CZProperty::GetParamLong(id, qualifier);
}

void CZMaterial::SetParamLong(int id, int qualifier, int value) {
    switch (id) {
        case kZParamTextureMode:
            return m_placement.SetTextureMode(value);
        case kZParamTextureUVProjection:
            return m_placement.SetUVProjection(value);
        case kZParamTextureProjectionAxis:
            return m_placement.SetProjectionAxis(value);
        case kZParamMaterialLightingModel:
            return SetLightingModel(kModelsOfPages[std::clamp(value, 0, 4)]);
        case kZParamMaterialKind:
            return SetKind(value);
        case kZParamMaterialReflectionLevel:
            return SetReflectionLevel(value);
        case kZParamMaterialEmitterKind:
            return SetEmitterType(value);
    }
    CZProperty::SetParamLong(id, qualifier, value);
}

float CZMaterial::GetParamFloat(int id, int qualifier) {
    switch (id) {
        case kZParamTextureOrientation:
            return m_placement.GetOrientation();
        case kZParamMaterialShininess:
            return m_shininess;
        case kZParamMaterialLuminosity:
            return m_luminosity;
        case kZParamMaterialTransmission:
            return m_transmission;
        case kZParamMaterialToonAngle:
            return m_toonAngle;
        case kZParamMaterialOutlineWidth:
            return m_outlineWidth;
        case kZParamMaterialOutlineOffset:
            return m_outlineOffset;
        case kZParamMaterialGloss:
            return GetGloss();
        case kParamFixedLarge:
            return 1e9f;
        case kParamFixedOne:
            return 1;
        case kZParamMaterialRoughness:
            return m_roughness;
        case kZParamMaterialTopWeight:
            return m_topWeight;
        case kZParamMaterialEmitterIntensity:
            return m_emitterIntensity;
        case kZParamMaterialEmitterRange:
            return m_emitterRange;
        case kZParamMaterialEmitterSoftness:
            return m_emitterSoftness;
        case kZParamMaterialBaseRoughness:
            return m_baseRoughness;
        case kZParamMaterialExtraScale:
            return m_extraScale;
        case kZParamMaterialExtraWeight:
            return m_extraWeight;
    }
    return CZProperty::GetParamFloat(id, qualifier);
}

void CZMaterial::SetParamFloat(int id, int qualifier, float value) {
    switch (id) {
        case kZParamTextureOrientation:
            return m_placement.SetOrientation(value);
        case kZParamMaterialShininess:
            return SetShininess(value);
        case kZParamMaterialLuminosity:
            return SetLuminosity(value);
        case kZParamMaterialTransmission:
            return SetTransmission(value);
        case kZParamMaterialToonAngle:
            return SetToonAngle(value);
        case kZParamMaterialOutlineWidth:
            return SetOutlineWidth(value);
        case kZParamMaterialOutlineOffset:
            return SetOutlineOffset(value);
        case kZParamMaterialGloss:
            return SetGloss(value);
        case kParamFixedLarge:
        case kParamFixedOne:
            return;
        case kZParamMaterialRoughness:
            return SetRoughness(value);
        case kZParamMaterialTopWeight:
            return SetTopWeight(value);
        case kZParamMaterialEmitterIntensity:
            return SetEmitterIntensity(value);
        case kZParamMaterialEmitterRange:
            return SetEmitterRange(value);
        case kZParamMaterialEmitterSoftness:
            return SetEmitterSoftness(value);
        case kZParamMaterialBaseRoughness:
            return SetBaseRoughness(value);
        case kZParamMaterialExtraScale:
            return SetExtraScale(value);
        case kZParamMaterialExtraWeight:
            return SetExtraWeight(value);
    }
    CZProperty::SetParamFloat(id, qualifier, value);
}

void CZMaterial::GetParamVct2(int id, int qualifier, CZVector2* value) {
    if (id == kZParamTexturePosition)
        *value = m_placement.GetPosition();
    else if (id == kZParamTextureScale)
        *value = m_placement.GetScale();
    else
        CZProperty::GetParamVct2(id, qualifier, value);
}

void CZMaterial::SetParamVct2(int id, int qualifier, const CZVector2& value) {
    if (id == kZParamTexturePosition)
        m_placement.SetPosition(value);
    else if (id == kZParamTextureScale)
        m_placement.SetScale(value);
    else
        CZProperty::SetParamVct2(id, qualifier, value);
}

void CZMaterial::GetParamVct3(int id, int qualifier, CZVector3* value) {
    if (id == kZParamMaterialExtraVector)
        *value = m_extraVector;
    else
        CZProperty::GetParamVct3(id, qualifier, value);
}

void CZMaterial::SetParamVct3(int id, int qualifier, const CZVector3& value) {
    if (id == kZParamMaterialExtraVector)
        SetExtraVector(value);
    else
        CZProperty::SetParamVct3(id, qualifier, value);
}

void CZMaterial::GetParamColor(int id, int qualifier, CZColor* value) {
    switch (id) {
        case kZParamMaterialAmbient:
            *value = m_ambient;
            return;
        case kZParamMaterialSpecular:
            *value = m_specular;
            return;
        case kZParamMaterialEmissive:
            *value = m_emissive;
            return;
        case kZParamMaterialColor:
            *value = GetActiveColor();
            return;
        case kZParamMaterialOutlineColor:
            *value = m_outlineColor;
            return;
        case kZParamMaterialTopColor:
            *value = m_topColor;
            return;
    }
    CZProperty::GetParamColor(id, qualifier, value);
}

void CZMaterial::SetParamColor(int id, int qualifier, const CZColor& value) {
    switch (id) {
        case kZParamMaterialAmbient:
            return SetExplicitAmbient(value);
        case kZParamMaterialSpecular:
            return SetExplicitSpecular(value);
        case kZParamMaterialEmissive:
            return SetExplicitEmissive(value);
        case kZParamMaterialColor:
            return SetActiveColor(value);
        case kZParamMaterialOutlineColor:
            return SetOutlineColor(value);
        case kZParamMaterialTopColor:
            return SetTopColor(value);
    }
    CZProperty::SetParamColor(id, qualifier, value);
}
