// Kinematic chains: objects whose children are bones connected by joints.
//
// The first child is the base. A chain with one bone hangs on a ball joint; with two bones, it also has a
// hinge between them, like an elbow. The last bone is the end bone: the chain reaches for wherever it is
// moved. Once per update a processor solves the chain (kine_chain_updater.h), and the joints then place the
// bones.
//
// The chain finds its joints by the bones that they connect. If a joint is missing, the chain does nothing.
#pragma once

#include <memory>
#include <vector>

#include "core/box.h"
#include "core/orientation.h"
#include "entity/entity_addr.h"
#include "scene/composite_object.h"

class CZBallJointCns;
class CZJointCns;
class CZPinJointCns;

constexpr int kZParamChainMode = 30400000;
constexpr int kZParamChainBTarget = 30401000;
constexpr int kZParamChainBPTarget = 30402000;
constexpr int kZParamChainBPElbow = 30402001;

enum EZKineChainMode : int {
    kZChainAim = 0,     // the bones reach for the end bone's place
    kZChainFree = 1,    // the joints follow the processors that move the bones
    kZChainTarget = 2,  // the joints use the stored pose
    kZChainIdle = 3,    // the chain isn't solved
};

// The stored pose, in the frame in which the bones are placed.
struct CZChainPose {
    CZVector3 pivot;
    CZOrientation upper;  // of the bone at the ball joint
    CZVector3 elbow;      // only with two bones
    CZVector3 end;
};

class CZKineChain : public CZKindOf<CZCompositeObject, kZClassKineChain> {
public:
    void Reset() override;
    int GetParamType(int id) const override;
    bool IsParamSettable(int id) const override;
    int GetParamLong(int id, int qualifier) override;
    void SetParamLong(int id, int qualifier, int value) override;
    void GetParamOri(int id, int qualifier, CZOrientation* value) override;
    void SetParamOri(int id, int qualifier, const CZOrientation& value) override;
    int GetParamUnit(int id) const override;
    void GetParamPivot(int id, int qualifier, CZVector3* pivot) override;
    void SetParamPivot(int id, int qualifier, const CZVector3& pivot) override;
    int WriteData(CZOStream& stream) override;
    int ReadData(CZIStream& stream) override;
    bool CanMove() const override;
    bool CanRotate() const override { return CanMove(); }
    bool CanScale() const override { return CanMove(); }
    const CZBox3D* GetLocalBBoxRef() override;

    // Initialises a new chain: the base and the bones in order, and the joint of each bone.
    void Setup(const std::vector<CZObject*>& bones, const std::vector<CZJointCns*>& joints, CZFullKS* state,
               CZCompositeGeom* geometry);

    int GetJointCount() const { return GetChildCount() > 0 ? GetChildCount() - 1 : 0; }
    // The joint that holds child index + 1; null when there is none.
    CZJointCns* GetJoint(int index);
    CZBallJointCns* GetShoulder();
    CZFullKS* GetBaseKS() const { return GetBoneKS(0); }
    CZFullKS* GetBoneKS(int child) const;
    CZFullKS* GetEndKS() const { return GetBoneKS(GetChildCount() - 1); }

    int GetMode() const { return m_mode; }
    void SetMode(int mode);
    // The point for which the chain reaches.
    void SetEffectorPosition(const CZVector3& position);

    // The stored pose: the upper bone's orientation relative to the base.
    const CZOrientation& GetTarget() const { return m_target; }
    void SetTarget(const CZOrientation& target) { m_target = target; }
    // All return false when a bone or joint is missing.
    virtual bool ComputePose(CZChainPose* pose);
    virtual bool CaptureTarget();       // from the joints
    virtual bool GiveTargetToJoints();  // the joints place the bones in the next update
    bool ApplyTarget();                 // and moves the end bone there at once

protected:
    virtual int GetTargetParam() const = 0;
    virtual void SetJointsFree(bool on);

    CZOrientation m_target;

private:
    CZBox3D m_box;
    std::vector<std::unique_ptr<CZEntityAddr>> m_joints;  // one for each bone, null until found
    int m_mode = kZChainIdle;
};

// One bone on a ball joint.
class CZKineChain_B : public CZClassOf<CZKineChain, kZClassKineChain_B, kZTagKineChain_B> {
protected:
    int GetTargetParam() const override { return kZParamChainBTarget; }
};

// Two bones with a hinge between them.
class CZKineChain_BP
    : public CZTabledClass<CZKineChain_BP, CZKineChain, kZClassKineChain_BP, kZTagKineChain_BP> {
public:
    static const CZParamRow* FindParam(int id);
    int WriteData(CZOStream& stream) override;
    int ReadData(CZIStream& stream) override;

    CZPinJointCns* GetElbow();
    float GetElbowAngle() const { return m_elbowAngle; }  // in the stored pose
    void SetElbowAngle(float angle) { m_elbowAngle = angle; }
    bool ComputePose(CZChainPose* pose) override;
    bool CaptureTarget() override;
    bool GiveTargetToJoints() override;

protected:
    int GetTargetParam() const override { return kZParamChainBPTarget; }
    void SetJointsFree(bool on) override;

private:
    float m_elbowAngle = 0;
};
