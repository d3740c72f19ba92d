// OpenGL contexts on windows and on memory bitmaps.
//
// All device contexts share one list of pixel formats, numbered from 1. Driver formats draw into windows,
// with all features of the driver. System formats represent a software renderer with OpenGL 1.1 and no
// extensions: one draws into windows, and one into bitmaps that GDI can draw on, too. Drawing takes place
// offscreen: SwapBuffers shows the picture in a window; a bitmap contains it whenever a GDI call accesses it.
#pragma once

#include <vector>

#include "platform/types.h"

constexpr DWORD PFD_DOUBLEBUFFER = 0x0001;
constexpr DWORD PFD_STEREO = 0x0002;
constexpr DWORD PFD_DRAW_TO_WINDOW = 0x0004;
constexpr DWORD PFD_DRAW_TO_BITMAP = 0x0008;
constexpr DWORD PFD_SUPPORT_GDI = 0x0010;
constexpr DWORD PFD_SUPPORT_OPENGL = 0x0020;
constexpr DWORD PFD_GENERIC_FORMAT = 0x0040;  // the system's own renderer
constexpr DWORD PFD_NEED_PALETTE = 0x0080;
constexpr DWORD PFD_NEED_SYSTEM_PALETTE = 0x0100;
constexpr DWORD PFD_GENERIC_ACCELERATED = 0x1000;  // a driver on top of it
constexpr BYTE PFD_TYPE_RGBA = 0;

struct PIXELFORMATDESCRIPTOR {
    WORD nSize;
    WORD nVersion;
    DWORD dwFlags;
    BYTE iPixelType;
    BYTE cColorBits;
    BYTE cRedBits;
    BYTE cRedShift;
    BYTE cGreenBits;
    BYTE cGreenShift;
    BYTE cBlueBits;
    BYTE cBlueShift;
    BYTE cAlphaBits;
    BYTE cAlphaShift;
    BYTE cAccumBits;
    BYTE cAccumRedBits;
    BYTE cAccumGreenBits;
    BYTE cAccumBlueBits;
    BYTE cAccumAlphaBits;
    BYTE cDepthBits;
    BYTE cStencilBits;
    BYTE cAuxBuffers;
    BYTE iLayerType;
    BYTE bReserved;
    DWORD dwLayerMask;
    DWORD dwVisibleMask;
    DWORD dwDamageMask;
};
static_assert(sizeof(PIXELFORMATDESCRIPTOR) == 40);

// The first driver format with at least the depth and stencil bits of the description, otherwise the first
// driver format; 0 when there is none.
int ChoosePixelFormat(HDC context, const PIXELFORMATDESCRIPTOR* wanted);
// Returns the number of formats; 0 for a format that isn't there. The descriptor may be null.
int DescribePixelFormat(HDC context, int format, UINT size, PIXELFORMATDESCRIPTOR* descriptor);
// Can be set only once, but setting the same format again succeeds.
BOOL SetPixelFormat(HDC context, int format, const PIXELFORMATDESCRIPTOR* descriptor);

// The device context must have a pixel format. The new context can be made current on any device context with
// the same format.
HGLRC wglCreateContext(HDC context);
BOOL wglDeleteContext(HGLRC glContext);
// With null for both, no context is current.
BOOL wglMakeCurrent(HDC context, HGLRC glContext);
HGLRC wglGetCurrentContext();
// From now on, the second context shares the textures, buffers and programs of the first. It must not have
// been current or shared before.
BOOL wglShareLists(HGLRC first, HGLRC second);
BOOL SwapBuffers(HDC context);

// Null without a current context, and for system formats. Any name that begins with "gl" has an address, even
// if the driver lacks the function: check its version or extension first.
void* wglGetProcAddress(const char* name);

// The types of three functions from wglGetProcAddress.
using PFNWGLGETEXTENSIONSSTRINGARBPROC = const char* (*)(HDC context);
using PFNWGLCHOOSEPIXELFORMATARBPROC = BOOL (*)(HDC context, const int* intAttributes,
                                                const float* floatAttributes, UINT maxFormats, int* formats,
                                                UINT* formatCount);
using PFNWGLGETPIXELFORMATATTRIBIVARBPROC = BOOL (*)(HDC context, int format, int layer, UINT count,
                                                     const int* attributes, int* values);

constexpr int WGL_NUMBER_PIXEL_FORMATS_ARB = 0x2000;
constexpr int WGL_DRAW_TO_WINDOW_ARB = 0x2001;
constexpr int WGL_DRAW_TO_BITMAP_ARB = 0x2002;
constexpr int WGL_ACCELERATION_ARB = 0x2003;
constexpr int WGL_NEED_PALETTE_ARB = 0x2004;
constexpr int WGL_NEED_SYSTEM_PALETTE_ARB = 0x2005;
constexpr int WGL_SUPPORT_GDI_ARB = 0x200F;
constexpr int WGL_SUPPORT_OPENGL_ARB = 0x2010;
constexpr int WGL_DOUBLE_BUFFER_ARB = 0x2011;
constexpr int WGL_STEREO_ARB = 0x2012;
constexpr int WGL_PIXEL_TYPE_ARB = 0x2013;
constexpr int WGL_COLOR_BITS_ARB = 0x2014;
constexpr int WGL_ALPHA_BITS_ARB = 0x201B;
constexpr int WGL_ACCUM_BITS_ARB = 0x201D;
constexpr int WGL_DEPTH_BITS_ARB = 0x2022;
constexpr int WGL_STENCIL_BITS_ARB = 0x2023;
constexpr int WGL_NO_ACCELERATION_ARB = 0x2025;
constexpr int WGL_GENERIC_ACCELERATION_ARB = 0x2026;
constexpr int WGL_FULL_ACCELERATION_ARB = 0x2027;
constexpr int WGL_TYPE_RGBA_ARB = 0x202B;
constexpr int WGL_DRAW_TO_PBUFFER_ARB = 0x202D;
constexpr int WGL_SAMPLE_BUFFERS_ARB = 0x2041;
constexpr int WGL_SAMPLES_ARB = 0x2042;

// ---- For tests

// An entry of the list of pixel formats.
struct CZPixelFormat {
    DWORD flags = 0;  // PFD_...
    int colorBits = 32;
    int alphaBits = 8;
    int accumBits = 0;
    int depthBits = 24;
    int stencilBits = 0;
    int samples = 0;
    void* config = nullptr;  // the driver's; null for any that can draw
};

// Replaces the list of formats; an empty one restores the machine's own.
void SetPixelFormats(std::vector<CZPixelFormat> formats);

// The hook gets each address that wglGetProcAddress has found, and returns the one to use. Null removes it.
void SetProcAddressHook(void* (*hook)(const char* name, void* address));

// Contexts that were created and not deleted yet, and surfaces that OpenGL draws into.
int CountGlContexts();
int CountGlSurfaces();
