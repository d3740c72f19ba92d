// Creates GIF files for tests. Pixels are stored without compression, or as codes that the test gives.
#pragma once

#include <cstdint>
#include <string>
#include <vector>

struct GifFrame {
    int width = 1;
    int height = 1;
    std::vector<uint8_t> indices = {};  // row by row, as stored
    int delay = -1;                     // in 1/100 s; -1 omits the control block
    std::vector<uint8_t> palette = {};  // a local palette: red, green, blue
    bool interlaced = false;
    std::string data = {};  // replaces the indices: code size and codes, without sub-blocks
};

// Packs codes, beginning with the lowest bit.
class GifBits {
public:
    void Add(int code, int width) {
        m_bits |= uint32_t(code) << m_count;
        for (m_count += width; m_count >= 8; m_count -= 8, m_bits >>= 8) m_bytes += char(m_bits);
    }
    std::string Finish() {
        if (m_count > 0) m_bytes += char(m_bits);
        return m_bytes;
    }

private:
    std::string m_bytes;
    uint32_t m_bits = 0;
    int m_count = 0;
};

// Writes each pixel as a separate code. Regular clear codes keep the table so small that the code width never
// changes.
inline std::string PackGifPixels(const std::vector<uint8_t>& indices, int codeSize = 7) {
    GifBits bits;
    const int clear = 1 << codeSize;
    for (size_t i = 0; i < indices.size(); ++i) {
        if (i % 100 == 0) bits.Add(clear, codeSize + 1);
        bits.Add(indices[i], codeSize + 1);
    }
    bits.Add(clear + 1, codeSize + 1);
    return char(codeSize) + bits.Finish();
}

inline std::string MakeGif(int width, int height, const std::vector<GifFrame>& frames,
                           const std::vector<uint8_t>& palette = {255, 0, 0, 0, 255, 0, 0, 0, 255, 255, 255,
                                                                  255}) {
    const auto word = [](int value) { return std::string{char(value), char(value >> 8)}; };
    const auto tableBits = [](const std::vector<uint8_t>& colors) {
        int bits = 0;
        while ((size_t(2) << bits) * 3 < colors.size()) ++bits;
        return bits;
    };
    const auto bytes = [](const std::vector<uint8_t>& values) {
        return std::string(values.begin(), values.end());
    };

    std::string file = "GIF89a" + word(width) + word(height);
    file += char(palette.empty() ? 0 : 0x80 | tableBits(palette));
    file += std::string(2, '\0') + bytes(palette);
    for (const GifFrame& frame : frames) {
        if (frame.delay >= 0)
            file += std::string("\x21\xF9\x04\x00", 4) + word(frame.delay) + std::string(2, '\0');
        file += "," + std::string(4, '\0') + word(frame.width) + word(frame.height);
        file += char((frame.palette.empty() ? 0 : 0x80 | tableBits(frame.palette)) |
                     (frame.interlaced ? 0x40 : 0));
        file += bytes(frame.palette);
        const std::string data = frame.data.empty() ? PackGifPixels(frame.indices) : frame.data;
        file += data[0];
        for (size_t next = 1; next < data.size(); next += 255) {
            const std::string piece = data.substr(next, 255);
            file += char(piece.size()) + piece;
        }
        file += '\0';
    }
    return file + ";";
}
