/*
 * Packs with zlib and unpacks with libdeflate; both use the zlib format. The packed bytes don't
 * come with their unpacked size, so the caller has to keep it: unpacking succeeds only with
 * exactly that size.
 */
#include "image/packed_bytes.h"

#include <libdeflate.h>
#include <zlib.h>

#include "core/status.h"

int ZPackBytes(const uint8_t* data, size_t size, CZBufferPtr* packed, size_t* packedSize) {
    // compress2 takes the room from used and replaces it by the length actually written.
    uLongf used = compressBound(size);
    CZBufferPtr room = ZAllocBuffer(used);
    if (compress2(room.get(), &used, data, size, Z_BEST_COMPRESSION) != Z_OK) return kZFailed;
    *packed = std::move(room);
    *packedSize = used;
    return kZDone;
}

int ZUnpackBytes(const uint8_t* packed, size_t packedSize, size_t size, CZBufferPtr* data) {
    // With 100 packed bytes, sizes up to 104231 pass. Dividing, unlike multiplying packedSize,
    // can't overflow.
    if (size == 0 || size / kZTightestPacking > packedSize) return kZFailed;
    CZBufferPtr bytes = ZAllocBuffer(size);
    const int status = ZUnpackBytesTo(bytes.get(), size, packed, packedSize);
    if (!ZFailed(status)) *data = std::move(bytes);
    return status;
}

int ZUnpackBytesTo(uint8_t* data, size_t size, const uint8_t* packed, size_t packedSize) {
    const std::unique_ptr<libdeflate_decompressor, decltype(&libdeflate_free_decompressor)> decompressor(
        libdeflate_alloc_decompressor(), libdeflate_free_decompressor);
    if (!decompressor) return kZFailed;
    // With null for the actual length, libdeflate fails unless the length is exactly size.
    return libdeflate_zlib_decompress(decompressor.get(), packed, packedSize, data, size, nullptr) ==
                   LIBDEFLATE_SUCCESS
               ? kZDone
               : kZFailed;
}
