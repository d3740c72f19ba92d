/*
 * Ties a camera to the port that it is drawn on, and hands picking, ray tracing and stream work to
 * helpers found through the framework's viewer set. Init comes first, since attaching uses the
 * viewer set that it stores. Creating a port makes the viewer ready, but it draws only once it has
 * a camera too. A new camera or image size restarts the accumulation of passes. Detach must run
 * before Release, which clears the viewer set that takes the port back.
 */
#include "framework/viewer3d.h"

#include "core/persist_context.h"
#include "core/rect.h"
#include "core/status.h"
#include "entity/page_host.h"
#include "framework/framework.h"
#include "framework/picker.h"
#include "framework/viewer_set.h"
#include "raytracer/rt_controller.h"
#include "scene/camera.h"
#include "scene/universe.h"
#include "scene/world.h"

namespace {

constexpr float kFramePeriod = 0.05f;
constexpr int kGridRecordSize = 14;

}  // namespace

int CZViewer3D::Init(bool createAxisLabels, CZFramework* framework) {
    // Also starts the frame-rate meter.
    SetClock(framework->GetUniverse()->GetClock());
    m_framework = framework;
    m_universe = framework->GetUniverse();
    m_viewerSet = framework->GetViewerSet();
    SetFramePeriod(kFramePeriod);
    m_overlay.Init(createAxisLabels);
    return kZDone;
}

void CZViewer3D::Release() {
    m_framework = nullptr;
    m_universe = nullptr;
    m_viewerSet = nullptr;
    m_camera.Detach();
    m_activeMark = false;
    m_hook = nullptr;
    m_overlay.Release();
    m_objectLists = {};
    ResetImageCaches();
    CZViewer::Release();
}

// ---- Attachment

int CZViewer3D::AttachWindowed(IZViewer3DOwner* owner, HWND window, int width, int height,
                               bool hardwareAcceleration, int minSamples, int maxSamples) {
    // The window may be missing.
    if (window && !m_port) {
        m_port = m_viewerSet->CreateWindowedPort(window, width, height, hardwareAcceleration, minSamples,
                                                 maxSamples);
        if (!m_port) return kZFailed;
        m_attachState = kZAttachedWindowed;
        SetReady();
    }
    // Reached without a window too: the call then succeeds, but the viewer isn't made ready until
    // a later call brings a window. A port that already exists is kept as it is.
    m_owner = owner;
    return kZDone;
}

int CZViewer3D::AttachWindowless(IZViewer3DOwner* owner, int width, int height, bool transparentBackground) {
    m_owner = owner;
    m_port = m_viewerSet->CreateWindowlessPort(width, height, transparentBackground);
    if (!m_port) return kZFailed;
    m_attachState = kZAttachedWindowless;
    SetReady();
    return kZDone;
}

void CZViewer3D::Detach() {
    // Cleared first, so that IsReadyToDraw already refuses while the port is being given back. The
    // owner and the camera stay.
    ClearReady();
    if (m_port) m_viewerSet->ReleasePort(m_port);
    m_port = nullptr;
    m_attachState = kZDetached;
    m_frameStamp = 0;
}

int CZViewer3D::Resize(int width, int height) {
    if (!m_port) return kZNothingToDo;
    // OpenGL calls act on the current context, so the port's own must be current before it
    // resizes. If that fails, the resize is skipped.
    int status = m_port->MakeCurrent();
    if (!ZFailed(status)) status = m_port->Resize(width, height);
    // Only an unchanged size keeps the stored pictures. A failure goes on and drops them as well.
    if (status == kZNothingToDo) return status;
    ResetImageCaches();
    if (CZRTController* controller = m_viewerSet->GetRTController(this))
        controller->SetImageSize(width, height);
    return status;
}

// Goes further than InvalidateAccumulation, which restarts the passes but keeps the stored
// picture: here the pictures go too, as they were made for another size.
void CZViewer3D::ResetImageCaches() {
    InvalidateAccumulation();
    m_stillImage.picture = {};
    m_fade.ForgetPicture();
    m_standIn = {};
}

HWND CZViewer3D::GetWindow() const {
    return m_port ? m_port->GetWindow() : nullptr;
}

void CZViewer3D::GetPortSize(int* width, int* height) const {
    *width = m_port ? m_port->GetWidth() : 0;
    *height = m_port ? m_port->GetHeight() : 0;
}

void CZViewer3D::SetMouseCapture(bool capture) {
    if (m_owner) m_owner->SetMouseCapture(capture);
}

bool CZViewer3D::IsPointOpaque(const POINT& point) const {
    return !m_port || m_port->IsPointOpaque(point.x, point.y);
}

// ---- When to draw

bool CZViewer3D::IsReadyToDraw() const {
    return CZViewer::IsReadyToDraw() && GetCamera();
}

// ---- The camera, and the settings that it holds for the viewer

CZCamera* CZViewer3D::GetCamera() const {
    // The cast is unchecked and relies on m_camera holding nothing but a camera, as SetCamera's
    // parameter ensures.
    return static_cast<CZCamera*>(m_camera.GetEntity());
}

void CZViewer3D::SetCamera(CZCamera* camera) {
    m_camera.SetEntity(camera);
    InvalidateAccumulation();
    // The controller is told of a null camera too, so that it doesn't keep the old one. The viewer
    // set is tested because it is null before Init and after Release.
    if (CZRTController* controller = m_viewerSet ? m_viewerSet->GetRTController(this) : nullptr)
        controller->SetCamera(camera);
    if (!camera) return;
    m_fade.Settle(camera->GetViewMode());
    if (m_port) m_port->ResetClipRect();
    m_standIn.pixels.clear();
}

void CZViewer3D::InvalidateAccumulation() {
    m_stillImage.passCount = 0;
    m_frameStamp = 0;
}

void CZViewer3D::SetBackgroundColor(const CZColor& color) {
    if (GetCamera()) GetCamera()->SetBackgroundColor(color);
}

CZColor CZViewer3D::GetBackgroundColor() const {
    return GetCamera() ? GetCamera()->GetBackgroundColor() : CZColor(0, 0, 0, 1);
}

void CZViewer3D::SetDisplayFlags(unsigned mask) {
    if (GetCamera()) GetCamera()->SetDisplayFlag(mask, true);
}

void CZViewer3D::ClearDisplayFlags(unsigned mask) {
    if (GetCamera()) GetCamera()->SetDisplayFlag(mask, false);
}

void CZViewer3D::ToggleDisplayFlags(unsigned mask) {
    CZCamera* camera = GetCamera();
    if (!camera) return;
    // Read once, before either change, so that the second call doesn't clear what the first has
    // set. With flags 0110 and mask 0011, bit 0001 is set and 0010 cleared, which leaves 0101.
    const unsigned flags = camera->GetDisplayOptions().displayFlags;
    camera->SetDisplayFlag(mask & ~flags, true);
    camera->SetDisplayFlag(mask & flags, false);
}

void CZViewer3D::EnableClipBox() {
    if (GetCamera()) GetCamera()->SetClipOn(true);
}

// ---- What is drawn

CZWorld* CZViewer3D::GetCurrentWorld() const {
    return m_universe ? m_universe->GetCurrentWorld() : nullptr;
}

int CZViewer3D::GetObjectCount() const {
    const CZWorld* world = GetCurrentWorld();
    return world ? world->GetObjects().GetCount() : 0;
}

CZObject* CZViewer3D::GetObject(int index) const {
    const CZWorld* world = GetCurrentWorld();
    return world && index >= 0 && index < world->GetObjects().GetCount() ? world->GetObjects().GetAt(index)
                                                                         : nullptr;
}

CZCameraOptions* CZViewer3D::PrepareOptions(int passIndex) {
    // Needs a camera, so callers test for one first, as Pick does. The values are written into the
    // options that the camera hands out and have to be prepared again for each pass.
    CZCameraOptions* options = GetCamera()->GetDisplaySettings();
    options->hasTimeline = m_framework->HasTimeline();
    options->inTimeline = m_framework->IsTimelineMode();
    options->passIndex = passIndex;
    options->defaultMaterial = m_viewerSet->GetDefaultMaterial();
    CZWorld* world = GetCurrentWorld();
    options->worldViewMode = world ? int(world->GetRenderSettings().m_viewMode) : int(kZViewByMaterial);
    return options;
}

// Call it only with a camera set, as there is no test for null.
bool CZViewer3D::IsRayTracing() const {
    return GetCamera()->IsInWorld() && GetCamera()->GetViewMode() == kZViewRayTraced;
}

// ---- Picking

void CZViewer3D::Pick(int mode, int x, int y, int width, int height) {
    CZPicker* picker = m_viewerSet ? m_viewerSet->GetPicker() : nullptr;
    if (!picker) return;
    if (!GetCamera()) {
        // Nothing is visible, and the objects of the last pick may be deleted.
        picker->Reset();
        return;
    }
    // The pick mode travels as the pass index. Coordinates and sizes must fit 16 bits: an x of
    // 40000 would arrive as -25536.
    picker->Pick(this, PrepareOptions(mode), int16_t(x), int16_t(y), int16_t(width), int16_t(height));
}

// The picker belongs to the viewer set, so this is the result of its last pick, even if another
// viewer asked for it.
CZObject* CZViewer3D::GetPickedObject() const {
    CZPicker* picker = m_viewerSet ? m_viewerSet->GetPicker() : nullptr;
    return picker ? picker->GetObjectWithMostPixels() : nullptr;
}

CZEntityPtrFArray* CZViewer3D::GetPickList() {
    CZPicker* picker = m_viewerSet ? m_viewerSet->GetPicker() : nullptr;
    return picker ? picker->GetEntityList() : nullptr;
}

// ---- The viewer's settings in a stream

int CZViewer3D::WriteSettings(CZOStream& stream) {
    // The first flag holds the place of the old grid, so that ReadSettings finds the camera flag
    // second.
    int status = stream.WriteBools2(false, GetCamera() != nullptr);
    return ZFailed(status) || !GetCamera() ? status : m_viewerSet->WriteViewerCamera(stream, this);
}

int CZViewer3D::ReadSettings(CZIStream& stream) {
    // Old viewers had a grid of reference lines.
    bool hasGrid = false, hasCamera = false;
    int status = stream.ReadBools2(&hasGrid, &hasCamera);
    if (!ZFailed(status) && hasGrid) {
        // Read only to move the stream past the record; the bytes are dropped.
        char grid[kGridRecordSize];
        status = stream.ReadBytes(grid, sizeof grid);
    }
    if (!ZFailed(status) && hasCamera) status = m_viewerSet->ReadViewerCamera(stream, this);
    // Runs after a failed read as well, so that the viewer can still get a camera; the caller
    // receives the read's status either way.
    if (!GetCamera()) m_viewerSet->ShowFirstCamera(this);
    return status;
}
