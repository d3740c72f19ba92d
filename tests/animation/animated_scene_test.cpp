// Keyed animation in a running scene: read from a stream, played, edited and deleted.
#include <gtest/gtest.h>

#include "animation/ks_anim_drivers.h"
#include "animation/ks_edit_driver.h"
#include "animation/param_edit_driver.h"
#include "animation/shape_mixer.h"
#include "animation/value_anim_drivers.h"
#include "core/status.h"
#include "entity/clock.h"
#include "framework/input_handler.h"
#include "framework/stub_processor.h"
#include "framework/update_scheduler.h"
#include "geometry/mesh_primitives.h"
#include "material/material.h"
#include "modelling/copy_geometry.h"
#include "persist/stream_reader.h"
#include "scene/composite_geometry.h"
#include "scene/composite_object.h"
#include "scene/group_cns.h"
#include "scene/null_object.h"
#include "scene/pose_lookup.h"
#include "scene/pose_mixer.h"
#include "scene/shape.h"
#include "scene/universe.h"
#include "scene/world.h"
#include "support/memory_ostream.h"
#include "support/near.h"
#include "support/records.h"
#include "support/stream_builder.h"
#include "support/test_framework.h"

namespace {

// Works for each kind of keyed map, since the value type comes from TMap::Value. The index that
// CreateKeyAt returns is used at once to set the value of the new key, so a later key can't
// disturb it.
template <class TMap>
TMap* MakeMap(TestFramework& framework, const std::vector<std::pair<float, typename TMap::Value>>& keys) {
    auto* map = framework.Add<TMap>();
    for (const auto& [time, value] : keys) map->SetKeyValue(map->CreateKeyAt(time, false), value);
    return map;
}

// Creates a driver of type TDriver that moves the object through its pose mixer. The temporary
// TDriver only supplies the type id, so the cast always fits the class asked for. The mixer is
// fetched with the driver's own priority, and Init runs before AddProcessor, so the driver is
// connected when it joins the scene. Keys are relative to the reference pose: with a reference at
// x = 5, a key at x = 1 puts the object at x = 6. With a null reference they are places in the
// world.
template <class TDriver, class TMap>
TDriver* AnimatePose(TestFramework& framework, CZObject* object, CZFullKS* reference, TMap* map) {
    auto* driver = static_cast<TDriver*>(framework->CreateProcessor(TDriver().GetTypeId()));
    CZPoseMixer* mixer = framework->GetPoseMixer(object->GetKS(), driver->GetPriority(), true);
    driver->Init(nullptr, 0, mixer, reference, map);
    framework->AddProcessor(driver, true);
    return driver;
}

struct GroupWithMember {
    CZObject* group;
    CZObject* member;
};

// Makes a world with a group that moves its only member along.
GroupWithMember AddGroupWithMember(TestFramework& framework) {
    CZWorld* world = framework->CreateWorld();
    auto* group = framework.Add<CZCompositeObject>();
    auto* member = framework.Add<CZNullObject>();
    world->AddChild(group);
    group->AddChild(member);
    TieToGroup(framework, member->GetKS(), group->GetKS());
    return {group, member};
}

// The angle is in radians, about the z axis. A quarter turn is kZPi / 2, or about 1.57.
CZOrientation Turn(float z) {
    return CZOrientation::FromAngles({0, 0, z});
}

// A path from (0, 0, 0) to (4, 0, 0) in four seconds, with a quarter turn on the way.
std::string WritePathScene() {
    // This framework ends with the function, so a test that reads the returned bytes shares no
    // objects with the scene that wrote them.
    TestFramework framework;
    CZWorld* world = framework->CreateWorld();
    auto* object = framework.Add<CZNullObject>();
    object->SetName("wanderer");
    world->AddChild(object);
    AnimatePose<CZKSPosAnimDriver>(framework, object, nullptr,
                                   MakeMap<CZKeyedAnimMap_Vct3>(framework, {{0, {0, 0, 0}}, {4, {4, 0, 0}}}));
    AnimatePose<CZKSOriAnimDriver>(framework, object, nullptr,
                                   MakeMap<CZKeyedAnimMap_Ori>(framework, {{0, Turn(0)}, {4, Turn(1.5f)}}));
    return WriteSceneStream(framework);
}

// Returns void because ASSERT_EQ needs that. A failed read leaves this helper before the clock is
// started, but it doesn't end the calling test. The clock mustn't loop, or scene time would jump
// back while the test counts seconds.
void Load(TestFramework& framework, const std::string& bytes) {
    ASSERT_EQ(ReadSceneStream(framework, bytes), kZDone);
    framework->GetClock()->SetLooping(false);
    framework->GetClock()->Run();
}

// Searches the current world only, compares case as well, and returns the first match. The result
// is null if there is none, so callers check it before use.
CZObject* FindObject(CZFramework* framework, const char* name) {
    for (CZObject* object : framework->GetCurrentWorld()->GetObjects())
        if (strcmp(object->GetName(), name) == 0) return object;
    return nullptr;
}

// Records the entity of each universe event without looking further at it, so tests count the
// entries for the driver they care about. It registers itself on construction and removes itself
// on destruction. It must therefore be declared after the framework, so that it is destroyed
// first.
class EndWatcher : public IZUniverseEventHandler {
public:
    explicit EndWatcher(CZFramework* framework) : m_framework(framework) {
        framework->AddUniverseEventHandler(this);
    }
    ~EndWatcher() { m_framework->RemoveUniverseEventHandler(this); }
    void OnUniverseEvent(CZEntity* entity) override { ended.push_back(entity); }
    std::vector<CZEntity*> ended;

private:
    CZFramework* m_framework;
};

// A deformer that lifts the first vertex by one.
class Lift : public CZGeomModifier {
public:
    // The target is set before LinkSlots runs, as the slots of this modifier depend on it. Reset
    // goes the opposite way: it unlinks while m_target is still set, and only then clears it.
    explicit Lift(CZGeometry* target) : m_target(target) { LinkSlots(); }
    int GetTypeId() const override { return kZClassGeomModifier; }
    void Reset() override {
        UnlinkSlots();
        m_target = nullptr;
        CZGeomModifier::Reset();
    }
    bool IsDeformer() const override { return true; }
    int GetInputCount() const override { return 1; }
    // Input and output are the same slot, because Update changes the vertices in place: the result
    // depends on what is already there.
    CZSlot GetInput(int slot) const override { return GetOutput(slot); }
    CZGeometry* GetTargetGeometry() const override { return m_target; }
    int Update() override {
        const CZGeometryAccess access(m_target, kZGeomReadPositions | kZGeomWritePositions);
        // Adds to the current height instead of setting one. Two passes without fresh vertices in
        // between would lift the vertex by two, which lets tests detect whether the vertices were
        // rewritten before each pass.
        m_target->GetPositions()[0].z += 1;
        return kZDone;
    }

private:
    CZGeometry* m_target;
};

}  // namespace

TEST(AnimatedScene, PlaysFromAStreamToItsEnd) {
    const std::string stream = WritePathScene();
    TestFramework framework;
    Load(framework, stream);
    CZObject* object = FindObject(framework, "wanderer");
    ASSERT_TRUE(object);
    const CZFullKS& state = *object->GetKS();
    auto* driver = static_cast<CZKSPosAnimDriver*>(framework->FindProcessorByType(kZClassKSPosAnimDriver));
    ASSERT_TRUE(driver);
    // Each tick is a tenth of a second, so run(10) plays one second. The path covers one unit a
    // second, which makes the returned x equal to the time played on the path.
    const auto run = [&](int ticks) {
        for (int i = 0; i < ticks; i++) framework.Tick(0.1f);
        return state.GetPosition().x;
    };

    // Play forwards, then backwards.
    for (int second = 1; second <= 3; second++) {
        EXPECT_NEAR(run(10), float(second), 1e-3f);
        // The turn of 1.5 is spread over four seconds, which gives 0.375 a second and 1.125 after
        // three.
        EXPECT_NEAR(state.GetOrientation().GetAngles().z, 0.375f * float(second), 1e-3f);
    }
    driver->SetForward(false);
    // The clock is now at 3.5. Playing backwards mirrors the whole path instead of turning round
    // at the present place: x is 4 - 3.5 = 0.5, not 3 - 0.5 = 2.5.
    EXPECT_NEAR(run(5), 0.5f, 1e-3f);

    // Pause, and continue from there.
    driver->SetForward(true);
    driver->SetStartTime(3);
    // The clock reaches 4, and the path now starts at 3, so one second of it has been played.
    EXPECT_NEAR(run(5), 1, 1e-3f);
    driver->Pause();
    EXPECT_NEAR(run(20), 1, 1e-3f);
    driver->Resume(true);
    // The clock went from 4 to 6 during the pause and is now at 7. Resuming leaves out the two
    // paused seconds, so the path has been played for 7 - 3 - 2 = 2 seconds.
    EXPECT_NEAR(run(10), 2, 1e-3f);

    // Play to the end, which is reported once, then in a loop, which has no end.
    EndWatcher watcher(framework);
    // The clock goes on to 11, well past the end of the path, so x must stop exactly at the last
    // key. Many ticks follow the end, which shows that it isn't reported again in each of them.
    EXPECT_FLOAT_EQ(run(40), 4);
    EXPECT_EQ(std::count(watcher.ended.begin(), watcher.ended.end(), driver), 1);
    driver->SetParamBool(kZParamAnimLoop, true);
    driver->Resume(false);
    driver->SetStartTime(framework->GetClock()->GetTime());
    // Nine seconds from the new start are two full rounds of four seconds and one second more, so
    // x is 1. The count below stays at 1 although the path has passed its last key twice.
    EXPECT_NEAR(run(90), 1, 1e-3f);
    EXPECT_EQ(std::count(watcher.ended.begin(), watcher.ended.end(), driver), 1);
}

TEST(AnimatedScene, PathsFollowAMovingGroup) {
    TestFramework framework;
    CZWorld* world = framework->CreateWorld();
    auto* group = framework.Add<CZCompositeObject>();
    auto* object = framework.Add<CZNullObject>();
    world->AddChild(group);
    group->AddChild(object);
    auto* driver = AnimatePose<CZKSPosAnimDriver>(framework, object, nullptr,
                                                  MakeMap<CZKeyedAnimMap_Vct3>(framework, {{0, {1, 0, 0}}}));
    driver->SetParamBool(kZParamAnimLoop, false);

    // The driver was made with a null reference. Retargeting gives it the pose of the group, which
    // the relative mode below needs.
    framework->RetargetKSAnimDrivers(object, group);
    EXPECT_EQ(driver->GetReferenceKS(), group->GetKS());
    driver->SetRelative(true);
    group->GetKS()->SetPosition({5, 0, 0});
    // The clock isn't started in this test, so the update is requested by hand. The key at x = 1
    // is then added to the group at x = 5, which gives 6.
    framework->GetUpdateScheduler()->RequestUpdate();
    framework.Tick(0.1f);
    EXPECT_TRUE(Near(object->GetKS()->GetPosition(), {6, 0, 0}));
}

// A click can move a group and stop a member's path, in any order. It can also place the member elsewhere.
TEST(AnimatedScene, StoppedPathsStayInTheirGroup) {
    struct Case {
        bool stopsFirst, placesMember;
        float x;
    };
    // In all three cases the path holds the member at x = 1 while the group is at 0, and then the
    // group moves to 5. The member must end at 1 + 5 = 6, even if the path is stopped after the
    // group has moved but before the next pass. An offset taken at that moment would be 1 - 5 = -4
    // and leave the member at 1. A member that was placed by hand stays at 20 and isn't shifted to
    // 25.
    for (const Case& c : {Case{true, false, 6}, Case{false, false, 6}, Case{false, true, 20}}) {
        TestFramework framework;
        const auto [group, object] = AddGroupWithMember(framework);
        auto* driver = AnimatePose<CZKSPosAnimDriver>(
            framework, object, group->GetKS(), MakeMap<CZKeyedAnimMap_Vct3>(framework, {{0, {1, 0, 0}}}));
        // Puts the member on its path while the group is still at the origin. The distance of 1
        // between them is what must survive the steps below.
        framework.Tick(0.1f);
        if (c.stopsFirst) framework->DeactivateProcessor(driver);
        group->GetKS()->SetPosition({5, 0, 0});
        if (c.placesMember) object->GetKS()->SetPosition({20, 0, 0});
        if (!c.stopsFirst) framework->DeactivateProcessor(driver);
        framework->GetUpdateScheduler()->RequestUpdate();
        framework.Tick(0.1f);
        EXPECT_TRUE(Near(object->GetKS()->GetPosition(), {c.x, 0, 0})) << c.stopsFirst << c.placesMember;
    }
}

TEST(AnimatedScene, MergedPathsStillFollowTheirObject) {
    std::string stream;
    {
        // The inner scope destroys the first framework before the stream is read, so only the
        // bytes can connect the two scenes.
        TestFramework framework;
        CZWorld* world = framework->CreateWorld();
        auto* wagon = framework.Add<CZNullObject>();
        auto* bird = framework.Add<CZNullObject>();
        world->AddChild(wagon);
        world->AddChild(bird);
        wagon->GetKS()->SetPosition({5, 0, 0});
        AnimatePose<CZKSPosAnimDriver>(framework, bird, wagon->GetKS(),
                                       MakeMap<CZKeyedAnimMap_Vct3>(framework, {{0, {1, 0, 0}}}));
        stream = WriteSceneStream(framework);
    }
    TestFramework framework;
    // The world exists before the merge, and the loaded objects must join it instead of bringing a
    // world of their own. The count of two below checks this.
    const CZWorld* world = framework->CreateWorld();
    ASSERT_EQ(ReadSceneStream(framework, stream, kZReaderModeMerge), kZDone);
    framework.Tick(0.1f);
    ASSERT_EQ(world->GetObjects().GetCount(), 2);
    // The bird was added second, so it has index 1. It is at 5 + 1 = 6 only if its driver refers
    // to the loaded wagon after the merge. Without that reference it would be at 1.
    EXPECT_TRUE(Near(world->GetObjects()[1]->GetKS()->GetPosition(), {6, 0, 0}));
}

// Edited members of a group follow the group from their new poses. For each object, only the edited parts of
// the pose change.
TEST(AnimatedScene, EditsOfPosesStay) {
    TestFramework framework;
    CZWorld* world = framework->CreateWorld();
    auto* group = framework.Add<CZCompositeObject>();
    world->AddChild(group);
    CZObject* children[2];
    for (CZObject*& child : children) {
        child = framework.Add<CZNullObject>();
        child->GetKS()->SetPosition({1, 1, 1});
        group->AddChild(child);
        TieToGroup(framework, child->GetKS(), group->GetKS());
    }
    // Lets the constraints run once with the group at the origin, so the edits below change
    // members that already follow it.
    framework.Tick(0.1f);

    auto* edit = static_cast<CZKSEditDriver*>(framework->CreateProcessor(kZClassKSEditDriver));
    // Starts with no part marked as edited, so only the parts set below can change.
    edit->ClearEdits();
    for (CZObject* child : children)
        edit->AddTarget(framework->GetPoseMixer(child->GetKS(), kZMixerPriorityGroup, true));
    // Targets are numbered in the order in which they were added, so 0 and 1 match the children.
    // Child 0 gets a new position only, and child 1 a new orientation only.
    edit->SetPosition(0, {3, 0, 0});
    edit->SetOrientationAngles(1, {0, 0, 1});
    // Only two targets were added, so index 2 belongs to neither child. The output of child 1 must
    // still stand for position and orientation alone.
    edit->SetScale(2, {9, 9, 9});
    EXPECT_EQ(edit->GetOutput(1).paramId, kZMixPosOri);
    // The driver is deleted once its edits are made, so the pointer mustn't be used after the
    // tick. This address turns null instead, which makes the deletion visible.
    const CZEntityAddr alive(edit);
    framework->AddProcessor(edit, true);
    framework.Tick(0.1f);
    EXPECT_EQ(alive.GetEntity(), nullptr);

    // The first round leaves the group at the origin and shows the edits themselves. The second
    // moves it by 10 and shows that the constraints start from the edited poses: child 0 goes from
    // 3 to 13, and child 1 from 1 to 11 with its new angle.
    for (const float moved : {0.0f, 10.0f}) {
        group->GetKS()->SetPosition({moved, 0, 0});
        framework->GetUpdateScheduler()->RequestUpdate();
        framework.Tick(0.1f);
        EXPECT_TRUE(Near(children[0]->GetKS()->GetPosition(), {moved + 3, 0, 0}));
        EXPECT_TRUE(Near(children[1]->GetKS()->GetPosition(), {moved + 1, 1, 1}));
        EXPECT_TRUE(Near(children[1]->GetKS()->GetOrientation().GetAngles(), {0, 0, 1}));
    }
}

// Each value is set once. Values for deleted objects are skipped.
TEST(AnimatedScene, EditsOfParametersAreMadeInTheNextPass) {
    TestFramework framework;
    framework->CreateWorld();
    auto* object = framework.Add<CZNullObject>();
    for (const bool reversed : {false, true}) {
        auto* gone = framework.Add<CZNullObject>();
        auto* edit = static_cast<CZParamEditDriver*>(framework->CreateProcessor(kZClassParamEditDriver));
        edit->SetEntryCount(3);
        CZParamValue value;
        for (int i = 0; i < 3; i++) {
            value.SetFloat(float(i));
            // Entry 0 is for the object that gets deleted. Entries 1 and 2 set the same parameter
            // of the other object to 1 and 2, so the one applied last decides: 2 in normal order,
            // 1 in reversed order.
            edit->SetEntry(i, CZEntityAddr((i ? object : gone)->GetKS(), kZParamKSPositionX), value);
        }
        edit->SetReversed(reversed);
        // Keeps the driver after its pass, because the test goes on using it. It then has to be
        // deleted explicitly at the end of the round.
        edit->KeepAlive();
        framework->AddProcessor(edit, true);
        // The object goes after its entry was stored but before the pass that would apply it, so
        // the driver meets an address without an entity.
        framework->DeleteObject(gone, false);
        framework.Tick(0.1f);
        EXPECT_EQ(object->GetKS()->GetPosition().x, reversed ? 1 : 2);
        // All values were made in the tick, so a second update has nothing left to set.
        EXPECT_EQ(edit->Update(), kZNothingToDo);

        // A kept edit driver doesn't count as a pending edit, which would block dragging.
        EXPECT_FALSE(framework->GetUpdateScheduler()->IsGraphDirty());
        value.SetFloat(7);
        // Setting a value makes this entry pending again, and no other. If entry 2 were applied
        // again too, x would end at 2 in normal order instead of 7.
        edit->SetValue(1, value);
        framework.Tick(0.1f);
        EXPECT_EQ(object->GetKS()->GetPosition().x, 7);
        framework->DeleteProcessor(edit);
    }
}

TEST(AnimatedScene, KeptEditsComeBeforeWhatReadsThem) {
    TestFramework framework;
    framework->CreateWorld();
    CZFullKS* edited = framework.Add<CZNullObject>()->GetKS();
    CZFullKS* other = framework.Add<CZNullObject>()->GetKS();
    // Builds a stub processor by hand. The link callback declares what it reads and writes before
    // the stub is added, so the framework knows its dependencies from the start.
    const auto addStub = [&framework](auto link) {
        auto* stub = new StubProcessor("", nullptr);
        stub->SetFramework(framework);
        stub->MarkLoaded();
        link(stub);
        framework->AddProcessor(stub, true);
    };
    // This writer has nothing to do with the edit driver, but the reader below depends on both.
    // The edit must thus find its place among processors that are sorted for other reasons.
    addStub([&](StubProcessor* writer) { writer->Write(other); });
    auto* edit = static_cast<CZParamEditDriver*>(framework->CreateProcessor(kZClassParamEditDriver));
    edit->SetEntryCount(1);
    CZParamValue value;
    value.SetFloat(3);
    edit->SetEntry(0, CZEntityAddr(edited, kZParamKSPositionX), value);
    edit->KeepAlive();
    framework->AddProcessor(edit, true);
    // The reader stores what it finds during its own update. If it ran before the edit, or not at
    // all, the edited value of 3 wouldn't show up here.
    float seen = 0;
    addStub([&](StubProcessor* reader) {
        reader->Read(other);
        // The edit writes a single coordinate, while the reader asks for the whole pose. The order
        // is right only if a part counts as a dependency of the whole.
        reader->Read(edited, kZWholeEntity);
        reader->onUpdate = [&] { seen = edited->GetPosition().x; };
    });
    framework.Tick(0.1f);
    EXPECT_EQ(seen, 3);
}

TEST(ShapeMixer, BlendsTheVerticesThatAllHave) {
    CZFrameworkStub framework;
    CZShape* shapes[3];
    for (int i = 0; i < 3; i++) {
        auto* mesh = framework.Make<CZMeshGrid>();
        // Each mesh has one more division than the one before, so the vertex counts grow. The x of
        // a vertex tells which mesh it came from, and y holds its index.
        mesh->SetParamLong(kZParamGridDivisionsU, 0, i + 1);
        // Builds the mesh with its new divisions first. Otherwise the loop below would use an
        // outdated vertex count, and a later build would overwrite its positions.
        mesh->GetBoundingBox();
        for (int v = 0; v < mesh->GetVertexCount(); v++) mesh->GetPositions()[v] = {float(i), float(v), 0};
        shapes[i] = framework.Make<CZShape>();
        shapes[i]->SetKSAndGeometry(framework.Make<CZFullKS>(), mesh);
    }
    auto* mixer = framework.Make<CZShapeMixer>();
    mixer->Attach(shapes[0], shapes[1], shapes[2]);
    shapes[0]->GetKS()->SetPosition({1, 0, 0});
    shapes[1]->GetKS()->SetPosition({-3, 0, 0});
    CZGeometry* output = shapes[2]->GetGeometry();
    const int common = shapes[0]->GetGeometry()->GetVertexCount();
    ASSERT_LT(common, output->GetVertexCount());

    const int changes = output->GetPositionChangeCount();
    EXPECT_EQ(mixer->Update(), kZDone);
    EXPECT_NE(output->GetPositionChangeCount(), changes);
    // The output stands at 0, between the sources at 1 and -3. That is a quarter of the way from
    // the first to the second, so the second weighs 1 / 4, and x is 0.75 * 0 + 0.25 * 1 = 0.25.
    // The next vertex exists only in the larger meshes and keeps its x of 2.
    EXPECT_TRUE(Near(output->GetPosition(common - 1), {0.25f, float(common - 1), 0}));
    EXPECT_TRUE(Near(output->GetPosition(common), {2, float(common), 0}));

    // A shape at rest isn't changed, or the ray tracer would never finish its picture.
    const int mixed = output->GetPositionChangeCount();
    EXPECT_EQ(mixer->Update(), kZDone);
    EXPECT_EQ(output->GetPositionChangeCount(), mixed);

    mixer->SetAutomatic(false);
    // With the automatic weight off, the factor is the share of the first shape, and x is 1 -
    // weight. Factors above 1 are limited to 1. A negative one changes nothing, so the second row
    // depends on the weight of 1 that the first row leaves behind.
    const struct {
        float factor, weight;
        int status;
    } cases[] = {{1.5f, 1, kZDone}, {-1, 1, kZNothingToDo}, {0.3f, 0.3f, kZDone}};
    for (const auto& c : cases) {
        mixer->SetParamFloat(0, 0, c.factor);
        EXPECT_EQ(mixer->Update(), c.status);
        EXPECT_FLOAT_EQ(mixer->GetParamFloat(0, 0), c.weight);
        EXPECT_TRUE(Near(output->GetPosition(0), {1 - c.weight, 0, 0}));
    }

    // A mesh with changed parameters is rebuilt before the mixer writes its vertices, not after.
    output->SetParamLong(kZParamGridDivisionsU, 0, 5);
    mixer->Update();
    // This call would rebuild a mesh whose parameters are still marked as changed, and so wipe out
    // the blend. The weight is still 0.3, so x must remain 1 - 0.3 = 0.7.
    output->GetBoundingBox();
    EXPECT_TRUE(Near(output->GetPosition(0), {0.7f, 0, 0}));

    // The shapes get distinct addresses before the mixer is written, so that the copy can be
    // connected to the same three. Writing the copy must then give the same bytes again.
    for (int i = 0; i < 3; i++) framework.AssignAddress(shapes[i], i + 1);
    FileOStream written, again;
    ASSERT_EQ(mixer->WriteChunk(written), kZDone);
    int status = 0;
    auto* copy = ReadCopy<CZShapeMixer>(&framework, written, &status);
    ASSERT_EQ(status, kZDone);
    copy->WriteChunk(again);
    EXPECT_EQ(again.GetHex(), written.GetHex());
    framework.Delete(shapes[0]);
    // Nothing is checked here beyond the call itself: the mixer has to cope with the loss of one
    // of its sources.
    mixer->Update();
}

// Deleting any entity of a running scene does no harm to the rest.
TEST(AnimatedScene, AnythingCanBeDeletedWhileItRuns) {
    struct Scene {
        TestFramework framework;
        std::vector<CZEntity*> entities;
    };
    const auto build = [](Scene* scene) {
        TestFramework& framework = scene->framework;
        CZWorld* world = framework->CreateWorld();
        std::vector<CZShape*> shapes;
        // The shapes depend on each other on purpose. Shapes 0 and 1 follow paths relative to
        // shape 3 and are the sources of the mixer, and shape 2 receives the blend. The x of shape
        // 3 also drives the color of shape 0. Deleting one entity therefore affects several
        // others.
        for (int i = 0; i < 4; i++) {
            auto* shape = framework.Add<CZShape>();
            shape->SetGeometry(framework.Add<CZMeshGrid>());
            shape->SetMaterial(framework.Add<CZMaterial>());
            world->AddChild(shape);
            shapes.push_back(shape);
        }
        auto* path = MakeMap<CZKeyedAnimMap_Vct3>(framework, {{0, {0, 0, 0}}, {2, {1, 1, 1}}});
        for (CZShape* shape : {shapes[0], shapes[1]})
            AnimatePose<CZKSPosAnimDriver>(framework, shape, shapes[3]->GetKS(), path);
        AnimatePose<CZKSOriAnimDriver>(framework, shapes[0], nullptr,
                                       MakeMap<CZKeyedAnimMap_Ori>(framework, {{0, Turn(0)}, {2, Turn(1)}}));
        auto* color = static_cast<CZColorAnimDriver*>(framework->CreateProcessor(kZClassColorAnimDriver));
        color->Init(shapes[3]->GetKS(), kZParamKSPositionX,
                    MakeMap<CZKeyedAnimMap_Color>(framework, {{0, {1, 0, 0}}}), shapes[0]->GetMaterial(),
                    kZParamMaterialColor);
        framework->AddProcessor(color, true);
        auto* morph = static_cast<CZGeomAnimDriver*>(framework->CreateProcessor(kZClassGeomAnimDriver));
        auto* forms = framework.Add<CZKeyedAnimMap_Geom>();
        forms->CaptureKeyFromGeometry(forms->CreateKeyAt(0, false), shapes[1]->GetGeometry());
        morph->Init(nullptr, 0, forms, shapes[1]->GetGeometry());
        framework->AddProcessor(morph, true);
        auto* mixer = static_cast<CZShapeMixer*>(framework->CreateProcessor(kZClassShapeMixer));
        mixer->Attach(shapes[0], shapes[1], shapes[2]);
        framework->AddProcessor(mixer, true);
        framework->GetClock()->Run();
        // One tick brings the whole scene into motion before anything is deleted. Shape 3 is moved
        // after it, so the deletion meets a scene with changes still to be processed.
        framework.Tick(0.1f);
        shapes[3]->GetKS()->SetPosition({1, 2, 3});  // the paths of others are relative to it

        const auto add = [scene](const auto& list) {
            scene->entities.insert(scene->entities.end(), list.begin(), list.end());
        };
        add(world->GetObjects());
        add(world->GetProperties());
        add(world->GetDataMaps());
        add(world->GetProcessors());
    };

    // The real number isn't known until a scene has been built, so 1 just lets the loop start.
    // Each round builds a new scene in the same way, so index i stands for the same entity, and
    // one round deletes one entity.
    size_t count = 1;
    for (size_t i = 0; i < count; i++) {
        Scene scene;
        build(&scene);
        count = scene.entities.size();
        CZEntity* entity = scene.entities[i];
        SCOPED_TRACE(entity->GetTypeId());
        // The world and its own pose and geometry aren't deleted one by one. In the other rounds
        // the world goes as a whole, through DeleteWorld.
        if (entity == scene.framework->GetCurrentWorld() ||
            entity == scene.framework->GetCurrentWorld()->GetKS() ||
            entity == scene.framework->GetCurrentWorld()->GetCompositeGeom())
            continue;
        scene.framework->DeleteEntityLater(entity);
        // The deletion is deferred, so the ticks first let it happen and then run the remaining
        // scene without the entity. Deleting the world afterwards checks that what is left can
        // still be taken down.
        for (int tick = 0; tick < 3; tick++) scene.framework.Tick(0.1f);
        scene.framework->DeleteWorld(0);
        scene.framework.Tick(0.1f);
    }
    // Without this, a scene with too few entities would end the loop early and the test would pass
    // with little tested.
    EXPECT_GT(count, 25u);
}

// Deformers work on the animated vertices, whichever of the two was added first. The rest shape isn't used
// until the animation ends.
TEST(AnimatedScene, DeformersBendAnimatedGeometries) {
    for (const bool deformerFirst : {true, false}) {
        TestFramework framework;
        CZWorld* world = framework->CreateWorld();
        auto* mesh = framework.Add<CZMeshGrid>();
        mesh->GetBoundingBox();
        mesh->SetFrozen(true);
        // Stores the vertices while nothing has moved them yet. RestorePositions goes back to them
        // below, after the corner was raised for the key.
        mesh->StoreRestPositions();
        auto* shape = framework.Add<CZShape>();
        shape->SetGeometry(mesh);
        world->AddChild(shape);

        // Must be a copy, because the vertex itself changes in the next lines.
        const CZVector3 corner = mesh->GetPosition(0);
        auto* forms = framework.Add<CZKeyedAnimMap_Geom>();
        mesh->GetPositions()[0] = corner + CZVector3(0, 5, 0);
        forms->CaptureKeyFromGeometry(forms->CreateKeyAt(0, false), mesh);
        mesh->RestorePositions();

        auto* copy = static_cast<CZCopyGeometry*>(framework->CreateProcessor(kZClassCopyGeometry));
        copy->SetShape(shape);
        framework->AddProcessor(copy, true);
        auto* driver = static_cast<CZGeomAnimDriver*>(framework->CreateProcessor(kZClassGeomAnimDriver));
        driver->Init(nullptr, 0, forms, mesh);
        driver->SetParamBool(kZParamAnimLoop, false);
        if (deformerFirst) framework.Add<Lift>(mesh);
        framework->AddProcessor(driver, true);
        if (!deformerFirst) framework.Add<Lift>(mesh);
        // The processor that brings back the rest shape is switched off while the animation writes
        // the same vertices, and is active again once the driver is deactivated.
        EXPECT_FALSE(copy->IsActive());
        for (int tick = 0; tick < 3; tick++) {
            framework->GetUpdateScheduler()->RequestUpdate();
            framework.Tick(0.1f);
            // The key adds 5 to y and the deformer adds 1 to z. The height must stay at 1 in all
            // three passes: it would grow to 2 and 3 if the animation didn't rewrite the vertices
            // first, and would be lost if the deformer ran before it.
            EXPECT_TRUE(Near(mesh->GetPosition(0), corner + CZVector3(0, 5, 1))) << deformerFirst;
        }
        driver->SetParamBool(kZParamProcessorActive, false);
        EXPECT_TRUE(copy->IsActive());
        framework.Tick(0.1f);
        EXPECT_TRUE(Near(mesh->GetPosition(0), corner + CZVector3(0, 0, 1))) << deformerFirst;
    }
}

// A map is deleted with its last driver.
TEST(AnimatedScene, MapsGoWithTheirLastDriver) {
    TestFramework framework;
    framework->CreateWorld();
    auto* path = MakeMap<CZKeyedAnimMap_Vct3>(framework, {{0, {0, 0, 0}}});
    // Watches the map without keeping it alive. It still gives the map after the first deletion,
    // as the second driver uses it, and null after the second.
    const CZEntityAddr alive(path);
    CZKSPosAnimDriver* drivers[2];
    for (auto*& driver : drivers)
        driver = AnimatePose<CZKSPosAnimDriver>(framework, framework.Add<CZNullObject>(), nullptr, path);
    framework->DeleteProcessor(drivers[0]);
    EXPECT_EQ(alive.GetEntity(), path);
    framework->DeleteProcessor(drivers[1]);
    EXPECT_EQ(alive.GetEntity(), nullptr);
}

// Three children follow their group. One of them is moved by a driver, but still turns with the group.
TEST(AnimatedScene, GroupsMoveWhatNothingElseMoves) {
    TestFramework framework;
    CZWorld* world = framework->CreateWorld();
    auto* group = framework.Add<CZCompositeObject>();
    world->AddChild(group);
    CZObject* children[3];
    for (int i = 0; i < 3; i++) {
        children[i] = framework.Add<CZNullObject>();
        children[i]->GetKS()->SetPosition({float(i), 0, 0});
        group->AddChild(children[i]);
        TieToGroup(framework, children[i]->GetKS(), group->GetKS());
    }
    auto* driver = AnimatePose<CZKSPosAnimDriver>(
        framework, children[1], nullptr,
        MakeMap<CZKeyedAnimMap_Vct3>(framework, {{0, {0, 5, 0}}, {10, {10, 5, 0}}}));
    framework->GetClock()->SetLooping(false);
    framework->GetClock()->Run();

    // A quarter turn moves the other two, and turns all three.
    group->GetKS()->SetOrientation(Turn(kZPi / 2));
    framework.Tick(1);
    // A quarter turn about the origin takes {2, 0, 0} to {0, 2, 0}.
    EXPECT_TRUE(children[2]->GetKS()->GetPosition().NearlyEquals({0, 2, 0}, 1e-4f));
    // After one second the path is at {1, 5, 0}. It has no reference, so the turn of the group
    // doesn't change this position, only the orientation checked below.
    EXPECT_TRUE(children[1]->GetKS()->GetPosition().NearlyEquals({1, 5, 0}, 1e-3f));
    for (const CZObject* child : children)
        EXPECT_TRUE(child->GetKS()->GetOrientation().IsNear(Turn(kZPi / 2), 1e-3f));

    // When its animation is deactivated, the child stays in place, and follows the group from there.
    driver->SetParamBool(kZParamProcessorActive, false);
    framework.Tick(1);
    const CZVector3 left = children[1]->GetKS()->GetPosition();
    EXPECT_TRUE(left.NearlyEquals({1, 5, 0}, 1e-3f));
    group->GetKS()->SetPosition({0, 0, 3});
    framework.Tick(1);
    // The offset must be taken from where the animation left the child. Based on its first place,
    // {1, 0, 0}, the turn and the shift of the group would bring it to {0, 1, 3} instead of {1, 5,
    // 3}.
    EXPECT_TRUE(children[1]->GetKS()->GetPosition().NearlyEquals(left + CZVector3{0, 0, 3}, 1e-3f));
}

// A driver can move a member of a group, whether the driver or the constraint to the group was added first.
TEST(AnimatedScene, ValuesMoveWhatAGroupHolds) {
    for (const bool isTiedLast : {false, true}) {
        TestFramework framework;
        CZWorld* world = framework->CreateWorld();
        auto* group = framework.Add<CZCompositeObject>();
        world->AddChild(group);
        auto* object = framework.Add<CZNullObject>();
        group->AddChild(object);
        auto* tie = static_cast<CZGroupCns*>(framework->CreateProcessor(kZClassGroupCns));
        tie->Attach(group->GetKS(), framework->GetPoseMixer(object->GetKS(), kZMixerPriorityGroup, true),
                    true);
        if (!isTiedLast) framework->AddProcessor(tie, true);
        auto* driver = static_cast<CZVct3AnimDriver*>(framework->CreateProcessor(kZClassVct3AnimDriver));
        // This driver writes the position of the pose directly instead of going through a mixer,
        // so it competes with the constraint for the same value.
        driver->Init(nullptr, 0, MakeMap<CZKeyedAnimMap_Vct3>(framework, {{0, {0, 0, 0}}, {10, {10, 0, 0}}}),
                     object->GetKS(), kZParamKSPosition);
        framework->AddProcessor(driver, true);
        if (isTiedLast) framework->AddProcessor(tie, true);
        framework->GetClock()->Run();
        framework.Tick(1);
        framework.Tick(1);
        // The path has reached 2 after two seconds. If the constraint had the last word, the
        // object would be back with its group at 0.
        EXPECT_NEAR(object->GetKS()->GetPosition().x, 2, 1e-3f) << isTiedLast;
    }
}

// An additive animation of a member counts as a change only if it moves. Views use the change count to decide
// whether to draw again.
TEST(AnimatedScene, WhatIsAddedToAMemberOfAGroupCountsWhenItMoves) {
    for (const bool moves : {true, false}) {
        TestFramework framework;
        const auto [cabinet, drawer] = AddGroupWithMember(framework);
        auto* driver = static_cast<CZFloatAnimDriver*>(framework->CreateProcessor(kZClassFloatAnimDriver));
        driver->Init(nullptr, 0, MakeMap<CZKeyedAnimMap_Float>(framework, {{0, 1}, {10, moves ? 11 : 1}}),
                     drawer->GetKS(), kZParamKSPositionY);
        driver->SetAdditive(true);
        framework->AddProcessor(driver, true);
        framework->GetClock()->Run();
        framework.Tick(1);
        // The first tick moves the drawer in both cases, from 0, so changes are compared only from
        // the second on. After tick i the key value is 1 + i, so y is 3 after the second. It must
        // be added to the place the group gives, not to the last result, or even the constant 1
        // would pile up.
        for (int i = 2; i < 5; i++) {
            const int count = drawer->GetKS()->GetChangeCount();
            framework.Tick(1);
            EXPECT_NEAR(drawer->GetKS()->GetPosition().y, moves ? 1 + i : 1, 1e-3f);
            EXPECT_EQ(drawer->GetKS()->GetChangeCount() != count, moves);
        }
    }
}

// While an animation slides a drawer forwards, the drawer still follows its cabinet sideways. Before and
// after the animation, it follows in all directions.
TEST(AnimatedScene, GroupsMoveTheCoordinatesThatAreNotAnimated) {
    TestFramework framework;
    const auto [cabinet, drawer] = AddGroupWithMember(framework);
    auto* driver = static_cast<CZFloatAnimDriver*>(framework->CreateProcessor(kZClassFloatAnimDriver));
    driver->Init(nullptr, 0, MakeMap<CZKeyedAnimMap_Float>(framework, {{2, 2}, {4, 4}}), drawer->GetKS(),
                 kZParamKSPositionY);
    framework->AddProcessor(driver, true);
    framework->GetClock()->SetLooping(false);
    framework->GetClock()->Run();
    // One row for each second. At 1 the animation hasn't begun, and the drawer takes both
    // coordinates from the cabinet. From 2 to 4, y equals the time, while x still follows from 5
    // to 6. After the end the drawer keeps its lead: when the cabinet goes from {6, 1, 0} to {7,
    // 2, 0}, it goes from {6, 4, 0} to {7, 5, 0}.
    const CZVector3 places[][2] = {
        // the cabinet, the drawer
        {{5, 1, 0}, {5, 1, 0}}, {{5, 1, 0}, {5, 2, 0}}, {{6, 1, 0}, {6, 3, 0}}, {{6, 1, 0}, {6, 4, 0}},
        {{6, 1, 0}, {6, 4, 0}}, {{7, 2, 0}, {7, 5, 0}}, {{7, 3, 0}, {7, 6, 0}},
    };
    for (const auto& [cabinetPlace, drawerPlace] : places) {
        cabinet->GetKS()->SetPosition(cabinetPlace);
        framework.Tick(1);
        EXPECT_TRUE(Near(drawer->GetKS()->GetPosition(), drawerPlace, 1e-3f));
    }
}

// A lamp follows its group before and after an animation that moves it on a path of its own.
TEST(AnimatedScene, GroupsMoveWhatIsOutsideItsAnimation) {
    TestFramework framework;
    const auto [group, lamp] = AddGroupWithMember(framework);
    auto* driver = static_cast<CZKSPosAnimDriver*>(framework->CreateProcessor(kZClassKSPosAnimDriver));
    auto* map = MakeMap<CZKeyedAnimMap_Vct3>(framework, {{2, {2, 0, 0}}, {4, {4, 0, 0}}});
    driver->Init(nullptr, 0, framework->GetPoseMixer(lamp->GetKS(), kZMixerPriorityNormal, true), nullptr,
                 map);
    framework->AddProcessor(driver, true);
    framework->GetClock()->SetLooping(false);
    framework->GetClock()->Run();
    // The group is at y = 1 to 7 in these seven seconds. The lamp follows it in the first, is on
    // its path from 2 to 4 whatever the group does, and stays at {4, 0, 0} in the fifth. Following
    // starts again from the group's place at that time, y = 5, so the lamp is at y = 1 when the
    // group reaches 6.
    const CZVector3 places[] = {{0, 1, 0}, {2, 0, 0}, {3, 0, 0}, {4, 0, 0}, {4, 0, 0}, {4, 1, 0}, {4, 2, 0}};
    for (int i = 0; i < int(std::size(places)); i++) {
        group->GetKS()->SetPosition({0, float(i + 1), 0});
        framework.Tick(1);
        EXPECT_TRUE(Near(lamp->GetKS()->GetPosition(), places[i], 1e-3f)) << i;
    }
}
