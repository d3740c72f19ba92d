/*
 * Checks the geometry of boxes in a scene: how far to move a box out of another, how to push a
 * sphere out of a placed box, how to turn one point towards another, and how much room an object
 * has before the next obstacle. The first three tests call free functions with values worked out
 * by hand. The last one builds a small world and asks an object for its free space through
 * parameters.
 */
#include "scene/box_helpers.h"

#include <cfloat>
#include <gtest/gtest.h>

#include "core/box.h"
#include "core/scalar.h"
#include "scene/full_ks.h"
#include "scene/macro_object_info.h"
#include "scene/null_object.h"
#include "support/framework_stub.h"
#include "support/near.h"

// The result moves the second box. In the first case it starts at x = 1.5 inside a box that ends
// at 2, so 0.5 along x is the shortest way out. Boxes that only touch need no move.
TEST(BoxHelpers, SeparateBoxesByTheShortestWay) {
    struct {
        CZBox3D a, b;
        CZVector3 move;
    } const cases[] = {
        {{{0, 0, 0}, {2, 2, 2}}, {{1.5f, 0, 0}, {3, 2, 2}}, {0.5f, 0, 0}},
        {{{0, 0, 0}, {2, 2, 2}}, {{0, -1, 0}, {2, 0.25f, 2}}, {0, -0.25f, 0}},
        {{{0, 0, 0}, {1, 1, 1}}, {{1, 0, 0}, {2, 1, 1}}, {0, 0, 0}},
        {{{0, 0, 0}, {1, 1, 1}}, {}, {0, 0, 0}},
    };
    for (const auto& test : cases) {
        CZVector3 move;
        ZBoxSeparation(test.a, test.b, &move);
        EXPECT_TRUE(Near(move, test.move));
    }
}

// Placed at x = 10, the box spans 9 to 11. A sphere at its centre with radius 0.5 goes to 11 +
// 0.5; both x faces are equally near, and the positive one wins. A centre at 11.2 is outside
// already and is pushed by just 0.3.
TEST(BoxHelpers, PushSpheresOutOfBoxes) {
    const CZBox3D box({-1, -2, -3}, {1, 2, 3});
    CZFullKS state;
    state.SetPosition({10, 0, 0});
    struct {
        CZVector3 point;
        float radius;
        bool touches;
        CZVector3 free;  // the nearest centre at which the sphere only touches the box
    } const cases[] = {
        {{10, 0, 0}, 0.5f, true, {11.5f, 0, 0}},
        {{10, -1.9f, 0}, 0, true, {10, -2, 0}},
        {{11.2f, 0, 0}, 0.5f, true, {11.5f, 0, 0}},
        {{10, 0, 4}, 0.5f, false, {}},
        {{11.2f, 0, 0}, 0, false, {}},
    };
    for (const auto& test : cases) {
        CZVector3 contact, push;
        ASSERT_EQ(ZSphereBoxContact(box, state, test.point, test.radius, &contact, &push), test.touches);
        if (!test.touches) continue;
        EXPECT_TRUE(Near(test.point + push, test.free));
    }
}

TEST(BoxHelpers, TurnOnePointTowardsAnother) {
    CZFullKS a, b;
    a.SetPosition({0, 5, 0});
    CZOrientation rotation;
    CZVector3 pull;
    // The point at x = 2 turns about b's origin towards (0, 5, 0). It ends at (0, 2, 0), so 3
    // units of pull are left.
    ZRotationAndPullBetweenPoints({0, 0, 0}, a, {2, 0, 0}, b, &rotation, &pull);
    EXPECT_TRUE(Near(rotation.Rotate({1, 0, 0}), {0, 1, 0}));
    EXPECT_TRUE(Near(pull, {0, 3, 0}));
    // A point on the pivot itself has no direction to turn, which gives the identity.
    ZRotationBetweenPoints({0, 0, 0}, a, {0, 0, 0}, b, &rotation);
    EXPECT_TRUE(rotation.IsIdentity());

    // Far away, only rounding is ignored.
    a.SetPosition({10000, 0.005f, 0});
    b.SetPosition({9999, 0, 0});
    // Floats near 10000 are about 0.001 apart. The offset of 0.005 at a distance of 1 is more than
    // that, and must give a turn of 0.005 radians.
    ZRotationBetweenPoints({0, 0, 0}, a, {1, 0, 0}, b, &rotation);
    EXPECT_NEAR(rotation.GetAngle(), 0.005f, 0.001f);
}

TEST(FreeSpace, EndsAtTheNextObstacle) {
    CZFrameworkStub framework;
    const int world = framework.AddWorld();
    // An object has to be a macro object before its info can be given the obstacle flag.
    const auto add = [&](const CZVector3& position) {
        auto* object = framework.Make<CZNullObject>();
        object->SetKSAndUnitBox(framework.Make<CZFullKS>());
        object->GetKS()->SetPosition(position);
        framework.AddObjectToWorld(object, world);
        object->SetMacroObject(true);
        object->GetMacroObjectInfo()->SetFlag(kZMOObstacle, true);
        return object;
    };
    auto* object = add({0, 0, 0});
    add({4, 0, 0});
    add({7, 0.2f, 0});
    add({0, -3, 0});
    add({0, 5, 5})->SetFlag(kZObjectVisible, false);
    CZVector3 free;
    object->GetParamVct3(kZParamObjectFreeSpaceMax, 0, &free);
    // The boxes reach 0.5 to either side, so the neighbour at x = 4 leaves 4 - 0.5 - 0.5 = 3. The
    // one at 7 is further away and changes nothing. Directions without an obstacle give FLT_MAX.
    EXPECT_TRUE(Near(free, {3, FLT_MAX, FLT_MAX}));
    object->GetParamVct3(kZParamObjectFreeSpaceMin, 0, &free);
    EXPECT_TRUE(Near(free, {FLT_MAX, 2, FLT_MAX}));

    // The size of the scene's objects makes no difference.
    for (CZObject* each : *framework.GetMacroObjects()) {
        each->GetKS()->SetPosition(each->GetKS()->GetPosition() * 256);
        each->GetKS()->SetScale({256, 256, 256});
    }
    object->GetParamVct3(kZParamObjectFreeSpaceMax, 0, &free);
    // Positions and sizes have both grown 256 times, and so has the gap: 3 * 256 = 768.
    EXPECT_TRUE(Near(free, {768, FLT_MAX, FLT_MAX}));

    object->GetMacroObjectInfo()->SetFlag(kZMOObstacle, false);
    object->GetParamVct3(kZParamObjectFreeSpaceMin, 0, &free);
    // An object that isn't an obstacle itself gets -1 in all directions.
    EXPECT_TRUE(Near(free, {-1, -1, -1}));
}
