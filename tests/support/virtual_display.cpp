/*
 * Runs a private Xvfb server as a child process and operates the windows on it. The constructor
 * starts the server, reads its display number, points DISPLAY at it and connects; the destructor
 * disconnects, resets DISPLAY and ends the server. Functions that act on a window take a point of
 * the screen, let FindWindowAt turn it into a window, and finish with XSync, so that the server
 * has handled the request on return.
 */
#include "support/virtual_display.h"

#include <X11/Xlib.h>
#include <X11/Xutil.h>
#include <cstdlib>
#include <signal.h>
#include <sys/prctl.h>
#include <sys/wait.h>
#include <unistd.h>

VirtualDisplay::VirtualDisplay(int width, int height, int depth) : m_width(width), m_height(height) {
    // The server writes the number of its display once it is ready.
    int ready[2];
    if (pipe(ready) != 0) return;
    const std::string screen =
        std::to_string(width) + "x" + std::to_string(height) + "x" + std::to_string(depth);
    const std::string number = std::to_string(ready[1]);
    m_server = fork();
    if (m_server == 0) {
        // Ends the server even if the test process dies without running the destructor.
        prctl(PR_SET_PDEATHSIG, SIGTERM);
        close(ready[0]);
        execlp("Xvfb", "Xvfb", "-displayfd", number.c_str(), "-screen", "0", screen.c_str(), "-nolisten",
               "tcp", nullptr);
        _exit(1);
    }
    // The parent must close its writing end, or the loop below would wait forever when the server
    // ends without sending a number.
    close(ready[1]);
    std::string name = ":";
    // A 7 and a line break give the name :7, while a bare colon means that no number came.
    for (char c; read(ready[0], &c, 1) == 1 && c != '\n';) name += c;
    close(ready[0]);
    if (name.size() < 2) return;

    const char* previous = getenv("DISPLAY");
    // An unset variable is kept as empty text, on which the destructor removes it.
    m_previousDisplay = previous ? previous : "";
    setenv("DISPLAY", name.c_str(), 1);
    m_connection = XOpenDisplay(nullptr);
}

VirtualDisplay::~VirtualDisplay() {
    if (m_connection) XCloseDisplay(m_connection);
    if (m_previousDisplay.empty()) {
        unsetenv("DISPLAY");
    } else {
        setenv("DISPLAY", m_previousDisplay.c_str(), 1);
    }
    if (m_server > 0) {
        kill(m_server, SIGTERM);
        // Collects the ended server, so that no zombie process is left.
        waitpid(m_server, nullptr, 0);
    }
}

std::vector<uint32_t> VirtualDisplay::TakeScreenshot() {
    XImage* image = XGetImage(m_connection, DefaultRootWindow(m_connection), 0, 0, unsigned(m_width),
                              unsigned(m_height), AllPlanes, ZPixmap);
    std::vector<uint32_t> pixels;
    for (int y = 0; y < m_height; y++) {
        // Pixel (x, y) ends up at index y * m_width + x. The mask keeps the lower 24 bits.
        for (int x = 0; x < m_width; x++) pixels.push_back(uint32_t(XGetPixel(image, x, y)) & 0xFFFFFF);
    }
    XDestroyImage(image);
    return pixels;
}

// Finds the window at a point of the screen, and converts the point to a position in that window.
unsigned long VirtualDisplay::FindWindowAt(int* x, int* y) {
    Window root = DefaultRootWindow(m_connection), window = None;
    int insideX = 0, insideY = 0;
    // Root to root leaves the point as it is, but yields the direct child of the root there. If
    // there is none, x and y stay unchanged and the result is 0.
    XTranslateCoordinates(m_connection, root, root, *x, *y, &insideX, &insideY, &window);
    if (window) XTranslateCoordinates(m_connection, root, window, *x, *y, x, y, &root);
    return window;
}

void VirtualDisplay::MovePointer(int x, int y) {
    XWarpPointer(m_connection, None, DefaultRootWindow(m_connection), 0, 0, 0, 0, x, y);
    XSync(m_connection, False);
}

void VirtualDisplay::PressButton(int x, int y, int button, bool down) {
    XEvent event = {};
    event.type = down ? ButtonPress : ButtonRelease;
    // FindWindowAt also changes x and y, so it must come before they are copied.
    event.xbutton.window = FindWindowAt(&x, &y);
    event.xbutton.x = x;
    event.xbutton.y = y;
    event.xbutton.button = unsigned(button);
    // With an event mask of 0, the event goes to the client that created the window.
    XSendEvent(m_connection, event.xbutton.window, True, 0, &event);
    XSync(m_connection, False);
}

void VirtualDisplay::PressKey(int x, int y, const char* name, bool down) {
    XEvent event = {};
    event.type = down ? KeyPress : KeyRelease;
    event.xkey.window = FindWindowAt(&x, &y);
    event.xkey.keycode = XKeysymToKeycode(m_connection, XStringToKeysym(name));
    XSendEvent(m_connection, event.xkey.window, True, 0, &event);
    XSync(m_connection, False);
}

std::string VirtualDisplay::GetProgramAt(int x, int y) {
    XClassHint names = {};
    if (!XGetClassHint(m_connection, FindWindowAt(&x, &y), &names)) return "";
    const std::string program = names.res_class;
    XFree(names.res_name);
    XFree(names.res_class);
    return program;
}

void VirtualDisplay::CloseWindow(int x, int y) {
    XEvent event = {};
    event.type = ClientMessage;
    event.xclient.window = FindWindowAt(&x, &y);
    event.xclient.message_type = XInternAtom(m_connection, "WM_PROTOCOLS", False);
    event.xclient.format = 32;
    // Asks the program to close its window itself, as window managers do, whereas DestroyWindow
    // removes it without asking.
    event.xclient.data.l[0] = long(XInternAtom(m_connection, "WM_DELETE_WINDOW", False));
    XSendEvent(m_connection, event.xclient.window, False, 0, &event);
    XSync(m_connection, False);
}

void VirtualDisplay::MoveWindow(int x, int y, int newLeft, int newTop) {
    XMoveWindow(m_connection, FindWindowAt(&x, &y), newLeft, newTop);
    XSync(m_connection, False);
}

void VirtualDisplay::ResizeWindow(int x, int y, int width, int height) {
    XResizeWindow(m_connection, FindWindowAt(&x, &y), unsigned(width), unsigned(height));
    XSync(m_connection, False);
}

void VirtualDisplay::DestroyWindow(int x, int y) {
    XDestroyWindow(m_connection, FindWindowAt(&x, &y));
    XSync(m_connection, False);
}
