// The engine's codes as OpenGL knows them. A code without a counterpart gives -1, or 0 for a count.
#pragma once

#include <cstdint>

int ZGLPrimitiveMode(int primitiveType);  // GL_INVALID_ENUM for an unknown type
// How many vertices a number of primitives takes; 0 when that doesn't fit into 32 bits.
uint32_t ZGLElementCount(int primitiveType, uint32_t primitiveCount);
int ZGLComponentType(int componentType);
int ZGLPixelFormat(int pixelType);  // of pixels that are uploaded
int ZGLBaseFormat(int pixelType);   // of textures, and of pixels that are read or drawn
int ZChannelsOfPixelFormat(int pixelType);
int ZGLTextureEnvMode(int mode);
