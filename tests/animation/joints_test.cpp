// Hinges, sliders and ball joints, in a running scene.
#include <gtest/gtest.h>

#include "animation/ball_joint_cns.h"
#include "animation/constraint_info.h"
#include "animation/pin_joint_cns.h"
#include "animation/slider_joint_cns.h"
#include "core/param_value.h"
#include "entity/camera_options.h"
#include "framework/update_scheduler.h"
#include "scene/group_cns.h"
#include "scene/macro_object_info.h"
#include "scene/null_object.h"
#include "scene/pose_lookup.h"
#include "scene/pose_mixer.h"
#include "scene/world.h"
#include "support/memory_ostream.h"
#include "support/near.h"
#include "support/record_fuzzer.h"
#include "support/recording_port.h"
#include "support/records.h"
#include "support/test_framework.h"
#include "webhost/web_integration_mgr.h"

namespace {

class Joints : public testing::Test {
protected:
    // The world has to exist first, since Add puts each object into the current one.
    Joints() {
        framework->CreateWorld();
        parent = Add({0, 0, 0});
        child = Add({2, 0, 0});
    }

    CZNullObject* Add(const CZVector3& position) {
        auto* object = framework.Add<CZNullObject>();
        framework->GetCurrentWorld()->AddChild(object);
        object->GetKS()->SetPosition(position);
        return object;
    }

    // By default, Setup places the anchors according to the poses of this moment, so objects have
    // to be in position before they are joined. For a ball joint, the anchor is then halfway, at
    // (1, 0, 0). T() is a temporary that is just asked for its type id.
    template <class T>
    T* Join(bool placeAnchors = true) {
        auto* joint = static_cast<T*>(framework->CreateProcessor(T().GetTypeId()));
        joint->Setup(child->GetKS(), parent->GetKS(),
                     framework->GetPoseMixer(child->GetKS(), kZMixerPriorityJoint, true), placeAnchors);
        framework->AddProcessor(joint, true);
        return joint;
    }

    void Update() {
        framework->GetUpdateScheduler()->RequestUpdate();
        framework.Tick(0.05f);
    }

    TestFramework framework;
    CZNullObject* parent;
    CZNullObject* child;
};

}  // namespace

// The axis of the hinge is at x = 1, at the edge of the door.
TEST_F(Joints, APageHangsADoor) {
    // The text below refers to the objects by the ids in their macro object info, so both have to
    // be macro objects.
    parent->SetMacroObject(true);
    child->SetMacroObject(true);
    // SetWebParam returns kZDone even if no joint comes of it. The answer is therefore taken from
    // the joints that the child has afterwards: the first one, or null.
    const auto add = [&](const char* name, int from, int to) {
        char text[200];
        // The range of 110 is in degrees. _FREE(f) makes the hinge turn the door to the angle that
        // is set, instead of following the door.
        snprintf(text, sizeof(text), "_FROM(%d)_TO(%d)_POS(1|0|0)_ORI(0;0;90)_RAN(110)_FREE(f)", from, to);
        EXPECT_EQ(CZWebIntegrationMgr::Get(framework)->SetWebParam(name, text), kZDone);
        CZFlexArray<CZConstraint*> joints;
        ZCollectJointConstraints(child->GetKS(), &joints);
        return joints.GetCount() > 0 ? static_cast<CZPinJointCns*>(joints[0]) : nullptr;
    };
    const int frame = parent->GetMacroObjectInfo()->GetMoid(), door = child->GetMacroObjectInfo()->GetMoid();
    // Neither a hinge from an object to itself nor one from an id without an object is made.
    EXPECT_EQ(add("ZFunctionAddHinge", frame, frame), nullptr);
    EXPECT_EQ(add("ZFunctionAddHinge", 4711, door), nullptr);
    CZPinJointCns* hinge = add("ZFunctionAddSlider", frame, door);  // also makes a hinge
    ASSERT_NE(hinge, nullptr);
    Update();
    EXPECT_TRUE(Near(child->GetKS()->GetPosition(), {2, 0, 0}));

    // 150 stops at the upper limit of 110, and -20 at the lower limit of 0.
    for (const auto& [degrees, reached] : {std::pair(45, 45), {110, 110}, {150, 110}, {-20, 0}}) {
        hinge->SetAngle(float(degrees) * kZPi / 180);
        Update();
        const float angle = float(reached) * kZPi / 180;
        CZVector3 edge;
        // The edge is at -1 in the door's frame, so it starts on the axis at 2 - 1 = 1 and has to
        // stay there. The center goes around it at a distance of 1: at 45 degrees, it is at
        // (1.707, 0, -0.707).
        child->GetKS()->TransformPoint({-1, 0, 0}, &edge);
        EXPECT_TRUE(Near(edge, {1, 0, 0})) << degrees;
        EXPECT_TRUE(Near(child->GetKS()->GetPosition(), {1 + std::cos(angle), 0, -std::sin(angle)}))
            << degrees;
    }

    // The door follows its frame.
    parent->GetKS()->SetPosition({0, 5, 0});
    Update();
    EXPECT_TRUE(Near(child->GetKS()->GetPosition(), {2, 5, 0}));
}

TEST_F(Joints, AFreeHingeFollowsItsChildWithinTheLimits) {
    child->GetKS()->SetPosition({0, 0, 0});
    auto* hinge = Join<CZPinJointCns>();
    // Turns the child from outside and returns the angle that the free hinge reads from it. The
    // axis of the hinge is x.
    const auto turn = [&](float angle) {
        child->GetKS()->SetOrientation(CZOrientation::FromAxisAngle({1, 0, 0}, angle));
        Update();
        return hinge->GetAngle();
    };
    EXPECT_NEAR(turn(1), 1, 1e-4f);
    EXPECT_NEAR(turn(3), 3, 1e-4f);
    // A turn by 4 gives the same orientation as one by -2.28. The hinge takes the value that is
    // nearer to its last angle, 3.
    EXPECT_NEAR(turn(4), 4, 1e-4f);  // continues, instead of going back the shorter way
    turn(2);

    hinge->SetLimited(true);
    hinge->SetMinAngle(-0.5f);
    hinge->SetMaxAngle(0.5f);
    EXPECT_EQ(turn(1), 0.5f);
    EXPECT_TRUE(child->GetKS()->GetRotation().IsNear(CZOrientation::FromAxisAngle({1, 0, 0}, 0.5f), 1e-3f));
    // -3 is the same orientation as 3.28. That is 2.78 from the last angle of 0.5, while -3 is 3.5
    // from it, so the upper limit applies.
    EXPECT_EQ(turn(-3), 0.5f);  // doesn't jump to the other limit
    EXPECT_NEAR(turn(0.2f), 0.2f, 1e-4f);
    EXPECT_EQ(turn(-1), -0.5f);

    // Turns about any other axis are undone.
    child->GetKS()->SetOrientation(CZOrientation::FromAxisAngle({0, 0, 1}, 0.3f));
    Update();
    EXPECT_NEAR(child->GetKS()->GetRotation().GetXAxis().x, 1, 1e-5f);

    // An angle of more than a full turn is outside of the limits, too.
    hinge->SetAngle(kZTwoPi + 1);
    Update();
    EXPECT_EQ(hinge->GetAngle(), 0.5f);
}

// Each update starts from the pose that the last one has found, with its rounding.
TEST_F(Joints, ABallJointLetsItsChildRest) {
    auto* joint = Join<CZBallJointCns>();
    for (int i = 1; i <= 40; i++) {
        const float turn = 0.37f * float(i);
        parent->GetKS()->SetPosition({100 * std::sin(turn), 90, -3 * float(i)});
        const CZOrientation step = CZOrientation::FromAngles({0.2f, 0.1f, turn});
        // The thirty products leave more rounding in the parent's rotation than a single
        // conversion from angles would.
        for (int j = 0; j < 30; j++) parent->GetKS()->SetOrientation(step * parent->GetKS()->GetRotation());
        child->GetKS()->SetPosition({50, -100 * std::cos(turn), 2 * float(i)});
        child->GetKS()->SetOrientation(CZOrientation::FromAngles({0.3f, turn, 0.5f}));
        joint->SetAnchorPosition({-80, 7 * float(i), 30});
        for (int j = 0; j < 5; j++) Update();
        // Five updates have to be enough to settle. After that, even a tiny correction of the pose
        // would raise the count.
        const int changeCount = child->GetKS()->GetChangeCount();
        for (int j = 0; j < 20; j++) Update();
        EXPECT_EQ(child->GetKS()->GetChangeCount(), changeCount) << i;
    }
}

TEST_F(Joints, AGondolaStaysUprightOnASlowWheel) {
    Join<CZBallJointCns>();
    for (int i = 0; i < 2000; i++) {
        // The steps of 0.000002 add up to 0.004. If the joint took such steps for rounding and let
        // the child turn with the wheel, the child would end up 40 times beyond the tolerance.
        parent->GetKS()->SetOrientation(CZOrientation::FromAngles({0, 0, 2e-6f * float(i)}));
        Update();
    }
    EXPECT_NEAR(child->GetKS()->GetOrientation().GetAngles().z, 0, 0.0001f);
}

TEST_F(Joints, ASliderKeepsItsChildOnTheRail) {
    auto* slider = Join<CZSliderJointCns>();
    // Pulls the child off the rail and twists it, then returns where the update has put it. The
    // twist has to be undone each time.
    const auto move = [&](const CZVector3& to) {
        child->GetKS()->SetPosition(to);
        child->GetKS()->SetOrientation(CZOrientation::FromAxisAngle({0, 1, 0}, 0.4f));
        Update();
        EXPECT_TRUE(child->GetKS()->GetRotation().IsNearIdentity(1e-3f));
        return child->GetKS()->GetPosition();
    };
    child->GetKS()->SetPosition({4, 0, 0});
    Update();
    // The position counts from where the child was when it was joined, x = 2, so x = 4 is position
    // 2.
    EXPECT_NEAR(slider->GetPosition(), 2, 1e-5f);
    // A new slider goes from 0 to 5, so x stops at 2 + 5 = 7 in one direction and at 2 + 0 in the
    // other. The offsets in y and z are dropped.
    EXPECT_TRUE(Near(move({30, 3, 1}), {7, 0, 0}));
    EXPECT_TRUE(Near(move({-30, 3, 1}), {2, 0, 0}));

    slider->SetMin(8);
    // The minimum can't go past the maximum, which is still 5.
    EXPECT_EQ(slider->GetMin(), 5);
    slider->SetMin(0);
    // When the range is reversed, the minimum counts and the maximum is raised to it. The position
    // is moved into the range at once, without an update.
    slider->SetParamVct2(kZParamSliderRange, 0, {3, 1});
    EXPECT_EQ(slider->GetMin(), 3);
    EXPECT_EQ(slider->GetMax(), 3);
    EXPECT_EQ(slider->GetPosition(), 3);

    // A slider that isn't free keeps the position that was set.
    slider->SetLimited(false);
    slider->SetFree(false);
    slider->SetPosition(9);
    EXPECT_TRUE(Near(move({0, 0, 0}), {11, 0, 0}));
}

TEST_F(Joints, ASliderLetsItsChildRest) {
    auto* slider = Join<CZSliderJointCns>();
    // With limits, a child that creeps along the rail would stop at an end and seem to rest there.
    slider->SetLimited(false);
    for (int i = 1; i <= 40; i++) {
        const float turn = 0.37f * float(i);
        parent->GetKS()->SetPosition({100 * std::sin(turn), 90, -3 * float(i)});
        const CZOrientation step = CZOrientation::FromAngles({0.2f, 0.1f, turn});
        for (int j = 0; j < 30; j++) parent->GetKS()->SetOrientation(step * parent->GetKS()->GetRotation());
        // The axis is longer than 1 whenever its z part isn't 0, up to about 1.04.
        slider->SetAxis({std::cos(turn), std::sin(turn), 0.1f * float(i % 4)});
        child->GetKS()->SetPosition({50, -100 * std::cos(turn), 2 * float(i)});
        for (int j = 0; j < 5; j++) Update();
        const int changeCount = child->GetKS()->GetChangeCount();
        for (int j = 0; j < 100; j++) Update();
        EXPECT_EQ(child->GetKS()->GetChangeCount(), changeCount) << i;
    }
}

TEST_F(Joints, ASliderFollowsSmallStepsFarFromTheOrigin) {
    auto* slider = Join<CZSliderJointCns>();
    slider->SetMax(0.5f);
    parent->GetKS()->SetPosition({1000, 0, 0});
    child->GetKS()->SetPosition({1002, 0, 0});
    for (int i = 0; i < 600; i++) {
        // Each step starts from where the last update left the child. At 1000, floats are about
        // 0.00006 apart, so a step of 0.001 is not much more than rounding. If the slider ignored
        // such steps, it would stay near 0, but 600 of them make 0.6 and have to reach the limit.
        child->GetKS()->SetPosition(child->GetKS()->GetPosition() + CZVector3(0.001f, 0, 0));
        Update();
    }
    EXPECT_EQ(slider->GetPosition(), 0.5f);
}

TEST_F(Joints, ABallJointLetsItsChildSwingWithinACone) {
    auto* ball = Join<CZBallJointCns>();
    Update();
    EXPECT_TRUE(Near(child->GetKS()->GetPosition(), {2, 0, 0}));

    // The child is turned by 0.8, but the cone only allows half of its angle of 1 to each side.
    ball->SetLimited(true);
    ball->SetConeAngle(1);
    ball->SetRotation(CZOrientation::FromAxisAngle({0, 0, 1}, 0.8f));
    Update();
    EXPECT_TRUE(child->GetKS()->GetRotation().IsNear(CZOrientation::FromAxisAngle({0, 0, 1}, 0.5f), 1e-3f));
    // The anchor is at x = 1, and the center of the child is 1 away from it, so a turn by 0.5
    // moves the center along that circle.
    EXPECT_TRUE(Near(child->GetKS()->GetPosition(), {1 + std::cos(0.5f), std::sin(0.5f), 0}));

    // The cone angle is kept between 0 and a full turn, about 6.28.
    for (const auto& [written, kept] : {std::pair(7.0f, kZTwoPi), {-1.0f, 0.0f}}) {
        ball->SetParamFloat(kZParamBallConeAngle, 0, written);
        EXPECT_EQ(ball->GetParamFloat(kZParamBallConeAngle, 0), kept);
    }
}

TEST_F(Joints, ParentAndChildChangePlaces) {
    auto* hinge = Join<CZPinJointCns>();
    hinge->SetMinAngle(-0.5f);
    hinge->SetMaxAngle(1);
    // The hinge gets a mixer of the parent, because from now on that is the object it moves. Seen
    // from the other side, angles change their sign, so the range from -0.5 to 1 becomes -1 to
    // 0.5.
    hinge->SwapParentChild(framework->GetPoseMixer(parent->GetKS(), kZMixerPriorityJoint, true));
    EXPECT_EQ(hinge->GetMin(), -1);
    EXPECT_EQ(hinge->GetMax(), 0.5f);
    child->GetKS()->SetPosition({2, 3, 0});
    Update();
    EXPECT_TRUE(Near(parent->GetKS()->GetPosition(), {0, 3, 0}));
}

// The anchors can be read and set in the frames of the objects and in the world.
TEST_F(Joints, AnswerTheirAnchorsInEitherFrame) {
    parent->GetKS()->SetPosition({1, 2, 3});
    parent->GetKS()->SetOrientation(CZOrientation::FromAxisAngle({0, 0, 1}, kZPi / 2));
    parent->GetKS()->SetScale({2, 2, 2});
    auto* hinge = Join<CZPinJointCns>();
    for (int id : {kZParamPinParentAnchorPos, kZParamPinChildAnchorPos, kZParamPinAnchorPos}) {
        hinge->SetParamVct3(id, kZWorldCoordinates, {5, 4, 3});
        CZVector3 value;
        hinge->GetParamVct3(id, kZWorldCoordinates, &value);
        EXPECT_TRUE(Near(value, {5, 4, 3})) << id;
        EXPECT_EQ(hinge->GetParamType(id), kZParamTypeVct3);
    }
    CZVector3 value;
    // From the parent's position, (5, 4, 3) is (4, 2, 0) away. Undoing the quarter turn gives (2,
    // -4, 0), and the scale of 2 halves that to (1, -2, 0).
    hinge->GetParamVct3(kZParamPinParentAnchorPos, 0, &value);
    EXPECT_TRUE(Near(value, {1, -2, 0}));

    for (int id : {kZParamPinParentAnchorOri, kZParamPinChildAnchorOri, kZParamPinAnchorOri}) {
        hinge->SetParamOri(id, kZWorldCoordinates, CZOrientation::FromAxisAngle({0, 1, 0}, 1));
        CZOrientation orientation;
        hinge->GetParamOri(id, kZWorldCoordinates, &orientation);
        EXPECT_TRUE(orientation.IsNear(CZOrientation::FromAxisAngle({0, 1, 0}, 1), 1e-3f)) << id;
        // Setting the orientation of an anchor must leave its position alone.
        hinge->GetParamPivot(id, kZWorldCoordinates, &value);
        EXPECT_TRUE(Near(value, {5, 4, 3})) << id;
    }

    // The axis preset is set in world coordinates, but read in the parent's frame.
    hinge->SetParamLong(kZParamPinAxisCode, 0, 1);
    EXPECT_TRUE(Near(hinge->GetAxis(), {0, 1, 0}));
    EXPECT_EQ(hinge->GetParamLong(kZParamPinAxisCode, 0), 0);
    hinge->SetParamLong(kZParamPinAxisCode, 0, 6);
    const CZVector3 tilted = hinge->GetAxis();
    // Setting the diagonal a second time gives the same axis, so a preset doesn't build on the
    // axis that was there before.
    hinge->SetParamLong(kZParamPinAxisCode, 0, 6);
    EXPECT_TRUE(Near(tilted, {0.57735f, 0.57735f, 0.57735f}));
    EXPECT_TRUE(Near(hinge->GetAxis(), tilted));

    // A ball joint turns the frames of both objects about the parent's anchor.
    auto* ball = Join<CZBallJointCns>();
    for (int id : {kZParamBallConeFrame, kZParamBallChildFrame}) {
        // Both frames are written through their pivots, and each time the value has to turn up as
        // the parent's anchor. The remainder just makes a value from the id.
        ball->SetParamPivot(id, 0, {float(id % 100), 0, 0});
        ball->GetParamVct3(kZParamBallParentAnchorPos, 0, &value);
        EXPECT_EQ(value.x, float(id % 100));
    }
}

TEST_F(Joints, CloneForAnotherChild) {
    auto* hinge = Join<CZPinJointCns>();
    // A free hinge would follow its own child. With a fixed angle of 1, the other object turns
    // like the first only if the clone has taken over the settings.
    hinge->SetFree(false);
    hinge->SetAngle(1);
    auto* other = Add({2, 0, 0});
    auto* clone = static_cast<CZPinJointCns*>(hinge->CloneFor(other->GetKS()));
    Update();
    EXPECT_EQ(clone->GetReferenceKS(), parent->GetKS());
    EXPECT_TRUE(other->GetKS()->GetRotation().IsNear(child->GetKS()->GetRotation(), 1e-4f));
}

TEST_F(Joints, DrawGizmosAndLeaveTheMatrixAsItWas) {
    auto* hinge = Join<CZPinJointCns>();
    hinge->SetLimited(true);
    auto* ball = Join<CZBallJointCns>();
    ball->SetLimited(true);
    for (CZConstraint* joint : {static_cast<CZConstraint*>(hinge), static_cast<CZConstraint*>(ball),
                                static_cast<CZConstraint*>(Join<CZSliderJointCns>())}) {
        CZRecordingPort port;
        joint->DrawGizmo(CZCameraOptions(), &port);
        EXPECT_GT(port.primitives.size(), 5u);
        EXPECT_EQ(port.GetMatrixDepth(), 1);
        // Beyond a balanced matrix stack, each joint has to report a box for its gizmo that isn't
        // empty.
        EXPECT_FALSE(joint->GetGizmoBox().IsEmpty());
    }
}

TEST(JointRecords, AreReadAsTheyWereWritten) {
    CZFrameworkStub framework;
    auto* child = framework.Make<CZFullKS>();
    auto* parent = framework.Make<CZFullKS>();
    auto* mixer = framework.Make<CZPoseMixer>();
    mixer->Attach(child, kZMixerPriorityJoint);
    parent->SetPosition({3, 0, 0});
    framework.AssignAddress(child, 1);
    framework.AssignAddress(parent, 2);
    framework.AssignAddress(mixer, 3);

    const auto check = [&]<class T>(T* joint) {
        joint->Setup(child, parent, mixer, true);
        joint->SetLimited(true);
        // A new hinge is free, so false comes back only if the flag is both written and read.
        joint->SetFree(false);
        joint->SetOwnedByChain(true);
        FileOStream written;
        ASSERT_EQ(joint->WriteChunk(written), kZDone);
        int status = 0;
        T* copy = ReadCopy<T>(&framework, written, &status);
        EXPECT_EQ(status, kZDone);
        EXPECT_EQ(copy->GetConstrainedKS(), child);
        EXPECT_EQ(copy->GetReferenceKS(), parent);
        FileOStream again;
        copy->WriteChunk(again);
        EXPECT_EQ(again.GetHex(), written.GetHex());

        FuzzRecord(written.GetBytes().substr(2),
                   [&](const uint8_t* bytes, size_t size) {
                       CZFrameworkStub scene;
                       CZIMemoryStream stream;
                       stream.SetView(bytes, int64_t(size));
                       stream.SetStreamVersion(&kZWriterVersion);
                       T* damaged = scene.Make<T>();
                       damaged->ReadData(stream);
                       auto* state = scene.Make<CZFullKS>();
                       auto* other = scene.Make<CZFullKS>();
                       auto* target = scene.Make<CZPoseMixer>();
                       target->Attach(state, kZMixerPriorityJoint);
                       // The references aren't read here, so Setup supplies new objects. With
                       // false as the last argument, it doesn't place new anchors, and Update and
                       // DrawGizmo have to cope with those of the damaged record.
                       damaged->Setup(state, other, target, false);
                       damaged->Update();
                       CZRecordingPort port;
                       damaged->DrawGizmo(CZCameraOptions(), &port);
                   },
                   {.rounds = 200});
    };
    check(framework.Make<CZPinJointCns>());
    check(framework.Make<CZSliderJointCns>());
    check(framework.Make<CZBallJointCns>());
}

// Up to version 1.0.813, the angle is followed by an extra number, and the record of a ball joint is shorter.
TEST(JointRecords, OfOldStreams) {
    CZFrameworkStub framework;
    constexpr CZStreamVersion kOld{1, 0, 813, 0};
    FileOStream head;
    head.SetStreamVersion(&kOld);
    // The part of the base class is borrowed from another constraint. The version has to be set
    // before, since it decides the layout.
    framework.Make<CZGroupCns>()->CZMixableProcessor::WriteData(head);
    // Adding a character appends one zero byte. A string literal with the same content would count
    // as empty and add nothing.
    const std::string start = head.GetBytes() + '\0';

    FileOStream pin;
    for (int i = 0; i < 2; ++i) CZPosOri().Write(pin);
    pin.WriteFloat(1);
    // This is the extra number. If it weren't skipped, the fields behind it would be read from the
    // wrong places, and the maximum would not be 2.
    pin.WriteFloat(99);
    pin.WriteBool(false);
    pin.WriteBool(true);
    pin.WriteFloat(-1);
    pin.WriteFloat(2);
    auto* hinge = framework.Make<CZPinJointCns>();
    EXPECT_EQ(ReadDataOf(hinge, start + pin.GetBytes(), kOld), kZDone);
    EXPECT_EQ(hinge->GetAngle(), 1);
    EXPECT_EQ(hinge->GetMax(), 2);

    FileOStream ball;
    CZVector3(1, 2, 3).Write(ball);
    CZVector3(4, 5, 6).Write(ball);
    CZOrientation().Write(ball);
    ball.WriteBools2(false, true);
    for (int i = 0; i < 2; ++i) CZOrientation().Write(ball);
    // The first of these is the cone angle. It can be found only if the fields before it are read
    // with their old lengths.
    for (float value : {0.5f, -1.0f, 1.0f}) ball.WriteFloat(value);
    auto* joint = framework.Make<CZBallJointCns>();
    EXPECT_EQ(ReadDataOf(joint, start + ball.GetBytes(), kOld), kZDone);
    EXPECT_TRUE(joint->IsLimited());
    EXPECT_EQ(joint->GetConeAngle(), 0.5f);
}

TEST(ConstraintInfo, ReadsTaggedText) {
    CZConstraintInfo info;
    EXPECT_EQ(info.Parse(nullptr), kZBadStream);
    // A tag starts with an underscore, so this text contains none and is rejected.
    EXPECT_EQ(info.Parse("NAME(door)"), kZBadStream);
    ASSERT_EQ(info.Parse("_NAME(door)_FROM(frame)_TO(leaf)_POS(1|0|2.5)_ORI(0;90;0)_RAN(110)_FREE(t)"),
              kZDone);
    EXPECT_STREQ(info.name.c_str(), "door");
    EXPECT_STREQ(info.from.c_str(), "frame");
    EXPECT_STREQ(info.to.c_str(), "leaf");
    EXPECT_EQ(info.range, 110);
    // The text has no tag for active, which is true all the same.
    EXPECT_TRUE(info.free && info.active && info.hasPosition && info.hasOrientation);
    EXPECT_TRUE(Near(info.position, {1, 0, 2.5f}));
    EXPECT_TRUE(Near(info.orientation, {0, 90, 0}));

    // Values can be in any order. Empty ones change nothing, and the last flag wins.
    ASSERT_EQ(info.Parse("_NAME(a_TO(ItemRoot)_FROM()_RAN(x)_ACT(0)_ACTIVE(1)_FREE(0)_POS(4 5"), kZDone);
    EXPECT_STREQ(info.name.c_str(), "a_TO(ItemRoot");
    EXPECT_STREQ(info.to.c_str(), "FloorItem");
    EXPECT_STREQ(info.from.c_str(), "frame");
    EXPECT_EQ(info.range, 0);
    EXPECT_TRUE(info.active);
    EXPECT_FALSE(info.free);
}
