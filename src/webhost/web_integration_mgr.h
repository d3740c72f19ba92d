// The one entry through which the page talks to a running scene.
//
// The page sets and reads web parameters by name, singly or in a batch. The beginning of a name selects
// a family of commands. The manager also holds the queue of downloads, the web parameters that streams
// bring along, and runs the page's scripts as far as they are one plain function call.
//
// Answers: the status of an operation is kept as the last status, and what the caller gets is its
// reported form, in which failures read as 0 while error reporting is off.
#pragma once

#include "core/aligned_block.h"
#include "core/engine_string.h"
#include "core/ref_counted.h"
#include "core/status.h"
#include "entity/download_request.h"
#include "entity/page_host.h"
#include "webhost/web_param_list.h"

#include <functional>
#include <memory>
#include <string>
#include <string_view>
#include <vector>

class CZFramework;
class CZIStream;
class CZImageBuffer;
class CZObject;
class CZOStream;
class CZWebParam;
struct CZMacroObjectList;

// Hands a text to a caller of the page's methods, who frees it with ZFree.
void ZDeliverText(std::string_view answer, char** text, int* length);

constexpr int kZNoGroup = -1;

// How the page names the qualities of the pictures that it gets.
constexpr const char* kZImageQualities[] = {"Highest", "High", "Medium", "Low"};

class CZWebIntegrationMgr : public IZWebIntegration {
public:
    CZWebIntegrationMgr();
    CZWebIntegrationMgr(const CZWebIntegrationMgr&) = delete;
    CZWebIntegrationMgr& operator=(const CZWebIntegrationMgr&) = delete;
    virtual ~CZWebIntegrationMgr();

    void Initialize(CZFramework* framework) { m_framework = framework; }
    // Clears the web parameters, cancels the downloads and forgets the page.
    void Detach();

    void AttachHost(IZWebBrowser* host) { m_host = host; }
    void DetachHost() { m_host = nullptr; }
    IZWebBrowser* GetHost() const override { return m_host; }

    // The page's three methods. An answer text is a new block of length bytes that the caller frees with
    // ZFree; null when there is none.
    int SetWebParam(const char* name, const char* value, CZFramework* framework);
    int GetWebParam(const char* name, char** text, int* length, CZFramework* framework);
    int ExecCmdBatch(const char* batch, char** text, int* length, CZFramework* framework);

    // Stores a status and answers its reported form.
    int SetLastError(int status);
    int GetReportedStatus() const;
    void SetErrorReporting(bool on) { m_errorReporting = on; }

    // Runs a script that is one call of a function whose name starts with a capital letter or "_". For any
    // other the page shows an alert.
    int RunScript(const char* script) override;
    void RequestFocus(bool force) override;

    // Runs work in a call of its own when the outermost call of the engine has ended, at once when there is
    // none, and never when the manager is gone by then.
    void RunAfterCall(CZFramework* framework, std::function<void()> work);

    // Web parameters that streams brought, and their groups.
    const CZWebParamList& GetWebParams() const { return m_webParams; }
    int GetGroupCount() const override { return int(m_groups.size()); }
    const CZWebParamList& GetGroup(int index) const { return m_groups[size_t(index)]; }
    // A group of its own keeps the names of one stream apart from the same names of others.
    int AddGroup();
    void AddWebParam(std::shared_ptr<CZWebParam> param, int group = kZNoGroup);
    // The parameters that a name means: one that a stream brought ("Color", "Color[1]"; "Color[-1]" for all
    // of that name), one of a group ("ZWPG[2].Color"), or a path (webhost/param_path.h).
    std::vector<std::shared_ptr<CZWebParam>> ResolveWebParams(const char* name,
                                                              const CZFramework* framework) const;
    // Drops those whose entity has gone.
    void PruneWebParams() override;
    void ClearWebParams() override;

    // The manager's part of an interface block. loadMode is an EZLoadMode; the request may be null.
    int ReadState(CZIStream& stream, IZUniverseMgr* framework, int loadMode,
                  CZDownloadRequest* request) override;
    int WriteState(CZOStream& stream, IZUniverseMgr* framework) override;

    // Downloads. Requests wait in the queue until the next tick; a passive framework, which has none, starts
    // them at once. kZFailed without a page and for an address that doesn't fit the kind.
    int RequestStreamDownload(const char* address, int parentMoid, EZReaderMode mode, int option,
                              IZDownloadRequester* requester, IZUniverseMgr* framework) override;
    int RequestDownload(const char* address, int kind, bool blocking, IZDownloadRequester* requester,
                        IZUniverseMgr* framework) override;
    // Once per tick: whether a download was started or one is waiting.
    bool ProcessDownloadQueue() override;
    bool IsDownloadInProgress() const override;
    void CancelQueue();
    // For a requester that goes away: kZDone when it was waiting for something, else kZFailed. Cancelling
    // ends the requests that nobody waits for any more.
    int CancelDownloadsOf(IZDownloadRequester* requester) override;
    int DetachRequester(IZDownloadRequester* requester) override;

    // Reports of the page host. Requests that aren't queued are passed over.
    int OnRequestStart(CZDownloadRequest* request, float fraction);
    void OnRequestDataInFile(CZDownloadRequest* request, const char* path);
    void OnRequestFinished(CZDownloadRequest* request, int status);

    // Whether downloads may run side by side.
    bool GetParallelDownloads() const { return m_parallelDownloads; }
    void SetParallelDownloads(bool on) { m_parallelDownloads = on; }

    // In image-server mode no timer runs: the page asks for every frame.
    bool IsImageServerMode() const { return m_imageServerMode; }

    // A picture as the page gets it: Base64 text of a JPEG file. Its length counts the terminator.
    int DeliverImage(const CZImageBuffer& image, char** text, int* length) const;

private:
    using Request = CZRefPtr<CZDownloadRequest>;

    // Names that begin alike. A family may lack one of the ways.
    struct Family {
        const char* prefix;
        int (CZWebIntegrationMgr::*set)(const char* name, const char* value, CZFramework* framework);
        int (CZWebIntegrationMgr::*get)(const char* name, char** text, int* length, CZFramework* framework);
    };
    static const Family kFamilies[];

    int SetNamedParam(const char* name, const char* value, CZFramework* framework);
    int GetNamedParam(const char* name, CZString* answer, const CZFramework* framework) const;

    // The answer of a query; kZUnknownParam when there is none of that name.
    int AnswerQuery(const char* name, CZString* answer, CZFramework* framework);
    int ExecBatchItem(const char* text, std::string* answer, CZFramework* framework);
    void CountDownloads(CZString* answer) const;
    void ListDownloads(std::string* answer) const;

    // Macro objects.
    int SetMacroObjectParam(const char* name, const char* value, CZFramework* framework);
    int GetMacroObjectParam(const char* name, char** text, int* length, CZFramework* framework);
    // kZUnknownParam for a property that only the object's stream can have named.
    int AnswerMacroObjectQuery(CZObject* object, const char* property, std::string* answer,
                               CZFramework* framework);
    static std::string GetGroupName(const CZObject& object, const char* property);
    int ExecMacroObjectCommand(const char* name, const char* value, CZFramework* framework);
    int DeleteMacroObjects(CZMacroObjectList* list, CZFramework* framework);

    // Function commands.
    int SetFunctionParam(const char* name, const char* value, CZFramework* framework);
    int ExecFunction(const char* name, const char* value, CZFramework* framework);
    int ExecFunctionValue(const char* command, CZFramework* framework);
    int SetImageServerMode(bool on, CZFramework* framework);
    void SetImageQuality(const char* level);

    // Pictures of the scene; a print is the measurement viewer's, and has no options.
    int RenderImage(CZFramework* framework, const char* options, CZImageBuffer* image, bool isPrint);
    int GetImageStream(const char* options, char** text, int* length, CZFramework* framework, bool isPrint);
    int GetImageDataByRef(const char* options, char** text, int* length, CZFramework* framework,
                          bool isPrint);
    int GetMeasurementPrintImage(const char* name, char** text, int* length, CZFramework* framework);
    int GenerateImageFile(const char* path, const char* options, CZFramework* framework);
    int GetImageStreamParam(const char* name, char** text, int* length, CZFramework* framework);
    int GetImageDataByRefParam(const char* name, char** text, int* length, CZFramework* framework);

    // Dimensioned prints, and layers of a ray-traced picture.
    int SetMeasurementParam(const char* name, const char* value, CZFramework* framework);
    int SetMultiLayerParam(const char* name, const char* value, CZFramework* framework);
    int GetLayerImageParam(const char* name, char** text, int* length, CZFramework* framework);

    int ReadGroups(CZIStream& stream, CZDownloadRequest* request);
    int WriteGroups(CZOStream& stream, bool withGroups) const;

    // Downloads, as the page wants them.
    int SetDownloadTKSParam(const char* name, const char* value, CZFramework* framework);
    int SetStreamWish(const char* setting, const char* value, CZFramework* framework);
    int SetDownloadParam(const char* name, const char* value, CZFramework* framework);
    void AttachLoadedRoot(int childMoid, int parentMoid);
    void TellEnd(const Request& request, int status);
    void TellEndNow(const CZDownloadRequest* request, int status);
    void TellWhenEmpty();

    void InsertRequest(Request request);
    // Requests that were made after the given serial id wait.
    CZDownloadRequest* NextRequestToStart(int lastSerialId) const;
    bool HasWaitingRequest() const;
    bool IsQueued(const CZDownloadRequest* request) const;
    // False when it isn't there.
    bool RemoveRequest(const CZDownloadRequest* request);
    void CancelRequest(CZDownloadRequest* request);
    int WithdrawRequester(IZDownloadRequester* requester, bool cancel);

    CZWebParamList m_webParams;
    std::vector<CZWebParamList> m_groups;
    CZFramework* m_framework = nullptr;
    IZWebBrowser* m_host = nullptr;
    std::shared_ptr<const bool> m_life = std::make_shared<const bool>(true);  // ends with the manager
    int m_lastStatus = kZDone;
    bool m_errorReporting = true;

    // What the page has set: the next stream, and what goes into every new request.
    struct PageDownloads {
        CZString streamAddress;
        int parentMoid = -1;
        EZReaderMode mode = kZReaderModeNone;
        int priority = 0;
        CZString successCallback;
        CZString errorCallback;
        CZString emptyBufferCallback;
        bool isHeld = false;  // requests gather, and none starts
    };
    PageDownloads m_pageDownloads;
    std::vector<Request> m_queue;               // not yet finished, in ascending priority
    std::vector<CZDownloadRequest*> m_started;  // those of the queue that the page host has got
    bool m_processing = false;
    bool m_hasQueued = false;  // since the queue ran dry last
    int m_untoldEnds = 0;      // downloads that have ended before the page could be told
    bool m_parallelDownloads = true;

    bool m_imageServerMode = false;
    CZString m_lastGeneratedImage;
    CZBufferPtr m_referencedImage;  // a JPEG file that the page reads by its address
    int m_imageQuality = 2;         // an index into kZImageQualities
};
