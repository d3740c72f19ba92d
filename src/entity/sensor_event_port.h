// One event of a sensor: its name, and the triggers that bind it to actions.
//
// Firing it passes on to every trigger whether the event is true, and how late it is, in seconds. It
// remembers whether the last firing was a true one that reached an action, for triggers that wait for the
// rising edge.
#pragma once

#include <memory>
#include <vector>

#include "core/engine_string.h"
#include "entity/identified_class.h"
#include "entity/trigger_source.h"

class CZAction;
class CZIStream;
class CZOStream;
class IZUniverseMgr;

class CZSensorEventPort : public CZKindOf<CZIdentifiedClass, kZClassSensorEventPort>,
                          public IZActionTriggerSrc {
public:
    CZSensorEventPort();
    ~CZSensorEventPort() override;

    void Bind(CZSensor* sensor, const char* name);
    void SetName(const char* name) { m_name = name; }
    const char* GetName() const { return m_name.c_str(); }
    void ClearName();  // also clears the selected flag
    bool IsSelected() const { return m_selected; }
    void SetSelected(bool on) { m_selected = on; }

    // A new trigger with the defaults of its action.
    CZActionTrigger* AddTrigger(CZAction* action);
    CZActionTrigger* FindTriggerTo(const CZAction* action) const;
    bool HasTriggerTo(const CZAction* action) const { return FindTriggerTo(action) != nullptr; }
    void RemoveTriggerTo(const CZAction* action);
    void RemoveAllTriggers();
    int GetTriggerCount() const { return int(m_triggers.size()); }
    CZActionTrigger* GetTrigger(int index) const;  // null when out of range

    // Both return whether a trigger fired. The filtered form reaches the triggers whose key filter is
    // just the control and shift bits of the modifiers.
    bool Fire(bool state, float late, IZUniverseMgr* manager);
    bool FireFiltered(bool state, int modifiers, float late, IZUniverseMgr* manager);
    bool FireTrigger(CZActionTrigger* trigger, bool state, float late, IZUniverseMgr* manager);

    int ReadRecord(CZIStream& stream, IZUniverseMgr* manager);
    int WriteRecord(CZOStream& stream, IZUniverseMgr* manager) const;

    // IZActionTriggerSrc
    int FindTrigger(const CZActionTrigger* trigger) const override;
    void RemoveTrigger(CZActionTrigger* trigger) override;
    bool IsSensorEvent() const override { return true; }
    // Only timed events are late, and these are always true.
    void OnLateFiring() override { m_lastState = true; }
    int GetEventIndex() const override;
    CZSensor* GetSensor() const override { return m_sensor; }
    CZCompositeAction* GetCompositeAction() const override { return nullptr; }

private:
    bool FireMatching(int keyFilter, bool state, float late, IZUniverseMgr* manager);

    std::vector<std::unique_ptr<CZActionTrigger>> m_triggers;
    CZString m_name;
    CZSensor* m_sensor = nullptr;
    bool m_selected = false;
    bool m_lastState = false;
};
