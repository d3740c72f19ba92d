// The look of materials on shapes that real graph ports draw.
#include <gtest/gtest.h>

#include "entity/camera_options.h"
#include "geometry/mesh_primitives.h"
#include "image/fallback_decoder.h"
#include "material/image.h"
#include "material/material.h"
#include "material/text_map.h"
#include "scene/camera.h"
#include "scene/full_ks.h"
#include "scene/shape.h"
#include "support/picture.h"
#include "support/picture_files.h"
#include "support/records.h"
#include "support/test_port.h"

namespace {

const CZPixel kRed{255, 0, 0}, kGreen{0, 255, 0}, kBlue{0, 0, 255}, kWhite{255, 255, 255};
constexpr int kSize = 64;

// The picture shows red and green above blue and white.
std::string MakeFourColors() {
    return MakePng(2, 2, 8, PNG_COLOR_TYPE_RGB, {255, 0, 0, 0, 255, 0, 0, 0, 255, 255, 255, 255});
}

// Draws one sheet with a given material and reads the pixels back. Each test runs once for the
// fixed pipeline and once for shader programs, so an expectation holds for both unless the test
// looks at GetParam().
class TexturedShape : public testing::TestWithParam<EZTestPipeline> {
protected:
    TexturedShape() {
        // The tests name their pictures without a path, so the framework has to know the folder
        // they are written to.
        framework.folder = folder.GetPath();
        framework.renderingCamera = camera;
        options.camera = camera;
        options.defaultMaterial = defaultMaterial;
        // The view and the sheet in it are both 10 units wide and high.
        cameraKS->SetPosition({0, 0, 20});
        camera->SetKS(cameraKS);
        camera->SetViewMode(kZViewShaded);
        shape->SetKS(framework.Make<CZFullKS>());
        auto* grid = framework.Make<CZMeshGrid>();
        grid->SetUVMode(kZUVPerVertex);
        grid->SetAutoUVProjection(kZUVDominantAxis, 0);
        shape->SetGeometry(grid);
    }
    // This body runs before the members are destroyed, so the port still exists while the shape
    // gives up its shader.
    ~TexturedShape() override { shape->ReleaseShader(); }

    CZMaterial* MakeMaterial(CZImageMap* picture, int mode, bool tiled) {
        auto* material = framework.Make<CZMaterial>();
        // Magenta shows how picture and surface colour are combined. A replacing picture hides it.
        // A multiplying one keeps red and blue, turns green into black and white into magenta.
        material->SetActiveColor({1, 0, 1, 1});
        if (picture) material->SetImageMap(picture);
        material->GetPlacement().SetTextureMode(mode);
        material->GetPlacement().SetTileHorizontally(tiled);
        material->GetPlacement().SetTileVertically(tiled);
        // The tests compare single pixels with pure colours, so neighbouring pixels of the picture
        // must not be mixed.
        material->GetPlacement().SetSmooth(false);
        return material;
    }

    // Draws one frame and returns its pixels. The port is a parameter because a test may draw the
    // same material on a second one. The transform and the projection are taken back before
    // returning, so that the next frame starts from the same state.
    CZPicture Draw(CZTestPort& on, CZMaterial* material) {
        shape->SetMaterial(material);
        // OpenGL calls go to the current context, so this must come before everything else that
        // touches the port.
        on->MakeCurrent();
        camera->ApplyProjection(on.Get(), true);
        on->LoadIdentity();
        camera->ApplyViewRotation(on.Get());
        on->SetClearColor(0, 0, 0);
        on->Clear(kZOffscreenNone, true);
        shape->GetKS()->PushTransform(on.Get());
        material->SetupGL(on.Get(), 0);
        shape->Draw(options, on.Get());
        shape->GetKS()->PopTransform(on.Get());
        camera->RestoreProjection(on.Get());
        return CZPicture::FromPort(on.Get());
    }

    TestFolder folder;
    CZFrameworkStub framework;
    CZCameraOptions options;
    CZCamera* camera = framework.Make<CZCamera>();
    CZFullKS* cameraKS = framework.Make<CZFullKS>();
    CZShape* shape = framework.Make<CZShape>();
    CZMaterial* defaultMaterial = framework.Make<CZMaterial>();
    // The port is the last member, so it is destroyed first, while the folder and the framework
    // still exist.
    CZTestPort port{GetParam(), kSize, kSize};
};

INSTANTIATE_TEST_SUITE_P(Pipelines, TexturedShape, testing::Values(kFixedPipeline, kGlslPipeline),
                         GetPipelineName);

TEST_P(TexturedShape, ShowsThePictureOfAStreamUpright) {
    folder.Write("a.png", MakeFourColors());
    auto* sent = framework.Make<CZImage>();
    sent->SetImageFile("a.png");
    FileOStream written;
    ASSERT_EQ(sent->WriteChunk(written), kZDone);
    // The sender lets go of its picture before the copy is read.
    sent->Unload();
    int status = 0;
    auto* received = ReadCopy<CZImage>(&framework, written, &status);
    ASSERT_EQ(status, kZDone);
    const CZPicture picture = Draw(port, MakeMaterial(received, kZPictureReplaces, true));
    // Each colour covers 32 by 32 pixels, and rows count from the top. The samples lie 5 pixels
    // from the edges, as 63 - 5 = 58, well inside one colour each.
    EXPECT_TRUE(IsNear(picture.At(5, 5), kRed));
    EXPECT_TRUE(IsNear(picture.At(58, 5), kGreen));
    EXPECT_TRUE(IsNear(picture.At(5, 58), kBlue));
    EXPECT_TRUE(IsNear(picture.At(58, 58), kWhite));
}

// Two materials share a picture and its texture, but use them differently.
TEST_P(TexturedShape, MaterialsKeepTheirLooks) {
    folder.Write("a.png", MakeFourColors());
    CZImage* images[2];
    for (CZImage*& image : images) {
        image = framework.Make<CZImage>();
        image->SetImageFile("a.png");
    }
    CZMaterial* tiled = MakeMaterial(images[0], kZPictureReplaces, true);
    CZMaterial* clamped = MakeMaterial(images[1], kZPictureMultiplies, false);
    // At half scale the picture repeats after 32 pixels, so the red seen at x = 5 comes again at x
    // = 37.
    for (CZMaterial* material : {tiled, clamped}) material->GetPlacement().SetScale({0.5f, 0.5f});

    CZTestPort second(GetParam(), kSize, kSize, port.Get());
    const auto expectLooks = [&](CZTestPort& on) {
        // The two materials take turns for several frames, so a wrap or colour setting that one
        // leaves behind on the shared texture would show in the other.
        for (int frame = 0; frame < 3; ++frame) {
            // The first material repeats the picture. The second one shows it once, continues its last
            // pixels, and multiplies it by magenta.
            const CZPicture repeated = Draw(on, tiled);
            EXPECT_TRUE(IsNear(repeated.At(5, 5), kRed));
            EXPECT_TRUE(IsNear(repeated.At(37, 5), kRed));
            EXPECT_TRUE(IsNear(repeated.At(5, 58), kBlue));
            const CZPicture once = Draw(on, clamped);
            EXPECT_TRUE(IsNear(once.At(5, 58), kBlue));
            EXPECT_TRUE(IsNear(once.At(5, 5), kRed));
            // White times magenta is magenta, and below green times magenta is black.
            EXPECT_TRUE(IsNear(once.At(58, 58), {255, 0, 255}));
            EXPECT_TRUE(IsNear(once.At(58, 5), {0, 0, 0}));
        }
    };
    expectLooks(port);
    // Naming the file again after the pictures have been drawn must not mix up the looks either.
    images[0]->SetImageFile("a.png");
    images[1]->SetImageFile("a.png");
    expectLooks(port);
    expectLooks(second);
}

// The six faces of the environment have different colours. The fixed pipeline shows the face in the direction
// of the reflected view, in the world's coordinates. Shader programs show the face in the opposite direction,
// in the coordinates of the camera, so a turn of the camera changes nothing.
TEST_P(TexturedShape, ReflectsTheSurroundingsInTheirPlaces) {
    // The order is that of the faces in the picture from top to bottom, and it also indexes the
    // colours below.
    enum Face { kRight, kLeft, kTop, kBottom, kFront, kBack };
    const CZPixel colors[] = {{255, 0, 0},   {0, 255, 0},   {0, 0, 255},
                              {255, 255, 0}, {0, 255, 255}, {255, 0, 255}};
    std::vector<uint8_t> pixels;
    // Each face is a block of 4 by 4 pixels. Six of them, one below the other, make the 4 by 24
    // picture.
    for (const CZPixel& color : colors)
        for (int i = 0; i < 4 * 4; ++i)
            pixels.insert(pixels.end(), {uint8_t(color.r), uint8_t(color.g), uint8_t(color.b)});
    folder.Write("sky.png", MakePng(4, 24, 8, PNG_COLOR_TYPE_RGB, pixels));
    auto* sky = framework.Make<CZImage>();
    sky->SetImageFile("sky.png");
    // The environment belongs to the default material, which Draw passes on in the options. The
    // mirror has no picture of its own.
    defaultMaterial->SetEnvironmentImage(sky);
    defaultMaterial->SetEnvironmentMapOn(true);
    CZMaterial* mirror = MakeMaterial(nullptr, kZPictureMultiplies, true);
    mirror->SetRoughness(0);
    mirror->SetReflectionLevel(1);

    // Angles are in radians. Turning the sheet turns the reflected view twice as far: an eighth of
    // a turn sends it a quarter of a turn aside, to the right face, and 1.4 sends it 2.8, about
    // 160 degrees, nearly straight to the back.
    constexpr float kEighth = 0.78539816f, kHalf = 4 * kEighth, kNearlyEdgeOn = 1.4f;
    struct Case {
        CZVector3 shapeAngles;
        bool fromBehind;
        Face fixed, programs;
    };
    // In the sixth case sheet and camera are both turned by half. In the world the view is now
    // reflected to the back. For the camera nothing has changed, so the programs show the same
    // face as in the fifth case.
    const Case cases[] = {{{0, kEighth, 0}, false, kRight, kLeft},
                          {{0, -kEighth, 0}, false, kLeft, kRight},
                          {{-kEighth, 0, 0}, false, kTop, kBottom},
                          {{kEighth, 0, 0}, false, kBottom, kTop},
                          {{0, 0, 0}, false, kFront, kBack},
                          {{0, kHalf, 0}, true, kBack, kBack},
                          {{0, kNearlyEdgeOn, 0}, false, kBack, kFront}};
    for (const Case& c : cases) {
        SCOPED_TRACE(&c - cases);
        shape->GetKS()->SetOrientation(CZOrientation::FromAngles(c.shapeAngles));
        cameraKS->SetOrientation(CZOrientation::FromAngles({0, c.fromBehind ? kHalf : 0, 0}));
        cameraKS->SetPosition({0, 0, c.fromBehind ? -20.0f : 20.0f});
        const CZPixel& expected = colors[GetParam() == kGlslPipeline ? c.programs : c.fixed];
        // The middle of the picture stays on the sheet in every case. Even nearly edge-on, 10 *
        // cos(1.4) leaves about 1.7 of its 10 units visible.
        EXPECT_TRUE(IsNear(Draw(port, mirror).At(kSize / 2, kSize / 2), expected, 4));
    }
}

// The surface stays half transparent, unless the picture replaces its alpha.
TEST_P(TexturedShape, TransparentSurfacesKeepTheirAlphaUnderAPicture) {
    folder.Write("red.png", MakePng(1, 1, 8, PNG_COLOR_TYPE_RGB, {255, 0, 0}));
    folder.Write("faint.png", MakePng(1, 1, 8, PNG_COLOR_TYPE_RGB_ALPHA, {255, 0, 0, 51}));
    // The red values follow from blending over black. Half transmission gives 255 * 0.5, about
    // 128. The faint picture brings its own alpha of 51 / 255 = 0.2, which gives 255 * 0.2 = 51.
    const struct {
        const char* file;
        int mode, red;
    } cases[] = {{"red.png", kZPictureReplaces, 128},
                 {"red.png", kZPictureBlends, 128},
                 {"faint.png", kZPictureReplaces, 51}};
    port->SetTransparency(true);
    for (const auto& c : cases) {
        SCOPED_TRACE(&c - cases);
        auto* picture = framework.Make<CZImage>();
        picture->SetImageFile(c.file);
        CZMaterial* material = MakeMaterial(picture, c.mode, true);
        material->SetTransmission(0.5f);
        EXPECT_TRUE(IsNear(Draw(port, material).At(32, 32), {c.red, 0, 0}));
    }
    port->SetTransparency(false);
}

// A ball reflects the middle of the map towards the viewer, and the outer parts near its rim. The texture is
// created in the first frame, which must look like the next one.
TEST_P(TexturedShape, WearsSphereMaps) {
    std::vector<uint8_t> pixels;
    for (int i = 0; i < 64 * 64; ++i) {
        // The middle of 64 pixels lies between the pixels 31 and 32, hence 31.5. The disc around
        // it is red, the rest is green.
        const bool isMiddle = std::hypot(i % 64 - 31.5, i / 64 - 31.5) < 16;
        pixels.insert(pixels.end(), {uint8_t(isMiddle ? 255 : 0), uint8_t(isMiddle ? 0 : 255), 0});
    }
    folder.Write("ball.png", MakePng(64, 64, 8, PNG_COLOR_TYPE_RGB, pixels));
    auto* map = framework.Make<CZImage>();
    map->SetImageFile("ball.png");
    CZMaterial* material = MakeMaterial(map, kZPictureMultiplies, true);
    // White leaves the picture's colours alone. The magenta from MakeMaterial would turn the green
    // part black.
    material->SetActiveColor({1, 1, 1, 1});
    material->GetPlacement().SetUVProjection(kZUVSphereMapping);
    shape->SetGeometry(framework.Make<CZMeshSphere>());
    shape->GetKS()->SetScale({8, 8, 8});
    for (int frame = 0; frame < 2; ++frame) {
        const CZPicture picture = Draw(port, material);
        EXPECT_GT(picture.At(32, 32).r, 200) << frame;
        EXPECT_EQ(picture.At(32, 32).g, 0);
        EXPECT_EQ(picture.At(10, 32).r, 0);
        EXPECT_GT(picture.At(10, 32).g, 200);
    }
}

TEST_P(TexturedShape, WritesLabelsUpright) {
    const uintptr_t token = ZGdiplusStartup();
    auto* label = framework.Make<CZ2DText>();
    // The escape ends before the L, which is no hexadecimal digit, so this is the byte 0xC9
    // followed by an L.
    label->SetParamString(kZParamTextMapText, 0, "\xC9L");
    label->SetParamLong(kZParamTextMapSize, 0, 20);
    label->SetParamColor(kZParamTextMapColor, 0, {1, 0, 0, 1});
    label->EnsureLoaded();
    port->SetClearColor(0, 0, 0);
    port->Clear(kZOffscreenNone, true);
    port->SetTransparency(true);
    label->ApplyColor(port.Get());
    // This test sets no projection, so -1, -1 is the lower left corner of the port.
    label->DrawPixels(options, port.Get(), {-1, -1, 0});
    const CZPicture picture = CZPicture::FromPort(port.Get());
    if (const char* path = getenv("LABEL_PICTURE")) picture.SavePng(path);
    // The pixels have been read back by now, so GDI+ is no longer needed for them.
    ZGdiplusShutdown(token);

    // The foot of the L is the lowest ink, and runs to the right.
    const int baseline = kSize - 1 - label->GetOriginY();
    int rightmost = 0;
    for (int x = 0; x < kSize; ++x)
        if (picture.At(x, baseline - 2).r > 128) rightmost = x;
    EXPECT_GT(rightmost, label->GetWidth() * 3 / 4);
    // Above the end of the foot there is no ink. In an upside-down L the bar would be at the top
    // instead.
    EXPECT_EQ(picture.At(rightmost, baseline - 10).r, 0);
    EXPECT_EQ(picture.Count({0, 255, 0}, 100), 0);
}

}  // namespace
