#include "platform/memory.h"

#include <cstdint>
#include <sys/mman.h>

void ZPreferLargePages(void* block, size_t size) {
    // Only whole pages can be requested, and blocks smaller than one large page gain nothing.
    constexpr uintptr_t kPage = 4096, kLargePage = 2 << 20;
    const uintptr_t begin = (uintptr_t(block) + kPage - 1) & ~(kPage - 1);
    const uintptr_t end = (uintptr_t(block) + size) & ~(kPage - 1);
    if (end > begin && end - begin >= kLargePage)
        madvise(reinterpret_cast<void*>(begin), end - begin, MADV_HUGEPAGE);
}
