// JPEG pictures in and out.
#pragma once

#include <cstddef>
#include <cstdint>

#include "core/aligned_block.h"

class CZImageBuffer;
struct CZDecodedPicture;

// The decoded picture is RGB. Files with warnings from the library count as damaged, and are left to the
// system's decoder, which is more tolerant.
int ZDecodeJPEGFile(const char* path, CZDecodedPicture* picture);
int ZDecodeJPEGMemory(const uint8_t* data, size_t size, CZDecodedPicture* picture);

// The first row of the buffer becomes the top of the picture.
int ZEncodeJPEGToMemory(const CZImageBuffer* image, int level, CZBufferPtr* data, int* size);
int ZJPEGQualityForLevel(int level);

// The viewer exports JPEG pictures only in memory, so this returns kZFailed and writes nothing.
int ZSaveJPEGFile(const CZImageBuffer* image, int level, const char* path);
