// Whole renders: their pictures, and the parts that are rendered again after a change.
#include "raytracer/rt_controller.h"

#include <algorithm>
#include <cmath>
#include <gtest/gtest.h>
#include <limits>
#include <map>

#include "core/flex_array.h"
#include "core/scalar.h"
#include "framework/viewer3d.h"
#include "geometry/mesh_primitives.h"
#include "material/image.h"
#include "raytracer/rt_scene.h"
#include "scene/clip_box.h"
#include "scene/texture_projector.h"
#include "scene/universe.h"
#include "support/no_more_threads.h"

namespace {

// The number of pixels that differ by more than rounding, and the smallest rectangle around them.
struct Difference {
    // The empty rectangle starts inside out, so the first differing pixel replaces all four bounds
    // through min and max. If nothing differs, count stays 0 and x0 remains greater than x1. The
    // bounds are inclusive: a single differing pixel at (5, 7) gives x0 = x1 = 5 and y0 = y1 = 7.
    int x0 = 1000000, y0 = 1000000, x1 = -1, y1 = -1, count = 0;
};

// The loops run over the size of a, so b has to be at least as large. The default tolerance of 1
// absorbs rounding; tests that need to see the smallest change pass 0.
Difference Compare(const CZPicture& a, const CZPicture& b, int tolerance = 1) {
    Difference difference;
    for (int y = 0; y < a.GetHeight(); y++) {
        for (int x = 0; x < a.GetWidth(); x++) {
            if (IsNear(a.At(x, y), b.At(x, y), tolerance)) continue;
            difference.count++;
            difference.x0 = std::min(difference.x0, x);
            difference.y0 = std::min(difference.y0, y);
            difference.x1 = std::max(difference.x1, x);
            difference.y1 = std::max(difference.y1, y);
        }
    }
    return difference;
}

// Averages the three colour channels over the whole picture. The division drops the fraction, so a
// result of 0 means an average below 1, not that each pixel is black: in a picture of 48 by 36 the
// sum may reach 5183 of 5184. The picture must not be empty, as its size is the divisor.
int GetBrightness(const CZPicture& picture) {
    int64_t sum = 0;
    for (int y = 0; y < picture.GetHeight(); y++)
        for (int x = 0; x < picture.GetWidth(); x++) {
            const CZPixel p = picture.At(x, y);
            sum += p.r + p.g + p.b;
        }
    return int(sum / (3 * picture.GetWidth() * picture.GetHeight()));
}

// Whether something white covers at least half of the pixel.
bool ContainsPixel(const CZPicture& picture, int x, int y) {
    const CZPixel p = picture.At(x, y);
    // Half of white comes out at 255 * 0.5^(1/2.2), about 186, because pictures are stored with a
    // gamma of 2.2. The limit of 180 lies just below that. Only red is read, so this suits white
    // objects, not coloured ones.
    return p.r > 180;
}

}  // namespace

TEST(RTController, ShowsAGlowingQuadOnTheBackground) {
    // With an odd width and height, one pixel lies exactly in the middle: 61 / 2 = 30 and 45 / 2 =
    // 22. The camera of the test scene shows one unit per pixel with the origin in the middle and
    // y upwards, which the pixel positions in this and the later tests rely on.
    RTScene scene(61, 45);
    scene.camera->SetBackgroundColor({0, 0, 1});
    scene.AddShining({0, 0, 0}, 20, 10, {1, 0, 0});
    const CZPicture picture = scene.Render();
    EXPECT_TRUE(IsNear(picture.At(30, 22), {244, 52, 52}, 12));
    EXPECT_TRUE(IsNear(picture.At(2, 2), {0, 0, 255}, 3));
    EXPECT_EQ(scene.controller.GetProgress(), 1);
    EXPECT_TRUE(scene.controller.IsImageValid());
}

TEST(RTController, GoesOnWithoutFurtherThreads) {
    RTScene scene(61, 45);
    scene.AddShining({0, 0, 0}, 20, 10, {1, 0, 0});
    // The guard is declared after the scene, so it comes into force once the scene exists and is
    // destroyed before the scene is. It therefore spans the whole render below.
    const CZNoMoreThreads full;
    EXPECT_TRUE(IsNear(scene.Render().At(30, 22), {244, 52, 52}, 12));
}

// Pixels that aren't traced yet show the previous picture.
TEST(RTController, GrowsOverThePictureFromBeforeWithoutAGap) {
    // The picture is tall and there is a single worker, so that a step with a budget of 0 ends
    // within the first pass. Otherwise the loop would not meet pictures that are only partly
    // traced.
    constexpr int kWidth = 64, kHeight = 480;
    RTScene scene(kWidth, kHeight);
    scene.framework->GetThreadingSettings()->workerThreads = 1;
    scene.world->GetSamplingSettings().m_multiPass = true;
    scene.world->GetSamplingSettings().m_blendRounds = 1;
    // Background, quad and previous picture are all white. A correct pixel is therefore nearly
    // white whether it has been traced or not, and a gap between old and new shows up as a darker
    // one.
    scene.camera->SetBackgroundColor({1, 1, 1});
    scene.AddShining({0, 0, 0}, 1, 1, {1, 1, 1});
    const std::vector<uint8_t> white(size_t(kWidth) * kHeight * 3, 255);
    // Counts the pictures seen in each state. Looking up a state that hasn't occurred yet inserts
    // 0, so the loop condition holds before the first blended picture appears.
    std::map<int, int> pictures;
    int status = scene.Start(0, white.data());
    for (; status == kZMoreWork && pictures[kZRTStateMultiPass] < 20;
         status = scene.controller.ContinueRender(0)) {
        const int state = scene.controller.GetState();
        pictures[state]++;
        const uint8_t* pixels = scene.controller.GetImage()->GetPixels();
        // One dark byte anywhere in the image is enough to fail. The assertion ends the test at
        // once, so a broken picture isn't reported again for each later step.
        ASSERT_GT(*std::min_element(pixels, pixels + white.size()), 240) << "in state " << state;
    }
    // More than one picture must come from the first pass, or the test would not have seen a
    // partly traced one. Exactly 20 from the later rounds means that the loop ended by its own
    // limit and not because the render finished or failed early.
    EXPECT_GT(pictures[kZRTStateMainSamples], 1);
    EXPECT_EQ(pictures[kZRTStateMultiPass], 20);
}

// The statistics start at 0 with each render, and include the work of all workers.
TEST(RTController, CountsWhatARenderCosts) {
    // One worker and four must report the same sums: a counter that one of the workers kept to
    // itself would make the totals too small.
    for (const int workers : {1, 4}) {
        RTScene scene(61, 45);
        scene.framework->GetThreadingSettings()->workerThreads = workers;
        scene.world->SetParamLong(kZParamWorldAntiAliasing, 0, 1);
        // The quad is larger than the view, so the ray of each pixel meets it. As it glows, its
        // colour needs no light, which is why no shadow rays are expected.
        scene.AddShining({0, 0, 0}, 90, 90, {1, 0, 0});
        for (int i = 0; i < 2; i++) {
            // Marking the camera's state as changed makes the second render trace the whole
            // picture again. The counts must then be 61 * 45 = 2745 once more; 5490 would mean
            // that they were carried over from the first render.
            scene.camera->GetKS()->MarkChanged();
            scene.Render();
            const CZKdTreeTraversalStats& rays = scene.controller.GetTraversalStats();
            EXPECT_EQ(scene.controller.GetPixelCount(), 61 * 45);
            EXPECT_EQ(scene.controller.GetStats().computedPixels, 61 * 45);
            EXPECT_EQ(rays.otherRays.rays, 61 * 45);
            EXPECT_EQ(rays.otherRays.nodes, rays.otherRays.interiorNodes + rays.otherRays.leaves);
            EXPECT_GE(rays.otherRays.GetAverageNodes(), 1);
            EXPECT_EQ(rays.shadowRays.rays, 0) << "nothing needs light";
        }

        // The statistics include a tree that was kept.
        scene.AddBox({-20, -10, 2}, {10, 10, 10}, {1, 0, 0});
        scene.Render();
        // The number of bytes with one box is the reference for the next render. That render adds
        // a tree for the second box while the first box hasn't changed, so the sum has to grow and
        // the tree count goes from 1 to 2. The quad adds no mesh tree to these counts.
        const size_t bytes = scene.controller.GetKdTreeBytes();
        EXPECT_EQ(scene.controller.GetMeshTreeStats().treeCount, 1);
        scene.AddBox({10, -10, 2}, {10, 10, 10}, {1, 0, 0});
        scene.Render();
        EXPECT_GT(scene.controller.GetKdTreeBytes(), bytes);
        EXPECT_EQ(scene.controller.GetMeshTreeStats().treeCount, 2);
        EXPECT_GT(scene.controller.GetMeshTreeStats().GetAverageDepth(), 0);
        EXPECT_EQ(scene.controller.GetSceneTreeStats().treeCount, 1);
    }
}

// Only the pixels covered by the clip box are traced, even after the box has moved.
TEST(RTController, FollowsTheClipBox) {
    RTScene scene(64, 48);
    scene.AddShining({0, 0, 0}, 64, 48, {1, 0, 0});
    auto box = static_cast<CZClipBox*>(scene.framework->CreateDataMap(kZClassClipBox));
    scene.framework->AddDataMapToWorld(box, 0);
    for (int id : {kZParamCubeSizeX, kZParamCubeSizeY, kZParamCubeSizeZ}) box->SetParamFloat(id, 0, 20);
    // The sizes are set before the box is marked as loaded, and the box is placed in the scene by
    // a shape without a material. Moving that shape is what moves the clipped region further down.
    box->MarkLoaded();
    CZShape* holder = scene.AddShape(box, nullptr, {10, 0, 0});
    // Looks at the picture of the last render without starting another one, so each check belongs
    // to the Render call above it. The red quad fills the view, hence a red pixel in the middle
    // row means that this column was traced.
    const auto isTraced = [&](int x) { return scene.GetPicture().At(x, 24).r > 200; };

    scene.Render();
    EXPECT_TRUE(isTraced(10));
    scene.camera->SetClipBox(box);
    scene.Render();
    // The shape that carries the box is at x = 10, which is column 32 + 10 = 42. After the move to
    // -22 it is column 32 - 22 = 10, so the two columns swap their roles.
    EXPECT_TRUE(isTraced(42));
    EXPECT_FALSE(isTraced(10));
    // A box of 20 units touches up to 21 pixels in each direction when its edges cut through
    // pixels. The tolerance of 42 is about one row and one column, so 399 to 483 traced pixels
    // pass, far fewer than the 3072 of the full view.
    EXPECT_NEAR(double(scene.controller.GetPixelCount()), 21 * 21, 42);
    holder->GetKS()->SetPositionX(-22);
    scene.Render();
    EXPECT_FALSE(isTraced(42));
    EXPECT_TRUE(isTraced(10));
    scene.camera->SetClipBox(nullptr);
    scene.Render();
    EXPECT_TRUE(isTraced(42));
}

// States, return values and budgets.
TEST(RTController, GoesThroughItsStates) {
    RTScene scene(64, 48);
    CZRTController& controller = scene.controller;
    controller.Bind(scene.framework->GetViewerSet());
    // Binding alone isn't enough: until a size and a camera have been set, there is nothing to
    // render into and the start fails.
    EXPECT_EQ(controller.StartRender(100, nullptr), kZFailed) << "no picture yet";
    controller.SetViewProperties(64, 48, scene.camera);
    EXPECT_EQ(controller.ContinueRender(100), kZFailed) << "nothing was started";
    scene.AddShining({0, 0, 0}, 20, 10, {1, 0, 0});

    // A render makes progress even with a budget of 0.
    scene.world->GetRenderSettings().m_antiAliasingMode = kZRTAntiAliasingAll;
    // With 16 samples in each pixel the picture takes more than one step, which the checks for
    // kZMoreWork and kZBusy below depend on.
    scene.world->GetRenderSettings().m_samplesPerPixel = 16;
    bool discarded;
    // The return value and the flag are separate answers. The return value tells whether something
    // has changed since the last call, the flag whether the picture so far is of no further use.
    // The first call has to report a discarded picture.
    controller.SyncWithScene(&discarded);
    EXPECT_TRUE(discarded);
    int status = controller.StartRender(0, nullptr);
    EXPECT_EQ(status, kZMoreWork);
    // A second start must not disturb the render that is under way. It is refused, and the loop
    // below continues the first one.
    EXPECT_EQ(controller.StartRender(0, nullptr), kZBusy);
    EXPECT_LT(controller.GetProgress(), 1);
    // The limit of 10000 steps turns a render that makes no progress into a failed check instead
    // of a test that doesn't end.
    for (int i = 0; i < 10000 && status == kZMoreWork; i++) status = controller.ContinueRender(0);
    EXPECT_EQ(status, kZDone);
    // Continuing a finished render is harmless and reports that it is done. Starting is different:
    // it needs a request for a restart first.
    EXPECT_EQ(controller.ContinueRender(0), kZDone);
    EXPECT_EQ(controller.StartRender(0, nullptr), kZFailed) << "a finished picture has to be asked for again";
    EXPECT_FALSE(controller.SyncWithScene(&discarded));

    // A moved camera discards the picture.
    controller.RequestRestart();
    scene.camera->GetKS()->SetPositionX(3);
    EXPECT_TRUE(controller.SyncWithScene(&discarded));
    EXPECT_TRUE(discarded);
    EXPECT_EQ(controller.GetState(), kZRTStateRestartPending);

    // A controller that is bound again renders from the start.
    controller.Unbind();
    controller.Bind(scene.framework->GetViewerSet());
    // Binding again doesn't bring back the view, so size and camera are set anew before the
    // controller is synchronized. The largest budget then lets one call complete the render.
    controller.SetViewProperties(scene.width, scene.height, scene.camera);
    controller.SyncWithScene(&discarded);
    controller.RequestRestart();
    EXPECT_EQ(controller.StartRender(0xFFFFFFFF, nullptr), kZDone);
}

// Traced objects appear where OpenGL draws them, also far from the origin.
TEST(RTController, SeesTheSceneAsOpenGLDoes) {
    struct Case {
        bool perspective;
        CZVector3 place;
    };
    // At a coordinate of a million, neighbouring float values are 1/16 of a unit apart. A tracer
    // that computes in world coordinates without care would shift edges or lose hits there, which
    // the third case would show.
    for (const Case& c : {Case{false, {}}, Case{true, {}}, Case{true, {1e6f, 1e6f, 0}}}) {
        SCOPED_TRACE(testing::Message() << c.perspective << " " << c.place.x);
        RTScene scene(80, 60);
        scene.AddShining(c.place + CZVector3(-18, 9, 0), 20, 10, {1, 1, 1});
        scene.AddShining(c.place + CZVector3(12, -12, 5), 14, 14, {1, 1, 1});
        // Without perspective the camera keeps its default place, so only the perspective cases
        // can look at a distant part of the scene.
        if (c.perspective) scene.LookFrom(c.place + CZVector3(20, 30, 60), c.place);
        const CZPicture traced = scene.Render();
        // The same camera serves both pictures. It is switched to flat drawing after the traced
        // picture has been taken, and the viewer has the same size, so that pixels can be compared
        // by position.
        scene.camera->SetViewMode(kZViewFlat);
        const CZPicture drawn = scene.Draw(scene.AddWindowlessViewer(80, 60));

        // For each pixel, the other picture has one of the same kind (object or background) at most two
        // pixels away.
        int strays = 0, shown = 0;
        // A margin of two pixels is left out, so that the search around each pixel stays inside
        // the picture: 77 + 2 = 79 is the last column and 57 + 2 = 59 the last row.
        for (int y = 2; y < 58; y++) {
            for (int x = 2; x < 78; x++) {
                const bool isShown = ContainsPixel(traced, x, y);
                // The corner pixel serves as the colour of the background, so no object may reach
                // into the corner of the drawn picture.
                const CZPixel ground = drawn.At(0, 0);
                bool found = false;
                // A drawn pixel counts as part of an object if it differs from the background by
                // more than 30. One neighbour of the same kind as the traced pixel is enough. This
                // allows for different rules at edges, but not for an object that is displaced by
                // more than two pixels.
                for (int dy = -2; dy <= 2; dy++)
                    for (int dx = -2; dx <= 2; dx++)
                        found |= !IsNear(drawn.At(x + dx, y + dy), ground, 30) == isShown;
                strays += !found;
                shown += isShown;
            }
        }
        EXPECT_EQ(strays, 0);
        // Two empty pictures would agree without any strays, so a minimum of object pixels is
        // required. Seen flat, the quads cover about 20 * 10 + 14 * 14 = 396 pixels.
        EXPECT_GT(shown, 200);
    }
}

TEST(RTController, DimsTheGlowOfTransparentPictures) {
    RTScene scene(64, 48);
    // On black, what shines through the half transparent part adds nothing, so its brightness
    // comes from the glow alone.
    scene.camera->SetBackgroundColor({0, 0, 0});
    CZMaterial* material = scene.AddShining({0, 0, 0}, 60, 40, {1, 1, 1})->GetMaterial();
    material->GetPlacement().SetUVProjection(kZUVPlanar);
    material->SetImageMap(scene.MakeImage("half", {{1, 1, 1}, {1, 1, 1, 0.5f}, {1, 1, 1}, {1, 1, 1, 0.5f}}));
    const CZPicture picture = scene.Render();
    // The quad spans columns 2 to 62, and the picture is two pixels wide. Column 16 therefore
    // shows its opaque left half and column 48 its half transparent right one.
    const int solid = picture.At(16, 24).g, dim = picture.At(48, 24).g;
    // Half of the light isn't half of the stored value: with a gamma of 2.2 the factor is
    // 0.5^(1/2.2), about 0.73. A solid value of 244 should thus become about 178.
    EXPECT_NEAR(dim, solid * std::pow(0.5f, 1 / 2.2f), 3);
}

// Stripes finer than a pixel blend, also where a pane covers them.
TEST(RTController, BlendsFinePatternsBehindGlass) {
    RTScene scene(64, 48);
    // The pane is 30 wide and covers columns 17 to 47. The columns checked further down stay clear
    // of its edges: 4 to 15 lie beside it and 20 to 43 behind it.
    scene.AddQuad({0, 0, 10}, 30, 40, {1, 1, 1})->GetMaterial()->SetTransmission(0.9f);
    CZMaterial* material = scene.AddShining({0, 0, 0}, 60, 40, {1, 1, 1})->GetMaterial();
    material->SetImageMap(scene.MakeImage("stripes", {{1, 1, 1}, {0, 0, 0}, {1, 1, 1}, {0, 0, 0}}));
    material->GetPlacement().SetUVProjection(kZUVPlanar);
    // The picture shrinks to 0.013 of the quad's width of 60, about 0.78 units. One pixel thus
    // holds more than a whole pair of a white and a black stripe.
    material->GetPlacement().SetScale({0.013f, 1});
    const CZPicture picture = scene.Render();
    for (int x = 4; x < 16; x++) EXPECT_NEAR(picture.At(x, 24).g, 180, 10) << x;
    // How much the pane dims isn't tested here. The middle column is the reference, and the others
    // must match it, which stripes that show through unevenly would not.
    const int dimmed = picture.At(32, 24).g;
    for (int x = 20; x < 44; x++) EXPECT_NEAR(picture.At(x, 24).g, dimmed, 10) << x;
}

// Shapes with the same mesh can project a picture onto it in different ways.
TEST(RTController, ProjectsPicturesAsEachMaterialWantsIt) {
    RTScene scene(64, 32);
    CZMeshSurface* mesh = scene.MakeQuadMesh(20, 20);
    CZImage* image = scene.MakeImage("fields", {{1, 1, 1}, {1, 0, 0}, {0, 0, 1}, {1, 1, 1}});
    // Both shapes use the same mesh and the same image, and only the projection axis differs.
    // Coordinates that were stored once per mesh would give both shapes the same colours.
    for (const bool turned : {false, true}) {
        CZShape* shape = scene.AddShape(mesh, scene.MakeMaterial({1, 1, 1}), {turned ? 15.0f : -15.0f, 0, 0});
        shape->GetMaterial()->SetLuminosity(1);
        shape->GetMaterial()->SetImageMap(image);
        shape->GetMaterial()->GetPlacement().SetUVProjection(kZUVPlanar);
        shape->GetMaterial()->GetPlacement().SetProjectionAxis(turned ? 4 : 0);
    }
    const CZPicture picture = scene.Render();
    // Both pixels show the same point of the mesh, (5, -5): the shapes stand at x = -15 and x =
    // 15, so it falls on columns 32 - 15 + 5 = 22 and 32 + 15 + 5 = 52. The colours differ because
    // of the projection axis.
    EXPECT_TRUE(IsNear(picture.At(22, 21), {255, 0, 0}, 60));
    EXPECT_TRUE(IsNear(picture.At(52, 21), {0, 0, 255}, 60));

    // They are projected anew when the mesh changes, as in OpenGL.
    scene.Draw(scene.AddWindowlessViewer(64, 32));
    {
        // The inner block ends the write access before the next render reads the mesh. The loop
        // lifts the lower right corner from (10, -10) to (10, 0).
        CZGeometryAccess access(mesh, kZGeomWritePositions);
        for (int i = 0; i < mesh->GetVertexCount(); i++)
            if (mesh->GetPosition(i).x > 0 && mesh->GetPosition(i).y < 0)
                mesh->SetVertexPosition(i, {10, 0, 0});
    }
    // Column 55 and row 14 are the point (8, 2) of the right shape, in the upper half of the
    // picture, which is white there. With the coordinates from before the edit, this point close
    // to the moved corner would take a colour from the lower half.
    EXPECT_TRUE(IsNear(scene.Render().At(55, 14), {255, 255, 255}, 60));
}

// Seen from here, the smoothed normals at the outer edges are nearly perpendicular to the rays.
TEST(RTController, ShowsWholePicturesBesideSmoothEdges) {
    RTScene scene(64, 48);
    auto* cube = scene.framework.Add<CZMeshCube>();
    for (const int size : {kZParamCubeSizeX, kZParamCubeSizeY, kZParamCubeSizeZ})
        cube->SetParamFloat(size, 0, 30);
    cube->SetUVMode(kZUVPerVertex);
    CZShape* shape = scene.AddShape(cube, scene.MakeMaterial({1, 1, 1}), {0, 0, 0});
    // Turned by 45 degrees, the cube shows two faces, and its outer edges lie 15 * 1.414 = 21.2
    // units from the middle. Column 52 is 20 units from it, close to the right edge where the
    // smoothed normals point sideways.
    shape->GetKS()->SetOrientation(CZOrientation::FromAngles({0, kZPi / 4, 0}));
    shape->GetMaterial()->SetLuminosity(1);
    shape->GetMaterial()->SetImageMap(
        scene.MakeImage("fields", {{1, 0, 0}, {0, 0, 1}, {0, 0, 1}, {1, 0, 0}}));
    const CZPicture picture = scene.Render();
    EXPECT_TRUE(IsNear(picture.At(52, 12), {255, 0, 0}, 60));
    EXPECT_TRUE(IsNear(picture.At(52, 32), {0, 0, 255}, 60));
}

// A picture stays in place on a mesh that is deformed after OpenGL has drawn it.
TEST(RTController, KeepsProjectedPicturesInPlace) {
    RTScene scene(64, 32);
    auto* sheet = scene.framework.Add<CZMeshGrid>();
    // Two divisions give three columns of vertices. The middle one at x = 0 is where the picture
    // changes from red to blue, and it is the one that is moved below.
    sheet->SetParamLong(kZParamGridDivisionsU, 0, 2);
    CZShape* shape = scene.AddShape(sheet, scene.MakeMaterial({1, 1, 1}), {0, 0, 0});
    shape->GetKS()->SetScale({4, 2, 1});
    shape->GetMaterial()->SetLuminosity(1);
    shape->GetMaterial()->SetImageMap(
        scene.MakeImage("fields", {{1, 0, 0}, {0, 0, 1}, {1, 0, 0}, {0, 0, 1}}));
    shape->GetMaterial()->GetPlacement().SetUVProjection(kZUVDominantAxis);
    CZViewer3D* viewer = scene.AddWindowlessViewer(64, 32);
    // Drawing with OpenGL comes first, before the mesh is deformed. Column 38 is 6 units right of
    // the middle, or 1.5 in the mesh because the shape is scaled by 4, and so it is in the blue
    // half.
    EXPECT_TRUE(IsNear(scene.Draw(viewer).At(38, 16), {0, 0, 255}, 60));
    {
        // The middle vertices go from x = 0 to x = 3 and take the border of the colours with them.
        // The point at 1.5 is now left of that border and has to be red in both renderers. A
        // projection from the new positions would leave it blue.
        CZGeometryAccess access(sheet, kZGeomWritePositions);
        for (int i = 0; i < sheet->GetVertexCount(); i++)
            if (sheet->GetPosition(i).x == 0) sheet->SetVertexPosition(i, {3, sheet->GetPosition(i).y, 0});
    }
    EXPECT_TRUE(IsNear(scene.Draw(viewer).At(38, 16), {255, 0, 0}, 60));
    EXPECT_TRUE(IsNear(scene.Render().At(38, 16), {255, 0, 0}, 60));

    // Coordinates that are written later replace the projected ones.
    for (int i = 0; i < sheet->GetVertexCount(); i++)
        sheet->SetParamVct2At(kZParamGeomUV, i, 0, {0.75f, 0.25f});
    // All vertices now have the same coordinates, and u = 0.75 is in the right half of the
    // picture, so the whole sheet turns blue.
    EXPECT_TRUE(IsNear(scene.Render().At(38, 16), {0, 0, 255}, 60));

    // So do those of a texture projector, also when it moves on.
    CZFullKS* frame = scene.MakeState({0, 0, 0});
    auto* projector = scene.framework.Add<CZTextureProjector>();
    projector->SetTarget(frame, sheet, kZProjectPlane);
    for (const bool moved : {false, true}) {
        // The order matters: the frame is moved, the projector then works out the coordinates from
        // it, and the render comes last. The same pixel is blue with the frame at 0 and red with
        // the frame at 5.
        frame->SetPositionX(moved ? 5.0f : 0.0f);
        projector->Update();
        EXPECT_TRUE(IsNear(scene.Render().At(38, 16), {moved ? 255 : 0, 0, moved ? 0 : 255}, 60)) << moved;
    }
}

// The left sheet takes a single colour from its picture, the right one a row of it, up to rounding. Their
// triangles are as small as pixels.
TEST(RTController, ShowsPicturesThatChangeInOneDirectionOrNone) {
    RTScene scene(64, 32);
    CZImage* image = scene.MakeImage("fields", {{1, 0, 0}, {0, 0, 1}, {1, 0, 0}, {0, 0, 1}});
    for (const bool isRow : {false, true}) {
        // The sheet is set up by hand, so that its coordinates are in place and declared as its
        // own before it is marked as loaded.
        auto* sheet = static_cast<CZMeshGrid*>(scene.framework->CreateDataMap(kZClassMeshGrid));
        scene.framework->AddDataMapToWorld(sheet, 0);
        sheet->SetUVMode(kZUVPerVertex);
        {
            // On the right sheet u runs from 0 to 1 as x goes from -5 to 5, while v is 0.5 or the
            // next larger float. Its triangles have almost no area in the picture, and those of
            // the left sheet have none, so a tracer can't divide by that area to find how much of
            // the picture a pixel covers.
            CZGeometryAccess access(sheet, kZGeomWriteUVs);
            for (int i = 0; i < sheet->GetVertexCount(); i++)
                sheet->SetVertexUV(i, {isRow ? sheet->GetPosition(i).x * 0.1f + 0.5f : 0.25f,
                                       isRow && i % 3 == 0 ? 0.50000006f : 0.5f});
        }
        sheet->SetOwnUVs(true);
        sheet->MarkLoaded();
        CZShape* shape = scene.AddShape(sheet, scene.MakeMaterial({1, 1, 1}), {isRow ? 15.0f : -15.0f, 0, 0});
        shape->GetMaterial()->SetLuminosity(1);
        shape->GetMaterial()->SetImageMap(image);
    }
    const CZPicture picture = scene.Render();
    for (int y = 13; y < 19; y++) {
        // Columns 14 to 19 lie on the left sheet, where u = 0.25 is red. Column 44 is x = -3 on
        // the right sheet, so u = -0.3 + 0.5 = 0.2, also red. Column 49 is x = 2, where u = 0.7 is
        // blue.
        for (const int x : {14, 17, 19, 44}) EXPECT_TRUE(IsNear(picture.At(x, y), {255, 0, 0}, 60)) << x;
        EXPECT_TRUE(IsNear(picture.At(49, y), {0, 0, 255}, 60));
    }
}

// The picture is projected along the side that the camera sees, and repeated at each pixel.
TEST(RTController, ShowsTheAverageOfFineStripes) {
    RTScene scene(32, 24);
    auto* block = scene.framework.Add<CZMeshCube>();
    block->SetParamFloat(kZParamCubeSizeX, 0, 20);
    block->SetParamFloat(kZParamCubeSizeY, 0, 10);
    block->SetParamFloat(kZParamCubeSizeZ, 0, 30);
    CZMaterial* material = scene.MakeMaterial({1, 1, 1});
    material->SetLuminosity(1);
    material->SetImageMap(scene.MakeImage("fields", {{1, 0, 0}, {1, 0, 0}, {0, 0, 1}, {0, 0, 1}}));
    material->GetPlacement().SetUVProjection(kZUVDominantAxis);
    material->GetPlacement().SetScale({1, 0.05f});
    material->GetPlacement().SetPosition({0, 0.25f});
    scene.AddShape(block, material, {0, 0, 0});
    const CZPicture picture = scene.Render();
    // Each pixel covers as much red as blue. Half the light of a channel is stored as 255 *
    // 0.5^(1/2.2) = 186. A pixel that took only one sample from the picture would be purely red or
    // blue and fail.
    for (const int x : {12, 16, 20}) EXPECT_TRUE(IsNear(picture.At(x, 12), {186, 0, 186}, 60)) << x;
}

// After a change of colour, only the tiles that show it are rendered again.
TEST(RTController, KeepsWhatAChangeDoesNotConcern) {
    // Without a background from the caller, the controller has to keep the old pixels itself. With
    // one, the unchanged pixels come from the caller. Both ways must give the same result.
    for (const bool withBackground : {false, true}) {
        RTScene scene(96, 64);
        scene.AddSun();
        scene.AddQuad({0, 0, -20}, 96, 64, {0.5f, 0.5f, 0.6f});
        CZShape* small = scene.AddShining({20, 10, 0}, 6, 6, {1, 0, 0});
        const CZPicture before = scene.Render();
        // This is a copy, so later renders don't change it, and it can be filled with gray further
        // down.
        std::vector<uint8_t> background(scene.controller.GetImage()->GetPixels(),
                                        scene.controller.GetImage()->GetPixels() + 96 * 64 * 3);

        small->GetMaterial()->SetActiveColor({0, 1, 0});
        const CZPicture after = scene.Render(withBackground ? background.data() : nullptr);
        EXPECT_FALSE(scene.imageDiscarded);
        const Difference difference = Compare(before, after, 0);
        // The quad covers columns 65 to 71 and rows 19 to 25; its tiles and their border are a little larger.
        EXPECT_GT(difference.count, 20);
        // The quad is 6 wide around (20, 10), and the picture's middle is (48, 32), which gives
        // columns from 48 + 20 - 3 = 65 and rows from 32 - 10 - 3 = 19.
        EXPECT_GE(difference.x0, 63);
        EXPECT_LE(difference.x1, 72);
        EXPECT_GE(difference.y0, 15);
        EXPECT_LE(difference.y1, 32);

        // When the quad is hidden, the wall behind it appears.
        small->SetFlag(kZObjectVisible, false);
        // The controller's own image may also serve as the background. Column 68 and row 22 are
        // the middle of the hidden quad, and column 20 in the same row shows plain wall for
        // comparison.
        const CZPicture without = scene.Render(scene.controller.GetImage()->GetPixels());
        EXPECT_TRUE(IsNear(without.At(68, 22), without.At(20, 22), 2));
        small->SetFlag(kZObjectVisible, true);
        EXPECT_EQ(Compare(after, scene.Render(), 1).count, 0) << "it is back";

        // Over a picture from the caller, too, only the change is drawn.
        std::fill(background.begin(), background.end(), uint8_t(127));
        small->GetMaterial()->SetActiveColor({0, 0, 1});
        const CZPicture onGray = scene.Render(background.data());
        // The exact gray shows that this pixel was taken from the caller's picture, neither traced
        // again nor copied from the previous render.
        EXPECT_TRUE(IsNear(onGray.At(20, 22), {127, 127, 127}, 0));
        EXPECT_GT(onGray.At(68, 22).b, 150);
    }
}

// A viewer chooses the background of each render. After a small change, this must be the last traced picture,
// not one drawn by OpenGL.
TEST(RTController, KeepsTheRestOfTheView) {
    RTScene scene(96, 64);
    scene.AddSun();
    scene.AddQuad({0, 0, -20}, 96, 64, {0.5f, 0.5f, 0.6f});
    CZShape* small = scene.AddShining({20, 10, 0}, 6, 6, {1, 0, 0});
    scene.camera->SetViewMode(kZViewRayTraced);
    CZViewer3D* viewer = scene.AddWindowlessViewer(96, 64);
    // The first frame is drawn with the old colour, so the change that follows concerns only a
    // small part of a picture that already exists.
    viewer->RenderFrame(0);
    small->GetMaterial()->SetActiveColor({0, 1, 0});
    for (int i = 0; i < 3; i++) viewer->RenderFrame(0);
    // The pixels are read back from the viewer's port, which has to be current for that. They are
    // compared with a picture from the scene's own controller, which hasn't rendered anything
    // before in this test.
    viewer->GetPort()->MakeCurrent();
    EXPECT_EQ(Compare(CZPicture::FromPort(viewer->GetPort()), scene.Render(), 8).count, 0);
}

// Shadows follow changes of the objects that cast them.
TEST(RTController, UpdatesShadows) {
    RTScene scene(64, 48);
    CZDirectionalLight* sun = scene.AddSun();
    CZOrientation slanted;
    // The light falls at 45 degrees, so a point of the cube at height z casts its shadow z units
    // to the left. The cube spans x from 0 to 8 and z from 5 to 13, and its shadow therefore x
    // from -13 to 3.
    slanted.PointAxisAt(2, {1, 0, 1});
    sun->GetKS()->SetOrientation(slanted);
    scene.AddQuad({0, 0, 0}, 64, 48, {1, 1, 1});
    CZShape* cube = scene.AddBox({0, -5, 5}, {8, 8, 8}, {1, 0, 0});
    // The first value renders and the second reads the same picture; declarators are evaluated
    // from left to right. Column 26 is x = -6 and row 26 is y = -2, a place on the floor beside
    // the cube but in its shadow. Column 60 is out of its reach.
    const int lit = scene.Render().At(60, 24).g, shadow = scene.GetPicture().At(26, 26).g;
    EXPECT_GT(lit, 100);
    EXPECT_LT(shadow, lit / 3);

    cube->SetFlag(kZObjectRenderFlag, false);
    EXPECT_NEAR(scene.Render().At(26, 26).g, lit, 2);
    cube->SetFlag(kZObjectRenderFlag, true);
    EXPECT_NEAR(scene.Render().At(26, 26).g, shadow, 2);
    cube->GetMaterial()->SetTransmission(0.6f);
    EXPECT_NEAR(scene.Render().At(26, 26).g, lit, 2) << "glass casts none";

    // Editing the mesh moves the shadow.
    cube->GetMaterial()->SetTransmission(0);
    {
        // The cube is solid again by now, as glass would cast no shadow to look for. Moving the
        // vertices by 14 takes it from y = -5 to 3 up to y = 9 to 17, so the shadow leaves row 26
        // (y = -2) and reaches row 12 (y = 12).
        auto mesh = static_cast<CZMeshSurface*>(cube->GetGeometry());
        CZGeometryAccess access(mesh, kZGeomWritePositions);
        for (int i = 0; i < mesh->GetVertexCount(); i++)
            mesh->SetVertexPosition(i, mesh->GetPosition(i) + CZVector3(0, 14, 0));
    }
    const CZPicture moved = scene.Render();
    EXPECT_NEAR(moved.At(26, 26).g, lit, 2);
    EXPECT_LT(moved.At(26, 12).g, lit / 3);
}

TEST(RTController, LetsLightThroughTheHolesInPictures) {
    RTScene scene(64, 48);
    RTScene::TurnSun(scene.AddSun(), 1);
    scene.AddQuad({0, 0, 0}, 64, 48, {1, 1, 1});
    CZMaterial* material = scene.AddQuad({0, 0, 10}, 16, 24, {1, 1, 1})->GetMaterial();
    material->SetImageMap(scene.MakeImage("hole", {{1, 1, 1, 0}, {1, 1, 1}, {1, 1, 1, 0}, {1, 1, 1}}));
    CZTexturePlacement& placement = material->GetPlacement();
    placement.SetUVProjection(kZUVPlanar);
    scene.world->GetSamplingSettings().m_rounds = 2;
    // Light is tested with and without several rounds, and the image must let it through in both
    // modes.
    for (const bool hasRounds : {false, true}) {
        scene.world->SetParamBool(kZParamWorldMultiPass, hasRounds);
        placement.SetTextureMode(kZPictureMultiplies);
        const CZPicture picture = scene.Render();
        // Column 18 is at x = -14, outside the sheet itself, which ends at x = -8. What it shows
        // is the floor where light arrives through the transparent half, and it should be as
        // bright as the open floor at column 60.
        EXPECT_NEAR(picture.At(18, 24).g, picture.At(60, 24).g, 10) << hasRounds;
        // Without the hole, the sheet's shadow lies there.
        placement.SetTextureMode(kZPictureBlends);
        EXPECT_LT(scene.Render().At(18, 24).g, picture.At(60, 24).g / 2) << hasRounds;
    }
}

// Another picture has other holes, also if only the render loads it.
TEST(RTController, MovesTheLightWithTheHoles) {
    RTScene scene(64, 48);
    RTScene::TurnSun(scene.AddSun(), 1);
    scene.AddQuad({0, 0, 0}, 64, 48, {1, 1, 1});
    CZShape* sheet = scene.AddQuad({0, 0, 10}, 16, 24, {1, 1, 1});
    const CZColor hole(1, 1, 1, 0), solid(1, 1, 1);
    for (const CZImage* source : {scene.MakeImage("left", {hole, solid, hole, solid}),
                                  scene.MakeImage("right", {solid, hole, solid, hole})}) {
        // The image gets only a path to its source and no pixels, so nothing is known about its
        // holes until the render loads it.
        auto* image = static_cast<CZImage*>(scene.framework->CreateDataMap(kZClassImage));
        scene.framework->AddDataMapToWorld(image, 0);
        image->SetBySource(true);
        image->SetSourcePath(source->GetSource());
        CZMaterial* material = scene.MakeMaterial(solid);
        material->SetImageMap(image);
        material->GetPlacement().SetUVProjection(kZUVPlanar);
        // The sheet stays and only its material is exchanged. In the second turn the controller
        // still has what it worked out for the left hole, and the exact comparison with a fresh
        // render shows whether any of it is left over.
        sheet->SetMaterial(material);
        EXPECT_EQ(scene.Render().Difference(scene.RenderAnew()), 0) << source->GetSource();
    }
}

// A bar across the middle of a window hardly darkens the room. A shutter darkens it according to the part of
// the window that it covers.
TEST(RTController, LetsTheSkyInThroughWindowsWithBars) {
    RTScene scene(32, 24);
    scene.world->SetParamBool(kZParamWorldEnvironment, true);
    // With the sun off, the light comes from the sky alone, which is a wide source. A narrow bar
    // then removes a little of it instead of casting a sharp shadow.
    scene.world->GetEnvironmentSettings().m_sunIntensity = 0;
    scene.world->GetEnvironmentSettings().m_skyIntensity = 100;
    scene.AddQuad({0, 0, 0}, 40, 40, {1, 1, 1});
    CZShape* window = scene.AddQuad({0, 0, 20}, 40, 40, {1, 1, 1});
    window->GetMaterial()->SetEmitterType(kZEmitterPortal);
    window->GetMaterial()->SetEmitterOn(true);
    window->GetMaterial()->SetEmitterSoftness(0);
    // Half a turn about the y axis makes the window face down, towards the floor below it.
    window->GetKS()->SetOrientation(CZOrientation::FromAngles({0, kZPi, 0}));
    scene.LookFrom({0, -55, 10}, {0, 0, 0});
    const int lit = scene.Render().At(16, 12).g;
    EXPECT_GT(lit, 30);
    // The bar is 2 wide under a window of 40 and so hides about 5 percent of it. The floor may
    // lose no more than a tenth of its brightness.
    CZShape* bar = scene.AddBox({-1, -20, 18}, {2, 40, 1}, {1, 1, 1});
    EXPECT_GT(scene.Render().At(16, 12).g, lit * 0.9f);
    bar->GetKS()->SetPosition({-20, -20, 18});
    // Scaled by 10, the bar is 20 wide and reaches from x = -20 to 0, half of the window. Half the
    // light gives a stored value of about 0.73 of the full one, which is between the two limits.
    // Scaled by 20, it covers the window completely.
    bar->GetKS()->SetScale({10, 1, 1});
    const int dim = scene.Render().At(16, 12).g;
    EXPECT_GT(dim, lit * 0.6f);
    EXPECT_LT(dim, lit * 0.85f);
    bar->GetKS()->SetScale({20, 1, 1});
    EXPECT_LT(scene.Render().At(16, 12).g, lit / 3);
}

// A new colour is shown even if a setting changes at the same time.
TEST(RTController, ShowsAColorThatChangesWithASetting) {
    RTScene scene(32, 24);
    CZShape* quad = scene.AddShining({0, 0, 0}, 30, 20, {1, 0, 0});
    EXPECT_GT(scene.Render().At(16, 12).r, 200);
    quad->GetMaterial()->SetActiveColor({0, 1, 0});
    scene.world->GetSamplingSettings().m_occlusionStrength = 0.5f;
    // The strength is written straight into the settings, so the test raises the change counter
    // itself. The controller then meets a changed setting and a changed colour in the same
    // synchronization.
    scene.world->GetSamplingSettings().m_changeCount++;
    EXPECT_LT(scene.Render().At(16, 12).r, 100);
}

// After several changes at once, the picture equals the one from a new controller.
TEST(RTController, ShowsSeveralChangesAtOnce) {
    struct Scene : RTScene {
        // The base class is constructed first, then the members below in their order, and the body
        // runs last. That is why the initializers can already add objects to the scene, and why
        // the body can turn the sun.
        Scene() : RTScene(96, 64) {
            framework->GetThreadingSettings()->workerThreads = 1;  // so that renders can stop within a pass
            world->SetParamLong(kZParamWorldAntiAliasing, 0, 1);
            AddQuad({0, 0, 0}, 90, 60, {0.7f, 0.7f, 0.6f});
            TurnSun(sun, 1);
        }
        CZDirectionalLight* sun = AddSun(20);
        CZShape* box = AddBox({-20, -10, 2}, {10, 10, 10}, {1, 0.3f, 0.2f});
        CZShape* quad = AddShining({25, 10, 5}, 6, 6, {0.2f, 0.3f, 1});
    };
    const struct {
        const char* name;
        // These are plain function pointers, which only lambdas without captures convert to. Each
        // case therefore gets what it needs from the scene that is passed in.
        void (*first)(Scene&);
        void (*second)(Scene&);
        bool isBegun = false;  // whether a render starts between the two
    } cases[] = {
        {"a mesh is edited and an object goes",
         [](Scene& scene) {
             auto* mesh = static_cast<CZMeshSurface*>(scene.quad->GetGeometry());
             CZGeometryAccess access(mesh, kZGeomWritePositions);
             for (int i = 0; i < mesh->GetVertexCount(); i++)
                 mesh->SetVertexPosition(i, mesh->GetPosition(i) * 3);
         },
         [](Scene& scene) { scene.box->SetFlag(kZObjectVisible, false); }},
        {"an object becomes glass and the page asks for a new picture",
         [](Scene& scene) { scene.box->GetMaterial()->SetTransmission(0.7f); },
         [](Scene& scene) { scene.controller.SetQualityMode(false, 0); }},
        {"the sun turns while edges are smoothed",
         [](Scene& scene) {
             scene.world->SetParamLong(kZParamWorldAntiAliasing, 0, 2);
             scene.Render();
         },
         [](Scene& scene) { scene.TurnSun(scene.sun, -1); }},
        {"glass becomes solid while the edges of what has moved are smoothed",
         [](Scene& scene) {
             scene.world->SetParamLong(kZParamWorldAntiAliasing, 0, 2);
             scene.box->GetMaterial()->SetTransmission(0.7f);
             scene.Render();
             scene.quad->GetKS()->SetPosition({20, -10, 5});
             // Starts with a budget of 0 and steps on until the samples for smoothing begin. The
             // loop compares states by order, so it relies on their being numbered in the order in
             // which a render passes through them. The check after it makes sure that the state
             // wasn't skipped.
             scene.Start(0);
             while (scene.controller.GetState() < kZRTStateAASamples) scene.controller.ContinueRender(0);
             EXPECT_EQ(scene.controller.GetState(), kZRTStateAASamples);
         },
         [](Scene& scene) { scene.box->GetMaterial()->SetTransmission(0); }},
        {"a colour changes and smoothing begins",
         [](Scene& scene) {
             scene.quad->GetMaterial()->SetActiveColor({1, 1, 0});
         },
         [](Scene& scene) { scene.world->SetParamLong(kZParamWorldAntiAliasing, 0, 2); }, true},
    };
    for (const auto& c : cases) {
        Scene scene;
        scene.Render();
        c.first(scene);
        // Here the first change is already being rendered when the second arrives. The unfinished
        // work must not be taken for a complete picture with the new colour.
        if (c.isBegun) {
            EXPECT_EQ(scene.Start(0), kZMoreWork);
        }
        c.second(scene);
        // The updated picture is stored before the scene is rendered anew, and the two must agree
        // exactly. Anything kept from the old scene by mistake would show as a difference.
        const CZPicture renewed = scene.Render();
        EXPECT_EQ(renewed.Difference(scene.RenderAnew()), 0) << c.name;
    }
}

// Moving an object far away enlarges the scene, so shadow rays must get longer.
TEST(RTController, FindsTheShadowOfWhatHasMovedFarAway) {
    RTScene scene(64, 48);
    scene.AddSun();
    scene.AddQuad({0, 0, 0}, 64, 48, {1, 1, 1});
    CZShape* cube = scene.AddBox({-4, -4, 5}, {8, 8, 8}, {1, 0, 0});
    const int lit = scene.Render().At(60, 24).g;
    // Only the height changes, so the shadow stays in the middle of the picture, but its caster is
    // now 5000 units above the floor. A shadow ray with the length that suited the old scene would
    // end before it.
    cube->GetKS()->SetPosition({-4, -4, 5000});
    EXPECT_LT(scene.Render().At(32, 24).g, lit / 3);
}

// Creates a light 10 units above the origin, marks it as loaded after its values are set, then
// adds it to the world and to the world's children. The pointer is returned so that a test can
// change the light later.
static CZPointLight* AddLamp(RTScene* scene) {
    auto lamp = static_cast<CZPointLight*>(scene->framework->CreateObject(kZClassPointLight));
    lamp->SetKS(scene->MakeState({0, 0, 10}));
    lamp->SetRadius(20);
    lamp->MarkLoaded();
    scene->framework->AddObjectToCurrentWorld(lamp);
    scene->world->AddChild(lamp);
    return lamp;
}

// Indirect light is updated when its source changes, even if the camera moves at the same time.
TEST(RTController, RenewsIndirectLightWhileTheCameraMoves) {
    RTScene scene(48, 36);
    scene.world->GetLightTracingSettings().m_enabled = true;
    scene.AddQuad({0, 0, 0}, 48, 36, {1, 1, 1});
    CZPointLight* lamp = AddLamp(&scene);
    EXPECT_GT(GetBrightness(scene.Render()), 20);

    lamp->SetIntensity(0);
    scene.camera->GetKS()->SetPositionX(1);
    // With the lamp at 0, only light kept from the previous render could brighten the floor. The
    // moved camera makes the picture new in any case, which must not hide that the indirect light
    // is out of date.
    EXPECT_EQ(GetBrightness(scene.Render()), 0);
}

// A step can end between two photons of the same light, which doesn't change the picture.
TEST(RTController, EndsAStepAmongThePhotonsOfALight) {
    RTScene scene(48, 36);
    scene.world->GetLightTracingSettings().m_enabled = true;
    scene.AddQuad({0, 0, 0}, 48, 36, {1, 0, 0});
    AddLamp(&scene);
    scene.Start(0);
    while (scene.controller.GetState() < kZRTStateLightTracing) scene.controller.ContinueRender(0);
    // There is one light, and a further step with a budget of 0 leaves the controller in the same
    // state. The step has thus ended before the photons of that light were finished, and the next
    // one has to go on from there.
    scene.controller.ContinueRender(0);
    EXPECT_EQ(scene.controller.GetState(), kZRTStateLightTracing);
    while (scene.controller.ContinueRender(0) == kZMoreWork) {
    }
    // Repeating or leaving out photons at the border of a step would change the light on the
    // floor, so the picture from many small steps must equal the fresh one exactly.
    EXPECT_EQ(scene.GetPicture().Difference(scene.RenderAnew(), 0), 0);
}

// A scene with dimmed lights stays visible with the default tone mapper.
TEST(RTController, KeepsDimScenesVisible) {
    int brightness[2];
    for (int dim = 0; dim < 2; dim++) {
        RTScene scene(64, 48);
        scene.world->GetToneMapSettings().m_operator = 1;
        scene.camera->SetBackgroundColor({0.2f, 0.4f, 0.6f});
        // The second scene has a tenth of the light. It should look darker than the first, but by
        // much less than the light itself, which the limits at the end of the test check.
        scene.AddSun(dim ? 4 : 40);
        scene.AddQuad({0, 2, 0}, 64, 44, {0.8f, 0.8f, 0.8f});
        scene.AddQuad({0, 0, 5}, 20, 20, {0.2f, 0.2f, 0.2f});
        brightness[dim] = GetBrightness(scene.Render());
        // The quad covers y from -20 to 24, so row 46 at y = -22 shows the background. Its colour
        // is 0.2, 0.4 and 0.6 times 255, which means that the tone mapper leaves it alone.
        EXPECT_TRUE(IsNear(scene.GetPicture().At(30, 46), {51, 102, 153}, 1))
            << "the background stays as it is";
    }
    EXPECT_GT(brightness[0], 60);
    EXPECT_LT(brightness[1], brightness[0]);
    EXPECT_GT(brightness[1], 15);
}

// Rounding puts half of the points on a surface slightly below it. They mustn't lie in its shade. What lies
// close behind glass stays visible.
TEST(RTController, RendersTheSameFarFromTheOrigin) {
    CZPicture pictures[2];
    for (const bool isFar : {false, true}) {
        // Just below 4096, neighbouring floats are about 0.00024 apart. The glass further down
        // lies 0.0012 in front of the red quad, only some five steps, so an offset against false
        // shadows that is too large would skip the quad.
        const CZVector3 place(0, 0, isFar ? 4000.0f : 0.0f);
        RTScene scene(64, 48);
        scene.world->GetSamplingSettings().m_multiPass = true;
        scene.world->GetSamplingSettings().m_rounds = 4;
        scene.AddSun(20);
        CZShape* box = scene.AddBox(place, {20, 20, 20}, {1, 1, 1});
        // Turned about three axes, the faces of the box aren't aligned with the coordinates, so
        // points computed on them are rounded to either side of the surface.
        box->GetKS()->SetOrientation(CZOrientation::FromAngles({0.5f, 0.6f, 0.3f}));
        scene.AddQuad(place + CZVector3(-20, 0, 0), 10, 10, {1, 0, 0});
        CZShape* glass = scene.AddQuad(place + CZVector3(-20, 0, 0.0012f), 10, 10, {1, 1, 1});
        glass->GetMaterial()->SetTransmission(0.9f);
        // The camera moves along with the objects and stays 100 units in front of them, so both
        // pictures should show the same view.
        scene.camera->GetKS()->SetPosition(place + CZVector3(0, 0, 100));
        pictures[isFar] = scene.Render();
    }
    EXPECT_LT(pictures[0].Difference(pictures[1], 5), 0.01);
}

// A locked tone mapper gives a series of pictures the same brightness, even if another view stores other
// parameters in the world meanwhile.
TEST(RTController, KeepsALockedToneMapper) {
    RTScene scene(48, 36);
    scene.world->GetToneMapSettings().m_operator = 1;
    scene.AddSun();
    scene.AddQuad({0, 0, 0}, 40, 30, {0.8f, 0.8f, 0.8f});
    scene.Bind();
    // The tone mapper is computed from the scene, so the controller is bound and synchronized
    // first. The largest budget lets the computation finish in one call.
    scene.controller.SyncWithScene(&scene.imageDiscarded);
    ASSERT_EQ(scene.controller.ComputeAndLockToneMapper(0xFFFFFFFF), kZDone);
    const CZPicture first = scene.Render();
    // Stands for another view that stores its own result in the world. A controller that read this
    // value again would give a picture of a different brightness.
    scene.world->GetToneMapSettings().m_storedScale *= 0.5f;
    scene.controller.SetQualityMode(true, 1);
    EXPECT_EQ(Compare(first, scene.Render()).count, 0);
}

// Any number of workers gives the same picture.
TEST(RTController, RendersTheSameWithAnyNumberOfWorkers) {
    for (const bool multiPass : {false, true}) {
        CZPicture pictures[2];
        for (int i = 0; i < 2; i++) {
            RTScene scene(64, 48);
            // The number of hardware threads is set as well, so that the eight workers don't
            // depend on the machine that runs the test.
            scene.framework->GetThreadingSettings()->hardwareThreads = 8;
            scene.framework->GetThreadingSettings()->workerThreads = i ? 8 : 1;
            scene.world->GetLightTracingSettings().m_enabled = true;
            scene.world->GetLightTracingSettings().m_lightPaths = 1000;
            scene.world->GetSamplingSettings().m_multiPass = multiPass;
            scene.world->GetSamplingSettings().m_rounds = 8;
            scene.AddSun();
            scene.AddQuad({0, 0, 0}, 60, 40, {0.8f, 0.8f, 0.8f});
            scene.AddBox({-10, -5, 5}, {10, 10, 10}, {1, 0.5f, 0})->GetMaterial()->SetRoughness(0.1f);
            pictures[i] = scene.Render();
        }
        // A single pass must give practically the same picture. With several rounds, larger
        // differences in a small share are accepted.
        EXPECT_LT(pictures[0].Difference(pictures[1], multiPass ? 12 : 1), multiPass ? 0.02 : 1e-9)
            << multiPass;
    }
}

// Any part of the scene may be deleted between two steps.
TEST(RTController, StopsWhenTheSceneGoes) {
    RTScene scene(64, 48);
    scene.world->GetSamplingSettings().m_multiPass = true;
    auto light = scene.AddSun();
    CZShape* quad = scene.AddQuad({0, 0, 0}, 60, 40, {0.8f, 0.8f, 0.8f});
    CZShape* other = scene.AddShining({0, 0, 4}, 20, 20, {1, 1, 0});
    other->GetMaterial()->SetEmitterType(kZEmitterLight);
    other->GetMaterial()->SetEmitterOn(true);

    // Starts a render with a budget of 0, changes the scene, and expects the next step to stop the render.
    auto expectStop = [&](const char* what, auto&& change) {
        // A failed assertion leaves only this lambda, not the whole test. The budget of 0 keeps
        // the render unfinished, so that the change falls between two steps.
        ASSERT_EQ(scene.Start(0), kZMoreWork) << what;
        change();
        EXPECT_EQ(scene.controller.ContinueRender(0), kZFailed) << what;
        EXPECT_EQ(scene.controller.GetState(), kZRTStateStopped) << what;
        // Completes a picture of the changed scene, so that the next case starts from a finished
        // render and not from a stopped one.
        scene.Render();
    };
    expectStop("geometry", [&] { quad->SetGeometry(scene.MakeQuadMesh(10, 10)); });
    expectStop("topology", [&] {
        // The mesh object stays the same and only its contents are replaced, so comparing pointers
        // wouldn't reveal the change. A step that went on would use triangle numbers that no
        // longer exist.
        auto mesh = static_cast<CZMeshSurface*>(quad->GetGeometry());
        mesh->Clear();
        BuildMesh(mesh, {{0, 0, 0}, {9, 0, 0}, {9, 9, 0}}, {{{0, 1, 2}}});
    });
    expectStop("emitter", [&] { scene.framework->DeleteObject(other, false); });
    expectStop("light", [&] { scene.framework->DeleteObject(light, false); });
    expectStop("object", [&] { scene.framework->DeleteObject(quad, false); });
    scene.AddQuad({0, 0, 0}, 60, 40, {0.8f, 0.8f, 0.8f});
    ASSERT_EQ(scene.Start(0), kZMoreWork);
    // The floor was added again because the cases above have deleted the objects that they used.
    // The camera goes last, as no further render is possible without it.
    scene.framework->DeleteObject(scene.camera, false);
    EXPECT_EQ(scene.controller.ContinueRender(0), kZFailed);
}

// The records of a world in a stream can contain any numbers.
TEST(RTController, RendersWithDamagedSettings) {
    const float kNaN = std::numeric_limits<float>::quiet_NaN(), kInf = std::numeric_limits<float>::infinity();
    for (const float number : {kNaN, kInf, -kInf, 0.0f, -1e30f, 1e38f}) {
        for (const uint32_t count : {0u, 7u, 0xFFFFFFFFu, 0x80000000u}) {
            // A picture of 9 by 9 pixels keeps the 6 * 4 = 24 renders short.
            RTScene scene(9, 9);
            CZRTRenderSettings& render = scene.world->GetRenderSettings();
            render.m_transmissionDepth = render.m_reflectionDepth = render.m_antiAliasingMode = count;
            render.m_samplesPerPixel = count == 0xFFFFFFFFu ? 7 : count;
            render.m_renderDistance = render.m_antiAliasingThreshold = render.m_brightShare = number;
            CZRTSamplingSettings& sampling = scene.world->GetSamplingSettings();
            sampling.m_multiPass = true;
            // The highest number of rounds would take too long.
            sampling.m_rounds = count > 7 ? 4 : count;
            sampling.m_lightSamples = sampling.m_occlusionSamples = sampling.m_reflectionSamples = count;
            sampling.m_occlusionSetting = sampling.m_blendRounds = count;
            sampling.m_defaultLightSize = sampling.m_occlusionDistance = sampling.m_occlusionStrength =
                sampling.m_scale = number;
            CZRTLightTracingSettings& light = scene.world->GetLightTracingSettings();
            light.m_enabled = true;
            light.m_lightPaths = std::min(count, 1000u);
            light.m_bounces = count;
            // Larger numbers, including infinity, become 0.1. Not-a-number passes through, because
            // std::min returns its first argument when the comparison is false, and so do zero and
            // the negative numbers.
            light.m_resolution = std::min(number, 0.1f);
            light.m_colorShare = light.m_brightness = number;
            CZRTToneMapSettings& toneMap = scene.world->GetToneMapSettings();
            toneMap.m_operator = count;
            toneMap.m_exposure = toneMap.m_contrast = toneMap.m_toeEnd = toneMap.m_toeStrength = number;
            scene.world->SetParamFloat(kZParamWorldSceneRadius, 0, number);
            scene.AddSun();
            scene.AddShining({0, 0, 0}, 6, 6, {1, 1, 1});
            scene.Render();
            // The colours don't matter here. The render has to come to its end with these numbers,
            // instead of failing or going round in circles.
            EXPECT_EQ(scene.controller.GetState(), kZRTStateFinished) << number << ", " << count;
        }
    }
    RTScene scene(9, 9);
    // Damaged settings are tolerated, but a camera without a usable position isn't: the start
    // fails, both with a position that isn't a number and with no position at all.
    scene.camera->GetKS()->SetPositionX(kNaN);
    EXPECT_EQ(scene.Start(), kZFailed) << "there is nothing to see from nowhere";
    scene.camera->SetKS(nullptr);
    EXPECT_EQ(scene.Start(), kZFailed);
}

// A closed room receives light through its portal.
TEST(RTController, LightsARoomThroughAPortal) {
    int brightness[2];
    for (int on = 0; on < 2; on++) {
        RTScene scene(48, 36);
        scene.world->GetLightTracingSettings().m_enabled = true;
        scene.world->GetEnvironmentSettings().m_enabled = on != 0;
        scene.world->GetEnvironmentSettings().m_sunAzimuth = -90;
        // The environment's settings are complete at this point, and are applied before the walls
        // are added and anything is rendered.
        scene.world->ApplyEmitterLighting();
        scene.world->GetToneMapSettings().m_exposure = -6;

        // Six walls face inwards. The one on the side of the sun is the portal.
        auto addWall = [&](const CZVector3& towards, const CZColor& color) {
            // The wall stands 20 units from the middle, opposite to the direction it faces. For
            // (-1, 0, 0) it is at x = 20 and looks back into the room. With sides of 40, six such
            // walls close a cube without gaps.
            CZShape* wall = scene.AddQuad(towards * -20, 40, 40, color);
            CZOrientation orientation;
            orientation.PointAxisAt(2, towards);
            wall->GetKS()->SetOrientation(orientation);
            return wall;
        };
        for (const CZVector3& towards : {CZVector3(-1, 0, 0), CZVector3(0, 1, 0), CZVector3(0, -1, 0),
                                         CZVector3(0, 0, 1), CZVector3(0, 0, -1)})
            addWall(towards, {0.8f, 0.8f, 0.8f});
        CZMaterial* portal = addWall({1, 0, 0}, {1, 1, 1})->GetMaterial();
        portal->SetEmitterSoftness(0.01f);
        portal->SetEmitterOn(true);
        portal->SetEmitterType(kZEmitterPortal);
        // The camera is 5 units in front of the portal and looks away from it. What it sees are
        // the other walls, so the brightness measures the light that has come in and not the
        // portal itself.
        scene.LookFrom({-15, 0, 0}, {0, 0, -3});
        brightness[on] = GetBrightness(scene.Render());
    }
    // With the environment off, the room must be black. This also shows that the brightness in the
    // other case comes through the portal and from no other source.
    EXPECT_EQ(brightness[0], 0);
    EXPECT_GT(brightness[1], 20);
}
