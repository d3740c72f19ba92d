/*
 * Sends ZFunction commands to the web integration manager and checks both the status they answer
 * and the state they leave behind. The first test runs tables of commands on one framework in
 * three stages: without a viewer, with one, and with a ray-tracing controller for it. Rows run in
 * order and build on each other, so moving one can change the expected status of those after it.
 * The second test ignores the statuses and reads each switched setting from the object that holds
 * it.
 */
#include "behavior/event_dispatcher.h"
#include "framework/update_scheduler.h"
#include "framework/viewer3d.h"
#include "framework/viewer_set.h"
#include "persist/interface_persister.h"
#include "raytracer/rt_controller.h"
#include "scene/camera.h"
#include "scene/world.h"
#include "support/near.h"
#include "support/viewer_scene.h"
#include "webhost/command_cases.h"

// Answer to commands that are reserved for authoring, here while authoring is off.
constexpr int kAuthorsOnly = -6;

TEST(FunctionCommands, AnswerTheirStatuses) {
    // Pausing and resuming need a viewer and fail without one, while the redraw and ray-tracing
    // commands are accepted all the same.
    const std::vector<CommandCase> withoutViewer = {
        {"ZFunction", "PauseDrawing", kZFailed},         {"ZFunction", "ResumeDrawing", kZFailed},
        {"ZFunction", "EnteringRayTracingMode", kZDone}, {"ZFunction", "ForceFullUpdateAndRedraw", kZDone},
        {"ZFunction", "EnableRayTracing", kZDone},       {"ZFunction", "ForceEarlyComplete", kZNothingToDo},
    };
    // Pauses are counted: two PauseDrawing rows, one with an argument that is ignored, allow two
    // ResumeDrawing rows, and the third finds nothing to do. Names must match exactly, including
    // case and trailing spaces. Arguments are checked before the state: without a controller, a
    // valid ForceRayTracingRedraw has nothing to do, but an unknown quality still fails. The
    // ZImageQuality rows are queries that read back what the row before them has set; "low" comes
    // back as "Medium".
    const std::vector<CommandCase> always = {
        {"ZFunction", "ForceImmediateUpdate", kZDone},
        {"ZFunction", "ForceFullUpdate", kZDone},
        {"ZFunction", "forceFullUpdate", kZUnknownCommand},
        {"ZFunction", "ForceFullUpdate ", kZUnknownCommand},
        {"ZFunction", "", kZUnknownCommand},
        {"ZFunctions", "ForceFullUpdate", kZUnknownCommand},
        {"ZFunction", "PauseDrawing", kZDone},
        {"ZFunction", "PauseDrawing(now)", kZDone},
        {"ZFunction", "ResumeDrawing", kZDone},
        {"ZFunction", "ResumeDrawing", kZDone},
        {"ZFunction", "ResumeDrawing", kZNothingToDo},
        {"ZFunction", "ForceRayTracingRedraw(Yes,High)", kZNothingToDo},
        {"ZFunction", "ForceRayTracingRedraw(Yes,Ultra)", kZFailed},
        {"ZFunction", "ForceRayTracingRedraw(Maybe,Low)", kZFailed},
        {"ZFunction", "ForceRayTracingRedraw", kZFailed},
        {"ZFunction", "EnableLegacyRayTracingMode", kZNothingToDo},
        {"ZFunction", "DisableSmartUpdate", kZNothingToDo},
        {"ZFunction", "EnableAuthoringMode", kAuthorsOnly},
        {"ZFunction", "DisableAuthoringMode", kZNothingToDo},
        {"ZFunctionPublishContent", "scene.tks", kAuthorsOnly},
        {"ZFunctionInitImageServerMode", "", kZDone},
        {"ZFunctionInitImageServerMode", "", kZNothingToDo},
        {"ZFunctionTermImageServerMode", "", kZDone},
        {"ZFunctionTermImageServerMode", "", kZNothingToDo},
        {"ZFunctionForceFullUpdateAndRedrawWithDeltaRealTime", "soon", kZDone},
        {"ZFunctionSetImageQuality", "Highest", kZDone},
        {"ZImageQuality", nullptr, kZDone, "Highest"},
        {"ZFunctionSetImageQuality", "low", kZDone},
        {"ZImageQuality", nullptr, kZDone, "Medium"},
        {"ZFunctionAddSlider", "_TO(1)_FROM(2)", kZDone},
        {"ZFunctionSetMinRenderBox", "", kZDone},
        {"ZFunctionSing", "", kZUnknownCommand},
    };
    // Each round needs a new scene, because the tables leave settings such as the image quality
    // changed and the first table expects that there is no viewer.
    for (const bool reports : {true, false}) {
        ViewerScene scene;
        ExpectAnswers(scene.framework, reports, withoutViewer);
        scene.AddWindowlessViewer(64, 48);
        ExpectAnswers(scene.framework, reports, always);
        // From here on the active viewer has a controller, so the redraw and early-completion
        // commands that had nothing to do before now succeed.
        scene.framework->GetViewerSet()->GetOrCreateRTController(
            scene.framework->GetViewerSet()->GetActiveViewer());
        ExpectAnswers(scene.framework, reports,
                      {{"ZFunction", "ForceRayTracingRedraw(Yes,High)", kZDone},
                       {"ZFunction", "ForceRayTracingRedraw(no,none)", kZDone},
                       {"ZFunction", "ForceRayTracingRedraw(Yes,Ultra)", kZFailed},
                       {"ZFunction", "ForceEarlyComplete", kZDone}});
    }
}

TEST(FunctionCommands, SwitchWhatTheyName) {
    ViewerScene scene;
    const CZViewer3D* viewer = scene.AddWindowlessViewer(64, 48);
    CZFramework* framework = scene.framework;
    framework->GetViewerSet()->GetOrCreateRTController(framework->GetViewerSet()->GetActiveViewer());
    // Each isOn reads the live setting when it is called, so it sees the effect of the command
    // just sent.
    const struct {
        const char* subject;
        std::function<bool()> isOn;
    } cases[] = {
        {"AutoClockControl", [&] { return framework->GetUpdateScheduler()->IsAutoClock(); }},
        {"UserInteractions", [&] { return framework->GetEventDispatcher()->IsInputEnabled(); }},
        {"GeometrySharing", [&] { return framework->GetInterfacePersister()->GetGeometrySharing(); }},
        {"RayTracing", [&] { return viewer->GetCamera()->GetViewMode() == kZViewRayTraced; }},
        {"LegacyRayTracingMode", [&] { return scene.world->GetRenderSettings().m_legacyMode; }},
        {"SmartUpdate", [&] { return scene.world->GetRenderSettings().m_smartUpdate; }},
        {"StatsDisplay",
         [&] { return viewer->GetCamera()->GetDisplayOptions().HasDisplayFlag(kZDisplayStatistics); }},
    };
    for (const auto& test : cases) {
        // Whatever the initial state is, the second and third steps are real changes, so a command
        // that does nothing can't pass.
        for (const bool on : {true, false, true}) {
            // The subject completes the command, for example "EnableSmartUpdate" and
            // "DisableSmartUpdate".
            const std::string command = (on ? "Enable" : "Disable") + std::string(test.subject);
            CZWebIntegrationMgr::Get(framework)->SetWebParam("ZFunction", command.c_str());
            EXPECT_EQ(test.isOn(), on) << command;
        }
    }

    for (const bool paused : {true, false}) {
        CZWebIntegrationMgr::Get(framework)->SetWebParam("ZFunction",
                                                         paused ? "PauseDrawing" : "ResumeDrawing");
        EXPECT_EQ(viewer->IsReadyToDraw(), !paused);
    }
    // A box takes six numbers, the minimum corner before the maximum. "9 9 9" is incomplete and
    // must leave the first box as it was.
    for (const char* box : {"1 2 3 4 5 6.5", "9 9 9"})
        CZWebIntegrationMgr::Get(framework)->SetWebParam("ZFunctionSetMinRenderBox", box);
    EXPECT_TRUE(Near(framework->GetViewerSet()->GetMinRenderBox().min, CZVector3(1, 2, 3)));
    EXPECT_TRUE(Near(framework->GetViewerSet()->GetMinRenderBox().max, CZVector3(4, 5, 6.5f)));
}
