#include "webhost/web_integration_mgr.h"

#include "core/aligned_block.h"
#include "core/param_value.h"
#include "core/product_version.h"
#include "core/script_call.h"
#include "entity/page_host.h"
#include "framework/framework.h"
#include "framework/viewer3d.h"
#include "framework/viewer_set.h"
#include "raytracer/rt_controller.h"
#include "render_gl/graph_port.h"
#include "webhost/json_object.h"
#include "webhost/param_path.h"
#include "webhost/web_param.h"

#include <algorithm>
#include <charconv>
#include <cstring>
#include <string>

CZWebIntegrationMgr::CZWebIntegrationMgr() = default;
CZWebIntegrationMgr::~CZWebIntegrationMgr() = default;

void CZWebIntegrationMgr::Detach() {
    ClearWebParams();
    CancelQueue();
    DetachHost();
}

static bool StartsWith(const char* text, const char* prefix) {
    return strncmp(text, prefix, strlen(prefix)) == 0;
}

// ---- Statuses

int CZWebIntegrationMgr::SetLastError(int status) {
    m_lastStatus = status;
    return GetReportedStatus();
}

int CZWebIntegrationMgr::GetReportedStatus() const {
    return m_errorReporting || m_lastStatus == kZDone ? m_lastStatus : 0;
}

// ---- Setting and reading

// The families of names, each with what sets and what reads its names. The first one whose prefix fits takes
// the call: it stores the status itself and answers what the page gets.
const CZWebIntegrationMgr::Family CZWebIntegrationMgr::kFamilies[] = {
    {"ZFunction", &CZWebIntegrationMgr::SetFunctionParam, nullptr},
    {"ZDownloadTKS_", &CZWebIntegrationMgr::SetDownloadTKSParam, nullptr},
    {"ZDownload_", &CZWebIntegrationMgr::SetDownloadParam, nullptr},
    {"ZMeasurements_", &CZWebIntegrationMgr::SetMeasurementParam,
     &CZWebIntegrationMgr::GetMeasurementPrintImage},
    {"ZMultiLayers_", &CZWebIntegrationMgr::SetMultiLayerParam, &CZWebIntegrationMgr::GetLayerImageParam},
    {"ZMO", &CZWebIntegrationMgr::SetMacroObjectParam, &CZWebIntegrationMgr::GetMacroObjectParam},
    {"ZGetImageStream_JPEG", nullptr, &CZWebIntegrationMgr::GetImageStreamParam},
    {"ZGetImageDataByRef_JPEG", nullptr, &CZWebIntegrationMgr::GetImageDataByRefParam},
};

int CZWebIntegrationMgr::SetWebParam(const char* name, const char* value, CZFramework* framework) {
    for (const Family& family : kFamilies)
        if (family.set && StartsWith(name, family.prefix)) return (this->*family.set)(name, value, framework);
    return SetLastError(SetNamedParam(name, value, framework));
}

void ZDeliverText(std::string_view answer, char** text, int* length) {
    *text = static_cast<char*>(ZAllocate(answer.size() + 1));
    memcpy(*text, answer.data(), answer.size());
    (*text)[answer.size()] = '\0';
    *length = int(answer.size());
}

int CZWebIntegrationMgr::GetWebParam(const char* name, char** text, int* length, CZFramework* framework) {
    *text = nullptr;
    *length = 0;
    for (const Family& family : kFamilies)
        if (family.get && StartsWith(name, family.prefix))
            return (this->*family.get)(name, text, length, framework);

    CZString answer;
    const int status = AnswerQuery(name, &answer, framework);
    if (status == kZDone) ZDeliverText(answer.c_str(), text, length);
    return SetLastError(status);
}

int CZWebIntegrationMgr::AnswerQuery(const char* name, CZString* answer, CZFramework* framework) {
    const auto is = [name](const char* query) { return strcmp(name, query) == 0; };
    if (is("ZLastError")) {
        answer->Printf("%ld", m_lastStatus);
    } else if (is("ZVersionInfo")) {
        *answer = kZProductVersion;
    } else if (is("ZBuildDate")) {
        answer->Printf("%s, 07:31:40", kZBuildDate);
    } else if (is("ZHardwareAccel")) {
        const CZViewer3D* viewer = framework->GetViewerSet()->GetActiveViewer();
        if (!viewer || !viewer->GetPort()) return kZFailed;
        *answer = viewer->GetPort()->IsHardwareAccelerated() ? "Yes" : "No";
    } else if (is("ZPerformanceStats")) {
        const CZViewerSet* viewers = framework->GetViewerSet();
        const CZRTController* controller = viewers->GetRTController(viewers->GetActiveViewer());
        if (controller)
            answer->Printf("RT time=%.1fs - Elapsed time=%.1fs", controller->GetRenderTime() * 0.001,
                           controller->GetElapsedTime() * 0.001);
        else
            *answer = "none";
    } else if (is("ZImageQuality")) {
        *answer = kZImageQualities[m_imageQuality];
    } else if (is("ZLastGeneratedImage_JPEG")) {
        if (!framework->IsAuthoringMode() || !m_lastGeneratedImage.FileExists()) return kZFailed;
        *answer = m_lastGeneratedImage;
    } else if (is("ZIsDownloadInProgress")) {
        // Without ticks nobody else moves the queue on.
        if (framework->IsPassive()) ProcessDownloadQueue();
        *answer = IsDownloadInProgress() ? "Yes" : "No";
    } else if (is("ZGetNbDownloadRequests")) {
        CountDownloads(answer);
    } else if (is("ZGetDownloadRequests")) {
        std::string list;
        ListDownloads(&list);
        *answer = list.c_str();
    } else if (is("ZGetCurRenderBox")) {
        *answer = "0.01 0.00 0.00 -0.01 0.00 0.00";  // always empty
    } else if (is("ZWPG.length")) {
        answer->Printf("%ld", GetGroupCount());
    } else {
        return GetNamedParam(name, answer, framework);
    }
    return kZDone;
}

// ---- Batches

// The value to set as a text; false when it is none that a parameter can have.
static bool GetBatchValue(const CZJsonObject& item, CZString* value) {
    double number = 0;
    bool flag = false;
    if (item.GetString("value", value) == kZJsonFound) return true;
    if (item.GetDouble("value", &number) == kZJsonFound) {
        char digits[32];
        const char* end =
            std::to_chars(digits, digits + sizeof digits, number, std::chars_format::general, 15).ptr;
        value->Assign(digits, int(end - digits));
        return true;
    }
    if (item.GetBool("value", &flag) != kZJsonFound) return false;
    *value = flag ? "true" : "false";
    return true;
}

int CZWebIntegrationMgr::ExecCmdBatch(const char* batch, char** text, int* length, CZFramework* framework) {
    CZJsonObject items;
    const bool isArray = items.Parse(batch) == kZJsonArray;
    const int count = isArray ? items.GetCount() : 0;
    std::string answer = "[";
    int batchStatus = kZDone;

    char key[12] = "";
    for (int i = 0; i < count; ++i) {
        *std::to_chars(key, key + sizeof key - 1, i).ptr = '\0';
        if (i > 0) answer += ',';
        if (ZFailed(ExecBatchItem(items.GetRaw(key), &answer, framework))) batchStatus = kZBadArguments;
    }

    answer += ']';
    ZDeliverText(answer, text, length);
    return SetLastError(batchStatus);
}

// Appends the result of one command, and answers a failure when it counts as one.
int CZWebIntegrationMgr::ExecBatchItem(const char* text, std::string* answer, CZFramework* framework) {
    CZJsonObject item;
    CZString command, name, value;
    const bool isCommand = item.Parse(text) == kZJsonObject &&
                           item.GetString("cmd", &command) == kZJsonFound &&
                           item.GetString("name", &name) == kZJsonFound;

    int status = kZBadArguments;
    if (isCommand && command.EqualsText("SetWebParamValue")) {
        if (GetBatchValue(item, &value)) status = SetWebParam(name.c_str(), value.c_str(), framework);
    } else if (isCommand && command.EqualsText("GetWebParamValue")) {
        char* found = nullptr;
        int length = 0;
        status = GetWebParam(name.c_str(), &found, &length, framework);
        if (status > 0) {
            // The length can be more than the text has; blanks in front make up for it.
            const size_t size = strlen(found);
            *answer += "{\"value\":\"";
            answer->append(size_t(length) > size ? size_t(length) - size : 0, ' ');
            answer->append(found, size);
            *answer += "\",\"rc\":" + std::to_string(status) + "}";
            ZFree(found);
            return status;
        }
        ZFree(found);
    }

    // With error reporting off a failure reads as 0; a batch always tells what it was.
    const bool isFailure = status <= 0;
    if (status == 0) status = m_lastStatus;
    *answer += "{\"rc\":" + std::to_string(status) + "}";
    return isFailure ? int(kZBadArguments) : status;
}

// ---- Scripts and focus

int CZWebIntegrationMgr::RunScript(const char* script) {
    if (!m_host || !script || !*script) return kZFailed;
    if (ZIsScriptCall(script)) return m_host->RunScript(script);

    // Tell the user what was held back, without a character that could end the alert's own text.
    constexpr size_t kShownLength = 50;
    std::string shown(script, strnlen(script, kShownLength));
    for (char& c : shown)
        if (c == '"' || c == '\'' || c == '\\' || uint8_t(c) < ' ' || c == 0x7F) c = ' ';
    if (strlen(script) > kShownLength) shown += "...";
    const std::string alert =
        "alert(\"Execution of this script was blocked by VrelPlayer:\\n" + shown + "\")";
    m_host->RunScript(alert.c_str());
    return kZFailed;
}

void CZWebIntegrationMgr::RequestFocus(bool force) {
    if (m_host) m_host->TakeFocus(force);
}

// ---- What waits for the end of a call

void CZWebIntegrationMgr::RunAfterCall(CZFramework* framework, std::function<void()> work) {
    struct Waiting {
        std::weak_ptr<const bool> life;
        CZFramework* framework;
        std::function<void()> work;
    };
    framework->RunAfterCall(
        [](void* context) {
            const std::unique_ptr<Waiting> waiting(static_cast<Waiting*>(context));
            if (waiting->life.expired()) return;
            const CZFramework::CallScope call(waiting->framework);
            waiting->work();
        },
        new Waiting{m_life, framework, std::move(work)});
}

// ---- Web parameters

int CZWebIntegrationMgr::AddGroup() {
    m_groups.emplace_back();
    return GetGroupCount() - 1;
}

void CZWebIntegrationMgr::AddWebParam(std::shared_ptr<CZWebParam> param, int group) {
    if (group >= 0 && group < GetGroupCount()) m_groups[size_t(group)].Add(param);
    m_webParams.Add(std::move(param));
}

void CZWebIntegrationMgr::PruneWebParams() {
    for (CZWebParamList& group : m_groups) group.Prune();
    m_webParams.Prune();
}

void CZWebIntegrationMgr::ClearWebParams() {
    m_groups.clear();
    m_webParams.Clear();
}

std::vector<std::shared_ptr<CZWebParam>> CZWebIntegrationMgr::ResolveWebParams(
    const char* name, const CZFramework* framework) const {
    std::string_view text(name);
    if (text.empty()) return {};
    std::shared_ptr<CZWebParam> found;
    const size_t point = text.find('.');
    if (point == std::string_view::npos) {
        const int index = ZCutIndex(&text);
        if (index < 0) return m_webParams.Find(text);
        found = m_webParams.Find(text, size_t(index));
    } else if (text.starts_with("ZWPG")) {
        std::string_view groupName = text.substr(0, point);
        const int group = ZCutIndex(&groupName);
        if (group >= 0 && group < GetGroupCount())
            found = m_groups[size_t(group)].Find(text.substr(point + 1), 0);
    } else if (CZWorld* world = framework->GetCurrentWorld()) {
        found = ZFindParamByPath(world, text);
    }
    if (!found) return {};
    return {std::move(found)};
}

// Every one of the name gets the value; the first failure is the answer.
int CZWebIntegrationMgr::SetNamedParam(const char* name, const char* value, CZFramework* framework) {
    const auto params = ResolveWebParams(name, framework);
    int answer = params.empty() ? int(kZUnknownParam) : int(kZDone);
    for (const auto& param : params) {
        const int status = param->SetValue(value, framework);
        if (ZFailed(status) && !ZFailed(answer)) answer = status;
    }
    return answer;
}

int CZWebIntegrationMgr::GetNamedParam(const char* name, CZString* answer,
                                       const CZFramework* framework) const {
    const auto params = ResolveWebParams(name, framework);
    if (params.empty()) return kZUnknownParam;
    CZParamValue value;
    if (ZFailed(params.front()->GetValue(&value))) return kZFailed;
    value.ToText(answer);
    return kZDone;
}
