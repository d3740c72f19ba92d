// The page host as the engine sees it, apart from what needs the page's site or window.
//
// It holds the control's properties until there is an engine to take them, makes the framework and the
// 3D viewer when the stream parser says that a scene is there, takes them down again, and keeps the list
// of downloads in progress. The control derives from it and supplies the rest.
//
// A script of the page can ask for a new scene, or for the end of the control, in the middle of a frame,
// an input event or a command. Such a wish waits until that has ended, and the control lives until then.
#pragma once

#include <memory>
#include <vector>

#include "core/color.h"
#include "core/engine_string.h"
#include "core/ref_counted.h"
#include "entity/download_request.h"
#include "entity/page_host.h"
#include "platform/com/types.h"

class CZFramework;
class CZViewer3D;
class CZWebIntegrationMgr;
class IZDownloader;

class CZWebBrowser : public IZWebBrowser, public IZViewer3DOwner, public virtual IUnknown {
public:
    CZWebBrowser(const CZWebBrowser&) = delete;
    CZWebBrowser& operator=(const CZWebBrowser&) = delete;

    // The page's methods: kZFailed while there is no scene. The answer texts are those of
    // CZWebIntegrationMgr.
    int ExecCmdBatch(const char* batch, char** answer, int* length);
    int GetWebParam(const char* name, char** answer, int* length);
    int SetWebParam(const char* name, const char* value);

    // IZWebBrowser
    void CancelDownload(CZDownloadRequest* request) override;
    int ReloadUniverse() override;  // at the end of a scene that loops
    void OnInitialDownload() override;
    void OnDownloadProgress(CZDownloadRequest* request, float fraction) override;
    void OnDataInFile(CZDownloadRequest* request, const char* path) override;
    void OnDownloadComplete(CZDownloadRequest* request, int status) override;
    bool IsDownloadInProgress() override { return !m_requests.empty(); }
    void OnFrameTick() override {}
    int OnUniverseLoaded() override;
    void StartClock() override;
    void ActivateEvents() override;
    void ReleaseViewer() override;
    void StopClock() override;
    void ResetEvents() override;
    void ResetUniverse() override;
    bool WaitForCall(void (*action)(void* context), void* context) override;
    IZLoadHost* GetFramework() override;

protected:
    CZWebBrowser();
    ~CZWebBrowser();

    // The viewer's place in the page.
    virtual int AttachViewerToWindow(CZViewer3D* viewer) = 0;
    virtual void DetachViewerFromWindow(CZViewer3D* viewer) = 0;
    // Whether the page has taken the control out, which happens when the engine is idle.
    virtual bool IsLeavingPage() const = 0;

    // Calls an operation of this object when the engine has returned from whatever it is doing, at once
    // when that is nothing. The object lives until then.
    using Operation = void (CZWebBrowser::*)();
    void RunWhenIdle(Operation operation);
    // For calls that can run code of the page.
    void LiveUntilIdle() { RunWhenIdle(&CZWebBrowser::DoNothing); }

    void DownloadUniverse();
    void RequestReload();  // a new scene in place of the old one
    void DestroyFramework();

    // Downloads in progress: at most one of them is a blocking one. Cancelled downloaders report nothing
    // any more. The downloader may be null.
    void AddActiveDownload(CZDownloadRequest* request, IZDownloader* downloader);
    void CancelAllDownloads();
    bool CanStartDownload() const;

    // Whether the label that a scene is loading is due; asking takes it.
    bool TakeLoaderTurn();
    void RepeatLoader() { m_loaderDue = true; }

    // Properties. Each setter answers false when it comes too late to matter.
    float GetTargetFrameRate() const { return m_targetFrameRate; }
    void SetTargetFrameRate(float rate);
    float GetRealFrameRate() const;
    CZColor GetBackgroundColor() const;
    void SetBackgroundColor(const CZColor& color);
    // The color that the page has set. Without one, a scene keeps its own.
    bool HasOwnBackground() const { return m_backgroundColorSet; }
    const CZColor& GetOwnBackground() const { return m_backgroundColor; }
    bool GetHardwareAccel() const;
    bool WantsHardwareAccel() const { return m_hardwareAccel; }
    bool SetHardwareAccel(bool on);
    int GetMinSamples() const { return m_minSamples; }
    bool SetMinSamples(int samples);
    int GetMaxSamples() const { return m_maxSamples; }
    bool SetMaxSamples(int samples);
    int GetCoreLoad() const;  // what the page has asked for; with a scene, what the ray tracer takes
    int GetWantedCoreLoad() const { return m_coreLoad; }
    void SetCoreLoad(int percent);
    static bool GetAllowGLSL();
    bool SetAllowGLSL(bool allow);
    bool GetParallelDownload() const { return m_parallelDownload; }
    void SetParallelDownload(bool on) { m_parallelDownload = on; }
    const CZString& GetSceneAddress() const { return m_sceneAddress; }
    void SetSceneAddress(const char* address) { m_sceneAddress = address; }

    CZFramework* GetEngine() const { return m_framework; }
    // Null until the scene can be shown.
    CZViewer3D* GetViewer() const { return m_viewer.get(); }
    bool IsPassive() const { return m_passive; }

private:
    using Request = CZRefPtr<CZDownloadRequest>;

    void CreateFramework();
    CZWebIntegrationMgr* GetWeb() const;  // there must be a framework
    int CreateViewer();
    void DoNothing() {}
    void ReloadNow();
    void PauseScene();
    void ContinueSceneWithoutSuccessor();
    void SetProgress(float fraction);
    // False when the request isn't in progress.
    bool RemoveDownload(const CZDownloadRequest* request, bool cancel);

    CZFramework* m_framework = nullptr;  // owned through the framework manager
    std::unique_ptr<CZViewer3D> m_viewer;
    std::vector<Request> m_requests;
    std::vector<IZDownloader*> m_downloaders;
    // A reload stops the scene until a new one takes its place. When none comes, the scene goes on.
    enum EScene {
        kSceneOn,         // no reload has touched it
        kSceneEnded,      // it has come to its end, and shall be loaded anew
        kSceneStands,     // stopped, and it was paused already
        kSceneHeld,       // stopped while it went on
        kSceneHeldAtEnd,  // stopped at its end: it goes on from its start
    };
    EScene m_scene = kSceneOn;
    bool m_reloadWanted = false;  // waits until the engine has returned from what it is doing
    float m_progress = 0;
    bool m_loaderDue = true;

    // Properties
    CZString m_sceneAddress;
    float m_targetFrameRate = 20;
    bool m_targetFrameRateSet = false;
    bool m_passive = false;
    CZColor m_backgroundColor = {0, 0, 0, 1};
    bool m_backgroundColorSet = false;
    bool m_hardwareAccel = false;
    int m_minSamples = 2;
    int m_maxSamples = 4;
    bool m_parallelDownload = true;
    int m_coreLoad = 100;
};
