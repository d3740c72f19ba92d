/*
 * Checks how constraints, pose mixers and the states of objects work together. A constraint takes
 * the pose of a leader or group and passes it to a mixer on the follower's state, and the mixer
 * writes the final pose, so the tests update the constraint first and then the mixer. Several
 * mixers can sit on one state, but the snapshot of the pose belongs to the one that owns it.
 */
#include "scene/pose_lookup.h"

#include <gtest/gtest.h>

#include "animation/sticky_constraints.h"
#include "core/param_value.h"
#include "core/scalar.h"
#include "core/status.h"
#include "scene/composite_object.h"
#include "scene/full_ks.h"
#include "scene/group_cns.h"
#include "scene/null_object.h"
#include "scene/pose_mixer.h"
#include "support/framework_stub.h"
#include "support/near.h"

namespace {

class PoseLookupTest : public testing::Test {
protected:
    CZFrameworkStub m_framework;
    int m_world = m_framework.AddWorld();

    template <class T = CZNullObject>
    T* Add(const CZVector3& position) {
        T* object = m_framework.Make<T>();
        object->SetKS(m_framework.Make<CZFullKS>());
        object->GetKS()->SetPosition(position);
        m_framework.AddObjectToWorld(object, m_world);
        return object;
    }
};

}  // namespace

TEST_F(PoseLookupTest, StickyObjectsFollow) {
    auto* leader = Add({1, 0, 0});
    auto* follower = Add({3, 0, 0});
    CZConstraint* constraint = ZCreateStickyPoseCns(&m_framework, leader, follower);
    ASSERT_NE(constraint, nullptr);
    CZPoseMixer* mixer = ZFindPoseMixer(follower->GetKS(), kZMixerPriorityNormal);
    ASSERT_NE(mixer, nullptr);
    EXPECT_TRUE(mixer->HasSnapshot());

    leader->GetKS()->SetPosition({1, 5, 0});
    constraint->Update();
    mixer->Update();
    // The offset from the start, (2, 0, 0), is kept: the leader at (1, 5, 0) puts the follower at
    // (3, 5, 0).
    EXPECT_TRUE(Near(follower->GetKS()->GetPosition(), {3, 5, 0}));

    CZObjectPtrFArray group;
    ZCollectConstrainedGroup(leader, &group);
    ASSERT_EQ(group.GetCount(), 1);
    EXPECT_EQ(group[0], follower);

    // The follower is held at a point, which is returned in its own frame.
    follower->GetKS()->SetOrientation(CZOrientation::FromAngles({0, 0, kZPi / 2}));
    follower->GetKS()->SetPosition({3, 4, 0});
    CZParamValue value;
    EXPECT_EQ(ZGetTranslationFreedom(follower->GetKS(), &value), kZFreedomFixed);
    // The held point (3, 5, 0) lies (0, 1, 0) from the follower in the world; undoing its quarter
    // turn about z makes that (1, 0, 0).
    EXPECT_TRUE(Near(value.GetVector3(), {1, 0, 0}));
    EXPECT_EQ(ZGetRotationFreedom(follower->GetKS(), &value), kZFreedomFree);

    ZCreateStickyPoseCns(&m_framework, leader, follower);
    EXPECT_EQ(ZGetTranslationFreedom(follower->GetKS(), &value), kZFreedomFree);
    // The value must be emptied too, or the point from the earlier call would still be in it.
    EXPECT_EQ(value.GetType(), kZParamTypeNone);

    ZDeleteStickyConstraints(&m_framework, follower);
    // Both sticky constraints are gone now, and with them the mixer and the leader's record of its
    // users.
    EXPECT_EQ(ZFindPoseMixer(follower->GetKS(), kZMixerPriorityNormal), nullptr);
    EXPECT_EQ(leader->GetKS()->GetInputUsers().GetCount(), 0);
}

TEST_F(PoseLookupTest, TheHighestMixerOwnsThePose) {
    CZFullKS* state = Add({0, 0, 0})->GetKS();
    CZPoseMixer* low = m_framework.GetPoseMixer(state, 1000, true);
    EXPECT_TRUE(low->HasSnapshot());
    CZPoseMixer* high = m_framework.GetPoseMixer(state, 4000, true);
    EXPECT_TRUE(high->HasSnapshot());
    EXPECT_FALSE(low->HasSnapshot());
    // The given mixer is passed over in the choice, so the snapshot goes back to low although high
    // is still there.
    ZReelectPoseOwner(state, high);
    EXPECT_TRUE(low->HasSnapshot());
    EXPECT_FALSE(high->HasSnapshot());
}

// When a group gets a new pose, its children can keep their places.
TEST_F(PoseLookupTest, ChildrenKeepTheirPlaces) {
    auto* group = Add<CZCompositeObject>({1, 2, 3});
    auto* child = Add({4, 4, 4});
    group->AddChild(child);
    CZPoseMixer* mixer = m_framework.GetPoseMixer(child->GetKS(), kZMixerPriorityGroup, true);
    auto* constraint = m_framework.Make<CZGroupCns>();
    constraint->Attach(group->GetKS(), mixer, true);
    m_framework.AddProcessor(constraint, true);
    ASSERT_EQ(ZGetGroupCns(child->GetKS()), constraint);

    const CZOrientation turn = CZOrientation::FromAngles({0.5f, 1, 0});
    for (int param : {kZParamKSPosition, kZParamKSAll}) {
        // The first round just moves the group; the second also turns it and scales it unevenly.
        const CZVector3 position{-5, 0, 2},
            scale = param == kZParamKSAll ? CZVector3(2, 3, 4) : CZVector3(1, 1, 1);
        const CZOrientation& orientation = param == kZParamKSAll ? turn : group->GetKS()->GetRotation();
        // The group still has its old pose here and the new one comes in the arguments, so both
        // are known when the child's constraint is adjusted.
        ZRebaseChildPoseConstraints(group->GetKS(), position, orientation, scale, param);
        group->GetKS()->SetPosition(position);
        group->GetKS()->SetOrientation(orientation);
        group->GetKS()->SetScale(scale);
        constraint->Update();
        mixer->Update();
        EXPECT_TRUE(Near(child->GetKS()->GetPosition(), {4, 4, 4}));
        EXPECT_TRUE(child->GetKS()->GetRotation().IsNearIdentity(1e-3f));
        EXPECT_TRUE(Near(child->GetKS()->GetScale(), {1, 1, 1}));
    }
}
