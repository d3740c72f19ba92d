/*
 * Keeps one owned block of pixels together with its size and type, and passes it on for scaling,
 * encoding and saving. Pixels either arrive as a finished block, which is taken over, or are
 * copied from a source into a block that is reused when possible. Size, type and the loaded flag
 * are set along with the pixels, so they must be changed together.
 */
#include "image/image_buffer.h"

#include <cstring>

#include "core/engine_string.h"
#include "core/paths.h"
#include "core/status.h"
#include "image/image_scaler.h"
#include "image/jpeg_codec.h"
#include "image/png_codec.h"

int ZPixelTypeChannelCount(int type) {
    // Indexed by the type code. Code 1 has three channels here, yet ZIsBufferType refuses it.
    constexpr int kChannels[] = {-1, 3, 3, 4, 1, 1, 1, 1, 1, 2, 3};
    return type >= 0 && type <= kZPixelThreeChannels ? kChannels[type] : -1;
}

bool ZPixelTypeHasAlpha(int type) {
    return type == kZPixelRGBA || type == kZPixelAlpha || type == kZPixelLuminanceAlpha;
}

bool ZIsBufferType(int type) {
    return type >= kZPixelRGB && type <= kZPixelThreeChannels;
}

void CZImageBuffer::Clear() {
    m_pixels.reset();
    m_width = 0;
    m_height = 0;
    m_type = kZPixelNone;
    m_loaded = false;
}

void CZImageBuffer::SetPixels(CZBufferPtr pixels, int width, int height, int type) {
    // The block arrives by value, so it is freed when the arguments are refused. Its size can't be
    // checked here: it must hold width * height pixels of the type.
    if (!pixels || width <= 0 || height <= 0 || !ZIsBufferType(type)) return;
    m_pixels = std::move(pixels);
    m_width = width;
    m_height = height;
    m_type = type;
    m_loaded = true;
}

void CZImageBuffer::Allocate(const uint8_t* source, int width, int height, int type, bool flipRows,
                             bool padRows) {
    if (!source || width <= 0 || height <= 0 || !ZIsBufferType(type)) return;
    size_t stride = size_t(width) * size_t(ZPixelTypeChannelCount(type));
    // Rounds up to a multiple of 4: 5 RGB pixels take 15 bytes, and 16 with padding.
    if (padRows) stride = (stride + 3) / 4 * 4;
    const size_t size = stride * size_t(height);

    // Keep a block that is large enough.
    const size_t present = m_loaded && m_pixels
                               ? size_t(m_width) * size_t(m_height) * size_t(ZPixelTypeChannelCount(m_type))
                               : 0;
    // The present size is derived from the current picture, not from the allocation. After a
    // smaller picture went into a large block, the block counts as small and may be replaced
    // sooner than necessary.
    if (present < size) {
        Clear();
        m_pixels = ZAllocBuffer(size);
    }
    m_width = width;
    m_height = height;
    m_type = type;
    m_loaded = true;

    if (!flipRows) {
        memcpy(m_pixels.get(), source, size);
        return;
    }
    // Source row 0 goes to the last row of the buffer; with 3 rows, 0, 1, 2 land in 2, 1, 0.
    for (int row = 0; row < height; ++row)
        memcpy(&m_pixels[stride * size_t(height - 1 - row)], source + stride * size_t(row), stride);
}

int CZImageBuffer::Resize(int width, int height) {
    // Comes before the checks, so resizing an empty buffer to 0 x 0 also succeeds.
    if (width == m_width && height == m_height) return kZDone;
    if (width <= 0 || height <= 0) return kZBadArguments;
    if (!m_pixels || m_width <= 0 || m_height <= 0) return kZFailed;

    CZBufferPtr scaled;
    const int status =
        ZScaleWithGDI(m_pixels.get(), m_width, m_height, m_type, false, &scaled, width, height);
    if (ZFailed(status)) return status;
    // Replaced only after success: the scaler reads the old block, and a failure leaves the
    // picture as it was.
    m_pixels = std::move(scaled);
    m_width = width;
    m_height = height;
    return kZDone;
}

int CZImageBuffer::EncodeJPEG(int level, CZBufferPtr* data, int* size) const {
    return ZEncodeJPEGToMemory(this, level, data, size);
}

int CZImageBuffer::SaveFile(const char* path, int level) const {
    if (!path) return kZFailed;
    // The comparison ignores case, so ".PNG" selects the PNG writer as well.
    const char* extension = path + ZExtensionOffset(path);
    if (ZCompareStringsNoCase(extension, ".png") == 0) return ZWritePNGFile(this, path);
    if (ZCompareStringsNoCase(extension, ".jpg") == 0) return ZSaveJPEGFile(this, level, path);
    return kZFailed;
}
