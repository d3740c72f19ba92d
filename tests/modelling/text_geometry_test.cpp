/*
 * Follows text from the outlines of single glyphs to finished meshes and pictures. Glyphs are
 * loaded from installed fonts, flattened to polygons, and their holes are joined to the contours
 * around them. The area of such polygons is the reference for the volume and the projected area of
 * the text meshes. Further tests send texts with stored outlines through streams, some of them
 * changed on the way, and check that the outlines are used only for the text they belong to. The
 * 2D mode is checked by the calls that reach a recording port.
 */
#include "modelling/text_geometry.h"

#include <cmath>
#include <gtest/gtest.h>

#include "core/status.h"
#include "entity/camera_options.h"
#include "geometry/glyph_font.h"
#include "geometry/mesh_fixture.h"
#include "image/fallback_decoder.h"
#include "scene/camera.h"
#include "scene/full_ks.h"
#include "scene/shape.h"
#include "support/framework_stub.h"
#include "support/memory_ostream.h"
#include "support/record_fuzzer.h"
#include "support/recording_port.h"

namespace {

constexpr CZStreamVersion kCurrent{6, 1, 0, 32};
// The last character has a code above 127, which is negative where char is signed. LoadGlyph
// therefore converts to unsigned char before it asks for a glyph.
constexpr char kLetters[] = "Ag8\xE9";

// The font is made with a size of 2048 and its outline scaled by 1 / 2048, so coordinates are
// fractions of the font size. The checks are EXPECT because ASSERT can't be used in a function
// that returns a value.
CZGlyphOutline LoadGlyph(const char* fontName, char character, int style = kZFontRegular) {
    CZGlyphFont font;
    CZGlyphOutline outline;
    EXPECT_EQ(ZCreateOutlineFont(&font, fontName, style, 2048, false), kZDone);
    EXPECT_EQ(ZGetGlyphPolygons(&font, static_cast<unsigned char>(character), 1 / 2048.0f, &outline), kZDone);
    return outline;
}

// Returns the area of a letter without its holes.
double GetArea(const CZGlyphOutline& outline) {
    // Only the end point of each node counts, so curves must be flattened first to get their true
    // area.
    double total = 0;
    for (const CZGlyphContour& contour : outline.GetContours()) {
        double area = 0;
        // Starting with the last node includes the edge that closes the contour.
        const CZVector2* previous = &contour.nodes.back().point;
        for (const CZGlyphNode& node : contour.nodes) {
            area += double(previous->x) * node.point.y - double(node.point.x) * previous->y;
            previous = &node.point;
        }
        // The direction of a contour depends on the font, so the sign of its area is dropped and
        // its kind decides whether it is added or taken away. For a unit square, the sum is 2 and
        // its area 1.
        total += std::abs(area) / 2 * (contour.kind == kZContourOuter ? 1 : -1);
    }
    return total;
}

}  // namespace

TEST(GlyphOutline, JoinsHolesToWhatIsAroundThem) {
    // These fonts are of both kinds: quadratic curves clockwise, and cubic ones counter-clockwise.
    for (const char* font : {"Liberation Sans", "Cantarell"}) {
        SCOPED_TRACE(font);
        CZGlyphOutline outline = LoadGlyph(font, 'O');
        ASSERT_EQ(outline.GetContours().size(), 2u);
        // The sum of the kinds accepts the hole and the outer contour in either order.
        EXPECT_EQ(outline.GetContours()[0].kind + outline.GetContours()[1].kind,
                  kZContourOuter + kZContourHole);

        CZGlyphOutline flat, coarse;
        ZFlattenGlyphOutline(outline, 0.002f, &flat);
        ZFlattenGlyphOutline(outline, 0, &coarse);  // 0 counts as 1
        const size_t nodes = flat.GetContours()[0].nodes.size() + flat.GetContours()[1].nodes.size();
        EXPECT_GT(nodes, coarse.GetContours()[0].nodes.size() + coarse.GetContours()[1].nodes.size());
        const double area = GetArea(flat);

        ZBridgeGlyphHoles(&flat);
        ASSERT_EQ(flat.GetContours().size(), 1u);
        // The hole is joined by an edge that is walked there and back. Both of its ends appear
        // twice, which adds two nodes, while the edge itself encloses nothing and leaves the area
        // as it was.
        EXPECT_EQ(flat.GetContours()[0].nodes.size(), nodes + 2);
        EXPECT_NEAR(GetArea(flat), area, 1e-5);
    }

    const CZGlyphOutline blank = LoadGlyph("Liberation Sans", ' ');
    // A space has nothing to draw but still moves the next letter on.
    EXPECT_TRUE(blank.GetContours().empty());
    EXPECT_GT(blank.GetAdvance().x, 0.2f);
}

TEST(GlyphOutline, IsStoredNodeByNode) {
    CZGlyphOutline outline;
    outline.SetAdvance({1, 0});
    outline.SetOuterCounterClockwise(true);
    outline.BeginContour({0, 0});
    outline.LineTo({1, 0});
    outline.QuadraticTo({1, 1}, {0, 1});
    outline.CubicTo({0, 1}, {0, 0.5f}, {0, 0.25f});
    outline.BeginContour({5, 5});
    outline.LineTo({6, 6});  // two points aren't a contour
    outline.Finish();

    MemoryOStream stream;
    EXPECT_EQ(outline.Write(stream), kZDone);
    // The contour that began at (5, 5) leaves no trace in these bytes.
    EXPECT_EQ(stream.GetHex(),
              HexFromBytes(BytesFromHex("01000000 0000803f 00000000 01"
                                        "01 00000000 00000000  02 0000803f 00000000"
                                        "03 0000803f 0000803f 00000000 0000803f"
                                        "04 00000000 0000803f 00000000 0000003f 00000000 0000803e  06")));
    CZIMemoryStream input;
    stream.OpenInput(&input);
    CZGlyphOutline copy;
    EXPECT_EQ(copy.Read(input), kZDone);
    EXPECT_TRUE(input.IsAtEnd());
    // Writing the copy again and comparing the bytes covers all nodes at once, without looking
    // into the outline.
    MemoryOStream again;
    copy.Write(again);
    EXPECT_EQ(again.GetHex(), stream.GetHex());
}

TEST(TextGeometry, BuildsSolidLetters) {
    for (const char* font : {"Liberation Serif", "DejaVu Sans", "Cantarell"}) {
        SCOPED_TRACE(font);
        CZTextGeom text;
        text.SetParamBool(kZParamTextExtruded, true);
        text.SetParamFloat(kZParamTextDepth, 0, 0.25f);
        text.SetAll(kLetters, font, kZFontRegular, 8, false);
        EXPECT_TRUE(text.IsLoaded());

        double area = 0;
        for (const char* letter = kLetters; *letter; letter++) {
            CZGlyphOutline flat;
            // The tolerance must match the one the text uses by itself, or the areas would differ.
            // By the formula in FillsNothingBesideTheLetter, 13 units belong to a quality of 0.75.
            ZFlattenGlyphOutline(LoadGlyph(font, *letter), 13 / 2048.0f, &flat);
            area += GetArea(flat);
        }
        CZGeometryAccess access(&text, kZGeomReadTopology);
        EXPECT_TRUE(text.IsClosed());
        EXPECT_TRUE(text.IsConsistent());
        // The volume is the summed area of the letters times the depth of 0.25, which works only
        // if the mesh is closed and the letters don't overlap. The front is at z = 0 and the body
        // extends behind it.
        EXPECT_NEAR(GetSignedVolume(&text), area * 0.25, 1e-4);
        EXPECT_GT(text.GetBoundingBox().max.x, 1.5f);
        EXPECT_EQ(text.GetBoundingBox().min.z, -0.25f);

        // Without sides, only the front is left. Without letters, nothing is left.
        const int triangles = text.GetTriangleCount();
        // The access ends before the parameter changes, because the mesh is built anew with other
        // triangles.
        access.Close();
        text.SetParamBool(kZParamTextExtruded, false);
        {
            CZGeometryAccess flatAccess(&text, kZGeomReadTopology | kZGeomReadFaceNormals);
            // The solid has a front, an equal back and the sides. The front alone is less than a
            // third as long as the sides have more triangles than the front.
            EXPECT_LT(text.GetTriangleCount(), triangles / 3);
            EXPECT_TRUE(text.GetFaceNormal(0).NearlyEquals({0, 0, 1}, 1e-5f));
        }
        text.SetParamString(kZParamTextText, 0, "");
        CZGeometryAccess emptyAccess(&text, kZGeomReadTopology);
        EXPECT_EQ(text.GetVertexCount(), 0);
    }
}

TEST(TextGeometry, FillsNothingBesideTheLetter) {
    struct Case {
        const char* font;
        int style;
        char letter;
        float distance;  // between curves and their edges, in units of the font
    };
    const Case cases[] = {
        {"DejaVu Serif", kZFontRegular, 'm', 13},      // has many points in line
        {"Liberation Serif", kZFontBold, '\xAE', 13},  // a registered sign: holes in the ring and the letter
        {"DejaVu Sans Mono", kZFontBold, 'B', 2.5f},   // both holes are nearest to the same point
    };
    for (const Case& c : cases) {
        SCOPED_TRACE(c.font);
        CZGlyphOutline flat;
        ZFlattenGlyphOutline(LoadGlyph(c.font, c.letter, c.style), c.distance / 2048, &flat);
        CZTextGeom text;
        // Solves distance = 0.5 + 200 * (1 - quality)^2 for the quality, so that the mesh and the
        // reference outline are flattened equally. A distance of 13 gives 0.75, and 2.5 gives 0.9.
        text.SetParamFloat(kZParamTextCurveQuality, 0, 1 - std::sqrt((c.distance - 0.5f) / 200));
        text.SetParamBool(kZParamTextExtruded, true);
        text.SetParamFloat(kZParamTextDepth, 0, 1);
        text.SetAll(std::string(1, c.letter).c_str(), c.font, c.style, 8, false);

        CZGeometryAccess access(&text, kZGeomReadFaceNormals | kZGeomReadTopology);
        CZFullKS state;
        // Both the front and the back must cover exactly the letter. A triangle across a hole or
        // outside of the outline would make the area larger, a missing one smaller.
        for (const float front : {1.0f, -1.0f})
            EXPECT_NEAR(text.ComputeProjectedArea(&state, {0, 0, front}), GetArea(flat), 1e-4);
    }
}

TEST(TextGeometry, KeepsStoredOutlinesWithoutTheirFont) {
    CZTextGeom text;
    text.SetParamBool(kZParamTextStoreOutlines, true);
    text.SetAll(kLetters, "DejaVu Serif", kZFontBold, 8, false);
    MemoryOStream stream;
    stream.SetStreamVersion(&kCurrent);
    ASSERT_EQ(text.WriteData(stream), kZDone);

    // The machine that reads the stream has another font instead of this one.
    std::string bytes = stream.GetBytes();
    // The spaces make the other name as long as the first, 12 characters, so that nothing after it
    // in the record moves.
    const std::string name = "DejaVu Serif", other = "Cantarell   ";
    // Without a match, replace() would be called with npos and throw, so the test stops here.
    ASSERT_NE(bytes.find(name), std::string::npos);
    bytes.replace(bytes.find(name), name.size(), other);
    CZIMemoryStream input;
    input.SetView(bytes.data(), int64_t(bytes.size()));
    input.SetStreamVersion(&kCurrent);
    CZTextGeom read, copy;
    ASSERT_EQ(read.ReadData(input), kZDone);
    EXPECT_TRUE(input.IsAtEnd());
    // The copy must take over the stored outlines too, as it goes through the same checks as the
    // text that was read.
    copy.CopyFrom(&read);

    for (CZTextGeom* mesh : {&read, &copy}) {
        // An equal box shows that the letters come from the stored outlines, since the font named
        // in the record has other shapes.
        EXPECT_TRUE(mesh->GetBoundingBox().max.Equals(text.GetBoundingBox().max));
        mesh->SetParamBool(kZParamTextExtruded, true);  // builds the mesh again
        EXPECT_TRUE(mesh->GetBoundingBox().max.Equals(text.GetBoundingBox().max));
        // A new text must use the font of this machine.
        mesh->SetParamString(kZParamTextText, 0, "Ag8_");
        EXPECT_FALSE(mesh->GetBoundingBox().max.Equals(text.GetBoundingBox().max));
        EXPECT_GT(mesh->GetTriangleCount(), 50);
    }
}

// The outlines of the stored text, or its finished letters, arrive after the page has set another text.
TEST(TextGeometry, ShowsATextThatIsSetEarly) {
    // When frozen, the text brings its finished letters in the content stream, and otherwise its
    // outlines. Both must give way to the newer text.
    for (const bool frozen : {false, true}) {
        CZTextGeom text, expected, copy;
        // Both sides need this mode, which splits the text into a record and a content stream that
        // is read later.
        for (CZTextGeom* mesh : {&text, &copy}) mesh->SetParamBool(kZParamGeomStreamMode2, true);
        text.SetParamBool(kZParamTextStoreOutlines, true);
        text.SetAll("more", "DejaVu Serif", 0, 8, false);
        text.SetFrozen(frozen);
        expected.SetAll("room", "DejaVu Serif", 0, 8, false);
        MemoryOStream record, content;
        for (MemoryOStream* stream : {&record, &content}) {
            stream->SetStreamVersion(&kCurrent);
            stream->SetMode(kZStreamFile);
        }
        ASSERT_EQ(text.WriteData(record), kZDone);
        ASSERT_EQ(text.WriteModeData(content, kZUpdateStreamMode, nullptr), kZDone);
        CZIMemoryStream input;
        record.OpenInput(&input);
        ASSERT_EQ(copy.ReadData(input), kZDone);
        // This comes between the record and the content, as when a page sets the text while the
        // rest is still loading.
        copy.SetParamString(kZParamTextText, 0, "room");
        content.OpenInput(&input);
        ASSERT_EQ(copy.ReadModeData(input, kZUpdateStreamMode), kZDone);
        EXPECT_STREQ(copy.GetParamString(kZParamTextText, 0), "room");
        // The text alone isn't enough: its string could be right while the mesh still shows the
        // old letters. The boxes tell the two words apart.
        EXPECT_TRUE(copy.GetBoundingBox().max.Equals(expected.GetBoundingBox().max));
        EXPECT_FALSE(copy.GetBoundingBox().max.Equals(text.GetBoundingBox().max));
    }
}

// A stored letter can have any outline. With thousands of holes, it would take minutes to fill.
TEST(TextGeometry, BuildsNoLettersWithoutEnd) {
    CZTextGeom text;
    text.SetParamBool(kZParamTextStoreOutlines, true);
    text.SetAll("I", "DejaVu Sans", kZFontRegular, 8, false);
    MemoryOStream record, letter;
    record.SetStreamVersion(&kCurrent);
    ASSERT_EQ(text.WriteData(record), kZDone);
    // Only the length of these bytes is needed. The outline of the single letter ends the record,
    // so cutting off that many bytes leaves a place for another outline.
    LoadGlyph("DejaVu Sans", 'I').Write(letter);

    for (const int holeCount : {100, 5000}) {
        // A sheet with a row of holes replaces the letter.
        CZGlyphOutline sheet;
        sheet.SetOuterCounterClockwise(true);
        sheet.BeginContour({-1, -1});
        sheet.LineTo({2 * float(holeCount), -1});
        sheet.LineTo({2 * float(holeCount), 2});
        sheet.LineTo({-1, 2});
        for (int i = 0; i < holeCount; i++) {
            const float x = 2 * float(i);
            // The holes are unit squares with a gap of 1 between them and around them. They run
            // clockwise, against the direction of the sheet.
            sheet.BeginContour({x, 0});
            sheet.LineTo({x, 1});
            sheet.LineTo({x + 1, 1});
            sheet.LineTo({x + 1, 0});
        }
        sheet.Finish();
        MemoryOStream stored;
        sheet.Write(stored);
        const std::string bytes =
            record.GetBytes().substr(0, record.GetBytes().size() - letter.GetBytes().size()) +
            stored.GetBytes();

        CZIMemoryStream input;
        input.SetView(bytes.data(), int64_t(bytes.size()));
        input.SetStreamVersion(&kCurrent);
        CZTextGeom read;
        ASSERT_EQ(read.ReadData(input), kZDone);
        EXPECT_TRUE(input.IsAtEnd());
        CZGeometryAccess access(&read, kZGeomReadTopology);
        // Each hole adds its 4 nodes and 2 for the bridge to the 4 of the sheet, and a polygon has
        // two triangles fewer than nodes. For 100 holes that is 604 - 2 = 602. With 5000, reading
        // still succeeds, but the letter stays empty.
        EXPECT_EQ(read.GetTriangleCount(), holeCount == 100 ? 2 + 6 * holeCount : 0);
    }
}

TEST(TextGeometry, LimitsItsParameters) {
    CZTextGeom text;
    for (auto [set, get] : {std::pair(1.0f, 1.0f), {0.75f, 0.75f}, {0.0f, 0.0f}, {-1.0f, 0.0f}}) {
        text.SetParamFloat(kZParamTextCurveQuality, 0, set);
        EXPECT_NEAR(text.GetParamFloat(kZParamTextCurveQuality, 0), get, 1e-6);
    }
    text.SetParamLong(kZParamTextAlignment, 0, 5);
    EXPECT_EQ(text.GetParamLong(kZParamTextAlignment, 0), 2);
    text.SetParamFloat(kZParamTextOverlayDepth, 0, 1);
    EXPECT_FLOAT_EQ(text.GetParamFloat(kZParamTextOverlayDepth, 0), -0.99f);
    // The layer sets the overlay depth with it: layer 1 gives 0.99 and layer 0 gives -0.99. A
    // negative layer counts as 0.
    for (auto [layer, kept, depth] : {std::tuple(1, 1, 0.99f), {-3, 0, -0.99f}}) {
        text.SetParamLong(kZParamTextLayer, 0, layer);
        EXPECT_EQ(text.GetParamLong(kZParamTextLayer, 0), kept);
        EXPECT_FLOAT_EQ(text.GetParamFloat(kZParamTextOverlayDepth, 0), depth);
    }
    EXPECT_TRUE(text.IsParamSettable(kZParamTextDepth));
    text.SetFrozen(true);
    EXPECT_FALSE(text.IsParamSettable(kZParamTextDepth));
    // The depth can't be changed on frozen triangles, but the text can. Setting it thaws the mesh,
    // so that the new letters can be built.
    EXPECT_TRUE(text.IsParamSettable(kZParamTextText));
    text.SetParamString(kZParamTextText, 0, "A");
    EXPECT_FALSE(text.IsFrozen());
}

TEST(TextGeometry, LaysAPictureOverTheViewIn2DMode) {
    // GDI+ must be running as long as pictures of the text are made, so it is shut down only after
    // the last draw.
    const uintptr_t gdiplus = ZGdiplusStartup();
    CZFrameworkStub framework;
    CZRecordingPort port;
    port.width = 600;
    port.height = 300;
    framework.port = &port;
    auto* camera = framework.Make<CZCamera>();
    framework.AddObjectToWorld(camera, framework.AddWorld());
    auto* text = framework.Make<CZTextGeom>();
    text->SetParamBool(kZParamTextAttached, false);
    text->SetParamVct2(kZParamTextScreenPosition, 0, {0.75f, 0.5f});
    text->SetParamColor(kZParamTextColor, 0, {1, 0, 0, 1});
    text->SetAll("Height", "Liberation Sans", kZFontRegular, 12, true);
    // The last argument of SetAll chose the 2D mode, in which the text is a picture and has no
    // mesh to generate.
    EXPECT_FALSE(text->IsGenerated());

    CZCameraOptions options;
    options.camera = camera;
    // Draws once and returns what the port recorded. Calls other than DrawImage don't match the
    // format and change nothing, so a width of 0 means that no picture was drawn.
    auto draw = [&] {
        port.Forget();
        text->Draw(nullptr, options, &port);
        int offset[2], width = 0, height = 0, type;
        float x = 0, y = 0, z = 0;
        for (const std::string& call : port.calls)
            sscanf(call.c_str(), "DrawImage(%d, %d, %d, %d, %d, %f, %f, %f)", &offset[0], &offset[1], &width,
                   &height, &type, &x, &y, &z);
        return std::tuple(width, height, x, y, z);
    };
    const auto [width, height, x, y, z] = draw();
    EXPECT_GT(height, 12);
    EXPECT_GT(width, height);
    // The screen position counts from 0 to 1 and the port from -1 to 1, so 0.75 becomes 0.5 and
    // the middle becomes 0.
    EXPECT_EQ(std::tuple(x, y, z), std::tuple(0.5f, 0.0f, -0.99f));

    // With this alignment, the picture is to the left of its position.
    text->SetParamLong(kZParamTextAlignment, 0, 2);
    // The view is 2 units wide for 600 pixels, so the picture moves left by its whole width of 2 *
    // width / 600.
    EXPECT_NEAR(std::get<2>(draw()), 0.5f - 2 * float(width) / 600, 1e-5);
    text->SetParamLong(kZParamTextAlignment, 0, 0);

    // For clicks, the text draws a sheet of the picture's size.
    options.passIndex = 1;
    draw();
    ASSERT_EQ(port.primitives.size(), 1u);
    const std::vector<CZVector3>& corners = port.primitives[0].points;
    ASSERT_EQ(corners.size(), 4u);
    EXPECT_FLOAT_EQ(corners[0].x, 0.5f);
    // One unit is half of the view, which is 300 pixels across and 150 down. Corners 0 and 2 are
    // opposite each other.
    EXPECT_NEAR((corners[2].x - corners[0].x) * 300, width, 1e-3);
    EXPECT_NEAR((corners[2].y - corners[0].y) * 150, height, 1e-3);
    EXPECT_TRUE(corners[0].y < 0 && corners[2].y > 0);
    options.passIndex = 0;

    // The picture grows with the view.
    port.height = 600;
    // The view is now twice as high. Two pixels of tolerance allow for the rounding of the font
    // and the picture.
    EXPECT_NEAR(std::get<1>(draw()), 2 * height, 2);

    // An attached text follows its shape.
    framework.renderingCamera = camera;
    camera->SetKinematicState(framework.Make<CZFullKS>(), false);
    auto* shape = framework.Make<CZShape>();
    shape->SetKSAndGeometry(framework.Make<CZFullKS>(), text);
    text->SetParamBool(kZParamTextAttached, true);
    shape->GetKS()->SetPosition({0, 0, -5});
    EXPECT_NEAR(std::get<2>(draw()), 0, 1e-6);
    shape->GetKS()->SetPosition({0.5f, 0, -5});
    EXPECT_GT(std::get<2>(draw()), 0.01f);
    camera->SetOrthographic(false);
    EXPECT_GT(std::get<0>(draw()), 0);
    shape->GetKS()->SetPosition({0.5f, 0, 5});
    EXPECT_EQ(std::get<0>(draw()), 0) << "behind the camera";
    shape->GetKS()->SetPosition({0, 0, -5});

    // A camera outside of the scene shows no text.
    options.camera = framework.Make<CZCamera>();
    // This camera was never added to a world, unlike the first one.
    EXPECT_EQ(std::get<0>(draw()), 0);
    ZGdiplusShutdown(gdiplus);
}

TEST(TextGeometry, SurvivesDamagedRecords) {
    CZTextGeom text;
    text.SetParamBool(kZParamTextStoreOutlines, true);
    // Stored outlines and sides together let the damage reach both the reading of glyphs and the
    // building of solid letters.
    text.SetParamBool(kZParamTextExtruded, true);
    text.SetAll("O", "Cantarell", kZFontRegular, 8, false);
    MemoryOStream stream;
    stream.SetStreamVersion(&kCurrent);
    ASSERT_EQ(text.WriteData(stream), kZDone);
    FuzzLimits limits;
    limits.rounds = 1000;
    FuzzRecord(
        stream.GetBytes(),
        [](const uint8_t* bytes, size_t size) {
            CZIMemoryStream input;
            input.SetView(bytes, int64_t(size));
            input.SetStreamVersion(&kCurrent);
            CZTextGeom copy;
            // A damaged record may be refused. If it is accepted, asking for the box makes use of
            // what was read, and the test passes as long as this neither crashes nor hangs.
            if (!ZFailed(copy.ReadData(input))) copy.GetBoundingBox();
        },
        limits);
}
