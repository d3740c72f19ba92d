// Damaged records of geometries that are built, swept or deformed. Each is read and used as in a scene.
#include <gtest/gtest.h>

#include "core/status.h"
#include "geometry/mesh_primitives.h"
#include "geometry/register_classes.h"
#include "modelling/bend_deform.h"
#include "modelling/mesh_extrusion.h"
#include "modelling/mesh_revolution.h"
#include "modelling/parametric_curves.h"
#include "modelling/push_surface_deform.h"
#include "modelling/register_classes.h"
#include "scene/full_ks.h"
#include "scene/shape.h"
#include "support/framework_stub.h"
#include "support/memory_ostream.h"
#include "support/record_fuzzer.h"

namespace {

// Records are written and read with the same version, so that a failure to read comes from the
// damage and not from a different layout.
constexpr CZStreamVersion kCurrent{6, 1, 0, 32};

// Gives the intact record from which the damaged ones are made.
std::string GetRecord(CZEntity* entity) {
    MemoryOStream stream;
    stream.SetStreamVersion(&kCurrent);
    EXPECT_EQ(entity->WriteData(stream), kZDone);
    return stream.GetBytes();
}

// The status is returned without an expectation, because refusing a damaged record is a proper
// result.
int Read(CZEntity* entity, const uint8_t* bytes, size_t size) {
    CZIMemoryStream stream;
    stream.SetView(bytes, int64_t(size));
    stream.SetStreamVersion(&kCurrent);
    return entity->ReadData(stream);
}

CZShape* Show(CZFrameworkStub* framework, CZGeometry* geometry) {
    CZShape* shape = framework->Make<CZShape>();
    shape->SetKSAndGeometry(framework->Make<CZFullKS>(), geometry);
    return shape;
}

// For classes without such parameters the list is empty, and their size counts as 1.
struct BuiltClass {
    int classId;
    std::vector<int> counts;  // the parameters that determine its size
};

const BuiltClass kBuiltClasses[] = {
    {kZClassMeshGrid, {kZParamGridDivisionsU, kZParamGridDivisionsV}},
    {kZClassMeshCube, {}},
    {kZClassMeshCylinder, {kZParamCylinderSegments, kZParamCylinderHeightSegments}},
    {kZClassMeshCone, {kZParamConeSegments, kZParamConeHeightSegments}},
    {kZClassMeshSphere, {kZParamSphereSegments, kZParamSphereBands}},
    {kZClassMeshRevolution, {kZParamRevolutionSegments}},
    {kZClassMeshExtrusion, {kZParamExtrusionSteps}},
    {kZClassSubdivCurve, {}},
    {kZClassCircleCurve, {kZParamCircleSegments}},
    {kZClassRectangleCurve, {}},
};

// Below the limit, a large geometry is built however long that takes. The tests only use those that are built
// quickly or refused.
bool IsQuick(CZGeometry* geometry, const BuiltClass& built) {
    // Damaged counts can be huge, and the product of two would overflow an int, so it is computed
    // as a double. Counts below 1 are taken as 1, or a zero would hide the size of the other
    // count.
    double size = 1;
    for (int id : built.counts) size *= std::max(1, geometry->GetParamLong(id, 0));
    // A grid of 100 x 40 gives 4000 and is used, one of 1000 x 1000 is skipped as slow, and one of
    // 100000 x 100000 is used again since it must be refused.
    if (geometry->IsKindOf(kZClassMeshSurface)) return size < 5000 || size > 1e7;
    // Each level doubles the number of points. A circle of 100 segments passes at level 7 with
    // 12800, but not at level 8 with 25600.
    return size * (1 << geometry->GetParamLong(kZParamCurveLevel, 0)) < 20000;
}

void Use(CZGeometry* geometry) {
    geometry->GetBoundingBox();
    if (geometry->IsKindOf(kZClassMeshSurface)) {
        auto* mesh = static_cast<CZMeshSurface*>(geometry);
        // The access stays open to the end of this block, as the checks below read the render data
        // that it asks for.
        CZGeometryAccess access(mesh, kZGeomReadRenderVertices);
        EXPECT_TRUE(mesh->CheckRenderData());
        // A size beyond the limit must not have been built after all.
        EXPECT_LT(mesh->GetTriangleCount(), 50000);
    } else {
        auto* curve = static_cast<CZSubdivCurve*>(geometry);
        CZVector3 point;
        // The points themselves don't matter here. A damaged curve must only get through these
        // calculations.
        curve->GetPointAtLength(0.3f, &point);
        curve->GetPointAtParam(curve->MoveParamByLength(0.5f, 7, true), &point);
        curve->GetPlaneNormal(&point);
    }
}

}  // namespace

TEST(DamagedRecords, OfGeometriesThatBuildThemselves) {
    CZFrameworkStub framework;
    RegisterGeometryClasses(framework.factory);
    RegisterModellingClasses(framework.factory);
    // Revolutions and extrusions need curves as input. This one stays intact, so that all damage
    // comes from the record.
    CZShape* outline = Show(&framework, framework.Make<CZRectangleCurve>());
    for (const BuiltClass& built : kBuiltClasses) {
        SCOPED_TRACE(built.classId);
        const auto create = [&] {
            return std::unique_ptr<CZGeometry>(
                static_cast<CZGeometry*>(framework.factory.CreateDataMap(built.classId)));
        };
        const std::unique_ptr<CZGeometry> good = create();
        // A new curve has no control points, so its record would offer little to damage. It gets
        // (0, 0), (1, 1) and (3, 9).
        if (built.classId == kZClassSubdivCurve)
            for (float x : {0.0f, 1.0f, 3.0f})
                static_cast<CZSubdivCurve*>(good.get())->AppendControlPoint({x, x * x, 0});
        FuzzLimits limits;
        limits.rounds = 500;
        FuzzRecord(
            GetRecord(good.get()),
            [&](const uint8_t* bytes, size_t size) {
                // Every round reads into a new object, so nothing is left over from an earlier
                // record, and the object is destroyed even after reading failed halfway.
                const std::unique_ptr<CZGeometry> copy = create();
                if (ZFailed(Read(copy.get(), bytes, size)) || !IsQuick(copy.get(), built)) return;
                if (built.classId == kZClassMeshRevolution || built.classId == kZClassMeshExtrusion)
                    copy->RegenerateFromInputs(outline, outline);
                Use(copy.get());
            },
            limits);
    }
}

TEST(DamagedRecords, OfDeformers) {
    CZFrameworkStub framework;
    CZMeshGrid* mesh = framework.Make<CZMeshGrid>();
    CZShape* shape = Show(&framework, mesh);
    CZBendDeform bend;
    bend.SetParamFloat(kZParamBendAngle, 0, 1);
    CZPushSurfaceDeform push;
    // The type of the deformer is left open because both classes take the same steps.
    auto use = [&](auto* deformer, const uint8_t* bytes, size_t size) {
        deformer->SetFramework(&framework);
        if (!ZFailed(Read(deformer, bytes, size))) {
            deformer->SetShape(shape);
            // Repeated updates also use what the deformer has kept from the one before.
            for (int i = 0; i < 3; i++) deformer->Update();
        }
        // This also runs after a failed read, when the deformer may be filled only in part.
        deformer->Reset();
    };
    FuzzRecord(GetRecord(&bend), [&](const uint8_t* bytes, size_t size) {
        CZBendDeform copy;
        use(&copy, bytes, size);
    });
    FuzzRecord(GetRecord(&push), [&](const uint8_t* bytes, size_t size) {
        CZPushSurfaceDeform copy;
        use(&copy, bytes, size);
    });
    // All copies are gone by now. A user that is still listed would be a pointer to a destroyed
    // deformer.
    EXPECT_EQ(mesh->GetInputUsers().GetCount(), 0);
}
