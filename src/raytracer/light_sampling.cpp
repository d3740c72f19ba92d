// What arrives from a light at a point, and the rays that tell whether something is in its way.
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

// Of the light of a disc that covers little of the sky some is always seen.
float GetSunWeight(const CZRTSunSky& sunSky) {
    return std::clamp(sunSky.GetSunSolidAngle() / kZTwoPi, 0.0025f, 1.0f);
}

void SetRay(const CZVector3& origin, const CZVector3& direction, float nearLimit, float farLimit,
            float factor, CZRTRay* ray) {
    ray->Aim(origin, direction);
    ray->nearLimit = nearLimit;
    ray->farLimit = ray->hitDistance = farLimit;
    ray->lightFactor = factor;
}

}  // namespace

// 1 - x / sqrt(x^2 + A / pi), in a form that keeps small lights from vanishing.
float CZRTLight::GetCover(float distance) const {
    const float disc = m_apparentArea / kZPi;
    const float slant = std::sqrt(distance * distance + disc);
    return slant > 0 ? disc / (slant * (slant + distance)) : 0;
}

float CZRTLight::GetScale(float distance, float* weight) const {
    if (m_apparentArea > 0) {
        *weight = GetCover(distance);
        return m_normalizer * *weight;
    }
    *weight = 1;
    return m_radiusSquared / (distance * distance);
}

float CZRTLight::GetConeShare(float cosine) const {
    if (m_info.coneCosine > cosine) return 0;
    if (cosine >= m_innerCosine) return 1;
    return std::pow((cosine - m_info.coneCosine) / (m_innerCosine - m_info.coneCosine), m_info.exponent);
}

// ---- From the centre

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
    const float cosine = -direction->Dot(m_info.worldDirection);
    if (m_kind == kSky) {
        if (cosine < 0) return false;
        *weight = cosine * GetCover(distance);
        *radiance = m_sunSky->GetMeanRadiance() * *weight;
        return true;
    }

    float scale = GetScale(distance, weight);
    if (m_kind == kSpot) {
        if (m_info.coneCosine > cosine) return false;
        scale *= GetConeShare(cosine);
        if (m_apparentArea > 0) *weight *= cosine;
    } else if (m_kind == kEmitter && m_isFlat) {
        scale *= std::max(0.0f, cosine);
        *weight *= std::max(0.0f, cosine);
    }
    *radiance = m_basePower * scale;
    return true;
}

bool CZRTLight::HitShape(const CZVector3& from, const CZVector3& direction, CZKdTreeTraversalState* state,
                         float* distance, CZHitAttributes* hit) const {
    CZRTRay ray;
    SetRay(from, direction, 0, m_reach, 1, &ray);
    const CZFullKS* place = m_shape->GetObject()->GetKS();
    CZRTRay local;
    place->RayToLocal(ray, &local);
    local.sideMode = kZSideFront;
    CZRTPixelHit record;
    CZMeshSurface* mesh = m_shape->GetMesh();
    if (!mesh->IntersectRay(&local, &record, state)) return false;
    mesh->GetHitAttributes(record, &ray, false, false, place, hit);
    *distance = local.hitDistance;
    return hit->normal.Dot(direction) < 0 && hit->geometricNormal.Dot(direction) < 0;
}

CZVector3 CZRTLight::GetWayToCenter(const CZVector3& point) const {
    return m_info.worldPosition + CZVector3(0.37f, 0.23f, -0.41f) * m_margin - point;
}

bool CZRTLight::MakeShadowRay(const CZHitAttributes& hit, bool cull, CZRTRay* ray,
                              CZKdTreeTraversalState* state, int part) const {
    if (m_kind == kEmitter) return MakeEmitterRay(hit, cull, ray, state);
    if (IsPortal()) return MakePortalRay(hit, cull, ray, state, part);

    if (m_kind == kDirectional) {
        const CZVector3& direction = m_info.worldDirection;
        if (cull && hit.normal.Dot(direction) >= 0) return false;
        SetRay(hit.position - direction * m_reach, direction, 0, m_reach - m_margin, 1, ray);
        return true;
    }
    const CZVector3 way = hit.position - m_info.worldPosition;
    const float distance = way.Length();
    if (!(distance > 0) || (cull && hit.normal.Dot(way) >= 0)) return false;
    const CZVector3 direction = way * (1 / distance);
    if (m_kind == kSpot && m_info.coneCosine > m_info.worldDirection.Dot(direction)) return false;
    SetRay(m_info.worldPosition, direction, 0, distance - m_margin, 1, ray);
    return true;
}

bool CZRTLight::MakeEmitterRay(const CZHitAttributes& hit, bool cull, CZRTRay* ray,
                               CZKdTreeTraversalState* state) const {
    CZVector3 from = m_info.worldPosition;
    CZVector3 way = hit.position - from;
    float distance = way.Length();
    if (!(distance > 0) || (cull && hit.normal.Dot(way) >= 0)) return false;
    if (m_isFlat) {
        if (way.Dot(m_info.worldDirection) <= 0) return false;
    } else {
        // A closed lamp would be in its own way: start where it is seen.
        CZHitAttributes lamp;
        CZVector3 towards = GetWayToCenter(hit.position);
        towards *= 1 / towards.Length();
        float reached = 0;
        if (HitShape(hit.position, towards, state, &reached, &lamp)) {
            from = hit.position + towards * reached;
            way = hit.position - from;
            distance = reached;
            if (!(distance > 0)) return false;
        }
    }
    const CZVector3 direction = way * (1 / distance);
    SetRay(from, direction, m_margin, distance - m_margin,
           m_isFlat ? direction.Dot(m_info.worldDirection) : 1, ray);
    return true;
}

bool CZRTLight::MakePortalRay(const CZHitAttributes& hit, bool cull, CZRTRay* ray,
                              CZKdTreeTraversalState* state, int part) const {
    if (m_averagePower == 0) return false;
    CZHitAttributes portal;
    float distance = 0;
    if (m_kind == kSun) {
        const CZVector3& direction = m_info.worldDirection;
        if (cull && hit.normal.Dot(direction) >= 0) return false;
        if (!HitShape(hit.position, -direction, state, &distance, &portal)) return false;
        SetRay(hit.position - direction * distance, direction, m_margin, distance - m_margin, 1, ray);
        return true;
    }
    CZVector3 towards = GetWayToCenter(hit.position);
    if (part > 0) {
        // Spread over the area, two in each half.
        const float share = (float(part) - 0.5f) / float(GetPartCount() - 1);
        m_shape->GetObject()->SampleEmitterPoint(share, part % 2 ? 0.2f : 0.8f, 0.3f, &portal);
        towards = portal.position - hit.position;
    }
    const float length = towards.Length();
    if (!(length > 0) || (cull && hit.normal.Dot(towards) <= 0)) return false;
    towards *= 1 / length;
    if (!HitShape(hit.position, towards, state, &distance, &portal)) return false;
    const CZMaterial* material = m_shape->GetObject()->GetMaterial();
    const float offset = material ? material->GetEmitterSoftness() : 0;
    SetRay(hit.position + towards * distance, -towards,
           (offset + m_margin) / std::abs(portal.normal.Dot(towards)), distance - m_margin, 1, ray);
    return true;
}

// ---- From points all over the light

int CZRTLight::MakeLightSampleRays(const CZHitAttributes& hit, bool cull, int round, int samplerIndex,
                                   CZRTThreadContext* context, CZKdTreeTraversalState* state) const {
    const CZRTSampler& sampler = context->samplers[samplerIndex];
    const CZVector3& point = hit.position;
    // The light as a disc that faces the point.
    CZVector3 center = m_info.worldPosition, axis = m_info.worldDirection;
    if (m_kind == kDirectional) center = point - axis * m_reach;
    if (m_kind == kPoint) {
        axis = point - center;
        axis.Normalize();
        if (axis.IsZero()) return 0;
    }
    const CZOrthonormalFrame frame(axis);

    int count = 0;
    for (int k = 0; k < context->lightSamples; k++) {
        float a, b;
        sampler.GetLightSample((round - 1) * context->lightSamples + k, &a, &b);
        const float phi = kZTwoPi * a;

        if (m_kind == kSun) {
            const float z = (m_sunSky->GetSunCosine() - 1) * a + 1, r = std::sqrt(std::max(0.0f, 1 - z * z));
            CZVector3 towards = -frame.ToWorld({r * std::sin(kZTwoPi * b), r * std::cos(kZTwoPi * b), z});
            towards.Normalize();
            CZHitAttributes portal;
            float distance = 0;
            if ((cull && hit.normal.Dot(towards) <= 0) ||
                !HitShape(point, towards, state, &distance, &portal))
                continue;
            context->SetLightSampleRay(count++, point + towards * distance, -towards, m_margin,
                                       distance - m_margin, 1, false);
            continue;
        }

        CZVector3 from;
        CZHitAttributes sample;
        if (m_shape) {
            m_shape->GetObject()->SampleEmitterPoint(ZNextUniform(&context->random), a, b, &sample);
            from = sample.position;
        } else {
            const float radius = std::sqrt(b) * m_size;
            from = center + frame.x * (radius * std::cos(phi)) + frame.y * (radius * std::sin(phi));
        }
        const CZVector3 way = point - from;
        const float distance = way.Length();
        if (!(distance > 0) || (cull && hit.normal.Dot(way) >= 0)) continue;
        const CZVector3 direction = way * (1 / distance);
        if (m_kind == kSpot && m_info.coneCosine > m_info.worldDirection.Dot(direction)) continue;
        if (!m_shape) {
            context->SetLightSampleRay(count++, from, direction, 0, distance - m_margin, 1, false);
            continue;
        }
        const float facing = sample.normal.Dot(direction);
        if (facing <= 0 || sample.geometricNormal.Dot(direction) <= 0) continue;
        context->SetLightSampleRay(count++, from, direction, m_margin, distance - m_margin,
                                   facing * m_sidesFactor, m_kind == kEmitter);
    }
    return count;
}

bool CZRTLight::IlluminateRay(CZRTRay* ray) const {
    ray->weight = 1;
    if (m_kind == kDirectional) {
        ray->color = m_info.diffuse;
        return true;
    }
    if (m_kind == kSun) {
        ray->color = m_sunSky->GetSunRadiance();
        ray->weight = GetSunWeight(*m_sunSky);
        return true;
    }
    const float distance = ray->hitDistance;
    ray->color = {};
    if (!(distance > 0)) return true;
    if (m_kind == kSky) {
        ray->weight = GetCover(distance) * ray->lightFactor;
        ray->color = m_sunSky->GetSkyRadiance(-ray->direction) * ray->weight;
        return true;
    }

    float scale = GetScale(distance, &ray->weight);
    if (m_kind == kSpot) {
        const float cosine = ray->direction.Dot(m_info.worldDirection);
        if (m_info.coneCosine > cosine) return false;
        scale *= GetConeShare(cosine);
        if (m_apparentArea > 0) ray->weight *= cosine;
    } else if (m_kind == kEmitter) {
        scale *= ray->lightFactor;
        if (m_apparentArea > 0) ray->weight *= std::min(ray->lightFactor, 1.0f);
    }
    ray->color = m_basePower * scale;
    return true;
}
