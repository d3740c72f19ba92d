/*
 * Checks the light that a cache gathers from traced light paths, first by direct lookups and then
 * in finished pictures. The fixture builds by hand what a render needs: a shape with its materials
 * and textures, a light and a ray tree. Each test then calls Build, which runs the cache through
 * Begin, TraceLight and Finish, and asks Lookup for the light at a point and in a direction. The
 * last test leaves the fixture aside and renders a whole room, to compare the mean brightness of
 * three kinds of daylight.
 */
#include "raytracer/light_cache.h"

#include <gtest/gtest.h>

#include "geometry/kd_tree.h"
#include "raytracer/material_list.h"
#include "raytracer/rt_light.h"
#include "raytracer/rt_scene.h"
#include "raytracer/rt_settings.h"
#include "raytracer/rt_shape.h"
#include "scene/ray_objects.h"
#include "support/near.h"

namespace {

// A lamp over a red floor.
class RTLightCache : public testing::Test {
protected:
    RTScene scene{64, 48};
    CZRTSettings settings;
    // The shapes are given a pointer to this list, so it is declared before them and destroyed
    // after them.
    CZRTMaterialList materials{scene.framework->GetViewerSet()};
    std::vector<std::unique_ptr<CZRTShape>> shapes;
    std::vector<std::unique_ptr<CZRTLight>> lights;
    CZKdTree tree;
    CZKdTreeTraversalState state;
    CZRTLightCache cache;

    void SetUp() override {
        settings.sceneRadius = 100;
        settings.defaultLightSize = 1;
        settings.lightColorShare = 1;

        CZObject* floor = scene.AddQuad({0, 0, 0}, 40, 40, {1, 0.1f, 0.1f});
        // The shape is made first, because it is handed the material list that the loops below go
        // through.
        shapes.push_back(std::make_unique<CZRTShape>(static_cast<CZShape*>(floor), &materials, nullptr));
        for (const auto& material : materials.GetMaterials()) {
            material->MarkForTextureCheck();
            material->RefreshTexture(&materials, true);
            material->Update(settings, nullptr);
        }
        // Textures are prepared only after each material has refreshed its own.
        for (const auto& texture : materials.GetTextures()) texture->Prepare();
        shapes[0]->Prepare();

        auto lamp = static_cast<CZPointLight*>(scene.framework->CreateObject(kZClassPointLight));
        lamp->SetKS(scene.MakeState({0, 0, 20}));
        lamp->SetRadius(20);
        lamp->MarkLoaded();
        scene.framework->AddObjectToCurrentWorld(lamp);
        lights.push_back(std::make_unique<CZRTLight>(lamp));
        lights[0]->Setup(settings, scene.camera, {});
        lights[0]->SetPathShare(lights[0]->GetAveragePower(), 4000);

        CZKdTreeParams params;
        params.minPrimsPerTree = 1;
        CZKdTreeBuildBuffers buffers;
        buffers.Reserve(1, 0);
        // The tree is built over the scene object, not over the CZRTShape made from it.
        tree.BuildOverObjects(ZGetRayObjects(&floor, 1), params, &buffers);
    }

    // Traces the light anew with the given number of bounces. It can be called repeatedly, also
    // after a change of the settings, since it starts the cache and the light's photon count from
    // the beginning.
    void Build(int bounces) {
        settings.lightBounces = bounces;
        // Keeps the mesh data readable until the end of the function, while the light is traced.
        CZGeometryAccess access(shapes[0]->GetMesh(),
                                kZGeomReadPositions | kZGeomReadFaceNormals | kZGeomReadRenderVertices);
        lights[0]->photonsEmitted = 0;
        cache.Begin(settings, shapes, lights, tree, &state, 1e-5f);
        // Each call does a part of the work and returns true once the light is done.
        while (!cache.TraceLight(lights[0].get())) {
        }
        cache.Finish(settings);
    }
};

TEST_F(RTLightCache, HoldsTheLightThatSurfacesPassOn) {
    const CZVector3 floor{0, 0, 0}, above{0, 0, 20}, up{0, 0, 1}, down{0, 0, -1};
    EXPECT_TRUE(Near(cache.Lookup(above, up), {0, 0, 0})) << "nothing is there yet";

    Build(0);
    // Without bounces there is already an ambient value, although lookups still find nothing.
    EXPECT_GT(cache.GetAmbient().x, 0);
    EXPECT_TRUE(Near(cache.Lookup(above, down), {0, 0, 0})) << "direct light isn't in it";

    // A surface that faces down is lit by the red floor, one that faces up by the box around the scene.
    Build(4);
    const CZVector3 fromFloor = cache.Lookup(above, down), fromAbove = cache.Lookup(floor, up);
    EXPECT_GT(fromFloor.x, 0.1f);
    // The floor reflects ten times as much red as green, so its light must be clearly red.
    EXPECT_GT(fromFloor.x, fromFloor.y * 2);
    EXPECT_GT(fromAbove.y, 0);
    EXPECT_LT(fromAbove.x, fromAbove.y * 2);

    // Tracing the same scene again gives the same light.
    Build(4);
    // The match has to be exact, so nothing may carry over from the build before.
    EXPECT_TRUE(cache.Lookup(above, down).Equals(fromFloor));
    cache.SetBrightness(2);
    EXPECT_TRUE(Near(cache.Lookup(above, down), fromFloor * 2, 1e-4f * fromFloor.x));
    cache.SetBrightness(0);
    // A brightness of 0 doesn't turn the light off, but gives the same result as before any
    // brightness was set.
    EXPECT_TRUE(cache.Lookup(above, down).Equals(fromFloor));
}

// The estimate is about the same with a single cell and with a fine grid.
TEST_F(RTLightCache, WorksAtAnyResolution) {
    Build(4);
    const float expected = cache.Lookup({0, 0, 20}, {0, 0, -1}).x;
    for (const float resolution : {0.0f, 0.03f, 0.15f}) {
        for (const bool filter : {false, true}) {
            settings.lightResolution = resolution;
            settings.lightCacheFilter = filter;
            Build(4);
            const float light = cache.Lookup({0, 0, 20}, {0, 0, -1}).x;
            // The bounds are wide, from 0.3 to 3 times the first estimate, because the size of the
            // cells and the filter both change how the light is averaged.
            EXPECT_GT(light, expected * 0.3f) << resolution;
            EXPECT_LT(light, expected * 3) << resolution;
        }
    }
}

// A closed room is only lit through its window.
TEST(RTLightCacheRender, LightsARoomThroughItsWindow) {
    int brightness[3];
    for (int i = 0; i < 3; i++) {
        RTScene scene(48, 36);
        scene.world->GetLightTracingSettings().m_enabled = true;
        scene.world->GetLightTracingSettings().m_lightPaths = 2000;
        // The first round has no environment, the second has one with the sun at 0, and the third
        // has both sky and sun.
        scene.world->SetParamBool(kZParamWorldEnvironment, i > 0);
        scene.world->GetEnvironmentSettings().m_sunElevation = 60;
        scene.world->GetEnvironmentSettings().m_sunIntensity = i == 1 ? 0 : 4000;
        // Add the floor and the walls. The window is the ceiling.
        scene.AddBox({-30, -30, -1}, {60, 60, 1}, {0.8f, 0.8f, 0.8f});
        // The two sides put the inner faces of the walls at -30 and 30, flush with the edges of
        // the floor and the window.
        for (const float side : {-31.0f, 30.0f}) {
            scene.AddBox({side, -30, 0}, {1, 60, 30}, {0.8f, 0.8f, 0.8f});
            scene.AddBox({-30, side, 0}, {60, 1, 30}, {0.8f, 0.8f, 0.8f});
        }
        CZShape* window = scene.AddQuad({0, 0, 30}, 60, 60, {1, 1, 1});
        // Half a turn around the y axis makes the window face down into the room.
        window->GetKS()->SetOrientation(CZOrientation::FromAngles({0, kZPi, 0}));
        window->GetMaterial()->SetEmitterType(kZEmitterPortal);
        window->GetMaterial()->SetEmitterOn(true);
        window->GetMaterial()->SetEmitterSoftness(0.01f);
        scene.LookFrom({-25, -20, 15}, {10, 10, 0});
        const CZPicture picture = scene.Render();
        int sum = 0;
        for (int y = 0; y < 36; y++)
            for (int x = 0; x < 48; x++) sum += picture.At(x, y).g;
        // The mean green value of all pixels, from 0 to 255.
        brightness[i] = sum / (48 * 36);
    }
    EXPECT_LT(brightness[0], 10) << "without sun and sky";
    EXPECT_GT(brightness[1], 30) << "from the sky";
    EXPECT_GT(brightness[2], brightness[1]) << "and the sun";
}

}  // namespace
