// The lights, pictures, selection and tooltips of a stored scene, as shown on a page.
#include <filesystem>
#include <fstream>
#include <gtest/gtest.h>

#include "framework/framework.h"
#include "framework/framework_mgr.h"
#include "host/page.h"
#include "material/image.h"
#include "material/material.h"
#include "scene/camera.h"
#include "scene/image_object.h"
#include "scene/lights.h"
#include "scene/macro_object_info.h"
#include "scene/selection_info.h"
#include "scene/shape.h"
#include "scene/world.h"
#include "support/picture.h"
#include "support/stream_builder.h"
#include "support/viewer_scene.h"
#include "webhost/com/web_browser_ax.h"

namespace {

constexpr int kWidth = 200, kHeight = 150;
constexpr double kLongestWait = 20;

// Adds a coloured lamp, which only lights up nearby objects.
void AddLamp(ViewerScene* scene, const CZVector3& position, const CZColor& color) {
    auto* lamp = static_cast<CZPointLight*>(scene->framework->CreateObject(kZClassPointLight));
    lamp->SetKS(scene->MakeState(position));
    lamp->SetAttenuationMode(kZAttenuationQuadratic);
    // The radius equals the lamp's height of 25, while the other plate is 120 units away. With no
    // ambient or specular light, the diffuse colour alone tints the plate.
    lamp->SetRadius(position.z);
    lamp->SetIntensity(2);
    lamp->SetAmbientFactor(0);
    lamp->SetParamColor(kZParamLightDiffuse, 0, color);
    lamp->SetParamColor(kZParamLightSpecular, 0, {0, 0, 0, 1});
    scene->framework->AddObjectToCurrentWorld(lamp);
    scene->world->AddChild(lamp);
}

// A white plate in red light on the left, another in blue light on the right, and a yellow picture in the
// lower left corner. One unit is one pixel; the middle of the view is (0, 0).
std::string MakeScene(const std::string& folder) {
    ViewerScene scene(kHeight);
    scene.camera->SetBackgroundColor({0.25f, 0.25f, 0.25f, 1});
    for (float x : {-60.0f, 60.0f}) {
        CZShape* plate = scene.AddQuad({x, 20, 0}, 50, 50, {1, 1, 1, 1});
        plate->SetName(x < 0 ? "left" : "right");
        plate->SetMacroObject(true);
        AddLamp(&scene, {x, 20, 25}, x < 0 ? CZColor(1, 0, 0, 1) : CZColor(0, 0, 1, 1));
    }

    CZPicture yellow(20, 10);
    // Column i % 20 and row i / 20 fill all 20 * 10 pixels.
    for (int i = 0; i < 200; i++) yellow.Set(i % 20, i / 20, {255, 255, 0});
    const std::string file = folder + "yellow.png";
    EXPECT_TRUE(yellow.SavePng(file));
    auto* image = static_cast<CZImage*>(scene.framework->CreateDataMap(kZClassImage));
    scene.framework->AddDataMapToWorld(image, 0);
    image->SetImageFile(file.c_str());
    // Load the pixels now, since the test deletes the PNG before the page opens the scene; the
    // picture has to travel inside the stream.
    image->EnsureLoaded();
    image->MarkLoaded();
    auto* picture = static_cast<CZImageObject*>(scene.framework->CreateObject(kZClassImageObject));
    picture->SetKS(scene.MakeState({0, 0, 0}));
    picture->SetImage(image);
    picture->SetParamVct2(kZParamImageScreenPosition, 0, {0.1f, 0.1f});
    scene.framework->AddObjectToCurrentWorld(picture);
    scene.world->AddChild(picture);

    scene.framework->EnsureSelectionInfo();
    CZMaterial* green = scene.MakeMaterial({0, 1, 0, 1});
    green->SetOutlineWidth(3);
    scene.framework->GetSelectionInfo()->SetHighlightMaterial(green);
    return WriteSceneStream(scene.framework);
}

CZObject* FindObject(const CZWorld* world, const char* name) {
    for (CZObject* object : world->GetObjects())
        if (ZCompareStrings(object->GetName(), name) == 0) return object;
    return nullptr;
}

}  // namespace

TEST(ScenePicture, ShowsLightsPicturesSelectionAndTooltips) {
    const std::string folder = testing::TempDir() + "scene_picture/";
    // The folder must exist before MakeScene saves its PNG there. The unnamed ofstream closes at
    // the end of its statement, so the scene is written out before the page opens it.
    std::filesystem::create_directories(folder);
    std::ofstream(folder + "scene.tks", std::ios::binary) << MakeScene(folder);
    std::filesystem::remove(folder + "yellow.png");

    CZPageSettings settings;
    settings.width = kWidth;
    settings.height = kHeight;
    settings.values = {{"UniverseURL", "file://" + folder + "scene.tks"}, {"HardwareAccel", "1"}};
    CZPage page(settings);
    ASSERT_EQ(page.Open(), S_OK);
    ASSERT_EQ(page.Wait(kLongestWait), kZPageLoaded);
    const auto look = [&](const char* name) {
        EXPECT_TRUE(page.SavePicture(folder + name));
        return CZPicture::FromPng(folder + name);
    };

    // Each lamp colours its own plate.
    const CZPicture plain = look("plain.png");
    // The middle of the view is pixel (100, 75) and y points up in the scene, so the plates at
    // (-60, 20) and (60, 20) are centred on (40, 55) and (160, 55).
    const CZPixel left = plain.At(40, 55), right = plain.At(160, 55);
    EXPECT_GT(left.r, 60);
    EXPECT_LT(left.b, 30);
    EXPECT_GT(right.b, 60);
    EXPECT_LT(right.r, 30);
    // Between the plates the background shows: 0.25 * 255 is about 64.
    EXPECT_TRUE(IsNear(plain.At(100, 55), {64, 64, 64}));
    // The picture starts 0.1 * 200 = 20 pixels from the left and 0.1 * 150 = 15 from the bottom,
    // so its rows are 125 to 134. Exactly 200 yellow pixels mean that it is drawn unscaled and
    // nothing covers it.
    EXPECT_EQ(plain.Count({255, 255, 0}), 200);
    EXPECT_TRUE(IsNear(plain.At(21, 134), {255, 255, 0}));

    // The selected plate has a frame, the other one a tooltip.
    auto* control = static_cast<CZWebBrowserAX*>(QueryFor<IZWebBrowserAX>(page.GetControl()).Get());
    auto* framework = static_cast<CZFramework*>(control->GetFramework());
    const CZWorld* world = framework->GetCurrentWorld();
    ASSERT_NE(framework->GetSelectionInfo(), nullptr);
    framework->GetSelectionInfo()->Select(FindObject(world, "left"));
    // The left plate was the first one made a macro object, hence the 0.
    EXPECT_STREQ(framework->GetSelectionInfo()->GetCurrentMoids(), "0");
    FindObject(world, "right")->SetTooltip("Here");
    // The selection and the tooltip were set directly on the objects and not through the page, so
    // ask for a redraw before the next picture is taken.
    ASSERT_EQ(page.Call("SetWebParam", {"ZFunction", "ForceFullUpdateAndRedraw"}, nullptr), S_OK);
    const CZPicture marked = look("marked.png");
    // The plate covers x from 15 to 64 and y from 30 to 79, so these four points lie one pixel
    // outside its edges, within the outline of width 3.
    for (const auto& [x, y] : {std::pair(14, 55), {65, 55}, {40, 29}, {40, 80}})
        EXPECT_TRUE(IsNear(marked.At(x, y), {0, 255, 0})) << x << ", " << y;
    EXPECT_TRUE(IsNear(marked.At(40, 55), left));
    // Glyph shapes can vary, so pixels are counted and not compared: of 22 * 11 = 242, more than
    // 100 must have the paper colour and more than 10 must be dark.
    int paper = 0, ink = 0;
    for (int x = 160; x < 182; x++) {
        for (int y = 43; y < 54; y++) {
            const CZPixel pixel = marked.At(x, y);
            paper += IsNear(pixel, {255, 255, 225});
            ink += pixel.r < 100 && pixel.r == pixel.g;
        }
    }
    EXPECT_GT(paper, 100);
    EXPECT_GT(ink, 10);
    // Close the page before the folder goes: on Windows, a file that is still open usually can't
    // be deleted.
    EXPECT_TRUE(page.Close());
    std::filesystem::remove_all(folder);
}
