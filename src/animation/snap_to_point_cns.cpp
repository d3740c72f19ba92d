/*
 * Moves an object by blending its pose towards the nearest of several points on other objects.
 * Update picks a point, measures the way that is left from the object's current pose, and hands a
 * partial step to the pose mixer. The chosen index, the elapsed time and the progress are shared
 * by ChooseNearest, ResetBlend and AdvanceBlend, and a change of point restarts the blend. When
 * loading, ReadData must run before ReadRefs, since the first creates the points and the second
 * fills in their objects.
 */
#include "animation/snap_to_point_cns.h"

#include <algorithm>

#include "core/polygon_math.h"
#include "entity/clock.h"
#include "entity/entity_refs.h"
#include "render_gl/graph_port.h"
#include "scene/draw_helpers.h"
#include "scene/full_ks.h"
#include "scene/pose_mixer.h"

namespace {

// The three ids are consecutive, and the distance from the first is the index into
// Point::selected: 40207004 - 40207002 = 2, the orientation. An id inserted between them would mix
// up the flags.
bool IsElementParam(int id) {
    return id >= kZParamSnapCnsTargets && id <= kZParamSnapCnsTargetOrientations;
}

}  // namespace

CZVector3 CZSnapToPointCns::Point::GetWorldPosition() const {
    CZVector3 position;
    target->TransformPoint(place.position, &position);
    return position;
}

CZOrientation CZSnapToPointCns::Point::GetWorldOrientation() const {
    return target->GetRotation() * place.orientation;
}

// ---- The points to snap to

void CZSnapToPointCns::Attach(CZFullKS* state, CZPoseMixer* mixer) {
    MarkLoaded();
    m_state = state;
    m_mixer = mixer;
    Link();
}

void CZSnapToPointCns::Reset() {
    // Unlink while m_points still holds the objects that GetInput reports.
    Unlink();
    m_points.clear();
    m_point = {0, 0, 0};
    m_blendTime = 0;
    m_current = -1;
    m_elapsed = m_lastTime = 0;
    m_progress = 1;
    CZTargetCns::Reset();
}

void CZSnapToPointCns::AddTarget(CZFullKS* target, const CZVector3& position, const CZQuat& turn) {
    Point& point = m_points.emplace_back();
    point.target = target;
    point.place.position = position;
    ZSetOrientationFromQuat(&point.place.orientation, turn);
    ListenTo(target);
    TellSlotsChanged();
}

void CZSnapToPointCns::RemoveTarget(int index) {
    if (!FindPoint(index)) return;
    m_points.erase(m_points.begin() + index);
    // Keep m_current on the same point: if 2 is current and 0 is removed, it becomes 1. If the
    // current point itself goes, -1 makes the next Update choose again, even while m_keepCurrent
    // is set.
    if (m_current == index)
        m_current = -1;
    else if (m_current > index)
        --m_current;

    NotifyParamElementRemoved(kZParamSnapCnsTargetPoints, index);
    NotifyParamElementRemoved(kZParamSnapCnsTargetOrientations, index);
    // The points behind the removed one now have lower slot numbers, so the links are made again.
    Relink();
}

void CZSnapToPointCns::RemoveAllTargets() {
    while (GetTargetCount() > 0) RemoveTarget(GetTargetCount() - 1);
}

// A deleted object only takes its own points with it.
void CZSnapToPointCns::UnlinkInput(CZEntity* entity, int paramId) {
    // Going backwards, a removal doesn't shift the indices still to be visited. One object may own
    // several points.
    for (int i = GetTargetCount() - 1; i >= 0 && paramId == kZWholeEntity; --i)
        if (m_points[size_t(i)].target == entity) RemoveTarget(i);
}

int CZSnapToPointCns::FindTarget(const CZFullKS* target) const {
    const auto found = std::find_if(m_points.begin(), m_points.end(),
                                    [target](const Point& point) { return point.target == target; });
    return found == m_points.end() ? -1 : int(found - m_points.begin());
}

// Returns null for an index out of range, including the -1 that m_current holds when nothing is
// chosen.
CZSnapToPointCns::Point* CZSnapToPointCns::FindPoint(int index) {
    return index >= 0 && index < GetTargetCount() ? &m_points[size_t(index)] : nullptr;
}

// ---- The processor

CZSlot CZSnapToPointCns::GetInput(int slot) const {
    // Slot 0 is the constraint itself, slot 1 the object, and the points follow: with three
    // points, they are slots 2 to 4. The slot must be below GetInputCount, as the index isn't
    // checked here.
    if (slot == 0) return {const_cast<CZSnapToPointCns*>(this), kZWholeEntity};
    return {slot == 1 ? m_state : m_points[size_t(slot - 2)].target, kZWholeEntity};
}

CZSlot CZSnapToPointCns::GetOutput(int slot) const {
    return {m_mixer, kZMixPosOri};
}

int CZSnapToPointCns::GetSlotPriority(int slot) const {
    // Update both reads this object's pose and contributes to it, so it is read at one priority
    // below the constraint's own.
    return slot == 1 ? GetPriority() - 1 : CZTargetCns::GetSlotPriority(slot);
}

float CZSnapToPointCns::GetTime() const {
    // Without a clock the time stays 0, so a blend with a duration doesn't advance.
    CZClock* clock = GetFramework() ? GetFramework()->GetClock() : nullptr;
    return clock ? clock->GetTime() : 0;
}

void CZSnapToPointCns::ResetBlend(float time) {
    m_lastTime = time;
    m_elapsed = 0;
    m_progress = 0;
}

void CZSnapToPointCns::OnActivated() {
    m_current = -1;
    ResetBlend(GetTime());
}

void CZSnapToPointCns::ResetState() {
    // Clearing m_keepCurrent as well makes each Update look for the nearest point again, until
    // RequestRefresh sets it.
    OnActivated();
    m_keepCurrent = false;
}

// In a tie, the first point wins.
void CZSnapToPointCns::ChooseNearest(const CZVector3& position, float time) {
    int nearest = -1;
    double shortest = 0;
    for (int i = 0; i < GetTargetCount(); ++i) {
        const double distance = CZVector3::DistanceSquared(m_points[size_t(i)].GetWorldPosition(), position);
        // The first point is taken whatever its distance, so a list that isn't empty gives a valid
        // index. With squared distances 9, 4 and 4, the result is 1.
        if (nearest >= 0 && !(distance < shortest)) continue;
        nearest = i;
        shortest = distance;
    }
    // While the choice is being repeated, the same point must not restart the blend, or the
    // elapsed time would be set back to 0 at each step.
    if (nearest == m_current) return;
    m_current = nearest;
    ResetBlend(time);
}

// Returns the fraction of the remaining way for this step.
float CZSnapToPointCns::AdvanceBlend() {
    if (!(m_blendTime > 0)) {
        m_progress = 1;
        return 1;
    }
    // The progress never runs backwards. The step is relative to what is left: from 0.2 to 0.6 it
    // is 0.4 / 0.8 = 0.5, and half of the remaining 0.8 leaves 0.4, which is 1 - 0.6. Once the
    // progress is 1, the step stays 1 and the object follows its point fully.
    const float progress = std::max(ZEaseInOut(m_elapsed / m_blendTime), m_progress);
    const float step = m_progress < 1 ? std::min((progress - m_progress) / (1 - m_progress), 1.0f) : 1;
    m_progress = progress;
    return step;
}

int CZSnapToPointCns::Update() {
    if (!m_state || !m_mixer || m_points.empty()) return kZNothingToDo;
    const float time = GetTime();
    CZVector3 position;
    m_state->TransformPoint(m_point, &position);
    // The list isn't empty here, so m_current is a valid index afterwards. A new choice also sets
    // m_lastTime to this time, so its blend starts with no time elapsed.
    if (!m_keepCurrent || m_current < 0) ChooseNearest(position, time);
    const Point& point = m_points[size_t(m_current)];
    const CZVector3 way = point.GetWorldPosition() - position;
    const CZOrientation wanted = point.GetWorldOrientation();
    // A clock that is set back adds nothing, but the next step counts from there: the times 2, 1.5
    // and 1.6 add 0 and then 0.1 seconds.
    if (m_lastTime < time) m_elapsed += time - m_lastTime;
    m_lastTime = time;

    // An object that has arrived leaves its pose to others.
    constexpr float kTolerance = 0.00001f;
    // The tolerance applies to the squared length, so it amounts to a distance of about 0.003.
    if (way.LengthSquared() <= kTolerance &&
        ZQuatNearlyEquals(m_state->GetQuaternion(), wanted.GetQuat(), kTolerance))
        return kZDone;
    const float step = AdvanceBlend();
    if (!(step > 0)) return kZDone;

    // Move it by that fraction, and turn it about its point.
    CZOrientation turned, turn;
    turned.SetSlerp(m_state->GetQuaternion(), wanted.GetQuat(), step);
    // The turn is the difference between the new and the current rotation. The object's position
    // is moved first and then turned about the moved point, so that this point stays on the
    // straight way to its goal while the object rotates around it.
    turn.SetRelative(turned, m_state->GetRotation());
    const CZVector3 move = way * step;
    m_mixer->AddPosition(turn.RotateAbout(m_state->GetPosition() + move, position + move), GetWeight());
    m_mixer->AddOrientation(turned, GetWeight());
    return kZDone;
}

bool CZSnapToPointCns::RecaptureOffsets(int flags, int paramId) {
    if (!m_state || !FindPoint(m_current)) return false;
    // Make the object's own point coincide with the current target point, which leaves no way to
    // go in the present pose. The orientation of the target point is not changed.
    m_state->InverseTransformPoint(m_points[size_t(m_current)].GetWorldPosition(), &m_point);
    return true;
}

// ---- Parameters

const CZParamRow* CZSnapToPointCns::FindParam(int id) {
    using T = CZSnapToPointCns;
    // The last three rows only declare a type and a unit. Their values differ by element, so they
    // go through the methods ending in At.
    static constexpr CZParamRow kRows[] = {
        ZParam<&T::GetPointParam, &T::SetPointParam>(kZParamSnapCnsPoint).Unit(kZParamUnitLength),
        ZParam<&T::m_blendTime, &T::SetBlendTime>(kZParamSnapCnsBlendTime),
        ZParamWithoutValue(kZParamSnapCnsTargets, kZParamTypeNone),
        ZParamWithoutValue(kZParamSnapCnsTargetPoints, kZParamTypeVct3).Unit(kZParamUnitLength),
        ZParamWithoutValue(kZParamSnapCnsTargetOrientations, kZParamTypeOri).Unit(kZParamUnitAngle),
    };
    return ZFindParam<kRows>(id);
}

CZVector3 CZSnapToPointCns::GetPointParam(int qualifier) const {
    CZVector3 point = m_point;
    if (qualifier == kZWorldCoordinates && m_state) m_state->TransformPointInPlace(&point);
    return point;
}

void CZSnapToPointCns::SetPointParam(int qualifier, const CZVector3& point) {
    m_point = point;
    // Without an object there is no frame to convert from, and the point is stored as given.
    if (qualifier == kZWorldCoordinates && m_state) m_state->InverseTransformPointInPlace(&m_point);
}

void CZSnapToPointCns::SetBlendTime(float seconds) {
    const bool wasTimeDependent = IsTimeDependent();
    // Negative values and NaN become 0, which means an immediate snap.
    m_blendTime = std::max(0.0f, seconds);
    // Only crossing zero changes the time dependence: going from 0.5 to 0.2 tells the framework
    // nothing, going from 0.5 to 0 does.
    if (IsTimeDependent() != wasTimeDependent && GetFramework())
        GetFramework()->OnProcessorActiveChanged(this, IsTimeDependent());
}

// ---- Parameters of the points to snap to: one element for each

int CZSnapToPointCns::GetParamElementCount(int id) const {
    if (id == kZParamSnapCnsTargetPoints || id == kZParamSnapCnsTargetOrientations) return GetTargetCount();
    return CZTargetCns::GetParamElementCount(id);
}

void CZSnapToPointCns::GetParamVct3At(int id, int element, int qualifier, CZVector3* value) {
    // The base class is named explicitly because GetParamVct3 of this class comes back here; a
    // virtual call would recurse without end. The other At methods do the same. An element out of
    // range leaves the value as it was.
    if (id != kZParamSnapCnsTargetPoints)
        CZTabledParams::GetParamVct3(id, qualifier, value);
    else if (const Point* point = FindPoint(element))
        *value = qualifier == kZWorldCoordinates ? point->GetWorldPosition() : point->place.position;
}

void CZSnapToPointCns::SetParamVct3At(int id, int element, int qualifier, const CZVector3& value) {
    if (id != kZParamSnapCnsTargetPoints) return CZTabledParams::SetParamVct3(id, qualifier, value);
    Point* point = FindPoint(element);
    if (!point) return;
    point->place.position = value;
    if (qualifier == kZWorldCoordinates) point->target->InverseTransformPointInPlace(&point->place.position);
}

void CZSnapToPointCns::GetParamOriAt(int id, int element, int qualifier, CZOrientation* value) {
    if (id != kZParamSnapCnsTargetOrientations)
        CZTargetCns::GetParamOri(id, qualifier, value);
    else if (const Point* point = FindPoint(element))
        *value = qualifier == kZWorldCoordinates ? point->GetWorldOrientation() : point->place.orientation;
}

void CZSnapToPointCns::SetParamOriAt(int id, int element, int qualifier, const CZOrientation& value) {
    if (id != kZParamSnapCnsTargetOrientations) return CZTargetCns::SetParamOri(id, qualifier, value);
    Point* point = FindPoint(element);
    if (!point) return;
    point->place.orientation = value;
    // The world orientation is the target's rotation times the local one, so the inverse goes on
    // the left. With a target turned by 90 degrees and a wanted 120 about the same axis, 30 are
    // stored.
    if (qualifier == kZWorldCoordinates)
        point->place.orientation.PreMultiplyBy(point->target->GetRotation().GetInverse());
}

void CZSnapToPointCns::GetParamQuatAt(int id, int element, int qualifier, CZQuat* value) {
    if (id != kZParamSnapCnsTargetOrientations) return CZTargetCns::GetParamQuat(id, qualifier, value);
    CZOrientation orientation;
    GetParamOriAt(id, element, qualifier, &orientation);
    *value = orientation.GetQuat();
}

void CZSnapToPointCns::SetParamQuatAt(int id, int element, int qualifier, const CZQuat& value) {
    if (id != kZParamSnapCnsTargetOrientations) return CZTargetCns::SetParamQuat(id, qualifier, value);
    SetParamOriAt(id, element, qualifier, CZOrientation::FromQuat(value));
}

void CZSnapToPointCns::GetParamPivotAt(int id, int element, int qualifier, CZVector3* pivot) {
    // An orientation turns about the position of the same element, so its pivot is that position.
    // Other ids leave the pivot as it was.
    if (id == kZParamSnapCnsTargetOrientations)
        GetParamVct3At(kZParamSnapCnsTargetPoints, element, qualifier, pivot);
}

void CZSnapToPointCns::SetParamPivotAt(int id, int element, int qualifier, const CZVector3& pivot) {
    if (id == kZParamSnapCnsTargetOrientations)
        SetParamVct3At(kZParamSnapCnsTargetPoints, element, qualifier, pivot);
}

// Without an element, use the first one.

void CZSnapToPointCns::GetParamVct3(int id, int qualifier, CZVector3* value) {
    GetParamVct3At(id, 0, qualifier, value);
}
void CZSnapToPointCns::SetParamVct3(int id, int qualifier, const CZVector3& value) {
    SetParamVct3At(id, 0, qualifier, value);
}
void CZSnapToPointCns::GetParamOri(int id, int qualifier, CZOrientation* value) {
    GetParamOriAt(id, 0, qualifier, value);
}
void CZSnapToPointCns::SetParamOri(int id, int qualifier, const CZOrientation& value) {
    SetParamOriAt(id, 0, qualifier, value);
}
void CZSnapToPointCns::GetParamQuat(int id, int qualifier, CZQuat* value) {
    GetParamQuatAt(id, 0, qualifier, value);
}
void CZSnapToPointCns::SetParamQuat(int id, int qualifier, const CZQuat& value) {
    SetParamQuatAt(id, 0, qualifier, value);
}
void CZSnapToPointCns::GetParamPivot(int id, int qualifier, CZVector3* pivot) {
    GetParamPivotAt(id, 0, qualifier, pivot);
}
void CZSnapToPointCns::SetParamPivot(int id, int qualifier, const CZVector3& pivot) {
    SetParamPivotAt(id, 0, qualifier, pivot);
}

// Each element can be selected separately.

void CZSnapToPointCns::SelectParam(int id, int element) {
    if (!IsElementParam(id))
        CZTargetCns::SelectParam(id, element);
    else if (Point* point = FindPoint(element))
        point->selected[id - kZParamSnapCnsTargets] = true;
}

void CZSnapToPointCns::UnselectParam(int id, int element) {
    if (!IsElementParam(id))
        CZTargetCns::UnselectParam(id, element);
    else if (Point* point = FindPoint(element))
        point->selected[id - kZParamSnapCnsTargets] = false;
}

bool CZSnapToPointCns::IsParamSelected(int id, int element) const {
    if (!IsElementParam(id)) return CZTargetCns::IsParamSelected(id, element);
    return element >= 0 && element < GetTargetCount() &&
           m_points[size_t(element)].selected[id - kZParamSnapCnsTargets];
}

bool CZSnapToPointCns::HasSelectedParams() const {
    return CZTargetCns::HasSelectedParams() ||
           std::any_of(m_points.begin(), m_points.end(), [](const Point& point) {
               return point.selected[0] || point.selected[1] || point.selected[2];
           });
}

// ---- The record in a stream

int CZSnapToPointCns::WriteData(CZOStream& stream) {
    const int status = CZTargetCns::WriteData(stream);
    if (ZFailed(status)) return status;
    stream.WriteFloat(m_blendTime);
    m_point.Write(stream);
    stream.WriteInt(GetTargetCount());
    // Only the places go here. WriteRefs writes the objects in the same order, which ties each one
    // to its place when reading.
    for (const Point& point : m_points) point.place.Write(stream);
    return stream.GetStatus();
}

int CZSnapToPointCns::ReadData(CZIStream& stream) {
    constexpr int kSmallestPlace = 13;  // a position, and an orientation without a turn
    int count = 0;
    int status = CZTargetCns::ReadData(stream);
    if (!ZFailed(status)) status = stream.ReadFloat(&m_blendTime);
    if (!ZFailed(status)) status = m_point.Read(stream);
    if (!ZFailed(status)) status = stream.ReadCount(kSmallestPlace, &count);
    // Old points go even if reading has failed. The new ones have no object until ReadRefs, and
    // must not be evaluated before that.
    m_points.clear();
    for (int i = 0; i < count && !ZFailed(status); ++i) {
        Point point;
        status = point.place.Read(stream);
        if (!ZFailed(status)) m_points.push_back(point);
    }
    return status;
}

int CZSnapToPointCns::WriteRefs(CZOStream& stream) {
    int status = CZConstraint::WriteRefs(stream);
    if (!ZFailed(status)) status = ZWriteRef(*this, stream, m_state);
    if (!ZFailed(status)) status = ZWriteRef(*this, stream, m_mixer);
    for (const Point& point : m_points)
        if (!ZFailed(status)) status = ZWriteRef(*this, stream, point.target);
    return status;
}

int CZSnapToPointCns::ReadRefs(CZIStream& stream) {
    CZFullKS* state = nullptr;
    CZPoseMixer* mixer = nullptr;
    int status = CZConstraint::ReadRefs(stream);
    if (!ZFailed(status)) status = ZReadRef(*this, stream, kZClassFullKS, &state);
    if (!ZFailed(status)) status = ZReadRef(*this, stream, kZClassPoseMixer, &mixer);
    // Read a reference for each stored point before dropping any, or the later objects would be
    // matched with the wrong places.
    for (Point& point : m_points)
        if (!ZFailed(status)) status = ZReadRef(*this, stream, kZClassFullKS, &point.target);

    // Drop points whose object is missing.
    std::erase_if(m_points, [](const Point& point) { return !point.target; });
    // After a failure no points are kept, and m_state and m_mixer are left as they were.
    if (ZFailed(status)) {
        m_points.clear();
        return status;
    }
    m_state = state;
    m_mixer = mixer;
    Link();
    return status;
}

// ---- The gizmo

void CZSnapToPointCns::DrawGizmo(const CZCameraOptions& options, IZGraphPort3D* port) {
    if (!m_state) return;
    const float size = ZGetGizmoSizeBetween(m_state, nullptr, 0.3f);
    const auto drawAt = [port](const CZVector3& position, const CZOrientation& orientation,
                               const auto& draw) {
        port->PushMatrix();
        port->MultMatrix(CZPosOri{position, orientation}.GetMatrix());
        draw();
        port->PopMatrix();
    };

    // The object's own point.
    CZVector3 position;
    m_state->TransformPoint(m_point, &position);
    SetGizmoColor(port, {kZParamSnapCnsPoint});
    ZDrawLine(port, m_state->GetPosition(), position);
    if (IsParamSelected(kZParamSnapCnsPoint))
        drawAt(position, m_state->GetRotation(), [&] { ZDrawWireCube(port, 0.2f * size); });

    // The points to snap to.
    for (const Point& point : m_points) {
        const CZVector3 place = point.GetWorldPosition();
        // The colour and the cube show whether the position is selected; the flag for the
        // orientation goes to the tripod instead.
        SetGizmoColor(port, point.selected[1]);
        ZDrawLine(port, point.target->GetPosition(), place);
        drawAt(place, point.GetWorldOrientation(), [&] {
            if (point.selected[1]) ZDrawWireCube(port, 0.2f * size);
            ZDrawAxisTripod(port, 0.8f * size, 0, point.selected[2]);
        });
    }
}
