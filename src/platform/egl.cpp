/*
 * Opens an EGL display that needs no window system, lists the pixel formats it can offer for
 * OpenGL, and lends out private contexts. A CZPrivateGlContext makes such a context current for
 * its lifetime and then puts back what was current before.
 */
#include "platform/egl.h"

#include <EGL/eglext.h>
#include <cstddef>
#include <map>

#include "platform/gl.h"
#include "platform/wgl.h"

EGLDisplay GetEglDisplay() {
    // The display stays open until the process ends: closing it would unload the driver under objects that
    // are still in use.
    static EGLDisplay display = [] {
        EGLDisplay found = eglGetPlatformDisplay(EGL_PLATFORM_SURFACELESS_MESA, EGL_DEFAULT_DISPLAY, nullptr);
        if (found != EGL_NO_DISPLAY && !eglInitialize(found, nullptr, nullptr)) found = EGL_NO_DISPLAY;
        return found;
    }();
    // EGL keeps this choice for each thread and starts with OpenGL ES, so it is made on every call
    // and not just when the display is opened.
    eglBindAPI(EGL_OPENGL_API);
    return display;
}

std::vector<CZPixelFormat> ListPixelFormats() {
    std::vector<CZPixelFormat> formats;
    EGLDisplay display = GetEglDisplay();
    // EGL takes these sizes as minimums, so configs with 10 bits per channel also match and are
    // sorted out below.
    const EGLint wanted[] = {EGL_SURFACE_TYPE,
                             EGL_PBUFFER_BIT,
                             EGL_RENDERABLE_TYPE,
                             EGL_OPENGL_BIT,
                             EGL_RED_SIZE,
                             8,
                             EGL_GREEN_SIZE,
                             8,
                             EGL_BLUE_SIZE,
                             8,
                             EGL_ALPHA_SIZE,
                             8,
                             EGL_DEPTH_SIZE,
                             24,
                             EGL_NONE};
    EGLint count = 0;
    // Without an array, the call only returns the number of matches.
    if (display == EGL_NO_DISPLAY || !eglChooseConfig(display, wanted, nullptr, 0, &count)) return formats;
    std::vector<EGLConfig> configs(static_cast<size_t>(count));
    eglChooseConfig(display, wanted, configs.data(), count, &count);

    // The driver's formats, for windows only. Pixels with more than 8 bits per channel, or several samples,
    // can't be read back directly.
    for (EGLConfig config : configs) {
        auto get = [&](EGLint attribute) {
            EGLint value = 0;
            eglGetConfigAttrib(display, config, attribute, &value);
            return value;
        };
        if (get(EGL_RED_SIZE) != 8 || get(EGL_ALPHA_SIZE) != 8 || get(EGL_SAMPLES) > 1) continue;
        CZPixelFormat format;
        format.flags = PFD_DRAW_TO_WINDOW | PFD_SUPPORT_OPENGL | PFD_DOUBLEBUFFER;
        format.depthBits = get(EGL_DEPTH_SIZE);
        format.stencilBits = get(EGL_STENCIL_SIZE);
        format.config = config;
        formats.push_back(format);
    }
    if (formats.empty()) return formats;

    // The system's: one for windows, one for bitmaps.
    CZPixelFormat system = formats.front();
    // Both system formats borrow the config, depth and stencil of the first driver format and come
    // last: three driver formats at 0 to 2 put the window one at 3 and the bitmap one at 4.
    system.flags = PFD_DRAW_TO_WINDOW | PFD_SUPPORT_OPENGL | PFD_DOUBLEBUFFER | PFD_GENERIC_FORMAT;
    formats.push_back(system);
    system.flags = PFD_DRAW_TO_BITMAP | PFD_SUPPORT_OPENGL | PFD_SUPPORT_GDI | PFD_GENERIC_FORMAT;
    formats.push_back(system);
    return formats;
}

namespace {

// One context for each config. They exist until the process ends, like the display.
EGLContext GetPrivateContext(EGLConfig config) {
    static auto& contexts = *new std::map<EGLConfig, EGLContext>;
    auto [found, isNew] = contexts.try_emplace(config, EGL_NO_CONTEXT);
    // A failure is remembered too, as EGL_NO_CONTEXT, and isn't tried again.
    if (isNew) found->second = eglCreateContext(GetEglDisplay(), config, EGL_NO_CONTEXT, nullptr);
    return found->second;
}

}  // namespace

CZPrivateGlContext::CZPrivateGlContext(EGLConfig config, EGLSurface surface)
    : m_previousContext(eglGetCurrentContext()), m_previousSurface(eglGetCurrentSurface(EGL_DRAW)) {
    EGLContext context = GetPrivateContext(config);
    // If this fails, the previous context stays current, so m_isCurrent has to be checked before
    // drawing.
    m_isCurrent = context != EGL_NO_CONTEXT && eglMakeCurrent(GetEglDisplay(), surface, surface, context);
}

// If nothing was current before, this just releases the private context. Nested objects must end
// in reverse order, on the thread that made them, because each restores what it found there.
CZPrivateGlContext::~CZPrivateGlContext() {
    eglMakeCurrent(GetEglDisplay(), m_previousSurface, m_previousSurface, m_previousContext);
}
