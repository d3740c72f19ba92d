// A group of sensors and actions that belong together.
//
// It switches its sensors on and off as one, and an event of a sensor can be bound only to actions of the
// sensor's own behaviour. A sensor has at most one behaviour; an action can be in several. Adding a composite
// action also adds all actions that it runs. The behaviour owns none of its members.
#pragma once

#include "entity/io_entity.h"
#include "entity/param_table.h"

constexpr int kZParamBehaviorEnabled = 70001000;

class CZBehavior : public CZTabledClass<CZBehavior, CZIOEntity, kZClassBehavior, kZTagBehavior> {
public:
    void Reset() override;
    EZFamily GetFamily() const override { return kZFamilyBehavior; }
    bool HasName() const override { return !m_implicit; }
    static const CZParamRow* FindParam(int id);
    int WriteData(CZOStream& stream) override;
    int ReadData(CZIStream& stream) override;
    int WriteRefs(CZOStream& stream) override;
    int ReadRefs(CZIStream& stream) override;

    // Adding returns whether the member was new, removing whether it was there.
    bool AddSensor(CZSensor* sensor);
    bool RemoveSensor(CZSensor* sensor);
    bool RemoveSensorAt(int index);
    bool AddAction(CZAction* action);
    bool RemoveAction(CZAction* action);
    void ReleaseAllSensors();
    void ReleaseAllActions();
    const CZSensorPtrFArray& GetSensors() const { return m_sensors.GetArray(); }
    const CZActionPtrFArray& GetActions() const { return m_actions.GetArray(); }
    // Appends the actions that are in no composite action.
    void CollectRootActions(CZActionPtrFArray* list) const;

    // Both switch every sensor once; sensors can still be switched individually afterwards.
    void SetEnabled() { SwitchSensors(true); }
    void SetDisabled() { SwitchSensors(false); }

    // Set when the loader created the behaviour. It is then the default one: sensors and actions without
    // another behaviour join it.
    void SetImplicit(bool on);
    bool IsImplicit() const { return m_implicit; }

private:
    void SwitchSensors(bool on);
    bool AddActionOnly(CZAction* action);
    bool RemoveActionOnly(CZAction* action);

    CZLongList<CZSensorPtrFArray> m_sensors;
    CZLongList<CZActionPtrFArray> m_actions;
    bool m_enabled = true;
    bool m_implicit = false;
};
