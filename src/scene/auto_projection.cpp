/*
 * Passes a material's projection and axis on to a shape's mesh. Without a material, an image map
 * or a mesh, nothing is changed, so earlier projection settings stay.
 */
#include "scene/auto_projection.h"

#include "geometry/mesh_surface.h"
#include "material/material.h"
#include "scene/shape.h"

void ZApplyAutoProjection(CZObject* object, const CZMaterial* material) {
    if (!material || !material->GetImageMap() || !object->IsShape()) return;
    auto* mesh = ZCastTo<CZMeshSurface>(static_cast<CZShape*>(object)->GetGeometry());
    if (!mesh) return;
    const CZTexturePlacement& placement = material->GetPlacement();
    if (placement.GetUVProjection() == kZUVOfMesh) return;
    mesh->SetAutoUVProjection(placement.GetUVProjection(), placement.GetProjectionAxis());
}
