/*
 * Supplies the input slots of a two-object constraint and spans its gizmo between the constrained
 * state and the target.
 */
#include "animation/pair_cns.h"

#include "core/orientation.h"
#include "scene/full_ks.h"

CZSlot CZPairCns::GetInput(int slot) const {
    if (slot == 0) return {const_cast<CZPairCns*>(this), kZWholeEntity};
    if (slot == 1) return {m_target, GetTargetParam()};
    return {m_state, GetStateParam()};
}

int CZPairCns::GetSlotPriority(int slot) const {
    // Asks for the object's pose one priority below the constraint's own: 4 if that is 5. Slots 0
    // and 1 follow the base class.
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
