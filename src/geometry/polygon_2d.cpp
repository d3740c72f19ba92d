/*
 * Decides how corners turn, whether points are inside, where lines and edges meet and what is
 * nearest, with no state kept between calls. The corner tests rest on the sign of ZOrientation2D,
 * which works in double. Crossings come in two chains: ZPolygonsIntersect goes through
 * ZIntersectSegmentWithPolygon down to ZIntersectSegments2D, while both edge searches share
 * FindEdgeHit, which gets candidates from ZIntersectLines2D and ranks them. The triangle functions
 * at the end work in space, and a recorded ray hit shortens the ray for the triangles tested after
 * it.
 */
#include "geometry/polygon_2d.h"

#include <algorithm>
#include <cmath>

#include "core/orientation.h"
#include "core/plane_and_lines.h"
#include "core/polygon_math.h"
#include "core/rt_ray.h"

// Two directions count as parallel when the square of their cross product is below this, relative to their
// lengths.
constexpr double kParallel = 3e-10;
// Unlike kParallel, this is an absolute limit in the units of the coordinates; shorter segments
// count as having no direction.
constexpr float kNoLength = 1e-4f;

namespace {

// A vector in the plane, in double precision.
struct Vector {
    double x;
    double y;

    Vector(double newX, double newY) : x(newX), y(newY) {}
    // Subtracting in double keeps the digits of close points far from the origin.
    Vector(const CZVector3& from, const CZVector3& to) : x(double(to.x) - from.x), y(double(to.y) - from.y) {}
    double Dot(const Vector& v) const { return x * v.x + y * v.y; }
    double Cross(const Vector& v) const { return x * v.y - y * v.x; }
    double LengthSquared() const { return Dot(*this); }
    bool IsNearlyZero() const { return std::abs(x) < kNoLength && std::abs(y) < kNoLength; }
    // The comparison is one of squared sines, so the limit is a sine of about 0.000017. A zero
    // vector counts as parallel to everything; the crossing functions need that when w is zero
    // because both lines start at the same point.
    bool IsParallelTo(const Vector& v) const {
        const double cross = Cross(v);
        return cross * cross <= kParallel * LengthSquared() * v.LengthSquared();
    }
};

CZVector3 Flat(const CZVector3& p) {
    return {p.x, p.y, 0};
}

}  // namespace

// ---- Corners and ears

int ZOrientation2D(const CZVector2& a, const CZVector2& b, const CZVector2& c) {
    // This is the cross product of b - a and c - a with its sign turned round: (0,0), (1,0), (0,1)
    // gives (0 - 1) * (1 - 0) - 0 = -1.
    const double turn = (double(a.y) - c.y) * (double(b.x) - a.x) - (double(b.y) - a.y) * (double(a.x) - c.x);
    return turn > 0 ? 1 : turn < 0 ? -1 : 0;
}

bool ZCornerTest(const CZVector2& corner, const CZVector2& previous, const CZVector2& next, bool clockwise) {
    // Putting the corner before its neighbours flips the sign. Corner (1,0) between (0,0) and
    // (1,1), convex in a counter-clockwise square, gives 1, so -1 is reflex there.
    const int orientation = ZOrientation2D(corner, previous, next);
    return orientation == 0 || orientation == (clockwise ? 1 : -1);
}

bool ZIsEar(const CZVector2* points, int corner, int previous, int next, const int* reflexCorners,
            int reflexCount, bool clockwise) {
    // Without reflex corners the polygon is convex and the corner isn't tested, so the caller's
    // list must be up to date.
    if (reflexCount == 0) return true;
    const CZVector2& a = points[previous];
    const CZVector2& b = points[corner];
    const CZVector2& c = points[next];
    if (ZCornerTest(b, a, c, clockwise)) return false;

    // Reflex corners on the border of the triangle block it, too; otherwise, the rest of the polygon could be
    // left without an ear. Orientations are exact for points in line, unlike their weights in the triangle.
    const int turn = ZOrientation2D(a, b, c);
    auto isOutside = [turn](const CZVector2& from, const CZVector2& to, const CZVector2& p) {
        return ZOrientation2D(from, to, p) == -turn;
    };
    for (int i = 0; i < reflexCount; i++) {
        const int other = reflexCorners[i];
        if (other == previous || other == next) continue;

        // Where a hole is joined to its contour, two corners coincide; they don't block each other.
        const CZVector2& p = points[other];
        if (p.Equals(a) || p.Equals(b) || p.Equals(c)) continue;
        if (!isOutside(a, b, p) && !isOutside(b, c, p) && !isOutside(c, a, p)) return false;
    }
    return true;
}

void ZProjectPolygonTo2D(int count, const CZVector3* points, const CZVector3& normal, CZVector2* projected,
                         bool* clockwise) {
    *clockwise = false;
    if (count < 1) return;

    // Turn the normal up.
    const CZMatrix3 matrix = CZOrientation::Between(normal, {0, 0, 1}).GetMatrix();
    int extreme = 0;
    for (int i = 0; i < count; i++) {
        CZVector3 p;
        p.SetMatrix3Product(matrix, points[i]);
        projected[i] = {p.x, p.y};
        const CZVector2& best = projected[extreme];
        // Among equal x the smallest y wins. Otherwise the choice could fall on a straight corner
        // in the middle of a vertical side, which shows no direction.
        if (p.x < best.x || (p.x == best.x && p.y < best.y)) extreme = i;
    }

    // The outermost corner is convex, so its direction is that of the polygon.
    *clockwise = ZOrientation2D(projected[extreme], projected[(extreme + count - 1) % count],
                                projected[(extreme + 1) % count]) == -1;
}

// ---- Polygons as a whole

void ZPointsCentroid(int count, const CZVector3* points, CZVector3* centroid) {
    double x = 0, y = 0, z = 0;
    for (int i = 0; i < count; i++) {
        x += points[i].x;
        y += points[i].y;
        z += points[i].z;
    }
    *centroid = count > 0 ? CZVector3(float(x / count), float(y / count), float(z / count)) : CZVector3();
}

void ZReversePointOrder(CZVector3* points, int count) {
    if (count > 0) std::reverse(points, points + count);
}

bool ZIsPolygonCounterClockwise(const CZVector3* points, int count, float size) {
    if (count < 1) return false;
    // The terms add up to twice the signed area. The square (0,0), (1,0), (1,1), (0,1) gives 2,
    // doubled to 4, so it passes for sizes up to 2. Terms of each sign are summed apart, so that
    // they cancel just once, at the end.
    double positive = 0, negative = 0;
    for (int i = 0; i < count; i++) {
        const CZVector3& p = points[i];
        const CZVector3& q = points[(i + 1) % count];
        for (double term : {double(p.x) * q.y, -double(p.y) * q.x}) (term < 0 ? negative : positive) += term;
    }
    return 2 * (positive + negative) >= double(size) * size;
}

bool ZComputePolygonCornerNormal(const CZVector3* points, int count, int corner, CZVector3* normal) {
    if (count < 1) return false;
    const CZVector3& p = points[corner];
    // In a counter-clockwise polygon this points towards the viewer at a convex corner and away at
    // a reflex one. It is zero when the corner and its neighbours are in line or coincide.
    normal->SetCross(points[(corner + 1) % count] - p, points[(corner + count - 1) % count] - p);
    if (normal->IsZero()) return false;
    normal->Normalize();
    return true;
}

int ZClassifyPointInPolygon(const CZVector3& point, const CZVector3* polygon, int count) {
    if (count < 1) return kZPointNoPolygon;
    bool inside = false;
    for (int i = 0; i < count; i++) {
        const CZVector3& a = polygon[i];
        const CZVector3& b = polygon[(i + 1) % count];
        if (a.x == point.x && a.y == point.y) return kZPointOnBorder;

        // A horizontal edge is touched or passed; any other edge is crossed when its ends lie on different
        // sides.
        if (a.y == point.y && b.y == point.y) {
            if ((a.x < point.x) != (b.x < point.x)) return kZPointOnBorder;
        } else if ((a.y > point.y) != (b.y > point.y)) {
            // An end level with the point counts as below it. A border passing through a corner at
            // this level is therefore crossed once, and a tip there twice or not at all.
            const double side = Vector(a, b).Cross(Vector(a, point));
            if (side == 0) return kZPointOnBorder;
            // Edges crossed to the right of the point flip the result. For (1,1) in a
            // counter-clockwise square from 0 to 2, side is 2 at both upright edges, but just the
            // right one goes up and flips it.
            if ((side > 0) == (b.y > a.y)) inside = !inside;
        }
    }
    return inside ? kZPointInside : kZPointOutside;
}

// ---- Crossings

int ZIntersectLines2D(const CZVector3& point, const CZVector3& direction, const CZVector3& a,
                      const CZVector3& b, float* t, float* s) {
    const Vector d(direction.x, direction.y);
    const Vector e(a, b);
    if (d.IsNearlyZero() || e.IsNearlyZero()) return 0;

    const Vector w(point, a);
    if (!d.IsParallelTo(e)) {
        // Since w = t d - s e, the cross product with e removes s, and that with d removes t. From
        // (0,0) along (1,0), the edge (2,-1) to (2,1) gives cross 2, t = 4 / 2 and s = 1 / 2.
        const double cross = d.Cross(e);
        *t = float(w.Cross(e) / cross);
        *s = float(w.Cross(d) / cross);
        return 1;
    }

    // Parallel: they are collinear, or never meet.
    const Vector wb(point, b);
    // One end on the line is enough, as the edge is parallel to it. Otherwise t and s stay
    // unwritten.
    if (!w.IsParallelTo(d) && !wb.IsParallelTo(d)) return 0;
    const double ta = w.Dot(d) / d.LengthSquared();
    const double tb = wb.Dot(d) / d.LengthSquared();
    // The nearer end is the hit: with a at 3 and b at 1, both t and s become 1.
    if (ta > 0 && tb > 0) {
        *t = float(std::min(ta, tb));
        *s = tb < ta ? 1 : 0;
        return 2;
    }
    if (ta < 0 && tb < 0) {
        *t = float(std::max(ta, tb));
        *s = ta < tb ? 1 : 0;
        return 1;
    }
    *t = 0;
    *s = float(-w.Dot(e) / e.LengthSquared());
    // Here the point lies on the segment. If neither end is ahead, it is at the end of a segment
    // that runs backwards, which gives 1.
    return ta <= 0 && tb <= 0 ? 1 : 2;
}

int ZIntersectSegments2D(const CZVector3& p0, const CZVector3& p1, const CZVector3& q0, const CZVector3& q1,
                         bool allowOverlap, CZSegmentCrossing crossings[2]) {
    const Vector d(p0, p1);
    const Vector e(q0, q1);
    if (d.IsNearlyZero() || e.IsNearlyZero()) return 0;

    const Vector w(p0, q0);
    if (!d.IsParallelTo(e)) {
        const double cross = d.Cross(e);
        const double t = w.Cross(e) / cross;
        const double s = w.Cross(d) / cross;
        if (t < 0 || t > 1 || s < 0 || s > 1) return 0;
        crossings[0] = {float(t), float(s)};
        return 1;
    }
    if (!allowOverlap || (!w.IsParallelTo(d) && !Vector(p0, q1).IsParallelTo(d))) return 0;

    // Express the ends of the shorter segment as parameters of the longer one, and intersect the ranges.
    const bool firstIsLonger = d.LengthSquared() >= e.LengthSquared();
    const Vector& longer = firstIsLonger ? d : e;
    const CZVector3& origin = firstIsLonger ? p0 : q0;
    // For (0,0)-(4,0) and (3,0)-(6,0), the first is longer, u0 is 0.75 and u1 is 1.5. The overlap
    // runs from 0.75 to 1 on the first, which is 0 to 1/3 on the second.
    const double u0 = Vector(origin, firstIsLonger ? q0 : p0).Dot(longer) / longer.LengthSquared();
    const double u1 = Vector(origin, firstIsLonger ? q1 : p1).Dot(longer) / longer.LengthSquared();
    const double low = std::max(0.0, std::min(u0, u1));
    const double high = std::min(1.0, std::max(u0, u1));
    if (low > high) return 0;

    int count = 0;
    for (double onLonger : {low, high}) {
        if (count == 1 && low == high) break;
        const double onShorter = (onLonger - u0) / (u1 - u0);
        crossings[count++] = firstIsLonger ? CZSegmentCrossing{float(onLonger), float(onShorter)}
                                           : CZSegmentCrossing{float(onShorter), float(onLonger)};
    }
    return count;
}

bool ZIntersectSegmentWithPolygon(const CZVector3& start, const CZVector3& end, const CZVector3* polygon,
                                  int count, bool stopAtFirst, bool endsCount, CZVector3* hit,
                                  int* hitCount) {
    double nearest = 0;
    *hitCount = 0;
    for (int i = 0; i < count; i++) {
        CZSegmentCrossing crossings[2];
        if (ZIntersectSegments2D(start, end, polygon[i], polygon[(i + 1) % count], false, crossings) != 1)
            continue;
        const float t = crossings[0].onFirst;
        if (!endsCount && (t <= 0 || t >= 1)) continue;

        // Keep the one nearest to the start.
        const CZVector3 point = start + (end - start) * t;
        const double distance = CZVector3::DistanceSquared(start, point);
        // The first crossing gets in whatever its distance, so with stopAtFirst the hit is the
        // first in the order of the edges, not necessarily the nearest.
        if ((*hitCount)++ == 0 || distance < nearest) {
            nearest = distance;
            *hit = point;
            if (stopAtFirst) break;
        }
    }
    return *hitCount > 0;
}

bool ZPolygonsIntersect(const CZVector3* a, int countA, const CZVector3* b, int countB) {
    if (countA < 2 || countB < 2) return false;
    CZVector3 hit;
    int hitCount;
    for (int i = 0; i < countA; i++) {
        if (ZIntersectSegmentWithPolygon(a[i], a[(i + 1) % countA], b, countB, true, false, &hit, &hitCount))
            return true;
    }
    return false;
}

namespace {

struct EdgeHit {
    int edge = -1;
    float t = 0;
    float s = 0;
    float distance = 0;
    bool within = false;
};

// Whether a crossing is better than the best one so far.
bool IsBetterHit(const EdgeHit& hit, EdgeHit* best, bool ahead) {
    if (best->edge < 0) return true;
    // As soon as one is behind, the larger t wins: 5 beats -1, and -1 beats -4. This goes before
    // the test of within, so being ahead matters more.
    if (ahead && (hit.t < 0 || best->t < 0)) return hit.t > best->t;

    // If both are at the same place, the nearer edge wins. The result counts as within an edge if either
    // crossing is.
    if (ZCompareRelativeF(hit.t, best->t, 0.001f) == 0) {
        best->within |= hit.within;
        return hit.distance < best->distance;
    }
    if (hit.within != best->within) return hit.within;
    return std::abs(hit.t) < std::abs(best->t);
}

float FindEdgeHit(const CZVector3& point, const CZVector3& direction, const CZVector3* polygon, int count,
                  bool ahead, int* edge, float* edgeParameter) {
    EdgeHit best;
    for (int i = 0; i < count; i++) {
        const CZVector3& a = polygon[i];
        const CZVector3& b = polygon[(i + 1) % count];
        EdgeHit hit;
        if (ZIntersectLines2D(point, direction, a, b, &hit.t, &hit.s) == 0) continue;
        hit.edge = i;
        hit.distance = CZSegment(Flat(a), Flat(b)).DistanceSquared(Flat(point));
        hit.within = hit.s >= 0 && hit.s <= 1;
        if (IsBetterHit(hit, &best, ahead)) {
            // This must read best before it is replaced. Where two edges meet, rounding may put s
            // just outside one of them, and the crossing should still count as within.
            hit.within |= best.within && ZCompareRelativeF(hit.t, best.t, 0.001f) == 0;
            best = hit;
        }
    }
    *edge = best.edge;
    *edgeParameter = best.s;
    // Without a crossing this is 0, which is also a valid t, so callers must check the edge.
    return best.t;
}

}  // namespace

float ZFindPolygonEdgeHit(const CZVector3& point, const CZVector3& direction, const CZVector3* polygon,
                          int count, int* edge, float* edgeParameter) {
    return FindEdgeHit(point, direction, polygon, count, false, edge, edgeParameter);
}

float ZFindPolygonEdgeHitAhead(const CZVector3& point, const CZVector3& direction, const CZVector3* polygon,
                               int count, int* edge, float* edgeParameter) {
    return FindEdgeHit(point, direction, polygon, count, true, edge, edgeParameter);
}

bool ZIsDirectionInPolygonCorner(const CZVector3* polygon, int count, int corner,
                                 const CZVector3& direction) {
    if (count < 1) return false;
    const CZVector3& p = polygon[corner];
    const CZVector3 next = polygon[(corner + 1) % count] - p;
    const CZVector3 previous = polygon[(corner + count - 1) % count] - p;
    const CZVector2 toNext(next.x, next.y);
    const CZVector2 toPrevious(previous.x, previous.y);
    if (toNext.LengthSquared() == 0 || toPrevious.LengthSquared() == 0) return true;
    return CZVector2(direction.x, direction.y).ClassifyInSector(toNext, toPrevious) != 1;
}

void ZNearestPointOnPolygon(const CZVector3& point, const CZVector3* polygon, int count, CZVector3* nearest) {
    *nearest = point;
    float best = 0;
    for (int i = 0; i < count; i++) {
        const CZVector3& a = polygon[i];
        const CZVector3& b = polygon[(i + 1) % count];
        float t = 0;
        CZVector3 closest;
        // t is found in the plane but applied to the original edge, so the result gets the edge's
        // z.
        const float distance = CZSegment(Flat(a), Flat(b)).ClosestPointParam(Flat(point), &t, &closest);
        if (i > 0 && distance >= best) continue;
        best = distance;
        *nearest = a + (b - a) * t;
    }
}

// ---- Triangles in space

float ZNearestPointOnTriangleSquared(const CZVector3& point, const CZVector3& a, const CZVector3& b,
                                     const CZVector3& c, const CZVector3& normal, float weights[3]) {
    // The point straight below, if that is inside.
    const float height = normal.Dot(point - a);
    // Receives the weights of b and c; a gets the rest of 1. The normal must have length 1 for
    // height to be a distance.
    float inside[2];
    if (ZPointInTriangle3D(point - normal * height, a, b, c, normal, inside)) {
        weights[0] = 1 - inside[0] - inside[1];
        weights[1] = inside[0];
        weights[2] = inside[1];
        return height * height;
    }

    // Otherwise the nearest point is on an edge.
    const CZVector3* corners[] = {&a, &b, &c};
    float best = 0;
    for (int i = 0; i < 3; i++) {
        float t = 0;
        CZVector3 closest;
        const int next = (i + 1) % 3;
        const float distance = CZSegment(*corners[i], *corners[next]).ClosestPointParam(point, &t, &closest);
        if (i > 0 && distance >= best) continue;
        best = distance;
        // On the edge from c to a, i is 2 and next is 0: c gets 1 - t, a gets t, and b, at (2 + 2)
        // % 3 = 1, gets 0.
        weights[i] = 1 - t;
        weights[next] = t;
        weights[(i + 2) % 3] = 0;
    }
    return best;
}

float ZNearestPointOnTriangle(const CZVector3& point, const CZVector3& a, const CZVector3& b,
                              const CZVector3& c, const CZVector3& normal, float weights[3]) {
    return std::sqrt(ZNearestPointOnTriangleSquared(point, a, b, c, normal, weights));
}

bool ZIntersectRayTriangle(CZRTRay* ray, const CZVector3& a, const CZVector3& b, const CZVector3& c,
                           CZRTPixelHit* hit) {
    const CZVector3 e1 = b - a;
    const CZVector3 e2 = c - a;
    CZVector3 p;
    p.SetCross(ray->direction, e2);
    // This solves origin + distance * direction = a + u e1 + v e2. From (0.25,0.25,1) along
    // (0,0,-1), the triangle (0,0,0), (1,0,0), (0,1,0) gives determinant 1, u = v = 0.25 and
    // distance 1.
    const float determinant = e1.Dot(p);
    if (std::abs(determinant) < kZLeastDeterminant * ray->length) return false;
    const float inverse = 1 / determinant;

    const CZVector3 toOrigin = ray->origin - a;
    const float u = toOrigin.Dot(p) * inverse;
    // The negated form also rejects a u that is not a number.
    if (!(u >= 0 && u <= 1)) return false;
    CZVector3 q;
    q.SetCross(toOrigin, e1);
    const float v = ray->direction.Dot(q) * inverse;
    if (!(v >= 0 && u + v <= 1)) return false;

    const float distance = e2.Dot(q) * inverse;
    if (!(distance > ray->nearLimit && distance < ray->hitDistance)) return false;
    // Without a hit record the ray stays unchanged, and the call just tells whether the triangle
    // is hit within its limits.
    if (hit) {
        ray->hitDistance = distance;
        hit->u = u;
        hit->v = v;
    }
    return true;
}
