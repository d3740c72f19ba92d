// The cost of expressions, sensors and actions in each tick.
#include <algorithm>
#include <benchmark/benchmark.h>
#include <vector>

#include "animation/keyed_anim_map.h"
#include "animation/value_anim_drivers.h"
#include "behavior/event_dispatcher.h"
#include "behavior/playback_actions.h"
#include "behavior/script_holders.h"
#include "behavior/state_sensors.h"
#include "entity/clock.h"
#include "scene/null_object.h"
#include "support/script_parser.h"
#include "support/test_framework.h"

namespace {

// Times the evaluation of expressions, the test of idle sensors, the end of animations and the
// deletion of formulas. Each benchmark builds its own Scene, a world with one object whose custom
// parameter x is 1.5, and the first two pairs read that parameter. A benchmark of the engine is
// followed by one that does the same reads or arithmetic directly, so the difference is the
// overhead. The last two create many animations or formulas outside the timed parts and measure
// only how they end or are deleted.
struct Scene {
    Scene() {
        framework->CreateWorld();
        object = framework.Add<CZNullObject>();
        x = object->AddCustomParam("x", kZParamTypeFloat);
        object->SetParamFloat(x, 0, 1.5f);
    }

    TestFramework framework;
    CZObject* object;
    int x;
};

// An expression of thirty nodes: fourteen operators, a sign, fourteen numbers and a parameter.
void BM_Expression(benchmark::State& state) {
    Scene scene;
    // With x = 1.5 the sum in the brackets runs through 3, 4, 2.5, 10.5, 10, 12, 6, 9.5 and 4.5,
    // so the result is -4.5. A change here must be repeated in BM_ExpressionInCode, or the two no
    // longer compare.
    const CZJSNode::Ptr root = ParseScript(
        "-(x * 2.0 + 1.0 - 3.0 * 0.5 + 2.0 * 4.0 - 1.5 / 3.0 + 0.25 * 8.0 - 6.0 + 7.0 / 2.0 - 5.0)",
        {{"x", {scene.object, scene.x}}});
    CZParamValue value;
    for (auto _ : state) {
        root->Evaluate({scene.framework}, &value);
        benchmark::DoNotOptimize(value);
    }
}
BENCHMARK(BM_Expression);

// The same computation, written directly in C++.
void BM_ExpressionInCode(benchmark::State& state) {
    Scene scene;
    const auto number = [](float f) {
        CZParamValue value;
        value.SetFloat(f);
        return value;
    };
    // Even products of constants, such as 3 * 0.5, go through CZParamValue::Multiply, because the
    // expression contains them as separate nodes too.
    const auto product = [&](float a, float b) {
        CZParamValue value = number(a);
        value.Multiply(number(b));
        return value;
    };
    const auto quotient = [&](float a, float b) {
        CZParamValue value = number(a);
        value.Divide(number(b));
        return value;
    };
    for (auto _ : state) {
        CZParamValue value;
        // The parameter is read again in each pass, as the expression has to do for its node x.
        scene.object->GetParamAt(scene.x, 0, &value);
        value.Multiply(number(2));
        value.Add(number(1));
        value.Subtract(product(3, 0.5f));
        value.Add(product(2, 4));
        value.Subtract(quotient(1.5f, 3));
        value.Add(product(0.25f, 8));
        value.Subtract(number(6));
        value.Add(quotient(7, 2));
        value.Subtract(number(5));
        // The sign in front of the brackets comes last, as it applies to the whole sum.
        value.Scale(-1);
        benchmark::DoNotOptimize(value);
    }
}
BENCHMARK(BM_ExpressionInCode);

constexpr int kSensorCount = 10000;

// One tick of the dispatcher in which no sensor fires.
void BM_QuietSensors(benchmark::State& state) {
    Scene scene;
    for (int i = 0; i < kSensorCount; i++)
        scene.framework.Add<CZParamChangeSensor>()->SetUp(scene.object, scene.x, 0);
    CZEventDispatcher* dispatcher = scene.framework->GetEventDispatcher();
    // Nothing writes to x inside the loop, which is what keeps the sensors quiet. The dispatcher
    // is called directly, so no other work of a tick is included.
    for (auto _ : state) dispatcher->TestSensors();
}
BENCHMARK(BM_QuietSensors)->Unit(benchmark::kMicrosecond);

// The reference for BM_QuietSensors: one read of the same parameter for each of the 10,000
// sensors, without any sensor objects.
void BM_ReadParameters(benchmark::State& state) {
    Scene scene;
    for (auto _ : state) {
        for (int i = 0; i < kSensorCount; i++) {
            CZParamValue value;
            scene.object->GetParamAt(scene.x, 0, &value);
            benchmark::DoNotOptimize(value);
        }
    }
}
BENCHMARK(BM_ReadParameters)->Unit(benchmark::kMicrosecond);

// In the benchmarks below, the time per play or formula should be independent of their number.

// All animations end in the same tick.
void BM_EndPlays(benchmark::State& state) {
    Scene scene;
    scene.framework->StartClock();
    // Each pass moves the clock by 0.1 + 3 * 0.3 = 1, so the end must be far enough away for all
    // passes.
    scene.framework->GetClock()->SetEnd(1e6f);
    std::vector<CZPlayAnimAction*> actions;
    for (int i = 0; i < state.range(0); i++) {
        auto* map = scene.framework.Add<CZKeyedAnimMap_Float>();
        map->CreateKeyAt(0, false);
        // The second key sets the length of the animation to 0.5, which the ticks below rely on.
        map->CreateKeyAt(0.5f, false);
        auto* driver = scene.framework.Add<CZFloatAnimDriver>();
        CZObject* object = scene.framework.Add<CZNullObject>();
        // Each driver gets its own map and its own object, so the plays share no target.
        driver->Init(nullptr, 0, map, object, object->AddCustomParam("x", kZParamTypeFloat));
        actions.push_back(scene.framework.Add<CZPlayAnimAction>());
        actions.back()->SetDriver(driver);
    }
    for (auto _ : state) {
        state.PauseTiming();
        for (CZPlayAnimAction* action : actions) action->Start(0);
        // The first tick after the start is left out of the time, so that the timed ticks contain
        // the running and the end of the plays but not their beginning.
        scene.framework.Tick(0.1f);
        state.ResumeTiming();
        // After the untimed 0.1 the ticks reach 0.4, 0.7 and 1.0, so the end at 0.5 is passed
        // within the timed part.
        for (int i = 0; i < 3; i++) scene.framework.Tick(0.3f);
        // All actions are set up alike and started together, so the first one can stand for the
        // rest.
        if (actions[0]->IsRunning()) state.SkipWithError("not over");
    }
    state.SetItemsProcessed(state.iterations() * state.range(0));
}
// The sizes are 1250, 4096, 16384 and 20000: the limits and the powers of 4 between them.
BENCHMARK(BM_EndPlays)->RangeMultiplier(4)->Range(1250, 20000)->Unit(benchmark::kMillisecond);

// Deletes half of the formulas, the oldest first. All of them read the clock.
void BM_DeleteFormulas(benchmark::State& state) {
    Scene scene;
    scene.framework->StartClock();
    for (auto _ : state) {
        state.PauseTiming();
        std::vector<CZProcessor*> formulas;
        for (int i = 0; i < state.range(0); i++) {
            auto* script = scene.framework.Add<CZScriptMap>();
            // Each formula has its own script and target, so the clock is the one thing that they
            // all have in common.
            script->SetTree(ParseScript("clockTime() * 2"));
            CZObject* object = scene.framework.Add<CZNullObject>();
            auto* formula =
                static_cast<CZCustomRelation*>(scene.framework->CreateProcessor(kZClassCustomRelation));
            formula->SetUp(script, object, object->AddCustomParam("x", kZParamTypeFloat), 0, kZUnitNone);
            scene.framework->AddProcessor(formula, true);
            formulas.push_back(formula);
        }
        // For 6250 formulas this is the 3126th, so 3125 are deleted with the clock running and the
        // other 3125 without.
        const auto half = formulas.begin() + state.range(0) / 2;
        state.ResumeTiming();
        std::for_each(formulas.begin(), half, [&](CZProcessor* p) { scene.framework->DeleteProcessor(p); });
        state.PauseTiming();
        // The rest must go as well, or the next pass would start with formulas left over from this
        // one.
        std::for_each(half, formulas.end(), [&](CZProcessor* p) { scene.framework->DeleteProcessor(p); });
        // Each pass has to end with the timer running, since the next one begins by pausing it.
        state.ResumeTiming();
    }
    // Only the timed half is counted.
    state.SetItemsProcessed(state.iterations() * state.range(0) / 2);
}
BENCHMARK(BM_DeleteFormulas)->RangeMultiplier(4)->Range(6250, 100000)->Unit(benchmark::kMillisecond);

}  // namespace
