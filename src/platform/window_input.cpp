// Mouse and keyboard: their state, the receivers of their messages, and the conversion of a display's reports
// to messages.
#include <array>
#include <cstdlib>
#include <iterator>
#include <utility>

#include "platform/display.h"
#include "platform/window.h"
#include "platform/window_tree.h"

namespace {

// The limits of time and distance for a double click.
constexpr DWORD kDoubleClickTime = 500;
constexpr int kDoubleClickDistance = 4;

struct Input {
    HWND capture = nullptr;
    HWND focus = nullptr;
    HWND active = nullptr;

    std::array<bool, 256> isDown = {};
    POINT pointer = {};         // on the screen
    POINT displayPointer = {};  // the display's last report
    HWND pointerWindow = nullptr;

    // The last press, which a second one can turn into a double click.
    HWND pressWindow = nullptr;
    int pressButton = 0;
    DWORD pressTime = 0;
    POINT pressPoint = {};
};

Input g_input;

// Indexed by EZPointerButton.
constexpr int kButtonKeys[] = {VK_LBUTTON, VK_MBUTTON, VK_RBUTTON};
constexpr UINT kButtonDown[] = {WM_LBUTTONDOWN, WM_MBUTTONDOWN, WM_RBUTTONDOWN};
// The other messages of a button follow the first one.
constexpr UINT kUp = 1, kDoubleClick = 2;

// The flags of a mouse message.
WPARAM GetPressedFlags() {
    WPARAM flags = 0;
    if (g_input.isDown[VK_LBUTTON]) flags |= MK_LBUTTON;
    if (g_input.isDown[VK_MBUTTON]) flags |= MK_MBUTTON;
    if (g_input.isDown[VK_RBUTTON]) flags |= MK_RBUTTON;
    if (g_input.isDown[VK_SHIFT]) flags |= MK_SHIFT;
    if (g_input.isDown[VK_CONTROL]) flags |= MK_CONTROL;
    return flags;
}

// Finds the topmost window at the point that accepts input, and converts the point to its client area.
CZWindow* FindWindowAt(CZWindow& window, POINT* point) {
    for (size_t i = window.children.size(); i-- > 0;) {
        CZWindow& child = *window.children[i];
        if (!(child.style & WS_VISIBLE) || (child.style & WS_DISABLED)) continue;
        POINT inside{point->x - child.place.left, point->y - child.place.top};
        const RECT part = child.GetVisiblePart();
        if (inside.x < part.left || inside.x >= part.right || inside.y < part.top ||
            inside.y >= part.bottom) {
            continue;
        }
        *point = inside;
        return FindWindowAt(child, point);
    }
    return &window;
}

// Finds the receiver of a mouse message at a point of a top-level window, and converts the point to the
// receiver's client area.
HWND FindPointerTarget(HWND topLevel, POINT* point) {
    auto top = FindWindow(topLevel);
    if (!top || (top->style & WS_DISABLED)) return nullptr;
    if (g_input.capture) {
        ClientToScreen(topLevel, point);
        ScreenToClient(g_input.capture, point);
        return g_input.capture;
    }
    return FindWindowAt(*top, point)->handle;
}

// Without a capture, the window can first set its cursor.
void AskForCursor(HWND window, UINT message) {
    constexpr int kInClientArea = 1;
    if (!g_input.capture) {
        SendMessage(window, WM_SETCURSOR, WPARAM(window), MAKELPARAM(kInClientArea, int(message)));
    }
}

}  // namespace

// ---- State

int16_t GetKeyState(int virtualKey) {
    const bool isKey = virtualKey >= 0 && virtualKey < int(g_input.isDown.size());
    return isKey && g_input.isDown[size_t(virtualKey)] ? int16_t(0x8000) : int16_t(0);
}

BOOL GetCursorPos(POINT* point) {
    if (!point) return 0;
    IZDisplay* display = GetDisplay();
    POINT now;
    if (display && display->QueryPointer(g_input.pointerWindow, &now)) {
        ClientToScreen(g_input.pointerWindow, &now);
        // A program can move the pointer with messages. Keep that position until the user moves the real
        // mouse.
        const POINT& last = g_input.displayPointer;
        if (now.x != last.x || now.y != last.y) g_input.pointer = g_input.displayPointer = now;
    }
    *point = g_input.pointer;
    return 1;
}

void NoteInputMessage(const CZWindow& window, UINT message, WPARAM wParam, LPARAM lParam) {
    if (message == WM_KEYDOWN || message == WM_KEYUP) {
        if (wParam < g_input.isDown.size()) g_input.isDown[wParam] = message == WM_KEYDOWN;
        return;
    }
    if (message < WM_MOUSEMOVE || message > WM_MOUSEWHEEL) return;

    POINT point{GET_X_LPARAM(lParam), GET_Y_LPARAM(lParam)};
    if (message != WM_MOUSEWHEEL) ClientToScreen(window.handle, &point);
    g_input.pointer = point;
    for (size_t button = 0; button < std::size(kButtonKeys); button++) {
        const UINT change = message - kButtonDown[button];
        if (change <= kDoubleClick) g_input.isDown[size_t(kButtonKeys[button])] = change != kUp;
    }
}

// ---- Capture and focus

HWND SetCapture(HWND window) {
    if (window && !IsWindow(window)) return nullptr;
    HWND previous = std::exchange(g_input.capture, window);
    if (previous && previous != window) SendMessage(previous, WM_CAPTURECHANGED, 0, LPARAM(window));
    return previous;
}

HWND GetCapture() {
    return g_input.capture;
}

BOOL ReleaseCapture() {
    SetCapture(nullptr);
    return 1;
}

HWND SetFocus(HWND window) {
    if (window && !IsWindow(window)) return nullptr;
    HWND previous = std::exchange(g_input.focus, window);
    if (previous == window) return previous;
    if (window) g_input.active = GetTopLevelWindow(window);
    if (previous) SendMessage(previous, WM_KILLFOCUS, WPARAM(window), 0);
    if (g_input.focus == window && window) SendMessage(window, WM_SETFOCUS, WPARAM(previous), 0);
    return previous;
}

HWND GetFocus() {
    return g_input.focus;
}
HWND GetActiveWindow() {
    return g_input.active;
}

void NoteTopLevelShown(HWND window) {
    if (!g_input.active) g_input.active = window;
    if (!g_input.pointerWindow) g_input.pointerWindow = window;
}

void ForgetInputWindow(HWND window) {
    for (HWND* known :
         {&g_input.capture, &g_input.focus, &g_input.active, &g_input.pointerWindow, &g_input.pressWindow}) {
        if (*known == window) *known = nullptr;
    }
}

// ---- Reports of the display

void ReportPointerMove(HWND topLevel, int x, int y) {
    g_input.pointerWindow = topLevel;
    POINT point{x, y};
    HWND target = FindPointerTarget(topLevel, &point);
    if (!target) return;
    AskForCursor(target, WM_MOUSEMOVE);
    SendMessage(target, WM_MOUSEMOVE, GetPressedFlags(), MAKELPARAM(point.x, point.y));
}

void ReportPointerButton(HWND topLevel, int x, int y, EZPointerButton button, bool down, DWORD time) {
    g_input.pointerWindow = topLevel;
    POINT point{x, y};
    HWND target = FindPointerTarget(topLevel, &point);
    if (!target) return;

    UINT message = kButtonDown[button] + (down ? 0 : kUp);
    if (down) {
        const bool again = g_input.pressWindow == target && g_input.pressButton == button &&
                           time - g_input.pressTime <= kDoubleClickTime &&
                           std::abs(point.x - g_input.pressPoint.x) <= kDoubleClickDistance &&
                           std::abs(point.y - g_input.pressPoint.y) <= kDoubleClickDistance;
        if (again) message += kDoubleClick;
        // A third press starts a new count.
        g_input.pressWindow = again ? nullptr : target;
        g_input.pressButton = button;
        g_input.pressTime = time;
        g_input.pressPoint = point;
        AskForCursor(target, message);
    }
    g_input.isDown[size_t(kButtonKeys[button])] = down;
    SendMessage(target, message, GetPressedFlags(), MAKELPARAM(point.x, point.y));
}

void ReportWheel(HWND topLevel, int x, int y, int delta) {
    POINT point{x, y};
    HWND target = FindPointerTarget(topLevel, &point);
    if (!target) return;
    ClientToScreen(target, &point);
    SendMessage(target, WM_MOUSEWHEEL, WPARAM(MAKELPARAM(int(GetPressedFlags()), delta)),
                MAKELPARAM(point.x, point.y));
}

void ReportKey(int virtualKey, bool down) {
    if (virtualKey <= 0 || virtualKey >= int(g_input.isDown.size())) return;
    const bool wasDown = std::exchange(g_input.isDown[size_t(virtualKey)], down);

    // Keys together with Alt belong to menus, not to the window.
    if (virtualKey == VK_MENU || (g_input.isDown[VK_MENU] && !g_input.isDown[VK_CONTROL])) return;
    constexpr LPARAM kOnce = 1;
    constexpr LPARAM kReleased = 0x80000000;
    const LPARAM details = kOnce | (wasDown ? kZKeyWasDown : 0) | (down ? 0 : kReleased);
    SendMessage(g_input.focus, down ? WM_KEYDOWN : WM_KEYUP, WPARAM(virtualKey), details);
}

void ReportModifiers(bool shift, bool control, bool alt) {
    g_input.isDown[VK_SHIFT] = shift;
    g_input.isDown[VK_CONTROL] = control;
    g_input.isDown[VK_MENU] = alt;
}

void ReportActivation(HWND topLevel, bool active) {
    auto top = FindWindow(topLevel);
    if (!top) return;
    if (active) {
        g_input.active = topLevel;
        SetFocus(IsWindow(top->lastFocus) ? top->lastFocus : topLevel);
        return;
    }
    if (g_input.active != topLevel) return;

    top->lastFocus = g_input.focus;
    SetFocus(nullptr);
    g_input.active = nullptr;
    // The keys will be released in another window, so forget that they are down.
    for (size_t key = VK_BACK; key < g_input.isDown.size(); key++) g_input.isDown[key] = false;
}
