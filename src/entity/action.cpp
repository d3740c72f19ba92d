/*
 * Keeps the links between an action and the triggers, composite actions and behaviours that refer
 * to it, and answers which settings a trigger may take. The lists hold plain pointers that the
 * other side normally adds and removes, so teardown asks that side to let go and relies on its
 * call back to shorten the list. Starting and stopping are left to subclasses.
 */
#include "entity/action.h"

#include "core/status.h"
#include "entity/action_trigger.h"
#include "entity/composite_action.h"

CZAction::~CZAction() {
    // Otherwise a trigger that outlives the action would call RemoveTrigger on freed memory from
    // its own destructor.
    for (CZActionTrigger* trigger : m_triggers) trigger->ForgetAction();
}

void CZAction::Reset() {
    m_inRunWrite = false;
    DetachAllTriggers();
    LeaveComposites();
    CZIOEntity::Reset();
}

const CZParamRow* CZAction::FindParam(int id) {
    constexpr auto get = [](const CZAction&) { return false; };
    constexpr auto run = [](CZAction& self, bool on) {
        if (self.m_inRunWrite) return;
        self.m_inRunWrite = true;
        // Start or Stop may delete this action, so the flag is cleared only if the address still
        // finds it.
        const CZEntityAddr address(&self);
        if (on)
            self.Start(0);
        else if (self.AcceptsStopMode(kZStopStop))
            self.Stop();
        if (address.GetEntity()) self.m_inRunWrite = false;
    };
    static constexpr CZParamRow kRows[] = {ZParam<get, run>(kZParamActionRun)};
    return ZFindParam<kRows>(id);
}

// ---- Questions from triggers

bool CZAction::AcceptsMode(int mode) const {
    // A stoppable action accepts any number, even 0. Otherwise only modes 1 and 5 to 8 pass.
    if (DefaultStopMode() != kZStopNotStoppable) return true;
    return mode == kZTriggerStartStop ||
           (mode >= kZTriggerEnableDisable && mode <= kZTriggerToggleEnableFromOn);
}

bool CZAction::AcceptsStartMode(int startMode) const {
    return startMode == kZStartFromBeginning;
}

int CZAction::DefaultCondition() const {
    return kZConditionTrue;
}

int CZAction::DefaultMode() const {
    return kZTriggerStartStop;
}

int CZAction::DefaultStartMode() const {
    return kZStartFromBeginning;
}

int CZAction::DefaultStopMode() const {
    // AcceptsStopMode refuses everything in this class, so a new trigger keeps kZStopNone unless a
    // subclass accepts the pause.
    return kZStopPause;
}

// ---- Lists

void CZAction::AddTrigger(CZActionTrigger* trigger) {
    m_triggers.Add(trigger);
}

void CZAction::RemoveTrigger(CZActionTrigger* trigger) {
    m_triggers.RemoveAt(m_triggers.IndexOf(trigger));
}

void CZAction::DetachAllTriggers() {
    // Index 0 is a new trigger each time, because removal through the source must also take the
    // trigger out of m_triggers.
    while (m_triggers.GetCount()) {
        CZActionTrigger* trigger = m_triggers[0];
        IZActionTriggerSrc* source = trigger->GetSource();
        if (source && source->FindTrigger(trigger) >= 0) {
            source->RemoveTrigger(trigger);
        } else {  // one that is still being read
            // After this the trigger no longer unlists itself, so the entry is dropped here.
            trigger->ForgetAction();
            m_triggers.RemoveAt(0);
        }
    }
}

bool CZAction::HasSensor() const {
    const CZCompositeScope scope;
    // The search climbs through composites recursively; past the depth limit, a branch counts as
    // having no sensor.
    if (scope.IsTooDeep()) return false;
    for (const CZActionTrigger* trigger : m_triggers) {
        const IZActionTriggerSrc* source = trigger->GetSource();
        if (source && (source->GetSensor() || source->GetCompositeAction()->HasSensor())) return true;
    }
    return false;
}

void CZAction::AddComposite(CZCompositeAction* composite) {
    m_composites.Add(composite);
}

int CZAction::RemoveComposite(CZCompositeAction* composite) {
    const int index = m_composites.IndexOf(composite);
    if (index < 0) return kZFailed;
    m_composites.RemoveAt(index);
    return 0;
}

void CZAction::LeaveComposites() {
    while (const int count = m_composites.GetCount()) {
        CZCompositeAction* composite = m_composites[count - 1];
        // RemoveSubTrigger has to lead back to RemoveComposite, or the loop wouldn't end.
        const int index = composite->FindSubTrigger(this);
        if (index >= 0)
            composite->RemoveSubTrigger(index);
        else
            m_composites.RemoveAt(count - 1);
    }
}

void CZAction::AddBehavior(CZBehavior* behavior) {
    if (m_behaviors.IndexOf(behavior) < 0) m_behaviors.Add(behavior);
}

void CZAction::RemoveBehavior(CZBehavior* behavior) {
    m_behaviors.RemoveAt(m_behaviors.IndexOf(behavior));
}

void CZAction::LinkSource(CZIOEntity* entity) {
    entity->AddSourceAction(this);
}

void CZAction::UnlinkSource(CZIOEntity* entity) {
    entity->RemoveSourceAction(this);
}

void CZAction::LinkTarget(CZIOEntity* entity) {
    entity->AddTargetAction(this);
}

void CZAction::UnlinkTarget(CZIOEntity* entity) {
    entity->RemoveTargetAction(this);
}
