// The faces of installed fonts, found by family and style. For the platform itself.
#pragma once

#include <ft2build.h>
#include FT_FREETYPE_H
#include FT_OUTLINE_H
#include FT_SIZES_H

#include <memory>
#include <string_view>

class CZFontFace {
public:
    // The behaviour when the family isn't installed.
    enum EZMissing {
        kZReplace,  // uses another family
        kZFail,     // returns null, unless there is a family with the same metrics
    };
    // Null also when the font's file is damaged.
    static std::unique_ptr<CZFontFace> Open(std::u16string_view family, bool bold, bool italic,
                                            EZMissing missing);
    ~CZFontFace();
    CZFontFace(const CZFontFace&) = delete;
    CZFontFace& operator=(const CZFontFace&) = delete;

    FT_Face Get() const { return m_face; }

    // The em height in pixels.
    bool SetSize(double pixels);
    // Loads a character's outline into the face's glyph slot, and makes it bold or italic if the family has
    // no such face. The flags are FreeType's.
    bool LoadOutline(char16_t character, int loadFlags) const;
    // To the next glyph, in 1/64 pixel, for the outline loaded last.
    FT_Pos GetAdvance() const;

private:
    CZFontFace(FT_Face face, FT_Size size) : m_face(face), m_size(size) {}

    FT_Face m_face;  // shared by all objects for the same font
    FT_Size m_size;
    bool m_makeBold = false;
    bool m_makeItalic = false;
    mutable FT_Pos m_extraAdvance = 0;
};
