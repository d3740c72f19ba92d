// The page's commands for downloads: which streams to load, how they join the scene, and the functions to
// call at their end.
#include <utility>

#include "core/number_text.h"
#include "core/status.h"
#include "webhost/web_commands.h"
#include "webhost/web_integration_mgr.h"

// Turns name and value pairs from the page into changes of the settings that the download queue
// keeps for it. One command collects the address, parent and mode of a stream until "Start" hands
// them to RequestStream. The other sets the page functions, the priority and the hold. The queue
// passes the priority and the success and error functions to a request when it creates it, so they
// must be set before "Start" to count for that stream.
constexpr int kLowPriority = -10;
constexpr int kNormalPriority = 0;
constexpr int kHighPriority = 10;

int ZSetStreamDownload(CZWebIntegrationMgr* web, const std::string& name, const std::string& value) {
    CZPageDownloads& page = web->GetDownloads().GetPageSettings();
    if (name == "URL") {
        // A new address drops the parent, so "ParentMOID" must come after "URL". The parent is
        // dropped even when an empty value is refused and the old address stays.
        page.parentMoid = -1;
        if (value.empty()) return kZFailed;
        page.streamAddress = value.c_str();
        return kZDone;
    }
    if (name == "ParentMOID") {
        // -1 means no parent: the queue attaches a loaded root only for numbers from 0 up.
        page.parentMoid = -1;
        ZScanLongs(value.c_str(), &page.parentMoid, 1);
        return kZDone;
    }
    if (name == "Mode") {
        constexpr std::pair<const char*, EZReaderMode> kModes[] = {
            {"Replace", kZReaderModeReplace},
            {"Merge", kZReaderModeMerge},
            {"MergeAndConnect", kZReaderModeMergeAndConnect},
        };
        for (const auto& [modeName, mode] : kModes) {
            if (value != modeName) continue;
            page.mode = mode;
            return kZDone;
        }
        // An unknown mode leaves the earlier one in place.
        return kZFailed;
    }
    // Unknown names end here too. The settings outlive a start, so a second "Start" requests the
    // same stream again.
    if (name != "Start" || !page.streamAddress.HasText() || page.mode == kZReaderModeNone) return kZFailed;
    // Copy the address: starting the download can call page functions, which may change it.
    const CZString address = page.streamAddress;
    return web->GetDownloads().RequestStream(address.c_str(), page.parentMoid, page.mode, nullptr);
}

int ZSetDownloads(CZWebIntegrationMgr* web, const std::string& name, const std::string& value) {
    CZPageDownloads& page = web->GetDownloads().GetPageSettings();
    const std::pair<const char*, CZString*> callbacks[] = {
        {"SuccessCallback", &page.successCallback},
        {"ErrorCallback", &page.errorCallback},
        {"EmptyBufferCallback", &page.emptyBufferCallback},
    };
    for (const auto& [callbackName, callback] : callbacks) {
        if (name != callbackName) continue;
        *callback = value == "none" ? "" : value.c_str();
        return kZDone;
    }

    // Values other than "High" and "Low" give the normal priority. The buffering commands ignore
    // their value; holding stops new starts, not downloads that are already running.
    if (name == "Priority")
        page.priority = value == "High" ? kHighPriority : value == "Low" ? kLowPriority : kNormalPriority;
    else if (name == "EnableBufferingMode" || name == "DisableBufferingMode")
        page.isHeld = name == "EnableBufferingMode";
    else
        return kZFailed;
    return kZDone;
}
