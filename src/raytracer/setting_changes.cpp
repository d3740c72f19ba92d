// Determines which results become stale when a setting changes.
#include "core/status.h"
#include "raytracer/rt_controller.h"
#include "scene/world.h"

namespace {

// Compare collects these flags and ApplySettings turns them into stale marks. kRestart has no mark
// of its own: it comes with every difference and only makes the result non-zero, so that the
// render is invalidated.
enum Effect : unsigned {
    kRestart = 1 << 0,  // starts the picture again, but keeps its samples
    kColors = 1 << 1,
    kShadows = 1 << 2,
    kSmoothing = 1 << 3,
    kHits = 1 << 4,
    kBrightness = 1 << 5,
    kLightCache = 1 << 6,
    kLights = 1 << 7,
};

// The effects of all differences between two sets of settings. The brightness depends on the light cache, and
// the colours on both.
unsigned Compare(const CZRTSettings& a, const CZRTSettings& b) {
    using S = CZRTSettings;
    unsigned effects = 0;
    // The generic lambda accepts members of different types. Each setting that matters needs a
    // check: if an unlisted one alone differs, Compare returns 0 and ApplySettings leaves before
    // it copies the settings. If only lightBounces differs, the result is 64 | 1 = 65.
    auto check = [&](auto S::*field, unsigned effect) {
        if (a.*field != b.*field) effects |= effect | kRestart;
    };
    check(&S::sceneRadius, kColors | kLights);
    check(&S::shadowTests, kShadows | kBrightness);
    check(&S::transmissionDepth, kBrightness);
    check(&S::reflectionDepth, kBrightness);
    check(&S::renderDistance, kBrightness);
    check(&S::antiAliasing, kSmoothing);
    check(&S::samplesPerPixel, kSmoothing);
    check(&S::antiAliasingThreshold, kSmoothing);
    check(&S::reuseShadows, kSmoothing);
    check(&S::panoramic, kHits);
    // The secondary rays store the reflected and transmitted shapes in a pixel's hit only with
    // smart updates. MarkTilesOfShapes searches for them there, so hits made without them cannot
    // be kept.
    check(&S::smartUpdate, kHits);
    check(&S::legacyMode, kLightCache | kLights);

    check(&S::lightTracing, kLightCache | kLights);
    check(&S::lightPaths, kLightCache | kLights);
    check(&S::lightBounces, kLightCache);
    check(&S::lightResolution, kLightCache);
    check(&S::lightColorShare, kLightCache);
    // The light cache is not marked, because ApplySettings hands it the new brightness directly.
    check(&S::lightBrightness, kBrightness);
    check(&S::toneMapKey, kBrightness);

    // Rounds are repeated in each render anyway. Most of these settings also change the colours of the other
    // samples.
    check(&S::multiPass, b.multiPass ? kColors : kRestart);
    check(&S::multiPassCount, kColors);
    check(&S::filmFilter, kColors);  // this empties the film
    check(&S::sampleRotation, kRestart);
    check(&S::lightSamples, kColors);
    check(&S::defaultLightSize, kColors | kLights);
    check(&S::occlusionSamples, kColors);
    check(&S::occlusionSetting, kRestart);
    check(&S::occlusionDistance, kColors);
    check(&S::occlusionStrength, kRestart);
    check(&S::reflectionSamples, kColors);
    check(&S::twoLuminanceLayers, kColors);
    check(&S::blendPasses, kColors);
    check(&S::sampleScale, kColors);
    return effects;
}

}  // namespace

void CZRTController::ApplySettings(const CZRTSettings& settings) {
    // This has to come before the assignment below, while m_settings still holds the old values.
    const unsigned effects = Compare(m_settings, settings);
    if (!effects) return;
    InvalidateRender();
    m_settings = settings;
    m_lightCache.SetBrightness(settings.lightBrightness);

    if (effects & kColors) m_stale.MarkColors();
    if (effects & kShadows) m_stale.MarkShadows();
    if (effects & kSmoothing) m_stale.MarkSmoothing();
    if (effects & kHits) m_stale.MarkHits();
    if (effects & kBrightness) m_stale.brightness = true;
    if (effects & kLightCache) m_stale.lightCache = true;
    if (effects & kLights) m_stale.lights = true;
}

bool CZRTController::ReadSettingsFromWorld() {
    CZWorld* world = GetWorld();
    if (!world) return false;
    const SettingsSeen now{world->GetRenderSettings().m_changeCount,
                           world->GetLightTracingSettings().m_changeCount,
                           world->GetSamplingSettings().m_changeCount};
    const int toneMap = int(world->GetToneMapSettings().m_changeCount);
    // Equal change counts spare reading all the settings. A changed count makes the method return
    // true even if ApplySettings then finds no value that differs.
    if (now.render == m_settingsSeen.render && now.lightTracing == m_settingsSeen.lightTracing &&
        now.sampling == m_settingsSeen.sampling && toneMap == m_film.toneMapper.GetChangeCount())
        return false;
    m_settingsSeen = now;

    ZReadRTSettings(world, &m_worldSettings);
    CZRTSettings settings = m_worldSettings;
    // In high quality, m_settings holds its own light paths and resolution. Taking the world's
    // values here would undo them, and ApplyQualityMode would not bring them back, since the
    // applied mode still equals the requested one.
    if (m_appliedQualityMode > 0) {
        settings.lightPaths = m_settings.lightPaths;
        settings.lightResolution = m_settings.lightResolution;
    }
    ApplySettings(settings);
    // This follows ApplySettings so that the tone mapper gets the new legacy mode.
    m_film.toneMapper.ReadSettings(world, m_settings.legacyMode);
    return true;
}

// ---- Quality

void CZRTController::ApplyQualityMode() {
    if (m_qualityMode == m_appliedQualityMode) return;
    m_appliedQualityMode = m_qualityMode;
    const bool isHigh = m_qualityMode > 0;
    // These writes bypass Compare, so the marks below must cover what it reports for the two
    // fields. m_worldSettings keeps the world's values for the return to normal quality.
    m_settings.lightPaths = isHigh ? 200000 : m_worldSettings.lightPaths;
    m_settings.lightResolution = isHigh ? 0.1f : m_worldSettings.lightResolution;
    m_stale.lightCache = m_stale.lights = true;
    InvalidateRender();
}

void CZRTController::SetQualityMode(bool redoSamples, int quality) {
    InvalidateRender();
    m_qualityMode = quality > 0;
    ApplyQualityMode();
    // ApplyQualityMode returns early if the mode is unchanged, so the marks are set here for
    // repeated calls, too.
    m_stale.lights = m_stale.lightCache = m_stale.sceneTree = true;
    if (redoSamples) m_stale.MarkHits();
}

void CZRTController::SetToneMapKey(float key) {
    m_worldSettings.toneMapKey = key;
    // Starting from m_settings rather than m_worldSettings keeps the values of the quality mode.
    // Only the key can differ, so at most the brightness becomes stale.
    CZRTSettings settings = m_settings;
    settings.toneMapKey = key;
    ApplySettings(settings);
}

// ---- The switches of the world

void CZRTController::SetLegacyMode(bool on) {
    // The switch is written to the world, while m_settings keeps its value here. Without a world,
    // the call does nothing.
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
