// Bitmaps: making them, and copying from one to another.
#include <algorithm>
#include <cstdlib>
#include <cstring>
#include <utility>

#include "platform/device_context.h"
#include "platform/gdi.h"
#include "platform/pixel_rows.h"

namespace {

// Translates the three supported raster codes. For others it returns false and leaves *operation
// unset, so a caller must test the result before using the value; StretchBlt and StretchDIBits
// both return 0 then.
bool GetOperation(DWORD code, EZPixelOperation* operation) {
    switch (code) {
        case SRCCOPY:
            *operation = kZPixelCopy;
            return true;
        case SRCAND:
            *operation = kZPixelAnd;
            return true;
        case SRCPAINT:
            *operation = kZPixelOr;
            return true;
        default:
            return false;
    }
}

// Draws the source over the target area, limited to the context's drawing area and the size of the source.
void DrawPixels(CZDeviceContext& context, const CZStretchAxis& horizontal, const CZStretchAxis& vertical,
                const CZPixelSource& source, EZPixelOperation operation, uint32_t keyColor) {
    const CZSurfacePixels& target = context.surface->GetBitmap()->GetPixels();
    CZRegion area = context.GetDrawingArea();
    // The target rectangle is built at the origin and then moved: a target of 10 with a length of
    // 5 covers columns 10 to 14, as right and bottom are exclusive.
    area.Intersect(OffsetRectBy({0, 0, horizontal.targetLength, vertical.targetLength}, horizontal.target,
                                vertical.target));

    const bool shrinks =
        horizontal.sourceLength > horizontal.targetLength || vertical.sourceLength > vertical.targetLength;
    // Averaging needs both HALFTONE and a side that shrinks. It then applies to both axes, even if
    // only one of them shrinks.
    const bool average = context.stretchMode == HALFTONE && shrinks;
    std::vector<int> columns;
    std::vector<CZPixelCoverage> covered;
    std::vector<uint32_t> row;

    // The parts differ in their columns, so the lookup tables and the row buffer are made again
    // for each one.
    for (const RECT& part : area.GetRects()) {
        int left = part.left, right = part.right, top = part.top, bottom = part.bottom;
        horizontal.ClipToSource(source.pixels.width, &left, &right);
        vertical.ClipToSource(source.pixels.height, &top, &bottom);
        if (left >= right || top >= bottom) continue;

        // The columns are worked out once per part and reused for each of its rows. Only one of
        // the two tables is filled, depending on average.
        columns.clear();
        covered.clear();
        for (int x = left; x < right; x++) {
            if (average) {
                covered.emplace_back(horizontal, x, source.pixels.width);
            } else {
                columns.push_back(horizontal.GetNearest(x));
            }
        }
        row.resize(size_t(right - left));

        // When the picture is enlarged, neighbouring target rows share a source row, which is then
        // read only once: at double height, each row read serves two rows written. The value -1
        // forces the first read. It must start afresh for each part, because the buffer still
        // holds the columns of the previous one.
        int rowInHand = -1;
        for (int y = top; y < bottom; y++) {
            if (average) {
                AverageRow(source, CZPixelCoverage(vertical, y, source.pixels.height), covered, row.data());
            } else if (int nearest = vertical.GetNearest(y); nearest != rowInHand) {
                source.ReadRow(nearest, columns, row.data());
                rowInHand = nearest;
            }
            WriteRow(target, left, y, row.data(), right - left, operation, keyColor);
        }
    }
    // Reports the bounds of the whole area, which can be larger than what was written: gaps
    // between the parts and pixels beyond the source are included.
    if (!area.IsEmpty()) context.surface->AfterWrite(area.GetBounds());
}

// Whether the header is valid, apart from the depth: each function supports different ones.
bool IsKnownHeader(const BITMAPINFO* info) {
    // The null test and biSize come first, since the other fields may only be read from a full
    // header. A negative height is valid and means that the top row is first in memory.
    return info && info->bmiHeader.biSize >= sizeof(BITMAPINFOHEADER) && info->bmiHeader.biPlanes == 1 &&
           info->bmiHeader.biCompression == BI_RGB && info->bmiHeader.biWidth > 0 &&
           info->bmiHeader.biHeight != 0 && IsDrawable({info->bmiHeader.biWidth, info->bmiHeader.biHeight});
}

// Describes pixels in memory as their header does.
CZSurfacePixels DescribePixels(const BITMAPINFOHEADER& header, const void* memory) {
    const int height = std::abs(header.biHeight);
    const ptrdiff_t rowBytes = ptrdiff_t(GetRowBytes(header.biWidth, header.biBitCount));
    BYTE* firstRow = static_cast<BYTE*>(const_cast<void*>(memory));
    // With a positive height the bottom row is first in memory, so topRow points at the last row
    // and the stride is negative. For 3 rows of 8 bytes, topRow is memory + 16 and the stride -8,
    // which puts row 2 at the start of the memory. Other code can then count rows from the top for
    // both layouts.
    if (header.biHeight < 0) return {firstRow, rowBytes, header.biWidth, height, header.biBitCount};
    return {firstRow + rowBytes * (height - 1), -rowBytes, header.biWidth, height, header.biBitCount};
}

}  // namespace

// ---- Making bitmaps

HBITMAP CreateDIBSection(HDC /*context*/, const BITMAPINFO* info, UINT /*usage*/, void** pixels,
                         HANDLE section, DWORD /*offset*/) {
    // Cleared before any check, so that the caller gets a null pointer on every failure.
    if (pixels) *pixels = nullptr;
    if (section || !IsKnownHeader(info)) return nullptr;
    const BITMAPINFOHEADER& header = info->bmiHeader;
    auto bitmap =
        CZBitmap::Create(header.biWidth, std::abs(header.biHeight), header.biBitCount, header.biHeight > 0);
    if (!bitmap) return nullptr;
    // Has to happen before the bitmap is moved into the object table on the next line, after which
    // this variable is null.
    if (pixels) *pixels = bitmap->GetMemory();
    return HBITMAP(AddGdiObject(std::move(bitmap)));
}

HBITMAP CreateBitmap(int width, int height, UINT planes, UINT bitsPerPixel, const void* pixels) {
    if (planes != 1 || bitsPerPixel > 32) return nullptr;
    auto bitmap = CZBitmap::Create(width, height, int(bitsPerPixel), false);
    if (!bitmap) return nullptr;
    if (pixels) {
        // The caller's rows are padded to 2 bytes: 10 pixels of 1 bit take (10 + 15) / 16 * 2 = 2
        // bytes, and 3 pixels of 24 bits take 10.
        const size_t rowBytes = (size_t(width) * bitsPerPixel + 15) / 16 * 2;
        const BYTE* from = static_cast<const BYTE*>(pixels);
        for (int y = 0; y < height; y++, from += rowBytes) {
            // Rows are copied one by one because the bitmap's own stride can differ from that of
            // the caller's rows.
            std::memcpy(bitmap->GetPixels().topRow + bitmap->GetPixels().stride * y, from, rowBytes);
        }
    }
    return HBITMAP(AddGdiObject(std::move(bitmap)));
}

HBITMAP CreateCompatibleBitmap(HDC context, int width, int height) {
    auto found = FindDeviceContext(context);
    if (!found) return nullptr;
    // The depth is that of the bitmap now in the context, so a context that holds a mask gives
    // another mask.
    return CreateBitmap(width, height, 1, UINT(found->surface->GetBitmap()->GetBitsPerPixel()), nullptr);
}

// ---- Between device contexts

BOOL BitBlt(HDC destination, int x, int y, int width, int height, HDC source, int sourceX, int sourceY,
            DWORD operation) {
    // With equal sizes on both sides nothing shrinks, so DrawPixels doesn't average here, even in
    // HALFTONE mode.
    return StretchBlt(destination, x, y, width, height, source, sourceX, sourceY, width, height, operation);
}

BOOL StretchBlt(HDC destination, int x, int y, int width, int height, HDC source, int sourceX, int sourceY,
                int sourceWidth, int sourceHeight, DWORD operation) {
    auto to = FindDeviceContext(destination);
    auto from = FindDeviceContext(source);
    EZPixelOperation how;
    if (!to || !from || !GetOperation(operation, &how)) return 0;
    if (!IsDrawable({x, y, width, height, sourceX, sourceY, sourceWidth, sourceHeight})) return 0;
    // An empty or negative size counts as success with nothing drawn. StretchDIBits returns 0 in
    // this case instead.
    if (width <= 0 || height <= 0 || sourceWidth <= 0 || sourceHeight <= 0) return 1;

    // Both surfaces must be prepared before their pixels are read or written, including the copy
    // made below. A surface that is both source and target is prepared once.
    from->surface->BeforeAccess();
    if (to->surface != from->surface) to->surface->BeforeAccess();
    CZPixelSource pixels{from->surface->GetBitmap()->GetPixels()};

    // The colours for 0 and 1 in a mask, and the colour that becomes 1 in a mask.
    uint32_t keyColor = ToPixel(from->backgroundColor);
    // A mask drawn on a colour bitmap takes both colours from the target context: text colour for
    // 0, background colour for 1. Between two masks the colours are 0 and kZColorBits, with
    // kZColorBits as the key, so that each bit keeps its value whatever colours the contexts have.
    if (pixels.pixels.bitsPerPixel == 1) {
        const bool maskToMask = to->surface->GetBitmap()->GetBitsPerPixel() == 1;
        pixels.colors[0] = maskToMask ? 0 : ToPixel(to->textColor);
        pixels.colors[1] = maskToMask ? kZColorBits : ToPixel(to->backgroundColor);
        if (maskToMask) keyColor = kZColorBits;
    }

    // Within one bitmap the source must not change while it is read.
    std::vector<BYTE> copy;
    if (to->surface->GetBitmap() == from->surface->GetBitmap()) {
        const CZBitmap& bitmap = *from->surface->GetBitmap();
        const size_t bytes = size_t(std::abs(pixels.pixels.stride)) * size_t(bitmap.GetHeight());
        copy.assign(bitmap.GetMemory(), bitmap.GetMemory() + bytes);
        // Keeps topRow at the same offset within the copy, so the unchanged stride still fits,
        // also when it is negative. The copy has to live until DrawPixels returns.
        pixels.pixels.topRow = copy.data() + (pixels.pixels.topRow - bitmap.GetMemory());
    }

    DrawPixels(*to, {x, width, sourceX, sourceWidth}, {y, height, sourceY, sourceHeight}, pixels, how,
               keyColor);
    return 1;
}

// Returns the previous mode, or 0 for an invalid context. The mode is stored as given; DrawPixels
// only distinguishes HALFTONE from the rest.
int SetStretchBltMode(HDC context, int mode) {
    auto found = FindDeviceContext(context);
    return found ? std::exchange(found->stretchMode, mode) : 0;
}

BOOL SetBrushOrgEx(HDC context, int x, int y, POINT* previous) {
    auto found = FindDeviceContext(context);
    if (!found) return 0;
    if (previous) *previous = found->brushOrigin;
    found->brushOrigin = {x, y};
    return 1;
}

// ---- Between a device context or bitmap and pixels in memory

int StretchDIBits(HDC destination, int x, int y, int width, int height, int sourceX, int sourceY,
                  int sourceWidth, int sourceHeight, const void* pixels, const BITMAPINFO* info, UINT usage,
                  DWORD operation) {
    auto to = FindDeviceContext(destination);
    EZPixelOperation how;
    if (!to || !pixels || !IsKnownHeader(info) || !GetOperation(operation, &how)) return 0;
    const BITMAPINFOHEADER& header = info->bmiHeader;
    if (header.biBitCount != 8 && header.biBitCount != 24 && header.biBitCount != 32) return 0;
    if (!IsDrawable({x, y, width, height, sourceX, sourceY, sourceWidth, sourceHeight})) return 0;
    if (width <= 0 || height <= 0 || sourceWidth <= 0 || sourceHeight <= 0) return 0;

    CZPixelSource source{DescribePixels(header, pixels)};
    if (header.biBitCount == 8) {
        if (usage != DIB_RGB_COLORS) return 0;
        // The colour table follows the header, whose real length is biSize; headers longer than
        // BITMAPINFOHEADER are accepted, so sizeof would be wrong here.
        const BYTE* colors = reinterpret_cast<const BYTE*>(info) + header.biSize;
        // A count of 0 stands for the full table. Larger counts are cut to 256, the most that an
        // 8-bit pixel can address.
        const DWORD count = header.biClrUsed ? std::min<DWORD>(header.biClrUsed, 256) : 256;
        std::memcpy(source.colors.data(), colors, count * sizeof(RGBQUAD));
    }

    // sourceY is measured from the first row in memory, which may be the bottom one.
    const int sourceTop = header.biHeight > 0 ? header.biHeight - sourceY - sourceHeight : sourceY;

    to->surface->BeforeAccess();
    // For a bottom-up picture of height 100, sourceY 10 and sourceHeight 30 give a sourceTop of
    // 100 - 10 - 30 = 60, counted from the top as DescribePixels requires.
    DrawPixels(*to, {x, width, sourceX, sourceWidth}, {y, height, sourceTop, sourceHeight}, source, how,
               kZColorBits);
    // This is the requested number of rows, even if clipping left fewer or none to draw.
    return sourceHeight;
}

// Works in two ways: without a pixel buffer it fills in the header, so that the caller can
// allocate one of biSizeImage bytes; with a buffer it copies rows in the format that the header
// asks for. The context only has to be valid, as the pixels come from the bitmap.
int GetDIBits(HDC context, HBITMAP bitmap, UINT firstRow, UINT rows, void* pixels, BITMAPINFO* info,
              UINT usage) {
    auto object = FindGdiObject(bitmap);
    if (!FindDeviceContext(context) || !object || object->GetKind() != kZGdiBitmap || !info) return 0;
    auto source = std::static_pointer_cast<CZBitmap>(object);
    BITMAPINFOHEADER& header = info->bmiHeader;
    if (header.biSize < sizeof(BITMAPINFOHEADER)) return 0;

    if (!pixels) {
        // A depth of 0 asks for the bitmap's own. The height of 1 just selects the positive sign
        // below; otherwise the sign that the caller passed is kept.
        if (header.biBitCount == 0) {
            header.biBitCount = WORD(source->GetBitsPerPixel());
            header.biHeight = 1;
        }
        header.biWidth = source->GetWidth();
        header.biHeight = header.biHeight < 0 ? -source->GetHeight() : source->GetHeight();
        header.biPlanes = 1;
        header.biCompression = BI_RGB;
        header.biSizeImage = DWORD(GetRowBytes(header.biWidth, header.biBitCount) * source->GetHeight());
        return source->GetHeight();
    }

    const int height = source->GetHeight();
    if (!IsKnownHeader(info) || header.biWidth != source->GetWidth() || std::abs(header.biHeight) != height) {
        return 0;
    }
    const int depth = header.biBitCount;
    if (depth != 1 && depth != 8 && depth != 24 && depth != 32) return 0;
    if (firstRow >= UINT(height)) return 0;
    // The check above guarantees that at least one row is left, so the subtraction can't wrap.
    // With a height of 50, asking for 10 rows from row 45 gives 5.
    rows = std::min(rows, UINT(height) - firstRow);

    if (source->GetSurface()) source->GetSurface()->BeforeAccess();
    CZPixelSource from{source->GetPixels()};
    from.colors[1] = kZColorBits;
    std::vector<uint32_t> row(size_t(header.biWidth));
    std::vector<int> columns(row.size());
    // ReadRow takes a list of columns; here it is simply each column in order, without scaling.
    for (size_t i = 0; i < columns.size(); i++) columns[i] = int(i);

    // Rows are counted from the first one in memory.
    const ptrdiff_t rowBytes = ptrdiff_t(GetRowBytes(header.biWidth, header.biBitCount));
    BYTE* out = static_cast<BYTE*>(pixels);
    for (UINT i = 0; i < rows; i++, out += rowBytes) {
        int y = int(firstRow + i);
        // In a bottom-up buffer, row 0 is the lowest one: with a height of 50, y = 0 reads row 49.
        from.ReadRow(header.biHeight > 0 ? height - 1 - y : y, columns, row.data());
        if (depth == 8) {
            for (int x = 0; x < header.biWidth; x++) {
                uint32_t p = row[size_t(x)];
                // A weighted grey level. The weights add up to 256, so the shift by 8 divides by
                // their sum, and 128 rounds to nearest: white gives (255 * 256 + 128) >> 8 = 255
                // and can't overflow the byte.
                out[x] = BYTE(((p >> 16 & 0xFF) * 77 + (p >> 8 & 0xFF) * 151 + (p & 0xFF) * 28 + 128) >> 8);
            }
        } else {
            // The output is described as a bitmap of a single row, which is why both positions are
            // 0 and out moves on instead.
            WriteRow({out, rowBytes, header.biWidth, 1, header.biBitCount}, 0, 0, row.data(), header.biWidth,
                     kZPixelCopy, kZColorBits);
        }
    }
    return int(rows);
}
