// OpenGL as the platform has it: all that render_gl sees of it.
//
// Functions beyond OpenGL 1.1 come from wglGetProcAddress (platform/wgl.h).
#pragma once

#include <GL/gl.h>
#include <GL/glext.h>

// On a context of the system's own renderer, version "1.1.0" and no extensions.
const GLubyte* GetGlString(GLenum name);
#define glGetString GetGlString
