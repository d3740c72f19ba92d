// Look-ups among the processors that drive a kinematic state: what places an object, and what freedom that
// leaves.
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

// Places an object where its groups hold it; they may have moved since the last update.
void ZSettleInGroups(const CZObject* object);

// Append to the list: the joints, and the constraints made by snapping.
void ZCollectJointConstraints(const CZFullKS* state, CZFlexArray<CZConstraint*>* constraints);
void ZCollectStickyConstraints(const CZFullKS* state, CZFlexArray<CZConstraint*>* constraints);

// Makes the mixer or simulator of the highest priority among the state's drivers its pose owner; one of them
// can be excluded.
void ZReelectPoseOwner(CZFullKS* state, const CZProcessor* excluded);

// Appends the objects that constraints move along with this one, and recursively those that move with them.
void ZCollectConstrainedGroup(CZObject* object, CZObjectPtrFArray* group);

// The freedom (an EZFreedom) that the only restricting constraint leaves, with its value in the object's
// local frame. With several restricting constraints the result is free, with an empty value.
int ZGetRotationFreedom(CZFullKS* state, CZParamValue* value);
int ZGetTranslationFreedom(CZFullKS* state, CZParamValue* value);

// Where an object ends when it is moved to a place, but active constraints keep it inside or outside of other
// objects. With onlyInside, the latter don't count. Neither does what moves along with the object in a group,
// such as a cupboard around its drawers.
CZVector3 ZGetAllowedPlace(const CZFullKS* state, const CZVector3& place, bool onlyInside = false,
                           const CZObject* group = nullptr);

// Call before a group takes a new pose, to keep its children in place in the world. paramId tells which part
// of the pose changes.
void ZRebaseChildPoseConstraints(CZFullKS* state, const CZVector3& position, const CZOrientation& orientation,
                                 const CZVector3& scale, int paramId);
