// The basic types used by the platform's functions.
//
// Quantities have a fixed size on every machine; handles and message parameters have the size of a pointer. A
// handle only identifies an object of the platform, and can't be dereferenced.
#pragma once

#include <cstdint>

using BYTE = uint8_t;
using WORD = uint16_t;
using DWORD = uint32_t;
using UINT = uint32_t;
using LONG = int32_t;
using ULONG = uint32_t;
using BOOL = int32_t;

// Statuses of the component interfaces: negative means failure.
using HRESULT = int32_t;
// The success code of other functions that return an error code.
constexpr DWORD ERROR_SUCCESS = 0;

using WPARAM = uintptr_t;
using LPARAM = intptr_t;
using LRESULT = intptr_t;

// Any handle of a kernel object, and any object that a device context can hold.
using HANDLE = void*;
using HGDIOBJ = void*;

using HWND = struct WindowHandle*;
using HDC = struct DeviceContextHandle*;
using HBITMAP = struct BitmapHandle*;
using HFONT = struct FontHandle*;
using HPEN = struct PenHandle*;
using HBRUSH = struct BrushHandle*;
using HCURSOR = struct CursorHandle*;
using HGLRC = struct GlContextHandle*;
using HINSTANCE = struct ModuleHandle*;

// A colour with red in its lowest byte, then green and blue; the top byte is 0.
using COLORREF = DWORD;

constexpr COLORREF RGB(int red, int green, int blue) {
    return COLORREF(BYTE(red)) | COLORREF(BYTE(green)) << 8 | COLORREF(BYTE(blue)) << 16;
}
constexpr BYTE GetRValue(COLORREF color) {
    return BYTE(color);
}
constexpr BYTE GetGValue(COLORREF color) {
    return BYTE(color >> 8);
}
constexpr BYTE GetBValue(COLORREF color) {
    return BYTE(color >> 16);
}

struct POINT {
    LONG x;
    LONG y;
};

struct SIZE {
    LONG cx;
    LONG cy;
};

// Right and bottom are exclusive.
struct RECT {
    LONG left;
    LONG top;
    LONG right;
    LONG bottom;
};

// The halves of a message parameter, as numbers and as signed positions.
constexpr WORD LOWORD(uintptr_t value) {
    return WORD(value);
}
constexpr WORD HIWORD(uintptr_t value) {
    return WORD(value >> 16);
}
constexpr int GET_X_LPARAM(LPARAM value) {
    return int16_t(WORD(value));
}
constexpr int GET_Y_LPARAM(LPARAM value) {
    return int16_t(WORD(value >> 16));
}
constexpr LPARAM MAKELPARAM(int low, int high) {
    return LPARAM(DWORD(WORD(low)) | DWORD(WORD(high)) << 16);
}
