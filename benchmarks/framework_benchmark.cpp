// What the processor graph costs beside plain virtual calls over the same objects, and how long a whole scene
// takes to go.
#include "core/status.h"
#include "entity/processor.h"
#include "framework/processor_graph.h"
#include "geometry/mesh_surface.h"
#include "material/material.h"
#include "scene/null_object.h"
#include "scene/shape.h"
#include "scene/world.h"
#include "support/framework_stub.h"
#include "support/test_framework.h"

#include <benchmark/benchmark.h>

#include <vector>

namespace {

constexpr int kProcessors = 10000;

// Reads what the one before it writes, and does nothing.
class Idler : public CZProcessor {
public:
    int GetTypeId() const override { return kZClassCustomRelation; }
    int GetInputCount() const override { return 1; }
    int GetOutputCount() const override { return 1; }
    void GetInput(int, CZIOEntity** entity, int* paramId) const override { *entity = from, *paramId = 1; }
    void GetOutput(int, CZIOEntity** entity, int* paramId) const override { *entity = to, *paramId = 1; }
    int Update() override { return kZNothingToDo; }

    CZIOEntity* from = nullptr;
    CZIOEntity* to = nullptr;
};

struct Chain {
    Chain() {
        CZIOEntity* from = framework.Make<CZNullObject>();
        for (int i = 0; i < kProcessors; ++i) {
            Idler* idler = framework.Make<Idler>();
            idler->from = from;
            idler->to = from = framework.Make<CZNullObject>();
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
    CZProcessorGraph graph;
    for (CZProcessor* processor : chain.processors) {
        graph.AddProcessor(processor);
        graph.ActivateProcessor(processor);
    }
    for (auto _ : state) graph.Evaluate(&chain.framework);
}
BENCHMARK(EvaluateGraph)->Unit(benchmark::kMicrosecond);

// The compiler knows only one class of processors here, and would call it directly.
__attribute__((optimize("no-devirtualize-speculatively"))) void CallProcessors(benchmark::State& state) {
    const Chain chain;
    for (auto _ : state)
        for (CZProcessor* processor : chain.processors) benchmark::DoNotOptimize(processor->Update());
}
BENCHMARK(CallProcessors)->Unit(benchmark::kMicrosecond);

// All are linked and sorted anew.
void BuildGraph(benchmark::State& state) {
    Chain chain;
    for (auto _ : state) {
        CZProcessorGraph graph;
        for (CZProcessor* processor : chain.processors) {
            graph.AddProcessor(processor);
            graph.ActivateProcessor(processor);
        }
        graph.Evaluate(&chain.framework);
        for (CZProcessor* processor : chain.processors) graph.DeactivateProcessor(processor);
    }
}
BENCHMARK(BuildGraph)->Unit(benchmark::kMicrosecond);

// Shapes with a mesh and a material each, driven and read by a processor. The time for each shape is to stay
// the same however many there are.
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
            framework->GetPoseMixer(shape->GetKS(), 2000, true);
        }
        state.ResumeTiming();
        framework->DeleteWorld(0);
    }
    state.SetItemsProcessed(state.iterations() * state.range(0));
}
BENCHMARK(DeleteWorld)->RangeMultiplier(4)->Range(1000, 16000)->Unit(benchmark::kMillisecond);

}  // namespace
