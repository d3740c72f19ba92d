/*
 * Picks objects by drawing the current world once more, with a pick name for each object, and
 * reading back which names left pixels. A pick drops the old results, makes a port current, sets
 * up the camera on it, draws the objects and collects the hits. The two result methods only
 * interpret those hits, so they follow the last pick and stay empty if it failed early. Hits hold
 * plain object pointers, so they must be reset before such an object is deleted and then used.
 */
#include "framework/picker.h"

#include <algorithm>

#include "core/rect.h"
#include "core/status.h"
#include "framework/framework.h"
#include "framework/object_passes.h"
#include "framework/viewer3d.h"
#include "framework/viewer_set.h"
#include "scene/camera.h"
#include "scene/universe.h"
#include "scene/world.h"

namespace {

// The highest kind of pick name that stands for an object.
constexpr int kLastObjectKind = 1;

// Accepts a hit only if it has pixels and its path is a single name of kind 0 or 1. A path of two
// names gives null, even if its first name is an object.
CZObject* GetHitObject(const CZPickHit& hit) {
    bool isObject = hit.pixels > 0 && hit.path.size() == 1 && hit.path[0].kind <= kLastObjectKind;
    return isObject ? hit.path[0].object : nullptr;
}

}  // namespace

void CZPicker::Bind(CZFramework* framework, CZViewerSet* viewerSet) {
    m_framework = framework;
    m_viewerSet = viewerSet;
}

// The memory port goes back through the viewer set, so this must run while that set still exists,
// and before the pointer to it is cleared.
void CZPicker::Unbind() {
    if (m_memoryPort) m_viewerSet->ReleasePort(m_memoryPort);
    m_memoryPort = nullptr;
    Reset();
    m_framework = nullptr;
    m_viewerSet = nullptr;
}

void CZPicker::Reset() {
    m_hits.clear();
    m_entities.RemoveAll();
    m_entitiesValid = false;
}

// ---- Picking

void CZPicker::Pick(CZViewer3D* viewer, CZCameraOptions* options, int x, int y, int width, int height) {
    // Clear the old hits even if this pick fails: their objects may be deleted by now.
    Reset();
    if (!m_framework || !viewer || !viewer->GetPort()) return;
    int clearKind;
    IZGraphPort3D* port = ChoosePort(viewer, &clearKind);
    if (!port) return;
    CZPickRequest request;
    request.mode = options->passIndex;
    request.x = x;
    // The port counts rows from the bottom: with a height of 600, y = 0 becomes 599 and y = 599
    // becomes 0.
    request.y = port->GetHeight() - y - 1;
    request.width = width;
    request.height = height;

    if (!ZFailed(port->BeginPick(request))) {
        CZCamera* camera = options->camera;
        m_viewerSet->SetRenderingViewer(viewer);
        camera->ApplyProjection(port, false);
        port->LoadIdentity();
        camera->ApplyViewRotation(port);
        port->PushMatrix();
        ZShowClipBox(camera, options->HasDisplayFlag(kZDisplayClipBox));

        port->Clear(clearKind, true);
        DrawPickables(*options, port);

        port->PopMatrix();
        ZShowClipBox(camera, true);
        camera->RestoreProjection(port);
        m_viewerSet->SetRenderingViewer(nullptr);
        port->EndPick(&m_hits);
        port->EndFrame(false);
    }

    // Hand the context back to the viewer's own port.
    if (port == m_memoryPort) {
        port->ReleaseCurrent();
        viewer->GetPort()->MakeCurrent();
    }
}

// Uses the viewer's own port if it can draw offscreen, otherwise a memory port of the same size. Makes it
// current.
IZGraphPort3D* CZPicker::ChoosePort(CZViewer3D* viewer, int* clearKind) {
    IZGraphPort3D* own = viewer->GetPort();
    if (own->HasCapability(kZPortOffscreenBuffer)) {
        *clearKind = kZOffscreenPlain;
        return ZFailed(own->MakeCurrent()) ? nullptr : own;
    }

    *clearKind = kZOffscreenNone;
    int width = own->GetWidth(), height = own->GetHeight();
    // Created once, then kept for later picks and resized to the viewer at hand.
    if (!m_memoryPort) {
        m_memoryPort = m_viewerSet->CreateMemoryPort(width, height);
        if (!m_memoryPort) return nullptr;
        // Dithering and smoothing would alter colours, and a pixel would no longer match the
        // colour of its object.
        m_memoryPort->DisableDither();
        m_memoryPort->DisablePointSmooth();
        m_memoryPort->DisableLineSmooth();
    }
    if (ZFailed(m_memoryPort->MakeCurrent())) return nullptr;
    if (ZFailed(m_viewerSet->ResizeMemoryPort(m_memoryPort, width, height))) return nullptr;
    return m_memoryPort;
}

void CZPicker::DrawPickables(const CZCameraOptions& options, IZGraphPort3D* port) {
    const CZUniverse* universe = m_framework->GetUniverse();
    const CZWorld* world = universe->GetCurrentWorld();
    if (universe->GetWorldCount() != 1 || !world) return;
    const bool internalView = ZIsInternalView(options);

    // One level is enough: each object overwrites name 0, which yields the single-name paths that
    // GetHitObject expects.
    port->PushPickName();
    for (CZObject* object : world->GetObjects()) {
        const bool visible = object->GetKS() && object->IsPickable() &&
                             ZIsObjectVisible(options, object, ZIsObjectSelected(object), internalView);
        // Set for skipped objects too, so that no mark from an earlier drawing remains.
        object->SetMark(kZMarkDrawn, visible);
        if (!visible) continue;

        CZObjectPlace place(options, object, port);
        port->SetPickName(0, object);
        object->Draw(options, port);
    }
    port->PopPickName();
}

// ---- Results

CZObject* CZPicker::GetObjectWithMostPixels() const {
    CZObject* best = nullptr;
    uint32_t mostPixels = 0;
    for (const CZPickHit& hit : m_hits) {
        CZObject* object = GetHitObject(hit);
        // With 40, 70 and 70 pixels, the second hit wins, as the third isn't larger.
        if (!object || hit.pixels <= mostPixels) continue;
        best = object;
        mostPixels = hit.pixels;
    }
    return best;
}

// Built on the first call after a pick, then reused. The caller gets the picker's own array, which
// the next Pick or Reset empties.
CZEntityPtrFArray* CZPicker::GetEntityList() {
    if (!m_entitiesValid) {
        m_entities.RemoveAll();
        m_entities.Reserve(int(m_hits.size()));
        for (const CZPickHit& hit : m_hits) {
            if (CZObject* object = GetHitObject(hit)) m_entities.Add(object);
        }
        m_entitiesValid = true;
    }
    return &m_entities;
}
