// Blocks of raw memory.
//
// Every block that the engine takes by hand comes from here: a failed allocation runs the process's
// out-of-memory handler and tries again, as operator new does, so none of these answers null.
#pragma once

#include <cstddef>
#include <cstdint>
#include <memory>

void* ZAllocate(size_t size);
void* ZReallocate(void* block, size_t size);
void ZFree(void* block);

// Pixel blocks and encoded image data that are handed from one owner to the next.
uint8_t* ZAllocBuffer(uint8_t** buffer, size_t size);
void ZFreeBuffer(uint8_t** buffer);

// Owns such a block; release() hands it on.
struct CZBufferDeleter {
    void operator()(uint8_t* buffer) const { ZFree(buffer); }
};
using CZBufferPtr = std::unique_ptr<uint8_t[], CZBufferDeleter>;
inline CZBufferPtr ZMakeBuffer(size_t size) {
    return CZBufferPtr(static_cast<uint8_t*>(ZAllocate(size)));
}

// Hands out blocks whose address is a multiple of a power of two; an alignment of 0 or less means
// plain blocks. Arrays that share one alignment point to one record and don't own it.
class CZAlignment {
public:
    explicit CZAlignment(int alignment = 0) : m_alignment(alignment) {}

    int GetAlignment() const { return m_alignment; }
    void SetAlignment(int alignment) { m_alignment = alignment; }

    void* Allocate(size_t size) const;
    void Free(void* block) const;

private:
    int m_alignment;
};

// Frees a plain block that is kept as data, count and capacity, and zeroes the three.
template <class T>
void ZFreeVectorStorage(T** data, int* count, int* capacity) {
    ZFree(*data);
    *data = nullptr;
    *count = 0;
    *capacity = 0;
}
