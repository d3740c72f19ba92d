// The page's commands for the frame loop, drawing and the ray tracer.
#include <algorithm>
#include <cctype>
#include <cstdio>
#include <cstring>

#include "animation/constraint_info.h"
#include "animation/pin_joint_cns.h"
#include "behavior/event_dispatcher.h"
#include "core/number_text.h"
#include "core/paths.h"
#include "framework/framework.h"
#include "framework/update_scheduler.h"
#include "framework/viewer3d.h"
#include "framework/viewer_set.h"
#include "persist/interface_persister.h"
#include "persist/stream_writer.h"
#include "raytracer/rt_controller.h"
#include "scene/full_ks.h"
#include "scene/pose_mixer.h"
#include "scene/world.h"
#include "webhost/option_text.h"
#include "webhost/web_commands.h"
#include "webhost/web_integration_mgr.h"

namespace {

// Runs the page's commands on the framework, its active viewer and that viewer's ray tracer.
// ZExecFunction is the entry: with an empty name, the value is the command itself and goes to
// ExecValue; otherwise the name selects the command and the value is its argument. ExecValue tries
// the framework's switches first, then the commands for the viewer, the tracer and authoring. The
// status tells the page whether a command ran, had nothing to do, needs authoring mode or is
// unknown. The settings for pictures are only stored here, and are read when a picture is
// exported.
constexpr float kForcedTick = 0.1f;  // seconds
constexpr int kAuthorsOnly = -6;
constexpr int kMediumQuality = 2;

// Brings the scene up to date with one tick of the given length. Inside a tick, it only requests the update
// and the redraw.
int UpdateFully(CZFramework* framework, float tick, bool redraw) {
    CZUpdateScheduler* scheduler = framework->GetUpdateScheduler();
    CZViewerSet* viewers = framework->GetViewerSet();
    // Both requests are made before the check for a running tick, so that a call from inside one
    // still leaves them pending.
    scheduler->RequestUpdate();
    scheduler->RequestRedraw();
    if (CZViewer3D* viewer = viewers->GetActiveViewer()) viewer->InvalidateAccumulation();
    // Stops a tick from being run inside another. The redraw flag has no effect then, and the
    // caller still gets kZDone.
    if (scheduler->IsInTick()) return kZDone;

    scheduler->OnTimerTick(tick, false);
    // Ask for the active viewer again instead of using the pointer from before the tick.
    CZViewer3D* viewer = viewers->GetActiveViewer();
    if (redraw && viewer && viewer->IsReadyToDraw()) viewer->RenderFrame(1);
    return kZDone;
}

// Returns null when the text names no object in the current world, or when the object has no place
// of its own.
CZFullKS* GetPlaceOfMacroObject(const CZString& moid, const CZFramework* framework) {
    const CZObject* object = ZReadMacroObject(moid.c_str(), framework->GetCurrentWorld());
    return object ? object->GetKS() : nullptr;
}

// Connects two macro objects with a hinge, at their present places. A description that doesn't name two of
// them has no effect.
void AddHinge(const char* description, CZFramework* framework) {
    CZConstraintInfo info;
    info.Parse(description);
    // "to" names the child, whose pose the hinge drives through its mixer; "from" names the parent
    // it hangs on. An object can't be hinged to itself.
    CZFullKS* child = GetPlaceOfMacroObject(info.to, framework);
    CZFullKS* parent = GetPlaceOfMacroObject(info.from, framework);
    if (!child || !parent || child == parent) return;

    auto* hinge = static_cast<CZPinJointCns*>(framework->CreateProcessor(kZClassPinJointCns));
    hinge->Setup(child, parent, framework->GetPoseMixer(child, kZMixerPriorityJoint, true), false);
    hinge->SetAnchorPosition(info.position);
    // The description gives angles in degrees and the hinge takes radians: 90 becomes about 1.571.
    hinge->SetAnchorOrientation(CZOrientation::FromAngles(info.orientation * (kZPi / 180)));
    framework->AddProcessor(hinge, true);

    hinge->SetFree(info.free);
    hinge->SetLimited(true);
    hinge->SetMinAngle(0);
    // The hinge turns from 0 up to the range, so a range of 180 degrees allows angles from 0 to
    // about 3.142.
    hinge->SetMaxAngle(float(info.range) * (kZPi / 180));
}

// Arguments like "(Yes,High)": whether to start again, and the quality.
int RedrawTraced(const char* arguments, CZRTController* tracer) {
    // The position of a letter is the quality mode: L is 0, M is 1 and H is 2. N also gives 0.
    constexpr char kQualities[] = "LMH";
    char restart = 0, quality = 0;
    // For "(Yes,High)" this reads 'Y', skips "es", matches the comma and reads 'H'. The skip needs
    // at least one character, so a first word of a single letter is refused.
    if (sscanf(arguments, "(%1c%*[^,],%1c", &restart, &quality) != 2) return kZFailed;
    restart = char(toupper(uint8_t(restart)));
    quality = char(toupper(uint8_t(quality)));
    // strchr would also find the terminating zero, but quality can't be zero here, because sscanf
    // has read both characters.
    const char* level = quality == 'N' ? kQualities : strchr(kQualities, quality);
    if ((restart != 'Y' && restart != 'N') || !level) return kZFailed;
    // Checked after the arguments, so malformed ones give kZFailed even without a tracer.
    if (!tracer) return kZNothingToDo;
    tracer->SetQualityMode(restart == 'Y', int(level - kQualities));
    return kZDone;
}

// ---- Storing the scene, for authors, with its pictures in a folder beside it

int PublishContent(const char* path, CZFramework* framework) {
    if (!framework->IsAuthoringMode()) return kAuthorsOnly;
    CZString folder, name;
    ZGetDirectory(path, &folder);
    ZGetFileName(path, &name);
    // A path without a folder means the current one: the scene then goes to ".\" and its pictures
    // to ".\Textures\".
    if (!folder.HasText()) folder = ".";
    folder.Append("\\");
    CZString target(folder), pictures(folder);
    target.AppendString(name);
    pictures.Append("Textures\\");

    CZUpdateScheduler* scheduler = framework->GetUpdateScheduler();
    // Must be switched off again below, so a failure is kept in status instead of returning early.
    scheduler->SetKeepStreamOrder(true);
    CZWriterZWS_Browser writer;
    writer.SetFramework(framework);
    writer.options.plainBanner = true;  // downloads are refused with the other one
    int status = writer.Write(target.c_str(), true);
    // Pictures are written only after the scene itself was stored. The status of the step that
    // failed is returned.
    if (!ZFailed(status)) status = writer.WriteTextureFiles(pictures.c_str());
    writer.Detach();
    scheduler->SetKeepStreamOrder(false);
    return status;
}

int SetAuthoringMode(bool on, CZFramework* framework) {
    if (framework->IsAuthoringMode() == on) return kZNothingToDo;
    on ? framework->EnterAuthoringMode() : framework->LeaveAuthoringMode();
    // Entering or leaving may be refused, so compare the mode that resulted with the wanted one.
    return framework->IsAuthoringMode() == on ? kZDone : kAuthorsOnly;
}

// ---- Settings that always apply, and those of the active viewer's ray tracer

constexpr struct {
    const char* name;
    // The entries are lambdas without captures, which convert to plain function pointers.
    void (*run)(CZFramework* framework);
} kSwitches[] = {
    {"ForceImmediateUpdate", [](CZFramework* f) { f->ForceUpdate(); }},
    {"EnableAutoClockControl", [](CZFramework* f) { f->GetUpdateScheduler()->EnableAutoClock(); }},
    {"DisableAutoClockControl", [](CZFramework* f) { f->GetUpdateScheduler()->DisableAutoClock(); }},
    {"EnableUserInteractions", [](CZFramework* f) { f->GetEventDispatcher()->Resume(); }},
    {"DisableUserInteractions", [](CZFramework* f) { f->GetEventDispatcher()->Suspend(); }},
    {"EnableGeometrySharing", [](CZFramework* f) { f->GetInterfacePersister()->SetGeometrySharing(true); }},
    {"DisableGeometrySharing", [](CZFramework* f) { f->GetInterfacePersister()->SetGeometrySharing(false); }},
    {"EnableRayTracing", [](CZFramework* f) { f->GetViewerSet()->EnterRayTracingView(); }},
    {"DisableRayTracing", [](CZFramework* f) { f->GetViewerSet()->LeaveRayTracingView(); }},
    {"EnableStatsDisplay",
     [](CZFramework* f) { f->GetViewerSet()->SetDisplayFlags(kZDisplayStatistics, true); }},
    {"DisableStatsDisplay",
     [](CZFramework* f) { f->GetViewerSet()->SetDisplayFlags(kZDisplayStatistics, false); }},
};

// These run on the tracer, so ExecValue checks that there is one before it calls through the
// member pointer.
constexpr struct {
    const char* name;
    void (CZRTController::*run)();
} kTracerSwitches[] = {
    {"ForceEarlyComplete", &CZRTController::ForceEarlyComplete},
    {"EnableLegacyRayTracingMode", &CZRTController::EnableLegacyMode},
    {"DisableLegacyRayTracingMode", &CZRTController::DisableLegacyMode},
    {"EnableSmartUpdate", &CZRTController::EnableSmartUpdate},
    {"DisableSmartUpdate", &CZRTController::DisableSmartUpdate},
};

// ---- Settings for exported pictures

int SetImageServerMode(CZWebIntegrationMgr* web, bool on) {
    // Ignoring a repeated command keeps each PauseTimer paired with one ResumeTimer.
    if (web->GetPictures().isServerMode == on) return kZNothingToDo;
    web->GetPictures().isServerMode = on;
    CZUpdateScheduler* scheduler = web->GetFramework()->GetUpdateScheduler();
    if (on) {
        scheduler->SetRateAdaptation(false);
        scheduler->UpdateTimerPeriod();
        // With the timer paused, the scene is brought up to date by the tick that the image export
        // runs before it draws each picture.
        scheduler->PauseTimer();
    } else {
        scheduler->ResumeTimer();
    }
    return kZDone;
}

int SetImageQuality(CZWebIntegrationMgr* web, const std::string& level) {
    // The index of the name in the table is the quality. An unknown name selects medium quality
    // and still reports kZDone.
    const auto found = std::find(std::begin(kZImageQualities), std::end(kZImageQualities), level);
    web->GetPictures().quality =
        found == std::end(kZImageQualities) ? kMediumQuality : int(found - kZImageQualities);
    return kZDone;
}

// ---- The command in the value of "ZFunction"

int ExecValue(CZWebIntegrationMgr* web, const std::string& command) {
    CZFramework* framework = web->GetFramework();
    for (const auto& entry : kSwitches) {
        if (command != entry.name) continue;
        entry.run(framework);
        return kZDone;
    }
    if (command == "ForceFullUpdate") return UpdateFully(framework, kForcedTick, false);
    if (command == "ForceFullUpdateAndRedraw") return UpdateFully(framework, kForcedTick, true);

    // Commands for the active viewer.
    CZViewerSet* viewers = framework->GetViewerSet();
    CZViewer3D* viewer = viewers->GetActiveViewer();
    // Only the start is compared, so any text after the name is accepted and ignored. The same
    // holds for "ResumeDrawing" and "EnteringRayTracingMode".
    if (command.starts_with("PauseDrawing")) {
        if (!viewer) return kZFailed;
        viewer->PauseDrawing();
        return kZDone;
    }
    if (command.starts_with("ResumeDrawing")) {
        if (!viewer) return kZFailed;
        // Resuming without an earlier pause is reported as nothing to do, and the viewer isn't
        // called.
        if (viewer->GetPauseCount() == 0) return kZNothingToDo;
        viewer->ResumeDrawing();
        return kZDone;
    }

    // Commands for its ray tracer.
    CZRTController* tracer = viewers->GetRTController(viewer);
    constexpr std::string_view kRedraw = "ForceRayTracingRedraw";
    // The rest of the command holds the arguments: "ForceRayTracingRedraw(Yes,High)" passes on
    // "(Yes,High)".
    if (command.starts_with(kRedraw)) return RedrawTraced(command.c_str() + kRedraw.size(), tracer);
    if (command.starts_with("EnteringRayTracingMode")) {
        if (viewer) viewer->PrepareRayTracingMode();
        return kZDone;
    }
    for (const auto& entry : kTracerSwitches) {
        if (command != entry.name) continue;
        // The name is known, so a missing tracer gives kZNothingToDo, not kZUnknownCommand.
        if (!tracer) return kZNothingToDo;
        (tracer->*entry.run)();
        return kZDone;
    }

    if (command == "EnableAuthoringMode") return SetAuthoringMode(true, framework);
    if (command == "DisableAuthoringMode") return SetAuthoringMode(false, framework);
    if (command == "StartErrorReport" || command == "StopErrorReport") {
        web->SetErrorReporting(command == "StartErrorReport");
        return kZDone;
    }
    return kZUnknownCommand;
}

}  // namespace

int ZExecFunction(CZWebIntegrationMgr* web, const std::string& name, const std::string& value) {
    CZFramework* framework = web->GetFramework();
    if (name.empty()) return ExecValue(web, value);
    if (name == "InitImageServerMode") return SetImageServerMode(web, true);
    if (name == "TermImageServerMode") return SetImageServerMode(web, false);
    if (name == "ForceFullUpdateAndRedrawWithDeltaRealTime") {
        // Here the page chooses the length of the tick, in place of kForcedTick.
        float tick = 0;
        ZScanFloats(value.c_str(), &tick, 1);
        return UpdateFully(framework, tick, true);
    }
    if (name == "SetImageQuality") return SetImageQuality(web, value);
    constexpr std::string_view kGenerateImage = "GenerateImage_JPEG";
    // The options follow directly in the name, and the value is the path:
    // "GenerateImage_JPEG(800,600)" passes on "(800,600)" as the size.
    if (name.starts_with(kGenerateImage)) {
        if (!framework->IsAuthoringMode()) return kAuthorsOnly;
        return ZGenerateImageFile(web, name.substr(kGenerateImage.size()), value);
    }
    if (name == "PublishContent") return PublishContent(value.c_str(), framework);
    if (name == "SetMinRenderBox") {
        float sides[6];
        // The box changes only when all six numbers could be read; otherwise the old one stays,
        // and the page still gets kZDone.
        if (ZScanFloats(value.c_str(), sides, 6) == 6)
            framework->GetViewerSet()->SetMinRenderBox(
                {{sides[0], sides[1], sides[2]}, {sides[3], sides[4], sides[5]}});
        return kZDone;
    }
    // Both commands create a hinge.
    if (name == "AddHinge" || name == "AddSlider") {
        // The page gets kZDone even when the description named no two objects and no hinge was
        // made.
        AddHinge(value.c_str(), framework);
        return kZDone;
    }
    return kZUnknownCommand;
}
