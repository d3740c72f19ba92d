// The engine's arrays, Base64 functions and stream primitives, compared with plain C++.
#include <algorithm>
#include <benchmark/benchmark.h>
#include <cstring>
#include <random>
#include <string>
#include <vector>

#include "core/base64.h"
#include "core/byte_streams.h"
#include "core/flex_array.h"

namespace {

// Whole numbers up to a million are exact in a float, which can hold them up to 16,777,216, so the
// kSorted input rises strictly, with no equal neighbours.
constexpr int kElements = 1000000;
constexpr int kImageBytes = 8 << 20;

enum Order { kRandom, kSorted, kEqual };

// The generator has a fixed seed, so SortFlexArray and SortStandard get identical input for the
// same order, and one run can be compared with the next.
std::vector<float> MakeFloats(int64_t order) {
    std::vector<float> values(kElements);
    std::mt19937 random(1);
    for (int i = 0; i < kElements; ++i)
        values[i] = order == kRandom ? float(random()) : order == kSorted ? float(i) : 1;
    return values;
}

void SortFlexArray(benchmark::State& state) {
    const std::vector<float> values = MakeFloats(state.range(0));
    CZFloatFArray array;
    array.AddEmpty(kElements);
    for (auto _ : state) {
        // Sorting leaves the array in order, so the input has to be restored before each pass;
        // otherwise only the first pass of kRandom would meet random values. The copy stays out of
        // the measured time.
        state.PauseTiming();
        std::copy(values.begin(), values.end(), array.begin());
        state.ResumeTiming();
        array.Sort();
    }
}
BENCHMARK(SortFlexArray)->Arg(kRandom)->Arg(kSorted)->Arg(kEqual)->Unit(benchmark::kMillisecond);

void SortStandard(benchmark::State& state) {
    const std::vector<float> values = MakeFloats(state.range(0));
    std::vector<float> array;
    for (auto _ : state) {
        state.PauseTiming();
        array = values;
        state.ResumeTiming();
        std::sort(array.begin(), array.end());
    }
}
BENCHMARK(SortStandard)->Arg(kRandom)->Arg(kSorted)->Arg(kEqual)->Unit(benchmark::kMillisecond);

void AppendToFlexArray(benchmark::State& state) {
    for (auto _ : state) {
        CZLongFArray array;
        // Capacity is set aside first, here and in AppendToVector, so both loops compare appending
        // rather than growth. Creating and destroying the array is timed in both.
        array.Reserve(kElements);
        for (int i = 0; i < kElements; ++i) array.Add(i);
        benchmark::DoNotOptimize(array.GetData());
    }
}
BENCHMARK(AppendToFlexArray)->Unit(benchmark::kMillisecond);

void AppendToVector(benchmark::State& state) {
    for (auto _ : state) {
        std::vector<int> array;
        array.reserve(kElements);
        for (int i = 0; i < kElements; ++i) array.push_back(i);
        benchmark::DoNotOptimize(array.data());
    }
}
BENCHMARK(AppendToVector)->Unit(benchmark::kMillisecond);

void EncodeBase64(benchmark::State& state) {
    const std::string bytes(kImageBytes, 'x');
    CZByteBuffer holder;
    for (auto _ : state) {
        const char* text;
        int length;
        ZBase64Encode(&holder, bytes.data(), kImageBytes, &text, &length);
    }
    // Counts the input, not the longer text: 8,388,608 bytes become 11,184,812 characters.
    // DecodeBase64 and CopyImage count the same number of bytes, so the three rates can be
    // compared.
    state.SetBytesProcessed(state.iterations() * kImageBytes);
}
BENCHMARK(EncodeBase64);

void DecodeBase64(benchmark::State& state) {
    CZByteBuffer holder, decoded;
    const char* text;
    int length;
    // The temporary string lives until the end of this statement, so its data is valid during the
    // call. The encoding happens once, before the timed loop.
    ZBase64Encode(&holder, std::string(kImageBytes, 'x').data(), kImageBytes, &text, &length);
    for (auto _ : state) {
        const uint8_t* bytes;
        int count;
        ZBase64Decode(&decoded, text, length, &bytes, &count);
    }
    state.SetBytesProcessed(state.iterations() * kImageBytes);
}
BENCHMARK(DecodeBase64);

// For comparison, copies the same bytes into a new block each time, as the codec does.
void CopyImage(benchmark::State& state) {
    const std::string bytes(kImageBytes, 'x');
    for (auto _ : state) {
        // The block starts uninitialised, so no pass that clears it is added to the cost of the
        // copy.
        const auto copy = std::make_unique_for_overwrite<char[]>(kImageBytes);
        memcpy(copy.get(), bytes.data(), kImageBytes);
        benchmark::DoNotOptimize(copy.get());
    }
    state.SetBytesProcessed(state.iterations() * kImageBytes);
}
BENCHMARK(CopyImage);

// Reads records like those of entities: a tag, flags, a number and a vector.
void ReadRecords(benchmark::State& state) {
    constexpr int kRecord = 2 + 1 + 4 + 12;
    // With each byte equal to 1, a float reads as about 2.4e-38. That is still a normal number, so
    // slow arithmetic on denormals doesn't distort the result.
    const std::string bytes(size_t(kRecord) * 100000, '\1');
    CZIMemoryStream stream;
    for (auto _ : state) {
        stream.SetView(bytes.data(), int64_t(bytes.size()));
        // The reads below take 2 + 1 + 4 + 12 = 19 bytes together, so a pass ends exactly after
        // 100,000 records. If a read is added or removed, kRecord has to follow.
        while (!stream.IsAtEnd()) {
            int tag, number;
            bool a, b;
            float x, y, z;
            stream.ReadUShortToInt(&tag);
            stream.ReadBools2(&a, &b);
            stream.ReadLong(&number);
            stream.ReadFloat(&x);
            stream.ReadFloat(&y);
            stream.ReadFloat(&z);
            // The sum uses each value of the record, so the compiler can't drop a read as unused.
            benchmark::DoNotOptimize(x + y + z + float(tag + number + a + b));
        }
    }
    state.SetBytesProcessed(state.iterations() * int64_t(bytes.size()));
}
BENCHMARK(ReadRecords);

}  // namespace
