#include "animation/pair_cns.h"

#include <utility>

#include "core/orientation.h"
#include "entity/entity_refs.h"
#include "scene/full_ks.h"
#include "scene/pose_mixer.h"

void CZPairCns::Attach(CZFullKS* state, CZFullKS* target, CZPoseMixer* mixer) {
    MarkLoaded();
    m_state = state;
    m_target = target;
    m_mixer = mixer;
    Link();
}

int CZPairCns::WriteRefs(CZOStream& stream) {
    const CZFullKS *first = m_state, *second = m_target;
    if (ListsTargetFirst()) std::swap(first, second);
    int status = CZTargetCns::WriteRefs(stream);
    if (!ZFailed(status)) status = ZWriteRef(*this, stream, first);
    if (!ZFailed(status)) status = ZWriteRef(*this, stream, second);
    if (!ZFailed(status)) status = ZWriteRef(*this, stream, m_mixer);
    return status;
}

int CZPairCns::ReadRefs(CZIStream& stream) {
    CZFullKS *first = nullptr, *second = nullptr;
    CZPoseMixer* mixer = nullptr;
    int status = CZTargetCns::ReadRefs(stream);
    if (!ZFailed(status)) status = ZReadRef(*this, stream, kZClassFullKS, &first);
    if (!ZFailed(status)) status = ZReadRef(*this, stream, kZClassFullKS, &second);
    if (!ZFailed(status)) status = ZReadRef(*this, stream, kZClassPoseMixer, &mixer);
    if (ZFailed(status)) return status;
    if (ListsTargetFirst()) std::swap(first, second);
    m_state = first;
    m_target = second;
    m_mixer = mixer;
    Link();
    return status;
}

void CZPairCns::GetInput(int slot, CZIOEntity** entity, int* paramId) const {
    if (slot == 0) {
        *entity = const_cast<CZPairCns*>(this);
        *paramId = kZWholeEntity;
    } else {
        *entity = slot == 1 ? m_target : m_state;
        *paramId = slot == 1 ? GetTargetParam() : GetStateParam();
    }
}

int CZPairCns::GetSlotPriority(int slot) const {
    return slot == 2 ? GetPriority() - 1 : CZTargetCns::GetSlotPriority(slot);
}

void CZPairCns::GetGizmoPosition(CZVector3* position) {
    *position = ZGetGizmoFrameBetween(m_state, m_target).position;
}

void CZPairCns::GetGizmoOrientation(CZOrientation* orientation) {
    *orientation = ZGetGizmoFrameBetween(m_state, m_target).orientation;
}

void CZPairCns::ComputeGizmoBox() {
    m_gizmoBox = ZGetGizmoBoxBetween(m_state, m_target);
}
