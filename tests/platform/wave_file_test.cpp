/*
 * Checks the reading of RIFF files through the mmio functions, from memory and from disk. Chunk
 * builds the bytes of a file, with nested calls for nested chunks, and ReadChunk finds a chunk,
 * reads it and moves past it. Searches go forward from the current position, so the order of the
 * reads matters.
 */
#include "platform/wave_file.h"

#include <cstring>
#include <filesystem>
#include <fstream>
#include <gtest/gtest.h>
#include <string>
#include <unistd.h>

static std::string Chunk(const char* name, const std::string& data, int64_t sizeChange = 0) {
    // The stored size leaves out the padding byte. The change makes it lie without touching the
    // data, and 64 bits hold the sum without overflow.
    DWORD size = DWORD(int64_t(data.size()) + sizeChange);
    std::string bytes(name, 4);
    bytes.append(reinterpret_cast<const char*>(&size), 4);
    bytes += data;
    if (data.size() & 1) bytes += '\0';
    return bytes;
}

static std::string ReadChunk(HMMIO file, const char* name, const MMCKINFO& parent) {
    MMCKINFO chunk = {};
    chunk.ckid = mmioFOURCC(name[0], name[1], name[2], name[3]);
    if (mmioDescend(file, &chunk, &parent, MMIO_FINDCHUNK) != MMSYSERR_NOERROR) return "(none)";
    std::string data(chunk.cksize, '.');
    data.resize(size_t(mmioRead(file, data.data(), LONG(data.size()))));
    // Leaving the chunk also skips its padding, so the next search starts at a chunk header.
    EXPECT_EQ(mmioAscend(file, &chunk), MMSYSERR_NOERROR);
    return data;
}

TEST(WaveFile, FindsChunksBehindPadding) {
    // JUNK takes 8 + 1 + 1 = 10 bytes, so the RIFF header stands at 10 and its type at 18. The
    // inner chunks start at 22, 34 and 46. The parent ends at 18 + 40 = 58, where "late" begins.
    const std::string bytes =
        Chunk("JUNK", "x") +
        Chunk("RIFF", "WAVE" + Chunk("fmt ", "odd") + Chunk("LIST", "INFO") + Chunk("data", "abcd")) +
        Chunk("late", "z");
    const auto path = std::filesystem::temp_directory_path() / ("wave_file_test." + std::to_string(getpid()));
    std::ofstream(path, std::ios::binary) << bytes;

    for (HMMIO file : {mmioOpen(bytes.data(), DWORD(bytes.size())), mmioOpen(path.c_str())}) {
        ASSERT_TRUE(file);
        MMCKINFO riff = {};
        riff.fccType = mmioFOURCC('A', 'V', 'I', ' ');
        // The failed search must not use up the file, because the next one starts without a seek
        // and still has to find the chunk.
        EXPECT_EQ(mmioDescend(file, &riff, nullptr, MMIO_FINDRIFF), MMIOERR_CHUNKNOTFOUND);
        riff.fccType = mmioFOURCC('W', 'A', 'V', 'E');
        ASSERT_EQ(mmioDescend(file, &riff, nullptr, MMIO_FINDRIFF), MMSYSERR_NOERROR);
        EXPECT_EQ(riff.dwDataOffset, 18u);

        EXPECT_EQ(ReadChunk(file, "fmt ", riff), "odd");
        EXPECT_EQ(ReadChunk(file, "data", riff), "abcd");
        EXPECT_EQ(ReadChunk(file, "late", riff), "(none)") << "it stands outside of the parent";
        // Goes back to the first inner chunk, 4 bytes behind the start of the type.
        EXPECT_EQ(mmioSeek(file, LONG(riff.dwDataOffset) + 4, SEEK_SET), 22);
        EXPECT_EQ(ReadChunk(file, "data", riff), "abcd");
        EXPECT_EQ(mmioSeek(file, 1, SEEK_END), -1);
        mmioClose(file);
    }
    std::filesystem::remove(path);
    EXPECT_FALSE(mmioOpen(path.c_str()));
}

TEST(WaveFile, LengthsThatLieReadShort) {
    // The inner chunk claims 0x7FFFFFF4 bytes and the outer one 0x80000000, which no longer fits
    // into a signed 32-bit number.
    const std::string bytes = Chunk("RIFF", "WAVE" + Chunk("data", "abcd", 0x7FFFFFF0), 0x7FFFFFF0);
    HMMIO file = mmioOpen(bytes.data(), DWORD(bytes.size()));
    MMCKINFO riff = {}, data = {};
    ASSERT_EQ(mmioDescend(file, &riff, nullptr, 0), MMSYSERR_NOERROR);
    ASSERT_EQ(mmioDescend(file, &data, &riff, 0), MMSYSERR_NOERROR);
    char out[100];
    EXPECT_EQ(mmioRead(file, out, sizeof out), 4);
    // Leaving the chunk works although its claimed end lies far behind the data. The next search
    // then finds nothing, so a loop over the chunks comes to an end.
    EXPECT_EQ(mmioAscend(file, &data), MMSYSERR_NOERROR);
    EXPECT_EQ(mmioDescend(file, &data, &riff, 0), MMIOERR_CHUNKNOTFOUND);
    mmioClose(file);
}
