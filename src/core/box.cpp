/*
 * Does the geometry of axis-aligned boxes: growing, comparing, clipping rays and finding corners,
 * edges and faces. The corner and face functions share one numbering, in which a bit of the corner
 * index selects the maximum on its axis, and face modulo 3 is the axis of the normal. An empty box
 * still holds numbers in its corners, so code that combines boxes tests for emptiness before it
 * uses them.
 */
#include "core/box.h"

#include "core/persist_context.h"
#include "core/rt_ray.h"

void CZBox3D::Union(const CZBox3D& other) {
    // Without this, the placeholder corners of an empty box would be added as if they were real
    // points.
    if (other.IsEmpty()) return;
    Extend(other.min);
    Extend(other.max);
}

void CZBox3D::SetScaledAboutCenter(const CZBox3D& source, float growth) {
    if (source.IsEmpty() || growth <= -1) return Clear();
    // Reach is the distance from each old side to the opposite new one. For 0 to 10 and a growth
    // of 0.2 it is 11, which gives -1 to 11. At a growth of -1 the box would shrink to its centre,
    // and below that turn inside out.
    CZVector3 reach = (source.max - source.min) * (growth / 2 + 1);
    *this = {source.max - reach, source.min + reach};
}

void CZBox3D::GetExtents(float* width, float* height, float* depth) const {
    CZVector3 size = GetSize();
    *width = size.x;
    *height = size.y;
    *depth = size.z;
}

void CZBox3D::GetCorners(CZVector3 corners[8]) const {
    for (int i = 0; i < 8; i++) corners[i] = GetCorner(i);
}

void CZBox3D::GetFaceCorners(int face, CZVector3 corners[4]) const {
    // Neighbours in a row differ in one bit, so each row walks round its face. Rows 0 to 2 have
    // the bit of their axis set in all corners, rows 3 to 5 have it clear.
    static constexpr int kCorners[6][4] = {{1, 3, 7, 5}, {2, 6, 7, 3}, {4, 5, 7, 6},
                                           {0, 4, 6, 2}, {0, 1, 5, 4}, {0, 2, 3, 1}};
    for (int i = 0; i < 4; i++) corners[i] = GetCorner(kCorners[face][i]);
}

void CZBox3D::GetFaceEdges(int face, int axis, CZVector3 corners[4]) const {
    // Each row holds two edges as pairs. Face 0 with axis 1 gives 5-7 and 1-3, which differ in bit
    // 1 and so run along y; with axis 0, its own normal, it gives edges along z.
    static constexpr int kCorners[6][3][4] = {
        {{1, 5, 3, 7}, {5, 7, 1, 3}, {1, 5, 3, 7}}, {{6, 7, 2, 3}, {2, 6, 3, 7}, {2, 6, 3, 7}},
        {{4, 5, 6, 7}, {4, 6, 5, 7}, {4, 6, 5, 7}}, {{0, 4, 2, 6}, {0, 2, 4, 6}, {0, 4, 2, 6}},
        {{0, 1, 4, 5}, {0, 4, 1, 5}, {0, 4, 1, 5}}, {{0, 1, 2, 3}, {0, 2, 1, 3}, {0, 2, 1, 3}}};
    for (int i = 0; i < 4; i++) corners[i] = GetCorner(kCorners[face][axis % 3][i]);
}

bool CZBox3D::GetSharedEdge(int faceA, int faceB, CZVector3 ends[2]) const {
    int axisA = faceA % 3, axisB = faceB % 3;
    if (axisA == axisB) return false;
    // Both ends lie on the two faces, and differ on the third axis.
    int corner = (faceA < 3 ? 1 << axisA : 0) | (faceB < 3 ? 1 << axisB : 0);
    ends[0] = GetCorner(corner);
    // The axes add up to 3, which yields the third one. Faces 0 (+x) and 5 (-z) give corner 1 and
    // axis 1, so the edge runs from corner 1 to corner 3.
    ends[1] = GetCorner(corner | 1 << (3 - axisA - axisB));
    return true;
}

bool CZBox3D::Contains(const CZVector3& p) const {
    return !IsEmpty() && min.x <= p.x && p.x <= max.x && min.y <= p.y && p.y <= max.y && min.z <= p.z &&
           p.z <= max.z;
}

bool CZBox3D::Intersects(const CZBox3D& other) const {
    return OverlapsBy(other, 0);
}

bool CZBox3D::OverlapsBy(const CZBox3D& other, float margin) const {
    if (IsEmpty() || other.IsEmpty()) return false;
    for (int i = 0; i < 3; i++) {
        // Written as a negation so that a NaN counts as no overlap.
        if (!(other.max[i] >= min[i] + margin && other.min[i] <= max[i] - margin)) return false;
    }
    return true;
}

bool CZBox3D::IsSeparatedBy(const CZBox3D& other, float margin) const {
    if (IsEmpty()) return false;
    for (int i = 0; i < 3; i++) {
        // A gap equal to the margin doesn't separate: with a maximum of 1, a minimum of 3 and a
        // margin of 2, the answer is no.
        if (min[i] > other.max[i] + margin || max[i] < other.min[i] - margin) return true;
    }
    return false;
}

CZVector3 CZBox3D::GetGaps(const CZBox3D& other) const {
    CZVector3 gaps;
    if (IsEmpty() || other.IsEmpty()) return gaps;
    for (int i = 0; i < 3; i++) {
        // The distances are unsigned, so overlapping boxes give positive values too: 0 to 4
        // against 3 to 9 gives 1, and against 6 to 9 gives 2.
        gaps[i] = std::min(std::abs(max[i] - other.min[i]), std::abs(min[i] - other.max[i]));
    }
    return gaps;
}

bool CZBox3D::NearlyEquals(const CZBox3D& other, float tolerance) const {
    if (IsEmpty() || other.IsEmpty()) return IsEmpty() == other.IsEmpty();
    return min.NearlyEquals(other.min, tolerance) && max.NearlyEquals(other.max, tolerance);
}

bool CZBox3D::NearlyEqualsRelative(const CZBox3D& other, float tolerance) const {
    if (IsEmpty() || other.IsEmpty()) return IsEmpty() == other.IsEmpty();
    return min.NearlyEqualsRelative(other.min, tolerance) && max.NearlyEqualsRelative(other.max, tolerance);
}

// Narrows the ray's interval by the two planes of each axis in turn; the ray misses once the
// interval is empty. The exit face is that of the last plane to shorten the far end, so 7 remains
// if the ray's own limit comes first.
bool CZBox3D::IntersectRay(const CZRTRay& ray, float* enter, float* exit, int* exitFace) const {
    float from = ray.nearLimit, to = ray.farLimit;
    int face = 7;
    for (int i = 0; i < 3; i++) {
        // The ray crosses the two planes of the axis in the order of its direction.
        float inverse = ray.inverseDirection[i];
        bool forward = inverse >= 0;
        // A NaN product, as from zero times infinity, fails the comparisons below, so that plane
        // doesn't clip.
        float t0 = ((forward ? min : max)[i] - ray.origin[i]) * inverse;
        float t1 = ((forward ? max : min)[i] - ray.origin[i]) * inverse;
        if (t0 > from) from = t0;
        if (t1 < to) {
            to = t1;
            face = forward ? i : i + 3;
        }
        if (from > to) return false;
    }
    *enter = from;
    *exit = to;
    if (exitFace) *exitFace = face;
    return true;
}

int CZBox3D::Read(CZIStream& stream) {
    int status = min.Read(stream);
    return ZFailed(status) ? status : max.Read(stream);
}

int CZBox3D::Write(CZOStream& stream) const {
    int status = min.Write(stream);
    return ZFailed(status) ? status : max.Write(stream);
}

CZVector3 ZGetBoxFaceNormal(int face) {
    CZVector3 normal;
    // Face 4 gives axis 1 and -1, thus -y.
    normal[face % 3] = face < 3 ? 1 : -1;
    return normal;
}

int ZFindBoxFace(const CZVector3& normal) {
    int face = 0;
    while (face < 6 && !normal.NearlyEquals(ZGetBoxFaceNormal(face), 0.001f)) face++;
    return face;
}
