// A hinge: the child turns about one axis of the parent, as a door does.
#pragma once

#include "animation/joint_cns.h"

// Declares the parameter ids and the class of a joint with one value, an angle in radians held in
// the inherited m_value. The inherited machinery reaches this class through overrides:
// GetJointParams and GetValueParam tie the ids to the joint's parameters, SetNumber takes numbers
// in, and UpdateValue refreshes the angle. Both limit setters hand their field to SetLimit, so one
// routine handles the minimum and the maximum.
constexpr int kZParamPinParentAnchorPos = 40211000;
constexpr int kZParamPinParentAnchorOri = 40211001;
constexpr int kZParamPinChildAnchorPos = 40211002;
constexpr int kZParamPinChildAnchorOri = 40211003;
constexpr int kZParamPinParentAxis = 40211004;
constexpr int kZParamPinChildAxis = 40211005;
constexpr int kZParamPinFree = 40211006;
constexpr int kZParamPinAngle = 40211007;
// The ids skip 40211008, so they can't be treated as an unbroken range.
constexpr int kZParamPinLimited = 40211009;
constexpr int kZParamPinMinAngle = 40211010;
constexpr int kZParamPinMaxAngle = 40211011;
constexpr int kZParamPinRange = 40211012;
constexpr int kZParamPinAnchorPos = 40211013;
constexpr int kZParamPinAnchorOri = 40211014;
constexpr int kZParamPinAxis = 40211015;
constexpr int kZParamPinAxisCode = 40211016;

class CZPinJointCns : public CZClassOf<CZAxisJointCns, kZClassPinJointCns, kZTagPinJointCns> {
public:
    // The two bounds span a full turn to either side, about -6.28 to 6.28 radians.
    CZPinJointCns() : CZClassOf(false, -kZTwoPi, kZTwoPi) {}
    int ReadData(CZIStream& stream) override;

    int GetRotationFreedom(CZParamValue* value) override;
    void SwapParentChild(CZPoseMixer* newMixer) override;
    void DrawGizmo(const CZCameraOptions& options, IZGraphPort3D* port) override;
    void ComputeGizmoBox() override;

    // Angles in radians.
    float GetAngle() const { return m_value; }
    void SetAngle(float angle);
    void SetMinAngle(float angle) { SetLimit(&m_min, angle); }
    void SetMaxAngle(float angle) { SetLimit(&m_max, angle); }

protected:
    std::span<const CZJointParamId> GetJointParams() const override;
    void SetNumber(EZJointParam param, float value) override;
    void UpdateValue() override;
    int GetValueParam() const override { return kZParamPinAngle; }
    CZOrientation GetTurn() const override;

private:
    float MeasureAngle() const;
    void DrawAxis(float size, IZGraphPort3D* port) const;
    void DrawLimits(float radius, IZGraphPort3D* port) const;
    void SetLimit(float* limit, float angle);
};
