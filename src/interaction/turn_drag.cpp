// Turns objects as if they lay in a ball that the mouse turns.
#include <algorithm>

#include "core/scalar.h"
#include "interaction/object_drag.h"
#include "interaction/trackball.h"
#include "scene/camera.h"
#include "scene/full_ks.h"
#include "scene/pose_mixer.h"

namespace {

// The step setting is in degrees and the trackball wants radians, so GetStep multiplies by this.
constexpr float kRadiansPerDegree = kZPi / 180;
constexpr float kLeastRadius = 1e-4f;

// Begin sets up the trackball from the objects and the camera. Each Update then takes the whole
// rotation since the start of the drag and applies it to the start poses, so rounding errors don't
// add up from one move to the next.
class TurnDrag final : public CZObjectDrag {
public:
    TurnDrag(CZDraggedObjects* objects, float angleDivisor)
        : CZObjectDrag(objects), m_angleDivisor(angleDivisor) {}
    bool Begin(const CZDragPointer& pointer) override;
    void Update(const CZDragPointer& pointer, float weight) override;

private:
    CZVector3 GetCentre(const CZVector3& boxCentre) const;
    float GetStep() const { return m_objects.step * kRadiansPerDegree; }
    bool KeepFree(const CZVector3& point, CZOrientation* rotation);

    const float m_angleDivisor;
    CZTrackball m_trackball;
    // The pointer from which the trackball currently measures. It moves to m_lastFree when an
    // obstacle stops the objects.
    CZDragPointer m_start;
    // Belongs to lastOrientation and lastPosition of the targets; Update must change them
    // together, or a stopped drag would resume from a pointer that doesn't match the pose.
    CZDragPointer m_lastFree;
};

bool TurnDrag::Begin(const CZDragPointer& pointer) {
    CZVector3 boxSize, boxCentre;
    m_objects.FindBox(&boxSize, &boxCentre);
    const CZVector3 centre = GetCentre(boxCentre);
    const bool single = m_objects.IsSingle();
    const float halfDiagonal = boxSize.Length() / 2;
    // A single object can turn about a pivot outside its box, so the ball reaches from there past
    // the box. A box of 2 x 2 x 1 has a half diagonal of 1.5; with the pivot 4 away from its
    // centre, the radius is 5.5.
    const float radius = single ? (boxCentre - centre).Length() + halfDiagonal : halfDiagonal;

    m_trackball.Init(single ? m_objects.targets[0]->startOrientation : CZOrientation(), centre, GetStep(),
                     m_angleDivisor);
    const CZFullKS& view = *pointer.camera->GetKS();
    m_trackball.SetViewer(!pointer.camera->IsOrthographic(), view.GetPosition(), view.GetRotation());
    // A box without size that turns about its own centre gives 0, but the radius must be above 0.
    m_trackball.SetRadius(std::max(radius, kLeastRadius));
    m_trackball.SetMode(m_objects.settings.m_rotationMode, &m_objects.settings.m_rotationAxis);
    m_start = m_lastFree = pointer;
    m_trackball.BeginDrag(pointer.point);
    return true;
}

CZVector3 TurnDrag::GetCentre(const CZVector3& boxCentre) const {
    const CZManipulatorSettings& settings = m_objects.settings;
    if (settings.m_pivotMode == kZPivotWorldPoint) return settings.m_pivotPoint;
    // Only the local pivot mode, or the automatic mode with a single object, goes on to use the
    // pivot point in the frame of the first target. Automatic mode with three objects ends here
    // with the box centre.
    if (settings.m_pivotMode != kZPivotLocalPoint &&
        (settings.m_pivotMode != kZPivotAutomatic || !m_objects.IsSingle()))
        return boxCentre;
    CZVector3 centre;
    m_objects.targets[0]->GetMixer()->GetKS()->TransformPoint(settings.m_pivotPoint, &centre);
    return centre;
}

void TurnDrag::Update(const CZDragPointer& pointer, float weight) {
    const bool isNear = pointer.IsNear(m_start, kZSettledAfterPixels);
    // So close to the start, the direction of the mouse is too random to choose an axis. If the
    // axis needs no choice, even a small move turns the objects.
    if (isNear && m_trackball.IsAxisPending()) return;
    m_trackball.Drag(pointer.point, !isNear);
    CZOrientation rotation;
    m_trackball.GetRotation(&rotation);
    // This can reduce the rotation, so it has to run before any target is moved.
    const bool free = KeepFree(pointer.point, &rotation);
    if (free) m_lastFree = pointer;

    const CZVector3 centre = m_trackball.GetCentre();
    for (const auto& target : m_objects.targets) {
        const CZOrientation orientation = rotation * target->startOrientation;
        target->GetMixer()->AddOrientation(orientation, weight);
        if (free) target->lastOrientation = orientation;
        // Objects that don't orbit turn in place and keep their positions.
        if (!m_objects.IsOrbiting()) continue;
        const CZVector3 position = rotation.RotateAbout(target->startPosition, centre);
        target->GetMixer()->AddPosition(position, weight);
        if (free) target->lastPosition = position;
    }
}

// Turns the targets as far as obstacles allow. Returns false when they are stopped.
bool TurnDrag::KeepFree(const CZVector3& point, CZOrientation* rotation) {
    if (!m_objects.PrepareCollision()) return true;
    CZCollisionSet* set = m_objects.GetCollisionSet();
    const CZOrbit orbit{m_objects.IsOrbiting(), m_trackball.GetCentre()};
    bool free = true;
    if (set->GetObstacleCount() > 0 && !rotation->IsIdentity()) {
        set->PlaceRotated(m_objects.GetStartPoses(), orbit, *rotation);
        free = !set->Collides();
        if (!free) {
            // Continue from the last free pose.
            m_objects.ReturnToLastFree();
            // From here on the rotation counts from the last free pointer, so the one the caller
            // passed in is replaced.
            m_start = m_lastFree;
            m_trackball.ContinueFrom(m_start.point);
            m_trackball.Drag(point, false);
            m_trackball.GetRotation(rotation);
        }

        // An obstacle may be in the way of a pose that is free itself.
        if (!rotation->IsIdentity()) {
            const CZOrientation wanted = *rotation;
            set->ApproachRotation(m_objects.GetStartPoses(), orbit, GetStep(), rotation);
            // ApproachRotation changes the rotation in place; if the result differs from the
            // wanted one, something was in the way. A collision found above keeps the result false
            // even if the rest of the way is clear.
            free = free && rotation->IsNear(wanted, 1e-4f);
        }
    }
    // The set must stand at the final rotation, or the flags would describe a pose that was only
    // tried.
    set->PlaceRotated(m_objects.GetStartPoses(), orbit, *rotation);
    set->UpdateCollisionFlags(true);
    return free;
}

}  // namespace

std::unique_ptr<CZObjectDrag> ZMakeTurnDrag(CZDraggedObjects* objects, float angleDivisor) {
    return std::make_unique<TurnDrag>(objects, angleDivisor);
}
