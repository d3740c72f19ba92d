/*
 * Decodes pictures with GDI+ into packed RGB or RGBA rows, bottom row first. The file and the
 * stream function each open a bitmap and hand it to one shared conversion, which locks the bits,
 * copies them and finds the range of alpha. The results are written only on success; a failure is
 * reported by the status alone.
 */
#include "image/fallback_decoder.h"

#include <algorithm>
#include <cstring>
#include <string>

#include "core/status.h"
#include "image/image_buffer.h"
#include "platform/com/com_ptr.h"
#include "platform/com/stream.h"
#include "platform/gdiplus.h"
#include "platform/text.h"

namespace {

int BitmapToPixels(CZGdiplusBitmap* bitmap, CZDecodedPicture* picture, float* minAlpha, float* maxAlpha) {
    const int width = bitmap->GetWidth(), height = bitmap->GetHeight();
    if (width <= 0 || height <= 0) return kZFailed;
    // The lock format follows from this flag, so that channels is also the number of bytes per
    // locked pixel.
    const bool hasAlpha = (bitmap->GetFlags() & kZGdiplusImageHasAlpha) != 0;
    const size_t channels = hasAlpha ? 4 : 3;

    CZGdiplusBitmap::LockedBits bits;
    if (!bitmap->LockBits(hasAlpha ? EZGdiplusPixelFormat::kZARGB32 : EZGdiplusPixelFormat::kZRGB24, &bits))
        return kZFailed;
    // The loops below rely on the locked area having exactly this size. Once the lock has
    // succeeded, each way out must unlock.
    if (bits.width != width || bits.height != height || !bits.stride || !bits.pixels) {
        bitmap->UnlockBits();
        return kZFailed;
    }

    // From the bottom row to the top one, with red and blue swapped.
    CZBufferPtr pixels = ZAllocBuffer(size_t(width) * size_t(height) * channels);
    uint8_t* out = pixels.get();
    // The range starts inverted, so the first alpha value sets both ends.
    uint8_t lowest = 255, highest = 0;
    for (int row = height - 1; row >= 0; --row) {
        // Each row is addressed through the stride, because locked rows can be padded: 5 RGB
        // pixels take 15 bytes, but the next row starts after 16.
        const uint8_t* in = bits.pixels + ptrdiff_t(bits.stride) * row;
        for (int x = 0; x < width; ++x, in += channels, out += channels) {
            // GDI+ stores blue first in memory.
            out[0] = in[2];
            out[1] = in[1];
            out[2] = in[0];
            if (!hasAlpha) continue;
            out[3] = in[3];
            lowest = std::min(lowest, in[3]);
            highest = std::max(highest, in[3]);
        }
    }
    bitmap->UnlockBits();

    *picture = {std::move(pixels), width, height, hasAlpha ? kZPixelRGBA : kZPixelRGB};
    *minAlpha = hasAlpha ? float(lowest) / 255 : 1;
    *maxAlpha = hasAlpha ? float(highest) / 255 : 1;
    return kZDone;
}

}  // namespace

uintptr_t ZGdiplusStartup() {
    uintptr_t token = 0;
    GdiplusStartup(1, &token);
    return token;
}

void ZGdiplusShutdown(uintptr_t token) {
    GdiplusShutdown(token);
}

int ZDecodeGdiplusFile(const char* path, CZDecodedPicture* picture, float* minAlpha, float* maxAlpha) {
    const int length = int(strlen(path));
    // A path never needs more UTF-16 units than it has bytes. If it needs fewer, the remaining
    // units stay NUL and end the string early.
    std::u16string widePath(size_t(length), u'\0');
    MultiByteToWideChar(CP_THREAD_ACP, path, length, widePath.data(), length);
    const auto bitmap = CZGdiplusBitmap::FromFile(widePath.c_str());
    return bitmap ? BitmapToPixels(bitmap.get(), picture, minAlpha, maxAlpha) : kZFailed;
}

int ZDecodeGdiplusStream(const uint8_t* data, size_t size, CZDecodedPicture* picture, float* minAlpha,
                         float* maxAlpha) {
    // The stream frees its block.
    CZComPtr<IStream> stream;
    ULONG written = 0;
    // Write takes a 32-bit count, so larger data is refused before the cast could cut it. Writing
    // leaves the position at the end; without the seek, the decoder would find nothing to read.
    if (size > UINT32_MAX || CreateStreamOnHGlobal(nullptr, true, stream.Receive()) < 0 ||
        stream->Write(data, ULONG(size), &written) < 0 || written < size ||
        stream->Seek(0, STREAM_SEEK_SET, nullptr) < 0)
        return kZFailed;
    const auto bitmap = CZGdiplusBitmap::FromStream(stream.Get());
    return bitmap ? BitmapToPixels(bitmap.get(), picture, minAlpha, maxAlpha) : kZFailed;
}
