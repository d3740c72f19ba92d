#include "entity/processor.h"

#include "core/param_value.h"
#include "core/persist_context.h"
#include "entity/universe_mgr.h"

int CZProcessor::GetParamType(int id) const {
    if (id == kZParamProcessorActive || id == kZParamProcessorShowGizmo) return kZParamTypeBool;
    return CZIOEntity::GetParamType(id);
}

bool CZProcessor::IsParamSettable(int id) const {
    // What follows the user is switched by the framework alone.
    if (id == kZParamProcessorActive) return !IsInteractive();
    return CZIOEntity::IsParamSettable(id);
}

bool CZProcessor::GetParamBool(int id) {
    if (id == kZParamProcessorActive) return m_active;
    if (id == kZParamProcessorShowGizmo) return ShowsGizmo();
    return CZIOEntity::GetParamBool(id);
}

void CZProcessor::SetParamBool(int id, bool value) {
    if (id == kZParamProcessorActive) {
        if (value == m_active || !GetFramework()) return;
        if (value)
            GetFramework()->ActivateProcessor(this);
        else
            GetFramework()->DeactivateProcessor(this);
    } else if (id == kZParamProcessorShowGizmo) {
        m_showsGizmo = value;
    } else {
        CZIOEntity::SetParamBool(id, value);
    }
}

int CZProcessor::WriteData(CZOStream& stream) {
    const int status = CZIOEntity::WriteData(stream);
    return ZFailed(status) ? status : stream.WriteBools2(m_interactiveOnly, m_showsGizmo);
}

int CZProcessor::ReadData(CZIStream& stream) {
    const int status = CZIOEntity::ReadData(stream);
    return ZFailed(status) ? status : stream.ReadBools2(&m_interactiveOnly, &m_showsGizmo);
}

using CZSlotAccess = void (CZProcessor::*)(int, CZIOEntity**, int*) const;

static int FindSlot(const CZProcessor* processor, int count, CZSlotAccess getSlot, const CZEntity* entity,
                    int paramId) {
    for (int slot = 0; slot < count; slot++) {
        CZIOEntity* linked = nullptr;
        int linkedParam = kZNoParam;
        (processor->*getSlot)(slot, &linked, &linkedParam);
        if (linked && linked == entity && entity->MatchParamId(linkedParam, paramId)) return slot;
    }
    return -1;
}

int CZProcessor::FindInputIndex(const CZEntity* entity, int paramId) const {
    return FindSlot(this, GetInputCount(), &CZProcessor::GetInput, entity, paramId);
}

int CZProcessor::FindOutputIndex(const CZEntity* entity, int paramId) const {
    return FindSlot(this, GetOutputCount(), &CZProcessor::GetOutput, entity, paramId);
}

// Calls a function for all that the slots name besides the processor itself.
template <class TFunction>
static void ForEachLinked(const CZProcessor* processor, int count, CZSlotAccess getSlot,
                          const TFunction& function) {
    for (int slot = 0; slot < count; slot++) {
        CZIOEntity* linked = nullptr;
        int paramId = kZNoParam;
        (processor->*getSlot)(slot, &linked, &paramId);
        if (linked && linked != processor) function(linked);
    }
}

void CZProcessor::LinkSlots() {
    ForEachLinked(this, GetInputCount(), &CZProcessor::GetInput,
                  [this](CZIOEntity* entity) { entity->AddInputUser(this); });
    ForEachLinked(this, GetOutputCount(), &CZProcessor::GetOutput,
                  [this](CZIOEntity* entity) { entity->AddDriver(this); });
}

void CZProcessor::UnlinkSlots() {
    ForEachLinked(this, GetInputCount(), &CZProcessor::GetInput,
                  [this](CZIOEntity* entity) { entity->RemoveInputUser(this); });
    ForEachLinked(this, GetOutputCount(), &CZProcessor::GetOutput,
                  [this](CZIOEntity* entity) { entity->RemoveDriver(this); });
}

int CZMixableProcessor::GetParamType(int id) const {
    return id == kZParamMixableWeight ? kZParamTypeFloat : CZProcessor::GetParamType(id);
}

float CZMixableProcessor::GetParamFloat(int id, int qualifier) {
    return id == kZParamMixableWeight ? m_weight : CZProcessor::GetParamFloat(id, qualifier);
}

void CZMixableProcessor::SetParamFloat(int id, int qualifier, float value) {
    if (id == kZParamMixableWeight)
        m_weight = value;
    else
        CZProcessor::SetParamFloat(id, qualifier, value);
}

int CZMixableProcessor::WriteData(CZOStream& stream) {
    const int status = CZProcessor::WriteData(stream);
    return ZFailed(status) ? status : stream.WriteFloat(m_weight);
}

int CZMixableProcessor::ReadData(CZIStream& stream) {
    const int status = CZProcessor::ReadData(stream);
    return ZFailed(status) ? status : stream.ReadFloat(&m_weight);
}
