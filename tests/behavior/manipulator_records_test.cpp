/*
 * Checks that an event dispatcher can tell what the user is moving. The test's manipulator names a
 * pose mixer as its single output, and the state of an object is attached to that mixer, which is
 * the link from manipulator to object. The records have to be added before the state moves, and a
 * change counts until they are removed.
 */
#include "behavior/event_dispatcher.h"
#include "behavior_fixture.h"
#include "entity/mouse_state.h"
#include "scene/full_ks.h"
#include "scene/null_object.h"
#include "scene/pose_mixer.h"

class Manipulator : public CZProcessor {
public:
    int GetTypeId() const override { return kZClassKSManipulator; }
    int GetOutputCount() const override { return 1; }
    CZSlot GetOutput(int slot) const override { return {output, kZMixPosition}; }
    int Update() override { return kZDone; }
    CZPoseMixer* output = nullptr;
};

TEST_F(BehaviorTest, TheDispatcherKnowsWhatTheUserMoves) {
    CZMouseState mouse;
    framework.mouseState = &mouse;
    CZEventDispatcher dispatcher;
    dispatcher.SetScene(&framework, nullptr);
    dispatcher.Activate();
    auto* object = framework.Make<CZNullObject>();
    auto* state = framework.Make<CZFullKS>();
    object->SetKS(state);
    auto* manipulator = framework.Make<Manipulator>();
    manipulator->output = framework.Make<CZPoseMixer>();
    manipulator->output->Attach(state, kZMixerPriorityGroup);

    const int before = dispatcher.GetManipulatorState();
    dispatcher.AddManipRecords(manipulator);
    EXPECT_GT(dispatcher.GetManipulatorState(), before);
    // Starts as true, so the later check for false proves that the call writes the flag.
    bool cameraMoved = true;
    EXPECT_FALSE(dispatcher.HasManipulatedStateChanged(&cameraMoved));
    state->SetPosition(CZVector3(1, 2, 3));
    EXPECT_TRUE(dispatcher.HasManipulatedStateChanged(&cameraMoved));
    EXPECT_FALSE(cameraMoved);
    EXPECT_TRUE(dispatcher.WasMovedByManipulator(object));
    EXPECT_FALSE(dispatcher.WasMovedByManipulator(framework.Make<CZNullObject>()));

    // The number grows on removal as well as on adding, so a rise means a change, not more
    // records.
    const int during = dispatcher.GetManipulatorState();
    dispatcher.RemoveManipRecords(manipulator);
    EXPECT_GT(dispatcher.GetManipulatorState(), during);
    EXPECT_FALSE(dispatcher.HasManipulatedStateChanged(&cameraMoved));
}
