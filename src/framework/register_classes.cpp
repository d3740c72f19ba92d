#include "framework/register_classes.h"

#include "framework/clock.h"
#include "persist/entity_factory.h"

void RegisterFrameworkClasses(CZEntityFactory& factory) {
    factory.Register<CZClock>(kZClassClock);
}
