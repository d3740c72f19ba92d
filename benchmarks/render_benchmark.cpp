// A whole ray-traced render of a million triangles, by pass, with one worker and with all. The sampling
// passes should gain nearly as much as there are workers.
#include <benchmark/benchmark.h>

#include <cmath>

#include "platform/message_loop.h"
#include "raytracer/rt_scene.h"

namespace {

// A bumpy ball: the six faces of a cube of n x n cells each, blown up.
CZMeshSurface* MakeBall(RTScene* scene, int n) {
    auto mesh = static_cast<CZMeshSurface*>(scene->framework->CreateDataMap(kZClassMeshSurface));
    scene->framework->AddDataMapToWorld(mesh, 0);
    constexpr float kQuarter = 0.78539816f;
    CZGeometryAccess access(mesh, kZGeomWritePositions | kZGeomWriteTopology);
    mesh->InsertVertices(6 * (n + 1) * (n + 1), 0);
    mesh->BeginTopology(12 * n * n);
    int vertex = 0;
    for (int face = 0; face < 6; face++) {
        const int axis = face % 3, first = vertex;
        const float sign = face < 3 ? 1.0f : -1.0f;
        for (int j = 0; j <= n; j++) {
            for (int i = 0; i <= n; i++) {
                CZVector3 d;
                d[axis] = sign;
                d[(axis + 1) % 3] = sign * std::tan(kQuarter * (2.0f * float(i) / float(n) - 1));
                d[(axis + 2) % 3] = std::tan(kQuarter * (2.0f * float(j) / float(n) - 1));
                d *= 1 / d.Length();
                const float bumps = std::sin(9 * d.x) * std::sin(9 * d.y + 1) * std::sin(9 * d.z + 2);
                mesh->SetVertexPosition(vertex++, d * (1000 * (1 + 0.1f * bumps)));
            }
        }
        for (int j = 0; j < n; j++) {
            for (int i = 0; i < n; i++) {
                const int c = first + j * (n + 1) + i;
                const int corners[4] = {c, c + 1, c + n + 2, c + n + 1};
                mesh->AddQuad(corners, false, true);
            }
        }
    }
    mesh->EndTopology();
    mesh->MarkLoaded();
    return mesh;
}

void RenderBall(benchmark::State& state) {
    RTScene scene(1280, 720);
    UseManualClock(false);
    scene.framework->GetThreadingSettings()->workerThreads = int(state.range(0));
    scene.world->SetParamFloat(kZParamWorldSceneRadius, 0, 4000);
    scene.world->GetRenderSettings().m_renderDistance = 4000;
    scene.world->GetLightTracingSettings().m_enabled = true;
    scene.world->GetToneMapSettings().m_operator = 1;
    scene.AddShape(MakeBall(&scene, 289), scene.MakeMaterial({0.8f, 0.6f, 0.3f}), {0, 0, 0});
    auto light = static_cast<CZPointLight*>(scene.framework->CreateObject(kZClassPointLight));
    light->SetKS(scene.MakeState({2000, 1500, 3000}));
    light->SetRadius(3000);
    light->MarkLoaded();
    scene.framework->AddObjectToCurrentWorld(light);
    scene.LookFrom({0, 0, 3000}, {0, 0, 0});
    scene.Bind();

    // The first render builds the tree.
    scene.Render();
    CZRTStats sum;
    for (auto _ : state) {
        scene.camera->GetKS()->MarkChanged();
        scene.Render();
        sum.Merge(scene.controller.GetStats());
    }
    const auto runs = double(state.iterations());
    state.counters["photons"] = sum.lightTracingTime / runs;
    state.counters["brightness"] = sum.toneMappingTime / runs;
    state.counters["samples"] = sum.shadingTime / runs;
}
BENCHMARK(RenderBall)->Arg(1)->Arg(8)->Unit(benchmark::kMillisecond)->UseRealTime();

}  // namespace
