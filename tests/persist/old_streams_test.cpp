// Scenes in the layouts of their time.
#include "persist/load_fixture.h"
#include "scene/world.h"

#include <gtest/gtest.h>

namespace {
const char kClock[] = "6400 15000000 0000 00000000 0000803f 000101 00000000 0000f042 6500";
const char kWorldGeometry[] = "01000000 fa4e 0200 fb4e";
const char kWorldState[] =
    "01000000 a20f 0200 000000000000000000000000 00 01 000000000000000000000000 0000803f0000803f0000803f "
    "a30f";
const char kWorldRefs[] = "00000100 00000300 00000000 6b00";
const char kNone[] = "00000000";

// One kind after the other, without behaviours.
std::string LayOutOld(bool hasDataMapRefs) {
    return std::string(kClock) + "01000000 00000000" + kWorldGeometry + kWorldState + kNone +
           "6a00 0200 00 01" + kWorldRefs + kNone + kNone + kNone + (hasDataMapRefs ? "00" : "") + kNone +
           kNone + kNone;
}

// All data first, then all references; the world's own fields and the end of the block have grown.
std::string LayOut(const std::string& worldFields, const std::string& end) {
    return std::string(kClock) + "01000000 00000000" + kWorldGeometry + kNone + kNone + kNone + kNone +
           kWorldState + kNone + "6a00 0200 00" + worldFields + kWorldRefs + "00" + kNone + kNone + kNone +
           end;
}
}  // namespace

TEST(OldStreams, AreReadInTheLayoutsOfTheirTime) {
    const std::string groups = "04000000 00000000";
    const std::string graph = "00 01000000 00";
    const std::string render = "16 04000000 01000000 00007a46 f4010000 05 02 05000000 cdcccc3d cdcc4c3d";
    const std::string lightTracing = "01 204e0000 04000000 295c8f3d 0000003f";
    const std::string sampling = "06 1e000000 fa000000 0050c346 1e000000 0f000000 007c9247 1e000000";
    const std::string toneMap = "02 000000000000000000000000000000000000000000000000";
    const std::string environment =
        "01 0000803f52b87e3f3333533f0000803f 00008040 00009643 00000000 0000c841 "
        "9a99993d7b140e3f0000803f0000803f"
        "6666463f0ad7633f0000803f0000803f 0000803f 0000803e0000803e0000803e0000803f";
    const struct {
        CZStreamVersion version;
        std::string block;
        uint32_t stepTime;
        bool hadSelection;
    } cases[] = {
        {{1, 0, 805, 0}, LayOutOld(false), 250, false},
        {{1, 0, 835, 0}, LayOutOld(true), 250, false},
        {{1, 5, 101, 0}, LayOutOld(true), 250, false},
        {{3, 0, 3, 0}, LayOut("01", ""), 250, false},
        {{3, 0, 14, 0}, LayOut("01", groups + graph), 250, false},
        {{5, 0, 95, 0},
         LayOut("32 00000000 0ad7233c 00000000 00409c47" + render + lightTracing + sampling + toneMap +
                    environment,
                groups + graph),
         500,
         true},
    };
    for (const auto& test : cases) {
        SCOPED_TRACE(std::to_string(test.version.major) + '.' + std::to_string(test.version.build));
        const std::string block = BytesFromHex(test.block.c_str());
        CZStreamBuilder builder;
        builder.version = test.version;
        builder.AddBlock(kZInterfaceBlock, block);

        CZLoadFramework framework;
        ASSERT_EQ(framework.Load(builder.Build()), kZDone);
        CZWorld* world = framework.GetWorld();
        EXPECT_EQ(world->GetDataMaps().GetCount(), 1);
        EXPECT_TRUE(world->GetKS());
        EXPECT_EQ(world->GetRenderSettings().m_stepTime, test.stepTime);
        EXPECT_EQ(world->GetBehaviors().GetCount(), test.version.major == 1 ? 1 : 0);
        EXPECT_EQ(framework.CountCalls("EnsureSelectionInfo"), test.hadSelection ? 0 : 1);
        if (test.version.major == 5) {
            EXPECT_EQ(world->GetToneMapSettings().m_operator, 2u);
            EXPECT_EQ(world->GetEnvironmentSettings().m_sunIntensity, 4000.0f);
            EXPECT_EQ(world->GetEnvironmentSettings().m_skyIntensity, 1000.0f);
        }

        // Every byte counts, but for the record of the processors' order, which only saves work.
        const size_t orderSize = ZIsVersionBefore(test.version, 3, 0, 4) ? 0 : 5;
        CZStreamBuilder shortened;
        shortened.version = test.version;
        shortened.AddBlock(kZInterfaceBlock, block.substr(0, block.size() - orderSize - 1));
        CZLoadFramework other;
        EXPECT_LT(other.Load(shortened.Build()), 0);
    }
}
