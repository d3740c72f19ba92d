// Questions about the machine that the viewer runs on.
#pragma once

#include "platform/types.h"

class CZString;

enum EZAdapterClass : int { kZAdapterOther = 0, kZAdapterAmd = 1, kZAdapterNvidia = 2, kZAdapter1001 = 3 };

// The maker and the device number of the primary display adapter; false when there is none.
bool ZGetDisplayAdapterIds(int* adapterClass, int* deviceId);
// Whether drawing must do without shaders.
bool ZGpuNeedsFixedPipeline();

// A window that is never shown, on which OpenGL is set up before there is a visible one; null on
// failure. The caller destroys it.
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

// The folder of an installed program, from its name without ".exe"; empty when it isn't known.
void ZGetAppPath(const char* name, CZString* path);
void ZGetBrowserAppPath(CZString* path);
