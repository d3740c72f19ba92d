#include "interaction/register_classes.h"

#include "entity/entity_factory.h"
#include "scene/camera.h"

void RegisterInteractionClasses(CZEntityFactory& factory) {
    factory.Register<CZCamera>(kZClassCamera);
}
