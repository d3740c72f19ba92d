// Pictures that the JPEG and PNG decoders refuse: other formats, and files with small damages. The system
// reads them, between start-up and shut-down.
#pragma once

#include <cstddef>
#include <cstdint>

struct CZDecodedPicture;

// A framework keeps the token until its end.
uintptr_t ZGdiplusStartup();
void ZGdiplusShutdown(uintptr_t token);

// The picture comes as RGB or RGBA, with the range of its alpha.
int ZDecodeGdiplusFile(const char* path, CZDecodedPicture* picture, float* minAlpha, float* maxAlpha);
int ZDecodeGdiplusStream(const uint8_t* data, size_t size, CZDecodedPicture* picture, float* minAlpha,
                         float* maxAlpha);
