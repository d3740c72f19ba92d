/*
 * Implements the version tests and the primitives that read and write scene streams. Input is
 * either a block of memory, where m_next moves from m_begin to m_end, or a FILE, whose position is
 * counted in m_fileNext while the three pointers stay null. Null pointers leave no bytes for the
 * header's inline reads, so file input ends up in ReadSlowly. A failed stream takes the same way,
 * because Fail moves m_next to m_end. For a chunk, set the tags first, then read begin tag,
 * length, contents and end tag in this order.
 */
#include "core/persist_context.h"

#include <ostream>
#include <tuple>

#include "core/engine_string.h"

namespace {

// Negative for an older version, positive for a newer one; the revision is ignored.
int CompareVersions(const CZStreamVersion& version, int major, int minor, int build) {
    // Tuples compare from left to right, so 3.10.0 is newer than 3.9.5. The default version of
    // -1.-1.-1 is older than 0.0.0.
    const auto a = std::make_tuple(version.major, version.minor, version.build);
    const auto b = std::make_tuple(int16_t(major), int16_t(minor), int16_t(build));
    return a < b ? -1 : b < a ? 1 : 0;
}

}  // namespace

bool CZStreamVersion::IsNewerThan(int otherMajor, int otherMinor, int otherBuild, int otherRevision) const {
    const int order = CompareVersions(*this, otherMajor, otherMinor, otherBuild);
    // The revision decides only between equal versions; with an otherRevision of -1, these give
    // false.
    return order > 0 || (order == 0 && otherRevision != -1 && revision > int16_t(otherRevision));
}

bool ZIsVersionBefore(const CZStreamVersion& version, int major, int minor, int build) {
    return CompareVersions(version, major, minor, build) < 0;
}

bool CZPersistContext::IsVersionAtMost(int major, int minor, int build) const {
    return CompareVersions(GetVersion(), major, minor, build) <= 0;
}

bool CZPersistContext::IsVersionBefore(int major, int minor, int build) const {
    return CompareVersions(GetVersion(), major, minor, build) < 0;
}

bool CZPersistContext::IsVersionAtLeast(int major, int minor, int build) const {
    return CompareVersions(GetVersion(), major, minor, build) >= 0;
}

bool CZPersistContext::IsVersionAfter(int major, int minor, int build) const {
    return CompareVersions(GetVersion(), major, minor, build) > 0;
}

bool CZPersistContext::IsVersionEqual(int major, int minor, int build) const {
    return CompareVersions(GetVersion(), major, minor, build) == 0;
}

void CZPersistContext::SetStreamVersion(const CZStreamVersion* version) {
    m_streamVersion = version ? *version : CZStreamVersion{0, 0, 0, 0};
}

CZIStream::CZIStream() = default;
CZIStream::~CZIStream() {
    CloseInput();
}

void CZIStream::SetMemory(const void* bytes, int64_t size) {
    CloseInput();
    m_begin = m_next = static_cast<const uint8_t*>(bytes);
    // Null bytes or a size of 0 or less give an empty stream, in which the first read of a value
    // fails.
    m_end = m_begin + (bytes && size > 0 ? size : 0);
}

void CZIStream::SetFile(FILE* file) {
    CloseInput();
    m_file = file;
    if (!m_file) return;

    // Get the size once: every length in the stream is tested against it.
    if (fseek(m_file, 0, SEEK_END) == 0) m_fileSize = ftell(m_file);
    // ftell returns -1 on failure, which would otherwise count as a size. After Fail the file
    // stays open until CloseInput.
    if (m_fileSize < 0 || fseek(m_file, 0, SEEK_SET) != 0) Fail();
}

// This is also the only place that clears a failure, so a failed stream can be used again only
// with new input.
void CZIStream::CloseInput() {
    if (m_file) fclose(m_file);
    m_file = nullptr;
    m_fileNext = m_fileSize = 0;
    m_begin = m_next = m_end = nullptr;
    m_failed = false;
}

int CZIStream::Fail(std::source_location source) {
    // Record the place before m_next moves, since Tell() would then give the end of the memory.
    // Later failures don't replace the first one.
    if (!m_failed) m_failurePlace = {source, GetBeginTag(), Tell()};
    m_failed = true;
    m_next = m_end;
    return kZBadStream;
}

CZStreamPlace CZIStream::GetFailurePlace() const {
    return m_failed ? m_failurePlace : CZStreamPlace{{}, GetBeginTag(), Tell()};
}

int CZIStream::Seek(int64_t position, std::source_location source) {
    const int64_t size = m_file ? m_fileSize : m_end - m_begin;
    // A position equal to the size is valid and means the end. Seeking can't revive a failed
    // stream.
    if (m_failed || position < 0 || position > size) return Fail(source);
    if (!m_file) {
        m_next = m_begin + position;
        return kZDone;
    }
    m_fileNext = position;
    // The cast loses nothing: the position is at most m_fileSize, which ftell returned as a long.
    return fseek(m_file, long(position), SEEK_SET) == 0 ? int(kZDone) : Fail(source);
}

int CZIStream::CheckCount(int64_t count, int smallestElementSize, std::source_location source) {
    // Dividing the bytes left, instead of multiplying the count, can't overflow. With 10 bytes
    // left and elements of 4 bytes, 10 / 4 = 2, so a count of 3 fails.
    if (m_failed || count < 0 || count > GetBytesLeft() / (smallestElementSize > 0 ? smallestElementSize : 1))
        return Fail(source);
    return kZDone;
}

int CZIStream::ReadCount(int smallestElementSize, int* count, std::source_location source) {
    int status = ReadLong(count);
    if (!ZFailed(status)) status = CheckCount(*count, smallestElementSize, source);
    // A loop over the count then does nothing, even if the caller tests the status later.
    if (ZFailed(status)) *count = 0;
    return status;
}

int CZIStream::ReadBytes(void* bytes, int64_t count) {
    if (count < 0) return Fail();
    // The first test alone would let a count of 0 succeed on a failed stream, and would leave out
    // files.
    if (m_end - m_next < count || m_file || m_failed) return ReadSlowly(bytes, count);
    // memcpy must not get null pointers, even for 0 bytes, and m_next is null in an empty stream.
    if (count) memcpy(bytes, m_next, size_t(count));
    m_next += count;
    return kZDone;
}

// Handles all cases outside the fast path: files, and missing bytes.
int CZIStream::ReadSlowly(void* bytes, int64_t count) {
    if (m_file && !m_failed && count <= GetBytesLeft() &&
        fread(bytes, 1, size_t(count), m_file) == size_t(count)) {
        m_fileNext += count;
        return kZDone;
    }
    // This also overwrites what an incomplete fread has delivered, so the caller sees only zeros.
    if (count) memset(bytes, 0, size_t(count));
    return Fail();
}

int CZIStream::ReadPackedUInt(unsigned* value) {
    // The low two bits of the first byte give the number of further bytes.
    uint8_t bytes[4] = {};
    *value = 0;
    int status = ReadByte(bytes);
    // For the bytes 0x91 0x01, 0x91 & 3 = 1 asks for one more byte; 0x191 >> 2 then gives 100.
    // Bytes that aren't stored keep their initial 0.
    if (!ZFailed(status)) status = ReadBytes(bytes + 1, bytes[0] & 3);
    if (ZFailed(status)) return status;
    memcpy(value, bytes, 4);
    *value >>= 2;
    return status;
}

// Only code 2 extends the sign: the bytes FF FF give -1 with code 2, but 65535 with code 3. An
// unknown code reads nothing, leaves the value alone and doesn't make the stream fail.
int CZIStream::ReadWidthCodedInt(int code, int* value) {
    switch (code) {
        case 0:
        case 1:
            return ReadLow(value, 1);
        case 2: {
            int16_t narrow;
            const int status = ReadShort(&narrow);
            *value = narrow;
            return status;
        }
        case 3:
            return ReadLow(value, 2);
        case 5:
            return ReadLow(value, 3);
        case 6:
        case 7:
            return ReadLow(value, 4);
        default:
            return kZUnknownCommand;
    }
}

int CZIStream::ReadWidthCodedUInt(int code, int* value) {
    if (code < 0 || code > 7) return kZUnknownCommand;
    // The odd codes are the unsigned ones, and none of them extends the sign in ReadWidthCodedInt.
    return code & 1 ? ReadWidthCodedInt(code, value) : int(kZBadArguments);
}

int CZIStream::ReadString(const char** text, int* length) {
    if (m_file) return ReadStringFromFile(text, length);

    // Texts in memory are already NUL-terminated, so use them in place.
    const int64_t left = m_end - m_next;
    const void* end = left ? memchr(m_next, 0, size_t(left)) : nullptr;
    if (!end) return Fail();
    const int found = int(static_cast<const uint8_t*>(end) - m_next);
    *text = found ? reinterpret_cast<const char*>(m_next) : nullptr;
    if (length) *length = found;
    // Skip the NUL too, which the length leaves out: "ab" has length 2 but takes 3 bytes.
    m_next += found + 1;
    return kZDone;
}

int CZIStream::ReadStringFromFile(const char** text, int* length) {
    // getc knows nothing of m_failed and would go on reading the file.
    if (m_failed) return kZBadStream;
    m_text.clear();
    int c;
    while ((c = getc(m_file)) != EOF && c != 0) m_text.push_back(char(c));
    // Count the characters before testing for the end, so that Fail records the position really
    // reached.
    m_fileNext += int64_t(m_text.size());
    if (c == EOF) return Fail();

    ++m_fileNext;
    *text = m_text.empty() ? nullptr : m_text.c_str();
    if (length) *length = int(m_text.size());
    return kZDone;
}

int CZIStream::ReadChunkBeginTag() {
    int tag = 0;
    const int status = ReadUShortToInt(&tag);
    if (ZFailed(status)) return status;
    // A wrong tag is reported without Fail: its two bytes are consumed, but the stream remains
    // readable.
    return tag == GetBeginTag() ? status : int(kZBadStream);
}

int CZIStream::ReadChunkLength() {
    // With -1 in both, SkipToChunkEnd returns kZFailed when chunks have no lengths or the length
    // couldn't be read.
    m_chunkStart = m_chunkLength = -1;
    if (!HasChunkLengths()) return kZDone;
    int length = 0;
    const int status = ReadLong(&length);
    if (ZFailed(status)) return status;
    // The length counts from the byte after its own field.
    m_chunkStart = Tell();
    m_chunkLength = length;
    return status;
}

int CZIStream::SkipToChunkEnd() {
    if (m_chunkStart < 0 || m_chunkLength < 0) return kZFailed;

    // The end must be ahead; otherwise the reader has read too much.
    const int64_t end = m_chunkStart + m_chunkLength;
    // With start 100 and length 20 the end is 120: a reader at 110 skips 10 bytes, one at 125
    // fails.
    return Tell() > end ? Fail() : Seek(end);
}

int CZIStream::ReadChunkEndTag() {
    int tag = 0;
    const int status = ReadUShortToInt(&tag);
    // After a wrong tag the chunk's tags stay set, so GetFailurePlace still names this chunk.
    if (!ZFailed(status) && tag != GetEndTag()) return kZBadStream;
    SetChunkTags(0, 0);
    return status;
}

CZOStream::CZOStream() = default;
CZOStream::~CZOStream() = default;

void CZOStream::SetOutputStream(std::unique_ptr<std::ostream> stream) {
    m_stream = std::move(stream);
}

int CZOStream::GetStatus() const {
    // A standard stream keeps its failure until it is cleared, which nothing here does, so a late
    // test also covers earlier writes.
    return m_stream && m_stream->fail() ? kZWriteFailed : kZDone;
}

int64_t CZOStream::Tell() {
    return m_stream ? int64_t(m_stream->tellp()) : -1;
}

int CZOStream::Seek(int64_t position) {
    if (!m_stream) return kZWriteFailed;
    m_stream->seekp(position);
    return GetStatus();
}

int CZOStream::WriteBytes(const void* bytes, int64_t count) {
    if (!m_stream || count < 0) return kZWriteFailed;
    m_stream->write(static_cast<const char*>(bytes), count);
    return GetStatus();
}

int CZOStream::WritePackedUInt(unsigned value) {
    if (value >= 1u << 30) return kZFailed;
    // Two bits hold the size, which leaves 6, 14, 22 or 30 for the value. 100 needs two bytes: 100
    // << 2 | 1 = 0x191.
    const unsigned size = value < 0x40 ? 1 : value <= 0x3FFF ? 2 : value <= 0x3FFFFF ? 3 : 4;
    return WriteLow(value << 2 | (size - 1), int(size));
}

int CZOStream::WriteWidthCodedInt(int code, int value) {
    // The widths must match the cases of ReadWidthCodedInt; 0 marks a code without a width.
    constexpr int kBytes[8] = {1, 1, 2, 2, 0, 3, 4, 4};
    if (code < 0 || code > 7 || !kBytes[code]) return kZUnknownCommand;
    return WriteLow(unsigned(value), kBytes[code]);
}

int CZOStream::WriteWidthCodedUInt(int code, int value) {
    if (code < 0 || code > 7) return kZUnknownCommand;
    return code & 1 ? WriteWidthCodedInt(code, value) : int(kZBadArguments);
}

int CZOStream::WriteString(const char* text) {
    // Null and empty texts are both written as a single 0, which ReadString returns as null.
    return text ? WriteBytes(text, int64_t(strlen(text)) + 1) : WriteByte(0);
}

int CZOStream::WriteBytesAt(int64_t position, const void* bytes, int64_t count) {
    // Return to the present position even when the write fails, and return the first failure.
    const int64_t present = Tell();
    int status = Seek(position);
    if (!ZFailed(status)) status = WriteBytes(bytes, count);
    const int returned = Seek(present);
    return ZFailed(status) ? status : returned;
}

int CZOStream::PatchLengthAt(int64_t position) {
    // The 4 is the size of the placeholder itself: at position 96, with the stream now at 120, the
    // length is 20.
    return WriteLongAt(position, int(Tell() - position - 4));
}

int CZOStream::PatchChunkLength() {
    // Call this only when a chunk start has been set, as the placeholder is found from it.
    return PatchLengthAt(m_chunkStart - 4);
}
