// The cursors that the control's module brings along: black and white drawings of 32 x 32 pixels.
#pragma once

#include "platform/types.h"

// Gives the cursors to the platform under the control's module, which must not be null.
void ZRegisterCursorImages(HINSTANCE module);
