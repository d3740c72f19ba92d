// Determines the order in which the processors of a universe run.
//
// A processor that writes a value runs before those that read it. The graph links them when one is activated,
// sorts the active ones after a change, and evaluates them all once per update; each runs only if it needs
// to. The order can be stored in a stream, which saves building it when the scene is loaded.
//
// One interactive processor at a time, which follows the user's hand, can be pending. It runs before all
// others; competing processors can be suspended meanwhile, and constraints on the object it moves adopt the
// new relation.
//
// Between two updates, Settle brings the scene up to date on request: the graph knows what has changed since
// the last update, and runs only the processors that the changes reach.
#pragma once

#include <cstddef>
#include <vector>

class CZIOEntity;
class CZIStream;
class CZOStream;
class CZPDGNode;
class CZProcessor;
class IZUniverseMgr;

// A link from a processor that writes a value to one that reads it. Only strong links affect the order.
struct CZPDGLink {
    CZPDGNode* node;
    bool strong;
    bool ofSize = false;  // the reader only needs the size of something that the writer places
};

// A processor in the graph.
class CZPDGNode {
public:
    explicit CZPDGNode(CZProcessor* processor) : processor(processor) {}

    CZProcessor* processor;
    int orderIndex = -1;     // -1: not in the evaluation order
    bool suspended = false;  // paused while the pending processor takes over
    bool subStep = false;    // also runs in the sub-steps of simulations
    bool connected = false;
    bool slotsChanged = false;  // since it was linked
    bool reached = false;       // by a change since the last evaluation
    bool inInteractionSet = false;
    int releaseCount = 0;  // strong predecessors already placed in the order
    int cycle = 0;         // common to the nodes of a cycle; 0: none found
    int streamIndex = -1;
    int strongSuccessors = 0;
    int strongPredecessors = 0;
    std::vector<CZPDGLink> successors;
    std::vector<CZPDGLink> predecessors;
    CZPDGNode* next = nullptr;  // in the order of creation
    CZPDGNode* previous = nullptr;
};

class CZProcessorGraph {
public:
    CZProcessorGraph() = default;
    ~CZProcessorGraph();
    CZProcessorGraph(const CZProcessorGraph&) = delete;
    CZProcessorGraph& operator=(const CZProcessorGraph&) = delete;

    // Only active processors are linked. Don't activate a processor twice: a time-dependent one would be
    // counted twice.
    void AddProcessor(CZProcessor* processor);
    void ActivateProcessor(CZProcessor* processor);
    void DeactivateProcessor(CZProcessor* processor);
    void RemoveProcessor(CZProcessor* processor);
    void OnPriorityChanged(CZProcessor* processor);
    void OnTimeDependenceChanged(CZProcessor* processor, bool on);

    // A sub-step runs only the processors that simulations need.
    void Evaluate(IZUniverseMgr* framework) { EvaluateNodes(framework, false); }
    void EvaluateSubStep(IZUniverseMgr* framework) { EvaluateNodes(framework, true); }
    void MarkSubStepNodes();
    // Reports changes from outside. The graph itself notices processors that are added or removed.
    void MarkChanged(const CZIOEntity& entity);
    void MarkAllChanged() { m_allChanged = true; }
    bool IsSettled() const;
    // Runs the processors that the changes reach. Returns false, without running them, when everything must
    // be evaluated; the caller does that.
    bool Settle(IZUniverseMgr* framework);
    // Deletes interactive processors that have finished their work.
    void DeleteTransientProcessors(IZUniverseMgr* framework);

    // While the graph is frozen, an order can be read or written. Processors that are added meanwhile, and
    // aren't in the order read, join on thawing; SetFrozen(false) returns them.
    std::vector<CZProcessor*> SetFrozen(bool frozen);
    bool IsFrozen() const { return m_frozen; }
    int Read(CZIStream& stream, IZUniverseMgr* framework);
    int Write(CZOStream& stream, IZUniverseMgr* framework);
    bool GetKeepStreamOrder() const { return m_keepStreamOrder; }
    void SetKeepStreamOrder(bool keep) { m_keepStreamOrder = keep; }

    // While held, the pending processor doesn't run, and nothing is suspended for it.
    void SetHeld(bool held) { m_held = held; }
    bool IsHeld() const { return m_held; }

    CZProcessor* GetPendingProcessor() const { return m_pending; }
    int GetNodeCount() const { return m_nodeCount; }
    int GetTimeDependentCount() const { return m_timeDependentCount; }

private:
    struct Record;

    // Nodes and links.
    void AppendNode(CZPDGNode* node);
    void DeleteNode(CZPDGNode* node);
    void Activate(CZProcessor* processor);
    void Deactivate(CZProcessor* processor);
    void ConnectNode(CZPDGNode* node);
    void DisconnectNode(CZPDGNode* node);
    void LinkReaders(CZPDGNode* node);
    void LinkWriters(CZPDGNode* node);
    void RelinkChangedNodes();
    template <class TPredicate>
    void MarkSubStepNodes(const TPredicate& isMeant);

    // The evaluation order.
    void Sort();
    void FindCycles();
    void PlaceFree();
    void Place(CZPDGNode* node);
    void AppendToOrder(CZPDGNode* node);
    CZPDGNode* ChooseFromCycle() const;
    void TakeFromOrder(CZPDGNode* node);
    void EvaluateNodes(IZUniverseMgr* framework, bool subStep);
    void RunStep(size_t index, bool interactive);

    // Changes (processor_graph_changes.cpp).
    void Reach(const CZProcessor* processor);
    void MarkOutputsChanged(const CZProcessor& processor);
    void ForgetChanges();

    // Manipulation (processor_graph_manipulation.cpp).
    void EvaluatePending(IZUniverseMgr* framework);
    void Manipulate(IZUniverseMgr* framework);
    void SuspendConflicting();
    static std::vector<CZProcessor*> FindRivals(const CZProcessor& processor);
    void ResumeSuspended();
    void FindPoseOwners();
    void ForgetPoseOwners();
    void ReleaseOverriddenConstraints(IZUniverseMgr* framework);
    void RecaptureInteractionSet();
    void FindInteractionSet(int paramId);
    void AddToInteractionSet(CZPDGNode* node);
    bool AddWithFeeders(CZPDGNode* node, int paramId);
    void ClearInteractionSet();

    // The stored order (processor_graph_stream.cpp).
    void DeferActivation(CZProcessor* processor);
    std::vector<CZProcessor*> AddDeferred();
    void DropNodes();
    void ForgetManipulation();

    CZPDGNode* m_first = nullptr;
    CZPDGNode* m_last = nullptr;
    int m_nodeCount = 0;
    int m_activeCount = 0;  // nodes with an active processor
    int m_timeDependentCount = 0;

    // The processors in evaluation order; null where one was removed. Kept apart from the nodes, so that an
    // evaluation rarely touches those.
    struct Step {
        CZProcessor* processor;
        CZPDGNode* node;
    };
    std::vector<Step> m_order;
    bool m_sorted = true;
    struct Release {
        CZPDGNode* node;
        size_t nextSuccessor;
    };
    std::vector<Release> m_releases;  // nodes whose successors Place is visiting

    std::vector<CZPDGNode*> m_reached;  // by changes since the last evaluation
    bool m_allChanged = true;

    CZProcessor* m_pending = nullptr;
    // Edits that arrived while another processor was pending. They run in the next evaluation; null
    // where one was deleted.
    std::vector<CZProcessor*> m_furtherEdits;
    bool m_held = false;
    bool m_suspensionApplied = false;
    std::vector<CZPDGNode*> m_poseOwners;  // fed by the pending processor
    bool m_poseOwnersValid = false;
    std::vector<CZPDGNode*> m_interactionSet;  // takes over the new relation after a manipulation
    bool m_interactionSetValid = true;
    int m_interactionMode = 0;  // flags of EZRecapture, only set by streams

    bool m_frozen = false;
    bool m_keepStreamOrder = false;
    bool m_orderTaken = false;
    struct Deferred {
        CZProcessor* processor;
        bool active;
    };
    std::vector<Deferred> m_deferred;  // added while the graph was frozen
};

// Whether two processors write the same value, where b's output has at least the priority of a's. With
// throughOwners, also if they write to different pose mixers of the same pose.
bool ZProcessorsConflict(const CZProcessor* a, const CZProcessor* b, bool throughOwners);
