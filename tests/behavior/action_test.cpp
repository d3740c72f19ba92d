/*
 * Tests how composite actions run and nest their parts, and how behaviours collect actions and
 * sensors. Recording actions stand in for real ones: a start adds their name to a shared log, so
 * the order of starts can be compared as text. Parts are added to composites, which are started
 * directly or given to a behaviour. Other tests write composites or behaviours to streams and read
 * them into new ones. No composite may end up inside itself, whether it is built by calls or read
 * from a stream.
 */
#include "entity/action.h"

#include "behavior/input_sensors.h"
#include "behavior_fixture.h"
#include "entity/composite_action.h"

class CompositeActionTest : public BehaviorTest {
protected:
    // The three actions write to the same log, so one string shows the order across all of them.
    CompositeActionTest() {
        composite = framework.Make<CZCompositeAction>();
        for (const char name : {'0', '1', '2'}) {
            actions.push_back(framework.Make<RecordingAction>());
            actions.back()->name = name;
            actions.back()->sharedLog = &started;
        }
    }
    // Adds the parts without delay and expects each to be accepted, so it isn't suited for parts
    // that should be refused.
    CZCompositeAction* MakeComposite(std::initializer_list<CZAction*> parts) {
        auto* made = framework.Make<CZCompositeAction>();
        for (CZAction* part : parts) EXPECT_EQ(made->AddSubAction(part, 0), kZDone);
        return made;
    }

    CZCompositeAction* composite;
    std::vector<RecordingAction*> actions;
    std::string started;
};

TEST_F(CompositeActionTest, RunsItsActionsByMode) {
    for (RecordingAction* action : actions) composite->AddSubAction(action, 0);
    const struct {
        int mode;
        const char* started;  // the actions that five starts run
    } cases[] = {{kZRunAll, "012012012012012"},
                 {kZRunNextStopAtLast, "012"},
                 {kZRunNextCyclic, "01201"},
                 {9, "01201"}};
    for (const auto& test : cases) {
        // A composite remembers which action is next, so each case starts with a new one.
        auto* copy = framework.Make<CZCompositeAction>();
        for (RecordingAction* action : actions) copy->AddSubAction(action, 0);
        // Cyclic mode is set first to show what happens to the unknown mode 9: it is ignored and
        // the composite stays cyclic.
        copy->SetRunMode(kZRunNextCyclic);
        copy->SetParamLong(kZParamCompositeRunMode, 0, test.mode);
        started.clear();
        for (int i = 0; i < 5; i++) copy->Start(0);
        EXPECT_EQ(started, test.started) << test.mode;
    }

    // In random mode, every action runs sooner or later.
    composite->SetRunMode(kZRunRandom);
    started.clear();
    for (int i = 0; i < 200; i++) composite->Start(0);
    // Each start runs exactly one action. With an even choice, the chance that 200 starts miss a
    // given action is (2/3)^200, which is practically zero.
    EXPECT_EQ(started.size(), 200u);
    for (const char name : {'0', '1', '2'}) EXPECT_NE(started.find(name), std::string::npos);
}

TEST_F(CompositeActionTest, DelaysCountFromTheRightMoment) {
    actions[0]->duration = 2;
    actions[1]->duration = 4;
    composite->AddSubAction(actions[0], 1);
    composite->AddSubAction(actions[1], 0);
    // The longest path counts, delay included: 1 + 2 = 3 for the first action and 0 + 4 = 4 for
    // the second.
    EXPECT_EQ(composite->GetDuration(), 4);

    // The start comes 0.25 late. The action without delay starts at once and is told so, while the
    // other one has 1 - 0.25 = 0.75 left to wait.
    composite->Start(0.25f);
    EXPECT_EQ(started, "1");
    EXPECT_FLOAT_EQ(actions[1]->lastLate, 0.25f);
    EXPECT_EQ(framework.calls.back(), "AddDelayedTrigger(1, 0.750000)");
    EXPECT_TRUE(composite->IsRunning());
    composite->SetParamBool(kZParamActionRun, false);
    EXPECT_FALSE(composite->IsRunning());
}

TEST_F(CompositeActionTest, NeverContainsItself) {
    // The inner composite already holds the outer one, so adding it the other way round would
    // close a ring.
    CZCompositeAction* inner = MakeComposite({actions[0], composite});
    EXPECT_EQ(composite->AddSubAction(composite, 0), kZFailed);
    EXPECT_EQ(composite->AddSubAction(inner, 0), kZFailed);
    CZCompositeAction* outer = MakeComposite({inner});
    EXPECT_EQ(outer->AddSubAction(actions[0], 0), kZFailed);  // inner already contains it
    // Nested actions count too: inner and the two that it contains.
    EXPECT_EQ(outer->CountSubActions(), 3);
}

TEST_F(CompositeActionTest, RingsInAStreamAreOpened) {
    // Write two composites that contain each other. Only a damaged stream can hold these.
    CZCompositeAction* a = MakeComposite({actions[0]});
    CZCompositeAction* b = MakeComposite({actions[1]});
    auto* loadedA = framework.Make<CZCompositeAction>();
    auto* loadedB = framework.Make<CZCompositeAction>();
    framework.AssignAddress(actions[0], 1);
    framework.AssignAddress(actions[1], 2);
    a->AddSubAction(b, 0);
    b->SetStreamAddress(3);
    MemoryOStream recordA;
    recordA.SetPass(kZDataAndRefsPass);
    a->WriteChunk(recordA);
    // Composites refuse rings, so the two records are made one after the other. Here a must let go
    // of b before b can take a.
    a->RemoveAllSubActions();
    b->AddSubAction(a, 0);
    a->SetStreamAddress(4);
    MemoryOStream recordB;
    recordB.SetPass(kZDataAndRefsPass);
    b->WriteChunk(recordB);
    // The addresses 3 and 4 now lead to the new composites, so the records refer to these when
    // they are read.
    framework.AssignAddress(loadedB, 3);
    framework.AssignAddress(loadedA, 4);

    ASSERT_EQ(Read(recordA.GetBytes(), loadedA), kZDone);
    ASSERT_EQ(Read(recordB.GetBytes(), loadedB), kZDone);
    // The first record puts loadedB into loadedA. The second then adds its action to loadedB but
    // has to drop loadedA. That leaves actions[0], loadedB and actions[1] in loadedA, and a single
    // action in loadedB.
    EXPECT_EQ(loadedA->CountSubActions(), 3);
    EXPECT_EQ(loadedB->CountSubActions(), 1);
    loadedA->Start(0);
    EXPECT_EQ(started, "01");
    behavior->AddAction(loadedA);
    EXPECT_EQ(behavior->GetActions().GetCount(), 4);
}

// Without a limit, forty levels of composites that each contain the next level twice would run the innermost
// action 2^40 times.
TEST_F(CompositeActionTest, DeepNestsEnd) {
    CZAction* inside = actions[0];
    for (int i = 0; i < 40; i++) {
        CZCompositeAction* left = MakeComposite({inside});
        CZCompositeAction* right = MakeComposite({inside});
        inside = MakeComposite({left, right});
    }
    inside->Start(0);
    EXPECT_LE(started.size(), 10000u);
    // Asking for the duration and adding to a behaviour walk the same nest, so they must come to
    // an end as well.
    inside->GetDuration();
    behavior->AddAction(inside);
}

TEST_F(CompositeActionTest, ADeletedActionLeavesNoTrigger) {
    RecordingAction* action = actions[0];
    behavior->AddAction(action);
    auto* sensor = MakeSensor<CZBrowserSensor>();
    sensor->SetUp();
    sensor->AddTrigger(action, 0);
    sensor->AddTrigger(action, 1);
    composite->AddSubAction(action, 0);
    // The action leaves the behaviour before it is deleted. Its two triggers in the sensor and the
    // one in the composite are still there, and the deletion must clear them.
    behavior->RemoveAction(action);
    framework.Delete(action);
    EXPECT_EQ(composite->GetSubTriggerCount(), 0);
    EXPECT_FALSE(sensor->HasAnyTrigger());
}

// ---- Behaviours

TEST_F(CompositeActionTest, BehavioursTakeWhatACompositeRuns) {
    CZCompositeAction* inner = MakeComposite({actions[1]});
    composite->AddSubAction(actions[0], 0);
    composite->AddSubAction(inner, 0);
    EXPECT_TRUE(behavior->AddAction(composite));
    EXPECT_FALSE(behavior->AddAction(composite));
    // The composite, its two parts and the action inside the inner one.
    EXPECT_EQ(behavior->GetActions().GetCount(), 4);
    EXPECT_GE(actions[1]->GetBehaviors().IndexOf(behavior), 0);

    CZActionPtrFArray roots;
    behavior->CollectRootActions(&roots);
    // The behaviour holds four actions, but three are run by a composite, so just the outermost is
    // a root.
    ASSERT_EQ(roots.GetCount(), 1);
    EXPECT_EQ(roots[0], composite);

    EXPECT_TRUE(behavior->RemoveAction(composite));
    EXPECT_EQ(behavior->GetActions().GetCount(), 0);
    EXPECT_EQ(actions[1]->GetBehaviors().GetCount(), 0);
}

TEST_F(BehaviorTest, BehavioursSwitchTheirSensors) {
    auto* first = MakeSensor<CZBrowserSensor>();
    auto* second = MakeSensor<CZBrowserSensor>();
    behavior->SetParamBool(kZParamBehaviorEnabled, false);
    EXPECT_FALSE(first->IsEnabled() || second->IsEnabled());
    first->SetParamBool(kZParamSensorEnabled, true);
    // The second sensor is still off, and switching on the first doesn't switch on the behaviour.
    EXPECT_FALSE(behavior->GetParamBool(kZParamBehaviorEnabled));

    // A sensor belongs to one behaviour.
    auto* other = framework.Make<CZBehavior>();
    // Adding the sensor elsewhere takes it away from its first behaviour, which keeps one of two.
    EXPECT_TRUE(other->AddSensor(first));
    EXPECT_EQ(behavior->GetSensors().GetCount(), 1);
    EXPECT_TRUE(other->RemoveSensor(first));
    EXPECT_EQ(first->GetBehavior(), nullptr);
}

TEST_F(BehaviorTest, StreamFilesHoldOnlyMarkedMembers) {
    std::vector<CZSensor*> sensors;
    for (int i = 0; i < 3; i++) {
        sensors.push_back(MakeSensor<CZBrowserSensor>());
        framework.AssignAddress(sensors.back(), i + 1);
    }
    // The second sensor isn't marked for files, so the copy below gets two of the three.
    sensors[1]->SetPersistentFlag(false);
    behavior->SetImplicit(true);
    EXPECT_FALSE(behavior->HasName());

    MemoryOStream output;
    output.SetPass(kZDataAndRefsPass);
    output.SetMode(kZStreamFile);
    ASSERT_EQ(behavior->WriteChunk(output), kZDone);
    EXPECT_EQ(output.GetHex(),
              "28a0"
              "02"
              "00"
              "03"
              "02000000"
              "01000000"
              "03000000"
              "00000000"
              "29a0");

    auto* copy = framework.Make<CZBehavior>();
    ASSERT_EQ(Read(output.GetBytes(), copy), kZDone);
    EXPECT_TRUE(copy->IsImplicit());
    EXPECT_EQ(copy->GetSensors().GetCount(), 2);
    // Reading moves the sensor to the copy, as it can't belong to both behaviours.
    EXPECT_EQ(sensors[2]->GetBehavior(), copy);
}
