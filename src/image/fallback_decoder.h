// Decodes pictures that the JPEG and PNG decoders refuse: other formats, and slightly damaged files. Uses the
// system's decoder, which only works between ZGdiplusStartup and ZGdiplusShutdown.
#pragma once

#include <cstddef>
#include <cstdint>

struct CZDecodedPicture;

// A framework keeps the token until its shutdown.
uintptr_t ZGdiplusStartup();
void ZGdiplusShutdown(uintptr_t token);

// The decoded picture is RGB or RGBA, with the range of its alpha.
int ZDecodeGdiplusFile(const char* path, CZDecodedPicture* picture, float* minAlpha, float* maxAlpha);
int ZDecodeGdiplusStream(const uint8_t* data, size_t size, CZDecodedPicture* picture, float* minAlpha,
                         float* maxAlpha);
