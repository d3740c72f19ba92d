#include "entity/action.h"

#include "core/param_value.h"
#include "core/status.h"
#include "entity/action_trigger.h"
#include "entity/composite_action.h"

CZAction::~CZAction() {
    for (CZActionTrigger* trigger : m_triggers) trigger->ForgetAction();
}

void CZAction::Reset() {
    m_inRunWrite = false;
    DetachAllTriggers();
    LeaveComposites();
    CZIOEntity::Reset();
}

int CZAction::GetParamType(int id) const {
    return id == kZParamActionRun ? kZParamTypeBool : CZIOEntity::GetParamType(id);
}

bool CZAction::GetParamBool(int id) {
    return id == kZParamActionRun ? false : CZIOEntity::GetParamBool(id);
}

void CZAction::SetParamBool(int id, bool value) {
    if (id != kZParamActionRun) return CZIOEntity::SetParamBool(id, value);
    if (m_inRunWrite) return;
    m_inRunWrite = true;
    const CZEntityAddr self(this);
    if (value)
        Start(0);
    else if (AcceptsStopMode(kZStopStop))
        Stop();
    if (self.GetEntity()) m_inRunWrite = false;
}

// ---- What triggers ask

bool CZAction::AcceptsMode(int mode) const {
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
    while (m_triggers.GetCount()) {
        CZActionTrigger* trigger = m_triggers[0];
        IZActionTriggerSrc* source = trigger->GetSource();
        if (source && source->FindTrigger(trigger) >= 0) {
            source->RemoveTrigger(trigger);
        } else {  // one that is still being read
            trigger->ForgetAction();
            m_triggers.RemoveAt(0);
        }
    }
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
