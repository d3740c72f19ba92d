#include "platform/message_loop.h"

#include <atomic>
#include <gtest/gtest.h>
#include <thread>
#include <vector>

#include "platform/loop_work.h"
#include "platform/message_box.h"
#include "platform/sync.h"
#include "platform/window.h"

namespace {

struct Tick {
    uintptr_t id;
    DWORD time;
};

std::vector<Tick> g_ticks;

void NoteTick(HWND, UINT message, uintptr_t id, DWORD time) {
    EXPECT_EQ(message, WM_TIMER);
    g_ticks.push_back({id, time});
}

void StopOwnTimer(HWND window, UINT, uintptr_t id, DWORD time) {
    g_ticks.push_back({id, time});
    EXPECT_TRUE(KillTimer(window, id));
}

// Runs the message loop inside a tick, which must not fire the same tick again.
void PumpInside(HWND, UINT, uintptr_t id, DWORD time) {
    g_ticks.push_back({id, time});
    PumpMessages();
}

class TimerTest : public testing::Test {
protected:
    void SetUp() override {
        UseManualClock(true);
        g_ticks.clear();
    }
    void TearDown() override { UseManualClock(false); }

    // Advances the clock and returns the number of ticks.
    size_t TicksAfter(DWORD milliseconds) {
        g_ticks.clear();
        AdvanceClock(milliseconds);
        PumpMessages();
        return g_ticks.size();
    }
};

TEST_F(TimerTest, TicksAtItsPeriodWithTheTimeOfTheClock) {
    uintptr_t id = SetTimer(nullptr, 0, 50, NoteTick);
    ASSERT_NE(id, 0u);
    EXPECT_EQ(TicksAfter(49), 0u);
    ASSERT_EQ(TicksAfter(1), 1u);
    EXPECT_EQ(g_ticks[0].id, id);
    EXPECT_EQ(g_ticks[0].time, timeGetTime());

    // If a tick is 10 ms late, the next one is on time.
    EXPECT_EQ(TicksAfter(60), 1u);
    EXPECT_EQ(TicksAfter(40), 1u);
    // After a delay of many periods, there is one tick, and then a whole period without any.
    EXPECT_EQ(TicksAfter(1000), 1u);
    EXPECT_EQ(TicksAfter(49), 0u);

    EXPECT_TRUE(KillTimer(nullptr, id));
    EXPECT_FALSE(KillTimer(nullptr, id));
    EXPECT_EQ(TicksAfter(1000), 0u);
}

TEST_F(TimerTest, TimesWrapAfter32Bits) {
    AdvanceClock(0xFFFFFFF0 - timeGetTime());
    uintptr_t id = SetTimer(nullptr, 0, 32, NoteTick);
    ASSERT_EQ(TicksAfter(32), 1u);
    EXPECT_EQ(g_ticks[0].time, 0x10u);
    KillTimer(nullptr, id);
}

TEST_F(TimerTest, IdsCountForEachWindow) {
    HWND a = CreateWindowExA(0, "STATIC", "", 0, 0, 0, 1, 1, nullptr, nullptr, nullptr, nullptr);
    HWND b = CreateWindowExA(0, "STATIC", "", 0, 0, 0, 1, 1, nullptr, nullptr, nullptr, nullptr);
    EXPECT_EQ(SetTimer(a, 1, 10, NoteTick), 1u);
    EXPECT_EQ(SetTimer(b, 1, 10, NoteTick), 1u);
    EXPECT_EQ(TicksAfter(10), 2u);

    // In the same window, the same id replaces the timer. Without a window, each call makes a new one.
    SetTimer(a, 1, 1000, NoteTick);
    EXPECT_EQ(TicksAfter(10), 1u);
    uintptr_t first = SetTimer(nullptr, 1, 10, NoteTick);
    uintptr_t second = SetTimer(nullptr, 1, 10, NoteTick);
    EXPECT_NE(first, second);
    EXPECT_EQ(TicksAfter(10), 3u);
    KillTimer(nullptr, first);
    KillTimer(nullptr, second);

    // The timers of a window are deleted with it.
    DestroyWindow(a);
    DestroyWindow(b);
    EXPECT_EQ(TicksAfter(5000), 0u);
    EXPECT_EQ(SetTimer(a, 1, 10, NoteTick), 0u);
}

TEST_F(TimerTest, ATickMayStopItsTimerOrRunTheLoop) {
    SetTimer(nullptr, 0, 10, StopOwnTimer);
    EXPECT_EQ(TicksAfter(10), 1u);
    EXPECT_EQ(TicksAfter(10), 0u);

    uintptr_t id = SetTimer(nullptr, 0, 10, PumpInside);
    EXPECT_EQ(TicksAfter(35), 1u);
    KillTimer(nullptr, id);
}

TEST(MessageLoop, RealTimersWakeAWaitingLoop) {
    g_ticks.clear();
    DWORD start = timeGetTime();
    uintptr_t id = SetTimer(nullptr, 0, 20, NoteTick);
    EXPECT_TRUE(PumpUntil([] { return g_ticks.size() == 2; }, 10000));
    KillTimer(nullptr, id);
    EXPECT_GE(timeGetTime() - start, 40u);
    EXPECT_LT(timeGetTime() - start, 5000u);
}

// A thread that runs out of memory stops all timers and starts them again. This can be any thread.
TEST(MessageLoop, TimersMayBeSetOnAnyThread) {
    std::atomic<bool> done = false;
    std::thread worker([&] {
        for (int i = 0; i < 20000; i++) KillTimer(nullptr, SetTimer(nullptr, 0, 1000, NoteTick));
        done = true;
    });
    while (!done) {
        uintptr_t ids[10];
        for (uintptr_t& id : ids) id = SetTimer(nullptr, 0, 1000, NoteTick);
        PumpMessages();
        for (uintptr_t id : ids) EXPECT_TRUE(KillTimer(nullptr, id));
    }
    worker.join();

    // A timer that another thread sets wakes a waiting loop.
    g_ticks.clear();
    std::thread other([] { SetTimer(nullptr, 0, 20, NoteTick); });
    const DWORD start = timeGetTime();
    EXPECT_TRUE(PumpMessages(10000));
    EXPECT_LT(timeGetTime() - start, 5000u);
    other.join();
    KillTimer(nullptr, g_ticks.at(0).id);
}

TEST(MessageLoop, RunsWorkOfOtherThreadsInOrderOnItsOwn) {
    std::vector<int> done;
    std::thread::id where;
    std::thread worker([&] {
        for (int i = 0; i < 3; i++) {
            PostToLoop([&, i] {
                done.push_back(i);
                where = std::this_thread::get_id();
            });
        }
    });
    EXPECT_TRUE(PumpUntil([&] { return done.size() == 3; }, 10000));
    worker.join();
    EXPECT_EQ(done, (std::vector{0, 1, 2}));
    EXPECT_EQ(where, std::this_thread::get_id());
    EXPECT_FALSE(PumpUntil([] { return false; }, 1));
}

TEST(MessageBox, AsksTheInstalledFunction) {
    EXPECT_EQ(MessageBoxA(nullptr, "nobody answers", "Test", MB_OK), 0);
    std::string seen;
    SetMessageBoxAnswer([&](const char* text, const char* caption, UINT type) {
        seen = std::string(caption) + "/" + text;
        return (type & MB_TYPEMASK) == MB_YESNO ? IDNO : IDOK;
    });
    EXPECT_EQ(MessageBoxA(nullptr, "sure?", "Test", MB_YESNO | MB_ICONQUESTION | MB_TASKMODAL), IDNO);
    EXPECT_EQ(seen, "Test/sure?");
    EXPECT_TRUE(SetMessageBoxAnswer(nullptr));
}

// This initialiser enters the section before the section's own initialisation.
extern CRITICAL_SECTION g_section;
const bool kEnteredEarly = [] {
    EnterCriticalSection(&g_section);
    LeaveCriticalSection(&g_section);
    return true;
}();
CRITICAL_SECTION g_section;

TEST(CriticalSection, KeepsOtherThreadsOutUntilTheLastLeave) {
    EXPECT_TRUE(kEnteredEarly);
    EnterCriticalSection(&g_section);
    EnterCriticalSection(&g_section);
    int order = 0;
    std::thread other([&] {
        EnterCriticalSection(&g_section);
        EXPECT_EQ(order, 1);
        LeaveCriticalSection(&g_section);
    });
    LeaveCriticalSection(&g_section);
    std::this_thread::yield();
    order = 1;
    LeaveCriticalSection(&g_section);
    other.join();
}

}  // namespace
