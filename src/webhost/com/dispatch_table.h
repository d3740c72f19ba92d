// The members that scripts of the page can use on the control, and the event that it fires.
//
// Calls by name, type information and the property map all use this one table.
#pragma once

#include "platform/com/automation.h"

// In the order of the table. Methods return S_OK for success, S_FALSE when there was nothing to do, and
// E_FAIL.
struct IZWebBrowserAX : IDispatch {
    static constexpr GUID iid = {
        0xb56dc3aa, 0xe629, 0x4724, {0xbf, 0xb8, 0x53, 0x4e, 0x04, 0xa2, 0x2a, 0xe3}};

    virtual HRESULT ExecCmdBatch(BSTR batch, BSTR* results) = 0;
    virtual HRESULT GetWebParam(BSTR name, BSTR* value) = 0;
    virtual HRESULT SetWebParam(BSTR name, BSTR value) = 0;
    virtual HRESULT get_TargetFrameRate(float* value) = 0;
    virtual HRESULT put_TargetFrameRate(float value) = 0;
    virtual HRESULT get_RealFrameRate(float* value) = 0;
    virtual HRESULT get_Windowless(LONG* value) = 0;
    virtual HRESULT put_Windowless(LONG value) = 0;
    virtual HRESULT get_UniverseURL(BSTR* value) = 0;
    virtual HRESULT put_UniverseURL(BSTR value) = 0;
    virtual HRESULT get_Src(BSTR* value) = 0;
    virtual HRESULT put_Src(BSTR value) = 0;
    virtual HRESULT get_BackgroundColor(BSTR* value) = 0;
    virtual HRESULT put_BackgroundColor(BSTR value) = 0;
    virtual HRESULT get_HardwareAccel(LONG* value) = 0;
    virtual HRESULT put_HardwareAccel(LONG value) = 0;
    virtual HRESULT get_MinHWAASamples(LONG* value) = 0;
    virtual HRESULT put_MinHWAASamples(LONG value) = 0;
    virtual HRESULT get_MaxHWAASamples(LONG* value) = 0;
    virtual HRESULT put_MaxHWAASamples(LONG value) = 0;
    virtual HRESULT get_Version(BSTR* value) = 0;
    virtual HRESULT get_ParallelDownload(LONG* value) = 0;
    virtual HRESULT put_ParallelDownload(LONG value) = 0;
    virtual HRESULT get_CoreLoad(LONG* value) = 0;
    virtual HRESULT put_CoreLoad(LONG value) = 0;
    virtual HRESULT get_AllowGLSL(LONG* value) = 0;
    virtual HRESULT put_AllowGLSL(LONG value) = 0;
};

// The numbers of the members, which also identify stored properties.
enum EZControlMember : DISPID {
    kZMemberExecCmdBatch = 1,
    kZMemberGetWebParam = 2,
    kZMemberSetWebParam = 3,
    kZMemberTargetFrameRate = 4,
    kZMemberRealFrameRate = 5,
    kZMemberWindowless = 6,
    kZMemberUniverseURL = 7,
    kZMemberSrc = 8,
    kZMemberBackgroundColor = 9,
    kZMemberHardwareAccel = 10,
    kZMemberMinHWAASamples = 11,
    kZMemberMaxHWAASamples = 12,
    kZMemberVersion = 13,
    kZMemberParallelDownload = 14,
    kZMemberCoreLoad = 15,
    kZMemberAllowGLSL = 16,
};

// The only event: asks a page without an HTML window to run a script.
constexpr DISPID kZEventCallJavaScript = 1;

extern const CZTypeDescription kZControlInterfaceType;
extern const CZTypeDescription kZControlEventsType;
extern const CZTypeDescription kZControlClassType;
extern const CZTypeLibrary kZControlTypeLibrary;
