/*
 * Checks which sensors hear a mouse, key, wheel or clock input, in what order, and when the
 * actions they started are stopped. The fixture puts one object in a group in a world, and gives
 * the dispatcher a stub view that picks whatever the test names. Listen attaches actions that
 * write letters to one shared log. Button, Hover, Key and Tick each feed input and return the
 * letters logged since the log was last emptied, so one expected string covers both the choice and
 * the order of sensors.
 */
#include "behavior/event_dispatcher.h"

#include "behavior/input_sensors.h"
#include "behavior/selection_sensor.h"
#include "behavior/time_sensor.h"
#include "behavior_fixture.h"
#include "entity/input_event.h"
#include "scene/composite_object.h"
#include "scene/macro_object_info.h"
#include "scene/null_object.h"
#include "scene/world.h"

// A view in which the test sets the object under the pointer.
class CZEventViewStub : public IZEventView {
public:
    // Keeps the address of the test's variable rather than its value. The view is handed over
    // once, but a test can still change what lies under the pointer before each event.
    explicit CZEventViewStub(CZObject** under) : m_under(under) {}
    bool IsShown() const override { return true; }
    CZObject* PickObject(int x, int y) override { return *m_under; }
    // The rectangle is ignored. The list is a member, so the returned pointer stays usable until
    // the next call clears it. With nothing under the pointer, the list is empty, not null.
    const CZEntityPtrFArray* PickAll(int x, int y, int width, int height) override {
        m_picked.RemoveAll();
        if (*m_under) m_picked.Add(*m_under);
        return &m_picked;
    }
    void RequestRedraw() override { wantsRedraw = true; }
    void SetPointerHeld(bool held) override { pointerHeld = held; }

    bool pointerHeld = false;
    bool wantsRedraw = false;

private:
    CZObject** m_under;
    CZEntityPtrFArray m_picked;
};

class EventDispatcherTest : public BehaviorTest {
protected:
    EventDispatcherTest() {
        // The dispatcher sets the cursor in the framework's mouse state. Plugging in the fixture's
        // own lets tests read the result.
        framework.mouseState = &mouse;
        framework.AddWorld();
        group = framework.Make<CZCompositeObject>();
        object = framework.Make<CZNullObject>();
        framework.AddObjectToWorld(group, 0);
        framework.AddObjectToWorld(object, 0);
        framework.GetWorld()->AddChild(group);
        group->AddChild(object);
        auto stub = std::make_unique<CZEventViewStub>(&under);
        // The raw pointer has to be taken before the move, which leaves stub empty. It isn't owned
        // here and serves to read the view's flags.
        view = stub.get();
        dispatcher.SetScene(&framework, std::move(stub));
        dispatcher.Activate();
    }
    ~EventDispatcherTest() override {
        // This body runs before the members are destroyed. Without it, log would already be gone
        // when the dispatcher, declared earlier, is destroyed; this way, stops caused by the reset
        // still have a log to write to.
        dispatcher.Reset();
        dispatcher.DetachFramework();
    }

    // Registers a mouse sensor with an action for each event. The actions log name: in upper case when they
    // start, in lower case when they stop.
    CZMouseSensor* Listen(char name, int scope, CZIOEntity* target, bool beforePick = false) {
        auto* sensor = MakeSensor<CZMouseSensor>();
        sensor->SetTarget(scope, target);
        sensor->SetParamBool(kZParamMouseBeforePick, beforePick);
        // Each event index gets its own action, but with the same letter. So a press and a hover
        // on one object together give "OO".
        for (int i = 0; i < sensor->GetEventCount(); i++) sensor->AddTrigger(MakeLetter(name), i);
        dispatcher.RegisterSensor(sensor);
        return sensor;
    }
    // Writes to the shared log instead of a log of its own, because only a common log shows the
    // order across sensors.
    class Letter : public RecordingAction {
    public:
        void Start(float late) override { *sharedLog += char(toupper(name)); }
        void Stop() override { *sharedLog += char(tolower(name)); }
    };
    CZAction* MakeLetter(char name) {
        auto* action = MakeAction<Letter>();
        action->name = name;
        action->sharedLog = &log;
        return action;
    }

    // The object stays under the pointer after the call, until the next Button call or the test
    // changes it. The coordinates don't matter, since the stub ignores them.
    std::string Button(bool down, CZObject* at, bool* consumed = nullptr) {
        under = at;
        CZInputEvent event;
        event.SetButtonAt(kZButtonLeft, down, false, 0, 5, 5, 0);
        const bool answer = dispatcher.OnMouseButton(event);
        if (consumed) *consumed = answer;
        return std::exchange(log, {});
    }
    // The object is passed along with the event, so neither the view nor the variable under is
    // involved.
    std::string Hover(bool over, CZObject* at) {
        CZInputEvent event;
        event.SetCursorQuery(over, 0, {5, 5}, 0);
        dispatcher.OnMouseMove(event, at);
        return std::exchange(log, {});
    }
    std::string Key(int code, int modifiers, bool down) {
        CZInputEvent event;
        event.SetKey(code, down, 0);
        event.modifiers = modifiers;
        dispatcher.OnKey(event);
        return std::exchange(log, {});
    }
    std::string Tick() {
        // Delayed triggers go first, then the sensors are tested. Letters from both steps end up
        // in the same string.
        dispatcher.FireDueTriggers();
        dispatcher.TestSensors();
        return std::exchange(log, {});
    }

    CZMouseState mouse;
    CZEventDispatcher dispatcher;
    CZEventViewStub* view;
    CZObject* under = nullptr;
    CZCompositeObject* group;
    CZNullObject* object;
    std::string log;
};

TEST_F(EventDispatcherTest, PressesGoFromTheObjectOutwards) {
    CZWorld* world = framework.GetWorld();
    Listen('v', kZMouseScopeViewBeforePick, nullptr);
    Listen('w', kZMouseScopeTarget, world, true);
    Listen('z', kZMouseScopeViewAfterPick, nullptr);
    // With nothing hit, those that come before the pick still react, and the press falls through
    // to the view sensor after it.
    EXPECT_EQ(Button(true, nullptr), "VWZ");
    // Without the before-pick flag, x takes the press at the pick stage. That ends it for z, while
    // v and w were already served.
    Listen('x', kZMouseScopeTarget, world);
    EXPECT_EQ(Button(true, nullptr), "VWX");
    EXPECT_EQ(Button(true, object), "VWX");  // as the outermost parent, the world gets the press
    // The search goes from the hit object to its parents and ends at the first that listens, so g
    // now hides x.
    Listen('g', kZMouseScopeTarget, group);
    EXPECT_EQ(Button(true, object), "VWG");
    CZMouseSensor* own = Listen('o', kZMouseScopeTarget, object);
    EXPECT_EQ(Button(true, object), "VWO");
    // A disabled sensor is passed over and doesn't block the press, which goes on to the group.
    own->SetEnabled(false);
    EXPECT_EQ(Button(true, object), "VWG");
}

TEST_F(EventDispatcherTest, ReleasesFollowThePress) {
    Listen('o', kZMouseScopeTarget, object);
    bool consumed = false;
    EXPECT_EQ(Button(true, object, &consumed), "O");
    EXPECT_TRUE(consumed);
    // The release goes to the sensor that took the press, although nothing is under the pointer
    // any more. The second release has no press to end, so it is neither logged nor consumed.
    EXPECT_EQ(Button(false, nullptr, &consumed), "o");
    EXPECT_TRUE(consumed);
    EXPECT_EQ(Button(false, nullptr, &consumed), "");
    EXPECT_FALSE(consumed);
}

TEST_F(EventDispatcherTest, WhateverEndsTheInputEndsWhatItBegan) {
    CZMouseSensor* mouseSensor = Listen('o', kZMouseScopeTarget, object);
    auto* keys = MakeSensor<CZKeyboardSensor>();
    keys->SetKeySet(kZKeySetKeypad);
    keys->AddTrigger(MakeLetter('k'), 5);
    dispatcher.RegisterSensor(keys);
    // Leaves a button, a hover and a key held at once, which gives two O and one K. Each case
    // below has to end all three.
    const auto holdAll = [&] {
        return Button(true, object) + Hover(true, object) + Key(kZKey0 + 5, kZModifierKeypad, true);
    };

    // Input is suspended.
    EXPECT_EQ(holdAll(), "OOK");
    dispatcher.Suspend();
    // Suspending ends held input at once, without a tick. The helpers didn't run here, so the log
    // is emptied by hand.
    EXPECT_EQ(std::exchange(log, {}), "ook");
    EXPECT_EQ(holdAll(), "");
    dispatcher.Resume();

    // The sensors are disabled: they get their end events in the next tick.
    EXPECT_EQ(holdAll(), "OOK");
    mouseSensor->SetEnabled(false);
    keys->SetEnabled(false);
    EXPECT_EQ(Tick(), "ook");
    EXPECT_EQ(Tick(), "");
    mouseSensor->SetEnabled(true);
    keys->SetEnabled(true);

    // The sensors are removed.
    EXPECT_EQ(holdAll(), "OOK");
    dispatcher.UnregisterSensor(mouseSensor);
    dispatcher.UnregisterSensor(keys);
    // Removal also ends the input at once, unlike disabling. The later key release then finds
    // nothing to stop.
    EXPECT_EQ(std::exchange(log, {}), "ook");
    EXPECT_EQ(Key(kZKey0 + 5, kZModifierKeypad, false), "");
}

TEST_F(EventDispatcherTest, AHeldKeyIsReleasedOnce) {
    auto* keys = MakeSensor<CZKeyboardSensor>();
    keys->SetKeySet(kZKeySetLetters);
    keys->AddTrigger(MakeLetter('k'), 0);
    dispatcher.RegisterSensor(keys);
    EXPECT_EQ(Key(kZKeyA, 0, true), "K");
    // A repeat starts the action again, but the single release below stops it just once.
    EXPECT_EQ(Key(kZKeyA, kZModifierRepeat, true), "K");
    EXPECT_EQ(Key(kZKeyA, 0, false), "k");
}

TEST_F(EventDispatcherTest, SensorsChooseTheCursor) {
    EXPECT_EQ(mouse.GetCursorKind(), kZCursorArrow);
    Listen('o', kZMouseScopeTarget, object)->SetParamLong(kZParamMouseCursor, 0, kZCursorHand);
    Listen('z', kZMouseScopeViewAfterPick, nullptr)->SetParamLong(kZParamMouseCursor, 0, kZCursorEye);
    // The cursors were set after Listen had registered the sensors, so the choice has to be made
    // anew.
    dispatcher.RefreshCursor();
    EXPECT_EQ(mouse.GetCursorKind(), kZCursorEye);
    EXPECT_EQ(Hover(true, object), "O");
    EXPECT_EQ(mouse.GetCursorKind(), kZCursorHand);
    EXPECT_EQ(Hover(false, nullptr), "o");
    EXPECT_EQ(mouse.GetCursorKind(), kZCursorEye);
    dispatcher.ResetCursor();
    EXPECT_EQ(mouse.GetCursorKind(), kZCursorArrow);
}

TEST_F(EventDispatcherTest, TheWheelTurnsWhileInputIsSuspended) {
    Listen('g', kZMouseScopeTarget, group);
    dispatcher.Suspend();
    // Set directly, because the wheel event doesn't go through Button. The group's sensor hears it
    // by way of its child.
    under = object;
    CZInputEvent event;
    event.SetWheel(1, 0, {5, 5}, 0);
    EXPECT_TRUE(dispatcher.OnWheel(event));
    EXPECT_EQ(log, "G");
}

TEST_F(EventDispatcherTest, TheSelectionHasSensorsToo) {
    auto* selection = framework.Make<CZSelectionInfo>();
    auto* sensor = MakeSensor<CZSelectionSensor>();
    sensor->SetSelection(selection);
    dispatcher.RegisterSensor(sensor);
    group->SetMacroObject(true);
    group->GetMacroObjectInfo()->SetFlag(kZMOSelectable, true);
    CZMouseSensor* onSelection = Listen('s', kZMouseScopeTarget, selection);
    onSelection->SetParamLong(kZParamMouseCursor, 0, kZCursorMove);
    Listen('z', kZMouseScopeViewAfterPick, nullptr);

    // One press does both: it selects the group, the macro object around the hit child, and
    // reaches the sensor on the selection, which was empty before.
    EXPECT_EQ(Button(true, object), "S");
    EXPECT_EQ(selection->GetObject(0), group);
    EXPECT_EQ(mouse.GetCursorKind(), kZCursorMove);
    EXPECT_EQ(Button(false, object), "s");

    // A press outside of all objects starts a rubber band. Until it ends, objects get no events.
    EXPECT_EQ(Button(true, nullptr), "");
    EXPECT_TRUE(view->pointerHeld);
    EXPECT_EQ(selection->GetCount(), 0);
    EXPECT_EQ(Button(false, object), "");
    EXPECT_FALSE(view->pointerHeld);
    // Button put the object under the pointer before the release, so the stub's PickAll reports it
    // and the band selects its group.
    EXPECT_EQ(selection->GetCount(), 1);

    // Without a rubber band, other sensors get the press, too.
    sensor->SetParamBool(kZParamSelectionRubberBand, false);
    view->wantsRedraw = false;
    EXPECT_EQ(Button(true, nullptr), "Z");
    EXPECT_EQ(selection->GetCount(), 0);
    EXPECT_TRUE(view->wantsRedraw);
}

TEST_F(EventDispatcherTest, DelayedTriggersFireInTime) {
    auto* sensor = MakeSensor<CZBrowserSensor>();
    sensor->SetUp();
    dispatcher.RegisterSensor(sensor);
    RecordingAction* action = MakeAction();
    CZActionTrigger* trigger = sensor->AddTrigger(action, 0);
    clock->SetTime(5);
    // Due at 5 + 1 = 6. At 5.9 nothing happens, and at 6.25 it starts 0.25 late.
    dispatcher.AddDelayedTrigger(trigger, true, 1);
    clock->SetTime(5.9f);
    Tick();
    EXPECT_EQ(action->log, "");
    clock->SetTime(6.25f);
    Tick();
    EXPECT_EQ(action->TakeLog(), "s");
    EXPECT_FLOAT_EQ(action->lastLate, 0.25f);
    EXPECT_FALSE(dispatcher.HasDelayedTriggers());

    // They don't fire once the trigger or its sensor is removed, or the scene is reset.
    const std::function<void()> cancels[] = {[&] { sensor->RemoveTrigger(action, 0); },
                                             [&] { dispatcher.UnregisterSensor(sensor); },
                                             [&] { dispatcher.Reset(); }};
    for (const auto& cancel : cancels) {
        // The first cancel removes the trigger, hence the new lookup below. With a delay of 0 it
        // would fire in the next tick, so only the cancel can keep the log empty.
        dispatcher.Activate();
        trigger = sensor->FindTrigger(action, 0);
        if (!trigger) trigger = sensor->AddTrigger(action, 0);
        dispatcher.AddDelayedTrigger(trigger, true, 0);
        cancel();
        Tick();
        EXPECT_EQ(action->log, "");
        EXPECT_FALSE(dispatcher.HasDelayedTriggers());
    }
}

// After weeks of running, the clock can't resolve a tenth of a second, so the new trigger is due at once.
TEST_F(EventDispatcherTest, ActionsThatStartThemselvesLeaveTheTickItsEnd) {
    auto* sensor = MakeSensor<CZBrowserSensor>();
    sensor->SetUp();
    RecordingAction* action = MakeAction();
    CZActionTrigger* trigger = sensor->AddTrigger(action, 0);
    clock->SetEnd(1e7f);
    clock->SetTime(5e6f);
    // At 5e6, neighbouring floats are 0.5 apart, so adding 0.1 changes nothing. A tick that went
    // on until no trigger is due would never return; one has to be left waiting instead.
    action->onStart = [&] { dispatcher.AddDelayedTrigger(trigger, true, 0.1f); };
    action->onStart();
    Tick();
    EXPECT_TRUE(dispatcher.HasDelayedTriggers());
    EXPECT_NE(action->TakeLog(), "");
    Tick();
    EXPECT_NE(action->log, "");
}

TEST_F(EventDispatcherTest, EachTickTestsTheSensorsOfTheUniverse) {
    auto* sensor = MakeSensor<CZTimeSensor>();
    sensor->AddTriggerAtTime(MakeLetter('t'), 1);
    dispatcher.RegisterSensor(sensor);
    clock->Run();
    clock->SetTime(2);
    EXPECT_EQ(Tick(), "T");

    // Removing the duplicate of a merged scene keeps the first sensor registered.
    auto* other = MakeSensor<CZTimeSensor>();
    // This one was never registered, so removing it must not empty the place that the first sensor
    // holds.
    dispatcher.UnregisterSensor(other);
    EXPECT_EQ(dispatcher.GetTimeSensor(), sensor);
}
