// Boxes, planes, spheres, segments, lines and quads.
#include <cmath>
#include <gtest/gtest.h>

#include "core/box.h"
#include "core/plane_and_lines.h"
#include "core/quad.h"
#include "core/rt_ray.h"
#include "support/near.h"

namespace {

// Edges of length 1 make the cross products and coordinates in the tests below exact.
const CZBox3D kUnitBox({0, 0, 0}, {1, 1, 1});

}  // namespace

TEST(Box, GrowsFromNothing) {
    CZBox3D box;
    EXPECT_TRUE(box.IsEmpty());
    EXPECT_TRUE(box.GetSize().IsZero());
    box.Union(CZBox3D());
    EXPECT_TRUE(box.IsEmpty());

    // The first point replaces the empty state instead of being joined with it, or the box would
    // reach to wherever the old fields were. A box of a single point isn't empty.
    box.Extend(1, 2, 3);
    EXPECT_FALSE(box.IsEmpty());
    EXPECT_TRUE(box.min.Equals({1, 2, 3}) && box.max.Equals({1, 2, 3}));
    box.Extend({0, 4, 3});
    EXPECT_TRUE(box.min.Equals({0, 2, 3}) && box.max.Equals({1, 4, 3}));
    // An empty box adds nothing, although its fields describe a point.
    box.Union(CZBox3D());
    EXPECT_TRUE(box.min.Equals({0, 2, 3}) && box.max.Equals({1, 4, 3}));
    box.Union(kUnitBox);
    EXPECT_TRUE(box.min.Equals({0, 0, 0}) && box.max.Equals({1, 4, 3}));
}

TEST(Box, ScalesAboutItsCentre) {
    CZBox3D box;
    // Each side moves out by 0.5, so the size grows from 2 to 3 while the centre stays at 1.
    box.SetScaledAboutCenter({{0, 0, 0}, {2, 2, 2}}, 0.5f);
    EXPECT_TRUE(Near(box.min, {-0.5f, -0.5f, -0.5f}) && Near(box.max, {2.5f, 2.5f, 2.5f}));
    // A factor of -1 leaves nothing of the box, and the result has to count as empty.
    box.SetScaledAboutCenter(kUnitBox, -1);
    EXPECT_TRUE(box.IsEmpty());
}

TEST(Box, FacesRunCounterClockwiseSeenFromOutside) {
    for (int face = 0; face < 6; face++) {
        CZVector3 corners[4], edges[4], normal;
        kUnitBox.GetFaceCorners(face, corners);
        // Two successive edges in counterclockwise order have a cross product that points
        // outwards, so this checks the order of the corners and the face normal together.
        normal.SetCross(corners[1] - corners[0], corners[2] - corners[1]);
        EXPECT_TRUE(normal.Equals(ZGetBoxFaceNormal(face))) << face;

        // Both edges run along the given axis. If that is perpendicular to the face, they run along the
        // higher one of the other two.
        for (int axis = 0; axis < 3; axis++) {
            kUnitBox.GetFaceEdges(face, axis, edges);
            // Faces 0 to 2 are on the higher side of X, Y and Z, and 3 to 5 on the lower side, so
            // face % 3 is the axis across the face. For face 2 and axis 2, the others are 0 and 1,
            // and the edges run along 1.
            int along = axis != face % 3 ? axis : face % 3 == 2 ? 1 : 2;
            EXPECT_EQ((edges[1] - edges[0]).GetDominantAxis(), along) << face << " " << axis;
            // The four points are two edges, 0 to 1 and 2 to 3, which must run the same way.
            EXPECT_TRUE((edges[1] - edges[0]).Equals(edges[3] - edges[2])) << face << " " << axis;
            for (const CZVector3& p : edges) EXPECT_EQ(p[face % 3], face < 3 ? 1 : 0);
        }
    }
    CZVector3 ends[2];
    // Faces 0 and 1 meet where x and y are both 1. The ends come in the order of the rising
    // coordinate, here z.
    ASSERT_TRUE(kUnitBox.GetSharedEdge(0, 1, ends));
    EXPECT_TRUE(ends[0].Equals({1, 1, 0}) && ends[1].Equals({1, 1, 1}));
    ASSERT_TRUE(kUnitBox.GetSharedEdge(5, 0, ends));
    EXPECT_TRUE(ends[0].Equals({1, 0, 0}) && ends[1].Equals({1, 1, 0}));
    // Opposite faces have no edge in common.
    EXPECT_FALSE(kUnitBox.GetSharedEdge(0, 3, ends));
}

TEST(Box, TouchingBoxesIntersect) {
    const CZBox3D next({1, 0, 0}, {2, 1, 1}), far({4, 0, 0}, {5, 1, 1}), empty;
    EXPECT_TRUE(kUnitBox.Intersects(next));
    // The boxes share only the plane x = 1, so they touch but don't overlap by any amount.
    EXPECT_FALSE(kUnitBox.OverlapsBy(next, 0.1f));
    EXPECT_FALSE(kUnitBox.Intersects(far) || kUnitBox.Intersects(empty));
    EXPECT_TRUE(kUnitBox.IsSeparatedBy(far, 2));
    EXPECT_FALSE(kUnitBox.IsSeparatedBy(far, 3.5f));
    // The gap along X is 4 - 1 = 3. Along Y and Z the boxes overlap, and the 1 there is the size
    // of that overlap, not a distance between them.
    EXPECT_TRUE(kUnitBox.GetGaps(far).Equals({3, 1, 1}));
    EXPECT_TRUE(kUnitBox.Contains({1, 1, 1}));
    EXPECT_FALSE(kUnitBox.Contains({1, 1, 1.01f}) || empty.Contains({0, 0, 0}));
    // Two empty boxes are equal whatever their fields hold, and an empty one is never near a box
    // with content, however large the tolerance.
    EXPECT_TRUE(empty.NearlyEquals(CZBox3D({1, 0, 0}, {0, 0, 0}), 0.001f));
    EXPECT_FALSE(empty.NearlyEquals(kUnitBox, 100));
}

TEST(Box, RaysEnterAndLeave) {
    struct {
        CZVector3 origin, direction;
        float farLimit;
        bool hit;
        float enter, exit;
        // The face through which the ray leaves, or 7 if it ends inside the box. From z = 3
        // downwards, the ray enters at 1 after a distance of 2 and leaves through face 5 after 3.
        int face;
    } cases[] = {
        {{0.5f, 0.5f, 0.5f}, {1, 0, 0}, 100, true, 0, 0.5f, 0},  // starts inside
        {{0.5f, 0.5f, 3}, {0, 0, -1}, 100, true, 2, 3, 5},       // through two faces
        {{0.5f, 0.5f, 3}, {0, 0, -1}, 2.5f, true, 2, 2.5f, 7},   // ends inside
        {{0.5f, 0.5f, 3}, {0, 0, -1}, 1, false, 0, 0, 0},        // ends before the box
        {{0.5f, 0.5f, 3}, {0, 0, 1}, 100, false, 0, 0, 0},       // points away
        {{2, 0.5f, 3}, {0, 0, -1}, 100, false, 0, 0, 0},         // misses the box
    };
    for (auto& c : cases) {
        CZRTRay ray;
        ray.Aim(c.origin, c.direction);
        ray.farLimit = c.farLimit;
        float enter = -1, exit = -1;
        int face = -1;
        ASSERT_EQ(kUnitBox.IntersectRay(ray, &enter, &exit, &face), c.hit);
        // On a miss, the outputs keep the values they had before the call.
        EXPECT_EQ(enter, c.hit ? c.enter : -1);
        EXPECT_EQ(exit, c.hit ? c.exit : -1);
        EXPECT_EQ(face, c.hit ? c.face : -1);
    }
}

TEST(Plane, LinesAndRaysMeetIt) {
    CZPlane plane;
    plane.SetFromPointNormal({0, 0, 2}, {0, 0, 5}, true);
    EXPECT_TRUE(Near(plane.ProjectPoint({3, 4, 9}), {3, 4, 2}));
    EXPECT_TRUE(Near(plane.ProjectDirection({3, 4, 9}), {3, 4, 0}));
    EXPECT_TRUE(Near(plane.GetPointNearestOrigin(), {0, 0, 2}));

    CZVector3 hit;
    // The line reaches the plane at -1 times its direction, so both directions count. A line
    // parallel to the plane never meets it.
    EXPECT_TRUE(plane.IntersectLine({0, 0, 3}, {1, 0, 1}, &hit));
    EXPECT_TRUE(Near(hit, {-1, 0, 2}));
    EXPECT_FALSE(plane.IntersectLine({0, 0, 3}, {1, 0, 0}, &hit));

    // A ray only hits the plane if it points towards it, from either side.
    float angle = -1;
    EXPECT_TRUE(plane.IntersectRayTowards({0, 0, 3}, {1, 0, -1}, &hit, &angle));
    EXPECT_TRUE(Near(hit, {1, 0, 2}));
    EXPECT_NEAR(angle, kZPi / 4, 1e-6);
    EXPECT_TRUE(plane.IntersectRayTowards({0, 0, 1}, {0, 0, 1}, &hit));
    EXPECT_FALSE(plane.IntersectRayTowards({0, 0, 3}, {1, 0, 1}, &hit, &angle));
    // Unlike the hit in a line test, the angle is written on a miss too, replacing the pi / 4 from
    // above.
    EXPECT_EQ(angle, 0);
}

TEST(Sphere, ALinePassesWithinItsRadius) {
    CZBoundingSphere sphere;
    sphere.Set({0, 0, 5}, 2);
    EXPECT_TRUE(sphere.IntersectsRayLine({1.9f, 0, 0}, {0, 0, 1}));
    // The sphere is behind this ray, but the whole line counts: it passes the centre at a distance
    // of 1.9, within the radius of 2.
    EXPECT_TRUE(sphere.IntersectsRayLine({1.9f, 0, 0}, {0, 0, -1}));
    EXPECT_FALSE(sphere.IntersectsRayLine({2.1f, 0, 0}, {0, 0, 1}));
}

TEST(Lines, ASegmentEndsAndALineDoesNot) {
    const CZSegment segment({0, 0, 0}, {2, 0, 0}), dot({1, 1, 1}, {1, 1, 1});
    const CZLine line({0, 0, 0}, {2, 0, 0}), noLine({1, 1, 1}, {1, 1, 1});
    const CZVector3 beyond(4, 3, 0);
    float t;
    CZVector3 closest;

    // The nearest parameter would be 2, which is limited to the end at 1. From (2, 0, 0), the
    // squared distance is 2 * 2 + 3 * 3 = 13.
    EXPECT_EQ(segment.ClosestPointParam(beyond, &t, &closest), 13);
    EXPECT_EQ(t, 1);
    EXPECT_EQ(segment.DistanceSquared(beyond), 13);
    EXPECT_EQ(segment.DistanceSquared({1, 3, 0}), 9);

    // The line goes on to (4, 0, 0), so only the 3 * 3 across it remains.
    EXPECT_EQ(line.ClosestPointParam(beyond, &t, &closest), 9);
    EXPECT_EQ(t, 2);
    EXPECT_TRUE(closest.Equals({4, 0, 0}));
    EXPECT_EQ(line.DistanceSquared(beyond), 9);
    // ClosestPoint stops at the second point, where ClosestPointParam goes beyond it.
    EXPECT_TRUE(line.ClosestPoint(beyond).Equals({2, 0, 0}));

    // With both ends in one place there is no direction to project on, so the distance is that to
    // the point and the parameter is 0.
    EXPECT_EQ(dot.DistanceSquared({1, 1, 3}), 4);
    EXPECT_EQ(noLine.DistanceSquared({1, 1, 3}), 4);
    EXPECT_EQ(noLine.ClosestPointParam({1, 1, 3}, &t, &closest), 4);
    EXPECT_EQ(t, 0);
}

TEST(Quad, DistancesToPointsAndOtherQuads) {
    CZQuad3D quad, other, flat;
    ASSERT_TRUE(quad.Set({0, 0, 0}, {2, 0, 0}, {2, 2, 0}, {0, 2, 0}));
    EXPECT_TRUE(quad.centre.Equals({1, 1, 0}));
    // Corners on one line have no normal, so the quad is refused.
    EXPECT_FALSE(flat.Set({0, 0, 0}, {1, 0, 0}, {2, 0, 0}, {3, 0, 0}));

    CZVector3 closest, corner;
    EXPECT_EQ(quad.ClosestPoint({1, 0.5f, 3}, &closest), 9);
    EXPECT_TRUE(closest.Equals({1, 0.5f, 0}));
    // The point is 1 beside the quad and 2 above it: 1 + 4 = 5.
    EXPECT_EQ(quad.ClosestPoint({3, 1, 2}, &closest), 5);
    EXPECT_TRUE(closest.Equals({2, 1, 0}));

    // The other quad overlaps in the same plane, then is above the face with a corner, then above and beside
    // it.
    other.Set({1, 1, 0}, {3, 1, 0}, {3, 3, 0}, {1, 3, 0});
    EXPECT_EQ(quad.QuadDistanceSquared(other), 0);
    other.Set({1, 1, 2}, {5, 1, 2}, {5, 5, 2}, {1, 5, 2});
    EXPECT_EQ(quad.QuadDistanceSquared(other, &corner, &closest), 4);
    // Many pairs of points are 2 apart here. The first result lies on the quad that is asked, the
    // second on the other one.
    EXPECT_TRUE(Near(corner, {2, 2, 0}) && Near(closest, {2, 2, 2}));
    other.Set({3, 0, 1}, {5, 0, 1}, {5, 2, 1}, {3, 2, 1});
    // The gap is 1 along X and 1 along Z. Both edges run along Y, and of the equally close pairs
    // the one at y = 0 is returned.
    EXPECT_EQ(quad.QuadDistanceSquared(other, &corner, &closest), 2);
    EXPECT_TRUE(Near(corner, {2, 0, 0}) && Near(closest, {3, 0, 1}));
}

TEST(Quad, OrientationFollowsNormalAndFirstEdge) {
    CZQuad3D quad;
    quad.Set({0, 0, 0}, {0, 2, 0}, {0, 2, 2}, {0, 0, 2});
    CZOrientation orientation = ZOrientationFromNormalAndEdge(quad);
    // The first edge, along +y, becomes the X axis, and the normal, +y x +z = +x, becomes Z. Y
    // completes them as Z x X = +z.
    EXPECT_TRUE(Near(orientation.GetXAxis(), {0, 1, 0}));
    EXPECT_TRUE(Near(orientation.GetZAxis(), {1, 0, 0}));
    EXPECT_TRUE(Near(orientation.GetYAxis(), {0, 0, 1}));
}
