// What has changed between two updates, and what that reaches.
#include "entity/processor.h"
#include "framework/processor_graph.h"
#include "scene/composite_object.h"

// Where changes reach far, running everything costs less than finding out what can be left out.
void CZProcessorGraph::Reach(const CZProcessor* processor) {
    CZPDGNode* node = processor->GetGraphNode();
    if (!node || node->reached || !processor->IsActive()) return;
    node->reached = true;
    m_reached.push_back(node);
    if (m_reached.size() > m_order.size() / 4) MarkAllChanged();
}

// Those who read the entity follow it. Those who write it do so anew: where there are several, each goes on
// from what the one before has written.
void CZProcessorGraph::MarkChanged(const CZIOEntity& entity) {
    if (m_allChanged) return;
    for (const CZProcessor* reader : entity.GetInputUsers()) Reach(reader);
    for (const CZProcessor* writer : entity.GetDrivers()) Reach(writer);
    if (entity.IsProcessor()) Reach(static_cast<const CZProcessor*>(&entity));

    // Where an object is, and how large, is read at the object itself and at the groups around it. These
    // leave out what is hidden.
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
    return !m_allChanged && m_reached.empty() && m_furtherEdits.empty() &&
           !(m_pending && m_pending->IsIdle());
}
