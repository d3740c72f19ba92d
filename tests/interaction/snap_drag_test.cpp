// The guides and the final pose when a macro object is dragged with alignment on.
#include <gtest/gtest.h>
#include <string>

#include "animation/sticky_constraints.h"
#include "geometry/mesh_primitives.h"
#include "interaction/pos_aligner.h"
#include "interaction/snap_boxes.h"
#include "material/material.h"
#include "scene/composite_geometry.h"
#include "scene/composite_object.h"
#include "scene/constraint.h"
#include "scene/pose_lookup.h"
#include "scene/pose_mixer.h"
#include "scene/shape.h"
#include "scene/world.h"
#include "support/near.h"
#include "support/test_framework.h"
#include "support/user_drag.h"
#include "support/viewer_scene.h"

namespace {

// These must agree with the colours of the wall and the box below and with the guide colours set
// in Drag, because the tests compare pixels with them.
const CZPixel kWall{0, 0, 255}, kBox{255, 255, 255}, kGuide{255, 0, 0}, kNothing{0, 0, 0};
constexpr int kSize = 240;

// A wall along the upper border of the view, and a box in front of it, seen from above. One unit is one
// pixel, and the origin is in the middle.
class SnapDrag : public testing::Test {
protected:
    SnapDrag() { scene.framework->StartClock(); }

    CZShape* AddBox(const CZVector3& position, const CZVector3& size, const CZColor& color) {
        auto* mesh = static_cast<CZMeshCube*>(scene.framework->CreateDataMap(kZClassMeshCube));
        scene.framework->AddDataMapToWorld(mesh, 0);
        // The size goes into the mesh instead of the scale. The loop relies on the parameters for
        // Y and Z following the one for X.
        for (int i = 0; i < 3; i++) mesh->SetParamFloat(kZParamCubeSizeX + i, 0, size[i]);
        mesh->MarkLoaded();
        CZShape* box = scene.AddShape(mesh, scene.MakeMaterial(color), position);
        box->SetMacroObject(true);
        return box;
    }
    CZCompositeObject* Group(std::initializer_list<CZObject*> members) {
        auto* group = scene.framework.Add<CZCompositeObject>();
        group->SetKSAndGeom(group->GetKS(), scene.framework.Add<CZCompositeGeom>());
        group->SetMacroObject(true);
        scene.world->AddChild(group);
        // Each member must be a direct child of the world, since it is looked up and removed
        // there. For nested groups, the inner one is therefore built first and then passed as a
        // member of the outer one.
        for (CZObject* member : members) {
            scene.world->RemoveChildAt(scene.world->IndexOfChild(member));
            group->AddChild(member);
            // Connects the poses: the tests move a group and expect its members to follow.
            TieToGroup(scene.framework, member->GetKS(), group->GetKS());
        }
        return group;
    }
    static void TurnBy(CZObject* object, float angle) {
        object->GetKS()->SetOrientation(CZOrientation::FromAngles({0, 0, angle}));
    }

    // Drags an object by its middle, by the given numbers of pixels, and draws the frames in between.
    std::unique_ptr<UserDrag> Drag(CZObject* object, int right, int up, const UserDragSettings& settings) {
        const CZVector3 from = object->GetKS()->GetPosition();
        // Picture rows count downwards while y points up, so y is subtracted. A box at (30, 70) is
        // grabbed at the pixel (150, 50).
        const int x = kSize / 2 + int(from.x), y = kSize / 2 - int(from.y);
        auto drag =
            std::make_unique<UserDrag>(scene.framework, std::vector<CZObject*>{object}, settings, x, y);
        drag->GetManipulator()->SetGuideFillColor({1, 0, 0, 1});
        drag->GetManipulator()->SetGuideOutlineColor({1, 0, 0, 1});
        drag->GetManipulator()->SetFeedbackColor({0, 1, 0, 1});
        drag->GetManipulator()->SetGuideTransparency(0);
        // With a range of 0 the guide is found at its final place at once. The test about far
        // snaps sets it to 1 to see the guide travel.
        drag->GetManipulator()->SetGuideRange(0);
        for (int i = 1; i <= 4; i++) {
            // Multiplying before dividing makes the last step exact: 55 pixels are covered as 13,
            // 27, 41 and 55.
            drag->MoveTo(x + right * i / 4, y - up * i / 4);
            scene.Draw(viewer);
        }
        // The drag is still going on, so a test can look at the guides before it calls Release.
        return drag;
    }
    CZPicture Look(const char* name) {
        CZPicture picture = scene.Draw(viewer);
        picture.SavePng(testing::TempDir() + name);
        return picture;
    }
    // The pixel at a place in the scene.
    static CZPixel At(const CZPicture& picture, float x, float y) {
        return picture.At(kSize / 2 + int(x), kSize / 2 - int(y));
    }
    static CZConstraint* GetStickyConstraint(CZObject* object) {
        CZConstraintPtrFArray constraints;
        ZCollectStickyConstraints(object->GetKS(), &constraints);
        // Null stands for none as well as for several, so a test that asks for the constraint also
        // finds out if a second one was left behind.
        return constraints.GetCount() == 1 ? constraints[0] : nullptr;
    }

    // The order matters: members are initialized from top to bottom, and the viewer and the boxes
    // are made in this scene.
    ViewerScene scene{kSize};
    CZViewer3D* viewer = scene.AddWindowlessViewer(kSize, kSize);
    // Reaches from y = 90 to 110, so a box of height 40 that hangs at its lower side has its
    // middle at y = 70.
    CZShape* wall = AddBox({0, 100, 0}, {200, 20, 40}, {0, 0, 1, 1});
    CZShape* box = AddBox({0, 0, 0}, {60, 40, 20}, {1, 1, 1, 1});
};

}  // namespace

TEST_F(SnapDrag, ShowsAndTakesThePlaceAtAWall) {
    SnapBoxes::AddEntry(wall, true, "Nature=Face_SingleFace&BBoxFace=-Y&Sticky=1");
    // The drag ends with the upper side of the box near y = 75, about 15 from the wall and so
    // within SnapDist.
    SnapBoxes::AddEntry(box, false, "Nature=Face_SingleFace&BBoxFace=+Y&SnapDist=20&UnsnapDist=30");
    TurnBy(box, 0.1f);
    auto drag = Drag(box, 30, 55, {.align = true});

    // The box follows the mouse, and the guide is at the wall.
    EXPECT_TRUE(Near(box->GetKS()->GetPosition(), {30, 55, 0}, 0.01f));
    // The guide covers the place after snapping, with x from 0 to 60 and y from 50 to 90. It is
    // straight although the box is turned, so it is filled near both upper corners, at 3 and 57,
    // while 63 is outside. At y = 40 only the dragged box is visible.
    const CZPicture picture = Look("snap_guide.png");
    EXPECT_TRUE(IsNear(At(picture, 30, 92), kWall));
    EXPECT_TRUE(IsNear(At(picture, 30, 88), kGuide));
    EXPECT_TRUE(IsNear(At(picture, 3, 86), kGuide));
    EXPECT_TRUE(IsNear(At(picture, 57, 86), kGuide));
    EXPECT_TRUE(IsNear(At(picture, 63, 86), kNothing));
    EXPECT_TRUE(IsNear(At(picture, 30, 40), kBox));

    // When released, the box moves to the wall, and then follows it.
    const CZSnapResult result = drag->Release();
    EXPECT_EQ(result.GetStickyInfo().kind, kZClassContourCns);
    for (int i = 0; i < 3; i++) scene.framework.Tick(0.05f);
    EXPECT_TRUE(Near(box->GetKS()->GetPosition(), {30, 70, 0}, 0.1f));
    EXPECT_TRUE(box->GetKS()->GetOrientation().IsNearIdentity(0.002f));
    ASSERT_TRUE(GetStickyConstraint(box));
    EXPECT_EQ(GetStickyConstraint(box)->GetTypeId(), kZClassContourCns);
    // The lower side of the wall is at 70 now. The drag has been released, so only the sticky
    // constraint can take the box down to 50.
    wall->GetKS()->SetPosition({0, 80, 0});
    for (int i = 0; i < 3; i++) scene.framework.Tick(0.05f);
    EXPECT_TRUE(Near(box->GetKS()->GetPosition(), {30, 50, 0}, 0.1f));
    EXPECT_TRUE(IsNear(At(Look("snap_end.png"), 30, 88), kWall));
}

TEST_F(SnapDrag, UndoesADragThatMustSnapAndCannot) {
    // Another box is at the place on the wall.
    SnapBoxes::AddEntry(wall, true, "Nature=Face_SingleFace&BBoxFace=-Y&Sticky=1");
    SnapBoxes::AddEntry(box, false, "Nature=Face_SingleFace&BBoxFace=+Y&Mandatory=1");
    // Fills x from 30 to 70 below the wall, where the box would need 20 to 80 after its drag to x
    // = 50.
    CZShape* other = AddBox({50, 75, 0}, {40, 30, 20}, {1, 1, 0, 1});
    for (CZObject* object : {box, other}) object->GetMacroObjectInfo()->SetFlag(kZMOObstacle, true);
    box->GetKS()->SetPosition({-50, 70, 0});
    // Ties the box to the wall before the drag, so that there is a constraint to give back when
    // the drag is undone.
    ASSERT_TRUE(ZCreateStickyContourCns(scene.framework, wall, box, 4, 1, 2));
    scene.framework.Tick(0.05f);

    auto drag = Drag(box, 100, -60, {.collision = true, .align = true});
    EXPECT_TRUE(Near(box->GetKS()->GetPosition(), {50, 10, 0}, 0.01f));
    const CZPicture picture = Look("snap_undone.png");
    // As the box can't snap at x = 50, the guide shows the place it came from.
    EXPECT_TRUE(IsNear(At(picture, -50, 70), kGuide));
    EXPECT_TRUE(IsNear(At(picture, 50, 10), kBox));
    // Green is the feedback colour set in Drag, so no ways of features are drawn for a drag that
    // will be undone.
    EXPECT_EQ(picture.Count({0, 255, 0}), 0);

    EXPECT_TRUE(drag->Release().IsRevert());
    for (int i = 0; i < 5; i++) scene.framework.Tick(0.05f);
    EXPECT_TRUE(Near(box->GetKS()->GetPosition(), {-50, 70, 0}, 0.01f));
    ASSERT_TRUE(GetStickyConstraint(box));
    // Being back at the old place isn't enough: the constraint must work again, too, and take the
    // box along by 20.
    wall->GetKS()->SetPosition({0, 80, 0});
    for (int i = 0; i < 3; i++) scene.framework.Tick(0.05f);
    EXPECT_TRUE(Near(box->GetKS()->GetPosition(), {-50, 50, 0}, 0.01f));
}

TEST_F(SnapDrag, TakesAGroupToTheWallWithAllThatIsInIt) {
    CZCompositeObject* group = Group({box});
    box->SetMacroObject(false);
    SnapBoxes::AddEntry(wall, true, "Nature=Face_SingleFace&BBoxFace=-Y&Sticky=1");
    SnapBoxes::AddEntry(group, false, "Nature=Face_SingleFace&BBoxFace=+Y&SnapDist=20");
    TurnBy(group, 0.1f);
    // Passes the turn of the group on to the box before the drag starts.
    scene.framework.Tick(0.05f);

    Drag(group, 30, 55, {.align = true})->Release();
    // The wall's lower side is 10 below its middle, and the middle of the box another 20 below
    // that, so 100 gives 70 and 80 gives 50. The first round checks the snap, the second one the
    // constraint.
    for (const float wallAt : {100.0f, 80.0f}) {
        wall->GetKS()->SetPosition({0, wallAt, 0});
        for (int i = 0; i < 3; i++) scene.framework.Tick(0.05f);
        EXPECT_TRUE(Near(group->GetKS()->GetPosition(), {30, wallAt - 30, 0}, 0.1f));
        EXPECT_TRUE(Near(box->GetKS()->GetPosition(), {30, wallAt - 30, 0}, 0.1f));
        EXPECT_TRUE(box->GetKS()->GetOrientation().IsNearIdentity(0.002f));
    }
}

TEST_F(SnapDrag, LeavesAPartOfAGroupOnTheSideWhereItIs) {
    // Reaches down to y = 30, so the lower side of the whole group is there, and not at y = 90
    // where the wall ends.
    CZShape* other = AddBox({-70, 60, 0}, {20, 60, 20}, {1, 1, 0, 1});
    for (CZObject* object : {wall, box, other}) object->GetMacroObjectInfo()->SetFlag(kZMOObstacle, true);
    CZCompositeObject* group = Group({wall, box, other});
    // The box hangs at the wall, inside the group. At the lower side of the group's bounds it
    // would end at y = 10 instead. With a SnapDist of 200 both places are in reach, so the
    // distance limit rules out neither.
    box->GetKS()->SetPosition({0, 70, 0});
    SnapBoxes::AddEntry(group, true, "Nature=Face_SingleFace&BBoxFace=-Y&Sticky=1");
    for (CZObject* object : {box, other})
        SnapBoxes::AddEntry(object, false, "Nature=Face_SingleFace&BBoxFace=+Y&SnapDist=200");
    // The second drag starts where the first one ended, so x goes from 0 to 30 and on to 60, while
    // y returns from 65 to 70 each time.
    for (const float x : {30.0f, 60.0f}) {
        Drag(box, 30, -5, {.align = true})->Release();
        for (int i = 0; i < 5; i++) scene.framework.Tick(0.05f);
        EXPECT_TRUE(Near(box->GetKS()->GetPosition(), {x, 70, 0}, 0.1f));
    }
    group->GetKS()->SetPosition({0, -20, 0});
    for (int i = 0; i < 3; i++) scene.framework.Tick(0.05f);
    EXPECT_TRUE(Near(box->GetKS()->GetPosition(), {60, 50, 0}, 0.1f));
}

// The wall could stand against others itself, and what hangs there is a group of its own.
TEST_F(SnapDrag, TellsTheSideOfAGroupFromWhatIsThere) {
    CZShape* other = AddBox({-70, 60, 0}, {20, 60, 20}, {1, 1, 0, 1});
    for (CZObject* object : {wall, box, other}) object->GetMacroObjectInfo()->SetFlag(kZMOObstacle, true);
    CZCompositeObject* things = Group({box, other});
    things->SetMacroObject(false);
    CZCompositeObject* all = Group({wall, things});
    SnapBoxes::AddEntry(all, true, "Nature=Face_SingleFace&BBoxFace=-Y");
    // The outermost group offers the same side, but only to entries of the type room, which the
    // box and the other one don't have.
    SnapBoxes::AddEntry(Group({all}), true, "Nature=Face_SingleFace&BBoxFace=-Y&SnapType=room");
    // None of these lets the wall hang where the box does: they are a different face, corners, and
    // a +Y face whose snap type fits only the outermost group. The wall therefore still counts as
    // what the box hangs at.
    for (const char* source : {"Nature=Face_SingleFace&BBoxFace=-X", "Nature=Point_AllCorners",
                               "Nature=Face_SingleFace&BBoxFace=+Y&SnapType=room"})
        SnapBoxes::AddEntry(wall, false, source);
    for (CZObject* object : {box, other})
        SnapBoxes::AddEntry(object, false, "Nature=Face_SingleFace&BBoxFace=+Y&SnapDist=200");
    box->GetKS()->SetPosition({0, 70, 0});
    Drag(box, 30, -5, {.align = true})->Release();
    for (int i = 0; i < 5; i++) scene.framework.Tick(0.05f);
    EXPECT_TRUE(Near(box->GetKS()->GetPosition(), {30, 70, 0}, 0.1f));

    // If the wall could hang there itself, no side is left.
    SnapBoxes::AddEntry(wall, false, "Nature=Face_SingleFace&BBoxFace=+Y");
    // The box is pulled from 70 down to 65 and must stay there, as it no longer has a place to
    // snap to.
    Drag(box, 0, -5, {.align = true})->Release();
    for (int i = 0; i < 5; i++) scene.framework.Tick(0.05f);
    EXPECT_TRUE(Near(box->GetKS()->GetPosition(), {30, 65, 0}, 0.1f));
}

// An object can't snap to one that is tied to it: boxes that held each other would never come to rest.
TEST_F(SnapDrag, TakesAlongWhatIsTiedToIt) {
    CZShape* other = AddBox({-80, 0, 0}, {60, 40, 20}, {1, 1, 0, 1});
    for (CZObject* object : {box, other}) {
        object->GetMacroObjectInfo()->SetFlag(kZMOObstacle, true);
        for (const std::string face : {"+X", "-X"}) {
            // Each box is a source and a target on both sides, so after the first snap either one
            // could look for the other.
            SnapBoxes::AddEntry(object, true, "Nature=Face_SingleFace&Sticky=1&BBoxFace=" + face);
            SnapBoxes::AddEntry(object, false,
                                "Nature=Face_SingleFace&SnapDist=20&UnsnapDist=30&BBoxFace=" + face);
        }
    }
    const auto expectAt = [&](float x, const char* when) {
        for (int i = 0; i < 10; i++) scene.framework.Tick(0.05f);
        EXPECT_TRUE(Near(box->GetKS()->GetPosition(), {x, 0, 0}, 0.1f)) << when;
        EXPECT_TRUE(Near(other->GetKS()->GetPosition(), {x - 60, 0, 0}, 0.1f)) << when;
    };
    // The gap between the boxes shrinks from 20 to 8, which is within SnapDist, so the other box
    // goes on to -60 and touches the one at 0.
    Drag(other, 12, 0, {.align = true})->Release();
    expectAt(0, "snapped");
    // The tied box is well within SnapDist. It must not draw the dragged one back to 0, but follow
    // it to -55.
    Drag(box, 5, 0, {.align = true})->Release();
    expectAt(5, "moved a little");
    // The tied box is flagged as an obstacle and is in the way, but it comes along and so must not
    // stop the drag.
    Drag(box, -15, 0, {.collision = true})->Release();
    expectAt(-10, "moved towards the other");
}

TEST_F(SnapDrag, SnapsFromWhereTheMouseLetsGo) {
    SnapBoxes::AddEntry(wall, true, "Nature=Face_SingleFace&BBoxFace=-Y");
    SnapBoxes::AddEntry(box, false, "Nature=Face_SingleFace&BBoxFace=+Y&SnapDist=20");
    auto drag = Drag(box, 0, 60, {.align = true});

    // No frame is drawn after the last move.
    box->GetKS()->SetPosition({30, 65, 0});
    // The last frame was drawn with the box at x = 0. The release has to search again from the
    // current position, or the box would end at (0, 70).
    drag->Release();
    for (int i = 0; i < 3; i++) scene.framework.Tick(0.05f);
    EXPECT_TRUE(Near(box->GetKS()->GetPosition(), {30, 70, 0}, 0.01f));
}

TEST_F(SnapDrag, MovesTheGuideOfAFarSnapThere) {
    SnapBoxes::AddEntry(wall, true, "Nature=Face_SingleFace&BBoxFace=-Y");
    SnapBoxes::AddEntry(box, false, "Nature=Face_SingleFace&BBoxFace=+Y&SnapDist=80");

    // A drag of a few pixels shows no guides.
    auto drag = Drag(box, 2, 2, {.align = true});
    // The wall is 68 above the box and so within SnapDist. It is the shortness of the drag that
    // keeps the guide away.
    EXPECT_EQ(Look("snap_unsteady.png").Count(kGuide), 0);

    // The guide moves by 50 pixels in a second, the first half of them in half a second.
    drag->GetManipulator()->SetGuideRange(1);
    drag->MoveTo(kSize / 2, kSize / 2 - 20);
    scene.Draw(viewer);
    // The box is at y = 20, so the upper side of the guide starts at 40. It is at 65 after 0.5
    // seconds, and at 90 after 1.25 and 2 seconds. After 3.5 seconds it is at 65 again, so the
    // movement doesn't end at the wall but repeats.
    struct {
        int ticks;
        float top;
    } const cases[] = {{10, 65}, {15, 90}, {15, 90}, {30, 65}};
    for (const auto& c : cases) {
        for (int i = 0; i < c.ticks; i++) scene.framework.Tick(0.05f);
        const CZPicture picture = Look("snap_moving.png");
        EXPECT_TRUE(IsNear(At(picture, 0, c.top - 3), kGuide)) << c.top;
        EXPECT_FALSE(IsNear(At(picture, 0, c.top + 3), kGuide)) << c.top;
    }
}

TEST_F(SnapDrag, ShowsTheWaysOfItsFeaturesWithoutGuides) {
    // The middle of the box's upper edge snaps to the extension of the wall's lower edge.
    SnapBoxes::AddEntry(wall, true, "Nature=Line_SingleEdge&BBoxFace1=-Y&BBoxFace2=+Z");
    SnapBoxes::AddEntry(box, false,
                        "Nature=Point_SingleMidEdge&BBoxFace1=+Y&BBoxFace2=+Z&SnapDist=40&DistRange=200");
    // The edge now ends at x = 10. The box is dragged to x = 60, which is 50 beyond that end and
    // needs the large DistRange.
    wall->GetKS()->SetPosition({-90, 100, 0});
    auto drag = Drag(box, 60, 40, {.align = true});
    drag->GetManipulator()->SetShowAlignGuides(false);
    const CZPicture picture = Look("snap_lines.png");
    const CZPixel line{0, 255, 0};
    // The way leads from the feature at (60, 60) straight up to the extended edge at y = 90, and
    // is checked near both ends.
    for (const float y : {60.0f, 62.0f, 88.0f, 90.0f}) EXPECT_TRUE(IsNear(At(picture, 60, y), line)) << y;

    // Lines are antialiased, so they can cover two pixels.
    EXPECT_GT(At(picture, 60, 75).g, 100);
    int dots = 0, gaps = 0;
    // The extension is dotted between the end of the edge and the snapped point. Counting dots and
    // gaps rules out a solid line as well as a missing one.
    for (int x = 12; x < 55; x++) (At(picture, float(x), 90).g > 100 ? dots : gaps)++;
    EXPECT_GT(dots, 10);
    EXPECT_GT(gaps, 10);
    EXPECT_EQ(picture.Count(kGuide), 0);
}
