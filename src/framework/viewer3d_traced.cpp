// The progressive ray-traced display of a 3D viewer.
//
// Until the ray tracer has a picture to show, the viewer shows what OpenGL draws of the same view. Over the
// traced picture OpenGL draws what the ray tracer leaves to it, and what the user is moving.
#include "behavior/event_dispatcher.h"
#include "core/rect.h"
#include "core/status.h"
#include "framework/framework.h"
#include "framework/framework_mgr.h"
#include "framework/traced_surroundings.h"
#include "framework/viewer3d.h"
#include "framework/viewer_set.h"
#include "image/image_buffer.h"
#include "raytracer/object_marks.h"
#include "raytracer/rt_controller.h"
#include "scene/camera.h"
#include "scene/world.h"

namespace {

constexpr unsigned kShortestStep = 50;  // milliseconds that a world can ask for

// Draws without the smoothing that the camera asks for.
class PlainEdges {
public:
    explicit PlainEdges(CZCamera* camera) : m_camera(camera), m_mode(camera->GetAntialiasingMode()) {
        camera->SetAntialiasingMode(kZCameraSmoothEdges);
    }
    PlainEdges(const PlainEdges&) = delete;
    ~PlainEdges() { m_camera->SetAntialiasingMode(m_mode); }

private:
    CZCamera* m_camera;
    int m_mode;
};

// Modes of the world in which nothing is drawn beside the traced picture.
bool ShowsNothing(int worldViewMode) {
    return worldViewMode == kZViewRayTraced || worldViewMode == kZViewNothing;
}

}  // namespace

// ---- Driving the ray tracer

void CZViewer3D::StepRayTracing(CZCameraOptions* options) {
    // Other scenes on the page stand still during a step.
    const unsigned budget = CZFrameworkMgr::Get()->GetFrameworkCount() > 1 ? kShortestStep : 0;
    if (RTSync(!IsOffscreen()) == kZMoreWork) RTStep(options, !IsOffscreen(), budget);
}

int CZViewer3D::RTSync(bool checkInput) {
    CZRTController* controller = m_port ? m_viewerSet->GetOrCreateRTController(this) : nullptr;
    if (!controller) return kZFailed;
    CZRect surface;
    m_port->GetPortRect(&surface);
    controller->SetViewProperties(surface.width, surface.height, m_camera);
    bool cameraMoved = false;
    if (checkInput && m_framework->GetEventDispatcher()->HasManipulatedStateChanged(&cameraMoved))
        return kZBusy;

    // What OpenGL has drawn goes with the traced picture, unless it would draw nothing in its place.
    bool isDiscarded = false;
    if (controller->SyncWithScene(&isDiscarded) && isDiscarded &&
        !(IsRayTracing() && ShowsNothing(GetWorldViewMode())))
        m_overlayImage.pixels.clear();
    return controller->GetState() == kZRTStateFinished ? kZDone : kZMoreWork;
}

int CZViewer3D::RTStep(CZCameraOptions* options, bool drawOverlay, unsigned budget) {
    CZRTController* controller = m_viewerSet->GetRTController(this);
    if (!controller) return kZFailed;
    if (controller->GetState() == kZRTStateFinished) return kZDone;
    CZWorld* world = GetCurrentWorld();
    if (budget == 0 && world) budget = world->GetRenderSettings().m_stepTime;

    // A render starts on the picture that OpenGL has drawn, or on its own last one.
    if (controller->GetState() < kZRTStatePrepare) {
        if (drawOverlay && m_overlayImage.pixels.empty()) DrawRTOverlayFrame(options, false);
        const uint8_t* background = nullptr;
        if (drawOverlay && controller->KeepsSamples())
            background = controller->GetImage()->GetPixels();
        else if (drawOverlay && !m_overlayImage.pixels.empty())
            background = m_overlayImage.pixels.data();
        controller->RequestRestart();
        return controller->StartRender(budget, background);
    }
    if (controller->GetProgress() >= 1) return kZDone;
    return controller->ContinueRender(budget);
}

void CZViewer3D::PrepareRayTracingMode() {
    if (!IsReadyToDraw() || !m_port || !m_camera->IsInWorld() || IsRayTracing()) return;
    DrawRTOverlayFrame(PrepareOptions(m_framework->HasTimeline(), m_framework->IsTimelineMode(), 0), true);
}

// ---- Showing its picture

void CZViewer3D::PaintRayTraced(CZCameraOptions* options, bool present) {
    CZRTController* controller = m_viewerSet ? m_viewerSet->GetRTController(this) : nullptr;
    CZWorld* world = GetCurrentWorld();
    if (!IsReadyToDraw() || !m_port || !controller || !world) return;
    const CZRTRenderSettings& settings = world->GetRenderSettings();
    CZEventDispatcher* dispatcher = m_framework->GetEventDispatcher();
    const uint64_t stamp = present ? GetPictureStamp() : 0;
    bool cameraMoved = false;
    bool isInteracting = dispatcher->HasManipulatedStateChanged(&cameraMoved);

    // Show the traced picture, else the kept one, else what OpenGL draws now, as always in the first frame
    // after another view mode.
    bool isFresh = present && m_lastDrawnViewMode != kZViewRayTraced;
    const CZImageBuffer* image = controller->GetImage();
    bool showsTraced = image && image->GetPixels() && !isFresh && !cameraMoved &&
                       (settings.m_showUnfinished || controller->IsImageValid());
    bool showsKept = !m_overlayImage.pixels.empty() && !isFresh && !isInteracting &&
                     !settings.m_showUnfinished && controller->GetState() >= kZRTStatePrepare &&
                     dispatcher->GetManipulatorState() == m_overlayCaptureState;
    if (showsTraced || showsKept) {
        if (ZFailed(m_port->MakeCurrent())) return;
        const bool isSettled =
            controller->GetState() == kZRTStateFinished || controller->GetState() > kZRTStateMainSamples;
        ClearFrame(false);
        showsTraced
            ? ZShowPicture(m_port, image->GetWidth(), image->GetHeight(), image->GetPixels(), kZPixelRGB)
            : ZShowPicture(m_port, m_overlayImage);
        DrawOverRTImage(options, isInteracting,
                        showsTraced && (isInteracting ? !settings.m_showUnfinished : isSettled));
        m_port->EndFrame(false);
    } else if (!DrawRTOverlayFrame(options, true)) {
        if (present) m_lastDrawnViewMode = kZViewRayTraced;
        return;
    }

    if (!present) return;
    const bool isTracing = controller->GetState() >= kZRTStatePrepare && controller->GetProgress() < 1;
    if (!isInteracting && settings.m_showProgressBar && isTracing)
        ZDrawRTProgressBar(m_port, controller->GetProgress());
    m_port->SwapBuffers();
    m_lastDrawnViewMode = kZViewRayTraced;
    // Only a finished picture spares the next frames.
    const bool isFinished = showsTraced && !isInteracting && controller->GetState() == kZRTStateFinished;
    m_frameStamp = isFinished ? stamp : 0;
}

// Draws and keeps what OpenGL shows of the traced objects; withOthers, also what is left to it.
bool CZViewer3D::DrawRTOverlayFrame(CZCameraOptions* options, bool withOthers) {
    CZWorld* world = GetCurrentWorld();
    if (!m_port || !world || ZFailed(m_port->MakeCurrent())) return false;
    const int viewMode = m_camera->GetViewMode();
    if (viewMode == kZViewRayTraced && ShowsNothing(options->worldViewMode)) return false;

    if (withOthers) ZMarkObjectsForRayTracing(world, m_viewerSet->GetDefaultMaterial());
    CZTracedSurroundings surroundings;
    surroundings.AddTraced(*world);
    if (withOthers) surroundings.AddOthers(*options, *world);
    if (surroundings.IsEmpty() && !withOthers)
        return true;  // a frame to be shown has its background at least

    // Draw them in the world's mode for such views.
    if (viewMode == kZViewRayTraced) m_camera->SetViewMode(options->worldViewMode);
    PlainEdges plainEdges(m_camera);
    DrawFrame(options, withOthers && DrawsTextsOverRTImage(*options), false, [&] {
        CZObjectPasses passes(*m_viewerSet, *options, m_port, &m_objectLists);
        surroundings.DrawFirst(*options, m_port, &passes);
        CaptureOverlayImage();
        surroundings.DrawOthers(*options, m_port, &passes, withOthers ? GetHeldProcessor() : nullptr);
    });
    m_camera->SetViewMode(viewMode);
    return true;
}

void CZViewer3D::DrawOverRTImage(CZCameraOptions* options, bool isInteracting, bool capture) {
    const CZWorld* world = GetCurrentWorld();
    CZProcessor* held = GetHeldProcessor();
    const bool drawsTexts = DrawsTextsOverRTImage(*options);
    CZTracedSurroundings surroundings;
    if (isInteracting) m_viewerSet->GetRTController(this)->CollectMovedObjects(&surroundings.GetFirst());
    surroundings.AddOthers(*options, *world);
    if (surroundings.IsEmpty() && !held && !drawsTexts) {
        if (capture) CaptureOverlayImage();
        return;
    }

    PlainEdges plainEdges(m_camera);
    const bool lit = surroundings.WantsLights() && ZViewModeUsesLights(*options);
    ApplyCamera();
    BeginLights(options, lit);
    m_port->SetSmoothShading(lit);
    ZDrawDepthOnly(*options, m_port, *world);
    m_port->DisableDepthWrite();
    CZObjectPasses passes(*m_viewerSet, *options, m_port, &m_objectLists);
    surroundings.DrawFirst(*options, m_port, &passes);
    if (capture) CaptureOverlayImage();
    surroundings.DrawOthers(*options, m_port, &passes, held);
    m_port->EnableDepthWrite();
    EndLights(lit);
    m_port->SetSmoothShading(true);
    if (drawsTexts) DrawOverlay(options);
    EndScene();
}

bool CZViewer3D::DrawsTextsOverRTImage(const CZCameraOptions& options) const {
    return options.HasDisplayFlag(kZDisplayStatistics) || GetRubberBand(options);
}

void CZViewer3D::CaptureOverlayImage() {
    ZReadPicture(m_port, kZPixelRGB, &m_overlayImage);
    m_overlayCaptureState = m_framework->GetEventDispatcher()->GetManipulatorState();
}
