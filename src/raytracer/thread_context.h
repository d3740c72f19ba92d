// The working memory of one ray tracer worker: the rays and hits of each level of recursion, light samples,
// samplers and statistics.
//
// A worker binds its context when it starts. The blocks grow as the settings require, and are kept. Nothing
// here is shared or locked.
#pragma once

#include <cstdint>
#include <vector>

#include "core/hit_differentials.h"
#include "core/random.h"
#include "core/rt_ray.h"
#include "raytracer/samplers.h"
#include "raytracer/tiles.h"

struct CZRTSampleCounts;
struct CZRTSettings;

// Work and time statistics of a render. Each worker has its own; the controller adds them up after a pass.
struct CZRTStats {
    int64_t stepsTotal = 0;
    int64_t stepsDone = 0;
    int64_t computedPixels = 0;
    int64_t antiAliasedPixels = 0;
    unsigned toneMappingTime = 0;  // all in milliseconds
    unsigned cacheUpdateTime = 0;  // for building the light cache after the light was traced
    unsigned lightTracingTime = 0;
    unsigned shadingTime = 0;
    unsigned totalTime = 0;    // spent in steps
    unsigned elapsedTime = 0;  // since the render began
    unsigned changeDetectionTime = 0;

    void Merge(const CZRTStats& other);
};

// One level of recursion: a batch of rays, their hits, and the surfaces there. The first level uses hits
// provided by its pass; the others have their own.
struct CZRTLevel {
    int count = 0;
    std::vector<CZRTRay> rays;
    CZRTPixelHit* hits = nullptr;
    std::vector<CZRTPixelHit> ownHits;
    std::vector<CZHitAttributes> attributes;
};

// The sums for one pixel of the "Shadow" layer.
struct CZRTShadowSums {
    int lightCount = 0;
    float lightSum = 0;
    int occlusionCount = 0;
    float occlusionSum = 0;
};

class CZRTThreadContext {
public:
    CZRTThreadContext();

    // Allocates memory for the settings. The table must outlive the launch.
    void Bind(const CZRTSettings& settings, const CZRTSampleCounts& counts, int lightCount,
              const CZRTSampleTableEntry* table, int tableSize);
    // Initialises a sampler for each pixel of the current tile.
    void SetupPixelSamplers();

    // Levels are created on first use, with room for GetCapacity() samples.
    CZRTLevel& GetLevel(int depth);
    int GetCapacity() const { return m_capacity; }
    // The index of a level's first record for a pixel, and their number; -1 when there are none. The records
    // are sorted by pixel.
    int FindHits(int depth, int key, int* count);

    CZRTTileRef tile;
    CZRTStats stats;
    CZRandom random;
    CZRTSampler samplers[kZRTTilePixels];
    CZRTShadowSums shadowSums[kZRTTilePixels];
    std::vector<CZVector2> places;        // of the first level's rays, in the picture
    std::vector<CZRTPixelHit> occluders;  // the last one that blocked each light
    int lightSamples = 1;                 // of each light in a round
    std::vector<CZRTRay> lightRays;       // at least lightSamples
    std::vector<CZRTPixelHit> lightHits;  // one for each of lightRays

private:
    std::vector<CZRTLevel> m_levels;
    int m_capacity = 0;
    const CZRTSampleTableEntry* m_table = nullptr;
    int m_tableSize = 0;
    bool m_rotateSamples = false;
};
