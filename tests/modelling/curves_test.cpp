/*
 * Tests curves that run through control points: refining, finding points, tangents and frames,
 * walking a distance, editing and streaming. A place on a curve is given either as a fraction of
 * its whole length or as a parameter that grows by one from control point to control point. Most
 * shapes here have straight sides of length 2, so the expected values can be worked out by hand.
 * Both ways of naming a place are checked against each other, also across the seam of closed
 * curves.
 */
#include <cmath>
#include <gtest/gtest.h>
#include <limits>

#include "core/orientation.h"
#include "core/scalar.h"
#include "core/status.h"
#include "entity/camera_options.h"
#include "modelling/parametric_curves.h"
#include "scene/camera.h"
#include "support/memory_ostream.h"
#include "support/recording_port.h"

namespace {

// The stream is given the address of this version, so it has to outlive the stream.
constexpr CZStreamVersion kCurrent{6, 1, 0, 32};

// Builds a curve in one expression. At level 0 nothing is refined and the sides stay straight.
class Curve : public CZSubdivCurve {
public:
    explicit Curve(const std::vector<CZVector3>& points, bool closed = false, int level = 0) {
        for (const CZVector3& point : points) AppendControlPoint(point);
        SetParamBool(kZParamCurveClosed, closed);
        SetParamLong(kZParamCurveLevel, 0, level);
    }
    // The length is a fraction of the whole curve: on kLine, which is 4 long, 0.25 lies 1 unit
    // from the start.
    CZVector3 At(float length) {
        CZVector3 point;
        GetPointAtLength(length, &point);
        return point;
    }
};

// The open line is 4 long. The closed square is 8 long, with its last side leading from the fourth
// point back to the first.
const std::vector<CZVector3> kLine = {{0, 0, 0}, {2, 0, 0}, {2, 2, 0}};
const std::vector<CZVector3> kSquare = {{0, 0, 0}, {2, 0, 0}, {2, 2, 0}, {0, 2, 0}};

}  // namespace

TEST(Curves, AreRefinedThroughTheirControlPoints) {
    Curve curve({{0, 0, 0}, {1, 0, 0}, {2, 1, 0}}, false, 1);
    CZRecordingPort port;
    curve.Draw(nullptr, CZCameraOptions(), &port);
    ASSERT_EQ(port.primitives.size(), 1u);
    const std::vector<CZVector3>& points = port.primitives[0].points;
    ASSERT_EQ(points.size(), 5u);
    // The new point weighs its two neighbours by 9/16 and the next two by -1/16, with the end
    // point counted again where there is no further one. So x = 9/16 * (0 + 1) - 1/16 * (0 + 2) =
    // 0.4375 and y = -1/16 * 1 = -0.0625.
    EXPECT_TRUE(points[1].NearlyEquals({0.4375f, -0.0625f, 0}, 1e-6f));
    EXPECT_TRUE(points[2].Equals({1, 0, 0}));

    // In the default view, a curve keeps the line width of the viewer.
    CZCamera camera;
    CZCameraOptions options;
    options.camera = &camera;
    port.SetLineWidth(0.5f);
    for (auto [viewMode, width] : {std::pair(kZViewShaded, 1.0f), {kZViewDefault, 0.5f}}) {
        camera.SetViewMode(viewMode);
        curve.Draw(nullptr, options, &port);
        EXPECT_EQ(port.primitives.back().lineWidth, width);
    }
    // Levels above 10 are cut to 10.
    curve.SetParamLong(kZParamCurveLevel, 0, 11);
    EXPECT_EQ(curve.GetParamLong(kZParamCurveLevel, 0), 10);
}

TEST(Curves, AnswerPointsByLengthAndByControlPoint) {
    struct Case {
        const char* name;
        bool closed;
        float length, param;
        CZVector3 point;
    };
    // Closed curves wrap: 1.125 * 8 = 9 is 1 past the start. Open ones go straight on: 1.5 * 4 = 6
    // is 2 beyond the end at 2, 2, which gives 2, 4.
    const Case cases[] = {
        {"start", false, 0, 0, {0, 0, 0}},
        {"on the way", false, 0.25f, 0.5f, {1, 0, 0}},
        {"corner", false, 0.5f, 1, {2, 0, 0}},
        {"end", false, 1, 2, {2, 2, 0}},
        {"beyond the end", false, 1.5f, 3, {2, 4, 0}},
        {"before the start", false, -0.5f, -1, {-2, 0, 0}},
        {"closing side", true, 0.875f, 3.5f, {0, 1, 0}},
        {"wrapped", true, 1.125f, 4.5f, {1, 0, 0}},
        {"wrapped back", true, -0.125f, -0.5f, {0, 1, 0}},
    };
    for (const Case& c : cases) {
        SCOPED_TRACE(c.name);
        Curve curve(c.closed ? kSquare : kLine, c.closed);
        EXPECT_TRUE(curve.At(c.length).NearlyEquals(c.point, 1e-5f));
        CZVector3 point;
        curve.GetPointAtParam(c.param, &point);
        EXPECT_TRUE(point.NearlyEquals(c.point, 1e-5f));
        // Places outside the curve can't be found again, as a wrapped one gives the length within
        // the first turn.
        if (c.length < 0 || c.length > 1) continue;

        // The point leads back to the same length and parameter.
        float length = -1, param = -1;
        curve.FindNearestLength(c.point, &length);
        curve.FindNearestParam(c.point, &param);
        EXPECT_NEAR(length, c.length, 1e-5);
        EXPECT_NEAR(param, c.param, 1e-5);
    }
    // A single point has no length, so any fraction gives the point itself.
    Curve point({{1, 2, 3}});
    EXPECT_TRUE(point.At(0.7f).Equals({1, 2, 3}));
}

TEST(Curves, HaveTwoTangentsInACorner) {
    Curve curve(kLine);
    const float half = std::sqrt(0.5f);
    // The sides are the one that arrives, the one that leaves, and the normalised average of both.
    const CZVector3 expected[3] = {{1, 0, 0}, {0, 1, 0}, {half, half, 0}};
    for (int side = 0; side < 3; side++) {
        CZVector3 tangent;
        curve.GetTangentAtParam(1, side, &tangent);
        EXPECT_TRUE(tangent.NearlyEquals(expected[side], 1e-5f)) << side;
    }
}

TEST(Curves, AreWalkedByDistance) {
    struct Case {
        const char* name;
        bool closed;
        float from, distance;
        bool forward;
        float to;
    };
    const float infinity = std::numeric_limits<float>::infinity();
    // The distance is in units, the places are parameters. From 0.5 it is 1 unit to the corner,
    // and the second unit ends in the middle of the next side, at 1.5. 8000002 is a million turns
    // of 8 and 2 more, and a float still holds it exactly. Moving by nothing or by infinity
    // returns the start as it was given, not wrapped.
    const Case cases[] = {
        {"within a side", false, 0.25f, 1, true, 0.75f}, {"round a corner", false, 0.5f, 2, true, 1.5f},
        {"to the end", false, 0.5f, 50, true, 2},        {"to the start", false, 0.5f, 50, false, 0},
        {"on from the end", false, 2, 1, true, 2},       {"round", true, 3.5f, 2, true, 0.5f},
        {"back round", true, 0.5f, 2, false, 3.5f},      {"many turns", true, 0.5f, 8000002, true, 1.5f},
        {"nowhere", true, 5.5f, 0, true, 5.5f},          {"for ever", true, 1.5f, infinity, true, 1.5f},
    };
    for (const Case& c : cases) {
        SCOPED_TRACE(c.name);
        Curve curve(c.closed ? kSquare : kLine, c.closed);
        EXPECT_NEAR(curve.MoveParamByLength(c.from, c.distance, c.forward), c.to, 1e-5);
    }
    // This closed curve has no length, so no walk could use up the distance. The start must come
    // back.
    Curve dot({{1, 1, 1}, {1, 1, 1}}, true);
    EXPECT_EQ(dot.MoveParamByLength(0.5f, 3, true), 0.5f);

    Curve square(kSquare, true);
    // From 3.5 on to 0.5 it is 1 unit to the seam and 1 beyond it. The other way round is the rest
    // of the 8 units. From 0 to 4 is a full turn, not nothing.
    EXPECT_FLOAT_EQ(square.GetLengthBetween(3.5f, 0.5f, true), 2);
    EXPECT_FLOAT_EQ(square.GetLengthBetween(3.5f, 0.5f, false), 6);
    EXPECT_FLOAT_EQ(square.GetLengthBetween(0.5f, 3.5f, true), 6);
    EXPECT_FLOAT_EQ(square.GetLengthBetween(0, 4, true), 8);
}

TEST(Curves, LeadRoundARefinedLoopAtConstantSpeed) {
    Curve loop({{0, 0, 0}, {4, 0, 0}, {5, 3, 1}, {0, 2, 0}}, true, 6);
    const float length = loop.GetLengthBetween(0, 4, true), step = length / 100;
    float param = 0;
    // 250 steps of a hundredth are two and a half turns, so the walk crosses the seam twice.
    for (int i = 0; i < 250; i++) {
        const float next = loop.MoveParamByLength(param, step, true);
        EXPECT_NEAR(loop.GetLengthBetween(param, next, true), step, 1e-4) << i;
        CZVector3 point, there;
        loop.GetPointAtParam(next, &point);
        loop.GetPointAtLength(float(i + 1) / 100, &there);
        EXPECT_TRUE(point.NearlyEquals(there, 1e-3f)) << i;
        float found = -1;
        loop.FindNearestParam(point, &found);
        // Just beside the seam the search may answer with nearly 4 where the walk has nearly 0.
        // The remainder by 4 treats these as neighbours.
        EXPECT_NEAR(std::remainder(found - next, 4), 0, 1e-3) << i;
        param = next;
    }
}

TEST(Curves, AreEditedByTheirOrder) {
    Curve curve(kLine);
    curve.InsertVertices(1, 1);
    // The new vertex is stored last, as number 3, but comes second in the order. SetVertexPosition
    // and RemoveVertices take the stored number, GetOrderedVertex the place in the order.
    curve.SetVertexPosition(3, {1, -1, 0});
    EXPECT_TRUE(curve.GetOrderedVertex(1).Equals({1, -1, 0}));
    curve.ReverseDirection();
    EXPECT_TRUE(curve.IsReversed());
    EXPECT_TRUE(curve.At(0).Equals({2, 2, 0}));
    // There is no vertex 9, and it is passed over. The vertices 2 and 1 remain, in reversed order.
    curve.RemoveVertices({0, 3, 9});
    EXPECT_EQ(curve.GetOrderedVertexCount(), 2);
    EXPECT_TRUE(curve.GetOrderedVertex(1).Equals({2, 0, 0}));
    // A place behind the last vertex gives a zero vector.
    EXPECT_TRUE(curve.GetOrderedVertex(2).IsZero());

    int vertex, place;
    bool before;
    Curve line(kLine);
    line.FindNearestSegment({1.5f, 0.1f, 0}, &vertex, &place, &before);
    // The point lies beside the first side, closer to its end, so the answer is the corner, and
    // the point comes before it.
    EXPECT_EQ(place, 1);
    EXPECT_TRUE(before);
    line.FindNearestSegment({2, 5, 0}, &vertex, &place, &before);
    EXPECT_EQ(place, 2);
    EXPECT_FALSE(before);

    // Refining turns computed points into control points. Simplifying removes those on straight lines.
    for (bool closed : {false, true}) {
        Curve refined(kSquare, closed);
        refined.Subdivide(0, 1);
        // Every side gets one new vertex: four sides give 4 + 4, the three of the open curve 4 +
        // 3.
        EXPECT_EQ(refined.GetOrderedVertexCount(), closed ? 8 : 7);
        EXPECT_TRUE(refined.GetOrderedVertex(2).Equals({2, 0, 0}));
    }
    Curve straight({{0, 0, 0}, {1, 0, 0}, {2, 0, 0}, {3, 0, 0}, {3, 3, 0}});
    // The points at 1 and 2 on the x axis go, both ends and the corner stay. A second call finds
    // nothing to remove and returns false.
    EXPECT_TRUE(straight.Simplify(nullptr, 0.1f, 100));
    EXPECT_EQ(straight.GetOrderedVertexCount(), 3);
    EXPECT_FALSE(straight.Simplify(nullptr, 0.1f, 100));
}

TEST(Curves, GiveFramesAlongTheirWay) {
    Curve curve(kSquare, true);
    // 0.25 and 0.5 are corners of the square, where the frame has to follow the average of the two
    // tangents.
    for (float length : {0.1f, 0.25f, 0.5f, 0.9f}) {
        CZVector3 position, tangent;
        CZOrientation orientation;
        curve.EvaluateFrame(length, &position, &orientation);
        curve.GetTangentAtLength(length, kZTangentAverage, &tangent);
        EXPECT_TRUE(position.NearlyEquals(curve.At(length), 1e-5f));
        EXPECT_TRUE(orientation.GetXAxis().NearlyEquals(tangent, 1e-4f));
        // The Y axis stands upright on the square's plane, but may point to either side.
        EXPECT_NEAR(std::abs(orientation.GetYAxis().z), 1, 1e-5);
    }
}

TEST(Curves, CirclesAndRectanglesMakeThemselves) {
    CZCircleCurve circle;
    CZVector3 point;
    circle.GetPointAtLength(0, &point);  // the first call builds the curve
    EXPECT_TRUE(point.NearlyEquals({1, 0, 0}, 1e-6f));
    EXPECT_TRUE(circle.IsClosed());
    EXPECT_EQ(circle.GetOrderedVertexCount(), 8);
    circle.SetReversed(true);
    circle.SetParamFloat(kZParamCircleRadius, 0, 2);
    circle.GetPointAtParam(2, &point);
    // Two of eight control points are a quarter turn. Reversed, it runs clockwise and leads to -y
    // instead of y.
    EXPECT_TRUE(point.NearlyEquals({0, -2, 0}, 1e-5f));

    CZCircleCurve arc;
    arc.SetParamFloat(kZParamCircleSweep, 0, kZPi);
    arc.SetParamLong(kZParamCircleSegments, 0, 2);
    // Fewer than 3 segments are raised to 3. The half circle is open, so it needs one point more
    // than it has segments.
    EXPECT_EQ(arc.GetParamLong(kZParamCircleSegments, 0), 3);
    EXPECT_EQ(arc.GetParamLong(kZParamGeomVertexCount, 0), 4);
    EXPECT_FALSE(arc.IsClosed());

    CZRectangleCurve rectangle;
    // The parameter stops 0.0001 short of a full turn. On the last side, 2 units long, that is
    // 0.0002 units.
    EXPECT_FLOAT_EQ(rectangle.GetLengthBetween(0, 3.9999f, true), 12 - 0.0002f);
    CZVector3 normal;
    rectangle.GetPlaneNormal(&normal);
    EXPECT_TRUE(normal.Equals({0, 0, 1}));
}

TEST(Curves, ComeBackFromAStream) {
    Curve curve(kSquare, true, 3);
    curve.ReverseDirection();
    MemoryOStream stream;
    stream.SetStreamVersion(&kCurrent);
    ASSERT_EQ(curve.WriteData(stream), kZDone);
    CZIMemoryStream input;
    stream.OpenInput(&input);
    CZSubdivCurve copy;
    ASSERT_EQ(copy.ReadData(input), kZDone);
    // The reader must take exactly as many bytes as were written.
    EXPECT_TRUE(input.IsAtEnd());
    CZVector3 point;
    copy.GetPointAtLength(0.3f, &point);
    EXPECT_TRUE(point.Equals(curve.At(0.3f)));

    // The record names vertices that don't exist, and a level that would take all memory.
    stream.Seek(stream.Tell() - 9);
    stream.WriteLong(70);
    stream.WriteLong(30);
    stream.OpenInput(&input);
    ASSERT_EQ(copy.ReadData(input), kZDone);
    // The unknown vertex is dropped and the other three stay. They replace what the copy held from
    // the first reading.
    EXPECT_EQ(copy.GetOrderedVertexCount(), 3);
    EXPECT_EQ(copy.GetParamLong(kZParamCurveLevel, 0), 10);
}
