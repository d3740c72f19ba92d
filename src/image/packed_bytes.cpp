#include "image/packed_bytes.h"

#include <zlib.h>

#include "core/status.h"

int ZPackBytes(const uint8_t* data, size_t size, CZBufferPtr* packed, size_t* packedSize) {
    uLongf used = compressBound(size);
    CZBufferPtr room = ZMakeBuffer(used);
    if (compress2(room.get(), &used, data, size, Z_BEST_COMPRESSION) != Z_OK) return kZFailed;
    *packed = std::move(room);
    *packedSize = used;
    return kZDone;
}

int ZUnpackBytes(const uint8_t* packed, size_t packedSize, size_t size, CZBufferPtr* data) {
    if (size == 0 || size / kZTightestPacking > packedSize) return kZFailed;
    CZBufferPtr bytes = ZMakeBuffer(size);
    uLongf unpacked = size;
    if (uncompress(bytes.get(), &unpacked, packed, packedSize) != Z_OK || unpacked != size) return kZFailed;
    *data = std::move(bytes);
    return kZDone;
}
