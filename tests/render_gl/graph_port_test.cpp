// Drawing with a port in each of the three pipelines.
#include <gtest/gtest.h>

#include "core/status.h"
#include "platform/gdi.h"
#include "platform/wgl.h"
#include "platform/window.h"
#include "support/picture.h"
#include "support/test_port.h"

namespace {

const CZPixel kRed{255, 0, 0}, kGreen{0, 255, 0}, kBlue{0, 0, 255}, kWhite{255, 255, 255}, kBlack{0, 0, 0};

// Runs each test once per pipeline, with the pipeline as its parameter.
class GraphPort : public testing::TestWithParam<EZTestPipeline> {};

INSTANTIATE_TEST_SUITE_P(Pipelines, GraphPort,
                         testing::Values(kFixedPipeline, kGlslPipeline, kSystemRenderer), GetPipelineName);

TEST_P(GraphPort, ShowsAClearedFrame) {
    CZTestPort port(GetParam(), 40, 30);
    // Stops the test if no port could be made, since the lines below use it.
    ASSERT_TRUE(port.port);
    EXPECT_EQ(port->UsesShaderPipeline(), GetParam() == kGlslPipeline);
    EXPECT_EQ(port->IsHardwareAccelerated(), GetParam() != kSystemRenderer);
    port->SetClearColor(1, 0, 0);
    port->Clear(kZOffscreenNone, true);
    port->EndFrame(true);
    // Reads the window itself and not the port, so the frame must really have been shown by
    // EndFrame.
    HDC dc = GetDC(port.window);
    EXPECT_EQ(CZPicture::FromDC(dc, 40, 30).Count(kRed), 40 * 30);
    ReleaseDC(port.window, dc);
}

TEST_P(GraphPort, DrawsImmediatePrimitives) {
    CZTestPort port(GetParam(), 40, 40);
    ASSERT_TRUE(port.port);
    port->Clear(kZOffscreenNone, true);
    port->SetColor4f(1, 0, 0, 1);
    port->BeginTriangleFan();
    port->Vertex3f(-1, -1, 0);
    port->Vertex3f(0, -1, 0);
    port->Vertex3f(0, 0, 0);
    port->Vertex3f(-1, 0, 0);
    port->End();

    // The matrices place the next triangle.
    port->PushMatrix();
    // The last call acts first on a vertex: it is halved, turned by 90 degrees counterclockwise
    // and then moved. So (-1, -1) goes to (-0.5, -0.5), (0.5, -0.5) and finally (1, 0). The
    // triangle ends at (1, 0), (1, 1) and (0, 1). The axis needn't have unit length.
    port->Translate(0.5f, 0.5f, 0);
    port->Rotate(90, 0, 0, 2);
    port->Scale(0.5f, 0.5f, 1);
    port->SetColor4f(0, 1, 0, 1);
    port->BeginTriangles();
    port->Vertex3f(-1, -1, 0);
    port->Vertex3f(1, -1, 0);
    port->Vertex3f(1, 1, 0);
    port->Vertex3f(9, 9, 0);  // an incomplete triangle, which isn't drawn
    port->End();
    port->PopMatrix();
    EXPECT_TRUE(port->GetModelViewMatrix().Equals({}));

    CZPicture picture = CZPicture::FromPort(port.Get());
    // The fan covers a quarter of the 40 by 40 picture, 20 * 20 pixels.
    EXPECT_EQ(picture.Count(kRed), 400);
    EXPECT_TRUE(IsNear(picture.At(3, 37), kRed));
    EXPECT_TRUE(IsNear(picture.At(37, 10), kGreen));
    // Rows count from the top, so this pixel lies near (0.13, 0.48), in the upper right quarter
    // but outside the triangle.
    EXPECT_TRUE(IsNear(picture.At(22, 10), kBlack));
}

}  // namespace
