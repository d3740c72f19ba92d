/*
 * Edits, searches and compares byte texts whose length and capacity are stored beside the block. A
 * non-null m_buffer holds at least m_length + 1 bytes with a NUL at m_length; a null one goes with
 * zero length and capacity. The variants of assigning and appending reduce their arguments to a
 * pointer and a byte count, then end in Assign, AppendBytes or, for an empty part, Clear. Blocks
 * grow by the rule in GrowCapacity. AssignWide and ReplaceAll build a second string and swap it
 * in, so the old text stays readable until the new one is complete.
 */
#include "core/engine_string.h"

#include <climits>
#include <cstring>
#include <string>
#include <string_view>
#include <utility>

#include "core/aligned_block.h"
#include "core/number_text.h"
#include "core/persist_context.h"
#include "platform/text.h"

namespace {

// ASCII letters only; bytes of 128 and above stay.
char Lower(char c) {
    return c >= 'A' && c <= 'Z' ? char(c + ('a' - 'A')) : c;
}
char Upper(char c) {
    return c >= 'a' && c <= 'z' ? char(c - ('a' - 'A')) : c;
}

}  // namespace

void CZString::Clear() {
    if (m_buffer) m_buffer[0] = 0;
    m_length = 0;
}

void CZString::Free() {
    ZFree(m_buffer);
    m_buffer = nullptr;
    m_capacity = m_length = 0;
}

// Grows by at least 32 bytes, so that short additions don't each reallocate. From capacity 32, a
// need of 33 gives 64 and a need of 100 gives exactly 100. needed includes the NUL; near INT_MAX
// the result is capped instead of overflowing.
int CZString::GrowCapacity(int needed) const {
    if (m_capacity >= needed) return m_capacity;
    return m_capacity > INT_MAX - 32 ? INT_MAX : ZMaxInt(m_capacity + 32, needed);
}

// Moves the text to a block of another size.
void CZString::Reallocate(int capacity) {
    m_buffer = static_cast<char*>(ZReallocate(m_buffer, size_t(capacity)));
    m_capacity = capacity;
    // A string that had no block has no terminator yet; this makes it read as "" after a mere
    // Reserve. capacity must exceed m_length.
    m_buffer[m_length] = 0;
}

void CZString::Reserve(int length) {
    const int capacity = GrowCapacity(length + 1);
    if (capacity > m_capacity) Reallocate(capacity);
}

void CZString::Swap(CZString* other) {
    std::swap(m_capacity, other->m_capacity);
    std::swap(m_length, other->m_length);
    std::swap(m_buffer, other->m_buffer);
}

void CZString::Assign(const char* bytes, int length) {
    if (!bytes) return Free();
    length = ZMaxInt(length, 0);

    // The source may be part of this string, so free the old block last.
    char* old = nullptr;
    const int capacity = GrowCapacity(length + 1);
    if (capacity > m_capacity) {
        old = m_buffer;
        m_buffer = static_cast<char*>(ZAllocate(size_t(capacity)));
        m_capacity = capacity;
    }
    // The bytes may end early at a NUL, but the length stays as requested: "ab" with length 5
    // copies 2 bytes and zeroes 4, the last being the terminator.
    const int copied = ZStrNLen(bytes, length);
    // The ranges may overlap when the source lies in this string and the block was kept, hence
    // memmove.
    memmove(m_buffer, bytes, size_t(copied));
    memset(m_buffer + copied, 0, size_t(length - copied) + 1);
    m_length = length;
    ZFree(old);
}

bool CZString::AssignCStr(const char* text) {
    Assign(text, ZStrLen(text));
    return true;
}

void CZString::AssignBounded(const char* text, int maxLength) {
    Assign(text, ZStrNLen(text, maxLength));
}

void CZString::AssignString(const CZString& other) {
    if (this != &other) Assign(other.m_buffer, other.m_length);
}

// Cuts the range to the text: "abcdef" with 1 and -1 has its end at 5 and gives "bcde". An empty
// range, and so also a null text, keeps the block, whereas Assign frees it for null.
void CZString::AssignSubstring(const char* text, int start, int end) {
    const int length = ZStrLen(text);
    if (end < 0) end += length;
    end = ZMinInt(end, length);
    start = ZMaxInt(start, 0);
    if (start < end)
        Assign(text + start, end - start);
    else
        Clear();
}

void CZString::SetMid(const char* text, int start, int count) {
    const int length = ZStrLen(text);
    // A start before the beginning becomes 0. For "abcdef", start -2 and count 5 become 4 and 2,
    // which gives "ef".
    if (start < 0) start = ZMaxInt(start + length, 0);
    start = ZMinInt(start, length);
    count = ZMinInt(count, length - start);
    if (count > 0)
        Assign(text + start, count);
    else
        Clear();
}

bool CZString::AssignWide(const char16_t* text) {
    if (!text) return false;
    const int length = int(std::char_traits<char16_t>::length(text));
    CZString converted;
    converted.Reserve(length);
    // Demands exactly one byte for each 16-bit unit. On any other result only the local string is
    // dropped, and this one keeps its old text.
    if (length && WideCharToMultiByte(CP_ACP, text, length, converted.m_buffer, length) != length)
        return false;
    converted.m_buffer[length] = 0;
    converted.m_length = length;
    Swap(&converted);
    return true;
}

// Returns the new length, but 0 when there is nothing to append, even if the string has text.
int CZString::AppendBytes(const char* bytes, int length) {
    if (!bytes || length <= 0) return 0;
    // A text that is too long for any string is treated like a lack of memory.
    if (length >= INT_MAX - m_length) ZFree(ZAllocate(size_t(PTRDIFF_MAX)));

    // If the bytes are part of this string, they move with its block when it grows.
    const ptrdiff_t own =
        m_buffer && bytes >= m_buffer && bytes <= m_buffer + m_length ? bytes - m_buffer : -1;
    Reserve(m_length + length);
    // Reserve may have moved the block, so the source pointer is rebuilt from its offset.
    if (own >= 0) bytes = m_buffer + own;
    memmove(m_buffer + m_length, bytes, size_t(length));
    m_length += length;
    m_buffer[m_length] = 0;
    return m_length;
}

int CZString::Append(const char* text) {
    return AppendBytes(text, ZStrLen(text));
}

int CZString::AppendBounded(const char* text, int maxLength) {
    return AppendBytes(text, ZStrNLen(text, maxLength));
}

int CZString::AppendString(const CZString& other) {
    return AppendBytes(other.m_buffer, other.m_length);
}

void CZString::AppendChar(char c) {
    // Asks for two bytes beyond the text, the character and its NUL. AddChar relies on this: it
    // would otherwise find no room and call back here without end.
    Reallocate(GrowCapacity(m_length + 2));
    AddChar(c);
}

void CZString::AddChar(char c) {
    if (m_length + 1 >= m_capacity) return AppendChar(c);
    m_buffer[m_length] = c;
    // A NUL character only overwrites the terminator; the length doesn't count it.
    if (c) m_buffer[++m_length] = 0;
}

const char* CZString::Find(const char* text) const {
    if (!HasText() || !text || !*text) return c_str();
    return strstr(m_buffer, text);
}

const char* CZString::ReverseFindChar(char c) const {
    for (int i = m_length - 1; i >= 0; --i)
        if (m_buffer[i] == c) return m_buffer + i;
    return c_str();
}

int CZString::FindFrom(const char* text, int start) const {
    // The clamp keeps the search inside the block; an empty text is found at the clamped start.
    ZClampInt(&start, 0, m_length);
    if (!HasText()) return text && *text ? -1 : start;
    if (!text || !*text) return start;
    const char* found = strstr(m_buffer + start, text);
    return found ? int(found - m_buffer) : -1;
}

int CZString::ReverseFind(const char* text, int start) const {
    ZClampInt(&start, 0, m_length);
    if (!text || !*text) return start;
    const int length = ZStrLen(text);
    // start is the last place where a match may begin, not where it ends. In "abcabc", "bc" from 6
    // begins at 4 and matches there. A text longer than the string gives a negative i, so memcmp
    // never reads past the end.
    for (int i = ZMinInt(start, m_length - length); i >= 0; --i)
        if (memcmp(m_buffer + i, text, size_t(length)) == 0) return i;
    return -1;
}

bool CZString::EqualsText(const char* text) const {
    if (m_buffer == text) return true;
    return m_buffer && text && strcmp(m_buffer, text) == 0;
}

void CZString::ReplaceChar(char from, char to) {
    for (int i = 0; i < m_length; ++i)
        if (m_buffer[i] == from) m_buffer[i] = to;
}

void CZString::ReplaceAll(const char* find, const char* replacement) {
    if (!find || !*find || !HasText() || find == replacement) return;
    const std::string_view text(m_buffer, size_t(m_length)), old(find), with(replacement ? replacement : "");
    size_t count = 0;
    // Matches are counted from left to right without overlap, just as the loop below replaces
    // them: "aaa" with "aa" replaced by "b" becomes "ba".
    for (size_t at = text.find(old); at != text.npos; at = text.find(old, at + old.size())) ++count;
    if (count == 0) return;

    // Build the new text beside the old one: both arguments may be parts of it.
    CZString result;
    // Reserves the final size at once. Replacing "-" by "--" in "a-b-c" needs 5 - 2 + 4 = 7 bytes.
    result.Reserve(int(text.size() - count * old.size() + count * with.size()));
    size_t rest = 0;
    for (size_t at = text.find(old); at != text.npos; at = text.find(old, rest)) {
        result.AppendBytes(text.data() + rest, int(at - rest));
        result.AppendBytes(with.data(), int(with.size()));
        // Continues after the old match in the old text, so a replacement that contains the
        // searched text isn't replaced again.
        rest = at + old.size();
    }
    result.Append(text.data() + rest);
    Swap(&result);
}

void CZString::ToLower() {
    for (int i = 0; i < m_length; ++i) m_buffer[i] = Lower(m_buffer[i]);
}

void CZString::ToUpper() {
    for (int i = 0; i < m_length; ++i) m_buffer[i] = Upper(m_buffer[i]);
}

int CZString::TrimLeft() {
    int start = 0;
    while (start < m_length && ZIsSpace(m_buffer[start])) ++start;
    if (start) {
        m_length -= start;
        // One byte more than the length, to bring the NUL along.
        memmove(m_buffer, m_buffer + start, size_t(m_length) + 1);
    }
    return m_length;
}

void CZString::TrimRight() {
    if (!m_buffer) return;
    while (m_length && ZIsSpace(m_buffer[m_length - 1])) --m_length;
    m_buffer[m_length] = 0;
}

int CZString::Trim() {
    // Trimming the right end first leaves fewer bytes for TrimLeft to move.
    TrimRight();
    return TrimLeft();
}

bool CZString::ToLong(int* value) const {
    return ZScanLongs(c_str(), value, 1) == 1;
}

bool CZString::ToULong(unsigned* value) const {
    return ZScanULong(c_str(), value);
}

bool CZString::ToFloat(float* value) const {
    return ZScanFloats(c_str(), value, 1) == 1;
}

int CZString::ScanLong() const {
    int value = 0;
    return ToLong(&value) ? value : 0;
}

unsigned CZString::ScanULong() const {
    unsigned value = 0;
    return ToULong(&value) ? value : 0;
}

float CZString::ScanFloat() const {
    float value = 0;
    return ToFloat(&value) ? value : 0;
}

void CZString::ReadLine(FILE* file, bool keepLineEnd) {
    Clear();
    if (!file) return;

    // Gather the line in pieces, so that the string grows in large steps.
    char piece[1024];
    // c is an int, so that EOF differs from a byte of 255.
    int length = 0, c;
    while ((c = getc(file)) != EOF && c != '\n' && c != '\r') {
        piece[length++] = char(c);
        // Flushing at 1022 leaves at most 1021 bytes after the loop, so both bytes of a line end
        // still fit.
        if (length == int(sizeof(piece)) - 2) {
            AppendBytes(piece, length);
            length = 0;
        }
    }

    // CR LF and LF CR are one line end.
    if (c != EOF) {
        // Looks one byte ahead. Only a different line-end byte belongs to the pair; an equal one
        // goes back to the file, so "a\n\nb" reads as "a", "" and "b".
        const int next = getc(file);
        const bool pair = (next == '\n' || next == '\r') && next != c;
        if (!pair && next != EOF) ungetc(next, file);
        if (keepLineEnd) {
            piece[length++] = char(c);
            if (pair) piece[length++] = char(next);
        }
    }
    AppendBytes(piece, length);
}

int CZString::Read(CZIStream& stream) {
    const char* text = nullptr;
    int length = 0;
    const int status = stream.ReadString(&text, &length);
    // After a failed read the string keeps its old text.
    if (!ZFailed(status)) Assign(text, length);
    return status;
}

int CZString::Write(CZOStream& stream) const {
    return stream.WriteString(c_str());
}

int ZStrLen(const char* text) {
    return text ? int(strlen(text)) : 0;
}

int ZStrNLen(const char* text, int maxLength) {
    return text && maxLength > 0 ? int(strnlen(text, size_t(maxLength))) : 0;
}

namespace {

// Compares at most length bytes, as unsigned ones.
template <class TFold>
int CompareTexts(const char* a, const char* b, int length, const TFold& fold) {
    // Equal pointers and a length of zero count as equal before the null checks, so two nulls
    // match.
    if (a == b || length <= 0) return 0;
    if (!a) return -1;
    if (!b) return 1;
    for (; length; ++a, ++b, --length) {
        const unsigned char x = static_cast<unsigned char>(fold(*a)),
                            y = static_cast<unsigned char>(fold(*b));
        // Unsigned order puts bytes of 128 and above after ASCII: 233 sorts after 'z', which is
        // 122.
        if (x != y) return x < y ? -1 : 1;
        if (!x) break;
    }
    return 0;
}

char Same(char c) {
    return c;
}

}  // namespace

int ZCompareStrings(const char* a, const char* b) {
    if (a == b) return 0;
    if (!a) return -1;
    if (!b) return 1;
    const int order = strcmp(a, b);
    return order < 0 ? -1 : order > 0 ? 1 : 0;
}

int ZCompareStringsNoCase(const char* a, const char* b) {
    // INT_MAX stands for no limit; the comparison ends at the first difference or NUL.
    return CompareTexts(a, b, INT_MAX, Lower);
}

int ZStrNCmp(const char* a, const char* b, int length) {
    return CompareTexts(a, b, length, Same);
}

int ZStrNICmp(const char* a, const char* b, int length) {
    return CompareTexts(a, b, length, Lower);
}

char* ZStrCopy(char* destination, const char* source) {
    // destination must have room for the whole source and its NUL; a null source writes "".
    if (destination) strcpy(destination, source ? source : "");
    return destination;
}

// Fills exactly length bytes, padding with zeros. A source of length or more bytes leaves no NUL:
// "abcd" with 4 is unterminated, with 6 it gets two zeros.
void ZStrNCopy(char* destination, const char* source, int length) {
    if (!destination || length <= 0) return;
    const int copied = ZStrNLen(source, length);
    if (copied) memcpy(destination, source, size_t(copied));
    memset(destination + copied, 0, size_t(length - copied));
}
