/*
 * Ties each mesh class of this directory to its class id in the factory passed in, so that the
 * factory can create the entity from the id alone.
 */
#include "geometry/register_classes.h"

#include "entity/entity_factory.h"
#include "geometry/mesh_low_res.h"
#include "geometry/mesh_primitives.h"

void RegisterGeometryClasses(CZEntityFactory& factory) {
    factory.Register<CZMeshSurface>(kZClassMeshSurface);
    factory.Register<CZMeshLowRes>(kZClassMeshLowRes);
    factory.Register<CZMeshCube>(kZClassMeshCube);
    factory.Register<CZMeshGrid>(kZClassMeshGrid);
    factory.Register<CZMeshCylinder>(kZClassMeshCylinder);
    factory.Register<CZMeshCone>(kZClassMeshCone);
    factory.Register<CZMeshSphere>(kZClassMeshSphere);
}
