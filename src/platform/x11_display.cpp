// Shows windows on an X server: one X window for each top-level window. The windows draw in memory, and
// changes are copied to the X window.
//
// Only this file uses X11.
#include <X11/XKBlib.h>
#include <X11/Xlib.h>
#include <X11/Xutil.h>
#include <X11/cursorfont.h>
#include <X11/keysym.h>
#include <algorithm>
#include <cstdio>
#include <cstdlib>
#include <map>
#include <memory>
#include <utility>

#include "platform/cursor.h"
#include "platform/display.h"
#include "platform/window.h"
#include "platform/window_tree.h"

namespace {

// ---- Keys

// The message code for a key symbol, 0 if it has none.
int GetVirtualKey(KeySym symbol) {
    // The symbols of a range are consecutive, so an offset carries over: XK_c is 2 past XK_a and
    // gives 'A' + 2 = 'C'. Both cases of a letter share one code.
    if (symbol >= XK_a && symbol <= XK_z) return int(symbol - XK_a) + 'A';
    if (symbol >= XK_A && symbol <= XK_Z) return int(symbol - XK_A) + 'A';
    if (symbol >= XK_0 && symbol <= XK_9) return int(symbol - XK_0) + '0';
    // Keypad digits keep codes apart from those of the digit row: XK_KP_5 gives 0x60 + 5 = 0x65,
    // while XK_5 gives '5'.
    if (symbol >= XK_KP_0 && symbol <= XK_KP_9) return int(symbol - XK_KP_0) + VK_NUMPAD0;
    if (symbol >= XK_F1 && symbol <= XK_F12) return int(symbol - XK_F1) + VK_F1;

    // Built on the first call. Several symbols can share a code: left and right Shift aren't told
    // apart, and the keypad's navigation symbols give the same codes as the separate keys.
    static const std::map<KeySym, int> others = {
        {XK_BackSpace, VK_BACK},
        {XK_Tab, VK_TAB},
        {XK_ISO_Left_Tab, VK_TAB},
        {XK_Return, VK_RETURN},
        {XK_KP_Enter, VK_RETURN},
        {XK_Escape, VK_ESCAPE},
        {XK_space, VK_SPACE},
        {XK_Page_Up, VK_PRIOR},
        {XK_Page_Down, VK_NEXT},
        {XK_End, VK_END},
        {XK_Home, VK_HOME},
        {XK_Left, VK_LEFT},
        {XK_Up, VK_UP},
        {XK_Right, VK_RIGHT},
        {XK_Down, VK_DOWN},
        {XK_Insert, VK_INSERT},
        {XK_Delete, VK_DELETE},
        {XK_KP_Page_Up, VK_PRIOR},
        {XK_KP_Page_Down, VK_NEXT},
        {XK_KP_End, VK_END},
        {XK_KP_Home, VK_HOME},
        {XK_KP_Left, VK_LEFT},
        {XK_KP_Up, VK_UP},
        {XK_KP_Right, VK_RIGHT},
        {XK_KP_Down, VK_DOWN},
        {XK_KP_Insert, VK_INSERT},
        {XK_KP_Delete, VK_DELETE},
        {XK_KP_Multiply, VK_MULTIPLY},
        {XK_KP_Add, VK_ADD},
        {XK_KP_Subtract, VK_SUBTRACT},
        {XK_KP_Decimal, VK_DECIMAL},
        {XK_KP_Separator, VK_DECIMAL},
        {XK_KP_Divide, VK_DIVIDE},
        {XK_Shift_L, VK_SHIFT},
        {XK_Shift_R, VK_SHIFT},
        {XK_Control_L, VK_CONTROL},
        {XK_Control_R, VK_CONTROL},
        {XK_Alt_L, VK_MENU},
        {XK_Alt_R, VK_MENU},
    };
    // 0 is no key's code, so callers can use the result as a condition.
    auto found = others.find(symbol);
    return found == others.end() ? 0 : found->second;
}

int GetVirtualKey(XKeyEvent* event) {
    // Keypad keys depend on Num Lock. All others are identified by their symbol without Shift or, on some
    // keyboards, with it.
    KeySym typed = NoSymbol;
    char text[8];
    // Applies the event's modifiers, including Num Lock; the text itself is not used. Keypad 7
    // gives XK_KP_7 with Num Lock and XK_KP_Home without, and so VK_NUMPAD0 + 7 or VK_HOME.
    XLookupString(event, text, sizeof text, &typed, nullptr);
    if (IsKeypadKey(typed)) return GetVirtualKey(typed);
    // Column 0 is the symbol without Shift, column 1 the one with it. Where the key for 1 types
    // '&' alone and '1' with Shift, column 0 has no code and column 1 supplies '1'. Where Shift+1
    // types '!', column 0 already gives '1'.
    for (int column : {0, 1}) {
        if (int key = GetVirtualKey(XLookupKeysym(event, column))) return key;
    }
    // The last resort is the symbol with all modifiers applied, which can come from a column that
    // the loop doesn't read. The result can still be 0, and HandleEvent then drops the key.
    return GetVirtualKey(typed);
}

// ---- Cursors

unsigned GetCursorShape(int number) {
    switch (number) {
        case IDC_CROSS:
            return XC_crosshair;
        case IDC_HAND:
            return XC_hand2;
        case IDC_HELP:
            return XC_question_arrow;
        case IDC_SIZEALL:
            return XC_fleur;
        case IDC_SIZENS:
            return XC_sb_v_double_arrow;
        case IDC_SIZEWE:
            return XC_sb_h_double_arrow;
        // Numbers without a case get the arrow, so the result is always a shape in X's cursor
        // font.
        default:
            return XC_left_ptr;
    }
}

// The rows of a cursor in X's format, with the leftmost pixel in the lowest bit.
struct CursorBits {
    // 32 rows of 4 bytes without padding, as XCreateBitmapFromData expects for a bitmap 32 pixels
    // wide.
    char bytes[32 * 4];

    explicit CursorBits(const uint32_t (&rows)[32]) {
        for (int i = 0; i < 32 * 32; i++) {
            char& byte = bytes[i / 8];
            // The array starts uninitialized, so each byte is cleared when its first pixel is
            // reached.
            if (i % 8 == 0) byte = 0;
            // Mirrors the bit order within a row. Pixel i = 35 is row 1, column 3: it is read from
            // bit 31 - 3 = 28 of rows[1] and written to bit 3 of byte 4.
            if (rows[i / 32] >> (31 - i % 32) & 1) byte = char(byte | 1 << i % 8);
        }
    }
};

constexpr int kDepthWithOpacity = 32;

// Sets the otherwise unused byte in a part of the pixels.
void MakeOpaque(const CZSurfacePixels& pixels, const RECT& part) {
    for (int y = part.top; y < part.bottom; y++) {
        auto* row = reinterpret_cast<uint32_t*>(pixels.topRow + pixels.stride * y);
        // Writes to the caller's bitmap, not to a copy: 0x00123456 becomes 0xFF123456. The right
        // and bottom edges of the part are exclusive.
        for (int x = part.left; x < part.right; x++) row[x] |= 0xFF000000;
    }
}

// A request for a window that another program has closed isn't a reason to exit.
int IgnoreError(Display*, XErrorEvent*) {
    // Xlib ignores this value. Its default handler would end the process. A lost connection goes
    // to a separate handler, which this one doesn't replace.
    return 0;
}

// Keeps one X window per top-level window handle. Calls from the program become X requests, which
// Xlib buffers until Flush or the next read; ReadInput takes events in the other direction and
// passes them to the Report functions. Both directions update the stored place, so that a change
// from one side isn't sent back by the other.
class CZX11Display : public IZDisplay {
public:
    // Returns null if there is no server, or none of its formats fits the bitmaps.
    static std::unique_ptr<CZX11Display> Connect();
    ~CZX11Display() override;

    void WindowChanged(HWND window, const RECT& place, const char* title, bool visible) override;
    void WindowGone(HWND window) override;
    void PutPixels(HWND window, const CZSurfacePixels& pixels, const RECT& part, int x, int y) override;
    void ShowCursor(HCURSOR cursor) override;
    bool QueryPointer(HWND window, POINT* point) override;
    // Xlib may already have read events into its own queue, and then this file doesn't become
    // readable for them. ReadInput therefore empties the queue before it returns.
    int GetInputFile() override { return ConnectionNumber(m_display); }
    bool ReadInput() override;
    void Flush() override { XFlush(m_display); }

private:
    // What the X server was last asked for or last reported. WindowChanged compares against it to
    // send only real changes.
    struct Shown {
        Window window;
        RECT place;
        bool visible;
        unsigned long placeRequest = 0;  // the last by which the program moved or resized it
    };

    void CreateWindowFor(HWND window, const RECT& place, const char* title);
    void HandleEvent(HWND window, XEvent& event);
    void HandlePlace(HWND window, const XConfigureEvent& event);
    void HandleButton(HWND window, const XButtonEvent& event);
    Cursor MakeCursor(HCURSOR cursor);

    Display* m_display = nullptr;
    XVisualInfo m_visual = {};
    Colormap m_colors = 0;
    GC m_context = nullptr;
    Atom m_closeMessage = 0;
    std::map<HWND, Shown> m_windows;
    // Null is also a valid request for no cursor, so only m_cursor tells whether a cursor was ever
    // set.
    HCURSOR m_shownCursor = nullptr;
    Cursor m_cursor = 0;
};

std::unique_ptr<CZX11Display> CZX11Display::Connect() {
    std::unique_ptr<CZX11Display> display(new CZX11Display);
    // With null, Xlib takes the server's name from the DISPLAY environment variable. On this and
    // later failures the destructor cleans up whatever exists so far.
    display->m_display = XOpenDisplay(nullptr);
    if (!display->m_display) return nullptr;
    XSetErrorHandler(IgnoreError);

    // Pixels are sent unchanged, with 8 bits per channel. Screens with other depths still support windows
    // with opacity, which have this format.
    int screen = DefaultScreen(display->m_display);
    // Leaves the matching visual in m_visual, which windows, images and cursors use later. The
    // masks require red in bits 16 to 23 and blue in bits 0 to 7.
    const auto takesPixels = [&](int depth) {
        XVisualInfo& visual = display->m_visual;
        return XMatchVisualInfo(display->m_display, screen, depth, TrueColor, &visual) &&
               visual.red_mask == 0xFF0000 && visual.blue_mask == 0xFF;
    };
    // Depth 24 comes first because PutPixels then doesn't have to fill the opacity byte.
    if (!takesPixels(24) && !takesPixels(kDepthWithOpacity)) return nullptr;
    // A window whose visual differs from the root's needs a colormap made for that visual, or X
    // refuses to create it.
    display->m_colors = XCreateColormap(display->m_display, RootWindow(display->m_display, screen),
                                        display->m_visual.visual, AllocNone);
    display->m_closeMessage = XInternAtom(display->m_display, "WM_DELETE_WINDOW", False);
    // Otherwise a held key arrives as pairs of release and press. With this it sends only presses,
    // so ReportKey finds the key still down and sets kZKeyWasDown.
    XkbSetDetectableAutoRepeat(display->m_display, True, nullptr);
    return display;
}

CZX11Display::~CZX11Display() {
    // Connect also destroys an object that never got a connection.
    if (!m_display) return;
    if (m_context) XFreeGC(m_display, m_context);
    // Closing the connection makes the server free the windows, cursors and colormap, so they
    // aren't freed one by one.
    XCloseDisplay(m_display);
}

// ---- Windows

void CZX11Display::CreateWindowFor(HWND window, const RECT& place, const char* title) {
    XSetWindowAttributes attributes = {};
    attributes.colormap = m_colors;
    // X sends only the selected kinds of events, so a new case in HandleEvent may need its mask
    // here. ClientMessage and MappingNotify arrive without one.
    attributes.event_mask = ExposureMask | StructureNotifyMask | FocusChangeMask | KeyPressMask |
                            KeyReleaseMask | ButtonPressMask | ButtonReleaseMask | PointerMotionMask;
    // Without a background of its own the window doesn't flash when it grows.
    attributes.bit_gravity = NorthWestGravity;
    // X rejects a width or height of 0, hence the minimum of 1. CWBorderPixel is needed even
    // without a border: the default copies the parent's, which fails when the depths differ.
    Window made =
        XCreateWindow(m_display, RootWindow(m_display, m_visual.screen), place.left, place.top,
                      unsigned(std::max(place.right - place.left, 1)),
                      unsigned(std::max(place.bottom - place.top, 1)), 0, m_visual.depth, InputOutput,
                      m_visual.visual, CWColormap | CWEventMask | CWBitGravity | CWBorderPixel, &attributes);
    // Asks the window manager to send a message when the user closes the window, instead of
    // cutting the connection.
    XSetWMProtocols(m_display, made, &m_closeMessage, 1);
    // The class tells desktops which program a window belongs to.
    XClassHint names = {const_cast<char*>(title), const_cast<char*>(title)};
    XSetClassHint(m_display, made, &names);
    // A graphics context works for windows of the same screen and depth. All windows here share
    // both, so the first one creates it for the rest.
    if (!m_context) m_context = XCreateGC(m_display, made, 0, nullptr);
    if (m_cursor) XDefineCursor(m_display, made, m_cursor);
    // Recorded as hidden, since a new X window isn't mapped. WindowChanged then sees a change of
    // visibility and maps it.
    m_windows[window] = {made, place, false};
}

void CZX11Display::WindowChanged(HWND window, const RECT& place, const char* title, bool visible) {
    // Create the X window when the window is shown for the first time.
    if (!m_windows.contains(window)) {
        if (!visible) return;
        CreateWindowFor(window, place, title);
    }
    Shown& shown = m_windows[window];
    XStoreName(m_display, shown.window, title);

    // HandlePlace stores places that the user chose, so a program that passes the same place back
    // causes no request.
    const RECT old = std::exchange(shown.place, place);
    if (old.left != place.left || old.top != place.top) {
        // Must be read before the request is made, because it is the number that the request will
        // get. HandlePlace compares events with it.
        shown.placeRequest = NextRequest(m_display);
        XMoveWindow(m_display, shown.window, place.left, place.top);
    }
    // Only the size counts here: going from 10..110 to 20..120 is a move, as the width stays 100.
    if (old.right - old.left != place.right - place.left ||
        old.bottom - old.top != place.bottom - place.top) {
        shown.placeRequest = NextRequest(m_display);
        XResizeWindow(m_display, shown.window, unsigned(std::max(place.right - place.left, 1)),
                      unsigned(std::max(place.bottom - place.top, 1)));
    }
    // Comes after moving and resizing, so that a window appears in its final place.
    if (std::exchange(shown.visible, visible) != visible) {
        visible ? XMapWindow(m_display, shown.window) : XUnmapWindow(m_display, shown.window);
    }
}

void CZX11Display::WindowGone(HWND window) {
    auto found = m_windows.find(window);
    // A window that was never shown has no X window.
    if (found == m_windows.end()) return;
    XDestroyWindow(m_display, found->second.window);
    // The DestroyNotify that follows finds no entry in ReadInput and is dropped, so it isn't taken
    // for a close by another program.
    m_windows.erase(found);
}

void CZX11Display::PutPixels(HWND window, const CZSurfacePixels& pixels, const RECT& part, int x, int y) {
    auto found = m_windows.find(window);
    if (found == m_windows.end()) return;
    if (m_visual.depth == kDepthWithOpacity) MakeOpaque(pixels, part);
    // Only a description of the caller's bitmap, without a copy. It must not go to XDestroyImage,
    // which would free the pixels.
    XImage image = {};
    image.width = pixels.width;
    image.height = pixels.height;
    image.format = ZPixmap;
    image.data = reinterpret_cast<char*>(pixels.topRow);
    image.byte_order = LSBFirst;
    image.bitmap_bit_order = LSBFirst;
    image.bitmap_unit = 32;
    image.bitmap_pad = 32;
    image.depth = m_visual.depth;
    image.bits_per_pixel = 32;
    image.bytes_per_line = int(pixels.stride);
    image.red_mask = m_visual.red_mask;
    image.green_mask = m_visual.green_mask;
    image.blue_mask = m_visual.blue_mask;
    // Fills in Xlib's functions for the image, and fails if the fields contradict each other.
    if (!XInitImage(&image)) return;
    // The image describes the whole bitmap; part selects the source within it, while x and y are
    // the target in the X window.
    XPutImage(m_display, found->second.window, m_context, &image, part.left, part.top, x, y,
              unsigned(part.right - part.left), unsigned(part.bottom - part.top));
}

// ---- Pointer

Cursor CZX11Display::MakeCursor(HCURSOR cursor) {
    const CursorImage* image = GetCursorImage(cursor);
    // A cursor without an image of its own is shown as a shape of X's cursor font. A null cursor
    // goes on to the empty image below.
    if (cursor && !image) return XCreateFontCursor(m_display, GetCursorShape(GetCursorNumber(cursor)));

    // Without a cursor, show one without opaque pixels.
    static constexpr CursorImage kNothing = {};
    if (!image) image = &kNothing;
    Window root = RootWindow(m_display, m_visual.screen);
    // The temporary CursorBits lives until the end of the statement, which is enough because the
    // call copies its bytes.
    Pixmap white = XCreateBitmapFromData(m_display, root, CursorBits(image->white).bytes, 32, 32);
    Pixmap opaque = XCreateBitmapFromData(m_display, root, CursorBits(image->opaque).bytes, 32, 32);
    XColor foreground = {}, background = {};
    // X's color channels have 16 bits, so this is white; the background stays black. Bits in the
    // first bitmap choose between them, bits in the second decide which pixels are drawn.
    foreground.red = foreground.green = foreground.blue = 0xFFFF;
    Cursor made = XCreatePixmapCursor(m_display, white, opaque, &foreground, &background,
                                      unsigned(image->hotX), unsigned(image->hotY));
    XFreePixmap(m_display, white);
    XFreePixmap(m_display, opaque);
    return made;
}

void CZX11Display::ShowCursor(HCURSOR cursor) {
    // Without the test of m_cursor, a first request for no cursor would equal the initial null and
    // be skipped.
    if (m_cursor && cursor == m_shownCursor) return;
    Cursor old = std::exchange(m_cursor, MakeCursor(cursor));
    m_shownCursor = cursor;
    // All windows get the new cursor before the old one is freed. Windows created later take
    // m_cursor in CreateWindowFor.
    for (const auto& [window, shown] : m_windows) XDefineCursor(m_display, shown.window, m_cursor);
    if (old) XFreeCursor(m_display, old);
}

bool CZX11Display::QueryPointer(HWND window, POINT* point) {
    auto found = m_windows.find(window);
    if (found == m_windows.end()) return false;
    Window root, child;
    int rootX, rootY;
    unsigned buttons;
    // Waits for the server's answer. The position is relative to the X window; the result is false
    // when the pointer is on another screen.
    return XQueryPointer(m_display, found->second.window, &root, &child, &rootX, &rootY, &point->x, &point->y,
                         &buttons);
}

// ---- Input

bool CZX11Display::ReadInput() {
    bool any = false;
    // XPending also sends buffered requests, and XNextEvent can't block while it returns more than
    // 0.
    while (XPending(m_display)) {
        XEvent event;
        XNextEvent(m_display, &event);
        any = true;
        // Of consecutive moves, only handle the last.
        if (event.type == MotionNotify && XEventsQueued(m_display, QueuedAlready) > 0) {
            // Peeking leaves the next event in the queue. Of moves to 10, 20 and 30 followed by a
            // press, only 30 is reported, and still before the press. Moves in different windows
            // aren't merged.
            XEvent next;
            XPeekEvent(m_display, &next);
            if (next.type == MotionNotify && next.xany.window == event.xany.window) continue;
        }
        // Events name the X window, so its handle has to be searched for. Events still queued for
        // a window that is already gone find nothing and are ignored.
        auto found = std::find_if(m_windows.begin(), m_windows.end(), [&](const auto& entry) {
            return entry.second.window == event.xany.window;
        });
        // Concerns the keyboard and no particular window, so it is handled whether or not one was
        // found.
        if (event.type == MappingNotify) {
            XRefreshKeyboardMapping(&event.xmapping);
        } else if (found != m_windows.end()) {
            HandleEvent(found->first, event);
        }
    }
    return any;
}

// Each event carries the full modifier state, which corrects keys whose press or release went to
// another program.
void ReportModifierState(unsigned state) {
    ReportModifiers(state & ShiftMask, state & ControlMask, state & Mod1Mask);
}

void CZX11Display::HandleEvent(HWND window, XEvent& event) {
    switch (event.type) {
        case Expose:
            ReportExposure(window);
            break;
        case ConfigureNotify:
            HandlePlace(window, event.xconfigure);
            break;
        case MotionNotify:
            ReportModifierState(event.xmotion.state);
            ReportPointerMove(window, event.xmotion.x, event.xmotion.y);
            break;
        case ButtonPress:
        case ButtonRelease:
            HandleButton(window, event.xbutton);
            break;
        case KeyPress:
        case KeyRelease:
            // The event contains the state before it, so report a modifier key itself afterwards.
            ReportModifierState(event.xkey.state);
            // When Shift is released, the state still contains Shift and sets it as down;
            // ReportKey then clears it and sees that it was down before.
            if (int key = GetVirtualKey(&event.xkey)) ReportKey(key, event.type == KeyPress);
            break;
        case FocusIn:
        case FocusOut:
            // The other modes come from temporary keyboard grabs, such as a window manager's
            // shortcuts. Deactivating for those would drop the focus and forget the pressed keys.
            if (event.xfocus.mode == NotifyNormal || event.xfocus.mode == NotifyWhileGrabbed) {
                ReportActivation(window, event.type == FocusIn);
            }
            break;
        case ClientMessage:
            // Posted, not sent, so the window's procedure doesn't run in the middle of reading
            // events.
            if (Atom(event.xclient.data.l[0]) == m_closeMessage) PostMessage(window, WM_CLOSE, 0, 0);
            break;
        case DestroyNotify:
            // The X window was destroyed from outside. Windows removed by WindowGone don't get
            // here.
            PostMessage(window, WM_CLOSE, 0, 0);
            break;
        default:
            break;
    }
}

void CZX11Display::HandlePlace(HWND window, const XConfigureEvent& event) {
    // Ignore reports from before the program's last change.
    Shown& shown = m_windows[window];
    // If the program's last move was request 120, an event with serial 119 describes an older
    // place and would undo the move.
    if (event.serial < shown.placeRequest) return;

    // The event's position is relative to a window manager's frame, so ask for the position on the screen.
    RECT now = {};
    Window child;
    // Converts the X window's own corner (0, 0) to the root window's coordinates.
    if (!XTranslateCoordinates(m_display, shown.window, RootWindow(m_display, m_visual.screen), 0, 0,
                               &now.left, &now.top, &child)) {
        return;
    }
    now.right = now.left + event.width;
    now.bottom = now.top + event.height;
    // Stored before reporting, so that a WindowChanged with this same place sends no move or
    // resize.
    shown.place = now;
    ReportPlace(window, now);
}

// Wheel notches count only on the press; the release that follows each one is ignored, or every
// notch would scroll twice.
void CZX11Display::HandleButton(HWND window, const XButtonEvent& event) {
    const bool down = event.type == ButtonPress;
    ReportModifierState(event.state);
    if (event.button >= Button1 && event.button <= Button3) {
        // Buttons 1 to 3 become 0 to 2 for left, middle and right, the order of the tables that
        // ReportPointerButton indexes.
        ReportPointerButton(window, event.x, event.y, EZPointerButton(event.button - Button1), down,
                            DWORD(event.time));
    } else if (down && (event.button == Button4 || event.button == Button5)) {
        // The wheel is reported as a button press for each notch.
        ReportWheel(window, event.x, event.y, event.button == Button4 ? WHEEL_DELTA : -WHEEL_DELTA);
    }
}

std::unique_ptr<CZX11Display> g_display;

}  // namespace

IZDisplay* GetDisplay() {
    // Null while no display is connected, so callers have to check. The pointer is only lent and
    // ends with DisconnectDisplay.
    return g_display.get();
}

bool ConnectDisplay() {
    if (g_display) return true;
    g_display = CZX11Display::Connect();
    if (!g_display) return false;
    // Windows may have been made before the connection. g_display is already set here, so
    // GetDisplay returns the new display during this call.
    ShowAllWindows();
    return true;
}

void DisconnectDisplay() {
    // Destroys the object and closes its connection. Within the loop, ReadInput could still be
    // running on that object. ConnectDisplay can connect again afterwards.
    g_display.reset();
}
