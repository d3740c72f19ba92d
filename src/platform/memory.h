// Large blocks of memory.
#pragma once

#include <cstddef>
#include <vector>

// Asks the system to back a block with large pages, which makes scattered reads and the first writes faster.
// Call it before the block is first written to. Nothing depends on the answer.
void ZPreferLargePages(void* block, size_t size);

// Makes room in an empty array, on large pages.
template <class T>
void ZReserveLargePages(std::vector<T>* array, size_t count) {
    array->reserve(count);
    ZPreferLargePages(array->data(), array->capacity() * sizeof(T));
}
