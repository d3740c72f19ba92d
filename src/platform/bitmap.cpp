/*
 * Reserves the pixel memory of a bitmap as one zeroed block and describes it by the address of its
 * first row and a signed step from row to row.
 */
#include "platform/bitmap.h"

#include <new>

namespace {

// The longest side of a bitmap, and the most bytes for its pixels.
constexpr int kMaxSide = 1 << 20;
constexpr int64_t kMaxBytes = int64_t(1) << 30;

}  // namespace

std::shared_ptr<CZBitmap> CZBitmap::Create(int width, int height, int bitsPerPixel, bool bottomFirst) {
    if (width <= 0 || height <= 0 || width > kMaxSide || height > kMaxSide) return nullptr;
    if (bitsPerPixel != 1 && bitsPerPixel != 24 && bitsPerPixel != 32) return nullptr;
    const int64_t rowBytes = GetRowBytes(width, bitsPerPixel);
    if (rowBytes * height > kMaxBytes) return nullptr;

    std::shared_ptr<CZBitmap> bitmap(new CZBitmap);
    bitmap->m_memory.reset(new (std::nothrow) BYTE[size_t(rowBytes * height)]());
    if (!bitmap->m_memory) return nullptr;
    BYTE* firstRow = bitmap->m_memory.get();
    // With bottomFirst the first row lies last in memory: 3 by 2 pixels at 24 bits have 12-byte
    // rows, so it starts at byte 12 and the step is -12.
    bitmap->m_pixels = {bottomFirst ? firstRow + rowBytes * (height - 1) : firstRow,
                        ptrdiff_t(bottomFirst ? -rowBytes : rowBytes), width, height, bitsPerPixel};
    return bitmap;
}
