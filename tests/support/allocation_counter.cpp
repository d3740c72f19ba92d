/*
 * Puts a counting and limiting layer in front of the C memory functions. A call on a thread
 * without a counter goes straight to the system's function; otherwise a request must first pass
 * Allows, which counts it and may refuse it, while Take and Give keep the number of held bytes up
 * to date. s_active is thread-local and points to the innermost counter, so allocations of other
 * threads are neither counted nor limited.
 */
#include "support/allocation_counter.h"

#include <algorithm>
#include <cerrno>
#include <malloc.h>

// In programs that use a counter, the functions below replace the system's memory functions, and call them.
#ifdef __SANITIZE_ADDRESS__
#define REAL(name) __interceptor_##name
#else
#define REAL(name) __libc_##name
#endif
extern "C" {
void* REAL(malloc)(size_t size);
void* REAL(calloc)(size_t count, size_t size);
void* REAL(realloc)(void* block, size_t size);
void REAL(free)(void* block);
}

static thread_local AllocationCounter* s_active = nullptr;

AllocationCounter::AllocationCounter(size_t limit) : m_outer(s_active), m_limit(limit) {
    s_active = this;
}

AllocationCounter::~AllocationCounter() {
    // Counters must end in the reverse order of their creation and on the same thread, or s_active
    // would point to one that is gone.
    s_active = m_outer;
}

bool AllocationCounter::Allows(size_t size, size_t given) {
    ++m_count;
    m_largest = std::max(m_largest, size);
    // Blocks from before the counter can be freed under it, which makes m_held negative; that must
    // not raise the limit. With a limit of 100, 60 bytes held and 20 given back, a request of 60
    // passes and one of 61 fails.
    const int64_t held = std::max<int64_t>(m_held - int64_t(given), 0);
    if (size <= m_limit && size_t(held) <= m_limit - size) return true;
    ++m_failures;
    errno = ENOMEM;
    return false;
}

void AllocationCounter::Take(void* block) {
    if (block) m_held += int64_t(malloc_usable_size(block));
    m_peak = std::max(m_peak, m_held);
}

void AllocationCounter::Give(void* block) {
    if (block) m_held -= int64_t(malloc_usable_size(block));
}

// The thread sanitizer needs its own functions, so counters count nothing there.
#ifndef __SANITIZE_THREAD__
extern "C" void* malloc(size_t size) noexcept {
    if (!s_active) return REAL(malloc)(size);
    if (!s_active->Allows(size, 0)) return nullptr;
    void* block = REAL(malloc)(size);
    s_active->Take(block);
    return block;
}

extern "C" void* calloc(size_t count, size_t size) noexcept {
    if (!s_active) return REAL(calloc)(count, size);
    // A product that overflows would wrap to a small number, so it counts as SIZE_MAX instead.
    if (!s_active->Allows(size && count > SIZE_MAX / size ? SIZE_MAX : count * size, 0)) return nullptr;
    void* block = REAL(calloc)(count, size);
    s_active->Take(block);
    return block;
}

extern "C" void* realloc(void* block, size_t size) noexcept {
    if (!s_active) return REAL(realloc)(block, size);
    if (!s_active->Allows(size, block ? malloc_usable_size(block) : 0)) return nullptr;
    // The block is measured before the call, since realloc may release it.
    s_active->Give(block);
    void* moved = REAL(realloc)(block, size);
    s_active->Take(moved ? moved : block);
    return moved;
}

extern "C" void free(void* block) noexcept {
    if (s_active) s_active->Give(block);
    REAL(free)(block);
}
#endif

#ifdef __SANITIZE_ADDRESS__
// The sanitizer's own operator new wouldn't call the functions above.
#include <new>
void* operator new(size_t size) {
    for (;;) {
        // malloc may return null for 0 bytes, which would look like a failure here.
        if (void* block = malloc(size ? size : 1)) return block;
        const std::new_handler handler = std::get_new_handler();
        if (!handler) throw std::bad_alloc();
        handler();
    }
}
void* operator new[](size_t size) {
    return operator new(size);
}
void* operator new(size_t size, const std::nothrow_t&) noexcept try {
    return operator new(size);
} catch (...) {
    return nullptr;
}
void* operator new[](size_t size, const std::nothrow_t&) noexcept {
    return operator new(size, std::nothrow);
}
void operator delete(void* block) noexcept {
    free(block);
}
void operator delete[](void* block) noexcept {
    free(block);
}
void operator delete(void* block, size_t) noexcept {
    free(block);
}
void operator delete[](void* block, size_t) noexcept {
    free(block);
}
#endif
