// The drawings: "#" is a black pixel, "o" a white one, anything else is transparent.
#include "framework/cursor_images.h"

#include <array>

#include "entity/mouse_state.h"
#include "platform/cursor.h"

namespace {

// A part of a cursor, with the position of its upper left corner.
struct Drawing {
    // Counted from the upper left of the image. The whole drawing must stay within columns and
    // rows 0 to 31, because Draw doesn't clip.
    int left;
    int top;
    // Lines may differ in length: a newline returns to the left column, so trailing blanks can be
    // left out.
    const char* rows;
};

// clang-format off
constexpr Drawing kArrow = {9, 7,
    "#\n"
    "##\n"
    "#o#\n"
    "#oo#\n"
    "#ooo#\n"
    "#oooo#\n"
    "#ooooo#\n"
    "#oooooo#\n"
    "#ooooooo#\n"
    "#oooooooo#\n"
    "#ooooo#####\n"
    "#oo#oo#\n"
    "#o# #oo#\n"
    "##  #oo#\n"
    "#    #oo#\n"
    "     #oo#\n"
    "      ##\n"};

// Covers columns 22 to 28 and rows 8 to 14, clear of the arrow, which ends at column 16 in row 14.
constexpr Drawing kPlus = {22, 8,
    "  ooo\n"
    "  o#o\n"
    "ooo#ooo\n"
    "o#####o\n"
    "ooo#ooo\n"
    "  o#o\n"
    "  ooo\n"};

// Its 13 columns start at 19 and so end at 31, the last one; it can't move further right.
constexpr Drawing kSelectionBand = {19, 22,
    "#o#o#o#o#o#o#\n"
    "o           o\n"
    "#           #\n"
    "o           o\n"
    "#           #\n"
    "o           o\n"
    "#           #\n"
    "o           o\n"
    "#o#o#o#o#o#o#\n"};

constexpr Drawing kTurn = {8, 3,
    "      ooooo\n"
    "   oooo###oooo\n"
    "   o#########ooo\n"
    "oooo###########oo\n"
    "o########ooo####oo\n"
    "o#######oo ooo###o\n"
    "oo#####oo    oo##oo\n"
    " o####oo      o###o\n"
    " o###oo       oo##o\n"
    " o##oo         o##oo\n"
    " o#oo          o###o\n"
    " ooo           o###o\n"
    "               o###o\n"
    "               o##oo\n"
    "              oo##o\n"
    "              o###o\n"
    "             oo##oo\n"
    "           ooo###o\n"
    "      oooooo####oo\n"
    "      o########oo\n"
    "      o######ooo\n"
    "      o###oooo\n"
    "      ooooo\n"};

constexpr Drawing kGrab = {8, 7,
    "   ## ## ##\n"
    "  #oo#oo#oo##\n"
    "  #oooooooo#o#\n"
    "   #ooooooooo#\n"
    "  ##ooooooooo#\n"
    " #oooooooooooo#\n"
    " #oooooooooooo#\n"
    " #ooooooooooo#\n"
    "  #oooooooooo#\n"
    "   #ooooooooo#\n"
    "    #oooooooo#\n"
    "    #oooooooo#\n"
    "    ##########\n"};

// The lines cross at index 13 both ways, which puts the hot spot at 3 + 13 = 16 and 2 + 13 = 15.
constexpr Drawing kTarget = {3, 2,
    "            ooo\n"
    "            o#o\n"
    "            o#o\n"
    "            o#o\n"
    "         oooo#oooo\n"
    "       ooo#######ooo\n"
    "      oo###oo#oo###oo\n"
    "     oo##oooo#oooo##oo\n"
    "     o##oo  o#o  oo##o\n"
    "    oo#oo   o#o   oo#oo\n"
    "    o##o    o#o    o##o\n"
    "    o#oo    o#o    oo#o\n"
    "ooooo#ooooooo#ooooooo#ooooo\n"
    "o#########################o\n"
    "ooooo#ooooooo#ooooooo#ooooo\n"
    "    o#oo    o#o    oo#o\n"
    "    o##o    o#o    o##o\n"
    "    oo#oo   o#o   oo#oo\n"
    "     o##oo  o#o  oo##o\n"
    "     oo##oooo#oooo##oo\n"
    "      oo###oo#oo###oo\n"
    "       ooo#######ooo\n"
    "         oooo#oooo\n"
    "            o#o\n"
    "            o#o\n"
    "            o#o\n"
    "            ooo\n"};

// The hot spot is the middle of the lens, 8 pixels from the corner both ways: 5 + 8 = 13.
constexpr Drawing kMagnifier = {5, 5,
    "    ooooooooo\n"
    "  ooo#######ooo\n"
    " oo#####o#####oo\n"
    " o###ooooooo###o\n"
    "oo##oo     oo##oo\n"
    "o##oo       oo##o\n"
    "o##o         o##o\n"
    "o##o         o##o\n"
    "o#oo         oo#o\n"
    "o##o         o##o\n"
    "o##o         o##o\n"
    "o##oo       oo##o\n"
    "oo##oo     oo##oo\n"
    " o###ooooooo####oo\n"
    " oo#####o########oo\n"
    "  ooo#######o#####oo\n"
    "    oooooooooo#####oo\n"
    "             oo#####oo\n"
    "              oo#####oo\n"
    "               oo#####o\n"
    "                oo####o\n"
    "                 oo###o\n"
    "                  ooooo\n"};

constexpr Drawing kEye = {3, 4,
    "           ooooo\n"
    "       ooooo###ooooo\n"
    "     ooo###########ooo\n"
    "    oo###ooooooooo###oo\n"
    "   oo##ooooooooooooo##oo\n"
    "  oo#oooooo#####oooooo#oo\n"
    " oo#oooooo##ooo##oooooo#oo\n"
    "oo#oooooo##ooooo##oooooo#oo\n"
    "o##oooooo#oo###oo#oooooo##o\n"
    "o#ooooooo#oo###oo#ooooooo#o\n"
    "o##oooooo#oo###oo#oooooo##o\n"
    "oo#oooooo##ooooo##oooooo#oo\n"
    " oo#oooooo##ooo##oooooo#oo\n"
    "  oo#oooooo#####oooooo#oo\n"
    "   oo##ooooooooooooo##oo\n"
    "    oo###ooooooooo###oo\n"
    "     ooo###########ooo\n"
    "       ooooo###ooooo\n"
    "           ooooo\n"};

// The hot spot is on the lowest black row of the dot: 5 + 16 = 21.
constexpr Drawing kExclamation = {13, 5,
    "ooooooo\n"
    "o#####o\n"
    "o#####o\n"
    "o#####o\n"
    "o#####o\n"
    "o#####o\n"
    "o#####o\n"
    "oo###oo\n"
    " o###o\n"
    " o###o\n"
    " o###o\n"
    " o###o\n"
    " ooooo\n"
    " ooooo\n"
    " o###o\n"
    " o###o\n"
    " o###o\n"
    " ooooo\n"};

// clang-format on

void Draw(CursorImage* image, const Drawing& drawing) {
    int column = drawing.left;
    int row = drawing.top;
    for (const char* pixel = drawing.rows; *pixel; ++pixel) {
        if (*pixel == '\n') {
            column = drawing.left;
            ++row;
            continue;
        }
        // The leftmost pixel is the highest bit, so column 9 gives 0x00400000. The column advances
        // before the test for a space, so that blanks still push the following pixels to the
        // right.
        const uint32_t bit = 0x80000000u >> column++;
        if (*pixel == ' ') continue;
        // Only a space stays transparent; other characters but "o" get just this bit and are
        // black. Bits are added and not cleared, so a later drawing can't turn a white pixel
        // black.
        image->opaque[row] |= bit;
        if (*pixel == 'o') image->white[row] |= bit;
    }
}

// Draws the parts from left to right into one image. Without parts the fold does nothing and the
// image stays fully transparent, which is how the hidden cursor is made.
template <class... Drawings>
CursorImage MakeImage(int number, int hotX, int hotY, const Drawings&... drawings) {
    // Both masks must start at zero, since Draw only adds bits.
    CursorImage image = {number, hotX, hotY, {}, {}};
    (Draw(&image, drawings), ...);
    return image;
}

}  // namespace

void ZRegisterCursorImages(HINSTANCE module) {
    // Built on the first call and reused by later ones. The array takes its size from the list, so
    // a new cursor needs just one more entry. Combined cursors keep the arrow's tip as their hot
    // spot.
    static const std::array images = {
        MakeImage(kZCursorImageHidden, 15, 15),
        MakeImage(kZCursorImageEye, 16, 13, kEye),
        MakeImage(kZCursorImageTurn, 9, 7, kTurn),
        MakeImage(kZCursorImageExclamation, 16, 21, kExclamation),
        MakeImage(kZCursorImageTarget, 16, 15, kTarget),
        MakeImage(kZCursorImageGrab, 15, 14, kGrab),
        MakeImage(kZCursorImageMagnifier, 13, 13, kMagnifier),
        MakeImage(kZCursorImageArrow, 9, 7, kArrow),
        MakeImage(kZCursorImageArrowPlus, 9, 7, kArrow, kPlus),
        MakeImage(kZCursorImageArrowSelect, 9, 7, kArrow, kSelectionBand),
        MakeImage(kZCursorImageArrowSelectPlus, 9, 7, kArrow, kSelectionBand, kPlus),
    };
    RegisterCursorImages(module, images.data(), int(images.size()));
}
