// The functions of OpenGL 2.0 that programs use.
#pragma once

#include "render_gl/gl_entry_points.h"

// A table of function pointers that stay null until Load fills them. They cover the life of a
// program: compile shaders, attach them, link, then set uniforms while the program is in use.
struct CZShaderEntryPoints {
    PFNGLCREATESHADERPROC createShader = nullptr;
    PFNGLSHADERSOURCEPROC shaderSource = nullptr;
    PFNGLCOMPILESHADERPROC compileShader = nullptr;
    PFNGLGETSHADERIVPROC getShaderiv = nullptr;
    PFNGLDELETESHADERPROC deleteShader = nullptr;
    PFNGLCREATEPROGRAMPROC createProgram = nullptr;
    PFNGLATTACHSHADERPROC attachShader = nullptr;
    // A binding takes effect at the next link, so it must be made before linkProgram.
    PFNGLBINDATTRIBLOCATIONPROC bindAttribLocation = nullptr;
    PFNGLLINKPROGRAMPROC linkProgram = nullptr;
    PFNGLGETPROGRAMIVPROC getProgramiv = nullptr;
    PFNGLDELETEPROGRAMPROC deleteProgram = nullptr;
    PFNGLUSEPROGRAMPROC useProgram = nullptr;
    // Locations are known only after a successful link; a name that the program doesn't use gives
    // -1.
    PFNGLGETUNIFORMLOCATIONPROC getUniformLocation = nullptr;
    // The variants with a count and a pointer serve single values as well as arrays.
    PFNGLUNIFORM1IVPROC uniform1iv = nullptr;
    PFNGLUNIFORM1FVPROC uniform1fv = nullptr;
    PFNGLUNIFORM2FVPROC uniform2fv = nullptr;
    PFNGLUNIFORM3FVPROC uniform3fv = nullptr;
    PFNGLUNIFORM4FVPROC uniform4fv = nullptr;
    PFNGLUNIFORMMATRIX2FVPROC uniformMatrix2fv = nullptr;
    PFNGLUNIFORMMATRIX3FVPROC uniformMatrix3fv = nullptr;
    PFNGLUNIFORMMATRIX4FVPROC uniformMatrix4fv = nullptr;

    // True when the driver has all of them.
    bool Load() {
        // The single & evaluates every operand, so one missing function doesn't stop the search
        // for the others. After a false result some pointers may be set, so callers must go by the
        // result and not by a single pointer.
        return ZLoadGL(&createShader, "glCreateShader") & ZLoadGL(&shaderSource, "glShaderSource") &
               ZLoadGL(&compileShader, "glCompileShader") & ZLoadGL(&getShaderiv, "glGetShaderiv") &
               ZLoadGL(&deleteShader, "glDeleteShader") & ZLoadGL(&createProgram, "glCreateProgram") &
               ZLoadGL(&attachShader, "glAttachShader") &
               ZLoadGL(&bindAttribLocation, "glBindAttribLocation") & ZLoadGL(&linkProgram, "glLinkProgram") &
               ZLoadGL(&getProgramiv, "glGetProgramiv") & ZLoadGL(&deleteProgram, "glDeleteProgram") &
               ZLoadGL(&useProgram, "glUseProgram") & ZLoadGL(&getUniformLocation, "glGetUniformLocation") &
               ZLoadGL(&uniform1iv, "glUniform1iv") & ZLoadGL(&uniform1fv, "glUniform1fv") &
               ZLoadGL(&uniform2fv, "glUniform2fv") & ZLoadGL(&uniform3fv, "glUniform3fv") &
               ZLoadGL(&uniform4fv, "glUniform4fv") & ZLoadGL(&uniformMatrix2fv, "glUniformMatrix2fv") &
               ZLoadGL(&uniformMatrix3fv, "glUniformMatrix3fv") &
               ZLoadGL(&uniformMatrix4fv, "glUniformMatrix4fv");
    }
};
