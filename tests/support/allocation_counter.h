// Counts the memory that the calling thread takes while a counter lives, and can make it run out.
//
// Beyond its limit, allocations fail as they do on a full machine: the out-of-memory handler is called,
// or std::bad_alloc thrown. Counters nest; the innermost one counts.
#pragma once

#include <cstddef>
#include <cstdint>

class AllocationCounter {
public:
    explicit AllocationCounter(size_t limit = SIZE_MAX);
    ~AllocationCounter();
    AllocationCounter(const AllocationCounter&) = delete;
    AllocationCounter& operator=(const AllocationCounter&) = delete;

    // The bytes that may be held at once.
    void SetLimit(size_t limit) { m_limit = limit; }

    int GetCount() const { return m_count; }         // allocations asked for, failed ones too
    int GetFailures() const { return m_failures; }   // those that failed
    size_t GetLargest() const { return m_largest; }  // the largest size asked for
    int64_t GetHeld() const { return m_held; }       // taken and not given back yet
    int64_t GetPeak() const { return m_peak; }

    // What the memory functions report.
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
