/*
 * Keeps the buffers that a worker reuses between tiles and renders. Bind sets their sizes and the
 * sample table, so it comes first; the samplers also need the current tile. Bind only raises the
 * capacity of a batch, and GetLevel allocates the records when a level is next used. Buffers never
 * shrink, so lower settings keep the larger ones.
 */
#include "raytracer/thread_context.h"

#include <algorithm>

#include "raytracer/rt_settings.h"

void CZRTStats::Merge(const CZRTStats& other) {
    stepsTotal += other.stepsTotal;
    stepsDone += other.stepsDone;
    computedPixels += other.computedPixels;
    antiAliasedPixels += other.antiAliasedPixels;
    toneMappingTime += other.toneMappingTime;
    cacheUpdateTime += other.cacheUpdateTime;
    lightTracingTime += other.lightTracingTime;
    shadingTime += other.shadingTime;
    totalTime += other.totalTime;
    elapsedTime += other.elapsedTime;
    changeDetectionTime += other.changeDetectionTime;
}

CZRTThreadContext::CZRTThreadContext() {
    random.Restart();
}

void CZRTThreadContext::Bind(const CZRTSettings& settings, const CZRTSampleCounts& counts, int lightCount,
                             const CZRTSampleTableEntry* table, int tableSize) {
    m_table = table;
    m_tableSize = tableSize;
    m_rotateSamples = settings.sampleRotation;

    // A batch holds a tile's further samples or reflections and, in any case, its main samples.
    const int perPixel = std::max({1, settings.samplesPerPixel - 1, counts.reflectionPerRound});
    m_capacity = std::max(m_capacity, kZRTTilePixels * perPixel);
    // Level 0 takes the first hits, hence one more: depths 3 and 5 need levels 0 to 5.
    const size_t levels = size_t(std::max(settings.transmissionDepth, settings.reflectionDepth)) + 1;
    if (m_levels.size() < levels) m_levels.resize(levels);

    if (int(occluders.size()) < lightCount) occluders.resize(size_t(lightCount));
    // At least 1, because SampleLight divides by it.
    lightSamples = std::max(counts.lightPerRound, 1);
    if (int(lightRays.size()) < lightSamples) {
        lightRays.resize(size_t(lightSamples));
        lightHits.resize(size_t(lightSamples));
    }
}

void CZRTThreadContext::SetupPixelSamplers() {
    for (int i = 0; i < tile.GetPixelCount(); i++)
        samplers[i].SetPixel(tile.x + i % tile.width, tile.y + i / tile.width, m_table, m_tableSize, &random,
                             m_rotateSamples);
}

CZRTLevel& CZRTThreadContext::GetLevel(int depth) {
    CZRTLevel& level = m_levels[depth];
    if (int(level.rays.size()) < m_capacity) {
        level.rays.resize(size_t(m_capacity));
        level.ownHits.resize(size_t(m_capacity));
        level.attributes.resize(size_t(m_capacity));
        // Resizing can move the records, so the pointer must be set again; this also drops any
        // other array it pointed to.
        level.hits = level.ownHits.data();
    }
    return level;
}

// A binary search, so the level's hits must be sorted by pixelKey. With keys 3, 5, 5, 8, key 5
// returns index 1 and count 2; key 6 returns -1 and count 0.
int CZRTThreadContext::FindHits(int depth, int key, int* count) {
    const CZRTLevel& level = GetLevel(depth);
    auto [first, last] = std::equal_range(
        level.hits, level.hits + level.count, CZRTPixelHit{.pixelKey = key},
        [](const CZRTPixelHit& a, const CZRTPixelHit& b) { return a.pixelKey < b.pixelKey; });
    *count = int(last - first);
    return *count > 0 ? int(first - level.hits) : -1;
}
