// The downloads that a scene or the page asks for.
//
// Every request waits in the queue until a tick hands it to the page host, the one of the highest
// priority first and the oldest among equals. It stays queued until the host reports its end.
#include "entity/media_url.h"
#include "entity/page_host.h"
#include "entity/universe_mgr.h"
#include "framework/threading_settings.h"
#include "webhost/web_integration_mgr.h"

#include <algorithm>

// A page can ask for thousands of pictures, so lengths are compared before texts.
static bool IsSameAddress(const CZString& a, const CZString& b) {
    return a.GetLength() == b.GetLength() && a.EqualsText(b.c_str());
}

// Without a frame loop nobody would start what waits.
static bool IsPassive(IZUniverseMgr* framework) {
    return framework->GetThreadingSettings()->passive;
}

// ---- Requests

int CZWebIntegrationMgr::RequestStreamDownload(const char* address, int parentMoid, EZReaderMode mode,
                                               int option, IZDownloadRequester* requester,
                                               IZUniverseMgr* framework) {
    if (!m_host || !ZIsValidMediaUrl(address, kZMediaSceneStream)) return kZFailed;
    const bool atOnce = IsPassive(framework) && mode != kZReaderModeReplace;
    Request request = ZMakeRef<CZDownloadRequest>();
    request->Setup(address, kZMediaSceneStream, false, mode, atOnce, m_pageDownloads.priority,
                   m_pageDownloads.successCallback.c_str(), m_pageDownloads.errorCallback.c_str(), requester,
                   parentMoid);
    InsertRequest(std::move(request));
    if (atOnce) ProcessDownloadQueue();
    return kZDone;
}

int CZWebIntegrationMgr::RequestDownload(const char* address, int kind, bool blocking,
                                         IZDownloadRequester* requester, IZUniverseMgr* framework) {
    if (!m_host || !ZIsValidMediaUrl(address, kind)) return kZFailed;
    CZString wanted = address;
    wanted.Trim();
    const auto waiting = std::find_if(m_queue.begin(), m_queue.end(), [&wanted](const Request& request) {
        return request->IsToRequesters() && request->GetState() == kZRequestQueued &&
               IsSameAddress(request->GetURL(), wanted);
    });
    if (waiting != m_queue.end()) {
        (*waiting)->AddRequester(requester);
    } else {
        Request request = ZMakeRef<CZDownloadRequest>();
        request->Setup(wanted.c_str(), kind, true, kZReaderModeNone, blocking || IsPassive(framework),
                       m_pageDownloads.priority, m_pageDownloads.successCallback.c_str(),
                       m_pageDownloads.errorCallback.c_str(), requester, -1);
        InsertRequest(std::move(request));
    }
    if (IsPassive(framework)) ProcessDownloadQueue();
    return kZDone;
}

void CZWebIntegrationMgr::InsertRequest(Request request) {
    const auto place = std::lower_bound(
        m_queue.begin(), m_queue.end(), request->GetPriority(),
        [](const Request& queued, int priority) { return queued->GetPriority() < priority; });
    m_queue.insert(place, std::move(request));
    m_hasQueued = true;
}

bool CZWebIntegrationMgr::RemoveRequest(const CZDownloadRequest* request) {
    std::erase(m_started, request);
    return std::erase(m_queue, request) > 0;
}

// ---- Starting them

bool CZWebIntegrationMgr::ProcessDownloadQueue() {
    if (m_host) m_host->OnFrameTick();
    if (m_processing || m_pageDownloads.isHeld || !m_host) return HasWaitingRequest();
    TellWhenEmpty();  // a request may have been withdrawn

    // A download can end within its start, and a page that then asks for the next one, or for the same
    // again, has to wait for the next tick: a pass must come to an end.
    int lastSerialId = -1;
    for (const Request& request : m_queue) lastSerialId = std::max(lastSerialId, request->GetSerialId());

    m_processing = true;
    bool startedAny = false;
    while (m_host) {
        const Request request = Request::Share(NextRequestToStart(lastSerialId));
        if (!request) break;
        request->SetStatus(kZRequestStarted);
        m_started.push_back(request.Get());
        const int status = m_host->StartDownload(request.Get());
        if (status == kZBusy) {
            // The host takes no further one now.
            request->SetStatus(kZRequestQueued);
            std::erase(m_started, request.Get());
            break;
        }
        startedAny |= !ZFailed(status);
        // Nobody reports the end of a download that never began.
        if (ZFailed(status)) OnRequestFinished(request.Get(), kZRequestFailed);
    }
    m_processing = false;
    return startedAny || HasWaitingRequest();
}

// An address that is being fetched waits until that has ended.
CZDownloadRequest* CZWebIntegrationMgr::NextRequestToStart(int lastSerialId) const {
    for (size_t i = m_queue.size(); i-- > 0;) {
        CZDownloadRequest* request = m_queue[i].Get();
        if (request->GetState() != kZRequestQueued || request->GetSerialId() > lastSerialId) continue;
        const bool isInFlight = std::any_of(m_started.begin(), m_started.end(), [request](auto* started) {
            return IsSameAddress(started->GetURL(), request->GetURL());
        });
        if (!isInFlight) return request;
    }
    return nullptr;
}

bool CZWebIntegrationMgr::HasWaitingRequest() const {
    return m_queue.size() > m_started.size();
}

bool CZWebIntegrationMgr::IsDownloadInProgress() const {
    return (m_host && m_host->IsDownloadInProgress()) || HasWaitingRequest();
}

// ---- Their course and end

bool CZWebIntegrationMgr::IsQueued(const CZDownloadRequest* request) const {
    return std::find(m_queue.begin(), m_queue.end(), request) != m_queue.end();
}

int CZWebIntegrationMgr::OnRequestStart(CZDownloadRequest* request, float fraction) {
    if (!IsQueued(request)) return kZFailed;
    request->NotifyStart(fraction);
    return 0;
}

void CZWebIntegrationMgr::OnRequestDataInFile(CZDownloadRequest* request, const char* path) {
    if (request->IsToRequesters() && *path && IsQueued(request)) request->NotifyDataInFile(path);
}

void CZWebIntegrationMgr::OnRequestFinished(CZDownloadRequest* request, int status) {
    const Request finished = Request::Share(request);
    if (!RemoveRequest(request)) return;
    if (request->GetMediaKind() == kZMediaSceneStream && request->GetRootMoid() >= 0 &&
        request->GetParentMoid() >= 0)
        AttachLoadedRoot(request->GetRootMoid(), request->GetParentMoid());
    request->NotifyComplete(status);
    TellEnd(finished, status);
}

void CZWebIntegrationMgr::CancelRequest(CZDownloadRequest* request) {
    const Request alive = Request::Share(request);
    const bool wasStarted = request->GetState() == kZRequestStarted;
    RemoveRequest(request);
    if (!wasStarted) return;
    request->NotifyComplete(kZRequestCancelled);
    if (m_host) m_host->CancelDownload(request);
}

void CZWebIntegrationMgr::CancelQueue() {
    // Whoever is told of its end may ask anew; that stays queued.
    const std::vector<Request> requests = m_queue;
    for (size_t i = requests.size(); i-- > 0;)
        if (IsQueued(requests[i].Get())) CancelRequest(requests[i].Get());
}

// ---- Requesters that go away

int CZWebIntegrationMgr::DetachRequester(IZDownloadRequester* requester) {
    return WithdrawRequester(requester, false);
}

int CZWebIntegrationMgr::CancelDownloadsOf(IZDownloadRequester* requester) {
    return WithdrawRequester(requester, true);
}

int CZWebIntegrationMgr::WithdrawRequester(IZDownloadRequester* requester, bool cancel) {
    std::vector<Request> left;
    for (const Request& request : m_queue)
        if (request->HasRequester(requester)) left.push_back(request);
    for (const Request& request : left) {
        request->RemoveRequester(requester);
        if (cancel && request->GetRequesterCount() == 0) CancelRequest(request.Get());
    }
    return left.empty() ? kZFailed : kZDone;
}

// ---- What the page is told of them

void CZWebIntegrationMgr::CountDownloads(CZString* answer) const {
    int counts[4] = {};
    for (const Request& request : m_queue) {
        const bool isWaiting = request->GetState() != kZRequestStarted;
        const bool isMedia = request->GetMediaKind() != kZMediaSceneStream;
        ++counts[2 * isWaiting + isMedia];
    }
    answer->Printf("{'StartedTks':'%ld','StartedMedia':'%ld','WaitingTks':'%ld','WaitingMedia':'%ld'}",
                   counts[0], counts[1], counts[2], counts[3]);
}

void CZWebIntegrationMgr::ListDownloads(std::string* answer) const {
    for (const bool started : {true, false}) {
        *answer += started ? "[StartedRequests]" : "[NonStartedRequests]";
        for (const Request& request : m_queue)
            if ((request->GetState() == kZRequestStarted) == started)
                answer->append(request->GetURL().c_str()).append(";");
    }
}
