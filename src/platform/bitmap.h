// The bitmaps that device contexts draw on.
#pragma once

#include "platform/gdi_object.h"
#include "platform/surface_hook.h"

class CZDrawSurface;

class CZBitmap : public CZGdiObject {
public:
    // All pixels are 0, and rows are padded to 4 bytes. Null when the size or depth isn't supported.
    static std::shared_ptr<CZBitmap> Create(int width, int height, int bitsPerPixel, bool bottomFirst);

    int GetWidth() const { return m_pixels.width; }
    int GetHeight() const { return m_pixels.height; }
    int GetBitsPerPixel() const { return m_pixels.bitsPerPixel; }
    const CZSurfacePixels& GetPixels() const { return m_pixels; }
    // The first row in memory.
    BYTE* GetMemory() const { return m_memory.get(); }

    // The surface that draws on the bitmap, if any.
    CZDrawSurface* GetSurface() const { return m_surface; }
    void SetSurface(CZDrawSurface* surface) { m_surface = surface; }

private:
    CZBitmap() : CZGdiObject(kZGdiBitmap) {}

    std::unique_ptr<BYTE[]> m_memory;
    CZSurfacePixels m_pixels = {};
    CZDrawSurface* m_surface = nullptr;
};

// Bytes of a row that is padded to 4 bytes.
constexpr int64_t GetRowBytes(int64_t width, int bitsPerPixel) {
    return (width * bitsPerPixel + 31) / 32 * 4;
}
