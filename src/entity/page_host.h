// The interfaces by which the engine reaches the page that holds it.
//
// IZWebBrowser is the page host as the framework, the stream parser and the downloads see it;
// IZViewer3DOwner is the window side of the 3D viewer. CZWebBrowser implements both, and the control
// supplies what needs the page's site or window. IZWebIntegration is the framework's own side of the
// page: its queue of downloads and the parameters that streams bring for pages.
#pragma once

#include <functional>

#include "platform/types.h"

class CZDataMap;
class CZDownloadRequest;
class CZIStream;
class CZOStream;
struct CZRect;
class CZString;
class IZDownloadRequester;
class IZLoadHost;
class IZUniverseMgr;
enum EZReaderMode : int;

class IZWebBrowser {
public:
    // Downloads. Starting one returns kZBusy when the host can't take another now.
    virtual int StartDownload(CZDownloadRequest* request) = 0;
    virtual void CancelDownload(CZDownloadRequest* request) = 0;
    virtual int ReloadUniverse() = 0;
    virtual void OnInitialDownload() = 0;
    virtual void OnDownloadProgress(CZDownloadRequest* request, float fraction) = 0;
    virtual void OnDataInFile(CZDownloadRequest* request, const char* path) = 0;
    virtual void OnDownloadComplete(CZDownloadRequest* request, int status) = 0;
    virtual bool IsDownloadInProgress() = 0;

    virtual int ResolveURL(const char* address, CZString* resolved) = 0;
    virtual void OnFrameTick() = 0;
    virtual int RunScript(const char* script) = 0;

    // Notifications from the stream parser. Unless OnUniverseLoaded returns kZDone, parsing ends; the
    // framework may be destroyed by then.
    virtual int OnUniverseLoaded() = 0;
    virtual void StartClock() = 0;
    virtual void ActivateEvents() = 0;
    virtual void ReleaseViewer() = 0;
    virtual void StopClock() = 0;
    virtual void ResetEvents() = 0;
    // Creates the framework, or clears the existing one, for a new scene.
    virtual void ResetUniverse() = 0;
    // The scene can't be closed while the engine is in a tick, an input event or a page command. In that case
    // this returns true, and runs the action once when the call has ended.
    virtual bool WaitForCall(std::function<void()> action) = 0;

    virtual void TakeFocus(bool force) = 0;
    // Null when there is none. CZFramework implements IZLoadHost.
    virtual IZLoadHost* GetFramework() = 0;
    virtual HWND GetHostWindow() = 0;
    virtual HINSTANCE GetResourceInstance() = 0;

    // Opens a page. The framework has already checked that its address is allowed.
    virtual void OpenURL(const char* address, bool newWindow) = 0;

protected:
    ~IZWebBrowser() = default;
};

class IZViewer3DOwner {
public:
    virtual void SetMouseCapture(bool capture) = 0;
    // Without a rectangle, the whole view is redrawn.
    virtual void InvalidateRect(const CZRect* rect, bool redrawNow) = 0;
    virtual void GetClientRect(CZRect* rect) = 0;
    virtual int GetCursorPos(int* x, int* y) = 0;
    virtual bool IsMouseInside() = 0;

protected:
    ~IZViewer3DOwner() = default;
};

// Implemented and documented by CZWebIntegrationMgr.
class IZWebIntegration {
public:
    virtual ~IZWebIntegration() = default;
    // Called when the framework is about to be destroyed.
    virtual void Detach() = 0;

    virtual IZWebBrowser* GetHost() const = 0;  // null without a page
    virtual int RunScript(const char* script) = 0;
    virtual void RequestFocus(bool force) = 0;

    virtual int RequestStreamDownload(const char* address, int parentMoid, EZReaderMode mode,
                                      IZDownloadRequester* requester) = 0;
    virtual int RequestDownload(const char* address, int kind, bool blocking,
                                IZDownloadRequester* requester) = 0;
    virtual bool ProcessDownloadQueue() = 0;
    virtual bool IsDownloadInProgress() const = 0;
    virtual int CancelDownloadsOf(IZDownloadRequester* requester) = 0;
    virtual int DetachRequester(IZDownloadRequester* requester) = 0;

    virtual int GetGroupCount() const = 0;
    virtual void PruneWebParams() = 0;
    virtual bool MayShowAgain(const CZDataMap* picture) const = 0;
    virtual void ClearWebParams() = 0;
    virtual int ReadState(CZIStream& stream, IZUniverseMgr* framework, int loadMode,
                          CZDownloadRequest* request) = 0;
    virtual int WriteState(CZOStream& stream, IZUniverseMgr* framework) = 0;
};
