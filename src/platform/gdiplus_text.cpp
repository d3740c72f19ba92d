/*
 * Opens FreeType faces by family and style, reports their metrics, and measures or draws strings
 * with them. A family keeps one face per style for metric questions, while a font owns a separate
 * face set to its size. Measuring and drawing share one walk over the glyphs, which moves each
 * outline to the pen position and hands it to a callback that either grows a box or blends
 * coverage into a bitmap. A face has a single glyph slot, so the callback must finish with a glyph
 * before the next is loaded.
 */
#include <algorithm>
#include <cmath>
#include <functional>

#include "platform/font_face.h"
#include "platform/gdiplus.h"
#include "platform/gdiplus_state.h"

#include FT_TRUETYPE_TABLES_H

static std::unique_ptr<CZFontFace> OpenFace(std::u16string_view family, EZGdiplusFontStyle style) {
    return CZFontFace::Open(family, style & kZGdiplusFontBold, style & kZGdiplusFontItalic,
                            CZFontFace::kZFail);
}

// ---- Families

CZGdiplusFontFamily::CZGdiplusFontFamily(const char16_t* name) : m_name(name) {}
CZGdiplusFontFamily::~CZGdiplusFontFamily() = default;

std::unique_ptr<CZGdiplusFontFamily> CZGdiplusFontFamily::Create(const char16_t* name) {
    if (!IsGdiplusRunning() || !name || !*name) return nullptr;
    std::unique_ptr<CZGdiplusFontFamily> family(new CZGdiplusFontFamily(name));
    // The regular face decides whether the family exists. GetFace later falls back on it without a
    // check, so it must be open in every family that is handed out.
    family->m_faces[kZGdiplusFontRegular] = OpenFace(name, kZGdiplusFontRegular);
    return family->m_faces[kZGdiplusFontRegular] ? std::move(family) : nullptr;
}

// Opens the face of a style at its first use. If that fails, the regular face answers instead, and
// opening is tried again at the next call.
const CZFontFace& CZGdiplusFontFamily::GetFace(EZGdiplusFontStyle style) const {
    if (!m_faces[style]) m_faces[style] = OpenFace(m_name, style);
    return *m_faces[m_faces[style] ? style : kZGdiplusFontRegular];
}

int CZGdiplusFontFamily::GetEmHeight(EZGdiplusFontStyle style) const {
    return GetFace(style).Get()->units_per_EM;
}

int CZGdiplusFontFamily::GetCellAscent(EZGdiplusFontStyle style) const {
    FT_Face face = GetFace(style).Get();
    auto* metrics = static_cast<const TT_OS2*>(FT_Get_Sfnt_Table(face, FT_SFNT_OS2));
    return metrics ? metrics->usWinAscent : face->ascender;
}

int CZGdiplusFontFamily::GetCellDescent(EZGdiplusFontStyle style) const {
    FT_Face face = GetFace(style).Get();
    auto* metrics = static_cast<const TT_OS2*>(FT_Get_Sfnt_Table(face, FT_SFNT_OS2));
    // FreeType's descender is negative below the baseline, while usWinDescent counts downward as
    // positive. A descender of -400 therefore becomes 400.
    return metrics ? metrics->usWinDescent : -face->descender;
}

// ---- Fonts

CZGdiplusFont::CZGdiplusFont(std::unique_ptr<CZFontFace> face) : m_face(std::move(face)) {}
CZGdiplusFont::~CZGdiplusFont() = default;

std::unique_ptr<CZGdiplusFont> CZGdiplusFont::Create(const CZGdiplusFontFamily& family, float size,
                                                     EZGdiplusFontStyle style) {
    if (!IsGdiplusRunning()) return nullptr;
    // The font gets its own face because SetSize changes it. Unlike GetFace, this has no fallback
    // to the regular style.
    auto face = OpenFace(family.m_name, style);
    if (!face || !face->SetSize(size)) return nullptr;
    return std::unique_ptr<CZGdiplusFont>(new CZGdiplusFont(std::move(face)));
}

// Loads the text glyph by glyph and moves each outline to its place. Positions are in 1/64
// pixel, y pointing up, from the first baseline origin.
static bool ForEachGlyph(const CZFontFace& face, const char16_t* text, int length, bool gridFit,
                         FT_Vector origin, const std::function<void(FT_GlyphSlot)>& visit) {
    for (int i = 0; i < length; i++) {
        if (!face.LoadOutline(text[i], gridFit ? FT_LOAD_FORCE_AUTOHINT : FT_LOAD_NO_HINTING)) return false;
        FT_GlyphSlot glyph = face.Get()->glyph;
        FT_Outline_Translate(&glyph->outline, origin.x, origin.y);
        visit(glyph);
        // With grid fitting, the advance is rounded to whole pixels: 100 (about 1.6 pixels)
        // becomes 132 & ~63 = 128, or 2 pixels. Otherwise fractions add up along the line.
        origin.x += gridFit ? (face.GetAdvance() + 32) & ~63 : face.GetAdvance();
    }
    return true;
}

bool CZGdiplusFont::MeasureDriverString(const char16_t* text, int length, bool gridFit,
                                        CZGdiplusRect* out) const {
    if (!IsGdiplusRunning()) return false;

    // The box begins at the origin, or further left if the first glyph extends beyond it.
    FT_BBox ink = {0, 0, 0, 0};
    // Until a glyph with an outline comes, the vertical range is unset, so that the baseline isn't
    // included by mistake. Text of spaces alone gives an empty box at the origin.
    bool isBlank = true;
    auto extend = [&](FT_GlyphSlot glyph) {
        FT_BBox box;
        FT_Outline_Get_CBox(&glyph->outline, &box);
        if (glyph->outline.n_points == 0) return;
        ink.xMin = std::min(ink.xMin, box.xMin);
        ink.xMax = std::max(ink.xMax, box.xMax);
        ink.yMin = isBlank ? box.yMin : std::min(ink.yMin, box.yMin);
        ink.yMax = isBlank ? box.yMax : std::max(ink.yMax, box.yMax);
        isBlank = false;
    };
    // The result is written only on success, with y turned to point down: ink from -128 to 640
    // gives a top of -10 and a height of 12.
    if (!ForEachGlyph(*m_face, text, length, gridFit, {0, 0}, extend)) return false;
    *out = {float(ink.xMin) / 64, float(-ink.yMax) / 64, float(ink.xMax - ink.xMin) / 64,
            float(ink.yMax - ink.yMin) / 64};
    return true;
}

// Blends a colour over one pixel. The alpha is that of the colour times the coverage, in 255ths.
static void BlendPixel(uint8_t* pixel, bool hasAlpha, uint32_t color, int alpha) {
    // The weight left to the old pixel; without an alpha channel it counts as opaque. Alpha 128
    // over a pixel of alpha 100 gives 100 * 127 / 255 = 49, and a total of 177. Dividing by the
    // total keeps the stored colours unmultiplied by alpha.
    const int below = hasAlpha ? pixel[3] * (255 - alpha) / 255 : 255 - alpha;
    const int total = alpha + below;
    if (total == 0) return;
    for (int i = 0; i < 3; i++) {
        const int channel = int(color >> (8 * i) & 255);
        pixel[i] = uint8_t((channel * alpha + pixel[i] * below + total / 2) / total);
    }
    if (hasAlpha) pixel[3] = uint8_t(total);
}

bool CZGdiplusFont::DrawDriverString(CZGdiplusBitmap* bitmap, const char16_t* text, int length,
                                     uint32_t color, float x, float y, bool gridFit) const {
    if (!IsGdiplusRunning() || !bitmap) return false;
    const bool hasAlpha = bitmap->m_format == EZGdiplusPixelFormat::kZARGB32;
    const int pixelSize = hasAlpha ? 4 : 3;
    const int colorAlpha = int(color >> 24);

    auto draw = [&](FT_GlyphSlot glyph) {
        // Blank glyphs such as spaces have no outline to render, but still advance the pen.
        if (glyph->outline.n_points == 0 || FT_Render_Glyph(glyph, FT_RENDER_MODE_NORMAL) != 0) return;
        const FT_Bitmap& coverage = glyph->bitmap;
        for (int row = 0; row < int(coverage.rows); row++) {
            // bitmap_top counts up from the bottom row. In a bitmap 100 high with the baseline at
            // y = 20, up is 80; a glyph reaching 10 pixels above the baseline has a bitmap_top of
            // 90 and starts at row 10.
            const int toY = bitmap->m_height - glyph->bitmap_top + row;
            if (toY < 0 || toY >= bitmap->m_height) continue;
            const uint8_t* from = coverage.buffer + row * coverage.pitch;
            uint8_t* to = &bitmap->m_pixels[size_t(toY) * size_t(bitmap->m_stride)];
            for (int column = 0; column < int(coverage.width); column++) {
                const int toX = glyph->bitmap_left + column;
                if (toX < 0 || toX >= bitmap->m_width || from[column] == 0) continue;
                BlendPixel(to + toX * pixelSize, hasAlpha, color, (from[column] * colorAlpha + 127) / 255);
            }
        }
    };

    // In FreeType, y starts at the bottom row.
    float up = float(bitmap->m_height) - y;
    // Starting on a whole pixel, together with the rounded advances, keeps every fitted outline on
    // the pixel grid.
    if (gridFit) {
        x = std::round(x);
        up = std::round(up);
    }
    return ForEachGlyph(*m_face, text, length, gridFit,
                        {FT_Pos(std::lround(x * 64)), FT_Pos(std::lround(up * 64))}, draw);
}
