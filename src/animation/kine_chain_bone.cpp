/*
 * Finds the two ends of a chain's bone from the anchors of the joints beside it, and derives its
 * bounds from them. GetEnds serves both the local box and the bounding sphere, which stay cleared
 * when it fails. Moving the bone or setting its parameters needs a framework that allows joint
 * editing.
 */
#include "animation/kine_chain_bone.h"

#include "animation/joint_cns.h"
#include "animation/kine_chain.h"
#include "core/persist_context.h"
#include "core/status.h"
#include "entity/universe_mgr.h"
#include "scene/full_ks.h"

bool CZKineChainBone::CanMove() const {
    return GetFramework() && GetFramework()->AllowsJointEditing();
}

bool CZKineChainBone::IsParamSettable(int id) const {
    return CanMove() && CZUnitObject::IsParamSettable(id);
}

int CZKineChainBone::WriteData(CZOStream& stream) {
    const int status = CZUnitObject::WriteData(stream);
    return ZFailed(status) ? status : stream.WriteBoundedValue(6, unsigned(m_kind));
}

int CZKineChainBone::ReadData(CZIStream& stream) {
    const int status = CZUnitObject::ReadData(stream);
    return ZFailed(status) ? status : stream.ReadBoundedValue(6, &m_kind);
}

bool CZKineChainBone::GetEnds(CZVector3* root, CZVector3* tip) const {
    *root = *tip = {0, 0, 0};
    CZCompositeObject* parent = GetParent();
    auto* chain = ZCastTo<CZKineChain>(parent);
    if (!chain) return false;
    // Joint i holds child i + 1, so child 1 has its root at joint 0 and its tip at joint 1. The
    // base keeps its root, and an end bone its tip, at its own origin.
    const int index = chain->IndexOfChild(this);
    if (m_kind != kZBoneBase) {
        const CZJointCns* above = chain->GetJoint(index - 1);
        if (!above) return false;
        *root = above->GetChildAnchor().position;
    }
    if (!IsEndBone()) {
        const CZJointCns* below = chain->GetJoint(index);
        if (!below) return false;
        *tip = below->GetParentAnchor().position;
    }
    return true;
}

const CZBox3D* CZKineChainBone::GetLocalBBoxRef() {
    CZVector3 root, tip;
    m_box.Clear();
    if (!GetEnds(&root, &tip) || m_kind > kZBoneBallEnd) return &m_box;
    if (m_kind == kZBoneBase) {
        const CZVector3 half(0.5f, 0.5f, 0.5f);
        m_box = {tip - half, tip + half};
    } else {
        // The thickness is a tenth of the length.
        const float length = (tip - root).Length();
        // For a bone of length 10 along x, the two opposite corners give y from -1 to 1 and z from
        // -0.5 to 0.5.
        const CZVector3 half(0, 0.1f * length, 0.05f * length);
        m_box.Extend(root + half);
        m_box.Extend(tip - half);
    }
    return &m_box;
}

const CZBoundingSphere* CZKineChainBone::GetBoundingSphere() {
    CZVector3 root, tip;
    m_sphere.Clear();
    if (!GetEnds(&root, &tip) || !GetKS()) return &m_sphere;
    // Both ends leave the bone's frame before the length is measured, so that centre and radius
    // belong to the same frame.
    GetKS()->TransformPointInPlace(&root);
    GetKS()->TransformPointInPlace(&tip);
    m_sphere.Set((root + tip) * 0.5f, (tip - root).Length() / 2);
    return &m_sphere;
}
