/*
 * Reads the machine's display adapter and processor layout from Linux's /sys tree, and reports a
 * fixed system version. The adapter's text can come from three places, and GetDisplayAdapter
 * chooses between them for EnumDisplayDevicesA. GetLogicalProcessorInformation first counts
 * processors by package and core, then checks the caller's buffer, and then turns the counts into
 * masks.
 */
#include "platform/system_info.h"

#include <algorithm>
#include <cstdio>
#include <cstdlib>
#include <cstring>
#include <filesystem>
#include <fstream>
#include <map>
#include <optional>
#include <string>
#include <thread>
#include <tuple>
#include <utility>

namespace {

// The first word of a small system file; empty when it can't be read.
std::string ReadWord(const std::filesystem::path& path) {
    std::ifstream file(path);
    std::string word;
    file >> word;
    return word;
}

// Base 16 accepts a leading "0x". A file that can't be read gives an empty word, and so 0.
unsigned ReadHex(const std::filesystem::path& path) {
    return unsigned(strtoul(ReadWord(path).c_str(), nullptr, 16));
}

// Finds the primary PCI display adapter, or the first one.
std::string FindDisplayAdapter() {
    constexpr unsigned kDisplayClass = 0x03;
    std::string adapter;
    std::error_code error;
    // With the error code, a missing directory gives no entries instead of an exception, and the
    // result stays empty.
    for (const auto& entry : std::filesystem::directory_iterator("/sys/bus/pci/devices", error)) {
        const auto& device = entry.path();
        // The top byte of the three-byte class is the kind of device: 0x030000 >> 16 is 0x03.
        if (ReadHex(device / "class") >> 16 != kDisplayClass) continue;
        bool isPrimary = ReadWord(device / "boot_vga") == "1";
        // The first adapter found is kept as a fallback; after that, only a primary one may
        // replace it.
        if (!adapter.empty() && !isPrimary) continue;

        char text[sizeof(DISPLAY_DEVICEA::DeviceID)];
        snprintf(text, sizeof text, "PCI\\VEN_%04X&DEV_%04X&SUBSYS_%04X%04X&REV_%02X",
                 ReadHex(device / "vendor"), ReadHex(device / "device"), ReadHex(device / "subsystem_device"),
                 ReadHex(device / "subsystem_vendor"), ReadHex(device / "revision"));
        adapter = text;
        if (isPrimary) break;
    }
    return adapter;
}

// No value means that nothing is replaced, while an empty text is a value and hides the machine's
// adapter.
std::optional<std::string>& ReplacedAdapter() {
    static std::optional<std::string> adapter;
    return adapter;
}

std::string GetDisplayAdapter() {
    if (ReplacedAdapter()) return *ReplacedAdapter();
    // The variable is read again on each call, but the search below runs once and its result is
    // kept.
    if (const char* replaced = getenv("DISPLAY_ADAPTER")) return replaced;
    static const std::string found = FindDisplayAdapter();
    return found;
}

}  // namespace

BOOL EnumDisplayDevicesA(DWORD index, DISPLAY_DEVICEA* device) {
    std::string adapter = GetDisplayAdapter();
    if (index != 0 || adapter.empty()) return false;
    device->StateFlags = DISPLAY_DEVICE_PRIMARY_DEVICE;
    snprintf(device->DeviceID, sizeof device->DeviceID, "%s", adapter.c_str());
    return true;
}

void SetDisplayAdapter(const char* deviceId) {
    if (deviceId) {
        ReplacedAdapter() = deviceId;
    } else {
        ReplacedAdapter().reset();
    }
}

BOOL GetVersionExA(OSVERSIONINFOEXA* version) {
    *version = {6, 1, 0};
    return true;
}

BOOL VerifyVersionInfoA(const OSVERSIONINFOEXA& required) {
    OSVERSIONINFOEXA running;
    GetVersionExA(&running);
    // Tuples compare from the left, so 6.1.0 satisfies a required 6.0.2, but not 6.1.1.
    return std::tuple(running.dwMajorVersion, running.dwMinorVersion, running.wServicePackMajor) >=
           std::tuple(required.dwMajorVersion, required.dwMinorVersion, required.wServicePackMajor);
}

BOOL GetLogicalProcessorInformation(SYSTEM_LOGICAL_PROCESSOR_INFORMATION* records, DWORD* size) {
    // Count the logical processors of each core. Core numbers are only unique within a package.
    std::map<int, std::map<int, int>> packages;
    std::error_code error;
    for (const auto& entry : std::filesystem::directory_iterator("/sys/devices/system/cpu", error)) {
        // Entries without these topology files give empty words and aren't counted.
        std::string package = ReadWord(entry.path() / "topology/physical_package_id");
        std::string core = ReadWord(entry.path() / "topology/core_id");
        if (!package.empty() && !core.empty()) packages[atoi(package.c_str())][atoi(core.c_str())]++;
    }
    if (packages.empty()) {
        // The fallback is one package in which each processor is a core; hardware_concurrency may
        // return 0, hence the minimum of 1.
        for (unsigned i = 0; i < std::max(1u, std::thread::hardware_concurrency()); i++)
            packages[0][int(i)] = 1;
    }

    DWORD count = 0;
    // One package with four cores needs 4 + 1 = 5 records, however many processors a core has.
    for (const auto& [id, cores] : packages) count += DWORD(cores.size()) + 1;
    DWORD needed = count * DWORD(sizeof *records);
    // The size needed is stored on success too.
    DWORD room = std::exchange(*size, needed);
    if (!records || room < needed) return false;

    // Number the processors core by core, so that those of one core have different bits in its mask, even on
    // machines with more than 64.
    unsigned next = 0;
    for (const auto& [id, cores] : packages) {
        uint64_t packageMask = 0;
        for (const auto& [core, processors] : cores) {
            uint64_t mask = 0;
            // Two cores with two processors each get the masks 0b0011 and 0b1100, and their
            // package 0b1111.
            for (int i = 0; i < processors; i++) mask |= uint64_t(1) << (next++ % 64);
            *records++ = {mask, RelationProcessorCore};
            packageMask |= mask;
        }
        *records++ = {packageMask, RelationProcessorPackage};
    }
    return true;
}
