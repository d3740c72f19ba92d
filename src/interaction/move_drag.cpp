// Moves objects: with the mouse on the screen, over a floor, under a ceiling or along an axis.
#include <algorithm>

#include "core/scalar.h"
#include "interaction/object_drag.h"
#include "scene/camera.h"
#include "scene/composite_object.h"
#include "scene/full_ks.h"
#include "scene/pose_lookup.h"
#include "scene/pose_mixer.h"

namespace {

constexpr float kSteepestView = 1.3962634f;  // 80 degrees; from a lower eye, the floor is tilted
constexpr float kSampleSeconds = 0.1f;

// The component of a vector along a unit direction.
CZVector3 AlongAxis(const CZVector3& v, const CZVector3& axis) {
    return axis * axis.Dot(v);
}

// Limits the displacement of a target so that neither it nor anything visible in it leaves the space in which
// constraints keep it, such as a room.
CZVector3 KeepInside(const CZFullKS* state, const CZObject* object, const CZDragTarget& target,
                     CZVector3 displacement) {
    const CZVector3 offset = state->GetPosition() - target.GetMixer()->GetKS()->GetPosition();
    const CZVector3 wanted = target.startPosition + displacement + offset;
    displacement += ZGetAllowedPlace(state, wanted, true, target.GetObject()) - wanted;

    if (!object || !object->IsCompositeObject()) return displacement;
    for (const CZObject* part : static_cast<const CZCompositeObject*>(object)->GetChildren())
        if (part->GetKS() && part->IsVisible())
            displacement = KeepInside(part->GetKS(), part, target, displacement);
    return displacement;
}

class MoveDrag final : public CZObjectDrag {
public:
    explicit MoveDrag(CZDraggedObjects* objects) : CZObjectDrag(objects) {}
    bool Begin(const CZDragPointer& pointer) override;
    void Update(const CZDragPointer& pointer, float weight) override;
    CZVector3 GetVelocity() const override { return m_velocity; }

private:
    int GetMode() const { return m_objects.settings.m_translationMode; }
    bool IsAxisMode() const;
    bool GetDisplacement(const CZDragTarget& target, const CZCamera& camera, CZVector3* displacement) const;
    CZVector3 GetWayInside(CZVector3 displacement) const;
    bool KeepFree(const CZCamera& camera, CZVector3* way);
    void MeasureVelocity(const CZVector3& displacement, float time);

    // Whether the targets move over a floor or under a ceiling.
    bool IsFloorMode() const {
        return GetMode() == kZTranslateFrontBack || GetMode() == kZTranslateBackFront;
    }
    CZVector3 GetWayToEye(const CZCamera& camera, const CZVector3& point) const;
    float GetFloorTilt(const CZVector3& wayToEye) const;
    bool FindFloorHit(const CZCamera& camera, const CZVector3& point, CZVector3* hit) const;
    bool GetFloorDisplacement(const CZCamera& camera, CZVector3* displacement) const;

    // The mouse on the plane through the middle of the targets, parallel to the screen.
    CZVector3 m_middle;
    CZVector3 m_startPoint;
    CZVector3 m_lastFreePoint;
    CZVector3 m_currentPoint;

    CZPlane m_floor;          // the horizontal plane through the anchor, for floor modes
    CZVector3 m_floorAnchor;  // the point at which the mouse grabbed the targets
    CZVector3 m_floorHit;     // the start point, projected onto the floor
    float m_leastTilt = 0;

    float m_sampleTime = 0;
    CZVector3 m_sampleDisplacement;
    CZVector3 m_velocity;
};

bool MoveDrag::Begin(const CZDragPointer& pointer) {
    m_middle = {};
    for (const auto& target : m_objects.targets)
        m_middle += target->startPosition * (1.0f / float(m_objects.targets.size()));
    if (!pointer.camera->ProjectOntoViewPlane(pointer.point, m_middle, &m_startPoint)) return false;
    m_currentPoint = m_lastFreePoint = m_startPoint;
    m_sampleTime = pointer.time;

    if (IsFloorMode()) {
        m_floorAnchor = m_startPoint;
        m_floor.SetFromPointNormal(m_floorAnchor, {0, 0, 1});
        m_leastTilt = std::max(GetFloorTilt(GetWayToEye(*pointer.camera, m_startPoint)), 0.0f);
        m_floorHit = m_startPoint;
        FindFloorHit(*pointer.camera, m_startPoint, &m_floorHit);
    }
    return true;
}

void MoveDrag::Update(const CZDragPointer& pointer, float weight) {
    const CZCamera& camera = *pointer.camera;
    CZVector3 displacement;
    if (!pointer.camera->ProjectOntoViewPlane(pointer.point, m_middle, &m_currentPoint) ||
        !GetDisplacement(*m_objects.targets[0], camera, &displacement)) {
        m_velocity = {};
        return;
    }

    // Along axes of their own, several objects move in different directions, so collisions aren't prevented.
    const bool separately = IsAxisMode() && !m_objects.IsSingle();
    CZVector3 way = separately ? displacement : GetWayInside(displacement);
    const bool free = separately || m_objects.step > 0 || KeepFree(camera, &way);
    if (free) m_lastFreePoint = m_currentPoint;

    for (const auto& target : m_objects.targets) {
        CZVector3 own = way;
        if (separately) GetDisplacement(*target, camera, &own);
        CZVector3 position = target->startPosition + own;
        if (m_objects.step > 0) position.SnapToGrid(m_objects.step);
        target->GetMixer()->AddPosition(position, weight);
        // Constraints may hold the target back, but the next start must match the position of the mouse.
        if (free) target->lastPosition = target->startPosition + displacement;
    }
    MeasureVelocity(way, pointer.time);
}

bool MoveDrag::IsAxisMode() const {
    return GetMode() != kZTranslateFree && GetMode() != kZTranslateHorizontal &&
           GetMode() != kZTranslateVertical && !IsFloorMode();
}

// The displacement of a target by the mouse; false when it can't be determined.
bool MoveDrag::GetDisplacement(const CZDragTarget& target, const CZCamera& camera,
                               CZVector3* displacement) const {
    const CZVector3 drag = m_currentPoint - m_startPoint;
    const CZOrientation& view = camera.GetKS()->GetRotation();
    const CZOrientation& own = target.startOrientation;
    switch (GetMode()) {
        case kZTranslateFree:
            *displacement = drag;
            return true;
        case kZTranslateHorizontal:
            *displacement = AlongAxis(drag, view.GetXAxis());
            return true;
        case kZTranslateVertical:
            *displacement = AlongAxis(drag, view.GetYAxis());
            return true;
        case kZTranslateFrontBack:
        case kZTranslateBackFront:
            return GetFloorDisplacement(camera, displacement);
        case kZTranslateX:
        case kZTranslateY:
        case kZTranslateZ:
            *displacement = AlongAxis(drag, own.GetAxis(GetMode() - kZTranslateX));
            return true;
        case kZTranslateGivenAxis:
            *displacement = AlongAxis(drag, own.Rotate(m_objects.settings.m_translationAxis));
            return true;
        default:
            *displacement = {};
            return true;
    }
}

CZVector3 MoveDrag::GetWayInside(CZVector3 displacement) const {
    for (const auto& target : m_objects.targets)
        displacement = KeepInside(target->GetMixer()->GetKS(), target->GetObject(), *target, displacement);
    return displacement;
}

// Moves the targets as far as obstacles allow. Returns false when they are stopped.
bool MoveDrag::KeepFree(const CZCamera& camera, CZVector3* way) {
    if (!m_objects.PrepareCollision()) return true;
    CZCollisionSet* set = m_objects.GetCollisionSet();
    bool free = true;
    if (set->GetObstacleCount() > 0 && !way->IsZero()) {
        set->PlaceTranslated(m_objects.GetStartPositions(), *way);
        free = !set->Collides();
    }
    if (!free) {
        // Continue from the last free place.
        const CZVector3 oldStart = m_objects.targets[0]->startPosition;
        m_objects.ReturnToLastFree();
        m_startPoint = m_lastFreePoint;
        m_sampleDisplacement -= m_objects.targets[0]->startPosition - oldStart;
        if (IsFloorMode()) FindFloorHit(camera, m_startPoint, &m_floorHit);
        CZVector3 displacement;
        if (!GetDisplacement(*m_objects.targets[0], camera, &displacement)) displacement = {};

        // At the last free place, the mouse may have been beyond the limits of constraints. Start from the
        // position inside at which the targets were held.
        const CZVector3 held = GetWayInside({});
        std::vector<CZVector3> places = m_objects.GetStartPositions();
        for (CZVector3& place : places) place += held;
        *way = displacement - held;
        set->RespondTranslation(places, way,
                                [&](const CZVector3& rest) { return GetWayInside(held + rest) - held; });
        *way += held;
    }
    set->PlaceTranslated(m_objects.GetStartPositions(), *way);
    set->UpdateCollisionFlags(true);
    return free;
}

// Measures the velocity that the targets keep when they are released.
void MoveDrag::MeasureVelocity(const CZVector3& displacement, float time) {
    const float elapsed = time - m_sampleTime;
    if (elapsed < 0) {
        m_velocity = m_sampleDisplacement = {};
        m_sampleTime = time;
    } else if (elapsed > kSampleSeconds) {
        m_velocity = (displacement - m_sampleDisplacement) * (1 / elapsed);
        m_sampleDisplacement = displacement;
        m_sampleTime = time;
    }
}

// ---- Over a floor or under a ceiling
//
// The targets stay on a floor (or under a ceiling). Seen at a low angle, a short way on the screen would be a
// very long one on the floor. The mouse then moves over a plane tilted towards the eye, and its position
// there is projected down onto the floor.

// The vector from a point to the eye, without its sideways part on the screen.
CZVector3 MoveDrag::GetWayToEye(const CZCamera& camera, const CZVector3& point) const {
    const CZOrientation& view = camera.GetKS()->GetRotation();
    const CZVector3 way = camera.IsOrthographic() ? view.GetZAxis() : camera.GetKS()->GetPosition() - point;
    return way - AlongAxis(way, view.GetXAxis());
}

float MoveDrag::GetFloorTilt(const CZVector3& wayToEye) const {
    const CZVector3 up{0, 0, GetMode() == kZTranslateBackFront ? -1.0f : 1.0f};
    return ZVectorAngle(up, wayToEye) - kSteepestView;
}

bool MoveDrag::FindFloorHit(const CZCamera& camera, const CZVector3& point, CZVector3* hit) const {
    const CZVector3 up{0, 0, GetMode() == kZTranslateBackFront ? -1.0f : 1.0f};
    const CZVector3 wayToEye = GetWayToEye(camera, point);
    CZVector3 axis;
    axis.SetCross(up, wayToEye);
    const float angle = std::max(m_leastTilt, GetFloorTilt(wayToEye));

    CZPlane tilted;
    tilted.SetFromPointNormal(m_floorAnchor, CZOrientation::FromAxisAngle(axis, angle).Rotate(up));
    const CZVector3& eye = camera.GetKS()->GetPosition();
    CZVector3 onTilted;
    const bool hits = camera.IsOrthographic()
                          ? tilted.IntersectLine(point, camera.GetKS()->GetRotation().GetZAxis(), &onTilted)
                          : tilted.IntersectRayTowards(eye, point - eye, &onTilted);
    if (!hits) return false;
    *hit = m_floor.ProjectPoint(onTilted);
    return true;
}

bool MoveDrag::GetFloorDisplacement(const CZCamera& camera, CZVector3* displacement) const {
    CZVector3 hit;
    if (!FindFloorHit(camera, m_currentPoint, &hit)) return false;
    CZVector3 move = hit - m_floorHit;

    // Moving up on the screen leads away from the viewer on a floor, and towards the viewer under a ceiling.
    const CZOrientation& view = camera.GetKS()->GetRotation();
    const CZVector3 towardsViewer = m_floor.ProjectDirection(view.GetZAxis());
    const float approach = towardsViewer.Dot(move);
    const bool up = (m_currentPoint - m_startPoint).Dot(view.GetYAxis()) > 0;
    const bool away = GetMode() == kZTranslateFrontBack ? approach < 0 : approach > 0;
    if (up != away) move -= towardsViewer * (2 * approach);
    *displacement = m_floor.ProjectDirection(move);
    return true;
}

}  // namespace

std::unique_ptr<CZObjectDrag> ZMakeMoveDrag(CZDraggedObjects* objects) {
    return std::make_unique<MoveDrag>(objects);
}
