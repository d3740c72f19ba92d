// The page and its control in a window that a user sees.
#include "framework/framework.h"
#include "geometry/mesh_surface.h"
#include "host/page.h"
#include "material/image.h"
#include "material/material.h"
#include "platform/system_info.h"
#include "platform/window.h"
#include "scene/camera.h"
#include "scene/lights.h"
#include "scene/shape.h"
#include "support/http_server.h"
#include "support/picture.h"
#include "support/stream_builder.h"
#include "support/viewer_scene.h"
#include "support/virtual_display.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <filesystem>

namespace {

constexpr int kScreenWidth = 400, kScreenHeight = 300;
constexpr double kLongestWait = 20;
const CZPixel kGround{0, 0, 255};

// A picture on a lit surface in the middle of a blue view, half as high as the view and a third wider.
std::string MakeScene() {
    ViewerScene scene;
    scene.camera->SetBackgroundColor({0, 0, 1});
    scene.AddLight();
    CZShape* surface = scene.AddQuad({0, 0, 0}, 32, 24, {1, 1, 1});
    CZPicture fields(32, 32);
    for (int y = 0; y < 32; ++y) {
        for (int x = 0; x < 32; ++x)
            fields.Set(x, y, {x < 16 || y < 16 ? 255 : 0, x < 16 && y >= 16 ? 0 : 255, 0});
    }
    const std::string path = testing::TempDir() + "fields.png";
    EXPECT_TRUE(fields.SavePng(path));
    auto* image = static_cast<CZImage*>(scene.framework->CreateDataMap(kZClassImage));
    scene.framework->AddDataMapToWorld(image, 0);
    image->SetImageFile(path.c_str());
    image->EnsureLoaded();
    image->MarkLoaded();
    surface->GetMaterial()->SetImageMap(image);
    surface->GetMaterial()->GetPlacement().SetUVProjection(kZUVBoxByExtents);
    std::string stream = WriteSceneStream(scene.framework);
    std::filesystem::remove(path);
    return stream;
}

CZPicture TakePicture(VirtualDisplay& screen, int width, int height) {
    const std::vector<uint32_t> pixels = screen.TakeScreenshot();
    CZPicture picture(width, height);
    for (int y = 0; y < height; ++y) {
        for (int x = 0; x < width; ++x) {
            const uint32_t pixel = pixels[size_t(y) * kScreenWidth + size_t(x)];
            picture.Set(x, y, {int(pixel >> 16), int(pixel >> 8 & 255), int(pixel & 255)});
        }
    }
    return picture;
}

// Whether all of the view is there, in its size.
bool IsWhole(const CZPicture& picture) {
    const int middleX = picture.GetWidth() / 2, middleY = picture.GetHeight() / 2;
    const int halfWidth = picture.GetHeight() / 3, halfHeight = picture.GetHeight() / 4;
    const struct {
        int x, y;
        CZPixel color;
    } points[] = {
        {middleX - halfWidth + 4, middleY + halfHeight - 4, {255, 0, 0}},
        {middleX + halfWidth - 4, middleY + halfHeight - 4, {0, 255, 0}},
        {middleX - halfWidth + 4, middleY - halfHeight + 4, {255, 255, 0}},
        {middleX - halfWidth - 4, middleY, kGround},
        {middleX, middleY - halfHeight - 4, kGround},
        {0, 0, kGround},
        {picture.GetWidth() - 1, picture.GetHeight() - 1, kGround},
    };
    return std::all_of(std::begin(points), std::end(points), [&picture](const auto& point) {
        return bool(IsNear(picture.At(point.x, point.y), point.color, 60));
    });
}

}  // namespace

TEST(PageOnScreen, ShowsWhatItSavesWithoutAScreenAndFollowsItsSize) {
    CZHttpServer server;
    server.Serve("/scene.tks", {.body = MakeScene()});
    CZPageSettings settings;
    settings.width = 200;
    settings.height = 160;
    settings.values = {{"HardwareAccel", "1"}, {"UniverseURL", server.GetAddress("/scene.tks")}};
    settings.browser.pageAddress = server.GetAddress("/");
    settings.browser.log = [](const std::string&) {};
    const std::string path = testing::TempDir() + "page.png";

    for (const char* adapter : {"PCI\\VEN_8086&DEV_1234", "PCI\\VEN_10DE&DEV_1234"}) {
        SCOPED_TRACE(adapter);
        SetDisplayAdapter(adapter);
        CZPicture saved;
        {
            CZPage page(settings);
            ASSERT_EQ(page.Open(), S_OK);
            ASSERT_EQ(page.Wait(kLongestWait), kZPageLoaded);
            ASSERT_TRUE(page.SavePicture(path));
            saved = CZPicture::FromPng(path);
            std::filesystem::remove(path);
        }
        EXPECT_TRUE(IsWhole(saved));

        VirtualDisplay screen(kScreenWidth, kScreenHeight);
        ASSERT_TRUE(screen.IsRunning()) << "Xvfb is missing";
        ASSERT_TRUE(ConnectDisplay());
        {
            CZPage page(settings);
            ASSERT_EQ(page.Open(), S_OK);
            ASSERT_EQ(page.Wait(kLongestWait), kZPageLoaded);
            const auto wait = [&](int width, int height) {
                CZPicture picture;
                for (int i = 0; i < 200 && !IsWhole(picture); ++i) {
                    page.Run(0.05);
                    picture = TakePicture(screen, width, height);
                }
                EXPECT_TRUE(IsWhole(picture)) << width << " x " << height;
                return picture;
            };
            EXPECT_EQ(wait(200, 160).Difference(saved), 0);
            for (const SIZE size : {SIZE{320, 240}, SIZE{250, 200}, SIZE{200, 160}}) {
                screen.ResizeWindow(5, 5, int(size.cx), int(size.cy));
                wait(int(size.cx), int(size.cy));
            }
        }
        DisconnectDisplay();
    }
    SetDisplayAdapter(nullptr);
}
