/*
 * Reaches the page through the control's client site. The site is asked for the browser, the
 * browser for its document, and the document for its window; a step that fails gives an empty
 * pointer, which the callers take as having no page. Resolving an address and navigating need the
 * browser, while running a script needs the window. Without them, an address is resolved against
 * other bases, navigation goes to the shell, and a script yields kZNoScriptWindow, so that the
 * caller can try another way.
 */
#include "webhost/com/page_window.h"

#include "core/paths.h"
#include "core/status.h"
#include "platform/com/com_ptr.h"
#include "platform/com/site.h"
#include "platform/shell.h"
#include "webhost/com/page_text.h"

static CZComPtr<IWebBrowser2> FindBrowser(IOleClientSite* site) {
    const CZComPtr<IServiceProvider> services = QueryFor<IServiceProvider>(site);
    void* found = nullptr;
    if (!services || FAILED(services->QueryService(SID_SWebBrowserApp, IWebBrowser2::iid, &found))) return {};
    // QueryService hands over a counted reference, so the pointer takes that one over instead of
    // adding its own.
    return CZComPtr<IWebBrowser2>::Adopt(static_cast<IWebBrowser2*>(found));
}

static CZComPtr<IHTMLWindow2> FindWindow(IOleClientSite* site) {
    const CZComPtr<IWebBrowser2> browser = FindBrowser(site);
    CZComPtr<IDispatch> document;
    if (!browser || FAILED(browser->get_Document(document.Receive()))) return {};
    const CZComPtr<IHTMLDocument2> html = QueryFor<IHTMLDocument2>(document.Get());
    CZComPtr<IHTMLWindow2> window;
    if (!html || FAILED(html->get_parentWindow(window.Receive()))) return {};
    return window;
}

// ---- Addresses

static bool GetContainerAddress(IOleClientSite* site, CZString* address) {
    CZComPtr<IMoniker> moniker;
    CZPageText name;
    if (FAILED(site->GetMoniker(OLEGETMONIKER_TEMPFORUSER, OLEWHICHMK_CONTAINER, moniker.Receive())) ||
        !moniker || FAILED(moniker->GetDisplayName(name.Receive()))) {
        return false;
    }
    *address = ZFromPageText(name.Get());
    return true;
}

// Resolves an address without a page.
static int ResolveAlone(IOleClientSite* site, const char* address, const char* sceneAddress,
                        CZString* resolved) {
    // A scene address that isn't relative settles the base: its result is returned even if it is a
    // failure, and the container isn't asked.
    if (!ZIsRelativePath(sceneAddress)) return ZCombineUrl(address, sceneAddress, resolved, true);
    if (!site) return ZCombineUrl(address, "", resolved, true);

    CZString base;
    if (GetContainerAddress(site, &base) && ZCombineUrl(address, base.c_str(), resolved, true) == kZDone)
        return kZDone;
    ZGetCurrentDirectory(&base);
    if (!base.HasText()) return kZFailed;
    // The test above guarantees a last character. The separator matters because a base without one
    // ends in a file name, not a folder: "a.x" relative to "C:/web" would be "C:/a.x".
    const char last = base.CharAt(base.GetLength() - 1);
    if (last != '\\' && last != '/') base.Append("/");
    return ZCombineUrl(address, base.c_str(), resolved, true);
}

int ZResolvePageURL(IOleClientSite* site, const char* address, const char* sceneAddress, CZString* resolved) {
    if (!address || !resolved) return kZBadArguments;
    if (const CZComPtr<IWebBrowser2> browser = FindBrowser(site)) {
        CZPageText page;
        browser->get_LocationURL(page.Receive());
        // If the browser gave no address, the text is still null and the base becomes empty.
        return ZCombineUrl(address, ZFromPageText(page.Get()).c_str(), resolved, false);
    }
    CZString trimmed(address), trimmedScene(sceneAddress);
    trimmed.Trim();
    trimmedScene.Trim();
    if (ZIsRelativePath(trimmed.c_str()) &&
        ResolveAlone(site, trimmed.c_str(), trimmedScene.c_str(), resolved) == kZDone)
        return kZDone;
    // Addresses that aren't relative come straight here, as do relative ones that no base could
    // complete.
    return ZCombineUrl(address, "", resolved, true);
}

void ZNavigatePage(IOleClientSite* site, const char* address, bool newWindow) {
    const CZComPtr<IWebBrowser2> browser = FindBrowser(site);
    if (!browser || FAILED(browser->Navigate(CZPageText(address).Get(), newWindow)))
        ShellExecuteA("open", address);
}

// ---- Scripts

EZScriptResult ZRunPageScript(IOleClientSite* site, const char* script) {
    const CZComPtr<IHTMLWindow2> window = FindWindow(site);
    if (!window) return kZNoScriptWindow;
    VARIANT result;
    const HRESULT answer =
        window->execScript(CZPageText(script).Get(), CZPageText("JavaScript").Get(), &result);
    VariantClear(&result);
    return FAILED(answer) ? kZScriptFailed : kZScriptDone;
}
