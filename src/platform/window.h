// Windows: their tree, their messages and the input that reaches them.
//
// Every window exists in memory, with a position in its parent and a bitmap of its own size for device
// contexts. ConnectDisplay shows the windows on a screen; everything else works without it. The state of
// keys and buttons follows the messages, so a test can press a key by sending WM_KEYDOWN.
#pragma once

#include "platform/types.h"

// ---- Making windows

using WNDPROC = LRESULT (*)(HWND window, UINT message, WPARAM wParam, LPARAM lParam);

// Registers a class of windows that share a procedure. The class "STATIC" always exists; its windows use the
// default handling for everything.
void RegisterWindowClass(const char* name, WNDPROC procedure);

constexpr DWORD WS_POPUP = 0x80000000;
constexpr DWORD WS_CHILD = 0x40000000;
constexpr DWORD WS_MINIMIZE = 0x20000000;
constexpr DWORD WS_VISIBLE = 0x10000000;
constexpr DWORD WS_DISABLED = 0x08000000;
constexpr DWORD SS_WHITEFRAME = 0x00000009;

// Creates a window in its parent's client area or, without a parent, a top-level window. All of a window is
// client area. Returns null for an unknown class, or when WM_CREATE returns -1. The parameter is passed with
// WM_CREATE, and can later be read with GetWindowParameter.
HWND CreateWindowExA(DWORD extendedStyle, const char* className, const char* title, DWORD style, int x, int y,
                     int width, int height, HWND parent, HANDLE menu, HINSTANCE instance, void* parameter);
BOOL DestroyWindow(HWND window);
BOOL IsWindow(HWND window);
void* GetWindowParameter(HWND window);

// ---- Place and size

constexpr int SW_HIDE = 0;
constexpr int SW_SHOW = 5;
constexpr int SW_MINIMIZE = 6;

// Returns whether the window was visible before.
BOOL ShowWindow(HWND window, int command);
// Whether the window and all its parents are shown.
BOOL IsWindowVisible(HWND window);

// Sends WM_MOVE and WM_SIZE for what changed.
BOOL MoveWindow(HWND window, int x, int y, int width, int height, BOOL repaint);
// Shows only the part inside the rectangle, in client coordinates; null shows all.
BOOL ClipWindow(HWND window, const RECT* clip);

BOOL GetClientRect(HWND window, RECT* rect);
// In screen coordinates.
BOOL GetWindowRect(HWND window, RECT* rect);
BOOL ScreenToClient(HWND window, POINT* point);
BOOL ClientToScreen(HWND window, POINT* point);

HWND GetParent(HWND window);
// The top-level window that contains the window, or the window itself.
HWND GetTopLevelWindow(HWND window);
// Whether the window is a direct or indirect child of the parent.
BOOL IsChild(HWND parent, HWND window);

// ---- Messages

constexpr UINT WM_CREATE = 0x0001;
constexpr UINT WM_DESTROY = 0x0002;
constexpr UINT WM_MOVE = 0x0003;
constexpr UINT WM_SIZE = 0x0005;
constexpr UINT WM_SETFOCUS = 0x0007;
constexpr UINT WM_KILLFOCUS = 0x0008;
constexpr UINT WM_PAINT = 0x000F;
constexpr UINT WM_CLOSE = 0x0010;
constexpr UINT WM_ERASEBKGND = 0x0014;
constexpr UINT WM_SETCURSOR = 0x0020;
constexpr UINT WM_GETDLGCODE = 0x0087;
constexpr UINT WM_KEYDOWN = 0x0100;
constexpr UINT WM_KEYUP = 0x0101;
constexpr UINT WM_MOUSEMOVE = 0x0200;
constexpr UINT WM_LBUTTONDOWN = 0x0201;
constexpr UINT WM_LBUTTONUP = 0x0202;
constexpr UINT WM_LBUTTONDBLCLK = 0x0203;
constexpr UINT WM_RBUTTONDOWN = 0x0204;
constexpr UINT WM_RBUTTONUP = 0x0205;
constexpr UINT WM_RBUTTONDBLCLK = 0x0206;
constexpr UINT WM_MBUTTONDOWN = 0x0207;
constexpr UINT WM_MBUTTONUP = 0x0208;
constexpr UINT WM_MBUTTONDBLCLK = 0x0209;
constexpr UINT WM_MOUSEWHEEL = 0x020A;
constexpr UINT WM_CAPTURECHANGED = 0x0215;
constexpr UINT WM_USER = 0x0400;

// Answers to WM_GETDLGCODE: the keys that the window wants to handle.
constexpr LRESULT DLGC_WANTARROWS = 0x0001;
constexpr LRESULT DLGC_WANTALLKEYS = 0x0004;

// Calls the window's procedure immediately.
LRESULT SendMessage(HWND window, UINT message, WPARAM wParam, LPARAM lParam);
// Lets the message loop call it later.
BOOL PostMessage(HWND window, UINT message, WPARAM wParam, LPARAM lParam);
// The default handling of messages: WM_PAINT validates the window, WM_CLOSE destroys it, WM_SETCURSOR shows
// the arrow.
LRESULT DefWindowProc(HWND window, UINT message, WPARAM wParam, LPARAM lParam);

// ---- Painting

struct PAINTSTRUCT {
    HDC hdc;
    BOOL fErase;
    RECT rcPaint;
};

// Adds the rectangle, or with null all of the window, to what must be painted;
// the loop sends one WM_PAINT for all of it. Erasing sends WM_ERASEBKGND first.
BOOL InvalidateRect(HWND window, const RECT* rect, BOOL erase);
BOOL ValidateRect(HWND window, const RECT* rect);

// The context is clipped to the invalid area, and the window is valid again.
HDC BeginPaint(HWND window, PAINTSTRUCT* paint);
BOOL EndPaint(HWND window, const PAINTSTRUCT* paint);

// ---- Mouse and keyboard

constexpr WPARAM MK_LBUTTON = 0x0001;
constexpr WPARAM MK_RBUTTON = 0x0002;
constexpr WPARAM MK_SHIFT = 0x0004;
constexpr WPARAM MK_CONTROL = 0x0008;
constexpr WPARAM MK_MBUTTON = 0x0010;

// One notch of the wheel.
constexpr int WHEEL_DELTA = 120;

// The codes of letters and digits are their capital ASCII characters.
constexpr int VK_LBUTTON = 0x01;
constexpr int VK_RBUTTON = 0x02;
constexpr int VK_MBUTTON = 0x04;
constexpr int VK_BACK = 0x08;
constexpr int VK_TAB = 0x09;
constexpr int VK_RETURN = 0x0D;
constexpr int VK_SHIFT = 0x10;
constexpr int VK_CONTROL = 0x11;
constexpr int VK_MENU = 0x12;
constexpr int VK_ESCAPE = 0x1B;
constexpr int VK_SPACE = 0x20;
constexpr int VK_PRIOR = 0x21;
constexpr int VK_NEXT = 0x22;
constexpr int VK_END = 0x23;
constexpr int VK_HOME = 0x24;
constexpr int VK_LEFT = 0x25;
constexpr int VK_UP = 0x26;
constexpr int VK_RIGHT = 0x27;
constexpr int VK_DOWN = 0x28;
constexpr int VK_INSERT = 0x2D;
constexpr int VK_DELETE = 0x2E;
constexpr int VK_NUMPAD0 = 0x60;
constexpr int VK_NUMPAD9 = 0x69;
constexpr int VK_MULTIPLY = 0x6A;
constexpr int VK_ADD = 0x6B;
constexpr int VK_SUBTRACT = 0x6D;
constexpr int VK_DECIMAL = 0x6E;
constexpr int VK_DIVIDE = 0x6F;
constexpr int VK_F1 = 0x70;
constexpr int VK_F12 = 0x7B;

// Bit 30 of a key message's lParam: the key was down before.
constexpr LPARAM kZKeyWasDown = 0x40000000;

// Negative (high bit set) while the key or button is down.
int16_t GetKeyState(int virtualKey);
// In screen coordinates.
BOOL GetCursorPos(POINT* point);

// The window that gets all mouse messages, even from outside of it. SetCapture returns the previous one.
HWND SetCapture(HWND window);
HWND GetCapture();
BOOL ReleaseCapture();

// The window that receives keys, and its top-level window. SetFocus returns the previous one.
HWND SetFocus(HWND window);
HWND GetFocus();
HWND GetActiveWindow();

// ---- The screen

// Shows the windows on the display given by the environment, and receives its input. False when there is
// none.
bool ConnectDisplay();
// Removes the windows from the screen. Don't call it from within the message loop.
void DisconnectDisplay();
