// The single interface between the page and a running scene.
//
// The page sets and reads web parameters by name, singly or in a batch. Commands have prefixes of their own
// (webhost/web_commands.h); all other names mean parameters of the scene, by names defined in streams or by
// their path. The manager also runs scripts in the page, limited to a plain function call, and has the queue
// of downloads.
//
// The status of an operation is stored as the last status. The caller gets its reported form, in which
// failures read as 0 while error reporting is off.
#pragma once

#include <functional>
#include <memory>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "core/aligned_block.h"
#include "core/engine_string.h"
#include "core/status.h"
#include "entity/page_host.h"
#include "webhost/download_queue.h"
#include "webhost/replaced_values.h"
#include "webhost/web_param_list.h"

class CZFramework;
class CZWebParam;

constexpr int kZNoGroup = -1;

// The names of the qualities for exported pictures.
constexpr const char* kZImageQualities[] = {"Highest", "High", "Medium", "Low"};

class CZWebIntegrationMgr final : public IZWebIntegration {
public:
    explicit CZWebIntegrationMgr(CZFramework* framework);
    CZWebIntegrationMgr(const CZWebIntegrationMgr&) = delete;
    CZWebIntegrationMgr& operator=(const CZWebIntegrationMgr&) = delete;
    ~CZWebIntegrationMgr() override;

    // Creates the manager for a new framework, which takes ownership.
    static CZWebIntegrationMgr* Create(CZFramework* framework);
    static CZWebIntegrationMgr* Get(const CZFramework* framework);
    CZFramework* GetFramework() const { return m_framework; }
    // Clears the web parameters, cancels the downloads and forgets the page.
    void Detach() override;

    void AttachHost(IZWebBrowser* host) { m_host = host; }
    void DetachHost() { m_host = nullptr; }
    IZWebBrowser* GetHost() const override { return m_host; }

    // The page's three methods.
    int SetWebParam(const char* name, const char* value);
    int GetWebParam(const char* name, std::optional<std::string>* answer);
    int ExecCmdBatch(const char* batch, std::optional<std::string>* answer);

    // Stores a status and returns its reported form.
    int SetLastError(int status);
    int GetReportedStatus() const;
    void SetErrorReporting(bool on) { m_errorReporting = on; }

    // Runs a script of the scene in the page. It must be a single function call with plain arguments, and the
    // function's name must begin with a capital letter or "_". Otherwise the page shows an alert.
    int RunScript(const char* script) override;
    // The same for callbacks set by the page, whose arguments can be anything.
    int RunCallback(const char* script);
    void RequestFocus(bool force) override;

    // Runs the function after the engine's outermost open call, or immediately when there is none. Does
    // nothing if the manager has been destroyed by then.
    void RunAfterCall(std::function<void()> work);

    // Web parameters defined by streams, and their groups.
    const CZWebParamList& GetWebParams() const { return m_webParams; }
    int GetGroupCount() const override { return int(m_groups.size()); }
    const CZWebParamList& GetGroup(int index) const { return m_groups[size_t(index)]; }
    // Each merged stream gets a group, which keeps its names apart from equal names of other streams.
    int AddGroup();
    void AddWebParam(std::shared_ptr<CZWebParam> param, int group = kZNoGroup);
    // The parameters with a name. It can be defined by a stream ("Color", "Color[1]", or "Color[-1]" for all
    // of that name), belong to a group ("ZWPG[2].Color"), or be a path (webhost/param_path.h).
    std::vector<std::shared_ptr<CZWebParam>> ResolveWebParams(std::string_view name) const;
    // Setting changes all parameters with the name, reading returns the first; kZUnknownParam when there is
    // none.
    int SetNamedParam(std::string_view name, const char* value);
    int GetNamedParam(std::string_view name, std::string* answer) const;
    // Drops the parameters of deleted entities, and the values kept for them.
    void PruneWebParams() override;
    void ClearWebParams() override;
    // Whether the page has replaced the picture somewhere, and may restore it.
    bool MayShowAgain(const CZDataMap* picture) const override { return m_replaced.HasPicture(picture); }
    CZReplacedValues& GetReplacedValues() { return m_replaced; }
    const CZReplacedValues& GetReplacedValues() const { return m_replaced; }

    // The manager's part of an interface block. loadMode is an EZLoadMode; the request may be null.
    int ReadState(CZIStream& stream, IZUniverseMgr* framework, int loadMode,
                  CZDownloadRequest* request) override;
    int WriteState(CZOStream& stream, IZUniverseMgr* framework) override;

    CZDownloadQueue& GetDownloads() { return m_downloads; }
    int RequestStreamDownload(const char* address, int parentMoid, EZReaderMode mode,
                              IZDownloadRequester* requester) override {
        return m_downloads.RequestStream(address, parentMoid, mode, requester);
    }
    int RequestDownload(const char* address, int kind, bool blocking,
                        IZDownloadRequester* requester) override {
        return m_downloads.RequestFile(address, kind, blocking, requester);
    }
    bool ProcessDownloadQueue() override { return m_downloads.Process(); }
    bool IsDownloadInProgress() const override;
    int CancelDownloadsOf(IZDownloadRequester* requester) override {
        return m_downloads.Withdraw(requester, true);
    }
    int DetachRequester(IZDownloadRequester* requester) override {
        return m_downloads.Withdraw(requester, false);
    }

    // The page's settings for exported pictures, and the last results.
    struct Pictures {
        int quality = 2;            // an index into kZImageQualities
        bool isServerMode = false;  // no timer runs: the page requests every frame
        CZString lastFile;
        CZBufferPtr referenced;  // a JPEG file that the page reads by its address
    };
    Pictures& GetPictures() { return m_pictures; }

private:
    int AnswerQuery(const std::string& name, std::string* answer);
    int RunOrRefuse(const char* script, bool isAllowed);
    int ExecBatchItem(const char* text, std::string* answer);
    int ReadGroups(CZIStream& stream, CZDownloadRequest* request);
    int WriteGroups(CZOStream& stream, bool withGroups) const;

    CZFramework* m_framework;
    IZWebBrowser* m_host = nullptr;
    std::shared_ptr<const bool> m_life = std::make_shared<const bool>(true);  // expires with the manager
    int m_lastStatus = kZDone;
    bool m_errorReporting = true;
    CZWebParamList m_webParams;
    std::vector<CZWebParamList> m_groups;
    CZReplacedValues m_replaced;
    CZDownloadQueue m_downloads{this};
    Pictures m_pictures;
};
