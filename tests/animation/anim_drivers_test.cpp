// How animation drivers map the time, and how they apply their values.
#include <gtest/gtest.h>

#include "animation/ks_anim_drivers.h"
#include "animation/value_anim_drivers.h"
#include "core/status.h"
#include "entity/clock.h"
#include "geometry/mesh_primitives.h"
#include "material/material.h"
#include "scene/full_ks.h"
#include "scene/pose_mixer.h"
#include "support/near.h"
#include "support/record_fuzzer.h"
#include "support/records.h"

namespace {

// Drives one object's x position from a clock the tests set by hand. MakeRamp builds a driver
// whose output shows its local time, RunAt moves the clock and updates the driver, and CountEvents
// tells how often the driver has reported the end of its play.
struct Drivers : testing::Test {
    Drivers() { framework.clock = clock; }

    template <class TMap>
    TMap* MakeMap(const std::vector<std::pair<float, typename TMap::Value>>& keys) {
        TMap* map = framework.Make<TMap>();
        for (const auto& [time, value] : keys) map->SetKeyValue(map->CreateKeyAt(time, false), value);
        return map;
    }

    // Makes a driver that sets x to the local time of the animation.
    CZFloatAnimDriver* MakeRamp(float start, float end) {
        auto* driver = framework.Make<CZFloatAnimDriver>();
        auto* map = MakeMap<CZKeyedAnimMap_Float>({{start, start}, {end, end}});
        // The null source leaves the driver to follow the framework's clock, which RunAt sets. The
        // record test further down passes an entity and a parameter here instead.
        driver->Init(nullptr, 0, map, state, kZParamKSPositionX);
        driver->OnActivated();
        return driver;
    }

    float RunAt(CZAnimDriver* driver, float time) {
        // The end lies far beyond the latest time used in these tests, 13, so the clock's own
        // range doesn't come into play.
        clock->SetEnd(1000);
        clock->SetTime(time);
        // An update also has to succeed when it applies nothing, as with kZAnimIgnore outside the
        // range of the keys.
        EXPECT_EQ(driver->Update(), kZDone);
        return state->GetPosition().x;
    }

    // The count runs on through a whole test, so expected values are totals and not events per
    // update.
    int CountEvents() { return framework.CountCalls("AddUniverseEventInfo"); }

    // Must be declared before the clock and the state, since their initializers call its Make. The
    // constructor's body runs after all three and can therefore hand over the clock.
    CZFrameworkStub framework;
    CZClock* clock = framework.Make<CZClock>();
    CZFullKS* state = framework.Make<CZFullKS>();
};

}  // namespace

TEST_F(Drivers, MapTheTimeOfTheirSource) {
    // Local time is (time - startTime) * speed, so 11 gives (11 - 10) * 2 = 2. Backwards it is
    // mirrored within the range: 11.5 gives 3, and 0 + 4 - 3 = 1. Looping adds or subtracts whole
    // lengths: with the range 1 to 3, 7.5 becomes 1.5, and 9.5 with start time 10 becomes -0.5 and
    // then 1.5. The last case has a range of length zero, where looping must still give the only
    // value.
    const struct {
        float start, end, speed, startTime;
        bool forward;
        int mode;
        float time, expected;
    } cases[] = {
        {0, 4, 2, 10, true, kZAnimIgnore, 11, 2},
        {0, 4, 2, 10, false, kZAnimIgnore, 11, 2},
        {0, 4, 2, 10, false, kZAnimIgnore, 11.5f, 1},
        {0, 4, 2, 10, true, kZAnimIgnore, 13, -7},  // nothing is applied
        {0, 4, 2, 10, true, kZAnimHold, 13, 4},
        {1, 3, 1, 0, true, kZAnimHold, 0.5f, 1},
        {1, 3, 1, 0, true, kZAnimLoop, 7.5f, 1.5f},
        {1, 3, 1, 10, true, kZAnimLoop, 9.5f, 1.5f},
        {1, 3, 1, 0, false, kZAnimLoop, 2, 2},
        {2, 2, 1, 0, true, kZAnimLoop, 9, 2},
    };
    framework.interactive = false;
    for (const auto& c : cases) {
        CZFloatAnimDriver* driver = MakeRamp(c.start, c.end);
        driver->SetSpeed(c.speed);
        driver->SetStartTime(c.startTime);
        driver->SetForward(c.forward);
        // The mode holds on both sides of the range: the looped case at 9.5 lies before the start,
        // the one at 7.5 behind the end.
        driver->SetParamLong(kZParamAnimEndMode, 0, c.mode);
        // No ramp reaches -7, so finding it afterwards proves that the driver left the target
        // alone. Resetting it for each case also removes the previous result.
        state->SetPosition({-7, 0, 0});
        EXPECT_FLOAT_EQ(RunAt(driver, c.time), c.expected) << c.time << ' ' << c.mode;
    }
}

TEST_F(Drivers, GoOnWhereTheyWerePaused) {
    CZFloatAnimDriver* driver = MakeRamp(0, 10);
    EXPECT_FLOAT_EQ(RunAt(driver, 3), 3);
    driver->Pause();
    EXPECT_FLOAT_EQ(RunAt(driver, 8), 3);
    // Resuming with true continues from the paused value. The clock went from 3 to 8 meanwhile, so
    // the play is shifted by 5: time 9 gives 4, and the end moves from 10 to 15.
    driver->Resume(true);
    EXPECT_FLOAT_EQ(RunAt(driver, 8), 3);
    EXPECT_FLOAT_EQ(RunAt(driver, 9), 4);
    EXPECT_FLOAT_EQ(driver->GetPlayEndTime(), 15);
    driver->SetParamBool(kZParamAnimPaused, true);
    // Resuming with false drops that shift, so the local time equals the clock's time again.
    driver->Resume(false);
    EXPECT_FLOAT_EQ(RunAt(driver, 9), 9);
}

// The event belongs to the first update beyond the end. Exactly at 4 there is none, 4.5 reports
// it, and 6 doesn't repeat it. Going back into the range at 2 makes the driver ready to report
// again at 7.
TEST_F(Drivers, TellTheEndOfThePlay) {
    CZFloatAnimDriver* driver = MakeRamp(0, 4);
    const struct {
        float time;
        int events;
        float x;
    } forward[] = {{1, 0, 1}, {4, 0, 4}, {4.5f, 1, 4}, {6, 1, 4}, {2, 1, 2}, {7, 2, 4}};
    for (const auto& c : forward) {
        EXPECT_FLOAT_EQ(RunAt(driver, c.time), c.x);
        EXPECT_EQ(CountEvents(), c.events) << c.time;
    }

    // Backwards, the play ends at the start. Before its start time, each update reports the end.
    driver->SetForward(false);
    // Activates the driver anew for the other direction. Time 3 is then local time 4 - 3 = 1,
    // still inside; 5 gives -1 and brings the third event, and 6 adds none.
    driver->OnActivated();
    RunAt(driver, 3);
    EXPECT_EQ(CountEvents(), 2);
    RunAt(driver, 5);
    RunAt(driver, 6);
    EXPECT_EQ(CountEvents(), 3);
    // Times 7 and 8 now both lie before the start time, and each adds an event, from 3 to 5.
    driver->SetStartTime(20);
    RunAt(driver, 7);
    RunAt(driver, 8);
    EXPECT_EQ(CountEvents(), 5);
}

TEST_F(Drivers, CheckWhatTheirParametersAreSetTo) {
    auto* positions = MakeRamp(0, 1);
    auto* orientations = framework.Make<CZOriAnimDriver>();
    // The order of the cases matters, because a refused value leaves the one set before: 5 and -1
    // keep the 4 of the float driver, and 2 and 4 keep the 3 of the orientation driver.
    const struct {
        CZAnimDriver* driver;
        int value, expected;
    } modes[] = {{positions, 2, 2},    {positions, 4, 4},    {positions, 5, 4},    {positions, -1, 4},
                 {orientations, 3, 3}, {orientations, 2, 3}, {orientations, 4, 3}, {orientations, 0, 0}};
    for (const auto& c : modes) {
        c.driver->SetParamLong(kZParamAnimInterp, 0, c.value);
        EXPECT_EQ(c.driver->GetParamLong(kZParamAnimInterp, 0), c.expected) << c.value;
    }
    positions->SetParamLong(kZParamAnimEndMode, 0, 6);
    EXPECT_EQ(positions->GetAfterMode(), kZAnimIgnore);
    positions->SetParamBool(kZParamAnimLoop, true);
    EXPECT_EQ(positions->GetBeforeMode(), kZAnimLoop);
    // Speed has a lower limit, so 0 is raised to 0.01.
    positions->SetParamFloat(kZParamAnimSpeed, 0, 0);
    EXPECT_FLOAT_EQ(positions->GetSpeed(), 0.01f);
    // Tension is limited to 1, and it is kept in the animation map, not in the driver.
    positions->SetParamFloat(kZParamAnimTension, 0, 3);
    EXPECT_FLOAT_EQ(positions->GetAnimMap()->GetTension(), 1);
}

TEST_F(Drivers, AddToWhatTheTargetHolds) {
    CZFloatAnimDriver* driver = MakeRamp(0, 1);
    driver->SetAdditive(true);
    EXPECT_EQ(driver->GetInputCount(), 3);
    state->SetPosition({2, 0, 0});
    // Each update adds to what the target holds at that moment, so the same time applied twice
    // accumulates: 2 + 0.5 = 2.5, then 3.
    EXPECT_FLOAT_EQ(RunAt(driver, 0.5f), 2.5f);
    EXPECT_FLOAT_EQ(RunAt(driver, 0.5f), 3);

    // The new rotation is applied first, then the present one.
    const CZOrientation aboutX = CZOrientation::FromAngles({1, 0, 0}),
                        aboutZ = CZOrientation::FromAngles({0, 0, 1});
    state->SetOrientation(aboutX);
    auto* turn = framework.Make<CZOriAnimDriver>();
    turn->Init(nullptr, 0, MakeMap<CZKeyedAnimMap_Ori>({{0, aboutZ}}), state, kZParamKSOrientation);
    turn->SetAdditive(true);
    turn->ApplyAtStart();
    EXPECT_TRUE(Near(state->GetRotation().GetMatrix(), (aboutX * aboutZ).GetMatrix()));

    auto* material = framework.Make<CZMaterial>();
    material->SetParamColor(kZParamMaterialColor, 0, {0.5f, 0.5f, 0.5f});
    auto* color = framework.Make<CZColorAnimDriver>();
    color->Init(nullptr, 0, MakeMap<CZKeyedAnimMap_Color>({{0, {0.8f, 0.2f, 0}}}), material,
                kZParamMaterialColor);
    color->SetAdditive(true);
    color->ApplyAtStart();
    CZColor mixed;
    material->GetParamColor(kZParamMaterialColor, 0, &mixed);
    // The sum is limited per channel: 0.5 + 0.8 is cut to 1, while 0.5 + 0.2 = 0.7 and 0.5 + 0 =
    // 0.5 stay.
    EXPECT_TRUE(Near(mixed, {1, 0.7f, 0.5f}));
}

TEST_F(Drivers, MoveVertices) {
    auto* mesh = framework.Make<CZMeshGrid>();
    mesh->GetBoundingBox();
    auto* map = framework.Make<CZKeyedAnimMap_Geom>();
    // A copy, taken before the loop moves the vertex, as all expected positions are relative to
    // it.
    const CZVector3 before = mesh->GetPosition(0);
    for (const float time : {0.0f, 2.0f}) {
        // The mesh itself is the source of each key, so it has to be changed before the capture.
        // The keys hold offsets 0 and 2 at the times 0 and 2, which makes the offset equal to the
        // time in between.
        mesh->GetPositions()[0] = before + CZVector3(0, time, 0);
        map->CaptureKeyFromGeometry(map->CreateKeyAt(time, false), mesh);
    }
    auto* driver = framework.Make<CZGeomAnimDriver>();
    driver->Init(nullptr, 0, map, mesh);
    RunAt(driver, 0.5f);
    EXPECT_TRUE(Near(mesh->GetPosition(0), before + CZVector3(0, 0.5f, 0)));
    // Without looping, time 9 stays at the last key, hence the offset 2.
    driver->SetParamBool(kZParamAnimLoop, false);
    RunAt(driver, 9);
    EXPECT_TRUE(Near(mesh->GetPosition(0), before + CZVector3(0, 2, 0)));
}

// Adds a mixer between the drivers and the object. Pose drivers write their wishes to the mixer,
// and the object's pose changes when the mixer is updated, so tests call mixer->Update() before
// they look at the state.
struct PoseDrivers : Drivers {
    CZPoseMixer* mixer = framework.Make<CZPoseMixer>();
    CZFullKS* parent = framework.Make<CZFullKS>();
    PoseDrivers() { mixer->Attach(state, kZMixerPriorityNormal); }

    template <class TDriver, class TMap>
    TDriver* Play(CZFullKS* reference, TMap* map) {
        auto* driver = framework.Make<TDriver>();
        driver->Init(nullptr, 0, mixer, reference, map);
        return driver;
    }
};

TEST_F(PoseDrivers, WishForPosesInAnotherFrame) {
    parent->SetPosition({10, 0, 0});
    parent->SetScale({2, 1, 1});
    auto* position = Play<CZKSPosAnimDriver>(parent, MakeMap<CZKeyedAnimMap_Vct3>({{0, {1, 2, 3}}}));
    auto* scale = Play<CZKSSclAnimDriver>(parent, MakeMap<CZKeyedAnimMap_Vct3>({{0, {2, -0.001f, 0}}}));
    position->ApplyAtStart();
    scale->ApplyAtStart();
    mixer->Update();
    // The parent's frame applies scale and then offset: x is 10 + 2 * 1 = 12. The scales multiply
    // to 2 * 2 = 4, and factors too close to zero are moved to a magnitude of 0.01 that keeps the
    // sign, so -0.001 becomes -0.01 and 0 becomes 0.01.
    EXPECT_TRUE(Near(state->GetPosition(), {12, 2, 3}));
    EXPECT_TRUE(Near(state->GetScale(), {4, -0.01f, 0.01f}));

    // A driver without a reference frame can't be relative.
    position->SetReferenceKS(nullptr);
    EXPECT_FALSE(position->IsRelative());
    position->SetParamBool(kZParamAnimRelative, true);
    EXPECT_FALSE(position->IsRelative());
    // Giving up the reference must also take the driver off the parent's list of users.
    EXPECT_LT(parent->GetInputUsers().IndexOf(position), 0);
    position->ApplyAtStart();
    mixer->Update();
    EXPECT_TRUE(Near(state->GetPosition(), {1, 2, 3}));
}

TEST_F(PoseDrivers, SayWhichChannelsTheyReadAndWrite) {
    auto* driver = Play<CZKSOriAnimDriver>(nullptr, framework.Make<CZKeyedAnimMap_Ori>());
    // Two inputs are always there. A reference frame adds one at index 2, and an additive driver
    // adds the mixer's orientation as the last, so both together make four. Additive drivers write
    // to the offset channel, a different one from the channel they read.
    const struct {
        bool additive, relative;
        int inputs, output;
    } cases[] = {{false, false, 2, kZMixOrientation},
                 {true, false, 3, kZMixOrientationOffset},
                 {true, true, 4, kZMixOrientationOffset},
                 {false, true, 3, kZMixOrientation}};
    for (const auto& c : cases) {
        driver->SetAdditive(c.additive);
        // The reference has to be set before the relative flag, which is refused without one.
        driver->SetReferenceKS(c.relative ? parent : nullptr);
        driver->SetRelative(c.relative);
        // Stops the test on a wrong count, because the indices used below are derived from it.
        ASSERT_EQ(driver->GetInputCount(), c.inputs);
        EXPECT_EQ(driver->GetOutput(0).entity, mixer);
        EXPECT_EQ(driver->GetOutput(0).paramId, c.output);
        if (c.relative) {
            EXPECT_EQ(driver->GetInput(2).entity, parent);
        }
        if (c.additive) {
            const CZSlot last = driver->GetInput(c.inputs - 1);
            EXPECT_EQ(last.entity, mixer);
            EXPECT_EQ(last.paramId, kZMixOrientation);
        }
    }
}

TEST_F(PoseDrivers, RecordsComeBackByteForByte) {
    const auto check = [this]<class TDriver>(TDriver* driver) {
        // Speed, direction and the additive flag differ from what a new driver has, so a setting
        // lost in reading would show up in the second record.
        driver->SetSpeed(2);
        driver->SetForward(false);
        driver->SetAdditive(true);
        driver->SetExcluded(true);
        driver->SetParamLong(kZParamAnimEndMode, 0, kZAnimLoop);
        int address = 1;
        // References are written as addresses, so everything the driver refers to needs one before
        // the record is made. They are forgotten at the end, and the next driver starts from 1
        // again.
        for (CZEntity* entity : std::initializer_list<CZEntity*>{driver->GetAnimMap(), driver->GetTarget(),
                                                                 parent, clock, state})
            framework.AssignAddress(entity, address++);
        FileOStream written, again;
        ASSERT_FALSE(ZFailed(driver->WriteChunk(written)));
        int status = 0;
        auto* copy = ReadCopy<TDriver>(&framework, written, &status);
        ASSERT_FALSE(ZFailed(status)) << driver->GetTypeId();
        copy->WriteChunk(again);
        EXPECT_EQ(again.GetHex(), written.GetHex()) << driver->GetTypeId();
        // Equal bytes don't show whether reading also registered the copy as an owner of its map,
        // so this is checked separately.
        EXPECT_GE(copy->GetAnimMap()->FindOwner(copy), 0);
        framework.ForgetAddresses();
    };
    check(MakeRamp(0, 1));
    check(Play<CZKSPosAnimDriver>(parent, framework.Make<CZKeyedAnimMap_Vct3>()));
    check(Play<CZKSOriAnimDriver>(nullptr, framework.Make<CZKeyedAnimMap_Ori>()));
    // This driver takes its time from the parent's x position and not from the clock, so its
    // record includes a reference to a source.
    auto* followed = framework.Make<CZVct3AnimDriver>();
    followed->Init(parent, kZParamKSPositionX, framework.Make<CZKeyedAnimMap_Vct3>(), state,
                   kZParamKSPosition);
    check(followed);
    auto* vertices = framework.Make<CZGeomAnimDriver>();
    vertices->Init(nullptr, 0, framework.Make<CZKeyedAnimMap_Geom>(), framework.Make<CZMeshGrid>());
    check(vertices);
}

TEST_F(PoseDrivers, DamagedRecordsDoNoHarm) {
    const auto fuzz = [this]<class TDriver>(TDriver* driver) {
        int address = 1;
        for (CZEntity* entity : std::initializer_list<CZEntity*>{driver->GetAnimMap(), driver->GetTarget(),
                                                                 parent, clock, state})
            framework.AssignAddress(entity, address++);
        FileOStream record;
        // Data and references are written directly, without the chunk around them, to match the
        // two read calls below.
        driver->WriteData(record);
        driver->WriteRefs(record);
        FuzzRecord(record.GetBytes(), [&](const uint8_t* bytes, size_t size) {
            CZIMemoryStream stream;
            stream.SetView(bytes, int64_t(size));
            stream.SetStreamVersion(&kZWriterVersion);
            auto* read = framework.Make<TDriver>();
            // References are read only after the data was accepted, but activation and update
            // follow in either case, so a driver that was read halfway has to cope with them too.
            if (!ZFailed(read->ReadData(stream))) read->ReadRefs(stream);
            read->OnActivated();
            read->Update();
            framework.Delete(read);
        });
        framework.ForgetAddresses();
        // Many of the drivers read above may have found the real map by its address. Once they are
        // deleted, the original driver must be its only owner again.
        EXPECT_EQ(driver->GetAnimMap()->GetOwnerCount(), 1);
    };
    fuzz(Play<CZKSPosAnimDriver>(parent, MakeMap<CZKeyedAnimMap_Vct3>({{0, {1, 2, 3}}, {1, {0, 0, 0}}})));
    fuzz(MakeRamp(0, 4));
}
