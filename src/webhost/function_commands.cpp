// The commands by which the page drives the frame loop, the drawing and the ray tracer.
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
#include "webhost/web_integration_mgr.h"

#include <cctype>
#include <cstdio>
#include <cstring>

namespace {

constexpr float kForcedTick = 0.1f;  // seconds
constexpr int kAuthorsOnly = -6;
constexpr int kMediumQuality = 2;

// Brings the scene up to date with one tick of the given length; inside a tick the requests alone do.
int UpdateFully(CZFramework* framework, float tick, bool redraw) {
    CZUpdateScheduler* scheduler = framework->GetUpdateScheduler();
    CZViewerSet* viewers = framework->GetViewerSet();
    scheduler->RequestUpdate();
    scheduler->RequestRedraw();
    if (CZViewer3D* viewer = viewers->GetActiveViewer()) viewer->InvalidateAccumulation();
    if (scheduler->IsInTick()) return kZDone;

    scheduler->OnTimerTick(tick, false);
    CZViewer3D* viewer = viewers->GetActiveViewer();
    if (redraw && viewer && viewer->IsReadyToDraw())
        viewer->RenderFrame(framework->HasTimeline(), framework->IsTimelineMode(), 1);
    return kZDone;
}

CZFullKS* GetPlaceOfMacroObject(const CZString& moid, const CZFramework* framework) {
    const CZObject* object = ZReadMacroObject(moid.c_str(), framework->GetCurrentWorld());
    return object ? object->GetKS() : nullptr;
}

// Hangs one macro object on another, as they stand. A description that names no two of them does nothing.
void AddHinge(const char* description, CZFramework* framework) {
    CZConstraintInfo info;
    info.Parse(description);
    CZFullKS* child = GetPlaceOfMacroObject(info.to, framework);
    CZFullKS* parent = GetPlaceOfMacroObject(info.from, framework);
    if (!child || !parent || child == parent) return;

    auto* hinge = static_cast<CZPinJointCns*>(framework->CreateProcessor(kZClassPinJointCns));
    hinge->Setup(child, parent, framework->GetPoseMixer(child, kZMixerPriorityJoint, true), false);
    CZOrientation orientation;
    orientation.SetFromAngles(info.orientation * (kZPi / 180));
    hinge->SetAnchorPosition(info.position);
    hinge->SetAnchorOrientation(orientation);
    framework->AddProcessor(hinge, true);

    hinge->SetFree(info.free);
    hinge->SetLimited(true);
    hinge->SetMinAngle(0);
    hinge->SetMaxAngle(float(info.range) * (kZPi / 180));
}

// "(Yes,High)": whether to begin anew, and how well to draw.
int RedrawTraced(const char* arguments, CZRTController* tracer) {
    constexpr char kQualities[] = "LMH";
    char restart = 0, quality = 0;
    if (sscanf(arguments, "(%1c%*[^,],%1c", &restart, &quality) != 2) return kZFailed;
    restart = char(toupper(uint8_t(restart)));
    quality = char(toupper(uint8_t(quality)));
    const char* level = quality == 'N' ? kQualities : strchr(kQualities, quality);
    if ((restart != 'Y' && restart != 'N') || !level) return kZFailed;
    if (!tracer) return kZNothingToDo;
    tracer->SetQualityMode(restart == 'Y', int(level - kQualities));
    return kZDone;
}

// ---- Authors store the scene, with its pictures in a folder beside it

int PublishContent(const char* path, CZFramework* framework) {
    if (!framework->IsAuthoringMode()) return kAuthorsOnly;
    CZString folder, name;
    ZGetDirectory(path, &folder);
    ZGetFileName(path, &name);
    if (!folder.HasText()) folder = ".";
    folder.Append("\\");
    CZString target(folder), pictures(folder);
    target.AppendString(name);
    pictures.Append("Textures\\");

    CZUpdateScheduler* scheduler = framework->GetUpdateScheduler();
    scheduler->SetKeepStreamOrder(true);
    CZWriterZWS_Browser writer;
    writer.SetFramework(framework);
    int status = writer.Write(target.c_str(), false, true, 0, 0);
    if (!ZFailed(status)) status = writer.WriteTextureFiles(pictures.c_str());
    writer.Detach();
    scheduler->SetKeepStreamOrder(false);
    return status;
}

int SetAuthoringMode(bool on, CZFramework* framework) {
    if (framework->IsAuthoringMode() == on) return kZNothingToDo;
    on ? framework->EnterAuthoringMode() : framework->LeaveAuthoringMode();
    return framework->IsAuthoringMode() == on ? kZDone : kAuthorsOnly;
}

// ---- Switches that always apply, and those of the active viewer's ray tracer

constexpr struct {
    const char* name;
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

}  // namespace

int CZWebIntegrationMgr::SetFunctionParam(const char* name, const char* value, CZFramework* framework) {
    return SetLastError(ExecFunction(name, value, framework));
}

int CZWebIntegrationMgr::ExecFunction(const char* name, const char* value, CZFramework* framework) {
    const char* function = name + strlen("ZFunction");
    const auto is = [function](const char* command) { return strcmp(function, command) == 0; };
    if (is("")) return ExecFunctionValue(value, framework);
    if (is("InitImageServerMode")) return SetImageServerMode(true, framework);
    if (is("TermImageServerMode")) return SetImageServerMode(false, framework);
    if (is("ForceFullUpdateAndRedrawWithDeltaRealTime")) {
        float tick = 0;
        ZScanFloats(value, &tick, 1);
        return UpdateFully(framework, tick, true);
    }
    if (is("SetImageQuality")) {
        SetImageQuality(value);
        return kZDone;
    }
    constexpr char kGenerateImage[] = "GenerateImage_JPEG";
    if (strncmp(function, kGenerateImage, strlen(kGenerateImage)) == 0) {
        if (!framework->IsAuthoringMode()) return kAuthorsOnly;
        return GenerateImageFile(value, function + strlen(kGenerateImage), framework);
    }
    if (is("PublishContent")) return PublishContent(value, framework);
    if (is("SetMinRenderBox")) {
        float sides[6];
        if (ZScanFloats(value, sides, 6) == 6)
            framework->GetViewerSet()->SetMinRenderBox(
                {{sides[0], sides[1], sides[2]}, {sides[3], sides[4], sides[5]}});
        return kZDone;
    }
    if (is("AddHinge") || is("AddSlider")) {
        AddHinge(value, framework);
        return kZDone;
    }
    return kZUnknownCommand;
}

int CZWebIntegrationMgr::ExecFunctionValue(const char* command, CZFramework* framework) {
    const auto is = [command](const char* other) { return strcmp(command, other) == 0; };
    const auto startsWith = [command](const char* other) {
        return strncmp(command, other, strlen(other)) == 0;
    };
    for (const auto& entry : kSwitches) {
        if (!is(entry.name)) continue;
        entry.run(framework);
        return kZDone;
    }
    if (is("ForceFullUpdate")) return UpdateFully(framework, kForcedTick, false);
    if (is("ForceFullUpdateAndRedraw")) return UpdateFully(framework, kForcedTick, true);

    // The active viewer.
    CZViewerSet* viewers = framework->GetViewerSet();
    CZViewer3D* viewer = viewers->GetActiveViewer();
    if (startsWith("PauseDrawing")) {
        if (!viewer) return kZFailed;
        viewer->PauseDrawing();
        return kZDone;
    }
    if (startsWith("ResumeDrawing")) {
        if (!viewer) return kZFailed;
        if (viewer->GetPauseCount() == 0) return kZNothingToDo;
        viewer->ResumeDrawing();
        return kZDone;
    }

    // Its ray tracer.
    CZRTController* tracer = viewers->GetRTController(viewer);
    if (startsWith("ForceRayTracingRedraw"))
        return RedrawTraced(command + strlen("ForceRayTracingRedraw"), tracer);
    if (startsWith("EnteringRayTracingMode")) {
        if (viewer) viewer->PrepareRayTracingMode();
        return kZDone;
    }
    for (const auto& entry : kTracerSwitches) {
        if (!is(entry.name)) continue;
        if (!tracer) return kZNothingToDo;
        (tracer->*entry.run)();
        return kZDone;
    }

    if (is("EnableAuthoringMode")) return SetAuthoringMode(true, framework);
    if (is("DisableAuthoringMode")) return SetAuthoringMode(false, framework);
    if (is("StartErrorReport") || is("StopErrorReport")) {
        SetErrorReporting(is("StartErrorReport"));
        return kZDone;
    }
    return kZUnknownCommand;
}

void CZWebIntegrationMgr::SetImageQuality(const char* level) {
    m_imageQuality = kMediumQuality;
    for (int i = 0; i < int(std::size(kZImageQualities)); ++i)
        if (strcmp(level, kZImageQualities[i]) == 0) m_imageQuality = i;
}

int CZWebIntegrationMgr::SetImageServerMode(bool on, CZFramework* framework) {
    if (m_imageServerMode == on) return kZNothingToDo;
    m_imageServerMode = on;
    CZUpdateScheduler* scheduler = framework->GetUpdateScheduler();
    if (on) {
        scheduler->SetRateAdaptation(false);
        scheduler->UpdateTimerPeriod();
        scheduler->PauseTimer();
    } else {
        scheduler->ResumeTimer();
    }
    return kZDone;
}
