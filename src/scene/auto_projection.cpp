#include "scene/auto_projection.h"

#include "geometry/mesh_surface.h"
#include "material/material.h"
#include "scene/shape.h"

void ZApplyAutoProjection(CZObject* object, const CZMaterial* material) {
    if (!material || !material->GetImageMap() || !object->IsShape()) return;
    CZGeometry* geometry = static_cast<CZShape*>(object)->GetGeometry();
    if (!geometry || !geometry->IsKindOf(kZClassMeshSurface)) return;
    const CZTexturePlacement& placement = material->GetPlacement();
    if (placement.GetUVProjection() == kZUVOfMesh) return;
    static_cast<CZMeshSurface*>(geometry)->SetAutoUVProjection(placement.GetUVProjection(),
                                                               placement.GetProjectionAxis());
}
