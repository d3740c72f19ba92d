/*
 * Rebuilds a target geometry from one or two source shapes when something it depends on has
 * changed. SetInputs and ReadRefs both lead to Link, which caches the target's geometry and each
 * source's geometry and state; Reset drops them again. Update compares the change counters of
 * these cached objects with the values noted at the last build, and only on a difference calls the
 * target and notes the counters anew.
 */
#include "modelling/geometry_generator.h"

#include "core/persist_context.h"
#include "core/status.h"
#include "entity/entity_refs.h"
#include "entity/universe_mgr.h"
#include "geometry/geometry.h"
#include "scene/full_ks.h"
#include "scene/shape.h"

void CZGeometryGenerator::SetInputs(CZShape* target, CZShape* first, CZShape* second) {
    MarkLoaded();
    Link(target, first, second);
}

// The target must not be null, as its geometry is fetched at once; either source may be. GetInput
// hands out the pointers cached here, so they are set before LinkSlots is called.
void CZGeometryGenerator::Link(CZShape* target, CZShape* first, CZShape* second) {
    m_targetShape.SetEntity(target);
    m_target = target->GetGeometry();
    for (Source& source : m_sources) {
        CZShape* shape = &source == m_sources ? first : second;
        source.shape.SetEntity(shape);
        if (!shape) continue;
        source.geometry = shape->GetGeometry();
        source.state = shape->GetKS();
    }
    LinkSlots();
}

void CZGeometryGenerator::Reset() {
    // Unlinking comes first, while GetInput still returns the entities that were linked.
    UnlinkSlots();
    m_targetShape.Detach();
    m_target = nullptr;
    for (Source& source : m_sources) {
        source.shape.Detach();
        source.geometry = nullptr;
        source.state = nullptr;
    }
    CZGeomModifier::Reset();
}

// The order is target, first source, a flag, then the second source if there is one. ReadRefs
// relies on the flag to know whether another reference follows.
int CZGeometryGenerator::WriteRefs(CZOStream& stream) {
    const CZEntity* second = m_sources[1].shape.GetEntity();
    int status = ZWriteRef(*this, stream, m_targetShape.GetEntity());
    if (!ZFailed(status)) status = ZWriteRef(*this, stream, m_sources[0].shape.GetEntity());
    if (!ZFailed(status)) status = stream.WriteBool(second != nullptr);
    return ZFailed(status) || !second ? status : ZWriteRef(*this, stream, second);
}

int CZGeometryGenerator::ReadRefs(CZIStream& stream) {
    CZShape *target = nullptr, *first = nullptr, *second = nullptr;
    bool hasSecond = false;
    int status = ZReadOptionalRef(*this, stream, kZClassShape, &target);
    if (!ZFailed(status)) status = ZReadOptionalRef(*this, stream, kZClassShape, &first);
    if (!ZFailed(status)) status = stream.ReadBool(&hasSecond);
    if (!ZFailed(status) && hasSecond) status = ZReadRef(*this, stream, kZClassShape, &second);
    // Link dereferences the target, so without one nothing is linked. On a generator that had no
    // target before, Update then returns at its first test.
    if (!ZFailed(status) && target) Link(target, first, second);
    return status;
}

CZSlot CZGeometryGenerator::GetInput(int slot) const {
    // Slots 0 and 1 belong to the first source, 2 and 3 to the second, and 4 is the target itself.
    // GetSlotPriority depends on the target being at 4.
    CZIOEntity* const inputs[5] = {m_sources[0].state, m_sources[0].geometry, m_sources[1].state,
                                   m_sources[1].geometry, m_target};
    if (slot < 0 || slot >= GetInputCount()) return {};
    return {inputs[slot], kZWholeEntity};
}

int CZGeometryGenerator::GetSlotPriority(int slot) const {
    // With GetPriority at 1000, the target's slot gets 999.
    return slot == 4 ? GetPriority() - 1 : CZGeomModifier::GetSlotPriority(slot);
}

int CZGeometryGenerator::Update() {
    if (!m_target) return kZDone;

    // Read access lets the sources rebuild themselves first.
    bool due = m_target->GetBuildInputChangeCount() != m_seenBuildInputs;
    for (Source& source : m_sources) {
        if (source.geometry) {
            CZGeometryAccess access(source.geometry, kZGeomReadPositions | kZGeomReadTopology);
            // Compared while the access is open, so that a rebuild it has just set off in the
            // source is noticed in this update and not one later.
            due |= source.geometry->GetPositionChangeCount() != source.seenPositions ||
                   source.geometry->GetTopologyChangeCount() != source.seenTopology;
        }
        if (source.state) due |= source.state->GetChangeCount() != source.seenState;
    }
    if (!due) return kZDone;

    m_target->RegenerateFromInputs(static_cast<CZObject*>(m_sources[0].shape.GetEntity()),
                                   static_cast<CZObject*>(m_sources[1].shape.GetEntity()));
    // The counters are read again after the build, so changes made during it don't cause another
    // one. If a source's position counter went from 4 to 5, 5 is stored and the next Update finds
    // nothing due.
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
