/*
 * Holds a sound as a playable buffer made by the framework's sound device, together with the name
 * and size that identify it in streams. On writing, the file at m_path is read from disk, packed
 * if it is WAV, and stored in the sound's own data or in that of the update mode. On reading, the
 * bytes are unpacked to m_uncompressedSize and handed to the device. A sound without a buffer is
 * valid: the playing methods then do nothing.
 */
#include "material/sound.h"

#include "core/paths.h"
#include "core/persist_context.h"
#include "entity/action.h"
#include "entity/clock.h"
#include "entity/universe_mgr.h"
#include "image/packed_bytes.h"
#include "material/sound_device.h"

CZSound::~CZSound() {
    Unload();
}

void CZSound::Reset() {
    // Also forgets the path, so the source name is all that is left to clear here.
    Unload();
    m_sourceName.Free();
    CZDataMap::Reset();
}

void CZSound::Unload() {
    m_path.Free();
    CZSoundDevice::FreeBuffer(m_buffer);
    m_buffer = nullptr;
}

void CZSound::SetFile(const char* path, int kind) {
    m_path = path;
    m_kind = kind;
}

void CZSound::SetFromMemory(int size, const uint8_t* data) {
    // Keeps m_kind and m_uncompressedSize, which describe the data that is being set.
    Unload();
    CZSoundDevice* device = GetFramework() ? GetFramework()->GetSoundDevice() : nullptr;
    // Without a device, or for another kind, the sound stays silent and no error is reported.
    if (device && m_kind == kZSoundWav) m_buffer = device->CreateBufferFromMemory(size, data);
}

const char* CZSound::GetSourceName() const {
    // A file set by SetFile goes before the name read from a stream.
    if (m_path.HasText()) return m_path.GetFileName();
    return m_sourceName.HasText() ? m_sourceName.c_str() : nullptr;
}

bool CZSound::MayEqual(const CZSound& other) const {
    // A size of 0 is unknown and rules nothing out: 44100 may equal 0 or 44100, but not 22050.
    return m_uncompressedSize == other.m_uncompressedSize || m_uncompressedSize <= 0 ||
           other.m_uncompressedSize <= 0;
}

// ---- Playing

void CZSound::Play(bool loop) {
    if (m_buffer) m_buffer->Play(loop);
}

void CZSound::PlayFrom(float seconds, bool loop) {
    if (m_buffer) m_buffer->PlayFrom(seconds, loop);
}

void CZSound::Pause() {
    if (m_buffer) m_buffer->Pause();
}

void CZSound::Stop() {
    if (m_buffer) m_buffer->Stop();
}

void CZSound::Rewind() {
    if (m_buffer) m_buffer->Rewind();
}

bool CZSound::IsPlaying() const {
    return m_buffer && m_buffer->IsPlaying();
}

float CZSound::GetDuration() const {
    return m_buffer ? m_buffer->GetDuration() : 0;
}

// ---- Parameters

const CZParamRow* CZSound::FindParam(int id) {
    using T = CZSound;
    static constexpr CZParamRow kRows[] = {
        ZParam<[](const T& self) { return self.m_path.c_str(); }>(kZParamSoundPath).ReadOnly(),
        ZParam<[](const T& self) { return self.SupportsStreamMode(kZUpdateStreamMode); },
               [](T& self, bool on) { self.SetStreamMode(kZUpdateStreamMode, on); }>(kZParamSoundSeparate)
            .NotAnimatable(),
        ZParam<&T::GetStreamGroup, &T::SetOwnStreamGroup>(kZParamSoundStreamGroup).NotAnimatable(),
        ZParam<&T::GetDuration>(kZParamSoundDuration).ReadOnly(),
    };
    return ZFindParam<kRows>(id);
}

// ---- The stream

constexpr unsigned kLargestKind = 10;

// The order is base data, kind, name, uncompressed size, data. Streams other than files end after
// the name.
int CZSound::WriteData(CZOStream& stream) {
    int status = CZDataMap::WriteData(stream);
    if (!ZFailed(status)) status = stream.WriteBoundedValue(kLargestKind, unsigned(m_kind));
    // Sounds from streams keep the name by which they are found.
    if (!ZFailed(status))
        status = stream.WriteString(m_path.HasText() ? m_path.c_str() : m_sourceName.c_str());
    if (ZFailed(status) || stream.GetMode() != kZStreamFile) return status;

    // The size before packing, which the reader needs to unpack. A sound that came from a stream
    // has no file to measure and passes on the size it was read with.
    status = stream.WriteLong(m_path.HasText() ? int(ZFileSize(m_path.c_str())) : m_uncompressedSize);
    if (ZFailed(status) || SupportsStreamMode(kZUpdateStreamMode)) return status;
    return WriteEmbeddedData(stream);
}

int CZSound::ReadData(CZIStream& stream) {
    const bool isOld = stream.IsVersionAtMost(1, 5, 115);
    const int mode = stream.GetMode();
    if (mode == kZStreamOfNames && stream.IsVersionAtMost(1, 0, 530)) SetStreamMode(kZUpdateStreamMode, true);

    int status = CZDataMap::ReadData(stream);
    if (ZFailed(status)) return status;
    // Streams up to 1.0.830 store no kind, so their sounds are taken as WAV.
    m_kind = kZSoundWav;
    if (stream.IsVersionAfter(1, 0, 830)) status = stream.ReadBoundedValue(kLargestKind, &m_kind);

    // Old stream files have no name for the sound.
    if (!ZFailed(status) && (!isOld || mode == kZStreamOfNames)) status = ReadSourceName(stream);
    if (ZFailed(status)) return status;
    // An old stream that is neither a file nor a stream of names offers nothing to identify the
    // sound, so it is refused; newer ones are complete at this point.
    if (mode != kZStreamFile) return isOld && mode != kZStreamOfNames ? kZBadArguments : status;

    // Must be known before the data is read, here or later in ReadModeData.
    status = stream.ReadLong(&m_uncompressedSize);
    if (ZFailed(status) || SupportsStreamMode(kZUpdateStreamMode)) return status;
    return ReadEmbeddedData(stream);
}

int CZSound::ReadSourceName(CZIStream& stream) {
    const char* path = nullptr;
    const int status = stream.ReadString(&path);
    // WriteData may have stored a whole path. Only the file name is kept, so that it compares
    // equal to what GetSourceName returns for a sound with a path.
    if (!ZFailed(status)) ZGetFileName(path, &m_sourceName);
    return status;
}

int CZSound::WriteEmbeddedData(CZOStream& stream) {
    // Without a file, the size is 0.
    int size = 0;
    CZBufferPtr data;
    if (m_path.HasText()) ZReadWholeFile(m_path.c_str(), &size, &data);
    size_t storedSize = size_t(size);
    // Only WAV data is packed; other kinds are stored as they are. From here on storedSize counts
    // the bytes in the stream, not those of the file.
    if (m_kind == kZSoundWav && size > 0) {
        const int status = ZPackBytes(data.get(), size_t(size), &data, &storedSize);
        if (ZFailed(status)) return status;
    }
    const int status = stream.WriteLong(int(storedSize));
    return ZFailed(status) || storedSize == 0 ? status : stream.WriteBytes(data.get(), int64_t(storedSize));
}

// Reads the size and bytes left by WriteEmbeddedData. A size of 0 is a sound without data and no
// error.
int CZSound::ReadEmbeddedData(CZIStream& stream) {
    int storedSize = 0;
    int status = stream.ReadCount(1, &storedSize);
    if (ZFailed(status) || storedSize == 0) return status;
    // Only WAV sounds play.
    if (m_kind != kZSoundWav) return stream.Seek(stream.Tell() + storedSize);

    const CZBufferPtr stored = ZAllocBuffer(size_t(storedSize));
    status = stream.ReadBytes(stored.get(), storedSize);
    if (ZFailed(status)) return status;
    // Without the size from ReadData there is no length to unpack to.
    if (m_uncompressedSize <= 0) return kZFailed;
    CZBufferPtr file;
    status = ZUnpackBytes(stored.get(), size_t(storedSize), size_t(m_uncompressedSize), &file);
    if (ZFailed(status)) return status;
    SetFromMemory(m_uncompressedSize, file.get());
    return kZDone;
}

int CZSound::WriteModeData(CZOStream& stream, int mode, bool* keepUncompressed) {
    if (mode != kZUpdateStreamMode) return kZNothingToDo;
    *keepUncompressed = false;
    return WriteEmbeddedData(stream);
}

int CZSound::ReadModeData(CZIStream& stream, int mode) {
    if (mode != kZUpdateStreamMode) return kZNothingToDo;
    // Relies on the kind and the uncompressed size that ReadData has set before.
    const int status = ReadEmbeddedData(stream);
    if (ZFailed(status)) return status;
    MarkLoaded();

    // Actions may have started the sound before its data arrived.
    const CZClock* clock = GetFramework()->GetClock();
    // While the clock is paused, no action is told to start.
    if (clock && !clock->IsPaused())
        for (CZAction* action : GetSourceActions()) action->OnClockStarted();
    return status;
}
