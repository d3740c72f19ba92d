/*
 * Renders short texts through the system and judges the pictures by their ink, summed over rows
 * and columns, since exact pixels depend on the font. The fixture keeps GDI+ running for the
 * length of a test; the last test does without the fixture to see rendering fail. An image skips a
 * text that it already holds, so tests that repeat a text clear the image or set an empty text in
 * between.
 */
#include "image/text_image.h"

#include <gtest/gtest.h>
#include <string>
#include <vector>

#include "core/status.h"
#include "image/fallback_decoder.h"

namespace {

class TextImageTest : public testing::Test {
protected:
    ~TextImageTest() override { ZGdiplusShutdown(m_token); }

    // Returns how dark or opaque a pixel is, counted from the bottom left corner.
    int GetInk(int x, int y) const {
        // RGBA pictures carry the glyphs in their alpha, RGB ones show them dark on white, so the
        // red byte is inverted there. Rows follow each other without padding.
        const bool hasAlpha = image.GetPixelType() == kZPixelRGBA;
        const uint8_t* pixel = image.GetPixels() + (y * image.GetWidth() + x) * (hasAlpha ? 4 : 3);
        return hasAlpha ? pixel[3] : 255 - pixel[0];
    }
    int GetInkOfColumn(int x) const {
        int ink = 0;
        for (int y = 0; y < image.GetHeight(); ++y) ink += GetInk(x, y);
        return ink;
    }
    int GetInkOfRow(int y) const {
        int ink = 0;
        for (int x = 0; x < image.GetWidth(); ++x) ink += GetInk(x, y);
        return ink;
    }

    CZTextImage image;

private:
    // Runs while the fixture is built, so the renderer is ready before the body of a test starts.
    uintptr_t m_token = ZGdiplusStartup();
};

TEST_F(TextImageTest, StandsUprightOnItsBaseline) {
    for (const int type : {kZPixelRGB, kZPixelRGBA}) {
        // Without this, the second pass would keep the RGB picture, because the text is the same.
        image.Clear();
        // The foot of an L is its widest row, and there is no ink below the baseline.
        ASSERT_EQ(image.Set("", kZTextRegular, 40, "L", type), kZDone);
        EXPECT_EQ(image.GetPixelType(), type);
        // The baseline is counted from the bottom, so its position is also the number of rows
        // below it.
        EXPECT_EQ(image.GetHeight(), image.GetAscent() + image.GetBaselineY());
        // Two rows up cuts through the foot, twenty rows up only through the stem. Likewise,
        // column 4 meets the stem, and the fourth from the right only the foot.
        const int foot = GetInkOfRow(image.GetBaselineY() + 2);
        EXPECT_GT(foot, 3 * GetInkOfRow(image.GetBaselineY() + 20));
        EXPECT_EQ(GetInkOfRow(image.GetBaselineY() - 2), 0);
        EXPECT_GT(GetInkOfColumn(4), GetInkOfColumn(image.GetWidth() - 4));
    }
    // With alpha, each pixel is white or invisible.
    const uint8_t* pixel = image.GetPixels();
    // The loop above ends with RGBA, so steps of 4 bytes fit this picture.
    for (int i = 0; i < image.GetWidth() * image.GetHeight(); ++i, pixel += 4)
        ASSERT_TRUE(pixel[0] == 255 || pixel[3] == 0);
}

TEST_F(TextImageTest, RendersOnlyWhatIsNew) {
    ASSERT_EQ(image.Set("Arial", kZTextRegular, 12, "Label", 9), kZDone);
    EXPECT_EQ(image.GetPixelType(), kZPixelRGBA);
    const uint8_t* pixels = image.GetPixels();
    const int width = image.GetWidth();
    // A new size and pixel type don't count as a change while the text stays the same.
    EXPECT_EQ(image.Set("Arial", kZTextRegular, 30, "Label", kZPixelRGB), kZNothingToDo);
    EXPECT_EQ(image.GetPixels(), pixels);
    EXPECT_EQ(image.GetWidth(), width);

    // An unknown first argument is refused before the text is touched.
    EXPECT_EQ(image.Reset(6, "x"), kZUnknownCommand);
    EXPECT_STREQ(image.GetText(), "Label");
    EXPECT_EQ(image.Reset(5, "x"), kZDone);
    EXPECT_LT(image.GetWidth(), width);
    EXPECT_EQ(image.SetText(""), kZNothingToDo);
    EXPECT_EQ(image.GetPixels(), nullptr);
}

// Blanks have no pixels, but the height of a line.
TEST_F(TextImageTest, MeasuresBlankTexts) {
    EXPECT_EQ(image.Reset(0, "  "), kZNothingToDo);
    EXPECT_EQ(image.GetPixels(), nullptr);
    EXPECT_GT(image.GetHeight(), 10);
    EXPECT_EQ(image.GetHeight(), image.GetAscent() + image.GetBaselineY());
}

TEST_F(TextImageTest, LeavesRoomForSlantedGlyphs) {
    struct Case {
        int style, size, room;
    };
    // At size 24, slanting takes 6 columns. Bold takes one from size 12 on but none at 11, so bold
    // italic at 24 needs 6 + 1 = 7.
    for (const Case& c : {Case{kZTextRegular, 24, 0},
                          {kZTextBold, 11, 0},
                          {kZTextBold, 12, 1},
                          {kZTextItalic, 24, 6},
                          {kZTextBoldItalic, 24, 7}}) {
        ASSERT_EQ(image.Set("", c.style, c.size, "H", kZPixelRGBA), kZDone);
        // Counts empty columns from the right edge until it meets the right stem of the H.
        int blank = 0;
        while (GetInkOfColumn(image.GetWidth() - 1 - blank) == 0) ++blank;
        EXPECT_EQ(blank, c.room) << "style " << c.style << ", size " << c.size;
        // Each case draws the same H, which would be skipped if the old text were still set.
        image.SetText("");
    }
}

TEST_F(TextImageTest, WritesAccentedLetters) {
    // A single byte for an E with an acute accent, as in Windows-1252, not UTF-8. The sixth row
    // from the top meets the accent, and a plain E leaves it blank.
    ASSERT_EQ(image.Set("", kZTextRegular, 30, "\xC9", kZPixelRGBA), kZDone);
    const int accented = GetInkOfRow(image.GetHeight() - 6);
    ASSERT_EQ(image.Set("", kZTextRegular, 30, "E", kZPixelRGBA), kZDone);
    EXPECT_EQ(GetInkOfRow(image.GetHeight() - 6), 0);
    EXPECT_GT(accented, 0);
}

TEST_F(TextImageTest, TurnsWithItsBaseline) {
    ASSERT_EQ(image.Set("", kZTextRegular, 20, "Lj", kZPixelRGBA), kZDone);
    const int width = image.GetWidth(), height = image.GetHeight(), baseline = image.GetBaselineY();
    // A copy, because turning changes the image's own pixels.
    const std::vector<uint8_t> upright(image.GetPixels(), image.GetPixels() + width * height * 4);

    // A quarter turn to the left moves the pixel (x, y) to (height - 1 - y, x). With a height of
    // 30 and a baseline at 6, the baseline becomes column 23.
    image.Rotate90(false);
    EXPECT_EQ(image.GetWidth(), height);
    EXPECT_EQ(image.GetHeight(), width);
    EXPECT_EQ(image.GetBaselineX(), height - 1 - baseline);
    EXPECT_EQ(image.GetBaselineY(), 0);
    // The text now runs upwards, with its right end at the top.
    for (int y = 0; y < height; ++y)
        ASSERT_EQ(GetInk(height - 1 - y, width - 1), upright[size_t((y * width + width - 1) * 4 + 3)]);

    // The opposite turn has to restore each byte, not only the size.
    image.Rotate90(true);
    EXPECT_EQ(image.GetBaselineX(), 0);
    EXPECT_EQ(image.GetBaselineY(), baseline);
    EXPECT_TRUE(std::equal(upright.begin(), upright.end(), image.GetPixels()));
}

TEST_F(TextImageTest, RefusesWhatNoScreenShows) {
    const std::string longText(100000, 'W');
    for (const int size : {0, -5, 1 << 30}) {
        // A failed call can leave its text set, as the last test shows, so each size starts from
        // an empty image.
        image.Clear();
        EXPECT_EQ(image.Set("", 0, size, "a", kZPixelRGBA), kZFailed) << size;
    }
    EXPECT_EQ(image.Set("", 0, 500, longText.c_str(), kZPixelRGBA), kZFailed);
    EXPECT_EQ(image.GetPixels(), nullptr);
    EXPECT_EQ(image.GetWidth(), 0);
}

TEST(TextImage, FailsBeforeTheSystemIsReady) {
    CZTextImage image;
    // The text is stored before rendering is tried, so it outlasts the failure.
    EXPECT_EQ(image.Reset(0, "a"), kZFailed);
    EXPECT_STREQ(image.GetText(), "a");
}

}  // namespace
