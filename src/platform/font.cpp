/*
 * Creates fonts as GDI objects and writes glyph outlines as the byte records declared in the
 * header. CreateFontIndirectA opens a CZFontFace, sets its size and registers it in a CZGdiFont.
 * GetGlyphOutlineA takes the selected font, loads the glyph into the face's slot and lets
 * CZOutlineWriter turn it into contours. The writer collects everything in memory first, so the
 * size is known before the caller's buffer is touched.
 */
#include "platform/font.h"

#include <cmath>
#include <cstddef>
#include <cstring>
#include <initializer_list>
#include <vector>

#include "platform/font_face.h"
#include "platform/gdi_object.h"
#include "platform/text.h"

namespace {

// Ties a face to the lifetime of a GDI object. The pointer is fixed, but loading a glyph still
// changes the face.
class CZGdiFont final : public CZGdiObject {
public:
    explicit CZGdiFont(std::unique_ptr<CZFontFace> fontFace)
        : CZGdiObject(kZGdiFont), face(std::move(fontFace)) {}
    const std::unique_ptr<CZFontFace> face;
};

// Writes an outline as contours of curve records.
class CZOutlineWriter {
public:
    // False when a coordinate doesn't fit.
    bool Write(FT_Outline* outline) {
        // FreeType takes plain function pointers, so the lambdas capture nothing and get the
        // writer through the void pointer. They return 0 because any other value stops the
        // decomposition. The two zeros at the end leave the coordinates unshifted.
        const FT_Outline_Funcs functions = {
            [](const FT_Vector* to, void* self) { return Self(self).Begin(*to); },
            [](const FT_Vector* to, void* self) { return Self(self).Add(TT_PRIM_LINE, {*to}); },
            [](const FT_Vector* control, const FT_Vector* to, void* self) {
                return Self(self).Add(TT_PRIM_QSPLINE, {*control, *to});
            },
            [](const FT_Vector* first, const FT_Vector* second, const FT_Vector* to, void* self) {
                return Self(self).Add(TT_PRIM_CSPLINE, {*first, *second, *to});
            },
            0,
            0};
        if (FT_Outline_Decompose(outline, &functions, this) != 0) return false;
        // FreeType doesn't report the end of a contour: Begin closes the one before, and this
        // closes the last.
        End();
        return m_fits;
    }
    const std::vector<BYTE>& GetBytes() const { return m_bytes; }

private:
    static CZOutlineWriter& Self(void* self) { return *static_cast<CZOutlineWriter*>(self); }

    // Returns the offset of the value rather than a pointer, since the vector may move when it
    // grows.
    template <class T>
    size_t Append(const T& value, size_t size = sizeof(T)) {
        const BYTE* bytes = reinterpret_cast<const BYTE*>(&value);
        m_bytes.insert(m_bytes.end(), bytes, bytes + size);
        return m_bytes.size() - size;
    }

    // Converts from 1/64 pixel.
    FIXED ToFixed(FT_Pos position) {
        m_fits = m_fits && position >= INT16_MIN * 64 && position <= INT16_MAX * 64;
        // Going from 6 to 16 fractional bits is a shift by 10: 96, or 1.5 pixels, becomes 0x18000,
        // with value 1 and fract 0x8000. For -32 the result is 0xFFFF8000: value -1 and fract
        // 0x8000, together -0.5.
        uint32_t fixed = uint32_t(position) << 10;
        return {WORD(fixed), int16_t(fixed >> 16)};
    }
    POINTFX ToPoint(const FT_Vector& point) { return {ToFixed(point.x), ToFixed(point.y)}; }

    int Begin(const FT_Vector& start) {
        End();
        m_start = start;
        // The length stays 0 until End knows it.
        m_contour = Append(TTPOLYGONHEADER{0, TT_POLYGON_TYPE, ToPoint(start)});
        return 0;
    }

    // Consecutive lines share a record; each curve has its own.
    int Add(WORD type, std::initializer_list<FT_Vector> points) {
        if (type != TT_PRIM_LINE || m_curveType != TT_PRIM_LINE) {
            // Leaves out the apfx element of the struct, because the points are appended one by
            // one.
            m_curve = Append(TTPOLYCURVE{type, 0, {}}, offsetof(TTPOLYCURVE, apfx));
            m_curveType = type;
        }
        for (const FT_Vector& point : points) Append(ToPoint(point));
        m_last = *(points.end() - 1);
        ChangeCount(int(points.size()));
        return 0;
    }

    WORD ChangeCount(int change) {
        BYTE* stored = &m_bytes[m_curve + offsetof(TTPOLYCURVE, cpfx)];
        WORD count;
        memcpy(&count, stored, sizeof count);
        count = WORD(count + change);
        memcpy(stored, &count, sizeof count);
        return count;
    }

    void End() {
        // Nothing is open at the first Begin, or when the outline is empty.
        if (m_contour == SIZE_MAX) return;

        // Contours are closed automatically, so drop the line back to the start.
        if (m_curveType == TT_PRIM_LINE && m_last.x == m_start.x && m_last.y == m_start.y) {
            m_bytes.resize(m_bytes.size() - sizeof(POINTFX));
            if (ChangeCount(-1) == 0) m_bytes.resize(m_curve);
        }
        DWORD size = DWORD(m_bytes.size() - m_contour);
        memcpy(&m_bytes[m_contour + offsetof(TTPOLYGONHEADER, cb)], &size, sizeof size);
        m_contour = SIZE_MAX;
        // Keeps the next contour from adding its first line to this contour's record.
        m_curveType = 0;
    }

    std::vector<BYTE> m_bytes;
    size_t m_contour = SIZE_MAX;  // where the present contour and curve record start
    size_t m_curve = 0;
    WORD m_curveType = 0;
    FT_Vector m_start = {};
    FT_Vector m_last = {};
    bool m_fits = true;
};

}  // namespace

HFONT CreateFontIndirectA(const LOGFONTA* description) {
    constexpr LONG kMinBoldWeight = 600;
    constexpr double kDefaultHeight = 16;
    char16_t name[LF_FACESIZE];
    // A name that fills all 32 bytes has no terminator.
    const int length = int(strnlen(description->lfFaceName, LF_FACESIZE));
    MultiByteToWideChar(CP_ACP, description->lfFaceName, length, name, LF_FACESIZE);
    auto face = CZFontFace::Open({name, size_t(length)}, description->lfWeight >= kMinBoldWeight,
                                 description->lfItalic, CZFontFace::kZReplace);
    // The sign makes no difference: 24 and -24 both give an em of 24 pixels, and 0 gives the
    // default. Converting first keeps the lowest LONG from overflowing in abs.
    double height = std::abs(double(description->lfHeight));
    if (!face || !face->SetSize(height > 0 ? height : kDefaultHeight)) return nullptr;
    return HFONT(AddGdiObject(std::make_shared<CZGdiFont>(std::move(face))));
}

DWORD GetGlyphOutlineA(HDC context, UINT character, UINT format, GLYPHMETRICS* metrics, DWORD size, void* out,
                       const MAT2* transform) {
    // This shared pointer keeps the font alive until the function returns.
    auto font = std::dynamic_pointer_cast<CZGdiFont>(GetSelectedObject(context, kZGdiFont));
    // FIXED stores the fraction first, so {0, 1} is 1.0.
    const MAT2 identity = {{0, 1}, {0, 0}, {0, 0}, {0, 1}};
    if (!font || format != GGO_NATIVE || !transform || memcmp(transform, &identity, sizeof identity) != 0) {
        return GDI_ERROR;
    }

    const char byte = char(character);
    char16_t wide = 0;
    MultiByteToWideChar(CP_ACP, &byte, 1, &wide, 1);
    // Must come before the advance and the outline are read, as both belong to the glyph loaded
    // last. Adding 32 rounds the advance to the nearest pixel: 95/64 gives 1 and 96/64 gives 2.
    if (!font->face->LoadOutline(wide, FT_LOAD_NO_HINTING)) return GDI_ERROR;
    *metrics = {int16_t((font->face->GetAdvance() + 32) >> 6), 0};

    CZOutlineWriter writer;
    if (!writer.Write(&font->face->Get()->glyph->outline)) return GDI_ERROR;
    const std::vector<BYTE>& bytes = writer.GetBytes();
    if (out) {
        // A buffer that is too small stays unchanged, though the metrics have been set by then.
        if (size < bytes.size()) return GDI_ERROR;
        if (!bytes.empty()) memcpy(out, bytes.data(), bytes.size());
    }
    return DWORD(bytes.size());
}
