/*
 * Rebuilds one geometry from one or two source shapes when a change counter shows that its inputs
 * have moved on. SetInputs or ReadRefs stores the shapes, then Link fetches their geometries and
 * states and registers this processor with them; Reset takes these registrations back. Update
 * compares the counters with those it noted after its last build, and calls RegenerateFromInputs
 * on the target only if one differs. GetInput and GetOutput present the linked objects by slot,
 * the target being in both lists.
 */
#include "geometry/geometry_generator.h"

#include "animation/full_ks.h"
#include "core/status.h"
#include "framework/universe_mgr.h"
#include "geometry/geometry.h"
#include "persist/persist_context.h"
#include "scene/entity_refs.h"
#include "scene/shape.h"

bool CZGeometryGenerator::IsKindOf(int classId) const {
    return classId == kZClassGeometryGenerator || CZGeomModifier::IsKindOf(classId);
}

void CZGeometryGenerator::SetInputs(CZShape* target, CZShape* first, CZShape* second) {
    MarkLoaded();
    m_targetShape = target;
    m_sources[0].shape = first;
    m_sources[1].shape = second;
    Link();
}

// The target shape must be set before this runs. A missing source is skipped, so its geometry and
// state stay null, and the null checks elsewhere rely on that.
void CZGeometryGenerator::Link() {
    m_target = m_targetShape->GetGeometry();
    if (m_target) {
        m_target->AddInputUser(this);
        m_target->AddDriver(this);
    }
    for (Source& source : m_sources) {
        if (!source.shape) continue;
        source.geometry = source.shape->GetGeometry();
        source.state = source.shape->GetKS();
        if (source.geometry) source.geometry->AddInputUser(this);
        if (source.state) source.state->AddInputUser(this);
    }
}

// The pointers are the only record of where this processor is registered, so they are cleared
// after the registrations are removed.
void CZGeometryGenerator::Reset() {
    if (m_target) {
        m_target->RemoveInputUser(this);
        m_target->RemoveDriver(this);
    }
    m_targetShape = nullptr;
    m_target = nullptr;
    for (Source& source : m_sources) {
        if (source.geometry) source.geometry->RemoveInputUser(this);
        if (source.state) source.state->RemoveInputUser(this);
        source.shape = nullptr;
        source.geometry = nullptr;
        source.state = nullptr;
    }
    CZGeomModifier::Reset();
}

int CZGeometryGenerator::WriteRefs(CZOStream& stream) {
    IZUniverseMgr* framework = GetFramework();
    int status = framework->WriteEntityRef(stream, m_targetShape);
    if (!ZFailed(status)) status = framework->WriteEntityRef(stream, m_sources[0].shape);
    // The second source is optional. This flag tells ReadRefs whether a third reference follows.
    if (!ZFailed(status)) status = stream.WriteBool(m_sources[1].shape != nullptr);
    if (ZFailed(status) || !m_sources[1].shape) return status;
    return framework->WriteEntityRef(stream, m_sources[1].shape);
}

int CZGeometryGenerator::ReadRefs(CZIStream& stream) {
    bool hasSecond = false;
    int status = ZReadRef(*this, stream, kZClassShape, &m_targetShape);
    if (!ZFailed(status)) status = ZReadRef(*this, stream, kZClassShape, &m_sources[0].shape);
    if (!ZFailed(status)) status = stream.ReadBool(&hasSecond);
    if (!ZFailed(status) && hasSecond) status = ZReadRef(*this, stream, kZClassShape, &m_sources[1].shape);
    // Linking needs all references, so a failed read registers nothing.
    if (!ZFailed(status)) Link();
    return status;
}

void CZGeometryGenerator::GetInput(int slot, CZIOEntity** entity, int* paramId) const {
    CZIOEntity* const inputs[5] = {m_sources[0].state, m_sources[0].geometry, m_sources[1].state,
                                   m_sources[1].geometry, m_target};
    // Both outputs keep their old values when the slot is out of range.
    if (slot < 0 || slot >= GetInputCount()) return;
    *entity = inputs[slot];
    *paramId = kZWholeEntity;
}

void CZGeometryGenerator::GetOutput(int slot, CZIOEntity** entity, int* paramId) const {
    if (slot != 0) return;
    *entity = m_target;
    *paramId = kZWholeEntity;
}

int CZGeometryGenerator::GetSlotPriority(int slot) const {
    // Slot 4 is the target. With a priority of 10, this slot reports 9.
    return slot == 4 ? GetPriority() - 1 : CZGeomModifier::GetSlotPriority(slot);
}

int CZGeometryGenerator::Update() {
    if (!m_target) return kZDone;

    // Reading lets the sources build themselves first. The target is only held.
    constexpr unsigned hold = 0x2000000;
    CZGeometryAccess target(m_target, hold);
    bool due = m_target->GetBuildInputChangeCount() != m_seenBuildInputs;
    // Both sources are visited even if the first has changed, so each is up to date before the
    // build. The counters are compared after the access is opened, because a rebuild that it
    // triggers moves them.
    for (Source& source : m_sources) {
        if (source.geometry) {
            CZGeometryAccess access(source.geometry, kZGeomReadPositions | kZGeomReadTopology);
            due |= source.geometry->GetPositionChangeCount() != source.seenPositions ||
                   source.geometry->GetTopologyChangeCount() != source.seenTopology;
        }
        if (source.state) due |= source.state->GetChangeCount() != source.seenState;
    }
    if (!due) return kZDone;

    m_target->RegenerateFromInputs(m_sources[0].shape, m_sources[1].shape);
    // Noted after the build, so that changes made by the build itself don't cause another one. If
    // the counter is 7 and 5 was seen, this stores 7 and the next update finds nothing due.
    m_seenBuildInputs = m_target->GetBuildInputChangeCount();
    for (Source& source : m_sources) {
        if (source.geometry) {
            source.seenPositions = source.geometry->GetPositionChangeCount();
            source.seenTopology = source.geometry->GetTopologyChangeCount();
        }
        if (source.state) source.seenState = source.state->GetChangeCount();
    }
    return kZDone;
}
