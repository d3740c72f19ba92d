/*
 * Checks how sensors choose the event that fires, keep references and triggers in order, and come
 * back from records. The tests feed a sensor input events, clock times or picked objects directly,
 * and watch recording actions, whose logs get "s" for a start and "x" for a stop. Reading a log
 * with TakeLog or std::exchange also empties it, so an expectation sees just what happened since
 * the last reading. The derived fixtures make the sensors or entities their tests share, and
 * FindFired tells which event an input reaches.
 */
#include "entity/sensor.h"

#include "behavior/input_sensors.h"
#include "behavior/selection_sensor.h"
#include "behavior/time_sensor.h"
#include "behavior_fixture.h"
#include "entity/input_event.h"
#include "entity/sensor_event_port.h"
#include "scene/composite_object.h"
#include "scene/macro_object_info.h"
#include "scene/null_object.h"
#include "support/record_fuzzer.h"
#include "support/recording_port.h"

class SensorTest : public BehaviorTest {
protected:
    // The modifiers are assigned after SetKey, so the sensor sees exactly the given ones, whatever
    // SetKey leaves in that field.
    CZInputEvent Key(int code, int modifiers, bool down = true) {
        CZInputEvent event;
        event.SetKey(code, down, 0);
        event.modifiers = modifiers;
        return event;
    }
    // Binds an action to each event in turn, and returns the name of the first that fires; "" for none.
    template <class TSensor, class TTest>
    std::string FindFired(TSensor* sensor, const TTest& test) {
        // Only one event has this search's trigger at a time, so a true result from the test names
        // the event behind it. The test runs once per event and must therefore be repeatable.
        for (int i = 0; i < sensor->GetEventCount(); i++) {
            CZAction* action = MakeAction();
            sensor->AddTrigger(action, i);
            const bool fired = test();
            // Clears before the return as well, so that another search on the same sensor doesn't
            // find a trigger left by this one.
            sensor->ClearTriggers(i);
            if (fired) return sensor->GetEventName(i);
        }
        return "";
    }
};

TEST_F(SensorTest, EventsMoveWithTheReferencesToThem) {
    auto* sensor = MakeSensor<CZBrowserSensor>();
    // Without SetUp the sensor has no events yet, and an index out of range gives a fixed name
    // instead of null.
    EXPECT_STREQ(sensor->GetEventName(0), "InvalidEvent");
    for (const char* name : {"a", "b", "c"}) sensor->AddEvent(name);
    // This reference follows "a" through the changes: the insertion in front moves it from 0 to 1,
    // the move puts it at 3, and removing "new" shifts it to 2. Removing "a" itself empties the
    // reference, which leaves "b" and "c".
    const CZEntityAddr first(sensor, kZParamSensorEvents, 0);

    sensor->InsertEvent("new", 0);
    EXPECT_EQ(first.GetElement(), 1);
    sensor->MoveEvent(1, 3);
    EXPECT_EQ(first.GetElement(), 3);
    EXPECT_STREQ(sensor->GetEventName(3), "a");
    sensor->RemoveEvent(0);
    EXPECT_EQ(first.GetElement(), 2);
    sensor->RemoveEvent(2);
    EXPECT_EQ(first.GetEntity(), nullptr);
    EXPECT_EQ(sensor->GetParamElementCount(kZParamSensorEvents), 2);
}

TEST_F(SensorTest, TriggersGoOnlyToFreeActionsOfTheSameBehaviour) {
    auto* sensor = MakeSensor<CZBrowserSensor>();
    sensor->SetUp();
    CZAction* action = MakeAction();
    EXPECT_TRUE(sensor->AddTrigger(action, 0));
    // A refused trigger comes back as null. Here the action is already bound to the event; then
    // come an event number the sensor doesn't take and an action made outside the fixture's
    // behaviour.
    EXPECT_FALSE(sensor->AddTrigger(action, 0));
    EXPECT_FALSE(sensor->AddTrigger(action, 2));
    EXPECT_FALSE(sensor->AddTrigger(framework.Make<RecordingAction>(), 1));

    // Sensors of old scenes have no behaviour, and can use any action.
    auto* old = framework.Make<CZBrowserSensor>();
    old->SetUp();
    EXPECT_TRUE(old->AddTrigger(action, 0));

    // The action leaves its behaviour before it is deleted. No trigger may remain on the sensor
    // after that, as it would refer to a deleted action.
    behavior->RemoveAction(action);
    framework.Delete(action);
    EXPECT_EQ(sensor->GetTriggerCount(0), 0);
}

TEST_F(SensorTest, KeysMustMatchTheFilterOfATrigger) {
    auto* sensor = MakeSensor<CZMouseSensor>();
    sensor->SetTarget(kZMouseScopeViewAfterPick, nullptr);
    RecordingAction* plain = MakeAction();
    RecordingAction* withControl = MakeAction();
    sensor->AddTrigger(plain, kZOnLeftClick);
    sensor->AddTrigger(withControl, kZOnLeftClick)->AddKeyFilter(kZModifierControl);

    CZInputEvent event;
    // Control and Alt are both down. The filter is met although Alt is held too, while the trigger
    // without an added filter stays silent when modifiers are down. The text before the comma is
    // the log of the plain action, hence ",s".
    event.SetButtonAt(kZButtonLeft, true, false, kZModifierControl | kZModifierAlt, 0, 0, 0);
    EXPECT_TRUE(sensor->TestButton(event));
    EXPECT_EQ(plain->TakeLog() + "," + withControl->TakeLog(), ",s");
    // The release carries no modifiers, and the plain action was never started, yet both get their
    // stop. If the filter counted here, an action would go on running when Control is let go
    // before the button.
    event.SetButtonAt(kZButtonLeft, false, false, 0, 0, 0, 0);
    EXPECT_TRUE(sensor->TestButton(event));  // a release reaches all triggers
    EXPECT_EQ(plain->TakeLog() + "," + withControl->TakeLog(), "x,x");
}

TEST_F(SensorTest, PointerEventsHaveTheirOwnEvents) {
    auto* sensor = MakeSensor<CZMouseSensor>();
    sensor->SetTarget(kZMouseScopeViewAfterPick, nullptr);
    CZInputEvent event;
    // The sign of the wheel's value chooses the event and its size doesn't: -1 is backward, and 2
    // is forward just as 1 would be.
    event.SetWheel(-1, 0, {0, 0}, 0);
    EXPECT_EQ(FindFired(sensor, [&] { return sensor->TestWheel(event); }), "OnWheelBackward");
    event.SetWheel(2, 0, {0, 0}, 0);
    EXPECT_EQ(FindFired(sensor, [&] { return sensor->TestWheel(event); }), "OnWheelForward");
    event.SetCursorQuery(true, 0, {0, 0}, 0);
    EXPECT_EQ(FindFired(sensor, [&] { return sensor->TestHover(event); }), "OnMouseOver");
    event.SetButtonAt(kZButtonRight, true, false, 0, 0, 0, 0);
    EXPECT_EQ(FindFired(sensor, [&] { return sensor->TestButton(event); }), "OnRightClick");

    // Removing the last trigger also removes the cursor.
    CZAction* action = MakeAction();
    sensor->AddTrigger(action, 0);
    sensor->SetParamLong(kZParamMouseCursor, 0, kZCursorHand);
    // The value 20 is not accepted as a cursor, so the hand set before it stays.
    sensor->SetParamLong(kZParamMouseCursor, 0, 20);
    EXPECT_EQ(sensor->GetCursorKind(), kZCursorHand);
    sensor->RemoveTrigger(action, 0);
    EXPECT_EQ(sensor->GetCursorKind(), kZCursorArrow);
}

TEST_F(SensorTest, KeySetsHaveTheirKeys) {
    // An empty event name means that the key is outside the set. Code 32 stands for the digit 5 in
    // both blocks of keys, and only the keypad modifier tells them apart, so each of the two sets
    // must refuse the other's key.
    const struct {
        int set;
        int code;
        int modifiers;
        const char* event;
    } cases[] = {
        {kZKeySetLetters, 26, 0, "OnKeyPress: Z"},
        {kZKeySetArrows, 40, 0, "OnKeyPress: Right"},
        {kZKeySetArrows, 39, 0, "OnKeyPress: Left"},
        {kZKeySetDigits, 32, 0, "OnKeyPress: 5"},
        {kZKeySetDigits, 32, kZModifierKeypad, ""},
        {kZKeySetKeypad, 32, kZModifierKeypad, "OnKeyPress: 5"},
        {kZKeySetKeypad, 32, 0, ""},
        {kZKeySetKeypad, 67, kZModifierKeypad, "OnKeyPress: </>"},
        {kZKeySetFunctionKeys, 52, 0, "OnKeyPress: F12"},
        {kZKeySetSpecialKeys, 58, 0, ""},
        {kZKeySetSpecialKeys, 59, 0, "OnKeyPress: <Del>"},
        {kZKeySetSpecialKeys, 63, 0, "OnKeyPress: <PgDown>"},
    };
    for (const auto& test : cases) {
        // Each case has a sensor of its own, so the search can't meet events of an earlier key
        // set.
        auto* sensor = MakeSensor<CZKeyboardSensor>();
        sensor->SetKeySet(test.set);
        const CZInputEvent event = Key(test.code, test.modifiers);
        EXPECT_EQ(FindFired(sensor, [&] { return sensor->TestKey(event); }), test.event)
            << test.set << " " << test.code;
    }
}

// ---- Time

class TimeSensorTest : public SensorTest {
protected:
    TimeSensorTest() {
        sensor = MakeSensor<CZTimeSensor>();
        // The name is also the time: '2' - '0' gives 2 seconds. The actions write their names into
        // one shared log, so "12" shows both which of them started and in what order.
        for (const char name : {'1', '2', '3'}) {
            actions.push_back(MakeAction());
            actions.back()->name = name;
            actions.back()->sharedLog = &started;
            sensor->AddTriggerAtTime(actions.back(), float(name - '0'));
        }
    }
    // Moving the clock doesn't fire anything by itself; the sensor notices the new time in Test,
    // and the names logged there are handed over and cleared.
    std::string TestAt(float time) {
        clock->SetTime(time);
        sensor->Test();
        return std::exchange(started, {});
    }

    CZTimeSensor* sensor;
    std::vector<RecordingAction*> actions;
    std::string started;
};

TEST_F(TimeSensorTest, FiresWhatTheClockPasses) {
    EXPECT_EQ(TestAt(0.95f), "");
    clock->Run();
    EXPECT_EQ(TestAt(2.5f), "12");
    // An action is told how long ago its time passed: at 2.5, the action for 1 is 1.5 late and the
    // one for 2 is 0.5 late.
    EXPECT_FLOAT_EQ(actions[0]->lastLate, 1.5f);
    EXPECT_FLOAT_EQ(actions[1]->lastLate, 0.5f);
    EXPECT_EQ(TestAt(3), "");  // fires only after its time has passed
    EXPECT_EQ(TestAt(3.1f), "3");
    // Going from 3.1 to 1.5 makes the sensor search from before 1 again, so 1 fires a second time
    // while 2 and 3 are still ahead.
    EXPECT_EQ(TestAt(1.5f), "1");  // after a jump back

    clock->Halt();
    // The clock passes 2 while it is halted. The sensor still takes note of the position, so the
    // step from 2.5 to 2.6 after the restart doesn't make up for it.
    EXPECT_EQ(TestAt(2.5f), "");
    clock->Run();
    EXPECT_EQ(TestAt(2.6f), "");
}

TEST_F(TimeSensorTest, KeepsTimesInOrderWithTheirEvents) {
    // Times are rounded to tenths and kept sorted. Changing 1 to 2.56 gives 2, 2.6 and 3, so the
    // changed event moves to index 1 and must take its trigger along.
    sensor->SetParamFloatAt(kZParamSensorEvents, 0, 0, 2.56f);
    EXPECT_FLOAT_EQ(sensor->GetTime(0), 2);
    EXPECT_FLOAT_EQ(sensor->GetTime(1), 2.6f);
    EXPECT_EQ(sensor->GetTriggerAction(0, 1), actions[0]);
    // A negative time becomes 0, which brings the last event to the front, again with its action.
    sensor->SetTimeAt(2, -4);
    EXPECT_EQ(sensor->GetTime(0), 0);
    EXPECT_EQ(sensor->GetTriggerAction(0, 0), actions[2]);

    // A time past the end is pulled back to 119.9. The next call turns -5 into 0 and, as that time
    // exists, returns its index without adding an event, so the count is 4.
    EXPECT_FLOAT_EQ(sensor->GetTime(sensor->InsertTime(200, false)), 119.9f);
    EXPECT_EQ(sensor->InsertTime(-5, true), 0);
    EXPECT_EQ(sensor->GetEventCount(), 4);

    // Times without triggers are removed, except the last one.
    for (int i = 3; i >= 0; i--) sensor->ClearTriggers(i);
    EXPECT_EQ(sensor->GetTimeCount(), 1);
    EXPECT_EQ(sensor->GetEventCount(), 1);
}

// ---- Selection

class SelectionSensorTest : public SensorTest {
protected:
    SelectionSensorTest() {
        framework.AddWorld();
        selection = framework.Make<CZSelectionInfo>();
        sensor = MakeSensor<CZSelectionSensor>();
        sensor->SetSelection(selection);
        changed = MakeAction();
        cleared = MakeAction();
        sensor->AddTrigger(changed, kZOnSelectionChanged);
        sensor->AddTrigger(cleared, kZOnSelectionCleared);
    }
    template <class T>
    T* MakeMacroObject() {
        // The object must become a macro object first, since its info is used right afterwards
        // without a check for null.
        T* object = framework.Make<T>();
        object->SetMacroObject(true);
        object->GetMacroObjectInfo()->SetFlag(kZMOSelectable, true);
        framework.AddObjectToWorld(object, 0);
        return object;
    }
    // Null for the picked entity is a click on empty space. The event stays in the fixture, so a
    // test can reuse it for the release.
    bool Press(CZEntity* picked, float x = 0, float y = 0) {
        event.SetButtonAt(kZButtonLeft, true, false, 0, x, y, 0);
        return sensor->OnButtonDown(event, picked);
    }

    CZInputEvent event;
    CZSelectionInfo* selection;
    CZSelectionSensor* sensor;
    RecordingAction* changed;
    RecordingAction* cleared;
};

TEST_F(SelectionSensorTest, ClicksSelectFromInsideOut) {
    auto* group = MakeMacroObject<CZCompositeObject>();
    auto* object = MakeMacroObject<CZNullObject>();
    group->AddChild(object);

    EXPECT_TRUE(Press(object));
    EXPECT_EQ(selection->GetObject(0), object);
    // A second click on the same object replaces it by the group around it, so the count stays at
    // 1 and the change is reported again.
    EXPECT_TRUE(Press(object));
    EXPECT_EQ(selection->GetCount(), 1);
    EXPECT_EQ(selection->GetObject(0), group);
    EXPECT_EQ(changed->TakeLog(), "ss");

    // With the rubber band on, a press on empty space would begin a drag and return true. Without
    // it, the press clears the selection at once and returns false.
    sensor->SetParamBool(kZParamSelectionRubberBand, false);
    EXPECT_FALSE(Press(nullptr));
    EXPECT_EQ(cleared->TakeLog(), "s");
    EXPECT_FALSE(Press(nullptr));  // nothing has changed
    EXPECT_EQ(cleared->log + changed->log, "");
}

TEST_F(SelectionSensorTest, RubberBandSelectsWhatLiesInIt) {
    CZEntityPtrFArray picked;
    for (int i = 0; i < 3; i++) picked.Add(MakeMacroObject<CZNullObject>());
    EXPECT_TRUE(Press(nullptr, 10, 20));
    EXPECT_TRUE(sensor->ShowsRubberBand());

    int x = 0, y = 0, width = 0, height = 0;
    event.SetButtonAt(kZButtonMiddle, false, false, 0, 12, 21, 0);
    // The drag from (10, 20) to (12, 21) is 2 wide and 1 high. The result is its centre, with 20.5
    // cut to 20, and both sides are raised to 4 so that a tiny drag can still hit something.
    EXPECT_TRUE(sensor->GetDragRect(event, &x, &y, &width, &height));
    EXPECT_EQ(x, 11);
    EXPECT_EQ(y, 20);
    EXPECT_EQ(width, 4);
    EXPECT_EQ(height, 4);
    // The release of another button must not end the drag, or the left button's release would find
    // nothing to finish.
    EXPECT_FALSE(sensor->OnButtonUp(event, &picked));
    EXPECT_TRUE(sensor->IsDragging());

    event.code = kZButtonLeft;
    EXPECT_TRUE(sensor->OnButtonUp(event, &picked));
    EXPECT_FALSE(sensor->IsDragging());
    EXPECT_EQ(selection->GetCount(), 3);
}

TEST_F(SelectionSensorTest, RubberBandIsDrawnFromItsStartToThePointer) {
    CZMouseState mouse;
    framework.mouseState = &mouse;
    mouse.x = 75;
    mouse.y = 50;
    CZRecordingPort port;
    // Lighting is switched on beforehand so that the last check can show that drawing the band
    // restores it.
    port.SetLighting(true);
    sensor->DrawRubberBand(&port);
    EXPECT_TRUE(port.primitives.empty());

    Press(nullptr, 25, 10);
    sensor->DrawRubberBand(&port);
    ASSERT_EQ(port.primitives.size(), 1u);
    const CZRecordingPort::Primitive& band = port.primitives[0];
    ASSERT_EQ(band.points.size(), 4u);
    // The corners are in the range from -1 to 1, with y pointing up. In a view of 100 by 100, x =
    // 25 gives 2 * 25 / 100 - 1 = -0.5, and y = 10 gives 1 - 2 * 10 / 100 = 0.8. Point 2 is the
    // opposite corner, at the pointer.
    EXPECT_FLOAT_EQ(band.points[0].x, -0.5f);
    EXPECT_FLOAT_EQ(band.points[0].y, 0.8f);
    EXPECT_FLOAT_EQ(band.points[2].x, 0.5f);
    EXPECT_FLOAT_EQ(band.points[2].y, 0);
    EXPECT_TRUE(band.colors[0].Equals(CZColor(1, 1, 0, 1)));
    EXPECT_TRUE(port.IsLighting());
}

// ---- Records

class SensorRecordTest : public SensorTest {
protected:
    SensorRecordTest() {
        action = MakeAction();
        // Records refer to entities by their address, so both need a fixed one for a sensor that
        // is read to find them again.
        framework.AssignAddress(action, 7);
        target = framework.Make<CZNullObject>();
        framework.AssignAddress(target, 8);
    }
    // Each call binds one more trigger to the shared action, and the trigger counts in the tests
    // below depend on that.
    CZMouseSensor* MakeMouseSensor() {
        auto* sensor = MakeSensor<CZMouseSensor>();
        sensor->SetTarget(kZMouseScopeTarget, target);
        sensor->SetParamBool(kZParamMouseBeforePick, true);
        CZActionTrigger* trigger = sensor->AddTrigger(action, kZOnRightClick);
        trigger->SetMode(kZTriggerToggleRunFromOn);
        trigger->SetDelay(1.5f);
        return sensor;
    }

    RecordingAction* action;
    CZNullObject* target;
};

TEST_F(SensorRecordTest, SensorsComeBackWithTheirTriggers) {
    CZMouseSensor* sensor = MakeMouseSensor();
    sensor->SetEnabled(false);
    auto* copy = framework.Make<CZMouseSensor>();
    ASSERT_EQ(Copy(sensor, copy), kZDone);
    EXPECT_FALSE(copy->IsEnabled());
    EXPECT_TRUE(copy->IsBeforePick());
    EXPECT_EQ(copy->GetTarget(0), target);
    // Reading must also enter the copy in the target's own list, not just store the target in the
    // sensor.
    EXPECT_GE(target->GetMouseSensors().IndexOf(copy), 0);
    ASSERT_EQ(copy->GetEventCount(), 6);
    EXPECT_STREQ(copy->GetEventName(5), "OnWheelBackward");
    const CZActionTrigger* trigger = copy->FindTrigger(action, kZOnRightClick);
    ASSERT_TRUE(trigger);
    EXPECT_FLOAT_EQ(trigger->GetDelay(), 1.5f);
    EXPECT_TRUE(trigger->IsOn());
    // One trigger belongs to the original and one to the copy, so reading has registered the new
    // trigger with the action.
    EXPECT_EQ(action->GetTriggerCount(), 2);
}

TEST_F(SensorRecordTest, OldLayoutsAreUnderstood) {
    // The tag, the stream modes, the entity flags (no name), and the fields of each version: one event "k"
    // with one trigger in stop mode "stop". Up to 1.5.105, this mode meant to go back to the start.
    const char* const event = "01000000 00 01 01 02 07000000 a0860100 00000000 00000000 07000000 6b00";
    // The first two records are identical, so the build alone decides what the stop mode means.
    // The third has one more field, and only its sensor comes back disabled; the older layouts
    // leave a sensor enabled.
    const struct {
        int build;
        std::string record;
        int stopMode;
    } cases[] = {
        {105, std::string("3a9e 02 00 01000000") + event + "3b9e", kZStopGoToStart},
        {106, std::string("3a9e 02 00 01000000") + event + "3b9e", kZStopStop},
        {111, std::string("3a9e 02 00 00 01000000") + event + "3b9e", kZStopStop},
    };
    for (const auto& test : cases) {
        auto* sensor = framework.Make<CZBrowserSensor>();
        ASSERT_EQ(Read(BytesFromHex(test.record.c_str()), sensor, 1, 5, test.build), kZDone) << test.build;
        EXPECT_EQ(sensor->IsEnabled(), test.build <= 110);
        const CZActionTrigger* trigger = sensor->FindTrigger(action, 0);
        ASSERT_TRUE(trigger);
        EXPECT_EQ(trigger->GetStopMode(), test.stopMode);
        EXPECT_EQ(trigger->GetKeyFilter(), 3);
        EXPECT_STREQ(sensor->GetEventName(0), "k");
    }

    // Records of the first keyboard sensors don't contain the key set, only its events.
    for (const int count : {4, 26, 5}) {
        auto* keyboard = framework.Make<CZKeyboardSensor>();
        // The zero bytes are made by count, because a string literal would end at the first of
        // them.
        std::string record = BytesFromHex("369e 02 00") + char(count) + std::string(3, '\0');
        for (int i = 0; i < count; i++) record += std::string(5, '\0');
        record += BytesFromHex("379e");
        const int status = Read(record, keyboard, 1, 0, 829);
        EXPECT_EQ(status, count == 5 ? int(kZFailed) : int(kZDone));
        EXPECT_EQ(keyboard->GetKeySet(), count == 4 ? kZKeySetArrows : count == 26 ? kZKeySetLetters : 0);
    }
}

TEST_F(SensorRecordTest, DamagedRecordsAreRefused) {
    MemoryOStream output;
    output.SetPass(kZDataAndRefsPass);
    ASSERT_EQ(MakeMouseSensor()->WriteChunk(output), kZDone);
    FuzzRecord(output.GetBytes(), [this](const uint8_t* bytes, size_t size) {
        auto* sensor = framework.Make<CZMouseSensor>();
        // The status is ignored, since a damaged record may still be readable. Whether or not
        // reading succeeds, the sensor must withstand an event and its deletion.
        Read(std::string(reinterpret_cast<const char*>(bytes), size), sensor);
        CZInputEvent event;
        event.SetWheel(1, 0, {0, 0}, 0);
        sensor->TestWheel(event);
        framework.Delete(sensor);
    });
    // Only the trigger of the sensor that was written remains. A higher count would mean that a
    // deleted sensor had left its trigger with the action.
    EXPECT_EQ(action->GetTriggerCount(), 1);
}
