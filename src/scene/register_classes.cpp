#include "scene/register_classes.h"

#include "entity/entity_factory.h"
#include "scene/composite_object.h"
#include "scene/image_object.h"
#include "scene/lights.h"
#include "scene/macro_object_info.h"
#include "scene/null_object.h"
#include "scene/selection_bbox_updater.h"
#include "scene/selection_info.h"
#include "scene/shape.h"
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
    factory.Register<CZMacroObjectInfo>(kZClassMacroObjectInfo);
    factory.Register<CZSelectionBBoxUpdater>(kZClassSelectionBBoxUpdater);
}
