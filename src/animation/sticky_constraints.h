// The constraints that snapping leaves behind, so that an object stays where it snapped.
#pragma once

class CZConstraint;
class CZObject;
class CZSnapResult;
class IZUniverseMgr;

// Null when the constraint can't be made.
CZConstraint* ZCreateStickyPoseCns(IZUniverseMgr* framework, CZObject* reference, CZObject* object);
// The face is that of the contour object's box on which the object has snapped. The constraint lets go
// farther than the second distance away, and takes hold again within the first.
CZConstraint* ZCreateStickyContourCns(IZUniverseMgr* framework, CZObject* contour, CZObject* object, int face,
                                      float snapDistance, float unsnapDistance);

// After a drag: replaces the object's sticky constraints by what it has snapped to, or keeps or drops
// the old ones as the result asks. Without keep and a new match nothing changes.
void ZApplyStickyConstraints(IZUniverseMgr* framework, CZObject* object, const CZSnapResult& result,
                             bool keep);
void ZDeleteStickyConstraints(IZUniverseMgr* framework, CZObject* object);
