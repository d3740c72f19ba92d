/*
 * Holds the triggers of one sensor event and decides which of them react when it fires. Both ways
 * of firing lead to FireMatching, which picks triggers by key filter and passes each to
 * FireTrigger. That checks the timeline mode and the condition of the trigger, then runs it at
 * once or queues it when the event is late. The last state is kept between calls to recognise a
 * rising edge. Actions may change the trigger list or delete the sensor during firing, so the loop
 * checks for both.
 */
#include "entity/sensor_event_port.h"

#include "core/persist_context.h"
#include "entity/action.h"
#include "entity/action_trigger.h"
#include "entity/sensor.h"
#include "entity/universe_mgr.h"

namespace {

// Tells FireMatching to skip the comparison of key filters.
constexpr int kAnyKeys = -1;

}  // namespace

CZSensorEventPort::CZSensorEventPort() = default;
CZSensorEventPort::~CZSensorEventPort() = default;

void CZSensorEventPort::Bind(CZSensor* sensor, const char* name) {
    m_sensor = sensor;
    m_name = name;
}

void CZSensorEventPort::ClearName() {
    m_name.Clear();
    m_selected = false;
}

int CZSensorEventPort::GetEventIndex() const {
    return m_sensor ? m_sensor->FindEvent(this) : -1;
}

// ---- Triggers

CZActionTrigger* CZSensorEventPort::AddTrigger(CZAction* action) {
    auto trigger = std::make_unique<CZActionTrigger>();
    trigger->SetFramework(action->GetFramework());
    trigger->Attach(action, this);
    m_triggers.push_back(std::move(trigger));
    // The pointer stays valid when the list grows, since the list moves only the unique_ptr and
    // not the trigger.
    return m_triggers.back().get();
}

CZActionTrigger* CZSensorEventPort::GetTrigger(int index) const {
    return index >= 0 && index < GetTriggerCount() ? m_triggers[size_t(index)].get() : nullptr;
}

CZActionTrigger* CZSensorEventPort::FindTriggerTo(const CZAction* action) const {
    for (const auto& trigger : m_triggers)
        if (trigger->GetAction() == action) return trigger.get();
    return nullptr;
}

int CZSensorEventPort::FindTrigger(const CZActionTrigger* trigger) const {
    for (int i = 0; i < GetTriggerCount(); i++)
        if (m_triggers[size_t(i)].get() == trigger) return i;
    return -1;
}

void CZSensorEventPort::RemoveTrigger(CZActionTrigger* trigger) {
    const int index = FindTrigger(trigger);
    if (index < 0) return;
    // The trigger leaves the list before its Reset, so a nested call to remove it finds nothing
    // and returns. The local pointer keeps it alive until Reset is done.
    const std::unique_ptr<CZActionTrigger> removed = std::move(m_triggers[size_t(index)]);
    m_triggers.erase(m_triggers.begin() + index);
    removed->Reset();
}

void CZSensorEventPort::RemoveTriggerTo(const CZAction* action) {
    // Without a trigger to the action this passes null, which matches no entry, so nothing is
    // removed.
    RemoveTrigger(FindTriggerTo(action));
}

void CZSensorEventPort::RemoveAllTriggers() {
    while (!m_triggers.empty()) RemoveTrigger(m_triggers.front().get());
}

// ---- Firing

bool CZSensorEventPort::Fire(bool state, float late, IZUniverseMgr* manager) {
    return FireMatching(kAnyKeys, state, late, manager);
}

bool CZSensorEventPort::FireFiltered(bool state, int modifiers, float late, IZUniverseMgr* manager) {
    // Other modifier bits are dropped, and the rest must equal the filter of the trigger exactly.
    // A trigger with filter 0 thus doesn't fire while a modifier within the mask is set.
    return FireMatching(modifiers & CZActionTrigger::kKeyFilterBits, state, late, manager);
}

bool CZSensorEventPort::FireMatching(int keyFilter, bool state, float late, IZUniverseMgr* manager) {
    bool fired = false;

    // Actions can call the page, which can delete triggers and the sensor itself.
    const CZEntityAddr sensor(m_sensor);
    for (int i = 0; i < GetTriggerCount();) {
        CZActionTrigger* trigger = m_triggers[size_t(i)].get();
        if (keyFilter == kAnyKeys || trigger->GetKeyFilter() == keyFilter) {
            if (FireTrigger(trigger, state, late, manager)) fired = true;
            // The port belongs to the sensor and is gone with it, so no member may be touched from
            // here on, not even m_lastState.
            if (!sensor.GetEntity()) return fired;
        }
        // Advances only if the trigger is still in its place. When A in A B C removes itself, B
        // moves to index 0 and is handled next instead of being skipped.
        if (i < GetTriggerCount() && m_triggers[size_t(i)].get() == trigger) i++;
    }

    // A true event that reached no action doesn't count as the rising edge.
    m_lastState = state && fired;
    return fired;
}

bool CZSensorEventPort::FireTrigger(CZActionTrigger* trigger, bool state, float late,
                                    IZUniverseMgr* manager) {
    // In timeline mode, only timed actions take part.
    if (manager && manager->IsTimelineMode()) {
        const CZAction* action = trigger->GetAction();
        const int mode = trigger->GetMode();
        if (!action || !action->IsTimed() || mode < kZTriggerStartStop || mode > kZTriggerToggleRunFromOn)
            return false;
    }

    bool activate = state;
    switch (trigger->GetCondition()) {
        case kZConditionTrue:
            if (!state) return false;
            break;
        case kZConditionRisingEdge:
            // Only a repeated true is stopped. A false state passes and reaches the trigger with
            // activate false.
            if (state && m_lastState) return false;
            break;
        case kZConditionFalse:
            if (state) return false;
            // The condition is met by a false state, so the action is still to be activated.
            activate = true;
            break;
        default:
            break;
    }

    // Late events are queued, to fire in the order of their due times. OnLateFiring reports later whether an
    // action was reached.
    if (late > 0 && manager) {
        // The remaining delay can be negative. A delay of 0.5 with an event 0.2 late leaves 0.3
        // and counts as fired; a delay of 0.1 leaves -0.1, and false is returned for now.
        manager->AddDelayedTrigger(trigger, activate, trigger->GetDelay() - late);
        return trigger->GetDelay() > late;
    }
    return trigger->FireDelayed(activate, late, manager);
}

// ---- Record

int CZSensorEventPort::WriteRecord(CZOStream& stream, IZUniverseMgr* manager) const {
    // The triggers come before the name, and ReadRecord depends on that order.
    int status = stream.WriteInt(GetTriggerCount());
    for (size_t i = 0; i < m_triggers.size() && !ZFailed(status); i++)
        status = m_triggers[i]->WriteRecord(stream, manager);
    if (!ZFailed(status)) status = stream.WriteString(GetName());
    return status;
}

int CZSensorEventPort::ReadRecord(CZIStream& stream, IZUniverseMgr* manager) {
    int count = 0;
    int status = stream.ReadCount(CZActionTrigger::kRecordSize, &count);
    for (int i = 0; i < count && !ZFailed(status); i++) {
        auto trigger = std::make_unique<CZActionTrigger>();
        status = trigger->ReadRecord(stream, this, manager);
        // A trigger whose record fails is dropped, while those read before it stay. The name is
        // then left unread.
        if (!ZFailed(status)) m_triggers.push_back(std::move(trigger));
    }

    const char* name = nullptr;
    if (!ZFailed(status)) status = stream.ReadString(&name);
    if (!ZFailed(status)) SetName(name);
    return status;
}
