// The event dispatcher's records of states moved by camera controllers and manipulators.
#include "behavior/event_dispatcher.h"
#include "scene/full_ks.h"
#include "scene/object.h"
#include "scene/pose_mixer.h"

namespace {

// The switch compares exact type ids, so a class derived from one of these four under an id of its
// own gets no records.
bool IsManipulator(const CZProcessor* processor) {
    switch (processor->GetTypeId()) {
        case kZClassKSManipulator:
        case kZClassPanCamera:
        case kZClassZoomCamera:
        case kZClassOrbitCamera:
            return true;
        default:
            return false;
    }
}

}  // namespace

// The change count taken here is the baseline. If the state's count is 7 now, HasChanged is false
// until the count moves to 8, and stays true while the two differ.
CZKSManipRecord::CZKSManipRecord(CZProcessor* processor, CZFullKS* state)
    : m_processor(processor), m_state(state), m_changeCount(state->GetChangeCount()) {}

bool CZKSManipRecord::IsOf(const CZProcessor* processor) const {
    return m_processor.GetEntity() == processor;
}

CZFullKS* CZKSManipRecord::GetState() const {
    return static_cast<CZFullKS*>(m_state.GetEntity());
}

// A state that no longer exists counts as unchanged, so a caller that gets true can use GetState()
// without a null check.
bool CZKSManipRecord::HasChanged() const {
    return GetState() && GetState()->GetChangeCount() != m_changeCount;
}

// Adds one record for each pose mixer output that has a state, and raises m_manipulatorState once
// per record. Two mixers, one of them without a state, give one record and one step.
void CZEventDispatcher::AddManipRecords(CZProcessor* processor) {
    if (!m_active || !IsManipulator(processor)) return;
    for (int i = 0; i < processor->GetOutputCount(); i++) {
        CZIOEntity* output = processor->GetOutput(i).entity;
        if (!output || output->GetTypeId() != kZClassPoseMixer) continue;
        CZFullKS* state = static_cast<CZPoseMixer*>(output)->GetKS();
        if (!state) continue;
        m_manipRecords.push_back(std::make_unique<CZKSManipRecord>(processor, state));
        m_manipulatorState++;
    }
}

// Dead records go too, whichever processor they belonged to. The counter rises by one however many
// records are erased, and stays put if none are.
void CZEventDispatcher::RemoveManipRecords(CZProcessor* processor) {
    if (!m_active || !IsManipulator(processor)) return;
    if (std::erase_if(m_manipRecords,
                      [=](const auto& record) { return record->IsDead() || record->IsOf(processor); }))
        m_manipulatorState++;
}

// Removal must come first, as it would also erase records just added for this processor. The new
// records take fresh baselines, so earlier changes no longer count.
void CZEventDispatcher::OnProcessorChanged(CZProcessor* processor) {
    RemoveManipRecords(processor);
    AddManipRecords(processor);
}

void CZEventDispatcher::PruneManipRecords() {
    if (std::erase_if(m_manipRecords, [](const auto& record) { return record->IsDead(); }))
        m_manipulatorState++;
}

bool CZEventDispatcher::HasManipulatedStateChanged(bool* cameraMoved) {
    PruneManipRecords();
    bool changed = false;
    *cameraMoved = false;
    // The loop runs on after the first change, because a later record may be the one that belongs
    // to a camera.
    for (const auto& record : m_manipRecords) {
        if (!record->HasChanged()) continue;
        changed = true;
        const CZFullKS* state = record->GetState();
        // Just the first owner is examined; a state without owners still counts as changed but
        // never as a camera's.
        const CZEntity* owner = state->GetOwnerCount() ? state->GetOwner(0) : nullptr;
        if (owner && owner->IsObject() && static_cast<const CZObject*>(owner)->IsCamera())
            *cameraMoved = true;
    }
    return changed;
}

// An object without a state matches nothing, even though null could equal a lost state, because
// HasChanged is false for a record without one.
bool CZEventDispatcher::WasMovedByManipulator(const CZEntity* entity) {
    if (!entity || !entity->IsObject()) return false;
    const CZFullKS* state = static_cast<const CZObject*>(entity)->GetKS();
    for (const auto& record : m_manipRecords)
        if (!record->IsDead() && record->GetState() == state && record->HasChanged()) return true;
    return false;
}
