// PNG pictures in and out.
#pragma once

#include <cstddef>
#include <cstdint>

class CZImageBuffer;
struct CZDecodedPicture;

// The picture comes as RGB, or as RGBA when it has transparent parts. kZBadStream for what is no PNG file;
// kZReadPastEnd for memory that ends too early.
int ZDecodePNGFile(const char* path, CZDecodedPicture* picture);
int ZDecodePNGMemory(const uint8_t* data, size_t size, CZDecodedPicture* picture);

// Writes an RGB or RGBA buffer, its last row as the top; kZBadStream for other types. The gamma tells other
// programs how to show the colours: 1 / 2.2 for those of a screen.
int ZWritePNGFile(const CZImageBuffer* image, const char* path, double gamma = 1);
