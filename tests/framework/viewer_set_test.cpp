// The framework's registry for drawing: cameras, clip boxes, shared pictures, textures and lamps.
#include "framework/viewer_set.h"

#include <gtest/gtest.h>

#include "core/byte_streams.h"
#include "core/status.h"
#include "entity/processor.h"
#include "framework/framework.h"
#include "framework/measurement_viewer.h"
#include "geometry/mesh_primitives.h"
#include "material/image.h"
#include "material/material.h"
#include "material/texture_buffer.h"
#include "raytracer/rt_controller.h"
#include "scene/camera.h"
#include "scene/camera_follower.h"
#include "scene/clip_box.h"
#include "scene/full_ks.h"
#include "scene/shape.h"
#include "scene/universe.h"
#include "scene/world.h"
#include "support/memory_ostream.h"
#include "support/viewer_scene.h"

namespace {

// Every test starts with a new scene. `set` is borrowed from its framework and is valid only as
// long as the scene lives, so `scene` must stay declared above it: members are initialized in the
// order of their declaration.
class ViewerSet : public testing::Test {
protected:
    // Makes a white picture of 2 x 2 pixels. With three bytes a pixel, that takes 2 * 2 * 3 = 12
    // bytes, and the buffer is moved into the set. The name may be null.
    CZTextureBuffer* MakeBuffer(const char* name) {
        CZBufferPtr pixels = ZAllocBuffer(12);
        std::fill_n(pixels.get(), 12, uint8_t(255));
        return set->CreateTextureBuffer(name, std::move(pixels), 2, 2, kZPixelRGB, 1, 1);
    }

    ViewerScene scene;
    CZViewerSet* set = scene.framework->GetViewerSet();
};

// Replaces the processor that moves the cursor of a scene.
class CursorUpdater : public CZProcessor, public IZCameraFollower {
public:
    int GetTypeId() const override { return kZClass3DCursorUpdater; }
    int GetChunkBeginTag() const override { return 0; }
    int GetChunkEndTag() const override { return 0; }
    int Update() override { return kZNothingToDo; }
    CZCamera* GetFollowedCamera() const override { return camera; }
    void FollowCamera(CZCamera* newCamera) override { camera = newCamera; }
    // Changes only through FollowCamera, since Update does nothing, so a test can read here which
    // camera the cursor was last told to follow.
    CZCamera* camera = nullptr;
};

}  // namespace

TEST_F(ViewerSet, ClipsWhatAnyCameraShows) {
    CZViewer3D* viewer = scene.AddWindowlessViewer(16, 12);
    // This camera isn't made by the framework. It goes out of scope before the scene does, while
    // the viewer still shows it.
    CZCamera own;
    auto *first = scene.framework.Add<CZClipBox>(), *second = scene.framework.Add<CZClipBox>();
    set->SetClipBox(first);
    set->SetViewerCamera(viewer, &own);
    EXPECT_EQ(own.GetClipBox(), first);
    // The new box must reach the camera that the viewer shows and also the one of the scene, which
    // this viewer doesn't show at the moment.
    set->SetClipBox(second);
    EXPECT_EQ(own.GetClipBox(), second);
    EXPECT_EQ(scene.camera->GetClipBox(), second);

    // A new clip box also applies to a camera that isn't shown at the moment.
    set->SetViewerCamera(viewer, scene.camera);
    set->SetClipBox(first);
    set->SetViewerCamera(viewer, &own);
    EXPECT_EQ(own.GetClipBox(), first);
}

TEST_F(ViewerSet, LeavesACameraTheClipBoxThatItBrings) {
    CZViewer3D* viewer = scene.AddWindowlessViewer(16, 12);
    CZCamera own;
    auto *common = scene.framework.Add<CZClipBox>(), *mine = scene.framework.Add<CZClipBox>();
    set->SetClipBox(common);
    // The order matters: the camera has its own box before it is shown, and showing it must not
    // replace that box by the common one.
    own.SetClipBox(mine);
    set->SetViewerCamera(viewer, &own);
    EXPECT_EQ(own.GetClipBox(), mine);

    // While there is no common clip box, other cameras use this one, too.
    set->SetClipBox(nullptr);
    own.SetClipBox(mine);
    // The box was set on `own` alone, yet a camera that is added afterwards gets it.
    EXPECT_EQ(scene.AddCamera({0, 0, 50})->GetClipBox(), mine);
}

// A program that embeds the engine may delete its own camera at any time.
TEST_F(ViewerSet, DrawsNothingThroughACameraThatIsGone) {
    scene.AddQuad({0, 0, 0}, 64, 48, {1, 0, 0, 1});
    CZViewer3D* viewer = scene.AddWindowlessViewer(16, 12);
    // A camera can go in two ways, and the viewer must notice both: through the framework, or by a
    // plain delete that the framework isn't asked about. Each round needs a new camera, as the
    // last one is gone.
    for (const bool byFramework : {true, false}) {
        auto own = static_cast<CZCamera*>(scene.framework->CreateObject(kZClassCamera));
        own->SetKinematicState(scene.MakeState({0, 0, 50}), false);
        set->SetViewerCamera(viewer, own);
        // A frame is drawn while the camera still exists, so that the viewer has used it and has
        // something to forget when it is deleted.
        viewer->IsUpToDate();
        viewer->RenderFrame(0);
        if (byFramework)
            scene.framework->DeleteObject(own, false);
        else
            delete own;
        EXPECT_FALSE(viewer->IsUpToDate());
        EXPECT_FALSE(viewer->IsReadyToDraw());
        // These calls have no results to compare. They must merely return without touching the
        // deleted camera, which a memory checker would report.
        viewer->RenderFrame(0);
        viewer->Paint();
        viewer->Pick(1, 8, 6, 4, 4);
    }
    // The viewer isn't spoiled by the loss: with another camera it draws the red quad again, here
    // at the middle of its 16 x 12 pixels.
    set->SetViewerCamera(viewer, scene.camera);
    EXPECT_TRUE(IsNear(scene.Draw(viewer).At(8, 6), {255, 0, 0}));
}

TEST_F(ViewerSet, GivesViewersAnotherCameraWhenTheirsGoes) {
    auto updater = new CursorUpdater;
    updater->SetFramework(scene.framework);
    // The processor must be in place before a viewer switches its camera, or it would miss the
    // call of FollowCamera that is checked below.
    scene.framework->AddProcessor(updater, false);
    CZCamera* first = scene.camera;
    CZCamera* second = scene.AddCamera({0, 0, 50});
    second->SetName("Side");
    // Names are compared with their case, so "side" doesn't find "Side".
    EXPECT_EQ(set->FindCameraByName("Side"), second);
    EXPECT_EQ(set->FindCameraByName("side"), nullptr);
    EXPECT_EQ(set->FindCameraByName(""), nullptr);

    CZViewer3D* viewer = scene.AddWindowlessViewer(16, 12);
    CZViewer3D* other = scene.AddWindowlessViewer(16, 12);
    // Switching takes the cursor along to the new camera. Only `other` changes, so the first
    // camera is still shown by `viewer`.
    set->SwitchViewerCamera(other, second);
    EXPECT_EQ(updater->camera, second);
    EXPECT_TRUE(set->IsCameraShown(first));

    // When the first camera is deleted, its viewers and the cursor switch to the second.
    scene.framework->DeleteObject(first, false);
    EXPECT_EQ(viewer->GetCamera(), second);
    EXPECT_EQ(updater->camera, second);
    // A camera counts as shown until the last of its viewers is detached. Both viewers show the
    // second one now, so it takes two calls.
    set->DetachViewerCamera(other);
    EXPECT_TRUE(set->IsCameraShown(second)) << "one viewer still shows it";
    set->DetachViewerCamera(viewer);
    EXPECT_FALSE(set->IsCameraShown(second));
}

TEST_F(ViewerSet, KeepsItsOwnCamerasApart) {
    CZViewer3D* viewer = scene.AddWindowlessViewer(16, 12);
    // The set has cameras for its own purposes, besides those of the user. They must never be
    // handed to a viewer as a replacement.
    CZCamera* printCamera = set->GetMeasurementViewer()->GetCamera();
    ASSERT_NE(printCamera, nullptr);
    EXPECT_NE(set->GetMultiLayerRTController()->GetCamera(), nullptr);
    // The set's two cameras still exist at this point, but the viewer is left with none rather
    // than with one of them.
    scene.framework->DeleteObject(scene.camera, false);
    EXPECT_EQ(viewer->GetCamera(), nullptr) << "no camera of the user's is left";

    // These cameras are created again after a reload. Without a scene there are none.
    scene.framework->DeleteWorld(0);
    EXPECT_EQ(set->GetMeasurementViewer(), nullptr);
    EXPECT_EQ(set->GetMultiLayerRTController(), nullptr);
    // Without a scene there is no measurement viewer to take the settings, so the call reports a
    // failure.
    EXPECT_EQ(set->SetMeasurements("stack=N"), kZFailed);
    scene.MakeWorld();
    EXPECT_NE(set->GetMeasurementViewer()->GetCamera(), nullptr);
    EXPECT_NE(set->GetMultiLayerRTController()->GetCamera(), nullptr);
    // Although the set's own cameras exist again, the first camera that is found is the one of the
    // scene.
    EXPECT_EQ(set->GetFirstCamera(), scene.camera);
}

// Each buffer starts with one reference, and each successful search adds another that the caller
// must release. So a buffer that was created and found once needs two releases before it is gone.
TEST_F(ViewerSet, SharesTextureBuffersByName) {
    CZTextureBuffer* unnamed = MakeBuffer(nullptr);
    CZTextureBuffer* buffer = MakeBuffer("wood");
    // A second buffer of the same name is allowed. The search returns the older one as long as
    // that exists.
    CZTextureBuffer* namesake = MakeBuffer("wood");
    EXPECT_EQ(set->FindTextureBuffer("wood"), buffer);
    EXPECT_EQ(buffer->GetRefCount(), 2);
    EXPECT_EQ(set->FindTextureBuffer(""), unnamed);
    EXPECT_EQ(set->FindTextureBuffer("stone"), nullptr);

    set->ReleaseTextureBuffer(buffer);
    // This search adds a reference again: the count went from 2 to 1 by the release and is now
    // back at 2. Hence the two releases that follow, after which the namesake is found.
    EXPECT_EQ(set->FindTextureBuffer("wood"), buffer) << "somebody holds it still";
    set->ReleaseTextureBuffer(buffer);
    set->ReleaseTextureBuffer(buffer);
    EXPECT_EQ(set->FindTextureBuffer("wood"), namesake);
    set->ReleaseTextureBuffer(namesake);
    set->ReleaseTextureBuffer(namesake);
    EXPECT_EQ(set->FindTextureBuffer("wood"), nullptr);
    set->ReleaseTextureBuffer(unnamed);
    set->ReleaseTextureBuffer(unnamed);
}

TEST_F(ViewerSet, ReleasesTexturesWithTheLastPortOfTheirKind) {
    CZShape* quad = scene.AddQuad({0, 0, 0}, 64, 48, {1, 1, 1, 1});
    CZImage* image = scene.MakeImage("red", std::vector<CZColor>(4, {1, 0, 0, 1}));
    quad->GetMaterial()->SetImageMap(image);
    quad->GetMaterial()->GetPlacement().SetUVProjection(kZUVBoxByExtents);
    // The texture id is asked for by this flag, so the test must use the same value as the
    // placement that is drawn, or it would look for a different texture.
    bool mipMapped = quad->GetMaterial()->GetPlacement().IsMipMapped();
    CZViewer3D* first = scene.AddWindowlessViewer(16, 12);
    CZViewer3D* second = scene.AddWindowlessViewer(16, 12);
    EXPECT_TRUE(IsNear(scene.Draw(first).At(8, 6), {255, 0, 0}));
    // The picture has a texture only since it was drawn. An id of -1 means that there is none.
    int id = image->GetTextureId(false, mipMapped);
    EXPECT_NE(id, -1);

    // The other port still uses the texture.
    scene.RemoveViewer(first);
    EXPECT_EQ(image->GetTextureId(false, mipMapped), id);
    EXPECT_TRUE(IsNear(scene.Draw(second).At(8, 6), {255, 0, 0}));
    // With the last viewer the texture goes, too, and the image must forget its id. Otherwise the
    // viewer created below would draw with an id that is no longer valid.
    scene.RemoveViewer(second);
    EXPECT_EQ(image->GetTextureId(false, mipMapped), -1);
    EXPECT_TRUE(IsNear(scene.Draw(scene.AddWindowlessViewer(16, 12)).At(8, 6), {255, 0, 0}));
}

TEST_F(ViewerSet, ChoosesAColourThatStandsOut) {
    struct Case {
        CZColor background;
        float expected;
    };
    // A dark colour is expected as 0 and a bright one as 1. The overall brightness doesn't decide:
    // the second background is lighter than the first on the whole, yet it gets the bright colour,
    // because its red is 0.7 and not 0.71.
    for (const Case& c :
         {Case{{0.71f, 0.71f, 0.71f, 1}, 0}, Case{{0.7f, 1, 1, 1}, 1}, Case{{0, 0, 0, 1}, 1}}) {
        set->UpdateContrastMaterial(c.background);
        EXPECT_EQ(set->GetContrastMaterial()->GetActiveColor().r, c.expected);
    }
}

// A shape is listed while three things hold: its material emits light, the range isn't 0, and it
// has a geometry. The test takes these away and gives them back one at a time, and the list must
// follow at once.
TEST_F(ViewerSet, FollowsShapesThatShine) {
    CZShape* shape = scene.AddQuad({0, 0, 0}, 1, 1, {1, 1, 1, 1});
    CZMaterial* lamp = scene.MakeMaterial({1, 1, 1, 1});
    lamp->SetEmitterType(kZEmitterLight);
    EXPECT_TRUE(set->GetEmitterShapes().empty());
    shape->SetMaterial(lamp);
    EXPECT_EQ(set->GetEmitterShapes().size(), 1u);
    lamp->SetEmitterRange(0);
    EXPECT_TRUE(set->GetEmitterShapes().empty());
    lamp->SetEmitterRange(100);
    EXPECT_EQ(set->GetEmitterShapes().size(), 1u);
    shape->ClearGeometry();
    EXPECT_TRUE(set->GetEmitterShapes().empty());
    shape->SetGeometry(scene.MakeQuadMesh(1, 1));
    EXPECT_EQ(set->GetEmitterShapes().size(), 1u);

    // Openings to the sky are only listed while they are tracked.
    scene.framework->SetEmitterTracking(false, false);
    // As a portal, the shape leaves the list of lamps. It enters the other list only when tracking
    // is switched on, without another change to the material.
    lamp->SetEmitterType(kZEmitterPortal);
    EXPECT_TRUE(set->GetEmitterShapes().empty());
    EXPECT_TRUE(set->GetPortalShapes().empty());
    scene.framework->SetEmitterTracking(true, false);
    EXPECT_EQ(set->GetPortalShapes().size(), 1u);
    scene.framework->SetEmitterTracking(false, false);
    EXPECT_TRUE(set->GetPortalShapes().empty());

    scene.framework->SetEmitterTracking(true, true);
    // The list must drop a shape that is deleted while it is tracked, or it would keep a dangling
    // pointer.
    scene.framework->DeleteObject(shape, false);
    EXPECT_TRUE(set->GetPortalShapes().empty());
}

TEST_F(ViewerSet, PassesOverSettingsOfAuthors) {
    MemoryOStream stream;
    EXPECT_EQ(set->WriteData(stream), kZDone);
    // With nothing to store, the record is just a count of zero in four bytes.
    EXPECT_EQ(stream.GetBytes(), std::string(4, '\0'));

    struct Case {
        std::string bytes;
        int expected;
        int position;
    };
    // A record is a count, then a size and that many bytes for each entry. The second case has one
    // entry of 3 bytes, so reading ends at 4 + 4 + 3 = 11 and leaves the last byte for whoever
    // reads next. The sizes of the last two are 0x7fffffff, far more than there is, and -4. Both
    // are refused right after the size, at 8.
    const Case cases[] = {{BytesFromHex("00000000ff"), kZDone, 4},
                          {BytesFromHex("0100000003000000aabbccff"), kZDone, 11},
                          {BytesFromHex("01000000ffffff7f"), kZBadStream, 8},
                          {BytesFromHex("01000000fcffffff"), kZBadStream, 8}};
    for (const Case& c : cases) {
        CZIMemoryStream input;
        input.SetData(c.bytes.data(), c.bytes.size());
        EXPECT_EQ(set->ReadData(input), c.expected);
        EXPECT_EQ(input.Tell(), c.position);
    }
}
