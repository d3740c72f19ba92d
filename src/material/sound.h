// A sound of a scene. Its data is in the stream; only WAV files with PCM samples can be played.
#pragma once

#include "core/engine_string.h"
#include "entity/data_map.h"
#include "entity/param_table.h"

class IZSoundBuffer;

enum EZSoundKind : int { kZSoundUnknown = 0, kZSoundWav = 1, kZSoundMp3 = 2, kZSoundMidi = 3 };

constexpr int kZParamSoundPath = 10400000;
constexpr int kZParamSoundSeparate = 10400001;
constexpr int kZParamSoundStreamGroup = 10400002;
constexpr int kZParamSoundDuration = 10400003;

class CZSound : public CZTabledClass<CZSound, CZDataMap, kZClassSound, kZTagSound> {
public:
    CZSound() = default;
    ~CZSound() override;

    void Reset() override;

    static const CZParamRow* FindParam(int id);

    // The name by which a loaded stream can find the sound; null when it has none.
    const char* GetSourceName() const;
    // Whether another sound with the same name may be the same one.
    bool MayEqual(const CZSound& other) const;
    IZSoundBuffer* GetBuffer() const { return m_buffer; }

    void Play(bool loop);
    void PlayFrom(float seconds, bool loop);
    // Both halt the sound where it is.
    void Pause();
    void Stop();
    void Rewind();
    bool IsPlaying() const;
    float GetDuration() const;

    // Sets the file that is stored in the stream when the sound is written.
    void SetFile(const char* path, int kind);
    void SetFromMemory(int size, const uint8_t* data);
    void Unload();

    int WriteData(CZOStream& stream) override;
    int ReadData(CZIStream& stream) override;
    int WriteModeData(CZOStream& stream, int mode, bool* keepUncompressed) override;
    int ReadModeData(CZIStream& stream, int mode) override;

private:
    int WriteEmbeddedData(CZOStream& stream);
    int ReadEmbeddedData(CZIStream& stream);
    int ReadSourceName(CZIStream& stream);

    IZSoundBuffer* m_buffer = nullptr;  // created and freed by the framework's sound device
    CZString m_path;
    int m_kind = kZSoundUnknown;  // an EZSoundKind
    int m_uncompressedSize = 0;
    CZString m_sourceName;
};
