/*
 * Checks the render data that a mesh derives from its vertices and triangles: how corners are
 * shared or split by normals, colours and texture coordinates, and which edges are drawn. The
 * tests change a setting or write positions, then open a CZGeometryAccess with kDrawing, after
 * which the derived data has to be up to date. Write accesses sit in scopes of their own, so that
 * they are closed before the one for drawing opens. GetRenderIndices leads from corner 3 * t + k
 * of triangle t to its render vertex, and GetIndexChangeCount tells whether the layout was made
 * anew.
 */
#include <cmath>
#include <gtest/gtest.h>

#include "core/scalar.h"
#include "geometry/mesh_fixture.h"
#include "geometry/mesh_primitives.h"
#include "geometry/mesh_utilities.h"
#include "material/texture_placement.h"
#include "render_gl/graph_port.h"

namespace {

constexpr unsigned kDrawing = kZGeomReadRenderVertices | kZGeomReadEdgeLines | kZGeomReadTopology;

int CountLines(void (CZMeshSurface::*getLines)(CZIndexBufferView*), CZMeshSurface* mesh) {
    CZIndexBufferView view;
    (mesh->*getLines)(&view);
    return view.primitiveCount;
}

}  // namespace

TEST(MeshShading, SplitsABoxWhereItsEdgesAreHard) {
    struct Case {
        int normalMode;
        float creaseAngle;
        int renderVertices;
        int hardEdges;
        bool sharp;
    };
    // Smooth shading needs one render vertex for each of the 8 corners of the box, and sharp edges
    // need 12 * 3 = 36. The faces meet at a right angle: a crease angle of 60 degrees makes those
    // edges hard, but one of exactly 90 doesn't, so an edge has to exceed the limit. An angle of 0
    // still leaves the diagonals soft, since their two triangles lie in one plane. Smooth mode
    // ignores the angle, or its limit of 1 radian would give hard edges.
    const Case cases[] = {
        {kZNormalsFaceted, 1, 36, 12, true},       {kZNormalsSmooth, 1, 8, 0, false},
        {kZNormalsCrease, kZPi / 3, 36, 12, true}, {kZNormalsCrease, kZPi / 2, 8, 0, false},
        {kZNormalsCrease, kZPi, 8, 0, false},      {kZNormalsCrease, 0, 36, 12, true},
    };
    CZMeshCube cube;
    for (const Case& c : cases) {
        SCOPED_TRACE(testing::Message() << "mode " << c.normalMode << ", angle " << c.creaseAngle);
        cube.SetNormalMode(c.normalMode);
        cube.SetCreaseAngle(c.creaseAngle);
        CZGeometryAccess access(&cube, kDrawing);
        EXPECT_TRUE(cube.CheckRenderData());
        EXPECT_TRUE(cube.IsRenderDataReady());
        EXPECT_EQ(cube.GetRenderVertexCount(), c.renderVertices);
        EXPECT_EQ(CountLines(&CZMeshSurface::GetCreaseEdgeLines, &cube), c.hardEdges);
        CZIndexBufferView wireframe;
        cube.GetWireframeLines(&wireframe);
        // The 12 triangles have 18 edges, but the 6 diagonals inside the faces aren't drawn.
        EXPECT_EQ(wireframe.primitiveCount, 12);

        // The normal of a sharp corner is that of its face. Otherwise it points away from the middle.
        for (int i = 0; i < 36; i++) {
            const int r = int(cube.GetRenderIndices()[i]);
            CZVector3 away = cube.GetRenderPosition(r);
            away.Normalize();
            // Corner i belongs to triangle i / 3. For the smooth normal to point straight away
            // from the middle, the three faces at a corner must weigh the same, however many
            // triangles each of them has there.
            const CZVector3 expected = c.sharp ? cube.GetFaceNormal(i / 3) : away;
            EXPECT_TRUE(cube.GetRenderNormal(r).NearlyEquals(expected, 1e-5f));
        }
    }
}

TEST(MeshShading, MergesCornersThatAreAlikeAndPartsThemAgain) {
    CZMeshGrid grid;
    grid.SetNormalMode(kZNormalsFaceted);
    {
        CZGeometryAccess access(&grid, kDrawing);
        // In a flat grid, the face normals agree, so even faceted shading lets the triangles
        // around a vertex share a render vertex.
        EXPECT_EQ(grid.GetRenderVertexCount(), 121);
    }
    // Lifting a vertex moves the triangles around it into different planes.
    const int v = grid.FindVertex({0, 0, 0}, 0.1f);
    grid.SetParamVct3At(kZParamGeomPosition, v, 0, {0, 0, 1});
    CZGeometryAccess access(&grid, kDrawing);
    EXPECT_GT(grid.GetRenderVertexCount(), 121);
    for (int t = 0; t < grid.GetTriangleCount(); t++) {
        const CZVector3& normal = grid.GetRenderNormal(int(grid.GetRenderIndices()[3 * t]));
        EXPECT_TRUE(normal.NearlyEquals(grid.GetFaceNormal(t), 1e-5f));
    }
}

TEST(MeshShading, KeepsTheLayoutOfAFacetedMeshThatBendsInEveryFrame) {
    for (int normalMode : {kZNormalsFaceted, kZNormalsCrease}) {
        SCOPED_TRACE(normalMode);
        // The left half stays flat, and the right one is lifted further in each frame.
        CZMeshGrid grid;
        grid.SetNormalMode(normalMode);
        grid.SetCreaseAngle(0);
        // Gives the grid its flat layout first, so that frame 0 has to part the corners along the
        // bend.
        CZGeometryAccess(&grid, kDrawing).Close();
        int layout = 0;
        for (int frame = 0; frame < 3; frame++) {
            {
                CZGeometryAccess access(&grid, kZGeomReadPositions | kZGeomWritePositions);
                for (int v = 0; v < grid.GetVertexCount(); v++)
                    if (grid.GetPosition(v).x > 0) grid.GetPositions()[v].z += grid.GetPosition(v).x;
            }
            CZGeometryAccess access(&grid, kDrawing);
            // The first bend may change the layout, so counting starts after it. Later frames only
            // steepen the right half, from z = x to 2x and 3x. The same triangles stay in a common
            // plane, so the same corners can be shared, and only the normals need refreshing.
            if (frame == 0) layout = grid.GetIndexChangeCount();
            EXPECT_EQ(grid.GetIndexChangeCount(), layout);
            for (int i = 0; i < 3 * grid.GetTriangleCount(); i++) {
                const CZVector3& normal = grid.GetRenderNormal(int(grid.GetRenderIndices()[i]));
                ASSERT_TRUE(normal.NearlyEquals(grid.GetFaceNormal(i / 3), 1e-5f));
            }
        }
    }
}

TEST(MeshShading, RefreshesDeformedMeshesWithoutANewLayout) {
    CZMeshSphere sphere;
    int layout = 0;
    {
        CZGeometryAccess access(&sphere, kDrawing);
        layout = sphere.GetIndexChangeCount();
    }
    CZMeshSphere* mesh = &sphere;
    {
        CZGeometryAccess access(mesh, kZGeomReadPositions | kZGeomWritePositions);
        for (int i = 0; i < mesh->GetVertexCount(); i++) mesh->GetPositions()[i].y *= 2;
    }
    CZGeometryAccess access(mesh, kDrawing);
    // Stretching moves vertices but leaves the triangles as they are, so the indices mustn't be
    // made again.
    EXPECT_EQ(mesh->GetIndexChangeCount(), layout);
    for (int v = 0; v < mesh->GetVertexCount(); v++)
        EXPECT_TRUE(mesh->GetRenderPosition(mesh->GetFirstRenderVertex(v)).Equals(mesh->GetPosition(v)));
    EXPECT_GT(mesh->GetBoundingBox().max.y, 1.9f);
}

TEST(MeshShading, KeepsNormalsOutsideAcrossASeam) {
    // The triangles of a strip with a half twist can't all be oriented in the same way.
    std::vector<CZVector3> positions;
    for (int i = 0; i < 8; i++) {
        const float a = float(i) * kZTwoPi / 8;
        const float turn = a / 2;
        for (float side : {-0.2f, 0.2f}) {
            const float r = 1 + side * std::cos(turn);
            positions.push_back({r * std::cos(a), r * std::sin(a), side * std::sin(turn)});
        }
    }
    std::vector<TestFace> faces;
    for (int i = 0; i < 7; i++) faces.push_back({{2 * i, 2 * i + 1, 2 * i + 3, 2 * i + 2}});
    // After a full turn, the half twist has swapped the two sides: the vertices 16 and 17 that
    // would come next fall on 1 and 0. The pattern of the loop, 14, 15, 17, 16, thus becomes 14,
    // 15, 0, 1.
    faces.push_back({{14, 15, 0, 1}});
    CZMeshSurface mesh;
    BuildMesh(&mesh, positions, faces);
    ASSERT_FALSE(mesh.IsConsistent());
    CZGeometryAccess access(&mesh, kDrawing | kZGeomReadVertexNormals);
    for (int v = 0; v < mesh.GetVertexCount(); v++) {
        // The normal is similar to that of the triangle at which the vertex starts.
        const int triangle = mesh.GetVertexHalfEdge(v) / 3;
        // Across the seam, neighbouring face normals point to opposite sides. Adding them as they
        // are would make them nearly cancel out, so each must first be turned to the side of the
        // triangle at which the vertex starts.
        EXPECT_GT(mesh.GetVertexNormals()[v].Dot(mesh.GetFaceNormal(triangle)), 0.8f);
    }
}

TEST(MeshShading, GivesColoursToFacesAndVertices) {
    CZMeshCube cube;
    cube.SetParamLong(kZParamMeshColorMode, 0, kZColorPerFace);
    EXPECT_TRUE(cube.IsFrozen());
    CZColor color;
    cube.GetParamColorAt(kZParamMeshFaceColor, 3, 0, &color);
    // The tolerance leaves room for colours kept in bytes: 0.7 * 255 is 178.5, and rounding it
    // either way is off by about 0.002.
    EXPECT_TRUE(color.NearlyEquals({0.7f, 0.7f, 0.7f}, 0.003f));
    cube.SetParamColorAt(kZParamMeshFaceColor, 3, 0, {1, 0, 0});
    {
        CZGeometryAccess access(&cube, kDrawing);
        CZVertexArrayLayout layout;
        // The opacity ends up in the alpha byte of the vertices: 0.5 * 255 = 127.5, rounded to
        // 128. The colour follows a position and a normal of 12 bytes each, hence the offset of
        // 24.
        cube.GetRenderLayout(true, 0.5f, &layout);
        ASSERT_EQ(layout.color, 24);
        // Corner 9 is the first corner of triangle 3, which was made red.
        const uint8_t* vertex = cube.GetRenderVertex(int(cube.GetRenderIndices()[9]));
        EXPECT_EQ(vertex[24], 255);
        EXPECT_EQ(vertex[25], 0);
        EXPECT_EQ(vertex[27], 128);
    }
    cube.SetParamLong(kZParamMeshColorMode, 0, 7);  // limited to the highest mode
    EXPECT_EQ(cube.GetColorMode(), kZColorPerVertex);
    cube.SetParamColorAt(kZParamGeomVertexColor, 2, 0, {0, 0, 1});
    {
        CZGeometryAccess access(&cube, kDrawing);
        EXPECT_EQ(cube.GetRenderVertex(cube.GetFirstRenderVertex(2))[26], 255);
        CZVertexArrayLayout layout;
        cube.GetRenderLayout(true, 0.5f, &layout);
        EXPECT_EQ(cube.GetRenderVertex(0)[27], 128);
    }
    cube.SetParamBool(kZParamGeomFrozen, false);
    // Thawing the cube gives up the colours that were set on it.
    EXPECT_EQ(cube.GetColorMode(), kZColorNone);
}

TEST(MeshShading, FindsWhereTextureCoordinatesDiffer) {
    struct Case {
        const char* name;
        int differingVertices;
        int mode;
    };
    for (const Case& c : {Case{"all alike", 0, kZUVPerVertex}, Case{"some differ", 2, kZUVSeams},
                          Case{"all differ", 8, kZUVPerCorner}}) {
        SCOPED_TRACE(c.name);
        CZMeshSurface mesh;
        BuildMesh(&mesh, kCubeCorners, kCubeFaces);
        // Starts with the most general mode, in which each corner can have its own coordinates. By
        // the time the mesh is drawn, the mode has to be the simplest one that still holds them.
        mesh.SetUVMode(kZUVPerCorner);
        {
            CZGeometryAccess access(&mesh, kZGeomWriteUVs);
            for (int t = 0; t < 12; t++) {
                int v[3];
                mesh.GetTriangleVertices(t, v);
                CZVector2 uv[3];
                for (int k = 0; k < 3; k++)
                    uv[k] = {float(v[k] + 1), v[k] < c.differingVertices ? float(t) : 0.0f};
                ZWriteTriangleUVs(&mesh, t, uv[0], uv[1], uv[2], false);
            }
        }
        CZGeometryAccess access(&mesh, kDrawing);
        EXPECT_TRUE(mesh.CheckRenderData());
        EXPECT_EQ(mesh.GetUVMode(), c.mode);
        for (int t = 0; t < 12; t++) {
            int v[3];
            mesh.GetTriangleVertices(t, v);
            for (int k = 0; k < 3; k++)
                EXPECT_EQ(mesh.GetRenderUV(int(mesh.GetRenderIndices()[3 * t + k]))->x, float(v[k] + 1));
        }
    }
}

TEST(MeshShading, ProjectsTextureCoordinates) {
    CZMeshCube box;
    box.SetParamFloat(kZParamCubeSizeX, 0, 10);
    box.SetParamFloat(kZParamCubeSizeY, 0, 11);
    box.SetParamFloat(kZParamCubeSizeZ, 0, 12);

    // The projection slightly prefers x and y to z: u runs along y, although z is longest, and v along x.
    box.SetAutoUVProjection(kZUVDominantAxis, 0);
    CZVector2 uv;
    // Asking for the bounds builds the box, so that FindVertex has vertices to search.
    box.GetBoundingBox();
    box.GetParamVct2At(kZParamGeomUV, box.FindVertex({5, -5.5f, 6}, 0.1f), 0, &uv);
    EXPECT_TRUE(uv.NearlyEquals({0, 1}, 1e-5f));
    EXPECT_FALSE(box.HasOwnUVs());

    // Each face is projected onto its own plane.
    box.SetAutoUVProjection(kZUVPlanar, 0);
    CZGeometryAccess access(&box, kDrawing);
    for (int t = 0; t < 12; t++) {
        const int axis = box.GetFaceNormal(t).GetDominantAxis();
        for (int k = 0; k < 3; k++) {
            const int r = int(box.GetRenderIndices()[3 * t + k]);
            const CZVector3& p = box.GetRenderPosition(r);
            // Maps each side of the box to the range from 0 to 1. The corner (5, -5.5, 6) gives
            // (1, 0, 1), so its coordinates are (1, 0) on the x face, from z and y, and (1, 1) on
            // the y face, from x and z.
            const CZVector3 unit(p.x / 10 + 0.5f, p.y / 11 + 0.5f, p.z / 12 + 0.5f);
            const CZVector2 expected = axis == 2   ? CZVector2(unit.x, unit.y)
                                       : axis == 1 ? CZVector2(unit.x, unit.z)
                                                   : CZVector2(unit.z, unit.y);
            EXPECT_TRUE(box.GetRenderUV(r)->NearlyEquals(expected, 1e-5f));
        }
    }
}
