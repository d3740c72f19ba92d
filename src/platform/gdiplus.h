// The system's picture reader and its drawing of anti-aliased text.
//
// Everything fails before GdiplusStartup and after the last GdiplusShutdown.
#pragma once

#include <cstdint>
#include <memory>

struct IStream;

// Each start gives a token for its own shutdown. Only version 1 exists.
bool GdiplusStartup(int version, uintptr_t* token);
void GdiplusShutdown(uintptr_t token);

// 24 bits: blue, green, red. 32 bits: blue, green, red, alpha.
enum class GdiplusPixelFormat { kRGB24, kARGB32 };

constexpr unsigned kGdiplusImageHasAlpha = 2;  // a flag of GetFlags

class GdiplusBitmap {
public:
    // Null when the picture can't be read: GIF (the first frame), BMP, TIFF, JPEG and PNG,
    // the last two also when they are cut short.
    static std::unique_ptr<GdiplusBitmap> FromFile(const char16_t* path);
    static std::unique_ptr<GdiplusBitmap> FromStream(IStream* stream);
    // An empty picture, transparent black.
    static std::unique_ptr<GdiplusBitmap> Create(int width, int height, GdiplusPixelFormat format);

    ~GdiplusBitmap();
    GdiplusBitmap(const GdiplusBitmap&) = delete;
    GdiplusBitmap& operator=(const GdiplusBitmap&) = delete;

    int GetWidth() const { return m_width; }
    int GetHeight() const { return m_height; }
    unsigned GetFlags() const;

    // The whole picture in the wanted format, top row first.
    struct LockedBits {
        int width;
        int height;
        int stride;  // bytes from one row to the next
        const uint8_t* pixels;
    };
    bool LockBits(GdiplusPixelFormat format, LockedBits* out);
    void UnlockBits();

    // Colours are 0xAARRGGBB.
    void Fill(uint32_t color);

private:
    friend class GdiplusFont;
    GdiplusBitmap(int width, int height, GdiplusPixelFormat format);

    int m_width;
    int m_height;
    int m_stride;
    GdiplusPixelFormat m_format;
    std::unique_ptr<uint8_t[]> m_pixels;
    std::unique_ptr<uint8_t[]> m_converted;  // while locked in the other format
};

enum GdiplusFontStyle : int {
    kGdiplusFontRegular = 0,
    kGdiplusFontBold = 1,
    kGdiplusFontItalic = 2,
    kGdiplusFontBoldItalic = 3,
};

class GdiplusFontFamily {
public:
    // Null when the family isn't installed. Families that share the metrics of the
    // common ones stand in for them.
    static std::unique_ptr<GdiplusFontFamily> Create(const char16_t* name);
    ~GdiplusFontFamily();

    // In design units.
    int GetEmHeight(GdiplusFontStyle style) const;
    int GetCellAscent(GdiplusFontStyle style) const;
    int GetCellDescent(GdiplusFontStyle style) const;

private:
    friend class GdiplusFont;
    struct Faces;
    explicit GdiplusFontFamily(std::unique_ptr<Faces> faces);
    std::unique_ptr<Faces> m_faces;
};

struct GdiplusRect {
    float x, y, width, height;
};

class GdiplusFont {
public:
    // The size is the em height in pixels. Null on failure.
    static std::unique_ptr<GdiplusFont> Create(const GdiplusFontFamily& family, float size,
                                               GdiplusFontStyle style);
    ~GdiplusFont();

    // Both place the first glyph's baseline origin and advance from glyph to glyph; gridFit
    // snaps the glyphs to whole pixels. Measuring answers the box of the ink around the
    // origin (0, 0), y pointing down.
    bool MeasureDriverString(const char16_t* text, int length, bool gridFit, GdiplusRect* out) const;
    // Blends the text over the picture.
    bool DrawDriverString(GdiplusBitmap* bitmap, const char16_t* text, int length, uint32_t color, float x,
                          float y, bool gridFit) const;

private:
    struct Face;
    explicit GdiplusFont(std::unique_ptr<Face> face);
    std::unique_ptr<Face> m_face;
};
