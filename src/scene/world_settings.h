// The records in which a world keeps its ray-tracing settings.
//
// They are plain values: the world reads and changes them through its parameters, stores them in its stream
// record, and the ray tracer copies them when their change counters have moved, and applies limits of its
// own.
#pragma once

#include <cstdint>

#include "core/color.h"
#include "entity/camera_options.h"

class CZIStream;
class CZOStream;

// The parameters of a world by which pages reach the values below, in the same five groups.
constexpr int kZParamWorldTransmissionDepth = 30003101;
constexpr int kZParamWorldReflectionDepth = 30003102;
constexpr int kZParamWorldAntiAliasingShadows = 30003103;
constexpr int kZParamWorldShowUnfinished = 30003104;
constexpr int kZParamWorldShowProgressBar = 30003105;
constexpr int kZParamWorldViewMode = 30003106;
constexpr int kZParamWorldStepTime = 30003107;
constexpr int kZParamWorldAntiAliasing = 30003108;
constexpr int kZParamWorldSamples = 30003109;
constexpr int kZParamWorldAntiAliasingThreshold = 30003110;
constexpr int kZParamWorldObjectLighting = 30003111;
constexpr int kZParamWorldShadowTests = 30003112;
constexpr int kZParamWorldBrightShare = 30003113;
constexpr int kZParamWorldRenderDistance = 30003114;
constexpr int kZParamWorldPanoramic = 30003115;
constexpr int kZParamWorldSmartUpdate = 30003116;
constexpr int kZParamWorldLegacyMode = 30003117;
constexpr int kZParamWorldLightTracing = 30003201;
constexpr int kZParamWorldLightPaths = 30003202;
constexpr int kZParamWorldLightBounces = 30003203;
constexpr int kZParamWorldLightResolution = 30003204;
constexpr int kZParamWorldLightColorShare = 30003205;
constexpr int kZParamWorldLightBrightness = 30003206;
constexpr int kZParamWorldMultiPass = 30003301;
constexpr int kZParamWorldSamplingRounds = 30003302;
constexpr int kZParamWorldSamplingFilter = 30003303;
constexpr int kZParamWorldSamplingRotation = 30003304;
constexpr int kZParamWorldLightSamples = 30003305;
constexpr int kZParamWorldDefaultLightSize = 30003306;
constexpr int kZParamWorldOcclusionSamples = 30003307;
constexpr int kZParamWorldOcclusionSetting = 30003308;
constexpr int kZParamWorldOcclusionDistance = 30003309;
constexpr int kZParamWorldReflectionSamples = 30003310;
constexpr int kZParamWorldTwoLuminanceLayers = 30003311;
constexpr int kZParamWorldBlendRounds = 30003312;
constexpr int kZParamWorldOcclusionStrength = 30003313;
constexpr int kZParamWorldSamplingScale = 30003314;
constexpr int kZParamWorldPageOption = 30003315;
constexpr int kZParamWorldToneMapper = 30003401;
constexpr int kZParamWorldExposure = 30003402;
constexpr int kZParamWorldContrast = 30003403;
constexpr int kZParamWorldLightAdaptation = 30003404;
constexpr int kZParamWorldChromaticAdaptation = 30003405;
constexpr int kZParamWorldLowThreshold = 30003406;
constexpr int kZParamWorldHighThreshold = 30003407;
constexpr int kZParamWorldToneMapperLocked = 30003408;
constexpr int kZParamWorldToeStrength = 30003409;
constexpr int kZParamWorldToeEnd = 30003410;
constexpr int kZParamWorldEnvironment = 30003501;
constexpr int kZParamWorldSunColor = 30003502;
constexpr int kZParamWorldSunIntensity = 30003503;
constexpr int kZParamWorldSunSize = 30003504;
constexpr int kZParamWorldSunAzimuth = 30003505;
constexpr int kZParamWorldSunElevation = 30003506;
constexpr int kZParamWorldSkyColor = 30003507;
constexpr int kZParamWorldHorizonColor = 30003508;
constexpr int kZParamWorldSkyIntensity = 30003509;
constexpr int kZParamWorldGroundColor = 30003510;

enum EZRTAntiAliasing : int {
    kZRTAntiAliasingNone = 1,
    kZRTAntiAliasingAdaptive = 2,  // for selected pixels only
    kZRTAntiAliasingAll = 3,
};

struct CZRTRenderSettings {
    bool m_shadowTests = true;
    uint32_t m_transmissionDepth = 4;
    uint32_t m_reflectionDepth = 1;
    float m_renderDistance = 16000.0f;
    uint32_t m_antiAliasingMode = kZRTAntiAliasingAdaptive;
    uint32_t m_samplesPerPixel = 5;
    float m_antiAliasingThreshold = 0.1f;
    float m_brightShare = 0.05f;  // share of the brightest samples that the white estimate leaves out
    bool m_antiAliasingShadows = true;
    bool m_panoramic = false;
    bool m_legacyMode = false;     // exposure model instead of the tone mapper; not stored
    bool m_showUnfinished = true;  // show the image before it is valid
    bool m_showProgressBar = false;
    uint32_t m_viewMode = kZViewFlat;  // for objects drawn with OpenGL beside the traced image
    uint32_t m_stepTime = 500;         // milliseconds
    bool m_objectLighting = true;
    bool m_smartUpdate = true;  // not stored

    // The first counts changes that affect tracing, the second all others.
    uint32_t m_changeCount = 0;
    uint32_t m_secondChangeCount = 0;

    // Refuses the modes that only cameras have: default and ray traced.
    void SetMode(uint32_t mode);

    // The settings of a world whose stream has no such record.
    void ResetForOldStream();
    int Read(CZIStream& stream);
    int Write(CZOStream& stream) const;
};

struct CZRTLightTracingSettings {
    bool m_enabled = true;
    uint32_t m_lightPaths = 20000;
    uint32_t m_bounces = 4;
    float m_resolution = 0.07f;
    float m_colorShare = 0.5f;
    float m_brightness = 0.0f;  // not stored

    uint32_t m_changeCount = 0;

    void ResetForOldStream();
    int Read(CZIStream& stream);
    int Write(CZOStream& stream) const;
};

struct CZRTSamplingSettings {
    bool m_multiPass = false;
    bool m_pageOption = false;  // kept for pages, without effect on the image; not stored
    uint32_t m_rounds = 30;
    bool m_filter = true;
    bool m_rotation = true;
    uint32_t m_lightSamples = 250;
    float m_defaultLightSize = 25000.0f;
    uint32_t m_occlusionSamples = 30;
    uint32_t m_occlusionSetting = 15;
    float m_occlusionDistance = 75000.0f;
    float m_occlusionStrength = 1.0f;
    uint32_t m_reflectionSamples = 30;
    bool m_twoLuminanceLayers = true;
    uint32_t m_blendRounds = 15;
    float m_scale = 1.0f;

    uint32_t m_changeCount = 0;

    int Read(CZIStream& stream);
    int Write(CZOStream& stream) const;
};

struct CZRTToneMapSettings {
    uint32_t m_operator = 1;  // 0 off, 1 "R-02", 2 "R-03", 3 "R-05"
    float m_exposure = 0.0f;
    float m_contrast = 0.0f;
    float m_lightAdaptation = 0.0f;
    float m_chromaticAdaptation = 0.0f;
    float m_lowThreshold = 0.0f;
    float m_highThreshold = 0.0f;
    float m_toeStrength = 0.7f;
    float m_toeEnd = 0.6f;
    bool m_locked = false;

    // The parameters used while the tone mapper is locked.
    uint32_t m_storedOperator = 1;
    float m_storedExposureFactor = 1.0f;
    float m_storedAdaptationColor[3] = {};
    float m_storedWhiteSquared = 0.0f;
    float m_storedScale = 0.0f;
    float m_storedChromaticAdaptation = 0.0f;
    float m_storedLightAdaptation = 0.0f;
    float m_storedIntensityFactor = 0.0f;
    float m_storedContrast = 0.0f;
    float m_storedToeStrength = 0.7f;
    float m_storedToeEnd = 0.6f;

    uint32_t m_changeCount = 0;

    int Read(CZIStream& stream);
    int Write(CZOStream& stream) const;
};

// The sun and the sky.
struct CZRTEnvironmentSettings {
    bool m_enabled = false;
    CZColor m_sunColor{1.0f, 0.995f, 0.825f, 1.0f};
    float m_sunIntensity = 4000.0f;
    float m_sunSize = 300.0f;      // solid angle in millionths of a steradian
    float m_sunAzimuth = 0.0f;     // degrees
    float m_sunElevation = 25.0f;  // degrees
    CZColor m_skyColor{0.075f, 0.555f, 1.0f, 1.0f};
    CZColor m_horizonColor{0.775f, 0.89f, 1.0f, 1.0f};
    float m_skyIntensity = 1000.0f;
    CZColor m_groundColor{0.25f, 0.25f, 0.25f, 1.0f};

    uint32_t m_changeCount = 0;

    int Read(CZIStream& stream);
    int Write(CZOStream& stream) const;
};
