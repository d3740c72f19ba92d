// The EGL display that all OpenGL contexts and surfaces of the process live on. For the platform itself.
#pragma once

#define EGL_NO_X11
#include <EGL/egl.h>
#include <vector>

#include "platform/types.h"

struct CZPixelFormat;

// The surfaceless display: it needs no screen. EGL_NO_DISPLAY when there is no OpenGL here.
EGLDisplay GetEglDisplay();

// The pixel formats of this machine: a driver format for each config that will do, then the system's two.
std::vector<CZPixelFormat> ListPixelFormats();

// Makes a context of the platform's own current on a surface for its lifetime. It has OpenGL's state of the
// start; what was current before comes back in its own state.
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
