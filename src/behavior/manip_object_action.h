// Lets the user drag objects with the mouse: one named by the scene, or the selected ones.
//
// A mouse sensor starts the action when a button goes down, and stops it when the button comes up. Meanwhile
// a manipulator moves, turns or scales the objects. Actions that drag at the same time share one manipulator,
// with the settings of the first. A released object snaps to the place that the manipulator has found, or
// flies on.
//
//     auto* drag = static_cast<CZManipObjectAction*>(framework->CreateAction(kZClassManipObjectAction));
//     drag->Init(object, kZParamKSPosition);
//     drag->SetParamLong(kZParamManipTranslationMode, 0, kZTranslateFrontBack);
#pragma once

#include <memory>
#include <vector>

#include "behavior/drag_action.h"
#include "entity/param_table.h"
#include "interaction/object_manipulator.h"

class CZFullKS;
class CZSelectionInfo;

constexpr int kZParamManipTranslationMode = 50006000;  // an EZTranslationMode
constexpr int kZParamManipRotationMode = 50006001;     // an EZTrackballMode
constexpr int kZParamManipScaleMode = 50006002;        // an EZScaleMode
constexpr int kZParamManipKeepVolume = 50006003;
constexpr int kZParamManipPivotPoint = 50006004;
constexpr int kZParamManipController = 50006005;
constexpr int kZParamManipScheduled = 50006006;
constexpr int kZParamManipWeight = 50006007;
constexpr int kZParamManipReverseJoints = 50006008;
constexpr int kZParamManipThrow = 50006009;
constexpr int kZParamManipThrowFriction = 50006010;
constexpr int kZParamManipStep = 50006011;
constexpr int kZParamManipPivotMode = 50006012;  // an EZPivotMode
constexpr int kZParamManipDragTransparency = 50006013;
constexpr int kZParamManipCollision = 50006014;
constexpr int kZParamManipAlign = 50006015;
constexpr int kZParamManipFeedbackColor = 50006016;
constexpr int kZParamManipShowGuides = 50006017;
constexpr int kZParamManipGuideFillColor = 50006018;
constexpr int kZParamManipGuideTransparency = 50006019;
constexpr int kZParamManipGuidePeriod = 50006020;
constexpr int kZParamManipGuideOutlineColor = 50006021;
constexpr int kZParamManipTrackballOption = 50006022;

class CZManipObjectAction
    : public CZTabledParams<CZManipObjectAction, CZStoppableAction<kZClassManipObjectAction,
                                                                   kZTagManipObjectAction, CZDragAction>> {
public:
    CZManipObjectAction() { m_settings.m_rotationMode = kZTrackballFree; }
    static const CZParamRow* FindParam(int id);
    void Reset() override;
    int WriteData(CZOStream& stream) override;
    int ReadData(CZIStream& stream) override;
    int WriteRefs(CZOStream& stream) override;
    int ReadRefs(CZIStream& stream) override;

    void Start(float late) override;
    void Stop() override;
    bool IsRunning() const override { return m_manipulator.GetEntity() != nullptr; }
    bool AcceptsCondition(int condition) const override;
    int GetOutputCount() const override { return GetTargetCount(); }
    CZIOEntity* GetOutput(int index) const override;

    // Initialises a new action. The channel is the part of the pose to drag: kZParamKSPosition,
    // kZParamKSOrientation or kZParamKSScale.
    void Init(CZObject* object, int channel);

    virtual CZObject* GetSubject() const;  // the object named by the scene
    virtual int GetTargetCount() const { return GetSubject() ? 1 : 0; }
    virtual CZObject* GetTarget(int index) const { return GetSubject(); }

protected:
    void LetGo(CZObject* object);  // without snapping or a throw

    int m_channel = -1;
    CZManipulatorSettings m_settings;

private:
    struct Params;

    CZKSManipulator* GetManipulator() const {
        return static_cast<CZKSManipulator*>(m_manipulator.GetEntity());
    }
    CZVector3 GetPivotPoint(int qualifier) const;
    void SetPivotPoint(int qualifier, const CZVector3& point);
    const CZFullKS* GetPivotFrame(int qualifier) const;

    void ReleaseSticky(const CZObject* object);
    void ReverseJoints(CZFullKS* state);
    CZKSManipulator* CreateManipulator();
    CZManipulatorSettings GetDragSettings() const;
    void Throw(CZObject* object, const CZVector3& velocity);
    void KeepSnap(CZObject* object, const CZSnapResult& result);
    void ApplySnaps();
    void EndDrag(CZKSManipulator* manipulator);

    CZEntityAddr m_target;
    CZEntityAddr m_manipulator;  // during a drag
    float m_step = 0;
    bool m_reverseJoints = false;
    bool m_throws = false;
    float m_throwFriction = 0.05f;  // the share of the velocity lost in each step of the simulation
};

class CZManipSelectionAction
    : public CZClassOf<CZManipObjectAction, kZClassManipSelectionAction, kZTagManipSelectionAction> {
public:
    CZManipSelectionAction() { m_settings.m_pivotMode = kZPivotBoxCentre; }
    void Reset() override;
    int WriteRefs(CZOStream& stream) override;
    int ReadRefs(CZIStream& stream) override;

    void Start(float late) override;
    void Stop() override;
    // The action doesn't depend on the objects that it happens to drag.
    bool DependsOn(const CZEntity* entity, int paramId) const override { return false; }
    void UnlinkEntity(CZEntity* entity, int paramId) override;

    void Init(CZSelectionInfo* selection, int channel);

    CZObject* GetSubject() const override;
    int GetTargetCount() const override { return int(m_objects.size()); }
    CZObject* GetTarget(int index) const override;

private:
    bool CanDrag(const CZObject* object) const;

    CZEntityAddr m_selection;
    std::vector<std::unique_ptr<CZEntityAddr>> m_objects;  // from Start to Stop
};
