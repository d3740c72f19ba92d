// The time to trace rays through a mesh, with and without its kd-tree, and to build the tree.
#include <benchmark/benchmark.h>
#include <random>

#include "core/rt_ray.h"
#include "geometry/kd_tree.h"
#include "geometry/mesh_primitives.h"

namespace {

// Times rays against a bumpy height field, with and without a kd-tree in its mesh, and times the
// building of the tree. BuildField makes the mesh and MakeRays a set of rays, both from constant
// seeds, so the variants of one size do their work on the same input and their hit ratios can be
// compared. ShootRays prepares all this before its timed loop and then sends one ray in each
// iteration.
constexpr unsigned kForRays = kZGeomReadPositions | kZGeomReadFaceNormals | kZGeomReadRenderVertices;

// A bumpy field of 2 n^2 triangles.
void BuildField(CZMeshSurface* mesh, int n) {
    std::mt19937 random(1);
    std::uniform_real_distribution<float> height(0, 2);
    CZGeometryAccess access(mesh, kZGeomWritePositions | kZGeomWriteTopology);
    mesh->InsertVertices((n + 1) * (n + 1), 0);
    for (int i = 0; i < (n + 1) * (n + 1); i++)
        mesh->SetVertexPosition(i, {float(i % (n + 1)), float(i / (n + 1)), height(random)});
    mesh->BeginTopology(n * n * 2);
    for (int i = 0; i < n * n; i++) {
        // The first corner of cell i, in rows of n + 1 vertices. With n = 8, cell 10 lies in row
        // 1, column 2, so c = 1 * 9 + 2 = 11 and the quad gets 11, 12, 21, 20, in order around the
        // cell.
        const int c = i / n * (n + 1) + i % n;
        const int corners[4] = {c, c + 1, c + n + 2, c + n + 1};
        mesh->AddQuad(corners, false, true);
    }
    mesh->EndTopology();
}

// Rays that start above the field and slope down in all directions.
std::vector<CZRTRay> MakeRays(int n) {
    std::mt19937 random(2);
    std::uniform_real_distribution<float> place(0, float(n)), slant(-1, 1);
    std::vector<CZRTRay> rays(1024);
    for (CZRTRay& ray : rays) {
        // Heights stay below 2, so a start at 3 is above the surface. A ray with a slant of 1
        // moves 5 units sideways while it falls from 3 to 2, so on a small field it can pass the
        // edge without a hit.
        ray.Aim({place(random), place(random), 3}, {slant(random), slant(random), -0.2f});
        ray.sideMode = kZSideFront;
    }
    return rays;
}

enum EQuery { kClosestHit, kAnyHit };

void ShootRays(benchmark::State& state, bool tree, EQuery query) {
    const int n = int(state.range(0));
    CZMeshSurface mesh;
    BuildField(&mesh, n);
    CZGeometryAccess access(&mesh, kForRays);
    const CZKdTreeParams params;
    CZKdTreeBuildBuffers buffers;
    buffers.Reserve(mesh.GetTriangleCount(), 0);
    if (tree) mesh.PrepareKdTree(true, &params, &buffers);

    const std::vector<CZRTRay> rays = MakeRays(n);
    CZKdTreeTraversalState traversal;
    size_t next = 0, hits = 0;
    for (auto _ : state) {
        // The query works on a copy, so the 1024 rays stay the same however often the loop goes
        // through them.
        CZRTRay ray = rays[next++ % rays.size()];
        CZRTPixelHit hit;
        hits += query == kAnyHit ? mesh.IntersectShadowRay(&ray, &traversal)
                                 : mesh.IntersectRay(&ray, &hit, &traversal);
    }
    state.SetItemsProcessed(state.iterations());
    state.counters["hits"] = double(hits) / double(state.iterations());
}
// An argument n means 2 n^2 triangles: 8 gives 128, 70 gives 9800 and 707 gives 999698.
BENCHMARK_CAPTURE(ShootRays, Loop, false, kClosestHit)->Arg(8)->Arg(70);
BENCHMARK_CAPTURE(ShootRays, Tree, true, kClosestHit)->Arg(8)->Arg(70)->Arg(707);
BENCHMARK_CAPTURE(ShootRays, TreeAnyHit, true, kAnyHit)->Arg(8)->Arg(70)->Arg(707);

void BuildTree(benchmark::State& state) {
    CZMeshSurface mesh;
    BuildField(&mesh, int(state.range(0)));
    CZGeometryAccess access(&mesh, kForRays);
    const CZKdTreeParams params;
    CZKdTreeBuildBuffers buffers;
    buffers.Reserve(mesh.GetTriangleCount(), 0);
    for (auto _ : state) {
        // The tree of the previous iteration goes first, so that each pass starts from a mesh
        // without one. The release is therefore part of the measured time; reserving the buffers
        // is not.
        mesh.ReleaseKdTree();
        mesh.PrepareKdTree(true, &params, &buffers);
    }
    const CZKdTreeBuildStats& stats = mesh.GetKdTree()->GetBuildStats();
    state.SetItemsProcessed(state.iterations() * mesh.GetTriangleCount());
    state.counters["bytes a triangle"] = double(stats.memoryUsed) / mesh.GetTriangleCount();
    state.counters["depth"] = stats.maxDepth;
    state.counters["fill"] = stats.GetAverageFill();
}
BENCHMARK(BuildTree)->Arg(70)->Arg(707)->Unit(benchmark::kMillisecond);

}  // namespace
