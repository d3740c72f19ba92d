/*
 * Checks the meshes that build themselves from a few parameters: grid, cube, cylinder, cone and
 * sphere. Setting a parameter only marks the mesh as out of date, and it is built when something
 * reads it, so the tests read counts or boxes to make that happen. They compare the results with
 * known counts and signed volumes, and check that freezing, editing or copying a mesh doesn't keep
 * an outdated shape. The last test writes a record, changes its counts and reads it back.
 */
#include "geometry/mesh_primitives.h"

#include <climits>
#include <gtest/gtest.h>
#include <memory>

#include "core/status.h"
#include "geometry/mesh_fixture.h"
#include "support/memory_ostream.h"

namespace {

struct PrimitiveCase {
    const char* name;
    CZMeshPrimitive* (*create)();
    int vertices;
    int triangles;
    bool closed;
    double volume;
};

CZMeshPrimitive* CreateCappedCylinder() {
    CZMeshCylinder* cylinder = new CZMeshCylinder;
    cylinder->SetParamBool(kZParamCylinderTopCap, true);
    cylinder->SetParamBool(kZParamCylinderBottomCap, true);
    return cylinder;
}

// The counts follow from the divisions. The grid has 11 * 11 vertices and 10 * 10 * 2 triangles,
// and the cylinder has 12 sides of two triangles. Each cap adds 12 - 2 = 10 more. The open
// cylinder has a volume of 8 because its caps would supply the other 4 of the 12.
const PrimitiveCase kCases[] = {
    {"grid", [] { return static_cast<CZMeshPrimitive*>(new CZMeshGrid); }, 121, 200, false, 0},
    {"box", [] { return static_cast<CZMeshPrimitive*>(new CZMeshCube); }, 8, 12, true, 1},
    {"cylinder", [] { return static_cast<CZMeshPrimitive*>(new CZMeshCylinder); }, 24, 24, false, 8},
    {"capped cylinder", CreateCappedCylinder, 24, 44, true, 12},
    {"cone", [] { return static_cast<CZMeshPrimitive*>(new CZMeshCone); }, 13, 22, true, 2},
    {"sphere", [] { return static_cast<CZMeshPrimitive*>(new CZMeshSphere); }, 134, 264, true, 3.93},
};

}  // namespace

TEST(MeshPrimitives, BuildThemselvesWithTheirFacesOutwards) {
    for (const PrimitiveCase& c : kCases) {
        SCOPED_TRACE(c.name);
        std::unique_ptr<CZMeshPrimitive> mesh(c.create());
        // Nothing has built the mesh yet. Reading the count does.
        EXPECT_EQ(mesh->GetParamLong(kZParamGeomVertexCount, 0), c.vertices);
        EXPECT_EQ(mesh->GetParamLong(kZParamMeshTriangleCount, 0), c.triangles);
        EXPECT_EQ(mesh->GetParamBool(kZParamMeshClosed), c.closed);
        EXPECT_TRUE(mesh->GetParamBool(kZParamMeshConsistent));
        EXPECT_NEAR(GetSignedVolume(mesh.get()), c.volume, 0.01);

        // The faces of a reversed mesh point inwards.
        mesh->SetReversed(true);
        mesh->ForceRegeneration();
        EXPECT_NEAR(GetSignedVolume(mesh.get()), -c.volume, 0.01);
    }
}

TEST(MeshPrimitives, AreBuiltBeforeTheirShapeIsKept) {
    // The meshes haven't been read since their size was set, so they aren't built yet.
    struct Case {
        const char* name;
        void (*keep)(CZMeshCube* cube);
    };
    const Case cases[] = {{"frozen", [](CZMeshCube* cube) { cube->SetParamBool(kZParamGeomFrozen, true); }},
                          {"edited",
                           [](CZMeshCube* cube) {
                               // Moves a single corner. The others on its side keep the width of
                               // the box at 4.
                               cube->SetParamVct3At(kZParamGeomPosition, 0, 0, {0, 0, 0});
                           }},
                          {"copied", [](CZMeshCube* cube) {
                               CZMeshCube source;
                               // Builds the source at its first size, so that the new size leaves
                               // it out of date when it is copied.
                               source.GetBoundingBox();
                               source.SetParamFloat(kZParamCubeSizeX, 0, 4);
                               cube->CopyFrom(&source);
                           }}};
    for (const Case& c : cases) {
        SCOPED_TRACE(c.name);
        CZMeshCube cube;
        cube.SetParamFloat(kZParamCubeSizeX, 0, 4);
        c.keep(&cube);
        EXPECT_EQ(cube.GetParamLong(kZParamMeshTriangleCount, 0), 12);
        EXPECT_EQ(cube.GetBoundingBox().GetSize().x, 4);
        EXPECT_FALSE(cube.NeedsRegeneration());
    }
}

TEST(MeshPrimitives, GridsLieInTheirPlane) {
    // The plane constants serve as indices here, so the order of the normals has to match their
    // values.
    const CZVector3 normals[] = {{0, 0, 1}, {0, 1, 0}, {1, 0, 0}};
    for (int plane : {kZGridXY, kZGridXZ, kZGridYZ}) {
        CZMeshGrid grid;
        grid.SetPlane(plane);
        CZVector3 normal;
        EXPECT_TRUE(grid.IsPlanar(&normal));
        EXPECT_TRUE(normal.Equals(normals[plane])) << plane;
    }
}

TEST(MeshPrimitives, KeepTheirCountsWithinLimits) {
    CZMeshGrid grid;
    grid.SetParamLong(kZParamGridDivisionsV, 0, 100);
    grid.SetParamLong(kZParamGridDivisionsU, 0, 1000);
    // Numbers outside the range are brought to its nearest end, not refused.
    EXPECT_EQ(grid.GetParamLong(kZParamGridDivisionsU, 0), 50);
    grid.SetParamLong(kZParamGridDivisionsU, 0, -4);
    EXPECT_EQ(grid.GetParamLong(kZParamGridDivisionsU, 0), 1);
    // Builds the grid with the new counts first, so that only a rebuild caused by the next call
    // could raise the number.
    grid.GetBoundingBox();
    const int builds = grid.GetRegenerationCount();
    grid.SetParamLong(kZParamGridDivisionsU, 0, 0);  // stored as 1, as before
    grid.GetBoundingBox();
    EXPECT_EQ(grid.GetRegenerationCount(), builds);
}

TEST(MeshPrimitives, BuildWhatAStreamAsksForUpToALimit) {
    // The counts are the last two numbers of the record. The given number of bytes follows them.
    struct Case {
        CZMeshPrimitive* (*create)();
        int behind;
        int counts[2];
        int triangles;
    };
    // A fixed version fixes the layout of the record, on which the position of the counts depends.
    constexpr CZStreamVersion version{6, 1, 0, 32};
    // A count below 1 is treated as a small one: the grid with 0 and -7 is a single square of two
    // triangles. Counts that ask for too much give an empty mesh, as with 1500 * 1500 * 2 = 4.5
    // million triangles. The product of two counts of 1 << 30 doesn't fit in 32 bits, and INT_MAX
    // overflows if 1 is added. The cone has 200000 sides and 199998 triangles in its base.
    for (const Case& c :
         {Case{[] { return static_cast<CZMeshPrimitive*>(new CZMeshGrid); }, 1, {0, -7}, 2},
          Case{[] { return static_cast<CZMeshPrimitive*>(new CZMeshGrid); }, 1, {1500, 1500}, 0},
          Case{[] { return static_cast<CZMeshPrimitive*>(new CZMeshSphere); }, 0, {0, 0}, 2},
          Case{[] { return static_cast<CZMeshPrimitive*>(new CZMeshSphere); }, 0, {-5, 3}, 4},
          Case{[] { return static_cast<CZMeshPrimitive*>(new CZMeshSphere); }, 0, {1 << 30, 1 << 30}, 0},
          Case{[] { return static_cast<CZMeshPrimitive*>(new CZMeshSphere); }, 0, {INT_MAX, INT_MAX}, 0},
          // All sides of a cone meet at its tip. The time to build it must not grow with their square.
          Case{[] { return static_cast<CZMeshPrimitive*>(new CZMeshCone); }, 0, {200000, 1}, 399998}}) {
        SCOPED_TRACE(c.counts[0]);
        std::unique_ptr<CZMeshPrimitive> mesh(c.create());
        MemoryOStream stream;
        stream.SetStreamVersion(&version);
        mesh->WriteData(stream);
        // Steps back over the two counts of four bytes each and over what follows them, which
        // makes 9 bytes for a grid. The rest of the record stays valid.
        stream.Seek(stream.Tell() - 8 - c.behind);
        for (int count : c.counts) stream.WriteLong(count);
        CZIMemoryStream input;
        stream.OpenInput(&input);
        // Reading succeeds even when the counts are over the limit. Only the triangle count shows
        // that nothing was built.
        ASSERT_EQ(mesh->ReadData(input), kZDone);
        EXPECT_EQ(mesh->GetParamLong(kZParamMeshTriangleCount, 0), c.triangles);
    }
}
