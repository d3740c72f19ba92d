/*
 * Sorts scene objects for a ray-traced picture with two tests run in sequence. The first decides
 * visibility from flags, selection, kind of object and material. Its result is passed to the
 * second, which narrows it to nearly opaque mesh surfaces with the shaded lighting model. Both
 * results are kept as marks on the object, so they are only as fresh as the last marking call, and
 * an object marked as traced is also marked as visible.
 */
#include "raytracer/object_marks.h"

#include "geometry/geometry.h"
#include "material/material.h"
#include "scene/full_ks.h"
#include "scene/selection_info.h"
#include "scene/shape.h"
#include "scene/world.h"

namespace {

CZMaterial* GetMaterialOr(CZObject* object, CZMaterial* defaultMaterial) {
    CZMaterial* material = object->GetMaterial();
    return material ? material : defaultMaterial;
}

// The object's own KS is asked first, then the object and its parents up to the root, so a member
// of a selected group counts as selected.
bool IsSelectedWithParents(CZObject* object) {
    if (object->GetKS() && object->GetKS()->HasSelectedParams()) return true;
    while (object && !object->HasSelectedParams()) object = object->GetParent();
    return object != nullptr;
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
    // Without any material, nothing can hide the shape.
    if (!material) return true;
    return material->GetParamBool(kZParamMaterialSpare) &&
           material->GetMinTransparency(object->GetEffectiveTransparency()) <= 0.99f;
}

bool ZIsRayTracedShape(CZObject* object, CZMaterial* defaultMaterial, bool visible) {
    if (!visible || !object->IsShape() || object->GetInheritedTransparency() >= 0.01f) return false;
    CZMaterial* material = GetMaterialOr(object, defaultMaterial);
    // A shape with neither its own nor a default material passes this test and can be traced.
    if (material && material->GetLightingModel() != kZModelShaded) return false;
    // A text on the screen isn't part of the scene: OpenGL draws it over the traced picture.
    CZGeometry* geometry = static_cast<CZShape*>(object)->GetGeometry();
    return geometry && geometry->IsKindOf(kZClassMeshSurface) && !object->IsBillboard();
}

bool ZMarkForRayTracing(CZObject* object, CZMaterial* defaultMaterial) {
    // Selection is left out here, so the marks don't change with it.
    const bool isVisible = ZIsRayTraceVisible(object, defaultMaterial, false);
    const bool isTraced = ZIsRayTracedShape(object, defaultMaterial, isVisible);
    object->SetMark(kZMarkRayTraced, isVisible);
    object->SetMark(kZMarkInShapeList, isTraced);
    return isTraced;
}

void ZMarkObjectsForRayTracing(CZWorld* world, CZMaterial* defaultMaterial) {
    for (CZObject* object : world->GetObjects()) ZMarkForRayTracing(object, defaultMaterial);
}
