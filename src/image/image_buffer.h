// A block of pixels: decoded pictures, rendered text, frames read back from a viewer.
//
// Rows are stored without gaps. Pictures have their bottom row first, as OpenGL expects; the buffer itself
// doesn't depend on that.
#pragma once

#include <cstddef>
#include <cstdint>

#include "core/aligned_block.h"

// The channels of a pixel, one byte each.
enum EZPixelType : int {
    kZPixelNone = 0,
    kZPixelRGB = 2,
    kZPixelRGBA = 3,
    kZPixelRed = 4,
    kZPixelGreen = 5,
    kZPixelBlue = 6,
    kZPixelAlpha = 7,
    kZPixelLuminance = 8,
    kZPixelLuminanceAlpha = 9,
    kZPixelThreeChannels = 10,
};

// The number of channels for a pixel type; -1 for unknown codes.
int ZPixelTypeChannelCount(int type);
bool ZPixelTypeHasAlpha(int type);
// Whether a buffer can hold such pixels.
bool ZIsBufferType(int type);

// The limit for decoded pictures, above any real one. A small file can claim, and even contain, more pixels.
constexpr int64_t kZMostPixels = int64_t(1) << 28;

// A decoded picture, bottom row first.
struct CZDecodedPicture {
    CZBufferPtr pixels;
    int width = 0;
    int height = 0;
    int type = kZPixelNone;
};

class CZImageBuffer {
public:
    CZImageBuffer() = default;
    virtual ~CZImageBuffer() = default;
    CZImageBuffer(const CZImageBuffer&) = delete;
    CZImageBuffer& operator=(const CZImageBuffer&) = delete;

    virtual void Clear();

    // Bad arguments change nothing.
    void SetPixels(CZBufferPtr pixels, int width, int height, int type);

    // Copies rows of the source. With padRows the rows of source and buffer are padded to 4 bytes.
    void Allocate(const uint8_t* source, int width, int height, int type, bool flipRows, bool padRows);

    // Scales the picture, cropped around its centre to the new shape.
    int Resize(int width, int height);

    // level: 0 best, 1, 2, 3 smallest.
    int EncodeJPEG(int level, CZBufferPtr* data, int* size) const;

    // Writes a ".png" file; any other extension returns -1.
    int SaveFile(const char* path, int level) const;

    const uint8_t* GetPixels() const { return m_pixels.get(); }
    uint8_t* GetPixels() { return m_pixels.get(); }
    int GetWidth() const { return m_width; }
    int GetHeight() const { return m_height; }
    int GetType() const { return m_type; }
    bool IsLoaded() const { return m_loaded; }

protected:
    CZBufferPtr m_pixels;
    int m_width = 0;
    int m_height = 0;
    int m_type = kZPixelNone;
    bool m_loaded = false;
};
