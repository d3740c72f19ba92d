// Modules, calls by name, and a small control in a small page.
#include <gtest/gtest.h>
#include <map>
#include <string>
#include <vector>

#include "platform/com/class_registry.h"
#include "platform/com/control_base.h"
#include "platform/com/dispatch_member.h"
#include "platform/com/stream.h"
#include "platform/gdi.h"
#include "platform/message_loop.h"
#include "platform/registry.h"
#include "platform/text.h"
#include "platform/url.h"
#include "platform/window.h"
#include "support/property_bag.h"

namespace {

// Tests a control from the outside: calls by name, type descriptions, activation in a page, saving
// and loading, events, and creation through the registry. The static tables describe CZPlayer, and
// both the dispatch helpers and CZControlBase work from them, so their ids, order and counts must
// agree with the interface. CZSite plays the page and logs the calls it receives, which lets a
// test compare the exact order of an activation. The Control fixture holds one control and one
// site for each test. A global count of live controls reveals leaks and also decides whether the
// module may be detached.
std::u16string ToWide(const std::string& text) {
    return {text.begin(), text.end()};
}
// Each character is narrowed to one byte, so this suits plain ASCII. The counted length is used,
// so embedded zeros survive.
std::string ToText(BSTR text) {
    return {text, text + SysStringLen(text)};
}

VARIANT MakeText(const std::string& text) {
    VARIANT value;
    value.vt = VT_BSTR;
    value.bstrVal = SysAllocStringLen(ToWide(text).data(), UINT(text.size()));
    return value;
}
VARIANT MakeLong(LONG number) {
    VARIANT value;
    value.vt = VT_I4;
    value.lVal = number;
    return value;
}

// ---- The control

struct IPlayer : IDispatch {
    static constexpr GUID iid = PlatformInterfaceId(9100);
    virtual HRESULT Join(LONG count, BSTR text, BSTR* joined) = 0;
    virtual HRESULT get_Speed(float* speed) = 0;
    virtual HRESULT put_Speed(float speed) = 0;
    virtual HRESULT get_Title(BSTR* title) = 0;
    virtual HRESULT put_Title(BSTR title) = 0;
    virtual HRESULT get_Version(BSTR* version) = 0;
};

// Speed and Title have a get and a put entry under the same id, which makes six entries for four
// ids. Version has no put entry, so an attempt to set it finds no member.
constexpr CZDispatchMember kMembers[] = {
    Method<&IPlayer::Join>(1, "Join", "method Join", {"Count", "Text", "pJoined"}),
    PropertyGet<&IPlayer::get_Speed>(2, "Speed", "property Speed"),
    PropertyPut<&IPlayer::put_Speed>(2, "Speed", "property Speed"),
    PropertyGet<&IPlayer::get_Title>(3, "Title", "property Title"),
    PropertyPut<&IPlayer::put_Title>(3, "Title", "property Title"),
    PropertyGet<&IPlayer::get_Version>(4, "Version", "property Version"),
};
const CZTypeDescription kPlayerType = {IPlayer::iid, TKIND_DISPATCH, "IPlayer", "Player", kMembers, 6};
const CZTypeDescription kEventType = {PlatformInterfaceId(9101), TKIND_DISPATCH, "Events", "", nullptr, 0};
// The order gives the indexes used by the type information: 0 is the interface for callers, 1 is
// the source of events.
const CZTypeDescription kClassType = {
    PlatformInterfaceId(9102),  TKIND_COCLASS, "Player", "The player", nullptr, 0,
    {&kPlayerType, &kEventType}};
// These are the values that Save writes and Load reads, with the member id used to reach each one.
// The width has a special id since it belongs to the base class, not to IPlayer. Version can be
// saved although it cannot be set, and loading must cope with that.
const CZControlProperty kProperties[] = {{u"_cx", VT_UI4, kZExtentWidthProperty},
                                         {u"Speed", VT_R4, 2},
                                         {u"Title", VT_BSTR, 3, true},
                                         {u"Version", VT_BSTR, 4}};
const CZControlDescription kDescription = {kClassType.id, 131473, &kClassType, &kPlayerType, &kEventType,
                                           kProperties,   4};

// Raised and lowered by CZPlayer's constructor and destructor. The fixture expects 0 after each
// test, and the module refuses to be detached while it is not 0.
int g_liveControls = 0;

// A minimal control that fills itself with red. It also serves as a sink for events, since its
// Invoke accepts calls like any other dispatch object.
class CZPlayer : public CZControlBase, public IPlayer {
public:
    explicit CZPlayer(IUnknown* outer) : CZControlBase(kDescription, outer) {
        // Makes a window of its own the default, so the page isn't asked about windowless
        // activation unless a test switches this off.
        SetWindowOnly(true);
        g_liveControls++;
    }
    ~CZPlayer() override { g_liveControls--; }

    // Repeats the text count times: 2 and "7" give "77". A count of 0 still returns an allocated
    // empty text, but with S_FALSE, so tests can see whether success codes other than S_OK get
    // through.
    HRESULT Join(LONG count, BSTR text, BSTR* joined) override {
        std::u16string out;
        for (LONG i = 0; i < count; i++) out.append(text, SysStringLen(text));
        *joined = SysAllocStringLen(out.data(), UINT(out.size()));
        return count ? S_OK : S_FALSE;
    }
    HRESULT get_Speed(float* out) override { return *out = speed, S_OK; }
    // A negative speed is refused before anything is stored, so the old value remains.
    HRESULT put_Speed(float in) override { return in < 0 ? E_INVALIDARG : (speed = in, S_OK); }
    HRESULT get_Title(BSTR* out) override { return *out = MakeText(title).bstrVal, S_OK; }
    // A null BSTR has length 0 and is refused like an empty one.
    HRESULT put_Title(BSTR in) override {
        return SysStringLen(in) == 0 ? E_FAIL : (title = ToText(in), S_OK);
    }
    HRESULT get_Version(BSTR* out) override { return *out = MakeText("1.0").bstrVal, S_OK; }

    HRESULT GetIDsOfNames(const OLECHAR* name, DISPID* member) override {
        return DispatchGetIDsOfNames(kPlayerType, name, member);
    }
    HRESULT Invoke(DISPID member, WORD kind, const DISPPARAMS* parameters, VARIANT* result) override {
        return DispatchInvoke(kPlayerType, this, member, kind, parameters, result);
    }

    HRESULT OnDraw(HDC context, const RECT& bounds) override {
        HBRUSH red = CreateSolidBrush(RGB(255, 0, 0));
        FillRect(context, &bounds, red);
        DeleteObject(red);
        return S_OK;
    }
    // Records the message first, then claims WM_PAINT alone. For the others false tells the base
    // that they were not handled.
    bool ProcessWindowMessage(UINT message, WPARAM wParam, LPARAM lParam, LRESULT* result) override {
        messages.push_back(message);
        if (message == WM_PAINT) PaintWindow(wParam);
        return message == WM_PAINT;
    }

    using CZControlBase::FireEvent;
    using CZControlBase::FireViewChange;
    using CZControlBase::IsWindowless;
    using CZControlBase::SetWindowOnly;

    float speed = 1;
    std::string title = "none";
    std::vector<UINT> messages;

private:
    IDispatch* GetDispatch() override { return this; }
    // The interfaces of this class come first, and the base answers for the rest. Without the
    // fallback the control would lose its OLE interfaces.
    void* FindInterface(const GUID& id) override {
        if (void* found = FindAmong<IPlayer, IDispatch>(this, id)) return found;
        return CZControlBase::FindInterface(id);
    }
};

// ---- The page

// A site with its own window, which logs the calls of the control.
class CZSite : public IOleClientSite, public IOleInPlaceSiteWindowless, public CZComObject {
public:
    CZSite()
        : window(CreateWindowExA(0, "STATIC", "", 0, 0, 0, 200, 100, nullptr, nullptr, nullptr, nullptr)) {}
    ~CZSite() override { DestroyWindow(window); }

    HRESULT GetMoniker(DWORD, DWORD, IMoniker**) override { return E_NOTIMPL; }
    HRESULT GetWindow(HWND* out) override { return *out = window, Log("window", S_OK); }
    HRESULT CanWindowlessActivate() override { return Log("windowless?", takesWindowless ? S_OK : S_FALSE); }
    HRESULT CanInPlaceActivate() override { return Log("place?", takesControls ? S_OK : S_FALSE); }
    HRESULT OnInPlaceActivate() override { return Log("active", S_OK); }
    HRESULT OnUIActivate() override { return Log("ui", S_OK); }
    // The position is 40 wide and 40 high (50 - 10 and 60 - 20). The clip is narrower, so a test
    // can tell which of the two sizes the window.
    HRESULT GetWindowContext(RECT* position, RECT* clip) override {
        *position = {10, 20, 50, 60};
        *clip = {0, 0, 30, 100};
        return Log("context", S_OK);
    }
    HRESULT OnUIDeactivate() override { return Log("no ui", S_OK); }
    HRESULT OnInPlaceDeactivate() override { return Log("inactive", S_OK); }
    HRESULT SetCapture(BOOL) override { return Log("capture", S_OK); }
    HRESULT SetFocus(BOOL) override { return Log("focus", S_OK); }
    HRESULT InvalidateRect(const RECT*, BOOL) override { return Log("invalid", S_OK); }

    // Clears the log as well, so the next check sees just the calls made since this one.
    std::string TakeLog() {
        std::string taken = log;
        log.clear();
        return taken;
    }
    HWND window;
    bool takesWindowless = true;
    bool takesControls = true;

private:
    // Returns the given answer, which lets each site method log and answer in a single expression.
    HRESULT Log(const char* what, HRESULT answer) {
        log += std::string(log.empty() ? "" : ", ") + what;
        return answer;
    }
    void* FindInterface(const GUID& id) override {
        return FindAmong<IOleClientSite, IOleInPlaceSiteWindowless, IOleInPlaceSite, IOleWindow>(this, id);
    }
    std::string log;
};

class Control : public testing::Test {
protected:
    // Runs after the test's local pointers are gone, so a count other than 0 means that a
    // reference was leaked. The control goes first, while the fixture still holds the site that it
    // may call when it deactivates.
    void TearDown() override {
        control.Reset();
        EXPECT_EQ(g_liveControls, 0);
    }
    // Calls a member by name, and frees the arguments, of which the last one comes first.
    HRESULT Call(const char* name, WORD kind, std::vector<VARIANT> lastFirst, VARIANT* result = nullptr) {
        DISPID member = 0;
        HRESULT answer = control->GetIDsOfNames(ToWide(name).c_str(), &member);
        const DISPPARAMS parameters = {lastFirst.data(), UINT(lastFirst.size())};
        if (SUCCEEDED(answer)) answer = control->Invoke(member, kind, &parameters, result);
        // The arguments stay with the caller of Invoke, so they are freed here whether or not the
        // name was found and the call succeeded.
        for (VARIANT& value : lastFirst) VariantClear(&value);
        return answer;
    }
    CZComPtr<CZPlayer> control = CZComPtr<CZPlayer>::Adopt(new CZPlayer(nullptr));
    CZComPtr<CZSite> site = CZComPtr<CZSite>::Adopt(new CZSite);
};

}  // namespace

TEST_F(Control, MembersAreCalledByNameWithConvertedArguments) {
    VARIANT result;
    // Arguments come last first: 7 is the text and "2" is the count. Both have the wrong type and
    // are converted, and the name matches regardless of case.
    EXPECT_EQ(Call("JOIN", DISPATCH_METHOD, {MakeLong(7), MakeText("2")}, &result), S_OK);
    EXPECT_EQ(result.vt, VT_BSTR);
    EXPECT_EQ(ToText(result.bstrVal), "77");
    VariantClear(&result);
    EXPECT_EQ(Call("Join", DISPATCH_METHOD, {MakeText("x"), MakeLong(0)}), S_FALSE)
        << "successes pass through";

    EXPECT_EQ(Call("speed", DISPATCH_PROPERTYPUT, {MakeText("2.5")}), S_OK);
    EXPECT_EQ(Call("speed", DISPATCH_PROPERTYGET, {}, &result), S_OK);
    EXPECT_EQ(result.fltVal, 2.5f);

    EXPECT_EQ(Call("Nothing", DISPATCH_METHOD, {}), DISP_E_UNKNOWNNAME);
    // The name is known, so the lookup succeeds, and the call fails later because there is no put
    // entry.
    EXPECT_EQ(Call("Version", DISPATCH_PROPERTYPUT, {MakeText("2")}), DISP_E_MEMBERNOTFOUND);
    EXPECT_EQ(Call("Join", DISPATCH_METHOD, {MakeLong(1)}), DISP_E_BADPARAMCOUNT);
    EXPECT_EQ(Call("Speed", DISPATCH_PROPERTYPUT, {MakeText("fast")}), DISP_E_TYPEMISMATCH);
}

TEST_F(Control, DescribesItsMembers) {
    CZComPtr<ITypeInfo> classInfo, info;
    ASSERT_EQ(control->GetClassInfo(classInfo.Receive()), S_OK);
    TYPEATTR attributes;
    classInfo->GetTypeAttr(&attributes);
    EXPECT_EQ(attributes.cImplTypes, 2);
    int flags = 0;
    EXPECT_EQ(classInfo->GetImplTypeFlags(1, &flags), S_OK);
    EXPECT_EQ(flags, IMPLTYPEFLAG_FDEFAULT | IMPLTYPEFLAG_FSOURCE);
    HREFTYPE reference = 0;
    EXPECT_EQ(classInfo->GetRefTypeOfImplType(0, &reference), S_OK);
    ASSERT_EQ(classInfo->GetRefTypeInfo(reference, info.Receive()), S_OK);
    info->GetTypeAttr(&attributes);
    EXPECT_EQ(attributes.cFuncs, 6);
    FUNCDESC member;
    EXPECT_EQ(info->GetFuncDesc(0, &member), S_OK);
    // Join has three C++ parameters, but the trailing BSTR pointer is described as the result and
    // not counted here.
    EXPECT_EQ(member.cParams, 2);
    EXPECT_EQ(member.paramTypes[0], VT_I4);
    EXPECT_EQ(member.resultType, VT_BSTR);
    // Valid indexes run from 0 to 5.
    EXPECT_EQ(info->GetFuncDesc(6, &member), E_INVALIDARG);

    BSTR names[8] = {};
    UINT count = 0;
    // Yields the member's name followed by its parameter names, including the one for the result:
    // Join, Count, Text, pJoined. Slots 4 and up stay free for the calls below.
    EXPECT_EQ(info->GetNames(1, names, 8, &count), S_OK);
    ASSERT_EQ(count, 4u);
    EXPECT_EQ(ToText(names[2]), "Text");
    EXPECT_EQ(info->GetDocumentation(MEMBERID_NIL, &names[4], nullptr), S_OK);
    EXPECT_EQ(info->GetDocumentation(1, nullptr, &names[5]), S_OK);
    EXPECT_EQ(ToText(names[4]), "IPlayer");
    EXPECT_EQ(ToText(names[5]), "method Join");
    // Unused slots are null, which SysFreeString accepts.
    for (BSTR name : names) SysFreeString(name);
}

TEST_F(Control, LivesInAWindowOfItsOwn) {
    control->SetClientSite(site.Get());
    ASSERT_EQ(control->DoVerb(OLEIVERB_UIACTIVATE, nullptr), S_OK);
    EXPECT_EQ(site->TakeLog(), "place?, active, window, context, ui");
    EXPECT_EQ(control->DoVerb(OLEIVERB_INPLACEACTIVATE, nullptr), S_OK);
    EXPECT_EQ(site->TakeLog(), "") << "it is active already";

    HWND window = nullptr;
    ASSERT_EQ(control->GetWindow(&window), S_OK);
    RECT rect;
    GetClientRect(window, &rect);
    // The width comes from the position, 50 - 10, and not from the clip, which is 30 wide.
    EXPECT_EQ(rect.right, 40);
    EXPECT_EQ(GetParent(window), site->window);
    EXPECT_EQ(GetFocus(), window);

    // A child of a hidden window is not painted, so the site has to be shown before the view
    // change and the message pump can bring WM_PAINT to OnDraw.
    ShowWindow(site->window, SW_SHOW);
    control->FireViewChange();
    PumpMessages();
    HDC context = GetDC(window);
    EXPECT_EQ(GetPixel(context, 5, 5), RGB(255, 0, 0));
    ReleaseDC(window, context);

    EXPECT_EQ(control->Close(), S_OK);
    // Leaving goes in the reverse order of entering: the user interface first, then the place.
    EXPECT_EQ(site->TakeLog(), "no ui, inactive");
    EXPECT_FALSE(IsWindow(window));
}

TEST_F(Control, LivesInThePagesWindow) {
    // Has to precede the activation, which is when the control chooses between its own window and
    // the page's.
    control->SetWindowOnly(false);
    control->SetClientSite(site.Get());
    ASSERT_EQ(control->DoVerb(OLEIVERB_INPLACEACTIVATE, nullptr), S_OK);
    EXPECT_EQ(site->TakeLog(), "windowless?, place?, active, window, context");
    EXPECT_TRUE(control->IsWindowless());
    HWND window = nullptr;
    EXPECT_EQ(control->GetWindow(&window), E_FAIL);

    LRESULT result = 0;
    // The message reaches the control and is recorded, but S_FALSE tells the page that it was not
    // handled.
    EXPECT_EQ(control->OnWindowMessage(WM_MOUSEMOVE, 0, 0, &result), S_FALSE);
    EXPECT_EQ(control->messages, std::vector<UINT>{WM_MOUSEMOVE});
    control->FireViewChange();
    control->DoVerb(OLEIVERB_UIACTIVATE, nullptr);
    // Without a window, repainting and focus are requests to the site instead of calls on a window
    // handle.
    EXPECT_EQ(site->TakeLog(), "invalid, ui, focus");

    // The control is deactivated when its last reference is released.
    control.Reset();
    // The fixture still holds the site, so its log can be read after the control is gone.
    EXPECT_EQ(site->TakeLog(), "no ui, inactive");
}

TEST_F(Control, NeedsAPlaceToActivate) {
    EXPECT_EQ(control->DoVerb(OLEIVERB_SHOW, nullptr), E_FAIL);
    site->takesControls = false;
    control->SetClientSite(site.Get());
    EXPECT_EQ(control->DoVerb(OLEIVERB_SHOW, nullptr), E_FAIL);
    EXPECT_EQ(control->DoVerb(-77, nullptr), E_NOTIMPL);
    EXPECT_EQ(control->InPlaceDeactivate(), S_OK);
    // One question for three activation attempts: the first had no site to ask, and the unknown
    // verb was rejected without asking.
    EXPECT_EQ(site->TakeLog(), "place?");
}

TEST_F(Control, LoadsWhatItSaved) {
    control->speed = 2.5f;
    control->title = "Ag";
    const SIZE extent = {1000, 2000};
    control->SetExtent(DVASPECT_CONTENT, &extent);
    EXPECT_EQ(control->IsDirty(), S_OK);

    auto bag = CZComPtr<PropertyBag>::Adopt(new PropertyBag);
    ASSERT_EQ(control->Save(bag.Get(), true), S_OK);
    EXPECT_EQ(control->IsDirty(), S_FALSE);
    // One text for each entry of kProperties, the read-only Version included.
    EXPECT_EQ(bag->texts.size(), 4u);
    CZComPtr<IStream> stream;
    // Without a block given, the stream allocates its own and grows it as needed.
    CreateStreamOnHGlobal(nullptr, true, stream.Receive());
    ASSERT_EQ(control->Save(stream.Get(), true), S_OK);

    for (bool fromStream : {false, true}) {
        auto other = CZComPtr<CZPlayer>::Adopt(new CZPlayer(nullptr));
        // Saving leaves the position behind the data, so the stream is rewound before it is read.
        stream->Seek(0, STREAM_SEEK_SET, nullptr);
        ASSERT_EQ(fromStream ? other->Load(stream.Get()) : other->Load(bag.Get()), S_OK);
        EXPECT_EQ(other->speed, 2.5f);
        EXPECT_EQ(other->title, control->title);
        SIZE loaded = {};
        other->GetExtent(DVASPECT_CONTENT, &loaded);
        EXPECT_EQ(loaded.cx, 1000);
    }

    // The control refuses an empty title, which is ignored, and a negative speed, which ends the load.
    bag->texts = {{u"Title", ""}};
    EXPECT_EQ(control->Load(bag.Get()), S_OK);
    bag->texts = {{u"Speed", "-1"}, {u"Title", "new"}};
    // Speed comes before Title in kProperties, so the load stops before the new title is applied.
    // The control's own error is E_INVALIDARG, but Load reports E_FAIL.
    EXPECT_EQ(control->Load(bag.Get()), E_FAIL);
    EXPECT_EQ(control->title, "Ag");
    // Starting inside the saved data, the load doesn't find the beginning it expects and must fail
    // instead of applying misread values.
    stream->Seek(8, STREAM_SEEK_SET, nullptr);
    EXPECT_EQ(control->Load(stream.Get()), E_FAIL);
}

TEST_F(Control, FiresEventsAtEverySink) {
    auto sink = CZComPtr<CZPlayer>::Adopt(new CZPlayer(nullptr));
    CZComPtr<IConnectionPoint> point;
    EXPECT_EQ(control->FindConnectionPoint(IPlayer::iid, point.Receive()), CONNECT_E_NOCONNECTION);
    ASSERT_EQ(control->FindConnectionPoint(kEventType.id, point.Receive()), S_OK);
    DWORD connection = 0;
    // The site has no IDispatch, so it could not receive an event.
    EXPECT_EQ(point->Advise(site.Get(), &connection), CONNECT_E_CANNOTCONNECT);
    ASSERT_EQ(point->Advise(static_cast<IPlayer*>(sink.Get()), &connection), S_OK);

    VARIANT arguments[2] = {MakeText("a"), MakeLong(3)};
    // The event's id is 1, which is Join at the sink, and the arguments mean a count of 3 and the
    // text "a". The event type lists no members, so the sink's own table decides whether the call
    // fits.
    EXPECT_EQ(control->FireEvent(1, {arguments, 2}), S_OK);
    EXPECT_EQ(control->FireEvent(1, {arguments, 1}), DISP_E_BADPARAMCOUNT);
    EXPECT_EQ(point->Unadvise(connection), S_OK);
    EXPECT_EQ(point->Unadvise(connection), CONNECT_E_NOCONNECTION);
    // The same call failed with a sink attached. With none left there is nobody to refuse it.
    EXPECT_EQ(control->FireEvent(1, {arguments, 1}), S_OK);
    VariantClear(&arguments[0]);
}

TEST_F(Control, TellsWhatItIs) {
    CZComPtr<IOleObject> object = QueryFor<IOleObject>(static_cast<IPlayer*>(control.Get()));
    ASSERT_TRUE(object);
    for (const GUID& id : {IOleWindow::iid, IPersist::iid, IViewObject::iid, IPersistStorage::iid,
                           IDispatch::iid, IProvideClassInfo::iid, IOleInPlaceActiveObject::iid}) {
        void* found = nullptr;
        ASSERT_EQ(object->QueryInterface(id, &found), S_OK);
        // The interfaces share one count, so a reference obtained through one pointer can be
        // released through another.
        object->Release();
    }
    DWORD status = 0, supported = 0, enabled = 0;
    object->GetMiscStatus(DVASPECT_CONTENT, &status);
    EXPECT_EQ(status, 131473u);
    EXPECT_EQ(control->SetInterfaceSafetyOptions(IDispatch::iid, 3, 2), S_OK);
    // Option 4 is not supported. The refusal must leave the options set before untouched, as the
    // values read back show.
    EXPECT_EQ(control->SetInterfaceSafetyOptions(IDispatch::iid, 4, 4), E_FAIL);
    EXPECT_EQ(control->GetInterfaceSafetyOptions(IDispatch::iid, &supported, &enabled), S_OK);
    EXPECT_EQ(supported, 3u);
    EXPECT_EQ(enabled, 2u);
}

// ---- Modules

namespace {

int g_attached = 0;

class CZPlayerFactory : public IClassFactory, public CZComObject {
public:
    HRESULT CreateInstance(IUnknown* outer, const GUID& interfaceId, void** out) override {
        // The local pointer owns the first reference and QueryInterface adds the caller's. If the
        // interface is missing, a player without an outer object is destroyed on return.
        auto player = CZComPtr<CZPlayer>::Adopt(new CZPlayer(outer));
        return player->QueryInterface(interfaceId, out);
    }
    HRESULT LockServer(BOOL) override { return S_OK; }

private:
    void* FindInterface(const GUID& id) override { return FindAmong<IClassFactory>(this, id); }
};

const CZModuleEntryPoints kModule = {
    "player.so",
    [](HINSTANCE, DWORD reason, void*) {
        // Adds 1 on attaching and subtracts 1 otherwise; the comma then makes the answer true.
        return BOOL((g_attached += reason == DLL_PROCESS_ATTACH ? 1 : -1, true));
    },
    [](const GUID& classId, const GUID& interfaceId, void** out) {
        if (classId != kClassType.id) return CLASS_E_CLASSNOTAVAILABLE;
        auto factory = CZComPtr<IUnknown>::Adopt(new CZPlayerFactory);
        return factory->QueryInterface(interfaceId, out);
    },
    [] { return g_liveControls ? S_FALSE : S_OK; },
    nullptr,
    nullptr,
};

// A null value name writes the key's default value, which is where class ids and server paths are
// looked up.
void Write(const std::string& path, const char* text) {
    HKEY key = nullptr;
    RegCreateKeyExA(HKEY_CLASSES_ROOT, path.c_str(), &key);
    RegSetValueExA(key, nullptr, text);
    RegCloseKey(key);
}

}  // namespace

TEST(Module, ItsClassesAreFoundThroughTheRegistry) {
    HINSTANCE module = AttachModule(kModule);
    ASSERT_TRUE(module);
    // The second attempt is rejected before the entry point runs, so the attach count stays at 1.
    EXPECT_FALSE(AttachModule(kModule)) << "the name is taken";
    EXPECT_EQ(g_attached, 1);

    char path[4096], id[kZGuidTextSize];
    ASSERT_GT(GetModuleFileNameA(module, path, sizeof path), 0u);
    StringFromGUID(kClassType.id, id);
    // Two steps lead from a name to the code: the program name gives the class id, and the class
    // id gives the module's path.
    Write("Test.Player\\CLSID", id);
    Write(std::string("CLSID\\") + id + "\\InprocServer32", path);

    GUID classId = {};
    EXPECT_EQ(CLSIDFromProgID("Test.Nothing", &classId), CO_E_CLASSSTRING);
    ASSERT_EQ(CLSIDFromProgID("Test.Player", &classId), S_OK);
    EXPECT_EQ(classId, kClassType.id);

    void* found = nullptr;
    EXPECT_EQ(CoCreateInstance(classId, nullptr, IPlayer::iid, &found), CO_E_NOTINITIALIZED);
    CoInitialize();
    // An interface id serves as a class id that has no registry entry.
    EXPECT_EQ(CoCreateInstance(IPlayer::iid, nullptr, IPlayer::iid, &found), REGDB_E_CLASSNOTREG);
    ASSERT_EQ(CoCreateInstance(classId, nullptr, IPlayer::iid, &found), S_OK);
    // The player just created makes the module answer S_FALSE when asked whether it can go.
    EXPECT_FALSE(DetachModule(module)) << "an object is alive";
    static_cast<IPlayer*>(found)->Release();
    EXPECT_TRUE(DetachModule(module));
    EXPECT_EQ(g_attached, 0);
    // The registry entries still exist, but their path no longer leads to an attached module.
    EXPECT_EQ(CoCreateInstance(classId, nullptr, IPlayer::iid, &found), REGDB_E_CLASSNOTREG);
    CoUninitialize();
    // The registry outlives this test, so the keys are removed here to keep later tests from
    // finding them.
    RegDeleteTreeA(HKEY_CLASSES_ROOT, "Test.Player");
    RegDeleteTreeA(HKEY_CLASSES_ROOT, "CLSID");
}

TEST(Module, RegistersItsTypeLibrary) {
    const CZTypeLibrary library = {PlatformInterfaceId(9103), 6, 1, "PLAYERLib", "Player Type Library"};
    char id[kZGuidTextSize], name[20];
    StringFromGUID(library.id, id);
    // The key is named after the version, major 6 and minor 1.
    const std::string path = std::string("TypeLib\\") + id + "\\6.1";
    ASSERT_EQ(RegisterTypeLib(library), S_OK);
    HKEY key = nullptr;
    ASSERT_EQ(RegOpenKeyExA(HKEY_CLASSES_ROOT, path.c_str(), &key), LONG(ERROR_SUCCESS));
    // Holds the buffer's capacity going in, 20 bytes, which is enough for the name and its
    // terminator.
    DWORD size = sizeof name;
    EXPECT_EQ(RegQueryValueExA(key, nullptr, name, &size), LONG(ERROR_SUCCESS));
    EXPECT_STREQ(name, "PLAYERLib");
    RegCloseKey(key);
    EXPECT_EQ(UnRegisterTypeLib(library), S_OK);
    EXPECT_EQ(RegOpenKeyExA(HKEY_CLASSES_ROOT, path.c_str(), &key), ERROR_FILE_NOT_FOUND);
}
