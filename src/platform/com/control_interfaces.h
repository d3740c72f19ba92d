// The interfaces through which a page uses its control.
#pragma once

#include "platform/com/automation.h"
#include "platform/com/site.h"
#include "platform/com/types.h"

struct IStorage;
struct IStream;

constexpr DWORD DVASPECT_CONTENT = 1;

constexpr LONG OLEIVERB_PRIMARY = 0;
constexpr LONG OLEIVERB_SHOW = -1;
constexpr LONG OLEIVERB_HIDE = -3;
constexpr LONG OLEIVERB_UIACTIVATE = -4;
constexpr LONG OLEIVERB_INPLACEACTIVATE = -5;

struct IOleObject : virtual IUnknown {
    static constexpr GUID iid = PlatformInterfaceId(60);
    virtual HRESULT SetClientSite(IOleClientSite* site) = 0;
    virtual HRESULT GetClientSite(IOleClientSite** site) = 0;
    // In hundredths of a millimetre.
    virtual HRESULT SetExtent(DWORD aspect, const SIZE* extent) = 0;
    virtual HRESULT GetExtent(DWORD aspect, SIZE* extent) = 0;
    // The position in the site's window, which the site can override.
    virtual HRESULT DoVerb(LONG verb, const RECT* position) = 0;
    virtual HRESULT Close() = 0;
    virtual HRESULT GetMiscStatus(DWORD aspect, DWORD* status) = 0;
    virtual HRESULT GetUserClassID(GUID* classId) = 0;
    virtual HRESULT Advise(IAdviseSink* sink, DWORD* connection) = 0;
    virtual HRESULT Unadvise(DWORD connection) = 0;
};

struct IOleInPlaceObject : IOleWindow {
    static constexpr GUID iid = PlatformInterfaceId(61);
    virtual HRESULT InPlaceDeactivate() = 0;
    virtual HRESULT UIDeactivate() = 0;
    // Both rectangles are in the client area of the site's window; only the part within clip is visible.
    virtual HRESULT SetObjectRects(const RECT* position, const RECT* clip) = 0;
};

struct IOleInPlaceObjectWindowless : IOleInPlaceObject {
    static constexpr GUID iid = PlatformInterfaceId(62);
    // Passes a message to a windowless control. S_FALSE when the control didn't handle it.
    virtual HRESULT OnWindowMessage(UINT message, WPARAM wParam, LPARAM lParam, LRESULT* result) = 0;
};

struct IOleInPlaceActiveObject : IOleWindow {
    static constexpr GUID iid = PlatformInterfaceId(63);
    // S_OK when the control has handled the key message.
    virtual HRESULT TranslateAccelerator(UINT message, WPARAM wParam, LPARAM lParam) = 0;
};

struct IViewObject : virtual IUnknown {
    static constexpr GUID iid = PlatformInterfaceId(64);
    virtual HRESULT Draw(DWORD aspect, HDC context, const RECT* bounds) = 0;
    // Holds one sink; null removes it.
    virtual HRESULT SetAdvise(DWORD aspect, IAdviseSink* sink) = 0;
};

struct IViewObject2 : IViewObject {
    static constexpr GUID iid = PlatformInterfaceId(65);
    virtual HRESULT GetExtent(DWORD aspect, SIZE* extent) = 0;
};

constexpr DWORD HITRESULT_OUTSIDE = 0;
constexpr DWORD HITRESULT_TRANSPARENT = 1;
constexpr DWORD HITRESULT_CLOSE = 2;
constexpr DWORD HITRESULT_HIT = 3;

struct IViewObjectEx : IViewObject2 {
    static constexpr GUID iid = PlatformInterfaceId(66);
    virtual HRESULT QueryHitPoint(DWORD aspect, const RECT* bounds, POINT point, LONG closeHint,
                                  DWORD* result) = 0;
};

struct IPersist : virtual IUnknown {
    static constexpr GUID iid = PlatformInterfaceId(67);
    virtual HRESULT GetClassID(GUID* classId) = 0;
};

struct IPersistPropertyBag : IPersist {
    static constexpr GUID iid = PlatformInterfaceId(68);
    virtual HRESULT InitNew() = 0;
    virtual HRESULT Load(IPropertyBag* bag) = 0;
    virtual HRESULT Save(IPropertyBag* bag, BOOL clearDirty) = 0;
};

struct IPersistStreamInit : IPersist {
    static constexpr GUID iid = PlatformInterfaceId(69);
    virtual HRESULT IsDirty() = 0;  // S_OK when there is something to save
    virtual HRESULT InitNew() = 0;
    virtual HRESULT Load(IStream* stream) = 0;
    virtual HRESULT Save(IStream* stream, BOOL clearDirty) = 0;
};

// The storage holds the stream form in a stream named "Contents".
struct IPersistStorage : IPersist {
    static constexpr GUID iid = PlatformInterfaceId(70);
    virtual HRESULT IsDirty() = 0;
    virtual HRESULT InitNew(IStorage* storage) = 0;
    virtual HRESULT Load(IStorage* storage) = 0;
    virtual HRESULT Save(IStorage* storage) = 0;
};

constexpr HRESULT CONNECT_E_NOCONNECTION = HRESULT(0x80040200);
constexpr HRESULT CONNECT_E_CANNOTCONNECT = HRESULT(0x80040202);

// The connection point for sinks of one event interface.
struct IConnectionPoint : virtual IUnknown {
    static constexpr GUID iid = PlatformInterfaceId(71);
    virtual HRESULT Advise(IUnknown* sink, DWORD* connection) = 0;
    virtual HRESULT Unadvise(DWORD connection) = 0;
};

struct IConnectionPointContainer : virtual IUnknown {
    static constexpr GUID iid = PlatformInterfaceId(72);
    virtual HRESULT FindConnectionPoint(const GUID& eventInterface, IConnectionPoint** out) = 0;
};

constexpr DWORD INTERFACESAFE_FOR_UNTRUSTED_CALLER = 1;
constexpr DWORD INTERFACESAFE_FOR_UNTRUSTED_DATA = 2;

struct IObjectSafety : virtual IUnknown {
    static constexpr GUID iid = PlatformInterfaceId(73);
    virtual HRESULT GetInterfaceSafetyOptions(const GUID& interfaceId, DWORD* supported, DWORD* enabled) = 0;
    virtual HRESULT SetInterfaceSafetyOptions(const GUID& interfaceId, DWORD mask, DWORD enabled) = 0;
};

struct IOleControl : virtual IUnknown {
    static constexpr GUID iid = PlatformInterfaceId(74);
    virtual HRESULT FreezeEvents(BOOL freeze) = 0;
    virtual HRESULT OnAmbientPropertyChange(DISPID property) = 0;
};
