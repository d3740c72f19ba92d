/*
 * Checks how samples are averaged into pixels, and how a film of several layers is read, blended
 * and exported. The sample buffer tests splat random samples and compare each pixel with a mean
 * taken the slow way over the whole list, so the borders of tiles must leave no trace in the
 * result. The film tests write known values to single pixels and work out the expected colour by
 * hand. They address a layer by the index it got when it was added, and pass -1 where no mask is
 * wanted.
 */
#include "raytracer/film.h"

#include <algorithm>
#include <cmath>
#include <gtest/gtest.h>

#include "core/light_color.h"
#include "core/random.h"
#include "core/status.h"
#include "image/image_buffer.h"
#include "raytracer/samplers.h"

namespace {

// Neither size is a multiple of the tile size 8, so the last tiles are only partly used: 21 = 2 *
// 8 + 5 and 18 = 2 * 8 + 2.
constexpr int kWidth = 21, kHeight = 18;

struct CZSplat {
    int x, y;
    CZVector3 color;
    float offsetX, offsetY;
};

std::vector<CZSplat> MakeSplats(int count) {
    CZRandom random;
    // The cap keeps the indices in range: 0.999 * 21 is 20.98, which gives column 20, the last
    // one.
    auto next = [&] { return std::min(ZNextUniform(&random), 0.999f); };
    std::vector<CZSplat> splats;
    for (int i = 0; i < count; i++)
        splats.push_back({int(next() * kWidth),
                          int(next() * kHeight),
                          {next(), next(), next()},
                          next() - 0.5f,
                          next() - 0.5f});
    return splats;
}

// Compares every pixel with the mean of all samples, weighted by the tent filter.
void ExpectTent(const CZRTSampleBuffer& layer, const std::vector<CZSplat>& splats) {
    for (int y = 0; y < kHeight; y++) {
        for (int x = 0; x < kWidth; x++) {
            CZVector3 sum;
            float weights = 0;
            for (const CZSplat& s : splats) {
                // A sample at x = 5 with offsetX 0.3 weighs 0.7 in column 5, 0.3 in column 6 and
                // nothing in column 4.
                const float weight = std::max(0.0f, 1 - std::abs(float(s.x - x) + s.offsetX)) *
                                     std::max(0.0f, 1 - std::abs(float(s.y - y) + s.offsetY));
                sum += s.color * weight;
                weights += weight;
            }
            // A pixel that no sample reaches must be black. Dividing by its zero weight would give
            // NaN.
            const CZVector3 expected = weights > 0 ? sum * (1 / weights) : CZVector3();
            EXPECT_TRUE(layer.Get(x, y).NearlyEquals(expected, 1e-4f)) << x << ", " << y;
        }
    }
}

TEST(SampleBuffer, SpreadsSamplesOverTheEdgesOfTiles) {
    for (int start : {0, 3}) {
        CZRTSampleBuffer layer(true);
        layer.SetFilter(true);
        layer.Resize(kWidth, kHeight, start, start);
        EXPECT_TRUE(layer.Get(0, 0).IsZero());
        const std::vector<CZSplat> splats = MakeSplats(900);
        for (const CZSplat& s : splats) layer.Splat(s.x, s.y, s.color, s.offsetX, s.offsetY);
        ExpectTent(layer, splats);
    }
}

TEST(SampleBuffer, ForgetsWhatATileHadSpread) {
    CZRTSampleBuffer layer(true);
    layer.SetFilter(true);
    layer.Resize(kWidth, kHeight, 0, 0);
    std::vector<CZSplat> splats = MakeSplats(900);
    for (const CZSplat& s : splats) layer.Splat(s.x, s.y, s.color, s.offsetX, s.offsetY);

    // Clearing the middle tile also removes its samples from the pixels of its neighbours.
    layer.ClearTile(12, 9);
    // Pixel 12, 9 lies in the tile from 8 to 15 in both directions. Samples go by the pixel they
    // belong to, not by how far they reach: one at x = 15 with offsetX 0.4 also loses its weight
    // of 0.4 in column 16, while one at x = 16 keeps its share of column 15.
    std::erase_if(splats, [](const CZSplat& s) { return s.x / 8 == 1 && s.y / 8 == 1; });
    ExpectTent(layer, splats);
}

TEST(SampleBuffer, KeepsTheMeanOfItsSamples) {
    for (bool filter : {false, true}) {
        CZRTSampleBuffer color(true), gray(false);
        for (CZRTSampleBuffer* layer : {&color, &gray}) {
            layer->SetFilter(filter);
            layer->Resize(9, 9, 0, 0);
            layer->Add(8, 8, {1, 2, 4});
            layer->AddScalar(8, 8, 1);
        }
        // The scalar counts as a grey sample: (1 + 1) / 2, (2 + 1) / 2 and (4 + 1) / 2.
        EXPECT_TRUE(color.Get(8, 8).NearlyEquals({1, 1.5f, 2.5f}, 1e-6f));
        EXPECT_NEAR(gray.GetLuminance(8, 8), (ZGetLuminance({1, 2, 4}) + 1) / 2, 1e-6f);
        color.Set(8, 8, {3, 4, 5});
        EXPECT_TRUE(color.Get(8, 8).Equals({3, 4, 5}));
        // Resizing to the same size keeps the samples.
        color.Resize(9, 9, 0, 0);
        EXPECT_TRUE(color.Get(8, 8).Equals({3, 4, 5}));
        // Switching the filter drops the samples, unlike resizing to the same size.
        color.SetFilter(!filter);
        EXPECT_TRUE(color.Get(8, 8).IsZero());
    }
}

TEST(Film, FindsLayersByKindAndName) {
    CZRTFilm film;
    film.Resize(4, 4, 0, 0);
    const int base = film.AddColorLayer("Base", false, {});
    const int gray = film.AddGrayLayer("Base", false, {});
    EXPECT_NE(base, gray);
    film.GetLayer(base)->Set(1, 1, {1, 2, 3});
    // Kind and name find the existing layer, which keeps its pixels but takes over the new
    // options.
    EXPECT_EQ(film.AddColorLayer("Base", false, {false, false, true}), base);
    EXPECT_TRUE(film.GetLayer(base)->Get(1, 1).Equals({1, 2, 3}));
    // The third option inverts the layer as it is read, without clamping: 1 - 1, 1 - 2 and 1 - 3.
    EXPECT_TRUE(film.GetLayerColor(base, -1, 1, -1, 1, 1).Equals({0, -1, -2}));
    EXPECT_EQ(film.GetLayerCount(), 2);
}

TEST(Film, DimsWithMasksBeforeTheGammaStepAndCutsOutAfterIt) {
    CZRTFilm film;
    film.Resize(2, 2, 0, 0);
    const int light = film.AddColorLayer("Light", false, {true, false, false});
    const int other = film.AddColorLayer("Other", false, {true, false, false});
    const int shadow = film.AddGrayLayer("Shadow", false, {false, false, true});
    const int alpha = film.AddGrayLayer("Alpha", false, {false, false, true});
    film.GetLayer(light)->Set(0, 1, {1, 1, 1});
    film.GetLayer(other)->Set(0, 1, {0.5f, 0.5f, 0.5f});
    film.GetLayer(shadow)->SetScalar(0, 1, 0.6f);
    film.GetLayer(alpha)->SetScalar(0, 1, 0.5f);

    auto encode = [](float value) { return std::pow(value, 0.454545f); };
    // The shadow reads as 1 - 0.6 = 0.4. At strength 0.5 it dims the light to 1 - 0.5 * (1 - 0.4)
    // = 0.7, and alpha halves the encoded value.
    EXPECT_NEAR(film.GetLayerColor(light, shadow, 0.5f, alpha, 0, 1).x, encode(0.7f) * 0.5f, 1e-5f);
    // The shadow dims only the second layer here, so the sum before encoding is 0.75 + 0.05 = 0.8.
    EXPECT_NEAR(film.BlendLayers(light, other, -1, shadow, -1, 0.25f, 1, 0, 1).y,
                encode(0.75f + 0.25f * 0.5f * 0.4f), 1e-5f);
}

TEST(Film, ExportsRowsFromTheTopWhenFlipped) {
    CZRTFilm film;
    film.Resize(3, 2, 0, 0);
    const int color = film.AddColorLayer("Color", false, {});
    const int gray = film.AddGrayLayer("Gray", false, {false, false, true});
    film.GetLayer(color)->Set(2, 1, {2, 0.5f, std::nanf("")});
    film.GetLayer(gray)->SetScalar(0, 0, 1);

    CZImageBuffer image;
    EXPECT_EQ(film.ExportColorLayer(color, -1, 1, -1, true, &image), kZDone);
    EXPECT_EQ(image.GetType(), kZPixelRGB);
    // Row 1 comes first when flipped, so its third pixel starts at byte 6. The value 2 is clamped,
    // 0.5 rounds up to 128 and NaN becomes 0.
    EXPECT_EQ(std::vector<uint8_t>(image.GetPixels() + 6, image.GetPixels() + 9),
              (std::vector<uint8_t>{255, 128, 0}));
    EXPECT_EQ(film.ExportGrayLayer(gray, -1, 1, -1, false, &image), kZDone);
    EXPECT_EQ(std::vector<uint8_t>(image.GetPixels(), image.GetPixels() + 6),
              (std::vector<uint8_t>{0, 255, 255, 255, 255, 255}));
    // There is no layer 2. The failed export leaves the image as it was.
    EXPECT_EQ(film.ExportGrayLayer(2, -1, 1, -1, false, &image), -1);
    EXPECT_EQ(image.GetWidth(), 3);
}

}  // namespace
