// Objects that several owners share.
//
// A new object has a count of 1, which belongs to its creator; the last release deletes it. The count
// isn't atomic: share an object between owners of one thread. CZRefPtr does the counting for its owner:
//
//     CZRefPtr<CZDownloadRequest> request = ZMakeRef<CZDownloadRequest>(...);
#pragma once

#include <cstddef>
#include <utility>

class CZRefCounted {
public:
    CZRefCounted() = default;
    CZRefCounted(const CZRefCounted&) = delete;
    CZRefCounted& operator=(const CZRefCounted&) = delete;

    // Both return the new count.
    int AddRef() { return ++m_count; }
    int Release();
    int GetRefCount() const { return m_count; }

protected:
    // Called once, when the count has reached 0, before the object is deleted.
    virtual void OnLastRelease() {}
    virtual ~CZRefCounted() = default;

private:
    int m_count = 1;
};

template <class T>
class CZRefPtr {
public:
    CZRefPtr() = default;
    CZRefPtr(std::nullptr_t) {}
    CZRefPtr(const CZRefPtr& other) : CZRefPtr(Share(other.m_object)) {}
    CZRefPtr(CZRefPtr&& other) noexcept : m_object(std::exchange(other.m_object, nullptr)) {}
    ~CZRefPtr() {
        if (m_object) m_object->Release();
    }
    CZRefPtr& operator=(CZRefPtr other) noexcept {
        std::swap(m_object, other.m_object);
        return *this;
    }

    // Adds a reference to an object that has other owners.
    static CZRefPtr Share(T* object) {
        if (object) object->AddRef();
        return Adopt(object);
    }
    // Takes over a reference that the caller holds, such as that of a new object.
    static CZRefPtr Adopt(T* object) {
        CZRefPtr reference;
        reference.m_object = object;
        return reference;
    }
    // Hands the reference to the caller, who must release it.
    T* Detach() { return std::exchange(m_object, nullptr); }

    T* Get() const { return m_object; }
    T* operator->() const { return m_object; }
    T& operator*() const { return *m_object; }
    explicit operator bool() const { return m_object != nullptr; }
    bool operator==(const CZRefPtr& other) const { return m_object == other.m_object; }
    bool operator==(const T* object) const { return m_object == object; }

private:
    T* m_object = nullptr;
};

template <class T, class... Args>
CZRefPtr<T> ZMakeRef(Args&&... args) {
    return CZRefPtr<T>::Adopt(new T(std::forward<Args>(args)...));
}
