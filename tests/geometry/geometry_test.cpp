/*
 * Tests what all geometries share: building on demand, counting changes, merging vertices, keeping
 * references, the rest shape, parameters and records. Two small classes stand for real ones, one
 * that builds itself from a width and one that holds given points. Reading and writing are
 * announced by a CZGeometryAccess, whose mode says what is touched. From that the geometry knows
 * which counters to raise and when it must be built again.
 */
#include "geometry/geometry.h"

#include <gtest/gtest.h>

#include "core/param_value.h"
#include "core/status.h"
#include "support/memory_ostream.h"

namespace {

// Builds two points from a width, and reads its own positions while it does.
class GeneratedPair : public CZGeometry {
public:
    int GetTypeId() const override { return kZClassGeometry; }
    bool IsGenerated() const override { return true; }
    void Rebuild() override {
        builds++;
        // The mode includes reading, which normally starts a build if the geometry is out of date.
        // During a build it must not, or this method would call itself without end.
        CZGeometryAccess access(this, kZGeomReadPositions | kZGeomWritePositions);
        // Without this, a second build would add two vertices to the two of the first.
        FreeVertexData();
        InsertVertices(2, 0);
        SetVertexPosition(1, {width, 0, 0});
    }
    void SetWidth(float value) {
        // The access marks the result as out of date, but builds nothing yet. If `width` were set
        // without it, the old points would remain.
        CZGeometryAccess access(this, kZGeomWriteBuildInputs);
        width = value;
    }
    float width = 0;
    int builds = 0;
};

class Points : public CZGeometry {
public:
    // The vertices must exist before their positions can be copied. By default there are none.
    explicit Points(const std::vector<CZVector3>& positions = {}) {
        InsertVertices(int(positions.size()), 0);
        std::copy(positions.begin(), positions.end(), GetPositions());
    }
    int GetTypeId() const override { return kZClassGeometry; }
};

}  // namespace

TEST(Geometry, RebuildsOnceWhenItIsReadAfterAChange) {
    GeneratedPair pair;
    pair.SetWidth(2);
    EXPECT_EQ(pair.builds, 0);
    CZGeometryAccess(&pair, kZGeomWritePositions).Close();
    EXPECT_EQ(pair.builds, 0);  // writing alone builds nothing
    EXPECT_EQ(pair.GetBoundingBox().max.x, 2);
    // The second reading finds the geometry up to date, so the count of builds stays at 1.
    EXPECT_EQ(pair.GetBoundingBox().max.x, 2);
    EXPECT_EQ(pair.builds, 1);
    EXPECT_EQ(pair.GetRegenerationCount(), 1);

    // A position that is set by hand freezes the geometry, which then isn't built until it is thawed.
    pair.SetParamVct3At(kZParamGeomPosition, 1, 0, {5, 0, 0});
    EXPECT_TRUE(pair.GetParamBool(kZParamGeomFrozen));
    pair.SetWidth(3);
    // The new width is stored but not used while the geometry is frozen, so the 5 set by hand
    // remains. Thawing builds it with the width of 3 and drops that position.
    EXPECT_EQ(pair.GetBoundingBox().max.x, 5);
    pair.SetParamBool(kZParamGeomFrozen, false);
    EXPECT_EQ(pair.GetBoundingBox().max.x, 3);
}

TEST(Geometry, CountsWhatIsWritten) {
    struct Case {
        unsigned mode;
        int positions, topology, colors, uvs, normals;
    };
    // Colours of faces and of vertices share a counter. A crease angle counts as a change of the
    // normals, whereas their mode raises none of these counters.
    const Case cases[] = {
        {kZGeomReadPositions, 0, 0, 0, 0, 0},     {kZGeomWritePositions, 1, 0, 0, 0, 0},
        {kZGeomWriteTopology, 0, 1, 0, 0, 0},     {kZGeomWriteFaceColors, 0, 0, 1, 0, 0},
        {kZGeomWriteVertexColors, 0, 0, 1, 0, 0}, {kZGeomWriteUVs, 0, 0, 0, 1, 0},
        {kZGeomWriteCreaseAngle, 0, 0, 0, 0, 1},  {kZGeomWriteNormalMode, 0, 0, 0, 0, 0},
    };
    for (const Case& c : cases) {
        SCOPED_TRACE(c.mode);
        // New points for each mode, so that all counters start at zero.
        Points points;
        CZGeometryAccess(&points, c.mode).Close();
        EXPECT_EQ(points.GetPositionChangeCount(), c.positions);
        EXPECT_EQ(points.GetTopologyChangeCount(), c.topology);
        EXPECT_EQ(points.GetColorChangeCount(), c.colors);
        EXPECT_EQ(points.GetUVChangeCount(), c.uvs);
        EXPECT_EQ(points.GetNormalChangeCount(), c.normals);
        EXPECT_FALSE(points.HasOpenAccess());
    }
}

TEST(Geometry, MergesVerticesWithinAFractionOfItsSize) {
    // The largest side is 16, so vertices less than 1/64 apart are merged.
    const float tolerance = 1.0f / 1024;
    // The limit is 16 / 1024 = 1/64, or 0.015625. Vertex 3 is exactly that far from vertex 1 and
    // stays. Vertex 4 is about 0.017 away from vertex 0 but is merged, as none of its coordinates
    // differs by more than 0.012: each axis is compared by itself.
    Points points({{0, 0, 0}, {16, 0, 0}, {0.015f, 0, 0}, {16, 1.0f / 64, 0}, {0, 0.012f, 0.012f}});
    int removed = 0;
    std::vector<int> map;
    EXPECT_EQ(points.MergeVertices(-1, &removed, &map), kZNothingToDo);  // no world to get a tolerance from
    EXPECT_EQ(points.MergeVertices(tolerance, &removed, &map), kZDone);
    EXPECT_EQ(removed, 2);
    // For each old vertex, the map has its new index. Vertices 2 and 4 went into 0, so the old 3
    // is now 2.
    EXPECT_EQ(map, (std::vector<int>{0, 1, 0, 2, 0}));
    EXPECT_EQ(points.GetVertexCount(), 3);
    // Merged vertices meet at their mean: 0.015 / 3 = 0.005 and 0.012 / 3 = 0.004.
    EXPECT_TRUE(points.GetPosition(0).NearlyEquals({0.005f, 0.004f, 0.004f}, 1e-6f));
    EXPECT_EQ(points.MergeVertices(tolerance / 8, &removed, &map), kZNothingToDo);
}

TEST(Geometry, KeepsReferencesToVerticesRight) {
    Points points({{0, 0, 0}, {1, 0, 0}, {2, 0, 0}});
    CZEntityAddr last(&points, kZParamGeomPosition, 2);
    CZEntityAddr first(&points, kZParamGeomPosition, 0);
    // Two vertices are inserted before index 1. The reference to 2 moves on to 4, and the one to 0
    // stays. Without this, references would silently point to other vertices.
    points.InsertVertices(2, 1);
    EXPECT_EQ(last.GetElement(), 4);
    EXPECT_EQ(first.GetElement(), 0);
    points.RemoveVertex(0);
    EXPECT_EQ(last.GetElement(), 3);
    // A reference to a removed vertex is cleared and doesn't pass to the one that takes its index.
    EXPECT_EQ(first.GetEntity(), nullptr);
    points.FreeVertexData();
    EXPECT_EQ(last.GetEntity(), nullptr);
}

TEST(Geometry, ReturnsToItsRestShape) {
    Points points({{1, 2, 3}});
    points.StoreRestPositions();
    points.GetPositions()[0] = {9, 9, 9};
    CZVector3 rest;
    points.GetRestPosition(0, &rest);
    EXPECT_TRUE(rest.Equals({1, 2, 3}));
    points.RestorePositions();
    EXPECT_TRUE(points.GetPosition(0).Equals({1, 2, 3}));
    // One change is counted in all, although the position was also overwritten through the pointer
    // above, which doesn't pass through an access.
    EXPECT_EQ(points.GetPositionChangeCount(), 1);
}

TEST(Geometry, AnswersItsParameters) {
    Points points({{1, 2, 3}, {4, 5, 6}});
    EXPECT_EQ(points.GetParamLong(kZParamGeomVertexCount, 0), 2);
    EXPECT_EQ(points.GetParamElementCount(kZParamGeomPosition), 2);
    EXPECT_FALSE(points.IsParamSettable(kZParamGeomVertexCount));
    EXPECT_FALSE(points.IsParamAnimatable(kZParamGeomFrozen));

    struct Match {
        int a, b;
        bool matches;
    };
    for (const Match& m :
         {Match{10300000, 10300009, true}, Match{10300003, 10300000, false}, Match{10300006, 10300002, true},
          Match{10300004, 10300008, true}, Match{10300002, 10300004, false}, Match{-2, 10300001, true}})
        EXPECT_EQ(points.MatchParamId(m.a, m.b), m.matches) << m.a << " " << m.b;

    CZPtrArray<CZVector3*> list;
    // The list receives newly allocated copies of the positions. They belong to the caller, who
    // changes one, hands the list back and then has to delete them all.
    points.GetParamEntities(kZParamGeomPositions, 0, &list);
    ASSERT_EQ(list.GetCount(), 2);
    *list[1] = {7, 8, 9};
    points.SetParamEntities(kZParamGeomPositions, 0, list);
    EXPECT_TRUE(points.GetPosition(1).Equals({7, 8, 9}));
    for (CZVector3* record : list) delete record;

    CZVector3 position(1, 1, 1);
    // There are only two vertices, so index 2 is past the end. The value becomes zero and doesn't
    // keep what it held before.
    points.GetParamVct3At(kZParamGeomPosition, 2, 0, &position);
    EXPECT_TRUE(position.IsZero());
    CZColor color;
    // No colours were allocated, so the answer is opaque black.
    points.GetVertexColor(0, &color);
    EXPECT_TRUE(color.Equals({0, 0, 0, 1}));
}

TEST(Geometry, MeasuresItself) {
    Points points({{0, 0, 0}, {2, 0, 0}, {2, 3, 0}, {0, 3, 0}});
    CZVector3 value;
    points.GetCentroid(&value);
    EXPECT_TRUE(value.Equals({1, 1.5f, 0}));
    EXPECT_TRUE(points.ComputePolygonNormal(&value));
    EXPECT_TRUE(value.Equals({0, 0, 1}));
    // Lifting one corner by 4 takes the polygon out of its plane, so there is no common normal to
    // report.
    points.SetVertexPosition(2, {2, 3, 4});
    EXPECT_FALSE(points.ComputePolygonNormal(&value));
    // Without vertices the box is empty and the centroid is zero, with no division by their
    // number.
    Points none;
    EXPECT_TRUE(none.GetBoundingBox().IsEmpty());
    none.GetCentroid(&value);
    EXPECT_TRUE(value.IsZero());
}

TEST(Geometry, StoresItsRestShapeAndItsColours) {
    constexpr CZStreamVersion version{6, 1, 0, 32};
    Points points({{1, 2, 3}, {4, 5, 6}});
    points.AllocateVertexColors();
    points.SetVertexColor(1, {1, 0, 0, 0.5f});
    points.StoreRestPositions();
    // This position differs from the rest shape when the record is written. The copy gets (1, 2,
    // 3) below, so the record holds the rest shape and not the current one.
    points.GetPositions()[0] = {0, 0, 0};
    MemoryOStream stream;
    stream.SetStreamVersion(&version);
    ASSERT_EQ(points.WriteData(stream), kZDone);
    CZIMemoryStream input;
    stream.OpenInput(&input);
    Points copy({{9, 9, 9}});  // this vertex is replaced
    ASSERT_EQ(copy.ReadData(input), kZDone);
    EXPECT_EQ(copy.GetVertexCount(), 2);
    EXPECT_TRUE(copy.GetPosition(0).Equals({1, 2, 3}));
    EXPECT_EQ(copy.GetRestPositionCount(), 2);
    // Colours are kept in bytes, in which an alpha of 0.5 becomes 128.
    EXPECT_EQ(copy.GetVertexColors()[1].a, 128);

    // The record claims more vertices than it has bytes.
    const std::string bytes = BytesFromHex("00 20 ffffff0f 0000803f");
    input.SetData(bytes.data(), int64_t(bytes.size()));
    EXPECT_EQ(copy.ReadData(input), kZBadStream);
}
