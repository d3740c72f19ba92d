// Drawing of meshes by the two pipelines.
#include <filesystem>
#include <gtest/gtest.h>
#include <memory>
#include <string>
#include <unistd.h>

#include "core/scalar.h"
#include "geometry/mesh_fixture.h"
#include "geometry/mesh_primitives.h"
#include "material/image.h"
#include "material/material.h"
#include "scene/camera.h"
#include "scene/full_ks.h"
#include "scene/lights.h"
#include "scene/shape.h"
#include "scene/shape_drawing.h"
#include "scene/toon_outline.h"
#include "support/recording_port.h"
#include "support/test_scene.h"

namespace {

constexpr int kWidth = 160, kHeight = 120;
const CZPixel kBlack{0, 0, 0}, kWhite{255, 255, 255};

CZMeshSphere* MakeSphere(CZTestScene& scene) {
    // The mesh is so fine that lighting per vertex looks like lighting per pixel.
    CZMeshSphere* sphere = scene.framework.Make<CZMeshSphere>();
    sphere->SetParamLong(kZParamSphereSegments, 0, 120);
    sphere->SetParamLong(kZParamSphereBands, 0, 80);
    return sphere;
}

CZMeshCube* MakeCube(CZTestScene& scene) {
    CZMeshCube* cube = scene.framework.Make<CZMeshCube>();
    cube->SetNormalMode(kZNormalsFaceted);
    return cube;
}

// A square with sides of length 1, facing the positive z axis.
CZMeshSurface* MakeSquare(CZTestScene& scene) {
    CZMeshSurface* square = scene.framework.Make<CZMeshSurface>();
    BuildMesh(square, {{-0.5f, -0.5f, 0}, {0.5f, -0.5f, 0}, {0.5f, 0.5f, 0}, {-0.5f, 0.5f, 0}},
              {{{0, 1, 2, 3}}});
    square->SetNormalMode(kZNormalsFaceted);
    return square;
}

// Gives each vertex a blue colour.
void PaintBlue(CZMeshSurface* mesh) {
    mesh->SetColorMode(kZColorPerVertex);
    CZGeometryAccess access(mesh, kZGeomWriteVertexColors);
    for (int i = 0; i < mesh->GetVertexCount(); i++) mesh->SetVertexColor(i, {0, 0, 1});
}

// A dark ball with a white highlight.
CZShape* AddBall(CZTestScene& scene) {
    CZShape* ball = scene.AddShape(MakeSphere(scene));
    ball->GetKS()->SetScale({2, 2, 2});
    CZMaterial& material = *ball->GetMaterial();
    material.SetExplicitColors(true);
    material.SetActiveColor({0.4f, 0.2f, 0.1f});
    material.SetExplicitSpecular({0.9f, 0.9f, 0.9f});
    material.SetShininess(0.3f);
    return ball;
}

// Returns the centre of the brightest pixels.
CZVector2 FindHighlight(const CZPicture& picture) {
    int brightest = 0, count = 0;
    CZVector2 sum;
    for (int y = 0; y < picture.GetHeight(); y++) {
        for (int x = 0; x < picture.GetWidth(); x++) {
            CZPixel p = picture.At(x, y);
            int brightness = p.r + p.g + p.b;
            if (brightness < brightest) continue;
            if (brightness > brightest) {
                brightest = brightness;
                sum = {};
                count = 0;
            }
            sum = sum + CZVector2(float(x), float(y));
            count++;
        }
    }
    return sum * (1.0f / float(count));
}

// Has one port for each pipeline. They share textures, like the ports of a viewer.
class ShapeShader : public testing::Test {
protected:
    ~ShapeShader() override { scene.ReleaseShaders(); }

    CZPicture Draw(EZTestPipeline pipeline, int viewMode) {
        scene.ReleaseShaders();
        return scene.Draw(pipeline == kGlslPipeline ? programs : fixed, viewMode);
    }

    CZTestPort fixed{kFixedPipeline, kWidth, kHeight};
    CZTestPort programs{kGlslPipeline, kWidth, kHeight, fixed.Get()};
    CZTestScene scene;
};

TEST_F(ShapeShader, PipelinesAgreeAboutLight) {
    AddBall(scene);
    auto* sun = scene.framework.Make<CZDirectionalLight>();
    auto* lamp = scene.framework.Make<CZPointLight>();
    auto* spot = scene.framework.Make<CZSpotLight>();
    lamp->SetAttenuationMode(kZAttenuationLinear);
    lamp->SetRadius(6);
    spot->SetConeAngle(0.4f);
    scene.AddLight(sun, {2, 2, 6}, {0, 0, 0});
    scene.AddLight(lamp, {-4, 2, 6}, {0, 0, 0});
    scene.AddLight(spot, {1, -4, 7}, {0, -1, 1});
    for (CZLight* light :
         {static_cast<CZLight*>(sun), static_cast<CZLight*>(lamp), static_cast<CZLight*>(spot)}) {
        SCOPED_TRACE(light->GetTypeId());
        scene.onlyLight = light;
        CZPicture a = Draw(kFixedPipeline, kZViewShaded), b = Draw(kGlslPipeline, kZViewShaded);
        EXPECT_LT(a.Difference(b, 12), 0.05);
        CZVector2 from = FindHighlight(a), to = FindHighlight(b);
        EXPECT_LT((from - to).Length(), 8) << from.x << " " << from.y << " and " << to.x << " " << to.y;
    }
}

TEST_F(ShapeShader, LampsThatShineToOneSideAreWhole) {
    // Rounding puts some points of a flat lamp before it, and others behind it.
    CZShape* panel = scene.AddShape(MakeSquare(scene));
    panel->GetMaterial()->SetActiveColor({1, 1, 1});
    panel->GetMaterial()->SetLuminosity(1);
    auto* light = scene.framework.Make<CZSpotLight>();
    light->SetConeAngle(kZPi);
    scene.AddLight(light, {0, 0, 0}, {0, 0, 1});
    scene.LookFrom({0.5f, 1, 1.5f});
    scene.background = {0, 0, 1};
    const CZPicture picture = Draw(kGlslPipeline, kZViewShaded);
    EXPECT_GT(picture.Count(kWhite), 1000);
    EXPECT_EQ(picture.Count(kBlack), 0);
}

TEST_F(ShapeShader, HighlightsFollowTheCameraInEveryFrame) {
    // With a single shape, light and program, only the moved camera can cause an update of the program's
    // lights.
    AddBall(scene);
    scene.AddLight(scene.framework.Make<CZDirectionalLight>(), {0, 0, 6}, {0, 0, 0});
    for (CZTestPort* port : {&fixed, &programs}) {
        scene.ReleaseShaders();
        float last = -1;
        for (float x : {4.0f, 2.0f, 0.0f, -2.0f, -4.0f}) {
            scene.LookFrom({x, 0, 10});
            float highlight = FindHighlight(scene.Draw(*port, kZViewShaded)).x;
            EXPECT_GT(highlight, last + 2);
            last = highlight;
        }
    }
}

TEST_F(ShapeShader, EveryViewModeShowsItsLines) {
    // A cube seen from a corner has six silhouette edges, and three creases that meet in the middle.
    scene.LookFrom({5, 5, 5});
    scene.background = {0.8f, 0.8f, 0.8f};
    CZShape* box = scene.AddShape(MakeCube(scene));
    box->GetMaterial()->SetActiveColor({1, 1, 0});
    scene.AddLight(scene.framework.Make<CZDirectionalLight>(), {5, 5, 5}, {0, 0, 0});
    const CZPixel yellow{255, 255, 0};
    struct Case {
        int mode;
        CZPixel face;
        bool hasLines;
    };
    for (const Case& c : {Case{kZViewWireframe, {204, 204, 204}, false}, Case{kZViewShaded, yellow, false},
                          Case{kZViewToon, yellow, true}, Case{kZViewFlat, yellow, true},
                          Case{kZViewHiddenLine, kWhite, true}}) {
        SCOPED_TRACE(c.mode);
        CZPicture pictures[2] = {Draw(kFixedPipeline, c.mode), Draw(kGlslPipeline, c.mode)};
        EXPECT_LT(pictures[0].Difference(pictures[1], 40), 0.01);
        for (const CZPicture& picture : pictures) {
            EXPECT_TRUE(IsNear(picture.At(kWidth / 2 + 8, kHeight / 2 - 6), c.face, 60));
            // The crease that runs down from the middle is one pixel wide, or spread over two.
            int darkest = 255;
            for (int x = -2; x <= 2; x++) {
                darkest = std::min(darkest, picture.At(kWidth / 2 + x, kHeight / 2 + 8).r);
            }
            EXPECT_EQ(darkest < 140, c.hasLines) << darkest;
        }
    }
}

TEST_F(ShapeShader, OpenEdgesAreOutlined) {
    scene.background = {0.5f, 0.5f, 0.5f};
    CZShape* square = scene.AddShape(MakeSquare(scene));
    square->GetKS()->SetScale({4, 4, 4});
    for (EZTestPipeline pipeline : {kFixedPipeline, kGlslPipeline}) {
        for (int mode : {kZViewFlat, kZViewHiddenLine}) {
            // Only the border is drawn. Its sides of 4 units are 78 pixels long here.
            CZPicture picture = Draw(pipeline, mode);
            int dark = 0;
            for (int y = 0; y < kHeight; y++) {
                for (int x = 0; x < kWidth; x++) dark += picture.At(x, y).r < 100;
            }
            EXPECT_GT(dark, 4 * 70) << mode;
            EXPECT_LT(dark, 4 * 170) << mode;
            EXPECT_GT(picture.At(kWidth / 2, kHeight / 2).r, 200);
        }
    }

    // The black lines stay opaque when the shape becomes transparent.
    square->GetMaterial()->SetTransmission(0.9f);
    for (EZTestPipeline pipeline : {kFixedPipeline, kGlslPipeline}) {
        CZTestPort& port = pipeline == kGlslPipeline ? programs : fixed;
        port->MakeCurrent();
        port->SetTransparency(true);
        const CZPicture picture = Draw(pipeline, kZViewHiddenLine);
        int darkest = 255;
        for (int x = 0; x < kWidth / 2; x++) darkest = std::min(darkest, picture.At(x, kHeight / 2).r);
        EXPECT_LT(darkest, 60) << pipeline;
    }
}

TEST_F(ShapeShader, BentQuadsAreOutlinedAlongTheirDiagonal) {
    // The diagonal runs down through the middle of the view. The half to its right faces the camera and hides
    // the other one.
    CZMeshSurface* quad = scene.framework.Make<CZMeshSurface>();
    BuildMesh(quad, {{0, -2, 0}, {1.5f, 0, 1.5f}, {0, 2, 0}, {0.3f, 0, -2}}, {{{0, 1, 2, 3}}});
    scene.AddShape(quad);
    scene.background = {0.8f, 0.8f, 0.8f};
    for (int mode : {kZViewToon, kZViewFlat, kZViewHiddenLine}) {
        for (EZTestPipeline pipeline : {kFixedPipeline, kGlslPipeline}) {
            CZPicture picture = Draw(pipeline, mode);
            int darkest = 255;
            for (int x = -1; x <= 1; x++)
                darkest = std::min(darkest, picture.At(kWidth / 2 + x, kHeight / 2).r);
            EXPECT_LT(darkest, 140) << "mode " << mode << ", pipeline " << pipeline;
        }
    }
}

TEST_F(ShapeShader, OutlinesLieOnTheGround) {
    scene.LookFrom({2, -6, 5});
    CZShape* box = scene.AddShape(MakeCube(scene));
    box->GetMaterial()->SetOutlineWidth(2);
    CZShape* ground = scene.AddShape(MakeSquare(scene), {0, 0, -0.5f});
    ground->GetKS()->SetScale({40, 40, 1});
    for (int mode : {kZViewToon, kZViewFlat, kZViewHiddenLine}) {
        for (EZTestPipeline pipeline : {kFixedPipeline, kGlslPipeline}) {
            // Where the box meets the ground, the outer half of the line must not sink into it.
            CZPicture picture = Draw(pipeline, mode);
            int dark = 0;
            for (int y = kHeight / 2 + 8; y < kHeight; y++) dark += picture.At(kWidth / 2, y).r < 100;
            EXPECT_EQ(dark, 2) << "mode " << mode << ", pipeline " << pipeline;
        }
    }
}

TEST_F(ShapeShader, ShapesOfAllKindsStandSideBySide) {
    scene.LookFrom({0, 0, 16});
    scene.AddLight(scene.framework.Make<CZDirectionalLight>(), {0, 0, 5}, {0, 0, 0});

    // Add a mirrored square, and one with vertex colours.
    CZShape* mirrored = scene.AddShape(MakeSquare(scene), {-4.5f, 0, 0});
    mirrored->GetKS()->SetScale({-2, 2, 2});
    mirrored->GetMaterial()->SetActiveColor({0, 1, 0});
    CZMeshSurface* coloredMesh = MakeSquare(scene);
    PaintBlue(coloredMesh);
    CZShape* colored = scene.AddShape(coloredMesh, {-1.5f, 0, 0});
    colored->GetKS()->SetScale({2, 2, 2});
    colored->GetMaterial()->SetActiveColor({1, 1, 1});

    // Add a half transparent square in front of a white one.
    CZShape* white = scene.AddShape(MakeSquare(scene), {1.5f, 0, -1});
    white->GetKS()->SetScale({2, 2, 2});
    white->GetMaterial()->SetActiveColor({1, 1, 1});
    CZShape* glass = scene.AddShape(MakeSquare(scene), {1.5f, 0, 0});
    glass->GetMaterial()->SetActiveColor({1, 0, 0});
    glass->GetMaterial()->SetTransmission(0.5f);

    // Add a square that reflects an environment which is red in all directions.
    CZPicture sky(8, 48);
    for (int i = 0; i < 8 * 48; i++) sky.Set(i % 8, i / 8, {255, 0, 0});
    std::string path = std::filesystem::temp_directory_path() / ("sky" + std::to_string(getpid()) + ".png");
    ASSERT_TRUE(sky.SavePng(path));
    CZImage* image = scene.framework.Make<CZImage>();
    image->SetFileName(path.c_str());
    scene.defaultMaterial->SetEnvironmentImage(image);
    scene.defaultMaterial->SetEnvironmentMapOn(true);
    CZShape* mirror = scene.AddShape(MakeSquare(scene), {4.5f, 0, 0});
    mirror->GetKS()->SetScale({2, 2, 2});
    mirror->GetMaterial()->SetActiveColor({0, 0, 0});
    mirror->GetMaterial()->SetReflectionLevel(1);
    mirror->GetMaterial()->SetRoughness(0.1f);

    CZPicture pictures[2];
    for (EZTestPipeline pipeline : {kFixedPipeline, kGlslPipeline}) {
        SCOPED_TRACE(pipeline);
        // Draw twice: the states that the last shapes leave must not affect the first ones.
        Draw(pipeline, kZViewShaded);
        CZPicture& picture = pictures[pipeline] = Draw(pipeline, kZViewShaded);
        auto at = [&](float x) { return picture.At(int(float(kWidth) / 2 + x * 12), kHeight / 2 + 2); };
        EXPECT_GT(at(-4.5f).g, at(-4.5f).r + 100);
        EXPECT_GT(at(-1.5f).b, at(-1.5f).r + 100);
        EXPECT_GT(at(1.5f).r, at(1.5f).g + 60);
        EXPECT_GT(at(1.5f).g, 60) << "the white one shines through";
        EXPECT_GT(at(4.5f).r, at(4.5f).g + 100);
    }
    EXPECT_LT(pictures[0].Difference(pictures[1], 30), 0.02);
    std::filesystem::remove(path);
}

// Vertex colours get the transparency of the shape.
TEST_F(ShapeShader, ColouredVerticesLetTheBackgroundThrough) {
    scene.background = {0, 1, 0};
    scene.AddLight(scene.framework.Make<CZDirectionalLight>(), {0, 0, 5}, {0, 0, 0});
    CZMeshSurface* mesh = MakeSquare(scene);
    PaintBlue(mesh);
    CZShape* shape = scene.AddShape(mesh);
    shape->GetKS()->SetScale({4, 4, 4});
    shape->GetMaterial()->SetTransmission(0.5f);
    for (EZTestPipeline pipeline : {kFixedPipeline, kGlslPipeline}) {
        CZPixel middle = Draw(pipeline, kZViewShaded).At(kWidth / 2, kHeight / 2);
        // Transparent shapes are drawn in both passes here.
        EXPECT_TRUE(IsNear(middle, {0, 64, 191}, 15)) << pipeline;
    }
}

TEST_F(ShapeShader, BuffersStayUntilTheMeshChanges) {
    CZMeshCube* mesh = MakeCube(scene);
    CZShape* box = scene.AddShape(mesh);
    CZRecordingPort port;
    port.usesShaders = true;
    CZCameraOptions& options = *scene.camera->GetDisplaySettings();
    options.camera = scene.camera;
    auto count = [&] {
        port.Forget();
        box->Draw(options, &port);
        return port.CountCalls("CreateVertexBuffer") + port.CountCalls("CreateIndexBuffer");
    };
    for (int mode : {kZViewShaded, kZViewHiddenLine}) {
        scene.camera->SetViewMode(mode);
        EXPECT_GT(count(), 0);
        EXPECT_EQ(count(), 0);
        scene.LookFrom({1, 2, 3});
        EXPECT_EQ(count(), 0) << "the graphics card finds the silhouettes";
    }

    // A new mesh with the address and the change counts of the old one still gets new buffers.
    box->ClearGeometry();
    std::destroy_at(mesh);
    std::construct_at(mesh)->SetNormalMode(kZNormalsFaceted);
    mesh->SetFramework(&scene.framework);
    box->SetGeometry(mesh);
    EXPECT_GT(count(), 0);
    mesh->SetParamFloat(kZParamCubeSizeZ, 0, 3);
    EXPECT_GT(count(), 0);
    EXPECT_EQ(count(), 0);

    // An almost invisible shape can't be picked.
    options.passIndex = 1;
    count();
    EXPECT_EQ(port.CountCalls("DrawElements"), 1);
    box->GetMaterial()->SetTransmission(1);
    count();
    EXPECT_EQ(port.CountCalls("DrawElements"), 0);

    // At the end, all buffers are passed to the framework for deletion.
    scene.framework.calls.clear();
    box->ReleaseShader();
    EXPECT_EQ(scene.framework.CountCalls("ReleaseVertexBufferLater"), 2);
    EXPECT_EQ(scene.framework.CountCalls("ReleaseIndexBufferLater"), 2);
}

TEST_F(ShapeShader, ToonDrawingsFindTheirEdges) {
    CZRecordingPort port;
    CZCameraOptions& options = *scene.camera->GetDisplaySettings();
    options.camera = scene.camera;
    struct Case {
        const char* name;
        CZMeshSurface* mesh;
        int triangles, silhouettes, creases;
    };
    CZMeshSurface* huge = scene.framework.Make<CZMeshSurface>();
    std::vector<CZVector3> points;
    std::vector<TestFace> faces;
    for (int i = 0; i < 22000; i++) {
        float x = float(i) * 1e-4f;
        points.insert(points.end(), {{x, 0, 0}, {x, 1, 0}, {x, 0, 1}});
        faces.push_back({{3 * i, 3 * i + 1, 3 * i + 2}});
    }
    BuildMesh(huge, points, faces);
    scene.LookFrom({5, 5, 5});
    scene.camera->ApplyProjection(&port, true);
    for (const Case& c : {Case{"a cube at its corner", MakeCube(scene), 6, 6, 3},
                          Case{"a square", MakeSquare(scene), 2, 4, 0},
                          Case{"more vertices than can be counted", huge, 0, 0, 0}}) {
        SCOPED_TRACE(c.name);
        CZShape* shape = scene.AddShape(c.mesh);
        CZToonShader toon;
        toon.Update(CZShapeDrawing(shape, options, &port));
        EXPECT_EQ(toon.GetTriangleCount(), c.triangles);
        EXPECT_EQ(toon.GetSilhouetteCount(), c.silhouettes);
        EXPECT_EQ(toon.GetCreaseCount(), c.creases);

        // A camera can also show the backs of surfaces.
        if (c.triangles == 6) {
            scene.camera->SetParamBool(kZParamCameraDoubleSided, true);
            toon.Update(CZShapeDrawing(shape, options, &port));
            EXPECT_EQ(toon.GetTriangleCount(), 12);
            EXPECT_EQ(toon.GetCreaseCount(), 6);
            scene.camera->SetParamBool(kZParamCameraDoubleSided, false);
        }
    }
}

}  // namespace
