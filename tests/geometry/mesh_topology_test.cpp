/*
 * Builds small meshes with known connectivity and checks what CZMeshSurface makes of them: twins,
 * vertex fans, parts, winding and the order of triangles. Most tests hand corners and faces to
 * BuildMesh and then call ExpectSound, which checks the links of the whole mesh. Others insert
 * vertices, open a build with BeginTopology, add faces and close it with EndTopology to watch
 * single calls. A finished build can renumber and split vertices, so later checks go by positions
 * and counts, not by the indices passed in.
 */
#include <algorithm>
#include <ctime>
#include <gtest/gtest.h>
#include <numeric>
#include <random>
#include <set>

#include "core/status.h"
#include "geometry/mesh_circulators.h"
#include "geometry/mesh_fixture.h"
#include "geometry/mesh_primitives.h"
#include "scene/world.h"
#include "support/framework_stub.h"

namespace {

// Checks that linked half-edges belong to the same edge, and that each vertex leads to all of its corners.
void ExpectSound(const CZMeshSurface& mesh) {
    // Half-edge h ends at GetVertex() and starts where its predecessor in the triangle ends, so
    // counting ends gives the number of triangle corners at each vertex. A failed assertion leaves
    // only this function; the calling test goes on.
    std::vector<int> corners(size_t(mesh.GetVertexCount()), 0);
    for (int h = 0; h < mesh.GetHalfEdgeCount(); h++) {
        const CZHalfEdge& edge = mesh.GetHalfEdge(h);
        corners[edge.GetVertex()]++;
        ASSERT_NE(edge.twin, kZTwinNonManifold);
        ASSERT_FALSE(edge.Has(CZHalfEdge::kMark));
        if (edge.twin < 0) continue;
        ASSERT_EQ(mesh.GetHalfEdge(edge.twin).twin, h);
        // Sets leave out the direction, because the two half-edges of a seam run the same way.
        std::set<int> ends = {edge.GetVertex(), mesh.GetHalfEdge(ZPrevHalfEdge(h)).GetVertex()};
        std::set<int> twinEnds = {mesh.GetHalfEdge(edge.twin).GetVertex(),
                                  mesh.GetHalfEdge(ZPrevHalfEdge(edge.twin)).GetVertex()};
        ASSERT_EQ(ends, twinEnds);
    }
    for (int v = 0; v < mesh.GetVertexCount(); v++) {
        // The fan falls short of the corner count if two fans still share the vertex, or if a link
        // between neighbours is missing. A vertex without triangles gives 0 on both sides.
        ASSERT_EQ(mesh.CountVertexFan(v), corners[v]);
        const int h = mesh.GetVertexHalfEdge(v);
        if (h < 0) continue;
        ASSERT_EQ(mesh.GetHalfEdge(ZPrevHalfEdge(h)).GetVertex(), v);
    }
}

}  // namespace

TEST(MeshTopology, RefusesWhatIsNoNewTriangle) {
    CZMeshSurface mesh;
    mesh.InsertVertices(4, 0);
    const int triangle[3] = {0, 1, 2};
    EXPECT_EQ(mesh.AddTriangle(triangle, false), kZFailed);  // no build is open
    mesh.BeginTopology(4);
    EXPECT_EQ(mesh.AddTriangle(triangle, false), kZDone);

    // The valid vertices are 0 to 3. Refused are the triangle itself, its rotation, its reverse
    // side, a repeated corner, an index one past the end and a negative one.
    const int refused[][3] = {{0, 1, 2}, {1, 2, 0}, {2, 1, 0}, {0, 0, 1}, {0, 1, 4}, {0, 1, -1}};
    for (const int* corners : refused) EXPECT_EQ(mesh.AddTriangle(corners, false), kZFailed);

    // Three triangles around a hole, and the one that fills it.
    for (const auto& corners : {std::array{0, 3, 1}, std::array{1, 3, 2}, std::array{2, 3, 0}})
        EXPECT_EQ(mesh.AddTriangle(corners.data(), false), kZDone);
    mesh.EndTopology();
    EXPECT_TRUE(mesh.IsClosed());
    EXPECT_EQ(mesh.GetTriangleCount(), 4);

    // The vectors start with elements, so finding them empty proves that EndTopology clears its
    // outputs even when no build is open.
    std::vector<int> map(3);
    std::vector<CZVertexSplit> splits(1);
    EXPECT_EQ(mesh.EndTopology(&map, &map, &splits, nullptr, true), kZNothingToDo);
    EXPECT_TRUE(map.empty() && splits.empty());
}

TEST(MeshTopology, FillsAHoleWithTheMissingTriangle) {
    // The last triangle of an octahedron has three edges that exist already, in three different triangles.
    CZMeshSurface mesh;
    // The last face needs the edges 3-0, 0-4 and 4-3, which come from {0, 3, 5}, {0, 1, 4} and {2,
    // 3, 4}. If one weren't linked to it, IsClosed would fail.
    BuildMesh(&mesh, {{1, 0, 0}, {0, 1, 0}, {-1, 0, 0}, {0, -1, 0}, {0, 0, 1}, {0, 0, -1}},
              {{{0, 1, 4}},
               {{1, 2, 4}},
               {{2, 3, 4}},
               {{1, 0, 5}},
               {{2, 1, 5}},
               {{3, 2, 5}},
               {{0, 3, 5}},
               {{3, 0, 4}}});
    EXPECT_EQ(mesh.GetTriangleCount(), 8);
    EXPECT_TRUE(mesh.IsClosed());
}

TEST(MeshTopology, TurnsTrianglesToAgree) {
    std::vector<TestFace> faces = kCubeFaces;
    // Each face gives two triangles. With three of six faces turned, six of the twelve triangles
    // must be flipped whichever side wins, so the count below doesn't depend on that choice.
    for (int i : {1, 2, 4}) faces[i].flip = true;
    CZMeshSurface mesh;
    std::vector<bool> flipped;
    BuildMesh(&mesh, kCubeCorners, faces, nullptr, &flipped);
    ExpectSound(mesh);
    EXPECT_TRUE(mesh.IsConsistent());
    EXPECT_TRUE(mesh.IsSingleSided());
    EXPECT_EQ(std::count(flipped.begin(), flipped.end(), true), 6);
    EXPECT_EQ(mesh.GetEdgeCount(), 18);
}

TEST(MeshTopology, LetsTheWorldDecideWhichSideIsOutside) {
    // All faces but the first point inwards.
    struct Case {
        int mode;
        double volume;
    };
    CZFrameworkStub framework;
    framework.AddWorld();
    std::vector<TestFace> faces = kCubeFaces;
    for (size_t i = 1; i < faces.size(); i++) faces[i].flip = true;
    // Ten of the twelve triangles point inwards before the build. Mode 1 ends with that side and
    // volume -1; the other modes listed here end with the triangles facing outwards and volume 1.
    for (const Case& c : {Case{0, 1}, Case{1, -1}, Case{2, 1}, Case{3, 1}, Case{5, 1}}) {
        SCOPED_TRACE(c.mode);
        framework.GetWorld()->SetParamLong(kZParamWorldOrientationMode, 0, c.mode);
        CZMeshSurface* mesh = framework.Make<CZMeshSurface>();
        mesh->SetFramework(&framework);
        std::vector<bool> flipped;
        BuildMesh(mesh, kCubeCorners, faces, nullptr, &flipped);
        double volume = 0;
        for (int t = 0; t < mesh->GetTriangleCount(); t++) {
            int v[3];
            mesh->GetTriangleVertices(t, v);
            CZVector3 cross;
            cross.SetCross(mesh->GetPosition(v[1]), mesh->GetPosition(v[2]));
            // Each triangle spans a tetrahedron with the origin, whose signed volume is v0 . (v1 x
            // v2) / 6. Over the closed unit cube these add up to 1 if the triangles face outwards
            // and to -1 if they face inwards.
            volume += mesh->GetPosition(v[0]).Dot(cross) / 6.0;
        }
        EXPECT_NEAR(volume, c.volume, 1e-5);
    }
}

TEST(MeshTopology, MarksTheSeamOfAMobiusStrip) {
    // Five quads form a ring, in which the last one is joined to the first upside down.
    std::vector<CZVector3> positions;
    for (int i = 0; i < 5; i++) {
        const float a = float(i) * 1.2566371f;
        for (float r : {1.0f, 2.0f}) positions.push_back({r * std::cos(a), r * std::sin(a), r * float(i)});
    }
    CZMeshSurface mesh;
    // A plain ring would end with {8, 9, 1, 0}. Swapping 0 and 1 gives the half twist, so no
    // choice of windings can agree at all the joints.
    BuildMesh(&mesh, positions,
              {{{0, 1, 3, 2}}, {{2, 3, 5, 4}}, {{4, 5, 7, 6}}, {{6, 7, 9, 8}}, {{8, 9, 0, 1}}});
    // The seam must still be there after another build.
    for (int build = 0; build < 2; build++) {
        ExpectSound(mesh);
        EXPECT_FALSE(mesh.IsConsistent());
        EXPECT_FALSE(mesh.IsSingleSided());
        int seams = 0;
        for (int h = 0; h < mesh.GetHalfEdgeCount(); h++) seams += mesh.GetHalfEdge(h).Has(CZHalfEdge::kSeam);
        EXPECT_EQ(seams, 2);
        // An empty build processes a mesh that already has a seam. It must neither lose the flag
        // nor spread it to a second edge.
        mesh.BeginTopology(0);
        mesh.EndTopology();
    }
}

TEST(MeshTopology, SplitsAVertexInWhichTwoFansMeet) {
    // Two open pyramids share their tip.
    std::vector<CZVector3> positions = {{0, 0, 0}};
    std::vector<TestFace> faces;
    for (int side = 0; side < 2; side++) {
        const int base = 1 + 4 * side;
        const float z = side ? -1.0f : 1.0f;
        for (const CZVector2& p : {CZVector2(1, 0), CZVector2(0, 1), CZVector2(-1, 0), CZVector2(0, -1)})
            positions.push_back({p.x, p.y, z});
        for (int i = 0; i < 4; i++) faces.push_back({{0, base + i, base + (i + 1) % 4}});
    }
    CZMeshSurface mesh;
    std::vector<CZVertexSplit> splits;
    BuildMesh(&mesh, positions, faces, &splits);
    ExpectSound(mesh);
    ASSERT_EQ(splits.size(), 1u);
    // One fan keeps the vertex and the other gets a copy, so nine vertices become ten. The entries
    // hold vertex numbers that are valid after the build.
    ASSERT_EQ(splits[0].copies.size(), 1u);
    EXPECT_TRUE(mesh.GetPosition(splits[0].vertex).Equals({0, 0, 0}));
    EXPECT_TRUE(mesh.GetPosition(splits[0].copies[0]).Equals({0, 0, 0}));
    EXPECT_EQ(mesh.GetVertexCount(), 10);
    EXPECT_EQ(mesh.GetPartCount(), 2);
}

TEST(MeshTopology, RepairsEdgesOfMoreThanTwoTriangles) {
    // Two cubes share an edge, at which four faces meet. Then three triangles share an edge.
    std::vector<CZVector3> positions = kCubeCorners;
    std::vector<TestFace> faces = kCubeFaces;
    int second[8];
    for (int i = 0; i < 8; i++) {
        // The offset makes two corners of the cubes coincide, so the second cube adds six
        // positions to the first eight. The build then doubles both common vertices, which gives
        // 16.
        const CZVector3 p = kCubeCorners[i] + CZVector3(1, 1, 0);
        const auto place =
            std::find_if(positions.begin(), positions.end(), [&](auto& q) { return q.Equals(p); });
        // For a new corner this is the size of the vector, the index that push_back will give it.
        // It is taken first because push_back can invalidate the iterator.
        second[i] = int(place - positions.begin());
        if (place == positions.end()) positions.push_back(p);
    }
    for (TestFace face : kCubeFaces) {
        for (int& corner : face.corners) corner = second[corner];
        faces.push_back(face);
    }
    CZMeshSurface cubes;
    BuildMesh(&cubes, positions, faces);
    ExpectSound(cubes);
    EXPECT_TRUE(cubes.IsClosed());
    EXPECT_EQ(cubes.GetPartCount(), 2);
    EXPECT_EQ(cubes.GetVertexCount(), 16);

    CZMeshSurface leaves;
    BuildMesh(&leaves, {{0, 0, 0}, {0, 0, 1}, {1, 0, 0}, {0, 1, 0}, {-1, -1, 0}},
              {{{0, 1, 2}}, {{0, 1, 3}}, {{0, 1, 4}}});
    ExpectSound(leaves);
    EXPECT_EQ(leaves.GetTriangleCount(), 3);
}

TEST(MeshTopology, MakesASurfaceOfAnyTriangles) {
    // The fixed seed gives the same meshes in each run, so a round that fails can be repeated by
    // its number.
    std::mt19937 random(1);
    for (int round = 0; round < 500; round++) {
        SCOPED_TRACE(round);
        const unsigned vertices = 4 + random() % 12;
        auto corner = [&] { return int(random() % vertices); };
        std::vector<TestFace> faces;
        for (size_t i = random() % 60 + 1; i > 0; i--) faces.push_back({{corner(), corner(), corner()}});
        CZMeshSurface mesh;
        BuildMesh(&mesh, std::vector<CZVector3>(vertices), faces);
        ExpectSound(mesh);
    }
}

TEST(MeshTopology, GoesOnWithAMeshThatIsThere) {
    CZMeshSurface mesh;
    BuildMesh(&mesh, {{0, 0, 0}, {1, 0, 0}, {1, 1, 0}, {0, 1, 0}}, {{{0, 1, 2}}});
    // The first build has changed the numbers of the vertices.
    auto find = [&](float x, float y) { return mesh.FindVertex({x, y, 0}, 0.1f); };
    mesh.BeginTopology(1);
    // The new triangle shares the diagonal from (0, 0) to (1, 1) with the first one. Of six sides
    // the shared one counts once, which leaves five edges, four of them open.
    const int corners[3] = {find(0, 0), find(1, 1), find(0, 1)};
    EXPECT_EQ(mesh.AddTriangle(corners, false), kZDone);
    mesh.EndTopology();
    ExpectSound(mesh);
    EXPECT_EQ(mesh.GetPartCount(), 1);
    EXPECT_EQ(mesh.GetEdgeCount(), 5);
    EXPECT_EQ(mesh.GetOpenEdgeCount(), 4);
}

TEST(MeshTopology, CoversPolygonsOfAnyOutline) {
    struct Case {
        const char* name;
        std::vector<CZVector2> outline;
        double area;
    };
    const Case cases[] = {
        {"triangle", {{0, 0}, {1, 0}, {0, 1}}, 0.5},
        {"L", {{0, 0}, {2, 0}, {2, 1}, {1, 1}, {1, 2}, {0, 2}}, 3},
        {"comb",
         {{0, 0}, {5, 0}, {5, 3}, {4, 3}, {4, 1}, {3, 1}, {3, 3}, {2, 3}, {2, 1}, {1, 1}, {1, 3}, {0, 3}},
         11},
        // A square with a square hole, which a double edge joins to the outline.
        {"hole", {{0, 0}, {4, 0}, {4, 4}, {0, 4}, {0, 0}, {1, 1}, {1, 3}, {3, 3}, {3, 1}, {1, 1}}, 12},
        {"points in line", {{0, 0}, {1, 0}, {2, 0}, {2, 2}, {0, 2}, {0, 1}}, 4},
    };
    for (const Case& c : cases) {
        for (bool reverse : {false, true}) {
            SCOPED_TRACE(c.name);
            const int count = int(c.outline.size());
            std::vector<int> corners(static_cast<size_t>(count));
            std::iota(corners.begin(), corners.end(), 0);
            if (reverse) std::reverse(corners.begin(), corners.end());
            CZMeshSurface mesh;
            mesh.InsertVertices(count, 0);
            for (int i = 0; i < count; i++) mesh.SetVertexPosition(i, {0, c.outline[i].x, c.outline[i].y});
            mesh.BeginTopology(count);
            // A polygon of n corners gives n - 2 triangles, also where corners lie in line or the
            // outline touches itself. The normal is the same for the reversed outline; the
            // triangles follow the order of the corners, hence the negative area below.
            EXPECT_EQ(mesh.AddPolygon(corners.data(), count, {1, 0, 0}, false), count - 2);
            mesh.EndTopology();

            // If both sums are equal, no triangles overlap.
            double signedArea = 0, area = 0;
            for (int t = 0; t < mesh.GetTriangleCount(); t++) {
                int v[3];
                mesh.GetTriangleVertices(t, v);
                CZVector3 cross;
                cross.SetCross(mesh.GetPosition(v[1]) - mesh.GetPosition(v[0]),
                               mesh.GetPosition(v[2]) - mesh.GetPosition(v[0]));
                signedArea += cross.x / 2;
                area += std::abs(cross.x) / 2;
            }
            EXPECT_NEAR(signedArea, reverse ? -c.area : c.area, 1e-4);
            EXPECT_NEAR(area, c.area, 1e-4);
        }
    }
}

TEST(MeshTopology, CutsPolygonsThatCrossThemselvesInAMoment) {
    constexpr int count = 10000;
    std::mt19937 random(1);
    std::vector<int> corners(count);
    std::iota(corners.begin(), corners.end(), 0);
    CZMeshSurface mesh;
    mesh.InsertVertices(count, 0);
    for (int i = 0; i < count; i++)
        mesh.SetVertexPosition(i, {float(random() % 10000), float(random() % 10000), 0});
    mesh.BeginTopology(count);
    const std::clock_t start = std::clock();  // processor time, so other programs don't matter
    // The count stays n - 2, here 9998, even if the outline crosses itself. A method whose time
    // grew with the cube of n would need about 10^12 steps and miss the limit.
    EXPECT_EQ(mesh.AddPolygon(corners.data(), count, {0, 0, 1}, false), count - 2);
    EXPECT_LT(std::clock() - start, 5 * CLOCKS_PER_SEC);
}

TEST(MeshTopology, CutsConvexPolygonsFromBothEnds) {
    CZMeshSurface mesh;
    mesh.InsertVertices(6, 0);
    mesh.BeginTopology(4);
    const int corners[6] = {0, 1, 2, 3, 4, 5};
    const CZVector2 uvs[6] = {{0, 0}, {1, 0}, {2, 0}, {3, 0}, {4, 0}, {5, 0}};
    std::vector<bool> added;
    std::vector<CZVector2> triangleUVs;
    EXPECT_EQ(mesh.AddConvexPolygon(corners, 2, false), 0);
    EXPECT_EQ(mesh.AddConvexPolygon(corners, 6, true, uvs, &added, &triangleUVs), 4);
    // Each u is the number of its corner. The cuts alternate between the ends, {0, 1, 2}, {0, 2,
    // 5}, {5, 2, 3}, {5, 3, 4}, and each triangle is then reversed.
    const int expected[12] = {0, 2, 1, 0, 5, 2, 5, 3, 2, 5, 4, 3};  // in the reverse order
    for (int i = 0; i < 12; i++) EXPECT_EQ(triangleUVs[i].x, float(expected[i]));
    EXPECT_EQ(added.size(), 4u);
}

TEST(MeshTopology, OrdersMeshesForTheVertexCache) {
    // Small and large meshes are ordered in different ways. Both ways must load well below one vertex for
    // each triangle of a shuffled grid, and keep its parts together.
    for (int size : {30, 60}) {
        SCOPED_TRACE(size);
        const int width = size + 1;
        std::vector<CZVector3> positions;
        std::vector<TestFace> faces;
        for (int part = 0; part < 2; part++) {
            const int base = int(positions.size());
            for (int i = 0; i < width * width; i++)
                positions.push_back({float(i % width), float(i / width), float(part)});
            for (int i = 0; i < size * size; i++) {
                const int c = base + i / size * width + i % size;
                faces.push_back({{c, c + 1, c + width + 1}});
                faces.push_back({{c, c + width + 1, c + width}});
            }
        }
        positions.push_back({-1, 0, 0});  // not used
        std::shuffle(faces.begin(), faces.end(), std::mt19937(1));
        CZMeshSurface mesh;
        BuildMesh(&mesh, positions, faces);
        ExpectSound(mesh);
        EXPECT_EQ(mesh.GetIsolatedVertexCount(), 1);
        EXPECT_EQ(mesh.GetPosition(mesh.GetVertexCount() - 1).x, -1);
        ASSERT_EQ(mesh.GetPartCount(), 2);

        std::vector<int> cache;
        int misses = 0, nextVertex = 0;
        for (int t = 0; t < mesh.GetTriangleCount(); t++) {
            int v[3];
            mesh.GetTriangleVertices(t, v);
            for (int corner : v) {
                // The vertices are numbered by their first use.
                EXPECT_LE(corner, nextVertex);
                nextVertex = std::max(nextVertex, corner + 1);
                // The cache is a queue of 12: a hit doesn't move the vertex, and a miss pushes out
                // the oldest.
                if (std::find(cache.begin(), cache.end(), corner) != cache.end()) continue;
                misses++;
                cache.push_back(corner);
                if (cache.size() > 12) cache.erase(cache.begin());
            }
            const float z = mesh.GetPosition(v[0]).z;
            const int firstOfSecond = mesh.GetPart(0).triangleCount;
            // Part 0 holds the first triangles, so a triangle lies in the plane of vertex 0
            // exactly if its number is below that part's count.
            EXPECT_EQ(z == mesh.GetPosition(0).z, t < firstOfSecond);
        }
        // Each vertex misses at least once. With 961 vertices for 1800 triangles at size 30, the
        // ratio can't go below about 0.53.
        EXPECT_LT(double(misses) / mesh.GetTriangleCount(), 0.85);
    }
}

TEST(MeshCirculators, VisitEdgesAndTrianglesOnce) {
    CZMeshCube cube;
    CZGeometryAccess access(&cube, kZGeomReadTopology);
    int edges = 0;
    CZMeshEdgeIterator edge;
    for (edge.Begin(cube); !edge.IsDone(); edge.Next()) edges += edge.GetTwin() >= 0;
    EXPECT_EQ(edges, 18);

    std::set<int> triangles;
    CZMeshFaceFloodIterator flood;
    for (flood.Begin(cube, 5); !flood.IsDone(); flood.Next())
        EXPECT_TRUE(triangles.insert(flood.GetTriangle()).second);
    EXPECT_EQ(triangles.size(), 12u);
    flood.Begin(cube, 12);
    EXPECT_TRUE(flood.IsDone());
}

TEST(MeshCirculators, GoAroundAVertexOnBothSidesOfABorder) {
    // Three triangles form a half disc around vertex 0. The half-edge of that vertex is in the middle one.
    CZMeshSurface mesh;
    mesh.InsertVertices(5, 0);
    // The build stays open until the end of the test, so vertices and triangles keep the numbers
    // used here: triangle 2 is {0, 2, 3}, between the other two.
    mesh.BeginTopology(3);
    for (const auto& corners : {std::array{0, 1, 2}, std::array{0, 3, 4}, std::array{0, 2, 3}})
        mesh.AddTriangle(corners.data(), false);
    for (bool regular : {false, true}) {
        std::vector<int> triangles;
        CZMeshFanCirculator fan;
        for (fan.Begin(mesh, 0, regular); !fan.IsDone(); fan.Step()) triangles.push_back(fan.GetTriangle());
        EXPECT_EQ(triangles.size(), 3u);
        // The walk starts in the middle, so after reaching one border it must go on at the other
        // side of the start to see all three triangles.
        EXPECT_EQ(triangles[0], 2);
        EXPECT_EQ(std::set<int>(triangles.begin(), triangles.end()).size(), 3u);

        // The ring ends at the far border.
        int steps = 0, last = -1;
        CZMeshVertexRing ring;
        for (ring.Begin(mesh, 0, regular); !ring.IsDone(); ring.Step()) {
            steps++;
            last = ring.GetHalfEdge();
        }
        EXPECT_EQ(steps, 4);
        EXPECT_LT(mesh.GetHalfEdge(last).twin, 0);

        std::set<int> neighbours;
        CZMeshOutgoingCirculator outgoing;
        // The border edge at vertex 4 runs only from 4 to 0, as no triangle continues beyond it,
        // and 4 must still be among the neighbours.
        for (outgoing.Begin(mesh, 0, true); !outgoing.IsDone(); outgoing.Next())
            neighbours.insert(mesh.GetHalfEdge(outgoing.GetHalfEdge()).GetVertex());
        EXPECT_EQ(neighbours, (std::set<int>{1, 2, 3, 4}));
    }
    mesh.EndTopology();
}
