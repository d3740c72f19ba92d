/*
 * Holds parameter values until the next update and then writes each one to its target once.
 * SetEntryCount makes empty entries, SetEntry gives them a target and a value, and Update empties
 * the value it applies, so a kept driver can be refilled through SetValue.
 */
#include "animation/param_edit_driver.h"

#include <utility>

#include "core/status.h"
#include "entity/universe_mgr.h"

void CZParamEditDriver::Reset() {
    // The slots come from the entries, so they are unlinked while these still exist.
    UnlinkSlots();
    m_entries.clear();
    m_kept = false;
    CZProcessor::Reset();
}

CZSlot CZParamEditDriver::GetOutput(int slot) const {
    const Entry* entry = FindEntry(slot);
    if (!entry) return {};
    return {ZCastTo<CZIOEntity>(entry->target.GetEntity()), entry->target.GetParamId()};
}

int CZParamEditDriver::Update() {
    int status = kZNothingToDo;
    for (int i = 0; i < GetOutputCount(); i++) {
        // With 3 entries, the reversed order is 2, 1, 0.
        Entry& entry = *FindEntry(m_reversed ? GetOutputCount() - 1 - i : i);
        CZEntity* entity = entry.target.GetEntity();
        if (!entity || entry.value.GetType() == kZParamTypeNone) continue;
        // The value is taken out before the call, so one that is set for this entry during the
        // call is kept for later.
        const CZParamValue value = std::exchange(entry.value, {});
        entity->SetParamAt(entry.target.GetParamId(), entry.target.GetElement(), value);
        status = kZDone;
    }
    return status;
}

void CZParamEditDriver::SetEntryCount(int count) {
    MarkLoaded();
    UnlinkSlots();
    m_entries.clear();
    for (int i = 0; i < count; i++) m_entries.push_back(std::make_unique<Entry>());
}

CZParamEditDriver::Entry* CZParamEditDriver::FindEntry(int index) const {
    return index >= 0 && index < GetOutputCount() ? m_entries[size_t(index)].get() : nullptr;
}

void CZParamEditDriver::SetEntry(int index, const CZEntityAddr& target, const CZParamValue& value) {
    Entry* entry = FindEntry(index);
    if (!entry) return;
    // GetOutput reads the target, so the links to the old one must go before it changes.
    UnlinkSlots();
    entry->target.CopyFrom(target);
    LinkSlots();
    SetValue(index, value);
}

void CZParamEditDriver::SetValue(int index, const CZParamValue& value) {
    Entry* entry = FindEntry(index);
    if (!entry) return;
    entry->value = value;
    // Needs a framework, so the driver must have one before it gets values.
    GetFramework()->RequestUpdate();
}
