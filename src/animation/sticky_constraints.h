// Creates the constraints with which snapping holds an object in place.
#pragma once

class CZConstraint;
class CZObject;
class IZUniverseMgr;

// Null when the constraint can't be created.
CZConstraint* ZCreateStickyPoseCns(IZUniverseMgr* framework, CZObject* reference, CZObject* object);
// face is the side of the contour object's box to which the object has snapped. The constraint lets go beyond
// unsnapDistance, and holds again within snapDistance.
CZConstraint* ZCreateStickyContourCns(IZUniverseMgr* framework, CZObject* contour, CZObject* object, int face,
                                      float snapDistance, float unsnapDistance);

void ZDeleteStickyConstraints(IZUniverseMgr* framework, CZObject* object);
