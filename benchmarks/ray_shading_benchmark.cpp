// The steps of the ray tracer that run for each light or sample: computing the light reflected by a surface,
// looking up its texture, and storing the sample in the film.
#include <algorithm>
#include <benchmark/benchmark.h>
#include <cmath>
#include <vector>

#include "core/random.h"
#include "image/image_buffer.h"
#include "material/material.h"
#include "raytracer/film.h"
#include "raytracer/mip_map.h"
#include "raytracer/rt_material.h"
#include "raytracer/rt_settings.h"
#include "raytracer/samplers.h"
#include "support/framework_stub.h"

namespace {

// Times three separate steps of shading: evaluating the BRDF of a material, looking up a colour in
// a mip map, and adding samples to a film and reading them back as bytes. They share only
// MakeDirections, which turns a random z and a random angle into unit vectors. These serve as
// pairs of directions for the surface, by x and y as places in the picture, and as sample values
// for the film.
std::vector<CZVector3> MakeDirections(int count) {
    CZRandom random;
    std::vector<CZVector3> directions;
    for (int i = 0; i < count; i++) {
        const float z = ZNextUniform(&random), phi = 6.28f * ZNextUniform(&random);
        const float r = std::sqrt(std::max(0.0f, 1 - z * z));
        directions.push_back({r * std::cos(phi), r * std::sin(phi), z});
    }
    return directions;
}

void EvaluateSurface(benchmark::State& state, bool coated) {
    CZFrameworkStub framework;
    CZMaterial* material = framework.Make<CZMaterial>();
    material->SetDoubleLayer(coated);
    // Made and updated once before the timed loop, so only the evaluations count.
    const auto copy = ZMakeRef<CZRTMaterial>(material);
    copy->Update(CZRTSettings(), nullptr);
    const std::vector<CZVector3> directions = MakeDirections(4096);
    for (auto _ : state) {
        CZVector3 sum;
        // Pairs each direction with the one before it, so 4096 directions give 4095 evaluations.
        // Adding them to one sum keeps the compiler from dropping any.
        for (size_t i = 1; i < directions.size(); i++)
            sum += copy->EvaluateBRDF(directions[i], directions[i - 1], {0.5f, 0.5f, 0.5f}, false, 0.9f, 1);
        benchmark::DoNotOptimize(sum);
    }
    state.SetItemsProcessed(state.iterations() * int64_t(directions.size() - 1));
}
BENCHMARK_CAPTURE(EvaluateSurface, plain, false);
BENCHMARK_CAPTURE(EvaluateSurface, coated, true);

// The argument is the width of the filter in texels; 0 for a bilinear lookup.
void LookUpPicture(benchmark::State& state) {
    constexpr int kSize = 1024;
    std::vector<uint8_t> bytes(kSize * kSize * 3);
    // The cast keeps bits 24 to 31 of the product, so neighbouring bytes differ widely: i = 1
    // gives 158, and i = 2 gives 316, which is cut to 60.
    for (size_t i = 0; i < bytes.size(); i++) bytes[i] = uint8_t(i * 2654435761u >> 24);
    CZImageBuffer image;
    image.Allocate(bytes.data(), kSize, kSize, kZPixelRGB, false, false);
    const CZRTMipMap map(image);
    const std::vector<CZVector3> places = MakeDirections(4096);
    // Converts texels to a fraction of the picture: 8 texels are 8 / 1024 = 0.0078125. The
    // elliptical lookup gets this width along x and half of it along y.
    const float width = float(state.range(0)) / kSize;
    for (auto _ : state) {
        CZVector4 color;
        for (const CZVector3& place : places) {
            if (width == 0)
                map.LookupBilinear({place.x, place.y}, {}, &color);
            else
                map.LookupElliptical({place.x, place.y}, {width, 0}, {0, width / 2}, {}, &color);
            benchmark::DoNotOptimize(color);
        }
    }
    state.SetItemsProcessed(state.iterations() * int64_t(places.size()));
}
BENCHMARK(LookUpPicture)->Arg(0)->Arg(1)->Arg(8);

void GatherAndShowSamples(benchmark::State& state) {
    constexpr int kSize = 512;
    CZRTFilm film;
    film.Resize(kSize, kSize, 0, 0);
    const int layer = film.AddColorLayer("Picture", true, {true, false, false});
    // One entry for each column, since the loops below index it by x and repeat it in each row.
    // Half of its x or y stays between -0.5 and 0.5.
    const std::vector<CZVector3> samples = MakeDirections(kSize);
    for (auto _ : state) {
        for (int y = 0; y < kSize; y++)
            for (int x = 0; x < kSize; x++)
                film.GetLayer(layer)->Splat(x, y, samples[x], samples[x].x / 2, samples[x].y / 2);
        uint8_t rgb[3];
        for (int y = 0; y < kSize; y++) {
            for (int x = 0; x < kSize; x++) {
                film.GetPixelRGB8(layer, x, y, rgb);
                benchmark::DoNotOptimize(rgb);
            }
        }
    }
    // An item is one splat and one pixel read, 512 * 512 = 262144 of them in an iteration.
    state.SetItemsProcessed(state.iterations() * kSize * kSize);
}
BENCHMARK(GatherAndShowSamples);

}  // namespace
