// Replaces pixels by their differences from a prediction by their neighbours, which compress better, and
// back.
#pragma once

#include <cstdint>

// Both work in place. Unlike those of PNG files, rows don't begin with a byte for the kind of filter.
// Unfiltering returns the size of a row.
void ZPaethFilterRows(uint8_t* pixels, int width, int rows, int bytesPerPixel);
int ZPaethUnfilterRows(uint8_t* pixels, int width, int rows, int bytesPerPixel);

uint8_t ZPaethPredictor(uint8_t left, uint8_t above, uint8_t upperLeft);
