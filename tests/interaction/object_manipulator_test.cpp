// Objects under the user's mouse, in a real framework.
#include "interaction/object_manipulator.h"

#include <gtest/gtest.h>

#include "core/scalar.h"
#include "geometry/mesh_primitives.h"
#include "scene/camera.h"
#include "scene/shape.h"
#include "scene/world.h"
#include "support/near.h"
#include "support/user_drag.h"
#include "support/viewer_scene.h"

namespace {

// A view of 64 x 48 pixels, one of them for each unit, with the origin in its middle.
class ObjectManipulator : public testing::Test {
protected:
    ObjectManipulator() { viewer = scene.AddWindowlessViewer(64, 48); }

    CZShape* AddBox(const CZVector3& position, const CZVector3& size, const CZColor& color = {1, 0, 0}) {
        CZShape* box = scene.AddShape(scene.framework.Add<CZMeshCube>(), scene.MakeMaterial(color), position);
        box->GetKS()->SetScale(size);
        return box;
    }

    ViewerScene scene;
    CZViewer3D* viewer = nullptr;
};

CZOrientation MakeTurn(const CZVector3& axis, float degrees) {
    CZOrientation turn;
    turn.SetAxisAngle(axis, degrees * kZPi / 180);
    return turn;
}

}  // namespace

TEST_F(ObjectManipulator, MovesObjectsInEveryMode) {
    struct Case {
        int mode;
        CZVector3 moved;  // by a drag of 10 to the right and 6 up
        float step = 0;
    };
    const Case cases[] = {
        {kZTranslateFree, {10, 6, 0}}, {kZTranslateHorizontal, {10, 0, 0}}, {kZTranslateVertical, {0, 6, 0}},
        {kZTranslateX, {0, 6, 0}},  // the object lies on its side
        {kZTranslateY, {10, 0, 0}},    {kZTranslateZ, {0, 0, 0}},           {kZTranslateFree, {12, 8, 0}, 4},
    };
    CZShape* box = AddBox({0, 0, 0}, {4, 4, 4});
    for (const bool orthographic : {true, false}) {
        scene.camera->SetOrthographic(orthographic);
        scene.camera->SetNearDistance(orthographic ? 0 : 1);
        if (!orthographic) {
            // The plane through the object looks as it did.
            scene.camera->SetFieldOfView(2 * std::atan(24 / 100.0f));
        }
        for (const Case& c : cases) {
            box->GetKS()->SetPosition({0, 0, 0});
            box->GetKS()->SetOrientation(MakeTurn({0, 0, 1}, 90));
            UserDrag drag(scene.framework, {box}, {.mode = c.mode, .step = c.step}, 32, 24);
            drag.MoveTo(37, 20);
            drag.MoveTo(42, 18);
            EXPECT_TRUE(Near(box->GetKS()->GetPosition(), c.moved, 1e-3f)) << "mode " << c.mode;
            drag.MoveTo(32, 24);
            EXPECT_TRUE(Near(box->GetKS()->GetPosition(), {0, 0, 0}, 1e-3f)) << "mode " << c.mode;
        }
    }
}
