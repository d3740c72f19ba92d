// Scales a picture to any size. When it shrinks, pixels are averaged.
#pragma once

#include <cstdint>

#include "core/aligned_block.h"

// Crops the picture around its centre to the new shape and scales it. rowsAligned means that the source rows
// are padded to 4 bytes; the new ones never are.
int ZScaleWithGDI(const uint8_t* pixels, int width, int height, int type, bool rowsAligned,
                  CZBufferPtr* newPixels, int newWidth, int newHeight);
