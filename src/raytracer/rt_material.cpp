/*
 * Turns a scene material into colours and lobe weights, then shades surfaces and continues light
 * paths from those copied numbers. Update must run first: it copies the colours, then derives the
 * weights for the normal or the legacy model, and the const shading methods read the results. The
 * normal and the legacy functions make different use of the same fields, so weights from one model
 * don't fit the functions of the other. The texture is kept apart from this: it is checked for
 * staleness, dropped and fetched again from the material list without touching the weights.
 */
#include "raytracer/rt_material.h"

#include <algorithm>
#include <cmath>

#include "core/hit_differentials.h"
#include "core/light_color.h"
#include "core/sampling.h"
#include "core/scalar.h"
#include "material/image.h"
#include "material/material.h"
#include "raytracer/material_list.h"
#include "raytracer/rt_settings.h"
#include "raytracer/sun_sky.h"

namespace {

constexpr CZVector3 kWhite(1, 1, 1);
// Keeps roughness above zero. With 0, GetDistribution would divide 0 by 0 when the half vector
// lies on the normal.
constexpr float kSmoothest = 1e-8f;

CZVector3 Linearize(const CZVector3& color) {
    return {std::pow(color.x, 2.2f), std::pow(color.y, 2.2f), std::pow(color.z, 2.2f)};
}

// ---- Roughness

// The result ranges from 0 to 1 + pi / 2.
float RemapRoughness(float roughness) {
    constexpr float kRoughest = 1.511066f;  // t for a roughness of 1
    // A roughness of 0.8 gives exactly t = 1. Higher ones leave the glossy range and are
    // stretched, so that the excess over 1 can serve as the width of GetRoughLobe, from 0 to pi /
    // 2.
    const float t = std::max(std::pow(1.25f * roughness, 1.85f), kSmoothest);
    return t > 1 ? 1 + (t - 1) / (kRoughest - 1) * (kZPi / 2) : t;
}

float RemapRoughnessLegacy(float roughness) {
    // Blends from the plain roughness to 1.25 times it as h grows: 0.4 gives 0.4125 and 0.8 gives
    // 1. An input of 1 gives about 1.49, which is why EvaluateBRDFLegacy caps the value.
    const float h = 1.25f * roughness, h3 = h * h * h;
    return std::max((1 - h3) * roughness + h3 * h, kSmoothest);
}

// How far a roughness is from the middle between mirror and matt: 0 in the middle, 1 at both ends.
float GetDistinctness(float roughness) {
    // Equals (1 - 2r) squared, so 0.25 and 0.75 both give 0.25. The cap makes every matt roughness
    // above 1 count as fully distinct.
    const float r = std::min(roughness, 1.0f);
    return 1 - 4 * r * (1 - r);
}

// ---- Lobes

float GetPower5(float x) {
    // Rounding can push a cosine slightly past 1, which would make x negative.
    x = std::clamp(x, 0.0f, 1.0f);
    return x * x * x * x * x;
}

// Schlick's approximation: the colour seen straight on rises to white as power5 goes from 0 to 1.
CZVector3 GetFresnel(const CZVector3& straight, float power5) {
    return straight + (kWhite - straight) * power5;
}

// The unit vector between two directions.
CZVector3 GetHalf(const CZVector3& a, const CZVector3& b) {
    // Opposite directions add up to zero. The lower limit then yields a zero vector instead of a
    // division by zero.
    const CZVector3 sum = a + b;
    return sum * (1 / std::sqrt(std::max(sum.LengthSquared(), 1e-20f)));
}

// The share of light that isn't shadowed in one direction: 1 for roughness 0, and the cosine
// itself for roughness 1. Cosine and roughness must not both be 0.
float GetGeometry(float cosine, float roughness) {
    return cosine / (roughness - roughness * cosine + cosine);
}

// The GGX distribution, with roughness standing for alpha squared. Its peak, at cosine 1, is 1 /
// (pi * roughness); for roughness 1 it is 1 / pi at every angle.
float GetDistribution(float cosine, float roughness) {
    const float d = roughness * cosine * cosine + 1 - cosine * cosine;
    return roughness / (kZPi * d * d);
}

// Rises from 0.25 at roughness 0 to 1 at roughness 1; 0.5 gives 0.5625.
float GetGlossyScale(float roughness) {
    return roughness / (1.4f - 1.4f * roughness + roughness) * 0.75f + 0.25f;
}

// The lobe of a microscopically rough surface. It is symmetric in a and b.
float GetRoughLobe(const CZVector3& a, const CZVector3& b, float width) {
    const float s2 = width * width;
    const float flat = 1 - 0.5f * s2 / (s2 + 0.65f), bent = 0.45f * s2 / (s2 + 0.1f);
    // The part of the dot product that lies in the surface: positive when both directions lean to
    // the same side, where the lobe gets brighter. At width 0, bent is 0 and the lobe is nearly
    // constant.
    float e = a.x * b.x + a.y * b.y;
    if (e > 0) e /= std::max(std::abs(a.z), std::abs(b.z));
    const float scale = 0.997861f + width * (-0.0570055f + width * (0.561758f - width * 0.219174f));
    return (flat + bent * e) * scale;
}

// ---- Directions

// Transforms a direction relative to the Z axis into one relative to another axis.
CZVector3 Place(const CZVector3& v, const CZVector3& axis) {
    constexpr float kParallel = 0.999999f;
    if (axis.z > kParallel) return v;
    // The formula below divides by 1 + axis.z, which vanishes here. Flipping z still takes the Z
    // axis to this axis, though as a mirror image and not as a rotation.
    if (axis.z < -kParallel) return {v.x, v.y, -v.z};
    const float shared = (v.x * axis.x + v.y * axis.y) / (1 + axis.z);
    return {v.x + axis.x * (v.z - shared), v.y + axis.y * (v.z - shared),
            v.z * axis.z - v.x * axis.x - v.y * axis.y};
}

// The same for a direction that must leave the surface. If it points inwards, the opposite side of the axis
// is tried.
bool PlaceOutside(const CZVector3& v, const CZVector3& axis, const CZHitAttributes& hit, CZVector3* placed) {
    // The second try is the first one turned by half a circle about the axis, so its angle to the
    // axis stays the same.
    for (const CZVector3& turned : {v, CZVector3(-v.x, -v.y, v.z)}) {
        *placed = Place(turned, axis);
        // Both normals count, because an interpolated normal can accept a direction that passes
        // through the actual face.
        if (placed->Dot(hit.normal) >= 0 && placed->Dot(hit.geometricNormal) >= 0) return true;
    }
    // The output now holds the second rejected direction, so callers must not use it.
    return false;
}

// Expects a direction of travel, not one pointing away from the surface. The sign of the normal
// doesn't matter.
CZVector3 Mirror(const CZVector3& direction, const CZVector3& normal) {
    return direction - normal * (2 * direction.Dot(normal));
}

// The exponent of the cosine lobe that SampleLobe draws from: 120 for roughness 0.01, 1.2 for
// roughness 1.
float GetLobePower(float roughness) {
    return 1.2f / std::max(roughness, 1e-10f);
}

CZVector3 SampleLobe(float roughness, float u1, float u2) {
    // Inverts the cumulative distribution of a lobe proportional to the cosine to this power. With
    // roughness 0.01, u1 = 0.5 gives z = 0.5^(1/121), about 0.994, or 6 degrees off the axis.
    const float z = std::pow(u1, 1 / (GetLobePower(roughness) + 1));
    const float r = std::sqrt(std::max(0.0f, 1 - z * z)), phi = kZTwoPi * u2;
    return {r * std::cos(phi), r * std::sin(phi), z};
}

}  // namespace

CZRTMaterial::CZRTMaterial(CZMaterial* material) : m_material(material) {}

CZMaterial* CZRTMaterial::GetMaterial() const {
    // The cast relies on the constructor, which accepts nothing but a CZMaterial.
    return static_cast<CZMaterial*>(m_material.GetEntity());
}

// ---- Set-up

void CZRTMaterial::Update(const CZRTSettings& settings, const CZRTSunSky* sunSky) {
    const CZMaterial* material = GetMaterial();
    // If the material has been deleted, the values from the last update stay in place.
    if (!material) return;
    m_sunSky = sunSky;
    // Has to come before the weights, which depend on m_isCoated.
    UpdateColors(*material, settings);
    if (settings.legacyMode)
        UpdateWeightsLegacy(*material);
    else
        UpdateWeights(*material);
    m_isTransmissive = m_transmission >= 0.01f;
    // Falls off quickly: roughness 0.01 gives about 0.6, and 0.1 only about 0.005. Without the
    // cap, a matt roughness of 2.57 would give (-1.57)^50, a huge number.
    m_mirrorSharpness = std::pow(1 - std::min(m_roughness, 1.0f), 50.0f);
    // The cone around the axis that holds half of SampleLobe's directions, because u1 = 0.5 lies
    // on its edge.
    m_lobeSolidAngle = kZTwoPi * (1 - std::pow(0.5f, 1 / (GetLobePower(m_roughness) + 1)));
}

void CZRTMaterial::UpdateColors(const CZMaterial& material, const CZRTSettings& settings) {
    const CZColor& color = material.GetActiveColor();
    const CZColor& top = material.GetTopColor();
    m_isMetal = material.GetKind() == kZMaterialMetal;
    m_isCoated = material.IsDoubleLayer();
    m_baseColor = {color.r, color.g, color.b};
    m_topColor = {top.r, top.g, top.b};
    // Colours of metals are used as they are, in both models.
    if (!m_isMetal) m_baseColor = Linearize(m_baseColor);
    if (settings.legacyMode) {
        if (!m_isMetal) m_topColor = Linearize(m_topColor);
    } else if (m_isCoated) {
        // The top layer's weight goes into its colour here, so EvaluateBRDF and GetReflection
        // apply no further weight to a coat. The legacy model puts it into the lobe weights
        // instead.
        m_topColor *= material.GetTopWeight();
    }

    m_emitterKind = material.IsEmitterOn() ? material.GetEmitterState() : int(kZEmitterInert);
    // The legacy model has no portals, so they fall back to ordinary luminosity.
    if (m_emitterKind == kZEmitterPortal && settings.legacyMode) m_emitterKind = kZEmitterInert;
    if (m_emitterKind == kZEmitterLight) {
        const float range = material.GetEmitterRange();
        // Total for the whole shape; GetEmission divides it by the area. kZRTWhiteLight * 2 pi is
        // 256, so range 100 and intensity 1 give 1,280,000, or 128 per unit on an area of 10,000.
        m_emission = 0.5f * range * range * material.GetEmitterIntensity() * kZRTWhiteLight * kZTwoPi;
    } else {
        m_emission = material.GetLuminosity() * kZRTWhiteLight;
    }
}

void CZRTMaterial::UpdateWeights(const CZMaterial& material) {
    const float topWeight = material.GetTopWeight(), transmission = material.GetTransmission();
    const float solid = 1 - transmission;
    m_transmission = transmission;
    m_reflectionLevel = material.GetReflectionLevel();
    m_hasUnboundedReflections = material.GetRayTraceFlag();
    m_roughness = RemapRoughness(material.GetRoughness());
    // Without a coat there is one surface, and both roughnesses must agree, since SampleDirection
    // uses the base weights in either case.
    m_baseRoughness = m_isCoated ? RemapRoughness(material.GetBaseRoughness()) : m_roughness;
    if (m_baseRoughness > 0.999f && m_baseRoughness < 1) m_baseRoughness = 1;

    // Below the middle roughness a surface is partly a mirror, above it partly matt.
    float scattered;
    if (m_roughness < 0.5f) {
        m_diffuseWeight = 0;
        m_glossyWeight = 1;
        m_mirrorWeight = GetDistinctness(m_roughness);
        scattered = 1 - m_mirrorWeight;
        // No mirror rays are traced at level 0, so half of the mirror's share counts as scattered.
        // Roughness 0.25 has a mirror weight of 0.25, and scattered rises from 0.75 to 0.875.
        if (m_reflectionLevel == 0) scattered = (scattered + 1) / 2;
    } else {
        m_diffuseWeight = GetDistinctness(m_roughness);
        m_glossyWeight = scattered = 1 - m_diffuseWeight;
        m_mirrorWeight = 0;
        // There is no mirror lobe in this range, so reflection rays would add nothing.
        m_reflectionLevel = 0;
    }
    m_baseDiffuseWeight = m_baseRoughness < 0.5f ? 0 : GetDistinctness(m_baseRoughness);
    m_baseGlossyWeight = 1 - m_baseDiffuseWeight;

    if (m_isCoated) {
        // The base weights aren't scaled by solid, unlike the others. SampleDirection uses the
        // diffuse one as a probability for choosing a lobe.
        m_baseDiffuseWeight *= 1 - topWeight;
        m_diffuseWeight = m_totalReflectance = solid * (1 - topWeight);
        m_isMostlyTransmissive = transmission * (1 - topWeight) > 0.99f;
    } else {
        m_diffuseWeight *= solid;
        m_glossyWeight *= solid;
        m_mirrorWeight *= solid;
        // The mirror's share is left out. Roughness 0.75 with transmission 0.5 gives 0.375 + 0.125
        // = 0.5, while 0.25 with a reflection level above 0 gives 0.375.
        m_totalReflectance = solid * scattered + m_diffuseWeight;
        m_isMostlyTransmissive = transmission > 0.99f;
    }
}

void CZRTMaterial::UpdateWeightsLegacy(const CZMaterial& material) {
    const float topWeight = material.GetTopWeight(), transmission = material.GetTransmission();
    const float solid = 1 - transmission;
    m_transmission = transmission;
    m_reflectionLevel = material.GetReflectionLevel();
    m_hasUnboundedReflections = false;
    m_roughness = RemapRoughnessLegacy(material.GetRoughness());
    m_baseRoughness = 1;

    if (m_roughness < 0.5f) {
        m_diffuseWeight = 0;
        m_glossyWeight = 1;
        m_mirrorWeight = GetDistinctness(m_roughness);
        // At level 0 the glossy lobe takes over the whole share of the mirror, not half of it as
        // in UpdateWeights.
        m_baseGlossyWeight = m_reflectionLevel != 0 ? 1 - m_mirrorWeight : 1;
    } else {
        m_diffuseWeight = GetDistinctness(m_roughness);
        m_glossyWeight = m_baseGlossyWeight = 1 - m_diffuseWeight;
        m_mirrorWeight = 0;
        m_reflectionLevel = 0;
    }

    // Under a coat, these lobes belong to the top layer and take its weight; otherwise they share
    // what isn't transmitted.
    const float scale = m_isCoated ? topWeight : solid;
    m_diffuseWeight *= scale;
    m_glossyWeight *= scale;
    m_mirrorWeight *= scale;
    m_baseGlossyWeight *= scale;
    if (m_isCoated) {
        m_baseShare = 1 - topWeight;
        m_baseDiffuseWeight = solid * (1 - topWeight);
        // With top weight 0.2, transmission 0.5 and roughness 0.25, this is 0.4 + 0.2 = 0.6.
        m_totalReflectance = m_baseDiffuseWeight + m_glossyWeight;
        m_isMostlyTransmissive = transmission * (1 - topWeight) > 0.99f;
    } else {
        m_baseShare = transmission;
        m_baseDiffuseWeight = m_diffuseWeight;
        m_totalReflectance = m_baseGlossyWeight + m_baseDiffuseWeight;
        m_isMostlyTransmissive = transmission > 0.99f;
    }
}

// ---- Direct light

CZVector3 CZRTMaterial::EvaluateBRDF(const CZVector3& l, const CZVector3& v, const CZVector3& albedo,
                                     bool twoSided, float spread, float specularFactor) const {
    const float cl = twoSided ? std::abs(l.z) : l.z, cv = std::abs(v.z);
    // Written as negations so that NaN is rejected too.
    if (!(cl > 0) || !(cv > 0)) return {};
    const CZVector3 half = GetHalf(l, v);
    const float ch = half.z, f5 = GetPower5(1 - l.Dot(half));
    // Includes the light's cosine, and a pi that cancels the one in GetDistribution. Diffuse terms
    // below therefore have no 1 / pi either. The small constant keeps the divisor above 0 at
    // grazing angles.
    const float scale = 4 / (cv + cl - cv * cl + 0.0001f) * cl * kZPi;
    const CZVector3 fresnel = GetFresnel(albedo, f5);

    // The surface's own lobe, widened for lights of large apparent size.
    float lobe, missing = 0;
    const bool isGlossy = m_roughness <= 1;
    if (isGlossy) {
        float roughness = m_roughness, distribution = GetDistribution(ch, roughness);
        if (spread != 1) {
            // Spread 0.1 turns roughness 0.01 into 1 - 0.99 * 0.81, about 0.2. A spread of 1 would
            // give roughness 1, so the value for points has to skip this.
            roughness = 1 - (1 - m_roughness) * (1 - spread) * (1 - spread);
            // Widening lowers the peak but lifts the flanks. Taking the smaller value keeps the
            // flanks from getting brighter than those of the original lobe.
            distribution = std::min(distribution, GetDistribution(ch, roughness));
        }
        const float geometry = GetGeometry(cv, m_roughness) * GetGeometry(cl, m_roughness);
        lobe = scale * geometry * distribution * specularFactor * GetGlossyScale(roughness);
        // What shadowing removes from the lobe. Metals get it back below, tinted by the squared
        // albedo as after two reflections.
        missing = std::max(0.0f, 1 - geometry) * cl;
    } else {
        lobe = GetRoughLobe(v, l, m_roughness - 1) * cl;
    }

    if (m_isCoated) {
        float base;
        if (m_baseRoughness <= 1)
            base = scale * GetGeometry(cv, m_baseRoughness) * GetGeometry(cl, m_baseRoughness) *
                   GetDistribution(ch, m_baseRoughness) * GetGlossyScale(m_baseRoughness);
        else
            base = GetRoughLobe(l, v, m_baseRoughness - 1) * cl;
        const CZVector3 below = albedo * (m_baseDiffuseWeight * cl) + fresnel * (m_baseGlossyWeight * base);
        // Light reaches the base only where the coat doesn't reflect it, so the base fades out
        // towards grazing angles and under a bright top colour.
        return GetFresnel(m_topColor, f5) * lobe + ZMultiplyEach(kWhite - m_topColor, below) * (1 - f5);
    }
    if (!isGlossy) return albedo * (m_diffuseWeight * lobe);
    CZVector3 result = fresnel * (m_glossyWeight * lobe) + albedo * (m_diffuseWeight * cl);
    if (m_isMetal) result += ZMultiplyEach(albedo, albedo) * missing;
    return result;
}

CZVector3 CZRTMaterial::EvaluateBRDFLegacy(const CZVector3& l, const CZVector3& v, const CZVector3& albedo,
                                           bool twoSided) const {
    const float cl = twoSided ? std::abs(l.z) : l.z, cv = std::abs(v.z);
    if (!(cl > 0) || !(cv > 0)) return {};
    const CZVector3 half = GetHalf(l, v);
    // GetGeometry and GetDistribution are meant for roughness up to 1, which the legacy remapping
    // exceeds. There is no matt lobe in this model.
    const float f5 = GetPower5(1 - l.Dot(half)), r = std::min(m_roughness, 1.0f);
    const float lobe = GetGeometry(cv, r) * GetGeometry(cl, r) * GetDistribution(half.z, r) * kZPi * cl /
                       (4 * (cv + cl - cv * cl) + 0.0001f);
    const float weight = m_glossyWeight * lobe + m_diffuseWeight;
    if (!m_isCoated) return GetFresnel(albedo, f5) * weight;
    return GetFresnel(m_topColor, f5) * weight + albedo * (m_baseDiffuseWeight * (1 - f5));
}

// ---- Reflection and transmission

CZVector3 CZRTMaterial::GetReflection(const CZVector3& v, const CZVector3& albedo, float* factor) const {
    *factor = GetPower5(1 - v.z);
    if (!m_isCoated) return GetFresnel(albedo, *factor) * m_mirrorWeight;
    *factor /= 2;
    // Halving the factor limits the coat at grazing angles: a top colour of 0.04 rises to 0.52,
    // not to 1.
    return GetFresnel(m_topColor, *factor);
}

CZVector3 CZRTMaterial::GetReflectionLegacy(const CZVector3& v, const CZVector3& albedo,
                                            float* factor) const {
    *factor = GetPower5(1 - v.z);
    // The weight is applied before the Fresnel term, so even a weak mirror turns white at grazing
    // angles. In GetReflection an uncoated surface stays below its mirror weight.
    return GetFresnel((m_isCoated ? m_topColor : albedo) * m_mirrorWeight, *factor);
}

bool CZRTMaterial::GetTransmission(const CZVector3& v, const CZVector3& albedo, CZVector3* color) const {
    const float f5 = GetPower5(1 - std::abs(v.z));
    // Reached when v.z is 0 or too small to change 1. The colour is then left unset.
    if (f5 == 1) return false;
    // Without a coat, 4% is reflected straight on, whatever the albedo, and 96% can enter.
    const CZVector3 straight = m_isCoated ? m_topColor : kWhite * 0.04f;
    *color = ZMultiplyEach(kWhite - GetFresnel(straight, f5 / 2), albedo) * m_transmission;
    return true;
}

bool CZRTMaterial::GetTransmissionLegacy(const CZVector3& v, const CZVector3& albedo,
                                         CZVector3* color) const {
    const float f5 = GetPower5(1 - std::abs(v.z));
    if (f5 == 1) return false;
    *color = m_isCoated ? albedo * m_transmission + m_topColor * m_baseShare : albedo * m_baseShare;
    *color *= 1 - f5;
    return true;
}

CZVector3 CZRTMaterial::GetEmission(const CZVector3& surfaceColor, float emittingArea) const {
    if (m_emitterKind == kZEmitterLight)
        return emittingArea > 0 ? surfaceColor * (m_emission / emittingArea) : CZVector3();
    // A portal shows the sky's mean light and ignores the surface colour; without an active sky it
    // is black.
    if (m_emitterKind == kZEmitterPortal)
        return m_sunSky && m_sunSky->IsOn() ? m_sunSky->GetMeanRadiance() * (1 / kZTwoPi) : CZVector3();
    return surfaceColor * m_emission;
}

// ---- Scattering

bool CZRTMaterial::SampleDirection(const CZHitAttributes& hit, const CZVector3& direction, float u, float u1,
                                   float u2, const CZVector3& albedo, CZVector3* newDirection,
                                   CZVector3* throughput) const {
    // Continue the path with a probability equal to the reflected share, so that its power needn't be
    // reduced.
    auto goOn = [&](const CZVector3& color, float chance) {
        const float probability = ZGetMean(color);
        // Also ends the path for black and NaN, before the division. With a probability of 0.6, a
        // colour of (0.9, 0.6, 0.3) goes on as (1.5, 1, 0.5).
        if (!(probability > 0) || chance > probability) return false;
        *throughput = color * (1 / probability);
        return true;
    };
    const float diffuse = m_baseDiffuseWeight;
    // One random number serves twice: it picks the lobe, then is stretched back to 0 to 1 for
    // goOn. With diffuse 0.4, u = 0.3 becomes 0.75 here, and u = 0.7 becomes 0.5 below.
    if (u < diffuse)
        return goOn(albedo, u / diffuse) &&
               PlaceOutside(ZSampleHemisphereCosine(u1, u2), hit.normal, hit, newDirection);

    const CZVector3 lobe = SampleLobe(m_roughness, u1, u2);
    if (!PlaceOutside(lobe, Mirror(direction, hit.normal), hit, newDirection)) return false;
    // The arriving direction is negated because both inputs of the half vector must point away
    // from the surface.
    const CZVector3 half = GetHalf(*newDirection, -direction);
    const CZVector3 fresnel = GetFresnel(albedo, GetPower5(1 - newDirection->Dot(half)));
    // If diffuse is 1, only u = 1 gets here, and the division would be 0 by 0.
    return goOn(fresnel, diffuse < 1 ? (u - diffuse) / (1 - diffuse) : 0);
}

bool CZRTMaterial::SampleGlossyDirection(const CZHitAttributes& hit, const CZVector3& direction, float u,
                                         float u1, float u2, CZVector3* newDirection) const {
    if (u < m_baseDiffuseWeight)
        return PlaceOutside(ZSampleHemisphereCosine(u1, u2), hit.normal, hit, newDirection);
    const CZVector3 mirrored = Mirror(direction, hit.normal);
    // When both tries fail, newDirection holds a rejected direction, so the mirror direction has
    // to overwrite it.
    if (PlaceOutside(SampleLobe(m_roughness, u1, u2), mirrored, hit, newDirection)) return true;
    *newDirection = mirrored;
    return false;
}

// ---- The texture

int CZRTMaterial::GetTextureColor(const CZHitAttributes& hit, CZVector4* color, bool* hasAlpha) const {
    *color = {1, 1, 1, 1};
    *hasAlpha = false;
    const CZMaterial* material = GetMaterial();
    // White that multiplies leaves the base colour unchanged, so callers needn't treat a missing
    // texture specially.
    if (!material || !m_texture) return kZPictureMultiplies;
    *hasAlpha = m_texture->Lookup(hit, material->GetPlacement(), color);
    return material->GetPlacement().GetTextureMode();
}

bool CZRTMaterial::IsImagePending() const {
    const CZMaterial* material = GetMaterial();
    return material && material->GetImageMap() && material->GetImageMap()->IsDownloadPending();
}

void CZRTMaterial::RequestImage() {
    CZImage* image = GetMaterial() ? ZGetRayTracedImage(*GetMaterial()) : nullptr;
    // Skips images that are loaded or on their way, so repeated calls start no second download.
    if (image && !image->IsLoaded() && !image->IsDownloadPending()) image->EnsureLoaded();
}

// The picture that the texture should show; null for a plain colour.
static const CZImage* GetWantedImage(const CZMaterial& material) {
    const CZImage* image = ZGetRayTracedImage(material);
    // An image without pixels counts as a plain colour for now. Once it has pixels, IsTextureStale
    // sees the difference and the texture is replaced.
    return image && image->HasPixels() ? image : nullptr;
}

bool CZRTMaterial::IsTextureStale() const {
    const CZMaterial* material = GetMaterial();
    // With no material to compare against, an existing texture is kept.
    if (!material) return false;
    if (!m_texture || !m_texture->HasSource()) return true;
    const CZImage* image = GetWantedImage(*material);
    // A plain colour is matched by its material, a picture by its image.
    if (!image) return !m_texture->MatchesMaterial(material);
    return !m_texture->IsReady() || !m_texture->MatchesImage(image);
}

void CZRTMaterial::RefreshTexture(CZRTMaterialList* list, bool mayCreate) {
    // If mayCreate is false, a stale texture is dropped without a successor and hits appear white.
    // A missing texture counts as stale, so a later call can still create one.
    if (IsTextureStale()) m_texture = nullptr;
    m_needsTextureCheck = false;
    if (!m_texture && mayCreate && GetMaterial())
        m_texture = list->FindOrCreateTexture(GetMaterial(), GetWantedImage(*GetMaterial()));
}

void CZRTMaterial::Detach() {
    // From here on GetTextureColor returns white, while the copied colours and weights remain
    // usable.
    m_texture = nullptr;
    m_material.Detach();
}
