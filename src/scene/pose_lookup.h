// Who places an object: look-ups among the processors that drive a kinematic state, and what they leave
// free.
#pragma once

class CZConstraint;
class CZFullKS;
class CZGroupCns;
class CZObject;
class CZObjectPtrFArray;
class CZOrientation;
class CZParamValue;
class CZPoseMixer;
class CZProcessor;
struct CZVector3;
template <class T>
class CZFlexArray;

// Null when there is none.
CZPoseMixer* ZFindPoseMixer(const CZFullKS* state, int priority);
CZGroupCns* ZGetGroupCns(const CZFullKS* state);    // the one that keeps an object in its group
CZConstraint* ZGetCurveCns(const CZFullKS* state);  // the one that keeps it on a curve

// Places an object where its groups hold it, which may have moved since the last update.
void ZSettleInGroups(const CZObject* object);

// Append to the list: the joints, and the constraints that snapping made.
void ZCollectJointConstraints(const CZFullKS* state, CZFlexArray<CZConstraint*>* constraints);
void ZCollectStickyConstraints(const CZFullKS* state, CZFlexArray<CZConstraint*>* constraints);

// Gives the pose to the mixer or simulator of highest priority among its drivers; one can be left out.
void ZReelectPoseOwner(CZFullKS* state, const CZProcessor* excluded);

// Appends the objects that constraints move along with this one, and those that move with them.
void ZCollectConstrainedGroup(CZObject* object, CZObjectPtrFArray* group);

// What the only restricting constraint leaves free (an EZFreedom), in the object's local frame. A second
// one makes it free again as far as the answer goes, with an empty value.
int ZGetRotationFreedom(CZFullKS* state, CZParamValue* value);
int ZGetTranslationFreedom(CZFullKS* state, CZParamValue* value);

// A group is about to take a new pose: its children are to keep their places in the world. paramId says
// which part of the pose changes.
void ZRebaseChildPoseConstraints(CZFullKS* state, const CZVector3& position, const CZOrientation& orientation,
                                 const CZVector3& scale, int paramId);
