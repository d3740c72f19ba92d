#include "interaction/register_classes.h"

#include "entity/entity_factory.h"
#include "interaction/object_manipulator.h"
#include "scene/camera.h"

void RegisterInteractionClasses(CZEntityFactory& factory) {
    factory.Register<CZCamera>(kZClassCamera);
    factory.Register<CZKSManipulator>(kZClassKSManipulator);
}
