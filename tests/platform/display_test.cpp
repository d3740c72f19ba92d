// Windows on a screen that the tests start themselves.
#include "platform/display.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>
#include <vector>

#include "platform/cursor.h"
#include "platform/gdi.h"
#include "platform/loop_work.h"
#include "platform/message_loop.h"
#include "platform/window.h"
#include "support/virtual_display.h"

namespace {

constexpr int kWidth = 320, kHeight = 240;
constexpr DWORD kLongEnough = 10000;

std::vector<std::pair<UINT, WPARAM>> g_seen;
COLORREF g_topColor, g_childColor;

LRESULT PaintInOneColor(HWND window, UINT message, WPARAM wParam, LPARAM lParam) {
    g_seen.push_back({message, wParam});
    if (message != WM_PAINT) return DefWindowProc(window, message, wParam, lParam);
    PAINTSTRUCT paint;
    HDC context = BeginPaint(window, &paint);
    HBRUSH brush = CreateSolidBrush(GetParent(window) ? g_childColor : g_topColor);
    FillRect(context, &paint.rcPaint, brush);
    DeleteObject(brush);
    EndPaint(window, &paint);
    return 0;
}

HWND Make(HWND parent, int x, int y, int width, int height) {
    return CreateWindowExA(0, "OneColor", "Test", WS_VISIBLE, x, y, width, height, parent, nullptr, nullptr,
                           nullptr);
}

// Waits until a point of the screen has a colour, since the server draws in its own time.
bool Shows(VirtualDisplay* screen, int x, int y, uint32_t color) {
    for (DWORD start = timeGetTime(); timeGetTime() - start < kLongEnough; PumpMessages(1)) {
        if (screen->TakeScreenshot()[size_t(y * kWidth + x)] == color) return true;
    }
    return false;
}

TEST(Display, ShowsWindowsAndTakesInput) {
    VirtualDisplay screen(kWidth, kHeight);
    ASSERT_TRUE(screen.IsRunning()) << "Xvfb is missing";
    ASSERT_TRUE(ConnectDisplay());

    RegisterWindowClass("OneColor", PaintInOneColor);
    g_seen.clear();
    g_topColor = RGB(255, 0, 0);
    g_childColor = RGB(0, 0, 255);
    screen.MovePointer(30, 40);
    HWND top = Make(nullptr, 10, 20, 200, 100);
    HWND child = Make(top, 50, 30, 40, 20);

    // The position of the pointer is known before it moves.
    POINT point;
    EXPECT_TRUE(GetCursorPos(&point));
    EXPECT_EQ(point.x, 30);
    EXPECT_EQ(point.y, 40);

    auto shows = [&](int x, int y, uint32_t color) { return Shows(&screen, x, y, color); };
    auto sees = [&](UINT message, WPARAM wParam) {
        return PumpUntil([&] { return std::ranges::count(g_seen, std::pair(message, wParam)) > 0; },
                         kLongEnough);
    };

    // The child covers its parent, even after only the parent was painted.
    EXPECT_TRUE(shows(10, 20, 0xFF0000));
    EXPECT_TRUE(shows(60, 50, 0x0000FF));
    EXPECT_EQ(screen.GetProgramAt(30, 40), "Test");
    g_topColor = RGB(0, 255, 0);
    InvalidateRect(top, nullptr, 0);
    EXPECT_TRUE(shows(209, 119, 0x00FF00));
    EXPECT_TRUE(shows(59, 50, 0x00FF00));
    EXPECT_TRUE(shows(99, 69, 0x0000FF));
    EXPECT_TRUE(shows(100, 69, 0x00FF00));

    // The parent shows where the child is clipped away.
    RECT clip{0, 0, 10, 10};
    ClipWindow(child, &clip);
    EXPECT_TRUE(shows(99, 69, 0x00FF00));
    EXPECT_TRUE(shows(60, 50, 0x0000FF));
    ClipWindow(child, nullptr);

    // Mouse and wheel events go to the window under the pointer, and keys to the one with the focus.
    SetFocus(child);
    screen.MovePointer(70, 60);
    EXPECT_TRUE(sees(WM_MOUSEMOVE, 0));
    EXPECT_TRUE(GetCursorPos(&point));
    EXPECT_EQ(point.x, 70);
    EXPECT_EQ(point.y, 60);
    // A program can report its own moves while the user's mouse rests.
    ReportPointerMove(top, 5, 5);
    EXPECT_TRUE(GetCursorPos(&point));
    EXPECT_EQ(point.x, 15);
    EXPECT_EQ(point.y, 25);
    screen.PressButton(70, 60, 3, true);
    EXPECT_TRUE(sees(WM_RBUTTONDOWN, MK_RBUTTON));
    screen.PressButton(70, 60, 3, false);
    screen.PressButton(70, 60, 4, true);
    EXPECT_TRUE(sees(WM_MOUSEWHEEL, WPARAM(MAKELPARAM(0, WHEEL_DELTA))));
    for (auto [name, key] : {std::pair{"a", int('A')},
                             {"7", int('7')},
                             {"Left", VK_LEFT},
                             {"F12", VK_F12},
                             {"KP_Add", VK_ADD},
                             {"Control_L", VK_CONTROL}}) {
        screen.PressKey(70, 60, name, true);
        EXPECT_TRUE(sees(WM_KEYDOWN, WPARAM(key))) << name;
        screen.PressKey(70, 60, name, false);
        EXPECT_TRUE(sees(WM_KEYUP, WPARAM(key))) << name;
    }

    // After the user has moved a second window, the position of the pointer in that window is right.
    HWND second = Make(nullptr, 220, 130, 50, 50);
    EXPECT_TRUE(shows(220, 130, 0x00FF00));
    screen.MoveWindow(225, 135, 240, 20);
    EXPECT_TRUE(PumpUntil(
        [&] {
            GetCursorPos(&point);
            ScreenToClient(second, &point);
            return point.x == 70 - 240 && point.y == 60 - 20;
        },
        kLongEnough));
    DestroyWindow(second);

    // The user makes the window larger, and closes it.
    screen.ResizeWindow(15, 25, 300, 200);
    EXPECT_TRUE(shows(309, 219, 0x00FF00));
    RECT rect;
    GetClientRect(top, &rect);
    EXPECT_EQ(rect.right, 300);
    screen.CloseWindow(15, 25);
    EXPECT_TRUE(PumpUntil([&] { return !IsWindow(top); }, kLongEnough));
    EXPECT_TRUE(shows(15, 25, 0));

    // Another program destroys the window without asking.
    top = Make(nullptr, 10, 20, 200, 100);
    EXPECT_TRUE(shows(15, 25, 0x00FF00));
    screen.DestroyWindow(15, 25);
    EXPECT_TRUE(PumpUntil([&] { return !IsWindow(top); }, kLongEnough));
    SetCursor(nullptr);
    DisconnectDisplay();
}

TEST(Display, ShowsWindowsInTheColorsThatTheScreenHas) {
    constexpr int kDepth = 16;
    VirtualDisplay screen(kWidth, kHeight, kDepth);
    ASSERT_TRUE(screen.IsRunning()) << "Xvfb is missing";
    ASSERT_TRUE(ConnectDisplay());
    RegisterWindowClass("OneColor", PaintInOneColor);
    g_topColor = RGB(255, 0, 0);
    HWND top = Make(nullptr, 0, 0, 20, 20);
    EXPECT_TRUE(Shows(&screen, 10, 10, 0xF800)) << "red has the upper 5 bits";
    DestroyWindow(top);
    DisconnectDisplay();
}

}  // namespace
