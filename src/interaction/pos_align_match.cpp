#include "interaction/pos_align_match.h"

#include <algorithm>
#include <cmath>
#include <vector>

namespace {

// The tolerance for the cosine of parallel and perpendicular directions.
constexpr float kSameDirection = 1e-5f;

bool ArePerpendicular(const CZVector3& a, const CZVector3& b) {
    return std::fabs(a.Dot(b)) < kSameDirection;
}

bool AreParallel(const CZVector3& a, const CZVector3& b) {
    return std::fabs(std::fabs(a.Dot(b)) - 1) < kSameDirection;
}

// The total angle of a rotation, the short way round.
float GetTurn(const CZQuat& q) {
    return 2 * std::atan2(CZVector3(q.x, q.y, q.z).Length(), std::fabs(q.w));
}

bool TurnsAgree(const CZPosAlignMatch& a, const CZPosAlignMatch& b) {
    if (!a.rotates && !b.rotates) return true;
    return GetTurn(ZQuatMultiplyInverse(a.rotation.GetQuat(), b.rotation.GetQuat())) < kZSameTurn;
}

// Whether the match moves the object exactly along the direction.
bool MovesAlong(const CZPosAlignMatch& match, const CZVector3& direction, float tolerance) {
    const float rest = std::fabs(std::fabs(match.offset.Dot(direction)) - match.offsetLength);
    return rest < tolerance * 1.00001f + match.offsetLength * 1e-5f;
}

bool IsNothingOrEqual(const CZVector3& part, const CZVector3& other, float tolerance) {
    return part.IsNearlyZero(tolerance) || part.NearlyEquals(other, tolerance);
}

// The part of the match's offset perpendicular to a direction.
CZVector3 GetOffsetAcross(const CZPosAlignMatch& match, const CZVector3& direction) {
    return match.offset - direction * match.offset.Dot(direction);
}

// Whether a face match either doesn't move the object along the face, or moves it as the other match does.
bool SlidesAlike(const CZPosAlignMatch& face, const CZPosAlignMatch& other, float tolerance) {
    return IsNothingOrEqual(GetOffsetAcross(face, face.direction), GetOffsetAcross(other, face.direction),
                            tolerance);
}

// ---- Compatible pairs: a is of the higher kind

bool LinesGoTogether(const CZPosAlignMatch& a, const CZPosAlignMatch& b, float tolerance) {
    return ArePerpendicular(a.direction, b.direction) &&
           (!a.active || MovesAlong(a, b.direction, tolerance)) &&
           (!b.active || MovesAlong(b, a.direction, tolerance));
}

bool PointGoesWithLine(const CZPosAlignMatch& point, const CZPosAlignMatch& line, float tolerance) {
    if (point.offset.NearlyEquals(line.offset, tolerance)) return true;
    return !line.active && (!point.active || MovesAlong(point, line.direction, tolerance));
}

bool FaceGoesWithPoint(const CZPosAlignMatch& face, const CZPosAlignMatch& point, float tolerance) {
    if (face.rotates) return false;
    if (face.orientationOnly || (!face.active && !point.active)) return true;
    const float normalPart = face.offset.Dot(face.direction);
    return ZNearlyEqual(normalPart, point.offset.Dot(face.direction), tolerance) &&
           SlidesAlike(face, point, tolerance);
}

bool FaceGoesWithLine(const CZPosAlignMatch& face, const CZPosAlignMatch& line, float tolerance) {
    if (face.rotates) return false;
    if (face.orientationOnly || face.offset.NearlyEquals(line.offset, tolerance)) return true;
    const float lineNormalPart = line.offset.Dot(face.direction);
    if (!face.active) return std::fabs(lineNormalPart) < tolerance;

    const float normalPart = face.offset.Dot(face.direction);
    if (!SlidesAlike(face, line, tolerance)) return false;
    return AreParallel(line.direction, face.direction) ||
           (ArePerpendicular(line.direction, face.direction) &&
            ZNearlyEqual(normalPart, lineNormalPart, tolerance));
}

bool GoTogether(const CZPosAlignMatch& a, const CZPosAlignMatch& b, float tolerance) {
    if (a.kind == kZMatchPointOnLine) return LinesGoTogether(a, b, tolerance);
    if (a.kind == kZMatchPointOnPoint) return PointGoesWithLine(a, b, tolerance);
    return b.kind == kZMatchPointOnPoint ? FaceGoesWithPoint(a, b, tolerance)
                                         : FaceGoesWithLine(a, b, tolerance);
}

// ---- Faces

// Whether moving onto one face keeps the object on the other.
bool OffsetAllows(const CZPosAlignMatch& moving, const CZPosAlignMatch& other, float tolerance) {
    if (!moving.active) return true;
    return IsNothingOrEqual(other.direction * moving.offset.Dot(other.direction), other.offset, tolerance);
}

// Whether turning onto one face keeps the object flush with the other.
bool TurnAllows(const CZPosAlignMatch& turning, const CZPosAlignMatch& other) {
    return AreParallel(turning.rotation.GetRotationAxis(), other.direction);
}

bool FacesGoTogether(const CZPosAlignMatch& a, const CZPosAlignMatch& b, float tolerance) {
    if (a.targetObject == b.targetObject && a.targetFace == b.targetFace) return false;
    const bool turnsAgree = TurnsAgree(a, b);
    if (turnsAgree && a.offset.NearlyEquals(b.offset, tolerance)) return true;

    // Otherwise the faces must be like two walls of a corner.
    if (!ArePerpendicular(a.direction, b.direction)) return false;
    if (!a.orientationOnly && !b.orientationOnly &&
        (!OffsetAllows(a, b, tolerance) || !OffsetAllows(b, a, tolerance)))
        return false;
    if (a.rotates && b.rotates) return turnsAgree;
    return (!a.rotates || TurnAllows(a, b)) && (!b.rotates || TurnAllows(b, a));
}

// Sorts the face matches into compatible groups, and keeps only those of the best group.
void ResolveFaces(CZPosAlignMatch** faces, int count, float tolerance) {
    std::vector<CZPosAlignMatch*> unturned;
    for (int i = 0; i < count; i++)
        if (!faces[i]->rotates) unturned.push_back(faces[i]);

    // Each group takes the first remaining match and all that turn the object the same way.
    std::vector<CZFaceToFaceMatchGroup> groups;
    for (int i = 0; i < count; i++) {
        if (!faces[i]) continue;
        const CZPosAlignMatch& first = *faces[i];
        CZFaceToFaceMatchGroup& group = groups.emplace_back();
        for (int j = i; j < count; j++) {
            if (!faces[j] || !TurnsAgree(first, *faces[j]) ||
                (first.rotates && faces[j]->orientationOnly != first.orientationOnly))
                continue;
            group.Offer(faces[j], true, tolerance);
            faces[j] = nullptr;
        }
    }

    // Matches without a turn may also fit into a group that turns about their normal.
    for (CZFaceToFaceMatchGroup& group : groups) {
        if (!group.GetAt(0)->rotates) continue;
        for (CZPosAlignMatch* match : unturned) group.Offer(match, false, tolerance);
    }

    CZFaceToFaceMatchGroupPtrFArray order;
    order.tolerance = tolerance;
    order.Reserve(int(groups.size()));
    for (CZFaceToFaceMatchGroup& group : groups) order.Add(&group);
    order.Sort();
    for (int i = 0; i < order[0]->GetCount(); i++) faces[i] = order[0]->GetAt(i);
}

// ---- Conflicts

// Of two incompatible matches, drops the second, which is worse, unless only that one is mandatory. Checks
// either pairs of the same kind, or pairs of different kinds.
void DropConflicts(CZPosAlignMatch** matches, int count, bool ofOneKind, float tolerance) {
    for (int i = 0; i < count; i++) {
        for (int j = i + 1; j < count && matches[i]; j++) {
            if (!matches[j] || (matches[i]->kind == matches[j]->kind) != ofOneKind ||
                GoTogether(*matches[i], *matches[j], tolerance))
                continue;
            const bool dropsFirst = !matches[i]->mandatory && matches[j]->mandatory;
            matches[dropsFirst ? i : j] = nullptr;
        }
    }
}

void RemoveEmptySlots(CZPosAlignMatchPtrFArray* matches) {
    int kept = 0;
    for (CZPosAlignMatch* match : *matches)
        if (match) (*matches)[kept++] = match;
    while (matches->GetCount() > kept) matches->RemoveAt(matches->GetCount() - 1);
}

}  // namespace

// ---- A match

void CZPosAlignMatch::SetOffset(const CZVector3& newOffset, float tolerance) {
    offset = newOffset;
    offsetLength = offset.Length();
    active = offsetLength >= tolerance;
}

void CZPosAlignMatch::SetRotation(const CZOrientation& newRotation) {
    rotates = GetTurn(newRotation.GetQuat()) >= kZSameTurn;
    rotation.SetIdentity();
    if (rotates) rotation.Set(newRotation);
}

// ---- The order of matches

// Differences below the tolerance count as equal, so that the next criterion decides.
static int CompareDistances(float a, float b, float tolerance) {
    return a == b || ZNearlyEqual(a, b, tolerance) ? 0 : a < b ? -1 : 1;
}

int CZPosAlignMatchPtrFArray::CompareElements(CZPosAlignMatch* const* first,
                                              CZPosAlignMatch* const* second) const {
    const CZPosAlignMatch &a = **first, &b = **second;
    if (a.kind != b.kind) return a.kind > b.kind ? -1 : 1;
    if (a.kind == kZMatchFaceOnFace) {
        if (const int order = CompareDistances(a.distance, b.distance, tolerance)) return order;
        return int(a.orientationOnly) - int(b.orientationOnly);
    }

    if (a.active || b.active)
        if (const int order = CompareDistances(a.offsetLength, b.offsetLength, tolerance)) return order;
    if (const int order = CompareDistances((a.sourcePoint - a.targetPoint).LengthSquared(),
                                           (b.sourcePoint - b.targetPoint).LengthSquared(), toleranceSquared))
        return order;
    return CompareDistances((a.sourcePoint - eye).LengthSquared(), (b.sourcePoint - eye).LengthSquared(), 0);
}

// ---- Groups of faces

void CZFaceToFaceMatchGroup::Offer(CZPosAlignMatch* match, bool replace, float tolerance) {
    if (m_count == kMaxMatches) return;
    const auto conflicts = [&](const CZPosAlignMatch* member) {
        return member->sourceEntry == match->sourceEntry || !FacesGoTogether(*member, *match, tolerance);
    };
    CZPosAlignMatch** end = m_matches + m_count;
    for (CZPosAlignMatch** member = m_matches; member != end; member++) {
        if (!conflicts(*member)) continue;
        const bool isBetter = match->mandatory != (*member)->mandatory
                                  ? match->mandatory
                                  : match->distance < (*member)->distance;
        if (!replace || !isBetter) return;
    }
    m_count = int(std::remove_if(m_matches, end, conflicts) - m_matches);
    m_matches[m_count++] = match;
}

float CZFaceToFaceMatchGroup::GetLargestDistance() const {
    float largest = 0;
    for (int i = 0; i < m_count; i++) largest = std::max(largest, m_matches[i]->distance);
    return largest;
}

int CZFaceToFaceMatchGroupPtrFArray::CompareElements(CZFaceToFaceMatchGroup* const* first,
                                                     CZFaceToFaceMatchGroup* const* second) const {
    const CZFaceToFaceMatchGroup &a = **first, &b = **second;
    if (a.GetCount() != b.GetCount()) return a.GetCount() > b.GetCount() ? -1 : 1;
    if (const int order = CompareDistances(a.GetLargestDistance(), b.GetLargestDistance(), tolerance))
        return order;

    // Prefer groups that also move the object to those that only turn it, then smaller turns.
    const auto onlyTurns = [](const CZPosAlignMatch& match) {
        return match.orientationOnly && match.rotates;
    };
    if (const int order = int(onlyTurns(*a.GetAt(0))) - int(onlyTurns(*b.GetAt(0)))) return order;
    return CompareDistances(GetTurn(a.GetAt(0)->rotation.GetQuat()), GetTurn(b.GetAt(0)->rotation.GetQuat()),
                            0);
}

// ---- All steps

void ZResolveMatches(CZPosAlignMatchPtrFArray* matches) {
    const int count = matches->GetCount();
    if (count < 2) return;
    matches->Sort();

    CZPosAlignMatch** all = matches->GetData();
    const auto firstOf = [&](EZMatchKind kind) {
        return std::find_if(all, all + count, [kind](const CZPosAlignMatch* m) { return m->kind <= kind; });
    };
    CZPosAlignMatch** lines = firstOf(kZMatchPointOnLine);
    const int faceCount = int(firstOf(kZMatchPointOnPoint) - all);
    DropConflicts(lines, int(all + count - lines), true, matches->tolerance);
    if (faceCount > 1) ResolveFaces(all, faceCount, matches->tolerance);
    RemoveEmptySlots(matches);
    DropConflicts(matches->GetData(), matches->GetCount(), false, matches->tolerance);
    RemoveEmptySlots(matches);
}
