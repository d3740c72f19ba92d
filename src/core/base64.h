// Base64, the form in which rendered images are passed to the page.
#pragma once

#include <cstdint>
#include <memory>

// Owns the results of the codec: the last text and the last bytes.
class CZByteBuffer {
public:
    void SetText(std::unique_ptr<char[]> text) { m_text = std::move(text); }
    void SetBytes(std::unique_ptr<uint8_t[]> bytes) { m_bytes = std::move(bytes); }

private:
    std::unique_ptr<char[]> m_text;
    std::unique_ptr<uint8_t[]> m_bytes;
};

// Adds a line break after every 76 characters of complete groups. The length includes the line breaks, but
// not the terminator.
int ZBase64Encode(CZByteBuffer* holder, const void* bytes, int count, const char** text, int* length);

// Skips line breaks and stops at the first '='. For any other invalid character, returns kZFailed without a
// result.
int ZBase64Decode(CZByteBuffer* holder, const char* text, int length, const uint8_t** bytes, int* count);
