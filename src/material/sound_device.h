// The sound output of a window, and the sounds that it can play.
#pragma once

#include <cstdint>
#include <vector>

#include "platform/com/com_ptr.h"
#include "platform/sound.h"
#include "platform/wave_file.h"

class IZSoundBuffer {
public:
    virtual void PlayFromStart(bool loop) = 0;
    virtual void PlayFrom(float seconds, bool loop) = 0;
    virtual void Pause() = 0;
    virtual void Stop() = 0;
    virtual void Play(bool loop) = 0;
    virtual bool IsPlaying() = 0;
    virtual void Rewind() = 0;
    virtual void SetVolume(float volume) = 0;  // 0 to 1
    virtual void SetPan(float pan) = 0;        // -1 left to 1 right
    virtual void Tick() = 0;
    virtual float GetDuration() const = 0;  // seconds
    virtual int GetSampleRate() const = 0;
    virtual int GetSampleCount() const = 0;
    virtual int GetChannelCount() const = 0;
    virtual int GetBitsPerSample() const = 0;
    virtual const uint8_t* GetData() const = 0;

protected:
    ~IZSoundBuffer() = default;  // the device frees its buffers
};

// A PCM sound. It keeps its data in addition to the copy that the system plays.
class CZSoundBuffer final : public IZSoundBuffer {
public:
    // kZBadStream if the data isn't a PCM sound, kZFailed if it is damaged or can't be played.
    int LoadMemory(IDirectSound* directSound, int size, const uint8_t* data);
    int LoadFile(IDirectSound* directSound, const char* path);

    void PlayFromStart(bool loop) override { PlayFrom(0, loop); }
    void PlayFrom(float seconds, bool loop) override;
    void Pause() override;
    void Stop() override { Pause(); }
    void Play(bool loop) override;
    bool IsPlaying() override;
    void Rewind() override;
    void SetVolume(float volume) override;
    void SetPan(float pan) override;
    void Tick() override {}
    float GetDuration() const override;
    int GetSampleRate() const override { return int(m_format.nSamplesPerSec); }
    int GetSampleCount() const override;
    int GetChannelCount() const override { return m_format.nChannels; }
    int GetBitsPerSample() const override { return m_format.wBitsPerSample; }
    const uint8_t* GetData() const override { return m_data.data(); }

private:
    int Load(IDirectSound* directSound, HMMIO file);
    int ReadWave(HMMIO file);
    int CreatePlayer(IDirectSound* directSound);

    WAVEFORMATEX m_format = {};
    std::vector<uint8_t> m_data;
    CZComPtr<IDirectSoundBuffer> m_player;
};

class CZSoundDevice {
public:
    CZSoundDevice() = default;
    ~CZSoundDevice() { Shutdown(); }
    CZSoundDevice(const CZSoundDevice&) = delete;
    CZSoundDevice& operator=(const CZSoundDevice&) = delete;

    int Init(HWND window);
    void Shutdown();
    HWND GetWindow() const { return m_window; }

    // Null when the data isn't a PCM sound or can't be played.
    IZSoundBuffer* CreateBufferFromMemory(int size, const uint8_t* data);
    IZSoundBuffer* CreateBufferFromFile(const char* path);
    // Stops the sound. Doesn't use the device, which may be destroyed before its buffers.
    static void FreeBuffer(IZSoundBuffer* buffer);

    int useCount = 0;  // kept by the framework manager

private:
    CZComPtr<IDirectSound> m_directSound;
    HWND m_window = nullptr;
};
