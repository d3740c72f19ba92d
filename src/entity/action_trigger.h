// Binds an event of a sensor, or a step of a composite action, to one action.
//
// When its source fires, the trigger applies its condition, delay, repeat limit and least interval, and then
// starts, stops, enables or disables the action as its mode says. The action determines which settings are
// allowed.
#pragma once

#include <cfloat>

#include "entity/param_table.h"

class CZAction;
class CZSensor;
class IZActionTriggerSrc;

constexpr int kZParamTriggerCondition = 70000001;
constexpr int kZParamTriggerMode = 70000002;
constexpr int kZParamTriggerStartMode = 70000003;
constexpr int kZParamTriggerStopMode = 70000004;
constexpr int kZParamTriggerKeyFilter = 70000005;
constexpr int kZParamTriggerRepeatLimit = 70000006;
constexpr int kZParamTriggerDelay = 70000007;
constexpr int kZParamTriggerMinInterval = 70000008;

enum EZActionTriggerCondition : int {
    kZConditionAny = 0,         // a true event activates, a false one deactivates
    kZConditionTrue = 1,        // a true event activates
    kZConditionRisingEdge = 2,  // a true event activates when the last one wasn't; a false one deactivates
    kZConditionFalse = 3,       // a false event activates
};

// The effects of activation and deactivation on the action.
enum EZActionTriggerMode : int {
    kZTriggerStartStop = 1,
    kZTriggerStopStart = 2,
    kZTriggerToggleRun = 3,
    kZTriggerToggleRunFromOn = 4,  // the first firing stops it
    kZTriggerEnableDisable = 5,
    kZTriggerDisableEnable = 6,
    kZTriggerToggleEnable = 7,
    kZTriggerToggleEnableFromOn = 8,  // the first firing disables it
};

enum EZActionStartMode : int {
    kZStartNone = 0,
    kZStartFromBeginning = 1,
    kZStartResume = 2,
};

enum EZActionStopMode : int {
    kZStopNone = 0,
    kZStopPause = 1,
    kZStopStop = 2,
    kZStopPauseReverse = 3,  // plays back from where it is
    kZStopNotStoppable = 4,
    kZStopGoToEnd = 5,
    kZStopGoToStart = 6,
};

class CZActionTrigger : public CZTabledParams<CZActionTrigger, CZKindOf<CZEntity, kZClassActionTrigger>> {
public:
    static constexpr int kKeyFilterBits = 3;  // control and shift
    static constexpr int kRecordSize = 24;    // in a stream

    ~CZActionTrigger() override;
    void Reset() override;
    EZFamily GetFamily() const override { return kZFamilyNone; }
    bool HasName() const override { return false; }
    static const CZParamRow* FindParam(int id);

    // Binds a new trigger, with the default settings of its action.
    void Attach(CZAction* action, IZActionTriggerSrc* source);
    CZAction* GetAction() const { return m_action; }
    void ForgetAction() { m_action = nullptr; }  // when the action was deleted
    IZActionTriggerSrc* GetSource() const { return m_source; }
    CZSensor* GetSourceSensor() const;  // null when the source isn't an event

    // Ignores values that the action doesn't accept.
    void SetCondition(int condition);
    void SetMode(int mode);
    void SetStartMode(int startMode);
    void SetStopMode(int stopMode);
    void SetRepeatLimit(int limit);
    void AddKeyFilter(int modifiers);
    void SetDelay(float seconds);  // rounded to tenths
    void SetMinInterval(float seconds);
    void CopySettings(const CZActionTrigger& other);

    int GetCondition() const { return m_condition; }
    int GetMode() const { return m_mode; }
    int GetStopMode() const { return m_stopMode; }
    int GetRepeatLimit() const { return m_repeatLimit; }
    int GetKeyFilter() const { return m_keyFilter; }
    float GetDelay() const { return m_delay; }
    bool IsOn() const { return m_on; }

    // The two sides of a firing whose condition and delay have been met. Both return whether it had an
    // effect. late is how many seconds after its due time it comes.
    bool Activate(float late) { return Apply(true, late); }
    bool Deactivate(float late) { return Apply(false, late); }
    // The same after the delay. Meanwhile, the firing waits in the event dispatcher and counts as effective.
    bool FireDelayed(bool activate, float late, IZUniverseMgr* manager);

    // The record is part of the source's.
    int ReadRecord(CZIStream& stream, IZActionTriggerSrc* source, IZUniverseMgr* manager);
    int WriteRecord(CZOStream& stream, IZUniverseMgr* manager) const;

private:
    // The number of effective firings of one side, and the time of the last one.
    struct History {
        int count = 0;
        float lastTime = FLT_MAX;
    };

    bool Apply(bool activate, float late);
    void ResetOnFlag();
    void StartAction(float late);
    void StopAction();
    void EnableAction();
    void DisableAction();

    int m_condition = kZConditionAny;
    int m_mode = 0;
    int m_startMode = kZStartNone;
    int m_stopMode = kZStopNone;
    int m_repeatLimit = 100000;
    int m_keyFilter = 0;
    float m_delay = 0;
    float m_minInterval = 0;
    CZAction* m_action = nullptr;
    IZActionTriggerSrc* m_source = nullptr;
    bool m_on = false;  // the assumed state of the action, which the toggling modes invert
    History m_activations;
    History m_deactivations;
};
