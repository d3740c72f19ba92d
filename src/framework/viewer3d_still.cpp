// Pictures that a 3D viewer keeps between frames: the still image, drawn in several passes and averaged, and
// the two that fade into each other when the view mode changes.
#include "behavior/selection_sensor.h"
#include "core/time_stamp.h"
#include "entity/clock.h"
#include "entity/entity_address.h"
#include "framework/framework.h"
#include "framework/processor_graph.h"
#include "framework/scene_stamp.h"
#include "framework/update_scheduler.h"
#include "framework/viewer3d.h"
#include "image/image_buffer.h"
#include "scene/camera.h"
#include "scene/full_ks.h"
#include "scene/universe.h"

namespace {

struct Jitter {
    // Both run from 0 to 1 across one pixel, with 0.5 as its middle.
    float x, y;
};

// Where in a pixel each pass samples.
const Jitter* GetJitter(int passCount) {
    // The table must hold at least passCount entries, because AccumulateStill indexes it with the
    // pass number. Any count other than 3 or 8 gets the table of four.
    static constexpr Jitter k3[] = {
        {0.5033923f, 0.8317967f}, {0.7806016f, 0.2504381f}, {0.2261829f, 0.41315535f}};
    static constexpr Jitter k4[] = {{0.375f, 0.25f}, {0.125f, 0.75f}, {0.875f, 0.25f}, {0.625f, 0.75f}};
    // In sixteenths, the x values are the odd numbers 1 to 15, each used once, and so are the y
    // values. No two passes share a column or a row, and the mean is 0.5, so the averaged picture
    // isn't shifted.
    static constexpr Jitter k8[] = {{0.5625f, 0.4375f}, {0.0625f, 0.9375f}, {0.3125f, 0.6875f},
                                    {0.6875f, 0.8125f}, {0.8125f, 0.1875f}, {0.9375f, 0.5625f},
                                    {0.4375f, 0.0625f}, {0.1875f, 0.3125f}};
    return passCount == 3 ? k3 : passCount == 8 ? k8 : k4;
}

}  // namespace

// ---- The still image

void CZViewer3D::CheckStillImage() {
    // Without a valid kept picture there is nothing to compare, and the stamp isn't computed.
    if (m_stillImageStale || m_stillImage.pixels.empty()) return;
    if (GetPictureStamp() != m_stillImageStamp) InvalidateAccumulation();
}

// Gives a number to compare with that of an earlier picture: the same number means that the
// picture can be shown again. Calling it has a side effect in a live scene, where the counter goes
// up each time.
uint64_t CZViewer3D::GetPictureStamp() {
    // What lies over the scene can change with every frame: such a picture is never the last one.
    const auto* sensor = static_cast<const CZSelectionSensor*>(m_framework->GetSelectionSensor());
    const CZCameraOptions& options = m_camera->GetDisplayOptions();
    const bool isLive = options.HasDisplayFlag(kZDisplayStatistics) ||
                        options.HasDisplayFlag(kZDisplayLoading) || (sensor && sensor->ShowsRubberBand()) ||
                        m_framework->GetUpdateScheduler()->GetGraph()->GetPendingProcessor() ||
                        m_framework->IsTimelineMode() || m_universe->GetWorldCount() != 1;
    // A live picture gets a new count on each call, so it doesn't match the stamp of the live
    // picture before it.
    return isLive ? ++m_livePictures : ZGetSceneStamp(GetCurrentWorld(), *m_camera);
}

// A picture made with more passes also serves a lower quality: 8 passes satisfy a request for 4. A
// single pass sets the count to 1, so what was kept before no longer passes for a request of
// several.
bool CZViewer3D::HasStillImage(int quality) const {
    return quality != 0 && !m_stillImageStale && !m_stillImage.pixels.empty() &&
           m_accumulationPasses >= ZStillPassCount(quality);
}

// A scene that stands still is worth a smooth picture in its window.
bool CZViewer3D::WantsStillImage() const {
    // A running clock counts as movement only while the scheduler drives it automatically.
    bool isMoving = m_framework->GetUpdateScheduler()->IsAutoClock() && m_clock && m_clock->IsRunning();
    return m_attachState == kZAttachedWindowed && !isMoving && !IsRayTracing() &&
           m_camera->GetWorldIndex() <= kZMaxWorldId && m_camera->GetViewMode() == m_transitionSourceMode &&
           m_camera->GetAntialiasingMode() == kZCameraSmoothStill && m_camera->GetAccumulationLevel() != 0;
}

// Fills the surface with a kept picture.
void CZViewer3D::DrawPictureOnly(int width, int height, const uint8_t* pixels, int pixelType) {
    // The picture is copied flat, so it must neither be rejected by depth values nor leave its
    // own. Afterwards these states are switched on whatever they were before, so callers can't
    // rely on a disabled depth test or scissor surviving this call.
    m_port->DisableScissor();
    m_port->SetSmoothShading(false);
    m_port->DisableDepthWrite();
    m_port->DisableDepthTest();
    m_port->DrawBackgroundImage(width, height, pixels, pixelType, -1);
    m_port->EnableDepthTest();
    m_port->EnableDepthWrite();
    m_port->SetSmoothShading(true);
    m_port->EnableScissor();
    m_port->UnbindAllTextures();
}

void CZViewer3D::DrawImageOnly(const CZPixelRecord& image) {
    DrawPictureOnly(image.width, image.height, image.pixels.data(), image.pixelType);
}

// Shows the kept picture if it is good enough, else draws the scene passCount times into the
// accumulation buffer and keeps the average. With singlePass it draws one pass at full brightness
// and doesn't look for a kept picture.
void CZViewer3D::AccumulateStill(CZCameraOptions* options, int quality, bool singlePass, bool swap) {
    int passCount = ZStillPassCount(quality);
    if (!singlePass && HasStillImage(quality)) {
        DrawImageOnly(m_stillImage);
        m_port->EndFrame(swap);
        if (swap) m_lastDrawnViewMode = m_camera->GetViewMode();
        return;
    }

    // Draw the scene once for each sample, moved by a part of a pixel.
    SizeToPort(&m_stillImage, kZPixelRGB);
    // Taken once, before the camera is altered below, and used for both the picture and the frame.
    // A second call in a live scene would give another number.
    uint64_t stamp = GetPictureStamp();
    m_accumulationPasses = 0;
    int antialiasing = m_camera->GetAntialiasingMode();
    m_camera->SetAntialiasingMode(kZCameraSmoothMarkedEdges);
    m_camera->EnablePixelOffset(true);
    bool lit = ZViewModeUsesLights(options, m_camera->GetViewMode(), options->worldViewMode);
    SetupFrame(options);
    BeginLights(options, lit);
    const Jitter* jitter = GetJitter(passCount);
    for (int i = 0; i < (singlePass ? 1 : passCount); ++i) {
        m_camera->RestoreProjection(m_port);
        // Offsets are measured from the middle of the pixel: the sample {0.375, 0.25} becomes
        // -0.125, -0.25.
        m_camera->SetPixelOffset(jitter[i].x - 0.5f, jitter[i].y - 0.5f);
        m_camera->ApplyProjection(m_port, true);
        ClearFrame(true);
        DrawContents(options);
        m_port->EndFrame(false);
        // The first pass replaces what the buffer held, and the later ones add to it. Each has an
        // equal share, such as 0.25 for four passes.
        i == 0 ? m_port->AccumLoad(1.0f / float(passCount)) : m_port->Accumulate(1.0f / float(passCount));
        ++m_accumulationPasses;
    }
    // One pass out of four was loaded at 0.25, so it is returned times 4. A full set already adds
    // up to 1.
    m_port->AccumReturn(singlePass ? float(passCount) / float(m_accumulationPasses) : 1);
    EndLights(lit);
    // The overlay is drawn once on top of the average, and is read back as part of the kept
    // picture.
    if (!options->noOverlay) DrawOverlay(options);
    m_port->EndFrame(false);

    // One pass out of several isn't the finished average, so it isn't kept.
    if (m_accumulationPasses == passCount) {
        // Read before the frame is swapped, because OpenGL doesn't define the back buffer's
        // contents after a swap.
        ReadBack(&m_stillImage, kZPixelRGB);
        m_stillImageStale = false;
        m_stillImageStamp = stamp;
    }
    m_port->EndFrame(swap);
    EndScene();
    if (swap) {
        m_lastDrawnViewMode = m_camera->GetViewMode();
        m_frameStamp = stamp;
    }
    // The camera is shared with other drawing, so the offset and the smoothing mode must not
    // outlast the passes.
    m_camera->SetPixelOffset(0, 0);
    m_camera->EnablePixelOffset(false);
    m_camera->SetAntialiasingMode(antialiasing);
}

// The surface smooths by itself: one frame is enough.
void CZViewer3D::PaintStillMultisample(CZCameraOptions* options) {
    // Staleness is all that is tested here; comparing the stamp with the scene is the work of
    // CheckStillImage.
    if (!m_stillImage.pixels.empty() && !m_stillImageStale) {
        DrawImageOnly(m_stillImage);
    } else {
        DrawScene(options, false);
        ReadBack(&m_stillImage, kZPixelRGB);
        m_stillImageStale = false;
        m_stillImageStamp = GetPictureStamp();
        // Counts as a full set of passes, so that HasStillImage accepts this picture at the
        // current level.
        m_accumulationPasses = ZStillPassCount(m_camera->GetAccumulationLevel());
    }
    m_port->SwapBuffers();
    m_lastDrawnViewMode = m_camera->GetViewMode();
    m_frameStamp = m_stillImageStamp;
}

// ---- Fading from one view mode to the next

bool CZViewer3D::PaintTransition(CZCameraOptions* options) {
    InvalidateAccumulation();
    double now = ZGetTimeSeconds();
    // A negative start time means that no fade is running.
    bool hasStarted = m_transitionStart >= 0;
    bool hasChanged = m_camera->GetViewMode() != m_transitionSourceMode && m_camera->GetFadeTime() > 0 &&
                      m_port->GetWidth() >= 1 && m_port->GetHeight() >= 1 &&
                      m_transitionSourceMode != kZViewRayTraced;
    if (!hasStarted) {
        // The result tells whether a frame was painted here. False leaves the painting to the
        // caller.
        if (hasChanged) StartTransition(options, now);
        return hasChanged;
    }
    bool canContinue = hasChanged && !m_stillImage.pixels.empty() && !m_transitionImage.pixels.empty() &&
                       now >= m_transitionStart && now - m_transitionStart < m_camera->GetFadeTime();
    if (canContinue) ContinueTransition(options, now);
    return canContinue;
}

// Keeps the picture in the old mode and shows it once more.
void CZViewer3D::StartTransition(CZCameraOptions* options, double now) {
    // The time is taken before the old picture is drawn, so drawing it counts as part of the fade.
    m_transitionStart = now;
    SizeToPort(&m_transitionImage, kZPixelRGBA);
    int newMode = m_camera->GetViewMode();
    // The camera goes back to the old mode just for this drawing, and gets the new one again
    // before the swap.
    m_camera->SetViewMode(m_transitionSourceMode);
    DrawScene(options, false);
    ReadBack(&m_stillImage, kZPixelRGB);
    m_camera->SetViewMode(newMode);
    m_port->SwapBuffers();
    m_lastDrawnViewMode = m_transitionSourceMode;
}

// Lays the picture in the new mode over the old one, less and less transparent.
void CZViewer3D::ContinueTransition(CZCameraOptions* options, double now) {
    DrawScene(options, false);
    ReadBack(&m_transitionImage, kZPixelRGBA);
    // In a fade of 0.5 seconds, 0.2 seconds after the start, this is 0.2 * 255 / 0.5 = 102.
    // PaintTransition lets in only times from 0 to below the fade time, so the value fits a byte.
    auto alpha = uint8_t((now - m_transitionStart) * 255 / m_camera->GetFadeTime());
    // Alpha is the fourth byte of each RGBA pixel.
    for (size_t i = 3; i < m_transitionImage.pixels.size(); i += 4) m_transitionImage.pixels[i] = alpha;
    // The opaque old picture must come first, since the new one is blended over it.
    DrawImageOnly(m_stillImage);
    DrawImageOnly(m_transitionImage);
    m_port->SwapBuffers();
    m_lastDrawnViewMode = m_camera->GetViewMode();
}
