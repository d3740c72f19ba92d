// Finding the objects under the pointer.
#include <gtest/gtest.h>
#include <set>

#include "core/status.h"
#include "framework/framework.h"
#include "framework/viewer3d.h"
#include "framework/viewer_set.h"
#include "geometry/mesh_surface.h"
#include "material/image.h"
#include "material/material.h"
#include "platform/system_info.h"
#include "scene/camera.h"
#include "scene/full_ks.h"
#include "scene/image_object.h"
#include "scene/lights.h"
#include "scene/shape.h"
#include "scene/world.h"
#include "support/viewer_scene.h"

namespace {

constexpr int kPickMode = 1;

// A red quad in the middle, which covers a part of the larger quad behind it.
class Picking : public testing::TestWithParam<bool> {
protected:
    Picking() {
        back = scene.AddQuad({10, 0, 0}, 20, 20, {0, 0, 1, 1});   // x 32 to 51, y 14 to 33
        front = scene.AddQuad({0, 0, 10}, 10, 10, {1, 0, 0, 1});  // x 27 to 36, y 19 to 28
        viewer = GetParam() ? scene.AddWindowedViewer(64, 48, true) : scene.AddWindowlessViewer(64, 48);
    }
    // Picks in 4 x 4 pixels, as a click does: two to the left of the pointer and one to the right, one above
    // it and two below.
    CZObject* PickAt(int x, int y) {
        viewer->Pick(kPickMode, x, y, 4, 4);
        return viewer->GetPickedObject();
    }

    ViewerScene scene;
    CZShape* back;
    CZShape* front;
    CZViewer3D* viewer;
};

INSTANTIATE_TEST_SUITE_P(, Picking, testing::Bool(),
                         [](const auto& info) { return info.param ? "OnAWindow" : "OnAPage"; });

}  // namespace

TEST_P(Picking, FindsTheObjectUnderThePointer) {
    struct Case {
        int x, y;
        CZObject* expected;
    };
    const Case cases[] = {
        // Across the middle: the background, the front quad, the rest of the other one, the background.
        {25, 24, nullptr},
        {26, 24, front},
        {36, 24, front},
        {38, 24, back},
        {53, 24, back},
        {54, 24, nullptr},
        // Down a column that crosses both.
        {34, 11, nullptr},
        {34, 12, back},
        {34, 17, back},
        {34, 20, front},
        {34, 27, front},
        {34, 29, back},
        {34, 34, back},
        {34, 35, nullptr},
    };
    for (const Case& c : cases) EXPECT_EQ(PickAt(c.x, c.y), c.expected) << c.x << ", " << c.y;

    // A rectangle over the whole view lists every object once.
    viewer->Pick(kPickMode, 32, 24, 64, 48);
    ASSERT_EQ(viewer->GetPickList()->GetCount(), 2);
    EXPECT_EQ((*viewer->GetPickList())[0], back);
    EXPECT_EQ((*viewer->GetPickList())[1], front);

    // In a view of twice the size, the objects are twice as large.
    ASSERT_FALSE(ZFailed(viewer->Resize(128, 96)));
    EXPECT_EQ(PickAt(54, 48), front);
    EXPECT_EQ(PickAt(52, 48), nullptr);
    EXPECT_EQ(PickAt(103, 48), back);
}

TEST_P(Picking, DoesNotDisturbTheView) {
    CZPicture before = scene.Draw(viewer);
    PickAt(30, 24);
    EXPECT_TRUE(viewer->GetPort()->IsCurrent());
    EXPECT_TRUE(viewer->GetPort()->IsScissor());
    EXPECT_EQ(viewer->GetPort()->GetModelViewMatrix().e[0], 1);
    EXPECT_EQ(scene.Draw(viewer).Difference(before), 0);
    EXPECT_EQ(PickAt(30, 24), front) << "and works after a frame";
}

TEST_P(Picking, ForgetsWhatItFoundBefore) {
    EXPECT_EQ(PickAt(30, 24), front);
    // A pick outside of the view, or without a size, clears the old result: its object may be deleted by now.
    EXPECT_EQ(PickAt(1000, 24), nullptr);
    EXPECT_EQ(viewer->GetPickList()->GetCount(), 0);
    viewer->Pick(kPickMode, 30, 24, 0, 0);
    EXPECT_EQ(viewer->GetPickedObject(), nullptr);

    EXPECT_EQ(PickAt(30, 24), front);
    scene.framework->DeleteObject(scene.camera, true);
    ASSERT_EQ(viewer->GetCamera(), nullptr);
    EXPECT_EQ(PickAt(30, 24), nullptr);
}

TEST_P(Picking, FindsWhatCanBePicked) {
    front->GetMaterial()->SetTransmission(0.98f);
    EXPECT_EQ(PickAt(30, 24), front) << "transparent, but there";
    front->SetFlag(kZObjectPickable, false);
    EXPECT_EQ(PickAt(34, 24), back);
    scene.AddLight()->GetKS()->SetPosition({0, 0, 50});
    EXPECT_EQ(PickAt(34, 24), back) << "lights aren't shown";
}

TEST(Picker, TellsAThousandObjectsApart) {
    ViewerScene scene;
    std::vector<CZObject*> objects;
    CZMeshSurface* mesh = scene.MakeQuadMesh(3, 3);
    for (int i = 0; i < 1000; i++) {
        const CZVector3 position(float(i % 40) * 4 - 78, float(i / 40) * 4 - 48, 0);
        objects.push_back(scene.AddShape(mesh, nullptr, position));
    }
    scene.camera->SetViewHeight(120);
    for (const char* adapter : {"PCI\\VEN_8086&DEV_1234", "PCI\\VEN_10DE&DEV_1234"}) {
        SCOPED_TRACE(adapter);
        SetDisplayAdapter(adapter);
        CZViewer3D* viewer = scene.AddWindowedViewer(320, 240, true);
        for (int i : {0, 39, 255, 256, 257, 511, 999}) {
            const int x = 160 + 2 * (i % 40 * 4 - 78), y = 120 - 2 * (i / 40 * 4 - 48);
            viewer->Pick(kPickMode, x, y, 4, 4);
            EXPECT_EQ(viewer->GetPickedObject(), objects[size_t(i)]) << i;
        }
        viewer->Pick(kPickMode, 160, 120, 320, 240);
        std::set<CZObject*> found;
        for (int i = 0; i < viewer->GetPickList()->GetCount(); i++)
            found.insert(static_cast<CZObject*>((*viewer->GetPickList())[i]));
        EXPECT_EQ(found, std::set<CZObject*>(objects.begin(), objects.end()));
    }
    SetDisplayAdapter(nullptr);
}

// Image objects always face the viewer, at their size in pixels. They must be found where they are drawn.
TEST(Picker, FindsPicturesWhereTheyAreSeen) {
    struct Case {
        bool orthographic, anchored, trueDepth;
        int alignment;
    };
    const Case cases[] = {{true, false, false, kZAlignCentered},    {false, false, false, kZAlignCentered},
                          {true, true, false, kZAlignCentered},     {false, true, false, kZAlignCentered},
                          {false, true, false, kZAlignLeftOrAbove}, {false, true, true, kZAlignCentered},
                          {false, true, false, kZAlignRightOrBelow}};
    ViewerScene scene;
    auto* picture = static_cast<CZImageObject*>(scene.framework->CreateObject(kZClassImageObject));
    picture->SetKS(scene.MakeState({0, 0, 0}));
    picture->SetImage(scene.MakeImage("picture", {{1, 0, 0, 1}, {1, 0, 0, 1}, {1, 0, 0, 1}, {1, 0, 0, 1}}));
    picture->SetParamVct2(kZParamImageScreenPosition, 0, {0.5f, 0.5f});
    picture->MarkLoaded();
    scene.framework->AddObjectToCurrentWorld(picture);
    scene.world->AddChild(picture);
    CZViewer3D* viewer = scene.AddWindowlessViewer(64, 48);

    for (const Case& c : cases) {
        // Large coordinates are rounded by more than a picture's distance from the near plane.
        for (float offset : {0.0f, 4321.7f, 15432.1f}) {
            SCOPED_TRACE(testing::Message() << "orthographic " << c.orthographic << ", anchored "
                                            << c.anchored << ", true depth " << c.trueDepth << ", alignment "
                                            << c.alignment << ", at " << offset);
            scene.camera->SetOrthographic(c.orthographic);
            if (!c.orthographic) scene.camera->SetFieldOfView(0.5f);
            const CZOrientation turned = CZOrientation::FromAngles({offset, offset / 2, 0});
            CZFullKS* eye = scene.camera->GetKS();
            eye->SetOrientation(turned);
            eye->SetPosition({offset, -offset, offset / 3});
            picture->SetParamBool(kZParamImageWorldAnchored, c.anchored);
            picture->SetParamBool(kZParamImageTrueDepth, c.trueDepth);
            picture->SetParamLong(kZParamImageHorizontalAlignment, 0, c.alignment);
            picture->SetParamLong(kZParamImageVerticalAlignment, 0, kZAlignCentered);
            if (c.anchored) picture->GetKS()->SetPosition(eye->GetPosition() - turned.GetZAxis() * 50);

            // The picture has 16 x 16 pixels, near the middle of the view.
            int left = c.alignment == kZAlignCentered ? 24 : c.alignment == kZAlignLeftOrAbove ? 16 : 32;
            CZPicture seen = scene.Draw(viewer);
            EXPECT_EQ(seen.Count({255, 0, 0}), 256);
            auto isHit = [&](int x, int y) {
                viewer->Pick(kPickMode, x, y, 4, 4);
                return viewer->GetPickedObject() == picture;
            };
            for (int x : {left + 3, left + 12}) {
                EXPECT_TRUE(IsNear(seen.At(x, 24), {255, 0, 0}));
                EXPECT_TRUE(isHit(x, 24));
            }
            EXPECT_FALSE(isHit(left - 5, 24));
            EXPECT_FALSE(isHit(left + 21, 24));
        }
    }
}

TEST(Picker, IsMissingInAPassiveFramework) {
    ViewerScene scene(48, true);
    scene.AddQuad({0, 0, 0}, 64, 48, {1, 0, 0, 1});
    CZViewer3D* viewer = scene.AddWindowlessViewer(64, 48);
    viewer->Pick(kPickMode, 32, 24, 4, 4);
    EXPECT_EQ(viewer->GetPickedObject(), nullptr);
    EXPECT_EQ(viewer->GetPickList(), nullptr);
}
