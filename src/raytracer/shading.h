// Computes the colours of ray hits.
//
// A pass fills the first level of a worker's context with rays and hits, and has them shaded. Shading adds up
// the surface's emission, the light of the scene, and transmitted and reflected light. For the last two, it
// traces the rays of the next level and shades them in the same way.
//
// All workers of a launch share one object. It only reads the scene, and writes only to the worker's data.
#pragma once

#include <cstdint>

#include "core/vectors.h"

class CZRTCameraRays;
class CZRTLight;
class CZRTLightCache;
class CZRTSceneCopy;
struct CZHitAttributes;
struct CZRTLevel;
struct CZRTPixelHit;
struct CZRTRay;
struct CZRTSampleCounts;
struct CZRTSettings;
struct CZRTWorker;

// The rounds of a multi-pass render start at 1. Before them, shadows are tested without random samples.
constexpr int kZRTRoundToneMap = -1;
constexpr int kZRTRoundMain = 0;

class CZRTShading {
public:
    const CZRTSettings* settings = nullptr;
    const CZRTSampleCounts* counts = nullptr;
    const CZRTSceneCopy* scene = nullptr;
    const CZRTCameraRays* cameraRays = nullptr;
    const CZRTLightCache* lightCache = nullptr;  // null when there is none
    CZVector3 background;                        // as scene light, before tone mapping
    int round = kZRTRoundMain;
    bool withOcclusion = false;
    bool withShadowLayer = false;

    // Finds the closest hit of a ray. The caller resets the record first.
    void Trace(CZRTRay* ray, CZRTPixelHit* hit, CZRTWorker* worker) const;

    // Computes the attributes of the first hits of a level.
    void GetHitAttributes(int count, int depth, CZRTWorker* worker) const;

    // Determines which lights reach the first hits of a level, as bits in their records.
    void ComputeLightVisibility(int count, int depth, CZRTWorker* worker) const;

    // Computes the colours of the first records of a level.
    void ShadeBatch(int count, int depth, CZRTWorker* worker) const;

private:
    // Counts the records that need a ray of each kind; null when no further level is allowed.
    struct Wanted {
        int* transmissions;
        int* reflections;
    };
    struct Surface;

    template <bool kLegacy>
    void ShadeHits(int count, int depth, const Wanted& wanted, CZRTWorker* worker) const;
    template <bool kLegacy>
    void ShadeHit(int index, int depth, const Wanted& wanted, CZRTLevel* level, CZRTWorker* worker) const;
    template <bool kLegacy>
    static void PrepareTransmission(const Surface& surface, int* wanted, CZRTRay* sample);
    template <bool kLegacy>
    void PrepareReflection(const Surface& surface, const CZVector3& indirect, int* wanted,
                           CZRTRay* sample) const;
    void AddOcclusion(const Surface& surface, int depth, CZRTRay* sample, CZRTWorker* worker) const;
    template <bool kLegacy>
    void AddVisibleLights(const Surface& surface, int depth, uint32_t visible, CZRTRay* sample) const;
    template <bool kLegacy>
    void AddSampledLights(const Surface& surface, int depth, const CZRTPixelHit& hit, CZRTRay* sample,
                          CZRTWorker* worker) const;

    // Shadows.
    bool IsHole(const CZRTPixelHit& hit) const;
    bool FindOccluder(CZRTRay* ray, int originObject, CZRTPixelHit* hit, CZRTWorker* worker) const;
    bool IsOccluded(CZRTRay* ray, const CZRTPixelHit& from, CZRTPixelHit* occluder, CZRTWorker* worker) const;
    uint32_t FindVisibleParts(const CZRTLight& light, const CZRTPixelHit& hit,
                              const CZHitAttributes& attributes, CZRTPixelHit* occluder,
                              CZRTWorker* worker) const;
    int SampleLight(const CZRTLight& light, const CZHitAttributes& attributes, const CZRTPixelHit& hit,
                    int samplerIndex, CZRTPixelHit* occluder, CZRTWorker* worker) const;
    bool HasExcludedShapeOnSegment(const CZRTRay& ray, int skippedShape, CZRTWorker* worker) const;
    bool IsExcluded(int shape) const;

    // The next level.
    void AddTransmissions(int count, int depth, CZRTWorker* worker) const;
    void AddMirrorReflections(int count, int depth, CZRTWorker* worker) const;
    void AddGlossyReflections(int count, int depth, CZRTWorker* worker) const;
    void TraceCached(CZRTRay* ray, int* cachedShape, CZRTPixelHit* hit, CZRTWorker* worker) const;
    void FinishLevel(int count, int depth, CZRTWorker* worker) const;
    void FadeReflection(CZRTRay* parent, const CZRTRay& ray, CZRTPixelHit* hit) const;
    int MakeGlossyRays(int index, int depth, int first, CZRTWorker* worker) const;
    int FindCameraRay(int index, int depth, CZRTWorker* worker) const;
    bool TracesGlossy() const;
};
