/*
 * Runs timers against a clock that moves only when a test advances it, so tick counts are exact
 * and no test waits. The fixture owns two windows, timers and targets. Run moves the clock and
 * then pumps the messages that bring the ticks to the targets, which record them. One test skips
 * this path and passes timer messages with chosen times straight to the timer procedure.
 */
#include "core/real_time_timer.h"

#include <gtest/gtest.h>
#include <stdexcept>
#include <vector>

#include "core/status.h"
#include "platform/message_loop.h"
#include "platform/window.h"
#include "support/message_box_answers.h"

namespace {

struct Target : IZRealTimeTimerTarget {
    void OnTimerTick(float seconds, bool fromTimer) override {
        EXPECT_TRUE(fromTimer);
        ticks.push_back(seconds);
        // The tick is recorded before the exception, so a throwing target still counts the tick
        // that stops its timer.
        if (throws) throw std::runtime_error("no memory");
    }
    float GetSum() const {
        float sum = 0;
        for (float tick : ticks) sum += tick;
        return sum;
    }

    std::vector<float> ticks;
    bool throws = false;
};

class RealTimeTimerTest : public testing::Test {
protected:
    RealTimeTimerTest() {
        UseManualClock(true);
        for (int i = 0; i < 2; i++) {
            windows[i] =
                CreateWindowExA(0, "STATIC", "", 0, 0, 0, 10, 10, nullptr, nullptr, nullptr, nullptr);
            timers[i].Register();
        }
    }
    ~RealTimeTimerTest() override {
        // The timers go before their windows, and real time returns only when no timer is left.
        for (int i = 0; i < 2; i++) {
            timers[i].Unregister();
            DestroyWindow(windows[i]);
        }
        UseManualClock(false);
    }

    // A tick can arrive up to one step late, so the step has to divide the period if the count
    // matters: 10 fits 50 ms, but 33 ms needs a step of 1.
    void Run(int milliseconds, int step = 10) {
        for (int passed = 0; passed < milliseconds; passed += step) {
            AdvanceClock(step);
            PumpMessages();
        }
    }

    HWND windows[2];
    CZRealTimeTimer timers[2];
    Target targets[2];
};

}  // namespace

TEST_F(RealTimeTimerTest, TimersOfTwoWindowsTickTheirOwnTargets) {
    ASSERT_EQ(timers[0].Start(0.05f, &targets[0], windows[0]), kZDone);
    ASSERT_EQ(timers[1].Start(0.05f, &targets[1], windows[1]), kZDone);
    Run(2500);
    targets[1].throws = true;
    // The message box opens inside the next Run, so its answer has to be ready before that.
    MessageBoxAnswers user({IDOK});
    Run(2500);

    // 5000 ms at 50 ms a tick give 100 ticks, which add up to 5 seconds. The other target gets 50
    // in the first half and one more, which throws.
    EXPECT_EQ(targets[0].ticks.size(), 100u);
    EXPECT_NEAR(targets[0].GetSum(), 5, 1e-3);

    // Only the timer of the target that throws is stopped, with a single message.
    EXPECT_EQ(targets[1].ticks.size(), 51u);
    EXPECT_FALSE(timers[1].IsRunning());
    ASSERT_EQ(user.boxes.size(), 1u);
    EXPECT_EQ(user.boxes[0].caption, "Orlyn 3D Viewer");
    EXPECT_EQ(user.boxes[0].text,
              "Out of memory while playing Orlyn 3D Viewer media.\n\nPlease increase the memory allocation "
              "for this application or close other applications and try again.");
    EXPECT_EQ(user.boxes[0].type & MB_ICONERROR, MB_ICONERROR);
}

TEST_F(RealTimeTimerTest, TimersWithoutAWindowAreToldApart) {
    timers[0].Start(0.05f, &targets[0], nullptr);
    timers[1].Start(0.1f, &targets[1], nullptr);
    Run(1000);
    EXPECT_EQ(targets[0].ticks.size(), 20u);
    EXPECT_EQ(targets[1].ticks.size(), 10u);
}

TEST_F(RealTimeTimerTest, MessagesBecomeElapsedSeconds) {
    // The period is far longer than the test, and nothing is pumped, so the ticks come only from
    // the direct calls below.
    timers[0].Start(1000, &targets[0], windows[0]);
    const DWORD start = timeGetTime();
    const DWORD messages[] = {start - 5, start, start + 40, start + 40, start + 100};
    for (DWORD time : messages) ZRealTimeTimerProc(windows[0], WM_TIMER, 1, time);
    // Messages from before the start, and those without any time since the last one, cause no tick.
    ASSERT_EQ(targets[0].ticks.size(), 2u);
    EXPECT_FLOAT_EQ(targets[0].ticks[0], 0.04f);
    EXPECT_FLOAT_EQ(targets[0].ticks[1], 0.06f);

    // The time of the messages wraps around.
    ZRealTimeTimerProc(windows[0], WM_TIMER, 1, start + 0x7FFFFFFF);
    // Each jump stays below 0x80000000, so it still counts as forward in time. The last one goes
    // from 0xFFFFFFF0 across zero to 0x10, which is 0x20 or 32 ms.
    ZRealTimeTimerProc(windows[0], WM_TIMER, 1, start + 0xFFFFFFF0);
    ZRealTimeTimerProc(windows[0], WM_TIMER, 1, start + 0x10);
    EXPECT_FLOAT_EQ(targets[0].ticks.back(), 0.032f);
}

TEST_F(RealTimeTimerTest, StoppingTwiceIsNothingToDo) {
    EXPECT_EQ(timers[0].Stop(), kZNothingToDo);
    timers[0].Start(0.0333f, &targets[0], windows[0]);
    EXPECT_EQ(timers[0].Stop(), kZDone);
    EXPECT_EQ(timers[0].Stop(), kZNothingToDo);
    Run(200);
    EXPECT_TRUE(targets[0].ticks.empty());

    // The period is rounded down to whole milliseconds.
    timers[0].Restart();
    // 0.0333 s become 33 ms, so the second tick is due at 66 ms. With 34 ms there would be only
    // one.
    Run(66, 1);
    EXPECT_EQ(targets[0].ticks.size(), 2u);
}

TEST_F(RealTimeTimerTest, ATickMayUnregisterItsTimer) {
    struct Leaver : IZRealTimeTimerTarget {
        void OnTimerTick(float, bool) override {
            timer->Unregister();
            // The timer is gone when this returns, so the code that called the target must not
            // touch it again. The rest of the run covers three more periods, in which no tick may
            // come.
            delete timer;
        }
        CZRealTimeTimer* timer = new CZRealTimeTimer;
    } leaver;
    leaver.timer->Register();
    leaver.timer->Start(0.05f, &leaver, nullptr);
    Run(200);
}
