/*
 * Links a selection to the objects in it, so that a change in one of them reaches whoever reads
 * the selection's box. SetSelectionInfo attaches the processor and takes a snapshot of the
 * selected groups and shapes, which the slots then present as inputs. Update compares that
 * snapshot with the present selection and takes a new one when they differ. The links made on
 * other entities must mirror the two lists, so the lists change together with them.
 */
#include "scene/selection_bbox_updater.h"

#include <algorithm>

#include "core/status.h"
#include "entity/entity_refs.h"
#include "geometry/geometry.h"
#include "scene/full_ks.h"
#include "scene/selection_info.h"
#include "scene/shape.h"

void CZSelectionBBoxUpdater::Reset() {
    Detach();
    CZProcessor::Reset();
}

// The inputs go first, from their own lists, which are empty when nothing is attached. The pointer
// is cleared last because both removals go through it.
void CZSelectionBBoxUpdater::Detach() {
    UnlinkInputs();
    if (!m_selection) return;
    m_selection->RemoveInputUser(this);
    m_selection->RemoveDriver(this);
    m_selection = nullptr;
}

// Null just detaches. RebuildInputs reads m_selection without a check, so it has to come after the
// test for null.
void CZSelectionBBoxUpdater::SetSelectionInfo(CZSelectionInfo* selection) {
    MarkLoaded();
    Detach();
    m_selection = selection;
    if (!selection) return;
    RebuildInputs();
    selection->AddInputUser(this);
    selection->AddDriver(this);
}

// ---- The inputs: the size of selected groups, the state and geometry of selected shapes

template <class TComposite, class TShape>
void CZSelectionBBoxUpdater::ForEachSelected(const TComposite& onComposite, const TShape& onShape) const {
    // Needs a selection. Objects that are neither groups nor shapes are passed over, as is a shape
    // that lacks its state or geometry. The calls come in the order of the selection, which
    // MatchesSelection relies on.
    for (int i = 0; i < m_selection->GetCount(); i++) {
        CZObject* object = m_selection->GetObject(i);
        if (!object) continue;  // deleted, but selected until the next change
        if (object->IsCompositeObject()) {
            onComposite(object);
        } else if (object->IsShape()) {
            const CZSelectedShape shape{object->GetKS(), static_cast<CZShape*>(object)->GetGeometry()};
            if (shape.state && shape.geometry) onShape(shape);
        }
    }
}

// Works from the stored lists and not from the selection, which may have changed since the links
// were made.
void CZSelectionBBoxUpdater::UnlinkInputs() {
    for (CZObject* composite : m_composites) composite->RemoveInputUser(this);
    for (const CZSelectedShape& shape : m_shapes) {
        shape.state->RemoveInputUser(this);
        shape.geometry->RemoveInputUser(this);
    }
    m_composites.clear();
    m_shapes.clear();
}

void CZSelectionBBoxUpdater::RebuildInputs() {
    UnlinkInputs();
    ForEachSelected([this](CZObject* composite) { m_composites.push_back(composite); },
                    [this](const CZSelectedShape& shape) { m_shapes.push_back(shape); });
    for (CZObject* composite : m_composites) composite->AddInputUser(this);
    for (const CZSelectedShape& shape : m_shapes) {
        shape.state->AddInputUser(this);
        shape.geometry->AddInputUser(this);
    }
}

// Compares by position, so a new order counts as a change. With A and B stored, a selection of B
// and A fails at the first group. A selection of A alone passes that test but fails the final one,
// as 1 group was seen and 2 are stored.
bool CZSelectionBBoxUpdater::MatchesSelection() const {
    size_t composites = 0, shapes = 0;
    bool matches = true;
    ForEachSelected(
        [&](CZObject* composite) {
            matches &= composites < m_composites.size() && m_composites[composites] == composite;
            composites++;
        },
        [&](const CZSelectedShape& shape) {
            matches &= shapes < m_shapes.size() && m_shapes[shapes].state == shape.state &&
                       m_shapes[shapes].geometry == shape.geometry;
            shapes++;
        });
    return matches && composites == m_composites.size() && shapes == m_shapes.size();
}

int CZSelectionBBoxUpdater::Update() {
    if (!m_selection) return kZNothingToDo;
    if (!MatchesSelection()) {
        RebuildInputs();
        // GetPriority returns a constant. What has changed here is the set of inputs, and the
        // framework is told once the new slots can be read.
        if (GetFramework()) GetFramework()->OnProcessorPriorityChanged(this);
    }
    return kZDone;
}

// ---- Slots: the groups, then the states, then the geometries

int CZSelectionBBoxUpdater::GetInputCount() const {
    // Each shape takes two slots: 2 groups and 3 shapes make 2 + 2 * 3 = 8.
    return int(m_composites.size() + 2 * m_shapes.size());
}

// With 2 groups and 3 shapes, slots 0 and 1 are groups, 2 to 4 states and 5 to 7 geometries. Slot
// 6 becomes 4 after the groups, and 4 - 3 picks the geometry of shape 1. The slot isn't checked
// against GetInputCount.
CZSlot CZSelectionBBoxUpdater::GetInput(int slot) const {
    const int composites = int(m_composites.size()), shapes = int(m_shapes.size());
    if (slot < composites) return {m_composites[slot], kZParamObjectSize};
    slot -= composites;
    if (slot < shapes) return {m_shapes[slot].state, kZWholeEntity};
    return {m_shapes[slot - shapes].geometry, kZWholeEntity};
}

CZSlot CZSelectionBBoxUpdater::GetOutput(int slot) const {
    static constexpr int kOutputs[] = {kZParamObjectSize, kZParamObjectWorldCenter,
                                       kZParamObjectCenterOffset};
    return {m_selection, kOutputs[slot]};
}

bool CZSelectionBBoxUpdater::DependsOnParam(CZEntity* entity, int paramId) const {
    return paramId == kZWholeEntity && entity == m_selection;
}

// Acts when a whole entity goes, not for a single parameter. Removing one half of a shape's pair
// takes the other half out of the inputs as well.
void CZSelectionBBoxUpdater::UnlinkInput(CZEntity* entity, int paramId) {
    if (paramId != kZWholeEntity) return;
    for (CZObject* composite : m_composites)
        if (composite == entity) composite->RemoveInputUser(this);
    std::erase(m_composites, entity);

    // A shape without its state or its geometry has no box.
    std::vector<CZSelectedShape> left;
    std::erase_if(m_shapes, [entity, &left](const CZSelectedShape& shape) {
        const bool leaves = shape.state == entity || shape.geometry == entity;
        if (leaves) left.push_back(shape);
        return leaves;
    });
    for (const CZSelectedShape& shape : left) {
        // Shapes may share a geometry. If S1 and S2 both use G and S1 goes, G is still read for S2
        // and keeps its link. The pairs must be erased before this test, or ReadsInput would still
        // find them.
        if (!ReadsInput(shape.state)) shape.state->RemoveInputUser(this);
        if (!ReadsInput(shape.geometry)) shape.geometry->RemoveInputUser(this);
    }
}

bool CZSelectionBBoxUpdater::ReadsInput(const CZEntity* entity) const {
    return std::any_of(m_shapes.begin(), m_shapes.end(), [entity](const CZSelectedShape& shape) {
        return shape.state == entity || shape.geometry == entity;
    });
}

// ---- The record in a stream

int CZSelectionBBoxUpdater::WriteRefs(CZOStream& stream) {
    return ZWriteRef(*this, stream, m_selection);
}

int CZSelectionBBoxUpdater::ReadRefs(CZIStream& stream) {
    CZSelectionInfo* selection = nullptr;
    const int status = ZReadRef(*this, stream, kZClassSelectionInfo, &selection);
    // A failed read leaves the present selection attached, while a null reference that was read
    // well detaches it.
    if (!ZFailed(status)) SetSelectionInfo(selection);
    return status;
}
