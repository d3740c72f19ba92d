// The records in which a world keeps its ray-tracing settings.
//
// They are plain values: the world reads and changes them through its parameters, stores them in its
// stream record, and the ray tracer copies them when their change counters have moved. A value may lie
// outside of what the ray tracer takes; it applies its own limits.
#pragma once

#include "core/color.h"

#include <cstdint>

class CZIStream;
class CZOStream;

struct CZRTRenderSettings {
    bool m_shadowTests = true;
    uint32_t m_transmissionDepth = 4;
    uint32_t m_reflectionDepth = 1;
    float m_renderDistance = 16000.0f;
    uint32_t m_antiAliasingMode = 2;  // 1 none, 2 adaptive, 3 all
    uint32_t m_samplesPerPixel = 5;
    float m_antiAliasingThreshold = 0.1f;
    float m_brightShare = 0.05f;  // of the brightest samples, left out of the white estimate
    bool m_antiAliasingShadows = true;
    bool m_panoramic = false;
    bool m_legacyMode = false;     // exposure model instead of the tone mapper; not stored
    bool m_showUnfinished = true;  // show the image before it is valid
    bool m_showProgressBar = false;
    uint32_t m_viewMode = 5;    // of what is drawn with OpenGL beside the traced image
    uint32_t m_stepTime = 500;  // milliseconds
    bool m_objectLighting = true;
    bool m_smartUpdate = true;  // not stored

    // The first moves with what changes the image's tracing, the second with the other values.
    uint32_t m_changeCount = 0;
    uint32_t m_secondChangeCount = 0;

    // Refuses the modes 4 and 6.
    void SetMode(uint32_t mode);
    // Clamps into [0, 1].
    void SetBrightShare(float share);

    // What a world of a stream without this record has.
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

    // The parameters that a locked tone mapper goes on using.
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
