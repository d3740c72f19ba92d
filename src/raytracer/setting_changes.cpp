// What a changed setting makes a render do again.
#include "core/status.h"
#include "raytracer/rt_controller.h"
#include "scene/world.h"

namespace {

enum Effect : unsigned {
    kReshade = 1 << 0,
    kDirectLight = 1 << 1,
    kToneMapData = 1 << 2,
    kLightCache = 1 << 3,
    kLights = 1 << 4,
    kAASelection = 1 << 5,
    kAASamples = 1 << 6,
    kAllSamples = 1 << 7,  // nothing of the last picture is kept
    kImageInvalid = 1 << 8,
    kRenderIncomplete = 1 << 9,
    kSamplesIncomplete = 1 << 10,
    kClearCompletion = 1 << 11,
    kRestart = 1 << 12,  // only starts the picture again
};

constexpr unsigned kOfLook = kReshade | kImageInvalid;
constexpr unsigned kOfAA = kAASelection | kAASamples | kRenderIncomplete;
constexpr unsigned kOfPhotons = kLightCache | kToneMapData | kReshade | kClearCompletion;

// What two sets of settings differ in, as effects.
unsigned Compare(const CZRTSettings& a, const CZRTSettings& b) {
    using S = CZRTSettings;
    unsigned effects = 0;
    auto check = [&](auto S::*field, unsigned effect) {
        if (a.*field != b.*field) effects |= effect | kRestart;
    };
    check(&S::sceneRadius, kReshade | kLights);
    check(&S::shadowTests, kOfLook | kToneMapData | (b.shadowTests ? unsigned(kDirectLight) : 0u));
    check(&S::transmissionDepth, kOfLook | kToneMapData);
    check(&S::reflectionDepth, kOfLook | kToneMapData);
    check(&S::renderDistance, kOfLook | kToneMapData | kClearCompletion);
    check(&S::antiAliasing, kOfAA);
    check(&S::samplesPerPixel, kOfAA);
    check(&S::antiAliasingThreshold, kOfAA);
    check(&S::reuseShadows, kAASamples | kRenderIncomplete);
    check(&S::panoramic, kAllSamples);
    check(&S::smartUpdate, kAllSamples);
    check(&S::legacyMode, kReshade | kLightCache | kToneMapData | kSamplesIncomplete | kLights);

    check(&S::lightTracing, kOfPhotons | kLights);
    check(&S::lightPaths, kOfPhotons | kLights);
    check(&S::lightBounces, kOfPhotons);
    check(&S::lightResolution, kOfPhotons);
    check(&S::lightColorShare, kOfPhotons);
    check(&S::lightBrightness, kToneMapData | kReshade | kClearCompletion);

    check(&S::multiPass, b.multiPass ? unsigned(kClearCompletion) : 0u);
    check(&S::multiPassCount, kOfLook | kClearCompletion);
    check(&S::filmFilter, kClearCompletion | kReshade);  // the film starts empty
    check(&S::sampleRotation, kClearCompletion);
    check(&S::lightSamples, kOfLook | kClearCompletion);
    check(&S::defaultLightSize, kOfLook | kClearCompletion | kLights);
    check(&S::occlusionSamples, kOfLook | kClearCompletion);
    check(&S::occlusionSetting, 0);
    check(&S::occlusionDistance, kOfLook | kClearCompletion);
    check(&S::occlusionStrength, kClearCompletion);
    check(&S::reflectionSamples, kOfLook | kClearCompletion);
    check(&S::twoLuminanceLayers, kClearCompletion);
    check(&S::blendPasses, kOfLook | kClearCompletion);
    check(&S::sampleScale, kOfLook | kClearCompletion);
    check(&S::toneMapKey, kToneMapData | kReshade | kClearCompletion);
    return effects;
}

}  // namespace

void CZRTController::ApplySettings(const CZRTSettings& settings) {
    const unsigned effects = Compare(m_settings, settings);
    if (!effects) return;
    InvalidateRender((effects & kClearCompletion) != 0);
    m_settings = settings;
    m_lightCache.SetBrightness(settings.lightBrightness);

    auto mark = [&](unsigned effect, bool* flag) {
        if (effects & effect) *flag = true;
    };
    mark(kReshade, &m_redo.shading);
    mark(kDirectLight, &m_redo.directLight);
    mark(kToneMapData, &m_redo.toneMapData);
    mark(kLightCache, &m_redo.lightCache);
    mark(kLights, &m_redo.lights);
    mark(kAASelection | kAllSamples, &m_redo.aaSelection);
    mark(kAASamples | kAllSamples, &m_redo.aaSamples);
    mark(kAllSamples, &m_redo.mainSamples);
    if (effects & kAllSamples) {
        m_redo.shading = m_redo.directLight = false;
        m_mainChanges = m_aaChanges = {};
    }
    if (effects & kRenderIncomplete) m_aaChanges = {};
    if (effects & kImageInvalid) m_imageValid = false;
    if (effects & (kSamplesIncomplete | kAllSamples)) m_mainSamplesComplete = false;
    if (effects & (kRenderIncomplete | kSamplesIncomplete | kAllSamples)) m_renderComplete = false;
}

bool CZRTController::ReadSettingsFromWorld() {
    CZWorld* world = GetWorld();
    if (!world) return false;
    const SettingsSeen now{world->GetRenderSettings().m_changeCount,
                           world->GetLightTracingSettings().m_changeCount,
                           world->GetSamplingSettings().m_changeCount};
    const int toneMap = int(world->GetToneMapSettings().m_changeCount);
    if (now.render == m_settingsSeen.render && now.lightTracing == m_settingsSeen.lightTracing &&
        now.sampling == m_settingsSeen.sampling && toneMap == m_film.toneMapper.GetChangeCount())
        return false;
    m_settingsSeen = now;

    ZReadRTSettings(world, &m_worldSettings);
    CZRTSettings settings = m_worldSettings;
    if (m_appliedQualityMode > 0) {
        settings.lightPaths = m_settings.lightPaths;
        settings.lightResolution = m_settings.lightResolution;
    }
    ApplySettings(settings);
    m_film.toneMapper.ReadSettings(world, m_settings.legacyMode);
    return true;
}

// ---- Quality

void CZRTController::ApplyQualityMode() {
    if (m_qualityMode == m_appliedQualityMode) return;
    m_appliedQualityMode = m_qualityMode;
    const bool isHigh = m_qualityMode > 0;
    m_settings.lightPaths = isHigh ? 200000 : m_worldSettings.lightPaths;
    m_settings.lightResolution = isHigh ? 0.1f : m_worldSettings.lightResolution;
    m_redo.lightCache = m_redo.toneMapData = m_redo.lights = true;
    InvalidateRender(!isHigh);
}

void CZRTController::SetQualityMode(bool redoSamples, int quality) {
    InvalidateRender(false);
    m_qualityMode = quality > 0;
    ApplyQualityMode();
    m_redo.lights = m_redo.lightCache = m_redo.toneMapData = m_redo.shading = m_redo.sceneTree = true;
    if (redoSamples) m_redo.mainSamples = m_redo.aaSelection = m_redo.aaSamples = true;
    m_mainChanges = m_aaChanges = {};
}

void CZRTController::SetToneMapKey(float key) {
    m_worldSettings.toneMapKey = key;
    CZRTSettings settings = m_settings;
    settings.toneMapKey = key;
    ApplySettings(settings);
}

// ---- The switches of the world

void CZRTController::SetLegacyMode(bool on) {
    CZWorld* world = GetWorld();
    if (!world || world->GetRenderSettings().m_legacyMode == on) return;
    world->GetRenderSettings().m_legacyMode = on;
    ++world->GetRenderSettings().m_secondChangeCount;
}

void CZRTController::SetSmartUpdate(bool on) {
    CZWorld* world = GetWorld();
    if (!world || world->GetRenderSettings().m_smartUpdate == on) return;
    world->GetRenderSettings().m_smartUpdate = on;
    ++world->GetRenderSettings().m_secondChangeCount;
}
