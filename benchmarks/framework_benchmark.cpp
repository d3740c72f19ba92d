// The cost of the processor graph, compared with plain virtual calls of the same processors, and the time to
// delete the objects of a scene.
#include <algorithm>
#include <benchmark/benchmark.h>
#include <random>
#include <string>
#include <vector>

#include "core/byte_streams.h"
#include "core/status.h"
#include "entity/processor.h"
#include "framework/processor_graph.h"
#include "geometry/mesh_surface.h"
#include "material/material.h"
#include "persist/stream_reader.h"
#include "scene/null_object.h"
#include "scene/selection_info.h"
#include "scene/shape.h"
#include "scene/world.h"
#include "support/framework_stub.h"
#include "support/stream_builder.h"
#include "support/test_framework.h"

namespace {

// Measures the processor graph on a chain of idle processors, and the time to select, load and
// delete many objects. Chain links 10,000 Idlers through null objects; EvaluateGraph runs them
// through a finished graph, CallProcessors calls them in a plain loop, and BuildGraph includes
// building the graph. The object benchmarks fill a world, mostly through AddObjects, and repeat
// for several sizes so that a cost growing faster than the number of objects shows up in the time
// per item. Most of them pause the timer while they prepare or clean up.
constexpr int kProcessors = 10000;

// A processor that does nothing. Its input is the output of the previous one.
class Idler : public CZProcessor {
public:
    int GetTypeId() const override { return kZClassCustomRelation; }
    int GetInputCount() const override { return 1; }
    int GetOutputCount() const override { return 1; }
    CZSlot GetInput(int) const override { return {from, 1}; }
    CZSlot GetOutput(int) const override { return {to, 1}; }
    // With no work in here, the time that remains is that of the calls and of the graph around
    // them.
    int Update() override { return kZNothingToDo; }

    // Neither entity belongs to the processor: both are made by the framework of the Chain.
    CZIOEntity* from = nullptr;
    CZIOEntity* to = nullptr;
};

struct Chain {
    Chain() {
        CZIOEntity* from = framework.Make<CZNullObject>();
        for (int i = 0; i < kProcessors; ++i) {
            Idler* idler = framework.Make<Idler>();
            idler->from = from;
            // The output also becomes the input of the next processor. The first one leads from
            // object 0 to object 1, the second from 1 to 2, so 10,000 processors need 10,001
            // objects.
            idler->to = from = framework.Make<CZNullObject>();
            // The entities must know their processors as well, and these two calls have to agree
            // with what GetInput and GetOutput return.
            idler->from->AddInputUser(idler);
            idler->to->AddDriver(idler);
            processors.push_back(idler);
        }
    }
    CZFrameworkStub framework;
    std::vector<CZProcessor*> processors;
};

void EvaluateGraph(benchmark::State& state) {
    Chain chain;
    // Declared after the chain, so the graph is destroyed before the processors it refers to.
    CZProcessorGraph graph;
    for (CZProcessor* processor : chain.processors) {
        graph.AddProcessor(processor);
        graph.ActivateProcessor(processor);
    }
    // The graph is filled before the loop and does not change in it, unlike in BuildGraph.
    for (auto _ : state) graph.Evaluate(&chain.framework);
}
BENCHMARK(EvaluateGraph)->Unit(benchmark::kMicrosecond);

// Only one class of processors is defined here, so without the attribute the compiler would call it directly.
__attribute__((optimize("no-devirtualize-speculatively"))) void CallProcessors(benchmark::State& state) {
    // Subtracting this time from that of EvaluateGraph and dividing by 10,000 gives the overhead
    // of the graph for one processor.
    const Chain chain;
    for (auto _ : state)
        for (CZProcessor* processor : chain.processors) benchmark::DoNotOptimize(processor->Update());
}
BENCHMARK(CallProcessors)->Unit(benchmark::kMicrosecond);

// Links and sorts all processors from scratch.
void BuildGraph(benchmark::State& state) {
    Chain chain;
    for (auto _ : state) {
        // A new graph in each pass keeps it from reusing the order found in the pass before.
        CZProcessorGraph graph;
        for (CZProcessor* processor : chain.processors) {
            graph.AddProcessor(processor);
            graph.ActivateProcessor(processor);
        }
        graph.Evaluate(&chain.framework);
        // The processors outlive the graph and are added to a new one in the next pass, so they
        // must be inactive again by then.
        for (CZProcessor* processor : chain.processors) graph.DeactivateProcessor(processor);
    }
}
BENCHMARK(BuildGraph)->Unit(benchmark::kMicrosecond);

// In the benchmarks below, the time per object should be independent of their number.

std::vector<CZObject*> AddObjects(TestFramework& framework, int64_t count) {
    std::vector<CZObject*> objects;
    // All shapes share this material and one parent, the world. Deleting a shape has to remove it
    // from both, which becomes slow for large numbers if each removal searches through all the
    // others.
    auto* material = framework.Add<CZMaterial>();
    for (int i = 0; i < count; ++i) {
        CZShape* shape = framework.Add<CZShape>();
        shape->SetGeometry(framework.Add<CZMeshSurface>());
        shape->SetMaterial(material);
        // The names are the numbers from 0 up, so no two shapes have the same one.
        shape->SetName(std::to_string(i).c_str());
        framework->GetCurrentWorld()->AddChild(shape);
        objects.push_back(shape);
    }
    return objects;
}

// Each deletion takes the oldest child that is left, which is the worst case for a list whose
// later entries have to move up.
void DeleteFromFirstToLast(benchmark::State& state) {
    TestFramework framework;
    for (auto _ : state) {
        state.PauseTiming();
        framework->CreateWorld();
        const std::vector<CZObject*> objects = AddObjects(framework, state.range(0));
        state.ResumeTiming();
        for (CZObject* object : objects) framework->DeleteObject(object, true);
        state.PauseTiming();
        // Removes the empty world, so that each pass begins with a new one.
        framework->DeleteWorld(0);
        state.ResumeTiming();
    }
    state.SetItemsProcessed(state.iterations() * state.range(0));
}
// The sizes are 2000, 3125, 15625 and 50000: the limits and the powers of 5 between them.
BENCHMARK(DeleteFromFirstToLast)->RangeMultiplier(5)->Range(2000, 50000)->Unit(benchmark::kMillisecond);

void DeleteInAnyOrder(benchmark::State& state) {
    TestFramework framework;
    for (auto _ : state) {
        state.PauseTiming();
        framework->CreateWorld();
        std::vector<CZObject*> objects = AddObjects(framework, state.range(0));
        // The fixed seed gives the same order in every pass and every run, so the times can be
        // compared.
        std::shuffle(objects.begin(), objects.end(), std::mt19937(1));
        state.ResumeTiming();
        for (CZObject* object : objects) framework->DeleteObject(object, true);
        state.PauseTiming();
        framework->DeleteWorld(0);
        state.ResumeTiming();
    }
    state.SetItemsProcessed(state.iterations() * state.range(0));
}
BENCHMARK(DeleteInAnyOrder)->RangeMultiplier(5)->Range(2000, 50000)->Unit(benchmark::kMillisecond);

void UnselectOneByOne(benchmark::State& state) {
    TestFramework framework;
    framework->CreateWorld();
    // Must come before GetSelectionInfo below, so that there is a selection to return.
    framework->EnsureSelectionInfo();
    const std::vector<CZObject*> objects = AddObjects(framework, state.range(0));
    for (CZObject* object : objects) object->SetMacroObject(true);
    CZSelectionInfo* selection = framework->GetSelectionInfo();
    for (auto _ : state) {
        for (CZObject* object : objects) selection->Select(object);
        // Unselects in the order of selection, so the object to remove is always the one selected
        // first among those that remain.
        for (CZObject* object : objects) selection->Unselect(object);
        // Without this, the lists of changes would grow from pass to pass and the passes would no
        // longer be alike.
        selection->ClearChangeLists();
    }
    // One item is a selection together with its removal.
    state.SetItemsProcessed(state.iterations() * state.range(0));
}
BENCHMARK(UnselectOneByOne)->RangeMultiplier(4)->Range(1000, 16000)->Unit(benchmark::kMillisecond);

// Loads a scene, loads it again to merge with the first or to substitute its objects, and deletes the world.
void LoadAgainAndDeleteWorld(benchmark::State& state, EZReaderMode mode) {
    TestFramework framework;
    const auto load = [&](const std::string& stream, EZReaderMode how) {
        CZIMemoryStream input;
        input.SetView(stream.data(), int64_t(stream.size()));
        CZStreamVersion version;
        CZReaderZWS reader;
        reader.SetReaderMode(how);
        // A load that fails early would look very fast, so the benchmark reports an error instead
        // of a time.
        if (reader.ReadAll(input, framework, false, &version) != kZDone) state.SkipWithError("not loaded");
    };
    framework->CreateWorld();
    AddObjects(framework, state.range(0));
    const std::string stream = WriteSceneStream(framework);
    // The stream now holds all that is needed, and the loop must start without a world.
    framework->DeleteWorld(0);
    for (auto _ : state) {
        // The first load puts the objects in place that the second one then meets. The timer is
        // not paused, so an item stands for two loads and one deletion.
        load(stream, kZReaderModeReplace);
        load(stream, mode);
        framework->DeleteWorld(0);
    }
    state.SetItemsProcessed(state.iterations() * state.range(0));
}
// The mode is passed as an extra argument, and the second word becomes part of the benchmark's
// name.
BENCHMARK_CAPTURE(LoadAgainAndDeleteWorld, Merge, kZReaderModeMerge)
    ->RangeMultiplier(5)
    ->Range(2000, 50000)
    ->Unit(benchmark::kMillisecond);
BENCHMARK_CAPTURE(LoadAgainAndDeleteWorld, Substitute, kZReaderModeSubstitute)
    ->RangeMultiplier(5)
    ->Range(2000, 50000)
    ->Unit(benchmark::kMillisecond);

// Deletes a world of shapes, each with its own mesh, material and pose mixer.
void DeleteWorld(benchmark::State& state) {
    TestFramework framework;
    for (auto _ : state) {
        state.PauseTiming();
        framework->CreateWorld();
        for (int i = 0; i < state.range(0); ++i) {
            CZShape* shape = framework.Add<CZShape>();
            shape->SetGeometry(framework.Add<CZMeshSurface>());
            shape->SetMaterial(framework.Add<CZMaterial>());
            framework->GetCurrentWorld()->AddChild(shape);
            // Gives each shape a mixer, so that the deletion has processors to remove as well as
            // objects.
            framework->GetPoseMixer(shape->GetKS(), 2000, true);
        }
        state.ResumeTiming();
        framework->DeleteWorld(0);
    }
    state.SetItemsProcessed(state.iterations() * state.range(0));
}
BENCHMARK(DeleteWorld)->RangeMultiplier(4)->Range(1000, 16000)->Unit(benchmark::kMillisecond);

}  // namespace
