/*
 * Creates Windows fonts and converts their glyphs into the contours of a CZGlyphOutline. For each
 * glyph, ScreenFont selects the font into a screen device context and fetches the raw outline
 * bytes, which OutlineReader then splits into contours of lines and curves. Fonts differ in the
 * direction of their outer contours, so ZGetGlyphPolygons first measures it on one letter and
 * keeps the answer in the font until Release. Finish comes last, after the contours and the
 * direction are set.
 */
#include "geometry/glyph_font.h"

#include <cstddef>
#include <cstdlib>
#include <cstring>
#include <vector>

#include "core/status.h"
#include "geometry/glyph_outline.h"
#include "platform/font.h"
#include "platform/gdi.h"

// The winding is forgotten together with the font, since the next typeface may run the other way.
void CZGlyphFont::Release() {
    if (m_font) DeleteObject(m_font);
    m_font = nullptr;
    m_height = 0;
    m_winding = 0;
}

int ZCreateOutlineFont(CZGlyphFont* font, const char* face, int style, int height, bool antiAliased) {
    constexpr int kOutlinePrecision = 4, kProofQuality = 2, kAntiAliasedQuality = 4, kAnyPitchScript = 0x36;
    font->Release();
    LOGFONTA description = {};
    // A negative height asks Windows for the character height instead of the cell height, which
    // would include internal leading. A height of 20 is passed as -20.
    description.lfHeight = -height;
    description.lfWeight = style == kZFontBold || style == kZFontBoldItalic ? 700 : 400;
    description.lfItalic = style == kZFontItalic || style == kZFontBoldItalic;
    description.lfOutPrecision = kOutlinePrecision;
    description.lfQuality = antiAliased ? kAntiAliasedQuality : kProofQuality;
    description.lfPitchAndFamily = kAnyPitchScript;
    // At most LF_FACESIZE - 1 characters are copied into the zeroed structure, so a longer name is
    // cut and still ends with a zero.
    if (face) memcpy(description.lfFaceName, face, strnlen(face, LF_FACESIZE - 1));

    font->m_font = CreateFontIndirectA(&description);
    font->m_height = std::abs(height);
    return font->m_font ? kZDone : kZFailed;
}

// ---- Reading glyphs

namespace {

// Borrows the screen's device context for one lookup. The destructor puts the previous font back
// before it releases the context. Copying is disabled because two owners would release the same
// context.
class ScreenFont {
public:
    explicit ScreenFont(HFONT font) : m_screen(GetDC(nullptr)), m_previous(SelectObject(m_screen, font)) {}
    ~ScreenFont() {
        if (m_previous) SelectObject(m_screen, m_previous);
        ReleaseDC(nullptr, m_screen);
    }
    ScreenFont(const ScreenFont&) = delete;
    ScreenFont& operator=(const ScreenFont&) = delete;

    bool GetOutline(unsigned char character, GLYPHMETRICS* metrics, std::vector<uint8_t>* bytes) const {
        const MAT2 identity = {{0, 1}, {0, 0}, {0, 0}, {0, 1}};
        // The first call has no buffer and returns only the size needed. A glyph without an
        // outline, such as a space, has size 0 and counts as a success with no bytes. FIXED holds
        // the fraction first, so {0, 1} in the matrix means 1.0.
        const DWORD size = GetGlyphOutlineA(m_screen, character, GGO_NATIVE, metrics, 0, nullptr, &identity);
        if (size == GDI_ERROR) return false;
        bytes->resize(size);
        return size == 0 || GetGlyphOutlineA(m_screen, character, GGO_NATIVE, metrics, size, bytes->data(),
                                             &identity) != GDI_ERROR;
    }

private:
    HDC m_screen;
    HGDIOBJ m_previous;
};

// Extracts the contours from the records of a font.
class OutlineReader {
public:
    OutlineReader(const std::vector<uint8_t>& bytes, float scale) : m_bytes(bytes), m_scale(scale) {}

    void Read(CZGlyphOutline* outline) {
        TTPOLYGONHEADER header;
        for (size_t start = 0; Take(start, &header); start += header.cb) {
            // A length below the header size could keep the loop from advancing, and one beyond
            // the remaining bytes would lead past the buffer. Either ends the reading, and
            // contours found so far are kept.
            if (header.cb < sizeof header || header.cb > m_bytes.size() - start) return;
            outline->BeginContour(ToPoint(header.pfxStart));
            size_t next = start + sizeof header;
            while (next < start + header.cb && ReadCurve(outline, start + header.cb, &next)) {
            }
        }
    }

private:
    template <class T>
    bool Take(size_t position, T* value) const {
        // The position is compared first, because the unsigned subtraction would wrap if it were
        // past the end. Copying the bytes avoids any demand on their alignment.
        if (position > m_bytes.size() || m_bytes.size() - position < sizeof(T)) return false;
        memcpy(value, &m_bytes[position], sizeof(T));
        return true;
    }

    float ToFloat(const FIXED& value) const {
        // Combines 16.16 fixed point in double precision before scaling. A value of 2 with a
        // fraction of 32768 gives 163840 / 65536 = 2.5, and -1 with the same fraction gives -0.5.
        return float((int(value.value) * 65536 + int(value.fract)) / 65536.0) * m_scale;
    }
    CZVector2 ToPoint(const POINTFX& point) const { return {ToFloat(point.x), ToFloat(point.y)}; }

    bool ReadCurve(CZGlyphOutline* outline, size_t end, size_t* next) const {
        WORD head[2];  // the type and the number of points
        static_assert(offsetof(TTPOLYCURVE, apfx) == sizeof head);
        if (!Take(*next, &head)) return false;
        *next += sizeof head;
        const size_t count = head[1];
        // Take checks only against the whole buffer, so the end of this contour is tested here.
        // Dividing the space left avoids multiplying the stored count.
        if (*next > end || (end - *next) / sizeof(POINTFX) < count) return false;

        std::vector<CZVector2> q;
        for (size_t i = 0; i < count; i++, *next += sizeof(POINTFX)) {
            POINTFX point;
            Take(*next, &point);
            q.push_back(ToPoint(point));
        }
        // For a quadratic spline, all points but the last are control points. Four points give
        // curves to the middle of q[0] and q[1], to the middle of q[1] and q[2], and finally to
        // q[3] with q[2] as control.
        if (head[0] == TT_PRIM_LINE) {
            for (const CZVector2& point : q) outline->LineTo(point);
        } else if (head[0] == TT_PRIM_QSPLINE && count >= 2) {
            // Between two control points the curve passes through their middle.
            for (size_t i = 0; i + 2 < count; i++)
                outline->QuadraticTo(q[i], {(q[i].x + q[i + 1].x) / 2, (q[i].y + q[i + 1].y) / 2});
            outline->QuadraticTo(q[count - 2], q[count - 1]);
        } else if (head[0] == TT_PRIM_CSPLINE) {
            // Each cubic curve takes three points, so 6 points give 2 curves, and a remainder of
            // one or two points is dropped.
            for (size_t i = 0; i + 2 < count; i += 3) outline->CubicTo(q[i], q[i + 1], q[i + 2]);
        }
        // A record of an unknown type draws nothing, but next has already moved past its points,
        // so the reading goes on.
        return true;
    }

    const std::vector<uint8_t>& m_bytes;
    float m_scale;
};

}  // namespace

int ZGetFontOutlineWinding(CZGlyphFont* font) {
    // The only contour of a letter without holes shows the direction of outer contours.
    GLYPHMETRICS metrics;
    std::vector<uint8_t> bytes;
    if (!font->m_font || !ScreenFont(font->m_font).GetOutline('I', &metrics, &bytes)) return 0;
    CZGlyphOutline outline;
    OutlineReader(bytes, 1).Read(&outline);
    // The contour is classified as if outer contours ran counter-clockwise. If it then counts as
    // outer, the assumption holds and the result is 1, otherwise 2. The result 0 means that it
    // couldn't be measured, and the next glyph tries again.
    outline.SetOuterCounterClockwise(true);
    outline.Finish();
    if (outline.GetContours().empty()) return 0;
    return outline.GetContours()[0].kind == kZContourOuter ? 1 : 2;
}

int ZGetGlyphPolygons(CZGlyphFont* font, unsigned char character, float scale, CZGlyphOutline* outline) {
    if (!font->m_font) return kZFailed;
    if (font->m_winding == 0) font->m_winding = ZGetFontOutlineWinding(font);

    GLYPHMETRICS metrics;
    std::vector<uint8_t> bytes;
    // The outline is cleared only after this succeeds, so a failure leaves the caller's previous
    // glyph in place.
    if (!ScreenFont(font->m_font).GetOutline(character, &metrics, &bytes)) return kZFailed;
    outline->Clear();
    OutlineReader(bytes, scale).Read(outline);
    // The advance gets the same scale as the points, so glyph spacing matches the glyph size.
    outline->SetAdvance({float(metrics.gmCellIncX) * scale, float(metrics.gmCellIncY) * scale});
    outline->SetOuterCounterClockwise(font->m_winding == 1);
    outline->Finish();
    return kZDone;
}
