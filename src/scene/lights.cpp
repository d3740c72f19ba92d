/*
 * Keeps the settings of point, spot and parallel lights, fills the graph port's light records from
 * them and draws their icons. Numeric setters limit their value, call MarkChanged only on a real
 * change and refresh what depends on it: UpdateAttenuation derives range and falloff from the
 * radius, UpdateExponent the spot's exponent from softness and cone angle. Icon boxes are merely
 * marked stale and get rebuilt when next asked for. Spot and parallel lights shine along their
 * local negative z axis, which the icons follow.
 */
#include "scene/lights.h"

#include <algorithm>
#include <cmath>

#include "core/scalar.h"
#include "render_gl/graph_port.h"
#include "scene/draw_helpers.h"
#include "scene/full_ks.h"

// ---- Common to all lights

CZLight::CZLight() : m_ambient(1, 1, 1, 1), m_diffuse(1, 1, 1, 1), m_specular(1, 1, 1, 1) {}

void CZLight::CopyLightData(const CZLight& source) {
    m_ambient = source.m_ambient;
    m_diffuse = source.m_diffuse;
    m_specular = source.m_specular;
    m_intensity = source.m_intensity;
    m_ambientFactor = source.m_ambientFactor;
    m_size = source.m_size;
    m_on = source.m_on;
    // Not taken from the source: the light that receives the data always starts with this flag
    // cleared.
    m_excludedFromMerge = false;
    MarkChanged();
}

void CZLight::CopyFrom(CZEntity* source) {
    // Copying onto itself must stop here, as the next step would clear the custom parameters that
    // are about to be copied. The source has to be a light, since the casts below are unchecked.
    if (source == this) return;
    ClearCustomParams();
    CopyObjectFrom(static_cast<CZObject*>(source));
    CopyLightData(*static_cast<CZLight*>(source));
}

void CZLight::DuplicateFrom(CZObject* source, CZFullKS* state) {
    CZUnitObject::DuplicateFrom(source, state);
    CopyLightData(*static_cast<CZLight*>(source));
}

void CZLight::SetRenderFlag(bool on) {
    // Compared before the base class stores the new flag; afterwards the two would no longer
    // differ.
    if (HasFlag(kZObjectRenderFlag) != on) MarkChanged();
    CZUnitObject::SetRenderFlag(on);
}

void CZLight::SetIntensity(float value) {
    // Written so that NaN becomes 0 as well as negative values. A stored NaN would differ from
    // everything, itself included, and report a change on each call.
    value = value > 0 ? value : 0;
    if (value != m_intensity) MarkChanged();
    m_intensity = value;
}

void CZLight::SetAmbientFactor(float value) {
    value = value > 0 ? value : 0;
    if (value != m_ambientFactor) MarkChanged();
    m_ambientFactor = value;
}

void CZLight::SetOn(bool on) {
    if (on != m_on) MarkChanged();
    m_on = on;
}

// One setter serves the three colours. The template argument picks the field, and FindParam
// instantiates it once for each.
template <CZColor CZLight::*color>
void CZLight::SetColor(const CZColor& value) {
    if ((this->*color).Equals(value)) return;
    this->*color = value;
    MarkChanged();
}

// Intensity scales only red, green and blue; alpha is limited to 0..1 whether or not clamp is set.
// A red of 0.8 at intensity 2 becomes 1.6 and stays so without clamp.
static void GetScaled(const CZColor& source, float factor, bool clamp, CZColor* color) {
    *color = {source.r * factor, source.g * factor, source.b * factor, std::clamp(source.a, 0.0f, 1.0f)};
    if (clamp) color->ClampRGB();
}

void CZLight::GetAmbientColor(CZColor* color, bool clamp) const {
    GetScaled(m_ambient, m_intensity * m_ambientFactor, clamp, color);
}

void CZLight::GetDiffuseColor(CZColor* color, bool clamp) const {
    GetScaled(m_diffuse, m_intensity, clamp, color);
}

void CZLight::GetSpecularColor(CZColor* color, bool clamp) const {
    GetScaled(m_specular, m_intensity, clamp, color);
}

void CZLight::FillColors(CZPortLight* record) const {
    // The record gets unclamped colours with the intensity already in them, so bright lights keep
    // values above 1.
    GetAmbientColor(&record->ambient, false);
    GetDiffuseColor(&record->diffuse, false);
    GetSpecularColor(&record->specular, false);
    record->intensity = m_intensity;
}

const CZParamRow* CZLight::FindParam(int id) {
    using T = CZLight;
    static constexpr CZParamRow kRows[] = {
        ZParam<&T::m_on, &T::SetOn>(kZParamLightOn),
        ZParam<&T::m_ambient, &T::SetColor<&T::m_ambient>>(kZParamLightAmbient),
        ZParam<&T::m_diffuse, &T::SetColor<&T::m_diffuse>>(kZParamLightDiffuse),
        ZParam<&T::m_specular, &T::SetColor<&T::m_specular>>(kZParamLightSpecular),
        ZParam<&T::m_intensity, &T::SetIntensity>(kZParamLightIntensity),
        ZParam<&T::m_ambientFactor, &T::SetAmbientFactor>(kZParamLightAmbientFactor),
        ZParam<&T::m_size>(kZParamLightSize),
    };
    return ZFindParam<kRows>(id);
}

// ---- Point lights

void CZPointLight::CopyLightData(const CZLight& source) {
    CZLight::CopyLightData(source);
    // Set before the cast, so that the box is rebuilt for a source of any kind. A source that is
    // not a point light leaves radius and attenuation mode as they are.
    m_iconBoxStale = true;
    const auto* other = ZCastTo<CZPointLight>(&source);
    if (!other) return;
    m_attenuationMode = other->m_attenuationMode;
    m_radius = other->m_radius;
    // Range and coefficients are not copied but derived again from the mode and radius just taken
    // over.
    UpdateAttenuation();
}

// Half of the light remains at the radius, a tenth at the range.
void CZPointLight::UpdateAttenuation() {
    // Without attenuation all three stay 0. SetRadius keeps the radius at 0.1 or more, so the
    // divisions below never meet a 0 from there.
    m_range = m_linearAttenuation = m_quadraticAttenuation = 0;
    if (m_attenuationMode == kZAttenuationQuadratic) {
        // A radius of 2 gives range 6 and coefficient 9 / 36 = 0.25. With a constant term of 1,
        // the light is 1 / (1 + 0.25 * 4) = 0.5 at 2 and 1 / (1 + 9) = 0.1 at 6.
        m_range = 3 * m_radius;
        m_quadraticAttenuation = 9 / (m_range * m_range);
    } else if (m_attenuationMode == kZAttenuationLinear) {
        // A radius of 2 gives range 18 and coefficient 0.5, so 1 / (1 + 0.5 * 2) = 0.5 at 2 and 1
        // / (1 + 9) = 0.1 at 18.
        m_range = 9 * m_radius;
        m_linearAttenuation = 9 / m_range;
    }
}

void CZPointLight::SetAttenuationMode(int mode) {
    // Relies on the mode constants running from none, the lowest, to linear, the highest. A value
    // outside ends up at the nearer end.
    mode = std::clamp(mode, int(kZAttenuationNone), int(kZAttenuationLinear));
    if (mode == m_attenuationMode) return;
    m_attenuationMode = mode;
    UpdateAttenuation();
    MarkChanged();
}

void CZPointLight::SetRadius(float radius) {
    constexpr float kMinRadius = 0.1f;
    radius = radius > kMinRadius ? radius : kMinRadius;
    if (radius == m_radius) return;
    m_radius = radius;
    UpdateAttenuation();
    MarkChanged();
    m_iconBoxStale = true;
}

void CZPointLight::SetRange(float range) {
    if (m_attenuationMode == kZAttenuationQuadratic) SetRadius(range / 3);
    if (m_attenuationMode == kZAttenuationLinear) SetRadius(range / 9);
}

const CZParamRow* CZPointLight::FindParam(int id) {
    using T = CZPointLight;
    static constexpr CZParamRow kRows[] = {
        ZParam<&T::m_attenuationMode, &T::SetAttenuationMode>(kZParamPointLightAttenuation),
        ZParam<&T::m_range, &T::SetRange>(kZParamPointLightRange),
        ZParam<&T::m_radius, &T::SetRadius>(kZParamPointLightRadius),
    };
    return ZFindParam<kRows>(id);
}

// Common to point and spot lights; the callers set the point and spot flags themselves. Without a
// coordinate system the record's position is left as it was.
void CZPointLight::FillPointRecord(CZPortLight* record) {
    FillColors(record);
    record->directional = false;
    record->attenuation[0] = GetConstantAttenuation();
    record->attenuation[1] = m_linearAttenuation;
    record->attenuation[2] = m_quadraticAttenuation;
    if (GetKS()) record->position = GetKS()->GetPosition();
}

void CZPointLight::GetLightRecord(CZPortLight* record) {
    FillPointRecord(record);
    record->point = true;
    record->spot = false;
}

const CZBox3D* CZPointLight::GetLocalBBoxRef() {
    if (m_iconBoxStale) UpdateIconBox();
    return &m_iconBox;
}

void CZPointLight::StoreIconBox(const CZBox3D& box) {
    m_iconBox = box;
    // Clearing the flag here means that an UpdateIconBox has to end with StoreIconBox, or the box
    // would be rebuilt at each request.
    m_iconBoxStale = false;
}

void CZPointLight::UpdateIconBox() {
    // Draw shows a sphere of radius 0.5 even for smaller lights, so the box never gets smaller
    // than that.
    const float half = std::max(m_radius, 0.5f);
    StoreIconBox({{-half, -half, -half}, {half, half, half}});
}

void CZPointLight::Draw(const CZCameraOptions& options, IZGraphPort3D* port) {
    constexpr float kSourceRadius = 0.5f;
    port->SetColor(GetOwnDiffuse());
    port->PushMatrix();
    port->Rotate(90, 1, 0, 0);
    ZDrawWireSphere(port, kSourceRadius);
    if (m_radius > kSourceRadius) {
        ZDrawWireSphere(port, m_radius);
        for (const CZVector3& end :
             {CZVector3(m_radius, 0, 0), CZVector3(0, m_radius, 0), CZVector3(0, 0, m_radius)})
            ZDrawLine(port, -end, end);
    }
    port->PopMatrix();
}

// ---- Spot lights

// The angle at which cos^128 is one half: the sharpest spot there is.
constexpr double kSharpestAngle = 0.103975425625185;
constexpr double kRightAngle = 1.5707963267948966;
constexpr double kStraightAngle = 3.1415926535897932;

CZSpotLight::CZSpotLight() {
    // The exponent is a derived value and has to match the initial softness and cone angle from
    // the start.
    UpdateExponent();
}

void CZSpotLight::CopyLightData(const CZLight& source) {
    CZPointLight::CopyLightData(source);
    const auto* other = ZCastTo<CZSpotLight>(&source);
    if (!other) return;
    m_coneAngle = other->m_coneAngle;
    m_innerAngle = other->m_innerAngle;
    m_softness = other->m_softness;
    // Can be copied without UpdateExponent, because the softness and cone angle it depends on come
    // from the same source.
    m_exponent = other->m_exponent;
}

// Chooses the exponent by the angle at which half of the light is left: 90 degrees for a softness of 0, the
// sharpest angle for 1.
void CZSpotLight::UpdateExponent() {
    const double softness = m_softness, cone = m_coneAngle;
    // For softness 0.5 and a cone of 90 degrees the fraction is 0.5 / (1 + 5 * 0.5 * 0.5) = 0.222,
    // so the angle is about 0.43 and the exponent about 0.057.
    const double angle = kSharpestAngle + (kRightAngle - kSharpestAngle) * (1 - softness) /
                                              (1 + 5 * softness * (1 - cone / kStraightAngle));
    const double cosine = std::cos(angle);
    // At a right angle the cosine is 0 but for rounding, and its logarithm would be useless.
    // Exponent 0 then means even light across the cone.
    const double exponent = cosine > 1e-12 ? std::log(0.5) / (128 * std::log(cosine)) : 0;
    m_exponent = float(std::clamp(exponent, 0.0, 1.0));
}

void CZSpotLight::SetConeAngle(float angle) {
    angle = ZLimit(angle, 0, kZPi);
    if (angle == m_coneAngle) return;
    m_coneAngle = angle;
    // Keeps the inner angle within the cone when the cone narrows; widening it leaves the inner
    // angle alone. UpdateExponent must follow, as it reads the new cone angle.
    m_innerAngle = std::min(m_innerAngle, angle);
    UpdateExponent();
    MarkChanged();
    MarkIconBoxStale();
}

void CZSpotLight::SetInnerAngle(float angle) {
    angle = ZLimit(angle, 0, m_coneAngle);
    if (angle == m_innerAngle) return;
    m_innerAngle = angle;
    MarkChanged();
    MarkIconBoxStale();
}

void CZSpotLight::SetSoftness(float softness) {
    softness = ZLimit(softness, 0, 1);
    if (softness == m_softness) return;
    m_softness = softness;
    UpdateExponent();
    MarkChanged();
    MarkIconBoxStale();
}

// Inverts UpdateExponent and stores the result as softness, from which the exponent is computed
// anew. Exponent 1 gives the sharpest angle, share 0 and softness 1; exponent 0 gives share 1 and
// softness 0. The fraction has the same form in both directions, because solving it for softness
// just swaps the two quantities.
void CZSpotLight::SetExponent(float exponent) {
    exponent = ZLimit(exponent, 0, 1);
    const double angle = exponent > 0 ? std::acos(std::pow(0.5, 1 / (128.0 * exponent))) : kRightAngle;
    const double share = (angle - kSharpestAngle) / (kRightAngle - kSharpestAngle);
    SetSoftness(float((1 - share) / (1 + 5 * share * (1 - m_coneAngle / kStraightAngle))));
}

void CZSpotLight::SetRadius(float radius) {
    CZPointLight::SetRadius(radius);
    MarkIconBoxStale();
}

const CZParamRow* CZSpotLight::FindParam(int id) {
    using T = CZSpotLight;
    static constexpr CZParamRow kRows[] = {
        ZParam<&T::m_coneAngle, &T::SetConeAngle>(kZParamSpotLightConeAngle),
        ZParam<&T::m_exponent, &T::SetExponent>(kZParamSpotLightExponent),
        ZParam<&T::m_softness, &T::SetSoftness>(kZParamSpotLightSoftness),
        ZParam<&T::m_innerAngle, &T::SetInnerAngle>(kZParamSpotLightInnerAngle),
    };
    return ZFindParam<kRows>(id);
}

static void GetShiningDirection(const CZObject& light, CZVector3* direction) {
    *direction = {0, 0, -1};
    if (light.GetKS()) light.GetKS()->TransformVectorInPlace(direction);
}

void CZSpotLight::GetLightRecord(CZPortLight* record) {
    // Comes first because it fills in the position, colours and attenuation that a spot shares
    // with a point light. The angle below is that of the whole cone, not half of it.
    FillPointRecord(record);
    record->point = false;
    record->spot = true;
    record->spotAngle = m_coneAngle;
    record->spotExponent = m_exponent;
    GetShiningDirection(*this, &record->direction);
}

void CZSpotLight::GetIconCone(float* baseRadius, float* depth) const {
    // This is the slanted side of the cone. Radius 10 and a cone of 60 degrees give side 2, base
    // radius 1 and depth 1.73; a cone of pi flattens to a disc of depth 0.
    const float length = 0.2f * GetRadius();
    *baseRadius = length * std::sin(m_coneAngle / 2);
    *depth = length * std::cos(m_coneAngle / 2);
}

void CZSpotLight::UpdateIconBox() {
    float radius, depth;
    GetIconCone(&radius, &depth);
    CZBox3D box;
    // The tip lies at the light's origin and the base at -depth. The axis line in Draw runs on to
    // the full radius and is not counted in.
    box.Extend(0, 0, 0);
    box.Extend(radius, radius, -depth);
    box.Extend(-radius, -radius, -depth);
    StoreIconBox(box);
}

void CZSpotLight::Draw(const CZCameraOptions& options, IZGraphPort3D* port) {
    static const CZColor kEdited(1, 0.5f, 0, 1);
    float radius, depth;
    GetIconCone(&radius, &depth);
    port->PushMatrix();
    port->Translate(0, 0, -depth);
    port->SetColor(HasSelectedParams() ? kEdited : GetOwnDiffuse());
    ZDrawCone(port, radius, depth, true);
    port->PopMatrix();
    port->SetColor(GetOwnDiffuse());
    // Drawn after PopMatrix, because its end points are measured from the tip and not from the
    // shifted base.
    ZDrawLine(port, {0, 0, 0}, {0, 0, -GetRadius()});
}

// ---- Parallel light

void CZDirectionalLight::GetLightRecord(CZPortLight* record) {
    // Only colours, flags and direction are written; position and attenuation in the record keep
    // what the caller had there.
    FillColors(record);
    record->directional = true;
    record->point = record->spot = false;
    GetShiningDirection(*this, &record->direction);
}

const CZBox3D* CZDirectionalLight::GetLocalBBoxRef() {
    if (m_iconBoxStale) UpdateIconBox();
    return &m_iconBox;
}

void CZDirectionalLight::UpdateIconBox() {
    m_iconBox = {{-1, -1, -1.2f}, {1, 1, 0}};
    m_iconBoxStale = false;
}

void CZDirectionalLight::Draw(const CZCameraOptions& options, IZGraphPort3D* port) {
    // A square with four arrows.
    port->SetColor(GetOwnDiffuse());
    port->BeginLineLoop();
    port->Vertex3f(1, 1, 0);
    port->Vertex3f(-1, 1, 0);
    port->Vertex3f(-1, -1, 0);
    port->Vertex3f(1, -1, 0);
    port->End();
    for (float x : {-0.5f, 0.5f}) {
        for (float y : {-0.5f, 0.5f}) {
            ZDrawLine(port, {x, y, 0}, {x, y, -1});
            port->PushMatrix();
            port->Translate(x, y, -1.1f);
            port->Rotate(-90, 1, 0, 0);
            // Applied to the head before the rotation, so the longer 0.2 lies along the head's own
            // y axis, which the rotation turns to the negative z axis, the way the light shines.
            port->Scale(0.1f, 0.2f, 0.1f);
            ZDrawArrowHead(port, 1);
            port->PopMatrix();
        }
    }
}
