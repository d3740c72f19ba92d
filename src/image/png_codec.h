// PNG pictures in and out.
#pragma once

#include <cstddef>
#include <cstdint>

class CZImageBuffer;
struct CZDecodedPicture;

// The decoded picture is RGB, or RGBA if the file has an alpha channel or a transparent colour. kZBadStream
// if it isn't a PNG file; kZReadPastEnd when the data in memory ends too early.
int ZDecodePNGFile(const char* path, CZDecodedPicture* picture);
int ZDecodePNGMemory(const uint8_t* data, size_t size, CZDecodedPicture* picture);

// Writes an RGB or RGBA buffer, whose last row is the top one; kZBadStream for other types. The gamma tells
// other programs how to show the colours; for screen colours it is 1 / 2.2.
int ZWritePNGFile(const CZImageBuffer* image, const char* path, double gamma = 1);
