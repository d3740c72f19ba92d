/*
 * Calls plane geometry functions with shapes whose results can be worked out on paper: points,
 * segments and directions against polygons, and a point and a ray against a triangle. Most tests
 * run a table of cases, and several share the square below. Empty polygons are tried as well,
 * since the functions must report them in their own way and not read a corner.
 */
#include "geometry/polygon_2d.h"

#include <cmath>
#include <gtest/gtest.h>

#include "core/rt_ray.h"

namespace {

// The corners run counterclockwise. Edge i starts at corner i, so edge 1 is the side x = 2 and
// edge 3 the side x = 0.
const CZVector3 kSquare[4] = {{0, 0, 0}, {2, 0, 0}, {2, 2, 0}, {0, 2, 0}};

}  // namespace

TEST(Polygon2D, ClassifiesPoints) {
    struct Case {
        CZVector3 point;
        int expected;
    };
    // The notch at (2, 2) puts (2, 3) outside although it is within the bounds. The point with z =
    // 5 counts as inside, so only x and y matter.
    const CZVector3 notched[] = {{0, 0, 0}, {4, 0, 0}, {4, 4, 0}, {2, 2, 0}, {0, 4, 0}};
    for (const Case& c :
         {Case{{1, 1, 5}, kZPointInside}, Case{{2, 3, 0}, kZPointOutside}, Case{{2, 0, 0}, kZPointOnBorder},
          Case{{4, 4, 0}, kZPointOnBorder}, Case{{1, 2, 0}, kZPointInside}, Case{{3, 3, 0}, kZPointOnBorder},
          Case{{-1, 2, 0}, kZPointOutside}, Case{{5, 0, 0}, kZPointOutside}})
        EXPECT_EQ(ZClassifyPointInPolygon(c.point, notched, 5), c.expected) << c.point.x << " " << c.point.y;
    EXPECT_EQ(ZClassifyPointInPolygon({0, 0, 0}, notched, 0), kZPointNoPolygon);
}

TEST(Polygon2D, MeasuresTheWinding) {
    CZVector3 unit[4] = {{0, 0, 0}, {1, 0, 0}, {1, 1, 0}, {0, 1, 0}};
    // The limit is compared with twice the signed area. The unit square gives 2, which passes a
    // limit of 2 but not 2.1, and reversing the order makes it -2.
    EXPECT_TRUE(ZIsPolygonCounterClockwise(unit, 4, 2));
    EXPECT_FALSE(ZIsPolygonCounterClockwise(unit, 4, 2.1f));
    ZReversePointOrder(unit, 4);
    EXPECT_FALSE(ZIsPolygonCounterClockwise(unit, 4, 0.01f));
}

TEST(Polygon2D, IntersectsSegments) {
    struct Case {
        const char* name;
        CZVector3 p0, p1, q0, q1;
        bool overlap;
        int count;
        CZSegmentCrossing first;
    };
    // In the first case the lines meet at (1, 0), a quarter along each. An overlap yields its two
    // ends, or one if the segments only meet end to end, and counts only if the flag is set.
    const Case cases[] = {
        {"crossing", {0, 0, 0}, {4, 0, 0}, {1, -1, 0}, {1, 3, 0}, false, 1, {0.25f, 0.25f}},
        {"touching", {0, 0, 0}, {4, 0, 0}, {1, 0, 0}, {1, 3, 0}, false, 1, {0.25f, 0}},
        {"apart", {0, 0, 0}, {4, 0, 0}, {1, 1, 0}, {1, 3, 0}, false, 0, {}},
        {"overlap", {0, 0, 0}, {4, 0, 0}, {2, 0, 0}, {6, 0, 0}, true, 2, {0.5f, 0}},
        {"overlap that doesn't count", {0, 0, 0}, {4, 0, 0}, {2, 0, 0}, {6, 0, 0}, false, 0, {}},
        {"end to end", {0, 0, 0}, {4, 0, 0}, {4, 0, 0}, {5, 0, 0}, true, 1, {1, 0}},
        {"parallel", {0, 0, 0}, {4, 0, 0}, {0, 1, 0}, {4, 1, 0}, true, 0, {}},
        {"a point", {0, 0, 0}, {0, 0, 0}, {-1, 0, 0}, {1, 0, 0}, true, 0, {}},
    };
    for (const Case& c : cases) {
        SCOPED_TRACE(c.name);
        CZSegmentCrossing crossings[2];
        ASSERT_EQ(ZIntersectSegments2D(c.p0, c.p1, c.q0, c.q1, c.overlap, crossings), c.count);
        if (c.count == 0) continue;
        EXPECT_FLOAT_EQ(crossings[0].onFirst, c.first.onFirst);
        EXPECT_FLOAT_EQ(crossings[0].onSecond, c.first.onSecond);
    }

    // If a line crosses a square twice, the result is the crossing nearest to its start.
    CZVector3 hit;
    int count = 0;
    EXPECT_TRUE(ZIntersectSegmentWithPolygon({3, 1, 0}, {-3, 1, 0}, kSquare, 4, false, false, &hit, &count));
    EXPECT_EQ(count, 2);
    EXPECT_TRUE(hit.NearlyEquals({2, 1, 0}, 1e-6f));
    // The segment starts on the side x = 2. Such a touch counts only if the last flag is set.
    EXPECT_FALSE(ZIntersectSegmentWithPolygon({2, 1, 0}, {1, 1, 0}, kSquare, 4, false, false, &hit, &count));
    EXPECT_TRUE(ZIntersectSegmentWithPolygon({2, 1, 0}, {1, 1, 0}, kSquare, 4, false, true, &hit, &count));
}

TEST(Polygon2D, FindsTheEdgeInADirection) {
    struct Case {
        const char* name;
        CZVector3 point, direction;
        bool ahead;
        int edge;
        float t, s;
    };
    // From (1.5, 1) going left, the side x = 2 is 0.5 behind and x = 0 is 1.5 ahead. In the last
    // case the ray reaches (1.2, 2) at t = 1, so s is (2 - 1.2) / 2 = 0.4.
    const Case cases[] = {
        {"nearest behind", {1.5f, 1, 0}, {-1, 0, 0}, false, 1, -0.5f, 0.5f},
        {"first ahead", {1.5f, 1, 0}, {-1, 0, 0}, true, 3, 1.5f, 0.5f},
        {"all behind", {3, 1, 0}, {1, 0, 0}, true, 1, -1, 0.5f},
        {"a real crossing before a nearer line", {1, 3, 0}, {0.2f, -1, 0}, true, 2, 1, 0.4f},
    };
    for (const Case& c : cases) {
        SCOPED_TRACE(c.name);
        int edge = -1;
        float s = 0;
        const float t = (c.ahead ? ZFindPolygonEdgeHitAhead : ZFindPolygonEdgeHit)(c.point, c.direction,
                                                                                   kSquare, 4, &edge, &s);
        EXPECT_EQ(edge, c.edge);
        EXPECT_FLOAT_EQ(t, c.t);
        EXPECT_FLOAT_EQ(s, c.s);
    }
    int edge = 0;
    float s = 0;
    ZFindPolygonEdgeHit({0, 0, 0}, {1, 0, 0}, kSquare, 0, &edge, &s);
    EXPECT_EQ(edge, -1);
}

TEST(Polygon2D, KnowsTheInsideOfACorner) {
    EXPECT_TRUE(ZIsDirectionInPolygonCorner(kSquare, 4, 1, {-1, 1, 0}));
    // A direction along one of the two edges still counts as inside.
    EXPECT_TRUE(ZIsDirectionInPolygonCorner(kSquare, 4, 1, {0, 1, 0}));
    EXPECT_FALSE(ZIsDirectionInPolygonCorner(kSquare, 4, 1, {1, 1, 0}));
    EXPECT_FALSE(ZIsDirectionInPolygonCorner(kSquare, 0, 0, {1, 1, 0}));
}

TEST(Polygon2D, FindsNearestPoints) {
    CZVector3 nearest;
    ZNearestPointOnPolygon({1, 5, 0}, kSquare, 4, &nearest);
    EXPECT_TRUE(nearest.Equals({1, 2, 0}));
    ZNearestPointOnPolygon({1, 5, 0}, kSquare, 0, &nearest);
    EXPECT_TRUE(nearest.Equals({1, 5, 0}));

    struct Case {
        CZVector3 point;
        float distance;
        float weights[3];
    };
    const CZVector3 a(0, 0, 0), b(2, 0, 0), c(0, 2, 0), normal(0, 0, 1);
    // The weights belong to a, b and c and add up to 1. The third point is nearest to corner a, 3
    // away in x and 4 in z, so its distance is 5.
    for (const Case& k :
         {Case{{0.5f, 0.5f, 3}, 3, {0.5f, 0.25f, 0.25f}}, Case{{1, -2, 0}, 2, {0.5f, 0.5f, 0}},
          Case{{-3, 0, 4}, 5, {1, 0, 0}}, Case{{2, 2, 0}, std::sqrt(2.0f), {0, 0.5f, 0.5f}}}) {
        float weights[3];
        EXPECT_FLOAT_EQ(ZNearestPointOnTriangle(k.point, a, b, c, normal, weights), k.distance);
        for (int i = 0; i < 3; i++) EXPECT_FLOAT_EQ(weights[i], k.weights[i]);
    }
}

TEST(Polygon2D, IntersectsARayWithATriangle) {
    const CZVector3 a(0, 0, 0), b(2, 0, 0), c(0, 2, 0);
    struct Case {
        const char* name;
        CZVector3 origin, direction;
        float nearLimit, best;
        bool hit;
    };
    // Distances count in lengths of the direction, so 4 units at a direction of length 2 give 2.
    // Both limits are exclusive: a hit at exactly 2 is refused if the best hit or the near limit
    // is 2. After a miss the ray and the hit stay unchanged.
    for (const Case& k : {Case{"from above", {0.5f, 1, 4}, {0, 0, -2}, 0, 100, true},
                          Case{"from below", {0.5f, 1, -4}, {0, 0, 2}, 0, 100, true},
                          Case{"beside", {1.5f, 1, 4}, {0, 0, -2}, 0, 100, false},
                          Case{"along the plane", {-1, 0.5f, 0}, {1, 0, 0}, 0, 100, false},
                          Case{"behind a nearer hit", {0.5f, 1, 4}, {0, 0, -2}, 0, 2, false},
                          Case{"too near", {0.5f, 1, 4}, {0, 0, -2}, 2, 100, false}}) {
        SCOPED_TRACE(k.name);
        CZRTRay ray;
        ray.Aim(k.origin, k.direction);
        ray.nearLimit = k.nearLimit;
        ray.hitDistance = k.best;
        CZRTPixelHit hit;
        EXPECT_EQ(ZIntersectRayTriangle(&ray, a, b, c, &hit), k.hit);
        EXPECT_EQ(ray.hitDistance, k.hit ? 2 : k.best);
        EXPECT_EQ(hit.u, k.hit ? 0.25f : 0);
        EXPECT_EQ(hit.v, k.hit ? 0.5f : 0);
    }
}
