// The functions beyond OpenGL 1.1 that a port uses; null if the driver lacks them.
#pragma once

#include "platform/gl.h"
#include "platform/wgl.h"

struct CZGLEntryPoints {
    PFNGLACTIVETEXTUREPROC activeTexture = nullptr;
    PFNGLVERTEXATTRIBPOINTERPROC vertexAttribPointer = nullptr;
    PFNGLDISABLEVERTEXATTRIBARRAYPROC disableVertexAttribArray = nullptr;
    PFNGLENABLEVERTEXATTRIBARRAYPROC enableVertexAttribArray = nullptr;
    PFNGLGENBUFFERSPROC genBuffers = nullptr;
    PFNGLDELETEBUFFERSPROC deleteBuffers = nullptr;
    PFNGLBINDBUFFERPROC bindBuffer = nullptr;
    PFNGLBUFFERDATAPROC bufferData = nullptr;
    PFNGLBUFFERSUBDATAPROC bufferSubData = nullptr;
    PFNGLGENERATEMIPMAPPROC generateMipmap = nullptr;
    PFNGLGETSTRINGIPROC getStringi = nullptr;
};

// Loads one entry point of the current context.
template <class Function>
bool ZLoadGL(Function* function, const char* name) {
    *function = reinterpret_cast<Function>(wglGetProcAddress(name));
    return *function != nullptr;
}
