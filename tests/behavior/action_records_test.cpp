// The stream records of all actions that play, switch or deform something, or call the page.
#include "animation/ks_anim_drivers.h"
#include "behavior/deform_actions.h"
#include "behavior/page_actions.h"
#include "behavior/param_actions.h"
#include "behavior/playback_actions.h"
#include "behavior/switch_actions.h"
#include "behavior_fixture.h"
#include "geometry/mesh_surface.h"
#include "material/material.h"
#include "material/movie.h"
#include "material/register_classes.h"
#include "material/sound.h"
#include "modelling/register_classes.h"
#include "scene/camera.h"
#include "scene/full_ks.h"
#include "scene/pose_mixer.h"
#include "scene/shape.h"
#include "support/record_fuzzer.h"
#include "support/records.h"

namespace {

// Holds one set of entities for the actions to work on, and writes and reads single records. The
// entities live as long as the test, so an action and its copy can refer to the same ones.
class ActionRecords : public BehaviorTest {
protected:
    // The classes are registered first, as the factory must know them to make an action from its
    // tag. The order below follows the references: the pose has to exist before the mixer is
    // attached to it, and the mixer and the keys before the driver is set up.
    ActionRecords() {
        RegisterMaterialClasses(framework.factory);
        RegisterModellingClasses(framework.factory);
        framework.AddWorld();
        shape = Address<CZShape>();
        state = Address<CZFullKS>();
        shape->SetKS(state);
        mesh = Address<CZMeshSurface>();
        shape->SetGeometry(mesh);
        material = Address<CZMaterial>();
        movie = Address<CZMovie>();
        sound = Address<CZSound>();
        camera = Address<CZCamera>();
        auto* map = Address<CZKeyedAnimMap_Vct3>();
        map->CreateKeyAt(0, false);
        map->CreateKeyAt(1, false);
        mixer = Address<CZPoseMixer>();
        mixer->Attach(state, kZMixerPriorityNormal);
        driver = Address<CZKSPosAnimDriver>();
        driver->Init(nullptr, 0, mixer, nullptr, map);
    }

    // Makes an entity that records can refer to. The counter is raised before use, so addresses
    // start at 1 and no two entities share one.
    template <class T>
    T* Address() {
        T* entity = framework.Make<T>();
        framework.AssignAddress(entity, ++m_lastAddress);
        return entity;
    }
    CZParamValue Number(float value) {
        CZParamValue number;
        number.SetFloat(value);
        return number;
    }

    // Makes an action and notes it for MakeAll, which would otherwise need a variable for each
    // one.
    template <class T>
    T* Add() {
        T* action = framework.Make<T>();
        m_made.push_back(action);
        return action;
    }
    // Makes an action of each class, with settings that differ from the defaults.
    std::vector<CZAction*> MakeAll() {
        Add<CZPlayAnimAction>()->SetDriver(driver);
        Add<CZPlayMovieAction>()->SetUp(movie);
        Add<CZPlaySoundAction>()->SetUp(sound);
        auto* toggle = Add<CZToggleParamAction>();
        toggle->SetValues(Number(2), Number(3));
        toggle->SetTargetAndStop(state, kZParamKSPositionX, 0);
        auto* set = Add<CZSetParamValAction>();
        set->SetUp(state, kZParamKSPosition, 0, driver);
        set->SetParamValue(kZParamSetValValue, Number(4));
        set->SetDuration(1);
        Add<CZGeomSwitchAction>()->SetUp(shape, mesh);
        Add<CZMaterialSwitchAction>()->SetUp(shape, material);
        Add<CZCameraSwitchAction>()->SetUp(camera);
        // One pose action for each part and one for the whole entity. A driver goes just with the
        // position and the local flag just with the scale, so records with and without them are
        // both covered.
        for (const int part :
             {int(kZParamKSPosition), int(kZParamKSOrientation), int(kZParamKSScale), kZWholeEntity}) {
            auto* pose = Add<CZPoseSwitchAction>();
            pose->SetUp(state, part, part == kZParamKSPosition ? driver : nullptr);
            pose->SetLocal(part == kZParamKSScale);
        }
        Add<CZPushSurfaceAction>()->SetUp(shape, 1, 2, 3);
        Add<CZBendDeformAction>()->SetShape(shape);
        Add<CZHyperlinkAction>()->SetParamString(kZParamHyperlinkText, 0, "Go()");
        Add<CZTooltipTextAction>()->SetUp(shape);
        Add<CZGotoTimeAction>()->SetTime(3);
        Add<CZControlTimeAction>();
        Add<CZDownloadZWSAction>()->SetParamString(kZParamDownloadURL, 0, "a.tks");
        Add<CZDeleteAction>()->SetUp(shape);
        // Hands the list over and leaves m_made empty. A second call in the same test then returns
        // new actions and not the earlier ones again.
        return std::exchange(m_made, {});
    }
    std::string Write(CZAction* action, int use) {
        FileOStream written;
        written.SetMode(use);
        EXPECT_EQ(action->WriteChunk(written), kZDone) << action->GetTypeId();
        return written.GetBytes();
    }
    // Creates the action from its tag, as a stream does, and reads its record; null for an unknown tag.
    CZAction* Read(const std::string& bytes, int use, int* status) {
        CZIMemoryStream stream;
        stream.SetData(bytes.data(), int64_t(bytes.size()));
        stream.SetStreamVersion(&kZWriterVersion);
        stream.SetMode(use);
        // Lets the values and the references be read in one go, as the record holds both.
        stream.SetPass(kZDataAndRefsPass);
        int tag = 0;
        // This uses up the tag, so ReadChunk below continues right behind it. For an unknown tag,
        // the action stays null and the status is the one from the failed creation.
        stream.ReadUShortToInt(&tag);
        CZAction* action = nullptr;
        *status = framework.CreateActionFromTag(tag, &action);
        if (action) *status = action->ReadChunk(stream);
        return action;
    }

    CZShape* shape;
    CZFullKS* state;
    CZMeshSurface* mesh;
    CZMaterial* material;
    CZMovie* movie;
    CZSound* sound;
    CZCamera* camera;
    CZPoseMixer* mixer;
    CZKSPosAnimDriver* driver;

private:
    int m_lastAddress = 0;
    std::vector<CZAction*> m_made;
};

}  // namespace

TEST_F(ActionRecords, ComeBackAsTheyWere) {
    framework.activeCamera = camera;
    framework.timelineMode = true;
    // Actions go to files as they were set up, but to the other kind of stream after a start. The
    // delete action is left out of that, since its target is the shape that its record must still
    // refer to.
    for (const int use : {int(kZStreamFile), int(kZStreamOfNames)}) {
        for (CZAction* action : MakeAll()) {
            // Start it, so that there are previous values to store.
            if (use == kZStreamOfNames && action->GetTypeId() != kZClassDeleteAction) action->Start(0);
            const std::string written = Write(action, use);
            int status = 0;
            CZAction* copy = Read(written, use, &status);
            ASSERT_TRUE(copy) << action->GetTypeId();
            EXPECT_EQ(status, kZDone) << action->GetTypeId();
            EXPECT_EQ(copy->GetTypeId(), action->GetTypeId());
            // Writing the copy again compares everything that the record holds without a getter
            // for each value. A setting that the reader drops would differ in the second record.
            // The hex form keeps the message readable when it fails.
            EXPECT_EQ(HexFromBytes(Write(copy, use)), HexFromBytes(written)) << action->GetTypeId();
            // References are resolved by address, so the copy must point to the very same entities
            // and not just to similar ones.
            for (int i = 0; i < action->GetOutputCount(); i++)
                EXPECT_EQ(copy->GetOutput(i), action->GetOutput(i)) << action->GetTypeId();
            for (int i = 0; i < action->GetInputCount(); i++)
                EXPECT_EQ(copy->GetInput(i), action->GetInput(i)) << action->GetTypeId();
        }
    }
}

TEST_F(ActionRecords, AreReadInOldForms) {
    // Reads a record as if the given version had written it. The reader must take the length and
    // layout from that version, not from the current one. The action is returned so that a caller
    // can look at the result.
    const auto read = [&](CZAction* action, const char* hex, int major, int minor, int build) {
        EXPECT_EQ(ReadDataOf(action, BytesFromHex(hex), {int16_t(major), int16_t(minor), int16_t(build), 0}),
                  kZDone)
            << action->GetTypeId() << " of " << build;
        return action;
    };
    const char* one = "0000803f";
    const std::string name = "00 ";
    read(framework.Make<CZPlayMovieAction>(), "00 01", 1, 0, 834);
    read(framework.Make<CZPlaySoundAction>(), "00 01", 1, 0, 815);
    read(framework.Make<CZToggleParamAction>(), "00 02000000 0000803f 02000000 0000803f 01 00000000", 1, 0,
         836);
    read(framework.Make<CZSetParamValAction>(), "00 01 02000000 0000803f", 1, 0, 808);
    read(framework.Make<CZSetParamValAction>(), "00 01 02000000 0000803f 0000803f", 3, 0, 26);
    std::string bend = name;
    for (int i = 0; i < 12; i++) bend += one;
    read(framework.Make<CZBendDeformAction>(), bend.c_str(), 1, 0, 803);

    const std::string pose =
        name + "0000803f 00000000 00000000 0000803f 00000000 00000000 00000000 0000803f 0000803f 0000803f";
    auto* old = framework.Make<CZPoseSwitchAction>();
    // The action is set up for the scale, but records of this age hold a complete pose. Starting
    // it after reading therefore sets the position too.
    old->SetUp(state, kZParamKSScale, nullptr);
    read(old, pose.c_str(), 1, 0, 826);
    old->Start(0);
    EXPECT_EQ(state->GetPosition().x, 1);

    // Some versions numbered the modes of downloads differently.
    for (const auto& [build, stored, mode] : {std::tuple{109, 1, 1}, {110, 1, 3}, {119, 3, 4}, {120, 3, 3}}) {
        // Builds 110 to 119 are the ones to translate: a stored 1 means mode 3 there, and a stored
        // 3 means mode 4. Builds 109 and 120 lie just outside and keep their numbers.
        auto* download = framework.Make<CZDownloadZWSAction>();
        read(download, (name + "00 0" + std::to_string(stored)).c_str(), 1, 5, build);
        EXPECT_EQ(download->GetParamLong(kZParamDownloadMode, 0), mode) << build;
    }

    // Up to 1.0.831, hold had the meaning of ignore.
    for (const auto& [build, endMode] : {std::pair{831, int(kZAnimIgnore)}, {832, int(kZAnimHold)}}) {
        // The mode is kept in the driver, which both passes share. Reading the older record
        // changes it to ignore, so it must be set to hold again before the next pass.
        driver->SetEndModes(kZAnimHold);
        auto* play = framework.Make<CZPlayAnimAction>();
        play->SetDriver(driver);
        MemoryOStream refs;
        // The references are enough here. The old meaning is applied while they are read, because
        // that is when the action gets to know its driver.
        play->WriteRefs(refs);
        CZIMemoryStream stream;
        refs.OpenInput(&stream);
        const CZStreamVersion version = {1, 0, int16_t(build), 0};
        stream.SetStreamVersion(&version);
        EXPECT_EQ(framework.Make<CZPlayAnimAction>()->ReadRefs(stream), kZDone);
        EXPECT_EQ(driver->GetAfterMode(), endMode) << build;
    }
}

// There is nothing to compare for damaged records. The test passes if reading them, and using what
// was accepted, gets through to the end.
TEST_F(ActionRecords, SurviveDamage) {
    FuzzLimits limits;
    limits.rounds = 300;
    for (CZAction* action : MakeAll()) {
        const int use = kZStreamOfNames;
        if (action->GetTypeId() != kZClassDeleteAction) action->Start(0);
        // Taken after the start, so that the damage can also hit the stored previous values.
        const std::string good = Write(action, use);
        FuzzRecord(
            good,
            [&](const uint8_t* bytes, size_t size) {
                int status = 0;
                CZAction* copy = Read(std::string(reinterpret_cast<const char*>(bytes), size), use, &status);
                // Damage to the tag can make it unknown, and then there is no action to use or
                // delete.
                if (!copy) return;
                // A copy whose reading failed may be half filled, so it isn't started. One that
                // was accepted has to bear a whole run, with whatever values the damage gave it.
                if (!ZFailed(status)) {
                    copy->Start(0);
                    copy->Stop();
                    copy->RestoreInitialState();
                }
                // Deleted in both cases, so that copies don't pile up over the 300 rounds of each
                // action.
                framework.Delete(copy);
            },
            limits);
        framework.Delete(action);
    }
}
