// Connecting loaded sensors and behaviours to those that a scene has only once.
#include "behavior/input_sensors.h"
#include "behavior/time_sensor.h"
#include "entity/action.h"
#include "entity/action_trigger.h"
#include "entity/behavior.h"
#include "entity/load_host.h"
#include "persist/interface_persister.h"
#include "scene/universe.h"
#include "scene/world.h"

namespace {
// Binds the actions of a loaded sensor's event to the matching event of the scene's sensor. add binds one
// action and returns the trigger.
template <class AddTrigger>
void TakeTriggers(CZSensor* existing, const CZSensor* loaded, int event, AddTrigger add) {
    for (int i = 0; i < loaded->GetTriggerCount(event); ++i) {
        CZAction* action = loaded->GetTriggerAction(i, event);
        if (!action) continue;
        // A sensor can only trigger actions of its own behaviour.
        if (existing->GetBehavior()) existing->GetBehavior()->AddAction(action);
        if (CZActionTrigger* trigger = add(action)) trigger->CopySettings(*loaded->GetTrigger(i, event));
    }
}

void ConnectTimeSensor(CZTimeSensor* existing, const CZTimeSensor* loaded) {
    for (int event = 0; event < loaded->GetEventCount() && event < loaded->GetTimeCount(); ++event)
        TakeTriggers(existing, loaded, event, [&](CZAction* action) {
            return existing->AddTriggerAtTime(action, loaded->GetTime(event));
        });
}

void ConnectBrowserSensor(CZSensor* existing, const CZSensor* loaded) {
    for (int event = 0; event < loaded->GetEventCount() && event < existing->GetEventCount(); ++event)
        if (strcmp(existing->GetEventName(event), loaded->GetEventName(event)) == 0)
            TakeTriggers(existing, loaded, event,
                         [&](CZAction* action) { return existing->AddTrigger(action, event); });
}
}  // namespace

// Returns whether the loaded sensor is no longer needed.
bool CZInterfacePersister::ConnectSensor(CZSensor* loaded) {
    switch (loaded->GetTypeId()) {
        case kZClassTimeSensor: {
            CZSensor* existing = m_framework->GetTimeSensor();
            if (!existing) return false;
            ConnectTimeSensor(static_cast<CZTimeSensor*>(existing), static_cast<CZTimeSensor*>(loaded));
            return true;
        }
        case kZClassBrowserSensor: {
            CZSensor* existing = m_framework->GetBrowserSensor();
            if (!existing) return false;
            ConnectBrowserSensor(existing, loaded);
            return true;
        }
        case kZClassSelectionSensor:
            return m_framework->GetSelectionSensor() != nullptr;
        case kZClassMouseSensor:
            return static_cast<CZMouseSensor*>(loaded)->GetScope() >= kZMouseScopeViewBeforePick;
        default:
            return false;
    }
}

// The same for a behaviour: the default one of a stream joins that of the scene.
bool CZInterfacePersister::ConnectBehavior(CZBehavior* loaded) {
    CZBehavior* existing = m_framework->GetDefaultBehavior();
    if (!loaded->IsImplicit() || !existing) return false;

    while (loaded->GetSensors().GetCount() > 0) {
        CZSensor* sensor = loaded->GetSensors()[0];
        loaded->RemoveSensorAt(0);
        existing->AddSensor(sensor);
    }
    CZActionPtrFArray actions;
    loaded->CollectRootActions(&actions);
    for (CZAction* action : actions)
        if (loaded->RemoveAction(action)) existing->AddAction(action);
    return true;
}

// Old streams have no behaviours. This creates one for all sensors and actions that don't belong to any.
void CZInterfacePersister::AdoptUnownedInImplicitBehavior() {
    CZBehavior* behavior = m_framework->CreateBehavior();
    if (!behavior) return;
    behavior->SetImplicit(true);
    const CZWorld* world = m_framework->GetUniverse()->GetCurrentWorld();
    m_framework->AddBehaviorToWorld(behavior, world->GetWorldIndex());
    for (CZSensor* sensor : world->GetSensors())
        if (!sensor->GetBehavior()) behavior->AddSensor(sensor);
    for (CZAction* action : world->GetActions())
        if (action->GetBehaviors().GetCount() == 0 && action->GetCompositeCount() == 0)
            behavior->AddAction(action);
}
