// Reads the frames of a GIF file.
//
// Frames are kept as palette indices, as in the file. The position of a frame, its transparency and its
// disposal are ignored: each frame is shown as a whole picture.
#pragma once

#include <cstddef>
#include <cstdint>
#include <vector>

struct CZGifColor {
    uint8_t r = 0;
    uint8_t g = 0;
    uint8_t b = 0;
};

struct CZGifFrame {
    int width = 0;
    int height = 0;
    bool interlaced = false;
    int delay = 0;                 // milliseconds
    std::vector<uint8_t> indices;  // in the order of the file; the last ones can be missing
    std::vector<CZGifColor> palette;

    // The palette indices of a row, the top one being 0; null when the data ends before the row does.
    const uint8_t* GetRow(int y) const;
    // Black for indices outside the palette.
    CZGifColor GetColor(uint8_t index) const {
        return index < palette.size() ? palette[index] : CZGifColor();
    }
};

struct CZGifFile {
    int width = 0;
    int height = 0;
    std::vector<CZGifFrame> frames;
};

// Returns the number of frames that could be read.
int ZDecodeGif(const uint8_t* data, size_t size, CZGifFile* file);
