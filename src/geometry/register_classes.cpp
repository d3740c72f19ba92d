#include "geometry/register_classes.h"

#include "geometry/clip_box.h"
#include "geometry/composite_geometry.h"
#include "geometry/mesh_low_res.h"
#include "geometry/mesh_primitives.h"
#include "persist/entity_factory.h"

void RegisterGeometryClasses(CZEntityFactory& factory) {
    factory.Register<CZMeshSurface>(kZClassMeshSurface);
    factory.Register<CZMeshLowRes>(kZClassMeshLowRes);
    factory.Register<CZMeshCube>(kZClassMeshCube);
    factory.Register<CZMeshGrid>(kZClassMeshGrid);
    factory.Register<CZMeshCylinder>(kZClassMeshCylinder);
    factory.Register<CZMeshCone>(kZClassMeshCone);
    factory.Register<CZMeshSphere>(kZClassMeshSphere);
    factory.Register<CZClipBox>(kZClassClipBox);
    factory.Register<CZCompositeGeom>(kZClassCompositeGeom);
}
