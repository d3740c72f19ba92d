/*
 * Gathers what a shader needs to draw one shape in one pass: the mesh, the material, the alpha,
 * and the decisions on culling, winding and outlines. The constructor works these out once, and
 * ZBeginFaces and ZGetCreases read them afterwards. A null mesh is the one sign that nothing can
 * be drawn, so callers test it before they use the rest.
 */
#include "scene/shape_drawing.h"

#include <algorithm>

#include "entity/camera_options.h"
#include "geometry/mesh_surface.h"
#include "material/material.h"
#include "render_gl/graph_port.h"
#include "scene/camera.h"
#include "scene/full_ks.h"
#include "scene/shape.h"

constexpr float kInvisible = 0.999f;

CZShapeDrawing::CZShapeDrawing(CZShape* newShape, const CZCameraOptions& newOptions, IZGraphPort3D* newPort)
    : shape(newShape),
      options(newOptions),
      port(newPort),
      camera(options.camera),
      mesh(ZCastTo<CZMeshSurface>(shape->GetGeometry())),
      material(shape->GetMaterial() ? shape->GetMaterial() : options.defaultMaterial),
      state(shape->GetKS()) {
    // If one of these is missing, nothing is drawn.
    if (!camera || !material || !state) mesh = nullptr;
    // The fields below are set only for a drawable shape; without a mesh they hold no values.
    if (!mesh) return;

    transparency = shape->GetEffectiveTransparency();
    alpha = std::clamp(1 - transparency, 0.0f, 1.0f);
    isPicking = options.passIndex != 0;
    canBePicked = transparency <= kInvisible;
    culls = !camera->IsDoubleSided() && mesh->IsSingleSided();
    const CZVector3& scale = state->GetScale();
    // An odd number of negative factors mirrors the shape: (-1, 1, 1) does, but (-1, -1, 1) is
    // just a half turn.
    isMirrored = scale.x * scale.y * scale.z < 0;
    outlineWidth = material->GetOutlineWidth();
    hasLines = outlineWidth >= kZMinLineWidth;
    hasSilhouettes = hasLines && material->DrawsSilhouette();
}

CZMeshView ZGetMeshView(const CZCamera& camera, const CZFullKS* state) {
    CZMeshView view;
    if (const CZFullKS* pose = camera.GetKS()) {
        view.eye = pose->GetPosition();
        view.towardsViewer = pose->GetRotation().GetZAxis();
    }
    // Transform the axis as a vector, not as a normal: it must keep pointing at the camera.
    if (state) {
        state->InverseTransformPointInPlace(&view.eye);
        state->InverseTransformVectorInPlace(&view.towardsViewer);
    }
    view.isParallel = camera.IsOrthographic();
    view.isTwoSided = camera.IsDoubleSided();
    return view;
}

void ZBeginFaces(const CZShapeDrawing& d) {
    d.port->SetCulling(d.culls);
    // Mirroring reverses the winding, so without this, culling would hide the front faces and show
    // the back ones.
    d.port->SetFrontFaceCCW(!d.isMirrored);
}

void ZGetCreases(const CZShapeDrawing& d, CZIndexBufferView* creases) {
    if (d.culls) {
        d.mesh->GetVisibleCreaseEdgeLines(ZGetMeshView(*d.camera, d.state), creases);
    } else {
        d.mesh->GetCreaseEdgeLines(creases);
    }
}
