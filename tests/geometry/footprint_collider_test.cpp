/*
 * Checks the shift that brings a moving polygon completely inside an obstacle, or completely
 * outside it, depending on the mode. The tests go through PushOut, which uses a new collider for
 * each call, so no case influences the next. Some compare the shift with a known one, the others
 * add it to the polygon and check where that ends.
 */
#include "geometry/footprint_collider.h"

#include <gtest/gtest.h>

#include "core/orientation.h"
#include "geometry/polygon_2d.h"

namespace {

// Lists the corners counterclockwise, starting at the lower left, if x0 < x1 and y0 < y1. Tests
// rely on the first corner being the lower left one.
std::vector<CZVector3> Rectangle(float x0, float y0, float x1, float y1) {
    return {{x0, y0, 0}, {x1, y0, 0}, {x1, y1, 0}, {x0, y1, 0}};
}

const std::vector<CZVector3> kContour = Rectangle(-5, -5, 5, 5);

CZVector3 PushOut(bool inside, const std::vector<CZVector3>& moving, const std::vector<CZVector3>& obstacle,
                  float size = 2) {
    CZFootprintCollider collider;
    collider.SetInsideMode(inside);
    CZVector3 push;
    collider.ComputePushOut(moving.data(), int(moving.size()), size, obstacle.data(), int(obstacle.size()),
                            &push);
    return push;
}

}  // namespace

TEST(FootprintCollider, FreesThePolygonByTheShortWay) {
    struct Case {
        const char* name;
        bool inside;
        std::vector<CZVector3> moving;
        CZVector3 push;
    };
    // The border is at 5. A rectangle that reaches to 6 must go back by 1, and one that reaches to
    // 6 and 6.5 by 1 and 1.5. To get out, a rectangle that begins at 4 needs 1. Single points go
    // 0.002 beyond the border, which is more than the tolerance of 0.001 and so is part of what is
    // checked.
    for (const Case& c : {
             Case{"inside already", true, Rectangle(-1, -1, 1, 1), {0, 0, 0}},
             Case{"out over one edge", true, Rectangle(4, -1, 6, 1), {-1, 0, 0}},
             Case{"out over a corner", true, Rectangle(4, 4.5f, 6, 6.5f), {-1, -1.5f, 0}},
             Case{"a point outside", true, {{7, 1, 0}}, {-2.002f, 0, 0}},
             Case{"outside already", false, Rectangle(6, -1, 8, 1), {0, 0, 0}},
             Case{"in over one edge", false, Rectangle(4, -1, 6, 1), {1, 0, 0}},
             Case{"a point inside", false, {{4, 1, 0}}, {1.002f, 0, 0}},
             Case{"nothing moves", true, {}, {0, 0, 0}},
         }) {
        const CZVector3 push = PushOut(c.inside, c.moving, kContour);
        EXPECT_TRUE(push.NearlyEquals(c.push, 0.001f)) << c.name << ": " << push.x << " " << push.y;
    }
}

TEST(FootprintCollider, EndsOnTheRightSide) {
    // The upper side dips to (0, 1), so this contour isn't convex, and a way that looks short may
    // end in the notch.
    const std::vector<CZVector3> notched = {{-5, -5, 0}, {5, -5, 0}, {5, 5, 0}, {0, 1, 0}, {-5, 5, 0}};
    for (const bool inside : {true, false}) {
        // The 17 positions run along the lower border, from outside on the left to outside on the
        // right, and include some that cross a corner.
        for (float x = -6; x <= 6; x += 0.75f) {
            std::vector<CZVector3> moving = Rectangle(x - 0.5f, -4.75f, x + 0.5f, -3.75f);
            const CZVector3 push = PushOut(inside, moving, notched);
            for (CZVector3 point : moving) {
                // A point on the border counts for neither side, so it is moved a little towards the middle
                // of its polygon.
                point += push;
                // The loop works on copies of the points, so `moving[0]` is still the lower left
                // corner as it was, and half a unit from there is the middle.
                const CZVector3 middle = moving[0] + push + CZVector3(0.5f, 0.5f, 0);
                point += (middle - point) * 0.01f;
                EXPECT_EQ(ZClassifyPointInPolygon(point, notched.data(), 5),
                          inside ? kZPointInside : kZPointOutside)
                    << x << (inside ? " inside" : " outside");
            }
        }
    }
}

// If a border isn't parallel to an axis, rounding leaves vertices a little beside it.
TEST(FootprintCollider, KeepsToATurnedBorder) {
    for (int i = 1; i < 2000; i++) {
        CZOrientation turn = CZOrientation::FromAngles({0, 0, 0.001f * float(i)});
        std::vector<CZVector3> contour = kContour, moving = Rectangle(-1, -0.7f, 1, 0.7f);
        for (CZVector3& point : contour) point = turn.Rotate(point);
        // The rectangle is shifted before it is turned, so that it sticks out by 0.3 over two
        // borders at each angle. Turned back, its first corner must come from (3.3, 3.9) to (3,
        // 3.6).
        for (CZVector3& point : moving) point = turn.Rotate(point + CZVector3(4.3f, 4.6f, 0));
        const CZVector3 push = PushOut(true, moving, contour);
        const CZVector3 end = turn.InverseRotate(moving[0] + push);
        ASSERT_TRUE(end.NearlyEquals({3, 3.6f, 0}, 0.01f)) << i << ": " << end.x << " " << end.y;
    }
}

TEST(FootprintCollider, MovesOffACornerThatPointsIntoIt) {
    // No vertex of the wide polygon is in the spike, but the tip of the spike is in the polygon.
    const std::vector<CZVector3> spike = {{-0.5f, -5, 0}, {0.5f, -5, 0}, {0, 1, 0}};
    // The tip is at a height of 1 and the lower side of the polygon at 0, so the short way is 1
    // upwards.
    const CZVector3 push = PushOut(false, Rectangle(-4, 0, 4, 8), spike);
    EXPECT_NEAR(push.y, 1, 0.001f);
    EXPECT_NEAR(push.x, 0, 0.001f);
}
