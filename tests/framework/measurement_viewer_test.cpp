// Prints of dimensioned drawings.
#include "framework/measurement_viewer.h"

#include <gtest/gtest.h>

#include "core/status.h"
#include "framework/dimension_renderer.h"
#include "framework/framework.h"
#include "framework/viewer_set.h"
#include "image/image_buffer.h"
#include "material/material.h"
#include "scene/camera.h"
#include "scene/full_ks.h"
#include "scene/shape.h"
#include "scene/world.h"
#include "support/viewer_scene.h"

namespace {

CZPicture ToPicture(const CZImageBuffer& image) {
    CZPicture picture(image.GetWidth(), image.GetHeight());
    const uint8_t* pixel = image.GetPixels();
    for (int y = 0; y < image.GetHeight(); y++) {
        for (int x = 0; x < image.GetWidth(); x++, pixel += 3)
            picture.Set(x, y, {pixel[0], pixel[1], pixel[2]});
    }
    return picture;
}

// The size is fetched first because attaching needs it. Detaching at the end lets the next print
// attach the viewer again.
CZPicture Print(CZMeasurementViewer* viewer) {
    int width, height;
    viewer->GetPrintSize(&width, &height);
    EXPECT_EQ(viewer->AttachBeside(nullptr, width, height), kZDone);
    CZImageBuffer image;
    EXPECT_EQ(viewer->RenderRegionToImage(0, &image), kZDone);
    viewer->Detach();
    return ToPicture(image);
}

// The rectangle that a colour covers.
struct Extent {
    // The rectangle starts inside out, so the first matching pixel sets all four edges, which are
    // inclusive. If there is none, right stays -1, and the tests take this as "not there".
    int left = 1 << 30, top = 1 << 30, right = -1, bottom = -1;
};

Extent FindColor(const CZPicture& picture, const CZPixel& color) {
    Extent e;
    for (int y = 0; y < picture.GetHeight(); y++) {
        for (int x = 0; x < picture.GetWidth(); x++) {
            CZPixel pixel = picture.At(x, y);
            // The differences of the three channels are added up: {1, 1, 254} still matches pure
            // blue, but {2, 2, 255} doesn't.
            if (std::abs(pixel.r - color.r) + std::abs(pixel.g - color.g) + std::abs(pixel.b - color.b) > 3)
                continue;
            e.left = std::min(e.left, x);
            e.right = std::max(e.right, x);
            e.top = std::min(e.top, y);
            e.bottom = std::max(e.bottom, y);
        }
    }
    return e;
}

}  // namespace

TEST(MeasurementViewer, FitsTheDrawingBetweenItsDimensions) {
    ViewerScene scene;
    CZShape* plate = scene.AddQuad({0, 0, 0}, 4000, 2000, {0, 0, 1, 1});
    plate->SetMacroObject(true);
    CZViewerSet* set = scene.framework->GetViewerSet();
    const CZColor kBlack(0, 0, 0, 1), kRed(1, 0, 0, 1);
    ASSERT_EQ(set->SetPrintViewpoint({0, 0, 5000}, {0, 0, -1}, {0, 1, 0}, 0, nullptr, 0, false), kZDone);
    set->SetMeasurementLayout(24, 20, kBlack, kRed, {1, 1, 1, 1});
    CZMeasurementViewer* viewer = set->GetMeasurementViewer();

    // Two chains above and one on each other side.
    for (const char* style : {"M.1", "I.3"}) {
        SCOPED_TRACE(style);
        set->SetMeasurementTextSettings("Arial", 8, kBlack, style, 10, "cm");
        // A string holds pairs of start and length. "-2000 1500 -500 2500" runs from -2000 to -500
        // and on to 2000, so this chain has a tick at -500, and the others have them at the ends
        // of the plate.
        set->SetMeasurements(
            "stack=N 0 1000 1 0 1 1string=-2000 1500 -500 2500string=-2000 4000"
            "stack=S 0 -1000 1 0 0 1string=-2000 4000"
            "stack=W -2000 0 0 1 1 1string=-1000 2000"
            "stack=E 2000 0 0 1 0 1string=-1000 2000");
        CZPicture print = Print(viewer);
        ASSERT_EQ(print.GetWidth(), 1000);
        ASSERT_EQ(print.GetHeight(), 750);

        // A chain takes 24 points, which are 33 pixels, and 4 more pixels stay free. The plate fills the
        // remaining width, but not the height.
        Extent drawing = FindColor(print, {0, 0, 255});
        EXPECT_NEAR(drawing.left, 33, 1);
        EXPECT_NEAR(drawing.right, 999 - 33 - 4, 1);
        // 67 pixels are the two chains above, 2 * 24 * 100 / 72, and 33 the one below. The plate
        // stands in the middle of the height that is left.
        EXPECT_NEAR((drawing.top + drawing.bottom) / 2.0, (67 + 4 + 749 - 33) / 2.0, 1);
        EXPECT_NEAR((drawing.right - drawing.left) / double(drawing.bottom - drawing.top), 2, 0.02);

        // The ticks are in line with the ends of the plate.
        Extent ticks = FindColor(print, {255, 0, 0});
        EXPECT_LT(ticks.top, drawing.top - 33);
        EXPECT_LT(ticks.left, drawing.left);
        EXPECT_GT(ticks.bottom, drawing.bottom);
        EXPECT_GT(ticks.right, drawing.right);
        // 17 pixels are half of a chain, so this point is in the middle of the chain next to the
        // plate.
        EXPECT_TRUE(IsNear(print.At(drawing.left, drawing.top - 17), {255, 0, 0}));
        // The tick at -500 is 1500 of 4000 units away from the left end, which is 3/8 of the
        // width.
        EXPECT_TRUE(IsNear(print.At(drawing.left + (drawing.right - drawing.left) * 3 / 8, drawing.top - 17),
                           {255, 0, 0}));
    }
}

TEST(MeasurementViewer, SetsLevelsBesideTheirTicks) {
    ViewerScene scene;
    scene.AddQuad({0, 0, 0}, 4000, 2000, {0, 0, 1, 1})->SetMacroObject(true);
    CZViewerSet* set = scene.framework->GetViewerSet();
    set->SetPrintViewpoint({0, 0, 5000}, {0, 0, -1}, {0, 1, 0}, 0, nullptr, 0, false);
    set->SetMeasurementLayout(14, 12, {0, 0, 0, 1}, {1, 0, 0, 1}, {1, 1, 1, 1});
    set->SetMeasurementPrintSize(400, 300, 200, 0);
    // The long and the short text must both end 1 to 5 pixels to the left of the ticks, so the gap
    // may not depend on the width of the text.
    for (const char* level : {"500", "5"}) {
        SCOPED_TRACE(level);
        set->SetMeasurementTextSettings("Arial", 6, {0, 1, 0, 1}, "M.1", 1, "");
        // The empty first string leaves the inner chain free and puts the level into the second
        // one. The level is a pair with the length 0.
        const std::string stack = std::string("stack=W -2000 0 0 1 1 1string=string=") + level + " 0";
        set->SetMeasurements(stack.c_str());
        CZPicture print = Print(set->GetMeasurementViewer());
        Extent text = FindColor(print, {0, 255, 0}), ticks = FindColor(print, {255, 0, 0});
        EXPECT_GE(ticks.left - text.right, 1);
        EXPECT_LE(ticks.left - text.right, 5);
    }

    // The texts fit into the margin at any resolution.
    const CZMeasurementSettings& settings = set->GetMeasurementViewer()->GetSettings();
    CZDimensionRenderer renderer(settings);
    renderer.FormatValue(999, kZPixelRGBA);
    ASSERT_GT(renderer.GetText().GetWidth(), 0);
    int width, height;
    CZVector2 origin, size;
    settings.GetLayout(&width, &height, &origin, &size);
    // Besides the text, the margin has to hold 14 - 12 / 2 + 14 = 22 points, where 14 and 12 are
    // the first two numbers given to SetMeasurementLayout.
    EXPECT_GE(origin.x, float(renderer.GetText().GetWidth()) + (14 - 12 / 2 + 14) * settings.pixelsPerPoint);
}

TEST(MeasurementViewer, PrintsWhatIsThere) {
    ViewerScene scene;
    CZShape* left = scene.AddQuad({-50, 0, 0}, 40, 40, {1, 0, 0, 1});
    CZShape* right = scene.AddQuad({50, 0, 0}, 40, 40, {0, 0, 1, 1});
    scene.AddQuad({0, 0, 0}, 40, 40, {0, 1, 0, 1});  // not a macro object
    left->SetMacroObject(true);
    right->SetMacroObject(true);
    CZViewerSet* set = scene.framework->GetViewerSet();
    CZMeasurementViewer* viewer = set->GetMeasurementViewer();
    viewer->SetPrintSize(200, 100, 100, 0);
    // Returns a letter for each colour that is found, in the order r, g, b. Each call is a print
    // of its own and so uses up a choice of objects.
    auto look = [&] {
        CZPicture print = Print(viewer);
        bool shown[] = {FindColor(print, {255, 0, 0}).right >= 0, FindColor(print, {0, 255, 0}).right >= 0,
                        FindColor(print, {0, 0, 255}).right >= 0};
        return std::string(shown[0] ? "r" : "") + (shown[1] ? "g" : "") + (shown[2] ? "b" : "");
    };
    EXPECT_EQ(look(), "rb");

    // The page's choice applies to one print. Objects that it deletes before that are left out.
    set->SetMeasuredMacroObjects("0 x 99 -1");
    // Number 0 is the red quad. The other three entries select nothing.
    EXPECT_EQ(viewer->GetObjectCount(), 1);
    EXPECT_EQ(look(), "r");
    EXPECT_EQ(look(), "rb");
    set->SetMeasuredMacroObjects("0 1");
    scene.framework->DeleteObject(left, false);
    EXPECT_EQ(look(), "b");

    // Objects keep their numbers when others are deleted.
    set->SetMeasuredMacroObjects("1");
    EXPECT_EQ(look(), "b");
    CZImageBuffer image;
    EXPECT_EQ(viewer->RenderRegionToImage(0, &image), kZFailed) << "it isn't attached";
}

TEST(MeasurementViewer, TellsDepthsApartAfterAPrintFromFarAway) {
    ViewerScene scene;
    scene.AddQuad({0, 0, 0}, 40, 40, {1, 0, 0, 1})->SetMacroObject(true);
    scene.AddQuad({0, 0, 0.1f}, 40, 40, {0, 0, 1, 1})->SetMacroObject(true);
    CZViewerSet* set = scene.framework->GetViewerSet();
    set->SetMeasurementPrintSize(100, 100, 100, 0);
    const auto printFrom = [set](float distance) {
        set->SetPrintViewpoint({0, 0, distance}, {0, 0, -1}, {0, 1, 0}, 0, nullptr, 0, false);
        return Print(set->GetMeasurementViewer());
    };
    // The sheets are 0.1 apart. A depth range that reaches 5,000,000 units is too coarse to
    // separate them, so the second print must not keep the range of the first.
    printFrom(5e6f);
    EXPECT_EQ(FindColor(printFrom(50), {255, 0, 0}).right, -1) << "the blue sheet hides it";
}

TEST(MeasurementSettings, LeaveRoomForTheDrawing) {
    CZMeasurementSettings settings;
    int width, height;
    CZVector2 origin, size;
    settings.GetLayout(&width, &height, &origin, &size);
    EXPECT_EQ(width, 1000);
    EXPECT_EQ(height, 750);
    // Without chains, the 4 spare pixels are split evenly, 2 on each side: 1000 - 4 = 996 and 750
    // - 4 = 746.
    EXPECT_EQ(origin.x, 2);
    EXPECT_EQ(size.x, 996);
    EXPECT_EQ(size.y, 746);

    settings.SetMeasurements("stack=W 0 0 0 1string=0 10string=0 10stack=Sstring=0 10");
    settings.GetLayout(&width, &height, &origin, &size);
    // Two chains of 14 points take 38.9 pixels at 100 pixels per inch. The drawing starts right
    // behind them, and all 4 spare pixels are on the opposite side: 38.9 + 957.1 = 996.
    EXPECT_NEAR(origin.x, 2 * 14 * 100 / 72.0, 0.01);
    EXPECT_NEAR(size.x, 996 - 2 * 14 * 100 / 72.0, 0.01);
    EXPECT_NEAR(origin.y, 14 * 100 / 72.0, 0.01);

    // If the margins are larger than the image, one pixel remains for the drawing.
    settings.SetImageSize(30, 10, 100);
    settings.GetLayout(&width, &height, &origin, &size);
    EXPECT_EQ(size.x, 1);
    EXPECT_EQ(size.y, 1);
}

TEST(MeasurementSettings, ReadMeasurements) {
    CZMeasurementSettings settings;
    settings.SetMeasurements(
        "stack=e 10 -20 0 5 0 1string=1 2 3 0 9string=7 8stack=stack=xstack=S  30 1 0 stack=N 1 2 3 4");
    // The text names five stacks, but the one with nothing after "stack=" is dropped. The unknown
    // side "x" is kept and becomes the left one.
    ASSERT_EQ(settings.measurements.size(), 4u);
    const CZMeasurementRecord& first = settings.measurements[0];
    EXPECT_EQ(first.side, kZDimensionRight);
    EXPECT_EQ(first.x, 10);
    EXPECT_EQ(first.y, -20);
    EXPECT_EQ(first.direction.y, 1);
    EXPECT_FALSE(first.positiveSide);
    EXPECT_TRUE(first.textOrientation);
    ASSERT_EQ(first.chains.size(), 2u);
    // "1 2 3 0 9" makes the pairs (1, 2) and (3, 0), and the 9 without a partner is left out. The
    // length 0 of the second pair gives the chain its point mark.
    ASSERT_EQ(first.chains[0].segments.size(), 2u);
    EXPECT_EQ(first.chains[0].segments[1].start, 3);
    EXPECT_TRUE(first.chains[0].hasPointMark);
    EXPECT_FALSE(first.chains[1].hasPointMark);
    EXPECT_EQ(settings.measurements[1].side, kZDimensionLeft);
    EXPECT_EQ(settings.measurements[2].x, 0) << "an empty number changes nothing";
    EXPECT_EQ(settings.measurements[2].y, 30);
    // The number after "1 0 " is empty as well, so the side keeps its default, which is true.
    EXPECT_TRUE(settings.measurements[2].positiveSide);
}

TEST(MeasurementSettings, WriteLengths) {
    struct Case {
        const char* style;
        const char* unit;
        float value;
        const char* expected;
    };
    // With "I.3", the value is rounded to eighths and the fraction reduced: 2.3 * 8 = 18.4, so
    // 18/8 is written as 2 1/4, and 2.97 * 8 = 23.76 becomes 24/8 = 3. The unknown letter X gives
    // decimals, and of two digits the first one counts, so "M.25" has two places.
    const Case cases[] = {
        {"M.1", "mm", 12.5f, "12.5 mm"}, {"M.0", "", 12.4f, "12"}, {"I.3", "", 2.3f, "2 1/4"},
        {"I.3", "", 2.97f, "3"},         {"I.3", "", 2.01f, "2"},  {"I.3", "in", 0.5f, "0 1/2 in"},
        {"I.3", "", -2.3f, "-2 1/4"},    {"I.0", "", 2.6f, "3"},   {"I.3", "", 1e30f, "1000000000"},
        {"X.5", "", 1, "1.00000"},       {"M.x", "", 1, "1"},      {"M.25", "", 1, "1.00"},
        {nullptr, nullptr, 1, "1"},
    };
    for (const Case& c : cases) {
        CZMeasurementSettings settings;
        settings.SetText("Arial", 8, {0, 0, 0, 1}, c.style, 0.5f, c.unit);
        // The scale of 0.5 is raised to 1, so the values are written as they are.
        EXPECT_EQ(settings.formatScale, 1);
        CZDimensionRenderer renderer(settings);
        renderer.FormatValue(c.value, kZPixelRGBA);
        EXPECT_STREQ(renderer.GetText().GetText(), c.expected);
    }
    CZString style;
    EXPECT_TRUE(ZNormalizeFractionStyle("I.4", &style));
    // This function is stricter than the renderer, which still writes a number for "X.5" and
    // "M.x".
    for (const char* wrong : {"", "I", "I.25", "X.5", "M.x", "M.\xff"})
        EXPECT_FALSE(ZNormalizeFractionStyle(wrong, &style)) << wrong;
}
