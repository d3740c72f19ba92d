#include "framework/update_scheduler.h"

#include <cfloat>
#include <gtest/gtest.h>
#include <new>
#include <utility>

#include "behavior/event_dispatcher.h"
#include "entity/clock.h"
#include "entity/universe_event_handler.h"
#include "framework/input_handler.h"
#include "framework/processor_graph.h"
#include "framework/stub_processor.h"
#include "framework/viewer.h"
#include "support/test_framework.h"
#include "webhost/web_integration_mgr.h"

namespace {

// A viewer that counts its frames.
class CountingViewer : public CZViewer {
public:
    explicit CountingViewer(float period) {
        SetFramePeriod(period);
        SetReady();
    }
    int GetTypeId() const override { return kZClassViewer; }
    void RenderFrame(int) override { ++frames; }
    int frames = 0;
};

class UpdateScheduler : public testing::Test {
protected:
    UpdateScheduler() {
        m_framework->CreateWorld();
        m_clock = m_framework->GetClock();
        m_scheduler = m_framework->GetUpdateScheduler();
    }
    StubProcessor* Add(const char* name, float timeStep = 0) {
        auto* processor = new StubProcessor(name, &m_log);
        processor->timeStep = timeStep;
        processor->SetFramework(m_framework);
        m_framework->AddProcessor(processor, true);
        return processor;
    }
    std::string TakeLog() { return std::exchange(m_log, {}); }

    std::string m_log;
    TestFramework m_framework;
    CZClock* m_clock;
    CZUpdateScheduler* m_scheduler;
};

}  // namespace

TEST_F(UpdateScheduler, RunsTheSceneAlongItsClock) {
    Add("p");
    TakeLog();
    m_framework.Tick(0.05f);
    EXPECT_EQ(TakeLog(), "p ");

    // While the clock is stopped, processors only run on request.
    m_framework.Tick(0.05f);
    EXPECT_EQ(TakeLog(), "");
    m_scheduler->RequestUpdate();
    m_framework.Tick(0.05f);
    EXPECT_EQ(TakeLog(), "p ");
    m_framework->StartClock();
    m_framework.Tick(0.05f);
    m_framework.Tick(0.25f);
    EXPECT_EQ(TakeLog(), "p p ");
    EXPECT_NEAR(m_clock->GetTime(), 0.3f, 1e-5f);
}

TEST_F(UpdateScheduler, SimulatesInSmallSteps) {
    StubProcessor* simulation = Add("s", 0.01f);
    std::vector<float> times;
    simulation->onUpdate = [&] { times.push_back(m_clock->GetTime()); };
    StubProcessor* formula = Add("p");
    m_framework->StartClock();
    m_framework.Tick(0.1f);
    TakeLog();

    // Only marked processors run in the small steps. In a loaded scene, the stream has marked them.
    m_framework.Tick(0.035f);
    EXPECT_EQ(TakeLog(), "s p ");
    m_scheduler->GetGraph()->MarkSubStepNodes();
    times.clear();
    m_framework.Tick(0.035f);
    EXPECT_EQ(TakeLog(), "s s s s p ");
    ASSERT_EQ(times.size(), 4u);
    for (int i = 0; i < 4; ++i) EXPECT_NEAR(times[size_t(i)], 0.135f + 0.00875f * float(i + 1), 1e-5f);

    // If the clock is set to another time before it starts, the steps begin there.
    m_framework->StopClock();
    m_clock->SetTime(50);
    m_framework->StartClock();
    m_framework.Tick(0.035f);
    EXPECT_EQ(TakeLog(), "s s s s p ");

    // The page advances the clock, and reads the scene before the next tick.
    m_clock->SetTime(m_clock->GetTime() + 0.035);
    m_scheduler->RequestUpdate();
    m_scheduler->FinishUpdate();
    EXPECT_EQ(TakeLog(), "s s s s p ");
    m_scheduler->FinishUpdate();
    EXPECT_EQ(TakeLog(), "");

    // A formula or a simulation runs a function of the page, which reads the scene in the middle of a tick.
    // No step is simulated twice.
    for (const auto& [asking, updates] : {std::pair(formula, 1), {simulation, 3}}) {
        asking->onUpdate = [this, left = updates]() mutable {
            if (--left != 0) return;
            m_scheduler->RequestUpdate();
            m_scheduler->FinishUpdate();
        };
        m_framework.Tick(0.035f);
        EXPECT_EQ(TakeLog(), "s s s s p s p ");
    }

    // Long jumps, other speeds and backward movement are done in one step.
    m_framework.Tick(1.5f);
    m_clock->SetSpeed(2);
    m_framework.Tick(0.035f);
    m_clock->SetSpeed(1);
    m_clock->SetForward(false);
    m_framework.Tick(0.035f);
    EXPECT_EQ(TakeLog(), "s p s p s p ");
}

// Reporting the end of an animation can run functions of the page. This must not happen while the page only
// asks where things are.
TEST_F(UpdateScheduler, ReportsNoEndsBetweenTwoTicks) {
    struct Handler : IZUniverseEventHandler {
        void OnUniverseEvent(CZEntity*) override { ++calls; }
        int calls = 0;
    } handler;
    StubProcessor* processor = Add("p");
    CZInputHandler* input = m_framework->GetInputHandler();
    input->AddUniverseEventHandler(&handler, processor);
    processor->onUpdate = [&] { m_framework->AddUniverseEventInfo(processor); };
    m_scheduler->FinishUpdate();
    EXPECT_EQ(handler.calls, 0);
    m_framework.Tick(0.05f);
    EXPECT_EQ(handler.calls, 1);
    input->RemoveUniverseEventHandler(&handler);
}

TEST_F(UpdateScheduler, RunsBetweenTwoTicksOnlyWhatAChangeReaches) {
    auto* moved = m_framework.Add<CZFullKS>();
    auto* follower = m_framework.Add<CZFullKS>();
    const auto link = [&](const char* name, CZIOEntity* input, CZIOEntity* output) {
        StubProcessor* processor = Add(name);
        if (input) processor->Read(input);
        if (output) processor->Write(output);
        m_scheduler->OnPriorityChanged(processor);
    };
    link("reader", follower, nullptr);
    link("second", nullptr, follower);  // adds to what the first one writes
    link("first", moved, follower);
    for (int i = 0; i < 20; ++i) link("other", nullptr, nullptr);
    m_framework.Tick(0.05f);
    TakeLog();

    m_scheduler->RequestUpdate(*moved);
    m_scheduler->FinishUpdate();
    EXPECT_EQ(TakeLog(), "second first reader ");
    m_scheduler->FinishUpdate();
    EXPECT_EQ(TakeLog(), "");

    // The tick runs all processors as usual.
    m_framework.Tick(0);
    EXPECT_EQ(TakeLog().size(), std::string("second first reader ").size() + 20 * 6);
}

TEST_F(UpdateScheduler, LoadsALoopingSceneAnewAtItsEnd) {
    m_clock->SetTime(119.9f);
    m_framework->StartClock();
    Add("p");
    TakeLog();
    m_framework.Tick(0.2f);
    EXPECT_EQ(m_framework.page.calls, std::vector<std::string>{"ReloadUniverse"});
    EXPECT_EQ(TakeLog(), "");
    EXPECT_FLOAT_EQ(m_clock->GetTime(), 119.9f);
    m_clock->SetLooping(false);
    m_framework.Tick(0.2f);
    EXPECT_FLOAT_EQ(m_clock->GetTime(), 120);
}

// A formula can run a function of the page, which changes the scene during the update.
TEST_F(UpdateScheduler, FollowsWhatChangesDuringAnUpdateInTheNextOne) {
    StubProcessor* processor = Add("p");
    processor->onUpdate = [&] {
        m_scheduler->RequestUpdate();
        processor->onUpdate = [] {};
    };
    TakeLog();
    for (int i = 0; i < 5; ++i) m_framework.Tick(0.05f);
    EXPECT_EQ(TakeLog(), "p p ");
}

TEST_F(UpdateScheduler, TicksOneAfterTheOther) {
    StubProcessor* processor = Add("p");
    processor->onUpdate = [&] { m_framework.Tick(0.05f); };
    TakeLog();
    m_framework.Tick(0.05f);
    EXPECT_EQ(TakeLog(), "p ");

    // After an exception in one tick, the next ones still run.
    processor->onUpdate = [] { throw std::bad_alloc(); };
    m_scheduler->RequestUpdate();
    EXPECT_THROW(m_framework.Tick(0.05f), std::bad_alloc);
    processor->onUpdate = [] {};
    m_framework.Tick(0.05f);
    EXPECT_EQ(TakeLog(), "p p ");
}

TEST_F(UpdateScheduler, DrawsAnIdleSceneRarely) {
    CountingViewer viewer(0.05f);
    m_framework->AddViewer(&viewer);
    const auto count = [&](int ticks) {
        viewer.frames = 0;
        for (int i = 0; i < ticks; ++i) m_framework.Tick(0.05f);
        return viewer.frames;
    };
    EXPECT_EQ(count(1), 1);  // the first tick draws everything
    EXPECT_EQ(count(20), 2);
    m_scheduler->SetPointerHeld(true);
    EXPECT_EQ(count(20), 20);
    m_scheduler->SetPointerHeld(false);
    m_framework->StartClock();
    EXPECT_EQ(count(20), 20);
    viewer.SetFramePeriod(0.1f);
    EXPECT_EQ(count(20), 10);
    m_scheduler->PauseViewers();
    EXPECT_EQ(count(20), 0);
    m_scheduler->ResumeViewers();
    m_framework->StopClock();
    m_scheduler->RequestRedraw();
    EXPECT_EQ(count(1), 1);
    m_framework->RemoveViewer(&viewer);
}

TEST_F(UpdateScheduler, FollowsTheFastestViewer) {
    CountingViewer slow(0.2f), fast(0.05f), never(FLT_MAX);
    m_framework->StartClock();
    const auto expectPassed = [&](float expected) {
        const float before = m_clock->GetTime();
        m_framework.Wait(1);
        EXPECT_NEAR(m_clock->GetTime() - before, expected, 0.21f) << expected;
    };
    // Resuming doesn't start the timer if no viewer needs frames.
    m_framework->Suspend();
    m_framework->Resume();
    m_framework->AddViewer(&never);
    expectPassed(0);
    m_framework->AddViewer(&slow);
    m_framework->AddViewer(&fast);
    slow.frames = fast.frames = 0;
    expectPassed(1);
    EXPECT_NEAR(fast.frames, 20, 1);
    EXPECT_NEAR(slow.frames, 5, 1);
    EXPECT_NEAR(m_scheduler->GetMeasuredRate(), 20, 0.5f);

    // Pauses nest.
    m_scheduler->PauseTimer();
    m_scheduler->PauseTimer();
    m_scheduler->ResumeTimer();
    expectPassed(0);
    m_scheduler->ResumeTimer();
    expectPassed(1);
    for (CZViewer* viewer : {&slow, &fast, &never}) m_framework->RemoveViewer(viewer);
    expectPassed(0);
}

TEST_F(UpdateScheduler, RunsTheClockOnlyWhenNeeded) {
    StubProcessor* driver = Add("d");
    driver->timeDependent = true;
    m_scheduler->OnActiveCountChanged(driver, true);
    m_scheduler->EnableAutoClock();
    m_framework.Tick(0.05f);
    EXPECT_TRUE(m_clock->IsRunning());
    m_scheduler->OnActiveCountChanged(driver, false);
    m_framework.Tick(0.05f);
    EXPECT_FALSE(m_clock->IsRunning());
    m_scheduler->DisableAutoClock();
    EXPECT_TRUE(m_clock->IsRunning());
    driver->timeDependent = false;
}

TEST_F(UpdateScheduler, WaitsForDownloads) {
    m_framework->StartClock();
    m_framework.page.startStatus = kZBusy;
    CZWebIntegrationMgr::Get(m_framework)
        ->RequestStreamDownload("http://host/scene.tks", -1, kZReaderModeMerge, nullptr);
    m_framework.Tick(0.05f);
    EXPECT_EQ(m_clock->GetTime(), 0);
    CZWebIntegrationMgr::Get(m_framework)->GetDownloads().Cancel();
    m_framework.Tick(0.05f);
    EXPECT_FLOAT_EQ(m_clock->GetTime(), 0.05f);
}

// The timer counts whole milliseconds, and a frame takes 33.3 of them.
TEST_F(UpdateScheduler, DrawsOnEveryTickOfTheFastestViewer) {
    CountingViewer viewer(1 / 30.0f);
    m_framework->StartClock();
    m_framework->AddViewer(&viewer);
    m_framework.Wait(1);
    EXPECT_NEAR(viewer.frames, 30, 1);
    m_framework->RemoveViewer(&viewer);
}

// The page removes the control from inside a tick.
TEST(Framework, IsDestroyedAfterTheTickThatAsksForIt) {
    auto framework = std::make_unique<TestFramework>();
    (*framework)->CreateWorld();
    auto* processor = framework->Add<StubProcessor>("", nullptr);
    static bool stillThere;
    stillThere = false;
    processor->onUpdate = [&] {
        (*framework)->RunAfterCall([&framework] { framework.reset(); });
        stillThere = framework != nullptr;
    };
    (*framework)->GetUpdateScheduler()->OnTimerTick(0.05f, true);
    EXPECT_TRUE(stillThere);
    EXPECT_FALSE(framework);
}
