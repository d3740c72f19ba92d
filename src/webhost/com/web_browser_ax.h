// The control that is embedded in a page.
//
// It is activated in place, either with a window of its own or drawn by the page. It downloads the scene, and
// passes input, drawing and the page's calls on to the engine. Without a scene address it is idle, and shows
// a placeholder.
#pragma once

#include <algorithm>

#include "platform/com/control_base.h"
#include "webhost/com/dispatch_table.h"
#include "webhost/com/module.h"
#include "webhost/web_browser.h"

// Joins three sides: CZControlBase faces the container, IZWebBrowserAX the page's scripts, and
// CZWebBrowser the engine. Calls from any of them meet in the same few fields below, so a change
// to one field has to be checked against activation, messages and property setters alike.
class CZWebBrowserAX final : public CZControlBase, public IZWebBrowserAX, public CZWebBrowser {
public:
    // Outer is the controlling object if the control is aggregated into another one, otherwise
    // null.
    explicit CZWebBrowserAX(IUnknown* outer);

    // The page's methods and properties (web_browser_ax_members.cpp).
    HRESULT GetIDsOfNames(const OLECHAR* name, DISPID* member) override;
    HRESULT Invoke(DISPID member, WORD kind, const DISPPARAMS* parameters, VARIANT* result) override;
    // Texts handed out through a BSTR* here and in the getters belong to the caller, who has to
    // free them.
    HRESULT ExecCmdBatch(BSTR batch, BSTR* results) override;
    HRESULT GetWebParam(BSTR name, BSTR* value) override;
    HRESULT SetWebParam(BSTR name, BSTR value) override;
    HRESULT get_TargetFrameRate(float* value) override;
    HRESULT put_TargetFrameRate(float value) override;
    HRESULT get_RealFrameRate(float* value) override;
    // Reports what was requested, not whether the control is drawn windowless right now.
    HRESULT get_Windowless(LONG* value) override;
    HRESULT put_Windowless(LONG value) override;
    HRESULT get_UniverseURL(BSTR* value) override;
    HRESULT put_UniverseURL(BSTR value) override;
    // Src is a second name for UniverseURL. Both reach the same scene address, so the one set last
    // wins.
    HRESULT get_Src(BSTR* value) override { return get_UniverseURL(value); }
    HRESULT put_Src(BSTR value) override { return put_UniverseURL(value); }
    HRESULT get_BackgroundColor(BSTR* value) override;
    HRESULT put_BackgroundColor(BSTR value) override;
    HRESULT get_HardwareAccel(LONG* value) override;
    HRESULT put_HardwareAccel(LONG value) override;
    HRESULT get_MinHWAASamples(LONG* value) override;
    HRESULT put_MinHWAASamples(LONG value) override;
    HRESULT get_MaxHWAASamples(LONG* value) override;
    HRESULT put_MaxHWAASamples(LONG value) override;
    HRESULT get_Version(BSTR* value) override;
    HRESULT get_ParallelDownload(LONG* value) override;
    HRESULT put_ParallelDownload(LONG value) override;
    HRESULT get_CoreLoad(LONG* value) override;
    HRESULT put_CoreLoad(LONG value) override;
    HRESULT get_AllowGLSL(LONG* value) override;
    HRESULT put_AllowGLSL(LONG value) override;

    // CZControlBase
    HRESULT InPlaceDeactivate() override;
    HRESULT SetObjectRects(const RECT* position, const RECT* clip) override;
    HRESULT TranslateAccelerator(UINT message, WPARAM wParam, LPARAM lParam) override;
    HRESULT QueryHitPoint(DWORD aspect, const RECT* bounds, POINT point, LONG closeHint,
                          DWORD* result) override;

    // IZWebBrowser
    int StartDownload(CZDownloadRequest* request) override;
    int ResolveURL(const char* address, CZString* resolved) override;
    int RunScript(const char* script) override;
    void TakeFocus(bool force) override;
    HWND GetHostWindow() override;
    HINSTANCE GetResourceInstance() override { return ZGetModuleInstance(); }
    void OpenURL(const char* address, bool newWindow) override;

    // IZViewer3DOwner
    void SetMouseCapture(bool capture) override;
    // The rectangle counts its rows from the bottom, as the engine does; null means the whole
    // control.
    void InvalidateRect(const CZRect* rect, bool redrawNow) override;
    void GetClientRect(CZRect* rect) override;
    int GetCursorPos(int* x, int* y) override;
    bool IsMouseInside() override;

private:
    // Private, so that the control can't be put on the stack or deleted from outside, past its
    // reference count.
    ~CZWebBrowserAX() override = default;

    // CZControlBase
    void* FindInterface(const GUID& interfaceId) override;
    IDispatch* GetDispatch() override { return this; }
    HRESULT GetStoredValue(DISPID property, VARIANT* value) override;
    HRESULT InPlaceActivate(LONG verb, const RECT* position) override;
    HRESULT OnDraw(HDC context, const RECT& bounds) override;
    bool ProcessWindowMessage(UINT message, WPARAM wParam, LPARAM lParam, LRESULT* result) override;

    // CZWebBrowser
    int AttachViewerToWindow(CZViewer3D* viewer) override;
    void DetachViewerFromWindow(CZViewer3D* viewer) override;
    // True from InPlaceDeactivate until the queued Deactivate runs or a new activation cancels it.
    bool IsLeavingPage() const override { return m_leaving; }

    // Ends the property setters: turns acceptance into a result and marks the stored state as
    // changed.
    HRESULT AnswerPut(bool accepted);
    void StartUniverseDownload();
    // Queued as an Operation through a static_cast, so its signature has to keep matching that
    // type.
    void Deactivate();
    void DrawLoader(HDC context, const RECT& bounds);
    void DrawStill(HDC context, const RECT& bounds);
    bool HandleInput(UINT message, WPARAM wParam, LPARAM lParam);
    LPARAM ToOwnPosition(UINT message, LPARAM position) const;
    int StartCacheFileDownload(CZDownloadRequest* request);
    int StartPullDownload(CZDownloadRequest* request);

    // Derived from the position at each call, so there is no stored size that could get out of
    // step. May be 0 for a hidden control.
    LONG GetWidth() const { return GetPosition().right - GetPosition().left; }
    LONG GetHeight() const { return GetPosition().bottom - GetPosition().top; }
    // Hidden parts of a page have no size, but the picture of a windowless control must not be empty.
    LONG GetPictureWidth() const { return std::max<LONG>(GetWidth(), 1); }
    LONG GetPictureHeight() const { return std::max<LONG>(GetHeight(), 1); }

    CZModuleLock m_moduleLock;
    // Set by the first in-place activation and cleared by Deactivate. It keeps a repeated
    // activation from starting the download again, and tells put_UniverseURL whether to reload at
    // once.
    bool m_active = false;
    bool m_leaving = false;  // deactivation is pending
    // Decided when the download is due to start, and cleared when an active control is given an
    // address. While it is set, messages other than WM_PAINT are ignored.
    bool m_idle = false;     // nothing to show
    // The page's window, which the control doesn't own. Null outside of activation or if the site
    // names none. A windowless control uses it as its host and to convert mouse positions.
    HWND m_siteWindow = nullptr;
};
