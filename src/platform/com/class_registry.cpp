/*
 * Finds the code of a component from its class identifier. AttachModule puts a module in a
 * process-wide list; CoGetClassObject reads the path of the class's module from the registry,
 * matches its file name against that list and asks the module for the class object, with which
 * CoCreateInstance makes the component. A module thus has to be both attached and registered
 * before its classes can be created, and CoInitialize must have been called.
 */
#include "platform/com/class_registry.h"

#include <cstdio>
#include <cstring>
#include <filesystem>
#include <memory>
#include <string>
#include <unistd.h>
#include <vector>

#include "platform/com/com_ptr.h"
#include "platform/registry.h"
#include "platform/sound.h"
#include "platform/sound_device.h"
#include "platform/url.h"

// ---- Identifiers as texts

void StringFromGUID(const GUID& id, char (&out)[kZGuidTextSize]) {
    const uint8_t* last = id.Data4;
    snprintf(out, sizeof out, "{%08X-%04X-%04X-%02X%02X-%02X%02X%02X%02X%02X%02X}", id.Data1, id.Data2,
             id.Data3, last[0], last[1], last[2], last[3], last[4], last[5], last[6], last[7]);
}

bool GUIDFromString(const char* text, GUID* id) {
    if (!text || strlen(text) != kZGuidTextSize - 1) return false;
    GUID read = {};
    uint8_t* last = read.Data4;
    int length = 0;
    int count = sscanf(text, "{%8x-%4hx-%4hx-%2hhx%2hhx-%2hhx%2hhx%2hhx%2hhx%2hhx%2hhx}%n", &read.Data1,
                       &read.Data2, &read.Data3, &last[0], &last[1], &last[2], &last[3], &last[4], &last[5],
                       &last[6], &last[7], &length);
    // The count of 11 doesn't show whether the closing brace matched. length does, since %n is
    // reached only after the brace and length otherwise stays 0.
    if (count != 11 || length != kZGuidTextSize - 1) return false;
    *id = read;
    return true;
}

// ---- Modules

struct ModuleHandle {
    CZModuleEntryPoints entryPoints;
};

// A handle is the address of its ModuleHandle, so the list holds pointers: growing it leaves the
// handles valid.
static std::vector<std::unique_ptr<ModuleHandle>>& GetModules() {
    static std::vector<std::unique_ptr<ModuleHandle>> modules;
    return modules;
}

static ModuleHandle* FindModule(const std::string& name) {
    for (const auto& module : GetModules()) {
        if (name == module->entryPoints.name) return module.get();
    }
    return nullptr;
}

HINSTANCE AttachModule(const CZModuleEntryPoints& module) {
    if (FindModule(module.name)) return nullptr;
    // The module is listed before DllMain runs, so its handle is final and its classes can already
    // be found from there. A refusal takes it out again.
    GetModules().push_back(std::make_unique<ModuleHandle>(ModuleHandle{module}));
    HINSTANCE instance = GetModules().back().get();
    if (!module.DllMain(instance, DLL_PROCESS_ATTACH, nullptr)) {
        std::erase_if(GetModules(), [instance](const auto& other) { return other.get() == instance; });
        return nullptr;
    }
    return instance;
}

bool DetachModule(HINSTANCE instance) {
    if (instance->entryPoints.DllCanUnloadNow() != S_OK) return false;
    // DllMain still gets a valid handle; the removal after it frees the handle, which must not be
    // used any more.
    instance->entryPoints.DllMain(instance, DLL_PROCESS_DETACH, nullptr);
    std::erase_if(GetModules(), [instance](const auto& other) { return other.get() == instance; });
    return true;
}

DWORD GetModuleFileNameA(HINSTANCE instance, char* path, DWORD size) {
    // Modules have the same folder as the program that they are linked into.
    std::error_code error;
    std::filesystem::path program = std::filesystem::read_symlink("/proc/self/exe", error);
    if (error || !instance) return 0;
    const std::string text = (program.parent_path() / instance->entryPoints.name).string();
    // The terminator needs room as well: a path of 10 characters takes a size of at least 11.
    if (text.size() >= size) return 0;
    memcpy(path, text.c_str(), text.size() + 1);
    return DWORD(text.size());
}

BOOL DisableThreadLibraryCalls(HINSTANCE instance) {
    return instance != nullptr;
}

// ---- Classes

static int g_initialized = 0;

HRESULT CoInitialize() {
    // S_FALSE counts as success too, so a nested call also needs its CoUninitialize.
    return g_initialized++ ? S_FALSE : S_OK;
}

void CoUninitialize() {
    if (g_initialized > 0) g_initialized--;
}

// The default value of a key below HKEY_CLASSES_ROOT; empty when there is none.
static std::string ReadClassesValue(const std::string& path) {
    HKEY key = nullptr;
    if (RegOpenKeyExA(HKEY_CLASSES_ROOT, path.c_str(), &key) != LONG(ERROR_SUCCESS)) return {};
    std::string value;
    DWORD size = 0;
    // The first query yields the size, the second the text. The size includes the terminating
    // zero, so "abc" is read as 4 bytes and cut to 3.
    if (RegQueryValueExA(key, nullptr, nullptr, &size) == LONG(ERROR_SUCCESS)) {
        value.resize(size);
        RegQueryValueExA(key, nullptr, value.data(), &size);
        value.resize(size - 1);
    }
    RegCloseKey(key);
    return value;
}

HRESULT CLSIDFromProgID(const char* progId, GUID* classId) {
    if (!progId || !*progId) return E_INVALIDARG;
    return GUIDFromString(ReadClassesValue(std::string(progId) + "\\CLSID").c_str(), classId)
               ? S_OK
               : CO_E_CLASSSTRING;
}

HRESULT CoGetClassObject(const GUID& classId, const GUID& interfaceId, void** out) {
    *out = nullptr;
    if (!g_initialized) return CO_E_NOTINITIALIZED;
    char id[kZGuidTextSize];
    StringFromGUID(classId, id);
    const std::string path = ReadClassesValue(std::string("CLSID\\") + id + "\\InprocServer32");
    // Only the file name counts, so "/opt/app/a.so" finds the module "a.so". Without a slash, npos
    // + 1 wraps to 0 and the whole text is used.
    ModuleHandle* module = FindModule(path.substr(path.find_last_of("/\\") + 1));
    return module ? module->entryPoints.DllGetClassObject(classId, interfaceId, out) : REGDB_E_CLASSNOTREG;
}

HRESULT CoCreateInstance(const GUID& classId, IUnknown* outer, const GUID& interfaceId, void** out) {
    *out = nullptr;
    if (!g_initialized) return CO_E_NOTINITIALIZED;
    if (classId == CLSID_DirectSound) {
        return outer ? CLASS_E_NOAGGREGATION : CreateSoundDevice(interfaceId, out);
    }

    void* found = nullptr;
    HRESULT result = CoGetClassObject(classId, IClassFactory::iid, &found);
    if (FAILED(result)) return result;
    // Adopt takes over the reference from CoGetClassObject, so the factory is released on return
    // whether or not creation succeeds.
    auto factory = CZComPtr<IClassFactory>::Adopt(static_cast<IClassFactory*>(found));
    return factory->CreateInstance(outer, interfaceId, out);
}
