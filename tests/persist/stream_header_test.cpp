/*
 * Checks how the front of a stream is read, up to the first byte of its blocks. A reader takes the
 * tag, the banner with the version, the header and the block table from the same stream, in this
 * order, and keeps what it found for later queries. Most streams come from a builder, and one test
 * overwrites single fields of a good stream to see them refused. The fixed positions in the tests
 * follow from the layout: 28 bytes up to the header, 41 bytes of header, then the entries of the
 * table.
 */
#include "persist/stream_header.h"

#include <gtest/gtest.h>

#include "core/byte_streams.h"
#include "support/memory_ostream.h"
#include "support/stream_builder.h"

namespace {
void Open(CZIMemoryStream& stream, const std::string& bytes, uint8_t bannerForm = 0) {
    stream.SetData(bytes.data(), int64_t(bytes.size()));
    stream.SetBannerForm(bannerForm);
}

// Each step starts where the one before left the stream, so the first failure ends the sequence
// and its status is returned. After a success the stream stands right behind the block table.
int ReadFront(CZFileHeaderReaderZWS& reader, CZIStream& stream) {
    int status = reader.ReadTag(stream);
    if (!ZFailed(status)) status = reader.ReadBannerAndVersion(stream);
    if (!ZFailed(status)) status = reader.ReadHeader(stream);
    if (!ZFailed(status)) status = reader.ReadBlockTable(stream);
    return status;
}
}  // namespace

TEST(StreamHeader, TellsItsBannersApart) {
    // The length is given because the text contains zeros, at the first of which the string would
    // otherwise end. The 11 characters and 5 zeros make up the 16 bytes of a banner.
    const std::string plain("TESK Stream\0\0\0\0\0", 16);
    const std::string other("TESK StreamI\0\0\0\0", 16);
    const struct {
        std::string banner;
        uint8_t form;
        int status;
    } cases[] = {
        {plain, 0, kZDone},
        {other, 1, kZDone},
        {plain, 1, kZBadStream},
        {other, 0, kZBadStream},
        {std::string("tesk stream\0junk", 16), 0, kZDone},  // the bytes after the text are ignored
        {"TESK Stream56789", 0, kZBadStream},               // a text without a terminator
        {"TESC Stream\0\0\0\0\0", 0, kZBadStream},
    };
    for (const auto& test : cases) {
        SCOPED_TRACE(test.banner);
        CZIMemoryStream stream;
        Open(stream, test.banner + BytesFromHex("0600 0100 0000 2000 29000000"), test.form);
        CZFileHeaderReaderZWS reader;
        int status = reader.ReadTag(stream);
        if (!ZFailed(status)) status = reader.ReadBannerAndVersion(stream);
        EXPECT_EQ(status, test.status);
    }
}

TEST(StreamHeader, KnowsWhichVersionsItReads) {
    const struct {
        CZStreamVersion version;
        EZVersionLevel level;
    } cases[] = {
        {{6, 1, 0, 999}, kZVersionSupported}, {{6, 1, 1, 0}, kZVersionTooNew},
        {{6, 2, 0, 0}, kZVersionTooNew},      {{7, 0, 0, 0}, kZVersionTooNew},
        {{1, 0, 800, 0}, kZVersionSupported}, {{1, 0, 799, 5}, kZVersionTooOld},
        {{0, 9, 999, 0}, kZVersionTooOld},    {{2, 0, 0, 0}, kZVersionSupported},
    };
    for (const auto& test : cases) {
        CZStreamBuilder builder;
        builder.version = test.version;
        CZIMemoryStream stream;
        Open(stream, builder.Build());
        CZFileHeaderReaderZWS reader;
        reader.ReadTag(stream);
        // Reading succeeds even for versions that are not supported. The level is a separate
        // answer, which a caller has to ask for before going on.
        ASSERT_EQ(reader.ReadBannerAndVersion(stream), kZDone);
        EXPECT_EQ(reader.GetVersionLevel(), test.level)
            << test.version.major << '.' << test.version.minor << '.' << test.version.build;
    }
}

TEST(StreamHeader, ReadsTheBlockTableOfItsTime) {
    for (const CZStreamVersion version : {CZStreamVersion{1, 5, 101, 0}, CZStreamVersion{1, 5, 102, 0}}) {
        CZStreamBuilder builder;
        builder.version = version;
        // Three different numbers, so that fields read in the wrong order are noticed.
        builder.header.m_loadedBlock = 1;
        builder.header.m_clockStartBlock = 2;
        builder.header.m_eventsBlock = 3;
        const bool isOld = version.build == 101;
        builder.AddBlock(kZInterfaceBlock, "scene", isOld);
        builder.AddBlock(kZDataBlock, "data", true);
        const std::string bytes = builder.Build();

        CZIMemoryStream stream;
        Open(stream, bytes);
        CZFileHeaderReaderZWS reader;
        ASSERT_EQ(ReadFront(reader, stream), kZDone);
        // An entry has 17 bytes up to build 101 and 18 from build 102. The two tables therefore
        // end at 28 + 41 + 34 = 103 and 28 + 41 + 36 = 105.
        EXPECT_EQ(stream.Tell(), 28 + 41 + 2 * (isOld ? 17 : 18));
        EXPECT_EQ(reader.GetHeader().m_loadedBlock, 1u);
        EXPECT_EQ(reader.GetHeader().m_clockStartBlock, 2u);
        EXPECT_EQ(reader.GetHeader().m_eventsBlock, 3u);
        ASSERT_EQ(reader.GetBlockTable().size(), 2u);
        EXPECT_EQ(reader.GetBlockTable()[0].IsCompressed(), isOld);
        EXPECT_EQ(reader.GetBlockTable()[1].m_kind, kZDataBlock);
        // The block is compressed in both rounds, so 4 is the length of "data" before compression.
        // GetBlockSize below gives the bytes that the block takes up in the stream.
        EXPECT_EQ(reader.GetBlockTable()[1].m_size, 4u);
        // The blocks follow the table without gaps and fill the rest of the stream. An index
        // behind the last block gives 0 instead of an error.
        EXPECT_EQ(reader.GetBlockSize(0) + reader.GetBlockSize(1), bytes.size() - size_t(stream.Tell()));
        EXPECT_EQ(reader.GetBlockSize(2), 0u);
    }
}

// Impossible sizes are refused before any memory is allocated for them.
TEST(StreamHeader, RefusesSizesThatCannotBe) {
    CZStreamBuilder builder;
    builder.AddBlock(kZInterfaceBlock, "scene");
    const std::string good = builder.Build();
    const struct {
        const char* what;
        size_t position;
        uint32_t value;
        uint32_t entrySize = CZStreamBlockInfo::kSize;
    } cases[] = {
        {"header shorter than its fields", 24, 40},
        {"more blocks than bytes", 28, 0x7FFFFFFF},
        {"size of the table beyond 32 bits", 28, 0x10000000},
        {"size of the table beyond 63 bits", 28, 0xFFFFFFFF, 0xFFFFFFFF},
        {"an entry shorter than its fields", 28 + 37, 17},
    };
    for (const auto& test : cases) {
        std::string bytes = good;
        // The entry size has to be written first. The last case has its position in this same
        // field, and its 17 must replace the default.
        memcpy(bytes.data() + 28 + 37, &test.entrySize, 4);
        memcpy(bytes.data() + test.position, &test.value, 4);
        CZIMemoryStream stream;
        Open(stream, bytes);
        CZFileHeaderReaderZWS reader;
        EXPECT_EQ(ReadFront(reader, stream), kZBadStream) << test.what;
        EXPECT_TRUE(reader.GetBlockTable().empty()) << test.what;
    }
}
