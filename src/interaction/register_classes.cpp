#include "interaction/register_classes.h"

#include "interaction/camera.h"
#include "persist/entity_factory.h"

void RegisterInteractionClasses(CZEntityFactory& factory) {
    factory.Register<CZCamera>(kZClassCamera);
}
