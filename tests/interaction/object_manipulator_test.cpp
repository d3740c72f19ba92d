// Dragging objects with the mouse, in a real framework.
#include "interaction/object_manipulator.h"

#include <gtest/gtest.h>

#include "animation/bounding_cns.h"
#include "animation/pin_joint_cns.h"
#include "core/scalar.h"
#include "framework/viewer_set.h"
#include "geometry/mesh_fixture.h"
#include "geometry/mesh_primitives.h"
#include "scene/camera.h"
#include "scene/composite_geometry.h"
#include "scene/composite_object.h"
#include "scene/constraint.h"
#include "scene/macro_object_info.h"
#include "scene/null_object.h"
#include "scene/pose_lookup.h"
#include "scene/pose_mixer.h"
#include "scene/shape.h"
#include "scene/texture_projector.h"
#include "scene/world.h"
#include "support/allocation_counter.h"
#include "support/near.h"
#include "support/test_framework.h"
#include "support/user_drag.h"
#include "support/viewer_scene.h"

namespace {

// A view of 64 x 48 pixels with the origin in its middle. One pixel is one unit.
class ObjectManipulator : public testing::Test {
protected:
    // The view's size fixes the arithmetic of all the tests: with the default camera, world (x, y)
    // shows at pixel (32 + x, 24 - y), because pixel rows count downwards. Pixel (42, 18) is world
    // (10, 6), for example. Tests that change the camera have to work out their own scale.
    ObjectManipulator() { viewer = scene.AddWindowlessViewer(64, 48); }

    // The cube is scaled by its size, so the scale of a box's pose can be read as its size in
    // units. The scaling tests rely on this, as does the arithmetic of contacts: a box of size 4
    // reaches 2 units to each side of its position.
    CZShape* AddBox(const CZVector3& position, const CZVector3& size, const CZColor& color = {1, 0, 0}) {
        CZShape* box = scene.AddShape(scene.framework.Add<CZMeshCube>(), scene.MakeMaterial(color), position);
        box->GetKS()->SetScale(size);
        return box;
    }
    CZShape* AddObstacle(const CZVector3& position, const CZVector3& size, const CZColor& color = {1, 0, 0}) {
        CZShape* box = AddBox(position, size, color);
        // The obstacle flag lives in the macro object info, so the box is made a macro object
        // before the info is fetched.
        box->SetMacroObject(true);
        box->GetMacroObjectInfo()->SetFlag(kZMOObstacle, true);
        return box;
    }
    // Adds a constraint that keeps the object inside the room, mixed into the object's pose at the
    // priority for bounds. With the shape switched off, the object's position is what stays
    // inside: a box in a room that ends at y = 10 can have its centre at 10 and stick out by half
    // its size.
    void KeepInside(CZObject* object, CZObject* room) {
        auto* keep = scene.framework.Add<CZBoundingBoxCns>();
        keep->Attach(object->GetKS(), room->GetKS(),
                     scene.framework->GetPoseMixer(object->GetKS(), kZMixerPriorityBounds, true));
        keep->SetParamBool(kZParamBoxCnsInside, true);
        keep->SetParamBool(kZParamBoxCnsUseShape, false);
    }
    // Gives the object one snap definition, read from "Key=Value" texts joined by "&". A target is
    // something others snap to; a source, with target false, is what the dragged object brings
    // along. Calling this again for the same object adds a further definition.
    static void AddSnapEntry(CZObject* object, bool target, const char* text) {
        CZStringPtrFArray texts;
        texts.Split(text, "&");
        object->SetMacroObject(true);
        ZParseSnapKeyValues(object->GetMacroObjectInfo()->AddSnapDefinition(target), &texts);
    }
    // Draws a frame, which makes the manipulator search for snaps, and saves it.
    CZPicture Look(const char* name) {
        CZPicture picture = scene.Draw(viewer);
        picture.SavePng(testing::TempDir() + name + ".png");
        return picture;
    }

    ViewerScene scene;
    CZViewer3D* viewer = nullptr;
};

// Takes degrees, while the orientations and the angles read back from them are in radians.
CZOrientation MakeTurn(const CZVector3& axis, float degrees) {
    return CZOrientation::FromAxisAngle(axis, degrees * kZPi / 180);
}

}  // namespace

TEST_F(ObjectManipulator, MovesObjectsInEveryMode) {
    struct Case {
        int mode;
        CZVector3 moved;  // the move of the object for a drag of 10 to the right and 6 up
        // Zero leaves the drag unrounded. With a step of 4, the drag of (10, 6) is 2.5 and 1.5
        // steps, which round up to 3 and 2 and give the last case its (12, 8).
        float step = 0;
    };
    // The quarter turn about z takes the object's x axis to world y and its y axis to world -x. A
    // drag along one axis keeps just that part of the mouse's move: 6 for x, 10 for y. The z axis
    // points at the camera, so no move on the screen can follow it.
    const Case cases[] = {
        {kZTranslateFree, {10, 6, 0}}, {kZTranslateHorizontal, {10, 0, 0}}, {kZTranslateVertical, {0, 6, 0}},
        {kZTranslateX, {0, 6, 0}},  // the object is turned, so its x axis points up
        {kZTranslateY, {10, 0, 0}},    {kZTranslateZ, {0, 0, 0}},           {kZTranslateFree, {12, 8, 0}, 4},
    };
    CZShape* box = AddBox({0, 0, 0}, {4, 4, 4});
    // Both projections must give the same moves, so one table of cases serves for both.
    for (const bool orthographic : {true, false}) {
        scene.camera->SetOrthographic(orthographic);
        // A perspective view needs a near plane in front of the camera; the orthographic one can
        // start at zero.
        scene.camera->SetNearDistance(orthographic ? 0 : 1);
        // Half the height of the view is 24 units at a distance of 100, so the 48 rows of pixels
        // again cover 48 units there, and a pixel stays one unit.
        if (!orthographic) {
            // Keep the scale of the plane through the object.
            scene.camera->SetFieldOfView(2 * std::atan(24 / 100.0f));
        }
        for (const Case& c : cases) {
            box->GetKS()->SetPosition({0, 0, 0});
            // The pose is set anew for each case, since the step and the axes are judged from the
            // same start.
            box->GetKS()->SetOrientation(MakeTurn({0, 0, 1}, 90));
            UserDrag drag(scene.framework, {box}, {.mode = c.mode, .step = c.step}, 32, 24);
            drag.MoveTo(37, 20);
            drag.MoveTo(42, 18);
            EXPECT_TRUE(Near(box->GetKS()->GetPosition(), c.moved, 1e-3f)) << "mode " << c.mode;
            // Back at its first pixel, the drag must give the start pose exactly. This would fail
            // if the moves were added up with their rounding instead of being measured from the
            // start.
            drag.MoveTo(32, 24);
            EXPECT_TRUE(Near(box->GetKS()->GetPosition(), {0, 0, 0}, 1e-3f)) << "mode " << c.mode;
        }
    }
}

// Drags a group and one of its parts with a manipulator that runs first, as a controller, or in the order of
// the processor graph.
TEST_F(ObjectManipulator, MovesGroupsHoweverItRuns) {
    auto* group = scene.framework.Add<CZCompositeObject>();
    group->SetKSAndGeom(group->GetKS(), scene.framework.Add<CZCompositeGeom>());
    scene.world->AddChild(group);
    CZShape* part = AddBox({5, 0, 0}, {4, 4, 4});
    // AddBox has put the part into the world. It is taken out there first, so that the group is
    // its one parent.
    scene.world->RemoveChildAt(scene.world->IndexOfChild(part));
    group->AddChild(part);
    // Makes the part's pose follow the group's; being a child alone isn't what carries it along.
    TieToGroup(scene.framework, part->GetKS(), group->GetKS());
    // Pass 0 uses neither option, pass 1 runs the manipulator as a controller and pass 2 leaves
    // its place to the processor graph.
    for (int i = 0; i < 3; i++) {
        // The poses carry over from one pass to the next, so each pass compares with where it
        // began rather than with fixed places.
        const CZVector3 groupStart = group->GetKS()->GetPosition(), partStart = part->GetKS()->GetPosition();
        {
            UserDrag drag(scene.framework, {group}, {.controller = i == 1, .scheduled = i == 2}, 32, 24);
            drag.MoveTo(35, 20);
            drag.MoveTo(36, 22);
            scene.framework.Tick(0.05f);
        }
        // The drag object is gone by now. A further frame shows that group and part keep their
        // places without it.
        scene.framework.Tick(0.05f);
        EXPECT_TRUE(Near(group->GetKS()->GetPosition(), groupStart + CZVector3(4, 2, 0), 1e-3f)) << i;
        EXPECT_TRUE(Near(part->GetKS()->GetPosition(), partStart + CZVector3(4, 2, 0), 1e-3f)) << i;

        // A part that is dragged within the group keeps its new place.
        UserDrag drag(scene.framework, {part}, {.controller = i == 1, .scheduled = i == 2}, 32, 24);
        drag.MoveTo(34, 24);
        drag.Release();
        scene.framework.Tick(0.05f);
        // The part has moved 4 with the group and then 2 by itself, so it ends 6 to the right and
        // 2 up from the start of the pass.
        EXPECT_TRUE(Near(part->GetKS()->GetPosition(), partStart + CZVector3(6, 2, 0), 1e-3f)) << i;
    }
}

TEST_F(ObjectManipulator, MovesToTheFrontAndBack) {
    // The camera looks down at an angle on the floor at z = 0.
    scene.camera->SetOrthographic(false);
    scene.camera->SetFieldOfView(0.4f);
    // Turned by 60 degrees about x, the camera looks along (0, 0.87, -0.5). From here that line
    // meets the floor at about y = 4, close to the boxes.
    scene.camera->GetKS()->SetPosition({0, -100, 60});
    scene.camera->GetKS()->SetOrientation(MakeTurn({1, 0, 0}, 60));
    // The two modes turn the same mouse move into opposite directions: up the screen means away
    // from the camera in the first and towards it in the second.
    for (const int mode : {kZTranslateFrontBack, kZTranslateBackFront}) {
        CZShape* box = AddBox({0, 0, 0}, {4, 4, 4});
        UserDrag drag(scene.framework, {box}, {.mode = mode}, 32, 24);
        drag.MoveTo(32, 18);
        const CZVector3 up = box->GetKS()->GetPosition();
        drag.MoveTo(32, 30);
        const CZVector3 down = box->GetKS()->GetPosition();
        // The box must slide over the floor, so its height stays at zero although the mouse moves
        // up and down the screen. How far it goes depends on the perspective, so just its
        // direction and a least distance are checked.
        EXPECT_NEAR(up.z, 0, 1e-3f);
        EXPECT_NEAR(up.x, 0, 0.1f);
        if (mode == kZTranslateFrontBack) {
            EXPECT_GT(up.y, 3);
            EXPECT_LT(down.y, -3);
        } else {
            EXPECT_LT(up.y, -3);
            EXPECT_GT(down.y, 3);
        }
    }
}

TEST_F(ObjectManipulator, MovesOverTheFloorWithTheMouseWithoutPerspective) {
    const CZOrientation view = MakeTurn({1, 0, 0}, 45);
    scene.camera->GetKS()->SetOrientation(view);
    for (const float distance : {100.0f, 5.0f}) {
        // The view's z axis points from the origin back to the camera, so at either distance the
        // origin is in the middle of the picture. Without perspective, the distance must make no
        // difference.
        scene.camera->GetKS()->SetPosition(view.GetZAxis() * distance);
        CZShape* box = AddBox({0, 0, 0}, {1, 1, 1});
        UserDrag drag(scene.framework, {box}, {.mode = kZTranslateFrontBack}, 32, 24);
        drag.MoveTo(32, 14);
        // The mouse goes up 10 pixels, which is 10 units along the view's up axis. The floor is
        // seen at 45 degrees, so a move along y looks shorter by the factor cos 45, and the box
        // has to go 10 * sqrt(2), about 14.1.
        EXPECT_TRUE(Near(box->GetKS()->GetPosition(), {0, 10 * std::sqrt(2.0f), 0}, 0.01f));
    }
}

TEST_F(ObjectManipulator, TurnsObjectsAboutTheirPivot) {
    enum { kStays, kTurnsAbout };
    struct Case {
        int pivotMode;
        CZVector3 point;
        // What must happen to the positions when the first object is dragged alone and when both
        // are dragged. Objects that stay turn in place; the others also move on a circle about the
        // centre given for that case.
        int alone, together;
        CZVector3 aloneCentre = {}, togetherCentre = {};
    };
    // The first object is turned, so that its x axis points up, and is scaled by four.
    const Case cases[] = {
        {kZPivotOwnOrigin, {1, 0, 0}, kStays, kStays},
        {kZPivotBoxCentre, {1, 0, 0}, kStays, kTurnsAbout, {}, {0, 4, 0}},
        {kZPivotLocalPoint, {1, 0, 0}, kTurnsAbout, kStays, {10, 8, 0}},
        {kZPivotWorldPoint, {1, 0, 0}, kTurnsAbout, kTurnsAbout, {1, 0, 0}, {1, 0, 0}},
        {kZPivotAutomatic, {0, 0, 0}, kStays, kTurnsAbout, {}, {0, 4, 0}},
        {kZPivotAutomatic, {1, 0, 0}, kTurnsAbout, kTurnsAbout, {10, 8, 0}, {0, 4, 0}},
    };
    CZShape *first = AddBox({}, {4, 4, 4}), *second = AddBox({}, {4, 4, 4});
    for (const Case& c : cases) {
        for (const bool together : {false, true}) {
            const CZVector3 starts[] = {{10, 4, 0}, {-10, 4, 0}};
            std::vector<CZObject*> objects = {first};
            if (together) objects.push_back(second);
            for (size_t i = 0; i < objects.size(); i++) {
                objects[i]->GetKS()->SetPosition(starts[i]);
                objects[i]->GetKS()->SetOrientation(MakeTurn({0, 0, 1}, 90));
            }
            UserDrag drag(scene.framework, objects,
                          {.channel = kZParamKSOrientation,
                           .mode = kZTrackballViewZ,
                           .pivotMode = c.pivotMode,
                           .pivotPoint = c.point},
                          50, 20);
            drag.MoveTo(51, 20);  // the first pixel goes in another direction
            drag.MoveTo(50, 17);
            for (size_t i = 0; i < objects.size(); i++) {
                CZOrientation turn;
                // The test measures the turn that the drag has made and works out the position
                // from it. So it doesn't depend on how many degrees a pixel is worth, as long as
                // the object turns by more than 0.1 radians.
                turn.SetRelative(objects[i]->GetKS()->GetOrientation(), MakeTurn({0, 0, 1}, 90));
                EXPECT_GT(turn.GetAngle(), 0.1f);
                CZVector3 expected = starts[i];
                if ((together ? c.together : c.alone) == kTurnsAbout)
                    expected = turn.RotateAbout(starts[i], together ? c.togetherCentre : c.aloneCentre);
                EXPECT_TRUE(Near(objects[i]->GetKS()->GetPosition(), expected, 1e-3f))
                    << "pivot mode " << c.pivotMode << (together ? ", together" : "");
            }
        }
    }
}

TEST_F(ObjectManipulator, TurnsADoorOnItsHinge) {
    CZShape *frame = AddBox({0, 0, 0}, {2, 20, 2}), *door = AddBox({10, 0, 0}, {16, 18, 1});
    // The hinge is set up completely, with its mixer, anchor and axis, before it is added to the
    // framework.
    auto* hinge = static_cast<CZPinJointCns*>(scene.framework->CreateProcessor(kZClassPinJointCns));
    hinge->Setup(door->GetKS(), frame->GetKS(),
                 scene.framework->GetPoseMixer(door->GetKS(), hinge->GetPriority(), true), true);
    hinge->SetAnchorPosition({1, 0, 0});
    hinge->SetAxis({0, 1, 0});
    scene.framework->AddProcessor(hinge, true);
    scene.framework.Tick(0.05f);

    UserDrag drag(scene.framework, {door}, {.channel = kZParamKSOrientation}, 42, 24);
    drag.MoveTo(40, 20);
    // This drag would also tilt the door if it were free. The hinge allows just the turn about y,
    // so the door's y axis must stay upright.
    drag.MoveTo(36, 14);
    drag.Release();
    scene.framework.Tick(0.05f);
    const CZFullKS& state = *door->GetKS();
    EXPECT_TRUE(Near(state.GetRotation().GetYAxis(), {0, 1, 0}, 1e-3f));
    EXPECT_GT(std::abs(state.GetRotation().GetXAxis().z), 0.1f);
    // The door's centre starts at x = 10 and the anchor is at x = 1, so the centre must stay 9
    // units from the anchor along the door's own x axis, whatever the angle.
    EXPECT_TRUE(Near(state.GetPosition(), CZVector3{1, 0, 0} + state.GetRotation().GetXAxis() * 9, 0.01f));
}

// An object can share its pose with a texture projector. Dragging the object then changes the projection.
TEST_F(ObjectManipulator, ScalesTheFramesOfPictures) {
    auto* wall = static_cast<CZMeshSurface*>(AddBox({}, {1, 1, 1})->GetGeometry());
    auto* frame = scene.framework.Add<CZFullKS>();
    auto* projector = scene.framework.Add<CZTextureProjector>();
    projector->SetTarget(frame, wall, kZProjectBox);
    frame->SetScale({4, 4, 4});
    // The handle has no geometry of its own; it lends the frame's pose to the manipulator, which
    // takes objects.
    auto* handle = scene.framework.Add<CZNullObject>();
    handle->SetKS(frame);
    {
        UserDrag drag(scene.framework, {handle}, {.channel = kZParamKSScale}, 34, 24);
        drag.MoveTo(36, 24);
        // The drag starts on the right side of the frame, 2 units from its middle, and goes 2
        // units outwards, which adds 2 to the width.
        EXPECT_TRUE(Near(frame->GetScale(), {6, 4, 4}, 1e-3f));
    }

    // The pose of the projector's gizmo belongs to no object, but can also be dragged.
    CZFullKS* gizmo = projector->GetGizmoKS();
    gizmo->SetScale({4, 4, 4});
    // The mouse must be at its start before BeginDrag, because the drag is measured from there.
    MoveMouse(scene.framework, 34, 24);
    auto* manipulator = scene.framework.Add<CZKSManipulator>();
    manipulator->Setup(kZParamKSScale, false, false, 0, 1);
    // Without an object, the target is the pose's mixer, fetched at the manipulator's own
    // priority.
    manipulator->AddTarget(scene.framework->GetPoseMixer(gizmo, manipulator->GetPriority(), true));
    manipulator->BeginDrag();
    MoveMouse(scene.framework, 36, 24);
    EXPECT_TRUE(Near(gizmo->GetScale(), {6, 4, 4}, 1e-3f));
}

TEST_F(ObjectManipulator, ScalesObjectsInEveryMode) {
    struct Case {
        int mode;
        CZVector3 from, to;
        CZVector3 scale;
        bool keepVolume = false;
        float step = 0;
    };
    // Moving outwards by a unit adds a unit to the scale, on either side of the middle. The
    // uniform mode shares the move among the axes: 3 units add 1 to each. Keeping the volume turns
    // 4 * 4 * 4 = 64 into 16 * 2 * 2. Steps apply to the growth relative to the start: 18 units
    // are 4.5 times the scale of 4, which rounds to two steps of 2.5, so the scale grows by 5 * 4
    // to 24. The last drag would make the scale negative and stops at 0.01.
    const Case cases[] = {
        {kZScaleFree, {2, 0, 0}, {4, 0, 0}, {6, 4, 4}},
        {kZScaleFree, {-2, -2, 0}, {-4, -3, 0}, {6, 5, 4}},
        {kZScaleUniform, {2, 0, 0}, {5, 0, 0}, {5, 5, 5}},
        {kZScaleX, {2, 0, 0}, {4, 0, 0}, {6, 4, 4}},
        {kZScaleY, {2, 0, 0}, {4, 0, 0}, {4, 6, 4}},  // the drag needn't follow the axis
        {kZScaleZ, {2, 0, 0}, {1, 0, 0}, {4, 4, 3}},
        {kZScaleX, {2, 0, 0}, {14, 0, 0}, {16, 2, 2}, true},
        {kZScaleX, {2, 0, 0}, {20, 0, 0}, {24, 4, 4}, false, 2.5f},
        {kZScaleX, {20, 0, 0}, {1, 0, 0}, {0.01f, 4, 4}},
    };
    CZShape *box = AddBox({0, 0, 0}, {4, 4, 4}), *left = AddBox({}, {4, 4, 4});
    for (const Case& c : cases) {
        box->GetKS()->SetScale({4, 4, 4});
        UserDrag drag(scene.framework, {box},
                      {.channel = kZParamKSScale, .mode = c.mode, .step = c.step, .keepVolume = c.keepVolume},
                      int(32 + c.from.x), int(24 - c.from.y));
        drag.MoveTo(int(32 + c.from.x), int(25 - c.from.y));  // the first pixel goes in another direction
        drag.MoveTo(int(32 + c.to.x), int(24 - c.to.y));
        EXPECT_TRUE(Near(box->GetKS()->GetScale(), c.scale, 1e-3f)) << "mode " << c.mode;
        EXPECT_TRUE(Near(box->GetKS()->GetPosition(), {0, 0, 0}, 1e-3f));
    }

    // Several objects grow about the middle of their common box. The growth along a world axis scales the
    // matching axis of each object.
    box->GetKS()->SetScale({4, 4, 4});
    box->GetKS()->SetPosition({10, 0, 0});
    left->GetKS()->SetPosition({-10, 0, 0});
    left->GetKS()->SetOrientation(MakeTurn({0, 0, 1}, 90));
    // The common box reaches from x = -12 to 12, so the drag starts on its right side. Moving 12
    // units out makes its width of 24 into 36, a factor of 1.5: positions go from 10 to 15 and
    // sizes from 4 to 6. The left box is turned by 90 degrees, so its y axis is the one along
    // world x.
    UserDrag drag(scene.framework, {box, left}, {.channel = kZParamKSScale, .mode = kZScaleX}, 44, 24);
    drag.MoveTo(56, 24);
    EXPECT_TRUE(Near(box->GetKS()->GetPosition(), {15, 0, 0}, 1e-3f));
    EXPECT_TRUE(Near(left->GetKS()->GetPosition(), {-15, 0, 0}, 1e-3f));
    EXPECT_TRUE(Near(box->GetKS()->GetScale(), {6, 4, 4}, 1e-3f));
    EXPECT_TRUE(Near(left->GetKS()->GetScale(), {4, 6, 4}, 1e-3f));
}

TEST_F(ObjectManipulator, KeepsObstaclesApart) {
    CZShape* box = AddObstacle({-20, 0, 0}, {4, 4, 4});
    CZShape* wall = AddObstacle({0, 0, 0}, {4, 20, 20}, {0, 1, 0});
    const CZFullKS& state = *box->GetKS();
    UserDrag drag(scene.framework, {box}, {.collision = true}, 12, 24);
    // The box starts at x = -20 under pixel 12, so the mouse's pixel gives the place the box would
    // have without obstacles: pixel 20 is -12.
    drag.MoveTo(20, 24);
    EXPECT_TRUE(Near(state.GetPosition(), {-12, 0, 0}, 1e-3f));
    drag.MoveTo(31, 24);
    // The mouse asks for x = -1, but both boxes reach 2 units from their middles and touch when
    // the dragged one is at -4.
    EXPECT_NEAR(state.GetPosition().x, -4, 0.03f);
    drag.MoveTo(31, 18);  // along the wall
    EXPECT_TRUE(Near(state.GetPosition(), {-4, 6, 0}, 0.03f));
    // Touching the wall doesn't count as colliding.
    EXPECT_FALSE(box->GetMacroObjectInfo()->HasFlag(kZMOColliding));
    const CZPicture stopped = Look("stopped_drag");
    // The picture must agree with the poses: pixel (28, 18) is the middle of the red box, and
    // pixel (31, 18) lies on the green wall.
    EXPECT_GT(stopped.At(28, 18).r, 20);
    EXPECT_GT(stopped.At(31, 18).g, 20);
    // The box leaves the wall at once and is under the mouse again, so the distance lost at the
    // wall isn't kept as an offset.
    drag.MoveTo(24, 18);
    EXPECT_TRUE(Near(state.GetPosition(), {-8, 6, 0}, 1e-2f));
    drag.Release();

    // The box can enter the empty parts of a group, even after the group has moved.
    scene.framework->DeleteEntity(wall);
    auto* group = scene.framework.Add<CZCompositeObject>();
    group->SetKSAndGeom(group->GetKS(), scene.framework.Add<CZCompositeGeom>());
    scene.world->AddChild(group);
    // The parts cover x from 0 to 8 below y = 0 and x from 8 to 16 above it. The upper left
    // quarter of their common box is empty.
    for (const CZVector3& corner : {CZVector3(4, -4, 0), CZVector3(12, 4, 0)}) {
        CZShape* part = AddObstacle(corner, {8, 8, 8}, {0, 0, 1});
        scene.world->RemoveChildAt(scene.world->IndexOfChild(part));
        group->AddChild(part);
    }
    // The parts aren't tied to the group's pose, so they stay where they are. The obstacles must
    // be taken from the parts and not from the group's own pose.
    group->GetKS()->SetPosition({8, 0, 0});
    group->SetMacroObject(true);
    group->GetMacroObjectInfo()->SetFlag(kZMOObstacle, true);
    box->GetKS()->SetPosition({-10, 4, 0});
    UserDrag again(scene.framework, {box}, {.collision = true}, 22, 20);
    again.MoveTo(37, 20);
    // At x = 5 the box covers 3 to 7, within the empty quarter. It then stops at 6, where its
    // right side meets the upper part at x = 8.
    EXPECT_TRUE(Near(state.GetPosition(), {5, 4, 0}, 1e-2f));
    again.MoveTo(44, 20);
    EXPECT_NEAR(state.GetPosition().x, 6, 0.03f);
    Look("drag_into_group");
}

// The mouse leaves the room, but the boxes stay inside, at the same distance from each other.
TEST_F(ObjectManipulator, KeepsObstaclesApartInARoom) {
    CZShape* room = AddBox({0, 0, 0}, {40, 20, 20});
    AddObstacle({10, 7, 0}, {4, 4, 4});
    std::vector<CZObject*> boxes;
    for (const float x : {-10, -4}) {
        boxes.push_back(AddObstacle({x, 0, 0}, {4, 4, 4}));
        KeepInside(boxes.back(), room);
    }
    const auto expectPlaces = [&](float first, float second, float y) {
        EXPECT_TRUE(Near(boxes[0]->GetKS()->GetPosition(), {first, y, 0}, 0.03f));
        EXPECT_TRUE(Near(boxes[1]->GetKS()->GetPosition(), {second, y, 0}, 0.03f));
    };
    // The boxes are dragged as one: whatever stops one of them stops the other, so their distance
    // of 6 must last through the whole drag.
    UserDrag drag(scene.framework, boxes, {.collision = true}, 24, 24);
    drag.MoveTo(24, 5);
    // The mouse is 19 units up, but the room lets the centres go just to y = 10.
    expectPlaces(-10, -4, 10);
    drag.MoveTo(40, 5);  // the room keeps the boxes from passing above the obstacle
    // At this height the boxes reach down to y = 8 and the obstacle up to 9. The second box stops
    // at x = 6, with its side at the obstacle's left side at 8, and the first one waits behind it
    // at 0.
    expectPlaces(0, 6, 10);
    drag.MoveTo(0, 5);
    // Now the first box is the one that stops, at the room's end at x = -20.
    expectPlaces(-20, -14, 10);
    drag.MoveTo(24, 24);
    expectPlaces(-10, -4, 0);
    drag.Release();

    // A turned box could slide over the corner of the obstacle, were it not for the room.
    boxes[0]->GetKS()->SetOrientation(MakeTurn({0, 0, 1}, 45));
    UserDrag turned(scene.framework, {boxes[0]}, {.collision = true}, 22, 24);
    turned.MoveTo(22, 14);
    turned.MoveTo(44, 14);
    // The corner of the turned box is sqrt(8) from its centre. At y = 9, one unit below the
    // centre, its slanted side is at x + sqrt(8) - 1. It meets the obstacle's corner (8, 9) when x
    // = 9 - sqrt(8), about 6.2.
    EXPECT_TRUE(Near(boxes[0]->GetKS()->GetPosition(), {9 - std::sqrt(8.0f), 10, 0}, 0.03f));
}

TEST_F(ObjectManipulator, StopsATableWhenItsChairReachesTheWall) {
    auto* table = scene.framework.Add<CZCompositeObject>();
    table->SetKSAndGeom(table->GetKS(), scene.framework.Add<CZCompositeGeom>());
    scene.world->AddChild(table);
    CZShape *top = AddBox({0, 0, 0}, {8, 4, 4}), *drawer = AddObstacle({0, 0, 0}, {2, 2, 2});
    CZShape* chair = AddObstacle({0, 6, 0}, {4, 4, 4});
    for (CZShape* part : {top, drawer, chair}) {
        scene.world->RemoveChildAt(scene.world->IndexOfChild(part));
        table->AddChild(part);
        TieToGroup(scene.framework, part->GetKS(), table->GetKS());
    }
    KeepInside(chair, AddBox({0, 0, 0}, {40, 20, 20}));
    // The drawer's limit moves along with the table, since the top is a part of it too. It mustn't
    // hold the table back, unlike the limit of the chair, whose room stands still.
    KeepInside(drawer, top);
    auto* cloth = scene.framework.Add<CZNullObject>();
    cloth->SetKS(table->GetKS());  // parts can share the pose of their group
    table->AddChild(cloth);

    UserDrag drag(scene.framework, {table}, {}, 32, 24);
    drag.MoveTo(32, 4);
    // The mouse asks for 20 units. The chair starts at y = 6 and its centre may go to 10, so the
    // whole table gets 4.
    EXPECT_TRUE(Near(table->GetKS()->GetPosition(), {0, 4, 0}, 1e-3f));
    EXPECT_TRUE(Near(chair->GetKS()->GetPosition(), {0, 10, 0}, 1e-3f));
}

// The mesh of the wall arrives during the drag.
TEST_F(ObjectManipulator, StopsAtMeshesThatComeLater) {
    scene.framework->StartClock();
    scene.world->SetKSAndGeom(scene.world->GetKS(), scene.framework.Add<CZCompositeGeom>());
    scene.world->UpdateCompositeGeom();
    // The first pass stops the box by collision, the second by snapping. Both must use the mesh
    // that is built between the two moves.
    for (const bool aligns : {false, true}) {
        CZShape* box = AddObstacle({-20, 0, 0}, {4, 4, 4});
        CZShape* wall = AddObstacle({0, 0, 0}, {4, 20, 20});
        auto* mesh = scene.framework.Add<CZMeshSurface>();
        wall->SetGeometry(mesh);
        AddSnapEntry(wall, true, "Nature=Face_SingleFace&BBoxFace=-X");
        AddSnapEntry(box, false, "Nature=Face_SingleFace&BBoxFace=+X&SnapDist=5");
        UserDrag drag(scene.framework, {box}, {.collision = !aligns, .align = aligns}, 12, 24);
        drag.MoveTo(16, 24);
        BuildMesh(mesh, kCubeCorners, kCubeFaces);
        // For snapping, the box goes to x = -5, where its right side is 3 units from the face at x
        // = 0 and so within the snap distance of 5. For collisions, it is sent to -1, which is too
        // far.
        drag.MoveTo(aligns ? 27 : 31, 24);
        scene.Draw(viewer);
        drag.Release();
        // A snapped box isn't in its place at the release, but gets there in the frames that
        // follow.
        for (int i = 0; i < 3; i++) scene.framework.Tick(0.05f);
        EXPECT_NEAR(box->GetKS()->GetPosition().x, -2, 0.03f) << aligns;
        scene.framework->DeleteObject(box, true);
        scene.framework->DeleteObject(wall, true);
    }
}

TEST_F(ObjectManipulator, TurnsUntilSomethingIsInTheWay) {
    CZShape* bar = AddObstacle({0, 0, 0}, {40, 2, 2});
    AddObstacle({0, 15, 0}, {4, 4, 4});
    struct Case {
        float step, degrees;
    };
    // The bar is 1 unit thick to each side and meets the obstacle's corner (2, 13) at about 77
    // degrees, within the tolerance of 75. In steps of 30 degrees, 60 is the last one before the
    // obstacle.
    for (const Case& c : {Case{0, 75}, Case{30, 60}}) {
        bar->GetKS()->SetOrientation({});
        UserDrag drag(
            scene.framework, {bar},
            {.channel = kZParamKSOrientation, .mode = kZTrackballViewZ, .step = c.step, .collision = true},
            52, 24);
        // The mouse goes pixel by pixel, on past the point where the bar is stopped. The jump
        // sideways must not free the bar or turn it back.
        for (int y = 24; y > 1; y--) drag.MoveTo(y == 6 ? 55 : 52, y);  // sideways once, at the obstacle
        EXPECT_NEAR(bar->GetKS()->GetOrientation().GetAngles().z * 180 / kZPi, c.degrees, 3);
    }

    // While the bar is held up, the first direction of the drag still counts.
    bar->GetKS()->SetOrientation({});
    UserDrag drag(scene.framework, {bar},
                  {.channel = kZParamKSOrientation, .mode = kZTrackballViewZ, .collision = true}, 52, 24);
    for (int x = 53; x <= 72; x++) drag.MoveTo(x, 24);
    for (int y = 25; y <= 40; y++) drag.MoveTo(72, y);
    EXPECT_NEAR(bar->GetKS()->GetOrientation().GetAngles().z * 180 / kZPi, 75, 3);
}

TEST_F(ObjectManipulator, MeasuresHowFastItMoves) {
    scene.framework->StartClock();
    CZShape* box = AddObstacle({-20, 0, 0}, {4, 4, 4});
    AddObstacle({10, 0, 0}, {4, 40, 40});
    UserDrag drag(scene.framework, {box}, {.collision = true}, 12, 24);
    for (int i = 1; i <= 8; i++) drag.MoveTo(12 + i, 24);
    // The box moves one unit per mouse move. The expected 20 units per second fit frames of 0.05
    // seconds.
    EXPECT_TRUE(Near(drag.GetManipulator()->GetDragVelocity(), {20, 0, 0}, 1));

    // At the wall, the box stops, although the start point of the drag has changed.
    for (int i = 0; i < 12; i++) drag.MoveTo(42, 24);
    EXPECT_TRUE(Near(drag.GetManipulator()->GetDragVelocity(), {0, 0, 0}, 0.5f));
}

TEST_F(ObjectManipulator, TakesNoMemoryWhileItMoves) {
    std::vector<CZObject*> objects;
    for (int i = 0; i < 10; i++) objects.push_back(AddBox({float(i * 3), 0, 0}, {1, 1, 1}));
    for (const int channel : {kZParamKSPosition, kZParamKSOrientation, kZParamKSScale}) {
        UserDrag drag(scene.framework, objects, {.channel = channel}, 32, 24);
        // The first move may still allocate memory. The counter starts after it and covers a
        // single update.
        drag.MoveTo(40, 20);
        const AllocationCounter counter;
        drag.GetManipulator()->Update();
        EXPECT_EQ(counter.GetCount(), 0) << channel;
    }
}

// ---- Snapping

TEST_F(ObjectManipulator, ShowsWhereAnObjectSnapsAndLeavesItThere) {
    scene.framework->StartClock();
    CZShape* wall = AddBox({-16, 0, 0}, {12, 40, 40}, {0, 0, 1});
    CZShape* box = AddBox({20, 0, 0}, {8, 8, 8});
    AddSnapEntry(wall, true, "Nature=Face_SingleFace&BBoxFace=+X&Sticky=1");
    AddSnapEntry(box, false, "Nature=Face_SingleFace&BBoxFace=-X&SnapDist=5&UnsnapDist=5");
    box->GetKS()->SetOrientation(MakeTurn({0, 0, 1}, 5));

    UserDrag drag(scene.framework, {box}, {.align = true}, 52, 24);
    drag.MoveTo(50, 24);
    Look("before_guide");
    // The box is now at x = -2 and its left side at about -6, 4 units from the wall's face at -10
    // and within the snap distance of 5. The box itself stays under the mouse during the drag;
    // just the guide shows the snapped place.
    drag.MoveTo(30, 24);
    EXPECT_TRUE(Near(box->GetKS()->GetPosition(), {-2, 0, 0}, 1e-3f));
    Look("guide_starts");
    for (int i = 0; i < 30; i++) drag.MoveTo(30, 24);  // until the guide has reached its place
    const CZPicture guide = Look("guide");
    EXPECT_TRUE(Near(box->GetKS()->GetPosition(), {-2, 0, 0}, 1e-3f));
    // Snapped, the box would cover x from -10 to -2. Pixel 23 is at -9, left of the dragged box,
    // so the red there comes from the guide. Pixel 20 is at -12, inside the blue wall.
    EXPECT_GT(guide.At(23, 24).r, 80);  // the guide is beside the box, flush with the wall
    EXPECT_LT(guide.At(20, 24).r, 20);

    EXPECT_TRUE(drag.Release().HasStickyInfo());
    for (int i = 0; i < 3; i++) scene.framework.Tick(0.05f);
    // After the release the box goes to -6, with its side on the wall's face at -10, and loses its
    // tilt of 5 degrees to lie flat against it.
    EXPECT_TRUE(Near(box->GetKS()->GetPosition(), {-6, 0, 0}, 0.02f));
    EXPECT_TRUE(box->GetKS()->GetOrientation().IsNearIdentity(0.01f));
    CZConstraintPtrFArray sticky;
    ZCollectStickyConstraints(box->GetKS(), &sticky);
    ASSERT_EQ(sticky.GetCount(), 1);
    EXPECT_EQ(sticky[0]->GetTypeId(), kZClassContourCns);

    // If a mandatory entry finds no target, the drag is undone, and the constraint holds the box as before.
    const CZVector3 held = box->GetKS()->GetPosition();
    box->GetMacroObjectInfo()->GetSource(0)->SetFlag(kZParamSnapMandatory, true);
    // The wall's entry gets another snap type, so the box's entry, which is now mandatory, can't
    // match it.
    wall->GetMacroObjectInfo()->GetTarget(0)->SetSnapType(kZParamSnapType, "other");
    UserDrag undone(scene.framework, {box}, {.align = true}, 26, 24);
    undone.MoveTo(40, 24);
    undone.MoveTo(54, 20);
    Look("undone");
    // The sticky constraint must not hold the box back while it is dragged.
    EXPECT_GT(box->GetKS()->GetPosition().x, 10);
    EXPECT_TRUE(undone.Release().IsRevert());
    for (int i = 0; i < 5; i++) scene.framework.Tick(0.05f);
    EXPECT_TRUE(Near(box->GetKS()->GetPosition(), held, 0.02f));
    // Moving the wall by 4 shows that the constraint works again after the undone drag: the box
    // has to follow by the same 4 units.
    wall->GetKS()->SetPosition({-12, 0, 0});
    for (int i = 0; i < 3; i++) scene.framework.Tick(0.05f);
    EXPECT_TRUE(Near(box->GetKS()->GetPosition(), held + CZVector3{4, 0, 0}, 0.02f));
}

// ---- Deletions during a drag

TEST_F(ObjectManipulator, SurvivesDeletionsAndGivesTransparencyBack) {
    scene.framework->StartClock();
    // Names what is deleted in the middle of the drag, in the order of the entities array below.
    // With kNothing the drag runs undisturbed, as a comparison.
    enum { kDragged, kOther, kObstacle, kTarget, kCamera, kMixer, kNothing, kCount };
    for (const int channel : {kZParamKSPosition, kZParamKSOrientation, kZParamKSScale}) {
        for (int deleted = 0; deleted < kCount; deleted++) {
            for (const bool single : {true, false}) {
                CZShape *dragged = AddObstacle({-20, 0, 0}, {4, 4, 4}),
                        *other = AddObstacle({-20, 8, 0}, {4, 4, 4});
                CZShape *obstacle = AddObstacle({0, 0, 0}, {4, 40, 4}),
                        *target = AddBox({4, 0, 0}, {4, 4, 4});
                // The snap distance of 100 keeps the target within reach, so a snap can be under
                // way when something is deleted.
                AddSnapEntry(dragged, false, "Nature=Point_AllCorners&SnapDist=100");
                AddSnapEntry(target, true, "Nature=Point_AllCorners&Sticky=1");
                // A transparency other than zero shows whether the drag restores the old value or
                // just clears it.
                ZSetObjectTransparency(other, 0.25f);
                // The plain pointers can't tell whether their objects still exist. These addresses
                // are asked before the objects are used again.
                CZEntityAddr draggedAddress(dragged), otherAddress(other);

                std::vector<CZObject*> objects = {dragged};
                if (!single) objects.push_back(other);
                UserDrag drag(scene.framework, objects,
                              {.channel = channel, .transparency = 0.5f, .collision = true, .align = true},
                              12, 24);
                drag.MoveTo(20, 22);
                EXPECT_EQ(dragged->GetOwnTransparency(), 0.5f);
                scene.Draw(viewer);

                // The mixer is looked up while the drag runs, at the manipulator's priority, as it
                // is the one that the drag works through.
                CZEntity* entities[kCount] = {
                    dragged,      other,
                    obstacle,     target,
                    scene.camera, ZFindPoseMixer(dragged->GetKS(), drag.GetManipulator()->GetPriority()),
                    nullptr};
                if (entities[deleted]) scene.framework->DeleteEntity(entities[deleted]);
                if (deleted == kCamera) scene.camera = scene.AddCamera({0, 0, 100});
                // One move comes before the viewer gets its new camera, so the manipulator also
                // has to cope with a viewer whose camera was deleted.
                drag.MoveTo(32, 20);
                scene.framework->GetViewerSet()->SetViewerCamera(viewer, scene.camera);
                drag.MoveTo(33, 20);
                scene.Draw(viewer);
                drag.Release();
                scene.framework.Tick(0.05f);

                if (draggedAddress.GetEntity()) {
                    EXPECT_EQ(dragged->GetOwnTransparency(), 0) << deleted;
                }
                if (otherAddress.GetEntity()) {
                    EXPECT_EQ(other->GetOwnTransparency(), 0.25f) << deleted;
                }
                // Clears the scene for the next pass. The object deleted above is skipped, because
                // its pointer is no longer valid.
                for (CZObject* object : {dragged, other, obstacle, target})
                    if (object != entities[deleted]) scene.framework->DeleteEntity(object);
            }
        }
    }
}
