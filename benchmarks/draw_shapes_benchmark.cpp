// The cost of a frame in both pipelines, compared with bare OpenGL calls that draw the same vertices.
//
// One scene has balls with a total of 100,000 triangles, the other 2,000 cubes, each with its own material.
#include <benchmark/benchmark.h>
#include <vector>

#include "geometry/mesh_primitives.h"
#include "material/material.h"
#include "platform/gl.h"
#include "platform/system_info.h"
#include "platform/window.h"
#include "render_gl/graph_port_contexts.h"
#include "render_gl/pixel_format.h"
#include "scene/camera.h"
#include "scene/full_ks.h"
#include "scene/light_source_info.h"
#include "scene/lights.h"
#include "scene/shape.h"

namespace {

// Times whole frames drawn by the engine and by bare OpenGL calls. GetScene builds a scene on
// first use, outside the timed loops, and keeps it for later benchmarks with the same arguments.
// Both loops wrap their draw calls in BeginFrame and EndFrame, so camera, lights and clearing cost
// the same in both. DrawShapes goes through the transforms, materials and shapes of the engine,
// while DrawBare takes the meshes from the same shapes and passes their arrays to OpenGL itself.
constexpr int kWidth = 800, kHeight = 600;

// Scenes are never deleted.
class Scene {
public:
    Scene(bool programs, bool manyShapes) {
        // This is the only place where the flag has an effect: the port learns from the adapter
        // which pipeline to use, so the adapter must be set before Init.
        SetDisplayAdapter(programs ? "PCI\\VEN_10DE&DEV_1" : "PCI\\VEN_8086&DEV_1");
        // The window lacks WS_VISIBLE and is not shown later, so the frames are drawn without
        // appearing on the screen.
        HWND window = CreateWindowExA(0, "STATIC", "", WS_POPUP, 0, 0, kWidth, kHeight, nullptr, nullptr,
                                      nullptr, nullptr);
        port.Init(window, kWidth, kHeight, true, kZAccumFewerBits, 0, 0, nullptr, nullptr, settings);
        port.SetAntialiasMode(kZAntialiasNone);

        camera.SetKinematicState(new CZFullKS, false);
        camera.SetOrthographic(false);
        camera.SetFieldOfView(0.6f);
        camera.GetKS()->SetPosition({0, 0, 10});
        sun.SetKS(new CZFullKS);
        int count = manyShapes ? 2000 : 5;
        for (int i = 0; i < count; i++) {
            auto* shape = new CZShape;
            CZMeshSurface* mesh = manyShapes ? static_cast<CZMeshSurface*>(new CZMeshCube) : MakeBall();
            shape->SetKSAndGeometry(new CZFullKS, mesh);
            shape->SetMaterial(new CZMaterial);
            // The remainders by 7 and 11 give 77 different colors before they repeat.
            shape->GetMaterial()->SetActiveColor({float(i % 7) / 7, float(i % 11) / 11, 1});
            if (manyShapes) {
                shape->GetKS()->SetScale({0.05f, 0.05f, 0.05f});
                // Puts the cubes in a grid of 50 columns and 40 rows, 0.1 apart, with x from -2.5
                // to 2.4 and y from -2 to 1.9. Cube 1234 is in column 34 and row 24, at (0.9,
                // 0.4).
                shape->GetKS()->SetPosition({float(i % 50) * 0.1f - 2.5f, float(i / 50) * 0.1f - 2, 0});
            } else {
                // The balls get no position of their own, so all five are drawn in the same place.
                shape->GetKS()->SetScale({2, 2, 2});
            }
            shapes.push_back(shape);
        }
    }

    static CZMeshSurface* MakeBall() {
        auto* ball = new CZMeshSphere;
        ball->SetParamLong(kZParamSphereSegments, 0, 100);
        ball->SetParamLong(kZParamSphereBands, 0, 100);
        return ball;
    }

    // Must run before anything is drawn, as it also sets the options that DrawShapes passes to
    // each shape.
    void BeginFrame() {
        // Each scene has a port of its own, and another scene may have been drawn last.
        port.MakeCurrent();
        camera.SetViewMode(kZViewShaded);
        options = camera.GetDisplaySettings();
        options->camera = &camera;
        camera.ApplyProjection(&port, true);
        // Afterwards the model-view matrix holds just the view, which both benchmarks combine with
        // the matrix of each shape.
        port.LoadIdentity();
        camera.ApplyViewRotation(&port);
        CZLightSourceInfo info;
        info.SetFromLight(&sun, &camera);
        CZPortLight light;
        info.GetRenderRecord(&light);
        port.SetLightCount(3);
        // One light record fills all three slots, so the shading has the cost of three lights.
        for (int i = 0; i < 3; i++) port.SetLight(i, light);
        port.EnableLights();
        port.Clear(kZOffscreenNone, true);
        port.SetLighting(true);
    }

    // Takes back the settings of BeginFrame in reverse order, so that each frame starts from the
    // same state.
    void EndFrame() {
        port.SetLighting(false);
        port.DisableLights();
        camera.RestoreProjection(&port);
        port.Finish();
    }

    CZGraphicsSettings settings;
    CZGraphPortWnded_OGL port;
    CZCamera camera;
    CZCameraOptions* options = nullptr;
    CZDirectionalLight sun;
    std::vector<CZShape*> shapes;
};

Scene& GetScene(bool programs, bool manyShapes) {
    // Static pointers start as null, which marks a scene that is not built yet. DrawBare shares
    // the scenes without programs with DrawShapes.
    static Scene* scenes[2][2];
    Scene*& scene = scenes[programs][manyShapes];
    if (!scene) scene = new Scene(programs, manyShapes);
    return *scene;
}

void DrawShapes(benchmark::State& state) {
    Scene& scene = GetScene(state.range(0), state.range(1));
    for (auto _ : state) {
        scene.BeginFrame();
        for (CZShape* shape : scene.shapes) {
            shape->GetKS()->PushTransform(&scene.port);
            shape->GetMaterial()->SetupGL(&scene.port, 0);
            shape->Draw(*scene.options, &scene.port);
            // Without this, the transforms would add up from one shape to the next.
            shape->GetKS()->PopTransform(&scene.port);
        }
        scene.EndFrame();
    }
}

// Draws with the fixed pipeline, in as few calls as possible.
void DrawBare(benchmark::State& state) {
    Scene& scene = GetScene(false, state.range(0));
    for (auto _ : state) {
        scene.BeginFrame();
        glEnableClientState(GL_VERTEX_ARRAY);
        glEnableClientState(GL_NORMAL_ARRAY);
        for (CZShape* shape : scene.shapes) {
            // The cast is valid because Scene creates nothing but cubes and spheres, both of them
            // mesh surfaces.
            auto& mesh = *static_cast<CZMeshSurface*>(shape->GetGeometry());
            // The access must stay open until after glDrawElements, which reads the arrays from
            // the memory of the mesh.
            CZGeometryAccess access(&mesh, kZGeomReadTopology | kZGeomReadRenderVertices);
            // Relies on the port returning its own view matrix here, not the matrix loaded by
            // glLoadMatrixf for the previous shape.
            CZMatrix4 place = scene.port.GetModelViewMatrix();
            place.Multiply(shape->GetKS()->GetMatrix());
            const CZColor& color = shape->GetMaterial()->GetActiveColor();
            glLoadMatrixf(place.e);
            glColor4fv(&color.r);
            glVertexPointer(3, GL_FLOAT, mesh.GetRenderStride(), mesh.GetRenderVertex(0));
            // Positions and normals are interleaved in one array, so both pointers use the same
            // stride and differ only by the offset of the normal.
            glNormalPointer(GL_FLOAT, mesh.GetRenderStride(), mesh.GetRenderVertex(0) + kZVertexNormalOffset);
            glDrawElements(GL_TRIANGLES, mesh.GetTriangleCount() * 3, GL_UNSIGNED_INT,
                           mesh.GetRenderIndices());
        }
        // DrawShapes may use the same context later and must not find these arrays enabled.
        glDisableClientState(GL_VERTEX_ARRAY);
        glDisableClientState(GL_NORMAL_ARRAY);
        scene.EndFrame();
    }
}

// Runs all four pairs. The order of the names matches the arguments: range(0) is programs,
// range(1) is many.
BENCHMARK(DrawShapes)
    ->ArgNames({"programs", "many"})
    ->ArgsProduct({{0, 1}, {0, 1}})
    ->Unit(benchmark::kMillisecond);
BENCHMARK(DrawBare)->ArgName("many")->Arg(0)->Arg(1)->Unit(benchmark::kMillisecond);

}  // namespace
