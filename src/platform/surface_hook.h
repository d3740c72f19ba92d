// Attaches OpenGL surfaces to device contexts. For the platform itself.
//
// A surface is what device contexts draw on: each window has one, shared by all contexts of the window, and
// each memory context has its own. To keep the pixels of a surface in another place as well, attach a hook to
// it.
#pragma once

#include <cstddef>
#include <memory>

#include "platform/types.h"

class CZSurfaceHook {
public:
    virtual ~CZSurfaceHook() = default;

    // Called before the surface's bitmap is read, written or deselected: bring its pixels up to date.
    virtual void BeforeAccess() {}
    // A drawing call has written to the bitmap.
    virtual void AfterWrite() {}
    // The surface has another bitmap, perhaps of another size.
    virtual void BitmapChanged() {}
};

// A surface has one hook, and owns it. It exists until another one is set, or until the memory context, or
// the window with all its contexts, is destroyed.
CZSurfaceHook* GetSurfaceHook(HDC context);
bool SetSurfaceHook(HDC context, std::unique_ptr<CZSurfaceHook> hook);

// The pixels of a surface's bitmap, valid until the surface gets another.
struct CZSurfacePixels {
    BYTE* topRow;
    ptrdiff_t stride;  // from a row to the one below it; negative when the bottom row comes first
    int width;
    int height;
    int bitsPerPixel;
};

// Doesn't call the hook. False for an unknown context.
bool GetSurfacePixels(HDC context, CZSurfacePixels* pixels);

// Call after writing to the pixels directly, so that a visible window is updated on the screen.
void SurfacePixelsChanged(HDC context);
