// Owns one reference to a component's interface.
#pragma once

#include "platform/com/types.h"

template <class T>
class CZComPtr {
public:
    CZComPtr() = default;
    CZComPtr(T* object) : m_object(object) {
        if (m_object) m_object->AddRef();
    }
    CZComPtr(const CZComPtr& other) : CZComPtr(other.m_object) {}
    CZComPtr(CZComPtr&& other) noexcept : m_object(other.Detach()) {}
    ~CZComPtr() { Reset(); }

    CZComPtr& operator=(CZComPtr other) noexcept {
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
    static CZComPtr Adopt(T* object) {
        CZComPtr pointer;
        pointer.m_object = object;
        return pointer;
    }
    // For functions that return an interface through an argument: releases the present reference, and takes
    // over the new one.
    T** Receive() {
        Reset();
        return &m_object;
    }

private:
    T* m_object = nullptr;
};

// The object's interface of type T, null when it has none or there is no object.
template <class T>
CZComPtr<T> QueryFor(IUnknown* object) {
    void* found = nullptr;
    if (!object || FAILED(object->QueryInterface(T::iid, &found))) return {};
    return CZComPtr<T>::Adopt(static_cast<T*>(found));
}
