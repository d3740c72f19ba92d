/*
 * Carries out calls by name or number and describes types, both from the same member tables.
 * DispatchGetIDsOfNames turns a name into a number; DispatchInvoke then finds the entry for that
 * number and kind, brings the arguments into the declared order and types, and runs the entry's
 * function. CZTypeInfo reads the same entries for callers that list members, and for a class leads
 * on to its interfaces. Separate functions enter a type library in the registry and remove it.
 */
#include "platform/com/automation.h"

#include <cstdio>
#include <cstring>
#include <string>

#include "platform/com/class_registry.h"
#include "platform/com/dispatch_member.h"
#include "platform/com/object.h"
#include "platform/registry.h"
#include "platform/text.h"
#include "platform/url.h"

// ---- Calls

HRESULT DispatchGetIDsOfNames(const CZTypeDescription& type, const OLECHAR* name, DISPID* member) {
    const std::string bytes = ToCodePage(name);
    for (int i = 0; i < type.memberCount; i++) {
        if (IsSameName(type.members[i].name, bytes)) {
            *member = type.members[i].id;
            return S_OK;
        }
    }
    *member = DISPID_UNKNOWN;
    return DISP_E_UNKNOWNNAME;
}

// Entries may share an id, such as one that reads a property and one that writes it, so the kind
// has to match too. The first fitting entry in table order wins.
const CZDispatchMember* FindDispatchMember(const CZTypeDescription& type, DISPID id, WORD kinds) {
    for (int i = 0; i < type.memberCount; i++) {
        if (type.members[i].id == id && type.members[i].kind & kinds) return &type.members[i];
    }
    return nullptr;
}

HRESULT DispatchInvoke(const CZTypeDescription& type, IDispatch* object, DISPID id, WORD kind,
                       const DISPPARAMS* parameters, VARIANT* result) {
    const CZDispatchMember* member = FindDispatchMember(type, id, kind);
    if (!member) return DISP_E_MEMBERNOTFOUND;
    const int count = parameters ? int(parameters->cArgs) : 0;
    // No argument is optional. The match also bounds the index into the two arrays below, provided
    // that no table entry declares more than kZMaxDispatchParams parameters.
    if (count != member->paramCount) return DISP_E_BADPARAMCOUNT;

    // Arguments are passed in reverse order. Those of the wrong type are converted; the others still belong
    // to the caller.
    VARIANT arguments[kZMaxDispatchParams], converted[kZMaxDispatchParams];
    HRESULT answer = S_OK;
    for (int i = 0; i < count && SUCCEEDED(answer); i++) {
        // With three arguments, the first parameter takes rgvarg[2] and the last rgvarg[0].
        const VARIANT& given = parameters->rgvarg[count - 1 - i];
        if (given.vt == member->paramTypes[i]) {
            arguments[i] = given;
        } else {
            // A failed conversion ends the loop and skips the call, but still reaches the clean-up
            // at the end; result is then left untouched.
            answer = VariantChangeType(&converted[i], &given, member->paramTypes[i]);
            arguments[i] = converted[i];
        }
    }

    if (SUCCEEDED(answer)) {
        VARIANT returned;
        answer = member->call(object, arguments, &returned);
        if (result) {
            *result = returned;
        } else {
            VariantClear(&returned);
        }
    }
    // Frees what the conversions made. Clearing arguments instead would also release values that
    // the caller owns. Unused elements are cleared too, which relies on a VARIANT starting out
    // empty.
    for (VARIANT& value : converted) VariantClear(&value);
    return answer;
}

// ---- Type libraries in the registry

static std::string GetLibraryKey(const CZTypeLibrary& library) {
    char id[kZGuidTextSize];
    StringFromGUID(library.id, id);
    return std::string("TypeLib\\") + id;
}

HRESULT RegisterTypeLib(const CZTypeLibrary& library) {
    char version[20];
    snprintf(version, sizeof version, "\\%d.%d", library.majorVersion, library.minorVersion);
    HKEY key = nullptr;
    if (RegCreateKeyExA(HKEY_CLASSES_ROOT, (GetLibraryKey(library) + version).c_str(), &key) !=
        LONG(ERROR_SUCCESS)) {
        return E_FAIL;
    }
    RegSetValueExA(key, nullptr, library.name);
    RegSetValueExA(key, "HelpText", library.helpText);
    RegCloseKey(key);
    return S_OK;
}

HRESULT UnRegisterTypeLib(const CZTypeLibrary& library) {
    // Removes the key above the versions, so other registered versions of the library disappear
    // with it.
    LONG result = RegDeleteTreeA(HKEY_CLASSES_ROOT, GetLibraryKey(library).c_str());
    return result == LONG(ERROR_SUCCESS) ? S_OK : E_FAIL;
}

// ---- Type information

static BSTR ToBstr(const char* text) {
    if (!text) return nullptr;
    const int length = int(strlen(text));
    BSTR out = SysAllocStringLen(nullptr, UINT(length));
    if (out) MultiByteToWideChar(CP_ACP, text, length, out, length);
    return out;
}

namespace {

class CZTypeInfo final : public ITypeInfo, public CZComObject {
public:
    explicit CZTypeInfo(const CZTypeDescription& type) : m_type(type) {}

    HRESULT GetTypeAttr(TYPEATTR* attributes) override {
        *attributes = {m_type.id, m_type.kind, WORD(m_type.memberCount), GetInterfaceCount()};
        return S_OK;
    }
    HRESULT GetFuncDesc(UINT index, FUNCDESC* out) override {
        if (index >= UINT(m_type.memberCount)) return E_INVALIDARG;
        const CZDispatchMember& member = m_type.members[index];
        *out = {member.id, member.kind, WORD(member.paramCount), {}, member.resultType};
        memcpy(out->paramTypes, member.paramTypes, sizeof out->paramTypes);
        return S_OK;
    }
    HRESULT GetNames(DISPID id, BSTR* names, UINT room, UINT* count) override {
        *count = 0;
        const CZDispatchMember* member = FindDispatchMember(m_type, id, 0xFFFF);
        if (!member) return DISP_E_MEMBERNOTFOUND;
        // Parameters without a name are left out, so count can be lower than paramCount + 1. With
        // room for 1, just the member's name is returned.
        if (room > 0) names[(*count)++] = ToBstr(member->name);
        for (const char* name : member->paramNames) {
            if (name && *count < room) names[(*count)++] = ToBstr(name);
        }
        return S_OK;
    }
    HRESULT GetDocumentation(DISPID id, BSTR* name, BSTR* helpText) override {
        const CZDispatchMember* member = FindDispatchMember(m_type, id, 0xFFFF);
        if (!member && id != MEMBERID_NIL) return DISP_E_MEMBERNOTFOUND;
        if (name) *name = ToBstr(member ? member->name : m_type.name);
        if (helpText) *helpText = ToBstr(member ? member->helpText : m_type.helpText);
        return S_OK;
    }
    HRESULT GetImplTypeFlags(UINT index, int* flags) override {
        // Interface 0 gets the flag value 1, and interface 1, the event interface, 1 | 2 = 3.
        if (index >= GetInterfaceCount()) return E_INVALIDARG;
        *flags = IMPLTYPEFLAG_FDEFAULT | (index ? IMPLTYPEFLAG_FSOURCE : 0);
        return S_OK;
    }
    HRESULT GetRefTypeOfImplType(UINT index, HREFTYPE* reference) override {
        if (index >= GetInterfaceCount()) return E_INVALIDARG;
        *reference = index;
        return S_OK;
    }
    HRESULT GetRefTypeInfo(HREFTYPE reference, ITypeInfo** out) override {
        *out = nullptr;
        // The reference is just the index into interfaces, so it has meaning only for this
        // object's type. A class description must fill both entries, since either can be
        // dereferenced here.
        return reference < GetInterfaceCount() ? CreateTypeInfo(*m_type.interfaces[reference], out)
                                               : E_INVALIDARG;
    }

private:
    void* FindInterface(const GUID& interfaceId) override { return FindAmong<ITypeInfo>(this, interfaceId); }
    // For types other than a class the count is 0, which makes the three methods above refuse
    // every index.
    WORD GetInterfaceCount() const { return m_type.kind == TKIND_COCLASS ? 2 : 0; }

    const CZTypeDescription& m_type;
};

}  // namespace

HRESULT CreateTypeInfo(const CZTypeDescription& type, ITypeInfo** out) {
    *out = new CZTypeInfo(type);
    return S_OK;
}
