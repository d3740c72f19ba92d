/*
 * Checks how the result of a drag is turned into constraints that hold a picture at a wall, or
 * into the return of the old ones. The tests apply a result, let time pass with Settle, and then
 * move the wall to see if the picture follows. The front of the wall is at z = 1 and the picture
 * is 0.5 deep, so it touches the wall at z = 1.25.
 */
#include "interaction/snap_result.h"

#include <gtest/gtest.h>

#include "animation/constraint_scene.h"
#include "animation/sticky_constraints.h"
#include "scene/constraint.h"
#include "scene/pose_lookup.h"
#include "support/near.h"

namespace {

constexpr int kFront = 2;

class SnapResult : public testing::Test, public ConstraintScene {
protected:
    int CountStickyConstraints() {
        CZFlexArray<CZConstraint*> constraints;
        ZCollectStickyConstraints(m_picture->GetKS(), &constraints);
        return constraints.GetCount();
    }
    const CZVector3& Settle() {
        Tick(2);
        return m_picture->GetKS()->GetPosition();
    }
    // Simulates a user who drags the picture away from the wall.
    void TakeAway() {
        CZFlexArray<CZConstraint*> constraints;
        ZCollectStickyConstraints(m_picture->GetKS(), &constraints);
        for (CZConstraint* constraint : constraints) {
            bool remove = false;
            // The constraints are stopped but not deleted, so an undone drag can find them again.
            // This comes before the new position is set, since active constraints would pull the
            // picture back.
            constraint->BeginManipulation(&remove);
            framework->DeactivateProcessor(constraint);
        }
        m_picture->GetKS()->SetPosition({3, 1, 30});
    }

    CZShape* m_wall = AddBox({10, 6, 2}, {0, 0, 0});
    CZShape* m_picture = AddBox({2, 2, 0.5f}, {3, 1, 1.25f});
};

}  // namespace

TEST_F(SnapResult, HoldsTheObjectWhereItSnapped) {
    for (const int kind : {kZClassContourCns, kZClassPoseCns}) {
        m_wall->GetKS()->SetPosition({0, 0, 0});
        m_picture->GetKS()->SetPosition({3, 1, 2});
        CZSnapResult result;
        result.SetPosition({3, 1, 1.25f});
        result.SetStickyInfo({kind, m_wall, kFront, 1, 2});
        // An info without a target must not replace the one set before.
        result.SetStickyInfo({kZClassPoseCns, nullptr});
        ZApplyStickyConstraints(framework, m_picture, result, true);
        // In the second round the constraint of the first one still exists, so a count of 1 shows
        // that it was replaced.
        EXPECT_EQ(CountStickyConstraints(), 1);
        EXPECT_TRUE(Near(Settle(), {3, 1, 1.25f}));
        m_wall->GetKS()->SetPosition({0, 0, 5});
        EXPECT_TRUE(Near(Settle(), {3, 1, 6.25f}, 1e-4f));
    }
}

TEST_F(SnapResult, GivesTheOldConstraintsBackAfterAnUndoneDrag) {
    ZCreateStickyContourCns(framework, m_wall, m_picture, kFront, 1, 2);
    Settle();
    TakeAway();
    CZSnapResult result;
    result.SetPosition({3, 1, 1.25f});
    result.SetRevert(true);
    ZApplyStickyConstraints(framework, m_picture, result, true);
    EXPECT_TRUE(Near(Settle(), {3, 1, 1.25f}));
    m_wall->GetKS()->SetPosition({0, 0, 5});
    EXPECT_TRUE(Near(Settle(), {3, 1, 6.25f}, 1e-4f));

    // A drag that ends without a snap deletes the constraints, unless keep is off.
    result.Clear();
    ZApplyStickyConstraints(framework, m_picture, result, false);
    EXPECT_EQ(CountStickyConstraints(), 1);
    ZApplyStickyConstraints(framework, m_picture, result, true);
    EXPECT_EQ(CountStickyConstraints(), 0);
    // The pose mixer must not outlive the last constraint.
    EXPECT_FALSE(ZFindPoseMixer(m_picture->GetKS(), kZMixerPriorityNormal));
}
