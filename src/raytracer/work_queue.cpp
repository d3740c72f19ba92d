/*
 * Gives out numbers in the order they were added. Push takes no lock, so all pushes must be
 * finished before workers call Pop.
 */
#include "raytracer/work_queue.h"

void CZRTWorkQueue::Reserve(int count) {
    CZLockScope lock(&m_lock);
    m_items.clear();
    m_items.reserve(size_t(count));
    m_read = 0;
}

void CZRTWorkQueue::Push(int item) {
    m_items.push_back(item);
}

void CZRTWorkQueue::Fill(int first, int end) {
    Reserve(end - first);
    for (int item = first; item < end; item++) Push(item);
}

bool CZRTWorkQueue::Pop(int* item) {
    CZLockScope lock(&m_lock);
    if (m_read >= m_items.size()) return false;
    *item = m_items[m_read++];
    return true;
}

void CZRTWorkQueue::Clear() {
    CZLockScope lock(&m_lock);
    // Moving the read position to the end is enough to make Pop fail.
    m_read = m_items.size();
}
