/*
 * Fetches data from a small HTTP server and from local files, and checks both ways to do so: a
 * binding that feeds a callback, and a blocking call that leaves a file in the cache. The fixture
 * gives each test its own folder, which XDG_CACHE_HOME also makes the cache root, a server, and a
 * recorder that stands in for the program's callback. Run starts a binding and pumps the message
 * loop until the recorder has been told of the end, so checks after it read a finished record.
 * Tests of timeouts switch to a manual clock, which a second thread moves while the call blocks.
 */
#include "platform/download.h"

#include <atomic>
#include <chrono>
#include <filesystem>
#include <fstream>
#include <functional>
#include <gtest/gtest.h>
#include <string>
#include <thread>
#include <unistd.h>
#include <zlib.h>

#include "platform/com/com_ptr.h"
#include "platform/com/object.h"
#include "platform/com/stream.h"
#include "platform/loop_work.h"
#include "platform/message_loop.h"
#include "support/http_server.h"
#include "support/no_more_threads.h"

namespace {

// Reads the data as it arrives, and records the progress and the result of the download.
class CZRecorder : public IBindStatusCallback, public CZComObject {
public:
    // The counter belongs to the fixture and must outlive the recorder. It shows at the end of a
    // test whether somebody still holds a reference.
    explicit CZRecorder(int* alive) : alive(alive) { ++*alive; }
    ~CZRecorder() override { --*alive; }

    // The same number may be reported twice, but it must not fall.
    HRESULT OnProgress(DWORD received) override {
        EXPECT_GE(received, progress);
        progress = received;
        return S_OK;
    }
    // The number is the total since the start and not the size of the new piece. The default path
    // drains the stream each time, so the total must match what has been collected: if 1000 bytes
    // came first and 2000 later, the second call gets 3000.
    HRESULT OnDataAvailable(DWORD received, IStream* stream) override {
        EXPECT_FALSE(stopped);
        calls++;
        // A test's own handler replaces the reading, and its answer goes back to the binding. That
        // lets a test abort, or leave bytes in the stream.
        if (onData) return onData(received, stream);
        ReadAll(stream);
        EXPECT_EQ(received, bytes.size());
        return S_FALSE;
    }
    HRESULT OnStopBinding(HRESULT answer) override {
        // The end may be reported once only, and no data may follow it.
        EXPECT_FALSE(stopped);
        stopped = true;
        result = answer;
        return S_OK;
    }

    // Reads until the stream answers something other than S_OK, which is allowed only with a full
    // piece. With 1000 bytes waiting, the first read gives 700 and S_OK, and the second gives 300
    // and another code. The last code is kept, so that a test can tell the end of the stream from
    // a pause.
    void ReadAll(IStream* stream) {
        char piece[700];
        do {
            ULONG read = 0;
            lastRead = stream->Read(piece, sizeof piece, &read);
            bytes.append(piece, read);
            EXPECT_TRUE(lastRead != S_OK || read == sizeof piece);
        } while (lastRead == S_OK);
    }

    std::function<HRESULT(DWORD, IStream*)> onData;
    std::string bytes;
    DWORD progress = 0;
    int calls = 0;
    HRESULT lastRead = S_OK;
    HRESULT result = S_OK;
    bool stopped = false;

private:
    void* FindInterface(const GUID& iid) override { return FindAmong<IBindStatusCallback>(this, iid); }
    int* alive;
};

// Makes bytes whose pattern shifts, so that a lost, repeated or swapped piece changes the result.
// The first term alone would repeat after 256 bytes. With the second, byte 0 is 0 and byte 256 is
// 1792 + 1, which leaves 1.
std::string MakeBytes(size_t size) {
    std::string bytes(size, 0);
    for (size_t i = 0; i < size; i++) bytes[i] = char(i * 7 + i / 251);
    return bytes;
}

class Download : public testing::Test {
protected:
    void SetUp() override {
        // The process number keeps test programs that run at the same time out of each other's
        // folders.
        folder = std::filesystem::temp_directory_path() / ("download_test." + std::to_string(getpid()));
        std::filesystem::create_directory(folder);
        setenv("XDG_CACHE_HOME", folder.c_str(), true);
        recorder = CZComPtr<CZRecorder>::Adopt(new CZRecorder(&alive));
    }
    void TearDown() override {
        // The fixture's reference must go first. The count then reaches zero only if the bindings
        // have released theirs too.
        recorder.Reset();
        EXPECT_EQ(alive, 0) << "a binding kept its callback";
        EXPECT_FALSE(IsDownloadOpen());
        std::filesystem::remove_all(folder);
    }

    // Needs a recorder that has not been used, since the count of calls must still be zero when
    // the opening call returns. The wait ends after 20 seconds even if the binding never stops.
    void Run(const std::string& address) {
        ASSERT_EQ(URLOpenPullStreamA(nullptr, address.c_str(), recorder.Get()), MK_S_ASYNCHRONOUS);
        EXPECT_TRUE(IsDownloadOpen());
        EXPECT_EQ(recorder->calls, 0) << "data arrives from the message loop only";
        EXPECT_TRUE(PumpUntil([this] { return recorder->stopped; }, 20'000));
    }

    int alive = 0;
    std::filesystem::path folder;
    CZHttpServer server;
    CZComPtr<CZRecorder> recorder;
};

// Compresses into the zlib format. The buffer starts at the largest size that the result can have,
// and is cut to the size that compress reports.
std::string Pack(const std::string& bytes) {
    std::string packed(compressBound(bytes.size()), '\0');
    uLongf size = packed.size();
    compress(reinterpret_cast<Bytef*>(packed.data()), &size, reinterpret_cast<const Bytef*>(bytes.data()),
             bytes.size());
    packed.resize(size);
    return packed;
}

}  // namespace

TEST_F(Download, ArrivesInPiecesThroughTheMessageLoop) {
    const std::string bytes = MakeBytes(20'000);
    // The server knows the escaped path, while the request below has a plain space, so the
    // download has to escape it.
    server.Serve("/my%20scene", {.body = bytes, .pieceSize = 1000, .pauseMilliseconds = 2});
    Run(server.GetAddress("/my scene"));
    EXPECT_EQ(recorder->result, S_OK);
    EXPECT_TRUE(recorder->bytes == bytes);
    EXPECT_EQ(recorder->progress, bytes.size());
    EXPECT_EQ(recorder->lastRead, S_FALSE) << "the stream has ended";
    // The 20 pieces needn't give 20 calls, since several may arrive between two turns of the loop.
    EXPECT_GT(recorder->calls, 2);
}

TEST_F(Download, FailuresStopTheBinding) {
    // The callback still gets the 3000 bytes that came before the cut, although the binding then
    // fails.
    server.Serve("/cut", {.body = MakeBytes(5000), .cutOffAt = 3000});
    server.Serve("/error", {.body = "x", .status = 500});
    server.Serve("/telnet", {.status = 302, .location = "telnet://127.0.0.1:1/"});
    const struct {
        std::string address;
        HRESULT result;
        size_t received;
    } cases[] = {
        {CZHttpServer::GetRefusedAddress(), INET_E_CANNOT_CONNECT, 0},
        {server.GetAddress("/missing"), INET_E_OBJECT_NOT_FOUND, 0},
        {server.GetAddress("/error"), INET_E_DOWNLOAD_FAILURE, 0},
        {server.GetAddress("/cut"), INET_E_DOWNLOAD_FAILURE, 3000},
        {server.GetAddress("/telnet"), INET_E_INVALID_URL, 0},
        {"file:///no/such/file", INET_E_OBJECT_NOT_FOUND, 0},
        // The folder exists, but opening it fails, as opening a file does when too many are open.
        {"file:///", INET_E_DOWNLOAD_FAILURE, 0},
    };
    for (const auto& c : cases) {
        // A recorder keeps its end and its bytes, so each case needs a new one.
        recorder = CZComPtr<CZRecorder>::Adopt(new CZRecorder(&alive));
        Run(c.address);
        EXPECT_EQ(recorder->result, c.result) << c.address;
        EXPECT_EQ(recorder->bytes.size(), c.received) << c.address;
    }
}

TEST_F(Download, FailsWhereNoThreadCanBeStarted) {
    const CZNoMoreThreads full;
    // The file exists, so the failure can't come from its absence. Run also requires that the
    // opening call itself succeeds, and that the error arrives through the callback.
    Run("file:///proc/self/exe");
    EXPECT_EQ(recorder->result, INET_E_DOWNLOAD_FAILURE);
}

TEST_F(Download, TheCallbackCanEndIt) {
    // In full this would take 100,000 pieces of 20 ms, or 2000 seconds. Run waits for 20, so the
    // test passes only if the abort ends the transfer early.
    server.Serve("/long", {.body = MakeBytes(1'000'000), .pieceSize = 10, .pauseMilliseconds = 20});
    recorder->onData = [](DWORD, IStream*) { return E_ABORT; };
    Run(server.GetAddress("/long"));
    EXPECT_EQ(recorder->calls, 1);
    EXPECT_EQ(recorder->result, E_ABORT);
}

TEST_F(Download, UnreadBytesStayAndTheCallbackMayRunTheLoop) {
    const std::string bytes = MakeBytes(3000);
    server.Serve("/a", {.body = bytes, .pieceSize = 500, .pauseMilliseconds = 2});
    int depth = 0;
    // Pumping inside the callback gives the loop a chance to deliver the next piece, which must
    // wait until this call returns. Nothing is read before all 3000 bytes are there, so the stream
    // has to keep them.
    recorder->onData = [&](DWORD received, IStream* stream) {
        EXPECT_EQ(++depth, 1) << "calls don't nest";
        PumpMessages(5);
        if (received == bytes.size()) recorder->ReadAll(stream);
        depth--;
        return S_OK;
    };
    Run(server.GetAddress("/a"));
    EXPECT_TRUE(recorder->bytes == bytes);
}

TEST_F(Download, LocalPathsArriveInsideTheCall) {
    const std::string bytes = MakeBytes(600'000);
    std::ofstream(folder / "a b.tks") << bytes;
    std::string path = (folder / "a b.tks").string();

    EXPECT_EQ(URLOpenPullStreamA(nullptr, path.c_str(), recorder.Get()), S_OK);
    EXPECT_TRUE(recorder->stopped);
    EXPECT_TRUE(recorder->bytes == bytes);
    EXPECT_FALSE(IsDownloadOpen());

    // A local file that is given as an address arrives through the message loop, like any download.
    recorder = CZComPtr<CZRecorder>::Adopt(new CZRecorder(&alive));
    Run("file://" + folder.string() + "/a%20b.tks");
    EXPECT_TRUE(recorder->bytes == bytes);
}

TEST_F(Download, CacheFilesHoldWhatTheServerSent) {
    const std::string bytes = MakeBytes(5000);
    server.Serve("/img/a.jpg", {.body = bytes});
    server.Serve("/moved", {.status = 301, .location = "/img/a.jpg"});
    server.Serve("/cut.jpg", {.body = bytes, .cutOffAt = 100});

    char path[4096];
    // Reads the file that the latest call has named, since the lambda refers to the path buffer
    // itself.
    auto read = [&path] {
        std::ifstream file(path, std::ios::binary);
        return std::string(std::istreambuf_iterator<char>(file), {});
    };
    // This server pauses halfway.
    server.Serve("/slow.jpg", {.body = bytes, .pieceSize = 2500, .pauseMilliseconds = 700});
    // Some servers compress a file without being asked, or name an unknown encoding.
    server.Serve("/packed.jpg", {.body = Pack(bytes), .encoding = "identity , deflate"});
    server.Serve("/mislabelled.jpg", {.body = bytes, .encoding = "binary"});
    const std::string packed = Pack(bytes);
    char size[20];
    // The body is chunked by hand: the size in hexadecimal, the data, and a chunk of size zero as
    // the end. The compression lies inside the chunks, so they must be undone first.
    snprintf(size, sizeof size, "%zx\r\n", packed.size());
    server.Serve("/in_pieces.jpg",
                 {.body = size + packed + "\r\n0\r\n\r\n", .transferEncoding = "deflate, chunked"});
    for (const char* name :
         {"/img/a.jpg", "/moved", "/slow.jpg", "/packed.jpg", "/mislabelled.jpg", "/in_pieces.jpg"}) {
        ASSERT_EQ(URLDownloadToCacheFileA(server.GetAddress(name).c_str(), path, sizeof path), S_OK);
        EXPECT_TRUE(std::string(path).starts_with(folder.string()));
        EXPECT_TRUE(read() == bytes);
    }
    // A buffer of 20 bytes is too short for the path of the cache file.
    EXPECT_EQ(URLDownloadToCacheFileA(server.GetAddress("/img/a.jpg").c_str(), path, 20), E_INVALIDARG);
    EXPECT_TRUE(FAILED(URLDownloadToCacheFileA(server.GetAddress("/none").c_str(), path, sizeof path)));
    EXPECT_TRUE(FAILED(URLDownloadToCacheFileA(server.GetAddress("/cut.jpg").c_str(), path, sizeof path)));
    // Repeated compression is refused, since a few bytes could be unpacked without end.
    server.Serve("/packed_twice.jpg", {.body = Pack(Pack(bytes)), .encoding = "deflate, deflate"});
    EXPECT_TRUE(
        FAILED(URLDownloadToCacheFileA(server.GetAddress("/packed_twice.jpg").c_str(), path, sizeof path)));
    // A header with thousands of encodings is refused, too.
    std::string lines = "chunked";
    for (int i = 0; i < 9000; i++) lines += "\r\nContent-Encoding:chunked";
    server.Serve("/long_header.jpg", {.body = bytes, .encoding = lines});
    EXPECT_TRUE(
        FAILED(URLDownloadToCacheFileA(server.GetAddress("/long_header.jpg").c_str(), path, sizeof path)));
    // Large headers after the data are refused, since they could fill the memory.
    lines.clear();
    // Each line has 905 bytes, so about 1.8 MB of headers follow the last chunk.
    for (int i = 0; i < 2000; i++) lines += "X: " + std::string(900, 'x') + "\r\n";
    server.Serve("/headers_after.jpg", {.body = size + packed + "\r\n0\r\n" + lines + "\r\n",
                                        .transferEncoding = "deflate, chunked"});
    EXPECT_TRUE(
        FAILED(URLDownloadToCacheFileA(server.GetAddress("/headers_after.jpg").c_str(), path, sizeof path)));
    EXPECT_TRUE(
        FAILED(URLDownloadToCacheFileA(CZHttpServer::GetRefusedAddress().c_str(), path, sizeof path)));

    // Failed downloads leave no files.
    int files = 0;
    for (const auto& entry : std::filesystem::recursive_directory_iterator(folder))
        files += entry.is_regular_file();
    // One file for each of the six names that succeeded above. Folders add nothing to the sum.
    EXPECT_EQ(files, 6);
}

TEST_F(Download, CacheFilesDontWaitForServersThatSendTooLittle) {
    server.Serve("/drip.jpg", {.body = std::string(500, 'x'), .pieceSize = 1, .pauseMilliseconds = 20});
    const size_t half = 1'000'000;
    server.Serve("/stop.jpg",
                 {.body = std::string(2 * half, 'x'), .pieceSize = half, .pauseMilliseconds = 300});
    // This file consists of millions of compressed blocks without contents.
    std::string blocks(40'000'000, '\0');
    // Each five bytes become 00 00 00 FF FF, a stored block that is not the last, with length 0
    // and its complement. That makes 8 million blocks, which go in behind the two bytes of the
    // zlib header.
    for (size_t i = 0; i < blocks.size(); i += 5) blocks[i + 3] = blocks[i + 4] = '\xFF';
    server.Serve("/empty.jpg", {.body = Pack("").insert(2, blocks), .encoding = "deflate"});

    UseManualClock(true);
    std::atomic<bool> isOver = false;
    // The downloads block this thread, so another has to move the clock. It adds 20 seconds every
    // 10 ms, and a pause of 300 ms therefore looks like about 10 minutes.
    std::thread clock([&isOver] {
        for (; !isOver; std::this_thread::sleep_for(std::chrono::milliseconds(10))) AdvanceClock(20'000);
    });
    char path[4096];
    for (const char* name : {"/drip.jpg", "/stop.jpg", "/empty.jpg"})
        EXPECT_TRUE(FAILED(URLDownloadToCacheFileA(server.GetAddress(name).c_str(), path, sizeof path)))
            << name;
    isOver = true;
    // The thread must have ended before the manual clock is switched off. The checks in the loop
    // don't leave the test on failure, because destroying a thread that was not joined ends the
    // program.
    clock.join();
    UseManualClock(false);
}

// A minute passes after the first 30 KB.
TEST_F(Download, CacheFilesWaitForSlowServers) {
    const size_t half = 30'000;
    server.Serve("/slow.jpg",
                 {.body = std::string(2 * half, 'x'), .pieceSize = half, .pauseMilliseconds = 300});
    UseManualClock(true);
    std::atomic<bool> isOver = false;
    std::thread clock([this, &isOver] {
        // Tells whether more than 20,000 bytes have reached a file in the cache, which means that
        // the first piece is arriving. The error code keeps a file that vanishes meanwhile from
        // throwing.
        const auto hasBegun = [this] {
            std::error_code error;
            for (const auto& entry : std::filesystem::recursive_directory_iterator(folder))
                if (entry.is_regular_file(error) && entry.file_size(error) > 20'000) return true;
            return false;
        };
        while (!isOver && !hasBegun()) std::this_thread::sleep_for(std::chrono::milliseconds(1));
        // The clock jumps once, while the server pauses. The wait above also ends when the call is
        // over, so that the join can't hang.
        AdvanceClock(61'000);
    });
    char path[4096];
    EXPECT_EQ(URLDownloadToCacheFileA(server.GetAddress("/slow.jpg").c_str(), path, sizeof path), S_OK);
    isOver = true;
    clock.join();
    UseManualClock(false);
}

// A local file is not copied to a new name: the call returns its own path, whether it was given as
// a path or as an escaped address.
TEST_F(Download, LocalFilesAreTheirOwnCacheFiles) {
    std::ofstream(folder / "a b.jpg") << "x";
    std::string expected = (folder / "a b.jpg").string();
    char path[4096];
    for (std::string address : {expected, "file://" + folder.string() + "/a%20b.jpg"}) {
        ASSERT_EQ(URLDownloadToCacheFileA(address.c_str(), path, sizeof path), S_OK) << address;
        EXPECT_EQ(path, expected);
    }
    EXPECT_TRUE(FAILED(URLDownloadToCacheFileA((expected + "x").c_str(), path, sizeof path)));
}
