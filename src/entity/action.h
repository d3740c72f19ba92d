// Something that a scene does when a trigger starts it.
//
// The class defines how triggers run an action, which settings a new trigger may have, and the links of the
// action: the triggers that point at it, the composite actions that contain it, and its behaviours. Concrete
// actions override what they need.
#pragma once

#include "entity/io_entity.h"
#include "entity/param_table.h"

class CZActionTrigger;
class CZBehavior;
class CZCompositeAction;

// Writing this parameter starts or stops the action; it always reads false. The action can't write it to
// itself while it is starting or stopping, not even through other actions.
constexpr int kZParamActionRun = 50000001;

class CZAction : public CZTabledParams<CZAction, CZKindOf<CZIOEntity, kZClassAction>> {
public:
    ~CZAction() override;
    void Reset() override;
    EZFamily GetFamily() const override { return kZFamilyAction; }
    static const CZParamRow* FindParam(int id);

    virtual bool IsComposite() const { return false; }

    // Running. late is how many seconds after its due time the start comes.
    virtual void Start(float late) = 0;
    virtual void StartReverse() {}
    virtual void Resume() {}
    virtual void ResumeReverse() {}
    virtual void Stop() {}
    virtual void Pause() {}
    virtual void GoToStart() {}
    virtual void GoToEnd() {}
    virtual float GetDuration() const { return 0; }
    virtual bool IsRunning() const { return false; }
    virtual bool IsPaused() const { return false; }
    virtual void OnClockStarted() {}
    virtual void OnClockStopped() {}

    // The framework deletes actions that are no longer valid.
    virtual bool IsValid() const { return true; }
    // A parameter of a linked entity, or one element of it, was removed.
    virtual void OnParamRemoved(const CZEntityAddr& reference, bool wholeParam) {}
    // Whether the action is deleted with an entity (kZWholeEntity) or a parameter. Otherwise it is only
    // unlinked.
    virtual bool DependsOn(const CZEntity* entity, int paramId) const { return paramId == kZWholeEntity; }
    virtual void UnlinkEntity(CZEntity* entity, int paramId) {}

    // The entities that the action reads, and those that it changes.
    virtual int GetInputCount() const { return 0; }
    virtual CZIOEntity* GetInput(int index) const { return nullptr; }
    virtual int GetOutputCount() const { return 0; }
    virtual CZIOEntity* GetOutput(int index) const { return nullptr; }

    // The settings that a trigger to this action can have, and those it begins with.
    virtual bool AcceptsCondition(int condition) const { return false; }
    virtual bool AcceptsMode(int mode) const;
    virtual bool AcceptsStartMode(int startMode) const;
    virtual bool AcceptsStopMode(int stopMode) const { return false; }
    virtual int DefaultCondition() const;
    virtual int DefaultMode() const;
    virtual int DefaultStartMode() const;
    virtual int DefaultStopMode() const;

    // Timed actions take part in the timeline. They are undone when the clock jumps back before their start.
    virtual bool IsTimed() const { return false; }
    virtual void RestoreInitialState() {}
    // Whether processors compute the action's effect.
    virtual bool NeedsProcessorPass() const { return false; }

    // A disabled action isn't started or stopped by triggers.
    bool IsEnabled() const { return m_enabled; }
    void SetEnabledFlag() { m_enabled = true; }
    void ClearEnabledFlag() { m_enabled = false; }

    // The triggers of the action. They add and remove themselves.
    void AddTrigger(CZActionTrigger* trigger);
    void RemoveTrigger(CZActionTrigger* trigger);
    int GetTriggerCount() const { return m_triggers.GetCount(); }
    void DetachAllTriggers();  // deletes them
    // Whether a sensor triggers the action, directly or through composite actions.
    bool HasSensor() const;

    // The composite actions that contain this one. They add and remove themselves; removing returns a
    // negative status when the composite isn't listed.
    void AddComposite(CZCompositeAction* composite);
    int RemoveComposite(CZCompositeAction* composite);
    int GetCompositeCount() const { return m_composites.GetCount(); }
    void LeaveComposites();

    // The behaviours that the action belongs to. They add and remove themselves.
    const CZBehaviorPtrFArray& GetBehaviors() const { return m_behaviors; }
    void AddBehavior(CZBehavior* behavior);
    void RemoveBehavior(CZBehavior* behavior);

protected:
    // Called first by the functions that initialise an action without a stream.
    void BeginSetUp() { MarkLoaded(); }
    // Register the action with an entity that it reads (source) or changes (target). Only then is it notified
    // when the entity, or one of its parameters, is deleted.
    void LinkSource(CZIOEntity* entity);
    void UnlinkSource(CZIOEntity* entity);
    void LinkTarget(CZIOEntity* entity);
    void UnlinkTarget(CZIOEntity* entity);

private:
    CZPtrArray<CZActionTrigger*> m_triggers;
    CZPtrArray<CZCompositeAction*> m_composites;
    CZBehaviorPtrFArray m_behaviors;
    bool m_enabled = true;
    bool m_inRunWrite = false;
};
