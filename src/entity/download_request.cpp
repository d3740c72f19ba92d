/*
 * Carries one download from queueing to its end and passes progress, data and outcome to the
 * requesters waiting for it. Setup fills in the request and queues it; the Notify methods share
 * one walk over the requesters, which allows for changes to the list. NotifyComplete has to come
 * last, because it empties that list.
 */
#include "entity/download_request.h"

namespace {
int s_nextSerialId = 0;
}

CZDownloadRequest::CZDownloadRequest() : m_serialId(s_nextSerialId++) {}

void CZDownloadRequest::Setup(const char* url, int mediaKind, bool toRequesters, EZReaderMode mode,
                              bool viaCache, int priority, const char* successCallback,
                              const char* errorCallback, IZDownloadRequester* requester, int parentMoid) {
    m_url = url;
    m_mediaKind = mediaKind;
    m_toRequesters = toRequesters;
    m_readerMode = mode;
    m_viaCache = viaCache;
    m_priority = priority;
    m_successCallback = successCallback;
    m_errorCallback = errorCallback;
    m_parentMoid = parentMoid;
    m_rootMoid = -1;
    m_state = kZRequestQueued;
    AddRequester(requester);
}

// The result points into m_url, so it lasts only until that text changes. "a/b.png" gives "b.png",
// and an address that ends in a slash gives an empty text.
const char* CZDownloadRequest::GetFileName() const {
    const char* slash = strrchr(m_url.c_str(), '/');
    if (!slash) slash = strrchr(m_url.c_str(), '\\');
    return slash ? slash + 1 : m_url.c_str();
}

void CZDownloadRequest::AddRequester(IZDownloadRequester* requester) {
    // Null and duplicates are skipped, so a requester hears of each event once.
    if (requester && m_requesters.IndexOf(requester) < 0) m_requesters.Add(requester);
}

void CZDownloadRequest::RemoveRequester(IZDownloadRequester* requester) {
    m_requesters.RemoveAt(m_requesters.IndexOf(requester));
}

// A notified requester may remove itself or others from the list, and delete them. So walk over a copy, and
// skip those that have been removed.
template <class Call>
void CZDownloadRequest::NotifyAll(Call call) {
    // A callback may release the last other reference; this one keeps the members valid until the
    // walk ends.
    const CZRefPtr<CZDownloadRequest> alive = CZRefPtr<CZDownloadRequest>::Share(this);
    CZDownloadRequesterPtrFArray requesters;
    requesters.CopyFrom(m_requesters);
    for (IZDownloadRequester* requester : requesters)
        if (m_requesters.IndexOf(requester) >= 0) call(requester);
}

void CZDownloadRequest::NotifyStart(float value) {
    NotifyAll([&](IZDownloadRequester* requester) { requester->OnStart(value); });
}

void CZDownloadRequest::NotifyDataInMemory(const uint8_t* data, size_t size) {
    NotifyAll([&](IZDownloadRequester* requester) { requester->OnDataInMemory(data, size); });
}

void CZDownloadRequest::NotifyDataInFile(const char* path) {
    NotifyAll([&](IZDownloadRequester* requester) { requester->OnDataInFile(path); });
}

void CZDownloadRequest::NotifyComplete(int status) {
    // NotifyAll gives up its own reference on return, but m_requesters is still needed after that.
    const CZRefPtr<CZDownloadRequest> alive = CZRefPtr<CZDownloadRequest>::Share(this);
    // A request that isn't running keeps its state: one cancelled before reports 5, even if status
    // is 3.
    if (m_state == kZRequestStarted) m_state = status;
    NotifyAll([this](IZDownloadRequester* requester) { requester->OnStatus(m_state); });
    m_requesters.RemoveAll();
}

void CZDownloadRequest::Reset() {
    m_url.Clear();
    m_successCallback.Clear();
    m_errorCallback.Clear();
    m_toRequesters = false;
    m_viaCache = false;
    m_readerMode = kZReaderModeNone;
    m_state = kZRequestNew;
    m_requesters.RemoveAll();
}
