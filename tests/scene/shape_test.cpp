/*
 * Checks what a shape derives from its geometry, state and material: bounding spheres, vertex
 * counts of the groups around it, and the light it gives off. The fixture builds meshes from plain
 * lists of points and triangles, wraps them in shapes with their own state, and nests those in
 * groups where needed. Most tests then change one input, such as the scale, a vertex, the mesh or
 * the parent, and check that results kept from before are renewed or reused as they should be.
 * Emission values are read after a call of UpdateEmission, which has to be repeated when the mesh
 * has changed.
 */
#include "scene/shape.h"

#include <cmath>
#include <gtest/gtest.h>
#include <random>
#include <vector>

#include "core/hit_differentials.h"
#include "core/scalar.h"
#include "core/status.h"
#include "geometry/mesh_primitives.h"
#include "geometry/mesh_surface.h"
#include "material/material.h"
#include "scene/camera.h"
#include "scene/composite_geometry.h"
#include "scene/composite_object.h"
#include "scene/full_ks.h"
#include "scene/light_source_info.h"
#include "support/framework_stub.h"
#include "support/near.h"

namespace {

class ShapeTest : public testing::Test {
protected:
    CZFrameworkStub m_framework;
    int m_world = m_framework.AddWorld();

    // Each inner list needs three indices, since AddTriangle gets a bare pointer without a length.
    // The list of triangles may be empty, which leaves a mesh of loose points.
    CZMeshSurface* AddMesh(const std::vector<CZVector3>& points,
                           const std::vector<std::vector<int>>& triangles) {
        auto* mesh = m_framework.Make<CZMeshSurface>();
        // Covers all edits below and ends when the function returns, so callers get a mesh that is
        // no longer open for writing.
        CZGeometryAccess access(mesh, kZGeomWritePositions | kZGeomWriteTopology);
        mesh->InsertVertices(int(points.size()), 0);
        for (size_t i = 0; i < points.size(); i++) mesh->SetVertexPosition(int(i), points[i]);
        mesh->BeginTopology(int(triangles.size()));
        for (const std::vector<int>& corners : triangles) mesh->AddTriangle(corners.data(), false);
        mesh->EndTopology();
        return mesh;
    }

    // The geometry may be null, for a shape that gets its mesh later or never.
    CZShape* AddShape(CZGeometry* geometry, CZCompositeObject* group = nullptr) {
        auto* shape = m_framework.Make<CZShape>();
        shape->SetKSAndGeometry(m_framework.Make<CZFullKS>(), geometry);
        m_framework.AddObjectToWorld(shape, m_world);
        if (group) group->AddChild(shape);
        return shape;
    }

    CZCompositeObject* AddGroup(CZCompositeObject* group = nullptr) {
        auto* composite = m_framework.Make<CZCompositeObject>();
        composite->SetKSAndGeom(m_framework.Make<CZFullKS>(), m_framework.Make<CZCompositeGeom>());
        if (group) group->AddChild(composite);
        return composite;
    }
};

const std::vector<CZVector3> kTetrahedron = {{0, 0, 0}, {1, 0, 0}, {0, 2, 0}, {0, 0, 3}};
// The corners run counterclockwise when seen from outside, so the normals point outwards. For {0,
// 2, 1} the cross product of the edges is (0, 0, -2), which points away from the solid.
const std::vector<std::vector<int>> kTetrahedronFaces = {{0, 2, 1}, {0, 1, 3}, {1, 2, 3}, {0, 3, 2}};

}  // namespace

TEST_F(ShapeTest, ASphereHoldsItsMeshAndMovesWithIt) {
    std::mt19937 random(3);
    std::uniform_real_distribution<float> coordinate(-1, 1);
    std::vector<CZVector3> points;
    for (int i = 0; i < 301; i++)
        points.push_back({coordinate(random), 3 * coordinate(random), coordinate(random)});
    // A single triangle uses three of the 301 points. The sphere must hold the unused vertices as
    // well.
    CZMeshSurface* mesh = AddMesh(points, {{0, 1, 2}});
    CZShape* shape = AddShape(mesh);

    const CZOrientation turn = CZOrientation::FromAngles({1, 2, 3});
    // Uniform, mirrored on all axes, mirrored on one axis, and uneven.
    const CZVector3 scales[] = {{1, 1, 1}, {-2, -2, -2}, {1, -1, 1}, {3, 0.5f, 1}};
    for (const CZVector3& scale : scales) {
        shape->GetKS()->SetScale(scale);
        // Has to be asked before the exact sphere: once that one is known, the quick call returns
        // it too, as checked below. A new scale makes the exact sphere outdated, so each round
        // starts with two different spheres again.
        const CZBoundingSphere* quick = shape->GetQuickBoundingSphere();
        const float boxRadius = quick->radius;
        const CZBoundingSphere* exact = shape->GetBoundingSphere();
        EXPECT_NE(quick, exact);
        EXPECT_LE(exact->radius, boxRadius + 1e-4f);

        // A move only changes the centre; the radius stays exactly the same.
        const float radius = exact->radius;
        shape->GetKS()->SetOrientation(turn);
        shape->GetKS()->SetPosition(shape->GetKS()->GetPosition() + CZVector3(5, 6, 7));
        EXPECT_EQ(shape->GetQuickBoundingSphere(), exact);
        // Compared without tolerance, because the radius must be kept and not calculated anew
        // after a move.
        EXPECT_EQ(shape->GetBoundingSphere()->radius, radius);
        // A copy, because the point is transformed in place and the next scale needs the original.
        for (CZVector3 p : points) {
            shape->GetKS()->TransformPointInPlace(&p);
            ASSERT_LE(CZVector3::Distance(p, exact->centre), exact->radius + 1e-4f) << scale.x;
        }
    }
    {
        // The braces end the write access before the sphere is read again.
        CZGeometryAccess access(mesh, kZGeomWritePositions);
        mesh->SetVertexPosition(0, {50, 0, 0});
    }
    // Before the edit, scaled by (3, 0.5, 1), the points fit into a radius of about 3.5. The moved
    // vertex is at least 49 away from the others in x even without scaling, so an outdated sphere
    // can't pass.
    EXPECT_GT(shape->GetBoundingSphere()->radius, 20);

    // Another state moves the sphere, even if both states have the same change count.
    auto* camera = m_framework.Make<CZCamera>();
    camera->SetKS(m_framework.Make<CZFullKS>());
    CZFullKS* states[] = {m_framework.Make<CZFullKS>(), m_framework.Make<CZFullKS>()};
    for (int i = 0; i < 2; i++) {
        states[i]->SetPosition({100 + 100.0f * float(i), 0, 0});
        shape->SetKS(states[i]);
        CZVector3 centre;
        states[i]->TransformPoint(mesh->GetBoundingBox().GetCenter(), &centre);
        // The two states are 100 units apart, so a sphere left over from the first can't be this
        // close to the second.
        EXPECT_LT(CZVector3::Distance(shape->GetBoundingSphere()->centre, centre), 20);
        // The distance is measured to the position of the state and not to the centre of the mesh,
        // which lies more than 20 units away from it since vertex 0 was moved.
        EXPECT_EQ(shape->GetDistanceToCamera(camera), 100 + 100.0f * float(i));
    }
}

TEST_F(ShapeTest, AnEmptyShapeHasEmptyBounds) {
    CZShape* shape = AddShape(nullptr);
    EXPECT_TRUE(shape->GetLocalBBoxRef()->IsEmpty());
    EXPECT_EQ(shape->GetBoundingSphere()->radius, 0);
    // A vertex without triangles still has bounds: a sphere of radius 0 at its position.
    CZShape* point = AddShape(AddMesh({{1, 2, 3}}, {}));
    EXPECT_EQ(point->GetBoundingSphere()->radius, 0);
    EXPECT_TRUE(Near(point->GetBoundingSphere()->centre, {1, 2, 3}));
}

// The vertices of a shared mesh are only counted for the first of its shapes.
TEST_F(ShapeTest, CountsSharedVerticesOnce) {
    CZCompositeObject* outer = AddGroup();
    CZCompositeObject* a = AddGroup(outer);
    CZCompositeObject* b = AddGroup(outer);
    CZMeshSurface* mesh = AddMesh(kTetrahedron, kTetrahedronFaces);
    CZShape* first = AddShape(mesh, a);
    CZShape* second = AddShape(mesh, b);
    const auto counts = [&] {
        return std::vector<int>{outer->GetCompositeGeom()->GetVertexCount(),
                                a->GetCompositeGeom()->GetVertexCount(),
                                b->GetCompositeGeom()->GetVertexCount()};
    };
    EXPECT_EQ(counts(), (std::vector<int>{4, 4, 0}));
    EXPECT_TRUE(first->IsPrimaryGeometryOwner());

    first->SetGeometry(AddMesh({{0, 0, 0}, {1, 0, 0}, {0, 1, 0}}, {{0, 1, 2}}));
    // The second shape takes over the count of the four shared vertices, so b rises from 0 to 4
    // while a falls to the 3 of the new mesh.
    EXPECT_EQ(counts(), (std::vector<int>{7, 3, 4}));
    EXPECT_TRUE(second->IsPrimaryGeometryOwner());
    // Inserting a shape into another group also takes it out of its old one: a falls to 0, and b
    // has 3 + 4.
    b->InsertChild(first, 0);
    EXPECT_EQ(counts(), (std::vector<int>{7, 0, 7}));
    m_framework.Delete(second);
    EXPECT_EQ(counts(), (std::vector<int>{3, 0, 3}));
    EXPECT_EQ(mesh->GetOwnerCount(), 0);

    // The same is true for a mesh that is only generated when it is first read, here by the shape that gets
    // it.
    auto* sphere = m_framework.Make<CZMeshSphere>();
    first->SetGeometry(sphere);
    EXPECT_EQ(counts(), std::vector<int>({sphere->GetVertexCount(), 0, sphere->GetVertexCount()}));
    CZShape* outside = AddShape(m_framework.Make<CZMeshSphere>());
    // For a moment the mesh has two owners. The one outside the groups came first, so the count
    // must pass to this shape when the other lets go.
    first->SetGeometry(outside->GetGeometry());
    outside->ClearGeometry();
    // The first sphere is no longer in use here. It serves as a measure, since both have the
    // default number of vertices.
    EXPECT_EQ(counts(), std::vector<int>({sphere->GetVertexCount(), 0, sphere->GetVertexCount()}));

    // Removing a mesh from its shape doesn't generate it.
    CZGeometry* changed = first->GetGeometry();
    // The new parameter leaves the mesh waiting to be generated. The groups must still get back to
    // 0 without asking it for its new vertex count.
    changed->SetParamLong(kZParamSphereSegments, 0, 5);
    const int builds = changed->GetRegenerationCount();
    first->ClearGeometry();
    EXPECT_EQ(changed->GetRegenerationCount(), builds);
    EXPECT_EQ(counts(), (std::vector<int>{0, 0, 0}));
    // Gives b some vertices again, so that its deletion has something to take from the outer
    // group.
    first->SetGeometry(sphere);

    m_framework.Delete(b);
    EXPECT_EQ(outer->GetCompositeGeom()->GetVertexCount(), 0);
    EXPECT_EQ(first->GetParentCount(), 0);
}

TEST_F(ShapeTest, GivesLightFromItsWholeSurface) {
    struct {
        std::vector<std::vector<int>> faces;
        // A flat mesh shines into pi, a bent open one into 2 pi and a closed one into 4 pi. The
        // second case has the faces with areas 1 and 1.5.
        float solidAngle, area;
    } const cases[] = {
        {{{0, 1, 2}}, kZPi, 1},
        {{{0, 2, 1}, {0, 1, 3}}, 2 * kZPi, 2.5f},
        {kTetrahedronFaces, 4 * kZPi, 9},  // 1 + 1.5 + 3 + 3.5
    };
    CZShape* shape = AddShape(nullptr);
    for (const auto& test : cases) {
        // The meshes have the same change counts, but must still be told apart.
        shape->SetGeometry(AddMesh(kTetrahedron, test.faces));
        shape->UpdateEmission();
        EXPECT_EQ(shape->GetEmissionSolidAngle(), test.solidAngle);
        EXPECT_NEAR(shape->GetEmissionArea(), test.area, 1e-4f);
        CZHitAttributes sample;
        // Stays open while points are sampled, since the sampling reads the render vertices.
        CZGeometryAccess access(shape->GetGeometry(), kZGeomReadRenderVertices);
        // Both ends of the range are tried, because rounding there could lead to an index before
        // the first or after the last triangle.
        for (float u : {0.0f, 0.3f, 0.999999f}) {
            const int triangle = shape->SampleEmitterPoint(u, 0.5f, 0.5f, &sample);
            EXPECT_GE(triangle, 0);
            EXPECT_LT(triangle, int(test.faces.size()));
        }
    }

    // Editing the mesh updates its normal, centre and area.
    CZMeshSurface* mesh = AddMesh({{0, 0, 0}, {1, 0, 0}, {0, 1, 0}}, {{0, 1, 2}});
    shape = AddShape(mesh);
    shape->GetKS()->SetScale({2, 2, 2});
    shape->UpdateEmission();
    EXPECT_TRUE(Near(shape->GetEmitterNormal(), {0, 0, 1}));
    // The triangle has an area of 0.5, and a scale of 2 multiplies it by 4.
    EXPECT_NEAR(shape->GetProjectedArea({0, 0, 1}), 2, 1e-5f);
    {
        CZGeometryAccess access(mesh, kZGeomWritePositions);
        // Finds the vertex by its position, so the test doesn't depend on the index. The new
        // triangle has an area of 1.5, or 6 when scaled, and its edges (1, 0, 0) and (0, 0, 3)
        // give a normal along -y.
        for (int i = 0; i < 3; i++)
            if (mesh->GetPosition(i).y > 0) mesh->SetVertexPosition(i, {0, 0, 3});
    }
    shape->UpdateEmission();
    EXPECT_TRUE(Near(shape->GetEmitterNormal(), {0, -1, 0}));
    EXPECT_NEAR(shape->GetEmissionArea(), 6, 1e-5f);
    EXPECT_TRUE(Near(shape->GetEmitterCenter(), {2.0f / 3, 0, 2}));
}

TEST_F(ShapeTest, ShinesWithItsMaterial) {
    auto* material = m_framework.Make<CZMaterial>();
    material->SetActiveColor({1, 0.5f, 0});
    material->SetEmitterIntensity(4);
    CZShape* plate = AddShape(AddMesh({{0, 0, 0}, {1, 0, 0}, {0, 1, 0}}, {{0, 1, 2}}));
    CZShape* solid = AddShape(AddMesh(kTetrahedron, kTetrahedronFaces));
    CZLightSourceInfo info;
    for (CZShape* shape : {plate, solid}) {
        shape->SetMaterial(material);
        // A quarter turn about the x axis takes +z to -y, the direction expected below. The closed
        // solid reports it too, though it shines to all sides.
        shape->GetKS()->SetOrientation(CZOrientation::FromAngles({kZPi / 2, 0, 0}));
        shape->UpdateEmission();
        info.SetFromEmissiveShape(shape, nullptr);
        EXPECT_EQ(info.spot, shape == plate);
        EXPECT_EQ(info.positional, shape == solid);
        EXPECT_EQ(info.exponent, shape == plate ? 1.0f / 128 : 0);
        EXPECT_TRUE(Near(info.worldDirection, {0, -1, 0}));
        // The colour (1, 0.5, 0) times the intensity 4.
        EXPECT_TRUE(Near(info.diffuse, {4, 2, 0}));
        EXPECT_EQ(info.intensity, 4);
    }
    info.SetFromEmitterSample(plate, nullptr, 2, {1, 1, 1});
    // The area is 0.5, so 2 * 0.5 * (1, 1, 1) is expected. The colour of the material doesn't
    // enter.
    EXPECT_TRUE(Near(info.diffuse, {1, 1, 1}));  // twice the area of the plate

    // The greater transparency of shape and material counts.
    material->SetTransmission(0.3f);
    ZSetObjectTransparency(plate, 0.2f);
    EXPECT_EQ(plate->GetEffectiveTransparency(), 0.3f);
    ZSetObjectTransparency(plate, 0.6f);
    EXPECT_EQ(plate->GetEffectiveTransparency(), 0.6f);
    plate->SetMaterial(nullptr);
    // The solid still holds the material.
    EXPECT_EQ(material->GetOwnerCount(), 1);
}

TEST_F(ShapeTest, LampshadesAndOpenGlobesFaceNoSide) {
    // The radii and heights of their rings.
    const struct {
        // The order of the rings decides where the faces look: rising rings turn them outwards,
        // falling ones, as in the pendant, inwards. A radius of 0.01 instead of 0 keeps the points
        // of a ring apart, so no triangle collapses.
        std::vector<std::pair<float, float>> rings;
        bool facesOneSide;
        bool isSingleSided = true;
        bool glowsOnBothSides = true;
    } lamps[] = {
        {{{0.5f, 0}, {0.5f, 1}}, false},                                             // a tube
        {{{0.5f, 0}, {0.3f, 0.5f}}, false},                                          // a shade
        {{{0.7f, 0}, {0.2f, 0.4f}}, false},                                          // a flared one
        {{{0.01f, -1}, {0.7f, -0.7f}, {1, 0}, {0.7f, 0.7f}, {0.2f, 0.98f}}, false},  // a globe with a hole
        {{{0.01f, -1}, {0.38f, -0.92f}, {0.7f, -0.7f}, {0.92f, -0.38f}, {1, 0}}, true},  // half a globe
        {{{0.1f, 0.5f}, {0.5f, 0}}, true, true, false},  // a metal pendant, which only glows inside
        {{{0.1f, 0.5f}, {0.5f, 0}}, false, false},       // a shade that glows on both sides
        {{{0.01f, 0}, {1, 0.4f}}, false, false},         // a shallow bowl that does
    };
    constexpr int kSides = 12;
    for (const auto& lamp : lamps) {
        std::vector<CZVector3> points;
        std::vector<std::vector<int>> faces;
        for (const auto& [radius, height] : lamp.rings)
            for (int i = 0; i < kSides; i++) {
                const float angle = kZTwoPi * float(i) / kSides;
                const int above = int(points.size()), below = above - kSides;
                // Leads from the last point of a ring back to its first. In the second ring, i =
                // 11 has above = 23, below = 11 and next = -11, which gives the triangles {11, 0,
                // 23} and {0, 12, 23}.
                const int next = i + 1 < kSides ? 1 : 1 - kSides;
                points.push_back({radius * std::cos(angle), radius * std::sin(angle), height});
                // The first ring has nothing below it and only adds points.
                if (below < 0) continue;
                faces.push_back({below, below + next, above});
                faces.push_back({below + next, above + next, above});
            }
        CZMeshSurface* mesh = AddMesh(points, faces);
        mesh->SetParamBool(kZParamSurfaceSingleSided, lamp.isSingleSided);
        CZShape* shape = AddShape(mesh);
        shape->UpdateEmission();
        // The pendant and the shade after it have the same rings. The single-sided flag alone
        // turns both results around.
        EXPECT_EQ(shape->FacesOneSide(), lamp.facesOneSide);
        EXPECT_EQ(shape->GlowsOnBothSides(), lamp.glowsOnBothSides);
    }

    // A bent grid still counts as flat, so it keeps its side even when it is rolled up to glow only inside.
    auto* grid = m_framework.Make<CZMeshGrid>();
    {
        CZGeometryAccess access(grid, kZGeomReadPositions | kZGeomWritePositions);
        for (int i = 0; i < grid->GetVertexCount(); i++) {
            const CZVector3 flat = grid->GetPosition(i);
            // A width of 10 makes a full turn: x = 0 goes to (0, y, -1), and x = 2.5 to (1, y, 0).
            // The side that looked along +z now looks at the axis of the roll.
            const float angle = flat.x / 10 * kZTwoPi;
            grid->SetVertexPosition(i, {std::sin(angle), flat.y, -std::cos(angle)});
        }
    }
    CZShape* roll = AddShape(grid);
    roll->UpdateEmission();
    EXPECT_TRUE(roll->FacesOneSide());
}
