/*
 * Writes meshes to memory, reads them back and compares the results, down to the half-edges and
 * the bytes of the render vertices. A mesh can be stored whole by WriteData, or as a record whose
 * content follows separately: WriteModeData writes that content, and ReadContent feeds it to a
 * mesh that may so far only stand in for it. The tests also cover what is asked of such a mesh
 * before its content arrives, face lists of an old version, and damaged bytes. Writer and reader
 * must agree on the stream version, which is therefore set before anything is written.
 */
#include <gtest/gtest.h>
#include <memory>

#include "core/status.h"
#include "geometry/mesh_fixture.h"
#include "geometry/mesh_primitives.h"
#include "material/texture_placement.h"
#include "support/memory_ostream.h"
#include "support/record_fuzzer.h"

namespace {

constexpr CZStreamVersion kCurrent{6, 1, 0, 32};

// Two triangles in a rectangle, one red and one blue: the content chunk of a mesh without its tags.
const char* const kTwoTriangles =
    "20 04000000 000000000000000000000000 000040400000000000000000 000040400000004000000000"
    "000000000000004000000000 010001 920a863f 0d 010101 01000000 000204 02 05 04 00 00 00 0a03 00 00"
    "06 1c 06000000 06 12 000203010405 ff0000ff 0000ffff";

// Reads only the content chunk, without the record around it. The version has to be given to the
// stream first, since it isn't among these bytes. The status is returned rather than checked,
// because damaged content may fail to be read.
int ReadContent(CZMeshSurface* mesh, const void* bytes, size_t size) {
    CZIMemoryStream stream;
    stream.SetView(bytes, int64_t(size));
    stream.SetStreamVersion(&kCurrent);
    return mesh->ReadModeData(stream, kZUpdateStreamMode);
}

// The counts are compared first, as the loops use those of a as limits for both meshes. A failed
// ASSERT leaves only this function, so the calling test goes on after it.
void ExpectSameMesh(CZMeshSurface* a, CZMeshSurface* b) {
    constexpr unsigned mode = kZGeomReadPositions | kZGeomReadTopology | kZGeomReadRenderVertices;
    CZGeometryAccess accessA(a, mode), accessB(b, mode);
    ASSERT_EQ(a->GetVertexCount(), b->GetVertexCount());
    ASSERT_EQ(a->GetHalfEdgeCount(), b->GetHalfEdgeCount());
    for (int v = 0; v < a->GetVertexCount(); v++) {
        ASSERT_TRUE(a->GetPosition(v).Equals(b->GetPosition(v)));
        ASSERT_EQ(a->GetVertexWord(v), b->GetVertexWord(v));
    }
    for (int h = 0; h < a->GetHalfEdgeCount(); h++) {
        ASSERT_EQ(a->GetHalfEdge(h).word, b->GetHalfEdge(h).word);
        ASSERT_EQ(a->GetHalfEdge(h).twin, b->GetHalfEdge(h).twin);
    }
    ASSERT_EQ(a->GetRenderVertexCount(), b->GetRenderVertexCount());
    ASSERT_EQ(a->GetRenderFormat(), b->GetRenderFormat());
    for (int r = 0; r < a->GetRenderVertexCount(); r++) {
        // A normal is a sum, which depends on the order of its parts.
        ASSERT_TRUE(a->GetRenderPosition(r).Equals(b->GetRenderPosition(r)));
        ASSERT_TRUE(a->GetRenderNormal(r).NearlyEquals(b->GetRenderNormal(r), 1e-5f));
        // The first 24 bytes hold the position and the normal, which were compared above. What
        // follows them, such as colours and texture coordinates, must agree byte by byte.
        const size_t rest = size_t(a->GetRenderStride()) - 24;
        ASSERT_EQ(memcmp(a->GetRenderVertex(r) + 24, b->GetRenderVertex(r) + 24, rest), 0);
    }
    EXPECT_EQ(a->GetEdgeCount(), b->GetEdgeCount());
    EXPECT_EQ(a->GetOpenEdgeCount(), b->GetOpenEdgeCount());
    EXPECT_EQ(a->GetHardEdgeCount(), b->GetHardEdgeCount());
    EXPECT_EQ(a->GetHardVertexCorners(), b->GetHardVertexCorners());
}

}  // namespace

TEST(MeshStream, ReadsAMeshAndWritesTheSameBytes) {
    const std::string bytes = BytesFromHex(kTwoTriangles);
    CZMeshSurface mesh;
    ASSERT_EQ(ReadContent(&mesh, bytes.data(), bytes.size()), kZDone);
    EXPECT_TRUE(mesh.IsLoaded());
    EXPECT_EQ(mesh.GetTriangleCount(), 2);
    // The two triangles have 6 half-edges. Two of them are paired along the diagonal, which makes
    // one shared edge and leaves 4 open ones.
    EXPECT_EQ(mesh.GetEdgeCount(), 5);
    EXPECT_EQ(mesh.GetOpenEdgeCount(), 4);
    {
        // The mesh can be drawn at once, in two colours.
        CZGeometryAccess access(&mesh, kZGeomReadRenderVertices);
        ASSERT_TRUE(mesh.CheckRenderData());
        const unsigned* corners = mesh.GetRenderIndices();
        for (int i = 0; i < 6; i++) {
            const uint8_t* vertex = mesh.GetRenderVertex(int(corners[i]));
            // The corners 0 to 2 belong to the red triangle and 3 to 5 to the blue one. Bytes 24
            // and 26 are red and blue.
            EXPECT_EQ(vertex[24], i < 3 ? 255 : 0);
            EXPECT_EQ(vertex[26], i < 3 ? 0 : 255);
            EXPECT_TRUE(mesh.GetRenderNormal(int(corners[i])).Equals({0, 0, 1}));
        }
        EXPECT_EQ(mesh.GetRenderPosition(int(corners[4])).y, 2);
    }

    MemoryOStream stream;
    stream.SetStreamVersion(&kCurrent);
    // Starts out true, so that the check fails unless the writer clears it.
    bool hasRefs = true;
    EXPECT_EQ(mesh.WriteModeData(stream, kZUpdateStreamMode, &hasRefs), kZDone);
    EXPECT_FALSE(hasRefs);
    // Converting the bytes back to hex drops the spaces that group the digits in the constant.
    EXPECT_EQ(stream.GetHex(), HexFromBytes(bytes));
}

TEST(MeshStream, KeepsFrozenPrimitives) {
    CZMeshGrid grid;
    CZMeshCube cube;
    CZMeshCylinder cylinder;
    CZMeshCone cone;
    CZMeshSphere sphere;
    for (CZMeshPrimitive* mesh :
         {(CZMeshPrimitive*)&grid, (CZMeshPrimitive*)&cube, (CZMeshPrimitive*)&cylinder,
          (CZMeshPrimitive*)&cone, (CZMeshPrimitive*)&sphere}) {
        for (int normalMode : {0, 1, 2}) {
            SCOPED_TRACE(testing::Message() << mesh->GetTypeId() << " in normal mode " << normalMode);
            mesh->SetNormalMode(normalMode);
            // Asking for the bounds builds the primitive before it is frozen. The same five
            // objects go through the three modes, so from the second mode on they are frozen
            // already, and the mode has to take effect on the geometry that they have.
            mesh->GetBoundingBox();
            mesh->SetFrozen(true);
            MemoryOStream stream;
            stream.SetStreamVersion(&kCurrent);
            ASSERT_EQ(mesh->WriteData(stream), kZDone);

            CZIMemoryStream input;
            stream.OpenInput(&input);
            // ReadData fills an existing object and doesn't choose its class, so the copy must be
            // made with the class of the original.
            std::unique_ptr<CZMeshPrimitive> copy;
            switch (mesh->GetTypeId()) {
                case kZClassMeshGrid:
                    copy = std::make_unique<CZMeshGrid>();
                    break;
                case kZClassMeshCube:
                    copy = std::make_unique<CZMeshCube>();
                    break;
                case kZClassMeshCylinder:
                    copy = std::make_unique<CZMeshCylinder>();
                    break;
                case kZClassMeshCone:
                    copy = std::make_unique<CZMeshCone>();
                    break;
                default:
                    copy = std::make_unique<CZMeshSphere>();
            }
            ASSERT_EQ(copy->ReadData(input), kZDone);
            // The reader must use up exactly what the writer produced, or whatever comes next in a
            // stream would be read from the wrong place.
            EXPECT_TRUE(input.IsAtEnd());
            ExpectSameMesh(mesh, copy.get());
        }
    }
}

TEST(MeshStream, KeepsHardEdgesOnAnOrientationSeam) {
    // Five triangles form a ring with a half twist. At one vertex, the seam is the only hard edge.
    CZMeshSurface mesh;
    // Each triangle shares an edge with the next, and both run along it in the same direction: 0,
    // 1, 2 and 1, 2, 3 both go from 1 to 2. Turning every other triangle over settles this for
    // four of the five shared edges, but as five is odd, one seam remains.
    BuildMesh(&mesh, {{1, 0, 1}, {2, 0, 1}, {1, 2, 0}, {0, 0, 1}, {0, 1, 0}},
              {{{0, 1, 2}}, {{1, 2, 3}}, {{2, 3, 4}}, {{3, 4, 0}}, {{4, 0, 1}}});
    ASSERT_FALSE(mesh.IsConsistent());
    mesh.SetNormalMode(kZNormalsCrease);
    mesh.SetCreaseAngle(0.5f);
    MemoryOStream stream;
    stream.SetStreamVersion(&kCurrent);
    ASSERT_EQ(mesh.WriteData(stream), kZDone);
    CZIMemoryStream input;
    stream.OpenInput(&input);
    CZMeshSurface copy;
    ASSERT_EQ(copy.ReadData(input), kZDone);
    ExpectSameMesh(&mesh, &copy);
}

TEST(MeshStream, LeavesBuildingToPrimitivesThatAreNotFrozen) {
    CZMeshSphere sphere;
    sphere.SetParamFloat(kZParamSphereRadius, 0, 2);
    MemoryOStream stream;
    stream.SetStreamVersion(&kCurrent);
    ASSERT_EQ(sphere.WriteData(stream), kZDone);
    // Forty bytes couldn't hold even four positions of 12 bytes each, so only the parameters can
    // have been written.
    EXPECT_LT(stream.GetBytes().size(), 40u);
    CZIMemoryStream input;
    stream.OpenInput(&input);
    CZMeshSphere copy;
    ASSERT_EQ(copy.ReadData(input), kZDone);
    // Asking for the bounds makes the copy build itself from the radius that it read. The count of
    // 1 below shows that this happened just once.
    EXPECT_EQ(copy.GetBoundingBox().max.y, 2);
    EXPECT_EQ(copy.GetRegenerationCount(), 1);
}

TEST(MeshStream, StandsInForContentThatFollows) {
    CZMeshSurface mesh;
    BuildMesh(&mesh, kCubeCorners, kCubeFaces);
    mesh.SetParamBool(kZParamGeomStreamMode2, true);
    mesh.StoreRestPositions();
    MemoryOStream stream;
    stream.SetStreamVersion(&kCurrent);
    stream.SetMode(kZStreamFile);
    // In this mode, the record leaves the content out. What is read from it is a frozen mesh
    // without vertices, which waits for the content written further down.
    ASSERT_EQ(mesh.WriteData(stream), kZDone);
    CZIMemoryStream input;
    stream.OpenInput(&input);
    CZMeshSurface copy;
    ASSERT_EQ(copy.ReadData(input), kZDone);
    EXPECT_EQ(copy.GetVertexCount(), 0);
    EXPECT_TRUE(copy.IsFrozen());

    MemoryOStream content;
    content.SetStreamVersion(&kCurrent);
    content.SetMode(kZStreamFile);
    ASSERT_EQ(mesh.WriteModeData(content, kZUpdateStreamMode, nullptr), kZDone);
    const std::string bytes = content.GetBytes();
    ASSERT_EQ(ReadContent(&copy, bytes.data(), bytes.size()), kZDone);
    ExpectSameMesh(&mesh, &copy);
    // One for each corner of the box, as stored in the original before it was written.
    EXPECT_EQ(copy.GetRestPositionCount(), 8);
}

TEST(MeshStream, GivesContentWhatWasWantedOfItsStandIn) {
    CZMeshSurface mesh;
    CZMeshCube cube, frozenCube;
    BuildMesh(&mesh, kCubeCorners, kCubeFaces);
    frozenCube.SetFrozen(true);
    // The three originals differ in who decides on the shape. A plain mesh and a frozen cube bring
    // their own geometry, while the cube that isn't frozen is built from its parameters.
    for (CZMeshSurface* original : std::initializer_list<CZMeshSurface*>{&mesh, &cube, &frozenCube}) {
        original->SetParamBool(kZParamMeshSmoothShading, false);
        original->SetParamBool(kZParamGeomStreamMode2, true);
        MemoryOStream record, content;
        for (MemoryOStream* stream : {&record, &content}) {
            stream->SetStreamVersion(&kCurrent);
            stream->SetMode(kZStreamFile);
        }
        ASSERT_EQ(original->WriteData(record), kZDone);
        ASSERT_EQ(original->WriteModeData(content, kZUpdateStreamMode, nullptr), kZDone);
        CZIMemoryStream input;
        record.OpenInput(&input);
        CZMeshSurface meshCopy;
        CZMeshCube cubeCopy;
        // The frozen cube is read into a cube as well, so that its parameters can be compared too.
        CZMeshSurface* copy = original == &mesh ? &meshCopy : &cubeCopy;
        copy->SetParamBool(kZParamGeomStreamMode2, true);
        ASSERT_EQ(copy->ReadData(input), kZDone);

        // The address names vertex 2 while the content is still to come. Reading the content
        // mustn't make it lose its element.
        const CZEntityAddr vertex(copy, kZParamGeomPosition, 2);
        copy->StoreRestPositions();
        copy->SetAutoUVProjection(kZUVDominantAxis, 1);
        // Sets the width twice, so that the later value has to win over the earlier one as well as
        // over the content. In the round of the plain mesh, this cube isn't the copy and the
        // widths have no bearing on the result.
        for (const float width : {2.0f, 3.0f}) cubeCopy.SetParamFloat(kZParamCubeSizeX, 0, width);
        copy->SetParamBool(kZParamMeshSmoothShading, true);
        copy->SetParamFloat(kZParamMeshCreaseAngle, 0, 0.5f);
        const std::string bytes = content.GetBytes();
        ASSERT_EQ(ReadContent(copy, bytes.data(), bytes.size()), kZDone);
        // Only the cube that isn't frozen keeps the width of 3 that was asked for. The others take
        // the width of their content, and the parameter of the frozen cube goes back to match its
        // geometry.
        const float width = original == &cube ? 3 : original->GetBoundingBox().GetSize().x;
        EXPECT_EQ(copy->GetBoundingBox().GetSize().x, width);
        if (copy == &cubeCopy) {
            EXPECT_EQ(cubeCopy.GetParamFloat(kZParamCubeSizeX, 0), width);
        }
        EXPECT_EQ(vertex.GetElement(), 2);
        // The original has no rest positions stored. These come from the request made above, which
        // can be met only once the vertices are there.
        EXPECT_EQ(copy->GetRestPositionCount(), 8);
        EXPECT_EQ(copy->GetUVMode(), kZUVPerVertex);
        EXPECT_EQ(copy->GetUVProjectionAxis(), 0) << "it has still to be projected";
        // The content was written with smooth shading off, so a true value here shows that the
        // later setting has outlived it.
        EXPECT_TRUE(copy->GetParamBool(kZParamMeshSmoothShading));
        EXPECT_EQ(copy->GetParamFloat(kZParamMeshCreaseAngle, 0), 0.5f);
    }
}

// A shape is drawn with a stand-in until the content of its mesh arrives.
TEST(MeshStream, ProjectsContentAfterItsStandIn) {
    for (const int projection : {kZUVBoxByExtents, kZUVPlanar}) {
        CZMeshCube cube, copy;
        MemoryOStream record, content;
        for (MemoryOStream* stream : {&record, &content}) {
            stream->SetStreamVersion(&kCurrent);
            stream->SetMode(kZStreamFile);
        }
        for (CZMeshCube* mesh : {&cube, &copy}) mesh->SetParamBool(kZParamGeomStreamMode2, true);
        ASSERT_EQ(cube.WriteData(record), kZDone);
        ASSERT_EQ(cube.WriteModeData(content, kZUpdateStreamMode, nullptr), kZDone);
        CZIMemoryStream input;
        record.OpenInput(&input);
        ASSERT_EQ(copy.ReadData(input), kZDone);
        // Asks for the projection while the copy still waits for its content. It has to be carried
        // out later without freezing the cube.
        copy.SetAutoUVProjection(projection, 1);
        const std::string bytes = content.GetBytes();
        ASSERT_EQ(ReadContent(&copy, bytes.data(), bytes.size()), kZDone);
        EXPECT_FALSE(copy.IsFrozen()) << "a swept mesh couldn't be built any more";

        // Projects both in the same way, now that both have geometry. The early request mustn't
        // have left the copy with anything that makes it differ from a cube that never had to
        // wait.
        for (CZMeshCube* mesh : {&cube, &copy}) mesh->SetAutoUVProjection(projection, 1);
        ExpectSameMesh(&cube, &copy);
    }
}

TEST(MeshStream, KeepsTextureCoordinatesInEveryMode) {
    for (int mode : {kZUVPerVertex, kZUVPerCorner, kZUVSeams}) {
        SCOPED_TRACE(mode);
        CZMeshSurface mesh;
        BuildMesh(&mesh, kCubeCorners, kCubeFaces);
        mesh.SetUVMode(mode);
        // Seams need at least one triangle that is marked as such. The mark is set under an access
        // of its own, which closes before the coordinates are written, because the number of
        // render vertices depends on where the seams are.
        if (mode == kZUVSeams) {
            CZGeometryAccess access(&mesh, kZGeomWriteUVMode);
            mesh.SetTriangleUVSeam(3, true);
        }
        {
            CZGeometryAccess access(&mesh, kZGeomWriteUVs);
            // Each render vertex gets a u of its own, so that coordinates that end up at the wrong
            // corner are noticed.
            for (int r = 0; r < mesh.GetRenderVertexCount(); r++) *mesh.GetRenderUV(r) = {float(r), 0.5f};
            mesh.SetOwnUVs(true);
        }
        MemoryOStream stream;
        stream.SetStreamVersion(&kCurrent);
        ASSERT_EQ(mesh.WriteData(stream), kZDone);
        CZIMemoryStream input;
        stream.OpenInput(&input);
        CZMeshSurface copy;
        ASSERT_EQ(copy.ReadData(input), kZDone);
        ExpectSameMesh(&mesh, &copy);
        EXPECT_EQ(copy.GetUVMode(), mode);
    }
}

TEST(MeshStream, BuildsMeshesFromOldFaceLists) {
    // A mesh of version 1.5.101: a rectangle as a quad with a texture coordinate at each vertex, and a
    // triangle that can name a vertex that doesn't exist.
    constexpr CZStreamVersion old{1, 5, 101, 0};
    // Five vertices are written, so 4 is the last valid corner. With wrongCorner, the triangle
    // names vertex 5, and reading must fail instead of looking past the end.
    for (int wrongCorner : {0, 1}) {
        MemoryOStream stream;
        stream.SetStreamVersion(&old);
        // The calls below spell out the old layout, so their order and types are part of the test.
        stream.WriteBool(false);                                            // no name
        stream.WriteBools7(false, false, true, false, false, false, true);  // with texture coordinates
        const CZVector3 positions[5] = {{0, 0, 0}, {2, 0, 0}, {2, 1, 0}, {0, 1, 0}, {0, 2, 0}};
        stream.WriteLong(5);
        for (const CZVector3& p : positions) {
            p.Write(stream);
            CZVector2(p.x / 2, p.y).Write(stream);
        }
        stream.WriteBool(true);
        stream.WriteBoundedValue(3, kZNormalsSmooth);
        stream.WriteBoundedValue(3, kZColorPerFace);
        stream.WriteBoundedValue(4, kZUVPerVertex);
        stream.WriteFloat(1);
        stream.WriteFloat(0);
        stream.WriteBools2(true, false);
        stream.WriteBool(true);
        // The triangle and the quad start alike, with a count, a colour and a flag. Only its place
        // in the stream tells the reader whether three or four corners follow.
        stream.WriteLong(1);
        CZColor(0, 1, 0).Write(stream);
        stream.WriteBool(false);
        for (int corner : {3, 2, 4 + wrongCorner}) stream.WriteLong(corner);
        stream.WriteLong(1);
        CZColor(1, 0, 0).Write(stream);
        stream.WriteBool(false);
        for (int corner : {0, 1, 2, 3}) stream.WriteLong(corner);

        CZIMemoryStream input;
        stream.OpenInput(&input);
        CZMeshSurface mesh;
        if (wrongCorner) {
            EXPECT_EQ(mesh.ReadData(input), kZBadStream);
            continue;
        }
        ASSERT_EQ(mesh.ReadData(input), kZDone);
        EXPECT_TRUE(input.IsAtEnd());
        // The quad is split into two triangles, which join the one that was written as such.
        EXPECT_EQ(mesh.GetParamLong(kZParamMeshTriangleCount, 0), 3);
        for (const CZVector3& p : positions) {
            CZVector2 uv;
            mesh.GetParamVct2At(kZParamGeomUV, mesh.FindVertex(p, 0.1f), 0, &uv);
            EXPECT_EQ(uv.x, p.x / 2);
            EXPECT_EQ(uv.y, p.y);
        }
        for (int t = 0; t < 3; t++) {
            CZVector3 centroid;
            CZColor color;
            mesh.GetTriangleCentroid(t, &centroid);
            mesh.GetParamColorAt(kZParamMeshFaceColor, t, 0, &color);
            // Tells the triangles apart by where they are, not by their order. The halves of the
            // red quad have centroids at y = 1/3 and 2/3. The green triangle has its centroid at
            // (1 + 1 + 2) / 3 = 4/3.
            EXPECT_EQ(color.r, centroid.y < 1 ? 1 : 0);
        }
    }
}

TEST(MeshStream, SurvivesDamagedRecords) {
    // Uses the mesh after reading, as a viewer would.
    auto use = [](const uint8_t* bytes, size_t size) {
        CZMeshSurface mesh;
        if (ZFailed(ReadContent(&mesh, bytes, size))) return;
        CZGeometryAccess access(&mesh, kZGeomReadNormals | kZGeomReadRenderVertices | kZGeomReadEdgeLines);
        CZIndexBufferView lines;
        mesh.GetWireframeLines(&lines);
        mesh.GetCreaseEdgeLines(&lines);
    };
    FuzzRecord(BytesFromHex(kTwoTriangles), use);

    CZMeshSphere sphere;
    sphere.SetUVMode(kZUVPerVertex);
    sphere.SetNormalMode(kZNormalsCrease);
    sphere.SetCreaseAngle(0.4f);
    // Builds the sphere and freezes it, so that the content holds actual geometry, with texture
    // coordinates and creases that the small record doesn't cover.
    sphere.GetBoundingBox();
    sphere.SetFrozen(true);
    MemoryOStream stream;
    stream.SetStreamVersion(&kCurrent);
    // Writes only the content chunk, because ReadContent expects it without a record around it. A
    // plain CZMeshSurface can read it, although a sphere wrote it.
    sphere.WriteModeData(stream, kZUpdateStreamMode, nullptr);
    FuzzLimits limits;
    limits.rounds = 3000;
    FuzzRecord(stream.GetBytes(), use, limits);
}
