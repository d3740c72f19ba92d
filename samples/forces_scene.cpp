// A simulation of forces: a fountain, a ball that pushes its drops aside, and a weight that swings on a
// spring until it comes to rest.
#include <algorithm>
#include <cmath>

#include "animation/particle_simulator.h"
#include "animation/particle_system.h"
#include "animation/rigid_body_simulator.h"
#include "animation/spring_damper.h"
#include "core/noise.h"
#include "material/material.h"
#include "sample_scene.h"
#include "scene/full_ks.h"
#include "scene/pose_cns.h"
#include "scene/shape.h"
#include "support/picture.h"

namespace {

// PaintFloor spreads its picture over this width and AddFloor gives it to the disc, so the shadows
// stay under their objects only while both use the same value.
constexpr float kFloorDiameter = 11;

constexpr CZVector3 kFountain{-1.9f, 0, 0.3f};
constexpr float kBasinDiameter = 2.6f;
constexpr float kBasinHeight = 0.35f;
constexpr float kNozzleHeight = 0.6f;
constexpr float kBallRadius = 0.42f;
constexpr CZVector3 kBall{-1.87f, 2.65f, 0.32f};  // nearly above the nozzle

constexpr CZVector3 kHook{2.2f, 3.45f, 0.1f};
constexpr CZVector3 kColumn{3.5f, 0, 0.1f};
constexpr CZVector3 kWeight{1.1f, 1.7f, 0.6f};  // at the start
constexpr int kLinks = 16;

// ---- Pictures

// Pale stone with the shadows of the objects that don't move.
CZColor PaintFloor(float u, float v) {
    // Maps the picture to the floor: u and v from 0 to 1 become x and z from -5.5 to 5.5.
    const CZVector3 point{(u - 0.5f) * kFloorDiameter, 0, (v - 0.5f) * kFloorDiameter};
    float shade = GetShade(point, {kFountain.x, kBasinHeight / 2, kFountain.z}, kBasinDiameter / 2, 0.12f);
    shade = std::max(shade, GetShade(point, kBall, kBallRadius, 0.2f));
    // The column is treated as a stack of small balls, 0.05 apart. The last argument grows with
    // height, from 0.04 at the floor to about 0.11 at the top. Taking the maximum keeps
    // overlapping shadows from adding up.
    for (float height = 0; height < kHook.y; height += 0.05f)
        shade =
            std::max(shade, GetShade(point, {kColumn.x, height, kColumn.z}, 0.09f, 0.04f + 0.02f * height));
    const float light = (1 - 0.4f * shade) * (1 + 0.012f * ZFractalNoise2(u * 160, v * 160, 3));
    return {0.90f * light, 0.90f * light, 0.89f * light};
}

// The picture of a drop of water: translucent, and bright in the middle.
void SaveDrop(const char* name) {
    constexpr int kSize = 32;
    CZPicture picture(kSize, kSize);
    for (int y = 0; y < kSize; ++y) {
        for (int x = 0; x < kSize; ++x) {
            // Pixel centres run from -0.969 to 0.969 in both directions, so the picture is
            // symmetric about its middle.
            const float u = (float(x) + 0.5f) * 2 / kSize - 1, v = (float(y) + 0.5f) * 2 / kSize - 1;
            // Full light within 0.1 of the middle, fading to none at a distance of 1.1, which only
            // the corners reach.
            const float light = std::clamp(1.1f - std::hypot(u, v), 0.0f, 1.0f);
            // Moves a channel towards 255 by the share of light: 70 at half light becomes 162.
            const auto mix = [light](float channel) { return int(channel + (255 - channel) * light); };
            picture.Set(x, y, {mix(70), mix(140), mix(205), 190});
        }
    }
    picture.SavePng(name);
}

// ---- The scene

class ForcesScene {
public:
    explicit ForcesScene(CZFramework* framework) : m_framework(framework), m_scene(framework) {}

    // The fountain and the weight are independent of each other. They share only the framework,
    // the scene helper and the constants above.
    void Build() {
        m_scene.SetLongClock();
        AddFloor();
        AddFountain();
        AddWeight();
        m_scene.AddLights();
        m_scene.AddCamera({0.7f, 3.4f, 11}, {0.25f, 1.65f, 0});
    }

private:
    void AddFloor() {
        SaveTexture("floor.jpg", 512, PaintFloor);
        m_scene.AddShape("Floor", m_scene.AddCylinder(kFloorDiameter, 0.01f),
                         m_scene.AddMaterial({1, 1, 1}, 1, "floor.jpg"), {0, -0.005f, 0});
        m_scene.AddShape("Plinth", m_scene.AddCylinder(kFloorDiameter, 0.2f),
                         m_scene.AddMaterial({0.78f, 0.78f, 0.77f}, 1), {0, -0.11f, 0});
    }

    void AddFountain() {
        const auto at = [](float height) { return CZVector3{kFountain.x, height, kFountain.z}; };
        CZMaterial* stone = m_scene.AddMaterial({0.55f, 0.53f, 0.5f}, 0.9f);
        m_scene.AddShape("Basin", m_scene.AddCylinder(kBasinDiameter, kBasinHeight), stone,
                         at(kBasinHeight / 2));
        // The basin is a solid cylinder, so the water is a thin disc centred on its rim. It
        // reaches from 0.34 to 0.36 and thus shows 0.01 above the stone.
        m_scene.AddShape("Water", m_scene.AddCylinder(kBasinDiameter - 0.3f, 0.02f),
                         m_scene.AddMaterial({0.2f, 0.45f, 0.6f}, 0.05f), at(kBasinHeight));
        m_scene.AddShape("Nozzle", m_scene.AddCylinder(0.16f, kNozzleHeight), stone, at(kNozzleHeight / 2));
        CZShape* ball = m_scene.AddShape("Ball", m_scene.AddBall(kBallRadius),
                                         m_scene.AddMaterial({0.95f, 0.62f, 0.08f}, 0.1f), kBall);

        auto* drops = m_scene.AddGeometry<CZParticleSystem>(kZClassParticleSystem);
        // Lifetimes and speeds are ranges given by a minimum and a maximum. Straight up at 4.7 to
        // 5, against the gravity of 5.8 set below, a drop climbs 1.9 to 2.2 above the nozzle, to a
        // height of about 2.5 to 2.8. That is past the underside of the ball at 2.23, so a weaker
        // jet or stronger gravity could keep the drops from reaching it.
        const struct {
            int id;
            float value;
        } settings[] = {{kZParamParticleMaxLifetime, 1.5f}, {kZParamParticleMinLifetime, 1.35f},
                        {kZParamParticleMaxSpeed, 5},       {kZParamParticleMinSpeed, 4.7f},
                        {kZParamParticleRate, 500},         {kZParamParticleConeAngle, 0.2f},
                        {kZParamParticleSize, 0.8f},        {kZParamParticleSpinSpeed, 0}};
        for (const auto& setting : settings) drops->SetParamFloat(setting.id, 0, setting.value);
        // Directions here are written with y up, and ToWorld turns them into the world's axes
        // before they go to the engine.
        drops->SetParamVct3(kZParamParticleGravity, 0, SampleScene::ToWorld({0, -5.8f, 0}));
        drops->SetParamLong(kZParamParticleShape, 0, 5);
        // Writes the picture under the name that the material on the next line refers to.
        SaveDrop("drop.png");
        CZMaterial* water = m_scene.AddMaterial({1, 1, 1}, 1, "drop.png");
        // The drops are too small for mipmaps to make a difference.
        water->GetPlacement().SetMipMapped(false);
        m_scene.AddShape("Fountain", drops, water, at(kNozzleHeight));

        auto* simulator = m_scene.MakeProcessor<CZParticleSimulator>();
        simulator->Attach(drops);
        // The visible ball is itself the force field, so the drops part where the ball is seen.
        simulator->AddForceField(ball);
        m_framework->AddProcessor(simulator, true);
    }

    void AddWeight() {
        CZMaterial* iron = m_scene.AddMaterial({0.25f, 0.27f, 0.3f}, 0.4f);
        // The middle of the arm is level with the top of the hook's ball, 3.45 + 0.09 = 3.54. The
        // column ends at the same height, inside the arm.
        const float armHeight = kHook.y + 0.09f;
        m_scene.AddShape("Column", m_scene.AddCylinder(0.18f, armHeight), iron,
                         {kColumn.x, armHeight / 2, kColumn.z});
        // The arm is 1.6 long and centred between column and hook, so it extends 0.15 beyond the
        // middle of each.
        m_scene.AddShape("Arm", m_scene.AddBox({kColumn.x - kHook.x + 0.3f, 0.14f, 0.14f}), iron,
                         {(kColumn.x + kHook.x) / 2, armHeight, kHook.z});
        const CZShape* hook = m_scene.AddShape("Hook", m_scene.AddBall(0.09f, 24), iron, kHook);
        CZShape* weight = m_scene.AddShape("Weight", m_scene.AddBall(0.34f),
                                           m_scene.AddMaterial({0.75f, 0.1f, 0.1f}, 0.2f), kWeight);

        auto* body = m_scene.MakeProcessor<CZRigidBodySimulator>();
        body->Attach(weight);
        body->SetGravity(SampleScene::ToWorld({0, -9.81f, 0}));
        body->SetLinearDamping(0.992f);
        auto* spring = m_scene.MakeProcessor<CZSpringDamper>();
        // The weight comes with its simulator, the hook with nullptr in that place: no simulator
        // moves the hook, so it serves as the fixed end.
        spring->SetUp(weight->GetKS(), body, hook->GetKS(), nullptr, false);
        spring->SetStiffness(45);
        spring->SetDamping(2.5f);
        m_framework->AddProcessor(body, true);
        m_framework->AddProcessor(spring, true);

        // Draw the spring as a row of balls that stay evenly spaced between its ends.
        CZGeometry* link = m_scene.AddBall(0.055f, 16);
        CZMaterial* steel = m_scene.AddMaterial({0.75f, 0.76f, 0.78f}, 0.2f);
        // The shares run from 1/17 to 16/17, which leaves out the ends, where the hook and the
        // weight are. All links use one geometry and one material.
        for (int i = 1; i <= kLinks; ++i) {
            const float share = float(i) / (kLinks + 1);
            const CZShape* shape = m_scene.AddShape("Link", link, steel, kHook + (kWeight - kHook) * share);
            // Two constraints pull each link, and their weights add up to 1. The first link is
            // held 16/17 by the hook and 1/17 by the weight, which is the same mix as its starting
            // place, so the row stays even while the weight swings.
            KeepShare(shape, hook, 1 - share);
            KeepShare(shape, weight, share);
        }
    }

    void KeepShare(const CZShape* shape, const CZShape* target, float weight) {
        CZPoseCns* constraint = m_scene.Follow(shape, target);
        // With no offset the target's own position is the goal. An offset left from the starting
        // pose would spoil the mix of the two goals.
        constraint->SetParamVct3(kZParamPoseCnsPositionOffset, 0, {0, 0, 0});
        // Only positions are mixed, so a link doesn't turn with the weight.
        constraint->SetOrientationEnabled(false);
        constraint->SetWeight(weight);
    }

    CZFramework* m_framework;
    SampleScene m_scene;
};

}  // namespace

void BuildForcesScene(CZFramework* framework) {
    // The ForcesScene and its SampleScene live only for this statement. What remains is what they
    // have put into the framework, which the caller writes to a stream.
    ForcesScene(framework).Build();
}
