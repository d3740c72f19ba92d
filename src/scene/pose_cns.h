// Constraints that keep an object in the pose it had relative to another one.
//
// Position, orientation and scale can be switched on and off separately. Their offsets are captured from the
// present poses when a part is switched on and whenever the object's pose is edited, so that an edit moves
// the object instead of fighting the constraint.
#pragma once

#include "core/orientation.h"
#include "core/vectors.h"
#include "entity/param_table.h"
#include "scene/constraint.h"

class CZPoseMixer;

constexpr int kZParamPoseCnsPositionOffset = 40206000;
constexpr int kZParamPoseCnsOrientationOffset = 40206001;
constexpr int kZParamPoseCnsScaleRatio = 40206002;
constexpr int kZParamPoseCnsPosition = 40206003;
constexpr int kZParamPoseCnsOrientation = 40206004;
constexpr int kZParamPoseCnsScale = 40206005;
constexpr int kZParamPoseCnsFollowRotation = 40206006;
constexpr int kZParamPoseCnsFollowScale = 40206007;

class CZBasePoseCns : public CZTabledParams<CZBasePoseCns, CZKindOf<CZConstraint, kZClassBasePoseCns>> {
public:
    void Reset() override;
    static const CZParamRow* FindParam(int id);
    int WriteData(CZOStream& stream) override;
    int ReadData(CZIStream& stream) override;
    int WriteRefs(CZOStream& stream) override;
    int ReadRefs(CZIStream& stream) override;

    bool IsPoseContributor() const override { return true; }
    int GetInputCount() const override;
    int GetOutputCount() const override { return 1; }
    CZSlot GetInput(int slot) const override;
    CZSlot GetOutput(int slot) const override;
    int Update() override;
    bool RecaptureOffsets(int flags, int paramId) override;
    bool SetPoseMixer(CZPoseMixer* oldMixer, CZPoseMixer* newMixer) override;
    CZFullKS* GetConstrainedKS() const override;
    CZFullKS* GetReferenceKS() const override { return m_reference; }
    int GetTranslationFreedom(CZParamValue* value) override;

    void Attach(CZFullKS* reference, CZPoseMixer* mixer, bool recapture);
    void Link();
    void Unlink();

    virtual void RecapturePosition();
    void RecapturePositionFrom(const CZVector3& position);
    void RecaptureOrientation();
    void RecaptureScale();
    // Recaptures the offsets after an edit of one parameter of the object's kinematic state.
    void RecaptureForParam(int stateParamId);

    bool IsPositionEnabled() const { return (m_mode & kPosition) != 0; }
    void SetPositionEnabled(bool on);
    bool IsOrientationEnabled() const { return (m_mode & kOrientation) != 0; }
    void SetOrientationEnabled(bool on);
    bool IsScaleEnabled() const { return (m_mode & kScale) != 0; }
    void SetScaleEnabled(bool on);
    void SetFollowRotation(bool on);
    void SetFollowScale(bool on);

    const CZVector3& GetPositionOffset() const { return m_positionOffset; }
    void SetPositionOffset(const CZVector3& offset) { m_positionOffset = offset; }
    void SetScale(const CZVector3& ratio);
    CZVector3 ComputeTargetPosition() const;
    CZOrientation ComputeTargetOrientation(const CZOrientation& offset) const;

protected:
    enum Mode : unsigned {
        kPosition = 1,
        kOrientation = 2,
        kScale = 4,
        kIgnoreRotation = 0x10,
        kIgnoreScale = 0x20,
    };
    // The offset that leads to a position in the world; needs a reference.
    CZVector3 ToOffset(const CZVector3& position) const;
    // The offsets as parameters. With the qualifier kZWorldCoordinates they are the resulting pose in the
    // world.
    CZVector3 GetPositionParam(int qualifier) const;
    void SetPositionParam(int qualifier, const CZVector3& position);
    CZOrientation GetOrientationParam(int qualifier) const;
    void SetOrientationParam(int qualifier, const CZOrientation& orientation);
    void SetEnabled(Mode bit, bool on);
    void SetFollow(Mode ignoreBit, bool on);

    CZFullKS* m_reference = nullptr;
    CZPoseMixer* m_mixer = nullptr;
    CZVector3 m_positionOffset{0.0f, 0.0f, 0.0f};
    CZOrientation m_orientationOffset;
    CZVector3 m_scaleRatio{1.0f, 1.0f, 1.0f};
    unsigned m_mode = kPosition | kOrientation | kScale;
};

// An ordinary constraint, with a gizmo; also made by snapping.
class CZPoseCns : public CZClassOf<CZBasePoseCns, kZClassPoseCns, kZTagPoseCns> {
public:
    bool IsParamSettable(int id) const override;
    int GetParamUnit(int id) const override;
    void GetParamPivot(int id, int qualifier, CZVector3* pivot) override;
    void SetParamPivot(int id, int qualifier, const CZVector3& pivot) override;
    void DrawGizmo(const CZCameraOptions& options, IZGraphPort3D* port) override;
    CZConstraint* CloneFor(CZFullKS* state) override;
    void GetGizmoPosition(CZVector3* position) override;
    void GetGizmoOrientation(CZOrientation* orientation) override;
    void Recapture() override;
    void BeginManipulation(bool* remove) override;
    void ComputeGizmoBox() override;
};
