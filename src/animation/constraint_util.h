// What several constraints share: what objects are measured by, axes chosen by number, and turning an object
// so that one of its axes points somewhere.
#pragma once

class CZFullKS;
class CZGeometry;
class CZMatrix4;
class CZObject;
class CZOrientation;
struct CZVector3;

// The geometry of a shape; null for other objects.
CZGeometry* ZGetGeometryOf(const CZObject* object);
// Whether a geometry is there with its vertices, which streams may bring later. Until then it holds nothing
// anywhere.
bool ZHasContent(CZGeometry* geometry);
// Whether everything that an object is measured by has come. A group grows while its meshes arrive; after the
// downloads it is measured by those that it has.
bool ZIsWhole(const CZObject* object);
// A group that is being dragged is measured by its children, which are still where it was placed last. Its
// box is right once this has carried it.
CZMatrix4 ZGetDrag(const CZFullKS& state, const CZMatrix4& inversePlacement);

// Which "up" keeps an aimed object from rolling.
enum EZCurveUpMode : int {
    kZUpNone = 0,
    kZUpTowardPoint = 1,
    kZUpAlongVector = 2,
};

// An axis as a parameter: 0 to 5 for +X, +Y, +Z, -X, -Y, -Z, and 6 for any other (ZFindBoxFace reads it).
// Writing 6 leaves the presets, and does nothing when the axis is none of them. Other numbers are ignored.
// Answers whether the number chose an axis.
bool ZSetAxisPreset(int preset, CZVector3* axis);

// The frame whose X axis is the unit vector along and whose Y axis lies as near to up as that allows;
// false, with nothing written, when they are parallel or one is zero.
bool ZMakeFrameFromUp(const CZVector3& along, const CZVector3& up, CZOrientation* frame);

// The orientation in which the object's axis points along the unit vector direction, and its upAxis as
// near to up as that allows; false, with nothing written, when either pair is parallel.
bool ZAimWithUp(const CZVector3& direction, const CZVector3& up, const CZVector3& axis,
                const CZVector3& upAxis, CZOrientation* orientation);

// The object's present orientation, turned the shortest way that brings its axis onto the direction.
// False, with nothing written, when one of the two is zero.
bool ZAimShortestWay(CZFullKS& state, const CZVector3& axis, const CZVector3& direction,
                     CZOrientation* orientation);
