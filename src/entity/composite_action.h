// An action that runs other actions: all of them, a random one, or the next one in order.
//
// It owns a trigger for each sub-action, with its own delay. No composite action may contain itself, even
// indirectly: sub-actions that would form such a cycle are refused, in streams too.
#pragma once

#include <memory>
#include <vector>

#include "entity/action.h"
#include "entity/trigger_source.h"

constexpr int kZParamCompositeRunMode = 50000500;

enum EZCompositeRunMode : int {
    kZRunAll = 1,
    kZRunRandom = 2,
    kZRunNextStopAtLast = 3,
    kZRunNextCyclic = 4,
};

// Limits how many nested composite actions are followed, and how deep. All functions that descend from one to
// its sub-actions create it. Real scenes have few levels, but a damaged stream may have any number.
class CZCompositeScope {
public:
    CZCompositeScope();
    ~CZCompositeScope();
    CZCompositeScope(const CZCompositeScope&) = delete;
    CZCompositeScope& operator=(const CZCompositeScope&) = delete;
    bool IsTooDeep() const { return m_tooDeep; }

private:
    bool m_tooDeep;
};

class CZCompositeAction
    : public CZTabledClass<CZCompositeAction, CZAction, kZClassCompositeAction, kZTagCompositeAction>,
      public IZActionTriggerSrc {
public:
    CZCompositeAction();
    ~CZCompositeAction() override;
    void Reset() override;
    static const CZParamRow* FindParam(int id);
    int WriteData(CZOStream& stream) override;
    int ReadData(CZIStream& stream) override;
    int WriteRefs(CZOStream& stream) override;
    int ReadRefs(CZIStream& stream) override;

    bool IsComposite() const override { return true; }
    void Start(float late) override { Run(true, late); }
    void Stop() override { Run(false, 0); }
    float GetDuration() const override;
    bool IsRunning() const override;
    bool AcceptsCondition(int condition) const override { return true; }
    bool AcceptsMode(int mode) const override { return true; }
    bool AcceptsStopMode(int stopMode) const override;
    int DefaultStopMode() const override;
    bool IsTimed() const override { return true; }

    int GetRunMode() const { return m_runMode; }
    void SetRunMode(int runMode);  // ignores unknown values

    // kZDone, or kZFailed if the action is already contained, or contains this one.
    int AddSubAction(CZAction* action, float delay);
    void RemoveSubTrigger(int index);
    void RemoveAllSubActions();
    int GetSubTriggerCount() const { return int(m_subTriggers.size()); }
    CZActionTrigger* GetSubTrigger(int index) const;  // null when out of range
    CZAction* GetSubAction(int index) const;          // null when out of range
    int FindSubTrigger(const CZAction* action) const;
    bool Contains(const CZAction* action) const;  // at any depth
    int CountSubActions() const;                  // at every depth

    // IZActionTriggerSrc
    int FindTrigger(const CZActionTrigger* trigger) const override;
    void RemoveTrigger(CZActionTrigger* trigger) override;
    bool IsSensorEvent() const override { return false; }
    int GetEventIndex() const override { return 0; }
    CZSensor* GetSensor() const override { return nullptr; }
    CZCompositeAction* GetCompositeAction() const override { return const_cast<CZCompositeAction*>(this); }

private:
    void Run(bool activate, float late);
    void FireSubTrigger(int index, bool activate, float late);
    bool ClosesRing(const CZAction* action) const;

    std::vector<std::unique_ptr<CZActionTrigger>> m_subTriggers;
    int m_runMode = kZRunAll;
    int m_currentIndex = -1;
};
