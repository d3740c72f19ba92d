// A page with the control on it, in a window that need not be on any screen.
//
//     CZPage page(settings);
//     if (SUCCEEDED(page.Open()) && page.Wait(30) == kZPageLoaded) page.SavePicture("view.png");
//
// It drives the control as scripts of a page would, through its interfaces alone.
#pragma once

#include <string>
#include <vector>

#include "host/browser.h"
#include "platform/com/control_interfaces.h"
#include "platform/display.h"

struct CZPageSettings {
    int width = 640;
    int height = 480;
    CZPageParams values;
    CZBrowserSettings browser;
};

enum EZPageState { kZPageLoaded, kZPageFailed, kZPageTimeout };

class CZPage {
public:
    explicit CZPage(const CZPageSettings& settings);
    CZPage(const CZPage&) = delete;
    CZPage& operator=(const CZPage&) = delete;
    ~CZPage();

    // Makes the control, gives it its settings and activates it.
    HRESULT Open();
    // What the control made nothing of among them, a line each.
    const std::vector<std::string>& GetMistakes() const { return m_mistakes; }
    HRESULT Activate();  // where it fills the page
    HRESULT Deactivate();
    // Takes the control out of the page.
    void Remove();
    // The same. The last page that is closed also waits for the end of all downloads. False when something of
    // a control is still in use then, as in the middle of a call from it, such as a script.
    bool Close();
    IOleObject* GetControl() const { return m_control.Get(); }
    bool IsClosedByUser() const { return m_closedByUser; }

    // Runs the page until its scene and all that belongs to it have arrived and are drawn.
    EZPageState Wait(double seconds);
    // Runs it for that time. A program with a loop of its own passes 0 in each turn: that does what is due.
    void Run(double seconds);

    // Calls a method of the control by its name. answer receives the text that it answers. Texts are UTF-8.
    HRESULT Call(const char* method, const std::vector<std::string>& arguments, std::string* answer);
    HRESULT GetProperty(const char* name, std::string* value);
    HRESULT SetProperty(const char* name, const std::string& value);

    // What a user does with the mouse and the keyboard. Points are in the page's window.
    void MoveMouse(int x, int y);
    void PressButton(int x, int y, EZPointerButton button, bool down);
    void TurnWheel(int x, int y, int notches);  // away from the user
    void PressKey(int virtualKey, bool down);
    // Moves the control on the page.
    HRESULT SetPlace(const RECT& place);
    // What the control says of a point: a HITRESULT.
    HRESULT HitTest(POINT point, DWORD* hit) const;

    // What stands on the page where the control is. Works without a display.
    bool SavePicture(const std::string& path);
    // What the control draws when it is asked for a picture, as for a print of the page.
    bool SaveDrawing(const std::string& path);
    void SetBackground(COLORREF color);

private:
    static LRESULT WindowProcedure(HWND window, UINT message, WPARAM wParam, LPARAM lParam);
    LRESULT OnMessage(UINT message, WPARAM wParam, LPARAM lParam);
    void Paint();
    HRESULT Invoke(const char* name, WORD kind, const std::vector<std::string>& arguments,
                   std::string* answer);
    void WaitForRayTracer(double end);
    bool IsDownloading();
    bool HasScene();
    // The window that shows the control: its own, or the page's.
    HWND GetControlWindow() const;

    const CZPageSettings m_settings;
    RECT m_place = {};  // of the control, in the window
    HWND m_window = nullptr;
    CZComPtr<IOleObject> m_control;
    COLORREF m_background = RGB(255, 255, 255);
    std::vector<std::string> m_mistakes;
    bool m_closedByUser = false;
    bool m_isOpen = false;
};
