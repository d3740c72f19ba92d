/*
 * Writes settings records to memory and reads them back under chosen stream versions. Read and
 * Write do the stream work for any record type, so a test can alter bytes between the two or pass
 * an older version. Comparing written bytes instead of single fields covers everything that a
 * record stores.
 */
#include "scene/world_settings.h"

#include <gtest/gtest.h>

#include "core/persist_context.h"
#include "support/memory_ostream.h"

namespace {
// Reads one record under the given version and expects success. The count of unread bytes goes to
// left if the caller wants it, and 0 there proves that the record used up its data.
template <class Record>
Record Read(const std::string& bytes, const CZStreamVersion& version, int64_t* left = nullptr) {
    CZIMemoryStream stream;
    stream.SetData(bytes.data(), int64_t(bytes.size()));
    stream.SetStreamVersion(&version);
    Record record;
    EXPECT_EQ(record.Read(stream), kZDone);
    if (left) *left = stream.GetBytesLeft();
    return record;
}

template <class Record>
std::string Write(const Record& record) {
    MemoryOStream stream;
    record.Write(stream);
    return stream.GetBytes();
}

constexpr CZStreamVersion kNow = {6, 1, 0, 32};
}  // namespace

// The default records of a new world, which are in every stream with unchanged settings.
TEST(WorldSettings, WriteTheirDefaultsAsAlways) {
    // The bytes are little-endian. After one byte and two 4-byte numbers comes the render distance
    // at offset 9, where 00007a46 is 16000.
    EXPECT_EQ(HexFromBytes(Write(CZRTRenderSettings())),
              "17040000000100000000007a46f4010000050205000000cdcccc3dcdcc4c3d");
    EXPECT_EQ(HexFromBytes(Write(CZRTLightTracingSettings())), "01204e000004000000295c8f3d0000003f");
    EXPECT_EQ(HexFromBytes(Write(CZRTSamplingSettings())),
              "0e1e000000fa0000000050c3461e0000000f000000007c92471e0000000000803f0f0000000000803f");
}

TEST(WorldSettings, ReadBackWhatTheyWrote) {
    CZRTToneMapSettings toneMap;
    toneMap.m_operator = 3;
    toneMap.m_toeEnd = 0.25f;
    toneMap.m_locked = true;
    toneMap.m_storedAdaptationColor[1] = 2;
    toneMap.m_storedContrast = 5;
    toneMap.m_storedToeEnd = 6;
    int64_t left = -1;
    const auto toneMapBack = Read<CZRTToneMapSettings>(Write(toneMap), kNow, &left);
    EXPECT_EQ(left, 0);
    // Reading counts as a change of the record.
    EXPECT_EQ(toneMapBack.m_changeCount, 1u);
    EXPECT_EQ(Write(toneMapBack), Write(toneMap));

    CZRTEnvironmentSettings environment;
    environment.m_enabled = true;
    environment.m_groundColor = CZColor(0.5f, 0.25f, 0, 1);
    const auto environmentBack = Read<CZRTEnvironmentSettings>(Write(environment), kNow, &left);
    EXPECT_EQ(left, 0);
    EXPECT_EQ(Write(environmentBack), Write(environment));
}

TEST(WorldSettings, ReadTheLayoutsOfOlderStreams) {
    // The record begins with four flags, none of them for shadows.
    const auto old = Read<CZRTRenderSettings>(
        BytesFromHex("00 04000000 01000000 f4010000 05 02 05000000 cdcccc3d"), {3, 0, 53, 0});
    EXPECT_TRUE(old.m_shadowTests);
    EXPECT_FALSE(old.m_antiAliasingShadows);
    EXPECT_FALSE(old.m_objectLighting);
    // This layout has no distance: 500 (f4010000) directly follows the two numbers, so the default
    // remains.
    EXPECT_EQ(old.m_renderDistance, 16000.0f);

    // A distance of 170688 once meant "unlimited".
    const char* const distances[][2] = {{"00b02648", "00007a46"}, {"20b02648", "20b02648"}};
    // The first pair is exactly 170688 and turns into 16000. The second is 170688.5 and must stay,
    // so the comparison has to be exact.
    for (const auto& [stored, read] : distances) {
        std::string bytes = Write(CZRTRenderSettings());
        bytes.replace(9, 4, BytesFromHex(stored));
        const auto settings = Read<CZRTRenderSettings>(bytes, kNow);
        EXPECT_EQ(Write(settings).substr(9, 4), BytesFromHex(read));
    }

    // One version stored intensities in thousands.
    CZRTEnvironmentSettings environment;
    environment.m_sunIntensity = 4;
    environment.m_skyIntensity = 1;
    for (const CZStreamVersion version : {CZStreamVersion{5, 0, 95, 0}, CZStreamVersion{5, 0, 97, 0}}) {
        // A stored sun intensity of 4 becomes 4000 for build 95 but stays 4 for build 97.
        const float factor = version.build == 95 ? 1000.0f : 1.0f;
        const auto read = Read<CZRTEnvironmentSettings>(Write(environment), version);
        EXPECT_EQ(read.m_sunIntensity, 4 * factor);
        EXPECT_EQ(read.m_skyIntensity, 1 * factor);
    }
}

TEST(WorldSettings, KeepAModeThatExists) {
    CZRTRenderSettings settings;
    // Modes 6 and 5 are refused without counting a change, and setting 3 twice counts once.
    settings.SetMode(6);
    settings.SetMode(5);
    EXPECT_EQ(settings.m_secondChangeCount, 0u);
    settings.SetMode(3);
    settings.SetMode(3);
    EXPECT_EQ(settings.m_viewMode, 3u);
    EXPECT_EQ(settings.m_secondChangeCount, 1u);

    std::string bytes = Write(CZRTToneMapSettings());
    // The operator is the first byte of the record. 200 isn't a valid one, so reading falls back
    // to 1.
    bytes[0] = char(200);
    EXPECT_EQ(Read<CZRTToneMapSettings>(bytes, kNow).m_operator, 1u);
}
