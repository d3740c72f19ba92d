/*
 * Compares ray queries on a mesh that has a k-d tree with a plain loop over its triangles, and
 * does the same for a tree over whole objects. The mesh tests build a tree, trace a set of rays,
 * drop the tree with its settings and trace the same rays again, so that the loop supplies the
 * expected answers. Other tests check the size of the tree, its removal when vertices move and its
 * return at the next ray. The scene tests place shapes in a stub framework and build one tree over
 * them.
 */
#include "geometry/kd_tree.h"

#include <gtest/gtest.h>
#include <limits>
#include <random>
#include <vector>

#include "core/hit_differentials.h"
#include "core/rt_ray.h"
#include "geometry/mesh_primitives.h"
#include "material/material.h"
#include "scene/full_ks.h"
#include "scene/ray_objects.h"
#include "scene/shape.h"
#include "support/allocation_counter.h"
#include "support/framework_stub.h"

namespace {

constexpr unsigned kForRays = kZGeomReadPositions | kZGeomReadFaceNormals | kZGeomReadRenderVertices;
const CZKdTreeParams kParams;

// The seed is fixed, so each new instance repeats the same sequence and a failing ray can be found
// again by its number.
class Random {
public:
    float operator()(float low, float high) { return std::uniform_real_distribution(low, high)(m_engine); }
    CZVector3 Point(float reach) {
        return {(*this)(-reach, reach), (*this)(-reach, reach), (*this)(-reach, reach)};
    }

private:
    std::mt19937 m_engine{7};
};

// Room is reserved for every triangle of the mesh, since buffers that are too small give no tree.
// The buffers end with this call, while the tree stays in use.
void BuildTree(CZMeshSurface* mesh) {
    CZKdTreeBuildBuffers buffers;
    buffers.Reserve(mesh->GetTriangleCount(), 0);
    mesh->PrepareKdTree(true, &kParams, &buffers);
}

// Builds triangles that share no vertices.
void BuildTriangles(CZMeshSurface* mesh, const std::vector<CZVector3>& corners) {
    // The write access lasts until the function returns. Callers open their own read access after
    // that.
    CZGeometryAccess access(mesh, kZGeomWritePositions | kZGeomWriteTopology);
    const int count = int(corners.size());
    mesh->InsertVertices(count, 0);
    for (int i = 0; i < count; i++) mesh->SetVertexPosition(i, corners[i]);
    mesh->BeginTopology(count / 3);
    for (int i = 0; i < count; i += 3) {
        const int triangle[3] = {i, i + 1, i + 2};
        mesh->AddTriangle(triangle, false);
    }
    mesh->EndTopology();
}

// Builds a field of squares with random heights between 0 and the given one.
void BuildField(CZMeshSurface* mesh, int n, const CZVector3& origin, float height) {
    Random random;
    CZGeometryAccess access(mesh, kZGeomWritePositions | kZGeomWriteTopology);
    mesh->InsertVertices((n + 1) * (n + 1), 0);
    // Vertices are numbered row by row, n + 1 to a row and 0.1 apart. With n = 16 there are 289 of
    // them, and the field is 1.6 wide.
    for (int i = 0; i < (n + 1) * (n + 1); i++)
        mesh->SetVertexPosition(
            i, origin + CZVector3(0.1f * float(i % (n + 1)), 0.1f * float(i / (n + 1)), random(0, height)));
    mesh->BeginTopology(n * n * 2);
    for (int i = 0; i < n * n; i++) {
        // Finds the first corner of square i. A row has one more vertex than squares, so with n =
        // 16 square 17 is in row 1, column 1 and starts at vertex 18. Its corners are 18, 19, 36
        // and 35.
        const int c = i / n * (n + 1) + i % n;
        const int corners[4] = {c, c + 1, c + n + 2, c + n + 1};
        mesh->AddQuad(corners, false, true);
    }
    mesh->EndTopology();
}

struct Answer {
    bool found;
    bool occluded;
    float distance;
    CZRTPixelHit hit;
};

std::vector<Answer> Ask(CZMeshSurface* mesh, const std::vector<CZRTRay>& rays) {
    CZKdTreeTraversalState state;
    std::vector<Answer> answers;
    for (const CZRTRay& ray : rays) {
        // Each query gets its own copy, because a hit shortens hitDistance, and the shadow query
        // would then start with the shorter ray.
        CZRTRay closest = ray, any = ray;
        Answer answer;
        answer.found = mesh->IntersectRay(&closest, &answer.hit, &state);
        answer.occluded = mesh->IntersectShadowRay(&any, &state);
        answer.distance = closest.hitDistance;
        answers.push_back(answer);
    }
    return answers;
}

// Traces the rays with the tree of the mesh, and then without.
void AskBothWays(CZMeshSurface* mesh, const std::vector<CZRTRay>& rays, std::vector<Answer>* withTree,
                 std::vector<Answer>* without) {
    // ASSERT_TRUE returns from the function when it fails, which GoogleTest allows only in
    // functions without a result. That is why the answers go out through pointers.
    ASSERT_TRUE(mesh->GetKdTree());
    *withTree = Ask(mesh, rays);
    // The settings have to go too. A mesh that still has them builds a new tree at its next ray,
    // and the second run would compare the tree with itself.
    mesh->ReleaseKdTreeSettings();
    *without = Ask(mesh, rays);
}

}  // namespace

TEST(KdTree, FindsWhatTheLoopFindsInPlacedMeshes) {
    // The first place is left as it is constructed. The second is turned, moved and stretched
    // unevenly, and the third is mirrored by its one negative scale factor.
    CZFullKS places[3];
    const CZOrientation turn = CZOrientation::FromAngles({0.4f, 1.1f, -2});
    places[1].SetOrientation(turn);
    places[1].SetScale({4, 0.5f, 1.5f});
    places[1].SetPosition({3, -20, 8});
    places[2].SetOrientation(turn);
    places[2].SetScale({-2, 2, 2});

    CZMeshSphere sphere;
    CZMeshCylinder cylinder;
    Random random;
    for (CZMeshSurface* mesh : std::initializer_list<CZMeshSurface*>{&sphere, &cylinder}) {
        mesh->SetUVMode(kZUVPerVertex);
        for (const CZFullKS& place : places) {
            for (int sideMode : {kZSideBoth, kZSideFront, kZSideBack}) {
                mesh->SetParamBool(kZParamSurfaceSingleSided, true);
                CZGeometryAccess access(mesh, kForRays);
                BuildTree(mesh);

                // The rays go through the mesh or past it. Some begin inside, some end early, some begin
                // late.
                std::vector<CZRTRay> rays(400);
                // Every fourth ray starts within 0.4 of the centre on each axis. Of five rays, one
                // is cut off at 0.8 and one ignores what is nearer than 0.9. As 4 and 5 share no
                // factor, all combinations occur.
                for (size_t i = 0; i < rays.size(); i++) {
                    CZVector3 from, to;
                    place.TransformPoint(random.Point(i % 4 ? 3 : 0.4f), &from);
                    place.TransformPoint(random.Point(0.7f), &to);
                    CZRTRay world;
                    world.Aim(from, to - from);
                    // hitDistance starts at the far limit and shrinks with each nearer hit, so
                    // both have to be set.
                    if (i % 5 == 0) world.farLimit = world.hitDistance = 0.8f;
                    if (i % 5 == 1) world.nearLimit = 0.9f;
                    place.RayToLocal(world, &rays[i]);
                    // The side is set on the local ray, after the conversion has filled it. The
                    // world ray was never given one.
                    rays[i].sideMode = sideMode;
                }

                std::vector<Answer> withTree, without;
                AskBothWays(mesh, rays, &withTree, &without);
                int found = 0;
                for (size_t i = 0; i < rays.size(); i++) {
                    SCOPED_TRACE(i);
                    const Answer &a = withTree[i], &b = without[i];
                    ASSERT_EQ(a.found, b.found);
                    // The shadow query may stop at any hit, but it has to agree with the loop on
                    // whether there is one.
                    ASSERT_EQ(a.occluded, b.found);
                    if (!b.found) continue;
                    found++;
                    ASSERT_EQ(a.distance, b.distance);
                    // The triangle numbers aren't compared, only what a pick reads from the two
                    // hits.
                    CZHitAttributes seen, expected;
                    mesh->GetPickAttributes(a.hit, &rays[i], true, false, &const_cast<CZFullKS&>(place),
                                            &seen);
                    mesh->GetPickAttributes(b.hit, &rays[i], true, false, &const_cast<CZFullKS&>(place),
                                            &expected);
                    ASSERT_TRUE(seen.position.Equals(expected.position));
                    ASSERT_TRUE(seen.normal.Equals(expected.normal));
                    ASSERT_EQ(seen.u, expected.u);
                    ASSERT_EQ(seen.v, expected.v);
                }
                // Both outcomes have to be common among the 400 rays. If nearly all of them hit or
                // missed, equal answers would prove little.
                EXPECT_GT(found, 50);
                EXPECT_LT(found, 390);
            }
        }
    }
}

// A regular mesh is split along its vertices, where rays are easily lost.
TEST(KdTree, LetsNoRaySlipThroughSharedEdges) {
    struct Case {
        CZVector3 origin;
        float height;
    };
    // The third field lies far from the origin, where floats are coarser: near 1000 they are about
    // 0.00006 apart, against squares 0.1 wide.
    for (const Case& c : {Case{{0, 0, 0}, 0}, Case{{0, 0, 0}, 0.3f}, Case{{1000, -200, 5}, 0}}) {
        CZMeshSurface mesh;
        BuildField(&mesh, 16, c.origin, c.height);
        CZGeometryAccess access(&mesh, kForRays);
        BuildTree(&mesh);

        Random random;
        std::vector<CZRTRay> rays;
        // Each vertex gives eight rays: four to the vertex itself and four to the point halfway to
        // the next vertex, which within a row lies on an edge. The index wraps so that the last
        // vertex has a partner too.
        for (int v = 0; v < mesh.GetVertexCount(); v++) {
            const CZVector3 vertex = mesh.GetPosition(v), up{0, 0, 3};
            const CZVector3 beside = mesh.GetPosition((v + 1) % mesh.GetVertexCount());
            for (const CZVector3& target : {vertex, (vertex + beside) * 0.5f}) {
                // The first ray falls straight down and can run inside a splitting plane for its
                // whole length. The second leans along y only, and so stays in a plane of constant
                // x.
                for (const CZVector3& from : {target + up, target + up + CZVector3(0, 1, 0),
                                              target + up + random.Point(2), target + up + random.Point(2)}) {
                    rays.emplace_back();
                    rays.back().Aim(from, target - from);
                }
            }
        }
        std::vector<Answer> withTree, without;
        AskBothWays(&mesh, rays, &withTree, &without);
        for (size_t i = 0; i < rays.size(); i++) {
            // A target on the rim of the field may be missed, so the loop decides what is
            // expected.
            ASSERT_EQ(withTree[i].found, without[i].found) << i;
            if (without[i].found) {
                // Triangles that share an edge can give slightly different distances for the same
                // point, and either may be the one reported.
                ASSERT_NEAR(withTree[i].distance, without[i].distance, 1e-4) << i;
            }
        }
    }
}

TEST(KdTree, TakesMeshesOfAnyShape) {
    const float nan = std::numeric_limits<float>::quiet_NaN(), huge = 3e38f;
    const std::vector<CZVector3> flat = {{0, 0, 0}, {1, 0, 0}, {0, 1, 0}};
    // The triangles of the pile are all identical, so no plane can separate them. Those of the row
    // stand side by side in the plane x = 0.5, and their common box has no thickness. The spoilt
    // ones are stacked along z before some get bad corners.
    std::vector<CZVector3> pile, row, spoilt;
    for (int i = 0; i < 40; i++) {
        for (const CZVector3& corner : flat) {
            pile.push_back(corner);
            row.push_back({0.5f, corner.x + float(i), corner.y});
            spoilt.push_back(corner + CZVector3(0, 0, float(i)));
        }
    }
    // Three corners make a triangle, so this spoils one corner of triangle 1, the next line one of
    // triangle 3, and the huge values two of triangle 4. The height of that one, 6e38, is more
    // than a float can hold and becomes infinite.
    spoilt[4].x = nan;
    spoilt[9] = {nan, nan, nan};
    spoilt[13].y = huge;
    spoilt[14].y = -huge;
    // The corners of these triangles are all in one point, or on one line.
    for (int i = 30; i < 33; i++) spoilt[i] = {0.2f, 0.2f, 2};
    for (int i = 33; i < 36; i++) spoilt[i] = {0.2f, 0.2f, float(i)};

    for (const std::vector<CZVector3>& corners : {pile, row, spoilt}) {
        CZMeshSurface mesh;
        BuildTriangles(&mesh, corners);
        mesh.SetParamBool(kZParamSurfaceSingleSided, false);
        CZGeometryAccess access(&mesh, kForRays);
        BuildTree(&mesh);

        Random random;
        std::vector<CZRTRay> rays(300);
        for (size_t i = 0; i < rays.size(); i++) {
            const CZVector3 from{random(-1, 1), random(-1, 2), random(-2, 5)};
            const CZVector3 axes[] = {{1, 0, 0}, {0, -1, 0}, {0, 0, 1}, {0, 0, -1}};
            // Odd rays follow the four axes in turn: ray 1 takes the first, ray 3 the second, and
            // ray 9 the first again. Two components of their direction are zero, which is a
            // special case wherever a distance is divided by the direction.
            rays[i].Aim(from, i % 2 ? axes[i / 2 % 4] : CZVector3(random(0, 1), random(0, 1), 1) - from);
        }
        std::vector<Answer> withTree, without;
        AskBothWays(&mesh, rays, &withTree, &without);
        int found = 0;
        for (size_t i = 0; i < rays.size(); i++) {
            found += without[i].found;
            EXPECT_EQ(withTree[i].found, without[i].found) << i;
            // Misses are compared as well. A NaN differs even from itself, so a distance that
            // became NaN in both runs would still fail.
            EXPECT_EQ(withTree[i].distance, without[i].distance) << i;
        }
        EXPECT_GT(found, 10);
    }
}

// A detailed mesh may be modelled in large units, and scaled where it is used.
TEST(KdTree, FindsTinyTriangles) {
    // Such a triangle has an area of 5e-9. A fixed threshold meant to skip triangles without area
    // could easily drop it.
    constexpr float kSize = 1e-4f;
    std::vector<CZVector3> corners;
    std::vector<CZRTRay> rays(20);
    for (size_t i = 0; i < rays.size(); i++) {
        const CZVector3 corner(kSize * float(i), 0, 0);
        for (const CZVector3& side : {CZVector3(), CZVector3(kSize, 0, 0), CZVector3(0, kSize, 0)})
            corners.push_back(corner + side);
        // The ray meets the triangle well inside: the two offsets add up to half of kSize, and the
        // slanted edge is where they add up to kSize.
        rays[i].Aim(corner + CZVector3(kSize / 4, kSize / 4, 1), {0, 0, -1});
    }
    CZMeshSurface mesh;
    BuildTriangles(&mesh, corners);
    CZGeometryAccess access(&mesh, kForRays);
    BuildTree(&mesh);
    std::vector<Answer> withTree, without;
    AskBothWays(&mesh, rays, &withTree, &without);
    // Equal answers aren't enough here, because the tree and the loop could both lose the
    // triangle.
    for (size_t i = 0; i < rays.size(); i++) EXPECT_TRUE(withTree[i].found && without[i].found) << i;
}

// A drawing has many large triangles in one plane. If they were copied to all leaves that they reach, they
// would fill the memory.
TEST(KdTree, StaysSmallWhereTrianglesOverlap) {
    // Each triangle covers 800 square units and all of them lie within 140 by 140, so an average
    // point is under about 120 triangles.
    constexpr int kCount = 3000;
    Random random;
    std::vector<CZVector3> corners;
    for (int i = 0; i < kCount; i++) {
        const CZVector3 corner{random(0, 100), random(0, 100), 0};
        for (const CZVector3& way : {CZVector3(0, 0, 0), CZVector3(40, 0, 0), CZVector3(0, 40, 0)})
            corners.push_back(corner + way);
    }
    CZMeshSurface mesh;
    BuildTriangles(&mesh, corners);
    CZGeometryAccess access(&mesh, kForRays);
    BuildTree(&mesh);
    const CZKdTreeBuildStats& stats = mesh.GetKdTree()->GetBuildStats();
    int64_t entries = 0;
    // leafSizes[n] is the number of leaves with n triangles. Two leaves with one triangle and
    // three with two would add up to 8 entries.
    for (size_t size = 0; size < stats.leafSizes.size(); size++)
        entries += int64_t(size) * stats.leafSizes[size];
    EXPECT_LE(entries, 20 * kCount);
}

TEST(KdTree, IsBuiltWhereItPaysAndIsGoneWhenTheMeshMoves) {
    CZMeshSurface field;
    BuildField(&field, 40, {0, 0, 0}, 0.1f);
    {
        CZGeometryAccess access(&field, kForRays);
        BuildTree(&field);
        // In a good tree, a ray only tests a few triangles.
        const CZKdTree& tree = *field.GetKdTree();
        const CZKdTreeBuildStats& stats = tree.GetBuildStats();
        EXPECT_EQ(stats.treeCount, 1);
        // Each interior node has two children, so a single tree has one leaf more than it has
        // interior nodes.
        EXPECT_EQ(stats.leaves, stats.interiorNodes + 1);
        EXPECT_EQ(stats.maxDepth, tree.GetDepth());
        EXPECT_LE(tree.GetDepth(), 15);
        EXPECT_GT(stats.leaves, 1000);
        // The last index is the size of the largest leaf, so no leaf holds more than 18 of the
        // 3200 triangles.
        EXPECT_LT(stats.leafSizes.size(), 20u);

        // Tracing a ray allocates no memory.
        CZRTRay ray;
        // The ray comes in at a slant. It sinks to 0.1, the greatest height of the field, at x = y
        // = 1, and would reach 0 at about 1.22.
        ray.Aim({-1, -1, 1}, {2, 2, -0.9f});
        CZKdTreeTraversalState state;
        CZRTPixelHit hit;
        // The counter starts after the state and the hit exist, so it sees only what the query
        // allocates.
        AllocationCounter counter;
        EXPECT_TRUE(field.IntersectRay(&ray, &hit, &state));
        EXPECT_EQ(counter.GetCount(), 0);
        EXPECT_LT(state.stats.otherRays.leaves, 100);
    }
    {
        // The block ends the write access before the field is read again.
        CZGeometryAccess access(&field, kZGeomWritePositions);
        for (int v = 0; v < field.GetVertexCount(); v++) field.GetPositions()[v].z += 5;
    }
    CZGeometryAccess access(&field, kForRays);
    CZRTRay ray;
    ray.Aim({2.03f, 2.01f, 10}, {0, 0, -1});
    CZRTPixelHit hit;
    // This has to be checked before the next ray, which builds the tree anew.
    EXPECT_FALSE(field.GetKdTree());
    EXPECT_TRUE(field.IntersectRay(&ray, &hit));
    // The surface now lies between 5 and 5.1, so a ray from height 10 travels between 4.9 and 5.
    EXPECT_NEAR(ray.hitDistance, 4.95f, 0.051f);
    EXPECT_TRUE(field.GetKdTree());

    // Buffers that are too small build no tree, but rays still hit the mesh.
    field.ReleaseKdTree();
    CZKdTreeBuildBuffers small;
    small.Reserve(100, 0);
    field.PrepareKdTree(true, &kParams, &small);
    EXPECT_FALSE(field.GetKdTree());
    CZKdTreeTraversalState state;
    // The last hit left hitDistance at the surface. Without the reset, the shadow ray would end
    // just where it should be stopped.
    ray.hitDistance = ray.farLimit;
    EXPECT_TRUE(field.IntersectShadowRay(&ray, &state));
}

// The parameters from the last preparation may no longer exist when the mesh builds its next tree.
TEST(KdTree, IsRebuiltWithoutWhoeverPreparedTheMesh) {
    CZMeshSurface field;
    BuildField(&field, 8, {0, 0, 0}, 0);
    CZKdTreeParams params;
    field.PrepareKdTree(false, &params, nullptr);
    // The change comes after the call. A mesh that had kept the pointer would now want a million
    // triangles, and its 128 would get no tree.
    params.minPrimsPerTree = 1000000;

    CZGeometryAccess access(&field, kForRays);
    CZRTRay ray;
    ray.Aim({0.33f, 0.31f, 1}, {0, 0, -1});
    CZRTPixelHit hit;
    EXPECT_TRUE(field.IntersectRay(&ray, &hit));
    EXPECT_TRUE(field.GetKdTree());
}

// ---- The scene tree

namespace {

// Holds a small world and the tree over its objects. The framework is declared first, because
// m_world is initialised from it and members are constructed in the order of their declaration.
class SceneTreeTest : public testing::Test {
protected:
    CZFrameworkStub m_framework;
    int m_world = m_framework.AddWorld();
    std::vector<CZObject*> m_objects;
    CZKdTree m_tree;
    CZKdTreeTraversalState m_state;

    CZShape* AddShape(CZMeshSurface* mesh, const CZVector3& position) {
        auto* shape = m_framework.Make<CZShape>();
        shape->SetKSAndGeometry(m_framework.Make<CZFullKS>(), mesh);
        shape->GetKS()->SetPosition(position);
        m_framework.AddObjectToWorld(shape, m_world);
        // The position in this list is the number that a hit reports as its shape.
        m_objects.push_back(shape);
        return shape;
    }

    // Call this after the last AddShape, since the tree covers the objects that are in the list at
    // that moment. A minimum of one object per tree lets even the smallest scenes have one.
    int BuildTree() {
        const int count = int(m_objects.size());
        CZKdTreeParams params;
        params.maxDepth = 12;
        params.minPrimsPerTree = 1;
        params.minPrimsPerLeaf = 0;
        params.maxBadSplits = 2;
        params.traversalCost = 10;
        params.intersectionCost = 20;
        CZKdTreeBuildBuffers buffers;
        buffers.Reserve(count, int(params.maxDepth));
        return m_tree.BuildOverObjects(ZGetRayObjects(m_objects.data(), count), params, &buffers);
    }
};

}  // namespace

TEST_F(SceneTreeTest, FindsTheClosestObject) {
    auto* cube = m_framework.Make<CZMeshCube>();
    auto* sphere = m_framework.Make<CZMeshSphere>();
    // Only the sphere is prepared with a tree of its own, so the scene tree meets both kinds of
    // mesh. The fixture's BuildTree hides the function for meshes, which therefore needs the
    // leading colons.
    CZGeometryAccess cubeAccess(cube, kForRays), sphereAccess(sphere, kForRays);
    ::BuildTree(sphere);
    Random random;
    for (int i = 0; i < 60; i++) {
        CZFullKS* place =
            AddShape(i % 2 ? static_cast<CZMeshSurface*>(cube) : sphere, random.Point(8))->GetKS();
        place->SetOrientation(CZOrientation::FromAngles({random(-3, 3), random(-1, 1), random(-3, 3)}));
        // The y factor is negative for every object, so all are mirrored. The rays accept front
        // faces only, and would show it if mirroring swapped the sides.
        place->SetScale({random(0.5f, 2), random(-2, -0.5f), random(0.5f, 2)});
    }
    EXPECT_GT(BuildTree(), 20);

    int found = 0;
    for (int i = 0; i < 1000; i++) {
        CZRTRay ray;
        ray.Aim(random.Point(10), random.Point(1));
        ray.sideMode = kZSideFront;
        float closest = FLT_MAX;
        int expected = -1;
        // The expected answer comes from asking every object in its own space. The closest
        // distance passes from one local ray to the next without conversion, which works only if
        // distances mean the same in all these spaces.
        for (size_t k = 0; k < m_objects.size(); k++) {
            CZRTRay local;
            m_objects[k]->GetKS()->RayToLocal(ray, &local);
            local.sideMode = ray.sideMode;
            // Set after RayToLocal, which fills the ray. A later object then counts only if it is
            // nearer than the best so far.
            local.hitDistance = closest;
            CZRTPixelHit hit;
            auto* mesh = static_cast<CZMeshSurface*>(static_cast<CZShape*>(m_objects[k])->GetGeometry());
            if (!mesh->IntersectRay(&local, &hit, &m_state)) continue;
            closest = local.hitDistance;
            expected = int(k);
        }
        CZRTPixelHit hit;
        ASSERT_EQ(m_tree.IntersectObjects(&ray, false, &m_state, &hit), expected >= 0);
        // A miss has to report -1, the value that expected keeps when no object is hit.
        ASSERT_EQ(hit.shape, expected);
        ASSERT_EQ(ray.hitDistance, closest);
        found += expected >= 0;
    }
    EXPECT_GT(found, 200);
}

TEST_F(SceneTreeTest, OnlyWhatCastsShadowsOccludes) {
    auto* cube = m_framework.Make<CZMeshCube>();
    CZGeometryAccess access(cube, kForRays);
    // The ghost is object 0, the glass 1, the solid cube 2 and the empty mesh 3. The ray passes
    // through the three cubes in that order.
    CZShape* ghost = AddShape(cube, {0, 0, 2});
    CZShape* glass = AddShape(cube, {0, 0, 4});
    AddShape(cube, {0, 0, 6});
    ghost->SetFlag(kZObjectRenderFlag, false);
    auto* material = m_framework.Make<CZMaterial>();
    material->SetTransmission(0.6f);
    glass->SetMaterial(material);
    auto* empty = AddShape(m_framework.Make<CZMeshSurface>(), {0, 0, 1});
    empty->SetKS(m_framework.Make<CZFullKS>());
    BuildTree();

    CZRTRay ray;
    ray.Aim({0.1f, 0.2f, 0}, {0, 0, 1});
    CZRTRay closest = ray, solid = ray, any = ray;
    CZRTPixelHit hit;
    EXPECT_TRUE(m_tree.IntersectObjects(&closest, false, &m_state, &hit));
    // The plain search finds even the ghost, whose render flag is off. Its front face is half a
    // unit before its centre, at 2 - 0.5 = 1.5.
    EXPECT_EQ(hit.shape, 0);
    EXPECT_FLOAT_EQ(closest.hitDistance, 1.5f);
    EXPECT_TRUE(m_tree.IntersectObjects(&solid, true, &m_state, &hit));
    // With true, the search passes the ghost and the glass and stops at the front of the solid
    // cube, at 6 - 0.5 = 5.5.
    EXPECT_EQ(hit.shape, 2);
    EXPECT_FLOAT_EQ(solid.hitDistance, 5.5f);

    // The result names the object in the way, so that the next ray can test it first.
    CZRTPixelHit occluder;
    EXPECT_TRUE(m_tree.OccludedByObjects(&any, -1, &m_state, &occluder));
    EXPECT_EQ(occluder.shape, 2);
    EXPECT_GE(occluder.primitive, 0);

    // A ray that leaves an object isn't stopped by its origin triangle, nor by front faces of the object.
    ray.originObject = 2;
    ray.originPrimitive = hit.primitive;
    // The limit of 6 lies between the front of the cube at 5.5 and its back at 6.5, so only the
    // front is in reach. With 7, the back face stops the ray.
    ray.farLimit = ray.hitDistance = 6;
    EXPECT_FALSE(m_tree.OccludedByObjects(&ray, 2, &m_state, &occluder));
    ray.farLimit = ray.hitDistance = 7;
    EXPECT_TRUE(m_tree.OccludedByObjects(&ray, 2, &m_state, &occluder));
    EXPECT_FLOAT_EQ(ray.hitDistance, 6.5f);
}
