// Mixes the playing sounds into one stream of samples. For the platform itself.
//
// The user-interface thread starts, stops and changes voices, and the sound output's thread requests samples;
// both hold the mixer's lock.
#pragma once

#include <condition_variable>
#include <memory>
#include <mutex>
#include <vector>

#include "platform/sound.h"

// One sound buffer. The mixer's lock guards everything except the format; the mixer doesn't read the samples
// while they are locked for writing.
struct CZSoundVoice {
    WAVEFORMATEX format = {};
    std::vector<BYTE> samples;
    bool locked = false;

    bool playing = false;
    bool looping = false;
    double position = 0;  // in frames
    float gain[2] = {1, 1};

    size_t GetFrameCount() const { return samples.size() / format.nBlockAlign; }
};

class CZSoundMixer {
public:
    static constexpr int kRate = 44100;

    void Add(std::shared_ptr<CZSoundVoice> voice);
    void Remove(const CZSoundVoice* voice);

    // Runs the change under the lock, and wakes the output when something plays now.
    template <class Change>
    void Do(Change change) {
        {
            std::lock_guard lock(m_mutex);
            change();
        }
        m_changed.notify_all();
    }

    // Mixes the next frames of all playing voices, with alternating left and right samples.
    void Mix(int16_t* out, int frames);
    // Waits until something plays; false when the output is to end.
    bool WaitForSound();
    void EndWaiting();

private:
    bool IsAnyPlaying() const;

    std::mutex m_mutex;
    std::condition_variable m_changed;
    std::vector<std::shared_ptr<CZSoundVoice>> m_voices;
    std::vector<float> m_sum;
    bool m_ending = false;
};
