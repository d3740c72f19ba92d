/*
 * Checks that a group's geometry presents the meshes of its shapes as one list of vertices with a
 * common box and sphere, and that a manager settles which processors may write a geometry and
 * finds geometries by name. The groups are built from objects that the framework makes; vertex
 * numbers run through the shapes in the order of the children, into inner groups too. The tests of
 * the manager use a small processor class whose kind can be chosen.
 */
#include "scene/composite_geometry.h"

#include <gtest/gtest.h>

#include "geometry/mesh_primitives.h"
#include "modelling/geometry_modelling_manager.h"
#include "scene/composite_object.h"
#include "scene/full_ks.h"
#include "scene/geometry_modifier.h"
#include "scene/shape.h"
#include "support/framework_stub.h"

namespace {

class CompositeGeometry : public testing::Test {
protected:
    // The group gets its state and its geometry together, so shapes can be added right away.
    CZCompositeObject* MakeGroup() {
        CZCompositeObject* group = framework.Make<CZCompositeObject>();
        group->SetKSAndGeom(framework.Make<CZFullKS>(), framework.Make<CZCompositeGeom>());
        return group;
    }
    CZShape* MakeShape(CZGeometry* geometry) {
        CZShape* shape = framework.Make<CZShape>();
        shape->SetKSAndGeometry(framework.Make<CZFullKS>(), geometry);
        return shape;
    }
    CZMeshSurface* MakePoints(int count) {
        CZMeshSurface* points = framework.Make<CZMeshSurface>();
        points->InsertVertices(count, 0);
        // The x coordinate is the vertex's own index and y the size of its mesh, so a position
        // tells where a vertex came from.
        for (int i = 0; i < count; i++) points->SetVertexPosition(i, {float(i), float(count), 0});
        return points;
    }

    CZFrameworkStub framework;
};

}  // namespace

TEST_F(CompositeGeometry, NumbersTheVerticesOfAllShapes) {
    CZCompositeObject* outer = MakeGroup();
    CZCompositeObject* inner = MakeGroup();
    CZMeshSurface* shared = MakePoints(3);
    CZMeshSurface* last = MakePoints(5);
    outer->AddChild(MakeShape(shared));
    outer->AddChild(MakeShape(shared));  // counted only once
    outer->AddChild(inner);
    inner->AddChild(MakeShape(last));
    CZCompositeGeom* geometry = outer->GetCompositeGeom();
    // The parts have 3, 0 and 5 vertices: the second shape uses a mesh that is counted already and
    // adds none.
    EXPECT_EQ(geometry->GetVertexCount(), 8);
    EXPECT_EQ(geometry->GetPartVertexCount(1), 0);
    EXPECT_EQ(geometry->GetParamLong(kZParamCompositeVertexCount, 0), 8);

    // Vertex 4 belongs to the shape in the inner group.
    CZVector3 position;
    // The first mesh takes the numbers 0 to 2, so 4 is vertex 4 - 3 = 1 of the last one. Writing
    // below goes the same way, into the mesh itself.
    geometry->GetVertexPosition(4, &position);
    EXPECT_TRUE(position.Equals({1, 5, 0}));
    geometry->SetVertexPosition(4, {7, 7, 7});
    EXPECT_TRUE(last->GetPosition(1).Equals({7, 7, 7}));
    EXPECT_TRUE(geometry->VertexNearlyEquals(4, {7, 7, 7.01f}, 0.1f));
    // The numbers end at 7. One past the end gives a zero position instead of a value from a mesh.
    geometry->GetVertexPosition(8, &position);
    EXPECT_TRUE(position.IsZero());

    // Changes of the meshes update the numbers.
    shared->InsertVertices(2, 0);
    // The numbers follow without a rebuild: 5 + 5 here, then 5 + 4, and 5 + 0 after the last mesh
    // has lost its data.
    EXPECT_EQ(geometry->GetVertexCount(), 10);
    last->RemoveVertex(0);
    EXPECT_EQ(geometry->GetVertexCount(), 9);
    last->FreeVertexData();
    EXPECT_EQ(geometry->GetVertexCount(), 5);
    EXPECT_EQ(inner->GetCompositeGeom()->GetVertexCount(), 0);
    outer->RemoveChildAt(0);
    geometry->RebuildParts();
    EXPECT_EQ(geometry->GetVertexCount(), 0);
}

TEST_F(CompositeGeometry, KeepsOffsetsWithoutItsObject) {
    CZCompositeGeom geometry;
    for (int count : {3, 0, 5}) geometry.AppendPart(count);
    int local = -1;
    // The parts begin at 0, 3 and 3. Number 3 belongs to the last one, since the empty part before
    // it has no vertices. The 8 vertices end at 7, so 8 is in no part.
    EXPECT_EQ(geometry.FindPart(3, &local), 2);
    EXPECT_EQ(local, 0);
    EXPECT_EQ(geometry.FindPart(8, &local), -1);
    geometry.RemovePart(1);
    // The count comes first and the index second. Four vertices go in between the parts of 3 and
    // 5.
    geometry.InsertPart(4, 1);
    EXPECT_EQ(geometry.GetPartVertexCount(0), 3);
    EXPECT_EQ(geometry.GetPartVertexCount(1), 4);
    EXPECT_EQ(geometry.GetPartVertexCount(2), 5);
}

TEST_F(CompositeGeometry, BoundsWhatIsVisible) {
    CZCompositeObject* group = MakeGroup();
    group->GetKS()->SetPosition({0, 0, 9});
    CZCompositeGeom* geometry = group->GetCompositeGeom();
    EXPECT_TRUE(geometry->GetBoundingBox().IsEmpty());
    // Without children there is no box, and the sphere sits at the group's own position.
    EXPECT_EQ(geometry->GetBoundingSphere().centre.z, 9);

    CZShape* left = MakeShape(framework.Make<CZMeshCube>());
    CZShape* right = MakeShape(framework.Make<CZMeshCube>());
    left->GetKS()->SetPosition({-5, 0, 0});
    right->GetKS()->SetPosition({5, 0, 0});
    group->AddChild(left);
    group->AddChild(right);
    // The box is in the group's own space. The cubes stay at z = 0 in the world when they join the
    // group at z = 9, so they lie around -9.
    EXPECT_TRUE(geometry->GetBoundingBox().NearlyEquals({{-5.5f, -0.5f, -9.5f}, {5.5f, 0.5f, -8.5f}}, 1e-5f));
    const CZBoundingSphere& sphere = geometry->GetBoundingSphere();
    EXPECT_TRUE(sphere.centre.NearlyEquals({0, 0, 0}, 1e-5f));
    // The sphere is in world space. From its centre it is 5 to the middle of a cube and 0.866,
    // half the diagonal of a unit cube, to a corner.
    EXPECT_NEAR(sphere.radius, 5 + 0.866f, 1e-3);
    EXPECT_EQ(geometry->CountTriangles(), 24);
    right->SetFlag(kZObjectVisible, false);
    // A hidden child doesn't count, so the box ends at the left cube: -5 + 0.5.
    EXPECT_FLOAT_EQ(geometry->GetBoundingBox().max.x, -4.5f);
    right->SetMacroObject(true);
    right->SetFlag(kZObjectVisible, true);
    CZBox3D box;
    // The right cube is visible again, but it is a macro object now, and this choice leaves those
    // out.
    geometry->ComputeChildrenBox(kZBoxWithoutMacroObjects, &box);
    EXPECT_FLOAT_EQ(box.max.x, -4.5f);
}

// ---- Processors that write a geometry

namespace {

// A processor that writes the whole of one geometry. Its type and whether it deforms are given by
// the test, and it signs up as a driver of its target, where the manager can find it beside the
// others.
class Writer : public CZGeomModifier {
public:
    Writer(int typeId, bool deforms, CZGeometry* target)
        : m_typeId(typeId), m_deforms(deforms), m_target(target) {
        target->AddDriver(this);
    }
    bool IsKindOf(int classId) const override {
        return classId == m_typeId || CZGeomModifier::IsKindOf(classId);
    }
    int GetTypeId() const override { return m_typeId; }
    bool IsDeformer() const override { return m_deforms; }
    int GetOutputCount() const override { return 1; }
    CZSlot GetOutput(int) const override { return {m_target, kZWholeEntity}; }
    int Update() override { return 7; }
    CZGeometry* GetTargetGeometry() const override { return m_target; }

private:
    int m_typeId;
    bool m_deforms;
    CZGeometry* m_target;
};

}  // namespace

TEST_F(CompositeGeometry, AnimationsAndDeformersShareAGeometry) {
    CZGeomModelingMgr manager;
    manager.SetFramework(&framework);
    CZMeshCube* cube = framework.Make<CZMeshCube>();
    Writer* animation = framework.Make<Writer>(kZClassGeomAnimDriver, false, cube);
    Writer* copy = framework.Make<Writer>(kZClassCopyGeometry, false, cube);
    Writer* deformer = framework.Make<Writer>(kZClassWaveDeform, true, cube);
    // Setting a processor active doesn't tell the manager. The tests do that with separate calls,
    // after the state has been set.
    for (Writer* writer : {animation, copy, deformer}) writer->SetActive(true);

    // While an animation is active, the deformer always runs, and the rest shape isn't restored.
    manager.OnProcessorActivated(deformer);
    EXPECT_TRUE(deformer->IsAlwaysUpdated());
    EXPECT_EQ(framework.CountCalls("DeactivateProcessor"), 1);
    copy->SetActive(false);

    // The animation must be inactive before the manager hears of it, or it would still count as
    // one that is running.
    animation->SetActive(false);
    manager.OnProcessorDeactivated(animation);
    EXPECT_FALSE(deformer->IsAlwaysUpdated());
    EXPECT_TRUE(deformer->IsUpdateRequested());
    EXPECT_EQ(framework.CountCalls("ActivateProcessor"), 1);

    // After the last deformer has ended, the rest shape is restored once more.
    copy->SetActive(true);
    // The request is taken back first, so that finding it set below can only be the manager's
    // work.
    copy->SetUpdateRequested(false);
    deformer->SetActive(false);
    manager.OnProcessorDeactivated(deformer);
    EXPECT_TRUE(copy->IsUpdateRequested());
}

TEST_F(CompositeGeometry, GeometriesAreFoundByName) {
    CZGeomModelingMgr manager;
    CZMeshCube* unnamed = framework.Make<CZMeshCube>();
    CZMeshCube* first = framework.Make<CZMeshCube>();
    CZMeshCube* second = framework.Make<CZMeshCube>();
    first->SetName("Door");
    second->SetName("Door");
    for (CZGeometry* geometry : {unnamed, first, second}) manager.AddGeometry(geometry);
    // Of two geometries with the same name, the one added first is found. Upper and lower case are
    // different names.
    EXPECT_EQ(manager.FindByName("Door"), first);
    EXPECT_EQ(manager.FindByName("door"), nullptr);
    EXPECT_EQ(manager.FindByName(""), nullptr);
    manager.RemoveGeometry(first);
    // Once the first is removed, the second is no longer hidden behind it.
    EXPECT_EQ(manager.FindByName("Door"), second);
}
