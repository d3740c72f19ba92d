#include "scene/pose_owner.h"

#include "scene/full_ks.h"
#include "scene/pose_lookup.h"

CZPoseOwner::CZPoseOwner() = default;
CZPoseOwner::~CZPoseOwner() = default;

void CZPoseOwner::Reset() {
    m_state = nullptr;
    DeleteSnapshot();
    CZProcessor::Reset();
}

void CZPoseOwner::OnActivated() {
    if (m_state) ZReelectPoseOwner(m_state, nullptr);
}

void CZPoseOwner::OnDeactivated() {
    if (m_state) ZReelectPoseOwner(m_state, this);
}

void CZPoseOwner::CreateSnapshot() {
    if (m_snapshot || !m_state) return;
    m_snapshot = std::make_unique<CZKSSnapshot>();
    m_snapshot->Capture(*m_state);
}

void CZPoseOwner::DeleteSnapshot() {
    m_snapshot.reset();
}

void CZPoseOwner::SettleSnapshot() {
    // Without a change, keep the pose that was last reported. Otherwise, tiny moves with pauses between them
    // would stay hidden, however far they lead.
    if (!m_snapshot || m_snapshot->changeCount == m_state->GetChangeCount()) return;
    if (m_snapshot->IsNegligibleChange(*m_state))
        m_state->RestoreChangeCounts(m_snapshot->changeCount, m_snapshot->scaleChangeCount);
    else
        m_snapshot->Capture(*m_state);
}
