// The layers of a multi-pass render, and pictures composed from them.
#include <gtest/gtest.h>

#include "raytracer/rt_scene.h"

namespace {

CZPicture GetLayer(const RTScene& scene, int layer) {
    CZImageBuffer image;
    EXPECT_EQ(scene.controller.GetLayerImage(&image, layer), kZDone) << layer;
    return RTScene::ToPicture(image, false);
}

}  // namespace

TEST(LayerImages, CutTheSceneOut) {
    RTScene scene(64, 48);
    scene.world->GetSamplingSettings().m_multiPass = true;
    scene.world->GetSamplingSettings().m_rounds = 16;
    scene.world->GetSamplingSettings().m_twoLuminanceLayers = false;
    scene.world->GetSamplingSettings().m_defaultLightSize = 0;
    CZDirectionalLight* sun = scene.AddSun();
    CZOrientation slanted;
    slanted.PointAxisAt(2, {1, 0, 1});
    sun->GetKS()->SetOrientation(slanted);

    // A box on a floor that only catches its shadow.
    CZShape* floor = scene.AddQuad({0, 0, 0}, 50, 40, {0.9f, 0.9f, 0.9f});
    scene.AddBox({4, -6, 4}, {12, 12, 4}, {0.2f, 0.8f, 0.2f});
    floor->SetExcludedFromLayers(true);
    scene.Bind();
    constexpr int kAll = 63;
    scene.controller.SetLayerRequest(kAll);
    const CZPicture whole = scene.Render();

    const CZPicture base = GetLayer(scene, kZRTLayerBase), alpha = GetLayer(scene, kZRTLayerAlpha);
    EXPECT_EQ(alpha.At(42, 24).r, 0) << "the box";
    EXPECT_EQ(alpha.At(10, 10).r, 255) << "the floor counts for nothing";
    EXPECT_EQ(alpha.At(2, 2).r, 255);

    // Composed with another picture, the box looks as it does in the scene.
    const CZPixel other{10, 60, 200};
    auto compose = [&](int x, int y) {
        const CZPixel b = base.At(x, y);
        const int a = alpha.At(x, y).r;
        return CZPixel{b.r + other.r * a / 255, b.g + other.g * a / 255, b.b + other.b * a / 255};
    };
    EXPECT_TRUE(IsNear(compose(42, 24), whole.At(42, 24), 6));
    EXPECT_TRUE(IsNear(compose(10, 10), other, 2));

    // The shadow falls to the left, partly behind the box.
    const CZPicture shadow = GetLayer(scene, kZRTLayerShadow);
    EXPECT_LT(shadow.At(32, 24).r, 200);
    EXPECT_GT(shadow.At(55, 24).r, 240);
    for (int layer : {kZRTLayerReflection, kZRTLayerReflectAlpha, kZRTLayerReflectance})
        EXPECT_EQ(GetLayer(scene, layer).GetWidth(), 64);

    // GetLayerImage returns a single layer, and only if it was requested.
    CZImageBuffer image;
    for (int layer : {0, 3, 64}) EXPECT_EQ(scene.controller.GetLayerImage(&image, layer), kZFailed) << layer;
    scene.controller.SetLayerRequest(kZRTLayerShadow);
    scene.Render();
    EXPECT_EQ(scene.controller.GetLayerImage(&image, kZRTLayerBase), kZFailed);
    EXPECT_EQ(GetLayer(scene, kZRTLayerShadow).GetWidth(), 64);
}

// Reflections are stored in their own layers.
TEST(LayerImages, TakeReflectionsApart) {
    RTScene scene(64, 48);
    scene.world->GetSamplingSettings().m_multiPass = true;
    scene.world->GetSamplingSettings().m_rounds = 8;
    scene.AddSun();
    CZShape* mirror = scene.AddQuad({0, 0, 0}, 40, 40, {0.9f, 0.9f, 0.9f});
    CZOrientation tilted;
    tilted.PointAxisAt(2, {1, 0, 1});
    mirror->GetKS()->SetOrientation(tilted);
    mirror->GetMaterial()->SetKind(kZMaterialMetal);
    mirror->GetMaterial()->SetRoughness(0);
    mirror->GetMaterial()->SetReflectionLevel(1);
    // The wall is on the right and faces the mirror.
    CZShape* wall = scene.AddShining({60, 0, 0}, 200, 20, {1, 0, 0});
    CZOrientation left;
    left.PointAxisAt(2, {-1, 0, 0});
    wall->GetKS()->SetOrientation(left);
    scene.Bind();
    scene.controller.SetLayerRequest(63);
    scene.Render();
    const CZPixel reflection = GetLayer(scene, kZRTLayerReflection).At(32, 24);
    EXPECT_GT(reflection.r, 150);
    EXPECT_LT(reflection.g, 100);
    EXPECT_LT(GetLayer(scene, kZRTLayerReflectAlpha).At(32, 24).r, 30);
    EXPECT_GT(GetLayer(scene, kZRTLayerReflectance).At(32, 24).g, 150);
}
