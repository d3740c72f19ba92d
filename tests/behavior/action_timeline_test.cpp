#include "behavior/action_timeline.h"

#include "behavior/event_dispatcher.h"
#include "behavior/processor_runner.h"
#include "behavior/time_sensor.h"
#include "behavior_fixture.h"
#include "entity/composite_action.h"
#include "entity/mouse_state.h"

// Logs each evaluation as "(time)" in tenths of a second, with an "h" while the graph is held.
class CZProcessorRunnerStub : public IZProcessorRunner {
public:
    CZProcessorRunnerStub(CZClock* clock, std::string* log) : m_clock(clock), m_log(log) {}
    void RunProcessors() override {
        *m_log += "(" + std::to_string(int(m_clock->GetTime() * 10)) + (held ? "h)" : ")");
        if (!held) dirty = false;
    }
    bool IsGraphDirty() const override { return dirty; }
    void HoldGraph() override { held = true; }
    void ReleaseGraph() override { held = false; }
    bool IsGraphHeld() const override { return held; }

    bool dirty = false;
    bool held = false;

private:
    CZClock* m_clock;
    std::string* m_log;
};

class ActionTimelineTest : public BehaviorTest {
protected:
    ActionTimelineTest() : runner(clock, &log) {
        framework.mouseState = &mouse;
        dispatcher.SetScene(&framework, nullptr);
        sensor = MakeSensor<CZTimeSensor>();
        dispatcher.RegisterSensor(sensor);
        timeline.Init(&dispatcher, &runner, clock);
    }

    RecordingAction* MakeNamed(char name, float duration) {
        auto* action = MakeAction();
        action->name = name;
        action->duration = duration;
        action->sharedLog = &log;
        return action;
    }
    std::string TickAt(float time) {
        clock->SetTime(time);
        timeline.Tick();
        return std::exchange(log, {});
    }
    // The points of the timeline: time in tenths of a second, + for a start or - for a stop, and the name.
    std::string GetFilm() {
        std::string film;
        for (int i = 0; i < timeline.GetItemCount(); i++) {
            const CZActionItem& item = timeline.GetItem(i);
            film += (i ? " " : "") + std::to_string(int(item.GetTime() * 10 + 0.5f)) +
                    (item.IsStart() ? "+" : "-") + static_cast<RecordingAction*>(item.GetAction())->name;
        }
        return film;
    }

    std::string log;
    CZProcessorRunnerStub runner;
    CZMouseState mouse;
    CZEventDispatcher dispatcher;
    CZActionTimeline timeline;
    CZTimeSensor* sensor;
};

TEST_F(ActionTimelineTest, LaysTimedActionsOutOnTheClock) {
    clock->SetEnd(10);
    sensor->AddTriggerAtTime(MakeNamed('a', 1), 1);
    sensor->AddTriggerAtTime(MakeNamed('b', 5), 8);
    sensor->AddTriggerAtTime(MakeNamed('c', 0), 2)->SetDelay(0.5f);
    RecordingAction* untimed = MakeNamed('u', 1);
    untimed->timed = false;
    sensor->AddTriggerAtTime(untimed, 3);

    // If a composite would choose one of its actions, the timeline uses the first.
    for (const int mode : {kZRunAll, kZRunNextStopAtLast}) {
        auto* composite = framework.Make<CZCompositeAction>();
        composite->SetRunMode(mode);
        composite->AddSubAction(MakeNamed('d', 0), 1);
        composite->AddSubAction(MakeNamed('e', 0), 0);
        behavior->AddAction(composite);
        sensor->AddTriggerAtTime(composite, mode == kZRunAll ? 4 : 6);
    }
    TickAt(0);
    EXPECT_EQ(GetFilm(), "10+a 20-a 25+c 40+e 50+d 70+d 80+b 100-b");
}

TEST_F(ActionTimelineTest, PlaysForwardsAndBackwards) {
    RecordingAction* sound = MakeNamed('s', 1);
    sensor->AddTriggerAtTime(sound, 1);
    sensor->AddTriggerAtTime(MakeNamed('t', 0), 1);

    // The processors run before the first start at a time, and at the end for the present time.
    EXPECT_EQ(TickAt(0), "(0)");
    EXPECT_EQ(TickAt(1.5f), "(10)st(15)");
    EXPECT_EQ(TickAt(1.5f), "(15)");
    EXPECT_EQ(TickAt(3), "(30)");
    EXPECT_EQ(sound->TakeLog(), "sx");

    // Going back undoes the started actions, and replays the timeline up to the new time.
    EXPECT_EQ(TickAt(1.2f), "(10)st(12)");
    EXPECT_EQ(sound->TakeLog(), "is");
    EXPECT_EQ(TickAt(0.5f), "(5)");
    EXPECT_EQ(sound->TakeLog(), "xi");
}

TEST_F(ActionTimelineTest, AnEditWaitsForThePresent) {
    RecordingAction* action = MakeNamed('a', 0);
    action->needsPass = true;
    sensor->AddTriggerAtTime(action, 1);
    TickAt(0);
    runner.dirty = true;
    EXPECT_EQ(TickAt(2), "(10h)a(10h)(20)");
    EXPECT_FALSE(runner.held);
}

TEST_F(ActionTimelineTest, IsLaidOutAgainWhenAnActionGoes) {
    RecordingAction* first = MakeNamed('a', 0);
    RecordingAction* second = MakeNamed('b', 0);
    sensor->AddTriggerAtTime(first, 1);
    sensor->AddTriggerAtTime(second, 2);
    TickAt(3);
    second->running = false;
    behavior->RemoveAction(first);
    framework.Delete(first);
    EXPECT_EQ(TickAt(3), "(20)b(30)");
    EXPECT_EQ(timeline.GetItemCount(), 1);
    timeline.RequestRebuild();
    EXPECT_EQ(TickAt(3), "(30)");  // nothing has changed
}
