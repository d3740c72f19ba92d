// Loading, building and deforming large meshes.
#include <algorithm>
#include <array>
#include <benchmark/benchmark.h>
#include <cstring>
#include <random>

#include "geometry/mesh_primitives.h"
#include "modelling/bend_deform.h"
#include "modelling/copy_geometry.h"
#include "scene/full_ks.h"
#include "scene/shape.h"
#include "support/framework_stub.h"
#include "support/memory_ostream.h"

namespace {

// Times how large grid meshes are built, read, deformed and prepared for drawing.
// BuildShuffledGrid makes the input for all of them, with its triangles in a random but repeatable
// order. ReadMesh and BendMesh are each followed by a memcpy of as many bytes, the least that such
// work could cost. Mesh data is used inside CZGeometryAccess scopes that name what is read or
// written; one that writes is closed before another asks for the render vertices that depend on
// it.
constexpr CZStreamVersion kCurrent{6, 1, 0, 32};
// The exact number is 707 * 707 * 2 = 999,698.
constexpr int kSide = 707;  // a million triangles

void BuildShuffledGrid(CZMeshSurface* mesh, int side = kSide) {
    const int width = side + 1;
    std::vector<std::array<int, 3>> triangles;
    triangles.reserve(size_t(side) * side * 2);
    for (int i = 0; i < side * side; i++) {
        // The first corner of square i. Rows have one vertex more than squares, hence the two
        // different widths. With side 2 and width 3, square 3 has c = 1 * 3 + 1 = 4, and its
        // triangles are 4, 5, 8 and 4, 8, 7.
        const int c = i / side * width + i % side;
        triangles.push_back({c, c + 1, c + width + 1});
        triangles.push_back({c, c + width + 1, c + width});
    }
    // Shuffled triangles share few vertices with their neighbors in the list, so a good order has
    // to come from the mesh itself. The fixed seed makes every run equal.
    std::shuffle(triangles.begin(), triangles.end(), std::mt19937(1));

    CZGeometryAccess access(mesh, kZGeomWritePositions | kZGeomWriteTopology);
    mesh->InsertVertices(width * width, 0);
    for (int i = 0; i < width * width; i++)
        mesh->SetVertexPosition(i, {float(i % width), float(i / width), float(i % 7)});
    // The number of triangles is announced first and must match the calls of AddTriangle that
    // follow.
    mesh->BeginTopology(int(triangles.size()));
    for (const auto& triangle : triangles) mesh->AddTriangle(triangle.data(), false);
    mesh->EndTopology();
}

// The misses per triangle of a vertex cache that drops its oldest entry.
double CountMisses(const CZMeshSurface& mesh) {
    constexpr int cacheSize = 12;
    // For each vertex, the number of misses before it last entered the cache. The start value of
    // -13 makes the first use a miss, since 0 + 13 > 12.
    std::vector<int> since(size_t(mesh.GetVertexCount()), -cacheSize - 1);
    int misses = 0;
    for (int t = 0; t < mesh.GetTriangleCount(); t++) {
        int corners[3];
        mesh.GetTriangleVertices(t, corners);
        for (int v : corners)
            if (misses - since[v] > cacheSize) since[v] = misses++;
    }
    // The worst result is 3, with every corner missed. A grid this large can't get below about
    // 0.5, because it has half as many vertices as triangles.
    return double(misses) / mesh.GetTriangleCount();
}

void BuildMesh(benchmark::State& state) {
    for (auto _ : state) {
        CZMeshSurface mesh;
        BuildShuffledGrid(&mesh);
        // The loop is never paused, so the time also includes shuffling the triangles and counting
        // the misses.
        state.counters["misses per triangle"] = CountMisses(mesh);
    }
}
BENCHMARK(BuildMesh)->Unit(benchmark::kMillisecond);

std::string MakeRecord() {
    CZMeshSurface mesh;
    BuildShuffledGrid(&mesh);
    MemoryOStream stream;
    stream.SetStreamVersion(&kCurrent);
    mesh.WriteData(stream);
    return stream.GetBytes();
}

void ReadMesh(benchmark::State& state) {
    const std::string bytes = MakeRecord();
    for (auto _ : state) {
        CZIMemoryStream stream;
        stream.SetView(bytes.data(), int64_t(bytes.size()));
        // Must be the version that MakeRecord wrote with, as both sides take the layout from it.
        stream.SetStreamVersion(&kCurrent);
        CZMeshSurface mesh;
        mesh.ReadData(stream);
        benchmark::DoNotOptimize(mesh.GetTriangleCount());
    }
    state.SetBytesProcessed(state.iterations() * int64_t(bytes.size()));
}
BENCHMARK(ReadMesh)->Unit(benchmark::kMillisecond);

void CopyTheSameBytes(benchmark::State& state) {
    const std::string bytes = MakeRecord();
    for (auto _ : state) {
        // Allocated in each pass, since ReadMesh also starts with an empty mesh every time.
        std::vector<char> copy(bytes.size());
        memcpy(copy.data(), bytes.data(), bytes.size());
        benchmark::DoNotOptimize(copy.data());
    }
    state.SetBytesProcessed(state.iterations() * int64_t(bytes.size()));
}
BENCHMARK(CopyTheSameBytes)->Unit(benchmark::kMillisecond);

// Updates a mesh that is deformed in each frame: its positions, normals and render vertices.
void RefreshDeformedMesh(benchmark::State& state) {
    CZMeshSurface mesh;
    BuildShuffledGrid(&mesh);
    mesh.SetNormalMode(int(state.range(0)));
    // Builds the render vertices once before the loop, so that the first pass is a refresh like
    // the others.
    CZGeometryAccess(&mesh, kZGeomReadRenderVertices).Close();
    for (auto _ : state) {
        {
            // The inner scope ends the write access before the render vertices are requested, so
            // they are made from the moved positions.
            CZGeometryAccess access(&mesh, kZGeomReadPositions | kZGeomWritePositions);
            for (int v = 0; v < mesh.GetVertexCount(); v++) mesh.GetPositions()[v].z += 0.01f;
        }
        CZGeometryAccess access(&mesh, kZGeomReadRenderVertices);
        benchmark::DoNotOptimize(mesh.GetRenderVertex(0));
    }
}
BENCHMARK(RefreshDeformedMesh)
    ->Arg(kZNormalsFaceted)
    ->Arg(kZNormalsSmooth)
    ->Arg(kZNormalsCrease)
    ->Unit(benchmark::kMillisecond);

// The cost of a bend in each frame, from the rest shape to the render vertices, compared with copying the
// same bytes: the rest positions and the render vertices.
constexpr int kBentSide = 316;  // a hundred thousand vertices

void BendMesh(benchmark::State& state) {
    CZFrameworkStub framework;
    CZMeshSurface* mesh = framework.Make<CZMeshSurface>();
    BuildShuffledGrid(mesh, kBentSide);
    // Has to happen while the mesh is still flat, before the first bend.
    mesh->StoreRestPositions();
    CZShape* shape = framework.Make<CZShape>();
    shape->SetKSAndGeometry(framework.Make<CZFullKS>(), mesh);
    CZCopyGeometry* copy = framework.Make<CZCopyGeometry>();
    CZBendDeform* bend = framework.Make<CZBendDeform>();
    copy->SetShape(shape);
    bend->SetShape(shape);
    float angle = 0;
    for (auto _ : state) {
        // The angle grows in steps of 0.01 to about 3 and then starts again at 0.01. It differs
        // from the last one in every pass and is never 0, so there is always a real bend to
        // compute.
        bend->SetParamFloat(kZParamBendAngle, 0, angle = angle < 3 ? angle + 0.01f : 0.01f);
        // Restores the rest shape first. Without it, each bend would be applied on top of the one
        // from the frame before.
        copy->Update();
        bend->Update();
        CZGeometryAccess access(mesh, kZGeomReadRenderVertices);
        benchmark::DoNotOptimize(mesh->GetRenderVertex(0));
    }
}
BENCHMARK(BendMesh)->Unit(benchmark::kMicrosecond);

void CopyBentMesh(benchmark::State& state) {
    constexpr size_t vertices = size_t(kBentSide + 1) * (kBentSide + 1);
    // A rest position takes 12 bytes, three floats, and a render vertex 24, a position and a
    // normal. For 317 * 317 = 100,489 vertices that makes 3,617,604 bytes.
    const std::vector<char> from(vertices * (12 + 24));
    std::vector<char> to(from.size());
    for (auto _ : state) {
        memcpy(to.data(), from.data(), from.size());
        benchmark::DoNotOptimize(to.data());
        benchmark::ClobberMemory();
    }
}
BENCHMARK(CopyBentMesh)->Unit(benchmark::kMicrosecond);

// Builds the render vertices of a smooth surface with hard edges: one for each normal of a vertex.
void BuildRenderVertices(benchmark::State& state) {
    CZMeshSurface mesh;
    BuildShuffledGrid(&mesh, kBentSide);  // two hundred thousand triangles
    mesh.SetNormalMode(kZNormalsCrease);
    for (auto _ : state) {
        // Changes nothing, but a closed write access to the normal mode makes the render vertices
        // out of date. Without it, the access below would find them finished and the loop would
        // measure no building.
        CZGeometryAccess(&mesh, kZGeomWriteNormalMode).Close();
        CZGeometryAccess access(&mesh, kZGeomReadRenderVertices);
        benchmark::DoNotOptimize(mesh.GetRenderVertex(0));
    }
    // The grid has 100,489 vertices; what the counter shows beyond that are the copies made for
    // additional normals.
    state.counters["render vertices"] = mesh.GetRenderVertexCount();
}
BENCHMARK(BuildRenderVertices)->Unit(benchmark::kMicrosecond);

}  // namespace
