// Dragging objects and the camera, from the press of a button to its release.
#include <gtest/gtest.h>

#include "animation/bounding_cns.h"
#include "animation/pin_joint_cns.h"
#include "animation/rigid_body_simulator.h"
#include "behavior/action_util.h"
#include "behavior/manip_camera_action.h"
#include "behavior/manip_object_action.h"
#include "framework/viewer3d.h"
#include "framework/viewer_set.h"
#include "geometry/mesh_primitives.h"
#include "interaction/snap_boxes.h"
#include "scene/camera.h"
#include "scene/composite_object.h"
#include "scene/constraint.h"
#include "scene/macro_object_info.h"
#include "scene/pose_lookup.h"
#include "scene/pose_mixer.h"
#include "scene/selection_info.h"
#include "scene/shape.h"
#include "scene/world.h"
#include "support/near.h"
#include "support/record_fuzzer.h"
#include "support/records.h"
#include "support/user_drag.h"
#include "support/viewer_scene.h"

namespace {

// Both the scene and the viewer get this size, which keeps a unit as large as a pixel. MoveTo
// depends on that, and on half of it, 120, being the pixel of the origin.
constexpr int kSize = 240;

// A scene seen from above, in which a unit is a pixel and the origin is in the middle of the view.
class ManipActions : public testing::Test {
protected:
    ManipActions() {
        viewer = scene.AddWindowlessViewer(kSize, kSize);
        scene.framework->StartClock();
    }

    // The position is the middle of the box: a default one at the origin reaches from -20 to 20 in
    // x and y. The expected places below are worked out from these edges.
    CZShape* AddBox(const CZVector3& position, float width = 40, float height = 40) {
        auto* mesh = scene.framework.Add<CZMeshCube>();
        mesh->SetParamFloat(kZParamCubeSizeX, 0, width);
        mesh->SetParamFloat(kZParamCubeSizeY, 0, height);
        mesh->SetParamFloat(kZParamCubeSizeZ, 0, 20);
        CZShape* box = scene.AddShape(mesh, scene.MakeMaterial({1, 1, 1}), position);
        box->SetMacroObject(true);
        return box;
    }
    CZCompositeObject* AddGroupOf(CZObject* member) {
        auto* group = scene.framework.Add<CZCompositeObject>();
        scene.world->AddChild(group);
        group->AddChild(member);
        // Being a child isn't all: the tie is set up as well, so that the tests can move the group
        // and see the member's own position change.
        TieToGroup(scene.framework, member->GetKS(), group->GetKS());
        return group;
    }
    // Keeps an object outside of another one.
    CZBoundingBoxCns* Bound(CZObject* object, CZObject* other) {
        // As created, the constraint keeps the object out of the other one. Tests that need it
        // kept within the other set the inside parameter on the returned constraint.
        auto* bounds =
            static_cast<CZBoundingBoxCns*>(scene.framework->CreateProcessor(kZClassBoundingBoxCns));
        bounds->Attach(object->GetKS(), other->GetKS(),
                       scene.framework->GetPoseMixer(object->GetKS(), kZMixerPriorityBounds, true));
        scene.framework->AddProcessor(bounds, true);
        return bounds;
    }
    // The action is only prepared. It takes hold of the object at Start, from wherever the mouse
    // is then.
    CZManipObjectAction* AddDrag(CZObject* object, int channel = kZParamKSPosition) {
        auto* action = scene.framework.Add<CZManipObjectAction>();
        action->Init(object, channel);
        return action;
    }
    // Moves the mouse to a place in the scene, and draws a frame there.
    void MoveTo(float x, float y) {
        // The scene's y points up and the view's points down, so (30, 50) becomes pixel (150, 70).
        // Fractions are cut off, so places should be whole numbers.
        MoveMouse(scene.framework, kSize / 2 + int(x), kSize / 2 - int(y));
        scene.Draw(viewer);
    }
    void Tick(int count) {
        // Steps of a twentieth of a second: 10 ticks are half a second. The expected speeds and
        // falls below count on this.
        for (int i = 0; i < count; i++) scene.framework.Tick(0.05f);
    }
    static CZVector3 GetPlace(const CZObject* object) { return object->GetKS()->GetPosition(); }
    // Null when no drag is running, which is how the tests see that a drag has cleaned up after
    // itself.
    CZProcessor* FindManipulator() { return scene.framework->FindProcessorByType(kZClassKSManipulator); }

    ViewerScene scene{kSize};
    CZViewer3D* viewer = nullptr;
};

}  // namespace

TEST_F(ManipActions, AnObjectThatIsLetGoNearAnotherOneStaysSnapped) {
    CZShape *wall = AddBox({0, 100, 0}, 200, 20), *box = AddBox({0, 0, 0});
    // The wall's lower face is at 100 - 10 = 90, and the box's upper face is 20 above its middle.
    // The two faces meet when the box is at y = 70.
    SnapBoxes::AddEntry(wall, true, "Nature=Face_SingleFace&BBoxFace=-Y&Sticky=1");
    SnapBoxes::AddEntry(box, false, "Nature=Face_SingleFace&BBoxFace=+Y&SnapDist=20&UnsnapDist=30");
    CZManipObjectAction* drag = AddDrag(box);
    drag->SetParamBool(kZParamManipAlign, true);
    drag->SetParamFloat(kZParamManipDragTransparency, 0, 0.5f);

    MoveTo(0, 0);
    drag->Start(0);
    EXPECT_TRUE(drag->IsRunning());
    MoveTo(15, 30);
    // The upper face is now at 75, a gap of 15, which is within the snap distance of 20. Even so,
    // the box keeps following the mouse until it is let go.
    MoveTo(30, 55);
    EXPECT_TRUE(Near(GetPlace(box), {30, 55, 0}, 0.01f));
    EXPECT_EQ(box->GetOwnTransparency(), 0.5f);
    drag->Stop();
    EXPECT_FALSE(drag->IsRunning());
    EXPECT_FALSE(FindManipulator());
    // The transparency was lent for the drag, so the stop has to give the old value back.
    EXPECT_EQ(box->GetOwnTransparency(), 0);
    Tick(3);
    EXPECT_TRUE(Near(GetPlace(box), {30, 70, 0}, 0.1f));
    // The lower face is now at 70, so a box that is still attached ends up at 70 - 20 = 50.
    wall->GetKS()->SetPosition({0, 80, 0});
    Tick(3);
    EXPECT_TRUE(Near(GetPlace(box), {30, 50, 0}, 0.1f));

    // Dragging the object again releases it from the wall.
    MoveTo(30, 50);
    drag->Start(0);
    // This opens a gap of 70 - 20 = 50, beyond the unsnap distance of 30, so the box stays where
    // it is dropped.
    MoveTo(0, 0);
    drag->Stop();
    Tick(3);
    EXPECT_TRUE(Near(GetPlace(box), {0, 0, 0}, 0.1f));
}

TEST_F(ManipActions, AThrownObjectFliesOn) {
    CZShape* box = AddBox({0, 0, 0});
    CZManipObjectAction* drag = AddDrag(box);
    drag->SetParamBool(kZParamManipThrow, true);
    drag->SetParamFloat(kZParamManipThrowFriction, 0, 0);
    MoveTo(0, 0);
    // The second round throws the other way while the box still flies from the first, as there is
    // no friction. The old speed must not add to the new one.
    for (int round = 0; round < 2; round++) {
        drag->Start(0);
        // Read after the start, since the box was moving until the drag took hold of it. It is no
        // longer near the pointer either, so only distances are compared.
        const CZVector3 start = GetPlace(box);
        for (int i = 1; i <= 10; i++) MoveTo(float(i * (round ? -4 : 4)), 0);
        drag->Stop();
        // Ten moves of 4 units, at a twentieth of a second each, make 40 units in half a second,
        // or 80 per second.
        const float speed = round ? -80 : 80;
        EXPECT_NEAR(GetPlace(box).x - start.x, speed / 2, 5);
        const float x = GetPlace(box).x;
        Tick(10);
        // Ten ticks are another half second, so without friction the box covers about the same 40
        // units again.
        EXPECT_NEAR(GetPlace(box).x - x, speed / 2, 8);
        MoveTo(0, 0);
    }
    ASSERT_TRUE(ZFindRigidBodySimulator(box));
    // The simulator is still moving the box when it is deleted. The tick after it has to cope with
    // that.
    scene.framework->DeleteEntity(box);
    Tick(1);
}

TEST_F(ManipActions, AThrownObjectGlidesAsFarAtAnyFrameRate) {
    CZShape* box = AddBox({0, 0, 0});
    CZManipObjectAction* drag = AddDrag(box);
    drag->SetParamBool(kZParamManipThrow, true);
    drag->SetParamFloat(kZParamManipThrowFriction, 0, 0.1f);
    for (const float frame : {0.02f, 0.05f, 0.1f}) {
        // The mouse goes back to the origin, but the box stays where the last throw took it. That
        // is why the glide is measured from x and not from 0.
        MoveTo(0, 0);
        drag->Start(0);
        for (int i = 1; i <= 10; i++) MoveTo(float(i * 4), 0);
        drag->Stop();
        const float x = GetPlace(box).x;
        // Each rate covers the same 5 seconds, in about 250, 100 or 50 steps. If friction were
        // applied per step instead of by time, the distances would differ widely.
        for (float time = 0; time < 5; time += frame) scene.framework.Tick(frame);
        EXPECT_NEAR(GetPlace(box).x - x, 40, 5) << frame;
    }
}

TEST_F(ManipActions, AFallingObjectIsHeldUntilItIsLetGo) {
    CZShape* box = AddBox({0, 20, 0});
    auto* body =
        static_cast<CZRigidBodySimulator*>(scene.framework->CreateProcessor(kZClassRigidBodySimulator));
    body->Attach(box);
    body->SetGravity({0, -100, 0});
    scene.framework->AddProcessor(body, true);
    // Half a second of falling gives the box a speed of about 100 * 0.5 = 50 downwards, which the
    // drag has to take away.
    Tick(10);
    CZManipObjectAction* drag = AddDrag(box);
    MoveTo(0, 0);
    drag->Start(0);
    MoveTo(30, 40);
    const CZVector3 held = GetPlace(box);
    // Two seconds of free fall would be 200 units, so any gravity that still acts during the drag
    // would show.
    Tick(40);
    EXPECT_TRUE(Near(GetPlace(box), held, 0.01f));
    drag->Stop();
    Tick(4);
    // From rest, 0.2 seconds give 0.5 * 100 * 0.04 = 2 units. Had the earlier speed of 50 survived
    // the drag, the box would be another 10 lower.
    EXPECT_NEAR(GetPlace(box).y, held.y - 2, 1) << "it falls from rest";
}

// The mouse moves beyond the bounds, but the object stays inside. From there, it follows its group.
TEST_F(ManipActions, AnObjectDraggedAgainstItsBoundsStaysInItsGroup) {
    CZShape *room = AddBox({0, 0, 0}, 160, 160), *box = AddBox({0, 0, 0}, 20, 20);
    CZCompositeObject* group = AddGroupOf(box);
    Bound(box, room)->SetParamBool(kZParamBoxCnsInside, true);

    CZManipObjectAction* drag = AddDrag(box);
    MoveTo(0, 0);
    drag->Start(0);
    // The room ends at 80 and half the box is 10, so its middle can get to about 70, not 110.
    MoveTo(110, 0);
    drag->Stop();
    const CZVector3 atWall = GetPlace(box);
    EXPECT_LT(atWall.x, 80);
    // The box has to move by the full 5. If the place of the mouse had been kept, 110 - 5 = 105
    // would still be outside, and the box would stay at the wall.
    group->GetKS()->SetPosition({-5, 0, 0});
    Tick(1);
    EXPECT_TRUE(Near(GetPlace(box), atWall - CZVector3(5, 0, 0), 0.01f));
}

// Whether clicks push it or the mouse drags it.
TEST_F(ManipActions, AnObjectInAGroupDoesntPassWhatItIsKeptOutOf) {
    CZShape *column = AddBox({0, 0, 0}), *box = AddBox({-60, 0, 0}, 20, 20);
    CZCompositeObject* group = AddGroupOf(box);
    Bound(box, column);
    // The tick after each step lets the constraint correct the place before the next step is
    // added.
    const auto push = [&](float way) {
        CZParamValue step;
        step.SetFloat(way);
        ZApplyParamOffset(box->GetKS(), kZParamKSPositionX, 0, step);
        Tick(1);
    };
    // Eight steps from -60 would end at 20, on the other side of the column. The box has to stop
    // where its edge meets the column's: -20 - 10 = -30.
    for (int i = 0; i < 8; i++) push(10);
    EXPECT_NEAR(GetPlace(box).x, -30, 0.01f);
    // One step back shows at once. If the blocked steps had been saved up, the box would not leave
    // the column yet.
    push(-10);
    EXPECT_NEAR(GetPlace(box).x, -40, 0.01f);

    CZManipObjectAction* drag = AddDrag(box);
    MoveTo(-40, 0);
    drag->Start(0);
    MoveTo(-10, 0);
    drag->Stop();
    EXPECT_NEAR(GetPlace(box).x, -30, 0.01f);
    // As with the room, the group moves the box from where it was stopped. Counted from the
    // mouse's -10, the box would be at -15, still inside the column, and be pushed back to -30.
    group->GetKS()->SetPosition({-5, 0, 0});
    Tick(1);
    EXPECT_NEAR(GetPlace(box).x, -35, 0.01f);
}

// An action sends it to the middle, from where two sides are equally near.
TEST_F(ManipActions, AnObjectInAGroupStaysOnItsSideOfAnObstacle) {
    // Both are 0.2 wide, so they touch when the box is 0.2 to either side of the wall. The sides
    // are 0.4 apart, far more than the tolerance below.
    CZShape *wall = AddBox({0, 0, 0}, 0.2f, 40), *box = AddBox({-5, 0, 0}, 0.2f, 0.2f);
    AddGroupOf(box);
    Bound(box, wall);
    CZParamValue middle, step;
    middle.SetFloat(0);
    step.SetFloat(0.1f);
    ZApplyParam(box->GetKS(), kZParamKSPositionX, 0, middle);
    Tick(1);
    // Either side would do after the first move, so the place is read and not prescribed. What
    // counts is that a small step in y doesn't make the box change sides.
    const float x = GetPlace(box).x;
    ZApplyParamOffset(box->GetKS(), kZParamKSPositionY, 0, step);
    Tick(1);
    EXPECT_NEAR(GetPlace(box).x, x, 0.01f);
}

// Not about the place beyond the wall to which it was sent.
TEST_F(ManipActions, AnObjectInAGroupTurnsOnTheSpotAtItsWall) {
    CZShape *room = AddBox({0, 0, 0}, 160, 160), *box = AddBox({0, 0, 0}, 20, 20);
    AddGroupOf(box);
    Bound(box, room)->SetParamBool(kZParamBoxCnsInside, true);
    CZParamValue beyond;
    beyond.SetFloat(110);
    ZApplyParam(box->GetKS(), kZParamKSPositionX, 0, beyond);
    Tick(1);
    EXPECT_LT(GetPlace(box).x, 80);

    CZManipObjectAction* drag = AddDrag(box, kZParamKSOrientation);
    drag->SetParamLong(kZParamManipRotationMode, 0, kZTrackballWorldZ);
    // The box is held with its middle near 70, so the mouse is on its right half here. Going to
    // (70, 8) takes it from the right of the middle to above it, about a quarter turn.
    MoveTo(78, 0);
    drag->Start(0);
    MoveTo(70, 8);
    drag->Stop();
    EXPECT_GT(box->GetKS()->GetOrientation().GetAngles().z, 0.5f);
    // A turn about the place at 110 would swing the middle of the box out of y = 0.
    EXPECT_NEAR(GetPlace(box).y, 0, 0.01f);
}

TEST_F(ManipActions, DragsAtTheSameTimeShareAManipulator) {
    CZShape *left = AddBox({-50, 0, 0}), *right = AddBox({50, 0, 0});
    CZManipObjectAction *first = AddDrag(left), *second = AddDrag(right);
    MoveTo(0, 0);
    first->Start(0);
    MoveTo(0, 10);
    // The second drag starts with the mouse already at y = 10. Each drag counts from its own
    // start, so at y = 30 the left box has moved by 30 and the right one by 20.
    second->Start(0);
    MoveTo(0, 30);
    EXPECT_TRUE(Near(GetPlace(left), {-50, 30, 0}, 0.01f));
    EXPECT_TRUE(Near(GetPlace(right), {50, 20, 0}, 0.01f));

    // Ends only this drag: the left box stays at 30 while the right one goes on. The shared
    // manipulator has to live until the last drag stops.
    first->Stop();
    MoveTo(0, 40);
    EXPECT_TRUE(Near(GetPlace(left), {-50, 30, 0}, 0.01f));
    EXPECT_TRUE(Near(GetPlace(right), {50, 30, 0}, 0.01f));
    EXPECT_TRUE(FindManipulator());
    second->Stop();
    EXPECT_FALSE(FindManipulator());
}

TEST_F(ManipActions, ADragGoesAlongTheAxisThatAJointLeaves) {
    CZShape *door = AddBox({0, 0, 0}), *frame = AddBox({-20, 0, 0});
    auto* hinge = static_cast<CZPinJointCns*>(scene.framework->CreateProcessor(kZClassPinJointCns));
    hinge->Setup(door->GetKS(), frame->GetKS(),
                 scene.framework->GetPoseMixer(door->GetKS(), kZMixerPriorityJoint, true), false);
    // The hinge is at the middle of the door's left edge, 20 from its own middle, and turns it in
    // the plane of the view.
    hinge->SetAnchorPosition({-20, 0, 0});
    hinge->SetAxis({0, 0, 1});
    scene.framework->AddProcessor(hinge, true);
    CZManipObjectAction* drag = AddDrag(door, kZParamKSOrientation);
    Tick(2);
    MoveTo(10, 0);
    drag->Start(0);
    // The mouse pulls upwards in small steps, to the right of the hinge, so the door turns
    // counterclockwise.
    for (int i = 1; i <= 5; i++) MoveTo(10, float(i) * 5);
    drag->Stop();
    Tick(2);
    const CZVector3 x = door->GetKS()->GetRotation().GetXAxis();
    EXPECT_GT(x.y, 0.1f);
    EXPECT_NEAR(x.z, 0, 1e-3f);
    // Wherever the door has turned to, its middle must be 20 units from the hinge along the door's
    // own x axis. Otherwise the drag has torn the joint.
    EXPECT_TRUE(Near(GetPlace(door), CZVector3(-20, 0, 0) + x * 20, 0.1f));

    // With the joint reversed, the frame follows the door.
    CZManipObjectAction* move = AddDrag(door);
    move->SetParamBool(kZParamManipReverseJoints, true);
    // The door has been turned by now, so both places are taken as they are and only the shifts
    // are compared.
    const CZVector3 doorStart = GetPlace(door), frameStart = GetPlace(frame);
    MoveTo(0, 0);
    move->Start(0);
    MoveTo(30, 30);
    Tick(2);
    move->Stop();
    Tick(2);
    EXPECT_TRUE(Near(GetPlace(door) - doorStart, {30, 30, 0}, 0.1f));
    EXPECT_TRUE(Near(GetPlace(frame) - frameStart, {30, 30, 0}, 0.1f));
}

TEST_F(ManipActions, TheSelectionIsDraggedInTheWaysThatItsObjectsAllow) {
    CZShape *free = AddBox({0, 0, 0}), *other = AddBox({50, 0, 0}), *sideways = AddBox({-50, 0, 0});
    for (CZObject* object : {free, other})
        object->GetMacroObjectInfo()->SetTranslationModes("Free Horizontal");
    // This box lacks the free mode that the other two have in common.
    sideways->GetMacroObjectInfo()->SetTranslationModes("Horizontal");
    auto* selection = scene.framework.Add<CZSelectionInfo>();
    for (CZObject* object : {free, other, sideways}) selection->Select(object);
    auto* drag = scene.framework.Add<CZManipSelectionAction>();
    drag->Init(selection, kZParamKSPosition);
    const CZEntityAddr action(drag);

    MoveTo(0, 0);
    drag->Start(0);
    // Two outputs for three selected objects: the sideways one isn't driven at all. It doesn't
    // even follow the horizontal part of the drag, as the check below shows.
    EXPECT_EQ(drag->GetOutputCount(), 2);
    MoveTo(10, 10);
    EXPECT_TRUE(Near(GetPlace(other), {60, 10, 0}, 0.01f));
    EXPECT_TRUE(Near(GetPlace(sideways), {-50, 0, 0}, 0.01f));

    // If the page deletes one of the dragged objects, the action continues with the other.
    scene.framework->DeleteEntity(free);
    // Compared through the address, which doesn't keep the action alive, so a deleted action would
    // be noticed.
    ASSERT_EQ(action.GetEntity(), drag);
    MoveTo(20, 20);
    EXPECT_TRUE(Near(GetPlace(other), {70, 20, 0}, 0.01f));
    scene.framework->DeleteEntity(other);
    ASSERT_EQ(action.GetEntity(), drag);
    // With the last dragged object gone, the manipulator goes too, but the action stays and can
    // still be stopped in the normal way.
    EXPECT_FALSE(FindManipulator());
    drag->Stop();
    EXPECT_EQ(drag->GetOutputCount(), 0);
}

TEST_F(ManipActions, WhatIsDraggedCanGoAtAnyTime) {
    for (int what = 0; what < 4; what++) {
        CZShape* box = AddBox({0, 0, 0});
        CZManipObjectAction* drag = AddDrag(box);
        drag->SetParamBool(kZParamManipThrow, true);
        drag->SetParamBool(kZParamManipAlign, true);
        const CZEntityAddr action(drag);
        MoveTo(0, 0);
        drag->Start(0);
        MoveTo(10, 0);
        // The list is made during the drag, because the manipulator is there only while it runs.
        CZEntity* const victims[] = {
            box, drag, FindManipulator(),
            scene.framework->GetPoseMixer(box->GetKS(), kZMixerPriorityGroup, false)};
        scene.framework->DeleteEntity(victims[what]);
        MoveTo(20, 0);
        if (action.GetEntity()) drag->Stop();
        // Deleting the box takes the action with it, unlike the selection's action above. Deleting
        // the manipulator or the mixer leaves an action that can still be stopped.
        EXPECT_EQ(action.GetEntity() != nullptr, what > 1);
        EXPECT_FALSE(FindManipulator());
        Tick(2);
    }
}

TEST_F(ManipActions, ACameraDragLeavesNothingButThePose) {
    CZCamera* camera = scene.camera;
    struct {
        int kind;
        int controller;
    } const cases[] = {{kZDragNothing, 0},
                       {kZDragPan, kZClassPanCamera},
                       {kZDragZoom, kZClassZoomCamera},
                       {kZDragOrbit, kZClassOrbitCamera}};
    const auto countControllers = [&] {
        int count = 0;
        for (const CZProcessor* processor : scene.world->GetProcessors())
            for (const auto& c : cases) count += processor->GetTypeId() == c.controller;
        return count;
    };
    for (const auto& c : cases) {
        auto* drag = scene.framework.Add<CZManipCameraAction>();
        drag->SetUp(c.kind);
        // Taken anew for each kind, since the camera keeps the pose that the drags before it left.
        const CZVector3 place = GetPlace(camera);
        const float height = camera->GetViewHeight();
        MoveTo(0, 0);
        drag->Start(0);
        // The second start must not add another controller, because a single stop has to remove
        // everything.
        drag->Start(0);
        EXPECT_EQ(countControllers(), c.controller ? 1 : 0);
        MoveTo(20, 30);
        MoveTo(40, 60);
        drag->Stop();
        EXPECT_EQ(countControllers(), 0);
        EXPECT_EQ(camera->GetKS()->GetDrivers().GetCount(), 0);
        // Nothing may react to the mouse after the stop. The checks that follow then see only what
        // the drag itself left: zoom changes the view height but not the place, while pan and
        // orbit do the reverse.
        MoveTo(0, 0);
        EXPECT_EQ(camera->GetViewHeight() != height, c.kind == kZDragZoom);
        EXPECT_EQ(!Near(GetPlace(camera), place, 0.01f), c.kind == kZDragPan || c.kind == kZDragOrbit)
            << c.kind;
    }

    // The camera is deleted during the drag.
    auto* drag = scene.framework.Add<CZManipCameraAction>();
    drag->SetUp(kZDragOrbit);
    // There is another camera before the first one is deleted, so the scene is not left without
    // one.
    scene.AddCamera({0, 0, 50});
    drag->Start(0);
    scene.framework->DeleteEntity(camera);
    // The controller goes with its camera, before any stop. The stop after it has nothing left to
    // remove.
    EXPECT_EQ(countControllers(), 0);
    drag->Stop();
}

// ---- Settings and records

TEST(ManipActionSettings, AreKeptWithinTheirLimits) {
    CZFrameworkStub framework;
    auto* drag = framework.Make<CZManipObjectAction>();
    auto* camera = framework.Make<CZManipCameraAction>();
    // In both kinds of action, these two settings exclude each other: turning one on turns the
    // other off.
    const std::tuple<CZAction*, int, int> pairs[] = {
        {drag, kZParamManipController, kZParamManipScheduled},
        {camera, kZParamManipCameraController, kZParamManipCameraScheduled}};
    for (const auto& [action, controller, scheduled] : pairs) {
        action->SetParamBool(scheduled, true);
        action->SetParamBool(controller, true);
        EXPECT_TRUE(action->GetParamBool(controller));
        EXPECT_FALSE(action->GetParamBool(scheduled));
        action->SetParamBool(scheduled, true);
        EXPECT_FALSE(action->GetParamBool(controller));
    }
    struct {
        int id;
        float value, kept;
    } const numbers[] = {{kZParamManipThrowFriction, 1.5f, 1},
                         {kZParamManipDragTransparency, -1, 0},
                         {kZParamManipGuideTransparency, 2, 1},
                         {kZParamManipGuidePeriod, -3, 0},
                         {kZParamManipGuidePeriod, 30, 30}};
    // Friction and transparency are held between 0 and 1. The period has a lower limit of 0, while
    // 30 is still kept as it is.
    for (const auto& c : numbers) {
        drag->SetParamFloat(c.id, 0, c.value);
        EXPECT_EQ(drag->GetParamFloat(c.id, 0), c.kept) << c.id;
    }
    const std::pair<int, int> modes[] = {{kZParamManipTranslationMode, 14},
                                         {kZParamManipRotationMode, 16},
                                         {kZParamManipScaleMode, 12},
                                         {kZParamManipPivotMode, 5}};
    for (const auto& [id, last] : modes) {
        // The value 0 has to be ignored, not moved to the nearest valid mode: after it, the last
        // mode is still set. One beyond the last must not get through either.
        for (const int mode : {last, last + 1, 0}) drag->SetParamLong(id, 0, mode);
        EXPECT_EQ(drag->GetParamLong(id, 0), last) << id;
    }

    // The pivot of a single target can be set in world coordinates.
    auto* object = framework.Make<CZNullObject>();
    object->SetKS(framework.Make<CZFullKS>());
    object->GetKS()->SetPosition({10, 0, 0});
    drag->Init(object, kZParamKSOrientation);
    // The object is at x = 10, so the world point (12, 3, 0) is kept as (2, 3, 0) relative to it.
    // Reading works either way.
    drag->SetParamVct3(kZParamManipPivotPoint, kZWorldCoordinates, {12, 3, 0});
    CZVector3 point;
    drag->GetParamVct3(kZParamManipPivotPoint, 0, &point);
    EXPECT_TRUE(Near(point, {2, 3, 0}));
    drag->GetParamVct3(kZParamManipPivotPoint, kZWorldCoordinates, &point);
    EXPECT_TRUE(Near(point, {12, 3, 0}));
}

TEST(ManipActionRecords, ComeBackAsTheyWere) {
    CZFrameworkStub framework;
    for (const int channel : {kZParamKSPosition, kZParamKSOrientation, kZParamKSScale}) {
        auto* drag = framework.Make<CZManipObjectAction>();
        drag->Init(nullptr, channel);
        for (const int id : {kZParamManipTranslationMode, kZParamManipRotationMode, kZParamManipScaleMode,
                             kZParamManipPivotMode})
            drag->SetParamLong(id, 0, 4);
        for (const int id : {kZParamManipKeepVolume, kZParamManipTrackballOption, kZParamManipThrow,
                             kZParamManipAlign, kZParamManipScheduled})
            drag->SetParamBool(id, true);
        drag->SetParamVct3(kZParamManipPivotPoint, 0, {1, 2, 3});
        drag->SetParamColor(kZParamManipGuideFillColor, 0, {1, 0, 0, 1});
        auto* copy = ExpectSameRecord(&framework, drag);
        // The scale mode comes back only if scale is the dragged channel. For the other channels
        // the copy has 1, even though 4 was set.
        EXPECT_EQ(copy->GetParamLong(kZParamManipScaleMode, 0), channel == kZParamKSScale ? 4 : 1);
        EXPECT_TRUE(copy->GetParamBool(kZParamManipAlign));

        FileOStream record;
        drag->WriteChunk(record);
        // Damaged records may be read as anything, so no result is checked; reading just has to
        // come to an end. The stream is told the writer's version, so that it expects the layout
        // in which the record was written.
        FuzzRecord(record.GetBytes(), [&](const uint8_t* bytes, size_t size) {
            CZIMemoryStream stream;
            stream.SetData(bytes, int64_t(size));
            stream.SetStreamVersion(&kZWriterVersion);
            framework.Make<CZManipObjectAction>()->ReadData(stream);
        });
    }
    auto* camera = framework.Make<CZManipCameraAction>();
    camera->SetUp(kZDragZoom, true);
    camera->SetParamLong(kZParamManipPanMode, 0, 3);
    camera->SetParamBool(kZParamManipCameraScheduled, true);
    EXPECT_EQ(ExpectSameRecord(&framework, camera)->GetParamLong(kZParamManipPanMode, 0), 3);
}

// Each version added fields. Missing ones get their default, or the value of a related field.
TEST(ManipActionRecords, OfOldScenesAreRead) {
    CZFrameworkStub framework;
    // The builds are chosen around those that added fields: 41 has none of them, and 42, 44, 46
    // and 49 each bring more.
    struct {
        CZStreamVersion version;
        int pivotMode;
        bool trackballOption, showsGuides;
        float transparency;
        float feedbackRed, outlineRed;
    } const cases[] = {
        {{3, 0, 41, 0}, kZPivotAutomatic, false, true, 0, 1, 1},
        {{3, 0, 42, 0}, 2, false, true, 0, 1, 1},
        {{3, 0, 44, 0}, 2, false, false, 0.25f, 0.5f, 0.5f},
        {{3, 0, 46, 0}, 2, false, false, 0.25f, 0.5f, 0.75f},
        {{3, 0, 49, 0}, 2, true, false, 0.25f, 0.5f, 0.75f},
    };
    for (const auto& c : cases) {
        const auto has = [&](int build) { return c.version.build >= build; };
        MemoryOStream record;
        record.SetStreamVersion(&c.version);
        // The qualified call writes only the part of the base class. The action's own fields
        // follow by hand, in the layout of the old build, and their order must match what the
        // reader expects.
        framework.Make<CZManipObjectAction>()->CZEntity::WriteData(record);
        record.WriteInt(kZParamKSOrientation);
        record.WriteByte(3);
        if (has(42)) record.WriteByte(2);
        for (const float value : {1, 2, 3}) record.WriteFloat(value);
        if (has(49)) record.WriteBool(true);
        // Builds before 44 get the two top bits in addition to the same lower six, and must still
        // come out with align off and guides shown.
        record.WriteByte(has(44) ? 0x3A : 0xFA);
        for (const float value : {0.5f, 0.1f, 15.0f}) record.WriteFloat(value);
        if (has(44))
            for (const float value : {0.25f, 0.5f, 2.0f}) record.WriteFloat(value);
        // Reds of 0.5, 0.625 and 0.75 tell the colours apart. Build 46 writes three, and the
        // outline is the third, 0.75. Build 44 writes two, and the outline takes over the feedback
        // colour's 0.5. Without any, both reds are 1.
        for (int i = 0; i < (has(46) ? 3 : has(44) ? 2 : 0); i++)
            CZColor(0.5f + 0.125f * float(i), 1, 1, 1).Write(record);

        auto* drag = framework.Make<CZManipObjectAction>();
        EXPECT_FALSE(ZFailed(ReadDataOf(drag, record.GetBytes(), c.version))) << c.version.build;
        EXPECT_EQ(drag->GetParamLong(kZParamManipPivotMode, 0), c.pivotMode);
        EXPECT_EQ(drag->GetParamBool(kZParamManipTrackballOption), c.trackballOption);
        EXPECT_EQ(drag->GetParamBool(kZParamManipShowGuides), c.showsGuides);
        EXPECT_EQ(drag->GetParamBool(kZParamManipAlign), has(44));
        EXPECT_TRUE(drag->GetParamBool(kZParamManipScheduled));
        EXPECT_FALSE(drag->GetParamBool(kZParamManipController));
        EXPECT_EQ(drag->GetParamFloat(kZParamManipStep, 0), 15);
        EXPECT_EQ(drag->GetParamFloat(kZParamManipDragTransparency, 0), c.transparency);
        CZColor feedback, outline;
        drag->GetParamColor(kZParamManipFeedbackColor, 0, &feedback);
        drag->GetParamColor(kZParamManipGuideOutlineColor, 0, &outline);
        EXPECT_EQ(feedback.r, c.feedbackRed);
        EXPECT_EQ(outline.r, c.outlineRed);
    }
}
