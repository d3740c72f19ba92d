/*
 * Checks how a trigger turns sensor events into calls on an action. Conditions filter the state of
 * an event, modes and start or stop modes pick the call, and the delay, interval and repeat limit
 * decide whether and when it is made. Some tests fire through the sensor, others call Activate and
 * Deactivate on the trigger directly. What happened is read from the log of the recording action,
 * mostly through TakeLog, which also empties it so that the next check sees only new calls.
 */
#include "entity/action_trigger.h"

#include "behavior/input_sensors.h"
#include "behavior_fixture.h"
#include "entity/sensor_event_port.h"

// A sensor with one event, and a trigger from it to a recording action.
class TriggerTest : public BehaviorTest {
protected:
    // The scene starts as not interactive, and only the test of the limits switches this on. The
    // sensor, action and trigger are wired anew for each test, with the trigger on event 0.
    TriggerTest() {
        framework.interactive = false;
        action = MakeAction();
        sensor = MakeSensor<CZBrowserSensor>();
        sensor->AddEvent("OnSomething");
        trigger = sensor->AddTrigger(action, 0);
    }

    RecordingAction* action;
    CZBrowserSensor* sensor;
    CZActionTrigger* trigger;
};

TEST_F(TriggerTest, ConditionsDecideWhatAnEventDoes) {
    // The effect of each firing of true, true, false, true: s for a start, x for a stop, - for none.
    const struct {
        int condition;
        const char* done;
    } cases[] = {{kZConditionAny, "ssxs"},
                 {kZConditionTrue, "ss-s"},
                 {kZConditionRisingEdge, "s-xs"},
                 {kZConditionFalse, "--s-"}};
    // With kZConditionRisingEdge, the second true gives "-" because the state hasn't changed,
    // while the false still stops the action.
    for (const auto& test : cases) {
        // Returns the event to false and drops the calls this causes. The case before ended with
        // true, and the rising edge case needs its first true to be a change.
        sensor->FireEvent(0, false, 0);
        action->TakeLog();
        trigger->SetCondition(test.condition);
        std::string done;
        for (const bool state : {true, true, false, true}) {
            const bool fired = sensor->FireEvent(0, state, 0);
            const std::string log = action->TakeLog();
            EXPECT_EQ(fired, !log.empty());
            done += log.empty() ? "-" : log;
        }
        EXPECT_EQ(done, test.done) << test.condition;
    }
}

TEST_F(TriggerTest, ModesDecideWhatHappensToTheAction) {
    // The effect of two activations and two deactivations. E and D stand for enabling and disabling.
    const struct {
        int mode;
        const char* done;
    } cases[] = {{kZTriggerStartStop, "s s x x"},     {kZTriggerStopStart, "x x s s"},
                 {kZTriggerToggleRun, "s x s x"},     {kZTriggerToggleRunFromOn, "x s x s"},
                 {kZTriggerEnableDisable, "E E D -"}, {kZTriggerDisableEnable, "D - - -"},
                 {kZTriggerToggleEnable, "E D - -"},  {kZTriggerToggleEnableFromOn, "D E D -"}};
    // The stop-start case leaves the action running, yet the toggle case after it begins with a
    // start. So the first step of a toggle follows from the mode and not from IsRunning. Once the
    // action is disabled, only an activation that enables it gets through, and a deactivation
    // gives "-".
    for (const auto& test : cases) {
        trigger->SetMode(test.mode);
        // Some modes leave the action disabled, which would block the firings of the next case.
        action->SetEnabledFlag();
        std::string done;
        for (const bool activate : {true, true, false, false}) {
            const bool fired = activate ? trigger->Activate(0) : trigger->Deactivate(0);
            std::string log = action->TakeLog();
            // Enabling and disabling make no logged call, so a firing with an empty log is told
            // from the flag that it leaves behind.
            if (log.empty()) log = !fired ? "-" : action->IsEnabled() ? "E" : "D";
            done += (done.empty() ? "" : " ") + log;
        }
        EXPECT_EQ(done, test.done) << test.mode;
    }
}

TEST_F(TriggerTest, StartAndStopModesChooseTheCalls) {
    const struct {
        int stopMode;
        const char* calls;
    } cases[] = {{kZStopNone, ""},           {kZStopPause, "p"},       {kZStopStop, "x"},
                 {kZStopPauseReverse, "pv"}, {kZStopNotStoppable, ""}, {kZStopGoToEnd, "ex"},
                 {kZStopGoToStart, "bx"}};
    for (const auto& test : cases) {
        trigger->SetStopMode(test.stopMode);
        // The deactivation counts as fired even where the stop mode makes no call, as with
        // kZStopNone.
        EXPECT_TRUE(trigger->Deactivate(0));
        EXPECT_EQ(action->TakeLog(), test.calls) << test.stopMode;
    }
    trigger->SetStartMode(kZStartResume);
    trigger->Activate(0);
    EXPECT_EQ(action->TakeLog(), "r");
}

TEST_F(TriggerTest, LateFiringsUseUpTheDelay) {
    trigger->SetDelay(2);
    // The event is already 0.5 late, so 1.5 of the delay of 2 remains. The start is handed to the
    // framework and the log stays empty.
    EXPECT_TRUE(sensor->FireEvent(0, true, 0.5f));
    EXPECT_EQ(framework.calls.back(), "AddDelayedTrigger(1, 1.500000)");
    EXPECT_EQ(action->log, "");

    // Here the lateness exceeds the delay, so the action starts at once and is told only the
    // remainder, 2.5 - 2 = 0.5.
    sensor->FireEvent(0, true, 2.5f);
    EXPECT_EQ(action->log, "s");
    EXPECT_FLOAT_EQ(action->lastLate, 0.5f);
}

TEST_F(TriggerTest, LimitsHoldInAnInteractiveScene) {
    framework.interactive = true;
    trigger->SetMinInterval(1);
    clock->SetTime(5);
    EXPECT_TRUE(trigger->Activate(0));
    clock->SetTime(5.4f);
    EXPECT_FALSE(trigger->Activate(0));
    clock->SetTime(1);  // the interval doesn't apply after the clock has gone back
    EXPECT_TRUE(trigger->Activate(0));

    // The clock still stands at 1, so the interval has to be off for the next activation to pass.
    trigger->SetMinInterval(0);
    // The two activations accepted above count too, but the refused one at 5.4 doesn't. One more
    // reaches the limit of 3.
    trigger->SetRepeatLimit(3);
    EXPECT_TRUE(trigger->Activate(0));
    EXPECT_FALSE(trigger->Activate(0));
    EXPECT_TRUE(trigger->Deactivate(0));  // deactivations have their own count
}

TEST_F(TriggerTest, OnTheTimelineOnlyTimedActionsRun) {
    framework.timelineMode = true;
    EXPECT_TRUE(sensor->FireEvent(0, true, 0));
    trigger->SetMode(kZTriggerEnableDisable);
    EXPECT_FALSE(sensor->FireEvent(0, true, 0));
    // Back to a mode that fired before, so that only the cleared timed flag can cause the last
    // refusal.
    trigger->SetMode(kZTriggerStartStop);
    action->timed = false;
    EXPECT_FALSE(sensor->FireEvent(0, true, 0));
}

// Keeps the default of refusing all conditions and stop modes.
class PlainAction : public CZAction {
public:
    int GetTypeId() const override { return kZClassHyperlinkAction; }
    void Start(float) override {}
};

TEST_F(TriggerTest, SettingsAreRoundedAndMustSuitTheAction) {
    // Delays are kept in tenths, so 0.25 becomes 0.3, and a negative delay becomes 0.
    trigger->SetParamFloat(kZParamTriggerDelay, 0, 0.25f);
    EXPECT_FLOAT_EQ(trigger->GetDelay(), 0.3f);
    trigger->SetDelay(-1);
    EXPECT_EQ(trigger->GetDelay(), 0);
    trigger->SetParamLong(kZParamTriggerKeyFilter, 0, 7);
    EXPECT_EQ(trigger->GetKeyFilter(), 3);
    trigger->SetParamLong(kZParamTriggerRepeatLimit, 0, -1);
    EXPECT_EQ(trigger->GetRepeatLimit(), 100000);

    const CZActionTrigger* plain = sensor->AddTrigger(MakeAction<PlainAction>(), 0);
    EXPECT_EQ(plain->GetCondition(), kZConditionAny);
    EXPECT_EQ(plain->GetMode(), kZTriggerStartStop);
    EXPECT_EQ(plain->GetStopMode(), kZStopNone);
}

// Actions can delete the sensor and the triggers that are just firing.
TEST_F(TriggerTest, FiringSurvivesDeletions) {
    RecordingAction* second = MakeAction();
    RecordingAction* third = MakeAction();
    sensor->AddTrigger(second, 0);
    sensor->AddTrigger(third, 0);
    // The first action drops its own trigger while the sensor is still going through its triggers.
    // The two after it must neither be skipped nor started twice.
    action->onStart = [&] {
        behavior->RemoveAction(action);
        action->DetachAllTriggers();
    };
    EXPECT_TRUE(sensor->FireEvent(0, true, 0));
    EXPECT_EQ(second->TakeLog() + third->TakeLog(), "ss");

    // Deleting the sensor from the second action ends the round, so the third isn't started.
    // FireEvent still has to return true, and the sensor pointer must not be used afterwards.
    second->onStart = [&] {
        behavior->RemoveSensor(sensor);
        framework.Delete(sensor);
    };
    EXPECT_TRUE(sensor->FireEvent(0, true, 0));
    EXPECT_EQ(second->log + third->log, "s");
    EXPECT_EQ(second->GetTriggerCount() + third->GetTriggerCount(), 0);
}
