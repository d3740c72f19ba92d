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
        // The object's identity: under an outer object this one, which speaks for the part alone.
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
        // Whatever the object does at its end, up to its destructor, may take and drop references on it
        // once more. One that stays after FinalRelease keeps the object alive until that goes, too.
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
