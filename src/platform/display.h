// The interface to a display, which shows windows and reports input. For the platform itself; the only one so
// far is X11.
#pragma once

#include "platform/surface_hook.h"
#include "platform/types.h"

class IZDisplay {
public:
    virtual ~IZDisplay() = default;

    // The window was created, moved, resized, renamed, shown or hidden.
    virtual void WindowChanged(HWND window, const RECT& place, const char* title, bool visible) = 0;
    virtual void WindowGone(HWND window) = 0;
    // Copies a part of the pixels to a place in the window.
    virtual void PutPixels(HWND window, const CZSurfacePixels& pixels, const RECT& part, int x, int y) = 0;
    virtual void ShowCursor(HCURSOR cursor) = 0;
    // Where the pointer is, in the client area of the window.
    virtual bool QueryPointer(HWND window, POINT* point) = 0;

    // Readable when there may be input.
    virtual int GetInputFile() = 0;
    // Reports everything that has arrived; returns whether there was anything.
    virtual bool ReadInput() = 0;
    // Sends what was drawn.
    virtual void Flush() = 0;
};

// Null until ConnectDisplay.
IZDisplay* GetDisplay();

// ---- Reports from a display. Positions are in the client area of the top-level window; the messages go to
// the child window at that place, or to the one with the capture.

enum EZPointerButton : int { kZPointerLeft, kZPointerMiddle, kZPointerRight };

void ReportPointerMove(HWND topLevel, int x, int y);
void ReportPointerButton(HWND topLevel, int x, int y, EZPointerButton button, bool down, DWORD time);
// One notch is WHEEL_DELTA, positive away from the user.
void ReportWheel(HWND topLevel, int x, int y, int delta);
// Goes to the focus window.
void ReportKey(int virtualKey, bool down);
// Modifier keys as they really are: they may have changed in another program.
void ReportModifiers(bool shift, bool control, bool alt);
// The top-level window became, or is no longer, the active one.
void ReportActivation(HWND topLevel, bool active);
// The user has moved or resized the top-level window.
void ReportPlace(HWND topLevel, const RECT& place);
// Part of the window was uncovered.
void ReportExposure(HWND topLevel);
