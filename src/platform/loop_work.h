// Lets other threads run work on the user-interface thread. For the platform itself.
#pragma once

#include <functional>

#include "platform/types.h"

// Runs the work in the next turn of the message loop, in the order of posting. Can be called from any thread,
// and wakes a waiting loop.
void PostToLoop(std::function<void()> work);

// Pumps messages until the condition is true, for at most the given number of milliseconds (negative: no
// limit). Returns whether it is true. The condition is checked after each turn of the loop, so another thread
// that changes it must do so in posted work.
bool PumpUntil(const std::function<bool()>& condition, int longestWait = -1);

// Stops all timers of a window that is being destroyed.
void KillWindowTimers(HWND window);
