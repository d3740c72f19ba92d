// Pixel rectangles: viewports, pick regions, overlays and invalidated areas.
//
// A rectangle uses OpenGL's convention: (x, y) is its lower left pixel, and y counts up from the bottom of
// the window. The window system counts rows down from the top, so conversions need the height of the window.
#pragma once

#include <algorithm>
#include <cstdint>

#include "platform/types.h"

// The compact form, with 16-bit numbers.
struct CZRect16 {
    uint16_t top = 0;
    uint16_t left = 0;
    uint16_t bottom = 0;
    uint16_t right = 0;
};

struct CZRect {
    int x = 0;
    int y = 0;
    int width = 0;
    int height = 0;

    constexpr CZRect() = default;
    // Doesn't check the size; Set raises negative sizes to 0.
    constexpr CZRect(int newX, int newY, int newWidth, int newHeight)
        : x(newX), y(newY), width(newWidth), height(newHeight) {}

    void Set(int newX, int newY, int newWidth, int newHeight) {
        *this = {newX, newY, std::max(0, newWidth), std::max(0, newHeight)};
    }
    int GetX() const { return x; }
    int GetY() const { return y; }
    int GetWidth() const { return width; }
    int GetHeight() const { return height; }
    void SetX(int newX) { x = newX; }
    void SetY(int newY) { y = newY; }
    void SetWidth(int newWidth) { width = std::max(0, newWidth); }
    void SetHeight(int newHeight) { height = std::max(0, newHeight); }
    // The last column and row inside.
    int GetRight() const { return x + width - 1; }
    int GetTop() const { return y + height - 1; }

    bool IsEmpty() const { return width <= 0 || height <= 0; }
    // With a negative size, the rectangle extends to the other side of (x, y).
    bool Contains(int px, int py) const;
    // The smallest rectangle that contains both; empty ones are ignored.
    void Union(const CZRect& a, const CZRect& b);
    void UnionWith(const CZRect& other) { Union(*this, other); }
    // The same without a test for empty ones.
    void SetBounds(const CZRect& a, const CZRect& b);
    // The common pixels; empty when there are none.
    void Intersect(const CZRect& a, const CZRect& b);

    RECT ToWindowRect(int windowHeight) const;
    void SetFromWindowRect(int windowHeight, const RECT& rect);
    // Converts to or from a rectangle that counts rows from the other side.
    CZRect ToFlipped(int windowHeight) const;
    void SetFlipped(int windowHeight, const CZRect& rect) { *this = rect.ToFlipped(windowHeight); }
    void SetFlippedClamped(int windowHeight, const CZRect& rect);

    // The corners, without any conversion; the right and upper ones are exclusive.
    RECT ToCorners() const;
    void SetFromCorners(const RECT& corners);
    void SetFromRECT(const RECT& rect) { SetFromCorners(rect); }

    CZRect16 To16BitWindowRect(int windowHeight) const;
    void SetFrom16BitWindowRect(int windowHeight, const CZRect16& rect);
    CZRect16 To16BitCorners() const;
    void SetFrom16BitCorners(const CZRect16& corners);
};
