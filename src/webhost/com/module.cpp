/*
 * Makes the control available as a COM class: it hands out a factory, writes and removes the
 * registry entries, and tells when the module may be unloaded. ModuleMain stores the instance
 * first, which RegisterServer needs to find the path of the module. GetClassObject then leads to
 * CZControlFactory, and that to a new control. One shared count of locks, raised by CZModuleLock
 * objects and by LockServer, decides the answer of CanUnloadNow.
 */
#include "webhost/com/module.h"

#include <string>

#include "core/out_of_memory.h"
#include "framework/cursor_images.h"
#include "platform/com/com_ptr.h"
#include "platform/com/object.h"
#include "platform/cursor.h"
#include "platform/registry.h"
#include "webhost/com/dispatch_table.h"
#include "webhost/com/web_browser_ax.h"

static HINSTANCE s_instance = nullptr;
// Sum of the living CZModuleLock objects and the open LockServer locks.
static int s_lockCount = 0;

HINSTANCE ZGetModuleInstance() {
    return s_instance;
}

CZModuleLock::CZModuleLock() {
    ++s_lockCount;
}

CZModuleLock::~CZModuleLock() {
    --s_lockCount;
}

// ---- Making controls

namespace {

class CZControlFactory final : public IClassFactory, public CZComObject {
public:
    HRESULT CreateInstance(IUnknown* outer, const GUID& interfaceId, void** out) override {
        *out = nullptr;
        // By the rules of COM, an outer object that aggregates the control must ask for IUnknown
        // first, because it needs the control's own inner IUnknown to manage its lifetime.
        if (outer && interfaceId != IUnknown::iid) return CLASS_E_NOAGGREGATION;
        auto* control = new CZWebBrowserAX(outer);
        // Asks the inner object and not the control itself, whose IUnknown may stand for the outer
        // object.
        const HRESULT result = control->GetInner()->QueryInterface(interfaceId, out);
        // Gives up the reference held here. After a successful query the caller's reference keeps
        // the control alive; after a failed one the control goes away.
        control->GetInner()->Release();
        return result;
    }
    HRESULT LockServer(BOOL lock) override {
        // Calls must come in pairs. A lock that is never undone keeps the count above 0, and
        // CanUnloadNow then keeps answering S_FALSE.
        s_lockCount += lock ? 1 : -1;
        return S_OK;
    }

private:
    void* FindInterface(const GUID& interfaceId) override {
        return FindAmong<IClassFactory>(this, interfaceId);
    }
};

}  // namespace

static HRESULT GetClassObject(const GUID& classId, const GUID& interfaceId, void** out) {
    *out = nullptr;
    if (classId != kZControlClassType.id) return CLASS_E_CLASSNOTAVAILABLE;
    // Adopt takes over the reference that comes with new, so the factory survives this function
    // only if the query gave one to the caller.
    const auto factory = CZComPtr<CZControlFactory>::Adopt(new CZControlFactory);
    return factory->QueryInterface(interfaceId, out);
}

// ---- Registration

static constexpr char kClassName[] = "Orlyn 3D Viewer for WEB";
static constexpr char kVersionedProgId[] = "AXVrelPlayer.VrelPlayer_WEB.6.0.1.1";

static std::string GetIdText(const GUID& id) {
    char text[kZGuidTextSize];
    StringFromGUID(id, text);
    return text;
}

// Registration and removal both take the path from here, so they work on the same key.
static std::string GetClassKey() {
    return "CLSID\\" + GetIdText(kZControlClassType.id);
}

// Creates a key with its default value and, optionally, one named value.
static bool WriteKey(const std::string& path, const std::string& value, const char* name = nullptr,
                     const char* namedValue = nullptr) {
    HKEY key = nullptr;
    if (RegCreateKeyExA(HKEY_CLASSES_ROOT, path.c_str(), &key) != LONG(ERROR_SUCCESS)) return false;
    // An empty value leaves the default value unset, as for Programmable and Control, where the
    // key itself is the message.
    if (!value.empty()) RegSetValueExA(key, nullptr, value.c_str());
    if (name) RegSetValueExA(key, name, namedValue);
    RegCloseKey(key);
    return true;
}

static HRESULT RegisterServer() {
    char module[1024];
    if (!GetModuleFileNameA(s_instance, module, sizeof module)) return E_FAIL;
    const std::string id = GetIdText(kZControlClassType.id);
    const std::string classKey = GetClassKey();
    const std::string progId = kZControlProgId;
    const std::string versioned = kVersionedProgId;

    // Clears the class key first, so that subkeys of an earlier registration don't remain among
    // the new ones.
    RegDeleteTreeA(HKEY_CLASSES_ROOT, classKey.c_str());
    // The chain stops at the first key that can't be created, and keys written before it stay. The
    // two program names lead to the class id, and the class key leads back to them. The subkey
    // MiscStatus\1 holds the flags for the normal content view as decimal text: 1 + 16 + 128 + 256
    // + 131072 gives "131473".
    const bool isWritten = WriteKey(versioned, kClassName) && WriteKey(versioned + "\\CLSID", id) &&
                           WriteKey(progId, kClassName) && WriteKey(progId + "\\CLSID", id) &&
                           WriteKey(progId + "\\CurVer", versioned) && WriteKey(classKey, kClassName) &&
                           WriteKey(classKey + "\\ProgID", versioned) &&
                           WriteKey(classKey + "\\VersionIndependentProgID", progId) &&
                           WriteKey(classKey + "\\Programmable", "") &&
                           WriteKey(classKey + "\\InprocServer32", module, "ThreadingModel", "Apartment") &&
                           WriteKey(classKey + "\\Control", "") && WriteKey(classKey + "\\Insertable", "") &&
                           WriteKey(classKey + "\\ToolboxBitmap32", std::string(module) + ", 101") &&
                           WriteKey(classKey + "\\MiscStatus", "0") &&
                           WriteKey(classKey + "\\MiscStatus\\1", std::to_string(kZControlMiscStatus)) &&
                           WriteKey(classKey + "\\TypeLib", GetIdText(kZControlTypeLibrary.id)) &&
                           WriteKey(classKey + "\\Version", "6.0");
    // The type library is registered only after all keys are written.
    return isWritten ? RegisterTypeLib(kZControlTypeLibrary) : E_FAIL;
}

static HRESULT UnregisterServer() {
    // The results of the deletions are ignored, so a key that is already gone doesn't keep the
    // others from being removed.
    for (const std::string& key :
         {std::string(kVersionedProgId), std::string(kZControlProgId), GetClassKey()})
        RegDeleteTreeA(HKEY_CLASSES_ROOT, key.c_str());
    return UnRegisterTypeLib(kZControlTypeLibrary);
}

// ---- The module

static BOOL ModuleMain(HINSTANCE instance, DWORD reason, void* reserved) {
    // Only the detach of the process clears the handle; any other reason stores it.
    s_instance = reason == DLL_PROCESS_DETACH ? nullptr : instance;
    if (reason == DLL_PROCESS_ATTACH) {
        DisableThreadLibraryCalls(instance);
        ZInstallOutOfMemoryHandler();
        ZRegisterCursorImages(instance);
    } else if (reason == DLL_PROCESS_DETACH) {
        // Passes an empty list for this instance, the counterpart of the registration on attach.
        RegisterCursorImages(instance, nullptr, 0);
    }
    return true;
}

static HRESULT CanUnloadNow() {
    return s_lockCount == 0 ? S_OK : S_FALSE;
}

// The entries are matched by position, so their order must follow the fields of
// CZModuleEntryPoints.
const CZModuleEntryPoints kZControlModule = {"viewer3d.ocx", ModuleMain,     GetClassObject,
                                             CanUnloadNow,   RegisterServer, UnregisterServer};
