// Keeps an object on a curve, which is the geometry of another shape.
//
// The object goes to the nearest point of the curve, or to one that a parameter names and an animation can
// drive, and can turn one of its axes along the curve.
//
// In multi-object mode the constraint sits on a group and places each of its children along the curve
// instead, and can keep them apart. What overlaps another is pushed aside, goes back to where it was, or to
// the nearest free place. The list of the children is brought up to date by each update; until then it is
// only read, and those that have gone leave empty slots, since the framework asks for inputs and outputs
// while it deletes some of them.
#pragma once

#include <memory>
#include <vector>

#include "animation/curve_cns_objects.h"
#include "animation/target_cns.h"
#include "core/flex_array.h"
#include "entity/param_table.h"
#include "geometry/curve.h"

class CZCompositeObject;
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
    void GetInput(int slot, CZIOEntity** entity, int* paramId) const override;
    void GetOutput(int slot, CZIOEntity** entity, int* paramId) const override;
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
    // Of one of the placed objects, while they are kept apart: up to the end of the straight stretch of the
    // curve on which it stands, or to its neighbour.
    bool GetMoveLimits(CZObject* object, CZVector3* minFree, CZVector3* maxFree) override;

    void Attach(CZFullKS* state, CZShape* curveShape, CZPoseMixer* mixer);
    bool IsMultiObject() const { return m_settings.multiObject; }

protected:
    int GetTargetClass() const override { return kZClassShape; }
    void TakeTarget(CZEntity* target) override;

private:
    using Info = CZCurveCnsedObjInfo;

    struct Settings {
        float position = 0;
        bool positionSet = false;  // since the last update, which then doesn't project
        float tolerance = 0;
        bool project = true;
        bool byLength = true;  // the position is a part of the length; else it counts control points
        bool multiObject = false;
        bool keepApart = false;
        float searchStep = 1;
        float snapBackDistance = 12;
        bool resolveOverlaps = true;
        bool cacheBoxes = true;
        bool orient = false;
        CZVector3 axis{1, 0, 0};  // this and the up axis in the object's frame
        int cornerTangent = kZTangentAverage;
        CZVector3 upAxis{0, 1, 0};
        int upMode = 0;  // an EZCurveUpMode
        CZVector3 upPoint{0, 0, 0};
        CZVector3 upVector{0, 1, 0};
        float spare = 0;  // kept for what stored it
    };

    bool HasCurve() const;
    int GetChannel() const;
    float FindNearest(const CZVector3& worldPoint, bool byLength) const;
    void UpdateProjection();
    void ComputeTarget(CZFullKS* state, float position, bool byLength, CZVector3* target,
                       CZOrientation* orientation, bool* oriented) const;
    CZVector3 KeepNear(const CZVector3& curvePoint, const CZVector3& position) const;
    bool CaptureAxis();

    CZVector3 GetAxis(int qualifier) const;
    void SetAxis(int qualifier, const CZVector3& axis);
    void SetProject(bool on);
    void SetOrient(bool on);
    void SetPositionMode(bool byLength);
    void SetMultiObject(bool on);
    void SetKeepApart(bool on);

    // The placed objects (curve_cns_objects.cpp).
    CZCompositeObject* GetGroup() const;
    const Info* GetLiveInfo(int index) const;  // null for one that has lost a part
    Info* FindInfo(const CZEntity* stateOrMixer) const;
    void InsertInfo(CZObject* child, size_t index);
    void RemoveInfo(size_t index, bool dropMixers);
    void RemoveAllInfos(bool dropMixers);
    bool SyncInfos();
    int UpdateObjects();
    bool NoticeCurveChange();
    void NoticeChanges(Info& info, bool curveChanged);
    CZBox3D TakeLocalBox(const Info& info) const;
    void PlaceApart();
    bool PlaceAmong(Info& info, const CZBox3DPtrFArray& boxes);
    Info::Place PlaceAt(const Info& info, float param) const;
    bool FindFreePlace(const Info& info, const CZBox3DPtrFArray& boxes, Info::Place* place) const;
    bool SearchFreePlace(const Info& info, const CZBox3DPtrFArray& boxes, float step, bool forward,
                         Info::Place* place) const;
    void SubmitPlace(Info& info);
    float GetCurveScale() const;
    bool FindStraightStretch(float param, int* first, int* last, CZVector3 ends[2]) const;

    Settings m_settings;
    int m_priority = 2000;
    CZCurve* m_curve = nullptr;
    std::vector<std::unique_ptr<Info>> m_infos;
    int m_seenPositions = -1;
    int m_seenTopology = -1;
    int m_seenPose = -1;
};
