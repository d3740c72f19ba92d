// The settings of a world, as pages and scenes read and change them: parameters 30003001 to 30003510.

#include <algorithm>
#include <climits>

#include "core/param_value.h"
#include "core/sample_count.h"
#include "core/scalar.h"
#include "entity/universe_mgr.h"
#include "scene/world.h"

namespace {

// A setting: where it stands, what it may be, and the counter that moves when it changes.
template <class T>
struct CZSetting {
    T* value = nullptr;
    uint32_t* changeCount = nullptr;
    T low{};
    T high{};
};

template <class T>
void Store(const CZSetting<T>& setting, const T& value) {
    if (*setting.value == value) return;
    *setting.value = value;
    if (setting.changeCount) ++*setting.changeCount;
}

CZSetting<bool> FindFlag(CZWorld& world, int id) {
    CZRTRenderSettings& render = world.GetRenderSettings();
    CZRTLightTracingSettings& light = world.GetLightTracingSettings();
    CZRTSamplingSettings& sampling = world.GetSamplingSettings();
    CZRTToneMapSettings& tone = world.GetToneMapSettings();
    CZRTEnvironmentSettings& environment = world.GetEnvironmentSettings();
    switch (id) {
        case 30003103:
            return {&render.m_antiAliasingShadows, &render.m_changeCount};
        case 30003104:
            return {&render.m_showUnfinished, &render.m_secondChangeCount};
        case 30003105:
            return {&render.m_showProgressBar, &render.m_secondChangeCount};
        case 30003111:
            return {&render.m_objectLighting, &render.m_secondChangeCount};
        case 30003112:
            return {&render.m_shadowTests, &render.m_changeCount};
        case 30003115:
            return {&render.m_panoramic, &render.m_changeCount};
        case 30003116:
            return {&render.m_smartUpdate, &render.m_secondChangeCount};
        case 30003117:
            return {&render.m_legacyMode, &render.m_secondChangeCount};
        case 30003201:
            return {&light.m_enabled, &light.m_changeCount};
        case 30003301:
            return {&sampling.m_multiPass, &sampling.m_changeCount};
        case 30003303:
            return {&sampling.m_filter, &sampling.m_changeCount};
        case 30003304:
            return {&sampling.m_rotation, &sampling.m_changeCount};
        case 30003311:
            return {&sampling.m_twoLuminanceLayers, &sampling.m_changeCount};
        case 30003315:
            return {&sampling.m_pageOption, &sampling.m_changeCount};
        case 30003408:
            return {&tone.m_locked, &tone.m_changeCount};
        case kZParamWorldEnvironment:
            return {&environment.m_enabled, &environment.m_changeCount};
        default:
            return {};
    }
}

CZSetting<uint32_t> FindCount(CZWorld& world, int id) {
    constexpr uint32_t kNoLimit = INT_MAX;
    CZRTRenderSettings& render = world.GetRenderSettings();
    CZRTLightTracingSettings& light = world.GetLightTracingSettings();
    CZRTSamplingSettings& sampling = world.GetSamplingSettings();
    CZRTToneMapSettings& tone = world.GetToneMapSettings();
    switch (id) {
        case 30003101:
            return {&render.m_transmissionDepth, &render.m_changeCount, 0, 10};
        case 30003102:
            return {&render.m_reflectionDepth, &render.m_changeCount, 0, 10};
        case 30003107:
            return {&render.m_stepTime, &render.m_secondChangeCount, 50, kNoLimit};
        case kZParamWorldAntiAliasing:
            return {&render.m_antiAliasingMode, &render.m_changeCount, 1, 3};
        case kZParamWorldSamples:
            return {&render.m_samplesPerPixel, &render.m_changeCount, 0, kNoLimit};
        case 30003202:
            return {&light.m_lightPaths, &light.m_changeCount, 1000, kNoLimit};
        case 30003203:
            return {&light.m_bounces, &light.m_changeCount, 1, kNoLimit};
        case 30003302:
            return {&sampling.m_rounds, &sampling.m_changeCount, 1, 1000};
        case 30003305:
            return {&sampling.m_lightSamples, &sampling.m_changeCount, 0, 1000};
        case 30003307:
            return {&sampling.m_occlusionSamples, &sampling.m_changeCount, 0, 250};
        case 30003308:
            return {&sampling.m_occlusionSetting, &sampling.m_changeCount, 1, 250};
        case 30003310:
            return {&sampling.m_reflectionSamples, &sampling.m_changeCount, 0, 500};
        case 30003312:
            return {&sampling.m_blendRounds, &sampling.m_changeCount, 0, 1000};
        case kZParamWorldToneMapper:
            return {&tone.m_operator, &tone.m_changeCount, 0, 3};
        default:
            return {};
    }
}

CZSetting<float> FindFloat(CZWorld& world, int id) {
    constexpr float kNoLimit = FLT_MAX;
    CZRTRenderSettings& render = world.GetRenderSettings();
    CZRTLightTracingSettings& light = world.GetLightTracingSettings();
    CZRTSamplingSettings& sampling = world.GetSamplingSettings();
    CZRTToneMapSettings& tone = world.GetToneMapSettings();
    CZRTEnvironmentSettings& environment = world.GetEnvironmentSettings();
    switch (id) {
        case 30003110:
            return {&render.m_antiAliasingThreshold, &render.m_changeCount, 0, 1};
        case 30003113:
            return {&render.m_brightShare, &render.m_changeCount, 0, 1};
        case 30003114:
            return {&render.m_renderDistance, &render.m_changeCount, 0, kNoLimit};
        case 30003204:
            return {&light.m_resolution, &light.m_changeCount, 0, 1};
        case 30003205:
            return {&light.m_colorShare, &light.m_changeCount, 0, 1};
        case 30003206:
            return {&light.m_brightness, &light.m_changeCount, 0, kNoLimit};
        case 30003306:
            return {&sampling.m_defaultLightSize, &sampling.m_changeCount, 0, kNoLimit};
        case 30003309:
            return {&sampling.m_occlusionDistance, &sampling.m_changeCount, 0.1f, kNoLimit};
        case 30003313:
            return {&sampling.m_occlusionStrength, &sampling.m_changeCount, 0, 1};
        case 30003314:
            return {&sampling.m_scale, &sampling.m_changeCount, 0.25f, 5};
        case 30003402:
            return {&tone.m_exposure, &tone.m_changeCount, -8, 8};
        case 30003403:
            return {&tone.m_contrast, &tone.m_changeCount, 0, 1};
        case 30003404:
            return {&tone.m_lightAdaptation, &tone.m_changeCount, 0, 1};
        case 30003405:
            return {&tone.m_chromaticAdaptation, &tone.m_changeCount, 0, 1};
        case 30003406:
            return {&tone.m_lowThreshold, &tone.m_changeCount, 0, 1};
        case 30003407:
            return {&tone.m_highThreshold, &tone.m_changeCount, 0, 1};
        case 30003409:
            return {&tone.m_toeStrength, &tone.m_changeCount, 0, 1};
        case 30003410:
            return {&tone.m_toeEnd, &tone.m_changeCount, 0, 1};
        case kZParamWorldSunIntensity:
            return {&environment.m_sunIntensity, &environment.m_changeCount, 0, kNoLimit};
        case 30003504:
            return {&environment.m_sunSize, &environment.m_changeCount, 0, kNoLimit};
        case 30003505:
            return {&environment.m_sunAzimuth, &environment.m_changeCount, -180, 180};
        case 30003506:
            return {&environment.m_sunElevation, &environment.m_changeCount, 0, 90};
        case kZParamWorldSkyIntensity:
            return {&environment.m_skyIntensity, &environment.m_changeCount, 0, kNoLimit};
        default:
            return {};
    }
}

CZSetting<CZColor> FindColor(CZWorld& world, int id) {
    CZRTEnvironmentSettings& environment = world.GetEnvironmentSettings();
    switch (id) {
        case 30003502:
            return {&environment.m_sunColor, &environment.m_changeCount};
        case 30003507:
            return {&environment.m_skyColor, &environment.m_changeCount};
        case 30003508:
            return {&environment.m_horizonColor, &environment.m_changeCount};
        case 30003510:
            return {&environment.m_groundColor, &environment.m_changeCount};
        default:
            return {};
    }
}

// The view modes that pages know, and those of the renderer.
constexpr int kModeOfPage[] = {2, 3, 1, 1, 0, 5, 7, 7, 8};
constexpr int kPageOfMode[] = {4, 3, 0, 1, 3, 5, 7, 7, 8};

}  // namespace

int CZWorld::GetParamType(int id) const {
    switch (id) {
        case kZParamWorldViewportWidth:
        case kZParamWorldViewportHeight:
        case kZParamWorldOrientationMode:
        case kZParamWorldViewMode:
            return kZParamTypeLong;
        case kZParamWorldFrameRate:
        case kZParamWorldLengthTolerance:
        case kZParamWorldCameraFactor:
        case kZParamWorldTextureScale:
        case kZParamWorldSceneRadius:
        case kZParamWorldMergeTolerance:
            return kZParamTypeFloat;
        default:
            break;
    }
    CZWorld& world = const_cast<CZWorld&>(*this);  // to look a setting up, not to change it
    if (FindFlag(world, id).value) return kZParamTypeBool;
    if (FindCount(world, id).value) return kZParamTypeLong;
    if (FindFloat(world, id).value) return kZParamTypeFloat;
    if (FindColor(world, id).value) return kZParamTypeColor;
    return CZCompositeObject::GetParamType(id);
}

bool CZWorld::IsParamSettable(int id) const {
    switch (id) {
        case kZParamWorldViewportWidth:
        case kZParamWorldViewportHeight:
        case kZParamWorldFrameRate:
        case kZParamWorldCameraFactor:
            return false;
        default:
            return CZCompositeObject::IsParamSettable(id);
    }
}

bool CZWorld::GetParamBool(int id) {
    const CZSetting<bool> flag = FindFlag(*this, id);
    return flag.value ? *flag.value : CZCompositeObject::GetParamBool(id);
}

void CZWorld::SetParamBool(int id, bool value) {
    const CZSetting<bool> flag = FindFlag(*this, id);
    if (!flag.value) {
        CZCompositeObject::SetParamBool(id, value);
        return;
    }
    const bool changes = *flag.value != value;
    Store(flag, value);
    if (changes && id == kZParamWorldEnvironment) ApplyEmitterLighting();
}

int CZWorld::GetParamLong(int id, int qualifier) {
    switch (id) {
        case kZParamWorldViewportWidth:
        case kZParamWorldViewportHeight: {
            int width = 0, height = 0;
            if (GetFramework()) GetFramework()->GetViewportSize(&width, &height);
            return id == kZParamWorldViewportWidth ? width : height;
        }
        case kZParamWorldOrientationMode:
            return m_orientationMode;
        case kZParamWorldViewMode: {
            const uint32_t mode = m_renderSettings.m_viewMode;
            return mode < std::size(kPageOfMode) ? kPageOfMode[mode] : 0;
        }
        default:
            break;
    }
    const CZSetting<uint32_t> count = FindCount(*this, id);
    return count.value ? int(*count.value) : CZCompositeObject::GetParamLong(id, qualifier);
}

void CZWorld::SetParamLong(int id, int qualifier, int value) {
    switch (id) {
        case kZParamWorldViewportWidth:
        case kZParamWorldViewportHeight:
            return;
        case kZParamWorldOrientationMode:
            m_orientationMode = std::clamp(value, 0, 5);
            return;
        case kZParamWorldViewMode:
            m_renderSettings.SetMode(uint32_t(kModeOfPage[std::clamp(value, 0, 8)]));
            return;
        default:
            break;
    }
    const CZSetting<uint32_t> count = FindCount(*this, id);
    if (!count.value) {
        CZCompositeObject::SetParamLong(id, qualifier, value);
        return;
    }

    // Codes are taken as they are or not at all, numbers are brought into their range.
    uint32_t stored = uint32_t(std::max(value, 0));
    const bool isCode = id == kZParamWorldAntiAliasing || id == kZParamWorldToneMapper;
    if (isCode && (value < int(count.low) || value > int(count.high))) return;
    if (id == kZParamWorldSamples) stored = uint32_t(ZRTQuantizeSampleCount(int(stored)));
    Store(count, std::clamp(stored, count.low, count.high));
}

float CZWorld::GetParamFloat(int id, int qualifier) {
    switch (id) {
        case kZParamWorldFrameRate:
            return GetFramework() ? GetFramework()->GetFrameRate() : 0;
        case kZParamWorldCameraFactor:
            return GetFramework() ? GetFramework()->GetActiveCameraFactor() : 0;
        case kZParamWorldLengthTolerance:
            return m_lengthTolerance;
        case kZParamWorldTextureScale:
            return m_textureScale;
        case kZParamWorldSceneRadius:
            return m_sceneRadius;
        case kZParamWorldMergeTolerance:
            return m_mergeTolerance;
        default:
            break;
    }
    const CZSetting<float> setting = FindFloat(*this, id);
    return setting.value ? *setting.value : CZCompositeObject::GetParamFloat(id, qualifier);
}

void CZWorld::SetParamFloat(int id, int qualifier, float value) {
    switch (id) {
        case kZParamWorldFrameRate:
        case kZParamWorldCameraFactor:
            return;
        case kZParamWorldLengthTolerance:
            m_lengthTolerance = ZLimit(value, kZMinLengthTolerance, FLT_MAX);
            return;
        case kZParamWorldTextureScale:
            m_textureScale = value;
            return;
        case kZParamWorldSceneRadius:
            m_sceneRadius = value;
            return;
        case kZParamWorldMergeTolerance:
            m_mergeTolerance = ZLimit(value, -0.01f, 1);
            return;
        default:
            break;
    }
    const CZSetting<float> setting = FindFloat(*this, id);
    if (!setting.value) {
        CZCompositeObject::SetParamFloat(id, qualifier, value);
        return;
    }
    const float old = *setting.value, stored = ZLimit(value, setting.low, setting.high);
    Store(setting, stored);

    // Light that goes out, or comes on, is the framework's business too.
    const bool isSource = id == kZParamWorldSunIntensity || id == kZParamWorldSkyIntensity;
    if (isSource && m_environmentSettings.m_enabled && (old == 0) != (stored == 0)) ApplyEmitterLighting();
}

void CZWorld::GetParamColor(int id, int qualifier, CZColor* value) {
    const CZSetting<CZColor> setting = FindColor(*this, id);
    if (setting.value)
        *value = *setting.value;
    else
        CZCompositeObject::GetParamColor(id, qualifier, value);
}

void CZWorld::SetParamColor(int id, int qualifier, const CZColor& value) {
    const CZSetting<CZColor> setting = FindColor(*this, id);
    if (!setting.value)
        CZCompositeObject::SetParamColor(id, qualifier, value);
    else if (!setting.value->Equals(value)) {
        *setting.value = value;
        ++*setting.changeCount;
    }
}

void CZWorld::ApplyEmitterLighting() {
    if (!GetFramework()) return;
    const CZRTEnvironmentSettings& environment = m_environmentSettings;
    GetFramework()->SetEmitterTracking(environment.m_enabled && environment.m_sunIntensity != 0,
                                       environment.m_enabled && environment.m_skyIntensity != 0);
}
