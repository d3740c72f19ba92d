// Converts the engine's codes to those of OpenGL. Codes without a counterpart give -1, or 0 for a count.
#pragma once

#include <cstdint>

int ZGLPrimitiveMode(int primitiveType);  // GL_INVALID_ENUM for an unknown type
// The number of vertices for a number of primitives; 0 when that exceeds 32 bits.
uint32_t ZGLElementCount(int primitiveType, uint32_t primitiveCount);
int ZGLComponentType(int componentType);
int ZGLPixelFormat(int pixelType);  // of pixels that are uploaded or drawn
int ZGLBaseFormat(int pixelType);   // of textures, and of pixels that are read back
int ZChannelsOfPixelFormat(int pixelType);
int ZGLTextureEnvMode(int mode);
