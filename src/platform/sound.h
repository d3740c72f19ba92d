// The sound device and the buffers that it mixes.
//
// CoCreateInstance creates the device from CLSID_DirectSound. Any number of buffers can play at the same
// time; a separate thread mixes them. Without a sound card, they play silently at the normal speed.
#pragma once

#include "platform/com/types.h"

constexpr GUID CLSID_DirectSound = {
    0x47D4D946, 0x62E8, 0x11CF, {0x93, 0xBC, 0x44, 0x45, 0x53, 0x54, 0x00, 0x00}};
constexpr GUID IID_IDirectSound = {
    0x279AFA83, 0x4981, 0x11CE, {0xA5, 0x21, 0x00, 0x20, 0xAF, 0x0B, 0xE5, 0x60}};

constexpr HRESULT DS_OK = 0;
constexpr HRESULT DSERR_ALREADYINITIALIZED = HRESULT(0x8878008A);
constexpr HRESULT DSERR_UNINITIALIZED = HRESULT(0x887800AA);
constexpr HRESULT DSERR_BADFORMAT = HRESULT(0x88780064);
constexpr HRESULT DSERR_NODRIVER = HRESULT(0x88780078);

constexpr DWORD DSSCL_NORMAL = 1;

constexpr DWORD DSBCAPS_STATIC = 0x2;
constexpr DWORD DSBCAPS_CTRLPAN = 0x40;
constexpr DWORD DSBCAPS_CTRLVOLUME = 0x80;
constexpr DWORD DSBCAPS_GETCURRENTPOSITION2 = 0x10000;

constexpr DWORD DSBPLAY_LOOPING = 1;
constexpr DWORD DSBSTATUS_PLAYING = 1;
constexpr DWORD DSBSTATUS_LOOPING = 4;

constexpr WORD WAVE_FORMAT_PCM = 1;
struct WAVEFORMATEX {
    WORD wFormatTag;
    WORD nChannels;
    DWORD nSamplesPerSec;
    DWORD nAvgBytesPerSec;
    WORD nBlockAlign;
    WORD wBitsPerSample;
    WORD cbSize;
};

struct DSBUFFERDESC {
    DWORD dwFlags;
    DWORD dwBufferBytes;
    const WAVEFORMATEX* lpwfxFormat;
};

struct IDirectSoundBuffer : virtual IUnknown {
    static constexpr GUID iid = PlatformInterfaceId(5);

    // A range that crosses the buffer's end is returned in two parts; the second may be empty.
    virtual HRESULT Lock(DWORD offset, DWORD size, void** first, DWORD* firstSize, void** second,
                         DWORD* secondSize) = 0;
    virtual HRESULT Unlock() = 0;

    virtual HRESULT Play(DWORD flags) = 0;
    // Keeps the position. A buffer that reaches its end stops at its beginning.
    virtual HRESULT Stop() = 0;
    virtual HRESULT GetStatus(DWORD* status) = 0;
    virtual HRESULT SetCurrentPosition(DWORD offset) = 0;

    // In hundredths of a decibel: the volume from -10000 to 0, and the pan from -10000 (left only) to 10000
    // (right only), which lowers the opposite channel.
    virtual HRESULT SetVolume(LONG volume) = 0;
    virtual HRESULT SetPan(LONG pan) = 0;
};

struct IDirectSound : virtual IUnknown {
    static constexpr GUID iid = IID_IDirectSound;

    // Opens the default device.
    virtual HRESULT Initialize() = 0;
    virtual HRESULT SetCooperativeLevel(HWND window, DWORD level) = 0;
    // PCM of 8 or 16 bits with one or two channels.
    virtual HRESULT CreateSoundBuffer(const DSBUFFERDESC* description, IDirectSoundBuffer** out) = 0;
};

// Lets every new device fail, as on a machine without sound.
void SetSoundCreationFails(bool fails);
