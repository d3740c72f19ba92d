/*
 * Poses a chain of bones that hang on a ball joint and, in CZKineChain_BP, on a pin joint as well.
 * The bones are the object's children in order, and joint i ties child i + 1 to child i; GetJoint
 * finds the joints and remembers them. A stored pose, m_target and m_elbowAngle, exists apart from
 * the joints: CaptureTarget fills it from them, and ApplyTarget computes where the end belongs,
 * gives the pose to the joints and then moves the end. The CZKineChain_BP methods add the elbow to
 * what the base versions do.
 */
#include "animation/kine_chain.h"

#include <algorithm>

#include "animation/ball_joint_cns.h"
#include "animation/pin_joint_cns.h"
#include "core/param_value.h"
#include "core/persist_context.h"
#include "core/status.h"
#include "entity/universe_mgr.h"
#include "scene/box_helpers.h"
#include "scene/full_ks.h"
#include "scene/group_cns.h"
#include "scene/pose_lookup.h"

namespace {

// The offset of the joint's anchor while the child is at the origin without any rotation.
CZVector3 GetArm(const CZJointCns& joint, const CZFullKS& child) {
    // The anchor is in the child's unscaled coordinates, so it must be scaled before callers
    // rotate it: (0, 2, 0) with a scale of (1, 1.5, 1) gives (0, 3, 0).
    return ZMultiplyEach(joint.GetChildAnchor().position, child.GetScale());
}

}  // namespace

void CZKineChain::Reset() {
    m_joints.clear();
    CZCompositeObject::Reset();
}

void CZKineChain::Setup(const std::vector<CZObject*>& bones, const std::vector<CZJointCns*>& joints,
                        CZFullKS* state, CZCompositeGeom* geometry) {
    MarkLoaded();
    SetKSAndGeom(state, geometry);
    SetMembershipMode(kZMembershipExclusive);
    // The order matters, because joints are looked up by the positions of their bones among the
    // children.
    for (CZObject* bone : bones) AddChild(bone);
    m_joints.clear();
    for (CZJointCns* joint : joints) {
        joint->SetOwnedByChain(true);
        m_joints.push_back(std::make_unique<CZEntityAddr>(joint));
    }
    // This comes last because it reaches the joints through the bones and addresses set above. It
    // does nothing if the chain is already in this mode.
    SetMode(kZChainAim);
}

// ---- Bones and joints

CZFullKS* CZKineChain::GetBoneKS(int child) const {
    return child >= 0 && child < GetChildCount() ? GetChildAt(child)->GetKS() : nullptr;
}

CZJointCns* CZKineChain::GetJoint(int index) {
    const CZFullKS *parent = GetBoneKS(index), *bone = GetBoneKS(index + 1);
    // This also catches a negative index before it is used on the list. Whoever gets a joint can
    // therefore rely on the states of both its bones.
    if (!parent || !bone) return nullptr;
    while (int(m_joints.size()) <= index) m_joints.push_back(std::make_unique<CZEntityAddr>());
    // The reference is to the address object, not to its slot in the list. Without an entity in
    // it, the search below runs again, so a failed search isn't remembered.
    CZEntityAddr& known = *m_joints[size_t(index)];
    if (known.GetEntity()) return static_cast<CZJointCns*>(known.GetEntity());

    // Find the joint that ties the bone to the previous one. The others hold the next bone.
    for (CZProcessor* user : bone->GetInputUsers()) {
        // The kind must be known before the cast. Both ends are then compared, since the joint to
        // the next bone uses this state too, as its reference.
        if (!user->IsKindOf(kZClassPinJointCns) && !user->IsKindOf(kZClassBallJointCns)) continue;
        auto* joint = static_cast<CZJointCns*>(user);
        if (joint->GetConstrainedKS() != bone || joint->GetReferenceKS() != parent) continue;
        known.SetEntity(joint);
        return joint;
    }
    return nullptr;
}

CZBallJointCns* CZKineChain::GetShoulder() {
    CZJointCns* joint = GetJoint(0);
    return ZCastTo<CZBallJointCns>(joint);
}

CZPinJointCns* CZKineChain_BP::GetElbow() {
    // This joint lies between children 1 and 2, so there is no elbow with fewer than three
    // children.
    CZJointCns* joint = GetJoint(1);
    return ZCastTo<CZPinJointCns>(joint);
}

// The box around the bones, large enough to be grabbed.
const CZBox3D* CZKineChain::GetLocalBBoxRef() {
    // The box starts as a cube of side 1, which is what a chain without bones gets. The result
    // points to a member that the next call overwrites.
    m_box = {{-0.5f, -0.5f, -0.5f}, {0.5f, 0.5f, 0.5f}};
    for (CZObject* child : GetChildren())
        if (child->GetKS())
            ZExtendBoxByTransformedBox(child->GetLocalBBoxRef(), *child->GetKS(), &m_box, GetKS());
    return &m_box;
}

// ---- Modes

void CZKineChain::SetMode(int mode) {
    if (mode == m_mode) return;
    m_mode = mode;
    // Idle leaves the joints as the previous mode had them.
    if (mode != kZChainIdle) SetJointsFree(mode == kZChainFree);
    // The end stays where it is; the call is made so that an active group captures this position
    // again.
    if (const CZFullKS* end = GetEndKS()) SetEffectorPosition(end->GetPosition());
}

void CZKineChain::SetJointsFree(bool on) {
    if (CZBallJointCns* shoulder = GetShoulder()) shoulder->SetFree(on);
}

void CZKineChain_BP::SetJointsFree(bool on) {
    // Either joint may be missing; the other one is still switched.
    CZKineChain::SetJointsFree(on);
    if (CZPinJointCns* elbow = GetElbow()) elbow->SetFree(on);
}

void CZKineChain::SetEffectorPosition(const CZVector3& position) {
    CZFullKS* end = GetEndKS();
    if (!end) return;
    end->SetPosition(position);
    CZGroupCns* group = ZGetGroupCns(end);
    // This must follow the move, as the group would otherwise capture the previous position.
    if (group && group->IsActive() && group->IsPositionEnabled()) group->RecapturePosition();
}

// ---- The stored pose

bool CZKineChain::ComputePose(CZChainPose* pose) {
    const CZBallJointCns* shoulder = GetShoulder();
    if (!shoulder) return false;
    pose->pivot = shoulder->GetAnchorPosition();
    // The target is relative to the base, so the base's rotation comes first in the product.
    pose->upper.SetProduct(GetBaseKS()->GetRotation(), m_target);
    // The bone's origin is placed so that its anchor meets the pivot. With a pivot of (0, 10, 0),
    // an arm of (0, 2, 0) and no rotation, the end is at (0, 8, 0).
    pose->end = pose->pivot - pose->upper.Rotate(GetArm(*shoulder, *GetBoneKS(1)));
    return true;
}

bool CZKineChain_BP::ComputePose(CZChainPose* pose) {
    const CZPinJointCns* elbow = GetElbow();
    // On failure the pose isn't written at all. On success the base version's end, the origin of
    // the upper bone, is replaced below.
    if (!elbow || !CZKineChain::ComputePose(pose)) return false;
    // Both anchors are in the upper bone's coordinates, so their difference leads from shoulder to
    // elbow. Anchors (0, 2, 0) and (0, -3, 0) give (0, -5, 0); from a pivot of (0, 10, 0),
    // unscaled and unrotated, the elbow is at (0, 5, 0).
    const CZVector3 bone = elbow->GetParentAnchor().position - GetShoulder()->GetChildAnchor().position;
    pose->elbow = pose->pivot + pose->upper.Rotate(ZMultiplyEach(bone, GetBoneKS(1)->GetScale()));
    // The elbow bends around the z axis of the upper bone, not of the world.
    const CZOrientation lower = pose->upper * CZOrientation::FromAxisAngle({0, 0, 1}, m_elbowAngle);
    pose->end = pose->elbow - lower.Rotate(GetArm(*elbow, *GetBoneKS(2)));
    return true;
}

bool CZKineChain::CaptureTarget() {
    const CZBallJointCns* shoulder = GetShoulder();
    if (shoulder) m_target = shoulder->GetRotation();
    return shoulder != nullptr;
}

bool CZKineChain_BP::CaptureTarget() {
    const CZPinJointCns* elbow = GetElbow();
    // The elbow is checked first, so that a chain without one keeps its old target instead of
    // taking half a pose.
    if (!elbow || !CZKineChain::CaptureTarget()) return false;
    m_elbowAngle = elbow->GetAngle();
    return true;
}

bool CZKineChain::GiveTargetToJoints() {
    CZBallJointCns* shoulder = GetShoulder();
    if (shoulder) shoulder->SetRotation(m_target);
    return shoulder != nullptr;
}

bool CZKineChain_BP::GiveTargetToJoints() {
    CZPinJointCns* elbow = GetElbow();
    // As in CaptureTarget, the elbow is checked before the shoulder is changed.
    if (!elbow || !CZKineChain::GiveTargetToJoints()) return false;
    elbow->SetAngle(m_elbowAngle);
    return true;
}

bool CZKineChain::ApplyTarget() {
    CZChainPose pose;
    // If the pose can't be computed, neither the joints nor the end change.
    if (!ComputePose(&pose) || !GiveTargetToJoints()) return false;
    SetEffectorPosition(pose.end);
    return true;
}

// ---- Parameters

bool CZKineChain::CanMove() const {
    // Without a framework, the pose parameters aren't settable.
    return GetFramework() && GetFramework()->AllowsJointEditing();
}

int CZKineChain::GetParamType(int id) const {
    if (id == kZParamChainMode) return kZParamTypeLong;
    return id == GetTargetParam() ? kZParamTypeOri : CZCompositeObject::GetParamType(id);
}

bool CZKineChain::IsParamSettable(int id) const {
    return id == GetTargetParam() ? CanMove() : CZCompositeObject::IsParamSettable(id);
}

int CZKineChain::GetParamLong(int id, int qualifier) {
    return id == kZParamChainMode ? m_mode : CZCompositeObject::GetParamLong(id, qualifier);
}

void CZKineChain::SetParamLong(int id, int qualifier, int value) {
    if (id == kZParamChainMode)
        SetMode(std::clamp(value, int(kZChainAim), int(kZChainIdle)));
    else
        CZCompositeObject::SetParamLong(id, qualifier, value);
}

void CZKineChain::GetParamOri(int id, int qualifier, CZOrientation* value) {
    if (id != GetTargetParam())
        CZCompositeObject::GetParamOri(id, qualifier, value);
    else
        *value = qualifier == kZWorldCoordinates ? ZTurnToWorld(GetBaseKS(), m_target) : m_target;
}

void CZKineChain::SetParamOri(int id, int qualifier, const CZOrientation& value) {
    // This just stores the target, relative to the base; the joints don't follow until it is given
    // to them.
    if (id != GetTargetParam())
        CZCompositeObject::SetParamOri(id, qualifier, value);
    else
        m_target = qualifier == kZWorldCoordinates ? ZTurnToLocal(GetBaseKS(), value) : value;
}

int CZKineChain::GetParamUnit(int id) const {
    return id == GetTargetParam() ? int(kZParamUnitAngle) : CZCompositeObject::GetParamUnit(id);
}

void CZKineChain::GetParamPivot(int id, int qualifier, CZVector3* pivot) {
    if (id != GetTargetParam())
        CZCompositeObject::GetParamPivot(id, qualifier, pivot);
    else if (CZBallJointCns* shoulder = GetShoulder())
        shoulder->GetParamVct3(kZParamBallParentAnchorPos, qualifier, pivot);
}

void CZKineChain::SetParamPivot(int id, int qualifier, const CZVector3& pivot) {
    if (id != GetTargetParam())
        CZCompositeObject::SetParamPivot(id, qualifier, pivot);
    else if (CZBallJointCns* shoulder = GetShoulder())
        shoulder->SetParamVct3(kZParamBallParentAnchorPos, qualifier, pivot);
}

const CZParamRow* CZKineChain_BP::FindParam(int id) {
    // The table must be static, because it is passed as a template argument.
    static constexpr CZParamRow kRows[] = {
        ZParam<&CZKineChain_BP::m_elbowAngle>(kZParamChainBPElbow).SettableIf<&CZKineChain_BP::CanMove>(),
    };
    return ZFindParam<kRows>(id);
}

// ---- The record in a stream

int CZKineChain::WriteData(CZOStream& stream) {
    int status = CZCompositeObject::WriteData(stream);
    // The mode precedes the target, and ReadData must keep this order. The joint addresses aren't
    // written here; GetJoint can find them again from the bones.
    if (!ZFailed(status)) status = stream.WriteBoundedValue(4, unsigned(m_mode));
    return ZFailed(status) ? status : m_target.Write(stream);
}

int CZKineChain::ReadData(CZIStream& stream) {
    int status = CZCompositeObject::ReadData(stream);
    if (!ZFailed(status)) status = stream.ReadBoundedValue(4, &m_mode);
    // The mode is set directly, so reading doesn't switch joints or move the end as SetMode would.
    // An unknown number becomes the nearest mode.
    m_mode = std::clamp(m_mode, int(kZChainAim), int(kZChainIdle));
    return ZFailed(status) ? status : m_target.Read(stream);
}

int CZKineChain_BP::WriteData(CZOStream& stream) {
    const int status = CZKineChain::WriteData(stream);
    // The angle follows the whole base record, so both classes share the beginning of the format.
    return ZFailed(status) ? status : stream.WriteFloat(m_elbowAngle);
}

int CZKineChain_BP::ReadData(CZIStream& stream) {
    const int status = CZKineChain::ReadData(stream);
    return ZFailed(status) ? status : stream.ReadFloat(&m_elbowAngle);
}
