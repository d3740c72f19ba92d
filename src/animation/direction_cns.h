// Turns an object so that one of its axes points at another object.
//
// An up reference can keep it from rolling: a point in the world, or a direction. Without one, or if it is in
// line with the target, the object turns the shortest way.
#pragma once

#include "animation/constraint_util.h"
#include "animation/pair_cns.h"
#include "core/vectors.h"
#include "entity/param_table.h"
#include "scene/full_ks.h"
#include "scene/pose_mixer.h"

constexpr int kZParamDirectionCnsAxis = 40201000;
constexpr int kZParamDirectionCnsAxisPreset = 40201003;
constexpr int kZParamDirectionCnsUpAxis = 40201004;
constexpr int kZParamDirectionCnsUpAxisPreset = 40201005;
constexpr int kZParamDirectionCnsUpMode = 40201006;
constexpr int kZParamDirectionCnsUpPoint = 40201007;
constexpr int kZParamDirectionCnsUpVector = 40201008;

class CZDirectionCns
    : public CZTabledClass<CZDirectionCns, CZPairCns, kZClassDirectionCns, kZTagDirectionCns> {
public:
    static const CZParamRow* FindParam(int id);
    int WriteData(CZOStream& stream) override;
    int ReadData(CZIStream& stream) override;

    void DrawGizmo(const CZCameraOptions& options, IZGraphPort3D* port) override;
    CZSlot GetOutput(int slot) const override;
    int GetPriority() const override { return m_priority; }
    int Update() override;
    bool RecaptureOffsets(int flags, int paramId) override;

    // With captureAxis, uses the axis that points at the target now; otherwise +Y.
    void Attach(CZFullKS* state, CZFullKS* target, CZPoseMixer* mixer, bool captureAxis);

protected:
    int GetTargetParam() const override { return kZParamKSPosition; }
    int GetStateParam() const override { return kZParamKSPositionOrientation; }

private:
    CZVector3 GetAxis(int qualifier) const;
    void SetAxis(int qualifier, const CZVector3& axis);
    bool CaptureAxis();

    int m_priority = kZMixerPriorityOrient;
    CZVector3 m_axis{1, 0, 0};  // this and the up axis are in the object's frame
    CZVector3 m_upAxis{0, 1, 0};
    int m_upMode = kZUpNone;
    CZVector3 m_upPoint;
    CZVector3 m_upVector{0, 1, 0};
};
