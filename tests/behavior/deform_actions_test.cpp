// Actions that deform a shape under the mouse, until it returns to rest.
#include "behavior/deform_actions.h"

#include <cmath>

#include "behavior_fixture.h"
#include "framework/update_scheduler.h"
#include "geometry/geometry.h"
#include "geometry/mesh_surface.h"
#include "scene/shape.h"
#include "scene/world.h"
#include "support/near.h"
#include "support/user_drag.h"
#include "support/viewer_scene.h"

namespace {

class DeformActions : public testing::Test {
protected:
    // The mouse is put at 32, 24, the middle of the 64 by 48 viewer. The rest positions must be
    // taken before any action runs, because GetDepth measures against them.
    DeformActions() {
        scene.AddWindowlessViewer(64, 48);
        shape = scene.AddQuad({0, 0, 0}, 40, 40, {1, 0, 0});
        rest = GetPositions();
        push = scene.framework.Add<CZPushSurfaceAction>();
        push->SetUp(shape, 0.3f, 0.5f, 1);
        push->SetParamFloat(kZParamPushActionRate, 0, 1);
        push->SetParamFloat(kZParamPushActionReleaseRate, 0, 1);
        MoveMouse(scene.framework, 32, 24);
    }

    // Reads the geometry that the shape has at the moment, so after SetGeometry the result belongs
    // to the new mesh.
    std::vector<CZVector3> GetPositions() {
        const CZGeometry* mesh = shape->GetGeometry();
        std::vector<CZVector3> positions;
        for (int i = 0; i < mesh->GetVertexCount(); i++) positions.push_back(mesh->GetPosition(i));
        return positions;
    }
    // Gives the largest distance of any vertex from its rest position, so 0 means that the whole
    // mesh is exactly back. The current mesh needs at least as many vertices as the one in rest.
    float GetDepth() {
        float depth = 0;
        const std::vector<CZVector3> positions = GetPositions();
        for (size_t i = 0; i < rest.size(); i++) depth = std::max(depth, (positions[i] - rest[i]).Length());
        return depth;
    }
    // Makes 20 ticks for each second, so Run(0.5f) is 10 ticks. Parts of a tick are dropped.
    void Run(float seconds) {
        for (int i = 0; i < int(seconds * 20); i++) scene.framework.Tick(0.05f);
    }
    // Compared before and after an action, this shows whether a deformer was left in the world.
    int CountProcessors() { return scene.world->GetProcessors().GetCount(); }

    ViewerScene scene;
    CZShape* shape;
    CZPushSurfaceAction* push;
    std::vector<CZVector3> rest;
};

}  // namespace

TEST_F(DeformActions, LeaveNothingBehind) {
    const int count = CountProcessors();
    push->Start(0);
    Run(1);
    EXPECT_EQ(GetDepth(), 0) << "the clock stands";
    scene.framework->StartClock();
    push->Start(0);
    Run(1);
    EXPECT_GT(GetDepth(), 0.1f);
    push->Stop();
    // This start comes while the shape is still being released and doesn't begin a new push. The
    // shape is still deformed after half a second, but back at rest a second later.
    push->Start(0);
    Run(0.5f);
    EXPECT_GT(GetDepth(), 0.02f);
    Run(1);
    EXPECT_EQ(GetDepth(), 0);
    EXPECT_EQ(CountProcessors(), count);
    // The geometry must also have given up its copy of the rest positions, not only have returned
    // to them.
    EXPECT_FALSE(shape->GetGeometry()->KeepsRestPositions());

    // The shape is restored at once if the release rate is 0, or if the action is deleted.
    push->SetParamFloat(kZParamPushActionReleaseRate, 0, 0);
    push->Start(0);
    Run(1);
    EXPECT_GT(GetDepth(), 0.1f);
    push->Stop();
    EXPECT_EQ(GetDepth(), 0);
    push->Start(0);
    Run(1);
    // Deleting the action in the middle of a push restores the shape without another tick. The
    // push pointer is invalid from here on.
    scene.framework->DeleteAction(push);
    EXPECT_EQ(GetDepth(), 0);
    EXPECT_EQ(CountProcessors(), count);
}

TEST_F(DeformActions, CleanUpTheGeometryThatTheyDeformed) {
    const int count = CountProcessors();
    scene.framework->StartClock();
    push->Start(0);
    Run(1);
    // The action has to clean up the geometry that it deformed, and after the exchange the shape
    // no longer leads to it. The pointer is kept so that the old mesh can be checked.
    CZGeometry* old = shape->GetGeometry();
    shape->SetGeometry(scene.MakeQuadMesh(10, 10));
    push->Stop();
    Run(2);
    EXPECT_FALSE(old->KeepsRestPositions());
    EXPECT_EQ(CountProcessors(), count);

    // The deformer can be deleted before the action ends.
    push->Start(0);
    // A few ticks are enough for the deformer to exist, so that FindDriver can find it on the new
    // geometry.
    Run(0.2f);
    scene.framework->DeleteProcessor(shape->GetGeometry()->FindDriver(kZClassPushSurfaceDeform, kZNoParam));
    // With its deformer gone, the action must still take a stop and a quick start and stop, and
    // leave no processor behind.
    push->Stop();
    push->Start(0);
    push->Stop();
    Run(2);
    EXPECT_EQ(CountProcessors(), count);
}

// An automatic clock rests while nothing depends on the time. That doesn't pause the scene.
TEST_F(DeformActions, WorkWhileAnAutomaticClockRests) {
    scene.framework->StartClock();
    scene.framework->GetUpdateScheduler()->EnableAutoClock();
    Run(0.5f);
    // If the clock were still running, the rest of the test would prove nothing, so it ends here.
    ASSERT_FALSE(scene.framework->GetClock()->IsRunning());
    push->Start(0);
    Run(1);
    EXPECT_GT(GetDepth(), 0.1f);
    push->Stop();
    // The drag on a second quad begins right after the stop, while the release is still going on.
    // It must not keep the shape from reaching its rest position.
    UserDrag(scene.framework, {scene.AddQuad({0, 0, 1}, 4, 4, {0, 1, 0})}, {}, 32, 24).MoveTo(40, 24);
    EXPECT_GT(GetDepth(), 0);
    Run(2);
    EXPECT_EQ(GetDepth(), 0) << "also after a drag";
}

// The part above the pivot bends with the mouse, up to the angles that the action allows.
TEST_F(DeformActions, BendWithTheMouseAndStraightenAgain) {
    const int count = CountProcessors();
    auto* bend = scene.framework.Add<CZBendDeformAction>();
    bend->SetShape(shape);
    bend->SetParamVct3(kZParamBendActionPivot, 0, {0, 5, 0});
    bend->SetParamFloat(kZParamBendActionRate, 0, 1);
    bend->SetParamFloat(kZParamBendActionBackRate, 0, 1);
    bend->SetParamFloat(kZParamBendActionMaxAngle, 0, 0.5f);
    scene.framework->StartClock();
    bend->Start(0);
    // The mouse moves pixel by pixel with no ticks between, far enough to the right to reach the
    // maximum angle of 0.5.
    for (int x = 32; x < 56; x++) MoveMouse(scene.framework, x, 24);
    const std::vector<CZVector3> bent = GetPositions();
    for (size_t i = 0; i < rest.size(); i++) {
        CZVector3 expected = rest[i];
        if (rest[i].y > 5) {  // the full extent of 20 would bend by 0.5, these 15 units by 0.375
            // The 15 units above the pivot become an arc of 0.375, so its radius at x = 0 is 15 /
            // 0.375 = 40 and its centre is at (40, 5). A point at (20, 20) has the radius 20 and
            // lands near (21.39, 12.33). Points up to the height of the pivot stay where they are.
            const float angle = 0.375f, radius = 40 - rest[i].x;
            expected = {40 - radius * std::cos(angle), 5 + radius * std::sin(angle), 0};
        }
        EXPECT_TRUE(Near(bent[i], expected)) << i;
    }

    bend->Stop();
    // With a back rate of 1, half a second isn't enough to straighten the shape, but one and a
    // half seconds are.
    Run(0.5f);
    EXPECT_GT(GetDepth(), 0.1f);
    Run(1);
    EXPECT_EQ(GetDepth(), 0);
    EXPECT_EQ(CountProcessors(), count);
    EXPECT_FALSE(shape->GetGeometry()->KeepsRestPositions());
}

TEST_F(DeformActions, KeepTheirSettingsWithinLimits) {
    push->SetParamFloat(kZParamPushActionRadius, 0, 0.05f);
    push->SetParamFloat(kZParamPushActionRate, 0, 1.7f);
    EXPECT_EQ(push->GetParamFloat(kZParamPushActionRadius, 0), 0.1f);
    EXPECT_EQ(push->GetParamFloat(kZParamPushActionRate, 0), 1);

    auto* bend = scene.framework.Add<CZBendDeformAction>();
    bend->SetShape(shape);
    // Setting the shape also sets the extent, here to half the height of the 40 unit quad.
    EXPECT_EQ(bend->GetParamFloat(kZParamBendActionExtent, 0), 20);
    CZVector3 direction;
    const auto setAxis = [&](int axis) {
        bend->SetParamLong(kZParamBendActionAxis, 0, axis);
        bend->GetParamVct3(kZParamBendActionDirection, 0, &direction);
        return direction;
    };
    EXPECT_TRUE(Near(setAxis(4), {0, -1, 0}));
    EXPECT_TRUE(Near(setAxis(9), {0, 0, 1}));
    EXPECT_TRUE(Near(setAxis(6), {1, 1, 1}));
    // A direction that is almost the y axis is recognised as axis 1. The zero vector after it
    // gives no direction, and the axis stays at 1.
    bend->SetParamVct3(kZParamBendActionDirection, 0, {0.0005f, 0.9995f, 0});
    EXPECT_EQ(bend->GetParamLong(kZParamBendActionAxis, 0), 1);
    bend->SetParamVct3(kZParamBendActionDirection, 0, {0, 0, 0});
    EXPECT_EQ(bend->GetParamLong(kZParamBendActionAxis, 0), 1);
    // The maximum is set first, because the minimum is held against it: 2 is cut to 1.
    bend->SetParamFloat(kZParamBendActionMaxAngle, 0, 1);
    bend->SetParamFloat(kZParamBendActionMinAngle, 0, 2);
    EXPECT_EQ(bend->GetParamFloat(kZParamBendActionMinAngle, 0), 1);
}
