/*
 * Drives worlds through numbered parameters, streams and the universe that holds them, with a stub
 * framework that records the calls it gets. Setters limit their values and count changes, and
 * readers fill in whatever an older record lacks. The universe test removes worlds and objects
 * step by step, because each removal shifts the indices that the remaining ones rely on. A short
 * test of camera options sits between these.
 */
#include "scene/world.h"

#include <cmath>
#include <gtest/gtest.h>

#include "core/param_value.h"
#include "core/status.h"
#include "entity/camera_options.h"
#include "scene/full_ks.h"
#include "scene/null_object.h"
#include "support/framework_stub.h"
#include "support/memory_ostream.h"

TEST(World, KeepsItsSettingsInRange) {
    // Each row sets one value and gives the one that must come back. Most rows go beyond a limit,
    // such as 9 giving 5, while others land on a value that isn't allowed: for 30003106, 2 becomes
    // 3 and 6 becomes 7. NAN has to become 0.
    struct {
        int id;
        float set, get;
    } const cases[] = {
        {30003004, 0, 0.0001f}, {30003006, 2, 2},    {30003009, 9, 5},     {30003009, -1, 0},
        {30003010, -5, -0.01f}, {30003010, 2, 1},    {30003101, 12, 10},   {30003102, -3, 0},
        {30003106, 2, 3},       {30003106, 4, 4},    {30003106, 6, 7},     {30003107, 10, 50},
        {30003108, 2, 2},       {30003108, 3, 3},    {30003108, 4, 3},     {30003109, 12, 9},
        {30003109, 300, 256},   {30003109, -1, 1},   {30003110, 2, 1},     {30003114, -1, 0},
        {30003202, 5, 1000},    {30003203, 0, 1},    {30003204, 7, 1},     {30003302, 5000, 1000},
        {30003302, 0, 1},       {30003309, 0, 0.1f}, {30003314, 9, 5},     {30003401, 0, 0},
        {30003401, 4, 0},       {30003402, -20, -8}, {30003505, 400, 180}, {30003506, -1, 0},
        {30003503, -1, 0},      {30003504, NAN, 0},
    };
    CZFrameworkStub framework;
    CZWorld* world = framework.GetWorld(framework.AddWorld());
    // The rows share one world, so each starts from what the earlier ones left behind.
    for (const auto& test : cases) {
        EXPECT_TRUE(world->IsParamSettable(test.id));
        // The table holds floats for both types, and whole numbers are converted here. The NAN row
        // depends on its parameter being a float, because converting NAN to int is undefined.
        if (world->GetParamType(test.id) == kZParamTypeLong) {
            world->SetParamLong(test.id, 0, int(test.set));
            EXPECT_EQ(world->GetParamLong(test.id, 0), int(test.get)) << test.id;
        } else {
            ASSERT_EQ(world->GetParamType(test.id), kZParamTypeFloat) << test.id;
            world->SetParamFloat(test.id, 0, test.set);
            EXPECT_EQ(world->GetParamFloat(test.id, 0), test.get) << test.id;
        }
    }

    // Values that the framework measures are read-only.
    for (int id : {30003001, 30003002, 30003003, 30003005}) EXPECT_FALSE(world->IsParamSettable(id));
    // These come straight from the stub's own fields.
    EXPECT_EQ(world->GetParamLong(30003001, 0), framework.viewportWidth);
    EXPECT_EQ(world->GetParamFloat(30003003, 0), framework.frameRate);
}

TEST(World, CountsChangesOfItsRecords) {
    CZFrameworkStub framework;
    CZWorld* world = framework.GetWorld(framework.AddWorld());
    // A reference to the world's own record, so the counts below follow every later setter.
    const CZRTRenderSettings& render = world->GetRenderSettings();
    // The flag is already true, and setting the same value must not count.
    world->SetParamBool(30003112, true);
    EXPECT_EQ(render.m_changeCount, 0u);
    world->SetParamBool(30003112, false);
    EXPECT_EQ(render.m_changeCount, 1u);
    // This flag belongs to the second counter and leaves the first at 1.
    world->SetParamBool(30003111, false);
    EXPECT_EQ(render.m_changeCount, 1u);
    EXPECT_EQ(render.m_secondChangeCount, 1u);

    // The framework is only told when the world begins or stops giving light.
    world->SetParamFloat(30003503, 0, 0);
    // The world isn't switched on as a light yet, so its intensity doesn't matter to the
    // framework.
    EXPECT_EQ(framework.CountCalls("SetEmitterTracking"), 0);
    world->SetParamBool(30003501, true);
    // Switched on with an intensity of 0, the world still gives no light, and the first argument
    // is 0. It becomes 1 once the intensity rises to 5, and going from 5 to 6 makes no further
    // call.
    EXPECT_EQ(framework.calls.back(), "SetEmitterTracking(0, 1)");
    world->SetParamFloat(30003503, 0, 5);
    EXPECT_EQ(framework.calls.back(), "SetEmitterTracking(1, 1)");
    world->SetParamFloat(30003503, 0, 6);
    EXPECT_EQ(framework.CountCalls("SetEmitterTracking"), 2);
}

TEST(World, ReadsRecordsOfAllVersions) {
    CZFrameworkStub framework;
    auto* written = framework.Make<CZWorld>();
    written->SetParamFloat(30003004, 0, 0.5f);
    written->SetParamFloat(30003010, 0, 0.25f);
    written->SetParamLong(30003102, 0, 7);
    MemoryOStream out;
    ASSERT_EQ(written->WriteData(out), kZDone);

    auto* read = framework.Make<CZWorld>();
    CZIMemoryStream in;
    out.OpenInput(&in);
    const CZStreamVersion now{6, 1, 0, 32};
    in.SetStreamVersion(&now);
    ASSERT_EQ(read->ReadData(in), kZDone);
    // Reaching the end shows that the reader takes exactly as many bytes as the writer produced.
    EXPECT_TRUE(in.IsAtEnd());
    EXPECT_EQ(read->GetLengthTolerance(), 0.5f);
    EXPECT_EQ(read->GetMergeTolerance(), 0.25f);
    EXPECT_EQ(read->GetRenderSettings().m_reflectionDepth, 7u);

    // Worlds from versions without these settings get the defaults of old streams.
    const std::string bytes = BytesFromHex("00 00 32 00000000 0000003f");
    const CZStreamVersion old{3, 0, 50, 0};
    in.SetView(bytes.data(), int64_t(bytes.size()));
    in.SetStreamVersion(&old);
    auto* ancient = framework.Make<CZWorld>();
    ASSERT_EQ(ancient->ReadData(in), kZDone);
    EXPECT_TRUE(in.IsAtEnd());
    EXPECT_EQ(ancient->GetLengthTolerance(), 0.5f);
    EXPECT_EQ(ancient->GetRenderSettings().m_stepTime, 250u);
    EXPECT_EQ(ancient->GetLightTracingSettings().m_bounces, 10u);

    // The last version without the merge tolerance has three floats, then five records of settings.
    constexpr int kSettingsSize = 31 + 17 + 41 + 67 + 85;
    // The floats are 0.5, 1 and 3, and the last is the scene radius. The 241 zero bytes stand for
    // the settings, and the reader must use up all of them to reach the end.
    const std::string recent =
        BytesFromHex("00 00 32 00000000 0000003f 0000803f 00004040") + std::string(kSettingsSize, 0);
    const CZStreamVersion before{5, 0, 104, 0};
    in.SetView(recent.data(), int64_t(recent.size()));
    in.SetStreamVersion(&before);
    auto* world = framework.Make<CZWorld>();
    ASSERT_EQ(world->ReadData(in), kZDone);
    EXPECT_TRUE(in.IsAtEnd());
    EXPECT_EQ(world->GetSceneRadius(), 3);
    // Not in this stream, so it is the default.
    EXPECT_EQ(world->GetMergeTolerance(), -0.01f);
    EXPECT_EQ(world->GetOrientationMode(), 5);
}

TEST(CameraOptions, ReadRecordsOfAllVersions) {
    // A mode of 2, display flags of 3 and one more byte. Build 827 takes that byte as the legacy
    // flag, while build 828 stops before it.
    const std::string bytes = BytesFromHex("02 03000000 01");
    for (int build : {827, 828}) {
        // The cast is needed because braces don't allow an int variable to be narrowed.
        const CZStreamVersion version{1, 0, int16_t(build), 0};
        CZIMemoryStream in;
        in.SetView(bytes.data(), int64_t(bytes.size()));
        in.SetStreamVersion(&version);
        CZCameraOptions options;
        bool legacyFlag = false;
        ASSERT_FALSE(ZFailed(options.Read(in, &legacyFlag)));
        EXPECT_EQ(in.IsAtEnd(), build == 827);
        EXPECT_EQ(legacyFlag, build == 827);
        EXPECT_EQ(options.mode, 2);
        EXPECT_TRUE(options.HasDisplayFlag(kZDisplayCameras));
    }
}

TEST(Universe, KeepsIndicesInStep) {
    CZFrameworkStub framework;
    CZUniverse& universe = framework.universe;
    EXPECT_EQ(universe.GetCurrentWorld(), nullptr);
    for (int i = 0; i < 3; i++) EXPECT_EQ(framework.AddWorld(), i);
    // The first world added became the current one, and later ones didn't replace it.
    EXPECT_EQ(universe.GetCurrentWorldIndex(), 0);
    auto* object = framework.Make<CZNullObject>();
    universe.AddObjectToWorld(object, 2);
    // Kept as a pointer, since this world's index is about to change.
    CZWorld* last = universe.GetWorld(2);

    universe.SetCurrentWorldIndex(2);
    // Removing world 1 moves world 2 down to index 1. The current index and the object's index
    // have to move with it, or both would point past the end.
    universe.RemoveWorld(universe.GetWorld(1));
    EXPECT_EQ(universe.GetCurrentWorld(), last);
    EXPECT_EQ(object->GetWorldIndex(), 1);
    universe.RemoveObject(object);
    EXPECT_EQ(last->GetObjects().GetCount(), 0);
    EXPECT_EQ(object->GetWorldIndex(), kZNoWorld);
    // The object has no world any more, and removing it again must be accepted.
    universe.RemoveObject(object);

    // Removing the current world makes world 0 current, and once that is gone too there is no
    // current index.
    universe.RemoveWorld(last);
    EXPECT_EQ(universe.GetCurrentWorldIndex(), 0);
    universe.RemoveWorld(universe.GetWorld(0));
    EXPECT_EQ(universe.GetCurrentWorldIndex(), kZNoWorld);
}
