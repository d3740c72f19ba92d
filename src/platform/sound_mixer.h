// Mixes the playing sounds into one stream of samples. For the platform itself.
//
// The user-interface thread starts, stops and changes voices, and the thread of the sound
// output asks for the next samples; both under the mixer's lock.
#pragma once

#include <condition_variable>
#include <memory>
#include <mutex>
#include <vector>

#include "platform/sound.h"

// One sound buffer. Everything but the format belongs to the mixer's lock; the samples are
// left alone by the mixer while they are locked for writing.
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
    static constexpr int kZRate = 44100;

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

    // Adds up the next frames of all playing voices: left and right sample in turn.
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
