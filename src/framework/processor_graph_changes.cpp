// Tracks the changes between two updates and the processors that they reach.
#include "entity/processor.h"
#include "framework/processor_graph.h"
#include "scene/box_sources.h"
#include "scene/composite_object.h"

// When changes reach too many processors, running everything is cheaper than working out the rest.
void CZProcessorGraph::Reach(const CZProcessor* processor) {
    CZPDGNode* node = processor->GetGraphNode();
    if (!node || node->reached || !processor->IsActive()) return;
    node->reached = true;
    m_reached.push_back(node);
    if (m_reached.size() > m_order.size() / 4) MarkAllChanged();
}

// Marks the readers of an entity, which depend on it, and its writers, since each of several writers builds
// on the result of the one before.
void CZProcessorGraph::MarkChanged(const CZIOEntity& entity) {
    if (m_allChanged) return;
    for (const CZProcessor* reader : entity.GetInputUsers()) Reach(reader);
    for (const CZProcessor* writer : entity.GetDrivers()) Reach(writer);
    if (entity.IsProcessor()) Reach(static_cast<const CZProcessor*>(&entity));

    ZForEachBoxOwner(entity, kZWholeEntity, [this](const CZObject* object) {
        for (const CZProcessor* reader : object->GetInputUsers()) Reach(reader);
    });
}

void CZProcessorGraph::MarkOutputsChanged(const CZProcessor& processor) {
    for (int i = 0, count = processor.GetOutputCount(); i < count && !m_allChanged; ++i)
        if (const CZIOEntity* entity = processor.GetOutput(i).entity; entity && entity != &processor)
            MarkChanged(*entity);
}

void CZProcessorGraph::ForgetChanges() {
    for (CZPDGNode* node : m_reached) node->reached = false;
    m_reached.clear();
    m_allChanged = false;
}

bool CZProcessorGraph::IsSettled() const {
    return !m_allChanged && m_reached.empty() && m_furtherEdits.empty() &&
           !(m_pending && m_pending->IsIdle());
}
