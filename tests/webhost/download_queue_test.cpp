/*
 * Runs the download queue of a web integration manager against a stub page that records which
 * downloads it is told to start or cancel. Requests wait in the queue until ProcessDownloadQueue
 * runs or a running download ends, and then reach the page's StartDownload, where the onStart hook
 * of the test picks the status. The tests play the loader's part by calling OnRequestFinished and
 * its relatives on GetDownloads, which passes the news to the requesters. The last test uses a
 * passive framework, where the request call itself starts the download.
 */
#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "entity/media_url.h"
#include "support/test_framework.h"
#include "webhost/web_integration_mgr.h"

using testing::ElementsAre;

namespace {

// A page that lists the started and the cancelled downloads.
class Page : public CZWebBrowserStub {
public:
    std::vector<std::string> started;
    std::vector<std::string> cancelled;
    // Called for each start; returns its status.
    std::function<int(CZDownloadRequest*)> onStart = [](CZDownloadRequest*) { return int(kZDone); };

    // The address is logged before the hook runs, so a refused start is listed too, and a hook can
    // tell from started.size() which attempt it is answering.
    int StartDownload(CZDownloadRequest* request) override {
        started.push_back(request->GetURL().c_str());
        return onStart(request);
    }
    void CancelDownload(CZDownloadRequest* request) override {
        cancelled.push_back(request->GetURL().c_str());
    }
};

using Requester = CZDownloadRequesterStub;

class DownloadQueue : public testing::Test {
protected:
    DownloadQueue() { manager->AttachHost(&page); }

    int Request(const char* address, IZDownloadRequester* requester = nullptr) {
        return manager->RequestDownload(address, kZMediaImage, false, requester);
    }
    int RequestStream(const char* address) {
        return manager->RequestStreamDownload(address, -1, kZReaderModeMerge, nullptr);
    }
    // A query without an answer gives the same empty string as an empty answer.
    std::string Ask(const char* query) {
        std::optional<std::string> answer;
        manager->GetWebParam(query, &answer);
        return answer.value_or("");
    }

    // The framework has to stay above the manager, because members are initialized in this order
    // and the manager is looked up through it.
    TestFramework framework;
    Page page;
    CZWebIntegrationMgr* manager = CZWebIntegrationMgr::Get(framework);
};

}  // namespace

TEST_F(DownloadQueue, StartsTheOldestFirstAndOneDownloadForEachAddress) {
    EXPECT_EQ(Request("a.png"), kZDone);
    EXPECT_EQ(Request("b.png"), kZDone);
    EXPECT_EQ(RequestStream("more.tks"), kZDone);
    // The kind of request must suit the address. Both mismatches are refused at once and never
    // enter the queue, so the counts below show one stream and two pictures.
    EXPECT_EQ(Request("scene.tks"), kZFailed);
    EXPECT_EQ(RequestStream("a.png"), kZFailed);
    EXPECT_TRUE(page.started.empty());
    EXPECT_EQ(Ask("ZIsDownloadInProgress"), "Yes");
    EXPECT_EQ(Ask("ZGetNbDownloadRequests"),
              "{'StartedTks':'0','StartedMedia':'0','WaitingTks':'1','WaitingMedia':'2'}");

    EXPECT_TRUE(manager->ProcessDownloadQueue());
    EXPECT_THAT(page.started, ElementsAre("a.png", "b.png", "more.tks"));
    EXPECT_EQ(Ask("ZIsDownloadInProgress"), "No") << "the page knows about what it has started";

    // A request waits while its address is being downloaded.
    EXPECT_EQ(Request("a.png"), kZDone);
    // True, since the second a.png is still waiting. Nothing new reaches the page, as the first
    // a.png hasn't ended.
    EXPECT_TRUE(manager->ProcessDownloadQueue());
    EXPECT_EQ(page.started.size(), 3u);
    EXPECT_EQ(Ask("ZGetDownloadRequests"),
              "[StartedRequests]more.tks;b.png;a.png;[NonStartedRequests]a.png;");
}

TEST_F(DownloadQueue, TellsEveryRequester) {
    Requester first, second;
    // The whole download takes place inside StartDownload, so the request has already ended when
    // the queue gets the status of its start.
    page.onStart = [this](CZDownloadRequest* request) {
        manager->GetDownloads().OnRequestStart(request, 0.5f);
        manager->GetDownloads().OnRequestDataInFile(request, "file");
        manager->GetDownloads().OnRequestFinished(request, kZRequestDone);
        return int(kZDone);
    };
    Request("a.png", &first);
    Request("a.png", &second);
    // Spaces around an address don't make it a different one, and a requester that asks twice for
    // the same address is told only once.
    Request(" a.png ", &second);
    EXPECT_TRUE(manager->ProcessDownloadQueue());
    EXPECT_THAT(page.started, ElementsAre("a.png"));
    EXPECT_EQ(first.log, "start file 3 ");
    EXPECT_EQ(second.log, "start file 3 ");
    EXPECT_FALSE(manager->ProcessDownloadQueue());
}

TEST_F(DownloadQueue, TriesAgainWhenThePageIsBusy) {
    page.onStart = [this](CZDownloadRequest*) {
        // The address is already in the list here, so size 2 means the first attempt at b.png.
        // That busy answer ends the pass without trying c.png. The next pass repeats b.png as the
        // third start and goes on to c.png as the fourth.
        return page.started.size() == 2 ? int(kZBusy) : int(kZDone);
    };
    for (const char* address : {"a.png", "b.png", "c.png"}) Request(address);
    EXPECT_TRUE(manager->ProcessDownloadQueue());
    EXPECT_THAT(page.started, ElementsAre("a.png", "b.png"));
    EXPECT_TRUE(manager->ProcessDownloadQueue());
    EXPECT_THAT(page.started, ElementsAre("a.png", "b.png", "b.png", "c.png"));
}

TEST_F(DownloadQueue, EndsWhatCannotStart) {
    Requester requester;
    page.onStart = [](CZDownloadRequest*) { return int(kZFailed); };
    Request("a.png", &requester);
    EXPECT_FALSE(manager->ProcessDownloadQueue());
    EXPECT_EQ(requester.log, "4 ");
    EXPECT_EQ(Ask("ZGetDownloadRequests"), "[StartedRequests][NonStartedRequests]");
}

// Otherwise, a requester that repeats each failed request at once would block the page for ever.
TEST_F(DownloadQueue, LeavesNewRequestsToTheNextTick) {
    Requester requester;
    requester.onStatus = [&] { Request("a.png", &requester); };
    page.onStart = [](CZDownloadRequest*) { return int(kZFailed); };
    Request("a.png", &requester);
    // The callback queues a.png again during each pass, yet the page sees one start per pass: 1,
    // 2, then 3. The result stays true because the new request is waiting.
    for (size_t tick = 1; tick <= 3; ++tick) {
        EXPECT_TRUE(manager->ProcessDownloadQueue());
        EXPECT_EQ(page.started.size(), tick);
    }
    // The last failure has queued yet another request. With an empty callback, a later status
    // can't add more.
    requester.onStatus = [] {};
}

TEST_F(DownloadQueue, GoesOnAtTheEndOfADownload) {
    CZDownloadRequest* started = nullptr;
    page.onStart = [&started](CZDownloadRequest* request) {
        started = request;
        return int(kZDone);
    };
    Request("a.png");
    manager->ProcessDownloadQueue();
    for (const int end : {kZRequestDone, kZRequestFailed}) {
        page.started.clear();
        Request("a.png");
        // No ProcessDownloadQueue here: the end of the first download frees the address and starts
        // the waiting request, whether it succeeded or failed. The hook then stores the new
        // request in started, which is the one the second round ends.
        manager->GetDownloads().OnRequestFinished(started, end);
        EXPECT_THAT(page.started, ElementsAre("a.png")) << end;
    }
}

TEST_F(DownloadQueue, TakesWhatIsUrgentFirstAlsoWhenItIsAskedForAtAnEnd) {
    CZDownloadRequest* running = nullptr;
    page.onStart = [&running](CZDownloadRequest* request) {
        // This page takes one download at a time, so b.png is refused and stays in the queue while
        // a.png runs.
        if (running) return int(kZBusy);
        running = request;
        return int(kZDone);
    };
    Requester requester;
    requester.onStatus = [this] {
        manager->SetWebParam("ZDownload_Priority", "High");
        Request("urgent.png");
    };
    Request("a.png", &requester);
    Request("b.png");
    manager->ProcessDownloadQueue();
    // The exchange empties running before the call begins. Otherwise the page would still answer
    // busy to whatever the queue starts while it handles this end.
    manager->GetDownloads().OnRequestFinished(std::exchange(running, nullptr), kZRequestDone);
    manager->ProcessDownloadQueue();
    EXPECT_STREQ(running->GetURL().c_str(), "urgent.png");
}

TEST_F(DownloadQueue, ForgetsRequestersThatGoAway) {
    Requester first, second;
    Request("a.png", &first);
    Request("b.png", &first);
    Request("b.png", &second);
    manager->ProcessDownloadQueue();
    Request("c.png", &first);

    // Requests without a requester end, whether they were started or not.
    EXPECT_EQ(manager->CancelDownloadsOf(&first), kZDone);
    EXPECT_EQ(manager->CancelDownloadsOf(&first), kZFailed);
    EXPECT_THAT(page.cancelled, ElementsAre("a.png"));
    EXPECT_EQ(Ask("ZGetDownloadRequests"), "[StartedRequests]b.png;[NonStartedRequests]");

    // Unlike cancelling, detaching lets b.png run on although nobody waits for it any more.
    EXPECT_EQ(manager->DetachRequester(&second), kZDone);
    EXPECT_EQ(Ask("ZGetDownloadRequests"), "[StartedRequests]b.png;[NonStartedRequests]");
    EXPECT_EQ(first.log + second.log, "");

    Request("d.png", &second);
    // Ends everything: the running b.png is cancelled at the page, the waiting d.png just
    // disappears.
    manager->GetDownloads().Cancel();
    EXPECT_THAT(page.cancelled, ElementsAre("a.png", "b.png"));
    EXPECT_FALSE(manager->ProcessDownloadQueue());
}

// A passive framework has no ticks that could start a request later.
TEST(DownloadQueueOfAPassiveFramework, StartsAtOnce) {
    TestFramework framework(true);
    Page page;
    CZWebIntegrationMgr* manager = CZWebIntegrationMgr::Get(framework);
    manager->AttachHost(&page);
    page.onStart = [](CZDownloadRequest* request) {
        EXPECT_TRUE(request->IsViaCache());
        return int(kZDone);
    };
    manager->RequestDownload("a.png", kZMediaImage, false, nullptr);
    manager->RequestStreamDownload("b.tks", -1, kZReaderModeMerge, nullptr);
    EXPECT_THAT(page.started, ElementsAre("a.png", "b.tks"));
}
