// Colours, pens, brushes, and the shapes that they draw.
#include <algorithm>
#include <cstdlib>
#include <utility>

#include "platform/device_context.h"
#include "platform/gdi.h"
#include "platform/pixel_rows.h"

namespace {

// Fills the part of the rectangle within the drawing area.
void Fill(CZDeviceContext& context, const CZRegion& area, const RECT& rect, COLORREF color) {
    // Callers must call BeforeAccess first and AfterWrite afterwards: Fill does neither, so that a
    // shape of many pieces needs them only once.
    const CZSurfacePixels& target = context.surface->GetBitmap()->GetPixels();
    for (const RECT& piece : area.GetRects()) {
        const RECT part = IntersectRects(piece, rect);
        if (IsEmptyRect(part)) continue;
        // One row of the colour is prepared per piece and written to each of its lines.
        std::vector<uint32_t> row(size_t(part.right - part.left), ToPixel(color));
        for (int y = part.top; y < part.bottom; y++) {
            WriteRow(target, part.left, y, row.data(), int(row.size()), kZPixelCopy, kZColorBits);
        }
    }
}

// The point of a pen: a square around the position.
RECT GetPenSquare(const CZPen& pen, int x, int y) {
    // A pen of width 0 still draws one pixel.
    const int width = std::max(pen.GetWidth(), 1);
    // At x = 10, width 3 covers columns 9 to 11 and width 4 covers 8 to 11: an even width reaches
    // one pixel further to the left and top.
    return OffsetRectBy({0, 0, width, width}, x - width / 2, y - width / 2);
}

}  // namespace

// ---- Colours

COLORREF SetBkColor(HDC context, COLORREF color) {
    auto found = FindDeviceContext(context);
    // Returns the previous colour. StretchBlt uses this one for the 1 bits of a mask, and as the
    // colour that becomes 1 when a mask is made.
    return found ? std::exchange(found->backgroundColor, color & kZColorBits) : CLR_INVALID;
}

COLORREF SetTextColor(HDC context, COLORREF color) {
    auto found = FindDeviceContext(context);
    return found ? std::exchange(found->textColor, color & kZColorBits) : CLR_INVALID;
}

COLORREF GetPixel(HDC context, int x, int y) {
    auto found = FindDeviceContext(context);
    if (!found) return CLR_INVALID;
    CZRegion area = found->GetDrawingArea();
    // Cuts the area down to the one pixel. At INT32_MAX, adding 1 would overflow, so the rectangle
    // stays empty and the result is CLR_INVALID.
    area.Intersect({x, y, x == INT32_MAX ? x : x + 1, y == INT32_MAX ? y : y + 1});
    if (area.IsEmpty()) return CLR_INVALID;

    found->surface->BeforeAccess();
    CZPixelSource source{found->surface->GetBitmap()->GetPixels()};
    source.colors[1] = kZColorBits;
    return ToColorRef(source.GetPixel(x, y));
}

COLORREF GetSysColor(int index) {
    return index == COLOR_WINDOW ? RGB(255, 255, 255) : RGB(0, 0, 0);
}

// ---- Pens and brushes

HPEN CreatePen(int style, int width, COLORREF color) {
    constexpr int kMaxWidth = 1024;
    if (style != PS_SOLID) return nullptr;
    // Negative widths become 0. The upper limit also bounds the squares that LineTo fills at each
    // step.
    return HPEN(AddGdiObject(std::make_shared<CZPen>(std::clamp(width, 0, kMaxWidth), color)));
}

HBRUSH CreateSolidBrush(COLORREF color) {
    return HBRUSH(AddGdiObject(std::make_shared<CZBrush>(color)));
}

// ---- Shapes

int FillRect(HDC context, const RECT* rect, HBRUSH brush) {
    auto found = FindDeviceContext(context);
    auto object = FindGdiObject(brush);
    // The kind has to be checked before the static_cast below, because any object's handle could
    // be passed.
    if (!found || !rect || !object || object->GetKind() != kZGdiBrush) return 0;
    found->surface->BeforeAccess();
    Fill(*found, found->GetDrawingArea(), *rect, static_cast<CZBrush&>(*object).GetColor());
    found->surface->AfterWrite(*rect);
    return 1;
}

BOOL Rectangle(HDC context, int left, int top, int right, int bottom) {
    auto found = FindDeviceContext(context);
    if (!found) return 0;
    const RECT rect{left, top, right, bottom};
    if (IsEmptyRect(rect)) return 1;
    const auto& pen = static_cast<CZPen&>(*found->selected[kZGdiPen].object);
    const auto& brush = static_cast<CZBrush&>(*found->selected[kZGdiBrush].object);

    // Draw the frame, then fill its inside.
    const int width = std::max(pen.GetWidth(), 1);
    // For a rectangle from 0 to 10, a pen of 3 leaves 3 to 7 inside. A pen of 6 gives 6 to 4,
    // which is empty, so the frame takes up the whole rectangle. The limits keep wide pens from
    // reaching outside it.
    RECT inside{left + std::min(width, right - left), top + std::min(width, bottom - top),
                std::max(right - width, left), std::max(bottom - width, top)};
    CZRegion frame(rect);
    // Frame and inside don't overlap, so no pixel is filled twice.
    if (!IsEmptyRect(inside)) frame.Subtract(inside);
    found->surface->BeforeAccess();
    const CZRegion area = found->GetDrawingArea();
    for (const RECT& part : frame.GetRects()) Fill(*found, area, part, pen.GetColor());
    if (!IsEmptyRect(inside)) Fill(*found, area, inside, brush.GetColor());
    found->surface->AfterWrite(rect);
    return 1;
}

BOOL MoveToEx(HDC context, int x, int y, POINT* previous) {
    auto found = FindDeviceContext(context);
    if (!found) return 0;
    if (previous) *previous = found->position;
    found->position = {x, y};
    return 1;
}

BOOL LineTo(HDC context, int x, int y) {
    auto found = FindDeviceContext(context);
    if (!found || !IsDrawable({found->position.x, found->position.y, x, y})) return 0;
    const auto& pen = static_cast<CZPen&>(*found->selected[kZGdiPen].object);
    // The position moves to the end even if clipping leaves nothing to draw, so the next line
    // continues from there.
    const POINT from = std::exchange(found->position, {x, y});
    const CZRegion area = found->GetDrawingArea();
    const RECT reach = area.GetBounds();

    // Take one step per pixel on the longer side, limited to where the pen can reach the drawing area.
    const int64_t dx = int64_t(x) - from.x, dy = int64_t(y) - from.y;
    const int64_t steps = std::max(std::abs(dx), std::abs(dy));
    const bool flat = std::abs(dx) >= std::abs(dy);
    const int64_t start = flat ? from.x : from.y;
    const int64_t low = (flat ? reach.left : reach.top) - int64_t(pen.GetWidth());
    const int64_t high = (flat ? reach.right : reach.bottom) + int64_t(pen.GetWidth());
    const bool forward = (flat ? dx : dy) > 0;
    // Skips the steps that lie outside. From x = -1000 to 1000 with a drawing area of 0 to 100 and
    // a pen of 1, low is -1 and high is 101, so only steps 999 to 1100 are taken out of 2000.
    const int64_t first = std::max<int64_t>(forward ? low - start : start - high, 0);
    // The end is exclusive, so the last point isn't drawn: a line from 0 to 5 covers 0 to 4. A
    // line without length has no steps, which also keeps along from dividing by zero.
    const int64_t end = std::min(forward ? high - start : start - low + 1, steps);

    // Round the other coordinate to the nearest pixel.
    auto along = [&](int64_t origin, int64_t distance, int64_t step) {
        // Adds half a step away from zero, as the division truncates. With 10 steps and a distance
        // of 3, step 5 gives (30 + 10) / 20 = 2; a distance of -3 gives -2, so lines are
        // symmetrical in both directions.
        const int64_t twice = 2 * step * distance;
        return int(origin + (twice + (twice < 0 ? -steps : steps)) / (2 * steps));
    };
    found->surface->BeforeAccess();
    for (int64_t i = first; i < end; i++) {
        Fill(*found, area, GetPenSquare(pen, along(from.x, dx, i), along(from.y, dy, i)), pen.GetColor());
    }
    if (first < end) found->surface->AfterWrite(reach);
    return 1;
}
