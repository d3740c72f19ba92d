// Drawing on bitmaps through device contexts.
//
// Every device context draws on a bitmap: a window's own, or the one that was
// selected into a memory context. Positions count from the top left corner,
// wherever the first row lies in memory. Bitmaps have 32 bits for a pixel
// (blue, green, red and a fourth byte that copies keep), 24, or 1 for masks.
#pragma once

#include "platform/types.h"

// ---- Device contexts

constexpr int BITSPIXEL = 12;
constexpr int PLANES = 14;

// Answers of GetClipBox.
constexpr int RGN_ERROR = 0;
constexpr int NULLREGION = 1;
constexpr int SIMPLEREGION = 2;
constexpr int COMPLEXREGION = 3;

// The context of a window, or with null of the whole screen.
HDC GetDC(HWND window);
BOOL ReleaseDC(HWND window, HDC context);

// A memory context. It has a bitmap of one pixel until another is selected.
HDC CreateCompatibleDC(HDC context);
BOOL DeleteDC(HDC context);

// Null for a memory context and for the screen's.
HWND WindowFromDC(HDC context);
int GetDeviceCaps(HDC context, int index);
// The rectangle around all that drawing can reach, and what kind of area it is.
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

// 8-bit pixels are numbers of the colours that follow the header: 256, or
// biClrUsed when that isn't 0.
struct BITMAPINFO {
    BITMAPINFOHEADER bmiHeader;
    RGBQUAD bmiColors[1];
};

constexpr DWORD BI_RGB = 0;
constexpr UINT DIB_RGB_COLORS = 0;
constexpr UINT DIB_PAL_COLORS = 1;

// A bitmap whose pixels the caller reads and writes too, in rows padded to 4
// bytes. It has 1, 24 or 32 bits for a pixel. The pixels go with the bitmap.
HBITMAP CreateDIBSection(HDC context, const BITMAPINFO* info, UINT usage, void** pixels,
                         HANDLE section = nullptr, DWORD offset = 0);
// With pixels the bitmap starts as a copy: top row first, padded to 2 bytes.
HBITMAP CreateBitmap(int width, int height, UINT planes, UINT bitsPerPixel, const void* pixels);
// With the depth of the bitmap that the context holds.
HBITMAP CreateCompatibleBitmap(HDC context, int width, int height);

// Puts a bitmap, pen, brush or font into the context and answers the object of
// that kind that was there; null on failure. Only a memory context takes a
// bitmap, and a bitmap is in one context at a time.
HGDIOBJ SelectObject(HDC context, HGDIOBJ object);
// An object that a context holds lives on until the context lets go of it.
BOOL DeleteObject(HGDIOBJ object);

// ---- Copying

constexpr DWORD SRCCOPY = 0x00CC0020;
constexpr DWORD SRCAND = 0x008800C6;
constexpr DWORD SRCPAINT = 0x00EE0086;

// From colours to 1 bit, pixels of the source's background colour become 1 and
// all others 0. From 1 bit to colours, 1 gives the destination's background
// colour and 0 its text colour.
BOOL BitBlt(HDC destination, int x, int y, int width, int height, HDC source, int sourceX, int sourceY,
            DWORD operation);
BOOL StretchBlt(HDC destination, int x, int y, int width, int height, HDC source, int sourceX, int sourceY,
                int sourceWidth, int sourceHeight, DWORD operation);

// Draws pixels in memory (8, 24 or 32 bits, rows padded to 4 bytes), scaled.
// The source rectangle's y counts from the row that comes first in memory.
// Answers the number of source rows, 0 on failure.
int StretchDIBits(HDC destination, int x, int y, int width, int height, int sourceX, int sourceY,
                  int sourceWidth, int sourceHeight, const void* pixels, const BITMAPINFO* info, UINT usage,
                  DWORD operation);

// Copies rows of a bitmap out, with the depth (1, 8, 24 or 32 bits) and row order
// of the header, whose size must be the bitmap's; 8-bit rows are greys, and no
// colours are written behind the header. Answers the number of rows, 0 on failure.
//
// Without a buffer it fills in the header instead: the bitmap's size, the bytes
// that all rows take and, where the header has 0 bits a pixel, the depth.
int GetDIBits(HDC context, HBITMAP bitmap, UINT firstRow, UINT rows, void* pixels, BITMAPINFO* info,
              UINT usage);

constexpr int BLACKONWHITE = 1;
constexpr int COLORONCOLOR = 3;
constexpr int HALFTONE = 4;

// Halftone averages the pixels that shrink into one; all other modes, and the
// mode at the start, take the nearest. Answers the previous mode.
int SetStretchBltMode(HDC context, int mode);
// Solid brushes look the same from everywhere: only the point is kept.
BOOL SetBrushOrgEx(HDC context, int x, int y, POINT* previous);

// ---- Colours and shapes

constexpr COLORREF CLR_INVALID = 0xFFFFFFFF;

// White background and black text at the start. They answer the previous colour.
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

// Both leave out the right and the bottom edge.
int FillRect(HDC context, const RECT* rect, HBRUSH brush);
BOOL Rectangle(HDC context, int left, int top, int right, int bottom);

BOOL MoveToEx(HDC context, int x, int y, POINT* previous);
// Leaves out its end point.
BOOL LineTo(HDC context, int x, int y);
