// The OpenGL functions and constants for render_gl.
//
// Functions beyond OpenGL 1.1 come from wglGetProcAddress (platform/wgl.h).
#pragma once

#include <GL/gl.h>
#include <GL/glext.h>

// Like glGetString, but reports version "1.1.0" and no extensions for a context of the system's own renderer.
const GLubyte* GetGlString(GLenum name);
#define glGetString GetGlString
