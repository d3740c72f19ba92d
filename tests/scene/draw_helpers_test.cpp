/*
 * Runs the drawing helpers against a port that records primitives, then compares their point
 * counts, extents and leftover port state with known values. In what is recorded, points are read
 * as the helper gave them and placed as they lie after the port's matrices. The last test paints
 * into a GDI memory bitmap instead and reads single pixels back.
 */
#include "scene/draw_helpers.h"

#include <gtest/gtest.h>

#include "core/box.h"
#include "platform/gdi.h"
#include "support/picture.h"
#include "support/recording_port.h"

namespace {

// The segment count is only a wish: 7 and -1 both end as 4 lines. An arc given 0 takes its count
// from its angle, so half a turn gets 24 lines, the density of a 48-line circle, and 0.01 radians
// still gets one.
TEST(DrawHelpers, CirclesAndArcsHaveTheirSegments) {
    struct Case {
        void (*draw)(IZGraphPort3D*);
        size_t lines;
    };
    const Case kCases[] = {
        {[](IZGraphPort3D* port) { ZDrawCircle(port, 2, 48); }, 48},
        {[](IZGraphPort3D* port) { ZDrawCircle(port, 2, 7); }, 4},
        {[](IZGraphPort3D* port) { ZDrawCircle(port, 2, -1); }, 4},
        {[](IZGraphPort3D* port) { ZDrawArc(port, 2, 0, kZPi, 0); }, 24},
        {[](IZGraphPort3D* port) { ZDrawArc(port, 2, 0, 0.01f, 0); }, 1},
        {[](IZGraphPort3D* port) { ZDrawArc(port, 2, 1, -1, 5); }, 5},
    };
    for (const Case& c : kCases) {
        CZRecordingPort port;
        c.draw(&port);
        ASSERT_EQ(port.primitives.size(), 1u);
        EXPECT_EQ(port.primitives[0].points.size(), 2 * c.lines);
        for (const CZVector3& point : port.primitives[0].points) EXPECT_NEAR(point.Length(), 2, 1e-5f);
    }
}

TEST(DrawHelpers, SymbolsFillTheirSpaceAndLeaveTheMatrix) {
    struct Case {
        const char* name;
        void (*draw)(IZGraphPort3D*);
        size_t points;
        CZBox3D box;
    };
    // Separate lines count two points each, so the 12 edges of the wire cube make 24. The cone's
    // 112 are 96 for a 48-line circle and 16 for eight sides; the other form keeps four sides and
    // has 104. The helix is a strip, where 48 segments need only 49 points.
    const Case kCases[] = {
        {"cross", [](IZGraphPort3D* p) { ZDrawCross3D(p); }, 6, {{-.5f, -.5f, -.5f}, {.5f, .5f, .5f}}},
        {"wire cube", [](IZGraphPort3D* p) { ZDrawWireCube(p, 4); }, 24, {{-2, -2, -2}, {2, 2, 2}}},
        {"solid cube",
         [](IZGraphPort3D* p) { ZDrawSolidCube(p); },
         16,
         {{-.5f, -.5f, -.5f}, {.5f, .5f, .5f}}},
        {"helix", [](IZGraphPort3D* p) { ZDrawHelixTurn(p, 1, 48); }, 49, {{-1, -1, 0}, {1, 1, 1}}},
        {"cone", [](IZGraphPort3D* p) { ZDrawCone(p, 1, 3, false); }, 112, {{-1, -1, 0}, {1, 1, 3}}},
        {"four-line cone", [](IZGraphPort3D* p) { ZDrawCone(p, 1, 3, true); }, 104, {{-1, -1, 0}, {1, 1, 3}}},
        {"sphere", [](IZGraphPort3D* p) { ZDrawWireSphere(p, 2); }, 7 * 96, {{-2, -2, -2}, {2, 2, 2}}},
        {"tripod",
         [](IZGraphPort3D* p) { ZDrawAxisTripod(p, 10, 0, true); },
         36,
         {{-.5f, -.5f, -.5f}, {12, 12, 12}}},
        {"arrow",
         [](IZGraphPort3D* p) {
             // The given point is the middle of the head, not its tip: length 4 reaches from 5 - 2
             // to 5 + 2 along x.
             ZDrawArrowHead(p, {5, 0, 0}, {1, 0, 0}, 2, 4);
         },
         10,
         {{3, -1, -1}, {7, 1, 1}}},
        {"box corners",
         [](IZGraphPort3D* p) {
             // The box grows about its centre (1, 2, 3): its half sizes double to 2, 4 and 6,
             // which gives -1 to 3 in x.
             ZDrawBoxCornersScaled(p, {{0, 0, 0}, {2, 4, 6}}, 0.2f, 2);
         },
         48,
         {{-1, -2, -3}, {3, 6, 9}}},
    };
    for (const Case& c : kCases) {
        SCOPED_TRACE(c.name);
        CZRecordingPort port;
        c.draw(&port);
        CZBox3D box;
        size_t points = 0;
        for (const auto& primitive : port.primitives) {
            points += primitive.points.size();
            for (const CZVector3& point : primitive.placed) box.Extend(point);
        }
        EXPECT_EQ(points, c.points);
        EXPECT_TRUE(box.NearlyEquals(c.box, 1e-4f))
            << box.min.x << " " << box.min.y << " " << box.min.z << " to " << box.max.x << " " << box.max.y
            << " " << box.max.z;
        // A matrix left on the stack would displace everything drawn later.
        EXPECT_EQ(port.GetMatrixDepth(), 1);
    }
}

TEST(DrawHelpers, ASelectionBoxIsDrawnInItsColourAndRestoresTheLineWidth) {
    CZRecordingPort port;
    port.SetLineWidth(3);
    CZBox3D empty, box({0, 0, 0}, {1, 1, 1});
    ZDrawSelectionBox(&port, nullptr, true);
    ZDrawSelectionBox(&port, &empty, true);
    EXPECT_TRUE(port.primitives.empty());
    ZDrawSelectionBox(&port, &box, false);
    ASSERT_EQ(port.primitives.size(), 1u);
    // The width of 2 holds only during the drawing, while the colour stays set afterwards.
    EXPECT_EQ(port.primitives[0].lineWidth, 2);
    EXPECT_TRUE(port.GetColor()->Equals({1, 0.5f, 0, 1}));
    EXPECT_EQ(port.GetLineWidth(), 3);
}

TEST(DrawHelpers, AFrameLiesInFrontOfItsFill) {
    struct Case {
        int layer;
        float fill, frame;
    };
    // Smaller z is nearer, so the frame leads its fill by 0.0001. Layer 7 ends at the limit of -1,
    // where no lead is left.
    for (Case c : {Case{3, -0.9995f, -0.9996f}, Case{0, 0.9995f, 0.9994f}, Case{7, -1, -1}}) {
        CZRecordingPort port;
        // The helper must replace this matrix, not add to it, or the corner would land at x = 1.5.
        port.Translate(1, 2, 3);
        ZDrawScreenRect(&port, -0.5f, -0.5f, 0.5f, 0.5f, c.layer, true, true, {1, 0, 0}, {0, 1, 0});
        ASSERT_EQ(port.primitives.size(), 2u);
        EXPECT_EQ(port.primitives[0].type, kZPrimTriangleFan);
        EXPECT_NEAR(port.primitives[0].placed[0].z, c.fill, 1e-6f);
        EXPECT_NEAR(port.primitives[1].placed[0].z, c.frame, 1e-6f);
        EXPECT_EQ(port.primitives[1].placed[2].x, 0.5f);
        EXPECT_EQ(port.GetMatrixDepth(0) + port.GetMatrixDepth(1), 2);
        EXPECT_EQ(port.GetMatrixMode(), 0);
    }
}

TEST(DrawHelpers, APlaceholderFillsItsRectangle) {
    HDC dc = CreateCompatibleDC(nullptr);
    HBITMAP bitmap = CreateBitmap(20, 20, 1, 32, nullptr);
    HGDIOBJ previous = SelectObject(dc, bitmap);
    const CZColor red(1, 0, 0), green(0, 1, 0);
    ZDrawPlaceholder(dc, {5, 5, 10, 10}, &red, &green);
    EXPECT_EQ(GetPixel(dc, 4, 4), RGB(0, 0, 0));
    EXPECT_EQ(GetPixel(dc, 5, 5), RGB(255, 0, 0));
    EXPECT_EQ(GetPixel(dc, 10, 7), RGB(0, 255, 0));
    ZDrawFramedRect(dc, {5, 5, 10, 10}, &red, nullptr);
    // The rectangle is a position and a size, so 5 + 10 makes 14 the last pixel inside.
    EXPECT_EQ(GetPixel(dc, 14, 14), RGB(255, 0, 0));
    EXPECT_EQ(GetPixel(dc, 8, 8), GetSysColor(COLOR_WINDOW));
    EXPECT_EQ(GetPixel(dc, 15, 15), RGB(0, 0, 0));
    ZDrawFramedRect(dc, {0, 0, 0, 10}, &red, nullptr);
    ZDrawFramedRect(nullptr, {0, 0, 10, 10}, &red, nullptr);
    EXPECT_EQ(GetPixel(dc, 0, 0), RGB(0, 0, 0));
    // GDI can't delete a bitmap that is still selected into a DC.
    SelectObject(dc, previous);
    DeleteObject(bitmap);
    DeleteDC(dc);
}

}  // namespace
