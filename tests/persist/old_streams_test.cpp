// Scenes in the layouts of earlier versions.
#include <gtest/gtest.h>

#include "animation/particle_simulator.h"
#include "animation/particle_system.h"
#include "framework/viewer3d.h"
#include "persist/load_fixture.h"
#include "scene/world.h"
#include "support/record_fuzzer.h"
#include "support/viewer_scene.h"

namespace {
const char kClock[] = "6400 15000000 0000 00000000 0000803f 000101 00000000 0000f042 6500";
const char kWorldGeometry[] = "01000000 fa4e 0200 fb4e";
// The spacing matters as well as the digits. MakeOldFountain cuts this text at a fixed character
// position and searches it for an unbroken run of 24 zeros, so regrouping the digits breaks that
// scene, although the bytes stay the same.
const char kWorldState[] =
    "01000000 a20f 0200 000000000000000000000000 00 01 000000000000000000000000 0000803f0000803f0000803f "
    "a30f";
const char kWorldRefs[] = "00000100 00000300 00000000 6b00";
const char kNone[] = "00000000";

// The oldest layout contains one kind of entity after the other, and no behaviours.
std::string LayOutOld(bool hasDataMapRefs) {
    // The optional "00" adds a single byte between two runs of empty lists. The cases below leave
    // it out for version 1.0.805 and put it in for 1.0.835 and 1.5.101. A byte too many or too few
    // here would shift everything that follows.
    return std::string(kClock) + "01000000 00000000" + kWorldGeometry + kWorldState + kNone +
           "6a00 0200 00 01" + kWorldRefs + kNone + kNone + kNone + (hasDataMapRefs ? "00" : "") + kNone +
           kNone + kNone;
}

// Later layouts contain the data of all entities, and then all references. The fields of the world and the
// end of the block depend on the version.
std::string LayOut(const std::string& worldFields, const std::string& end) {
    // worldFields lands in the middle of the block, before the references of the world, and end
    // lands behind the last empty list. Version 3.0.3 passes an empty end, while 3.0.14 adds the
    // groups and the graph there.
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
        // Only the last case contains render settings, and they set 500. The others contain none,
        // so 250 is what the load must leave in a world whose stream is silent about the step
        // time.
        EXPECT_EQ(world->GetRenderSettings().m_stepTime, test.stepTime);
        // The streams of version 1 contain no behaviours, yet one is expected after the load, so
        // it has to be made while reading. From version 3 on the stream has its own list, which is
        // empty here, and nothing may be added to it.
        EXPECT_EQ(world->GetBehaviors().GetCount(), test.version.major == 1 ? 1 : 0);
        // A stream without selection data must get it made once during the load. Making it again
        // for a stream that brought its own would show up here as a count of 1 instead of 0.
        EXPECT_EQ(framework.CountCalls("EnsureSelectionInfo"), test.hadSelection ? 0 : 1);
        if (test.version.major == 5) {
            EXPECT_EQ(world->GetToneMapSettings().m_operator, 2u);
            EXPECT_EQ(world->GetEnvironmentSettings().m_sunIntensity, 4000.0f);
            EXPECT_EQ(world->GetEnvironmentSettings().m_skyIntensity, 1000.0f);
        }

        // A missing byte is an error, except in the order of the processors, which only saves work.
        const size_t orderSize = ZIsVersionBefore(test.version, 3, 0, 4) ? 0 : 5;
        CZStreamBuilder shortened;
        shortened.version = test.version;
        shortened.AddBlock(kZInterfaceBlock, block.substr(0, block.size() - orderSize - 1));
        CZLoadFramework other;
        EXPECT_LT(other.Load(shortened.Build()), 0);
    }
}

// Data for an entity that no longer exists is skipped. Old records have no lengths, so this only works for
// the last one.
TEST(OldStreams, GoOnWithoutWhatIsGone) {
    for (const int records : {1, 2}) {
        CZStreamBuilder builder;
        builder.version = {1, 5, 101, 0};
        builder.AddBlock(kZInterfaceBlock, BytesFromHex(LayOutOld(true).c_str()));
        MemoryOStream data;
        data.WriteInt(records);
        // The block has only one data map, at index 0, so index 5 names nothing. Just the address
        // is written, without any data behind it. With one record the reader can stop there, but
        // with two it can't tell where the second begins, and the load fails.
        for (int i = 0; i < records; ++i) data.WriteEntityAddr(unsigned(ZEntityAddress(0, kZKindDataMap, 5)));
        builder.AddBlock(kZDataBlock, data.GetBytes());
        CZLoadFramework framework;
        EXPECT_EQ(framework.Load(builder.Build()), records == 1 ? kZDone : kZFailed);
    }
}

// Up to version 1.0.835, a particle simulator had no shape, but its own settings and colour.
namespace {

constexpr CZStreamVersion kParticleVersion{1, 0, 835, 0};

std::string MakeOldFountain() {
    MemoryOStream record;
    // The version is set before anything is written, so that the whole record is written for that
    // version. The pointer refers to a constant with static lifetime, so it can't dangle while the
    // stream is in use.
    record.SetStreamVersion(&kParticleVersion);
    const auto writeFloats = [&record](std::initializer_list<float> values) {
        for (const float value : values) record.WriteFloat(value);
    };
    // The record begins with its own count. This lets it take the place of the first empty list
    // that LayOutOld puts after the references of the world.
    record.WriteInt(1);
    record.WriteChunkTag(kZTagParticleSimulator);
    record.WriteByte(2);
    record.WriteBool(false);
    record.WriteBools2(false, false);
    writeFloats({200, 3, 5});      // rate, lifetimes
    writeFloats({1, 0, 1, 1});     // colour
    writeFloats({0.5f, 1, 0.5f});  // speeds, inheritance
    record.WriteBool(true);
    writeFloats({3});
    record.WriteInt(1);
    writeFloats({60, 0});    // size, spin
    writeFloats({0, 0, 0});  // gravity
    record.WriteBoundedValue(7, 7);
    record.WriteChunkTag(kZTagParticleSimulator + 1);

    // The references: the particles come from the second of two properties, and the simulator is active.
    record.WriteChunkTag(kZTagParticleSimulator);
    record.WriteByte(2);
    // Index 1 only exists because the block below contains two properties. With the single one of
    // LayOutOld, this address would lead nowhere.
    record.WriteEntityAddr(unsigned(ZEntityAddress(0, kZKindProperty, 1)));
    record.WriteBool(false);
    record.WriteChunkTag(kZTagParticleSimulator + 1);
    record.WriteBool(true);

    // The first 9 characters are the count of 1, as 8 digits, and a space. Without them the text
    // is a single property, which can be repeated behind a count of 2.
    const std::string place = std::string(kWorldState).substr(9);
    std::string moved = place;
    // The text contains two such runs of zeros, and find returns the first, which is the position.
    // The replacement also has 24 digits, so the length of the record doesn't change.
    moved.replace(moved.find("000000000000000000000000"), 24, "000080410000000000000000");  // x = 16
    return BytesFromHex((std::string(kClock) + "01000000 00000000" + kWorldGeometry + "02000000" + place +
                         moved + kNone + "6a00 0200 00 01" + kWorldRefs)
                            .c_str()) +
           record.GetBytes() +
           BytesFromHex((std::string(kNone) + kNone + "00" + kNone + kNone + kNone).c_str());
}

}  // namespace

TEST(OldStreams, ShowTheirParticles) {
    const std::string good = MakeOldFountain();
    const auto load = [](CZFramework* framework, const std::string& block, EZReaderMode mode) {
        CZStreamBuilder builder;
        builder.version = kParticleVersion;
        builder.AddBlock(kZInterfaceBlock, block);
        const std::string bytes = builder.Build();
        CZIMemoryStream stream;
        // The view points into bytes, which is declared before the stream and therefore outlives
        // it.
        stream.SetView(bytes.data(), int64_t(bytes.size()));
        CZStreamVersion version;
        CZReaderZWS reader;
        reader.SetReaderMode(mode);
        return reader.ReadAll(stream, framework, false, &version);
    };
    const auto findSimulator = [](CZFramework* framework) {
        return static_cast<CZParticleSimulator*>(framework->FindProcessorByType(kZClassParticleSimulator));
    };

    ViewerScene scene;
    // The scene starts with a world of its own. It is deleted first, so that the loaded world
    // becomes the current one, and the scene's pointer is then set to that world before a camera
    // is added.
    scene.framework->DeleteWorld(0);
    ASSERT_EQ(load(scene.framework, good, kZReaderModeReplace), kZDone);
    scene.world = scene.framework->GetCurrentWorld();
    scene.camera = scene.AddCamera({0, 0, 100});
    CZViewer3D* viewer = scene.AddWindowlessViewer(64, 48);
    const CZParticleSimulator* simulator = findSimulator(scene.framework);
    ASSERT_TRUE(simulator && simulator->GetParticleSystem());
    EXPECT_EQ(simulator->GetParticleSystem()->GetSettings().shape, 6) << "the last one there is";

    // Ten ticks of 0.05 make 0.5, well below the shortest lifetime of 3, so no particle has
    // expired when the picture is drawn.
    scene.framework->GetClock()->Run();
    for (int i = 0; i < 10; ++i) scene.framework.Tick(0.05f);
    const CZPicture picture = scene.Draw(viewer);
    EXPECT_GT(picture.Count({255, 0, 255}), 50);
    // The picture is 64 by 48, so its centre is at (32, 24). The second property lies at x = 16,
    // which the camera at distance 100 shows 16 pixels to the right of it. The first property
    // would give particles at the centre instead.
    EXPECT_TRUE(IsNear(picture.At(32 + 16, 24), {255, 0, 255})) << "where the second place is";

    // Old particles are only shown in a new scene, so a merge drops them.
    ASSERT_EQ(load(scene.framework, good, kZReaderModeMerge), kZDone);
    // The merge reports success although it leaves the simulator out, so only counting can tell.
    // The 1 is the simulator of the first load.
    int count = 0;
    for (const CZProcessor* processor : scene.framework->GetCurrentWorld()->GetProcessors())
        count += processor->GetTypeId() == kZClassParticleSimulator;
    EXPECT_EQ(count, 1);
    for (int i = 0; i < 3; ++i) scene.framework.Tick(0.05f);

    // Damaged streams do no harm in any load mode.
    int round = 0;
    // The damage is done to the contents of the block only. The load function wraps them in an
    // intact header and table each time, so every round gets as far as reading the scene.
    FuzzRecord(good, [&](const uint8_t* bytes, size_t size) {
        TestFramework framework;
        framework->CreateWorld();
        // The remainder goes through the values 0 to 4 in turn, so successive damaged blocks meet
        // different load modes. The status is ignored, because a changed byte may still leave a
        // readable scene. What counts is that the ticks afterwards work on whatever was left
        // behind.
        load(framework, std::string(reinterpret_cast<const char*>(bytes), size), EZReaderMode(round++ % 5));
        framework->StartClock();
        for (int i = 0; i < 3; ++i) framework.Tick(0.05f);
    });
}
