// A recursive lock: the thread that holds it may enter it again.
//
// It works in any thread and at any time, even before and after main.
#pragma once

#include <mutex>

struct CRITICAL_SECTION {
    std::recursive_mutex mutex;
};

// The lock needs no initialisation or clean-up: these two only mark the span in which it is used.
inline void InitializeCriticalSection(CRITICAL_SECTION* /*section*/) {}
inline void DeleteCriticalSection(CRITICAL_SECTION* /*section*/) {}

inline void EnterCriticalSection(CRITICAL_SECTION* section) {
    section->mutex.lock();
}
inline void LeaveCriticalSection(CRITICAL_SECTION* section) {
    section->mutex.unlock();
}
