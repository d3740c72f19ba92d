// Keeps an object on a curve, which is the geometry of another shape.
//
// The object goes to the nearest point of the curve, or to one that a parameter names and an animation can
// drive, and can turn one of its axes along the curve.
//
// In multi-object mode the constraint sits on a group and places each of its children along the curve
// instead (curve_layout.h).
#pragma once

#include "animation/curve_guide.h"
#include "animation/curve_layout.h"
#include "animation/target_cns.h"
#include "entity/param_table.h"

class CZShape;

constexpr int kZParamCurveCnsProject = 40200000;
constexpr int kZParamCurveCnsPosition = 40200001;
constexpr int kZParamCurveCnsTolerance = 40200003;
constexpr int kZParamCurveCnsOrient = 40200004;
constexpr int kZParamCurveCnsAxis = 40200005;
constexpr int kZParamCurveCnsParamMode = 40200006;
constexpr int kZParamCurveCnsSpare = 40200008;
constexpr int kZParamCurveCnsAxisPreset = 40200009;
constexpr int kZParamCurveCnsCacheBoxes = 40200010;
constexpr int kZParamCurveCnsMultiObject = 40200011;
constexpr int kZParamCurveCnsKeepApart = 40200012;
constexpr int kZParamCurveCnsUpMode = 40200013;
constexpr int kZParamCurveCnsUpAxis = 40200014;
constexpr int kZParamCurveCnsUpAxisPreset = 40200015;
constexpr int kZParamCurveCnsUpPoint = 40200016;
constexpr int kZParamCurveCnsUpVector = 40200017;
constexpr int kZParamCurveCnsCornerTangent = 40200018;
constexpr int kZParamCurveCnsSearchStep = 40200019;
constexpr int kZParamCurveCnsSnapBackDistance = 40200020;
constexpr int kZParamCurveCnsResolveOverlaps = 40200021;

class CZCurveCns : public CZTabledClass<CZCurveCns, CZTargetCns, kZClassCurveCns, kZTagCurveCns> {
public:
    void Reset() override;
    static const CZParamRow* FindParam(int id);
    int WriteData(CZOStream& stream) override;
    int ReadData(CZIStream& stream) override;

    bool IsPoseContributor() const override { return true; }
    int GetInputCount() const override;
    int GetOutputCount() const override;
    CZSlot GetInput(int slot) const override;
    CZSlot GetOutput(int slot) const override;
    int GetPriority() const override { return m_priority; }
    int GetSlotPriority(int slot) const override;
    bool DrivesParam(CZEntity* entity, int paramId) const override;
    bool DependsOnParam(CZEntity* entity, int paramId) const override;
    void UnlinkOutput(CZEntity* entity, int paramId) override;
    void UnlinkInput(CZEntity* entity, int paramId) override;
    int Update() override;
    bool RecaptureOffsets(int flags, int paramId) override;
    int GetEditParamFor(int flags, int paramId) const override;
    bool SetPoseMixer(CZPoseMixer* oldMixer, CZPoseMixer* newMixer) override;
    CZConstraint* CloneFor(CZFullKS* state) override;
    int GetTranslationFreedom(CZParamValue* value) override;
    // For one of the group's children.
    bool GetMoveLimits(CZObject* object, CZVector3* minFree, CZVector3* maxFree) override;

    void Attach(CZFullKS* state, CZShape* curveShape, CZPoseMixer* mixer);
    bool IsMultiObject() const { return m_multiObject; }
    CZPoseMixer* GetMixer() const { return m_mixer; }

protected:
    int GetTargetClass() const override { return kZClassShape; }
    void TakeTarget(CZEntity* target) override;

private:
    int GetChannel() const;
    void UpdateProjection();
    bool CaptureAxis();

    CZVector3 GetAxis(int qualifier) const;
    void SetAxis(int qualifier, const CZVector3& axis);
    void SetProject(bool on);
    void SetOrient(bool on);
    void SetPositionMode(bool byLength);
    void SetMultiObject(bool on);
    void SetKeepApart(bool on);

    CZCurveGuide m_guide;
    float m_position = 0;
    bool m_positionSet = false;  // since the last update; the next one keeps it
    bool m_byLength = true;  // the position is a fraction of the length; otherwise it counts control points
    bool m_project = true;
    float m_spare = 0;  // only stored
    int m_priority = kZNormalPriority;

    bool m_multiObject = false;
    CZCurveLayout m_layout{*this, m_guide};
};
