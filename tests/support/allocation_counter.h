// Counts the memory that the calling thread allocates while the counter exists, and can limit it.
//
// Beyond the limit, allocations fail as if the memory had run out: the out-of-memory handler is called, or
// std::bad_alloc is thrown. Counters can be nested; only the innermost one counts.
#pragma once

#include <cstddef>
#include <cstdint>

class AllocationCounter {
public:
    explicit AllocationCounter(size_t limit = SIZE_MAX);
    ~AllocationCounter();
    AllocationCounter(const AllocationCounter&) = delete;
    AllocationCounter& operator=(const AllocationCounter&) = delete;

    // Limits the number of bytes that are allocated at the same time.
    void SetLimit(size_t limit) { m_limit = limit; }

    int GetCount() const { return m_count; }         // all allocations, including failed ones
    int GetFailures() const { return m_failures; }   // failed allocations
    size_t GetLargest() const { return m_largest; }  // the largest requested size
    int64_t GetHeld() const { return m_held; }       // bytes allocated at present
    int64_t GetPeak() const { return m_peak; }

    // Called by the memory functions.
    bool Allows(size_t size, size_t given);
    void Take(void* block);
    void Give(void* block);

private:
    AllocationCounter* m_outer;
    size_t m_limit;
    int m_count = 0;
    int m_failures = 0;
    size_t m_largest = 0;
    int64_t m_held = 0;
    int64_t m_peak = 0;
};
