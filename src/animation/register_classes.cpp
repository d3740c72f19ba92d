#include "animation/register_classes.h"

#include "animation/curve_cns.h"
#include "entity/entity_factory.h"
#include "scene/full_ks.h"
#include "scene/pose_cns.h"
#include "scene/pose_mixer.h"

void RegisterAnimationClasses(CZEntityFactory& factory) {
    factory.Register<CZFullKS>(kZClassFullKS);
    factory.Register<CZPoseMixer>(kZClassPoseMixer);
    factory.Register<CZPoseCns>(kZClassPoseCns);
    factory.Register<CZGroupCns>(kZClassGroupCns);
    factory.Register<CZCurveCns>(kZClassCurveCns);
}
