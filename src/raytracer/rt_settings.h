// The ray tracer's settings.
//
// They are read from the world's records (scene/world_settings.h), which may contain anything. Here every
// value is within its limits, so code that uses it needn't check. Workers read the settings while rendering,
// so they only change between steps.
#pragma once

#include <algorithm>
#include <cmath>

#include "core/vectors.h"
#include "scene/world_settings.h"

class CZWorld;

// The light that is shown as white, 128 / pi, when the tone mapper uses no curve.
constexpr float kZRTWhiteLight = 40.74367f;

// Clamps a value. NaN gives the default.
inline float ZKeepWithin(float value, float low, float high, float otherwise) {
    return std::isnan(value) ? otherwise : std::clamp(value, low, high);
}

struct CZRTSettings {
    bool shadowTests = true;  // without them, every light reaches every point
    int antiAliasing = kZRTAntiAliasingAdaptive;
    float antiAliasingThreshold = 0.1f;
    int antiAliasingThreshold8 = 25;  // the same as a byte, rounded down
    int samplesPerPixel = 5;          // 1, 5, 9, 16 or 256, including the main sample
    bool reuseShadows = false;        // further samples use the shadows of their pixel's main sample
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

    bool multiPass = false;
    int multiPassCount = 30;
    bool filmFilter = true;
    bool sampleRotation = true;
    int lightSamples = 250;  // in all rounds, for all lights together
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

// Reads the settings from the world's records and clamps them; the defaults without a world. The records have
// no values for toneMapKey, toneMapWhite and lightCacheFilter: these three settings keep the values that they
// had before the call.
void ZReadRTSettings(CZWorld* world, CZRTSettings* settings);

// The numbers of samples per round in a multi-pass render; all 0 in others.
struct CZRTSampleCounts {
    int lightPerRound = 0;  // for one light
    int lightTotal = 0;
    int occlusionPerRound = 0;
    int occlusionSpan = 0;  // table entries used by all rounds together
    int reflectionPerRound = 0;
    int reflectionTotal = 0;

    int GetTableSize(const CZRTSettings& settings) const;
};
CZRTSampleCounts ZCountRTSamples(const CZRTSettings& settings, int lightCount);
