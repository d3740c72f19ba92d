#include "framework/traced_view.h"

#include <utility>

#include "behavior/event_dispatcher.h"
#include "core/rect.h"
#include "core/status.h"
#include "framework/framework.h"
#include "framework/framework_mgr.h"
#include "framework/kept_pictures.h"
#include "framework/object_passes.h"
#include "framework/processor_graph.h"
#include "framework/traced_surroundings.h"
#include "framework/update_scheduler.h"
#include "framework/view_overlay.h"
#include "image/image_buffer.h"
#include "raytracer/object_marks.h"
#include "raytracer/rt_controller.h"
#include "scene/camera.h"
#include "scene/world.h"

namespace {

// Times for rendering, in milliseconds.
constexpr unsigned kShortestStep = 50;  // the shortest that a world can ask for
constexpr unsigned kLongestExport = 3600000;

// World modes in which nothing is drawn besides the traced picture.
bool ShowsNothing(int worldViewMode) {
    return worldViewMode == kZViewRayTraced || worldViewMode == kZViewNothing;
}

// Whether the traced picture is whole, so that it can become the next stand-in.
bool IsWhole(int state) {
    return state == kZRTStateFinished || state > kZRTStateMainSamples;
}

}  // namespace

CZTracedView::CZTracedView(CZFramework* framework, CZRTController* tracer, IZGraphPort3D* port,
                           CZCameraOptions* options, CZStandInPicture* standIn, FrameDrawer drawFrame)
    : m_world(framework->GetCurrentWorld()),
      m_tracer(tracer),
      m_port(port),
      m_options(options),
      m_standIn(standIn),
      m_drawFrame(std::move(drawFrame)),
      m_pending(framework->GetUpdateScheduler()->GetGraph()->GetPendingProcessor()),
      m_isMoving(framework->GetEventDispatcher()->HasManipulatedStateChanged(&m_cameraMoved)),
      m_manipulatorState(framework->GetEventDispatcher()->GetManipulatorState()) {}

// ---- Driving the ray tracer

bool CZTracedView::IsFinished() {
    return !m_isMoving && Sync() == kZDone;
}

void CZTracedView::Step() {
    if (m_isMoving || Sync() != kZMoreWork) return;
    // Other scenes on the page stand still during a step, so keep it short for them.
    const bool isAlone = CZFrameworkMgr::Get()->GetFrameworkCount() == 1;
    Render(isAlone && m_world ? m_world->GetRenderSettings().m_stepTime : kShortestStep, true);
}

int CZTracedView::Finish(bool inSight) {
    // Trace everything where it is now, even objects that the user is moving.
    m_isMoving = m_cameraMoved = false;
    const int status = Sync();
    return status == kZMoreWork ? Render(kLongestExport, inSight) : status;
}

int CZTracedView::Sync() {
    if (!m_tracer) return kZFailed;
    CZRect surface;
    m_port->GetPortRect(&surface);
    m_tracer->SetViewProperties(surface.width, surface.height, m_options->camera);

    // The stand-in is outdated if the traced picture is discarded, or if the scene changes before that
    // picture is whole. It stays if OpenGL would draw no new one.
    const int state = m_tracer->GetState();
    const bool isGrowing = state >= kZRTStatePrepare && !IsWhole(state);
    bool isDiscarded = false;
    if (m_tracer->SyncWithScene(&isDiscarded) && (isDiscarded || (isGrowing && !m_tracer->KeepsSamples())) &&
        !ShowsNothing(m_options->worldViewMode))
        m_standIn->pixels.clear();
    return m_tracer->GetState() == kZRTStateFinished ? kZDone : kZMoreWork;
}

int CZTracedView::Render(unsigned budget, bool inSight) {
    if (m_tracer->GetState() >= kZRTStatePrepare) return m_tracer->ContinueRender(budget);

    // A picture that is shown while it grows starts from the last one, or from the stand-in.
    const uint8_t* background = nullptr;
    if (inSight && m_tracer->KeepsSamples()) {
        background = m_tracer->GetImage()->GetPixels();
    } else if (inSight && (!m_standIn->pixels.empty() || DrawStandIn())) {
        background = m_standIn->pixels.data();
    }
    m_tracer->RequestRestart();
    return m_tracer->StartRender(budget, background);
}

// ---- Showing its picture

int CZTracedView::Paint(bool isFirst) {
    const int status = Draw(isFirst);
    if (ZFailed(status)) return status;
    const bool isTracing = m_tracer->GetState() >= kZRTStatePrepare;
    if (isTracing && !m_isMoving && m_world->GetRenderSettings().m_showProgressBar)
        ZDrawRTProgressBar(m_port, m_tracer->GetProgress());
    m_port->SwapBuffers();
    return status;
}

int CZTracedView::Draw(bool isFirst) {
    if (!m_tracer || !m_world) return kZFailed;
    const bool showsUnfinished = m_world->GetRenderSettings().m_showUnfinished;
    const int state = m_tracer->GetState();

    // Show the traced picture, unless it is outdated or the camera has moved.
    const CZImageBuffer* image = m_tracer->GetImage();
    if (image && !isFirst && !m_cameraMoved && (showsUnfinished || m_tracer->IsImageValid())) {
        DrawOver(image->GetWidth(), image->GetHeight(), image->GetPixels(),
                 m_isMoving ? !showsUnfinished : IsWhole(state));
        return state == kZRTStateFinished && !m_isMoving ? kZDone : kZMoreWork;
    }

    // Otherwise show the stand-in of the last frames, or draw a new one with OpenGL.
    if (!m_standIn->pixels.empty() && !isFirst && !m_isMoving && !showsUnfinished &&
        state >= kZRTStatePrepare && m_standIn->manipulatorState == m_manipulatorState) {
        DrawOver(m_standIn->width, m_standIn->height, m_standIn->pixels.data(), false);
        return kZMoreWork;
    }
    return DrawStandIn() ? kZMoreWork : kZFailed;
}

bool CZTracedView::DrawStandIn() {
    CZCamera* camera = m_options->camera;
    const int viewMode = camera->GetViewMode();
    if (!m_world || ZFailed(m_port->MakeCurrent())) return false;
    if (viewMode == kZViewRayTraced && ShowsNothing(m_options->worldViewMode)) return false;

    ZMarkObjectsForRayTracing(m_world, m_options->defaultMaterial);
    CZTracedSurroundings surroundings;
    surroundings.AddTraced(*m_world);
    surroundings.AddOthers(*m_options, *m_world);
    // The world's view mode applies to stand-ins.
    if (viewMode == kZViewRayTraced) camera->SetViewMode(m_options->worldViewMode);
    m_drawFrame([&](CZObjectPasses* passes) {
        surroundings.DrawFirst(*m_options, m_port, passes);
        KeepStandIn();
        surroundings.DrawOthers(*m_options, m_port, passes, m_pending);
    });
    camera->SetViewMode(viewMode);
    return true;
}

// Draws a picture and everything that belongs over it. With keeps, the picture and the objects moved by the
// user are kept as a stand-in.
void CZTracedView::DrawOver(int width, int height, const uint8_t* pixels, bool keeps) {
    CZTracedSurroundings surroundings;
    if (m_isMoving) m_tracer->CollectMovedObjects(&surroundings.GetFirst());
    surroundings.AddOthers(*m_options, *m_world);
    m_drawFrame([&](CZObjectPasses* passes) {
        ZShowPicture(m_port, width, height, pixels, kZPixelRGB);
        if (!surroundings.IsEmpty() || m_pending) ZDrawDepthOnly(*m_options, m_port, *m_world);
        m_port->DisableDepthWrite();
        // The depths of moved objects are already there. Batched modes only show their outlines.
        if (!ZIsBatchedMode(ZGetDrawnViewMode(*m_options))) m_port->SetDepthFunc(kZDepthLessEqual);
        surroundings.DrawFirst(*m_options, m_port, passes);
        m_port->SetDepthFunc(kZDepthLess);
        if (keeps) KeepStandIn();
        surroundings.DrawOthers(*m_options, m_port, passes, m_pending);
        m_port->EnableDepthWrite();
    });
}

void CZTracedView::KeepStandIn() {
    ZReadPicture(m_port, kZPixelRGB, m_standIn);
    m_standIn->manipulatorState = m_manipulatorState;
}
