#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "entity/media_url.h"
#include "scene/composite_object.h"
#include "scene/world.h"
#include "support/near.h"
#include "support/test_framework.h"
#include "webhost/command_cases.h"

using testing::ElementsAre;
using testing::IsEmpty;

namespace {

// A page that logs the started downloads and the scripts, and lets the test decide how downloads end.
class Page : public CZWebBrowserStub {
public:
    std::vector<std::string> log;
    std::function<int(CZDownloadRequest*)> onStart = [](CZDownloadRequest*) { return int(kZDone); };
    std::function<void(const std::string& script)> onScript = [](const std::string&) {};

    int StartDownload(CZDownloadRequest* request) override {
        log.push_back(request->GetURL().c_str());
        return onStart(request);
    }
    int RunScript(const char* script) override {
        const std::string text = script;
        log.push_back(text);
        onScript(text);
        return kZDone;
    }
};

class DownloadCommands : public testing::Test {
protected:
    explicit DownloadCommands(bool passive = false) : framework(passive) {
        manager->AttachHost(&page);
        framework->CreateWorld();
    }

    int Set(const char* name, const char* value) { return manager->SetWebParam(name, value); }
    void Merge(const char* address, int parentMoid = -1) {
        Set("ZDownloadTKS_URL", address);
        if (parentMoid >= 0) Set("ZDownloadTKS_ParentMOID", std::to_string(parentMoid).c_str());
        Set("ZDownloadTKS_Mode", "Merge");
        EXPECT_EQ(Set("ZDownloadTKS_Start", ""), kZDone);
    }
    // Makes every download end as soon as it is started.
    void EndAtOnce(int status, int rootMoid = -1) {
        page.onStart = [=, this](CZDownloadRequest* request) {
            request->SetRootMoid(rootMoid);
            manager->GetDownloads().OnRequestFinished(request, status);
            return int(kZDone);
        };
    }

    TestFramework framework;
    Page page;
    CZWebIntegrationMgr* manager = CZWebIntegrationMgr::Get(framework);
};

class PassiveDownloadCommands : public DownloadCommands {
protected:
    PassiveDownloadCommands() : DownloadCommands(true) {}
};

}  // namespace

TEST_F(DownloadCommands, AnswerTheirStatuses) {
    const std::vector<CommandCase> cases = {
        {"ZDownloadTKS_Start", "", kZFailed},  // no address yet
        {"ZDownloadTKS_URL", "", kZFailed},
        {"ZDownloadTKS_URL", "chair.tks", kZDone},
        {"ZDownloadTKS_Start", "", kZFailed},  // no mode yet
        {"ZDownloadTKS_Mode", "merge", kZFailed},
        {"ZDownloadTKS_Mode", "MergeAndConnect", kZDone},
        {"ZDownloadTKS_ParentMOID", "none", kZDone},
        {"ZDownloadTKS_Start", "", kZDone},
        {"ZDownloadTKS_URL", "chair.png", kZDone},
        {"ZDownloadTKS_Start", "", kZFailed},
        {"ZDownloadTKS_start", "", kZFailed},
        {"ZDownload_Priority", "High", kZDone},
        {"ZDownload_Priority", "", kZDone},
        {"ZDownload_SuccessCallback", "Go()", kZDone},
        {"ZDownload_ErrorCallback", "none", kZDone},
        {"ZDownload_EmptyBufferCallback", "", kZDone},
        {"ZDownload_EnableBufferingMode", "", kZDone},
        {"ZDownload_DisableBufferingMode", "", kZDone},
        {"ZDownload_Speed", "High", kZFailed},
    };
    for (const bool reports : {true, false}) {
        TestFramework fresh;
        CZWebIntegrationMgr::Get(fresh)->AttachHost(&page);
        ExpectAnswers(fresh, reports, cases);
    }
}

TEST_F(DownloadCommands, StartTheUrgentOnesFirst) {
    Set("ZDownload_Priority", "Low");
    Merge("low.tks");
    Set("ZDownload_Priority", "low");  // an unknown word means "Normal"
    Merge("first.tks");
    Merge("second.tks");
    Set("ZDownload_Priority", "High");
    Merge("high.tks");
    manager->ProcessDownloadQueue();
    EXPECT_THAT(page.log, ElementsAre("high.tks", "first.tks", "second.tks", "low.tks"));
}

TEST_F(DownloadCommands, HoldTheQueueUntilThePageReleasesIt) {
    Set("ZDownload_EnableBufferingMode", "");
    Merge("a.tks");
    Merge("b.tks");
    EXPECT_TRUE(manager->ProcessDownloadQueue());
    EXPECT_TRUE(manager->IsDownloadInProgress());
    EXPECT_THAT(page.log, IsEmpty());
    Set("ZDownload_DisableBufferingMode", "");
    EXPECT_THAT(page.log, IsEmpty());
    manager->ProcessDownloadQueue();
    EXPECT_THAT(page.log, ElementsAre("a.tks", "b.tks"));
}

// An image server has no ticks that could start a request.
TEST_F(DownloadCommands, StartForAnImageServerThatWaitsForThem) {
    Set("ZFunctionInitImageServerMode", "");
    EndAtOnce(kZRequestDone);
    Merge("a.tks");
    std::optional<std::string> answer;
    EXPECT_EQ(manager->GetWebParam("ZIsDownloadInProgress", &answer), kZDone);
    EXPECT_EQ(answer, "No");
    EXPECT_THAT(page.log, ElementsAre("a.tks"));

    // A page function that asks while it places a thing is told only afterwards that all are there.
    Set("ZDownload_SuccessCallback", "Place()");
    Set("ZDownload_EmptyBufferCallback", "Ready()");
    page.onScript = [&](const std::string& script) {
        if (script != "Place()") return;
        manager->GetWebParam("ZIsDownloadInProgress", &answer);
        page.log.push_back("placed");
    };
    CZDownloadRequest* request = nullptr;
    page.onStart = [&](CZDownloadRequest* started) { return request = started, int(kZDone); };
    Merge("b.tks");
    manager->ProcessDownloadQueue();
    manager->GetDownloads().OnRequestFinished(request, kZRequestDone);
    EXPECT_THAT(page.log, ElementsAre("a.tks", "b.tks", "Place()", "placed", "Ready()"));
}

TEST_F(DownloadCommands, TellThePageOfEachEnd) {
    Set("ZDownload_SuccessCallback", "Placed('TOREPLACEWITH_MOID')");
    Set("ZDownload_ErrorCallback", "Missing(items[0])");
    Set("ZDownload_EmptyBufferCallback", "Ready()");
    EndAtOnce(kZRequestDone, 12);
    Merge("a.tks");
    Merge("b.tks");
    manager->ProcessDownloadQueue();
    EXPECT_THAT(page.log, ElementsAre("a.tks", "Placed('12','-1')", "b.tks", "Placed('12','-1')", "Ready()"));

    // A request keeps the callbacks that were set when it was made. One that can't start has failed.
    page.log.clear();
    page.onStart = [](CZDownloadRequest*) { return int(kZFailed); };
    Merge("c.tks");
    Set("ZDownload_ErrorCallback", "none");
    manager->ProcessDownloadQueue();
    EXPECT_THAT(page.log, ElementsAre("c.tks", "Missing(items[0])", "Ready()"));

    // A cancelled request also empties the queue.
    page.log.clear();
    CZDownloadRequesterStub requester;
    manager->RequestDownload("d.png", kZMediaImage, false, &requester);
    manager->CancelDownloadsOf(&requester);
    for (int i = 0; i < 2; ++i) manager->ProcessDownloadQueue();
    EXPECT_THAT(page.log, ElementsAre("Ready()"));
}

// When a callback requests another download, the queue isn't empty yet.
TEST_F(DownloadCommands, LetThePageAskForMoreAtAnEnd) {
    Set("ZDownload_SuccessCallback", "Next()");
    Set("ZDownload_EmptyBufferCallback", "Ready()");
    EndAtOnce(kZRequestDone);
    page.onScript = [this](const std::string& script) {
        if (script == "Next()" && page.log.front() == "a.tks") Merge("b.tks");
    };
    Merge("a.tks");
    manager->ProcessDownloadQueue();
    EXPECT_THAT(page.log, ElementsAre("a.tks", "Next()"));
    page.log.clear();
    manager->ProcessDownloadQueue();
    EXPECT_THAT(page.log, ElementsAre("b.tks", "Next()", "Ready()"));
}

// An object that is merged into a macro object moves along with it.
TEST_F(DownloadCommands, TieAnObjectToItsParent) {
    const auto addGroup = [this] {
        auto* group = framework.Add<CZCompositeObject>();
        group->SetMacroObject(true);
        return group;
    };
    CZCompositeObject* table = addGroup();
    CZCompositeObject* chair = addGroup();
    CZWorld* world = framework->GetCurrentWorld();
    ASSERT_EQ(world->GetMacroObject(0), table);
    ASSERT_EQ(world->GetMacroObject(1), chair);
    table->GetKS()->SetPosition({5, 0, 0});

    // An object can't become its own parent, nor that of its group. Number 7 doesn't exist.
    for (const int root : {0, 1, 0, 7}) {
        EndAtOnce(kZRequestDone, root);
        Merge("chair.tks", 0);
        manager->ProcessDownloadQueue();
    }
    EXPECT_EQ(chair->GetParent(), table);
    EXPECT_NE(table->GetParent(), table);

    for (const float x : {5.0f, 20.0f}) {
        table->GetKS()->SetPosition({x, 1, 0});
        framework->ForceUpdate();
        EXPECT_TRUE(Near(chair->GetKS()->GetPosition(), CZVector3(x, 1, 0)));
    }

    // A cup that is merged into a chair keeps its orientation, although the page has just turned the chair.
    CZCompositeObject* cup = addGroup();
    EndAtOnce(kZRequestDone, 2);
    Set("ZMO[1].RelOri", "0 0 90");
    Merge("cup.tks", 1);
    manager->ProcessDownloadQueue();
    framework->ForceUpdate();
    EXPECT_TRUE(cup->GetKS()->GetRotation().IsNearIdentity(1e-3f));

    // So does a plate whose download had already started when the page turned the chair.
    CZCompositeObject* plate = addGroup();
    CZDownloadRequest* started = nullptr;
    page.onStart = [&started](CZDownloadRequest* request) {
        started = request;
        return int(kZDone);
    };
    Merge("plate.tks", 1);
    manager->ProcessDownloadQueue();
    Set("ZMO[1].RelOri", "0 0 30");
    started->SetRootMoid(3);
    manager->GetDownloads().OnRequestFinished(started, kZRequestDone);
    framework->ForceUpdate();
    EXPECT_TRUE(plate->GetKS()->GetRotation().IsNearIdentity(1e-3f));
}

// A passive framework downloads pictures while it draws, and a page function could delete what is being
// drawn.
TEST_F(PassiveDownloadCommands, TellThePageWhenTheCallIsOver) {
    Set("ZDownload_SuccessCallback", "Placed()");
    Set("ZDownload_EmptyBufferCallback", "Ready()");
    EndAtOnce(kZRequestDone);
    page.onScript = [this](const std::string& script) {
        if (script != "Placed()") return;
        std::optional<std::string> answer;
        manager->GetWebParam("ZIsDownloadInProgress", &answer);
        page.log.push_back("asked");
    };
    {
        const CZFramework::CallScope call(framework);
        Merge("a.tks");
        Merge("b.tks");
        EXPECT_THAT(page.log, ElementsAre("a.tks", "b.tks"));
    }
    EXPECT_THAT(page.log, ElementsAre("a.tks", "b.tks", "Placed()", "asked", "Placed()", "asked", "Ready()"));
}
