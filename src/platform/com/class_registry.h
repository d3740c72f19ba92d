// Creating components by class identifier.
//
// Nothing is loaded from disk: a module that is linked into the program hands its entry
// points over, and the registry (platform/registry.h) names the module of each class, as
// the module wrote it when it registered.
#pragma once

#include "platform/com/types.h"

struct IClassFactory : virtual IUnknown {
    static constexpr GUID iid = PlatformInterfaceId(40);
    // With an outer object only its IUnknown can be asked for.
    virtual HRESULT CreateInstance(IUnknown* outer, const GUID& interfaceId, void** out) = 0;
    virtual HRESULT LockServer(BOOL lock) = 0;
};

constexpr HRESULT REGDB_E_CLASSNOTREG = HRESULT(0x80040154);
constexpr HRESULT CO_E_CLASSSTRING = HRESULT(0x800401F3);
constexpr HRESULT CO_E_NOTINITIALIZED = HRESULT(0x800401F0);

// Counted: creating components fails outside the outermost pair.
HRESULT CoInitialize();
void CoUninitialize();

// The platform's own classes are known without registration.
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

// Takes a module in and runs its DllMain with DLL_PROCESS_ATTACH. Null when that refuses or
// the name is taken. The module's cursor images are handed over under the answered handle.
HINSTANCE AttachModule(const CZModuleEntryPoints& module);
// Runs DllMain with DLL_PROCESS_DETACH and forgets the module; false, with nothing done, while
// DllCanUnloadNow doesn't answer S_OK.
bool DetachModule(HINSTANCE instance);

// The path under which a module registers itself. Answers its length, 0 on failure.
DWORD GetModuleFileNameA(HINSTANCE instance, char* path, DWORD size);
// There are no thread notifications to turn off.
BOOL DisableThreadLibraryCalls(HINSTANCE instance);
