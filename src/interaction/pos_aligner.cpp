/*
 * Searches for places where snap features of a moving object can meet those of candidate objects,
 * and turns the best compatible ones into a new pose. FindMatches() pairs the sources of the
 * moving object with the targets in reach, collects point, line and face matches, lets
 * ZResolveMatches() drop contradictory ones, then drops those that lead to a collision. The pose
 * queries combine what is left in m_matches and don't search again, so they describe the object as
 * it stood at the last search. m_matches points into m_found, so the two are filled and emptied
 * together. Setting another moving object or other candidates discards the matches.
 */
#include "interaction/pos_aligner.h"

#include <algorithm>
#include <cfloat>
#include <cmath>
#include <cstdio>

#include "core/quad.h"
#include "entity/universe_mgr.h"
#include "interaction/collision_set.h"
#include "interaction/snap_result.h"
#include "scene/full_ks.h"
#include "scene/macro_object_info.h"
#include "scene/object.h"

// If the edges of two faces are off by less than a degree, they are aligned.
constexpr float kNearlyInLine = 0.99985f;

CZPosAligner::CZPosAligner() {
    // AlignFaces() relies on this mode: the push-out has to bring one outline inside the other.
    m_collider.SetInsideMode(true);
}

CZPosAligner::~CZPosAligner() = default;

void CZPosAligner::Reset() {
    SetMovingObject(nullptr);
    m_collisionSet = nullptr;
    m_candidates.clear();
}

// Both values must change together, since the sorting compares lengths with one and squared
// lengths with the other: 0.01 goes with 0.0001. Matches found earlier keep the active flag they
// got with the old tolerance.
void CZPosAligner::SetTolerance(IZUniverseMgr* framework) {
    m_matches.tolerance = framework->GetLengthTolerance();
    m_matches.toleranceSquared = m_matches.tolerance * m_matches.tolerance;
}

// Forgets the key too, so that the first match found for the new object counts as a change of the
// snap state. A searched pose of -1 means that no search has been made for it.
void CZPosAligner::SetMovingObject(CZObject* object) {
    ReleaseMatches();
    m_matchKey.Clear();
    m_snapStateChanged = m_mandatoryUnmet = false;
    m_movingObject.SetEntity(object);
    m_searchedPose = -1;
}

// May be null. The cast relies on SetMovingObject(), which stores a CZObject.
CZObject* CZPosAligner::GetMovingObject() const {
    return static_cast<CZObject*>(m_movingObject.GetEntity());
}

// Matches refer to candidates by index, so they must go before the list changes. The indices count
// the visible candidates, not the entries of the given array, and visibility is tested just here,
// not again in the search.
void CZPosAligner::SetCandidates(const CZObjectPtrFArray& candidates) {
    ReleaseMatches();
    m_candidates.clear();
    for (CZObject* candidate : candidates)
        if (candidate->IsVisible()) m_candidates.push_back(std::make_unique<CZEntityAddr>(candidate));
}

// The result can be null, so callers test it before use. The index must be one of m_candidates.
CZObject* CZPosAligner::GetCandidate(int index) const {
    return static_cast<CZObject*>(m_candidates[index]->GetEntity());
}

// The pointers are removed before the matches they point to. FLT_MAX as the nearest squared
// distance means that no pair of points has been found yet.
void CZPosAligner::ReleaseMatches() {
    m_matches.RemoveAll();
    m_found.clear();
    m_nearest = FLT_MAX;
}

// ---- The search

void CZPosAligner::FindMatches(const CZVector3& eye, bool stickyTargetsOnly) {
    ReleaseMatches();
    m_matches.eye = eye;
    // Must come before the sources are collected, because it puts their geometry where the object
    // is now. Without info there are no sources, but the steps below still run, so that a snap
    // that has ended is noticed.
    const CZMacroObjectInfo* info = PlaceSources();

    std::vector<Source> sources;
    for (int i = 0; info && i < info->GetSourceCount(); i++) {
        const CZSnapDefinition* definition = info->GetSource(i);
        const bool mandatory = definition->HasFlag(kZSnapFlagMandatory);
        // A mandatory source has no limit, so its bounds shouldn't exclude a target however far
        // away. For others the larger distance is used, as this is a rough test and the Match
        // methods apply the exact limits.
        sources.push_back({definition, i,
                           mandatory ? FLT_MAX
                                     : std::max(definition->GetDistance(kZParamSnapDist),
                                                definition->GetDistance(kZParamSnapDistRange))});
    }
    CollectTargetsInReach(sources, stickyTargetsOnly);

    for (const Source& source : sources) {
        for (const Target& target : m_targets) {
            if (source.definition->GetBounds().IsSeparatedBy(target.definition->GetBounds(), source.reach) ||
                !source.definition->TypesMatch(*target.definition))
                continue;
            MatchPoints(source, target);
            MatchLines(source, target);
            MatchFaces(source, target);
        }
    }
    // Added after all pairs have been seen, as a later pair can still replace the nearest points.
    if (m_nearest < FLT_MAX) m_found.push_back(m_pointMatch);

    m_matches.Reserve(int(m_found.size()));
    // Pointers are taken when m_found has its final size. Taken earlier, they would dangle as soon
    // as push_back() reallocates the vector.
    for (CZPosAlignMatch& match : m_found) m_matches.Add(&match);
    ZResolveMatches(&m_matches);
    // Runs on the resolved matches, since it tests the pose that they give together. The snap
    // state comes last, because it describes the matches that survive both steps.
    DropCollidingMatches();
    UpdateSnapState(info);
}

// Compares the change count with the one stored by PlaceSources(). It notices changes of the
// moving object, but not of the candidates.
bool CZPosAligner::IsOutdated() const {
    const CZObject* object = GetMovingObject();
    return object && object->GetKS() && object->GetKS()->GetChangeCount() != m_searchedPose;
}

// Builds the snap geometry of the moving object at its present place.
CZMacroObjectInfo* CZPosAligner::PlaceSources() {
    CZObject* object = GetMovingObject();
    if (!object || !object->GetKS()) return nullptr;
    CZBox3D box;
    object->GetLocalBBox(kZBoxObstacles, &box);
    m_searchedPose = object->GetKS()->GetChangeCount();
    // The centre of the obstacle box, taken from local to world coordinates. All turns of the
    // matches are about this point, which needn't be the object's position.
    m_pivot = box.GetCenter();
    object->GetKS()->TransformPointInPlace(&m_pivot);
    CZMacroObjectInfo* info = object->GetMacroObjectInfo();
    if (info) info->ForEachSnapItem(&box);
    return info;
}

// Most candidates are out of reach of every source. They only cost one comparison per entry.
void CZPosAligner::CollectTargetsInReach(const std::vector<Source>& sources, bool stickyTargetsOnly) {
    m_targets.clear();
    if (sources.empty()) return;
    CZBox3D bounds;
    // One box around all sources and the largest reach give a coarse test that can't lose a target
    // some source could reach. FindMatches() repeats it for each pair with the source's own bounds
    // and reach.
    float reach = 0;
    for (const Source& source : sources) {
        bounds.Union(source.definition->GetBounds());
        reach = std::max(reach, source.reach);
    }

    for (int i = 0; i < int(m_candidates.size()); i++) {
        const CZObject* object = GetCandidate(i);
        // The candidate may be gone by now, or be the moving object itself, which must not snap to
        // its own features.
        if (!object || object == GetMovingObject()) continue;
        const CZMacroObjectInfo* info = object->GetMacroObjectInfo();
        for (int entry = 0; info && entry < info->GetTargetCount(); entry++) {
            const CZSnapDefinition* definition = info->GetTarget(entry);
            if ((stickyTargetsOnly && !definition->HasFlag(kZSnapFlagSticky)) ||
                bounds.IsSeparatedBy(definition->GetBounds(), reach))
                continue;
            m_targets.push_back({definition, i, entry});
        }
    }
}

// The parts of a match that are the same for all features of the two entries.
CZPosAlignMatch CZPosAligner::DescribeMatch(EZMatchKind kind, const Source& source, const Target& target) {
    // Whether a match is mandatory depends on the source alone. The sticky flag is left to the
    // callers, and MatchLines() doesn't set it, so lines give no sticky info.
    CZPosAlignMatch match;
    match.kind = kind;
    match.sourceEntry = source.entry;
    match.targetObject = target.object;
    match.targetEntry = target.entry;
    match.mandatory = source.definition->HasFlag(kZSnapFlagMandatory);
    match.snapDistance = source.definition->GetDistance(kZParamSnapDist);
    match.unsnapDistance = source.definition->GetDistance(kZParamSnapUnsnapDist);
    return match;
}

// Of all pairs of points in the search, only the nearest becomes a match.
void CZPosAligner::MatchPoints(const Source& source, const Target& target) {
    CZPosAlignMatch match = DescribeMatch(kZMatchPointOnPoint, source, target);
    match.contributes = true;
    match.sticky = target.definition->HasFlag(kZSnapFlagSticky);
    // Distances are compared squared, which saves the roots: a snap distance of 0.5 gives a limit
    // of 0.25.
    const float limit = match.mandatory ? FLT_MAX : match.snapDistance * match.snapDistance;
    for (int i = 0; i < source.definition->GetPointCount(); i++) {
        const CZVector3& from = source.definition->GetPoint(i);
        for (int j = 0; j < target.definition->GetPointCount(); j++) {
            const CZVector3& to = target.definition->GetPoint(j);
            const float squared = (to - from).LengthSquared();
            // m_nearest is kept across calls, so a pair must beat those of earlier entries as
            // well. After a pair 0.3 apart it is 0.09, and one 0.4 apart with 0.16 is passed over.
            // Of equal pairs the first stays. Written as a negation, the test also skips a
            // distance that is NaN.
            if (!(squared <= limit && squared < m_nearest)) continue;
            m_nearest = squared;
            match.sourceElement = i;
            match.targetElement = j;
            match.sourcePoint = from;
            match.targetPoint = to;
            // Also sets offsetLength, which the next line reads.
            match.SetOffset(to - from, m_matches.tolerance);
            match.distance = match.offsetLength;
            m_pointMatch = match;
        }
    }
}

void CZPosAligner::MatchLines(const Source& source, const Target& target) {
    // Unlike points, each point and segment within the limits gives a match of its own. The same
    // variable serves all of them, so whatever differs is set again before it is copied into
    // m_found.
    CZPosAlignMatch match = DescribeMatch(kZMatchPointOnLine, source, target);
    const float range = source.definition->GetDistance(kZParamSnapDistRange);
    for (int i = 0; i < source.definition->GetPointCount(); i++) {
        match.sourceElement = i;
        match.sourcePoint = source.definition->GetPoint(i);
        for (int j = 0; j < target.definition->GetSegmentCount(); j++) {
            const CZLine& segment = target.definition->GetSegment(j);
            match.targetElement = j;
            match.targetPoint = segment.GetMidpoint();
            // The range is measured to the middle of the segment: with a range of 2, a middle 3
            // away is skipped, as 9 > 4, even if an end is near.
            if (!match.mandatory && (match.sourcePoint - match.targetPoint).LengthSquared() > range * range)
                continue;
            float parameter;
            CZVector3 closest;
            match.distance = std::sqrt(segment.ClosestPointParam(match.sourcePoint, &parameter, &closest));
            if (!match.mandatory && match.distance > match.snapDistance) continue;

            // The resolver takes dot products with this direction as cosines and lengths, so it
            // must have unit length.
            match.direction.SetNormalized(segment.GetDirection());
            match.SetOffset(closest - match.sourcePoint, m_matches.tolerance);
            // A parameter outside 0 to 1 means that the closest point is on the extension of the
            // segment. The match still aligns the object, but the features don't touch.
            match.contributes = parameter >= 0 && parameter <= 1;
            m_found.push_back(match);
        }
    }
}

void CZPosAligner::MatchFaces(const Source& source, const Target& target) {
    const CZQuad3D *from = source.definition->GetFace(), *to = target.definition->GetFace();
    if (!from || !to) return;
    CZPosAlignMatch match = DescribeMatch(kZMatchFaceOnFace, source, target);
    match.distance = std::sqrt(from->QuadDistanceSquared(*to));
    if (!match.mandatory && match.distance > match.snapDistance) return;

    // Together with the target object this identifies the face, so that the resolver can refuse
    // two matches onto the same one.
    match.targetFace = target.definition->GetEnumParam(kZParamSnapFace);
    match.sourcePoint = from->centre;
    match.targetPoint = to->centre;
    match.direction = to->plane.normal;
    // Such a match turns the object, but its offset is ignored in the correction, so the faces
    // needn't meet and it doesn't contribute.
    match.orientationOnly = source.definition->HasFlag(kZSnapFlagOriOnly);
    match.contributes = !match.orientationOnly;
    match.sticky = target.definition->HasFlag(kZSnapFlagSticky);
    AlignFaces(*from, *to, &match);
    m_found.push_back(match);
}

// ---- Face onto face

// Finds the rotation that makes one normal point against another. When they are parallel already, the face is
// either left as it is or turned over, if possible about an upright axis.
static void TurnAgainst(const CZVector3& normal, const CZVector3& target, CZOrientation* rotation) {
    const CZVector3 wanted = -target;
    const float along = normal.Dot(wanted);
    // The cosine is near 1 or -1 for parallel normals. For opposite vectors the axis of the
    // rotation between them is undefined, so that case is handled below.
    if (std::fabs(std::fabs(along) - 1) >= 1e-5f) return rotation->SetRotationBetween(normal, wanted);
    if (along > 0) return rotation->SetIdentity();
    for (const int axis : {2, 1, 0}) {
        // A half turn reverses a vector if the axis is perpendicular to it. The z axis is tried
        // first: for (1, 0, 0) it fits, for (0, 0, 1) the y axis is taken instead.
        if (std::fabs(wanted[axis]) >= 1e-4f) continue;
        CZVector3 about;
        about[axis] = 1;
        return rotation->SetAxisAngle(about, kZPi);
    }
    rotation->SetRotationBetween(normal, wanted);
}

// Adds a turn about the normal if it aligns the edges of the faces.
static void AlignEdges(const CZQuad3D& source, const CZQuad3D& target, CZOrientation* rotation) {
    const CZOrientation sourceFrame = ZOrientationFromNormalAndEdge(source);
    const CZOrientation targetFrame = ZOrientationFromNormalAndEdge(target);
    // The edge is compared after the turn against the target, so TurnAgainst() must have run
    // first.
    const CZVector3 edge = rotation->Rotate(sourceFrame.GetXAxis());
    const CZVector3 x = targetFrame.GetXAxis(), y = targetFrame.GetYAxis(), back = -target.plane.normal;
    const float alongX = edge.Dot(x), alongY = edge.Dot(y);
    CZOrientation wanted;
    if (std::fabs(alongX) >= kNearlyInLine) {
        const float sign = alongX > 0 ? 1.0f : -1.0f;
        // The third axis points against the target's normal, so the other two must be mirrored to
        // keep the frame right-handed: y is negated here, and x and y are swapped in the other
        // case. With alongX = -0.9999 the axes become -x, y and back.
        wanted.SetAxes(x * sign, y * -sign, back);
    } else if (std::fabs(alongY) >= kNearlyInLine) {
        const float sign = alongY > 0 ? 1.0f : -1.0f;
        wanted.SetAxes(y * sign, x * sign, back);
    } else {
        // The edges are too far from any multiple of 90 degrees, so the faces are just laid flush.
        return;
    }
    // Replaces the rotation by the whole way from the unturned source frame to the wanted one,
    // which includes the turn against the target.
    rotation->SetRelative(wanted, sourceFrame);
}

void CZPosAligner::AlignFaces(const CZQuad3D& source, const CZQuad3D& target, CZPosAlignMatch* match) {
    CZOrientation rotation;
    TurnAgainst(source.plane.normal, target.plane.normal, &rotation);
    AlignEdges(source, target, &rotation);
    // A tiny turn is stored as none. The offset below must therefore use the rotation of the
    // match, not the local one, or it would fit a pose the object doesn't get.
    match->SetRotation(rotation);

    // Move the turned face onto the plane of the other one.
    const CZVector3& normal = target.plane.normal;
    const CZVector3 centre = match->rotation.RotateAbout(source.centre, m_pivot);
    // Signed: with the normal along z, a target at z = 5 and the turned centre at z = 3, the gap
    // is 2 and the face moves up by 2.
    const float gap = (target.centre - centre).Dot(normal);

    // Move it along the plane until it lies within the other face. Both must run counter-clockwise for this.
    const CZOrientation frame = ZOrientationFromNormalAndEdge(target);
    CZVector3 moving[4], border[4], push;
    for (int i = 0; i < 4; i++) {
        // The turned face looks the opposite way, so its corners are taken in reverse order to run
        // round like those of the target.
        const CZVector3 corner = match->rotation.RotateAbout(source.corners[3 - i], m_pivot);
        moving[i] = frame.InverseRotate(corner - target.centre);
        border[i] = frame.InverseRotate(target.corners[i] - target.centre);
        // In the target's frame the plane is z = 0, which leaves a problem in two dimensions. The
        // gap covers the rest.
        moving[i].z = border[i].z = 0;
    }
    const float size = (source.corners[2] - source.corners[0]).Length();
    m_collider.ComputePushOut(moving, 4, size, border, 4, &push);
    match->SetOffset(frame.Rotate(push) + normal * gap, m_matches.tolerance);
}

// ---- After the search

void CZPosAligner::DropCollidingMatches() {
    if (!m_collisionSet || m_collisionSet->GetObstacleCount() == 0) return;
    const int index = m_collisionSet->FindMoving(GetMovingObject());
    if (index < 0) return;

    while (m_matches.GetCount() > 0) {
        CZVector3 position;
        CZOrientation orientation;
        bool moved, turned;
        GetSnappedPose(&position, &moved, &orientation, &turned);
        // The remaining matches leave the object where it is, so there is no snapped pose to test.
        if (!moved && !turned) return;
        m_collisionSet->PlaceMoving(index, position, orientation);
        if (!m_collisionSet->Collides()) return;

        // Drops the last match that isn't mandatory, or the very last if all are. With mandatory,
        // optional, mandatory the middle one goes. Each round removes one match, so the loop ends.
        int dropped = m_matches.GetCount() - 1;
        while (dropped > 0 && m_matches[dropped]->mandatory) dropped--;
        if (m_matches[dropped]->mandatory) dropped = m_matches.GetCount() - 1;
        m_matches.RemoveAt(dropped);
    }
}

void CZPosAligner::UpdateSnapState(const CZMacroObjectInfo* info) {
    const bool wasUnmet = m_mandatoryUnmet;
    m_mandatoryUnmet = false;
    for (int i = 0; info && i < info->GetSourceCount(); i++) {
        const auto belongsToEntry = [i](const CZPosAlignMatch* match) { return match->sourceEntry == i; };
        if (info->GetSource(i)->HasFlag(kZSnapFlagMandatory) &&
            std::none_of(m_matches.begin(), m_matches.end(), belongsToEntry))
            m_mandatoryUnmet = true;
    }

    CZString key;
    for (const CZPosAlignMatch* match : m_matches) {
        // Five ints of up to 11 characters, 7 other characters and the terminator need 63, so
        // nothing is cut off.
        char text[80];
        snprintf(text, sizeof text, "%s0.%d.%d:%d.%d.%d", key.HasText() ? " " : "", match->sourceEntry,
                 match->sourceElement, match->targetObject, match->targetEntry, match->targetElement);
        key.Append(text);
    }
    // The key holds entries and elements, not positions, so sliding along the same segment is no
    // change, while another match or order is. As long as a mandatory source stays unmet,
    // different matches aren't reported.
    m_snapStateChanged = m_mandatoryUnmet != wasUnmet ||
                         (!m_mandatoryUnmet && ZCompareStrings(key.c_str(), m_matchKey.c_str()) != 0);
    m_matchKey.Swap(&key);
}

// ---- The correction

void CZPosAligner::GetSnapCorrection(CZSnapCorrection* correction) const {
    *correction = {};
    correction->pivot = m_pivot;

    // The independent directions in which matches move the object. The normals of faces come first.
    CZVector3 directions[3];
    int count = 0;
    for (const CZPosAlignMatch* match : m_matches)
        if (match->kind == kZMatchFaceOnFace) ZAddToOrthonormalBasis(match->direction, directions, &count);
    for (const CZPosAlignMatch* match : m_matches)
        if (match->active && !match->orientationOnly)
            ZAddToOrthonormalBasis(match->offset, directions, &count);
    // Two directions are completed to a full basis, so that no part of an offset is lost.
    if (count == 2) directions[count++].SetCross(directions[0], directions[1]);

    float parts[3] = {};
    bool taken[3] = {};
    for (const CZPosAlignMatch* match : m_matches) {
        // The first turn serves for all, since the resolver keeps just one group of faces with
        // compatible turns.
        if (match->rotates && !correction->hasRotation) {
            correction->hasRotation = true;
            correction->rotation.Set(match->rotation);
        }
        if (!match->active || match->orientationOnly) continue;

        // The best match that moves the object along a direction determines the distance.
        for (int i = 0; i < count; i++) {
            const float part = match->offset.Dot(directions[i]);
            const bool isMove = std::fabs(part) >= m_matches.tolerance;
            // The first match sets a direction, and a later one replaces it if that was no real
            // move but its own is. With a tolerance of 0.01, offsets (0.2, 0, 0) and (0.2, 0.5, 0)
            // give (0.2, 0.5, 0). Adding them would move the object twice along x.
            if (taken[i] && !(isMove && std::fabs(parts[i]) < m_matches.tolerance)) continue;
            parts[i] = part;
            correction->hasTranslation = taken[i] = true;
        }
    }
    for (int i = 0; i < count; i++) correction->translation += directions[i] * parts[i];
}

// Without an object or its KS both flags are false and the pose is left unset, so callers must
// check the flags before they use it.
void CZPosAligner::GetSnappedPose(CZVector3* position, bool* moved, CZOrientation* orientation,
                                  bool* turned) const {
    *moved = *turned = false;
    const CZObject* object = GetMovingObject();
    if (!object || !object->GetKS()) return;
    *position = object->GetKS()->GetPosition();
    orientation->Set(object->GetKS()->GetOrientation());

    CZSnapCorrection correction;
    GetSnapCorrection(&correction);
    *turned = correction.hasRotation;
    if (correction.hasRotation) {
        orientation->PreMultiplyBy(correction.rotation);
        *moved = !position->Equals(correction.pivot);
        // The turn comes before the translation, because the offsets were measured from the turned
        // faces. A position at the pivot isn't changed by the turn.
        if (*moved) *position = correction.rotation.RotateAbout(*position, correction.pivot);
    }
    if (correction.hasTranslation) {
        *moved = true;
        *position += correction.translation;
    }
}

void CZPosAligner::GetSnapResult(bool withStickyInfo, CZSnapResult* result) const {
    result->Clear();
    CZVector3 position;
    CZOrientation orientation;
    bool moved, turned;
    GetSnappedPose(&position, &moved, &orientation, &turned);
    if (moved) result->SetPosition(position);
    if (turned) result->SetOrientation(orientation);
    if (!withStickyInfo) return;

    const CZObject* moving = GetMovingObject();
    // The matches are in order of precedence, and the first that really touches a sticky target
    // supplies the info.
    for (const CZPosAlignMatch* match : m_matches) {
        CZObject* target = GetCandidate(match->targetObject);
        if (!match->contributes || !match->sticky || !target) continue;
        if (moving && moving->HasAncestor(target)) continue;  // it moves along anyway
        result->SetStickyInfo({match->kind == kZMatchFaceOnFace ? kZClassContourCns : kZClassPoseCns, target,
                               match->targetFace, match->snapDistance, match->unsnapDistance});
        return;
    }
}
