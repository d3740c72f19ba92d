/*
 * Keeps the viewers of one framework together with their ray tracing controllers, the picker and
 * the cameras made for the set's own use. Viewers and controllers stand in two lists that share
 * their indices, so both must grow and shrink together. Controllers, the offscreen viewer and the
 * measurement viewer are made when first asked for. Init must come before the rest, and Shutdown
 * drops the framework last because deleting materials and cameras needs it. The end of the code
 * reads and writes the set's small part of a stream and each viewer's choice of camera.
 */
#include "framework/viewer_set.h"

#include <algorithm>

#include "core/persist_context.h"
#include "core/status.h"
#include "framework/framework.h"
#include "framework/measurement_viewer.h"
#include "framework/offscreen_viewer.h"
#include "framework/picker.h"
#include "framework/update_scheduler.h"
#include "material/material.h"
#include "raytracer/rt_controller.h"
#include "scene/camera.h"
#include "scene/full_ks.h"
#include "scene/universe.h"
#include "scene/world.h"

CZViewerSet::CZViewerSet() = default;
CZViewerSet::~CZViewerSet() = default;

void CZViewerSet::Init(CZFramework* framework, IZViewerHook* hook) {
    m_framework = framework;
    m_hook = hook;

    // The material for overlay lines contrasts with the background.
    m_contrastMaterial = static_cast<CZMaterial*>(framework->CreateProperty(kZClassMaterial));
    // Creation can fail; the other users of this material test for null too.
    if (m_contrastMaterial) {
        m_contrastMaterial->SetDefaultFlag(false);
        m_contrastMaterial->SetActiveColor({1, 1, 1, 1});
    }

    // A passive framework gets no picker, so m_picker can be null for the whole life of the set.
    if (!framework->IsPassive()) {
        m_picker = std::make_unique<CZPicker>();
        m_picker->Bind(framework, this);
    }
}

void CZViewerSet::PrepareShutdown() {
    m_shuttingDown = true;
    DeleteViewer(FindViewerByType(kZClassMeasurementViewer));
    DeleteViewer(FindViewerByType(kZClassOffscreenViewer));
    // If one of the two deleted viewers was active, RemoveViewer has already cleared this pointer.
    if (m_activeViewer) RequestEarlyFinish(GetRTController(m_activeViewer));
}

void CZViewerSet::Shutdown() {
    if (m_contrastMaterial) m_framework->DeleteProperty(m_contrastMaterial);
    m_contrastMaterial = nullptr;
    // The controller was bound to this set, so it is unbound before it is destroyed.
    if (m_multiLayerController) m_multiLayerController->Unbind();
    m_multiLayerController.reset();

    // Cameras that remain here have outlived their worlds. Deleting one removes it from the list.
    while (!m_sceneCameras.empty()) {
        CZCamera* camera = m_sceneCameras.back();
        m_framework->DeleteObject(camera, false);
        // If the deletion left the camera in the list, it is taken out here; otherwise the loop
        // would meet it again and never end.
        if (!m_sceneCameras.empty() && m_sceneCameras.back() == camera) m_sceneCameras.pop_back();
    }
    m_privateCameras.clear();
    m_clipBox.Detach();
    if (m_picker) m_picker->Unbind();
    m_picker.reset();
    // From here on GetCurrentWorld returns null instead of reaching for the universe.
    m_framework = nullptr;
    m_hook = nullptr;
}

CZWorld* CZViewerSet::GetCurrentWorld() const {
    return m_framework ? m_framework->GetUniverse()->GetCurrentWorld() : nullptr;
}

// ---- Viewers

void CZViewerSet::AddViewer(CZViewer3D* viewer) {
    viewer->SetHook(m_hook);
    m_viewers.push_back(viewer);
    // An empty place keeps both lists equally long; GetOrCreateRTController fills it when needed.
    m_rtControllers.push_back(nullptr);
}

// Forgets a viewer without deleting it. The active and rendering pointers are cleared even if the
// viewer isn't in the list.
void CZViewerSet::RemoveViewer(CZViewer3D* viewer) {
    if (m_activeViewer == viewer) m_activeViewer = nullptr;
    if (m_renderingViewer == viewer) m_renderingViewer = nullptr;
    // Ends a running render while the viewer is still listed, and gives the index that both
    // erasures need.
    int index = ReleaseRTController(viewer);
    if (index < 0) return;
    m_viewers.erase(m_viewers.begin() + index);
    m_rtControllers.erase(m_rtControllers.begin() + index);
    DetachViewerCamera(viewer);
}

// Takes null, so the result of FindViewerByType can be passed directly. The viewer leaves the
// lists before it is released, so the set keeps no pointer to a deleted one.
void CZViewerSet::DeleteViewer(CZViewer3D* viewer) {
    if (!viewer) return;
    RemoveViewer(viewer);
    viewer->Release();
    delete viewer;
}

int CZViewerSet::FindViewer(const CZViewer3D* viewer) const {
    auto found = std::find(m_viewers.begin(), m_viewers.end(), viewer);
    return found == m_viewers.end() ? -1 : int(found - m_viewers.begin());
}

CZViewer3D* CZViewerSet::FindViewerByType(int typeId) const {
    for (CZViewer3D* viewer : m_viewers) {
        if (viewer->GetTypeId() == typeId) return viewer;
    }
    return nullptr;
}

// A viewer that isn't ready is hidden from callers but stays remembered, and is returned again
// once it is ready.
CZViewer3D* CZViewerSet::GetActiveViewer() const {
    return m_activeViewer && m_activeViewer->IsReady() ? m_activeViewer : nullptr;
}

void CZViewerSet::SetActiveViewer(CZViewer3D* viewer) {
    if (viewer == m_activeViewer) return;
    // The old viewer loses its mark before the new one gets it, so the set never marks two at
    // once.
    if (m_activeViewer) m_activeViewer->ClearActiveMark();
    m_activeViewer = viewer;
    if (viewer) viewer->SetActiveMark();
    if (m_framework->GetUpdateScheduler()) m_framework->GetUpdateScheduler()->UpdateTimerPeriod();
}

CZViewer3D* CZViewerSet::GetRenderingViewer() const {
    return m_renderingViewer && m_renderingViewer->IsReady() ? m_renderingViewer : nullptr;
}

void CZViewerSet::SetRenderingViewer(CZViewer3D* viewer) {
    m_renderingViewer = viewer;
}

// The viewer is made on the first call and found by its type afterwards. It belongs to the set,
// and PrepareShutdown deletes it.
CZOffscreenViewer* CZViewerSet::GetOffscreenViewer() {
    if (CZViewer3D* viewer = FindViewerByType(kZClassOffscreenViewer))
        return static_cast<CZOffscreenViewer*>(viewer);
    auto viewer = new CZOffscreenViewer;
    viewer->Init(false, m_framework);
    AddViewer(viewer);
    return viewer;
}

CZMeasurementViewer* CZViewerSet::GetMeasurementViewer() {
    if (!GetCurrentWorld()) return nullptr;
    auto viewer = static_cast<CZMeasurementViewer*>(FindViewerByType(kZClassMeasurementViewer));
    if (!viewer) {
        viewer = new CZMeasurementViewer;
        viewer->Init(false, m_framework);
        AddViewer(viewer);
    }

    // The camera is deleted together with the world in which it was made.
    if (!viewer->GetCamera()) {
        CZCamera* camera = CreateOwnCamera(&m_measurementCamera, nullptr);
        // The viewer stays in the list without a camera, and the next call tries again.
        if (!camera) return nullptr;
        camera->SetViewMode(kZViewFlat);
        SetViewerCamera(viewer, camera);
    }
    return viewer;
}

void CZViewerSet::SetDisplayFlags(unsigned mask, bool on) {
    for (CZViewer3D* viewer : m_viewers) {
        on ? viewer->SetDisplayFlags(mask) : viewer->ClearDisplayFlags(mask);
    }
}

// Several viewers can share a camera; one that draws is enough.
bool CZViewerSet::IsCameraShown(const CZCamera* camera) const {
    return std::any_of(m_viewers.begin(), m_viewers.end(), [camera](const CZViewer3D* viewer) {
        return viewer->GetCamera() == camera && viewer->IsDrawingEnabled();
    });
}

void CZViewerSet::UpdateContrastMaterial(const CZColor& background) {
    if (!m_contrastMaterial) return;
    // All three channels must be bright: (0.8, 0.8, 0.8) gets black lines, but yellow (1, 1, 0)
    // keeps white ones because its blue is 0.
    bool isBright = background.r > 0.7f && background.g > 0.7f && background.b > 0.7f;
    m_contrastMaterial->SetActiveColor(isBright ? CZColor(0, 0, 0, 1) : CZColor(1, 1, 1, 1));
}

// ---- Ray tracing

int CZViewerSet::GetHardwareThreads() const {
    return m_framework->GetThreadingSettings()->hardwareThreads;
}

int CZViewerSet::GetWorkerThreads() const {
    return m_framework->GetThreadingSettings()->workerThreads;
}

int CZViewerSet::GetAlignment() const {
    return m_framework->GetThreadingSettings()->allocationAlignment;
}

// Null means either that the viewer isn't in the set or that it has no controller yet.
CZRTController* CZViewerSet::GetRTController(const CZViewer3D* viewer) const {
    int index = FindViewer(viewer);
    return index < 0 ? nullptr : m_rtControllers[index].get();
}

// The controller remains the set's property, and the pointer is valid until ReleaseRTController is
// called for the viewer.
CZRTController* CZViewerSet::GetOrCreateRTController(CZViewer3D* viewer) {
    int index = FindViewer(viewer);
    if (index < 0) return nullptr;
    auto& controller = m_rtControllers[index];
    if (!controller) {
        controller = std::make_unique<CZRTController>();
        controller->Bind(this);
    }
    return controller.get();
}

int CZViewerSet::ReleaseRTController(CZViewer3D* viewer) {
    int index = FindViewer(viewer);
    if (index < 0) return kZFailed;
    // The render is stopped before the controller loses its set and is destroyed. The empty place
    // stays in the list, so the other indices don't move and a new controller can be made later.
    if (auto& controller = m_rtControllers[index]) {
        controller->StopRender();
        controller->Unbind();
        controller.reset();
    }
    return index;
}

void CZViewerSet::ReleaseAllRTControllers() {
    for (CZViewer3D* viewer : m_viewers) ReleaseRTController(viewer);
}

CZRTController* CZViewerSet::GetMultiLayerRTController() {
    if (!GetCurrentWorld()) return nullptr;
    if (!m_multiLayerController) {
        m_multiLayerController = std::make_unique<CZRTController>();
        m_multiLayerController->Bind(this);
        // A new controller has no camera yet. Detaching the old one makes the block below run and
        // supply both camera and size.
        m_multiLayerCamera.Detach();
    }

    // Start with the active viewer's camera and size. The camera is deleted together with its world.
    if (!m_multiLayerCamera.GetEntity()) {
        // The controller must let go of the deleted camera before a new one is made.
        m_multiLayerController->SetCamera(nullptr);
        CZViewer3D* viewer = GetActiveViewer();
        int width = 0, height = 0;
        if (viewer) viewer->GetPortSize(&width, &height);
        CZCamera* source = viewer ? viewer->GetCamera() : nullptr;
        CZCamera* camera = CreateOwnCamera(&m_multiLayerCamera, source ? source : GetFirstCamera());
        // Without an active viewer the size is 0 by 0, which becomes 1 by 1.
        m_multiLayerController->SetViewProperties(std::max(width, 1), std::max(height, 1), camera);
    }
    return m_multiLayerController.get();
}

void CZViewerSet::EnterRayTracingView() {
    CZViewer3D* viewer = GetActiveViewer();
    if (viewer && viewer->GetCamera()) viewer->GetCamera()->SetViewMode(kZViewRayTraced);
}

void CZViewerSet::LeaveRayTracingView() {
    CZViewer3D* viewer = GetActiveViewer();
    // A mode chosen in the meantime is left as it is; only a view that is still ray traced goes
    // back to flat.
    if (viewer && viewer->GetCamera() && viewer->GetCamera()->GetViewMode() == kZViewRayTraced)
        viewer->GetCamera()->SetViewMode(kZViewFlat);
}

void CZViewerSet::RequestEarlyFinish(CZRTController* controller) {
    if (controller) controller->ForceEarlyComplete();
}

// ---- The set's part of a stream

int CZViewerSet::WriteData(CZOStream& stream) {
    // The kind 0 has no block after it, so ReadData stops after this one number.
    return stream.WriteInt(0);
}

int CZViewerSet::ReadData(CZIStream& stream) {
    // A kind of 1 is followed by a block of settings for authors: skip it.
    int kind = 0;
    int status = stream.ReadInt(&kind);
    if (ZFailed(status) || kind != 1) return status;
    int length = 0;
    status = stream.ReadInt(&length);
    if (ZFailed(status)) return status;
    // The length counts from just after its own field: at position 108 with a length of 40,
    // reading goes on at 148. A negative length would lead backwards and is refused.
    return length < 0 ? int(kZBadStream) : stream.Seek(stream.Tell() + length);
}

// The viewer must have a camera. A flag comes first and tells ReadViewerCamera which of two forms
// follows, so both methods must change together.
int CZViewerSet::WriteViewerCamera(CZOStream& stream, CZViewer3D* viewer) {
    CZCamera* camera = viewer->GetCamera();
    bool isPrivate = !camera->IsInWorld();
    int status = stream.WriteBool(isPrivate);
    if (ZFailed(status)) return status;
    return isPrivate ? stream.WriteInt(camera->GetStreamAddress())
                     : m_framework->WriteEntityRef(stream, camera);
}

int CZViewerSet::ReadViewerCamera(CZIStream& stream, CZViewer3D* viewer) {
    bool isPrivate = false;
    int status = stream.ReadBool(&isPrivate);
    if (ZFailed(status)) return status;

    // A camera outside of all worlds isn't in the stream, so the viewer keeps its own.
    if (isPrivate) {
        int address = 0;
        // The address isn't used, but it must be read so that the stream stands at the next item.
        return stream.ReadInt(&address);
    }
    CZEntity* camera = nullptr;
    status = m_framework->ReadEntityRef(stream, kZClassCamera, &camera);
    // A reference that yields no camera leaves the viewer with the one it has, and isn't an error
    // by itself.
    if (!ZFailed(status) && camera) SetViewerCamera(viewer, static_cast<CZCamera*>(camera));
    return status;
}
