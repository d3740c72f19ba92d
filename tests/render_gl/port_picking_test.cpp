/*
 * Checks in each pipeline that a pick reports exactly the named objects with pixels in a given
 * rectangle, along with their path of names. A pick runs from BeginPick to EndPick, which hands
 * over the hits; in between, the test clears, pushes a name and sets it before each drawing. The
 * fixture draws single pixels of a 64 x 64 surface, so the position of an object follows from its
 * number and the expected hits can be worked out by hand.
 */
#include <gtest/gtest.h>

#include "core/status.h"
#include "render_gl/glsl_library.h"
#include "render_gl/shader_program.h"
#include "support/picture.h"
#include "support/test_port.h"

namespace {

class PortPicking : public testing::TestWithParam<EZTestPipeline> {
protected:
    PortPicking() : port(GetParam(), 64, 64) {}

    // Draws one pixel of a grid of 64 x 64, as meshes are drawn while a pick runs.
    void DrawPixel(int index) {
        // Index 0 is at the lower left, and the rows go upwards. A pixel is 2 / 64 = 1 / 32 wide,
        // so index 70 is column 6 of row 1 and begins at x = 6 / 32 - 1 = -0.8125.
        float x = float(index % 64) / 32 - 1, y = float(index / 64) / 32 - 1, d = 1.0f / 32;
        const float corners[4][3] = {{x, y, 0}, {x + d, y, 0}, {x + d, y + d, 0}, {x, y + d, 0}};
        port->SelectProgram(kZProgramFlat);
        port->UploadDynamicVertices(corners, sizeof corners);
        unsigned buffer = 0;
        port->CreateVertexBuffer(corners, sizeof corners, &buffer);
        port->SetVertexArrays(buffer, sizeof corners[0], 0, -1, -1, -1);
        port->DrawArrays(kZPrimTriangleFan, 2);
        port->EndVertexArrays();
        port->DeleteVertexBuffer(&buffer);
    }
    // These are mere numbers in the form of pointers, to be compared but not followed. The tests
    // count from 1, so that none of them is null.
    static CZObject* MakeObject(size_t number) { return reinterpret_cast<CZObject*>(number); }

    CZTestPort port;
};

INSTANTIATE_TEST_SUITE_P(Pipelines, PortPicking,
                         testing::Values(kFixedPipeline, kGlslPipeline, kSystemRenderer), GetPipelineName);

TEST_P(PortPicking, EveryObjectComesBack) {
    // These states would change the colours by which objects are found. Some remain from drawing, and others
    // are set during the pick.
    const uint8_t grey[] = {99, 99, 99};
    port->CreateTexture(1, 1, grey, 2, 3, false, true);
    port->BindTexture(kZTextureColor, 1);
    port->SetTransparency(true);
    port->SetClipRect({3, 3, 5, 5});
    port->Clear(kZOffscreenNone, true);

    CZPickRequest all;
    // The position is the middle of the rectangle, so 32 with a size of 64 takes in the whole
    // surface.
    all.x = all.y = 32;
    all.width = all.height = 64;
    ASSERT_EQ(port->BeginPick(all), kZDone);
    port->Clear(port->HasCapability(kZPortOffscreenBuffer) ? kZOffscreenPlain : kZOffscreenNone, true);
    port->PushPickName();
    // More objects than the 256 values of one 8-bit colour channel can tell apart.
    const size_t kObjects = 1000;
    for (size_t i = 0; i < kObjects; i++) {
        port->SetPickName(0, MakeObject(i + 1));
        port->SetColor4f(1, 1, 1, 1);
        port->EnableLineSmooth(true);
        port->SetTransparency(i % 2);
        DrawPixel(int(i));
    }
    port->PopPickName();
    std::vector<CZPickHit> hits;
    port->EndPick(&hits);
    port->EndFrame(false);
    // The hits come in the order of drawing. One too few would mean that the small clip rectangle,
    // blending or smoothing had got in the way.
    ASSERT_EQ(hits.size(), kObjects);
    for (size_t i = 0; i < kObjects; i++) {
        ASSERT_EQ(hits[i].path.size(), 1u);
        ASSERT_EQ(hits[i].path[0].object, MakeObject(i + 1));
        ASSERT_EQ(hits[i].pixels, 1u);
    }
    // What was set during the pick is not lost: the port reports it again once the pick is over.
    EXPECT_TRUE(port->GetColor()->Equals({1, 1, 1, 1}));
    EXPECT_TRUE(port->IsLineSmooth());

    // A small rectangle only finds the objects in it.
    all.x = 5;
    all.y = 2;
    all.width = all.height = 4;
    ASSERT_EQ(port->BeginPick(all), kZDone);
    port->Clear(kZOffscreenNone, true);
    port->PushPickName();
    for (size_t i = 0; i < kObjects; i++) {
        port->SetPickName(0, MakeObject(i + 1));
        DrawPixel(int(i));
    }
    port->PopPickName();
    port->EndPick(&hits);
    ASSERT_EQ(hits.size(), 16u);
    EXPECT_EQ(hits[0].path[0].object, MakeObject(4));
    EXPECT_EQ(hits[15].path[0].object, MakeObject(3 * 64 + 7));
}

TEST_P(PortPicking, NamesFormPathsAndAModeCanLeaveSomeOut) {
    for (int mode : {1, 2}) {
        CZPickRequest request;
        request.mode = mode;
        request.x = request.y = 32;
        request.width = request.height = 64;
        ASSERT_EQ(port->BeginPick(request), kZDone);
        port->Clear(kZOffscreenNone, true);
        port->SetPickName(0, MakeObject(9));  // ignored, since there is no name yet
        port->PushPickName();
        port->SetPickName(1, MakeObject(1));
        DrawPixel(0);
        port->PushPickName();
        port->SetPickName(3, MakeObject(2));
        DrawPixel(1);
        port->PopPickName();
        DrawPixel(2);  // not found, since it has no new name
        std::vector<CZPickHit> hits;
        port->EndPick(&hits);
        // Mode 1 reports both pixels that have a new name. Mode 2 leaves out the first, whose path
        // has a single name, and keeps the one with two.
        ASSERT_EQ(hits.size(), mode == 1 ? 2u : 1u);
        ASSERT_EQ(hits.back().path.size(), 2u);
        EXPECT_EQ(hits.back().path[0].object, MakeObject(1));
        EXPECT_EQ(hits.back().path[1].kind, 3);
    }
}

TEST_P(PortPicking, ARectangleOutsideFindsNothing) {
    CZPickRequest request;
    // Ten pixels around x = -50 are entirely to the left of the surface. The port must not stay in
    // picking mode then, as no EndPick follows.
    request.x = -50;
    request.width = request.height = 10;
    EXPECT_EQ(port->BeginPick(request), kZFailed);
    EXPECT_FALSE(port->IsPicking());
}

}  // namespace
