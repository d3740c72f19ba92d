// Distributes item numbers among the workers of a launch.
#pragma once

#include <vector>

#include "core/lock.h"

class CZRTWorkQueue {
public:
    CZRTWorkQueue() { ZInitLock(&m_lock); }
    ~CZRTWorkQueue() { ZDeleteLock(&m_lock); }
    CZRTWorkQueue(const CZRTWorkQueue&) = delete;
    CZRTWorkQueue& operator=(const CZRTWorkQueue&) = delete;

    // Use these between launches: Reserve empties the queue and makes room, Push adds up to that many items.
    void Reserve(int count);
    void Push(int item);
    // Replaces the content by the items from first to just before end.
    void Fill(int first, int end);

    // For workers; false when the queue is empty.
    bool Pop(int* item);
    void Clear();

private:
    CRITICAL_SECTION m_lock;
    std::vector<int> m_items;
    size_t m_read = 0;
};
