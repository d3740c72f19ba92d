// The interfaces by which the engine reaches the page that holds it.
//
// IZWebBrowser is the page host as the framework, the stream parser and the downloads see it;
// IZViewer3DOwner is the window side of the 3D viewer. CZWebBrowser implements both, and the control
// supplies what needs the page's site or window. IZWebIntegration is the framework's own side of the
// page: its queue of downloads and the parameters that streams bring for pages.
#pragma once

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
    // Downloads. Starting answers kZBusy when the host takes no further download now.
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

    // What the stream parser announces at fixed points of a scene. Any answer of OnUniverseLoaded but
    // kZDone ends the parse; the framework may be gone after it.
    virtual int OnUniverseLoaded() = 0;
    virtual void StartClock() = 0;
    virtual void ActivateEvents() = 0;
    virtual void ReleaseViewer() = 0;
    virtual void StopClock() = 0;
    virtual void ResetEvents() = 0;
    // Makes the framework, or empties the one there is, for a new scene.
    virtual void ResetUniverse() = 0;
    // While the engine is in a tick, an input event or a page command, the scene can't be taken down. Then
    // this answers true, and the action runs once when that has ended.
    virtual bool WaitForCall(void (*action)(void* context), void* context) = 0;

    virtual void TakeFocus(bool force) = 0;
    // Null while there is none. CZFramework implements IZLoadHost.
    virtual IZLoadHost* GetFramework() = 0;
    virtual HWND GetHostWindow() = 0;
    virtual HINSTANCE GetResourceInstance() = 0;

    // Navigates to an address that is allowed to be opened.
    virtual void OpenURL(const char* address, bool newWindow) = 0;

protected:
    ~IZWebBrowser() = default;
};

class IZViewer3DOwner {
public:
    virtual void SetMouseCapture(bool capture) = 0;
    // Without a rectangle the whole view.
    virtual void InvalidateRect(const CZRect* rect, bool redrawNow) = 0;
    virtual void GetClientRect(CZRect* rect) = 0;
    virtual int GetCursorPos(int* x, int* y) = 0;
    virtual bool IsMouseInside() = 0;

protected:
    ~IZViewer3DOwner() = default;
};

// CZWebIntegrationMgr implements it and says more of each.
class IZWebIntegration {
public:
    virtual ~IZWebIntegration() = default;
    // The framework is going.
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
