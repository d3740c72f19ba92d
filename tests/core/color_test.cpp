/*
 * Pins down color arithmetic with small worked values: what is clamped to 0..1, which operations
 * touch alpha, and how floats become bytes. Each test builds its own colors, so no state passes
 * between them.
 */
#include "core/color.h"

#include <cmath>
#include <gtest/gtest.h>

#include "support/near.h"

TEST(Color, ArithmeticStaysInRange) {
    CZColor sum(0.8f, 0.5f, 0.2f, 1);
    sum.Add({0.5f, 0.6f, 0.1f, 0.5f});
    EXPECT_TRUE(Near(sum, {1, 1, 0.3f, 1}));

    CZColor difference(0.8f, 0.5f, 0.2f, 1);
    difference.Subtract({0.5f, 0.6f, 0.1f, 0.5f});
    EXPECT_TRUE(Near(difference, {0.3f, 0, 0.1f, 0.5f}));

    CZColor quotient(0.5f, 0.5f, 0.5f, 0.5f);
    // Dividing by 0 ends at 1, the upper limit, while 0.5 / 2 gives 0.25.
    quotient.Divide({0, 1, 0.5f, 2});
    EXPECT_TRUE(Near(quotient, {1, 0.5f, 1, 0.25f}));

    CZColor scaled(0, 0, 0, 0.25f);
    // SetScaled keeps the alpha of 0.25 and cuts 0.6 * 2 to 1, whereas ScaleRGBA halves alpha as
    // well.
    scaled.SetScaled({0.2f, 0.4f, 0.6f, 1}, 2);
    EXPECT_TRUE(Near(scaled, {0.4f, 0.8f, 1, 0.25f}));
    scaled.ScaleRGBA(0.5f);
    EXPECT_TRUE(Near(scaled, {0.2f, 0.4f, 0.5f, 0.125f}));

    CZColor blend;
    blend.Blend({1, 0, 0, 1}, {0, 1, 0, 0}, 0.25f);
    EXPECT_TRUE(Near(blend, {0.25f, 0.75f, 0, 0.25f}));

    CZColor alpha;
    alpha.SetAlpha(-0.1f);
    EXPECT_EQ(alpha.a, 0);
    alpha.SetAlpha(1.5f);
    EXPECT_EQ(alpha.a, 1);

    CZColor undefined(NAN, 2, -1, 0);
    undefined.Clamp();
    EXPECT_TRUE(std::isnan(undefined.r));
    EXPECT_EQ(undefined.g, 1);
}

TEST(Color, ContrastShiftMovesAwayFromTheBase) {
    CZColor color(0.2f, 0.2f, 0.2f, 1);
    // The results equal base + 0.2 * (1 - 2 * base): 0.25 rises by 0.1, 0.75 falls by 0.1 and 0.5
    // stays.
    color.ContrastShift({0.25f, 0.75f, 0.5f, 1});
    EXPECT_TRUE(Near(color, {0.35f, 0.65f, 0.5f, 1}));
}

TEST(Color, ComparesByBrightness) {
    EXPECT_EQ(CZColor(1, 0, 0, 1).Compare({0, 1, 0, 0}), 0);
    EXPECT_EQ(CZColor(1, 0, 0, 1).Compare({0, 0, 0, 1}), 1);
    EXPECT_TRUE(CZColor(0, 0, 0).NearlyEquals({0.5f, 0, 0}, 0.5f));
    EXPECT_FALSE(CZColor(0, 0, 0).NearlyEquals({0.5f, 0, 0}, 0));
}

TEST(Color, BytesRoundHalvesToEven) {
    // 127.5 becomes 128 and 2.5 becomes 2. The alpha of 0.3 isn't converted: its byte is 255.
    CZColorBytes bytes = CZColor(0.5f, 2.5f / 255, 0, 0.3f).ToBytes();
    EXPECT_EQ(bytes.r, 128);
    EXPECT_EQ(bytes.g, 2);
    EXPECT_EQ(bytes.a, 255);
    // The conversion clamps components that are out of range.
    EXPECT_EQ(CZColor(7, -7, NAN).ToBytes().r, 255);
    EXPECT_EQ(CZColor(7, -7, NAN).ToBytes().g, 0);
    EXPECT_EQ(CZColor(1, 0.5f, 0, 1).ToColorRef(), 0x80FFu);

    CZColor color(0, 0, 0, 0.5f);
    color.SetFromBytesRGB({255, 51, 0, 255});
    EXPECT_TRUE(Near(color, {1, 0.2f, 0, 0.5f}));
}
