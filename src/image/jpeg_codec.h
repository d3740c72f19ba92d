// JPEG pictures in and out.
#pragma once

#include <cstddef>
#include <cstdint>

class CZImageBuffer;
struct CZDecodedPicture;

// The picture comes as RGB. A file that the library only warns about counts as damaged: the system's
// decoder, which is tried after this one, makes the best of it.
int ZDecodeJPEGFile(const char* path, CZDecodedPicture* picture);
int ZDecodeJPEGMemory(const uint8_t* data, size_t size, CZDecodedPicture* picture);

// The first row of the buffer becomes the top of the picture. The caller frees the data with ZFreeBuffer.
int ZEncodeJPEGToMemory(const CZImageBuffer* image, int level, uint8_t** data, int* size);
int ZJPEGQualityForLevel(int level);

// Pictures of the viewer leave it in memory only: answers kZFailed and writes nothing.
int ZSaveJPEGFile(const CZImageBuffer* image, int level, const char* path);
