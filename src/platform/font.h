// Fonts as objects of a device context, and the outlines of their glyphs.
//
// The outline functions work on the font that is selected into the context.
#pragma once

#include "platform/types.h"

constexpr int LF_FACESIZE = 32;

struct LOGFONTA {
    LONG lfHeight;  // negative: the em height in pixels
    LONG lfWidth;
    LONG lfEscapement;
    LONG lfOrientation;
    LONG lfWeight;  // 400 regular, 700 bold
    BYTE lfItalic;
    BYTE lfUnderline;
    BYTE lfStrikeOut;
    BYTE lfCharSet;
    BYTE lfOutPrecision;
    BYTE lfClipPrecision;
    BYTE lfQuality;
    BYTE lfPitchAndFamily;
    char lfFaceName[LF_FACESIZE];
};

// Only uses the height, weight, italic flag and face name. Missing faces are replaced by others; if the
// family has no bold or italic face, it is derived from the regular one. DeleteObject frees the font.
HFONT CreateFontIndirectA(const LOGFONTA* description);

struct FIXED {
    WORD fract;
    int16_t value;
};
struct POINTFX {
    FIXED x;
    FIXED y;
};
struct MAT2 {
    FIXED eM11, eM12, eM21, eM22;
};

// The advance to the next glyph in whole pixels.
struct GLYPHMETRICS {
    int16_t gmCellIncX;
    int16_t gmCellIncY;
};

// An outline consists of contours. Each has this header, followed by curve records, up to the length cb,
// which includes the header. Contours are closed automatically.
struct TTPOLYGONHEADER {
    DWORD cb;
    DWORD dwType;  // TT_POLYGON_TYPE
    POINTFX pfxStart;
};
// Lines to each point; or one quadratic curve after another, whose control points are
// listed with the last point on the curve; or cubic curves of three points each.
struct TTPOLYCURVE {
    WORD wType;
    WORD cpfx;        // the number of points
    POINTFX apfx[1];  // cpfx elements
};
constexpr DWORD TT_POLYGON_TYPE = 24;
constexpr WORD TT_PRIM_LINE = 1;
constexpr WORD TT_PRIM_QSPLINE = 2;
constexpr WORD TT_PRIM_CSPLINE = 3;

constexpr UINT GGO_NATIVE = 2;
constexpr DWORD GDI_ERROR = 0xFFFFFFFF;

// Writes the outline of a character, one byte of code page 1252, and returns its size in bytes: 0 for a blank
// glyph, GDI_ERROR on failure. Without a buffer, only returns the size. The outline is unhinted, y points up,
// and contours have the direction used by the font.
DWORD GetGlyphOutlineA(HDC context, UINT character, UINT format, GLYPHMETRICS* metrics, DWORD size, void* out,
                       const MAT2* transform);
