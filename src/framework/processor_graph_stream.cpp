// The evaluation order in a stream.
//
//   int32 length of what follows, bool whether there is an order; if so:
//   int32 node count, for each node: processor, 5 flags, int32 release count
//   int32 length of the order, node indices
//   int32 node count, for each node: uint16 weak and strong successor counts, node indices of both
//   int32 interaction mode
//
// A node index takes 2 bytes below 65535 nodes, else 4.
#include <utility>

#include "core/persist_context.h"
#include "entity/processor.h"
#include "entity/universe_mgr.h"
#include "framework/processor_graph.h"
#include "scene/box_sources.h"

namespace {

constexpr int kShortIndexEnd = 65535;
constexpr int kMaxLinks = 65535;
constexpr int kNoShortIndex = 65535;
constexpr int kNoIndex = 0x7FFFFFFF;

constexpr int kNodeSize = 9;
constexpr int kLinkListSize = 4;

bool ReadsBox(const CZProcessor& processor) {
    for (int i = 0, count = processor.GetInputCount(); i < count; ++i)
        if (ZIsBoxParam(processor.GetInput(i).paramId)) return true;
    return false;
}

}  // namespace

// The record while it is being read. Nothing in it is trusted, neither its counts nor that each node appears
// only once.
struct CZProcessorGraph::Record {
    CZIStream& stream;
    int64_t end;
    bool shortIndices = false;
    std::vector<CZPDGNode*> nodes;  // by index; null where the processor is missing

    // Reads a count of items that take at least so many bytes each, and refuses more than the record can
    // hold.
    int ReadCount(int size, int* count) {
        int status = stream.ReadInt(count);
        if (!ZFailed(status) && (*count < 0 || int64_t(*count) * size > end - stream.Tell()))
            status = kZBadStream;
        return status;
    }
    int GetIndexSize() const { return shortIndices ? 2 : 4; }
    // Returns null for an index without a node.
    int ReadNode(CZPDGNode** node) {
        int index = 0;
        const int status = shortIndices ? stream.ReadUShortToInt(&index) : stream.ReadInt(&index);
        *node =
            !ZFailed(status) && index >= 0 && size_t(index) < nodes.size() ? nodes[size_t(index)] : nullptr;
        return status;
    }

    int ReadNodes(CZProcessorGraph* graph, IZUniverseMgr* framework);
    int ReadOrder(CZProcessorGraph* graph);
    int ReadLinks();
};

int CZProcessorGraph::Record::ReadNodes(CZProcessorGraph* graph, IZUniverseMgr* framework) {
    int count = 0;
    int status = ReadCount(kNodeSize, &count);
    if (ZFailed(status)) return status;
    shortIndices = count < kShortIndexEnd;
    nodes.reserve(size_t(count));

    for (int i = 0; i < count; ++i) {
        CZEntity* entity = nullptr;
        if (ZFailed(framework->ReadEntityRef(stream, kZClassProcessor, &entity))) entity = nullptr;
        bool connected = false, inSet = false, subStep = false, active = false, alwaysUpdate = false;
        int releaseCount = 0;
        stream.ReadBools5(&connected, &inSet, &subStep, &active, &alwaysUpdate);
        status = stream.ReadInt(&releaseCount);
        if (ZFailed(status)) return status;

        // A processor has only one node, even if the record names it twice.
        auto* processor = static_cast<CZProcessor*>(entity);
        if (!processor || processor->GetGraphNode()) {
            nodes.push_back(nullptr);
            continue;
        }
        auto* node = new CZPDGNode(processor);
        node->subStep = subStep;
        node->releaseCount = releaseCount;
        graph->AppendNode(node);
        nodes.push_back(node);
        if (active) {
            processor->OnActivated();
            processor->SetActive(true);
            processor->SetUpdateRequested(true);
            node->connected = connected;
            ++graph->m_activeCount;
        }
        if (alwaysUpdate) processor->SetAlwaysUpdate(true);
    }
    return kZDone;
}

int CZProcessorGraph::Record::ReadOrder(CZProcessorGraph* graph) {
    int count = 0;
    int status = ReadCount(GetIndexSize(), &count);
    if (ZFailed(status)) return status;
    graph->m_order.reserve(size_t(graph->m_activeCount));
    for (int i = 0; i < count && !ZFailed(status); ++i) {
        CZPDGNode* node = nullptr;
        status = ReadNode(&node);
        if (!node || node->orderIndex >= 0 || !node->processor->IsActive()) continue;
        graph->AppendToOrder(node);
    }
    return status;
}

int CZProcessorGraph::Record::ReadLinks() {
    int count = 0;
    int status = ReadCount(kLinkListSize, &count);
    if (ZFailed(status)) return status;
    if (size_t(count) != nodes.size()) return kZFailed;

    for (CZPDGNode* node : nodes) {
        int counts[2] = {0, 0};  // weak, strong
        stream.ReadUShortToInt(&counts[0]);
        status = stream.ReadUShortToInt(&counts[1]);
        if (ZFailed(status)) return status;
        for (const bool strong : {false, true}) {
            for (int i = 0; i < counts[strong]; ++i) {
                CZPDGNode* successor = nullptr;
                status = ReadNode(&successor);
                if (ZFailed(status)) return status;
                if (!node || !successor || !node->connected || !successor->connected) continue;
                node->successors.push_back({successor, strong});
                successor->predecessors.push_back({node, strong});
                node->strongSuccessors += strong;
                successor->strongPredecessors += strong;
            }
        }
    }
    return kZDone;
}

int CZProcessorGraph::Read(CZIStream& stream, IZUniverseMgr* framework) {
    int length = 0;
    int status = stream.ReadInt(&length);
    if (ZFailed(status)) return status;
    const int64_t start = stream.Tell();
    if (length < 0 || length > stream.GetBytesLeft()) return stream.Fail();
    bool hasOrder = false;
    status = stream.ReadBool(&hasOrder);
    if (ZFailed(status)) return status;

    Record record = {stream, start + length, false, {}};
    if (!hasOrder || !m_frozen || stream.GetMode() != kZStreamFile || m_nodeCount > 0)
        return stream.Seek(record.end);

    status = record.ReadNodes(this, framework);
    if (!ZFailed(status)) status = record.ReadOrder(this);
    if (!ZFailed(status)) status = record.ReadLinks();
    if (!ZFailed(status)) status = stream.ReadInt(&m_interactionMode);
    if (ZFailed(status)) {
        // Discard a partial order: all processors are then added the normal way.
        DropNodes();
        return status;
    }

    // Link and sort whatever the record left out or duplicated, like new processors. The record doesn't tell
    // which links concern a size; these are made anew when the order next changes.
    m_sorted = int(m_order.size()) == m_activeCount;
    for (CZPDGNode* node = m_first; node; node = node->next) {
        if (!node->processor->IsActive()) continue;
        node->slotsChanged = ReadsBox(*node->processor);
        if (node->connected) continue;
        ConnectNode(node);
        m_sorted = false;
    }
    ForgetManipulation();
    m_orderTaken = true;
    return stream.Seek(record.end);
}

void CZProcessorGraph::ForgetManipulation() {
    ClearInteractionSet();
    m_interactionSetValid = false;
    ForgetPoseOwners();
    m_pending = nullptr;
    m_furtherEdits.clear();
    m_suspensionApplied = false;
    m_held = false;
}

void CZProcessorGraph::DropNodes() {
    while (m_last) {
        CZProcessor* processor = m_last->processor;
        if (processor->IsActive()) {
            processor->OnDeactivated();
            processor->SetAlwaysUpdate(false);
        }
        DeleteNode(m_last);
        processor->SetActive(false);
    }
    m_order.clear();
    m_interactionMode = 0;
}

// ---- Processors added while the graph is frozen

void CZProcessorGraph::DeferActivation(CZProcessor* processor) {
    for (size_t i = m_deferred.size(); i-- > 0;) {
        if (m_deferred[i].processor != processor) continue;
        m_deferred[i].active = true;
        return;
    }
    m_deferred.push_back({processor, true});
}

std::vector<CZProcessor*> CZProcessorGraph::SetFrozen(bool frozen) {
    m_frozen = frozen;
    MarkAllChanged();
    return frozen ? std::vector<CZProcessor*>() : AddDeferred();
}

std::vector<CZProcessor*> CZProcessorGraph::AddDeferred() {
    std::vector<CZProcessor*> added;
    const std::vector<Deferred> deferred = std::exchange(m_deferred, {});
    const bool orderTaken = std::exchange(m_orderTaken, false);
    for (const Deferred& entry : deferred) {
        CZProcessor* processor = entry.processor;

        // Time-dependent processors were counted on arrival, so only adjust nodes that the order brought
        // along.
        if (processor->GetGraphNode()) {
            if (entry.active && !processor->IsActive()) Activate(processor);
            if (!entry.active && processor->IsActive()) Deactivate(processor);
            continue;
        }
        // A stored order never contains interactive processors.
        if (orderTaken && processor->IsInteractive()) continue;
        AddProcessor(processor);
        if (entry.active) Activate(processor);
        added.push_back(processor);
    }

    // A stored order also tells which processors run in sub-steps; without one, mark them now.
    if (!orderTaken) MarkSubStepNodes();
    return added;
}

// ---- Writing

int CZProcessorGraph::Write(CZOStream& stream, IZUniverseMgr* framework) {
    const int64_t lengthPosition = stream.Tell();
    stream.WriteInt(0);

    // Links are counted in 16 bits. If a node has more, the order isn't stored, and readers rebuild the
    // graph.
    bool hasOrder = m_frozen && stream.GetMode() == kZStreamFile;
    if (hasOrder && !m_sorted) Sort();
    for (const CZPDGNode* node = m_first; node && hasOrder; node = node->next)
        hasOrder = node->successors.size() <= kMaxLinks;
    stream.WriteBool(hasOrder);
    if (!hasOrder) return stream.PatchLengthAt(lengthPosition);

    int count = 0;
    for (CZPDGNode* node = m_first; node; node = node->next) node->streamIndex = count++;
    const bool shortIndices = count < kShortIndexEnd;
    const auto writeIndex = [&](const CZPDGNode* node) {
        if (shortIndices)
            stream.WriteUShort(node ? node->streamIndex : kNoShortIndex);
        else
            stream.WriteInt(node ? node->streamIndex : kNoIndex);
    };

    stream.WriteInt(count);
    for (const CZPDGNode* node = m_first; node; node = node->next) {
        framework->WriteEntityRef(stream, node->processor);
        stream.WriteBools5(node->connected, node->inInteractionSet, node->subStep,
                           node->processor->IsActive(), node->processor->IsAlwaysUpdated());
        stream.WriteInt(node->releaseCount);
    }

    stream.WriteInt(int(m_order.size()));
    for (const Step& step : m_order) writeIndex(step.node);

    stream.WriteInt(count);
    for (const CZPDGNode* node = m_first; node; node = node->next) {
        stream.WriteUShort(int(node->successors.size()) - node->strongSuccessors);
        stream.WriteUShort(node->strongSuccessors);
        for (const bool strong : {false, true})
            for (const CZPDGLink& link : node->successors)
                if (link.strong == strong) writeIndex(link.node);
    }
    stream.WriteInt(m_interactionMode);
    return stream.PatchLengthAt(lengthPosition);
}
