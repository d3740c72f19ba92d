// The fonts of 3D text, which provide the outlines of characters.
#pragma once

#include "platform/types.h"

class CZGlyphOutline;

enum EZFontStyle : int {
    kZFontRegular = 0,
    kZFontItalic = 1,
    kZFontBold = 2,
    kZFontBoldItalic = 3,
};

class CZGlyphFont {
public:
    CZGlyphFont() = default;
    ~CZGlyphFont() { Release(); }
    CZGlyphFont(const CZGlyphFont&) = delete;
    CZGlyphFont& operator=(const CZGlyphFont&) = delete;

    void Release();

private:
    friend int ZCreateOutlineFont(CZGlyphFont* font, const char* face, int style, int height,
                                  bool antiAliased);
    friend int ZGetGlyphPolygons(CZGlyphFont* font, unsigned char character, float scale,
                                 CZGlyphOutline* outline);
    friend int ZGetFontOutlineWinding(CZGlyphFont* font);

    HFONT m_font = nullptr;
    int m_height = 0;
    int m_winding = 0;  // 1 if outer contours run counter-clockwise, 2 if clockwise, 0 if not known yet
};

int ZCreateOutlineFont(CZGlyphFont* font, const char* face, int style, int height, bool antiAliased);
// The character is one byte of the system's code page. A blank one has an advance only.
int ZGetGlyphPolygons(CZGlyphFont* font, unsigned char character, float scale, CZGlyphOutline* outline);
int ZGetFontOutlineWinding(CZGlyphFont* font);
