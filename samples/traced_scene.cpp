// A scene for the ray tracer: a metal, a glass and a lacquered ball, lit by a glowing lamp and the sun.
#include <algorithm>
#include <cmath>

#include "core/noise.h"
#include "material/material.h"
#include "sample_scene.h"
#include "scene/camera.h"
#include "scene/lights.h"
#include "scene/universe.h"
#include "scene/world.h"

namespace {

constexpr float kFloorSize = 14;
constexpr float kSceneRadius = 20;
constexpr float kBallRadius = 1;

// A chessboard of dark and light stones.
CZColor PaintStones(float u, float v) {
    constexpr float kStones = 12;
    const float x = u * kStones, y = v * kStones;
    // Stones whose column and row add up to an odd number are dark. For u = 0.3 and v = 0.1, x is
    // 3.6 and y is 1.2, so 3 + 1 is even and the stone is light.
    const bool isDark = (int(x) + int(y)) % 2 != 0;
    // The distance to the nearest edge of the stone, in stone widths: 0.2 in the same example, so
    // no joint. Exactly on an edge it is 0.
    const float joint = std::min({x - std::floor(x), y - std::floor(y), std::ceil(x) - x, std::ceil(y) - y});
    const float tone = (joint < 0.02f ? 0.5f : 1) * (1 + 0.12f * ZFractalNoise2(u * 30, v * 30, 4));
    return isDark ? CZColor(0.36f * tone, 0.40f * tone, 0.44f * tone)
                  : CZColor(0.82f * tone, 0.79f * tone, 0.73f * tone);
}

// The default settings suit scenes a thousand times as large.
void SetUpRayTracing(CZWorld* world) {
    // Both settings are taken by reference, so the changes reach the world itself.
    CZRTRenderSettings& render = world->GetRenderSettings();
    render.m_renderDistance = 4 * kSceneRadius;
    render.m_reflectionDepth = 3;
    render.m_stepTime = 100;
    CZRTSamplingSettings& sampling = world->GetSamplingSettings();
    sampling.m_multiPass = true;
    sampling.m_defaultLightSize = 0.5f;
    sampling.m_occlusionDistance = 3;
    // The radius of 20 takes in the floor, whose corners are about 9.9 from the middle, and the
    // camera at about 11.
    world->SetParamFloat(kZParamWorldSceneRadius, 0, kSceneRadius);
}

}  // namespace

void BuildTracedScene(CZFramework* framework) {
    SampleScene scene(framework);
    scene.SetLongClock();
    SetUpRayTracing(framework->GetUniverse()->GetCurrentWorld());

    SaveTexture("stones.jpg", 512, PaintStones);
    // The top of the slab is at height 0, so balls with their centres at kBallRadius rest on it.
    scene.AddShape("Floor", scene.AddBox({kFloorSize, 0.4f, kFloorSize}),
                   scene.AddMaterial({1, 1, 1}, 1, "stones.jpg"), {0, -0.2f, 0});

    CZMaterial* metal = scene.AddMaterial({0.95f, 0.78f, 0.45f}, 0.02f);
    metal->SetKind(kZMaterialMetal);
    metal->SetTopColor({0.95f, 0.78f, 0.45f});
    metal->SetReflectionLevel(2);
    scene.AddShape("Metal", scene.AddBall(kBallRadius), metal, {-2.3f, kBallRadius, -0.6f});

    CZMaterial* glass = scene.AddMaterial({0.80f, 0.95f, 0.90f}, 0);
    glass->SetKind(kZMaterialDielectric);
    glass->SetTransmission(0.9f);
    glass->SetReflectionLevel(2);
    scene.AddShape("Glass", scene.AddBall(kBallRadius), glass, {0.2f, kBallRadius, 1.2f});

    // A smooth white layer of small weight lies over a fully rough red base, which gives sharp
    // pale reflections on a matt body.
    CZMaterial* coated = scene.AddMaterial({0.75f, 0.08f, 0.06f}, 0.02f);
    coated->SetDoubleLayer(true);
    coated->SetTopColor({1, 1, 1});
    coated->SetTopWeight(0.08f);
    coated->SetBaseRoughness(1);
    coated->SetReflectionLevel(2);
    scene.AddShape("Coated", scene.AddBall(kBallRadius), coated, {2.5f, kBallRadius, -0.8f});

    CZMaterial* light = scene.AddMaterial({1, 0.85f, 0.6f}, 1);
    light->SetEmitterType(kZEmitterLight);
    light->SetEmitterIntensity(1);
    // The centres of the three balls are about 3.3 to 4.0 away from the lamp, so this range
    // reaches the near side of each.
    light->SetEmitterRange(4);
    light->SetEmitterOn(true);
    scene.AddShape("Lamp", scene.AddBall(0.35f), light, {-0.3f, 3.1f, -2.2f});

    // A directional light shines the same way wherever it stands, so the factor 8 just moves it
    // out of the scene. AddLights isn't called, as it would add a second sun.
    auto* sun =
        scene.AddPointing<CZDirectionalLight>("Sun", kZClassDirectionalLight, kSunDirection * 8, {0, 0, 0});
    sun->SetIntensity(40);

    CZCamera* camera = scene.AddCamera({0.6f, 3.4f, 10.5f}, {0, 1, 0});
    camera->SetViewMode(kZViewRayTraced);
}
