/*
 * Checks CZRTMaterial, the ray tracer's own form of a CZMaterial. A test sets properties on
 * material, calls Update to carry them over to copy, and asks copy for reflected, transmitted or
 * emitted light or for new directions. Update must follow each change before the next question.
 * Where legacy formulas exist beside the newer ones, both go through similar checks. Directions
 * are given in a frame whose z axis is the surface normal, except in the last test, which tilts
 * the normal.
 */
#include "raytracer/rt_material.h"

#include <cmath>
#include <gtest/gtest.h>

#include "core/hit_differentials.h"
#include "core/random.h"
#include "core/scalar.h"
#include "material/material.h"
#include "raytracer/rt_settings.h"
#include "raytracer/samplers.h"
#include "raytracer/sun_sky.h"
#include "scene/world.h"
#include "support/framework_stub.h"
#include "support/near.h"

namespace {

class RTMaterial : public testing::Test {
protected:
    CZFrameworkStub framework;
    CZMaterial* material = framework.Make<CZMaterial>();
    // Built from material, which in turn comes from framework, so these members must keep their
    // order.
    CZRefPtr<CZRTMaterial> copy = ZMakeRef<CZRTMaterial>(material);
    CZRTSunSky sky;

    // Each call starts from default settings, so the mode lasts only until the next Update. The
    // copy gets the address of sky, which holds no world's data until a test reads one in.
    void Update(bool legacy = false) {
        CZRTSettings settings;
        settings.legacyMode = legacy;
        copy->Update(settings, &sky);
    }
    CZVector3 Evaluate(bool legacy, const CZVector3& l, const CZVector3& v, float albedo,
                       bool twoSided = false, float spread = 1) const {
        const CZVector3 color(albedo, albedo, albedo);
        // The legacy formula leaves out the cosine of the light's angle, while the newer one
        // includes it, so the factor l.z makes the two comparable. The absolute value keeps light
        // from behind positive, which matters for two-sided surfaces.
        return legacy ? copy->EvaluateBRDFLegacy(l, v, color, twoSided) * std::abs(l.z)
                      : copy->EvaluateBRDF(l, v, color, twoSided, spread, 1);
    }
    // The fraction of uniform light from all sides that the surface reflects.
    float GetReflectance(bool legacy, float albedo, const CZVector3& v) const {
        constexpr int kSteps = 60;
        double sum = 0;
        for (int i = 0; i < kSteps; i++) {
            for (int j = 0; j < kSteps; j++) {
                // Equal steps in z cover equal areas of the hemisphere, so each sample has the
                // same weight.
                const float z = (float(i) + 0.5f) / kSteps, phi = kZTwoPi * float(j) / kSteps;
                const float r = std::sqrt(1 - z * z);
                sum += Evaluate(legacy, {r * std::cos(phi), r * std::sin(phi), z}, v, albedo).x;
            }
        }
        // The factor 2 fits a BRDF without a division by pi. A matt surface of albedo 0.2 gives
        // 0.2 * z; z is 0.5 on average, so the mean is 0.1, and twice that is 0.2 again.
        return float(2 * sum / (kSteps * kSteps));
    }
};

TEST_F(RTMaterial, ScattersTheLightThatItsColorLeaves) {
    material->SetKind(kZMaterialDielectric);
    for (bool legacy : {false, true}) {
        for (float roughness : {0.8f, 1.0f}) {
            material->SetRoughness(roughness);
            Update(legacy);
            for (const CZVector3& v : {CZVector3(0, 0, 1), CZVector3(0.8f, 0, 0.6f)})
                for (float albedo : {0.2f, 0.9f})
                    EXPECT_NEAR(GetReflectance(legacy, albedo, v), albedo, albedo * 0.17f) << roughness;
        }
    }
    // Light from behind has no effect, unless the surface has two sides.
    for (bool legacy : {false, true}) {
        EXPECT_TRUE(Evaluate(legacy, {0.6f, 0, -0.8f}, {0, 0, 1}, 0.5f).IsZero());
        EXPECT_GT(Evaluate(legacy, {0.6f, 0, -0.8f}, {0, 0, 1}, 0.5f, true).x, 0.1f);
    }
}

TEST_F(RTMaterial, ShowsAHighlightWhereItIsSmooth) {
    for (bool legacy : {false, true}) {
        material->SetRoughness(0.3f);
        Update(legacy);
        // All three have z = 0.8, so the cosine is the same and only the highlight can make a
        // difference.
        const CZVector3 v(0.6f, 0, 0.8f), mirrored(-0.6f, 0, 0.8f), beside(0, 0.6f, 0.8f);
        EXPECT_GT(Evaluate(legacy, mirrored, v, 0.5f).x, 2 * Evaluate(legacy, beside, v, 0.5f).x);
        // The result is finite even for a perfect mirror.
        material->SetRoughness(0);
        Update(legacy);
        EXPECT_TRUE(std::isfinite(Evaluate(legacy, mirrored, v, 0.5f).x));
    }
    // A large light gives a softer highlight.
    material->SetRoughness(0.3f);
    Update();
    // Light and view both lie along the normal, at the peak of the highlight. A spread of 0.5 has
    // to lower that peak.
    EXPECT_LT(Evaluate(false, {0, 0, 1}, {0, 0, 1}, 0.5f, false, 0.5f).x,
              Evaluate(false, {0, 0, 1}, {0, 0, 1}, 0.5f).x);

    // The highlight fades out without an edge.
    const auto getAt = [&](float angle) {
        // An albedo of 0 leaves nothing but the highlight.
        return Evaluate(false, {std::sin(angle), 0, std::cos(angle)}, {0, 0, 1}, 0, false, 0.5f).x;
    };
    // The ratio of neighbouring steps may differ from 1 by a fifth at most. A sudden cutoff to
    // zero would give a ratio of 0.
    for (float angle = 0.7f; angle < 1.4f; angle += 0.01f)
        EXPECT_NEAR(getAt(angle + 0.01f) / getAt(angle), 1, 0.2f) << angle;
}

TEST_F(RTMaterial, TakesOverWhatTheSurfaceIs) {
    material->SetActiveColor({0.5f, 0.5f, 0.5f});
    material->SetKind(kZMaterialMetal);
    Update();
    // A metal keeps the colour as it is, while a dielectric raises it to the power of 2.2, so that
    // 0.5 becomes about 0.218.
    EXPECT_EQ(copy->GetBaseColor().x, 0.5f);
    material->SetKind(kZMaterialDielectric);
    Update();
    EXPECT_NEAR(copy->GetBaseColor().x, std::pow(0.5f, 2.2f), 1e-6f);

    material->SetReflectionLevel(1);
    // The remapped roughness may exceed 1. Somewhere between 0.5 and 0.8 the surface stops
    // mirroring, and then the level and the mirror weight must both be 0.
    struct {
        float roughness, remapped;
        int level;
        bool mirrors;
    } cases[] = {{0, 1e-8f, 1, true}, {0.5f, 0.419f, 1, true}, {0.8f, 1, 0, false}, {1, 2.5708f, 0, false}};
    for (const auto& c : cases) {
        material->SetRoughness(c.roughness);
        Update();
        EXPECT_NEAR(copy->GetRoughness(), c.remapped, 1e-3f);
        EXPECT_EQ(copy->GetReflectionLevel(), c.level);
        EXPECT_EQ(copy->GetMirrorWeight() > 0, c.mirrors);
    }
}

TEST_F(RTMaterial, LetsLightThrough) {
    for (bool legacy : {false, true}) {
        CZVector3 color;
        material->SetTransmission(1);
        Update(legacy);
        EXPECT_TRUE(copy->IsMostlyTransmissive());
        EXPECT_TRUE(legacy ? copy->GetTransmissionLegacy({0, 0, 1}, {1, 0.5f, 0}, &color)
                           : copy->GetTransmission({0, 0, 1}, {1, 0.5f, 0}, &color));
        // Straight on, the newer formula lets 96 percent through, so 0.5 becomes 0.48. The legacy
        // one takes nothing away.
        EXPECT_TRUE(Near(color, legacy ? CZVector3(1, 0.5f, 0) : CZVector3(0.96f, 0.48f, 0)));
        // This direction runs along the surface, so nothing gets through.
        EXPECT_FALSE(legacy ? copy->GetTransmissionLegacy({1, 0, 0}, {1, 1, 1}, &color)
                            : copy->GetTransmission({1, 0, 0}, {1, 1, 1}, &color));
        EXPECT_TRUE(Evaluate(legacy, {0, 0, 1}, {0, 0, 1}, 0.5f).IsZero());
        material->SetTransmission(0);
        Update(legacy);
        EXPECT_FALSE(copy->IsTransmissive());
    }
}

TEST_F(RTMaterial, GivesOffLight) {
    const CZVector3 red(1, 0, 0);
    material->SetLuminosity(0.5f);
    material->SetEmitterType(kZEmitterLight);
    material->SetEmitterRange(10);
    material->SetEmitterIntensity(2);
    Update();
    EXPECT_NEAR(copy->GetEmission(red, 0).x, 0.5f * 40.74367f, 1e-3f);  // the lamp is switched off
    material->SetEmitterOn(true);
    Update();
    // The range enters as a square: 0.5 * 100 * 2 is 100, times 40.74367 * 6.2831853, about 256,
    // and divided by 50 gives 512.
    EXPECT_NEAR(copy->GetEmission(red, 50).x, 0.5f * 100 * 2 * 40.74367f * 6.2831853f / 50, 0.1f);
    // The second argument is a divisor for a lamp that is on, so 0 must give black instead of
    // infinity.
    EXPECT_TRUE(copy->GetEmission(red, 0).IsZero());

    // A portal shows the sky if the world has one.
    material->SetEmitterType(kZEmitterPortal);
    Update();
    EXPECT_TRUE(copy->GetEmission(red, 50).IsZero());
    CZWorld* world = framework.GetWorld(framework.AddWorld());
    world->GetEnvironmentSettings().m_enabled = true;
    sky.ReadFromWorld(world);
    sky.Prepare();
    // There was no Update since the sky was prepared: the copy looks at it through the address it
    // was given.
    EXPECT_TRUE(Near(copy->GetEmission(red, 50), sky.GetMeanRadiance() * (1 / kZTwoPi), 1e-3f));
    Update(true);
    // In legacy mode a portal ignores the sky and glows like a plain surface.
    EXPECT_NEAR(copy->GetEmission(red, 50).x, 0.5f * 40.74367f, 1e-3f);
}

// Follows many light paths that arrive at a tilted surface.
TEST_F(RTMaterial, SendsLightOnAwayFromTheSurface) {
    CZHitAttributes hit;
    hit.normal = {0, 0.6f, 0.8f};
    hit.geometricNormal = {0, 0, 1};
    const CZVector3 direction(0, 0, -1), albedo(0.6f, 0.3f, 0);
    // The dot product is -0.8, so this comes out as (0, 0.96, 0.28), still above the real surface.
    const CZVector3 mirrored = direction - hit.normal * (2 * direction.Dot(hit.normal));
    CZRandom random;
    for (float roughness : {0.05f, 0.5f, 1.0f}) {
        material->SetRoughness(roughness);
        Update();
        constexpr int kPaths = 20000;
        CZVector3 sum;
        float straight = 0;
        int glossy = 0;
        for (int i = 0; i < kPaths; i++) {
            const float u = ZNextUniform(&random), u1 = ZNextUniform(&random), u2 = ZNextUniform(&random);
            CZVector3 next, throughput;
            // A path that ends here adds nothing but still counts in kPaths, so lost paths show as
            // a sum below the albedo.
            if (copy->SampleDirection(hit, direction, u, u1, u2, albedo, &next, &throughput)) {
                ASSERT_NEAR(next.Length(), 1, 1e-4f);
                // The tilted normal and the real one are 37 degrees apart, so a direction can be
                // above one plane and below the other. It must be above both.
                ASSERT_GE(next.Dot(hit.normal), 0);
                ASSERT_GE(next.z, 0);
                sum += throughput;
            }
            glossy += copy->SampleGlossyDirection(hit, direction, 1, u1, u2, &next);
            straight += next.Dot(mirrored) / kPaths;
        }
        // The mean light that goes on is close to the surface's colour: few paths end inside the surface.
        sum *= 1.0f / kPaths;
        EXPECT_NEAR(sum.x, albedo.x, 0.13f) << roughness;
        // The albedo has no blue, so the highlight alone can add to this part.
        EXPECT_LT(sum.z, 0.05f) << roughness;
        // The mean cosine between the glossy direction and the mirrored one: almost 1 on a smooth
        // surface, less on rough ones.
        EXPECT_GT(straight, roughness < 0.1f ? 0.99f : 0.5f);
        EXPECT_GT(glossy, kPaths * 8 / 10);
    }
}

}  // namespace
