// The functions beyond OpenGL 1.1 that a port uses; null if the driver lacks them.
#pragma once

#include <string>

#include "platform/gl.h"
#include "platform/wgl.h"

// Loads one entry point of the current context. False when the driver lacks it.
template <class Function>
bool ZLoadGL(Function* function, const std::string& name) {
    *function = reinterpret_cast<Function>(wglGetProcAddress(name.c_str()));
    return *function != nullptr;
}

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

    // Load the functions for vertex attributes and for buffers, whose names end in "ARB" in old versions.
    // True when the driver has all of them.
    bool LoadAttributes(const std::string& suffix) {
        return ZLoadGL(&vertexAttribPointer, "glVertexAttribPointer" + suffix) &
               ZLoadGL(&disableVertexAttribArray, "glDisableVertexAttribArray" + suffix) &
               ZLoadGL(&enableVertexAttribArray, "glEnableVertexAttribArray" + suffix);
    }
    bool LoadBuffers(const std::string& suffix) {
        return ZLoadGL(&genBuffers, "glGenBuffers" + suffix) &
               ZLoadGL(&deleteBuffers, "glDeleteBuffers" + suffix) &
               ZLoadGL(&bindBuffer, "glBindBuffer" + suffix) & ZLoadGL(&bufferData, "glBufferData" + suffix) &
               ZLoadGL(&bufferSubData, "glBufferSubData" + suffix);
    }
};
