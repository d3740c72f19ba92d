#include "interaction/register_classes.h"

#include "entity/entity_factory.h"
#include "interaction/object_manipulator.h"

void RegisterInteractionClasses(CZEntityFactory& factory) {
    factory.Register<CZKSManipulator>(kZClassKSManipulator);
}
