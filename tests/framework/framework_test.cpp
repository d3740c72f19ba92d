/*
 * Checks the framework as a whole: its lifetime, its share of threads and sound devices, its
 * answers without a scene, the addresses it opens or loads for a page, and how group constraints
 * yield to other processors. TestFramework wraps a CZFramework, reached through its arrow
 * operator, and adds a page whose address the tests set and whose calls they count. That address
 * decides about files, so it is changed between requests to one framework. Frameworks made through
 * the manager are released by hand, since it counts the users of a sound device.
 */
#include "framework/framework.h"

#include <gtest/gtest.h>

#include "behavior/event_dispatcher.h"
#include "entity/action.h"
#include "entity/clock.h"
#include "entity/media_url.h"
#include "framework/framework_mgr.h"
#include "framework/stub_processor.h"
#include "framework/viewer_set.h"
#include "material/image.h"
#include "material/movie.h"
#include "material/sound_device.h"
#include "platform/window.h"
#include "scene/composite_object.h"
#include "scene/group_cns.h"
#include "scene/null_object.h"
#include "scene/pose_mixer.h"
#include "scene/selection_info.h"
#include "scene/universe.h"
#include "scene/world.h"
#include "support/gif_file.h"
#include "support/picture_files.h"
#include "support/test_framework.h"

TEST(Framework, ComesAndGoesWithItsScene) {
    // Two frameworks of opposite kind live side by side, the second without a world, and both are
    // torn down at the end of each round. Nothing is compared: creation, ticks and teardown simply
    // have to get through.
    for (const bool passive : {false, true}) {
        TestFramework framework(passive);
        TestFramework other(!passive);
        framework->CreateWorld();
        framework->CreateWorld();
        framework.Add<CZNullObject>();
        framework->AddUniverseProcessor(framework->CreateProcessor(kZClassPoseMixer));
        framework.Tick(0.05f);
        other.Tick(0.05f);
    }
}

TEST(Framework, UsesItsShareOfTheMachine) {
    CZFramework framework(false, false);
    CZThreadingSettings& threading = *framework.GetThreadingSettings();
    EXPECT_GE(threading.hardwareThreads, 1);
    // Fixed numbers replace those of the machine, so the results don't depend on where the test
    // runs.
    threading.hardwareThreads = threading.workerThreads = 8;
    threading.multiCore = true;
    const struct {
        int percent;
        int threads;
    } cases[] = {{150, 8}, {10, 1}, {-100, 1}, {50, 4}};
    // 150 is cut to 100 percent, which gives 8 of 8 threads. 10 percent would be 0.8 and -100 less
    // than none, but one thread is the minimum. 50 gives 4 and must come last, since the checks
    // below build on it.
    for (const auto& test : cases) {
        framework.SetCoreLoad(test.percent);
        EXPECT_EQ(threading.workerThreads, test.threads) << test.percent;
    }
    EXPECT_EQ(framework.GetCoreLoad(), 50);
    threading.multiCore = false;
    // Without multiCore the number of threads isn't touched; 100 percent would otherwise give 8.
    framework.SetCoreLoad(100);
    EXPECT_EQ(threading.workerThreads, 4);
}

TEST(FrameworkMgr, SharesOneSoundDeviceForEachWindow) {
    CZFrameworkMgr* manager = CZFrameworkMgr::Get();
    const HWND window =
        CreateWindowExA(0, "STATIC", "", WS_POPUP, 0, 0, 10, 10, nullptr, nullptr, nullptr, nullptr);
    // A framework with a timeline that an earlier test hadn't released would show up here.
    EXPECT_EQ(manager->LockFirstTimelineFramework(), nullptr);

    // A framework with a timeline is never passive.
    CZFramework* first = manager->CreateFramework(true, true, window);
    CZFramework* second = manager->CreateFramework(false, false, window);
    CZFramework* passive = manager->CreateFramework(false, true, window);
    EXPECT_EQ(manager->LockFirstTimelineFramework(), first);
    EXPECT_FALSE(first->IsPassive());
    EXPECT_EQ(passive->GetSoundDevice(), nullptr);
    CZSoundDevice* device = first->GetSoundDevice();
    ASSERT_TRUE(device);
    EXPECT_EQ(second->GetSoundDevice(), device);
    manager->ReleaseFramework(first);
    // The passive framework took no share in the device, so after the release of first the one
    // user left is second.
    EXPECT_EQ(device->useCount, 1);
    EXPECT_FALSE(manager->HasTimelineFrameworks());
    manager->ReleaseFramework(second);
    manager->ReleaseFramework(passive);
    DestroyWindow(window);
}

TEST(FrameworkServices, AnswerWithoutAScene) {
    TestFramework framework;
    int width = 1, height = 1;
    framework->GetViewportSize(&width, &height);
    // Both start at 1 to show that the call really writes zeros and doesn't just leave them alone.
    EXPECT_EQ(width + height, 0);
    EXPECT_EQ(framework->GetActiveCamera(), nullptr);
    EXPECT_EQ(framework->GetActiveCameraFactor(), 0);
    EXPECT_EQ(framework->GetActiveGraphPort(), nullptr);
    EXPECT_EQ(framework->GetFrameRate(), 0);
    EXPECT_FLOAT_EQ(framework->GetLengthTolerance(), 0.01f);
    EXPECT_EQ(framework->GetOrientationMode(), 5);
    EXPECT_FLOAT_EQ(framework->GetMergeTolerance(), -0.01f);
    EXPECT_EQ(framework->GetMacroObjects(), nullptr);
    EXPECT_EQ(framework->FindProcessorByType(kZClassPoseMixer), nullptr);
    EXPECT_EQ(framework->CreateObject(kZClassPoseMixer), nullptr);
    EXPECT_TRUE(framework->AllowsJointEditing() && framework->AllowsScriptEditing());
    framework->StartClock();
    EXPECT_TRUE(framework->GetClock()->IsRunning());

    CZString folder;
    framework->GetFolderPath("/media/pictures/", &folder);
    EXPECT_STREQ(folder.c_str(), "/media/pictures");

    // Without a world, added entities must not be registered anywhere else, either.
    auto* image = static_cast<CZImage*>(framework->CreateDataMap(kZClassImage));
    image->SetFileName("wall.png");
    framework->AddDataMapToWorld(image, 0);
    EXPECT_EQ(framework->FindImageByFileName("wall.png"), nullptr);
    framework->DeleteDataMap(image);
    CZProperty* material = framework->CreateProperty(kZClassMaterial);
    framework->AddPropertyToWorld(material, 0);
    EXPECT_EQ(framework->GetViewerSet()->GetMaterials().GetCount(), 0);
    framework->DeleteProperty(material);
    CZSensor* sensor = framework->CreateSensor(kZClassMouseSensor);
    framework->AddSensorToWorld(sensor, 0);
    EXPECT_EQ(framework->GetEventDispatcher()->GetMouseSensorCount(), 0);
    framework->DeleteSensor(sensor);
    CZProcessor* mixer = framework->CreateProcessor(kZClassPoseMixer);
    framework->AddProcessorToWorld(mixer, 0, true);
    // The mixer was added with true, like a processor that is to run, but without a world it isn't
    // switched on.
    EXPECT_FALSE(mixer->IsActive());
    framework->DeleteProcessor(mixer);
}

TEST(FrameworkServices, CreateTheSelectionOnce) {
    TestFramework framework;
    framework->CreateWorld();
    framework->EnsureSelectionInfo();
    framework->EnsureSelectionInfo();
    const CZWorld* world = framework->GetCurrentWorld();
    EXPECT_EQ(world->GetObjects().GetCount(), 1);
    EXPECT_EQ(world->GetSensors().GetCount(), 1);
    EXPECT_EQ(world->GetProcessors().GetCount(), 1);
    EXPECT_EQ(framework->GetSelectionInfo(), world->GetObjects()[0]);
    EXPECT_EQ(framework->GetSelectionSensor(), world->GetSensors()[0]);
}

// A scene may open other pages, but never run scripts or programs.
TEST(FrameworkServices, OpenOnlyPages) {
    TestFramework framework;
    // Script addresses are refused on both kinds of page, even with a line break inside the
    // scheme, which browsers drop. For files it depends on the page: one that is a file itself may
    // open another, one from http may not, whether the address is a file URL, a plain path or a
    // drive letter.
    const struct {
        const char* address;
        const char* page;
        bool opens;
    } cases[] = {
        {"http://host/a.html", "http://host/", true},
        {"HTTPS://host/", "http://host/", true},
        {"mailto:someone@host", "http://host/", true},
        {"ftp://host/file", "http://host/", true},
        {"javascript:alert(1)", "http://host/", false},
        {"java\nscript:alert(1)", "file:///page.html", false},
        {"vbscript:x", "file:///page.html", false},
        {"file:///etc/passwd", "http://host/", false},
        {"/etc/passwd", "http://host/", false},
        {"C:\\program.exe", "http://host/", false},
        {"file:///other.html", "file:///page.html", true},
    };
    for (const auto& test : cases) {
        framework.page.calls.clear();
        framework.page.address = test.page;
        framework->OpenURL(test.address, true, nullptr);
        EXPECT_EQ(framework.page.calls.size(), test.opens ? 1u : 0u) << test.address;
    }
}

// A page from the network could read this machine's pictures by taking a picture of a scene that shows them.
TEST(FrameworkServices, ShowNoFilesOnPagesFromTheNetwork) {
    TestFolder folder;
    const std::string file = folder.Write("a.gif", MakeGif(1, 1, {{1, 1, {0}}}));
    TestFramework framework;
    framework->CreateWorld();
    for (const char* page : {"http://host/", "file:///page.html", "about:blank"}) {
        framework.page.address = page;
        // "about:blank" doesn't start with h, so it is expected to behave like the page from a
        // file.
        const bool isFile = *page != 'h';
        // Four spellings of a local file: with a scheme, a drive letter, a backslash and a double
        // slash. A page from the network must be refused each of them.
        for (const char* address : {"file:///home/a.jpg", "C:\\a.jpg", "\\home\\a.jpg", "//home/a.jpg"})
            EXPECT_EQ(framework->DownloadFile(address, kZMediaImage, false, nullptr) == kZDone, isFile)
                << address;
        EXPECT_EQ(framework->DownloadFile("http://host/a.jpg", kZMediaImage, false, nullptr), kZDone);
        CZString path;
        framework->GetFolderPath("/home/a.jpg", &path);
        EXPECT_STREQ(path.c_str(), isFile ? "/home/a.jpg" : "");
        auto* movie = framework.Add<CZMovie>();
        movie->SetURLMode(true);
        // This needs a picture that exists. A missing file would give no pixels on a local page
        // either, and the comparison would prove nothing.
        movie->SetURL(("file://" + file).c_str());
        movie->EnsureLoaded();
        EXPECT_EQ(movie->HasPixels(), isFile);
    }
}

// A group constraint leaves out the parts of a pose that another processor drives.
TEST(GroupConstraints, YieldToOtherDrivers) {
    TestFramework framework;
    framework->CreateWorld();
    auto* group = framework.Add<CZCompositeObject>();
    auto* object = framework.Add<CZNullObject>();
    group->AddChild(object);
    CZFullKS* state = object->GetKS();
    auto* constraint = TieToGroup(framework, state, group->GetKS());
    // One letter for each part of the pose that the constraint still sets: p for position, o for
    // orientation, s for scale.
    const auto getEnabled = [&] {
        return std::string(constraint->IsPositionEnabled() ? "p" : "") +
               (constraint->IsOrientationEnabled() ? "o" : "") + (constraint->IsScaleEnabled() ? "s" : "");
    };
    EXPECT_EQ(getEnabled(), "pos");

    auto* driver = new StubProcessor("", nullptr);
    driver->SetFramework(framework);
    // The driver writes to a mixer of the same pose and claims just the position, so the group
    // keeps orientation and scale, and "pos" becomes "os".
    driver->Write(framework->GetPoseMixer(state, kZMixerPriorityNormal, true), kZMixPosition);
    framework->AddProcessor(driver, true);
    EXPECT_EQ(getEnabled(), "os");
    // The position returns to the group when the driver is deactivated or deleted, and is given up
    // again when the driver becomes active.
    framework->DeactivateProcessor(driver);
    EXPECT_EQ(getEnabled(), "pos");
    framework->ActivateProcessor(driver);
    EXPECT_EQ(getEnabled(), "os");
    framework->DeleteProcessor(driver);
    EXPECT_EQ(getEnabled(), "pos");

    // Load a driver with a scene whose stored order can't be used.
    framework->SetGraphFrozen(true);
    driver = new StubProcessor("", nullptr);
    driver->SetFramework(framework);
    driver->Write(framework->GetPoseMixer(state, kZMixerPriorityNormal, true), kZMixPosition);
    framework->AddProcessor(driver, true);
    framework->SetGraphFrozen(false);
    EXPECT_EQ(getEnabled(), "os");
}
