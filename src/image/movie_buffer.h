// The source of a movie's frames. Only GIF files have a buffer with frames; a plain buffer is used for all
// other formats, and never shows a picture.
#pragma once

#include <cstddef>
#include <cstdint>
#include <vector>

#include "image/gif_decoder.h"

enum EZMovieKind : int {
    kZMovieUnknown = 0,
    kZMovieMov = 5,
    kZMovieAvi = 6,
    kZMovieMpeg = 7,
    kZMovieSwf = 8,
    kZMovieGif = 9,
};

class IZMovieBuffer {
public:
    virtual ~IZMovieBuffer() = default;

    virtual int Open(const char* path) = 0;
    virtual int OpenMemory(int size, const uint8_t* data, int kind) = 0;
    virtual int OpenURL(const char* address) = 0;
    virtual void Close() = 0;

    // The size of the picture, and that of the frames made from it: blue, green and red bytes, the bottom row
    // first.
    virtual int GetWidth() const = 0;
    virtual int GetHeight() const = 0;
    virtual float GetDuration() const = 0;  // seconds
    virtual int GetFrameWidth() const = 0;
    virtual int GetFrameHeight() const = 0;
    virtual const uint8_t* GetFrameBits() = 0;
    virtual bool IsValid() const = 0;

    virtual void Play() = 0;
    virtual void Stop() = 0;
    virtual void Pause() = 0;
    virtual void Resume() = 0;
    virtual bool IsPlaying() const = 0;
    virtual float GetTime() const = 0;
    virtual void SetTime(float seconds) = 0;
    virtual bool GetLoop() const = 0;
    virtual void SetLoop(bool loop) = 0;
    virtual void SetLevel(float level) = 0;
    // Whether the buffer advances its time itself; its player then only corrects the drift.
    virtual bool HasOwnClock() const = 0;
    virtual void Update() = 0;  // after each step of time
    virtual void Tick() = 0;    // once a tick of the frame loop
};

class CZMovieBuffer : public IZMovieBuffer {
public:
    int Open(const char* path) override { return -1; }
    int OpenMemory(int size, const uint8_t* data, int kind) override { return -1; }
    int OpenURL(const char* address) override { return -1; }
    void Close() override {}
    int GetWidth() const override { return 0; }
    int GetHeight() const override { return 0; }
    float GetDuration() const override { return 0.0f; }
    int GetFrameWidth() const override { return -1; }
    int GetFrameHeight() const override { return -1; }
    const uint8_t* GetFrameBits() override { return nullptr; }
    bool IsValid() const override { return false; }
    void Play() override {}
    void Stop() override {}
    void Pause() override {}
    void Resume() override {}
    bool IsPlaying() const override { return false; }
    float GetTime() const override { return 0.0f; }
    void SetTime(float seconds) override {}
    bool GetLoop() const override { return m_loop; }
    void SetLoop(bool loop) override { m_loop = loop; }
    void SetLevel(float level) override {}
    bool HasOwnClock() const override { return true; }
    void Update() override {}
    void Tick() override {}

private:
    bool m_loop = false;
};

// An animated GIF file. Its time is set from outside; playing is only a stored state.
class CZMovieBuffer_GIF : public IZMovieBuffer {
public:
    int Open(const char* path) override;
    // Data in memory isn't played.
    int OpenMemory(int size, const uint8_t* data, int kind) override;
    int OpenURL(const char* address) override;
    void Close() override;
    int GetWidth() const override { return m_file.width; }
    int GetHeight() const override { return m_file.height; }
    float GetDuration() const override { return m_duration; }
    // Powers of two, so that every port can use the frame as a texture.
    int GetFrameWidth() const override { return m_frameWidth; }
    int GetFrameHeight() const override { return m_frameHeight; }
    const uint8_t* GetFrameBits() override;
    bool IsValid() const override { return m_file.width > 0 && m_file.height > 0 && !m_file.frames.empty(); }
    void Play() override { m_playing = true; }
    void Stop() override { m_playing = false; }
    void Pause() override { Stop(); }
    void Resume() override { Play(); }
    bool IsPlaying() const override { return m_playing; }
    float GetTime() const override;
    void SetTime(float seconds) override;
    bool GetLoop() const override { return m_loop; }
    void SetLoop(bool loop) override { m_loop = loop; }
    void SetLevel(float level) override {}
    bool HasOwnClock() const override { return false; }
    void Update() override {}
    void Tick() override {}

private:
    void StretchFrame(const CZGifFrame& frame);

    CZGifFile m_file;
    int m_frameWidth = 0;
    int m_frameHeight = 0;
    float m_duration = 0;
    bool m_loop = false;
    bool m_playing = false;
    size_t m_current = 0;
    // The pixels of frame m_stretched, scaled to the frame size.
    std::vector<uint8_t> m_bits;
    size_t m_stretched = SIZE_MAX;
};
