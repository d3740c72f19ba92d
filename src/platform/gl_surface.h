// The buffer that OpenGL draws into in place of a window or a bitmap. For the platform itself.
//
// It is attached to the surface of a device context, and has the size of its bitmap. SwapBuffers copies a
// window's picture into the window's bitmap. For a memory bitmap, both are synchronised on every access.
#pragma once

#include <vector>

#include "platform/egl.h"
#include "platform/surface_hook.h"

class CZGlSurface : public CZSurfaceHook {
public:
    // For a bitmap, the device context must exist as long as the surface. For a window, any of its contexts
    // will do.
    CZGlSurface(HDC context, int format, EGLConfig config);
    ~CZGlSurface() override;

    int GetFormat() const { return m_format; }

    // Makes the OpenGL context current on this surface, after adapting its size to the bitmap's.
    bool MakeCurrent(EGLContext glContext);
    // Call when another surface, or none, has become current.
    void Leave() { m_glContext = EGL_NO_CONTEXT; }
    // Copies the finished picture into the window's bitmap.
    bool Present(HDC context);

    void BeforeAccess() override;
    void AfterWrite() override;
    void BitmapChanged() override;

private:
    bool Resize(const CZSurfacePixels& pixels);
    void DestroyBuffer();
    bool CopyToBitmap(const CZSurfacePixels& pixels);
    void CopyFromBitmap(const CZSurfacePixels& pixels);

    HDC m_context;  // of a bitmap; null for a window
    HWND m_window;
    int m_format;
    EGLConfig m_config;
    EGLSurface m_buffer = EGL_NO_SURFACE;
    EGLContext m_glContext = EGL_NO_CONTEXT;  // current on this surface
    int m_width = 0;
    int m_height = 0;
    bool m_drawnInto = false;  // OpenGL may have drawn since the last copy
    std::vector<BYTE> m_rows;  // for copying pixels between the two
};
