/*
 * Puts a geometry's positions back before its deformers run, so that they don't add to their own
 * earlier result. NeedsUpdate looks for an active deformer that is due and, if there is one,
 * requests all active ones; Update then does the restoring. The slot priority keeps this step
 * ahead of theirs.
 */
#include "modelling/copy_geometry.h"

#include "core/status.h"
#include "entity/entity_refs.h"
#include "entity/universe_mgr.h"
#include "geometry/geometry.h"
#include "scene/shape.h"

void CZCopyGeometry::SetShape(CZShape* shape) {
    MarkLoaded();
    SetTarget(shape->GetGeometry());
}

void CZCopyGeometry::SetTarget(CZGeometry* target) {
    m_target = target;
    LinkSlots();
}

void CZCopyGeometry::Reset() {
    UnlinkSlots();
    m_target = nullptr;
    CZGeomModifier::Reset();
}

int CZCopyGeometry::WriteRefs(CZOStream& stream) {
    return ZWriteRef(*this, stream, m_target);
}

int CZCopyGeometry::ReadRefs(CZIStream& stream) {
    CZGeometry* target = nullptr;
    const int status = ZReadOptionalRef(*this, stream, kZClassGeometry, &target);
    if (target) SetTarget(target);
    return status;
}

CZSlot CZCopyGeometry::GetInput(int slot) const {
    return GetOutput(slot);
}

int CZCopyGeometry::GetSlotPriority(int slot) const {
    // Runs after the geometry is built, but before it is deformed.
    return slot == 0 ? GetPriority() - 1 : CZGeomModifier::GetSlotPriority(slot);
}

bool CZCopyGeometry::NeedsUpdate() {
    if (!m_target) return false;
    bool needed = false;
    // One deformer that is due is enough, so the search stops there. Inactive ones neither trigger
    // a restore nor get a request.
    for (CZProcessor* driver : m_target->GetDrivers()) {
        if (!driver->IsActive() || !driver->IsDeformer()) continue;
        needed = driver->IsUpdateRequested() || driver->IsAlwaysUpdated() || driver->NeedsUpdate();
        if (needed) break;
    }
    // If no deformer is due, the positions must stay deformed, since nothing would bend them
    // again.
    if (!needed) return false;

    // With the rest shape back, all deformers have to add their part again.
    for (CZProcessor* driver : m_target->GetDrivers())
        if (driver->IsActive() && driver->IsDeformer()) driver->SetUpdateRequested(true);
    return true;
}

int CZCopyGeometry::Update() {
    if (m_target) m_target->RestorePositions();
    return kZDone;
}
