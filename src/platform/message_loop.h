// The message loop of the user-interface thread, its clock and its timers.
//
// Timers, input, posted messages, arrived downloads and paint requests are all
// delivered from PumpMessages, never from inside the call that caused them.
#pragma once

#include "platform/types.h"

// Milliseconds since the start of the process, monotonic but wrapping after 2^32. Can be called from any
// thread.
DWORD timeGetTime();
// The same without wrapping.
uint64_t GetTickCount64();

constexpr UINT WM_TIMER = 0x0113;

// The time is that of timeGetTime.
using TIMERPROC = void (*)(HWND window, UINT message, uintptr_t id, DWORD time);

// Starts a timer and returns its id, 0 on failure.
//
// With a window, the given id is used, and a second call with the same id replaces the timer. Without one,
// each call gets a new id. Without a procedure, the window gets WM_TIMER. A late timer fires only once, not
// for each missed period. A tick may stop or start its own timer.
uintptr_t SetTimer(HWND window, uintptr_t id, UINT milliseconds, TIMERPROC procedure);
BOOL KillTimer(HWND window, uintptr_t id);

// Delivers everything that is waiting: posted messages and work, input, due timers and, last, paint requests.
// If there is nothing, waits up to the given number of milliseconds. Returns whether anything was delivered.
// Can be called recursively.
bool PumpMessages(int longestWait = 0);

// Stops the clock at its present time, so that only AdvanceClock moves it. Passing false lets it continue
// from there. The waiting time of PumpMessages is always measured in real time.
void UseManualClock(bool manual);
void AdvanceClock(DWORD milliseconds);
