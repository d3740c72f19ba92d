// Creates handles and finds the objects behind them.
//
// Numbers are never reused, so a closed handle stays invalid and can't refer to a later object.
#pragma once

#include <cstdint>
#include <map>
#include <memory>

// The next number, shared by all tables. Used on the user-interface thread only.
inline uintptr_t NextHandleNumber() {
    static uintptr_t last = 0x10000;
    return last += 4;
}

template <class T, class Handle>
class CZHandleTable {
public:
    Handle Add(std::shared_ptr<T> object) {
        Handle handle = Handle(NextHandleNumber());
        m_objects.emplace(handle, std::move(object));
        return handle;
    }

    // Null for an unknown handle.
    std::shared_ptr<T> Find(Handle handle) const {
        auto found = m_objects.find(handle);
        return found == m_objects.end() ? nullptr : found->second;
    }

    // Closes the handle and returns its object.
    std::shared_ptr<T> Remove(Handle handle) {
        auto found = m_objects.find(handle);
        if (found == m_objects.end()) return nullptr;
        std::shared_ptr<T> object = std::move(found->second);
        m_objects.erase(found);
        return object;
    }

    int GetCount() const { return int(m_objects.size()); }

private:
    std::map<Handle, std::shared_ptr<T>> m_objects;
};
