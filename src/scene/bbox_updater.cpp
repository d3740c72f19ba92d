/*
 * Ties a composite object to everything below it that can change its bounds. The inputs are the KS
 * entities of the composite and its descendants and the geometries of the shapes; the outputs are
 * the composite's size and centre parameters. Link builds the two input lists from the tree, and
 * Update compares them with the tree and links again when they no longer fit.
 */
#include "scene/bbox_updater.h"

#include "core/status.h"
#include "entity/entity_refs.h"
#include "entity/universe_mgr.h"
#include "geometry/geometry.h"
#include "scene/composite_object.h"
#include "scene/full_ks.h"
#include "scene/shape.h"

void CZBBoxUpdater::SetComposite(CZCompositeObject* composite) {
    MarkLoaded();
    Link(composite);
}

void CZBBoxUpdater::Link(CZCompositeObject* composite) {
    // The slots are derived from m_composite and the lists. The old ones must therefore be
    // unlinked before these change, and the new ones linked once the lists are full.
    UnlinkSlots();
    m_composite = composite;
    m_states.RemoveAll();
    m_geometries.RemoveAll();
    if (!composite) return;
    const int count = composite->CountDescendants();
    m_states.Reserve(count);
    m_geometries.Reserve(count);
    ListDescendants(composite);
    LinkSlots();
}

void CZBBoxUpdater::Reset() {
    Link(nullptr);
    CZProcessor::Reset();
}

int CZBBoxUpdater::WriteRefs(CZOStream& stream) {
    return ZWriteRef(*this, stream, m_composite);
}

int CZBBoxUpdater::ReadRefs(CZIStream& stream) {
    CZCompositeObject* composite = nullptr;
    const int status = ZReadRef(*this, stream, kZClassCompositeObject, &composite);
    // After a failed read the present links stay as they are.
    if (!ZFailed(status)) Link(composite);
    return status;
}

// ---- Slots

int CZBBoxUpdater::GetInputCount() const {
    return 1 + m_states.GetCount() + m_geometries.GetCount();
}

CZSlot CZBBoxUpdater::GetInput(int slot) const {
    if (slot < 0 || slot >= GetInputCount()) return {};
    // Slot 0 exists even without a composite, with a null entity. With two states and one
    // geometry, slots 1 and 2 are the states and slot 3 is the geometry.
    if (slot == 0) return {m_composite ? m_composite->GetKS() : nullptr, kZWholeEntity};
    const int place = slot - 1;
    if (place < m_states.GetCount()) return {m_states[place], kZWholeEntity};
    return {m_geometries[place - m_states.GetCount()], kZWholeEntity};
}

CZSlot CZBBoxUpdater::GetOutput(int slot) const {
    constexpr int params[3] = {kZParamObjectSize, kZParamObjectWorldCenter, kZParamObjectCenterOffset};
    if (slot < 0 || slot >= GetOutputCount()) return {};
    return {m_composite, params[slot]};
}

bool CZBBoxUpdater::DependsOnParam(CZEntity* entity, int paramId) const {
    // Only the entity of slot 0 counts here; the listed states and geometries give false.
    return paramId == kZWholeEntity && m_composite && entity == m_composite->GetKS();
}

void CZBBoxUpdater::UnlinkInput(CZEntity* entity, int paramId) {
    if (paramId != kZWholeEntity) return;

    // An entity that several objects share is in the list once for each of them, but is unlinked in one call.
    const int before = GetInputCount();
    // Runs backwards so that a removal doesn't move an unchecked entry into a place already
    // passed.
    for (int i = m_states.GetCount() - 1; i >= 0; i--)
        if (m_states[i] == entity) m_states.RemoveAt(i);
    for (int i = m_geometries.GetCount() - 1; i >= 0; i--)
        if (m_geometries[i] == entity) m_geometries.RemoveAt(i);
    // Fewer inputs can't invalidate the framework's order, so it needn't be sorted again.
    if (GetInputCount() != before) static_cast<CZIOEntity*>(entity)->RemoveInputUser(this);
}

// ---- Everything below the composite

void CZBBoxUpdater::ListDescendants(CZCompositeObject* composite) {
    // Depth first, with a composite's own state before those of its children. MatchesDescendants
    // walks the tree in the same order and would report a mismatch if only one of them changed.
    for (CZObject* child : composite->GetChildren()) {
        if (child->GetKS()) m_states.Add(child->GetKS());
        if (child->IsShape()) {
            if (CZGeometry* geometry = static_cast<CZShape*>(child)->GetGeometry())
                m_geometries.Add(geometry);
        } else if (child->IsCompositeObject()) {
            ListDescendants(static_cast<CZCompositeObject*>(child));
        }
    }
}

// When a shape is deleted but others share its geometry, the geometry stays in the list until the next
// relink.
bool CZBBoxUpdater::MatchesDescendants(CZCompositeObject* composite, int* state, int* geometry) const {
    for (CZObject* child : composite->GetChildren()) {
        if (child->GetKS()) {
            // States must match one by one. Geometries may be skipped: a list of A, B, C fits
            // shapes that show A and C, but not C followed by A.
            if (*state == m_states.GetCount() || m_states[*state] != child->GetKS()) return false;
            (*state)++;
        }
        if (child->IsShape()) {
            const CZGeometry* shown = static_cast<CZShape*>(child)->GetGeometry();
            if (!shown) continue;
            while (*geometry < m_geometries.GetCount() && m_geometries[*geometry] != shown) (*geometry)++;
            if (*geometry == m_geometries.GetCount()) return false;
            (*geometry)++;
        } else if (child->IsCompositeObject()) {
            if (!MatchesDescendants(static_cast<CZCompositeObject*>(child), state, geometry)) return false;
        }
    }
    return true;
}

int CZBBoxUpdater::Update() {
    if (!m_composite) return kZDone;
    int state = 0, geometry = 0;
    // States left over at the end mean that a descendant has gone. Geometries left over are
    // accepted.
    if (!MatchesDescendants(m_composite, &state, &geometry) || state != m_states.GetCount()) {
        // The framework sorts the new inputs into its order after this pass.
        Link(m_composite);
        GetFramework()->OnProcessorPriorityChanged(this);
    }
    return kZDone;
}
