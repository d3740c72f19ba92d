/*
 * Turns memory requests into calls of realloc. A failed request runs the installed new-handler and
 * is repeated, and without a handler it throws. Aligned blocks are larger plain blocks with the
 * plain address hidden in front, so they must go back through CZAlignment::Free while the
 * alignment is still positive.
 */
#include "core/aligned_block.h"

#include <cstdlib>
#include <cstring>
#include <new>

#include "platform/memory.h"

void* ZReallocate(void* block, size_t size) {
    for (;;) {
        // Ask for at least one byte, so that null always means failure.
        if (void* moved = realloc(block, size ? size : 1)) {
            ZPreferLargePages(moved, size);
            return moved;
        }
        const std::new_handler handler = std::get_new_handler();
        if (!handler) throw std::bad_alloc();
        handler();
    }
}

void* ZAllocate(size_t size) {
    return ZReallocate(nullptr, size);
}

void ZFree(void* block) {
    free(block);
}

CZBufferPtr ZAllocBuffer(size_t size) {
    return CZBufferPtr(static_cast<uint8_t*>(ZAllocate(size)));
}

void ZFreeBuffer(uint8_t* buffer) {
    ZFree(buffer);
}

void* CZAlignment::Allocate(size_t size) const {
    if (m_alignment <= 0) return ZAllocate(size);

    // The address of the plain block is stored just before the aligned one.
    const size_t room = size_t(m_alignment) + sizeof(void*);
    // Saturating keeps a huge size from wrapping round to a small block.
    void* plain = ZAllocate(size > SIZE_MAX - room ? SIZE_MAX : size + room);
    // With alignment 16 and 8-byte pointers, room is 24: a plain block at 0x1008 gives 0x1020, and
    // its address is kept at 0x1018.
    const uintptr_t aligned = (reinterpret_cast<uintptr_t>(plain) + room) & ~(uintptr_t(m_alignment) - 1);
    char* block = static_cast<char*>(plain) + (aligned - reinterpret_cast<uintptr_t>(plain));
    memcpy(block - sizeof(void*), &plain, sizeof(void*));
    return block;
}

void CZAlignment::Free(void* block) const {
    if (m_alignment > 0 && block) memcpy(&block, static_cast<char*>(block) - sizeof(void*), sizeof(void*));
    ZFree(block);
}
