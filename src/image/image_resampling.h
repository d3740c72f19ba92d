// Changes the size of a picture with a cubic B-spline: for textures that must have a size that OpenGL
// accepts, and for mipmaps.
#pragma once

#include <cstdint>

#include "core/aligned_block.h"

// Types RGB and RGBA only, -1 for others.
int ZResampleBSpline(int type, int width, int height, const uint8_t* pixels, int newWidth, int newHeight,
                     CZBufferPtr* newPixels);
