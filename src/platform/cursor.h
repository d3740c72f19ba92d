// Mouse cursors: the system's own, and those of modules.
#pragma once

#include "platform/types.h"

constexpr UINT IMAGE_CURSOR = 2;
constexpr UINT LR_DEFAULTSIZE = 0x0040;
constexpr UINT LR_SHARED = 0x8000;

constexpr int IDC_ARROW = 32512;
constexpr int IDC_CROSS = 32515;
constexpr int IDC_SIZEWE = 32644;
constexpr int IDC_SIZENS = 32645;
constexpr int IDC_SIZEALL = 32646;
constexpr int IDC_HAND = 32649;
constexpr int IDC_HELP = 32651;

// Loads a system cursor (IDC_..., null module) or the module's cursor with that number. Null when there is
// none. A shared cursor has a single handle, which stays valid. All cursors have the same size, so width,
// height and LR_DEFAULTSIZE are ignored.
HCURSOR LoadImage(HINSTANCE module, int number, UINT type, int width, int height, UINT flags);

// Ignores shared cursors.
BOOL DestroyCursor(HCURSOR cursor);

// Shows the cursor over the windows, null none at all. Returns the one before.
HCURSOR SetCursor(HCURSOR cursor);
HCURSOR GetCursor();

// The number under which the cursor was loaded, 0 for none.
int GetCursorNumber(HCURSOR cursor);

// A black and white cursor of 32 x 32 pixels. The top row comes first, and the leftmost pixel is the highest
// bit. Pixels that aren't opaque are transparent.
struct CursorImage {
    int number;
    int hotX;
    int hotY;
    uint32_t opaque[32];
    uint32_t white[32];
};

// Registers all cursors of a module in place of earlier ones; a count of 0 removes them. The images aren't
// copied, so they must stay valid.
void RegisterCursorImages(HINSTANCE module, const CursorImage* images, int count);
// Null for a system cursor.
const CursorImage* GetCursorImage(HCURSOR cursor);
