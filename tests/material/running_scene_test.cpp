// Movies, labels and wrapped pictures as viewers of a running scene show them.
//
// If MEDIA_PICTURES names a folder, the tests save their pictures there.
#include <cmath>
#include <gtest/gtest.h>

#include "core/status.h"
#include "entity/action.h"
#include "entity/clock.h"
#include "framework/measurement_viewer.h"
#include "framework/viewer3d.h"
#include "framework/viewer_set.h"
#include "geometry/mesh_primitives.h"
#include "image/image_buffer.h"
#include "material/image.h"
#include "material/material.h"
#include "material/movie.h"
#include "material/movie_renderer.h"
#include "material/text_map.h"
#include "scene/camera.h"
#include "scene/full_ks.h"
#include "scene/image_object.h"
#include "scene/shape.h"
#include "scene/texture_projector.h"
#include "scene/universe.h"
#include "scene/world.h"
#include "support/gif_file.h"
#include "support/picture_files.h"
#include "support/viewer_scene.h"

namespace {

const CZPixel kRed{255, 0, 0}, kGreen{0, 255, 0}, kBlue{0, 0, 255};

void Keep(const CZPicture& picture, const std::string& name) {
    // The brackets join the text first: name makes it a std::string, which can be added to folder,
    // while folder + "/" would add two pointers. With /tmp and label, the file is /tmp/label.png.
    if (const char* folder = getenv("MEDIA_PICTURES")) picture.SavePng(folder + ("/" + name + ".png"));
}

// Plays a movie in a loop.
class LoopAction : public CZAction {
public:
    int GetTypeId() const override { return kZClassPlayMovieAction; }
    void Start(float late) override {}
    bool GetParamBool(int id) override { return id == kZParamPlayMovieLoop; }
    float GetParamFloat(int id, int qualifier) override { return 1; }
};

class RunningScene : public testing::Test {
protected:
    CZMaterial* MakePictured(CZImageMap* picture) {
        CZMaterial* material = scene.MakeMaterial({1, 1, 1, 1});
        material->SetImageMap(picture);
        material->GetPlacement().SetTextureMode(kZPictureReplaces);
        // Without smoothing, a pixel shows one texel unmixed, so colours close to an edge can be
        // compared, too.
        material->GetPlacement().SetSmooth(false);
        return material;
    }
    template <class T>
    T* MakeMesh(int classId) {
        // The cast isn't checked at run time, so T has to be the class that classId creates.
        auto* mesh = static_cast<T*>(scene.framework->CreateDataMap(classId));
        scene.framework->AddDataMapToWorld(mesh, 0);
        mesh->SetUVMode(kZUVPerVertex);
        mesh->MarkLoaded();
        return mesh;
    }

    TestFolder folder;
    ViewerScene scene;
};

// The movie is red, green and blue for half a second each.
TEST_F(RunningScene, PlaysAMovieInStepWithTheClock) {
    // A frame is a single pixel, so the whole sheet has one colour and its middle is enough to
    // tell which frame is shown.
    const std::string path =
        folder.Write("a.gif", MakeGif(1, 1, {{1, 1, {0}, 50}, {1, 1, {1}, 50}, {1, 1, {2}, 50}}));
    auto* movie = static_cast<CZMovie*>(scene.framework->CreateDataMap(kZClassMovie));
    scene.framework->AddDataMapToWorld(movie, 0);
    movie->SetImageFile(path.c_str());
    movie->MarkLoaded();
    auto* sheet = MakeMesh<CZMeshGrid>(kZClassMeshGrid);
    sheet->SetAutoUVProjection(kZUVDominantAxis, 0);
    scene.AddShape(sheet, MakePictured(movie), {0, 0, 0});
    CZViewer3D* viewer = scene.AddWindowlessViewer(48, 48);

    auto* renderer = static_cast<CZMovieRenderer*>(scene.framework->CreateProcessor(kZClassMovieRenderer));
    renderer->SetMovie(scene.framework.Add<LoopAction>(), movie);
    scene.framework->AddProcessor(renderer, true);
    CZClock* clock = scene.framework->GetClock();
    clock->Run();
    renderer->SetStartTime(clock->GetTime());
    renderer->RequestPlay();

    const auto run = [&](float seconds) {
        // The margin of 0.01 absorbs rounding in the sum: 0.25 seconds are five ticks, and a sum
        // that ends slightly below 0.25 must not add a sixth.
        for (float passed = 0; passed < seconds - 0.01f; passed += 0.05f) scene.framework.Tick(0.05f);
        viewer->GetPort()->MakeCurrent();
        const CZPicture shown = CZPicture::FromPort(viewer->GetPort());
        Keep(shown, "movie" + std::to_string(clock->GetTime()));
        return shown.At(24, 24);
    };
    // Each picture is taken 0.25 seconds after a change of the frame.
    EXPECT_TRUE(IsNear(run(0.25f), kRed));
    EXPECT_TRUE(IsNear(run(0.5f), kGreen));
    EXPECT_TRUE(IsNear(run(0.5f), kBlue));
    EXPECT_TRUE(IsNear(run(0.5f), kRed)) << "from the start again";

    // The movie goes from 1.75 to 2.75 seconds, and one tick makes it 2.8. Less one round of 1.5
    // seconds that is 1.3, in the blue frame.
    clock->SetTime(clock->GetTime() + 1);
    EXPECT_TRUE(IsNear(run(0.05f), kBlue)) << "it follows a jump";
    clock->Halt();
    EXPECT_TRUE(IsNear(run(2), kBlue)) << "it stands with the clock";
    clock->Run();
    // The 2 seconds with the clock halted don't count: 2.8 + 0.5 is 3.3, and less two rounds it is
    // 0.3, in the red frame.
    EXPECT_TRUE(IsNear(run(0.5f), kRed));
}

// The picture has eight stripes in different colours.
TEST_F(RunningScene, WrapsAPictureAroundACylinder) {
    constexpr int kStripes = 8;
    // The three bits of i choose the channels, so the eight colours differ: 0 gives (0, 0, 128)
    // and 5 gives (255, 0, 255). Blue is at least 128, so halving the brightness shows in every
    // stripe.
    const auto getStripe = [](int i) { return CZPixel{i & 1 ? 255 : 0, i & 2 ? 255 : 0, i & 4 ? 255 : 128}; };
    std::vector<uint8_t> pixels;
    // The upper row has half the brightness, so a picture that is upside down would be noticed.
    for (int row = 0; row < 2; ++row)
        for (int i = 0; i < kStripes; ++i)
            for (const int channel : {getStripe(i).r, getStripe(i).g, getStripe(i).b})
                pixels.push_back(uint8_t(row ? channel : channel / 2));
    const std::string path = folder.Write("a.png", MakePng(kStripes, 2, 8, PNG_COLOR_TYPE_RGB, pixels));
    auto* image = static_cast<CZImage*>(scene.framework->CreateDataMap(kZClassImage));
    scene.framework->AddDataMapToWorld(image, 0);
    image->SetImageFile(path.c_str());
    image->MarkLoaded();

    auto* cylinder = MakeMesh<CZMeshCylinder>(kZClassMeshCylinder);
    cylinder->SetParamFloat(kZParamCylinderHeight, 0, 30);
    cylinder->SetParamFloat(kZParamCylinderDiameter, 0, 40);
    CZShape* shape = scene.AddShape(cylinder, MakePictured(image), {0, 0, 0});
    auto* projector =
        static_cast<CZTextureProjector*>(scene.framework->CreateProcessor(kZClassTextureProjector));
    projector->SetTarget(scene.MakeState({0, 0, 0}), cylinder, kZProjectCylinder);
    scene.framework->AddProcessor(projector, true);
    CZViewer3D* viewer = scene.AddWindowlessViewer(48, 48);
    // The projector is a processor, so a tick lets it place the picture before the first drawing.
    scene.framework.Tick(0.05f);

    // The seam is at the back. Seen from outside, the picture runs to the right.
    for (int i = 0; i < kStripes; ++i) {
        // A stripe covers 45 degrees, and the 0.5 aims at its middle. The half turn that is added
        // allows for the seam: stripe 0 needs 157.5 degrees, stripe 3 needs 22.5 and stripe 4
        // needs -22.5.
        shape->GetKS()->SetOrientation(
            CZOrientation::FromAngles({0, -6.2831853f * (float(i) + 0.5f) / kStripes + 3.1415927f, 0}));
        const CZPicture picture = scene.Draw(viewer);
        Keep(picture, "cylinder" + std::to_string(i));
        EXPECT_TRUE(IsNear(picture.At(24, 30), getStripe(i))) << i;
        EXPECT_TRUE(IsNear(picture.At(24, 20), {getStripe(i).r / 2, getStripe(i).g / 2, getStripe(i).b / 2}));
        // The neighbours of the stripe follow directly.
        EXPECT_TRUE(IsNear(picture.At(10, 30), getStripe((i + kStripes - 1) % kStripes))) << i;
        EXPECT_TRUE(IsNear(picture.At(37, 30), getStripe((i + 1) % kStripes))) << i;
        // The three stripes between columns 10 and 37 make exactly two changes of colour. A gap or
        // a mixed column at an edge would add more.
        int changes = 0;
        for (int x = 11; x <= 37; ++x) changes += !IsNear(picture.At(x, 30), picture.At(x - 1, 30));
        EXPECT_EQ(changes, 2) << i;
    }
}

// Returns the grey values of the text in some rows of a picture, without the space around it.
std::vector<std::vector<int>> GetInk(const CZPicture& picture, int firstRow, int endRow) {
    // The white ground has a red of 255, and the blue quad differs in red and blue, so neither of
    // them counts as ink.
    const auto isInk = [](const CZPixel& p) { return p.r == p.b && p.r < 255; };
    // These bounds are empty. If no ink is found, top stays greater than bottom, the copying loop
    // doesn't run, and the result has no rows.
    int left = picture.GetWidth(), right = -1, top = endRow, bottom = -1;
    for (int y = firstRow; y < endRow; ++y) {
        for (int x = 0; x < picture.GetWidth(); ++x) {
            if (!isInk(picture.At(x, y))) continue;
            left = std::min(left, x);
            right = std::max(right, x);
            top = std::min(top, y);
            bottom = y;
        }
    }
    std::vector<std::vector<int>> rows;
    for (int y = top; y <= bottom; ++y) {
        rows.emplace_back();
        for (int x = left; x <= right; ++x) rows.back().push_back(picture.At(x, y).r);
    }
    return rows;
}

TEST_F(RunningScene, WritesLabelsOverTheScene) {
    auto* text = static_cast<CZ2DText*>(scene.framework->CreateDataMap(kZClass2DText));
    scene.framework->AddDataMapToWorld(text, 0);
    // The text is in Latin-1. It is split after \xE7 because a, d and e are hex digits and would
    // be read as part of the escape.
    text->SetParamString(kZParamTextMapText, 0,
                         "\xC9L\xC8VE \xE0 fa\xE7"
                         "ade");
    text->SetParamLong(kZParamTextMapSize, 0, 18);
    text->MarkLoaded();
    auto* label = static_cast<CZImageObject*>(scene.framework->CreateObject(kZClassImageObject));
    label->SetKS(scene.MakeState({0, 0, 0}));
    label->SetImage(text);
    label->MarkLoaded();
    scene.framework->AddObjectToCurrentWorld(label);
    scene.world->AddChild(label);
    CZViewer3D* viewer = scene.AddWindowlessViewer(300, 60);
    const CZPicture overlay = scene.Draw(viewer);
    Keep(overlay, "label");

    // The highest ink is an accent in the first word, and the lowest is the cedilla in the last one.
    int highest = -1, lowest = -1;
    // i runs through the picture row by row from the top, so the first bright pixel is the highest
    // and the last one the lowest. In an upside-down or mirrored label, the two would change
    // sides.
    for (int i = 0; i < 300 * 60; ++i) {
        if (overlay.At(i % 300, i / 300).g < 128) continue;
        if (highest < 0) highest = i % 300;
        lowest = i % 300;
    }
    EXPECT_GE(highest, 0);
    EXPECT_LT(highest, text->GetWidth() / 3);
    EXPECT_GT(lowest, text->GetWidth() * 2 / 3);
}

// The same text is written along a horizontal and a vertical line. The lines are white, and so invisible.
TEST_F(RunningScene, TurnsLabelsAtUprightLines) {
    scene.AddQuad({0, 0, 0}, 400, 400, {0, 0, 1, 1})->SetMacroObject(true);
    CZViewerSet* set = scene.framework->GetViewerSet();
    const CZColor kWhite(1, 1, 1, 1);
    ASSERT_EQ(set->SetPrintViewpoint({0, 0, 5000}, {0, 0, -1}, {0, 1, 0}, 0, nullptr, 0, false), kZDone);
    set->SetMeasurementLayout(24, 20, kWhite, kWhite, kWhite);
    set->SetMeasurementTextSettings("Arial", 8, {0, 0, 0, 1}, "M.1", 1, "\xC9t\xE9");
    // The quad reaches from -200 to 200. Both strings of measurements start at -200 and are 400
    // long, so the two lines carry the same text.
    set->SetMeasurements("stack=N 0 200 1 0 1 1string=-200 400stack=W -200 0 0 1 1 1string=-200 400");
    CZMeasurementViewer* printer = set->GetMeasurementViewer();
    int width, height;
    // The size is asked for once the layout, the texts and the measurements are set, and before
    // AttachBeside, which needs it.
    printer->GetPrintSize(&width, &height);
    ASSERT_EQ(printer->AttachBeside(nullptr, width, height), kZDone);
    CZImageBuffer image;
    EXPECT_EQ(printer->RenderRegionToImage(0, &image), kZDone);
    printer->Detach();
    CZPicture print(width, height);
    for (int i = 0; i < width * height; ++i) {
        const uint8_t* pixel = image.GetPixels() + i * 3;
        print.Set(i % width, i / width, {pixel[0], pixel[1], pixel[2]});
    }
    Keep(print, "print");

    // Along the vertical line, the text runs from the bottom to the top.
    constexpr int kMargin = 34;
    const auto across = GetInk(print, 0, kMargin), upright = GetInk(print, kMargin, height);
    // The order of these three matters: across needs a row before across[0] is read, and the
    // second one then ensures that upright[0] exists.
    ASSERT_FALSE(across.empty());
    ASSERT_EQ(upright.size(), across[0].size());
    ASSERT_EQ(upright[0].size(), across.size());
    // This is a quarter turn: column x of the horizontal text is row n - 1 - x of the upright one.
    // With 50 columns, column 0 is found in row 49, at the bottom.
    for (size_t y = 0; y < across.size(); ++y)
        for (size_t x = 0; x < across[0].size(); ++x)
            ASSERT_EQ(upright[upright.size() - 1 - x][y], across[y][x]) << x << ", " << y;
}

}  // namespace
