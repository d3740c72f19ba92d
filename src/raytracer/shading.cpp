// The light that a surface sends towards the eye: its own emission, and the direct and indirect light that it
// scatters. Transmission and mirror reflection are in secondary_rays.
#include "raytracer/shading.h"

#include <algorithm>
#include <bit>
#include <cfloat>
#include <cmath>

#include "core/light_color.h"
#include "core/scalar.h"
#include "geometry/mesh_surface.h"
#include "material/material.h"
#include "raytracer/light_cache.h"
#include "raytracer/rt_settings.h"
#include "raytracer/scene_copy.h"
#include "raytracer/worker_threads.h"

static constexpr float kUnbounded = 1e15f;  // beyond any scene

// The state of a hit while it is shaded.
struct CZRTShading::Surface {
    const CZHitAttributes& attributes;
    const CZRTShape& shape;
    const CZRTMaterial& material;
    bool isTwoSided;
    CZVector3 albedo;
    float coverage;
    CZVector3 view;  // towards the eye

    // Transforms a vector into the frame with the normal as z.
    CZVector3 ToLocal(const CZVector3& v) const {
        return {v.Dot(attributes.tangent), v.Dot(attributes.bitangent), v.Dot(attributes.normal)};
    }
};

bool CZRTShading::IsExcluded(int shape) const {
    return scene->GetShapes()[shape]->isExcludedFromLayers;
}

// ---- Shadows

// Whether the picture at a hit lets more than half of the light through.
bool CZRTShading::IsHole(const CZRTPixelHit& hit) const {
    const CZRTShape& shape = *scene->GetShapes()[hit.shape];
    if (!shape.hasHoles) return false;
    CZHitAttributes attributes;
    CZVector3 color;
    shape.GetHitAttributes(hit, nullptr, false, &attributes);
    return shape.GetSurfaceColor(attributes, &color) < 0.5f;
}

// Finds any hit that isn't a hole. A hole ends the ray, so that what lies before it is tested. Then the ray
// goes on behind it.
bool CZRTShading::FindOccluder(CZRTRay* ray, int originObject, CZRTPixelHit* hit, CZRTWorker* worker) const {
    const float nearLimit = ray->nearLimit, reach = ray->hitDistance;
    bool isHit;
    for (;;) {
        isHit = scene->GetSceneTree().OccludedByObjects(ray, originObject, &worker->traversal, hit);
        if (isHit ? !IsHole(*hit) : !(ray->hitDistance < reach)) break;
        if (isHit) continue;
        ray->nearLimit = ray->hitDistance;
        ray->hitDistance = reach;
    }
    ray->nearLimit = nearLimit;
    return isHit;
}

// Tests the triangle that last blocked this light first, as it often still does.
bool CZRTShading::IsOccluded(CZRTRay* ray, const CZRTPixelHit& from, CZRTPixelHit* occluder,
                             CZRTWorker* worker) const {
    ray->originObject = from.shape;
    ray->originPrimitive = from.primitive;
    if (occluder->shape >= 0) {
        CZRTPixelHit hit = *occluder;
        if (scene->GetSceneTree().OccludedByTriangle(*ray, from.shape, &hit) && !IsHole(hit)) return true;
    }
    CZRTPixelHit hit;
    if (FindOccluder(ray, from.shape, &hit, worker)) {
        *occluder = hit;
        return true;
    }
    occluder->shape = occluder->primitive = -1;
    return false;
}

// The bits of the light's parts that reach a point.
uint32_t CZRTShading::FindVisibleParts(const CZRTLight& light, const CZRTPixelHit& hit,
                                       const CZHitAttributes& attributes, CZRTPixelHit* occluder,
                                       CZRTWorker* worker) const {
    const bool cull = (hit.flags & kZPixelSingleSided) != 0;
    uint32_t visible = 0;
    for (int part = 0; part < light.GetPartCount(); part++) {
        // The first parts are far apart. If they agree, assume that the others do, too.
        constexpr int kProbes = 4;
        if (part == kProbes && visible == 0) return 0;
        if (part == kProbes && std::popcount(visible) == kProbes) return light.GetBits();
        CZRTRay ray;
        if (light.MakeShadowRay(attributes, cull, part, &ray, &worker->traversal) &&
            !IsOccluded(&ray, hit, occluder, worker))
            visible |= light.GetBit(part);
    }
    return visible;
}

void CZRTShading::ComputeLightVisibility(int count, int depth, CZRTWorker* worker) const {
    CZRTLevel& level = worker->context.GetLevel(depth);
    for (int i = 0; i < count; i++) level.hits[i].flags &= ~uint32_t(kZPixelLightBits);

    const auto& lights = scene->GetLights();
    for (size_t l = 0; l < lights.size(); l++) {
        const CZRTLight& light = *lights[l];
        const bool castsShadow = light.CastsShadow();
        for (int i = 0; i < count; i++) {
            CZRTPixelHit& hit = level.hits[i];
            hit.flags |=
                hit.shape >= 0 && castsShadow
                    ? FindVisibleParts(light, hit, level.attributes[i], &worker->context.occluders[l], worker)
                    : light.GetBits();
        }
    }
}

// Fills the worker's batch with rays from sampled points of the light. Rays that reach the surface carry
// their share of the light; for blocked ones, the batch records the occluder.
int CZRTShading::SampleLight(const CZRTLight& light, const CZHitAttributes& attributes,
                             const CZRTPixelHit& hit, int samplerIndex, CZRTPixelHit* occluder,
                             CZRTWorker* worker) const {
    CZRTThreadContext& context = worker->context;
    const int count = light.MakeLightSampleRays(attributes, (hit.flags & kZPixelSingleSided) != 0, round,
                                                samplerIndex, &context, &worker->traversal);
    for (int i = 0; i < count; i++) {
        CZRTRay& ray = context.lightRays[i];
        const float distance = ray.hitDistance;
        context.lightHits[i].shape = -1;
        if (settings->shadowTests && light.CastsShadow() && IsOccluded(&ray, hit, occluder, worker)) {
            context.lightHits[i] = *occluder;
            continue;
        }
        ray.hitDistance = distance;
        light.IlluminateRay(&ray);
        // Divide by the number of planned samples, since rays that couldn't be made count as dark. Otherwise
        // the light's edges would show.
        ray.color *= 1 / float(context.lightSamples);
    }
    return count;
}

// Whether a shape excluded from the layers lies on a ray, ignoring the one where the ray ends.
bool CZRTShading::HasExcludedShapeOnSegment(const CZRTRay& ray, int skippedShape, CZRTWorker* worker) const {
    constexpr int kMostHits = 64;
    CZRTRay part = ray;
    part.sideMode = kZSideBoth;
    part.originObject = part.originPrimitive = -1;
    for (int i = 0; i < kMostHits; i++) {
        part.hitDistance = ray.farLimit;
        CZRTPixelHit hit;
        if (!scene->GetSceneTree().IntersectObjects(&part, true, &worker->traversal, &hit)) return false;
        if (hit.shape != skippedShape && IsExcluded(hit.shape)) return true;
        part.nearLimit = part.hitDistance + scene->GetExtent().shadowMargin;
    }
    return false;
}

// ---- Direct light

template <bool kLegacy>
static CZVector3 Evaluate(const CZRTMaterial& material, const CZVector3& l, const CZVector3& v,
                          const CZVector3& albedo, bool isTwoSided, float spread, float specularFactor) {
    if constexpr (kLegacy)
        return material.EvaluateBRDFLegacy(l, v, albedo, isTwoSided) * std::abs(l.z);
    else
        return material.EvaluateBRDF(l, v, albedo, isTwoSided, spread, specularFactor);
}

template <bool kLegacy>
void CZRTShading::AddVisibleLights(const Surface& surface, int depth, uint32_t visible,
                                   CZRTRay* sample) const {
    const auto& lights = scene->GetLights();
    for (size_t i = 0; i < lights.size(); i++) {
        const uint32_t parts = settings->shadowTests ? visible & lights[i]->GetBits() : lights[i]->GetBits();
        if (parts == 0) continue;
        CZVector3 radiance, direction;
        float spread = 1;
        if (!lights[i]->Illuminate(surface.attributes.position, &radiance, &direction, &spread)) continue;
        if (parts != lights[i]->GetBits())
            radiance *= float(std::popcount(parts)) / float(lights[i]->GetPartCount());
        // Emissive shapes are already visible in the mirror reflection.
        const float specular =
            depth > 0 && lights[i]->IsEmitter() ? 1 - surface.material.GetMirrorSharpness() : 1;
        const CZVector3 share = Evaluate<kLegacy>(surface.material, surface.ToLocal(direction), surface.view,
                                                  surface.albedo, surface.isTwoSided, spread, specular);
        sample->color += ZMultiplyEach(share, radiance) * surface.coverage;
    }
}

template <bool kLegacy>
void CZRTShading::AddSampledLights(const Surface& surface, int depth, const CZRTPixelHit& hit,
                                   CZRTRay* sample, CZRTWorker* worker) const {
    CZRTThreadContext& context = worker->context;
    const bool seesEmitters = depth == 0 && counts->lightTotal > 0 && counts->reflectionTotal > 0;
    const bool countsShadows = !kLegacy && withShadowLayer && depth == 0;
    const auto& lights = scene->GetLights();
    for (size_t l = 0; l < lights.size(); l++) {
        const float specular =
            seesEmitters && lights[l]->IsEmitter() ? 1 - surface.material.GetMirrorSharpness() : 1;
        const int count = SampleLight(*lights[l], surface.attributes, hit, sample->samplerIndex,
                                      &context.occluders[l], worker);
        for (int i = 0; i < count; i++) {
            const CZRTRay& ray = context.lightRays[i];
            const int occluder = context.lightHits[i].shape;
            if (occluder < 0) {
                const CZVector3 share =
                    Evaluate<kLegacy>(surface.material, surface.ToLocal(-ray.direction), surface.view,
                                      surface.albedo, surface.isTwoSided, ray.weight, specular);
                sample->color += ZMultiplyEach(share, ray.color) * surface.coverage;
            }
            // The layer holds shadows cast by shapes of the layers on excluded ones.
            if (!countsShadows) continue;
            CZRTShadowSums& sums = context.shadowSums[sample->samplerIndex];
            sums.lightCount++;
            if (occluder >= 0 && !IsExcluded(occluder) && surface.shape.isExcludedFromLayers &&
                !HasExcludedShapeOnSegment(ray, hit.shape, worker))
                sums.lightSum += 1;
        }
    }
}

// Adds ambient occlusion: the nearer the surroundings, the stronger. Bright surfaces show less of it.
void CZRTShading::AddOcclusion(const Surface& surface, int depth, CZRTRay* sample, CZRTWorker* worker) const {
    const CZHitAttributes& at = surface.attributes;
    CZRTThreadContext& context = worker->context;
    const float margin = scene->GetExtent().startMargin;
    const float reach = settings->occlusionDistance + margin + 1;
    const float strength = 1 - std::min(ZGetMean(sample->color), 1.0f);
    const bool countsShadows = withShadowLayer && depth == 0 && round > 0 && !settings->legacyMode;
    const int count = counts->occlusionPerRound;

    float open = 0;
    for (int i = 0; i < count; i++) {
        float u, v;
        context.samplers[sample->samplerIndex].GetLightSample(i + round * count, &u, &v);
        const float z = 1 - u, r = std::sqrt(std::max(0.0f, 1 - z * z)), phi = kZTwoPi * v;
        CZRTRay ray;
        ray.Aim(at.position + at.normal * margin,
                at.normal * z + at.bitangent * (r * std::sin(phi)) + at.tangent * (r * std::cos(phi)));
        ray.farLimit = ray.hitDistance = reach;
        CZRTPixelHit hit;
        const bool isHit = FindOccluder(&ray, -1, &hit, worker);
        const float distance = isHit ? std::min(ray.hitDistance / reach, 1.0f) : 1;
        open += distance;
        if (!countsShadows) continue;
        CZRTShadowSums& sums = context.shadowSums[sample->samplerIndex];
        sums.occlusionCount++;
        if (isHit && !IsExcluded(hit.shape) && surface.shape.isExcludedFromLayers)
            sums.occlusionSum += (1 - distance) * strength;
    }
    sample->occlusion = (1 - open / float(count)) * strength;
}

// ---- A single hit

// The distance up to which reflections are traced; beyond, the light cache takes over.
template <bool kLegacy>
static float GetReflectionDistance(const CZRTMaterial& material, float factor, const CZRTSettings& settings) {
    if constexpr (kLegacy) {
        // In legacy mode, the default setting stands for a larger distance.
        const float range = settings.renderDistance == 16000 ? 170688 : settings.renderDistance;
        const float mirror = material.GetMirrorWeight();
        return range * 100 * 0.5625f * factor / std::max(1 - factor, 1e-6f) +
               range * 0.5625f * mirror / std::max(1 - mirror, 1e-6f);
    }
    const float range =
        (std::sqrt(0.1f / std::max(material.GetRoughness(), 1e-8f)) + 1) * settings.renderDistance * 0.5f;
    return range * 100 * factor + range;
}

static void WantTransmission(const CZVector3& color, int* wanted, CZRTRay* sample) {
    sample->flags |= kZRayWantsTransmission;
    sample->transmissionColor = color;
    ++*wanted;
}

// Light transmitted by the material, or visible through holes in its picture.
template <bool kLegacy>
void CZRTShading::PrepareTransmission(const Surface& surface, int* wanted, CZRTRay* sample) {
    const CZRTMaterial& material = surface.material;
    const float hole = 1 - surface.coverage;
    CZVector3 color;
    if (material.IsTransmissive() &&
        (kLegacy ? material.GetTransmissionLegacy(surface.view, surface.albedo, &color)
                 : material.GetTransmission(surface.view, surface.albedo, &color))) {
        WantTransmission(color + (CZVector3(1, 1, 1) - color) * hole, wanted, sample);
        sample->occlusion *= 1 - ZGetMean(sample->transmissionColor);
    } else if (hole > 1e-5f) {  // more than a rounding error
        WantTransmission({hole, hole, hole}, wanted, sample);
        sample->occlusion *= surface.coverage;
    }
}

// Reflected light. Distant objects are replaced by the light cache; so is everything when no more rays are
// allowed.
template <bool kLegacy>
void CZRTShading::PrepareReflection(const Surface& surface, const CZVector3& indirect, int* wanted,
                                    CZRTRay* sample) const {
    const CZRTMaterial& material = surface.material;
    float factor = 0;
    CZVector3 color = kLegacy ? material.GetReflectionLegacy(surface.view, surface.albedo, &factor)
                              : material.GetReflection(surface.view, surface.albedo, &factor);
    color *= surface.coverage;
    sample->reflectionColor = color;
    if (!wanted) {
        sample->color += ZMultiplyEach(indirect, color);
        return;
    }
    sample->flags |= kZRayWantsReflection;
    if (material.HasUnboundedReflections() && TracesGlossy()) {
        sample->flags |= kZRayUnboundedReflection;
        sample->reflectionDistance = kUnbounded;
    } else {
        sample->reflectionDistance =
            std::min(GetReflectionDistance<kLegacy>(material, factor, *settings), kUnbounded);
    }
    sample->occlusion *= 1 - ZGetMean(color);
    ++*wanted;
}

template <bool kLegacy>
void CZRTShading::ShadeHit(int index, int depth, const Wanted& wanted, CZRTLevel* level,
                           CZRTWorker* worker) const {
    CZRTRay* sample = &level->rays[index];
    const CZRTPixelHit& hit = level->hits[index];
    sample->occlusion = 0;
    const bool isReflection = (sample->flags & kZRayIsReflection) != 0;
    sample->flags &= ~(kZRayWantsReflection | kZRayWantsTransmission | kZRayUnboundedReflection);
    if (hit.shape < 0) {
        sample->color = background;
        return;
    }
    sample->color = {};

    // The surface at the hit.
    const CZRTShape& shape = *scene->GetShapes()[hit.shape];
    const CZHitAttributes& attributes = level->attributes[index];
    const CZRTMaterial* material = shape.GetMaterial();
    if (!material) return;
    Surface surface{attributes, shape, *material, !shape.GetMesh()->IsSingleSided(), {}, 1, {}};
    surface.coverage = shape.GetSurfaceColor(attributes, &surface.albedo);
    if (!kLegacy && !material->IsMetal()) surface.albedo = ZGetAlbedo(surface.albedo);
    if (surface.coverage == 0) {
        if (wanted.transmissions) WantTransmission({1, 1, 1}, wanted.transmissions, sample);
        return;
    }
    surface.view = surface.ToLocal(-sample->direction);

    // Its own emission, and indirect light from the light cache.
    if (round != kZRTRoundToneMap) {
        sample->color = material->GetEmission(surface.albedo, shape.GetEmittingArea()) * surface.coverage;
        if (!kLegacy && isReflection && material->GetEmitterKind() == kZEmitterLight)
            sample->color *= 1 + material->GetMirrorSharpness();
    }
    CZVector3 indirect;
    if (lightCache) {
        indirect = lightCache->Lookup(attributes.position, attributes.normal);
        sample->color +=
            ZMultiplyEach(surface.albedo, indirect) * (material->GetTotalReflectance() * surface.coverage);
    }
    if (withOcclusion && counts->occlusionPerRound > 0) AddOcclusion(surface, depth, sample, worker);

    if (wanted.transmissions) PrepareTransmission<kLegacy>(surface, wanted.transmissions, sample);
    if (material->GetReflectionLevel() >= 1)
        PrepareReflection<kLegacy>(surface, indirect, wanted.reflections, sample);

    if (round < 1)
        AddVisibleLights<kLegacy>(surface, depth, hit.flags, sample);
    else if (counts->lightPerRound > 0)
        AddSampledLights<kLegacy>(surface, depth, hit, sample, worker);
}

template <bool kLegacy>
void CZRTShading::ShadeHits(int count, int depth, const Wanted& wanted, CZRTWorker* worker) const {
    CZRTLevel& level = worker->context.GetLevel(depth);
    for (int i = 0; i < count; i++) ShadeHit<kLegacy>(i, depth, wanted, &level, worker);
}

void CZRTShading::ShadeBatch(int count, int depth, CZRTWorker* worker) const {
    int transmissions = 0, reflections = 0;
    const Wanted wanted{depth < settings->transmissionDepth ? &transmissions : nullptr,
                        depth < settings->reflectionDepth ? &reflections : nullptr};
    if (settings->legacyMode)
        ShadeHits<true>(count, depth, wanted, worker);
    else
        ShadeHits<false>(count, depth, wanted, worker);

    // Forget what was visible in and behind surfaces that have become solid or matt.
    CZRTLevel& level = worker->context.GetLevel(depth);
    for (int i = 0; i < count; i++) {
        if (!(level.rays[i].flags & kZRayWantsTransmission)) level.hits[i].transmissionShape = -1;
        if (!(level.rays[i].flags & kZRayWantsReflection)) level.hits[i].reflectionShape = -1;
    }

    if (transmissions > 0) AddTransmissions(count, depth, worker);
    if (reflections > 0 && TracesGlossy())
        AddGlossyReflections(count, depth, worker);
    else if (reflections > 0)
        AddMirrorReflections(count, depth, worker);

    // A NaN or infinity would spread over the picture.
    for (int i = 0; i < count; i++) {
        CZRTRay& sample = level.rays[i];
        if (!std::isfinite(sample.color.x + sample.color.y + sample.color.z)) sample.color = {};
        if (!std::isfinite(sample.occlusion)) sample.occlusion = 0;
    }
}
