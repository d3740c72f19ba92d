// A screen for tests that have to see windows: an X server of its own, without
// a monitor, that ends with the object.
#pragma once

#include <cstdint>
#include <string>
#include <sys/types.h>
#include <vector>

class VirtualDisplay {
public:
    // Starts the server and makes it the display of this process.
    VirtualDisplay(int width, int height, int depth = 24);
    ~VirtualDisplay();
    VirtualDisplay(const VirtualDisplay&) = delete;

    // False when the server couldn't be started; nothing else works then.
    bool IsRunning() const { return m_connection != nullptr; }

    // What is on the screen, top row first: 0xRRGGBB for each pixel at the usual depth.
    std::vector<uint32_t> TakeScreenshot();

    // The user's hand. Buttons count from 1; 4 and 5 turn the wheel. Keys are
    // named as in "a", "Left" or "Control_L" and go to the window at that point.
    void MovePointer(int x, int y);
    void PressButton(int x, int y, int button, bool down);
    void PressKey(int x, int y, const char* name, bool down);
    // The program to which the window at that point says it belongs.
    std::string GetProgramAt(int x, int y);
    // Closes, moves or resizes the window at that point, as a window manager would.
    void CloseWindow(int x, int y);
    void MoveWindow(int x, int y, int newLeft, int newTop);
    void ResizeWindow(int x, int y, int width, int height);
    // Takes it away at once.
    void DestroyWindow(int x, int y);

private:
    unsigned long FindWindowAt(int* x, int* y);

    int m_width;
    int m_height;
    pid_t m_server = 0;
    struct _XDisplay* m_connection = nullptr;
    std::string m_previousDisplay;
};
