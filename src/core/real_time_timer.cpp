#include "core/real_time_timer.h"

#include "core/flex_array.h"
#include "core/lock.h"
#include "core/message_box.h"
#include "core/status.h"
#include "platform/message_loop.h"

namespace {

// The id that every timer has on its window.
constexpr uintptr_t kTimerEvent = 1;

// All registered timers, and the lock on them and their fields.
CZPtrArray<CZRealTimeTimer*> s_timers;
CRITICAL_SECTION s_timersLock;

}  // namespace

void CZRealTimeTimer::Register() {
    CZLockScope lock(&s_timersLock);
    s_timers.Add(this);
    m_timerId = 0;
    m_running = false;
    m_window = nullptr;
    m_target = nullptr;
    m_period = FLT_MAX;
    m_lastTick = 0;
}

void CZRealTimeTimer::Unregister() {
    Stop();
    CZLockScope lock(&s_timersLock);
    int index = s_timers.IndexOf(this);
    if (index >= 0) s_timers.RemoveAt(index);
}

int CZRealTimeTimer::Start(float period, IZRealTimeTimerTarget* target, HWND window) {
    Stop();
    CZLockScope lock(&s_timersLock);
    m_target = target;
    m_period = period;
    m_window = window;
    m_lastTick = timeGetTime();
    int status = SetSystemTimer();
    m_running = !ZFailed(status);
    return status;
}

int CZRealTimeTimer::Stop() {
    if (!m_running) return kZNothingToDo;
    CZLockScope lock(&s_timersLock);
    int status = KillSystemTimer();
    m_running = false;
    return status;
}

int CZRealTimeTimer::SetSystemTimer() {
    float milliseconds = m_period * 1000;
    UINT interval = milliseconds < 0x7FFFFFFF ? UINT(milliseconds > 0 ? milliseconds : 0) : 0x7FFFFFFF;
    m_timerId = SetTimer(m_window, kTimerEvent, interval, ZRealTimeTimerProc);
    return m_timerId ? kZDone : kZFailed;
}

int CZRealTimeTimer::KillSystemTimer() {
    if (!m_timerId) return kZNothingToDo;
    if (!KillTimer(m_window, m_timerId)) return kZFailed;
    m_timerId = 0;
    return kZDone;
}

void CZRealTimeTimer::Tick(float seconds) {
    if (!(seconds > 0) || !m_target) return;
    // The tick may stop, restart or even unregister its own timer, so don't access the timer afterwards,
    // except to report an exception.
    try {
        m_target->OnTimerTick(seconds, true);
    } catch (...) {
        Stop();
        ZMessageBox(kZMessageError,
                    "Out of memory while playing Orlyn 3D Viewer media.&&Please increase the memory "
                    "allocation for this application or close other applications and try again.",
                    "Orlyn 3D Viewer");
    }
}

void ZRealTimeTimerProc(HWND window, UINT, uintptr_t id, DWORD time) {
    CZRealTimeTimer* timer = nullptr;
    int32_t elapsed = 0;
    {
        CZLockScope lock(&s_timersLock);
        for (int i = 0; i < s_timers.GetCount() && !timer; i++) {
            if (s_timers[i]->m_timerId == id && s_timers[i]->m_window == window) timer = s_timers[i];
        }
        if (!timer) return;

        // The signed difference is correct even after the counter has wrapped. It is negative for messages
        // from before the last start, which are ignored.
        elapsed = int32_t(time - timer->m_lastTick);
        if (elapsed <= 0) return;
        timer->m_lastTick = time;
    }
    timer->Tick(elapsed * 0.001f);
}
