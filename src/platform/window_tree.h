// The object behind a window handle, and the functions for the message loop and device contexts. For the
// platform itself.
#pragma once

#include <memory>
#include <optional>
#include <string>
#include <vector>

#include "platform/region.h"
#include "platform/window.h"

class CZDrawSurface;

struct CZWindow {
    HWND handle = nullptr;
    WNDPROC procedure = nullptr;
    void* parameter = nullptr;
    std::string title;
    DWORD style = 0;
    RECT place = {};  // in the parent's client area, or on the screen
    std::optional<RECT> clip;

    CZWindow* parent = nullptr;
    std::vector<CZWindow*> children;  // the topmost last

    std::shared_ptr<CZDrawSurface> surface;
    CZRegion invalid;
    bool erase = false;
    // Drawn, but not yet on the screen.
    CZRegion unshown;
    // For a top-level window: the window in it that had the focus when it was last active.
    HWND lastFocus = nullptr;
    bool isBeingDestroyed = false;

    int GetWidth() const { return place.right - place.left; }
    int GetHeight() const { return place.bottom - place.top; }
    // The part of the client area that ClipWindow leaves visible.
    RECT GetVisiblePart() const;
};

std::shared_ptr<CZWindow> FindWindow(HWND window);

// Sends WM_PAINT to every visible window with an invalid area. Returns whether
// there was one.
bool PaintInvalidWindows();
// Copies everything drawn since the last call to the screen.
void ShowChangedPixels();
// Call after drawing on a part of the window's bitmap.
void WindowPixelsChanged(HWND window, const RECT& part);

// Reports all windows to a display that was just connected.
void ShowAllWindows();
// Call when a top-level window has appeared. It becomes the active one if there is none, and the display is
// asked for the pointer's position in it until the pointer moves over another window.
void NoteTopLevelShown(HWND window);

// Tracks the state of keys, buttons and the pointer from input messages.
void NoteInputMessage(const CZWindow& window, UINT message, WPARAM wParam, LPARAM lParam);
// Removes capture and focus from a window that is being destroyed.
void ForgetInputWindow(HWND window);
