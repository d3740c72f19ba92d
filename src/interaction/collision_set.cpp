#include "interaction/collision_set.h"

#include <algorithm>
#include <cmath>
#include <unordered_set>

#include "core/box.h"
#include "core/flex_array.h"
#include "core/scalar.h"
#include "entity/entity_addr.h"
#include "entity/universe_mgr.h"
#include "scene/composite_object.h"
#include "scene/full_ks.h"
#include "scene/macro_object_info.h"

namespace {

constexpr float kMinTolerance = 1e-6f;
constexpr double kRoundingReserve = 1.0001;    // for distances in single precision
constexpr double kStepsPerTolerance = 100;     // tolerances in a step by which a move is shortened
constexpr float kSameAngle = 0.0017453292f;    // 0.1 degree
constexpr double kMinAngleStep = 1.7453e-5;    // 0.001 degree
constexpr double kFreeAngleStep = 0.06981317;  // 4 degrees, when no step is set

bool IsTopmostMacroObject(const CZObject* object) {
    if (!object->IsMacroObject()) return false;
    for (const CZObject* parent = object->GetParent(); parent; parent = parent->GetParent())
        if (parent->IsMacroObject()) return false;
    return true;
}

void AddWithAncestors(const CZObject* object, std::unordered_set<const CZObject*>* objects) {
    if (!objects->insert(object).second) return;
    for (int i = 0; i < object->GetParentCount(); i++) AddWithAncestors(object->GetParentAt(i), objects);
}

CZVector3 Along(const CZVector3& way, double length, double part) {
    const double factor = length > 0 ? part / length : 0;
    return {float(way.x * factor), float(way.y * factor), float(way.z * factor)};
}

double GetLength(const CZVector3& v) {
    return CZVector3::Distance(v, {});
}

}  // namespace

struct CZCollisionSet::Member {
    explicit Member(CZObject* newObject) : object(newObject), tree(newObject) {}
    CZObject* GetObject() const { return static_cast<CZObject*>(object.GetEntity()); }
    const CZFullKS* GetKS() const { return GetObject() ? GetObject()->GetKS() : nullptr; }

    CZEntityAddr object;
    CZOBBNode tree;
};

// Sorts the members along the axis on which they are spread most. Leaves out members whose position isn't
// finite, as they can't collide.
void CZCollisionSet::Row::Set(const std::vector<std::unique_ptr<Member>>& members) {
    m_entries.clear();
    m_largestRadius = 0;
    CZBox3D centres;
    for (size_t i = 0; i < members.size(); i++) {
        const CZVector3& centre = members[i]->tree.GetCentre();
        if (!std::isfinite(centre.LengthSquared())) continue;
        m_entries.push_back({centre, members[i]->tree.GetRadius(), i});
        m_largestRadius = std::max(m_largestRadius, m_entries.back().radius);
        centres.Extend(centre);
    }
    m_axis = centres.GetSize().GetDominantAxis();
    std::sort(m_entries.begin(), m_entries.end(),
              [this](const Entry& a, const Entry& b) { return a.centre[m_axis] < b.centre[m_axis]; });
}

template <class F>
bool CZCollisionSet::Row::FindNear(const CZVector3& centre, float reach, const F& function) const {
    const double middle = centre[m_axis], farthest = double(reach) + m_largestRadius;
    auto entry = std::lower_bound(m_entries.begin(), m_entries.end(), middle - farthest,
                                  [this](const Entry& e, double place) { return e.centre[m_axis] < place; });
    for (; entry != m_entries.end() && entry->centre[m_axis] <= middle + farthest; ++entry) {
        const float apart = reach + entry->radius;
        if ((entry->centre - centre).LengthSquared() <= apart * apart && function(entry->member)) return true;
    }
    return false;
}

CZCollisionSet::CZCollisionSet() = default;
CZCollisionSet::~CZCollisionSet() = default;

void CZCollisionSet::SetTolerance(IZUniverseMgr* framework) {
    m_tolerance = std::max(kMinTolerance, framework->GetLengthTolerance());
}

// ---- The objects

void CZCollisionSet::AddMovingObject(CZObject* object) {
    m_moving.push_back(std::make_unique<Member>(object));
}

void CZCollisionSet::RemoveMovingAt(int index) {
    if (index >= 0 && index < GetMovingCount()) m_moving.erase(m_moving.begin() + index);
}

int CZCollisionSet::GetMovingCount() const {
    return int(m_moving.size());
}

CZObject* CZCollisionSet::GetMovingObject(int index) const {
    return m_moving[size_t(index)]->GetObject();
}

int CZCollisionSet::FindMoving(const CZObject* object) const {
    for (int i = 0; i < GetMovingCount(); i++)
        if (GetMovingObject(i) == object) return i;
    return -1;
}

void CZCollisionSet::CollectObstacles(IZUniverseMgr* framework, const CZObjectPtrFArray* followers) {
    ClearObstacles();
    const CZObjectPtrFArray* macroObjects = m_moving.empty() ? nullptr : framework->GetMacroObjects();
    if (!macroObjects) return;
    std::unordered_set<const CZObject*> exempt;
    for (const auto& member : m_moving)
        if (member->GetObject()) AddWithAncestors(member->GetObject(), &exempt);
    if (followers) exempt.insert(followers->begin(), followers->end());
    for (CZObject* object : *macroObjects)
        if (ZIsObstacle(object) && IsTopmostMacroObject(object) && !exempt.contains(object))
            m_obstacles.push_back(std::make_unique<Member>(object));
    m_obstacleRow.Set(m_obstacles);
}

int CZCollisionSet::GetObstacleCount() const {
    return int(m_obstacles.size());
}

void CZCollisionSet::ClearMoving() {
    m_moving.clear();
}

void CZCollisionSet::ClearObstacles() {
    m_obstacles.clear();
    m_obstacleRow.Set({});
}

void CZCollisionSet::Clear() {
    ClearMoving();
    ClearObstacles();
}

// ---- Placing

void CZCollisionSet::PlaceTranslated(std::span<const CZVector3> startPositions,
                                     const CZVector3& displacement) {
    if (startPositions.size() != m_moving.size()) return;
    for (size_t i = 0; i < m_moving.size(); i++)
        if (const CZFullKS* state = m_moving[i]->GetKS())
            m_moving[i]->tree.Place(startPositions[i] + displacement, state->GetRotation().GetMatrix());
}

void CZCollisionSet::PlaceRotated(const CZRotationStart& start, const CZOrbit& orbit,
                                  const CZOrientation& rotation) {
    if (start.positions.size() != m_moving.size() || start.orientations.size() != m_moving.size()) return;
    for (size_t i = 0; i < m_moving.size(); i++) {
        const CZFullKS* state = m_moving[i]->GetKS();
        if (!state) continue;
        m_moving[i]->tree.Place(
            orbit.on ? rotation.RotateAbout(start.positions[i], orbit.centre) : state->GetPosition(),
            (rotation * start.orientations[i]).GetMatrix());
    }
}

void CZCollisionSet::PlaceMoving(int index, const CZVector3& position, const CZOrientation& orientation) {
    m_moving[size_t(index)]->tree.Place(position, orientation.GetMatrix());
}

// ---- Testing

// Calls the function for each pair within the distance of each other, until it returns true. Objects that are
// farther apart cost almost nothing; deleted ones are skipped.
template <class F>
void CZCollisionSet::ForEachPair(double distance, const F& function) const {
    for (const auto& moving : m_moving) {
        if (!moving->GetKS() || !moving->tree.HasBox()) continue;
        if (m_obstacleRow.FindNear(moving->tree.GetCentre(), GetReach(*moving, distance), [&](size_t i) {
                return m_obstacles[i]->GetObject() && function(*moving, *m_obstacles[i]);
            }))
            return;
    }
}

float CZCollisionSet::GetReach(const Member& member, double distance) const {
    return float((member.tree.GetRadius() + m_tolerance + distance) * kRoundingReserve);
}

bool CZCollisionSet::Collides() const {
    bool collides = false;
    ForEachPair(0, [&](const Member& moving, const Member& obstacle) {
        return collides = ZTreesOverlap(moving.tree, obstacle.tree, m_tolerance);
    });
    return collides;
}

void CZCollisionSet::UpdateCollisionFlags(bool pairwise) {
    auto mark = [](const Member& member, bool on) {
        if (ZIsObstacle(member.GetObject()))
            member.GetObject()->GetMacroObjectInfo()->SetFlag(kZMOColliding, on);
    };
    for (const auto& moving : m_moving) mark(*moving, false);
    ForEachPair(0, [&](const Member& moving, const Member& obstacle) {
        if (ZTreesOverlap(moving.tree, obstacle.tree, m_tolerance)) mark(moving, true);
        return false;
    });
    if (!pairwise) return;

    // Test each object against the later ones in the list, and mark it together with the first that it
    // touches.
    Row row;
    row.Set(m_moving);
    for (size_t i = 0; i < m_moving.size(); i++) {
        const Member& member = *m_moving[i];
        const CZObject* object = member.GetObject();
        if (!ZIsObstacle(object) || object->GetMacroObjectInfo()->HasFlag(kZMOColliding)) continue;
        size_t met = m_moving.size();
        row.FindNear(member.tree.GetCentre(), GetReach(member, 0), [&](size_t j) {
            if (j > i && j < met && ZIsObstacle(m_moving[j]->GetObject()) &&
                ZTreesOverlap(member.tree, m_moving[j]->tree, m_tolerance))
                met = j;
            return false;
        });
        if (met == m_moving.size()) continue;
        mark(member, true);
        mark(*m_moving[met], true);
    }
}

// ---- How far a move may go
//
// While objects only move, without turning, two boxes overlap along a single stretch of the way, which
// follows from their axes. So all stretches are computed in advance. Testing a length is then nearly free,
// and lengths within a stretch can be skipped.

void CZCollisionSet::Sweep(const CZVector3& way) {
    m_length = GetLength(way);
    m_overlaps.clear();
    if (!(m_length > 0)) return;
    const double direction[3] = {way.x / m_length, way.y / m_length, way.z / m_length};
    ForEachPair(m_length, [&](const Member& moving, const Member& obstacle) {
        ZSweepTree(moving.tree, obstacle.tree, m_tolerance, direction, m_length, &m_overlaps);
        return false;
    });
}

bool CZCollisionSet::IsBlocked(double length) const {
    return std::any_of(m_overlaps.begin(), m_overlaps.end(),
                       [length](const CZSpan& span) { return span.low <= length && length <= span.high; });
}

// Finds the last free length or angle by bisection.
template <class F>
double CZCollisionSet::Bisect(double free, double blocked, double tolerance, const F& isBlocked) const {
    while (blocked - free >= tolerance) {
        const double middle = (free + blocked) / 2;
        if (middle == free || middle == blocked) break;
        (isBlocked(middle) ? blocked : free) = middle;
    }
    return free;
}

// Shortens the way step by step until its end is free; -1 when even the start is blocked.
double CZCollisionSet::BackOff() const {
    const double step = m_tolerance * kStepsPerTolerance;
    double length = m_length, blocked = m_length;
    while (IsBlocked(length)) {
        if (length <= 0) return -1;
        double low = length;
        for (const CZSpan& span : m_overlaps)
            if (span.low <= length && length <= span.high) low = std::min(low, span.low);
        const double steps = std::floor((m_length - low) / step) + 1;
        blocked = m_length - (steps - 1) * step;
        length = std::max(0.0, std::min(m_length - steps * step, std::nextafter(low, -1)));
    }
    return length < m_length ? Bisect(length, blocked, m_tolerance, [this](double l) { return IsBlocked(l); })
                             : length;
}

// Lengthens the way step by step, up to the first blocked length.
double CZCollisionSet::Advance() const {
    const double step = m_tolerance * kStepsPerTolerance;
    double blocked = HUGE_VAL, free = m_length;
    for (const CZSpan& span : m_overlaps) {
        const double steps = std::max(1.0, std::ceil(span.low / step));
        const double length = std::min(steps * step, m_length);
        if (length < span.low || length > span.high || length >= blocked) continue;
        blocked = length;
        free = (steps - 1) * step;
    }
    if (blocked == HUGE_VAL) return m_length;
    return Bisect(free, blocked, m_tolerance, [this](double length) { return IsBlocked(length); });
}

// The axes that all moving objects share, or else those of the world.
void CZCollisionSet::GetSlideAxes(CZVector3 axes[3]) const {
    const CZFullKS* first = nullptr;
    bool alike = true;
    for (const auto& member : m_moving) {
        const CZFullKS* state = member->GetKS();
        if (!state) continue;
        if (!first) first = state;
        alike = alike && state->GetRotation().IsNear(first->GetRotation(), kSameAngle);
    }
    const CZOrientation world;
    const CZOrientation& frame = first && alike ? first->GetRotation() : world;
    for (int i = 0; i < 3; i++) axes[i] = frame.GetAxis(i);
}

void CZCollisionSet::RespondTranslation(std::span<const CZVector3> startPositions, CZVector3* displacement,
                                        const Limit& limit) {
    const CZVector3 wanted = *displacement = limit(*displacement);

    // Shorten the move until its end is free.
    PlaceTranslated(startPositions, {});
    Sweep(wanted);
    if (!IsBlocked(m_length)) return;
    double free = BackOff();
    if (free < 0 && Collides()) return;
    CZVector3 reached = Along(wanted, m_length, std::max(free, 0.0));

    // Rounding may have moved it slightly too far. The next drag would then start inside the obstacle, and
    // pass through it.
    PlaceTranslated(startPositions, reached);
    if (Collides()) {
        reached = Along(wanted, m_length, std::max(free - m_tolerance, 0.0));
        PlaceTranslated(startPositions, reached);
    }

    // From there, slide along the axis that allows the longest move.
    CZVector3 slide;
    if (!Collides()) {
        const CZVector3 rest = wanted - reached;
        CZVector3 axes[3];
        GetSlideAxes(axes);
        for (const CZVector3& axis : axes) {
            const CZVector3 way = limit(reached + axis * axis.Dot(rest)) - reached;
            if (way.IsZero() || !(ZVectorAngle(way, rest) > kSameAngle)) continue;
            Sweep(way);
            const CZVector3 part = Along(way, m_length, Advance());
            if (part.LengthSquared() > slide.LengthSquared()) slide = part;
        }
    }
    // Rounding can affect the end of the slide, too.
    *displacement = reached + slide;
    PlaceTranslated(startPositions, *displacement);
    if (Collides()) *displacement = reached;
}

// ---- How far a turn may go

// The angle by which the moving objects can turn further without reaching an obstacle. No point of an object
// moves farther than the angle times its distance from the centre.
double CZCollisionSet::GetFreeAngle(const CZOrbit& orbit) const {
    double angle = HUGE_VAL;
    ForEachPair(HUGE_VAL, [&](const Member& moving, const Member& obstacle) {
        const CZVector3& centre = orbit.on ? orbit.centre : moving.GetKS()->GetPosition();
        const double reach = CZVector3::Distance(moving.tree.GetCentre(), centre) + moving.tree.GetRadius();
        const double clearance = ZGetTreeClearance(moving.tree, obstacle.tree, m_tolerance);
        angle = std::min(angle, clearance / reach);
        return angle <= 0;
    });
    return std::max(angle, 0.0);
}

void CZCollisionSet::ApproachRotation(const CZRotationStart& start, const CZOrbit& orbit, float angleStep,
                                      CZOrientation* rotation) {
    const bool stepped = angleStep >= kMinAngleStep;
    const double step = stepped ? angleStep : kFreeAngleStep;
    CZVector3 axis;
    float wanted = 0;
    ZQuatToAxisAngle(rotation->GetQuat(), &axis, &wanted);
    const double end = stepped ? std::floor(wanted / step + 0.5) * step : wanted;

    auto isBlocked = [&](double angle) {
        PlaceRotated(start, orbit, CZOrientation::FromAxisAngle(axis, float(angle)));
        return Collides();
    };
    if (isBlocked(0)) return rotation->SetIdentity();

    // Try the angles step by step, but skip those at which nothing can collide.
    double angle = 0;
    for (double steps = 0; angle < end;) {
        steps = std::max(steps, std::floor((angle + 0.999 * std::min(GetFreeAngle(orbit), end)) / step));
        const double next = std::min((steps + 1) * step, end);
        if (isBlocked(next)) {
            angle = std::min(steps * step, end);
            if (!stepped) angle = Bisect(angle, next, kSameAngle, isBlocked);
            break;
        }
        angle = next;
        steps++;
    }
    if (angle != wanted) rotation->SetAxisAngle(axis, float(angle));
}
