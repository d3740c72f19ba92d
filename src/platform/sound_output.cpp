#include "platform/sound_output.h"

#include <alsa/asoundlib.h>
#include <chrono>
#include <system_error>

using Clock = std::chrono::steady_clock;

std::shared_ptr<CZSoundOutput> CZSoundOutput::Get() {
    static std::weak_ptr<CZSoundOutput> shared;
    auto output = shared.lock();
    if (!output) {
        try {
            output.reset(new CZSoundOutput);
        } catch (const std::system_error&) {
            return nullptr;
        }
        shared = output;
    }
    return output;
}

CZSoundOutput::CZSoundOutput() : m_thread([this] { Run(); }) {}

CZSoundOutput::~CZSoundOutput() {
    m_mixer.EndWaiting();
    m_thread.join();
}

// Keeps the library from printing errors.
static void IgnoreError(const char*, int, const char*, int, const char*, ...) {}

// Null on a machine without sound.
static snd_pcm_t* OpenDevice() {
    constexpr unsigned kLatency = 60'000;  // microseconds
    snd_lib_error_set_handler(IgnoreError);
    snd_pcm_t* device = nullptr;
    if (snd_pcm_open(&device, "default", SND_PCM_STREAM_PLAYBACK, 0) < 0) return nullptr;
    if (snd_pcm_set_params(device, SND_PCM_FORMAT_S16, SND_PCM_ACCESS_RW_INTERLEAVED, 2, CZSoundMixer::kRate,
                           1, kLatency) < 0) {
        snd_pcm_close(device);
        return nullptr;
    }
    return device;
}

void CZSoundOutput::Run() {
    constexpr int kFrames = CZSoundMixer::kRate / 100;
    constexpr auto kBlockTime = std::chrono::milliseconds(10);
    constexpr auto kLead = 4 * kBlockTime;

    snd_pcm_t* device = nullptr;
    bool opened = false;
    Clock::time_point due;
    int16_t samples[kFrames * 2];
    while (m_mixer.WaitForSound()) {
        if (!opened) device = OpenDevice();
        opened = true;

        // Also keep time with the clock, so that sounds have the right duration even without a device, or
        // with one that accepts everything at once. After a silence, the time restarts.
        const Clock::time_point now = Clock::now();
        if (due < now) due = now;
        m_mixer.Mix(samples, kFrames);
        if (device) {
            snd_pcm_sframes_t written = snd_pcm_writei(device, samples, kFrames);
            if (written < 0 && snd_pcm_recover(device, int(written), 1) < 0) {
                snd_pcm_close(device);
                device = nullptr;
            }
        }
        due += kBlockTime;
        std::this_thread::sleep_until(device ? due - kLead : due);
    }
    if (device) snd_pcm_close(device);
}
