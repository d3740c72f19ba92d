// A copy of a list of entities, for walks during which any of them may be deleted: deleted ones are skipped.
#pragma once

#include <memory>

#include "core/flex_array.h"
#include "entity/entity.h"

template <class T>
class CZEntitySnapshot {
public:
    explicit CZEntitySnapshot(const CZFlexArray<T*>& list) : m_count(size_t(list.GetCount())) {
        if (m_count == 0) return;  // most lists of links are empty
        m_entities = std::make_unique<CZEntityAddr[]>(m_count);
        for (size_t i = 0; i < m_count; ++i) m_entities[i].SetEntity(list[int(i)]);
    }

    template <class F>
    void ForEach(const F& function) {
        for (size_t i = 0; i < m_count; ++i) Visit(&m_entities[i], function);
    }
    template <class F>
    void ForEachFromEnd(const F& function) {
        for (size_t i = m_count; i-- > 0;) Visit(&m_entities[i], function);
    }

private:
    template <class F>
    static void Visit(CZEntityAddr* entry, const F& function) {
        if (!entry->GetEntity()) return;
        auto* entity = static_cast<T*>(entry->GetEntity());
        entry->Detach();
        function(entity);
    }

    std::unique_ptr<CZEntityAddr[]> m_entities;
    size_t m_count;
};
