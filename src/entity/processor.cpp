/*
 * Implements what processors share: a parameter table, their record in a stream, and the
 * bookkeeping of slots. Slots are read through the virtual getters, so the searches and the
 * linking work for whatever slots a subclass reports. Linking enters the processor in the lists of
 * the entities it reads and writes, and unlinking walks the same slots again to undo that. The
 * mixable kind adds a weight to the table and to the record.
 */
#include "entity/processor.h"

#include "core/persist_context.h"
#include "entity/universe_mgr.h"

const CZParamRow* CZProcessor::FindParam(int id) {
    using T = CZProcessor;
    // Only the framework switches interactive processors.
    constexpr auto isSwitchable = [](const T& self) { return !self.IsInteractive(); };
    // Doesn't set m_active itself but asks the framework to switch the processor. Nothing happens
    // when the value is unchanged or when there is no framework.
    constexpr auto activate = [](T& self, bool on) {
        if (on == self.m_active || !self.GetFramework()) return;
        if (on)
            self.GetFramework()->ActivateProcessor(&self);
        else
            self.GetFramework()->DeactivateProcessor(&self);
    };
    // Static, because ZFindParam takes the table as a template argument.
    static constexpr CZParamRow kRows[] = {
        ZParam<&T::m_active, activate>(kZParamProcessorActive).SettableIf<isSwitchable>(),
        ZParam<&T::ShowsGizmo, [](T& self, bool on) { self.m_showsGizmo = on; }>(kZParamProcessorShowGizmo),
    };
    return ZFindParam<kRows>(id);
}

int CZProcessor::WriteData(CZOStream& stream) {
    const int status = CZIOEntity::WriteData(stream);
    // The base record comes first and ReadBools2 must name the flags in the same order. The active
    // state isn't part of this record.
    return ZFailed(status) ? status : stream.WriteBools2(m_interactiveOnly, m_showsGizmo);
}

int CZProcessor::ReadData(CZIStream& stream) {
    const int status = CZIOEntity::ReadData(stream);
    return ZFailed(status) ? status : stream.ReadBools2(&m_interactiveOnly, &m_showsGizmo);
}

using CZSlotAccess = CZSlot (CZProcessor::*)(int) const;

static int FindSlot(const CZProcessor* processor, int count, CZSlotAccess getSlot, const CZEntity* entity,
                    int paramId) {
    for (int i = 0; i < count; i++) {
        const CZSlot slot = (processor->*getSlot)(i);
        // The first test keeps a null entity from matching an empty slot, so searching for null
        // gives -1.
        if (slot.entity && slot.entity == entity && entity->MatchParamId(slot.paramId, paramId)) return i;
    }
    return -1;
}

int CZProcessor::FindInputIndex(const CZEntity* entity, int paramId) const {
    return FindSlot(this, GetInputCount(), &CZProcessor::GetInput, entity, paramId);
}

int CZProcessor::FindOutputIndex(const CZEntity* entity, int paramId) const {
    return FindSlot(this, GetOutputCount(), &CZProcessor::GetOutput, entity, paramId);
}

// Calls a function for all entities in the slots, except the processor itself.
template <class TFunction>
static void ForEachLinked(const CZProcessor* processor, int count, CZSlotAccess getSlot,
                          const TFunction& function) {
    for (int i = 0; i < count; i++) {
        CZIOEntity* linked = (processor->*getSlot)(i).entity;
        // An entity in two slots is visited twice, once for each slot, both when linking and when
        // unlinking, so additions and removals pair up.
        if (linked && linked != processor) function(linked);
    }
}

void CZProcessor::LinkSlots() {
    ForEachLinked(this, GetInputCount(), &CZProcessor::GetInput,
                  [this](CZIOEntity* entity) { entity->AddInputUser(this); });
    ForEachLinked(this, GetOutputCount(), &CZProcessor::GetOutput,
                  [this](CZIOEntity* entity) { entity->AddDriver(this); });
}

// Call this before changing a slot, and LinkSlots afterwards. An entity that has already left its
// slot isn't visited here and would keep this processor in its list.
void CZProcessor::UnlinkSlots() {
    ForEachLinked(this, GetInputCount(), &CZProcessor::GetInput,
                  [this](CZIOEntity* entity) { entity->RemoveInputUser(this); });
    ForEachLinked(this, GetOutputCount(), &CZProcessor::GetOutput,
                  [this](CZIOEntity* entity) { entity->RemoveDriver(this); });
}

const CZParamRow* CZMixableProcessor::FindParam(int id) {
    static constexpr CZParamRow kRows[] = {ZParam<&CZMixableProcessor::m_weight>(kZParamMixableWeight)};
    return ZFindParam<kRows>(id);
}

int CZMixableProcessor::WriteData(CZOStream& stream) {
    const int status = CZProcessor::WriteData(stream);
    return ZFailed(status) ? status : stream.WriteFloat(m_weight);
}

int CZMixableProcessor::ReadData(CZIStream& stream) {
    const int status = CZProcessor::ReadData(stream);
    return ZFailed(status) ? status : stream.ReadFloat(&m_weight);
}
