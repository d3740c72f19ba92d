/*
 * Sorts the objects of a world into those drawn first and the others around a traced picture, and
 * draws each group with the port states it needs. The lists are filled from marks on the objects,
 * so the marks must be up to date before AddTraced and AddOthers run. Drawing then goes from
 * DrawFirst to DrawOthers. kZMarkDrawn is shared scratch state on the objects: it is overwritten
 * here whenever visibility is worked out for a list.
 */
#include "framework/traced_surroundings.h"

#include "framework/frame_lights.h"
#include "framework/object_passes.h"
#include "framework/view_overlay.h"
#include "material/material.h"
#include "render_gl/graph_port.h"
#include "scene/box_helpers.h"
#include "scene/camera.h"
#include "scene/image_object.h"
#include "scene/world.h"

namespace {

// Image objects decide for themselves. For the rest, the material combines its own transparency
// with that of the object; without a material the object's value counts alone.
bool IsTransparent(const CZCameraOptions& options, CZObject* object) {
    if (object->IsImageObject()) return static_cast<CZImageObject*>(object)->IsTransparent();
    const CZMaterial* material = ZGetObjectMaterial(options, object);
    float transparency = object->GetEffectiveTransparency();
    return (material ? material->GetMaxTransparency(transparency) : transparency) >= kZBarelyTransparent;
}

void MarkVisible(const CZCameraOptions& options, const CZObjectPtrFArray& list) {
    for (CZObject* object : list)
        object->SetMark(kZMarkDrawn, ZIsObjectVisible(options, object, false, false));
}

void DrawTransparent(IZGraphPort3D* port, CZObjectPasses* passes, const CZObjectPtrFArray& list) {
    if (list.GetCount() == 0) return;
    // These states stay set on return, so callers hold a CZPortStates around the call. With depth
    // writes off, a transparent surface can't hide what is drawn after it.
    port->SetTransparency(true);
    port->DisableDepthWrite();
    passes->DrawObjectList(list);
}

// Whether the traced picture shows the whole object, so that it can hide others.
bool HidesOthers(const CZCameraOptions& options, CZObject* object) {
    // A transparent object must not leave its depth behind, or it would hide things that should
    // show through it.
    return object->HasMark(kZMarkInShapeList) && object->IsVisible() && !IsTransparent(options, object) &&
           options.camera->IsShapeInView(object);
}

}  // namespace

// ---- Collecting the objects

void CZTracedSurroundings::Sorted::Add(const CZCameraOptions& options, CZObject* object) {
    (object->IsBillboard() ? texts : IsTransparent(options, object) ? transparent : opaque).Append(object);
}

void CZTracedSurroundings::AddTraced(const CZWorld& world) {
    for (CZObject* object : world.GetObjects()) {
        if (object->HasMark(kZMarkInShapeList)) m_first.Append(object);
    }
}

void CZTracedSurroundings::AddOthers(const CZCameraOptions& options, const CZWorld& world) {
    for (CZObject* object : world.GetObjects()) {
        if (object->HasMark(kZMarkRayTraced) && !object->HasMark(kZMarkInShapeList))
            m_others.Add(options, object);
    }
    // The order holds only for the present camera position, so the lists have to be collected
    // again once the camera moves.
    ZSortObjectsByCameraDistance(&m_others.transparent, options.camera);
}

bool CZTracedSurroundings::IsEmpty() const {
    return !m_first.GetCount() && !m_others.opaque.GetCount() && !m_others.transparent.GetCount() &&
           !m_others.texts.GetCount();
}

// ---- Drawing them

void CZTracedSurroundings::DrawFirst(const CZCameraOptions& options, IZGraphPort3D* port,
                                     CZObjectPasses* passes) const {
    if (m_first.GetCount() == 0) return;
    CZPortStates states(port);
    // Batched modes take the whole list at once, without sorting it by transparency or marking
    // visibility.
    if (ZIsBatchedMode(ZGetDrawnViewMode(options))) {
        passes->DrawBatched(m_first);
        return;
    }

    // Split here and not while collecting, because m_first can also be filled directly through
    // GetFirst.
    Sorted parts;
    MarkVisible(options, m_first);
    for (CZObject* object : m_first) {
        if (object->HasMark(kZMarkDrawn)) parts.Add(options, object);
    }
    ZSortObjectsByCameraDistance(&parts.transparent, options.camera);
    if (ZViewModeUsesLights(options)) port->SetLighting(true);
    // Opaque objects go first to lay down the depths that transparent ones are tested against;
    // texts go on top at the end.
    passes->DrawListSolid(parts.opaque);
    DrawTransparent(port, passes, parts.transparent);
    passes->DrawListSolid(parts.texts);
}

void CZTracedSurroundings::DrawOthers(const CZCameraOptions& options, IZGraphPort3D* port,
                                      CZObjectPasses* passes, CZProcessor* pending) const {
    {
        CZPortStates states(port);
        DrawTransparent(port, passes, m_others.transparent);
    }
    // Lets through what lies at exactly the depth already stored, such as a curve on a surface.
    port->SetDepthFunc(kZDepthLessEqual);
    for (const CZObjectPtrFArray* list : {&m_others.opaque, &m_others.texts}) {
        MarkVisible(options, *list);
        passes->DrawListSolid(*list);
    }
    ZDrawInteractiveFeedback(options, port, pending);
    port->SetDepthFunc(kZDepthLess);
}

void ZDrawDepthOnly(const CZCameraOptions& options, IZGraphPort3D* port, const CZWorld& world) {
    // Comes before the clear and the drawing, so that neither touches the colors of the picture
    // already shown.
    port->DisableColorWrite();
    port->Clear(kZOffscreenNone, true);
    for (CZObject* object : world.GetObjects()) {
        const bool hidesOthers = HidesOthers(options, object);
        // Set for skipped objects as well, so that no mark from an earlier pass remains.
        object->SetMark(kZMarkDrawn, hidesOthers);
        if (!hidesOthers) continue;
        CZObjectPlace place(options, object, port);
        port->SetPolygonOffsetEnabled(true);  // objects switch it off
        // Pushes the stored depths slightly back. Something drawn later at the true depth of the
        // same surface then passes the test instead of flickering against it.
        port->SetPolygonOffset(1, 1);
        object->Draw(options, port);
    }
    port->SetPolygonOffsetEnabled(false);
    port->EnableColorWrite();
}
