// Reads pictures in common formats, and draws anti-aliased text.
//
// Everything fails before GdiplusStartup and after the last GdiplusShutdown.
#pragma once

#include <cstdint>
#include <memory>
#include <string>
#include <vector>

class CZFontFace;
struct IStream;

// Each start returns a token for its own shutdown. The only version is 1.
bool GdiplusStartup(int version, uintptr_t* token);
void GdiplusShutdown(uintptr_t token);

// 24 bits: blue, green, red. 32 bits: blue, green, red, alpha.
enum class EZGdiplusPixelFormat { kZRGB24, kZARGB32 };

constexpr unsigned kZGdiplusImageHasAlpha = 2;  // a flag of GetFlags

class CZGdiplusBitmap {
public:
    // Reads GIF (the first frame), BMP, TIFF, JPEG and PNG, the last two even when the file is truncated.
    // Null when the picture can't be read.
    static std::unique_ptr<CZGdiplusBitmap> FromFile(const char16_t* path);
    static std::unique_ptr<CZGdiplusBitmap> FromStream(IStream* stream);
    // An empty picture, transparent black.
    static std::unique_ptr<CZGdiplusBitmap> Create(int width, int height, EZGdiplusPixelFormat format);

    ~CZGdiplusBitmap();
    CZGdiplusBitmap(const CZGdiplusBitmap&) = delete;
    CZGdiplusBitmap& operator=(const CZGdiplusBitmap&) = delete;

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
    bool LockBits(EZGdiplusPixelFormat format, LockedBits* out);
    void UnlockBits();

    // Colours are 0xAARRGGBB.
    void Fill(uint32_t color);

private:
    friend class CZGdiplusFont;
    friend class CZPictureReader;
    CZGdiplusBitmap(int width, int height, EZGdiplusPixelFormat format);

    int m_width;
    int m_height;
    int m_stride;
    EZGdiplusPixelFormat m_format;
    std::vector<uint8_t> m_pixels;
    std::vector<uint8_t> m_converted;  // while locked in another format
};

enum EZGdiplusFontStyle : int {
    kZGdiplusFontRegular = 0,
    kZGdiplusFontBold = 1,
    kZGdiplusFontItalic = 2,
    kZGdiplusFontBoldItalic = 3,
};

class CZGdiplusFontFamily {
public:
    // Null when the family isn't installed. Common families can be replaced by others with the same metrics.
    static std::unique_ptr<CZGdiplusFontFamily> Create(const char16_t* name);
    ~CZGdiplusFontFamily();

    // In design units.
    int GetEmHeight(EZGdiplusFontStyle style) const;
    int GetCellAscent(EZGdiplusFontStyle style) const;
    int GetCellDescent(EZGdiplusFontStyle style) const;

private:
    friend class CZGdiplusFont;
    explicit CZGdiplusFontFamily(const char16_t* name);
    const CZFontFace& GetFace(EZGdiplusFontStyle style) const;

    std::u16string m_name;
    mutable std::unique_ptr<CZFontFace> m_faces[4];  // by style, opened on demand
};

struct CZGdiplusRect {
    float x, y, width, height;
};

class CZGdiplusFont {
public:
    // The size is the em height in pixels. Null on failure.
    static std::unique_ptr<CZGdiplusFont> Create(const CZGdiplusFontFamily& family, float size,
                                                 EZGdiplusFontStyle style);
    ~CZGdiplusFont();

    // Both place the glyphs side by side on a baseline; gridFit snaps them to whole pixels. Measuring starts
    // the baseline at (0, 0), and returns the box of the ink, with y pointing down.
    bool MeasureDriverString(const char16_t* text, int length, bool gridFit, CZGdiplusRect* out) const;
    // Blends the text over the picture.
    bool DrawDriverString(CZGdiplusBitmap* bitmap, const char16_t* text, int length, uint32_t color, float x,
                          float y, bool gridFit) const;

private:
    explicit CZGdiplusFont(std::unique_ptr<CZFontFace> face);
    std::unique_ptr<CZFontFace> m_face;
};
