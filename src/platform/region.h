// An area made of rectangles, for clipping and repainting.
#pragma once

#include <vector>

#include "platform/types.h"

inline bool IsEmptyRect(const RECT& rect) {
    return rect.left >= rect.right || rect.top >= rect.bottom;
}
RECT IntersectRects(const RECT& a, const RECT& b);
// Moves the rectangle, clamping at the limits of the number range.
RECT OffsetRectBy(const RECT& rect, int x, int y);

class CZRegion {
public:
    CZRegion() = default;
    explicit CZRegion(const RECT& rect) { Add(rect); }

    bool IsEmpty() const { return m_rects.empty(); }
    // Non-empty rectangles that don't overlap.
    const std::vector<RECT>& GetRects() const { return m_rects; }
    // All zero for an empty area.
    RECT GetBounds() const;

    void Clear() { m_rects.clear(); }
    void Add(const RECT& rect);
    void Subtract(const RECT& rect);
    void Intersect(const RECT& rect);
    // Replaces an area of very many pieces by the rectangle around it.
    void LimitPieces();

private:
    std::vector<RECT> m_rects;
};
