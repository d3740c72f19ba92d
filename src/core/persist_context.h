// Scene streams: CZIStream reads, CZOStream writes.
//
// Every byte of a stream passes through the primitives here. Values are little-endian, without padding. Each
// primitive returns a status. After a failed read, the stream stays failed and all values read as 0, so a
// long record can be tested once, at its end. Lengths, counts and positions are checked against the bytes
// that are really there.
#pragma once

#include <bit>
#include <cstdint>
#include <cstdio>
#include <cstring>
#include <iosfwd>
#include <memory>
#include <source_location>
#include <string>
#include <type_traits>

#include "core/status.h"

static_assert(std::endian::native == std::endian::little, "streams are read and written in place");

struct CZStreamVersion {
    int16_t major = -1;
    int16_t minor = -1;
    int16_t build = -1;
    int16_t revision = -1;

    // A revision of -1 isn't compared.
    bool IsNewerThan(int otherMajor, int otherMinor, int otherBuild, int otherRevision) const;
};

bool ZIsVersionBefore(const CZStreamVersion& version, int major, int minor, int build);

// The purpose of a stream: media are either referred to by name or contained in it.
enum EZStreamUse : int { kZStreamOfNames = 1, kZStreamFile = 2 };

// The contents of the current records: the entities' own data, their references to each other, or both.
enum EZStreamPass : int { kZDataPass = 1, kZRefsPass = 2, kZDataAndRefsPass = kZDataPass | kZRefsPass };

// The state of a stream that its records depend on: version, use, pass and current chunk.
class CZPersistContext {
public:
    CZPersistContext() = default;
    CZPersistContext(const CZPersistContext&) = delete;
    CZPersistContext& operator=(const CZPersistContext&) = delete;
    virtual ~CZPersistContext() = default;

    // Compare the version in effect with major.minor.build; a context without a version is older than all.
    // Code that tests for the same change of the format always names the same version, and calls the opposite
    // function instead of negating one.
    bool IsVersionAtMost(int major, int minor, int build) const;
    bool IsVersionBefore(int major, int minor, int build) const;
    bool IsVersionAtLeast(int major, int minor, int build) const;
    bool IsVersionAfter(int major, int minor, int build) const;
    bool IsVersionEqual(int major, int minor, int build) const;

    // The version in effect is the stream's, or the alternate one while that is selected.
    const CZStreamVersion& GetVersion() const {
        return m_useAlternate ? m_alternateVersion : m_streamVersion;
    }
    const CZStreamVersion& GetStreamVersion() const { return m_streamVersion; }
    void SetStreamVersion(const CZStreamVersion* version);  // null: 0.0.0.0
    void SetAlternateVersion(const CZStreamVersion& version) { m_alternateVersion = version; }
    bool GetUseAlternate() const { return m_useAlternate; }
    void SetUseAlternate(bool use) { m_useAlternate = use; }

    // An EZStreamUse.
    int GetMode() const { return m_mode; }
    void SetMode(int mode) { m_mode = mode; }

    // An EZStreamPass.
    int GetPass() const { return m_pass; }
    void SetPass(int pass) { m_pass = pass; }

    // 0 for the banner "TESK Stream", else "TESK StreamI".
    uint8_t GetBannerForm() const { return m_bannerForm; }
    void SetBannerForm(uint8_t form) { m_bannerForm = form; }
    void SetBannerFormI() { m_bannerForm = 1; }

    // Whether chunks store their length, and the tags of the current chunk (0 when none is open).
    bool HasChunkLengths() const { return m_hasChunkLengths; }
    void SetChunkLengths(bool on) { m_hasChunkLengths = on; }
    int GetBeginTag() const { return m_beginTag; }
    int GetEndTag() const { return m_endTag; }
    void SetChunkTags(int beginTag, int endTag) {
        m_beginTag = uint16_t(beginTag);
        m_endTag = uint16_t(endTag);
    }

private:
    CZStreamVersion m_alternateVersion;
    CZStreamVersion m_streamVersion;
    int m_mode = 0;
    int m_pass = 0;
    bool m_hasChunkLengths = false;
    uint8_t m_bannerForm = 0;
    bool m_useAlternate = false;
    uint16_t m_beginTag = 0;
    uint16_t m_endTag = 0;
};

// The place of a failure: the source code that detected it, the begin tag of the current chunk, and the
// position.
struct CZStreamPlace {
    std::source_location source;  // of line 0 when the stream itself hasn't failed
    int chunk = 0;
    int64_t position = 0;
};

// Reads a stream. Subclasses provide the bytes: a block of memory, which the primitives read directly, or an
// open file.
class CZIStream : public CZPersistContext {
public:
    CZIStream();
    ~CZIStream() override;

    // kZDone, or kZBadStream once a read or seek has failed.
    int GetStatus() const { return m_failed ? kZBadStream : kZDone; }
    // Makes all further reads fail; for readers that find an impossible value.
    int Fail(std::source_location source = std::source_location::current());
    // The first failure; before there is one, the place that was reached.
    CZStreamPlace GetFailurePlace() const;

    int64_t Tell() const { return m_file ? m_fileNext : m_next - m_begin; }
    int Seek(int64_t position, std::source_location source = std::source_location::current());
    int64_t GetBytesLeft() const { return m_failed ? 0 : m_file ? m_fileSize - m_fileNext : m_end - m_next; }
    bool IsAtEnd() const { return GetBytesLeft() == 0; }

    // Reads an element count. Fails when it is negative, or when the rest of the stream is too short for that
    // many elements of the smallest size. CheckCount tests a count that was read in another way.
    int ReadCount(int smallestElementSize, int* count,
                  std::source_location source = std::source_location::current());
    int CheckCount(int64_t count, int smallestElementSize,
                   std::source_location source = std::source_location::current());

    // 8 bits.
    int ReadByte(uint8_t* value) { return ReadValue(value); }
    int ReadChar(char* value) { return ReadValue(value); }
    int ReadUChar(uint8_t* value) { return ReadValue(value); }
    int ReadBytes(void* bytes, int64_t count);

    // Up to eight bools of one byte, the first in bit 0.
    int ReadBool(bool* a) { return ReadBits(a); }
    int ReadBools2(bool* a, bool* b) { return ReadBits(a, b); }
    int ReadBools3(bool* a, bool* b, bool* c) { return ReadBits(a, b, c); }
    int ReadBools4(bool* a, bool* b, bool* c, bool* d) { return ReadBits(a, b, c, d); }
    int ReadBools5(bool* a, bool* b, bool* c, bool* d, bool* e) { return ReadBits(a, b, c, d, e); }
    int ReadBools6(bool* a, bool* b, bool* c, bool* d, bool* e, bool* f) {
        return ReadBits(a, b, c, d, e, f);
    }
    int ReadBools7(bool* a, bool* b, bool* c, bool* d, bool* e, bool* f, bool* g) {
        return ReadBits(a, b, c, d, e, f, g);
    }
    int ReadBools8(bool* a, bool* b, bool* c, bool* d, bool* e, bool* f, bool* g, bool* h) {
        return ReadBits(a, b, c, d, e, f, g, h);
    }

    // Calls setter(owner, index, flag) for each of count flags, which are packed eight to a byte.
    template <class TOwner, class TSetter>
    int ReadFlagArray(TOwner* owner, int count, TSetter setter);

    // 16 bits.
    int ReadShort(int16_t* value) { return ReadValue(value); }
    int ReadInt16(int16_t* value) { return ReadValue(value); }
    int ReadUShort(uint16_t* value) { return ReadValue(value); }
    int ReadUShortToInt(int* value) { return ReadLow(value, 2); }

    // Reads the given number of low bytes of an unsigned 32-bit value. If four bytes are available, all are
    // read and the rest is masked: assembling the value from single bytes takes several times as long.
    template <class T>
    int ReadLow(T* value, int size) {
        static_assert(sizeof(T) == 4);
        uint32_t low = 0;
        int status = kZDone;
        if (m_end - m_next >= 4) {
            memcpy(&low, m_next, 4);
            low &= ~0u >> (32 - 8 * size);
            m_next += size;
        } else {
            status = ReadBytes(&low, size);
        }
        memcpy(value, &low, 4);
        return status;
    }

    // 24 bits; neither form extends the sign.
    int ReadInt24(int* value) { return ReadLow(value, 3); }
    int ReadUInt24(unsigned* value) { return ReadLow(value, 3); }

    // 32 bits.
    int ReadInt(int* value) { return ReadValue(value); }
    int ReadLong(int* value) { return ReadValue(value); }
    int ReadUInt(unsigned* value) { return ReadValue(value); }
    int ReadULong(unsigned* value) { return ReadValue(value); }
    int ReadEntityAddr(int* address) { return ReadValue(address); }
    int ReadEntityAddr(unsigned* address) { return ReadValue(address); }
    template <class TEnum>
    int ReadEnum(TEnum* value) {
        static_assert(sizeof(TEnum) == 4);
        return ReadValue(value);
    }

    int ReadFloat(float* value) { return ReadValue(value); }
    int ReadFloats(float* values, int count) { return ReadBytes(values, int64_t(count) * 4); }

    // 64 bits.
    int ReadInt64(int64_t* value) { return ReadValue(value); }

    // A value with a known upper bound, stored in 1, 2 or 4 bytes. The bytes can hold larger values, so the
    // caller must check the range.
    template <class T>
    int ReadBoundedValue(unsigned max, T* value) {
        return ReadLow(value, max < 256 ? 1 : max < 65536 ? 2 : 4);
    }
    int ReadPackedUInt(unsigned* value);

    // Read an integer whose stored width depends on a code. Codes without a width return kZBadArguments or
    // kZUnknownCommand.
    int ReadWidthCodedInt(int code, int* value);
    int ReadWidthCodedUInt(int code, int* value);

    // Reads a NUL-terminated text; null when it is empty. The text is valid until the next read or the end of
    // the stream, so copy it at once. If the NUL is missing, neither result changes.
    int ReadString(const char** text, int* length = nullptr);

    // The tags and the length that enclose an entity's chunk.
    int ReadChunkBeginTag();
    int ReadChunkLength();
    int SkipToChunkEnd();
    int ReadChunkEndTag();

protected:
    // Both replace the previous input. The subclass keeps ownership of the memory.
    void SetMemory(const void* bytes, int64_t size);
    void SetFile(FILE* file);  // closed by this stream
    void CloseInput();

private:
    // The fast path: reads bytes in memory without a function call.
    template <class T>
    int ReadValue(T* value) {
        static_assert(std::is_trivially_copyable_v<T>);
        if (m_end - m_next < ptrdiff_t(sizeof(T))) return ReadSlowly(value, sizeof(T));
        memcpy(value, m_next, sizeof(T));
        m_next += sizeof(T);
        return kZDone;
    }

    template <class... TBools>
    int ReadBits(TBools*... flags) {
        uint8_t byte = 0;
        const int status = ReadValue(&byte);
        int bit = 0;
        ((*flags = (byte >> bit++) & 1), ...);
        return status;
    }

    int ReadSlowly(void* bytes, int64_t count);
    int ReadStringFromFile(const char** text, int* length);

    const uint8_t* m_begin = nullptr;
    const uint8_t* m_next = nullptr;
    const uint8_t* m_end = nullptr;
    bool m_failed = false;
    CZStreamPlace m_failurePlace;
    FILE* m_file = nullptr;
    int64_t m_fileNext = 0;
    int64_t m_fileSize = 0;
    std::string m_text;
    int64_t m_chunkStart = -1;
    int64_t m_chunkLength = -1;
};

// Writes a stream to a standard output stream, which a subclass provides.
class CZOStream : public CZPersistContext {
public:
    CZOStream();
    ~CZOStream() override;

    int GetStatus() const;  // kZDone or kZWriteFailed
    int64_t Tell();
    int Seek(int64_t position);

    int WriteByte(int value) { return WriteLow(unsigned(value), 1); }
    int WriteChar(int value) { return WriteLow(unsigned(value), 1); }
    int WriteUChar(int value) { return WriteLow(unsigned(value), 1); }
    int WriteBytes(const void* bytes, int64_t count);

    int WriteBool(bool a) { return WriteBits(a); }
    int WriteBools2(bool a, bool b) { return WriteBits(a, b); }
    int WriteBools3(bool a, bool b, bool c) { return WriteBits(a, b, c); }
    int WriteBools4(bool a, bool b, bool c, bool d) { return WriteBits(a, b, c, d); }
    int WriteBools5(bool a, bool b, bool c, bool d, bool e) { return WriteBits(a, b, c, d, e); }
    int WriteBools6(bool a, bool b, bool c, bool d, bool e, bool f) { return WriteBits(a, b, c, d, e, f); }
    int WriteBools7(bool a, bool b, bool c, bool d, bool e, bool f, bool g) {
        return WriteBits(a, b, c, d, e, f, g);
    }
    int WriteBools8(bool a, bool b, bool c, bool d, bool e, bool f, bool g, bool h) {
        return WriteBits(a, b, c, d, e, f, g, h);
    }

    // Packs the results of getter(owner, index) eight to a byte.
    template <class TOwner, class TGetter>
    int WriteFlagArray(TOwner* owner, int count, TGetter getter);

    int WriteShort(int value) { return WriteLow(unsigned(value), 2); }
    int WriteUShort(int value) { return WriteLow(unsigned(value), 2); }
    int WriteUShortFromInt(int value) { return WriteLow(unsigned(value), 2); }
    int WriteChunkTag(int tag) { return WriteLow(unsigned(tag), 2); }
    int WriteInt24(int value) { return WriteLow(unsigned(value), 3); }
    int WriteUInt24(unsigned value) { return WriteLow(value, 3); }
    int WriteInt(int value) { return WriteLow(unsigned(value), 4); }
    int WriteLong(int value) { return WriteLow(unsigned(value), 4); }
    int WriteUInt(unsigned value) { return WriteLow(value, 4); }
    int WriteULong(unsigned value) { return WriteLow(value, 4); }
    int WriteEnum(int value) { return WriteLow(unsigned(value), 4); }
    int WriteEntityAddr(unsigned address) { return WriteLow(address, 4); }
    int WriteFloat(float value) { return WriteBytes(&value, 4); }
    int WriteFloats(const float* values, int count) { return WriteBytes(values, int64_t(count) * 4); }
    int WriteInt64(int64_t value) { return WriteBytes(&value, 8); }

    int WriteBoundedValue(unsigned max, unsigned value) {
        return WriteLow(value, max < 256 ? 1 : max < 65536 ? 2 : 4);
    }
    int WritePackedUInt(unsigned value);  // below 2^30, otherwise kZFailed
    int WriteWidthCodedInt(int code, int value);
    int WriteWidthCodedUInt(int code, int value);
    int WriteString(const char* text);

    // Write at an earlier position and return to the present one.
    int WriteLongAt(int64_t position, int value) { return WriteBytesAt(position, &value, 4); }
    int WriteUIntAt(int64_t position, unsigned value) { return WriteBytesAt(position, &value, 4); }
    int WriteFloatAt(int64_t position, float value) { return WriteBytesAt(position, &value, 4); }
    int WriteBytesAt(int64_t position, const void* bytes, int64_t count);

    // Replaces the 4-byte placeholder at the position by the length of everything after it.
    int PatchLengthAt(int64_t position);

    // The same for the current chunk. Its start is the position after the placeholder, or -1 when chunks
    // don't store lengths.
    void SetChunkStart(int64_t position) { m_chunkStart = position; }
    int PatchChunkLength();

protected:
    void SetOutputStream(std::unique_ptr<std::ostream> stream);

private:
    int WriteLow(unsigned value, int size) { return WriteBytes(&value, size); }

    template <class... TBools>
    int WriteBits(TBools... flags) {
        unsigned byte = 0;
        int bit = 0;
        ((byte |= unsigned(flags) << bit++), ...);
        return WriteLow(byte, 1);
    }

    std::unique_ptr<std::ostream> m_stream;
    int64_t m_chunkStart = -1;
};

template <class TOwner, class TSetter>
int CZIStream::ReadFlagArray(TOwner* owner, int count, TSetter setter) {
    if (count == 0) return kZNothingToDo;
    if (count < 0 || (int64_t(count) + 7) / 8 > GetBytesLeft()) return Fail();
    for (int first = 0; first < count; first += 8) {
        uint8_t byte = 0;
        const int status = ReadByte(&byte);
        if (ZFailed(status)) return status;
        for (int bit = 0; bit < 8 && first + bit < count; ++bit)
            setter(owner, first + bit, bool((byte >> bit) & 1));
    }
    return kZDone;
}

template <class TOwner, class TGetter>
int CZOStream::WriteFlagArray(TOwner* owner, int count, TGetter getter) {
    if (count <= 0) return kZNothingToDo;
    for (int first = 0; first < count; first += 8) {
        int byte = 0;
        for (int bit = 0; bit < 8 && first + bit < count; ++bit)
            if (getter(owner, first + bit)) byte |= 1 << bit;
        const int status = WriteByte(byte);
        if (ZFailed(status)) return status;
    }
    return kZDone;
}
