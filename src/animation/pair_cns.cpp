#include "animation/pair_cns.h"

#include "core/orientation.h"
#include "scene/full_ks.h"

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
