/*
 * Gives OpenGL an off-screen buffer in place of a window or memory bitmap, and carries pixels
 * between the two. MakeCurrent fits the buffer to the bitmap's size before attaching the context.
 * A window's picture leaves the buffer through Present, while a memory bitmap is kept in step by
 * the hook's calls before an access, after a write and after a change of bitmap. Resizing and
 * destroying rely on m_glContext to know whether a context is attached, so Leave must be called
 * once it has moved elsewhere.
 */
#include "platform/gl_surface.h"

#include <algorithm>
#include <cstdlib>
#include <cstring>

#include "platform/egl.h"
#include "platform/gdi.h"
#include "platform/gl.h"
#include "platform/wgl.h"

namespace {

int surfaceCount = 0;

// Copies rows between OpenGL's order, bottom row first, and a bitmap.
void CopyRows(const CZSurfacePixels& pixels, int width, int height, BYTE* rows, bool toBitmap) {
    size_t rowBytes = size_t(width) * 4;
    for (int y = 0; y < height; y++) {
        // OpenGL's row 0 is the bitmap's last row: with a height of 3, it lies two strides from
        // topRow. Since the bitmap's full height is used, a smaller copy stays aligned at the
        // bottom.
        BYTE* bitmapRow = pixels.topRow + pixels.stride * (pixels.height - 1 - y);
        BYTE* row = rows + rowBytes * y;
        std::memcpy(toBitmap ? bitmapRow : row, toBitmap ? row : bitmapRow, rowBytes);
    }
}

}  // namespace

int CountGlSurfaces() {
    return surfaceCount;
}

CZGlSurface::CZGlSurface(HDC context, int format, EGLConfig config)
    : m_context(context), m_window(WindowFromDC(context)), m_format(format), m_config(config) {
    // A window's context may be destroyed before the window.
    if (m_window) m_context = nullptr;
    surfaceCount++;
}

CZGlSurface::~CZGlSurface() {
    DestroyBuffer();
    surfaceCount--;
}

bool CZGlSurface::MakeCurrent(EGLContext glContext) {
    HDC context = m_window ? GetDC(m_window) : m_context;
    CZSurfacePixels pixels;
    bool isSized = GetSurfacePixels(context, &pixels) && Resize(pixels);
    if (m_window) ReleaseDC(m_window, context);
    if (!isSized || !eglMakeCurrent(GetEglDisplay(), m_buffer, m_buffer, glContext)) return false;
    m_glContext = glContext;
    m_drawnInto = true;
    return true;
}

bool CZGlSurface::Resize(const CZSurfacePixels& pixels) {
    // A window without an area still has a context that can be current.
    int width = std::max(pixels.width, 1), height = std::max(pixels.height, 1);
    // An unchanged size keeps the buffer, and with it the picture drawn so far.
    if (m_buffer != EGL_NO_SURFACE && width == m_width && height == m_height) return true;

    if (!m_window && pixels.bitsPerPixel != 32) return false;
    const EGLint size[] = {EGL_WIDTH, width, EGL_HEIGHT, height, EGL_NONE};
    // The new buffer is created before the old one is touched, so a failure leaves the surface as
    // it was.
    EGLSurface buffer = eglCreatePbufferSurface(GetEglDisplay(), m_config, size);
    if (buffer == EGL_NO_SURFACE) return false;

    // The OpenGL context that is current moves over to the new buffer.
    if (m_glContext != EGL_NO_CONTEXT) eglMakeCurrent(GetEglDisplay(), buffer, buffer, m_glContext);
    if (m_buffer != EGL_NO_SURFACE) eglDestroySurface(GetEglDisplay(), m_buffer);
    m_buffer = buffer;
    m_width = width;
    m_height = height;
    // A new buffer has no defined content, so it takes the bitmap's pixels. The size must be
    // stored first, because the copy is clipped to it.
    if (!m_window) CopyFromBitmap(pixels);
    return true;
}

void CZGlSurface::DestroyBuffer() {
    if (m_buffer == EGL_NO_SURFACE) return;
    // EGL keeps a destroyed surface alive while it is current, so the context is released first.
    if (m_glContext != EGL_NO_CONTEXT) wglMakeCurrent(nullptr, nullptr);
    eglDestroySurface(GetEglDisplay(), m_buffer);
    m_buffer = EGL_NO_SURFACE;
}

bool CZGlSurface::CopyToBitmap(const CZSurfacePixels& pixels) {
    int width = std::min(m_width, pixels.width), height = std::min(m_height, pixels.height);
    if (width <= 0 || height <= 0 || pixels.bitsPerPixel != 32) return false;
    CZPrivateGlContext context(m_config, m_buffer);
    if (!context.IsCurrent()) return false;

    glPixelStorei(GL_PACK_ALIGNMENT, 4);
    // True if the rows lie bottom first without gaps, such as a stride of -400 for a width of 100.
    // Then OpenGL can write straight into the bitmap, starting at its last row. Other layouts, or
    // a width that was clipped, go through m_rows.
    if (pixels.stride == -ptrdiff_t(width) * 4) {
        // The bitmap has the order of OpenGL.
        glReadPixels(0, 0, width, height, GL_BGRA, GL_UNSIGNED_BYTE,
                     pixels.topRow + pixels.stride * (pixels.height - 1));
    } else {
        m_rows.resize(size_t(width) * height * 4);
        glReadPixels(0, 0, width, height, GL_BGRA, GL_UNSIGNED_BYTE, m_rows.data());
        CopyRows(pixels, width, height, m_rows.data(), true);
    }
    return true;
}

void CZGlSurface::CopyFromBitmap(const CZSurfacePixels& pixels) {
    int width = std::min(m_width, pixels.width), height = std::min(m_height, pixels.height);
    if (width <= 0 || height <= 0 || pixels.bitsPerPixel != 32) return;
    CZPrivateGlContext context(m_config, m_buffer);
    if (!context.IsCurrent()) return;

    const BYTE* rows = pixels.topRow + pixels.stride * (pixels.height - 1);
    if (pixels.stride != -ptrdiff_t(width) * 4) {
        m_rows.resize(size_t(width) * height * 4);
        CopyRows(pixels, width, height, m_rows.data(), false);
        rows = m_rows.data();
    }
    // The private context may still have the viewport of a buffer with another size.
    glViewport(0, 0, m_width, m_height);
    glLoadIdentity();
    // Dithering could alter the colours on their way into the buffer.
    glDisable(GL_DITHER);
    // With identity matrices, this is the lower left corner of the viewport, where the first row
    // belongs.
    glRasterPos2f(-1, -1);
    glDrawPixels(width, height, GL_BGRA, GL_UNSIGNED_BYTE, rows);
}

bool CZGlSurface::Present(HDC context) {
    CZSurfacePixels pixels;
    if (m_buffer == EGL_NO_SURFACE || !GetSurfacePixels(context, &pixels) || !CopyToBitmap(pixels))
        return false;
    SurfacePixelsChanged(context);
    return true;
}

void CZGlSurface::BeforeAccess() {
    // Without new drawing, the slow read from OpenGL is skipped. After Leave, one more copy is
    // made, and then none until MakeCurrent sets the flag again.
    if (m_window || m_buffer == EGL_NO_SURFACE || !m_drawnInto) return;
    CZSurfacePixels pixels;
    if (GetSurfacePixels(m_context, &pixels)) CopyToBitmap(pixels);
    // While a context is current here, more may be drawn at any time.
    m_drawnInto = m_glContext != EGL_NO_CONTEXT;
}

// Copies the whole overlapping area back, not just what was written. BeforeAccess must have
// fetched OpenGL's drawing before the write, or it would be overwritten here.
void CZGlSurface::AfterWrite() {
    if (m_window || m_buffer == EGL_NO_SURFACE) return;
    CZSurfacePixels pixels;
    if (GetSurfacePixels(m_context, &pixels)) CopyFromBitmap(pixels);
}

void CZGlSurface::BitmapChanged() {
    if (m_buffer == EGL_NO_SURFACE) return;
    // A window without a current context can be resized when one becomes current. The pixels of a bitmap must
    // be copied now.
    HDC context = m_window ? GetDC(m_window) : m_context;
    CZSurfacePixels pixels;
    if (GetSurfacePixels(context, &pixels)) {
        bool sameSize = pixels.width == m_width && pixels.height == m_height;
        // Resize returns early when the size is the same, so a different bitmap of equal size has
        // to be copied here.
        if (!m_window && sameSize) {
            CopyFromBitmap(pixels);
        } else if (!m_window || m_glContext != EGL_NO_CONTEXT) {
            Resize(pixels);
        }
    }
    if (m_window) ReleaseDC(m_window, context);
}
