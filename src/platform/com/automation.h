// Calls a component's members by name or number, and describes them.
//
// A module has one table of members for each of its dispatch interfaces
// (com/dispatch_member.h). The look-up, the conversion of arguments and the type
// information all work from it.
#pragma once

#include "platform/com/types.h"

constexpr WORD DISPATCH_METHOD = 1;
constexpr WORD DISPATCH_PROPERTYGET = 2;
constexpr WORD DISPATCH_PROPERTYPUT = 4;

using DISPID = LONG;
constexpr DISPID DISPID_UNKNOWN = -1;

struct IDispatch : virtual IUnknown {
    static constexpr GUID iid = PlatformInterfaceId(50);

    // Names aren't case-sensitive.
    virtual HRESULT GetIDsOfNames(const OLECHAR* name, DISPID* member) = 0;
    // kind is a DISPATCH_ value, or a combination from which the member uses the one that it has. The result
    // may be null.
    virtual HRESULT Invoke(DISPID member, WORD kind, const DISPPARAMS* parameters, VARIANT* result) = 0;
};

constexpr int kZMaxDispatchParams = 4;
struct CZDispatchMember;

enum TYPEKIND : int { TKIND_INTERFACE = 3, TKIND_DISPATCH = 4, TKIND_COCLASS = 5 };

struct CZTypeDescription {
    GUID id;
    TYPEKIND kind;
    const char* name;
    const char* helpText;
    const CZDispatchMember* members;
    int memberCount;
    // For a class: its default interface, and its default event interface.
    const CZTypeDescription* interfaces[2] = {};
};

struct CZTypeLibrary {
    GUID id;
    WORD majorVersion;
    WORD minorVersion;
    const char* name;
    const char* helpText;
};

// Implement the two operations of IDispatch with the table. Errors are DISP_E_UNKNOWNNAME,
// DISP_E_MEMBERNOTFOUND, DISP_E_BADPARAMCOUNT, DISP_E_TYPEMISMATCH and DISP_E_OVERFLOW, or those of the
// called operation.
HRESULT DispatchGetIDsOfNames(const CZTypeDescription& type, const OLECHAR* name, DISPID* member);
HRESULT DispatchInvoke(const CZTypeDescription& type, IDispatch* object, DISPID member, WORD kind,
                       const DISPPARAMS* parameters, VARIANT* result);
// Finds the member with one of the kinds; null when there is none.
const CZDispatchMember* FindDispatchMember(const CZTypeDescription& type, DISPID id, WORD kinds);

// Writes the library's name and version into the registry, and removes them.
HRESULT RegisterTypeLib(const CZTypeLibrary& library);
HRESULT UnRegisterTypeLib(const CZTypeLibrary& library);

struct TYPEATTR {
    GUID guid;
    TYPEKIND typekind;
    WORD cFuncs;
    WORD cImplTypes;
};
struct FUNCDESC {
    DISPID memid;
    WORD invkind;
    WORD cParams;
    VARTYPE paramTypes[kZMaxDispatchParams];
    VARTYPE resultType;
};

constexpr DISPID MEMBERID_NIL = -1;

// The roles of an interface in its class.
constexpr int IMPLTYPEFLAG_FDEFAULT = 1;
constexpr int IMPLTYPEFLAG_FSOURCE = 2;

using HREFTYPE = DWORD;

// Describes a type, so that its members can be listed.
struct ITypeInfo : virtual IUnknown {
    static constexpr GUID iid = PlatformInterfaceId(51);
    virtual HRESULT GetTypeAttr(TYPEATTR* attributes) = 0;
    virtual HRESULT GetFuncDesc(UINT index, FUNCDESC* member) = 0;
    // The member's name and then those of its parameters. The caller frees them.
    virtual HRESULT GetNames(DISPID member, BSTR* names, UINT room, UINT* count) = 0;
    // Name and help text of a member, or of the type itself for MEMBERID_NIL. Either may be null.
    virtual HRESULT GetDocumentation(DISPID member, BSTR* name, BSTR* helpText) = 0;
    // The interfaces of a class; GetRefTypeInfo describes them.
    virtual HRESULT GetImplTypeFlags(UINT index, int* flags) = 0;
    virtual HRESULT GetRefTypeOfImplType(UINT index, HREFTYPE* reference) = 0;
    virtual HRESULT GetRefTypeInfo(HREFTYPE reference, ITypeInfo** out) = 0;
};
// The description must outlive the object.
HRESULT CreateTypeInfo(const CZTypeDescription& type, ITypeInfo** out);

struct IProvideClassInfo : virtual IUnknown {
    static constexpr GUID iid = PlatformInterfaceId(52);
    virtual HRESULT GetClassInfo(ITypeInfo** out) = 0;
};

constexpr DWORD GUIDKIND_DEFAULT_SOURCE_DISP_IID = 1;

struct IProvideClassInfo2 : IProvideClassInfo {
    static constexpr GUID iid = PlatformInterfaceId(53);
    virtual HRESULT GetGUID(DWORD kind, GUID* id) = 0;
};
