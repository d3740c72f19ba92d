#include "platform/com/object.h"

HRESULT CZComObject::QueryInterface(const GUID& interfaceId, void** out) {
    return m_outer ? m_outer->QueryInterface(interfaceId, out) : m_inner.QueryInterface(interfaceId, out);
}

ULONG CZComObject::AddRef() {
    return m_outer ? m_outer->AddRef() : m_inner.AddRef();
}

ULONG CZComObject::Release() {
    return m_outer ? m_outer->Release() : m_inner.Release();
}

HRESULT CZComObject::Inner::QueryInterface(const GUID& interfaceId, void** out) {
    if (!out) return E_POINTER;
    if (interfaceId == IUnknown::iid) {
        // Return the object's identity: with an outer object, that is the inner one, which represents only
        // this part.
        *out = m_object.m_outer ? static_cast<IUnknown*>(this) : static_cast<IUnknown*>(&m_object);
        AddRef();
        return S_OK;
    }
    *out = m_object.FindInterface(interfaceId);
    if (!*out) return E_NOINTERFACE;
    m_object.AddRef();
    return S_OK;
}

ULONG CZComObject::Inner::AddRef() {
    return ++m_object.m_references;
}

ULONG CZComObject::Inner::Release() {
    ULONG left = --m_object.m_references;
    if (left == 0) {
        // The object's clean-up, including its destructor, may add and release references again. If one
        // remains after FinalRelease, the object stays alive until it is released, too.
        m_object.m_references = 1;
        m_object.FinalRelease();
        left = m_object.m_references - 1;
        if (left == 0)
            delete &m_object;
        else
            m_object.m_references = left;
    }
    return left;
}
