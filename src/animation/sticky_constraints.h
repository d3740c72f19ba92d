// The constraints that snapping leaves behind, so that an object stays where it snapped.
#pragma once

class CZConstraint;
class CZObject;
class IZUniverseMgr;

// Null when the constraint can't be made.
CZConstraint* ZCreateStickyPoseCns(IZUniverseMgr* framework, CZObject* reference, CZObject* object);
// The face is that of the contour object's box on which the object has snapped. The constraint lets go
// farther than the second distance away, and takes hold again within the first.
CZConstraint* ZCreateStickyContourCns(IZUniverseMgr* framework, CZObject* contour, CZObject* object, int face,
                                      float snapDistance, float unsnapDistance);

void ZDeleteStickyConstraints(IZUniverseMgr* framework, CZObject* object);
