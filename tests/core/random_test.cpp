/*
 * Checks the random generators and the noise functions through properties of their results:
 * repeatable sequences, value ranges, the period of the noise and its continuity.
 */
#include "core/random.h"

#include <cmath>
#include <gtest/gtest.h>

#include "core/noise.h"

TEST(Random, ASequenceDependsOnItsSeedAlone) {
    CZRandom zero, smallest, other;
    // Each of these seeds is one too small and must act like 2, 8 and 16.
    zero.Seed(1, 7, 15);
    smallest.Seed(2, 8, 16);
    for (int i = 0; i < 10; i++) EXPECT_EQ(zero.NextU32(), smallest.NextU32());

    // The result of one step, computed by hand: s1 = 0x2000, s2 = 0x80, s3 = 0x200000.
    smallest.Seed(2, 8, 16);
    EXPECT_EQ(smallest.NextU32(), 0x202080u);
}

TEST(Random, ProcessGeneratorRepeatsAfterSeeding) {
    ZSeedRand(5);
    int first = ZRand();
    int highest = 0;
    for (int i = 0; i < 10000; i++) {
        int value = ZRand();
        ASSERT_TRUE(value >= 0 && value <= kZRandMax);
        highest = std::max(highest, value);
    }
    EXPECT_GT(highest, kZRandMax * 99 / 100);
    ZSeedRand(5);
    EXPECT_EQ(ZRand(), first);
}

TEST(Noise, IsZeroAtWholeCoordinatesAndRepeats) {
    for (int i = -300; i < 300; i += 7) {
        EXPECT_EQ(ZNoise2(i, i * 3), 0);
        EXPECT_EQ(ZNoise3(i, -i, i * 3), 0);
    }
    // The noise repeats every 256 units: 256.25 - 256 = 0.25 and -255.5 + 256 = 0.5. These
    // fractions are exact in binary, so the results can be compared exactly.
    EXPECT_EQ(ZNoise2(0.25f, 0.5f), ZNoise2(256.25f, -255.5f));
    EXPECT_EQ(ZNoise3(0.25f, 0.5f, -0.75f), ZNoise3(-255.75f, 0.5f, 255.25f));
    EXPECT_FALSE(std::isnan(ZNoise2(1e30f, -1e30f)));
}

TEST(Noise, FollowsADiagonalNearACorner) {
    // Along one axis from a corner, the value is nearly the distance times that part of the
    // corner's gradient, so a ratio of 1 means that the part is 1 or -1.
    EXPECT_NEAR(std::abs(ZNoise2(0.001f, 0)) / 0.001f, 1, 0.01f);
    EXPECT_NEAR(std::abs(ZNoise2(0, 0.001f)) / 0.001f, 1, 0.01f);
}

TEST(Noise, IsContinuousAcrossCells) {
    float previous = ZNoise3(-3, 0.3f, 0.7f), highest = 0;
    for (float x = -3; x < 3; x += 0.001f) {
        float value = ZNoise3(x, 0.3f, 0.7f);
        ASSERT_LT(std::abs(value - previous), 0.01f) << x;
        previous = value;
        highest = std::max(highest, std::abs(value));
    }
    // Noise that is zero everywhere would pass the loop above, so the peak needs a check of its
    // own.
    EXPECT_GT(highest, 0.1f);
    EXPECT_LE(highest, 1.1f);
}

TEST(Noise, OctavesDoubleAndHalve) {
    EXPECT_EQ(ZFractalNoise2(0.3f, 0.4f, 0), 0);
    EXPECT_EQ(ZFractalNoise2(0.3f, 0.4f, 1), ZNoise2(0.3f, 0.4f));
    EXPECT_FLOAT_EQ(ZTurbulence2(0.3f, 0.4f, 2),
                    std::abs(ZNoise2(0.3f, 0.4f)) + std::abs(ZNoise2(0.6f, 0.8f)) * 0.5f);
}
