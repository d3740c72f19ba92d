#include "geometry/register_classes.h"

#include "entity/entity_factory.h"
#include "geometry/mesh_low_res.h"
#include "geometry/mesh_primitives.h"
#include "modelling/bend_deform.h"
#include "modelling/composite_geometry.h"
#include "modelling/copy_geometry.h"
#include "modelling/geometry_generator.h"
#include "modelling/mesh_extrusion.h"
#include "modelling/mesh_revolution.h"
#include "modelling/parametric_curves.h"
#include "modelling/push_surface_deform.h"
#include "modelling/skin_deformer.h"
#include "modelling/text_geometry.h"
#include "modelling/wave_deformer.h"
#include "scene/bbox_updater.h"
#include "scene/clip_box.h"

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
