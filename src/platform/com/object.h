// Reference counting and interface look-up for components.
//
// A component derives from its interfaces and from CZComObject, and names the
// interfaces it has:
//
//     class Sink : public IBindStatusCallback, public CZComObject {
//         void* FindInterface(const GUID& iid) override {
//             return FindAmong<IBindStatusCallback>(this, iid);
//         }
//
// The object starts with one reference, which belongs to its creator. If it is created as part of an outer
// object, that one counts references and handles interface requests for both; only the object returned by
// GetInner represents this part alone.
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

    // Returns the interface as a pointer of its own type; null if the object lacks it. IUnknown is handled
    // before this is called.
    virtual void* FindInterface(const GUID& interfaceId) = 0;
    // Called after the last reference was released, before the object is deleted. References may still be
    // added and released; if one remains, the deletion is postponed.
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
