// Creates a WAV file with the given number of bytes of samples. One second in the default format has 176400
// bytes.
#pragma once

#include <cstdint>
#include <string>

struct WaveOptions {
    int format = 1;
    int channels = 2;
    int rate = 44100;
    int bits = 16;
    int blockAlign = 4;
    uint32_t claimedSize = 0;  // replaces the real size in the file
};

inline std::string MakeWave(size_t dataSize, const WaveOptions& options = {}) {
    const auto word = [](int value) { return std::string{char(value), char(value >> 8)}; };
    const auto dword = [&](uint32_t value) { return word(int(value & 0xFFFF)) + word(int(value >> 16)); };
    std::string data(dataSize, '\0');
    for (size_t i = 0; i < dataSize; ++i) data[i] = char(i * 3);
    const std::string format = word(options.format) + word(options.channels) + dword(uint32_t(options.rate)) +
                               dword(uint32_t(options.rate * options.blockAlign)) + word(options.blockAlign) +
                               word(options.bits);
    // Put the samples before the format, which is valid, too.
    const std::string chunks = "LIST" + dword(5) + "INFOx" + std::string(1, '\0') + "data" +
                               dword(options.claimedSize ? options.claimedSize : uint32_t(dataSize)) + data +
                               std::string(dataSize & 1, '\0') + "fmt " + dword(uint32_t(format.size())) +
                               format;
    return "RIFF" + dword(uint32_t(chunks.size() + 4)) + "WAVE" + chunks;
}
