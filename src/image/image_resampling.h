// Changes the size of a picture with a cubic B-spline: for textures that must have a size that OpenGL
// accepts, and for mipmaps.
#pragma once

#include <cstdint>

// Types RGB and RGBA only, -1 for others. The caller frees the result with ZFreeBuffer.
int ZResampleBSpline(int type, int width, int height, const uint8_t* pixels, int newWidth, int newHeight,
                     uint8_t** newPixels);
