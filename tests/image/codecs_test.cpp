/*
 * Checks how JPEG and PNG data is decoded, encoded and refused, and how pixels are filtered and
 * scaled. The inputs are made in memory, and the decoders get many of them both as bytes and as a
 * file, since the two ways can differ in their status. Decoded pictures have their bottom row
 * first, which the offsets in these tests have to allow for, whereas the image buffers are filled
 * from the top. A decoder that fails must leave no pixels behind.
 */
#include <gtest/gtest.h>

#include "core/status.h"
#include "image/image_buffer.h"
#include "image/image_scaler.h"
#include "image/jpeg_codec.h"
#include "image/paeth_filter.h"
#include "image/png_codec.h"
#include "support/picture_files.h"
#include "support/record_fuzzer.h"

namespace {

// The pointer leads into the string's own memory, so the string has to outlive its use and must
// not be changed meanwhile.
const uint8_t* Bytes(const std::string& text) {
    return reinterpret_cast<const uint8_t*>(text.data());
}

// Compares a picture with the common test picture. Its rows are stored from the bottom up.
void ExpectTestPicture(const CZDecodedPicture& picture, int width, int height, int tolerance) {
    // A failed ASSERT ends only this function, not the test that called it. It keeps the loops
    // below from reading past a picture of the wrong size.
    ASSERT_EQ(picture.width, width);
    ASSERT_EQ(picture.height, height);
    const int channels = ZPixelTypeChannelCount(picture.type);
    for (int y = 0; y < height; ++y) {
        for (int x = 0; x < width; ++x) {
            // Row y, counted from the top, is stored as row height - 1 - y, without padding
            // between rows. With a height of 45, the top row is stored as row 44.
            const uint8_t* pixel = picture.pixels.get() + ((height - 1 - y) * width + x) * channels;
            const TestColor color = GetTestColor(x, y, width, height);
            // JPEG compression blurs the edge in the blue channel.
            const bool edge = abs(y - height / 2) <= 8;
            // Stops at the first wrong pixel, so that a broken decoder gives one message and not
            // thousands. Near the edge the blue channel alone is exempt.
            if (abs(pixel[0] - color.r) > tolerance || abs(pixel[1] - color.g) > tolerance ||
                (!edge && abs(pixel[2] - color.b) > tolerance)) {
                FAIL() << "at " << x << ", " << y << ": " << int(pixel[0]) << " " << int(pixel[1]) << " "
                       << int(pixel[2]);
            }
        }
    }
}

TEST(JpegCodec, DecodesFromFileAndMemory) {
    TestFolder folder;
    for (const bool progressive : {false, true}) {
        // Neither 67 nor 45 is a multiple of 8, so the last JPEG blocks reach beyond the picture
        // and have to be cut. A row takes 201 bytes, so padding to a multiple of 4 would be
        // noticed as well.
        const std::string file = MakeJpeg(67, 45, {3, progressive});
        CZDecodedPicture fromMemory, fromFile;
        EXPECT_EQ(ZDecodeJPEGMemory(Bytes(file), file.size(), &fromMemory), kZDone);
        EXPECT_EQ(ZDecodeJPEGFile(folder.Write("a.jpg", file).c_str(), &fromFile), kZDone);
        for (const CZDecodedPicture* picture : {&fromMemory, &fromFile}) {
            EXPECT_EQ(picture->type, kZPixelRGB);
            ExpectTestPicture(*picture, 67, 45, 14);
        }
    }
}

TEST(JpegCodec, TurnsGreyIntoColour) {
    const std::string file = MakeJpeg(32, 32, {1});
    CZDecodedPicture picture;
    ASSERT_EQ(ZDecodeJPEGMemory(Bytes(file), file.size(), &picture), kZDone);
    EXPECT_EQ(picture.type, kZPixelRGB);
    // The last pixel of the row that is stored first, which is the lower right corner. It is
    // nearly white, and its three channels must be equal because they come from a single grey one.
    const uint8_t* right = picture.pixels.get() + 31 * 3;
    EXPECT_GT(right[0], 245);
    EXPECT_EQ(right[0], right[1]);
    EXPECT_EQ(right[0], right[2]);
}

TEST(JpegCodec, RefusesWhatTheNextDecoderMayRead) {
    const std::string good = MakeJpeg(64, 64);
    // A JPEG without its last 200 bytes, one with four channels, a PNG, the mere start of a GIF,
    // and nothing at all. They have to fail in the same way, without leaving pixels, so that the
    // caller can hand the file on to another decoder.
    const std::string cases[] = {good.substr(0, good.size() - 200), MakeJpeg(32, 32, {4}), MakePng(8, 8),
                                 "GIF89a", ""};
    for (const std::string& file : cases) {
        CZDecodedPicture picture;
        EXPECT_EQ(ZDecodeJPEGMemory(Bytes(file), file.size(), &picture), kZFailed);
        EXPECT_EQ(picture.pixels, nullptr);
    }
    CZDecodedPicture picture;
    EXPECT_EQ(ZDecodeJPEGFile("/nowhere/a.jpg", &picture), kZFailed);
}

// The upper half of the picture has the colour of the case, and the lower half is black.
TEST(JpegCodec, EncodesEveryTypeWithTheFirstRowOnTop) {
    // The pixel is given in the layout of its type, and r, g and b are what must come back. Alpha
    // is dropped without darkening the colour, even at 7 of 255, and a single channel is spread
    // over all three.
    struct Case {
        int type;
        std::vector<uint8_t> pixel;
        int r, g, b;
    };
    const Case cases[] = {{kZPixelRGB, {250, 100, 20}, 250, 100, 20},
                          {kZPixelRGBA, {250, 100, 20, 7}, 250, 100, 20},
                          {kZPixelRed, {90}, 90, 90, 90},
                          {kZPixelLuminance, {90}, 90, 90, 90},
                          {kZPixelLuminanceAlpha, {90, 200}, 90, 90, 90}};
    for (const Case& c : cases) {
        // The buffer has only the bytes that the type needs, so the sanitizer finds a read past its end.
        constexpr int kSize = 32;
        std::vector<uint8_t> pixels;
        for (int i = 0; i < kSize * kSize / 2; ++i)
            pixels.insert(pixels.end(), c.pixel.begin(), c.pixel.end());
        // The 512 pixels so far fill the upper 16 rows. Doubling the size adds zeros, which are
        // black in the formats without alpha and also in those with it, since alpha is dropped.
        pixels.resize(pixels.size() * 2);
        CZImageBuffer image;
        image.Allocate(pixels.data(), kSize, kSize, c.type, false, false);
        CZBufferPtr data;
        int size = 0;
        ASSERT_EQ(image.EncodeJPEG(0, &data, &size), kZDone);

        CZDecodedPicture picture;
        ASSERT_EQ(ZDecodeJPEGMemory(data.get(), size_t(size), &picture), kZDone);
        // Stored row 28 of 32 is the fourth from the top, well away from the border between the
        // halves, where compression could mix the colours. The last check of the loop reads stored
        // row 1, the second from the bottom.
        const uint8_t* top = picture.pixels.get() + (kSize - 4) * kSize * 3;
        EXPECT_NEAR(top[0], c.r, 3) << c.type;
        EXPECT_NEAR(top[1], c.g, 3) << c.type;
        EXPECT_NEAR(top[2], c.b, 3) << c.type;
        EXPECT_LT(picture.pixels[kSize * 3], 4);
    }
}

TEST(JpegCodec, JoinsItsBlocks) {
    // Noise compresses badly, so the data fills several blocks and ends inside one.
    CZImageBuffer image;
    std::vector<uint8_t> pixels(200 * 200 * 3);
    // Multiplying by a large odd number scatters the bits, so neighbouring bytes look unrelated,
    // yet each run of the test gets the same ones.
    for (size_t i = 0; i < pixels.size(); ++i) pixels[i] = uint8_t((i * 2654435761u) >> 13);
    image.Allocate(pixels.data(), 200, 200, kZPixelRGB, false, false);
    // Larger than any size expected here, so the first level passes. From then on a higher level
    // has to give less data than the one before.
    int last = 1 << 30;
    for (const int level : {0, 1, 2, 3}) {
        CZBufferPtr data;
        int size = 0;
        ASSERT_EQ(image.EncodeJPEG(level, &data, &size), kZDone);
        EXPECT_GT(size, 2 * 4096);
        EXPECT_LT(size, last);
        // FF D9 ends a JPEG file. Finding it in the last two bytes shows that the size counts the
        // partly filled last block exactly.
        EXPECT_EQ(data[size - 2], 0xFF);
        EXPECT_EQ(data[size - 1], 0xD9);
        last = size;
    }

    CZBufferPtr data;
    // Starts with a value other than 0, so that the check below can tell whether a failed call
    // resets it.
    int size = 5;
    EXPECT_EQ(CZImageBuffer().EncodeJPEG(0, &data, &size), kZFailed);
    EXPECT_EQ(data, nullptr);
    EXPECT_EQ(size, 0);
}

TEST(PngCodec, DecodesEveryKind) {
    const auto addPalette = [](png_structp png, png_infop info) {
        // With 2 bits for a pixel, the byte 0x60 of the palette case is 01 10 00 00 in binary. The
        // two pixels are thus the entries 1 and 2, green and blue. In the same way 0x40 in the
        // 1-bit case begins with 0 and 1, black and white.
        png_color colors[4] = {{255, 0, 0}, {0, 255, 0}, {0, 0, 255}, {9, 8, 7}};
        png_set_PLTE(png, info, colors, 4);
    };
    const auto addTransparentGrey = [](png_structp png, png_infop info) {
        png_color_16 color = {};
        // Names one 16-bit grey as transparent. The first pixel of its case, FF 00, equals it and
        // gets alpha 0. The second, 80 12, doesn't, so it becomes 128 with alpha 255.
        color.gray = 0xFF00;
        png_set_tRNS(png, info, nullptr, 0, &color);
    };
    struct Case {
        const char* name;
        std::string file;
        int type;
        std::vector<uint8_t> topLeft, topRight;
    };
    // Each picture is 2 pixels wide and 1 high.
    const Case cases[] = {
        {"palette",
         MakePng(2, 1, 2, PNG_COLOR_TYPE_PALETTE, {0x60}, addPalette),
         kZPixelRGB,
         {0, 255, 0},
         {0, 0, 255}},
        {"1-bit grey", MakePng(2, 1, 1, PNG_COLOR_TYPE_GRAY, {0x40}), kZPixelRGB, {0, 0, 0}, {255, 255, 255}},
        {"16-bit grey with a transparent one",
         MakePng(2, 1, 16, PNG_COLOR_TYPE_GRAY, {0xFF, 0x00, 0x80, 0x12}, addTransparentGrey),
         kZPixelRGBA,
         {255, 255, 255, 0},
         {128, 128, 128, 255}},
        {"grey with alpha",
         MakePng(2, 1, 8, PNG_COLOR_TYPE_GRAY_ALPHA, {1, 2, 3, 4}),
         kZPixelRGBA,
         {1, 1, 1, 2},
         {3, 3, 3, 4}},
        {"colour with alpha",
         MakePng(2, 1, 8, PNG_COLOR_TYPE_RGB_ALPHA, {1, 2, 3, 4, 5, 6, 7, 8}),
         kZPixelRGBA,
         {1, 2, 3, 4},
         {5, 6, 7, 8}},
    };
    for (const Case& c : cases) {
        SCOPED_TRACE(c.name);
        CZDecodedPicture picture;
        ASSERT_EQ(ZDecodePNGMemory(Bytes(c.file), c.file.size(), &picture), kZDone);
        EXPECT_EQ(picture.type, c.type);
        const size_t channels = c.topLeft.size();
        // The number of channels is taken from the expected pixel. If the decoder gave fewer, the
        // comparisons below would read past its pixels, so the test stops here.
        ASSERT_EQ(size_t(ZPixelTypeChannelCount(picture.type)), channels);
        EXPECT_TRUE(std::equal(c.topLeft.begin(), c.topLeft.end(), picture.pixels.get()));
        EXPECT_TRUE(std::equal(c.topRight.begin(), c.topRight.end(), picture.pixels.get() + channels));
    }
}

TEST(PngCodec, DecodesTheBottomRowFirstFromFileAndMemory) {
    TestFolder folder;
    const std::string file = MakePng(40, 30);
    CZDecodedPicture fromMemory, fromFile;
    ASSERT_EQ(ZDecodePNGMemory(Bytes(file), file.size(), &fromMemory), kZDone);
    ASSERT_EQ(ZDecodePNGFile(folder.Write("a.png", file).c_str(), &fromFile), kZDone);
    // PNG loses nothing, so no deviation is allowed, unlike for JPEG.
    ExpectTestPicture(fromMemory, 40, 30, 0);
    ExpectTestPicture(fromFile, 40, 30, 0);

    // The rows of interlaced files arrive in several passes.
    std::vector<uint8_t> pixels;
    for (int i = 0; i < 40 * 30 * 3; ++i) pixels.push_back(uint8_t(i * 31));
    const std::string interlaced = MakePng(40, 30, 8, PNG_COLOR_TYPE_RGB, pixels, {}, true);
    ASSERT_EQ(ZDecodePNGMemory(Bytes(interlaced), interlaced.size(), &fromMemory), kZDone);
    // A row has 40 * 3 = 120 bytes. The first row that went in is stored last, as row 29, and the
    // last one is stored first.
    EXPECT_TRUE(std::equal(pixels.begin(), pixels.begin() + 120, fromMemory.pixels.get() + 29 * 120));
    EXPECT_TRUE(std::equal(pixels.end() - 120, pixels.end(), fromMemory.pixels.get()));
}

TEST(PngCodec, TellsWhyItFails) {
    TestFolder folder;
    const std::string good = MakePng(40, 30);
    std::string broken = good;
    // A single flipped bit is enough, because PNG protects its data with checksums.
    broken[good.size() / 2] ^= 1;
    // This file has a few kilobytes, but its pixels would need most of a gigabyte.
    constexpr int kHuge = (1 << 14) + 1;
    // Each row takes 16385 / 8 + 1 = 2049 bytes, the last of them for a single pixel. Decoding
    // turns grey into three channels, which would need 16385 * 16385 * 3, or about 805 million
    // bytes.
    const std::string huge =
        MakePng(kHuge, kHuge, 1, PNG_COLOR_TYPE_GRAY, std::vector<uint8_t>(kHuge * (kHuge / 8 + 1)));
    struct Case {
        std::string file;
        int fromMemory, fromFile;
    };
    // The status for a file cut in half depends on the source: memory reports a read past the end,
    // a file a plain failure. Seven bytes are one short of the PNG signature, so they count as
    // another format, just like a JPEG.
    const Case cases[] = {{good.substr(0, good.size() / 2), kZReadPastEnd, kZFailed},
                          {broken, kZFailed, kZFailed},
                          {huge, kZFailed, kZFailed},
                          {good.substr(0, 7), kZBadStream, kZBadStream},
                          {MakeJpeg(8, 8), kZBadStream, kZBadStream}};
    for (const Case& c : cases) {
        CZDecodedPicture picture;
        EXPECT_EQ(ZDecodePNGMemory(Bytes(c.file), c.file.size(), &picture), c.fromMemory);
        EXPECT_EQ(ZDecodePNGFile(folder.Write("a.png", c.file).c_str(), &picture), c.fromFile);
        EXPECT_EQ(picture.pixels, nullptr);
    }
    CZDecodedPicture picture;
    EXPECT_EQ(ZDecodePNGFile("/nowhere/a.png", &picture), kZFailed);
}

TEST(Codecs, SurviveDamagedFiles) {
    const std::string files[] = {MakeJpeg(33, 17), MakeJpeg(33, 17, {3, true}), MakePng(33, 17)};
    for (const std::string& file : files) {
        // The results are ignored, because damaged data may still decode. What counts is that
        // neither decoder crashes, also on the other's format and with a picture that the first
        // one may have filled.
        FuzzRecord(file, [](const uint8_t* bytes, size_t size) {
            CZDecodedPicture picture;
            ZDecodeJPEGMemory(bytes, size, &picture);
            ZDecodePNGMemory(bytes, size, &picture);
        });
    }
}

TEST(PaethFilter, ForetellsAndRestores) {
    // The arguments are the left, the upper and the upper left neighbour. The result is the one nearest to
    // left + above - upper left. If several are equally near, the first of them is chosen.
    EXPECT_EQ(ZPaethPredictor(10, 20, 10), 20);
    EXPECT_EQ(ZPaethPredictor(20, 10, 10), 20);
    // 10 + 30 - 20 is 20. The left and the upper neighbour are both 10 away from it, and the upper
    // left one matches exactly, so it is chosen.
    EXPECT_EQ(ZPaethPredictor(10, 30, 20), 20);
    EXPECT_EQ(ZPaethPredictor(5, 5, 5), 5);

    for (const int channels : {1, 2, 3, 4}) {
        std::vector<uint8_t> pixels(size_t(7 * 5 * channels));
        for (size_t i = 0; i < pixels.size(); ++i) pixels[i] = uint8_t(i * i * 37 + 11);
        // Both filter functions change the pixels in place, so a copy is needed for the
        // comparison.
        const std::vector<uint8_t> original = pixels;
        ZPaethFilterRows(pixels.data(), 7, 5, channels);
        // The first pixel has no neighbours, which count as 0, so nothing is subtracted from it.
        EXPECT_EQ(pixels[0], original[0]);
        EXPECT_NE(pixels, original);
        // The first pixel of the second row is predicted from the one above it.
        EXPECT_EQ(pixels[size_t(7 * channels)],
                  uint8_t(original[size_t(7 * channels)] - ZPaethPredictor(0, original[0], 0)));
        // The result is the length of one row in bytes, not that of all five. The last check of
        // the test shows that it is returned even without pixels: 7 * 3 = 21.
        EXPECT_EQ(ZPaethUnfilterRows(pixels.data(), 7, 5, channels), 7 * channels);
        EXPECT_EQ(pixels, original);
    }
    EXPECT_EQ(ZPaethUnfilterRows(nullptr, 7, 5, 3), 21);
}

TEST(ImageScaler, CropsAroundTheCentre) {
    // The left and the right quarter are red, and must be cropped.
    std::vector<uint8_t> pixels;
    for (int y = 0; y < 100; ++y) {
        for (int x = 0; x < 200; ++x) {
            // A square target takes a square from the middle of the 200 x 100 picture, which is
            // columns 50 to 149. That part is then halved in both directions.
            const bool inside = x >= 50 && x < 150;
            pixels.insert(pixels.end(), {uint8_t(inside ? 0 : 255), uint8_t(y < 50 ? 200 : 20), 30});
        }
    }
    CZImageBuffer image;
    image.Allocate(pixels.data(), 200, 100, kZPixelRGB, false, false);
    ASSERT_EQ(image.Resize(50, 50), kZDone);
    ASSERT_EQ(image.GetWidth(), 50);
    ASSERT_EQ(image.GetHeight(), 50);
    for (int y = 0; y < 50; ++y) {
        for (int x = 0; x < 50; ++x) {
            const uint8_t* pixel = image.GetPixels() + (y * 50 + x) * 3;
            // The value has to be exactly 0, so red from beyond the crop may not blend into the
            // outermost columns. The change of green is exact too, because source row 50 falls
            // right on target row 25.
            ASSERT_EQ(pixel[0], 0) << x << ", " << y;
            ASSERT_EQ(pixel[1], y < 25 ? 200 : 20) << x << ", " << y;
            ASSERT_EQ(pixel[2], 30) << x << ", " << y;
        }
    }
}

TEST(ImageScaler, KeepsAlphaAndGreys) {
    for (const int type : {kZPixelRGBA, kZPixelLuminance}) {
        const size_t channels = size_t(ZPixelTypeChannelCount(type));
        std::vector<uint8_t> pixels;
        for (size_t i = 0; i < 6 * 6; ++i)
            for (size_t channel = 0; channel < channels; ++channel)
                pixels.push_back(uint8_t(40 + 50 * channel));
        CZBufferPtr scaled;
        ASSERT_EQ(ZScaleWithGDI(pixels.data(), 6, 6, type, false, &scaled, 3, 3), kZDone);
        // The 3 x 3 result is read as one run of bytes. GDI bitmaps pad their rows to a multiple
        // of 4, so for grey, with 3 bytes in a row, the padding must be gone.
        for (size_t i = 0; i < 9 * channels; ++i)
            EXPECT_EQ(scaled[i], 40 + 50 * (i % channels)) << type << " " << i;
    }
}

}  // namespace
