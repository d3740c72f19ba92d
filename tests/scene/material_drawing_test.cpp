/*
 * Checks how a material is turned into calls on a drawing port, using a port that records them
 * instead of drawing. The colour goes through SetupGL and the textures through SetupGLTextures,
 * where a default material supplies the environment. Other tests check values that the material
 * computes itself, such as mapped texture coordinates, which must agree with the port. The toon
 * ramp takes two steps: UpdateRenderCache builds it from the lights, and BindRenderCache then
 * uploads it if something has changed.
 */
#include <cmath>
#include <gtest/gtest.h>

#include "core/hit_differentials.h"
#include "entity/camera_options.h"
#include "material/image.h"
#include "material/material.h"
#include "material/texture_buffer.h"
#include "scene/camera.h"
#include "scene/full_ks.h"
#include "scene/light_source_info.h"
#include "support/framework_stub.h"
#include "support/near.h"
#include "support/recording_port.h"

namespace {

class MaterialDrawingTest : public testing::Test {
protected:
    MaterialDrawingTest() {
        options.defaultMaterial = defaultMaterial;
        material->SetActiveColor({0.2f, 0.4f, 0.8f, 1});
    }

    // A picture of one colour.
    CZImage* MakeImage(int width, int height, const CZColorBytes& color, int type = kZPixelRGBA) {
        // The entity count goes into the name so that pictures made one after another don't share
        // a texture buffer.
        const std::string name = "picture" + std::to_string(framework.GetEntityCount());
        const size_t channels = size_t(ZPixelTypeChannelCount(type)), size = size_t(width) * size_t(height);
        CZBufferPtr pixels = ZAllocBuffer(size * channels);
        const uint8_t bytes[] = {color.r, color.g, color.b, color.a};
        for (size_t i = 0; i < size * channels; ++i) pixels[i] = bytes[i % channels];
        const float alpha = type == kZPixelRGBA ? float(color.a) / 255 : 1;
        framework.CreateTextureBuffer(name.c_str(), std::move(pixels), width, height, type, alpha, alpha)
            ->Release();
        auto* image = framework.Make<CZImage>();
        image->SetBySource(true);
        image->SetSource(name.c_str());
        image->EnsureLoaded();
        EXPECT_TRUE(image->HasPixels());
        return image;
    }
    // Lists the textures that the material binds: "c" for the colour, "s" for the sphere map, "e" for the
    // cube map.
    std::string GetBoundUnits() {
        material->SetupGLTextures(options, &port);
        std::string units;
        if (port.IsTextureBound(kZTextureColor)) units += 'c';
        if (port.IsTextureBound(kZTextureSphereMap)) units += 's';
        if (port.IsTextureBound(kZTextureCubeMap)) units += 'e';
        return units;
    }

    // The framework comes first because members are initialised in the order of declaration and
    // both materials are made by it.
    CZFrameworkStub framework;
    CZMaterial* material = framework.Make<CZMaterial>();
    CZMaterial* defaultMaterial = framework.Make<CZMaterial>();
    CZRecordingPort port;
    CZCameraOptions options;
};

TEST_F(MaterialDrawingTest, LoadsItsColours) {
    // The second argument is a transparency: 1 - 0.25 gives the alpha 0.75. The value 2 further
    // down is limited, so the alpha ends at 0 and not at -1.
    material->SetupGL(&port, 0.25f);
    EXPECT_EQ(port.CountCalls("SetMaterial"), 0);
    EXPECT_TRUE(Near(*port.GetColor(), CZColor(0.2f, 0.4f, 0.8f, 0.75f)));
    port.SetLighting(true);
    material->SetExplicitColors(true);
    material->SetActiveColor({1, 0, 0, 1});
    material->SetupGL(&port, 2);
    EXPECT_EQ(port.CountCalls("SetMaterial"), 1);
    EXPECT_TRUE(Near(*port.GetColor(), CZColor(1, 0, 0, 0)));
}

TEST_F(MaterialDrawingTest, ChoosesTextureUnits) {
    EXPECT_EQ(GetBoundUnits(), "");
    material->SetImageMap(MakeImage(2, 2, {}));
    EXPECT_EQ(GetBoundUnits(), "c");

    // A smooth surface reflects the environment, which is set in the default material.
    defaultMaterial->SetEnvironmentImage(MakeImage(2, 12, {}));
    defaultMaterial->SetEnvironmentMapOn(true);
    material->SetRoughness(0.2f);
    EXPECT_EQ(GetBoundUnits(), "c");
    material->SetReflectionLevel(1);
    EXPECT_EQ(GetBoundUnits(), "ce");
    // With sphere mapping the picture no longer uses the colour unit. The cube map has precedence
    // while the surface is smooth enough; at a roughness of 0.5 the sphere map takes its place.
    material->GetPlacement().SetUVProjection(kZUVSphereMapping);
    EXPECT_EQ(GetBoundUnits(), "e");
    material->SetRoughness(0.5f);
    EXPECT_EQ(GetBoundUnits(), "s");
    material->SetRoughness(0.2f);
    defaultMaterial->DetachImageMap(defaultMaterial->GetEnvironmentImage(), false);
    // The picture of 2 x 12 pixels had six square faces of 2 x 2, one above the other; 2 x 2
    // pixels can't be divided like that.
    defaultMaterial->SetEnvironmentImage(MakeImage(2, 2, {}));
    EXPECT_EQ(GetBoundUnits(), "s") << "the environment has no six faces";

    options.passIndex = 1;
    EXPECT_EQ(GetBoundUnits(), "");
    EXPECT_EQ(port.GetMatrixMode(), 0);
}

TEST_F(MaterialDrawingTest, TurnsReflectionsWithTheCamera) {
    auto* camera = framework.Make<CZCamera>();
    auto* state = framework.Make<CZFullKS>();
    state->SetOrientation(CZOrientation::FromAngles({0, 1.5707964f, 0}));
    // The position must have no influence: reflections depend on directions, and a shift in the
    // matrix would show in the transformed point below.
    state->SetPosition({5, 6, 7});
    camera->SetKS(state);
    framework.renderingCamera = camera;
    defaultMaterial->SetEnvironmentImage(MakeImage(1, 6, {}));
    defaultMaterial->SetEnvironmentMapOn(true);
    material->SetReflectionLevel(1);
    material->SetRoughness(0.1f);
    EXPECT_EQ(GetBoundUnits(), "e");

    // The direction in front of the camera, -z, is -x in the world.
    CZVector3 ahead(0, 0, -1);
    ahead.TransformPoint(port.GetTextureMatrix(kZTextureCubeMap));
    EXPECT_TRUE(Near(ahead, CZVector3(-1, 0, 0)));
    // With a roughness of 0.1, a share of 0.64 of the light is reflected.
    EXPECT_TRUE(port.WasCalled("SetTextureEnvColor(0.36, 0.36, 0.36, 0.36)"));
}

TEST_F(MaterialDrawingTest, UploadsNothingTwice) {
    material->SetImageMap(MakeImage(2, 2, {}));
    for (int i = 0; i < 100; ++i) GetBoundUnits();
    EXPECT_EQ(port.CountCalls("CreateTexture"), 1);
    EXPECT_EQ(port.CountCalls("UpdateTexture"), 0);
}

TEST_F(MaterialDrawingTest, FoldsThePictureIn) {
    // Alpha 51 of 255 is 0.2. With the material's (0.2, 0.4, 0.8) and an alpha of 0.5, multiplying
    // gives 0.8 * 0.2 = 0.16 for blue and 0.5 * 0.2 = 0.1 for alpha. Blending weights by the
    // picture's alpha, so red is 0.2 * 0.8 + 1 * 0.2 = 0.36, and the alpha stays 0.5. A picture
    // without alpha leaves the alpha at 0.5 even when it replaces the colour.
    CZImage* half = MakeImage(1, 1, {255, 0, 51, 51});
    CZImage* opaque = MakeImage(1, 1, {255, 0, 51}, kZPixelRGB);
    struct Case {
        CZImage* image;
        int mode;
        CZColor color;
        float transparency;
    };
    for (const Case& c : {Case{half, kZPictureMultiplies, {0.2f, 0, 0.16f, 0.1f}, 0.9f},
                          {half, kZPictureReplaces, {1, 0, 0.2f, 0.2f}, 0.8f},
                          {half, kZPictureBlends, {0.36f, 0.32f, 0.68f, 0.5f}, 0.5f},
                          {opaque, kZPictureMultiplies, {0.2f, 0, 0.16f, 0.5f}, 0.5f},
                          {opaque, kZPictureReplaces, {1, 0, 0.2f, 0.5f}, 0.5f}}) {
        material->SetImageMap(c.image);
        material->GetPlacement().SetTextureMode(c.mode);
        EXPECT_TRUE(Near(material->GetEffectiveColor(false, 0.5f), c.color)) << c.mode;
        EXPECT_FLOAT_EQ(material->GetMaxTransparency(0.5f), c.transparency) << c.mode;
        EXPECT_FLOAT_EQ(material->GetMinTransparency(0.5f), c.transparency) << c.mode;
        material->GetPlacement().SetEnabled(false);
        EXPECT_TRUE(Near(material->GetEffectiveColor(false, 0.5f), CZColor(0.2f, 0.4f, 0.8f, 0.5f)));
        EXPECT_EQ(material->GetMaxTransparency(0.5f), 0.5f);
        material->GetPlacement().SetEnabled(true);
        material->DetachImageMap(c.image, false);
    }
}

// ---- The placement

TEST_F(MaterialDrawingTest, GivesThePlacementToThePort) {
    CZTexturePlacement& placement = material->GetPlacement();
    placement.SetTextureMode(kZPictureReplaces);
    placement.SetTileVertically(false);
    placement.SetMipMapped(true);
    placement.SetPosition({0.5f, 0.25f});
    placement.SetOrientation(1.5707964f);
    placement.SetScale({2, 0.004f});
    material->SetImageMap(MakeImage(2, 2, {}));
    // Another material may have used the texture meanwhile, so its settings are repeated.
    for (int i = 0; i < 2; ++i) {
        // Without Forget, the second round would be satisfied by calls recorded in the first.
        port.Forget();
        GetBoundUnits();
        EXPECT_TRUE(port.WasCalled("SetTextureEnvMode(1)"));
        EXPECT_TRUE(port.WasCalled("SetTextureWrap(1, 0)"));
        EXPECT_TRUE(port.WasCalled("SetTextureFilterLinear(1)"));
    }

    // The ray tracer maps points as the port does.
    CZHitAttributes hit;
    hit.u = 0.5f;
    hit.v = 0.01f;
    hit.dudx = 1;
    hit.dvdy = 0.01f;
    CZVector2 mapped, alongX, alongY;
    // The point is divided by the scale, turned and then shifted. The vertical scale 0.004 is
    // raised to 0.01, so (0.5, 0.01) becomes (0.25, 1), after the quarter turn (-1, 0.25), and
    // with the position (-0.5, 0.5). The differentials go the same way without the shift.
    placement.MapTexCoord(hit, &mapped, &alongX, &alongY);
    CZVector3 onPort(hit.u, hit.v, 0);
    onPort.TransformPoint(port.GetTextureMatrix(kZTextureColor));
    EXPECT_TRUE(Near(mapped, CZVector2(onPort.x, onPort.y)));
    EXPECT_TRUE(Near(mapped, CZVector2(-0.5f, 0.5f)));
    EXPECT_TRUE(Near(alongX, CZVector2(0, 0.5f)));
    EXPECT_TRUE(Near(alongY, CZVector2(-1, 0)));

    placement.SetSmooth(false);
    GetBoundUnits();
    EXPECT_TRUE(port.WasCalled("SetTextureFilterNearest(1)"));
}

TEST(TexturePlacement, KeepsItsValuesInRange) {
    CZTexturePlacement placement;
    for (const auto& [given, kept] :
         {std::pair{0.005f, 0.01f}, {-0.005f, -0.01f}, {0.0f, 0.01f}, {NAN, 0.01f}, {3.0f, 3.0f}}) {
        // Mapping divides by the scale, so values nearer to 0 than 0.01 are moved out to 0.01 with
        // their sign, and NAN becomes 0.01 as well.
        placement.SetScale({given, 1});
        EXPECT_EQ(placement.GetScale().x, kept);
    }
    placement.SetTextureMode(9);
    EXPECT_EQ(placement.GetTextureMode(), kZPictureBlends);
    const unsigned counter = placement.GetChangeCounter();
    // The mode is already limited to kZPictureBlends, so the same 9 again must not count as a
    // change; the comparison needs the limited value, not the given one.
    placement.SetTextureMode(9);
    EXPECT_EQ(placement.GetChangeCounter(), counter);
}

// ---- The toon ramp

TEST_F(MaterialDrawingTest, BuildsTheToonRampFromTheLights) {
    float shadow = -1, highlight = -1;
    material->GetRenderCacheParams(&shadow, &highlight);
    EXPECT_EQ(shadow, 0);
    // No ramp exists before the first UpdateRenderCache, so there is nothing to bind.
    EXPECT_FALSE(material->BindRenderCache(&port));

    material->SetShininess(1);
    CZLightSourceInfo light;
    light.diffuse = {1, 1, 1};
    options.lights = &light;
    options.lightCount = 1;
    // The boundary moves from 0 to 1 as the angle goes from 0 to half a turn; the highlight is the
    // same for all three angles.
    for (const auto& [angle, boundary] : {std::pair{1.5707964f, 0.5f}, {0.0f, 0.0f}, {3.1415927f, 1.0f}}) {
        material->SetToonAngle(angle);
        material->UpdateRenderCache(options);
        material->GetRenderCacheParams(&shadow, &highlight);
        EXPECT_EQ(shadow, boundary);
        EXPECT_EQ(highlight, 127.0f / 128);
    }
}

TEST_F(MaterialDrawingTest, UploadsTheToonRampAfterChanges) {
    CZLightSourceInfo light;
    light.ambient = {1, 1, 1};
    options.lights = &light;
    options.lightCount = 1;
    const auto draw = [&] {
        material->UpdateRenderCache(options);
        EXPECT_TRUE(material->BindRenderCache(&port));
    };
    draw();
    draw();
    EXPECT_EQ(port.CountCalls("CreateTexture"), 1);
    EXPECT_EQ(port.CountCalls("UpdateTexture"), 0);
    material->SetActiveColor({1, 0, 0, 1});
    draw();
    draw();
    EXPECT_EQ(port.CountCalls("UpdateTexture"), 1);
    // The light is changed behind the pointer in options without a call on the material, so
    // UpdateRenderCache itself has to notice.
    light.ambient = {0.5f, 0.5f, 0.5f};
    draw();
    draw();
    EXPECT_EQ(port.CountCalls("UpdateTexture"), 2);
    // A port without acceleration gets a texture of its own. ReleaseRenderCacheHardwareTexture
    // gives back the first one, and Reset then has just the offscreen one left to release.
    port.hardwareAccelerated = false;
    draw();
    EXPECT_EQ(port.CountCalls("CreateTexture"), 2);
    material->ReleaseRenderCacheHardwareTexture();
    EXPECT_EQ(framework.CountCalls("ReleaseTextureLater"), 1);
    material->Reset();
    EXPECT_EQ(framework.CountCalls("ReleaseTextureLater"), 1);
    EXPECT_EQ(framework.CountCalls("ReleaseOffscreenTextureLater"), 1);
}

}  // namespace
