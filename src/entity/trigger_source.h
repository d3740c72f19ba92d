// What an action trigger knows of the list that holds it: an event of a sensor, or a composite action.
#pragma once

class CZActionTrigger;
class CZCompositeAction;
class CZSensor;

class IZActionTriggerSrc {
public:
    virtual int FindTrigger(const CZActionTrigger* trigger) const = 0;  // -1 when it isn't there
    // Deletes the trigger too; nothing for one that isn't in the list.
    virtual void RemoveTrigger(CZActionTrigger* trigger) = 0;
    virtual bool IsSensorEvent() const = 0;
    virtual int GetEventIndex() const = 0;                      // 0 for a composite action
    virtual CZSensor* GetSensor() const = 0;                    // null for a composite action
    virtual CZCompositeAction* GetCompositeAction() const = 0;  // null for an event
    // A firing that came late has had its turn, and the action has taken it.
    virtual void OnLateFiring() {}

protected:
    ~IZActionTriggerSrc() = default;
};
