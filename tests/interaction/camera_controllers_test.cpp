// Camera controllers, driven by mouse moves in a real framework.
#include "interaction/camera_controllers.h"

#include <cmath>
#include <gtest/gtest.h>

#include "animation/bounding_cns.h"
#include "core/status.h"
#include "entity/mouse_state.h"
#include "framework/viewer3d.h"
#include "interaction/edit_processors.h"
#include "scene/camera.h"
#include "scene/pose_mixer.h"
#include "scene/shape.h"
#include "scene/world.h"
#include "support/near.h"
#include "support/user_drag.h"
#include "support/viewer_scene.h"

namespace {

// Runs pan, zoom and orbit drags on a camera 100 units away from the origin and checks where it
// ends up. A drag moves the mouse to its start, creates a controller, connects it to the camera
// through a pose mixer, adds it to the framework and only then begins; further mouse moves drive
// it. End() deletes the controller and its mixer, so that they can't influence the next drag. The
// last test uses no camera and runs edit processors that have no target.
constexpr int kWidth = 64, kHeight = 48;

// The camera looks at the origin from the positive z axis. A unit at the origin is one pixel.
class CameraControllers : public testing::Test {
protected:
    CameraControllers() { viewer = scene.AddWindowlessViewer(kWidth, kHeight); }

    // The near distance is 1 before the projection changes and becomes 0 only for an orthographic
    // camera. A perspective camera thus never gets a near distance of 0, for which its projection
    // isn't defined.
    void ResetCamera(bool orthographic) {
        camera->SetNearDistance(1);
        camera->SetOrthographic(orthographic);
        camera->SetFarDistance(1000);
        camera->SetFocusDistance(100);
        if (orthographic) {
            camera->SetNearDistance(0);
            camera->SetViewHeight(kHeight);
        } else {
            // The tangent of half the angle is 48 / 200 = 0.24. At a distance of 100 the view
            // reaches 24 units up and down, so it is as high as the orthographic view.
            camera->SetFieldOfView(2 * std::atan(kHeight / 200.0f));
        }
        camera->GetKS()->SetPosition({0, 0, 100});
        camera->GetKS()->SetOrientation({});
    }

    // These start and end a drag in the same way as an action does.
    CZPanCamera* BeginPan(int mode, int x, int y) {
        auto* pan = Make<CZPanCamera>(x, y);
        pan->Setup(false, false);
        pan->SetTargets(camera, GetMixer(pan), scene.framework->GetActiveGraphPort());
        pan->SetMode(mode);
        return Start(pan, &CZPanCamera::BeginPan);
    }
    CZZoomCamera* BeginZoom(int x, int y) {
        auto* zoom = Make<CZZoomCamera>(x, y);
        zoom->Setup(false, false, 1);
        zoom->SetTargets(camera, GetMixer(zoom));
        return Start(zoom, &CZZoomCamera::BeginZoom);
    }
    CZOrbitCamera* BeginOrbit(int mode, bool inPlace, int x, int y) {
        auto* orbit = Make<CZOrbitCamera>(x, y);
        orbit->Setup(false, false);
        orbit->SetTargets(camera, GetMixer(orbit), scene.framework->GetActiveGraphPort());
        orbit->SetMode(mode);
        orbit->SetRotateInPlace(inPlace);
        return Start(orbit, &CZOrbitCamera::BeginOrbit);
    }
    // The controller goes first, so that the mixer made for it is unused when the unused mixers
    // are deleted. Some tests call this without ending the drag, to remove a controller in the
    // middle of it.
    void End(CZProcessor* controller) {
        scene.framework->DeleteProcessor(controller);
        scene.framework->DeleteUnusedPoseMixers(camera->GetKS());
    }

    // The position of a point in the view, in the coordinates of the mouse.
    CZVector2 See(const CZVector3& point) {
        CZVector3 seen;
        EXPECT_TRUE(camera->WorldToScreen(point, scene.framework->GetActiveGraphPort(), &seen));
        // The screen counts y from the bottom row and the mouse from the top row, so 0 becomes 47.
        return {seen.x, kHeight - 1 - seen.y};
    }

    ViewerScene scene;
    CZViewer3D* viewer = nullptr;
    CZCamera* camera = scene.camera;

private:
    template <class T>
    T* Make(int x, int y) {
        MoveMouse(scene.framework, x, y);
        return static_cast<T*>(scene.framework->CreateProcessor(T().GetTypeId()));
    }
    CZPoseMixer* GetMixer(const CZProcessor* controller) {
        // The mixer has the priority of the controller. With true, the framework creates it if the
        // camera has none; a test that only looks for the existing one passes false.
        return scene.framework->GetPoseMixer(camera->GetKS(), controller->GetPriority(), true);
    }
    template <class T>
    T* Start(T* controller, void (T::*begin)()) {
        scene.framework->AddProcessor(controller, true);
        (controller->*begin)();
        return controller;
    }
};

}  // namespace

TEST_F(CameraControllers, KeepTheGrabbedPointUnderTheMouse) {
    // The camera moves against the mouse to hold the point, so x and y change by -20 and -10.
    // Along z, the same drag brings the camera 30 units nearer. The bare number 9 must leave it at
    // rest, like kZPanNone.
    const struct {
        int mode;
        CZVector3 moved;  // the move of the camera for a drag of 20 to the right and 10 up
    } cases[] = {{kZPanFree, {-20, -10, 0}}, {kZPanNone, {0, 0, 0}},     {kZPanAlongX, {-20, 0, 0}},
                 {kZPanAlongY, {0, -10, 0}}, {kZPanAlongZ, {0, 0, -30}}, {9, {0, 0, 0}}};
    const int processorCount = scene.world->GetProcessors().GetCount();
    for (const bool orthographic : {true, false}) {
        for (const auto& c : cases) {
            SCOPED_TRACE(c.mode);
            ResetCamera(orthographic);
            const CZVector3 grabbed{-12, 4, 0};
            const CZVector2 start = See(grabbed);
            CZPanCamera* pan = BeginPan(c.mode, int(std::lround(start.x)), int(std::lround(start.y)));
            // The mouse goes to (20, -10) from its start, back to (10, -5) and out again. Only the
            // last position may count; a camera that drifts on the way back would miss the
            // expected place.
            for (const int part : {3, 10, 5, 10}) {
                MoveMouse(scene.framework, int(std::lround(start.x)) + 2 * part,
                          int(std::lround(start.y)) - part);
            }
            EXPECT_TRUE(Near(camera->GetKS()->GetPosition(), CZVector3{0, 0, 100} + c.moved, 1e-3f));
            if (c.mode == kZPanFree) {
                EXPECT_TRUE(Near(See(grabbed), start + CZVector2{20, -10}, 1e-2f));
            }
            pan->EndPan();
            End(pan);
        }
    }
    EXPECT_EQ(scene.world->GetProcessors().GetCount(), processorCount)
        << "controllers and mixers stay behind";
}

TEST_F(CameraControllers, ZoomTowardsThePointInFocus) {
    // The size changes by the factor 1 + drag / 48. A drag of 12 turns 48 into 60 and 100 into
    // 125, and -24 halves both. A drag of -48 would give 0, so there the lower limits 0.5 and 1
    // are expected.
    const struct {
        bool orthographic;
        int drag;    // pixels upwards
        float size;  // of the view or, with perspective, the focus distance
    } cases[] = {{true, 12, 60},   {true, -24, 24},  {true, -48, 0.5f},
                 {false, 12, 125}, {false, -24, 50}, {false, -48, 1}};
    for (const auto& c : cases) {
        SCOPED_TRACE(c.drag);
        ResetCamera(c.orthographic);
        CZZoomCamera* zoom = BeginZoom(10, 47);
        MoveMouse(scene.framework, 3, 30);
        MoveMouse(scene.framework, 10, 47 - c.drag);
        EXPECT_TRUE(Near(camera->GetFocusPoint(), {0, 0, 0}, 1e-3f));
        EXPECT_NEAR(c.orthographic ? camera->GetViewHeight() : camera->GetFocusDistance(), c.size, 1e-3f);
        EXPECT_NEAR(camera->GetFarDistance() - camera->GetFocusDistance(), 900, 1e-2f);
        zoom->EndZoom();
        End(zoom);
    }

    // The point stays in focus when the camera isn't allowed to go as far away as the mouse wants.
    ResetCamera(false);
    // Half the diagonal of the quad is the root of 90 * 90 + 120 * 120, which is 150. This is the
    // radius of the sphere that the camera has to stay in.
    const CZShape* bounds = scene.AddQuad({0, 0, 0}, 180, 240, {1, 1, 1});
    auto* keep =
        static_cast<CZBoundingSphereCns*>(scene.framework->CreateProcessor(kZClassBoundingSphereCns));
    keep->Attach(camera->GetKS(), bounds->GetKS(),
                 scene.framework->GetPoseMixer(camera->GetKS(), kZMixerPriorityBounds, true));
    keep->SetParamBool(kZParamSphereCnsInside, true);
    keep->SetParamBool(kZParamSphereCnsUseShape, false);
    scene.framework->AddProcessor(keep, true);
    // The drag asks for a focus distance of 100 * (1 + 47 / 48), about 198, but the camera stops
    // at 150. The focus distance must match the place it really reached, or the focus point would
    // lie behind the origin. The second round starts at the limit.
    for (int i = 0; i < 2; i++) {
        CZZoomCamera* zoom = BeginZoom(10, 47);
        MoveMouse(scene.framework, 10, 0);
        End(zoom);
        EXPECT_NEAR(camera->GetKS()->GetPosition().z, 150, 0.1f);
        EXPECT_TRUE(Near(camera->GetFocusPoint(), {0, 0, 0}, 0.1f));
        EXPECT_NEAR(camera->GetFarDistance() - camera->GetFocusDistance(), 900, 0.1f);
    }

    // The point also stays in focus when another drag turns the camera about it before the zoom ends.
    CZZoomCamera* zoom = BeginZoom(10, 23);
    MoveMouse(scene.framework, 10, 47);
    // The zoom has just halved the distance from 150 to 75. This turn by 1 radian bypasses the
    // zoom controller, which must not bring back an older direction or position when it goes.
    camera->GetKS()->RotateAbout(CZOrientation::FromAngles({0, 1, 0}), {0, 0, 0});
    End(zoom);
    EXPECT_TRUE(Near(camera->GetFocusPoint(), {0, 0, 0}, 0.1f));
}

TEST_F(CameraControllers, SwingAboutThePointInFocusOrOnTheSpot) {
    const float half = std::sqrt(0.5f);
    for (const bool orthographic : {true, false}) {
        ResetCamera(orthographic);
        // A drag over 0.3 times the focus distance turns the ball by 90 degrees, and the view by half of
        // that. The first pixel of the drag doesn't determine its direction.
        CZOrbitCamera* orbit = BeginOrbit(kZTrackballViewY, false, 17, 23);
        // This move goes straight down and must not become the direction of the drag. From x = 17
        // to 47 the mouse then covers 30 units, 0.3 times the focus distance of 100.
        MoveMouse(scene.framework, 17, 24);
        MoveMouse(scene.framework, 30, 23);
        MoveMouse(scene.framework, 47, 23);
        EXPECT_TRUE(Near(camera->GetKS()->GetPosition(), {-100 * half, 0, 100 * half}, 0.1f));
        EXPECT_TRUE(Near(camera->GetFocusPoint(), {0, 0, 0}, 1e-2f));
        orbit->EndOrbit();
        End(orbit);

        // On the spot, the camera turns against the mouse, in both directions.
        for (const int way : {30, -30}) {
            ResetCamera(orthographic);
            orbit = BeginOrbit(kZTrackballViewY, true, 32, 23);
            MoveMouse(scene.framework, 32 + way, 23);
            EXPECT_TRUE(Near(camera->GetKS()->GetPosition(), {0, 0, 100}));
            // The camera looks along its negative z axis, so a negative x of this axis means that
            // it looks to the right.
            EXPECT_GT(camera->GetKS()->GetRotation().GetZAxis().x * (way > 0 ? -1 : 1), 0.1f);
            orbit->EndOrbit();
            End(orbit);
        }
    }

    // A camera that looks steeply down turns to the same side wherever the mouse grabs the view.
    for (const int y : {2, 23, 45}) {
        SCOPED_TRACE(y);
        ResetCamera(false);
        camera->GetKS()->SetOrientation(CZOrientation::FromAngles({-1.2f, 0, 0}));
        CZOrbitCamera* orbit = BeginOrbit(kZTrackballWorldY, true, 20, y);
        MoveMouse(scene.framework, 40, y);
        EXPECT_LT(camera->GetKS()->GetRotation().GetZAxis().x, -0.1f);
        orbit->EndOrbit();
        End(orbit);
    }

    // The first direction chooses the axis, once the drag is long enough to have one.
    ResetCamera(true);
    CZOrbitCamera* orbit = BeginOrbit(kZTrackballViewXOrViewY, false, 32, 23);
    // A move by 4 and 3 pixels has a length of 5, which is still too short to choose an axis.
    MoveMouse(scene.framework, 36, 20);
    EXPECT_TRUE(camera->GetKS()->GetRotation().IsIdentity());
    EXPECT_EQ(orbit->Update(), kZNothingToDo);
    // The mouse is now 8 pixels to the side of its start, which chooses the y axis. The 20 pixels
    // down that follow must not tilt the camera, so its own y axis keeps pointing up.
    MoveMouse(scene.framework, 40, 23);
    MoveMouse(scene.framework, 40, 43);
    EXPECT_NEAR(camera->GetKS()->GetRotation().GetYAxis().y, 1, 1e-5f);
    EXPECT_LT(camera->GetKS()->GetRotation().GetZAxis().x, -0.1f);
}

TEST_F(CameraControllers, RestWithoutAViewAndGoWithTheirCamera) {
    for (const int kind : {0, 1, 2}) {
        for (const bool mixerGoes : {false, true}) {
            ResetCamera(false);
            CZProcessor* controller = nullptr;
            if (kind == 0) controller = BeginPan(kZPanFree, 9, 9);
            if (kind == 1) controller = BeginZoom(9, 9);
            if (kind == 2) controller = BeginOrbit(kZTrackballFree, false, 9, 9);
            // The address loses its entity when that is deleted, so it can be checked afterwards,
            // while the raw pointer can't be used any more.
            const CZEntityAddr address(controller);
            MoveMouse(scene.framework, 12, 12);
            // Either loss must take the controller along, because without its mixer or its camera
            // it has nothing to move.
            if (mixerGoes)
                scene.framework->DeleteProcessor(
                    scene.framework->GetPoseMixer(camera->GetKS(), controller->GetPriority(), false));
            else
                scene.framework->DeleteObject(camera, false);
            EXPECT_EQ(address.GetEntity(), nullptr);
            MoveMouse(scene.framework, 20, 20);
            if (!mixerGoes) {
                camera = scene.AddCamera({0, 0, 100});
                scene.framework->SwitchCamera(camera);
            }
        }
    }

    // The viewer is deleted during a drag, and further drags begin without a viewer.
    CZPanCamera* pan = BeginPan(kZPanFree, 9, 9);
    scene.RemoveViewer(viewer);
    MoveMouse(scene.framework, 20, 20);
    End(pan);
    ResetCamera(false);
    // The three controllers act on the camera at the same time, and none has a view to measure the
    // mouse against. Each must report that there is nothing to do, and the camera must keep its
    // place.
    CZProcessor* controllers[] = {BeginPan(kZPanFree, 9, 9), BeginZoom(9, 9),
                                  BeginOrbit(kZTrackballFree, false, 9, 9)};
    MoveMouse(scene.framework, 20, 20);
    for (CZProcessor* controller : controllers) {
        EXPECT_EQ(controller->Update(), kZNothingToDo);
        End(controller);
    }
    EXPECT_TRUE(Near(camera->GetKS()->GetPosition(), {0, 0, 100}));
}

TEST(EditProcessors, RestWithoutATarget) {
    TestFramework framework;
    framework->CreateWorld();
    EXPECT_EQ(framework->CreateProcessor(kZClassBaseCtrlPntManipulator), nullptr);
    for (const int classId : {kZClassPosParamManipulator, kZClassOriParamManipulator, kZClassTranslateCtrlPnt,
                              kZClassRotateCtrlPnt, kZClassScaleCtrlPnt, kZClassSketching}) {
        CZProcessor* processor = framework->CreateProcessor(classId);
        ASSERT_NE(processor, nullptr);
        EXPECT_EQ(processor->GetTypeId(), classId);
        EXPECT_TRUE(processor->IsKindOf(classId) && processor->IsKindOf(kZClassProcessor));
        // This comparison relies on the class numbers from translate to scale belonging to the
        // control point manipulators alone. A new number in this range would have to have the same
        // base class.
        EXPECT_EQ(processor->IsKindOf(kZClassBaseCtrlPntManipulator),
                  classId >= kZClassTranslateCtrlPnt && classId <= kZClassScaleCtrlPnt);
        framework->AddProcessor(processor, true);
        framework.Tick(0.05f);
        EXPECT_EQ(processor->Update(), kZNothingToDo);
        framework->DeleteProcessor(processor);
    }
}
