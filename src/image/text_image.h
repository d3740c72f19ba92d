// One line of text as a picture, with the measures needed to place it. Used for labels, tooltips, the
// statistics line and dimension texts.
#pragma once

#include <cstdint>

#include "core/aligned_block.h"
#include "core/engine_string.h"
#include "image/image_buffer.h"

enum EZTextStyle : int { kZTextRegular = 0, kZTextItalic = 1, kZTextBold = 2, kZTextBoldItalic = 3 };

class CZTextImage {
public:
    CZTextImage() = default;
    CZTextImage(const CZTextImage&) = delete;
    CZTextImage& operator=(const CZTextImage&) = delete;

    // The type RGBA gives white text on a transparent background, RGB black text on white.
    int Set(const char* fontName, int style, int size, const char* text, int pixelType);
    // Back to the default font with a new text; -9999 for a preset above 5.
    int Reset(int preset, const char* text);
    // Renders a text that differs from the present one; kZNothingToDo for the same text and an empty one.
    int SetText(const char* text);

    void ClearPixels();
    void Clear();
    void Rotate90(bool clockwise);

    const char* GetText() const { return m_text.c_str(); }
    const uint8_t* GetPixels() const { return m_pixels.get(); }
    int GetPixelType() const { return m_pixelType; }
    int GetWidth() const { return m_width; }
    int GetHeight() const { return m_height; }
    // The start of the baseline, from the left and from the bottom row.
    int GetBaselineX() const { return m_baselineX; }
    int GetBaselineY() const { return m_baselineY; }
    int GetAscent() const { return m_ascent; }

private:
    int Render();

    CZString m_text;
    CZString m_fontName;
    int m_style = kZTextRegular;
    int m_size = 8;  // points
    CZBufferPtr m_pixels;
    int m_pixelType = kZPixelNone;
    int m_width = 0;
    int m_height = 0;
    int m_baselineX = 0;
    int m_baselineY = 0;
    int m_ascent = 0;
};
