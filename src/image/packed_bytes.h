// Bytes that a scene carries inside its stream, packed with zlib: pixels of pictures, and sounds.
#pragma once

#include <cstddef>
#include <cstdint>

#include "core/aligned_block.h"

// zlib turns a byte into no more than this many.
constexpr size_t kZTightestPacking = 1032;

// Packs as tightly as possible.
int ZPackBytes(const uint8_t* data, size_t size, CZBufferPtr* packed, size_t* packedSize);

// Unpacks bytes that must give exactly the size. A size that so few bytes can't hold is refused before any
// memory is taken for it.
int ZUnpackBytes(const uint8_t* packed, size_t packedSize, size_t size, CZBufferPtr* data);
// The same into memory that is there.
int ZUnpackBytesTo(uint8_t* data, size_t size, const uint8_t* packed, size_t packedSize);
