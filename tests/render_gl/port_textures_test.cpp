/*
 * Draws textures through a graphics port and reads the surface back, so that wrapping, sharing,
 * updates and mipmaps are judged by the pixels they produce. The tests run for three pipelines on
 * a surface of 32 by 32 pixels, which is why a picture of one colour counts 1024. A texture is
 * created, bound and given a filter before DrawAndLook clears, draws and reads. The test with
 * several ports calls MakeCurrent whenever it changes from one to another, because OpenGL calls go
 * to the current context.
 */
#include <gtest/gtest.h>

#include "core/status.h"
#include "image/image_buffer.h"
#include "platform/gl.h"
#include "render_gl/glsl_library.h"
#include "render_gl/shader_program.h"
#include "support/picture.h"
#include "support/test_port.h"

namespace {

const CZPixel kRed{255, 0, 0}, kGreen{0, 255, 0}, kBlue{0, 0, 255};

// Covers the surface with a quad that has the bound colour texture, from (0, 0) to (repeats, repeats).
void DrawTextured(CZGraphPort_OGL* port, float repeats = 1, float size = 1) {
    // A row holds x, y, z and the texture coordinates u, v. With size 1 and no transformation the
    // two triangles reach from -1 to 1 in both directions, which is the whole surface.
    const float vertices[6][5] = {{-size, -size, 0, 0, 0},           {size, -size, 0, repeats, 0},
                                  {size, size, 0, repeats, repeats}, {-size, -size, 0, 0, 0},
                                  {size, size, 0, repeats, repeats}, {-size, size, 0, 0, repeats}};
    // A shader has to be told which unit its texture is bound to. The other pipelines have no
    // program to select, so this part is skipped for them.
    if (IZShaderProgram* program =
            port->UsesShaderPipeline() ? port->SelectProgram(kZProgramImage) : nullptr) {
        program->SetInt(kZUniformColorTexture, port->GetTextureUnit(kZTextureColor));
        program->SetColor(kZUniformFlatColor, {1, 1, 1, 1});
    }
    unsigned buffer = 0;
    port->CreateVertexBuffer(vertices, sizeof vertices, &buffer);
    // The stride is 20 bytes, five floats. The position starts at byte 0 and the texture
    // coordinates at byte 12, behind the three floats of the position.
    port->SetVertexArrays(buffer, sizeof vertices[0], 0, -1, 3 * sizeof(float), -1);
    // The count is in triangles, not vertices: the six rows make 2.
    port->DrawArrays(kZPrimTriangles, 2);
    port->EndVertexArrays();
    port->DeleteVertexBuffer(&buffer);
}

class PortTextures : public testing::TestWithParam<EZTestPipeline> {
protected:
    PortTextures() : port(GetParam(), 32, 32) { port->Clear(kZOffscreenNone, true); }

    int CreateSolid(CZTestPort& on, const CZPixel& color) {
        const uint8_t pixel[] = {uint8_t(color.r), uint8_t(color.g), uint8_t(color.b)};
        return on->CreateTexture(1, 1, pixel, kZPixelRGB, 3, false, true);
    }
    // Clears first, so that a count can't include pixels of an earlier picture. The texture must
    // be bound already, and the port must be current.
    CZPicture DrawAndLook(CZTestPort& on, float repeats = 1) {
        on->Clear(kZOffscreenNone, true);
        DrawTextured(on.port.get(), repeats);
        return CZPicture::FromPort(on.Get());
    }

    CZTestPort port;
};

INSTANTIATE_TEST_SUITE_P(Pipelines, PortTextures,
                         testing::Values(kFixedPipeline, kGlslPipeline, kSystemRenderer), GetPipelineName);

TEST_P(PortTextures, PicturesKeepTheirSizeRepeatAndChange) {
    // The picture has three pixels in a row, which isn't a power of two.
    const uint8_t row[] = {255, 0, 0, 0, 255, 0, 0, 0, 255};
    int id = port->CreateTexture(3, 1, row, kZPixelRGB, 3, false, true);
    ASSERT_GT(id, 0);
    port->BindTexture(kZTextureColor, id);
    port->SetTextureFilterNearest(false);
    port->SetTextureWrap(true, true);
    // Two repeats put 6 texels on 32 columns. Column 14 lies at 14.5 / 32 * 6 = 2.7, in the blue
    // third texel, and column 17 at 3.3, in the red one that begins the second copy.
    CZPicture picture = DrawAndLook(port, 2);
    EXPECT_TRUE(IsNear(picture.At(1, 1), kRed));
    EXPECT_TRUE(IsNear(picture.At(14, 1), kBlue));
    EXPECT_TRUE(IsNear(picture.At(17, 1), kRed));
    port->SetTextureWrap(false, false);
    // Without wrapping, column 17 has a coordinate of about 1.09, which is clamped to the last
    // texel, the blue one.
    EXPECT_TRUE(IsNear(DrawAndLook(port, 2).At(17, 1), kBlue));

    const uint8_t one[] = {0, 255, 0};
    int solid = CreateSolid(port, kRed);
    EXPECT_EQ(port->UpdateTexture(solid, 1, 1, one, kZPixelRGB), 0);
    EXPECT_EQ(port->UpdateTexture(id, 3, 1, row, kZPixelRGB), kZDone) << "not a size that can be replaced";
    port->BindTexture(kZTextureColor, solid);
    port->SetTextureFilterNearest(false);
    EXPECT_EQ(DrawAndLook(port).Count(kGreen), 1024);

    const uint8_t bgr[] = {255, 0, 0};
    int blue = port->CreateTextureBGR(1, 1, bgr);
    port->BindTexture(kZTextureColor, blue);
    port->SetTextureFilterNearest(false);
    EXPECT_EQ(DrawAndLook(port).Count(kBlue), 1024);
}

TEST_P(PortTextures, PortsShareTheirTextures) {
    CZTestPort second(GetParam(), 32, 32, port.Get());
    CZTestPort stranger(GetParam(), 32, 32);
    // The texture has to be created in the first port's context, whichever port was made last.
    port->MakeCurrent();
    int id = CreateSolid(port, kRed);
    port->BindTexture(kZTextureColor, id);
    port->SetTextureFilterNearest(false);

    // The second port shares the texture, and knows that its filters are set.
    second->MakeCurrent();
    second->BindTexture(kZTextureColor, id);
    second->SetTextureFilterNearest(false);
    EXPECT_EQ(DrawAndLook(second).Count(kRed), 1024);

    // If a new texture gets the id of a deleted one, both ports must treat it as new.
    port->MakeCurrent();
    port->DeleteTexture(id);
    int reused = CreateSolid(port, kGreen);
    port->BindTexture(kZTextureColor, reused);
    port->SetTextureFilterNearest(false);
    EXPECT_EQ(DrawAndLook(port).Count(kGreen), 1024);
    // The second port saw neither the deletion nor the new texture. If it still took the filter of
    // the old id as set, the new texture would be drawn with OpenGL's default filter, which needs
    // mipmaps that this texture doesn't have.
    second->MakeCurrent();
    second->BindTexture(kZTextureColor, reused);
    second->SetTextureFilterNearest(false);
    EXPECT_EQ(DrawAndLook(second).Count(kGreen), 1024);

    // The first port can be deleted before the others.
    port.port.reset();
    // OpenGL keeps shared textures until the last context that shares them is gone, so the green
    // texture outlives the port that created it.
    EXPECT_EQ(second->MakeCurrent(), kZDone);
    EXPECT_EQ(DrawAndLook(second).Count(kGreen), 1024);
}

TEST_P(PortTextures, KeysFindTheirUnits) {
    int id = CreateSolid(port, kRed);
    // Six faces of one pixel with three bytes each.
    std::vector<uint8_t> faces(6 * 3, 255);
    bool hasUnits = GetParam() != kSystemRenderer;
    int cube = port->CreateCubeTexture(1, faces.data(), kZPixelRGB, 3, false, true);
    EXPECT_EQ(cube != -1, hasUnits);
    EXPECT_EQ(port->CountBoundTextures(), 0);
    port->BindTexture(kZTextureColor, id);
    if (hasUnits) port->BindTexture(kZTextureCubeMap, cube);
    EXPECT_EQ(port->GetTextureUnit(kZTextureColor), 0);
    EXPECT_EQ(port->GetTextureUnit(kZTextureCubeMap), hasUnits ? 1 : -1);
    EXPECT_EQ(port->CountBoundTextures(), hasUnits ? 2 : 1);

    // Without a colour texture, the cube map moves to unit 0, and is only bound there.
    port->UnbindTexture(kZTextureColor);
    port->UnbindTexture(kZTextureCubeMap);
    EXPECT_EQ(port->CountBoundTextures(), 0);
    if (hasUnits) {
        port->BindTexture(kZTextureColor, id);
        port->BindTexture(kZTextureCubeMap, cube);
        port->UnbindTexture(kZTextureColor);
        // Binding again is what moves the cube map from unit 1 to unit 0. The count of 1 below
        // shows that it didn't stay behind on unit 1.
        port->BindTexture(kZTextureCubeMap, cube);
        EXPECT_EQ(port->GetTextureUnit(kZTextureCubeMap), 0);
        EXPECT_EQ(port->CountBoundTextures(), 1);
    }
    EXPECT_EQ(port->BindTexture(0x3100001, id), kZBadArguments);
    EXPECT_EQ(port->BindTexture(0x1100000, id), kZBadArguments);
}

TEST_P(PortTextures, MipmapsOfALongPictureAreComplete) {
    // The system's renderer can't create mipmaps, so the port does.
    std::vector<uint8_t> green;
    // The levels are 64x4, 32x2, 16x1, 8x1 and so on down to 1x1, so the height must stay at 1
    // while the width is still halved. Four repeats squeeze 256 texels into 32 columns, 8 to a
    // pixel, which leads to the 8x1 level. If a level were missing, OpenGL would treat the texture
    // as incomplete.
    for (int i = 0; i < 64 * 4; i++) green.insert(green.end(), {0, 255, 0});
    int id = port->CreateTexture(64, 4, green.data(), kZPixelRGB, 3, true, true);
    ASSERT_GT(id, 0);
    port->BindTexture(kZTextureColor, id);
    port->SetTextureFilterLinear(true);
    EXPECT_EQ(DrawAndLook(port, 4).Count(kGreen), 1024);
}

TEST_P(PortTextures, StatesThatHoldAlreadyAreNotSentAgain) {
    // OpenGL's state is changed without the port, which doesn't notice.
    int id = CreateSolid(port, kRed);
    port->BindTexture(kZTextureColor, id);
    port->SetTextureFilterNearest(false);
    glTexParameteri(GL_TEXTURE_2D, GL_TEXTURE_MAG_FILTER, GL_LINEAR);
    port->SetTextureFilterNearest(false);
    GLint filter = 0;
    glGetTexParameteriv(GL_TEXTURE_2D, GL_TEXTURE_MAG_FILTER, &filter);
    // GL_LINEAR is still there, so the second call was answered from the port's own record. Code
    // that changes such a state directly therefore leaves the port with a wrong idea of it.
    EXPECT_EQ(filter, GL_LINEAR);
}

TEST_P(PortTextures, StippledLinesHaveGaps) {
    port->SetLineStipple(1, 0x00FF);
    port->SetLineStippleEnabled(true);
    port->SetColor4f(1, 0, 0, 1);
    float length = 100;
    // Scaling brings the ends to -1 and 1, so the line of 200 units covers 32 pixels. OpenGL
    // counts the pattern in pixels: 8 drawn and 8 left out, twice over, makes 16.
    port->Scale(1 / length, 1 / length, 1);
    port->BeginLines();
    port->Vertex3f(-length, 0, 0);
    port->Vertex3f(length, 0, 0);
    port->End();
    CZPicture picture = CZPicture::FromPort(port.Get());
    EXPECT_EQ(picture.Count(kRed), 16);
    port->SetLineStipple(1, 0xFFFF);
    port->BeginLines();
    port->Vertex3f(-length, 0, 0);
    port->Vertex3f(length, 0, 0);
    port->End();
    // The surface isn't cleared in between. The unbroken line runs over the first one and fills
    // its gaps, which gives all 32 pixels.
    EXPECT_EQ(CZPicture::FromPort(port.Get()).Count(kRed), 32);
    EXPECT_TRUE(port->IsDepthTest());
}

}  // namespace
