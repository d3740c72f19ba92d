// How the pending processor affects the others: it updates pose owners ahead of their turn, suspends
// competitors, releases its object from constraints that no longer hold, and lets the others adopt the new
// relation.
#include <algorithm>
#include <utility>

#include "core/flex_array.h"
#include "core/status.h"
#include "entity/universe_mgr.h"
#include "framework/processor_graph.h"
#include "scene/constraint.h"
#include "scene/pose_lookup.h"
#include "scene/pose_mixer.h"

namespace {

// NeedsUpdate is asked only when neither flag already settles the matter.
bool WantsUpdate(CZProcessor* processor) {
    return processor->IsUpdateRequested() || processor->IsAlwaysUpdated() || processor->NeedsUpdate();
}

}  // namespace

// Runs the pending processor first. Then each edit that arrived meanwhile takes its place for a moment.
void CZProcessorGraph::EvaluatePending(IZUniverseMgr* framework) {
    if (m_pending && !m_pending->GetGraphNode()) Manipulate(framework);
    // Swapping twice restores both places. The pose owners and the interaction set belong to
    // whichever processor is pending, so each swap discards them.
    const auto changePlaces = [this](size_t edit) {
        std::swap(m_pending, m_furtherEdits[edit]);
        m_interactionSetValid = false;
        ForgetPoseOwners();
    };
    // With P pending and edits [A, B], A runs while the list holds [P, B]; then P returns, and B
    // runs while it holds [A, P]. If m_pending is null after an edit has run, that null goes back
    // into its slot.
    for (size_t i = 0; i < m_furtherEdits.size(); ++i) {
        changePlaces(i);
        if (m_pending) Manipulate(framework);
        changePlaces(i);
    }
}

void CZProcessorGraph::Manipulate(IZUniverseMgr* framework) {
    CZProcessor* pending = m_pending;
    if (!WantsUpdate(pending)) return;

    // The update may delete the processor.
    const int result = pending->Update();
    // Compares addresses only, so a deleted processor isn't touched. This has to come before the
    // request is cleared through the same pointer.
    if (m_pending != pending) return;
    pending->SetUpdateRequested(false);

    // Update the poses at once, so that other processors see them.
    if (!m_poseOwnersValid) FindPoseOwners();
    // Goes by index and reads the size anew, because an update may empty or rebuild the list.
    for (size_t i = 0; i < m_poseOwners.size(); ++i) {
        CZPDGNode* node = m_poseOwners[i];
        if (!WantsUpdate(node->processor)) continue;
        node->processor->Update();
        // The node is used again only if it still stands in its place; otherwise it may be gone.
        if (i < m_poseOwners.size() && m_poseOwners[i] == node) node->processor->SetUpdateRequested(false);
    }

    // Constraints and offsets follow only a completed update. The pose owners have run by now, so
    // both work with the moved pose.
    if (result != kZDone || m_pending != pending) return;
    ReleaseOverriddenConstraints(framework);
    RecaptureInteractionSet();
}

// The processors in the graph that write the same values as this one, directly or through pose owners.
std::vector<CZProcessor*> CZProcessorGraph::FindRivals(const CZProcessor& processor) {
    std::vector<CZProcessor*> rivals;
    // The order of arguments matters: a writer counts only if its output has at least the priority
    // of this processor's.
    const auto addWritersOf = [&](const CZIOEntity& entity) {
        for (CZProcessor* writer : entity.GetDrivers())
            if (writer != &processor && writer->GetGraphNode() &&
                ZProcessorsConflict(&processor, writer, true) &&
                std::find(rivals.begin(), rivals.end(), writer) == rivals.end())
                rivals.push_back(writer);
    };
    for (int i = 0, count = processor.GetOutputCount(); i < count; ++i) {
        const CZIOEntity* entity = processor.GetOutput(i).entity;
        if (!entity) continue;
        addWritersOf(*entity);
        // Follows a pose owner one level further. If the processor writes to mixer A, and mixers A
        // and B both write pose P, the writers of B are rivals too.
        if (!entity->IsProcessor()) continue;
        const auto* owner = static_cast<const CZProcessor*>(entity);
        const CZIOEntity* pose = owner->IsPoseOwner() ? owner->GetOutput(0).entity : nullptr;
        if (!pose) continue;
        for (const CZProcessor* other : pose->GetDrivers())
            if (other != owner && other->IsPoseOwner()) addWritersOf(*other);
    }
    return rivals;
}

void CZProcessorGraph::SuspendConflicting() {
    for (CZPDGNode* node = m_first; node; node = node->next) {
        CZProcessor* processor = node->processor;
        // Skipping suspended nodes keeps OnDeactivated from being called twice. Only direct
        // conflicts count here, not those through pose owners.
        if (processor == m_pending || node->suspended || !processor->IsActive() ||
            !ZProcessorsConflict(m_pending, processor, false))
            continue;
        // The processor still reports itself as active; only its node records the pause.
        // ResumeSuspended relies on this.
        processor->OnDeactivated();
        node->suspended = true;
    }
    m_suspensionApplied = true;
}

void CZProcessorGraph::ResumeSuspended() {
    if (!m_suspensionApplied) return;
    m_suspensionApplied = false;
    for (CZPDGNode* node = m_first; node; node = node->next) {
        if (!node->suspended) continue;
        node->suspended = false;
        // A processor that was deactivated during the pause loses the mark but isn't started
        // again.
        if (node->processor->IsActive()) node->processor->OnActivated();
    }
}

// Needs a pending processor. Several of its outputs may lead to the same owner, which is listed
// once so that it isn't updated twice. An empty result is valid too and isn't searched for again.
void CZProcessorGraph::FindPoseOwners() {
    m_poseOwners.clear();
    for (int i = 0, count = m_pending->GetOutputCount(); i < count; ++i) {
        const CZIOEntity* entity = m_pending->GetOutput(i).entity;
        if (!entity || !entity->IsProcessor()) continue;
        const auto* owner = static_cast<const CZProcessor*>(entity);
        CZPDGNode* node = owner->GetGraphNode();
        if (node && owner->IsActive() && owner->IsPoseOwner() &&
            std::find(m_poseOwners.begin(), m_poseOwners.end(), node) == m_poseOwners.end())
            m_poseOwners.push_back(node);
    }
    m_poseOwnersValid = true;
}

void CZProcessorGraph::ForgetPoseOwners() {
    m_poseOwners.clear();
    m_poseOwnersValid = false;
}

// Deactivates constraints made by snapping once the user has moved their object far enough.
void CZProcessorGraph::ReleaseOverriddenConstraints(IZUniverseMgr* framework) {
    // Collects everything before deactivating anything, so that the walk over the outputs is
    // finished when the graph changes.
    CZConstraintPtrFArray constraints;
    for (int i = 0, count = m_pending->GetOutputCount(); i < count; ++i) {
        const CZIOEntity* entity = m_pending->GetOutput(i).entity;
        const auto* mixer = ZCastTo<CZPoseMixer>(entity);
        const CZFullKS* state = mixer ? mixer->GetKS() : nullptr;
        if (state) ZCollectStickyConstraints(state, &constraints);
    }
    for (CZConstraint* constraint : constraints)
        if (constraint->IsActive() && !constraint->IsHolding()) framework->DeactivateProcessor(constraint);
}

void CZProcessorGraph::RecaptureInteractionSet() {
    if (m_pending->GetOutputCount() == 0) {
        ClearInteractionSet();
        return;
    }
    // The first output alone decides which parameter is recaptured. The set is reused from one
    // update to the next until it is marked invalid.
    const int paramId = m_pending->GetOutput(0).paramId;
    if (!m_interactionSetValid) FindInteractionSet(paramId);
    for (size_t i = 0; i < m_interactionSet.size(); ++i)
        m_interactionSet[i]->processor->RecaptureOffsets(m_interactionMode, paramId);
}

void CZProcessorGraph::FindInteractionSet(int paramId) {
    ClearInteractionSet();
    // AddWithFeeders follows the predecessor links, so these must be current first.
    RelinkChangedNodes();
    for (const CZProcessor* processor : FindRivals(*m_pending)) {
        if (!processor->IsPoseContributor()) continue;

        CZPDGNode* node = processor->GetGraphNode();
        const bool isDriver = processor->IsKindOf(kZClassAnimDriver);
        const bool drivers = (m_interactionMode & kZRecaptureValues) != 0;
        // Group constraints always join. With only kZRecaptureValues set, drivers join as well;
        // with only kZRecaptureOffsets, the non-drivers do. With both, drivers join directly, and
        // a non-driver brings its feeders along, or joins alone if AddWithFeeders finds none to
        // add.
        if (processor->IsGroupConstraint() || (drivers && isDriver))
            AddToInteractionSet(node);
        else if ((m_interactionMode & kZRecaptureOffsets) && !isDriver &&
                 (!drivers || !AddWithFeeders(node, paramId)))
            AddToInteractionSet(node);
    }
    m_interactionSetValid = true;
}

void CZProcessorGraph::AddToInteractionSet(CZPDGNode* node) {
    // The flag mirrors membership in the list and prevents duplicates, so the two must change
    // together.
    if (node->inInteractionSet) return;
    node->inInteractionSet = true;
    m_interactionSet.push_back(node);
}

// Adds a node whose edited parameter is fed by others, together with those feeders. Returns whether the node
// is in the set.
bool CZProcessorGraph::AddWithFeeders(CZPDGNode* node, int paramId) {
    const int edited = node->processor->GetEditParamFor(kZRecaptureValues, paramId);
    if (edited == kZNoParam) return node->inInteractionSet;
    for (const CZPDGLink& link : node->predecessors) {
        const CZProcessor* feeder = link.node->processor;
        // A feeder must write exactly the edited parameter. One that is already in the set is
        // passed over and so doesn't bring the node in; the caller then adds the node itself.
        if (!link.strong || link.node == node || link.node->inInteractionSet || !feeder->IsActive() ||
            !feeder->IsPoseContributor() || feeder->FindOutputIndex(node->processor, edited) < 0)
            continue;
        // The feeder goes in first, so it recaptures before a node that is new to the set.
        AddToInteractionSet(link.node);
        AddToInteractionSet(node);
    }
    return node->inInteractionSet;
}

void CZProcessorGraph::ClearInteractionSet() {
    // Reaches the flags through the list, so its nodes must still exist. Whether the set counts as
    // valid is left to the caller.
    for (CZPDGNode* node : m_interactionSet) node->inInteractionSet = false;
    m_interactionSet.clear();
}

void CZProcessorGraph::DeleteTransientProcessors(IZUniverseMgr* framework) {
    // Take each processor out of the lists before deleting it: the framework removes it from the graph again.
    if (m_pending && m_pending->IsIdle()) {
        CZProcessor* pending = m_pending;
        RemoveProcessor(pending);
        framework->DeleteProcessor(pending);
    }
    // Further edits go without being asked whether they are idle. The list is read anew each time,
    // since a deletion may change it; null entries are just dropped.
    while (!m_furtherEdits.empty()) {
        CZProcessor* edit = m_furtherEdits.front();
        m_furtherEdits.erase(m_furtherEdits.begin());
        if (edit) framework->DeleteProcessor(edit);
    }
}
