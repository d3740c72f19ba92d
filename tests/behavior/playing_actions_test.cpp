// Actions that change a scene over time: animations, movies, sounds, parameters and poses.
#include <thread>

#include "animation/ks_anim_drivers.h"
#include "animation/value_anim_drivers.h"
#include "behavior/action_util.h"
#include "behavior/event_dispatcher.h"
#include "behavior/input_sensors.h"
#include "behavior/param_actions.h"
#include "behavior/playback_actions.h"
#include "behavior/switch_actions.h"
#include "behavior/time_sensor.h"
#include "behavior_fixture.h"
#include "entity/composite_action.h"
#include "framework/input_handler.h"
#include "framework/update_scheduler.h"
#include "material/material.h"
#include "material/movie.h"
#include "material/sound.h"
#include "material/sound_device.h"
#include "platform/window.h"
#include "scene/composite_object.h"
#include "scene/null_object.h"
#include "scene/pose_mixer.h"
#include "scene/shape.h"
#include "scene/world.h"
#include "support/gif_file.h"
#include "support/near.h"
#include "support/picture_files.h"
#include "support/stream_builder.h"
#include "support/test_framework.h"
#include "support/wave_bytes.h"

namespace {

// Turns down all input. These tests start their actions directly or through triggers, so no event
// has to be handled.
class TimelineHost : public IZInputHost {
public:
    bool OnButton(const CZInputEvent& event) override { return false; }
    bool OnWheel(const CZInputEvent& event) override { return false; }
    bool OnHover(const CZInputEvent& notice, CZEntity* entity) override { return false; }
    void OnPointerMove() override {}
};

class PlayingScene : public testing::Test {
protected:
    // The clock is started here, so ticks advance animations unless a test stops the clock or
    // switches it to automatic.
    explicit PlayingScene(bool hasTimeline = false) : framework(false, hasTimeline, &host) {
        world = framework->CreateWorld();
        framework->StartClock();
        behavior = framework.Add<CZBehavior>();
        object = MakeObject();
    }

    CZNullObject* MakeObject() {
        auto* made = framework.Add<CZNullObject>();
        world->AddChild(made);
        return made;
    }
    // Puts the action into the shared behavior, which makes it part of the scene that is written,
    // loaded and deleted.
    template <class T>
    T* MakeAction() {
        T* action = framework.Add<T>();
        behavior->AddAction(action);
        return action;
    }
    CZTimeSensor* MakeTimeSensor() {
        auto* sensor = framework.Add<CZTimeSensor>();
        behavior->AddSensor(sensor);
        return sensor;
    }
    // Makes a driver that moves an object from x = 0 to 10 in two seconds.
    CZAnimDriver* MakeDriver(CZObject* moved) {
        // The key at 0 keeps the default value of zero. The motion is linear, at 5 units a second,
        // so half a second gives 2.5; most numbers in the tests below come from this rate.
        auto* map = framework.Add<CZKeyedAnimMap_Vct3>();
        map->CreateKeyAt(0, false);
        map->SetKeyValue(map->CreateKeyAt(2, false), {10, 0, 0});
        auto* driver = static_cast<CZKSPosAnimDriver*>(framework->CreateProcessor(kZClassKSPosAnimDriver));
        driver->Init(nullptr, 0, framework->GetPoseMixer(moved->GetKS(), driver->GetPriority(), true),
                     nullptr, map);
        framework->AddProcessor(driver, true);
        return driver;
    }
    CZPlayAnimAction* MakePlay(CZObject* moved) {
        auto* action = MakeAction<CZPlayAnimAction>();
        action->SetDriver(MakeDriver(moved));
        return action;
    }
    // Advances in ticks of 0.05 seconds, so 0.2 seconds are four ticks. Adding a half before the
    // cast keeps a product just below a whole number from losing a tick. The result is the x of
    // the fixture's own object, even if a test animates others.
    float Run(float seconds) {
        for (int i = 0; i < int(seconds * 20 + 0.5f); i++) framework.Tick(0.05f);
        return object->GetKS()->GetPosition().x;
    }
    CZParamValue Number(float value) {
        CZParamValue number;
        number.SetFloat(value);
        return number;
    }

    // Declared before the framework, which gets its address: members are constructed in this order
    // and destroyed in reverse, so the host outlives the framework.
    TimelineHost host;
    TestFramework framework;
    CZWorld* world;
    CZBehavior* behavior;
    CZNullObject* object;
};

// A scene in timeline mode, whose clock can be moved back.
class Timeline : public PlayingScene {
protected:
    Timeline() : PlayingScene(true) { framework->EnterTimelineMode(); }
};

}  // namespace

TEST_F(PlayingScene, AnimationsTurnBackWhereTheyAre) {
    CZPlayAnimAction* play = MakePlay(object);
    EXPECT_FALSE(play->GetDriver()->IsActive());
    play->Pause();
    EXPECT_EQ(Run(0.5f), 0);

    // The argument is time that has already passed: 0.3 + 0.5 seconds at 5 units a second give 4.
    play->Start(0.3f);
    EXPECT_NEAR(Run(0.5f), 4, 0.01f);
    // Resuming an animation that is running changes nothing, so x goes on from 4 to 5.
    play->Resume();
    EXPECT_NEAR(Run(0.2f), 5, 0.01f);
    play->ResumeReverse();
    EXPECT_NEAR(Run(0.4f), 3, 0.01f);
    play->Pause();
    // A second pause must not lose the place kept by the first.
    play->Pause();
    EXPECT_TRUE(play->IsPaused());
    EXPECT_NEAR(Run(1), 3, 0.01f);
    // The pause came during reverse play, but Resume goes forward again, from 3 to 4.
    play->Resume();
    EXPECT_NEAR(Run(0.2f), 4, 0.01f);

    // It ends by itself, exactly at the last key, and can then play all the way back.
    EXPECT_EQ(Run(2), 10);
    EXPECT_FALSE(play->IsRunning());
    EXPECT_FALSE(play->GetDriver()->IsActive());
    play->ResumeReverse();
    EXPECT_NEAR(Run(0.5f), 7.5f, 0.01f);
    EXPECT_EQ(Run(2), 0);
    EXPECT_FALSE(play->IsRunning());

    // An animation that holds its last value also plays back from there.
    play->SetParamLong(kZParamPlayAnimEndModes, 0, kZAnimHold);
    play->Start(0);
    // Five seconds go well past the last key at two seconds. Reverse play has to begin at that
    // key: counting back from five seconds, x would still be 10 after the next half second.
    EXPECT_EQ(Run(5), 10);
    EXPECT_TRUE(play->IsRunning());
    play->ResumeReverse();
    EXPECT_NEAR(Run(0.5f), 7.5f, 0.01f);
}

TEST_F(PlayingScene, AnimationsGoWithTheirActions) {
    CZPlayAnimAction* play = MakePlay(object);
    CZPlayAnimAction* second = MakeAction<CZPlayAnimAction>();
    // Two actions share one driver, so the driver has to outlive the first of them and go with the
    // last.
    second->SetDriver(play->GetDriver());
    // These addresses yield null once their entity is deleted, which makes it possible to check
    // for deletion without a dangling pointer.
    const CZEntityAddr driver(play->GetDriver()), map(play->GetDriver()->GetAnimMap());
    play->Start(0);

    // Either action stops the driver, and the play can continue from there.
    Run(0.5f);
    second->Stop();
    // The animation got to 2.5 before the stop and stays there. Resuming the other action then
    // adds another 2.5.
    EXPECT_NEAR(Run(0.5f), 2.5f, 0.01f);
    play->Resume();
    EXPECT_NEAR(Run(0.5f), 5, 0.01f);
    framework->DeleteAction(play);
    EXPECT_TRUE(driver.GetEntity());
    Run(3);

    // Setting another driver ends the play.
    second->Start(0);
    CZAnimDriver* replaced = second->GetDriver();
    second->SetDriver(MakeDriver(object));
    EXPECT_FALSE(second->IsRunning() || replaced->IsActive());
    // Takes the first driver back, which makes this action its last user again. Deleting the
    // action then deletes the driver and its map.
    second->SetDriver(replaced);
    framework->DeleteAction(second);
    EXPECT_FALSE(driver.GetEntity() || map.GetEntity());

    // Actions are deleted with the object that they animate. An action without a driver does nothing.
    const CZEntityAddr other(MakePlay(object));
    framework->DeleteObject(object, true);
    EXPECT_FALSE(other.GetEntity());
    // The fixture's pointer refers to a deleted object by now, and Run reads through it.
    object = MakeObject();
    auto* empty = MakeAction<CZPlayAnimAction>();
    empty->Start(0);
    empty->ResumeReverse();
    empty->GoToEnd();
    EXPECT_FALSE(empty->IsRunning());
    // The speed belongs to the driver. Without one the parameter has no type, and setting it must
    // do no harm.
    EXPECT_EQ(empty->GetParamType(kZParamPlayAnimSpeed), kZParamTypeNone);
    empty->SetParamFloat(kZParamPlayAnimSpeed, 0, 2);
}

TEST_F(PlayingScene, MembersStayInTheirGroupWhereAnimationsStop) {
    auto* group = framework.Add<CZCompositeObject>();
    world->AddChild(group);
    group->AddChild(object);
    // The tie makes the member follow its group when the group moves.
    TieToGroup(framework, object->GetKS(), group->GetKS());
    CZPlayAnimAction* play = MakePlay(object);
    play->Start(0);
    Run(0.5f);

    // The second trigger comes when the animation has already stopped.
    for (const auto& [stopMode, x] : {std::pair{kZStopGoToEnd, 10}, {kZStopGoToStart, 0}}) {
        CZActionTrigger trigger;
        trigger.Attach(play, nullptr);
        trigger.SetStopMode(stopMode);
        trigger.Deactivate(0);
        EXPECT_EQ(Run(0.2f), x);
    }

    // One click moves the group and stops a paused animation.
    auto* driver = static_cast<CZKSPosAnimDriver*>(play->GetDriver());
    driver->SetReferenceKS(group->GetKS());
    // From here on the animated values are relative to the group, so x in the world is the group's
    // x plus that of the animation.
    driver->SetRelative(true);
    play->Start(0);
    Run(0.5f);
    play->Pause();
    Run(0.5f);
    group->GetKS()->SetPosition({100, 0, 0});
    // Comes before any tick has carried the group's move to the member. The result must be 100
    // from the group plus the 2.5 at which the animation was paused.
    play->Stop();
    EXPECT_NEAR(Run(0.2f), 102.5f, 0.01f);

    // One click moves the group to the object, and the object to its start in the group.
    play->Start(0);
    Run(0.5f);
    // The group moves from 100 to the object's 102.5. The object then goes to 0 within the group,
    // so it ends at 102.5; if it kept its offset, it would be at 105.
    group->GetKS()->SetPosition(object->GetKS()->GetPosition());
    play->GoToStart();
    play->Stop();
    EXPECT_NEAR(Run(0.2f), 102.5f, 0.01f);
}

// Each animation ends at its own place in the world.
TEST_F(PlayingScene, AClickSendsAMemberAndItsGroupToTheirEnds) {
    auto* group = framework.Add<CZCompositeObject>();
    world->AddChild(group);
    group->AddChild(object);
    TieToGroup(framework, object->GetKS(), group->GetKS());
    // Neither driver has a reference state, so both sets of keys are places in the world. Member
    // and group each end at 10, and the two moves must not add up to 20.
    CZPlayAnimAction *ofMember = MakePlay(object), *ofGroup = MakePlay(group);
    ofMember->Start(0);
    ofGroup->Start(0);
    Run(0.5f);
    for (CZPlayAnimAction* play : {ofMember, ofGroup}) {
        play->GoToEnd();
        play->Stop();
    }
    EXPECT_EQ(Run(0.2f), 10);
}

// An animation that was playing when its scene was written is stopped in the loaded scene.
TEST_F(PlayingScene, AnimationsRestInALoadedScene) {
    // The scene is written after one second, in the middle of the two-second animation.
    MakePlay(object)->Start(0);
    Run(1);
    const std::string stream = WriteSceneStream(framework);
    TestFramework loaded;
    ASSERT_EQ(ReadSceneStream(loaded, stream), kZDone);
    loaded->StartClock();
    const CZWorld* copy = loaded->GetCurrentWorld();
    // The action is used by its index below, so the test ends here if it wasn't loaded.
    ASSERT_EQ(copy->GetActions().GetCount(), 1);
    const CZFullKS* state = copy->GetChildAt(0)->GetKS();
    const float before = state->GetPosition().x;
    loaded.Tick(0.5f);
    EXPECT_EQ(state->GetPosition().x, before);
    // The loaded action still has its driver and keys: from the first key, half a second gives
    // 2.5.
    copy->GetActions()[0]->Start(0);
    loaded.Tick(0.5f);
    EXPECT_NEAR(state->GetPosition().x, 2.5f, 0.01f);
}

TEST_F(PlayingScene, ATimeSensorStartsAnimationsOneAfterAnother) {
    auto* composite = MakeAction<CZCompositeAction>();
    std::vector<CZObject*> objects;
    // With the sensor's trigger at 0.5, these delays start the animations at 0.5, 0.8 and 1.3
    // seconds.
    for (const float delay : {0.0f, 0.3f, 0.8f}) {
        objects.push_back(MakeObject());
        CZPlayAnimAction* play = MakePlay(objects.back());
        play->GetDriver()->SetEndModes(kZAnimHold);
        EXPECT_EQ(composite->AddSubAction(play, delay), kZDone);
    }
    auto* sensor = MakeTimeSensor();
    ASSERT_TRUE(sensor->AddTriggerAtTime(composite, 0.5f));

    // The uneven steps put each start inside a tick. Counting from 0, the first start at 0.5 falls
    // into the tick from 0.15 to 0.56. At 0.65 the object has to be at 0.15 * 5 = 0.75, measured
    // from the exact start and not from the end of that tick.
    for (const float step : {0.13f, 0.02f, 0.41f, 0.09f, 0.3f, 0.01f, 0.57f, 0.2f, 0.04f}) {
        framework.Tick(step);
        const float now = framework->GetClock()->GetTime();
        for (size_t i = 0; i < objects.size(); i++) {
            const float start = 0.5f + (i == 0 ? 0 : i == 1 ? 0.3f : 0.8f);
            // An animation that starts in this tick moves from the next one on.
            if (now - step > start) {
                EXPECT_NEAR(objects[i]->GetKS()->GetPosition().x, std::min((now - start) * 5, 10.0f), 0.02f)
                    << i << " at " << now;
            } else if (now < start) {
                EXPECT_EQ(objects[i]->GetKS()->GetPosition().x, 0) << i << " at " << now;
            }
        }
    }
}

// The clock is set back, so the time of a trigger passes twice. An action started the first time isn't
// started again, but one that was disabled then is. On a slow machine, the trigger that enables or disables
// the action is due in the same tick.
TEST_F(PlayingScene, AMomentThatStartedNothingComesAgain) {
    // Each character of the expected text stands for one pass: s if the action was started in it,
    // a dash if not. In the third case the trigger at 1 enables the action and the one at 2 starts
    // it, both in the first pass, which gives "s-".
    const struct {
        bool enabledBefore;
        int switching;  // the mode of a trigger one second earlier, which only fires the first time
        const char* starts;
    } cases[] = {{true, 0, "s-"},
                 {false, 0, "-s"},
                 {false, kZTriggerEnableDisable, "s-"},
                 {true, kZTriggerDisableEnable, "-s"}};
    for (const auto& test : cases) {
        auto* action = MakeAction<RecordingAction>();
        if (!test.enabledBefore) action->ClearEnabledFlag();
        CZTimeSensor* sensor = MakeTimeSensor();
        sensor->AddTriggerAtTime(action, 2)->SetCondition(kZConditionRisingEdge);
        if (test.switching) {
            CZActionTrigger* switching = sensor->AddTriggerAtTime(action, 1);
            switching->SetMode(test.switching);
            // Without the limit this trigger would fire again in the second pass and undo the
            // SetEnabledFlag call made between the passes.
            switching->SetRepeatLimit(1);
        }

        std::string starts;
        for (int pass = 0; pass < 2; pass++) {
            framework->GetClock()->SetTime(0.5f);
            // Shows the sensor a time before both triggers. The next tick goes from 0.51 to 2.51
            // and passes both at once.
            framework.Tick(0.01f);
            framework.Tick(2);
            starts += action->log.empty() ? "-" : action->TakeLog();
            // Makes the second pass start from an enabled action, so a missing start there can't
            // come from the flag.
            action->SetEnabledFlag();
        }
        EXPECT_EQ(starts, test.starts) << test.enabledBefore << ", " << test.switching;
        // The sensor's triggers would otherwise go on firing in the following cases.
        framework->DeleteSensor(sensor);
    }
}

TEST_F(Timeline, JumpsBackToTheValuesOfThen) {
    const int level = object->AddCustomParam("level", kZParamTypeFloat);
    object->SetParamFloat(level, 0, 5);
    auto* toggle = MakeAction<CZToggleParamAction>();
    // The first value is the one that a start applies, 7. The second is the level's value before
    // it, 5.
    toggle->SetValues(Number(7), Number(5));
    toggle->SetTargetAndStop(object, level, 0);
    auto* add = MakeAction<CZSetParamValAction>();
    add->SetUp(object, level, 0, nullptr);
    add->SetParamValue(kZParamSetValValue, Number(1));
    add->SetParamBool(kZParamSetValRelative, true);
    auto* play = MakePlay(object);

    auto* sensor = MakeTimeSensor();
    ASSERT_TRUE(sensor->AddTriggerAtTime(toggle, 1) && sensor->AddTriggerAtTime(add, 2) &&
                sensor->AddTriggerAtTime(play, 2));
    CZClock* clock = framework->GetClock();
    // Sets the clock and lets one short tick bring the scene to that time, then returns the level.
    const auto jump = [&](float time) {
        clock->SetTime(time);
        framework.Tick(0.01f);
        return object->GetParamFloat(level, 0);
    };
    EXPECT_EQ(jump(0.5f), 5);
    EXPECT_EQ(jump(1.5f), 7);
    // Both later triggers are past: 7 plus the relative 1 gives 8, and the animation has run for
    // about half a second, to 2.5.
    EXPECT_EQ(jump(2.5f), 8);
    EXPECT_GT(object->GetKS()->GetPosition().x, 2);
    // Going back over 2 undoes the addition and the animation, but not the toggle at 1.
    EXPECT_EQ(jump(1.5f), 7);
    EXPECT_EQ(object->GetKS()->GetPosition().x, 0);
    // Going forward again applies the addition once more to 7. A result of 9 would mean that the
    // jump back hadn't undone it.
    EXPECT_EQ(jump(3), 8);
    EXPECT_EQ(jump(0), 5);
}

TEST_F(PlayingScene, SetsParametersAtOnceOrOverATime) {
    const int level = object->AddCustomParam("level", kZParamTypeFloat);
    object->SetParamFloat(level, 0, 5);
    auto* map = framework.Add<CZKeyedAnimMap_Float>();
    // The two keys keep their default values. The expected levels below come from the value given
    // to the action, not from this map.
    map->CreateKeyAt(0, false);
    map->CreateKeyAt(1, false);
    auto* driver = static_cast<CZFloatAnimDriver*>(framework->CreateProcessor(kZClassFloatAnimDriver));
    driver->Init(nullptr, 0, map, object, level);
    framework->AddProcessor(driver, true);

    auto* action = MakeAction<CZSetParamValAction>();
    action->SetUp(object, level, 0, nullptr);
    action->SetParamValue(kZParamSetValValue, Number(1));
    action->SetParamBool(kZParamSetValRelative, true);
    action->SetParamFloat(kZParamSetValDuration, 0, 2);
    // Without a driver the change happens at once, so the duration of 2 that was just set has no
    // effect.
    EXPECT_EQ(action->GetDuration(), 0);
    action->Start(0);
    EXPECT_EQ(object->GetParamFloat(level, 0), 6);
    action->Stop();
    // An immediate change is taken back by Stop.
    EXPECT_EQ(object->GetParamFloat(level, 0), 5);

    action->SetUp(object, level, 0, driver);
    // Durations are kept in tenths of a second: 2.34 becomes 2.3 and 2.35 becomes 2.4. The last
    // pair leaves one second for the run below.
    for (const auto& [wanted, stored] : {std::pair{2.34f, 2.3f}, {2.35f, 2.4f}, {1, 1}}) {
        action->SetParamFloat(kZParamSetValDuration, 0, wanted);
        EXPECT_EQ(action->GetDuration(), stored);
    }
    action->SetParamLong(kZParamSetValInterp, 0, kZInterpLinear);
    // Bezier is refused here, and the linear setting stays.
    action->SetParamLong(kZParamSetValInterp, 0, kZInterpBezier);
    EXPECT_EQ(action->GetParamLong(kZParamSetValInterp, 0), kZInterpLinear);
    action->Start(0);
    Run(0.5f);
    // Half of the one-second duration adds half of the relative value 1 to the 5 it began with.
    EXPECT_NEAR(object->GetParamFloat(level, 0), 5.5f, 0.01f);
    Run(1);
    EXPECT_EQ(object->GetParamFloat(level, 0), 6);
    action->Stop();
    // Unlike the immediate change, a gradual one stays after Stop.
    EXPECT_EQ(object->GetParamFloat(level, 0), 6);

    // The action is deleted with its parameter; other actions on the object stay.
    const CZEntityAddr gone(action), other(MakePlay(object));
    framework->RemoveCustomParam(object, level);
    EXPECT_FALSE(gone.GetEntity());
    EXPECT_TRUE(other.GetEntity());
}

TEST_F(PlayingScene, SwitchesPoses) {
    const auto isAt = [this](const CZVector3& position) {
        return Near(object->GetKS()->GetPosition(), position);
    };
    CZFullKS* state = object->GetKS();
    state->SetPosition({1, 0, 0});
    auto* action = MakeAction<CZPoseSwitchAction>();
    // The action takes over the position of this moment, (1, 0, 0). With the relative flag it
    // serves as an offset, so a start from (2, 3, 4) leads to (3, 3, 4).
    action->SetUp(state, kZParamKSPosition, nullptr);
    action->SetParamBool(kZParamPoseSwitchRelative, true);
    state->SetPosition({2, 3, 4});
    action->Start(0);
    EXPECT_TRUE(isAt({3, 3, 4}));
    action->Stop();
    EXPECT_TRUE(isAt({2, 3, 4}));

    // A local move runs along the object's own x axis, and is scaled with the object.
    state->SetOrientation(CZOrientation::FromAngles({0, 0, kZPi / 2}));
    state->SetScale({2, 2, 2});
    action->SetParamBool(kZParamPoseSwitchLocal, true);
    EXPECT_FALSE(action->IsParamSettable(kZParamPoseSwitchRelative));
    action->Start(0);
    // The offset (1, 0, 0) is doubled by the scale and turned by 90 degrees to (0, 2, 0), which
    // moves (2, 3, 4) to (2, 5, 4).
    EXPECT_TRUE(isAt({2, 5, 4}));

    // A gradual move keeps its result after the stop.
    action->SetUp(state, kZParamKSPosition, MakeDriver(object));
    // Local is turned off first, because the relative flag can't be set while it is on.
    action->SetParamBool(kZParamPoseSwitchLocal, false);
    action->SetParamBool(kZParamPoseSwitchRelative, false);
    action->SetParamVct3(kZParamPoseSwitchPosition, 0, {4, 5, 4});
    action->SetParamFloat(kZParamPoseSwitchDuration, 0, 1);
    action->Start(0);
    Run(0.5f);
    // Half of the way from (2, 5, 4) to (4, 5, 4).
    EXPECT_TRUE(isAt({3, 5, 4}));
    Run(1);
    EXPECT_TRUE(isAt({4, 5, 4}));
    action->Stop();
    EXPECT_TRUE(isAt({4, 5, 4}));
}

// A step takes a passenger across the lift, even while it goes up. A place in the world stays where it is.
TEST_F(PlayingScene, MovesAMemberGraduallyWhileItsGroupMoves) {
    auto* lift = framework.Add<CZCompositeObject>();
    world->AddChild(lift);
    lift->AddChild(object);
    TieToGroup(framework, object->GetKS(), lift->GetKS());
    auto* walk = MakeAction<CZPoseSwitchAction>();
    walk->SetUp(object->GetKS(), kZParamKSPosition, MakeDriver(object));
    walk->SetParamVct3(kZParamPoseSwitchPosition, 0, {2, 0, 0});
    walk->SetParamFloat(kZParamPoseSwitchDuration, 0, 1);
    // The first round walks to a fixed place and ends at (2, 0, 0), although the lift rises to 3
    // on the way. The second is a step of 2 from there while the lift rises from 3 to 8, so the
    // passenger ends at x = 4 and z = 5.
    for (const bool isStep : {false, true}) {
        walk->SetParamBool(kZParamPoseSwitchRelative, isStep);
        walk->Start(0);
        Run(0.5f);
        lift->GetKS()->SetPosition({0, 0, isStep ? 8.0f : 3.0f});
        Run(1);
        EXPECT_TRUE(Near(object->GetKS()->GetPosition(), isStep ? CZVector3(4, 0, 5) : CZVector3(2, 0, 0)));
    }
}

// A click turns a table, and pushes and lifts the plate on it. The cup follows the table, even though the
// clock isn't running.
TEST_F(PlayingScene, MovesAGroupAndWhatIsInItAtOnce) {
    // An automatic clock rests while nothing needs it, so the group's move has to get to its
    // members without a running clock.
    framework->GetUpdateScheduler()->EnableAutoClock();
    auto* table = framework.Add<CZCompositeObject>();
    world->AddChild(table);
    CZFullKS *plate = object->GetKS(), *cup = MakeObject()->GetKS();
    plate->SetPosition({2, 0, 0});
    cup->SetPosition({0, -2, 0});
    for (CZFullKS* state : {plate, cup}) {
        table->AddChild(state->GetFirstObject());
        TieToGroup(framework, state, table->GetKS());
    }
    // Lets the ties take in the starting poses before anything moves.
    Run(0.1f);

    auto *turn = MakeAction<CZPoseSwitchAction>(), *push = MakeAction<CZPoseSwitchAction>();
    const CZOrientation quarter = CZOrientation::FromAngles({0, 0, kZPi / 2});
    turn->SetUp(table->GetKS(), kZParamKSOrientation, nullptr);
    turn->SetParamOri(kZParamPoseSwitchOrientation, 0, quarter);
    push->SetUp(plate, kZParamKSPosition, nullptr);
    push->SetParamVct3(kZParamPoseSwitchPosition, 0, {0, 1, 0});
    push->SetParamBool(kZParamPoseSwitchRelative, true);
    auto* lift = MakeAction<CZSetParamValAction>();
    lift->SetUp(plate, kZParamKSPositionZ, 0, nullptr);
    CZParamValue height;
    height.SetFloat(5);
    lift->SetParamValue(kZParamSetValValue, height);
    // The three triggers fire with no tick between them, so push and lift must build on the turned
    // pose. The turn takes the plate from (2, 0, 0) to (0, 2, 0), the push adds 1 along the
    // world's y, and the lift sets z to 5: (0, 3, 5).
    for (CZAction* action : std::initializer_list<CZAction*>{turn, push, lift}) {
        CZActionTrigger trigger;
        trigger.Attach(action, nullptr);
        trigger.Activate(0);
    }
    Run(0.1f);
    EXPECT_TRUE(Near(plate->GetPosition(), {0, 3, 5}));
    EXPECT_TRUE(plate->GetOrientation().IsNear(quarter, 1e-3f));
    // The cup has no action of its own. The quarter turn alone takes it from (0, -2, 0) to (2, 0,
    // 0).
    EXPECT_TRUE(Near(cup->GetPosition(), {2, 0, 0}));
}

// A click moves a cabinet and lifts its drawer, while an animation slides the drawer out.
TEST_F(PlayingScene, MovesAGroupAndWhatIsAnimatedInItAtOnce) {
    auto* cabinet = framework.Add<CZCompositeObject>();
    world->AddChild(cabinet);
    cabinet->AddChild(object);
    CZFullKS* drawer = object->GetKS();
    TieToGroup(framework, drawer, cabinet->GetKS());
    auto* map = framework.Add<CZKeyedAnimMap_Float>();
    map->SetKeyValue(map->CreateKeyAt(0, false), 2);
    map->CreateKeyAt(1, false);
    auto* slide = static_cast<CZFloatAnimDriver*>(framework->CreateProcessor(kZClassFloatAnimDriver));
    // The driver is bound to y alone, so x and z are free for the changes below.
    slide->Init(nullptr, 0, map, drawer, kZParamKSPositionY);
    framework->AddProcessor(slide, true);
    Run(0.1f);

    // The cabinet's x is set and the drawer's z is offset between two ticks. The drawer has to get
    // the 5 from its group and keep its own 1, although the driver works on the same state.
    ZApplyParam(cabinet->GetKS(), kZParamKSPositionX, 0, Number(5));
    ZApplyParamOffset(drawer, kZParamKSPositionZ, 0, Number(1));
    Run(0.1f);
    EXPECT_FLOAT_EQ(drawer->GetPosition().x, 5);
    EXPECT_FLOAT_EQ(drawer->GetPosition().z, 1);
}

TEST_F(PlayingScene, BringsBackWhatWasReplaced) {
    auto* shape = framework.Add<CZShape>();
    auto* material = framework.Add<CZMaterial>();
    auto* other = framework.Add<CZMaterial>();
    auto* action = MakeAction<CZMaterialSwitchAction>();
    action->SetUp(shape, other);
    action->Start(0);
    EXPECT_EQ(shape->GetMaterial(), other);
    action->Stop();
    // The shape had no material before the start, so Stop takes the new one away again.
    EXPECT_FALSE(shape->GetMaterial());
    shape->SetMaterial(material);
    action->Start(0);
    action->Stop();
    EXPECT_EQ(shape->GetMaterial(), material);

    // A material that was deleted meanwhile isn't restored.
    action->Start(0);
    framework->DeleteProperty(material);
    action->Stop();
    // The material to go back to is gone, so the shape keeps the one that the action gave it.
    EXPECT_EQ(shape->GetMaterial(), other);

    // A material used by several actions stays when a shape with that material is deleted.
    auto* worn = framework.Add<CZShape>();
    auto* highlight = framework.Add<CZMaterial>();
    auto* ofWorn = MakeAction<CZMaterialSwitchAction>();
    ofWorn->SetUp(worn, highlight);
    ofWorn->Start(0);
    // Now two actions hold the highlight. Deleting the worn shape removes its own action, but the
    // material has to stay for this one.
    action->SetUp(shape, highlight);
    const CZEntityAddr gone(ofWorn), stays(action);
    framework->DeleteObject(worn, true);
    EXPECT_FALSE(gone.GetEntity());
    ASSERT_TRUE(stays.GetEntity());
    action->Start(0);
    EXPECT_EQ(shape->GetMaterial(), highlight);
    action->Stop();

    // It is deleted with the last of these actions.
    const CZEntityAddr ready(highlight);
    framework->DeleteAction(action);
    EXPECT_FALSE(ready.GetEntity());

    auto* shift = MakeAction<CZColorShiftAction>();
    shift->SetMaterial(other);
    const CZColor before = other->GetActiveColor();
    shift->Start(0);
    // The expected 0.2 is the action's default, as no colour was given to it.
    EXPECT_EQ(other->GetActiveColor().g, 0.2f);
    shift->Stop();
    EXPECT_EQ(other->GetActiveColor().g, before.g);
}

TEST_F(PlayingScene, MoviesFollowTheClockWithoutTheirPauses) {
    TestFolder folder;
    const std::string path =
        folder.Write("a.gif", MakeGif(2, 1, {{1, 1, {0}, 100}, {1, 1, {1}, 100}, {1, 1, {2}, 100}}));
    auto* movie = framework.Add<CZMovie>();
    movie->SetImageFile(path.c_str());
    auto* action = MakeAction<CZPlayMovieAction>();
    // Has no movie yet, so the start must leave the action stopped.
    action->Start(0);
    EXPECT_FALSE(action->IsRunning());
    action->SetUp(movie);
    action->SetParamBool(kZParamPlayMovieLoop, false);
    action->Start(0);
    Run(1.5f);
    ASSERT_TRUE(movie->GetBuffer());
    EXPECT_EQ(action->GetDuration(), 3);
    // At 1.5 seconds the second frame is showing, and its time is 1.
    EXPECT_EQ(movie->GetBuffer()->GetTime(), 1);
    action->Pause();
    Run(5);
    EXPECT_EQ(movie->GetBuffer()->GetTime(), 1);
    action->Resume();
    // Play time goes on from 1.5 to 1.7, still in the second frame. The next half second takes it
    // to 2.2, in the third. If the five seconds of the pause counted, the movie would be past its
    // end.
    Run(0.2f);
    EXPECT_EQ(movie->GetBuffer()->GetTime(), 1);
    EXPECT_TRUE(movie->GetBuffer()->IsPlaying());
    Run(0.5f);
    EXPECT_EQ(movie->GetBuffer()->GetTime(), 2);

    // A new start ignores the earlier pause.
    action->Start(0);
    Run(1.5f);
    EXPECT_EQ(movie->GetBuffer()->GetTime(), 1);
    action->Stop();
    EXPECT_FALSE(action->IsRunning());
    // A stopped movie isn't paused, so Resume has nothing to continue and the time stays at 0.
    action->Resume();
    Run(0.5f);
    EXPECT_EQ(movie->GetBuffer()->GetTime(), 0);

    const CZEntityAddr gone(action);
    // Deleting the movie takes its action along, and the renderer that served it must not stay
    // behind in the framework.
    framework->DeleteDataMap(movie);
    EXPECT_FALSE(gone.GetEntity());
    EXPECT_FALSE(framework->FindProcessorByType(kZClassMovieRenderer));
}

TEST_F(PlayingScene, SoundsAreHeardWhileTheClockRuns) {
    setenv("ALSA_CONFIG_PATH", "/dev/null", true);  // keeps the test silent
    // The sound device needs a window to initialise, and this one is never shown.
    const HWND window = CreateWindowExA(0, "STATIC", "", 0, 0, 0, 8, 8, nullptr, nullptr, nullptr, nullptr);
    CZSoundDevice device;
    ASSERT_EQ(device.Init(window), kZDone);
    framework->SetSoundDevice(&device);
    auto* sound = framework.Add<CZSound>();
    sound->SetFile("a.wav", kZSoundWav);
    // The length of the data is what yields the ten seconds expected from GetDuration below.
    const std::string wave = MakeWave(176400 * 10);
    sound->SetFromMemory(int(wave.size()), reinterpret_cast<const uint8_t*>(wave.data()));
    ASSERT_TRUE(sound->GetBuffer());

    auto* action = MakeAction<CZPlaySoundAction>();
    action->SetUp(sound);
    action->SetParamFloat(kZParamPlaySoundVolume, 0, 1.5f);
    action->SetParamFloat(kZParamPlaySoundPan, 0, -3);
    // Values out of range are limited instead of refused: 1.5 becomes 1 and -3 becomes -1.
    EXPECT_EQ(action->GetParamFloat(kZParamPlaySoundVolume, 0), 1);
    EXPECT_EQ(action->GetParamFloat(kZParamPlaySoundPan, 0), -1);
    EXPECT_EQ(action->GetDuration(), 10);
    action->SetParamBool(kZParamPlaySoundLoop, true);
    // A loop has no end of its own, so it counts as lasting until the end of the clock.
    EXPECT_EQ(action->GetDuration(), framework->GetClock()->GetEnd());
    action->SetParamBool(kZParamPlaySoundLoop, false);

    framework->StopClock();
    // With the clock stopped the start is remembered but not heard. The sound begins when the
    // clock does.
    action->Start(0);
    EXPECT_FALSE(action->IsRunning());
    framework->StartClock();
    EXPECT_TRUE(action->IsRunning());
    framework->StopClock();
    EXPECT_FALSE(action->IsRunning());
    framework->StartClock();
    EXPECT_TRUE(action->IsRunning());

    // A sound that has ended doesn't start again with the clock.
    sound->GetBuffer()->Stop();
    framework->StopClock();
    framework->StartClock();
    EXPECT_FALSE(action->IsRunning());

    // Sounds don't keep an automatic clock running, and play even while it is resting.
    framework->GetUpdateScheduler()->EnableAutoClock();
    framework.Tick(0.05f);
    EXPECT_FALSE(framework->GetClock()->IsRunning());
    action->Start(0);
    EXPECT_TRUE(action->IsRunning());
    action->Stop();
    EXPECT_FALSE(action->IsRunning());
    framework->GetUpdateScheduler()->DisableAutoClock();
    // Leaving automatic mode sets the clock running again, which must not revive the action
    // stopped before.
    EXPECT_TRUE(framework->GetClock()->IsRunning());
    EXPECT_FALSE(action->IsRunning());

    // A looping sound plays however late it starts.
    action->SetParamBool(kZParamPlaySoundLoop, true);
    // 25 seconds is past the end of the ten-second sound, which would leave nothing to play
    // without the loop.
    action->Start(25);
    EXPECT_TRUE(action->IsRunning());

    // The sound plays until the action that started it is deleted, as nothing else could stop it then.
    auto* other = MakeAction<CZPlaySoundAction>();
    other->SetUp(sound);
    // Both actions share one sound, and one of them is stopped in each round. When the clock
    // restarts, the stopped one must not silence what the other plays. The list ends with action,
    // so that is the player when the other is deleted afterwards.
    for (CZPlaySoundAction* player : {other, action}) {
        other->Stop();
        action->Stop();
        player->Start(0);
        framework->StopClock();
        EXPECT_FALSE(sound->IsPlaying());
        framework->StartClock();
        EXPECT_TRUE(sound->IsPlaying()) << "the other action doesn't silence it";
    }
    framework->DeleteAction(other);
    EXPECT_TRUE(sound->IsPlaying());

    // A loop also ends when the page deletes the last thing that could stop it, unless another one plays it.
    auto* group = MakeAction<CZCompositeAction>();
    group->AddSubAction(action, 0);
    other = MakeAction<CZPlaySoundAction>();
    other->SetUp(sound);
    // A sound played once runs on to its end, a loop that another action also plays goes on, and a
    // loop that nothing can stop any more falls silent.
    for (const auto& [isLoop, isShared] :
         {std::pair(false, false), std::pair(true, true), std::pair(true, false)}) {
        action->SetParamBool(kZParamPlaySoundLoop, isLoop);
        action->Start(0);
        if (isShared) other->Start(0);
        // Either object's click could stop the group. After the first is deleted the second still
        // can, so the loop has to survive the first deletion.
        CZObject* const switches[] = {MakeObject(), MakeObject()};
        for (CZObject* thing : switches) {
            auto* sensor = framework.Add<CZMouseSensor>();
            sensor->SetTarget(kZMouseScopeTarget, thing);
            behavior->AddSensor(sensor);
            ASSERT_TRUE(sensor->AddTrigger(group, kZOnLeftClick));
        }
        for (CZObject* thing : switches) {
            EXPECT_TRUE(sound->IsPlaying());
            framework->DeleteEntityLater(thing);
            // Carries out the queued deletion directly, without a tick.
            framework->DeleteQueuedThings();
        }
        EXPECT_EQ(sound->IsPlaying(), isShared || !isLoop);
        // One that plays it once doesn't keep the loop going.
        if (isShared) sound->PlayFrom(9.99f, false);
        // About a hundredth of a second is left to play. The wait ends as soon as the sound does,
        // and after at most 1000 short sleeps if it doesn't.
        for (int i = 0; isShared && i < 1000 && sound->IsPlaying(); i++)
            std::this_thread::sleep_for(std::chrono::milliseconds(1));
        EXPECT_EQ(sound->IsPlaying(), !isLoop);
        // Ends the other action's part, so that the next round isn't kept playing by it.
        other->Stop();
    }

    action->Start(0);
    framework->DeleteAction(action);
    EXPECT_FALSE(sound->IsPlaying());
    // The sound goes first, then the framework lets go of the device, and the window is destroyed
    // last, because the device was initialised with it.
    framework->DeleteDataMap(sound);
    framework->SetSoundDevice(nullptr);
    device.Shutdown();
    DestroyWindow(window);
}
