/*
 * Checks the number sequences that spread the samples of the ray tracer. The radical inverse is
 * tested first, because the Halton and Hammersley tests use it for their expected values. Both
 * generators go through the coordinates of one point with Next1D or Next2D and move on to the next
 * point with the NextPoint methods. The sampler instead reads a shared table, shifts it for each
 * pixel and turns to random numbers at its end.
 */
#include "raytracer/samplers.h"

#include <gtest/gtest.h>
#include <vector>

#include "core/random.h"

namespace {

TEST(Samplers, TurnTheDigitsOfARadicalInverse) {
    // Each digit is raised by its place, counted from 0, modulo the base, and this includes the
    // endless zeros after the number. In base 2, index 0 becomes 0.010101..., which is 1/3, and
    // index 1 becomes 0.110101..., which is 5/6.
    struct {
        int index, base;
        double value;
    } cases[] = {{0, 2, 1 / 3.0},  {1, 2, 5 / 6.0},     {2, 2, 1 / 12.0},    {3, 2, 7 / 12.0},
                 {0, 3, 5 / 26.0}, {1, 3, 0.525641026}, {1, 5, 0.262099839}, {1, 7, 0.170633484}};
    for (const auto& c : cases) EXPECT_NEAR(ZRadicalInverse(c.index, c.base), c.value, 2e-6) << c.base;
    EXPECT_LT(ZRadicalInverse(0x7FFFFFFF, 1511), 1);
}

TEST(Samplers, GoThroughTheCoordinatesOfOnePoint) {
    CZHalton halton;
    halton.Init();
    float first[4], second[4];
    halton.NextPoint4D(&first[0], &first[1], &first[2], &first[3]);
    halton.Init();
    halton.NextPoint2D(&second[0], &second[1]);
    halton.Next2D(&second[2], &second[3]);
    // Init stands at point 0 and NextPoint advances before it reads, so these are the coordinates
    // of point 1.
    const int bases[] = {2, 3, 5, 7};
    for (int i = 0; i < 4; i++) {
        EXPECT_EQ(first[i], float(ZRadicalInverse(1, bases[i])));
        EXPECT_EQ(second[i], first[i]);
    }

    // The last base is followed by the first one.
    halton.Init();
    for (int i = 0; i < kZHaltonPrimeCount - 1; i++) halton.Next1D();
    EXPECT_EQ(halton.Next1D(), float(ZRadicalInverse(0, 1511)));
    EXPECT_EQ(halton.Next1D(), float(ZRadicalInverse(0, 2)));

    CZHammersley points;
    points.Init(256);
    // The first coordinate is the index divided by the count, here 0 / 256 and then 1 / 256. The
    // second is the radical inverse in base 2.
    EXPECT_EQ(points.Next1D(), 0);
    EXPECT_EQ(points.Next1D(), float(ZRadicalInverse(0, 2)));
    float u, v;
    points.NextPoint2D(&u, &v);
    EXPECT_EQ(u, 1 / 256.0f);
    EXPECT_EQ(v, float(ZRadicalInverse(1, 2)));
}

TEST(Samplers, ShiftTheSharedTableForEachPixel) {
    const std::vector<CZRTSampleTableEntry> table = {{{0.5f, 0.25f}, {0.75f, 0.125f}}, {{0, 0}, {0, 0}}};
    struct {
        int x, y, image, light;
    } cases[] = {{0, 0, 0, 0}, {1, 0, 300, 236}, {0, 1, 161, 269}, {5, 7, 476, 141}};
    // Moves a value by steps of 1/521 and wraps it at 1. For pixel (1, 0), 0.5 + 300/521 = 1.076
    // becomes 0.076.
    auto shift = [](float value, int steps) {
        const float sum = value + float(steps) / 521;
        return sum > 1 ? sum - 1 : sum;
    };
    CZRandom random;
    CZRTSampler sampler;
    float u, v;
    for (const auto& c : cases) {
        sampler.SetPixel(c.x, c.y, table.data(), 2, &random, true);
        sampler.GetImageSample(0, &u, &v);
        EXPECT_NEAR(u, shift(0.5f, c.image), 1e-6f);
        EXPECT_NEAR(v, shift(0.25f, c.image), 1e-6f);
        sampler.GetLightSample(0, &u, &v);
        EXPECT_NEAR(u, shift(0.75f, c.light), 1e-6f);
        EXPECT_NEAR(v, shift(0.125f, c.light), 1e-6f);
    }
    sampler.SetPixel(1, 0, table.data(), 2, &random, false);
    sampler.GetImageSample(0, &u, &v);
    EXPECT_EQ(u, 0.5f);

    // The last entry isn't used: from there on the numbers are random.
    CZRandom same = random;
    // The copy was made before this call, so it yields the same two numbers, u first.
    sampler.GetLightSample(1, &u, &v);
    EXPECT_EQ(u, ZNextUniform(&same));
    EXPECT_EQ(v, ZNextUniform(&same));
}

}  // namespace
