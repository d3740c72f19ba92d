/*
 * Drives a render as a state machine that can be spread over many short calls. After Bind and
 * SetViewProperties, a render must be pending before StartRender accepts it, and ContinueRender is
 * then called for as long as kZMoreWork comes back. RunStep sets the deadline and RunPasses runs
 * the passes from the current state on, each of which calls AdvanceState when it is complete.
 * m_stale carries over from one render to the next what has to be computed again. Workers share
 * the scene copy, the film and the queue, but each has its own context and buffers.
 */
#include "raytracer/rt_controller.h"

#include <algorithm>
#include <climits>
#include <cmath>
#include <cstring>

#include "core/engine_string.h"
#include "core/status.h"
#include "raytracer/scene_source.h"
#include "scene/camera.h"
#include "scene/full_ks.h"
#include "scene/world.h"

CZRTController::CZRTController() = default;

CZRTController::~CZRTController() {
    Unbind();
}

void CZRTController::Bind(IZRTSceneSource* scene) {
    m_scene = scene;
    m_copy.Bind(scene);
    // There is at least one thread record even if the source reports no threads. PassPrepare
    // limits the number of workers to these records.
    m_threads =
        std::make_unique<CZRTThreadData>(std::max(scene->GetHardwareThreads(), 1), scene->GetAlignment());

    CZWorld* world = GetWorld();
    m_worldSettings = CZRTSettings();
    ZReadRTSettings(world, &m_worldSettings);
    m_settings = m_worldSettings;
    m_lightCache.SetBrightness(m_settings.lightBrightness);
    m_film.toneMapper.ReadSettings(world, m_settings.legacyMode);
    m_film.toneMapper.Clear();
    m_sunSky.ReadFromWorld(world);
}

// Does nothing without a scene, so the destructor can follow an explicit call. The render is
// stopped while the camera is still attached, because StopRender resets its progress, and m_scene
// is cleared last.
void CZRTController::Unbind() {
    if (!m_scene) return;
    StopRender();
    m_camera.Detach();
    m_copy.Release();
    m_lightCache.Release();
    m_film.DeleteLayers();
    m_image.Clear();
    m_width = m_height = 0;
    m_tiles.Clear();
    m_stale.MarkEverything();
    m_sampleTable.clear();
    m_threads.reset();
    m_stats = {};
    m_traversalStats = {};
    m_meshTreeStats = {};
    m_scene = nullptr;
}

CZWorld* CZRTController::GetWorld() const {
    return m_scene ? m_scene->GetCurrentWorld() : nullptr;
}

CZCamera* CZRTController::GetCamera() const {
    return static_cast<CZCamera*>(m_camera.GetEntity());
}

void CZRTController::SetViewProperties(int width, int height, CZCamera* camera) {
    SetCamera(camera);
    SetImageSize(width, height);
}

// ---- Rendering

int CZRTController::StartRender(unsigned budget, const uint8_t* background) {
    // The stopped, pending and finished states lie below kZRTStatePrepare, so this means that a
    // render is under way. Of those three, only the pending state may start.
    if (m_state >= kZRTStatePrepare) return kZBusy;
    if (!m_scene || m_scene->IsShuttingDown() || m_state != kZRTStateRestartPending || !GetCamera() ||
        !GetCamera()->GetKS() || !m_image.GetPixels())
        return kZFailed;

    // Streams may contain non-finite positions, and rays from there would hit everything.
    const CZVector3& eye = GetCamera()->GetKS()->GetPosition();
    // A NaN or infinity in one component carries over into the sum, so one test covers all three.
    if (!std::isfinite(eye.x + eye.y + eye.z)) return kZFailed;

    // Three bytes per pixel. The cast comes first so that the product isn't computed as int.
    const size_t size = size_t(m_width) * m_height * 3;
    // The caller may pass the image's own pixels as the background. They are then left alone,
    // since memcpy must not be given overlapping memory.
    if (!background)
        std::memset(m_image.GetPixels(), 0, size);
    else if (background != m_image.GetPixels())
        std::memcpy(m_image.GetPixels(), background, size);
    // A given picture already shows the unchanged tiles, so only the others are drawn. Before the first
    // finished picture, all are.
    if (!background || !m_stale.HasPicture()) m_tiles.MarkAll(kZTileShow);

    m_startTime.SetNow();
    EstimateWork();
    AdvanceState();
    return RunStep(budget);
}

int CZRTController::ContinueRender(unsigned budget) {
    if (m_state == kZRTStateFinished) return kZDone;
    return m_state < kZRTStatePrepare ? int(kZFailed) : RunStep(budget);
}

void CZRTController::RequestRestart() {
    StopRender();
    m_state = kZRTStateRestartPending;
    m_toneMapperOnly = false;
    if (CZCamera* camera = GetCamera()) camera->SetRayTracingProgress(0);
}

// A running render ends up stopped, and StartRender refuses it until a restart is requested. A
// finished one becomes pending at once, and other states stay as they are.
void CZRTController::InvalidateRender() {
    if (m_state >= kZRTStatePrepare)
        StopRender();
    else if (m_state == kZRTStateFinished)
        RequestRestart();
}

void CZRTController::StopRender() {
    if (m_state < kZRTStatePrepare) return;
    m_stats.elapsedTime = m_startTime.GetAgeMs();
    m_state = kZRTStateStopped;
    if (CZCamera* camera = GetCamera()) camera->SetRayTracingProgress(0);
}

// Ends the extra rounds but not the render: the passes before them and PassFinish still run. In
// the multi-pass state, the tiles still waiting in the queue are dropped too.
void CZRTController::ForceEarlyComplete() {
    if (!m_settings.multiPass || m_state < kZRTStatePrepare || m_state > kZRTStateMultiPass) return;
    m_stopRounds = true;
    if (m_state == kZRTStateMultiPass) m_queue.Clear();
}

int CZRTController::ComputeAndLockToneMapper(unsigned budget) {
    RequestRestart();
    // Must follow RequestRestart, which clears this flag. With it set, AdvanceState goes from the
    // tone map pass straight to the finish.
    m_toneMapperOnly = true;
    const int status = StartRender(budget, nullptr);
    FinishToneMapperStep(status);
    return status;
}

int CZRTController::ContinueComputeAndLockToneMapper(unsigned budget) {
    const int status = ContinueRender(budget);
    FinishToneMapperStep(status);
    return status;
}

void CZRTController::FinishToneMapperStep(int status) {
    // Between steps the flag has to survive, since a later AdvanceState reads it. Any other status
    // clears it, but only success locks the tone mapper.
    if (status == kZMoreWork) return;
    if (!ZFailed(status)) m_film.toneMapper.SetLocked(true);
    m_toneMapperOnly = false;
}

// ---- Steps

int CZRTController::RunStep(unsigned budget) {
    const CZTimeStamp start = CZTimeStamp::Now();
    m_deadline = start;
    // AddMs takes an int, so larger budgets are capped. 4294967295 becomes 2147483647 instead of
    // turning negative.
    m_deadline.AddMs(int(std::min(budget, unsigned(INT_MAX))));
    // Without a budget, every deadline check reports that time is up, so the step ends after the
    // first pass that checks.
    m_hasTime = budget > 0;
    m_timedOut = false;

    // After an exception, close the meshes and abandon the render.
    try {
        RunPasses();
    } catch (...) {
        m_copy.CloseMeshes();
        ForgetScene();
        throw;
    }
    m_copy.CloseMeshes();

    m_stats.totalTime += start.GetAgeMs();
    m_stats.elapsedTime = m_startTime.GetAgeMs();
    // The passes stop the render when the camera is gone, so this must come before the camera is
    // used below.
    if (m_state == kZRTStateStopped) return kZFailed;
    GetCamera()->SetRayTracingProgress(GetProgress());
    return m_state == kZRTStateFinished ? kZDone : kZMoreWork;
}

// Abandons the render, and has the next one copy the whole scene again.
void CZRTController::ForgetScene() {
    StopRender();
    m_stale.MarkEverything();
}

// Each finished pass advances the state, so one call can fall through several of these conditions.
// A pass that runs out of time leaves its state or sets m_timedOut, and the next call enters here
// again. The scene is checked in every call because it may change between steps.
void CZRTController::RunPasses() {
    if (!GetCamera() || !GetCamera()->GetKS()) return ForgetScene();
    if (m_state == kZRTStatePrepare) PassPrepare();
    if (!m_copy.IsIntact()) return ForgetScene();
    if (m_state == kZRTStateLayers) PassLayers();
    // While images are loading, the state is still kZRTStateLayers and nothing below may run.
    if (m_state <= kZRTStateLayers) return;

    // Workers only read meshes and matrices, so bring both up to date first.
    m_copy.OpenMeshes();
    m_copy.UpdateMatrices();
    if (m_state == kZRTStateKdTrees) PassKdTrees();
    if (!m_copy.AreTreesCurrent()) return ForgetScene();
    // No pass that leads here has checked the deadline, so m_timedOut is still false.
    if (m_state == kZRTStateLights) PassLights();
    if (!m_timedOut && m_state == kZRTStateLightTracing) PassLightTracing();
    if (!m_timedOut && m_state == kZRTStateToneMapData) PassToneMapData();
    if (!m_timedOut && m_state == kZRTStateMainSamples) PassMainSamples();
    if (!m_timedOut && m_state == kZRTStateSelectAA) PassSelectAA();
    if (!m_timedOut && m_state == kZRTStateAASamples) PassAASamples();
    if (!m_timedOut && m_state == kZRTStateMultiPass) PassMultiPass();
    // Not held back by the deadline, so the step that completes the last samples also finishes the
    // picture.
    if (m_state == kZRTStateFinish) PassFinish();
}

// The states are consecutive numbers. To skip passes, a case sets the state just before the target
// and lets the increment at the end do the rest: kZRTStateMultiPass leads to kZRTStateFinish.
void CZRTController::AdvanceState() {
    m_subState = 0;
    switch (m_state) {
        case kZRTStateStopped:
        case kZRTStateFinished:
            return;
        case kZRTStateRestartPending:
            m_state = kZRTStatePrepare;
            return;
        case kZRTStateFinish:
            m_state = kZRTStateFinished;
            return;
        case kZRTStateLightTracing:
            m_qualityMode = 0;
            break;
        case kZRTStateToneMapData:
            if (m_toneMapperOnly) m_state = kZRTStateMultiPass;
            break;
        case kZRTStateAASamples:
            if (!m_settings.multiPass) m_state = kZRTStateMultiPass;
            break;
    }
    m_state++;
}

void CZRTController::CheckDeadline() {
    m_timedOut = !m_hasTime || CZTimeStamp::Now() > m_deadline;
}

// ---- Progress

void CZRTController::EstimateWork() {
    // The steps are weights for the progress display. For 1000 tiles with tiles to trace in both
    // passes, adaptive anti-aliasing and no extra rounds, the total is 60 * 1000 + 1000 + 105 *
    // 1000 + 1 = 166001.
    m_stats = {};
    m_traversalStats = {};
    const int64_t tiles = m_tiles.GetCount();
    m_mainSteps = m_tiles.HasFlags(kZTileTrace) ? 60 : 20;
    m_stats.stepsTotal = m_mainSteps * tiles;
    if (m_settings.multiPass) m_stats.stepsTotal += kRoundSteps * tiles * m_settings.multiPassCount;
    m_aaSteps = 0;
    if (m_settings.antiAliasing != kZRTAntiAliasingNone && m_settings.samplesPerPixel > 1) {
        if (m_settings.antiAliasing == kZRTAntiAliasingAdaptive) m_stats.stepsTotal += tiles;
        m_aaSteps = m_tiles.HasFlags(kZTileTraceAA) ? 105 : 35;
        m_stats.stepsTotal += m_aaSteps * tiles;
    }
    m_stats.stepsTotal++;
}

float CZRTController::GetProgress() const {
    if (m_state == kZRTStateFinished) return 1;
    if (m_stats.stepsTotal == 0) return 0;
    // The estimate can be reached before the render ends, so 1 is reserved for the finished state.
    return std::min(float(m_stats.stepsDone) / float(m_stats.stepsTotal), 0.999f);
}

// ---- Workers

void CZRTController::BindWorker(CZRTWorker* worker) {
    // Contexts hold a plain pointer into the sample table, which moves when the table grows, so
    // they are bound again before each run.
    worker->context.Bind(m_settings, m_counts, int(m_copy.GetLights().size()), m_sampleTable.data(),
                         int(m_sampleTable.size()));
}

// The function runs on several threads at once. It may write freely to its own worker, but has to
// divide other work, for instance through m_queue.
void CZRTController::RunWorkers(const std::function<void(CZRTWorker*)>& run) {
    ZRunRTWorkers(m_workerCount, [&](int index) {
        CZRTWorker* worker = &m_threads->GetWorker(index);
        BindWorker(worker);
        run(worker);
    });
}

void CZRTController::ResetWorkerStats() {
    for (int i = 0; i < m_threads->GetCount(); i++) {
        m_threads->GetWorker(i).context.stats = {};
        m_threads->GetWorker(i).traversal.stats = {};
    }
}

void CZRTController::MergeWorkerStats() {
    // The workers' numbers aren't cleared here, so ResetWorkerStats has to run before they gather
    // the next ones, or the old ones would be merged twice.
    for (int i = 0; i < m_threads->GetCount(); i++) {
        m_stats.Merge(m_threads->GetWorker(i).context.stats);
        m_traversalStats.Merge(m_threads->GetWorker(i).traversal.stats);
    }
}

// ---- Statistics

size_t CZRTController::GetKdTreeBytes() const {
    return size_t(GetSceneTreeStats().memoryUsed + m_meshTreeStats.memoryUsed);
}

void CZRTController::AppendToneMapStatus(CZString* text) const {
    CZString status;
    m_film.toneMapper.GetStatusText(&status, 0);
    text->AppendString(status);
}
