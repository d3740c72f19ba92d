// How the object manipulator follows the mouse.
//
// Every update starts from the poses at the start of the drag, never from the present ones, which the pose
// mixers blend with the wishes of others. After a collision the last free poses take the place of the start,
// together with the point at which the mouse was then.
#include <algorithm>
#include <cmath>
#include <utility>

#include "core/box.h"
#include "core/scalar.h"
#include "core/status.h"
#include "entity/clock.h"
#include "entity/mouse_state.h"
#include "entity/universe_mgr.h"
#include "interaction/collision_set.h"
#include "interaction/object_manipulator.h"
#include "scene/box_helpers.h"
#include "scene/camera.h"
#include "scene/composite_geometry.h"
#include "scene/composite_object.h"
#include "scene/full_ks.h"
#include "scene/pose_mixer.h"
#include "scene/snap_definition.h"

namespace {

constexpr int kAlignAfterPixels = 3;  // a smaller move is taken for an unsteady hand
constexpr int kTurnAfterPixels = 5;
constexpr float kRadiansPerDegree = kZPi / 180;
constexpr float kSteepestView = 1.3962634f;  // 80 degrees; the floor tilts towards a lower eye
constexpr float kLeastRadius = 1e-4f;
constexpr float kLeastBoxSize = 0.001f;
constexpr float kSampleSeconds = 0.1f;

// The part of a vector that runs along a unit direction.
CZVector3 AlongAxis(const CZVector3& v, const CZVector3& axis) {
    return axis * axis.Dot(v);
}

// At least the smallest scale, with the sign of the old one.
float LimitScale(float scale, float old) {
    return std::copysign(std::max(std::abs(scale), kZMinKSScale), old);
}

}  // namespace

// ---- Beginning and updating

bool CZKSManipulator::FindPointer(Pointer* pointer) const {
    IZUniverseMgr* framework = GetFramework();
    const CZMouseState* mouse = framework->GetMouseState();
    IZGraphPort3D* port = framework->GetActiveGraphPort();
    pointer->camera = framework->GetActiveCamera();
    if (!pointer->camera || !pointer->camera->GetKS() || !port || !mouse) return false;
    pointer->x = mouse->x;
    pointer->y = mouse->y;
    return pointer->camera->ScreenToWorld(float(mouse->x), float(mouse->y), port, &pointer->point);
}

bool CZKSManipulator::IsPointerNearStart(const Pointer& pointer, int pixels) const {
    return std::abs(pointer.x - m_startX) < pixels && std::abs(pointer.y - m_startY) < pixels;
}

void CZKSManipulator::BeginDrag() {
    m_dragging = false;
    Pointer pointer;
    if (m_targets.empty() || !FindPointer(&pointer)) return;
    m_startX = pointer.x;
    m_startY = pointer.y;

    for (const auto& target : m_targets) target->TakeStart();
    CollectCollisionStarts();

    m_dragging = true;
    if (m_channel == kZParamKSPosition)
        m_dragging = BeginTranslation(pointer);
    else if (m_channel == kZParamKSOrientation)
        BeginRotation(pointer);
    else if (m_channel == kZParamKSScale)
        m_dragging = BeginScaling(pointer);
}

int CZKSManipulator::Update() {
    Pointer pointer;
    if (!m_dragging || m_targets.empty() || !FindPointer(&pointer)) return kZDone;
    NoticeNewMeshes();
    if (m_channel == kZParamKSPosition)
        UpdateTranslation(pointer);
    else if (m_channel == kZParamKSOrientation)
        UpdateRotation(pointer);
    else if (m_channel == kZParamKSScale)
        UpdateScaling(pointer);
    return kZDone;
}

// A mesh that arrives during the drag can be in the way, or hold the object, from then on.
void CZKSManipulator::NoticeNewMeshes() {
    const CZObject* scene = m_targets[0]->GetObject();
    while (scene && scene->GetParent()) scene = scene->GetParent();
    if (!scene || !scene->IsCompositeObject()) return;
    const CZCompositeGeom* all = static_cast<const CZCompositeObject*>(scene)->GetCompositeGeom();
    const int count = all ? all->GetVertexCount() : 0;
    if (std::exchange(m_sceneVertices, count) == count) return;
    m_obstaclesDirty = true;
    if (m_aligner && GetFramework()->GetMacroObjects()) ZRefreshSnapBoxes(*GetFramework()->GetMacroObjects());
}

// The box of a single target has the size that its scale gives it, in its own frame; that of several is one
// in the world.
void CZKSManipulator::FindTargetsBox() {
    m_boxSize = m_boxCentre = {};
    CZBox3D all;
    for (const auto& target : m_targets) {
        CZObject* object = target->GetObject();
        const CZBox3D* box = object ? object->GetLocalBBoxRef() : nullptr;
        if (!box || box->IsEmpty()) continue;
        const CZFullKS& state = *target->GetMixer()->GetKS();
        if (m_targets.size() == 1) {
            const CZVector3 size = ZMultiplyEach(box->GetSize(), state.GetScale());
            m_boxSize = {std::abs(size.x), std::abs(size.y), std::abs(size.z)};
            state.TransformPoint(box->GetCenter(), &m_boxCentre);
            return;
        }
        ZExtendBoxByTransformedBox(box, state, &all);
    }
    if (all.IsEmpty()) return;
    m_boxSize = all.GetSize();
    m_boxCentre = all.GetCenter();
}

// ---- Collision

// Whether there is something that could be in the way.
bool CZKSManipulator::PrepareCollision() {
    if (!m_collisionOn || !m_collisionReady || m_collisionSet->GetMovingCount() == 0) return false;
    if (m_obstaclesDirty) {
        std::unordered_set<CZObject*> objects;
        for (const auto& target : m_targets)
            if (CZObject* object = target->GetObject()) objects.insert(object);
        CZObjectPtrFArray followers;
        CollectFollowers(objects, &followers);
        m_collisionSet->CollectObstacles(GetFramework(), &followers);
        CollectCollisionStarts();
        m_obstaclesDirty = false;
    }
    return true;
}

void CZKSManipulator::CollectCollisionStarts() {
    m_collisionPositions.clear();
    m_collisionOrientations.clear();
    for (const auto& target : m_targets) {
        if (!target->collidable) continue;
        m_collisionPositions.push_back(target->startPosition);
        m_collisionOrientations.push_back(target->startOrientation);
    }
}

void CZKSManipulator::ReturnToLastFree() {
    for (const auto& target : m_targets) {
        target->startPosition = target->lastPosition;
        target->startOrientation = target->lastOrientation;
    }
    CollectCollisionStarts();
    m_dragStartPoint = m_lastFreePoint;
}

// ---- Moving

bool CZKSManipulator::IsFloorMode() const {
    return m_translationMode == kZTranslateFrontBack || m_translationMode == kZTranslateBackFront;
}

bool CZKSManipulator::IsAxisMode() const {
    return m_translationMode != kZTranslateFree && m_translationMode != kZTranslateHorizontal &&
           m_translationMode != kZTranslateVertical && !IsFloorMode();
}

bool CZKSManipulator::BeginTranslation(const Pointer& pointer) {
    m_dragStarted = false;
    const float time = GetFramework()->GetClock()->GetTime();
    m_referencePoint = {};
    for (const auto& target : m_targets) {
        target->guideStart = time;
        m_referencePoint += target->startPosition * (1.0f / float(m_targets.size()));
    }
    if (!pointer.camera->ProjectOntoViewPlane(pointer.point, m_referencePoint, &m_dragStartPoint))
        return false;
    m_currentPoint = m_lastFreePoint = m_dragStartPoint;
    m_sampleTime = time;
    m_sampleDisplacement = m_velocity = {};

    if (IsFloorMode()) {
        m_floorAnchor = m_dragStartPoint;
        m_floor.SetFromPointNormal(m_floorAnchor, {0, 0, 1});
        m_leastTilt = std::max(GetFloorTilt(GetWayToEye(*pointer.camera, m_dragStartPoint)), 0.0f);
        m_floorHit = m_dragStartPoint;
        FindFloorHit(*pointer.camera, m_dragStartPoint, &m_floorHit);
    }
    return true;
}

void CZKSManipulator::UpdateTranslation(const Pointer& pointer) {
    const CZCamera& camera = *pointer.camera;
    if (m_alignOn && m_alignerReady && !IsPointerNearStart(pointer, kAlignAfterPixels)) m_dragStarted = true;
    CZVector3 displacement;
    if (!pointer.camera->ProjectOntoViewPlane(pointer.point, m_referencePoint, &m_currentPoint) ||
        !GetDisplacement(*m_targets[0], camera, &displacement))
        return MeasureVelocity(nullptr);

    // Along axes of their own, several objects go separate ways; nothing keeps them off obstacles then.
    const bool separately = IsAxisMode() && m_targets.size() > 1;
    const bool free = separately || m_step > 0 || KeepMoveFree(camera, &displacement);
    if (free) m_lastFreePoint = m_currentPoint;

    for (const auto& target : m_targets) {
        CZVector3 own = displacement;
        if (separately) GetDisplacement(*target, camera, &own);
        CZVector3 position = target->startPosition + own;
        if (m_step > 0) position.SnapToGrid(m_step);
        target->GetMixer()->AddPosition(position, GetWeight());
        if (free) target->lastPosition = position;
    }
    MeasureVelocity(&displacement);
}

// How far the mouse has dragged a target; false when that can't be told.
bool CZKSManipulator::GetDisplacement(const Target& target, const CZCamera& camera,
                                      CZVector3* displacement) const {
    const CZVector3 drag = m_currentPoint - m_dragStartPoint;
    const CZOrientation& view = camera.GetKS()->GetRotation();
    const CZOrientation& own = target.startOrientation;
    switch (m_translationMode) {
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
            *displacement = AlongAxis(drag, own.GetAxis(m_translationMode - kZTranslateX));
            return true;
        case kZTranslateGivenAxis:
            *displacement = AlongAxis(drag, own.Rotate(m_translationAxis));
            return true;
        default:
            *displacement = {};
            return true;
    }
}

// Moves the targets as far as obstacles let them. False when they are held up.
bool CZKSManipulator::KeepMoveFree(const CZCamera& camera, CZVector3* displacement) {
    if (!PrepareCollision()) return true;
    bool free = true;
    if (m_collisionSet->GetObstacleCount() > 0 && !displacement->IsZero()) {
        m_collisionSet->PlaceTranslated(m_collisionPositions, *displacement);
        free = !m_collisionSet->Collides();
    }
    if (!free) {
        // Go on from the last free place.
        const CZVector3 oldStart = m_targets[0]->startPosition;
        ReturnToLastFree();
        m_sampleDisplacement -= m_targets[0]->startPosition - oldStart;
        if (IsFloorMode()) FindFloorHit(camera, m_dragStartPoint, &m_floorHit);
        if (!GetDisplacement(*m_targets[0], camera, displacement)) *displacement = {};
        if (!displacement->IsZero()) m_collisionSet->RespondTranslation(m_collisionPositions, displacement);
    }
    m_collisionSet->PlaceTranslated(m_collisionPositions, *displacement);
    m_collisionSet->UpdateCollisionFlags(true);
    return free;
}

// With what speed the targets go on when they are let go.
void CZKSManipulator::MeasureVelocity(const CZVector3* displacement) {
    if (!displacement) {
        m_velocity = {};
        return;
    }
    const float time = GetFramework()->GetClock()->GetTime();
    const float elapsed = time - m_sampleTime;
    if (elapsed < 0) {
        m_velocity = m_sampleDisplacement = {};
        m_sampleTime = time;
    } else if (elapsed > kSampleSeconds) {
        m_velocity = (*displacement - m_sampleDisplacement) * (1 / elapsed);
        m_sampleDisplacement = *displacement;
        m_sampleTime = time;
    }
}

// ---- Moving to the front and back
//
// The targets stay on a floor (or under a ceiling). Seen from low above it, a short way on the screen would
// be a very long one there: the mouse then runs over a plane that is tilted towards the eye, and what it hits
// is brought down to the floor.

// From a point to the eye, without what goes sideways on the screen.
CZVector3 CZKSManipulator::GetWayToEye(const CZCamera& camera, const CZVector3& point) const {
    const CZOrientation& view = camera.GetKS()->GetRotation();
    const CZVector3 way = camera.IsOrthographic() ? view.GetZAxis() : camera.GetKS()->GetPosition() - point;
    return way - AlongAxis(way, view.GetXAxis());
}

float CZKSManipulator::GetFloorTilt(const CZVector3& wayToEye) const {
    const CZVector3 up{0, 0, m_translationMode == kZTranslateBackFront ? -1.0f : 1.0f};
    return ZVectorAngle(up, wayToEye) - kSteepestView;
}

bool CZKSManipulator::FindFloorHit(const CZCamera& camera, const CZVector3& point, CZVector3* hit) const {
    const CZVector3 up{0, 0, m_translationMode == kZTranslateBackFront ? -1.0f : 1.0f};
    const CZVector3 wayToEye = GetWayToEye(camera, point);
    CZVector3 axis;
    axis.SetCross(up, wayToEye);
    CZOrientation tilt;
    tilt.SetAxisAngle(axis, std::max(m_leastTilt, GetFloorTilt(wayToEye)));

    CZPlane tilted;
    tilted.SetFromPointNormal(m_floorAnchor, tilt.Rotate(up));
    const CZVector3& eye = camera.GetKS()->GetPosition();
    CZVector3 onTilted;
    const bool hits = camera.IsOrthographic()
                          ? tilted.IntersectLine(point, camera.GetKS()->GetRotation().GetZAxis(), &onTilted)
                          : tilted.IntersectRayTowards(eye, point - eye, &onTilted);
    if (!hits) return false;
    *hit = m_floor.ProjectPoint(onTilted);
    return true;
}

bool CZKSManipulator::GetFloorDisplacement(const CZCamera& camera, CZVector3* displacement) const {
    CZVector3 hit;
    if (!FindFloorHit(camera, m_currentPoint, &hit)) return false;
    CZVector3 move = hit - m_floorHit;

    // Upwards on the screen is away from the viewer on a floor, and towards him under a ceiling.
    const CZOrientation& view = camera.GetKS()->GetRotation();
    const CZVector3 towardsViewer = m_floor.ProjectDirection(view.GetZAxis());
    const float approach = towardsViewer.Dot(move);
    const bool up = (m_currentPoint - m_dragStartPoint).Dot(view.GetYAxis()) > 0;
    const bool away = m_translationMode == kZTranslateFrontBack ? approach < 0 : approach > 0;
    if (up != away) move -= towardsViewer * (2 * approach);
    *displacement = m_floor.ProjectDirection(move);
    return true;
}

// ---- Turning

// Whether the targets change their places too.
bool CZKSManipulator::IsOrbiting() const {
    const bool single = m_targets.size() == 1;
    switch (m_pivotMode) {
        case kZPivotBoxCentre:
        case kZPivotWorldPoint:
            return true;
        case kZPivotLocalPoint:
            return single;
        case kZPivotAutomatic:
            return !single || !m_pivotPoint.IsZero();
        default:
            return false;
    }
}

CZVector3 CZKSManipulator::GetRotationCentre() const {
    if (m_pivotMode == kZPivotWorldPoint) return m_pivotPoint;
    if (m_pivotMode != kZPivotLocalPoint && (m_pivotMode != kZPivotAutomatic || m_targets.size() > 1))
        return m_boxCentre;
    CZVector3 centre;
    m_targets[0]->GetMixer()->GetKS()->TransformPoint(m_pivotPoint, &centre);
    return centre;
}

void CZKSManipulator::BeginRotation(const Pointer& pointer) {
    FindTargetsBox();
    const CZVector3 centre = GetRotationCentre();
    const bool single = m_targets.size() == 1;
    const float halfDiagonal = m_boxSize.Length() / 2;
    const float radius = single ? (m_boxCentre - centre).Length() + halfDiagonal : halfDiagonal;

    m_trackball.Init(single ? m_targets[0]->startOrientation : CZOrientation(), centre,
                     m_step * kRadiansPerDegree, m_angleDivisor);
    const CZFullKS& view = *pointer.camera->GetKS();
    m_trackball.SetViewer(!pointer.camera->IsOrthographic(), view.GetPosition(), view.GetRotation());
    m_trackball.SetRadius(std::max(radius, kLeastRadius));
    m_trackball.SetMode(m_rotationMode, &m_rotationAxis);
    m_dragStartPoint = m_lastFreePoint = m_currentPoint = pointer.point;
    m_trackball.BeginDrag(m_dragStartPoint);
}

void CZKSManipulator::UpdateRotation(const Pointer& pointer) {
    if (m_trackball.IsAxisPending() && IsPointerNearStart(pointer, kTurnAfterPixels)) return;
    m_currentPoint = pointer.point;
    m_trackball.Drag(m_currentPoint);
    CZOrientation rotation;
    m_trackball.GetRotation(&rotation);
    const bool free = KeepTurnFree(&rotation);
    if (free) m_lastFreePoint = m_currentPoint;

    const CZVector3 centre = m_trackball.GetCentre();
    for (const auto& target : m_targets) {
        CZOrientation orientation;
        orientation.SetProduct(rotation, target->startOrientation);
        target->GetMixer()->AddOrientation(orientation, GetWeight());
        if (free) target->lastOrientation = orientation;
        if (!IsOrbiting()) continue;
        const CZVector3 position = rotation.RotateAbout(target->startPosition, centre);
        target->GetMixer()->AddPosition(position, GetWeight());
        if (free) target->lastPosition = position;
    }
}

// Turns the targets as far as obstacles let them. False when they are held up.
bool CZKSManipulator::KeepTurnFree(CZOrientation* rotation) {
    if (!PrepareCollision()) return true;
    const CZOrbit orbit{IsOrbiting(), m_trackball.GetCentre()};
    bool free = true;
    if (m_collisionSet->GetObstacleCount() > 0 && !rotation->IsIdentity()) {
        m_collisionSet->PlaceRotated({m_collisionPositions, m_collisionOrientations}, orbit, *rotation);
        free = !m_collisionSet->Collides();
        if (!free) {
            // Go on from the last free place.
            ReturnToLastFree();
            m_trackball.BeginDrag(m_dragStartPoint);
            m_trackball.Drag(m_currentPoint);
            m_trackball.GetRotation(rotation);
        }

        // Something may stand on the way to a free place.
        if (!rotation->IsIdentity()) {
            const CZOrientation wanted = *rotation;
            m_collisionSet->ApproachRotation({m_collisionPositions, m_collisionOrientations}, orbit,
                                             m_step * kRadiansPerDegree, rotation);
            free = free && rotation->IsNear(wanted, 1e-4f);
        }
    }
    m_collisionSet->PlaceRotated({m_collisionPositions, m_collisionOrientations}, orbit, *rotation);
    m_collisionSet->UpdateCollisionFlags(true);
    return free;
}

// ---- Scaling

bool CZKSManipulator::BeginScaling(const Pointer& pointer) {
    FindTargetsBox();
    m_scaleDirection = {};
    return pointer.camera->ProjectOntoViewPlane(pointer.point, m_boxCentre, &m_dragStartPoint);
}

// The only axis that is scaled; -1 when all are.
int CZKSManipulator::GetScaleAxis() const {
    return m_scaleMode >= kZScaleX && m_scaleMode <= kZScaleZ ? m_scaleMode - kZScaleX : -1;
}

void CZKSManipulator::UpdateScaling(const Pointer& pointer) {
    if (!pointer.camera->ProjectOntoViewPlane(pointer.point, m_boxCentre, &m_currentPoint)) return;
    const bool single = m_targets.size() == 1;
    const CZOrientation frame = single ? m_targets[0]->startOrientation : CZOrientation();
    const CZVector3 centre = single ? m_targets[0]->startPosition : m_boxCentre;
    CZVector3 factors = GetScaleFactors(frame, centre);
    if (m_step > 0) factors.SnapToGrid(m_step);

    for (const auto& target : m_targets) {
        // Each axis of the frame counts for an object's axis by how far they run together.
        CZVector3 growth;
        for (int axis = 0; axis < 3; axis++) {
            const CZVector3 own = target->startOrientation.InverseRotate(frame.GetAxis(axis));
            growth += CZVector3(std::abs(own.x), std::abs(own.y), std::abs(own.z)) * factors[axis];
        }
        CZVector3 scale;
        for (int i = 0; i < 3; i++)
            scale[i] =
                LimitScale(target->startScale[i] * std::max(growth[i] + 1, 0.0f), target->startScale[i]);
        if (m_keepVolume && single && GetScaleAxis() >= 0) KeepVolume(target->startScale, &scale);

        CZVector3 position = target->startPosition;
        if (!single) {
            const CZVector3 stretch(std::max(factors.x + 1, 0.0f), std::max(factors.y + 1, 0.0f),
                                    std::max(factors.z + 1, 0.0f));
            position = centre + ZMultiplyEach(stretch, position - centre);
        }
        target->GetMixer()->AddScale(scale, GetWeight());
        target->GetMixer()->AddPosition(position, GetWeight());
    }
}

// By which part of its size the box grows along each axis of the frame.
CZVector3 CZKSManipulator::GetScaleFactors(const CZOrientation& frame, const CZVector3& centre) {
    const CZVector3 drag = m_currentPoint - m_dragStartPoint;
    CZVector3 factors;

    // Along one axis the first direction of the drag tells which way is outwards.
    const int only = GetScaleAxis();
    if (only >= 0) {
        if (m_scaleDirection.IsZero()) {
            m_scaleDirection.SetNormalized(drag);
            if ((m_currentPoint - centre).LengthSquared() < (m_dragStartPoint - centre).LengthSquared())
                m_scaleDirection = -m_scaleDirection;
        }
        if (m_boxSize[only] > kLeastBoxSize) factors[only] = m_scaleDirection.Dot(drag) / m_boxSize[only];
        return factors;
    }

    if (m_scaleMode != kZScaleFree && m_scaleMode != kZScaleUniform) return factors;
    for (int i = 0; i < 3; i++) {
        if (!(m_boxSize[i] > kLeastBoxSize)) continue;
        const CZVector3 axis = frame.GetAxis(i);
        factors[i] = axis.Dot(drag) / m_boxSize[i];
        if (axis.Dot(m_dragStartPoint - centre) < 0) factors[i] = -factors[i];
    }
    if (m_scaleMode == kZScaleUniform) {
        const float mean = (factors.x + factors.y + factors.z) / 3;
        factors = {mean, mean, mean};
    }
    return factors;
}

// What one axis gains the two others lose.
void CZKSManipulator::KeepVolume(const CZVector3& startScale, CZVector3* scale) const {
    const int axis = GetScaleAxis(), first = (axis + 1) % 3, second = (axis + 2) % 3;
    const float shrink = std::sqrt(std::abs(startScale[axis] / (*scale)[axis]));
    const float volume = std::abs(startScale.x * startScale.y * startScale.z);
    bool limited = false;
    for (const int other : {first, second}) {
        const float wanted = startScale[other] * shrink;
        (*scale)[other] = LimitScale(wanted, startScale[other]);
        limited = limited || std::abs(wanted) < kZMinKSScale;
    }
    if (limited)
        (*scale)[axis] = LimitScale(volume / std::abs((*scale)[first] * (*scale)[second]), startScale[axis]);
}
