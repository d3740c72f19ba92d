#include "animation/register_classes.h"

#include "animation/full_ks.h"
#include "animation/pose_cns.h"
#include "animation/pose_mixer.h"
#include "persist/entity_factory.h"

void RegisterAnimationClasses(CZEntityFactory& factory) {
    factory.Register<CZFullKS>(kZClassFullKS);
    factory.Register<CZPoseMixer>(kZClassPoseMixer);
    factory.Register<CZPoseCns>(kZClassPoseCns);
    factory.Register<CZGroupCns>(kZClassGroupCns);
}
