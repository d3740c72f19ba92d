// Information about the machine: its display adapter, its processors, and the system version that the
// platform reports.
#pragma once

#include "platform/types.h"

constexpr DWORD DISPLAY_DEVICE_PRIMARY_DEVICE = 4;
struct DISPLAY_DEVICEA {
    DWORD StateFlags;
    char DeviceID[128];  // "PCI\VEN_xxxx&DEV_yyyy&..."
};
// Returns the adapter of an index from 0 on, FALSE past the last. There is one at
// most, the primary one, and none on a machine without a PCI adapter.
BOOL EnumDisplayDevicesA(DWORD index, DISPLAY_DEVICEA* device);

// Replaces the adapter's text: vendor 10DE selects the shader pipeline, 8086 the fixed one. An empty text
// means no adapter; null restores the machine's own. The environment variable DISPLAY_ADAPTER does the same
// while no text is set here.
void SetDisplayAdapter(const char* deviceId);

struct OSVERSIONINFOEXA {
    DWORD dwMajorVersion;
    DWORD dwMinorVersion;
    WORD wServicePackMajor;
};
BOOL GetVersionExA(OSVERSIONINFOEXA* version);
// True when the running version is at least the required one, the service pack included.
BOOL VerifyVersionInfoA(const OSVERSIONINFOEXA& required);

enum LOGICAL_PROCESSOR_RELATIONSHIP : int { RelationProcessorCore = 0, RelationProcessorPackage = 3 };
struct SYSTEM_LOGICAL_PROCESSOR_INFORMATION {
    uint64_t ProcessorMask;  // one bit for each logical processor of the core or package
    LOGICAL_PROCESSOR_RELATIONSHIP Relationship;
};
// Fills in one record for each core and each package. Without enough room it returns
// FALSE and stores the bytes needed in size.
BOOL GetLogicalProcessorInformation(SYSTEM_LOGICAL_PROCESSOR_INFORMATION* records, DWORD* size);
