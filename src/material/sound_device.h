// The sound output of a window, and the sounds that it can play.
#pragma once

#include <cstdint>

#include "platform/types.h"

struct IDirectSound;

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

class CZSoundDevice {
public:
    CZSoundDevice() = default;
    CZSoundDevice(const CZSoundDevice&) = delete;
    CZSoundDevice& operator=(const CZSoundDevice&) = delete;

    int Init(HWND window);
    void Shutdown();
    HWND GetWindow() const { return m_window; }

    // Null when the data is no PCM sound or can't be played.
    IZSoundBuffer* CreateBufferFromMemory(int size, const uint8_t* data);
    IZSoundBuffer* CreateBufferFromFile(const char* path);
    void FreeBuffer(IZSoundBuffer* buffer);

    int useCount = 0;  // kept by the framework manager

private:
    IDirectSound* m_directSound = nullptr;
    HWND m_window = nullptr;
};
