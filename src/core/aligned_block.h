// Blocks of raw memory.
//
// All manual allocations of the engine go through these functions. When one fails, they run the process's
// out-of-memory handler and try again, like operator new, so none of them returns null.
#pragma once

#include <cstddef>
#include <cstdint>
#include <memory>

void* ZAllocate(size_t size);
void* ZReallocate(void* block, size_t size);
void ZFree(void* block);

// Pixel blocks and encoded image data. They are freed by their owner, which can pass them on.
void ZFreeBuffer(uint8_t* buffer);
struct CZBufferDeleter {
    void operator()(uint8_t* buffer) const { ZFreeBuffer(buffer); }
};
using CZBufferPtr = std::unique_ptr<uint8_t[], CZBufferDeleter>;
CZBufferPtr ZAllocBuffer(size_t size);

// Allocates blocks whose address is a multiple of a power of two; an alignment of 0 or less gives plain
// blocks. Arrays with the same alignment point to one CZAlignment, which they don't own.
class CZAlignment {
public:
    explicit CZAlignment(int alignment = 0) : m_alignment(alignment) {}

    void SetAlignment(int alignment) { m_alignment = alignment; }

    void* Allocate(size_t size) const;
    void Free(void* block) const;

private:
    int m_alignment;
};

// Frees a plain block whose data, count and capacity are stored separately, and zeroes all three.
template <class T>
void ZFreeVectorStorage(T** data, int* count, int* capacity) {
    ZFree(*data);
    *data = nullptr;
    *count = 0;
    *capacity = 0;
}
