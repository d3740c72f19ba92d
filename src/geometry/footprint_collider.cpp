#include "geometry/footprint_collider.h"

#include <algorithm>
#include <cfloat>

#include "geometry/polygon_2d.h"

constexpr float kNoWay = 1e-4f;

// Pushing one corner free can push another one in. Polygons with many corners get one pass only.
constexpr int kMaxPasses = 4;
constexpr int kMaxPointsForPasses = 8;

static CZVector3 Flat(const CZVector3& v) {
    return {v.x, v.y, 0};
}

static CZVector3 NearestOnBorder(const CZVector3& point, const std::vector<CZVector3>& polygon) {
    CZVector3 nearest;
    ZNearestPointOnPolygon(point, polygon.data(), int(polygon.size()), &nearest);
    return nearest;
}

// Finds the first edge that a ray hits, and the point of that edge nearest to the ray's origin.
static bool FindEdgeAhead(const CZVector3& point, const CZVector3& direction,
                          const std::vector<CZVector3>& polygon, CZVector3* nearest) {
    const int count = int(polygon.size());
    int edge;
    float parameter;
    if (ZFindPolygonEdgeHitAhead(point, direction, polygon.data(), count, &edge, &parameter) < 0 || edge < 0)
        return false;
    const CZVector3 ends[] = {polygon[edge], polygon[(edge + 1) % count]};
    ZNearestPointOnPolygon(point, ends, 2, nearest);
    return true;
}

void CZFootprintCollider::Polygon::Classify(int wrongClass, const Polygon& other) {
    const int count = GetCount();
    wrong.resize(count);
    anchors.resize(count);
    // A vertex on the border counts as being on the right side, even if rounding puts it slightly beside it.
    for (int i = 0; i < count; i++)
        wrong[i] = ZClassifyPointInPolygon(points[i], other.points.data(), other.GetCount()) == wrongClass &&
                   !Flat(NearestOnBorder(points[i], other.points) - points[i]).IsNearlyZero(kNoWay);
    for (int i = 0; i < count; i++) {
        const CZVector3 &a = points[i], &b = points[(i + 1) % count];
        int crossings = 0;
        if (wrong[i] != wrong[(i + 1) % count])
            ZIntersectSegmentWithPolygon(a, b, other.points.data(), other.GetCount(), false, true,
                                         &anchors[i], &crossings);
        if (crossings != 1) anchors[i] = (a + b) * 0.5f;
    }
}

// Finds a way out for a vertex: between the two nearest places where the outline leaves the wrong side.
bool CZFootprintCollider::Polygon::FindWayOut(int vertex, CZVector3* direction) const {
    const int count = GetCount();
    int last = vertex, first = vertex;
    for (int i = 0; i < count && wrong[(last + 1) % count]; i++) last = (last + 1) % count;
    for (int i = 0; i < count && wrong[(first + count - 1) % count]; i++) first = (first + count - 1) % count;
    if (wrong[(last + 1) % count]) return false;

    CZVector3 toEnd = Flat(anchors[last] - points[vertex]);
    CZVector3 toStart = Flat(anchors[(first + count - 1) % count] - points[vertex]);
    const float distance = (toEnd.Length() + toStart.Length()) / 2;
    toEnd.Normalize();
    toStart.Normalize();
    *direction = toEnd + toStart;
    if (direction->IsNearlyZero(kNoWay)) return false;
    direction->SetLength(distance);
    return true;
}

void CZFootprintCollider::ComputePushOut(const CZVector3* moving, int movingCount, float size,
                                         const CZVector3* obstacle, int obstacleCount, CZVector3* push) {
    *push = {0, 0, 0};
    if (movingCount < 1 || obstacleCount < 1) return;
    m_obstacle.points.assign(obstacle, obstacle + obstacleCount);
    const int passes = movingCount > kMaxPointsForPasses ? 1 : kMaxPasses;
    for (int i = 0; i < passes; i++) {
        m_moving.points.assign(moving, moving + movingCount);
        for (CZVector3& point : m_moving.points) point += *push;
        CZVector3 step;
        const bool free = Pass(size, &step);
        *push += step;
        if (free || push->IsNearlyZero(kNoWay)) return;
    }
}

// Returns whether the polygon was free already.
bool CZFootprintCollider::Pass(float size, CZVector3* push) {
    *push = {0, 0, 0};
    m_moving.Classify(m_inside ? kZPointOutside : kZPointInside, m_obstacle);
    m_obstacle.Classify(kZPointInside, m_moving);
    const auto wrongCount = std::count(m_moving.wrong.begin(), m_moving.wrong.end(), char(true));
    const auto inMoving = std::count(m_obstacle.wrong.begin(), m_obstacle.wrong.end(), char(true));

    // Use the way of the vertex that has the farthest to go: it frees the others too.
    float longest = 0;
    const auto keepLongest = [&](const CZVector3& way) {
        if (way.LengthSquared() <= longest) return;
        longest = way.LengthSquared();
        *push = way;
    };
    if (wrongCount == m_moving.GetCount()) {
        *push = FindWayForWhole(size, &longest);
    } else {
        for (int i = 0; i < m_moving.GetCount(); i++)
            if (m_moving.wrong[i]) keepLongest(FindWayForVertex(i));
    }
    for (int i = 0; i < m_obstacle.GetCount(); i++)
        if (m_obstacle.wrong[i]) keepLongest(FindWayForCorner(i));

    return wrongCount == 0 && inMoving == 0 &&
           !ZPolygonsIntersect(m_moving.points.data(), m_moving.GetCount(), m_obstacle.points.data(),
                               m_obstacle.GetCount());
}

CZVector3 CZFootprintCollider::FindWayForVertex(int vertex) const {
    const CZVector3& point = m_moving.points[vertex];
    CZVector3 direction, target;
    if (!m_moving.FindWayOut(vertex, &direction) ||
        !FindEdgeAhead(point, direction, m_obstacle.points, &target))
        target = NearestOnBorder(point, m_obstacle.points);
    return Flat(target - point);
}

// With every vertex on the wrong side, moves the whole polygon towards the border nearest to its centre, by
// the distance after which the first vertex reaches it.
CZVector3 CZFootprintCollider::FindWayForWhole(float size, float* squared) const {
    CZVector3 middle;
    ZPointsCentroid(m_moving.GetCount(), m_moving.points.data(), &middle);
    const CZVector3 direction = Flat(NearestOnBorder(middle, m_obstacle.points) - middle);
    float way = 0;
    for (const CZVector3& point : m_moving.points) {
        int edge;
        float onEdge;
        const float s = ZFindPolygonEdgeHit(point, direction, m_obstacle.points.data(), m_obstacle.GetCount(),
                                            &edge, &onEdge);
        if (edge >= 0 && onEdge >= 0 && onEdge <= 1 && s != 0 && (way == 0 || s * s < way * way)) way = s;
    }
    *squared = way * way;
    CZVector3 push = direction * way;
    if (way != 0) push.SetLength(push.Length() + size * 0.001f);
    return push;
}

// A corner of the obstacle is inside the moving polygon: one of the polygon's edges must move to that corner.
CZVector3 CZFootprintCollider::FindWayForCorner(int corner) const {
    const CZVector3& point = m_obstacle.points[corner];
    const auto isWrongWay = [&](const CZVector3& direction) {
        return ZIsDirectionInPolygonCorner(m_obstacle.points.data(), m_obstacle.GetCount(), corner,
                                           direction) == m_inside;
    };
    CZVector3 direction, target;
    if (m_obstacle.FindWayOut(corner, &direction)) {
        if (isWrongWay(direction)) direction = -direction;
        if (FindEdgeAhead(point, direction, m_moving.points, &target)) return Flat(point - target);
    }
    direction = Flat(NearestOnBorder(point, m_moving.points) - point);
    return isWrongWay(direction) ? direction : -direction;
}
