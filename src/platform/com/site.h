// The interfaces of the page that a control can use.
//
// The program that plays the page implements these, and so do tests. The control starts
// from its client site and reaches the rest with QueryInterface and QueryService.
#pragma once

#include "platform/com/automation.h"
#include "platform/com/types.h"

struct IMoniker : virtual IUnknown {
    static constexpr GUID iid = PlatformInterfaceId(20);
    // Returns the address as a text, which the caller frees.
    virtual HRESULT GetDisplayName(BSTR* name) = 0;
};

constexpr DWORD OLEGETMONIKER_TEMPFORUSER = 4;
constexpr DWORD OLEWHICHMK_CONTAINER = 1;

struct IOleClientSite : virtual IUnknown {
    static constexpr GUID iid = PlatformInterfaceId(21);
    virtual HRESULT GetMoniker(DWORD assign, DWORD which, IMoniker** out) = 0;
};

// Is notified of changes in a control.
struct IAdviseSink : virtual IUnknown {
    static constexpr GUID iid = PlatformInterfaceId(22);
    virtual void OnViewChange(DWORD aspect) = 0;
    virtual void OnClose() = 0;
};

struct IOleWindow : virtual IUnknown {
    static constexpr GUID iid = PlatformInterfaceId(23);
    virtual HRESULT GetWindow(HWND* window) = 0;
    virtual HRESULT ContextSensitiveHelp(BOOL enter) { return E_NOTIMPL; }
};

struct IOleInPlaceSite : IOleWindow {
    static constexpr GUID iid = PlatformInterfaceId(24);
    virtual HRESULT CanInPlaceActivate() = 0;
    virtual HRESULT OnInPlaceActivate() = 0;
    virtual HRESULT OnUIActivate() = 0;
    // The control's place and its visible part, in the client area of the site's window.
    virtual HRESULT GetWindowContext(RECT* position, RECT* clip) = 0;
    virtual HRESULT OnUIDeactivate() = 0;
    virtual HRESULT OnInPlaceDeactivate() = 0;
};

// A site that can also hold a windowless control, and lends it its own window.
struct IOleInPlaceSiteWindowless : IOleInPlaceSite {
    static constexpr GUID iid = PlatformInterfaceId(25);
    virtual HRESULT CanWindowlessActivate() = 0;  // S_OK or S_FALSE
    virtual HRESULT SetCapture(BOOL capture) = 0;
    virtual HRESULT SetFocus(BOOL focus) = 0;
    // In the client area of the site's window; null means the whole control.
    virtual HRESULT InvalidateRect(const RECT* rect, BOOL erase) = 0;
};

// The modifier keys pressed with an accelerator.
constexpr DWORD KEYMOD_SHIFT = 1;
constexpr DWORD KEYMOD_CONTROL = 2;
constexpr DWORD KEYMOD_ALT = 4;

struct IOleControlSite : virtual IUnknown {
    static constexpr GUID iid = PlatformInterfaceId(26);
    // S_OK when the container used the key, S_FALSE when it didn't.
    virtual HRESULT TranslateAccelerator(UINT message, WPARAM wParam, LPARAM lParam, DWORD modifiers) = 0;
};

struct IServiceProvider : virtual IUnknown {
    static constexpr GUID iid = PlatformInterfaceId(27);
    virtual HRESULT QueryService(const GUID& service, const GUID& interfaceId, void** out) = 0;
};

// The service that provides IWebBrowser2.
constexpr GUID SID_SWebBrowserApp = PlatformInterfaceId(28);

struct IHTMLWindow2 : IDispatch {
    static constexpr GUID iid = PlatformInterfaceId(29);
    virtual HRESULT execScript(BSTR code, BSTR language, VARIANT* result) = 0;
};

struct IHTMLDocument2 : IDispatch {
    static constexpr GUID iid = PlatformInterfaceId(30);
    virtual HRESULT get_parentWindow(IHTMLWindow2** window) = 0;
};

struct IWebBrowser2 : IDispatch {
    static constexpr GUID iid = PlatformInterfaceId(31);
    virtual HRESULT get_LocationURL(BSTR* address) = 0;
    virtual HRESULT get_Document(IDispatch** document) = 0;
    virtual HRESULT Navigate(BSTR address, BOOL newWindow) = 0;
};

// The param elements of the page.
struct IPropertyBag : virtual IUnknown {
    static constexpr GUID iid = PlatformInterfaceId(32);
    // Converts the text to the type that value has when the function is called; a missing name is an error.
    virtual HRESULT Read(const OLECHAR* name, VARIANT* value) = 0;
    virtual HRESULT Write(const OLECHAR* name, const VARIANT* value) = 0;
};
