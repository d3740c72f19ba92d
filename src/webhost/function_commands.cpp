// The commands by which the page drives the frame loop and the drawing.
#include "core/number_text.h"
#include "framework/framework.h"
#include "framework/update_scheduler.h"
#include "framework/viewer3d.h"
#include "framework/viewer_set.h"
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
        viewer->RenderFrame(framework->GetModeFlag(), framework->IsTimelineMode(), 1);
    return kZDone;
}

}  // namespace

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
