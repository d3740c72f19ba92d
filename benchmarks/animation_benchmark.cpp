// What a playing scene does in every frame should cost no more than the plainest way to do it.
#include <benchmark/benchmark.h>

#include <algorithm>
#include <vector>

#include "animation/keyed_anim_map.h"

namespace {

constexpr int kKeys = 1000;
constexpr float kStep = 0.04f;  // of time between two frames

struct Key {
    float time;
    CZVector3 value;
};

std::vector<Key> MakeKeys() {
    std::vector<Key> keys;
    for (int i = 0; i < kKeys; i++) keys.push_back({float(i) * 0.5f, {float(i), float(i % 7), float(i % 3)}});
    return keys;
}

// Goes through the time of all keys again and again.
template <class F>
void Play(benchmark::State& state, const F& getValueAt) {
    float time = 0;
    for (auto _ : state) {
        benchmark::DoNotOptimize(getValueAt(time));
        time += kStep;
        if (time >= float(kKeys - 1) * 0.5f) time = 0;
    }
}

}  // namespace

static void KeyedMap(benchmark::State& state) {
    CZKeyedAnimMap_Vct3 map;
    for (const Key& key : MakeKeys()) map.SetKeyValue(map.CreateKeyAt(key.time, false), key.value);
    Play(state, [&](float time) { return map.GetValueAt(time, kZInterpLinear, kZAnimHold, kZAnimHold); });
}
BENCHMARK(KeyedMap);

static void BinarySearch(benchmark::State& state) {
    const std::vector<Key> keys = MakeKeys();
    Play(state, [&](float time) {
        const auto next = std::upper_bound(keys.begin(), keys.end(), time,
                                           [](float t, const Key& key) { return t < key.time; });
        const Key &a = next[-1], &b = *next;
        return a.value + (b.value - a.value) * ((time - a.time) / (b.time - a.time));
    });
}
BENCHMARK(BinarySearch);
