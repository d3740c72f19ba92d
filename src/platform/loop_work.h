// How other threads reach the user-interface thread. For the platform itself.
#pragma once

#include <functional>

#include "platform/types.h"

// Has the message loop run the work at its next turn, in the order of posting.
// Works from any thread and wakes a waiting loop.
void PostToLoop(std::function<void()> work);

// Pumps messages until the condition holds, for at most the given number of
// milliseconds (negative: without end). Answers whether it holds. The condition
// is looked at after each turn of the loop: who changes it from another thread
// does so in posted work.
bool PumpUntil(const std::function<bool()>& condition, int longestWait = -1);

// Stops all timers of a window that goes away.
void KillWindowTimers(HWND window);
