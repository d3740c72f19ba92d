// Constraints that keep an object at a distance, turn it towards another, or snap it to a point.
#include <cmath>
#include <gtest/gtest.h>

#include "animation/direction_cns.h"
#include "animation/dist_cns.h"
#include "animation/snap_to_point_cns.h"
#include "core/param_value.h"
#include "entity/camera_options.h"
#include "entity/clock.h"
#include "framework/update_scheduler.h"
#include "scene/null_object.h"
#include "scene/world.h"
#include "support/near.h"
#include "support/record_fuzzer.h"
#include "support/recording_port.h"
#include "support/records.h"
#include "support/test_framework.h"

namespace {

// The constraints move state and follow target, which starts 3 units below it. framework is
// declared first because members are initialized in this order, and Add already needs it.
class Following : public testing::Test {
protected:
    CZFullKS* Add(const CZVector3& position) {
        auto* object = framework.Make<CZNullObject>();
        object->SetKSAndUnitBox(framework.Make<CZFullKS>());
        object->GetKS()->SetPosition(position);
        return object->GetKS();
    }

    // The constraint passes its result to the mixer, and the pose changes when the mixer updates,
    // so the order matters. The priority must be that of the mixer that was given to Attach. The
    // status returned is the constraint's, not the mixer's.
    int Run(CZConstraint* constraint, int priority) {
        const int status = constraint->Update();
        framework.GetPoseMixer(state, priority, true)->Update();
        return status;
    }

    CZFrameworkStub framework;
    int world = framework.AddWorld();
    CZFullKS* state = Add({0, 3, 0});
    CZFullKS* target = Add({0, 0, 0});
};

// Writes a constraint, reads it into a new one, and checks that this one writes the same record. Then reads
// damaged records.
template <class T>
void ExpectRecordComesBack(CZFrameworkStub& framework, T* constraint) {
    FileOStream written;
    ASSERT_EQ(constraint->WriteChunk(written), kZDone);
    int status = 0;
    T* copy = ReadCopy<T>(&framework, written, &status);
    EXPECT_EQ(status, kZDone);
    FileOStream again;
    copy->WriteChunk(again);
    // Comparing two written records also finds a field that was lost in reading and has no getter
    // to ask.
    EXPECT_EQ(again.GetHex(), written.GetHex());

    // The callback calls ReadData directly, so the two bytes that WriteChunk puts in front are cut
    // off.
    FuzzRecord(written.GetBytes().substr(2),
               [](const uint8_t* bytes, size_t size) {
                   // Each damaged record gets its own framework, so that nothing it leaves behind
                   // reaches the next one. Nothing is expected of the results: the calls just have
                   // to return, whatever the fields contain.
                   CZFrameworkStub scene;
                   CZIMemoryStream stream;
                   stream.SetView(bytes, int64_t(size));
                   stream.SetStreamVersion(&kZWriterVersion);
                   T* damaged = scene.Make<T>();
                   damaged->ReadData(stream);
                   damaged->ReadRefs(stream);
                   damaged->Update();
                   damaged->GetSlotPriority(2);
               },
               {.rounds = 300});
}

}  // namespace

TEST_F(Following, KeepsItsDistance) {
    auto* constraint = framework.Make<CZDistCns>();
    // With true as the last argument, the constraint takes over the present distance, here from
    // (0, 3, 0) to the origin.
    constraint->Attach(state, target, framework.GetPoseMixer(state, kZMixerPriorityNormal, true), true);
    EXPECT_EQ(constraint->GetDistance(), 3);
    constraint->SetDistance(2);
    Run(constraint, kZMixerPriorityNormal);
    EXPECT_TRUE(Near(state->GetPosition(), {0, 2, 0}));

    // Exactly on the target, the object moves away in its previous direction.
    state->SetPosition({0, 0, 0});
    Run(constraint, kZMixerPriorityNormal);
    EXPECT_TRUE(Near(state->GetPosition(), {0, 2, 0}));

    // A distance depends on positions alone, so there is nothing to recapture for the orientation.
    // With kZMixAll, the 7 units to the target become the new distance.
    EXPECT_FALSE(constraint->RecaptureOffsets(kZRecaptureOffsets, kZMixOrientation));
    state->SetPosition({0, 0, 7});
    EXPECT_TRUE(constraint->RecaptureOffsets(kZRecaptureOffsets, kZMixAll));
    EXPECT_EQ(constraint->GetDistance(), 7);
    constraint->SetParamFloat(kZParamDistCnsDistance, 0, -5);
    EXPECT_EQ(constraint->GetParamFloat(kZParamDistCnsDistance, 0), 0);
}

TEST_F(Following, RestsAtItsDistance) {
    auto* constraint = framework.Make<CZDistCns>();
    constraint->Attach(state, target, framework.GetPoseMixer(state, kZMixerPriorityNormal, true), true);
    for (int i = 1; i <= 40; i++) {
        // Near 900, neighboring floats are about 0.00006 apart, so the computed positions are
        // rounded and the distance is rarely met exactly. The extra unit in SetDistance makes sure
        // that the first run has to move the object.
        target->SetPosition({900 * std::sin(float(i)), 90, -3 * float(i)});
        state->SetPosition({20 * std::sin(float(i)), 15 * std::cos(float(i)), 0.7f * float(i)});
        constraint->SetDistance((state->GetPosition() - target->GetPosition()).Length() + 1);
        for (int j = 0; j < 5; j++) Run(constraint, kZMixerPriorityNormal);
        // From here on, the object has to be at rest. The change count also reveals shifts that
        // are too small for a comparison with Near.
        const int changeCount = state->GetChangeCount();
        for (int j = 0; j < 5; j++) Run(constraint, kZMixerPriorityNormal);
        EXPECT_EQ(state->GetChangeCount(), changeCount) << i;
    }
}

TEST_F(Following, PointsAtItsTarget) {
    auto* constraint = framework.Make<CZDirectionCns>();
    constraint->Attach(state, target, framework.GetPoseMixer(state, kZMixerPriorityOrient, true), false);
    const auto look = [&](const CZVector3& at) {
        target->SetPosition(at);
        return Run(constraint, kZMixerPriorityOrient);
    };
    state->SetPosition({0, 0, 0});
    // With both in the same place, there is no direction to turn to. The y axis is the one that
    // points at the target by default, so a target on +y then needs no turn.
    EXPECT_EQ(look({0, 0, 0}), kZNothingToDo);
    EXPECT_EQ(look({0, 9, 0}), kZDone);
    EXPECT_TRUE(state->GetRotation().IsNearIdentity(1e-3f));
    look({4, 0, 0});
    EXPECT_TRUE(Near(state->GetRotation().GetYAxis(), {1, 0, 0}));

    // An up vector determines the roll, whatever the previous orientation.
    state->SetOrientation(CZOrientation::FromAxisAngle({1, 2, 3}, 1));
    // Preset 2 makes the z axis point at the target. The mode 9 doesn't stay as it is, but reads
    // back as kZUpAlongVector.
    constraint->SetParamLong(kZParamDirectionCnsAxisPreset, 0, 2);
    constraint->SetParamLong(kZParamDirectionCnsUpMode, 0, 9);
    EXPECT_EQ(constraint->GetParamLong(kZParamDirectionCnsUpMode, 0), kZUpAlongVector);
    look({1, 0, 1});
    EXPECT_TRUE(Near(state->GetRotation().GetZAxis(), {std::sqrt(0.5f), 0, std::sqrt(0.5f)}));
    EXPECT_TRUE(Near(state->GetRotation().GetYAxis(), {0, 1, 0}));
    look({0, 5, 0});  // along the up vector, the object turns by the shortest way
    EXPECT_TRUE(Near(state->GetRotation().GetZAxis(), {0, 1, 0}));
    constraint->SetParamLong(kZParamDirectionCnsUpMode, 0, kZUpTowardPoint);
    constraint->SetParamVct3(kZParamDirectionCnsUpPoint, 0, {0, 0, 8});
    // Seen from the object at the origin, the up point lies along z. That is at a right angle to
    // the new direction, so the y axis can reach it exactly.
    look({1, 0, 0});
    EXPECT_TRUE(Near(state->GetRotation().GetYAxis(), {0, 0, 1}));

    // After an edit of the orientation, the constraint uses the axis that now points to the target.
    state->SetOrientation(CZOrientation::FromAxisAngle({0, 0, 1}, kZPi / 2));
    // The target is still at (1, 0, 0). A quarter turn about z takes the object's own -y axis
    // there, so (0, -1, 0) becomes the axis.
    EXPECT_TRUE(constraint->RecaptureOffsets(kZRecaptureOffsets, kZMixOrientation));
    CZVector3 axis;
    constraint->GetParamVct3(kZParamDirectionCnsAxis, 0, &axis);
    EXPECT_TRUE(Near(axis, {0, -1, 0}));
    constraint->SetParamVct3(kZParamDirectionCnsAxis, 0, {0, 0, 0});
    // A zero vector has no direction, so it doesn't replace the axis. The old one, (0, -1, 0), is
    // (1, 0, 0) in the world.
    constraint->GetParamVct3(kZParamDirectionCnsAxis, kZWorldCoordinates, &axis);
    EXPECT_TRUE(Near(axis, {1, 0, 0}));
}

TEST_F(Following, ReadsOldDirections) {
    const struct {
        CZStreamVersion version;
        int priority;
    } cases[] = {{{1, 5, 106, 0}, 5000}, {{1, 5, 123, 0}, 6000}};
    for (const auto& test : cases) {
        FileOStream record;
        record.SetStreamVersion(&test.version);
        // The qualified call writes just the part of the base class, without the fields of
        // CZDistCns. The fields of a direction constraint are then added by hand.
        framework.Make<CZDistCns>()->CZMixableProcessor::WriteData(record);
        record.WriteFloat(7);
        record.WriteByte(7);
        CZVector3(0, 0, 1).Write(record);
        // The newer layout ends with the priority. The older one has none, and reading it gives
        // 5000, although a new constraint starts with 6000.
        if (test.priority == 6000) record.WriteInt(6000);
        auto* constraint = framework.Make<CZDirectionCns>();
        EXPECT_EQ(ReadDataOf(constraint, record.GetBytes(), test.version), kZDone);
        EXPECT_EQ(constraint->GetPriority(), test.priority);
        EXPECT_EQ(constraint->GetParamLong(kZParamDirectionCnsAxisPreset, 0), 2);
    }
    EXPECT_EQ(framework.Make<CZDirectionCns>()->GetPriority(), 6000);
}

TEST_F(Following, SnapsToTheNearestPoint) {
    framework.clock = framework.Make<CZClock>();
    CZFullKS* far = Add({10, 0, 0});
    auto* constraint = framework.Make<CZSnapToPointCns>();
    constraint->Attach(state, framework.GetPoseMixer(state, kZMixerPriorityNormal, true));
    // The blend goes by the clock, so the time is set before each update. Running twice at the
    // same time must not move the object any further.
    const auto run = [&](float time) {
        framework.clock->SetTime(time);
        return Run(constraint, kZMixerPriorityNormal);
    };
    EXPECT_EQ(run(0), kZNothingToDo);
    constraint->AddTarget(far, {0, 1, 0});
    constraint->AddTarget(target, {0, 1, 0}, ZQuatFromAxisAngle(0, 0, 1, kZPi / 2));
    // In the world, the snap points are (10, 1, 0) and (0, 1, 0). The object's own point will
    // start at (1, 3, 0), about 9.2 from the first and 2.2 from the second, so index 1 is chosen.
    constraint->SetPoint({1, 0, 0});
    constraint->SetParamFloat(kZParamSnapCnsBlendTime, 0, 1);
    constraint->OnActivated();
    state->SetPosition({0, 3, 0});

    // The first update chooses the target. The object then moves there smoothly, turning about its point.
    run(1);
    EXPECT_EQ(constraint->GetCurrentIndex(), 1);
    EXPECT_TRUE(Near(state->GetPosition(), {0, 3, 0}));
    run(1);
    EXPECT_TRUE(Near(state->GetPosition(), {0, 3, 0}));
    // Half of the blend time has passed. The point is halfway from (1, 3, 0) to (0, 1, 0), and
    // half of the quarter turn is done.
    run(1.5f);
    CZVector3 point;
    state->TransformPoint({1, 0, 0}, &point);
    EXPECT_TRUE(Near(point, {0.5f, 2, 0}, 1e-3f));
    EXPECT_TRUE(state->GetRotation().IsNear(CZOrientation::FromAxisAngle({0, 0, 1}, kZPi / 4), 1e-2f));
    run(2);
    state->TransformPoint({1, 0, 0}, &point);
    EXPECT_TRUE(Near(point, {0, 1, 0}, 1e-4f));
    EXPECT_TRUE(state->GetRotation().IsNear(CZOrientation::FromAxisAngle({0, 0, 1}, kZPi / 2), 1e-2f));

    // The choice stays until the state is reset, as after a drag. Without a blend time, the object jumps.
    constraint->SetParamFloat(kZParamSnapCnsBlendTime, 0, -1);
    state->SetPosition({9, 1, 0});
    run(2);
    EXPECT_EQ(constraint->GetCurrentIndex(), 1);
    constraint->ResetState();
    // The position has to be set again, because the run before has pulled the object back to its
    // old target.
    state->SetPosition({9, 1, 0});
    run(2);
    EXPECT_EQ(constraint->GetCurrentIndex(), 0);
    state->TransformPoint({1, 0, 0}, &point);
    EXPECT_TRUE(Near(point, {10, 1, 0}, 1e-4f));

    // Removing other targets doesn't change the chosen point.
    constraint->AddTarget(target);
    // The target that was just added moves from index 2 to 1, so FindTarget still finds one after
    // this.
    constraint->RemoveTarget(1);
    EXPECT_EQ(constraint->GetCurrentIndex(), 0);
    EXPECT_GE(constraint->FindTarget(target), 0);
    constraint->RemoveTarget(0);
    EXPECT_EQ(constraint->GetCurrentIndex(), -1);
    // far had a single snap point, so the constraint no longer uses it. target had two and keeps
    // one.
    EXPECT_EQ(far->GetInputUsers().GetCount(), 0);
    EXPECT_EQ(target->GetInputUsers().GetCount(), 1);
}

TEST_F(Following, AnswersEachSnapPoint) {
    auto* constraint = framework.Make<CZSnapToPointCns>();
    constraint->Attach(state, framework.GetPoseMixer(state, kZMixerPriorityNormal, true));
    target->SetPosition({1, 0, 0});
    target->SetOrientation(CZOrientation::FromAxisAngle({0, 0, 1}, kZPi / 2));
    constraint->AddTarget(target, {1, 0, 0});
    constraint->AddTarget(target, {2, 0, 0});
    EXPECT_EQ(constraint->GetParamElementCount(kZParamSnapCnsTargetPoints), 2);

    CZVector3 point;
    // The quarter turn takes (2, 0, 0) to (0, 2, 0), and the target's position adds 1 in x. The
    // other way, (1, 5, 0) becomes (5, 0, 0) in the target's frame, which the pivot of the
    // orientation also shows.
    constraint->GetParamVct3At(kZParamSnapCnsTargetPoints, 1, kZWorldCoordinates, &point);
    EXPECT_TRUE(Near(point, {1, 2, 0}));
    constraint->SetParamVct3At(kZParamSnapCnsTargetPoints, 1, kZWorldCoordinates, {1, 5, 0});
    constraint->GetParamPivotAt(kZParamSnapCnsTargetOrientations, 1, 0, &point);
    EXPECT_TRUE(Near(point, {5, 0, 0}));
    CZOrientation orientation;
    constraint->GetParamOriAt(kZParamSnapCnsTargetOrientations, 1, kZWorldCoordinates, &orientation);
    // This snap point was added without an orientation, so in the world it has that of its object.
    EXPECT_TRUE(orientation.IsNear(target->GetRotation(), 1e-3f));
    constraint->SetParamOriAt(kZParamSnapCnsTargetOrientations, 1, kZWorldCoordinates, orientation);
    constraint->GetParamOriAt(kZParamSnapCnsTargetOrientations, 1, 0, &orientation);
    EXPECT_TRUE(orientation.IsNearIdentity(1e-3f));

    constraint->SelectParam(kZParamSnapCnsTargetPoints, 1);
    EXPECT_TRUE(constraint->HasSelectedParams());
    EXPECT_FALSE(constraint->IsParamSelected(kZParamSnapCnsTargetPoints, 0));
    EXPECT_TRUE(constraint->IsParamSelected(kZParamSnapCnsTargetPoints, 1));
    constraint->UnselectParam(kZParamSnapCnsTargetPoints, 1);
    EXPECT_FALSE(constraint->HasSelectedParams());
}

TEST_F(Following, RecordsComeBackAndGizmosAreDrawn) {
    CZPoseMixer* mixer = framework.GetPoseMixer(state, kZMixerPriorityNormal, true);
    int address = 1;
    // The records refer to these three by address, so each needs one before anything is written.
    // The casts give the list a common element type.
    for (CZEntity* entity :
         {static_cast<CZEntity*>(state), static_cast<CZEntity*>(target), static_cast<CZEntity*>(mixer)})
        framework.AssignAddress(entity, address++);
    auto* distance = framework.Make<CZDistCns>();
    distance->Attach(state, target, mixer, true);
    ExpectRecordComesBack(framework, distance);
    auto* direction = framework.Make<CZDirectionCns>();
    direction->Attach(state, target, mixer, true);
    ExpectRecordComesBack(framework, direction);
    auto* snap = framework.Make<CZSnapToPointCns>();
    snap->Attach(state, mixer);
    snap->AddTarget(target, {1, 2, 3}, ZQuatFromAxisAngle(0, 1, 0, 1));
    snap->AddTarget(target);
    ExpectRecordComesBack(framework, snap);

    for (CZConstraint* constraint :
         {static_cast<CZConstraint*>(distance), static_cast<CZConstraint*>(direction),
          static_cast<CZConstraint*>(snap)}) {
        CZRecordingPort port;
        constraint->DrawGizmo(CZCameraOptions(), &port);
        EXPECT_GE(port.primitives.size(), 3u);
        // A depth of 1 shows that the matrices pushed while drawing were popped again.
        EXPECT_EQ(port.GetMatrixDepth(), 1);
    }
}

// Deleting an object in a running scene also deletes its snap points, and the constraints that depend on it.
TEST(RunningFollowers, OutliveWhatTheyFollow) {
    TestFramework scene;
    scene->CreateWorld();
    std::vector<CZNullObject*> objects;
    for (int i = 0; i < 4; ++i) {
        objects.push_back(scene.Add<CZNullObject>());
        objects.back()->GetKS()->SetPosition({float(i), 0, 0});
        scene->GetCurrentWorld()->AddChild(objects.back());
    }
    CZFullKS* state = objects[0]->GetKS();
    auto* snap = static_cast<CZSnapToPointCns*>(scene->CreateProcessor(kZClassSnapToPointCns));
    snap->Attach(state, scene->GetPoseMixer(state, kZMixerPriorityNormal, true));
    // Object 1 gets two snap points, so deleting it has to remove both and leave the one on object
    // 2.
    for (int i : {1, 2, 1}) snap->AddTarget(objects[size_t(i)]->GetKS());
    snap->SetParamFloat(kZParamSnapCnsBlendTime, 0, 0);
    scene->AddProcessor(snap, true);
    auto* aim = static_cast<CZDirectionCns*>(scene->CreateProcessor(kZClassDirectionCns));
    aim->Attach(state, objects[3]->GetKS(), scene->GetPoseMixer(state, kZMixerPriorityOrient, true), false);
    scene->AddProcessor(aim, true);
    // An address gives null once its entity is deleted. A plain pointer could not be asked after
    // that.
    const CZEntityAddr aimed(aim), snapped(snap);
    const auto update = [&] {
        scene->GetUpdateScheduler()->RequestUpdate();
        scene.Tick(0.05f);
    };
    update();
    EXPECT_TRUE(Near(state->GetPosition(), {1, 0, 0}));
    EXPECT_TRUE(Near(state->GetRotation().GetYAxis(), {1, 0, 0}));

    scene->DeleteEntity(objects[1]);
    scene->DeleteEntity(objects[3]);
    update();
    // aim had a single target and goes with it. snap still has object 2, so it stays and moves the
    // object on to x = 2.
    EXPECT_EQ(aimed.GetEntity(), nullptr);
    ASSERT_EQ(snapped.GetEntity(), snap);
    EXPECT_EQ(snap->GetTargetCount(), 1);
    EXPECT_TRUE(Near(state->GetPosition(), {2, 0, 0}));
    scene->DeleteEntity(objects[0]);
    update();
    EXPECT_EQ(snapped.GetEntity(), nullptr);
}
