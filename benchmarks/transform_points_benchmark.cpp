// Transforming points should take no longer than copying them.
#include <benchmark/benchmark.h>
#include <cstring>
#include <vector>

#include "core/matrix4.h"
#include "core/orientation.h"
#include "core/vectors.h"

namespace {

constexpr int kPoints = 1000000;

CZMatrix4 MakeTransform() {
    CZMatrix4 m;
    m.SetTransform({1, 2, 3}, CZOrientation::FromAngles({0.3f, 0.2f, 0.1f}), {1, 2, 3});
    return m;
}

void CountPoints(benchmark::State& state) {
    // The iteration count is a 64-bit number and comes first, so the products don't overflow an
    // int. The benchmarks call this after their loops, when the count is complete.
    state.SetItemsProcessed(state.iterations() * kPoints);
    // Each point is read once and written once.
    state.SetBytesProcessed(state.iterations() * kPoints * 2 * int64_t(sizeof(CZVector3)));
}

}  // namespace

static void SetTransformedPoint(benchmark::State& state) {
    const CZMatrix4 m = MakeTransform();
    std::vector<CZVector3> from(kPoints, CZVector3(1, 2, 3)), to(kPoints);
    for (auto _ : state) {
        for (int i = 0; i < kPoints; i++) to[i].SetTransformedPoint(m, from[i]);
        // Makes the compiler assume that all memory is read here, so the points have to be written
        // in each pass.
        benchmark::ClobberMemory();
    }
    CountPoints(state);
}
BENCHMARK(SetTransformedPoint);

static void PlainFloats(benchmark::State& state) {
    const CZMatrix4 m = MakeTransform();
    std::vector<float> from(kPoints * 3, 1.0f), to(kPoints * 3);
    for (auto _ : state) {
        const float *e = m.e, *p = from.data();
        float* out = to.data();
        for (int i = 0; i < kPoints; i++, p += 3, out += 3) {
            // The matrix is stored by columns: e[12] to e[14] hold the translation. The last row,
            // e[3], e[7], e[11] and e[15], isn't read, so there is no division by w. The point (1,
            // 1, 1) gets x = e[0] + e[4] + e[8] + e[12].
            out[0] = e[0] * p[0] + e[4] * p[1] + e[8] * p[2] + e[12];
            out[1] = e[1] * p[0] + e[5] * p[1] + e[9] * p[2] + e[13];
            out[2] = e[2] * p[0] + e[6] * p[1] + e[10] * p[2] + e[14];
        }
        benchmark::ClobberMemory();
    }
    CountPoints(state);
}
BENCHMARK(PlainFloats);

static void Copy(benchmark::State& state) {
    std::vector<CZVector3> from(kPoints), to(kPoints);
    for (auto _ : state) {
        // The cast to void* avoids the warning that some compilers give when memcpy writes over
        // objects of a class.
        std::memcpy(static_cast<void*>(to.data()), from.data(), kPoints * sizeof(CZVector3));
        benchmark::ClobberMemory();
    }
    CountPoints(state);
}
BENCHMARK(Copy);
