/*
 * Checks CZRTLight, which the ray tracer makes from a lamp, a sun, a glowing shape or a portal
 * with a sky. The fixture holds the scene, settings and extent. A test places a source, wraps it
 * in a CZRTLight and calls Setup, then asks for light at a point, shadow rays, sampled rays or
 * photons. Sampled rays land in the lightRays of a CZRTThreadContext, which needs SetupSamples
 * first, and get their colour from IlluminateRay. Expected values follow from distances and angles
 * around the source.
 */
#include "raytracer/rt_light.h"

#include <cfloat>
#include <cmath>
#include <gtest/gtest.h>

#include "core/hit_differentials.h"
#include "core/rt_ray.h"
#include "core/scalar.h"
#include "geometry/kd_tree.h"
#include "raytracer/material_list.h"
#include "raytracer/rt_scene.h"
#include "raytracer/rt_settings.h"
#include "raytracer/rt_shape.h"
#include "raytracer/samplers.h"
#include "raytracer/sun_sky.h"
#include "raytracer/thread_context.h"
#include "support/near.h"

namespace {

// Shapes are read through CZGeometryAccess with these flags. The tests keep each access in a local
// variable, so that it stays open while rays are made from the shape or tested against it.
constexpr unsigned kForRays = kZGeomReadPositions | kZGeomReadFaceNormals | kZGeomReadRenderVertices;

class RTLight : public testing::Test {
protected:
    // Must stay before materials, which is built from scene.framework: members are constructed in
    // the order of their declaration.
    RTScene scene{64, 48};
    CZRTSettings settings;
    CZRTSceneExtent extent;
    CZRTMaterialList materials{scene.framework->GetViewerSet()};
    CZKdTreeTraversalState state;

    // Runs before each test on a fresh fixture, so a test may change the settings without
    // affecting the next one.
    void SetUp() override {
        settings.sceneRadius = 100;
        settings.defaultLightSize = 1;
        extent.reach = 200;
    }

    // The light is five units above the origin and points down.
    template <class Light>
    Light* Make(int classId) {
        // The cast is unchecked, so classId must belong to the class that Light names.
        auto light = static_cast<Light*>(scene.framework->CreateObject(classId));
        light->SetKS(scene.MakeState({0, 0, 5}));
        light->MarkLoaded();
        scene.framework->AddObjectToCurrentWorld(light);
        return light;
    }
    // Changes the material that the shape already has and returns the same shape, so that the call
    // can wrap AddQuad or AddBox.
    CZShape* MakeShine(CZShape* shape, int kind) {
        CZMaterial* material = shape->GetMaterial();
        material->SetEmitterType(kind);
        material->SetEmitterOn(true);
        material->SetEmitterRange(10);
        material->SetEmitterSoftness(0);
        return shape;
    }
    // Hands over settings and extent as they are at this moment, so a test must change them before
    // this call.
    void Setup(CZRTLight* light) { light->Setup(settings, scene.camera, extent); }
    // The tests expect count to be the upper limit of rays that MakeLightSampleRays returns for a
    // point. The tile gets its size of one pixel before the pixel samplers are set up.
    void SetupSamples(int count, CZRTThreadContext* context) {
        CZRTSampleCounts counts;
        counts.lightPerRound = count;
        context->Bind(settings, counts, 7, nullptr, 0);
        context->tile.width = context->tile.height = 1;
        context->SetupPixelSamplers();
    }

    // The light that a point receives from the light's centre; -1 for none.
    static float GetLight(const CZRTLight& light, const CZVector3& point) {
        CZVector3 radiance, direction;
        float weight;
        // Compares the x component alone. Light can't be negative, so -1 tells a refusal by
        // Illuminate from light of strength zero.
        return light.Illuminate(point, &radiance, &direction, &weight) ? radiance.x : -1;
    }
    // Both normals agree here. A test that turns the surface round has to flip both.
    static CZHitAttributes FacingUp(const CZVector3& point) {
        CZHitAttributes hit;
        hit.position = point;
        hit.normal = hit.geometricNormal = {0, 0, 1};
        return hit;
    }
};

// The intensity of a lamp is defined at its radius. It depends neither on the lamp's size nor on the scene's.
TEST_F(RTLight, GivesTheSameAtItsRadius) {
    constexpr float kAtRadius = 20.371835f;
    auto lamp = Make<CZPointLight>(kZClassPointLight);
    lamp->SetRadius(4);
    // Four rounds: each mode with a small and a large scene. Each round makes a new CZRTLight, so
    // nothing carries over from the one before.
    for (const bool legacy : {false, true}) {
        for (const float sceneRadius : {50.0f, 1000.0f}) {
            settings.legacyMode = legacy;
            settings.sceneRadius = sceneRadius;
            CZRTLight light(lamp);
            Setup(&light);
            // This point is four units below the lamp and the next one four units beside it, so
            // the direction must not matter either. The third, at z = -3, is eight units away:
            // twice the radius, hence a quarter of the light, about 5.09.
            EXPECT_NEAR(GetLight(light, {0, 0, 1}), kAtRadius, 0.01f);
            EXPECT_NEAR(GetLight(light, {4, 0, 5}), kAtRadius, 0.01f);
            // The light of a lamp without a size falls with the square of the distance, that of others nearly
            // so.
            EXPECT_NEAR(GetLight(light, {0, 0, -3}), kAtRadius / 4, legacy ? 0.001f : 0.2f);
            // The distance is zero here, so there is no direction to the light, and Illuminate
            // must refuse.
            EXPECT_EQ(GetLight(light, {0, 0, 5}), -1) << "at the lamp itself";
        }
    }

    CZRTLight sun(scene.AddSun(40));
    Setup(&sun);
    // Parallel light has no falloff, so even a point off the axis gets the full 40.
    EXPECT_FLOAT_EQ(GetLight(sun, {7, 8, 9}), 40);
}

TEST_F(RTLight, KeepsWithinItsCone) {
    auto spot = Make<CZSpotLight>(kZClassSpotLight);
    spot->SetRadius(5);
    spot->SetConeAngle(kZPi / 2);
    spot->SetInnerAngle(kZPi / 4);
    spot->SetParamFloat(kZParamSpotLightExponent, 0, 1 / 128.0f);
    CZRTLight light(spot);
    Setup(&light);
    // The angles span the whole cone, so half of each counts from the axis: 45 degrees for the rim
    // and 22.5 for the inner part. Seen from a height of 5, x = 1.9 lies at 20.8 degrees, x = 4 at
    // 38.7 and x = 5.1 at 45.6.
    const float middle = GetLight(light, {0, 0, 0}), inner = GetLight(light, {1.9f, 0, 0}),
                rim = GetLight(light, {4, 0, 0});
    EXPECT_GT(inner, middle * 0.8f);
    EXPECT_GT(rim, 0);
    EXPECT_LT(rim, middle * 0.3f);
    EXPECT_EQ(GetLight(light, {5.1f, 0, 0}), -1);
    // This point is above the light, straight behind it.
    EXPECT_EQ(GetLight(light, {0, 0, 6}), -1);

    CZRTRay ray;
    // Shadow rays keep to the same cone, so that no ray is traced for a point that gets no light
    // anyway.
    EXPECT_TRUE(light.MakeShadowRay(FacingUp({4, 0, 0}), true, 0, &ray, &state));
    EXPECT_FALSE(light.MakeShadowRay(FacingUp({5.1f, 0, 0}), true, 0, &ray, &state));
}

// For every kind of light, shadow rays from its centre and from sampled points end just before the target.
TEST_F(RTLight, AimsShadowRaysAtThePoint) {
    CZShape* panel = MakeShine(scene.AddQuad({0, 0, 5}, 4, 4, {1, 1, 1}), kZEmitterLight);
    // A new quad faces up. Half a turn makes it shine down on the point at z = 0.
    const CZOrientation down = CZOrientation::FromAngles({0, kZPi, 0});
    panel->GetKS()->SetOrientation(down);
    CZShape* cube = MakeShine(scene.AddBox({-1, -1, 4}, {2, 2, 2}, {1, 1, 1}), kZEmitterLight);
    CZShape* window = MakeShine(scene.AddQuad({0, 0, 5}, 10, 10, {1, 1, 1}), kZEmitterPortal);
    window->GetKS()->SetOrientation(down);
    CZRTShape panelShape(panel, &materials, nullptr), cubeShape(cube, &materials, nullptr),
        windowShape(window, &materials, nullptr);
    // The environment is filled in before ReadFromWorld takes it over, and Prepare comes last,
    // before a window light uses the sky.
    scene.world->GetEnvironmentSettings().m_enabled = true;
    scene.world->GetEnvironmentSettings().m_sunElevation = 60;
    CZRTSunSky sunSky;
    sunSky.ReadFromWorld(scene.world);
    sunSky.Prepare();

    // The index in this array is what SCOPED_TRACE prints when a check fails. Shapes and sky are
    // passed by address and declared earlier, so they outlive the lights.
    CZRTLight lights[] = {CZRTLight(Make<CZPointLight>(kZClassPointLight)),
                          CZRTLight(Make<CZSpotLight>(kZClassSpotLight)),
                          CZRTLight(scene.AddSun()),
                          CZRTLight(&panelShape),
                          CZRTLight(&cubeShape),
                          CZRTLight(&windowShape, &sunSky, true),
                          CZRTLight(&windowShape, &sunSky, false)};
    CZRTThreadContext context;
    SetupSamples(64, &context);

    const CZHitAttributes hit = FacingUp({0.5f, 0.25f, 0});
    CZHitAttributes away = hit;
    away.normal = away.geometricNormal = {0, 0, -1};
    for (CZRTLight& light : lights) {
        SCOPED_TRACE(&light - lights);
        Setup(&light);
        EXPECT_TRUE(light.CastsShadow());
        CZGeometryAccess panelAccess(panel->GetGeometry(), kForRays);
        CZGeometryAccess cubeAccess(cube->GetGeometry(), kForRays);
        CZGeometryAccess windowAccess(window->GetGeometry(), kForRays);
        // The ray has to stop a little short, or the surface at the point itself could count as a
        // blocker. The lowest source is the cube with its underside at z = 4, hence the limit of
        // 3.9 for the origin.
        auto expectAimed = [&](const CZRTRay& ray) {
            EXPECT_TRUE(Near(ray.origin + ray.direction * ray.farLimit, hit.position, 0.001f));
            EXPECT_LT(ray.farLimit, (hit.position - ray.origin).Length());
            EXPECT_GT(ray.origin.z, 3.9f);
        };
        CZRTRay ray;
        ASSERT_TRUE(light.MakeShadowRay(hit, true, 0, &ray, &state));
        expectAimed(ray);
        EXPECT_FALSE(light.MakeShadowRay(away, true, 0, &ray, &state)) << "behind the surface";

        const int count = light.MakeLightSampleRays(hit, true, 1, 0, &context, &state);
        EXPECT_GT(count, 0);
        EXPECT_LE(count, 64);
        CZVector3 sum;
        float spread = 0;
        for (int i = 0; i < count; i++) {
            expectAimed(context.lightRays[i]);
            // Adds up how far each direction is from the first. If all rays ran the same way, this
            // would stay at zero.
            spread += (context.lightRays[i].direction - context.lightRays[0].direction).Length();
            light.IlluminateRay(&context.lightRays[i]);
            // The weight is one over the number of samples asked for, not over count, so a sample
            // without a ray counts as darkness. With 48 rays, say, the sum is 48/64 of their mean
            // colour.
            sum += context.lightRays[i].color * (1 / 64.0f);
        }
        EXPECT_GT(spread, 0) << "from all over the light";
        // Their sum is close to the light from the centre.
        const float expected = GetLight(light, hit.position);
        // The bounds are wide because some lights are large for their distance. The panel is 4
        // units wide and 5 units away, so its parts differ in distance and angle.
        EXPECT_GT(sum.x, expected * 0.4f);
        EXPECT_LT(sum.x, expected * 2.5f);
        EXPECT_EQ(light.MakeLightSampleRays(away, true, 1, 0, &context, &state), 0);
    }
}

// A closed lamp lights all sides, and doesn't block its own light.
TEST_F(RTLight, ClosedLampsLightAllSides) {
    CZShape* cube = MakeShine(scene.AddBox({-1, -1, -1}, {2, 2, 2}, {1, 1, 1}), kZEmitterLight);
    CZRTShape shape(cube, &materials, nullptr);
    CZRTLight light(&shape);
    Setup(&light);
    CZGeometryAccess access(cube->GetGeometry(), kForRays);
    // This point and those in the loop are ten units from the cube's centre, so by symmetry they
    // must get equal light.
    const float above = GetLight(light, {0, 0, 10});
    EXPECT_GT(above, 1);
    for (const CZVector3& side :
         {CZVector3(0, 0, -10), CZVector3(10, 0, 0), CZVector3(-10, 0, 0), CZVector3(0, 10, 0)}) {
        EXPECT_NEAR(GetLight(light, side), above, above * 0.01f);
        CZRTRay ray;
        // At the three points beside the cube, the normal is at right angles to the direction of
        // the lamp. With false as the second argument they still get a shadow ray.
        ASSERT_TRUE(light.MakeShadowRay(FacingUp(side), false, 0, &ray, &state));
        // Each point lies on an axis through the centre, so the ray leaves the cube at distance 1.
        // Starting there keeps the cube's own faces out of its way.
        EXPECT_NEAR(ray.origin.Length(), 1, 0.001f) << "on the lamp's surface";
    }
}

// Light leaves a lampshade through its opening, past the bulb in its middle and what holds it.
TEST_F(RTLight, LampshadesShineThroughTheirOpenings) {
    CZRTThreadContext context;
    SetupSamples(64, &context);
    constexpr int kOutside = 1, kInside = 2;
    for (const int sides : {kOutside, kInside, kOutside | kInside}) {
        CZShape* shade = MakeShine(scene.AddBox({0, 0, 0}, {2, 2, 2}, {1, 1, 1}), kZEmitterLight);
        std::vector<CZVector3> corners;
        std::vector<TestFace> faces;
        for (const float width : {1.0f, 0.9f}) {
            for (const float z : {-1.0f, 1.0f}) {
                const float x = z < 0 ? width : width / 2;
                // The shade is half as wide at the top as at the bottom. Corners come in fours: 0
                // to 3 outer bottom, 4 to 7 outer top, 8 to 11 inner bottom, 12 to 15 inner top.
                // All 16 are added even if just one side gets faces, so the indices stay the same.
                corners.insert(corners.end(), {{-x, -x, z}, {x, -x, z}, {x, x, z}, {-x, x, z}});
            }
            for (int i = 0; i < 4; i++) {
                const int next = (i + 1) % 4;
                // Outer faces run counterclockwise seen from outside. Inner faces begin with the
                // top corners, which reverses the winding and turns them towards the middle. No
                // face closes the top or the bottom.
                if (width == 1 && sides & kOutside) faces.push_back({{i, next, next + 4, i + 4}});
                if (width < 1 && sides & kInside) faces.push_back({{i + 12, next + 12, next + 8, i + 8}});
            }
        }
        auto* mesh = static_cast<CZMeshSurface*>(shade->GetGeometry());
        // The box merely supplies a shape with a material. Its faces are replaced before CZRTShape
        // and CZRTLight are made from it.
        mesh->Clear();
        BuildMesh(mesh, corners, faces);
        CZRTShape shape(shade, &materials, nullptr);
        CZRTLight light(&shape);
        Setup(&light);
        CZGeometryAccess access(mesh, kForRays);
        CZRTRay ray;
        const CZHitAttributes below = FacingUp({3.5f, 1, -5});
        ASSERT_TRUE(light.MakeShadowRay(below, false, 0, &ray, &state));
        EXPECT_TRUE(Near(ray.origin + ray.direction * ray.farLimit, below.position, 0.001f));
        // The ray starts in the middle of the shade, not on its surface as with a closed lamp. The
        // near limit then skips the first 0.667 units. The opening at z = -1 comes later: the ray
        // to this point is 6.18 long and passes it after 1.24.
        EXPECT_LT(ray.origin.Length(), 0.001f);
        EXPECT_NEAR(ray.nearLimit, 0.667f, 0.001f);

        // The table close below it is lit, too, also by soft light.
        const CZHitAttributes table = FacingUp({0.5f, 0, -1.5f});
        ASSERT_TRUE(light.MakeShadowRay(table, false, 0, &ray, &state));
        // This ray is only 1.58 long and passes the opening after 1.05. The near limit is the same
        // as before, so it doesn't grow with the distance of the target.
        EXPECT_NEAR(ray.nearLimit, 0.667f, 0.001f);
        EXPECT_GT(light.MakeLightSampleRays(table, true, 1, 0, &context, &state), 0);

        // A shade that only glows inside blocks its light to the side.
        ASSERT_TRUE(light.MakeShadowRay(FacingUp({5, 1, 0}), false, 0, &ray, &state));
        CZRTPixelHit blocker;
        // Asks this shade's mesh alone, since the shades of earlier rounds are still in the scene.
        // With outer faces present, the light to the side comes from them and must not be blocked.
        EXPECT_EQ(mesh->IntersectShadowRay(&ray, &state, &blocker), sides == kInside);

        // What stands in a tent of light casts its shadow.
        ASSERT_TRUE(light.MakeShadowRay(FacingUp({0.5f, 0, -0.9f}), false, 0, &ray, &state));
        // The point is inside the shade, above its lower rim at z = -1. A larger near limit would
        // skip things that stand close to the middle.
        EXPECT_LT(ray.nearLimit, 0.001f);
    }
}

// Imported lamps often consist of separate faces. They must give as much light as connected ones.
TEST_F(RTLight, LampsWithSeamsGiveAsMuch) {
    CZRTThreadContext context;
    SetupSamples(256, &context);
    // Indexed by hasSeams: 0 for the box as it was added, 1 for the one with separate faces.
    float sums[2] = {}, powers[2];
    for (const bool hasSeams : {false, true}) {
        CZShape* lamp = MakeShine(scene.AddBox({-1, -1, 4}, {2, 2, 2}, {1, 1, 1}), kZEmitterLight);
        if (hasSeams) {
            auto* mesh = static_cast<CZMeshSurface*>(lamp->GetGeometry());
            mesh->Clear();
            std::vector<CZVector3> corners;
            std::vector<TestFace> faces;
            for (const TestFace& face : kCubeFaces) {
                const int first = int(corners.size());
                // Each face gets four corners of its own, so no two faces share an index even
                // where their corners coincide. The second face, for example, uses 4 to 7.
                for (const int corner : face.corners) corners.push_back(kCubeCorners[corner] * 2);
                faces.push_back({{first, first + 1, first + 2, first + 3}});
            }
            BuildMesh(mesh, corners, faces);
        }
        CZRTShape shape(lamp, &materials, nullptr);
        CZRTLight light(&shape);
        Setup(&light);
        powers[hasSeams] = light.GetAveragePower();
        CZGeometryAccess access(lamp->GetGeometry(), kForRays);
        const int count = light.MakeLightSampleRays(FacingUp({0, 0, -5}), true, 1, 0, &context, &state);
        for (int i = 0; i < count; i++) {
            light.IlluminateRay(&context.lightRays[i]);
            // The sums need no division, as both lamps are asked for the same 256 samples.
            sums[hasSeams] += context.lightRays[i].color.x;
        }
    }
    EXPECT_GT(sums[0], 0);
    EXPECT_NEAR(sums[1], sums[0], sums[0] * 0.1f);
    EXPECT_NEAR(powers[1], powers[0], powers[0] * 0.01f) << "also by way of other things";
}

// All photons together carry the whole power of the light. Panels and windows emit them only from their
// front.
TEST_F(RTLight, SharesItsPowerAmongPhotons) {
    CZShape* panel = MakeShine(scene.AddQuad({0, 0, 5}, 4, 4, {1, 1, 1}), kZEmitterLight);
    CZShape* window = MakeShine(scene.AddQuad({0, 0, 5}, 4, 4, {1, 1, 1}), kZEmitterPortal);
    CZRTShape panelShape(panel, &materials, nullptr), windowShape(window, &materials, nullptr);
    scene.world->GetEnvironmentSettings().m_enabled = true;
    CZRTSunSky sunSky;
    sunSky.ReadFromWorld(scene.world);
    sunSky.Prepare();
    auto lamp = Make<CZPointLight>(kZClassPointLight);
    auto spot = Make<CZSpotLight>(kZClassSpotLight);
    // Without the fade between the inner and the outer angle, the whole cone is equally bright.
    spot->SetInnerAngle(spot->GetConeAngle());
    // The order matters: lights[3], lights[4] and the array ahead refer to these places.
    CZRTLight lights[] = {CZRTLight(lamp), CZRTLight(spot), CZRTLight(&panelShape),
                          CZRTLight(&windowShape, &sunSky, false), CZRTLight(scene.AddSun())};
    CZGeometryAccess panelAccess(panel->GetGeometry(), kForRays),
        windowAccess(window->GetGeometry(), kForRays);
    float total = 0;
    for (CZRTLight& light : lights) {
        Setup(&light);
        total += light.GetAveragePower();
    }
    EXPECT_EQ(lights[4].GetAveragePower(), 0);
    for (CZRTLight& light : lights) {
        SCOPED_TRACE(&light - lights);
        // The light's own power is passed as the total, so its share is the whole budget of 1000.
        light.SetPathShare(light.GetAveragePower(), 1000);
        EXPECT_EQ(light.GetPathBudget(), &light == &lights[4] ? 0 : 1000) << "parallel light has no photons";
        CZHalton sequence;
        sequence.Init();
        float power = 0;
        CZVector3 mean;
        // EmitPhoton counts up photonsEmitted, which ends the loop. The sun has a budget of 0 and
        // never enters it, so its power and mean stay zero.
        while (light.photonsEmitted < light.GetPathBudget()) {
            CZRTRay ray;
            light.EmitPhoton(&sequence, 0.001f, &ray);
            EXPECT_NEAR(ray.direction.Length(), 1, 0.001f);
            EXPECT_GT(ray.nearLimit, 0) << "else it hits the light itself";
            power += (ray.color.x + ray.color.y + ray.color.z) / 3;
            mean += ray.direction * 0.001f;
        }
        // This window lets in the light of the upper sky, which is brighter than the mean.
        EXPECT_NEAR(power, light.GetAveragePower(),
                    light.GetAveragePower() * (&light == &lights[3] ? 0.9f : 0.01f));
        // The expected z of the mean direction. A lamp shines to all sides alike, so its photons
        // cancel out to 0. A flat source that emits by the cosine has a mean of 2/3 along its
        // normal, which points up here. The spot points down.
        const float ahead[] = {0, -0.8f, 0.66f, 0.66f, 0};
        EXPECT_NEAR(mean.z, ahead[&light - lights], 0.15f);
    }
    // Now total holds the power of all the lights, so this lamp gets just a part of the 1000.
    lights[0].SetPathShare(total, 1000);
    EXPECT_LT(lights[0].GetPathBudget(), 1000);
    // A total of zero or NaN gives no usable share, so the budget must fall to 0.
    for (const float nothing : {0.0f, std::nanf("")}) {
        lights[0].SetPathShare(nothing, 1000);
        EXPECT_EQ(lights[0].GetPathBudget(), 0);
    }

    // A lamp without an area has no points to emit from. It gets no photons, since their rays would test
    // every triangle of the scene.
    CZShape* empty = MakeShine(scene.AddQuad({0, 0, 5}, 0, 0, {1, 1, 1}), kZEmitterLight);
    CZRTShape emptyShape(empty, &materials, nullptr);
    CZRTLight unborn(&emptyShape);
    Setup(&unborn);
    unborn.SetPathShare(total, 1000);
    EXPECT_EQ(unborn.GetPathBudget(), 0);
}

TEST_F(RTLight, NoticesChangesOfItsSource) {
    auto spot = Make<CZSpotLight>(kZClassSpotLight);
    CZRTLight light(spot);
    // Checks both flags, then calls Setup, which takes the source's present state as the new
    // reference. Neither flag may remain set after that.
    auto expect = [&](const char* what, bool moved, bool changed) {
        EXPECT_EQ(light.HasMoved(), moved) << what;
        EXPECT_EQ(light.HasChanged(), changed) << what;
        Setup(&light);
        EXPECT_FALSE(light.HasMoved() || light.HasChanged()) << what;
    };
    Setup(&light);
    spot->SetIntensity(3);
    expect("intensity", false, true);
    spot->GetKS()->SetPositionX(2);
    expect("place", true, false);
    // Size and cone count as movement: like a new place, they alter where light comes from or
    // which points it reaches.
    spot->SetParamFloat(kZParamLightSize, 0, 2);
    EXPECT_TRUE(light.HasMoved()) << "size";
    // Without this, the flag would still be set from the new size, and the check of the cone would
    // prove nothing.
    Setup(&light);
    spot->SetConeAngle(0.5f);
    EXPECT_TRUE(light.HasMoved()) << "cone";
}

}  // namespace
