/*
 * Keeps an area as a list of non-empty rectangles that don't overlap. Subtract cuts the pieces
 * around a hole, and Add relies on it to make room for a new rectangle before merging. Neither
 * limits the number of pieces; that happens only in LimitPieces.
 */
#include "platform/region.h"

#include <algorithm>
#include <limits>

namespace {

// More detail isn't needed for areas that only tell what to redraw.
constexpr size_t kMaxPieces = 64;

// Widened before subtracting, because the distance between two edges can exceed the range of LONG.
int64_t AreaOf(const RECT& rect) {
    return (int64_t(rect.right) - rect.left) * (int64_t(rect.bottom) - rect.top);
}

LONG SaturatedSum(LONG a, int b) {
    return LONG(std::clamp<int64_t>(int64_t(a) + b, std::numeric_limits<LONG>::min(),
                                    std::numeric_limits<LONG>::max()));
}

}  // namespace

RECT IntersectRects(const RECT& a, const RECT& b) {
    RECT common{std::max(a.left, b.left), std::max(a.top, b.top), std::min(a.right, b.right),
                std::min(a.bottom, b.bottom)};
    // Rectangles that don't meet would give crossed edges, so they become all zero.
    return IsEmptyRect(common) ? RECT{} : common;
}

RECT OffsetRectBy(const RECT& rect, int x, int y) {
    return {SaturatedSum(rect.left, x), SaturatedSum(rect.top, y), SaturatedSum(rect.right, x),
            SaturatedSum(rect.bottom, y)};
}

RECT CZRegion::GetBounds() const {
    if (m_rects.empty()) return {};
    RECT bounds = m_rects.front();
    for (const RECT& rect : m_rects) {
        bounds.left = std::min(bounds.left, rect.left);
        bounds.top = std::min(bounds.top, rect.top);
        bounds.right = std::max(bounds.right, rect.right);
        bounds.bottom = std::max(bounds.bottom, rect.bottom);
    }
    return bounds;
}

void CZRegion::Add(const RECT& rect) {
    if (IsEmptyRect(rect)) return;
    // Removing the overlap first lets the areas below be summed without counting anything twice.
    Subtract(rect);
    m_rects.push_back(rect);

    // Merge the pieces if they fill the rectangle around them.
    RECT bounds = GetBounds();
    int64_t area = 0;
    for (const RECT& piece : m_rects) area += AreaOf(piece);
    // Two 10 by 10 squares side by side have area 200, as does their 20 by 10 bounding rectangle,
    // so they become one piece.
    if (area == AreaOf(bounds)) m_rects.assign(1, bounds);
}

void CZRegion::LimitPieces() {
    if (m_rects.size() > kMaxPieces) m_rects.assign(1, GetBounds());
}

// The parts above and below take the piece's full width, those beside it only the hole's height,
// so they can't overlap. A 2 by 2 hole inside a 10 by 10 piece can leave 40 + 40 + 8 + 8 = 96.
void CZRegion::Subtract(const RECT& rect) {
    std::vector<RECT> rest;
    for (const RECT& piece : m_rects) {
        RECT hole = IntersectRects(piece, rect);
        if (IsEmptyRect(hole)) {
            rest.push_back(piece);
            continue;
        }
        // The remaining parts above, below, left and right of the hole.
        for (const RECT& side : {RECT{piece.left, piece.top, piece.right, hole.top},
                                 RECT{piece.left, hole.bottom, piece.right, piece.bottom},
                                 RECT{piece.left, hole.top, hole.left, hole.bottom},
                                 RECT{hole.right, hole.top, piece.right, hole.bottom}}) {
            if (!IsEmptyRect(side)) rest.push_back(side);
        }
    }
    m_rects = std::move(rest);
}

void CZRegion::Intersect(const RECT& rect) {
    for (RECT& piece : m_rects) piece = IntersectRects(piece, rect);
    std::erase_if(m_rects, IsEmptyRect);
}
