/*
 * Gives the whole target geometry for slot 0, otherwise an empty slot.
 */
#include "scene/geometry_modifier.h"

#include "geometry/geometry.h"

CZSlot CZGeomModifier::GetOutput(int slot) const {
    if (slot != 0) return {};
    return {GetTargetGeometry(), kZWholeEntity};
}
