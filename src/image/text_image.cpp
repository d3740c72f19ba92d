/*
 * Renders text with GDI+ into a tightly packed pixel buffer whose first row is the bottom one. Set
 * stores the font settings and passes the text to SetText, which drops the old picture and calls
 * Render when the text differs from the stored one. Render measures first, then draws into a
 * bitmap and copies its rows. Rotate90 works on the finished pixels and moves the baseline point
 * along with them.
 */
#include "image/text_image.h"

#include <algorithm>
#include <cmath>
#include <cstring>
#include <string>

#include "core/status.h"
#include "platform/gdiplus.h"
#include "platform/text.h"

namespace {

constexpr uint32_t kWhite = 0xFFFFFFFF;
constexpr uint32_t kBlack = 0xFF000000;
constexpr uint32_t kTransparent = 0;

// Larger than any screen needs. Without a limit, a stream could request any amount of memory.
constexpr int kLargestFontPixels = 4096;
// Counted in pixels: 16777216, which a float holds exactly.
constexpr float kLargestPicture = 1 << 24;

// The system's settings for a style, and how far its glyphs extend to the right.
struct StyleRule {
    EZGdiplusFontStyle style;
    float overhang;
};

// Styles without a case of their own are drawn as regular. Render turns the overhang into extra
// columns, in proportion to the font size.
StyleRule GetStyleRule(int style) {
    switch (style) {
        case kZTextItalic:
            return {kZGdiplusFontItalic, 1.0f};
        case kZTextBold:
            return {kZGdiplusFontBold, 0.7f};
        case kZTextBoldItalic:
            return {kZGdiplusFontBoldItalic, 1.2f};
        default:
            return {kZGdiplusFontRegular, 0};
    }
}

// Provides one UTF-16 unit for each byte, then cuts the string to the count that was converted. A
// count of 0 gives an empty string.
std::u16string WidenText(const CZString& text) {
    std::u16string wide(size_t(text.GetLength()), u'\0');
    wide.resize(size_t(
        MultiByteToWideChar(CP_THREAD_ACP, text.c_str(), text.GetLength(), wide.data(), text.GetLength())));
    return wide;
}

// The family of that name, or the first common one that is installed.
std::unique_ptr<CZGdiplusFontFamily> FindFamily(const std::u16string& name) {
    auto family = CZGdiplusFontFamily::Create(name.c_str());
    for (const char16_t* common :
         {u"Microsoft Sans Serif", u"Arial", u"Tahoma", u"Times New Roman", u"Courier New"}) {
        // Tested before each attempt, so the first family that can be created wins. The result is
        // null only if the named one and all the common ones fail.
        if (family) break;
        family = CZGdiplusFontFamily::Create(common);
    }
    return family;
}

}  // namespace

int CZTextImage::Set(const char* fontName, int style, int size, const char* text, int pixelType) {
    m_fontName = fontName;
    m_style = style;
    m_size = size;
    // Any type other than RGB becomes RGBA, so the rest of the class has just two formats to
    // handle.
    m_pixelType = pixelType == kZPixelRGB ? kZPixelRGB : kZPixelRGBA;
    return SetText(text);
}

// The preset is only compared with the limit; each accepted number selects the same regular font
// of size 8.
int CZTextImage::Reset(int preset, const char* text) {
    constexpr int kLastPreset = 5;
    if (preset > kLastPreset) return kZUnknownCommand;
    return Set("", kZTextRegular, 8, text, kZPixelRGBA);
}

int CZTextImage::SetText(const char* text) {
    if (m_text.EqualsText(text)) return kZNothingToDo;
    const CZString kept = text;  // text may point into m_text
    ClearPixels();
    m_text = kept;
    const int status = Render();
    // Render sets the size before it creates the bitmap. If a later step fails, the size must go
    // back to 0, so that it doesn't describe pixels that don't exist.
    if (ZFailed(status)) {
        m_pixels.reset();
        m_width = 0;
        m_height = 0;
    }
    return status;
}

void CZTextImage::ClearPixels() {
    m_text.Clear();
    m_pixels.reset();
    m_width = 0;
    m_height = 0;
    m_baselineX = 0;
    m_baselineY = 0;
    m_ascent = 0;
}

// Style, size and pixel type stay as they are.
void CZTextImage::Clear() {
    ClearPixels();
    m_fontName.Clear();
}

int CZTextImage::Render() {
    if (!m_text.HasText()) return kZNothingToDo;
    const std::u16string text = WidenText(m_text);
    const bool hasAlpha = m_pixelType == kZPixelRGBA;
    const StyleRule rule = GetStyleRule(m_style);

    // The font, at 96 pixels an inch.
    const int fontPixels = int(std::min<int64_t>(int64_t(m_size) * 96 / 72, kLargestFontPixels + 1));
    // Size 8 gives 8 * 96 / 72 = 10 pixels, and 3072 is the largest size that passes. Larger ones
    // were cut to 4097 before the conversion to int, so they can't wrap into the valid range.
    if (fontPixels <= 0 || fontPixels > kLargestFontPixels) return kZFailed;
    const auto family = FindFamily(WidenText(m_fontName));
    const auto font = family ? CZGdiplusFont::Create(*family, float(fontPixels), rule.style) : nullptr;
    if (!font) return kZFailed;

    // The width is that of the visible pixels, the height that of the font.
    constexpr int kSmallestPlainSize = 8;
    const bool gridFit = m_size < kSmallestPlainSize;
    CZGdiplusRect ink = {};
    if (!font->MeasureDriverString(text.data(), int(text.size()), gridFit, &ink)) return kZFailed;
    // Converts the font's design units to pixels. With 2048 units to the em and 10 font pixels, an
    // ascent of 1900 units is 9.28 pixels, rounded up to 10.
    const float scale = float(fontPixels) / float(family->GetEmHeight(rule.style));
    const int ascent = int(std::ceil(float(family->GetCellAscent(rule.style)) * scale));
    const int descent = int(std::ceil(float(family->GetCellDescent(rule.style)) * scale));
    // Italic text of size 12 gets 12 * 1.0 / 3 - 2.66 = 1.34, so 2 more columns; regular text gets
    // none.
    const int overhang = int(std::ceil(std::max(0.0f, float(m_size) * rule.overhang / 3 - 2.66f)));
    // Written as a negation so that a NaN width is refused too.
    if (!(ink.width * float(ascent + descent) <= kLargestPicture)) return kZFailed;
    m_width = int(std::ceil(ink.width)) + overhang;
    m_height = ascent + descent;
    m_baselineX = 0;
    // Counted from the bottom row, like the rows of m_pixels.
    m_baselineY = descent;
    m_ascent = ascent;
    constexpr float kNoInk = 1.1920929e-7f;
    // Text without visible pixels gets no buffer: m_pixels stays null, and Rotate90 then does
    // nothing.
    if (ink.width <= kNoInk || ink.height <= kNoInk) return kZNothingToDo;

    // Draw it.
    const auto format = hasAlpha ? EZGdiplusPixelFormat::kZARGB32 : EZGdiplusPixelFormat::kZRGB24;
    const auto bitmap = CZGdiplusBitmap::Create(m_width, m_height, format);
    if (!bitmap) return kZFailed;
    // With alpha, white glyphs go on a transparent ground; without it, black ones go on white.
    bitmap->Fill(hasAlpha ? kTransparent : kWhite);
    // This position counts from the top. With an ascent of 10 and a descent of 3, row 9 of 13 is
    // row 3 from the bottom, which is m_baselineY.
    if (!font->DrawDriverString(bitmap.get(), text.data(), int(text.size()), hasAlpha ? kWhite : kBlack, 0,
                                float(ascent - 1), gridFit))
        return kZFailed;

    // Copy it from the bottom row up. All colours are grey, so the order of the channels doesn't matter.
    CZGdiplusBitmap::LockedBits bits;
    if (!bitmap->LockBits(format, &bits)) return kZFailed;
    // The rows of m_pixels have no padding, while the bitmap's stride may be larger than a row, so
    // each row is copied separately.
    const size_t rowSize = size_t(m_width) * size_t(ZPixelTypeChannelCount(m_pixelType));
    m_pixels = ZAllocBuffer(rowSize * size_t(m_height));
    uint8_t* row = m_pixels.get();
    for (int y = m_height - 1; y >= 0; --y, row += rowSize)
        memcpy(row, bits.pixels + ptrdiff_t(bits.stride) * y, rowSize);
    bitmap->UnlockBits();
    return kZDone;
}

void CZTextImage::Rotate90(bool clockwise) {
    if (!m_pixels || m_width <= 0 || m_height <= 0) return;
    const size_t width = size_t(m_width), height = size_t(m_height);
    const size_t channels = size_t(ZPixelTypeChannelCount(m_pixelType));
    CZBufferPtr turned = ZAllocBuffer(width * height * channels);
    const uint8_t* pixel = m_pixels.get();
    for (size_t y = 0; y < height; ++y) {
        for (size_t x = 0; x < width; ++x, pixel += channels) {
            // Row 0 is the bottom one. In a picture 3 wide and 2 high, the bottom right pixel (2,
            // 0) moves clockwise to (0, 0), the bottom left. The new rows are height pixels long,
            // hence the factor in the offset below.
            const size_t newX = clockwise ? y : height - 1 - y;
            const size_t newY = clockwise ? width - 1 - x : x;
            memcpy(turned.get() + (newY * height + newX) * channels, pixel, channels);
        }
    }
    m_pixels = std::move(turned);

    // The baseline point moves with its pixel.
    const int x = m_baselineX, y = m_baselineY;
    // These formulas need the old width and height, so the swap has to come last.
    m_baselineX = clockwise ? y : m_height - 1 - y;
    m_baselineY = clockwise ? m_width - 1 - x : x;
    std::swap(m_width, m_height);
}
