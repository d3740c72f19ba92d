/*
 * Projects texture coordinates onto small meshes and compares them with values worked out from the
 * vertex positions. SetTarget ties a projector to a frame and a mesh and fits the frame to it, and
 * Update then writes the coordinates, changing the mesh's UV mode where vertices need more than
 * one pair. The fixture supplies a cylinder on a shape, and tests that need other meshes make
 * their own. Later tests cover the gizmo, which works in world space, the release of the mesh and
 * the stream format.
 */
#include "scene/texture_projector.h"

#include <gtest/gtest.h>
#include <set>

#include "core/param_value.h"
#include "entity/camera_options.h"
#include "geometry/mesh_primitives.h"
#include "geometry/register_classes.h"
#include "modelling/register_classes.h"
#include "scene/full_ks.h"
#include "scene/shape.h"
#include "support/near.h"
#include "support/recording_port.h"
#include "support/records.h"

namespace {

// Holds a projector, its frame and a cylinder of height 1 that belongs to a shape. The members are
// made through the framework before the constructor's body runs, so the body can already connect
// them.
class TextureProjectorTest : public testing::Test {
protected:
    TextureProjectorTest() {
        RegisterGeometryClasses(framework.factory);
        RegisterModellingClasses(framework.factory);
        shape->SetKS(framework.Make<CZFullKS>());
        shape->SetGeometry(cylinder);
        // With a height of 1 around the origin, y + 0.5 runs from 0 to 1, which is the v that the
        // tests expect.
        cylinder->SetParamFloat(kZParamCylinderHeight, 0, 1);
        // The projector leaves a mesh without coordinates alone, so the cylinder needs some before
        // the first update.
        cylinder->SetUVMode(kZUVPerVertex);
    }

    // Checks that u and v of every triangle's corners follow the expected rule up to whole turns, and that no
    // triangle spans more than a third of the picture.
    template <class GetExpected>
    void ExpectUVs(CZMeshSurface* mesh, GetExpected getExpected) {
        CZGeometryAccess access(mesh, kZGeomReadUVs | kZGeomReadPositions | kZGeomReadTopology);
        for (int triangle = 0; triangle < mesh->GetTriangleCount(); ++triangle) {
            int vertices[3];
            mesh->GetTriangleVertices(triangle, vertices);
            float low = 1e9f, high = -1e9f;
            for (int k = 0; k < 3; ++k) {
                // Coordinates are looked up by render index but positions by vertex, because a
                // vertex on the seam has one position and two values of u.
                const CZVector2 uv = *mesh->GetRenderUV(int(mesh->GetRenderIndices()[triangle * 3 + k]));
                const CZVector2 expected = getExpected(mesh->GetPosition(vertices[k]));
                // The remainder drops whole turns: with a turn of 1, a u of 1 where 0 is expected
                // leaves a difference of 0.
                EXPECT_NEAR(std::remainder(uv.x - expected.x, turn), 0, 1e-5) << triangle;
                EXPECT_NEAR(uv.y, expected.y, 1e-5);
                low = std::min(low, uv.x);
                high = std::max(high, uv.x);
            }
            // Whole turns are ignored above, so this check is what finds a triangle that runs
            // across the seam unsplit. Its corners at 0.95 and 0.05 would span 0.9 of the picture.
            EXPECT_LT(high - low, turn / 3);
        }
    }

    float turn = 1;  // the change of u in a whole turn
    // Must stay above the pointers, since members are initialized in the order of declaration and
    // the ones below are made by it.
    CZFrameworkStub framework;
    CZShape* shape = framework.Make<CZShape>();
    CZMeshCylinder* cylinder = framework.Make<CZMeshCylinder>();
    CZFullKS* frame = framework.Make<CZFullKS>();
    CZTextureProjector* projector = framework.Make<CZTextureProjector>();
};

TEST_F(TextureProjectorTest, WrapsAPictureOnceAround) {
    projector->SetTarget(frame, cylinder, kZProjectCylinder);
    // Capturing this lets the rule follow later changes of turn. A point straight along +z has
    // angle 0 and gets u = 0.5, so the seam lies along -z, where the angle jumps between half a
    // turn and minus half a turn.
    const auto getExpected = [this](const CZVector3& p) {
        return CZVector2((std::atan2(p.x, p.z) / 6.2831853f + 0.5f) * turn, p.y + 0.5f);
    };
    EXPECT_EQ(projector->Update(), kZDone);
    // The mesh started with one pair per vertex, and the update had to switch it to seams to give
    // the vertices there two.
    EXPECT_EQ(cylinder->GetUVMode(), kZUVSeams);
    EXPECT_TRUE(cylinder->IsFrozen());
    ExpectUVs(cylinder, getExpected);

    // The expected rule and the projector's scale have to change together: u now runs from 0 to 2
    // in a turn while v stays as it was.
    turn = 2;
    projector->SetParamVct2(kZParamProjectorScale, 0, {2, 1});
    EXPECT_EQ(projector->Update(), kZDone);
    ExpectUVs(cylinder, getExpected);

    // An update without changes does nothing.
    const int counter = cylinder->GetUVChangeCount();
    EXPECT_EQ(projector->Update(), kZDone);
    EXPECT_EQ(cylinder->GetUVChangeCount(), counter);
}

TEST_F(TextureProjectorTest, SplitsNothingAwayFromTheSeam) {
    auto* grid = framework.Make<CZMeshGrid>();
    grid->SetUVMode(kZUVPerVertex);
    projector->SetTarget(frame, grid, kZProjectCylinder);
    // Moved only after SetTarget, which fits the frame itself. Seen from z = -20, the grid lies in
    // the direction of +z, opposite the seam, so no vertex needs a second pair.
    frame->SetPosition({0, 0, -20});
    frame->SetScale({1, 1, 1});
    projector->Update();
    EXPECT_EQ(grid->GetUVMode(), kZUVPerVertex);
}

TEST_F(TextureProjectorTest, FitsThePlaneToTheLongestSides) {
    struct Case {
        CZVector3 size, scale, angles;
    };
    // The scale is a tenth of the two longest sides, and the frame turns to face them. For 1 x 2 x
    // 3, a quarter turn around y lays the picture's x along the side of 3, giving 0.3 and 0.2.
    for (const Case& c : {Case{{3, 2, 1}, {0.3f, 0.2f, 1}, {0, 0, 0}},
                          {{1, 2, 3}, {0.3f, 0.2f, 1}, {0, 1.5707964f, 0}},
                          {{2, 1, 3}, {0.2f, 0.3f, 1}, {1.5707964f, 0, 0}}}) {
        auto* cube = framework.Make<CZMeshCube>();
        // Relies on the ids of the three sizes following each other in the order x, y, z.
        for (int axis = 0; axis < 3; ++axis) cube->SetParamFloat(kZParamCubeSizeX + axis, 0, c.size[axis]);
        cube->SetUVMode(kZUVPerVertex);
        auto* state = framework.Make<CZFullKS>();
        auto* planar = framework.Make<CZTextureProjector>();
        planar->SetTarget(state, cube, kZProjectPlane);
        // Checked before any update, so the fit has to come from SetTarget.
        EXPECT_TRUE(Near(state->GetScale(), c.scale));
        EXPECT_TRUE(Near(state->GetOrientation().GetAngles(), c.angles));

        // The picture covers the largest side from edge to edge.
        planar->Update();
        CZGeometryAccess access(cube, kZGeomReadUVs);
        for (int i = 0; i < 8; ++i) {
            CZVector2 uv;
            cube->GetVertexUV(i, &uv);
            // Holds only if u is 0 or -1, so each of the eight corners lies on the picture's
            // border.
            EXPECT_NEAR(std::abs(uv.x + 0.5f), 0.5f, 1e-5);
            EXPECT_NEAR(std::abs(uv.y + 0.5f), 0.5f, 1e-5);
        }
    }
}

TEST_F(TextureProjectorTest, CoversEachSideOfABox) {
    auto* cube = framework.Make<CZMeshCube>();
    cube->SetUVMode(kZUVPerVertex);
    projector->SetTarget(frame, cube, kZProjectBox);
    projector->Update();
    // Three sides meet in each vertex of the box and each side has its own picture, so one pair
    // per vertex isn't enough.
    EXPECT_EQ(cube->GetUVMode(), kZUVPerCorner);
    CZGeometryAccess access(cube, kZGeomReadUVs | kZGeomReadTopology);
    for (int triangle = 0; triangle < 12; ++triangle) {
        // Rounded pairs go into a set, which drops duplicates. A size of 3 proves that no two
        // corners of the triangle share a corner of the picture.
        std::set<std::pair<long, long>> corners;
        for (int k = 0; k < 3; ++k) {
            const CZVector2* uv = cube->GetRenderUV(int(cube->GetRenderIndices()[triangle * 3 + k]));
            EXPECT_NEAR(uv->x, std::round(uv->x), 1e-5);
            corners.insert({std::lround(uv->x), std::lround(uv->y)});
        }
        EXPECT_EQ(corners.size(), 3u) << "three different corners of the picture";
    }
}

TEST_F(TextureProjectorTest, FollowsItsGizmo) {
    CZRecordingPort port;
    CZCameraOptions options;
    shape->GetKS()->SetPosition({10, 0, 0});
    shape->GetKS()->SetScale({2, 2, 2});
    projector->SetTarget(frame, cylinder, kZProjectCylinder);
    projector->DrawGizmo(options, &port);
    EXPECT_TRUE(port.primitives.empty()) << "only views of an editor show it";
    options.inTimeline = true;
    projector->DrawGizmo(options, &port);
    ASSERT_EQ(port.primitives.size(), 1u);
    EXPECT_EQ(port.GetMatrixDepth(), 1);
    // The gizmo surrounds the cylinder, whose radius is 2 here, at the position of the shape.
    for (const CZVector3& point : port.primitives[0].placed)
        EXPECT_NEAR((point - CZVector3(10, point.y, 0)).Length(), 2.4f, 1e-4);

    // The gizmo's state is in world space, so it includes the shape's position.
    CZFullKS* gizmo = projector->GetGizmoKS();
    EXPECT_TRUE(Near(gizmo->GetPosition(), CZVector3(10, 0, 0)));
    // Moving it by 4 in the world is a move by 2 for the frame, because the shape is scaled by 2.
    // The update carries the change back to the frame and projects again.
    gizmo->SetPosition({10, 4, 0});
    const int counter = cylinder->GetUVChangeCount();
    projector->Update();
    EXPECT_TRUE(Near(frame->GetPosition(), CZVector3(0, 2, 0)));
    EXPECT_TRUE(Near(frame->GetScale(), CZVector3(2.4f, 1, 2.4f)));
    EXPECT_NE(cylinder->GetUVChangeCount(), counter);
    EXPECT_NEAR(projector->GetGizmoBox().GetSize().y, 1, 1e-6);
}

TEST_F(TextureProjectorTest, LeavesItsCoordinatesBehind) {
    auto* cube = framework.Make<CZMeshCube>();
    cube->SetUVMode(kZUVPerVertex);
    projector->SetTarget(frame, cube, kZProjectPlane);
    framework.ActivateProcessor(projector);
    projector->Update();
    EXPECT_FALSE(cube->HasOwnUVs());
    // While the projector is active, the mesh doesn't count the coordinates as its own.
    // Deactivating hands them over, so the mesh keeps its picture.
    framework.DeactivateProcessor(projector);
    EXPECT_TRUE(cube->HasOwnUVs());
    EXPECT_TRUE(cube->IsFrozen());

    // A reset must give up the frame and also take the projector off the mesh's list of drivers.
    projector->Reset();
    EXPECT_EQ(frame->GetOwnerCount(), 0);
    EXPECT_EQ(cube->GetDrivers().GetCount(), 0);
}

TEST_F(TextureProjectorTest, IgnoresMeshesWithoutCoordinates) {
    auto* cube = framework.Make<CZMeshCube>();
    projector->SetTarget(frame, cube, kZProjectPlane);
    EXPECT_EQ(projector->Update(), kZDone);
    EXPECT_EQ(cube->GetUVMode(), kZUVNone);
}

TEST_F(TextureProjectorTest, TravelsInAStream) {
    projector->SetTarget(frame, cylinder, kZProjectCylinder);
    projector->SetParamVct2(kZParamProjectorScale, 0, {2, 3});
    projector->SetParamBool(kZParamProjectorShowGizmo, false);
    // The stream refers to the frame and the mesh by address, so both need one before the chunk is
    // written.
    framework.AssignAddress(frame, 1);
    framework.AssignAddress(cylinder, 2);
    FileOStream written;
    ASSERT_EQ(projector->WriteChunk(written), kZDone);
    int status = 0;
    auto* copy = ReadCopy<CZTextureProjector>(&framework, written, &status);
    EXPECT_EQ(status, kZDone);
    EXPECT_EQ(copy->GetTargetGeometry(), cylinder);
    EXPECT_EQ(copy->GetParamLong(kZParamProjectorMode, 0), kZProjectCylinder);
    EXPECT_FALSE(copy->GetParamBool(kZParamProcessorShowGizmo));
    // The original and the copy now own the same frame.
    EXPECT_EQ(frame->GetOwnerCount(), 2);
    // Without addresses the references in the stream lead nowhere, and the read has to report
    // that.
    framework.ForgetAddresses();
    ReadCopy<CZTextureProjector>(&framework, written, &status);
    EXPECT_EQ(status, kZBadStream);
}

}  // namespace
