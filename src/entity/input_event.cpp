/*
 * Turns window-system keys, cursor points and wheel turns into the engine's own event record.
 * Pointer events go through SetPointer, which writes the common fields, after which the button and
 * wheel setters fill in what is theirs. Key events go through SetKey, preceded by a translation
 * when they start from a virtual key. An event can be refilled, but a setter leaves fields foreign
 * to its kind as they were, such as x and y for a key, so check kind before reading them.
 */
#include "entity/input_event.h"

#include "entity/mouse_state.h"
#include "platform/window.h"

namespace {

// Keeps the keypad and repeat bits, which belong to key events, out of pointer events.
constexpr int kButtonModifiers = kZModifierControl | kZModifierShift | kZModifierAlt;

// 0 for keys unknown to scenes.
int KeyCodeOf(int virtualKey) {
    // Virtual keys of letters and digits equal their ASCII capitals and digits, so an offset is
    // enough: 'C' gives 1 + 2 = 3.
    if (virtualKey >= 'A' && virtualKey <= 'Z') return kZKeyA + virtualKey - 'A';
    if (virtualKey >= '0' && virtualKey <= '9') return kZKey0 + virtualKey - '0';
    // Keypad digits share the codes of the main row: VK_NUMPAD5 and '5' both give 32. Only the
    // keypad modifier tells them apart.
    if (virtualKey >= VK_NUMPAD0 && virtualKey <= VK_NUMPAD9) return kZKey0 + virtualKey - VK_NUMPAD0;
    // F1 to F12 fill 41 to 52, right up to kZKeyEscape at 53, so the range can't grow without
    // renumbering.
    if (virtualKey >= VK_F1 && virtualKey <= VK_F12) return kZKeyF1 + virtualKey - VK_F1;
    switch (virtualKey) {
        case VK_UP:
            return kZKeyUp;
        case VK_DOWN:
            return kZKeyDown;
        case VK_LEFT:
            return kZKeyLeft;
        case VK_RIGHT:
            return kZKeyRight;
        case VK_ESCAPE:
            return kZKeyEscape;
        case VK_TAB:
            return kZKeyTab;
        case VK_BACK:
            return kZKeyBackspace;
        case VK_RETURN:
            return kZKeyEnter;
        case VK_SPACE:
            return kZKeySpace;
        case VK_INSERT:
            return kZKeyInsert;
        case VK_DELETE:
            return kZKeyDelete;
        case VK_HOME:
            return kZKeyHome;
        case VK_END:
            return kZKeyEnd;
        case VK_PRIOR:
            return kZKeyPageUp;
        case VK_NEXT:
            return kZKeyPageDown;
        case VK_ADD:
            return kZKeyKeypadPlus;
        case VK_SUBTRACT:
            return kZKeyKeypadMinus;
        case VK_MULTIPLY:
            return kZKeyKeypadTimes;
        case VK_DIVIDE:
            return kZKeyKeypadDivide;
        case VK_DECIMAL:
            return kZKeyKeypadPoint;
        default:
            return 0;
    }
}

}  // namespace

bool CZInputEvent::SetKeyFromVirtualKey(int virtualKey, bool down, bool repeat, double newTime) {
    const int keyCode = KeyCodeOf(virtualKey);
    if (keyCode == 0) {
        Clear();
        return false;
    }
    SetKey(keyCode, down, newTime);
    // The order matters: SetKey zeroes the modifiers and UpdateModifiers overwrites them, so the
    // repeat and keypad bits must be added afterwards.
    UpdateModifiers();
    if (repeat) modifiers |= kZModifierRepeat;
    if (virtualKey >= VK_NUMPAD0 && virtualKey <= VK_NUMPAD9) modifiers |= kZModifierKeypad;
    return true;
}

void CZInputEvent::UpdateModifiers() {
    modifiers = ZGetModifierKeys();
}

void CZInputEvent::SetKey(int keyCode, bool down, double newTime) {
    device = kZInputKeyboard;
    kind = kZInputKey;
    action = down ? kZInputDown : kZInputUp;
    doubleClick = false;
    code = keyCode;
    modifiers = 0;
    time = newTime;
}

void CZInputEvent::SetPointer(int newKind, int newAction, int newModifiers, float newX, float newY,
                              double newTime) {
    device = kZInputPointer;
    kind = newKind;
    action = newAction;
    doubleClick = false;
    // Not 0, which is the left button's index.
    code = -1;
    modifiers = newModifiers & kButtonModifiers;
    time = newTime;
    x = newX;
    y = newY;
}

void CZInputEvent::SetButton(int button, bool down, bool isDoubleClick, int newModifiers, const POINT& point,
                             double newTime) {
    SetButtonAt(button, down, isDoubleClick, newModifiers, float(point.x), float(point.y), newTime);
}

void CZInputEvent::SetButtonAt(int button, bool down, bool isDoubleClick, int newModifiers, float newX,
                               float newY, double newTime) {
    SetPointer(kZInputButton, down ? kZInputDown : kZInputUp, newModifiers, newX, newY, newTime);
    // These two must follow SetPointer, which resets them.
    doubleClick = isDoubleClick;
    code = button;
}

void CZInputEvent::SetMove(int newModifiers, const POINT& point, double newTime) {
    SetPointer(kZInputMove, kZInputPlain, newModifiers, float(point.x), float(point.y), newTime);
}

void CZInputEvent::SetCursorQuery(bool enter, int newModifiers, const POINT& point, double newTime) {
    // Shares its kind with SetMove; only the action separates entering and leaving from a plain
    // move.
    SetPointer(kZInputMove, enter ? kZInputDown : kZInputUp, newModifiers, float(point.x), float(point.y),
               newTime);
}

void CZInputEvent::SetWheel(float notches, int newModifiers, const POINT& point, double newTime) {
    SetPointer(kZInputWheel, kZInputPlain, newModifiers, float(point.x), float(point.y), newTime);
    wheelNotches = notches;
}
