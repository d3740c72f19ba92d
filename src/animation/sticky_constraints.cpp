/*
 * Creates and removes the constraints that keep a snapped object in place. Both creators give up
 * without a pose on either side, then attach the new constraint to a mixer for the object's pose
 * and set its options. They add it to the framework last, when it is fully set up. Deletion works
 * from the object's pose, so it finds the constraints of both kinds without any record kept here.
 */
#include "animation/sticky_constraints.h"

#include "animation/contour_cns.h"
#include "entity/universe_mgr.h"
#include "scene/full_ks.h"
#include "scene/object.h"
#include "scene/pose_cns.h"
#include "scene/pose_lookup.h"
#include "scene/pose_mixer.h"

CZConstraint* ZCreateStickyPoseCns(IZUniverseMgr* framework, CZObject* reference, CZObject* object) {
    if (!reference->GetKS() || !object->GetKS()) return nullptr;
    auto* constraint = static_cast<CZPoseCns*>(framework->CreateProcessor(kZClassPoseCns));
    if (!constraint) return nullptr;
    // Asked for only once the constraint exists, so the early returns leave the object's mixers
    // alone.
    CZPoseMixer* mixer = framework->GetPoseMixer(object->GetKS(), kZMixerPriorityNormal, true);
    constraint->Attach(reference->GetKS(), mixer, true);
    constraint->SetSticky(true);
    framework->AddProcessor(constraint, true);
    return constraint;
}

CZConstraint* ZCreateStickyContourCns(IZUniverseMgr* framework, CZObject* contour, CZObject* object, int face,
                                      float snapDistance, float unsnapDistance) {
    if (!contour->GetKS() || !object->GetKS()) return nullptr;
    auto* constraint = static_cast<CZContourCns*>(framework->CreateProcessor(kZClassContourCns));
    if (!constraint) return nullptr;
    constraint->Attach(object->GetKS(), contour,
                       framework->GetPoseMixer(object->GetKS(), kZMixerPriorityNormal, true));

    // The object rides on the face where it has snapped, and isn't pushed off by the next drag.
    constraint->SetAxis(face);
    constraint->SetIgnoreOffset(true);
    constraint->SetSlide(false);
    constraint->SetSticky(true);
    constraint->SetHoldDistances(snapDistance, unsnapDistance);
    framework->AddProcessor(constraint, true);
    return constraint;
}

void ZDeleteStickyConstraints(IZUniverseMgr* framework, CZObject* object) {
    if (!object->GetKS()) return;
    // Gathered into a separate list first, so that deleting a constraint can't disturb the search.
    CZFlexArray<CZConstraint*> constraints;
    ZCollectStickyConstraints(object->GetKS(), &constraints);
    for (CZConstraint* constraint : constraints) framework->DeleteProcessor(constraint);
    // Comes last, when the deleted constraints no longer need their mixers.
    framework->DeleteUnusedPoseMixers(object->GetKS());
}
