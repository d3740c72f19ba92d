/*
 * Moves boxes by hand and checks where CZCurveCns puts them a few ticks later. Constrain ties an
 * object to a curve, and the result is read from the object's kinematic state, which is updated
 * during ticks, so an edit of a pose needs ticks before its effect can be checked. The first tests
 * use one box on an L-shaped curve. The later ones give a group of boxes to one constraint in
 * multi-object mode and, after each disturbance, compare the boxes with the curve and with each
 * other.
 */
#include "animation/curve_cns.h"

#include <gtest/gtest.h>

#include "animation/constraint_scene.h"
#include "animation/constraint_util.h"
#include "core/box.h"
#include "core/scalar.h"
#include "scene/box_helpers.h"
#include "support/near.h"

namespace {

class CurveCns : public testing::Test, public ConstraintScene {
protected:
    // An L in the plane z = 0: 10 units along x, then 10 along y.
    CZShape* m_curve = AddCurve({{0, 0, 0}, {10, 0, 0}, {10, 10, 0}}, false);

    CZVector3 Settle(CZObject* object) {
        Tick(2);
        return object->GetKS()->GetPosition();
    }
};

// A group of unit boxes that are distributed along a curve.
class ObjectsOnCurve : public CurveCns {
protected:
    CZCompositeObject* m_group = Add({0, 0, 0});
    std::vector<CZShape*> m_boxes;
    CZCurveCns* m_constraint = nullptr;

    // The mode is switched before the first tick, since without it the constraint would act on the
    // group itself. The boxes start 1.5 apart, which leaves gaps of 0.5 between them.
    void AddBoxes(CZShape* curve, int count) {
        for (int i = 0; i < count; i++)
            m_boxes.push_back(AddBox({1, 1, 1}, {1.5f * float(i), 0, 0}, m_group));
        m_constraint = Constrain<CZCurveCns>(m_group, curve);
        m_constraint->SetParamBool(kZParamCurveCnsMultiObject, true);
        m_constraint->SetParamBool(kZParamCurveCnsKeepApart, true);
        Tick(2);
    }

    // A box may be anywhere along the curve, so its nearest parameter is turned back into a point
    // and compared with its position. No transform is applied in between, so the curve and the
    // group have to stay at the origin.
    void ExpectApartAndOnCurve(CZShape* curveShape, const std::string& when) {
        auto* curve = static_cast<CZCurve*>(curveShape->GetGeometry());
        for (size_t i = 0; i < m_boxes.size(); i++) {
            const CZVector3& position = m_boxes[i]->GetKS()->GetPosition();
            float param = 0;
            CZVector3 nearest;
            curve->FindNearestParam(position, &param);
            curve->GetPointAtParam(param, &nearest);
            EXPECT_TRUE(Near(position, nearest, 1e-3f)) << when << ", box " << i;
            for (size_t j = 0; j < i; j++) {
                // Both are new for each pair, because the helper extends the box that it is given.
                // If they were kept, they would grow and report overlaps that don't exist.
                CZBox3D a, b;
                ZExtendBoxByTransformedBox(m_boxes[i]->GetLocalBBoxRef(), *m_boxes[i]->GetKS(), &a);
                ZExtendBoxByTransformedBox(m_boxes[j]->GetLocalBBoxRef(), *m_boxes[j]->GetKS(), &b);
                EXPECT_FALSE(a.OverlapsBy(b, 0.001f)) << when << ", boxes " << i << " and " << j;
            }
        }
    }
};

}  // namespace

TEST_F(CurveCns, GoesToTheNearestPointOrToTheOneThatIsSet) {
    CZShape* box = AddBox({1, 1, 1}, {4, 3, 2});
    auto* constraint = Constrain<CZCurveCns>(box, m_curve);
    // (4, 0, 0) on the first leg is about 3.6 away, (10, 3, 0) on the second about 6.3. The curve
    // is 20 long, so 4 units along it are the position 0.2.
    EXPECT_TRUE(Near(Settle(box), {4, 0, 0}));
    EXPECT_FLOAT_EQ(constraint->GetParamFloat(kZParamCurveCnsPosition, 0), 0.2f);

    // A position that is set applies to one update. After that, the object is projected onto the curve again.
    constraint->SetParamFloat(kZParamCurveCnsPosition, 0, 0.75f);
    // 0.75 of 20 units is 15: the first leg takes 10, and 5 remain on the second.
    EXPECT_TRUE(Near(Settle(box), {10, 5, 0}));
    box->GetKS()->SetPosition({12, 8, 0});
    EXPECT_TRUE(Near(Settle(box), {10, 8, 0}));

    // The position can also be measured in control points.
    constraint->SetParamLong(kZParamCurveCnsParamMode, 0, 1);
    // The box is 8 of 10 units past control point 1, which makes 1.8. Measured by length, the same
    // place would be 0.9.
    EXPECT_FLOAT_EQ(constraint->GetParamFloat(kZParamCurveCnsPosition, 0), 1.8f);
    EXPECT_TRUE(Near(Settle(box), {10, 8, 0}));

    // Without projection, only the position counts, and the object follows the curve.
    constraint->SetParamBool(kZParamCurveCnsProject, false);
    // In control points, 0.5 is the middle of the first leg, x = 5. By length, it would be the
    // corner. If the box were still projected, it would go from -50 to x = 0.
    constraint->SetParamFloat(kZParamCurveCnsPosition, 0, 0.5f);
    box->GetKS()->SetPosition({-50, 0, 0});
    m_curve->GetKS()->SetPosition({0, 0, 7});
    EXPECT_TRUE(Near(Settle(box), {5, 0, 7}));
}

TEST_F(CurveCns, LeavesItsObjectATolerance) {
    CZShape* box = AddBox({1, 1, 1}, {4, 0.3f, 0});
    auto* constraint = Constrain<CZCurveCns>(box, m_curve);
    constraint->SetParamFloat(kZParamCurveCnsTolerance, 0, 0.5f);
    // 0.3 is within the tolerance, so the box isn't moved. From 2 units away, it is pulled just to
    // the edge of the tolerance on its own side, y = -0.5.
    EXPECT_TRUE(Near(Settle(box), {4, 0.3f, 0}));
    box->GetKS()->SetPosition({4, -2, 0});
    EXPECT_TRUE(Near(Settle(box), {4, -0.5f, 0}));
}

TEST_F(CurveCns, TurnsAnAxisAlongTheCurve) {
    CZShape* box = AddBox({1, 1, 1}, {10, 5, 0});
    auto* constraint = Constrain<CZCurveCns>(box, m_curve);
    constraint->SetParamBool(kZParamCurveCnsOrient, true);
    EXPECT_EQ(constraint->GetPriority(), kZMixerPriorityOrient);
    constraint->SetParamLong(kZParamCurveCnsAxisPreset, 0, 2);
    Settle(box);
    // Preset 2 is the z axis, and the second leg runs along y. The roll is still open, so no other
    // axis is checked.
    EXPECT_TRUE(Near(box->GetKS()->GetOrientation().GetZAxis(), {0, 1, 0}));

    // An up vector also determines the roll, unless it points along the curve.
    constraint->SetParamLong(kZParamCurveCnsUpMode, 0, kZUpAlongVector);
    constraint->SetParamVct3(kZParamCurveCnsUpVector, 0, {1, 0, 0});
    Settle(box);
    EXPECT_TRUE(Near(box->GetKS()->GetOrientation().GetYAxis(), {1, 0, 0}));
    constraint->SetParamVct3(kZParamCurveCnsUpVector, 0, {0, 1, 0});
    Settle(box);
    EXPECT_TRUE(Near(box->GetKS()->GetOrientation().GetZAxis(), {0, 1, 0}));

    // At a corner, the tangent is that of either side, or the average of both.
    constraint->SetParamLong(kZParamCurveCnsUpMode, 0, kZUpNone);
    const CZVector3 expected[] = {{1, 0, 0}, {0, 1, 0}, {std::sqrt(0.5f), std::sqrt(0.5f), 0}};
    for (int side = 0; side < 3; side++) {
        box->GetKS()->SetPosition({10, 0, 0});
        constraint->SetParamLong(kZParamCurveCnsCornerTangent, 0, side);
        Settle(box);
        EXPECT_TRUE(Near(box->GetKS()->GetOrientation().GetZAxis(), expected[side])) << side;
    }
}

TEST_F(CurveCns, TakesNoOtherGeometryForACurve) {
    CZShape* box = AddBox({1, 1, 1}, {4, 3, 2});
    Constrain<CZCurveCns>(box, AddBox({1, 1, 1}, {0, 0, 0}));
    EXPECT_TRUE(Near(Settle(box), {4, 3, 2}));
}

TEST_F(ObjectsOnCurve, NeverOverlapAndNeverLeaveTheCurve) {
    CZShape* line = AddCurve({{0, 0, 0}, {12, 0, 0}}, false);
    AddBoxes(line, 5);
    ExpectApartAndOnCurve(line, "at first");
    for (CZShape* box : m_boxes) {
        // The sweep goes beyond both ends of the line and off it in y and z. Nothing is put back
        // between the steps, so each one starts from the arrangement that the last one left.
        for (float x = -3; x < 16; x += 0.7f) {
            box->GetKS()->SetPosition({x, 0.4f, 1});
            Tick(3);
            ExpectApartAndOnCurve(line, "put at " + std::to_string(x));
        }
    }

    // Put all boxes in the same place.
    for (CZShape* box : m_boxes) box->GetKS()->SetPosition({6, 0, 0});
    Tick(3);
    ExpectApartAndOnCurve(line, "all in one place");
}

TEST_F(ObjectsOnCurve, FindTheirWayAroundAClosedCurve) {
    CZShape* square = AddCurve({{0, 0, 0}, {4, 0, 0}, {4, 4, 0}, {0, 4, 0}}, true);
    // The boxes are laid out from x = 0 to 9, but the square is only 4 wide. The last four, at 4.5
    // to 9, share the nearest point (4, 0, 0) and have to spread out from there.
    AddBoxes(square, 7);
    for (float x = -1; x < 5; x += 0.5f) {
        for (float y : {-1.0f, 2.0f, 5.0f}) {
            m_boxes[3]->GetKS()->SetPosition({x, y, 0});
            Tick(3);
            ExpectApartAndOnCurve(square, "put at " + std::to_string(x) + ", " + std::to_string(y));
        }
    }
}

TEST_F(ObjectsOnCurve, TellTheWayThatIsLeft) {
    AddBoxes(AddCurve({{0, 0, 0}, {20, 0, 0}, {20, 9, 0}}, false), 2);
    m_boxes[0]->GetKS()->SetPosition({5, 0, 0});
    m_boxes[1]->GetKS()->SetPosition({9, 0, 0});
    Tick(2);
    const auto getFree = [](CZObject* box, int param) {
        CZVector3 free;
        box->GetParamVct3(param, 0, &free);
        return free;
    };
    // The space counts from the sides of a box, not from its center: 5 - 0.5 to the start of the
    // curve, and 9 - 5 - 1 = 3 between the two boxes.
    EXPECT_NEAR(getFree(m_boxes[0], kZParamObjectFreeSpaceMin).x, 4.5f, 1e-4f);
    EXPECT_NEAR(getFree(m_boxes[0], kZParamObjectFreeSpaceMax).x, 3, 1e-4f);
    EXPECT_NEAR(getFree(m_boxes[1], kZParamObjectFreeSpaceMin).x, 3, 1e-4f);
    // The way ahead ends at the corner, 20 - 9.5, although the curve goes on along y.
    EXPECT_NEAR(getFree(m_boxes[1], kZParamObjectFreeSpaceMax).x, 10.5f, 1e-4f);
    EXPECT_EQ(getFree(m_boxes[0], kZParamObjectFreeSpaceMax).y, 0);

    // A hidden box takes up no space. Its own value becomes -1, and the other box has 9 - 0.5
    // units back to the start.
    m_boxes[0]->SetFlag(kZObjectVisible, false);
    Tick();
    EXPECT_EQ(getFree(m_boxes[0], kZParamObjectFreeSpaceMax).x, -1);
    EXPECT_NEAR(getFree(m_boxes[1], kZParamObjectFreeSpaceMin).x, 8.5f, 1e-4f);
}

TEST_F(ObjectsOnCurve, FollowTheChildrenOfTheGroup) {
    CZShape* line = AddCurve({{0, 0, 0}, {12, 0, 0}}, false);
    AddBoxes(line, 3);
    EXPECT_EQ(m_constraint->GetOutputCount(), 3);

    // Add a box, and delete one in the middle.
    m_boxes.push_back(AddBox({1, 1, 1}, {8, 5, 0}, m_group));
    framework->DeleteObject(m_boxes[1], true);
    m_boxes.erase(m_boxes.begin() + 1);
    // This is checked before the next tick, while the slot is still there. After the ticks, three
    // boxes have three outputs again.
    EXPECT_FALSE(m_constraint->GetOutput(1).entity) << "it leaves an empty slot";
    Tick(3);
    EXPECT_EQ(m_constraint->GetOutputCount(), 3);
    ExpectApartAndOnCurve(line, "after the change");
    EXPECT_TRUE(Near(m_boxes[2]->GetKS()->GetPosition(), {8, 0, 0}));

    // Change the order, then let two boxes share a kinematic state until one of them is deleted.
    m_group->RemoveChildAt(0);
    m_group->AddChild(m_boxes[0]);
    Tick(3);
    ExpectApartAndOnCurve(line, "in another order");
    CZShape* twin = AddBox({1, 1, 1}, {0, 0, 0}, m_group);
    twin->SetKS(m_boxes[0]->GetKS());
    Tick(3);
    // The state still belongs to m_boxes[0], so deleting the twin must not cut it off from the
    // constraint. An index of 0 or more shows that the constraint still uses it.
    framework->DeleteObject(twin, true);
    Tick(3);
    ExpectApartAndOnCurve(line, "after the twin");
    EXPECT_GE(m_boxes[0]->GetKS()->FindInputUserIndex(kZClassCurveCns, kZNoParam, 0), 0);

    // Turning the objects requires mixers that run later. They replace the old ones.
    m_constraint->SetParamBool(kZParamCurveCnsOrient, true);
    // A second driver would be the mixer of the earlier priority, still writing to the same state.
    for (CZShape* box : m_boxes) EXPECT_EQ(box->GetKS()->GetDrivers().GetCount(), 1);
    Tick(2);
    ExpectApartAndOnCurve(line, "turned");

    // Back in single-object mode, the children are free.
    m_constraint->SetParamBool(kZParamCurveCnsMultiObject, false);
    for (CZShape* box : m_boxes) EXPECT_EQ(box->GetKS()->GetDrivers().GetCount(), 0);
}

// The box of a group is measured only once, so this must wait until its mesh is loaded and follows the group.
TEST_F(ObjectsOnCurve, MeasureGroupsOnceTheyAreWhole) {
    AddBoxes(AddCurve({{0, 0, 0}, {12, 0, 0}}, false), 2);
    CZCompositeObject* late = AddGroupWithBox({1, 1, 1}, {8, 0, 0});
    CZGeometry* mesh = static_cast<CZShape*>(late->GetChildAt(0))->GetGeometry();
    AwaitContent(mesh);
    // The mesh is still waiting during these ticks and the next ones, which gives the constraint
    // the chance to measure the group too early.
    Tick(2);
    m_group->AddChild(late);
    late->GetKS()->SetPosition({1.6f, 0, 0});
    Tick(5);
    mesh->MarkLoaded();
    Tick(5);
    // Two unit boxes side by side have their centers 1 apart. The group was put 0.1 from the box
    // at 1.5, so it has to be pushed away.
    EXPECT_GT(std::fabs(late->GetKS()->GetPosition().x - m_boxes[1]->GetKS()->GetPosition().x), 0.99f);
}
