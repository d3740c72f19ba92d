/*
 * Checks glyph outlines by reading the raw records back into contours and measuring them. The
 * fixture holds a device context, into which Select puts a font, and Read asks for a glyph of that
 * font and also leaves its metrics behind. The tests compare counts of contours, winding, size,
 * slant and weight, mostly on the letter I, whose outline is just four corners.
 */
#include "platform/font.h"

#include <cmath>
#include <cstddef>
#include <cstring>
#include <gtest/gtest.h>
#include <set>
#include <string>
#include <vector>

#include "platform/gdi.h"

namespace {

struct Contour {
    std::vector<std::pair<float, float>> points;  // the start and every point of the curve records
    std::set<int> curveTypes;
    // Adds up the signed area between the origin and each edge, with the last point joined to the
    // first. Counterclockwise contours are positive: the corners (0,0), (1,0), (1,1), (0,1) give
    // 1, and the reverse order gives -1. Control points count as corners, so the area is exact
    // only for straight edges.
    float GetArea() const {
        float area = 0;
        for (size_t i = 0; i < points.size(); i++) {
            const auto& [x, y] = points[i];
            const auto& [nextX, nextY] = points[(i + 1) % points.size()];
            area += (x * nextY - nextX * y) / 2;
        }
        return area;
    }
};

// The fraction counts in 65536ths and is added even to negative numbers: value -1 with fract 32768
// is -0.5.
std::pair<float, float> ToPair(const POINTFX& point) {
    return {point.x.value + point.x.fract / 65536.0f, point.y.value + point.y.fract / 65536.0f};
}

// Reads the contours of a glyph, whose records must fill the given bytes exactly.
std::vector<Contour> ReadOutline(const std::vector<BYTE>& bytes) {
    std::vector<Contour> contours;
    size_t at = 0;
    while (at < bytes.size()) {
        // The records are copied out because their place in the buffer need not suit their
        // alignment.
        TTPOLYGONHEADER header;
        memcpy(&header, &bytes[at], sizeof header);
        EXPECT_EQ(header.dwType, TT_POLYGON_TYPE);
        // The size in the header includes the header itself, so the end is counted from its first
        // byte, before moving on.
        const size_t end = at + header.cb;
        at += sizeof header;
        Contour contour;
        contour.points.push_back(ToPair(header.pfxStart));
        while (at < end) {
            TTPOLYCURVE curve;
            // Only the fixed part is copied, since the number of points that follow varies.
            memcpy(&curve, &bytes[at], offsetof(TTPOLYCURVE, apfx));
            at += offsetof(TTPOLYCURVE, apfx);
            contour.curveTypes.insert(curve.wType);
            for (int i = 0; i < curve.cpfx; i++, at += sizeof(POINTFX)) {
                POINTFX point;
                memcpy(&point, &bytes[at], sizeof point);
                contour.points.push_back(ToPair(point));
            }
        }
        EXPECT_EQ(at, end);
        contours.push_back(contour);
    }
    return contours;
}

class Font : public testing::Test {
protected:
    void SetUp() override { context = GetDC(nullptr); }
    void TearDown() override {
        Select("");
        ReleaseDC(nullptr, context);
    }

    // Selects a new font, or the context's original object if the name is empty. The old font is
    // deleted only after it has been replaced, as a font must not be deleted while it is selected.
    // If the fixture has no font yet, what SelectObject returns is the original, which is kept for
    // the end.
    void Select(const char* face, int height = 2048, int weight = 400, bool italic = false) {
        HFONT created = nullptr;
        if (*face) {
            LOGFONTA description = {};
            // A negative height asks for the size of the em and not of the whole line.
            description.lfHeight = -height;
            description.lfWeight = weight;
            description.lfItalic = italic;
            // The struct was zeroed and the last byte is left alone, so the name is terminated
            // even if it is cut.
            strncpy(description.lfFaceName, face, LF_FACESIZE - 1);
            created = CreateFontIndirectA(&description);
            ASSERT_TRUE(created) << face;
        }
        HGDIOBJ previous = SelectObject(context, created ? created : original);
        if (font) {
            DeleteObject(font);
        } else {
            original = previous;
        }
        font = created;
    }
    // Asks for the size first and then for the data. A space needs no bytes, so the second call is
    // left out, but the first has already filled in the metrics.
    std::vector<Contour> Read(char character) {
        const MAT2 identity = {{0, 1}, {0, 0}, {0, 0}, {0, 1}};
        DWORD size = GetGlyphOutlineA(context, UINT(character), GGO_NATIVE, &metrics, 0, nullptr, &identity);
        EXPECT_NE(size, GDI_ERROR);
        std::vector<BYTE> bytes(size == GDI_ERROR ? 0 : size);
        if (!bytes.empty()) {
            EXPECT_EQ(GetGlyphOutlineA(context, UINT(character), GGO_NATIVE, &metrics, size, bytes.data(),
                                       &identity),
                      size);
        }
        return ReadOutline(bytes);
    }

    HDC context = nullptr;
    HFONT font = nullptr;
    HGDIOBJ original = nullptr;
    GLYPHMETRICS metrics = {};
};

}  // namespace

TEST_F(Font, TrueTypeAndCffFontsHaveOutlines) {
    const struct {
        const char* face;
        int curveType;
        bool clockwise;
    } fonts[] = {{"Liberation Sans", TT_PRIM_QSPLINE, true}, {"Cantarell", TT_PRIM_CSPLINE, false}};
    for (const auto& f : fonts) {
        Select(f.face);
        std::vector<Contour> stem = Read('I');
        ASSERT_EQ(stem.size(), 1u) << f.face;
        EXPECT_EQ(stem[0].points.size(), 4u) << "the closing line is left out";
        EXPECT_EQ(stem[0].GetArea() < 0, f.clockwise) << "the font's own winding";

        const struct {
            char character;
            size_t contours;
        } glyphs[] = {{'A', 2}, {'g', 2}, {'8', 3}, {'\xE9', 3}, {' ', 0}};
        for (const auto& g : glyphs) {
            std::vector<Contour> contours = Read(g.character);
            EXPECT_EQ(contours.size(), g.contours) << f.face << " " << g.character;
            EXPECT_GT(metrics.gmCellIncX, 200) << f.face << " " << g.character;
            for (const Contour& contour : contours) {
                for (int type : contour.curveTypes) EXPECT_TRUE(type == TT_PRIM_LINE || type == f.curveType);
            }
        }
    }
}

TEST_F(Font, HeightIsTheEmInPixels) {
    LOGFONTA another = {};
    another.lfHeight = -500;
    strcpy(another.lfFaceName, "Liberation Sans");
    for (int height : {100, 2048}) {
        Select("Liberation Sans", height);
        // Another size of the same face is created while the first is selected, and must not
        // change what the first one gives.
        const HFONT open = CreateFontIndirectA(&another);
        float top = 0;
        const Contour stem = Read('I')[0];
        for (auto [x, y] : stem.points) top = std::max(top, y);
        // The size must scale in proportion: at height 100 the top is near 68.8. The width is a
        // whole number of pixels, so it may be off by half a pixel, as with 28 for 27.8.
        EXPECT_NEAR(top / float(height), 1409 / 2048.0, 0.001);
        EXPECT_NEAR(metrics.gmCellIncX / float(height), 569 / 2048.0, 0.5 / height);
        DeleteObject(open);
    }
}

TEST_F(Font, MissingFacesAndStylesAreMadeUp) {
    Select("Liberation Sans");
    const float regular = Read('I')[0].points[0].first;
    Select("No Such Face");
    EXPECT_EQ(Read('I')[0].points[0].first, regular) << "a missing face becomes the common one";
    // A name that is longer than its field is cut off.
    Select("No Such Face With Such A Long Nam");

    // This family has no italic font, so the upright one is slanted to the right.
    Select("Cantarell", 2048, 400, true);
    // Finds the left corner at the bottom and at the top. The first two conditions move to a new
    // extreme, and the last two take the leftmost of the points at that height. In an upright
    // letter both would have the same x.
    auto points = Read('I')[0].points;
    float lowest = 1e9, highest = -1e9, lowX = 0, highX = 0;
    for (auto [x, y] : points) {
        if (y < lowest) lowest = y, lowX = x;
        if (y > highest) highest = y, highX = x;
        if (y == lowest) lowX = std::min(lowX, x);
        if (y == highest) highX = std::min(highX, x);
    }
    EXPECT_GT(highX, lowX + 200);

    Select("Liberation Sans", 2048, 400);
    // The area is negative in this font, so only its amount is compared. Bold must cover over a
    // fifth more.
    const float thin = std::abs(Read('I')[0].GetArea());
    Select("Liberation Sans", 2048, 700);
    EXPECT_GT(std::abs(Read('I')[0].GetArea()), thin * 1.2f);
}

TEST_F(Font, OutlinesNeedAFontAndRoom) {
    const MAT2 identity = {{0, 1}, {0, 0}, {0, 0}, {0, 1}};
    // Ten bytes don't even hold the header of one contour.
    BYTE bytes[10];
    EXPECT_EQ(GetGlyphOutlineA(nullptr, 'I', GGO_NATIVE, &metrics, 0, nullptr, &identity), GDI_ERROR);
    Select("Liberation Sans");
    EXPECT_EQ(GetGlyphOutlineA(context, 'I', GGO_NATIVE, &metrics, sizeof bytes, bytes, &identity),
              GDI_ERROR);
}
