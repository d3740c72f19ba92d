// What one worker of the ray tracer writes to while it renders a tile: the rays and hits of each level of
// recursion, light samples, samplers and statistics.
//
// A worker binds its context when it starts; the blocks grow to what the settings need and are kept. Nothing
// in here is shared or locked.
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

// The work and time of a render. Each worker counts for itself; the controller adds them up after a pass.
struct CZRTStats {
    int64_t stepsTotal = 0;
    int64_t stepsDone = 0;
    int64_t computedPixels = 0;
    int64_t antiAliasedPixels = 0;
    unsigned toneMappingTime = 0;  // all in milliseconds
    unsigned cacheUpdateTime = 0;  // of the light cache, with the light that was traced
    unsigned lightTracingTime = 0;
    unsigned shadingTime = 0;
    unsigned totalTime = 0;    // spent in steps
    unsigned elapsedTime = 0;  // since the render began
    unsigned changeDetectionTime = 0;

    void Merge(const CZRTStats& other);
};

// One level of recursion: a batch of rays, what they hit and what the surface is like there. The first level
// works on the hits that its pass points it at; the others have their own.
struct CZRTLevel {
    int count = 0;
    std::vector<CZRTRay> rays;
    CZRTPixelHit* hits = nullptr;
    std::vector<CZRTPixelHit> ownHits;
    std::vector<CZHitAttributes> attributes;
};

// What the "Shadow" layer gathers for one pixel.
struct CZRTShadowSums {
    int lightCount = 0;
    float lightSum = 0;
    int occlusionCount = 0;
    float occlusionSum = 0;
};

class CZRTThreadContext {
public:
    CZRTThreadContext();

    // Makes room for the settings. The table must outlive the launch.
    void Bind(const CZRTSettings& settings, const CZRTSampleCounts& counts, int lightCount,
              const CZRTSampleTableEntry* table, int tableSize);
    // Gives each pixel of the present tile its sampler.
    void SetupPixelSamplers();

    // The level is made on first use, with room for GetCapacity() samples.
    CZRTLevel& GetLevel(int depth);
    int GetCapacity() const { return m_capacity; }
    // The first record of a level with a pixel key, by which they are sorted, and their number; -1 for none.
    int FindHits(int depth, int key, int* count);

    CZRTTileRef tile;
    CZRTStats stats;
    CZRandom random;
    CZRTSampler samplers[kZRTTilePixels];
    CZRTShadowSums shadowSums[kZRTTilePixels];
    std::vector<CZVector2> places;        // in the picture, of the first level's rays
    std::vector<CZRTPixelHit> occluders;  // what blocked each light last
    int lightSamples = 1;                 // of each light in a round
    std::vector<CZRTRay> lightRays;       // at least as many
    std::vector<CZRTPixelHit> lightHits;  // one for each of them

private:
    std::vector<CZRTLevel> m_levels;
    int m_capacity = 0;
    const CZRTSampleTableEntry* m_table = nullptr;
    int m_tableSize = 0;
    bool m_rotateSamples = false;
};
