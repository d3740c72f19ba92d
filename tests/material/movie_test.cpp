/*
 * Loads small generated GIF movies into a movie object and checks how it opens, downloads, draws,
 * plays, streams and is looked up. One fixture provides a temporary folder, a framework stub, a
 * clock and a port, and the calls counted on the stub and the port show what the movie asked of
 * them. A second fixture adds a renderer that chooses the frame for a clock time. A file has to be
 * written before the movie is told to load it.
 */
#include "material/movie.h"

#include <gtest/gtest.h>

#include "core/param_value.h"
#include "entity/action.h"
#include "entity/camera_options.h"
#include "entity/clock.h"
#include "image/image_buffer.h"
#include "material/media_registry.h"
#include "material/movie_renderer.h"
#include "material/sound.h"
#include "support/gif_file.h"
#include "support/near.h"
#include "support/picture_files.h"
#include "support/record_fuzzer.h"
#include "support/recording_port.h"
#include "support/records.h"

namespace {

// A red, a green and a blue frame, for 0.5, 0.5 and 1 second.
std::string MakeMovie() {
    // GIF delays are in hundredths of a second: 50 + 50 + 100 make 2 seconds, with frames that
    // start at 0, 0.5 and 1. Many expected times below rest on these starts. The picture is 2 wide
    // although its frames are 1 wide.
    return MakeGif(2, 1, {{1, 1, {0}, 50}, {1, 1, {1}, 50}, {1, 1, {2}, 100}});
}

// The members are initialised in the order of their declaration, so framework has to stand before
// clock and movie, which it makes. The constructor body runs after that and tells the framework
// the folder and the clock.
class MovieTest : public testing::Test {
protected:
    MovieTest() {
        framework.folder = folder.GetPath();
        framework.clock = clock;
    }
    void Open(const std::string& name) {
        folder.Write(name, MakeMovie());
        movie->SetParamString(kZParamMovieFileName, 0, name.c_str());
        movie->EnsureLoaded();
    }

    TestFolder folder;
    CZFrameworkStub framework;
    CZClock* clock = framework.Make<CZClock>();
    CZMovie* movie = framework.Make<CZMovie>();
    CZRecordingPort port;
};

TEST_F(MovieTest, OpensGifFilesOnly) {
    // The three files hold the same GIF bytes, so the extension decides, in either case of
    // letters. The GIF comes first, so the other two also show that its size, duration and pixels
    // are dropped.
    for (const char* name : {"a.GIF", "a.avi", "a.txt"}) {
        Open(name);
        const bool isGif = movie->GetFileName()[2] == 'G';
        EXPECT_EQ(movie->IsLoaded(), isGif) << name;
        EXPECT_EQ(movie->HasPixels(), isGif);
        EXPECT_EQ(movie->GetParamLong(kZParamMovieWidth, 0), isGif ? 2 : 0);
        EXPECT_EQ(movie->GetParamFloat(kZParamMovieDuration, 0), isGif ? 2 : 0);
        EXPECT_EQ(movie->GetLoadState(), isGif ? kZPictureLoaded : kZNoPicture);
    }
    movie->SetImageFile("missing.gif");
    EXPECT_EQ(movie->OpenLocal(), kZDone);
    EXPECT_FALSE(movie->IsLoaded());
}

TEST_F(MovieTest, DownloadsItsAddress) {
    movie->SetParamString(kZParamMovieURL, 0, "http://host/a.gif");
    EXPECT_STREQ(movie->GetURL(), "") << "not while it shows a file";
    movie->SetParamBool(kZParamMovieURLMode, true);
    movie->SetParamString(kZParamMovieFileName, 0, "b.gif");
    EXPECT_STREQ(movie->GetFileName(), "");
    movie->SetParamString(kZParamMovieURL, 0, "http://host/a.gif");
    EXPECT_STREQ(movie->GetFileName(), "a.gif");
    // The second call finds the download pending and must not start another, as the count of 1
    // below confirms.
    for (int i = 0; i < 2; ++i) {
        movie->EnsureLoaded();
        EXPECT_EQ(movie->GetLoadState(), kZPicturePending);
    }
    EXPECT_EQ(framework.CountCalls("DownloadFile"), 1);
    EXPECT_EQ(movie->OpenURL(), kZBusy);
    // The downloaded file has no extension, so the format can't come from its name. The path is
    // handed over before the final status, and the state is checked after both.
    movie->OnDataInFile(folder.Write("cached", MakeMovie()).c_str());
    movie->OnStatus(kZRequestDone);
    EXPECT_EQ(movie->GetLoadState(), kZPictureLoaded);
    EXPECT_TRUE(movie->HasPixels());

    // Other formats aren't downloaded. Local files are opened in place.
    movie->SetURL("http://host/a.mov");
    movie->EnsureLoaded();
    EXPECT_EQ(movie->GetLoadState(), kZNoPicture);
    // The escaped spelling, where %20 is the space and %C3%B6 the two bytes of the last letter,
    // and the plain spelling both have to lead to this file.
    folder.Write("odd (1) \xC3\xB6.gif", MakeMovie());
    for (const char* name : {"odd%20%281%29%20%C3%B6.gif", "odd (1) \xC3\xB6.gif"}) {
        movie->SetURL(("file://" + folder.GetPath() + name).c_str());
        movie->EnsureLoaded();
        EXPECT_TRUE(movie->HasPixels()) << name;
    }
    EXPECT_EQ(framework.CountCalls("DownloadFile"), 1);
}

TEST_F(MovieTest, UpdatesItsTextureWithTheFrames) {
    EXPECT_FALSE(movie->BindTexture(kZTextureColor, &port, false));
    Open("a.gif");
    for (int i = 0; i < 3; ++i) EXPECT_TRUE(movie->BindTexture(kZTextureColor, &port, true));
    EXPECT_EQ(port.CountCalls("CreateTextureBGR"), 1);
    EXPECT_EQ(port.CountCalls("UpdateTextureBGR"), 0);
    // 0.75 lies in the second frame, which runs from 0.5 to 1. The texture is out of date once, so
    // the three binds that follow share one update.
    movie->GetBuffer()->SetTime(0.75f);
    for (int i = 0; i < 3; ++i) EXPECT_TRUE(movie->BindTexture(kZTextureColor, &port, false));
    EXPECT_EQ(port.CountCalls("UpdateTextureBGR"), 1);
    movie->Unload();
    EXPECT_EQ(framework.CountCalls("ReleaseTextureLater"), 1);
}

// A port that keeps the first pixel of the last picture that it drew.
class PixelPort : public CZRecordingPort {
public:
    uint8_t pixel[3] = {};
    // Textures go to the port as BGR but drawn pictures as RGB, so a mix-up would swap red and
    // blue. The first three bytes are red, green and blue of one pixel.
    void DrawPixels(int width, int height, const uint8_t* pixels, int pixelType,
                    const CZVector3& position) override {
        EXPECT_EQ(pixelType, kZPixelRGB);
        std::copy_n(pixels, 3, pixel);
    }
};

TEST_F(MovieTest, DrawsRedAsRed) {
    Open("a.gif");
    PixelPort pixelPort;
    // The first element names std::pair so that the type of the list can be deduced. 2.0 is the
    // very end of the movie, where the last frame still has to be shown.
    for (const auto& [time, channel] : {std::pair{0.0f, 0}, {0.75f, 1}, {2.0f, 2}}) {
        movie->GetBuffer()->SetTime(time);
        movie->DrawPixels(CZCameraOptions(), &pixelPort, {0, 0, 0});
        for (int i = 0; i < 3; ++i) EXPECT_EQ(pixelPort.pixel[i], i == channel ? 255 : 0) << time;
    }
}

// ---- Playing

class PlayAction : public CZAction {
public:
    bool loops = false;
    int GetTypeId() const override { return kZClassPlayMovieAction; }
    void Start(float late) override {}
    bool GetParamBool(int id) override { return id == kZParamPlayMovieLoop && loops; }
    float GetParamFloat(int id, int qualifier) override {
        return id == kZParamPlayMovieBufferValue ? 1.0f : 0.0f;
    }
};

class MovieRendererTest : public MovieTest {
protected:
    // The base fixture is complete by now, so the movie can be opened. The start time equals the
    // clock time, so the movie's time is the clock's minus 10.
    MovieRendererTest() {
        Open("a.gif");
        clock->SetEnd(1000);
        clock->SetTime(10);
        clock->Run();
        renderer->SetMovie(action, movie);
        renderer->SetStartTime(10);
        renderer->RequestPlay();
        framework.ActivateProcessor(renderer);
    }
    // Sets the clock and returns the time of the frame that is shown.
    float ShowAt(float clockTime) {
        clock->SetTime(clockTime);
        EXPECT_EQ(renderer->Update(), kZDone);
        // The buffer reports the start of the shown frame, not the time passed: at clock time
        // 10.75 the movie is at 0.75, and the result is 0.5.
        return movie->GetBuffer()->GetTime();
    }

    PlayAction* action = framework.Make<PlayAction>();
    CZMovieRenderer* renderer = framework.Make<CZMovieRenderer>();
};

TEST_F(MovieRendererTest, FollowsTheClock) {
    EXPECT_EQ(ShowAt(10), 0);
    EXPECT_TRUE(movie->GetBuffer()->IsPlaying());
    EXPECT_EQ(ShowAt(10.75f), 0.5f);
    EXPECT_EQ(ShowAt(15.5f), 1.0f);
    action->loops = true;
    EXPECT_EQ(ShowAt(15.6f), 1.0f);
    // In a loop, whole rounds of 2 seconds are taken off: 6.25 leaves 0.25, in the first frame,
    // and 90.75 below leaves 0.75, in the second.
    EXPECT_EQ(ShowAt(16.25f), 0);
    EXPECT_EQ(ShowAt(100.75f), 0.5f) << "after a jump";
}

TEST_F(MovieRendererTest, PausesWithTheClockAndTheAction) {
    ShowAt(10);
    clock->Halt();
    ShowAt(10.1f);
    EXPECT_FALSE(movie->GetBuffer()->IsPlaying());
    clock->Run();
    ShowAt(10.2f);
    EXPECT_TRUE(movie->GetBuffer()->IsPlaying());
    renderer->PauseIfPlaying();
    EXPECT_FALSE(movie->GetBuffer()->IsPlaying());
    renderer->ResumeIfPausedByClock();
    EXPECT_TRUE(movie->GetBuffer()->IsPlaying());

    // After a pause by the action, the movie continues where it was.
    renderer->BeginPause();
    // The 10 seconds of the pause don't count, so at 20.75 the movie is at 0.75. If they did, it
    // would have ended and would stand at 1.0.
    clock->SetTime(20.2f);
    renderer->EndPause();
    EXPECT_EQ(ShowAt(20.75f), 0.5f);
    renderer->ClearPlayState();
    EXPECT_EQ(ShowAt(10.3f), 0);
}

// ---- The stream

TEST_F(MovieTest, ReadsAndWritesItsRecord) {
    Open("a.gif");
    int status = 0;
    FileOStream written;
    ASSERT_EQ(movie->WriteChunk(written), kZDone);
    auto* copy = ReadCopy<CZMovie>(&framework, written, &status);
    EXPECT_EQ(status, kZDone);
    EXPECT_STREQ(copy->GetFileName(), "a.gif");
    EXPECT_TRUE(copy->IsLoaded());
    EXPECT_FALSE(copy->HasPixels()) << "movies inside a stream aren't played";

    // The file of a movie may arrive after a page has chosen another one.
    FileOStream data;
    bool keepUncompressed = false;
    ASSERT_EQ(movie->WriteModeData(data, kZUpdateStreamMode, &keepUncompressed), kZDone);
    CZIMemoryStream late;
    data.OpenInput(&late);
    EXPECT_EQ(movie->ReadModeData(late, kZUpdateStreamMode), kZDone);
    EXPECT_TRUE(late.IsAtEnd());
    EXPECT_TRUE(movie->HasPixels());

    movie->SetURLModeAndReload(true);
    movie->SetURLText("http://host/b.gif");
    FileOStream named;
    ASSERT_EQ(movie->WriteChunk(named), kZDone);
    copy = ReadCopy<CZMovie>(&framework, named, &status);
    EXPECT_EQ(status, kZDone);
    EXPECT_TRUE(copy->IsURLMode());
    EXPECT_STREQ(copy->GetURL(), "http://host/b.gif");
    EXPECT_STREQ(copy->GetFileName(), "b.gif");

    // The oldest records contain an address. Later ones contain an extension in front of the file.
    copy = framework.Make<CZMovie>();
    // The length is given because the string begins with a zero byte and would otherwise be empty.
    EXPECT_EQ(ReadDataOf(copy, std::string("\0x/a.gif\0", 9), {1, 0, 819, 0}), kZDone);
    EXPECT_STREQ(copy->GetURL(), "x/a.gif");
    EXPECT_TRUE(copy->IsURLMode());
    copy = framework.Make<CZMovie>();
    EXPECT_EQ(ReadDataOf(copy, std::string("\0\0.AVI\0\2\0\0\0xy", 13), {1, 0, 831, 0}), kZDone);
    EXPECT_FALSE(copy->IsLoaded());

    // ReadDataOf takes the data without the first two bytes that WriteChunk wrote. No result is
    // checked: what counts is that damaged records are read without a crash.
    FuzzRecord(written.GetBytes().substr(2), [&](const uint8_t* bytes, size_t size) {
        CZMovie read;
        read.SetFramework(&framework);
        ReadDataOf(&read, std::string(reinterpret_cast<const char*>(bytes), size), kZWriterVersion);
    });
}

TEST_F(MovieTest, IsFoundAgainInTheRegistry) {
    CZMediaRegistry registry;
    auto* second = framework.Make<CZMovie>();
    auto* addressed = framework.Make<CZMovie>();
    auto* sound = framework.Make<CZSound>();
    auto* nameless = framework.Make<CZSound>();
    movie->SetFileNameText("a.gif");
    second->SetFileNameText("a.gif");
    addressed->SetURLMode(true);
    addressed->SetURLText("http://host/b.gif");
    sound->SetFile("x/c.wav", kZSoundWav);
    for (CZMovie* added : {movie, second, addressed}) registry.AddMovie(added);
    registry.AddSound(nameless);
    registry.AddSound(sound);
    EXPECT_EQ(registry.FindMovieByFileName("a.gif"), movie);
    EXPECT_EQ(registry.FindMovieByFileName("b.gif"), nullptr);
    EXPECT_EQ(registry.FindMovieByURL("http://host/b.gif"), addressed);
    EXPECT_EQ(registry.FindSound("c.wav"), sound);
    EXPECT_EQ(registry.FindMovieByFileName(""), nullptr);
    EXPECT_EQ(registry.FindSound(nullptr), nullptr);
    registry.RemoveMovie(movie);
    // Removing it again must do nothing. In particular it must not take out second, which has the
    // same file name and is found from now on.
    registry.RemoveMovie(movie);
    EXPECT_EQ(registry.FindMovieByFileName("a.gif"), second);
    EXPECT_EQ(registry.GetMovies().size(), 2u);
}

}  // namespace
