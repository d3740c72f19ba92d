// Geometry of placed objects and their boxes: transforming, separating and comparing them.
#pragma once

#include "core/flex_array.h"

class CZCamera;
class CZFullKS;
class CZOrientation;
struct CZBoundingSphere;
struct CZBox3D;
struct CZMatrix4;
struct CZVector3;

// The bounds of a box after a transform.
void ZTransformBox(const CZBox3D& box, const CZMatrix4& matrix, CZBox3D* out);
// Extends a box by another one that a state places, in the parent frame or in that of a reference state.
// An empty or missing box changes nothing.
void ZExtendBoxByTransformedBox(const CZBox3D* box, const CZFullKS& state, CZBox3D* out,
                                const CZFullKS* reference = nullptr);
// The sphere around a box, placed by the state when there is one.
void ZBoundingSphereOfBox(const CZBox3D* box, const CZFullKS* state, CZBoundingSphere* sphere);

// The shortest move of b along one axis that separates it from a.
void ZBoxSeparation(const CZBox3D& a, const CZBox3D& b, CZVector3* move);
// The same for placed boxes; false when their bounds don't overlap.
bool ZObjectBoxSeparation(const CZBox3D& boxA, const CZFullKS& stateA, const CZBox3D& boxB,
                          const CZFullKS& stateB, CZVector3* move);
// The index of the first box that overlaps by at least factor times the box's largest side; -1 when none
// does.
int ZFindOverlappingBox(const CZBox3D& box, const CZBox3DPtrFArray& boxes, float factor);
// Where a sphere touches a placed box, and the push that moves it out; false when they don't touch.
bool ZSphereBoxContact(const CZBox3D& box, const CZFullKS& state, const CZVector3& point, float radius,
                       CZVector3* contact, CZVector3* push);

// The rotation of object B about its position that points its point b at the point a of object A. The second
// form also returns the move that then joins the points; it is zero when there is no rotation.
void ZRotationBetweenPoints(const CZVector3& a, const CZFullKS& stateA, const CZVector3& b,
                            const CZFullKS& stateB, CZOrientation* rotation);
void ZRotationAndPullBetweenPoints(const CZVector3& a, const CZFullKS& stateA, const CZVector3& b,
                                   const CZFullKS& stateB, CZOrientation* rotation, CZVector3* pull);

// The farthest first.
void ZSortObjectsByCameraDistance(CZObjectPtrFArray* objects, CZCamera* camera);
