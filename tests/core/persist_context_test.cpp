/*
 * Checks the binary streams: plain numbers and texts, packed and width-coded integers, flags,
 * chunks with tags and lengths, and stream versions. Many tests write to a stream in memory,
 * compare its bytes as hex, and read them back. Those for input run twice, over memory and over a
 * file, so both sources must behave alike, above all after an error. Reads have to match the order
 * and widths of the writes, since the bytes carry no description of themselves.
 */
#include "core/persist_context.h"

#include <fstream>
#include <gtest/gtest.h>
#include <string>
#include <unistd.h>

#include "support/memory_ostream.h"

namespace {

// Each test reads the same bytes once from memory and once from a file.
class InputTest : public testing::TestWithParam<bool> {
protected:
    // May be called more than once in a test. It then returns the same stream object again, so
    // opening must also clear an earlier failure.
    CZIStream& Open(const std::string& bytes) {
        if (!GetParam()) {
            m_memory.SetData(bytes.data(), int64_t(bytes.size()));
            return m_memory;
        }
        // The process id keeps test processes that run at the same time from sharing a file.
        m_path = testing::TempDir() + "persist_context_test_" + std::to_string(getpid());
        // The temporary closes the file here, so its bytes are on disk before it is opened for
        // reading.
        std::ofstream(m_path, std::ios::binary) << bytes;
        EXPECT_EQ(m_file.Open(m_path.c_str()), kZDone);
        return m_file;
    }
    CZIStream& OpenHex(const char* hex) { return Open(BytesFromHex(hex)); }
    ~InputTest() override {
        // The input is still open at this point, as members are destroyed after this body, but a
        // POSIX system lets an open file be unlinked.
        if (!m_path.empty()) unlink(m_path.c_str());
    }

private:
    CZIMemoryStream m_memory;
    CZIFileStream m_file;
    std::string m_path;
};

}  // namespace

INSTANTIATE_TEST_SUITE_P(Sources, InputTest, testing::Values(false, true),
                         [](const auto& info) { return info.param ? "File" : "Memory"; });

TEST_P(InputTest, ReadsWhatWasWritten) {
    MemoryOStream out;
    // The first flag is the lowest bit, so true, false, true gives 1 + 4 = 5.
    out.WriteBools3(true, false, true);
    out.WriteShort(-2);
    out.WriteInt24(-1);
    out.WriteLong(-3);
    out.WriteFloat(1);
    out.WriteInt64(-4);
    out.WriteString("ab");
    // A null text is stored as just the zero byte, and reads back as null with length 0.
    out.WriteString(nullptr);
    // The largest possible value picks the width: one byte up to 255, two up to 65535, then four.
    // The width isn't stored, so the reader must pass the same maximum.
    out.WriteBoundedValue(255, 7);
    out.WriteBoundedValue(256, 7);
    out.WriteBoundedValue(65535, 7);
    out.WriteBoundedValue(65536, 7);
    EXPECT_EQ(out.GetStatus(), kZDone);
    EXPECT_EQ(out.GetHex(),
              "05feffffffff"
              "fdffffff"
              "0000803f"
              "fcffffffffffffff"
              "616200"
              "00"
              "07"
              "0700"
              "0700"
              "07000000");

    CZIStream& in = Open(out.GetBytes());
    bool a, b, c;
    int16_t small;
    int value;
    float number;
    int64_t large;
    EXPECT_EQ(in.ReadBools3(&a, &b, &c), kZDone);
    EXPECT_TRUE(a && !b && c);
    in.ReadShort(&small);
    EXPECT_EQ(small, -2);
    in.ReadInt24(&value);
    // Three bytes are read without a sign, so the -1 written comes back as 2^24 - 1.
    EXPECT_EQ(value, 16777215);
    in.ReadLong(&value);
    EXPECT_EQ(value, -3);
    in.ReadFloat(&number);
    EXPECT_EQ(number, 1);
    in.ReadInt64(&large);
    EXPECT_EQ(large, -4);
    const char* text = "";
    int length = -1;
    in.ReadString(&text, &length);
    EXPECT_STREQ(text, "ab");
    EXPECT_EQ(length, 2);
    in.ReadString(&text, &length);
    EXPECT_EQ(text, nullptr);
    EXPECT_EQ(length, 0);
    for (unsigned max : {255u, 256u, 65535u, 65536u}) {
        in.ReadBoundedValue(max, &value);
        EXPECT_EQ(value, 7);
    }
    EXPECT_TRUE(in.IsAtEnd());
    EXPECT_EQ(in.GetStatus(), kZDone);
}

TEST_P(InputTest, StaysFailedPastTheEnd) {
    CZIStream& in = OpenHex("0102");
    int value = 5;
    // Four bytes are wanted and two are there. The output becomes 0, and the error stays: later
    // reads and even seeking back to the start fail.
    EXPECT_EQ(in.ReadLong(&value), kZBadStream);
    EXPECT_EQ(value, 0);
    uint8_t byte = 5;
    EXPECT_EQ(in.ReadByte(&byte), kZBadStream);
    EXPECT_EQ(in.Seek(0), kZBadStream);
    EXPECT_EQ(in.GetStatus(), kZBadStream);
    EXPECT_EQ(in.GetBytesLeft(), 0);
}

TEST_P(InputTest, FailsAtATextWithoutAnEnd) {
    CZIStream& in = Open(std::string(3000, 'x') + '\0' + "abc");
    const char* text = nullptr;
    int length = 0;
    EXPECT_EQ(in.ReadString(&text, &length), kZDone);
    EXPECT_EQ(std::string(text), std::string(3000, 'x'));
    EXPECT_EQ(in.ReadString(&text, &length), kZBadStream);
    // The failed read leaves the length of the text before it.
    EXPECT_EQ(length, 3000);
}

TEST_P(InputTest, SeeksInsideOnly) {
    CZIStream& in = OpenHex("01020304");
    uint8_t byte;
    EXPECT_EQ(in.Seek(3), kZDone);
    in.ReadByte(&byte);
    EXPECT_EQ(byte, 4);
    EXPECT_EQ(in.Seek(1), kZDone);
    EXPECT_EQ(in.Tell(), 1);
    in.ReadByte(&byte);
    EXPECT_EQ(byte, 2);
    // The position just after the last byte is still valid, and the one beyond it is not.
    EXPECT_EQ(in.Seek(4), kZDone);
    EXPECT_EQ(in.Seek(5), kZBadStream);
}

TEST_P(InputTest, RefusesCountsThatCantFollow) {
    // A count is accepted only if that many elements fit in the bytes left: 2 * 4 fits in 8, but 3
    // * 4 doesn't. The count 0x40000000 times 4 is 2^32, which would wrap to 0 in 32 bits and seem
    // to fit.
    const struct {
        const char* hex;
        int elementSize, expected;
    } kCases[] = {{"02000000 0102030405060708", 4, kZDone},
                  {"03000000 0102030405060708", 4, kZBadStream},
                  {"ffffffff 0102030405060708", 1, kZBadStream},
                  {"00000040 0102030405060708", 4, kZBadStream},
                  {"00000000", 12, kZDone}};
    for (const auto& c : kCases) {
        int count = 9;
        EXPECT_EQ(OpenHex(c.hex).ReadCount(c.elementSize, &count), c.expected) << c.hex;
        if (c.expected != kZDone) {
            EXPECT_EQ(count, 0);
        }
    }
    // Nine flags need two bytes, and the callback must not run for the part that is there.
    EXPECT_EQ(OpenHex("00").ReadFlagArray(this, 9, [](auto*, int, bool) { FAIL(); }), kZBadStream);
    EXPECT_EQ(OpenHex("00").ReadBytes(nullptr, -1), kZBadStream);
}

TEST_P(InputTest, SkipsTheRestOfAChunk) {
    // The tag 100, the length 3, three bytes of content, and the end tag 101.
    const char* chunk = "6400 03000000 010203 6500";
    CZIStream& in = OpenHex(chunk);
    in.SetChunkTags(100, 101);
    // Without lengths there is nothing to skip by. This fails without spoiling the stream, as the
    // reads below still work.
    EXPECT_EQ(in.SkipToChunkEnd(), kZFailed);
    in.SetChunkLengths(true);
    EXPECT_EQ(in.ReadChunkBeginTag(), kZDone);
    EXPECT_EQ(in.ReadChunkLength(), kZDone);
    uint8_t byte;
    in.ReadByte(&byte);
    // Skips the two bytes left of the three, which leads right to the end tag.
    EXPECT_EQ(in.SkipToChunkEnd(), kZDone);
    EXPECT_EQ(in.ReadChunkEndTag(), kZDone);
    EXPECT_EQ(in.GetBeginTag(), 0);

    // A wrong tag is an error, and so is reading past the end of the chunk.
    CZIStream& other = OpenHex(chunk);
    other.SetChunkTags(99, 101);
    EXPECT_EQ(other.ReadChunkBeginTag(), kZBadStream);
    EXPECT_EQ(other.GetEndTag(), 101);
    other.SetChunkLengths(true);
    // The wrong tag has been consumed and didn't block the stream, so the length can still be
    // read.
    EXPECT_EQ(other.ReadChunkLength(), kZDone);
    int past;
    // Takes the three bytes of content and one of the end tag, so the end of the chunk now lies
    // behind the position.
    other.ReadLong(&past);
    EXPECT_EQ(other.SkipToChunkEnd(), kZBadStream);
}

TEST(PersistContext, PacksFlagsEightToAByte) {
    MemoryOStream out;
    // The first flag is the lowest bit: flags 0, 2 and 7 give 1 + 4 + 128 = 0x85, and flag 9 is
    // bit 1 of the second byte.
    const bool flags[10] = {true, false, true, false, false, false, false, true, false, true};
    EXPECT_EQ(out.WriteFlagArray(flags, 10, [](const bool* f, int i) { return f[i]; }), kZDone);
    EXPECT_EQ(out.WriteFlagArray(flags, 0, [](const bool* f, int i) { return f[i]; }), kZNothingToDo);
    EXPECT_EQ(out.GetHex(), "8502");

    CZIMemoryStream in;
    out.OpenInput(&in);
    bool read[10] = {};
    EXPECT_EQ(in.ReadFlagArray(read, 10, [](bool* f, int i, bool flag) { f[i] = flag; }), kZDone);
    EXPECT_TRUE(std::equal(flags, flags + 10, read));
}

TEST(PersistContext, PacksSmallNumbers) {
    // The number is shifted left by two, and the low two bits hold how many bytes follow the
    // first. So 64 becomes 64 * 4 + 1 = 0x0101, and 0x4000 becomes 0x10002 in three bytes. That
    // leaves 30 bits for the number.
    const struct {
        unsigned value;
        const char* hex;
    } kCases[] = {{63, "fc"}, {64, "0101"}, {0x3FFF, "fdff"}, {0x4000, "020001"}, {0x3FFFFFFF, "ffffffff"}};
    for (const auto& c : kCases) {
        MemoryOStream out;
        EXPECT_EQ(out.WritePackedUInt(c.value), kZDone);
        EXPECT_EQ(out.GetHex(), c.hex);
        CZIMemoryStream in;
        out.OpenInput(&in);
        unsigned value;
        EXPECT_EQ(in.ReadPackedUInt(&value), kZDone);
        EXPECT_EQ(value, c.value);
    }
    MemoryOStream out;
    // One more than 30 bits can hold, and nothing may be written.
    EXPECT_EQ(out.WritePackedUInt(0x40000000), kZFailed);
    EXPECT_EQ(out.GetHex(), "");
}

TEST(PersistContext, StoresIntegersInTheWidthOfACode) {
    const struct {
        int code;
        const char* hex;  // null if the code has no width
        int read;
        int asUnsigned;  // the status of the functions for unsigned integers
    } kCases[] = {{0, "ff", 255, kZBadArguments},      {1, "ff", 255, kZDone},
                  {2, "ffff", -1, kZBadArguments},     {3, "ffff", 65535, kZDone},
                  {4, nullptr, 0, kZBadArguments},     {5, "ffffff", 16777215, kZDone},
                  {6, "ffffffff", -1, kZBadArguments}, {7, "ffffffff", -1, kZDone},
                  {8, nullptr, 0, kZUnknownCommand}};
    for (const auto& c : kCases) {
        MemoryOStream out;
        // With -1 all bytes are ff, so the value read shows whether a code extends the sign, as 2
        // does and 3 doesn't.
        EXPECT_EQ(out.WriteWidthCodedInt(c.code, -1), c.hex ? kZDone : kZUnknownCommand);
        EXPECT_EQ(out.GetHex(), c.hex ? c.hex : "");
        CZIMemoryStream in;
        out.OpenInput(&in);
        int value = 0;
        EXPECT_EQ(in.ReadWidthCodedInt(c.code, &value), c.hex ? kZDone : kZUnknownCommand);
        EXPECT_EQ(value, c.read);
        EXPECT_EQ(out.WriteWidthCodedUInt(c.code, 0), c.asUnsigned);
        // An unknown code isn't an error of the stream, so seeking still works.
        EXPECT_EQ(in.Seek(0), kZDone);
        EXPECT_EQ(in.ReadWidthCodedUInt(c.code, &value), c.asUnsigned);
    }
}

TEST(PersistContext, PatchesLengths) {
    MemoryOStream out;
    out.WriteByte(1);
    out.WriteLong(0);
    // The chunk starts at 5, right after its length field at 1.
    out.SetChunkStart(out.Tell());
    out.WriteLong(0);
    out.WriteBytes("abcdef", 6);
    // Fills the field at 5 with the bytes that follow it: 15 - 9 = 6. The chunk's length then
    // counts from its start: 15 - 5 = 10.
    EXPECT_EQ(out.PatchLengthAt(5), kZDone);
    EXPECT_EQ(out.PatchChunkLength(), kZDone);
    // Patching must return to the end, or this byte would overwrite earlier ones.
    out.WriteByte(2);
    EXPECT_EQ(out.GetHex(),
              "01"
              "0a000000"
              "06000000"
              "616263646566"
              "02");
}

TEST(PersistContext, ComparesVersions) {
    CZIMemoryStream in;
    // A stream without a version counts as older than any.
    EXPECT_TRUE(in.IsVersionBefore(0, 0, 0));
    const CZStreamVersion version{1, 5, 115, 9};
    in.SetStreamVersion(&version);
    EXPECT_TRUE(in.IsVersionAfter(1, 5, 101));
    EXPECT_TRUE(in.IsVersionAtMost(1, 5, 115));
    EXPECT_TRUE(in.IsVersionEqual(1, 5, 115));
    EXPECT_FALSE(in.IsVersionAfter(1, 5, 115));
    EXPECT_FALSE(in.IsVersionBefore(1, 5, 115));
    EXPECT_TRUE(in.IsVersionBefore(1, 6, 0));
    EXPECT_FALSE(in.IsVersionAtLeast(2, 0, 0));
    EXPECT_TRUE(version.IsNewerThan(1, 5, 115, 8));
    // A negative fourth number leaves that part out, so equal versions aren't newer.
    EXPECT_FALSE(version.IsNewerThan(1, 5, 115, -1));
    in.SetUseAlternate(true);
    // The alternate version has not been set yet, so it acts like none.
    EXPECT_TRUE(in.IsVersionBefore(0, 0, 0));
    in.SetAlternateVersion({2, 0, 0, 0});
    EXPECT_TRUE(in.IsVersionEqual(2, 0, 0));
}

TEST(ByteStreams, OpenWhatCanBeRead) {
    CZIFileStream in;
    EXPECT_EQ(in.Open("/no/such/file"), kZUnknownParam);
    // Opening a folder for reading can succeed on POSIX systems, so it has to be refused on
    // purpose.
    EXPECT_EQ(in.Open("/"), kZUnknownParam);
    EXPECT_FALSE(in.GetPath().HasText());
    EXPECT_EQ(CZOFileStream().Open("any.tks", 0), kZFailed);

    // SetData copies the bytes. Without any, reading fails.
    CZIMemoryStream memory;
    std::string bytes = "abc";
    memory.SetData(bytes.data(), 3);
    bytes = "xyz";
    uint8_t byte;
    memory.ReadByte(&byte);
    EXPECT_EQ(byte, 'a');
    memory.SetData(nullptr, 0);
    EXPECT_EQ(memory.ReadByte(&byte), kZBadStream);
}
