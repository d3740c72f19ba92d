// The timer behind the frame loop.
//
// The engine has no thread for its frames: window timers call it on the user-interface thread. For each
// message, a timer passes the seconds since the last one to its target.
#pragma once

#include <cfloat>
#include <cstdint>

#include "platform/types.h"

class IZRealTimeTimerTarget {
public:
    // The timer always passes true.
    virtual void OnTimerTick(float seconds, bool fromTimer) = 0;

protected:
    ~IZRealTimeTimerTarget() = default;
};

class CZRealTimeTimer {
public:
    CZRealTimeTimer() = default;
    CZRealTimeTimer(const CZRealTimeTimer&) = delete;
    CZRealTimeTimer& operator=(const CZRealTimeTimer&) = delete;

    // A timer must be registered before it is started, and unregistered before it is destroyed.
    void Register();
    void Unregister();

    // The period is in seconds; the window may be null.
    int Start(float period, IZRealTimeTimerTarget* target, HWND window);
    // Starts again with the last period, target and window.
    int Restart() { return Start(m_period, m_target, m_window); }
    // kZNothingToDo when it isn't running.
    int Stop();

    bool IsRunning() const { return m_running; }

    // Passes the seconds to the target. If that throws an exception, the timer stops, and the user is told.
    void Tick(float seconds);

private:
    friend void ZRealTimeTimerProc(HWND window, UINT message, uintptr_t id, DWORD time);

    int SetSystemTimer();
    int KillSystemTimer();

    uintptr_t m_timerId = 0;
    bool m_running = false;
    HWND m_window = nullptr;
    IZRealTimeTimerTarget* m_target = nullptr;
    float m_period = FLT_MAX;
    uint32_t m_lastTick = 0;
};

// Receives the messages of all timers, and finds the timer for each.
void ZRealTimeTimerProc(HWND window, UINT message, uintptr_t id, DWORD time);
