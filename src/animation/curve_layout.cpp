/*
 * Places the children of a group along one curve and, if asked, keeps their boxes from
 * overlapping. An update matches the records to the children, notes what has changed, chooses
 * places for the visible objects and then hands these to the pose mixers. Places count control
 * points, and a record keeps its place between updates, so that settled objects stay and the
 * others are fitted in among them. Lengths on the curve are in its own frame, while the step and
 * distance settings are in world units.
 */
#include "animation/curve_layout.h"

#include <algorithm>
#include <cfloat>
#include <cmath>

#include "animation/constraint_util.h"
#include "animation/curve_cns.h"
#include "entity/universe_mgr.h"
#include "modelling/subdiv_curve.h"
#include "scene/box_helpers.h"
#include "scene/composite_object.h"
#include "scene/free_space.h"
#include "scene/full_ks.h"
#include "scene/pose_mixer.h"

constexpr float kSamePlace = 0.0001f;     // in control points
constexpr float kSmallestStep = 0.0001f;  // along the curve
constexpr float kMostSteps = 10000;
constexpr float kOverlapPart = 0.0001f;   // the part of a box that may overlap
constexpr float kStraight = 0.08726646f;  // 5 degrees

CZCurveCnsedObjInfo::CZCurveCnsedObjInfo(CZObject* newObject, CZPoseMixer* newMixer)
    : object(newObject),
      state(newObject->GetKS()),
      mixer(newMixer),
      inversePlacement(newObject->GetKS()->GetInverseMatrix()),
      visible(newObject->IsVisible()) {}

CZObject* CZCurveCnsedObjInfo::GetObject() const {
    return static_cast<CZObject*>(object.GetEntity());
}

CZFullKS* CZCurveCnsedObjInfo::GetKS() const {
    return static_cast<CZFullKS*>(state.GetEntity());
}

CZPoseMixer* CZCurveCnsedObjInfo::GetMixer() const {
    return static_cast<CZPoseMixer*>(mixer.GetEntity());
}

// ---- The list

CZCompositeObject* CZCurveLayout::GetGroup() const {
    const CZFullKS* state = m_constraint.GetConstrainedKS();
    return ZCastTo<CZCompositeObject>(state ? state->GetFirstObject() : nullptr);
}

const CZCurveLayout::Info* CZCurveLayout::GetInfo(int index) const {
    // A negative index becomes a huge one in the cast and fails the same test. Dead records give
    // null, so callers needn't test the links themselves.
    const Info* info = size_t(index) < m_objects.size() ? m_objects[size_t(index)].get() : nullptr;
    return info && info->IsAlive() ? info : nullptr;
}

CZCurveLayout::Info* CZCurveLayout::FindInfo(const CZEntity* stateOrMixer) const {
    for (const auto& info : m_objects)
        if (stateOrMixer &&
            (info->state.GetEntity() == stateOrMixer || info->mixer.GetEntity() == stateOrMixer))
            return info.get();
    return nullptr;
}

void CZCurveLayout::InsertInfo(CZObject* child, size_t index) {
    CZPoseMixer* mixer =
        m_constraint.GetFramework()->GetPoseMixer(child->GetKS(), m_constraint.GetPriority(), true);
    m_objects.insert(m_objects.begin() + ptrdiff_t(index), std::make_unique<Info>(child, mixer));
    child->GetKS()->AddInputUser(&m_constraint);
    if (mixer) mixer->AddDriver(&m_constraint);
}

void CZCurveLayout::RemoveInfo(size_t index, bool dropMixers) {
    // Remove it from the list first: deleting mixers asks the constraint for its slots.
    const std::unique_ptr<Info> info = std::move(m_objects[index]);
    m_objects.erase(m_objects.begin() + ptrdiff_t(index));

    // Objects can share a pose, even with their group, and a reordered object has two records for a moment.
    // So keep links that other records still need.
    CZFullKS* const state = info->GetKS();
    CZPoseMixer* const mixer = info->GetMixer();
    if (state && state != m_constraint.GetConstrainedKS() && state != m_guide.state && !FindInfo(state))
        state->RemoveInputUser(&m_constraint);
    if (mixer && mixer != m_constraint.GetMixer() && !FindInfo(mixer)) mixer->RemoveDriver(&m_constraint);
    if (dropMixers && info->GetKS()) m_constraint.GetFramework()->DeleteUnusedPoseMixers(info->GetKS());
}

void CZCurveLayout::Clear(bool dropMixers) {
    while (!m_objects.empty()) RemoveInfo(m_objects.size() - 1, dropMixers);
}

bool CZCurveLayout::DropState(const CZEntity* state) {
    Info* info = FindInfo(state);
    if (!info || info->state.GetEntity() != state) return false;
    info->GetKS()->RemoveInputUser(&m_constraint);
    info->state.Detach();
    return true;
}

bool CZCurveLayout::ReplaceMixer(const CZEntity* oldMixer, CZPoseMixer* newMixer) {
    Info* info = FindInfo(oldMixer);
    if (!info || info->mixer.GetEntity() != oldMixer) return false;
    info->GetMixer()->RemoveDriver(&m_constraint);
    info->mixer.SetEntity(newMixer);
    if (newMixer) newMixer->AddDriver(&m_constraint);
    return true;
}

// Creates one record for each child with a pose, in the order of the group.
bool CZCurveLayout::Sync() {
    const CZCompositeObject* group = GetGroup();
    bool changed = false;
    // Go backwards, because RemoveInfo erases the record. A record also goes when its object has
    // been given another pose, as its links and its mixer belong to the old one.
    for (size_t i = m_objects.size(); i-- > 0;) {
        const Info& info = *m_objects[i];
        if (group && info.IsAlive() && info.GetObject()->GetKS() == info.GetKS() &&
            group->IndexOfChild(info.GetObject()) >= 0)
            continue;
        RemoveInfo(i, true);
        changed = true;
    }
    if (!group) return changed;

    // Insert a record wherever the next one belongs to another child. If the records are A, B, C
    // and the children now C, A, B, a new C goes in front, A and B match, and the old C is left at
    // the end for the loop below to remove. Children without a pose are skipped, so a record's
    // index can be lower than its child's.
    size_t count = 0;
    for (CZObject* child : group->GetChildren()) {
        if (!child->GetKS()) continue;
        if (count == m_objects.size() || m_objects[count]->GetObject() != child) {
            InsertInfo(child, count);
            changed = true;
        }
        count++;
    }
    while (m_objects.size() > count) RemoveInfo(m_objects.size() - 1, true);
    return changed;
}

void CZCurveLayout::FindPlaces() {
    for (const auto& info : m_objects)
        if (info->IsAlive()) info->place.param = m_guide.FindNearest(info->GetKS()->GetPosition(), false);
}

void CZCurveLayout::SetKeepApart(bool on) {
    if (on == settings.keepApart) return;
    settings.keepApart = on;
    for (const auto& info : m_objects) info->needsPlacement = true;
}

// ---- The update

bool CZCurveLayout::Update() {
    // Sync comes first: it drops the records whose object, pose or mixer has gone, and the steps
    // below use those links.
    const bool listChanged = Sync();
    if (m_guide.HasCurve()) {
        // Ask once per update and not once per object: the call stores the counts that it
        // compares, so a second one would report no change.
        const bool curveChanged = NoticeCurveChange();
        for (const auto& info : m_objects) NoticeChanges(*info, curveChanged);
        if (settings.keepApart)
            PlaceApart();
        else
            for (const auto& info : m_objects)
                if (info->visible) info->place = PlaceAt(*info, info->place.param);
        for (const auto& info : m_objects) SubmitPlace(*info);
    }
    return listChanged;
}

bool CZCurveLayout::NoticeCurveChange() {
    const int positions = m_guide.curve->GetPositionChangeCount(),
              topology = m_guide.curve->GetTopologyChangeCount();
    const int pose = m_guide.state->GetChangeCount();
    const bool changed = positions != m_seenPositions || topology != m_seenTopology || pose != m_seenPose;
    m_seenPositions = positions;
    m_seenTopology = topology;
    m_seenPose = pose;
    return changed;
}

// Marks the object for placement if anything may have moved it into another one.
void CZCurveLayout::NoticeChanges(Info& info, bool curveChanged) {
    const bool visible = info.GetObject()->IsVisible();
    if (settings.keepApart && visible) {
        bool changed = curveChanged || !info.visible;
        // Use the second box: by then the parts of a group have followed it to its place.
        if (info.boxesTaken < 2 || info.localBox.IsEmpty() || !settings.cacheBoxes) {
            // Once the object is whole, the count goes from 0 to 1 to 2 in two updates, and each
            // takes the box again. After that the stored box is used, unless it is empty or
            // caching is off.
            if (info.boxesTaken < 2 && ZIsWhole(info.GetObject())) info.boxesTaken++;
            const CZBox3D box = TakeLocalBox(info);
            changed |= !box.NearlyEquals(info.localBox, 0.00001f);
            info.localBox = box;
        }
        if (changed) {
            info.needsPlacement = true;
            // With a new box or a changed curve, the last free place may overlap something or lie
            // elsewhere, so it is no longer one to go back to.
            info.lastFreeParam = -1;
        }
    }
    info.visible = visible;

    // The pose shows whether something else has moved the object since it was placed. A difference
    // as small as that from 2.5 to 2.50005 is ignored and the stored place stays, so that rounding
    // doesn't make the object creep along the curve.
    const float param = m_guide.FindNearest(info.GetKS()->GetPosition(), false);
    if (std::fabs(param - info.place.param) < kSamePlace) return;
    info.place.param = param;
    info.needsPlacement = settings.keepApart;
}

CZBox3D CZCurveLayout::TakeLocalBox(const Info& info) const {
    const CZBox3D* own = info.GetObject()->GetLocalBBoxRef();
    if (!own) return {};
    // A group that a manipulator has moved gets its box carried along by the drag since the last
    // placement, which is why SubmitPlace keeps the inverse of the pose. Otherwise the object's
    // own box is used as it is.
    if (own->IsEmpty() || info.localBox.IsEmpty() || !info.GetObject()->IsCompositeObject() ||
        !m_constraint.GetFramework()->WasMovedByManipulator(info.GetObject()))
        return *own;
    CZBox3D box;
    ZTransformBox(*own, ZGetDrag(*info.GetKS(), info.inversePlacement), &box);
    return box;
}

void CZCurveLayout::SubmitPlace(Info& info) {
    const CZFullKS& state = *info.GetKS();
    if (!info.visible) {
        // A hidden object gets nothing from the constraint. Its present pose counts as the last
        // placement, so that moves made while it is hidden don't look like a drag later.
        info.inversePlacement = state.GetInverseMatrix();
        return;
    }
    info.inversePlacement.SetInverseTransform(info.place.position, info.place.orientation, state.GetScale());
    info.GetMixer()->AddPosition(info.place.position, m_constraint.GetWeight());
    if (m_guide.settings.orient)
        info.GetMixer()->AddOrientation(info.place.orientation, m_constraint.GetWeight());
}

// ---- Keeping objects apart

// Finds a box that overlaps the given one; -1 when there is none.
static int FindMet(const CZBox3D& box, const CZBox3DPtrFArray& boxes) {
    return ZFindOverlappingBox(box, boxes, kOverlapPart);
}

void CZCurveLayout::PlaceApart() {
    // Objects without a conflict stay where they are; the others are placed among them one after the other.
    CZBox3DPtrFArray boxes;
    for (const auto& info : m_objects) {
        if (!info->visible || info->needsPlacement || info->localBox.IsEmpty()) continue;
        info->place = PlaceAt(*info, info->place.param);
        // The array holds pointers into the records, so a place must not change in this update
        // once its box is in. The second loop settles each place before adding its box.
        boxes.Add(&info->place.box);
    }
    for (const auto& info : m_objects) {
        if (!info->visible || !info->needsPlacement) continue;
        info->place = PlaceAt(*info, info->place.param);
        if (info->localBox.IsEmpty()) continue;
        info->needsPlacement = !PlaceAmong(*info, boxes);
        // The box goes in even when no free place was found, so that the objects after this one
        // avoid it too. Among those to be placed, earlier children thus choose first.
        boxes.Add(&info->place.box);
    }
}

// Returns false when there is no free place: the object then goes back to its last one, and tries again in
// the next update.
bool CZCurveLayout::PlaceAmong(Info& info, const CZBox3DPtrFArray& boxes) {
    const auto take = [&](const Info::Place& place) {
        if (FindMet(place.box, boxes) >= 0) return false;
        info.place = place;
        info.lastFreeParam = place.param;
        return true;
    };
    const int met = FindMet(info.place.box, boxes);
    if (met < 0) return take(info.place);

    // Push it away from the overlapping object.
    CZVector3 push;
    ZBoxSeparation(info.place.box, *boxes[met], &push);
    if (take(PlaceAt(info, m_guide.FindNearest(info.GetKS()->GetPosition() - push, false)))) return true;

    if (settings.resolveOverlaps) {
        // Move it back to its last free place if that is near, otherwise to the nearest free one.
        if (info.lastFreeParam >= 0 && settings.snapBackDistance > 0) {
            // On a closed curve the last free place can be nearer the other way round. The way is
            // measured in the curve's frame: 3 units at a scale of 2 are 6 in the world, so a
            // snap-back distance of 7 reaches the place and 5 doesn't.
            const float way =
                std::min(m_guide.curve->GetLengthBetween(info.place.param, info.lastFreeParam, true),
                         m_guide.curve->GetLengthBetween(info.place.param, info.lastFreeParam, false));
            if (settings.snapBackDistance > way * GetCurveScale() && take(PlaceAt(info, info.lastFreeParam)))
                return true;
        }
        if (const auto place = FindFreePlace(info, boxes)) return take(*place);
    }
    if (info.lastFreeParam >= 0) info.place = PlaceAt(info, info.lastFreeParam);
    return false;
}

CZCurveLayout::Info::Place CZCurveLayout::PlaceAt(const Info& info, float param) const {
    Info::Place place;
    place.param = param;
    CZFullKS* state = info.GetKS();
    if (!m_guide.GetPose(state, param, false, &place.position, &place.orientation))
        place.orientation = state->GetOrientation();
    CZMatrix4 pose;
    pose.SetTransform(place.position, place.orientation, state->GetScale());
    ZTransformBox(info.localBox, pose, &place.box);
    return place;
}

float CZCurveLayout::GetCurveScale() const {
    const CZVector3& scale = m_guide.state->GetScale();
    return (std::fabs(scale.x) + std::fabs(scale.y) + std::fabs(scale.z)) / 3;
}

std::optional<CZCurveLayout::Info::Place> CZCurveLayout::FindFreePlace(const Info& info,
                                                                       const CZBox3DPtrFArray& boxes) const {
    // The setting is in world units, and 0 stands for 1. A step of 1 on a curve scaled by 2 is 0.5
    // in the curve's frame.
    const float step = (settings.searchStep > 0 ? settings.searchStep : 1) / GetCurveScale();
    if (!(step >= kSmallestStep)) return std::nullopt;
    const auto ahead = SearchFreePlace(info, boxes, step, true);
    const auto behind = SearchFreePlace(info, boxes, step, false);
    if (!ahead || !behind) return ahead ? ahead : behind;
    const auto wayTo = [&](const Info::Place& found, bool forward) {
        return m_guide.curve->GetLengthBetween(info.place.param, found.param, forward);
    };
    return wayTo(*ahead, true) < wayTo(*behind, false) ? ahead : behind;
}

// Tries places at regular steps, starting from the control point behind the object: once around a closed
// curve; for an open one up to its end, then the end itself, then the other end.
std::optional<CZCurveLayout::Info::Place> CZCurveLayout::SearchFreePlace(const Info& info,
                                                                         const CZBox3DPtrFArray& boxes,
                                                                         float step, bool forward) const {
    Info::Place place;
    const auto isFreeAt = [&](float param) {
        place = PlaceAt(info, param);
        return FindMet(place.box, boxes) < 0;
    };
    const int count = m_guide.curve->GetVertexCount();
    const bool closed = m_guide.curve->IsClosed();
    // A closed curve of 5 points runs to 5, where it meets point 0 again; an open one ends at 4.
    const float end = float(closed ? count : count - 1);
    const float param = info.place.param, anchor = forward ? std::floor(param) : std::ceil(param);
    // Steps are counted from the control point, so the places tried don't shift with the object.
    // With a step of 0.5, an object 0.7 past the anchor gives a start of 0.5, and the first try is
    // at 1.0.
    const float start = std::floor(m_guide.curve->GetLengthBetween(anchor, param, forward) / step) * step;
    const float way = closed ? m_guide.curve->GetLengthBetween(0, end, true)
                             : m_guide.curve->GetLengthBetween(anchor, forward ? end : 0, forward) - start;
    // With 2 units of way and a step of 0.5, this tries 0.5, 1 and 1.5 beyond the start; on an
    // open curve the end itself follows below.
    for (float i = 1; i * step < way && i <= kMostSteps; i++)
        if (isFreeAt(m_guide.curve->MoveParamByLength(anchor, start + i * step, forward))) return place;
    if (!closed && (isFreeAt(forward ? end : 0) || isFreeAt(forward ? 0 : end))) return place;
    return std::nullopt;
}

// ---- Free distances

// Finds the control points up to which the curve continues straight from a place, and their positions.
bool CZCurveLayout::FindStraightStretch(float param, int* first, int* last, CZVector3 ends[2]) const {
    auto* curve = ZCastTo<CZSubdivCurve>(m_guide.curve);
    if (!curve) return false;
    CZGeometryAccess access(curve, kZGeomReadPositions);
    const int count = curve->GetOrderedVertexCount();
    if (count < 2) return false;

    // Follows the curve from a control point until it bends by more than 5 degrees. For an open
    // curve through (0,0), (1,0), (2,0) and (2,1), a run forward from point 0 stops at point 2. At
    // the end of an open curve next() returns the same point, which ends the loop; on a closed
    // one, coming back to the start does.
    const auto run = [&](int from, int step) {
        const auto next = [&](int i) {
            return curve->IsClosed() ? (i + step + count) % count : std::clamp(i + step, 0, count - 1);
        };
        int previous = from, end = next(from);
        for (int i = next(end); i != end && i != from; i = next(end)) {
            const CZVector3 corner = curve->GetOrderedVertex(end);
            if (ZVectorAngle(corner - curve->GetOrderedVertex(previous),
                             curve->GetOrderedVertex(i) - corner) > kStraight)
                break;
            previous = end;
            end = i;
        }
        return end;
    };
    // The runs start on opposite sides of the object, so that its own segment belongs to both. At
    // 1.4 the forward run starts from point 1 and the backward one from point 2.
    const int before = std::clamp(int(param), 0, count - 1);
    const int behind = int(std::ceil(param));
    *last = run(before, 1);
    *first = run(curve->IsClosed() ? behind % count : std::clamp(behind, 0, count - 1), -1);
    ends[0] = curve->GetOrderedVertex(*first);
    ends[1] = curve->GetOrderedVertex(*last);
    return true;
}

bool CZCurveLayout::GetMoveLimits(CZObject* object, CZVector3* minFree, CZVector3* maxFree) const {
    // False means that there are no limits to give, for instance because objects may overlap or
    // this one is hidden. The two results are then left as they were.
    if (!settings.keepApart || !m_guide.HasCurve()) return false;
    const auto found = std::find_if(m_objects.begin(), m_objects.end(), [object](const auto& info) {
        return info->IsAlive() && info->GetObject() == object;
    });
    const CZBox3D* box = object->GetLocalBBoxRef();
    int first = 0, last = 0;
    CZVector3 ends[2];
    if (found == m_objects.end() || !(*found)->visible || !box || box->IsEmpty() ||
        !FindStraightStretch((*found)->place.param, &first, &last, ends))
        return false;

    // Movement is limited to the stretch, but not perpendicular to the plane of the curve.
    const CZFullKS& state = *(*found)->GetKS();
    for (CZVector3& end : ends) state.TransformPointFrom(CZVector3(end), *m_guide.state, &end);
    CZVector3 lower = ends[0], upper = ends[0];
    lower.SetMin(ends[1]);
    upper.SetMax(ends[1]);
    CZVector3 normal;
    m_guide.curve->GetPlaneNormal(&normal);
    state.TransformNormalFromInPlace(&normal, *m_guide.state);
    // The limits are taken along the axes of the object's frame, so the one closest to the normal
    // of the curve's plane is left open.
    const int across = normal.GetDominantAxis();
    lower[across] = -FLT_MAX;
    upper[across] = FLT_MAX;

    // Neighbours on the stretch limit it further.
    CZVector3 margin = box->GetSize() * kOverlapPart;
    margin.SetMax({0.0001f, 0.0001f, 0.0001f});
    const auto isOnStretch = [&](float param) {
        // On a closed curve the stretch can run across point 0: from 5 to 1 it holds 5.5 and 0.5,
        // but not 3.
        const bool behindFirst = param >= float(first), beforeLast = param <= float(last);
        return first <= last ? behindFirst && beforeLast : behindFirst || beforeLast;
    };
    for (const auto& other : m_objects) {
        if (other == *found || !other->IsAlive() || !other->visible || !isOnStretch(other->place.param))
            continue;
        const CZBox3D* otherBox = other->GetObject()->GetLocalBBoxRef();
        if (otherBox && !otherBox->IsEmpty())
            ZCollectObstacleBounds(state, *other->GetKS(), *otherBox, box->min, box->max, margin, &lower,
                                   &upper);
    }

    // Convert to lengths in the world.
    for (int axis = 0; axis < 3; axis++) {
        // A box that already reaches past a limit gets no room, and not a negative one. With a
        // lower limit of -3, a box starting at -1 and a scale of 2, the object can move 4. FLT_MAX
        // bypasses this, since scaling could overflow it.
        const auto toWorld = [&](float room) {
            return std::max(room, 0.0f) * std::fabs(state.GetScale()[axis]);
        };
        (*minFree)[axis] = lower[axis] > -FLT_MAX ? toWorld(box->min[axis] - lower[axis]) : FLT_MAX;
        (*maxFree)[axis] = upper[axis] < FLT_MAX ? toWorld(upper[axis] - box->max[axis]) : FLT_MAX;
    }
    return true;
}
