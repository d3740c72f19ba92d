/*
 * Combines pixel rectangles and converts them between rows counted up from the bottom and rows
 * counted down from the top. The window conversions rest on one flip, windowHeight - y - height,
 * which undoes itself when applied twice. Corners are exclusive, while unions and intersections
 * use the last pixel inside, hence their + 1.
 */
#include "core/rect.h"

bool CZRect::Contains(int px, int py) const {
    // In 64 bits, start + size can't overflow. A size of 0 contains nothing.
    auto within = [](int64_t value, int64_t start, int64_t size) {
        int64_t direction = size < 0 ? -1 : 1;
        return direction * start <= direction * value && direction * value <= direction * (start + size - 1);
    };
    return within(px, x, width) && within(py, y, height);
}

void CZRect::Union(const CZRect& a, const CZRect& b) {
    // An empty rectangle still has a position, which would stretch the bounds.
    if (a.IsEmpty()) {
        *this = b;
    } else if (b.IsEmpty()) {
        *this = a;
    } else {
        SetBounds(a, b);
    }
}

void CZRect::SetBounds(const CZRect& a, const CZRect& b) {
    // Either argument may be this rectangle, as in UnionWith: all values are read before Set
    // writes.
    int left = std::min(a.x, b.x), bottom = std::min(a.y, b.y);
    Set(left, bottom, std::max(a.GetRight(), b.GetRight()) - left + 1,
        std::max(a.GetTop(), b.GetTop()) - bottom + 1);
}

void CZRect::Intersect(const CZRect& a, const CZRect& b) {
    int left = std::max(a.x, b.x), bottom = std::max(a.y, b.y);
    // Columns 0 to 9 and 6 to 15 share 9 - 6 + 1 = 4. A gap gives a negative size, which Set
    // raises to 0.
    Set(left, bottom, std::min(a.GetRight(), b.GetRight()) - left + 1,
        std::min(a.GetTop(), b.GetTop()) - bottom + 1);
}

RECT CZRect::ToWindowRect(int windowHeight) const {
    return ToFlipped(windowHeight).ToCorners();
}

void CZRect::SetFromWindowRect(int windowHeight, const RECT& rect) {
    // In a window of 100 rows, top 10 and bottom 30 give y = 70 and height 20.
    Set(rect.left, windowHeight - rect.bottom, rect.right - rect.left, rect.bottom - rect.top);
}

CZRect CZRect::ToFlipped(int windowHeight) const {
    return {x, windowHeight - y - height, width, height};
}

void CZRect::SetFlippedClamped(int windowHeight, const CZRect& rect) {
    SetFlipped(windowHeight, rect);
    SetWidth(width);
    SetHeight(height);
}

RECT CZRect::ToCorners() const {
    return {x, y, x + width, y + height};
}

void CZRect::SetFromCorners(const RECT& corners) {
    *this = {corners.left, corners.top, corners.right - corners.left, corners.bottom - corners.top};
}

CZRect16 CZRect::To16BitWindowRect(int windowHeight) const {
    RECT rect = ToWindowRect(windowHeight);
    return {uint16_t(rect.top), uint16_t(rect.left), uint16_t(rect.bottom), uint16_t(rect.right)};
}

void CZRect::SetFrom16BitWindowRect(int windowHeight, const CZRect16& rect) {
    SetFromWindowRect(windowHeight, {rect.left, rect.top, rect.right, rect.bottom});
}

CZRect16 CZRect::To16BitCorners() const {
    // Without the limit, -5 would wrap to 65531.
    auto corner = [](int value) { return uint16_t(std::max(0, value)); };
    return {corner(y), corner(x), corner(y + height), corner(x + width)};
}

void CZRect::SetFrom16BitCorners(const CZRect16& corners) {
    SetFromCorners({corners.left, corners.top, corners.right, corners.bottom});
}
