// Nodes, their links, and the evaluation order.
#include "framework/processor_graph.h"

#include <algorithm>
#include <utility>

#include "entity/processor.h"
#include "entity/universe_mgr.h"
#include "scene/box_sources.h"
#include "scene/object.h"

namespace {

// Whether the reader only needs the size of something that the writer places. That can still depend on the
// writer, which may also scale an object or move the members of a group apart. The box updater of a selected
// group, which names the group itself as its output, counts as such a writer.
bool IsOfSize(const CZSlot& output, const CZSlot& input) {
    return (input.paramId == kZParamObjectSize || input.paramId == kZParamObjectCenterOffset) &&
           (output.entity->IsKindOf(kZClassFullKS) || output.entity == input.entity);
}

// A link is strong if the writer's priority isn't above the reader's.
void Link(CZPDGNode* writer, const CZSlot& output, int writerPriority, CZPDGNode* reader, const CZSlot& input,
          int readerPriority) {
    const bool strong = readerPriority >= writerPriority;
    const bool ofSize = IsOfSize(output, input);
    writer->successors.push_back({reader, strong, ofSize});
    reader->predecessors.push_back({writer, strong, ofSize});
    writer->strongSuccessors += strong;
    reader->strongPredecessors += strong;
}

// Searches from the end, since the newest links tend to be removed first.
void RemoveLink(std::vector<CZPDGLink>* links, const CZPDGNode* node, bool strong) {
    for (size_t i = links->size(); i-- > 0;) {
        if ((*links)[i].node != node || (*links)[i].strong != strong) continue;
        links->erase(links->begin() + ptrdiff_t(i));
        return;
    }
}

bool IsConnected(const CZProcessor* processor) {
    return processor->GetGraphNode() && processor->GetGraphNode()->connected && processor->IsActive();
}

// Whether the node is active but not yet in the order.
bool IsWaiting(const CZPDGNode* node) {
    return node->orderIndex < 0 && node->processor->IsActive();
}

// Whether a link of the node is ignored because both ends are in the same cycle.
bool GivesWay(const CZPDGNode* node, const CZPDGLink& link) {
    return link.strong && link.ofSize && node->cycle != 0 && node->cycle == link.node->cycle;
}

// Whether the processor presses a dent into a surface under the mouse.
bool IsDent(const CZProcessor& processor) {
    return processor.IsInteractive() && processor.IsDeformer();
}

}  // namespace

CZProcessorGraph::~CZProcessorGraph() {
    while (m_first) {
        CZPDGNode* node = m_first;
        m_first = node->next;
        node->processor->SetGraphNode(nullptr);
        delete node;
    }
}

// ---- Processors

void CZProcessorGraph::AddProcessor(CZProcessor* processor) {
    if (m_frozen) {
        m_deferred.push_back({processor, false});
        return;
    }

    // The first interactive processor becomes the pending one. Of later ones, only edits that finish at once
    // are kept. A dent runs in the order anyway, and makes way for a drag: it may take seconds to disappear.
    if (processor->IsInteractive()) {
        if (!m_pending || (IsDent(*m_pending) && !processor->IsIdle())) {
            m_pending = processor;
            m_held = false;
        } else if (processor->IsIdle()) {
            m_furtherEdits.push_back(processor);
        }
    }

    // Interactive processors run by themselves, unless they ask to take part in the order.
    if (processor->IsIdle()) return;
    const auto* mixable = ZCastTo<CZMixableProcessor>(processor);
    if (processor->IsInteractive() && !processor->IsController() && !IsDent(*processor) &&
        !(mixable && mixable->IsScheduled()))
        return;
    AppendNode(new CZPDGNode(processor));
}

void CZProcessorGraph::ActivateProcessor(CZProcessor* processor) {
    if (m_frozen)
        DeferActivation(processor);
    else
        Activate(processor);
    if (processor->IsTimeDependent()) ++m_timeDependentCount;
}

void CZProcessorGraph::Activate(CZProcessor* processor) {
    CZPDGNode* node = processor->GetGraphNode();
    if (!node) {
        processor->SetActive(true);
        m_interactionSetValid = false;
    } else if (!processor->IsActive()) {
        if (!node->suspended) processor->OnActivated();
        processor->SetActive(true);
        ++m_activeCount;
        ConnectNode(node);
        m_sorted = false;
        m_interactionSetValid = false;
        ForgetPoseOwners();
        ResumeSuspended();
    }
    processor->SetUpdateRequested(true);
    MarkChanged(*processor);
    if (!node) MarkOutputsChanged(*processor);

    // All others that place the same object start over from where the user took it.
    if (processor != m_pending) return;
    for (CZProcessor* rival : FindRivals(*processor))
        if (rival->IsActive()) rival->ResetState();
}

void CZProcessorGraph::DeactivateProcessor(CZProcessor* processor) {
    for (Deferred& entry : m_deferred)
        if (entry.processor == processor) entry.active = false;
    Deactivate(processor);
    processor->SetAlwaysUpdate(false);
    processor->SetUpdateRequested(false);
    if (processor->IsTimeDependent()) --m_timeDependentCount;
}

void CZProcessorGraph::Deactivate(CZProcessor* processor) {
    // Its targets must be rewritten by other processors. An edit's result stays.
    if (!processor->IsIdle()) MarkOutputsChanged(*processor);
    CZPDGNode* node = processor->GetGraphNode();
    if (!node) {
        processor->SetActive(false);
        for (CZProcessor* rival : FindRivals(*processor))
            if (rival->IsActive()) rival->RequestRefresh();
        ClearInteractionSet();
    } else if (processor->IsActive()) {
        if (!node->suspended) processor->OnDeactivated();
        processor->SetActive(false);
        --m_activeCount;
        DisconnectNode(node);
        TakeFromOrder(node);
        if (node->inInteractionSet) {
            std::erase(m_interactionSet, node);
            node->inInteractionSet = false;
        }
        m_sorted = false;
    }
    m_interactionSetValid = false;
    ForgetPoseOwners();
    ResumeSuspended();
}

void CZProcessorGraph::RemoveProcessor(CZProcessor* processor) {
    if (processor->GetGraphNode()) DeleteNode(processor->GetGraphNode());
    if (processor == m_pending) {
        // A dent that made way for a drag is pending again. Otherwise it would stay as it is while the clock
        // rests.
        const CZPDGNode* node = m_first;
        while (node && !(IsDent(*node->processor) && node->processor->IsActive())) node = node->next;
        m_pending = node ? node->processor : nullptr;
        m_held = false;
    }
    std::replace(m_furtherEdits.begin(), m_furtherEdits.end(), processor, static_cast<CZProcessor*>(nullptr));
    if (!m_deferred.empty())
        std::erase_if(m_deferred,
                      [processor](const Deferred& entry) { return entry.processor == processor; });
}

void CZProcessorGraph::OnPriorityChanged(CZProcessor* processor) {
    if (m_frozen) return;
    CZPDGNode* node = processor->GetGraphNode();
    if (node && processor->IsActive()) {
        node->slotsChanged = true;
        MarkChanged(*processor);
        m_sorted = false;
    } else if (!node && processor == m_pending) {
        ForgetPoseOwners();
    } else {
        return;
    }
    m_interactionSetValid = false;
    ResumeSuspended();
}

void CZProcessorGraph::OnTimeDependenceChanged(CZProcessor* processor, bool on) {
    if (processor->IsActive()) m_timeDependentCount += on ? 1 : -1;
}

// ---- Nodes and links

void CZProcessorGraph::AppendNode(CZPDGNode* node) {
    node->processor->SetGraphNode(node);
    node->previous = m_last;
    (m_last ? m_last->next : m_first) = node;
    m_last = node;
    ++m_nodeCount;
}

void CZProcessorGraph::DeleteNode(CZPDGNode* node) {
    // Remove every reference to the node, even if its processor is still active.
    if (node->processor->IsActive()) {
        --m_activeCount;
        m_sorted = false;
    }
    DisconnectNode(node);
    TakeFromOrder(node);
    std::erase(m_poseOwners, node);
    if (node->reached) std::erase(m_reached, node);
    if (node->inInteractionSet) std::erase(m_interactionSet, node);

    (node->previous ? node->previous->next : m_first) = node->next;
    (node->next ? node->next->previous : m_last) = node->previous;
    --m_nodeCount;
    node->processor->SetGraphNode(nullptr);
    delete node;
}

void CZProcessorGraph::ConnectNode(CZPDGNode* node) {
    LinkReaders(node);
    LinkWriters(node);
    node->connected = true;
}

// Links the node to every processor that reads one of its outputs.
void CZProcessorGraph::LinkReaders(CZPDGNode* node) {
    const CZProcessor* writer = node->processor;
    for (int i = 0, count = writer->GetOutputCount(); i < count; ++i) {
        const CZSlot output = writer->GetOutput(i);
        if (!output.entity) continue;
        const int priority = writer->GetPriorityFor(i);

        const auto linkTo = [&](const CZProcessor* reader, const auto& follows) {
            if (!IsConnected(reader)) return;
            for (int j = 0, inputs = reader->GetInputCount(); j < inputs; ++j) {
                const CZSlot input = reader->GetInput(j);
                if (reader->AcceptsEntity(j) && follows(input))
                    Link(node, output, priority, reader->GetGraphNode(), input, reader->GetSlotPriority(j));
            }
        };
        const auto matches = [&](const CZSlot& input) { return input.Matches(output); };
        if (output.entity->IsProcessor())
            linkTo(static_cast<CZProcessor*>(output.entity), matches);
        else
            for (const CZProcessor* reader : output.entity->GetInputUsers()) linkTo(reader, matches);

        // Processors can also read the place or size of an object's box, with the object as their input.
        ZForEachBoxOwner(*output.entity, output.paramId, [&](const CZObject* object) {
            const auto readsBox = [&](const CZSlot& input) {
                return input.entity == object && ZIsBoxParam(input.paramId);
            };
            for (const CZProcessor* reader : object->GetInputUsers())
                if (reader != writer) linkTo(reader, readsBox);
        });
    }
}

// Links every processor that writes one of the node's inputs to it.
void CZProcessorGraph::LinkWriters(CZPDGNode* node) {
    const CZProcessor* reader = node->processor;
    for (int i = 0, count = reader->GetInputCount(); i < count; ++i) {
        const CZSlot input = reader->GetInput(i);
        if (!input.entity) continue;
        const int priority = reader->GetSlotPriority(i);

        const auto linkFrom = [&](const CZProcessor* writer, const CZSlot& source) {
            if (!IsConnected(writer)) return;
            for (int j = 0, outputs = writer->GetOutputCount(); j < outputs; ++j) {
                const CZSlot output = writer->GetOutput(j);
                if (output.Matches(source))
                    Link(writer->GetGraphNode(), output, writer->GetPriorityFor(j), node, input, priority);
            }
        };
        // A pose mixer or the like names itself as an input: link the feeders that were added before it.
        if (input.entity->IsProcessor() && input.entity != reader)
            linkFrom(static_cast<CZProcessor*>(input.entity), input);
        else
            for (const CZProcessor* writer : input.entity->GetDrivers()) linkFrom(writer, input);

        if (ZIsBoxParam(input.paramId) && input.entity->IsObject())
            ZForEachBoxSource(static_cast<const CZObject&>(*input.entity), [&](const CZSlot& source) {
                for (const CZProcessor* writer : source.entity->GetDrivers())
                    if (writer != reader) linkFrom(writer, source);
            });
    }
}

void CZProcessorGraph::DisconnectNode(CZPDGNode* node) {
    node->connected = false;
    while (!node->predecessors.empty()) {
        const CZPDGLink link = node->predecessors.back();
        node->predecessors.pop_back();
        RemoveLink(&link.node->successors, node, link.strong);
        link.node->strongSuccessors -= link.strong;
    }
    while (!node->successors.empty()) {
        const CZPDGLink link = node->successors.back();
        node->successors.pop_back();
        RemoveLink(&link.node->predecessors, node, link.strong);
        link.node->strongPredecessors -= link.strong;
    }
    node->strongSuccessors = node->strongPredecessors = 0;
}

// Slots may change several times in a row, so the links are only updated here, before they are needed.
void CZProcessorGraph::RelinkChangedNodes() {
    for (CZPDGNode* node = m_first; node; node = node->next) {
        if (!std::exchange(node->slotsChanged, false) || !node->processor->IsActive()) continue;
        DisconnectNode(node);
        ConnectNode(node);
    }
}

// ---- The order

void CZProcessorGraph::Sort() {
    RelinkChangedNodes();
    m_order.clear();
    m_order.reserve(size_t(m_activeCount));
    for (CZPDGNode* node = m_first; node; node = node->next) {
        node->orderIndex = -1;
        node->releaseCount = 0;
        node->cycle = 0;
        node->streamIndex = -1;
    }

    // Place every node after those that it depends on.
    PlaceFree();

    // The remaining nodes are part of a cycle or depend on one. Within a cycle, first ignore links that only
    // concern a size: a formula may place a group by the size of a member, which in turn follows the group.
    if (int(m_order.size()) < m_activeCount) {
        FindCycles();
        for (CZPDGNode* node = m_first; node; node = node->next)
            for (const CZPDGLink& link : node->predecessors) node->releaseCount += GivesWay(node, link);
        PlaceFree();
    }

    // Break the other cycles one by one.
    while (int(m_order.size()) < m_activeCount) {
        CZPDGNode* node = ChooseFromCycle();
        if (!node) break;
        Place(node);
    }
    m_sorted = true;

    // Springs become unstable in large steps, so simulations run in sub-steps. Only bodies that no processor
    // acts on keep the steps stored in their stream: they lose some speed in each step.
    MarkSubStepNodes([](const CZProcessor* simulation) { return simulation->GetDrivers().GetCount() > 0; });
}

// Gives the nodes of each cycle a common number, which is negative (Tarjan's algorithm). Until its cycle is
// complete, a node has the smallest number of an open node that it leads back to.
void CZProcessorGraph::FindCycles() {
    struct Visit {
        CZPDGNode* node;
        int number;
        size_t nextSuccessor;
    };
    std::vector<Visit> path;
    std::vector<CZPDGNode*> open;  // visited, but not assigned to a cycle yet
    int count = 0;
    const auto visit = [&](CZPDGNode* node) {
        node->cycle = ++count;
        path.push_back({node, count, 0});
        open.push_back(node);
    };
    for (CZPDGNode* first = m_first; first; first = first->next) {
        if (first->cycle == 0 && IsWaiting(first)) visit(first);
        while (!path.empty()) {
            auto& [node, number, nextSuccessor] = path.back();
            if (nextSuccessor < node->successors.size()) {
                const CZPDGLink& link = node->successors[nextSuccessor++];
                if (!link.strong || !IsWaiting(link.node)) continue;
                if (link.node->cycle == 0)
                    visit(link.node);
                else if (link.node->cycle > 0)
                    node->cycle = std::min(node->cycle, link.node->cycle);
                continue;
            }

            // If the node leads back no further, it and all nodes opened after it form a cycle.
            const Visit done = path.back();
            path.pop_back();
            if (done.node->cycle < done.number) {
                path.back().node->cycle = std::min(path.back().node->cycle, done.node->cycle);
                continue;
            }
            while (done.node->cycle > 0) {
                open.back()->cycle = -done.number;
                open.pop_back();
            }
        }
    }
}

// Copies of geometries are placed after everything else.
void CZProcessorGraph::PlaceFree() {
    std::vector<CZPDGNode*> copies;
    for (CZPDGNode* node = m_first; node && int(m_order.size()) < m_activeCount; node = node->next) {
        if (!IsWaiting(node) || node->releaseCount != node->strongPredecessors) continue;
        if (node->processor->GetTypeId() == kZClassCopyGeometry)
            copies.push_back(node);
        else
            Place(node);
    }
    for (CZPDGNode* node : copies) Place(node);
}

// Appends a node, followed depth-first by the nodes that now have no other predecessor to wait for.
void CZProcessorGraph::Place(CZPDGNode* first) {
    const auto append = [this](CZPDGNode* node) {
        AppendToOrder(node);
        m_releases.push_back({node, 0});
    };
    append(first);
    while (!m_releases.empty()) {
        Release& release = m_releases.back();
        if (release.nextSuccessor == release.node->successors.size()) {
            m_releases.pop_back();
            continue;
        }
        const CZPDGLink link = release.node->successors[release.nextSuccessor++];
        if (!link.strong || GivesWay(release.node, link)) continue;
        ++link.node->releaseCount;
        if (link.node->orderIndex < 0 && link.node->releaseCount == link.node->strongPredecessors)
            append(link.node);
    }
}

void CZProcessorGraph::AppendToOrder(CZPDGNode* node) {
    node->orderIndex = int(m_order.size());
    m_order.push_back({node->processor, node});
}

// Picks the waiting node with the most strong successors. A pose owner only blends, so one of its feeders is
// picked instead.
CZPDGNode* CZProcessorGraph::ChooseFromCycle() const {
    CZPDGNode* chosen = nullptr;
    for (CZPDGNode* node = m_first; node; node = node->next)
        if (IsWaiting(node) && (!chosen || node->strongSuccessors > chosen->strongSuccessors)) chosen = node;
    if (!chosen || !chosen->processor->IsPoseOwner()) return chosen;
    for (const CZPDGLink& link : chosen->predecessors)
        if (link.strong && link.node != chosen && IsWaiting(link.node)) return link.node;
    return chosen;
}

void CZProcessorGraph::TakeFromOrder(CZPDGNode* node) {
    if (node->orderIndex >= 0) m_order[size_t(node->orderIndex)] = {};
    node->orderIndex = -1;
}

// Inline, as it runs thousands of times in every tick.
inline void CZProcessorGraph::RunStep(size_t index, bool interactive) {
    const auto [processor, node] = m_order[index];
    if ((m_suspensionApplied && node->suspended) || (!interactive && processor->IsInteractiveOnly())) return;
    const bool requested = processor->IsUpdateRequested();
    if (!requested && !processor->IsAlwaysUpdated() && !processor->NeedsUpdate()) return;
    processor->Update();
    // The update may have removed any processor from the order, even its own.
    if (index < m_order.size() && m_order[index].processor == processor && processor->IsUpdateRequested())
        processor->SetUpdateRequested(false);
}

void CZProcessorGraph::EvaluateNodes(IZUniverseMgr* framework, bool subStep) {
    const bool interactive = framework->IsInteractive();
    if (!m_held) EvaluatePending(framework);
    if (!m_sorted) Sort();
    if (!m_suspensionApplied && m_pending && m_pending->IsController() && !m_held) SuspendConflicting();
    if (!subStep) ForgetChanges();

    for (size_t i = 0; i < m_order.size(); ++i)
        if (m_order[i].processor && (!subStep || m_order[i].node->subStep)) RunStep(i, interactive);
    if (!subStep)
        for (size_t i = 0; i < m_order.size(); ++i)
            if (CZProcessor* processor = m_order[i].processor) processor->OnAllUpdated();

    if (!m_held) DeleteTransientProcessors(framework);
}

bool CZProcessorGraph::Settle(IZUniverseMgr* framework) {
    // A dragged object can affect anything, so run everything.
    if (m_allChanged || (m_pending && !m_pending->IsIdle())) return false;
    if (!m_held) EvaluatePending(framework);

    for (size_t i = 0; i < m_reached.size() && !m_allChanged; ++i) {
        const CZProcessor& processor = *m_reached[i]->processor;
        MarkChanged(processor);
        MarkOutputsChanged(processor);
    }
    if (m_allChanged) return false;

    // The order is still valid if processors have only been removed from it.
    const auto isOutOfOrder = [](const CZPDGNode* node) {
        return node->orderIndex < 0 || node->slotsChanged;
    };
    if (std::any_of(m_reached.begin(), m_reached.end(), isOutOfOrder)) Sort();
    std::vector<size_t> steps;
    steps.reserve(m_reached.size());
    for (const CZPDGNode* node : m_reached)
        if (node->orderIndex >= 0) steps.push_back(size_t(node->orderIndex));
    std::sort(steps.begin(), steps.end());
    ForgetChanges();

    const bool interactive = framework->IsInteractive();
    for (const size_t step : steps)
        if (step < m_order.size() && m_order[step].processor) RunStep(step, interactive);
    for (const size_t step : steps)
        if (step < m_order.size() && m_order[step].processor) m_order[step].processor->OnAllUpdated();
    if (!m_held) DeleteTransientProcessors(framework);
    return true;
}

void CZProcessorGraph::MarkSubStepNodes() {
    RelinkChangedNodes();
    MarkSubStepNodes([](const CZProcessor*) { return true; });
}

// Marks the active simulations that match, and everything that feeds them.
template <class TPredicate>
void CZProcessorGraph::MarkSubStepNodes(const TPredicate& isMeant) {
    std::vector<CZPDGNode*> marked;
    for (CZPDGNode* node = m_first; node; node = node->next) {
        const CZProcessor* processor = node->processor;
        node->subStep |= processor->IsActive() && processor->IsSimulation() && isMeant(processor);
        if (node->subStep) marked.push_back(node);
    }
    while (!marked.empty()) {
        const CZPDGNode* node = marked.back();
        marked.pop_back();
        for (const CZPDGLink& link : node->predecessors) {
            if (link.node->subStep || !link.node->processor->IsActive()) continue;
            link.node->subStep = true;
            marked.push_back(link.node);
        }
    }
}

bool ZProcessorsConflict(const CZProcessor* a, const CZProcessor* b, bool throughOwners) {
    for (int i = 0, countA = a->GetOutputCount(); i < countA; ++i) {
        const CZSlot outputA = a->GetOutput(i);
        if (!outputA.entity) continue;
        const int priority = a->GetPriorityFor(i);
        for (int j = 0, countB = b->GetOutputCount(); j < countB; ++j) {
            const CZSlot outputB = b->GetOutput(j);
            if (!outputB.entity || b->GetPriorityFor(j) < priority) continue;
            if (outputA.Matches(outputB)) return true;

            // Both write to mixers of the same pose.
            if (!throughOwners || outputA.entity == outputB.entity || !outputA.entity->IsProcessor() ||
                !outputB.entity->IsProcessor())
                continue;
            const auto* ownerA = static_cast<const CZProcessor*>(outputA.entity);
            const auto* ownerB = static_cast<const CZProcessor*>(outputB.entity);
            if (!ownerA->IsPoseOwner() || !ownerB->IsPoseOwner()) continue;
            const CZIOEntity* pose = ownerA->GetOutput(0).entity;
            if (pose && pose == ownerB->GetOutput(0).entity &&
                ownerA->MatchParamId(outputA.paramId, outputB.paramId))
                return true;
        }
    }
    return false;
}
