// The module that provides the control to a page: its entry points, its registration, and the count of
// objects in use.
#pragma once

#include "platform/com/class_registry.h"

// The entry points. Pass them to AttachModule, then call DllRegisterServer.
extern const CZModuleEntryPoints kZControlModule;

constexpr char kZControlProgId[] = "AXVrelPlayer.VrelPlayer_WEB";

// Tells the page how to treat the control: redraw it when its size changes, don't link to it, place it in the
// page without a frame, activate it while it is visible, and set its site first.
constexpr DWORD kZControlMiscStatus = 0x1 | 0x10 | 0x80 | 0x100 | 0x20000;

// Null while the module isn't attached.
HINSTANCE ZGetModuleInstance();

// Keeps the module loaded. Every component has one as a member.
class CZModuleLock {
public:
    CZModuleLock();
    CZModuleLock(const CZModuleLock&) = delete;
    CZModuleLock& operator=(const CZModuleLock&) = delete;
    ~CZModuleLock();
};
