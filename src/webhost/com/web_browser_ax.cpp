#include "webhost/com/web_browser_ax.h"

#include <utility>

#include "core/rect.h"
#include "core/status.h"
#include "entity/input_event.h"
#include "entity/mouse_state.h"
#include "framework/framework.h"
#include "framework/input_handler.h"
#include "framework/viewer3d.h"
#include "platform/gdi.h"
#include "platform/window.h"
#include "scene/draw_helpers.h"
#include "webhost/com/downloader_ax.h"
#include "webhost/com/page_text.h"
#include "webhost/com/page_window.h"
#include "webhost/com/property_map.h"

CZWebBrowserAX::CZWebBrowserAX(IUnknown* outer) : CZControlBase(kZControlDescription, outer) {
    // A page that wants the windowless mode has to ask for it through put_Windowless before the
    // control is activated.
    SetWindowOnly(true);
}

void* CZWebBrowserAX::FindInterface(const GUID& interfaceId) {
    if (void* found = FindAmong<IZWebBrowserAX, IDispatch>(this, interfaceId)) return found;
    return CZControlBase::FindInterface(interfaceId);
}

// ---- Activation

HRESULT CZWebBrowserAX::InPlaceActivate(LONG verb, const RECT* position) {
    // Cancels a deactivation that is still queued: Deactivate finds the flag cleared and returns
    // at once.
    m_leaving = false;
    const HRESULT result = CZControlBase::InPlaceActivate(verb, position);
    // The steps below run once per activation. Other verbs, a repeated activation, and an attempt
    // that didn't make the control active in place end here.
    if (verb != OLEIVERB_INPLACEACTIVATE || m_active || !IsInPlaceActive()) return result;
    m_active = true;
    if (FAILED(GetInPlaceSite()->GetWindow(&m_siteWindow))) m_siteWindow = nullptr;
    // For a windowless control this is the site's window from the line above. Without a window
    // nothing is downloaded.
    if (!GetHostWindow()) return S_FALSE;
    StartUniverseDownload();
    return result;
}

void CZWebBrowserAX::StartUniverseDownload() {
    m_idle = !GetSceneAddress().HasText();
    if (m_idle) return;
    // Draws straight into the window, so that the loader shows before the download begins and not
    // just at the next WM_PAINT.
    if (HWND window = GetControlWindow(); window && !IsPassive()) {
        RECT bounds = {};
        ::GetClientRect(window, &bounds);
        HDC context = GetDC(window);
        DrawLoader(context, bounds);
        ReleaseDC(window, context);
    }
    DownloadUniverse();
}

// Only marks and queues the deactivation. The framework and the window handle stay in use until
// Deactivate runs.
HRESULT CZWebBrowserAX::InPlaceDeactivate() {
    m_leaving = true;
    RunWhenIdle(static_cast<Operation>(&CZWebBrowserAX::Deactivate));
    return S_OK;
}

void CZWebBrowserAX::Deactivate() {
    // A script may have reactivated the control meanwhile.
    if (!std::exchange(m_leaving, false)) return;
    // Lets the next activation look up the site's window and download the scene again.
    m_active = false;
    DestroyFramework();
    CancelAllDownloads();
    m_siteWindow = nullptr;
    CZControlBase::InPlaceDeactivate();
}

// A windowless control has no window that could receive WM_SIZE, so its viewer learns of a new
// size here. The comparison skips the resize when the control has merely moved.
HRESULT CZWebBrowserAX::SetObjectRects(const RECT* position, const RECT* clip) {
    const HRESULT result = CZControlBase::SetObjectRects(position, clip);
    CZViewer3D* viewer = GetViewer();
    if (FAILED(result) || !viewer || viewer->GetAttachState() != kZAttachedWindowless) return result;
    int width = 0, height = 0;
    viewer->GetPortSize(&width, &height);
    if (width != GetPictureWidth() || height != GetPictureHeight())
        viewer->Resize(GetPictureWidth(), GetPictureHeight());
    return result;
}

int CZWebBrowserAX::AttachViewerToWindow(CZViewer3D* viewer) {
    // The picture size is at least 1 by 1, also for a hidden control. The windowed case passes the
    // real size, along with the settings for acceleration and samples.
    if (IsWindowless()) return viewer->AttachWindowless(this, GetPictureWidth(), GetPictureHeight(), true);
    return viewer->AttachWindowed(this, GetControlWindow(), GetWidth(), GetHeight(), WantsHardwareAccel(),
                                  GetMinSamples(), GetMaxSamples());
}

void CZWebBrowserAX::DetachViewerFromWindow(CZViewer3D* viewer) {
    viewer->Detach();
}

// ---- Messages

bool CZWebBrowserAX::ProcessWindowMessage(UINT message, WPARAM wParam, LPARAM lParam, LRESULT* result) {
    // Without a scene there is nothing to receive input. WM_PAINT still passes, because OnDraw
    // shows the placeholder.
    if (m_idle && message != WM_PAINT) return false;
    switch (message) {
        case WM_SIZE:
            if (CZViewer3D* viewer = GetViewer())
                viewer->Resize(LOWORD(lParam), HIWORD(lParam));
            else
                RepeatLoader();
            FireViewChange();
            return true;
        case WM_PAINT:
            if (IsPassive()) return false;
            PaintWindow(wParam);
            return true;
        // A nonzero result tells the system that the background is done, so it isn't cleared
        // before each picture, which would flicker.
        case WM_ERASEBKGND:
            *result = 1;
            return true;
        // Without this answer, a surrounding dialog would keep the arrow keys, Tab and Enter for
        // its own navigation.
        case WM_GETDLGCODE:
            *result = DLGC_WANTARROWS | DLGC_WANTALLKEYS;
            return true;
        default:
            return HandleInput(message, wParam, lParam);
    }
}

// Returns true if the engine's handler could both translate the message and use the event.
// TranslateAccelerator relies on this to decide whether the page still gets an arrow key.
bool CZWebBrowserAX::HandleInput(UINT message, WPARAM wParam, LPARAM lParam) {
    CZInputHandler* handler = GetEngine() ? GetEngine()->GetInputHandler() : nullptr;
    if (!handler) return false;
    if (IsWindowless()) lParam = ToOwnPosition(message, lParam);
    CZInputEvent event;
    return handler->TranslateMessage(message, wParam, lParam, &event) && handler->HandleEvent(event);
}

// The scene gets arrow keys before the page scrolls with them. All other keys are offered to the page first.
HRESULT CZWebBrowserAX::TranslateAccelerator(UINT message, WPARAM wParam, LPARAM lParam) {
    // The key codes for left, up, right and down are consecutive, 0x25 to 0x28, so one range
    // covers all four.
    const bool isArrow =
        (message == WM_KEYDOWN || message == WM_KEYUP) && wParam >= VK_LEFT && wParam <= VK_DOWN;
    if (isArrow && HandleInput(message, wParam, lParam)) return S_OK;

    const auto site = QueryFor<IOleControlSite>(GetSite());
    if (!site) return S_FALSE;
    // GetKeyState sets the highest bit of its 16-bit result for a pressed key, which makes the
    // number negative.
    const auto isDown = [](int key) { return GetKeyState(key) < 0; };
    const DWORD modifiers = (isDown(VK_SHIFT) ? KEYMOD_SHIFT : 0) |
                            (isDown(VK_CONTROL) ? KEYMOD_CONTROL : 0) | (isDown(VK_MENU) ? KEYMOD_ALT : 0);
    return site->TranslateAccelerator(message, wParam, lParam, modifiers) == S_OK ? S_OK : S_FALSE;
}

// A windowless control receives mouse positions relative to the page's window, and those of the wheel
// relative to the screen.
LPARAM CZWebBrowserAX::ToOwnPosition(UINT message, LPARAM position) const {
    if (message < WM_MOUSEMOVE || message > WM_MOUSEWHEEL) return position;
    POINT point = {GET_X_LPARAM(position), GET_Y_LPARAM(position)};
    if (message == WM_MOUSEWHEEL) ScreenToClient(m_siteWindow, &point);
    // With the control at (100, 50), a click at (130, 70) in the page's window becomes (30, 20).
    // Positions left of or above the control become negative and keep their sign in the 16-bit
    // halves, provided they are read back as signed.
    return MAKELPARAM(point.x - GetPosition().left, point.y - GetPosition().top);
}

// ---- Drawing

HRESULT CZWebBrowserAX::OnDraw(HDC context, const RECT& bounds) {
    RECT area = bounds;
    if (!IsWindowless()) {
        if (!context) return S_OK;
        RECT clip = {};
        // Narrows the work to the part that needs painting. An empty clip region gives an empty
        // area and ends the call below; if the box can't be found, the full bounds stay.
        const int kind = GetClipBox(context, &clip);
        if (kind != RGN_ERROR) area = kind == NULLREGION ? RECT{} : clip;
    }
    if (area.right <= area.left || area.bottom <= area.top) return S_OK;
    CZRect rect;
    rect.SetFromCorners(area);

    CZViewer3D* viewer = GetViewer();
    if (!viewer) {
        // Without a scene address the placeholder appears; with one, the scene is still on its way
        // and the loader is shown.
        if (m_idle)
            ZDrawPlaceholder(context, rect, nullptr, nullptr);
        else
            DrawLoader(context, area);
        return S_OK;
    }
    if (!viewer->GetCamera()) {
        // The window may still show the previous scene.
        if (!IsWindowless()) ZDrawFramedRect(context, rect, nullptr, nullptr);
        return S_OK;
    }
    const CZFramework::CallScope call(GetEngine());
    if (IsWindowless()) {
        // The engine counts the rows of the surface from the bottom.
        RECT client = {};
        const LONG height = ::GetClientRect(m_siteWindow, &client) ? client.bottom : 0;
        CZRect flipped;
        // In a client area 600 rows high, rows 100 to 200 from the top are rows 400 to 500 from
        // the bottom.
        flipped.SetFlippedClamped(height, rect);
        viewer->PresentToDC(context, height, flipped);
    } else if (WindowFromDC(context) == viewer->GetWindow()) {
        // The context belongs to the viewer's own window, so no detour over a bitmap is needed.
        viewer->Paint();
    } else {
        DrawStill(context, bounds);
    }
    return S_OK;
}

// Draws a picture of the view into another device context, such as a printer's.
void CZWebBrowserAX::DrawStill(HDC context, const RECT& bounds) {
    // The view is drawn at the control's own size into a bitmap and then stretched to the bounds:
    // a control of 400 by 300 fills a print area of 1600 by 1200 at four times its size.
    const LONG width = GetWidth(), height = GetHeight();
    if (width <= 0 || height <= 0) return;
    constexpr int kFinestQuality = 3;
    HDC screen = GetDC(nullptr);
    HDC memory = CreateCompatibleDC(screen);
    // Has to be made from the screen's context. A new memory context holds a monochrome bitmap,
    // and one compatible with it would have no colours.
    HBITMAP bitmap = CreateCompatibleBitmap(screen, width, height);
    ReleaseDC(nullptr, screen);
    HGDIOBJ previous = bitmap ? SelectObject(memory, bitmap) : nullptr;
    GetEngine()->FinishUpdate();
    if (previous && !ZFailed(GetViewer()->DrawImageToDC(memory, width, height, kFinestQuality))) {
        StretchBlt(context, bounds.left, bounds.top, bounds.right - bounds.left, bounds.bottom - bounds.top,
                   memory, 0, 0, width, height, SRCCOPY);
    }
    // A bitmap can't be deleted while it is selected, so the previous one goes back in first. If
    // no bitmap could be created, previous is null and both the drawing and this step are skipped.
    if (previous) SelectObject(memory, previous);
    DeleteObject(bitmap);
    DeleteDC(memory);
}

// Refines the base class's answer by the picture itself. A hit on a point where the viewer isn't
// opaque is reported as transparent, so the page can pass the mouse to what lies behind. The
// viewer expects positions relative to the corner of the bounds.
HRESULT CZWebBrowserAX::QueryHitPoint(DWORD aspect, const RECT* bounds, POINT point, LONG closeHint,
                                      DWORD* result) {
    const HRESULT answer = CZControlBase::QueryHitPoint(aspect, bounds, point, closeHint, result);
    const CZViewer3D* viewer = GetViewer();
    if (answer == S_OK && *result == HITRESULT_HIT && viewer &&
        !viewer->IsPointOpaque({point.x - bounds->left, point.y - bounds->top}))
        *result = HITRESULT_TRANSPARENT;
    return answer;
}

void CZWebBrowserAX::DrawLoader(HDC context, const RECT& bounds) {
    // The order matters: TakeLoaderTurn isn't called for a windowless control, which never shows
    // the loader.
    if (IsWindowless() || !TakeLoaderTurn()) return;
    CZRect rect;
    rect.SetFromCorners(bounds);
    ZDrawFramedRect(context, rect, nullptr, nullptr);
}

void CZWebBrowserAX::InvalidateRect(const CZRect* rect, bool redrawNow) {
    RECT area = {};
    if (rect) area = rect->ToWindowRect(GetHeight());
    if (HWND window = GetControlWindow()) {
        ::InvalidateRect(window, rect ? &area : nullptr, false);
        if (CZViewer3D* viewer = GetViewer(); viewer && redrawNow) viewer->Paint();
    } else if (IOleInPlaceSiteWindowless* site = GetWindowlessSite()) {
        const LONG left = GetPosition().left, top = GetPosition().top;
        // The site expects coordinates of its own window. With the control at (100, 50), the area
        // from (10, 10) to (20, 20) becomes (110, 60) to (120, 70). Here redrawNow has no effect,
        // as the page decides when to draw.
        area = {area.left + left, area.top + top, area.right + left, area.bottom + top};
        site->InvalidateRect(rect ? &area : nullptr, false);
    }
}

// ---- The viewer's window

HWND CZWebBrowserAX::GetHostWindow() {
    return IsWindowless() ? m_siteWindow : GetControlWindow();
}

void CZWebBrowserAX::SetMouseCapture(bool capture) {
    // Without a window of its own the control can't hold the capture, so the site does it on its
    // behalf.
    if (IOleInPlaceSiteWindowless* site = GetWindowlessSite())
        site->SetCapture(capture);
    else if (capture)
        SetCapture(GetControlWindow());
    else
        ReleaseCapture();
}

void CZWebBrowserAX::GetClientRect(CZRect* rect) {
    rect->Set(0, 0, GetWidth(), GetHeight());
}

// Takes the position on the screen into the host window and, for a windowless control, on to the
// control's corner. Both results are 0 on failure.
int CZWebBrowserAX::GetCursorPos(int* x, int* y) {
    *x = *y = 0;
    POINT point = {};
    if (!::GetCursorPos(&point) || !ScreenToClient(GetHostWindow(), &point)) return kZFailed;
    *x = point.x - (IsWindowless() ? GetPosition().left : 0);
    *y = point.y - (IsWindowless() ? GetPosition().top : 0);
    return kZDone;
}

bool CZWebBrowserAX::IsMouseInside() {
    const CZMouseState* mouse = GetEngine() ? GetEngine()->GetMouseState() : nullptr;
    CZRect client;
    GetClientRect(&client);
    // The cast restores the sign of a 16-bit position: 65533 is read as -3, which lies outside.
    return mouse && client.Contains(int16_t(mouse->x), int16_t(mouse->y));
}

void CZWebBrowserAX::TakeFocus(bool force) {
    // Don't take the focus from another window, unless the user has switched to this one.
    const HWND host = GetHostWindow();
    // GetFocus gives null if no window of this thread has the focus. The active window then stands
    // for where the user is working.
    const HWND focus = GetFocus() ? GetFocus() : GetActiveWindow();
    if (!force && (!focus || GetTopLevelWindow(focus) != GetTopLevelWindow(host))) return;

    if (!IsInPlaceActive()) return;
    // The base class is called directly because the override would clear m_leaving and so cancel a
    // pending deactivation. A control that is already UI active just moves the focus, and leaves
    // it alone if it is on the host or one of its children.
    if (!IsUIActive())
        CZControlBase::InPlaceActivate(OLEIVERB_UIACTIVATE, nullptr);
    else if (IOleInPlaceSiteWindowless* site = GetWindowlessSite())
        site->SetFocus(true);
    else if (focus != host && !IsChild(host, focus))
        SetFocus(host);
}

// ---- The page

int CZWebBrowserAX::ResolveURL(const char* address, CZString* resolved) {
    return ZResolvePageURL(GetSite(), address, GetSceneAddress().c_str(), resolved);
}

int CZWebBrowserAX::RunScript(const char* script) {
    // The script can remove the control from the page, yet this object is still needed below if
    // the event has to be fired.
    LiveUntilIdle();
    EZScriptResult result = ZRunPageScript(GetSite(), script);
    // Lets the page run the script in its own handler. This happens only if there is no script
    // window, so a script that failed isn't run a second time.
    if (result == kZNoScriptWindow) {
        const CZPageText text(script);
        VARIANT argument;
        argument.vt = VT_BSTR;
        // The argument borrows the text, which frees it at the end of the block. Clearing the
        // VARIANT as well would free it twice.
        argument.bstrVal = text.Get();
        const HRESULT answer = FireEvent(kZEventCallJavaScript, {&argument, 1});
        result = FAILED(answer) ? kZScriptFailed : kZScriptDone;
    }
    return result == kZScriptDone ? kZDone : kZFailed;
}

void CZWebBrowserAX::OpenURL(const char* address, bool newWindow) {
    LiveUntilIdle();
    ZNavigatePage(GetSite(), address, newWindow);
}

// ---- Downloads

int CZWebBrowserAX::StartDownload(CZDownloadRequest* request) {
    if (!request || !request->GetURL().HasText()) return kZFailed;
    // A separate status from kZFailed: the request itself is fine, but can't start at present.
    if (!CanStartDownload()) return kZBusy;
    return request->IsToRequesters() ? StartCacheFileDownload(request) : StartPullDownload(request);
}

constexpr DWORD kPathSize = 4096;

// Blocks until the file is in the cache, then passes on its path and completes the request, all
// before returning. Hence there is no downloader to register with it.
int CZWebBrowserAX::StartCacheFileDownload(CZDownloadRequest* request) {
    AddActiveDownload(request, nullptr);
    char path[kPathSize] = "";
    if (FAILED(URLDownloadToCacheFileA(request->GetURL().c_str(), path, sizeof path)) || !*path) {
        // The request has already been added, so it must be completed on failure too.
        OnDownloadComplete(request, kZRequestFailed);
        return kZFailed;
    }
    OnDataInFile(request, path);
    OnDownloadComplete(request, kZRequestDone);
    return kZDone;
}

int CZWebBrowserAX::StartPullDownload(CZDownloadRequest* request) {
    CZString address;
    const int status = ResolveURL(request->GetURL().c_str(), &address);
    // Nothing has been registered up to here, so a bad address needs no completion.
    if (ZFailed(status)) return status;
    const auto downloader = CZComPtr<CZDownloaderZWS_AX>::Adopt(new CZDownloaderZWS_AX);
    // The downloader is set up and registered before the stream is opened, because its callbacks
    // can arrive while that call is still running. The local reference ends with this function;
    // during a download, the system holds its own.
    downloader->Start(this, request);
    AddActiveDownload(request, downloader.Get());

    // A blocking request waits for the whole file, which is then read within the call.
    HRESULT result = E_FAIL;
    if (request->IsViaCache()) {
        char path[kPathSize] = "";
        result = URLDownloadToCacheFileA(address.c_str(), path, sizeof path);
        if (SUCCEEDED(result)) result = URLOpenPullStreamA(GetSite(), path, downloader.Get());
        // The file is local by now, so nothing but S_OK counts. In the other branch
        // MK_S_ASYNCHRONOUS is a success as well, as the data then arrives later through the
        // callbacks.
        if (result == S_OK) return kZDone;
    } else {
        result = URLOpenPullStreamA(GetSite(), address.c_str(), downloader.Get());
        if (result == S_OK || result == MK_S_ASYNCHRONOUS) return kZDone;
    }
    downloader->TellEnd(result);
    OnDownloadComplete(request, kZRequestFailed);
    return kZFailed;
}
