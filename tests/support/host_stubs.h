// Replacements for the page and its window. They record the calls that they receive, and return the answers
// set by the test.
#pragma once

#include <cstring>
#include <functional>
#include <string>
#include <vector>

#include "core/engine_string.h"
#include "core/rect.h"
#include "core/status.h"
#include "entity/download_request.h"
#include "entity/page_host.h"

// Stands in for the host that the tested code calls, and turns calls into text that a test can
// compare. In the browser stub, a recorded call goes through one private method that appends the
// text and then runs a hook. Only afterwards is an answer field read, so the hook can still change
// the answer to the call it is handling. The viewer owner keeps a plain list without a hook, while
// the requester collects one string and runs a hook on each status.
class CZWebBrowserStub : public IZWebBrowser {
public:
    // The received calls, such as "ActivateEvents" or "RunScript(Go(1))".
    std::vector<std::string> calls;
    // Called within each recorded call, to act like a page.
    std::function<void(const std::string& call)> onCall = [](const std::string&) {};

    // The answers to calls.
    IZLoadHost* framework = nullptr;
    int loadedStatus = kZDone;
    int startStatus = kZDone;
    bool downloading = false;
    HWND window = nullptr;
    std::string address;  // the result of resolving "."

    int StartDownload(CZDownloadRequest* request) override { return Record("StartDownload"), startStatus; }
    void CancelDownload(CZDownloadRequest* request) override { Record("CancelDownload"); }
    int ReloadUniverse() override { return Record("ReloadUniverse"), 0; }
    void OnInitialDownload() override { Record("OnInitialDownload"); }
    // Progress and frame ticks leave no entry, so the list of calls doesn't depend on how often
    // they arrive.
    void OnDownloadProgress(CZDownloadRequest* request, float fraction) override {}
    void OnDataInFile(CZDownloadRequest* request, const char* path) override {
        Record("OnDataInFile(" + std::string(path) + ")");
    }
    void OnDownloadComplete(CZDownloadRequest* request, int status) override {
        Record("OnDownloadComplete(" + std::to_string(status) + ")");
    }
    bool IsDownloadInProgress() override { return downloading; }
    // Leaves no entry. "." gives the address set by the test; any other text comes back unchanged,
    // without being joined to that address.
    int ResolveURL(const char* relative, CZString* resolved) override {
        *resolved = strcmp(relative, ".") == 0 ? address.c_str() : relative;
        return kZDone;
    }
    void OnFrameTick() override {}
    int RunScript(const char* script) override {
        return Record("RunScript(" + std::string(script) + ")"), kZDone;
    }
    int OnUniverseLoaded() override { return Record("OnUniverseLoaded"), loadedStatus; }
    void StartClock() override { Record("StartClock"); }
    void ActivateEvents() override { Record("ActivateEvents"); }
    void ReleaseViewer() override { Record("ReleaseViewer"); }
    void StopClock() override { Record("StopClock"); }
    void ResetEvents() override { Record("ResetEvents"); }
    void ResetUniverse() override { Record("ResetUniverse"); }
    // Returns false at once and drops the function without calling it.
    bool WaitForCall(std::function<void()>) override { return false; }
    void TakeFocus(bool force) override { Record("TakeFocus"); }
    IZLoadHost* GetFramework() override { return framework; }
    HWND GetHostWindow() override { return window; }
    HINSTANCE GetResourceInstance() override { return nullptr; }
    // With "a.html", the entry is "OpenURL(new a.html)" for a new window and "OpenURL(a.html)"
    // otherwise.
    void OpenURL(const char* address, bool newWindow) override {
        Record((newWindow ? "OpenURL(new " : "OpenURL(") + std::string(address) + ")");
    }

private:
    // The entry is added before the hook runs, so the hook finds its own call at the end of the
    // list. Calls that the hook itself causes are listed after it.
    void Record(const std::string& call) {
        calls.push_back(call);
        onCall(call);
    }
};

class CZViewer3DOwnerStub : public IZViewer3DOwner {
public:
    std::vector<std::string> calls;
    CZRect clientRect;
    int cursorX = 0;
    int cursorY = 0;
    bool mouseInside = true;

    void SetMouseCapture(bool capture) override {
        calls.push_back(capture ? "SetMouseCapture" : "ReleaseMouseCapture");
    }
    void InvalidateRect(const CZRect* rect, bool redrawNow) override { calls.push_back("InvalidateRect"); }
    void GetClientRect(CZRect* rect) override { *rect = clientRect; }
    int GetCursorPos(int* x, int* y) override {
        *x = cursorX;
        *y = cursorY;
        return kZDone;
    }
    bool IsMouseInside() override { return mouseInside; }
};

// Records the reports of a download, such as "start file.png 3 ".
class CZDownloadRequesterStub : public IZDownloadRequester {
public:
    std::string log;
    std::function<void()> onStatus = [] {};

    void OnStart(float value) override { log += "start "; }
    void OnDataInMemory(const uint8_t* data, size_t size) override {}
    void OnDataInFile(const char* path) override { log += std::string(path) + " "; }
    // The status is logged before the hook runs, so a hook that reads the log finds it there.
    void OnStatus(int status) override {
        log += std::to_string(status) + " ";
        onStatus();
    }
    void GetAttachTarget(CZEntityAddr* target) override {}
    void OnAttached(CZObject* root) override {}
};
