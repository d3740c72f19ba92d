// The browser around the page, as far as a control uses it: the place in the page's window, the page's
// address and scripts, its param elements, and a receiver for events.
//
// There is no script engine. Scripts, events and navigation are only written to the log.
#pragma once

#include <map>
#include <set>
#include <string>
#include <vector>

#include "host/text.h"
#include "platform/com/com_ptr.h"
#include "platform/com/object.h"
#include "platform/com/site.h"
#include "platform/text.h"

// The param elements by their names, ignoring case.
struct CZParamNameOrder {
    bool operator()(const std::string& a, const std::string& b) const { return IsNameBefore(a, b); }
};
using CZPageParams = std::map<std::string, std::string, CZParamNameOrder>;

struct CZBrowserSettings {
    std::string pageAddress;
    // Without an HTML window the control's scripts arrive as events.
    bool hasHtmlWindow = true;
    HostLog log = [](const std::string&) {};
};

// Passes the param elements to the control, and records which ones it accepts.
class CZParamBag final : public IPropertyBag, public CZComObject {
public:
    explicit CZParamBag(const CZPageParams& values) : m_values(values) {}

    HRESULT Read(const OLECHAR* name, VARIANT* value) override;
    HRESULT Write(const OLECHAR* name, const VARIANT* value) override { return E_NOTIMPL; }

    // One line for each element that the control refused or doesn't know. loaded is the result of loading the
    // bag into the control.
    std::vector<std::string> GetMistakes(HRESULT loaded) const;

private:
    void* FindInterface(const GUID& interfaceId) override {
        return FindAmong<IPropertyBag>(this, interfaceId);
    }

    const CZPageParams m_values;
    std::set<std::string, CZParamNameOrder> m_taken;
    std::vector<std::string> m_mistakes;
    std::string m_lastTaken;
};

// The control's place in the page's window; it fills the whole of it.
CZComPtr<IOleClientSite> MakeSite(HWND pageWindow, const CZBrowserSettings& settings);
CZComPtr<IDispatch> MakeEventSink(const HostLog& log);
