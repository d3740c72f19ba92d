// The module that brings the control to a page: its entry points, its registration, and the count of what
// it still has out.
#pragma once

#include "platform/com/class_registry.h"

// Hand it to AttachModule; then register it.
extern const CZModuleEntryPoints kZControlModule;

constexpr char kZControlProgId[] = "AXVrelPlayer.VrelPlayer_WEB";

// How a page treats the control: it is drawn anew at another size, can't be linked to, works within the
// page without a frame, is active while it shows, and gets its site first.
constexpr DWORD kZControlMiscStatus = 0x1 | 0x10 | 0x80 | 0x100 | 0x20000;

// Null while the module isn't attached.
HINSTANCE ZGetModuleInstance();

// The module can't go while one of these is alive. Every component has one as a member.
class CZModuleLock {
public:
    CZModuleLock();
    CZModuleLock(const CZModuleLock&) = delete;
    CZModuleLock& operator=(const CZModuleLock&) = delete;
    ~CZModuleLock();
};
