/*
 * Decodes pictures, draws text and checks the pixels that come out. The pictures are made in
 * memory by gdk-pixbuf and libjpeg, written to a stream and decoded from it, and then read through
 * LockBits in a chosen pixel format. The text test measures a string, draws it and searches the
 * bitmap for ink to compare with the measured box. The fixture starts the library before each of
 * its tests and shuts it down afterwards, while the last test does without the fixture because it
 * checks what happens outside of a start.
 */
#include "platform/gdiplus.h"

#include <cmath>
#include <cstdio>
#include <cstdlib>
#include <cstring>
#include <gdk-pixbuf/gdk-pixbuf.h>
#include <gtest/gtest.h>
#include <jpeglib.h>
#include <string>

#include "platform/com/com_ptr.h"
#include "platform/com/stream.h"

namespace {

using Format = EZGdiplusPixelFormat;

class Gdiplus : public testing::Test {
protected:
    // A failure here skips the test body, which could do nothing useful without the library.
    void SetUp() override { ASSERT_TRUE(GdiplusStartup(1, &token)); }
    void TearDown() override { GdiplusShutdown(token); }

    // Returns a picture of 4 x 3 pixels in the named format. The top left pixel is red, the others are blue.
    static std::string Encode(const char* type, bool alpha) {
        GdkPixbuf* picture = gdk_pixbuf_new(GDK_COLORSPACE_RGB, alpha, 8, 4, 3);
        // The colour is given as red, green, blue and alpha, so this is blue with an alpha of
        // 0x80. Without an alpha channel the last byte has no effect.
        gdk_pixbuf_fill(picture, 0x0000FF80);
        guchar* pixel = gdk_pixbuf_get_pixels(picture);
        // Green is already 0, and alpha keeps its 0x80, so two bytes are enough to make the pixel
        // red.
        pixel[0] = 255;
        pixel[2] = 0;
        gchar* data = nullptr;
        gsize size = 0;
        EXPECT_TRUE(gdk_pixbuf_save_to_buffer(picture, &data, &size, type, nullptr, nullptr)) << type;
        // The size must be passed along, since encoded pictures contain zero bytes.
        std::string bytes(data, size);
        g_free(data);
        g_object_unref(picture);
        return bytes;
    }
    static std::unique_ptr<CZGdiplusBitmap> Decode(const std::string& bytes) {
        CZComPtr<IStream> stream;
        CreateStreamOnHGlobal(nullptr, true, stream.Receive());
        // The stream isn't rewound after this, so its position is at the end when FromStream gets
        // it. The tests need the picture to be read from the beginning all the same.
        stream->Write(bytes.data(), ULONG(bytes.size()), nullptr);
        return CZGdiplusBitmap::FromStream(stream.Get());
    }

    uintptr_t token = 0;
};

// The first of the two frames is a red pixel.
const std::string kGif(
    "GIF89a\1\0\1\0\x80\0\0\xFF\0\0\0\0\xFF"
    "\x2C\0\0\0\0\1\0\1\0\0\2\2D\1\0"
    "\x2C\0\0\0\0\1\0\1\0\0\2\2L\1\0;",
    49);

}  // namespace

TEST_F(Gdiplus, ReadsTheFormatsOfTheSystem) {
    const struct {
        const char* type;
        bool alpha;
    } cases[] = {{"bmp", false}, {"tiff", false}, {"png", false}, {"png", true}};
    for (const auto& c : cases) {
        SCOPED_TRACE(std::string(c.type) + (c.alpha ? " with alpha" : ""));
        auto bitmap = Decode(Encode(c.type, c.alpha));
        ASSERT_TRUE(bitmap);
        EXPECT_EQ(bitmap->GetFlags() & kZGdiplusImageHasAlpha, c.alpha ? kZGdiplusImageHasAlpha : 0u);

        CZGdiplusBitmap::LockedBits bits;
        ASSERT_TRUE(bitmap->LockBits(Format::kZARGB32, &bits));
        ASSERT_EQ(bits.width, 4);
        ASSERT_EQ(bits.height, 3);
        // The colours below stay at 255 even when alpha is 0x80, so they must not be multiplied by
        // alpha, which would make them 128.
        const uint8_t alpha = c.alpha ? 0x80 : 0xFF;
        const uint8_t red[4] = {0, 0, 255, alpha}, blue[4] = {255, 0, 0, alpha};
        EXPECT_EQ(memcmp(bits.pixels, red, 4), 0) << "the top row comes first, blue before red";
        EXPECT_EQ(memcmp(bits.pixels + bits.stride, blue, 4), 0);
        bitmap->UnlockBits();

        ASSERT_TRUE(bitmap->LockBits(Format::kZRGB24, &bits));
        // Four pixels of 3 bytes need 12 bytes, and a row may be padded beyond that.
        EXPECT_GE(bits.stride, 12);
        EXPECT_EQ(memcmp(bits.pixels + 3, blue, 3), 0);
        bitmap->UnlockBits();
    }
    auto gif = Decode(kGif);
    ASSERT_TRUE(gif);
    CZGdiplusBitmap::LockedBits bits;
    ASSERT_TRUE(gif->LockBits(Format::kZRGB24, &bits));
    // The third byte of a pixel is red, so this shows that the first frame was decoded.
    EXPECT_EQ(bits.pixels[2], 255);
    EXPECT_EQ(gif->GetFlags() & kZGdiplusImageHasAlpha, 0u);
}

TEST_F(Gdiplus, KeepsWhatACutOffPictureHolds) {
    for (const char* type : {"png", "jpeg"}) {
        std::string bytes = Encode(type, false);
        // Losing the last 15 bytes must still give a picture, while 8 bytes are too few to hold
        // even its size.
        EXPECT_TRUE(Decode(bytes.substr(0, bytes.size() - 15))) << type;
        EXPECT_FALSE(Decode(bytes.substr(0, 8))) << type;
    }
    EXPECT_FALSE(Decode("no picture at all"));
    EXPECT_FALSE(Decode(""));

    // The header claims far too many pixels.
    std::string bytes = Encode("bmp", false);
    // A BMP file stores its width in bytes 18 to 21 and its height in bytes 22 to 25, low byte
    // first. Overwriting the middle two bytes turns the width of 4 into 0x007F7F04, more than 8
    // million.
    for (int at : {20, 24}) bytes[size_t(at)] = bytes[size_t(at - 1)] = '\x7F';
    EXPECT_FALSE(Decode(bytes));

    // The file is too short for the large picture. The smaller one could be blank, so it is accepted.
    for (const int size : {16384, 4000}) {
        for (int at : {18, 22}) {
            // The size is stored byte by byte, so 4000, or 0x0FA0, becomes A0 0F 00 00. The two
            // zeros also remove what the loop above left in the upper bytes.
            bytes[size_t(at)] = char(size);
            bytes[size_t(at + 1)] = char(size >> 8);
            bytes[size_t(at + 2)] = bytes[size_t(at + 3)] = 0;
        }
        EXPECT_EQ(Decode(bytes) != nullptr, size == 4000);
    }
}

// In the colours of printers, full magenta and yellow make red.
TEST_F(Gdiplus, ReadsCmykPictures) {
    jpeg_compress_struct writer;
    jpeg_error_mgr errors;
    // The error handler must be in place before jpeg_create_compress, which may already report
    // errors through it.
    writer.err = jpeg_std_error(&errors);
    jpeg_create_compress(&writer);
    unsigned char* data = nullptr;
    unsigned long size = 0;
    // The library allocates this buffer and sets the final size in jpeg_finish_compress. The
    // caller has to free it.
    jpeg_mem_dest(&writer, &data, &size);
    writer.image_width = writer.image_height = 1;
    writer.input_components = 4;
    writer.in_color_space = JCS_CMYK;
    jpeg_set_defaults(&writer);
    writer.write_Adobe_marker = TRUE;
    jpeg_start_compress(&writer, TRUE);
    // Files with the Adobe marker store these colours inverted, so 255 means no ink and 0 means
    // full ink. The order is cyan, magenta, yellow, black.
    JSAMPLE inverted[4] = {255, 0, 0, 255};
    JSAMPROW row = inverted;
    jpeg_write_scanlines(&writer, &row, 1);
    jpeg_finish_compress(&writer);
    jpeg_destroy_compress(&writer);

    auto bitmap = Decode(std::string(reinterpret_cast<char*>(data), size));
    free(data);
    ASSERT_TRUE(bitmap);
    EXPECT_EQ(bitmap->GetFlags() & kZGdiplusImageHasAlpha, 0u);
    CZGdiplusBitmap::LockedBits bits;
    ASSERT_TRUE(bitmap->LockBits(Format::kZRGB24, &bits));
    // JPEG loses some precision, so blue and red are only compared roughly.
    EXPECT_LT(bits.pixels[0], 5);
    EXPECT_GT(bits.pixels[2], 250);
}

TEST_F(Gdiplus, TextIsDrawnWhereItWasMeasured) {
    auto family = CZGdiplusFontFamily::Create(u"Arial");
    ASSERT_TRUE(family);
    // The font's measures are in its own design units, and dividing by the em height makes them
    // independent of the size.
    const int em = family->GetEmHeight(kZGdiplusFontRegular);
    EXPECT_NEAR(family->GetCellAscent(kZGdiplusFontRegular) / double(em), 0.905, 0.001);
    EXPECT_NEAR(family->GetCellDescent(kZGdiplusFontRegular) / double(em), 0.212, 0.001);

    for (bool gridFit : {false, true}) {
        for (Format format : {Format::kZRGB24, Format::kZARGB32}) {
            auto font = CZGdiplusFont::Create(*family, 20, kZGdiplusFontRegular);
            ASSERT_TRUE(font);
            CZGdiplusRect box;
            ASSERT_TRUE(font->MeasureDriverString(u"Ag8é", 4, gridFit, &box));
            EXPECT_NEAR(box.width, 44, 3);
            // The box is relative to the start of the baseline and y grows downwards, so what lies
            // above the baseline is negative.
            EXPECT_LT(box.y, -13);
            EXPECT_GT(box.y + box.height, 3) << "below the baseline";

            const bool hasAlpha = format == Format::kZARGB32;
            const int width = int(std::ceil(box.width)), height = 30, baseline = 20;
            auto bitmap = CZGdiplusBitmap::Create(width, height, format);
            // The bitmap starts fully transparent with alpha and opaque white without.
            bitmap->Fill(hasAlpha ? 0 : 0xFFFFFFFF);
            ASSERT_TRUE(font->DrawDriverString(bitmap.get(), u"Ag8é", 4, hasAlpha ? 0xFFFFFFFF : 0xFF000000,
                                               0, float(baseline), gridFit));

            // With alpha, the ink is white. Without, it is black on white.
            CZGdiplusBitmap::LockedBits bits;
            ASSERT_TRUE(bitmap->LockBits(format, &bits));
            // The bounds start inside out, so the first pixel with ink sets all four. If nothing
            // is drawn, right stays at -1 and the check below fails.
            int left = width, right = -1, top = height, bottom = -1, grey = 0, full = 0;
            for (int y = 0; y < height; y++) {
                for (int x = 0; x < width; x++) {
                    const uint8_t* pixel = bits.pixels + y * bits.stride + x * (hasAlpha ? 4 : 3);
                    // Ink runs from 0 to 255 in both formats: as alpha itself, or as the distance
                    // of the blue byte from the white background.
                    const int ink = hasAlpha ? pixel[3] : 255 - pixel[0];
                    if (ink == 0) continue;
                    if (hasAlpha) {
                        // Pixels at smooth edges must keep full white and differ in alpha only.
                        EXPECT_EQ(pixel[0], 255);
                    }
                    left = std::min(left, x), right = std::max(right, x);
                    top = std::min(top, y), bottom = std::max(bottom, y);
                    (ink == 255 ? full : grey)++;
                }
            }
            EXPECT_LE(left, 1);
            EXPECT_EQ(right, width - 1) << "the last column is used and nothing is cut off";
            // The box is widened to whole pixels. If it reached from -14.3 to 4.2, ink would be
            // expected from row 20 - 15 = 5 to row 20 + 5 - 1 = 24.
            EXPECT_EQ(top, baseline + int(std::floor(box.y)));
            EXPECT_EQ(bottom, baseline + int(std::ceil(box.y + box.height)) - 1);
            EXPECT_GT(full, 10);
            EXPECT_GT(grey, 50) << "edges are smooth";
        }
    }
}

TEST_F(Gdiplus, OnlyInstalledFamiliesExist) {
    // The name in small letters shows that case doesn't matter.
    for (const char16_t* name :
         {u"Microsoft Sans Serif", u"Tahoma", u"times new roman", u"Courier New", u"Cantarell"}) {
        EXPECT_TRUE(CZGdiplusFontFamily::Create(name));
    }
    EXPECT_FALSE(CZGdiplusFontFamily::Create(u"No Such Face"));
    EXPECT_FALSE(CZGdiplusFontFamily::Create(u""));

    auto font = CZGdiplusFont::Create(*CZGdiplusFontFamily::Create(u"Arial"), 20, kZGdiplusFontBold);
    // The box starts with other values, so a width of 0 can only come from the call.
    CZGdiplusRect box = {1, 1, 1, 1};
    EXPECT_TRUE(font->MeasureDriverString(u"  ", 2, false, &box));
    EXPECT_EQ(box.width, 0) << "blanks have no ink";
}

TEST(GdiplusState, CountsStartsAndFailsOutside) {
    uintptr_t first = 0, second = 0;
    // Version 2 is refused, and the failed call must not count as a start, as the next line shows.
    EXPECT_FALSE(GdiplusStartup(2, &first));
    EXPECT_FALSE(CZGdiplusBitmap::Create(1, 1, Format::kZRGB24));
    ASSERT_TRUE(GdiplusStartup(1, &first));
    ASSERT_TRUE(GdiplusStartup(1, &second));
    // One start is still open after this, so bitmaps can be created until the second token is shut
    // down too.
    GdiplusShutdown(first);
    EXPECT_TRUE(CZGdiplusBitmap::Create(1, 1, Format::kZRGB24));
    GdiplusShutdown(second);
    EXPECT_FALSE(CZGdiplusBitmap::Create(1, 1, Format::kZRGB24));
    EXPECT_FALSE(CZGdiplusFontFamily::Create(u"Arial"));
}
