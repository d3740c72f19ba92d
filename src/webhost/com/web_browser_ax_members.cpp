// The control's members for scripts of the page.
#include <cmath>
#include <cstdio>

#include "core/product_version.h"
#include "core/status.h"
#include "entity/media_url.h"
#include "webhost/com/page_text.h"
#include "webhost/com/web_browser_ax.h"

// Uses the same table as Invoke, so an id found here is one that Invoke understands.
HRESULT CZWebBrowserAX::GetIDsOfNames(const OLECHAR* name, DISPID* member) {
    return DispatchGetIDsOfNames(kZControlInterfaceType, name, member);
}

HRESULT CZWebBrowserAX::Invoke(DISPID member, WORD kind, const DISPPARAMS* parameters, VARIANT* result) {
    return DispatchInvoke(kZControlInterfaceType, this, member, kind, parameters, result);
}

// ---- Methods

static HRESULT ToResult(int status) {
    // Keeps three outcomes apart: a failure, kZDone, and a status that is neither, which the page
    // sees as S_FALSE.
    return ZFailed(status) ? E_FAIL : status == kZDone ? S_OK : S_FALSE;
}

// Converts an answer of the engine into a text for the page; null when there is none.
static BSTR ToPageText(const std::optional<std::string>& answer) {
    // Takes the length from the string, so zero bytes inside an answer don't cut it short. An
    // empty answer becomes an empty text, which differs from null.
    return answer ? CZPageText(answer->data(), int(answer->size())).Detach() : nullptr;
}

HRESULT CZWebBrowserAX::ExecCmdBatch(BSTR batch, BSTR* results) {
    if (!results) return E_INVALIDARG;
    std::optional<std::string> answer;
    // The converted batch is a temporary that lasts until the call returns. Whatever answer there
    // is goes to the page even if the status is a failure.
    const int status = CZWebBrowser::ExecCmdBatch(ZFromPageText(batch).c_str(), &answer);
    *results = ToPageText(answer);
    return ToResult(status);
}

HRESULT CZWebBrowserAX::GetWebParam(BSTR name, BSTR* value) {
    if (!value) return E_INVALIDARG;
    std::optional<std::string> answer;
    const int status = CZWebBrowser::GetWebParam(ZFromPageText(name).c_str(), &answer);
    *value = ToPageText(answer);
    return ToResult(status);
}

HRESULT CZWebBrowserAX::SetWebParam(BSTR name, BSTR value) {
    return ToResult(CZWebBrowser::SetWebParam(ZFromPageText(name).c_str(), ZFromPageText(value).c_str()));
}

// ---- Properties

template <class T, class Value>
static HRESULT Answer(T* out, Value value) {
    // Lets each getter pass on the page's pointer unchecked. A bool arrives as 0 or 1, matching
    // the 1 that the setters compare with.
    if (!out) return E_INVALIDARG;
    *out = T(value);
    return S_OK;
}

static HRESULT AnswerText(BSTR* out, const char* text) {
    if (!out) return E_INVALIDARG;
    *out = CZPageText(text).Detach();
    // Even an empty text has an allocation of its own, so null can only mean that memory ran out.
    return *out ? S_OK : E_OUTOFMEMORY;
}

// A property set by the page becomes part of the control's stored state.
HRESULT CZWebBrowserAX::AnswerPut(bool accepted) {
    // A refused value leaves the control unmodified, so it causes no saving.
    if (!accepted) return E_FAIL;
    SetDirty(true);
    return S_OK;
}

HRESULT CZWebBrowserAX::get_TargetFrameRate(float* value) {
    return Answer(value, GetTargetFrameRate());
}
HRESULT CZWebBrowserAX::put_TargetFrameRate(float value) {
    SetTargetFrameRate(value);
    return AnswerPut(true);
}
HRESULT CZWebBrowserAX::get_RealFrameRate(float* value) {
    return Answer(value, GetRealFrameRate());
}

HRESULT CZWebBrowserAX::get_Windowless(LONG* value) {
    return Answer(value, !IsWindowOnly());
}
HRESULT CZWebBrowserAX::put_Windowless(LONG value) {
    // Whether the control gets a window is settled on activation, so the mode can't change while
    // it is in place.
    if (IsInPlaceActive()) return E_FAIL;
    SetWindowOnly(value == 0);
    return AnswerPut(true);
}

HRESULT CZWebBrowserAX::get_UniverseURL(BSTR* value) {
    return AnswerText(value, GetSceneAddress().c_str());
}
HRESULT CZWebBrowserAX::put_UniverseURL(BSTR value) {
    const CZString address = ZFromPageText(value);
    // A refused address leaves the current scene and the idle state as they were.
    if (!ZIsValidMediaUrl(address.c_str(), kZMediaSceneStream)) return E_FAIL;
    SetSceneAddress(address.c_str());
    if (m_active) {
        // Has to be cleared for the new scene, since ProcessWindowMessage drops input as long as
        // it is set. A control that isn't active yet needs neither step: its activation starts the
        // download with the address stored above.
        m_idle = false;
        RequestReload();
    } else {
        FireViewChange();
    }
    return AnswerPut(true);
}

static HRESULT AnswerColor(BSTR* out, const CZColor& color) {
    // Room for the #, six digits and the closing zero.
    char text[8];
    // Rounds to the nearest step: the colour (1, 0.5, 0) gives 255, 127.5 rounded to 128, and 0,
    // hence #FF8000. The mask keeps each channel to two digits, so the text fits the buffer.
    const auto toByte = [](float channel) { return unsigned(std::nearbyint(channel * 255)) & 0xFF; };
    snprintf(text, sizeof text, "#%02X%02X%02X", toByte(color.r), toByte(color.g), toByte(color.b));
    return AnswerText(out, text);
}

HRESULT CZWebBrowserAX::get_BackgroundColor(BSTR* value) {
    return AnswerColor(value, GetBackgroundColor());
}
HRESULT CZWebBrowserAX::put_BackgroundColor(BSTR value) {
    unsigned number = 0;
    // The # is required. A text without it or without a hexadecimal digit after it changes
    // nothing.
    if (sscanf(ZFromPageText(value).c_str(), "#%X", &number) != 1) return E_INVALIDARG;
    // Takes one byte out of the number: for #FF8000, shifts of 16, 8 and 0 give 255, 128 and 0,
    // which become 1, about 0.502, and 0.
    const auto channel = [number](int shift) { return float(number >> shift & 0xFF) / 255; };
    SetBackgroundColor({channel(16), channel(8), channel(0)});
    return AnswerPut(true);
}

HRESULT CZWebBrowserAX::get_HardwareAccel(LONG* value) {
    return Answer(value, GetHardwareAccel());
}
HRESULT CZWebBrowserAX::put_HardwareAccel(LONG value) {
    // Just the value 1 switches this on; any other number, -1 included, switches it off. The
    // setter's own answer decides whether the page sees a failure.
    return AnswerPut(SetHardwareAccel(value == 1));
}
HRESULT CZWebBrowserAX::get_MinHWAASamples(LONG* value) {
    return Answer(value, GetMinSamples());
}
HRESULT CZWebBrowserAX::put_MinHWAASamples(LONG value) {
    // The setter may refuse a number, and the page then gets E_FAIL.
    return AnswerPut(SetMinSamples(value));
}
HRESULT CZWebBrowserAX::get_MaxHWAASamples(LONG* value) {
    return Answer(value, GetMaxSamples());
}
HRESULT CZWebBrowserAX::put_MaxHWAASamples(LONG value) {
    return AnswerPut(SetMaxSamples(value));
}

HRESULT CZWebBrowserAX::get_Version(BSTR* value) {
    return AnswerText(value, kZProductVersion);
}

HRESULT CZWebBrowserAX::get_ParallelDownload(LONG* value) {
    return Answer(value, GetParallelDownload());
}
HRESULT CZWebBrowserAX::put_ParallelDownload(LONG value) {
    SetParallelDownload(value == 1);
    return AnswerPut(true);
}
HRESULT CZWebBrowserAX::get_CoreLoad(LONG* value) {
    return Answer(value, GetCoreLoad());
}
HRESULT CZWebBrowserAX::put_CoreLoad(LONG value) {
    SetCoreLoad(value);
    return AnswerPut(true);
}
HRESULT CZWebBrowserAX::get_AllowGLSL(LONG* value) {
    return Answer(value, GetAllowGLSL());
}
HRESULT CZWebBrowserAX::put_AllowGLSL(LONG value) {
    return AnswerPut(SetAllowGLSL(value == 1));
}

// ---- Saving

// Stores the requested values, even where the getter returns the effective one.
HRESULT CZWebBrowserAX::GetStoredValue(DISPID property, VARIANT* value) {
    switch (property) {
        case kZMemberTargetFrameRate:
            // A passive control stores a rate of 0. Otherwise the base class supplies the value,
            // as it does for all properties without a case here.
            if (!IsPassive()) break;
            // The type has to match the member of the union that is filled next, because readers
            // go by it.
            value->vt = VT_R4;
            return Answer(&value->fltVal, 0);
        case kZMemberBackgroundColor:
            value->vt = VT_BSTR;
            // A colour is stored only if one was set for this control. The getter always gives a
            // colour, and storing that would turn a background from elsewhere into the control's
            // own.
            return HasOwnBackground() ? AnswerColor(&value->bstrVal, GetOwnBackground())
                                      : AnswerText(&value->bstrVal, "");
        case kZMemberHardwareAccel:
            value->vt = VT_I4;
            // Stores the wish, where get_HardwareAccel gives the state in effect. Saving that
            // state would make a temporary lack of acceleration permanent.
            return Answer(&value->lVal, WantsHardwareAccel());
        case kZMemberCoreLoad:
            value->vt = VT_I4;
            return Answer(&value->lVal, GetWantedCoreLoad());
        default:
            break;
    }
    return CZControlBase::GetStoredValue(property, value);
}
