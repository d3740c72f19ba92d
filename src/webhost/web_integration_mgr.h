// The one entry through which the page talks to a running scene.
//
// The page sets and reads web parameters by name, singly or in a batch. Names of commands begin in ways of
// their own (webhost/web_commands.h); all others mean parameters of the scene, by names that streams bring
// along or by their path. The manager also runs the page's scripts as far as they are one plain function
// call, and has the queue of downloads.
//
// Answers: the status of an operation is kept as the last status, and what the caller gets is its
// reported form, in which failures read as 0 while error reporting is off.
#pragma once

#include <functional>
#include <memory>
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

// How the page names the qualities of the pictures that it gets.
constexpr const char* kZImageQualities[] = {"Highest", "High", "Medium", "Low"};

class CZWebIntegrationMgr final : public IZWebIntegration {
public:
    explicit CZWebIntegrationMgr(CZFramework* framework);
    CZWebIntegrationMgr(const CZWebIntegrationMgr&) = delete;
    CZWebIntegrationMgr& operator=(const CZWebIntegrationMgr&) = delete;
    ~CZWebIntegrationMgr() override;

    // Makes the manager of a new framework, which owns it from then on.
    static CZWebIntegrationMgr* Create(CZFramework* framework);
    static CZWebIntegrationMgr* Get(const CZFramework* framework);
    CZFramework* GetFramework() const { return m_framework; }
    // Clears the web parameters, cancels the downloads and forgets the page.
    void Detach() override;

    void AttachHost(IZWebBrowser* host) { m_host = host; }
    void DetachHost() { m_host = nullptr; }
    IZWebBrowser* GetHost() const override { return m_host; }

    // The page's three methods. An answer text is a new block of length bytes that the caller frees with
    // ZFree; null when there is none.
    int SetWebParam(const char* name, const char* value);
    int GetWebParam(const char* name, char** text, int* length);
    int ExecCmdBatch(const char* batch, char** text, int* length);

    // Stores a status and answers its reported form.
    int SetLastError(int status);
    int GetReportedStatus() const;
    void SetErrorReporting(bool on) { m_errorReporting = on; }

    // Runs a script of the scene that is one call of a function whose name starts with a capital letter or
    // "_", with plain arguments. For any other the page shows an alert.
    int RunScript(const char* script) override;
    // The same for what the page itself has set: its arguments can be anything.
    int RunCallback(const char* script);
    void RequestFocus(bool force) override;

    // Runs work in a call of its own when the outermost call of the engine has ended, at once when there is
    // none, and never when the manager is gone by then.
    void RunAfterCall(std::function<void()> work);

    // Web parameters that streams brought, and their groups.
    const CZWebParamList& GetWebParams() const { return m_webParams; }
    int GetGroupCount() const override { return int(m_groups.size()); }
    const CZWebParamList& GetGroup(int index) const { return m_groups[size_t(index)]; }
    // A group of its own keeps the names of one stream apart from the same names of others.
    int AddGroup();
    void AddWebParam(std::shared_ptr<CZWebParam> param, int group = kZNoGroup);
    // The parameters that a name means: one that a stream brought ("Color", "Color[1]"; "Color[-1]" for all
    // of that name), one of a group ("ZWPG[2].Color"), or a path (webhost/param_path.h).
    std::vector<std::shared_ptr<CZWebParam>> ResolveWebParams(std::string_view name) const;
    // Their value. Setting sets them all, reading reads the first; kZUnknownParam when there is none.
    int SetNamedParam(std::string_view name, const char* value);
    int GetNamedParam(std::string_view name, std::string* answer) const;
    // Drops those whose entity has gone, and what is known of it.
    void PruneWebParams() override;
    void ClearWebParams() override;
    // Whether the page has replaced the picture somewhere, and can put it back.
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

    // What the page has set for its pictures, and what is kept of them.
    struct Pictures {
        int quality = 2;            // an index into kZImageQualities
        bool isServerMode = false;  // no timer runs: the page asks for every frame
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
    std::shared_ptr<const bool> m_life = std::make_shared<const bool>(true);  // ends with the manager
    int m_lastStatus = kZDone;
    bool m_errorReporting = true;
    CZWebParamList m_webParams;
    std::vector<CZWebParamList> m_groups;
    CZReplacedValues m_replaced;
    CZDownloadQueue m_downloads{this};
    Pictures m_pictures;
};
