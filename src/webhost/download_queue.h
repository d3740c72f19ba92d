// The downloads requested by the scene or the page.
//
// Every request waits until a tick, or the end of another request, passes it to the page host: the highest
// priority first, and the oldest among equals. It stays in the queue until the host reports its end, which is
// passed on to the requesters and the page. A passive framework has no ticks, so it starts requests at once,
// except for streams that replace the scene.
#pragma once

#include <string>
#include <vector>

#include "core/engine_string.h"
#include "core/ref_counted.h"
#include "entity/download_request.h"

class CZWebIntegrationMgr;

// The page's settings: the next stream, and the defaults for every new request.
struct CZPageDownloads {
    CZString streamAddress;
    int parentMoid = -1;
    EZReaderMode mode = kZReaderModeNone;
    int priority = 0;
    CZString successCallback;
    CZString errorCallback;
    CZString emptyBufferCallback;
    bool isHeld = false;  // requests are queued, but not started
};

class CZDownloadQueue {
public:
    explicit CZDownloadQueue(CZWebIntegrationMgr* web) : m_web(web) {}

    CZPageDownloads& GetPageSettings() { return m_page; }
    // Whether several downloads may run at the same time.
    bool GetParallelDownloads() const { return m_parallelDownloads; }
    void SetParallelDownloads(bool on) { m_parallelDownloads = on; }

    // Both return kZFailed without a page, and for addresses that don't fit the kind.
    int RequestStream(const char* address, int parentMoid, EZReaderMode mode, IZDownloadRequester* requester);
    int RequestFile(const char* address, int kind, bool blocking, IZDownloadRequester* requester);
    // Called once per tick. Returns whether a download was started or is still waiting.
    bool Process();
    bool HasWaitingRequest() const { return m_queue.size() > m_started.size(); }
    void Cancel();
    // Call before deleting a requester. Returns kZDone if it had a pending request, otherwise kZFailed. With
    // cancel, requests without any requester left are cancelled.
    int Withdraw(IZDownloadRequester* requester, bool cancel);

    // Reports from the page host; OnRequestStart is called for every piece of data. Unknown requests are
    // ignored.
    int OnRequestStart(CZDownloadRequest* request, float fraction);
    void OnRequestDataInFile(CZDownloadRequest* request, const char* path);
    void OnRequestFinished(CZDownloadRequest* request, int status);

    // The page's queries about downloads.
    void Count(std::string* answer) const;
    void List(std::string* answer) const;

private:
    using Request = CZRefPtr<CZDownloadRequest>;

    void Insert(Request request);
    int GetLastSerialId() const;
    // Starts waiting requests, except those created after the given serial id. Returns whether one was
    // started.
    bool StartRequests(int lastSerialId);
    CZDownloadRequest* FindNextToStart(int lastSerialId) const;
    bool IsQueued(const CZDownloadRequest* request) const;
    // Returns false when the request isn't in the queue.
    bool Remove(const CZDownloadRequest* request);
    void CancelRequest(CZDownloadRequest* request);

    void TellEnd(const Request& request, int status);
    void TellEndNow(const CZDownloadRequest* request, int status);
    void TellWhenEmpty();

    CZWebIntegrationMgr* m_web;
    CZPageDownloads m_page;
    std::vector<Request> m_queue;               // unfinished requests, in ascending order of priority
    std::vector<CZDownloadRequest*> m_started;  // requests that were passed to the page host
    bool m_processing = false;
    bool m_hasQueued = false;  // a request was queued since the queue was last empty
    int m_untoldEnds = 0;      // ended downloads whose page function hasn't returned yet
    bool m_parallelDownloads = true;
};
