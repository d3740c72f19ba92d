// A stream that writes into memory, for tests that compare a record's bytes or read it back.
#pragma once

#include <iosfwd>
#include <string>

#include "core/byte_streams.h"

class MemoryOStream : public CZOStream {
public:
    MemoryOStream();

    std::string GetBytes() const;
    // Two digits a byte, without blanks: easy to compare with a text in the test.
    std::string GetHex() const;

    // Opens what was written for reading, with this stream's version, mode and pass.
    void OpenInput(CZIMemoryStream* stream) const;

private:
    std::ostringstream* m_text;  // the stream that the base owns
};

// "07 0000 803f" as the bytes that it names; blanks between them are ignored.
std::string BytesFromHex(const char* hex);
std::string HexFromBytes(const std::string& bytes);
