/*
 * Runs a scene in the page from its first stream event to its removal, and brings the old one back
 * if its replacement doesn't come. The stream parser calls ResetUniverse, which provides the
 * framework, before OnUniverseLoaded, which needs it to make the viewer. A reload runs from
 * RequestReload to ReloadNow, which pauses the scene, cancels the downloads and fetches the
 * address again. m_scene remembers how to continue, and ContinueSceneWithoutSuccessor acts on it
 * once no new scene is expected. A CallScope marks the time in which operations passed to
 * RunWhenIdle have to wait.
 */
#include "webhost/web_browser.h"

#include <algorithm>
#include <cstdlib>
#include <ctime>
#include <optional>
#include <utility>

#include "behavior/event_dispatcher.h"
#include "behavior/input_sensors.h"
#include "core/failure_report.h"
#include "core/random.h"
#include "core/status.h"
#include "core/time_stamp.h"
#include "entity/camera_options.h"
#include "entity/clock.h"
#include "entity/media_url.h"
#include "framework/framework.h"
#include "framework/framework_mgr.h"
#include "framework/viewer3d.h"
#include "framework/viewer_set.h"
#include "persist/stream_downloader.h"
#include "scene/universe.h"
#include "webhost/web_integration_mgr.h"

CZWebBrowser::CZWebBrowser() {
    ZSeedRand(unsigned(time(nullptr)));
}

// Defined here, where CZViewer3D is complete, because the header only declares it and m_viewer has
// to delete it. m_framework is a plain pointer that isn't released here; DestroyFramework does
// that.
CZWebBrowser::~CZWebBrowser() = default;

CZWebIntegrationMgr* CZWebBrowser::GetWeb() const {
    return CZWebIntegrationMgr::Get(m_framework);
}

IZLoadHost* CZWebBrowser::GetFramework() {
    return m_framework;
}

// Each waiting operation holds its own reference and gives it back in the same closure. Release
// comes last because it may delete the object.
void CZWebBrowser::RunWhenIdle(Operation operation) {
    AddRef();
    const auto run = [this, operation] {
        (this->*operation)();
        Release();
    };
    if (m_framework)
        m_framework->RunAfterCall(run);
    else
        run();
}

bool CZWebBrowser::WaitForCall(std::function<void()> action) {
    if (!m_framework || !m_framework->IsInCall()) return false;
    m_framework->RunAfterCall(std::move(action));
    return true;
}

// ---- The page's methods

int CZWebBrowser::ExecCmdBatch(const char* batch, std::optional<std::string>* answer) {
    if (!m_framework) return kZFailed;
    // The result is computed before the scope ends, so a command that asks to destroy the control
    // still finishes with the framework in place.
    const CZFramework::CallScope call(m_framework);
    return GetWeb()->ExecCmdBatch(batch, answer);
}

int CZWebBrowser::GetWebParam(const char* name, std::optional<std::string>* answer) {
    if (!m_framework) return kZFailed;
    const CZFramework::CallScope call(m_framework);
    return GetWeb()->GetWebParam(name, answer);
}

int CZWebBrowser::SetWebParam(const char* name, const char* value) {
    if (!m_framework || !name || !value) return kZFailed;
    const CZFramework::CallScope call(m_framework);
    return GetWeb()->SetWebParam(name, value);
}

// ---- Notifications from the stream parser

void CZWebBrowser::ResetUniverse() {
    if (!m_framework) {
        CreateFramework();
        return;
    }
    // Ending events can call page functions, which may ask to destroy the control.
    const CZFramework::CallScope call(m_framework);
    // The new scene owes nothing to a reload of the old one. When its request completes,
    // ContinueSceneWithoutSuccessor finds kSceneOn and leaves the new clock alone.
    m_scene = kSceneOn;
    ResetEvents();
    StopClock();
    ReleaseViewer();
    if (m_framework->GetUniverse()->GetWorldCount() > 0) m_framework->DeleteWorld(0);
}

void CZWebBrowser::CreateFramework() {
    m_framework = CZFrameworkMgr::Get()->CreateFramework(false, m_passive, GetHostWindow());
    CZWebIntegrationMgr* manager = CZWebIntegrationMgr::Create(m_framework);
    m_framework->Init(GetResourceInstance(), nullptr, nullptr, nullptr);
    manager->AttachHost(this);
    manager->GetDownloads().SetParallelDownloads(m_parallelDownload);
    if (m_coreLoad != 100) m_framework->SetCoreLoad(m_coreLoad);
}

int CZWebBrowser::OnUniverseLoaded() {
    CZClock* clock = m_framework->GetClock();
    clock->SetTime(ZRoundToTenth(clock->GetStart()));
    clock->Halt();

    const int status = CreateViewer();
    // The framework can't go at once, as the caller may be inside one of its calls. Until then
    // m_viewer is null, which the property methods check for.
    if (ZFailed(status)) RunWhenIdle(&CZWebBrowser::DestroyFramework);
    return status;
}

int CZWebBrowser::CreateViewer() {
    auto viewer = std::make_unique<CZViewer3D>();
    viewer->Init(false, m_framework);
    CZViewerSet* viewers = m_framework->GetViewerSet();
    if (!viewer->GetCamera()) viewers->ShowFirstCamera(viewer.get());
    const int status = AttachViewerToWindow(viewer.get());
    if (ZFailed(status)) {
        viewer->Release();
        return status;
    }

    m_viewer = std::move(viewer);
    m_framework->AddViewer(m_viewer.get());
    m_viewer->ClearDisplayFlags(kZDisplayClipBox);
    m_viewer->EnableClipBox();
    if (m_backgroundColorSet) m_viewer->SetBackgroundColor(m_backgroundColor);
    // The period is the inverse of the rate: 25 frames per second give 0.04. SetTargetFrameRate
    // keeps the rate at 0.01 or more, so this never divides by zero.
    if (m_targetFrameRateSet) m_viewer->SetFramePeriod(1 / m_targetFrameRate);
    viewers->SetActiveViewer(m_viewer.get());
    if (!m_viewer->GetCamera()) InvalidateRect(nullptr, false);  // no frame will repaint it
    return status;
}

void CZWebBrowser::ActivateEvents() {
    const CZFramework::CallScope call(m_framework);
    m_framework->GetEventDispatcher()->Activate();
}

void CZWebBrowser::StartClock() {
    m_framework->StartClock();
}

void CZWebBrowser::OnInitialDownload() {
    if (!m_framework) return;
    const CZFramework::CallScope call(m_framework);
    m_framework->GetEventDispatcher()->NotifyBrowserEvent(kZOnInitialDownload);
}

// ---- Closing a scene

void CZWebBrowser::ResetEvents() {
    m_framework->GetEventDispatcher()->Reset();
}

void CZWebBrowser::StopClock() {
    m_framework->StopClock();
}

void CZWebBrowser::ReleaseViewer() {
    if (!m_viewer) return;
    CZViewerSet* viewers = m_framework->GetViewerSet();
    if (viewers->GetActiveViewer() == m_viewer.get()) viewers->SetActiveViewer(nullptr);
    m_framework->RemoveViewer(m_viewer.get());
    DetachViewerFromWindow(m_viewer.get());
    m_viewer->Release();
    m_viewer.reset();
}

void CZWebBrowser::DestroyFramework() {
    if (!m_framework) return;
    GetWeb()->DetachHost();
    m_scene = kSceneOn;
    ReleaseViewer();
    m_framework->Shutdown();
    // The member is null before ReleaseFramework starts, so calls arriving during the release find
    // no framework, and a second queued DestroyFramework returns at its first line.
    CZFrameworkMgr::Get()->ReleaseFramework(std::exchange(m_framework, nullptr));
}

int CZWebBrowser::ReloadUniverse() {
    // This must come before the request, which may run ReloadNow at once. PauseScene then turns
    // the state into kSceneHeldAtEnd.
    if (m_sceneAddress.HasText()) m_scene = kSceneEnded;
    RequestReload();
    return 0;
}

void CZWebBrowser::RequestReload() {
    if (!m_sceneAddress.HasText()) return;
    // Several requests in one call queue several ReloadNow calls, but the first clears the flag
    // and the others return. CancelAllDownloads clears it too and so drops a waiting reload.
    m_reloadWanted = true;
    RunWhenIdle(&CZWebBrowser::ReloadNow);
}

void CZWebBrowser::ReloadNow() {
    // The control may have been removed from the page meanwhile.
    if (!std::exchange(m_reloadWanted, false)) return;

    // Ending events and downloads can call page functions. Their effects on the control wait for the end of
    // this call.
    std::optional<CZFramework::CallScope> call;
    if (m_framework) {
        call.emplace(m_framework);
        PauseScene();
    }
    CancelAllDownloads();
    // CancelAllDownloads clears the flag before it notifies anyone. If it is set again here, a
    // page function has asked for another reload meanwhile. That one will fetch the scene, which
    // stays paused until then.
    if (m_reloadWanted || IsLeavingPage()) return;
    DownloadUniverse();
    ContinueSceneWithoutSuccessor();
}

// Pauses the old scene until the new one replaces it.
void CZWebBrowser::PauseScene() {
    // Only the first pause looks at the clock. If a second reload comes while the state is
    // kSceneHeld, the clock is already stopped, and looking again would take the scene for one
    // that had been paused before.
    if (m_scene == kSceneOn) m_scene = m_framework->GetClock()->IsPaused() ? kSceneStands : kSceneHeld;
    if (m_scene == kSceneEnded) m_scene = kSceneHeldAtEnd;
    StopClock();
    m_framework->GetEventDispatcher()->Pause();
}

// If no new scene is coming, the old one continues.
void CZWebBrowser::ContinueSceneWithoutSuccessor() {
    const bool isSuccessorOnItsWay =
        m_reloadWanted || std::any_of(m_requests.begin(), m_requests.end(), [](const Request& request) {
            return request->GetReaderMode() == kZReaderModeReplace;
        });
    if (!m_framework || m_scene == kSceneOn || isSuccessorOnItsWay || IsLeavingPage()) return;

    // Restart a scene that has reached its end: it would request the reload again in every tick.
    CZClock* clock = m_framework->GetClock();
    // The state is reset first, so a scene is continued only once. kSceneStands keeps its clock
    // stopped and just gets its events back; kSceneHeld runs on from where it was.
    const EScene scene = std::exchange(m_scene, kSceneOn);
    if (scene == kSceneHeldAtEnd) clock->SetTime(clock->GetStart());
    if (scene != kSceneStands) StartClock();
    m_framework->GetEventDispatcher()->Continue();
}

// ---- Downloads

void CZWebBrowser::DownloadUniverse() {
    const Request request = ZMakeRef<CZDownloadRequest>();
    request->Setup(m_sceneAddress.c_str(), kZMediaSceneStream, false, kZReaderModeReplace, m_passive, 0,
                   nullptr, nullptr, nullptr, -1);
    StartDownload(request.Get());
}

bool CZWebBrowser::CanStartDownload() const {
    const bool isBlocked = std::any_of(m_requests.begin(), m_requests.end(),
                                       [](const Request& request) { return request->IsViaCache(); });
    // Before there is a framework, parallel downloads count as allowed. With them off, one listed
    // request is enough to refuse the next.
    const bool allowsSeveral = !m_framework || GetWeb()->GetDownloads().GetParallelDownloads();
    return !isBlocked && (allowsSeveral || m_requests.empty());
}

void CZWebBrowser::AddActiveDownload(CZDownloadRequest* request, IZDownloader* downloader) {
    if (std::find(m_requests.begin(), m_requests.end(), request) == m_requests.end())
        m_requests.push_back(Request::Share(request));
    if (downloader) m_downloaders.push_back(downloader);
}

bool CZWebBrowser::RemoveDownload(const CZDownloadRequest* request, bool cancel) {
    const auto downloader = std::find_if(m_downloaders.begin(), m_downloaders.end(),
                                         [request](auto* other) { return other->GetRequest() == request; });
    if (downloader != m_downloaders.end()) {
        if (cancel) (*downloader)->Cancel(true);
        m_downloaders.erase(downloader);
    }
    return std::erase(m_requests, request) > 0;
}

void CZWebBrowser::OnDownloadProgress(CZDownloadRequest* request, float fraction) {
    SetProgress(fraction);
    if (!m_framework) return;
    const CZFramework::CallScope call(m_framework);
    GetWeb()->GetDownloads().OnRequestStart(request, fraction);
}

void CZWebBrowser::OnDataInFile(CZDownloadRequest* request, const char* path) {
    SetProgress(1);
    if (!m_framework) return;
    const CZFramework::CallScope call(m_framework);
    GetWeb()->GetDownloads().OnRequestDataInFile(request, path);
}

void CZWebBrowser::OnDownloadComplete(CZDownloadRequest* request, int status) {
    SetProgress(1);
    // RemoveDownload drops the list's reference; this one keeps the request alive for the lines
    // below.
    const Request finished = Request::Share(request);
    if (!RemoveDownload(request, false) || !m_framework) return;

    const CZFramework::CallScope call(m_framework);
    if (status == kZRequestDone && request->GetReaderMode() == kZReaderModeReplace) CheckCamera(*request);
    GetWeb()->GetDownloads().OnRequestFinished(request, status);
    // The request has left the list by now, so it no longer counts as a successor. If it failed
    // before ResetUniverse ran, the paused scene resumes here.
    ContinueSceneWithoutSuccessor();
    if (status == kZRequestDone && !request->IsToRequesters())
        m_framework->GetEventDispatcher()->NotifyBrowserEvent(kZOnFinalDownload);
}

// Reports a scene that can't be seen. Scenes that start over are loaded again, but reported only once.
void CZWebBrowser::CheckCamera(const CZDownloadRequest& scene) {
    // For an empty scene A loaded twice, the first call stores A and reports it, and the second
    // finds it unchanged. A scene with a camera stores an empty text, so A would be reported again
    // after it.
    const bool isEmpty = m_viewer && !m_viewer->GetCamera();
    const std::string address = isEmpty ? scene.GetURL().c_str() : "";
    if (std::exchange(m_emptyScene, address) != address && isEmpty)
        ZReportFailure(address + " has no camera; there is nothing to show", true);
}

void CZWebBrowser::CancelDownload(CZDownloadRequest* request) {
    RemoveDownload(request, true);
    ContinueSceneWithoutSuccessor();
}

void CZWebBrowser::CancelAllDownloads() {
    m_reloadWanted = false;
    for (IZDownloader* downloader : std::exchange(m_downloaders, {})) downloader->Cancel(true);
    // Taken out of the member first, so a page function called by the notifications below sees no
    // download in progress and can add new ones.
    const std::vector<Request> requests = std::exchange(m_requests, {});
    if (!m_framework) return;

    const CZFramework::CallScope call(m_framework);
    CZDownloadQueue& queue = GetWeb()->GetDownloads();
    for (size_t i = requests.size(); i-- > 0;) queue.OnRequestFinished(requests[i].Get(), kZRequestCancelled);
    queue.Cancel();
}

void CZWebBrowser::SetProgress(float fraction) {
    // A smaller value means that another download has begun.
    m_loaderDue = fraction < m_progress;
    m_progress = fraction;
    if (!m_viewer) {
        InvalidateRect(nullptr, false);
        return;
    }
    m_viewer->SetLoadingFraction(fraction);
    if (fraction >= 1) m_viewer->ClearDisplayFlags(kZDisplayLoading);
}

bool CZWebBrowser::TakeLoaderTurn() {
    const bool isDue = m_loaderDue && !m_sceneAddress.Find("Loader");
    if (isDue) m_loaderDue = false;
    return isDue;
}
