// One frame of a 3D viewer: when it is due, its steps, and pictures made from it.
#include <algorithm>
#include <optional>
#include <utility>

#include "behavior/selection_sensor.h"
#include "core/rect.h"
#include "core/status.h"
#include "entity/clock.h"
#include "entity/page_host.h"
#include "framework/framework.h"
#include "framework/processor_graph.h"
#include "framework/scene_stamp.h"
#include "framework/traced_view.h"
#include "framework/update_scheduler.h"
#include "framework/viewer3d.h"
#include "framework/viewer_set.h"
#include "image/image_buffer.h"
#include "platform/gdi.h"
#include "scene/camera.h"
#include "scene/clip_box.h"
#include "scene/universe.h"
#include "scene/world.h"

namespace {

// The box that limits the view, or null.
CZClipBox* GetActiveClipBox(const CZCamera& camera) {
    return camera.IsClipOn() ? camera.GetClipBox() : nullptr;
}

}  // namespace

// ---- When a frame is due

bool CZViewer3D::IsUpToDate() {
    const CZCamera* camera = GetCamera();
    // A zero stamp means that DrawFrame ran without a finished picture being recorded after it.
    // The last test catches the switch between moving and standing still, in either direction,
    // even if the scene itself has not changed.
    if (!camera || m_frameStamp == 0 || camera->GetViewMode() != m_lastDrawnViewMode ||
        WantsStillImage() != m_isStillFrame)
        return false;
    const uint64_t stamp = GetPictureStamp();
    if (stamp != m_frameStamp) {
        // Kept for RenderFrame, which passes it on to DrawScene. For a live view a second call of
        // GetPictureStamp would return another number.
        m_nextStamp = stamp;
        return false;
    }
    // The stamp covers the scene, not the progress of the ray tracer, so an unchanged scene still
    // needs frames until the traced picture is finished.
    return !IsRayTracing() || MakeTracedView().IsFinished();
}

void CZViewer3D::RenderFrame(int invalidation) {
    // Taken out before the early returns, so that a stamp is used for this frame or not at all.
    // With 0, DrawScene computes the stamp itself.
    const uint64_t stamp = std::exchange(m_nextStamp, 0);
    if (!IsReadyToDraw()) return;
    CZCameraOptions* options = PrepareOptions(0);
    if (m_attachState == kZAttachedWindowless) {
        if (ZFailed(m_port->MakeCurrent())) return;
        if (IsRayTracing()) {
            MakeTracedView().Step();
            PaintTraced();
        } else {
            DrawScene(options, true, stamp);
        }
        NotifyOwner(options, invalidation);
    } else if (m_attachState == kZAttachedWindowed) {
        // A window is drawn by its paint message: mark the area to repaint, and continue ray tracing.
        UpdateClipRect();
        if (IsRayTracing()) MakeTracedView().Step();
        NotifyOwner(options, invalidation);
    }
}

void CZViewer3D::Paint() {
    if (!IsReadyToDraw()) return;
    CZCameraOptions* options = PrepareOptions(0);
    if (!m_port || ZFailed(m_port->MakeCurrent())) return;
    CZCamera* camera = GetCamera();
    // Recorded before painting, because IsUpToDate compares it with what the viewer wants by then.
    m_isStillFrame = WantsStillImage();
    if (m_isStillFrame) {
        m_port->SupportsMultisample() ? PaintStillMultisample(options)
                                      : AccumulateStill(options, camera->GetAccumulationLevel(), true);
        return;
    }

    ResetEmptyClipRect();
    if (IsRayTracing()) {
        PaintTraced();
        return;
    }
    InvalidateAccumulation();
    // While the fade runs, the scene is drawn without a swap, so DrawScene records neither stamp
    // nor view mode. The mode is noted here, and the stamp stays 0 after such a drawing, which
    // keeps further frames coming.
    if (m_fade.Paint(m_port, camera, [&] { DrawScene(options, false); })) {
        m_lastDrawnViewMode = camera->GetViewMode();
    } else {
        // WantsStillImage holds back until the settled mode is the camera's mode. The first frame
        // after a fade is therefore a live one, and a still image can follow it.
        m_fade.Settle(camera->GetViewMode());
        DrawScene(options, true);
    }
}

void CZViewer3D::PresentToDC(HDC dc, int targetHeight, const CZRect& targetRect) {
    if (IsReadyToDraw() && m_port) m_port->PresentToDC(dc, targetHeight, targetRect);
}

bool CZViewer3D::IsRefining() const {
    const CZCamera* camera = GetCamera();
    if (!camera) return false;
    if (m_fade.IsRunning()) return true;
    if (!camera->IsInWorld()) return false;
    const int quality = camera->GetAccumulationLevel();
    // Ray tracing counts as refining even when its picture is finished. Otherwise the answer
    // depends on whether the still image has reached the camera's quality.
    return IsRayTracing() || (camera->GetAntialiasingMode() == kZCameraSmoothStill && quality != 0 &&
                              !m_stillImage.IsSmooth(quality));
}

uint64_t CZViewer3D::GetPictureStamp() {
    // Overlays can change with every frame, so a picture with any of them never counts as up to date.
    const CZCameraOptions& options = GetCamera()->GetDisplayOptions();
    // The live counter is incremented before it is returned, so it starts at 1 and successive
    // calls give 1, 2, 3 and so on. As each call changes it, a frame should take its stamp once
    // and hold on to it.
    const bool isLive = options.HasDisplayFlag(kZDisplayStatistics) ||
                        options.HasDisplayFlag(kZDisplayLoading) || GetRubberBand(options) ||
                        GetPendingProcessor() || m_framework->IsTimelineMode() ||
                        m_universe->GetWorldCount() != 1;
    return isLive ? ++m_livePictures : ZGetSceneStamp(GetCurrentWorld(), *GetCamera());
}

// While the scene stands still, its window shows a smooth picture.
bool CZViewer3D::WantsStillImage() const {
    // The camera is used without a test for null, so callers must have checked that there is one.
    const CZCamera& camera = *GetCamera();
    bool isMoving = m_framework->GetUpdateScheduler()->IsAutoClock() && m_clock && m_clock->IsRunning();
    // During a fade the settled mode differs from the camera's mode, which rules out a still image
    // until the fade is over.
    return m_attachState == kZAttachedWindowed && !isMoving && camera.IsInWorld() && !IsRayTracing() &&
           camera.GetViewMode() == m_fade.GetSettledMode() &&
           camera.GetAntialiasingMode() == kZCameraSmoothStill && camera.GetAccumulationLevel() != 0;
}

// Whether there is an up-to-date still image of this quality. Drops an outdated one.
bool CZViewer3D::HasStillImage(int quality) {
    // This test comes first because asking for the stamp of a live view uses up a number.
    if (quality == 0 || !m_stillImage.IsSmooth(quality)) return false;
    // In a live view the stamp is a new number at each call, so a kept picture fails here and is
    // dropped.
    if (m_stillImage.stamp == GetPictureStamp()) return true;
    InvalidateAccumulation();
    return false;
}

// ---- The clip rectangle

// Sets the port's clip rectangle to the area that must be repainted.
void CZViewer3D::UpdateClipRect() {
    CZCamera& camera = *GetCamera();
    CZClipBox* clipBox = GetActiveClipBox(camera);
    // The screen rectangle of the box depends on the projection, so the camera is applied just for
    // the computation and undone afterwards. If the port can't be made current, the code below
    // chooses the rectangle without the box.
    if (clipBox && !ZFailed(m_port->MakeCurrent())) {
        ApplyCamera();
        ClipToBox(clipBox);
        camera.RestoreProjection(m_port);
        return;
    }

    // HasStillImage comes last because it drops an outdated picture as a side effect, which should
    // happen only when the window wants a still image in an unchanged view mode.
    const bool isFinished = camera.GetViewMode() == m_lastDrawnViewMode && WantsStillImage() &&
                            HasStillImage(camera.GetAccumulationLevel());
    if (isFinished) {
        // An empty rectangle says that nothing needs repainting. NotifyOwner reads it back from
        // the port, unless texts may show beside the clip box.
        m_port->SetClipRect({});
    } else {
        m_port->ResetClipRect();
    }
}

// UpdateClipRect may have left the rectangle empty, as nothing had changed, but now the window wants a new
// picture.
void CZViewer3D::ResetEmptyClipRect() {
    // With an active clip box the rectangle is left alone: UpdateClipRect has set it to the box,
    // and for a window DrawFrame does not compute it again.
    if (!GetActiveClipBox(*GetCamera())) m_port->ResetClipRect();
}

void CZViewer3D::ClipToBox(CZClipBox* clipBox) {
    CZRect viewport, rect;
    m_port->GetPortRect(&viewport);
    // The camera must already be applied to the port, as both callers do with ApplyCamera.
    clipBox->ComputeScreenRect(viewport, GetCamera());
    clipBox->GetScreenRect(&rect);
    m_port->ResetClipRect();
    m_port->SetClipRect(rect);
}

void CZViewer3D::NotifyOwner(const CZCameraOptions* options, int invalidation) {
    if (!m_owner) return;
    CZRect rect;
    // The statistics and the timeline can lie outside the box, so the whole port is invalidated;
    // the clip rectangle alone would leave old text standing there.
    if (DrawsBesideClipBox(*options)) {
        rect.Set(0, 0, m_port->GetWidth(), m_port->GetHeight());
    } else {
        m_port->GetClipRect(&rect);
    }
    m_owner->InvalidateRect(&rect, invalidation != 0);
}

bool CZViewer3D::DrawsBesideClipBox(const CZCameraOptions& options) const {
    return GetCamera()->GetClipBox() && m_attachState == kZAttachedWindowed &&
           (options.hasTimeline || options.HasDisplayFlag(kZDisplayStatistics));
}

// ---- The steps of a frame

void CZViewer3D::DrawFrame(CZCameraOptions* options, bool withOverlay, bool swap,
                           const std::function<void(CZObjectPasses*)>& drawContents) {
    // Apply the camera.
    CZCamera* camera = GetCamera();
    // The stamp stays 0 unless the caller sets it after this method returns. Frames that are drawn
    // without being shown, such as exported ones, thus force the window to be drawn again.
    m_frameStamp = 0;
    m_viewerSet->SetRenderingViewer(this);
    ApplyCamera();
    if (m_attachState == kZAttachedWindowless) {
        CZClipBox* clipBox = GetActiveClipBox(*camera);
        // UpdateClipRect serves windows only, so a windowless viewer sets its rectangle here in
        // each frame. This has to follow ApplyCamera, as the box is projected with the camera.
        clipBox ? ClipToBox(clipBox) : m_port->ResetClipRect();
    }

    // Clear the background.
    CZColor background = camera->GetDrawnBackground();
    m_viewerSet->UpdateContrastMaterial(background);
    // The page shows through wherever the frame has exactly this colour. Many things are plain white or
    // black, but hardly any has a trace of magenta. Exported and traced pictures keep the plain colour.
    if (m_attachState == kZAttachedWindowless && swap) {
        // White (255, 255, 255) becomes (255, 254, 255), and black (0, 0, 0) becomes (1, 0, 1). A
        // colour that already has some red and blue and less than full green stays as it is.
        background.r = std::max(background.r, 1 / 255.0f);
        background.g = std::min(background.g, 254 / 255.0f);
        background.b = std::max(background.b, 1 / 255.0f);
    }
    m_port->SetClearColor(background.r, background.g, background.b);
    const bool isSmooth = m_port->GetAntialiasMode() == kZAntialiasOffscreen;
    m_port->Clear(isSmooth ? kZOffscreenMultisample : kZOffscreenNone, true);

    // Light and draw the contents.
    const bool lit = ZViewModeUsesLights(*options);
    m_port->PushMatrix();
    // The lights are collected for this frame before they are sent to the port, and both must
    // happen before the contents are drawn.
    if (lit) {
        m_lights.CollectLights(*m_viewerSet, options);
        m_lights.SendLights(m_port);
    }
    m_port->SetSmoothShading(true);
    // The display flag decides whether the box is shown during this frame. The call after the
    // contents turns it on again, so hiding it does not outlast the frame.
    ZShowClipBox(camera, options->HasDisplayFlag(kZDisplayClipBox));
    CZObjectPasses passes(*m_viewerSet, *options, m_port, &m_objectLists);
    drawContents(&passes);
    passes.DrawTooltips();
    ZShowClipBox(camera, true);
    m_port->PopMatrix();
    if (lit) {
        // Lighting is switched off before the overlay, so that texts and lines keep their plain
        // colours.
        m_port->SetLighting(false);
        m_port->DisableLights();
        m_port->SetLightCount(0);
    }

    // Draw the overlay, and end the frame.
    if (withOverlay) DrawOverlay(options);
    // Without a swap the picture stays in the drawing buffer, where RenderStill and KeepStillImage
    // read it.
    m_port->EndFrame(swap);
    camera->RestoreProjection(m_port);
    m_viewerSet->SetRenderingViewer(nullptr);
}

void CZViewer3D::ApplyCamera() {
    // UpdateClipRect and DrawFrame both undo this with RestoreProjection, and a new caller must do
    // the same.
    CZCamera* camera = GetCamera();
    camera->ApplyProjection(m_port, true);
    m_port->LoadIdentity();
    camera->ApplyViewRotation(m_port);
}

void CZViewer3D::DrawContents(CZCameraOptions* options, CZObjectPasses* passes) {
    // While one scene replaces another, there are two worlds or none.
    const CZWorld* world = GetCurrentWorld();
    // Returning here leaves a frame with just the background, and the overlay if the frame has
    // one.
    if (!IsReady() || !GetCamera() || m_universe->GetWorldCount() != 1 || !world) return;

    if (ZIsBatchedMode(GetCamera()->GetViewMode())) {
        CZObjectPtrFArray objects;
        objects.Reserve(GetObjectCount());
        // Count and objects come from virtual methods, so a derived viewer can choose what the
        // batched pass draws. The immediate pass takes the list of the world instead.
        for (int i = 0; i < GetObjectCount(); ++i) objects.Add(GetObject(i));
        passes->DrawBatched(objects);
    } else {
        passes->DrawImmediate(world->GetObjects());
    }
    // This belongs to the contents rather than to the overlay, so it is drawn again in each pass
    // that AccumulateStill adds up.
    if (!options->noOverlay) ZDrawInteractiveFeedback(*options, m_port, GetPendingProcessor());
    if (m_hook && m_activeMark && options->inTimeline) m_hook->Draw(options, m_port);
}

CZProcessor* CZViewer3D::GetPendingProcessor() const {
    return m_framework->GetUpdateScheduler()->GetGraph()->GetPendingProcessor();
}

const CZSelectionSensor* CZViewer3D::GetRubberBand(const CZCameraOptions& options) const {
    auto* sensor = static_cast<const CZSelectionSensor*>(m_framework->GetSelectionSensor());
    return sensor && !options.inTimeline && sensor->ShowsRubberBand() ? sensor : nullptr;
}

void CZViewer3D::DrawOverlay(CZCameraOptions* options) {
    bool isFull = DrawsBesideClipBox(*options);
    bool testedDepth = m_port->IsDepthTest();
    // The scissor would cut off texts beside the clip box, and the depth test could hide the
    // overlay behind the scene. Both are turned on again at the end only if they were turned off
    // here.
    if (isFull) m_port->DisableScissor();
    if (testedDepth) m_port->DisableDepthTest();

    if (options->HasDisplayFlag(kZDisplayStatistics)) {
        // Outside ray tracing the statistics get a null controller, even if the viewer set holds
        // one for this viewer.
        const CZRTController* controller =
            GetCamera()->GetViewMode() == kZViewRayTraced ? m_viewerSet->GetRTController(this) : nullptr;
        m_overlay.DrawStatistics(*options, m_port,
                                 {this, m_activeMark, controller, GetCurrentWorld(),
                                  m_framework->GetWebIntegration()->GetGroupCount()});
    }
    if (options->HasDisplayFlag(kZDisplayAxes) && ZIsInternalView(*options))
        m_overlay.DrawAxisTripod(*GetCamera(), m_port);
    if (options->HasDisplayFlag(kZDisplayLoading))
        m_overlay.DrawLoadingLine(*GetCamera(), m_port, m_loadingFraction);
    if (const CZSelectionSensor* band = GetRubberBand(*options)) band->DrawRubberBand(m_port);

    if (testedDepth) m_port->EnableDepthTest();
    if (isFull) m_port->EnableScissor();
}

// ---- Kinds of frames

void CZViewer3D::DrawScene(CZCameraOptions* options, bool swap, uint64_t stamp) {
    // Later passes of the same picture must neither show the surface nor mark the frame as done.
    swap = swap && options->passIndex == 0;
    // The stamp is taken before drawing. If the scene changes meanwhile, the next comparison fails
    // and another frame is drawn.
    if (swap && stamp == 0) stamp = GetPictureStamp();
    DrawFrame(options, !options->noOverlay, swap,
              [&](CZObjectPasses* passes) { DrawContents(options, passes); });
    if (!swap) return;
    m_frameStamp = stamp;
    m_lastDrawnViewMode = GetCamera()->GetViewMode();
}

// The window shows only the first pass; the still image uses all of them.
void CZViewer3D::AccumulateStill(CZCameraOptions* options, int quality, bool toWindow) {
    // Taken before the passes are drawn, so that a change during them makes the picture count as
    // outdated.
    const uint64_t stamp = GetPictureStamp();
    if (toWindow) {
        InvalidateAccumulation();
        ResetEmptyClipRect();
    }
    DrawFrame(options, !options->noOverlay, toWindow, [&](CZObjectPasses* passes) {
        // The passes are added up inside a single DrawFrame, so lights and background are set once
        // and the overlay is drawn once, over the sum.
        ZAccumulatePasses(m_port, GetCamera(), quality, toWindow, [&] { DrawContents(options, passes); });
    });
    if (toWindow) {
        m_frameStamp = stamp;
        m_lastDrawnViewMode = GetCamera()->GetViewMode();
    } else {
        KeepStillImage(stamp, quality);
    }
}

// With multisampling, one frame is smooth enough.
void CZViewer3D::PaintStillMultisample(CZCameraOptions* options) {
    const int quality = GetCamera()->GetAccumulationLevel();
    if (HasStillImage(quality)) {
        ZShowPicture(m_port, m_stillImage.picture);
    } else {
        ResetEmptyClipRect();
        // Drawn without a swap, because the contents of the back buffer are undefined after
        // swapping. The picture has to be read first, then shown.
        DrawScene(options, false);
        KeepStillImage(GetPictureStamp(), quality);
    }
    m_port->SwapBuffers();
    m_lastDrawnViewMode = GetCamera()->GetViewMode();
    // DrawFrame has reset the stamp to 0, so it is set from the still image, whether that was just
    // made or shown again.
    m_frameStamp = m_stillImage.stamp;
}

void CZViewer3D::KeepStillImage(uint64_t stamp, int quality) {
    ZReadPicture(m_port, kZPixelRGB, &m_stillImage.picture);
    m_stillImage.stamp = stamp;
    // A pass count of 0 marks a picture that could not be read; RenderStill reports it as a
    // failure.
    m_stillImage.passCount = m_stillImage.picture.pixels.empty() ? 0 : ZStillPassCount(quality);
}

// ---- Ray tracing

CZTracedView CZViewer3D::MakeTracedView() {
    CZCamera* camera = GetCamera();
    CZCameraOptions* options = camera->GetDisplaySettings();
    // The closure outlives this method inside the returned view, so it copies the pointers instead
    // of referring to local variables. The viewer and its camera must exist as long as the view
    // does.
    const auto drawFrame = [this, camera, options](const auto& drawContents) {
        const int antialiasing = camera->GetAntialiasingMode();
        // The camera's own setting is replaced just for this frame and put back right after it.
        camera->SetAntialiasingMode(kZCameraSmoothEdges);
        DrawFrame(options, options->HasDisplayFlag(kZDisplayStatistics) || GetRubberBand(*options), false,
                  drawContents);
        camera->SetAntialiasingMode(antialiasing);
    };
    return {m_framework, m_viewerSet->GetOrCreateRTController(this), m_port, options, &m_standIn, drawFrame};
}

void CZViewer3D::PaintTraced() {
    const uint64_t stamp = GetPictureStamp();
    // The argument is true when the last drawn frame was not a traced one.
    const int status = MakeTracedView().Paint(m_lastDrawnViewMode != kZViewRayTraced);
    m_lastDrawnViewMode = kZViewRayTraced;
    m_fade.Settle(kZViewRayTraced);
    m_frameStamp = status == kZDone ? stamp : 0;  // only a finished picture makes further frames unnecessary
}

void CZViewer3D::PrepareRayTracingMode() {
    // This must run before the camera's mode changes: once the viewer is ray tracing, the call
    // does nothing.
    if (!IsReadyToDraw() || !m_port || !GetCamera()->IsInWorld() || IsRayTracing()) return;
    PrepareOptions(0);
    MakeTracedView().DrawStandIn();
}

// ---- Exported pictures

int CZViewer3D::RenderToImage(bool fresh, int quality, const uint8_t** pixels, int* width, int* height,
                              int* pixelType) {
    *pixels = nullptr;
    *width = *height = *pixelType = 0;
    // On success the pixels point into the still image, so they are valid only until that is
    // drawn, read or dropped again. On failure the outputs remain null and 0.
    int status = m_port && GetCamera() ? RenderStill(PrepareOptions(0), fresh, quality) : kZFailed;
    if (ZFailed(status)) return status;
    *pixels = m_stillImage.picture.pixels.data();
    *width = m_stillImage.picture.width;
    *height = m_stillImage.picture.height;
    *pixelType = m_stillImage.picture.pixelType;
    return status;
}

// Updates the still image to the present view.
int CZViewer3D::RenderStill(CZCameraOptions* options, bool fresh, int quality) {
    // Several passes are needed only without multisampling and with a quality above 0. In the
    // other cases one drawing is enough, and an existing still image is not reused.
    const bool accumulates = !IsRayTracing() && quality != 0 && !m_port->SupportsMultisample();
    if (accumulates && !fresh && HasStillImage(quality)) return kZDone;

    std::optional<CZTracedView> traced;
    if (IsRayTracing()) {
        traced = MakeTracedView();
        const int status = traced->Finish(!IsOffscreen());
        if (ZFailed(status)) return status;
        // A tracer that stopped without an error but before its picture was complete counts as a
        // failure too, so no half-finished picture is exported.
        if (status != kZDone) return kZFailed;
    }

    if (ZFailed(m_port->MakeCurrent())) return kZFailed;
    // The body runs at least once, and again for each further strip that the port selects. Clip
    // rectangle and accumulation are reset for each strip.
    do {
        m_port->ResetClipRect();
        InvalidateAccumulation();
        if (accumulates) {
            AccumulateStill(options, quality, false);
        } else {
            if (traced)
                traced->Draw(false);
            else
                DrawScene(options, false);
            ZReadPicture(m_port, kZPixelRGB, &m_stillImage.picture);
        }
    } while (m_port->SelectNextStrip());
    m_port->ReleaseCurrent();
    // The pass count is tested only after accumulating, because the single drawing above does not
    // set it.
    return accumulates && m_stillImage.passCount == 0 ? kZFailed : kZDone;
}

int CZViewer3D::RenderRegionToImage(int quality, CZImageBuffer* image) {
    const uint8_t* pixels;
    int width, height, pixelType;
    int status = RenderToImage(true, quality, &pixels, &width, &height, &pixelType);
    if (!ZFailed(status)) image->Allocate(pixels, width, height, pixelType, true, false);
    return status;
}

int CZViewer3D::DrawImageToDC(HDC dc, int width, int height, int quality) {
    const uint8_t* pixels;
    int sourceWidth, sourceHeight, pixelType;
    int status = RenderToImage(false, quality, &pixels, &sourceWidth, &sourceHeight, &pixelType);
    if (ZFailed(status)) return kZFailed;

    // GDI expects BGR, with rows aligned to 4 bytes.
    size_t rowSize = (size_t(sourceWidth) * 3 + 3) / 4 * 4;
    // A width of 5 pixels needs 15 bytes, which (15 + 3) / 4 * 4 rounds up to 16. The source rows
    // have no padding, so its pointer simply runs on from row to row.
    std::vector<uint8_t> rows(rowSize * size_t(sourceHeight));
    for (int y = 0; y < sourceHeight; ++y) {
        uint8_t* target = rows.data() + size_t(y) * rowSize;
        for (int x = 0; x < sourceWidth; ++x, pixels += 3, target += 3) {
            target[0] = pixels[2];
            target[1] = pixels[1];
            target[2] = pixels[0];
        }
    }
    BITMAPINFO info = {};
    info.bmiHeader.biSize = sizeof info.bmiHeader;
    info.bmiHeader.biWidth = sourceWidth;
    // A positive height tells GDI that the first row is the bottom one, which is the order in
    // which OpenGL delivers pixels. The rows therefore need no flipping.
    info.bmiHeader.biHeight = sourceHeight;
    info.bmiHeader.biPlanes = 1;
    info.bmiHeader.biBitCount = 24;
    info.bmiHeader.biCompression = BI_RGB;
    int copied = StretchDIBits(dc, 0, 0, width, height, 0, 0, sourceWidth, sourceHeight, rows.data(), &info,
                               DIB_RGB_COLORS, SRCCOPY);
    // StretchDIBits returns the number of scan lines copied, and 0 if it fails.
    return copied > 0 ? status : int(kZFailed);
}
