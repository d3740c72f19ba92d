// A list of entities as it was, for walks in which any of them may be deleted: what has gone meanwhile is
// passed over.
#pragma once

#include <deque>

#include "core/flex_array.h"
#include "entity/entity.h"

template <class T>
class CZEntitySnapshot {
public:
    explicit CZEntitySnapshot(const CZFlexArray<T*>& list) {
        for (T* entity : list) m_entities.emplace_back(entity);
    }

    template <class F>
    void ForEach(const F& function) {
        for (CZEntityAddr& entry : m_entities) Visit(&entry, function);
    }
    template <class F>
    void ForEachFromEnd(const F& function) {
        for (size_t i = m_entities.size(); i-- > 0;) Visit(&m_entities[i], function);
    }

private:
    template <class F>
    static void Visit(CZEntityAddr* entry, const F& function) {
        if (!entry->GetEntity()) return;
        auto* entity = static_cast<T*>(entry->GetEntity());
        entry->Detach();
        function(entity);
    }

    std::deque<CZEntityAddr> m_entities;
};
