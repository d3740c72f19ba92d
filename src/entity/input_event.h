// One event of the pointer or the keyboard, independent of the window system.
//
// The input handler builds one from each window message that it understands; sensors compare against
// the key codes and button indices defined here.
#pragma once

#include "platform/types.h"

enum EZInputDevice : int { kZInputNone = 0, kZInputPointer = 1, kZInputKeyboard = 2 };
enum EZInputKind : int { kZInputButton = 1, kZInputMove = 2, kZInputWheel = 3, kZInputKey = 4 };
// For hover events, down means that the pointer enters and up that it leaves.
enum EZInputAction : int { kZInputDown = 1, kZInputPlain = 2, kZInputUp = 4 };
enum EZMouseButton : int { kZButtonLeft = 0, kZButtonMiddle = 1, kZButtonRight = 2 };

enum EZModifier : int {
    kZModifierControl = 1,
    kZModifierShift = 2,
    kZModifierAlt = 4,
    kZModifierKeypad = 8,
    kZModifierRepeat = 0x10,
};

// The engine's key codes: letters from 1, digits from 27.
enum EZKeyCode : int {
    kZKeyA = 1,
    kZKey0 = 27,
    kZKeyUp = 37,
    kZKeyDown = 38,
    kZKeyLeft = 39,
    kZKeyRight = 40,
    kZKeyF1 = 41,
    kZKeyEscape = 53,
    kZKeyTab = 54,
    kZKeyBackspace = 55,
    kZKeyEnter = 56,
    kZKeySpace = 57,
    kZKeyInsert = 58,
    kZKeyDelete = 59,
    kZKeyHome = 60,
    kZKeyEnd = 61,
    kZKeyPageUp = 62,
    kZKeyPageDown = 63,
    kZKeyKeypadPlus = 64,
    kZKeyKeypadMinus = 65,
    kZKeyKeypadTimes = 66,
    kZKeyKeypadDivide = 67,
    kZKeyKeypadPoint = 68,
};

class CZInputEvent {
public:
    int device = kZInputNone;
    int kind = 0;
    int action = 0;
    bool doubleClick = false;
    int code = 0;  // button index, key code, or -1 for a move and the wheel
    int modifiers = 0;
    double time = 0.0;
    float x = 0.0f;  // pixels of the viewer's client area
    float y = 0.0f;
    float wheelNotches = 0.0f;  // positive away from the user

    void Clear() { *this = CZInputEvent(); }

    // Clears the event and returns false for a key without an engine code.
    bool SetKeyFromVirtualKey(int virtualKey, bool down, bool repeat, double time);
    // Reads the present state of control, shift and alt.
    void UpdateModifiers();
    void SetKey(int keyCode, bool down, double time);
    void SetButton(int button, bool down, bool doubleClick, int modifiers, const POINT& point, double time);
    void SetButtonAt(int button, bool down, bool doubleClick, int modifiers, float x, float y, double time);
    void SetMove(int modifiers, const POINT& point, double time);
    // For hover events and, with enter false, for queries of the cursor to show.
    void SetCursorQuery(bool enter, int modifiers, const POINT& point, double time);
    void SetWheel(float notches, int modifiers, const POINT& point, double time);

    bool IsKeyDown() const { return kind == kZInputKey && action == kZInputDown; }
    bool IsButtonDown() const { return kind == kZInputButton && action == kZInputDown; }
    bool IsHoverStart() const { return kind == kZInputMove && action == kZInputDown; }
    bool IsLeftButtonDown() const { return IsButtonDown() && code == kZButtonLeft; }
    bool IsMiddleButtonDown() const { return IsButtonDown() && code == kZButtonMiddle; }
    bool IsRightButtonDown() const { return IsButtonDown() && code == kZButtonRight; }

private:
    void SetPointer(int kind, int action, int modifiers, float x, float y, double time);
};
