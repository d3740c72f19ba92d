// Reading, scaling and writing rows of pixels of any depth. For the platform's
// drawing calls.
//
// During a copy, a pixel is a 32-bit number: blue in the lowest byte, then green, red and the fourth byte.
#pragma once

#include <array>
#include <vector>

#include "platform/surface_hook.h"

constexpr uint32_t kZColorBits = 0x00FFFFFF;

constexpr uint32_t ToPixel(COLORREF color) {
    return uint32_t(GetRValue(color)) << 16 | uint32_t(GetGValue(color)) << 8 | GetBValue(color);
}
constexpr COLORREF ToColorRef(uint32_t pixel) {
    return RGB(BYTE(pixel >> 16), BYTE(pixel >> 8), BYTE(pixel));
}

// A picture and, for 1 or 8 bits per pixel, its colour table.
struct CZPixelSource {
    CZSurfacePixels pixels;
    std::array<uint32_t, 256> colors = {};

    uint32_t GetPixel(int x, int y) const;
    // Gives the pixels of one row at the listed columns.
    void ReadRow(int y, const std::vector<int>& columns, uint32_t* out) const;
};

// How new pixels are combined with the existing ones.
enum EZPixelOperation : int { kZPixelCopy, kZPixelAnd, kZPixelOr };

// Writes count pixels, beginning at column x. In 1-bit bitmaps, pixels in the key colour are 1 and all others
// 0.
void WriteRow(const CZSurfacePixels& target, int x, int y, const uint32_t* row, int count,
              EZPixelOperation operation, uint32_t keyColor);

// One axis of a stretched copy, from a span of the source to a span of the target.
struct CZStretchAxis {
    int target;
    int targetLength;
    int source;
    int sourceLength;

    // The nearest source position of a target position.
    int GetNearest(int position) const;
    // The part of [first, end) whose source positions are in [0, limit).
    void ClipToSource(int limit, int* first, int* end) const;
};

// The source positions that one target position covers, and the covered fractions of the first and the last.
// When a picture is enlarged, only the nearest position.
struct CZPixelCoverage {
    int first;
    int last;
    float firstWeight;
    float lastWeight;

    // The limit is the size of the source.
    CZPixelCoverage(const CZStretchAxis& axis, int position, int limit);

    float GetWeight(int position) const {
        return position == first ? firstWeight : position == last ? lastWeight : 1;
    }
};

// Computes the pixels of one target row, each as the average of the source pixels that it covers.
void AverageRow(const CZPixelSource& source, const CZPixelCoverage& rows,
                const std::vector<CZPixelCoverage>& columns, uint32_t* out);
