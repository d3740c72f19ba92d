/*
 * Checks how a pixel format is chosen for a window or bitmap. Compare ranks two formats for a
 * request, and Find goes through the formats of a device context and returns the number of the
 * best one that serves, or -1. The ranking is tested on descriptions made by hand, the search on a
 * list that replaces the formats of the machine. A chooser keeps the result for each request, so a
 * test that needs a new search uses another chooser or another request.
 */
#include "render_gl/pixel_format.h"

#include <gtest/gtest.h>

#include "platform/gdi.h"
#include "platform/wgl.h"

namespace {

// An acceleration of 0 means none, 1 partial and 2 full. A sample count of 0 stands for ordinary
// drawing with one sample per pixel.
CZPixelFormatDesc MakeFormat(int acceleration, int samples, int accumBits = 0, int depthBits = 24) {
    CZPixelFormatDesc format;
    format.acceleration = acceleration;
    format.multisample = samples > 1;
    format.samples = samples;
    format.accumBits = accumBits;
    format.depthBits = depthBits;
    return format;
}

TEST(PixelFormat, TheBetterFormatWins) {
    struct Case {
        const char* why;
        CZPixelFormatDesc better, worse;
        CZPixelFormatRequest request;
    };
    auto ask = [](bool hardware, int minSamples, int maxSamples, int accum = kZAccumAny) {
        return CZPixelFormatRequest{true, false, hardware, accum, minSamples, maxSamples};
    };
    // Acceleration is compared before samples. For 4 to 8 samples, a count in the range beats one
    // above it, then comes a single sample, and too few come last. Within the range more is
    // better, above it the nearer count wins. Accumulation bits matter only if the request prefers
    // few or many, so in the last case the depth decides.
    const Case kCases[] = {
        {"acceleration wanted", MakeFormat(1, 0), MakeFormat(0, 0), ask(true, 0, 0)},
        {"none wanted, before samples", MakeFormat(0, 0), MakeFormat(2, 4), ask(false, 4, 8)},
        {"full before partial", MakeFormat(2, 0), MakeFormat(1, 0), ask(true, 0, 0)},
        {"no samples wanted", MakeFormat(2, 0), MakeFormat(2, 4), ask(true, 0, 1)},
        {"more in range", MakeFormat(2, 8), MakeFormat(2, 4), ask(true, 4, 8)},
        {"in range before above", MakeFormat(2, 4), MakeFormat(2, 16), ask(true, 4, 8)},
        {"one sample before too few", MakeFormat(2, 0), MakeFormat(2, 2), ask(true, 4, 8)},
        {"fewer above", MakeFormat(2, 8), MakeFormat(2, 16), ask(true, 2, 4)},
        {"more below", MakeFormat(2, 8), MakeFormat(2, 4), ask(true, 16, 16)},
        {"above before one sample", MakeFormat(2, 16), MakeFormat(2, 0), ask(true, 4, 8)},
        {"few accumulation bits", MakeFormat(2, 0, 0), MakeFormat(2, 0, 64),
         ask(true, 0, 0, kZAccumFewerBits)},
        {"many accumulation bits", MakeFormat(2, 0, 64), MakeFormat(2, 0, 0),
         ask(true, 0, 0, kZAccumMoreBits)},
        {"deeper", MakeFormat(2, 0, 0, 32), MakeFormat(2, 0, 64, 24), ask(true, 0, 0)},
    };
    for (const Case& c : kCases) {
        // Both orders are tried, so that the sign has to turn with the arguments, and a format
        // compared with itself must give 0.
        EXPECT_GT(CZPixelFormatChooser::Compare(c.better, c.worse, c.request), 0) << c.why;
        EXPECT_LT(CZPixelFormatChooser::Compare(c.worse, c.better, c.request), 0) << c.why;
        EXPECT_EQ(CZPixelFormatChooser::Compare(c.worse, c.worse, c.request), 0) << c.why;
    }
}

// Tests that replace the pixel formats of the machine.
class FormatList : public testing::Test {
protected:
    void SetUp() override { m_dc = CreateCompatibleDC(nullptr); }
    void TearDown() override {
        DeleteDC(m_dc);
        // Takes the replaced list away again, so that it doesn't reach the next test.
        SetPixelFormats({});
    }

    static constexpr DWORD kWindow = PFD_DRAW_TO_WINDOW | PFD_SUPPORT_OPENGL | PFD_DOUBLEBUFFER;
    static constexpr DWORD kBitmap = PFD_DRAW_TO_BITMAP | PFD_SUPPORT_OPENGL | PFD_SUPPORT_GDI;
    HDC m_dc;
};

TEST_F(FormatList, OnlyFormatsThatServeAreChosen) {
    SetPixelFormats({{.flags = kWindow | PFD_STEREO},
                     {.flags = kWindow, .alphaBits = 0},
                     {.flags = kWindow | PFD_NEED_PALETTE},
                     {.flags = kBitmap | PFD_GENERIC_FORMAT},
                     {.flags = kWindow},
                     {.flags = kWindow, .samples = 4},
                     {.flags = kWindow | PFD_GENERIC_FORMAT}});
    CZPixelFormatChooser chooser;
    // Formats are numbered from 1. The first three are ruled out by stereo, missing alpha and the
    // palette, the fourth draws only to bitmaps, the sixth has unwanted samples and the seventh
    // isn't accelerated, which leaves 5.
    EXPECT_EQ(chooser.Find(m_dc, {.window = true, .hardware = true}), 5);
    EXPECT_EQ(chooser.Find(m_dc, {.window = true, .hardware = true, .minSamples = 2, .maxSamples = 8}), 6);
    // Without a wish for hardware, the generic format is the better one.
    EXPECT_EQ(chooser.Find(m_dc, {.window = true}), 7);
    EXPECT_EQ(chooser.Find(m_dc, {}), 4);
    EXPECT_EQ(chooser.Find(m_dc, {.pbuffer = true, .hardware = true}), -1) << "there are no pbuffers";

    // The chooser remembers its results, even if the formats change.
    SetPixelFormats({{.flags = kWindow}});
    EXPECT_EQ(chooser.Find(m_dc, {.window = true, .hardware = true}), 5);
    // The other accumulation preference makes this a new request, so the present list is searched
    // and its only format found.
    EXPECT_EQ(chooser.Find(m_dc, {.window = true, .hardware = true, .accumPreference = kZAccumMoreBits}), 1);
}

TEST_F(FormatList, WithoutADriverAllFormatsAreLookedAt) {
    SetPixelFormats({{.flags = kBitmap | PFD_GENERIC_FORMAT}, {.flags = kWindow | PFD_GENERIC_FORMAT}});
    CZPixelFormatChooser chooser;
    // Neither format is accelerated, but the wish for hardware doesn't rule them out here. The
    // target still decides: format 2 draws to windows, format 1 to bitmaps.
    EXPECT_EQ(chooser.Find(m_dc, {.window = true, .hardware = true, .accumPreference = kZAccumFewerBits}), 2);
    EXPECT_EQ(chooser.Find(m_dc, {.hardware = true, .accumPreference = kZAccumFewerBits}), 1);
}

}  // namespace
