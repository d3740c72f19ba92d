// Actions that replace something while they run: a geometry, material, camera or pose.
//
// When the action stops, the original comes back, unless it has been deleted meanwhile. If the action is
// started twice, it restores the state found by the second start.
#pragma once

#include "behavior/gradual_action.h"
#include "core/orientation.h"
#include "entity/param_table.h"

class CZCamera;
class CZFullKS;
class CZGeometry;
class CZMaterial;
class CZShape;

constexpr int kZParamPoseSwitchPosition = 50013000;
constexpr int kZParamPoseSwitchOrientation = 50013001;
constexpr int kZParamPoseSwitchScale = 50013002;
constexpr int kZParamPoseSwitchDuration = 50013003;
constexpr int kZParamPoseSwitchRelative = 50013004;
constexpr int kZParamPoseSwitchLocal = 50013005;
constexpr int kZParamPoseSwitchInterp = 50013006;

// Remembers what was replaced.
class CZSwitchAction : public CZLinkedAction {
public:
    void Reset() override;
    void Stop() override { RestoreInitialState(); }
    int GetInputCount() const override { return m_replacement.GetEntity() ? 1 : 0; }
    CZIOEntity* GetInput(int index) const override { return ZGetLinked<CZIOEntity>(m_replacement); }
    int GetOutputCount() const override { return m_target.GetEntity() ? 1 : 0; }
    CZIOEntity* GetOutput(int index) const override { return ZGetLinked<CZIOEntity>(m_target); }
    bool IsTimed() const override { return true; }
    // The geometry or material that the shape isn't using at the moment.
    CZIOEntity* GetHelper() const override {
        return ZGetLinked<CZIOEntity>(m_previous.GetEntity() ? m_previous : m_replacement);
    }

protected:
    // The references to the target and the replacement, which start each record.
    int ReadLinks(CZIStream& stream, int targetClass, int replacementClass);
    int WriteLinks(CZOStream& stream) const;
    // The reference to the replaced entity, if the stream has it.
    int ReadPrevious(CZIStream& stream, int classId);
    int WritePrevious(CZOStream& stream) const;

    CZEntityAddr m_target;
    CZEntityAddr m_replacement;
    CZEntityAddr m_previous;
};

class CZGeomSwitchAction
    : public CZStoppableAction<kZClassGeomSwitchAction, kZTagGeomSwitchAction, CZSwitchAction> {
public:
    int WriteRefs(CZOStream& stream) override;
    int ReadRefs(CZIStream& stream) override;
    void Start(float late) override;
    void RestoreInitialState() override;

    void SetUp(CZShape* shape, CZGeometry* geometry);
};

class CZMaterialSwitchAction
    : public CZStoppableAction<kZClassMaterialSwitchAction, kZTagMaterialSwitchAction, CZSwitchAction> {
public:
    void Reset() override;
    int WriteRefs(CZOStream& stream) override;
    int ReadRefs(CZIStream& stream) override;
    void Start(float late) override;
    void RestoreInitialState() override;

    void SetUp(CZShape* shape, CZMaterial* material);

private:
    bool m_hadNone = false;
};

class CZCameraSwitchAction
    : public CZStoppableAction<kZClassCameraSwitchAction, kZTagCameraSwitchAction, CZSwitchAction> {
public:
    int WriteRefs(CZOStream& stream) override;
    int ReadRefs(CZIStream& stream) override;
    void Start(float late) override;
    void RestoreInitialState() override;

    void SetUp(CZCamera* camera);
};

// Moves an object to a stored pose, or to a part of one.
class CZPoseSwitchAction
    : public CZTabledParams<CZPoseSwitchAction,
                            CZStoppableAction<kZClassPoseSwitchAction, kZTagPoseSwitchAction,
                                              CZGradualAction<CZLinkedAction>>> {
public:
    static const CZParamRow* FindParam(int id);
    void Reset() override;
    int WriteData(CZOStream& stream) override;
    int ReadData(CZIStream& stream) override;
    int WriteRefs(CZOStream& stream) override;
    int ReadRefs(CZIStream& stream) override;

    void Start(float late) override;
    void RestoreInitialState() override;
    int GetOutputCount() const override { return m_state.GetEntity() ? 1 : 0; }
    CZIOEntity* GetOutput(int index) const override { return ZGetLinked<CZIOEntity>(m_state); }

    // The part is kZParamKSPosition, kZParamKSOrientation, kZParamKSScale, or kZWholeEntity for all three.
    // The stored pose is initially the present one. The driver may be null.
    void SetUp(CZFullKS* state, int part, CZAnimDriver* driver);
    // Relative values are added to the present ones. Local ones are also in the object's own frame.
    void SetRelative(bool on);
    void SetLocal(bool on);

private:
    struct Pose {
        CZVector3 position{0, 0, 0};
        CZOrientation orientation;
        CZVector3 scale{0, 0, 0};
    };

    CZFullKS* GetState() const;
    void SetState(CZFullKS* state);
    static Pose GetPose(const CZFullKS& state);
    // The pose that the stored values lead to from the present one.
    Pose GetGoal() const;
    bool HasPart() const;
    void ApplyPose(const Pose& pose);
    int WritePose(CZOStream& stream) const;
    int ReadPose(CZIStream& stream);
    int ReadOldPose(CZIStream& stream);

    CZEntityAddr m_state;
    int m_part = kZNoParam;
    Pose m_pose;
    bool m_relative = false;
    bool m_local = false;
    Pose m_before;
    bool m_hasBefore = false;
};
