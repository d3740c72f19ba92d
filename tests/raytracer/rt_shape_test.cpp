/*
 * Checks how a ray-traced shape takes its colour, coverage, texture and emitting area from the
 * material of a scene object. The fixture supplies a quad and a material list, and the tests build
 * a CZRTShape on them, change the object or its material and ask the shape again. Changes within a
 * material reach the shape through Prepare, while a switch to another material goes through
 * UpdateMaterial. One test needs no shape and asks directly whether an object is visible.
 */
#include "raytracer/rt_shape.h"

#include <gtest/gtest.h>

#include "core/hit_differentials.h"
#include "framework/framework.h"
#include "framework/viewer_set.h"
#include "geometry/mesh_surface.h"
#include "material/image.h"
#include "material/material.h"
#include "raytracer/material_list.h"
#include "raytracer/object_marks.h"
#include "raytracer/rt_settings.h"
#include "scene/shape.h"
#include "scene/world.h"
#include "support/near.h"
#include "support/viewer_scene.h"

namespace {

class RTShape : public testing::Test {
protected:
    ViewerScene scene;
    // Built from the framework of the scene, as the quad below is, so the scene has to be declared
    // before both.
    CZRTMaterialList materials{scene.framework->GetViewerSet()};
    CZShape* object = scene.AddQuad({0, 0, 0}, 10, 4, {1, 1, 1});

    void SetUp() override {
        auto* mesh = static_cast<CZMeshSurface*>(object->GetGeometry());
        mesh->SetUVMode(kZUVPerVertex);
        mesh->SetUVFlag();
        object->GetMaterial()->SetKind(kZMaterialDielectric);
    }
    // Prepares the materials and the shape as each render does.
    void Prepare(CZRTShape* shape) {
        for (const auto& material : materials.GetMaterials()) {
            material->MarkForTextureCheck();
            material->RefreshTexture(&materials, true);
            material->Update(CZRTSettings(), nullptr);
        }
        // Only after the loop is it settled which textures are still in use. Releasing the others
        // first means that none of them is prepared in vain.
        materials.ReleaseSpareTextures();
        for (const auto& texture : materials.GetTextures()) texture->Prepare();
        // Comes last, as the shape relies on its material and texture being up to date.
        shape->Prepare();
    }
    // A hit that carries only texture coordinates. The flag tells the lookup not to expect
    // differentials.
    static CZHitAttributes At(float u, float v) {
        CZHitAttributes hit;
        hit.u = u;
        hit.v = v;
        hit.withoutDifferentials = true;
        return hit;
    }
};

TEST_F(RTShape, ShowsThePictureOfItsMaterial) {
    CZRTShape shape(object, &materials, nullptr);
    CZMaterial* material = object->GetMaterial();
    material->SetActiveColor({1, 1, 0});
    Prepare(&shape);
    CZVector3 color;
    EXPECT_EQ(shape.GetSurfaceColor(At(0.25f, 0.25f), &color), 1);
    EXPECT_TRUE(Near(color, {1, 1, 0}));
    EXPECT_FALSE(shape.IsTextured());

    // The lower left field is red and half transparent, the one beside it white.
    CZImage* image = scene.MakeImage("fields", {{1, 0, 0, 0.5f}, {1, 1, 1}, {0, 0, 1}, {0, 1, 0}});
    material->SetImageMap(image);
    // Without smoothing, a lookup gives the field it falls in: at v = 0.25, u = 0.25 is the red
    // field and u = 0.75 the white one.
    material->GetPlacement().SetSmooth(false);
    ASSERT_TRUE(shape.GetMaterial()->IsTextureStale());
    Prepare(&shape);
    EXPECT_FALSE(shape.GetMaterial()->IsTextureStale());
    EXPECT_TRUE(shape.IsTextured());
    EXPECT_TRUE(shape.NeedsTextureCoordinates());
    // Read back from the image, so that the expected values follow the alpha it really holds.
    const float alpha = image->GetMinAlpha();
    // The material is {1, 1, 0}. Multiplying it by red gives {1, 0, 0}, and replacing gives the
    // picture's own colour, both with the picture's alpha as coverage. Blending uses the alpha to
    // mix the two colours and covers fully: green becomes 1 * (1 - alpha) + 0 * alpha.
    struct {
        int mode;
        float u, coverage;
        CZVector3 color;
    } cases[] = {{kZPictureMultiplies, 0.75f, 1, {1, 1, 0}},
                 {kZPictureMultiplies, 0.25f, alpha, {1, 0, 0}},
                 {kZPictureReplaces, 0.75f, 1, {1, 1, 1}},
                 {kZPictureReplaces, 0.25f, alpha, {1, 0, 0}},
                 {kZPictureBlends, 0.25f, 1, {1, 1 - alpha, 0}}};
    for (const auto& c : cases) {
        material->GetPlacement().SetTextureMode(c.mode);
        EXPECT_NEAR(shape.GetSurfaceColor(At(c.u, 0.25f), &color), c.coverage, 0.01f) << c.mode;
        EXPECT_TRUE(Near(color, c.color, 0.01f)) << c.mode;
    }

    // The texture is released when the material loses its picture.
    material->DetachImageMap(image, false);
    Prepare(&shape);
    EXPECT_FALSE(shape.IsTextured());
    EXPECT_EQ(materials.GetTextures().size(), 1u);
}

TEST_F(RTShape, FollowsItsObjectToAnotherMaterial) {
    CZRTShape shape(object, &materials, nullptr);
    Prepare(&shape);
    // The 5 is a marker: it survives an update that finds the same material, and a real switch
    // resets it to -1.
    shape.materialRevision = 5;
    shape.UpdateMaterial(&materials, nullptr);
    EXPECT_EQ(shape.materialRevision, 5);

    CZMaterial* other = scene.MakeMaterial({0, 0, 1});
    object->SetMaterial(other);
    EXPECT_TRUE(shape.IsMaterialStale(nullptr));
    shape.UpdateMaterial(&materials, nullptr);
    EXPECT_EQ(shape.GetMaterial()->GetMaterial(), other);
    EXPECT_EQ(shape.materialRevision, -1);

    // An object without a material gets the default one.
    object->SetMaterial(nullptr);
    CZMaterial* standIn = scene.MakeMaterial({0, 1, 0});
    shape.UpdateMaterial(&materials, standIn);
    EXPECT_EQ(shape.GetMaterial()->GetMaterial(), standIn);
    materials.ReleaseSpareMaterials();
    EXPECT_EQ(materials.GetMaterials().size(), 1u);
}

TEST_F(RTShape, KnowsItsAreaAndWhatShowsThrough) {
    CZRTShape shape(object, &materials, nullptr);
    object->GetMaterial()->SetEmitterType(kZEmitterLight);
    object->GetMaterial()->SetEmitterOn(true);
    Prepare(&shape);
    // The quad measures 10 by 4.
    EXPECT_NEAR(shape.GetEmittingArea(), 40, 1e-3f);

    object->GetMaterial()->SetTransmission(1);
    Prepare(&shape);
    // The odd start value shows that a fully transmitting surface returns a coverage of 0 and
    // leaves the colour as it was.
    CZVector3 color(3, 3, 3);
    EXPECT_EQ(shape.GetSurfaceColor(At(0, 0), &color), 0);
    EXPECT_EQ(color.x, 3);
}

TEST_F(RTShape, IsVisibleAloneWhenItIsSelected) {
    EXPECT_TRUE(ZIsRayTraceVisible(object, nullptr, false));
    EXPECT_FALSE(ZIsRayTraceVisible(object, nullptr, true));
    scene.world->SelectParam(kZWholeEntity);
    EXPECT_TRUE(ZIsRayTraceVisible(object, nullptr, true));
}

}  // namespace
