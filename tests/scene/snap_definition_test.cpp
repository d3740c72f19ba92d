/*
 * Sets up snap definitions through key texts, setters and binary records, then reads them back to
 * see which values survived and which were replaced. Parameters are set first and geometry is
 * built from them later, so a changed nature shows in the points, segments or face only after a
 * refresh. The placement test takes the whole path, from an object's position and scale through
 * its macro object info to coordinates in the world.
 */
#include "scene/snap_definition.h"

#include <cmath>
#include <gtest/gtest.h>
#include <string>

#include "core/box.h"
#include "core/flex_array.h"
#include "core/scalar.h"
#include "core/status.h"
#include "scene/full_ks.h"
#include "scene/macro_object_info.h"
#include "scene/null_object.h"
#include "support/framework_stub.h"
#include "support/memory_ostream.h"

namespace {

// Splits the text at each ampersand and returns the parser's status, so callers can check success
// and failure alike.
int Parse(CZSnapDefinition* definition, const char* text) {
    CZStringPtrFArray texts;
    texts.Split(text, "&");
    return ZParseSnapKeyValues(definition, &texts);
}

}  // namespace

TEST(SnapDefinition, TakesTextsOfPages) {
    CZSnapDefinition source(false);
    // Keys and natures are accepted in other letter cases, and the edge direction may come before
    // the nature. +Z becomes face 2 and X direction 0, while the distance of -3 reads back as 0
    // and Sticky=1 leaves the flag off.
    EXPECT_EQ(Parse(&source, "edgedir=X&nature=line_faceedges2&BBoxFace=+Z&SnapDist=-3&Sticky=1"), kZDone);
    EXPECT_EQ(source.GetEnumParam(kZParamSnapFace), 2);
    EXPECT_EQ(source.GetEnumParam(kZParamSnapEdgeDir), 0);
    EXPECT_EQ(source.GetEnumParam(kZParamSnapFace1), kZSnapUnknown);
    EXPECT_EQ(source.GetDistance(kZParamSnapDist), 0);
    EXPECT_FALSE(source.GetFlag(kZParamSnapSticky));

    EXPECT_EQ(Parse(&source, "Nature=Point_Custom&PointOri=0 0 90&PointPos=1 2 3"), kZDone);
    CZOrientation orientation;
    source.GetPointOri(kZParamSnapPointOri, &orientation);
    // The text gives angles in degrees, so 90 must come back as a quarter turn in radians.
    EXPECT_NEAR(orientation.GetEulerZ(), kZPi / 2, 1e-6f);

    for (const char* wrong : {"Nature=Corner", "SnapDist", "SnapDist=a", "Face=+X", "EdgeDir=+X", "a=b=c"})
        EXPECT_EQ(Parse(&source, wrong), kZFailed) << wrong;
}

TEST(SnapDefinition, KeepsFacesAndEdgesApart) {
    CZSnapDefinition edge(false);
    edge.SetNature(kZSnapLineFaceEdges2);
    // Faces 0 and 3 are the two ends of one axis. An edge of such a face can't run along that
    // axis, so direction 0 is moved on to 1 for both.
    for (int face : {0, 3}) {
        edge.SetEnumParam(kZParamSnapFace, face);
        edge.SetEnumParam(kZParamSnapEdgeDir, 0);
        EXPECT_EQ(edge.GetEnumParam(kZParamSnapEdgeDir), 1);
    }
    CZSnapDefinition corner(true);
    corner.SetNature(kZSnapLineSingleEdge);
    corner.SetEnumParam(kZParamSnapFace2, 3);
    EXPECT_EQ(corner.GetEnumParam(kZParamSnapFace2), 1);
    // Face numbers end at 5, so 9 is limited to 5.
    corner.SetEnumParam(kZParamSnapFace1, 9);
    EXPECT_EQ(corner.GetEnumParam(kZParamSnapFace1), 5);
}

TEST(SnapDefinition, PlacesItsFeature) {
    CZFrameworkStub framework;
    const int world = framework.AddWorld();
    auto* object = framework.Make<CZNullObject>();
    object->SetKSAndUnitBox(framework.Make<CZFullKS>());
    object->GetKS()->SetPosition({10, 0, 0});
    object->GetKS()->SetScale({2, 2, 2});
    framework.AddObjectToWorld(object, world);
    object->SetMacroObject(true);

    // The unit box is doubled around x = 10 and so spans 9 to 11 in x and -1 to 1 in y and z. Its
    // +X face therefore has its center at (11, 0, 0), and the edge shared with the +Y face has its
    // middle at (11, 1, 0).
    struct {
        int nature, points, segments;
        CZVector3 middle;  // the mean of all points or segments
    } const cases[] = {
        {kZSnapPointAllCorners, 8, 0, {10, 0, 0}},    {kZSnapPointFaceCorners, 4, 0, {11, 0, 0}},
        {kZSnapPointFaceMidEdges4, 4, 0, {11, 0, 0}}, {kZSnapPointFaceMidEdges2, 2, 0, {11, 0, 0}},
        {kZSnapPointSingleMidEdge, 1, 0, {11, 1, 0}}, {kZSnapPointFaceCenter, 1, 0, {11, 0, 0}},
        {kZSnapPointCustom, 1, 0, {10, 0, 0}},        {kZSnapLineFaceEdges4, 0, 4, {11, 0, 0}},
        {kZSnapLineFaceEdges2, 0, 2, {11, 0, 0}},     {kZSnapLineSingleEdge, 0, 1, {11, 1, 0}},
        {kZSnapLineFaceMiddleEdge, 0, 1, {11, 0, 0}},
    };
    CZSnapDefinition* definition = object->GetMacroObjectInfo()->AddSnapDefinition(false);
    CZObjectPtrFArray objects;
    objects.Add(object);
    for (const auto& test : cases) {
        definition->SetNature(test.nature);
        ZRefreshSnapBoxes(objects);
        ASSERT_EQ(definition->GetPointCount(), test.points) << test.nature;
        ASSERT_EQ(definition->GetSegmentCount(), test.segments) << test.nature;
        CZVector3 sum;
        for (int i = 0; i < test.points; i++) sum += definition->GetPoint(i);
        // Each case has either points or segments, so one of the two loops doesn't run and the
        // divisor below is never zero.
        for (int i = 0; i < test.segments; i++) sum += definition->GetSegment(i).GetMidpoint();
        sum *= 1.0f / float(test.points + test.segments);
        EXPECT_TRUE(sum.NearlyEquals(test.middle, 1e-5f)) << test.nature;
    }
    definition->SetNature(kZSnapFaceSingleFace);
    ZRefreshSnapBoxes(objects);
    ASSERT_NE(definition->GetFace(), nullptr);
    EXPECT_NEAR(std::abs(definition->GetFace()->plane.normal.x), 1, 1e-6f);

    // A flat box has fewer edges.
    definition->SetNature(kZSnapLineFaceEdges4);
    // The box has no height in y, so two of the four edges of its X face have no length and only
    // two segments remain.
    const CZBox3D flat({0, 0, 0}, {1, 0, 1});
    definition->BuildSnapGeometry(&flat);
    EXPECT_EQ(definition->GetSegmentCount(), 2);
    // Without a box, the segments of the previous call must go too.
    definition->BuildSnapGeometry(nullptr);
    EXPECT_EQ(definition->GetSegmentCount(), 0);
}

TEST(SnapDefinition, ReadsDistancesOfAllVersions) {
    struct {
        CZStreamVersion version;
        const char* bytes;
        float snap, range, unsnap;
    } const cases[] = {
        {{3, 0, 36, 0}, "80 00 01", 1, 1, 1},
        {{3, 0, 45, 0}, "00 00 02 05 00000040 00004040", 2, 3, 2},
        {{3, 0, 46, 0}, "00 00 05 00 04 00000040 00004040 00008040", 2, 3, 4},
        {{6, 1, 0, 0}, "01 00 01", 1, 1, 1},
    };
    for (const auto& test : cases) {
        const std::string bytes = BytesFromHex(test.bytes);
        CZIMemoryStream in;
        in.SetView(bytes.data(), int64_t(bytes.size()));
        in.SetStreamVersion(&test.version);
        CZSnapDefinition definition(false);
        EXPECT_FALSE(ZFailed(definition.Read(in)));
        EXPECT_TRUE(in.IsAtEnd());
        EXPECT_FALSE(definition.IsSelected());
        EXPECT_EQ(definition.GetDistance(kZParamSnapDist), test.snap);
        EXPECT_EQ(definition.GetDistance(kZParamSnapDistRange), test.range);
        EXPECT_EQ(definition.GetDistance(kZParamSnapUnsnapDist), test.unsnap);
    }

    // A nature that doesn't exist, and faces that a box doesn't have.
    const std::string bad = BytesFromHex("00 00 0d"), far = BytesFromHex("01 00 04 c8 c8");
    CZIMemoryStream in;
    CZSnapDefinition definition(false);
    in.SetView(bad.data(), int64_t(bad.size()));
    EXPECT_EQ(definition.Read(in), kZBadStream);
    in.SetView(far.data(), int64_t(far.size()));
    // The same definition must still read a good record after a bad one.
    EXPECT_FALSE(ZFailed(definition.Read(in)));
    // Both c8 bytes are 200 and get limited to the last face, 5, and the last direction, 2.
    EXPECT_EQ(definition.GetEnumParam(kZParamSnapFace), 5);
    EXPECT_EQ(definition.GetEnumParam(kZParamSnapEdgeDir), 2);
}
