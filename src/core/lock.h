// The locks of the few process-wide lists.
#pragma once

#include "platform/sync.h"

inline void ZInitLock(CRITICAL_SECTION* lock) {
    InitializeCriticalSection(lock);
}
inline void ZDeleteLock(CRITICAL_SECTION* lock) {
    DeleteCriticalSection(lock);
}
inline void ZEnterLock(CRITICAL_SECTION* lock) {
    EnterCriticalSection(lock);
}
inline void ZLeaveLock(CRITICAL_SECTION* lock) {
    LeaveCriticalSection(lock);
}

// Holds a lock until the end of the scope.
class CZLockScope {
public:
    explicit CZLockScope(CRITICAL_SECTION* lock) : m_lock(lock) { ZEnterLock(lock); }
    CZLockScope(const CZLockScope&) = delete;
    CZLockScope& operator=(const CZLockScope&) = delete;
    ~CZLockScope() { ZLeaveLock(m_lock); }

private:
    CRITICAL_SECTION* m_lock;
};
