/*
 * Runs the deformers for waves, skin, bends and pushes on one grid mesh, and checks an updater
 * that collects its inputs from a hierarchy of objects. The fixture stores the rest positions of
 * the mesh once. Most tests then change a parameter, a state or the time, let the copy processor
 * bring the rest positions back, run the deformer, and compare the vertices with a snapshot taken
 * before. That order matters, because the deformers and the copy all write to the same vertices.
 * Other tests check when a processor asks for an update and what is left when a shape is deleted.
 */
#include <cmath>
#include <gtest/gtest.h>

#include "core/rect.h"
#include "core/scalar.h"
#include "core/status.h"
#include "entity/clock.h"
#include "entity/mouse_state.h"
#include "framework/update_scheduler.h"
#include "geometry/mesh_primitives.h"
#include "modelling/bend_deform.h"
#include "modelling/copy_geometry.h"
#include "modelling/push_surface_deform.h"
#include "modelling/skin_deformer.h"
#include "modelling/wave_deformer.h"
#include "platform/message_loop.h"
#include "scene/bbox_updater.h"
#include "scene/camera.h"
#include "scene/composite_geometry.h"
#include "scene/composite_object.h"
#include "scene/full_ks.h"
#include "scene/shape.h"
#include "support/allocation_counter.h"
#include "support/framework_stub.h"
#include "support/memory_ostream.h"
#include "support/recording_port.h"
#include "support/test_framework.h"

namespace {

constexpr CZStreamVersion kCurrent{6, 1, 0, 32};

// The one mesh, its state and its shape are shared by everything that a test adds, so a test that
// deforms the mesh must take its snapshot of the rest form first.
class Deformers : public testing::Test {
protected:
    Deformers() {
        clock = framework.Make<CZClock>();
        framework.clock = clock;
        mesh = framework.Make<CZMeshGrid>();
        // This must happen while the mesh is still flat and before a deformer runs, since these
        // are the positions that copy->Update() puts back.
        mesh->StoreRestPositions();
        state = framework.Make<CZFullKS>();
        shape = framework.Make<CZShape>();
        shape->SetKSAndGeometry(state, mesh);
        copy = framework.Make<CZCopyGeometry>();
        copy->SetShape(shape);
    }

    // Makes a processor from its record and the given references, as in a stream.
    template <class T>
    T* ReadProcessor(const T& source, const std::vector<CZEntity*>& references, bool withCount) {
        MemoryOStream stream;
        stream.SetStreamVersion(&kCurrent);
        // The source only lends its parameters to the record. The processor under test is the new
        // one that reads them.
        const_cast<T&>(source).WriteData(stream);
        // All addresses are given out before the first reference is written, starting at 1 in the
        // order of the list.
        int address = 1;
        for (CZEntity* reference : references) framework.AssignAddress(reference, address++);
        for (size_t i = 0; i < references.size(); i++) {
            // The first reference stands alone, and a count precedes the others. Three references
            // are written as the first, the number 2, and then the other two. A single reference
            // gets no count.
            if (withCount && i == 1) stream.WriteLong(int(references.size()) - 1);
            framework.WriteEntityRef(stream, references[i]);
        }
        // The data comes before the references in the stream, so ReadData must run before
        // ReadRefs. Being at the end afterwards proves that reading takes exactly as many bytes as
        // were written.
        CZIMemoryStream input;
        stream.OpenInput(&input);
        T* processor = framework.Make<T>();
        processor->SetFramework(&framework);
        EXPECT_EQ(processor->ReadData(input), kZDone);
        EXPECT_EQ(processor->ReadRefs(input), kZDone);
        EXPECT_TRUE(input.IsAtEnd());
        return processor;
    }

    // The access stays open until the vector is filled. The result is a copy, so later updates of
    // the mesh don't change a snapshot.
    std::vector<CZVector3> GetPositions() {
        CZGeometryAccess access(mesh, kZGeomReadPositions);
        return {mesh->GetPositions(), mesh->GetPositions() + mesh->GetVertexCount()};
    }

    CZFrameworkStub framework;
    CZClock* clock;
    CZMeshGrid* mesh;
    CZFullKS* state;
    CZShape* shape;
    CZCopyGeometry* copy;
};

}  // namespace

TEST_F(Deformers, WavesTravelAndLeaveNoTrace) {
    CZWaveDeform settings;
    settings.SetParamFloat(kZParamWaveAmplitude, 0, 1);
    settings.SetParamFloat(kZParamWaveFrequency, 0, 0.5f);
    settings.SetParamFloat(kZParamWaveLength, 0, 4);
    CZWaveDeform* wave = ReadProcessor(settings, {shape}, false);
    const std::vector<CZVector3> rest = GetPositions();

    // At a quarter of its length, the wave is at the top, and half a period later at the bottom.
    const int crest = mesh->FindVertex({1, 0, 0}, 0.1f);
    // A frequency of 0.5 makes a period of two seconds, so the crest is at 1, then at -1 after one
    // second, and at 1 again after two.
    for (float time : {0.0f, 1.0f, 2.0f}) {
        clock->SetTime(time);
        // The copy runs first in each frame, so that the wave starts from the rest positions and
        // not from its own last result.
        copy->Update();
        wave->Update();
        EXPECT_NEAR(mesh->GetPosition(crest).z, time == 1 ? -1 : 1, 1e-5);
    }

    // A minute of updates allocates no memory.
    CZGeometryAccess(mesh, kZGeomReadRenderVertices).Close();
    {
        // The render vertices were requested once just before, so what their first use allocates
        // isn't counted. The 1500 frames of 0.04 seconds make the minute.
        AllocationCounter allocations;
        for (int frame = 0; frame < 1500; frame++) {
            clock->SetTime(float(frame) * 0.04f);
            copy->Update();
            wave->Update();
            CZGeometryAccess(mesh, kZGeomReadRenderVertices).Close();
        }
        EXPECT_EQ(allocations.GetCount(), 0);
    }
    // Without the wave, the copy alone must restore the mesh. The comparison is exact, so no
    // rounding error may remain even after many frames.
    copy->Update();
    for (size_t i = 0; i < rest.size(); i++) EXPECT_TRUE(mesh->GetPosition(int(i)).Equals(rest[i]));
    // A length of 0 isn't kept but raised to the lower limit of 1e-4.
    settings.SetParamFloat(kZParamWaveLength, 0, 0);
    EXPECT_EQ(settings.GetParamFloat(kZParamWaveLength, 0), 1e-4f);

    // The shape can be deleted while its mesh stays.
    framework.Delete(shape);
    // The wave has outlived its shape. Its reference must now be written as none, which takes four
    // bytes of ff.
    MemoryOStream stream;
    wave->WriteRefs(stream);
    EXPECT_EQ(stream.GetBytes(), BytesFromHex("ffffffff"));
}

// Nobody sets the time here. With the automatic clock enabled, the wave alone must be reason
// enough for the clock to run after one tick.
TEST(Waves, TravelOnWhenNothingElseMoves) {
    TestFramework framework;
    framework->CreateWorld();
    framework.Add<CZWaveDeform>();
    framework->GetUpdateScheduler()->EnableAutoClock();
    framework.Tick(0.05f);
    EXPECT_TRUE(framework->GetClock()->IsRunning());
}

TEST_F(Deformers, SkinFollowsItsBones) {
    // Two bones are bound in their present places. The weights depend on the x of the vertex.
    CZFullKS* bones[2] = {framework.Make<CZFullKS>(), framework.Make<CZFullKS>()};
    // The result isn't used. The call opens a read access to the positions before the vertices are
    // counted and their coordinates are used for the weights.
    GetPositions();
    const int count = mesh->GetVertexCount();
    MemoryOStream stream;
    stream.SetStreamVersion(&kCurrent);
    // The qualified call writes only the part of the base class. The skin's own part follows by
    // hand: a matrix, a flag, the number of bones, a matrix for each bone, the number of weighted
    // vertices, and the weights.
    CZSkinDeform().CZGeomModifier::WriteData(stream);
    const CZMatrix4 identity;
    stream.WriteFloats(identity.e, 16);
    stream.WriteBool(true);
    stream.WriteLong(2);
    for (int i = 0; i < 2; i++) stream.WriteFloats(identity.e, 16);
    stream.WriteLong(count - 1);  // the last vertex has no weights
    // The weights are ordered by bone, not by vertex: first all those of bone 0, then all those of
    // bone 1.
    for (int bone = 0; bone < 2; bone++) {
        for (int i = 0; i < count - 1; i++) {
            const float x = mesh->GetPosition(i).x;
            // Weights are percentages, and the two of a vertex add up to 100. Left of -1 they are
            // 100 and 0, right of 1 they are 0 and 100, and between them 50 and 50.
            const float first = x < -1 ? 100.0f : x > 1 ? 0.0f : 50.0f;
            stream.WriteFloat(bone == 0 ? first : 100 - first);
        }
    }
    framework.AssignAddress(shape, 1);
    framework.AssignAddress(bones[0], 2);
    framework.AssignAddress(bones[1], 3);
    framework.WriteEntityRef(stream, shape);
    stream.WriteLong(2);
    for (CZFullKS* bone : bones) framework.WriteEntityRef(stream, bone);
    CZIMemoryStream input;
    stream.OpenInput(&input);
    CZSkinDeform* skin = framework.Make<CZSkinDeform>();
    skin->SetFramework(&framework);
    ASSERT_EQ(skin->ReadData(input), kZDone);
    ASSERT_EQ(skin->ReadRefs(input), kZDone);

    const std::vector<CZVector3> rest = GetPositions();
    skin->Update();
    EXPECT_FALSE(skin->NeedsUpdate());
    // Moving a bone must be noticed by the skin itself, as nothing else tells it to update.
    bones[1]->SetPosition({0, 0, 2});
    EXPECT_TRUE(skin->NeedsUpdate());
    copy->Update();
    skin->Update();
    for (int i = 0; i < count; i++) {
        const float x = rest[i].x;
        // Bone 1 rises by 2, and a vertex follows by its share: 100 percent gives 2, 50 percent
        // gives 1, and 0 percent gives 0. The vertex without weights stays where it was.
        const float lift = i == count - 1 ? 0 : x < -1 ? 0 : x > 1 ? 2 : 1;
        EXPECT_TRUE(mesh->GetPosition(i).NearlyEquals(rest[i] + CZVector3(0, 0, lift), 1e-5f));
    }

    // If the whole body moves along with its bones, nothing changes in its own frame.
    for (CZFullKS* part : {bones[0], bones[1], state}) part->SetPosition({1, 2, 3});
    copy->Update();
    skin->Update();
    for (int i = 0; i < count - 1; i++) EXPECT_TRUE(mesh->GetPosition(i).NearlyEquals(rest[i], 1e-5f));

    // The weights are stored even if the mesh isn't built yet.
    mesh->FreeVertexData();
    mesh->ForceRegeneration();
    MemoryOStream stored;
    stored.SetStreamVersion(&kCurrent);
    ASSERT_EQ(skin->WriteData(stored), kZDone);
    // Each vertex accounts for 8 bytes here, a float for each of the two bones.
    EXPECT_GT(stored.GetBytes().size(), size_t(count) * 8);
}

TEST_F(Deformers, BendWrapsAGeometryOntoAnArcAndBack) {
    CZBendDeform* bend = framework.Make<CZBendDeform>();
    bend->SetFramework(&framework);
    bend->SetShape(shape);
    EXPECT_EQ(bend->GetParamFloat(kZParamBendLength, 0), 5);
    const std::vector<CZVector3> rest = GetPositions();
    // If no update is needed at the start, the right side isn't evaluated and the check passes.
    // Otherwise one update must be enough to settle the bend.
    EXPECT_FALSE(bend->NeedsUpdate() && (bend->Update(), bend->NeedsUpdate()));

    // Bend the mesh by a quarter circle along y, towards +x.
    bend->SetParamFloat(kZParamBendLength, 0, 3);
    bend->SetParamFloat(kZParamBendAngle, 0, kZPi / 2);
    EXPECT_TRUE(bend->NeedsUpdate());
    copy->Update();
    bend->Update();
    EXPECT_FALSE(bend->NeedsUpdate());
    // The bent part is 3 long and becomes a quarter circle, so radius * pi / 2 = 3 and the radius
    // is 6 / pi, about 1.91.
    const float radius = 6 / kZPi;
    // Looks a vertex up by its place at rest, because its index stays the same while its position
    // changes. The result is -1 if nothing is near.
    auto find = [&](const CZVector3& p) {
        for (size_t i = 0; i < rest.size(); i++)
            if (rest[i].NearlyEquals(p, 0.01f)) return int(i);
        return -1;
    };
    // The end of the arc lies one radius to the side and one up. What is beyond it goes on
    // straight: the point at y = 5 is 2 further along +x. Points before the pivot don't move at
    // all.
    EXPECT_TRUE(mesh->GetPosition(find({0, 3, 0})).NearlyEquals({radius, radius, 0}, 1e-4f));
    EXPECT_TRUE(mesh->GetPosition(find({0, 5, 0})).NearlyEquals({radius + 2, radius, 0}, 1e-4f));
    EXPECT_TRUE(mesh->GetPosition(find({2, -1, 0})).Equals({2, -1, 0}));

    // After more angles and a last one of 0, the mesh has its original form.
    for (int i = 10; i >= 0; i--) {
        // The angles go from 2 down to exactly 0, so the last round must give back the rest
        // positions without any error.
        bend->SetParamFloat(kZParamBendAngle, 0, float(i) * 0.2f);
        copy->Update();
        bend->Update();
    }
    for (size_t i = 0; i < rest.size(); i++) EXPECT_TRUE(mesh->GetPosition(int(i)).Equals(rest[i]));
    EXPECT_FALSE(bend->NeedsUpdate());

    // A frozen box isn't built again, so the bend has nothing to wait for.
    mesh->SetFrozen(true);
    mesh->ForceRegeneration();
    bend->Update();
    EXPECT_FALSE(bend->NeedsUpdate());

    struct Case {
        int id;
        float value, stored;
    };
    // Values outside of the range are moved to its nearest end: both angles stop at a full turn,
    // and a length can't be negative.
    for (const Case& c : {Case{kZParamBendAngle, 7, kZTwoPi}, Case{kZParamBendMinimum, 10, kZTwoPi},
                          Case{kZParamBendLength, -1, 0}}) {
        bend->SetParamFloat(c.id, 0, c.value);
        EXPECT_EQ(bend->GetParamFloat(c.id, 0), c.stored);
    }
    // The direction needn't have unit length to be recognized as a preset. In the other direction,
    // preset 4 sets the negative y axis.
    bend->SetBendDirection({0, 0, 2});
    EXPECT_EQ(bend->GetParamLong(kZParamBendAxisPreset, 0), 2);
    bend->SetParamLong(kZParamBendAxisPreset, 0, 4);
    CZVector3 axis;
    bend->GetParamVct3(kZParamBendAxis, 0, &axis);
    EXPECT_TRUE(axis.NearlyEquals({0, -1, 0}, 1e-6f));
}

// Two shapes show the same mesh, but the bend is tied to the first. Once that shape and its state
// are deleted, the pivot must no longer be computed from them.
TEST_F(Deformers, BendOutlivesTheShapeThatItWasGiven) {
    CZShape* other = framework.Make<CZShape>();
    other->SetKSAndGeometry(framework.Make<CZFullKS>(), mesh);
    CZBendDeform* bend = framework.Make<CZBendDeform>();
    bend->SetShape(shape);
    state->SetPosition({0, 0, 7});
    CZVector3 pivot;
    bend->GetParamVct3(kZParamBendPivot, kZWorldCoordinates, &pivot);
    EXPECT_TRUE(pivot.Equals({0, 0, 7}));
    framework.Delete(shape);
    framework.Delete(state);
    bend->GetParamVct3(kZParamBendPivot, kZWorldCoordinates, &pivot);
    EXPECT_TRUE(pivot.IsZero());
}

TEST_F(Deformers, PushDentsTheMeshUnderTheMouse) {
    // With the manual clock, time passes only through AdvanceClock, so the amounts below are
    // exact. It is switched off again at the end of the test.
    UseManualClock(true);
    CZCamera* camera = framework.Make<CZCamera>();
    camera->SetKinematicState(framework.Make<CZFullKS>(), false);
    camera->GetKS()->SetPosition({0, 0, 20});
    camera->SetOrthographic(false);
    CZRecordingPort port;
    CZMouseState mouse;
    mouse.x = 50;
    mouse.y = 49;  // the middle, since rows are counted from the top
    framework.activeCamera = camera;
    framework.port = &port;
    framework.mouseState = &mouse;

    CZPushSurfaceDeform* push = framework.Make<CZPushSurfaceDeform>();
    push->SetFramework(&framework);
    push->SetShape(shape);
    push->SetDepth(0.1f);
    push->StartPush();
    const std::vector<CZVector3> rest = GetPositions();
    auto runFor = [&](DWORD milliseconds) {
        AdvanceClock(milliseconds);
        copy->Update();
        push->Update();
    };
    runFor(0);  // this only starts the clock
    EXPECT_EQ(push->GetAmount(), 0);
    runFor(1000);
    // A full push takes two seconds, so one second reaches half of it.
    EXPECT_FLOAT_EQ(push->GetAmount(), 0.5f);

    // The mesh is deepest in the middle, and its corners don't move.
    const float diagonal = std::sqrt(200.0f);
    // The depth is a fraction of the diagonal of the 10 by 10 grid. Half of a push of 0.1 is 0.05
    // * 14.14, about 0.71 below the plane.
    const int middle = mesh->FindVertex({0, 0, -0.05f * diagonal}, 0.05f);
    EXPECT_GE(middle, 0);
    for (size_t i = 0; i < rest.size(); i++) {
        EXPECT_LE(mesh->GetPosition(int(i)).z, 1e-5f);
        if (rest[i].Length() <= 4) continue;
        EXPECT_TRUE(mesh->GetPosition(int(i)).NearlyEquals(rest[i], 1e-5f));
    }
    runFor(5000);
    EXPECT_EQ(push->GetAmount(), 1);
    // The result is false while there is a dent to take back, and true further down, where the
    // mesh is already at rest.
    EXPECT_FALSE(push->StartRelease());
    runFor(1000);
    EXPECT_FLOAT_EQ(push->GetAmount(), 0.5f);
    // After one second of release, another is left. The 1100 milliseconds go past its end, and the
    // next update finds nothing more to do. Still, the event is reported once in the whole test.
    runFor(1100);
    runFor(100);
    EXPECT_TRUE(push->IsAtRest());
    EXPECT_EQ(framework.CountCalls("AddUniverseEventInfo"), 1);
    for (size_t i = 0; i < rest.size(); i++) EXPECT_TRUE(mesh->GetPosition(int(i)).Equals(rest[i]));
    EXPECT_TRUE(push->StartRelease());
    UseManualClock(false);
}

TEST_F(Deformers, CopyRunsWhenADeformerHasTo) {
    EXPECT_FALSE(copy->NeedsUpdate());
    CZBendDeform* bends[2];
    for (CZBendDeform*& bend : bends) {
        bend = framework.Make<CZBendDeform>();
        bend->SetFramework(&framework);
        bend->SetShape(shape);
        // Both bends are active and up to date before the check, so that the copy has no reason to
        // run until one of them changes.
        bend->SetActive(true);
        bend->Update();
    }
    EXPECT_FALSE(copy->NeedsUpdate());
    bends[1]->SetParamFloat(kZParamBendAngle, 0, 1);
    EXPECT_TRUE(copy->NeedsUpdate());
    EXPECT_TRUE(bends[0]->IsUpdateRequested());  // it also starts from the rest shape
}

TEST_F(Deformers, BoxUpdaterFollowsTheHierarchy) {
    CZCompositeObject* group = framework.Make<CZCompositeObject>();
    group->SetKSAndGeom(framework.Make<CZFullKS>(), framework.Make<CZCompositeGeom>());
    group->AddChild(shape);
    CZBBoxUpdater* updater = framework.Make<CZBBoxUpdater>();
    updater->SetFramework(&framework);
    updater->SetComposite(group);
    // The inputs are the group's state, the shape's state and the mesh.
    EXPECT_EQ(updater->GetInputCount(), 3);
    EXPECT_EQ(updater->GetInput(2).entity, mesh);
    updater->Update();
    EXPECT_EQ(framework.CountCalls("OnProcessorPriorityChanged"), 0);

    CZCompositeObject* inner = framework.Make<CZCompositeObject>();
    inner->SetKSAndGeom(framework.Make<CZFullKS>(), framework.Make<CZCompositeGeom>());
    group->AddChild(inner);
    updater->Update();
    // The second update must find the new child already known, so one change of the hierarchy
    // leads to only one call.
    updater->Update();
    EXPECT_EQ(updater->GetInputCount(), 4);
    EXPECT_EQ(framework.CountCalls("OnProcessorPriorityChanged"), 1);

    // Two shapes share a geometry. Removing one of them needs no new order. Then the geometry is removed.
    CZShape* twin = framework.Make<CZShape>();
    twin->SetKSAndGeometry(framework.Make<CZFullKS>(), mesh);
    inner->AddChild(twin);
    updater->Update();
    // The twin adds two inputs, its state and the mesh. The mesh is now listed twice, once for
    // each shape that shows it.
    EXPECT_EQ(updater->GetInputCount(), 6);
    // The count is saved because adding the twin may have raised it. Only the removal is checked
    // after this.
    const int orders = framework.CountCalls("OnProcessorPriorityChanged");
    inner->RemoveChildAt(0);
    updater->UnlinkInput(twin->GetKS(), kZWholeEntity);
    updater->Update();
    EXPECT_EQ(framework.CountCalls("OnProcessorPriorityChanged"), orders);
    updater->UnlinkInput(mesh, kZWholeEntity);
    EXPECT_EQ(updater->GetInputCount(), 3);
    // Unlinking works on both sides: the updater loses the input, and the mesh no longer lists the
    // updater as a user.
    EXPECT_EQ(mesh->GetInputUsers().IndexOf(updater), -1);
    EXPECT_TRUE(updater->DependsOnParam(group->GetKS(), kZWholeEntity));
    EXPECT_FALSE(updater->DependsOnParam(state, kZWholeEntity));
    updater->Reset();
    EXPECT_EQ(state->GetInputUsers().IndexOf(updater), -1);
}
