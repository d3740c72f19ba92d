// The page host as the engine sees it, except for the parts that need the page's site or window.
//
// It holds the control's properties until there is an engine, creates the framework and the 3D viewer when
// the stream parser announces a scene, destroys them again, and lists the downloads in progress. The control
// derives from it and implements the rest.
//
// A script of the page can ask for a new scene, or destroy the control, in the middle of a frame, an input
// event or a command. Such requests wait until that has ended, and the control stays alive until then.
#pragma once

#include <functional>
#include <memory>
#include <optional>
#include <string>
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

    // The page's methods; kZFailed while there is no scene.
    int ExecCmdBatch(const char* batch, std::optional<std::string>* answer);
    int GetWebParam(const char* name, std::optional<std::string>* answer);
    int SetWebParam(const char* name, const char* value);

    // IZWebBrowser
    void CancelDownload(CZDownloadRequest* request) override;
    int ReloadUniverse() override;  // called at the end of a looping scene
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
    bool WaitForCall(std::function<void()> action) override;
    IZLoadHost* GetFramework() override;

protected:
    CZWebBrowser();
    ~CZWebBrowser();

    // Attach the viewer to its place in the page.
    virtual int AttachViewerToWindow(CZViewer3D* viewer) = 0;
    virtual void DetachViewerFromWindow(CZViewer3D* viewer) = 0;
    // Whether the page has asked to remove the control, which happens when the engine is idle.
    virtual bool IsLeavingPage() const = 0;

    // Calls an operation of this object as soon as the engine is idle, immediately if it is. The object stays
    // alive until then.
    using Operation = void (CZWebBrowser::*)();
    void RunWhenIdle(Operation operation);
    // Call this before running code of the page.
    void LiveUntilIdle() { RunWhenIdle(&CZWebBrowser::DoNothing); }

    void DownloadUniverse();
    void RequestReload();  // replaces the scene by a new one
    void DestroyFramework();

    // Downloads in progress, of which at most one is blocking. Cancelled downloaders report nothing more. The
    // downloader may be null.
    void AddActiveDownload(CZDownloadRequest* request, IZDownloader* downloader);
    void CancelAllDownloads();
    bool CanStartDownload() const;

    // Whether to show the label that a scene is loading. Resets the request.
    bool TakeLoaderTurn();
    void RepeatLoader() { m_loaderDue = true; }

    // Properties. Setters return false when it is too late for a change.
    float GetTargetFrameRate() const { return m_targetFrameRate; }
    void SetTargetFrameRate(float rate);
    float GetRealFrameRate() const;
    CZColor GetBackgroundColor() const;
    void SetBackgroundColor(const CZColor& color);
    // The color set by the page. Without one, the scene's own is used.
    bool HasOwnBackground() const { return m_backgroundColorSet; }
    const CZColor& GetOwnBackground() const { return m_backgroundColor; }
    bool GetHardwareAccel() const;
    bool WantsHardwareAccel() const { return m_hardwareAccel; }
    bool SetHardwareAccel(bool on);
    int GetMinSamples() const { return m_minSamples; }
    bool SetMinSamples(int samples);
    int GetMaxSamples() const { return m_maxSamples; }
    bool SetMaxSamples(int samples);
    int GetCoreLoad() const;  // the requested load or, with a scene, the ray tracer's actual one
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
    CZWebIntegrationMgr* GetWeb() const;  // only valid with a framework
    int CreateViewer();
    void DoNothing() {}
    void ReloadNow();
    void PauseScene();
    void ContinueSceneWithoutSuccessor();
    void SetProgress(float fraction);
    void CheckCamera(const CZDownloadRequest& scene);
    // Returns false when the request isn't in progress.
    bool RemoveDownload(const CZDownloadRequest* request, bool cancel);

    CZFramework* m_framework = nullptr;  // owned through the framework manager
    std::unique_ptr<CZViewer3D> m_viewer;
    std::vector<Request> m_requests;
    std::vector<IZDownloader*> m_downloaders;
    // A reload pauses the scene until the new one replaces it. If none comes, the scene continues.
    enum EScene {
        kSceneOn,         // not affected by a reload
        kSceneEnded,      // has reached its end and will be reloaded
        kSceneStands,     // stopped, but was already paused
        kSceneHeld,       // stopped while running
        kSceneHeldAtEnd,  // stopped at its end; would continue from its start
    };
    EScene m_scene = kSceneOn;
    bool m_reloadWanted = false;  // pending until the engine is idle
    std::string m_emptyScene;     // the address of the present scene, if it has no camera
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
