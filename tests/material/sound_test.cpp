/*
 * Checks sound buffers, sounds and the sound device without needing a sound card. Sound buffers
 * load generated wave files into a DirectSound system made here, whose player notes what it is
 * told, so positions, flags, volume and pan can be compared as numbers. Sounds are written to
 * streams and read back as copies, with their data inside or in a later block, and also from old
 * and damaged records. For these, a device has to be set up and given to the framework first.
 */
#include "material/sound.h"

#include <cmath>
#include <cstdlib>
#include <cstring>
#include <gtest/gtest.h>

#include "behavior/playback_actions.h"
#include "core/status.h"
#include "entity/clock.h"
#include "material/sound_device.h"
#include "platform/com/class_registry.h"
#include "platform/com/object.h"
#include "support/picture_files.h"
#include "support/record_fuzzer.h"
#include "support/records.h"
#include "support/wave_bytes.h"

namespace {

// A sound buffer that records how it is used.
class RecordingPlayer final : public IDirectSoundBuffer, public CZComObject {
public:
    std::vector<uint8_t> samples;
    bool playing = false;
    DWORD playFlags = 0, position = 0;
    int starts = 0;
    // They start at 1, so the test can tell a volume or pan that was set to 0 from one that was
    // never set.
    LONG volume = 1, pan = 1;

    // Hands out the samples from their start, whatever the offset is, and leaves the second part
    // unset. This fits a caller that fills the buffer from 0 in one piece.
    HRESULT Lock(DWORD offset, DWORD size, void** first, DWORD* firstSize, void** second,
                 DWORD* secondSize) override {
        *first = samples.data();
        *firstSize = size;
        return DS_OK;
    }
    HRESULT Unlock() override { return DS_OK; }
    HRESULT Play(DWORD flags) override {
        playing = true;
        playFlags = flags;
        ++starts;
        return DS_OK;
    }
    HRESULT Stop() override { return playing = false, DS_OK; }
    HRESULT GetStatus(DWORD* status) override { return *status = playing ? DSBSTATUS_PLAYING : 0, DS_OK; }
    HRESULT SetCurrentPosition(DWORD offset) override { return position = offset, DS_OK; }
    HRESULT SetVolume(LONG value) override { return volume = value, DS_OK; }
    HRESULT SetPan(LONG value) override { return pan = value, DS_OK; }

private:
    void* FindInterface(const GUID& id) override { return FindAmong<IDirectSoundBuffer>(this, id); }
};

class RecordingSystem final : public IDirectSound, public CZComObject {
public:
    // Holds a reference of its own, so player stays valid after the sound buffer lets go of it.
    // The next buffer replaces it, so a result of GetPlayer must not be used past another load.
    CZComPtr<IDirectSoundBuffer> made;
    RecordingPlayer* player = nullptr;

    HRESULT Initialize() override { return DS_OK; }
    HRESULT SetCooperativeLevel(HWND window, DWORD level) override { return DS_OK; }
    HRESULT CreateSoundBuffer(const DSBUFFERDESC* description, IDirectSoundBuffer** out) override {
        player = new RecordingPlayer;
        player->samples.resize(description->dwBufferBytes);
        made = player;
        *out = player;
        return DS_OK;
    }

private:
    void* FindInterface(const GUID& id) override { return FindAmong<IDirectSound>(this, id); }
};

class SoundBufferTest : public testing::Test {
protected:
    int Load(const std::string& file) {
        return buffer.LoadMemory(system.Get(), int(file.size()),
                                 reinterpret_cast<const uint8_t*>(file.data()));
    }
    RecordingPlayer& GetPlayer() { return *static_cast<RecordingSystem*>(system.Get())->player; }

    CZComPtr<IDirectSound> system = CZComPtr<IDirectSound>::Adopt(new RecordingSystem);
    CZSoundBuffer buffer;
};

TEST_F(SoundBufferTest, LoadsSamplesAndFormat) {
    // This is one second: 44100 samples in 2 channels of 2 bytes each are 176400 bytes.
    const std::string wave = MakeWave(176400);
    ASSERT_EQ(Load(wave), kZDone);
    EXPECT_EQ(buffer.GetSampleCount(), 44100);
    EXPECT_EQ(buffer.GetSampleRate(), 44100);
    EXPECT_EQ(buffer.GetChannelCount(), 2);
    EXPECT_EQ(buffer.GetBitsPerSample(), 16);
    EXPECT_FLOAT_EQ(buffer.GetDuration(), 1);
    EXPECT_EQ(buffer.GetData()[5], 15);
    EXPECT_EQ(GetPlayer().samples[5], 15);
    EXPECT_EQ(GetPlayer().volume, 0);
    EXPECT_EQ(GetPlayer().pan, 0);

    TestFolder folder;
    CZSoundBuffer fromFile;
    EXPECT_EQ(fromFile.LoadFile(system.Get(), folder.Write("a.wav", wave).c_str()), kZDone);
    EXPECT_EQ(fromFile.GetSampleCount(), 44100);
}

TEST_F(SoundBufferTest, RefusesWhatIsNoSound) {
    struct Case {
        std::string file;
        int status;
    };
    // floats has a sample format other than whole numbers, unaligned has blocks of zero bytes, and
    // greedy claims almost 2 GB where 8 bytes follow.
    WaveOptions floats, unaligned, greedy;
    floats.format = 3;
    unaligned.blockAlign = 0;
    greedy.claimedSize = 0x7FFFFFF0;
    const std::string good = MakeWave(8);
    for (const Case& c : {Case{MakeWave(8, floats), kZBadStream},
                          {MakeWave(8, unaligned), kZBadStream},
                          {MakeWave(8, greedy), kZFailed},
                          {"", kZBadStream},
                          {"RIFF", kZBadStream},
                          {good.substr(0, 30), kZFailed}}) {
        EXPECT_EQ(Load(c.file), c.status);
        EXPECT_EQ(buffer.GetSampleCount(), 0);
        EXPECT_EQ(buffer.GetDuration(), 0);
    }
    EXPECT_EQ(buffer.LoadFile(system.Get(), "/nowhere/a.wav"), kZBadStream);
    EXPECT_EQ(buffer.LoadMemory(nullptr, int(good.size()), reinterpret_cast<const uint8_t*>(good.data())),
              kZFailed);
}

TEST_F(SoundBufferTest, PlaysFromATime) {
    ASSERT_EQ(Load(MakeWave(176400)), kZDone);
    RecordingPlayer& player = GetPlayer();
    // Valid times run from 0 up to, but not including, the duration of 1. Comparisons with NAN are
    // false, so it has to be refused by asking whether a time is inside, not whether it is
    // outside.
    for (const float outside : {1.0f, 5.0f, -0.1f, 1e30f, NAN}) {
        buffer.PlayFrom(outside, false);
        EXPECT_FALSE(player.playing) << outside;
    }
    buffer.PlayFrom(0.5f, true);
    EXPECT_EQ(player.position, 88200u);
    EXPECT_EQ(player.playFlags, DSBPLAY_LOOPING);

    // If the sound is playing already, only its position changes.
    buffer.PlayFrom(0.25f, false);
    buffer.Play(false);
    EXPECT_EQ(player.position, 44100u);
    EXPECT_EQ(player.starts, 1);
    buffer.Pause();
    EXPECT_FALSE(buffer.IsPlaying());
    EXPECT_EQ(player.position, 44100u);
    // Pause has kept the position, so the sound goes on from there. This counts as a new start,
    // and the looping of the first one doesn't carry over.
    buffer.Play(false);
    EXPECT_EQ(player.starts, 2);
    EXPECT_EQ(player.playFlags, 0u);
    buffer.Rewind();
    EXPECT_EQ(player.position, 0u);
}

TEST_F(SoundBufferTest, TurnsVolumeAndPanIntoDecibels) {
    ASSERT_EQ(Load(MakeWave(8)), kZDone);
    // DirectSound counts in hundredths of a decibel. A volume from 0 to 1 becomes -4000 to 0, so
    // 0.5 gives -2000, and values outside are limited. A pan from -1 to 1 becomes -4000 to 4000,
    // so 0.25 gives 1000.
    for (const auto& [volume, expected] :
         {std::pair{0.5f, -2000}, {1.5f, 0}, {0.0f, -4000}, {-3.0f, -4000}}) {
        buffer.SetVolume(volume);
        EXPECT_EQ(GetPlayer().volume, expected) << volume;
    }
    for (const auto& [pan, expected] : {std::pair{-2.0f, -4000}, {0.25f, 1000}, {2.0f, 4000}}) {
        buffer.SetPan(pan);
        EXPECT_EQ(GetPlayer().pan, expected) << pan;
    }
}

class SoundTest : public testing::Test {
protected:
    SoundTest() {
        // With this setting no sound card is found, and the samples are dropped.
        setenv("ALSA_CONFIG_PATH", "/dev/null", true);
        // Init refuses a null window, so the address of the device serves as a handle that isn't
        // null.
        EXPECT_EQ(device.Init(reinterpret_cast<HWND>(&device)), kZDone);
        framework.soundDevice = &device;
    }

    CZSound* Read(const MemoryOStream& written) { return ReadCopy<CZSound>(&framework, written, &status); }

    TestFolder folder;
    CZSoundDevice device;
    CZFrameworkStub framework;
    int status = kZDone;
};

TEST_F(SoundTest, TravelsInsideAStream) {
    const std::string path = folder.Write("bell.wav", MakeWave(44100));
    CZSound* sound = framework.Make<CZSound>();
    sound->SetFile(path.c_str(), kZSoundWav);
    EXPECT_STREQ(sound->GetSourceName(), "bell.wav");
    FileOStream written;
    ASSERT_EQ(sound->WriteChunk(written), kZDone);

    CZSound* copy = Read(written);
    EXPECT_EQ(status, kZDone);
    EXPECT_STREQ(copy->GetSourceName(), "bell.wav");
    ASSERT_NE(copy->GetBuffer(), nullptr);
    EXPECT_FLOAT_EQ(copy->GetParamFloat(kZParamSoundDuration, 0), 0.25f);
    EXPECT_FALSE(copy->IsPlaying());
    copy->Play(true);
    EXPECT_TRUE(copy->IsPlaying());
    copy->Unload();
    EXPECT_FALSE(copy->IsPlaying());
    EXPECT_EQ(copy->GetDuration(), 0);

    // Another sound can have the same name.
    folder.Write("bell.wav", MakeWave(22050));
    FileOStream other;
    // The file is read again for this write, so the same sound now sends the shorter wave under
    // the old name. MayEqual has to look at more than the name, and it can do so although copy was
    // unloaded.
    ASSERT_EQ(sound->WriteChunk(other), kZDone);
    EXPECT_TRUE(copy->MayEqual(*Read(written)));
    EXPECT_FALSE(copy->MayEqual(*Read(other)));
}

TEST_F(SoundTest, FollowsInABlockOfItsOwn) {
    CZSound* sound = framework.Make<CZSound>();
    sound->SetFile(folder.Write("bell.wav", MakeWave(44100)).c_str(), kZSoundWav);
    sound->SetParamBool(kZParamSoundSeparate, true);
    FileOStream written, data;
    bool keepUncompressed = true;
    ASSERT_EQ(sound->WriteChunk(written), kZDone);
    ASSERT_EQ(sound->WriteChunkForMode(data, kZUpdateStreamMode, &keepUncompressed), kZDone);
    EXPECT_FALSE(keepUncompressed);

    CZSound* copy = Read(written);
    EXPECT_EQ(status, kZDone);
    EXPECT_TRUE(copy->GetParamBool(kZParamSoundSeparate));
    EXPECT_EQ(copy->GetBuffer(), nullptr);
    EXPECT_FALSE(copy->IsLoaded());

    // If an action has started the sound already, it plays as soon as its data is there.
    framework.clock = framework.Make<CZClock>();
    framework.clock->Run();
    auto* action = framework.Make<CZPlaySoundAction>();
    action->SetUp(copy);
    // There is no buffer yet, so the start has to be remembered until ReadChunkForMode brings the
    // data. The clock is set and running before the action starts.
    action->Start(0);
    EXPECT_FALSE(copy->IsPlaying());
    CZIMemoryStream stream;
    data.OpenInput(&stream);
    EXPECT_EQ(copy->ReadChunkForMode(stream, kZUpdateStreamMode), kZDone);
    EXPECT_NE(copy->GetBuffer(), nullptr);
    EXPECT_TRUE(copy->IsLoaded());
    EXPECT_TRUE(copy->IsPlaying());
}

TEST_F(SoundTest, OtherFormatsStaySilent) {
    CZSound* sound = framework.Make<CZSound>();
    // The file holds wave bytes, so it is the kind given here, not the content, that keeps the
    // sound silent.
    sound->SetFile(folder.Write("song.mp3", MakeWave(100)).c_str(), kZSoundMp3);
    FileOStream written;
    ASSERT_EQ(sound->WriteChunk(written), kZDone);
    CZSound* copy = Read(written);
    EXPECT_EQ(status, kZDone);
    EXPECT_EQ(copy->GetBuffer(), nullptr);
    copy->Play(false);
    EXPECT_FALSE(copy->IsPlaying());
}

// Old records have no name, and the oldest ones no kind, either.
TEST_F(SoundTest, ReadsOldRecords) {
    const std::string path = folder.Write("a.wav", MakeWave(100));
    CZSound* source = framework.Make<CZSound>();
    source->SetFile(path.c_str(), kZSoundWav);
    MemoryOStream data;
    bool keepUncompressed = false;
    ASSERT_EQ(source->WriteModeData(data, kZUpdateStreamMode, &keepUncompressed), kZDone);

    struct Case {
        CZStreamVersion version;
        int mode;
        std::string record;
        int status;
        bool plays;
    };
    // The size takes four bytes, lowest first. Filling in one is enough because this file is
    // shorter than 256 bytes.
    const std::string size = {char(MakeWave(100).size()), 0, 0, 0};
    // The 8 includes the zero at the end of the name, which a plain literal would lose.
    const std::string noName(1, '\0'), name("d\\e.wav", 8);
    // Version 1.0.800 has the size right after the empty name, while 1.5.115 has a kind byte in
    // between. In a stream of names, a file name takes the place of the data. Mode 3 is refused
    // for 1.5.115 and accepted for 1.5.122, though without a buffer.
    for (const Case& c :
         {Case{{1, 0, 800, 0}, kZStreamFile, noName + size + data.GetBytes(), kZDone, true},
          {{1, 5, 115, 0}, kZStreamFile, noName + '\1' + size + data.GetBytes(), kZDone, true},
          {{1, 5, 115, 0}, kZStreamOfNames, noName + '\1' + name, kZDone, false},
          {{1, 5, 115, 0}, 3, noName + '\1' + name, kZBadArguments, false},
          {{1, 5, 122, 0}, 3, noName + '\1' + name, kZDone, false}}) {
        CZSound* sound = framework.Make<CZSound>();
        EXPECT_EQ(ReadDataOf(sound, c.record, c.version, c.mode), c.status)
            << c.version.build << " " << c.mode;
        EXPECT_EQ(sound->GetBuffer() != nullptr, c.plays) << c.version.build << " " << c.mode;
        if (c.mode == kZStreamOfNames) {
            EXPECT_STREQ(sound->GetSourceName(), "e.wav");
        }
    }
}

TEST_F(SoundTest, SurvivesDamagedRecords) {
    CZSound* sound = framework.Make<CZSound>();
    sound->SetFile(folder.Write("a.wav", MakeWave(40)).c_str(), kZSoundWav);
    FileOStream written;
    ASSERT_EQ(sound->WriteData(written), kZDone);
    FuzzRecord(written.GetBytes(), [&](const uint8_t* bytes, size_t size) {
        CZSound copy;
        copy.SetFramework(&framework);
        CZIMemoryStream stream;
        stream.SetView(bytes, int64_t(size));
        stream.SetStreamVersion(&written.GetStreamVersion());
        stream.SetMode(kZStreamFile);
        copy.ReadData(stream);
    });
    // Here the wave file itself is damaged and goes straight to the device. As above, no result is
    // checked, and the test passes if nothing crashes.
    FuzzRecord(MakeWave(40), [&](const uint8_t* bytes, size_t size) {
        CZSoundDevice::FreeBuffer(device.CreateBufferFromMemory(int(size), bytes));
    });
}

TEST(SoundDevice, LeavesSoundsSilentWithoutASystem) {
    CZSoundDevice device;
    EXPECT_EQ(device.Init(nullptr), kZFailed);
    SetSoundCreationFails(true);
    EXPECT_EQ(device.Init(reinterpret_cast<HWND>(&device)), kZFailed);
    // The switch outlives this test and has to be turned back, or Init would fail in later ones.
    // EXPECT_EQ above doesn't end the test when it fails, so this line is still reached.
    SetSoundCreationFails(false);
    const std::string wave = MakeWave(8);
    EXPECT_EQ(device.CreateBufferFromMemory(int(wave.size()), reinterpret_cast<const uint8_t*>(wave.data())),
              nullptr);
}

}  // namespace
