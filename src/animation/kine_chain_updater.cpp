#include "animation/kine_chain_updater.h"

#include <cmath>
#include <numbers>

#include "animation/ball_joint_cns.h"
#include "animation/kine_chain.h"
#include "animation/pin_joint_cns.h"
#include "entity/entity_refs.h"
#include "scene/full_ks.h"
#include "scene/pose_mixer.h"

// ---- Links

void CZKineChainUpdater::Reset() {
    Unlink();
    m_chain = nullptr;
    CZProcessor::Reset();
}

void CZKineChainUpdater::Setup(CZKineChain* chain) {
    MarkLoaded();
    Unlink();
    m_chain = chain;
    Link();
}

void CZKineChainUpdater::Link() {
    for (int slot = 0; slot < GetInputCount(); ++slot) {
        CZIOEntity* entity = GetInput(slot).entity;
        if (!entity) continue;
        entity->AddInputUser(this);
        if (entity->IsProcessor()) entity->AddDriver(this);
        m_linked.push_back(std::make_unique<CZEntityAddr>(entity));
    }
}

void CZKineChainUpdater::Unlink() {
    for (const auto& linked : m_linked) {
        auto* entity = static_cast<CZIOEntity*>(linked->GetEntity());
        if (!entity) continue;
        entity->RemoveInputUser(this);
        entity->RemoveDriver(this);
    }
    m_linked.clear();
}

// In a stream the updater may come before the joints; by now, these are linked to the bones.
void CZKineChainUpdater::OnActivated() {
    Unlink();
    Link();
}

int CZKineChainUpdater::WriteRefs(CZOStream& stream) {
    const int status = CZProcessor::WriteRefs(stream);
    return ZFailed(status) ? status : ZWriteRef(*this, stream, m_chain);
}

int CZKineChainUpdater::ReadRefs(CZIStream& stream) {
    CZKineChain* chain = nullptr;
    int status = CZProcessor::ReadRefs(stream);
    if (!ZFailed(status)) status = ZReadRef(*this, stream, GetChainClass(), &chain);
    if (ZFailed(status)) return status;
    Unlink();
    m_chain = chain;
    Link();
    return status;
}

// ---- The processor

CZSlot CZKineChainUpdater::GetInput(int slot) const {
    if (slot == 0 || !m_chain) return {m_chain, kZWholeEntity};
    const int bones = GetBoneCount();
    if (slot > bones + 1) return {m_chain->GetJoint(slot - bones - 2), kZWholeEntity};
    // The chain depends on the length of each bone and, for the last one, on the point to reach for.
    return {m_chain->GetBoneKS(slot - 1), slot == 1           ? kZWholeEntity
                                          : slot == bones + 1 ? kZParamKSPositionScale
                                                              : kZParamKSScale};
}

CZSlot CZKineChainUpdater::GetOutput(int slot) const {
    return {m_chain ? m_chain->GetJoint(slot) : nullptr, kZWholeEntity};
}

int CZKineChainUpdater::GetPriority() const {
    return kZPriorityChain;
}

int CZKineChainUpdater::GetSlotPriority(int slot) const {
    if (slot < 2) return CZProcessor::GetSlotPriority(slot);
    return slot < 2 + GetBoneCount() ? kZPriorityChain : kZPriorityChain - 1;
}

int CZKineChainUpdater::Update() {
    if (!m_chain) return kZNothingToDo;
    if (m_chain->GetMode() == kZChainTarget) return m_chain->GiveTargetToJoints() ? kZDone : kZNothingToDo;
    return m_chain->GetMode() == kZChainAim && Aim(m_chain) ? kZDone : kZNothingToDo;
}

// ---- One bone points at its target

bool CZKineChainUpdater_B::Aim(CZKineChain* chain) {
    CZChainPose pose;
    if (!chain->ComputePose(&pose)) return false;
    const CZVector3 reach = chain->GetEndKS()->GetPosition() - pose.pivot;
    if (reach.IsZero()) return true;
    const CZOrientation turned = CZOrientation::Between(pose.end - pose.pivot, reach) * pose.upper;
    chain->GetShoulder()->SetRotation(ZTurnToLocal(chain->GetBaseKS(), turned));
    return true;
}

// ---- Two bones reach for their target

bool CZKineChainUpdater_BP::Aim(CZKineChain* chain) {
    auto* arm = static_cast<CZKineChain_BP*>(chain);
    CZChainPose pose;
    if (!arm->ComputePose(&pose)) return false;
    const CZVector3 reach = arm->GetEndKS()->GetPosition() - pose.pivot;
    if (reach.IsZero()) return true;

    // Solve the triangle of both bones and the distance to the target: the shoulder's angle to the direction
    // of the target, and the elbow's deviation from a straight arm. Both are 0 when the target is too far
    // away.
    const double upper = (pose.elbow - pose.pivot).Length(), lower = (pose.end - pose.elbow).Length(),
                 distance = reach.Length();
    double shoulderAngle = 0, elbowAngle = 0;
    if (distance < upper + lower && upper > 0 && lower > 0) {
        const auto angleOpposite = [](double opposite, double a, double b) {
            double cosine = (a * a + b * b - opposite * opposite) / (2 * a * b);
            ZClamp(&cosine, -1, 1);
            return std::acos(cosine);
        };
        shoulderAngle = angleOpposite(lower, upper, distance);
        elbowAngle = angleOpposite(distance, upper, lower) - std::numbers::pi;
    }

    // Keep the elbow on the side to which the stored pose bends it.
    const float stored = arm->GetElbowAngle();
    if ((stored > 0 && stored < kZPi) || (stored > -kZTwoPi && stored < -kZPi)) {
        shoulderAngle = -shoulderAngle;
        elbowAngle = -elbowAngle;
    }

    // The upper bone is rotated away from the line between pivot and end, about the elbow's axis. If the arm
    // is folded onto its pivot, there is no such line: use the upper bone instead.
    const CZVector3 axis = pose.upper.GetZAxis();
    const bool folded = (pose.end - pose.pivot).Length() <= 1e-5 * upper;
    const CZVector3 chord = ZPerpendicularPart(axis, (folded ? pose.elbow : pose.end) - pose.pivot);
    if (chord.IsZero()) return true;
    const CZVector3 along = ZQuatRotateVectorTo(ZQuatFromAxisAngleVector(axis, float(shoulderAngle)), chord);
    CZVector3 across;
    across.SetCross(axis, along);
    const CZOrientation bone =
        CZOrientation::Between(chord, reach) * CZOrientation::FromAxes(along, across, axis);
    arm->GetShoulder()->SetRotation(ZTurnToLocal(arm->GetBaseKS(), bone));
    arm->GetElbow()->SetAngle(float(elbowAngle));
    return true;
}
