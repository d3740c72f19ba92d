// The stored state of a control: its property map in a property bag, a stream or a storage.
#include "platform/com/control_base.h"
#include "platform/com/stream.h"

// ---- Single properties

HRESULT CZControlBase::GetProperty(const CZControlProperty& property, VARIANT* value) {
    if (property.member == kZExtentWidthProperty || property.member == kZExtentHeightProperty) {
        value->vt = VT_UI4;
        value->ulVal = DWORD(property.member == kZExtentWidthProperty ? m_extent.cx : m_extent.cy);
        return S_OK;
    }
    const HRESULT result = GetStoredValue(property.member, value);
    return SUCCEEDED(result) ? VariantChangeType(value, value, property.type) : result;
}

HRESULT CZControlBase::GetStoredValue(DISPID property, VARIANT* value) {
    const DISPPARAMS none;
    return GetDispatch()->Invoke(property, DISPATCH_PROPERTYGET, &none, value);
}

HRESULT CZControlBase::LoadProperty(const CZControlProperty& property, const VARIANT& value) {
    if (property.member == kZExtentWidthProperty || property.member == kZExtentHeightProperty) {
        VARIANT length;
        HRESULT result = VariantChangeType(&length, &value, VT_UI4);
        if (SUCCEEDED(result)) {
            (property.member == kZExtentWidthProperty ? m_extent.cx : m_extent.cy) = length.lVal;
        }
        return result;
    }

    // Skip read-only properties, which a saved state contains, too.
    if (!FindDispatchMember(*m_description.dispatchType, property.member, DISPATCH_PROPERTYPUT)) return S_OK;
    if (property.skipEmpty && value.vt == VT_BSTR && SysStringLen(value.bstrVal) == 0) return S_OK;
    VARIANT argument = value;
    const DISPPARAMS parameters = {&argument, 1};
    return GetDispatch()->Invoke(property.member, DISPATCH_PROPERTYPUT, &parameters, nullptr);
}

HRESULT CZControlBase::GetClassID(GUID* classId) {
    *classId = m_description.classId;
    return S_OK;
}

HRESULT CZControlBase::InitNew() {
    return S_OK;
}

HRESULT CZControlBase::IsDirty() {
    return m_dirty ? S_OK : S_FALSE;
}

// ---- Property bags

HRESULT CZControlBase::Load(IPropertyBag* bag) {
    for (int i = 0; i < m_description.propertyCount; i++) {
        const CZControlProperty& property = m_description.properties[i];
        VARIANT value;
        value.vt = property.type;
        if (FAILED(bag->Read(property.name, &value))) continue;
        HRESULT result = LoadProperty(property, value);
        VariantClear(&value);
        if (FAILED(result)) return E_FAIL;
    }
    m_dirty = false;
    return S_OK;
}

HRESULT CZControlBase::Save(IPropertyBag* bag, BOOL clearDirty) {
    for (int i = 0; i < m_description.propertyCount; i++) {
        const CZControlProperty& property = m_description.properties[i];
        VARIANT value;
        HRESULT result = GetProperty(property, &value);
        if (SUCCEEDED(result)) result = bag->Write(property.name, &value);
        VariantClear(&value);
        if (FAILED(result)) return result;
    }
    if (clearDirty) m_dirty = false;
    return S_OK;
}

// ---- Streams: a version, then for each property its type and its value

static constexpr DWORD kStreamVersion = 1;
static constexpr DWORD kMaxTextLength = 0x100000;

static bool ReadExactly(IStream* stream, void* out, size_t size) {
    ULONG read = 0;
    return stream->Read(out, ULONG(size), &read) == S_OK && read == size;
}

static bool WriteExactly(IStream* stream, const void* data, size_t size) {
    ULONG written = 0;
    return SUCCEEDED(stream->Write(data, ULONG(size), &written)) && written == size;
}

// Reads a value of the expected type.
static bool ReadValue(IStream* stream, VARTYPE type, VARIANT* value) {
    VARTYPE stored = VT_EMPTY;
    DWORD word = 0;
    if (!ReadExactly(stream, &stored, sizeof stored) || stored != type) return false;
    if (!ReadExactly(stream, &word, sizeof word)) return false;
    if (type == VT_BSTR) {
        if (word > kMaxTextLength) return false;
        value->bstrVal = SysAllocStringLen(nullptr, word);
        value->vt = VT_BSTR;
        return value->bstrVal && ReadExactly(stream, value->bstrVal, word * sizeof(OLECHAR));
    }
    value->vt = type;
    value->ulVal = word;
    return true;
}

static bool WriteValue(IStream* stream, const VARIANT& value) {
    if (!WriteExactly(stream, &value.vt, sizeof value.vt)) return false;
    if (value.vt != VT_BSTR) return WriteExactly(stream, &value.ulVal, sizeof value.ulVal);
    const DWORD length = SysStringLen(value.bstrVal);
    return WriteExactly(stream, &length, sizeof length) &&
           WriteExactly(stream, value.bstrVal, length * sizeof(OLECHAR));
}

HRESULT CZControlBase::Load(IStream* stream) {
    DWORD version = 0;
    if (!ReadExactly(stream, &version, sizeof version) || version != kStreamVersion) return E_FAIL;
    for (int i = 0; i < m_description.propertyCount; i++) {
        const CZControlProperty& property = m_description.properties[i];
        VARIANT value;
        const bool done =
            ReadValue(stream, property.type, &value) && SUCCEEDED(LoadProperty(property, value));
        VariantClear(&value);
        if (!done) return E_FAIL;
    }
    m_dirty = false;
    return S_OK;
}

HRESULT CZControlBase::Save(IStream* stream, BOOL clearDirty) {
    if (!WriteExactly(stream, &kStreamVersion, sizeof kStreamVersion)) return E_FAIL;
    for (int i = 0; i < m_description.propertyCount; i++) {
        VARIANT value;
        const bool done =
            SUCCEEDED(GetProperty(m_description.properties[i], &value)) && WriteValue(stream, value);
        VariantClear(&value);
        if (!done) return E_FAIL;
    }
    if (clearDirty) m_dirty = false;
    return S_OK;
}

// ---- Storages

static constexpr const OLECHAR* kContentsName = u"Contents";

HRESULT CZControlBase::InitNew(IStorage* storage) {
    return InitNew();
}

HRESULT CZControlBase::Load(IStorage* storage) {
    CZComPtr<IStream> stream;
    HRESULT result = storage->OpenStream(kContentsName, stream.Receive());
    return SUCCEEDED(result) ? Load(stream.Get()) : result;
}

HRESULT CZControlBase::Save(IStorage* storage) {
    CZComPtr<IStream> stream;
    HRESULT result = storage->CreateStream(kContentsName, stream.Receive());
    return SUCCEEDED(result) ? Save(stream.Get(), true) : result;
}
