/*
 * Hosts the control in a window and plays browser, user and scripts for it through COM interfaces.
 * Open attaches the module, creates the control, gives it a site, its settings and an event sink,
 * and activates it; Close takes it out and detaches the module once no page is open. In between,
 * Wait and Run pump messages, which reach the page through WindowProcedure. Calls by name go
 * through Invoke, which Wait also depends on to ask the control about downloads, scene and
 * rendering. m_control links these parts: Open fills it and Remove empties it.
 */
#include "host/page.h"

#include <algorithm>
#include <chrono>
#include <utility>

#include "core/status.h"
#include "image/image_buffer.h"
#include "image/png_codec.h"
#include "platform/download.h"
#include "platform/gdi.h"
#include "platform/message_loop.h"
#include "platform/text.h"
#include "platform/window.h"
#include "webhost/com/module.h"
#include "webhost/com/page_text.h"

namespace {

constexpr int kPixelsPerInch = 96;
constexpr int kHimetricPerInch = 2540;
constexpr int kPumpMilliseconds = 20;
constexpr double kScreenGamma = 1 / 2.2;

// A steady clock keeps deadlines right when the system time is changed. Only differences between
// two results have a meaning.
double GetSeconds() {
    using namespace std::chrono;
    return duration<double>(steady_clock::now().time_since_epoch()).count();
}

// The module of the control, shared by all pages.
HINSTANCE s_module = nullptr;
int s_pageCount = 0;  // those that are open

}  // namespace

// ---- The page's window

CZPage::CZPage(const CZPageSettings& settings) : m_settings(settings) {
    CoInitialize();
    constexpr const char* kClassName = "Page";
    RegisterWindowClass(kClassName, WindowProcedure);
    m_window = CreateWindowExA(0, kClassName, "Orlyn 3D Viewer", WS_VISIBLE, 0, 0, settings.width,
                               settings.height, nullptr, nullptr, nullptr, this);
}

// The control goes first, while its window and COM are still there. After an earlier Close this
// one finds no control and leaves the page count alone.
CZPage::~CZPage() {
    Close();
    DestroyWindow(m_window);
    CoUninitialize();
}

LRESULT CZPage::WindowProcedure(HWND window, UINT message, WPARAM wParam, LPARAM lParam) {
    auto* page = static_cast<CZPage*>(GetWindowParameter(window));
    // Messages sent while CreateWindowExA is still running come before m_window is set, and get
    // the default treatment.
    return page && page->m_window ? page->OnMessage(message, wParam, lParam)
                                  : DefWindowProc(window, message, wParam, lParam);
}

LRESULT CZPage::OnMessage(UINT message, WPARAM wParam, LPARAM lParam) {
    switch (message) {
        case WM_CLOSE:
            // Only sets a flag, which ends the waiting loops. Returning without DefWindowProc
            // keeps the window alive until the destructor, so the control can still be closed in
            // order.
            m_closedByUser = true;
            return 0;
        case WM_PAINT:
            Paint();
            return 0;
        case WM_SIZE:
            // A new size makes the control fill the page again, whatever place it was given
            // before.
            SetPlace({0, 0, LOWORD(lParam), HIWORD(lParam)});
            break;
        case WM_SETFOCUS:
            // Nothing else on the page uses keys.
            SetFocus(GetControlWindow());
            break;
        default:
            // A control without a window gets the page's input.
            LRESULT result = 0;
            const auto control = QueryFor<IOleInPlaceObjectWindowless>(m_control.Get());
            // Only an S_OK from the control ends the message here; with any other answer it goes
            // on to the default procedure. Messages with a case above, such as WM_PAINT, don't get
            // here.
            if (control && GetControlWindow() == m_window &&
                control->OnWindowMessage(message, wParam, lParam, &result) == S_OK) {
                return result;
            }
    }
    return DefWindowProc(m_window, message, wParam, lParam);
}

void CZPage::Paint() {
    PAINTSTRUCT paint = {};
    HDC context = BeginPaint(m_window, &paint);
    RECT all = {};
    GetClientRect(m_window, &all);
    HBRUSH brush = CreateSolidBrush(m_background);
    FillRect(context, &all, brush);
    DeleteObject(brush);
    const auto view = QueryFor<IViewObject>(m_control.Get());
    // A control without a window has to be drawn by the page, on top of the background. One with a
    // window of its own paints itself.
    if (view && GetControlWindow() == m_window) view->Draw(DVASPECT_CONTENT, context, &m_place);
    EndPaint(m_window, &paint);
}

void CZPage::SetBackground(COLORREF color) {
    m_background = color;
    InvalidateRect(m_window, nullptr, true);
}

// The place is stored even without a control, but the result is then E_FAIL. The whole client area
// serves as the clipping rectangle.
HRESULT CZPage::SetPlace(const RECT& place) {
    m_place = place;
    const auto control = QueryFor<IOleInPlaceObject>(m_control.Get());
    if (!control) return E_FAIL;
    RECT all = {};
    GetClientRect(m_window, &all);
    InvalidateRect(m_window, nullptr, true);
    return control->SetObjectRects(&m_place, &all);
}

// Falls back to the page's window when the control names none. Comparing the result with m_window
// is therefore how the other methods recognize a windowless control.
HWND CZPage::GetControlWindow() const {
    HWND window = nullptr;
    const auto control = QueryFor<IOleInPlaceObject>(m_control.Get());
    if (control) control->GetWindow(&window);
    return window ? window : m_window;
}

// ---- The control's life

HRESULT CZPage::Open() {
    // Counted before anything can fail, and once per page even if Open is repeated, so that Close
    // can balance it after a failed Open too.
    if (!std::exchange(m_isOpen, true)) ++s_pageCount;
    m_closedByUser = false;
    if (!s_module) {
        // Registration has to come before the lookup by ProgID below, which relies on the
        // registered class. If attaching fails, that lookup decides the result.
        s_module = AttachModule(kZControlModule);
        if (s_module) kZControlModule.DllRegisterServer();
    }

    GUID classId;
    HRESULT result = CLSIDFromProgID(kZControlProgId, &classId);
    void* created = nullptr;
    if (SUCCEEDED(result)) result = CoCreateInstance(classId, nullptr, IOleObject::iid, &created);
    if (FAILED(result)) return result;
    m_control = CZComPtr<IOleObject>::Adopt(static_cast<IOleObject*>(created));
    // The site is set before the properties are loaded, so that a control which needs its page
    // while loading can already reach it.
    m_control->SetClientSite(MakeSite(m_window, m_settings.browser).Get());

    const auto params = CZComPtr<CZParamBag>::Adopt(new CZParamBag(m_settings.values));
    result = QueryFor<IPersistPropertyBag>(m_control.Get())->Load(params.Get());
    // Collected before the result is checked, so that the caller can name the wrong settings even
    // when loading failed.
    m_mistakes = params->GetMistakes(result);
    if (FAILED(result)) return result;

    CZComPtr<ITypeInfo> type;
    GUID events = {};
    CZComPtr<IConnectionPoint> point;
    DWORD connection = 0;
    QueryFor<IProvideClassInfo2>(m_control.Get())->GetGUID(GUIDKIND_DEFAULT_SOURCE_DISP_IID, &events);
    QueryFor<IConnectionPointContainer>(m_control.Get())->FindConnectionPoint(events, point.Receive());
    // A control without this connection point still opens; its events just aren't logged.
    if (point) point->Advise(MakeEventSink(m_settings.browser.log).Get(), &connection);

    // Multiplies before dividing to keep precision: 640 pixels give 640 * 2540 / 96 = 16933
    // hundredths of a millimetre, while dividing first would give 16640.
    const SIZE extent = {m_settings.width * kHimetricPerInch / kPixelsPerInch,
                         m_settings.height * kHimetricPerInch / kPixelsPerInch};
    m_control->SetExtent(DVASPECT_CONTENT, &extent);
    return Activate();
}

HRESULT CZPage::Activate() {
    if (!m_control) return E_FAIL;
    GetClientRect(m_window, &m_place);
    return m_control->DoVerb(OLEIVERB_INPLACEACTIVATE, nullptr);
}

HRESULT CZPage::Deactivate() {
    const auto control = QueryFor<IOleInPlaceObject>(m_control.Get());
    return control ? control->InPlaceDeactivate() : E_FAIL;
}

void CZPage::Remove() {
    // Moved out of the member first, so that calls which come back to the page while the control
    // closes find none, and a second Remove does nothing.
    const CZComPtr<IOleObject> control = std::move(m_control);
    if (!control) return;
    control->Close();
    control->SetClientSite(nullptr);
}

bool CZPage::Close() {
    Remove();
    if (std::exchange(m_isOpen, false)) --s_pageCount;
    // Other open pages still use the module, so it stays attached, and downloads aren't waited
    // for.
    if (s_pageCount > 0) return true;

    FinishDownloads();
    // After a failure s_module is kept, so a later Close can try again.
    if (s_module && !DetachModule(s_module)) return false;
    s_module = nullptr;
    return true;
}

// ---- Waiting

void CZPage::Run(double seconds) {
    const double end = GetSeconds() + seconds;
    do {
        // Limits each turn to 20 ms, so the closing flag is looked at regularly, and shortens the
        // last one: with 5 ms left, it pumps for 5. Run(0) still pumps once, with no waiting time.
        const double left = std::clamp(end - GetSeconds(), 0.0, kPumpMilliseconds / 1000.0);
        PumpMessages(int(left * 1000));
    } while (GetSeconds() < end && !m_closedByUser);
}

EZPageState CZPage::Wait(double seconds) {
    const double end = GetSeconds() + seconds;
    // Cleared first, so that a timeout can't leave the answer of an earlier Wait behind.
    m_isPictureFinished = false;
    do {
        if (!IsDownloading()) {
            if (!HasScene()) return kZPageFailed;
            // Pictures are only requested when they are drawn for the first time.
            Call("SetWebParam", {"ZFunction", "ForceFullUpdateAndRedraw"}, nullptr);
            // Asks again, because the redraw may just have requested pictures. If so, the loop
            // goes on until those have arrived and then redraws once more.
            if (!IsDownloading()) {
                // The ray tracer gets what is left of the same deadline. If that is too short, the
                // page still counts as loaded, and only IsPictureFinished tells.
                m_isPictureFinished = WaitForRayTracer(end);
                // A page function may have closed the scene meanwhile.
                return HasScene() ? kZPageLoaded : kZPageFailed;
            }
        }
        PumpMessages(kPumpMilliseconds);
    } while (GetSeconds() < end && !m_closedByUser);
    return kZPageTimeout;
}

// A traced picture is finished when its rendering time no longer increases.
bool CZPage::WaitForRayTracer(double end) {
    constexpr double kSettleSeconds = 1;
    std::string last;
    double lastChange = GetSeconds();
    do {
        std::string times;
        // A failed call or "none" means that there is no rendering to wait for.
        if (Call("GetWebParam", {"ZPerformanceStats"}, &times) != S_OK || times == "none") return true;
        if (times != last) lastChange = GetSeconds();
        // If the text last changed 3 seconds into the wait, this returns true at about 4. A
        // deadline that falls within that second gives false, even if the picture had stopped
        // changing.
        if (GetSeconds() - lastChange >= kSettleSeconds) return true;
        last = times;
        PumpMessages(kPumpMilliseconds);
    } while (GetSeconds() < end && !m_closedByUser);
    return false;
}

bool CZPage::IsDownloading() {
    if (!m_control) return false;
    std::string answer;
    if (Call("GetWebParam", {"ZIsDownloadInProgress"}, &answer) == S_OK) return answer == "Yes";

    // There is no scene to ask until its first part is loaded.
    CZComPtr<IOleClientSite> site;
    // Downloads are then looked up by the site that the control was given in Open.
    m_control->GetClientSite(site.Receive());
    return IsDownloadOpen(site.Get());
}

// The drawing mode can only be read while a scene is shown.
bool CZPage::HasScene() {
    return Call("GetWebParam", {"ZHardwareAccel"}, nullptr) == S_OK;
}

// ---- Calls by name

HRESULT CZPage::Call(const char* method, const std::vector<std::string>& arguments, std::string* answer) {
    return Invoke(method, DISPATCH_METHOD, arguments, answer);
}

HRESULT CZPage::GetProperty(const char* name, std::string* value) {
    return Invoke(name, DISPATCH_PROPERTYGET, {}, value);
}

HRESULT CZPage::SetProperty(const char* name, const std::string& value) {
    return Invoke(name, DISPATCH_PROPERTYPUT, {value}, nullptr);
}

// Finds the member by its name at each call. If there is no control or the name is unknown, it
// returns early and leaves answer untouched, so callers check the result before they use the text.
HRESULT CZPage::Invoke(const char* name, WORD kind, const std::vector<std::string>& arguments,
                       std::string* answer) {
    const auto control = QueryFor<IDispatch>(m_control.Get());
    if (!control) return E_FAIL;
    DISPID member = DISPID_UNKNOWN;
    HRESULT result = control->GetIDsOfNames(CZPageText(name).Get(), &member);
    if (FAILED(result)) return result;

    // Arguments are passed in reverse order.
    std::vector<VARIANT> values(arguments.size());
    for (size_t i = 0; i < arguments.size(); ++i) {
        // With two arguments, the first lands in values[1] and the second in values[0].
        VARIANT& value = values[arguments.size() - 1 - i];
        value.vt = VT_BSTR;
        const std::u16string text = FromUtf8(arguments[i]);
        // The length is passed along, so a text with a null character inside isn't cut. The
        // strings belong to this method and are freed by VariantClear after the call.
        value.bstrVal = SysAllocStringLen(text.data(), UINT(text.size()));
    }
    const DISPPARAMS parameters = {values.data(), UINT(values.size())};
    VARIANT returned;
    result = control->Invoke(member, kind, &parameters, &returned);
    for (VARIANT& value : values) VariantClear(&value);

    if (answer) {
        // Numbers and other types become text in place. What can't be converted gives an empty
        // answer, without changing the result.
        VariantChangeType(&returned, &returned, VT_BSTR);
        *answer = returned.vt == VT_BSTR ? ToBytes(returned.bstrVal) : "";
    }
    VariantClear(&returned);
    return result;
}

// ---- Input

void CZPage::MoveMouse(int x, int y) {
    ReportPointerMove(m_window, x, y);
}

void CZPage::PressButton(int x, int y, EZPointerButton button, bool down) {
    // Goes through int64_t because a double too large for 32 bits has no defined conversion to
    // DWORD; this way the milliseconds simply wrap around.
    ReportPointerButton(m_window, x, y, button, down, DWORD(int64_t(GetSeconds() * 1000)));
}

void CZPage::TurnWheel(int x, int y, int notches) {
    ReportWheel(m_window, x, y, notches * WHEEL_DELTA);
}

void CZPage::PressKey(int virtualKey, bool down) {
    // Without a focused window the key would have no receiver.
    if (!GetFocus()) SetFocus(GetControlWindow());
    const auto control = QueryFor<IOleInPlaceActiveObject>(m_control.Get());
    const UINT message = down ? WM_KEYDOWN : WM_KEYUP;
    // The control gets the first chance, as in a browser. S_OK means that it has used the key,
    // which then isn't reported a second time. The 1 is a repeat count of one.
    if (control && control->TranslateAccelerator(message, WPARAM(virtualKey), 1) == S_OK) return;
    ReportKey(virtualKey, down);
}

HRESULT CZPage::HitTest(POINT point, DWORD* hit) const {
    const auto view = QueryFor<IViewObjectEx>(m_control.Get());
    return view ? view->QueryHitPoint(DVASPECT_CONTENT, &m_place, point, 0, hit) : E_FAIL;
}

// ---- Pictures

// A bitmap to draw on, in a context of its own.
class CZCanvas {
public:
    // The members are initialized in the order of their declaration, which matters here:
    // m_previous selects the bitmap into the context and needs both.
    CZCanvas(HDC like, int width, int height)
        : m_width(width),
          m_height(height),
          m_context(CreateCompatibleDC(like)),
          m_bitmap(CreateCompatibleBitmap(like, width, height)),
          m_previous(SelectObject(m_context, m_bitmap)) {}
    ~CZCanvas() {
        // A bitmap can't be deleted while it is selected into a context, so the previous one goes
        // back first.
        SelectObject(m_context, m_previous);
        DeleteDC(m_context);
        DeleteObject(m_bitmap);
    }
    // A copy would delete the same context and bitmap twice.
    CZCanvas(const CZCanvas&) = delete;
    CZCanvas& operator=(const CZCanvas&) = delete;

    HDC GetContext() const { return m_context; }

    bool SavePNG(const std::string& path) const {
        BITMAPINFO info = {};
        info.bmiHeader.biSize = sizeof info.bmiHeader;
        info.bmiHeader.biWidth = m_width;
        info.bmiHeader.biHeight = m_height;
        info.bmiHeader.biPlanes = 1;
        // With 32 bits per pixel the rows need no padding, so width * height * 4 bytes are exactly
        // enough.
        info.bmiHeader.biBitCount = 32;
        std::vector<uint8_t> pixels(size_t(m_width) * size_t(m_height) * 4);
        if (pixels.empty() || GetDIBits(m_context, m_bitmap, 0, UINT(m_height), pixels.data(), &info,
                                        DIB_RGB_COLORS) != m_height)
            return false;

        // Swap the channels: the pixels have blue first.
        for (size_t from = 0, to = 0; from < pixels.size(); from += 4, to += 3) {
            // Packs four bytes into three within the same buffer, so blue is saved first. For the
            // second pixel, bytes 4 to 6 move to 3 to 5, and writing green to byte 4 overwrites
            // its blue.
            const uint8_t blue = pixels[from];
            pixels[to] = pixels[from + 2];
            pixels[to + 1] = pixels[from + 1];
            pixels[to + 2] = blue;
        }
        CZImageBuffer picture;
        picture.Allocate(pixels.data(), m_width, m_height, kZPixelRGB, false, false);
        return !ZFailed(ZWritePNGFile(&picture, path.c_str(), kScreenGamma));
    }

private:
    const int m_width;
    const int m_height;
    const HDC m_context;
    const HBITMAP m_bitmap;
    const HGDIOBJ m_previous;
};

bool CZPage::SavePicture(const std::string& path) {
    if (!m_control) return false;
    const HWND window = GetControlWindow();
    // Update the scene after the last changes, and restart the ray tracer.
    Call("SetWebParam", {"ZFunctionForceFullUpdateAndRedrawWithDeltaRealTime", "0"}, nullptr);
    InvalidateRect(window, nullptr, false);
    // Sent directly rather than left to the message queue, so that the window is painted before
    // its pixels are copied below.
    SendMessage(window, WM_PAINT, 0, 0);

    RECT all = {};
    GetClientRect(window, &all);
    HDC context = GetDC(window);
    const CZCanvas canvas(context, all.right, all.bottom);
    BitBlt(canvas.GetContext(), 0, 0, all.right, all.bottom, context, 0, 0, SRCCOPY);
    ReleaseDC(window, context);
    return canvas.SavePNG(path);
}

bool CZPage::SaveDrawing(const std::string& path) {
    const auto view = QueryFor<IViewObject>(m_control.Get());
    if (!view) return false;
    const HWND window = GetControlWindow();
    RECT all = {};
    GetClientRect(window, &all);
    HDC context = GetDC(window);
    const CZCanvas canvas(context, all.right, all.bottom);
    // The window's context only serves as a model for the canvas here, so it is released before
    // drawing.
    ReleaseDC(window, context);
    HBRUSH brush = CreateSolidBrush(m_background);
    // The new bitmap has no defined content, so the background shows wherever the control draws
    // nothing.
    FillRect(canvas.GetContext(), &all, brush);
    DeleteObject(brush);
    // A windowless control determines its own place on the page.
    const RECT& bounds = window == m_window ? m_place : all;
    // No file is written unless the control reports S_OK for the drawing.
    return view->Draw(DVASPECT_CONTENT, canvas.GetContext(), &bounds) == S_OK && canvas.SavePNG(path);
}
