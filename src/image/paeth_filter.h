// Turns pixels into differences from what their neighbours foretell, which pack better, and back.
#pragma once

#include <cstdint>

// Both work in place, without a byte for the kind of filter. Unfiltering returns the size of a row.
void ZPaethFilterRows(uint8_t* pixels, int width, int rows, int bytesPerPixel);
int ZPaethUnfilterRows(uint8_t* pixels, int width, int rows, int bytesPerPixel);

uint8_t ZPaethPredictor(uint8_t left, uint8_t above, uint8_t upperLeft);
