/*
 * Turns a firing of a source into a call on the bound action. FireDelayed either queues the firing
 * with the manager or goes straight to Apply, which checks the enabled state, repeat limit and
 * interval, and then picks start, stop, enable or disable from the mode. The action can refuse a
 * condition or mode, except when a record is read. The trigger and its action hold plain pointers
 * to each other, so m_action and the action's trigger list must change together.
 */
#include "entity/action_trigger.h"

#include "core/persist_context.h"
#include "core/time_stamp.h"
#include "entity/action.h"
#include "entity/clock.h"
#include "entity/trigger_source.h"
#include "entity/universe_mgr.h"

namespace {

// The toggles that begin with an action that is on.
bool StartsOn(int mode) {
    return mode == kZTriggerToggleRunFromOn || mode == kZTriggerToggleEnableFromOn;
}

// The modes whose activation can bring a disabled action back.
bool CanEnable(int mode) {
    return mode == kZTriggerEnableDisable || mode == kZTriggerToggleEnable ||
           mode == kZTriggerToggleEnableFromOn;
}

}  // namespace

CZActionTrigger::~CZActionTrigger() {
    // Null after ForgetAction, when the action is going away and its list must not be touched.
    if (m_action) m_action->RemoveTrigger(this);
}

void CZActionTrigger::Reset() {
    if (m_action) m_action->RemoveTrigger(this);
    m_action = nullptr;
    m_source = nullptr;
    m_condition = kZConditionAny;
    m_mode = 0;
    m_startMode = kZStartNone;
    m_stopMode = kZStopNone;
    m_keyFilter = 0;
    CZEntity::Reset();
}

// ---- Settings

const CZParamRow* CZActionTrigger::FindParam(int id) {
    using T = CZActionTrigger;
    constexpr auto setKeyFilter = [](T& self, int modifiers) {
        // Writing the parameter replaces the filter, while AddKeyFilter only adds bits. The mask
        // keeps the lowest two, so 6 becomes 2.
        self.m_keyFilter = modifiers & kKeyFilterBits;
    };
    static constexpr CZParamRow kRows[] = {
        ZParam<&T::m_condition, &T::SetCondition>(kZParamTriggerCondition),
        ZParam<&T::m_mode, &T::SetMode>(kZParamTriggerMode),
        ZParam<&T::m_startMode, &T::SetStartMode>(kZParamTriggerStartMode),
        ZParam<&T::m_stopMode, &T::SetStopMode>(kZParamTriggerStopMode),
        ZParam<&T::m_keyFilter, setKeyFilter>(kZParamTriggerKeyFilter),
        ZParam<&T::m_repeatLimit, &T::SetRepeatLimit>(kZParamTriggerRepeatLimit),
        ZParam<&T::m_delay, &T::SetDelay>(kZParamTriggerDelay),
        ZParam<&T::m_minInterval, &T::SetMinInterval>(kZParamTriggerMinInterval),
    };
    return ZFindParam<kRows>(id);
}

void CZActionTrigger::Attach(CZAction* action, IZActionTriggerSrc* source) {
    MarkLoaded();
    // The setters below ask m_action, so it has to be set first. A default that the action refuses
    // leaves the member as it was.
    m_action = action;
    m_source = source;
    SetCondition(action->DefaultCondition());
    SetMode(action->DefaultMode());
    // Mode 0 would make Apply ignore every firing.
    if (!m_mode) SetMode(kZTriggerStartStop);
    SetStartMode(action->DefaultStartMode());
    SetStopMode(action->DefaultStopMode());
    action->AddTrigger(this);
}

CZSensor* CZActionTrigger::GetSourceSensor() const {
    return m_source ? m_source->GetSensor() : nullptr;
}

void CZActionTrigger::SetCondition(int condition) {
    if (m_action && m_action->AcceptsCondition(condition)) m_condition = condition;
}

void CZActionTrigger::SetMode(int mode) {
    if (m_action && m_action->AcceptsMode(mode)) m_mode = mode;
    // Runs even when the mode is refused, so any call puts a toggle back to its first state.
    ResetOnFlag();
}

void CZActionTrigger::SetStartMode(int startMode) {
    if (m_action && m_action->AcceptsStartMode(startMode)) m_startMode = startMode;
}

void CZActionTrigger::SetStopMode(int stopMode) {
    if (m_action && m_action->AcceptsStopMode(stopMode)) m_stopMode = stopMode;
}

void CZActionTrigger::SetRepeatLimit(int limit) {
    // Zero is allowed and makes Apply turn down every firing.
    if (limit >= 0) m_repeatLimit = limit;
}

void CZActionTrigger::AddKeyFilter(int modifiers) {
    m_keyFilter |= modifiers & kKeyFilterBits;
}

void CZActionTrigger::SetDelay(float seconds) {
    // Rounding comes before the test, so 0.04 means no delay, as does a negative value.
    const float rounded = ZRoundToTenth(seconds);
    m_delay = rounded > 0 ? rounded : 0;
}

void CZActionTrigger::SetMinInterval(float seconds) {
    m_minInterval = seconds > 0 ? seconds : 0;
}

void CZActionTrigger::CopySettings(const CZActionTrigger& other) {
    // The setters check each value against this trigger's own action, so a refused one keeps its
    // present value here.
    SetCondition(other.m_condition);
    SetMode(other.m_mode);
    if (!m_mode) SetMode(kZTriggerStartStop);
    SetStartMode(other.m_startMode);
    SetStopMode(other.m_stopMode);
    // Merges rather than copies: 1 here and 2 in the other trigger give 3.
    AddKeyFilter(other.m_keyFilter);
    SetDelay(other.m_delay);
    SetMinInterval(other.m_minInterval);
    m_repeatLimit = other.m_repeatLimit;
}

void CZActionTrigger::ResetOnFlag() {
    m_on = StartsOn(m_mode);
}

// ---- Firing

bool CZActionTrigger::FireDelayed(bool activate, float late, IZUniverseMgr* manager) {
    if (m_delay > 0 && manager) {
        // Lateness counts towards the wait: with a delay of 2 seconds, a firing that comes 0.5
        // late waits 1.5. The result is true before Apply has decided whether the firing counts.
        manager->AddDelayedTrigger(this, activate, m_delay - late);
        return true;
    }
    return Apply(activate, late);
}

bool CZActionTrigger::Apply(bool activate, float late) {
    // Check whether the firing counts.
    if (!m_action) return false;
    // Without the exception for CanEnable, no trigger could enable a disabled action again.
    if (!m_action->IsEnabled() && !(activate && CanEnable(m_mode))) return false;
    History& history = activate ? m_activations : m_deactivations;
    // Each side has its own count, so a limit of 1 allows one activation and one deactivation.
    if (history.count >= m_repeatLimit) return false;

    IZUniverseMgr* manager = m_action->GetFramework();
    const bool interactive = manager && manager->IsInteractive();
    const CZClock* clock = manager ? manager->GetClock() : nullptr;
    if (interactive && clock) {
        const float now = clock->GetTime();
        // lastTime starts at FLT_MAX, so the first firing passes, as does one after the clock has
        // jumped back. With an interval of 2 and a last firing at 10, one at 11 is refused and one
        // at 12 passes.
        if (now >= history.lastTime && m_minInterval > now - history.lastTime) return false;
    }

    // Run the action. It can call the page, which can delete the trigger.
    const CZEntityAddr self(this);
    switch (m_mode) {
        case kZTriggerStartStop:
        case kZTriggerStopStart:
            // In kZTriggerStopStart the comparison is reversed: activation gives true == false and
            // stops, deactivation gives false == false and starts.
            if (activate == (m_mode == kZTriggerStartStop))
                StartAction(late);
            else
                StopAction();
            break;
        case kZTriggerToggleRun:
        case kZTriggerToggleRunFromOn:
            // The toggles ignore which side fired. m_on follows this trigger's own firings, not
            // what others do to the action.
            if (m_on)
                StopAction();
            else
                StartAction(late);
            break;
        case kZTriggerEnableDisable:
        case kZTriggerDisableEnable:
            if (activate == (m_mode == kZTriggerEnableDisable))
                EnableAction();
            else
                DisableAction();
            break;
        case kZTriggerToggleEnable:
        case kZTriggerToggleEnableFromOn:
            if (m_on)
                DisableAction();
            else
                EnableAction();
            break;
        default:
            // Leaves before the history is updated, so an unknown mode uses up no repeats.
            return false;
    }

    // With the trigger deleted, history refers to freed memory; the firing still had its effect.
    if (!self.GetEntity()) return true;
    // Update the processors that depend on moved objects, even while the clock is stopped.
    if (manager) manager->RequestUpdate();
    if (interactive) history.count++;
    if (clock) history.lastTime = clock->GetTime();
    return true;
}

void CZActionTrigger::StartAction(float late) {
    // Set before the call, because Start or Resume may delete this trigger. With kZStartNone only
    // the flag changes.
    m_on = true;
    if (m_startMode == kZStartFromBeginning)
        m_action->Start(late);
    else if (m_startMode == kZStartResume)
        m_action->Resume();
}

void CZActionTrigger::StopAction() {
    m_on = false;
    // Cases with two calls use this copy, since the first call may delete the trigger and m_action
    // with it.
    CZAction* action = m_action;
    switch (m_stopMode) {
        case kZStopPause:
            if (!action->IsPaused()) action->Pause();
            break;
        case kZStopStop:
            action->Stop();
            break;
        case kZStopPauseReverse:
            if (!action->IsPaused()) action->Pause();
            action->ResumeReverse();
            break;
        case kZStopGoToEnd:
            // The jump comes before Stop, so the action is stopped at its end position.
            action->GoToEnd();
            action->Stop();
            break;
        case kZStopGoToStart:
            action->GoToStart();
            action->Stop();
            break;
        default:
            break;
    }
}

void CZActionTrigger::EnableAction() {
    m_action->SetEnabledFlag();
    m_on = true;
}

void CZActionTrigger::DisableAction() {
    m_action->ClearEnabledFlag();
    m_on = false;
}

// ---- Record

int CZActionTrigger::WriteRecord(CZOStream& stream, IZUniverseMgr* manager) const {
    // Field order and bounds must match ReadRecord. Each bound is one above the largest constant
    // of its enum, such as 9 for modes 0 to 8, so a new constant needs a new bound in both
    // functions. After a failure nothing more is written.
    int status = stream.WriteBoundedValue(4, unsigned(m_condition));
    if (!ZFailed(status)) status = stream.WriteBoundedValue(9, unsigned(m_mode));
    if (!ZFailed(status)) status = stream.WriteBoundedValue(3, unsigned(m_startMode));
    if (!ZFailed(status)) status = stream.WriteBoundedValue(7, unsigned(m_stopMode));
    if (!ZFailed(status)) status = stream.WriteUInt(unsigned(m_keyFilter));
    if (!ZFailed(status)) status = stream.WriteInt(m_repeatLimit);
    if (!ZFailed(status)) status = stream.WriteFloat(m_delay);
    if (!ZFailed(status)) status = stream.WriteFloat(m_minInterval);
    if (!ZFailed(status)) status = manager->WriteEntityRef(stream, m_action);
    return status;
}

int CZActionTrigger::ReadRecord(CZIStream& stream, IZActionTriggerSrc* source, IZUniverseMgr* manager) {
    SetFramework(manager);
    // The members are filled directly, because the setters would ignore every value while m_action
    // is null.
    stream.ReadBoundedValue(4, &m_condition);
    stream.ReadBoundedValue(9, &m_mode);
    // SetMode was bypassed, so the flag has to be derived from the mode here.
    ResetOnFlag();
    stream.ReadBoundedValue(3, &m_startMode);
    stream.ReadBoundedValue(7, &m_stopMode);
    // In old streams, stopping meant returning to the start.
    if (stream.IsVersionAtMost(1, 5, 105) && m_stopMode == kZStopStop) m_stopMode = kZStopGoToStart;
    stream.ReadInt(&m_keyFilter);
    m_keyFilter &= kKeyFilterBits;
    stream.ReadInt(&m_repeatLimit);
    stream.ReadFloat(&m_delay);
    int status = stream.ReadFloat(&m_minInterval);

    CZEntity* action = nullptr;
    if (!ZFailed(status)) status = manager->ReadEntityRef(stream, kZClassAction, &action);
    // On failure the trigger stays unbound, so its destructor has no action to unlist itself from.
    if (ZFailed(status)) return status;
    m_action = static_cast<CZAction*>(action);
    m_action->AddTrigger(this);
    m_source = source;
    return status;
}
