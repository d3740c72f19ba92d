// The cameras of the viewer set: those of the scene, which of them are shown, and the clip box.
#include <algorithm>

#include "entity/processor.h"
#include "framework/framework.h"
#include "framework/update_scheduler.h"
#include "framework/viewer3d.h"
#include "framework/viewer_set.h"
#include "scene/camera.h"
#include "scene/camera_follower.h"
#include "scene/clip_box.h"
#include "scene/full_ks.h"
#include "scene/world.h"

// ---- Cameras of the scene

void CZViewerSet::AddSceneCamera(CZCamera* camera) {
    // A camera that brings its own clip box keeps it, and one without takes the box in use. While
    // m_clipBox is empty, a box brought this way can be the one GetClipBox() finds for later
    // cameras.
    if (!camera->GetClipBox() && GetClipBox()) camera->SetClipBox(GetClipBox());
    m_sceneCameras.push_back(camera);
    // The camera that enters an empty list becomes the one the cursor follows, unless the set made
    // it for its own use.
    if (m_sceneCameras.size() == 1 && !IsOwnCamera(camera)) RetargetCursorUpdaters(camera);
}

void CZViewerSet::RemoveSceneCamera(CZCamera* camera) {
    // The scene's cursor follows the camera that the user looks through.
    const bool wasFollowed =
        camera == GetFirstCamera() || (GetActiveViewer() && GetActiveViewer()->GetCamera() == camera);
    auto found = std::find(m_sceneCameras.rbegin(), m_sceneCameras.rend(), camera);
    if (found == m_sceneCameras.rend()) return;
    // erase() needs a forward iterator, and base() points one element past the one a reverse
    // iterator stands for, hence the extra step. With the camera at index 2 of four, found is
    // rbegin() + 1 and next(found).base() is begin() + 2.
    m_sceneCameras.erase(std::next(found).base());

    // Viewers that used it switch to the first remaining camera. The measurement viewer moves its camera, so
    // it never shares one.
    CZCamera* replacement = GetFirstCamera();
    for (CZViewer3D* viewer : m_viewers) {
        if (viewer->GetCamera() != camera) continue;
        DetachViewerCamera(viewer);
        if (replacement && viewer->GetTypeId() != kZClassMeasurementViewer)
            SetViewerCamera(viewer, replacement);
    }
    camera->SetClipBox(nullptr);
    // wasFollowed had to be worked out before the erase, because GetFirstCamera() gives another
    // camera afterwards. With no camera left, the followers are given null.
    if (wasFollowed) RetargetCursorUpdaters(replacement);
}

// Cameras that the set made for measuring or layer images are in the same list, so they are passed
// over here.
CZCamera* CZViewerSet::GetFirstCamera() const {
    auto found = std::find_if(m_sceneCameras.begin(), m_sceneCameras.end(),
                              [this](const CZCamera* camera) { return !IsOwnCamera(camera); });
    return found == m_sceneCameras.end() ? nullptr : *found;
}

CZCamera* CZViewerSet::FindCameraByName(const char* name) const {
    if (!name || !*name) return nullptr;
    for (CZCamera* camera : m_sceneCameras) {
        if (strcmp(camera->GetName(), name) == 0) return camera;
    }
    return nullptr;
}

// Builds a kinematic state first, then a camera that uses it, and puts both into the current
// world. Without a source they keep their initial settings. If either can't be created, the result
// is null and the holder keeps what it had.
CZCamera* CZViewerSet::CreateOwnCamera(CZEntityAddr* holder, CZCamera* source) {
    auto state = static_cast<CZFullKS*>(m_framework->CreateProperty(kZClassFullKS));
    if (!state) return nullptr;
    if (source && source->GetKS()) state->CopyFrom(source->GetKS());
    state->MarkLoaded();
    m_framework->AddPropertyToCurrentWorld(state);

    auto camera = static_cast<CZCamera*>(m_framework->CreateObject(kZClassCamera));
    if (!camera) return nullptr;
    if (source) camera->CopySettingsFrom(*source);
    camera->SetKinematicState(state, false);
    camera->MarkLoaded();
    // The holder is filled before the camera enters the world, so IsOwnCamera() recognises it from
    // the moment it is added.
    holder->SetEntity(camera);
    m_framework->AddObjectToCurrentWorld(camera);
    return camera;
}

bool CZViewerSet::IsOwnCamera(const CZCamera* camera) const {
    return camera == m_measurementCamera.GetEntity() || camera == m_multiLayerCamera.GetEntity();
}

// ---- The cameras of viewers

void CZViewerSet::ShowFirstCamera(CZViewer3D* viewer) {
    if (CZCamera* camera = GetFirstCamera()) SetViewerCamera(viewer, camera);
}

void CZViewerSet::SetViewerCamera(CZViewer3D* viewer, CZCamera* camera) {
    DetachViewerCamera(viewer);
    viewer->SetCamera(camera);
    // A null camera just leaves the viewer without one. A camera outside the world isn't in the
    // scene's list, so it is remembered separately for the clip box to reach it.
    if (camera && !camera->IsInWorld()) AddPrivateCamera(camera);
    if (CZUpdateScheduler* scheduler = m_framework->GetUpdateScheduler()) {
        scheduler->RequestUpdate();
        scheduler->RequestRedraw();
    }
}

// The camera of a program's own view belongs to no scene, but is clipped like the others.
void CZViewerSet::AddPrivateCamera(CZCamera* camera) {
    if (!camera->GetClipBox()) camera->SetClipBox(GetClipBox());
    // Drops holders whose camera is gone, and an earlier entry for this camera, so each private
    // camera is listed once.
    std::erase_if(m_privateCameras, [camera](const auto& known) {
        return !known->GetEntity() || known->GetEntity() == camera;
    });
    m_privateCameras.push_back(std::make_unique<CZEntityAddr>(camera));
}

void CZViewerSet::SwitchViewerCamera(CZViewer3D* viewer, CZCamera* camera) {
    SetViewerCamera(viewer, camera);
    RetargetCursorUpdaters(camera);
}

void CZViewerSet::DetachViewerCamera(CZViewer3D* viewer) {
    if (viewer && viewer->GetCamera()) viewer->SetCamera(nullptr);
}

void CZViewerSet::RetargetCursorUpdaters(CZCamera* camera) {
    CZWorld* world = GetCurrentWorld();
    if (!world) return;
    for (CZProcessor* processor : world->GetProcessors()) {
        if (processor->GetTypeId() != kZClass3DCursorUpdater) continue;
        auto follower = dynamic_cast<IZCameraFollower*>(processor);
        // Followers that already have this camera are left alone.
        if (follower && follower->GetFollowedCamera() != camera) follower->FollowCamera(camera);
    }
}

// ---- The clip box

CZClipBox* CZViewerSet::GetClipBox() const {
    // The box set through SetClipBox() wins; otherwise the scene's cameras are asked from the
    // newest to the oldest, then the private ones.
    if (CZEntity* box = m_clipBox.GetEntity()) return static_cast<CZClipBox*>(box);
    for (auto camera = m_sceneCameras.rbegin(); camera != m_sceneCameras.rend(); ++camera) {
        if (CZClipBox* box = (*camera)->GetClipBox()) return box;
    }
    for (const auto& known : m_privateCameras) {
        auto* camera = static_cast<CZCamera*>(known->GetEntity());
        if (camera && camera->GetClipBox()) return camera->GetClipBox();
    }
    return nullptr;
}

void CZViewerSet::SetClipBox(CZClipBox* box) {
    // Replaces boxes that cameras brought themselves, too. Null clears the holder and the listed
    // cameras, so GetClipBox() then finds nothing.
    m_clipBox.SetEntity(box);
    for (CZCamera* camera : m_sceneCameras) camera->SetClipBox(box);
    for (const auto& known : m_privateCameras)
        if (auto* camera = static_cast<CZCamera*>(known->GetEntity())) camera->SetClipBox(box);
}
