#include "webhost/download_queue.h"

#include <algorithm>
#include <utility>

#include "core/status.h"
#include "entity/media_url.h"
#include "framework/framework.h"
#include "scene/composite_object.h"
#include "scene/full_ks.h"
#include "scene/group_cns.h"
#include "scene/pose_lookup.h"
#include "scene/pose_mixer.h"
#include "scene/world.h"
#include "webhost/web_integration_mgr.h"

// A page can request thousands of pictures, so compare the lengths first.
static bool IsSameAddress(const CZString& a, const CZString& b) {
    return a.GetLength() == b.GetLength() && a.EqualsText(b.c_str());
}

// ---- Requests

int CZDownloadQueue::RequestStream(const char* address, int parentMoid, EZReaderMode mode,
                                   IZDownloadRequester* requester) {
    if (!m_web->GetHost() || !ZIsValidMediaUrl(address, kZMediaSceneStream)) return kZFailed;
    // Without a frame loop, nothing would start the request later.
    const bool atOnce = m_web->GetFramework()->IsPassive() && mode != kZReaderModeReplace;
    Request request = ZMakeRef<CZDownloadRequest>();
    request->Setup(address, kZMediaSceneStream, false, mode, atOnce, m_page.priority,
                   m_page.successCallback.c_str(), m_page.errorCallback.c_str(), requester, parentMoid);
    Insert(std::move(request));
    if (atOnce) Process();
    return kZDone;
}

int CZDownloadQueue::RequestFile(const char* address, int kind, bool blocking,
                                 IZDownloadRequester* requester) {
    if (!m_web->GetHost() || !ZIsValidMediaUrl(address, kind)) return kZFailed;
    const bool isPassive = m_web->GetFramework()->IsPassive();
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
        request->Setup(wanted.c_str(), kind, true, kZReaderModeNone, blocking || isPassive, m_page.priority,
                       m_page.successCallback.c_str(), m_page.errorCallback.c_str(), requester, -1);
        Insert(std::move(request));
    }
    if (isPassive) Process();
    return kZDone;
}

void CZDownloadQueue::Insert(Request request) {
    const auto place = std::lower_bound(
        m_queue.begin(), m_queue.end(), request->GetPriority(),
        [](const Request& queued, int priority) { return queued->GetPriority() < priority; });
    m_queue.insert(place, std::move(request));
    m_hasQueued = true;
}

bool CZDownloadQueue::Remove(const CZDownloadRequest* request) {
    std::erase(m_started, request);
    return std::erase(m_queue, request) > 0;
}

// ---- Starting requests

bool CZDownloadQueue::Process() {
    if (m_web->GetHost()) m_web->GetHost()->OnFrameTick();
    if (m_processing || m_page.isHeld || !m_web->GetHost()) return HasWaitingRequest();
    TellWhenEmpty();  // a request may have been withdrawn
    return StartRequests(GetLastSerialId()) || HasWaitingRequest();
}

int CZDownloadQueue::GetLastSerialId() const {
    int lastSerialId = -1;
    for (const Request& request : m_queue) lastSerialId = std::max(lastSerialId, request->GetSerialId());
    return lastSerialId;
}

// A download can end as soon as it is started, and the page may then request the next one, or the same one
// again. Such requests wait for the next tick, so that this pass ends.
bool CZDownloadQueue::StartRequests(int lastSerialId) {
    if (m_processing || m_page.isHeld) return false;
    m_processing = true;
    bool startedAny = false;
    while (m_web->GetHost()) {
        const Request request = Request::Share(FindNextToStart(lastSerialId));
        if (!request) break;
        request->SetStatus(kZRequestStarted);
        m_started.push_back(request.Get());
        const int status = m_web->GetHost()->StartDownload(request.Get());
        if (status == kZBusy) {
            // The host can't take another download now.
            request->SetStatus(kZRequestQueued);
            std::erase(m_started, request.Get());
            break;
        }
        startedAny |= !ZFailed(status);
        // The host doesn't report the end of a download that never started.
        if (ZFailed(status)) OnRequestFinished(request.Get(), kZRequestFailed);
    }
    m_processing = false;
    return startedAny;
}

// A request waits while its address is being downloaded. If the most urgent of the others is too new for this
// pass, none is started, so that less urgent ones don't overtake it.
CZDownloadRequest* CZDownloadQueue::FindNextToStart(int lastSerialId) const {
    for (size_t i = m_queue.size(); i-- > 0;) {
        CZDownloadRequest* request = m_queue[i].Get();
        if (request->GetState() != kZRequestQueued) continue;
        const bool isInFlight = std::any_of(m_started.begin(), m_started.end(), [request](auto* started) {
            return IsSameAddress(started->GetURL(), request->GetURL());
        });
        if (!isInFlight) return request->GetSerialId() > lastSerialId ? nullptr : request;
    }
    return nullptr;
}

// ---- Streams requested for a group: their root joins the group, and moves along with it

static void AttachLoadedRoot(CZFramework* framework, int childMoid, int parentMoid) {
    const CZWorld* world = framework->GetCurrentWorld();
    CZObject* child = world ? world->GetMacroObject(childMoid) : nullptr;
    CZObject* parent = world ? world->GetMacroObject(parentMoid) : nullptr;
    auto* group = ZCastTo<CZCompositeObject>(parent);
    if (!child || !group) return;
    // The page may have moved the group since the scene was loaded.
    framework->FinishUpdate();
    // When the scene has been replaced, the number may now mean the new root itself.
    if (ZFailed(group->AddChild(child))) return;
    if (!child->GetKS() || !parent->GetKS()) return;

    CZGroupCns* tie = ZGetGroupCns(child->GetKS());
    if (tie) {
        tie->SetReference(parent->GetKS());
    } else {
        CZPoseMixer* mixer = framework->GetPoseMixer(child->GetKS(), kZMixerPriorityGroup, true);
        tie = static_cast<CZGroupCns*>(framework->CreateProcessor(kZClassGroupCns));
        tie->Attach(parent->GetKS(), mixer, true);
        framework->AddProcessor(tie, true);
    }
    tie->SetPositionOffset({0, 0, 0});
    framework->RequestUpdate();
    framework->RetargetKSAnimDrivers(child, parent);
}

// ---- Progress and end

bool CZDownloadQueue::IsQueued(const CZDownloadRequest* request) const {
    return std::find(m_queue.begin(), m_queue.end(), request) != m_queue.end();
}

int CZDownloadQueue::OnRequestStart(CZDownloadRequest* request, float fraction) {
    if (!IsQueued(request)) return kZFailed;
    request->NotifyStart(fraction);
    return 0;
}

void CZDownloadQueue::OnRequestDataInFile(CZDownloadRequest* request, const char* path) {
    if (request->IsToRequesters() && *path && IsQueued(request)) request->NotifyDataInFile(path);
}

void CZDownloadQueue::OnRequestFinished(CZDownloadRequest* request, int status) {
    const Request finished = Request::Share(request);
    if (!Remove(request)) return;
    ++m_untoldEnds;
    const int lastSerialId = GetLastSerialId();
    if (request->GetMediaKind() == kZMediaSceneStream && request->GetRootMoid() >= 0 &&
        request->GetParentMoid() >= 0)
        AttachLoadedRoot(m_web->GetFramework(), request->GetRootMoid(), request->GetParentMoid());
    request->NotifyComplete(status);
    TellEnd(finished, status);

    // Requests that waited for this one can start now, without waiting for the next tick.
    if (!m_processing) m_web->RunAfterCall([this, lastSerialId] { StartRequests(lastSerialId); });
}

void CZDownloadQueue::CancelRequest(CZDownloadRequest* request) {
    const Request alive = Request::Share(request);
    const bool wasStarted = request->GetState() == kZRequestStarted;
    Remove(request);
    if (!wasStarted) return;
    request->NotifyComplete(kZRequestCancelled);
    if (m_web->GetHost()) m_web->GetHost()->CancelDownload(request);
}

void CZDownloadQueue::Cancel() {
    // Walk over a copy: a notified requester may add new requests, which stay queued.
    const std::vector<Request> requests = m_queue;
    for (size_t i = requests.size(); i-- > 0;)
        if (IsQueued(requests[i].Get())) CancelRequest(requests[i].Get());
}

int CZDownloadQueue::Withdraw(IZDownloadRequester* requester, bool cancel) {
    std::vector<Request> left;
    for (const Request& request : m_queue)
        if (request->HasRequester(requester)) left.push_back(request);
    for (const Request& request : left) {
        request->RemoveRequester(requester);
        if (cancel && request->GetRequesterCount() == 0) CancelRequest(request.Get());
    }
    return left.empty() ? kZFailed : kZDone;
}

// ---- Notifying the page

// A passive framework downloads pictures while it draws them, and a page function could delete what is being
// drawn. There, page functions are called after the engine's current call.
void CZDownloadQueue::TellEnd(const Request& request, int status) {
    if (m_web->GetFramework()->IsPassive())
        m_web->RunAfterCall([this, request, status] { TellEndNow(request.Get(), status); });
    else
        TellEndNow(request.Get(), status);
}

void CZDownloadQueue::TellEndNow(const CZDownloadRequest* request, int status) {
    if (status == kZRequestDone) {
        // The page writes this placeholder in quotes, and gets two arguments in its place.
        CZString arguments;
        arguments.Printf("%d','%d", request->GetRootMoid(), request->GetTagId());
        CZString callback = request->GetSuccessCallback();
        callback.ReplaceAll("TOREPLACEWITH_MOID", arguments.c_str());
        m_web->RunCallback(callback.c_str());
    } else {
        const CZString callback = request->GetErrorCallback();
        m_web->RunCallback(callback.c_str());
    }
    --m_untoldEnds;
    TellWhenEmpty();
}

// Notifies the page each time the queue becomes empty.
void CZDownloadQueue::TellWhenEmpty() {
    if (!m_queue.empty() || m_untoldEnds > 0 || !std::exchange(m_hasQueued, false)) return;
    const CZString callback = m_page.emptyBufferCallback;
    m_web->RunCallback(callback.c_str());
}

void CZDownloadQueue::Count(std::string* answer) const {
    int counts[4] = {};
    for (const Request& request : m_queue) {
        const bool isWaiting = request->GetState() != kZRequestStarted;
        const bool isMedia = request->GetMediaKind() != kZMediaSceneStream;
        ++counts[2 * isWaiting + isMedia];
    }
    constexpr const char* kNames[] = {"{'StartedTks':'", "','StartedMedia':'", "','WaitingTks':'",
                                      "','WaitingMedia':'"};
    for (int i = 0; i < 4; ++i) answer->append(kNames[i]).append(std::to_string(counts[i]));
    answer->append("'}");
}

void CZDownloadQueue::List(std::string* answer) const {
    for (const bool started : {true, false}) {
        *answer += started ? "[StartedRequests]" : "[NonStartedRequests]";
        for (const Request& request : m_queue)
            if ((request->GetState() == kZRequestStarted) == started)
                answer->append(request->GetURL().c_str()).append(";");
    }
}
