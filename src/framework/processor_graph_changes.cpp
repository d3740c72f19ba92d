// What has changed between two updates, and what that reaches.
#include "entity/processor.h"
#include "framework/processor_graph.h"
#include "scene/composite_object.h"

// Where changes reach far, running everything costs less than finding out what to leave.
void CZProcessorGraph::Reach(const CZProcessor* processor) {
    CZPDGNode* node = processor->GetGraphNode();
    if (!node || node->reached || !processor->IsActive()) return;
    node->reached = true;
    m_reached.push_back(node);
    if (m_reached.size() > m_order.size() / 4) MarkAllChanged();
}

// Whoever reads the entity follows it. Whoever writes it does so anew: several writers add up, and each takes
// what the one before has left.
void CZProcessorGraph::MarkChanged(const CZIOEntity& entity) {
    if (m_allChanged) return;
    for (const CZProcessor* reader : entity.GetInputUsers()) Reach(reader);
    for (const CZProcessor* writer : entity.GetDrivers()) Reach(writer);
    if (entity.IsProcessor()) Reach(static_cast<const CZProcessor*>(&entity));

    // An object tells where it is and how large, and so do the groups around it, without what is hidden.
    const auto reachAround = [this](const CZObject* object) {
        for (; object; object = object->GetParent())
            for (const CZProcessor* reader : object->GetInputUsers()) Reach(reader);
    };
    ZForEachBoxOwner(entity, reachAround);
    if (entity.IsObject()) reachAround(static_cast<const CZObject&>(entity).GetParent());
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
    return !m_allChanged && m_reached.empty() && m_heldProcessors.empty() &&
           !(m_pending && m_pending->IsIdle());
}
