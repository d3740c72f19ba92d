/*
 * Checks how a contour constraint holds a small box, the picture, on a face of a larger one, the
 * wall, or in the plane of a curve. The fixture is a gtest test and a constraint scene at once, so
 * every test starts with a new framework that contains both boxes, and adds the constraint itself.
 * A test then places the picture or changes the wall, lets the scene settle for two ticks, and
 * compares the place that results.
 */
#include "animation/contour_cns.h"

#include <gtest/gtest.h>

#include "animation/constraint_scene.h"
#include "animation/sticky_constraints.h"
#include "core/scalar.h"
#include "support/near.h"

namespace {

constexpr int kFront = 2;  // the side towards +z

class ContourCns : public testing::Test, public ConstraintScene {
protected:
    // The wall extends to 5 along x, 3 along y and 1 along z on either side of the origin. The
    // expected places below follow from these numbers.
    CZShape* m_wall = AddBox({10, 6, 2}, {0, 0, 0});
    // It reaches 1 to either side along x and y, and its origin starts out on the front face, z =
    // 1.
    CZShape* m_picture = AddBox({2, 2, 0.5f}, {0, 0, 1});

    const CZVector3& Settle() {
        Tick(2);
        return m_picture->GetKS()->GetPosition();
    }
};

}  // namespace

TEST_F(ContourCns, KeepsTheSideOfABoxOnAFace) {
    auto* constraint = Constrain<CZContourCns>(m_picture, m_wall);
    constraint->SetAxis(kFront);
    struct Case {
        bool inside, useShape, ignoreOffset;
        CZVector3 from, to;
    };
    for (const Case& c : {
             // With useShape, the border applies to the side of the picture, otherwise to its
             // origin. Inside, x = 7 becomes 5 - 1 = 4 or just 5; outside, x = 5 becomes 5 + 1 =
             // 6. Unless the offset is ignored, z goes to 1, where the face is.
             Case{true, true, false, {1, 1, 1}, {1, 1, 1}},
             Case{true, true, false, {7, -5, 3}, {4, -2, 1}},
             Case{true, true, true, {7, -5, 3}, {4, -2, 3}},
             Case{true, false, false, {7, -5, 3}, {5, -3, 1}},
             Case{false, true, false, {5, 0, 1}, {6, 0, 1}},
             Case{false, true, false, {0, -2.5f, 1}, {0, -4, 1}},
         }) {
        constraint->SetInside(c.inside);
        constraint->SetUseShape(c.useShape);
        constraint->SetIgnoreOffset(c.ignoreOffset);
        m_picture->GetKS()->SetPosition(c.from);
        EXPECT_TRUE(Near(Settle(), c.to, 0.01f));
    }
}

TEST_F(ContourCns, KeepsWithinAClosedCurve) {
    // The curve is drawn in the plane y = 0 and its shape is moved to y = 5, so the picture must
    // go to y = 5. Along x, it stops at 4 - 1 = 3.
    CZShape* curve = AddCurve({{-4, 0, 0}, {4, 0, 0}, {4, 0, 4}, {-4, 0, 4}}, true, {0, 5, 0});
    Constrain<CZContourCns>(m_picture, curve);
    m_picture->GetKS()->SetPosition({7, 2, 2});
    EXPECT_TRUE(Near(Settle(), {3, 5, 2}, 0.001f));

    // An open curve has no inside, so the object is only kept in its plane.
    curve->GetGeometry()->SetParamBool(kZParamCurveClosed, false);
    m_picture->GetKS()->SetPosition({7, 2, 2});
    EXPECT_TRUE(Near(Settle(), {7, 5, 2}, 0.001f));
}

TEST_F(ContourCns, RidesOnTheTarget) {
    auto* constraint = Constrain<CZContourCns>(m_picture, m_wall);
    constraint->SetAxis(kFront);
    m_picture->GetKS()->SetPosition({3, 1, 1});
    Settle();
    // The picture has settled at (3, 1, 1) before sliding is turned off, and this is the place on
    // the wall that it keeps from now on.
    constraint->SetSlide(false);
    EXPECT_FALSE(constraint->IsParamSettable(kZParamContourCnsInside));

    m_wall->GetKS()->SetOrientation(CZOrientation::FromAngles({0, kZPi / 2, 0}));
    m_wall->GetKS()->SetPosition({0, 0, 20});
    // The quarter turn about y takes the wall's z axis to x and its x axis to -z. So (3, 1, 1) on
    // the wall becomes (1, 1, -3), and z is 20 - 3 = 17.
    EXPECT_TRUE(Near(Settle(), {1, 1, 17}, 1e-4f));
    EXPECT_TRUE(Near(m_picture->GetKS()->GetOrientation().GetZAxis(), {1, 0, 0}, 1e-4f));

    // If the wall shrinks, the picture is pushed inwards, and follows the wall from there.
    m_wall->GetKS()->SetScale({0.6f, 1, 1});
    // The wall now reaches only to 5 * 0.6 = 3 along its x axis, which leaves 3 - 1 = 2 for the
    // picture, and z is 20 - 2 = 18.
    EXPECT_TRUE(Near(Settle(), {1, 1, 18}, 1e-3f));
    m_wall->GetKS()->SetPosition({0, 0, 0});
    // The picture stays at 2 along the wall and doesn't return to 3, its place before the wall
    // shrank.
    EXPECT_TRUE(Near(Settle(), {1, 1, -2}, 1e-3f));
}

TEST_F(ContourCns, HoldsWhatHasSnapped) {
    // The picture is 0.5 thick, so at z = 1.25 its back touches the front face at z = 1. This
    // distance of 0.25 must survive the movements below.
    m_picture->GetKS()->SetPosition({3, 1, 1.25f});
    CZConstraint* constraint = ZCreateStickyContourCns(framework, m_wall, m_picture, kFront, 1, 2);
    ASSERT_TRUE(constraint);
    EXPECT_TRUE(constraint->IsSticky());
    m_wall->GetKS()->SetPosition({0, 0, 5});
    EXPECT_TRUE(Near(Settle(), {3, 1, 6.25f}));

    // While it is dragged, the picture slides over the face. When released, it follows the wall again.
    bool remove = true;
    constraint->BeginManipulation(&remove);
    EXPECT_FALSE(remove);
    m_picture->GetKS()->SetPosition({8, 0, 6.25f});
    EXPECT_TRUE(Near(Settle(), {4, 0, 6.25f}));
    constraint->EndManipulation();
    m_wall->GetKS()->SetPosition({0, 0, 0});
    EXPECT_TRUE(Near(Settle(), {4, 0, 1.25f}));

    // It stays on the face also if the wall becomes narrower, thicker, and is moved at the same time.
    m_wall->GetKS()->SetScale({0.6f, 1, 2});
    m_wall->GetKS()->SetPosition({0, 0, 10});
    // The scaled wall reaches to 3 along x and 2 along z. The picture therefore goes to 3 - 1 = 2,
    // and to 10 + 2 + 0.25 = 12.25.
    EXPECT_TRUE(Near(Settle(), {2, 0, 12.25f}, 0.01f));
}

TEST_F(ContourCns, IsNotLiftedByAFlapThatOpens) {
    CZCompositeObject* cupboard = AddGroupWithBox({10, 6, 2}, {0, 0, 0});
    // Closed, the flap lies wholly within the box of the cupboard. Open, it reaches to z = 3.5,
    // far in front of the face at z = 1 that the picture must stay on.
    CZShape* flap = AddBox({10, 2, 1}, {0, 0, 0}, cupboard);
    m_picture->GetKS()->SetPosition({3, 1, 1.25f});
    ZCreateStickyContourCns(framework, cupboard, m_picture, kFront, 1, 2);
    Settle();
    flap->GetKS()->SetPosition({0, 4, 3});
    EXPECT_TRUE(Near(Settle(), {3, 1, 1.25f}));
}

TEST_F(ContourCns, KnowsWhetherItHolds) {
    auto* constraint = Constrain<CZContourCns>(m_picture, m_wall);
    constraint->SetAxis(kFront);
    constraint->SetHoldDistances(1, 2);
    // The origin is 0.5 beyond the edge at x = 5. No tick follows, so IsHolding has to answer from
    // the current positions.
    m_picture->GetKS()->SetPosition({5.5f, 0, 1});
    EXPECT_TRUE(constraint->IsHolding());
    framework->DeactivateProcessor(constraint);
    EXPECT_FALSE(constraint->IsHolding());
}

TEST_F(ContourCns, WaitsForTheWholeWall) {
    auto* constraint = Constrain<CZContourCns>(m_picture, m_wall);
    constraint->SetAxis(kFront);
    AwaitContent(m_wall->GetGeometry());
    m_picture->GetKS()->SetPosition({7, 0, 1});
    EXPECT_TRUE(Near(Settle(), {7, 0, 1}));
    m_wall->GetGeometry()->MarkLoaded();
    m_picture->GetKS()->SetPosition({8, 0, 1});
    EXPECT_TRUE(Near(Settle(), {4, 0, 1}, 0.01f));
}

// A group can be moved while its constraint is inactive or waits for the wall, and stays at its new place.
TEST_F(ContourCns, LeavesAGroupWhereItWasPutDuringAPause) {
    // One round pauses the constraint by deactivating it, the other by making it wait for the mesh
    // of the wall.
    for (const bool waits : {false, true}) {
        CZCompositeObject* group = AddGroupWithBox({2, 2, 2}, {-20, 0, 1});
        auto* constraint = Constrain<CZContourCns>(group, m_wall);
        constraint->SetAxis(kFront);
        constraint->SetInside(false);
        if (waits) AwaitContent(m_wall->GetGeometry());
        Tick(2);
        if (!waits) framework->DeactivateProcessor(constraint);
        // At x = -10, the group ends at -9, well clear of the wall at -5. The constraint has no
        // reason to move it, so a shift could only come from an outdated place such as -20.
        group->GetKS()->SetPosition({-10, 0, 1});
        Tick(2);
        m_wall->GetGeometry()->MarkLoaded();
        framework->ActivateProcessor(constraint);
        Tick(2);
        EXPECT_TRUE(Near(group->GetKS()->GetPosition(), {-10, 0, 1})) << waits;
    }
}
