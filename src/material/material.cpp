/*
 * Keeps the values of a surface consistent while they are edited: its physical description, the
 * lighting colours derived from it, its light emission, its outline and its links to pictures.
 * Setters limit their input, skip values that change nothing and count real changes in
 * m_changeCounter. In most cases a change of colour, roughness or luminosity also recomputes the
 * lighting colours, unless these are set explicitly. GetRevision combines the counters of the
 * material, its placement and its pictures into one number that users can compare. Pictures are
 * linked from both sides, so linking and detaching must also update the owner list of the picture.
 */
#include "material/material.h"

#include <algorithm>
#include <cmath>

#include "entity/universe_mgr.h"
#include "material/image.h"
#include "material/material_optics.h"
#include "material/toon_ramp.h"

namespace {

// Lower limit for shininess too, which keeps both values above 0 in the setters that clamp with
// it.
constexpr float kSmallestRoughness = 0.0001f;

// Alpha is left out of the comparison, and CopyRGB keeps the alpha of its target, so colour
// setters built on the two neither notice nor change alpha.
bool HasRGB(const CZColor& a, const CZColor& b) {
    return a.r == b.r && a.g == b.g && a.b == b.b;
}

void CopyRGB(CZColor* target, const CZColor& source) {
    *target = {source.r, source.g, source.b, target->a};
}

bool IsModel(int model) {
    return model == kZModelWireframe || model == kZModelShaded || model == kZModelToon ||
           model == kZModelFlat || model == kZModelHiddenLine;
}

// Reflections grow with the square of the distance from half roughness.
float GetReflectionStrength(float roughness) {
    // Equals (1 - 2 * roughness) squared: 1 at roughness 0, 0.25 at 0.25, 0 at 0.5, and back to 1
    // at roughness 1.
    return 1 - (1 - roughness) * 4 * roughness;
}

}  // namespace

// Starting from the current counter of the placement keeps its initial state from counting as a
// change. The shininess must be set before the colours, which are derived from it.
CZMaterial::CZMaterial() : m_seenPlacement(m_placement.GetChangeCounter()) {
    m_shininess = ZShininessFromRoughness(m_roughness);
    UpdateDerivedColors();
}

CZMaterial::~CZMaterial() = default;

void CZMaterial::Reset() {
    // Each user drops the material; the list is shortened here, once for each.
    while (GetOwnerCount() > 0) {
        // Owners are taken from the end, so removing one doesn't shift those still to be visited.
        const int last = GetOwnerCount() - 1;
        GetOwner(last)->DropMaterial();
        RemoveOwner(last);
    }

    // One picture may serve both roles. The first call then clears both links, and the second test
    // finds a null pointer.
    if (m_imageMap) DetachImageMap(m_imageMap, false);
    if (m_environmentImage) DetachImageMap(m_environmentImage, false);
    m_toonRamp.reset();
    ++m_changeCounter;
    ++m_revision;
    CZProperty::Reset();
}

void CZMaterial::CopyEntityDataFrom(CZEntity* source) {
    CZProperty::CopyEntityDataFrom(source);
    auto* other = static_cast<CZMaterial*>(source);
    CopyValuesFrom(*other);
    if (other->m_imageMap) SetImageMap(other->m_imageMap);
    if (other->m_environmentImage) SetEnvironmentImage(other->m_environmentImage);
    m_toonRamp.reset();
}

// Unlike CopyEntityDataFrom, this leaves the picture links and the toon ramp of the target alone.
void CZMaterial::CopyFrom(CZEntity* source) {
    ClearCustomParams();
    CopyBaseDataFrom(source);
    CopyValuesFrom(*static_cast<CZMaterial*>(source));
}

void CZMaterial::CopyValuesFrom(const CZMaterial& other) {
    // Assigns just the CZMaterialValues part of the object; members that CZMaterial declares
    // itself are not touched, which is why the placement is copied separately.
    static_cast<CZMaterialValues&>(*this) = other;
    m_placement.CopyFrom(other.m_placement);
    ++m_changeCounter;
}

// ---- Changes

template <class T>
bool CZMaterial::Change(T* value, const T& newValue) {
    // Returns whether the value differed, so callers can skip further work. Equal values leave the
    // counter alone and cause no new revision.
    if (*value == newValue) return false;
    *value = newValue;
    ++m_changeCounter;
    return true;
}

// Changes are gathered when somebody asks: three setter calls between two queries raise the
// revision by one step, not three. The counters are compared for inequality, so wrapping around
// does no harm.
unsigned CZMaterial::GetRevision() {
    const unsigned image = m_imageMap ? m_imageMap->GetChangeCounter() : 0;
    const unsigned environment = m_environmentImage ? m_environmentImage->GetChangeCounter() : 0;
    if (m_changeCounter == m_seenChange && m_placement.GetChangeCounter() == m_seenPlacement &&
        image == m_seenImage && environment == m_seenEnvironment)
        return m_revision;
    m_seenChange = m_changeCounter;
    m_seenPlacement = m_placement.GetChangeCounter();
    m_seenImage = image;
    m_seenEnvironment = environment;
    return ++m_revision;
}

void CZMaterial::SetDefaultFlag(bool on) {
    MarkLoaded();
    m_isDefault = on;
}

// ---- The physical description

void CZMaterial::SetActiveColor(const CZColor& color) {
    // With explicit colours, the diffuse colour is what the user edits. Otherwise it is m_color,
    // from which the lighting colours must then be derived again.
    CZColor* active = m_explicitColors ? &m_diffuse : &m_color;
    if (HasRGB(*active, color)) return;
    CopyRGB(active, color);
    if (!m_explicitColors) UpdateDerivedColors();
    ++m_changeCounter;
}

void CZMaterial::SetRoughness(float roughness) {
    ZClampFloat(&roughness, kSmallestRoughness, 1);
    if (roughness == m_roughness) return;
    m_roughness = roughness;
    // Roughness and shininess describe the same property; this setter and SetShininess each
    // compute the other value, so the two stay in step.
    m_shininess = ZShininessFromRoughness(roughness);
    if (!m_explicitColors) UpdateDerivedColors();
    ++m_changeCounter;
}

void CZMaterial::SetShininess(float shininess) {
    ZClampFloat(&shininess, kSmallestRoughness, 1);
    if (shininess == m_shininess) return;
    m_shininess = shininess;
    m_roughness = ZRoughnessFromShininess(shininess);
    if (!m_explicitColors) UpdateDerivedColors();
    ++m_changeCounter;
}

void CZMaterial::SetLuminosity(float luminosity) {
    // Written as a negation so that NaN also becomes 0. There is no upper limit here;
    // UpdateGLColors limits the value to 1 for its own use.
    if (!(luminosity > 0)) luminosity = 0;
    if (m_explicitColors || luminosity == m_luminosity) return;
    m_luminosity = luminosity;
    UpdateDerivedColors();
    ++m_changeCounter;
}

void CZMaterial::SetTransmission(float transmission) {
    Change(&m_transmission, std::clamp(transmission, 0.0f, 1.0f));
}

void CZMaterial::SetDoubleLayer(bool on) {
    Change(&m_doubleLayer, on);
}

void CZMaterial::SetTopWeight(float weight) {
    Change(&m_topWeight, std::clamp(weight, 0.0f, 1.0f));
}

void CZMaterial::SetTopColor(const CZColor& color) {
    if (HasRGB(m_topColor, color)) return;
    CopyRGB(&m_topColor, color);
    ++m_changeCounter;
}

void CZMaterial::SetBaseRoughness(float roughness) {
    Change(&m_baseRoughness, std::clamp(roughness, kSmallestRoughness, 1.0f));
}

void CZMaterial::SetReflectionLevel(int level) {
    Change(&m_reflectionLevel, std::max(level, 0));
}

float CZMaterial::GetGloss() const {
    return m_roughness < 0.5f ? GetReflectionStrength(m_roughness) : 0;
}

// Inverts GetGloss on the smooth half of the roughness range: gloss 0.25 gives roughness (1 - 0.5)
// * 0.5 = 0.25, and gloss 0 gives 0.5.
void CZMaterial::SetGloss(float gloss) {
    if (!(gloss > 0)) gloss = 0;
    gloss = std::min(gloss, 1.0f);
    Change(&m_roughness, (1 - std::sqrt(gloss)) * 0.5f);
    m_shininess = ZShininessFromRoughness(m_roughness);
    if (!m_explicitColors) UpdateDerivedColors();

    // Transparent or smooth surfaces need no coat.
    const bool needsCoat = m_transmission <= 0 && m_roughness > 0.25f;
    if (needsCoat) SetBaseRoughness(0.8f);
    SetDoubleLayer(needsCoat && m_topWeight > 0);
    // More gloss gets more levels of reflection: 0.3 gives 1, 0.6 gives 2 and 0.95 gives 4.
    SetReflectionLevel(gloss > 0.9f ? 4 : gloss > 0.5f ? 2 : gloss > 0.05f ? 1 : 0);
}

// Differs from GetGloss above half roughness, where the strength rises again: roughness 0.75 gives
// 0.25 here and 0 there.
float CZMaterial::GetGlossFactor() const {
    return GetReflectionStrength(std::min(m_roughness, 1.0f));
}

void CZMaterial::SetKind(int kind) {
    Change(&m_kind, std::clamp<int>(kind, kZMaterialOther, kZMaterialDielectric));
}

void CZMaterial::SetRayTraceFlag(bool on) {
    Change(&m_rayTrace, on);
}

void CZMaterial::SetExtraScale(float scale) {
    Change(&m_extraScale, std::clamp(scale, 0.1f, 10.0f));
}

void CZMaterial::SetExtraWeight(float weight) {
    Change(&m_extraWeight, std::clamp(weight, 0.0f, 1.0f));
}

void CZMaterial::SetExtraVector(const CZVector3& vector) {
    if (m_extraVector.Equals(vector)) return;
    m_extraVector = vector;
    ++m_changeCounter;
}

// ---- Light

int CZMaterial::GetEmitterState() const {
    // A portal counts whatever its intensity and range are, while a light without enough of either
    // is inert.
    if (m_emitterKind == kZEmitterPortal) return kZEmitterPortal;
    const bool shines = m_emitterIntensity >= 0.0001f && m_emitterRange > 0;
    return m_emitterKind == kZEmitterLight && shines ? kZEmitterLight : kZEmitterInert;
}

template <class T>
void CZMaterial::ChangeEmitter(T* value, const T& newValue) {
    // The framework hears of a change only if the effective state differs. For a light with a
    // range, raising the intensity from 0 to 5 is announced, but from 5 to 6 just counts as a
    // change of the material.
    const int state = GetEmitterState();
    if (!Change(value, newValue)) return;
    if (GetEmitterState() != state && GetFramework()) GetFramework()->OnMaterialEmitterChanged(this);
}

void CZMaterial::SetEmitterType(int kind) {
    ChangeEmitter(&m_emitterKind, std::clamp<int>(kind, kZEmitterInert, kZEmitterPortal));
}

void CZMaterial::SetEmitterIntensity(float intensity) {
    ChangeEmitter(&m_emitterIntensity, std::max(intensity, 0.0f));
}

void CZMaterial::SetEmitterRange(float range) {
    ChangeEmitter(&m_emitterRange, std::max(range, 0.0f));
}

// GetEmitterState doesn't look at this switch, so a plain Change is enough and the framework is
// not called.
void CZMaterial::SetEmitterOn(bool on) {
    Change(&m_emitterOn, on);
}

void CZMaterial::SetEmitterSoftness(float softness) {
    Change(&m_emitterSoftness, softness > 0 ? softness : 0.0f);
}

// ---- Lighting colours

bool CZMaterial::IsExplicitColorModel() const {
    return m_lightingModel == kZModelShaded || m_lightingModel == kZModelToon;
}

void CZMaterial::SetLightingModel(int model) {
    if (!IsModel(model) || !Change(&m_lightingModel, model)) return;
    if (!m_explicitColors || IsExplicitColorModel()) return;
    // The new model doesn't support explicit colours.
    TakeColorFromGLColors();
    m_explicitColors = false;
    UpdateDerivedColors();
}

void CZMaterial::SetExplicitColors(bool on) {
    if (!IsExplicitColorModel() || on == m_explicitColors) return;
    // The colour must be taken back before the update below, which overwrites the diffuse and
    // emissive colours it is computed from. When switching on, the same update provides the
    // derived colours as starting values.
    if (!on) TakeColorFromGLColors();
    m_explicitColors = on;
    UpdateDerivedColors();
    ++m_changeCounter;
}

void CZMaterial::TakeColorFromGLColors() {
    ZColorFromGLColors(m_diffuse, m_emissive, &m_color, &m_luminosity);
}

// Without explicit colours a write is ignored, as the next derivation would replace it anyway. The
// diffuse colour has its own way in through SetActiveColor.
void CZMaterial::ChangeExplicitColor(CZColor* color, const CZColor& newColor) {
    if (!m_explicitColors || HasRGB(*color, newColor)) return;
    CopyRGB(color, newColor);
    ++m_changeCounter;
}

void CZMaterial::SetExplicitAmbient(const CZColor& color) {
    ChangeExplicitColor(&m_ambient, color);
}

void CZMaterial::SetExplicitSpecular(const CZColor& color) {
    ChangeExplicitColor(&m_specular, color);
}

void CZMaterial::SetExplicitEmissive(const CZColor& color) {
    ChangeExplicitColor(&m_emissive, color);
}

void CZMaterial::UpdateDerivedColors() {
    if (IsExplicitColorModel())
        ZDeriveLightingColors(m_color, m_luminosity, m_shininess, &m_ambient, &m_diffuse, &m_specular,
                              &m_emissive);
    else
        UpdateGLColors();
}

void CZMaterial::UpdateGLColors() {
    const float luminosity = std::clamp(m_luminosity, 0.0f, 1.0f);
    const float r = m_roughness;
    // Both factors are 1 at roughness 0 and 0 at roughness 1. At 0.5, mirror is about 0.004 and
    // fade is 0.5, so the highlight there is almost entirely surface colour at half strength.
    const float mirror = std::pow(1 - r, 8.0f);
    const float fade = 1 - 3 * r * r + 2 * r * r * r;

    // Smooth surfaces scatter little light.
    const float scattered = (1 - std::pow(1 - r, 32.0f)) * (0.7f * r * r * r + 0.3f);
    m_ambient.SetScaled(m_color, 1 - luminosity);
    m_diffuse.SetScaled(m_color, scattered * (1 - luminosity));
    m_emissive.SetScaled(m_color, luminosity);

    // Highlights have the colour of the surface, but get whiter the smoother it is. Don't load the picture
    // for this.
    m_specular = GetEffectiveColor(false, m_transmission);
    m_specular.a = 1;
    m_specular.ScaleRGB((1 - mirror) * fade);
    m_specular.AddScaledRGB(fade * mirror, {1, 1, 1, 1});
}

// ---- Toon drawings and outlines

void CZMaterial::SetToonAngle(float angle) {
    Change(&m_toonAngle, angle);
}

void CZMaterial::SetOutlineColor(const CZColor& color) {
    if (m_outlineColor.Equals(color)) return;
    m_outlineColor = color;
    ++m_changeCounter;
}

void CZMaterial::SetOutlineWidth(float width) {
    Change(&m_outlineWidth, std::clamp(width, 0.0f, 20.0f));
}

void CZMaterial::SetOutlineOffset(float offset) {
    Change(&m_outlineOffset, std::clamp(offset, 0.0f, 1.0f));
}

void CZMaterial::SetTransientFlag(bool on) {
    Change(&m_transient, on);
}

// ---- Pictures

void CZMaterial::RegisterWithImageMap(CZImageMap* map) {
    // Adds one owner entry for each role, so a picture used in both has two. The revision is
    // raised directly because the counter of the new picture may happen to equal the one seen
    // last.
    map->AddOwner(this);
    ++m_revision;
}

void CZMaterial::UnregisterFromImageMap(CZImageMap* map) {
    map->RemoveOwner(map->FindOwner(this));
}

void CZMaterial::SetImageMap(CZImageMap* map) {
    // An existing link is never replaced: the old picture must be detached first, or the call does
    // nothing.
    if (m_imageMap || !map) return;
    RegisterWithImageMap(map);
    m_imageMap = map;
}

void CZMaterial::SetEnvironmentImage(CZImage* image) {
    if (m_environmentImage || !image) return;
    RegisterWithImageMap(image);
    m_environmentImage = image;
}

// With keepLink the material forgets the picture but leaves the owner entry in it untouched. Both
// roles are tested independently, since the same picture can fill them.
void CZMaterial::DetachImageMap(CZEntity* map, bool keepLink) {
    if (map && map == m_imageMap) {
        if (!keepLink) UnregisterFromImageMap(m_imageMap);
        m_imageMap = nullptr;
        ++m_revision;
    }
    if (map && map == m_environmentImage) {
        if (!keepLink) UnregisterFromImageMap(m_environmentImage);
        m_environmentImage = nullptr;
        ++m_revision;
    }
}

void CZMaterial::SetEnvironmentMapOn(bool on) {
    if (on == m_environmentMapOn) return;
    // The first switch-on creates an image if none is linked. If that fails, the flag stays off.
    // Switching off keeps the image, so it is there for the next time.
    if (on && !m_environmentImage && GetFramework()) {
        auto* image = static_cast<CZImage*>(GetFramework()->CreateDataMap(kZClassImage));
        if (!image) return;
        image->SetFileName("");
        GetFramework()->AddDataMapToWorld(image, GetWorldIndex());
        SetEnvironmentImage(image);
    }
    // Makes the next query of the revision detect a change.
    m_seenChange = m_changeCounter - 1;
    m_environmentMapOn = on;
}
