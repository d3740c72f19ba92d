// Helpers shared by several constraints: measuring objects, choosing axes by number, and aiming an axis of an
// object.
#pragma once

class CZFullKS;
class CZGeometry;
class CZMatrix4;
class CZObject;
class CZOrientation;
struct CZVector3;

// The geometry of a shape; null for other objects.
CZGeometry* ZGetGeometryOf(const CZObject* object);
// Whether a geometry exists and has vertices, which streams may deliver later. Until then it has no effect on
// constraints.
bool ZHasContent(CZGeometry* geometry);
// Whether everything needed to measure an object has been loaded. A group grows while its meshes arrive;
// after the downloads, those that it has are used.
bool ZIsWhole(const CZObject* object);
// While a group is dragged, its children are still where it was last placed. Transforming its box by this
// matrix corrects that.
CZMatrix4 ZGetDrag(const CZFullKS& state, const CZMatrix4& inversePlacement);

// The reference that keeps an aimed object from rolling.
enum EZCurveUpMode : int {
    kZUpNone = 0,
    kZUpTowardPoint = 1,
    kZUpAlongVector = 2,
};

// Sets an axis from a parameter: 0 to 5 mean +X, +Y, +Z, -X, -Y and -Z, and 6 any other (ZFindBoxFace is the
// inverse). Writing 6 changes a preset axis to a free one; other numbers are ignored. Returns whether the
// axis was set.
bool ZSetAxisPreset(int preset, CZVector3* axis);

// Makes the frame whose X axis is the unit vector along, with its Y axis as close to up as possible. Returns
// false, without a result, when they are parallel or one is zero.
bool ZMakeFrameFromUp(const CZVector3& along, const CZVector3& up, CZOrientation* frame);

// Finds the orientation in which the object's axis points in the given unit direction, with upAxis as close
// to up as possible. Returns false, without a result, when either pair is parallel.
bool ZAimWithUp(const CZVector3& direction, const CZVector3& up, const CZVector3& axis,
                const CZVector3& upAxis, CZOrientation* orientation);

// Turns the object's present orientation the shortest way that points its axis in the direction. Returns
// false, without a result, when one of them is zero.
bool ZAimShortestWay(CZFullKS& state, const CZVector3& axis, const CZVector3& direction,
                     CZOrientation* orientation);
