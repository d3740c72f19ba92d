// The text type of entities, parameters and streams. New code uses std::string for all other texts.
//
// A CZString owns a NUL-terminated block of bytes that grows by a fixed rule, and carries its own
// printf-like formatter. Texts are single-byte; letters, digits and white space are the ASCII ones.
// A string without a block reads as "".
#pragma once

#include <cstdarg>
#include <cstdio>

class CZIStream;
class CZOStream;
struct CZNameRecord;

class CZString {
public:
    CZString() = default;
    CZString(const char* text) { AssignCStr(text); }
    CZString(const char* text, int maxLength) { AssignBounded(text, maxLength); }
    CZString(const CZString& other) { AssignString(other); }
    CZString(CZString&& other) noexcept { Swap(&other); }
    CZString& operator=(const CZString& other) {
        AssignString(other);
        return *this;
    }
    CZString& operator=(CZString&& other) noexcept {
        Swap(&other);
        return *this;
    }
    ~CZString() { Free(); }

    // Reading.
    const char* c_str() const { return m_buffer ? m_buffer : ""; }
    int GetLength() const { return m_length; }
    int GetCapacity() const { return m_capacity; }
    bool HasText() const { return m_length != 0; }
    char CharAt(int position) const { return c_str()[position]; }

    // Storage. Clear keeps the block, Free releases it.
    void Clear();
    void Free();
    int GrowCapacity(int needed) const;
    void Reserve(int length);
    void Swap(CZString* other);

    // Assigning. A null text frees the block; parts of the string's own text are allowed.
    void Assign(const char* bytes, int length);
    bool AssignCStr(const char* text);
    void AssignBounded(const char* text, int maxLength);
    void AssignString(const CZString& other);
    // The bytes from start up to end; a negative end counts from the end of the text.
    void AssignSubstring(const char* text, int start, int end);
    // count bytes from start; a negative start counts from the end of the text.
    void SetMid(const char* text, int start, int count);
    // Into the system's code page; a character that it lacks becomes '?'. False for a null text.
    bool AssignWide(const char16_t* text);

    // Appending.
    int AppendBytes(const char* bytes, int length);
    int Append(const char* text);
    int AppendBounded(const char* text, int maxLength);
    int AppendString(const CZString& other);
    void AppendChar(char c);  // into a new block
    void AddChar(char c);     // in place while there is room

    // Searching. The returned pointers point into the string: Find returns null when nothing is found, but
    // the start when the string or the text is empty; ReverseFindChar returns the start when nothing is
    // found. The offsets are -1 when nothing is found.
    const char* Find(const char* text) const;
    const char* Find(const CZString& text) const { return Find(text.c_str()); }
    const char* ReverseFindChar(char c) const;
    int FindFrom(const char* text, int start) const;
    int ReverseFind(const char* text, int start) const;

    // Byte equality; a string without a block equals only a null text.
    bool EqualsText(const char* text) const;

    // Editing in place.
    void ReplaceChar(char from, char to);
    void ReplaceAll(const char* find, const char* replacement);
    void ToLower();
    void ToUpper();
    int TrimLeft();
    void TrimRight();
    int Trim();

    // The number at the start of the text: 0 or false when there is none.
    int ScanLong() const;
    unsigned ScanULong() const;
    float ScanFloat() const;
    bool ToLong(int* value) const;
    bool ToULong(unsigned* value) const;
    bool ToFloat(float* value) const;

    // Formatting. Integers are 32 bits wide, also with one 'l', and 64 bits with "ll". The string is emptied
    // first, so it can't be its own argument. When a piece can't be formatted, the result is false, and the
    // text up to there is kept.
    bool Printf(const char* format, ...);
    bool Printf(const CZString* format, ...);
    bool Format(const char* format, int formatLength, va_list arguments);

    // Reads one line of a file; it ends at LF, CR, CR LF or LF CR.
    void ReadLine(FILE* file, bool keepLineEnd);

    int Read(CZIStream& stream);
    int Write(CZOStream& stream) const;

    // The text as a path (core/paths.h has the functions on plain texts).
    const char* GetFileName() const;
    const char* GetExtension() const;  // including the '.'; the end of the text when there is none
    void JoinPath(const CZString& directory, const char* name, const char* extension);
    void SetPath(const CZString& other, bool directoryOnly);
    void SetPathTrimmed(const char* text, bool directoryOnly);
    bool FileExists() const;
    bool IsWritableFile() const;
    bool RemoveFile() const;
    bool IsSameFile(const CZString& other) const;
    FILE* Open(const char* mode) const;
    void ToNameRecord(CZNameRecord* record) const;
    void SetFromNameRecord(const CZNameRecord& record);

private:
    void Reallocate(int capacity);

    int m_capacity = 0;
    int m_length = 0;
    char* m_buffer = nullptr;
};

// Functions on plain texts. They accept null for a missing text, which sorts before all others.
int ZStrLen(const char* text);
int ZStrNLen(const char* text, int maxLength);
int ZCompareStrings(const char* a, const char* b);
int ZCompareStringsNoCase(const char* a, const char* b);
int ZStrNCmp(const char* a, const char* b, int length);
int ZStrNICmp(const char* a, const char* b, int length);
char* ZStrCopy(char* destination, const char* source);
void ZStrNCopy(char* destination, const char* source, int length);

// White space in ASCII.
constexpr bool ZIsSpace(char c) {
    return c == ' ' || (c >= '\t' && c <= '\r');
}

inline int ZMinInt(int a, int b) {
    return a < b ? a : b;
}
inline int ZMaxInt(int a, int b) {
    return a > b ? a : b;
}
inline void ZClampInt(int* value, int low, int high) {
    if (*value < low) *value = low;
    if (*value > high) *value = high;
}
