/*
 * Maps the wgl calls to EGL. SetPixelFormat attaches a CZGlSurface to a device context, and
 * wglCreateContext takes the format number from that surface but only registers a handle. The EGL
 * context itself is made by the first wglMakeCurrent, or earlier by wglShareLists. Which context
 * and surface are current is kept in shared variables here and compared with EGL's own state where
 * that matters. Format numbers tie everything together: a context can only be made current on a
 * surface with the same number.
 */
#include "platform/wgl.h"

#include <algorithm>
#include <cstring>
#include <map>
#include <memory>

#include "platform/egl.h"
#include "platform/gdi.h"
#include "platform/gl.h"
#include "platform/gl_surface.h"

namespace {

// What a handle stands for. EGL accepts a context to share with only at creation, so the EGL
// context is delayed to leave time for wglShareLists.
struct GlContext {
    int format;
    EGLConfig config;
    EGLContext egl = EGL_NO_CONTEXT;  // created on demand

    // Once the EGL context exists, the argument has no effect. After a failure the field is still
    // EGL_NO_CONTEXT, and the next call tries again.
    bool Create(EGLContext shared) {
        if (egl == EGL_NO_CONTEXT) egl = eglCreateContext(GetEglDisplay(), config, shared, nullptr);
        return egl != EGL_NO_CONTEXT;
    }
};

// The contexts by handle. Never destroyed, as static objects may still use them.
std::map<HGLRC, GlContext>& GetContexts() {
    static auto& contexts = *new std::map<HGLRC, GlContext>;
    return contexts;
}

HGLRC currentContext = nullptr;
// Not owned here: SetPixelFormat hands the surface over to the device context.
CZGlSurface* currentSurface = nullptr;
bool isSystemCurrent = false;  // the current context represents the system's own renderer
void* (*procAddressHook)(const char* name, void* address) = nullptr;

std::vector<CZPixelFormat>& GetFormats() {
    static auto& formats = *new std::vector<CZPixelFormat>(ListPixelFormats());
    return formats;
}

// Turns a number into an index: with 3 formats, 1 to 3 give entries 0 to 2, while 0 and 4 give
// null. The pointer is good until SetPixelFormats replaces the list.
const CZPixelFormat* GetFormat(int number) {
    const auto& formats = GetFormats();
    return number >= 1 && number <= int(formats.size()) ? &formats[number - 1] : nullptr;
}

// The config that a format draws with: its own, or the first that the machine has.
EGLConfig GetConfig(const CZPixelFormat& format) {
    if (format.config) return format.config;
    // Listed separately from GetFormats, because SetPixelFormats may have filled that list with
    // entries that have no config.
    static const std::vector<CZPixelFormat>& machineFormats =
        *new std::vector<CZPixelFormat>(ListPixelFormats());
    return machineFormats.empty() ? nullptr : machineFormats.front().config;
}

// The program around the engine may have changed the current context.
bool IsStillCurrent() {
    // Without a current context this looks for null, which is never a key as handles start at 1,
    // so the answer is false.
    auto found = GetContexts().find(currentContext);
    return found != GetContexts().end() && found->second.egl == eglGetCurrentContext();
}

CZGlSurface* GetSurface(HDC context) {
    // Null if the device context's hook is something other than an OpenGL surface.
    return dynamic_cast<CZGlSurface*>(GetSurfaceHook(context));
}

int GetAttribute(const CZPixelFormat& format, int attribute) {
    // Gives exactly 0 or 1 whatever the bit's value, as ChooseFormats compares the result with the
    // caller's number: PFD_STEREO is 2, but counts as 1.
    auto hasFlag = [&](DWORD flag) { return int((format.flags & flag) != 0); };
    switch (attribute) {
        case WGL_NUMBER_PIXEL_FORMATS_ARB:
            return int(GetFormats().size());
        case WGL_DRAW_TO_WINDOW_ARB:
            return hasFlag(PFD_DRAW_TO_WINDOW);
        case WGL_DRAW_TO_BITMAP_ARB:
            return hasFlag(PFD_DRAW_TO_BITMAP);
        case WGL_ACCELERATION_ARB:
            if (hasFlag(PFD_GENERIC_FORMAT)) return WGL_NO_ACCELERATION_ARB;
            return hasFlag(PFD_GENERIC_ACCELERATED) ? WGL_GENERIC_ACCELERATION_ARB
                                                    : WGL_FULL_ACCELERATION_ARB;
        case WGL_NEED_PALETTE_ARB:
            return hasFlag(PFD_NEED_PALETTE);
        case WGL_NEED_SYSTEM_PALETTE_ARB:
            return hasFlag(PFD_NEED_SYSTEM_PALETTE);
        case WGL_SUPPORT_GDI_ARB:
            return hasFlag(PFD_SUPPORT_GDI);
        case WGL_SUPPORT_OPENGL_ARB:
            return hasFlag(PFD_SUPPORT_OPENGL);
        case WGL_DOUBLE_BUFFER_ARB:
            return hasFlag(PFD_DOUBLEBUFFER);
        case WGL_STEREO_ARB:
            return hasFlag(PFD_STEREO);
        case WGL_PIXEL_TYPE_ARB:
            return WGL_TYPE_RGBA_ARB;
        case WGL_COLOR_BITS_ARB:
            return format.colorBits;
        case WGL_ALPHA_BITS_ARB:
            return format.alphaBits;
        case WGL_ACCUM_BITS_ARB:
            return format.accumBits;
        case WGL_DEPTH_BITS_ARB:
            return format.depthBits;
        case WGL_STENCIL_BITS_ARB:
            return format.stencilBits;
        case WGL_SAMPLE_BUFFERS_ARB:
            // A single sample needs no sample buffer: 0 or 1 samples give 0, and 4 samples give 1.
            return format.samples > 1;
        case WGL_SAMPLES_ARB:
            return format.samples;
        default:
            return 0;  // including pbuffers, which this platform doesn't support
    }
}

const char* GetExtensionsString(HDC context) {
    return "WGL_ARB_extensions_string WGL_ARB_pixel_format";
}

// Writes the numbers of matching formats in the order of the list, and stops at maxFormats.
// Finding none is still a success, with a count of 0.
BOOL ChooseFormats(HDC context, const int* intAttributes, const float* floatAttributes, UINT maxFormats,
                   int* formats, UINT* formatCount) {
    *formatCount = 0;
    for (int number = 1; number <= int(GetFormats().size()) && *formatCount < maxFormats; number++) {
        const CZPixelFormat& format = *GetFormat(number);
        bool matches = true;
        // The list consists of pairs of attribute and value, and ends with a zero attribute. A
        // null list accepts every format.
        for (const int* pair = intAttributes; pair && *pair; pair += 2) {
            int value = GetAttribute(format, pair[0]);
            switch (pair[0]) {
                // Counts are lower limits; other attributes must match exactly.
                case WGL_COLOR_BITS_ARB:
                case WGL_ALPHA_BITS_ARB:
                case WGL_ACCUM_BITS_ARB:
                case WGL_DEPTH_BITS_ARB:
                case WGL_STENCIL_BITS_ARB:
                case WGL_SAMPLE_BUFFERS_ARB:
                case WGL_SAMPLES_ARB:
                    // A wish for 16 depth bits accepts a format with 24, but not the other way
                    // round.
                    matches &= value >= pair[1];
                    break;
                default:
                    matches &= value == pair[1];
            }
        }
        if (matches) formats[(*formatCount)++] = number;
    }
    return true;
}

BOOL GetFormatAttributes(HDC context, int number, int layer, UINT count, const int* attributes, int* values) {
    const CZPixelFormat* format = GetFormat(number);
    // Fails before any value is written.
    if (!format || layer != 0) return false;
    for (UINT i = 0; i < count; i++) values[i] = GetAttribute(*format, attributes[i]);
    return true;
}

}  // namespace

#undef glGetString

// The #undef above makes sure that the last line calls the driver's function. For a system format
// the driver draws as well, so its version must be hidden here to make programs keep to OpenGL
// 1.1.
const GLubyte* GetGlString(GLenum name) {
    if (isSystemCurrent && name == GL_VERSION) return reinterpret_cast<const GLubyte*>("1.1.0");
    if (isSystemCurrent && name == GL_EXTENSIONS) return reinterpret_cast<const GLubyte*>("");
    return glGetString(name);
}

int ChoosePixelFormat(HDC context, const PIXELFORMATDESCRIPTOR* wanted) {
    int best = 0;
    for (int number = 1; number <= int(GetFormats().size()); number++) {
        const CZPixelFormat& format = *GetFormat(number);
        if (format.flags & PFD_GENERIC_FORMAT) continue;
        if (format.depthBits >= wanted->cDepthBits && format.stencilBits >= wanted->cStencilBits)
            return number;
        // Keeps the first driver format as a fallback. If format 1 is a system format and 2 and 3
        // have too few stencil bits, the result is 2.
        if (!best) best = number;
    }
    return best;
}

int DescribePixelFormat(HDC context, int number, UINT size, PIXELFORMATDESCRIPTOR* descriptor) {
    const CZPixelFormat* format = GetFormat(number);
    if (!format) return 0;
    if (descriptor) {
        if (size < sizeof *descriptor) return 0;
        *descriptor = {};
        descriptor->nSize = sizeof *descriptor;
        descriptor->nVersion = 1;
        descriptor->dwFlags = format->flags;
        descriptor->iPixelType = PFD_TYPE_RGBA;
        descriptor->cColorBits = BYTE(format->colorBits);
        // Blue is in the lowest byte, as its shift stays 0: red 0x12, green 0x34, blue 0x56 and
        // alpha 0xFF make the pixel 0xFF123456.
        descriptor->cRedBits = descriptor->cGreenBits = descriptor->cBlueBits = 8;
        descriptor->cRedShift = 16;
        descriptor->cGreenShift = 8;
        descriptor->cAlphaBits = BYTE(format->alphaBits);
        descriptor->cAlphaShift = 24;
        descriptor->cAccumBits = BYTE(format->accumBits);
        descriptor->cDepthBits = BYTE(format->depthBits);
        descriptor->cStencilBits = BYTE(format->stencilBits);
    }
    // A call with a null descriptor gets here too, so that a caller can ask for the count alone.
    return int(GetFormats().size());
}

BOOL SetPixelFormat(HDC context, int number, const PIXELFORMATDESCRIPTOR* descriptor) {
    // The surface from the first successful call stays, and only its number is compared.
    if (CZGlSurface* surface = GetSurface(context)) return surface->GetFormat() == number;
    const CZPixelFormat* format = GetFormat(number);
    // A device context without a window counts as a bitmap, and the format must be able to draw
    // into that kind.
    DWORD kind = WindowFromDC(context) ? PFD_DRAW_TO_WINDOW : PFD_DRAW_TO_BITMAP;
    if (!format || !(format->flags & kind) || !GetConfig(*format)) return false;
    return SetSurfaceHook(context, std::make_unique<CZGlSurface>(context, number, GetConfig(*format)));
}

HGLRC wglCreateContext(HDC context) {
    CZGlSurface* surface = GetSurface(context);
    const CZPixelFormat* format = surface ? GetFormat(surface->GetFormat()) : nullptr;
    if (!format) return nullptr;
    static uintptr_t lastHandle = 0;
    // Numbers are not reused, so the handle of a deleted context can't come to mean a later one.
    HGLRC handle = reinterpret_cast<HGLRC>(++lastHandle);
    GetContexts()[handle] = {surface->GetFormat(), GetConfig(*format)};
    return handle;
}

BOOL wglDeleteContext(HGLRC glContext) {
    auto found = GetContexts().find(glContext);
    if (found == GetContexts().end()) return false;
    // EGL keeps a destroyed context alive while it is current, so it is released first. This call
    // leaves the map alone, and the iterator stays valid.
    if (glContext == currentContext) wglMakeCurrent(nullptr, nullptr);
    if (found->second.egl != EGL_NO_CONTEXT) eglDestroyContext(GetEglDisplay(), found->second.egl);
    GetContexts().erase(found);
    return true;
}

BOOL wglMakeCurrent(HDC context, HGLRC glContext) {
    if (!glContext) {
        // If the surrounding program has made its own context current in the meantime, that one is
        // left in place.
        if (IsStillCurrent()) eglMakeCurrent(GetEglDisplay(), EGL_NO_SURFACE, EGL_NO_SURFACE, EGL_NO_CONTEXT);
        if (currentSurface) currentSurface->Leave();
        currentContext = nullptr;
        currentSurface = nullptr;
        isSystemCurrent = false;
        return true;
    }

    auto found = GetContexts().find(glContext);
    CZGlSurface* surface = GetSurface(context);
    // Create comes last, so that a call with a wrong handle or format makes no EGL context, which
    // would rule out wglShareLists for it.
    if (found == GetContexts().end() || !surface || surface->GetFormat() != found->second.format ||
        !found->second.Create(EGL_NO_CONTEXT)) {
        return false;
    }
    // The variables alone don't suffice here: if other code has changed EGL's context, it must be
    // made current again.
    if (glContext == currentContext && surface == currentSurface && IsStillCurrent()) return true;
    if (!surface->MakeCurrent(found->second.egl)) return false;
    // The old surface is left only after the switch has succeeded. A change of context on the same
    // surface doesn't leave it.
    if (currentSurface && currentSurface != surface) currentSurface->Leave();
    currentContext = glContext;
    currentSurface = surface;
    isSystemCurrent = GetFormat(found->second.format)->flags & PFD_GENERIC_FORMAT;
    return true;
}

HGLRC wglGetCurrentContext() {
    return IsStillCurrent() ? currentContext : nullptr;
}

BOOL wglShareLists(HGLRC first, HGLRC second) {
    auto& contexts = GetContexts();
    auto from = contexts.find(first), to = contexts.find(second);
    // The second context can't have an EGL context yet, since sharing is fixed at creation. The
    // first may have one, and otherwise gets it below.
    if (from == contexts.end() || to == contexts.end() || from == to || to->second.egl != EGL_NO_CONTEXT) {
        return false;
    }
    return from->second.Create(EGL_NO_CONTEXT) && to->second.Create(from->second.egl);
}

BOOL SwapBuffers(HDC context) {
    CZGlSurface* surface = GetSurface(context);
    // Only windows have something to present to; for a bitmap the result is false.
    return surface && WindowFromDC(context) && surface->Present(context);
}

void* wglGetProcAddress(const char* name) {
    if (!currentContext || isSystemCurrent) return nullptr;
    void* address = nullptr;
    if (!std::strcmp(name, "wglGetExtensionsStringARB")) {
        address = reinterpret_cast<void*>(&GetExtensionsString);
    } else if (!std::strcmp(name, "wglChoosePixelFormatARB")) {
        address = reinterpret_cast<void*>(&ChooseFormats);
    } else if (!std::strcmp(name, "wglGetPixelFormatAttribivARB")) {
        address = reinterpret_cast<void*>(&GetFormatAttributes);
    } else {
        address = reinterpret_cast<void*>(eglGetProcAddress(name));
    }
    // The hook is also asked when the address is null, but not after the early return for system
    // formats.
    return procAddressHook ? procAddressHook(name, address) : address;
}

void SetPixelFormats(std::vector<CZPixelFormat> formats) {
    // Assigns to the same vector, so references from GetFormats stay valid, but pointers to its
    // entries don't.
    GetFormats() = formats.empty() ? ListPixelFormats() : std::move(formats);
}

void SetProcAddressHook(void* (*hook)(const char* name, void* address)) {
    procAddressHook = hook;
}

int CountGlContexts() {
    return int(GetContexts().size());
}
