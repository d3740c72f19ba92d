/*
 * Answers questions about a kinematic state by walking the processors around it, from the state to
 * its drivers and from a pose mixer to the feeders behind it. Two local helpers do much of that
 * walk: one visits the constraints behind the mixers, the other finds a feeder of one class at one
 * mixer priority. The public functions use them to collect constraints, merge freedoms, limit a
 * move or rewrite group offsets. The search for objects that follow this one goes the other way,
 * through the state's input users.
 */
#include "scene/pose_lookup.h"

#include <algorithm>

#include "core/param_value.h"
#include "entity/growing_list.h"
#include "scene/composite_object.h"
#include "scene/full_ks.h"
#include "scene/group_cns.h"
#include "scene/pose_mixer.h"

namespace {

// Calls a function for each constraint that feeds a pose mixer of the state.
template <class TFunction>
void ForEachConstraint(const CZFullKS* state, const TFunction& function) {
    for (CZProcessor* mixer : state->GetDrivers()) {
        if (!mixer->IsKindOf(kZClassPoseMixer)) continue;
        for (CZProcessor* feeder : mixer->GetDrivers())
            if (auto* constraint = ZCastTo<CZConstraint>(feeder)) function(constraint);
    }
}

CZProcessor* FindFeeder(const CZFullKS* state, int mixerPriority, int classId) {
    const CZPoseMixer* mixer = ZFindPoseMixer(state, mixerPriority);
    if (!mixer) return nullptr;
    for (CZProcessor* feeder : mixer->GetDrivers())
        if (feeder->IsKindOf(classId)) return feeder;
    return nullptr;
}

// Asks each active constraint. If exactly one restricts the state, returns its freedom and value; several
// can't be expressed in one answer.
int AskConstraints(const CZFullKS* state, int (CZConstraint::*getFreedom)(CZParamValue*),
                   CZParamValue* value) {
    int restricting = 0, freedom = kZFreedomFree;
    value->SetType(kZParamTypeNone);
    ForEachConstraint(state, [&](CZConstraint* constraint) {
        if (!constraint->IsActive()) return;
        // A fresh value for each constraint, so that one that turns out to be free can't overwrite
        // the answer kept from another.
        CZParamValue answer;
        const int code = (constraint->*getFreedom)(&answer);
        if (code == kZFreedomFree) return;
        restricting++;
        freedom = code;
        value->Assign(answer);
    });
    // With no restricting constraint, freedom and value are still free and empty; with one, they
    // are its own. From two on they hold just the last answer, which must not pass for the whole
    // truth, so both are cleared.
    if (restricting <= 1) return freedom;
    value->SetType(kZParamTypeNone);
    return kZFreedomFree;
}

}  // namespace

CZPoseMixer* ZFindPoseMixer(const CZFullKS* state, int priority) {
    for (CZProcessor* driver : state->GetDrivers())
        if (driver->IsKindOf(kZClassPoseMixer) && driver->GetPriority() == priority)
            return static_cast<CZPoseMixer*>(driver);
    return nullptr;
}

CZGroupCns* ZGetGroupCns(const CZFullKS* state) {
    return static_cast<CZGroupCns*>(FindFeeder(state, kZMixerPriorityGroup, kZClassGroupCns));
}

CZConstraint* ZGetCurveCns(const CZFullKS* state) {
    CZProcessor* constraint = FindFeeder(state, kZMixerPriorityOrient, kZClassCurveCns);
    if (!constraint) constraint = FindFeeder(state, kZMixerPriorityNormal, kZClassCurveCns);
    return static_cast<CZConstraint*>(constraint);
}

void ZSettleInGroups(const CZObject* object) {
    CZGroupCns* constraint = object && object->GetKS() ? ZGetGroupCns(object->GetKS()) : nullptr;
    if (!constraint) return;
    // Outer groups settle first, so each object settles against a parent already in place. The
    // climb ends at the first ancestor without a group constraint.
    ZSettleInGroups(object->GetParent());
    constraint->Settle();
}

void ZCollectJointConstraints(const CZFullKS* state, CZFlexArray<CZConstraint*>* constraints) {
    ForEachConstraint(state, [&](CZConstraint* constraint) {
        if (constraint->IsKindOf(kZClassJointCns)) constraints->Add(constraint);
    });
}

void ZCollectStickyConstraints(const CZFullKS* state, CZFlexArray<CZConstraint*>* constraints) {
    ForEachConstraint(state, [&](CZConstraint* constraint) {
        if (constraint->IsSticky()) constraints->Add(constraint);
    });
}

void ZReelectPoseOwner(CZFullKS* state, const CZProcessor* excluded) {
    CZPoseOwner *candidate = nullptr, *owner = nullptr;
    for (CZProcessor* driver : state->GetDrivers()) {
        if (!driver->IsKindOf(kZClassPoseMixer) && !driver->IsKindOf(kZClassRigidBodySimulator)) continue;
        auto* writer = static_cast<CZPoseOwner*>(driver);
        // Noted before the exclusion test: the excluded processor may be the present owner, and
        // must be found to lose its snapshot. With drivers of 1000 and 4000, the latter owning and
        // excluded, the snapshot moves to 1000.
        if (writer->HasSnapshot()) owner = writer;
        if (driver == excluded) continue;
        if (!candidate || driver->GetPriority() > candidate->GetPriority()) candidate = writer;
    }
    // An owner that stays keeps its snapshot, and so the last reported pose that small moves are
    // measured from.
    if (candidate == owner) return;
    if (owner) owner->DeleteSnapshot();
    if (candidate) candidate->CreateSnapshot();
}

void ZCollectConstrainedGroup(CZObject* object, CZObjectPtrFArray* group) {
    const CZFullKS* state = object->GetKS();
    if (!state) return;
    for (CZProcessor* reader : state->GetInputUsers()) {
        auto* constraint = ZCastTo<CZConstraint>(reader);
        if (!constraint || !constraint->IsActive()) continue;
        const CZFullKS* constrained = constraint->GetConstrainedKS();
        CZObject* follower = constrained && constrained != state ? constrained->GetFirstObject() : nullptr;
        CZParamValue value;
        if (!follower || constraint->GetTranslationFreedom(&value) == kZFreedomFree) continue;

        // Objects inside this one move with it anyway.
        if (group->IndexOf(follower) >= 0 || follower->HasAncestor(object)) continue;
        // Added before the recursion, so the list also marks what was visited, and constraints
        // that form a circle can't recurse forever.
        group->Add(follower);
        ZCollectConstrainedGroup(follower, group);
    }
}

int ZGetRotationFreedom(CZFullKS* state, CZParamValue* value) {
    const int freedom = AskConstraints(state, &CZConstraint::GetRotationFreedom, value);
    if (value->GetType() == kZParamTypeOri) {
        CZOrientation local = value->GetOrientation();
        // Relative to the object's own rotation: if it already has the wanted orientation, the
        // result is the identity.
        local.PreMultiplyBy(state->GetRotation().GetInverse());
        value->SetOrientation(local);
    } else if (value->GetType() == kZParamTypeVct3) {
        value->SetVector3(state->GetRotation().InverseRotate(value->GetVector3()));
    }
    return freedom;
}

int ZGetTranslationFreedom(CZFullKS* state, CZParamValue* value) {
    const int freedom = AskConstraints(state, &CZConstraint::GetTranslationFreedom, value);
    if (value->GetType() == kZParamTypeVct3) {
        CZVector3 local = value->GetVector3();
        // A fixed value is a point and needs the whole inverse transform; otherwise it is a
        // direction, which position and scale mustn't touch. For an unrotated, unscaled object at
        // (5, 0, 0), the point (7, 0, 0) becomes (2, 0, 0), while the direction (1, 0, 0) stays.
        if (freedom == kZFreedomFixed)
            state->InverseTransformPointInPlace(&local);
        else
            state->GetRotation().InverseRotateInPlace(&local);
        value->SetVector3(local);
    } else if (value->GetType() == kZParamTypeBox) {
        CZVector3 a = value->GetBox().min, b = value->GetBox().max;
        state->InverseTransformPointInPlace(&a);
        state->InverseTransformPointInPlace(&b);
        CZBox3D local;
        // The rotation can swap the order of the corners: a half turn about z takes (1, 2, 3) to
        // (-1, -2, 3), so minimum and maximum are found anew.
        local.SetFromPoints(a, b);
        value->SetBox(local);
    }
    return freedom;
}

CZVector3 ZGetAllowedPlace(const CZFullKS* state, const CZVector3& place, bool onlyInside,
                           const CZObject* group) {
    const auto movesAlong = [group](const CZFullKS* other) {
        const CZObject* object = group && other ? other->GetFirstObject() : nullptr;
        return object && (object == group || object->HasAncestor(group));
    };
    CZVector3 allowed = place;
    // Each constraint gets the place that the previous one allowed, so the last in driver order
    // has the final say.
    ForEachConstraint(state, [&](CZConstraint* constraint) {
        if (constraint->IsActive() && (constraint->KeepsInside() || !onlyInside) &&
            !movesAlong(constraint->GetReferenceKS()))
            allowed = constraint->GetAllowedPlace(allowed);
    });
    return allowed;
}

void ZRebaseChildPoseConstraints(CZFullKS* state, const CZVector3& position, const CZOrientation& orientation,
                                 const CZVector3& scale, int paramId) {
    const bool turns =
        paramId == kZParamKSOrientation || paramId == kZParamKSPositionOrientation || paramId == kZParamKSAll;
    const bool scales =
        paramId == kZParamKSScale || paramId == kZParamKSPositionScale || paramId == kZParamKSAll;
    if (paramId != kZParamKSPosition && !turns && !scales) return;
    CZObject* owner = state->GetFirstObject();
    if (!owner || !owner->IsCompositeObject() || owner->IsWorld()) return;

    // A child's offset in its group depends on the group's whole new pose.
    CZMatrix4 inverse;
    // The children's states still hold their old places in the world, so the inverse of the new
    // pose gives the offsets that keep them there. A group going to (10, 0, 0), without rotation
    // or scale, gives a child at (12, 0, 0) the offset (2, 0, 0).
    inverse.SetInverseTransform(position, orientation, scale);
    for (CZObject* child : static_cast<CZCompositeObject*>(owner)->GetChildren()) {
        CZGroupCns* constraint = child->GetKS() ? ZGetGroupCns(child->GetKS()) : nullptr;
        if (!constraint) continue;
        const CZFullKS& childState = *child->GetKS();
        CZVector3 offset = childState.GetPosition();
        offset.TransformPoint(inverse);
        constraint->SetPositionOffset(offset);
        if (turns)
            constraint->SetParamOri(kZParamPoseCnsOrientationOffset, 0,
                                    orientation.GetInverse() * childState.GetRotation());
        // A child of scale 2 in a group that gets scale 4 needs 0.5.
        if (scales) constraint->SetScale(ZDivideEach(childState.GetScale(), scale));
    }
}
