/*
 * Turns the world's records into settings within fixed limits, and divides the sample budgets of a
 * multi-pass render among its rounds. ZReadRTSettings fills a fresh copy through one helper per
 * record and assigns it at the end. ZCountRTSamples and GetTableSize then work on the finished
 * settings and rely on their limits, such as a round count of at least 4. Some limits depend on
 * fields taken earlier, so the order within the helpers matters.
 */
#include "raytracer/rt_settings.h"

#include <algorithm>
#include <cmath>

#include "core/sample_count.h"
#include "scene/world.h"

namespace {

// NaN is replaced by the default, which the field still holds.
void Take(float value, float low, float high, float* field) {
    *field = ZKeepWithin(value, low, high, *field);
}

// Clamps before converting to int. The other way round, 4294967295 would become -1 and end at the
// lower limit instead of the upper one. The limits themselves must not be negative.
void Take(uint32_t value, int low, int high, int* field) {
    *field = int(std::clamp(value, uint32_t(low), uint32_t(high)));
}

// Larger than any scene, but still finite when squared.
constexpr float kLongest = 1e15f;

void TakeRenderSettings(const CZRTRenderSettings& record, CZRTSettings* s) {
    s->shadowTests = record.m_shadowTests;
    Take(record.m_transmissionDepth, 0, 10, &s->transmissionDepth);
    Take(record.m_reflectionDepth, 0, 10, &s->reflectionDepth);
    Take(record.m_renderDistance, 0, kLongest, &s->renderDistance);
    // An unknown mode switches anti-aliasing off instead of being moved to the nearest valid one.
    s->antiAliasing =
        record.m_antiAliasingMode >= kZRTAntiAliasingNone && record.m_antiAliasingMode <= kZRTAntiAliasingAll
            ? int(record.m_antiAliasingMode)
            : int(kZRTAntiAliasingNone);
    s->samplesPerPixel = ZRTQuantizeSampleCount(int(record.m_samplesPerPixel));
    Take(record.m_antiAliasingThreshold, 0, 1, &s->antiAliasingThreshold);
    // Uses the clamped threshold, so it stays within 0 to 255; 0.1 gives 25.
    s->antiAliasingThreshold8 = int(s->antiAliasingThreshold * 255);
    // The record stores the opposite meaning.
    s->reuseShadows = !record.m_antiAliasingShadows;
    s->panoramic = record.m_panoramic;
    s->smartUpdate = record.m_smartUpdate;
    s->legacyMode = record.m_legacyMode;
}

void TakeLightTracingSettings(const CZRTLightTracingSettings& record, CZRTSettings* s) {
    // Without these limits, a damaged stream could make a render last forever.
    constexpr int kMostPaths = 10000000, kMostBounces = 100;
    s->lightTracing = record.m_enabled;
    Take(record.m_lightPaths, 1000, kMostPaths, &s->lightPaths);
    Take(record.m_bounces, 1, kMostBounces, &s->lightBounces);
    Take(record.m_resolution, 0, 1, &s->lightResolution);
    Take(record.m_colorShare, 0, 1, &s->lightColorShare);
    Take(record.m_brightness, 0, kLongest, &s->lightBrightness);
}

void TakeSamplingSettings(const CZRTSamplingSettings& record, CZRTSettings* s) {
    s->multiPass = record.m_multiPass;
    // Must precede the blend rounds, whose upper limit it is. The minimum of 4 also keeps divisors
    // in ZCountRTSamples above 0.
    Take(record.m_rounds, 4, 1000, &s->multiPassCount);
    s->filmFilter = record.m_filter;
    s->sampleRotation = record.m_rotation;
    Take(record.m_lightSamples, 250, 1000, &s->lightSamples);
    Take(record.m_defaultLightSize, 0, 250000, &s->defaultLightSize);
    Take(record.m_occlusionSamples, 0, 250, &s->occlusionSamples);
    // The setting can't exceed the number of samples, which has to be taken first. With 0 samples
    // that limit would fall below 1, so 250 replaces it.
    Take(record.m_occlusionSetting, 1, s->occlusionSamples > 0 ? s->occlusionSamples : 250,
         &s->occlusionSetting);
    Take(record.m_occlusionDistance, 0.1f, 1e9f, &s->occlusionDistance);
    Take(record.m_occlusionStrength, 0, 1, &s->occlusionStrength);
    Take(record.m_reflectionSamples, 0, 500, &s->reflectionSamples);
    s->twoLuminanceLayers = record.m_twoLuminanceLayers && record.m_multiPass;
    Take(record.m_blendRounds, 0, std::min(500, s->multiPassCount), &s->blendPasses);
    Take(record.m_scale, 0.25f, 5, &s->sampleScale);
    // The scale is at least 0.25 by now, so the result lies between 8e-6 and 1.6e-4.
    s->sampleScaleInverse = 4e-5f / s->sampleScale;
}

// Divides samples among rounds, rounding to nearest, but with at least one per round if there are any.
int ShareOut(int samples, int rounds) {
    if (samples <= 0) return 0;
    // 250 samples in 30 rounds give 8, as the remainder 10 is below 15. For a single round, rounds
    // / 2 is 0 and a remainder of 0 would pass the first test; the second prevents an extra
    // sample.
    const int share = samples / rounds + (samples % rounds >= rounds / 2 && samples % rounds > 0);
    return std::max(share, 1);
}

}  // namespace

void ZReadRTSettings(CZWorld* world, CZRTSettings* settings) {
    // Start from the defaults, so that NaN values fall back to them, not to the previous settings.
    CZRTSettings fresh;
    // Saved from the old settings, because the assignment at the end overwrites everything.
    fresh.lightCacheFilter = settings->lightCacheFilter;
    fresh.toneMapKey = settings->toneMapKey;
    fresh.toneMapWhite = settings->toneMapWhite;
    if (world) {
        Take(world->GetSceneRadius(), 1, kLongest, &fresh.sceneRadius);
        TakeRenderSettings(world->GetRenderSettings(), &fresh);
        TakeLightTracingSettings(world->GetLightTracingSettings(), &fresh);
        TakeSamplingSettings(world->GetSamplingSettings(), &fresh);
    }
    *settings = fresh;
}

CZRTSampleCounts ZCountRTSamples(const CZRTSettings& settings, int lightCount) {
    CZRTSampleCounts counts;
    if (!settings.multiPass) return counts;
    const int rounds = settings.multiPassCount;
    // The budget is shared by lights and rounds: 250 samples, 3 lights and 30 rounds give 250 /
    // 90, rounded to 3. Counting at least one light avoids a division by 0.
    counts.lightPerRound = ShareOut(settings.lightSamples, std::max(lightCount, 1) * rounds);
    counts.lightTotal = counts.lightPerRound * rounds;
    counts.occlusionPerRound = ShareOut(settings.occlusionSamples, rounds + 1);
    // Covers two more shares than there are rounds: 30 samples in 30 rounds give 1 per round and a
    // span of 32.
    counts.occlusionSpan = counts.occlusionPerRound * (rounds + 2);
    counts.reflectionPerRound = ShareOut(settings.reflectionSamples, rounds);
    counts.reflectionTotal = counts.reflectionPerRound * rounds;
    return counts;
}

int CZRTSampleCounts::GetTableSize(const CZRTSettings& settings) const {
    if (!settings.multiPass) return 0;
    // One table serves every purpose, so the largest need decides. With the default counts and one
    // light, these are 32, 240, 31 and 30, so it gets 240 entries.
    return std::max({occlusionSpan, lightTotal, settings.multiPassCount + 1, reflectionTotal});
}
