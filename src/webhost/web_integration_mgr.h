// The one entry through which the page talks to a running scene.
//
// The page sets and reads web parameters by name, singly or in a batch. The beginning of a name selects
// a family of commands; any other name stands for a parameter of the scene. The manager also holds the
// queue of downloads, and runs the page's scripts as far as they are one plain function call.
//
// Answers: the status of an operation is kept as the last status, and what the caller gets is its
// reported form, in which failures read as 0 while error reporting is off.
#pragma once

#include "core/engine_string.h"
#include "core/flex_array.h"
#include "core/status.h"
#include "persist/download_request.h"

#include <memory>
#include <vector>

class CZFramework;
class CZIStream;
class CZOStream;
class CZObject;
class CZWebParam;
class IZWebBrowser;

class CZWebIntegrationMgr {
public:
    CZWebIntegrationMgr();
    CZWebIntegrationMgr(const CZWebIntegrationMgr&) = delete;
    CZWebIntegrationMgr& operator=(const CZWebIntegrationMgr&) = delete;
    virtual ~CZWebIntegrationMgr();

    void Initialize() {}
    // Clears the web parameters, cancels the downloads and forgets the page.
    void Detach();

    void AttachHost(IZWebBrowser* host) { m_host = host; }
    void DetachHost() { m_host = nullptr; }
    IZWebBrowser* GetHost() const { return m_host; }

    // The page's three methods. An answer text is a new block of length bytes that the caller frees with
    // ZFree, but for the by-reference image query, whose text stays the manager's.
    int SetWebParam(const char* name, const char* value, CZFramework* framework);
    int GetWebParam(const char* name, char** text, int* length, CZFramework* framework);
    int ExecCmdBatch(const char* batch, char** text, int* length, CZFramework* framework);

    // Stores a status and answers its reported form.
    int SetLastError(int status);
    int GetReportedStatus() const;
    void SetErrorReporting(bool on) { m_errorReporting = on; }

    // Runs a script that is one call of a function whose name starts with a capital letter or "_".
    int RunScript(const char* script);
    void RequestFocus(bool force);

    // Web parameters that streams brought, and their groups.
    const std::vector<std::unique_ptr<CZWebParam>>& GetWebParams() const { return m_webParams; }
    int GetGroupCount() const { return int(m_groups.size()); }
    // Drops those whose entity has gone.
    void PruneWebParams();
    void ClearWebParams();

    // The manager's part of an interface block. loadMode is an EZLoadMode; the request may be null.
    int ReadState(CZIStream& stream, CZFramework* framework, int loadMode, CZDownloadRequest* request);
    int WriteState(CZOStream& stream, CZFramework* framework);

    // Downloads. Requests wait in the queue until the next tick.
    int RequestStreamDownload(const char* address, int parentMoid, EZReaderMode mode, int option,
                              IZDownloadRequester* requester, CZFramework* framework);
    int RequestDownload(const char* address, int kind, bool blocking, IZDownloadRequester* requester,
                        CZFramework* framework);
    // Once per tick: whether a download was started or one is waiting.
    bool ProcessDownloadQueue();
    bool IsDownloadInProgress() const;
    void CancelQueue();
    // For a requester that goes away: kZDone when it was waiting for something, else kZFailed. Cancelling
    // ends the requests that nobody waits for any more.
    int CancelDownloadsOf(IZDownloadRequester* requester);
    int DetachRequester(IZDownloadRequester* requester);

    // Reports of the page host.
    int OnRequestStart(CZDownloadRequest* request, float fraction);
    void OnRequestDataInFile(CZDownloadRequest* request, const char* path);
    void OnRequestFinished(CZDownloadRequest* request, int status, CZFramework* framework);

    // Whether downloads may run side by side.
    bool GetParallelDownloads() const { return m_parallelDownloads; }
    void SetParallelDownloads(bool on) { m_parallelDownloads = on; }

    bool IsImageServerMode() const { return m_imageServerMode; }
    void SetImageServerMode(bool on) { m_imageServerMode = on; }

private:
    using Group = std::vector<CZWebParam*>;

    // Answers of single queries; false when the name isn't one of them.
    bool AnswerQuery(const char* name, CZString* answer, int* status, CZFramework* framework);
    // The parameters that a name stands for; temporary ones were made for this call only.
    void ResolveWebParams(const char* name, std::vector<CZWebParam*>* found,
                          std::unique_ptr<CZWebParam>* temporary, CZFramework* framework);
    int DeliverText(const CZString& answer, char** text, int* length);

    // The command families.
    int ExecFunction(const char* name, const char* value, CZFramework* framework);
    int SetDownloadTKSParam(const char* name, const char* value, CZFramework* framework);
    int SetDownloadParam(const char* name, const char* value);

    int ReadGroups(CZIStream& stream, int loadMode, CZDownloadRequest* request);

    void InsertRequest(CZDownloadRequest* request);
    CZDownloadRequest* NextRequestToStart() const;
    bool HasWaitingRequest() const;
    void FinishUnstartable(CZDownloadRequest* request);
    void AttachLoadedRoot(CZFramework* framework, int childMoid, int parentMoid);

    std::vector<std::unique_ptr<CZWebParam>> m_webParams;
    std::vector<Group> m_groups;
    IZWebBrowser* m_host = nullptr;
    int m_lastStatus = kZDone;
    bool m_errorReporting = true;

    // What the page asked for with its download parameters.
    CZString m_streamAddress;
    int m_parentMoid = -1;
    EZReaderMode m_loadMode = kZReaderModeNone;
    int m_priority = 0;
    CZString m_successCallback;
    CZString m_errorCallback;
    CZString m_emptyBufferCallback;

    // In ascending priority; each entry holds a reference, those of the started list hold none.
    CZDownloadRequestPtrFArray m_queue;
    CZDownloadRequestPtrFArray m_started;
    bool m_queueReleased = true;
    bool m_processing = false;
    bool m_parallelDownloads = true;

    bool m_imageServerMode = false;
    CZString m_lastGeneratedImage;
    int m_imageQuality = 2;  // 0 highest, 1 high, 2 medium, 3 low
    CZString m_imageReference;
    std::vector<uint8_t> m_imageReferenceData;
};
