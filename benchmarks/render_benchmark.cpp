// A complete ray-traced render of a million triangles, with the time of each pass, for one worker and for
// eight. The speed of the sampling passes should grow almost in proportion to the number of workers.
#include <benchmark/benchmark.h>

#include "bumpy_ball.h"
#include "platform/message_loop.h"
#include "raytracer/rt_scene.h"

namespace {

CZMeshSurface* MakeBall(RTScene* scene) {
    auto mesh = static_cast<CZMeshSurface*>(scene->framework->CreateDataMap(kZClassMeshSurface));
    scene->framework->AddDataMapToWorld(mesh, 0);
    BuildBumpyBall(mesh, kMillionTriangles);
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
    scene.AddShape(MakeBall(&scene), scene.MakeMaterial({0.8f, 0.6f, 0.3f}), {0, 0, 0});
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
    CZKdTreeTraversalStats rays;
    for (auto _ : state) {
        scene.camera->GetKS()->MarkChanged();
        scene.Render();
        sum.Merge(scene.controller.GetStats());
        rays.Merge(scene.controller.GetTraversalStats());
    }
    const auto runs = double(state.iterations());
    state.counters["photons"] = sum.lightTracingTime / runs;
    state.counters["brightness"] = sum.toneMappingTime / runs;
    state.counters["samples"] = sum.shadingTime / runs;
    state.counters["rays a pixel"] = double(rays.otherRays.rays + rays.shadowRays.rays) /
                                     (runs * double(scene.controller.GetPixelCount()));
    state.counters["nodes a ray"] = rays.otherRays.GetAverageNodes();
}
BENCHMARK(RenderBall)->Arg(1)->Arg(8)->Unit(benchmark::kMillisecond)->UseRealTime();

}  // namespace
