// What gives light in a scene. Viewers ask for it, and the shading of the fixed pipeline, which keeps what
// it has worked out, is told when some of it moves or changes.
#include <algorithm>

#include "core/status.h"
#include "entity/growing_list.h"
#include "framework/framework.h"
#include "framework/viewer_set.h"
#include "geometry/geometry.h"
#include "material/material.h"
#include "render_gl/graph_port.h"
#include "scene/camera.h"
#include "scene/full_ks.h"
#include "scene/lights.h"
#include "scene/shape.h"
#include "scene/shape_shader.h"
#include "scene/world.h"

namespace {

bool IsMesh(const CZGeometry* geometry) {
    return geometry && geometry->IsKindOf(kZClassMeshSurface);
}

int GetEmitterState(const CZMaterial* material) {
    return material ? material->GetEmitterState() : int(kZEmitterInert);
}

int GetPoseCount(const CZObject* object) {
    return object->GetKS() ? object->GetKS()->GetChangeCount() : 0;
}

int GetLightCount(CZObject* object) {
    if (object->IsLight()) return static_cast<CZLight*>(object)->GetChangeCount();
    const CZMaterial* material = object->GetMaterial();
    return material ? int(material->GetChangeCounter()) : 0;
}

template <class T>
bool Contains(const std::vector<T*>& list, const T* element) {
    return std::find(list.begin(), list.end(), element) != list.end();
}

}  // namespace

// ---- Lights

void CZViewerSet::AddLight(CZObject* light) {
    bool isDirectional = light->IsKindOf(kZClassDirectionalLight);
    m_lights.insert(isDirectional ? m_lights.end() : m_lights.begin(), light);
    AddLightSource(light);
}

void CZViewerSet::RemoveLight(CZObject* light) {
    std::erase(m_lights, light);
    RemoveLightSource(light);
}

void CZViewerSet::AddLightSource(CZObject* object) {
    m_lightSources.push_back({object});
    m_lightsChanged = true;
}

void CZViewerSet::RemoveLightSource(CZObject* object) {
    std::erase_if(m_lightSources, [object](const LightSource& source) { return source.object == object; });
    m_lightsChanged = true;
}

// ---- Shapes

void CZViewerSet::AddShape(CZShape* shape) {
    PlaceShape(shape);
}

void CZViewerSet::RemoveShape(CZShape* shape) {
    RemoveEmitterShape(shape);
    RemovePortalShape(shape);
}

void CZViewerSet::PlaceShape(CZShape* shape) {
    if (!IsMesh(shape->GetGeometry())) return;
    int state = GetEmitterState(shape->GetMaterial());
    if (state == kZEmitterLight) AddEmitterShape(shape);
    if (state == kZEmitterPortal) AddPortalShape(shape);
}

void CZViewerSet::AddEmitterShape(CZShape* shape) {
    if (Contains(m_emitterShapes, shape)) return;
    m_emitterShapes.insert(m_emitterShapes.begin(), shape);
    AddLightSource(shape);
}

void CZViewerSet::RemoveEmitterShape(CZShape* shape) {
    if (std::erase(m_emitterShapes, shape)) RemoveLightSource(shape);
}

void CZViewerSet::AddPortalShape(CZShape* shape) {
    if (!m_portalTracking || Contains(m_portalShapes, shape)) return;
    m_portalShapes.insert(m_portalShapes.begin(), shape);
    AddLightSource(shape);
}

void CZViewerSet::RemovePortalShape(CZShape* shape) {
    if (std::erase(m_portalShapes, shape)) RemoveLightSource(shape);
}

int CZViewerSet::OnShapeMaterialChanged(CZShape* shape, CZMaterial* oldMaterial) {
    // A shape on its way into a world is added when it gets there.
    if (shape->GetWorldIndex() == kZNoWorld) return kZNothingToDo;
    if (GetEmitterState(oldMaterial) == GetEmitterState(shape->GetMaterial())) return kZNothingToDo;
    RemoveShape(shape);
    PlaceShape(shape);
    return kZDone;
}

int CZViewerSet::OnShapeGeometryChanged(CZShape* shape, CZGeometry* oldGeometry) {
    if (shape->GetWorldIndex() == kZNoWorld || !shape->GetMaterial()) return kZNothingToDo;
    bool isMesh = IsMesh(shape->GetGeometry());
    if (isMesh == IsMesh(oldGeometry)) return kZNothingToDo;
    isMesh ? PlaceShape(shape) : RemoveShape(shape);
    return kZDone;
}

int CZViewerSet::OnMaterialEmitterChanged(CZMaterial* material) {
    for (int i = 0; i < material->GetOwnerCount(); ++i) {
        CZEntity* owner = material->GetOwner(i);
        auto* shape = ZCastTo<CZShape>(owner);
        if (!shape || shape->GetWorldIndex() == kZNoWorld) continue;
        RemoveShape(shape);
        PlaceShape(shape);
    }
    return kZDone;
}

void CZViewerSet::SetEmitterTracking(bool emitters, bool portals) {
    m_portalTracking = emitters || portals;
    if (!m_portalTracking) {
        while (!m_portalShapes.empty()) RemovePortalShape(m_portalShapes.back());
        return;
    }
    ZForEachFromEnd(m_materials.GetArray(), [this](CZMaterial* material) {
        if (material->GetEmitterType() != kZEmitterPortal) return;
        for (int i = material->GetOwnerCount() - 1; i >= 0; --i) {
            CZEntity* owner = material->GetOwner(i);
            if (auto* shape = ZCastTo<CZShape>(owner); shape && shape->GetWorldIndex() != kZNoWorld)
                PlaceShape(shape);
        }
    });
}

// ---- Telling the shading

bool CZViewerSet::HasShaderPipeline() const {
    IZGraphPort3D* port = m_framework->GetActiveGraphPort();
    return port && port->UsesShaderPipeline();
}

void CZViewerSet::UpdateEmitterLinks() {
    // GLSL programs work everything out in each frame.
    if (HasShaderPipeline()) return;

    bool lightMoved = false, lightChanged = false, cameraChanged = false;
    auto note = [](int* seen, int count, bool* changed) {
        if (*seen != count) *changed = true;
        *seen = count;
    };
    for (LightSource& source : m_lightSources) {
        note(&source.poseCounter, GetPoseCount(source.object), &lightMoved);
        note(&source.lightCounter, GetLightCount(source.object), &lightChanged);
    }
    for (auto& linked : m_linkedCameras) {
        note(&linked->poseCounter, GetPoseCount(linked->camera), &cameraChanged);
        note(&linked->changeCounter, int(linked->camera->GetProjectionChangeCount()), &cameraChanged);
    }

    if (cameraChanged || lightMoved || lightChanged) RefreshShaders(cameraChanged, lightMoved, lightChanged);
}

void CZViewerSet::RefreshShaders(bool cameraChanged, bool lightMoved, bool lightChanged) {
    CZWorld* world = GetCurrentWorld();
    if (!world || HasShaderPipeline()) return;
    for (CZObject* object : world->GetObjects()) {
        CZShader* shader = object->IsShape() ? static_cast<CZShape*>(object)->GetShader() : nullptr;
        if (!shader) continue;
        if (cameraChanged) shader->SetOutlineFlag(kZOutlineCameraChanged);
        if (lightMoved) shader->SetOutlineFlag(kZOutlineLightMoved);
        if (lightChanged) shader->SetOutlineFlag(kZOutlineLightChanged);
    }
}
