// Bytes that a scene carries inside its stream, packed with zlib: pixels of pictures, and sounds.
#pragma once

#include <cstddef>
#include <cstdint>

#include "core/aligned_block.h"

// The highest compression ratio of zlib.
constexpr size_t kZTightestPacking = 1032;

// Packs as tightly as possible.
int ZPackBytes(const uint8_t* data, size_t size, CZBufferPtr* packed, size_t* packedSize);

// Unpacks bytes to exactly the given size. A size that is impossible for so few bytes is refused before any
// memory is allocated.
int ZUnpackBytes(const uint8_t* packed, size_t packedSize, size_t size, CZBufferPtr* data);
// The same, into memory that the caller has allocated.
int ZUnpackBytesTo(uint8_t* data, size_t size, const uint8_t* packed, size_t packedSize);
