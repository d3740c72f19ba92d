// The viewer set's lists of light sources.
#include <algorithm>

#include "core/status.h"
#include "entity/growing_list.h"
#include "framework/framework.h"
#include "framework/viewer_set.h"
#include "geometry/geometry.h"
#include "material/material.h"
#include "scene/shape.h"
#include "scene/world.h"

namespace {

bool IsMesh(const CZGeometry* geometry) {
    return geometry && geometry->IsKindOf(kZClassMeshSurface);
}

// A shape without a material counts as inert, so callers can compare states without checking for
// null.
int GetEmitterState(const CZMaterial* material) {
    return material ? material->GetEmitterState() : int(kZEmitterInert);
}

template <class T>
bool Contains(const std::vector<T*>& list, const T* element) {
    return std::find(list.begin(), list.end(), element) != list.end();
}

}  // namespace

// ---- Lights

void CZViewerSet::AddLight(CZObject* light) {
    bool isDirectional = light->IsKindOf(kZClassDirectionalLight);
    // Keeps directional lights behind all others. With a lamp and a sun listed as [lamp, sun], a
    // second lamp gives [lamp2, lamp, sun], and a second sun goes to the very end.
    m_lights.insert(isDirectional ? m_lights.end() : m_lights.begin(), light);
}

void CZViewerSet::RemoveLight(CZObject* light) {
    std::erase(m_lights, light);
}

// ---- Shapes

void CZViewerSet::AddShape(CZShape* shape) {
    PlaceShape(shape);
}

// Tries both lists, because the material may have changed since the shape was placed and no longer
// tells which one holds it.
void CZViewerSet::RemoveShape(CZShape* shape) {
    RemoveEmitterShape(shape);
    RemovePortalShape(shape);
}

void CZViewerSet::PlaceShape(CZShape* shape) {
    // Only meshes are listed as sources of light; a shape with other geometry, or none, stays out
    // whatever its material.
    if (!IsMesh(shape->GetGeometry())) return;
    int state = GetEmitterState(shape->GetMaterial());
    if (state == kZEmitterLight) AddEmitterShape(shape);
    if (state == kZEmitterPortal) AddPortalShape(shape);
}

void CZViewerSet::AddEmitterShape(CZShape* shape) {
    if (Contains(m_emitterShapes, shape)) return;
    m_emitterShapes.insert(m_emitterShapes.begin(), shape);
}

void CZViewerSet::RemoveEmitterShape(CZShape* shape) {
    std::erase(m_emitterShapes, shape);
}

void CZViewerSet::AddPortalShape(CZShape* shape) {
    // Portals are ignored while tracking is off, and SetEmitterTracking() collects them when it is
    // turned on.
    if (!m_portalTracking || Contains(m_portalShapes, shape)) return;
    m_portalShapes.insert(m_portalShapes.begin(), shape);
}

void CZViewerSet::RemovePortalShape(CZShape* shape) {
    std::erase(m_portalShapes, shape);
}

int CZViewerSet::OnShapeMaterialChanged(CZShape* shape, CZMaterial* oldMaterial) {
    // Shapes that aren't in a world yet are added when they enter one.
    if (shape->GetWorldIndex() == kZNoWorld) return kZNothingToDo;
    // Compares states, not materials: swapping one light-giving material for another keeps the
    // shape's place in the list.
    if (GetEmitterState(oldMaterial) == GetEmitterState(shape->GetMaterial())) return kZNothingToDo;
    RemoveShape(shape);
    PlaceShape(shape);
    return kZDone;
}

int CZViewerSet::OnShapeGeometryChanged(CZShape* shape, CZGeometry* oldGeometry) {
    if (shape->GetWorldIndex() == kZNoWorld || !shape->GetMaterial()) return kZNothingToDo;
    bool isMesh = IsMesh(shape->GetGeometry());
    // Only a change between mesh and non-mesh matters, since PlaceShape() accepts nothing but
    // meshes.
    if (isMesh == IsMesh(oldGeometry)) return kZNothingToDo;
    isMesh ? PlaceShape(shape) : RemoveShape(shape);
    return kZDone;
}

int CZViewerSet::OnMaterialEmitterChanged(CZMaterial* material) {
    for (int i = 0; i < material->GetOwnerCount(); ++i) {
        CZEntity* owner = material->GetOwner(i);
        auto* shape = ZCastTo<CZShape>(owner);
        // Owners can be other things than shapes, and shapes outside a world are left out as in
        // OnShapeMaterialChanged().
        if (!shape || shape->GetWorldIndex() == kZNoWorld) continue;
        // Removal comes first, as the shape may have to move from one list to the other.
        RemoveShape(shape);
        PlaceShape(shape);
    }
    return kZDone;
}

void CZViewerSet::SetEmitterTracking(bool emitters, bool portals) {
    // Either flag turns portal tracking on. Emitter shapes are listed regardless of both.
    m_portalTracking = emitters || portals;
    if (!m_portalTracking) {
        while (!m_portalShapes.empty()) RemovePortalShape(m_portalShapes.back());
        return;
    }
    // Portal shapes that came while tracking was off were skipped, so they are looked up through
    // the owners of portal materials. Shapes already listed aren't added twice, so repeated calls
    // do no harm.
    ZForEachFromEnd(m_materials.GetArray(), [this](CZMaterial* material) {
        if (material->GetEmitterType() != kZEmitterPortal) return;
        for (int i = material->GetOwnerCount() - 1; i >= 0; --i) {
            CZEntity* owner = material->GetOwner(i);
            if (auto* shape = ZCastTo<CZShape>(owner); shape && shape->GetWorldIndex() != kZNoWorld)
                PlaceShape(shape);
        }
    });
}
