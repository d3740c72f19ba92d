/*
 * Checks the mixing of sounds by exact sample values, and then the DirectSound objects built
 * around it. The mixer tests fill voices by hand and call Mix directly, so no device or clock is
 * involved. The device tests create a device through COM, initialize it, make a buffer, fill it
 * between Lock and Unlock and then play it. They run without a sound card, but playback must still
 * take its real time.
 */
#include "platform/sound.h"

#include <chrono>
#include <cmath>
#include <cstring>
#include <gtest/gtest.h>
#include <vector>

#include "platform/com/class_registry.h"
#include "platform/com/com_ptr.h"
#include "platform/message_loop.h"
#include "platform/sound_mixer.h"
#include "support/no_more_threads.h"

namespace {

// One frame is 2 channels of 2 bytes, 4 bytes in all, which gives 44100 * 4 = 176400 bytes per
// second.
constexpr WAVEFORMATEX kStereo = {WAVE_FORMAT_PCM, 2, 44100, 176400, 4, 16, 0};
const HWND kWindow = reinterpret_cast<HWND>(1);

// The size is in bytes. The samples are copied, so the caller's array needn't outlive the voice.
std::shared_ptr<CZSoundVoice> MakeVoice(const WAVEFORMATEX& format, const void* samples, size_t size) {
    auto voice = std::make_shared<CZSoundVoice>();
    voice->format = format;
    voice->samples.assign(static_cast<const BYTE*>(samples), static_cast<const BYTE*>(samples) + size);
    voice->playing = true;
    return voice;
}

}  // namespace

TEST(SoundMixer, AddsVoicesWithTheirGainAndRate) {
    const int16_t stereo[] = {1000, -1000, 2000, -2000, 3000, -3000, 4000, -4000};
    const BYTE mono[] = {128, 192};  // 8 bits, half the rate
    CZSoundMixer mixer;
    auto first = MakeVoice(kStereo, stereo, sizeof stereo);
    auto second = MakeVoice({WAVE_FORMAT_PCM, 1, 22050, 22050, 1, 8, 0}, mono, sizeof mono);
    first->gain[1] = 0.5f;
    second->looping = true;
    mixer.Add(first);
    mixer.Add(second);

    int16_t out[12];
    // Two calls of 2 and 4 frames must join without a seam, so each voice has to keep its position
    // between them, even halfway between two samples.
    mixer.Mix(out, 2);
    mixer.Mix(out + 4, 4);
    // The 8-bit samples 128 and 192 stand for 0 and (192 - 128) * 256 = 16384. At half the rate,
    // with values interpolated and the end joined to the start, the second voice gives 0, 8192,
    // 16384, 8192, 0, 8192 on both sides. In the second frame the left side is 2000 + 8192 = 10192
    // and the right side is -2000 / 2 + 8192 = 7192.
    const int16_t expected[] = {1000, -500, 10192, 7192, 19384, 14884, 12192, 6192, 0, 0, 8192, 8192};
    for (int i = 0; i < 12; i++) EXPECT_EQ(out[i], expected[i]) << i;
    EXPECT_FALSE(first->playing) << "it has reached its end";
    EXPECT_EQ(first->position, 0);
    EXPECT_TRUE(second->playing);
}

TEST(SoundMixer, LoudSoundsAreCutOffNotWrapped) {
    const int16_t loud[] = {30000, -30000};
    CZSoundMixer mixer;
    // The sums are 60000 and -60000, both outside the range of 16 bits.
    for (int i = 0; i < 2; i++) mixer.Add(MakeVoice(kStereo, loud, sizeof loud));
    int16_t out[2];
    mixer.Mix(out, 1);
    EXPECT_EQ(out[0], 32767);
    EXPECT_EQ(out[1], -32768);
}

class SoundDevice : public testing::Test {
protected:
    void SetUp() override {
        // With this setting no sound card is found. The samples are dropped, so the tests are silent.
        setenv("ALSA_CONFIG_PATH", "/dev/null", true);
        CoInitialize();
    }
    void TearDown() override { CoUninitialize(); }
    // If the creation fails, the device stays null and the returned pointer tests as false.
    static CZComPtr<IDirectSound> Create() {
        void* device = nullptr;
        CoCreateInstance(CLSID_DirectSound, nullptr, IID_IDirectSound, &device);
        return CZComPtr<IDirectSound>::Adopt(static_cast<IDirectSound*>(device));
    }
};

TEST_F(SoundDevice, PlaysAtTheRightSpeedWithoutASoundCard) {
    auto device = Create();
    ASSERT_TRUE(device);
    CZComPtr<IDirectSoundBuffer> buffer;
    // The size is a fifth of a second: 44100 * 4 / 5 = 35280 bytes.
    DSBUFFERDESC description = {0x100C2, 44100 * 4 / 5, &kStereo};
    EXPECT_EQ(device->CreateSoundBuffer(&description, buffer.Receive()), DSERR_UNINITIALIZED);
    {
        // While no thread can be started, Initialize fails. It must leave the device as it was,
        // since the same call has to succeed after this block.
        const CZNoMoreThreads full;
        EXPECT_EQ(device->Initialize(), DSERR_NODRIVER);
    }
    ASSERT_EQ(device->Initialize(), DS_OK);
    EXPECT_EQ(device->Initialize(), DSERR_ALREADYINITIALIZED);
    EXPECT_EQ(device->SetCooperativeLevel(kWindow, DSSCL_NORMAL), DS_OK);
    ASSERT_EQ(device->CreateSoundBuffer(&description, buffer.Receive()), DS_OK);

    void* data = nullptr;
    DWORD size = 0, status = 0;
    ASSERT_EQ(buffer->Lock(0, description.dwBufferBytes, &data, &size, nullptr, nullptr), DS_OK);
    ASSERT_EQ(size, description.dwBufferBytes);
    memset(data, 0, size);
    buffer->Unlock();
    EXPECT_EQ(buffer->SetVolume(-2000), DS_OK);
    EXPECT_EQ(buffer->SetPan(4000), DS_OK);
    // Volumes are hundredths of a decibel below full loudness, so 0 is the highest and 1 is
    // refused.
    EXPECT_EQ(buffer->SetVolume(1), E_INVALIDARG);

    // The second half of the sound lasts 0.1 seconds.
    EXPECT_EQ(buffer->SetCurrentPosition(description.dwBufferBytes / 2), DS_OK);
    const auto start = std::chrono::steady_clock::now();
    buffer->Play(0);
    buffer->GetStatus(&status);
    EXPECT_EQ(status, DSBSTATUS_PLAYING);
    while (status) {
        PumpMessages(2);
        buffer->GetStatus(&status);
    }
    const std::chrono::duration<double> lasted = std::chrono::steady_clock::now() - start;
    // The lower limit leaves some room below 0.1 seconds for the steps in which samples are
    // consumed. The upper one is wide because a busy machine may be slow.
    EXPECT_GT(lasted.count(), 0.08);
    EXPECT_LT(lasted.count(), 2);

    // A looping sound has no end of its own, so only Stop can bring the status to 0.
    buffer->Play(DSBPLAY_LOOPING);
    buffer->Stop();
    buffer->GetStatus(&status);
    EXPECT_EQ(status, 0u);
}

TEST_F(SoundDevice, RefusesWhatItCannotPlay) {
    auto device = Create();
    device->Initialize();
    CZComPtr<IDirectSoundBuffer> buffer;
    // Just the tag differs from kStereo, so the refusal must come from the tag.
    WAVEFORMATEX floats = kStereo;
    floats.wFormatTag = 3;
    DSBUFFERDESC description = {0, 100, &floats};
    EXPECT_EQ(device->CreateSoundBuffer(&description, buffer.Receive()), DSERR_BADFORMAT);
    description = {0, 0, &kStereo};
    EXPECT_EQ(device->CreateSoundBuffer(&description, buffer.Receive()), E_INVALIDARG);

    SetSoundCreationFails(true);
    EXPECT_FALSE(Create());
    // The switch outlasts the call, so it has to be turned off before a device can be created
    // again.
    SetSoundCreationFails(false);
    EXPECT_TRUE(Create());
}
