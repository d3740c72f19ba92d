// A stream that writes into memory, for tests that compare a record's bytes or read it back.
#pragma once

#include <iosfwd>
#include <string>

#include "core/byte_streams.h"

class MemoryOStream : public CZOStream {
public:
    MemoryOStream();

    std::string GetBytes() const;
    // Two digits per byte, without blanks.
    std::string GetHex() const;

    // Opens the written bytes for reading, with this stream's version, mode and pass.
    void OpenInput(CZIMemoryStream* stream) const;

private:
    std::ostringstream* m_text;  // the stream that the base owns
};

// Converts a text like "07 0000 803f" to bytes. Blanks and line ends are ignored.
std::string BytesFromHex(const char* hex);
std::string HexFromBytes(const std::string& bytes);
