/*
 * Checks how a picture becomes a chain of ever smaller levels, and how colours are looked up in
 * it. MakeMipMap wraps raw bytes in an image and builds the map from that. Most tests use pictures
 * with only an alpha channel, since alpha is stored as byte / 255, while colours go through a
 * gamma curve first. That way the expected means and blends can be worked out directly from the
 * bytes.
 */
#include "raytracer/mip_map.h"

#include <cmath>
#include <gtest/gtest.h>
#include <limits>

#include "image/image_buffer.h"
#include "support/near.h"

namespace {

CZRTMipMap MakeMipMap(int width, int height, int type, const std::vector<uint8_t>& bytes) {
    CZImageBuffer image;
    image.Allocate(bytes.data(), width, height, type, false, false);
    return CZRTMipMap(image);
}

// Mirrors the gamma step for colour channels: a byte of 100 becomes about 0.127. Alpha must not go
// through it.
float ToLight(int byte) {
    return std::pow(float(byte) / 255, 2.2f);
}

TEST(MipMap, TakesTheChannelsOfEveryKindOfPicture) {
    const float a = ToLight(200), b = ToLight(100), c = ToLight(50);
    // Each case gets the same four bytes and uses as many as its type needs. Colour channels that
    // the type lacks are 0, and a missing alpha is 1.
    struct {
        int type;
        CZVector4 color;
    } cases[] = {{kZPixelRGB, {a, b, c, 1}},       {kZPixelRGBA, {a, b, c, 128 / 255.0f}},
                 {kZPixelRed, {a, 0, 0, 1}},       {kZPixelGreen, {0, a, 0, 1}},
                 {kZPixelBlue, {0, 0, a, 1}},      {kZPixelAlpha, {0, 0, 0, 200 / 255.0f}},
                 {kZPixelLuminance, {a, a, a, 1}}, {kZPixelLuminanceAlpha, {a, a, a, 100 / 255.0f}}};
    for (const auto& c : cases) {
        const CZRTMipMap map = MakeMipMap(1, 1, c.type, {200, 100, 50, 128});
        EXPECT_EQ(map.GetLevelCount(), 1);
        EXPECT_TRUE(Near(map.GetTexel(0, 0, 0), c.color)) << c.type;
        CZVector4 color;
        // With a single texel, any position and any ellipse must give the same colour.
        EXPECT_TRUE(map.LookupElliptical({0.3f, 7}, {1, 0}, {0, 1}, {}, &color));
        EXPECT_TRUE(Near(color, c.color)) << c.type;
    }
}

// All levels have the same mean brightness, even if a size is odd.
TEST(MipMap, HalvesPicturesOfAnySize) {
    struct {
        int width, height, levels;
    } cases[] = {{5, 3, 3}, {8, 8, 4}, {7, 1, 3}, {1, 6, 3}, {6, 7, 3}, {4, 5, 3}};
    for (const auto& size : cases) {
        std::vector<uint8_t> bytes(size_t(size.width) * size.height);
        // The cast wraps around at 256, which scatters the values over the picture.
        for (size_t i = 0; i < bytes.size(); i++) bytes[i] = uint8_t(i * 83);
        const CZRTMipMap map = MakeMipMap(size.width, size.height, kZPixelAlpha, bytes);
        ASSERT_EQ(map.GetLevelCount(), size.levels);
        float means[8] = {};
        for (int level = 0; level < size.levels; level++) {
            const int width = map.GetLevelWidth(level), height = map.GetLevelHeight(level);
            for (int y = 0; y < height; y++)
                for (int x = 0; x < width; x++)
                    means[level] += map.GetTexel(level, x, y).w / float(width * height);
            EXPECT_NEAR(means[level], means[0], 1e-5f) << size.width << " x " << size.height;
        }
    }
    // Each new texel covers two and a half old ones.
    const CZRTMipMap map = MakeMipMap(5, 1, kZPixelAlpha, {0, 0, 255, 0, 0});
    // Half of the middle texel falls to each side: 0.5 * 1 / 2.5 = 0.2.
    EXPECT_NEAR(map.GetTexel(1, 0, 0).w, 0.2f, 1e-6f);
    EXPECT_NEAR(map.GetTexel(1, 1, 0).w, 0.2f, 1e-6f);
}

TEST(MipMap, RepeatsPicturesOrTheirEdges) {
    // The texels hold 0, 0.2, 0.4, 0.6 and 0.8.
    const CZRTMipMap map = MakeMipMap(5, 1, kZPixelAlpha, {0, 51, 102, 153, 204});
    const CZRTTextureWrap tiled, clamped{false, false};
    CZVector4 color;
    struct {
        float s;
        bool tile;
        float value;
    } cases[] = {{1.3f, true, 0.2f}, {-0.7f, true, 0.2f}, {1.3f, false, 0.8f},
                 {-5e9f, false, 0},  {5e9f, false, 0.8f}, {0.5f, false, 0.4f}};
    for (const auto& c : cases) {
        const CZRTTextureWrap& wrap = c.tile ? tiled : clamped;
        EXPECT_TRUE(map.LookupNearest({c.s, 0.5f}, wrap, &color));
        EXPECT_NEAR(color.w, c.value, 1e-3f) << c.s;
        EXPECT_TRUE(map.LookupBilinear({c.s, 0.5f}, wrap, &color));
        EXPECT_NEAR(color.w, c.value, 1e-3f) << c.s;
    }
    // The left edge lies halfway between the last texel and the first one: (0.8 + 0) / 2.
    map.LookupBilinear({0, 0.5f}, tiled, &color);
    EXPECT_NEAR(color.w, 0.4f, 1e-3f);
}

TEST(MipMap, AveragesOverWhatAPixelCovers) {
    // A chessboard, and a gradient from left to right.
    constexpr int kSize = 64;
    std::vector<uint8_t> board(kSize * kSize), slope(kSize * kSize);
    for (int i = 0; i < kSize * kSize; i++) {
        board[i] = (i % kSize + i / kSize) % 2 ? 255 : 0;
        slope[i] = uint8_t(i % kSize * 4);
    }
    const CZRTMipMap chess = MakeMipMap(kSize, kSize, kZPixelAlpha, board);
    const CZRTMipMap ramp = MakeMipMap(kSize, kSize, kZPixelAlpha, slope);
    const CZRTTextureWrap wrap{false, false};
    CZVector4 color;
    for (float width : {3.0f, 9.0f, 30.0f}) {
        for (float angle : {0.0f, 0.6f, 1.5f}) {
            // The ellipse is as many texels long as width says and a quarter as wide, at an angle
            // given in radians.
            const CZVector2 along(std::cos(angle) * width / kSize, std::sin(angle) * width / kSize);
            const CZVector2 across(-along.y / 4, along.x / 4);
            chess.LookupElliptical({0.5f, 0.5f}, along, across, wrap, &color);
            EXPECT_NEAR(color.w, 0.5f, 0.1f) << width;
            ramp.LookupElliptical({0.5f, 0.5f}, along, across, wrap, &color);
            // The ramp's middle lies between texels 31 and 32, so the mean is 31.5 * 4 / 255 =
            // 0.494 for any ellipse around it.
            EXPECT_NEAR(color.w, 0.494f, 0.02f) << width;
        }
    }
    // An ellipse without a size shows the picture itself.
    chess.LookupElliptical({10.5f / kSize, 10.5f / kSize}, {}, {}, wrap, &color);
    // Texel 10, 10 is black, as 10 + 10 is even. A blurred lookup would give about 0.5.
    EXPECT_LT(color.w, 0.1f);

    // Infinite coordinates and NaN give no colour. Extreme ones give a valid colour, without a long search.
    const float infinite = std::numeric_limits<float>::infinity();
    for (float value : {infinite, -infinite, std::nanf("")}) {
        EXPECT_FALSE(ramp.LookupElliptical({0, 0}, {value, 0}, {0, 0}, wrap, &color));
        EXPECT_FALSE(ramp.LookupBilinear({value, 0}, wrap, &color));
        EXPECT_FALSE(ramp.LookupNearest({0, value}, wrap, &color));
    }
    // Squaring 1e-30 gives 0 in a float, and squaring 3e38 gives infinity.
    for (float value : {1e-30f, 1e10f, 3e38f}) {
        EXPECT_TRUE(ramp.LookupElliptical({value, -value}, {value, 0}, {0, 1e-9f}, {}, &color));
        // NaN fails this check too.
        EXPECT_TRUE(color.w >= 0 && color.w <= 1);
    }
}

}  // namespace
