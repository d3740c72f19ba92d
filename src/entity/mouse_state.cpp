/*
 * Keeps the pointer's position and the cursor that the scene wants. A new kind is mapped to a
 * system cursor or to an image of the control's module and loaded at once, but it reaches the
 * screen only with the next ApplyCursor. The module must therefore be set before a kind that uses
 * its images.
 */
#include "entity/mouse_state.h"

#include <algorithm>

#include "entity/input_event.h"
#include "platform/cursor.h"
#include "platform/window.h"

namespace {

// The source of a cursor: the system, or the control's module.
struct CursorSource {
    int number;
    bool ofSystem;
};

CursorSource SourceOf(int kind) {
    switch (kind) {
        case kZCursorHand:
            return {IDC_HAND, true};
        case kZCursorCross:
            return {IDC_CROSS, true};
        case kZCursorMove:
            return {IDC_SIZEALL, true};
        case kZCursorMoveVertically:
            return {IDC_SIZENS, true};
        case kZCursorMoveHorizontally:
            return {IDC_SIZEWE, true};
        case kZCursorHelp:
            return {IDC_HELP, true};
        case kZCursorGrab:
            return {kZCursorImageGrab, false};
        case kZCursorTarget:
            return {kZCursorImageTarget, false};
        case kZCursorTurn:
            return {kZCursorImageTurn, false};
        case kZCursorExclamation:
            return {kZCursorImageExclamation, false};
        case kZCursorEye:
            return {kZCursorImageEye, false};
        case kZCursorMagnifier:
            return {kZCursorImageMagnifier, false};
        case kZCursorHidden:
            return {kZCursorImageHidden, false};
        case kZCursorSceneArrow:
            return {kZCursorImageArrow, false};
        case kZCursorArrowPlus:
            return {kZCursorImageArrowPlus, false};
        case kZCursorArrowSelect:
            return {kZCursorImageArrowSelect, false};
        case kZCursorArrowSelectPlus:
            return {kZCursorImageArrowSelectPlus, false};
        default:
            return {IDC_ARROW, true};
    }
}

}  // namespace

void CZMouseState::SetPosition(const POINT& point, const CZRect* client) {
    x = point.x;
    y = point.y;
    if (!m_clamp || !client) return;
    // Both edges are included: between 0 and a right edge of 100, 130 becomes 100 and -5 becomes
    // 0.
    x = std::max(client->x, std::min(x, client->GetRight()));
    y = std::max(client->y, std::min(y, client->GetTop()));
}

void CZMouseState::SetCursorKind(int kind) {
    if (kind == m_cursorKind) return;
    m_cursorKind = kind;
    m_changed = true;
    FreeCursor();
    LoadCursor();
}

void CZMouseState::LoadCursor() {
    const CursorSource source = SourceOf(m_cursorKind);
    // With a size of 0, LR_DEFAULTSIZE gives the system's cursor size instead of the image's own.
    m_cursor = LoadImage(source.ofSystem ? nullptr : m_module, source.number, IMAGE_CURSOR, 0, 0,
                         source.ofSystem ? LR_SHARED | LR_DEFAULTSIZE : LR_DEFAULTSIZE);
    m_shared = source.ofSystem && m_cursor;
}

void CZMouseState::FreeCursor() {
    // Only a cursor loaded from the module belongs to this object; a shared one is the system's
    // and must not be destroyed.
    if (m_cursor && !m_shared) DestroyCursor(m_cursor);
    m_cursor = nullptr;
    m_shared = false;
}

void CZMouseState::ApplyCursor(bool force) {
    if (!m_changed && !force) return;
    // After a failed load there is no cursor to set, and the pointer stays as it was.
    if (m_cursor) SetCursor(m_cursor);
    m_changed = false;
}

void CZMouseState::Reset() {
    leftDown = middleDown = rightDown = false;
    FreeCursor();
    m_module = nullptr;
}

int ZGetModifierKeys() {
    int modifiers = 0;
    // A negative result means that the key is down; the lowest bit, which tells the toggle state,
    // is ignored.
    if (GetKeyState(VK_CONTROL) < 0) modifiers |= kZModifierControl;
    if (GetKeyState(VK_SHIFT) < 0) modifiers |= kZModifierShift;
    if (GetKeyState(VK_MENU) < 0) modifiers |= kZModifierAlt;
    return modifiers;
}
