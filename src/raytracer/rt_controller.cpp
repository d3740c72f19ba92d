#include "raytracer/rt_controller.h"

#include "core/status.h"
#include "raytracer/scene_source.h"
#include "scene/camera.h"
#include "scene/world.h"

void CZRTController::Bind(IZRTSceneSource* scene) {
    m_scene = scene;
    m_state = kZRTStateRestartPending;
    m_qualityMode = 0;
    m_layerRequest = 0;
    m_premultBaseAlpha = true;
    m_width = m_height = 0;
}

void CZRTController::Unbind() {
    m_camera = nullptr;
    m_scene = nullptr;
}

void CZRTController::SetViewProperties(int width, int height, CZCamera* camera) {
    SetCamera(camera);
    SetImageSize(width, height);
}

void CZRTController::SetImageSize(int width, int height) {
    if (!m_camera || (width == m_width && height == m_height)) return;
    InvalidateRender(true);
    m_width = width;
    m_height = height;
}

void CZRTController::SetCamera(CZCamera* camera) {
    if (camera == m_camera) return;
    InvalidateRender(true);
    m_camera = camera;
    if (camera) camera->SetRayTracingProgress(0);
}

bool CZRTController::SyncWithScene(bool* imageDiscarded) {
    *imageDiscarded = false;
    return false;
}

bool CZRTController::CollectMovedObjects(CZObjectPtrFArray* objects) const {
    objects->RemoveAll();
    return false;
}

// ---- Rendering

int CZRTController::StartRender(unsigned budget, const uint8_t* background) {
    return m_state >= kZRTStatePrepare ? kZBusy : kZFailed;
}

int CZRTController::ContinueRender(unsigned budget) {
    return m_state == kZRTStateFinished ? kZDone : kZFailed;
}

void CZRTController::RequestRestart() {
    StopRender();
    m_state = kZRTStateRestartPending;
    if (m_camera) m_camera->SetRayTracingProgress(0);
}

void CZRTController::InvalidateRender(bool clearCompletion) {
    if (m_state >= kZRTStatePrepare) StopRender();
    if (m_state == kZRTStateFinished) RequestRestart();
}

void CZRTController::StopRender() {
    if (m_state < kZRTStatePrepare) return;
    m_state = kZRTStateStopped;
    if (m_camera) m_camera->SetRayTracingProgress(0);
}

void CZRTController::ForceEarlyComplete() {}

int CZRTController::ComputeAndLockToneMapper(unsigned budget) {
    RequestRestart();
    return StartRender(budget, nullptr);
}

int CZRTController::ContinueComputeAndLockToneMapper(unsigned budget) {
    return ContinueRender(budget);
}

int CZRTController::GetLayerImage(CZImageBuffer* image, int layer) const {
    return kZFailed;
}

// ---- Settings

CZWorld* CZRTController::GetWorld() const {
    return m_scene ? m_scene->GetCurrentWorld() : nullptr;
}

void CZRTController::SetQualityMode(bool redoSamples, int quality) {
    m_qualityMode = quality > 0;
}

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
