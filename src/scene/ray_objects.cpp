/*
 * Turns each object into the tree entry of the same index; one without a mesh surface or a state
 * keeps a default entry, so that the indices still match.
 */
#include "scene/ray_objects.h"

#include <algorithm>

#include "geometry/mesh_surface.h"
#include "material/material.h"
#include "scene/box_helpers.h"
#include "scene/full_ks.h"
#include "scene/shape.h"

std::vector<CZKdTreeObject> ZGetRayObjects(CZObject* const* objects, int count) {
    std::vector<CZKdTreeObject> found(size_t(std::max(count, 0)));
    for (int i = 0; i < count; i++) {
        CZObject* object = objects[i];
        CZGeometry* geometry = object->IsShape() ? static_cast<CZShape*>(object)->GetGeometry() : nullptr;
        CZFullKS* state = object->GetKS();
        if (!geometry || !geometry->IsKindOf(kZClassMeshSurface) || !state) continue;

        const CZMaterial* material = object->GetMaterial();
        // With the render flag set, a missing material or a transmission of up to 0.5 casts a
        // shadow.
        const bool castsShadow =
            object->HasFlag(kZObjectRenderFlag) && (!material || material->GetTransmission() <= 0.5f);
        // The box below needs the matrix, so it must be brought up to date first.
        state->UpdateMatrices();
        found[i] = {static_cast<CZMeshSurface*>(geometry), state, castsShadow, {}};
        const CZBox3D* localBox = object->GetLocalBBoxRef();
        if (localBox && !localBox->IsEmpty()) ZTransformBox(*localBox, state->GetMatrix(), &found[i].box);
    }
    return found;
}
