#include "scene/geometry_modifier.h"

#include "geometry/geometry.h"

void CZGeomModifier::GetOutput(int slot, CZIOEntity** entity, int* paramId) const {
    if (slot != 0) return;
    *entity = GetTargetGeometry();
    *paramId = kZWholeEntity;
}
