/*
 * Pairs the class ids of the modelling entities with the C++ types that the factory creates for
 * them. An id must go with the class that names it in its CZTabledClass base, as
 * kZClassCircleCurve does for CZCircleCurve; otherwise a stream's record would be read by an
 * object of another type.
 */
#include "modelling/register_classes.h"

#include "entity/entity_factory.h"
#include "modelling/bend_deform.h"
#include "modelling/copy_geometry.h"
#include "modelling/geometry_generator.h"
#include "modelling/mesh_extrusion.h"
#include "modelling/mesh_revolution.h"
#include "modelling/parametric_curves.h"
#include "modelling/push_surface_deform.h"
#include "modelling/skin_deformer.h"
#include "modelling/text_geometry.h"
#include "modelling/wave_deformer.h"

void RegisterModellingClasses(CZEntityFactory& factory) {
    factory.Register<CZMeshRevolution>(kZClassMeshRevolution);
    factory.Register<CZMeshExtrusion>(kZClassMeshExtrusion);
    // The plain curve is registered beside the two derived from it, because a curve with freely
    // edited control points is an entity in its own right.
    factory.Register<CZSubdivCurve>(kZClassSubdivCurve);
    factory.Register<CZCircleCurve>(kZClassCircleCurve);
    factory.Register<CZRectangleCurve>(kZClassRectangleCurve);
    factory.Register<CZTextGeom>(kZClassTextGeom);

    factory.Register<CZCopyGeometry>(kZClassCopyGeometry);
    factory.Register<CZGeometryGenerator>(kZClassGeometryGenerator);
    factory.Register<CZPushSurfaceDeform>(kZClassPushSurfaceDeform);
    factory.Register<CZWaveDeform>(kZClassWaveDeform);
    factory.Register<CZBendDeform>(kZClassBendDeform);
    factory.Register<CZSkinDeform>(kZClassSkinDeform);
}
