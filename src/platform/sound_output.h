// Plays the mixer's output on the machine's sound device. For the platform itself.
#pragma once

#include <memory>
#include <thread>

#include "platform/sound_mixer.h"

class CZSoundOutput {
public:
    // The shared output, which is destroyed with its last user. Null when the system allows no more threads.
    static std::shared_ptr<CZSoundOutput> Get();
    ~CZSoundOutput();

    CZSoundMixer& GetMixer() { return m_mixer; }

private:
    CZSoundOutput();
    void Run();

    CZSoundMixer m_mixer;
    std::thread m_thread;
};
