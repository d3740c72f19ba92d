#include "core/system_info.h"

#include <cstdlib>
#include <cstring>
#include <vector>

#include "core/engine_string.h"
#include "core/scalar.h"
#include "platform/registry.h"
#include "platform/system_info.h"
#include "platform/window.h"

// The hexadecimal number after a label such as "VEN_"; 0 without one.
static int ReadIdAfter(const char* text, const char* label) {
    const char* found = std::strstr(text, label);
    return found ? int(std::strtoul(found + std::strlen(label), nullptr, 16)) : 0;
}

bool ZGetDisplayAdapterIds(int* adapterClass, int* deviceId) {
    DISPLAY_DEVICEA device = {};
    for (DWORD i = 0; EnumDisplayDevicesA(i, &device); i++) {
        if (!(device.StateFlags & DISPLAY_DEVICE_PRIMARY_DEVICE)) continue;
        switch (ReadIdAfter(device.DeviceID, "VEN_")) {
            case 0x1002:
                *adapterClass = kZAdapterAmd;
                break;
            case 0x10DE:
                *adapterClass = kZAdapterNvidia;
                break;
            case 0x1001:
                *adapterClass = kZAdapter1001;
                break;
            default:
                *adapterClass = kZAdapterOther;
        }
        *deviceId = ReadIdAfter(device.DeviceID, "DEV_");
        return true;
    }
    return false;
}

bool ZGpuNeedsFixedPipeline() {
    OSVERSIONINFOEXA version = {};
    if (!GetVersionExA(&version) || version.dwMajorVersion <= 5) return true;
    int adapterClass = kZAdapterOther, deviceId = 0;
    ZGetDisplayAdapterIds(&adapterClass, &deviceId);
    return adapterClass != kZAdapterAmd && adapterClass != kZAdapterNvidia;
}

HWND ZCreateHiddenWindow() {
    HWND window = CreateWindowExA(0, "STATIC", "", WS_MINIMIZE | WS_DISABLED | SS_WHITEFRAME, 0, 0, 1, 1,
                                  nullptr, nullptr, nullptr, nullptr);
    if (window && IsWindowVisible(window)) ShowWindow(window, SW_MINIMIZE);
    return window;
}

bool ZGetProcessorCounts(CZProcessorCounts* counts) {
    *counts = {};
    // The first call only determines the size of the records.
    DWORD size = 0;
    if (GetLogicalProcessorInformation(nullptr, &size) || size == 0) return false;
    std::vector<SYSTEM_LOGICAL_PROCESSOR_INFORMATION> records(size / sizeof(records[0]) + 1);
    size = DWORD(records.size() * sizeof(records[0]));
    if (!GetLogicalProcessorInformation(records.data(), &size)) return false;

    records.resize(size / sizeof(records[0]));
    for (const auto& record : records) {
        if (record.Relationship == RelationProcessorCore) {
            counts->cores++;
            counts->logicalProcessors += ZCountBits64(record.ProcessorMask);
        } else if (record.Relationship == RelationProcessorPackage) {
            counts->packages++;
        }
    }
    return true;
}

bool ZIsWindowsVersionAtLeast(unsigned major, unsigned minor, unsigned servicePack) {
    OSVERSIONINFOEXA running = {};
    if (major <= 3 || !GetVersionExA(&running)) return false;
    if (running.dwMajorVersion != major) return running.dwMajorVersion > major;
    if (running.dwMinorVersion != minor) return running.dwMinorVersion > minor;
    if (servicePack == 0) return true;
    return running.dwMajorVersion > 4 && VerifyVersionInfoA({major, minor, WORD(servicePack)});
}

bool ZIsVirtualOrRemoteSession() {
    const char* session = std::getenv("SESSIONNAME");
    return session && (!std::strncmp(session, "RDP", 3) || !std::strncmp(session, "ICA", 3));
}

void ZGetAppPath(const char* name, CZString* path) {
    path->Clear();
    CZString keyPath;
    keyPath.Printf("Software\\Microsoft\\Windows\\CurrentVersion\\App Paths\\%s.exe", name);
    HKEY key;
    if (RegOpenKeyExA(HKEY_LOCAL_MACHINE, keyPath.c_str(), &key) != ERROR_SUCCESS) return;
    DWORD size = 0;
    if (RegQueryValueExA(key, nullptr, nullptr, &size) == ERROR_SUCCESS && size > 0) {
        std::vector<char> text(size);
        if (RegQueryValueExA(key, nullptr, text.data(), &size) == ERROR_SUCCESS) {
            path->SetPathTrimmed(text.data(), false);
        }
    }
    RegCloseKey(key);
}

void ZGetBrowserAppPath(CZString* path) {
    ZGetAppPath("IExplore", path);
}
