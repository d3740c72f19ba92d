// Creating components by class identifier.
//
// Nothing is loaded from disk: modules linked into the program provide their entry points, and the registry
// (platform/registry.h) names the module of each class, as written when the module was registered.
#pragma once

#include "platform/com/types.h"

struct IClassFactory : virtual IUnknown {
    static constexpr GUID iid = PlatformInterfaceId(40);
    // With an outer object, only IUnknown can be requested.
    virtual HRESULT CreateInstance(IUnknown* outer, const GUID& interfaceId, void** out) = 0;
    virtual HRESULT LockServer(BOOL lock) = 0;
};

constexpr HRESULT REGDB_E_CLASSNOTREG = HRESULT(0x80040154);
constexpr HRESULT CO_E_CLASSSTRING = HRESULT(0x800401F3);
constexpr HRESULT CO_E_NOTINITIALIZED = HRESULT(0x800401F0);

// Calls can be nested. Components can be created until the last CoUninitialize.
HRESULT CoInitialize();
void CoUninitialize();

// The platform's own classes need no registration.
HRESULT CoCreateInstance(const GUID& classId, IUnknown* outer, const GUID& interfaceId, void** out);
HRESULT CoGetClassObject(const GUID& classId, const GUID& interfaceId, void** out);
HRESULT CLSIDFromProgID(const char* progId, GUID* classId);

// An identifier as registry text, "{XXXXXXXX-XXXX-XXXX-XXXX-XXXXXXXXXXXX}", 38 characters.
constexpr int kZGuidTextSize = 39;
void StringFromGUID(const GUID& id, char (&out)[kZGuidTextSize]);
bool GUIDFromString(const char* text, GUID* id);

constexpr DWORD DLL_PROCESS_DETACH = 0;
constexpr DWORD DLL_PROCESS_ATTACH = 1;

struct CZModuleEntryPoints {
    const char* name;  // its file name, unique among the modules
    BOOL (*DllMain)(HINSTANCE instance, DWORD reason, void* reserved);
    HRESULT (*DllGetClassObject)(const GUID& classId, const GUID& interfaceId, void** out);
    HRESULT (*DllCanUnloadNow)();
    HRESULT (*DllRegisterServer)();
    HRESULT (*DllUnregisterServer)();
};

// Adds a module and runs its DllMain with DLL_PROCESS_ATTACH. Returns null if that fails or the name is
// taken. The module's cursor images are registered under the returned handle.
HINSTANCE AttachModule(const CZModuleEntryPoints& module);
// Runs DllMain with DLL_PROCESS_DETACH and removes the module. Does nothing and returns false unless
// DllCanUnloadNow returns S_OK.
bool DetachModule(HINSTANCE instance);

// The path under which a module registers itself. Returns its length, 0 on failure.
DWORD GetModuleFileNameA(HINSTANCE instance, char* path, DWORD size);
// Does nothing, as there are no thread notifications.
BOOL DisableThreadLibraryCalls(HINSTANCE instance);
