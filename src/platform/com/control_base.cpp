#include "platform/com/control_base.h"

#include <algorithm>
#include <vector>

#include "platform/gdi.h"
#include "platform/window.h"

// ---- Events

// The connection point for event sinks. It is part of the control, and shares its reference count.
class CZControlBase::EventConnectionPoint final : public IConnectionPoint {
public:
    explicit EventConnectionPoint(CZControlBase& control) : m_control(control) {}

    HRESULT QueryInterface(const GUID& interfaceId, void** out) override {
        if (interfaceId != IConnectionPoint::iid && interfaceId != IUnknown::iid) {
            *out = nullptr;
            return E_NOINTERFACE;
        }
        *out = interfaceId == IUnknown::iid ? static_cast<void*>(static_cast<IUnknown*>(this))
                                            : static_cast<IConnectionPoint*>(this);
        AddRef();
        return S_OK;
    }
    ULONG AddRef() override { return m_control.AddRef(); }
    ULONG Release() override { return m_control.Release(); }

    HRESULT Advise(IUnknown* sink, DWORD* connection) override {
        CZComPtr<IDispatch> receiver = QueryFor<IDispatch>(sink);
        if (!receiver) return CONNECT_E_CANNOTCONNECT;
        *connection = ++m_last;
        m_sinks[m_last] = receiver;
        return S_OK;
    }
    HRESULT Unadvise(DWORD connection) override {
        return m_sinks.erase(connection) ? S_OK : CONNECT_E_NOCONNECTION;
    }

    HRESULT Fire(DISPID member, const DISPPARAMS& parameters) {
        // Copy the list: a sink may connect or disconnect others.
        const auto sinks = m_sinks;
        HRESULT answer = S_OK;
        for (const auto& [connection, sink] : sinks) {
            HRESULT result = sink->Invoke(member, DISPATCH_METHOD, &parameters, nullptr);
            if (FAILED(result)) answer = result;
        }
        return answer;
    }

private:
    CZControlBase& m_control;
    std::map<DWORD, CZComPtr<IDispatch>> m_sinks;
    DWORD m_last = 0;
};

HRESULT CZControlBase::FindConnectionPoint(const GUID& eventInterface, IConnectionPoint** out) {
    *out = nullptr;
    if (eventInterface != m_description.eventInterface->id) return CONNECT_E_NOCONNECTION;
    *out = m_events.get();
    (*out)->AddRef();
    return S_OK;
}

HRESULT CZControlBase::FireEvent(DISPID member, const DISPPARAMS& parameters) {
    return m_events->Fire(member, parameters);
}

// ---- The object

CZControlBase::CZControlBase(const CZControlDescription& description, IUnknown* outer)
    : CZComObject(outer), m_description(description), m_events(new EventConnectionPoint(*this)) {}

CZControlBase::~CZControlBase() = default;

void CZControlBase::FinalRelease() {
    InPlaceDeactivate();
}

void* CZControlBase::FindInterface(const GUID& interfaceId) {
    // These two interfaces are the base of several others.
    if (interfaceId == IOleWindow::iid)
        return static_cast<IOleWindow*>(static_cast<IOleInPlaceObject*>(this));
    if (interfaceId == IPersist::iid) return static_cast<IPersist*>(static_cast<IPersistStreamInit*>(this));
    return FindAmong<IOleObject, IOleInPlaceObjectWindowless, IOleInPlaceObject, IOleInPlaceActiveObject,
                     IViewObjectEx, IViewObject2, IViewObject, IPersistPropertyBag, IPersistStreamInit,
                     IPersistStorage, IConnectionPointContainer, IProvideClassInfo2, IProvideClassInfo,
                     IObjectSafety, IOleControl>(this, interfaceId);
}

HRESULT CZControlBase::SetClientSite(IOleClientSite* site) {
    m_clientSite = site;
    return S_OK;
}

HRESULT CZControlBase::GetClientSite(IOleClientSite** site) {
    *site = CZComPtr<IOleClientSite>(m_clientSite).Detach();
    return S_OK;
}

HRESULT CZControlBase::SetExtent(DWORD aspect, const SIZE* extent) {
    if (aspect != DVASPECT_CONTENT) return E_FAIL;
    m_extent = *extent;
    m_dirty = true;
    FireViewChange();
    return S_OK;
}

HRESULT CZControlBase::GetExtent(DWORD aspect, SIZE* extent) {
    if (aspect != DVASPECT_CONTENT) return E_FAIL;
    *extent = m_extent;
    return S_OK;
}

HRESULT CZControlBase::GetMiscStatus(DWORD aspect, DWORD* status) {
    *status = aspect == DVASPECT_CONTENT ? m_description.miscStatus : 0;
    return S_OK;
}

HRESULT CZControlBase::GetUserClassID(GUID* classId) {
    *classId = m_description.classId;
    return S_OK;
}

HRESULT CZControlBase::Advise(IAdviseSink* sink, DWORD* connection) {
    if (!sink) return E_INVALIDARG;
    *connection = ++m_lastConnection;
    m_adviseSinks[m_lastConnection] = sink;
    return S_OK;
}

HRESULT CZControlBase::Unadvise(DWORD connection) {
    return m_adviseSinks.erase(connection) ? S_OK : CONNECT_E_NOCONNECTION;
}

HRESULT CZControlBase::Close() {
    HRESULT result = InPlaceDeactivate();
    const auto sinks = m_adviseSinks;
    for (const auto& [connection, sink] : sinks) sink->OnClose();
    return result;
}

HRESULT CZControlBase::GetClassInfo(ITypeInfo** out) {
    return CreateTypeInfo(*m_description.classType, out);
}

HRESULT CZControlBase::GetGUID(DWORD kind, GUID* id) {
    if (kind != GUIDKIND_DEFAULT_SOURCE_DISP_IID) return E_INVALIDARG;
    *id = m_description.eventInterface->id;
    return S_OK;
}

// ---- Safety

static constexpr DWORD kSupportedSafety =
    INTERFACESAFE_FOR_UNTRUSTED_CALLER | INTERFACESAFE_FOR_UNTRUSTED_DATA;

HRESULT CZControlBase::GetInterfaceSafetyOptions(const GUID& interfaceId, DWORD* supported, DWORD* enabled) {
    *supported = *enabled = 0;
    if (!FindInterface(interfaceId)) return E_NOINTERFACE;
    *supported = kSupportedSafety;
    *enabled = m_safety;
    return S_OK;
}

HRESULT CZControlBase::SetInterfaceSafetyOptions(const GUID& interfaceId, DWORD mask, DWORD enabled) {
    if (!FindInterface(interfaceId)) return E_NOINTERFACE;
    if (mask & ~kSupportedSafety) return E_FAIL;
    m_safety = (m_safety & ~mask) | (enabled & mask);
    return S_OK;
}

// ---- Activation

HRESULT CZControlBase::DoVerb(LONG verb, const RECT* position) {
    HRESULT result = S_OK;
    switch (verb) {
        case OLEIVERB_PRIMARY:
        case OLEIVERB_SHOW:
            result = InPlaceActivate(verb, position);
            if (m_window) ShowWindow(m_window, SW_SHOW);
            return result;
        case OLEIVERB_HIDE:
            UIDeactivate();
            if (m_window) ShowWindow(m_window, SW_HIDE);
            return S_OK;
        case OLEIVERB_UIACTIVATE:
        case OLEIVERB_INPLACEACTIVATE:
            return InPlaceActivate(verb, position);
    }
    return E_NOTIMPL;
}

HRESULT CZControlBase::InPlaceActivate(LONG verb, const RECT* position) {
    if (m_inPlaceActive) return verb == OLEIVERB_UIACTIVATE ? UIActivate() : S_OK;
    m_inPlaceSite = QueryFor<IOleInPlaceSite>(m_clientSite.Get());
    if (!m_inPlaceSite) return E_FAIL;

    // Ask the site whether the control can be activated, and whether it needs a window.
    if (!m_windowOnly) {
        m_windowlessSite = QueryFor<IOleInPlaceSiteWindowless>(m_clientSite.Get());
        if (m_windowlessSite && m_windowlessSite->CanWindowlessActivate() != S_OK) m_windowlessSite.Reset();
    }
    if (m_inPlaceSite->CanInPlaceActivate() != S_OK) {
        m_windowlessSite.Reset();
        m_inPlaceSite.Reset();
        return E_FAIL;
    }
    m_inPlaceActive = true;
    const CZComPtr<IOleInPlaceSite> site = m_inPlaceSite;
    site->OnInPlaceActivate();

    // Get the place from the site.
    HWND parent = nullptr;
    site->GetWindow(&parent);
    RECT place = position ? *position : m_position, clip = place;
    if (FAILED(site->GetWindowContext(&place, &clip))) clip = place;
    m_position = place;
    if (!m_inPlaceActive) return E_FAIL;  // the page has deactivated it again

    // Create the window, if any, and move the control to its place.
    if (!m_windowlessSite && !CreateControlWindow(parent)) {
        InPlaceDeactivate();
        return E_FAIL;
    }
    SetObjectRects(&place, &clip);
    return verb == OLEIVERB_UIACTIVATE ? UIActivate() : S_OK;
}

HRESULT CZControlBase::UIActivate() {
    if (m_uiActive) return S_OK;
    if (!m_inPlaceActive) return E_FAIL;
    m_uiActive = true;
    HRESULT result = m_inPlaceSite->OnUIActivate();
    if (FAILED(result)) {
        m_uiActive = false;
        return result;
    }
    if (m_windowlessSite) {
        m_windowlessSite->SetFocus(true);
    } else if (HWND focus = GetFocus(); focus != m_window && !IsChild(m_window, focus)) {
        SetFocus(m_window);
    }
    return S_OK;
}

HRESULT CZControlBase::UIDeactivate() {
    if (!m_uiActive) return S_OK;
    m_uiActive = false;
    return m_inPlaceSite->OnUIDeactivate();
}

HRESULT CZControlBase::InPlaceDeactivate() {
    if (!m_inPlaceActive) return S_OK;
    UIDeactivate();
    m_inPlaceActive = false;
    if (m_window) DestroyWindow(m_window);
    m_window = nullptr;
    m_windowlessSite.Reset();
    CZComPtr<IOleInPlaceSite> site = std::move(m_inPlaceSite);
    return site->OnInPlaceDeactivate();
}

// ---- The window

bool CZControlBase::CreateControlWindow(HWND parent) {
    constexpr const char* kClassName = "Control";
    [[maybe_unused]] static const bool registered = (RegisterWindowClass(kClassName, WindowProcedure), true);
    m_window = CreateWindowExA(0, kClassName, "", WS_CHILD | WS_VISIBLE, m_position.left, m_position.top,
                               m_position.right - m_position.left, m_position.bottom - m_position.top, parent,
                               nullptr, nullptr, this);
    return m_window != nullptr;
}

LRESULT CZControlBase::WindowProcedure(HWND window, UINT message, WPARAM wParam, LPARAM lParam) {
    // The page may release the control while it handles a message.
    CZComPtr<CZControlBase> control(static_cast<CZControlBase*>(GetWindowParameter(window)));
    if (!control || !control->m_window) return DefWindowProc(window, message, wParam, lParam);
    LRESULT result = 0;
    const bool handled = control->ProcessWindowMessage(message, wParam, lParam, &result);
    if (message == WM_DESTROY) control->m_window = nullptr;
    return handled ? result : DefWindowProc(window, message, wParam, lParam);
}

HRESULT CZControlBase::OnWindowMessage(UINT message, WPARAM wParam, LPARAM lParam, LRESULT* result) {
    *result = 0;
    return ProcessWindowMessage(message, wParam, lParam, result) ? S_OK : S_FALSE;
}

HRESULT CZControlBase::TranslateAccelerator(UINT message, WPARAM wParam, LPARAM lParam) {
    return S_FALSE;
}

HRESULT CZControlBase::GetWindow(HWND* window) {
    *window = m_window;
    return m_window ? S_OK : E_FAIL;
}

HRESULT CZControlBase::SetObjectRects(const RECT* position, const RECT* clip) {
    if (!position || !clip) return E_POINTER;
    m_position = *position;
    if (!m_window) return S_OK;

    // The visible part is given in the window's own coordinates.
    const RECT shown = {std::max(position->left, clip->left) - position->left,
                        std::max(position->top, clip->top) - position->top,
                        std::min(position->right, clip->right) - position->left,
                        std::min(position->bottom, clip->bottom) - position->top};
    const LONG width = position->right - position->left, height = position->bottom - position->top;
    const bool isWhole = shown.left == 0 && shown.top == 0 && shown.right == width && shown.bottom == height;
    ClipWindow(m_window, isWhole ? nullptr : &shown);
    MoveWindow(m_window, position->left, position->top, width, height, true);
    return S_OK;
}

// ---- The view

void CZControlBase::PaintWindow(WPARAM wParam) {
    RECT bounds = {};
    GetClientRect(m_window, &bounds);
    if (wParam) {
        OnDraw(reinterpret_cast<HDC>(wParam), bounds);
        return;
    }
    PAINTSTRUCT paint = {};
    const HWND window = m_window;
    if (HDC context = BeginPaint(window, &paint)) {
        OnDraw(context, bounds);
        EndPaint(window, &paint);
    }
}

HRESULT CZControlBase::Draw(DWORD aspect, HDC context, const RECT* bounds) {
    if (aspect != DVASPECT_CONTENT) return E_FAIL;
    return OnDraw(context, bounds ? *bounds : m_position);
}

HRESULT CZControlBase::SetAdvise(DWORD aspect, IAdviseSink* sink) {
    m_viewSink = sink;
    return S_OK;
}

HRESULT CZControlBase::QueryHitPoint(DWORD aspect, const RECT* bounds, POINT point, LONG closeHint,
                                     DWORD* result) {
    if (aspect != DVASPECT_CONTENT) return E_FAIL;
    const bool isInside = point.x >= bounds->left && point.x < bounds->right && point.y >= bounds->top &&
                          point.y < bounds->bottom;
    *result = isInside ? HITRESULT_HIT : HITRESULT_OUTSIDE;
    return S_OK;
}

void CZControlBase::FireViewChange() {
    if (m_window) {
        InvalidateRect(m_window, nullptr, true);
    } else if (m_windowlessSite) {
        m_windowlessSite->InvalidateRect(nullptr, true);
    } else if (m_viewSink) {
        m_viewSink->OnViewChange(DVASPECT_CONTENT);
    }
}
