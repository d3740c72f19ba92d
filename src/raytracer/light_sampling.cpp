// The light that arrives at a point, and the shadow rays that test whether anything blocks it.
//
// Shadow rays run from the light to the point and end just before it.
#include <algorithm>
#include <cmath>

#include "core/hit_differentials.h"
#include "core/rt_ray.h"
#include "core/scalar.h"
#include "geometry/mesh_surface.h"
#include "material/material.h"
#include "raytracer/orthonormal_frame.h"
#include "raytracer/rt_light.h"
#include "raytracer/rt_shape.h"
#include "raytracer/sun_sky.h"
#include "raytracer/thread_context.h"
#include "scene/full_ks.h"
#include "scene/shape.h"

namespace {

// Even a tiny disc of the sun counts as covering a minimum part of the sky.
float GetSunWeight(const CZRTSunSky& sunSky) {
    // The weight is the share of a half sphere, 2 pi, that the sun covers. A solid angle of
    // 0.00007 is a share of about 0.00001 and is raised to 0.0025.
    return std::clamp(sunSky.GetSunSolidAngle() / kZTwoPi, 0.0025f, 1.0f);
}

}  // namespace

// This is 1 - x / sqrt(x^2 + A / pi), in a form that doesn't lose small lights to rounding.
float CZRTLight::GetCover(float distance) const {
    // disc is the squared radius of a disc with the light's area. With disc = 9 and a distance of
    // 4, slant is 5 and the cover is 9 / (5 * 9) = 0.2, the same as 1 - 4 / 5. At distance 0 it is
    // 1.
    const float disc = m_apparentArea / kZPi;
    const float slant = std::sqrt(distance * distance + disc);
    return slant > 0 ? disc / (slant * (slant + distance)) : 0;
}

// A light with an area fades by its cover, which is at most 1. One without falls off with the
// squared distance and has no upper limit, so callers must rule out a distance of 0 first, as
// Illuminate and IlluminateRay do.
float CZRTLight::GetScale(float distance, float* weight) const {
    if (m_apparentArea > 0) {
        *weight = GetCover(distance);
        return m_normalizer * *weight;
    }
    *weight = 1;
    return m_radiusSquared / (distance * distance);
}

bool CZRTLight::ApplyCone(float cosine, float* scale, float* weight) const {
    // This test must come before GetConeShare, where a cosine below coneCosine would hand pow a
    // negative base. On failure, scale and weight stay as they were.
    if (m_info.coneCosine > cosine) return false;
    *scale *= GetConeShare(cosine);
    if (m_apparentArea > 0) *weight *= cosine;
    return true;
}

float CZRTLight::GetConeShare(float cosine) const {
    // The early return also covers an inner cone as wide as the outer one, which would divide by 0
    // below. With coneCosine 0.5, m_innerCosine 0.9 and an exponent of 2, a cosine of 0.7 gives
    // (0.2 / 0.4) squared = 0.25.
    if (cosine >= m_innerCosine) return 1;
    return std::pow((cosine - m_info.coneCosine) / (m_innerCosine - m_info.coneCosine), m_info.exponent);
}

// ---- Light from the centre

bool CZRTLight::Illuminate(const CZVector3& point, CZVector3* radiance, CZVector3* direction,
                           float* weight) const {
    *weight = 1;
    if (m_kind == kDirectional || m_kind == kSun) {
        *direction = -m_info.worldDirection;
        *radiance = m_kind == kSun ? m_sunSky->GetSunRadiance() : m_info.diffuse;
        if (m_kind == kSun) *weight = GetSunWeight(*m_sunSky);
        return true;
    }

    const CZVector3 way = m_info.worldPosition - point;
    const float distance = way.Length();
    if (!(distance > 0)) return false;
    *direction = way * (1 / distance);
    // direction points to the light, so the sign is turned to measure the angle between the
    // light's axis and the way to the point.
    const float cosine = -direction->Dot(m_info.worldDirection);
    if (m_kind == kSky) {
        if (cosine < 0) return false;
        *weight = cosine * GetCover(distance);
        *radiance = m_sunSky->GetMeanRadiance() * *weight;
        return true;
    }

    float scale = GetScale(distance, weight);
    if (m_kind == kSpot && !ApplyCone(cosine, &scale, weight)) return false;
    if (m_kind == kEmitter && m_isFlat) {
        scale *= std::max(0.0f, cosine);
        *weight *= std::max(0.0f, cosine);
    }
    *radiance = m_basePower * scale;
    return true;
}

// ---- Shadow rays

bool CZRTLight::AimAtSurface(const CZVector3& from, const CZHitAttributes& hit, bool cull, float nearLimit,
                             CZRTRay* ray) const {
    // way runs with the light, so a normal that points along it belongs to a surface turned away.
    // This method sets the near limit and lightFactor, so callers that need other values must set
    // them afterwards.
    const CZVector3 way = hit.position - from;
    const float distance = way.Length();
    if (!(distance > 0) || (cull && hit.normal.Dot(way) >= 0)) return false;
    ray->Aim(from, way * (1 / distance));
    ray->nearLimit = nearLimit;
    // The ray ends m_margin before the surface, so that the surface doesn't block its own light.
    // IlluminateRay later takes this hitDistance as the distance to the light, and leaves the
    // light of the point and sky kinds black if it is 0 or less.
    ray->farLimit = ray->hitDistance = distance - m_margin;
    ray->lightFactor = 1;
    return true;
}

bool CZRTLight::HitShape(const CZVector3& from, const CZVector3& direction, CZKdTreeTraversalState* state,
                         float* distance) const {
    CZRTRay ray;
    ray.Aim(from, direction);
    ray.farLimit = ray.hitDistance = m_reach;
    const CZFullKS* place = m_shape->GetObject()->GetKS();
    CZRTRay local;
    place->RayToLocal(ray, &local);
    // Both sides of a lampshade block its light.
    local.sideMode = m_kind == kEmitter ? kZSideBoth : kZSideFront;
    CZRTPixelHit record;
    CZMeshSurface* mesh = m_shape->GetMesh();
    if (!mesh->IntersectRay(&local, &record, state)) return false;
    CZHitAttributes hit;
    mesh->GetHitAttributes(record, &ray, false, false, place, &hit);
    *distance = local.hitDistance;
    // distance has been set by now, even if the ray met the back of a face. MakeEmitterRay relies
    // on that: a distance of 0 tells it that nothing was hit.
    return hit.normal.Dot(direction) < 0 && hit.geometricNormal.Dot(direction) < 0;
}

bool CZRTLight::MakeShadowRay(const CZHitAttributes& hit, bool cull, int part, CZRTRay* ray,
                              CZKdTreeTraversalState* state) const {
    switch (m_kind) {
        case kPoint:
            return AimAtSurface(m_info.worldPosition, hit, cull, 0, ray);
        case kSpot:
            return AimAtSurface(m_info.worldPosition, hit, cull, 0, ray) && IsInCone(*ray);
        case kDirectional:
            // Parallel light has no position, so the ray starts m_reach away from the point,
            // against the light's direction.
            return AimAtSurface(hit.position - m_info.worldDirection * m_reach, hit, cull, 0, ray);
        case kEmitter:
            return MakeEmitterRay(hit, cull, ray, state);
        case kSun:
            return MakeSunRay(m_info.worldDirection, hit, cull, ray, state);
        case kSky:
            return MakeSkyRay(m_skyPoints[part], hit, cull, ray);
    }
    return false;
}

CZVector3 CZRTLight::GetSunDirection(float u, float v) const {
    // The cosine runs evenly from 1 on the axis at u = 0 to the sun's rim at u = 1, which spreads
    // the samples evenly over the disc. With a rim of 0.9, u = 0.5 gives 0.95.
    return CZOrthonormalFrame(m_info.worldDirection).GetDirection((m_sunSky->GetSunCosine() - 1) * u + 1, v);
}

bool CZRTLight::IsInCone(const CZRTRay& ray) const {
    return m_info.coneCosine <= m_info.worldDirection.Dot(ray.direction);
}

bool CZRTLight::MakeEmitterRay(const CZHitAttributes& hit, bool cull, CZRTRay* ray,
                               CZKdTreeTraversalState* state) const {
    if (!AimAtSurface(m_info.worldPosition, hit, cull, m_margin, ray)) return false;
    if (m_isFlat) {
        ray->lightFactor = ray->direction.Dot(m_info.worldDirection);
        return ray->lightFactor > 0;
    }
    // The back of a closed lamp would block its own light, so start the ray where the point sees the lamp.
    // Aim slightly past the centre: mesh edges often run through it, and the ray might slip between two
    // triangles.
    const CZVector3 middle = m_info.worldPosition + CZVector3(0.37f, 0.23f, -0.41f) * m_margin;
    CZVector3 towards = middle - hit.position;
    const float reach = towards.Length();
    towards *= 1 / reach;
    float distance = 0;
    const bool isFront = HitShape(hit.position, towards, state, &distance);
    // From outside, a point can see into a lampshade. The bulb and the pole there don't block the light.
    CZVector3 place;
    m_shape->GetObject()->GetKS()->InverseTransformPoint(hit.position, &place);
    // The point is outside the surroundings and meets no part of the lamp before its centre. The
    // ray then starts at the centre and ignores what lies within m_innerRadius. Culling was done
    // above, so it is off here.
    if (!m_surroundings.Contains(place) && (distance == 0 || distance > reach))
        return AimAtSurface(middle, hit, false, std::max(m_margin, m_innerRadius), ray);
    return AimAtSurface(isFront ? hit.position + towards * distance : middle, hit, false, m_margin, ray);
}

// Starts the ray where the sun's light enters through its portal.
bool CZRTLight::MakeSunRay(const CZVector3& direction, const CZHitAttributes& hit, bool cull, CZRTRay* ray,
                           CZKdTreeTraversalState* state) const {
    float distance = 0;
    // The operands must keep this order: the cheap normal test can save a trace, and HitShape
    // fills in the distance that AimAtSurface starts from.
    return !(cull && hit.normal.Dot(direction) >= 0) &&
           HitShape(hit.position, -direction, state, &distance) &&
           AimAtSurface(hit.position - direction * distance, hit, false, m_margin, ray);
}

bool CZRTLight::MakeSkyRay(const CZHitAttributes& from, const CZHitAttributes& hit, bool cull,
                           CZRTRay* ray) const {
    if (!AimAtSurface(from.position, hit, cull, m_margin, ray)) return false;
    const float facing = from.normal.Dot(ray->direction);
    if (facing <= 0) return false;
    // Objects closer to the window than this count as part of it.
    const CZMaterial* material = m_shape->GetObject()->GetMaterial();
    // The limit is a depth straight out from the window, so a slanting ray gets a longer one: a
    // depth of 1 at a facing of 0.5 gives 2. The test above keeps the divisor positive.
    if (material) ray->nearLimit = (material->GetEmitterSoftness() + m_margin) / facing;
    return true;
}

int CZRTLight::MakeLightSampleRays(const CZHitAttributes& hit, bool cull, int round, int samplerIndex,
                                   CZRTThreadContext* context, CZKdTreeTraversalState* state) const {
    int count = 0;
    for (int k = 0; k < context->lightSamples; k++) {
        float a, b;
        // Rounds count from 1, so round 3 with 4 samples uses numbers 8 to 11, and rounds don't
        // share numbers.
        context->samplers[samplerIndex].GetLightSample((round - 1) * context->lightSamples + k, &a, &b);
        // count moves on just for a usable ray, so a failed one is overwritten and the first count
        // rays are valid.
        if (MakeSampleRay(hit, cull, a, b, &context->random, &context->lightRays[count], state)) count++;
    }
    return count;
}

bool CZRTLight::MakeSampleRay(const CZHitAttributes& hit, bool cull, float a, float b, CZRandom* random,
                              CZRTRay* ray, CZKdTreeTraversalState* state) const {
    // A point on a disc of the light's size.
    const auto getDiscPoint = [&](const CZVector3& center, const CZVector3& axis) {
        const CZOrthonormalFrame frame(axis);
        // The root spreads the points evenly by area: b = 0.25 gives half the radius, and that
        // inner disc holds a quarter of the area.
        const float radius = std::sqrt(b) * m_size, phi = kZTwoPi * a;
        return center + frame.x * (radius * std::cos(phi)) + frame.y * (radius * std::sin(phi));
    };
    const CZVector3 &center = m_info.worldPosition, &axis = m_info.worldDirection;
    switch (m_kind) {
        case kPoint: {
            CZVector3 way = hit.position - center;
            way.Normalize();
            return !way.IsZero() && AimAtSurface(getDiscPoint(center, way), hit, cull, 0, ray);
        }
        case kSpot:
            return AimAtSurface(getDiscPoint(center, axis), hit, cull, 0, ray) && IsInCone(*ray);
        case kDirectional:
            return AimAtSurface(getDiscPoint(hit.position - axis * m_reach, axis), hit, cull, 0, ray);
        case kSun:
            return MakeSunRay(GetSunDirection(a, b), hit, cull, ray, state);
        case kEmitter:
        case kSky:
            break;
    }
    CZHitAttributes from;
    m_shape->GetObject()->SampleEmitterPoint(ZNextUniform(random), a, b, &from);
    if (!AimAtSurface(from.position, hit, cull, m_margin, ray)) return false;
    if (m_glowsOnBothSides && from.geometricNormal.Dot(ray->direction) < 0) {
        // The rest of the lamp may hide its inside. Shadow rays don't tell, since glass lamps cast no shadow.
        CZRTRay local;
        m_shape->GetObject()->GetKS()->RayToLocal(*ray, &local);
        if (m_shape->GetMesh()->IntersectShadowRay(&local, state)) return false;
        // Both normals are turned to the side that the ray leaves from, so that the tests below
        // work for either side.
        from.normal = -from.normal;
        from.geometricNormal = -from.geometricNormal;
    }
    ray->lightFactor = from.normal.Dot(ray->direction) * m_sidesFactor;
    return ray->lightFactor > 0 && from.geometricNormal.Dot(ray->direction) > 0;
}

// ---- The light of a ray

void CZRTLight::IlluminateRay(CZRTRay* ray) const {
    ray->weight = 1;
    if (m_kind == kDirectional || m_kind == kSun) {
        ray->color = m_kind == kSun ? m_sunSky->GetSunRadiance() : m_info.diffuse;
        if (m_kind == kSun) ray->weight = GetSunWeight(*m_sunSky);
        return;
    }

    // The early returns below rely on this black for rays that bring no light.
    ray->color = {};
    const float distance = ray->hitDistance;
    if (!(distance > 0)) return;
    if (m_kind == kSky) {
        ray->weight = GetCover(distance) * ray->lightFactor;
        ray->color = m_sunSky->GetSkyRadiance(-ray->direction) * ray->weight;
        return;
    }

    float scale = GetScale(distance, &ray->weight);
    if (m_kind == kSpot && !ApplyCone(ray->direction.Dot(m_info.worldDirection), &scale, &ray->weight))
        return;
    if (m_kind == kEmitter) {
        scale *= ray->lightFactor;
        // MakeSampleRay scales lightFactor by m_sidesFactor, so it isn't always a plain cosine.
        // The colour takes all of it, the weight at most 1.
        if (m_apparentArea > 0) ray->weight *= std::min(ray->lightFactor, 1.0f);
    }
    ray->color = m_basePower * scale;
}
