// The downloads that a scene or the page asks for.
//
// Every request waits in the queue until a tick, or the end of another one, hands it to the page host, the
// one of the highest priority first and the oldest among equals. It stays queued until the host reports its
// end, of which requesters and the page are told. A passive framework, which has no ticks, starts requests at
// once.
#pragma once

#include <string>
#include <vector>

#include "core/engine_string.h"
#include "core/ref_counted.h"
#include "entity/download_request.h"

class CZWebIntegrationMgr;

// What the page has set: the next stream, and what goes into every new request.
struct CZPageDownloads {
    CZString streamAddress;
    int parentMoid = -1;
    EZReaderMode mode = kZReaderModeNone;
    int priority = 0;
    CZString successCallback;
    CZString errorCallback;
    CZString emptyBufferCallback;
    bool isHeld = false;  // requests gather, and none starts
};

class CZDownloadQueue {
public:
    explicit CZDownloadQueue(CZWebIntegrationMgr* web) : m_web(web) {}

    CZPageDownloads& GetPageSettings() { return m_page; }
    // Whether downloads may run side by side.
    bool GetParallelDownloads() const { return m_parallelDownloads; }
    void SetParallelDownloads(bool on) { m_parallelDownloads = on; }

    // kZFailed without a page and for an address that doesn't fit the kind.
    int RequestStream(const char* address, int parentMoid, EZReaderMode mode, IZDownloadRequester* requester);
    int RequestFile(const char* address, int kind, bool blocking, IZDownloadRequester* requester);
    // Once per tick: whether a download was started or one is waiting.
    bool Process();
    bool HasWaitingRequest() const { return m_queue.size() > m_started.size(); }
    void Cancel();
    // Of a requester that goes away: kZDone when it was waiting for something, else kZFailed. Cancelling ends
    // the requests that nobody waits for any more.
    int Withdraw(IZDownloadRequester* requester, bool cancel);

    // Reports of the page host; OnRequestStart comes with every piece that arrives. Requests that aren't
    // queued are passed over.
    int OnRequestStart(CZDownloadRequest* request, float fraction);
    void OnRequestDataInFile(CZDownloadRequest* request, const char* path);
    void OnRequestFinished(CZDownloadRequest* request, int status);

    // What the page is told of them.
    void Count(std::string* answer) const;
    void List(std::string* answer) const;

private:
    using Request = CZRefPtr<CZDownloadRequest>;

    void Insert(Request request);
    int GetLastSerialId() const;
    // Leaves out those that were made after the given serial id. Answers whether one was started.
    bool StartRequests(int lastSerialId);
    CZDownloadRequest* FindNextToStart(int lastSerialId) const;
    bool IsQueued(const CZDownloadRequest* request) const;
    // False when it isn't there.
    bool Remove(const CZDownloadRequest* request);
    void CancelRequest(CZDownloadRequest* request);

    void TellEnd(const Request& request, int status);
    void TellEndNow(const CZDownloadRequest* request, int status);
    void TellWhenEmpty();

    CZWebIntegrationMgr* m_web;
    CZPageDownloads m_page;
    std::vector<Request> m_queue;               // not yet finished, in ascending priority
    std::vector<CZDownloadRequest*> m_started;  // those of the queue that the page host has got
    bool m_processing = false;
    bool m_hasQueued = false;  // since the queue ran dry last
    int m_untoldEnds = 0;      // downloads that have ended before the page could be told
    bool m_parallelDownloads = true;
};
