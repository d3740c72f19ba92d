/*
 * Copies and draws a place marker, and gives it a unit box centred on its own origin.
 */
#include "scene/null_object.h"

#include "scene/draw_helpers.h"

void CZNullObject::CopyFrom(CZEntity* source) {
    if (source == this) return;
    // CopyObjectData keeps existing macro object information when the source has none, so it is
    // dropped first.
    ClearCustomParams();
    CopyObjectFrom(static_cast<CZObject*>(source));
}

void CZNullObject::Draw(const CZCameraOptions& options, IZGraphPort3D* port) {
    ZDrawCross3D(port);
}

void CZNullObject::SetUnitBox() {
    m_box = {{-0.5f, -0.5f, -0.5f}, {0.5f, 0.5f, 0.5f}};
}

void CZNullObject::SetKSAndUnitBox(CZFullKS* state) {
    SetKS(state);
    SetUnitBox();
}
