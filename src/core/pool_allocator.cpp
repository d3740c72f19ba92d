/*
 * Hands out pieces from a current block and moves blocks between a used and a free list, so that
 * later rounds reuse them. The current block is in neither list, which is why it is handled
 * separately wherever blocks are counted or freed. Init has to come before normal use, because it
 * sets the block size and allocates the first block.
 */
#include "core/pool_allocator.h"

#include <algorithm>

void CZPoolAllocator::Init(const CZAlignment& alignment, int blockSizeInKB) {
    // Must come before the alignment is replaced, since the old blocks are freed through the old
    // one.
    FreeAll();
    m_alignment = alignment;
    m_blockSize = size_t(std::max(1, blockSizeInKB)) * 1024;
    m_usedBlocks.Reserve(32);
    m_freeBlocks.Reserve(32);
    m_current = static_cast<char*>(m_alignment.Allocate(m_blockSize));
}

void CZPoolAllocator::OpenBlock() {
    m_usedBlocks.Add(m_current);
    int free = m_freeBlocks.GetCount();
    if (free > 0) {
        m_current = static_cast<char*>(m_freeBlocks[free - 1]);
        m_freeBlocks.RemoveAt(free - 1);
    } else {
        m_current = static_cast<char*>(m_alignment.Allocate(m_blockSize));
    }
    m_used = 0;
}

void* CZPoolAllocator::AllocOversize(size_t size) {
    // The smallest block of an earlier round that is large enough.
    int best = -1;
    for (int i = 0; i < m_freeOversize.GetCount(); i++) {
        size_t candidate = m_freeOversize[i].size;
        if (candidate >= size && (best < 0 || candidate < m_freeOversize[best].size)) best = i;
    }
    OversizeBlock block;
    if (best >= 0) {
        // The block keeps its full size in the record, even for a smaller piece, so a later round
        // can use it all.
        block = m_freeOversize[best];
        m_freeOversize.RemoveAt(best);
    } else {
        block = {m_alignment.Allocate(size), size};
    }
    m_usedOversize.Add(block);
    return block.memory;
}

void CZPoolAllocator::Reset() {
    m_freeBlocks.Reserve(m_usedBlocks.GetCount());
    for (void* block : m_usedBlocks) m_freeBlocks.Add(block);
    m_usedBlocks.RemoveAll();
    m_freeOversize.Reserve(m_usedOversize.GetCount());
    for (const OversizeBlock& block : m_usedOversize) m_freeOversize.Add(block);
    m_usedOversize.RemoveAll();
    m_used = 0;
}

void CZPoolAllocator::FreeAll() {
    // Moves the used blocks to the free lists, so only those need walking.
    Reset();
    for (void* block : m_freeBlocks) m_alignment.Free(block);
    m_freeBlocks.Free();
    for (const OversizeBlock& block : m_freeOversize) m_alignment.Free(block.memory);
    m_freeOversize.Free();
    if (m_current) m_alignment.Free(m_current);
    m_current = nullptr;
    m_blockSize = 0;
}

size_t CZPoolAllocator::GetMemoryFootprint() const {
    int blocks = m_usedBlocks.GetCount() + m_freeBlocks.GetCount() + m_usedOversize.GetCount() +
                 m_freeOversize.GetCount() + (m_current ? 1 : 0);
    return size_t(blocks) * m_blockSize;
}
