#include "geometry/register_classes.h"

#include "geometry/bbox_updater.h"
#include "geometry/bend_deform.h"
#include "geometry/clip_box.h"
#include "geometry/composite_geometry.h"
#include "geometry/copy_geometry.h"
#include "geometry/geometry_generator.h"
#include "geometry/mesh_extrusion.h"
#include "geometry/mesh_low_res.h"
#include "geometry/mesh_primitives.h"
#include "geometry/mesh_revolution.h"
#include "geometry/parametric_curves.h"
#include "geometry/push_surface_deform.h"
#include "geometry/skin_deformer.h"
#include "geometry/text_geometry.h"
#include "geometry/wave_deformer.h"
#include "persist/entity_factory.h"

void RegisterGeometryClasses(CZEntityFactory& factory) {
    factory.Register<CZMeshSurface>(kZClassMeshSurface);
    factory.Register<CZMeshLowRes>(kZClassMeshLowRes);
    factory.Register<CZMeshCube>(kZClassMeshCube);
    factory.Register<CZMeshGrid>(kZClassMeshGrid);
    factory.Register<CZMeshCylinder>(kZClassMeshCylinder);
    factory.Register<CZMeshCone>(kZClassMeshCone);
    factory.Register<CZMeshSphere>(kZClassMeshSphere);
    factory.Register<CZMeshRevolution>(kZClassMeshRevolution);
    factory.Register<CZMeshExtrusion>(kZClassMeshExtrusion);
    factory.Register<CZSubdivCurve>(kZClassSubdivCurve);
    factory.Register<CZCircleCurve>(kZClassCircleCurve);
    factory.Register<CZRectangleCurve>(kZClassRectangleCurve);
    factory.Register<CZTextGeom>(kZClassTextGeom);
    factory.Register<CZClipBox>(kZClassClipBox);
    factory.Register<CZCompositeGeom>(kZClassCompositeGeom);

    factory.Register<CZCopyGeometry>(kZClassCopyGeometry);
    factory.Register<CZGeometryGenerator>(kZClassGeometryGenerator);
    factory.Register<CZBBoxUpdater>(kZClassBBoxUpdater);
    factory.Register<CZPushSurfaceDeform>(kZClassPushSurfaceDeform);
    factory.Register<CZWaveDeform>(kZClassWaveDeform);
    factory.Register<CZBendDeform>(kZClassBendDeform);
    factory.Register<CZSkinDeform>(kZClassSkinDeform);
}
