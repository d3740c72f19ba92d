// The EGL display that all OpenGL contexts and surfaces of the process live on. For the platform itself.
#pragma once

#define EGL_NO_X11
#include <EGL/egl.h>
#include <vector>

#include "platform/types.h"

struct CZPixelFormat;

// The surfaceless display, which needs no screen. EGL_NO_DISPLAY when OpenGL isn't available.
EGLDisplay GetEglDisplay();

// The pixel formats of this machine: one driver format for each suitable EGL config, then the two system
// formats.
std::vector<CZPixelFormat> ListPixelFormats();

// Makes one of the platform's own contexts current on a surface for its lifetime. The context has OpenGL's
// initial state. Afterwards the previous context is current again, with its state unchanged.
class CZPrivateGlContext {
public:
    CZPrivateGlContext(EGLConfig config, EGLSurface surface);
    CZPrivateGlContext(const CZPrivateGlContext&) = delete;
    ~CZPrivateGlContext();

    bool IsCurrent() const { return m_isCurrent; }

private:
    EGLContext m_previousContext;
    EGLSurface m_previousSurface;
    bool m_isCurrent = false;
};
