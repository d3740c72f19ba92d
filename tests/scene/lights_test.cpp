/*
 * Checks lights from their settings to what a port receives. Radius and range describe one fade,
 * and softness and exponent one spot, so setting one must show in the other. Records differ by
 * version in which of these they hold, and reading converts them to the present form. For
 * rendering, CZLightSourceInfo is filled from a light or a sun and then yields the CZPortLight.
 */
#include "scene/lights.h"

#include <cmath>
#include <gtest/gtest.h>

#include "core/param_value.h"
#include "core/scalar.h"
#include "core/status.h"
#include "entity/camera_options.h"
#include "render_gl/graph_port.h"
#include "scene/full_ks.h"
#include "scene/light_source_info.h"
#include "support/framework_stub.h"
#include "support/memory_ostream.h"
#include "support/near.h"
#include "support/recording_port.h"

namespace {

// Builds the record of a light: no name, the flags, the colours, and the rest.
std::string LightBytes(const char* flags, const char* ambient, const char* rest) {
    // Flags and rest come in as hex because their length differs between versions, while the part
    // between them stays the same.
    return BytesFromHex("00 00") + BytesFromHex(flags) + BytesFromHex(ambient) +
           BytesFromHex("0000803f0000803f0000803f0000803f 0000003f0000003f0000003f0000803f 00000040") +
           BytesFromHex(rest);
}
constexpr char kAmbient[] = "cdcccc3ecdcc4c3ecdcccc3d0000803f";  // 0.4, 0.2, 0.1, 1

}  // namespace

TEST(Lights, FadeByHalfAtTheRadius) {
    struct {
        int mode;
        float range, linear, quadratic;
    } const cases[] = {{0, 0, 0, 0}, {1, 6, 0, 0.25f}, {2, 18, 0.5f, 0}};
    for (const auto& test : cases) {
        CZPointLight light;
        light.SetRadius(2);
        light.SetParamLong(kZParamPointLightAttenuation, 0, test.mode);
        EXPECT_EQ(light.GetRange(), test.range);
        EXPECT_EQ(light.GetLinearAttenuation(), test.linear);
        EXPECT_EQ(light.GetQuadraticAttenuation(), test.quadratic);
        // The range is turned back into a radius by the mode: 36 / 3 = 12 or 36 / 9 = 4. Mode 0
        // doesn't fade, so its radius stays.
        light.SetParamFloat(kZParamPointLightRange, 0, 36);
        EXPECT_EQ(light.GetRadius(), test.mode == 0 ? 2 : test.mode == 1 ? 12 : 4);
    }

    CZPointLight light;
    light.SetRadius(0.05f);
    EXPECT_EQ(light.GetRadius(), 0.1f);
    // The radius already stands at its minimum of 0.1, so 0.01 changes nothing. Both negative
    // intensities end at the same limit, and only the first counts as a change.
    const int count = light.GetChangeCount();
    light.SetRadius(0.01f);
    light.SetIntensity(-2);
    light.SetIntensity(-3);
    EXPECT_EQ(light.GetChangeCount(), count + 1);
}

TEST(Lights, SpotsSharpenWithTheirExponent) {
    CZSpotLight light;
    EXPECT_NEAR(light.GetExponent(), 0.2642f, 5e-5f);
    light.SetSoftness(1);
    EXPECT_NEAR(light.GetExponent(), 1, 1e-5f);
    light.SetSoftness(0);
    EXPECT_NEAR(light.GetExponent(), 0, 1e-3f);
    for (float exponent : {0.01f, 0.3f, 0.9f}) {
        // Has to find the softness that yields this exponent, so the check is a round trip with a
        // wider tolerance.
        light.SetExponent(exponent);
        EXPECT_NEAR(light.GetExponent(), exponent, 1e-4f);
    }
    light.SetInnerAngle(1);
    // The inner angle can't exceed the cone, so narrowing the cone pulls it down from 1 to 0.5.
    light.SetConeAngle(0.5f);
    EXPECT_EQ(light.GetInnerAngle(), 0.5f);
}

TEST(Lights, ReadRecordsOfAllVersions) {
    // Records before 3.0.18 hold no ambient factor. The largest component, 0.4, becomes the factor
    // and the colour is divided by it, which turns 0.4, 0.2, 0.1 into 1, 0.5, 0.25. Later records
    // store a factor, here 0.5, and their colour stays as it is.
    const CZVector3 factored{1, 0.5f, 0.25f}, plain{0.4f, 0.2f, 0.1f};
    struct {
        CZStreamVersion version;
        std::string bytes;
        bool on, excluded;
        CZVector3 ambient;
        // The stored 6 (0000c040) has two meanings: in the two oldest records it is a range and
        // gives the radius 6 / 3 = 2, in the others it is the radius itself.
        float factor, radius, softness, cone, inner;
    } const cases[] = {
        // Before 3.0.18, with a range instead of the radius, and an exponent instead of the softness.
        {{1, 5, 107, 0},
         LightBytes("00 05", kAmbient, "01 0000c040 0000803f 0000803f"),
         true,
         false,
         factored,
         0.4f,
         2,
         1,
         1,
         0},
        {{3, 0, 17, 0},
         LightBytes("00 03", kAmbient, "00 0000c040 0000803f 0000803f"),
         true,
         true,
         factored,
         0.4f,
         2,
         1,
         1,
         0},
        // With the settings of a projected picture, of which later versions have more.
        {{3, 0, 18, 0},
         LightBytes("00 02", kAmbient, "0000003f 00 0000c040 01 0000003f 0000803f 000000000000000000000000"),
         true,
         false,
         plain,
         0.5f,
         6,
         0.5f,
         1,
         0},
        {{3, 0, 32, 0},
         LightBytes("00 00", kAmbient,
                    "0000003f 00 0000c040 01 0000003f 0000803f 000000000000000000000000"
                    "00000000 000000000000000000000000"),
         false,
         false,
         plain,
         0.5f,
         6,
         0.5f,
         1,
         0},
        {{6, 1, 0, 0},
         LightBytes("33 00000000 02", kAmbient, "0000003f 0000a040 00 0000c040 0000003f 0000803f 0000003f"),
         true,
         false,
         plain,
         0.5f,
         6,
         0.5f,
         1,
         0.5f},
    };
    for (const auto& test : cases) {
        CZSpotLight light;
        CZIMemoryStream in;
        in.SetView(test.bytes.data(), int64_t(test.bytes.size()));
        in.SetStreamVersion(&test.version);
        ASSERT_FALSE(ZFailed(light.ReadData(in))) << test.version.major << "." << test.version.build;
        // A reader that stops short or runs on would put whatever follows in a stream out of step,
        // even if this light looked right.
        EXPECT_TRUE(in.IsAtEnd()) << test.version.major << "." << test.version.build;
        CZColor ambient;
        light.GetParamColor(kZParamLightAmbient, 0, &ambient);
        EXPECT_TRUE(Near(CZVector3(ambient.r, ambient.g, ambient.b), test.ambient));
        EXPECT_EQ(light.IsOn(), test.on);
        EXPECT_EQ(light.IsExcludedFromMerge(), test.excluded);
        EXPECT_EQ(light.GetParamFloat(kZParamLightAmbientFactor, 0), test.factor);
        EXPECT_EQ(light.GetRadius(), test.radius);
        EXPECT_NEAR(light.GetSoftness(), test.softness, 1e-5f);
        EXPECT_EQ(light.GetConeAngle(), test.cone);
        EXPECT_EQ(light.GetInnerAngle(), test.inner);
    }
}

TEST(Lights, DescribeThemselvesToPorts) {
    CZFrameworkStub framework;
    auto* light = framework.Make<CZSpotLight>();
    light->SetKS(framework.Make<CZFullKS>());
    light->GetKS()->SetPosition({1, 2, 3});
    // Lights shine along their own -z, which this quarter turn about y carries to -x.
    light->GetKS()->SetOrientation(CZOrientation::FromAngles({0, kZPi / 2, 0}));
    light->SetIntensity(3);
    light->SetConeAngle(3);

    CZLightSourceInfo info;
    info.SetFromLight(light, nullptr);
    EXPECT_TRUE(info.spot && info.positional && !info.directional);
    // The cone angle is the full opening, so the cosine is that of its half.
    EXPECT_NEAR(info.coneCosine, std::cos(1.5f), 1e-6f);
    EXPECT_TRUE(Near(info.worldDirection, {-1, 0, 0}));
    EXPECT_EQ(info.diffuse.x, 3);
    light->SetConeAngle(kZPi);
    info.SetFromLight(light, nullptr);
    // The cosine of half of kZPi as a float is slightly off zero, so the exact 0 has to be
    // enforced.
    EXPECT_EQ(info.coneCosine, 0);

    CZPortLight record;
    info.GetRenderRecord(&record);
    // A spot is positional as well, yet the record marks just one kind of light.
    EXPECT_TRUE(record.spot && !record.point && !record.directional);
    EXPECT_TRUE(Near(record.position, {1, 2, 3}));
    EXPECT_EQ(record.diffuse.r, 3);
    EXPECT_EQ(record.spotExponent, light->GetExponent());

    // The info still describes the spot, so filling it from a sun must also clear the earlier
    // kind.
    info.SetFromSun(nullptr, {1, 1, 1}, 0, 0);
    EXPECT_TRUE(Near(info.worldDirection, {0, 0, -1}));
    info.GetRenderRecord(&record);
    EXPECT_TRUE(record.directional && !record.spot);
}

TEST(Lights, StayInTheirIconBoxes) {
    CZPointLight point;
    CZSpotLight spot;
    CZDirectionalLight parallel;
    spot.SetRadius(10);
    for (CZLight* light :
         {static_cast<CZLight*>(&point), static_cast<CZLight*>(&spot), static_cast<CZLight*>(&parallel)}) {
        CZRecordingPort port;
        light->Draw(CZCameraOptions(), &port);
        EXPECT_EQ(port.GetMatrixDepth(), 1);
        // With nothing recorded, the loops below would pass without a single check.
        ASSERT_FALSE(port.primitives.empty());
        CZBox3D box;
        light->GetLocalBBox(kZBoxAll, &box);
        const bool onlyIcon = light == &spot;  // its line along the light is longer
        // As a number, onlyIcon is 1 for the spot and leaves out the last primitive. This works
        // only as long as Draw emits the long line last.
        for (size_t i = 0; i + onlyIcon < port.primitives.size(); i++)
            for (const CZVector3& p : port.primitives[i].placed)
                for (int axis = 0; axis < 3; axis++) {
                    EXPECT_GE(p[axis], box.min[axis] - 1e-4f);
                    EXPECT_LE(p[axis], box.max[axis] + 1e-4f);
                }
    }
}
