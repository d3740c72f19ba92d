// A lock that the thread which holds it may enter again.
//
// It works from any thread and at any time, also in the initialisers that run
// before main and in what runs after it.
#pragma once

#include <mutex>

struct CRITICAL_SECTION {
    std::recursive_mutex mutex;
};

// The lock is ready from the first moment on and holds nothing to give back:
// these two only mark the span in which it is used.
inline void InitializeCriticalSection(CRITICAL_SECTION* /*section*/) {}
inline void DeleteCriticalSection(CRITICAL_SECTION* /*section*/) {}

inline void EnterCriticalSection(CRITICAL_SECTION* section) {
    section->mutex.lock();
}
inline void LeaveCriticalSection(CRITICAL_SECTION* section) {
    section->mutex.unlock();
}
