// The time to build and delete scenes, and to set poses through parameters.

#include <benchmark/benchmark.h>
#include <malloc.h>
#include <memory>
#include <vector>

#include "geometry/mesh_surface.h"
#include "material/material.h"
#include "scene/composite_geometry.h"
#include "scene/full_ks.h"
#include "scene/shape.h"
#include "scene/universe.h"
#include "scene/world.h"

namespace {

// Measures building and deleting a world of 50000 shapes in 500 groups, and setting a position
// through the parameters of an entity. Each has a plain counterpart, insertions into vectors and a
// direct assignment, to show what the scene code costs beyond it. BuildAndDeleteWorld owns all the
// objects it makes and links them by raw pointers, so it detaches each one before deleting it.
constexpr int kObjectCount = 50000;
constexpr int kGroupCount = 500;

// Members are destroyed in the opposite order of their declaration, so the shape goes before the
// state it points to. Separate allocations let the benchmark delete the shape alone.
struct CZPlacedShape {
    std::unique_ptr<CZFullKS> state = std::make_unique<CZFullKS>();
    std::unique_ptr<CZShape> shape = std::make_unique<CZShape>();
};

// The object comes last and is thus destroyed first, while its state and geometry still exist.
struct CZGroup {
    CZFullKS state;
    CZCompositeGeom geometry;
    CZCompositeObject object;
};

}  // namespace

// Builds a world of grouped shapes with a common mesh and material, then deletes them: in the order of their
// creation, or in the opposite order, as the viewer does.
static void BuildAndDeleteWorld(benchmark::State& state) {
    const bool lastFirst = state.range(0) != 0;
    size_t bytes = 0;
    for (auto _ : state) {
        // Compared again after building. The difference also contains the groups, so the bytes
        // reported for an object include a share of them.
        const size_t before = mallinfo2().uordblks;
        // The order of these locals matters: they are destroyed from the last to the first, so the
        // mesh, the material, the world and the universe outlive the groups and shapes that were
        // linked to them.
        CZUniverse universe;
        CZWorld world;
        universe.AddWorld(&world);
        CZMeshSurface mesh;
        CZMaterial material;
        std::vector<std::unique_ptr<CZGroup>> groups;
        for (int i = 0; i < kGroupCount; i++) {
            groups.push_back(std::make_unique<CZGroup>());
            groups.back()->object.SetKSAndGeom(&groups.back()->state, &groups.back()->geometry);
            world.AddObject(&groups.back()->object);
            world.AddChild(&groups.back()->object);
        }
        std::vector<CZPlacedShape> shapes(kObjectCount);
        for (int i = 0; i < kObjectCount; i++) {
            shapes[i].shape->SetKSAndGeometry(shapes[i].state.get(), &mesh);
            shapes[i].shape->SetMaterial(&material);
            world.AddObject(shapes[i].shape.get());
            // Spreads consecutive shapes over different groups: group 3 gets shapes 3, 503, 1003
            // and so on, 100 in all.
            groups[i % kGroupCount]->object.AddChild(shapes[i].shape.get());
        }
        bytes = mallinfo2().uordblks - before;

        for (int i = 0; i < kObjectCount; i++) {
            CZPlacedShape& placed = shapes[lastFirst ? kObjectCount - 1 - i : i];
            // The shape leaves the universe and drops its links while its state, mesh and material
            // still exist, and only then is deleted.
            universe.RemoveObject(placed.shape.get());
            placed.shape->Reset();
            placed.shape.reset();
        }
        // Groups are reset after their shapes, and the world after its groups.
        for (auto& group : groups) group->object.Reset();
        world.Reset();
    }
    state.SetItemsProcessed(state.iterations() * kObjectCount);
    state.counters["bytes/object"] = double(bytes) / kObjectCount;
}
BENCHMARK(BuildAndDeleteWorld)->Arg(1)->Arg(0)->Unit(benchmark::kMillisecond);

// For comparison, the same number of insertions into plain vectors.
static void FillPlainVectors(benchmark::State& state) {
    // Includes freeing the vectors and the integers, which happens at the end of each iteration,
    // as the world is also deleted within the timed loop.
    for (auto _ : state) {
        std::vector<std::vector<int*>> groups(kGroupCount);
        std::vector<std::unique_ptr<int>> all;
        for (int i = 0; i < kObjectCount; i++) {
            all.push_back(std::make_unique<int>(i));
            groups[i % kGroupCount].push_back(all.back().get());
        }
        benchmark::DoNotOptimize(groups.data());
    }
    state.SetItemsProcessed(state.iterations() * kObjectCount);
}
BENCHMARK(FillPlainVectors)->Unit(benchmark::kMillisecond);

static void SetPositionAsParameter(benchmark::State& state) {
    CZFullKS pose;
    CZEntity* entity = &pose;
    // Hides from the compiler which object the pointer refers to, so it cannot tailor the call
    // below to a known CZFullKS.
    benchmark::DoNotOptimize(entity);
    float x = 0;
    for (auto _ : state) entity->SetParamVct3(kZParamKSPosition, 0, {x += 1, 0, 0});
    state.SetItemsProcessed(state.iterations());
}
BENCHMARK(SetPositionAsParameter);

// For comparison, a plain assignment with the same test for changes.
static void SetPositionDirectly(benchmark::State& state) {
    struct {
        CZVector3 position;
        int changeCount = 0;
        bool stale = false;
    } pose;
    float x = 0;
    for (auto _ : state) {
        const CZVector3 position{x += 1, 0, 0};
        if (!pose.position.Equals(position)) {
            pose.position = position;
            pose.changeCount++;
            pose.stale = true;
        }
        // Makes the compiler store the position, the count and the flag in each iteration instead
        // of merging the writes of many.
        benchmark::DoNotOptimize(pose);
    }
    state.SetItemsProcessed(state.iterations());
}
BENCHMARK(SetPositionDirectly);
