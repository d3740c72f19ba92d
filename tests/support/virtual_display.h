// A screen for tests that show windows: a separate X server without a monitor, which ends with the object.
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

    // False when the server couldn't be started. The other functions must not be called then.
    bool IsRunning() const { return m_connection != nullptr; }

    // The pixels of the screen, top row first, as 0xRRGGBB at a depth of 24 bits.
    std::vector<uint32_t> TakeScreenshot();

    // Play the user's mouse and keyboard. Buttons count from 1; 4 and 5 turn the wheel. Keys have names like
    // "a", "Left" or "Control_L", and are sent to the window at the given point.
    void MovePointer(int x, int y);
    void PressButton(int x, int y, int button, bool down);
    void PressKey(int x, int y, const char* name, bool down);
    // The name of the program to which the window at the given point belongs.
    std::string GetProgramAt(int x, int y);
    // Close, move or resize the window at the given point, like a window manager.
    void CloseWindow(int x, int y);
    void MoveWindow(int x, int y, int newLeft, int newTop);
    void ResizeWindow(int x, int y, int width, int height);
    // Destroys the window without asking its program.
    void DestroyWindow(int x, int y);

private:
    unsigned long FindWindowAt(int* x, int* y);

    int m_width;
    int m_height;
    pid_t m_server = 0;
    struct _XDisplay* m_connection = nullptr;
    std::string m_previousDisplay;
};
