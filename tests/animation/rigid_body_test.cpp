// Rigid bodies under gravity, and springs that pull them.
#include <cfloat>
#include <cstring>
#include <gtest/gtest.h>

#include "animation/rigid_body_simulator.h"
#include "animation/spring_damper.h"
#include "core/param_value.h"
#include "core/status.h"
#include "entity/camera_options.h"
#include "entity/clock.h"
#include "framework/update_scheduler.h"
#include "scene/camera.h"
#include "scene/composite_object.h"
#include "scene/null_object.h"
#include "scene/pose_cns.h"
#include "scene/pose_mixer.h"
#include "scene/world.h"
#include "support/near.h"
#include "support/recording_port.h"
#include "support/records.h"
#include "support/stream_builder.h"
#include "support/test_framework.h"

namespace {

// A body that is only updated by the test.
class RigidBody : public testing::Test {
protected:
    // The body isn't handed to the framework as a processor, so the tests drive it: it is attached
    // to the object, which needs a pose by then, and OnActivated is called by hand. The clock runs
    // towards an end at 1000, far beyond the few seconds that the tests step through.
    RigidBody() {
        framework.clock = framework.Make<CZClock>();
        object->SetKS(framework.Make<CZFullKS>());
        framework.clock->SetEnd(1000);
        framework.clock->Run();
        body->Attach(object);
        body->OnActivated();
    }
    // Moves the clock on by the given time and updates the body once. The body works out the
    // length of the step from the clock. The result is kZDone if the body simulated the step and
    // kZNothingToDo if it let the time pass.
    int Step(float seconds) {
        framework.clock->SetTime(framework.clock->GetTime() + seconds);
        return body->Update();
    }
    const CZVector3& GetPosition() { return object->GetKS()->GetPosition(); }
    CZVector3 GetVelocity() { return object->GetKS()->GetLinearVelocity(); }

    // Must stay the first member: the initializers of the next two call framework.Make, and
    // members are initialized in the order of their declaration.
    CZFrameworkStub framework;
    CZNullObject* object = framework.Make<CZNullObject>();
    CZRigidBodySimulator* body = framework.Make<CZRigidBodySimulator>();
};

// A mass on a spring in a running scene, one unit below the hook.
struct HangingMass {
    // By now the member initializers have made the world and both objects. The clock isn't started
    // here, so that tests can change settings first. With the end at 1000 and no looping, the time
    // doesn't jump back during the roughly 20 seconds of the longest run.
    HangingMass() {
        CZWorld* world = framework->GetCurrentWorld();
        framework->GetClock()->SetEnd(1000);
        framework->GetClock()->SetLooping(false);
        for (CZNullObject* object : {hook, mass}) world->AddChild(object);
        mass->GetKS()->SetPosition({0, -1, 0});

        // The spring is added first, as can happen in a stream.
        body = static_cast<CZRigidBodySimulator*>(framework->CreateProcessor(kZClassRigidBodySimulator));
        body->Attach(mass);
        body->SetGravity({0, -9.81f, 0});
        spring = static_cast<CZSpringDamper*>(framework->CreateProcessor(kZClassSpringDamper));
        // The spring gets the body as well as the pose of the mass, since it passes its pull to
        // the body as a force. The hook has no body, so nothing moves it.
        spring->SetUp(mass->GetKS(), body, hook->GetKS(), nullptr, false);
        framework->AddProcessor(spring, true);
        framework->AddProcessor(body, true);
    }
    // A tick of 0.01 is as long as the longest step that a moving body asks for in GetMaxTimeStep.
    void Run(int steps) {
        for (int i = 0; i < steps; ++i) framework.Tick(0.01f);
    }

    // The order of these members matters: Make() needs the framework, and the constructor's body
    // needs hook and mass. The pointers body and spring have no value until the constructor sets
    // them.
    TestFramework framework;
    CZNullObject* hook = Make();
    CZNullObject* mass = Make();
    CZRigidBodySimulator* body;
    CZSpringDamper* spring;

private:
    // Runs as a member initializer, before the constructor's body, so the world can't be created
    // there. The call for the hook creates it, and the call for the mass finds it.
    CZNullObject* Make() {
        if (!framework->GetCurrentWorld()) framework->CreateWorld();
        return framework.Add<CZNullObject>();
    }
};

}  // namespace

// The position takes the velocity from before the step, and then gravity changes the velocity. The
// first step of 0.1 gives a velocity of -9.81 * 0.1 = -0.981 but no motion yet. The second one
// moves the body by -0.981 * 0.1 = -0.0981. Swapping the two would show a motion after the first
// step.
TEST_F(RigidBody, MovesWithTheVelocityBeforeTheStep) {
    body->SetGravity({0, -9.81f, 0});
    EXPECT_EQ(Step(0.1f), kZDone);
    EXPECT_TRUE(Near(GetPosition(), {0, 0, 0}));
    EXPECT_TRUE(Near(GetVelocity(), {0, -0.981f, 0}));
    EXPECT_EQ(Step(0.1f), kZDone);
    EXPECT_TRUE(Near(GetPosition(), {0, -0.0981f, 0}));
}

// A force of 2 on a mass of 2 accelerates by 1, which gives a velocity of 0.1 after 0.1 seconds.
// The second step has no force left to apply, so the velocity stays. If the force were kept, it
// would be 0.2.
TEST_F(RigidBody, TakesEachForceOnce) {
    body->SetMass(2);
    body->AddForce({2, 0, 0});
    Step(0.1f);
    EXPECT_TRUE(Near(GetVelocity(), {0.1f, 0, 0}));
    Step(0.1f);
    EXPECT_TRUE(Near(GetVelocity(), {0.1f, 0, 0}));
    // The damping counts per step and isn't scaled by time: 0.5 halves the velocity from 0.1 to
    // 0.05, though the step lasts just 0.1 seconds.
    body->SetLinearDamping(0.5f);
    Step(0.1f);
    EXPECT_TRUE(Near(GetVelocity(), {0.05f, 0, 0}));
}

TEST_F(RigidBody, RestsWhileTheClockDoesntRunForward) {
    // Writes the velocity straight into the motion of the pose, without a force. The body picks it
    // up from there at its next update.
    object->GetKS()->GetLinearMotion()->first = {1, 0, 0};
    EXPECT_EQ(Step(1.5f), kZNothingToDo) << "no motion is that fast";
    framework.clock->SetForward(false);
    EXPECT_EQ(Step(0.1f), kZNothingToDo);
    framework.clock->SetForward(true);
    framework.clock->Halt();
    EXPECT_EQ(Step(0.1f), kZNothingToDo);
    framework.clock->Run();
    // The body must note the time even in updates where it does nothing. With a velocity of 1,
    // this step then moves it by 0.1. If the 1.5 seconds of the first step were made up for here,
    // x would be above 1.5.
    EXPECT_EQ(Step(0.1f), kZDone);
    EXPECT_NEAR(GetPosition().x, 0.1f, 1e-5f) << "the time until now is passed over";
}

// FLT_MAX stands for no limit: a body without velocity and gravity won't move. Even a slow motion
// of 0.02 brings the limit down to 0.01.
TEST_F(RigidBody, WantsShortStepsWhileItMoves) {
    EXPECT_EQ(body->GetMaxTimeStep(), FLT_MAX);
    object->GetKS()->GetLinearMotion()->first = {0.02f, 0, 0};
    EXPECT_EQ(body->GetMaxTimeStep(), 0.01f);

    // With gravity, it also needs them at the turning point of its motion, where its velocity is zero.
    object->GetKS()->GetLinearMotion()->first = {0, 0, 0};
    body->SetGravity({0, -9.81f, 0});
    EXPECT_EQ(body->GetMaxTimeStep(), 0.01f);
}

// The body was activated by the fixture and the mixer works on the same pose, so both compete for
// it. The snapshot shows who has the pose: the body while it is active, and the mixer once the
// body is deactivated. The body can still be found through its object after that, as it remains
// attached.
TEST_F(RigidBody, OwnsThePoseWhileItIsActive) {
    CZPoseMixer* mixer = framework.Make<CZPoseMixer>();
    mixer->Attach(object->GetKS(), kZMixerPriorityNormal);
    mixer->OnActivated();
    EXPECT_TRUE(body->HasSnapshot());
    EXPECT_FALSE(mixer->HasSnapshot());
    body->OnDeactivated();
    EXPECT_FALSE(body->HasSnapshot());
    EXPECT_TRUE(mixer->HasSnapshot());
    EXPECT_EQ(ZFindRigidBodySimulator(object), body);
}

TEST_F(RigidBody, SaysWhatDrivesIt) {
    CZSpringDamper* spring = framework.Make<CZSpringDamper>();
    // These start as true, so that the first check fails if the call leaves them untouched.
    bool position = true, orientation = true, scale = true;
    spring->SetUp(object->GetKS(), body, framework.Make<CZFullKS>(), nullptr, false);
    body->GetDrivenChannels(false, &position, &orientation, &scale);
    EXPECT_FALSE(position || orientation || scale) << "a spring that isn't active";
    spring->SetActive(true);
    body->GetDrivenChannels(false, &position, &orientation, &scale);
    // A spring pulls at the position alone. The orientation and the scale stay free for others.
    EXPECT_TRUE(position && !orientation && !scale);
}

// The settings are changed before writing, so that a value lost in the record shows up in the
// copy. The spring gets a body for both ends here, which gives its copy two outputs.
TEST_F(RigidBody, StandsInStreamsAsItIs) {
    body->SetGravity({1, 2, 3});
    body->SetMass(4);
    body->SetLinearDamping(0.9f);
    CZSpringDamper* spring = framework.Make<CZSpringDamper>();
    CZFullKS* other = framework.Make<CZFullKS>();
    spring->SetUp(object->GetKS(), body, other, body, false);
    spring->SetParamFloat(kZParamSpringStiffness, 0, 20);

    // Records refer to other entities by address, so the poses and the body need one before
    // anything that refers to them is written.
    int address = 0;
    for (CZEntity* entity : std::initializer_list<CZEntity*>{object->GetKS(), other, body})
        framework.AssignAddress(entity, ++address);

    EXPECT_EQ(ExpectSameRecord(&framework, body)->GetMass(), 4);
    EXPECT_EQ(ExpectSameRecord(&framework, spring)->GetOutputCount(), 2);
}

// Streams can't hold quaternions of users. The writer must learn it, or the record would be damaged.
TEST_F(RigidBody, IsNotStoredWithAValueThatStreamsCantHold) {
    CZEntity* const entities[] = {body, framework.Make<CZSpringDamper>(), framework.Make<CZPoseCns>(),
                                  framework.Make<CZCamera>()};
    for (CZEntity* entity : entities) {
        // A parameter added by the user is written with the entity's own data, so the failure has
        // to come out of WriteData in each of these classes.
        entity->AddCustomParam("Turn", kZParamTypeQuat);
        FileOStream stream;
        EXPECT_EQ(entity->WriteData(stream), kZFailed) << entity->GetTypeId();
    }
}

// ---- Springs

TEST_F(RigidBody, IsPulledByASpring) {
    // The other end stays at the origin and has no body, so the spring pulls the object towards x
    // = 0.
    CZFullKS* other = framework.Make<CZFullKS>();
    object->GetKS()->SetPosition({3, 0, 0});
    CZSpringDamper* spring = framework.Make<CZSpringDamper>();
    spring->SetUp(object->GetKS(), body, other, nullptr, false);
    spring->OnActivated();
    // Measures the force of the spring by what it does to the body. The spring hands over its
    // force, the velocity is set to zero, and the body's update turns the force into a velocity of
    // force * seconds. As the velocity before that step is zero, the measurement doesn't shift the
    // object.
    const auto pull = [&](float seconds) {
        framework.clock->SetTime(framework.clock->GetTime() + seconds);
        const int status = spring->Update();
        object->GetKS()->GetLinearMotion()->first = {0, 0, 0};
        body->Update();
        EXPECT_EQ(status, kZDone);
        return GetVelocity().x / seconds;  // the force, as the mass is 1
    };

    // A stretched spring that was just released has no motion to damp yet.
    EXPECT_NEAR(pull(0.1f), -150, 1e-2f);
    // This puts a length of 2.9 on record for the next call. Going back to 3 within 0.1 seconds is
    // a stretching speed of 1, which adds 5 of damping to the 150. The speed comes from the change
    // in length, not from the velocity that the previous call left in the pose.
    object->GetKS()->SetPosition({2.9f, 0, 0});
    pull(0.1f);
    object->GetKS()->SetPosition({3, 0, 0});
    EXPECT_NEAR(pull(0.1f), -155, 1e-2f);

    object->GetKS()->SetPosition({0, 0, 0});
    framework.clock->SetTime(framework.clock->GetTime() + 0.1f);
    EXPECT_EQ(spring->Update(), kZNothingToDo) << "there is no direction to pull in";
}

TEST_F(RigidBody, HasSpringsWithinLimits) {
    CZSpringDamper* spring = framework.Make<CZSpringDamper>();
    // Values out of range are moved to the nearest limit, not refused: stiffness stays within 0 to
    // 1000, damping within 0 to 200, and a rest length can't be negative.
    const struct {
        int id;
        float written, read;
    } cases[] = {{kZParamSpringStiffness, 5000, 1000}, {kZParamSpringStiffness, -1, 0},
                 {kZParamSpringDamping, -1, 0},        {kZParamSpringDamping, 300, 200},
                 {kZParamSpringRestLength, -2, 0},     {kZParamSpringRestLength, 2, 2}};
    for (const auto& c : cases) {
        spring->SetParamFloat(c.id, 0, c.written);
        EXPECT_EQ(spring->GetParamFloat(c.id, 0), c.read);
    }

    // Moving the object by an edit changes the rest length of the spring.
    object->GetKS()->SetPosition({0, 3, 0});
    // SetUp puts the rest length back to 1. It neither keeps the 2 from the last case above nor
    // measures the distance of 3.
    spring->SetUp(object->GetKS(), body, framework.Make<CZFullKS>(), nullptr, false);
    // A turned object is as far away as before, so there is nothing to capture and the call
    // returns false.
    EXPECT_FALSE(spring->RecaptureOffsets(0, kZMixOrientation));
    EXPECT_EQ(spring->GetParamFloat(kZParamSpringRestLength, 0), 1);
    EXPECT_TRUE(spring->RecaptureOffsets(0, kZMixPosition));
    EXPECT_EQ(spring->GetParamFloat(kZParamSpringRestLength, 0), 3);
}

// The spring spans from x = 10 to the origin. The first two primitives leave a gap from 6 to 4,
// the middle fifth of the length, and the other five are the turns that fill it from one side to
// the other.
TEST_F(RigidBody, ShowsItsSpringAsACoil) {
    CZSpringDamper* spring = framework.Make<CZSpringDamper>();
    object->GetKS()->SetPosition({10, 0, 0});
    spring->SetUp(object->GetKS(), body, framework.Make<CZFullKS>(), nullptr, false);
    CZRecordingPort port;
    spring->DrawGizmo(CZCameraOptions(), &port);
    ASSERT_EQ(port.primitives.size(), 7u);
    EXPECT_TRUE(Near(port.primitives[0].placed[1], {6, 0, 0}));
    EXPECT_TRUE(Near(port.primitives[1].placed[0], {4, 0, 0}));
    const auto& lastTurn = port.primitives.back().placed;
    EXPECT_NEAR(port.primitives[2].placed.front().x, 6, 1e-3f);
    EXPECT_NEAR(lastTurn.back().x, 4, 1e-3f);
}

// Runs the same 0.3 seconds twice, the second time with an extra update after each tick. The clock
// hasn't moved on in that update, so it must neither simulate a step nor disturb the speed that
// the spring measures for its damping.
TEST(HangingMass, SwingsAsEverWhenAPageAsksBetweenTwoTicks) {
    float heights[2] = {};
    for (const bool asks : {false, true}) {
        HangingMass scene;
        scene.spring->SetParamFloat(kZParamSpringDamping, 0, 5);
        scene.framework->GetClock()->Run();
        for (int i = 0; i < 30; ++i) {
            scene.Run(1);
            if (!asks) continue;
            scene.framework->RequestUpdate();
            scene.framework->FinishUpdate();
        }
        heights[asks] = scene.mass->GetKS()->GetPosition().y;
    }
    // Without this check, a mass that doesn't move at all would pass the comparison below. That
    // one is exact on purpose, since both runs must take the very same steps.
    EXPECT_LT(heights[0], -1.01f);
    EXPECT_EQ(heights[0], heights[1]);
}

TEST(HangingMass, ComesToRestWhereTheSpringBearsIt) {
    HangingMass scene;
    scene.Run(300);
    EXPECT_EQ(scene.mass->GetKS()->GetPosition().y, -1) << "it moved while the clock stood";

    scene.framework->GetClock()->Run();
    scene.Run(30);
    EXPECT_LT(scene.mass->GetKS()->GetPosition().y, -1.01f);
    scene.Run(2000);
    // At rest the spring carries the weight: with a mass of 1 and a stiffness of 75 it is
    // stretched by 9.81 / 75 = 0.1308 beyond its rest length of 1. The 2000 ticks are 20 seconds,
    // enough for the swinging to die down.
    EXPECT_NEAR(scene.mass->GetKS()->GetPosition().y, -1.1308f, 1e-3f);

    // Deleting the hook and the mass does no harm to the rest.
    scene.framework->DeleteObject(scene.hook, true);
    EXPECT_EQ(scene.body->GetDrivers().GetCount(), 0) << "the spring went with the hook";
    scene.Run(10);
    scene.framework->DeleteObject(scene.mass, true);
    scene.Run(10);
}

// A stream stores which processors run in the small steps of a simulation. After a merge, the other scene
// must determine these itself, even if an action starts the simulation later.
TEST(HangingMass, HangsStillInAnotherScene) {
    for (const bool startsLater : {false, true}) {
        SCOPED_TRACE(startsLater);
        HangingMass scene;
        scene.mass->SetName("mass");
        // Switches the body and the spring together and leaves other processors of the world
        // alone.
        const auto switchAll = [](CZWorld* world, bool on) {
            for (CZProcessor* processor : world->GetProcessors())
                if (processor->IsKindOf(kZClassRigidBodySimulator) ||
                    processor->IsKindOf(kZClassSpringDamper))
                    processor->SetParamBool(kZParamProcessorActive, on);
        };
        if (startsLater) switchAll(scene.framework->GetCurrentWorld(), false);
        const std::string stream = WriteSceneStream(scene.framework);
        TestFramework framework;
        framework->CreateWorld();
        ASSERT_EQ(ReadSceneStream(framework, stream, kZReaderModeMerge), kZDone);
        framework->GetClock()->SetLooping(false);
        framework->GetClock()->Run();
        // In the second pass the scene has now been updated once with nothing to simulate, so it
        // must notice the change when the processors are switched on afterwards.
        framework.Tick(0.07f);
        switchAll(framework->GetCurrentWorld(), true);
        // Each tick is seven times as long as the 0.01 that a moving body asks for, so the spring
        // and the body must both take part in the smaller steps in between. The 300 ticks make 21
        // seconds, in which the swing fades.
        for (int i = 0; i < 300; i++) framework.Tick(0.07f);
        // The merge made new objects, so the mass is looked up by its name. The pointer in the
        // first scene belongs to another framework.
        const CZObject* mass = nullptr;
        for (const CZObject* object : framework->GetCurrentWorld()->GetObjects())
            if (strcmp(object->GetName(), "mass") == 0) mass = object;
        ASSERT_TRUE(mass);
        EXPECT_NEAR(mass->GetKS()->GetPosition().y, -1.13f, 0.1f);
    }
}

// The object's pose is tied to its group, and the body must win over that tie. In 50 ticks of
// 0.02, which is one second, it falls by about 10 * 1 * 1 / 2 = 5. The tolerance is needed because
// moving with the velocity before each step falls a little short: steps of 0.02 give 4.9.
TEST(FallingBody, FallsOutOfItsGroup) {
    TestFramework framework;
    CZWorld* world = framework->CreateWorld();
    auto* group = framework.Add<CZCompositeObject>();
    world->AddChild(group);
    auto* object = framework.Add<CZNullObject>();
    group->AddChild(object);
    TieToGroup(framework, object->GetKS(), group->GetKS());
    auto* body = static_cast<CZRigidBodySimulator*>(framework->CreateProcessor(kZClassRigidBodySimulator));
    body->Attach(object);
    body->SetGravity({0, -10, 0});
    framework->AddProcessor(body, true);
    framework->GetClock()->Run();
    for (int i = 0; i < 50; i++) framework.Tick(0.02f);
    EXPECT_NEAR(object->GetKS()->GetPosition().y, -5, 0.2f);
}
