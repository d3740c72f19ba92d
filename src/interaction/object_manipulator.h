// Drags objects with the mouse: moves, turns or scales them.
//
// The action that starts a drag sets the manipulator up for one part of the pose, gives it the pose mixers of
// its targets and begins. Each update computes the poses anew from where the drag began, and adds them to the
// mixers. Objects that are obstacles stay out of other obstacles. While one macro object is moved with
// alignment on, the manipulator shows where it would snap; the action fetches that at the end.
//
//     manipulator->Setup(kZParamKSPosition, false, false, 0, 1);
//     manipulator->SetTranslationMode(kZTranslateHorizontal);
//     manipulator->AddTarget(framework->GetPoseMixer(object->GetKS(), manipulator->GetPriority(), true));
//     framework->AddProcessor(manipulator, true);
//     manipulator->BeginDrag();
#pragma once

#include <memory>
#include <unordered_set>
#include <vector>

#include "core/color.h"
#include "core/orientation.h"
#include "core/plane_and_lines.h"
#include "core/vectors.h"
#include "entity/entity_addr.h"
#include "entity/processor.h"
#include "interaction/trackball.h"

class CZCamera;
class CZCollisionSet;
class CZObject;
class CZPosAligner;
class CZSnapResult;

enum EZTranslationMode : int {
    kZTranslateFree = 1,
    kZTranslateX = 3,  // along the target's own axes
    kZTranslateY = 4,
    kZTranslateZ = 5,
    kZTranslateHorizontal = 9,  // on the screen
    kZTranslateVertical = 10,
    kZTranslateFrontBack = 11,  // over the floor
    kZTranslateGivenAxis = 13,
    kZTranslateBackFront = 14,  // under the ceiling
};

enum EZScaleMode : int {
    kZScaleFree = 1,
    kZScaleX = 3,
    kZScaleY = 4,
    kZScaleZ = 5,
    kZScaleUniform = 12,
};

// About what the targets turn.
enum EZPivotMode : int {
    kZPivotOwnOrigin = 1,  // each about its own
    kZPivotBoxCentre = 2,  // of all targets
    kZPivotLocalPoint = 3,
    kZPivotWorldPoint = 4,
    kZPivotAutomatic = 5,  // the point in a single target's frame, else the centre of the box
};

// What a drag starts from unless its action sets it.
struct CZManipulatorSettings {
    int m_translationMode = kZTranslateFree;
    CZVector3 m_translationAxis;
    int m_rotationMode = kZTrackballViewZ;
    CZVector3 m_rotationAxis;
    int m_scaleMode = kZScaleFree;
    int m_pivotMode = kZPivotAutomatic;
    CZVector3 m_pivotPoint;
    CZColor m_feedbackColor{1, 1, 1, 1};
    CZColor m_guideFillColor{1, 1, 1, 1};
    CZColor m_guideOutlineColor{1, 1, 1, 1};
    float m_dragTransparency = 0;
    float m_guideTransparency = 0.5f;
    float m_guidePeriod = 1;
    bool m_trackballOption = false;
    bool m_keepVolume = false;
    bool m_collisionOn = false;
    bool m_alignOn = false;
    bool m_showGuides = true;
};

class CZKSManipulator : public CZClassOf<CZMixableProcessor, kZClassKSManipulator, kZTagUnwritten>,
                        private CZManipulatorSettings {
public:
    CZKSManipulator();
    ~CZKSManipulator() override;
    void Reset() override;
    bool HasName() const override { return false; }
    bool IsPersistent() const override { return false; }

    bool IsInteractive() const override { return true; }
    bool IsTimeDependent() const override;
    int GetOutputCount() const override { return GetTargetCount(); }
    void GetOutput(int slot, CZIOEntity** entity, int* paramId) const override;
    int GetPriority() const override;
    int Update() override;
    void DrawGizmo(const CZCameraOptions& options, IZGraphPort3D* port) override;

    // Starts from the default settings. The channel is kZParamKSPosition, kZParamKSOrientation or
    // kZParamKSScale. The step is a length, an angle in degrees or a factor; 0 for none.
    void Setup(int channel, bool controller, bool scheduled, float step, float angleDivisor);
    int GetChannel() const { return m_channel; }
    // All at once, before the first target.
    void SetSettings(const CZManipulatorSettings& settings);

    // The axes, and the point of kZPivotLocalPoint and kZPivotAutomatic, are in the target's own frame.
    void SetTranslationMode(int mode) { m_translationMode = mode; }
    void SetTranslationAxis(const CZVector3& axis) { m_translationAxis = axis; }
    void SetRotationMode(int mode) { m_rotationMode = mode; }  // an EZTrackballMode
    void SetRotationAxis(const CZVector3& axis) { m_rotationAxis = axis; }
    void SetScaleMode(int mode) { m_scaleMode = mode; }
    void SetPivotMode(int mode) { m_pivotMode = mode; }
    void SetPivotPoint(const CZVector3& point) { m_pivotPoint = point; }
    void SetTrackballOption(bool on) { m_trackballOption = on; }  // kept, without an effect
    void SetKeepVolume(bool on) { m_keepVolume = on; }            // when one target is scaled along one axis
    void SetCollisionEnabled(bool on) { m_collisionOn = on; }
    void SetAlignEnabled(bool on);
    void SetDragTransparency(float value);  // of the targets while they are dragged
    // The guides: boxes where the object would snap, and lines to what it snaps to.
    void SetShowAlignGuides(bool on);
    void SetGuideRange(float seconds);  // the period of their animation; 0 for none
    void SetGuideTransparency(float value) { m_guideTransparency = value; }
    void SetFeedbackColor(const CZColor& color) { m_feedbackColor = color; }
    void SetGuideFillColor(const CZColor& color) { m_guideFillColor = color; }
    void SetGuideOutlineColor(const CZColor& color) { m_guideOutlineColor = color; }

    // Refuses a mixer that is a target already, and one that places no object.
    bool AddTarget(CZPoseMixer* mixer);
    void RemoveTarget(CZPoseMixer* mixer);
    int GetTargetCount() const { return int(m_targets.size()); }
    static CZObject* GetTargetObject(const CZFullKS* state);  // null when it places none

    void BeginDrag();
    void EndDrag() { m_dragging = false; }
    // What the target snaps to now; empty without alignment.
    void GetSnapResult(CZPoseMixer* mixer, CZSnapResult* result) const;
    // How fast the last moves were, in length per second.
    const CZVector3& GetDragVelocity() const { return m_velocity; }

private:
    struct Target {
        Target(CZPoseMixer* newMixer, CZObject* newObject);
        void TakeStart();  // the present pose
        CZPoseMixer* GetMixer() const;
        CZObject* GetObject() const;

        CZEntityAddr mixer;
        CZEntityAddr object;
        CZVector3 startPosition;  // from which displacements count
        CZOrientation startOrientation;
        CZVector3 startScale;
        CZVector3 dragStartPosition;  // where the user took hold of it
        CZVector3 lastPosition;       // the last pose without a collision
        CZOrientation lastOrientation;
        bool collidable = false;
        float guideStart = 0;         // in the scene's time
        float ownTransparency = 0;    // from before the drag
        float givenTransparency = 0;  // 0 when it has its own
    };
    // The mouse in the active view.
    struct Pointer {
        CZCamera* camera = nullptr;
        int x = 0;
        int y = 0;
        CZVector3 point;  // on the near plane
    };

    // The targets and what accompanies them.
    void ForgetDrag();
    void ReleaseTarget(Target* target);
    void ShowTransparency(Target* target) const;
    void AddCollidable(Target* target);
    void CollectFollowers(const std::unordered_set<CZObject*>& objects, CZObjectPtrFArray* followers) const;
    void CreateAligner(CZObject* object);
    template <class F>
    void ChangeTimeDependence(const F& change);

    // The drag (object_manipulator_drag.cpp).
    bool FindPointer(Pointer* pointer) const;
    bool IsPointerNearStart(const Pointer& pointer, int pixels) const;
    void NoticeNewMeshes();
    void FindTargetsBox();
    bool PrepareCollision();
    void CollectCollisionStarts();
    void ReturnToLastFree();

    bool BeginTranslation(const Pointer& pointer);
    void UpdateTranslation(const Pointer& pointer);
    bool IsAxisMode() const;
    bool IsFloorMode() const;
    bool GetDisplacement(const Target& target, const CZCamera& camera, CZVector3* displacement) const;
    bool GetFloorDisplacement(const CZCamera& camera, CZVector3* displacement) const;
    bool FindFloorHit(const CZCamera& camera, const CZVector3& point, CZVector3* hit) const;
    CZVector3 GetWayToEye(const CZCamera& camera, const CZVector3& point) const;
    float GetFloorTilt(const CZVector3& wayToEye) const;
    bool KeepMoveFree(const CZCamera& camera, CZVector3* displacement);
    void MeasureVelocity(const CZVector3* displacement);

    void BeginRotation(const Pointer& pointer);
    void UpdateRotation(const Pointer& pointer);
    bool IsOrbiting() const;
    CZVector3 GetRotationCentre() const;
    bool KeepTurnFree(CZOrientation* rotation);

    bool BeginScaling(const Pointer& pointer);
    void UpdateScaling(const Pointer& pointer);
    int GetScaleAxis() const;
    CZVector3 GetScaleFactors(const CZOrientation& frame, const CZVector3& centre);
    void KeepVolume(const CZVector3& startScale, CZVector3* scale) const;

    // In snap_guides.cpp.
    void FindSnaps(const CZCamera* camera) const;
    void DrawGuides(IZGraphPort3D* port);

    std::vector<std::unique_ptr<Target>> m_targets;
    int m_channel = -1;
    float m_step = 0;
    float m_angleDivisor = 1;

    bool m_dragging = false;
    bool m_collisionReady = false;  // the set has moving objects
    bool m_obstaclesDirty = false;  // they must be collected before the next test
    int m_sceneVertices = 0;        // when the obstacles were collected
    bool m_alignerReady = false;    // there is one for the only target
    bool m_dragStarted = false;     // the mouse has left the place where it began
    std::unique_ptr<CZCollisionSet> m_collisionSet;
    std::unique_ptr<CZPosAligner> m_aligner;
    // The start poses of the targets in the collision set, in its order.
    std::vector<CZVector3> m_collisionPositions;
    std::vector<CZOrientation> m_collisionOrientations;

    // Where the mouse is and was, in window pixels and as points on the surface over which it drags.
    int m_startX = 0;
    int m_startY = 0;
    CZVector3 m_dragStartPoint;
    CZVector3 m_lastFreePoint;
    CZVector3 m_currentPoint;

    CZVector3 m_referencePoint;  // the middle of the targets that are moved
    CZPlane m_floor;             // over which they go to the front and back
    CZVector3 m_floorAnchor;     // where the mouse took hold above it
    CZVector3 m_floorHit;        // of the drag start point
    float m_leastTilt = 0;

    CZTrackball m_trackball;
    CZVector3 m_boxSize;  // of the targets that are turned or scaled
    CZVector3 m_boxCentre;
    CZVector3 m_scaleDirection;  // zero until the mouse has moved

    float m_sampleTime = 0;
    CZVector3 m_sampleDisplacement;
    CZVector3 m_velocity;
};
