// The cursors built into the control: black and white drawings of 32 x 32 pixels.
#pragma once

#include "platform/types.h"

// Registers the cursors with the platform under the control's module, which must not be null.
void ZRegisterCursorImages(HINSTANCE module);
