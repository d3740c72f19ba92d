#include "entity/download_request.h"

#include <functional>
#include <gtest/gtest.h>

namespace {
struct Requester : IZDownloadRequester {
    std::function<void()> onStatus = [] {};
    int status = 0;
    std::string path;

    void OnStart(float value) override {}
    void OnDataInMemory(const uint8_t* data, size_t size) override {}
    void OnDataInFile(const char* file) override { path = file; }
    void OnStatus(int value) override {
        status = value;
        onStatus();
    }
    void GetAttachTarget(CZEntityAddr* target) override {}
    void OnAttached(CZObject* root) override {}
};

CZRefPtr<CZDownloadRequest> MakeRequest(const char* url, IZDownloadRequester* requester = nullptr) {
    auto request = ZMakeRef<CZDownloadRequest>();
    request->Setup(url, 3, true, kZReaderModeNone, false, 0, nullptr, nullptr, requester, -1);
    return request;
}
}  // namespace

TEST(DownloadRequest, NumbersRequestsAndListsEachRequesterOnce) {
    Requester requester;
    const auto first = MakeRequest("a", &requester);
    const auto second = MakeRequest("b");
    EXPECT_EQ(second->GetSerialId(), first->GetSerialId() + 1);

    first->AddRequester(&requester);
    first->AddRequester(nullptr);
    EXPECT_EQ(first->GetRequesterCount(), 1);
    second->RemoveRequester(&requester);
    first->RemoveRequester(&requester);
    EXPECT_EQ(first->GetRequesterCount(), 0);
}

TEST(DownloadRequest, GivesTheFileOfItsAddress) {
    const char* const cases[][2] = {
        {"http://x/y/scene.tks", "scene.tks"},
        {"c:\\scenes\\a.tks", "a.tks"},
        {"scene.tks", "scene.tks"},
        {"http://x\\z/y", "y"},
    };
    for (const auto& [url, file] : cases) EXPECT_STREQ(MakeRequest(url)->GetFileName(), file);
}

TEST(DownloadRequest, ReportsItsEndOnce) {
    Requester requester;
    const auto waiting = MakeRequest("a", &requester);
    waiting->NotifyComplete(kZRequestFailed);
    EXPECT_EQ(requester.status, kZRequestQueued);

    const auto started = MakeRequest("a", &requester);
    started->SetStatus(kZRequestStarted);
    started->NotifyComplete(kZRequestFailed);
    EXPECT_EQ(requester.status, kZRequestFailed);
    requester.status = 0;
    started->NotifyComplete(kZRequestDone);
    EXPECT_EQ(requester.status, 0);
}

// A requester that is notified can delete another one, or release the request.
TEST(DownloadRequest, OutlivesWhatItsRequestersDo) {
    auto first = std::make_unique<Requester>();
    auto second = std::make_unique<Requester>();
    Requester third;
    CZRefPtr<CZDownloadRequest> request = MakeRequest("a", first.get());
    request->AddRequester(second.get());
    request->AddRequester(&third);
    request->SetStatus(kZRequestStarted);
    first->onStatus = [&] {
        request->RemoveRequester(second.get());
        second.reset();
        request = nullptr;
    };
    request->NotifyComplete(kZRequestDone);
    EXPECT_EQ(third.status, kZRequestDone);
}
