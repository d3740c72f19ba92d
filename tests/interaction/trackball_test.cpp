/*
 * Checks the rotation that comes from dragging on a virtual ball, and how the axis is chosen and
 * kept. Each test gets a ball from MakeBall, calls BeginDrag before Drag, and reads the turn since
 * the start through GetTurn. With a radius of 10, the cases turn by 9 degrees for each unit of
 * movement, so 5 units give 45 degrees.
 */
#include "interaction/trackball.h"

#include <gtest/gtest.h>

#include "core/scalar.h"
#include "support/near.h"

namespace {

// A ball of radius 10 at the origin, seen from the positive z axis without perspective.
CZTrackball MakeBall(int mode, float stepDegrees = 0, const CZOrientation& orientation = {},
                     const CZVector3* axis = nullptr) {
    CZTrackball ball;
    ball.Init(orientation, {0, 0, 0}, stepDegrees * kZPi / 180, 1);
    ball.SetViewer(false, {0, 0, 100}, {});
    ball.SetRadius(10);
    ball.SetMode(mode, axis);
    return ball;
}

// The rotation axis times the angle in degrees.
CZVector3 GetTurn(const CZTrackball& ball) {
    CZOrientation rotation;
    ball.GetRotation(&rotation);
    // One vector covers axis, direction and size, and is zero if nothing has turned.
    return rotation.GetRotationAxis() * (rotation.GetAngle() * 180 / kZPi);
}

}  // namespace

TEST(Trackball, TurnsAboutTheAxisOfItsMode) {
    const CZOrientation lying = CZOrientation::FromAxisAngle({1, 0, 0}, kZPi / 2);  // y points along world z
    // The given axis belongs to the ball's own frame. The ball is lying, so its y axis is the
    // world's z axis, and the expected turn is about z.
    const CZVector3 given{0, 1, 0};
    struct Case {
        int mode;
        CZVector3 from, to;
        CZVector3 turn;
        float step = 0;
    };
    // With a step of 15 degrees, a drag worth 7.4 degrees is rounded to 0 and one worth 7.6 to 15.
    // The unknown mode 99 turns nothing.
    const Case cases[] = {
        {kZTrackballFree, {-5, 0, 50}, {5, 0, 50}, {0, 90, 0}},
        {kZTrackballFree, {0, 5, 50}, {0, -5, 50}, {90, 0, 0}},
        {kZTrackballFree, {20, -5, 50}, {20, 5, 50}, {0, 0, 90}},  // beside the ball
        {kZTrackballFree, {20, 5, 50}, {20, -5, 50}, {0, 0, -90}},
        {kZTrackballLocalY, {10, 0, 50}, {10, 5, 50}, {0, 0, 45}},
        {kZTrackballWorldZ, {10, 0, 50}, {10, 5, 50}, {0, 0, 45}},
        {kZTrackballViewZ, {10, 0, 50}, {10, -5, 50}, {0, 0, -45}},
        {kZTrackballGivenAxis, {10, 0, 50}, {10, 5, 50}, {0, 0, 45}},
        {kZTrackballNearestRing, {0, 10, 50}, {5, 10, 50}, {0, 0, -45}},
        {kZTrackballWorldZ, {10, 0, 50}, {10, 7.4f / 9, 50}, {0, 0, 0}, 15},
        {kZTrackballWorldZ, {10, 0, 50}, {10, 7.6f / 9, 50}, {0, 0, 15}, 15},
        {kZTrackballNone, {0, 0, 50}, {5, 5, 50}, {0, 0, 0}},
        {99, {0, 0, 50}, {5, 5, 50}, {0, 0, 0}},
    };
    for (const Case& c : cases) {
        CZTrackball ball = MakeBall(c.mode, c.step, lying, &given);
        ball.BeginDrag(c.from);
        ball.Drag(c.to);
        EXPECT_TRUE(Near(GetTurn(ball), c.turn, 0.05f)) << "mode " << c.mode << " to " << c.to.x;
        CZOrientation rotation, result;
        ball.GetRotation(&rotation);
        ball.GetOrientation(&result);
        // The rotation is about world axes, so it is multiplied from the left onto the orientation
        // at the start.
        EXPECT_TRUE(result.IsNear(rotation * lying, 1e-3f));
    }
}

TEST(Trackball, ChoosesItsAxisByTheFirstDirection) {
    CZTrackball ball = MakeBall(kZTrackballLocalXOrWorldY);
    ball.BeginDrag({0, 0, 50});
    // This way is too short to tell a direction, so the ball must not turn yet.
    ball.Drag({0.0005f, 0.0005f, 50});
    EXPECT_TRUE(ball.IsAxisPending());
    EXPECT_TRUE(Near(GetTurn(ball), CZVector3{0, 0, 0}));
    // Going right selects the upright axis. At (5, 5) only the 5 units to the right count, which
    // gives 45 degrees about y.
    ball.Drag({1, 0, 50});
    EXPECT_FALSE(ball.IsAxisPending());
    ball.Drag({5, 5, 50});  // keeps the axis
    EXPECT_TRUE(Near(GetTurn(ball) * (1 / 45.0f), CZVector3{0, 1, 0}, 0.01f));
}

// After a collision, a drag continues from another point, but about the same axis.
TEST(Trackball, KeepsTheRingThatWasGrabbed) {
    const CZOrientation tilted = CZOrientation::FromAngles({0.6f, 0.6f, 0});
    CZTrackball ball = MakeBall(kZTrackballNearestRing, 0, tilted);
    ball.BeginDrag({-6, 0, 50});
    // Starting again at another point must not pick another ring, even if one is nearer there.
    ball.BeginDrag({8, 0, 50});
    ball.Drag({9, 2, 50});
    CZVector3 axis = GetTurn(ball);
    axis.Normalize();
    // Only the line of the axis matters here, not the direction of the turn, so the sign is
    // dropped.
    EXPECT_NEAR(std::abs(axis.Dot(tilted.GetXAxis())), 1, 1e-3f);
}
