// Sets lights up and emits their photons. light_sampling computes their effect on a point.
#include "raytracer/rt_light.h"

#include <algorithm>
#include <cfloat>
#include <cmath>

#include "core/hit_differentials.h"
#include "core/light_color.h"
#include "core/rt_ray.h"
#include "core/scalar.h"
#include "geometry/mesh_surface.h"
#include "material/material.h"
#include "raytracer/orthonormal_frame.h"
#include "raytracer/rt_settings.h"
#include "raytracer/rt_shape.h"
#include "raytracer/samplers.h"
#include "raytracer/sun_sky.h"
#include "scene/full_ks.h"
#include "scene/lights.h"
#include "scene/shape.h"

namespace {

// Applied to the diffuse colour of lights and emissive shapes. The sun and the sky don't use it,
// since their power comes from radiances in m_sunSky.
constexpr float kPowerUnit = 128 / kZPi;

}  // namespace

// m_shape stays null for these three kinds, and the other methods use that to tell a light of the
// scene from a shape. A class that is neither spot nor directional counts as a point light.
CZRTLight::CZRTLight(CZObject* light) : m_source(light) {
    m_kind = light->IsKindOf(kZClassSpotLight)          ? kSpot
             : light->IsKindOf(kZClassDirectionalLight) ? kDirectional
                                                        : kPoint;
    m_random.Restart();
}

CZRTLight::CZRTLight(CZRTShape* emitter)
    : m_source(emitter->GetObject()), m_kind(kEmitter), m_shape(emitter) {
    m_random.Restart();
}

// The delegated constructor sets m_shape and the kind kEmitter, so the kind has to be replaced
// afterwards. Because m_shape is set, a portal takes the shape branches of Look, CastsShadow and
// EmitPhoton.
CZRTLight::CZRTLight(CZRTShape* portal, const CZRTSunSky* sunSky, bool isSun) : CZRTLight(portal) {
    m_kind = isSun ? kSun : kSky;
    m_sunSky = sunSky;
}

CZObject* CZRTLight::GetSource() const {
    return static_cast<CZObject*>(m_source.GetEntity());
}

bool CZRTLight::CastsShadow() const {
    // Shapes always cast shadows. For a light of the scene the source is dereferenced, so it must
    // still exist.
    return m_shape || GetSource()->HasFlag(kZObjectRenderFlag);
}

// Call this before Setup, because SetupPortal creates one sky point for each part. With first 3
// and count 12, GetBits returns bits 3 to 14, which is 0x7FF8.
void CZRTLight::SetBits(int first, int count) {
    m_firstBit = first;
    m_partCount = count;
}

// ---- Changes

bool CZRTLight::Seen::operator==(const Seen& other) const {
    // look is left out on purpose: HasMoved uses this comparison, while HasChanged compares look
    // alone. A new field must be added here, or its changes go unnoticed.
    return pose == other.pose && geometry == other.geometry && cone == other.cone && size == other.size &&
           castsShadow == other.castsShadow && direction.Equals(other.direction);
}

CZRTLight::Seen CZRTLight::Look() const {
    Seen seen;
    CZObject* source = GetSource();
    // A deleted source yields the defaults, whose pose of -1 differs from any recorded count of 0
    // or more, so it shows up as moved.
    if (!source || !source->GetKS()) return seen;
    seen.pose = source->GetKS()->GetChangeCount();
    seen.castsShadow = CastsShadow();
    if (!m_shape) {
        const auto* light = static_cast<const CZLight*>(source);
        seen.look = light->GetChangeCount();
        seen.size = light->GetSize();
        // Fields that don't apply to a kind keep their defaults on both sides and so compare
        // equal.
        if (m_kind == kSpot) seen.cone = static_cast<const CZSpotLight*>(light)->GetConeAngle();
        return seen;
    }
    if (CZMeshSurface* mesh = m_shape->GetMesh()) {
        CZGeometryAccess access(mesh, kZGeomReadPositions);
        seen.geometry = mesh->GetPositionChangeCount();
    }
    if (CZMaterial* material = source->GetMaterial()) seen.look = int(material->GetRevision());
    // These are two angles stored in a vector, not a direction. A change of the sun's position
    // thus counts as movement of the portal.
    if (m_kind == kSun) seen.direction = {m_sunSky->GetPolarAngle(), m_sunSky->GetAzimuth(), 0};
    return seen;
}

bool CZRTLight::HasMoved() const {
    return !(Look() == m_seen);
}

bool CZRTLight::HasChanged() const {
    return Look().look != m_seen.look;
}

// ---- Set-up

void CZRTLight::Setup(const CZRTSettings& settings, CZCamera* camera, const CZRTSceneExtent& extent) {
    // The set-up methods below divide by this value, so it must be assigned first and the scene
    // radius must not be 0.
    m_radiusSquared = settings.sceneRadius * settings.sceneRadius;
    m_reach = extent.reach;
    m_margin = extent.shadowMargin;
    switch (m_kind) {
        case kPoint:
        case kSpot:
        case kDirectional:
            SetupLight(settings, camera);
            break;
        case kEmitter:
            SetupEmitter(camera);
            break;
        case kSun:
        case kSky:
            SetupPortal(camera);
            break;
    }
    // With an average power of 0, SetPathShare gives a directional light no light paths.
    m_averagePower = m_kind == kDirectional ? 0 : ZGetMean(m_power);
    // Recorded last, so that changes which the set-up itself causes, for instance in
    // UpdateEmission, aren't reported as changes later.
    m_seen = Look();
}

void CZRTLight::SetupLight(const CZRTSettings& settings, CZCamera* camera) {
    auto* light = static_cast<CZLight*>(GetSource());
    m_info.SetFromLight(light, camera);
    m_size = light->GetSize();
    // Seen records the light's own size, not this substitute, so HasMoved doesn't notice a new
    // default size.
    if (m_size == 0 && !settings.legacyMode) m_size = settings.defaultLightSize;
    if (m_kind == kDirectional) {
        m_apparentArea = 0;
        m_basePower = m_power = m_info.diffuse * kPowerUnit;
        return;
    }
    const float radius = static_cast<CZPointLight*>(light)->GetRadius();
    // The factor is half the squared ratio of the light's radius to the scene's: radius 2 in a
    // scene of radius 10 gives 4 * 0.5 / 100 = 0.02.
    SetAppearance(radius, radius * radius * 0.5f / m_radiusSquared, kZPi * m_size * m_size);
    if (m_kind == kSpot) m_innerCosine = std::cos(static_cast<CZSpotLight*>(light)->GetInnerAngle() / 2);
    // Intensity times solid angle: 4 pi for a point light, and 2 pi * (1 - cosine) for a cone. A
    // cone cosine of 0.5 gives pi.
    m_power = m_basePower * (m_kind == kSpot ? kZTwoPi * (1 - m_info.coneCosine) : 2 * kZTwoPi);
}

void CZRTLight::SetupEmitter(CZCamera* camera) {
    CZShape* shape = m_shape->GetObject();
    // Brings the emission up to date before the centre, the facing share and the area are read
    // below.
    shape->UpdateEmission();
    m_info.SetFromEmissiveShape(shape, camera);
    m_info.worldPosition = shape->GetEmitterCenter();
    m_isFlat = shape->IsPlanarEmitter();
    m_glowsOnBothSides = shape->GlowsOnBothSides();
    // 4 when the shape is closed, even with seams, down to 1 when it is flat.
    m_sidesFactor = 1 / std::max(0.25f, shape->GetFacingShare());
    const CZVector3 size = ZMultiplyEach(shape->GetLocalBBoxRef()->GetSize(), shape->GetKS()->GetScale());
    // A third of the smallest scaled extent: a box of 6 by 3 by 9 gives 1. The absolute values
    // allow for mirroring scales.
    m_innerRadius = std::min({std::abs(size.x), std::abs(size.y), std::abs(size.z)}) / 3;
    // They include the floor on which a tent of light stands, but not the table below a lamp.
    m_surroundings.SetScaledAboutCenter(*shape->GetLocalBBoxRef(), 0.1f);
    const CZMaterial* material = shape->GetMaterial();
    // Without a material the range is 0, which makes the base power 0 and lets SetAppearance reset
    // the apparent area.
    const float range = material ? material->GetEmitterRange() : 0;
    // The area seen on average from outside: a closed shape with a surface of 12 and a factor of 4
    // appears as 3.
    SetAppearance(range, range * range * 0.5f / m_radiusSquared, shape->GetEmissionArea() / m_sidesFactor);
    // A shape whose mesh isn't loaded yet has no area to emit light from.
    m_power = shape->GetEmissionArea() > 0 ? m_basePower * (kZPi * m_sidesFactor) : CZVector3();
}

void CZRTLight::SetupPortal(CZCamera* camera) {
    CZShape* shape = m_shape->GetObject();
    shape->UpdateEmission();
    constexpr CZColor kWhite(1, 1, 1);
    if (m_kind == kSun) {
        m_info.SetFromSun(camera, kWhite, m_sunSky->GetPolarAngle(), m_sunSky->GetAzimuth());
        // Seen from the sun's direction, a window at a slant lets less light in, so the direction
        // must be set before this.
        m_apparentArea = shape->GetProjectedArea(m_info.worldDirection);
        m_power = m_sunSky->GetSunRadiance() * (m_apparentArea / m_radiusSquared);
        return;
    }
    m_info.SetFromEmitterSample(shape, camera, 1, kWhite);
    m_apparentArea = shape->GetProjectedArea(m_info.worldDirection);
    m_power = m_sunSky->GetMeanRadiance() * (m_apparentArea / m_radiusSquared);

    // Distribute points over the window, ordered so that the first ones are far apart.
    m_skyPoints.resize(size_t(m_partCount));
    CZHalton sequence;
    sequence.Init();
    for (CZHitAttributes& point : m_skyPoints) {
        float u, v, w;
        sequence.NextPoint3D(&u, &v, &w);
        shape->SampleEmitterPoint(u, v, w, &point);
    }
    // The distance from a candidate to the nearest of the first count points, which are already
    // settled. While none is, the distance to the light's position decides.
    const auto getGap = [&](size_t count, const CZHitAttributes& point) {
        float gap = count > 0 ? FLT_MAX : (point.position - m_info.worldPosition).Length();
        for (size_t i = 0; i < count; i++)
            gap = std::min(gap, (point.position - m_skyPoints[i].position).Length());
        return gap;
    };
    // Each step moves the candidate with the largest gap to place i. For points 1, 5, 0 and 10 on
    // a line, with the light at 5, the order becomes 0, 10, 5, 1. The cost grows with the cube of
    // the count, which is acceptable for a few parts.
    for (size_t i = 0; i < m_skyPoints.size(); i++)
        std::swap(m_skyPoints[i], *std::max_element(m_skyPoints.begin() + i, m_skyPoints.end(),
                                                    [&](const auto& a, const auto& b) {
                                                        return getGap(i, a) < getGap(i, b);
                                                    }));
}

void CZRTLight::SetAppearance(float distance, float distanceFactor, float area) {
    m_basePower = m_info.diffuse * (distanceFactor * kPowerUnit);
    m_apparentArea = area;
    const float solidAngle = GetCover(distance) * kZTwoPi * distanceFactor;
    // A zero, infinite or NaN solid angle can't be divided by, so the light is then treated as a
    // point.
    if (solidAngle > 0 && std::isfinite(solidAngle))
        m_normalizer = kZPi / solidAngle;
    else
        m_apparentArea = 0;
}

// Needs the power from Setup. An average power of 3 out of 12 gets 250 of 1000 paths, each with
// 1/250 of the light's power. Rounding down means that the budgets can add up to less than paths,
// and that a weak light may get none.
void CZRTLight::SetPathShare(float totalPower, int paths) {
    const float share = totalPower > 0 && std::isfinite(totalPower) ? m_averagePower / totalPower : 0;
    m_pathBudget = int(float(paths) * std::clamp(share, 0.0f, 1.0f));
    if (m_pathBudget <= 0) return;
    const float perPath = 1 / float(m_pathBudget);
    m_pathPower = m_power * perPath;
    if (m_kind != kSky) return;
    // The same area factor as in SetupPortal, so the regions' powers are on the scale of m_power.
    const float scale = perPath * m_apparentArea / m_radiusSquared;
    m_skyPathPower[0] = m_sunSky->GetZenithRadiance() * scale;
    m_skyPathPower[1] = m_sunSky->GetHorizonRadiance() * scale;
    m_skyPathPower[2] = m_sunSky->GetGroundRadiance() * scale;
}

// ---- Photons

void CZRTLight::Emit(const CZVector3& from, const CZVector3& direction, float nearLimit,
                     const CZVector3& power, CZRTRay* ray) {
    ray->Aim(from, direction);
    ray->nearLimit = nearLimit;
    ray->farLimit = ray->hitDistance = FLT_MAX;
    ray->color = power;
    // Photons without power count too, since the power was divided by the full path budget.
    photonsEmitted++;
}

void CZRTLight::EmitPhoton(CZHalton* sequence, float nearLimit, CZRTRay* ray) {
    if (m_shape) return EmitFromShape(sequence, nearLimit, ray);
    if (m_kind == kDirectional) return Emit({}, m_info.worldDirection, nearLimit, m_pathPower, ray);

    float u, v;
    sequence->NextPoint2D(&u, &v);
    const float phi = kZTwoPi * v;
    if (m_kind == kPoint) {
        // Uniform z gives equal areas on the sphere: u = 0.25 gives z = 0.5 and r = 0.87. The
        // maximum keeps rounding errors from producing a negative root.
        const float z = 1 - 2 * u, r = std::sqrt(std::max(0.0f, 1 - z * z));
        return Emit(m_info.worldPosition, {r * std::cos(phi), r * std::sin(phi), z}, nearLimit, m_pathPower,
                    ray);
    }
    // Runs from 1 on the axis to the cone's edge, uniformly in solid angle: an edge cosine of 0.5
    // and u = 0.5 give 0.75.
    const float cosine = (m_info.coneCosine - 1) * u + 1, r = std::sqrt(std::max(0.0f, 1 - cosine * cosine));
    CZVector3 direction(std::cos(phi) * r, std::sin(phi) * r, -cosine);
    // The spot shines along its local negative z axis. The transformation may scale the vector,
    // hence the normalization after it.
    GetSource()->GetKS()->TransformVectorInPlace(&direction);
    direction.Normalize();
    Emit(m_info.worldPosition, direction, nearLimit, m_pathPower * GetConeShare(cosine), ray);
}

void CZRTLight::EmitFromShape(CZHalton* sequence, float nearLimit, CZRTRay* ray) {
    CZHitAttributes from;
    float u1, u2, u3, w1, w2;
    if (m_kind == kSun) {
        sequence->NextPoint2D(&u2, &u3);
        u1 = ZNextUniform(&m_random);
    } else {
        sequence->NextPoint3D(&u1, &u2, &u3);
    }
    m_shape->GetObject()->SampleEmitterPoint(u1, u2, u3, &from);
    sequence->Next2D(&w1, &w2);

    // The sun's light is nearly parallel; other light has a cosine distribution.
    const bool isSun = m_kind == kSun;
    const CZVector3 direction =
        isSun ? GetSunDirection(w1, w2) : CZOrthonormalFrame(from.normal).GetDirection(std::sqrt(w1), w2);

    // The back emits nothing.
    const float facing = from.geometricNormal.Dot(direction);
    CZVector3 power;
    if (facing > 0 && m_kind != kSky) power = m_pathPower;
    if (facing > 0 && m_kind == kSky)
        power = direction.z < 0 ? m_skyPathPower[2]
                                : m_skyPathPower[0] * direction.z + m_skyPathPower[1] * (1 - direction.z);
    if (m_kind != kEmitter && facing > 0) {
        const CZMaterial* material = m_shape->GetObject()->GetMaterial();
        // Dividing by the cosine turns a depth in front of the window into a distance along the
        // ray: 0.1 at a cosine of 0.5 gives 0.2. The check of facing above rules out a division by
        // 0.
        if (material) nearLimit = std::max(nearLimit, material->GetEmitterSoftness() / facing);
    }
    Emit(from.position, direction, nearLimit, power, ray);
}
