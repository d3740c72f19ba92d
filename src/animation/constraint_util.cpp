/*
 * Tells when objects can be measured, and computes axes and orientations from vectors. Aiming with
 * an up vector builds one frame from the wanted directions and one from the object's own axes,
 * then takes the rotation between them. The functions keep no state, and those that can fail leave
 * their result untouched when they return false.
 */
#include "animation/constraint_util.h"

#include <algorithm>
#include <cmath>

#include "core/box.h"
#include "core/matrix4.h"
#include "core/orientation.h"
#include "entity/universe_mgr.h"
#include "geometry/geometry.h"
#include "scene/composite_object.h"
#include "scene/full_ks.h"
#include "scene/shape.h"

CZGeometry* ZGetGeometryOf(const CZObject* object) {
    return object && object->IsShape() ? static_cast<const CZShape*>(object)->GetGeometry() : nullptr;
}

bool ZHasContent(CZGeometry* geometry) {
    if (!geometry) return false;
    CZGeometryAccess access(geometry, kZGeomReadPositions);
    return geometry->GetVertexCount() > 0;
}

bool ZIsWhole(const CZObject* object) {
    // A shape is judged by its geometry alone. Groups are searched recursively, but only during a
    // download.
    if (const CZGeometry* geometry = ZGetGeometryOf(object)) return !geometry->IsStandIn();
    if (!object || !object->IsCompositeObject() || !object->GetFramework()->IsDownloadInProgress())
        return true;
    const CZObjectPtrFArray& children = static_cast<const CZCompositeObject*>(object)->GetChildren();
    return std::all_of(children.begin(), children.end(), ZIsWhole);
}

CZMatrix4 ZGetDrag(const CZFullKS& state, const CZMatrix4& inversePlacement) {
    CZMatrix4 drag;
    drag.SetProduct(state.GetMatrix(), inversePlacement);
    return drag;
}

bool ZSetAxisPreset(int preset, CZVector3* axis) {
    // On an axis of +X, 6 gives (1, 1, 1); on (1, 2, 0), which is free already, it returns false
    // and keeps the axis.
    if (preset < 0 || preset > 6 || (preset == 6 && ZFindBoxFace(*axis) == 6)) return false;
    *axis = preset < 6 ? ZGetBoxFaceNormal(preset) : CZVector3(1, 1, 1);
    return true;
}

bool ZMakeFrameFromUp(const CZVector3& along, const CZVector3& up, CZOrientation* frame) {
    CZVector3 side;
    side.SetCross(along, up);
    side.Normalize();
    // Parallel or zero input leaves no unit-length side. The negated comparison also rejects NaN.
    if (!(std::fabs(1 - side.Length()) <= 0.001f)) return false;
    CZVector3 leveled;
    leveled.SetCross(side, along);
    frame->SetAxes(along, leveled, side);
    return true;
}

bool ZAimWithUp(const CZVector3& direction, const CZVector3& up, const CZVector3& axis,
                const CZVector3& upAxis, CZOrientation* orientation) {
    CZVector3 unitAxis = axis;
    unitAxis.Normalize();
    CZOrientation target;
    CZOrientation own;
    if (!ZMakeFrameFromUp(direction, up, &target) || !ZMakeFrameFromUp(unitAxis, upAxis, &own)) return false;
    // This rotation carries the object's own frame onto the target frame.
    orientation->SetRelative(target, own);
    return true;
}

bool ZAimShortestWay(CZFullKS& state, const CZVector3& axis, const CZVector3& direction,
                     CZOrientation* orientation) {
    if (axis.Equals({0, 0, 0}) || direction.Equals({0, 0, 0})) return false;
    CZVector3 present = axis;
    state.TransformVectorInPlace(&present);
    // The correction is applied on top of the present orientation, so the object's roll carries
    // over.
    orientation->SetProduct(CZOrientation::Between(present, direction), state.GetOrientation());
    return true;
}
