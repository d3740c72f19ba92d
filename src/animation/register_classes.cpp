/*
 * Binds class ids to C++ types in the factory it is handed, one call for each class. The function
 * keeps no state of its own, and no call uses a result of another. A class in this list needs its
 * header included above, because its type is a template argument, and an id that stands for the
 * same class everywhere else.
 */
#include "animation/register_classes.h"

#include "animation/ball_joint_cns.h"
#include "animation/bounding_cns.h"
#include "animation/contour_cns.h"
#include "animation/curve_cns.h"
#include "animation/direction_cns.h"
#include "animation/dist_cns.h"
#include "animation/kine_chain.h"
#include "animation/kine_chain_bone.h"
#include "animation/kine_chain_updater.h"
#include "animation/ks_anim_drivers.h"
#include "animation/ks_edit_driver.h"
#include "animation/param_edit_driver.h"
#include "animation/particle_simulator.h"
#include "animation/particle_system.h"
#include "animation/pin_joint_cns.h"
#include "animation/rigid_body_simulator.h"
#include "animation/shape_mixer.h"
#include "animation/slider_joint_cns.h"
#include "animation/snap_to_point_cns.h"
#include "animation/spring_damper.h"
#include "animation/surface_cns.h"
#include "animation/value_anim_drivers.h"
#include "entity/entity_factory.h"

// The id repeats the one in the class declaration, as CZPinJointCns passes kZClassPinJointCns to
// CZClassOf. Nothing here compares the two, so a copied line must have both its type and its id
// changed.
void RegisterAnimationClasses(CZEntityFactory& factory) {
    factory.Register<CZCurveCns>(kZClassCurveCns);
    factory.Register<CZSurfaceCns>(kZClassSurfaceCns);
    factory.Register<CZContourCns>(kZClassContourCns);
    factory.Register<CZBoundingSphereCns>(kZClassBoundingSphereCns);
    factory.Register<CZBoundingBoxCns>(kZClassBoundingBoxCns);

    // Keyed maps come in eight value types, and the drivers from CZFloatAnimDriver to
    // CZColorAnimDriver cover the same eight. A new value type therefore needs a line in both
    // groups.
    factory.Register<CZKeyedAnimMap_Float>(kZClassKeyedAnimMap_Float);
    factory.Register<CZKeyedAnimMap_Bool>(kZClassKeyedAnimMap_Bool);
    factory.Register<CZKeyedAnimMap_Long>(kZClassKeyedAnimMap_Long);
    factory.Register<CZKeyedAnimMap_Vct2>(kZClassKeyedAnimMap_Vct2);
    factory.Register<CZKeyedAnimMap_Vct3>(kZClassKeyedAnimMap_Vct3);
    factory.Register<CZKeyedAnimMap_Ori>(kZClassKeyedAnimMap_Ori);
    factory.Register<CZKeyedAnimMap_Geom>(kZClassKeyedAnimMap_Geom);
    factory.Register<CZKeyedAnimMap_Color>(kZClassKeyedAnimMap_Color);
    factory.Register<CZFloatAnimDriver>(kZClassFloatAnimDriver);
    factory.Register<CZBoolAnimDriver>(kZClassBoolAnimDriver);
    factory.Register<CZLongAnimDriver>(kZClassLongAnimDriver);
    factory.Register<CZVct2AnimDriver>(kZClassVct2AnimDriver);
    factory.Register<CZVct3AnimDriver>(kZClassVct3AnimDriver);
    factory.Register<CZOriAnimDriver>(kZClassOriAnimDriver);
    factory.Register<CZGeomAnimDriver>(kZClassGeomAnimDriver);
    factory.Register<CZColorAnimDriver>(kZClassColorAnimDriver);
    factory.Register<CZKSPosAnimDriver>(kZClassKSPosAnimDriver);
    factory.Register<CZKSOriAnimDriver>(kZClassKSOriAnimDriver);
    factory.Register<CZKSSclAnimDriver>(kZClassKSSclAnimDriver);
    factory.Register<CZKSEditDriver>(kZClassKSEditDriver);
    factory.Register<CZParamEditDriver>(kZClassParamEditDriver);
    factory.Register<CZShapeMixer>(kZClassShapeMixer);

    factory.Register<CZDistCns>(kZClassDistCns);
    factory.Register<CZDirectionCns>(kZClassDirectionCns);
    factory.Register<CZSnapToPointCns>(kZClassSnapToPointCns);
    factory.Register<CZPinJointCns>(kZClassPinJointCns);
    factory.Register<CZBallJointCns>(kZClassBallJointCns);
    factory.Register<CZSliderJointCns>(kZClassSliderJointCns);
    // Each of the two chain classes has an updater with the same suffix, registered below under an
    // id of its own.
    factory.Register<CZKineChain_B>(kZClassKineChain_B);
    factory.Register<CZKineChain_BP>(kZClassKineChain_BP);
    factory.Register<CZKineChainBone>(kZClassKineChainBone);
    factory.Register<CZKineChainUpdater_B>(kZClassKineChainUpdater_B);
    factory.Register<CZKineChainUpdater_BP>(kZClassKineChainUpdater_BP);
    factory.Register<CZParticleSystem>(kZClassParticleSystem);
    factory.Register<CZParticleSimulator>(kZClassParticleSimulator);
    // ZFindRigidBodySimulator looks a driver up by this id and then uses static_cast, so the id
    // must keep standing for this type.
    factory.Register<CZRigidBodySimulator>(kZClassRigidBodySimulator);
    factory.Register<CZSpringDamper>(kZClassSpringDamper);
}
