// Pictures, accumulation and offscreen frames in each pipeline.
#include <gtest/gtest.h>

#include "core/status.h"
#include "image/image_buffer.h"
#include "support/picture.h"
#include "support/test_port.h"

namespace {

const CZPixel kRed{255, 0, 0}, kGreen{0, 255, 0}, kBlue{0, 0, 255}, kBlack{0, 0, 0};

class PortImages : public testing::TestWithParam<EZTestPipeline> {
protected:
    // The surface starts out blue, so in the tests the number of blue pixels, out of 40 * 30 =
    // 1200, tells how much was left untouched.
    PortImages() : port(GetParam(), 40, 30) {
        port->SetClearColor(0, 0, 1);
        port->Clear(kZOffscreenNone, true);
    }
    CZPicture Look() { return CZPicture::FromPort(port.Get()); }

    // Leaves a red texture bound, as drawing a mesh does.
    void LeaveATexture() {
        // A picture drawn while this texture still had an effect would be tinted or covered in
        // red, which the counts would reveal.
        const uint8_t red[] = {255, 0, 0};
        port->CreateTexture(1, 1, red, kZPixelRGB, 3, false, true);
        port->BindTexture(kZTextureColor, 1);
        port->SetTextureFilterNearest(false);
    }

    CZTestPort port;
};

INSTANTIATE_TEST_SUITE_P(Pipelines, PortImages,
                         testing::Values(kFixedPipeline, kGlslPipeline, kSystemRenderer), GetPipelineName);

// Returns green pixels with a red one in each corner.
std::vector<uint8_t> MakePicture(int width, int height, int channels = 3) {
    // The red corners show whether a picture was scaled, shifted or cut: 8 x 8 pixels must give
    // exactly 4 red and 60 green ones. With a height of 1, only the two ends are red.
    std::vector<uint8_t> pixels;
    for (int y = 0; y < height; y++) {
        for (int x = 0; x < width; x++) {
            bool corner = (x == 0 || x == width - 1) && (y == 0 || y == height - 1);
            pixels.insert(pixels.end(), {uint8_t(corner ? 255 : 0), uint8_t(corner ? 0 : 255), 0});
            // The alpha is opaque everywhere, so a picture with four channels looks like the one
            // with three.
            if (channels == 4) pixels.push_back(255);
        }
    }
    return pixels;
}

TEST_P(PortImages, APictureCoversItsPixelsExactly) {
    LeaveATexture();
    std::vector<uint8_t> pixels = MakePicture(8, 8);
    // The pixel (2, 3) of the picture is drawn at the middle of the surface.
    port->DrawImage(2, 3, 8, 8, pixels.data(), kZPixelRGB, {0, 0, 0.5f});
    CZPicture picture = Look();
    EXPECT_EQ(picture.Count(kGreen), 60);
    EXPECT_EQ(picture.Count(kRed), 4);
    EXPECT_TRUE(IsNear(picture.At(18, 17), kRed)) << "lower left";
    EXPECT_TRUE(IsNear(picture.At(25, 10), kRed)) << "upper right";
}

TEST_P(PortImages, APictureMayReachOverTheEdge) {
    std::vector<uint8_t> pixels = MakePicture(8, 8);
    // The pixel (7, 7) of the picture falls on the lower left corner of the surface, so only the
    // picture's upper right corner is visible.
    port->DrawImage(7, 7, 8, 8, pixels.data(), kZPixelRGB, {-1, -1, 0});
    // A position on the far edge still belongs to the last pixel, (39, 29) from the lower left, so
    // the lower left corner of the picture is seen there.
    port->DrawPixels(8, 8, pixels.data(), kZPixelRGB, {1, 1, 1});
    // This position is outside the view, so nothing at all is drawn, and the count of blue pixels
    // below is only short of the two corners.
    port->DrawPixels(8, 8, pixels.data(), kZPixelRGB, {1.5f, 0, 0});
    CZPicture picture = Look();
    EXPECT_EQ(picture.Count(kBlue), 40 * 30 - 2);
    EXPECT_TRUE(IsNear(picture.At(0, 29), kRed));
    EXPECT_TRUE(IsNear(picture.At(39, 0), kRed));
}

TEST_P(PortImages, APictureMayBeLargerThanAnyTexture) {
    std::vector<uint8_t> pixels = MakePicture(40000, 1);
    // The picture starts at x = 10 and runs far beyond the right edge. The 30 pixels that remain
    // visible are its red end and 29 green ones.
    port->DrawPixels(40000, 1, pixels.data(), kZPixelRGB, {-0.5f, 0, 0});
    CZPicture picture = Look();
    EXPECT_TRUE(IsNear(picture.At(10, 14), kRed));
    EXPECT_EQ(picture.Count(kGreen), 29);
    EXPECT_EQ(picture.Count(kBlue), 40 * 30 - 30);
}

TEST_P(PortImages, TextTakesTheCurrentColour) {
    // The picture is white, with an alpha of 255 on the left and 0 on the right.
    std::vector<uint8_t> pixels;
    // i % 4 is the column, so the two left columns of all four rows are opaque, which makes 8
    // pixels.
    for (int i = 0; i < 16; i++) pixels.insert(pixels.end(), {255, 255, 255, uint8_t(i % 4 < 2 ? 255 : 0)});
    port->SetColor4f(1, 0.5f, 0, 1);
    port->DrawImage(0, 0, 4, 4, pixels.data(), kZPixelRGBA, {0, 0, 0});
    CZPicture picture = Look();
    // The white of the picture is multiplied by the current colour, and 0.5 becomes 128. The
    // transparent half leaves the blue alone.
    EXPECT_EQ(picture.Count({255, 128, 0}), 8);
    EXPECT_EQ(picture.Count(kBlue), 40 * 30 - 8);
    // Drawing a picture with alpha must not leave blending switched on.
    EXPECT_FALSE(port->IsTransparency());
}

TEST_P(PortImages, ABackgroundFillsTheSurfaceAndBlends) {
    LeaveATexture();
    // Both matrices are moved on purpose: a background has to fill the surface whatever the
    // drawing before it left behind.
    port->MatrixModeTexture();
    port->Translate(0.5f, 0.5f, 0);
    port->MatrixModeModelView();
    port->Translate(5, 5, 5);
    const uint8_t halves[] = {255, 0, 0, 0, 255, 0};
    EXPECT_EQ(port->DrawBackgroundImage(2, 1, halves, kZPixelRGB, 1), kZDone);
    CZPicture picture = Look();
    // Each of the two pixels is stretched over exactly half of the surface, with no mixed column
    // between them.
    EXPECT_EQ(picture.Count(kRed), 600);
    EXPECT_EQ(picture.Count(kGreen), 600);

    // The first picture shines through the second one, which is half transparent.
    const uint8_t veil[] = {0, 0, 255, 128};
    port->DrawBackgroundImage(1, 1, veil, kZPixelRGBA, 0);
    picture = Look();
    // An alpha of 128 is about 0.502, so the red half keeps 255 * 0.498 = 127 of its red and
    // receives 128 of blue.
    EXPECT_EQ(picture.Count({127, 0, 128}), 600);
    EXPECT_EQ(port->DrawBackgroundImage(0, 1, veil, kZPixelRGBA, 0), kZFailed);
}

TEST_P(PortImages, FramesAddUp) {
    // Half of the blue frame is stored and half of a red one is added, which gives (128, 0, 128).
    // The tolerance of 1 allows for rounding.
    port->AccumLoad(0.5f);
    port->SetClearColor(1, 0, 0);
    port->Clear(kZOffscreenNone, true);
    port->Accumulate(0.5f);
    // Bringing the sum back must not be affected by a bound texture.
    LeaveATexture();
    port->AccumReturn(1);
    EXPECT_EQ(Look().Count({128, 0, 128}, 1), 40 * 30);
    // The first return leaves the sum as it is, so it can be shown again, now at half its
    // brightness.
    port->AccumReturn(0.5f);
    EXPECT_EQ(Look().Count({64, 0, 64}, 1), 40 * 30);
}

TEST_P(PortImages, OnlyPixelsThatFitAreRead) {
    std::vector<uint8_t> bytes(40 * 30 * 3, 7);
    // The result is the number of components, 40 * 30 * 3 = 3600, even when nothing is stored. As
    // floats they would take 14400 bytes, so the buffer must keep its sevens.
    EXPECT_EQ(port->ReadPixels(0, 0, 40, 30, kZPixelRGB, kZComponentFloat, bytes.data(), bytes.size()), 3600);
    EXPECT_EQ(bytes[0], 7) << "the floats need four times the room";
    EXPECT_EQ(port->ReadPixels(0, 0, 40, 30, kZPixelRGB, kZComponentUByte, bytes.data(), bytes.size()), 3600);
    EXPECT_EQ(bytes[2], 255);
}

TEST_P(PortImages, OffscreenFramesSmoothEdges) {
    bool canSmooth = GetParam() != kSystemRenderer;
    EXPECT_EQ(port->GetAntialiasMode(), canSmooth ? kZAntialiasOffscreen : kZAntialiasNone);
    EXPECT_EQ(port->SupportsMultisample(), canSmooth);
    port->SetClearColor(0, 0, 0);
    port->Clear(kZOffscreenMultisample, true);
    port->SetColor4f(1, 1, 1, 1);
    port->BeginTriangles();
    port->Vertex3f(-1, -1, 0);
    port->Vertex3f(1, -1, 0);
    // The long edge climbs at a slant through many pixels, each covered only in part. Without
    // smoothing, they all come out either black or white.
    port->Vertex3f(1, 0.9f, 0);
    port->End();
    // This looks at the frame before it has ended, so the port has to combine the samples for
    // reading. It must give the same picture as EndFrame does later.
    CZPicture whileDrawing = Look();
    port->EndFrame(false);
    CZPicture picture = Look();
    EXPECT_EQ(picture.Difference(whileDrawing), 0);
    int mixed = 40 * 30 - picture.Count(kBlack) - picture.Count({255, 255, 255});
    EXPECT_EQ(mixed > 20, canSmooth) << mixed;
    if (mixed < 20 && canSmooth) picture.SavePng("smooth.png");
}

TEST_P(PortImages, APictureHidesWhatIsDrawnBehindItLater) {
    std::vector<uint8_t> pixels = MakePicture(8, 8), text = MakePicture(8, 8, 4);
    port->Clear(kZOffscreenMultisample, true);
    port->DrawPixels(8, 8, pixels.data(), kZPixelRGB, {-1, -1, 0});
    port->SetColor4f(1, 1, 1, 1);
    port->DrawImage(0, 0, 8, 8, text.data(), kZPixelRGBA, {0, 0, 0});
    port->SetColor4f(0, 0, 0, 1);
    port->BeginTriangles();
    // The corners (-1, -1), (3, -1) and (-1, 3) make a triangle that covers the whole surface. At
    // z = 0.5 it is behind both pictures, which stay visible only if drawing them also wrote their
    // depth.
    for (int i = 0; i < 3; i++) port->Vertex3f(i == 1 ? 3 : -1, i == 2 ? 3 : -1, 0.5f);
    port->End();
    port->EndFrame(false);
    CZPicture picture = Look();
    EXPECT_EQ(picture.Count(kGreen), 2 * 60);
    EXPECT_EQ(picture.Count(kRed), 2 * 4);
    // The two pictures don't overlap, so together they keep 2 * 64 pixels from turning black.
    EXPECT_EQ(picture.Count(kBlack), 40 * 30 - 2 * 64);
}

TEST_P(PortImages, APlainOffscreenFrameLeavesThePictureAlone) {
    port->SetClearColor(1, 0, 0);
    port->Clear(kZOffscreenPlain, true);
    bool isOffscreen = port->HasCapability(kZPortOffscreenBuffer);
    EXPECT_EQ(isOffscreen, GetParam() != kSystemRenderer);
    // While the offscreen frame is open, the port reads from it and not from the surface.
    EXPECT_EQ(Look().Count(kRed), 1200);
    port->EndFrame(false);
    // Ending a plain offscreen frame drops its pixels, and the blue from the constructor appears
    // again. Without an offscreen buffer, the red went straight onto the surface, so no blue is
    // left.
    EXPECT_EQ(Look().Count(kBlue), isOffscreen ? 1200 : 0);
}

}  // namespace
