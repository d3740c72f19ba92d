#include "raytracer/object_marks.h"

#include "geometry/geometry.h"
#include "material/material.h"
#include "scene/composite_object.h"
#include "scene/full_ks.h"
#include "scene/selection_info.h"
#include "scene/shape.h"
#include "scene/world.h"

namespace {

bool IsSelectedWithParents(CZObject* object) {
    if (object->GetKS() && object->GetKS()->HasSelectedParams()) return true;
    for (CZObject* place = object; place; place = place->GetParent()) {
        if (place->HasSelectedParams()) return true;
    }
    return false;
}

CZMaterial* GetMaterialOr(CZObject* object, CZMaterial* defaultMaterial) {
    CZMaterial* material = object->GetMaterial();
    return material ? material : defaultMaterial;
}

}  // namespace

bool ZIsRayTraceVisible(CZObject* object, CZMaterial* defaultMaterial, bool selectedOnly) {
    if (!object->IsVisible() || !object->HasFlag(kZObjectRayTraced)) return false;
    if (selectedOnly && !IsSelectedWithParents(object)) return false;

    if (!object->IsShape()) {
        if (object->IsLight()) return object->GetTypeId() == kZClassSpotLight;
        if (object->IsSelectionInfo()) return static_cast<CZSelectionInfo*>(object)->GetCount() > 0;
        return object->IsImageObject();
    }

    CZGeometry* geometry = static_cast<CZShape*>(object)->GetGeometry();
    if (!geometry || geometry->IsKindOf(kZClassClipBox)) return false;
    if (!geometry->IsKindOf(kZClassSurface) && !geometry->IsKindOf(kZClassCurve)) return false;
    CZMaterial* material = GetMaterialOr(object, defaultMaterial);
    if (!material) return true;
    return material->GetParamBool(kZParamMaterialSpare) &&
           material->GetMinTransparency(object->GetEffectiveTransparency()) <= 0.99f;
}

bool ZIsRayTracedShape(CZObject* object, CZMaterial* defaultMaterial, bool visible) {
    if (!visible || !object->IsShape() || object->GetInheritedTransparency() >= 0.01f) return false;
    CZMaterial* material = GetMaterialOr(object, defaultMaterial);
    if (material && material->GetLightingModel() != kZModelShaded) return false;
    // A text on the screen isn't part of the scene: OpenGL draws it over the traced picture.
    CZGeometry* geometry = static_cast<CZShape*>(object)->GetGeometry();
    return geometry && geometry->IsKindOf(kZClassMeshSurface) && !object->IsBillboard();
}

void ZMarkObjectsForRayTracing(CZWorld* world, CZMaterial* defaultMaterial) {
    for (CZObject* object : world->GetObjects()) {
        bool visible = ZIsRayTraceVisible(object, defaultMaterial, false);
        object->SetMark(kZMarkRayTraced, visible);
        object->SetMark(kZMarkInShapeList, ZIsRayTracedShape(object, defaultMaterial, visible));
    }
}
