/*
 * Checks windows, their messages, painting, input and cursors without a real display or user. The
 * fixture makes a top-level window and a child whose shared procedure logs each message before a
 * test's handler or the default procedure sees it. A test then calls a window function or reports
 * input, pumps the queue where messages are posted or painting is due, and compares the log.
 * Positions are given to the Report functions relative to the top-level window. Focus, capture,
 * key states and the cursor belong to the process, so tests put back what would disturb others.
 */
#include "platform/window.h"

#include <functional>
#include <gmock/gmock.h>
#include <gtest/gtest.h>
#include <vector>

#include "platform/cursor.h"
#include "platform/display.h"
#include "platform/gdi.h"
#include "platform/gdi_object.h"
#include "platform/message_loop.h"

using testing::ElementsAre;

namespace {

struct Message {
    HWND window;
    UINT message;
    WPARAM wParam;
    LPARAM lParam;
};

// Windows that log their messages. A test can handle some of these itself.
class WindowTest : public testing::Test {
protected:
    // The log and the handler are static because the window procedure is a plain function that
    // gets no fixture object. They outlive a single test and must be cleared between tests.
    static inline std::vector<Message> s_messages;
    static inline std::function<bool(const Message&)> s_handle;

    static LRESULT Procedure(HWND window, UINT message, WPARAM wParam, LPARAM lParam) {
        s_messages.push_back({window, message, wParam, lParam});
        // A handler that returns true replaces the default procedure, and the message then results
        // in 0. One that returns false only watches.
        if (s_handle && s_handle(s_messages.back())) return 0;
        return DefWindowProc(window, message, wParam, lParam);
    }

    void SetUp() override {
        RegisterWindowClass("Recorder", Procedure);
        // On the screen the top-level window starts at (100, 50). The child covers (120, 60) to
        // (200, 100), which explains most of the numbers in the tests.
        top = Make(nullptr, 100, 50, 200, 100);
        child = Make(top, 20, 10, 80, 40);
        // Lets the first messages of the new windows pass, so that each test starts with an empty
        // log and nothing waiting.
        PumpMessages();
        s_messages.clear();
    }
    void TearDown() override {
        // The handlers refer to local variables of the test, which are gone by now, and
        // DestroyWindow sends messages that would still reach them.
        s_handle = nullptr;
        DestroyWindow(top);
        SetCursor(nullptr);
    }

    HWND Make(HWND parent, int x, int y, int width, int height) {
        // The fixture itself is passed as the parameter of the window, which GetWindowParameter
        // returns later.
        return CreateWindowExA(0, "Recorder", "", WS_VISIBLE | (parent ? WS_CHILD : WS_POPUP), x, y, width,
                               height, parent, nullptr, nullptr, this);
    }

    // Returns the messages of one kind, and clears the log.
    std::vector<Message> Take(UINT message) {
        std::vector<Message> taken;
        for (const Message& m : s_messages) {
            if (m.message == message) taken.push_back(m);
        }
        s_messages.clear();
        return taken;
    }
    // Returns the messages of one window in order, but clears those of all windows. Two windows
    // can't be checked one after the other for the same event.
    std::vector<UINT> TakeKinds(HWND window) {
        std::vector<UINT> kinds;
        for (const Message& m : s_messages) {
            if (m.window == window) kinds.push_back(m.message);
        }
        s_messages.clear();
        return kinds;
    }

    HWND top = nullptr;
    HWND child = nullptr;
};

TEST_F(WindowTest, StandInATree) {
    EXPECT_EQ(GetWindowParameter(child), this);
    EXPECT_EQ(GetParent(child), top);
    EXPECT_EQ(GetTopLevelWindow(child), top);
    EXPECT_TRUE(IsChild(top, child));
    EXPECT_FALSE(IsChild(child, top));
    EXPECT_FALSE(IsChild(top, top));

    RECT rect;
    EXPECT_TRUE(GetWindowRect(child, &rect));
    EXPECT_EQ(rect.left, 120);
    EXPECT_EQ(rect.bottom, 100);
    // The child starts at (120, 60) on the screen, so the point becomes (1, 10).
    POINT point{121, 70};
    EXPECT_TRUE(ScreenToClient(child, &point));
    EXPECT_EQ(point.x, 1);
    EXPECT_EQ(point.y, 10);

    EXPECT_TRUE(IsWindowVisible(child));
    // The child's own state isn't changed. It counts as hidden because a window above it is.
    ShowWindow(top, SW_HIDE);
    EXPECT_FALSE(IsWindowVisible(child));

    DestroyWindow(top);
    EXPECT_FALSE(IsWindow(child));
    // A message to a destroyed window gives 0 and doesn't reach the procedure.
    EXPECT_EQ(SendMessage(child, WM_USER, 0, 0), 0);
    EXPECT_EQ(CreateWindowExA(0, "Unknown", "", 0, 0, 0, 1, 1, nullptr, nullptr, nullptr, nullptr), nullptr);
    EXPECT_EQ(Make(child, 0, 0, 1, 1), nullptr);
}

TEST_F(WindowTest, ADestroyedWindowMayTakeItsParentAlong) {
    // The parent is destroyed while the child is still busy with its own destruction. The outer
    // call finds its window gone when it continues, and still has to report success.
    s_handle = [&](const Message& m) {
        if (m.window == child && m.message == WM_DESTROY) DestroyWindow(top);
        return false;
    };
    EXPECT_TRUE(DestroyWindow(child));
    EXPECT_FALSE(IsWindow(child));
    EXPECT_FALSE(IsWindow(top));
}

TEST_F(WindowTest, MovingTellsWhatChanged) {
    EXPECT_TRUE(MoveWindow(child, 30, 10, 80, 40, 1));
    EXPECT_THAT(TakeKinds(child), ElementsAre(WM_MOVE));
    EXPECT_TRUE(MoveWindow(child, 30, 10, 300, 0, 1));
    auto sizes = Take(WM_SIZE);
    // The new size stands in the message with the width in the low half and the height in the high
    // half. A height of 0 is allowed.
    ASSERT_EQ(sizes.size(), 1u);
    EXPECT_EQ(LOWORD(uintptr_t(sizes[0].lParam)), 300);
    EXPECT_EQ(HIWORD(uintptr_t(sizes[0].lParam)), 0);
    EXPECT_TRUE(MoveWindow(child, 30, 10, 300, 0, 1));
    // Moving a window to where it already is sends nothing.
    EXPECT_TRUE(s_messages.empty());
    EXPECT_FALSE(MoveWindow(child, 0, 0, 1 << 25, 1 << 25, 1));
}

TEST_F(WindowTest, InvalidAreasBecomeOnePaintClippedToThem) {
    int kind = -1;
    RECT box = {}, bounds = {};
    s_handle = [&](const Message& m) {
        if (m.message != WM_PAINT) return false;
        PAINTSTRUCT paint;
        // BeginPaint takes the waiting area, so the window counts as painted. Otherwise the queue
        // would offer the same paint again and again.
        HDC context = BeginPaint(m.window, &paint);
        bounds = paint.rcPaint;
        kind = GetClipBox(context, &box);
        EXPECT_EQ(WindowFromDC(context), m.window);
        HBRUSH brush = CreateSolidBrush(RGB(255, 0, 0));
        // Fills the whole child, although only the two invalid areas may turn red. The pixel (9,
        // 9) is inside the first of them and (10, 9) just outside, as right edges are exclusive.
        RECT all{0, 0, 80, 40};
        FillRect(context, &all, brush);
        DeleteObject(brush);
        EndPaint(m.window, &paint);
        return true;
    };
    // The part left of the window is cut off, so the first area starts at 0. The smallest box
    // around both then runs from (0, 0) to (60, 30), and two separate areas make a complex region.
    RECT left{-5, 0, 10, 10}, right{50, 20, 60, 30};
    InvalidateRect(child, &left, 0);
    InvalidateRect(child, &right, 0);
    EXPECT_TRUE(s_messages.empty());
    PumpMessages();
    EXPECT_THAT(TakeKinds(child), ElementsAre(WM_PAINT));
    EXPECT_EQ(kind, COMPLEXREGION);
    EXPECT_EQ(box.left, 0);
    EXPECT_EQ(box.right, 60);
    EXPECT_EQ(bounds.bottom, 30);

    HDC context = GetDC(child);
    EXPECT_EQ(GetPixel(context, 9, 9), RGB(255, 0, 0));
    EXPECT_EQ(GetPixel(context, 10, 9), RGB(0, 0, 0));
    EXPECT_EQ(GetPixel(context, 50, 20), RGB(255, 0, 0));
    ReleaseDC(child, context);

    EXPECT_FALSE(PumpMessages());
    // Paint messages come after all others. The default procedure validates the window.
    s_handle = nullptr;
    InvalidateRect(child, nullptr, 0);
    // Posted after the window was invalidated, and still handled before the paint.
    PostMessage(child, WM_USER, 0, 0);
    PumpMessages();
    EXPECT_THAT(TakeKinds(child), ElementsAre(WM_USER, WM_PAINT));
    EXPECT_FALSE(PumpMessages());
}

TEST_F(WindowTest, AClippedWindowDrawsInsideOnly) {
    RECT clip{10, 10, 20, 20}, box;
    EXPECT_TRUE(ClipWindow(child, &clip));
    HDC context = GetDC(child);
    EXPECT_EQ(GetClipBox(context, &box), SIMPLEREGION);
    EXPECT_EQ(box.left, 10);
    EXPECT_EQ(box.right, 20);
    RECT outside{500, 500, 600, 600};
    ClipWindow(child, &outside);
    // The device context was fetched before the second clip and follows it all the same. An area
    // outside of the window leaves nothing to draw on.
    EXPECT_EQ(GetClipBox(context, &box), NULLREGION);
    ReleaseDC(child, context);
    EXPECT_EQ(GetClipBox(context, &box), RGN_ERROR);
}

TEST_F(WindowTest, InputStateFollowsTheMessages) {
    // The key state comes from the messages that windows receive, not from a keyboard. A pressed
    // key has its high bit set, which makes the value negative.
    SendMessage(child, WM_KEYDOWN, VK_SHIFT, 1);
    EXPECT_LT(GetKeyState(VK_SHIFT), 0);
    SendMessage(child, WM_KEYUP, VK_SHIFT, 1);
    EXPECT_EQ(GetKeyState(VK_SHIFT), 0);

    SendMessage(child, WM_MOUSEMOVE, 0, MAKELPARAM(-3, 7));
    POINT point;
    EXPECT_TRUE(GetCursorPos(&point));
    // The message holds client coordinates, so the position is (120 - 3, 60 + 7) on the screen.
    EXPECT_EQ(point.x, 117);
    EXPECT_EQ(point.y, 67);
}

TEST_F(WindowTest, ThePointerReachesTheWindowUnderItOrTheOneWithTheCapture) {
    // The child starts at (20, 10) in the top-level window, so the point lies inside it. The next
    // point, (5, 15), is left of the child and goes to the parent.
    ReportPointerMove(top, 25, 15);
    EXPECT_THAT(TakeKinds(child), ElementsAre(WM_SETCURSOR, WM_MOUSEMOVE));
    EXPECT_EQ(GetCursorNumber(GetCursor()), IDC_ARROW);
    ReportPointerMove(top, 5, 15);
    EXPECT_THAT(TakeKinds(top), ElementsAre(WM_SETCURSOR, WM_MOUSEMOVE));

    SetCapture(child);
    ReportPointerMove(top, 5, 15);
    auto moves = Take(WM_MOUSEMOVE);
    ASSERT_EQ(moves.size(), 1u);
    EXPECT_EQ(moves[0].window, child);
    // With the capture, the child gets the move although the pointer is outside. Its coordinates
    // may then be negative: 5 - 20 = -15.
    EXPECT_EQ(GET_X_LPARAM(moves[0].lParam), -15);
    EXPECT_EQ(GET_Y_LPARAM(moves[0].lParam), 5);
    ReleaseCapture();
    EXPECT_THAT(TakeKinds(child), ElementsAre(WM_CAPTURECHANGED));
    EXPECT_EQ(GetCapture(), nullptr);
}

TEST_F(WindowTest, ASecondPressSoonAndNearIsADoubleClick) {
    struct {
        int x;
        DWORD time;
        // The second press comes 200 ms and 2 pixels after the first and makes a double click. The
        // third is just as near, but a double click starts the count anew, so it's a plain press.
        // Next, 700 ms are too long and 13 pixels too far, until the last two presses form a pair
        // again.
        UINT expected;
    } cases[] = {{25, 1000, WM_LBUTTONDOWN}, {27, 1200, WM_LBUTTONDBLCLK}, {27, 1300, WM_LBUTTONDOWN},
                 {27, 2000, WM_LBUTTONDOWN}, {40, 2100, WM_LBUTTONDOWN},   {40, 2200, WM_LBUTTONDBLCLK}};
    for (const auto& c : cases) {
        ReportPointerButton(top, c.x, 15, kZPointerLeft, true, c.time);
        EXPECT_EQ(s_messages.back().message, c.expected) << c.time;
        // The state of the buttons includes the change itself: the button is set in its own press
        // and no longer in its release.
        EXPECT_EQ(s_messages.back().wParam, MK_LBUTTON);
        ReportPointerButton(top, c.x, 15, kZPointerLeft, false, c.time + 10);
        EXPECT_EQ(s_messages.back().message, WM_LBUTTONUP);
        EXPECT_EQ(s_messages.back().wParam, 0u);
    }
}

TEST_F(WindowTest, TheWheelTellsAScreenPosition) {
    ReportModifiers(false, true, false);
    ReportWheel(top, 25, 15, -WHEEL_DELTA);
    // Control would stay pressed for the tests that follow.
    ReportModifiers(false, false, false);
    const Message& wheel = s_messages.back();
    EXPECT_EQ(wheel.window, child);
    // The high half is unsigned, so the cast is needed to get a negative step back.
    EXPECT_EQ(int16_t(HIWORD(wheel.wParam)), -120);
    EXPECT_EQ(LOWORD(wheel.wParam), MK_CONTROL);
    // Unlike the other pointer messages, the wheel carries screen coordinates: 100 + 25 and 50 +
    // 15.
    EXPECT_EQ(GET_X_LPARAM(wheel.lParam), 125);
    EXPECT_EQ(GET_Y_LPARAM(wheel.lParam), 65);
}

TEST_F(WindowTest, KeysGoToTheFocusAndRepeat) {
    EXPECT_EQ(SetFocus(child), nullptr);
    EXPECT_EQ(GetActiveWindow(), top);
    s_messages.clear();
    ReportKey('A', true);
    ReportKey('A', true);
    ReportKey('A', false);
    ASSERT_EQ(s_messages.size(), 3u);
    EXPECT_FALSE(s_messages[0].lParam & kZKeyWasDown);
    // The second press without a release in between counts as a repeat and carries the flag.
    EXPECT_TRUE(s_messages[1].lParam & kZKeyWasDown);
    EXPECT_EQ(s_messages[2].message, WM_KEYUP);
    s_messages.clear();

    // The window gets the focus back when its top-level window becomes active again.
    ReportKey(VK_CONTROL, true);
    ReportActivation(top, false);
    EXPECT_EQ(GetFocus(), nullptr);
    // The release of a key may go to another program while the window is inactive, so the state is
    // cleared at once. The log below holds no WM_KEYUP for it.
    EXPECT_EQ(GetKeyState(VK_CONTROL), 0);
    ReportActivation(top, true);
    EXPECT_EQ(GetFocus(), child);
    EXPECT_THAT(TakeKinds(child), ElementsAre(WM_KEYDOWN, WM_KILLFOCUS, WM_SETFOCUS));

    DestroyWindow(child);
    EXPECT_EQ(GetFocus(), nullptr);
}

TEST(Cursor, LoadsSystemAndModuleCursors) {
    // The array is static because the registration keeps pointing to it. GetCursorImage returns
    // the address of this very element.
    static const CursorImage images[] = {{119, 15, 14, {}, {}}};
    HINSTANCE module = HINSTANCE(uintptr_t(0x1000));
    RegisterCursorImages(module, images, 1);

    HCURSOR hand = LoadImage(nullptr, IDC_HAND, IMAGE_CURSOR, 0, 0, LR_SHARED | LR_DEFAULTSIZE);
    ASSERT_NE(hand, nullptr);
    EXPECT_EQ(LoadImage(nullptr, IDC_HAND, IMAGE_CURSOR, 0, 0, LR_SHARED), hand);
    // A shared system cursor survives this call, and its handle still gives the same number.
    DestroyCursor(hand);
    EXPECT_EQ(GetCursorNumber(hand), IDC_HAND);

    HCURSOR grab = LoadImage(module, 119, IMAGE_CURSOR, 0, 0, LR_DEFAULTSIZE);
    // The previous cursor is null only because the fixture above resets it after its tests.
    EXPECT_EQ(SetCursor(grab), nullptr);
    EXPECT_EQ(SetCursor(nullptr), grab);
    EXPECT_EQ(GetCursorImage(grab), &images[0]);
    EXPECT_TRUE(DestroyCursor(grab));
    // A cursor loaded from a module without LR_SHARED belongs to the caller, who can destroy it
    // once.
    EXPECT_FALSE(DestroyCursor(grab));

    EXPECT_EQ(LoadImage(module, 120, IMAGE_CURSOR, 0, 0, 0), nullptr);
    EXPECT_EQ(LoadImage(nullptr, 119, IMAGE_CURSOR, 0, 0, 0), nullptr);
    // Registering no images withdraws the earlier ones, so the module doesn't point to them any
    // longer.
    RegisterCursorImages(module, nullptr, 0);
    EXPECT_EQ(LoadImage(module, 119, IMAGE_CURSOR, 0, 0, 0), nullptr);
}

}  // namespace
