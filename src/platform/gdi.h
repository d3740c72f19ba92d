// Drawing on bitmaps through device contexts.
//
// Every device context draws on a bitmap: that of a window, or the one selected into a memory context.
// Positions are measured from the top left corner, whichever row comes first in memory. Bitmaps have 32 bits
// per pixel (blue, green, red and a fourth byte that is copied along), 24, or 1 for masks.
#pragma once

#include "platform/types.h"

// ---- Device contexts

constexpr int BITSPIXEL = 12;
constexpr int PLANES = 14;

// Results of GetClipBox.
constexpr int RGN_ERROR = 0;
constexpr int NULLREGION = 1;
constexpr int SIMPLEREGION = 2;
constexpr int COMPLEXREGION = 3;

// A context of the window. For null, one that stands for the screen, on a bitmap of one pixel.
HDC GetDC(HWND window);
BOOL ReleaseDC(HWND window, HDC context);

// A memory context. It has a bitmap of one pixel until another is selected.
HDC CreateCompatibleDC(HDC context);
BOOL DeleteDC(HDC context);

// Null for a memory context and for the screen's.
HWND WindowFromDC(HDC context);
int GetDeviceCaps(HDC context, int index);
// The bounds of the area in which drawing has an effect, and the kind of that area.
int GetClipBox(HDC context, RECT* rect);

// ---- Bitmaps

struct BITMAPINFOHEADER {
    DWORD biSize;
    LONG biWidth;
    LONG biHeight;  // positive: the bottom row comes first in memory
    WORD biPlanes;
    WORD biBitCount;
    DWORD biCompression;
    DWORD biSizeImage;
    LONG biXPelsPerMeter;
    LONG biYPelsPerMeter;
    DWORD biClrUsed;
    DWORD biClrImportant;
};
static_assert(sizeof(BITMAPINFOHEADER) == 40);

struct RGBQUAD {
    BYTE rgbBlue;
    BYTE rgbGreen;
    BYTE rgbRed;
    BYTE rgbReserved;
};

// 8-bit pixels are indices of the colours after the header: 256, or biClrUsed if that isn't 0.
struct BITMAPINFO {
    BITMAPINFOHEADER bmiHeader;
    RGBQUAD bmiColors[1];
};

constexpr DWORD BI_RGB = 0;
constexpr UINT DIB_RGB_COLORS = 0;
constexpr UINT DIB_PAL_COLORS = 1;

// A bitmap whose pixels the caller can access directly, in rows padded to 4 bytes. It has 1, 24 or 32 bits
// per pixel. The pixels are freed with the bitmap.
HBITMAP CreateDIBSection(HDC context, const BITMAPINFO* info, UINT usage, void** pixels,
                         HANDLE section = nullptr, DWORD offset = 0);
// The bitmap starts as a copy of the pixels, if any are given: top row first, rows padded to 2 bytes.
HBITMAP CreateBitmap(int width, int height, UINT planes, UINT bitsPerPixel, const void* pixels);
// Creates a bitmap with the same depth as the context's.
HBITMAP CreateCompatibleBitmap(HDC context, int width, int height);

// Selects a bitmap, pen, brush or font into the context, and returns the previous object of that kind; null
// on failure. Bitmaps can only be selected into memory contexts, and into one at a time.
HGDIOBJ SelectObject(HDC context, HGDIOBJ object);
// An object that is selected into a context is freed later, when the context releases it.
BOOL DeleteObject(HGDIOBJ object);

// ---- Copying

constexpr DWORD SRCCOPY = 0x00CC0020;
constexpr DWORD SRCAND = 0x008800C6;
constexpr DWORD SRCPAINT = 0x00EE0086;

// When copying colours to 1 bit, pixels in the source's background colour become 1 and all others 0. When
// copying 1 bit to colours, 1 becomes the destination's background colour and 0 its text colour.
BOOL BitBlt(HDC destination, int x, int y, int width, int height, HDC source, int sourceX, int sourceY,
            DWORD operation);
BOOL StretchBlt(HDC destination, int x, int y, int width, int height, HDC source, int sourceX, int sourceY,
                int sourceWidth, int sourceHeight, DWORD operation);

// Draws pixels from memory (8, 24 or 32 bits, rows padded to 4 bytes), scaled. The source rectangle's y is
// measured from the first row in memory. Returns the number of source rows, 0 on failure.
int StretchDIBits(HDC destination, int x, int y, int width, int height, int sourceX, int sourceY,
                  int sourceWidth, int sourceHeight, const void* pixels, const BITMAPINFO* info, UINT usage,
                  DWORD operation);

// Copies rows of a bitmap out, with the depth (1, 8, 24 or 32 bits) and row order of the header, whose size
// must be the bitmap's; 8-bit rows are greys, and no colours are written after the header. Returns the number
// of rows, 0 on failure.
//
// Without a buffer, fills in the header instead: the bitmap's size, the bytes for all rows and, if the header
// has 0 bits per pixel, the depth.
int GetDIBits(HDC context, HBITMAP bitmap, UINT firstRow, UINT rows, void* pixels, BITMAPINFO* info,
              UINT usage);

constexpr int BLACKONWHITE = 1;
constexpr int COLORONCOLOR = 3;
constexpr int HALFTONE = 4;

// Halftone averages the pixels when shrinking; all other modes, including the initial one, use the nearest.
// Returns the previous mode.
int SetStretchBltMode(HDC context, int mode);
// Only stores the point: it makes no difference to solid brushes, and there are no others.
BOOL SetBrushOrgEx(HDC context, int x, int y, POINT* previous);

// ---- Colours and shapes

constexpr COLORREF CLR_INVALID = 0xFFFFFFFF;

// White background and black text at the start. They return the previous colour.
COLORREF SetBkColor(HDC context, COLORREF color);
COLORREF SetTextColor(HDC context, COLORREF color);
// CLR_INVALID outside the drawing area. In a mask, 1 is white and 0 is black.
COLORREF GetPixel(HDC context, int x, int y);

constexpr int PS_SOLID = 0;
constexpr int COLOR_WINDOW = 5;
constexpr int COLOR_WINDOWTEXT = 8;

// A pen of width 0 is one pixel wide.
HPEN CreatePen(int style, int width, COLORREF color);
HBRUSH CreateSolidBrush(COLORREF color);
COLORREF GetSysColor(int index);

// Both exclude the right and bottom edges.
int FillRect(HDC context, const RECT* rect, HBRUSH brush);
BOOL Rectangle(HDC context, int left, int top, int right, int bottom);

BOOL MoveToEx(HDC context, int x, int y, POINT* previous);
// Excludes the end point.
BOOL LineTo(HDC context, int x, int y);
