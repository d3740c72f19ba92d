#include "platform/message_loop.h"

#include <algorithm>
#include <atomic>
#include <chrono>
#include <deque>
#include <list>
#include <mutex>
#include <poll.h>
#include <sys/eventfd.h>
#include <unistd.h>

#include "platform/display.h"
#include "platform/loop_work.h"
#include "platform/window.h"
#include "platform/window_tree.h"

namespace {

// ---- The clock

// Milliseconds of the machine's steady clock.
int64_t RealTime() {
    using namespace std::chrono;
    return duration_cast<milliseconds>(steady_clock::now().time_since_epoch()).count();
}

// While the clock runs, its time is the real time minus the start; while it is stopped, the stopped time.
std::atomic<int64_t> g_stoppedTime{-1};

std::atomic<int64_t>& ClockStart() {
    static std::atomic<int64_t> start{RealTime()};
    return start;
}

int64_t ClockTime() {
    int64_t stopped = g_stoppedTime;
    return stopped >= 0 ? stopped : RealTime() - ClockStart();
}

// Starts the clock with the process, not at its first use.
[[maybe_unused]] const int64_t kStart = ClockStart();

// ---- The loop's state

struct Timer {
    HWND window;
    uintptr_t id;
    int64_t period;
    int64_t due;
    TIMERPROC procedure;
};

// Timers without a window get ids above this one, apart from those that callers choose.
constexpr uintptr_t kFirstOwnTimerId = 0x8000;

// After this many pieces of work in a row, the rest of the turn is handled.
constexpr int kMaxWorkInARow = 1000;

struct Loop {
    std::mutex mutex;  // guards the work
    std::deque<std::function<void()>> work;
    int wakeFile = eventfd(0, EFD_NONBLOCK | EFD_CLOEXEC);

    // Guards the timers, which the out-of-memory handler stops and starts from any thread. Don't allocate
    // while holding it: that could call the handler, too.
    std::mutex timerMutex;
    std::list<Timer> timers;
    uintptr_t lastOwnTimerId = kFirstOwnTimerId;
};

// Never destroyed: threads may still post work during static destruction.
Loop& TheLoop() {
    static Loop& loop = *new Loop;
    return loop;
}

void WakeLoop() {
    uint64_t wake = 1;
    [[maybe_unused]] ssize_t put = write(TheLoop().wakeFile, &wake, sizeof wake);
}

// ---- A single turn

bool RunWork() {
    Loop& loop = TheLoop();
    for (int done = 0; done < kMaxWorkInARow; done++) {
        std::function<void()> work;
        {
            std::lock_guard lock(loop.mutex);
            if (loop.work.empty()) return done > 0;
            work = std::move(loop.work.front());
            loop.work.pop_front();
        }
        work();
    }
    return true;
}

bool TakeDueTimer(int64_t now, Timer* timer) {
    Loop& loop = TheLoop();
    std::lock_guard lock(loop.timerMutex);
    auto next = std::min_element(loop.timers.begin(), loop.timers.end(),
                                 [](const Timer& a, const Timer& b) { return a.due < b.due; });
    if (next == loop.timers.end() || next->due > now) return false;

    // Keep the rhythm, but don't make up for missed periods.
    next->due += next->period;
    if (next->due <= now) next->due = now + next->period;
    *timer = *next;
    return true;
}

// Fires each due timer once. Its call may start and stop timers, or run the loop recursively, so search the
// list again after each.
bool RunTimers() {
    const int64_t now = ClockTime();
    bool any = false;
    for (Timer timer; TakeDueTimer(now, &timer); any = true) {
        if (timer.procedure) {
            timer.procedure(timer.window, WM_TIMER, timer.id, DWORD(ClockTime()));
        } else {
            SendMessage(timer.window, WM_TIMER, timer.id, 0);
        }
    }
    return any;
}

bool RunTurn() {
    bool any = RunWork();
    if (IZDisplay* display = GetDisplay()) any |= display->ReadInput();
    any |= RunTimers();
    any |= PaintInvalidWindows();
    ShowChangedPixels();
    return any;
}

// ---- Waiting

// Sleeps until there is work, input or a due timer, or until the given real time.
void WaitUntil(int64_t deadline) {
    Loop& loop = TheLoop();
    int64_t wait = deadline - RealTime();
    if (g_stoppedTime < 0) {
        std::lock_guard lock(loop.timerMutex);
        for (const Timer& timer : loop.timers) wait = std::min(wait, timer.due - ClockTime());
    }
    wait = std::clamp<int64_t>(wait, 0, 60'000);

    IZDisplay* display = GetDisplay();
    pollfd files[2] = {{loop.wakeFile, POLLIN, 0}, {display ? display->GetInputFile() : -1, POLLIN, 0}};
    poll(files, 2, int(wait));

    uint64_t wakes;
    [[maybe_unused]] ssize_t got = read(loop.wakeFile, &wakes, sizeof wakes);
}

}  // namespace

DWORD timeGetTime() {
    return DWORD(ClockTime());
}
uint64_t GetTickCount64() {
    return uint64_t(ClockTime());
}

void UseManualClock(bool manual) {
    int64_t now = ClockTime();
    ClockStart() = RealTime() - now;
    g_stoppedTime = manual ? now : -1;
}

void AdvanceClock(DWORD milliseconds) {
    if (g_stoppedTime >= 0) g_stoppedTime += milliseconds;
}

uintptr_t SetTimer(HWND window, uintptr_t id, UINT milliseconds, TIMERPROC procedure) {
    if (window ? !IsWindow(window) : !procedure) return 0;
    if (id == 0) id = 1;
    const int64_t period = std::max<int64_t>(milliseconds, 1);
    std::list<Timer> added;
    added.push_back({window, id, period, ClockTime() + period, procedure});
    if (window) KillTimer(window, id);

    Loop& loop = TheLoop();
    {
        std::lock_guard lock(loop.timerMutex);
        if (!window) added.front().id = id = ++loop.lastOwnTimerId;
        loop.timers.splice(loop.timers.end(), added);
    }
    // Wake the loop, which may be waiting for a later timer.
    WakeLoop();
    return id;
}

BOOL KillTimer(HWND window, uintptr_t id) {
    Loop& loop = TheLoop();
    std::lock_guard lock(loop.timerMutex);
    return std::erase_if(loop.timers,
                         [&](const Timer& timer) { return timer.window == window && timer.id == id; }) > 0;
}

void KillWindowTimers(HWND window) {
    Loop& loop = TheLoop();
    std::lock_guard lock(loop.timerMutex);
    std::erase_if(loop.timers, [&](const Timer& timer) { return timer.window == window; });
}

void PostToLoop(std::function<void()> work) {
    Loop& loop = TheLoop();
    {
        std::lock_guard lock(loop.mutex);
        loop.work.push_back(std::move(work));
    }
    WakeLoop();
}

bool PumpMessages(int longestWait) {
    const int64_t deadline = RealTime() + std::max(longestWait, 0);
    for (;;) {
        if (RunTurn()) return true;
        if (RealTime() >= deadline) return false;
        WaitUntil(deadline);
    }
}

bool PumpUntil(const std::function<bool()>& condition, int longestWait) {
    constexpr int kOneWait = 1000;
    const int64_t deadline = RealTime() + longestWait;
    while (!condition()) {
        int64_t left = longestWait < 0 ? kOneWait : deadline - RealTime();
        if (left <= 0) return false;
        PumpMessages(int(std::min<int64_t>(left, kOneWait)));
    }
    return true;
}
