/*
 * Plays the browser for a control. The site answers the control's request for the browser service
 * with a Browser object, which then hands out itself as document and window; scripts, navigation,
 * events and accelerator keys end as single lines in the log. Separately, CZParamBag gives the
 * control the page's values in the type it asks for, and keeps track of what was read so that
 * GetMistakes can tell afterwards which elements were of no use.
 */
#include "host/browser.h"

#include "platform/window.h"
#include "webhost/com/page_text.h"

namespace {

// The browser, its document and the document's window in one.
class Browser final : public IWebBrowser2, public IHTMLDocument2, public IHTMLWindow2, public CZComObject {
public:
    explicit Browser(const CZBrowserSettings& settings) : m_settings(settings) {}

    // Detach gives up the string, so the caller has to free it.
    HRESULT get_LocationURL(BSTR* address) override {
        *address = CZPageText(m_settings.pageAddress.c_str()).Detach();
        return S_OK;
    }
    HRESULT get_Document(IDispatch** document) override {
        *document = nullptr;
        // The pointer is already null here, so a caller that ignores the result still finds no
        // document.
        if (!m_settings.hasHtmlWindow) return E_FAIL;
        *document = static_cast<IHTMLDocument2*>(this);
        // The document is this same object, so the pointer handed out needs a reference of its
        // own. The same holds for the window below.
        AddRef();
        return S_OK;
    }
    HRESULT Navigate(BSTR address, BOOL newWindow) override {
        m_settings.log(ToOneLine((newWindow ? "navigate new " : "navigate ") + ToBytes(address)));
        return S_OK;
    }

    HRESULT get_parentWindow(IHTMLWindow2** window) override {
        *window = this;
        AddRef();
        return S_OK;
    }
    // The code is only logged. S_OK is returned without touching result, so a caller gets no value
    // back from a script.
    HRESULT execScript(BSTR code, BSTR language, VARIANT* result) override {
        m_settings.log("script " + ToOneLine(ToBytes(code)));
        return S_OK;
    }

    HRESULT GetIDsOfNames(const OLECHAR* name, DISPID* member) override { return DISP_E_UNKNOWNNAME; }
    HRESULT Invoke(DISPID member, WORD kind, const DISPPARAMS* parameters, VARIANT* result) override {
        return DISP_E_MEMBERNOTFOUND;
    }

private:
    void* FindInterface(const GUID& interfaceId) override {
        return FindAmong<IWebBrowser2, IHTMLDocument2, IHTMLWindow2>(this, interfaceId);
    }

    const CZBrowserSettings m_settings;
};

class Site final : public IOleClientSite,
                   public IOleInPlaceSiteWindowless,
                   public IOleControlSite,
                   public IServiceProvider,
                   public CZComObject {
public:
    // Each site makes one browser and holds it for as long as the site lives, so repeated service
    // requests reach the same object.
    Site(HWND window, const CZBrowserSettings& settings)
        : m_window(window), m_log(settings.log), m_browser(CZComPtr<Browser>::Adopt(new Browser(settings))) {}

    HRESULT GetMoniker(DWORD assign, DWORD which, IMoniker** out) override { return E_NOTIMPL; }
    HRESULT QueryService(const GUID& service, const GUID& interfaceId, void** out) override {
        *out = nullptr;
        // Only the browser service is known. Whether the interface exists is then decided by the
        // browser, which also answers for its document and window.
        return service == SID_SWebBrowserApp ? m_browser->QueryInterface(interfaceId, out) : E_NOINTERFACE;
    }

    HRESULT GetWindow(HWND* window) override {
        *window = m_window;
        return S_OK;
    }
    HRESULT GetWindowContext(RECT* position, RECT* clip) override {
        // A client rectangle starts at 0, 0, so position and clip both cover the whole window and
        // nothing of the control is cut off.
        GetClientRect(m_window, position);
        *clip = *position;
        return S_OK;
    }
    HRESULT CanWindowlessActivate() override { return S_OK; }
    HRESULT CanInPlaceActivate() override { return S_OK; }
    HRESULT OnInPlaceActivate() override { return S_OK; }
    HRESULT OnUIActivate() override { return S_OK; }
    HRESULT OnUIDeactivate() override { return S_OK; }
    HRESULT OnInPlaceDeactivate() override { return S_OK; }

    HRESULT SetCapture(BOOL capture) override {
        // The global functions need their :: here and below, because the members of the same name
        // hide them.
        if (capture)
            ::SetCapture(m_window);
        else
            ReleaseCapture();
        return S_OK;
    }
    HRESULT SetFocus(BOOL focus) override {
        ::SetFocus(focus ? m_window : nullptr);
        return S_OK;
    }
    // A null rect is passed on and marks the whole client area for redrawing.
    HRESULT InvalidateRect(const RECT* rect, BOOL erase) override {
        ::InvalidateRect(m_window, rect, erase);
        return S_OK;
    }

    // The page itself uses no keys.
    HRESULT TranslateAccelerator(UINT message, WPARAM wParam, LPARAM lParam, DWORD modifiers) override {
        // The key is logged by its number. S_FALSE tells the control that the site didn't handle
        // the key, so the control may use it itself.
        m_log("accelerator " + std::to_string(wParam));
        return S_FALSE;
    }

private:
    void* FindInterface(const GUID& interfaceId) override {
        // IOleInPlaceSite and IOleWindow are bases of IOleInPlaceSiteWindowless. They are listed
        // too, so that a request for either of them also finds this object.
        return FindAmong<IOleClientSite, IOleInPlaceSiteWindowless, IOleInPlaceSite, IOleWindow,
                         IOleControlSite, IServiceProvider>(this, interfaceId);
    }

    const HWND m_window;
    const HostLog m_log;
    const CZComPtr<Browser> m_browser;
};

class EventSink final : public IDispatch, public CZComObject {
public:
    explicit EventSink(const HostLog& log) : m_log(log) {}

    HRESULT GetIDsOfNames(const OLECHAR* name, DISPID* member) override { return DISP_E_UNKNOWNNAME; }
    HRESULT Invoke(DISPID member, WORD kind, const DISPPARAMS* parameters, VARIANT* result) override {
        // An event must carry exactly one string. The member id isn't looked at, so every event is
        // logged in the same way, and a single argument of another type gets the same error as a
        // wrong count.
        if (parameters->cArgs != 1 || parameters->rgvarg[0].vt != VT_BSTR) return DISP_E_BADPARAMCOUNT;
        m_log("event " + ToOneLine(ToBytes(parameters->rgvarg[0].bstrVal)));
        return S_OK;
    }

private:
    void* FindInterface(const GUID& interfaceId) override { return FindAmong<IDispatch>(this, interfaceId); }

    const HostLog m_log;
};

std::string Refuse(const std::string& name, const std::string& value) {
    return ToOneLine(name + " can't be \"" + value + "\"");
}

}  // namespace

// On entry value->vt names the type that the control wants; on success value holds the page's text
// converted to it.
HRESULT CZParamBag::Read(const OLECHAR* name, VARIANT* value) {
    CZString key;
    key.AssignWide(name);
    // The map compares names without regard to case, so the control's spelling may differ from the
    // page's. The messages use the page's spelling, which is that of found->first.
    const auto found = m_values.find(key.c_str());
    if (found == m_values.end()) return E_INVALIDARG;
    // Noted before the conversion, so that an element with a bad value isn't also listed as an
    // unknown property.
    m_taken.insert(found->first);

    const CZPageText text(found->second.c_str());
    VARIANT given;
    given.vt = VT_BSTR;
    // The variant only borrows the string from text, which has to live until the conversion is
    // done.
    given.bstrVal = text.Get();
    // The wanted type must be saved before value is reset in the next step. For VT_I4 the text
    // "12" becomes the number 12, while "abc" fails and is recorded as a mistake.
    const VARTYPE type = value->vt;
    *value = VARIANT();
    const HRESULT result = VariantChangeType(value, &given, type);
    if (FAILED(result))
        m_mistakes.push_back(Refuse(found->first, found->second));
    else
        m_lastTaken = found->first;
    return result;
}

std::vector<std::string> CZParamBag::GetMistakes(HRESULT loaded) const {
    // The control stops loading at the first value that it refuses.
    std::vector<std::string> mistakes = m_mistakes;
    if (FAILED(loaded)) {
        // The value converted last is the one that the control was given just before it stopped,
        // so it is named as refused. Elements that weren't read aren't reported in this case,
        // since loading may have ended before their turn.
        if (!m_lastTaken.empty()) mistakes.push_back(Refuse(m_lastTaken, m_values.at(m_lastTaken)));
        return mistakes;
    }
    // After a complete load, an element that was never asked for has a name that the control
    // doesn't know.
    for (const auto& [name, value] : m_values)
        if (!m_taken.contains(name)) mistakes.push_back(ToOneLine("there is no property " + name));
    return mistakes;
}

// The caller gets the site as IOleClientSite and reaches its other interfaces through
// QueryInterface.
CZComPtr<IOleClientSite> MakeSite(HWND pageWindow, const CZBrowserSettings& settings) {
    return CZComPtr<IOleClientSite>::Adopt(new Site(pageWindow, settings));
}

CZComPtr<IDispatch> MakeEventSink(const HostLog& log) {
    return CZComPtr<IDispatch>::Adopt(new EventSink(log));
}
