/*
 * Implements the sound device and its buffers as COM objects on top of a shared sound output. A
 * device must be initialized before it accepts a cooperative level or creates buffers. Each buffer
 * shares a voice, holding format, samples and playing state, with the mixer. Changes to that state
 * go through the mixer's Do, because the mixing thread uses the same voice.
 */
#include "platform/sound.h"

#include <algorithm>
#include <cmath>
#include <memory>
#include <new>

#include "platform/com/object.h"
#include "platform/sound_device.h"
#include "platform/sound_output.h"

namespace {

// Looked at only when a device is created; existing devices go on working.
bool g_creationFails = false;

// Shares ownership of the output, so the mixer outlives every buffer, even when the device was
// released earlier.
class CZDirectSoundBuffer final : public IDirectSoundBuffer, public CZComObject {
public:
    CZDirectSoundBuffer(std::shared_ptr<CZSoundOutput> output, const DSBUFFERDESC& description)
        : m_output(std::move(output)), m_voice(std::make_shared<CZSoundVoice>()) {
        // Copied, because the description only points to the caller's format.
        m_voice->format = *description.lpwfxFormat;
        m_voice->samples.resize(description.dwBufferBytes);
        GetMixer().Add(m_voice);
    }
    // The mixer holds its own share of the voice and would go on playing it without this.
    ~CZDirectSoundBuffer() override { GetMixer().Remove(m_voice.get()); }

    // With 1000 bytes, offset 800 and size 500, the first part has 200 bytes and the second has
    // 300 from the start of the buffer.
    HRESULT Lock(DWORD offset, DWORD size, void** first, DWORD* firstSize, void** second,
                 DWORD* secondSize) override {
        const DWORD total = DWORD(m_voice->samples.size());
        if (offset >= total || size > total) return E_INVALIDARG;
        // Mix skips a locked voice, which neither sounds nor advances until Unlock. This is a flag
        // and not a count, so one Unlock ends several locks.
        GetMixer().Do([this] { m_voice->locked = true; });
        *first = &m_voice->samples[offset];
        *firstSize = std::min(size, total - offset);
        const DWORD rest = size - *firstSize;
        if (second) *second = rest ? m_voice->samples.data() : nullptr;
        if (secondSize) *secondSize = rest;
        return DS_OK;
    }
    HRESULT Unlock() override {
        GetMixer().Do([this] { m_voice->locked = false; });
        return DS_OK;
    }

    // Continues from the current position, and on a playing buffer only changes whether it loops.
    HRESULT Play(DWORD flags) override {
        GetMixer().Do([this, flags] {
            m_voice->playing = true;
            m_voice->looping = flags & DSBPLAY_LOOPING;
        });
        return DS_OK;
    }
    HRESULT Stop() override {
        GetMixer().Do([this] { m_voice->playing = false; });
        return DS_OK;
    }
    HRESULT GetStatus(DWORD* status) override {
        *status = 0;
        GetMixer().Do([this, status] {
            if (m_voice->playing) *status = DSBSTATUS_PLAYING | (m_voice->looping ? DSBSTATUS_LOOPING : 0);
        });
        return DS_OK;
    }
    HRESULT SetCurrentPosition(DWORD offset) override {
        if (offset >= m_voice->samples.size()) return E_INVALIDARG;
        // The offset is in bytes but the position in frames, rounded down: with 4-byte frames,
        // offset 10 becomes frame 2.
        GetMixer().Do([this, offset] { m_voice->position = offset / m_voice->format.nBlockAlign; });
        return DS_OK;
    }

    HRESULT SetVolume(LONG volume) override {
        if (volume < -10000 || volume > 0) return E_INVALIDARG;
        m_volume = volume;
        return ChangeGain();
    }
    HRESULT SetPan(LONG pan) override {
        if (pan < -10000 || pan > 10000) return E_INVALIDARG;
        m_pan = pan;
        return ChangeGain();
    }

private:
    void* FindInterface(const GUID& interfaceId) override {
        return FindAmong<IDirectSoundBuffer>(this, interfaceId);
    }
    CZSoundMixer& GetMixer() { return m_output->GetMixer(); }

    // Volume and pan are both kept, so that changing one recomputes the gains with the other. A
    // factor of 10 in amplitude is 2000 hundredths of a decibel. Volume -600 with pan 1000 gives
    // -1600 left and -600 right, or gains of about 0.16 and 0.5.
    HRESULT ChangeGain() {
        const LONG left = m_volume - std::max(m_pan, 0), right = m_volume + std::min(m_pan, 0);
        GetMixer().Do([&] {
            m_voice->gain[0] = std::pow(10.0f, float(left) / 2000);
            m_voice->gain[1] = std::pow(10.0f, float(right) / 2000);
        });
        return DS_OK;
    }

    std::shared_ptr<CZSoundOutput> m_output;
    std::shared_ptr<CZSoundVoice> m_voice;
    LONG m_volume = 0;
    LONG m_pan = 0;
};

class CZDirectSound final : public IDirectSound, public CZComObject {
public:
    HRESULT Initialize() override {
        // After a failed attempt the output is still null, so initializing can be tried again.
        if (m_output) return DSERR_ALREADYINITIALIZED;
        m_output = CZSoundOutput::Get();
        return m_output ? DS_OK : DSERR_NODRIVER;
    }
    HRESULT SetCooperativeLevel(HWND window, DWORD level) override {
        if (!m_output) return DSERR_UNINITIALIZED;
        // Only checks the arguments; neither the window nor the level is kept.
        return window && level == DSSCL_NORMAL ? DS_OK : E_INVALIDARG;
    }
    HRESULT CreateSoundBuffer(const DSBUFFERDESC* description, IDirectSoundBuffer** out) override {
        *out = nullptr;
        if (!m_output) return DSERR_UNINITIALIZED;
        const WAVEFORMATEX* format = description->lpwfxFormat;
        // The mixer finds samples by frame size, channel and depth, so these must agree: 16-bit
        // stereo needs 2 * 16 / 8 = 4 bytes per frame.
        const bool isPlayable = format && format->wFormatTag == WAVE_FORMAT_PCM &&
                                (format->nChannels == 1 || format->nChannels == 2) &&
                                (format->wBitsPerSample == 8 || format->wBitsPerSample == 16) &&
                                format->nBlockAlign == format->nChannels * format->wBitsPerSample / 8 &&
                                format->nSamplesPerSec >= 100 && format->nSamplesPerSec <= 200'000;
        if (!isPlayable) return DSERR_BADFORMAT;
        // The mixer needs at least one whole frame to read and to loop over.
        if (description->dwBufferBytes < format->nBlockAlign) return E_INVALIDARG;
        // The caller chooses the buffer's size, so running out of memory is reported as an error
        // code and doesn't leave as an exception.
        try {
            *out = new CZDirectSoundBuffer(m_output, *description);
        } catch (const std::bad_alloc&) {
            return E_OUTOFMEMORY;
        }
        return DS_OK;
    }

private:
    void* FindInterface(const GUID& interfaceId) override {
        return FindAmong<IDirectSound>(this, interfaceId);
    }

    std::shared_ptr<CZSoundOutput> m_output;
};

}  // namespace

void SetSoundCreationFails(bool fails) {
    g_creationFails = fails;
}

HRESULT CreateSoundDevice(const GUID& interfaceId, void** out) {
    *out = nullptr;
    if (g_creationFails) return DSERR_NODRIVER;
    auto* device = new CZDirectSound;
    HRESULT result = device->QueryInterface(interfaceId, out);
    // Gives up the creating reference. If QueryInterface succeeded, the caller's reference keeps
    // the device; otherwise this destroys it.
    device->Release();
    return result;
}
