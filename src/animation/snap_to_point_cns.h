// Snaps a point of an object onto the nearest of several points, each of which belongs to another object.
//
// The object moves there within a set time, and turns to match the point. The choice is kept until the
// constraint is activated again; while the user drags the object, the nearest point is chosen continuously.
#pragma once

#include <vector>

#include "animation/target_cns.h"
#include "core/orientation.h"

constexpr int kZParamSnapCnsPoint = 40207000;
constexpr int kZParamSnapCnsBlendTime = 40207001;
// One element for each point to snap to.
constexpr int kZParamSnapCnsTargets = 40207002;  // can only be selected
constexpr int kZParamSnapCnsTargetPoints = 40207003;
constexpr int kZParamSnapCnsTargetOrientations = 40207004;

class CZSnapToPointCns
    : public CZTabledClass<CZSnapToPointCns, CZTargetCns, kZClassSnapToPointCns, kZTagSnapToPointCns> {
public:
    void Reset() override;
    static const CZParamRow* FindParam(int id);
    int GetParamElementCount(int id) const override;
    void GetParamVct3At(int id, int element, int qualifier, CZVector3* value) override;
    void GetParamVct3(int id, int qualifier, CZVector3* value) override;
    void SetParamVct3At(int id, int element, int qualifier, const CZVector3& value) override;
    void SetParamVct3(int id, int qualifier, const CZVector3& value) override;
    void GetParamQuatAt(int id, int element, int qualifier, CZQuat* value) override;
    void GetParamQuat(int id, int qualifier, CZQuat* value) override;
    void SetParamQuatAt(int id, int element, int qualifier, const CZQuat& value) override;
    void SetParamQuat(int id, int qualifier, const CZQuat& value) override;
    void GetParamOriAt(int id, int element, int qualifier, CZOrientation* value) override;
    void GetParamOri(int id, int qualifier, CZOrientation* value) override;
    void SetParamOriAt(int id, int element, int qualifier, const CZOrientation& value) override;
    void SetParamOri(int id, int qualifier, const CZOrientation& value) override;
    void GetParamPivotAt(int id, int element, int qualifier, CZVector3* pivot) override;
    void GetParamPivot(int id, int qualifier, CZVector3* pivot) override;
    void SetParamPivotAt(int id, int element, int qualifier, const CZVector3& pivot) override;
    void SetParamPivot(int id, int qualifier, const CZVector3& pivot) override;
    void SelectParam(int id, int element = 0) override;
    void UnselectParam(int id, int element = 0) override;
    bool IsParamSelected(int id, int element = 0) const override;
    bool HasSelectedParams() const override;
    int WriteData(CZOStream& stream) override;
    int ReadData(CZIStream& stream) override;
    int WriteRefs(CZOStream& stream) override;
    int ReadRefs(CZIStream& stream) override;

    bool IsPoseContributor() const override { return true; }
    void ResetState() override;
    void RequestRefresh() override { m_keepCurrent = true; }
    bool IsParamShown(int id) const override { return id != kZParamSnapCnsPoint; }
    void DrawGizmo(const CZCameraOptions& options, IZGraphPort3D* port) override;
    int GetInputCount() const override { return GetTargetCount() + 2; }
    CZSlot GetInput(int slot) const override;
    CZSlot GetOutput(int slot) const override;
    int GetSlotPriority(int slot) const override;
    void UnlinkInput(CZEntity* entity, int paramId) override;
    bool IsTimeDependent() const override { return m_blendTime > 0; }
    void OnActivated() override;
    int Update() override;
    bool RecaptureOffsets(int flags, int paramId) override;

    void Attach(CZFullKS* state, CZPoseMixer* mixer);
    // The position and rotation are in the target's frame.
    void AddTarget(CZFullKS* target, const CZVector3& position = {}, const CZQuat& turn = {});
    void RemoveTarget(int index);
    void RemoveAllTargets();
    int GetTargetCount() const { return int(m_points.size()); }
    int FindTarget(const CZFullKS* target) const;  // -1 when not found
    int GetCurrentIndex() const { return m_current; }
    void SetPoint(const CZVector3& point) { m_point = point; }  // in the object's own frame

private:
    struct Point {
        CZFullKS* target = nullptr;
        CZPosOri place;
        bool selected[3] = {false, false, false};  // target, position, orientation

        CZVector3 GetWorldPosition() const;
        CZOrientation GetWorldOrientation() const;
    };

    CZVector3 GetPointParam(int qualifier) const;
    void SetPointParam(int qualifier, const CZVector3& point);
    void SetBlendTime(float seconds);
    Point* FindPoint(int index);
    void ChooseNearest(const CZVector3& position, float time);
    float AdvanceBlend();
    void ResetBlend(float time);
    float GetTime() const;

    CZVector3 m_point;
    std::vector<Point> m_points;
    float m_blendTime = 0.5f;  // seconds
    int m_current = -1;
    bool m_keepCurrent = true;
    float m_elapsed = 0;   // since the point was chosen
    float m_lastTime = 0;  // on the clock
    float m_progress = 1;  // the eased fraction of the way so far
};
