// Whole streams that are read at once or as they arrive, and written again.
#include <algorithm>
#include <filesystem>
#include <fstream>
#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "material/image.h"
#include "material/texture_buffer.h"
#include "persist/load_fixture.h"
#include "persist/smallest_scene.h"
#include "persist/stream_writer.h"
#include "scene/world.h"
#include "support/host_stubs.h"
#include "support/memory_ostream.h"
#include "support/message_box_answers.h"
#include "support/picture_files.h"
#include "support/record_fuzzer.h"

using testing::ElementsAre;

namespace {
// Skips the 28 bytes before the header, the 41 of the header and a single table entry of 18. This
// only fits a stream with one block, and the rest can be compared directly only while that block
// is stored uncompressed.
std::string GetInterfaceOfSmallestScene() {
    return HexFromBytes(GetSmallestScene().substr(28 + 41 + 18));
}
}  // namespace

TEST(StreamLoad, ReadsTheSmallestSceneAndWritesItAgain) {
    CZLoadFramework framework;
    ASSERT_EQ(framework.Load(GetSmallestScene()), kZDone);
    ASSERT_EQ(framework.universe.GetWorldCount(), 1);
    EXPECT_EQ(framework.universe.GetCurrentWorldIndex(), 0);
    const CZWorld* world = framework.GetWorld();
    EXPECT_EQ(world->GetDataMaps().GetCount(), 1);
    EXPECT_EQ(world->GetProperties().GetCount(), 1);
    EXPECT_EQ(world->GetObjects().GetCount(), 0);
    EXPECT_FALSE(framework.clock->IsRunning());
    EXPECT_EQ(framework.clock->GetEnd(), 120.0f);
    // The scene is written back from the loaded objects and compared as hex text, so a field that
    // was read but lost, or written differently, is noticed even if no getter above covers it.
    EXPECT_EQ(framework.GetInterface(), GetInterfaceOfSmallestScene());
    EXPECT_FALSE(framework.graphFrozen);
}

TEST(StreamLoad, ReadsAStreamByteByByte) {
    for (const size_t pieceSize : {size_t(1), size_t(100), size_t(10000)}) {
        CZLoadFramework framework;
        CZWebBrowserStub page;
        page.framework = &framework;
        PieceDownloader downloader(GetSmallestScene());
        downloader.Start(&page, nullptr);
        // Pieces of one byte split every field of the stream, so the downloader must keep
        // incomplete data until the rest arrives. The result and the calls must not depend on the
        // size of the pieces.
        EXPECT_EQ(downloader.Feed(pieceSize), kZDone);
        EXPECT_TRUE(downloader.IsComplete());
        EXPECT_EQ(downloader.GetState(), kZRequestDone);
        EXPECT_EQ(downloader.GetExpectedTotal(), GetSmallestScene().size());
        EXPECT_EQ(framework.GetInterface(), GetInterfaceOfSmallestScene());
        // The header names no blocks for the notifications here, so they all follow the only
        // block, in this fixed order.
        EXPECT_THAT(page.calls, ElementsAre("ResetUniverse", "OnUniverseLoaded", "ActivateEvents",
                                            "StartClock", "OnInitialDownload"));
        EXPECT_EQ(framework.CountCalls("RestartFrameTiming"), 1);
    }
}

TEST(StreamLoad, TellsThePageAfterTheBlocksOfTheHeader) {
    const std::string scene = GetSmallestScene().substr(28 + 41 + 18);
    const std::string nothing(4, '\0');  // no records
    CZStreamBuilder builder;
    // The load and the start of the clock are both due after block 1, the events only after block
    // 2. The clock therefore starts before the events are activated, the reverse of the order for
    // a stream with a single block. OnInitialDownload, for which no block is set, comes first.
    builder.header.m_loadedBlock = 1;
    builder.header.m_eventsBlock = 2;
    builder.header.m_clockStartBlock = 1;
    builder.AddBlock(kZInterfaceBlock, scene);
    builder.AddBlock(kZDataBlock, nothing);
    builder.AddBlock(kZDataBlock, nothing, false);

    CZLoadFramework framework;
    CZWebBrowserStub page;
    page.framework = &framework;
    PieceDownloader downloader(builder.Build());
    downloader.Start(&page, nullptr);
    EXPECT_EQ(downloader.Feed(50), kZDone);
    EXPECT_THAT(page.calls, ElementsAre("ResetUniverse", "OnInitialDownload", "OnUniverseLoaded",
                                        "StartClock", "ActivateEvents"));

    // The page isn't notified of a merge.
    page.calls.clear();
    const auto request = ZMakeRef<CZDownloadRequest>();
    request->Setup("a.tks", 1, false, kZReaderModeMerge, false, 0, nullptr, nullptr, nullptr, -1);
    PieceDownloader merged(builder.Build());
    merged.Start(&page, request.Get());
    EXPECT_EQ(merged.Feed(50), kZDone);
    EXPECT_TRUE(page.calls.empty());
}

// In any notification, the page can cancel the download or lose its framework.
TEST(StreamLoad, SurvivesWhatThePageDoesInItsNotifications) {
    // All notifications are due after the first block. ActivateEvents is the third of five, so a
    // cancelled download ends with 3 calls. If only the framework is lost, the remaining two are
    // still made, and the second block then finds no scene to load into. Both rounds end with
    // kZNoScene.
    for (const bool cancels : {true, false}) {
        CZLoadFramework framework;
        CZWebBrowserStub page;
        page.framework = &framework;
        CZStreamBuilder builder;
        builder.AddBlock(kZInterfaceBlock, GetSmallestScene().substr(28 + 41 + 18));
        builder.AddBlock(kZDataBlock, std::string(4, '\0'));
        PieceDownloader downloader(builder.Build());
        downloader.Start(&page, nullptr);
        page.onCall = [&](const std::string& call) {
            // Starts at -1, so that the 0 below proves that Parse has set it. The data pointer is
            // null although 10 bytes are announced, because a nested call must return before it
            // touches them.
            int consumed = -1;
            EXPECT_EQ(downloader.Parse(10, nullptr, &consumed), 0);  // data that arrives now must wait
            EXPECT_EQ(consumed, 0);
            if (call != "ActivateEvents") return;
            if (cancels) downloader.Cancel(true);
            page.framework = nullptr;
        };
        EXPECT_EQ(downloader.Feed(10000), kZNoScene);
        EXPECT_EQ(page.calls.size(), cancels ? 3u : 5u);
    }

    CZLoadFramework framework;
    CZWebBrowserStub page;
    page.framework = &framework;
    // The page answers the loaded notification with a failure. That status must come out of Feed
    // unchanged, and the download must not count as complete, although all of the scene was read.
    page.loadedStatus = kZFailed;
    PieceDownloader downloader(GetSmallestScene());
    downloader.Start(&page, nullptr);
    EXPECT_EQ(downloader.Feed(10000), kZFailed);
    EXPECT_FALSE(downloader.IsComplete());
}

TEST(StreamLoad, RefusesWhatIsNoSceneOfItsTime) {
    CZStreamBuilder empty;
    CZStreamBuilder old;
    old.version = {1, 0, 799, 0};
    old.AddBlock(kZInterfaceBlock, "scene");
    CZStreamBuilder tooNew;
    tooNew.version = {6, 1, 1, 0};
    tooNew.AddBlock(kZInterfaceBlock, "scene");
    const struct {
        const char* what;
        std::string stream;
        int status;
        int statusAtOnce;
    } cases[] = {
        {"another file", "GIF89a and more", kZBadStream, kZBadStream},
        {"no blocks", empty.Build(), kZFailed, kZDone},
        {"too old", old.Build(), kZFailed, kZBadStream},
        {"too new", tooNew.Build(), kZFailed, kZBadStream},
    };
    MessageBoxAnswers answers({IDOK});
    for (const auto& test : cases) {
        SCOPED_TRACE(test.what);
        CZLoadFramework framework;
        CZWebBrowserStub page;
        page.framework = &framework;
        PieceDownloader downloader(test.stream);
        downloader.Start(&page, nullptr);
        // Pieces of 7 bytes are shorter than the banner of 16, so even the refusal of another file
        // has to wait for several of them.
        EXPECT_EQ(downloader.Feed(7), test.status);
        EXPECT_NE(downloader.GetState(), kZRequestDone);
        EXPECT_EQ(framework.Load(test.stream), test.statusAtOnce);
        EXPECT_EQ(framework.universe.GetWorldCount(), 0);
    }
    // Each of the four streams is loaded twice, but the user sees only one message in all.
    ASSERT_EQ(answers.boxes.size(), 1u);
    EXPECT_EQ(answers.boxes[0].caption, "Orlyn 3D Viewer");
}

// An address can name 65536 entities of a kind, so a world can't have more.
TEST(StreamLoad, RefusesMoreEntitiesThanAddressesCanName) {
    const std::string scene = GetSmallestScene().substr(28 + 41 + 18);
    const std::string record = BytesFromHex("fa4e 0200 fb4e");  // a data map
    // list is the position of the count before the only data map, and refs the position right
    // behind the tag that precedes the references of the data maps. The block is put together
    // again around these two places.
    const size_t list = scene.find(BytesFromHex("01000000") + record),
                 refs = scene.find(BytesFromHex("6b00")) + 2;
    // Indices run from 0 to 65535, so 0x10000 entities just fit, and one more would need an index
    // that no address can hold.
    for (const int count : {0x10000, 0x10001}) {
        MemoryOStream block;
        block.WriteBytes(scene.data(), int64_t(list));
        block.WriteInt(count);
        for (int i = 0; i < count; ++i) block.WriteBytes(record.data(), int64_t(record.size()));
        // Continues behind the original count of 4 bytes and the original record, both of which
        // have already been replaced above.
        block.WriteBytes(&scene[list + 4 + record.size()], int64_t(refs - list - 4 - record.size()));
        // Every data map also needs its byte among the references. The loop starts at 1 because
        // the rest of the scene, copied next, still contains the one of the original data map.
        for (int i = 1; i < count; ++i) block.WriteBool(false);
        block.WriteBytes(&scene[refs], int64_t(scene.size() - refs));
        CZStreamBuilder builder;
        builder.AddBlock(kZInterfaceBlock, block.GetBytes());
        CZLoadFramework framework;
        EXPECT_EQ(ZFailed(framework.Load(builder.Build())), count > 0x10000);
    }
}

// Reading a damaged stream must end soon, take little memory and leave a scene that can be deleted.
TEST(StreamLoad, SurvivesDamagedStreams) {
    // A damaged stream can bring up a message box, as in the test of refused streams, and the
    // answer keeps the test from waiting for a user.
    MessageBoxAnswers answers({IDOK});
    FuzzRecord(GetSmallestScene(), [](const uint8_t* bytes, size_t size) {
        CZLoadFramework framework;
        // The status is ignored, since some damage leaves a readable stream. The framework is
        // destroyed at the end of each round, which tests that whatever was loaded can be deleted.
        framework.Load(std::string(reinterpret_cast<const char*>(bytes), size));
    });
}

TEST(StreamWriter, LeavesNoFile) {
    CZLoadFramework framework;
    ASSERT_EQ(framework.Load(GetSmallestScene()), kZDone);
    framework.clock->SetTime(3.27f);
    CZWriterZWS_Browser writer;
    // Without a framework there is nothing to write, and the clock isn't touched. The second call
    // fails too, but only after it has moved the clock, which the checks below rely on.
    EXPECT_EQ(writer.Write("scene.tks", true), kZFailed);
    writer.SetFramework(&framework);
    EXPECT_EQ(writer.Write("scene.tks", true), kZFailed);
    EXPECT_FALSE(CZString("scene.tks").FileExists());

    // Writing moves the clock to its start and back, each time to a whole tenth of a second.
    EXPECT_FLOAT_EQ(framework.clock->GetTime(), 3.3f);
    // The other two come from the write: one for the move to the start and one for the move back,
    // which turns 3.27 into 3.3.
    EXPECT_EQ(framework.CountCalls("ForceUpdate"), 3);  // one of them by the load
}

TEST(StreamWriter, PublishesWhatItReads) {
    CZLoadFramework framework;
    ASSERT_EQ(framework.Load(GetSmallestScene()), kZDone);
    const std::string stream = WriteSceneStream(&framework);
    ASSERT_FALSE(stream.empty());
    // The written stream is smaller although it holds the same scene, as the comparison of the two
    // interfaces below shows.
    EXPECT_LT(stream.size(), GetSmallestScene().size());

    CZLoadFramework other;
    ASSERT_EQ(other.Load(stream), kZDone);
    EXPECT_EQ(other.GetInterface(), GetInterfaceOfSmallestScene());
}

// The file names come from scenes of unknown origin. Pictures must stay in the target folder.
TEST(StreamWriter, CopiesPicturesIntoTheirFolderOnly) {
    char root[] = "/tmp/picturesXXXXXX";
    ASSERT_TRUE(mkdtemp(root));
    const std::string folder = std::string(root) + "/scene/inner/";
    std::filesystem::create_directories(folder);
    const std::string picture = MakePng(4, 4);
    const struct {
        const char* fileName;
        const char* written;  // null if the name is refused
    } cases[] = {
        {"wall.png", "wall.png"},
        {"..\\..\\up.png", "up.png"},
        {"nameless.png:", nullptr},
    };
    for (const auto& test : cases) {
        SCOPED_TRACE(test.fileName);
        CZLoadFramework framework;
        ASSERT_EQ(framework.Load(GetSmallestScene()), kZDone);
        framework.folder = folder;

        // The picture's file exists, and its texture buffer has kept the bytes.
        std::string path = folder + test.fileName;
        // The buffer is registered under the path with its backslashes, since the image asks for
        // its file by the same spelling. The reference that the call returns isn't needed here and
        // is released at once.
        framework
            .GetTextureBufferFromMemory(path.c_str(), reinterpret_cast<const uint8_t*>(picture.data()),
                                        picture.size(), true)
            ->Release();
        // Comes after the registration, because only the real file needs slashes. With
        // backslashes, the whole name would become one odd file inside the folder.
        std::replace(path.begin(), path.end(), '\\', '/');
        std::ofstream(path) << picture;
        auto* image = framework.Make<CZImage>();
        image->SetFileName(test.fileName);
        ASSERT_TRUE(image->GetTextureBuffer());
        framework.AddDataMapToWorld(image, 0);

        const std::string target = std::string(root) + "/target/Textures";
        // Only the outer folder is created, so the writer has to make Textures itself. The folder
        // is removed after each case, which keeps the files of one case out of the list of the
        // next.
        std::filesystem::create_directory(std::string(root) + "/target");
        CZWriterZWS_Browser writer;
        writer.SetFramework(&framework);
        EXPECT_EQ(writer.WriteTextureFiles(target.c_str()), test.written ? kZDone : kZFailed);
        std::vector<std::string> written;
        // The search covers all of target, not just Textures, so a picture written beside its
        // folder is found as well. For a refused name the list must be empty.
        for (const auto& entry : std::filesystem::recursive_directory_iterator(std::string(root) + "/target"))
            if (entry.is_regular_file()) written.push_back(entry.path());
        EXPECT_EQ(written,
                  test.written ? std::vector{target + "/" + test.written} : std::vector<std::string>());
        std::filesystem::remove_all(std::string(root) + "/target");
    }
    std::filesystem::remove_all(root);
}
