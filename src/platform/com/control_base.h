// The base of a control that a page holds: its site, its place and window, its stored
// properties, its events.
//
// A control derives from it and from its own dispatch interface, describes itself in a CZControlDescription
// and overrides functions as needed. Messages go through ProcessWindowMessage, whether the control has a
// window or the page lends it its own.
#pragma once

#include <map>
#include <memory>

#include "platform/com/com_ptr.h"
#include "platform/com/control_interfaces.h"
#include "platform/com/object.h"

// One stored property and its name. The extent entries (VT_UI4) are the control's width and height; all
// others are read and written as the property with that number.
constexpr DISPID kZExtentWidthProperty = -101;
constexpr DISPID kZExtentHeightProperty = -102;
struct CZControlProperty {
    const OLECHAR* name;
    VARTYPE type;
    DISPID member;
    bool skipEmpty = false;  // an empty text isn't loaded
};

struct CZControlDescription {
    GUID classId;
    DWORD miscStatus;
    const CZTypeDescription* classType;       // what GetClassInfo describes
    const CZTypeDescription* dispatchType;    // the default interface, with the settable properties
    const CZTypeDescription* eventInterface;  // the default source
    const CZControlProperty* properties;
    int propertyCount;
};

class CZControlBase : public IOleObject,
                      public IOleInPlaceObjectWindowless,
                      public IOleInPlaceActiveObject,
                      public IViewObjectEx,
                      public IPersistPropertyBag,
                      public IPersistStreamInit,
                      public IPersistStorage,
                      public IConnectionPointContainer,
                      public IProvideClassInfo2,
                      public IObjectSafety,
                      public IOleControl,
                      public CZComObject {
public:
    // IOleObject
    HRESULT SetClientSite(IOleClientSite* site) override;
    HRESULT GetClientSite(IOleClientSite** site) override;
    HRESULT SetExtent(DWORD aspect, const SIZE* extent) override;
    HRESULT GetExtent(DWORD aspect, SIZE* extent) override;
    HRESULT DoVerb(LONG verb, const RECT* position) override;
    HRESULT Close() override;
    HRESULT GetMiscStatus(DWORD aspect, DWORD* status) override;
    HRESULT GetUserClassID(GUID* classId) override;
    HRESULT Advise(IAdviseSink* sink, DWORD* connection) override;
    HRESULT Unadvise(DWORD connection) override;

    // IOleWindow, IOleInPlaceObjectWindowless, IOleInPlaceActiveObject
    HRESULT GetWindow(HWND* window) override;
    HRESULT ContextSensitiveHelp(BOOL enter) override { return E_NOTIMPL; }
    HRESULT InPlaceDeactivate() override;
    HRESULT UIDeactivate() override;
    HRESULT SetObjectRects(const RECT* position, const RECT* clip) override;
    HRESULT OnWindowMessage(UINT message, WPARAM wParam, LPARAM lParam, LRESULT* result) override;
    HRESULT TranslateAccelerator(UINT message, WPARAM wParam, LPARAM lParam) override;

    // IViewObjectEx
    HRESULT Draw(DWORD aspect, HDC context, const RECT* bounds) override;
    HRESULT SetAdvise(DWORD aspect, IAdviseSink* sink) override;
    HRESULT QueryHitPoint(DWORD aspect, const RECT* bounds, POINT point, LONG closeHint,
                          DWORD* result) override;

    // IPersistPropertyBag, IPersistStreamInit, IPersistStorage. Saving writes every entry of the property
    // map; loading skips properties without a setter.
    HRESULT GetClassID(GUID* classId) override;
    HRESULT InitNew() override;
    HRESULT IsDirty() override;
    HRESULT Load(IPropertyBag* bag) override;
    HRESULT Save(IPropertyBag* bag, BOOL clearDirty) override;
    HRESULT Load(IStream* stream) override;
    HRESULT Save(IStream* stream, BOOL clearDirty) override;
    HRESULT InitNew(IStorage* storage) override;
    HRESULT Load(IStorage* storage) override;
    HRESULT Save(IStorage* storage) override;

    // IConnectionPointContainer, IProvideClassInfo2, IObjectSafety, IOleControl
    HRESULT FindConnectionPoint(const GUID& eventInterface, IConnectionPoint** out) override;
    HRESULT GetClassInfo(ITypeInfo** out) override;
    HRESULT GetGUID(DWORD kind, GUID* id) override;
    HRESULT GetInterfaceSafetyOptions(const GUID& interfaceId, DWORD* supported, DWORD* enabled) override;
    HRESULT SetInterfaceSafetyOptions(const GUID& interfaceId, DWORD mask, DWORD enabled) override;
    HRESULT FreezeEvents(BOOL freeze) override { return S_OK; }
    HRESULT OnAmbientPropertyChange(DISPID property) override { return S_OK; }

protected:
    CZControlBase(const CZControlDescription& description, IUnknown* outer);
    ~CZControlBase() override;

    // Finds the interfaces above; a control calls it for all interfaces but its own.
    void* FindInterface(const GUID& interfaceId) override;
    // Deactivates a control that is still active.
    void FinalRelease() override;

    // Activates the control in its site. First it asks the site whether a windowless control is allowed,
    // unless the control needs a window, and whether it can be activated at all. The site is notified and
    // gives the place; the window is created; the control gets its rectangles and, for OLEIVERB_UIACTIVATE,
    // the user interface. If the control is already active, only the last step is done.
    virtual HRESULT InPlaceActivate(LONG verb, const RECT* position);

    // Draws into a device context, for WM_PAINT and for pages that request a picture.
    virtual HRESULT OnDraw(HDC context, const RECT& bounds) = 0;
    // The control's message handler. Returning false leaves a message to the default handling.
    virtual bool ProcessWindowMessage(UINT message, WPARAM wParam, LPARAM lParam, LRESULT* result) = 0;
    // The control's own dispatch interface, through which stored properties are read and set.
    virtual IDispatch* GetDispatch() = 0;
    // The value to store for a property, in any type that can be converted to the property's. By default, it
    // is the getter's result.
    virtual HRESULT GetStoredValue(DISPID property, VARIANT* value);

    // Handles WM_PAINT: calls OnDraw with the context in wParam, or with the window's own.
    void PaintWindow(WPARAM wParam);
    // Call when the view has changed. Invalidates the window, or has the windowless site do it; if the
    // control isn't active, notifies the advise sink.
    void FireViewChange();
    // Sends an event to every sink; the arguments are in reverse order.
    HRESULT FireEvent(DISPID member, const DISPPARAMS& parameters);
    void SetDirty(bool dirty) { m_dirty = dirty; }

    // Call it before activation.
    void SetWindowOnly(bool windowOnly) { m_windowOnly = windowOnly; }

    bool IsWindowOnly() const { return m_windowOnly; }
    bool IsInPlaceActive() const { return m_inPlaceActive; }
    bool IsUIActive() const { return m_uiActive; }
    // Whether the control has no window of its own.
    bool IsWindowless() const { return m_windowlessSite.Get() != nullptr; }
    HWND GetControlWindow() const { return m_window; }
    // In the client area of the site's window.
    const RECT& GetPosition() const { return m_position; }
    IOleClientSite* GetSite() const { return m_clientSite.Get(); }
    // Both null while the control isn't active; the second also when it has a window.
    IOleInPlaceSite* GetInPlaceSite() const { return m_inPlaceSite.Get(); }
    IOleInPlaceSiteWindowless* GetWindowlessSite() const { return m_windowlessSite.Get(); }

private:
    class EventConnectionPoint;

    static LRESULT WindowProcedure(HWND window, UINT message, WPARAM wParam, LPARAM lParam);
    bool CreateControlWindow(HWND parent);
    HRESULT UIActivate();
    HRESULT GetProperty(const CZControlProperty& property, VARIANT* value);
    HRESULT LoadProperty(const CZControlProperty& property, const VARIANT& value);

    const CZControlDescription& m_description;
    SIZE m_extent = {5080, 5080};
    RECT m_position = {};
    HWND m_window = nullptr;
    bool m_windowOnly = false;
    bool m_inPlaceActive = false;
    bool m_uiActive = false;
    bool m_dirty = false;
    DWORD m_safety = 0;

    CZComPtr<IOleClientSite> m_clientSite;
    CZComPtr<IOleInPlaceSite> m_inPlaceSite;
    CZComPtr<IOleInPlaceSiteWindowless> m_windowlessSite;
    CZComPtr<IAdviseSink> m_viewSink;
    std::map<DWORD, CZComPtr<IAdviseSink>> m_adviseSinks;
    DWORD m_lastConnection = 0;
    std::unique_ptr<EventConnectionPoint> m_events;
};
