// The reference count and the interface look-up of a component.
//
// A component derives from its interfaces and from CZComObject, and names the
// interfaces it answers:
//
//     class Sink : public IBindStatusCallback, public CZComObject {
//         void* FindInterface(const GUID& iid) override {
//             return FindAmong<IBindStatusCallback>(this, iid);
//         }
//
// It starts with one reference, which belongs to its creator. When it is made as a
// part of an outer object, that one counts and answers for both, and only the object
// that GetInner returns speaks for this one alone.
#pragma once

#include "platform/com/types.h"

class CZComObject : public virtual IUnknown {
public:
    HRESULT QueryInterface(const GUID& interfaceId, void** out) override;
    ULONG AddRef() override;
    ULONG Release() override;

    IUnknown* GetInner() { return &m_inner; }

protected:
    explicit CZComObject(IUnknown* outer = nullptr) : m_outer(outer), m_inner(*this) {}
    CZComObject(const CZComObject&) = delete;
    CZComObject& operator=(const CZComObject&) = delete;

    // The interface as a pointer of its own type, null when the object lacks it.
    // IUnknown is answered before this is asked.
    virtual void* FindInterface(const GUID& interfaceId) = 0;
    // Runs when the last reference has gone and before the object is deleted, while
    // references may still come and go. One that stays puts the end off.
    virtual void FinalRelease() {}

    template <class... Interfaces, class Object>
    static void* FindAmong(Object* object, const GUID& interfaceId) {
        void* found = nullptr;
        ((interfaceId == Interfaces::iid && (found = static_cast<Interfaces*>(object), true)) || ...);
        return found;
    }

private:
    class Inner final : public IUnknown {
    public:
        explicit Inner(CZComObject& object) : m_object(object) {}
        HRESULT QueryInterface(const GUID& interfaceId, void** out) override;
        ULONG AddRef() override;
        ULONG Release() override;

    private:
        CZComObject& m_object;
    };

    IUnknown* m_outer;  // not referenced: it outlives its parts
    ULONG m_references = 1;
    Inner m_inner;
};
