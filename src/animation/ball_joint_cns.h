// A ball joint: the child turns about one point of the parent, as a shoulder does.
//
// A cone can limit the angle between an axis of the child and one of the parent: the X axes of both anchors.
// Limits of the twist are stored, but not applied.
#pragma once

#include "animation/joint_cns.h"

constexpr int kZParamBallChildAnchorPos = 40210000;
constexpr int kZParamBallParentAnchorPos = 40210001;
constexpr int kZParamBallFree = 40210002;
constexpr int kZParamBallRotation = 40210003;
constexpr int kZParamBallConeLimited = 40210005;
constexpr int kZParamBallChildFrame = 40210006;
constexpr int kZParamBallChildFrameX = 40210007;
constexpr int kZParamBallChildFrameY = 40210008;
constexpr int kZParamBallConeFrame = 40210009;
constexpr int kZParamBallConeAxis = 40210010;
constexpr int kZParamBallConeFrameY = 40210011;
constexpr int kZParamBallConeAngle = 40210012;
constexpr int kZParamBallMinTwist = 40210013;
constexpr int kZParamBallMaxTwist = 40210014;
constexpr int kZParamBallTwistRange = 40210015;
constexpr int kZParamBallAnchorPos = 40210016;
constexpr int kZParamBallAnchorOri = 40210017;
constexpr int kZParamBallAxisCode = 40210020;

class CZBallJointCns : public CZClassOf<CZJointCns, kZClassBallJointCns, kZTagBallJointCns> {
public:
    CZBallJointCns() : CZClassOf(false, -kZPi, kZPi) {}
    int WriteData(CZOStream& stream) override;
    int ReadData(CZIStream& stream) override;

    void GetParamOri(int id, int qualifier, CZOrientation* value) override;
    void SetParamOri(int id, int qualifier, const CZOrientation& value) override;
    void GetParamPivot(int id, int qualifier, CZVector3* pivot) override;
    void SetParamPivot(int id, int qualifier, const CZVector3& pivot) override;
    void DrawGizmo(const CZCameraOptions& options, IZGraphPort3D* port) override;
    void ComputeGizmoBox() override;

    // The child's orientation relative to the parent.
    const CZOrientation& GetRotation() const { return m_rotation; }
    void SetRotation(const CZOrientation& rotation);

    float GetConeAngle() const { return m_coneAngle; }  // the full angle of the opening
    void SetConeAngle(float angle) { m_coneAngle = ZLimit(angle, 0, kZTwoPi); }

protected:
    std::span<const CZJointParamId> GetJointParams() const override;
    float GetNumber(EZJointParam param) const override;
    void SetNumber(EZJointParam param, float value) override;
    int GetAxisCode() const override;
    void SetAxisCode(int code) override;
    void UpdateValue() override;
    int GetValueParam() const override { return kZParamBallRotation; }
    CZOrientation GetWantedOrientation() const override;
    void RecaptureChildOrientation() override;

private:
    void ApplyConeLimit();

    CZOrientation m_rotation;
    float m_coneAngle = kZPi / 2;
    // Stored, but without effect, like the range of the twist.
    bool m_storedFlag = true;
    float m_storedValue = 0;
};
