/*
 * Registers the CZClock class with an entity factory under its class id.
 */
#include "framework/register_classes.h"

#include "entity/clock.h"
#include "entity/entity_factory.h"

void RegisterFrameworkClasses(CZEntityFactory& factory) {
    factory.Register<CZClock>(kZClassClock);
}
