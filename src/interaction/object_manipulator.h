// Drags objects with the mouse: moves, turns or scales them.
//
// The action that starts a drag sets up the manipulator for one part of the pose, gives it the pose mixers of
// its targets and begins the drag. Each update computes the poses from those at the start of the drag and
// adds them to the mixers. Targets that are obstacles can't be moved into others. While a single macro object
// is moved with alignment on, the manipulator shows where it would snap; the action fetches the result at the
// end.
//
//     manipulator->Setup(kZParamKSPosition, false, false, 0, 1);
//     manipulator->SetSettings(settings);
//     manipulator->AddTarget(framework->GetPoseMixer(object->GetKS(), manipulator->GetPriority(), true));
//     framework->AddProcessor(manipulator, true);
//     manipulator->BeginDrag();
#pragma once

#include <memory>

#include "entity/processor.h"
#include "interaction/dragged_objects.h"
#include "interaction/object_drag.h"

class CZFullKS;
class CZPosAligner;
class CZSnapResult;

class CZKSManipulator : public CZClassOf<CZMixableProcessor, kZClassKSManipulator, kZTagUnwritten> {
public:
    CZKSManipulator();
    ~CZKSManipulator() override;
    void Reset() override;
    bool HasName() const override { return false; }
    bool IsPersistent() const override { return false; }

    bool IsInteractive() const override { return true; }
    bool IsTimeDependent() const override;
    int GetOutputCount() const override { return GetTargetCount(); }
    CZSlot GetOutput(int slot) const override;
    int GetPriority() const override;
    int Update() override;
    void DrawGizmo(const CZCameraOptions& options, IZGraphPort3D* port) override;

    // Resets to the default settings. The channel is kZParamKSPosition, kZParamKSOrientation or
    // kZParamKSScale. The step is a length, an angle in degrees or a factor; 0 for none.
    void Setup(int channel, bool controller, bool scheduled, float step, float angleDivisor);
    // Replaces all settings. Call it before adding the first target.
    void SetSettings(const CZManipulatorSettings& settings);

    // Settings that can change during a drag.
    void SetCollisionEnabled(bool on) { m_objects.settings.m_collisionOn = on; }
    void SetAlignEnabled(bool on);
    void SetDragTransparency(float value);
    void SetShowAlignGuides(bool on);
    void SetGuideRange(float seconds);
    void SetGuideTransparency(float value) { m_objects.settings.m_guideTransparency = value; }
    void SetFeedbackColor(const CZColor& color) { m_objects.settings.m_feedbackColor = color; }
    void SetGuideFillColor(const CZColor& color) { m_objects.settings.m_guideFillColor = color; }
    void SetGuideOutlineColor(const CZColor& color) { m_objects.settings.m_guideOutlineColor = color; }

    // Refuses a mixer that is already a target. Poses without an object, such as the frame of a texture
    // projector, neither collide nor snap.
    bool AddTarget(CZPoseMixer* mixer);
    void RemoveTarget(CZPoseMixer* mixer);
    int GetTargetCount() const { return int(m_objects.targets.size()); }
    static CZObject* GetTargetObject(const CZFullKS* state);  // null when the state has no object

    void BeginDrag();
    void EndDrag() { m_dragging = false; }
    // The place to which the target would snap now; empty without alignment.
    void GetSnapResult(CZPoseMixer* mixer, CZSnapResult* result) const;
    // The velocity of the last moves, in length per second.
    CZVector3 GetDragVelocity() const;

private:
    void ForgetDrag();
    void ReleaseTarget(CZDragTarget* target);
    void ShowTransparency(CZDragTarget* target) const;
    void CreateAligner(CZObject* object);
    template <class F>
    void ChangeTimeDependence(const F& change);
    bool FindPointer(CZDragPointer* pointer) const;
    void NoticeNewMeshes();

    // In snap_guides.cpp.
    void FindSnaps(const CZCamera* camera) const;
    void DrawGuides(IZGraphPort3D* port);

    CZDraggedObjects m_objects;
    int m_channel = -1;
    float m_angleDivisor = 1;
    std::unique_ptr<CZObjectDrag> m_drag;  // the last one, even after its end
    CZDragPointer m_start;
    bool m_dragging = false;
    int m_sceneVertices = 0;  // at the last update

    std::unique_ptr<CZPosAligner> m_aligner;
    bool m_alignerReady = false;  // in use: there is a single target, and it can snap
    bool m_hasLeftStart = false;  // the drag has moved far enough to snap
};
