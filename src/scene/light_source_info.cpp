/*
 * Reduces lights, emissive shapes, emitter samples and the sun to one set of colours, falloff,
 * position and direction, and mixes toon colours from it. Each setter first resets the object,
 * then stores world values; once the source has a place, PlaceFor derives the values relative to
 * the camera. GetRenderRecord later passes the result to the graph port, asking the light itself
 * if there is one. ZGetToonColors reads the clamped colours of the frame's lights.
 */
#include "scene/light_source_info.h"

#include <algorithm>
#include <cmath>

#include "core/color.h"
#include "core/light_color.h"
#include "core/scalar.h"
#include "entity/camera_options.h"
#include "material/material.h"
#include "material/toon_ramp.h"
#include "render_gl/graph_port.h"
#include "scene/camera.h"
#include "scene/full_ks.h"
#include "scene/lights.h"
#include "scene/shape.h"

namespace {

// Exponents in a port record run from 0 to 1 and stand for powers up to 128, so 1/128 is the first
// power.
constexpr float kCosineExponent = 1.0f / 128;  // falls off with the cosine
constexpr float kSampleRange = 50000;
const CZVector3 kForwards{0, 0, -1};

// An emitter's light falls to a tenth at three times its range.
float GetEmitterAttenuation(float range) {
    // A range of 10 gives 9 / 900 = 0.01. At distance 30, with a constant term of 1, that leaves 1
    // / (1 + 0.01 * 900) = 0.1.
    return 9 / (3 * range * 3 * range);
}

CZVector3 ToVector(const CZColor& color) {
    return {color.r, color.g, color.b};
}

void GetColor(const CZVector3& source, CZColor* color, bool clamp) {
    color->r = source.x;
    color->g = source.y;
    color->b = source.z;
    if (clamp) color->ClampRGB();
}

}  // namespace

void CZLightSourceInfo::PlaceFor(CZCamera* camera) {
    // The world values go in first, so that without a camera, or one without a coordinate system,
    // both sets are equal.
    cameraPosition = worldPosition;
    cameraDirection = worldDirection;
    if (!camera || !camera->GetKS()) return;
    camera->GetKS()->InverseTransformPointInPlace(&cameraPosition);
    camera->GetKS()->InverseTransformVectorInPlace(&cameraDirection);
    cameraDirection.Normalize();
}

void CZLightSourceInfo::SetFromLight(CZLight* source, CZCamera* camera) {
    *this = {};
    light = source;
    directional = source->IsKindOf(kZClassDirectionalLight);
    positional = source->IsKindOf(kZClassPointLight);
    const auto* spotLight = ZCastTo<CZSpotLight>(source);
    spot = spotLight != nullptr;
    if (spotLight) {
        // With a cone of pi the cosine of the half angle can round to just below 0.
        coneCosine = std::max(std::cos(spotLight->GetConeAngle() / 2), 0.0f);
        exponent = 128 * spotLight->GetExponent();
    }
    CZColor color;
    // These getters have already multiplied in the light's intensity. The field set below is extra
    // information, not a factor still to be applied.
    source->GetAmbientColor(&color, false);
    ambient = ToVector(color);
    source->GetDiffuseColor(&color, false);
    diffuse = ToVector(color);
    source->GetSpecularColor(&color, false);
    specular = ToVector(color);
    intensity = source->GetIntensity();

    // A light without a coordinate system keeps its colours, but position, direction and
    // attenuation stay 0.
    if (!source->GetKS()) return;
    if (positional) {
        worldPosition = source->GetKS()->GetPosition();
        quadraticAttenuation = static_cast<CZPointLight*>(source)->GetQuadraticAttenuation();
    }
    if (spot || directional) {
        ZTransformVectorByKS(*source->GetKS(), kForwards, &worldDirection);
        worldDirection.Normalize();
    }
    PlaceFor(camera);
}

void CZLightSourceInfo::SetFromEmissiveShape(CZShape* shape, CZCamera* camera) {
    *this = {};
    const CZMaterial* material = shape->GetMaterial();
    if (!material || !shape->GetKS()) return;
    intensity = material->GetEmitterIntensity();
    ambient = diffuse = specular = ToVector(material->GetEffectiveColor(true, 0)) * intensity;
    positional = shape->GetEmissionSolidAngle() == 4 * kZPi;
    spot = !positional;
    quadraticAttenuation = GetEmitterAttenuation(material->GetEmitterRange());
    // coneCosine stays 0 for emitters, so a spot covers the whole half space. A solid angle of pi
    // falls off with the cosine; others shine evenly.
    exponent = shape->GetEmissionSolidAngle() == kZPi ? kCosineExponent : 0;

    worldPosition = shape->GetKS()->GetPosition();
    worldDirection = shape->GetEmitterNormal();
    // An emitter that shines all around has no facing side, so its local z axis replaces the
    // normal.
    if (positional) {
        ZTransformVectorByKS(*shape->GetKS(), {0, 0, 1}, &worldDirection);
        worldDirection.Normalize();
    }
    PlaceFor(camera);
}

void CZLightSourceInfo::SetFromEmitterSample(CZShape* shape, CZCamera* camera, float weight,
                                             const CZColor& color) {
    *this = {};
    spot = true;
    // The attenuation becomes 9 / 150000^2 = 4e-10, so even at distance 1000 a sample loses only
    // about 0.04 percent.
    quadraticAttenuation = GetEmitterAttenuation(kSampleRange);
    exponent = kCosineExponent;
    worldPosition = shape->GetEmitterCenter();
    worldDirection = shape->GetEmitterNormal();
    ambient = diffuse = specular = ToVector(color) * (weight * shape->GetProjectedArea(worldDirection));
    // The luminance is that of the plain colour, without the weight and area that scale the three
    // colours above.
    intensity = ZGetLuminance(ToVector(color));
    PlaceFor(camera);
}

void CZLightSourceInfo::SetFromSun(CZCamera* camera, const CZColor& color, float polarAngle, float azimuth) {
    *this = {};
    directional = true;
    ambient = diffuse = specular = ToVector(color);
    intensity = ZGetLuminance(diffuse);
    // Points from the sun to the scene, hence the minus signs: a polar angle of 0 gives (0, 0,
    // -1), straight down the z axis.
    worldDirection = {-std::cos(azimuth) * std::sin(polarAngle), -std::sin(azimuth) * std::sin(polarAngle),
                      -std::cos(polarAngle)};
    PlaceFor(camera);
}

void CZLightSourceInfo::GetRenderRecord(CZPortLight* record) const {
    if (light) {
        light->GetLightRecord(record);
        return;
    }
    record->directional = directional;
    record->point = positional;
    record->spot = spot;
    // Diffuse can serve for all three, since every setter that leaves light null stores the same
    // colour in each.
    for (CZColor* color : {&record->ambient, &record->diffuse, &record->specular}) {
        GetColor(diffuse, color, false);
        color->a = 1;
    }
    record->attenuation[0] = 1;
    record->attenuation[1] = 0;
    record->attenuation[2] = quadraticAttenuation;
    record->spotAngle = 2 * std::acos(coneCosine);
    record->spotExponent = exponent;
    record->position = worldPosition;
    record->direction = worldDirection;
    record->intensity = intensity;
}

void CZLightSourceInfo::GetAmbient(CZColor* color, bool clamp) const {
    GetColor(ambient, color, clamp);
}

void CZLightSourceInfo::GetDiffuse(CZColor* color, bool clamp) const {
    GetColor(diffuse, color, clamp);
}

void CZLightSourceInfo::GetSpecular(CZColor* color, bool clamp) const {
    GetColor(specular, color, clamp);
}

// ---- Toon drawings

// The angle or shininess of a damaged material may be NaN or infinite.
static int Truncate(double value) {
    // NaN fails the comparison and becomes 0 too. The bound also keeps the conversion to int
    // within its range.
    return std::abs(value) < INT16_MAX ? int(value) : 0;
}

// The three sums build on each other: dark has emissive and ambient light, bright adds diffuse,
// highlight adds specular. A toon angle of 0 starts the bright part at step 0, a right angle at
// the middle.
CZToonColors ZGetToonColors(const CZMaterial& material, const CZCameraOptions& options) {
    constexpr int kSteps = CZToonColors::kSteps;
    CZToonColors colors;
    colors.dark = colors.bright = colors.highlight = material.GetEmissive();
    const auto add = [](CZColor light, const CZColor& surface, std::initializer_list<CZColor*> sums) {
        light.Multiply(surface);
        for (CZColor* sum : sums) sum->Add(light);
    };
    for (int i = 0; i < options.lightCount; ++i) {
        CZColor ambient, diffuse, specular;
        options.lights[i].GetAmbient(&ambient, true);
        options.lights[i].GetDiffuse(&diffuse, true);
        options.lights[i].GetSpecular(&specular, true);
        add(ambient, material.GetAmbient(), {&colors.dark, &colors.bright, &colors.highlight});
        add(diffuse, material.GetDiffuse(), {&colors.bright, &colors.highlight});
        add(specular, material.GetSpecular(), {&colors.highlight});
    }

    // The angle moves the edge of the shadow, the shininess that of the highlight.
    colors.brightStart = kSteps / 2 - Truncate(std::cos(material.GetToonAngle()) * 0.5f * kSteps);
    // A shininess of 1 leaves the highlight only the last step; 0 starts it 5 percent of the steps
    // earlier.
    colors.highlightStart = kSteps - 1 - Truncate((1 - double(material.GetShininess())) * kSteps * 0.05);
    return colors;
}
