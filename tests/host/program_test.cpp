// The program as users start it.
#include <algorithm>
#include <cstdlib>
#include <filesystem>
#include <fstream>
#include <gmock/gmock.h>
#include <gtest/gtest.h>
#include <set>
#include <sstream>
#include <sys/wait.h>
#include <unistd.h>

#include "host/commands.h"
#include "host/page.h"
#include "persist/smallest_scene.h"
#include "platform/message_loop.h"
#include "platform/window.h"
#include "support/full_disk.h"
#include "support/http_server.h"
#include "support/stream_builder.h"
#include "support/virtual_display.h"

using testing::ElementsAre;
using testing::EndsWith;
using testing::HasSubstr;
using testing::StartsWith;

namespace {

// Skips 28 bytes, a stream header and one block description at the front of the smallest scene,
// and returns the rest. MakeStream can then wrap the same content in streams that a test damages
// on purpose. The offset has to follow the layout of that scene.
std::string GetInterface() {
    return GetSmallestScene().substr(28 + CZStreamHeader::kSize + CZStreamBlockInfo::kSize);
}

// A stream of a scene and a block of data.
std::string MakeStream(const std::string& interface, const std::string& data) {
    CZStreamBuilder builder;
    builder.AddBlock(kZInterfaceBlock, interface);
    builder.AddBlock(kZDataBlock, data);
    return builder.Build();
}

// GoogleTest makes a new object for each test, so no test sees the files of another. A test puts
// its input in place with Write and calls Run. If it has to act while the program is running, it
// calls Start and later End instead.
class Program : public testing::Test {
protected:
    Program() {
        // mkdtemp replaces the X's inside the string itself, so the slash can be added only after
        // it. Without a folder there is nothing to test in, and the whole run stops.
        if (!mkdtemp(folder.data())) abort();
        folder += '/';
    }
    // remove_all deletes a symbolic link and not its target, so a test may link to a device such
    // as /dev/full.
    ~Program() override { std::filesystem::remove_all(folder); }

    struct Result {
        // Stays -1 if the shell didn't exit normally, which equals no status that a test expects.
        int status = -1;
        std::string output;  // including error messages
    };
    // Runs the program in the test's folder, without a display.
    Result Run(const std::string& arguments) const { return End(Start(arguments, "DISPLAY=")); }
    // The shell sees the arguments as they are, so a test can add redirections, but has to quote
    // paths with special characters itself. The environment stands right before the program's
    // name, so it may also end in a command that starts the program, such as "timeout 20". The
    // caller has to pass the result to End.
    FILE* Start(const std::string& arguments, const char* environment = "") const {
        const std::string command = "cd '" + folder + "' && ASAN_OPTIONS=intercept_tls_get_addr=0 " +
                                    environment + " '" + HOST_PROGRAM + "' " + arguments + " 2>&1";
        return popen(command.c_str(), "r");
    }
    static Result End(FILE* output) {
        Result result;
        // Reads up to the end of the output before pclose, which closes the pipe first and would
        // leave a program that is still writing without a reader. The character is an int because
        // EOF has to differ from the byte 0xFF.
        for (int c; (c = getc(output)) != EOF;) result.output += char(c);
        const int status = pclose(output);
        if (WIFEXITED(status)) result.status = WEXITSTATUS(status);
        return result;
    }
    void Write(const char* name, const std::string& bytes) const {
        // The temporary stream is closed at the end of the statement, so the file is complete
        // before the program starts. An older file of that name is replaced.
        std::ofstream(folder + name, std::ios::binary) << bytes;
    }
    // A file that doesn't exist gives an empty string, not an error.
    std::string Read(const char* name) const {
        std::ifstream file(folder + name, std::ios::binary);
        return {std::istreambuf_iterator<char>(file), {}};
    }

    // mkdtemp demands that the name ends in six X's. The value is set before the body of the
    // constructor runs.
    std::string folder = testing::TempDir() + "host_XXXXXX";
};

}  // namespace

TEST_F(Program, SaysInOneLineWhatIsWrongWithAScene) {
    const std::string interface = GetInterface(), nothing(4, '\0');
    const std::string stream = MakeStream(interface, nothing);
    std::string damaged = interface;
    // Overwrites 40 bytes in the middle and keeps the length. The stream around them is built
    // afterwards, so its structure is whole and only the content of the first block is wrong.
    for (int i = 20; i < 60; ++i) damaged[size_t(i)] = '\xFF';
    std::string unpackable = stream;
    // Flips four bits of a byte near the end, after the stream has been built. The scene before it
    // can still be read, so a picture is expected along with the message.
    unpackable[unpackable.size() - 8] ^= 0x55;
    std::ifstream sample(SAMPLE_FOLDER "/first.tks", std::ios::binary);
    const std::string sound{std::istreambuf_iterator<char>(sample), {}};
    std::string picture = sound;
    // FF D8 FF is how a JPEG file begins. Three spaces take its place, so that whatever follows in
    // the stream stays at its offset. If the sample held no JPEG, replace would throw and the test
    // would fail.
    picture.replace(picture.find("\xFF\xD8\xFF"), 3, "   ");
    CZStreamBuilder hidden;
    // The block itself is undamaged here. This value in the header is what makes the program
    // refuse to show a scene, while the other cases damage or cut off the data.
    hidden.header.m_loadedBlock = 1;
    hidden.AddBlock(kZInterfaceBlock, interface);
    // A message and a picture don't exclude each other. Damage behind the scene's own block gives
    // both, and the status is 1 even though a picture is written.
    const struct {
        const char* what;
        std::string stream;
        const char* says;  // null for no message
        bool isShown;
    } cases[] = {
        {"sound", sound, nullptr, true},
        {"cut off in the scene", stream.substr(0, 150), "ends after 150 of", false},
        {"cut off later", stream.substr(0, stream.size() - 1), "; the scene stays as it is", true},
        {"a damaged scene", MakeStream(damaged, nothing), "damaged block, 1 of 2", false},
        {"a damaged block", MakeStream(interface, "\xFF\xFF\xFF\xFF"), "stream_reader.cpp", true},
        {"a damaged packing", unpackable, "can't be unpacked", true},
        {"a damaged picture", picture, "holds no picture that can be read", true},
        {"another file", "GIF89a and more", "is no scene", false},
        {"never to be shown", hidden.Build(), "there is nothing to show", false},
    };
    for (const auto& test : cases) {
        SCOPED_TRACE(test.what);
        Write("a.tks", test.stream);
        const Result result = Run("a.tks -o a.png");
        EXPECT_EQ(result.status, test.says ? 1 : 0);
        // An empty string is part of any output, so for the sound scene this check says nothing.
        // There the count of line ends, which must be 0, shows that the program is silent.
        EXPECT_THAT(result.output, HasSubstr(test.says ? test.says : ""));
        EXPECT_EQ(std::count(result.output.begin(), result.output.end(), '\n'), test.says ? 1 : 0)
            << result.output;
        // remove returns false if there was no file. The line thus checks whether a picture was
        // written and also clears it away, so that the next case can't mistake it for its own.
        EXPECT_EQ(std::filesystem::remove(folder + "a.png"), test.isShown);
    }
}

TEST_F(Program, TellsWhatAWholeSceneLacks) {
    // The chair's clock starts over after 120 seconds, which loads it again.
    Write("loop.txt", "wait\nset ZFunctionForceFullUpdateAndRedrawWithDeltaRealTime 130\nwait\n");
    // Moving the clock by 130 seconds passes the 120 at which it starts over, so the second wait
    // reports "loaded" again. The expression has to match the whole output, so the remark about
    // the camera may come only once, although the scene is loaded twice.
    const Result empty = Run("-c loop.txt '" SAMPLE_FOLDER "/chair.tks'");
    EXPECT_EQ(empty.status, 0);
    EXPECT_THAT(empty.output, testing::MatchesRegex("host: [^\n]*/chair.tks has no camera; [^\n]*\n"
                                                    "loaded\nS_OK\nloaded\n"));

    // Merges the chair into the room and then names two pictures that the test hasn't written. The
    // endings differ on purpose: the .png leads to a message that it gives no picture, the .txt to
    // one that it can't be used for a picture.
    Write("paint.txt",
          "wait\nset ZDownloadTKS_URL chair.tks\nset ZDownloadTKS_Mode Merge\nset ZDownloadTKS_Start\nwait\n"
          "set ZMO[2].Mat[Seat] {\"Typ\":\"other\",\"Tex\":{\"Img\":\"none.png\"}}\nwait\n"
          "set ZMO[2].Mat[Seat] {\"Typ\":\"other\",\"Tex\":{\"Img\":\"none.txt\"}}\nwait\n");
    const Result result = Run("-c paint.txt '" SAMPLE_FOLDER "/room.tks'");
    EXPECT_EQ(result.status, 0) << "the scene is whole";
    EXPECT_THAT(result.output, HasSubstr("/none.png gives no picture\n"));
    EXPECT_THAT(result.output, Not(HasSubstr("camera"))) << "the chair needs none";
    EXPECT_THAT(result.output, HasSubstr("/none.txt can't be used for a picture\n"));
}

TEST_F(Program, NamesWhatIsWrongWithItsArguments) {
    // This scene is whole, so what a case reports comes from its arguments or, in the last one,
    // from the lack of a display. The text file is there but empty, so its name alone is the
    // reason to refuse it.
    Write("a.tks", GetSmallestScene());
    Write("a.txt", "");
    const struct {
        const char* arguments;
        int status;
        const char* says;
    } cases[] = {
        {"-o a.png", 2, "host: no scene is given"},
        {"-o a.png none.tks", 2, "host: there is no file none.tks"},
        {"-o a.png a.txt", 2, "host: a.txt is no scene: its name has to end in .tks"},
        {"-o a.png file:///none/a.tks", 1, "host: file:///none/a.tks isn't there"},
        {"-o a.png file:///none/\u00FC.tks", 1, "host: file:///none/%C3%BC.tks isn't there"},
        {"-o a.png a.tks -p Windowles=1", 2, "host: there is no property Windowles\n"},
        {"-o a.png a.tks -p TargetFrameRate=fast", 2, "host: TargetFrameRate can't be \"fast\"\n"},
        {"-o a.png a.tks -p hardwareaccel=yes", 2, "host: hardwareaccel can't be \"yes\"\n"},
        {"-o a.png a.tks -p BackgroundColor=red", 2, "host: BackgroundColor can't be \"red\"\n"},
        {"-c none a.tks", 2, "host: can't read none"},
        {"-c . a.tks", 2, "host: can't read ."},
        {"a.tks -o", 2, "host: -o lacks its value"},
        {"-o a.png ftp://there/a.tks", 2, "host: ftp://there/a.tks is no scene: an address begins with"},
        {"a.tks -o a.png -x", 2, "host: there is no option -x"},
        {"a.tks --output a.png", 2, "host: there is no option --output"},
        {"a.tks -w-", 2, "host: there is no option --"},
        {"a.tks -o a.png --help", 0, "host [OPTION]"},
        {"a.tks", 1, "host: there is no display"},
    };
    for (const auto& test : cases) {
        SCOPED_TRACE(test.arguments);
        const Result result = Run(test.arguments);
        EXPECT_EQ(result.status, test.status);
        // The message has to be the first output, so nothing may be printed before the arguments
        // have been judged.
        EXPECT_THAT(result.output, StartsWith(test.says));
        // Most cases name a.png as the output, some of them ahead of the mistake. Since the file
        // isn't removed between the cases, one that wrote it would make the later ones fail as
        // well.
        EXPECT_FALSE(std::filesystem::exists(folder + "a.png"));
    }
}

TEST_F(Program, TakesCommandsFromOtherSystemsAndWithoutALastLineEnd) {
    Write("a.tks", GetSmallestScene());
    // Mixes spaces and a tab before commands, Windows line ends, an empty line, a quoted name and
    // a last line without an end. The five lines with text must give four replies after the
    // scene's own message, or rather one reply for each command, as the empty line gives none.
    Write("commands", "  wait\r\n\r\n\tget ZVersionInfo\r\nget \"ZVersionInfo\"\nprop CoreLoad");
    // The same commands come once from a file and once, with "-", from the standard input.
    for (const char* arguments : {"a.tks -c commands", "a.tks -c - < commands"}) {
        const Result result = Run(arguments);
        EXPECT_EQ(result.status, 0);
        EXPECT_THAT(result.output, EndsWith("\nloaded\nS_OK 6.1.0.32\nS_OK 6.1.0.32\nS_OK 100\n"));
    }
}

// A script that starts the program can see from the status that a command has failed.
TEST_F(Program, EndsWithAFailureWhenACommandFails) {
    Write("a.tks", GetSmallestScene());
    const struct {
        const char *command, *says;
    } cases[] = {
        {"set None 1", "E_FAIL -12345\n"},
        {"prop None 1", "there is no property None\n"},
        {"prop Version 7", "Version can only be read\n"},
        {"save \"none/a b.png\"", "E_FAIL can't write none/a b.png\n"},
        {"sing", "unknown command sing\n"},
        {"prop UniverseURL none.tks\nwait", "none.tks isn't there"},
    };
    for (const auto& test : cases) {
        SCOPED_TRACE(test.command);
        // A successful command follows the one that fails, so the status can't simply be that of
        // the last command.
        Write("commands", std::string("wait\n") + test.command + "\nget ZVersionInfo\n");
        const Result result = Run("a.tks -c commands");
        EXPECT_EQ(result.status, 1);
        EXPECT_THAT(result.output, HasSubstr(test.says));
    }
    Write("commands", "wait\nsing\nwait\n");
    EXPECT_EQ(Run("a.tks -c - < commands").status, 1);
    Write("commands", "wait\n");
    // Here the command itself succeeds, but /dev/full refuses what the program prints. Error
    // messages go there too, since Start adds 2>&1 after the arguments, so the status is the only
    // sign of the failure.
    EXPECT_EQ(Run("a.tks -c commands > /dev/full").status, 1);
}

// Sanitizers reserve more address space than the limit allows.
#if !defined(__SANITIZE_ADDRESS__) && !defined(__SANITIZE_THREAD__)
TEST_F(Program, EndsWithAFailureWhenMemoryRunsOut) {
    Write("a.tks", GetSmallestScene());
    // The software renderer would start a thread for each processor, all of which need memory.
    const char* little =
        "DISPLAY= LP_NUM_THREADS=0 MALLOC_ARENA_MAX=1 sh -c 'ulimit -v 1400000; exec \"$0\" \"$@\"'";
    // The prefix ends in a shell that sets the limit and then replaces itself with the program:
    // the path that Start adds becomes $0, and the arguments become $@. The limit is in KiB, about
    // 1.3 GiB in all. One buffer of 8192 x 8192 pixels with 4 bytes each already takes 256 MiB.
    const Result result = End(Start("a.tks -o a.png -s 8192x8192", little));
    EXPECT_EQ(result.status, 1);
    EXPECT_THAT(result.output, HasSubstr("running out of memory"));
}
#endif

// A slow scene isn't a failure, even if the user closes the window before it arrives.
TEST_F(Program, EndsQuietlyWhenItsWindowIsClosedBeforeTheSceneIsThere) {
    CZHttpServer server;
    // After the first 100 bytes the server pauses for 100 seconds, so the scene is still on its
    // way when the window is closed.
    server.Serve("/a.tks", {.body = GetSmallestScene(), .pieceSize = 100, .pauseMilliseconds = 100'000});
    VirtualDisplay screen(200, 200);
    ASSERT_TRUE(screen.IsRunning()) << "Xvfb is missing";
    // Start is used without an environment, since Run would clear DISPLAY and the program couldn't
    // open a window. It also lets the test go on while the program runs.
    FILE* output = Start("-t 0 " + server.GetAddress("/a.tks"));

    // The empty screen is black.
    const auto isShown = [&screen] {
        const std::vector<uint32_t> pixels = screen.TakeScreenshot();
        return std::any_of(pixels.begin(), pixels.end(), [](uint32_t pixel) { return pixel != 0; });
    };
    // Waits for both signs, because the request and the window may come in either order. Only then
    // is there a download to interrupt and a window to close.
    while (server.GetRequests().empty() || !isShown()) {
    }
    screen.CloseWindow(5, 5);
    const Result result = End(output);
    EXPECT_EQ(result.status, 0);
    EXPECT_EQ(result.output, "");

    // When a download breaks off, the program ends instead of showing an empty window.
    server.Serve("/b.tks",
                 {.body = GetSmallestScene(), .pieceSize = 10, .pauseMilliseconds = 200, .cutOffAt = 20});
    // The body breaks off after 20 bytes, fewer than the 28 that GetInterface skips before the
    // stream header, so no part of the scene can have arrived.
    const Result broken = End(Start("-t 0 " + server.GetAddress("/b.tks")));
    EXPECT_EQ(broken.status, 1);
    EXPECT_THAT(broken.output, HasSubstr("there is nothing to show"));
}

// While the program waits for the next command, the page keeps running, and its window can be closed.
TEST(TypedCommands, LeaveThePageAliveWhileTheyAreAwaited) {
    // The timer callbacks are plain function pointers, so their lambdas can't capture anything.
    // They reach the pipe and the window through these static variables.
    static int typist;
    static HWND window;
    int ends[2];
    ASSERT_EQ(pipe(ends), 0);
    typist = ends[1];
    std::vector<std::string> log;
    CZPageSettings settings;
    settings.browser.log = [&log](const std::string& line) { log.push_back(line); };
    CZPage page(settings);
    ASSERT_EQ(page.Open(), S_OK);
    QueryFor<IOleInPlaceObject>(page.GetControl())->GetWindow(&window);

    // Runs from the message loop, so it is called only if the loop keeps turning while
    // RunTypedCommands waits for input. It types one command and sets a second timer, which closes
    // the window 100 ms later. Timers repeat, so each callback has to kill its own.
    const auto type = [](HWND, UINT, uintptr_t id, DWORD) {
        EXPECT_EQ(write(typist, "prop Version\n", 13), 13);
        KillTimer(nullptr, id);
        SetTimer(nullptr, 0, 100, [](HWND, UINT, uintptr_t closing, DWORD) {
            // The message is posted, not sent, so the window closes from the loop after this
            // callback has returned.
            PostMessage(GetTopLevelWindow(window), WM_CLOSE, 0, 0);
            KillTimer(nullptr, closing);
        });
    };
    SetTimer(nullptr, 0, 1, type);
    CZLineInput input(ends[0]);
    // The writing end of the pipe stays open until the test is over, so the input never ends by
    // itself. The call returns because the window is closed.
    RunTypedCommands(input, page, 1, settings.browser.log);
    EXPECT_TRUE(page.IsClosedByUser());
    EXPECT_THAT(log, ElementsAre("S_OK 6.1.0.32"));
    close(ends[0]);
    close(ends[1]);
}

TEST(InputCommands, MoveTheMouseAndPressButtonsAndKeys) {
    CZPageSettings settings;
    std::vector<std::string> log;
    settings.browser.log = [&log](const std::string& line) { log.push_back(line); };
    CZPage page(settings);
    ASSERT_EQ(page.Open(), S_OK);
    // Runs a single line and returns the last line it logged, or an empty string if there was
    // none. The log is cleared first, so a reply to an earlier command can't pass for this one.
    const auto run = [&](const char* line) {
        log.clear();
        std::istringstream commands(line);
        RunCommands(commands, page, 1, settings.browser.log);
        return log.empty() ? "" : log.back();
    };

    EXPECT_EQ(run("mouse move 30 40"), "S_OK");
    POINT point = {};
    GetCursorPos(&point);
    EXPECT_EQ(point.x, 30);
    EXPECT_EQ(point.y, 40);
    EXPECT_EQ(run("mouse wheel 30 40 -2"), "S_OK");

    // A mouse command that names no button means the left one. Keys are given by their virtual key
    // code, and 65 is the A key.
    const struct {
        const char *down, *up;
        int key;
    } kCases[] = {
        {"mouse down 30 40", "mouse up 30 40", VK_LBUTTON},
        {"mouse down 30 40 right", "mouse up 30 40 right", VK_RBUTTON},
        {"mouse down 30 40 middle", "mouse up 30 40 middle", VK_MBUTTON},
        {"key down 65", "key up 65", 65},
    };
    for (const auto& test : kCases) {
        EXPECT_EQ(run(test.down), "S_OK");
        // The highest bit of the result is set while a key is down, which makes the short value
        // negative. After the release, the check for 0 also demands that the lowest bit, which
        // tells of a toggled key, is clear.
        EXPECT_TRUE(GetKeyState(test.key) < 0) << test.down;
        EXPECT_EQ(run(test.up), "S_OK");
        EXPECT_EQ(GetKeyState(test.key), 0) << test.up;
    }
    // Each line lacks a part or has a wrong one. The wheel needs an amount after its position, and
    // 256 is one more than a byte can hold.
    for (const char* wrong : {"mouse", "mouse down 30", "mouse wheel 1 1", "mouse jump 1 1",
                              "mouse down 1 1 green", "key 65", "key down", "key down 256"})
        EXPECT_EQ(run(wrong), "E_INVALIDARG") << wrong;
}

// The sample commands furnish a room and request pictures of it.
TEST_F(Program, FurnishesARoom) {
    const std::string samples = SAMPLE_FOLDER "/";
    const Result result = Run("-c '" + samples + "furnish.txt' '" + samples + "room.tks'");
    EXPECT_EQ(result.status, 0);
    EXPECT_THAT(result.output, HasSubstr("\nscript Placed('2','0')\nscript Placed('3','1')\n"));
    EXPECT_THAT(result.output, HasSubstr("S_OK 40 100 160"));
    // Error codes such as E_FAIL and E_INVALIDARG share this beginning, so one check covers the
    // replies to the whole script.
    EXPECT_THAT(result.output, Not(HasSubstr("E_"))) << "every command is understood";
    for (const char* picture : {"furnished.png", "top.jpg", "plan.jpg"}) {
        ASSERT_TRUE(std::filesystem::exists(folder + picture)) << picture;
        EXPECT_GT(std::filesystem::file_size(folder + picture), 5000u) << picture;
    }
}

// All examples in the handbook for pages work in the sample room.
TEST_F(Program, DoesWhatTheHandbookShows) {
    std::ifstream handbook(SAMPLE_FOLDER "/../docs/page.md");
    std::string commands, block;
    for (std::string line; std::getline(handbook, line);) {
        // Markdown marks code by four spaces, which are cut off here. A line without them, even an
        // empty one, ends the block. Only blocks that begin with "wait" are taken as commands, and
        // each gets a fresh room first, so that no example depends on the one before. The last
        // example needs a line after it that isn't indented.
        if (line.starts_with("    ")) {
            block += line.substr(4) + '\n';
        } else {
            if (block.starts_with("wait\n")) commands += "prop UniverseURL room.tks\n" + block;
            block.clear();
        }
    }
    Write("examples.txt", commands);
    const Result result = Run("-c examples.txt '" SAMPLE_FOLDER "/room.tks'");
    EXPECT_EQ(result.status, 0);
    EXPECT_THAT(result.output, HasSubstr("script LampClicked()"));
    EXPECT_THAT(result.output, HasSubstr(" -67.00 0.00\n"))
        << "the lamp stands at the table, to which it snapped";
    EXPECT_THAT(result.output, Not(HasSubstr("E_")));
}

TEST_F(Program, ShowsInPicturesWhatWasJustMoved) {
    for (const std::string how : {"draw", "save"}) {
        for (const std::string mode : {"DisableRayTracing", "EnableRayTracing"}) {
            // No wait stands between the move and the second picture, so the command for the
            // picture has to bring the scene up to date by itself. This is tried for both
            // commands, with and without ray tracing.
            Write("move.txt", "wait\nset ZFunction " + mode + "\nwait\n" + how +
                                  " before.png\nset ZMO[0].RelPos 60 20 0\n" + how + " after.png\n");
            EXPECT_EQ(Run("-s 160x120 -c move.txt '" SAMPLE_FOLDER "/room.tks'").output,
                      "loaded\nS_OK\nloaded\nS_OK\nS_OK\nS_OK\n");
            // If neither file existed, both strings would be empty and the check would fail, as it
            // should. Comparing inside EXPECT_TRUE keeps a failure from printing the bytes of both
            // pictures.
            EXPECT_TRUE(Read("before.png") != Read("after.png")) << how << ' ' << mode;
        }
    }
}

// The small view shows a textured floor from its edge.
TEST_F(Program, ShowsTexturesFromTheirEdgeInAMoment) {
    Write("merge.txt",
          "wait\nset ZDownloadTKS_URL room.tks\nset ZDownloadTKS_Mode Merge\n"
          "set ZDownloadTKS_Start\nwait\nsave a.png\n");
    // timeout ends the program after 20 seconds. The output would then lack its last replies, so
    // the comparison below is also the check of the speed.
    FILE* output = Start("-s 64x48 -c merge.txt '" SAMPLE_FOLDER "/forces.tks'", "DISPLAY= timeout 20");
    EXPECT_EQ(End(output).output, "loaded\nS_OK\nS_OK\nS_OK\nloaded\nS_OK\n");
}

TEST_F(Program, LeavesNoHalfPictureOnAFullDisk) {
    Write("save.txt", "wait\nsave a.png\ndraw b.png\nimage c.jpg ZGetImageStream_JPEG(Size=640 480)\n");
    std::filesystem::create_symlink("/dev/full", folder + "printer.png");
    // Created after the script and the link, which have to be written in full, and kept to the end
    // of the test, so that both runs take place under it.
    const CZFullDisk full(3000);
    EXPECT_EQ(Run("-c save.txt '" SAMPLE_FOLDER "/room.tks'").output,
              "loaded\nE_FAIL can't write a.png\nE_FAIL can't write b.png\nE_FAIL can't write c.jpg\n");
    EXPECT_EQ(Run("-o printer.png '" SAMPLE_FOLDER "/room.tks'").output, "host: can't write printer.png\n");
    std::set<std::string> left;
    for (const auto& entry : std::filesystem::directory_iterator(folder))
        left.insert(entry.path().filename());
    // The set sorts the names, and ElementsAre allows no others. Neither a part of a picture nor a
    // temporary file may be left, while the link has to survive the failed attempt to write
    // through it.
    EXPECT_THAT(left, ElementsAre("printer.png", "save.txt"));
}

TEST_F(Program, TellsThePageOfClicksAndMovesWhatBelongsTogether) {
    const std::string room = " '" SAMPLE_FOLDER "/room.tks' ";
    // Click on the lamp, then on the background.
    Write("click.txt",
          "wait\nhit 226 88\nmouse down 226 88\nmouse up 226 88\nhit 100 6\nmouse down 100 6\n"
          "mouse up 100 6\n");
    // The percent sign marks the place of the line about the click, which differs between the two
    // runs. It stands before the reply to "mouse down". The click on the background adds no such
    // line.
    const std::string clicks = "S_OK hit\n%\nS_OK\nS_OK\nS_OK transparent\nS_OK\nS_OK\n";
    for (const auto& [option, line] :
         {std::pair("", "script LampClicked()"), std::pair("-n", "event LampClicked()")}) {
        const Result result = Run(std::string("-p WindowLess=1 -c click.txt ") + option + room);
        std::string expected = "loaded\n" + clicks;
        expected.replace(expected.find('%'), 1, line);
        EXPECT_EQ(result.output, expected);
    }

    // The table can be selected and measured, and made deeper and taller.
    Write("ask.txt",
          "wait\nset ZMO_Select 0\nget ZMO[0].MeasurementInfo\n"
          "set ZMO[0].RelScl 1 1.2 1.4\nget ZMO[0].MeasurementInfo\n");
    // The scale applies to width, depth and height in this order: 180 * 1 = 180, 90 * 1.2 = 108
    // and 75 * 1.4 = 105.
    EXPECT_THAT(Run("-c ask.txt" + room).output,
                AllOf(StartsWith("loaded\nS_OK\nS_OK Width=180&Depth=90&Height=75&"),
                      HasSubstr("\nS_OK Width=180&Depth=108&Height=105&")));

    // A chair that is merged into the table moves along with it.
    Write("join.txt",
          "wait\nset ZDownloadTKS_URL chair.tks\nset ZDownloadTKS_ParentMOID 0\n"
          "set ZDownloadTKS_Mode Merge\nset ZDownloadTKS_Start\nwait\nget ZMO[2].ParentMOIDs\n"
          "set ZMO[0].RelPos 1 0.5 0\nwait\nget Table.Chair.Position\n");
    // The script moves only the table, by 1 0.5 0, and then asks for the place of the chair. The
    // reply "S_OK 0" before it names the table as the chair's parent.
    EXPECT_THAT(Run("-c join.txt" + room).output, EndsWith("S_OK 0\nS_OK\nloaded\nS_OK 1.00 0.50 0.00\n"));
}
