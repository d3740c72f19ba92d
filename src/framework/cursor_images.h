// The cursors that the control's module brings along: black and white drawings of 32 x 32 pixels.
#pragma once

#include "platform/types.h"

// Their numbers in the module.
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

// Gives the cursors to the platform under the control's module, which must not be null.
void ZRegisterCursorImages(HINSTANCE module);
