#include "scene/geometry_modifier.h"

#include "geometry/geometry.h"

void CZGeomModifier::GetOutput(int slot, CZIOEntity** entity, int* paramId) const {
    if (slot != 0) return;
    *entity = GetTargetGeometry();
    *paramId = kZWholeEntity;
}

void CZGeomModifier::LinkTarget() {
    CZGeometry* target = GetTargetGeometry();
    if (!target) return;
    target->AddInputUser(this);
    target->AddDriver(this);
}

void CZGeomModifier::UnlinkTarget() {
    CZGeometry* target = GetTargetGeometry();
    if (!target) return;
    target->RemoveInputUser(this);
    target->RemoveDriver(this);
}
