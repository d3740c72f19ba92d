/*
 * Builds meshes by sweeping an outline, either about an axis or along a line or path, and checks
 * their counts, closedness and volume against values worked out by hand. An outline is a curve in
 * a shape, and the state of that shape places, turns and scales it. Most tests set parameters and
 * then call RegenerateFromInputs themselves with the outline and an optional path. The last one
 * leaves this to a generator and counts how often it builds. Others store a mesh in a stream and
 * read it back.
 */
#include <cmath>
#include <gtest/gtest.h>
#include <set>

#include "core/scalar.h"
#include "core/status.h"
#include "geometry/mesh_fixture.h"
#include "geometry/mesh_primitives.h"
#include "modelling/geometry_generator.h"
#include "modelling/mesh_extrusion.h"
#include "modelling/mesh_revolution.h"
#include "modelling/parametric_curves.h"
#include "scene/full_ks.h"
#include "scene/shape.h"
#include "support/framework_stub.h"
#include "support/memory_ostream.h"

namespace {

class SweptMeshes : public testing::Test {
protected:
    // Each shape gets a state of its own, so a test can move an outline without moving anything
    // else.
    CZShape* MakeShape(CZGeometry* geometry) {
        CZShape* shape = framework.Make<CZShape>();
        shape->SetKSAndGeometry(framework.Make<CZFullKS>(), geometry);
        return shape;
    }
    // The order of the points is kept and gives the outline its direction.
    CZShape* MakeCurve(const std::vector<CZVector3>& points) {
        CZSubdivCurve* curve = framework.Make<CZSubdivCurve>();
        for (const CZVector3& point : points) curve->AppendControlPoint(point);
        return MakeShape(curve);
    }

    CZFrameworkStub framework;
};

}  // namespace

TEST_F(SweptMeshes, TurnAnOutlineAboutAnAxis) {
    // The outline runs down. It makes a cylinder of radius 1 and height 2 with eight sides.
    const double area = 2 * std::sqrt(2.0);
    struct Case {
        const char* name;
        float sweep;
        bool caps, close;
        int vertices, triangles;
        bool closed;
        double volume;
    };
    // Three points in eight places make 24 vertices and 8 * 2 * 2 = 32 triangles, and each cap
    // adds 6. A half turn needs a ninth place, so it has 27 vertices. Its caps have 7 triangles
    // each and its flat side has 4, which makes 50.
    const Case cases[] = {
        {"open tube", kZTwoPi, false, false, 24, 32, false, 0},
        {"solid", kZTwoPi, true, false, 24, 44, true, 2 * area},
        {"half without caps", kZPi, true, false, 27, 32, false, 0},
        {"half, closed", kZPi, true, true, 27, 50, true, 3.0615},
    };
    CZShape* outline = MakeCurve({{1, 1, 0}, {1, 0, 0}, {1, -1, 0}});
    for (const Case& c : cases) {
        SCOPED_TRACE(c.name);
        CZMeshRevolution* mesh = framework.Make<CZMeshRevolution>();
        mesh->SetParamFloat(kZParamRevolutionSweep, 0, c.sweep);
        mesh->SetParamBool(kZParamRevolutionFirstCap, c.caps);
        mesh->SetParamBool(kZParamRevolutionLastCap, c.caps);
        mesh->SetParamBool(kZParamRevolutionCloseSweep, c.close);
        mesh->RegenerateFromInputs(outline, nullptr);
        EXPECT_EQ(mesh->GetVertexCount(), c.vertices);
        EXPECT_EQ(mesh->GetTriangleCount(), c.triangles);
        EXPECT_EQ(mesh->IsClosed(), c.closed);
        // The volume in the table means something only for closed meshes. That of the eight-sided
        // solid is the octagon's area, 8 * sin(45°) / 2 = 2.83, times the height of 2. The half
        // has narrower sectors: 8 * sin(22.5°) / 2 * 2 = 3.0615.
        if (!c.closed) continue;
        EXPECT_NEAR(GetSignedVolume(mesh), c.volume, 1e-3);
    }

    CZMeshRevolution* mesh = framework.Make<CZMeshRevolution>();
    EXPECT_EQ(mesh->GetParamLong(kZParamRevolutionAxisCode, 0), 1);
    mesh->SetParamLong(kZParamRevolutionAxisCode, 0, 6);
    EXPECT_EQ(mesh->GetParamLong(kZParamRevolutionAxisCode, 0), 6);
    // An input of the wrong kind isn't an error but leaves the mesh empty.
    mesh->RegenerateFromInputs(MakeShape(framework.Make<CZMeshCube>()), nullptr);
    EXPECT_EQ(mesh->GetVertexCount(), 0);  // a box isn't an outline
}

TEST_F(SweptMeshes, ShowOnlyTheRimsOfALid) {
    // The outline begins and ends on the axis, where half of each quad has no area.
    CZMeshRevolution* lid = framework.Make<CZMeshRevolution>();
    lid->SetParamLong(kZParamRevolutionSegments, 0, 40);
    lid->SetNormalMode(kZNormalsCrease);
    lid->RegenerateFromInputs(MakeCurve({{0, 1, 0}, {5, 1, 0}, {5, 0, 0}, {0, 0, 0}}), nullptr);
    CZGeometryAccess access(lid, kZGeomReadTopology | kZGeomReadEdgeLines);
    CZIndexBufferView lines;
    lid->GetCreaseEdgeLines(&lines);
    // The outline has two sharp corners, and each makes a rim of 40 lines. The triangles without
    // area at the axis must not add any.
    EXPECT_EQ(lines.primitiveCount, 2 * 40);

    CZMeshView fromAbove;
    // The eye is above the middle, so it sees the top but neither the wall nor the bottom. Only
    // the upper rim separates visible faces from hidden ones.
    fromAbove.eye = {0, 20, 0};
    lid->GetSilhouetteEdgeLines(fromAbove, &lines);
    EXPECT_EQ(lines.primitiveCount, 40);

    // A closed outline also runs along the axis, where its faces have no area at all.
    CZShape* closed = MakeCurve({{0, 1, 0}, {5, 1, 0}, {5, 0, 0}, {0, 0, 0}});
    closed->GetGeometry()->SetParamBool(kZParamCurveClosed, true);
    lid->RegenerateFromInputs(closed, nullptr);
    // The mesh was built again after the first access was opened, so the lines are requested
    // through a new one.
    CZGeometryAccess again(lid, kZGeomReadTopology | kZGeomReadEdgeLines);
    lid->GetCreaseEdgeLines(&lines);
    EXPECT_EQ(lines.primitiveCount, 2 * 40);
}

TEST_F(SweptMeshes, MeetAtTheTipOfATiltedCone) {
    CZOrientation tilt;
    // Turns the y axis of the outline towards the same direction that the mesh revolves about. The
    // point at (0, 1, 0) then lies on that axis, apart from rounding.
    tilt.PointAxisAt(1, {3, -5, 10});
    CZShape* slope = MakeCurve({{0, 1, 0}, {1, 0, 0}});
    slope->GetKS()->SetOrientation(tilt);
    CZMeshRevolution* cone = framework.Make<CZMeshRevolution>();
    cone->SetParamVct3(kZParamRevolutionAxis, 0, {3, -5, 10});
    cone->RegenerateFromInputs(slope, nullptr);

    CZGeometryAccess access(cone, kZGeomReadPositions);
    std::vector<CZVector3> tips;
    for (int i = 0; i < cone->GetVertexCount(); i++)
        if (cone->GetPosition(i).NearlyEquals(tilt.GetYAxis(), 0.001f)) tips.push_back(cone->GetPosition(i));
    ASSERT_EQ(tips.size(), 8u);
    // The tip exists once for each of the eight segments. The copies must be exactly equal, not
    // just near, or the cone would have tiny gaps at its tip.
    for (const CZVector3& tip : tips) EXPECT_TRUE(tip.Equals(tips[0]));
}

// Angles and the direction of an axis describe a slight tilt only nearly. The lower tip lies almost at the
// origin, but the outline's own origin doesn't.
TEST_F(SweptMeshes, MeetAtBothTipsOfASlightlyTiltedTop) {
    const CZOrientation tilt = CZOrientation::FromAngles({0.02f, 0, 0.02f});
    CZShape* outline = MakeCurve({{0, 1, 0}, {1, 0, 0}, {0, -1, 0}});
    outline->GetKS()->SetOrientation(tilt);
    // The shift puts the lower tip at 0.0001 along the axis and the upper one at 2.0001.
    outline->GetKS()->SetPosition(tilt.GetYAxis() * 1.0001f);
    CZMeshRevolution* top = framework.Make<CZMeshRevolution>();
    top->SetParamVct3(kZParamRevolutionAxis, 0, tilt.GetYAxis());
    top->RegenerateFromInputs(outline, nullptr);

    CZGeometryAccess access(top, kZGeomReadPositions);
    // Different x values are counted. Each tip may add just one and the ring between them adds
    // eight, so a tip whose copies differ in x by the smallest step makes the set too large.
    std::set<float> places;
    for (int i = 0; i < top->GetVertexCount(); i++) places.insert(top->GetPosition(i).x);
    EXPECT_EQ(places.size(), 2u + 8u);
}

TEST_F(SweptMeshes, DrawAnOutlineOutStraight) {
    CZRectangleCurve* rectangle = framework.Make<CZRectangleCurve>();
    rectangle->SetParamFloat(kZParamRectangleWidth, 0, 2);
    CZShape* outline = MakeShape(rectangle);
    outline->GetKS()->SetPosition({5, 0, 0});
    outline->GetKS()->SetScale({1, 3, 1});
    CZMeshExtrusion* mesh = framework.Make<CZMeshExtrusion>();
    mesh->SetParamFloat(kZParamExtrusionLength, 0, 4);
    mesh->RegenerateFromInputs(outline, nullptr);
    EXPECT_EQ(mesh->GetVertexCount(), 8);
    EXPECT_EQ(mesh->GetTriangleCount(), 8);
    // The width of 2 around x = 5 gives 4 to 6. The scale of 3 stretches the y range from 1 to 3
    // on each side, and the length gives the z range. Four corners at two ends are the 8 vertices.
    EXPECT_TRUE(mesh->GetBoundingBox().NearlyEquals({{4, -3, 0}, {6, 3, 4}}, 1e-5f));

    mesh->SetParamBool(kZParamExtrusionStartCap, true);
    mesh->SetParamBool(kZParamExtrusionEndCap, true);
    mesh->RegenerateFromInputs(outline, nullptr);
    EXPECT_EQ(mesh->GetTriangleCount(), 12);
    EXPECT_TRUE(mesh->IsClosed());
    // The solid is 2 by 6 by 4. Each cap has added two triangles to the eight of the sides.
    EXPECT_NEAR(GetSignedVolume(mesh), 48, 1e-3);

    // With an end scale of 0, the result is a pyramid of the same height.
    mesh->SetParamVct2(kZParamExtrusionScale, 0, {1, 0});
    // The scale goes from 1 at the start to 0 at the end. A pyramid has a third of the volume of
    // the box, 48 / 3 = 16.
    mesh->RegenerateFromInputs(outline, nullptr);
    EXPECT_NEAR(GetSignedVolume(mesh), 16, 1e-3);
    EXPECT_FLOAT_EQ(mesh->GetBoundingBox().max.z, 4);

    // The outline makes a quarter turn on the way.
    mesh->SetParamVct2(kZParamExtrusionScale, 0, {1, 1});
    mesh->SetParamVct2(kZParamExtrusionTwist, 0, {0, kZPi / 2});
    mesh->RegenerateFromInputs(outline, nullptr);
    // The outline turns about its own origin at x = 5, not about that of the world. Its corner at
    // (6, -3) is (1, -3) from there, which a quarter turn makes (3, 1), so it ends at (8, 1).
    EXPECT_GE(mesh->FindVertex({8, 1, 4}, 1e-4f), 0);
}

TEST_F(SweptMeshes, AreStoredWholeWithoutAGenerator) {
    // After loading, there would be nothing to build the mesh again.
    constexpr CZStreamVersion version{6, 1, 0, 32};
    CZMeshExtrusion* mesh = framework.Make<CZMeshExtrusion>();
    mesh->RegenerateFromInputs(MakeShape(framework.Make<CZRectangleCurve>()), nullptr);
    MemoryOStream stream;
    stream.SetStreamVersion(&version);
    ASSERT_EQ(mesh->WriteData(stream), kZDone);
    CZIMemoryStream input;
    stream.OpenInput(&input);
    CZMeshExtrusion* copy = framework.Make<CZMeshExtrusion>();
    ASSERT_EQ(copy->ReadData(input), kZDone);
    // The copy is frozen, so it keeps the vertices and triangles that came with the stream.
    EXPECT_TRUE(copy->IsFrozen());
    EXPECT_EQ(copy->GetVertexCount(), 8);
    EXPECT_EQ(copy->GetTriangleCount(), 8);
}

TEST_F(SweptMeshes, FollowAPath) {
    // Only a stream can set this mode. Its flag is the last byte of the record.
    constexpr CZStreamVersion version{6, 1, 0, 32};
    CZMeshExtrusion settings;
    settings.SetParamBool(kZParamExtrusionStartCap, true);
    settings.SetParamBool(kZParamExtrusionEndCap, true);
    MemoryOStream stream;
    stream.SetStreamVersion(&version);
    settings.SetFrozen(false);
    settings.WriteData(stream);
    // Goes back over the flag that was just written, which is the last byte, and replaces it with
    // true.
    stream.Seek(stream.Tell() - 1);
    stream.WriteBool(true);
    CZIMemoryStream input;
    stream.OpenInput(&input);
    CZMeshExtrusion* mesh = framework.Make<CZMeshExtrusion>();
    ASSERT_EQ(mesh->ReadData(input), kZDone);
    // The mesh must be thawed before it is built from the inputs below.
    mesh->SetFrozen(false);

    CZRectangleCurve* square = framework.Make<CZRectangleCurve>();
    square->SetParamFloat(kZParamRectangleWidth, 0, 1);
    square->SetParamFloat(kZParamRectangleHeight, 0, 1);
    CZShape* outline = MakeShape(square);
    mesh->RegenerateFromInputs(outline, MakeCurve({{0, 0, 0}, {0, 0, 5}}));
    EXPECT_TRUE(mesh->IsClosed());
    // The square has an area of 1 and the path a length of 5. The sign of the volume isn't checked
    // here, only its size.
    EXPECT_NEAR(std::abs(GetSignedVolume(mesh)), 5, 1e-3);

    // Along a circle, the mesh is a ring without ends.
    CZCircleCurve* circle = framework.Make<CZCircleCurve>();
    circle->SetParamFloat(kZParamCircleRadius, 0, 10);
    circle->SetParamLong(kZParamCircleSegments, 0, 100);
    mesh->RegenerateFromInputs(outline, MakeShape(circle));
    // Four sides with two triangles each along 100 segments make 800. Although both caps are
    // enabled, a closed path has no ends to put them on.
    EXPECT_EQ(mesh->GetTriangleCount(), 800);
    EXPECT_TRUE(mesh->IsClosed());
    // The volume is the area of 1 times the length of the circle. The 100 straight segments are
    // shorter than the circle by about 0.01, well within the tolerance.
    EXPECT_NEAR(std::abs(GetSignedVolume(mesh)), kZTwoPi * 10, 0.1);

    // A path of one point has no direction to follow, so nothing is built.
    mesh->RegenerateFromInputs(outline, MakeCurve({{0, 0, 0}}));
    EXPECT_EQ(mesh->GetTriangleCount(), 0);
}

TEST_F(SweptMeshes, AreBuiltOnceForEveryChange) {
    CZRectangleCurve* rectangle = framework.Make<CZRectangleCurve>();
    CZShape* outline = MakeShape(rectangle);
    CZMeshExtrusion* mesh = framework.Make<CZMeshExtrusion>();
    CZGeometryGenerator* generator = framework.Make<CZGeometryGenerator>();
    generator->SetInputs(MakeShape(mesh), outline, nullptr);
    int builds = 0;
    // Updates twice, so that a generator that builds again without a change is caught. The count
    // runs over the whole test, and more is what the last change should add.
    auto expectBuilds = [&](int more, const char* why) {
        generator->Update();
        generator->Update();
        builds += more;
        EXPECT_EQ(mesh->GetRegenerationCount(), builds) << why;
    };
    expectBuilds(1, "the first time");
    outline->GetKS()->SetPosition({0, 0, 1});
    expectBuilds(1, "moved");
    rectangle->SetParamFloat(kZParamRectangleWidth, 0, 9);
    expectBuilds(1, "another outline");
    mesh->SetParamFloat(kZParamExtrusionLength, 0, 2);
    expectBuilds(1, "another length");
    mesh->SetFrozen(true);
    outline->GetKS()->SetPosition({0, 0, 2});
    expectBuilds(0, "frozen");
    // The width set before freezing is still there, so the frozen mesh has kept its last form.
    EXPECT_FLOAT_EQ(mesh->GetBoundingBox().GetSize().x, 9);

    // Without a generator it can't be thawed, and is stored with its triangles.
    generator->Reset();
    // The request to thaw is ignored once the generator has let go of its inputs, since nothing
    // could then build the triangles again.
    mesh->SetParamBool(kZParamGeomFrozen, false);
    EXPECT_TRUE(mesh->IsFrozen());
}
