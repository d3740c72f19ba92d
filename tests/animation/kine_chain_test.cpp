// Kinematic chains, whose bones reach for a point, in a running scene.
#include "animation/kine_chain.h"

#include <functional>
#include <gtest/gtest.h>

#include "animation/ball_joint_cns.h"
#include "animation/kine_chain_bone.h"
#include "animation/kine_chain_updater.h"
#include "animation/pin_joint_cns.h"
#include "core/param_value.h"
#include "core/status.h"
#include "framework/update_scheduler.h"
#include "scene/group_cns.h"
#include "scene/null_object.h"
#include "scene/pose_cns.h"
#include "scene/pose_mixer.h"
#include "scene/world.h"
#include "support/memory_ostream.h"
#include "support/message_box_answers.h"
#include "support/near.h"
#include "support/record_fuzzer.h"
#include "support/stream_builder.h"
#include "support/test_framework.h"

namespace {

// An arm of two bones, with lengths of 2 and 1, and its shoulder at (0, 0, 1). Its end follows a ball.
class Arm {
public:
    // The bones have to be in place before the joints are set up, because the anchors are given in
    // the scene and kept relative to the bones: the elbow at (2, 0, 1) becomes (2, 0, 0) in the
    // upper bone, which sits at (0, 0, 1). The pose of the end bone is at its tip, so its own
    // elbow point is (-1, 0, 0).
    Arm() {
        world = framework->CreateWorld();
        ball = framework.Add<CZNullObject>();
        world->AddChild(ball);
        ball->GetKS()->SetPosition({3, 0, 1});

        for (int kind : {kZBoneBase, kZBoneBallToPin, kZBonePinEnd})
            bones.push_back(framework.Add<CZKineChainBone>(kind));
        bones[1]->GetKS()->SetPosition({0, 0, 1});
        bones[2]->GetKS()->SetPosition({3, 0, 1});

        shoulder = Join<CZBallJointCns>(1);
        shoulder->SetAnchorPosition({0, 0, 1});
        elbow = Join<CZPinJointCns>(2);
        elbow->SetAnchorPosition({2, 0, 1});
        elbow->SetAxis({0, 0, 1});

        chain = framework.Add<CZKineChain_BP>();
        chain->Setup({bones[0], bones[1], bones[2]}, {shoulder, elbow}, chain->GetKS(), nullptr);
        world->AddChild(chain);
        auto* updater =
            static_cast<CZKineChainUpdater_BP*>(framework->CreateProcessor(kZClassKineChainUpdater_BP));
        updater->Setup(chain);
        framework->AddProcessor(updater, true);

        follower = static_cast<CZPoseCns*>(framework->CreateProcessor(kZClassPoseCns));
        // The ball feeds one mixer of the end bone and the elbow joint another, with a different
        // priority. Only the position is passed on, so the ball doesn't dictate how the end bone
        // is turned.
        follower->Attach(ball->GetKS(),
                         framework->GetPoseMixer(bones[2]->GetKS(), kZMixerPriorityNormal, true), false);
        follower->SetOrientationEnabled(false);
        follower->SetScaleEnabled(false);
        framework->AddProcessor(follower, true);
    }

    // Ties a bone to the one before it in the list, so the bone must be 1 or higher. A temporary T
    // supplies the type id that the framework needs to create the joint.
    template <class T>
    T* Join(int bone) {
        auto* joint = static_cast<T*>(framework->CreateProcessor(T().GetTypeId()));
        CZFullKS* child = bones[size_t(bone)]->GetKS();
        joint->Setup(child, bones[size_t(bone - 1)]->GetKS(),
                     framework->GetPoseMixer(child, kZMixerPriorityJoint, true), false);
        framework->AddProcessor(joint, true);
        return joint;
    }

    // The framework creates everything that the pointers below refer to, and Arm never deletes any
    // of it. A test that deletes a part must not use its pointer afterwards.
    TestFramework framework;
    CZWorld* world;
    CZNullObject* ball;
    std::vector<CZKineChainBone*> bones;
    CZBallJointCns* shoulder;
    CZPinJointCns* elbow;
    CZKineChain_BP* chain;
    CZPoseCns* follower;
};

// A moved ball reaches the bones during an update, so the tests call this between setting a target
// and reading the pose.
void Update(TestFramework& framework) {
    framework->GetUpdateScheduler()->RequestUpdate();
    framework.Tick(0.05f);
}

// Moves the ball within the reach of the arm and beyond, and checks that the arm follows as far as it can.
void ExpectReaches(TestFramework& framework, CZFullKS* ball, CZKineChain_BP* chain) {
    const CZVector3 pivot(0, 0, 1);
    for (int i = 0; i < 60; ++i) {
        // The distance runs from 1.1 to 4.9. That stays outside the inner limit of 2 - 1 = 1,
        // where the arm couldn't fold far enough, and passes the outer limit of 2 + 1 = 3.
        const float turn = float(i) * 0.2f, distance = 1.1f + float(i % 20) * 0.2f;
        const CZVector3 way = CZVector3(std::cos(turn), std::sin(turn), 0.3f * std::sin(turn * 2)) * distance;
        ball->SetPosition(pivot + way);
        Update(framework);

        const CZFullKS* end = chain->GetEndKS();
        const CZVector3 reached = end->GetPosition() - pivot;
        const float length = way.Length();
        // A target that is too far away is pulled back along its direction onto the sphere of
        // radius 3. For a length of 4, the end stops at three quarters of the way.
        EXPECT_TRUE(Near(reached, length < 3 ? way : way * (3 / length), 1e-3f)) << i;
        // The bones stay connected at the elbow.
        CZVector3 upper, lower;
        chain->GetBoneKS(1)->TransformPoint({2, 0, 0}, &upper);
        end->TransformPoint({-1, 0, 0}, &lower);
        EXPECT_TRUE(Near(upper, lower, 1e-3f)) << i;
        // Out of reach the arm has to be straight, not merely as long as needed.
        if (length >= 3) {
            EXPECT_NEAR(chain->GetElbow()->GetAngle(), 0, 1e-4f);
        }
    }
}

}  // namespace

TEST(KineChain, ReachesForItsTarget) {
    Arm arm;
    ExpectReaches(arm.framework, arm.ball->GetKS(), arm.chain);
}

TEST(KineChain, BendsToTheStoredSide) {
    Arm arm;
    arm.ball->GetKS()->SetPosition({2.5f, 0, 1});
    // At a distance of 2.5 the elbow can lie on either side of the line to the target, about 0.76
    // away from it, and the stored angle picks the side. Positive angles bend towards negative y.
    // -4 is the same angle as about 2.28, so it counts as positive, while kZPi falls on the side
    // of the negative ones.
    for (const auto& [stored, side] : {std::pair(0.0f, 1), {0.5f, -1}, {-0.5f, 1}, {-4.0f, -1}, {kZPi, 1}}) {
        // The same arm runs through all cases, so the stored angle has to win over the bend left
        // by the previous case.
        arm.chain->SetElbowAngle(stored);
        Update(arm.framework);
        CZVector3 elbow;
        arm.bones[1]->GetKS()->TransformPoint({2, 0, 0}, &elbow);
        EXPECT_GT(elbow.y * float(side), 0.1f) << stored;
        EXPECT_TRUE(Near(arm.bones[2]->GetKS()->GetPosition(), {2.5f, 0, 1}, 1e-3f)) << stored;
    }
}

// When two bones of equal length are folded, the end is at the pivot, so there is no direction to start from.
TEST(KineChain, UnfoldsFromItsPivot) {
    Arm arm;
    // This shortens the upper bone from 2 to 1, the length of the end bone. The target is 1.5 from
    // the pivot, within the new reach of 2.
    arm.elbow->SetParamVct3(kZParamPinParentAnchorPos, 0, {1, 0, 0});
    arm.chain->SetElbowAngle(kZPi);
    arm.ball->GetKS()->SetPosition({0, 1.5f, 1});
    Update(arm.framework);
    EXPECT_TRUE(Near(arm.bones[2]->GetKS()->GetPosition(), {0, 1.5f, 1}, 1e-3f));
}

TEST(KineChain, ObeysItsMode) {
    Arm arm;
    EXPECT_FALSE(arm.shoulder->IsFree());
    EXPECT_FALSE(arm.elbow->IsFree());
    // Modes outside 0 to 3 are clamped. The last entry leaves the chain in mode 1, in which the
    // joints are free, as the checks after the loop expect.
    for (const auto& [written, kept] : {std::pair(7, 3), {-2, 0}, {1, 1}}) {
        arm.chain->SetParamLong(kZParamChainMode, 0, written);
        EXPECT_EQ(arm.chain->GetMode(), kept);
    }
    EXPECT_TRUE(arm.shoulder->IsFree());
    EXPECT_TRUE(arm.elbow->IsFree());

    // The stored pose points up, with the elbow at a right angle.
    arm.chain->SetParamOri(kZParamChainBPTarget, kZWorldCoordinates,
                           CZOrientation::FromAxisAngle({0, 0, 1}, kZPi / 2));
    arm.chain->SetParamFloat(kZParamChainBPElbow, 0, kZPi / 2);
    arm.chain->SetMode(kZChainTarget);
    Update(arm.framework);
    // A quarter turn about z points the upper bone along y, which puts the elbow at (0, 2, 1).
    // Another quarter turn at the elbow points the end bone along negative x, to (-1, 2, 1).
    EXPECT_TRUE(Near(arm.bones[2]->GetKS()->GetPosition(), {-1, 2, 1}));
    // This changes the stored angle but not the bones, so the capture has to bring back the right
    // angle from their actual pose.
    arm.chain->SetElbowAngle(0);
    EXPECT_TRUE(arm.chain->CaptureTarget());
    EXPECT_NEAR(arm.chain->GetElbowAngle(), kZPi / 2, 1e-5f);
    EXPECT_TRUE(arm.chain->ApplyTarget());
    EXPECT_TRUE(Near(arm.bones[2]->GetKS()->GetPosition(), {-1, 2, 1}));
}

TEST(KineChain, OneBonePointsAtItsTarget) {
    Arm arm;
    CZBallJointCns* shoulder = arm.shoulder;
    // With its anchor at (-2, 0, 0), the bone's own pose is at its far end, 2 away from the
    // shoulder.
    shoulder->SetParamVct3(kZParamBallChildAnchorPos, 0, {-2, 0, 0});
    auto* chain = arm.framework.Add<CZKineChain_B>();
    chain->Setup({arm.bones[0], arm.bones[1]}, {shoulder}, chain->GetKS(), nullptr);
    auto* updater =
        static_cast<CZKineChainUpdater_B*>(arm.framework->CreateProcessor(kZClassKineChainUpdater_B));
    updater->Setup(chain);
    arm.framework->AddProcessor(updater, true);
    // The target is the position given to the bone itself. Its direction is kept and its length
    // becomes 2: (0, 5, 0) turns into (0, 2, 0). The other two cover a target much too close and
    // one on the opposite side.
    for (const CZVector3& way : {CZVector3(0, 5, 0), CZVector3(0.1f, 0, 0.1f), CZVector3(-3, 0, 0)}) {
        arm.bones[1]->GetKS()->SetPosition(CZVector3(0, 0, 1) + way);
        Update(arm.framework);
        EXPECT_TRUE(
            Near(arm.bones[1]->GetKS()->GetPosition(), CZVector3(0, 0, 1) + way * (2 / way.Length()), 1e-4f));
    }
}

TEST(KineChain, BoxesLieAroundTheBones) {
    Arm arm;
    // The upper bone reaches from its pivot to the elbow, so its box is 2 long. The end bone lies
    // between (2, 0, 1) and (3, 0, 1), which puts the centre of its sphere at 2.5.
    const CZBox3D upper = *arm.bones[1]->GetLocalBBoxRef();
    EXPECT_TRUE(Near(upper.min, {0, -0.2f, -0.1f}));
    EXPECT_TRUE(Near(upper.max, {2, 0.2f, 0.1f}));
    EXPECT_TRUE(Near(arm.bones[2]->GetBoundingSphere()->centre, {2.5f, 0, 1}));

    // The box of the chain moves with the chain.
    arm.chain->GetKS()->SetPosition({10, 0, 0});
    // The bones haven't moved yet, so the shoulder at x = 0 is at -10 as seen from the chain. The
    // box reaches 0.5 beyond it, and 0.5 beyond the chain's own place at 0 on the other side.
    EXPECT_NEAR(arm.chain->GetLocalBBoxRef()->min.x, -10.5f, 1e-5f);
    EXPECT_NEAR(arm.chain->GetLocalBBoxRef()->max.x, 0.5f, 1e-5f);

    // A bone without joints has no points to span a box.
    auto* alone = arm.framework.Add<CZKineChainBone>(kZBoneBallEnd);
    EXPECT_TRUE(alone->GetLocalBBoxRef()->IsEmpty());
}

TEST(KineChain, GoesThroughAStream) {
    Arm source;
    Update(source.framework);
    const std::string written = WriteSceneStream(source.framework);
    TestFramework framework, second;
    ASSERT_EQ(ReadSceneStream(framework, written), kZDone);

    // Loading moves the mixers to the front. After that, the stream stays the same byte for byte.
    const std::string again = StoreUncompressed(WriteSceneStream(framework));
    // The sizes are compared uncompressed, since a different order of the same data can compress
    // to a different size.
    EXPECT_EQ(again.size(), StoreUncompressed(written).size());
    ASSERT_EQ(ReadSceneStream(second, again), kZDone);
    EXPECT_EQ(HexFromBytes(StoreUncompressed(WriteSceneStream(second))), HexFromBytes(again));

    CZKineChain_BP* chain = nullptr;
    CZObject* ball = nullptr;
    // The loaded scene has its own entities, so the chain and the ball have to be looked up by
    // their class. Following the ball then shows that the links between them were restored too.
    for (CZObject* object : framework->GetCurrentWorld()->GetObjects()) {
        if (object->IsKindOf(kZClassKineChain_BP)) chain = static_cast<CZKineChain_BP*>(object);
        if (object->IsKindOf(kZClassNullObject)) ball = object;
    }
    ASSERT_TRUE(chain && ball);
    ExpectReaches(framework, ball->GetKS(), chain);
}

// A group moves its members in the parts of their poses that nothing else controls. For the end bone, the
// joints of its own chain don't count as such a control, so the target point follows the chain.
TEST(KineChain, TakesItsTargetAlong) {
    Arm arm;
    // The follower would otherwise control the position of the end bone, and the group would leave
    // that position alone.
    arm.framework->DeleteProcessor(arm.follower);
    for (CZKineChainBone* bone : arm.bones) {
        auto* group = TieToGroup(arm.framework, bone->GetKS(), arm.chain->GetKS());
        arm.framework->OnProcessorPriorityChanged(group);
        // The shoulder joint already holds the position of the upper bone, so the group must not
        // move it. That bone still comes along, because the base it hangs from is moved.
        EXPECT_EQ(group->IsPositionEnabled(), bone != arm.bones[1]);
    }
    // The target is about 1.41 from the shoulder, within reach. Moving the chain up by 5 must
    // shift the target and the shoulder by the same amount, so the arm keeps its shape.
    arm.chain->SetEffectorPosition({1, 1, 1});
    Update(arm.framework);
    EXPECT_TRUE(Near(arm.bones[2]->GetKS()->GetPosition(), {1, 1, 1}, 1e-3f));
    arm.chain->GetKS()->SetPosition({0, 0, 5});
    Update(arm.framework);
    EXPECT_TRUE(Near(arm.bones[2]->GetKS()->GetPosition(), {1, 1, 6}, 1e-3f));
    EXPECT_TRUE(Near(arm.bones[1]->GetKS()->GetPosition(), {0, 0, 6}, 1e-3f));
}

TEST(KineChain, SurvivesDamagedStreams) {
    Arm source;
    Update(source.framework);
    // A damaged stream may bring up a message box, which would stop the test if nobody answered
    // it.
    MessageBoxAnswers answers({IDOK});
    // Damage to the uncompressed stream reaches the scene data instead of merely breaking the
    // compression. The result of the read is ignored, and the second update runs on whatever the
    // first one left behind.
    FuzzRecord(StoreUncompressed(WriteSceneStream(source.framework)),
               [](const uint8_t* bytes, size_t size) {
                   TestFramework framework;
                   ReadSceneStream(framework, std::string(reinterpret_cast<const char*>(bytes), size));
                   Update(framework);
                   Update(framework);
               },
               {.rounds = 1000});
}

// Whichever part of the arm is deleted, the rest keeps running.
TEST(KineChain, LivesOnWithoutAnyOfItsParts) {
    // These are functions because each round builds a new arm, so the part to delete can be named
    // only once that arm exists.
    const std::function<CZEntity*(Arm&)> parts[] = {
        [](Arm& arm) { return arm.ball; },
        [](Arm& arm) { return arm.bones[0]; },
        [](Arm& arm) { return arm.bones[1]; },
        [](Arm& arm) { return arm.bones[2]; },
        [](Arm& arm) { return arm.shoulder; },
        [](Arm& arm) { return arm.elbow; },
        [](Arm& arm) { return arm.chain; },
        [](Arm& arm) { return arm.follower; },
        [](Arm& arm) {
            // The two mixers of the end bone date from the constructor of Arm: this one takes the
            // elbow joint, the next one the ball.
            return arm.framework->GetPoseMixer(arm.bones[2]->GetKS(), kZMixerPriorityJoint, false);
        },
        [](Arm& arm) {
            return arm.framework->GetPoseMixer(arm.bones[2]->GetKS(), kZMixerPriorityNormal, false);
        },
    };
    for (const auto& part : parts) {
        Arm arm;
        Update(arm.framework);
        // The address becomes empty when the chain is deleted, directly or along with another
        // part. arm.chain would still hold the old pointer, so the address is checked before each
        // use, while the updates go on either way.
        const CZEntityAddr chain(arm.chain);
        arm.framework->DeleteEntity(part(arm));
        for (int i = 0; i < 3; ++i) {
            Update(arm.framework);
            if (!chain.GetEntity()) continue;
            arm.chain->GetLocalBBoxRef();
            arm.chain->SetMode(i);
            arm.chain->ApplyTarget();
        }
        EXPECT_FALSE(WriteSceneStream(arm.framework).empty());
    }
}
