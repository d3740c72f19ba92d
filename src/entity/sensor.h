// A sensor watches one source of change and reports what it sees as named events.
//
// Subclasses watch the pointer on an object, the keyboard, the clock, the selection, a parameter and so on.
// The events have fixed indices, and each owns the triggers that bind it to actions. The event dispatcher
// routes input to the registered sensors; it skips disabled ones.
#pragma once

#include <memory>
#include <vector>

#include "entity/io_entity.h"
#include "entity/param_table.h"

class CZActionTrigger;
class CZBehavior;
class CZSensorEventPort;

constexpr int kZParamSensorEvents = 60000002;  // one element for each event
constexpr int kZParamSensorEnabled = 60000003;

class CZSensor : public CZTabledParams<CZSensor, CZKindOf<CZIOEntity, kZClassSensor>> {
public:
    CZSensor();
    ~CZSensor() override;
    void Reset() override;
    EZFamily GetFamily() const override { return kZFamilySensor; }
    static const CZParamRow* FindParam(int id);
    int GetParamElementCount(int id) const override;
    void SelectParam(int id, int element = 0) override;
    void UnselectParam(int id, int element = 0) override;
    bool IsParamSelected(int id, int element = 0) const override;
    int WriteData(CZOStream& stream) override;
    int ReadData(CZIStream& stream) override;
    int WriteRefs(CZOStream& stream) override;
    int ReadRefs(CZIStream& stream) override;

    // The watched entities.
    virtual int GetTargetCount() const = 0;
    virtual CZIOEntity* GetTarget(int index) const = 0;  // null when out of range
    // The framework deletes sensors that are no longer valid.
    virtual bool IsValid() const { return true; }
    // A parameter of a watched entity, or one element of it, was removed.
    virtual void OnParamRemoved(const CZEntityAddr& reference, bool wholeParam) {}
    // Whether the sensor is deleted with an entity (kZWholeEntity) or a parameter. Otherwise it is only
    // unlinked.
    virtual bool DependsOn(const CZEntity* entity, int paramId) const { return paramId == kZWholeEntity; }
    virtual void UnlinkEntity(CZEntity* entity, int paramId) {}
    virtual void RemoveTrigger(CZAction* action, int event);
    virtual void ClearTriggers(int event);

    bool IsEnabled() const { return m_enabled; }
    void SetEnabled(bool on) { m_enabled = on; }
    CZBehavior* GetBehavior() const { return m_behavior; }
    void SetBehavior(CZBehavior* behavior) { m_behavior = behavior; }  // only called by CZBehavior

    // Events. For indices out of range, getters return "InvalidEvent", 0 or null, and other functions do
    // nothing.
    int AddEvent(const char* name);
    void InsertEvent(const char* name, int index);
    void RemoveEvent(int index);
    void MoveEvent(int from, int to);
    void RemoveAllEvents();
    int GetEventCount() const { return int(m_events.size()); }
    const char* GetEventName(int event) const;
    CZSensorEventPort* GetEvent(int event) const;
    int FindEvent(const CZSensorEventPort* port) const;

    // The triggers of an event.
    int GetTriggerCount(int event) const;
    CZActionTrigger* GetTrigger(int index, int event) const;
    CZAction* GetTriggerAction(int index, int event) const;
    CZActionTrigger* FindTrigger(const CZAction* action, int event) const;
    bool HasTriggerTo(const CZAction* action, int event) const { return FindTrigger(action, event); }
    bool HasAnyTrigger() const;
    // Null when the action belongs to another behaviour or to a composite action, or is bound already.
    CZActionTrigger* AddTrigger(CZAction* action, int event);

    // Each returns whether a trigger fired; see CZSensorEventPort.
    bool FireEvent(int event, bool state, float late);
    bool FireEventFiltered(int event, bool state, int modifiers, float late);

protected:
    // Only linked entities notify the sensor when they, or one of their parameters, are deleted.
    void LinkTo(CZIOEntity* entity);
    void UnlinkFrom(CZIOEntity* entity);
    // Called first by the functions that initialise a sensor without a stream.
    void BeginSetUp() { MarkLoaded(); }

private:
    bool m_enabled = true;
    std::vector<std::unique_ptr<CZSensorEventPort>> m_events;
    CZBehavior* m_behavior = nullptr;
};

// A sensor without input events: the event dispatcher calls its Test once per tick.
class CZUniverseSensor : public CZKindOf<CZSensor, kZClassUniverseSensor> {
public:
    virtual void Test() = 0;
};
