/*
 * Turns the outcome of a drag into sticky constraints on the object. The old constraints are
 * collected before anything changes, so a newly created one is not among those deleted. One branch
 * then replaces them, revives them or deletes them; without sticky info and with keep unset, they
 * stay untouched. Pose mixers are cleaned up last, once the set of constraints is final.
 */
#include "interaction/snap_result.h"

#include "animation/sticky_constraints.h"
#include "entity/universe_mgr.h"
#include "scene/constraint.h"
#include "scene/full_ks.h"
#include "scene/object.h"
#include "scene/pose_lookup.h"

static CZConstraint* CreateStickyConstraint(IZUniverseMgr* framework, CZObject* object,
                                            const CZStickyInfo& info) {
    // The caller has deleted the old constraints by now, so null leaves the object without any,
    // and its pose unchanged.
    if (!info.target) return nullptr;
    switch (info.kind) {
        case kZClassPoseCns:
            return ZCreateStickyPoseCns(framework, info.target, object);
        case kZClassContourCns:
            return ZCreateStickyContourCns(framework, info.target, object, info.face, info.snapDistance,
                                           info.unsnapDistance);
        default:
            return nullptr;
    }
}

// A part that the result lacks keeps its present value: with a position only, the object moves
// without turning.
static void TakePose(const CZSnapResult& result, CZFullKS* state) {
    if (result.HasPosition()) state->SetPosition(result.GetPosition());
    if (result.HasOrientation()) state->SetOrientation(result.GetOrientation());
}

void ZApplyStickyConstraints(IZUniverseMgr* framework, CZObject* object, const CZSnapResult& result,
                             bool keep) {
    CZFullKS* state = object->GetKS();
    if (!state) return;
    CZFlexArray<CZConstraint*> constraints;
    ZCollectStickyConstraints(state, &constraints);

    // Apply the result first: the new constraint captures the object's present pose.
    if (result.HasStickyInfo()) {
        for (CZConstraint* constraint : constraints) framework->DeleteProcessor(constraint);
        CZConstraint* added = CreateStickyConstraint(framework, object, result.GetStickyInfo());
        if (added && (result.HasPosition() || result.HasOrientation())) {
            TakePose(result, state);
            added->Recapture();
        }
    } else if (keep && result.IsRevert()) {
        TakePose(result, state);
        for (CZConstraint* constraint : constraints) {
            constraint->EndManipulation();
            // Constraints that are still active after the manipulation ends are not activated
            // again.
            if (!constraint->IsActive()) framework->ActivateProcessor(constraint);
        }
    } else if (keep) {
        for (CZConstraint* constraint : constraints) framework->DeleteProcessor(constraint);
    }
    framework->DeleteUnusedPoseMixers(state);
}
