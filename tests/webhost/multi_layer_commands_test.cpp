// The layers of a ray-traced picture that pages can request.
#include "core/base64.h"
#include "core/status.h"
#include "framework/viewer_set.h"
#include "image/jpeg_codec.h"
#include "material/material.h"
#include "raytracer/rt_controller.h"
#include "scene/camera.h"
#include "scene/shape.h"
#include "scene/world.h"
#include "support/viewer_scene.h"
#include "webhost/command_cases.h"

namespace {

// The fixture holds two coloured quads side by side, so that in a picture of 64 by 48 pixels
// column 16 hits the left one, column 48 the right one and column 32 the gap between them.
class MultiLayerCommands : public testing::Test {
protected:
    // Both quads become macro objects because the option MOIDs selects objects by number. The left
    // one gets number 0 and the right one number 1. The camera's name is the one that the option
    // "Camera=Front" has to find.
    MultiLayerCommands() {
        left->SetMacroObject(true);
        right->SetMacroObject(true);
        // The fixture adds no light, so the quads glow by themselves to be bright in the base
        // layer.
        for (const CZShape* quad : {left, right}) quad->GetMaterial()->SetLuminosity(1);
        scene.world->GetToneMapSettings().m_operator = 0;
        scene.camera->SetName("Front");
    }

    int Set(const char* name, const char* value) { return manager->SetWebParam(name, value); }
    int Render(const char* options) {
        // A status other than kZMoreWork ends the loop, so a refused start comes back to the
        // caller at once and is not followed by a useless ContinueRender.
        int status = Set("ZMultiLayers_StartRender", options);
        while (status == kZMoreWork) status = Set("ZMultiLayers_ContinueRender", "Time=1000");
        return status;
    }
    // The brightest channel of a layer's pixel.
    int LookAt(const char* layer, int x, int y) {
        std::optional<std::string> text;
        const std::string query = std::string("ZMultiLayers_GetLayerImage_") + layer;
        EXPECT_EQ(manager->GetWebParam(query.c_str(), &text), kZDone) << layer;
        // The value -1 would pass a check such as "less than 15", so it is the expectation above
        // that makes a missing picture fail the test.
        if (!text) return -1;
        CZByteBuffer holder;
        const uint8_t* jpeg = nullptr;
        int size = 0;
        ZBase64Decode(&holder, text->data(), int(text->size()) - 1, &jpeg, &size);
        CZDecodedPicture picture;
        EXPECT_EQ(ZDecodeJPEGMemory(jpeg, size_t(size), &picture), kZDone);
        EXPECT_EQ(picture.width, 64);
        EXPECT_EQ(picture.height, 48);
        // Pixels are stored row by row with three bytes each. For x = 16 and y = 24 the offset is
        // (24 * 64 + 16) * 3 = 4656.
        const uint8_t* pixel = &picture.pixels[size_t(y * picture.width + x) * 3];
        // Taking the largest channel lets one threshold serve for the red quad and the blue one.
        // JPEG is lossy, so callers compare with limits and not with exact values.
        return std::max({pixel[0], pixel[1], pixel[2]});
    }

    // The scene must stay the first member, because the quads and the manager below are
    // initialised from it in the order of declaration.
    ViewerScene scene;
    CZShape* left = scene.AddQuad({-16, 0, 0}, 20, 20, {1, 0, 0});
    CZShape* right = scene.AddQuad({16, 0, 0}, 20, 20, {0, 0, 1});
    CZWebIntegrationMgr* manager = CZWebIntegrationMgr::Get(scene.framework);
};

}  // namespace

TEST_F(MultiLayerCommands, CheckTheirOptions) {
    // Rows with a null value read a parameter and the others set one, which is why the unknown
    // ZMultiLayers_Sing appears with two different statuses. Each StartRender in the list is
    // refused, so ContinueRender finds nothing to continue.
    for (const bool reportErrors : {true, false})
        ExpectAnswers(scene.framework, reportErrors,
                      {{"ZMultiLayers_GetLayerImage_Base", nullptr, kZFailed},
                       {"ZMultiLayers_SetViewProperties", "Size=8193 100", kZFailed},
                       {"ZMultiLayers_SetViewProperties", "Size=100", kZFailed},
                       {"ZMultiLayers_SetViewProperties", "Camera=Back", kZFailed},
                       {"ZMultiLayers_SetViewProperties", "Camera=", kZFailed},
                       {"ZMultiLayers_SetViewProperties", "", kZNothingToDo},
                       {"ZMultiLayers_SetViewProperties", "size=64 48&Camera=Front", kZNothingToDo},
                       {"ZMultiLayers_ComputeAndLockToneMapper", "Buffers=Base", kZFailed},
                       {"ZMultiLayers_StartRender", "Time=0", kZFailed},
                       {"ZMultiLayers_StartRender", "Buffers=Base Depth", kZFailed},
                       {"ZMultiLayers_StartRender", "Speed=1", kZFailed},
                       {"ZMultiLayers_ContinueRender", "", kZFailed},
                       {"ZMultiLayers_Sing", "", kZNothingToDo},
                       {"ZMultiLayers_Sing", nullptr, kZFailed}});
}

TEST_F(MultiLayerCommands, RenderLayersOfChosenObjects) {
    scene.world->SetParamBool(kZParamWorldMultiPass, true);
    ASSERT_EQ(Set("ZMultiLayers_SetViewProperties", "Size=64 48&Camera=Front"), kZNothingToDo);
    ASSERT_EQ(Render("Buffers=Base alpha&PremultBaseAlpha=No"), kZDone);
    // Layer names are matched without regard to case: "alpha" was requested and is read as
    // "Alpha", and "Base" is read as "base".
    for (const int x : {16, 48}) {
        EXPECT_GT(LookAt("base", x, 24), 100) << x;
        EXPECT_LT(LookAt("Alpha", x, 24), 15) << x << ": nothing shines through";
    }
    // The alpha layer is bright where nothing was hit, so it holds transparency and not coverage.
    EXPECT_GT(LookAt("Alpha", 32, 24), 240);

    // A successful query for a picture doesn't change the last status.
    Set("Nobody", "1");
    // Set has just left kZUnknownParam as the last status, and the successful query must not
    // replace it with kZDone.
    LookAt("Base", 0, 0);
    EXPECT_EQ(manager->GetReportedStatus(), kZUnknownParam);
    std::optional<std::string> text;
    EXPECT_EQ(manager->GetWebParam("ZMultiLayers_GetLayerImage_Shadow", &text), kZFailed)
        << "it wasn't asked for";

    // A refused command changes nothing.
    EXPECT_EQ(Set("ZMultiLayers_StartRender", "Buffers=Shadow&MOIDs=1&Time=0"), kZFailed);
    // Empty options keep the earlier choice of layers and objects. Had the refused MOIDs=1 been
    // stored, the left quad would be missing now and column 16 would read above 240.
    ASSERT_EQ(Render(""), kZDone);
    EXPECT_LT(LookAt("Alpha", 16, 24), 15);

    // Number 77 belongs to no object and is passed over without an error. Only the right quad is
    // left, so column 16 turns transparent while column 48 stays covered.
    ASSERT_EQ(Render("MOIDs=1 77"), kZDone);
    EXPECT_GT(LookAt("Alpha", 16, 24), 240);
    EXPECT_LT(LookAt("Alpha", 48, 24), 15);
}
