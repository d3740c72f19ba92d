// The position of the pointer, the pressed buttons, and the cursor requested by the scene.
#pragma once

#include "core/rect.h"
#include "platform/types.h"

// The cursors that a scene can request; any other value shows the arrow.
enum EZCursorKind : int {
    kZCursorGrab = 1,
    kZCursorTarget = 2,
    kZCursorHand = 3,
    kZCursorCross = 4,
    kZCursorTurn = 6,
    kZCursorArrow = 7,
    kZCursorMove = 8,
    kZCursorMoveVertically = 9,
    kZCursorMoveHorizontally = 10,
    kZCursorExclamation = 11,
    kZCursorHelp = 12,
    kZCursorEye = 13,
    kZCursorMagnifier = 14,
    kZCursorHidden = 15,
    kZCursorSceneArrow = 16,
    kZCursorArrowPlus = 17,
    kZCursorArrowSelect = 18,
    kZCursorArrowSelectPlus = 19,
};

// The cursors that the control's module brings along, by their numbers in it.
enum EZCursorImage : int {
    kZCursorImageHidden = 108,
    kZCursorImageEye = 110,
    kZCursorImageTurn = 113,
    kZCursorImageExclamation = 114,
    kZCursorImageTarget = 115,
    kZCursorImageGrab = 119,
    kZCursorImageMagnifier = 120,
    kZCursorImageArrowSelectPlus = 123,
    kZCursorImageArrow = 124,
    kZCursorImageArrowPlus = 125,
    kZCursorImageArrowSelect = 126,
};

class CZMouseState {
public:
    CZMouseState() = default;
    CZMouseState(const CZMouseState&) = delete;
    CZMouseState& operator=(const CZMouseState&) = delete;

    // The module whose cursor images are used.
    void SetModuleInstance(HINSTANCE module) { m_module = module; }

    // client bounds the position only while clamping is on; it may be null.
    void SetPosition(const POINT& point, const CZRect* client);
    POINT GetPosition() const { return {x, y}; }

    // Loads the cursor of another kind at once; ApplyCursor shows it.
    void SetCursorKind(int kind);
    int GetCursorKind() const { return m_cursorKind; }
    void ApplyCursor(bool force);

    // Frees the cursor and forgets buttons and module.
    void Reset();

    int x = 0;
    int y = 0;
    bool leftDown = false;
    bool middleDown = false;
    bool rightDown = false;

private:
    void LoadCursor();
    void FreeCursor();

    HINSTANCE m_module = nullptr;
    int m_cursorKind = kZCursorArrow;
    bool m_changed = false;
    bool m_shared = false;  // a system cursor, never destroyed
    HCURSOR m_cursor = nullptr;
    bool m_clamp = false;  // never enabled by the engine
};

// The framework's record of keys. The modifiers are always read live.
class CZKeyboardState {
public:
    void SetBits(unsigned mask) { m_bits |= mask; }
    void ClearBits(unsigned mask) { m_bits &= ~mask; }
    void SetAll(unsigned bits) { m_bits = bits; }
    unsigned GetBits() const { return m_bits; }

private:
    unsigned m_bits = 0;
};

// The present state of control, shift and alt, as EZModifier bits.
int ZGetModifierKeys();
