// Information about the machine on which the viewer runs.
#pragma once

#include "platform/types.h"

class CZString;

enum EZAdapterClass : int { kZAdapterOther = 0, kZAdapterAmd = 1, kZAdapterNvidia = 2, kZAdapter1001 = 3 };

// The vendor and device numbers of the primary display adapter; false when there is none.
bool ZGetDisplayAdapterIds(int* adapterClass, int* deviceId);
// Whether drawing must do without shaders.
bool ZGpuNeedsFixedPipeline();

// Creates a window that is never shown, for setting up OpenGL before there is a visible one; null on failure.
// The caller destroys it.
HWND ZCreateHiddenWindow();

struct CZProcessorCounts {
    unsigned packages = 0;
    unsigned cores = 0;
    unsigned logicalProcessors = 0;
};
bool ZGetProcessorCounts(CZProcessorCounts* counts);

// A service pack of 0 means that none is required.
bool ZIsWindowsVersionAtLeast(unsigned major, unsigned minor, unsigned servicePack = 0);
bool ZIsVirtualOrRemoteSession();

// The folder of an installed program, given its name without ".exe"; empty when unknown.
void ZGetAppPath(const char* name, CZString* path);
void ZGetBrowserAppPath(CZString* path);
