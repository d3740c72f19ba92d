// The pictures of a scene in a window, on a page, and in exported files.
#include <algorithm>
#include <functional>
#include <gtest/gtest.h>
#include <optional>

#include "behavior/event_dispatcher.h"
#include "core/byte_streams.h"
#include "core/rect.h"
#include "core/status.h"
#include "entity/clock.h"
#include "framework/framework.h"
#include "framework/offscreen_viewer.h"
#include "framework/stub_processor.h"
#include "framework/update_scheduler.h"
#include "framework/viewer_set.h"
#include "geometry/mesh_fixture.h"
#include "geometry/mesh_primitives.h"
#include "image/image_buffer.h"
#include "image/text_image.h"
#include "material/image.h"
#include "material/material.h"
#include "material/text_map.h"
#include "modelling/text_geometry.h"
#include "platform/gdi.h"
#include "platform/message_loop.h"
#include "platform/system_info.h"
#include "raytracer/rt_controller.h"
#include "scene/camera.h"
#include "scene/clip_box.h"
#include "scene/draw_helpers.h"
#include "scene/full_ks.h"
#include "scene/image_object.h"
#include "scene/light_source_info.h"
#include "scene/lights.h"
#include "scene/selection_info.h"
#include "scene/shape.h"
#include "scene/universe.h"
#include "scene/world.h"
#include "support/host_stubs.h"
#include "support/memory_ostream.h"
#include "support/near.h"
#include "support/user_drag.h"
#include "support/viewer_scene.h"

namespace {

// Draws small scenes through windowed, windowless and offscreen viewers and compares pixels with
// values worked out by hand. The fixture's ViewerScene supplies the framework, world and camera;
// the helpers fill the scene, and a test then draws it with scene.Draw, or with RenderFrame and
// Paint where the single frames matter. In the usual view of 64 x 48 pixels one unit is one pixel,
// with the origin in the middle and rows counted downwards, so the point (-8, 6) lies at pixel
// (24, 18). Viewers that a test creates itself must be removed, detached and released before they
// go out of scope.
const CZColor kGround(0.2f, 0.4f, 0.6f, 1);
// The bytes of kGround: 0.2 * 255 = 51, 0.4 * 255 = 102 and 0.6 * 255 = 153. Both constants must
// change together, since tests count pixels of exactly this colour.
const CZPixel kGroundPixel{51, 102, 153};

CZPixel ToPixel(const CZColor& color) {
    // Clamps first, because sums of material colours can exceed 1, and then rounds to the nearest
    // byte: 0.5 gives 127.5 + 0.5 = 128.
    auto channel = [](float value) { return int(std::clamp(value, 0.0f, 1.0f) * 255 + 0.5f); };
    return {channel(color.r), channel(color.g), channel(color.b)};
}

// The colour of a surface that faces the light and the camera.
CZColor GetLitColor(const CZMaterial& material) {
    // The sum isn't clamped here. A test may still multiply it by a picture's colour, and ToPixel
    // limits the product afterwards.
    CZColor color;
    for (int i = 0; i < 3; i++)
        color[i] = material.GetEmissive()[i] + material.GetDiffuse()[i] + material.GetSpecular()[i];
    return color;
}

// Adds a quad of 32 x 24 units in the middle of the view, with a picture of four coloured fields.
CZShape* AddTexturedQuad(ViewerScene& scene) {
    // The fields are listed from the lower left to the upper right: red and green below, blue and
    // white above.
    CZImage* image = scene.MakeImage("fields", {{1, 0, 0, 1}, {0, 1, 0, 1}, {0, 0, 1, 1}, {1, 1, 1, 1}});
    CZShape* quad = scene.AddQuad({0, 0, 0}, 32, 24, {1, 1, 1, 1});
    quad->GetMaterial()->SetImageMap(image);
    CZTexturePlacement& placement = quad->GetMaterial()->GetPlacement();
    // Without smoothing and smaller copies of the picture, the four fields keep their plain
    // colours up to their borders, so one pixel from each is enough for a comparison.
    placement.SetSmooth(false);
    placement.SetMipMapped(false);
    placement.SetUVProjection(kZUVBoxByExtents);
    return quad;
}

// The place is given in fractions of the view: {0.5, 0.5} is its middle and {1, 1} a corner. The
// image can also be a text map, which is how AddLabel puts its letters on the screen.
void AddScreenPicture(ViewerScene& scene, CZImageMap* image, const CZVector2& place) {
    auto object = static_cast<CZImageObject*>(scene.framework->CreateObject(kZClassImageObject));
    object->SetKS(scene.MakeState({0, 0, 0}));
    object->SetImage(image);
    object->SetParamVct2(kZParamImageScreenPosition, 0, place);
    object->MarkLoaded();
    scene.framework->AddObjectToCurrentWorld(object);
    scene.world->AddChild(object);
}

// The letters are magenta, a colour that no other object has in the tests that count it, so the
// number of such pixels tells how much of the label is visible. The text is returned for tests
// that change it later.
CZ2DText* AddLabel(ViewerScene& scene, const CZVector2& place, int size) {
    auto text = static_cast<CZ2DText*>(scene.framework->CreateDataMap(kZClass2DText));
    scene.framework->AddDataMapToWorld(text, 0);
    text->SetParamString(kZParamTextMapText, 0, "HI");
    text->SetParamLong(kZParamTextMapSize, 0, size);
    text->SetParamColor(kZParamTextMapColor, 0, {1, 0, 1, 1});
    text->MarkLoaded();
    AddScreenPicture(scene, text, place);
    return text;
}

// GoogleTest creates a new fixture for each test, so a test may change the camera, the world or
// the framework's settings without affecting the others.
class Viewer3D : public testing::Test {
protected:
    Viewer3D() { scene.camera->SetBackgroundColor(kGround); }
    // The present contents of a window of 64 x 48 pixels.
    static CZPicture LookAtWindow(const CZViewer3D* viewer) {
        HDC dc = GetDC(viewer->GetWindow());
        CZPicture picture = CZPicture::FromDC(dc, 64, 48);
        ReleaseDC(viewer->GetWindow(), dc);
        return picture;
    }

    ViewerScene scene;
};

// A drag whose guides cover the whole view.
class CoveringDrag : public StubProcessor {
public:
    // Being interactive makes it count as a drag. It gets no log, so its updates leave no trace.
    CoveringDrag() : StubProcessor("drag", nullptr) { interactive = true; }
    void DrawGizmo(const CZCameraOptions& options, IZGraphPort3D* port) override {
        ZDrawScreenRect(port, -1, -1, 1, 1, 3, false, true, {}, {1, 0, 0, 1});
    }
};

}  // namespace

// ---- The picture of a scene

TEST_F(Viewer3D, ShowsALitTexturedSurfaceInEveryKindOfView) {
    // Compares the same scene in a windowless view, a window and an export of twice the size. The
    // quad covers columns 16 to 47 and rows 12 to 35, and each sampled pixel lies in the middle of
    // one field.
    CZShape* quad = AddTexturedQuad(scene);
    scene.AddLight();
    CZColor lit = GetLitColor(*quad->GetMaterial());
    // The light's effect is multiplied by the field's colour before it is clamped, as a bright
    // material may exceed 1 in a channel.
    auto field = [&](float r, float g, float b) { return ToPixel({lit.r * r, lit.g * g, lit.b * b, 1}); };
    auto check = [&](const CZPicture& picture, int scale) {
        // The first field is the lower left one.
        EXPECT_TRUE(IsNear(picture.At(24 * scale, 30 * scale), field(1, 0, 0), 3));
        EXPECT_TRUE(IsNear(picture.At(40 * scale, 30 * scale), field(0, 1, 0), 3));
        EXPECT_TRUE(IsNear(picture.At(24 * scale, 18 * scale), field(0, 0, 1), 3));
        EXPECT_TRUE(IsNear(picture.At(40 * scale, 18 * scale), field(1, 1, 1), 3));
        // At scale 1 this is 3072 - 768 = 2304 pixels, at scale 2 four times as many. The exact
        // count also shows that the quad's edges fall between pixels and that nothing else is
        // drawn on the ground.
        EXPECT_EQ(picture.Count(kGroundPixel), (64 * 48 - 32 * 24) * scale * scale);
    };

    CZViewer3D* page = scene.AddWindowlessViewer(64, 48);
    CZPicture onPage = scene.Draw(page);
    check(onPage, 1);
    CZViewer3D* window = scene.AddWindowedViewer(64, 48);
    CZPicture inWindow = scene.Draw(window);
    check(inWindow, 1);
    EXPECT_EQ(inWindow.Difference(onPage), 0);

    // Export a larger picture, which must not change the view on the page.
    CZOffscreenViewer* exported = scene.framework->GetViewerSet()->GetOffscreenViewer();
    scene.framework->GetViewerSet()->SetViewerCamera(exported, scene.camera);
    // The size of 128 x 96 is twice that of the page's view, so the same camera shows the same
    // part of the scene and check can use scale 2.
    ASSERT_EQ(exported->AttachBeside(page->GetPort(), 128, 96), kZDone);
    check(scene.Draw(exported), 2);
    exported->Detach();
    EXPECT_EQ(scene.Draw(page).Difference(onPage), 0);
}

TEST_F(Viewer3D, DrawsWithProgramsAsWithoutThem) {
    AddTexturedQuad(scene);
    scene.AddLight();
    // This viewer is added before an adapter is named, and serves as the reference for the one
    // that draws with shader programs.
    CZPicture fixed = scene.Draw(scene.AddWindowedViewer(64, 48, true));
    // The name matters while the viewer is created, when it chooses its pipeline. It is reset
    // right afterwards, so that viewers added later don't pick it up.
    SetDisplayAdapter("PCI\\VEN_10DE&DEV_1234");
    CZViewer3D* viewer = scene.AddWindowedViewer(64, 48, true);
    SetDisplayAdapter(nullptr);
    EXPECT_TRUE(viewer->GetPort()->UsesShaderPipeline());
    EXPECT_EQ(scene.Draw(viewer).Difference(fixed, 6), 0) << "highlights lie on the picture or under it";
}

// A scene can be exported from a window that draws it with the graphics card.
TEST_F(Viewer3D, ExportsPicturesBesideItsWindow) {
    // The export has the window's size, so pixels can be compared one by one. All positions below
    // are worked out for 64 x 48 and multiplied by this scale.
    constexpr int kScale = 4;
    CZShape* fields = AddTexturedQuad(scene);
    // Moves the middle of the quad from column 32 to 18, which makes room for the tilted square.
    // The fields' middles are now at columns 10 and 26.
    fields->GetKS()->SetPosition({-14, 0, 0});
    scene.AddLight();
    CZShape* tilted = scene.AddQuad({18, 8, 0}, 10, 10, {1, 1, 0, 1});
    // A flat material ignores the light, so every pixel inside the square is plain yellow, and
    // those that are neither yellow nor ground must lie on an edge.
    tilted->GetMaterial()->SetLightingModel(kZModelFlat);
    tilted->GetKS()->SetOrientation(CZOrientation::FromAngles({0, 0, 0.3f}));

    AddLabel(scene, {0.65f, 0.3f}, 24);

    SetDisplayAdapter("PCI\\VEN_10DE&DEV_1234");
    CZViewer3D* viewer = scene.AddWindowedViewer(64 * kScale, 48 * kScale, true);
    SetDisplayAdapter(nullptr);
    ASSERT_TRUE(viewer->GetPort()->UsesShaderPipeline());
    CZPicture before = scene.Draw(viewer);

    CZOffscreenViewer* exported = scene.framework->GetViewerSet()->GetOffscreenViewer();
    scene.framework->GetViewerSet()->SetViewerCamera(exported, scene.camera);
    ASSERT_EQ(exported->AttachBeside(viewer->GetPort(), 64 * kScale, 48 * kScale), kZDone);
    // The higher quality asks for smoothed edges, which the pixels counted below must show.
    CZPicture picture = scene.Draw(exported, 2);
    exported->Detach();

    for (int x : {10, 26}) {
        for (int y : {18, 30}) {
            EXPECT_TRUE(IsNear(picture.At(x * kScale, y * kScale), before.At(x * kScale, y * kScale), 6));
        }
    }
    // The tolerance of 60 also accepts pixels on the smoothed borders of the letters.
    EXPECT_GT(picture.Count({255, 0, 255}, 60), 100) << "the text in its colour";
    int mixed = 0;  // pixels on the edges of the tilted square
    // The middle of the square is at column 32 + 18 = 50 and row 24 - 8 = 16. Tilted by 0.3, it
    // reaches 5 * (0.955 + 0.296), or about 6.3, to each side, so columns 43 to 56 and rows 9 to
    // 22 contain it.
    for (int y = 9 * kScale; y < 23 * kScale; y++) {
        for (int x = 43 * kScale; x < 57 * kScale; x++) {
            mixed +=
                !IsNear(picture.At(x, y), {255, 255, 0}, 20) && !IsNear(picture.At(x, y), kGroundPixel, 20);
        }
    }
    // The outline is 4 * 10 * 4 = 160 pixels long, and at least half as many pixels must be mixed.
    // Without smoothing there would be none.
    EXPECT_GT(mixed, 4 * 10 * kScale / 2);
    // The export draws the same textures beside the window's port. If detaching it freed what the
    // window still uses, this picture would differ.
    EXPECT_EQ(scene.Draw(viewer).Difference(before), 0) << "its textures are still there";
}

TEST_F(Viewer3D, LetsThePageShowThroughItsBackground) {
    // A grey background makes a mistake visible: where the page should show through, grey would
    // appear in place of the page's green.
    scene.camera->SetBackgroundColor({0.5f, 0.5f, 0.5f, 1});
    scene.AddQuad({0, 0, 0}, 32, 24, {1, 0, 0, 1});
    CZViewer3D* viewer = scene.AddWindowlessViewer(64, 48);
    HDC page = CreateCompatibleDC(nullptr);
    HBITMAP bitmap = CreateBitmap(140, 100, 1, 32, nullptr);
    HGDIOBJ previous = SelectObject(page, bitmap);
    HBRUSH green = CreateSolidBrush(RGB(0, 255, 0));
    // The view grows and then shrinks again, so buffers left over from another size would spoil
    // the second or third round.
    for (int scale : {1, 2, 1}) {
        viewer->Resize(64 * scale, 48 * scale);
        const RECT all{0, 0, 140, 100};
        FillRect(page, &all, green);
        viewer->RenderFrame(0);
        // The rectangle's y counts from the bottom of the page, whose height of 100 is passed for
        // this. At scale 1 the view covers rows 48 to 95, so its middle is at row 96 - 24 = 72,
        // where red is expected below.
        viewer->PresentToDC(page, 100, {10, 4, 64 * scale, 48 * scale});
        CZPicture picture = CZPicture::FromDC(page, 140, 100);
        EXPECT_EQ(picture.Count({255, 0, 0}), 32 * 24 * scale * scale);
        // Every pixel is either the quad or untouched page. At scale 1 that is 768 red and 14000 -
        // 768 = 13232 green ones, which leaves none for the grey background or for a blended edge.
        EXPECT_EQ(picture.Count({0, 255, 0}), 140 * 100 - 32 * 24 * scale * scale);
        EXPECT_TRUE(IsNear(picture.At(10 + 32 * scale, 96 - 24 * scale), {255, 0, 0}));
        // The quad begins at column 16 and row 12 of the view, so the first point is just inside
        // it, and the next one two columns to its left.
        EXPECT_TRUE(viewer->IsPointOpaque({17 * scale, 13 * scale}));
        EXPECT_FALSE(viewer->IsPointOpaque({14 * scale, 13 * scale}));
    }
    DeleteObject(green);
    // GDI doesn't delete a bitmap while it is selected into a device context, so the previous one
    // goes back first.
    SelectObject(page, previous);
    DeleteObject(bitmap);
    DeleteDC(page);
}

TEST_F(Viewer3D, ShowsOneWorldOnly) {
    // The quad fills the view, so one count is enough to tell whether this world is shown.
    scene.AddQuad({0, 0, 0}, 64, 48, {1, 0, 0, 1});
    CZViewer3D* viewer = scene.AddWindowlessViewer(64, 48);
    EXPECT_EQ(scene.Draw(viewer).Count({255, 0, 0}), 64 * 48);
    // An index below zero or past the end gives null, which callers can rely on.
    EXPECT_EQ(viewer->GetObject(-1), nullptr);
    EXPECT_EQ(viewer->GetObject(viewer->GetObjectCount()), nullptr);

    // The view shows the world added last, and this one is empty. It lives on the stack, so it
    // must be taken out of the universe before the test ends.
    CZWorld second;
    scene.framework->GetUniverse()->AddWorld(&second);
    EXPECT_EQ(scene.Draw(viewer).Count(kGroundPixel), 64 * 48);
    scene.framework->GetUniverse()->RemoveWorld(&second);

    // A viewer whose camera was deleted draws nothing.
    scene.framework->DeleteWorld(0);
    EXPECT_EQ(viewer->GetCamera(), nullptr);
    EXPECT_EQ(viewer->GetObjectCount(), 0);
    EXPECT_EQ(viewer->GetObject(0), nullptr);
    EXPECT_FALSE(viewer->IsReadyToDraw());
    // Drawing must also be harmless without a camera, since a viewer can outlive the world it
    // showed. The scene's own pointers into that world must not be used from here on.
    viewer->RenderFrame(0);
}

TEST_F(Viewer3D, LaysTransparentObjectsOverWhatIsBehindThem) {
    struct Case {
        float transmission;
        bool isPrint;
        CZPixel expected;
    };
    // The front lets the given share of what is behind it through. With 0.4, red keeps 0.6 * 255 =
    // 153 and green adds 0.4 * 255 = 102. On a print the front is left out at 0.5, whereas a view
    // still blends it to 128 and 128.
    const Case cases[] = {
        {0, false, {255, 0, 0}},      {0.5f, false, {128, 128, 0}},
        {0.985f, false, {4, 251, 0}}, {0.995f, false, {0, 255, 0}},
        {0.4f, true, {153, 102, 0}},  {0.5f, true, {0, 255, 0}},  // too faint for a print
    };
    scene.AddQuad({0, 0, 0}, 64, 48, {0, 1, 0, 1});
    // The camera looks from positive z, so the quad at z 10 lies in front of the one at 0.
    CZShape* front = scene.AddQuad({0, 0, 10}, 64, 48, {1, 0, 0, 1});
    CZViewer3D* viewer = scene.AddWindowlessViewer(16, 12);
    CZOffscreenViewer* print = scene.framework->GetViewerSet()->GetOffscreenViewer();
    scene.framework->GetViewerSet()->SetViewerCamera(print, scene.camera);
    // Attached without a port beside it, so that the print doesn't depend on the viewer.
    ASSERT_EQ(print->AttachBeside(nullptr, 16, 12), kZDone);
    for (const Case& c : cases) {
        SCOPED_TRACE(testing::Message() << c.transmission << (c.isPrint ? " on a print" : ""));
        front->GetMaterial()->SetTransmission(c.transmission);
        // The rule must hold in both modes: c.expected doesn't depend on the mode, and the trace
        // names the one that failed.
        for (int mode : {kZViewByMaterial, kZViewFlat}) {
            scene.camera->SetViewMode(mode);
            EXPECT_TRUE(IsNear(scene.Draw(c.isPrint ? print : viewer).At(8, 6), c.expected, 3)) << mode;
        }
    }
    print->Detach();
}

// Like a basket, whichever of its walls comes first in the mesh: the far one shows through the holes only.
TEST_F(Viewer3D, HidesTheFarSidesOfThingsWithHolesInTheirPictures) {
    // The near wall shows the left half of the picture, with a hole above; the far wall is green.
    CZImage* image = scene.MakeImage("walls", {{1, 0, 0, 1}, {0, 1, 0, 1}, {1, 1, 1, 0}, {0, 1, 0, 1}});
    SetDisplayAdapter("PCI\\VEN_10DE&DEV_1234");
    CZViewer3D* programs = scene.AddWindowedViewer(64, 48, true);
    SetDisplayAdapter(nullptr);
    CZViewer3D* fixed = scene.AddWindowlessViewer(64, 48);
    // Builds the mesh twice, once with the near wall's corners and face first and once with the
    // far wall's. Without sorting or a depth test that respects holes, one of the two orders would
    // fail.
    for (const float first : {10.f, -10.f}) {
        auto* mesh = static_cast<CZMeshSurface*>(scene.framework->CreateDataMap(kZClassMeshSurface));
        scene.framework->AddDataMapToWorld(mesh, 0);
        std::vector<CZVector3> corners;
        for (const float z : {first, -first})
            corners.insert(corners.end(), {{-20, -20, z}, {20, -20, z}, {20, 20, z}, {-20, 20, z}});
        BuildMesh(mesh, corners, {{{0, 1, 2, 3}}, {{4, 5, 6, 7}}});
        mesh->SetUVMode(kZUVPerVertex);
        {
            // The block ends the access to the mesh before the mesh is marked as loaded and drawn.
            CZGeometryAccess access(mesh, kZGeomWriteUVs);
            for (int i = 0; i < 8; i++) {
                const CZVector3& p = mesh->GetPosition(i);
                // The near wall, with z above 0, samples column 0.25 of the picture, which is red
                // below and a hole above. The far wall samples column 0.75, which is green at both
                // heights.
                mesh->SetVertexUV(i, {p.z > 0 ? 0.25f : 0.75f, p.y > 0 ? 1.f : 0.f});
            }
        }
        mesh->MarkLoaded();
        CZShape* thing = scene.AddShape(mesh, scene.MakeMaterial({1, 1, 1}), {0, 0, 0});
        thing->GetMaterial()->SetImageMap(image);
        for (CZViewer3D* viewer : {programs, fixed}) {
            SCOPED_TRACE(testing::Message() << first << " " << viewer->GetPort()->UsesShaderPipeline());
            const CZPicture picture = scene.Draw(viewer);
            // Row 36 is at y -12, where the near wall is solid and must hide the green one. Row 12
            // is at y 12, where the hole lets the far wall show.
            EXPECT_TRUE(IsNear(picture.At(32, 36), {255, 0, 0}, 3));
            EXPECT_TRUE(IsNear(picture.At(32, 12), {0, 255, 0}, 3));
        }
        // Hides this mesh, so that the one built in the next round is drawn alone.
        thing->SetFlag(kZObjectVisible, false);
    }
}

// Smooth edges move the faces of both things back.
TEST_F(Viewer3D, ShowsPrintsOnThingsWithHolesInTheirPictures) {
    const CZColor red(1, 0, 0, 1), blue(0, 0, 1, 1), hole(1, 1, 1, 0);
    // Both quads lie in the same plane, first the red thing and then the blue print. With equal
    // depths, the later one must win.
    for (const CZColor& color : {red, blue}) {
        CZMaterial* material = scene.AddQuad({0, 0, 0}, 40, 40, {1, 1, 1, 1})->GetMaterial();
        material->SetImageMap(scene.MakeImage(color.r > 0 ? "thing" : "print", {color, color, color, hole}));
        material->GetPlacement().SetUVProjection(kZUVBoxByExtents);
    }
    CZViewer3D* viewer = scene.AddWindowlessViewer(64, 48);
    scene.camera->SetAntialiasingMode(kZCameraSmoothEdges);
    // This pixel is at (-10, -10), in the lower left field, which is solid in both pictures. Any
    // red there would mean that the thing's faces cover its print.
    EXPECT_TRUE(IsNear(scene.Draw(viewer).At(22, 34), {0, 0, 255}));
}

// Blue letters that fill much of a view of 256 x 192 pixels.
static CZTextGeom* AddScreenText(ViewerScene& scene) {
    // The text isn't attached to the scene, so it is placed by its screen position, and the shape
    // that carries it has no material and stays at the origin.
    auto* text = static_cast<CZTextGeom*>(scene.framework->CreateDataMap(kZClassTextGeom));
    text->SetAll("HH", "Arial", kZTextRegular, 80, true);
    text->SetParamBool(kZParamTextAttached, false);
    text->SetParamVct2(kZParamTextScreenPosition, 0, {0.1f, 0.3f});
    text->SetParamColor(kZParamTextColor, 0, {0, 0, 1, 1});
    scene.framework->AddDataMapToWorld(text, 0);
    scene.AddShape(text, nullptr, {0, 0, 0});
    return text;
}

// The surroundings of the letters stay transparent, whichever objects follow the text in the world. A text in
// front covers all shapes; one at the back shows through transparent shapes only.
TEST_F(Viewer3D, WritesOnTheScreenWithoutLeavingHoles) {
    CZTextGeom* text = AddScreenText(scene);
    // At 256 x 192 pixels a unit is four pixels, so this quad covers the upper 96 rows. The lower
    // ones show the ground, with the glass in front of both.
    scene.AddQuad({0, 12, 0}, 64, 24, {1, 0, 0, 1});  // the upper half
    scene.AddQuad({0, 0, 10}, 64, 48, {0, 1, 0, 1})->GetMaterial()->SetTransmission(0.5f);

    SetDisplayAdapter("PCI\\VEN_10DE&DEV_1234");
    CZViewer3D* programs = scene.AddWindowedViewer(256, 192, true);
    SetDisplayAdapter(nullptr);
    // The glass is green with half of what is behind it. Over red that gives 128, 128, 0. Over the
    // ground it gives 51 / 2 = 26, 102 / 2 + 128 = 179 and 153 / 2 = 77, each rounded from the
    // exact sum.
    const CZPixel kBlue{0, 0, 255}, kGlassOverRed{128, 128, 0}, kGlassOverGround{26, 179, 77};
    for (CZViewer3D* viewer : {programs, scene.AddWindowedViewer(256, 192, true)}) {
        for (int mode : {kZViewByMaterial, kZViewFlat}) {
            SCOPED_TRACE(testing::Message() << viewer->GetPort()->UsesShaderPipeline() << " " << mode);
            scene.camera->SetViewMode(mode);
            text->SetParamLong(kZParamTextLayer, 0, kZTextLayerFront);
            CZPicture picture = scene.Draw(viewer);
            const int ink = picture.Count(kBlue);
            EXPECT_GT(ink, 500);
            // The glass covers the whole view, so plain ground or plain red could only appear
            // where the invisible surroundings of the letters kept the glass from being drawn.
            EXPECT_EQ(picture.Count(kGroundPixel), 0);
            EXPECT_EQ(picture.Count({255, 0, 0}), 0);

            text->SetParamLong(kZParamTextLayer, 0, kZTextLayerBack);
            picture = scene.Draw(viewer);
            // The red quad hides a text at the back, so the upper half must be complete. In the
            // lower half the letters appear through the glass, where blue turns into 0, 128, 128.
            EXPECT_EQ(picture.Count(kGlassOverRed, 3), 256 * 96) << "nothing shows through";
            EXPECT_GT(picture.Count({0, 128, 128}, 3), ink / 4);
            // The lower half has 256 * 96 pixels. More than half of them must still be ground
            // behind glass, which fails if the letters' surroundings block it.
            EXPECT_GT(picture.Count(kGlassOverGround, 3), 256 * 48);
        }
    }
}

// The price on a tag changes while things stand behind it.
TEST_F(Viewer3D, ChangesTextsWithoutLeavingHoles) {
    CZ2DText* price = AddLabel(scene, {0.1f, 0.2f}, 24);
    // The red quad fills the view behind the label, so a single pixel of ground means that
    // something around the letters kept the quad from being drawn.
    scene.AddQuad({0, 0, 0}, 64, 48, {1, 0, 0, 1});
    CZViewer3D* viewer = scene.AddWindowedViewer(64, 48, true);
    for (const char* text : {"12", "34"}) {
        // The viewer stays the same for both texts, so the second round draws a changed text over
        // what was prepared for the first one.
        price->SetParamString(kZParamTextMapText, 0, text);
        EXPECT_EQ(scene.Draw(viewer).Count(kGroundPixel), 0) << text;
    }
}

// Labels stay visible on their buttons, wherever the camera looks and whatever else is transparent.
TEST_F(Viewer3D, ShowsLabelsOnTheirButtons) {
    // Three small transparent quads at different depths make the viewer sort transparent objects,
    // among which the pictures and labels must keep their order.
    for (const float z : {0, 1, 2})
        scene.AddQuad({0, 0, z}, 1, 1, {1, 1, 1, 1})->GetMaterial()->SetTransmission(0.5f);
    const CZColor red(1, 0, 0, 1), clear(1, 0, 0, 0);
    // One button has a clear corner and the other is solid, so the labels are tested on a picture
    // with transparency and on one without. Each label is added after its button at the same
    // place, and must end up on top.
    AddScreenPicture(scene, scene.MakeImage("round button", {red, red, red, clear}), {0.1f, 0.5f});
    AddLabel(scene, {0.1f, 0.5f}, 8);
    AddScreenPicture(scene, scene.MakeImage("button", {red, red, red, red}), {0.5f, 0.5f});
    AddLabel(scene, {0.5f, 0.5f}, 8);
    scene.camera->SetOrthographic(false);
    CZViewer3D* viewer = scene.AddWindowedViewer(64, 48, true);
    // With a perspective camera, turning changes the depth of the quads and of the origin where
    // the buttons' states are. An order that depended on these distances would hide the letters at
    // some angle.
    for (float angle = 0; angle < 3; angle += 0.3f) {
        scene.camera->GetKS()->SetOrientation(CZOrientation::FromAngles({angle, 2 * angle, 0}));
        EXPECT_GT(scene.Draw(viewer).Count({255, 0, 255}, 60), 18) << angle;
    }
}

TEST_F(Viewer3D, OutlinesFlatMaterialsAmongOthers) {
    scene.AddQuad({0, 0, -1}, 64, 48, {1, 0, 0, 1});
    CZMaterial* material = scene.AddQuad({0, 0, 0}, 32, 24, {0, 1, 0, 1})->GetMaterial();
    material->SetOutlineWidth(2);
    scene.camera->SetViewMode(kZViewByMaterial);
    SetDisplayAdapter("PCI\\VEN_10DE&DEV_1234");
    CZViewer3D* programs = scene.AddWindowedViewer(64, 48, true);
    SetDisplayAdapter(nullptr);
    // The same must hold with shader programs, without them and in a windowless view.
    for (CZViewer3D* viewer :
         {programs, scene.AddWindowedViewer(64, 48, true), scene.AddWindowlessViewer(64, 48)}) {
        for (int model : {kZModelFlat, kZModelHiddenLine}) {
            material->SetLightingModel(model);
            CZPicture picture = scene.Draw(viewer);
            int dark = 0;
            // The quad's left edge is at column 16, and the columns 12 to 19 enclose it. Red plus
            // green is about 255 on the background and on the flat fill and 510 on a white one, so
            // a sum below 100 can only come from the black outline.
            for (int x = 12; x < 20; x++) dark += picture.At(x, 24).r + picture.At(x, 24).g < 100;
            EXPECT_GE(dark, 1) << model;
            EXPECT_TRUE(IsNear(picture.At(32, 24),
                               model == kZModelFlat ? CZPixel{0, 255, 0} : CZPixel{255, 255, 255}));
        }
    }
}

TEST_F(Viewer3D, HidesNoTooltips) {
    CZShape* shape = scene.AddQuad({0, 0, 0}, 64, 48, {0, 1, 0, 1});
    CZViewer3D* viewer = scene.AddWindowlessViewer(64, 48);
    // Text and ground of the tooltip are both white, and nothing else in these scenes is, so the
    // count is the area of the whole tooltip. A smaller count means that something covers it. The
    // tooltip is removed again, so that it can't add to the next measurement.
    const auto measureTooltip = [&](CZObject* object) {
        object->SetTooltip("Help");
        object->SetTooltipColors({1, 1, 1, 1}, {1, 1, 1, 1});
        const int area = scene.Draw(viewer).Count({255, 255, 255});
        object->SetTooltip(nullptr);
        return area;
    };
    const int area = measureTooltip(shape);
    EXPECT_GT(area, 100);

    // Now the shape is a glass behind another one, and there is an icon in the middle of the view.
    shape->GetMaterial()->SetTransmission(0.5f);
    scene.AddQuad({0, 0, 10}, 64, 48, {1, 0, 0, 1})->GetMaterial()->SetTransmission(0.5f);
    auto* icon = scene.framework.Add<CZImageObject>();
    scene.world->AddChild(icon);
    icon->SetImage(scene.MakeImage("icon", {{1, 0, 0, 1}, {0, 1, 0, 1}, {0, 0, 1, 1}, {1, 0, 0, 1}}));
    icon->SetParamVct2(kZParamImageScreenPosition, 0, {0.5f, 0.5f});
    for (const int mode : {kZViewByMaterial, kZViewFlat}) {
        scene.camera->SetViewMode(mode);
        EXPECT_EQ(measureTooltip(shape), area) << mode;
        EXPECT_EQ(measureTooltip(icon), area) << mode;
    }
    // A tooltip placed next to the icon would now leave the view. The nearly unchanged area shows
    // that it is moved back inside.
    icon->SetParamVct2(kZParamImageScreenPosition, 0, {1, 1});
    EXPECT_NEAR(measureTooltip(icon), area, 2) << "in the corner";

    auto* drag = new CoveringDrag;
    drag->SetFramework(scene.framework);
    scene.framework->AddProcessor(drag, true);
    // The drag's guides cover the view and are drawn in the same frame, so the area would shrink
    // if they came after the tooltip.
    EXPECT_EQ(measureTooltip(shape), area);

    scene.camera->SetOrthographic(false);
    scene.camera->SetFieldOfView(0.5f);
    scene.camera->SetLensTilt({0.3f, 0.3f});
    EXPECT_NEAR(measureTooltip(icon), area, 2) << "beside the icon, also through a tilted lens";
}

TEST_F(Viewer3D, DrawsTheFarthestTransparentObjectFirst) {
    // The quads are added in the order far from both the sorted and the reversed one: z 30, 10,
    // 20. Neither the order of creation nor its reverse gives the right picture.
    CZShape* shapes[] = {scene.AddQuad({0, 0, 30}, 64, 48, {1, 0, 0, 1}),
                         scene.AddQuad({0, 0, 10}, 64, 48, {0, 0, 1, 1}),
                         scene.AddQuad({0, 0, 20}, 64, 48, {0, 1, 0, 1})};
    for (CZShape* shape : shapes) shape->GetMaterial()->SetTransmission(0.5f);
    scene.camera->SetBackgroundColor({0, 0, 0, 1});
    CZViewer3D* viewer = scene.AddWindowlessViewer(16, 12);
    // Over black, the blue quad at z 10 gives 0, 0, 128. The green one at 20 turns this into 0,
    // 128, 64, and the red one at 30 into 128, 64, 32. Another order would put 128 into another
    // channel or swap the smaller values.
    EXPECT_TRUE(IsNear(scene.Draw(viewer).At(8, 6), {128, 64, 32}, 3));
}

TEST_F(Viewer3D, ShowsToolsOnlyWhereTheyAreWanted) {
    struct Case {
        unsigned flags;
        bool isSelected;
        bool lightShown, quadShown;
    };
    const Case cases[] = {{0, false, false, true},
                          {kZDisplayLights, false, true, true},
                          {kZDisplaySelectedOnly, false, false, false},
                          {kZDisplaySelectedOnly, true, false, true}};
    CZShape* quad = scene.AddQuad({0, 0, 0}, 8, 8, {1, 0, 0, 1});
    CZDirectionalLight* light = scene.AddLight();
    CZViewer3D* viewer = scene.AddWindowlessViewer(64, 48);
    for (const Case& c : cases) {
        SCOPED_TRACE(testing::Message() << "flags " << c.flags << ", selected " << c.isSelected);
        // Clearing the flags first makes the toggle below turn on exactly those of the case.
        // Otherwise the last case would toggle off what the one before it had turned on.
        scene.camera->SetDisplayFlag(~0u, false);
        viewer->ToggleDisplayFlags(c.flags);
        c.isSelected ? quad->SelectParam(kZWholeEntity) : quad->UnselectParam(kZWholeEntity);
        scene.Draw(viewer);
        // The marks are left by the frame just drawn, so they tell which objects took part in it
        // without a look at the pixels.
        EXPECT_EQ(light->HasMark(kZMarkDrawn), c.lightShown);
        EXPECT_EQ(quad->HasMark(kZMarkDrawn), c.quadShown);
    }
}

TEST_F(Viewer3D, DrawsWholeOutlinesInEveryFrame) {
    constexpr CZPixel kBlack{0, 0, 0};
    auto* cube = static_cast<CZMeshCube*>(scene.framework->CreateDataMap(kZClassMeshCube));
    scene.framework->AddDataMapToWorld(cube, 0);
    for (int id : {kZParamCubeSizeX, kZParamCubeSizeY, kZParamCubeSizeZ}) cube->SetParamFloat(id, 0, 20);
    cube->MarkLoaded();
    CZMaterial* material = scene.MakeMaterial({1, 1, 1, 1});
    material->SetOutlineWidth(1);
    // Turned around three axes, the cube shows edges in several directions, not only along rows
    // and columns of pixels.
    const CZOrientation turned = CZOrientation::FromAngles({0.4f, 0.5f, 0.1f});
    CZFullKS* state = scene.AddShape(cube, material, {0, 0, 0})->GetKS();
    state->SetOrientation(turned);

    // Smooth lines in one frame don't affect the next ones, even if the scene's origin is out of view.
    scene.camera->SetViewMode(kZViewFlat);
    CZViewer3D* page = scene.AddWindowlessViewer(64, 48);
    // The cube and the camera move together, so the view of the cube stays the same, while in the
    // second round the scene's origin is far outside.
    for (const float x : {0, 200}) {
        state->SetPosition({x, 0, 0});
        scene.camera->GetKS()->SetPosition({x, 0, 100});
        int outline = scene.Draw(page).Count(kBlack);
        EXPECT_GT(outline, 80);
        scene.camera->SetAntialiasingMode(kZCameraSmoothEdges);
        CZPicture smooth = scene.Draw(page);
        // Two smooth frames in a row must be equal, and going back to plain lines must give the
        // first count of black pixels again. Line settings that leak from one frame into the next
        // would break one of the two.
        EXPECT_EQ(scene.Draw(page).Difference(smooth), 0);
        scene.camera->SetAntialiasingMode(kZCameraSmoothNothing);
        EXPECT_EQ(scene.Draw(page).Count(kBlack), outline);
    }
}

// ---- Lights

TEST_F(Viewer3D, TakesNoMoreLightsThanItCanUse) {
    CZDirectionalLight* first = scene.AddLight();
    // The limit lies between 0.00009 and 0.0001: the weaker light isn't taken, the stronger one
    // is.
    first->SetIntensity(0.00009f);
    CZViewer3D* viewer = scene.AddWindowlessViewer(16, 12);
    CZCameraOptions* options = scene.camera->GetDisplaySettings();
    CZFrameLights lights;
    lights.CollectLights(*scene.framework->GetViewerSet(), options);
    EXPECT_EQ(options->lightCount, 0);
    first->SetIntensity(0.0001f);
    lights.CollectLights(*scene.framework->GetViewerSet(), options);
    EXPECT_EQ(options->lightCount, 1);

    // Together with the first one there are 70 lights. All of them are candidates, but the list is
    // cut at kZMaxViewerLights, and what is sent to the port at the port's own limit.
    for (int i = 0; i < 69; i++) scene.AddLight();
    lights.CollectLights(*scene.framework->GetViewerSet(), options);
    EXPECT_EQ(options->lightCandidates, 70);
    EXPECT_EQ(options->lightCount, kZMaxViewerLights);
    lights.SendLights(viewer->GetPort());
    EXPECT_EQ(viewer->GetPort()->GetLightCount(), viewer->GetPort()->GetLightLimit());
}

TEST_F(Viewer3D, LightsTheSceneByShapesThatShine) {
    scene.AddQuad({0, 0, 0}, 64, 48, {1, 1, 1, 1});
    CZShape* lamp = scene.AddQuad({0, 0, 90}, 1, 1, {1, 1, 1, 1});
    // Half a turn around y makes the lamp at z 90 face the quad at 0. It also reverses local z: a
    // point at z 30 in the mesh is at 90 - 30 = 60 in the world.
    lamp->GetKS()->SetOrientation(CZOrientation::FromAngles({0, 3.1415927f, 0}));
    CZMaterial* material = lamp->GetMaterial();
    material->SetEmitterIntensity(10);
    material->SetEmitterType(kZEmitterLight);
    CZCameraOptions* options = scene.camera->GetDisplaySettings();
    CZFrameLights lights;
    lights.CollectLights(*scene.framework->GetViewerSet(), options);
    EXPECT_EQ(options->lightCandidates, 1);
    // A lamp that is off still counts as a candidate, but isn't among the lights in use.
    EXPECT_EQ(options->lightCount, 0) << "it is off";
    material->SetEmitterOn(true);
    lights.CollectLights(*scene.framework->GetViewerSet(), options);
    EXPECT_EQ(options->lightCount, 1);

    // The light comes from the surface, wherever the origin of the shape is.
    auto* mesh = static_cast<CZMeshSurface*>(lamp->GetGeometry());
    {
        CZGeometryAccess access(mesh, kZGeomWritePositions);
        // Moves the surface away from the shape's origin. After the half turn, the offset (0, 7,
        // 30) leads to (0, 7, 90 - 30), the position expected below.
        for (int i = 0; i < 4; i++) mesh->SetVertexPosition(i, mesh->GetPosition(i) + CZVector3(0, 7, 30));
    }
    // Stretching the lamp along x must not move the light, as its middle is at x 0.
    lamp->GetKS()->SetScale({100, 1, 1});
    lights.CollectLights(*scene.framework->GetViewerSet(), options);
    EXPECT_TRUE(Near(options->lights[0].worldPosition, {0, 7, 60}));

    // A lampshade shines to all sides.
    EXPECT_FALSE(options->lights[0].positional);
    auto* shade = scene.framework.Add<CZMeshCylinder>();
    lamp->SetGeometry(shade);
    lights.CollectLights(*scene.framework->GetViewerSet(), options);
    EXPECT_TRUE(options->lights[0].positional);

    // If it stands on its origin, it also lights the table there.
    const float height = shade->GetBoundingBox().GetSize().y;
    {
        CZGeometryAccess access(shade, kZGeomWritePositions);
        // Raises the cylinder by half its height, so that its lower end is at the origin. The
        // light is then expected in the middle of the shade and not at the origin, where the table
        // would be.
        for (int i = 0; i < shade->GetVertexCount(); i++)
            shade->SetVertexPosition(i, shade->GetPosition(i) + CZVector3(0, height / 2, 0));
    }
    lights.CollectLights(*scene.framework->GetViewerSet(), options);
    EXPECT_TRUE(Near(options->lights[0].worldPosition, {0, height / 2, 90}));

    // A bowl shines from right behind its opening, to light its rim and what it is mounted on.
    auto* bowl = scene.framework.Add<CZMeshSurface>();
    // Four triangles form a shallow pyramid with its rim at z 5 and its tip at 5.3.
    BuildMesh(bowl, {{-1, -1, 5}, {1, -1, 5}, {1, 1, 5}, {-1, 1, 5}, {0, 0, 5.3f}},
              {{{0, 1, 4}}, {{1, 2, 4}}, {{2, 3, 4}}, {{3, 0, 4}}});
    lamp->SetGeometry(bowl);
    lights.CollectLights(*scene.framework->GetViewerSet(), options);
    EXPECT_FALSE(options->lights[0].positional);
    // The rim is at 90 - 5 = 85 in the world, and the lamp shines towards smaller z. The light is
    // therefore 0.012 behind the plane of the rim, close enough to reach the rim itself.
    EXPECT_TRUE(Near(options->lights[0].worldPosition, {0, 0, 85.012f}));

    // An opening to the sky only counts while the framework tracks such openings.
    material->SetEmitterType(kZEmitterPortal);
    // While openings aren't tracked, the shape isn't even a candidate, unlike a lamp that is
    // merely switched off.
    scene.framework->SetEmitterTracking(false, false);
    lights.CollectLights(*scene.framework->GetViewerSet(), options);
    EXPECT_EQ(options->lightCandidates, 0);
    scene.framework->SetEmitterTracking(false, true);
    lights.CollectLights(*scene.framework->GetViewerSet(), options);
    EXPECT_EQ(options->lightCount, 1);
    EXPECT_GT(options->lights[0].diffuse.z, 0);
}

// ---- Frames, sizes and settings

TEST_F(Viewer3D, AsksItsOwnerToRepaintWhatHasChanged) {
    CZViewer3DOwnerStub owner;
    CZViewer3D viewer;
    viewer.Init(false, scene.framework);
    // Before the viewer is attached there is nothing to resize, which is reported as a result of
    // its own and not as an error.
    EXPECT_EQ(viewer.Resize(10, 10), kZNothingToDo);
    EXPECT_EQ(viewer.AttachWindowed(&owner, nullptr, 64, 48, false, 0, 0), kZDone) << "no window yet";
    ASSERT_EQ(viewer.AttachWindowless(&owner, 64, 48, true), kZDone);
    scene.framework->AddViewer(&viewer);

    viewer.RenderFrame(0);
    // The owner is asked to repaint only after something was drawn, and without a camera nothing
    // is.
    EXPECT_TRUE(owner.calls.empty()) << "there is no camera";
    scene.framework->GetViewerSet()->ShowFirstCamera(&viewer);
    viewer.RenderFrame(0);
    EXPECT_EQ(owner.calls, std::vector<std::string>{"InvalidateRect"});

    // A viewer that was paused twice must be resumed twice.
    viewer.PauseDrawing();
    viewer.PauseDrawing();
    viewer.ResumeDrawing();
    EXPECT_FALSE(viewer.IsReadyToDraw());
    viewer.ResumeDrawing();
    // This is one resume too many. If it took the count below zero, the next pause would only
    // bring it back to zero, and the viewer would still be ready.
    viewer.ResumeDrawing();
    EXPECT_TRUE(viewer.IsReadyToDraw());
    viewer.PauseDrawing();
    EXPECT_FALSE(viewer.IsReadyToDraw());
    viewer.ResumeDrawing();

    EXPECT_EQ(viewer.Resize(64, 48), kZNothingToDo);
    EXPECT_EQ(viewer.Resize(32, 20), kZDone);
    int width, height;
    viewer.GetPortSize(&width, &height);
    // Compares both numbers at once: 32 * 100 + 20.
    EXPECT_EQ(width * 100 + height, 3220);

    // The framework was given the address of a local viewer, so it must let go of it before the
    // viewer is detached, released and destroyed.
    scene.framework->RemoveViewer(&viewer);
    viewer.Detach();
    EXPECT_FALSE(viewer.IsReady());
    viewer.Release();
}

TEST_F(Viewer3D, DrawsAFrameOnlyWhenItWouldLookDifferent) {
    CZShape* quad = scene.AddQuad({0, 0, 0}, 20, 20, {1, 1, 1, 1});
    CZDirectionalLight* light = scene.AddLight();
    CZImage* image = scene.MakeImage("fields", {{1, 0, 0, 1}, {0, 1, 0, 1}, {0, 0, 1, 1}, {1, 1, 1, 1}});
    // If a change were noted in a flag that the first viewer to draw clears, the viewer under test
    // would miss it.
    scene.AddWindowlessViewer(64, 48);  // another viewer, which draws each change first
    CZViewer3DOwnerStub owner;
    CZViewer3D viewer;
    viewer.Init(false, scene.framework);
    ASSERT_EQ(viewer.AttachWindowless(&owner, 64, 48, false), kZDone);
    scene.framework->AddViewer(&viewer);
    scene.framework->GetViewerSet()->ShowFirstCamera(&viewer);
    // With a running clock, viewers get a frame whenever their period has passed. A count of zero
    // then means that the viewer itself found nothing new, not that nobody asked it.
    scene.framework->StartClock();
    // Runs one second in 20 ticks and counts how often the viewer asks for a repaint.
    const auto countFrames = [&] {
        owner.calls.clear();
        for (int i = 0; i < 20; i++) scene.framework.Tick(0.05f);
        return std::count(owner.calls.begin(), owner.calls.end(), "InvalidateRect");
    };
    // Uses up the first frames, which are due because the viewer is new.
    countFrames();

    // The changes add up from one entry to the next. Those that concern the quad's look come
    // before the one that hides it, and a new entry of this kind must do so, too.
    const std::pair<const char*, std::function<void()>> changes[] = {
        {"place", [&] { quad->GetKS()->SetPositionX(1); }},
        {"colour", [&] { quad->GetMaterial()->SetActiveColor(kGround); }},
        {"picture", [&] { quad->GetMaterial()->SetImageMap(image); }},
        {"mesh", [&] { quad->SetGeometry(scene.MakeQuadMesh(9, 9)); }},
        {"tooltip", [&] { quad->SetTooltip("A"); }},
        {"visibility", [&] { quad->SetFlag(kZObjectVisible, false); }},
        {"light", [&] { light->SetIntensity(0.5f); }},
        {"default material", [&] { scene.framework->GetDefaultMaterial()->SetActiveColor(kGround); }},
        {"camera", [&] { scene.camera->GetKS()->SetPositionY(1); }},
        {"background", [&] { scene.camera->SetBackgroundColor(CZColor()); }},
        {"smoothing", [&] { scene.camera->SetAntialiasingMode(kZCameraSmoothEdges); }},
        {"view mode", [&] { scene.camera->SetViewMode(kZViewFlat); }},
        {"size", [&] { viewer.Resize(32, 24); }},
        {"picture of the view", [&] { scene.Draw(&viewer); }},
        {"request", [&] { scene.framework->GetUpdateScheduler()->RequestRedraw(); }},
    };
    for (const auto& [name, change] : changes) {
        // A count of zero shows that the previous change has been dealt with completely, so the
        // frames counted next are due to this one.
        EXPECT_EQ(countFrames(), 0) << "before: " << name;
        change();
        EXPECT_GT(countFrames(), 0) << name;
    }
    viewer.SetDisplayFlags(kZDisplayStatistics);
    // The statistics make the viewer draw whenever its frame is due, which is every second tick of
    // the 20.
    EXPECT_EQ(countFrames(), 10) << "the rate is new in every frame";

    scene.framework->RemoveViewer(&viewer);
    viewer.Detach();
    viewer.Release();
}

TEST_F(Viewer3D, MeasuresItsFrameRate) {
    struct Case {
        float period;
        int window;
    };
    // The window is the number of frames after which a rate appears. It is 40 for a period of
    // 0.05, 20 for a longer period and for none, and 1000 for a very short one.
    for (const Case& c : {Case{0.05f, 40}, Case{0.2f, 20}, Case{0, 20}, Case{0.0001f, 1000}}) {
        SCOPED_TRACE(c.period);
        CZViewer3D measured;
        measured.Init(false, scene.framework);
        measured.SetFramePeriod(c.period);
        // Starts at 1 to stop one frame short of the window, where the rate must still be 0. The
        // next update completes it, and with 10 ms per frame the rate is 100.
        for (int i = 1; i < c.window; i++) {
            AdvanceClock(10);
            measured.UpdateRateMeter();
        }
        EXPECT_EQ(measured.GetMeasuredFrameRate(), 0);
        AdvanceClock(10);
        measured.UpdateRateMeter();
        EXPECT_NEAR(measured.GetMeasuredFrameRate(), 100, 0.1f);
        // Frames that take no time don't change the rate.
        for (int i = 0; i < c.window; i++) measured.UpdateRateMeter();
        EXPECT_NEAR(measured.GetMeasuredFrameRate(), 100, 0.1f);
    }
}

TEST_F(Viewer3D, StoresWhichCameraItShows) {
    CZCamera* second = scene.AddCamera({5, 0, 100});
    CZViewer3D* viewer = scene.AddWindowlessViewer(16, 12);
    scene.framework->GetViewerSet()->SetViewerCamera(viewer, second);
    // Gives the camera an address in the stream, by which the stored settings can refer to it.
    second->SetStreamAddress(0x20001);
    MemoryOStream stream;
    ASSERT_EQ(viewer->WriteSettings(stream), kZDone);
    std::string bytes = stream.GetBytes();
    ASSERT_FALSE(bytes.empty());
    EXPECT_EQ(bytes[0], 2) << "a camera and no grid";

    // The grid in an old stream is skipped. A viewer without a stored camera shows the first one.
    bytes = std::string(1, '\1') + std::string(14, 'g');
    // Takes the second camera away, so that the viewer can only get one from reading the settings.
    scene.framework->GetViewerSet()->DetachViewerCamera(viewer);
    CZIMemoryStream input;
    input.SetData(bytes.data(), bytes.size());
    EXPECT_EQ(viewer->ReadSettings(input), kZDone);
    EXPECT_EQ(input.Tell(), 15);
    EXPECT_EQ(viewer->GetCamera(), scene.camera);
}

// ---- Pictures that are kept

TEST_F(Viewer3D, SmoothsStillImagesInSeveralPasses) {
    // The edges of the quad run through the middle of pixels.
    scene.AddQuad({0.5f, 0.5f, 0}, 20, 20, {1, 1, 1, 1});
    scene.camera->SetBackgroundColor({0, 0, 0, 1});
    scene.camera->SetAntialiasingMode(kZCameraSmoothStill);
    CZViewer3D* viewer = scene.AddWindowlessViewer(64, 48);
    // If the port smooths by itself, there are no passes to test.
    if (viewer->GetPort()->SupportsMultisample()) GTEST_SKIP() << "the surface smooths by itself";
    scene.camera->SetAccumulationLevel(3);
    EXPECT_TRUE(viewer->IsRefining());
    for (int quality = 1; quality <= 3; quality++) {
        SCOPED_TRACE(quality);
        // The edge must already be smooth after the first pass, and stay so with each further one.
        // The third pass reaches the level set above, which ends the refining.
        CZPicture picture = scene.Draw(viewer, quality);
        EXPECT_TRUE(IsNear(picture.At(32, 24), {255, 255, 255}));
        CZPixel edge = picture.At(22, 24);
        EXPECT_GT(edge.r, 60);
        EXPECT_LT(edge.r, 200);
    }
    EXPECT_FALSE(viewer->IsRefining());
    viewer->InvalidateAccumulation();
    EXPECT_TRUE(viewer->IsRefining());
}

TEST_F(Viewer3D, KeepsAStillImageUntilTheSceneChanges) {
    CZShape* quad = scene.AddQuad({0, 0, 0}, 64, 48, {1, 0, 0, 1});
    scene.camera->SetAntialiasingMode(kZCameraSmoothStill);
    CZViewer3D* viewer = scene.AddWindowedViewer(64, 48, true);
    ASSERT_TRUE(viewer->GetPort()->SupportsMultisample());
    // Draws and paints one frame, and returns the colour in the middle of the window and whether
    // the clip rectangle was empty. The rectangle is read between the two steps, since it tells
    // what the frame has left to paint.
    auto paint = [&] {
        viewer->RenderFrame(0);
        CZRect clip;
        viewer->GetPort()->GetClipRect(&clip);
        viewer->Paint();
        return std::pair(LookAtWindow(viewer).At(32, 24), clip.IsEmpty());
    };
    // A new picture takes more than one frame to settle. Two are drawn first here and further
    // below, and only the third one must find nothing to do.
    paint();
    EXPECT_FALSE(viewer->IsRefining());
    paint();
    auto [color, isFinished] = paint();
    EXPECT_TRUE(IsNear(color, {255, 0, 0}));
    EXPECT_TRUE(isFinished) << "there is nothing to repaint";

    quad->GetMaterial()->SetActiveColor({0, 1, 0, 1});
    EXPECT_TRUE(IsNear(paint().first, {0, 255, 0}));

    // Changes of tooltips and of the selection need a new picture, too.
    paint();
    quad->SetTooltip("A");
    quad->SetTooltipColors({1, 1, 1, 1}, {1, 1, 1, 1});
    EXPECT_FALSE(paint().second);
    paint();
    EXPECT_TRUE(paint().second);
    quad->SetTooltip(nullptr);
    EXPECT_FALSE(paint().second);
    quad->SetMacroObject(true);
    auto* selection = scene.framework.Add<CZSelectionInfo>();
    paint();
    paint();
    EXPECT_TRUE(paint().second);
    // Selecting the quad changes neither its colour nor its place, but must still make the
    // finished picture invalid.
    selection->Select(quad);
    EXPECT_FALSE(paint().second);
    paint();
    EXPECT_TRUE(paint().second);

    // The statistics change with every frame.
    viewer->SetDisplayFlags(kZDisplayStatistics);
    for (int i = 0; i < 4; i++) EXPECT_FALSE(paint().second);
    viewer->ClearDisplayFlags(kZDisplayStatistics);

    // A window that is uncovered after a change of the view mode draws the scene, not only the background.
    paint();
    paint();
    EXPECT_TRUE(paint().second);
    scene.camera->SetViewMode(kZViewFlat);
    // Paints without RenderFrame, as happens when a window is uncovered. The kept picture belongs
    // to the previous view mode, so Paint has to draw the scene itself.
    viewer->Paint();
    EXPECT_TRUE(IsNear(LookAtWindow(viewer).At(32, 24), {0, 255, 0}));
    scene.camera->SetViewMode(kZViewShaded);
    paint();

    // Settings without a change counter.
    auto* mesh = static_cast<CZMeshSurface*>(quad->GetGeometry());
    // Each function changes one setting that a comparison of change counters would miss. The
    // viewer has to compare the values themselves.
    const std::function<void()> settings[] = {
        [&] { scene.camera->SetParamBool(kZParamCameraDoubleSided, true); },
        [&] {
            scene.camera->SetLensTilt({0.1f, 0});
        },
        [&] { scene.camera->SetTwoPointPerspective(true); },
        [&] { quad->GetMaterial()->SetGloss(0.8f); },
        [&] { mesh->SetParamBool(kZParamSurfaceSingleSided, !mesh->IsSingleSided()); },
        [&] { mesh->SetSmoothShading(!mesh->GetParamBool(kZParamMeshSmoothShading)); },
    };
    for (const auto& change : settings) {
        paint();
        paint();
        EXPECT_TRUE(paint().second);
        change();
        // The difference of the addresses is the index of the setting, so a failure tells which
        // one was missed.
        EXPECT_FALSE(paint().second) << &change - settings;
    }

    // Moves the quad out of view. A kept picture would still show it, so the ground proves that a
    // moved camera counts as a change.
    scene.camera->GetKS()->SetPosition({1000, 0, 100});
    EXPECT_TRUE(IsNear(paint().first, kGroundPixel));
}

TEST_F(Viewer3D, FadesFromOneViewModeToTheNext) {
    CZShape* quad = scene.AddQuad({0, 0, 0}, 64, 48, {1, 0, 0, 1});
    quad->GetMaterial()->SetLightingModel(kZModelFlat);
    CZViewer3D* viewer = scene.AddWindowedViewer(64, 48);
    scene.camera->SetParamFloat(kZParamCameraFadeTime, 0, 0.5f);
    // Only paints, since the fade must progress with the clock without a change of the scene.
    auto paint = [&] {
        viewer->Paint();
        return LookAtWindow(viewer).At(32, 24);
    };
    EXPECT_TRUE(IsNear(paint(), {255, 0, 0}));

    // Hidden lines are black on white.
    scene.camera->SetViewMode(kZViewHiddenLine);
    // No time has passed, so the fade begins with the old picture, and the viewer reports that it
    // isn't finished.
    EXPECT_TRUE(IsNear(paint(), {255, 0, 0}));
    EXPECT_TRUE(viewer->IsRefining());
    AdvanceClock(250);
    // After 250 of 500 ms the two pictures have equal shares: red stays 255, and the other
    // channels are halfway from 0 to 255.
    EXPECT_TRUE(IsNear(paint(), {255, 127, 127}, 3));
    AdvanceClock(250);
    EXPECT_TRUE(IsNear(paint(), {255, 255, 255}));
    EXPECT_FALSE(viewer->IsRefining());

    // The mode before ray tracing doesn't come back.
    scene.camera->SetViewMode(kZViewRayTraced);
    paint();
    scene.camera->SetViewMode(kZViewFlat);
    // The clock hasn't moved since the change, so a fade would show the picture it starts from.
    // Red at once means that the white one of the hidden lines isn't used for it.
    EXPECT_TRUE(IsNear(paint(), {255, 0, 0}));
}

TEST_F(Viewer3D, DrawsOnOtherDeviceContexts) {
    scene.AddQuad({0, 10, 0}, 5, 20, {1, 0.5f, 0, 1});  // the upper half of a narrow view
    // Makes one unit one pixel again, for a view 40 pixels high. The quad from y 0 to 20 then
    // fills the upper half.
    scene.camera->SetViewHeight(40);
    CZViewer3D* viewer = scene.AddWindowlessViewer(5, 40);
    HDC dc = CreateCompatibleDC(nullptr);
    HBITMAP bitmap = CreateBitmap(10, 80, 1, 32, nullptr);
    HGDIOBJ previous = SelectObject(dc, bitmap);
    // The target is twice as large as the view, so the picture is scaled: its upper half covers
    // rows 0 to 39, and its lower half the rest.
    EXPECT_EQ(viewer->DrawImageToDC(dc, 10, 80, 0), kZDone);
    CZPicture picture = CZPicture::FromDC(dc, 10, 80);
    EXPECT_TRUE(IsNear(picture.At(5, 10), {255, 128, 0}));
    EXPECT_TRUE(IsNear(picture.At(5, 70), kGroundPixel));
    SelectObject(dc, previous);
    DeleteObject(bitmap);
    DeleteDC(dc);

    CZImageBuffer image;
    EXPECT_EQ(viewer->RenderRegionToImage(0, &image), kZDone);
    ASSERT_EQ(image.GetWidth() * image.GetHeight(), 200);
    // The top row shows the quad, whose red is 255, and the bottom row the ground, whose red is
    // 51. The first byte thus tells the order of the rows.
    EXPECT_EQ(image.GetPixels()[0], 255) << "the top row comes first";
}

// ---- Ray tracing

TEST_F(Viewer3D, ShowsWhatOpenGLDrawsUntilSomethingIsTraced) {
    CZShape* quad = scene.AddQuad({-16, 0, 0}, 32, 48, {1, 0, 0, 1});
    quad->GetMaterial()->SetLuminosity(1);
    CZViewer3D* windowless = scene.AddWindowlessViewer(64, 48);
    scene.camera->SetViewMode(kZViewRayTraced);
    // Nothing is traced in one frame, so the view shows what OpenGL draws. Hiding the quad and
    // showing it again must take effect in that very frame, and the right half stays open to the
    // page.
    for (bool shown : {true, false, true}) {
        quad->SetFlag(kZObjectVisible, shown);
        windowless->RenderFrame(0);
        EXPECT_EQ(windowless->IsPointOpaque({16, 24}), shown);
        EXPECT_FALSE(windowless->IsPointOpaque({48, 24}));
    }
    scene.camera->SetViewMode(kZViewFlat);

    CZViewer3D* viewer = scene.AddWindowedViewer(64, 48);
    scene.framework->GetViewerSet()->EnterRayTracingView();
    EXPECT_EQ(scene.camera->GetViewMode(), kZViewRayTraced);
    viewer->RenderFrame(0);
    viewer->Paint();
    CZPicture picture = LookAtWindow(viewer);
    // Pure red, with no green in it, is the sign of the OpenGL picture. Tracing adds some green
    // and blue to it.
    EXPECT_TRUE(IsNear(picture.At(16, 24), {255, 0, 0}));
    EXPECT_TRUE(IsNear(picture.At(48, 24), kGroundPixel));

    // The traced picture then replaces it, in windows, in windowless views and in exported pictures.
    auto isTraced = [](const CZPicture& traced) {
        const CZPixel quadPixel = traced.At(16, 24);
        return quadPixel.r > 150 && quadPixel.g > 10 && quadPixel.g < 120 &&
               IsNear(traced.At(48, 24), kGroundPixel, 3);
    };
    for (int frame = 0; frame < 2; frame++) {
        viewer->RenderFrame(0);
        viewer->Paint();
        windowless->RenderFrame(0);
    }
    EXPECT_TRUE(isTraced(LookAtWindow(viewer)));
    EXPECT_FALSE(windowless->IsPointOpaque({48, 24}));
    EXPECT_TRUE(IsNear(CZPicture::FromPort(windowless->GetPort()).At(16, 24), {243, 53, 53}, 30));
    EXPECT_TRUE(isTraced(scene.Draw(viewer)));
    EXPECT_TRUE(isTraced(scene.Draw(windowless)));
    scene.framework->GetViewerSet()->LeaveRayTracingView();
    // Leaving brings back the mode that the camera had when the ray tracing view was entered.
    EXPECT_EQ(scene.camera->GetViewMode(), kZViewFlat);
}

// A world can ask for an empty view until there is a traced picture.
TEST_F(Viewer3D, ShowsNothingUntilSomethingIsTraced) {
    scene.AddQuad({-16, 0, 0}, 32, 48, {1, 0, 0, 1})->GetMaterial()->SetLuminosity(1);
    scene.world->GetRenderSettings().m_viewMode = kZViewNothing;
    scene.camera->SetViewMode(kZViewRayTraced);
    CZViewer3D* viewer = scene.AddWindowlessViewer(64, 48);
    viewer->RenderFrame(0);
    // Looks for the pure red of OpenGL, which must be absent in the first frame. Two frames later
    // the traced quad appears in a slightly different red.
    EXPECT_EQ(CZPicture::FromPort(viewer->GetPort()).Count({255, 0, 0}), 0);
    for (int frame = 0; frame < 2; frame++) viewer->RenderFrame(0);
    EXPECT_GT(CZPicture::FromPort(viewer->GetPort()).At(16, 24).r, 150);
}

// Exported pictures are traced, even while the view itself shows stand-ins or nothing.
TEST_F(Viewer3D, TracesPicturesAlsoWhileTheUserTurnsTheView) {
    scene.AddQuad({-16, 0, 0}, 32, 48, {1, 0, 0, 1})->GetMaterial()->SetLuminosity(1);
    scene.camera->SetViewMode(kZViewRayTraced);
    CZViewer3D* viewer = scene.AddWindowlessViewer(64, 48);
    scene.framework->GetEventDispatcher()->Activate();
    const UserDrag drag(scene.framework, {scene.camera}, {}, 32, 24);
    // Moves the camera to the middle of the quad, which now covers columns 16 to 47. Column 4
    // shows the ground.
    scene.camera->GetKS()->SetPositionX(-16);
    for (const auto mode : {kZViewByMaterial, kZViewNothing}) {
        scene.world->GetRenderSettings().m_viewMode = mode;
        // The drag is still going on here, and the world's setting decides what the view itself
        // would show. Draw must return the traced colour in both cases.
        const CZPicture picture = scene.Draw(viewer);
        EXPECT_TRUE(IsNear(picture.At(32, 24), {243, 53, 53}, 12)) << mode;
        EXPECT_TRUE(IsNear(picture.At(4, 24), kGroundPixel, 3)) << mode;
    }
}

// The traced picture waits until the user lets go.
TEST_F(Viewer3D, ShowsWhatTheUserMovesOverTracedPictures) {
    CZShape* quad = scene.AddQuad({-16, 0, 0}, 10, 10, {1, 0, 0});
    quad->GetMaterial()->SetLuminosity(1);
    scene.world->GetRenderSettings().m_viewMode = kZViewByMaterial;
    scene.camera->SetViewMode(kZViewRayTraced);
    CZViewer3D* viewer = scene.AddWindowlessViewer(64, 48);
    // Gives the tracer time to finish, so that there is a traced picture with the quad at its old
    // place.
    for (int frame = 0; frame < 3; frame++) viewer->RenderFrame(0);
    scene.framework->GetEventDispatcher()->Activate();
    UserDrag drag(scene.framework, {quad}, {.mode = kZTranslateHorizontal}, 16, 24);
    // Moves the quad 32 pixels to the right, from x -16 to 16. Column 48 was ground in the traced
    // picture, so the pure red found there was drawn over it by OpenGL.
    drag.MoveTo(48, 24);
    viewer->RenderFrame(0);
    EXPECT_TRUE(IsNear(CZPicture::FromPort(viewer->GetPort()).At(48, 24), {255, 0, 0}));
}

TEST_F(Viewer3D, WritesOnTheScreenOverTracedPictures) {
    AddScreenText(scene);
    scene.AddQuad({-16, 0, 0}, 32, 48, {1, 0, 0});
    scene.camera->SetViewMode(kZViewRayTraced);
    CZViewer3D* viewer = scene.AddWindowlessViewer(256, 192);
    // The frames cover the time before and after a traced picture exists. The text must be there
    // throughout, and so must the transparency of the ground.
    for (int frame = 0; frame < 3; frame++) {
        viewer->RenderFrame(0);
        EXPECT_GT(CZPicture::FromPort(viewer->GetPort()).Count({0, 0, 255}), 500) << frame;
        // At four pixels per unit, the quad covers columns 0 to 127. The first point lies on it
        // below the text, the second one on the empty right side.
        EXPECT_TRUE(viewer->IsPointOpaque({8, 184})) << frame;
        EXPECT_FALSE(viewer->IsPointOpaque({248, 184})) << frame << ": the page shows through";
    }
}

// A page must not flicker beside a traced picture that grows.
TEST_F(Viewer3D, LetsThePageShowThroughWhileAPictureIsTraced) {
    scene.AddQuad({0, 0, 0}, 2, 2, {1, 0, 0});
    // The channels are 127.5, 76.5 and 25.5 in bytes. If the traced ground and the background were
    // rounded differently, the ground would no longer be recognised and would hide the page.
    scene.camera->SetBackgroundColor({0.5f, 0.3f, 0.1f});  // between two bytes
    scene.camera->SetViewMode(kZViewRayTraced);
    scene.framework->SetCoreLoad(1);
    scene.world->GetRenderSettings().m_stepTime = 0;  // each frame traces only a part
    CZViewer3D* viewer = scene.AddWindowlessViewer(64, 480);
    viewer->RenderFrame(0);
    // The viewer's first frame creates the tracer, so it is fetched after that.
    const CZRTController* tracer = scene.framework->GetViewerSet()->GetRTController(viewer);
    int frames = 0;
    for (; tracer->GetState() != kZRTStateFinished && frames < 100; frames++) {
        viewer->RenderFrame(0);
        // The view is ten times as tall as usual and the quad small, so column 2 shows nothing but
        // ground. The rows are spread from top to bottom to meet traced and untraced parts alike.
        for (const int y : {2, 100, 400, 477})
            ASSERT_FALSE(viewer->IsPointOpaque({2, y})) << "frame " << frames << ", row " << y;
    }
    // More than five frames prove that partial pictures were tested, and fewer than 100 that the
    // tracing came to an end.
    EXPECT_GT(frames, 5);
    EXPECT_LT(frames, 100);
}

// A picture of a scene that keeps moving is traced anew each time, and may never get whole.
TEST_F(Viewer3D, ShowsMovingThingsWhereTheyAreUntilTheyAreTraced) {
    CZShape* quad = scene.AddQuad({-16, 0, 0}, 20, 480, {1, 0, 0});
    scene.camera->SetViewHeight(480);
    scene.camera->SetViewMode(kZViewRayTraced);
    scene.framework->SetCoreLoad(1);
    scene.world->GetRenderSettings().m_stepTime = 0;  // each frame traces only a part
    CZViewer3D* viewer = scene.AddWindowlessViewer(64, 480);
    for (int frame = 0; frame < 40; frame++) {
        const float x = frame < 20 ? -16 : 16;
        // The tiny shift in every other frame changes the scene each time, so the tracing starts
        // again and again. At frame 20 the quad also jumps from columns 6 to 25 to columns 38 to
        // 57.
        quad->GetKS()->SetPositionX(x + 0.01f * float(frame % 2));
        viewer->RenderFrame(0);
        // Checks begin ten frames after the jump. By then the old place must be free and the new
        // one covered, even though no picture has been finished.
        if (frame < 30) continue;
        ASSERT_FALSE(viewer->IsPointOpaque({16, 2})) << frame;
        ASSERT_TRUE(viewer->IsPointOpaque({48, 2})) << frame;
    }
}

// A step may take as long as the world allows, but must be short if other scenes are waiting.
TEST_F(Viewer3D, TracesInShortStepsBesideOtherScenes) {
    constexpr int kTooLong = 1'000'000;
    scene.AddQuad({0, 0, 0}, 20, 20, {1, 0, 0});
    scene.framework->SetCoreLoad(1);
    scene.world->SetParamLong(kZParamWorldStepTime, 0, kTooLong);
    scene.camera->SetViewMode(kZViewRayTraced);
    for (const bool isAlone : {false, true}) {
        // A second framework counts as another scene. It exists for the first round only, since
        // the optional is destroyed at the end of it.
        std::optional<TestFramework> other;
        if (!isAlone) other.emplace();
        CZViewer3D* viewer = scene.AddWindowlessViewer(1000, 800);
        // The length of a step is measured with the clock, so the real one has to run during this
        // frame. With the manual clock, no time would seem to pass.
        UseManualClock(false);
        viewer->RenderFrame(0);
        UseManualClock(true);
        const CZRTController* tracer = scene.framework->GetViewerSet()->GetRTController(viewer);
        ASSERT_TRUE(tracer);
        // Alone, the tracer may use the long step and finishes the large view in one frame. Beside
        // the other scene it must stop early, so the picture is still incomplete.
        EXPECT_EQ(tracer->GetState() == kZRTStateFinished, isAlone);
        scene.RemoveViewer(viewer);
    }
}

// Smoothed and traced pictures take long, so a finished one isn't drawn again.
TEST_F(Viewer3D, LeavesAFinishedPictureAlone) {
    CZShape* quad = scene.AddQuad({0, 0, 0}, 20, 20, {1, 0, 0});
    scene.framework->SetCoreLoad(1);
    // A long step lets the traced picture finish within the single frame that is drawn for each
    // colour.
    scene.world->SetParamLong(kZParamWorldStepTime, 0, 1'000'000);
    for (const bool isTraced : {false, true}) {
        SCOPED_TRACE(isTraced);
        scene.camera->SetViewMode(isTraced ? kZViewRayTraced : kZViewByMaterial);
        scene.camera->SetAntialiasingMode(kZCameraSmoothStill);
        CZViewer3D* viewer = scene.AddWindowedViewer(64, 48, true);
        for (const CZColor& color : {CZColor(0, 1, 0), CZColor(0, 0, 1)}) {
            quad->GetMaterial()->SetActiveColor(color);
            // On the second colour, this also shows that a finished picture doesn't stay valid
            // when the material changes.
            EXPECT_FALSE(viewer->IsUpToDate());
            UseManualClock(false);
            viewer->RenderFrame(0);
            UseManualClock(true);
            EXPECT_FALSE(viewer->IsUpToDate()) << "the window hasn't shown it yet";
            viewer->Paint();
            // One Paint isn't taken as enough: the picture may need a second one before the window
            // shows its final state.
            viewer->Paint();
            EXPECT_TRUE(viewer->IsUpToDate());
        }
        scene.RemoveViewer(viewer);
    }
}

// ---- The clip box

TEST_F(Viewer3D, RedrawsOnlyTheClipBox) {
    auto box = static_cast<CZClipBox*>(scene.framework->CreateDataMap(kZClassClipBox));
    scene.framework->AddDataMapToWorld(box, 0);
    for (int id : {kZParamCubeSizeX, kZParamCubeSizeY, kZParamCubeSizeZ}) box->SetParamFloat(id, 0, 20);
    box->MarkLoaded();
    CZShape* shape = scene.AddShape(box, nullptr, {10, 0, 0});  // x 32 to 51, y 14 to 33
    scene.AddQuad({0, 0, 0}, 64, 48, {1, 0, 0, 1});
    CZViewer3D* viewer = scene.AddWindowlessViewer(64, 48);
    // The set holds the box, but a viewer obeys it only after it has been enabled there.
    scene.framework->GetViewerSet()->SetClipBox(box);
    viewer->EnableClipBox();
    viewer->RenderFrame(0);
    CZRect clip;
    viewer->GetPort()->GetClipRect(&clip);
    EXPECT_NEAR(clip.x, 32, 1);
    EXPECT_NEAR(clip.width, 20, 2);
    EXPECT_NEAR(clip.y, 14, 1);
    EXPECT_NEAR(clip.height, 20, 2);
    EXPECT_TRUE(shape->IsVisible()) << "it was hidden for the frame only";

    CZPicture picture = CZPicture::FromPort(viewer->GetPort());
    EXPECT_TRUE(IsNear(picture.At(42, 24), {255, 0, 0}));
    // This pixel lies on the red quad but outside the box, so it isn't drawn. Red here would mean
    // that the frame ignored the box.
    EXPECT_FALSE(IsNear(picture.At(10, 24), {255, 0, 0}));

    EXPECT_FALSE(viewer->IsUpToDate());
    viewer->RenderFrame(0);
    EXPECT_TRUE(viewer->IsUpToDate());
    // Without the box, the parts outside it are missing from the picture, so the viewer must no
    // longer count as up to date.
    scene.framework->GetViewerSet()->SetClipBox(nullptr);
    EXPECT_FALSE(viewer->IsUpToDate());
}
