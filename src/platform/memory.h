// Large blocks of memory.
#pragma once

#include <cstddef>
#include <vector>

// Asks the system to use large pages for a block, which speeds up random reads and the first writes. Call it
// before the first write. It may have no effect.
void ZPreferLargePages(void* block, size_t size);

// Reserves capacity in an empty array, on large pages.
template <class T>
void ZReserveLargePages(std::vector<T>* array, size_t count) {
    array->reserve(count);
    ZPreferLargePages(array->data(), array->capacity() * sizeof(T));
}
