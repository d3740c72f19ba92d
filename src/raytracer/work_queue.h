// The numbers of the items that the workers of a launch share out among themselves.
#pragma once

#include <vector>

#include "core/lock.h"

class CZRTWorkQueue {
public:
    CZRTWorkQueue() { ZInitLock(&m_lock); }
    ~CZRTWorkQueue() { ZDeleteLock(&m_lock); }
    CZRTWorkQueue(const CZRTWorkQueue&) = delete;
    CZRTWorkQueue& operator=(const CZRTWorkQueue&) = delete;

    // Between launches: empties the queue, makes room, and adds items up to that number.
    void Reserve(int count);
    void Push(int item);

    // For workers; false when nothing is left.
    bool Pop(int* item);
    void Clear();

private:
    CRITICAL_SECTION m_lock;
    std::vector<int> m_items;
    size_t m_read = 0;
};
