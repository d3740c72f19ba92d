// Holds one reference on a component's interface and releases it in the end.
#pragma once

#include "platform/com/types.h"

template <class T>
class ComPtr {
public:
    ComPtr() = default;
    ComPtr(T* object) : m_object(object) {
        if (m_object) m_object->AddRef();
    }
    ComPtr(const ComPtr& other) : ComPtr(other.m_object) {}
    ComPtr(ComPtr&& other) noexcept : m_object(other.Detach()) {}
    ~ComPtr() { Reset(); }

    ComPtr& operator=(ComPtr other) noexcept {
        T* object = other.m_object;
        other.m_object = m_object;
        m_object = object;
        return *this;
    }

    T* Get() const { return m_object; }
    T* operator->() const { return m_object; }
    explicit operator bool() const { return m_object != nullptr; }

    void Reset() {
        if (T* object = Detach()) object->Release();
    }
    // Hands the reference to the caller.
    T* Detach() {
        T* object = m_object;
        m_object = nullptr;
        return object;
    }
    // Takes over a reference that the caller holds.
    static ComPtr Adopt(T* object) {
        ComPtr pointer;
        pointer.m_object = object;
        return pointer;
    }
    // For functions that answer an interface through an argument: drops the present
    // one and takes over the reference that is stored.
    T** Receive() {
        Reset();
        return &m_object;
    }

private:
    T* m_object = nullptr;
};

// The object's interface of type T, null when it has none or there is no object.
template <class T>
ComPtr<T> QueryFor(IUnknown* object) {
    void* found = nullptr;
    if (!object || FAILED(object->QueryInterface(T::iid, &found))) return {};
    return ComPtr<T>::Adopt(static_cast<T*>(found));
}
