/*
 * Collects what the base class writes in a string stream, and converts bytes to hexadecimal text
 * and back. For reading back, the input stream gets the bytes and the settings they were written
 * with.
 */
#include "support/memory_ostream.h"

#include <sstream>

MemoryOStream::MemoryOStream() {
    auto text = std::make_unique<std::ostringstream>(std::ios::binary);
    // Taken before the move, which leaves the unique pointer empty.
    m_text = text.get();
    SetOutputStream(std::move(text));
}

std::string MemoryOStream::GetBytes() const {
    return m_text->str();
}

std::string MemoryOStream::GetHex() const {
    return HexFromBytes(GetBytes());
}

void MemoryOStream::OpenInput(CZIMemoryStream* stream) const {
    const std::string bytes = GetBytes();
    stream->SetData(bytes.data(), int64_t(bytes.size()));
    stream->SetStreamVersion(&GetStreamVersion());
    stream->SetMode(GetMode());
    stream->SetPass(GetPass());
    stream->SetBannerForm(GetBannerForm());
}

std::string BytesFromHex(const char* hex) {
    std::string bytes;
    for (; *hex; ++hex) {
        if (*hex == ' ' || *hex == '\n') continue;
        // Both digits of a byte must be adjacent. The extra increment below skips the second one.
        bytes.push_back(char(std::stoi(std::string(hex, 2), nullptr, 16)));
        ++hex;
    }
    return bytes;
}

std::string HexFromBytes(const std::string& bytes) {
    std::string hex;
    for (unsigned char byte : bytes) {
        hex.push_back("0123456789abcdef"[byte >> 4]);
        hex.push_back("0123456789abcdef"[byte & 15]);
    }
    return hex;
}
