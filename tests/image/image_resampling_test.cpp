#include "image/image_resampling.h"

#include <gtest/gtest.h>
#include <vector>

#include "core/status.h"
#include "image/image_buffer.h"

namespace {

std::vector<int> Resample(int type, int width, int height, const std::vector<uint8_t>& pixels, int newWidth,
                          int newHeight) {
    CZBufferPtr result;
    EXPECT_EQ(ZResampleBSpline(type, width, height, pixels.data(), newWidth, newHeight, &result), kZDone);
    return {result.get(), result.get() + newWidth * newHeight * ZPixelTypeChannelCount(type)};
}

TEST(ImageResampling, TakesRgbAndRgbaOnly) {
    CZBufferPtr result;
    const uint8_t pixel[4] = {};
    EXPECT_EQ(ZResampleBSpline(kZPixelRed, 1, 1, pixel, 2, 2, &result), kZFailed);
    EXPECT_EQ(result, nullptr);
}

TEST(ImageResampling, KeepsAnEvenColour) {
    std::vector<uint8_t> pixels;
    for (int i = 0; i < 5 * 3; ++i) pixels.insert(pixels.end(), {200, 3, 77, 255});
    for (const int size : {1, 2, 4, 7, 16}) {
        const std::vector<int> result = Resample(kZPixelRGBA, 5, 3, pixels, size, size);
        for (size_t i = 0; i < result.size(); i += 4) {
            EXPECT_EQ(result[i], 200);
            EXPECT_EQ(result[i + 1], 3);
            EXPECT_EQ(result[i + 2], 77);
            EXPECT_GE(result[i + 3], 254);
        }
    }
}

// At half the size, the first pixel has a weight of 5/6 along each axis, and the second one 1/6.
TEST(ImageResampling, WeightsFromTheFirstPixel) {
    const std::vector<uint8_t> pixels = {180, 0, 0, 90, 180, 36, 36, 0, 0, 180, 0, 0, 0, 0, 180, 36};
    EXPECT_EQ(Resample(kZPixelRGBA, 2, 2, pixels, 1, 1), (std::vector<int>{150, 30, 10, 63}));
}

TEST(ImageResampling, EnlargesAlongEachAxis) {
    // The row has a black and a light pixel. The result repeats it downwards and blends it to the right.
    const std::vector<uint8_t> pixels = {0, 0, 0, 240, 240, 240};
    const std::vector<int> result = Resample(kZPixelRGB, 2, 1, pixels, 4, 2);
    // The new pixels are at the positions 0, 0.5, 1 and 1.5 of the old row.
    const int expected[] = {40, 120, 200, 235};
    for (int y = 0; y < 2; ++y)
        for (int x = 0; x < 4; ++x) EXPECT_EQ(result[size_t((y * 4 + x) * 3)], expected[x]) << x << ", " << y;
}

}  // namespace
