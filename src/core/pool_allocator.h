// Allocates many small pieces of memory from large blocks, and frees them all at once.
//
// Pieces can't be freed individually. A reset invalidates all pieces, but keeps the blocks; only FreeAll and
// the destructor free the memory.
#pragma once

#include <cstddef>

#include "core/aligned_block.h"
#include "core/flex_array.h"

class CZPoolAllocator {
public:
    CZPoolAllocator() = default;
    CZPoolAllocator(const CZPoolAllocator&) = delete;
    CZPoolAllocator& operator=(const CZPoolAllocator&) = delete;
    ~CZPoolAllocator() { FreeAll(); }

    void Init(const CZAlignment& alignment, int blockSizeInKB);

    // A piece of at least size bytes, which starts at a multiple of 8 within its block.
    void* Alloc(size_t size) {
        if (size > m_blockSize) return AllocOversize(size);
        size = (size + 7) & ~size_t(7);
        if (m_used + size > m_blockSize) OpenBlock();
        char* piece = m_current + m_used;
        m_used += size;
        return piece;
    }

    void Reset();
    void FreeAll();

    // In bytes. A block made for a single large piece counts like a normal one, whatever its size.
    size_t GetMemoryFootprint() const;

private:
    // A block for one piece that is larger than the pool's blocks.
    struct OversizeBlock {
        void* memory;
        size_t size;
    };

    void OpenBlock();
    void* AllocOversize(size_t size);

    CZAlignment m_alignment;
    size_t m_blockSize = 0;
    char* m_current = nullptr;
    size_t m_used = 0;
    CZFlexArray<void*> m_usedBlocks;
    CZFlexArray<void*> m_freeBlocks;  // the last one is reused first
    CZFlexArray<OversizeBlock> m_usedOversize;
    CZFlexArray<OversizeBlock> m_freeOversize;
};
