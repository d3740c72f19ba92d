#include "animation/target_cns.h"

#include "entity/entity_refs.h"
#include "scene/full_ks.h"
#include "scene/pose_mixer.h"

void CZTargetCns::Reset() {
    Unlink();
    m_state = m_target = nullptr;
    m_mixer = nullptr;
    CZConstraint::Reset();
}

void CZTargetCns::Link() {
    for (int i = 0; i < GetInputCount(); i++) {
        CZIOEntity* entity = nullptr;
        int paramId = kZNoParam;
        GetInput(i, &entity, &paramId);
        if (entity && entity != this) entity->AddInputUser(this);
    }
    if (m_state) m_state->AddInputUser(this);
    if (m_mixer) m_mixer->AddDriver(this);
}

void CZTargetCns::Unlink() {
    for (int i = 0; i < GetInputCount(); i++) {
        CZIOEntity* entity = nullptr;
        int paramId = kZNoParam;
        GetInput(i, &entity, &paramId);
        if (entity && entity != this) entity->RemoveInputUser(this);
    }
    if (m_state) m_state->RemoveInputUser(this);
    if (m_mixer) m_mixer->RemoveDriver(this);
}

void CZTargetCns::TellSlotsChanged() {
    if (GetFramework()) GetFramework()->OnProcessorPriorityChanged(this);
}

bool CZTargetCns::SetPoseMixer(CZPoseMixer* oldMixer, CZPoseMixer* newMixer) {
    if (m_mixer) m_mixer->RemoveDriver(this);
    m_mixer = newMixer;
    if (m_mixer) m_mixer->AddDriver(this);
    return true;
}

CZProcessor* CZTargetCns::MakeProcessorFor(CZFullKS* state, CZPoseMixer** mixer) const {
    *mixer = GetFramework()->GetPoseMixer(state, GetPriority(), true);
    return GetFramework()->CreateProcessor(GetTypeId());
}

int CZTargetCns::WriteLinks(CZOStream& stream, const CZEntity* target) {
    int status = ZWriteRef(*this, stream, m_state);
    if (!ZFailed(status)) status = ZWriteRef(*this, stream, target);
    if (!ZFailed(status)) status = ZWriteRef(*this, stream, m_mixer);
    return status;
}

int CZTargetCns::ReadLinks(CZIStream& stream, int targetClass, CZEntity** target) {
    CZFullKS* state = nullptr;
    CZPoseMixer* mixer = nullptr;
    int status = ZReadRef(*this, stream, kZClassFullKS, &state);
    if (!ZFailed(status)) status = ZReadOptionalRef(*this, stream, targetClass, target);
    if (!ZFailed(status)) status = ZReadRef(*this, stream, kZClassPoseMixer, &mixer);
    if (ZFailed(status)) return status;
    m_state = state;
    m_mixer = mixer;
    return status;
}
