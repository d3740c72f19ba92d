// The commands by which the page drives the frame loop and the drawing.
#include "animation/constraint_info.h"
#include "animation/pin_joint_cns.h"
#include "core/number_text.h"
#include "framework/framework.h"
#include "framework/update_scheduler.h"
#include "framework/viewer3d.h"
#include "framework/viewer_set.h"
#include "scene/full_ks.h"
#include "scene/pose_mixer.h"
#include "scene/world.h"
#include "webhost/web_integration_mgr.h"

#include <cstring>

namespace {

constexpr float kForcedTick = 0.1f;  // seconds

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
    int number = 0;
    const CZWorld* world = framework->GetCurrentWorld();
    const CZObject* object =
        world && ZScanLongs(moid.c_str(), &number, 1) == 1 ? world->GetMacroObject(number) : nullptr;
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
    if (is("ForceImmediateUpdate")) {
        framework->ForceUpdate();
        return kZDone;
    }
    if (is("ForceFullUpdate")) return UpdateFully(framework, kForcedTick, false);
    if (is("ForceFullUpdateAndRedraw")) return UpdateFully(framework, kForcedTick, true);

    if (startsWith("PauseDrawing") || startsWith("ResumeDrawing")) {
        CZViewer3D* viewer = framework->GetViewerSet()->GetActiveViewer();
        if (!viewer) return kZFailed;
        if (startsWith("PauseDrawing")) {
            viewer->PauseDrawing();
        } else {
            if (viewer->GetPauseCount() == 0) return kZNothingToDo;
            viewer->ResumeDrawing();
        }
        return kZDone;
    }

    if (is("StartErrorReport") || is("StopErrorReport")) {
        SetErrorReporting(is("StartErrorReport"));
        return kZDone;
    }
    return kZUnknownCommand;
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
