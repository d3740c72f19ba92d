// The work of a playing scene in each frame, compared with the simplest possible code for the same results.
#include <algorithm>
#include <benchmark/benchmark.h>
#include <vector>

#include "animation/constraint_scene.h"
#include "animation/curve_cns.h"
#include "animation/keyed_anim_map.h"
#include "animation/particle_simulator.h"
#include "animation/particle_system.h"
#include "animation/snap_to_point_cns.h"
#include "entity/clock.h"
#include "scene/full_ks.h"
#include "scene/null_object.h"
#include "scene/shape.h"
#include "support/framework_stub.h"

namespace {

// Times key interpolation, particle steps and two constraints. Play runs a time through the same
// 1000 keys for the keyed map and for a plain binary search, so the two results can be compared
// directly. FullFountain brings a particle system to a steady state before the timed loop, and a
// bare loop over the same number of particles gives the reference. The constraint benchmarks build
// a ConstraintScene of a given size, then change or create a constraint and tick the scene in the
// loop.
constexpr int kKeys = 1000;
constexpr float kStep = 0.04f;  // of time between two frames

// The keys lie 0.5 apart, so the last one is at 999 * 0.5 = 499.5, and a step of 0.04 gives about
// 12 lookups between two keys.
struct Key {
    float time;
    CZVector3 value;
};

std::vector<Key> MakeKeys() {
    std::vector<Key> keys;
    for (int i = 0; i < kKeys; i++) keys.push_back({float(i) * 0.5f, {float(i), float(i % 7), float(i % 3)}});
    return keys;
}

// Advances the time over all keys, and starts again at the end.
template <class F>
void Play(benchmark::State& state, const F& getValueAt) {
    float time = 0;
    for (auto _ : state) {
        benchmark::DoNotOptimize(getValueAt(time));
        time += kStep;
        // The time must stay below the last key: BinarySearch reads the key after the time, which
        // does not exist from 499.5 on.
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
        // Finds the first key later than the time. The first key is at 0 and the time is never
        // negative, so next[-1] exists. For 0.6, next is key 2 at 1.0 and a is key 1 at 0.5; the
        // fraction is 0.1 / 0.5 = 0.2, and x becomes 1 + 1 * 0.2 = 1.2.
        const auto next = std::upper_bound(keys.begin(), keys.end(), time,
                                           [](float t, const Key& key) { return t < key.time; });
        const Key &a = next[-1], &b = *next;
        return a.value + (b.value - a.value) * ((time - a.time) / (b.time - a.time));
    });
}
BENCHMARK(BinarySearch);

// ---- Particles

namespace {

constexpr int kParticleCount = 5000;
constexpr float kShortStep = 0.0001f;  // so short that no particle dies during the benchmark

// A fountain with the maximum number of live particles.
struct FullFountain {
    FullFountain() {
        framework.clock = framework.Make<CZClock>();
        // An end this far away keeps the clock from running out, however many steps the benchmark
        // makes.
        framework.clock->SetEnd(1e6f);
        framework.clock->Run();
        shape->SetKSAndGeometry(framework.Make<CZFullKS>(), system);
        system->SetParamFloat(kZParamParticleMaxLifetime, 0, 50);
        system->SetParamFloat(kZParamParticleMinLifetime, 0, 50);
        simulator->Attach(system);
        simulator->OnActivated();
        // The warm-up covers 60 * 0.9 = 54 units of time, longer than the lifetime of 50 set
        // above, so the fountain has passed through a full lifetime before anything is timed.
        for (int i = 0; i < 60; ++i) Step(0.9f);
    }
    // The clock is moved first because the simulator takes no time step as an argument.
    void Step(float seconds) {
        framework.clock->SetTime(framework.clock->GetTime() + seconds);
        simulator->Update();
    }

    // The framework must stay the first member: the initializers below call it, and members are
    // initialized in the order of their declaration.
    CZFrameworkStub framework;
    CZShape* shape = framework.Make<CZShape>();
    CZParticleSystem* system = framework.Make<CZParticleSystem>();
    CZParticleSimulator* simulator = framework.Make<CZParticleSimulator>();
};

}  // namespace

static void StepParticles(benchmark::State& state) {
    FullFountain fountain;
    for (auto _ : state) fountain.Step(kShortStep);
    // The count is a constant and is not read from the system, so it must match the number of live
    // particles for the rate to be right.
    state.SetItemsProcessed(state.iterations() * kParticleCount);
}
BENCHMARK(StepParticles);

// The lower limit for a step: every value of each particle is read and written once.
static void ReadAndWriteParticles(benchmark::State& state) {
    std::vector<CZParticle> particles(kParticleCount);
    for (auto _ : state) {
        for (CZParticle& particle : particles) {
            // Treats a particle as a plain array of floats. This needs position to be its first
            // member and all other members to be floats as well.
            float* const values = &particle.position.x;
            for (size_t i = 0; i < sizeof(CZParticle) / sizeof(float); ++i) values[i] += 1;
        }
        benchmark::DoNotOptimize(particles.data());
        // Makes the compiler assume that the memory is read here, so it can't drop the writes or
        // merge several passes into one.
        benchmark::ClobberMemory();
    }
    state.SetItemsProcessed(state.iterations() * kParticleCount);
}
BENCHMARK(ReadAndWriteParticles);

// ---- Constraints with many objects. The time per object should be independent of their number.

static void TurnRowAlongCurve(benchmark::State& state) {
    ConstraintScene scene;
    const auto count = float(state.range(0));
    // The curve is longer than the row: with 200 objects it ends at 400, and the last object
    // stands at 298.5.
    CZShape* curve = scene.AddCurve({{0, 0, 0}, {2 * count, 0, 0}}, false);
    CZCompositeObject* row = scene.Add({0, 0, 0});
    for (float i = 0; i < count; ++i) scene.Add<CZNullObject>({1.5f * i, 0, 0}, row);
    auto* constraint = scene.Constrain<CZCurveCns>(row, curve);
    constraint->SetParamBool(kZParamCurveCnsMultiObject, true);
    bool orient = false;
    for (auto _ : state) {
        // Flipping the parameter gives the constraint a change to handle in every tick.
        constraint->SetParamBool(kZParamCurveCnsOrient, orient = !orient);
        scene.Tick(1);
    }
    state.SetItemsProcessed(state.iterations() * state.range(0));
}
// Range adds the powers of the multiplier between its limits, so the sizes are 200, 256, 512 and
// 800.
BENCHMARK(TurnRowAlongCurve)->RangeMultiplier(2)->Range(200, 800)->Unit(benchmark::kMillisecond);

static void AddSnapPoints(benchmark::State& state) {
    ConstraintScene scene;
    std::vector<CZObject*> objects;
    for (int i = 0; i < state.range(0); ++i) objects.push_back(scene.Add({float(i), 0, 0}));
    CZObject* object = scene.Add({0, 0, 0});
    for (auto _ : state) {
        auto* constraint =
            static_cast<CZSnapToPointCns*>(scene.framework->CreateProcessor(kZClassSnapToPointCns));
        constraint->Attach(object->GetKS(), scene.GetMixer(object));
        scene.framework->AddProcessor(constraint, true);
        for (CZObject* target : objects) constraint->AddTarget(target->GetKS());
        scene.Tick(1);
        // Deletion is not timed, but it has to happen in each pass, or the object would collect
        // one more constraint every time.
        state.PauseTiming();
        scene.framework->DeleteProcessor(constraint);
        state.ResumeTiming();
    }
    state.SetItemsProcessed(state.iterations() * state.range(0));
}
BENCHMARK(AddSnapPoints)->RangeMultiplier(4)->Range(400, 6400)->Unit(benchmark::kMillisecond);
