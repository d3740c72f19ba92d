#include "image/paeth_filter.h"

#include <cstddef>
#include <cstdlib>

namespace {

// Predicts one byte: the neighbour nearest to p = left + above - upperLeft. Its distances don't need p
// itself: p - left = above - upperLeft, and so on.
inline uint8_t Predict(int left, int above, int upperLeft) {
    int toLeft = above - upperLeft;
    int toAbove = left - upperLeft;
    const int toUpperLeft = abs(toLeft + toAbove);
    toLeft = abs(toLeft);
    toAbove = abs(toAbove);
    const int other = toAbove <= toUpperLeft ? above : upperLeft;
    return uint8_t(toLeft <= toAbove && toLeft <= toUpperLeft ? left : other);
}

// The channels of a pixel are independent, so the processor can work on several at once.
template <int kChannels>
void UnfilterRow(uint8_t* row, const uint8_t* above, int width) {
    int left[kChannels] = {}, upperLeft[kChannels] = {};
    for (int x = 0; x < width; ++x, row += kChannels, above += kChannels) {
        for (int i = 0; i < kChannels; ++i) {
            left[i] = uint8_t(row[i] + Predict(left[i], above[i], upperLeft[i]));
            upperLeft[i] = above[i];
            row[i] = uint8_t(left[i]);
        }
    }
}

}  // namespace

uint8_t ZPaethPredictor(uint8_t left, uint8_t above, uint8_t upperLeft) {
    return Predict(left, above, upperLeft);
}

void ZPaethFilterRows(uint8_t* pixels, int width, int rows, int bytesPerPixel) {
    // Work backwards, so that the neighbours still have their original values.
    const ptrdiff_t stride = ptrdiff_t(width) * bytesPerPixel;
    for (ptrdiff_t y = rows - 1; y >= 0; --y) {
        uint8_t* row = pixels + y * stride;
        const uint8_t* above = y > 0 ? row - stride : nullptr;
        for (ptrdiff_t k = stride - 1; k >= 0; --k) {
            const bool first = k < bytesPerPixel;
            row[k] -= Predict(first ? 0 : row[k - bytesPerPixel], above ? above[k] : 0,
                              first || !above ? 0 : above[k - bytesPerPixel]);
        }
    }
}

int ZPaethUnfilterRows(uint8_t* pixels, int width, int rows, int bytesPerPixel) {
    const int stride = width * bytesPerPixel;
    if (!pixels || rows <= 0) return stride;

    // The first row has none above: each byte is predicted from the previous pixel.
    for (int k = bytesPerPixel; k < stride; ++k) pixels[k] = uint8_t(pixels[k] + pixels[k - bytesPerPixel]);

    for (int y = 1; y < rows; ++y) {
        const uint8_t* above = pixels;
        pixels += stride;
        switch (bytesPerPixel) {
            case 1:
                UnfilterRow<1>(pixels, above, width);
                break;
            case 2:
                UnfilterRow<2>(pixels, above, width);
                break;
            case 3:
                UnfilterRow<3>(pixels, above, width);
                break;
            case 4:
                UnfilterRow<4>(pixels, above, width);
                break;
        }
    }
    return stride;
}
