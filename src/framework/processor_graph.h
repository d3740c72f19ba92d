// Decides in which order the processors of a universe run.
//
// A processor that writes what another one reads runs before it. The graph links the two when one is
// activated, sorts what is active after a change, and then evaluates everything once per update, each
// processor only when it asks for it. The order can be stored in a stream, so that a loaded scene needn't
// be linked anew.
//
// One interactive processor at a time, which follows the user's hand, can be pending: it runs before the
// others, those that want the same can be suspended meanwhile, and constraints that it moves take the new
// relation as their own.
//
// Who looks at the scene between two updates needn't wait for the next one: the graph knows what has changed
// since the last one, and runs only what that reaches (Settle).
#pragma once

#include <cstddef>
#include <vector>

class CZIOEntity;
class CZIStream;
class CZOStream;
class CZPDGNode;
class CZProcessor;
class IZUniverseMgr;

// One node reads what the other writes. Only strong links count for the order.
struct CZPDGLink {
    CZPDGNode* node;
    bool strong;
    bool ofBox = false;  // only where an object is or how large is read
};

// A processor that takes part.
class CZPDGNode {
public:
    explicit CZPDGNode(CZProcessor* processor) : processor(processor) {}

    CZProcessor* processor;
    int orderIndex = -1;     // -1: not in the evaluation order
    bool suspended = false;  // rests while the pending processor takes over
    bool subStep = false;    // runs in the sub-steps of simulations too
    bool connected = false;
    bool slotsChanged = false;  // since it was connected
    bool reached = false;       // by a change since the last evaluation
    bool inInteractionSet = false;
    int releaseCount = 0;  // strong predecessors that stand in the order already
    int streamIndex = -1;
    int strongSuccessors = 0;
    int strongPredecessors = 0;
    std::vector<CZPDGLink> successors;
    std::vector<CZPDGLink> predecessors;
    CZPDGNode* next = nullptr;  // of all nodes, in the order in which they came
    CZPDGNode* previous = nullptr;
};

class CZProcessorGraph {
public:
    CZProcessorGraph() = default;
    ~CZProcessorGraph();
    CZProcessorGraph(const CZProcessorGraph&) = delete;
    CZProcessorGraph& operator=(const CZProcessorGraph&) = delete;

    // A processor is linked only while it is active. Activating one that is active already counts it twice
    // among the time-dependent ones: callers ask for a change only.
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
    // Tells what has been changed from outside. The graph itself notes which processors come and go.
    void MarkChanged(const CZIOEntity& entity);
    void MarkAllChanged() { m_allChanged = true; }
    bool IsSettled() const;
    // Runs what the changes reach. False when only an evaluation of everything will do, which is left to the
    // caller.
    bool Settle(IZUniverseMgr* framework);
    // Deletes the interactive processors that have done their work.
    void DeleteTransientProcessors(IZUniverseMgr* framework);

    // While the graph is frozen, an order can be read into it or written. What is added meanwhile and isn't
    // in the order that was read joins when the graph thaws, and is answered then.
    std::vector<CZProcessor*> SetFrozen(bool frozen);
    bool IsFrozen() const { return m_frozen; }
    int Read(CZIStream& stream, IZUniverseMgr* framework);
    int Write(CZOStream& stream, IZUniverseMgr* framework);
    bool GetKeepStreamOrder() const { return m_keepStreamOrder; }
    void SetKeepStreamOrder(bool keep) { m_keepStreamOrder = keep; }

    // Held, the graph leaves the pending processor and what it would do to others alone.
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
    void PlaceFree(bool waitsForBoxes);
    void Place(CZPDGNode* node, bool waitsForBoxes);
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
    int m_activeCount = 0;  // nodes whose processor is active
    int m_timeDependentCount = 0;

    // The processors in the order in which they run, with gaps (null) where one has gone since. Held apart
    // from the nodes, which an evaluation needn't look at.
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
    std::vector<Release> m_releases;  // the nodes whose successors Place is going through

    std::vector<CZPDGNode*> m_reached;  // by changes since the last evaluation
    bool m_allChanged = true;

    CZProcessor* m_pending = nullptr;
    // Idle ones that came while another was pending, until the next evaluation; null where one has gone.
    std::vector<CZProcessor*> m_furtherEdits;
    bool m_held = false;
    bool m_suspensionApplied = false;
    std::vector<CZPDGNode*> m_poseOwners;  // fed by the pending processor
    bool m_poseOwnersValid = false;
    std::vector<CZPDGNode*> m_interactionSet;  // recaptured after a manipulation
    bool m_interactionSetValid = true;
    int m_interactionMode = 0;  // flags of EZRecapture; only streams set it

    bool m_frozen = false;
    bool m_keepStreamOrder = false;
    bool m_orderTaken = false;
    struct Deferred {
        CZProcessor* processor;
        bool active;
    };
    std::vector<Deferred> m_deferred;  // what came while the graph was frozen
};

// Whether two processors write the same: an output of the first one meets an output of the second one with
// at least its priority. throughOwners also looks behind the pose mixers that they write to.
bool ZProcessorsConflict(const CZProcessor* a, const CZProcessor* b, bool throughOwners);
