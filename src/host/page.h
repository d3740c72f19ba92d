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

    // Creates the control, applies the settings and activates it.
    HRESULT Open();
    // The settings that the control didn't accept, one per line.
    const std::vector<std::string>& GetMistakes() const { return m_mistakes; }
    HRESULT Activate();  // the control then fills the page
    HRESULT Deactivate();
    // Takes the control out of the page.
    void Remove();
    // Takes the control out of the page. The last page also waits for the end of all downloads, and returns
    // false when some part of a control is still in use, for example when called from one of its scripts.
    bool Close();
    IOleObject* GetControl() const { return m_control.Get(); }
    bool IsClosedByUser() const { return m_closedByUser; }

    // Runs the page until its scene and all that belongs to it have arrived and are drawn. A traced picture
    // then gets the rest of the time to be finished.
    EZPageState Wait(double seconds);
    // Whether the time of the last Wait was enough for the whole picture.
    bool IsPictureFinished() const { return m_isPictureFinished; }
    // Whether there is anything to show, which may still be incomplete.
    bool HasScene();
    // Runs the page for that time. A program with its own loop passes 0 in each turn, which handles
    // everything that is due.
    void Run(double seconds);

    // Calls a method of the control by its name. answer receives the text that it returns. Texts are UTF-8.
    HRESULT Call(const char* method, const std::vector<std::string>& arguments, std::string* answer);
    HRESULT GetProperty(const char* name, std::string* value);
    HRESULT SetProperty(const char* name, const std::string& value);

    // Plays the user's mouse and keyboard. Points are in the page's window.
    void MoveMouse(int x, int y);
    void PressButton(int x, int y, EZPointerButton button, bool down);
    void TurnWheel(int x, int y, int notches);  // positive: away from the user
    void PressKey(int virtualKey, bool down);
    // Moves the control on the page.
    HRESULT SetPlace(const RECT& place);
    // The control's answer for a point: a HITRESULT.
    HRESULT HitTest(POINT point, DWORD* hit) const;

    // Saves the page's picture in the area of the control. Works without a display.
    bool SavePicture(const std::string& path);
    // Saves the picture that the control draws on request, as for printing the page.
    bool SaveDrawing(const std::string& path);
    void SetBackground(COLORREF color);

private:
    static LRESULT WindowProcedure(HWND window, UINT message, WPARAM wParam, LPARAM lParam);
    LRESULT OnMessage(UINT message, WPARAM wParam, LPARAM lParam);
    void Paint();
    HRESULT Invoke(const char* name, WORD kind, const std::vector<std::string>& arguments,
                   std::string* answer);
    bool WaitForRayTracer(double end);
    bool IsDownloading();
    // The window that shows the control: its own, or the page's.
    HWND GetControlWindow() const;

    const CZPageSettings m_settings;
    RECT m_place = {};  // of the control, in the window
    HWND m_window = nullptr;
    CZComPtr<IOleObject> m_control;
    COLORREF m_background = RGB(255, 255, 255);
    std::vector<std::string> m_mistakes;
    bool m_closedByUser = false;
    bool m_isPictureFinished = false;
    bool m_isOpen = false;
};
