/*
 * Checks geometry and number helpers: normals, points in triangles, splitting quads, curve
 * weights, angles, comparisons with a tolerance, roots, and random directions. Expected values are
 * mostly worked out by hand, and the cases lean towards borders, such as points on edges, lines
 * without area, and angles across the seam at pi. The same shapes are also turned onto each axis
 * and listed in both windings, since a helper that projects to a plane can fail for just one of
 * them.
 */
#include "core/polygon_math.h"

#include <cmath>
#include <gtest/gtest.h>

#include "core/random.h"
#include "core/sampling.h"
#include "support/near.h"

TEST(PolygonMath, NormalsPointToTheCounterClockwiseSide) {
    const CZVector3 square[] = {{0, 0, 0}, {1, 0, 0}, {1, 1, 0}, {0, 1, 0}};
    const CZVector3 line[] = {{0, 0, 0}, {1, 1, 1}, {2, 2, 2}};
    CZVector3 normal;
    EXPECT_TRUE(ZPolygonNormal(4, square, &normal));
    EXPECT_TRUE(normal.Equals({0, 0, 1}));
    EXPECT_FALSE(ZPolygonNormal(3, line, &normal));
    // Points on a line have no normal, and the failed call must leave the output as it was.
    EXPECT_TRUE(normal.Equals({0, 0, 1}));
    EXPECT_FALSE(ZPolygonNormal(0, nullptr, &normal));
}

TEST(PolygonMath, PointsInTriangles) {
    // The first edge of the triangle is vertical in one case, and horizontal in the other.
    const CZVector2 triangles[][3] = {{{0, 0}, {0, 2}, {2, 0}}, {{2, 0}, {0, 0}, {0, 2}}};
    // Corners and edges count as inside: (1, 1) lies on the slanted edge, where x + y = 2. A NaN
    // is outside.
    struct {
        CZVector2 p;
        bool inside;
    } cases[] = {{{0.5f, 0.5f}, true}, {{0, 0}, true},      {{1, 1}, true},      {{0, 1}, true},
                 {{1.1f, 1}, false},   {{-0.1f, 1}, false}, {{1, -0.1f}, false}, {{NAN, 1}, false}};
    for (auto& t : triangles) {
        for (auto& c : cases) {
            EXPECT_EQ(ZPointInTriangle2D(c.p, t[0], t[1], t[2]), c.inside) << c.p.x << " " << c.p.y;
            // The same test in space, with the triangle perpendicular to each axis.
            for (int axis = 0; axis < 3; axis++) {
                // Puts x and y on the two axes after the given one, in cyclic order. The point is
                // lifted to 5 and the triangle to 1, so the test must ignore the distance along
                // the normal.
                auto lift = [axis](const CZVector2& p, float height) {
                    CZVector3 v;
                    v[(axis + 1) % 3] = p.x;
                    v[(axis + 2) % 3] = p.y;
                    v[axis] = height;
                    return v;
                };
                // Setting a single component relies on a new vector being zero.
                CZVector3 normal;
                normal[axis] = -1;
                float weights[2];
                EXPECT_EQ(ZPointInTriangle3D(lift(c.p, 5), lift(t[0], 1), lift(t[1], 1), lift(t[2], 1),
                                             normal, weights),
                          c.inside);
            }
        }
    }
    float weights[2];
    ASSERT_TRUE(ZPointInTriangle3D({0.5f, 1, 0}, {0, 0, 0}, {2, 0, 0}, {0, 2, 0}, {0, 0, 1}, weights));
    // The weights belong to the second and third corners: 0.25 * (2, 0) + 0.5 * (0, 2) = (0.5, 1).
    EXPECT_FLOAT_EQ(weights[0], 0.25f);
    EXPECT_FLOAT_EQ(weights[1], 0.5f);
    // Without a normal there is no plane to project to.
    EXPECT_FALSE(ZPointInTriangle3D({0, 0, 0}, {0, 0, 0}, {2, 0, 0}, {0, 2, 0}, {0, 0, 0}, weights));
}

TEST(PolygonMath, AQuadSplitsAtItsReflexCorner) {
    const CZVector3 square[] = {{0, 0, 0}, {1, 0, 0}, {1, 1, 0}, {0, 1, 0}};
    EXPECT_EQ(ZQuadSplitVertex(&square[0], &square[1], &square[2], &square[3]), -1);

    // A dart on each coordinate plane, starting at each corner, in both windings.
    const CZVector2 dart[] = {{0, 0}, {2, 0}, {1, 0.5f}, {1, 2}};
    // Corner (1, 0.5) lies inside the triangle of the other three.
    constexpr int kReflex = 2;
    for (int axis = 0; axis < 3; axis++) {
        CZVector3 p[4];
        for (int i = 0; i < 4; i++) {
            p[i][(axis + 1) % 3] = dart[i].x;
            p[i][(axis + 2) % 3] = dart[i].y;
        }
        for (int first = 0; first < 4; first++) {
            // A step of 3 goes backwards modulo 4: from 1, the order is 1, 0, 3, 2. The expected
            // result is then 3, the place of the reflex corner among the arguments and not its
            // index in the dart.
            for (int step : {1, 3}) {
                int order[4], expected = -1;
                for (int i = 0; i < 4; i++) {
                    order[i] = (first + i * step) % 4;
                    if (order[i] == kReflex) expected = i;
                }
                EXPECT_EQ(ZQuadSplitVertex(&p[order[0]], &p[order[1]], &p[order[2]], &p[order[3]]), expected)
                    << axis << " " << first << " " << step;
            }
        }
    }
}

TEST(PolygonMath, CurveWeights) {
    double w[4];
    ZBezierWeights(0.5, w);
    EXPECT_DOUBLE_EQ(w[0], 0.125);
    EXPECT_DOUBLE_EQ(w[1], 0.375);

    // A cardinal spline passes through its middle points, and its weights always sum up to 1.
    for (double t : {0.0, 0.3, 1.0}) {
        ZCardinalWeights(t, 0.5, w);
        EXPECT_NEAR(w[0] + w[1] + w[2] + w[3], 1, 1e-12);
        if (t == 0) {
            EXPECT_DOUBLE_EQ(w[1], 1);
        } else if (t == 1) {
            EXPECT_DOUBLE_EQ(w[2], 1);
        }
    }
    double clamped[4];
    ZCardinalWeights(0.3, 10, w);
    // The tension is limited, so 10 gives the same weights as 5.
    ZCardinalWeights(0.3, 5, clamped);
    EXPECT_DOUBLE_EQ(w[0], clamped[0]);

    EXPECT_EQ(ZEaseInOut(0), 0);
    EXPECT_EQ(ZEaseInOut(1), 1);
    EXPECT_NEAR(ZEaseInOut(0.5f), 0.5f, 1e-6);
    // About 0.077, the sum of a logistic part weighted 0.7 and a cosine part weighted 0.3.
    EXPECT_NEAR(ZEaseInOut(0.25f), 0.7 / (1 + std::exp(3.0)) + 0.15 * (1 - std::sqrt(0.5)), 1e-6);
}

TEST(PolygonMath, Angles) {
    EXPECT_FLOAT_EQ(ZWrapAngle(7), 7 - kZTwoPi);
    EXPECT_FLOAT_EQ(ZWrapAngle(-4), -4 + kZTwoPi);
    EXPECT_EQ(ZWrapAngle(kZPi), kZPi);
    // Angles many turns away are wrapped too, here by 16 turns to about -0.53.
    EXPECT_NEAR(ZWrapAngle(100), 100 - 16 * 2 * M_PI, 1e-5);

    // The delta runs from the first angle to the second by the shorter way: from 3 to -3 it is
    // about 0.28 across pi, not -6.
    EXPECT_FLOAT_EQ(ZAngleDelta(3, -3), kZTwoPi - 6);
    EXPECT_FLOAT_EQ(ZAngleDelta(-3, 3), 6 - kZTwoPi);
    EXPECT_FLOAT_EQ(ZAngleDelta(1, -1), -2);
    EXPECT_FLOAT_EQ(ZAngleDelta(1, 3), 2);

    // An arc runs counterclockwise from start to end, and passes pi if the end is smaller. So the
    // arc from -1 to -2 is almost a full turn, and -1.5 lies in its gap.
    struct {
        float a, start, end;
        bool on;
    } cases[] = {{1, 0.5f, 2, true}, {3, 0.5f, 2, false},    {-1, 2, 0.5f, true}, {1, 2, 0.5f, false},
                 {1, -1, -2, true},  {-1.5f, -1, -2, false}, {0, -1, 1, true},    {2, -1, 1, false},
                 {3, 2, -2, true},   {1, 2, -2, false},      {-3, 2, -2, true},   {-1, 2, -2, false}};
    for (auto& c : cases) EXPECT_EQ(ZAngleInArc(c.a, c.start, c.end), c.on) << c.a << " " << c.start;
}

TEST(PolygonMath, RelativeComparisonsAndSums) {
    // The tolerance grows with the numbers: 1e6 * 1e-5 = 10 covers the difference of 1, but 1e6 *
    // 1e-7 = 0.1 doesn't.
    EXPECT_EQ(ZCompareRelative(1e6, 1e6 + 1, 1e-5), 0);
    EXPECT_EQ(ZCompareRelative(1e6, 1e6 + 1, 1e-7), -1);
    EXPECT_EQ(ZCompareRelative(-2, -1, 1e-5), -1);
    EXPECT_EQ(ZCompareRelativeF(1, -1, 1e-5f), 1);

    // The sum is 1, but it is judged against the largest term: 1e9 * 1e-6 = 1000 makes it count as
    // zero, and 1e9 * 1e-12 = 0.001 doesn't. The sum itself is returned either way.
    const double terms[] = {1e9, 3, -1e9, -2, 0, 0, 0, 0};
    double sum;
    EXPECT_EQ(ZSignOfSum4(terms, 1e-6, &sum), 0);
    EXPECT_EQ(sum, 1);
    EXPECT_EQ(ZSignOfSum4(terms, 1e-12), 1);
    EXPECT_TRUE(ZSumNearlyZero6(terms, 1e-6) && ZSumNearlyZero8(terms, 1e-6));
    EXPECT_FALSE(ZSumIsZero6(terms));
    EXPECT_EQ(ZSumSplit8(terms), 1);
}

TEST(PolygonMath, PowersAndRoots) {
    struct {
        uint32_t n;
        int log;
    } powers[] = {{8, 3}, {1, 0}, {1u << 30, 30}, {1u << 31, -1}, {12, -1}, {0, -1}};
    for (auto& c : powers) EXPECT_EQ(ZLog2OfPowerOfTwo(c.n), c.log) << c.n;

    float r1 = 0, r2 = 0;
    EXPECT_EQ(ZSolveQuadratic(0, 0, 1, &r1, &r2), 0);
    EXPECT_EQ(ZSolveQuadratic(1, 0, 1, &r1, &r2), 0);
    EXPECT_EQ(ZSolveQuadratic(1, -2, 1, &r1, &r2), 1);
    EXPECT_EQ(r1, 1);
    // With a = 0 the equation is linear, and its single root is found in r2 as well.
    EXPECT_EQ(ZSolveQuadratic(0, 2, -8, &r1, &r2), 1);
    EXPECT_EQ(r2, 4);
    EXPECT_EQ(ZSolveQuadratic(1, 0, -4, &r1, &r2), 2);
    // Of two roots, the larger comes first.
    EXPECT_EQ(r1, 2);
    EXPECT_EQ(r2, -2);
}

TEST(Sampling, DirectionsAreUnitVectorsOfTheirRegion) {
    CZRandom random;
    constexpr int kCount = 20000;
    // These add up the means, so they have to start at zero.
    CZVector3 cone, hemisphere, sphere, cosine;
    CZVector2 disk;
    for (int i = 0; i < kCount; i++) {
        // A float keeps 24 bits, so the largest numbers round up and give exactly 1. The samplers
        // must cope with both ends of 0 to 1.
        float u = random.NextU32() * 0x1p-32f, v = random.NextU32() * 0x1p-32f;
        const CZVector3 samples[] = {ZSampleCone(u, v, 0.8f), ZSampleHemisphere(u, v), ZSampleSphere(u, v),
                                     ZSampleHemisphereCosine(u, v), ZSampleConeSquared(u, v, 0.8f)};
        for (const CZVector3& s : samples) ASSERT_NEAR(s.LengthSquared(), 1, 1e-5);
        // The limit of 0.8 is the cosine of the cone's half angle, less a little for rounding.
        ASSERT_GE(samples[0].z, 0.7999f);
        ASSERT_GE(samples[4].z, 0.7999f);
        cone += samples[0] * (1.0f / kCount);
        hemisphere += samples[1] * (1.0f / kCount);
        sphere += samples[2] * (1.0f / kCount);
        cosine += samples[3] * (1.0f / kCount);
        CZVector2 p = ZSampleDisk(u, v);
        disk = disk + CZVector2(p.LengthSquared(), 0) * (1.0f / kCount);
    }
    // The mean of the samples shows whether they have the right density.
    EXPECT_TRUE(Near(cone, {0, 0, 0.9f}, 0.02f));
    // On a sphere of uniform density, z is spread evenly, so the mean is the middle of its range:
    // 0.5 here, and 0.9 for the cone from 0.8 to 1.
    EXPECT_TRUE(Near(hemisphere, {0, 0, 0.5f}, 0.02f));
    EXPECT_TRUE(Near(sphere, {0, 0, 0}, 0.02f));
    // With a density proportional to z, the mean is the integral of 2z * z from 0 to 1, which is
    // 2/3.
    EXPECT_TRUE(Near(cosine, {0, 0, 2.0f / 3}, 0.02f));
    // The mean of the squared radius is 1/2 for an even disk, and would be 1/3 if the radius
    // itself were spread evenly.
    EXPECT_NEAR(disk.x, 0.5f, 0.02f);
}
