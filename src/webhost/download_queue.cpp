#include "webhost/download_queue.h"

#include <algorithm>
#include <utility>

#include "core/status.h"
#include "entity/media_url.h"
#include "framework/framework.h"
#include "scene/composite_object.h"
#include "scene/full_ks.h"
#include "scene/pose_cns.h"
#include "scene/pose_lookup.h"
#include "scene/pose_mixer.h"
#include "scene/world.h"
#include "webhost/web_integration_mgr.h"

// A page can ask for thousands of pictures, so lengths are compared before texts.
static bool IsSameAddress(const CZString& a, const CZString& b) {
    return a.GetLength() == b.GetLength() && a.EqualsText(b.c_str());
}

// ---- Requests

int CZDownloadQueue::RequestStream(const char* address, int parentMoid, EZReaderMode mode,
                                   IZDownloadRequester* requester) {
    if (!m_web->GetHost() || !ZIsValidMediaUrl(address, kZMediaSceneStream)) return kZFailed;
    // Without a frame loop nobody would start what waits.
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

// ---- Starting them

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

// A download can end within its start, and a page that then asks for the next one, or for the same again, has
// to wait for the next tick: a pass must come to an end.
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
    return startedAny;
}

// An address that is being fetched waits until that has ended. A request that has to wait for the next tick
// keeps its place before those that are less urgent.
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

// ---- A stream that came for a group: its root joins that, and moves along with it

static void AttachLoadedRoot(CZFramework* framework, int childMoid, int parentMoid) {
    const CZWorld* world = framework->GetCurrentWorld();
    CZObject* child = world ? world->GetMacroObject(childMoid) : nullptr;
    CZObject* parent = world ? world->GetMacroObject(parentMoid) : nullptr;
    auto* group = ZCastTo<CZCompositeObject>(parent);
    if (!child || !group) return;
    // The page may have moved the group since the scene was read.
    framework->FinishUpdate();
    // A scene that took the place of the old one can be its own parent by number.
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

// ---- Their course and end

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
    const int lastSerialId = GetLastSerialId();
    if (request->GetMediaKind() == kZMediaSceneStream && request->GetRootMoid() >= 0 &&
        request->GetParentMoid() >= 0)
        AttachLoadedRoot(m_web->GetFramework(), request->GetRootMoid(), request->GetParentMoid());
    request->NotifyComplete(status);
    TellEnd(finished, status);

    // What has waited for the end of this one needn't wait for the next tick as well.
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
    // Whoever is told of its end may ask anew; that stays queued.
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

// ---- Telling the page

// A framework without ticks of its own fetches pictures while it draws them, and a function of the page could
// delete what is being drawn. There the functions wait for the end of the call.
void CZDownloadQueue::TellEnd(const Request& request, int status) {
    ++m_untoldEnds;
    if (m_web->GetFramework()->IsPassive())
        m_web->RunAfterCall([this, request, status] { TellEndNow(request.Get(), status); });
    else
        TellEndNow(request.Get(), status);
}

void CZDownloadQueue::TellEndNow(const CZDownloadRequest* request, int status) {
    --m_untoldEnds;
    if (status == kZRequestDone) {
        // The page writes this word between quotes, and gets two arguments for it.
        CZString arguments;
        arguments.Printf("%d','%d", request->GetRootMoid(), request->GetTagId());
        CZString callback = request->GetSuccessCallback();
        callback.ReplaceAll("TOREPLACEWITH_MOID", arguments.c_str());
        m_web->RunCallback(callback.c_str());
    } else {
        const CZString callback = request->GetErrorCallback();
        m_web->RunCallback(callback.c_str());
    }
    TellWhenEmpty();
}

// Once for each time that the queue runs dry.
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
