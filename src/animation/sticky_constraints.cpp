#include "animation/sticky_constraints.h"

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
    CZPoseMixer* mixer = framework->GetPoseMixer(object->GetKS(), kZMixerPriorityNormal, true);
    constraint->Attach(reference->GetKS(), mixer, true);
    constraint->SetSticky(true);
    framework->AddProcessor(constraint, true);
    return constraint;
}

void ZDeleteStickyConstraints(IZUniverseMgr* framework, CZObject* object) {
    if (!object->GetKS()) return;
    CZFlexArray<CZConstraint*> constraints;
    ZCollectStickyConstraints(object->GetKS(), &constraints);
    for (CZConstraint* constraint : constraints) framework->DeleteProcessor(constraint);
    framework->DeleteUnusedPoseMixers(object->GetKS());
}
