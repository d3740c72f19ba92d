/*
 * Binds class ids to the C++ types that stand for them, so that code holding just an id can ask
 * the factory for an entity of the right type. RegisterSceneClasses fills the factory it is given
 * and keeps no state of its own, so it has to run before that factory is asked for one of these
 * ids.
 */
#include "scene/register_classes.h"

#include "entity/entity_factory.h"
#include "scene/bbox_updater.h"
#include "scene/camera.h"
#include "scene/clip_box.h"
#include "scene/composite_geometry.h"
#include "scene/composite_object.h"
#include "scene/full_ks.h"
#include "scene/group_cns.h"
#include "scene/image_object.h"
#include "scene/lights.h"
#include "scene/macro_object_info.h"
#include "scene/null_object.h"
#include "scene/pose_cns.h"
#include "scene/pose_mixer.h"
#include "scene/selection_bbox_updater.h"
#include "scene/selection_info.h"
#include "scene/shape.h"
#include "scene/texture_projector.h"
#include "scene/world.h"

void RegisterSceneClasses(CZEntityFactory& factory) {
    factory.Register<CZNullObject>(kZClassNullObject);
    factory.Register<CZCompositeObject>(kZClassCompositeObject);
    factory.Register<CZWorld>(kZClassWorld);
    factory.Register<CZShape>(kZClassShape);
    factory.Register<CZImageObject>(kZClassImageObject);
    factory.Register<CZSelectionInfo>(kZClassSelectionInfo);
    factory.Register<CZSpotLight>(kZClassSpotLight);
    factory.Register<CZPointLight>(kZClassPointLight);
    factory.Register<CZDirectionalLight>(kZClassDirectionalLight);
    factory.Register<CZCamera>(kZClassCamera);
    factory.Register<CZMacroObjectInfo>(kZClassMacroObjectInfo);
    factory.Register<CZSelectionBBoxUpdater>(kZClassSelectionBBoxUpdater);

    factory.Register<CZFullKS>(kZClassFullKS);
    factory.Register<CZPoseMixer>(kZClassPoseMixer);
    factory.Register<CZPoseCns>(kZClassPoseCns);
    factory.Register<CZGroupCns>(kZClassGroupCns);

    factory.Register<CZClipBox>(kZClassClipBox);
    factory.Register<CZCompositeGeom>(kZClassCompositeGeom);
    // Id and type must belong together. CZSelectionInfo::FollowBox, for one, asks for a processor
    // by kZClassBBoxUpdater and casts the result to CZBBoxUpdater with no check at run time.
    factory.Register<CZBBoxUpdater>(kZClassBBoxUpdater);
    factory.Register<CZTextureProjector>(kZClassTextureProjector);
}
