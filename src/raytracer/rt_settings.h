// The values that shape a ray-traced picture, as the ray tracer uses them.
//
// They come from the records of the world (scene/world_settings.h), which may hold anything; here every value
// lies within its limits, so nobody who reads one has to test it. Workers read them while they render: they
// change between two steps only.
#pragma once

#include <algorithm>
#include <cmath>

#include "core/vectors.h"

class CZWorld;

// The light that a screen shows as white, 128 / pi, before anything is known of the picture.
constexpr float kZRTWhiteLight = 40.74367f;

// Brings a value of a record within its limits. A number that isn't one counts as the default.
inline float ZKeepWithin(float value, float low, float high, float otherwise) {
    return std::isnan(value) ? otherwise : std::clamp(value, low, high);
}

enum EZRTAntiAliasing : int {
    kZRTAntiAliasingNone = 1,
    kZRTAntiAliasingAdaptive = 2,  // of selected pixels
    kZRTAntiAliasingAll = 3,
};

struct CZRTSettings {
    bool shadowTests = true;  // else every light reaches every point
    int antiAliasing = kZRTAntiAliasingAdaptive;
    float antiAliasingThreshold = 0.1f;
    int antiAliasingThreshold8 = 25;  // the same of 255, rounded down
    int samplesPerPixel = 5;          // 1, 5, 9, 16 or 256, the main sample included
    bool reuseShadows = false;        // further samples take the shadows of their pixel's main sample
    int transmissionDepth = 4;
    int reflectionDepth = 1;
    float renderDistance = 16000;
    bool panoramic = false;
    bool legacyMode = false;
    bool smartUpdate = true;

    bool lightTracing = true;
    int lightPaths = 20000;
    bool lightCacheFilter = false;  // refinement level 3 instead of 1
    int lightBounces = 4;
    float lightResolution = 0.07f;
    float lightColorShare = 0.5f;
    float lightBrightness = 0;

    float sceneRadius = 80000;
    float sceneRadiusSquared = 6.4e9f;

    bool multiPass = false;
    int multiPassCount = 30;
    bool filmFilter = true;
    bool sampleRotation = true;
    int lightSamples = 250;  // over all lights and rounds
    float defaultLightSize = 25000;
    int occlusionSamples = 30;  // 0 for no occlusion layer
    int occlusionSetting = 15;
    float occlusionDistance = 75000;
    float occlusionStrength = 1;
    int reflectionSamples = 30;
    bool twoLuminanceLayers = false;  // only with multiPass
    int blendPasses = 15;             // at most multiPassCount
    float sampleScale = 1;
    float sampleScaleInverse = 4e-5f;

    float toneMapKey = 0;    // 0 for automatic
    float toneMapWhite = 0;  // likewise
};

// The settings that the records of the world ask for, within their limits; the defaults without a world. The
// tone mapper's two, the filter of the light cache and the quality mode have no record and stay as they are.
void ZReadRTSettings(CZWorld* world, CZRTSettings* settings);

// How the samples of a multi-pass render are shared out over its rounds; all 0 without one.
struct CZRTSampleCounts {
    int lightPerRound = 0;  // of one light
    int lightTotal = 0;
    int occlusionPerRound = 0;
    int occlusionSpan = 0;  // table entries that all rounds use
    int reflectionPerRound = 0;
    int reflectionTotal = 0;

    int GetTableSize(const CZRTSettings& settings) const;
};
CZRTSampleCounts ZCountRTSamples(const CZRTSettings& settings, int lightCount);
