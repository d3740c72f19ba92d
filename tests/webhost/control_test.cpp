// The control in a page: creation, drawing, input, scripts, downloads and removal.
#include <algorithm>
#include <cstring>
#include <filesystem>
#include <fstream>
#include <gmock/gmock.h>
#include <gtest/gtest.h>
#include <malloc.h>
#include <sstream>
#include <thread>
#include <tuple>

#include "animation/bounding_cns.h"
#include "behavior/behavior_fixture.h"
#include "behavior/event_dispatcher.h"
#include "behavior/input_sensors.h"
#include "behavior/page_actions.h"
#include "core/failure_report.h"
#include "core/real_time_timer.h"
#include "core/status.h"
#include "core/time_stamp.h"
#include "entity/clock.h"
#include "entity/input_event.h"
#include "entity/mouse_state.h"
#include "framework/framework.h"
#include "framework/measurement_viewer.h"
#include "framework/update_scheduler.h"
#include "framework/viewer_set.h"
#include "geometry/geometry.h"
#include "geometry/mesh_primitives.h"
#include "host/commands.h"
#include "host/page.h"
#include "image/image_buffer.h"
#include "material/image.h"
#include "material/material.h"
#include "persist/smallest_scene.h"
#include "platform/com/stream.h"
#include "platform/display.h"
#include "platform/download.h"
#include "platform/gdi.h"
#include "platform/window.h"
#include "scene/camera.h"
#include "scene/composite_geometry.h"
#include "scene/composite_object.h"
#include "scene/null_object.h"
#include "scene/pose_mixer.h"
#include "scene/shape.h"
#include "scene/world.h"
#include "support/host_stubs.h"
#include "support/http_server.h"
#include "support/near.h"
#include "support/picture.h"
#include "support/property_bag.h"
#include "support/stream_builder.h"
#include "support/test_framework.h"
#include "support/viewer_scene.h"
#include "webhost/com/web_browser_ax.h"

using testing::ElementsAre;

namespace {

// Runs the browser control in a simulated page and checks what it shows, answers and logs.
// ControlInPage holds a web server and the settings from which a test builds a CZPage. Open
// creates the control, Wait runs until the scene is loaded or has failed, and Look returns the
// pixels. What the control tells its page goes into log, and lines that begin with "script" also
// call onScript, by which tests reload, deactivate or remove a control in the middle of its work.
constexpr CZPixel kRed = {255, 0, 0}, kBlue = {0, 0, 255}, kWhite = {255, 255, 255};
// In seconds. Wait returns as soon as the result is known, so the full time only passes when
// something hangs.
constexpr double kLongestWait = 20;

// A red square on a blue background, in the middle of a view of 64 x 48 pixels.
const std::string& GetScene() {
    // Built on the first call and then shared by the tests of this process. The scene itself ends
    // with the lambda, only its stream is kept.
    static const std::string stream = [] {
        ViewerScene scene;
        // The name contains the single byte FC for its umlaut, not UTF-8. AnswersThePage asks for
        // it in both encodings.
        scene.AddQuad({0, 0, 0}, 20, 20, {1, 0, 0})->SetName("T\xFCr");
        scene.camera->SetViewMode(kZViewFlat);
        scene.camera->SetBackgroundColor({0, 0, 1});
        return WriteSceneStream(scene.framework);
    }();
    return stream;
}

// Two squares with pictures, one of which is missing on the server.
const std::string& GetPictureScene() {
    static const std::string stream = [] {
        ViewerScene scene;
        for (const char* source : {"pictures/green.png", "missing.png"}) {
            CZImage* image = scene.MakeImage(source, {{1, 0, 0}, {1, 0, 0}, {1, 0, 0}, {1, 0, 0}});
            image->SetSourcePath(source);
            // The first letter tells the two sources apart: the green picture goes to the left of
            // the middle, the missing one to the right.
            const float x = *source == 'p' ? -12 : 12;
            scene.AddQuad({x, 0, 0}, 20, 20, {1, 1, 1})->GetMaterial()->SetImageMap(image);
        }
        scene.AddLight();
        return WriteSceneStream(scene.framework);
    }();
    return stream;
}

// Tests create their pages as local variables, so a page is gone before the server, the log and
// the handler that it uses.
class ControlInPage : public testing::Test {
protected:
    ControlInPage() {
        settings.width = 64;
        settings.height = 48;
        settings.values = {{"HardwareAccel", "1"}};
        // Relative addresses, such as "other.html" or "missing.png", are resolved against this one
        // and so lead to the test server.
        settings.browser.pageAddress = server.GetAddress("/");
        // The line is stored before the handler runs, so a handler finds its own call in the log.
        // The handler is looked up at each call, so a test can replace it while its page is open.
        settings.browser.log = [this](const std::string& line) {
            log.push_back(line);
            if (line.starts_with("script")) onScript();
        };
        server.Serve("/scene.tks", {.body = GetScene()});
    }
    // Works on a copy, so changes that a test makes to the settings must come before this call to
    // have an effect on the page.
    CZPageSettings GetSettings(const char* path) {
        CZPageSettings result = settings;
        result.values["UniverseURL"] = server.GetAddress(path);
        return result;
    }
    // Goes through a PNG file, which is deleted again, so a test can call this repeatedly. The
    // name has no folder or page in it, so two calls must not overlap.
    static CZPicture Look(CZPage& page) {
        // Tests run in parallel, so each has a file of its own.
        const std::string name = testing::UnitTest::GetInstance()->current_test_info()->name();
        const std::string path = testing::TempDir() + name + ".png";
        EXPECT_TRUE(page.SavePicture(path));
        CZPicture picture = CZPicture::FromPng(path);
        std::filesystem::remove(path);
        return picture;
    }
    // The result doesn't own the control. Use it only as long as the page keeps the control.
    static CZWebBrowserAX* GetControl(CZPage& page) {
        return static_cast<CZWebBrowserAX*>(QueryFor<IZWebBrowserAX>(page.GetControl()).Get());
    }
    // Takes one command per line and returns only the lines logged by these commands, as the log
    // is emptied first. That includes calls of the control to its page, which appear before the
    // answer of the command that caused them.
    std::vector<std::string> Run(CZPage& page, const std::string& commands) {
        log.clear();
        std::istringstream stream(commands);
        RunCommands(stream, page, kLongestWait, settings.browser.log);
        return log;
    }

    CZHttpServer server;
    CZPageSettings settings;
    std::vector<std::string> log;
    // Handlers usually capture local variables of a test by reference. Tests that go on after
    // those variables end, as in a loop, put an empty handler back first.
    std::function<void()> onScript = [] {};
};

// Returns an empty string if the file can't be opened.
std::string ReadSample(const char* name) {
    std::ifstream file(std::filesystem::path(SAMPLE_FOLDER) / name, std::ios::binary);
    return {std::istreambuf_iterator<char>(file), {}};
}

// Returns the state of the first object with exactly this name, or null if there is none.
CZFullKS* FindPlace(CZFramework* framework, const char* name) {
    for (const CZObject* object : framework->GetCurrentWorld()->GetObjects())
        if (strcmp(object->GetName(), name) == 0) return object->GetKS();
    return nullptr;
}

}  // namespace

TEST_F(ControlInPage, ShowsASceneInItsWindow) {
    CZPage page(GetSettings("/scene.tks"));
    ASSERT_EQ(page.Open(), S_OK);
    ASSERT_EQ(page.Wait(kLongestWait), kZPageLoaded);
    const CZPicture picture = Look(page);
    ASSERT_EQ(picture.GetWidth(), 64);
    EXPECT_TRUE(IsNear(picture.At(32, 24), kRed));
    EXPECT_TRUE(IsNear(picture.At(3, 3), kBlue));
    EXPECT_TRUE(page.Close());
    // Only the failure matters here, so nothing is written that would have to be removed.
    EXPECT_FALSE(page.SavePicture(testing::TempDir() + "closed.png")) << "there is nothing to show";
}

// A print of the page shows the same as the window, and the control reports where it is opaque.
TEST_F(ControlInPage, DrawsForOthersAndKnowsWhereItIsHit) {
    const std::string path = testing::TempDir() + "DrawsForOthers.png";
    for (const bool isWindowless : {false, true}) {
        CZPageSettings place = GetSettings("/scene.tks");
        if (isWindowless) place.values["WindowLess"] = "1";
        CZPage page(place);
        ASSERT_EQ(page.Open(), S_OK);
        ASSERT_EQ(page.Wait(kLongestWait), kZPageLoaded);
        // The place is 64 pixels wide, so its last column is 63 and a hit at 64 is outside. The
        // last command lacks a coordinate and is refused.
        EXPECT_THAT(Run(page, "draw " + path + "\nhit 32 24\nhit 3 3\nhit 64 3\nhit 3"),
                    ElementsAre("S_OK", "S_OK hit", isWindowless ? "S_OK transparent" : "S_OK hit",
                                "S_OK outside", "E_INVALIDARG"));
        const CZPicture drawing = CZPicture::FromPng(path);
        EXPECT_TRUE(IsNear(drawing.At(32, 24), kRed));
        // A windowless control leaves out its background, so the white of the paper remains. One
        // with a window paints its own blue.
        EXPECT_TRUE(IsNear(drawing.At(3, 3), isWindowless ? kWhite : kBlue));
        std::filesystem::remove(path);

        // Move the control on the page, then deactivate it and activate it again.
        EXPECT_THAT(
            Run(page, "rect 20 10 40 30\nhit 10 5\nhit 40 25\noff\nget ZVersionInfo\non\nwait\nhit 3 24"),
            ElementsAre("S_OK", "S_OK outside", "S_OK hit", "S_OK", "E_FAIL", "S_OK", "loaded",
                        isWindowless ? "S_OK transparent" : "S_OK hit"));
        EXPECT_TRUE(page.Close());
    }
}

// Arrow keys go to the scene first if it has a sensor for them.
TEST_F(ControlInPage, HandsKeysToThePage) {
    CZPage page(GetSettings("/scene.tks"));
    ASSERT_EQ(page.Open(), S_OK);
    ASSERT_EQ(page.Wait(kLongestWait), kZPageLoaded);
    // Without a sensor in the scene, both the letter A (65) and the left arrow (37) are offered to
    // the page as accelerators.
    EXPECT_THAT(Run(page, "key down 65\nkey down 37"),
                ElementsAre("accelerator 65", "S_OK", "accelerator 37", "S_OK"));

    auto* framework = static_cast<CZFramework*>(GetControl(page)->GetFramework());
    auto* call = static_cast<CZHyperlinkAction*>(framework->CreateAction(kZClassHyperlinkAction));
    call->SetParamString(kZParamHyperlinkText, 0, "Walk()");
    // Makes the text a function call. It then arrives as a script instead of a navigation.
    call->SetParamBool(kZParamHyperlinkFunction, true);
    auto* keys = static_cast<CZKeyboardSensor*>(framework->CreateSensor(kZClassKeyboardSensor));
    keys->SetKeySet(kZKeySetArrows);
    CZBehavior* behavior = framework->CreateBehavior();
    // Action, sensor and behavior are all added to the world, so they belong to the scene and end
    // with it.
    framework->AddActionToCurrentWorld(call);
    framework->AddSensorToCurrentWorld(keys);
    framework->AddBehaviorToCurrentWorld(behavior);
    behavior->AddAction(call);
    behavior->AddSensor(keys);
    constexpr int kLeft = 3;
    keys->AddTrigger(call, kLeft);
    // There is no accelerator line this time: the sensor has used the key, so the page doesn't get
    // it.
    EXPECT_THAT(Run(page, "key down 37"), ElementsAre("script Walk()", "S_OK"));
    EXPECT_TRUE(page.Close());
}

TEST_F(ControlInPage, ShowsASceneOnThePage) {
    CZPageSettings windowless = GetSettings("/scene.tks");
    windowless.values["WindowLess"] = "1";
    CZPage page(windowless);
    ASSERT_EQ(page.Open(), S_OK);
    ASSERT_EQ(page.Wait(kLongestWait), kZPageLoaded);
    page.SetBackground(RGB(0, 128, 0));
    const CZPicture picture = Look(page);
    EXPECT_TRUE(IsNear(picture.At(32, 24), kRed));
    EXPECT_TRUE(IsNear(picture.At(3, 3), {0, 128, 0}));

    // A red thing stays whole before a red background.
    EXPECT_EQ(page.SetProperty("BackgroundColor", "#FF0000"), S_OK);
    // Lets the control draw a frame with the new color before the picture is taken.
    page.Run(0.1);
    EXPECT_TRUE(IsNear(Look(page).At(32, 24), kRed));
    EXPECT_TRUE(IsNear(Look(page).At(3, 3), {0, 128, 0}));

    // After the user closes it, the page can be opened again, even by a program with its own loop.
    SendMessage(GetTopLevelWindow(GetControl(page)->GetHostWindow()), WM_CLOSE, 0, 0);
    // SendMessage returns after the window has handled the message, so no loop is needed before
    // this check.
    EXPECT_TRUE(page.IsClosedByUser());
    EXPECT_TRUE(page.Close());
    ASSERT_EQ(page.Open(), S_OK);
    // The mark of the user's closing belongs to one opening and is cleared by the next.
    EXPECT_FALSE(page.IsClosedByUser());
    while (page.Call("GetWebParam", {"ZVersionInfo"}, nullptr) != S_OK) page.Run(0);
    EXPECT_TRUE(page.Close());
}

// The scene arrives while its part of the page is hidden. That part is then shown and hidden again.
TEST_F(ControlInPage, HasNoPictureWhileItHasNoSize) {
    // Must come before GetSettings, which copies the size.
    settings.width = settings.height = 0;
    for (const char* isWindowless : {"0", "1"}) {
        SCOPED_TRACE(isWindowless);
        CZPageSettings hidden = GetSettings("/scene.tks");
        hidden.values["Windowless"] = isWindowless;
        CZPage page(hidden);
        ASSERT_EQ(page.Open(), S_OK);
        // A missing size doesn't keep the scene from loading.
        EXPECT_EQ(page.Wait(kLongestWait), kZPageLoaded);
        HWND window = GetTopLevelWindow(GetControl(page)->GetHostWindow());
        MoveWindow(window, 0, 0, 64, 48, true);
        EXPECT_TRUE(IsNear(Look(page).At(32, 24), kRed));

        MoveWindow(window, 0, 0, 0, 0, true);
        int width = 0, height = 0;
        static_cast<CZFramework*>(GetControl(page)->GetFramework())->GetViewportSize(&width, &height);
        // A viewport of 1 x 1 is accepted as well as an empty one.
        EXPECT_LE(width * height, 1) << "nothing is drawn that nobody sees";
    }
}

TEST_F(ControlInPage, ShowsASceneThatArrivesSlowly) {
    // Pieces of 100 bytes end anywhere in the stream, so the reader has to stop and go on in the
    // middle of its data.
    server.Serve("/slow.tks", {.body = GetScene(), .pieceSize = 100});
    CZPage page(GetSettings("/slow.tks"));
    ASSERT_EQ(page.Open(), S_OK);
    ASSERT_EQ(page.Wait(kLongestWait), kZPageLoaded);
    EXPECT_TRUE(IsNear(Look(page).At(32, 24), kRed));
}

// A server that stops sending blocks neither the control nor the closing of the page.
TEST_F(ControlInPage, LeavesASilentServer) {
    // The pause of 100 seconds is far longer than the 10 seconds allowed at the end, so anything
    // that waits for this server makes the test fail.
    server.Serve("/silent.tks", {.body = GetScene(), .pieceSize = 100, .pauseMilliseconds = 100'000});
    CZPage page(GetSettings("/silent.tks"));
    ASSERT_EQ(page.Open(), S_OK);
    EXPECT_EQ(page.Wait(0.2), kZPageTimeout);
    const double start = ZGetTimeSeconds();
    {
        CZPage other(GetSettings("/none.tks"));
        EXPECT_EQ(other.Open(), S_OK);
        EXPECT_EQ(other.Wait(kLongestWait), kZPageFailed);
        EXPECT_TRUE(other.Close()) << "it has nothing to do with the silent one";
        // The result of the failed load is still reported after the page is closed.
        EXPECT_EQ(other.Wait(0.2), kZPageFailed);
    }
    EXPECT_TRUE(page.Close());
    EXPECT_LT(ZGetTimeSeconds() - start, 10);
}

TEST_F(ControlInPage, TellsThatASceneIsMissingOrDamaged) {
    // Three different failures must look the same to the page: a stream that begins well and then
    // ends, data that is no scene, and an address that the server doesn't know.
    server.Serve("/cut.tks", {.body = GetScene().substr(0, 200)});
    server.Serve("/other.tks", {.body = std::string(1000, 'x')});
    for (const char* path : {"/cut.tks", "/other.tks", "/none.tks"}) {
        CZPage page(GetSettings(path));
        ASSERT_EQ(page.Open(), S_OK);
        EXPECT_EQ(page.Wait(kLongestWait), kZPageFailed) << path;
        EXPECT_TRUE(page.Close());
    }
}

TEST_F(ControlInPage, AnswersThePage) {
    CZPage page(GetSettings("/scene.tks"));
    ASSERT_EQ(page.Open(), S_OK);
    // Expects one answer per command, in the same order. Both spellings of the name find the
    // object. The first color is the blue of the scene. Number of samples, GLSL, windowless mode
    // and a text file as the scene are refused once the control is active. 80020006 is the
    // standard code for an unknown name.
    EXPECT_THAT(Run(page,
                    "wait\n"
                    "get ZVersionInfo\n"
                    "get Tür.Visible\n"
                    "get T\xFCr.Visible\n"
                    "batch [{\"cmd\":\"GetWebParamValue\",\"name\":\"ZVersionInfo\"}]\n"
                    "set ZFunction ResumeDrawing\n"
                    "set \"No body\" 1\n"
                    "prop BackgroundColor\n"
                    "prop BackgroundColor #102030\n"
                    "prop MinHWAASamples 4\n"
                    "prop AllowGLSL 0\n"
                    "prop Windowless 1\n"
                    "prop UniverseURL scene.txt\n"
                    "prop Nothing\n"
                    "jump\n"),
                ElementsAre("loaded", "S_OK 6.1.0.32", "S_OK Yes", "S_OK Yes",
                            "S_OK [{\"value\":\"6.1.0.32\",\"rc\":7}]", "S_FALSE", "E_FAIL -12345",
                            "S_OK #0000FF", "S_OK", "E_FAIL", "E_FAIL", "E_FAIL", "E_FAIL",
                            "80020006 there is no property Nothing", "E_INVALIDARG unknown command jump"));
    // The refused commands have left the control working, and the accepted color is in use.
    EXPECT_TRUE(IsNear(Look(page).At(3, 3), {0x10, 0x20, 0x30}));
}

TEST_F(ControlInPage, GetsTheKeysOfItsPage) {
    CZPageSettings silent = GetSettings("/scene.tks");
    // Replaces the logging of the fixture by the default of the browser settings.
    silent.browser.log = CZBrowserSettings().log;
    CZPage page(silent);
    ASSERT_EQ(page.Open(), S_OK);
    ReportActivation(GetActiveWindow(), true);
    // IsChild is false for a window and itself, so this demands that the focus has moved on into a
    // window inside the page.
    EXPECT_TRUE(IsChild(GetActiveWindow(), GetFocus()));
    page.PressKey('A', true);  // without a log, this must not fail
}

TEST_F(ControlInPage, FillsItsPlaceWhileItWaits) {
    // One byte in 100 milliseconds makes 10 bytes a second, so the scene is far from complete
    // during the whole test.
    server.Serve("/slow.tks", {.body = GetScene(), .pieceSize = 1, .pauseMilliseconds = 100});
    CZPage page(GetSettings("/slow.tks"));
    ASSERT_EQ(page.Open(), S_OK);
    EXPECT_TRUE(IsNear(Look(page).At(40, 30), kWhite));
    // The point at (40, 30) lies outside the smaller place. Growing back uncovers it, and it must
    // be painted again although there is still no scene.
    EXPECT_EQ(page.SetPlace({0, 0, 20, 20}), S_OK);
    EXPECT_EQ(page.SetPlace({0, 0, 64, 48}), S_OK);
    EXPECT_TRUE(IsNear(Look(page).At(40, 30), kWhite));
}

TEST_F(ControlInPage, IsLoadedBeforeATracedPictureIsFinished) {
    CZPage page(GetSettings("/scene.tks"));
    ASSERT_EQ(page.Open(), S_OK);
    ASSERT_EQ(page.Wait(kLongestWait), kZPageLoaded);
    EXPECT_EQ(page.Call("SetWebParam", {"ZFunction", "EnableRayTracing"}, nullptr), S_OK);
    // A wait of 0 seconds only asks for the state. The scene counts as loaded although its traced
    // picture is still being refined.
    EXPECT_EQ(page.Wait(0), kZPageLoaded);
    EXPECT_FALSE(page.IsPictureFinished());
    // With time left, Wait also goes on until the picture is finished.
    EXPECT_EQ(page.Wait(kLongestWait), kZPageLoaded);
    EXPECT_TRUE(page.IsPictureFinished());
}

TEST_F(ControlInPage, IsIdleWithoutAScene) {
    // Uses the plain settings, which have no UniverseURL, so nothing is requested.
    CZPage page(settings);
    ASSERT_EQ(page.Open(), S_OK);
    CZPicture placeholder = Look(page);
    // The placeholder is white with a diagonal. At x = 32 the diagonal is at half the height,
    // about y = 24, so this point is clear of it.
    EXPECT_TRUE(IsNear(placeholder.At(32, 3), kWhite));
    EXPECT_TRUE(IsNear(placeholder.At(0, 0), {0, 0, 0})) << "the diagonal";

    // A scene ends the idle state. It is loaded again when the control is activated again.
    EXPECT_EQ(page.SetProperty("UniverseURL", server.GetAddress("/scene.tks")), S_OK);
    EXPECT_EQ(page.Wait(kLongestWait), kZPageLoaded);
    EXPECT_TRUE(IsNear(Look(page).At(32, 24), kRed));
    EXPECT_EQ(page.Activate(), S_OK) << "nothing changes for an active control";
    EXPECT_EQ(page.Wait(0), kZPageLoaded);

    EXPECT_EQ(page.Deactivate(), S_OK);
    // An inactive control has no scene to ask, but it keeps its address, from which the next
    // activation loads again.
    EXPECT_EQ(page.Call("GetWebParam", {"ZVersionInfo"}, nullptr), E_FAIL);
    EXPECT_EQ(page.Activate(), S_OK);
    EXPECT_EQ(page.Wait(kLongestWait), kZPageLoaded);
    EXPECT_TRUE(IsNear(Look(page).At(32, 24), kRed));
    EXPECT_TRUE(page.Close());
}

TEST_F(ControlInPage, SurvivesTheEndOfItsWindow) {
    CZPage page(GetSettings("/scene.tks"));
    ASSERT_EQ(page.Open(), S_OK);
    ASSERT_EQ(page.Wait(kLongestWait), kZPageLoaded);
    // Takes the window away behind the control's back. The page then runs for a while, so late
    // messages and timers get a chance to use the lost window.
    DestroyWindow(GetControl(page)->GetHostWindow());
    page.Run(0.2);
    EXPECT_TRUE(page.Close());
}

// Pictures are requested when they are first drawn, a missing one only once.
TEST_F(ControlInPage, FetchesThePicturesOfAScene) {
    CZPicture green(16, 16);
    // Counts through the pixels row by row: i = 17 is the second pixel of the second row.
    for (int i = 0; i < 256; ++i) green.Set(i % 16, i / 16, {0, 255, 0});
    const std::string path = testing::TempDir() + "green.png";
    ASSERT_TRUE(green.SavePng(path));
    std::ifstream file(path, std::ios::binary);
    server.Serve("/pictures/green.png", {.body = std::string(std::istreambuf_iterator<char>(file), {})});
    std::filesystem::remove(path);
    server.Serve("/pictures.tks", {.body = GetPictureScene()});
    // Repeats the test with a rate of 0, where frames are drawn only on request and the pictures
    // have to arrive all the same.
    for (const char* frameRate : {"20", "0"}) {
        CZPageSettings withPictures = GetSettings("/pictures.tks");
        withPictures.values["TargetFrameRate"] = frameRate;
        CZPage page(withPictures);
        ASSERT_EQ(page.Open(), S_OK);
        ASSERT_EQ(page.Wait(kLongestWait), kZPageLoaded);
        // The point is in the left square, which has the existing picture. Lighting changes the
        // color a little, hence the tolerance.
        EXPECT_TRUE(IsNear(Look(page).At(20, 24), {0, 255, 0}, 10)) << frameRate;
        // Gives the control time for further frames, in which it could wrongly ask for the missing
        // picture again.
        page.Run(0.3);
        EXPECT_TRUE(page.Close());
    }
    const std::vector<std::string> requests = server.GetRequests();
    // The loop opens two pages, and each may ask once.
    EXPECT_EQ(std::count(requests.begin(), requests.end(), "/missing.png"), 2) << "once for each page";
}

// A new address replaces the scene, even one that is still loading.
TEST_F(ControlInPage, ReplacesTheScene) {
    // The pieces come slowly enough that the first change of the address meets a scene that is
    // still loading. The later ones meet the load that was started in the round before.
    server.Serve("/slow.tks", {.body = GetScene(), .pieceSize = 50, .pauseMilliseconds = 20});
    CZPage page(GetSettings("/slow.tks"));
    ASSERT_EQ(page.Open(), S_OK);
    for (int i = 0; i < 3; ++i) {
        page.Run(0.05);
        EXPECT_EQ(page.SetProperty("UniverseURL", server.GetAddress("/scene.tks")), S_OK);
    }
    EXPECT_EQ(page.Wait(kLongestWait), kZPageLoaded);
    EXPECT_TRUE(IsNear(Look(page).At(32, 24), kRed));

    // A scene without a camera shows an empty window, not the previous scene.
    server.Serve("/empty.tks", {.body = GetSmallestScene()});
    EXPECT_EQ(page.SetProperty("UniverseURL", server.GetAddress("/empty.tks")), S_OK);
    EXPECT_EQ(page.Wait(kLongestWait), kZPageLoaded);
    page.Run(0.1);
    const HWND window = GetControl(page)->GetHostWindow();
    // Reads the pixel from the window itself instead of a saved picture, to see what is really
    // left on the screen.
    HDC context = GetDC(window);
    EXPECT_EQ(GetPixel(context, 32, 24), RGB(255, 255, 255));
    ReleaseDC(window, context);
    EXPECT_TRUE(page.Close());
}

// A looping scene is loaded again at its end, as long as the page is open. The prints between the rounds
// create objects in the scene, which must be deleted with it.
TEST_F(ControlInPage, StartsOverAtTheEndWithoutGrowing) {
    // The first 10 rounds fill caches and other memory that is kept. Only the 20 rounds after them
    // are measured, so 100000 bytes allow a growth of 5000 bytes per round.
    constexpr int kFirstRounds = 10, kRounds = 30;
    constexpr size_t kMostGrowth = 100000;
    CZPage page(GetSettings("/scene.tks"));
    ASSERT_EQ(page.Open(), S_OK);
    ASSERT_EQ(page.Wait(kLongestWait), kZPageLoaded);
    auto* framework = static_cast<CZFramework*>(GetControl(page)->GetFramework());
    const auto getUsedMemory = [] {
        const auto info = mallinfo2();
        // Adds the large blocks that malloc maps separately, which uordblks doesn't contain.
        return info.uordblks + info.hblkhd;
    };

    size_t used = 0;
    for (int round = 0; round < kRounds; ++round) {
        if (round == kFirstRounds) used = getUsedMemory();
        CZViewerSet* viewers = framework->GetViewerSet();
        ASSERT_EQ(viewers->SetPrintViewpoint({0, 0, 500}, {0, 0, -1}, {0, 1, 0}, 0, nullptr, 0, false),
                  kZDone);
        CZMeasurementViewer* printer = viewers->GetMeasurementViewer();
        ASSERT_EQ(printer->AttachBeside(nullptr, 80, 60), kZDone);
        CZImageBuffer print;
        ASSERT_EQ(printer->RenderRegionToImage(0, &print), kZDone);
        // Only the viewer is detached here. What the print has created in the scene stays and has
        // to go with the scene.
        printer->Detach();

        // The address gives null once its entity is deleted, so it shows the end of the old world
        // without keeping it alive.
        const CZEntityAddr oldWorld(framework->GetCurrentWorld());
        // Jumping to the end and running from there makes the scene ask for its reload without
        // waiting for its whole length.
        framework->GetClock()->SetTime(framework->GetClock()->GetEnd());
        framework->GetClock()->Run();
        // Waits at most 10 seconds for the old world to go. Wait alone would not do, as it could
        // still see the old scene as loaded.
        for (int i = 0; i < 1000 && oldWorld.GetEntity(); ++i) page.Run(0.01);
        ASSERT_EQ(page.Wait(kLongestWait), kZPageLoaded);
        ASSERT_FALSE(oldWorld.GetEntity());
    }
    EXPECT_LT(getUsedMemory(), used + kMostGrowth);
    EXPECT_TRUE(IsNear(Look(page).At(32, 24), kRed));
    EXPECT_TRUE(page.Close());
}

TEST_F(ControlInPage, KeepsPropertiesWithinTheirLimits) {
    CZPage page(settings);
    ASSERT_EQ(page.Open(), S_OK);
    // All rows use the same page, so their order matters. Rows without a value to set show what
    // the row before did to a related property: a minimum of 8 samples raises the maximum to 8,
    // and a maximum of 1 lowers the minimum to 1. Colors are read as numbers, so "#FFF" becomes
    // 000FFF, and of eight digits the last six count.
    const struct {
        const char* name;
        const char* set;
        const char* get;
    } cases[] = {
        {"TargetFrameRate", "500", "100"},
        {"TargetFrameRate", "-3", "0.01"},
        {"MinHWAASamples", "8", "8"},
        {"MaxHWAASamples", nullptr, "8"},
        {"MaxHWAASamples", "1", "1"},
        {"MinHWAASamples", nullptr, "1"},
        {"MaxHWAASamples", "1000", "256"},
        {"MinHWAASamples", "-5", "0"},
        {"CoreLoad", "150", "100"},
        {"CoreLoad", "0", "1"},
        {"CoreLoad", "2", "2"},
        {"BackgroundColor", "#FFF", "#000FFF"},
        {"BackgroundColor", "#1A2B3C4D", "#2B3C4D"},
        {"BackgroundColor", "#7F7F7F", "#7F7F7F"},
        {"ParallelDownload", "2", "0"},
        {"HardwareAccel", "0", "0"},
        {"RealFrameRate", nullptr, "0"},
        {"Version", nullptr, "6.1.0.32"},
    };
    for (const auto& test : cases) {
        if (test.set) {
            EXPECT_EQ(page.SetProperty(test.name, test.set), S_OK) << test.name;
        }
        std::string value;
        EXPECT_EQ(page.GetProperty(test.name, &value), S_OK) << test.name;
        EXPECT_EQ(value, test.get) << test.name;
    }
    // Names of colors are not understood.
    EXPECT_EQ(page.SetProperty("BackgroundColor", "red"), E_INVALIDARG);
}

// The ray tracer uses whole cores, and at least one.
TEST_F(ControlInPage, TellsWhatCameOfItsPropertiesOnceTheSceneIsThere) {
    CZPage page(GetSettings("/scene.tks"));
    ASSERT_EQ(page.Open(), S_OK);
    ASSERT_EQ(page.Wait(kLongestWait), kZPageLoaded);
    // With 8 cores, one core is 100 / 8 = 12 percent, so a load of 1 percent is told as 12. The
    // number of cores can be reported as 0, which must not become a divisor.
    const std::string oneCore = std::to_string(100 / std::max(1u, std::thread::hardware_concurrency()));
    const std::tuple<const char*, const char*, std::string> cases[] = {{"TargetFrameRate", "30", "30"},
                                                                       {"CoreLoad", "1", oneCore}};
    for (const auto& [name, set, told] : cases) {
        EXPECT_EQ(page.SetProperty(name, set), S_OK);
        std::string value;
        page.GetProperty(name, &value);
        EXPECT_EQ(value, told) << name;
    }
    EXPECT_TRUE(page.Close());
}

TEST_F(ControlInPage, HasSomethingToSaveOnceAPropertyIsSet) {
    CZPage page(settings);
    ASSERT_EQ(page.Open(), S_OK);
    CZWebBrowserAX* control = GetControl(page);
    CZComPtr<IStream> saved;
    CreateStreamOnHGlobal(nullptr, true, saved.Receive());
    // The second argument marks the control as saved, so that only later changes count.
    ASSERT_EQ(control->Save(saved.Get(), true), S_OK);

    // A refused change must not mark the control as changed. The accepted one below does.
    EXPECT_EQ(page.SetProperty("Windowless", "1"), E_FAIL);
    EXPECT_EQ(control->IsDirty(), S_FALSE);
    EXPECT_EQ(page.SetProperty("CoreLoad", "50"), S_OK);
    EXPECT_EQ(control->IsDirty(), S_OK);
}

// A control restores its properties, whether they were saved before or after the scene arrived, to a stream
// or to a property bag.
TEST_F(ControlInPage, IsTheSameOnceItWasSavedAndLoaded) {
    // One moment of saving, in both forms that a container can ask for.
    struct Saved {
        // A new bag already has one reference, which Adopt takes over instead of adding another.
        CZComPtr<PropertyBag> bag = CZComPtr<PropertyBag>::Adopt(new PropertyBag);
        CZComPtr<IStream> stream;
    };
    const struct {
        CZPageParams early;
        CZPageParams late;  // set after the scene has arrived
    } cases[] = {{},
                 {{{"BackgroundColor", "#00FF00"}, {"CoreLoad", "50"}, {"MinHWAASamples", "8"}}, {}},
                 {{{"TargetFrameRate", "0"}, {"HardwareAccel", "0"}, {"Windowless", "1"}}, {}},
                 {{}, {{"BackgroundColor", "#00FF00"}, {"TargetFrameRate", "0"}, {"ParallelDownload", "0"}}}};
    for (const auto& test : cases) {
        // The distance of the element from the start of the table is its index.
        SCOPED_TRACE(testing::Message() << "case " << &test - cases);
        std::vector<Saved> saved;
        const auto save = [&](CZPage& page) {
            Saved& last = saved.emplace_back();
            CreateStreamOnHGlobal(nullptr, true, last.stream.Receive());
            EXPECT_EQ(GetControl(page)->Save(last.bag.Get(), true), S_OK);
            EXPECT_EQ(GetControl(page)->Save(last.stream.Get(), true), S_OK);
        };
        // Puts all properties into one text, so that two controls can be compared at once. The
        // passive mode is added from the framework, as it shows that the restored frame rate
        // really took effect.
        const auto look = [&](CZPage& page) {
            std::string state;
            for (const char* name :
                 {"TargetFrameRate", "Windowless", "UniverseURL", "Src", "BackgroundColor", "HardwareAccel",
                  "MinHWAASamples", "MaxHWAASamples", "ParallelDownload", "CoreLoad", "AllowGLSL"}) {
                std::string value;
                EXPECT_EQ(page.GetProperty(name, &value), S_OK);
                state += value + " ";
            }
            const bool isPassive = static_cast<CZFramework*>(GetControl(page)->GetFramework())->IsPassive();
            return state + (isPassive ? "passive" : "");
        };

        CZPageSettings first = GetSettings("/scene.tks");
        for (const auto& [name, value] : test.early) first.values[name] = value;
        CZPage page(first);
        ASSERT_EQ(page.Open(), S_OK);
        // Cases without late properties are saved twice, before and after the scene arrives. A
        // case with late ones is saved only after they are set, so all its saved states equal the
        // final page.
        if (test.late.empty()) save(page);
        ASSERT_EQ(page.Wait(kLongestWait), kZPageLoaded);
        for (const auto& [name, value] : test.late) EXPECT_EQ(page.SetProperty(name.c_str(), value), S_OK);
        save(page);

        for (const Saved& state : saved) {
            // Values that were given as settings must be in the bag in the same form.
            EXPECT_EQ(state.bag->texts[u"HardwareAccel"], first.values["HardwareAccel"]);
            for (const bool fromStream : {false, true}) {
                // The copy starts from the plain settings, without an address, so the scene that
                // it shows can only come from the saved state.
                CZPage copy(settings);
                ASSERT_EQ(copy.Open(), S_OK);
                // The state is loaded while the control is inactive, and the activation below then
                // works with the restored properties, including those that an active control
                // refuses.
                copy.Deactivate();
                // Saving and each earlier loading leave the position behind the data, so the
                // stream must be rewound.
                state.stream->Seek(0, STREAM_SEEK_SET, nullptr);
                ASSERT_EQ(fromStream ? GetControl(copy)->Load(state.stream.Get())
                                     : GetControl(copy)->Load(state.bag.Get()),
                          S_OK);
                copy.Activate();
                ASSERT_EQ(copy.Wait(kLongestWait), kZPageLoaded);
                EXPECT_EQ(look(copy), look(page));
                // The corner shows the background, or the page behind a windowless control.
                EXPECT_TRUE(IsNear(Look(copy).At(3, 3), Look(page).At(3, 3)));
            }
        }
        EXPECT_TRUE(page.Close());
    }
}

TEST_F(ControlInPage, StopsAtTheFirstSettingThatItRefuses) {
    // The address is refused, as it isn't one of a scene. CoreLoad comes after it and must not be
    // reached, so it keeps its initial value of 100.
    settings.values = {{"UniverseURL", "scene.txt"}, {"CoreLoad", "50"}};
    CZPage refused(settings);
    EXPECT_EQ(refused.Open(), E_FAIL);
    std::string value;
    refused.GetProperty("CoreLoad", &value);
    EXPECT_EQ(value, "100");
}

// Wheel messages contain positions on the screen, all other mouse messages positions in the page's window.
TEST_F(ControlInPage, KnowsWhereThePointerIs) {
    CZPageSettings windowless = GetSettings("/scene.tks");
    windowless.values["Windowless"] = "1";
    CZPage page(windowless);
    ASSERT_EQ(page.Open(), S_OK);
    ASSERT_EQ(page.Wait(kLongestWait), kZPageLoaded);
    CZWebBrowserAX* control = GetControl(page);
    // The control is 50 x 40 pixels, and its corner is at (10, 5) in the page's window.
    const RECT place = {10, 5, 60, 45};
    control->SetObjectRects(&place, &place);
    MoveWindow(control->GetHostWindow(), 100, 50, 64, 48, true);
    // Tells the control its place once more, now that the window has moved on the screen.
    control->SetObjectRects(&place, &place);

    LRESULT result = 0;
    const CZMouseState* mouse = control->GetFramework()->GetMouseState();
    // Only the corner of the control is subtracted: 31 - 10 = 21 and 22 - 5 = 17.
    control->OnWindowMessage(WM_MOUSEMOVE, 0, MAKELPARAM(31, 22), &result);
    EXPECT_EQ(mouse->x, 21);
    EXPECT_EQ(mouse->y, 17);
    // Here the position of the window is subtracted, too: 130 - 100 - 10 = 20 and 70 - 50 - 5 =
    // 15.
    control->OnWindowMessage(WM_MOUSEWHEEL, 0, MAKELPARAM(130, 70), &result);
    EXPECT_EQ(mouse->x, 20);
    EXPECT_EQ(mouse->y, 15);
    int width = 0, height = 0;
    control->GetFramework()->GetViewportSize(&width, &height);
    EXPECT_EQ(width, 50);
    EXPECT_EQ(height, 40);
}

// With a frame rate of 0, only requested frames are drawn.
TEST_F(ControlInPage, DrawsOnlyWhenAskedInAPassivePage) {
    CZPageSettings passive = GetSettings("/scene.tks");
    passive.values["TargetFrameRate"] = "0";
    CZPage page(passive);
    ASSERT_EQ(page.Open(), S_OK);
    ASSERT_EQ(page.Wait(kLongestWait), kZPageLoaded);
    EXPECT_TRUE(IsNear(Look(page).At(32, 24), kRed));

    // The next scene is loaded within the call that requests it.
    const CZEntityAddr oldWorld(
        static_cast<CZFramework*>(GetControl(page)->GetFramework())->GetCurrentWorld());
    EXPECT_EQ(page.SetProperty("UniverseURL", server.GetAddress("/scene.tks")), S_OK);
    // There is no Run or Wait before this check, so the exchange must be complete when SetProperty
    // returns.
    EXPECT_FALSE(oldWorld.GetEntity());
    EXPECT_EQ(page.Wait(0), kZPageLoaded);
    EXPECT_TRUE(IsNear(Look(page).At(32, 24), kRed));
    EXPECT_TRUE(page.Close());
}

// ---- The page's own code

TEST_F(ControlInPage, RunsScriptsInThePageOrAsEvents) {
    // Without an HTML window, the same calls must reach the page as events.
    for (const bool hasHtmlWindow : {true, false}) {
        CZPageSettings other = GetSettings("/scene.tks");
        other.browser.hasHtmlWindow = hasHtmlWindow;
        CZPage page(other);
        ASSERT_EQ(page.Open(), S_OK);
        ASSERT_EQ(page.Wait(kLongestWait), kZPageLoaded);
        log.clear();
        CZWebBrowserAX* control = GetControl(page);
        auto* framework = static_cast<CZFramework*>(control->GetFramework());
        // A line break inside a quoted text makes the script invalid. The call fails, and the log
        // gets an alert in its place.
        EXPECT_EQ(framework->RunScript("Go('\xE4\n')"), kZFailed);
        // The byte E4 is an umlaut in the encoding of the scene and arrives at the page as UTF-8.
        EXPECT_EQ(framework->RunScript("Go('\xE4')"), kZDone);
        framework->OpenURL("other.html", true, nullptr);
        // A script as the address of a new window leaves no line in the log.
        framework->OpenURL("javascript:Go()", true, nullptr);
        const std::string kind = hasHtmlWindow ? "script " : "event ";
        EXPECT_THAT(log, ElementsAre(testing::StartsWith(kind + "alert("), kind + "Go('ä')",
                                     "navigate new " + server.GetAddress("/other.html")));
    }
}

namespace {
// Calls a page function in the middle of a frame.
class FrameScript : public IZRealTimeTimerTarget {
public:
    CZFramework* framework = nullptr;
    bool done = false;
    void OnTimerTick(float, bool) override {
        // The mark is set before the script runs. The script may run the message loop, whose ticks
        // would otherwise call it again from within itself.
        if (std::exchange(done, true)) return;
        framework->RunScript("Go()");
        EXPECT_NE(framework->GetCurrentWorld(), nullptr) << "the scene lives until the frame is over";
    }
};
}  // namespace

TEST_F(ControlInPage, SurvivesItsEndInAScriptOfAFrame) {
    enum { kRemoves, kReloads, kPutsBack };
    // In all three cases the framework is still in the middle of its frame when the control loses
    // its scene. FrameScript checks after the script that the world is still there.
    for (const int action : {kRemoves, kReloads, kPutsBack}) {
        CZPage page(GetSettings("/scene.tks"));
        ASSERT_EQ(page.Open(), S_OK);
        ASSERT_EQ(page.Wait(kLongestWait), kZPageLoaded);
        CZWebBrowserAX* control = GetControl(page);
        FrameScript script;
        script.framework = static_cast<CZFramework*>(control->GetFramework());
        script.framework->GetUpdateScheduler()->AddTimerTarget(&script);
        // Removing and putting back both begin with Deactivate, so the activation in the third
        // case happens while the old scene is still in its frame.
        onScript = [&] {
            if (action == kReloads) page.SetProperty("UniverseURL", server.GetAddress("/scene.tks"));
            if (action != kReloads) page.Deactivate();
            if (action == kPutsBack) page.Activate();
            if (action == kRemoves) page.Remove();
        };
        while (!script.done) page.Run(0.05);
        // The handler refers to the page of this round, which ends before the next one begins.
        onScript = [] {};
        if (action != kRemoves) {
            EXPECT_EQ(page.Wait(kLongestWait), kZPageLoaded);
        }
        EXPECT_TRUE(page.Close());
    }
}

// A script of one control can make the page redraw, reload or remove another one.
TEST_F(ControlInPage, GoesOnWhateverItsPageDoesToAnother) {
    enum { kDraws, kReloads, kRemoves };
    for (const char* isWindowless : {"0", "1"}) {
        for (const int action : {kDraws, kReloads, kRemoves}) {
            SCOPED_TRACE(testing::Message() << "windowless " << isWindowless << ", action " << action);
            CZPageSettings place = GetSettings("/scene.tks");
            CZPage page(place);
            // Changes the settings after the first page has copied them, so only the other control
            // varies. The one that runs the script has a window in all cases.
            place.values["Windowless"] = isWindowless;
            CZPage other(place);
            for (CZPage* each : {&page, &other}) {
                ASSERT_EQ(each->Open(), S_OK);
                ASSERT_EQ(each->Wait(kLongestWait), kZPageLoaded);
            }
            FrameScript script;
            script.framework = static_cast<CZFramework*>(GetControl(page)->GetFramework());
            script.framework->GetUpdateScheduler()->AddTimerTarget(&script);
            onScript = [&] {
                // Draws the other control while this one is in its own frame.
                if (action == kDraws) Look(other);
                if (action == kReloads) other.SetProperty("UniverseURL", server.GetAddress("/scene.tks"));
                if (action == kRemoves) other.Remove();
            };
            while (!script.done) page.Run(0.05);
            onScript = [] {};
            if (action != kRemoves) {
                EXPECT_EQ(other.Wait(kLongestWait), kZPageLoaded);
                EXPECT_TRUE(IsNear(Look(other).At(32, 24), kRed));
            }
            other.Close();
            const CZPicture picture = Look(page);
            EXPECT_TRUE(IsNear(picture.At(32, 24), kRed));
            EXPECT_TRUE(IsNear(picture.At(3, 3), kBlue));
            // The other page is closed first, so this result covers what both have left behind.
            EXPECT_TRUE(page.Close()) << "nothing is left of either";
        }
    }
}

// While a page function shows a message, the message loop runs, and downloads continue.
TEST_F(ControlInPage, KeepsTheSceneOfAFrameInWhichTheNextOneArrives) {
    CZPage page(GetSettings("/scene.tks"));
    ASSERT_EQ(page.Open(), S_OK);
    ASSERT_EQ(page.Wait(kLongestWait), kZPageLoaded);
    FrameScript script;
    script.framework = static_cast<CZFramework*>(GetControl(page)->GetFramework());
    CZUpdateScheduler* scheduler = script.framework->GetUpdateScheduler();
    scheduler->AddTimerTarget(&script);
    const CZEntityAddr oldWorld(script.framework->GetCurrentWorld());
    // The loop keeps the frame open until the download has ended. The old world must survive that,
    // as the frame still works with it.
    onScript = [&] {
        while (IsDownloadOpen()) page.Run(0.01);
        EXPECT_TRUE(oldWorld.GetEntity());
    };
    page.SetProperty("UniverseURL", server.GetAddress("/scene.tks"));
    // Starts the frame directly, before the message loop runs again, so the download can only
    // finish inside the handler.
    scheduler->OnTimerTick(0.05f, true);
    EXPECT_TRUE(script.done);

    // The whole stream had arrived by then, so the new scene is built immediately after the frame.
    EXPECT_FALSE(oldWorld.GetEntity());
    // The wait has no time to load anything, so the new scene must already be there.
    EXPECT_EQ(page.Wait(0), kZPageLoaded);
    EXPECT_TRUE(IsNear(Look(page).At(32, 24), kRed));
    EXPECT_TRUE(page.Close());
}

TEST_F(ControlInPage, TellsWhyASceneBrokeOffThatCameInAFrame) {
    std::string stream;
    {
        // The mesh is in a separate block, which follows the one that waits for the end of the frame.
        ViewerScene scene;
        // This stream mode gives the mesh its own block, so the reader can get through the scene
        // and still fail at its geometry.
        scene.AddQuad({0, 0, 0}, 20, 20, {1, 0, 0})->GetGeometry()->SetStreamMode(kZUpdateStreamMode, true);
        stream = WriteSceneStream(scene.framework);
    }
    CZPage page(GetSettings("/scene.tks"));
    ASSERT_EQ(page.Open(), S_OK);
    ASSERT_EQ(page.Wait(kLongestWait), kZPageLoaded);
    FrameScript script;
    script.framework = static_cast<CZFramework*>(GetControl(page)->GetFramework());
    script.framework->GetUpdateScheduler()->AddTimerTarget(&script);
    onScript = [&] {
        while (IsDownloadOpen()) page.Run(0.01);
    };
    std::string failure;
    ZSetFailureListener([&](const std::string& text, bool) { failure += text; });
    // Leaves out only the last byte: the blocks before it are whole, and the failure is found
    // while the reader is held back by the frame.
    server.Serve("/cut.tks", {.body = stream, .cutOffAt = stream.size() - 1});
    page.SetProperty("UniverseURL", server.GetAddress("/cut.tks"));
    script.framework->GetUpdateScheduler()->OnTimerTick(0.05f, true);
    // The listener refers to a local variable, so it must be removed before the test ends.
    ZSetFailureListener(nullptr);
    EXPECT_THAT(failure, testing::HasSubstr("can't be fetched to its end"));
    EXPECT_TRUE(page.Close());
}

// A looping scene survives a short outage of its server.
TEST_F(ControlInPage, GoesOnWithTheOldSceneWhenTheNextOneFails) {
    server.Serve("/broken.tks", {.body = GetScene().substr(0, 100)});
    CZPage page(GetSettings("/scene.tks"));
    ASSERT_EQ(page.Open(), S_OK);
    ASSERT_EQ(page.Wait(kLongestWait), kZPageLoaded);
    auto* framework = static_cast<CZFramework*>(GetControl(page)->GetFramework());
    CZClock* clock = framework->GetClock();
    const CZEntityAddr world(framework->GetCurrentWorld());
    // Runs until the server has received more requests than the given number and no download is
    // open. The number must be taken before the request, or this waits for one that may not come.
    const auto waitForDownload = [&](size_t requestCount) {
        while (server.GetRequests().size() <= requestCount || IsDownloadOpen()) page.Run(0.01);
    };
    for (const char* path : {"/missing.tks", "/broken.tks"}) {
        SCOPED_TRACE(path);
        clock->SetTime(30);
        clock->Run();
        size_t requestCount = server.GetRequests().size();
        page.SetProperty("UniverseURL", server.GetAddress(path));
        // The old scene stands still while its successor is loading, and goes on from the same
        // time when that fails.
        EXPECT_FALSE(clock->IsRunning());
        waitForDownload(requestCount);
        EXPECT_TRUE(clock->IsRunning());
        EXPECT_GE(clock->GetTime(), 30);
        // Input is switched on again after the failure, as the user goes on with the old scene.
        EXPECT_TRUE(framework->GetEventDispatcher()->IsInputEnabled());

        // At its end, the scene requests the reload once, and then starts again.
        requestCount = server.GetRequests().size();
        // Stops just short of the end, so that the running clock passes it in one of the next
        // frames.
        clock->SetTime(clock->GetEnd() - 0.001f);
        waitForDownload(requestCount);
        // Gives the scene time for a second request, which would be one too many.
        page.Run(0.3);
        EXPECT_TRUE(clock->IsRunning());
        // The clock has gone back from its end, so the scene really began again.
        EXPECT_LT(clock->GetTime(), 60);
        EXPECT_EQ(server.GetRequests().size(), requestCount + 1);
    }
    EXPECT_TRUE(world.GetEntity());
    EXPECT_TRUE(IsNear(Look(page).At(32, 24), kRed));

    // A clock that was resting, as nothing needed the time, isn't paused afterwards, so sounds go on.
    clock->Rest();
    const size_t requestCount = server.GetRequests().size();
    page.SetProperty("UniverseURL", server.GetAddress("/missing.tks"));
    // A resting clock is paused during the download as well, and must not stay so.
    EXPECT_TRUE(clock->IsPaused());
    waitForDownload(requestCount);
    EXPECT_FALSE(clock->IsPaused());

    // A successful download replaces the old scene.
    page.SetProperty("UniverseURL", server.GetAddress("/scene.tks"));
    EXPECT_EQ(page.Wait(kLongestWait), kZPageLoaded);
    EXPECT_FALSE(world.GetEntity());
    EXPECT_TRUE(page.Close());
}

namespace {
// Calls a function when it is stopped, which lets a test act at the moment when a scene ends its
// actions. onStop must be set before that, as calling an empty function throws.
class ActionWithEnd : public RecordingAction {
public:
    std::function<void()> onStop;
    void Stop() override { onStop(); }
};
}  // namespace

// A reload ends the events and the downloads of the old scene. Both can call page functions.
TEST_F(ControlInPage, MindsWhatThePageDoesInAReload) {
    server.Serve("/silent.tks", {.body = GetScene(), .pieceSize = 100, .pauseMilliseconds = 100'000});
    server.Serve("/next.tks", {.body = GetScene()});
    enum { kAtKeyUp, kAtCancel };
    enum { kReloads, kLeaves, kIsRemoved };
    for (const int moment : {kAtKeyUp, kAtCancel}) {
        for (const int action : {kReloads, kLeaves, kIsRemoved}) {
            SCOPED_TRACE(testing::Message() << "moment " << moment << ", action " << action);
            CZPage page(GetSettings("/scene.tks"));
            ASSERT_EQ(page.Open(), S_OK);
            ASSERT_EQ(page.Wait(kLongestWait), kZPageLoaded);
            auto* framework = static_cast<CZFramework*>(GetControl(page)->GetFramework());
            bool done = false;
            // Runs inside the reload that SetProperty starts below, and may itself replace the
            // scene, leave or close the page.
            const auto act = [&] {
                done = true;
                if (action == kReloads) page.SetProperty("UniverseURL", server.GetAddress("/next.tks"));
                if (action == kLeaves) page.Deactivate();
                if (action == kIsRemoved) page.Close();
            };

            // Start a download or an action that ends with the scene.
            CZDownloadRequesterStub requester;
            // The silent server keeps the download open, so the reload has to cancel it, which
            // reports a status to the requester.
            if (moment == kAtCancel) {
                requester.onStatus = act;
                framework->DownloadStream(server.GetAddress("/silent.tks").c_str(), kZReaderModeMerge, 0,
                                          &requester);
                while (server.GetRequests().back() != "/silent.tks") page.Run(0.01);
            } else {
                auto* untilKeyUp = new ActionWithEnd;
                untilKeyUp->SetFramework(framework);
                untilKeyUp->onStop = act;
                framework->AddActionToCurrentWorld(untilKeyUp);
                CZBehavior* behavior = framework->CreateBehavior();
                behavior->AddAction(untilKeyUp);
                framework->AddBehaviorToCurrentWorld(behavior);
                auto* keys = static_cast<CZKeyboardSensor*>(framework->CreateSensor(kZClassKeyboardSensor));
                keys->SetKeySet(kZKeySetLetters);
                framework->AddSensorToCurrentWorld(keys);
                behavior->AddSensor(keys);
                // The action starts with the key A. The key isn't released, so the action is still
                // active when the reload comes and has to be stopped by it.
                keys->AddTrigger(untilKeyUp, 0);
                CZInputEvent key;
                key.SetKey(kZKeyA, true, 0);
                ASSERT_TRUE(framework->GetEventDispatcher()->OnKey(key));
            }

            const size_t requestCount = server.GetRequests().size();
            page.SetProperty("UniverseURL", server.GetAddress("/next.tks"));
            // The events and downloads of the old scene end within the call, not in a later frame.
            EXPECT_TRUE(done);
            if (action == kReloads) {
                EXPECT_EQ(page.Wait(kLongestWait), kZPageLoaded);
            }
            EXPECT_TRUE(page.Close());
            // Two reloads are asked for if the action reloads, but only one request may go out. If
            // the page leaves the control, the outer reload must not send one at all.
            EXPECT_EQ(server.GetRequests().size() - requestCount, action == kReloads ? 1u : 0u);
        }
    }
}

// A passive page downloads the pictures of its scene while it is being drawn.
TEST_F(ControlInPage, MindsWhatThePageDoesAtTheEndOfADownload) {
    server.Serve("/pictures.tks", {.body = GetPictureScene()});
    enum { kArrives, kIsMissing, kIsDrawn };
    enum { kDeletes, kReloads, kIsRemoved };
    for (const int moment : {kArrives, kIsMissing, kIsDrawn}) {
        for (const int action : {kDeletes, kReloads, kIsRemoved}) {
            SCOPED_TRACE(testing::Message() << "moment " << moment << ", action " << action);
            // The first two moments start a download by commands. The third uses the pictures of
            // the scene, which are requested when it is drawn.
            CZPageSettings other = GetSettings(moment == kIsDrawn ? "/pictures.tks" : "/scene.tks");
            if (moment == kIsDrawn) other.values["TargetFrameRate"] = "0";
            CZPage page(other);
            ASSERT_EQ(page.Open(), S_OK);
            // The scene of a passive page is loaded by now, but not yet drawn.
            if (moment != kIsDrawn) {
                ASSERT_EQ(page.Wait(kLongestWait), kZPageLoaded);
            }
            bool done = false;
            onScript = [&] {
                // Several downloads can end in one round, but only the first callback acts.
                if (std::exchange(done, true)) return;
                // The framework is fetched first, as the page may have no control after the
                // action.
                auto* framework = static_cast<CZFramework*>(GetControl(page)->GetFramework());
                if (action == kReloads) page.SetProperty("UniverseURL", server.GetAddress("/scene.tks"));
                if (action == kIsRemoved) page.Close();
                // Takes the first child until the world is empty, as the others move up after each
                // deletion.
                while (action == kDeletes && framework->GetCurrentWorld()->GetChildCount() > 0)
                    framework->DeleteObject(framework->GetCurrentWorld()->GetChildAt(0), true);
            };

            const char* address = moment == kArrives ? "scene.tks" : "missing.tks";
            const std::pair<const char*, const char*> commands[] = {
                {"ZDownload_SuccessCallback", "Go()"},
                {"ZDownload_ErrorCallback", "Go()"},
                {"ZDownloadTKS_URL", address},
                {"ZDownloadTKS_Mode", "Merge"},
                {"ZDownloadTKS_Start", ""},
            };
            for (const auto& [name, value] : commands) {
                // The pictures need only the two callbacks. The commands for a scene download,
                // which share these 12 letters, are left out.
                if (moment == kIsDrawn && strncmp(name, "ZDownloadTKS", 12) == 0) continue;
                EXPECT_EQ(page.Call("SetWebParam", {name, value}, nullptr), S_OK) << name;
            }
            if (moment == kIsDrawn) {
                // Wait makes the passive page draw, which starts the downloads and so the
                // callback. If that closes the page, the scene counts as failed.
                EXPECT_EQ(page.Wait(kLongestWait), action == kIsRemoved ? kZPageFailed : kZPageLoaded);
            }
            // Waits at most 5 seconds for the callback.
            for (int i = 0; i < 500 && !done; ++i) page.Run(0.01);
            EXPECT_TRUE(done);
            if (action == kReloads) {
                EXPECT_EQ(page.Wait(kLongestWait), kZPageLoaded);
                EXPECT_TRUE(IsNear(Look(page).At(32, 24), kRed));
            }
            EXPECT_TRUE(page.Close());
            onScript = [] {};
        }
    }
}

// The weight hangs on a spring, whose simulation takes steps shorter than a tick.
TEST_F(ControlInPage, SwingsAMergedWeightAsItSwingsAlone) {
    for (const char* name : {"room.tks", "forces.tks"})
        server.Serve(std::string("/") + name, {.body = ReadSample(name)});
    CZPage page(GetSettings("/room.tks"));
    ASSERT_EQ(page.Open(), S_OK);
    ASSERT_EQ(page.Wait(kLongestWait), kZPageLoaded);
    // The address is relative to the page, and the second scene is added to the first instead of
    // replacing it.
    EXPECT_THAT(Run(page,
                    "set ZDownloadTKS_URL forces.tks\nset ZDownloadTKS_Mode Merge\n"
                    "set ZDownloadTKS_Start\nwait"),
                ElementsAre("S_OK", "S_OK", "S_OK", "loaded"));
    auto* merged = static_cast<CZFramework*>(GetControl(page)->GetFramework());
    CZFullKS* weight = FindPlace(merged, "Weight");
    ASSERT_TRUE(weight);
    {
        // The same scene on its own, without a control, serves as the model for the merged one.
        TestFramework alone;
        ASSERT_EQ(ReadSceneStream(alone, ReadSample("forces.tks")), kZDone);
        alone->GetClock()->Run();
        const CZFullKS* example = FindPlace(alone, "Weight");

        // Start both from the same position, with the same motion.
        alone.Tick(0.05f);
        // The merged scene has already run for an unknown time, so its weight takes over position
        // and motion from the example.
        weight->SetPosition(example->GetPosition());
        *weight->GetLinearMotion() = *example->GetLinearMotion();
        float lowest = 1000, highest = -1000;
        // 60 steps of 0.05 make 3 seconds. Both schedulers are driven by hand with equal steps, so
        // the result doesn't depend on the speed of the machine.
        for (int i = 0; i < 60; ++i) {
            SCOPED_TRACE(i);
            merged->GetUpdateScheduler()->OnTimerTick(0.05f, true);
            alone.Tick(0.05f);
            EXPECT_TRUE(Near(weight->GetPosition(), example->GetPosition(), 0.05f));
            lowest = std::min(lowest, weight->GetPosition().z);
            highest = std::max(highest, weight->GetPosition().z);
        }
        // Two weights at rest would agree as well, so this makes sure that they really swing.
        EXPECT_GT(highest - lowest, 0.5f);
    }
    EXPECT_TRUE(page.Close());
}

// Constraints use the walls that have arrived. A missing wall constrains nothing.
TEST_F(ControlInPage, KeepsThingsInARoomThatBrokeOff) {
    {
        ViewerScene scene;
        const auto addWall = [&](float x) {
            CZMeshSurface* mesh = scene.MakeQuadMesh(20, 20);
            // Sends the mesh in a block of its own, so that a broken stream can contain the wall
            // but not its shape.
            mesh->SetStreamMode(kZUpdateStreamMode, true);
            return scene.AddShape(mesh, scene.MakeMaterial({1, 0, 0}), {x, 0, 0});
        };
        const auto keepIn = [&](CZObject* object, CZObject* target) {
            auto* constraint =
                static_cast<CZBoundingBoxCns*>(scene.framework->CreateProcessor(kZClassBoundingBoxCns));
            constraint->Attach(object->GetKS(), target->GetKS(),
                               scene.framework->GetPoseMixer(object->GetKS(), kZMixerPriorityBounds, true));
            // The object is held inside the box of its target instead of outside.
            constraint->SetParamBool(kZParamBoxCnsInside, true);
            scene.framework->AddProcessor(constraint, true);
        };
        CZShape* walls[] = {addWall(0), addWall(100)};
        auto* room = scene.framework.Add<CZCompositeObject>();
        room->SetKSAndGeom(room->GetKS(), scene.framework.Add<CZCompositeGeom>());
        scene.world->AddChild(room);
        for (CZShape* wall : walls) room->AddChild(wall);
        // The walls are 20 wide and stand at 0 and 100, so the whole room reaches from -10 to 110
        // and would leave the lamp at 60. The picture hangs on the second wall alone.
        const struct {
            const char* name;
            CZVector3 position;
            CZObject* place;
        } things[] = {{"lamp", {60, 0, 0}, room}, {"picture", {103, 3, 0}, walls[1]}};
        for (const auto& thing : things) {
            auto* object = scene.framework.Add<CZNullObject>();
            object->SetName(thing.name);
            object->GetKS()->SetPosition(thing.position);
            scene.world->AddChild(object);
            keepIn(object, thing.place);
        }
        const std::string stream = WriteSceneStream(scene.framework);
        // The cut falls into the last block of the stream, so the objects and constraints before
        // it arrive whole.
        server.Serve("/room.tks", {.body = stream, .cutOffAt = stream.size() - 10});
    }
    CZPage page(GetSettings("/room.tks"));
    ASSERT_EQ(page.Open(), S_OK);
    // The result isn't checked, as the test is about what the incomplete scene does.
    page.Wait(kLongestWait);
    page.Run(0.2);
    auto* framework = static_cast<CZFramework*>(GetControl(page)->GetFramework());
    // Only the first wall has a shape, so the room ends at x = 10 and the lamp is drawn back to
    // there.
    EXPECT_TRUE(Near(FindPlace(framework, "lamp")->GetPosition(), {10, 0, 0}));
    // The wall of the picture has no shape and thus no box. The picture must stay where it is and
    // not jump to the middle of an empty one.
    EXPECT_TRUE(Near(FindPlace(framework, "picture")->GetPosition(), {103, 3, 0}));
    EXPECT_TRUE(page.Close());
}
