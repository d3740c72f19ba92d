// A bone of a kinematic chain. It draws nothing; shapes follow it by constraints.
#pragma once

#include "core/box.h"
#include "core/plane_and_lines.h"
#include "scene/object.h"

// The kinds of bones differ in the joints at their two ends.
enum EZBoneKind : int {
    kZBoneBase = 0,
    kZBoneBallMid = 1,
    kZBonePinEnd = 2,
    kZBoneBallToPin = 3,
    kZBoneBallEnd = 4,
};

class CZKineChainBone : public CZClassOf<CZUnitObject, kZClassKineChainBone, kZTagKineChainBone> {
public:
    explicit CZKineChainBone(int kind = kZBoneBase) : m_kind(kind) {}
    bool IsParamSettable(int id) const override;
    int WriteData(CZOStream& stream) override;
    int ReadData(CZIStream& stream) override;

    bool IsBone() const override { return true; }
    bool IsEndBone() const override { return m_kind == kZBonePinEnd || m_kind == kZBoneBallEnd; }
    bool CanMove() const override;
    bool CanRotate() const override { return CanMove(); }
    bool CanScale() const override { return CanMove(); }
    const CZBox3D* GetLocalBBoxRef() override;
    const CZBoundingSphere* GetBoundingSphere() override;

    int GetKind() const { return m_kind; }
    // The places where the bone is attached and where the next one is, in its own frame. Returns false
    // without a chain, or without the joints needed.
    bool GetEnds(CZVector3* root, CZVector3* tip) const;

private:
    int m_kind;
    CZBox3D m_box;
    CZBoundingSphere m_sphere;
};
