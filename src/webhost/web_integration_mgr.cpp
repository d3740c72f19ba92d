/*
 * Sets and reads named values for the page, one at a time or in JSON batches, and passes permitted
 * scripts to the host. A name goes first to the prefix table, then for queries to a list of fixed
 * names, and last to the parameters, found by name, group or path. SetWebParam and GetWebParam
 * keep the real status in m_lastStatus but return what GetReportedStatus makes of it, so the batch
 * code goes back to the stored one.
 */
#include "webhost/web_integration_mgr.h"

#include <charconv>
#include <cstring>

#include "core/param_value.h"
#include "core/product_version.h"
#include "core/script_call.h"
#include "framework/framework.h"
#include "framework/viewer3d.h"
#include "framework/viewer_set.h"
#include "raytracer/rt_controller.h"
#include "render_gl/graph_port.h"
#include "webhost/json_object.h"
#include "webhost/param_path.h"
#include "webhost/web_commands.h"
#include "webhost/web_param.h"

CZWebIntegrationMgr::CZWebIntegrationMgr(CZFramework* framework) : m_framework(framework) {}
CZWebIntegrationMgr::~CZWebIntegrationMgr() = default;

CZWebIntegrationMgr* CZWebIntegrationMgr::Create(CZFramework* framework) {
    framework->SetWebIntegration(std::make_unique<CZWebIntegrationMgr>(framework));
    return Get(framework);
}

CZWebIntegrationMgr* CZWebIntegrationMgr::Get(const CZFramework* framework) {
    return static_cast<CZWebIntegrationMgr*>(framework->GetWebIntegration());
}

void CZWebIntegrationMgr::Detach() {
    ClearWebParams();
    m_downloads.Cancel();
    DetachHost();
}

// ---- Status codes

int CZWebIntegrationMgr::SetLastError(int status) {
    m_lastStatus = status;
    return GetReportedStatus();
}

int CZWebIntegrationMgr::GetReportedStatus() const {
    // With reporting off, anything but kZDone is returned as 0. m_lastStatus keeps the real code,
    // which the page can still read as "ZLastError".
    return m_errorReporting || m_lastStatus == kZDone ? m_lastStatus : 0;
}

// ---- Setting and reading

namespace {

// The functions for each prefix. A family may lack a setter or a getter.
constexpr struct Family {
    std::string_view prefix;
    bool goesByPlaces;  // the setter depends on the places of objects
    int (*set)(CZWebIntegrationMgr* web, const std::string& name, const std::string& value);
    int (*get)(CZWebIntegrationMgr* web, const std::string& name, std::string* answer);
} kFamilies[] = {
    {"ZFunction", true, ZExecFunction, nullptr},
    {"ZDownloadTKS_", false, ZSetStreamDownload, nullptr},
    {"ZDownload_", false, ZSetDownloads, nullptr},
    {"ZMeasurements_", false, ZSetMeasurements, ZGetMeasurementPrint},
    {"ZMultiLayers_", true, ZRenderLayers, ZGetLayerImage},
    {"ZMO_", false, ZExecMacroObjectCommand, nullptr},
    {"ZMO", false, ZSetMacroObject, ZGetMacroObject},
    {"ZGetImageStream_JPEG", false, nullptr, ZGetImageStream},
    {"ZGetImageDataByRef_JPEG", false, nullptr, ZGetImageDataByRef},
};

// The first family with a matching prefix that has the requested function.
const Family* FindFamily(std::string_view name, auto Family::*way) {
    // A missing function makes the search go on, so order matters only among prefixes that
    // overlap. Setting "ZMO_x" finds "ZMO_", which has to stand before "ZMO"; reading it passes
    // over that entry and reaches "ZMO" with "_x" as the rest.
    for (const Family& family : kFamilies)
        if (family.*way && name.starts_with(family.prefix)) return &family;
    return nullptr;
}

}  // namespace

// A script may set thousands of values before it reads any. So setting only records the changes. Queries, and
// commands that depend on the places of objects, first bring the scene up to date.

int CZWebIntegrationMgr::SetWebParam(const char* name, const char* value) {
    const Family* family = FindFamily(name, &Family::set);
    if (family && family->goesByPlaces) m_framework->FinishUpdate();
    return SetLastError(family ? family->set(this, name + family->prefix.size(), value)
                               : SetNamedParam(name, value));
}

int CZWebIntegrationMgr::GetWebParam(const char* name, std::optional<std::string>* answer) {
    m_framework->FinishUpdate();
    std::string& text = answer->emplace();
    const Family* family = FindFamily(name, &Family::get);
    const int status =
        family ? family->get(this, name + family->prefix.size(), &text) : AnswerQuery(name, &text);
    // The getter has written straight into the caller's answer, which is taken back here on
    // failure. The test uses the unmasked status, so a failed query has no answer even when the
    // page is told 0.
    if (status <= 0) answer->reset();
    // The query for a layer stores its own status, if any.
    return family && family->get == ZGetLayerImage ? status : SetLastError(status);
}

int CZWebIntegrationMgr::AnswerQuery(const std::string& name, std::string* answer) {
    const CZViewerSet* viewers = m_framework->GetViewerSet();
    const CZViewer3D* viewer = viewers->GetActiveViewer();
    CZString text;
    // This query succeeds and GetWebParam then stores kZDone, so the old code can be read only
    // once.
    if (name == "ZLastError") {
        *answer = std::to_string(m_lastStatus);
    } else if (name == "ZVersionInfo") {
        *answer = kZProductVersion;
    } else if (name == "ZBuildDate") {
        *answer = std::string(kZBuildDate) + ", 07:31:40";
    } else if (name == "ZHardwareAccel") {
        if (!viewer || !viewer->GetPort()) return kZFailed;
        *answer = viewer->GetPort()->IsHardwareAccelerated() ? "Yes" : "No";
    } else if (name == "ZPerformanceStats") {
        const CZRTController* tracer = viewers->GetRTController(viewer);
        if (tracer)
            text.Printf("RT time=%.1fs - Elapsed time=%.1fs", tracer->GetRenderTime() * 0.001,
                        tracer->GetElapsedTime() * 0.001);
        *answer = tracer ? text.c_str() : "none";
    } else if (name == "ZImageQuality") {
        *answer = kZImageQualities[m_pictures.quality];
    } else if (name == "ZLastGeneratedImage_JPEG") {
        if (!m_framework->IsAuthoringMode() || !m_pictures.lastFile.FileExists()) return kZFailed;
        *answer = m_pictures.lastFile.c_str();
    } else if (name == "ZIsDownloadInProgress") {
        // Without ticks, nothing else would advance the queue.
        if (m_framework->IsPassive() || m_pictures.isServerMode) ProcessDownloadQueue();
        *answer = IsDownloadInProgress() ? "Yes" : "No";
    } else if (name == "ZGetNbDownloadRequests") {
        m_downloads.Count(answer);
    } else if (name == "ZGetDownloadRequests") {
        m_downloads.List(answer);
    } else if (name == "ZGetCurRenderBox") {
        *answer = "0.01 0.00 0.00 -0.01 0.00 0.00";  // always empty
    } else if (name == "ZWPG.length") {
        *answer = std::to_string(GetGroupCount());
    } else {
        // Any other name is looked up among the parameters, so one that bears a name from the list
        // above can't be read by that plain name.
        return GetNamedParam(name, answer);
    }
    return kZDone;
}

// ---- Batches

// Converts the value to a text; false for types that no parameter has.
static bool GetBatchValue(const CZJsonObject& item, CZString* value) {
    double number = 0;
    bool flag = false;
    if (item.GetString("value", value) == kZJsonFound) {
        // Only quotes are unescaped: descriptions of materials contain many of them, while paths contain
        // single backslashes.
        value->ReplaceAll("\\\"", "\"");
        return true;
    }
    if (item.GetDouble("value", &number) == kZJsonFound) {
        // 15 significant digits turn 0.1 back into "0.1", where 17 would show 0.10000000000000001.
        // The longest results stay well under 32 characters, and since to_chars writes no NUL, the
        // length is passed on.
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

int CZWebIntegrationMgr::ExecCmdBatch(const char* batch, std::optional<std::string>* answer) {
    CZJsonObject items;
    const bool isArray = items.Parse(batch) == kZJsonArray;
    // Text that isn't an array counts as an empty batch: the answer is "[]" and the status kZDone.
    const int count = isArray ? items.GetCount() : 0;
    std::string results = "[";
    int batchStatus = kZDone;

    char key[12] = "";
    for (int i = 0; i < count; ++i) {
        *std::to_chars(key, key + sizeof key - 1, i).ptr = '\0';
        if (i > 0) results += ',';
        // A failed command doesn't stop the ones after it. However it failed, the batch as a whole
        // gets kZBadArguments.
        if (ZFailed(ExecBatchItem(items.GetRaw(key), &results))) batchStatus = kZBadArguments;
    }
    *answer = results + ']';
    return SetLastError(batchStatus);
}

// Runs one command and appends its result, including the status if it failed.
int CZWebIntegrationMgr::ExecBatchItem(const char* text, std::string* answer) {
    CZJsonObject item;
    CZString command, name, value;
    const bool isCommand = item.Parse(text) == kZJsonObject &&
                           item.GetString("cmd", &command) == kZJsonFound &&
                           item.GetString("name", &name) == kZJsonFound;

    int status = kZBadArguments;
    if (isCommand && command.EqualsText("SetWebParamValue")) {
        if (GetBatchValue(item, &value)) status = SetWebParam(name.c_str(), value.c_str());
        // Switches don't accept "true" and "false", but "Yes" and "No".
        bool flag = false;
        // m_lastStatus is tested because status may have been masked. The boolean true is thus
        // tried as "true" first, and as "Yes" if that fails.
        if (ZFailed(m_lastStatus) && item.GetBool("value", &flag) == kZJsonFound)
            status = SetWebParam(name.c_str(), flag ? "Yes" : "No");
    } else if (isCommand && command.EqualsText("GetWebParamValue")) {
        std::optional<std::string> found;
        status = GetWebParam(name.c_str(), &found);
        if (status > 0) {
            // Some answers contain their terminating zero. Blanks at the front take its place.
            const size_t size = strlen(found->c_str());
            *answer += "{\"value\":\"";
            // An answer of 4 bytes, "abc" and a NUL, is written as one blank and "abc", so it
            // keeps its length of 4.
            answer->append(found->size() - size, ' ');
            answer->append(*found, 0, size);
            *answer += "\",\"rc\":" + std::to_string(status) + "}";
            return status;
        }
    }

    // With error reporting off, the status reads as 0. A batch always reports the real one.
    const bool isFailure = status <= 0;
    if (status == 0) status = m_lastStatus;
    *answer += "{\"rc\":" + std::to_string(status) + "}";
    return isFailure ? int(kZBadArguments) : status;
}

// ---- Downloads

bool CZWebIntegrationMgr::IsDownloadInProgress() const {
    // Requests that still wait in the queue count too, even without a host.
    return (m_host && m_host->IsDownloadInProgress()) || m_downloads.HasWaitingRequest();
}

// ---- Scripts and focus

int CZWebIntegrationMgr::RunScript(const char* script) {
    return RunOrRefuse(script, ZIsScriptCall(script));
}

int CZWebIntegrationMgr::RunCallback(const char* script) {
    return RunOrRefuse(script, ZIsPageCallback(script));
}

// RunScript and RunCallback differ only in the test behind isAllowed. A refused script gives
// kZFailed, whatever the alert itself returns.
int CZWebIntegrationMgr::RunOrRefuse(const char* script, bool isAllowed) {
    if (!m_host || !script || !*script) return kZFailed;
    if (isAllowed) return m_host->RunScript(script);

    // Tell the user which script was blocked, without characters that could end the alert's own text.
    constexpr size_t kShownLength = 50;
    std::string shown(script, strnlen(script, kShownLength));
    // Each such character becomes a blank, so f("x") is shown as f( x ). The cast keeps bytes
    // above 0x7F out of the control range, since as signed characters they would be negative and
    // so less than a blank.
    for (char& c : shown)
        if (c == '"' || c == '\'' || c == '\\' || uint8_t(c) < ' ' || c == 0x7F) c = ' ';
    if (strlen(script) > kShownLength) shown += "...";
    const std::string alert =
        "alert(\"Execution of this script was blocked by VrelPlayer:\\n" + shown + "\")";
    // Goes to the host directly, because RunScript of this class would put the alert itself to the
    // test.
    m_host->RunScript(alert.c_str());
    return kZFailed;
}

void CZWebIntegrationMgr::RequestFocus(bool force) {
    if (m_host) m_host->TakeFocus(force);
}

// ---- Work for the end of a call

void CZWebIntegrationMgr::RunAfterCall(std::function<void()> work) {
    // The closure holds no pointer to the manager, only a weak one to m_life. If that has expired,
    // the check returns before the framework pointer is used. The scope makes requests from within
    // the work wait for its end in turn.
    m_framework->RunAfterCall(
        [life = std::weak_ptr(m_life), framework = m_framework, work = std::move(work)] {
            if (life.expired()) return;
            const CZFramework::CallScope call(framework);
            work();
        });
}

// ---- Web parameters

int CZWebIntegrationMgr::AddGroup() {
    m_groups.emplace_back();
    return GetGroupCount() - 1;
}

void CZWebIntegrationMgr::AddWebParam(std::shared_ptr<CZWebParam> param, int group) {
    // The copy into the group has to come before the move below, which empties param. A group of
    // -1, or one that doesn't exist, puts the parameter only in the common list.
    if (group >= 0 && group < GetGroupCount()) m_groups[size_t(group)].Add(param);
    m_webParams.Add(std::move(param));
}

void CZWebIntegrationMgr::PruneWebParams() {
    // Pruning a group leaves the group itself in place, so the indices handed out by AddGroup
    // still hold.
    for (CZWebParamList& group : m_groups) group.Prune();
    m_webParams.Prune();
    m_replaced.Prune(m_framework);
}

void CZWebIntegrationMgr::ClearWebParams() {
    m_groups.clear();
    m_webParams.Clear();
    m_replaced.Clear();
}

// An empty result means not found. Without a point, a name with an index gives one parameter and a
// name alone gives all that bear it. "ZWPG" names choose a group by index, then its first
// parameter with the name after the first point. Other names with a point are paths into the
// current world.
std::vector<std::shared_ptr<CZWebParam>> CZWebIntegrationMgr::ResolveWebParams(std::string_view name) const {
    if (name.empty()) return {};
    std::shared_ptr<CZWebParam> found;
    const size_t point = name.find('.');
    if (point == std::string_view::npos) {
        const int index = ZCutIndex(&name);
        if (index < 0) return m_webParams.Find(name);
        found = m_webParams.Find(name, size_t(index));
    } else if (name.starts_with("ZWPG")) {
        std::string_view groupName = name.substr(0, point);
        const int group = ZCutIndex(&groupName);
        if (group >= 0 && group < GetGroupCount())
            found = m_groups[size_t(group)].Find(name.substr(point + 1), 0);
    } else if (CZWorld* world = m_framework->GetCurrentWorld()) {
        found = ZFindParamByPath(world, name);
    }
    if (!found) return {};
    return {std::move(found)};
}

// Sets all parameters with the name; returns the first failure.
int CZWebIntegrationMgr::SetNamedParam(std::string_view name, const char* value) {
    const auto params = ResolveWebParams(name);
    int answer = params.empty() ? int(kZUnknownParam) : int(kZDone);
    for (const auto& param : params) {
        const int status = param->SetValue(value, m_framework, &m_replaced);
        // A failure doesn't stop the loop, so the parameters after it are still set.
        if (ZFailed(status) && !ZFailed(answer)) answer = status;
    }
    return answer;
}

int CZWebIntegrationMgr::GetNamedParam(std::string_view name, std::string* answer) const {
    const auto params = ResolveWebParams(name);
    if (params.empty()) return kZUnknownParam;
    CZParamValue value;
    // Reading uses the first match alone: if three parameters share a name, SetNamedParam sets all
    // three, while this returns the value of one.
    if (ZFailed(params.front()->GetValue(&value))) return kZFailed;
    CZString text;
    value.ToText(&text);
    *answer = text.c_str();
    return kZDone;
}
