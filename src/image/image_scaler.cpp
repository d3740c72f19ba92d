/*
 * Scales pictures through GDI: the source rows are padded if necessary, the centred crop is
 * stretched onto a bitmap compatible with the screen, and the result is read back and packed.
 * Errors after the first GDI call travel in a status instead of an early return, so that all
 * handles are released in one place at the end. The caller's buffer is replaced only on success.
 */
#include "image/image_scaler.h"

#include <algorithm>
#include <cstring>
#include <memory>

#include "core/status.h"
#include "image/image_buffer.h"
#include "platform/gdi.h"

namespace {

// The part of a picture that has the shape of the new one.
struct Crop {
    // In pixels of the source picture.
    int x, y, width, height;
};

Crop CropToShape(int width, int height, int newWidth, int newHeight) {
    const float shape = float(newWidth) / float(newHeight);
    // The source is wider than the new shape, so the sides are cut: 400 x 300 for 100 x 100 has
    // shape 1 and keeps 300 columns from x = 50.
    if (float(width) / float(height) > shape) {
        // Truncation can give 0 for extreme shapes, and float rounding could exceed the source;
        // the clamp keeps the crop inside the picture and not empty.
        const int cropWidth = std::clamp(int(float(height) * shape), 1, width);
        return {(width - cropWidth) / 2, 0, cropWidth, height};
    }
    // The other case cuts above and below: 300 x 400 for 100 x 100 keeps 300 rows from y = 50.
    const int cropHeight = std::clamp(int(float(width) / shape), 1, height);
    return {0, (height - cropHeight) / 2, width, cropHeight};
}

// A header with a palette of greys, for pixels with one channel.
struct PictureInfo {
    // BITMAPINFO has room for one colour only. The next member adds the other 255 and must follow
    // directly, since GDI reads the palette as one array behind the header.
    BITMAPINFO info = {};
    RGBQUAD moreColors[255] = {};

    PictureInfo(int width, int height, int channels) {
        info.bmiHeader.biSize = sizeof(BITMAPINFOHEADER);
        info.bmiHeader.biWidth = width;
        // A positive height means that the bottom row comes first.
        info.bmiHeader.biHeight = height;
        info.bmiHeader.biPlanes = 1;
        info.bmiHeader.biBitCount = WORD(channels * 8);
        info.bmiHeader.biCompression = BI_RGB;
        auto* colors = reinterpret_cast<RGBQUAD*>(reinterpret_cast<char*>(this) + sizeof(BITMAPINFOHEADER));
        for (int i = 0; i < 256; ++i) colors[i] = {BYTE(i), BYTE(i), BYTE(i), 0};
    }
};

// Copies a picture to rows of another size; additional bytes are 0.
CZBufferPtr CopyRows(const uint8_t* pixels, size_t stride, size_t newStride, int height) {
    CZBufferPtr copy = ZAllocBuffer(newStride * size_t(height));
    // Serves both directions: from 15 to 16 bytes a zero is added to each row, from 16 to 15 the
    // padding is dropped.
    const size_t used = std::min(stride, newStride);
    for (size_t row = 0; row < size_t(height); ++row) {
        memcpy(copy.get() + row * newStride, pixels + row * stride, used);
        memset(copy.get() + row * newStride + used, 0, newStride - used);
    }
    return copy;
}

size_t AlignRow(size_t size) {
    return (size + 3) / 4 * 4;
}

int Stretch(HDC context, const uint8_t* pixels, int width, int height, int channels, HBITMAP bitmap,
            int newWidth, int newHeight) {
    SetStretchBltMode(context, HALFTONE);
    // GDI asks for the brush origin to be set again after choosing HALFTONE, or the brush pattern
    // can be misaligned.
    SetBrushOrgEx(context, 0, 0, nullptr);
    const HGDIOBJ previous = SelectObject(context, bitmap);
    if (!previous) return kZFailed;
    const PictureInfo source(width, height, channels);
    const Crop crop = CropToShape(width, height, newWidth, newHeight);
    const int rows = StretchDIBits(context, 0, 0, newWidth, newHeight, crop.x, crop.y, crop.width,
                                   crop.height, pixels, &source.info, DIB_RGB_COLORS, SRCCOPY);
    // The bitmap must leave the context before GetDIBits reads it and before it is deleted.
    SelectObject(context, previous);
    // StretchDIBits returns the number of rows copied, so 0 or a negative value is a failure.
    return rows > 0 ? kZDone : kZFailed;
}

}  // namespace

int ZScaleWithGDI(const uint8_t* pixels, int width, int height, int type, bool rowsAligned,
                  CZBufferPtr* newPixels, int newWidth, int newHeight) {
    const int channels = ZPixelTypeChannelCount(type);
    if (channels < 0) return kZFailed;

    // The system expects rows padded to 4 bytes.
    const size_t rowSize = size_t(width) * size_t(channels);
    // Declared out here because pixels can point into it until the stretch is done.
    CZBufferPtr aligned;
    if (!rowsAligned && rowSize != AlignRow(rowSize)) {
        aligned = CopyRows(pixels, rowSize, AlignRow(rowSize), height);
        pixels = aligned.get();
    }

    const HDC screen = GetDC(nullptr);
    const HDC context = CreateCompatibleDC(screen);
    // Made from the screen, not from the new memory context, whose initial bitmap is monochrome
    // and would give a monochrome result.
    const HBITMAP bitmap = context ? CreateCompatibleBitmap(screen, newWidth, newHeight) : nullptr;
    int status =
        bitmap ? Stretch(context, pixels, width, height, channels, bitmap, newWidth, newHeight) : kZFailed;

    // Read the result with the same depth, and pack its rows.
    if (!ZFailed(status)) {
        const size_t newRowSize = size_t(newWidth) * size_t(channels);
        // GetDIBits writes padded rows, so the block needs the padded size even if the packed
        // result is smaller.
        CZBufferPtr scaled = ZAllocBuffer(AlignRow(newRowSize) * size_t(newHeight));
        PictureInfo result(newWidth, newHeight, channels);
        if (GetDIBits(context, bitmap, 0, UINT(newHeight), scaled.get(), &result.info, DIB_RGB_COLORS) == 0)
            status = kZFailed;
        else if (newRowSize != AlignRow(newRowSize))
            scaled = CopyRows(scaled.get(), AlignRow(newRowSize), newRowSize, newHeight);
        if (!ZFailed(status)) *newPixels = std::move(scaled);
    }

    // Each handle can be null if an earlier step failed.
    if (bitmap) DeleteObject(bitmap);
    if (context) DeleteDC(context);
    if (screen) ReleaseDC(nullptr, screen);
    return status;
}
