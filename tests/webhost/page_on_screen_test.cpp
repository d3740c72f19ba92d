// The page and its control in a window on a screen.
#include <algorithm>
#include <cmath>
#include <filesystem>
#include <fstream>
#include <gtest/gtest.h>

#include "core/vectors.h"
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

namespace {

// The screen's width is also the row length of its screenshots, on which TakePicture relies.
constexpr int kScreenWidth = 400, kScreenHeight = 300;
constexpr double kLongestWait = 20;
// The same blue as the background that MakeScene gives to the camera, in bytes instead of
// fractions.
const CZPixel kGround{0, 0, 255};

// A lit surface with a picture, in the middle of a blue view. Its height is half of the view's, and its width
// is four thirds of its height.
std::string MakeScene() {
    ViewerScene scene;
    scene.camera->SetBackgroundColor({0, 0, 1});
    scene.AddLight();
    CZShape* surface = scene.AddQuad({0, 0, 0}, 32, 24, {1, 1, 1});
    CZPicture fields(32, 32);
    // The upper half becomes yellow, the lower left quarter red and the lower right quarter green.
    // Since no two of these areas can be exchanged unnoticed, IsWhole also detects a picture that
    // is mirrored or upside down.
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
    // The stream must be written while the image is loaded and before its file is removed. The
    // pages get nothing but this stream, so it has to contain the picture itself.
    std::string stream = WriteSceneStream(scene.framework);
    std::filesystem::remove(path);
    return stream;
}

// Cuts the upper left corner of the given size out of a screenshot, so the page's window has to
// lie there. The size must not exceed that of the screen, or the index would run into the next row
// or past the end.
CZPicture TakePicture(VirtualDisplay& screen, int width, int height) {
    const std::vector<uint32_t> pixels = screen.TakeScreenshot();
    CZPicture picture(width, height);
    for (int y = 0; y < height; ++y) {
        for (int x = 0; x < width; ++x) {
            const uint32_t pixel = pixels[size_t(y) * kScreenWidth + size_t(x)];
            // A pixel holds red in bits 16 to 23, then green, then blue. Red is not masked, so the
            // bits above it have to be zero. The value 0x0000FF becomes {0, 0, 255}, which is
            // kGround.
            picture.Set(x, y, {int(pixel >> 16), int(pixel >> 8 & 255), int(pixel & 255)});
        }
    }
    return picture;
}

// Whether the picture shows the whole view, scaled to its size.
bool IsWhole(const CZPicture& picture) {
    const int middleX = picture.GetWidth() / 2, middleY = picture.GetHeight() / 2;
    // The surface is half as high as the view and 4/3 as wide as it is high, so half its width is
    // height / 2 * 4/3 / 2 = height / 3. Both values depend on the height alone, because the
    // surface keeps its proportions when the view gets wider.
    const int halfWidth = picture.GetHeight() / 3, halfHeight = picture.GetHeight() / 4;
    // The points lie 4 pixels inside or outside the expected edges. At 200 by 160 the middle is
    // (100, 80) and the half sizes are 53 and 40, so red is expected at (51, 116), green at (149,
    // 116), and ground at (43, 80) and (100, 36).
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
        // The tolerance leaves room for shading by the light. Callers also pass an empty picture,
        // for which the first point is (4, -4), so At has to accept points outside.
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

    // The outcome must not depend on which display adapter the system reports, so everything is
    // repeated for two of them.
    for (const char* adapter : {"PCI\\VEN_8086&DEV_1234", "PCI\\VEN_10DE&DEV_1234"}) {
        SCOPED_TRACE(adapter);
        SetDisplayAdapter(adapter);
        CZPicture saved;
        {
            // This page is opened before any screen is connected. Its block ends before the
            // virtual display starts, so the two pages never exist together.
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
        // Connecting needs the virtual display to be running already, so the check above has to
        // come first.
        ASSERT_TRUE(ConnectDisplay());
        {
            // The inner block closes the page while the display is still connected.
            CZPage page(settings);
            ASSERT_EQ(page.Open(), S_OK);
            ASSERT_EQ(page.Wait(kLongestWait), kZPageLoaded);
            // The window is redrawn some time after a change, so this runs the page in steps of
            // 0.05 until a screenshot is right, but at most 200 times. It returns the last
            // screenshot even if that one is wrong.
            const auto wait = [&](int width, int height) {
                CZPicture picture;
                for (int i = 0; i < 200 && !IsWhole(picture); ++i) {
                    page.Run(0.05);
                    picture = TakePicture(screen, width, height);
                }
                EXPECT_TRUE(IsWhole(picture)) << width << " x " << height;
                return picture;
            };
            // At the size from the settings, the window must match the picture saved without a
            // screen in each pixel.
            EXPECT_EQ(wait(200, 160).Difference(saved), 0);
            // The window grows, shrinks and returns to its first size. The sizes all fit on the
            // screen, as TakePicture requires.
            for (const SIZE size : {SIZE{320, 240}, SIZE{250, 200}, SIZE{200, 160}}) {
                screen.ResizeWindow(5, 5, int(size.cx), int(size.cy));
                wait(int(size.cx), int(size.cy));
            }
        }
        DisconnectDisplay();
    }
    // The adapter is set outside of any object of this test, so it would otherwise stay in force
    // for the tests that follow.
    SetDisplayAdapter(nullptr);
}

TEST(PageOnScreen, HasThingsFollowThePointer) {
    std::ifstream file(std::filesystem::path(SAMPLE_FOLDER) / "pointer.tks", std::ios::binary);
    CZHttpServer server;
    server.Serve("/pointer.tks", {.body = {std::istreambuf_iterator<char>(file), {}}});
    CZPageSettings settings;
    settings.width = kScreenWidth;
    settings.height = kScreenHeight;
    settings.values = {{"UniverseURL", server.GetAddress("/pointer.tks")}};
    settings.browser.pageAddress = server.GetAddress("/");
    settings.browser.log = [](const std::string&) {};

    // Recognise the ball, the box and the letters by their colours.
    using Test = bool (*)(const CZPixel&);
    // The order of these tests must match the order of the middles below, because isThere uses one
    // index for both. The lambdas capture nothing, which lets them convert to plain function
    // pointers.
    constexpr Test kThings[] = {[](const CZPixel& p) { return p.b > p.r + 60; },
                                [](const CZPixel& p) { return p.r > 190 && p.g > 110 && p.b < 70; },
                                [](const CZPixel& p) { return p.r > 150 && p.g < 90; }};
    // Averages the positions of all matching pixels. With 100 matches or fewer, the thing counts
    // as absent, and the result is so far off the screen that isThere rejects it for each pointer
    // used here.
    const auto findMiddle = [](const CZPicture& picture, Test isPart) {
        float x = 0, y = 0, count = 0;
        for (int row = 0; row < kScreenHeight; ++row) {
            for (int column = 0; column < kScreenWidth; ++column) {
                if (!isPart(picture.At(column, row))) continue;
                x += float(column);
                y += float(row);
                ++count;
            }
        }
        return count > 100 ? CZVector2{x / count, y / count} : CZVector2{-1000, -1000};
    };

    VirtualDisplay screen(kScreenWidth, kScreenHeight);
    ASSERT_TRUE(screen.IsRunning()) << "Xvfb is missing";
    ASSERT_TRUE(ConnectDisplay());
    {
        CZPage page(settings);
        ASSERT_EQ(page.Open(), S_OK);
        ASSERT_EQ(page.Wait(kLongestWait), kZPageLoaded);
        const CZVector2 middles[] = {{154, 177}, {253, 188}, {200, 124}};  // for the pointer at (200, 150)
        // Things are expected to shift by as much as the pointer does. For the pointer at (205,
        // 90) the ball should move from (154, 177) to about (159, 117), give or take 8 pixels
        // across and 4 down.
        for (const POINT& pointer : {POINT{200, 150}, POINT{205, 90}, POINT{190, 200}}) {
            screen.MovePointer(int(pointer.x), int(pointer.y));
            CZPicture picture;
            const auto isThere = [&](size_t i) {
                const CZVector2 moved = findMiddle(picture, kThings[i]) - middles[i];
                return std::abs(moved.x - float(pointer.x - 200)) < 8 &&
                       std::abs(moved.y - float(pointer.y - 150)) < 4;
            };
            // The things need some time to reach the pointer, so the loop ends as soon as all
            // three have arrived and gives up after 200 steps.
            for (int i = 0; i < 200 && !(isThere(0) && isThere(1) && isThere(2)); ++i) {
                page.Run(0.05);
                picture = TakePicture(screen, kScreenWidth, kScreenHeight);
            }
            for (const size_t i : {0, 1, 2})
                EXPECT_TRUE(isThere(i)) << i << " is at " << findMiddle(picture, kThings[i]).x << ", "
                                        << findMiddle(picture, kThings[i]).y;
            // Each pointer position overwrites the file, so it shows the last one, for a look
            // after a failure.
            picture.SavePng(testing::TempDir() + "pointer.png");
        }
    }
    DisconnectDisplay();
}
