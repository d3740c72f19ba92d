/*
 * Adds its own class id to those that processors answer to.
 */
#include "geometry/geometry_modifier.h"

bool CZGeomModifier::IsKindOf(int classId) const {
    return classId == kZClassGeomModifier || CZProcessor::IsKindOf(classId);
}
