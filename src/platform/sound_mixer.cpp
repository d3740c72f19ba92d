/*
 * Adds all playing voices into 16-bit stereo frames at the rate kRate. WaitForSound blocks until
 * there is something to play or EndWaiting is called, and Mix produces the next frames. The mutex
 * protects the list and the voices' playing state, which Mix itself advances.
 */
#include "platform/sound_mixer.h"

#include <algorithm>
#include <cmath>
#include <cstring>

void CZSoundMixer::Add(std::shared_ptr<CZSoundVoice> voice) {
    std::lock_guard lock(m_mutex);
    m_voices.push_back(std::move(voice));
}

void CZSoundMixer::Remove(const CZSoundVoice* voice) {
    std::lock_guard lock(m_mutex);
    std::erase_if(m_voices, [voice](const auto& other) { return other.get() == voice; });
}

// The caller must hold the mutex, as WaitForSound does. A locked voice counts too.
bool CZSoundMixer::IsAnyPlaying() const {
    return std::any_of(m_voices.begin(), m_voices.end(), [](const auto& voice) { return voice->playing; });
}

bool CZSoundMixer::WaitForSound() {
    std::unique_lock lock(m_mutex);
    m_changed.wait(lock, [this] { return m_ending || IsAnyPlaying(); });
    // Ending takes precedence, even while voices are playing.
    return !m_ending;
}

void CZSoundMixer::EndWaiting() {
    Do([this] { m_ending = true; });
}

// One channel of a frame, from -1 to 1. Mono sounds use the same channel for both sides.
static float GetSample(const CZSoundVoice& voice, size_t frame, int side) {
    const int channel = voice.format.nChannels == 2 ? side : 0;
    const BYTE* data = &voice.samples[frame * voice.format.nBlockAlign];
    // 8-bit samples are unsigned with silence at 128: 0 becomes -1 and 192 becomes 0.5.
    if (voice.format.wBitsPerSample == 8) return float(data[channel] - 128) / 128;
    int16_t sample;
    memcpy(&sample, data + channel * 2, sizeof sample);
    return float(sample) / 32768;
}

static void AddVoice(CZSoundVoice& voice, float* sum, int frames) {
    const size_t count = voice.GetFrameCount();
    // The position counts source frames with a fraction; a sound at half of kRate advances by 0.5
    // per output frame.
    const double step = double(voice.format.nSamplesPerSec) / CZSoundMixer::kRate;
    for (int i = 0; i < frames; i++) {
        // At the end, continue from the start or stop.
        if (voice.position >= double(count)) {
            // Keeping the overshoot avoids a jump in the loop: with 100 frames, 100.5 continues at
            // 0.5.
            voice.position = voice.looping ? std::fmod(voice.position, double(count)) : 0;
            if (!voice.looping) {
                voice.playing = false;
                return;
            }
        }
        const size_t frame = size_t(voice.position);
        const float part = float(voice.position - double(frame));
        // The last frame blends into the first when looping, and otherwise with itself, so nothing
        // is read past the end.
        const size_t next = frame + 1 < count ? frame + 1 : voice.looping ? 0 : frame;
        for (int side = 0; side < 2; side++) {
            const float sample =
                GetSample(voice, frame, side) * (1 - part) + GetSample(voice, next, side) * part;
            sum[i * 2 + side] += sample * voice.gain[side];
        }
        voice.position += step;
    }
}

void CZSoundMixer::Mix(int16_t* out, int frames) {
    std::lock_guard lock(m_mutex);
    m_sum.assign(size_t(frames) * 2, 0);
    for (const auto& voice : m_voices) {
        if (voice->playing && !voice->locked) AddVoice(*voice, m_sum.data(), frames);
    }
    for (size_t i = 0; i < m_sum.size(); i++) {
        // Clamped only after summing: a sum of 1.5 becomes 32767 and doesn't wrap to a negative
        // sample.
        out[i] = int16_t(std::lround(std::clamp(m_sum[i] * 32768, -32768.0f, 32767.0f)));
    }
}
