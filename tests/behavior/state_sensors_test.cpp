/*
 * Checks the sensors that watch state rather than input: poses, the frame rate, the clock,
 * parameters and downloads. Most tests change the state, run a sensor once and compare the digits
 * of the events that fired, in their order. Bind attaches the actions that write these digits, and
 * Test collects and clears them. The last tests cover records, memory use, and sensors that are
 * deleted while they run or together with what they watch.
 */
#include "behavior/state_sensors.h"

#include "behavior_fixture.h"
#include "scene/full_ks.h"
#include "scene/null_object.h"
#include "scene/world.h"
#include "support/allocation_counter.h"
#include "support/record_fuzzer.h"
#include "support/records.h"
#include "support/test_framework.h"

namespace {

class StateSensorTest : public BehaviorTest {
protected:
    // Binds an action to each event, which logs the number of the event.
    template <class T>
    void Bind(T* sensor) {
        // The sensor joins the behaviour before it gets triggers, because a trigger is refused if
        // its action belongs to another behaviour. The loop sees only the events that exist by
        // now, so SetUp comes before this call.
        behavior->AddSensor(sensor);
        for (int event = 0; event < sensor->GetEventCount(); event++) {
            RecordingAction* action = MakeAction();
            action->name = char('0' + event);
            action->sharedLog = &log;
            sensor->AddTrigger(action, event);
        }
    }
    std::string Test(CZUniverseSensor* sensor) {
        sensor->Test();
        return std::exchange(log, {});
    }

    std::string log;
};

}  // namespace

TEST_F(StateSensorTest, PosesCrossTheirBoundaries) {
    auto* first = framework.Make<CZFullKS>();
    auto* second = framework.Make<CZFullKS>();
    second->SetPosition({5, 0, 0});
    auto* proximity = framework.Make<CZProximitySensor>();
    proximity->SetUp(first, second, 2);
    auto* position = framework.Make<CZPositionSensor>();
    position->SetUp(first);
    auto* orientation = framework.Make<CZOrientationSensor>();
    orientation->SetUp(first);
    // The three results are joined by commas in the order proximity, position, orientation. Angles
    // are given in degrees and converted to radians.
    const auto move = [&](float x, float degrees) {
        first->SetPosition({x, 0, 0});
        first->SetOrientation(CZOrientation::FromAngles({0, 0, degrees * kZPi / 180}));
        return Test(proximity) + "," + Test(position) + "," + Test(orientation);
    };
    for (CZUniverseSensor* sensor :
         std::initializer_list<CZUniverseSensor*>{proximity, position, orientation})
        Bind(sensor);
    EXPECT_EQ(move(0, 0), ",,");
    // The position is now 3 away from its start, which fires its event 1. The turn to 359.5
    // degrees is only 0.5 degrees from 0, so the orientation has not left its tolerance.
    EXPECT_EQ(move(3, 359.5f), ",1,");  // a distance of exactly the limit is still outside
    // The distance falls to 1.9, below the limit of 2, and 10 degrees is a real turn. The position
    // fires nothing, as it was outside already.
    EXPECT_EQ(move(3.1f, 10), "0,,1");
    // Both poses are back within their tolerance of the start without matching it exactly, while
    // the distance grows to 4.995.
    EXPECT_EQ(move(0.005f, 0.5f), "1,0,0");

    position->SetParamFloat(kZParamPositionTolerance, 0, -1);
    EXPECT_EQ(position->GetParamFloat(kZParamPositionTolerance, 0), 0);
    // With a tolerance of 0, even the start itself counts as outside, since a distance equal to
    // the limit is not within it.
    EXPECT_EQ(move(0, 0), ",1,");
    // Two orientations can't differ by more than half a turn, so a larger tolerance is cut to pi.
    orientation->SetParamFloat(kZParamOrientationTolerance, 0, 7);
    EXPECT_EQ(orientation->GetParamFloat(kZParamOrientationTolerance, 0), kZPi);
}

TEST_F(StateSensorTest, FrameRatesNeedAFullFrameToSwitch) {
    auto* sensor = framework.Make<CZFrameRateSensor>();
    sensor->SetUp();
    Bind(sensor);
    // The switching points lie one frame on either side of 20. A rate of 19 is not low enough but
    // 18.9 is, and after that 20.9 is not high enough but 21 is. This keeps a rate that wavers
    // around 20 from firing again and again. A rate of 0 fires nothing.
    const std::pair<float, const char*> cases[] = {{0, ""},     {20.5f, ""}, {19, ""},  {18.9f, "1"},
                                                   {20.9f, ""}, {0, ""},     {21, "0"}, {30, ""}};
    for (const auto& [rate, expected] : cases) {
        framework.frameRate = rate;
        EXPECT_EQ(Test(sensor), expected) << rate;
    }
}

TEST_F(StateSensorTest, PulsesFollowTheClock) {
    auto* sensor = framework.Make<CZTimePulseSensor>();
    sensor->SetUp();
    Bind(sensor);
    // The end is moved out so that the clock can reach the times up to 200 used below.
    clock->SetEnd(1000);
    clock->Run();
    const auto go = [&](float time) {
        clock->SetTime(time);
        return Test(sensor);
    };
    for (const bool single : {true, false}) {
        sensor->SetParamBool(kZParamPulseSingle, single);
        EXPECT_EQ(go(1), "10");
        EXPECT_EQ(go(9), "");
        // The step from 9 to 35 passes 10, 20 and 30. A single pulse reports them as one pair
        // "02", otherwise there is a pair for each.
        EXPECT_EQ(go(35), single ? "02" : "020202");
        EXPECT_EQ(go(36), "");
        // The six pairs "02" are for 40 to 90, and the end at 100 gives "03" instead.
        EXPECT_EQ(go(100), single ? "03" : "02020202020203");
        EXPECT_EQ(go(200), "");
        clock->Halt();
        EXPECT_EQ(go(50), "");
        clock->Run();
        // After the jump back from 200, pulses are counted from the start of the interval: six
        // pairs for the six periods up to 60, although the clock stood at 50 while halted.
        EXPECT_EQ(go(60), single ? "02" : "020202020202");
        // Leaves the interval, so that the next round enters it anew and begins with "10" again.
        go(200);
    }

    // The interval is kept at a whole number of periods.
    sensor->SetPeriod(30);
    EXPECT_EQ(sensor->GetParamFloat(kZParamPulseEnd, 0), 90);
    sensor->SetStart(95);
    EXPECT_EQ(sensor->GetParamFloat(kZParamPulseStart, 0), 0);
    sensor->SetEnd(70);
    EXPECT_EQ(sensor->GetParamFloat(kZParamPulseEnd, 0), 60);
    sensor->SetPeriod(0.01f);
    EXPECT_EQ(sensor->GetParamFloat(kZParamPulsePeriod, 0), 0.1f);
}

TEST_F(StateSensorTest, PulsesHaveAnEnd) {
    auto* sensor = framework.Make<CZTimePulseSensor>();
    // An interval from 0 to 1e30 with a period of 0, and a pulse for every period.
    FileOStream record;
    // Only the base class part is written by its own method. The fields after it are written by
    // hand, because the setter doesn't let a period fall below 0.1.
    sensor->CZUniverseSensor::WriteData(record);
    for (const float value : {0.0f, 1e30f, 0.0f}) record.WriteFloat(value);
    record.WriteBool(false);
    ASSERT_EQ(ReadDataOf(sensor, record.GetBytes(), kZWriterVersion), kZDone);
    sensor->SetUp();
    Bind(sensor);
    clock->SetEnd(1e30f);
    clock->Run();
    for (const float time : {1.0f, 1e20f, 1e30f}) {
        clock->SetTime(time);
        // A pulse takes two digits, so one test may report about 10000 of them at most. Without a
        // bound the loop would practically never end, and at 1e20 adding a small period doesn't
        // even change a float.
        EXPECT_LE(Test(sensor).size(), 20002u);
    }
}

TEST_F(StateSensorTest, ParametersChangeAndLeaveTheirRange) {
    auto* object = framework.Make<CZNullObject>();
    const int id = object->AddCustomParam("x", kZParamTypeFloat);
    auto* change = framework.Make<CZParamChangeSensor>();
    change->SetUp(object, id, 0);
    change->SetParamFloat(kZParamChangeTolerance, 0, 0.5f);
    auto* range = framework.Make<CZParamRangeSensor>();
    range->SetUp(object, id, 0);
    CZParamValue limit;
    limit.SetFloat(2);
    range->SetParam(kZParamRangeMaximum, limit);
    EXPECT_EQ(range->GetParamFloat(kZParamRangeMaximum, 0), 2);
    Bind(change);
    Bind(range);
    const auto set = [&](float x) {
        object->SetParamFloat(id, 0, x);
        return Test(change) + "," + Test(range);
    };
    EXPECT_EQ(set(1), ",");
    EXPECT_EQ(set(1.4f), ",");
    // The value 2 is the maximum itself and still inside the range, so only the change is
    // reported. At 3 the range is left, and at 0 it is entered again.
    EXPECT_EQ(set(2), "0,");
    EXPECT_EQ(set(3), "0,1");
    EXPECT_EQ(set(0), "0,0");

    // If a limit has another type, no value is in the range.
    limit.SetLong(2);
    range->SetParam(kZParamRangeMaximum, limit);
    // The value is still 0, so there is no change to report, but the range fires as if it had been
    // left.
    EXPECT_EQ(set(0), ",1");
}

TEST_F(StateSensorTest, DownloadsComplete) {
    auto* object = framework.Make<CZNullObject>();
    object->SetLoaded(false);
    auto* sensor = framework.Make<CZDownloadSensor>();
    sensor->SetUp(object);
    Bind(sensor);
    EXPECT_EQ(Test(sensor), "");
    object->MarkLoaded();
    EXPECT_EQ(Test(sensor), "0");
    EXPECT_EQ(Test(sensor), "");
}

TEST_F(StateSensorTest, RecordsComeBackAndSurviveDamage) {
    auto* state = framework.Make<CZFullKS>();
    auto* object = framework.Make<CZNullObject>();
    framework.AssignAddress(state, 1);
    framework.AssignAddress(object, 2);
    const auto check = [&](auto* sensor, auto... arguments) {
        using T = std::remove_pointer_t<decltype(sensor)>;
        sensor->SetUp(arguments...);
        // The number of targets is compared separately, so a reference lost in reading is noticed.
        EXPECT_EQ(ExpectSameRecord(&framework, sensor)->GetTargetCount(), sensor->GetTargetCount());
        FileOStream written;
        sensor->WriteChunk(written);
        FuzzRecord(written.GetBytes(),
                   [&](const uint8_t* bytes, size_t size) {
                       FileOStream damaged;
                       damaged.WriteBytes(bytes, int64_t(size));
                       int status = 0;
                       T* copy = ReadCopy<T>(&framework, damaged, &status);
                       // The copy is tested whatever the status is, because a sensor that was only
                       // partly read must still be able to run.
                       copy->Test();
                       framework.Delete(copy);
                   },
                   {.rounds = 300});
    };
    // A halted clock would keep the pulse sensor from doing its work in Test.
    clock->Run();
    check(framework.Make<CZProximitySensor>(), state, state, 3.0f);
    check(framework.Make<CZPositionSensor>(), state);
    check(framework.Make<CZOrientationSensor>(), state);
    check(framework.Make<CZDownloadSensor>(), object);
    check(framework.Make<CZTimePulseSensor>());
    check(framework.Make<CZFrameRateSensor>());
    check(framework.Make<CZParamChangeSensor>(), object, 1, 0);
    auto* range = framework.Make<CZParamRangeSensor>();
    // The parameter must exist before the check, which calls SetUp with its number.
    object->AddCustomParam("x", kZParamTypeVct2);
    check(range, object, kZFirstCustomParam, 0);
}

TEST_F(StateSensorTest, NeedNoMemoryWhileNothingFires) {
    auto* object = framework.Make<CZNullObject>();
    object->AddCustomParam("x", kZParamTypeOri);
    auto* change = framework.Make<CZParamChangeSensor>();
    change->SetUp(object, kZFirstCustomParam, 0);
    auto* range = framework.Make<CZParamRangeSensor>();
    range->SetUp(object, kZFirstCustomParam, 0);
    auto* pulse = framework.Make<CZTimePulseSensor>();
    pulse->SetUp();
    clock->Run();
    for (int tick = 0; tick < 2; tick++) {
        // A new counter for each tick sees just that tick. The first may allocate while the
        // sensors take in their first values; the second must not, as nothing has changed.
        const AllocationCounter allocations;
        for (CZUniverseSensor* sensor : std::initializer_list<CZUniverseSensor*>{change, range, pulse})
            sensor->Test();
        EXPECT_TRUE(tick == 0 || allocations.GetCount() == 0);
    }
}

// Sensors can be deleted by the page, which their actions can call, and are deleted with their parameter.
TEST(StateSensors, GoAtAnyTime) {
    TestFramework framework;
    framework->CreateWorld();
    framework->StartClock();
    auto* behavior = framework.Add<CZBehavior>();
    auto* sensor = framework.Add<CZTimePulseSensor>();
    sensor->SetUp();
    behavior->AddSensor(sensor);
    auto* action = framework.Add<RecordingAction>();
    behavior->AddAction(action);
    // Event 1 is the first of the two that a pulse sensor fires when its interval begins, so the
    // action deletes the sensor while event 0 is still to come in the same test.
    sensor->AddTrigger(action, 1);
    action->onStart = [&] { framework->DeleteSensor(sensor); };
    framework.Tick(0.1f);
    EXPECT_EQ(action->log, "s");
    EXPECT_EQ(framework->GetCurrentWorld()->GetSensors().GetCount(), 0);

    auto* object = framework.Add<CZNullObject>();
    const int x = object->AddCustomParam("x", kZParamTypeFloat),
              y = object->AddCustomParam("y", kZParamTypeFloat);
    // These references become null when their sensor is deleted, whereas plain pointers would be
    // left dangling.
    const CZEntityAddr onX(framework.Add<CZParamChangeSensor>()), onY(framework.Add<CZParamRangeSensor>());
    static_cast<CZParamChangeSensor*>(onX.GetEntity())->SetUp(object, x, 0);
    static_cast<CZParamRangeSensor*>(onY.GetEntity())->SetUp(object, y, 0);
    // Only the sensor on x may go with it. The one on y stays until the object itself is deleted.
    framework->RemoveCustomParam(object, x);
    EXPECT_EQ(onX.GetEntity(), nullptr);
    EXPECT_NE(onY.GetEntity(), nullptr);
    framework->DeleteObject(object, true);
    EXPECT_EQ(onY.GetEntity(), nullptr);
}
