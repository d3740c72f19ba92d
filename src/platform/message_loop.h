// The message loop of the user-interface thread, its clock and its timers.
//
// Timers, input, posted messages, arrived downloads and paint requests are all
// delivered from PumpMessages, never from inside the call that caused them.
#pragma once

#include "platform/types.h"

// Milliseconds since the start of the process; they never go back and wrap
// after 2^32. Works from any thread.
DWORD timeGetTime();
// The same count without a wrap.
uint64_t GetTickCount64();

constexpr UINT WM_TIMER = 0x0113;

// The time is that of timeGetTime.
using TIMERPROC = void (*)(HWND window, UINT message, uintptr_t id, DWORD time);

// Starts a timer and answers its id, 0 on failure.
//
// With a window the given id counts, and a second call with it replaces the
// timer. Without one each call gets a new id. Without a procedure the window
// gets WM_TIMER. A timer that is late fires once, not once for each period that
// it missed. A tick may stop or start its own timer.
uintptr_t SetTimer(HWND window, uintptr_t id, UINT milliseconds, TIMERPROC procedure);
BOOL KillTimer(HWND window, uintptr_t id);

// Delivers what waits: posted messages and arrived work, input, due timers and,
// last, paint requests. When there is nothing it waits up to the given number
// of milliseconds for something to come. Answers whether anything was delivered.
// May be called again from inside a call that it makes.
bool PumpMessages(int longestWait = 0);

// Stops the clock at its present time; from then on only AdvanceClock moves it.
// False lets it run again from where it stands. The longest wait of
// PumpMessages is measured in real time all the same.
void UseManualClock(bool manual);
void AdvanceClock(DWORD milliseconds);
