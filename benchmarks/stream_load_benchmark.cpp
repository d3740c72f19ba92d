// The time to load streams. InflateBlocks and LoadBlocks use the same stream of meshes: loading it should
// take less time than zlib alone needs to inflate the blocks.
#include <benchmark/benchmark.h>
#include <cmath>
#include <zlib.h>

#include "geometry/mesh_surface.h"
#include "persist/load_fixture.h"
#include "persist/smallest_scene.h"
#include "scene/full_ks.h"
#include "scene/null_object.h"
#include "scene/shape.h"
#include "scene/world.h"

namespace {
constexpr int kMeshCount = 200;
constexpr int kMeshSide = 120;  // vertices; about half a megabyte each
constexpr int kObjectCount = 50000;

CZFullKS* AddState(CZLoadFramework& framework) {
    auto* state = framework.Make<CZFullKS>();
    framework.AddPropertyToWorld(state, 0);
    return state;
}

// Writes a square grid whose heights form a wave. The positions and the topology are both written
// while the access object is open, and it is closed before the mesh is handed to the world.
void AddMesh(CZLoadFramework& framework, int index) {
    auto* mesh = framework.Make<CZMeshSurface>();
    mesh->SetName(std::to_string(index).c_str());
    mesh->SetStreamMode(kZUpdateStreamMode, true);
    CZGeometryAccess access(mesh, kZGeomWritePositions | kZGeomWriteTopology);
    mesh->InsertVertices(kMeshSide * kMeshSide, 0);
    for (int i = 0; i < kMeshSide * kMeshSide; ++i) {
        const float x = float(i % kMeshSide), y = float(i / kMeshSide);
        // The index shifts the wave, so the meshes differ in their heights and the stream doesn't
        // repeat one block 200 times. For i = 250, the vertex is at x = 10, y = 2.
        mesh->SetVertexPosition(i, {x, y, std::sin(x * 0.1f + float(index)) * std::cos(y * 0.1f)});
    }
    // Two triangles for each quad: 2 * 119 * 119 = 28,322. The loops below stop one short of the
    // last row and column, which have no neighbour to form a quad with.
    mesh->BeginTopology(2 * (kMeshSide - 1) * (kMeshSide - 1));
    for (int y = 0; y + 1 < kMeshSide; ++y)
        for (int x = 0; x + 1 < kMeshSide; ++x) {
            const int corner = y * kMeshSide + x;
            // The corners go round the quad, not row by row: for corner 0 they are 0, 1, 121 and
            // 120.
            const int quad[] = {corner, corner + 1, corner + kMeshSide + 1, corner + kMeshSide};
            mesh->AddQuad(quad, false, true);
        }
    mesh->EndTopology();
    access.Close();
    framework.AddDataMapToWorld(mesh, 0);
}

const std::string& GetMeshStream() {
    // Built on the first call and then shared by InflateBlocks and LoadBlocks. Both fetch it
    // before their timed loops, so building it isn't measured.
    static const std::string stream = [] {
        CZLoadFramework framework;
        framework.Load(GetSmallestScene());
        for (int i = 0; i < kMeshCount; ++i) AddMesh(framework, i);
        return WriteSceneStream(&framework);
    }();
    return stream;
}

void InflateBlocks(benchmark::State& state) {
    const std::string& bytes = GetMeshStream();
    int64_t inflated = 0;
    for (auto _ : state) {
        CZIMemoryStream stream;
        stream.SetView(bytes.data(), int64_t(bytes.size()));
        CZFileHeaderReaderZWS reader;
        // These four reads have to keep this order, because each starts where the one before
        // stopped. After the block table, the stream's position is the start of the first stored
        // block.
        reader.ReadTag(stream);
        reader.ReadBannerAndVersion(stream);
        reader.ReadHeader(stream);
        reader.ReadBlockTable(stream);
        const auto* stored = reinterpret_cast<const uint8_t*>(bytes.data()) + stream.Tell();
        for (const CZStreamBlockInfo& block : reader.GetBlockTable()) {
            CZByteBlock out;
            out.Reserve(block.m_size);
            // For uncompress, this is the room available on entry and the number of bytes written
            // on return, so it has to be set anew for each block.
            uLongf size = block.m_size;
            uncompress(out.GetData(), &size, stored, block.m_storedSize);
            benchmark::DoNotOptimize(out.GetData());
            // The stored blocks are taken to lie back to back in the order of the table, so the
            // stored sizes alone lead from one to the next.
            stored += block.m_storedSize;
            inflated += block.m_size;
        }
    }
    // The sum has grown over all passes, so it isn't multiplied by the number of iterations.
    state.SetBytesProcessed(inflated);
}

void LoadBlocks(benchmark::State& state) {
    const std::string& bytes = GetMeshStream();
    for (auto _ : state) {
        // The framework is on the heap so that it can be destroyed at a chosen point, while the
        // timing is paused. Its construction does count.
        auto framework = std::make_unique<CZLoadFramework>();
        if (framework->Load(bytes) != kZDone) state.SkipWithError("not loaded");
        state.PauseTiming();
        framework.reset();
        state.ResumeTiming();
    }
}

void LoadObjects(benchmark::State& state) {
    std::string bytes;
    {
        // This framework exists only in the inner block, so its 50,000 objects are gone before the
        // first load is timed.
        CZLoadFramework framework;
        framework.Load(GetSmallestScene());
        for (int i = 0; i < kObjectCount; ++i) {
            auto* object = framework.Make<CZNullObject>();
            // Each object gets a state of its own rather than a shared one, which is why a load
            // counts as 2 * 50,000 = 100,000 items.
            object->SetKS(AddState(framework));
            object->SetName(std::to_string(i).c_str());
            framework.AddObjectToWorld(object, 0);
            framework.GetWorld()->AddChild(object);
        }
        bytes = WriteSceneStream(&framework);
    }
    for (auto _ : state) {
        auto framework = std::make_unique<CZLoadFramework>();
        if (framework->Load(bytes) != kZDone) state.SkipWithError("not loaded");
        state.PauseTiming();
        framework.reset();
        state.ResumeTiming();
    }
    // An object and its kinematic state.
    state.SetItemsProcessed(state.iterations() * kObjectCount * 2);
}
}  // namespace

BENCHMARK(InflateBlocks)->Unit(benchmark::kMillisecond);
BENCHMARK(LoadBlocks)->Unit(benchmark::kMillisecond);
BENCHMARK(LoadObjects)->Unit(benchmark::kMillisecond);
