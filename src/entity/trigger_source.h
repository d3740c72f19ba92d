// The list that holds an action trigger, as the trigger sees it: an event of a sensor, or a composite action.
#pragma once

class CZActionTrigger;
class CZCompositeAction;
class CZSensor;

class IZActionTriggerSrc {
public:
    virtual int FindTrigger(const CZActionTrigger* trigger) const = 0;  // -1 when it isn't there
    // Also deletes the trigger. Ignores triggers that aren't in the list.
    virtual void RemoveTrigger(CZActionTrigger* trigger) = 0;
    virtual bool IsSensorEvent() const = 0;
    virtual int GetEventIndex() const = 0;                      // 0 for a composite action
    virtual CZSensor* GetSensor() const = 0;                    // null for a composite action
    virtual CZCompositeAction* GetCompositeAction() const = 0;  // null for an event
    // Called when a late firing has reached its action.
    virtual void OnLateFiring() {}

protected:
    ~IZActionTriggerSrc() = default;
};
