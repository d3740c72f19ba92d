/*
 * Checks how keys and pointer actions become events for a scene, and how the cursor that a scene
 * asks for gets shown. The fixture sends key messages to a window, because key events take their
 * modifiers from the state that these messages leave behind. The cursor tests register their
 * images first, since they are loaded by module handle and number.
 */
#include "entity/input_event.h"

#include <gtest/gtest.h>

#include "entity/mouse_state.h"
#include "framework/cursor_images.h"
#include "platform/cursor.h"
#include "platform/window.h"

namespace {
const HINSTANCE kModule = HINSTANCE(0x1000);

// The state of the keys comes from messages to a window.
class InputEvent : public testing::Test {
protected:
    // The key state outlasts this window, so a Ctrl key left down would show up in the modifiers
    // of a later test. The keys go up while the window can still take messages.
    ~InputEvent() override {
        for (int key : {VK_CONTROL, VK_SHIFT, VK_MENU}) SendMessage(m_window, WM_KEYUP, WPARAM(key), 0);
        DestroyWindow(m_window);
    }
    HWND m_window =
        CreateWindowExA(0, "STATIC", "", WS_POPUP, 0, 0, 10, 10, nullptr, nullptr, nullptr, nullptr);
};
}  // namespace

TEST_F(InputEvent, GivesKeysTheirCodes) {
    // Runs of keys are checked at their ends: A and Z are 25 apart, like the codes 1 and 26. The 5
    // on the keypad shares code 32 with the digit and differs just in its modifier.
    const struct {
        int virtualKey;
        int code;
        int modifiers;
    } cases[] = {
        {'A', 1, 0},       {'Z', 26, 0},         {'5', 32, 0},        {VK_NUMPAD0 + 5, 32, kZModifierKeypad},
        {VK_BACK, 55, 0},  {VK_TAB, 54, 0},      {VK_RETURN, 56, 0},  {VK_ESCAPE, 53, 0},
        {VK_SPACE, 57, 0}, {VK_PRIOR, 62, 0},    {VK_NEXT, 63, 0},    {VK_END, 61, 0},
        {VK_HOME, 60, 0},  {VK_LEFT, 39, 0},     {VK_UP, 37, 0},      {VK_RIGHT, 40, 0},
        {VK_DOWN, 38, 0},  {VK_INSERT, 58, 0},   {VK_DELETE, 59, 0},  {VK_MULTIPLY, 66, 0},
        {VK_ADD, 64, 0},   {VK_SUBTRACT, 65, 0}, {VK_DECIMAL, 68, 0}, {VK_DIVIDE, 67, 0},
        {VK_F1, 41, 0},    {VK_F12, 52, 0},
    };
    for (const auto& test : cases) {
        CZInputEvent event;
        EXPECT_TRUE(event.SetKeyFromVirtualKey(test.virtualKey, true, false, 0)) << test.virtualKey;
        EXPECT_TRUE(event.IsKeyDown());
        EXPECT_EQ(event.code, test.code) << test.virtualKey;
        EXPECT_EQ(event.modifiers, test.modifiers) << test.virtualKey;
    }

    // A key that scenes don't know clears the event.
    CZInputEvent event;
    event.SetKey(kZKeyA, true, 1);
    EXPECT_FALSE(event.SetKeyFromVirtualKey(VK_SHIFT, true, false, 0));
    EXPECT_EQ(event.device, kZInputNone);
}

TEST_F(InputEvent, TakesTheModifiersAsTheyAreHeld) {
    SendMessage(m_window, WM_KEYDOWN, VK_CONTROL, 0);
    SendMessage(m_window, WM_KEYDOWN, VK_MENU, 0);
    CZInputEvent event;
    event.SetKeyFromVirtualKey('A', true, true, 0);
    EXPECT_EQ(event.modifiers, kZModifierControl | kZModifierAlt | kZModifierRepeat);

    // Pointer events get their modifiers from the caller, without those that only keys have.
    event.SetButton(kZButtonRight, true, true, 0x1F, {-3, 7}, 0);
    EXPECT_TRUE(event.IsRightButtonDown());
    EXPECT_TRUE(event.doubleClick);
    // 0x1F has five bits set. The lowest three remain, which makes 7.
    EXPECT_EQ(event.modifiers, 7);
    EXPECT_EQ(event.x, -3.0f);
    // The same event object is used again, so the button and the double click from before must be
    // gone.
    event.SetWheel(-1, 0, {1, 2}, 0);
    EXPECT_FALSE(event.IsButtonDown() || event.doubleClick);
    EXPECT_EQ(event.wheelNotches, -1.0f);
}

TEST(MouseState, ShowsTheCursorThatTheSceneAsksFor) {
    ZRegisterCursorImages(kModule);
    CZMouseState mouse;
    mouse.SetModuleInstance(kModule);

    // The window keeps its own cursor until the scene asks for one.
    SetCursor(nullptr);
    mouse.SetCursorKind(kZCursorArrow);
    mouse.ApplyCursor(true);
    EXPECT_EQ(GetCursor(), nullptr);

    const struct {
        int kind;
        int number;
    } cases[] = {
        {kZCursorHand, IDC_HAND},
        {kZCursorGrab, 119},
        {kZCursorTarget, 115},
        {kZCursorCross, IDC_CROSS},
        {5, IDC_ARROW},
        {kZCursorTurn, 113},
        {kZCursorMove, IDC_SIZEALL},
        {kZCursorMoveVertically, IDC_SIZENS},
        {kZCursorMoveHorizontally, IDC_SIZEWE},
        {kZCursorExclamation, 114},
        {kZCursorHelp, IDC_HELP},
        {kZCursorEye, 110},
        {kZCursorMagnifier, 120},
        {kZCursorHidden, 108},
        {kZCursorSceneArrow, 124},
        {kZCursorArrowPlus, 125},
        {kZCursorArrowSelect, 126},
        {kZCursorArrowSelectPlus, 123},
        {20, IDC_ARROW},
    };
    // No two neighbours in the table share a number, so a cursor left over from the previous case
    // can't pass. Kinds 5 and 20 fall back to the arrow.
    for (const auto& test : cases) {
        mouse.SetCursorKind(test.kind);
        mouse.ApplyCursor(false);
        EXPECT_EQ(GetCursorNumber(GetCursor()), test.number) << test.kind;
    }

    // If a cursor can't be loaded, the current one stays.
    const HCURSOR shown = GetCursor();
    // Reset drops the module handle, so image 110 can't be found any more.
    mouse.Reset();
    mouse.SetCursorKind(kZCursorEye);
    mouse.ApplyCursor(true);
    EXPECT_EQ(GetCursor(), shown);
}

TEST(CursorImages, HaveTheirHotSpotOnTheDrawing) {
    ZRegisterCursorImages(kModule);
    for (int number : {110, 113, 114, 115, 119, 123, 124, 125, 126}) {
        // Loaded without LR_SHARED, the cursor has to be destroyed by the caller, after its image
        // has been looked at.
        const HCURSOR cursor = LoadImage(kModule, number, IMAGE_CURSOR, 0, 0, LR_DEFAULTSIZE);
        const CursorImage* image = GetCursorImage(cursor);
        ASSERT_TRUE(image) << number;
        // A row has 32 bits with the leftmost pixel in bit 31, so a hot spot at x = 5 is looked up
        // in bit 26.
        EXPECT_TRUE(image->opaque[image->hotY] >> (31 - image->hotX) & 1) << number;
        DestroyCursor(cursor);
    }
}
