// Transmitted and reflected light: the rays of the next level of recursion.
//
// A level is first used for the transmissions of its parents, then for their reflections.
#include <algorithm>
#include <cfloat>
#include <cmath>
#include <utility>

#include "core/hit_differentials.h"
#include "core/light_color.h"
#include "geometry/mesh_surface.h"
#include "raytracer/camera_rays.h"
#include "raytracer/light_cache.h"
#include "raytracer/rt_settings.h"
#include "raytracer/scene_copy.h"
#include "raytracer/shading.h"
#include "raytracer/worker_threads.h"

// Adds a ray that starts at the hit of its parent.
static CZRTRay* AddRay(const CZRTLevel& level, int parent, const CZVector3& direction, float nearLimit,
                       CZRTLevel* next, int index) {
    const CZRTRay& from = level.rays[parent];
    const CZRTPixelHit& hit = level.hits[parent];
    CZRTRay* ray = &next->rays[index];
    ray->Aim(level.attributes[parent].position, direction);
    ray->nearLimit = nearLimit;
    ray->farLimit = ray->hitDistance = FLT_MAX;
    ray->sideMode = from.sideMode;
    ray->originObject = hit.shape;
    ray->originPrimitive = hit.primitive;
    ray->samplerIndex = from.samplerIndex;
    ray->parentIndex = parent;
    next->hits[index] = CZRTPixelHit();
    next->hits[index].pixelKey = parent;
    return ray;
}

// ---- Tracing

void CZRTShading::Trace(CZRTRay* ray, CZRTPixelHit* hit, CZRTWorker* worker) const {
    if (!scene->GetSceneTree().IntersectObjects(ray, false, &worker->traversal, hit)) {
        hit->shape = hit->primitive = -1;
        return;
    }
    if (scene->GetShapes()[hit->shape]->GetMesh()->IsSingleSided())
        hit->flags |= kZPixelSingleSided;
    else
        hit->flags &= ~uint32_t(kZPixelSingleSided);
}

// A pixel's ray usually hits the same shape as in the last render, so test only that shape first.
void CZRTShading::TraceCached(CZRTRay* ray, int* cachedShape, CZRTPixelHit* hit, CZRTWorker* worker) const {
    if (cachedShape && *cachedShape >= 0 &&
        scene->GetSceneTree().IntersectObject(ray, *cachedShape, &worker->traversal, hit)) {
        if (scene->GetShapes()[hit->shape]->GetMesh()->IsSingleSided()) hit->flags |= kZPixelSingleSided;
        return;
    }
    Trace(ray, hit, worker);
    if (cachedShape) *cachedShape = hit->shape;
}

// The index of the camera's ray that a ray continues in a straight line, through transparent surfaces; -1 for
// rays that were reflected.
int CZRTShading::FindCameraRay(int index, int depth, CZRTWorker* worker) const {
    for (; depth > 0; depth--) {
        const CZRTRay& ray = worker->context.GetLevel(depth).rays[index];
        if (ray.flags & kZRayIsReflection) return -1;
        index = ray.parentIndex;
    }
    return index;
}

// Single samples filter textures by the area that their pixel covers, which the rays of the next pixels show.
// In the rounds, many samples make up a pixel.
void CZRTShading::GetHitAttributes(int count, int depth, CZRTWorker* worker) const {
    CZRTLevel& level = worker->context.GetLevel(depth);
    for (int i = 0; i < count; i++) {
        const CZRTPixelHit& hit = level.hits[i];
        if (hit.shape < 0) continue;
        const CZRTShape& shape = *scene->GetShapes()[hit.shape];
        const int cameraRay =
            round <= kZRTRoundMain && shape.NeedsTextureCoordinates() ? FindCameraRay(i, depth, worker) : -1;
        level.attributes[i].widensUVs = true;
        shape.GetHitAttributes(hit, &level.rays[i], cameraRay >= 0, &level.attributes[i]);
        if (cameraRay < 0) continue;
        const CZVector2& place = worker->context.places[cameraRay];
        CZOffsetRay neighbours[2];
        cameraRays->MakeNeighbours(place.x, place.y, neighbours);

        // Measure on the surface itself. Its smoothed normal can point along it, beside sharp edges and at
        // the tips of cones.
        CZVector3& normal = level.attributes[i].normal;
        const CZVector3 smoothed = std::exchange(normal, level.attributes[i].geometricNormal);
        ZComputeHitDifferentials(&level.attributes[i], neighbours, true);
        normal = smoothed;
    }
}

// Shades the next level once its rays are traced.
void CZRTShading::FinishLevel(int count, int depth, CZRTWorker* worker) const {
    CZRTLevel& next = worker->context.GetLevel(depth + 1);
    next.count = count;
    GetHitAttributes(count, depth + 1, worker);
    if (settings->shadowTests && round < 1) ComputeLightVisibility(count, depth + 1, worker);
    ShadeBatch(count, depth + 1, worker);
}

// Adds what the rays of a level have found to the rays that they come from, each with a factor of its own.
static void AddToParents(const CZRTLevel& next, CZVector3 CZRTRay::*factor, CZRTLevel* level) {
    for (int i = 0; i < next.count; i++) {
        const CZRTRay& child = next.rays[i];
        CZRTRay& parent = level->rays[child.parentIndex];
        parent.color += ZMultiplyEach(parent.*factor, child.color);
        parent.occlusion += ZGetMean(parent.*factor) * child.occlusion;
    }
}

// ---- Transmission

void CZRTShading::AddTransmissions(int count, int depth, CZRTWorker* worker) const {
    CZRTLevel& level = worker->context.GetLevel(depth);
    CZRTLevel& next = worker->context.GetLevel(depth + 1);
    const bool usesCache = depth == 0 && round <= kZRTRoundMain && settings->smartUpdate;
    int children = 0;
    for (int i = 0; i < count; i++) {
        if (!(level.rays[i].flags & kZRayWantsTransmission)) continue;
        CZRTRay* ray =
            AddRay(level, i, level.rays[i].direction, scene->GetExtent().smallMargin, &next, children);
        TraceCached(ray, usesCache ? &level.hits[i].transmissionShape : nullptr, &next.hits[children],
                    worker);
        children++;
    }
    FinishLevel(children, depth, worker);
    AddToParents(next, &CZRTRay::transmissionColor, &level);
}

// ---- Reflection

bool CZRTShading::TracesGlossy() const {
    return round > 0 && settings->reflectionSamples > 0 && counts->reflectionPerRound > 0;
}

// Blends a reflection into the light cache, the more the farther away the reflected object is.
void CZRTShading::FadeReflection(CZRTRay* parent, const CZRTRay& ray, CZRTPixelHit* hit) const {
    float fade = 1;
    if (hit->shape >= 0 && ray.hitDistance < parent->reflectionDistance)
        fade = std::sqrt(ray.hitDistance / parent->reflectionDistance);
    if (fade >= 1) hit->shape = hit->primitive = -1;
    if (lightCache)
        parent->color +=
            ZMultiplyEach(lightCache->Lookup(ray.origin, ray.direction), parent->reflectionColor) * fade;
    parent->reflectionColor *= 1 - fade;
}

static CZVector3 GetMirrorDirection(const CZVector3& direction, const CZVector3& normal) {
    return direction - normal * (2 * direction.Dot(normal));
}

void CZRTShading::AddMirrorReflections(int count, int depth, CZRTWorker* worker) const {
    CZRTLevel& level = worker->context.GetLevel(depth);
    CZRTLevel& next = worker->context.GetLevel(depth + 1);
    const bool usesCache = depth == 0 && round <= kZRTRoundMain && settings->smartUpdate;
    int children = 0;
    for (int i = 0; i < count; i++) {
        CZRTRay& parent = level.rays[i];
        if (!(parent.flags & kZRayWantsReflection)) continue;
        CZRTRay* ray = AddRay(level, i, GetMirrorDirection(parent.direction, level.attributes[i].normal),
                              scene->GetExtent().smallMargin, &next, children);
        ray->flags |= kZRayIsReflection;
        CZRTPixelHit* hit = &next.hits[children++];
        TraceCached(ray, usesCache ? &level.hits[i].reflectionShape : nullptr, hit, worker);
        FadeReflection(&parent, *ray, hit);
    }
    FinishLevel(children, depth, worker);
    AddToParents(next, &CZRTRay::reflectionColor, &level);
}

// For unbounded reflections, makes several rays around the mirror direction; otherwise, only the mirror ray.
int CZRTShading::MakeGlossyRays(int index, int depth, int first, CZRTWorker* worker) const {
    CZRTLevel& level = worker->context.GetLevel(depth);
    CZRTLevel& next = worker->context.GetLevel(depth + 1);
    const CZRTRay& parent = level.rays[index];
    const CZHitAttributes& attributes = level.attributes[index];
    const float margin = scene->GetExtent().smallMargin;
    auto finish = [&](CZRTRay* ray, int count) {
        ray->flags |= kZRayIsReflection;
        ray->reflectionWeight = 1 / float(count);
    };
    if (!(parent.flags & kZRayUnboundedReflection)) {
        finish(AddRay(level, index, GetMirrorDirection(parent.direction, attributes.normal), margin, &next,
                      first),
               1);
        return 1;
    }

    // Wider lobes need more rays.
    const CZRTMaterial& material = *scene->GetShapes()[level.hits[index].shape]->GetMaterial();
    int count = 1;
    if (depth == 0) {
        const float wish = std::ceil(material.GetLobeSolidAngle() / settings->sampleScaleInverse /
                                     float(settings->multiPassCount));
        count = int(std::clamp(wish, 1.0f, float(counts->reflectionPerRound)));
    }
    count = std::min(count, int(next.rays.size()) - first);
    for (int i = 0; i < count; i++) {
        float u, v;
        worker->context.samplers[parent.samplerIndex].GetLightSample(i + (round - 1) * count, &u, &v);
        CZVector3 direction;
        material.SampleGlossyDirection(attributes, parent.direction, 1, u, v, &direction);
        finish(AddRay(level, index, direction, margin, &next, first + i), count);
    }
    return count;
}

void CZRTShading::AddGlossyReflections(int count, int depth, CZRTWorker* worker) const {
    CZRTLevel& level = worker->context.GetLevel(depth);
    CZRTLevel& next = worker->context.GetLevel(depth + 1);
    int children = 0;
    for (int i = 0; i < count; i++)
        if (level.rays[i].flags & kZRayWantsReflection)
            children += MakeGlossyRays(i, depth, children, worker);

    for (int i = 0; i < children; i++) {
        CZRTRay* ray = &next.rays[i];
        CZRTRay& parent = level.rays[ray->parentIndex];
        Trace(ray, &next.hits[i], worker);
        if (!(parent.flags & kZRayUnboundedReflection)) FadeReflection(&parent, *ray, &next.hits[i]);
    }
    FinishLevel(children, depth, worker);

    for (int i = 0; i < children; i++) {
        const CZRTRay& child = next.rays[i];
        CZRTRay& parent = level.rays[child.parentIndex];
        parent.color += ZMultiplyEach(parent.reflectionColor, child.color) * child.reflectionWeight;
        parent.occlusion += ZGetMean(parent.reflectionColor) * child.reflectionWeight * child.occlusion;
    }
}
