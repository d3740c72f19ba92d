// What the page says about downloads, and what it is told of them: the streams that it asks for, how they
// join the scene, and the functions that it wants called at their end.
#include "core/number_text.h"
#include "framework/framework.h"
#include "scene/composite_object.h"
#include "scene/full_ks.h"
#include "scene/pose_cns.h"
#include "scene/pose_lookup.h"
#include "scene/pose_mixer.h"
#include "scene/world.h"
#include "webhost/web_integration_mgr.h"

#include <cstring>
#include <utility>

constexpr int kLowPriority = -10;
constexpr int kNormalPriority = 0;
constexpr int kHighPriority = 10;

// ---- Commands

int CZWebIntegrationMgr::SetDownloadTKSParam(const char* name, const char* value, CZFramework* framework) {
    return SetLastError(SetStreamWish(name + strlen("ZDownloadTKS_"), value, framework));
}

int CZWebIntegrationMgr::SetStreamWish(const char* setting, const char* value, CZFramework* framework) {
    const auto is = [setting](const char* other) { return strcmp(setting, other) == 0; };
    PageDownloads& page = m_pageDownloads;
    if (is("URL")) {
        page.parentMoid = -1;
        if (!*value) return kZFailed;
        page.streamAddress = value;
        return kZDone;
    }
    if (is("ParentMOID")) {
        page.parentMoid = -1;
        ZScanLongs(value, &page.parentMoid, 1);
        return kZDone;
    }
    if (is("Mode")) {
        constexpr std::pair<const char*, EZReaderMode> kModes[] = {
            {"Replace", kZReaderModeReplace},
            {"Merge", kZReaderModeMerge},
            {"MergeAndConnect", kZReaderModeMergeAndConnect},
        };
        for (const auto& [modeName, mode] : kModes) {
            if (strcmp(value, modeName) != 0) continue;
            page.mode = mode;
            return kZDone;
        }
        return kZFailed;
    }
    if (!is("Start") || !page.streamAddress.HasText() || page.mode == kZReaderModeNone) return kZFailed;
    // Starting it can run functions of the page, which may set another address.
    const CZString address = page.streamAddress;
    return RequestStreamDownload(address.c_str(), page.parentMoid, page.mode, 0, nullptr, framework);
}

int CZWebIntegrationMgr::SetDownloadParam(const char* name, const char* value, CZFramework* framework) {
    const char* setting = name + strlen("ZDownload_");
    const auto is = [setting](const char* other) { return strcmp(setting, other) == 0; };
    PageDownloads& page = m_pageDownloads;
    const std::pair<const char*, CZString*> callbacks[] = {
        {"SuccessCallback", &page.successCallback},
        {"ErrorCallback", &page.errorCallback},
        {"EmptyBufferCallback", &page.emptyBufferCallback},
    };
    for (const auto& [callbackName, callback] : callbacks) {
        if (!is(callbackName)) continue;
        *callback = strcmp(value, "none") == 0 ? "" : value;
        return SetLastError(kZDone);
    }

    if (is("Priority"))
        page.priority = strcmp(value, "High") == 0  ? kHighPriority
                        : strcmp(value, "Low") == 0 ? kLowPriority
                                                    : kNormalPriority;
    else if (is("EnableBufferingMode") || is("DisableBufferingMode"))
        page.isHeld = is("EnableBufferingMode");
    else
        return SetLastError(kZFailed);
    return SetLastError(kZDone);
}

// ---- A stream that came for a group: its root joins that, and moves along with it

void CZWebIntegrationMgr::AttachLoadedRoot(int childMoid, int parentMoid) {
    const CZWorld* world = m_framework->GetCurrentWorld();
    CZObject* child = world ? world->GetMacroObject(childMoid) : nullptr;
    CZObject* parent = world ? world->GetMacroObject(parentMoid) : nullptr;
    if (!child || !parent || !parent->IsKindOf(kZClassCompositeObject)) return;
    // A scene that took the place of the old one can be its own parent by number.
    if (ZFailed(static_cast<CZCompositeObject*>(parent)->AddChild(child))) return;
    if (!child->GetKS() || !parent->GetKS()) return;

    CZGroupCns* tie = ZGetGroupCns(child->GetKS());
    if (tie) {
        tie->SetReference(parent->GetKS());
    } else {
        CZPoseMixer* mixer = m_framework->GetPoseMixer(child->GetKS(), kZMixerPriorityGroup, true);
        tie = static_cast<CZGroupCns*>(m_framework->CreateProcessor(kZClassGroupCns));
        tie->Attach(parent->GetKS(), mixer, true);
        m_framework->AddProcessor(tie, true);
    }
    tie->SetPositionOffset({0, 0, 0});
    m_framework->RetargetKSAnimDrivers(child, parent);
}

// ---- Telling the page

// A framework without ticks of its own fetches pictures while it draws them, and a function of the page could
// delete what is being drawn. There the functions wait for the end of the call.
void CZWebIntegrationMgr::TellEnd(const Request& request, int status) {
    ++m_untoldEnds;
    if (m_framework && m_framework->IsPassive())
        RunAfterCall(m_framework, [this, request, status] { TellEndNow(request.Get(), status); });
    else
        TellEndNow(request.Get(), status);
}

void CZWebIntegrationMgr::TellEndNow(const CZDownloadRequest* request, int status) {
    --m_untoldEnds;
    if (status == kZRequestDone) {
        // The page writes this word between quotes, and gets two arguments for it.
        CZString arguments;
        arguments.Printf("%d','%d", request->GetRootMoid(), request->GetTagId());
        CZString callback = request->GetSuccessCallback();
        callback.ReplaceAll("TOREPLACEWITH_MOID", arguments.c_str());
        RunScript(callback.c_str());
    } else {
        const CZString callback = request->GetErrorCallback();
        RunScript(callback.c_str());
    }
    TellWhenEmpty();
}

// Once for each time that the queue runs dry.
void CZWebIntegrationMgr::TellWhenEmpty() {
    if (!m_queue.empty() || m_untoldEnds > 0 || !std::exchange(m_hasQueued, false)) return;
    const CZString callback = m_pageDownloads.emptyBufferCallback;
    RunScript(callback.c_str());
}
