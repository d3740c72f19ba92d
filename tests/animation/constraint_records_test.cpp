// Constraints in streams, and how they react to the deletion of entities that they use.
#include <gtest/gtest.h>
#include <set>

#include "animation/bounding_cns.h"
#include "animation/constraint_scene.h"
#include "animation/contour_cns.h"
#include "animation/curve_cns.h"
#include "animation/surface_cns.h"
#include "core/byte_streams.h"
#include "persist/stream_reader.h"
#include "scene/composite_geometry.h"
#include "scene/universe.h"
#include "support/near.h"
#include "support/record_fuzzer.h"
#include "support/records.h"
#include "support/stream_builder.h"

namespace {

// Collects the written form of the constraints in the current world as hex strings. A multiset
// makes the comparison independent of the order of the processors, yet two constraints with equal
// records still count twice.
std::multiset<std::string> GetRecords(TestFramework& framework) {
    std::multiset<std::string> records;
    for (CZProcessor* processor : framework->GetCurrentWorld()->GetProcessors()) {
        FileOStream stream;
        // A constraint that fails to write is left out instead of stopping the collection. The
        // check for seven records in ComeBackAsTheyWere would notice the gap.
        if (processor->IsConstraint() && processor->WriteData(stream) == kZDone)
            records.insert(stream.GetHex());
    }
    return records;
}

// Writes a scene with constraints of each kind, and a group whose children are distributed along a curve.
std::string MakeStream(std::multiset<std::string>* records = nullptr) {
    // Six constraints hold one single box apiece and the seventh holds the group, which gives the
    // seven records that ComeBackAsTheyWere expects.
    ConstraintScene scene;
    CZShape* curve = scene.AddCurve({{0, 0, 0}, {20, 0, 0}, {20, 9, 0}}, false);
    CZShape* floor = scene.AddShape(scene.framework.Add<CZMeshGrid>(), {0, 0, 1});
    CZShape* wall = scene.AddBox({10, 6, 2}, {0, 0, 0});
    std::vector<CZShape*> boxes;
    for (int i = 0; i < 6; i++) boxes.push_back(scene.AddBox({1, 1, 1}, {float(i) * 3, 2, 5}));

    auto* onCurve = scene.Constrain<CZCurveCns>(boxes[0], curve);
    onCurve->SetParamBool(kZParamCurveCnsOrient, true);
    onCurve->SetParamFloat(kZParamCurveCnsTolerance, 0, 0.25f);
    onCurve->SetParamLong(kZParamCurveCnsUpMode, 0, 2);
    scene.Constrain<CZSurfaceCns>(boxes[1], floor)->SetParamFloat(kZParamSurfaceCnsStepLimit, 0, 0.5f);
    scene.Constrain<CZContourCns>(boxes[2], wall)->SetAxis(2);
    scene.Constrain<CZContourCns>(boxes[3], curve)->SetSlide(false);
    scene.Constrain<CZBoundingBoxCns>(boxes[4], wall->GetKS(), kZMixerPriorityBounds);
    auto* within = scene.Constrain<CZBoundingSphereCns>(boxes[5], wall->GetKS(), kZMixerPriorityBounds);
    within->SetParamBool(kZParamSphereCnsInside, true);

    // These children get no CZGroupCns, unlike the box in AddGroupWithBox. Their places come from
    // the curve constraint on the group, which ComeBackAsTheyWere relies on when it moves them
    // away.
    auto* group = scene.Add({0, 0, 0});
    group->SetKSAndGeom(group->GetKS(), scene.framework.Add<CZCompositeGeom>());
    for (int i = 0; i < 3; i++) scene.AddBox({1, 1, 1}, {4, float(i), 0}, group);
    auto* along = scene.Constrain<CZCurveCns>(group, curve);
    along->SetParamBool(kZParamCurveCnsMultiObject, true);
    along->SetParamBool(kZParamCurveCnsKeepApart, true);
    scene.Tick(20);  // until nothing moves any more
    // The records are taken with no tick before the stream is written, so both describe the same
    // state of the scene.
    if (records) *records = GetRecords(scene.framework);
    return WriteSceneStream(scene.framework);
}

// Returns the status of the reader and leaves the judgement to the caller: most tests demand
// kZDone, but the test with damaged streams accepts a failure too.
int Load(TestFramework& framework, const std::string& stream) {
    CZIMemoryStream input;
    input.SetView(stream.data(), int64_t(stream.size()));
    CZStreamVersion version;
    CZReaderZWS reader;
    return reader.ReadAll(input, framework, false, &version);
}

// A framework that is filled by Load doesn't go through the constructor of ConstraintScene, which
// starts the clock. So the clock must be started here before the ticks can update the scene.
void Play(TestFramework& framework) {
    framework->StartClock();
    for (int i = 0; i < 3; i++) framework.Tick(0.04f);
}

// The start of a record, which all constraints share.
void WriteBase(CZOStream& stream, const CZStreamVersion& version) {
    stream.WriteByte(0);  // no name
    stream.WriteByte(0);
    // The weight, which OldCurveConstraintsAreRead expects back as 0.5.
    stream.WriteFloat(0.5f);
    // This field exists from 3.0.38 on. The curve records of 1.x and the contour builds 24 and 25
    // go without it, while the contour builds 38 and 48 have it. Written for the wrong version, it
    // would shift whatever follows by its size.
    if (!ZIsVersionBefore(version, 3, 0, 38)) stream.WriteBool(false);
}

}  // namespace

TEST(ConstraintRecords, ComeBackAsTheyWere) {
    std::multiset<std::string> records;
    const std::string stream = MakeStream(&records);
    EXPECT_EQ(records.size(), 7u);
    TestFramework framework;
    ASSERT_EQ(Load(framework, stream), kZDone);
    EXPECT_EQ(GetRecords(framework), records);

    // Loading moves the mixers before the constraints. After that, the stream stays the same byte for byte.
    const std::string again = WriteSceneStream(framework);
    TestFramework other;
    // The second generation is compared with the third, not with the first, because the order of
    // the processors may differ only between the first two.
    ASSERT_EQ(Load(other, again), kZDone);
    EXPECT_TRUE(WriteSceneStream(other) == again);

    // The constraints still work, also for the children of the group.
    int held = 0;
    for (CZObject* object : framework->GetCurrentWorld()->GetObjects()) {
        if (!object->GetParent()->IsWorld()) {
            held++;
            // The curve lies in the plane z = 0, so a step of 1 along z takes the child off it.
            // The check after Play then demands a z of nearly 0 again, which only a working
            // constraint brings about.
            object->GetKS()->SetPosition(object->GetKS()->GetPosition() + CZVector3(0, 0, 1));
        }
    }
    // Without this count, the loop below would also pass if the children had been lost in loading,
    // since it accepts whatever lies directly in the world.
    EXPECT_EQ(held, 3);
    Play(framework);
    for (CZObject* object : framework->GetCurrentWorld()->GetObjects())
        EXPECT_TRUE(object->GetParent()->IsWorld() || std::fabs(object->GetKS()->GetPosition().z) < 1e-4f);
}

// Builds records by hand as the older versions laid them out, and checks what the reader makes of
// them, including the defaults for fields that a version didn't have yet.
TEST(ConstraintRecords, OldCurveConstraintsAreRead) {
    struct Case {
        CZStreamVersion version;
        int flags;
        int priority;  // after reading
        bool keepApart;
    };
    // Flags: project off, position by length, orient on; in later versions also several objects, kept apart.
    for (const Case& c : {
             // Flags of -1 mark the layout without a flag byte. Although 813 is a greater build
             // than 127, version 1.0 comes before 1.5, so isBefore is true for whatever build it
             // is asked about, and none of the later fields are written.
             Case{{1, 0, 813, 0}, -1, 5000, false},
             Case{{1, 5, 106, 0}, 0x06, 5000, false},
             Case{{1, 5, 124, 0}, 0x06, 77, false},
             Case{{1, 5, 125, 0}, 0x66, 77, true},
             Case{{1, 5, 126, 0}, 0x36, 77, true},
             Case{{1, 5, 127, 0}, 0x26, 77, true},
         }) {
        const auto isBefore = [&](int build) { return ZIsVersionBefore(c.version, 1, 5, build); };
        MemoryOStream stream;
        WriteBase(stream, c.version);
        stream.WriteFloat(0.75f);
        // The oldest layout has a float and a byte in this place. Such a constraint is expected to
        // project and to orient.
        if (c.flags < 0) {
            stream.WriteFloat(9);
            stream.WriteByte(1);
        } else {
            stream.WriteByte(c.flags);
        }
        stream.WriteFloat(0.125f);
        // From build 127 on, the first of these two floats is expected back as the search step.
        // Older records must yield 1.
        if (!isBefore(127)) {
            stream.WriteFloat(2);
            stream.WriteFloat(3);
        }
        // The axis is stored as a vector, but is checked as a preset: (0, 0, 1) must come back as
        // preset 2.
        CZVector3(0, 0, 1).Write(stream);
        if (!isBefore(126)) {
            stream.WriteByte(1);
            // From build 126 on, mode 3 is expected in the end, so the reader must not pass 200
            // on. Older records have no mode and yield 0.
            stream.WriteByte(200);  // no such mode
            for (int i = 0; i < 3; i++) CZVector3(0, 1, 0).Write(stream);
        }
        if (c.flags >= 0) {
            stream.WriteFloat(8);
            // Build 106 ends before the priority and must get 5000, whereas builds from 124 on
            // return the 77 written here.
            if (!isBefore(107)) stream.WriteLong(77);
        }

        CZCurveCns constraint;
        ASSERT_EQ(ReadDataOf(&constraint, stream.GetBytes(), c.version), kZDone) << c.version.build;
        EXPECT_EQ(constraint.GetPriority(), c.priority);
        EXPECT_EQ(constraint.GetParamBool(kZParamCurveCnsProject), c.flags < 0);
        EXPECT_TRUE(constraint.GetParamBool(kZParamCurveCnsOrient));
        EXPECT_EQ(constraint.GetParamBool(kZParamCurveCnsKeepApart), c.keepApart);
        EXPECT_EQ(constraint.GetParamFloat(kZParamCurveCnsTolerance, 0), 0.125f);
        EXPECT_EQ(constraint.GetParamFloat(kZParamCurveCnsSearchStep, 0), isBefore(127) ? 1 : 2);
        EXPECT_EQ(constraint.GetParamLong(kZParamCurveCnsAxisPreset, 0), 2);
        EXPECT_EQ(constraint.GetParamLong(kZParamCurveCnsUpMode, 0), isBefore(126) ? 0 : 3);
        EXPECT_EQ(constraint.GetWeight(), 0.5f);
    }
}

// The four builds stand for four layouts: 24 has a long for the flags, 25 a byte, 38 adds a byte
// for the face, and 48 sets one more flag.
TEST(ConstraintRecords, OldContourConstraintsAreRead) {
    for (const int16_t build : {int16_t(24), int16_t(25), int16_t(38), int16_t(48)}) {
        const CZStreamVersion version{3, 0, build, 0};
        MemoryOStream stream;
        WriteBase(stream, version);
        build < 25 ? stream.WriteLong(0) : stream.WriteByte(build < 48 ? 0x4 : 0xC);
        // A box has the faces 0 to 5, so 7 must be reduced to 5. Builds without this byte yield
        // face 0.
        if (build >= 38) stream.WriteByte(7);  // beyond the last face
        CZContourCns constraint;
        ASSERT_EQ(ReadDataOf(&constraint, stream.GetBytes(), version), kZDone) << build;
        EXPECT_EQ(constraint.GetParamBool(kZParamContourCnsInside), build < 25);
        // Builds 25 and 38 carry the same flag byte, 0x4, but only the later one may ignore the
        // offset. So the reader can't go by the flags alone.
        EXPECT_EQ(constraint.GetParamBool(kZParamContourCnsIgnoreOffset), build >= 38);
        EXPECT_TRUE(constraint.GetParamBool(kZParamContourCnsSlide));
        EXPECT_EQ(constraint.GetParamLong(kZParamContourCnsAxis, 0), build >= 38 ? 5 : 0);
    }
}

// Whichever entity is deleted, the rest of the scene keeps running.
TEST(ConstraintRecords, ScenesLiveOnWithoutAnyOne) {
    const std::string stream = MakeStream();
    const auto deleteEach = [&](const auto& getTable, const auto& deleteEntity) {
        // The count is known only after loading, so it starts at 1 to let the first round begin.
        // With three entities, the rounds delete the entries 0, 1 and 2 in turn. The break below
        // matters if the table is empty.
        for (int i = 0, count = 1; i < count; i++) {
            // Every round loads the scene afresh, so that exactly one entity is missing from an
            // otherwise complete scene.
            TestFramework framework;
            ASSERT_EQ(Load(framework, stream), kZDone);
            // The constraints run before the deletion, so that they have already worked with the
            // entity that is about to vanish.
            Play(framework);
            const auto& table = getTable(framework->GetCurrentWorld());
            count = table.GetCount();
            if (i == count) break;
            deleteEntity(framework.Get(), table[i]);
            Play(framework);
            EXPECT_FALSE(WriteSceneStream(framework).empty());
        }
    };
    deleteEach(
        [](CZWorld * world) -> auto& { return world->GetObjects(); },
        [](CZFramework* framework, CZObject* object) { framework->DeleteObject(object, true); });
    deleteEach(
        [](CZWorld * world) -> auto& { return world->GetProcessors(); },
        [](CZFramework* framework, CZProcessor* processor) { framework->DeleteProcessor(processor); });

    // Replace the geometry of each shape, and delete the old one.
    deleteEach(
        [](CZWorld * world) -> auto& { return world->GetObjects(); },
        [](CZFramework* framework, CZObject* object) {
            // The group has no mesh to replace, so its round merely plays the scene on.
            if (!object->IsShape()) return;
            auto* shape = static_cast<CZShape*>(object);
            CZGeometry* old = shape->GetGeometry();
            auto* mesh = static_cast<CZGeometry*>(framework->CreateDataMap(kZClassMeshCube));
            framework->AddDataMapToWorld(mesh, framework->GetUniverse()->GetCurrentWorldIndex());
            shape->SetGeometry(mesh);
            // The old geometry may go only when no shape owns it any more, so this must come after
            // SetGeometry.
            if (old->GetOwnerCount() == 0) framework->DeleteDataMap(old);
        });
}

TEST(ConstraintRecords, DamagedScenesDoNoHarm) {
    // In a compressed stream, a changed byte would mostly upset the decompression. Uncompressed,
    // the damage reaches the readers of the records.
    const std::string stream = StoreUncompressed(MakeStream());
    FuzzLimits limits;
    limits.rounds = 300;
    FuzzRecord(
        stream,
        [](const uint8_t* bytes, size_t size) {
            TestFramework framework;
            // The status is ignored on purpose: whether loading fails, stops halfway or succeeds,
            // the scene that results must still play and be destroyed without a crash.
            Load(framework, std::string(reinterpret_cast<const char*>(bytes), size));
            Play(framework);
        },
        limits);
}
