// A slider: the child moves along one axis of the parent without turning, as a drawer does.
#pragma once

#include "animation/joint_cns.h"

constexpr int kZParamSliderChildAnchorPos = 40212000;
constexpr int kZParamSliderParentAnchorPos = 40212001;
constexpr int kZParamSliderChildAnchorOri = 40212002;
constexpr int kZParamSliderParentAnchorOri = 40212003;
constexpr int kZParamSliderFree = 40212004;
constexpr int kZParamSliderPosition = 40212005;
constexpr int kZParamSliderLimited = 40212007;
constexpr int kZParamSliderMin = 40212008;
constexpr int kZParamSliderMax = 40212009;
constexpr int kZParamSliderRange = 40212010;
constexpr int kZParamSliderAnchorPos = 40212011;
constexpr int kZParamSliderAnchorOri = 40212012;
constexpr int kZParamSliderAxis = 40212013;
constexpr int kZParamSliderAxisCode = 40212014;

class CZSliderJointCns : public CZClassOf<CZAxisJointCns, kZClassSliderJointCns, kZTagSliderJointCns> {
public:
    CZSliderJointCns() : CZClassOf(true, 0, 5) {}

    int WriteRefs(CZOStream& stream) override;
    int ReadRefs(CZIStream& stream) override;

    bool IsOwnedByChain() const override { return false; }  // chains have no sliders
    int GetRotationFreedom(CZParamValue* value) override;
    int GetTranslationFreedom(CZParamValue* value) override;
    void DrawGizmo(const CZCameraOptions& options, IZGraphPort3D* port) override;
    void ComputeGizmoBox() override;

    // The distance between the anchors along the axis.
    float GetPosition() const { return m_value; }
    void SetPosition(float position);
    // The lower limit never exceeds the upper one, and the position is adjusted at once.
    void SetLimited(bool on) override;
    void SetMin(float min);
    void SetMax(float max);

protected:
    std::span<const CZJointParamId> GetJointParams() const override;
    void SetNumber(EZJointParam param, float value) override;
    void UpdateValue() override;
    int GetValueParam() const override { return kZParamSliderPosition; }
    CZVector3 GetWantedAnchor() const override;
    void OnAnchorTurned() override;

private:
    void ApplyLimits();
    void GetDrawnRange(float size, float* low, float* high) const;
};
