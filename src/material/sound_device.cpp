/*
 * Reads PCM wave data from memory or a file and plays it through DirectSound. Both ways of loading
 * meet in Load(), which parses the format and the samples into members and then copies the samples
 * into a system buffer; a failure leaves the sound empty. The methods that start, stop or adjust
 * the sound work on that system buffer and do nothing without it. Init() has to succeed before the
 * device can create sounds, and a sound belongs to the caller until FreeBuffer().
 */
#include "material/sound_device.h"

#include <algorithm>
#include <cstdio>
#include <cstring>
#include <memory>

#include "core/status.h"
#include "platform/com/class_registry.h"

// ---- Loading

int CZSoundBuffer::LoadMemory(IDirectSound* directSound, int size, const uint8_t* data) {
    return Load(directSound, data && size > 0 ? mmioOpen(data, DWORD(size)) : nullptr);
}

int CZSoundBuffer::LoadFile(IDirectSound* directSound, const char* path) {
    return Load(directSound, path ? mmioOpen(path) : nullptr);
}

// The data is read before directSound is checked, so a bad stream gives kZBadStream even without a
// device. A failure empties all three members, so that a half-read format doesn't show up in
// GetSampleCount() or GetDuration().
int CZSoundBuffer::Load(IDirectSound* directSound, HMMIO file) {
    int status = file ? ReadWave(file) : kZBadStream;
    if (file) mmioClose(file);
    if (!ZFailed(status)) status = directSound ? CreatePlayer(directSound) : kZFailed;
    if (ZFailed(status)) {
        m_player.Reset();
        m_format = {};
        m_data.clear();
    }
    return status;
}

int CZSoundBuffer::ReadWave(HMMIO file) {
    // The outer chunk.
    MMCKINFO riff = {};
    if (mmioDescend(file, &riff, nullptr, 0) != MMSYSERR_NOERROR ||
        riff.ckid != mmioFOURCC('R', 'I', 'F', 'F') || riff.fccType != mmioFOURCC('W', 'A', 'V', 'E'))
        return kZBadStream;
    const LONG start = mmioSeek(file, 0, SEEK_CUR);

    // The format: its last field isn't part of a PCM header.
    constexpr int kHeaderSize = 16;
    MMCKINFO chunk = {};
    chunk.ckid = mmioFOURCC('f', 'm', 't', ' ');
    if (mmioDescend(file, &chunk, &riff, MMIO_FINDCHUNK) != MMSYSERR_NOERROR || chunk.cksize < kHeaderSize ||
        mmioRead(file, &m_format, kHeaderSize) != kHeaderSize)
        return kZFailed;
    if (m_format.wFormatTag != WAVE_FORMAT_PCM || m_format.nBlockAlign == 0) return kZBadStream;

    // The samples can be anywhere in the file, but can't exceed the rest of it.
    chunk.ckid = mmioFOURCC('d', 'a', 't', 'a');
    // The search only goes forward, so return to the first chunk in case the samples come before
    // the format.
    if (mmioSeek(file, start, SEEK_SET) < 0 ||
        mmioDescend(file, &chunk, &riff, MMIO_FINDCHUNK) != MMSYSERR_NOERROR)
        return kZFailed;
    const LONG dataStart = mmioSeek(file, 0, SEEK_CUR);
    const LONG fileEnd = mmioSeek(file, 0, SEEK_END);
    // Checked before the resize: a damaged header that claims 4000000 bytes when 1000 are left
    // fails here, without allocating them.
    if (chunk.cksize > DWORD(fileEnd - dataStart) || mmioSeek(file, dataStart, SEEK_SET) < 0) return kZFailed;
    m_data.resize(chunk.cksize);
    return mmioRead(file, m_data.data(), LONG(chunk.cksize)) == LONG(chunk.cksize) ? kZDone : kZFailed;
}

int CZSoundBuffer::CreatePlayer(IDirectSound* directSound) {
    DSBUFFERDESC description = {};
    description.dwFlags = DSBCAPS_STATIC | DSBCAPS_CTRLPAN | DSBCAPS_CTRLVOLUME | DSBCAPS_GETCURRENTPOSITION2;
    description.dwBufferBytes = DWORD(m_data.size());
    description.lpwfxFormat = &m_format;
    if (FAILED(directSound->CreateSoundBuffer(&description, m_player.Receive()))) return kZFailed;

    void* samples = nullptr;
    DWORD size = 0;
    // Locking the whole buffer from 0 can't wrap around its end, so no second part is asked for.
    if (FAILED(m_player->Lock(0, description.dwBufferBytes, &samples, &size, nullptr, nullptr)))
        return kZFailed;
    memcpy(samples, m_data.data(), std::min(size_t(size), m_data.size()));
    if (FAILED(m_player->Unlock()) || FAILED(m_player->SetVolume(0)) || FAILED(m_player->SetPan(0)))
        return kZFailed;
    return kZDone;
}

// ---- Playing

void CZSoundBuffer::PlayFrom(float seconds, bool loop) {
    // Written as a negation so that NaN is refused too.
    if (!m_player || !(seconds >= 0)) return;
    const double sample = double(m_format.nSamplesPerSec) * double(seconds);
    // Starting at the last sample or later does nothing.
    if (sample >= GetSampleCount() - 1) return;
    DWORD status = 0;
    if (FAILED(m_player->GetStatus(&status))) return;

    // Cutting to whole samples keeps the offset at the start of a block: 0.5 seconds of 16-bit
    // stereo at 44100 Hz is sample 22050, times 16 * 2 / 8, so byte 88200. A sound that is already
    // playing goes on from there, and loop has no effect on it.
    m_player->SetCurrentPosition(DWORD(int64_t(sample) * GetBitsPerSample() * GetChannelCount() / 8));
    if (!(status & DSBSTATUS_PLAYING)) m_player->Play(loop ? DSBPLAY_LOOPING : 0);
}

void CZSoundBuffer::Pause() {
    if (m_player) m_player->Stop();
}

void CZSoundBuffer::Play(bool loop) {
    if (m_player && !IsPlaying()) m_player->Play(loop ? DSBPLAY_LOOPING : 0);
}

bool CZSoundBuffer::IsPlaying() {
    DWORD status = 0;
    // Without a player or a readable status this is true, so Play() then starts nothing.
    return !m_player || FAILED(m_player->GetStatus(&status)) || (status & DSBSTATUS_PLAYING);
}

void CZSoundBuffer::Rewind() {
    if (m_player) m_player->SetCurrentPosition(0);
}

void CZSoundBuffer::SetVolume(float volume) {
    // DirectSound counts in hundredths of a decibel below full volume: 1 gives 0, 0.5 gives -2000
    // and 0 gives -4000, which is -40 dB.
    if (m_player) m_player->SetVolume(LONG((std::clamp(volume, 0.0f, 1.0f) - 1) * 4000));
}

void CZSoundBuffer::SetPan(float pan) {
    if (m_player) m_player->SetPan(LONG(std::clamp(pan, -1.0f, 1.0f) * 4000));
}

int CZSoundBuffer::GetSampleCount() const {
    return m_format.nBlockAlign ? int(m_data.size() / m_format.nBlockAlign) : 0;
}

float CZSoundBuffer::GetDuration() const {
    return m_format.nSamplesPerSec ? float(GetSampleCount()) / float(m_format.nSamplesPerSec) : 0;
}

// ---- The device

int CZSoundDevice::Init(HWND window) {
    if (!window) return kZFailed;
    Shutdown();
    // A window that is set tells Shutdown() to call CoUninitialize(), so it stays set even if the
    // rest of Init() fails.
    m_window = window;
    CoInitialize();

    void* device = nullptr;
    CoCreateInstance(CLSID_DirectSound, nullptr, IID_IDirectSound, &device);
    m_directSound = CZComPtr<IDirectSound>::Adopt(static_cast<IDirectSound*>(device));
    HRESULT result = m_directSound ? m_directSound->Initialize() : E_FAIL;
    if (result == DSERR_ALREADYINITIALIZED) result = DS_OK;
    if (!FAILED(result)) result = m_directSound->SetCooperativeLevel(window, DSSCL_NORMAL);
    if (!FAILED(result)) return kZDone;
    m_directSound.Reset();
    return kZFailed;
}

void CZSoundDevice::Shutdown() {
    if (!m_window) return;
    // The COM object has to be released before COM itself is closed.
    m_directSound.Reset();
    CoUninitialize();
    m_window = nullptr;
}

IZSoundBuffer* CZSoundDevice::CreateBufferFromMemory(int size, const uint8_t* data) {
    auto buffer = std::make_unique<CZSoundBuffer>();
    return ZFailed(buffer->LoadMemory(m_directSound.Get(), size, data)) ? nullptr : buffer.release();
}

IZSoundBuffer* CZSoundDevice::CreateBufferFromFile(const char* path) {
    auto buffer = std::make_unique<CZSoundBuffer>();
    return ZFailed(buffer->LoadFile(m_directSound.Get(), path)) ? nullptr : buffer.release();
}

void CZSoundDevice::FreeBuffer(IZSoundBuffer* buffer) {
    if (!buffer) return;
    buffer->Stop();
    // The destructor of the interface is protected and not virtual, so the delete needs the real
    // class.
    delete static_cast<CZSoundBuffer*>(buffer);
}
