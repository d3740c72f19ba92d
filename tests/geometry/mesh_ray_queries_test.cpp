/*
 * Casts rays at meshes, describes what they hit, measures areas and finds and copies points of
 * surfaces, against values worked out by hand. An intersection works in the space of the mesh: it
 * shortens the ray's hitDistance and fills a pixel hit, which is then turned into world attributes
 * with a CZFullKS. The casts that are meant to hit run while a CZGeometryAccess holds the geometry
 * open, until the end of its scope.
 */
#include <gtest/gtest.h>

#include "core/hit_differentials.h"
#include "core/rt_ray.h"
#include "geometry/mesh_fixture.h"
#include "geometry/mesh_primitives.h"
#include "scene/full_ks.h"

namespace {

constexpr unsigned kForRays = kZGeomReadPositions | kZGeomReadFaceNormals | kZGeomReadRenderVertices;

CZRTRay MakeRay(const CZVector3& origin, const CZVector3& direction, int sideMode) {
    CZRTRay ray;
    ray.Aim(origin, direction);
    ray.sideMode = sideMode;
    return ray;
}

}  // namespace

TEST(MeshRayQueries, HitTheSideThatTheRayAsksFor) {
    struct Case {
        int sideMode;
        bool singleSided;
        float distance;  // to the first hit of a ray through a box of size 1
    };
    CZMeshCube cube;
    // The box reaches from z = -0.5 to 0.5 and the ray starts at z = 2.5, so it meets the near
    // face after 2 and the far one after 3. On a single-sided box, only the far face shows this
    // ray its back. On a two-sided one, the near face counts as well.
    for (const Case& c : {Case{kZSideFront, true, 2}, Case{kZSideBack, true, 3}, Case{kZSideBoth, true, 2},
                          Case{kZSideBack, false, 2}}) {
        SCOPED_TRACE(testing::Message() << c.sideMode << (c.singleSided ? "" : " two-sided"));
        cube.SetParamBool(kZParamSurfaceSingleSided, c.singleSided);
        CZGeometryAccess access(&cube, kForRays);
        // x and y differ, which keeps the ray off the diagonals of the faces, where two triangles
        // could claim the hit.
        CZRTRay ray = MakeRay({0.1f, 0.2f, 2.5f}, {0, 0, -1}, c.sideMode);
        CZRTPixelHit hit;
        ASSERT_TRUE(cube.IntersectRay(&ray, &hit));
        EXPECT_FLOAT_EQ(ray.hitDistance, c.distance);

        // The ray hits the same triangle when only that is tested. A ray that starts on it doesn't hit it.
        ray.hitDistance = 100;
        EXPECT_TRUE(cube.IntersectRayTriangle(&ray, &hit));
        EXPECT_FLOAT_EQ(ray.hitDistance, c.distance);
        ray.originPrimitive = hit.primitive;
        // The limit is half a unit past the hit, short of the far face when the hit is at 2. The
        // triangle named by originPrimitive is then the only one in reach, so leaving it out gives
        // no shadow. With -1, none is left out.
        ray.hitDistance = c.distance + 0.5f;
        EXPECT_FALSE(cube.IntersectShadowRay(&ray));
        ray.originPrimitive = -1;
        EXPECT_TRUE(cube.IntersectShadowRay(&ray));
    }
    CZRTRay miss = MakeRay({0.1f, 0.2f, 2.5f}, {0, 1, 0}, kZSideBoth);
    EXPECT_FALSE(cube.IntersectShadowRay(&miss));
}

TEST(MeshRayQueries, DescribeHitsInTheWorld) {
    CZMeshSurface mesh;
    BuildMesh(&mesh, {{0, 0, 0}, {1, 0, 0}, {1, 1, 0}, {0, 1, 0}}, {{{0, 1, 2, 3}}});
    mesh.SetUVMode(kZUVPerVertex);
    {
        CZGeometryAccess access(&mesh, kZGeomWriteUVs);
        for (int v = 0; v < 4; v++) mesh.SetVertexUV(v, {mesh.GetPosition(v).x * 2, mesh.GetPosition(v).y});
    }
    // The mesh is turned to face along x, scaled unevenly and moved.
    CZFullKS state;
    state.SetOrientation(CZOrientation::FromAngles({0, 1.5707964f, 0}));
    state.SetScale({4, 3, 2});
    state.SetPosition({10, 0, 0});

    CZGeometryAccess access(&mesh, kForRays);
    CZRTRay ray = MakeRay({0.25f, 0.5f, 1}, {0, 0, -1}, kZSideFront);
    CZRTPixelHit hit;
    ASSERT_TRUE(mesh.IntersectRay(&ray, &hit));
    for (bool pick : {false, true}) {
        CZHitAttributes attributes;
        if (pick)
            mesh.GetPickAttributes(hit, &ray, true, true, &state, &attributes);
        else
            mesh.GetHitAttributes(hit, &ray, true, true, &state, &attributes);
        // In the mesh, the hit is at (0.25, 0.5, 0). Scaling makes it (1, 1.5, 0), the quarter
        // turn takes x to -z and gives (0, 1.5, -1), and the move adds 10 to x.
        EXPECT_TRUE(attributes.position.NearlyEquals({10, 1.5f, -1}, 1e-5f));
        EXPECT_TRUE(attributes.normal.NearlyEquals({1, 0, 0}, 1e-5f));
        EXPECT_TRUE(attributes.geometricNormal.NearlyEquals({1, 0, 0}, 1e-5f));
        EXPECT_NEAR(attributes.tangent.Dot(attributes.normal), 0, 1e-5);
        EXPECT_NEAR(attributes.bitangent.Length(), 1, 1e-5);
        EXPECT_FLOAT_EQ(attributes.u, 0.5f);
        EXPECT_FLOAT_EQ(attributes.v, 0.5f);
        // u grows by 1 over half a unit of x, which scaling by 4 makes 2 and the turn points along
        // -z. v grows by 1 over a unit of y, scaled by 3.
        EXPECT_TRUE(attributes.dPdu.NearlyEquals({0, 0, -2}, 1e-5f));
        EXPECT_TRUE(attributes.dPdv.NearlyEquals({0, 3, 0}, 1e-5f));
    }

    // At the back of a two-sided surface, the normal points to the back.
    mesh.SetParamBool(kZParamSurfaceSingleSided, false);
    ray.direction = {1, 0, 0};  // in the world, this ray hits the back
    CZHitAttributes attributes;
    mesh.GetHitAttributes(hit, &ray, false, false, &state, &attributes);
    EXPECT_TRUE(attributes.normal.NearlyEquals({-1, 0, 0}, 1e-5f));
}

TEST(MeshRayQueries, MeasureAreasInTheWorld) {
    CZMeshSurface mesh;
    BuildMesh(&mesh, {{0, 0, 0}, {1, 0, 0}, {0, 2, 0}, {5, 0, 0}, {6, 0, 0}, {5, 6, 0}},
              {{{0, 1, 2}}, {{3, 4, 5}}});
    CZFullKS state;
    state.SetScale({2, 1, 1});
    CZGeometryAccess access(&mesh, kForRays);
    std::vector<float> table;
    // The areas 1 and 3 become 2 and 6 when x is doubled. The table holds running sums as shares
    // of the total: 2 / 8 = 0.25, then 8 / 8 = 1.
    EXPECT_FLOAT_EQ(mesh.ComputeAreaTable(&state, &table), 8);
    EXPECT_EQ(table, (std::vector<float>{0.25f, 1}));
    // Both triangles face +z, so the area is scaled by the z of the direction: 8 * 0.8 = 6.4. Seen
    // from behind, they count as 0, not as a negative area.
    EXPECT_FLOAT_EQ(mesh.ComputeProjectedArea(&state, {0, 0.6f, 0.8f}), 6.4f);
    EXPECT_FLOAT_EQ(mesh.ComputeProjectedArea(&state, {0, 0, -1}), 0);
}

TEST(MeshSurface, FindsPointsOnItself) {
    CZMeshCube cube;
    CZVector3 location, point, normal;
    cube.FindNearestLocation({0.2f, 3, -0.1f}, &location);
    EXPECT_GE(location.x, 0);
    cube.GetPointAndNormalAtLocation(location, &point, &normal);
    EXPECT_TRUE(point.NearlyEquals({0.2f, 0.5f, -0.1f}, 1e-5f));
    EXPECT_TRUE(normal.NearlyEquals({0, 1, 0}, 1e-5f));
    cube.EvaluatePoint({-1, 0.5f, 0.5f}, &point);
    EXPECT_TRUE(point.IsZero());
    EXPECT_FALSE(cube.IsPlanar(&normal));

    CZMeshSurface empty;
    empty.FindNearestLocation({0, 0, 0}, &location);
    // A negative x marks a location that isn't on any triangle.
    EXPECT_EQ(location.x, -1);
    EXPECT_TRUE(empty.IsPlanar(&normal));
    EXPECT_TRUE(normal.Equals({0, 0, 1}));
}

TEST(MeshSurface, CopiesEverything) {
    CZMeshSphere sphere;
    sphere.SetNormalMode(kZNormalsCrease);
    sphere.SetParamFloat(kZParamSphereRadius, 0, 3);
    // Builds the sphere before it is copied, so that a regeneration count of 0 shows that the copy
    // took over the built data.
    CZGeometryAccess(&sphere, kForRays).Close();
    CZMeshSphere copy;
    copy.CopyFrom(&sphere);
    CZGeometryAccess access(&copy, kForRays);
    EXPECT_EQ(copy.GetTriangleCount(), 264);
    EXPECT_EQ(copy.GetRegenerationCount(), 0);
    EXPECT_TRUE(copy.CheckRenderData());
    EXPECT_EQ(copy.GetNormalMode(), kZNormalsCrease);
    EXPECT_EQ(copy.GetParamFloat(kZParamSphereRadius, 0), 3);
    EXPECT_EQ(copy.GetBoundingBox().max.y, 3);
}
