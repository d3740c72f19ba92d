// The types that all component interfaces share: identifiers, statuses, the base
// interface, counted texts and variants.
//
// An interface is an abstract class that derives virtually from IUnknown, so that
// an object can implement several and still has one reference count. Each names its
// identifier as a constant iid. Everything stays in one process and on one thread.
#pragma once

#include "platform/types.h"

struct GUID {
    uint32_t Data1;
    uint16_t Data2;
    uint16_t Data3;
    uint8_t Data4[8];
    constexpr bool operator==(const GUID&) const = default;
};

// The identifiers of the platform's own interfaces: one family, numbered.
constexpr GUID PlatformInterfaceId(uint32_t number) {
    return {number, 0x6f1d, 0x4c8e, {0x9a, 0x37, 0x51, 0xe4, 0x0b, 0xd2, 0x7c, 0x68}};
}

constexpr HRESULT S_OK = 0;
constexpr HRESULT S_FALSE = 1;
constexpr HRESULT E_PENDING = HRESULT(0x8000000A);
constexpr HRESULT E_NOTIMPL = HRESULT(0x80004001);
constexpr HRESULT E_NOINTERFACE = HRESULT(0x80004002);
constexpr HRESULT E_POINTER = HRESULT(0x80004003);
constexpr HRESULT E_ABORT = HRESULT(0x80004004);
constexpr HRESULT E_FAIL = HRESULT(0x80004005);
constexpr HRESULT E_UNEXPECTED = HRESULT(0x8000FFFF);
constexpr HRESULT E_OUTOFMEMORY = HRESULT(0x8007000E);
constexpr HRESULT E_INVALIDARG = HRESULT(0x80070057);
constexpr HRESULT DISP_E_MEMBERNOTFOUND = HRESULT(0x80020003);
constexpr HRESULT DISP_E_TYPEMISMATCH = HRESULT(0x80020005);
constexpr HRESULT DISP_E_UNKNOWNNAME = HRESULT(0x80020006);
constexpr HRESULT DISP_E_OVERFLOW = HRESULT(0x8002000A);
constexpr HRESULT DISP_E_BADPARAMCOUNT = HRESULT(0x8002000E);
constexpr HRESULT CLASS_E_NOAGGREGATION = HRESULT(0x80040110);
constexpr HRESULT CLASS_E_CLASSNOTAVAILABLE = HRESULT(0x80040111);

constexpr bool SUCCEEDED(HRESULT result) {
    return result >= 0;
}
constexpr bool FAILED(HRESULT result) {
    return result < 0;
}

// The base of every interface. Objects start with one reference, and delete themselves when the last one is
// released.
struct IUnknown {
    static constexpr GUID iid = PlatformInterfaceId(1);

    // Returns the object's interface of that identifier with a reference on it, as a
    // pointer of the interface's own type; E_NOINTERFACE and null when it has none.
    virtual HRESULT QueryInterface(const GUID& interfaceId, void** out) = 0;
    virtual ULONG AddRef() = 0;
    virtual ULONG Release() = 0;

protected:
    virtual ~IUnknown() = default;
};

// A text of 16-bit characters with a stored length. The length in bytes is stored before the text, so it may
// contain NULs; another NUL follows the text. A null BSTR is an empty text.
using OLECHAR = char16_t;
using BSTR = OLECHAR*;

// Copies length characters; without a source, the caller fills them in.
BSTR SysAllocStringLen(const OLECHAR* text, UINT length);
UINT SysStringLen(BSTR text);
void SysFreeString(BSTR text);

using VARTYPE = WORD;
constexpr VARTYPE VT_EMPTY = 0;
constexpr VARTYPE VT_I4 = 3;
constexpr VARTYPE VT_R4 = 4;
constexpr VARTYPE VT_BSTR = 8;
constexpr VARTYPE VT_BOOL = 11;
constexpr VARTYPE VT_UI4 = 19;

using VARIANT_BOOL = int16_t;
constexpr VARIANT_BOOL VARIANT_TRUE = -1;
constexpr VARIANT_BOOL VARIANT_FALSE = 0;

// A value with its type. The text of a VT_BSTR belongs to the variant, but nothing
// frees it until VariantClear is called.
struct VARIANT {
    VARTYPE vt = VT_EMPTY;
    union {
        BSTR bstrVal = nullptr;  // the largest member, so all others start as 0, too
        LONG lVal;
        DWORD ulVal;
        float fltVal;
        VARIANT_BOOL boolVal;
    };
};

HRESULT VariantClear(VARIANT* value);
// Converts a value; out may be the value itself. The format of numbers doesn't depend on the locale. If the
// result is DISP_E_TYPEMISMATCH or DISP_E_OVERFLOW, out hasn't changed.
HRESULT VariantChangeType(VARIANT* out, const VARIANT* value, VARTYPE type);

// The arguments of a call, the last one first.
struct DISPPARAMS {
    VARIANT* rgvarg = nullptr;
    UINT cArgs = 0;
};
