// The progressive ray-traced display of a 3D viewer.
//
// Until the ray tracer has a picture to show, the viewer shows what OpenGL draws of the same view. Over the
// traced picture OpenGL draws what the ray tracer leaves to it, and what the user is moving.
#include <algorithm>

#include "behavior/event_dispatcher.h"
#include "behavior/selection_sensor.h"
#include "core/status.h"
#include "entity/entity_address.h"
#include "framework/framework.h"
#include "framework/processor_graph.h"
#include "framework/update_scheduler.h"
#include "framework/viewer3d.h"
#include "framework/viewer_set.h"
#include "geometry/geometry.h"
#include "image/image_buffer.h"
#include "material/material.h"
#include "raytracer/object_marks.h"
#include "raytracer/rt_controller.h"
#include "scene/box_helpers.h"
#include "scene/camera.h"
#include "scene/draw_helpers.h"
#include "scene/full_ks.h"
#include "scene/image_object.h"
#include "scene/shape.h"
#include "scene/world.h"

namespace {

// The same limit as in the OpenGL passes, so both agree on which objects need blending.
constexpr float kBarelyTransparent = 0.01f;

// Draws without the smoothing that the camera asks for.
class PlainEdges {
public:
    // Keeps the camera's mode and puts it back at the end of the scope, on every way out. The
    // camera must live longer than this object.
    explicit PlainEdges(CZCamera* camera) : m_camera(camera), m_mode(camera->GetAntialiasingMode()) {
        camera->SetAntialiasingMode(kZCameraSmoothEdges);
    }
    PlainEdges(const PlainEdges&) = delete;
    ~PlainEdges() { m_camera->SetAntialiasingMode(m_mode); }

private:
    CZCamera* m_camera;
    int m_mode;
};

// Decides which list of the overlay an object joins. The material gives the most transparent spot,
// so one clear spot is enough: 0.01 already counts as transparent, 0.009 does not.
bool IsTransparent(CZObject* object, const CZMaterial* material) {
    if (object->IsImageObject()) return static_cast<CZImageObject*>(object)->IsTransparent();
    float transparency = object->GetEffectiveTransparency();
    return (material ? material->GetMaxTransparency(transparency) : transparency) >= kBarelyTransparent;
}

// Modes of the world in which nothing is drawn beside the traced picture.
bool ShowsNothing(int worldViewMode) {
    // A world that names ray tracing as the mode for drawing beside ray tracing would refer back
    // to itself, so it counts as nothing.
    return worldViewMode == kZViewRayTraced || worldViewMode == kZViewNothing;
}

}  // namespace

// What OpenGL draws around a traced picture.
struct CZViewer3D::RTOverlay {
    CZObjectPtrFArray first;        // stand-ins for what is traced, or objects that the user moves
    CZObjectPtrFArray transparent;  // left to OpenGL, from back to front
    CZObjectPtrFArray opaque;       // the others that are left to it
    bool feedback = false;          // of what the user holds
    // The statistics or the rubber band of a selection, which DrawOverlay draws after everything
    // else.
    bool texts = false;

    // Lets callers skip the whole OpenGL set-up when there is nothing to draw over the picture.
    bool IsEmpty() const {
        return !first.GetCount() && !transparent.GetCount() && !opaque.GetCount() && !feedback && !texts;
    }
};

// ---- Driving the ray tracer

int CZViewer3D::RTSync(bool checkInput) {
    if (!m_port) {
        m_stillImageStale = true;
        return kZFailed;
    }
    CZRTController* controller = m_viewerSet->GetRTController(this);
    if (!controller) {
        // Created on first use. There is no picture of it yet, so the still image is stale.
        controller = m_viewerSet->GetOrCreateRTController(this);
        m_stillImageStale = true;
        if (!controller) return kZFailed;
    }
    CZRect surface;
    m_port->GetPortRect(&surface);
    // Passed on at each call, even if the user's input stops the sync below, so the ray tracer
    // knows the current size and camera.
    controller->SetViewProperties(surface.width, surface.height, m_camera);
    bool cameraMoved = false;
    // While the user drags something, the scene would change again at once, so it is not synced
    // and the caller is told to wait.
    if (checkInput && m_framework->GetEventDispatcher()->HasManipulatedStateChanged(&cameraMoved)) {
        m_stillImageStale = true;
        return kZBusy;
    }

    bool isDiscarded = false;
    if (controller->SyncWithScene(&isDiscarded)) {
        CZWorld* world = GetCurrentWorld();
        int worldViewMode = world ? int(world->GetRenderSettings().m_viewMode) : 0;
        // When the samples are thrown away, the OpenGL picture of the old scene no longer fits
        // either. In a world that shows nothing beside the traced picture, DrawRTOverlayFrame
        // refuses to draw, so a stale flag could not be cleared and is not set.
        if (isDiscarded && !(m_camera->GetViewMode() == kZViewRayTraced && ShowsNothing(worldViewMode)))
            m_overlayImageStale = true;
        m_stillImageStale = true;
    }
    return controller->GetState() == kZRTStateFinished ? kZDone : kZMoreWork;
}

// Does one slice of work. A budget of 0 stands for the step time in the world's settings. The
// first slice starts the render, and later ones continue it.
int CZViewer3D::RTStep(CZCameraOptions* options, bool drawOverlay, unsigned budget) {
    CZRTController* controller = m_viewerSet->GetRTController(this);
    m_stillImageStale = true;
    if (!controller) return kZFailed;
    if (controller->GetState() == kZRTStateFinished) return kZDone;
    CZWorld* world = GetCurrentWorld();
    if (budget == 0 && world) budget = world->GetRenderSettings().m_stepTime;

    // A render starts on the picture that OpenGL has drawn, or on its own last one.
    if (controller->GetState() < kZRTStatePrepare) {
        if (drawOverlay && (m_overlayImageStale || m_overlayImage.pixels.empty()))
            DrawRTOverlayFrame(options, false, false);
        const uint8_t* background = nullptr;
        // A controller that keeps its samples goes on from its own last picture. Otherwise the
        // OpenGL picture is used if it is up to date, and if neither applies the render starts
        // without a background.
        if (drawOverlay && controller->KeepsSamples())
            background = controller->GetImage()->GetPixels();
        else if (drawOverlay && !m_overlayImageStale && !m_overlayImage.pixels.empty())
            background = m_overlayImage.pixels.data();
        // Comes before StartRender, so that the render begins anew.
        controller->RequestRestart();
        return controller->StartRender(budget, background);
    }
    // All samples can be taken before the state says finished, so the progress is checked as well.
    if (controller->GetProgress() >= 1) return kZDone;
    return controller->ContinueRender(budget);
}

// Draws one overlay frame ahead of the switch to ray tracing. It sets the marks and captures
// m_overlayImage, so a first step has something to start on. Nothing is done when ray tracing is
// already on.
void CZViewer3D::PrepareRayTracingMode() {
    if (!IsReadyToDraw() || !m_port || m_camera->GetWorldIndex() > kZMaxWorldId || IsRayTracing()) return;
    CZCameraOptions* options = PrepareOptions(m_framework->HasTimeline(), m_framework->IsTimelineMode(), 0);
    DrawRTOverlayFrame(options, true, true);
}

// ---- Showing its picture

void CZViewer3D::PaintRayTraced(CZCameraOptions* options, bool present) {
    CZRTController* controller = m_viewerSet ? m_viewerSet->GetRTController(this) : nullptr;
    CZWorld* world = GetCurrentWorld();
    if (!IsReadyToDraw() || !m_port || !controller || !world) return;
    const CZRTRenderSettings& settings = world->GetRenderSettings();
    CZEventDispatcher* dispatcher = m_framework->GetEventDispatcher();
    // Taken before drawing, so that it belongs to the state the drawing started from.
    const uint64_t stamp = present ? GetPictureStamp() : 0;
    // The first frame presented after another view mode goes to the OpenGL branch, which marks the
    // objects for the ray tracer.
    bool isFresh = present && m_lastDrawnViewMode != kZViewRayTraced;
    bool cameraMoved = false;
    bool isInteracting = dispatcher->HasManipulatedStateChanged(&cameraMoved);

    const CZImageBuffer* image = controller->GetImage();
    // A moved camera rules out the traced picture, since nothing in it would be in place. Moved
    // objects don't: they are drawn over it. An unfinished picture appears if the settings allow
    // it or the controller calls it valid.
    bool showsTraced = image && image->GetPixels() && !isFresh && !cameraMoved &&
                       (settings.m_showUnfinished || controller->IsImageValid());
    // Saves drawing the same OpenGL frame again while the ray tracer works out of sight. The
    // manipulator state must be the one at capture, or the kept picture may show something that
    // has moved since.
    bool showsKept = !m_overlayImage.pixels.empty() && !m_overlayImageStale && !isFresh && !isInteracting &&
                     !settings.m_showUnfinished && controller->GetState() >= kZRTStatePrepare &&
                     dispatcher->GetManipulatorState() == m_overlayCaptureState;
    if (showsTraced) {
        if (ZFailed(m_port->MakeCurrent())) return;
        bool isSettled =
            controller->GetState() == kZRTStateFinished || controller->GetState() > kZRTStateMainSamples;
        ClearFrame(false);
        DrawPictureOnly(image->GetWidth(), image->GetHeight(), image->GetPixels(), kZPixelRGB);
        // The last argument decides whether the result becomes the kept picture. While the user
        // moves something that happens if unfinished pictures are hidden, and otherwise once the
        // main samples are done.
        DrawOverRTImage(options, isInteracting, isInteracting ? !settings.m_showUnfinished : isSettled);
        m_port->EndFrame(false);
    } else if (showsKept) {
        if (ZFailed(m_port->MakeCurrent())) return;
        ClearFrame(false);
        DrawImageOnly(m_overlayImage);
        // Nothing is captured here: the picture shown is the kept one itself.
        DrawOverRTImage(options, false, false);
        m_port->EndFrame(false);
    } else if (!DrawRTOverlayFrame(options, true, true)) {
        // Noted even though nothing was drawn. In a world that shows nothing beside the traced
        // picture this branch fails each time, and without the note every frame would count as
        // fresh and the traced picture would never be reached.
        if (present) m_lastDrawnViewMode = kZViewRayTraced;
        return;
    }

    if (!present) return;
    // Drawn after the frame has ended, so the bar never gets into the kept picture.
    if (!isInteracting && settings.m_showProgressBar) DrawRTProgressBar();
    m_port->SwapBuffers();
    m_lastDrawnViewMode = kZViewRayTraced;
    const bool isFinished = showsTraced && !isInteracting && controller->GetState() == kZRTStateFinished;
    // Only a finished traced picture at rest gets a stamp. With 0 the frame doesn't pass for a
    // complete one.
    m_frameStamp = isFinished ? stamp : 0;
}

// Sorts what is left to OpenGL, and with withTraced what stands in for the traced objects.
void CZViewer3D::SortRTOverlay(const CZCameraOptions* options, bool withTraced, bool withOthers,
                               RTOverlay* parts) {
    CZObjectPtrFArray texts;  // on the screen, drawn last
    for (CZObject* object : GetCurrentWorld()->GetObjects()) {
        // Two marks divide the world: kZMarkInShapeList is on what the ray tracer shows itself,
        // and kZMarkRayTraced on what it leaves to OpenGL. An object with the first never joins
        // the second group, even if withTraced is false.
        if (object->HasMark(kZMarkInShapeList)) {
            if (withTraced) parts->first.Add(object);
        } else if (withOthers && object->HasMark(kZMarkRayTraced)) {
            (object->IsBillboard()                              ? texts
             : IsTransparent(object, GetObjectMaterial(object)) ? parts->transparent
                                                                : parts->opaque)
                .Add(object);
        }
    }
    // Texts are added at the end of the opaque list, which is drawn in order, so they come out on
    // top.
    for (CZObject* text : texts) parts->opaque.Add(text);
    ZSortObjectsByCameraDistance(&parts->transparent, m_camera);
    if (!withOthers) return;
    parts->feedback = m_framework->GetUpdateScheduler()->GetGraph()->GetPendingProcessor() != nullptr;
    auto sensor = static_cast<CZSelectionSensor*>(m_framework->GetSelectionSensor());
    parts->texts = options->HasDisplayFlag(kZDisplayStatistics) ||
                   (sensor && !options->inTimeline && sensor->ShowsRubberBand());
}

bool CZViewer3D::DrawRTOverlayFrame(CZCameraOptions* options, bool prepare, bool includeFlagged) {
    CZWorld* world = GetCurrentWorld();
    if (!m_port || !world || ZFailed(m_port->MakeCurrent())) return false;
    int viewMode = m_camera->GetViewMode(), worldViewMode = options->worldViewMode;
    if (viewMode == kZViewRayTraced && ShowsNothing(worldViewMode)) return false;

    // Must come before the sorting, which reads these marks.
    if (prepare) ZMarkObjectsForRayTracing(world, m_viewerSet->GetDefaultMaterial());
    RTOverlay parts;
    SortRTOverlay(options, true, includeFlagged, &parts);
    if (parts.IsEmpty() && !prepare) return true;  // a frame to be shown has its background at least

    // Draw them in the world's mode for such views.
    bool lit = ZViewModeUsesLights(options, viewMode, worldViewMode);
    if (viewMode == kZViewRayTraced) m_camera->SetViewMode(worldViewMode);
    PlainEdges plainEdges(m_camera);
    SetupFrame(options);
    BeginLights(options, lit);
    ClearFrame(true);
    DrawRTOverlayObjects(options, parts, lit, true);
    EndLights(lit);
    if (parts.texts) DrawOverlay(options);
    m_port->EndFrame(false);
    EndScene();
    m_camera->SetViewMode(viewMode);
    return true;
}

// Draws the first group, captures the picture if asked, and then draws what is left to OpenGL. The
// lists go through the same functions as in the other view modes, so their marks must be set here
// first.
void CZViewer3D::DrawRTOverlayObjects(CZCameraOptions* options, const RTOverlay& parts, bool lit,
                                      bool capture) {
    bool wasLit = m_port->IsLighting(), wasBlending = m_port->IsTransparency();
    bool wroteDepth = m_port->IsDepthWrite();
    auto drawTransparent = [&](const CZObjectPtrFArray& list) {
        m_port->SetTransparency(true);
        m_port->DisableDepthWrite();
        DrawObjectList(*options, list);
    };

    int viewMode = m_camera->GetViewMode();
    if (viewMode == kZViewRayTraced) viewMode = options->worldViewMode;
    // The flat modes with outlines need all surfaces before any edge, so the first group takes the
    // batched passes.
    if (parts.first.GetCount() > 0 && (viewMode == kZViewFlat || viewMode == kZViewHiddenLine)) {
        SortObjects(options, &parts.first);
        DrawSortedObjects(options);
    } else if (parts.first.GetCount() > 0) {
        RTOverlay split;
        CZObjectPtrFArray texts;
        for (CZObject* object : parts.first) {
            // DrawListSolid skips objects without the mark, and an earlier pass may have left
            // another answer in it.
            object->SetMark(kZMarkDrawn, IsObjectVisible(options, object, false, false));
            if (!object->HasMark(kZMarkDrawn)) continue;
            (object->IsBillboard()                              ? texts
             : IsTransparent(object, GetObjectMaterial(object)) ? split.transparent
                                                                : split.opaque)
                .Add(object);
        }
        ZSortObjectsByCameraDistance(&split.transparent, m_camera);
        // Lighting is set once for the opaque list. DrawListSolid turns it off at its end, so
        // texts are unlit.
        if (lit) m_port->SetLighting(true);
        DrawListSolid(*options, split.opaque, kWhole);
        if (split.transparent.GetCount() > 0) drawTransparent(split.transparent);
        DrawListSolid(*options, texts, kWhole);
    }
    // Captured between the groups on purpose: what OpenGL adds after this line is drawn again over
    // the kept picture by DrawOverRTImage, and would otherwise appear twice.
    if (capture) CaptureOverlayImage();

    if (parts.transparent.GetCount() > 0) drawTransparent(parts.transparent);
    // The functions above leave lighting off, and drawing transparent objects leaves blending on
    // and depth writing off, so all three are put back before the opaque group.
    m_port->SetLighting(wasLit);
    m_port->SetTransparency(wasBlending);
    wroteDepth ? m_port->EnableDepthWrite() : m_port->DisableDepthWrite();

    // Lets an object show that lies exactly as deep as what is already there, which the usual test
    // for less would reject.
    m_port->SetDepthFunc(kZDepthLessEqual);
    for (CZObject* object : parts.opaque)
        object->SetMark(kZMarkDrawn, IsObjectVisible(options, object, false, false));
    DrawListSolid(*options, parts.opaque, kWhole);
    if (parts.feedback) DrawInteractiveFeedback(options);
    m_port->SetDepthFunc(kZDepthLess);
}

// Draws the overlay on a picture that is already in the frame. The caller has made the port
// current and ends the frame afterwards.
void CZViewer3D::DrawOverRTImage(CZCameraOptions* options, bool isInteracting, bool captureWhenIdle) {
    RTOverlay parts;
    CZRTController* controller = m_viewerSet->GetRTController(this);
    if (isInteracting && controller) controller->CollectMovedObjects(&parts.first);
    SortRTOverlay(options, false, true, &parts);
    if (parts.IsEmpty()) {
        // With nothing to add, the picture is captured as it stands, since DrawRTOverlayObjects
        // won't run to do it.
        if (captureWhenIdle) CaptureOverlayImage();
        return;
    }

    PlainEdges plainEdges(m_camera);
    // Lights are needed for moved or transparent objects alone. If there are just opaque ones or
    // texts, collecting them is skipped.
    bool lit = (parts.first.GetCount() > 0 || parts.transparent.GetCount() > 0) &&
               ZViewModeUsesLights(options, kZViewRayTraced, options->worldViewMode);
    ApplyCamera();
    m_port->PushMatrix();
    if (lit) {
        CollectLights(options);
        SendLights();
    } else {
        m_port->SetSmoothShading(false);
    }

    // What the ray tracer shows hides what lies behind it.
    m_port->DisableColorWrite();
    m_port->Clear(kZOffscreenNone, true);
    DrawDepthOnly(options);
    m_port->EnableColorWrite();
    // Overlay objects are tested against the traced surfaces but don't hide one another, so the
    // order in which they are drawn decides. DrawRTOverlayObjects finds writing off and leaves it
    // so.
    m_port->DisableDepthWrite();
    DrawRTOverlayObjects(options, parts, lit, captureWhenIdle);
    m_port->EnableDepthWrite();

    m_port->PopMatrix();
    // Undoes whichever set-up was chosen above, so the next frame starts without lights and with
    // smooth shading.
    if (lit) {
        m_port->SetLighting(false);
        m_port->DisableLights();
        m_port->SetLightCount(0);
    } else {
        m_port->SetSmoothShading(true);
    }
    if (parts.texts) DrawOverlay(options);
    EndScene();
}

// Fills the depth buffer with the surfaces that can hide something. Turning colours off and on
// again is up to the caller.
void CZViewer3D::DrawDepthOnly(CZCameraOptions* options) {
    int viewMode = m_camera->GetViewMode();
    auto takesPart = [&](CZObject* object) {
        // Billboards lie on the screen and have no place in the depth of the scene.
        if (!object->IsVisible() || !object->IsShape() || object->IsBillboard()) return false;
        const CZGeometry* geometry = static_cast<CZShape*>(object)->GetGeometry();
        if (!geometry || !geometry->IsKindOf(kZClassSurface) || geometry->IsKindOf(kZClassClipBox))
            return false;
        const CZMaterial* material = GetObjectMaterial(object);
        // One can see through transparent objects, so they must not hide what lies behind them.
        if (!m_camera->IsShapeInView(object) || IsTransparent(object, material)) return false;
        if (viewMode == kZViewByMaterial)
            return !material || material->GetLightingModel() != kZModelWireframe;
        // In a ray-traced view just the traced objects count; those left to OpenGL are drawn
        // later.
        if (viewMode == kZViewRayTraced) return object->HasMark(kZMarkInShapeList);
        return viewMode != kZViewWireframe && viewMode != kZViewDefault;
    };

    m_port->SetPolygonOffsetEnabled(true);
    // Pushes the surfaces slightly away from the viewer, so that lines lying exactly on them pass
    // the depth test instead of flickering.
    m_port->SetPolygonOffset(1, 1);
    for (CZObject* object : GetCurrentWorld()->GetObjects()) {
        // This overwrites the marks of every object in the world, so DrawRTOverlayObjects sets
        // them again for the lists it draws by mark.
        object->SetMark(kZMarkDrawn, takesPart(object));
        if (!object->HasMark(kZMarkDrawn)) continue;
        BeginObject(object);
        object->Draw(*options, m_port);
        EndObject(object);
    }
    m_port->SetPolygonOffsetEnabled(false);
}

void CZViewer3D::CaptureOverlayImage() {
    if (!m_port) return;
    // Reads what the frame holds at this moment, so the place of the call decides what gets into
    // the picture.
    ReadBack(&m_overlayImage, kZPixelRGB);
    m_overlayImageStale = false;
    // PaintRayTraced compares this with the current state before it shows the picture again.
    m_overlayCaptureState = m_framework->GetEventDispatcher()->GetManipulatorState();
}

// Drawn in screen coordinates from -1 to 1, where two units span the window. Nothing appears
// before the render is prepared or once it is complete.
void CZViewer3D::DrawRTProgressBar() {
    const CZRTController* controller = m_viewerSet->GetRTController(this);
    if (!m_port || !controller || controller->GetState() < kZRTStatePrepare) return;
    float progress = controller->GetProgress();
    if (progress >= 1) return;

    // 300 by 12 pixels, 24 above the bottom.
    constexpr int kBarLayer = 3;
    constexpr CZColor kBorder(1, 1, 1, 1), kGround(0, 0, 0, 0.2f), kFill(1, 1, 1, 0.5f);
    float width = float(m_port->GetWidth()), height = float(m_port->GetHeight());
    // In a window of 1000 by 600, half is 0.3 and the bar is 0.6 wide, which is 300 pixels. The
    // unit of 0.02 is 6 pixels high. Below a width of 375 the bar is held at 80 percent of the
    // window.
    float half = std::min(300 / width, 0.8f), unit = 12 / height;
    // Windows less than 60 pixels high have no room for the bar.
    if (unit > 0.2f) return;
    // Four units above the lower edge and two units high: for a height of 600 that is from -0.92
    // to -0.88, or from pixel 24 to 36.
    float bottom = 4 * unit - 1, top = 6 * unit - 1;
    m_port->SetTransparency(true);
    // The bar must show whatever the scene has left in the depth buffer.
    m_port->DisableDepthTest();
    ZDrawScreenRect(m_port, -half, bottom, half, top, kBarLayer, true, true, kBorder, kGround);
    if (progress > 0) {
        // The filling starts 2 pixels inside the border and keeps 2 pixels away from its top and
        // bottom. At a progress of 0.5 it ends at 0, the middle of the window.
        ZDrawScreenRect(m_port, -half + 4 / width, bottom + 4 / height, -half + progress * 2 * half,
                        top - 4 / height, kBarLayer, false, true, kBorder, kFill);
    }
    m_port->EnableDepthTest();
    m_port->SetTransparency(false);
}
