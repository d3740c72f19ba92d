// A scene with a clock and a behaviour, and an action that records the calls that it receives.
#pragma once

#include <functional>
#include <gtest/gtest.h>
#include <string>
#include <utility>

#include "behavior/register_classes.h"
#include "entity/action.h"
#include "entity/action_trigger.h"
#include "entity/behavior.h"
#include "entity/clock.h"
#include "entity/sensor.h"
#include "support/framework_stub.h"
#include "support/memory_ostream.h"

// Accepts all settings. log contains a letter for each call: s Start, r Resume, x Stop, p Pause,
// v ResumeReverse, e GoToEnd, b GoToStart, i RestoreInitialState.
class RecordingAction : public CZAction {
public:
    int GetTypeId() const override { return kZClassPlaySoundAction; }
    int GetChunkBeginTag() const override { return kZTagPlaySoundAction; }
    int GetChunkEndTag() const override { return kZTagPlaySoundAction + 1; }
    // The late time is stored before Do, so an onStart callback can already read it.
    void Start(float late) override {
        lastLate = late;
        Do('s', true);
    }
    void Resume() override { Do('r', true); }
    void ResumeReverse() override { Do('v', true); }
    void Stop() override { Do('x', false); }
    void Pause() override { Do('p', false); }
    // Going to the start or the end, like restoring the initial state, is logged but leaves the
    // running flag as it was.
    void GoToStart() override { Do('b', running); }
    void GoToEnd() override { Do('e', running); }
    float GetDuration() const override { return duration; }
    bool IsRunning() const override { return running; }
    bool AcceptsCondition(int) const override { return true; }
    bool AcceptsStartMode(int) const override { return true; }
    bool AcceptsStopMode(int) const override { return true; }
    int DefaultCondition() const override { return kZConditionAny; }
    int DefaultStopMode() const override { return kZStopStop; }
    bool IsTimed() const override { return timed; }
    void RestoreInitialState() override { Do('i', running); }
    bool NeedsProcessorPass() const override { return needsPass; }

    // Hands over the log and empties it, so that each check sees only the calls since the last
    // one.
    std::string TakeLog() { return std::exchange(log, {}); }

    std::string log;
    std::string* sharedLog = nullptr;  // each start appends the name
    char name = '?';
    // Stays at -1 until the first start.
    float lastLate = -1;
    float duration = 0;
    bool running = false;
    bool timed = true;
    bool needsPass = false;
    std::function<void()> onStart;

private:
    // Logs the call and sets the running flag before onStart is called, so the callback sees an
    // action that has already started. The callback comes last because it can detach triggers or
    // delete entities, and no member is touched after it.
    void Do(char call, bool runs) {
        log += call;
        running = runs;
        if (call == 's' && sharedLog) *sharedLog += name;
        if (call == 's' && onStart) onStart();
    }
};

class BehaviorTest : public testing::Test {
protected:
    BehaviorTest() {
        RegisterBehaviorClasses(framework.factory);
        // The framework and the tests share this clock, so a time set through the clock member is
        // the time that the framework works with.
        framework.clock = clock = framework.Make<CZClock>();
        behavior = framework.Make<CZBehavior>();
    }

    // Makes an action through the framework and adds it to the behaviour. A test that deletes such
    // an action takes it out of the behaviour first.
    template <class T = RecordingAction>
    T* MakeAction() {
        T* action = framework.Make<T>();
        behavior->AddAction(action);
        return action;
    }
    template <class T>
    T* MakeSensor() {
        T* sensor = framework.Make<T>();
        behavior->AddSensor(sensor);
        return sensor;
    }

    // Writes an entity in both passes, and reads the record into another entity of the same class.
    int Copy(CZEntity* from, CZEntity* to, int major = 6, int minor = 1, int build = 0) {
        MemoryOStream output;
        output.SetPass(kZDataAndRefsPass);
        EXPECT_EQ(from->WriteChunk(output), kZDone);
        return Read(output.GetBytes(), to, major, minor, build);
    }
    // Reads a record as if it came from a stream of the given version, which lets a test try the
    // formats of other versions. A failure to read the tag is returned as it is, otherwise the
    // result is that of ReadChunk.
    int Read(const std::string& bytes, CZEntity* to, int major = 6, int minor = 1, int build = 0) {
        CZIMemoryStream input;
        input.SetData(bytes.data(), int64_t(bytes.size()));
        const CZStreamVersion version = {int16_t(major), int16_t(minor), int16_t(build), 0};
        input.SetStreamVersion(&version);
        input.SetPass(kZDataAndRefsPass);
        // The tag at the start of the record has to be consumed before ReadChunk. Its value isn't
        // compared with the class of the entity, so the caller must pass a matching one.
        int tag = 0;
        const int status = input.ReadUShortToInt(&tag);
        return ZFailed(status) ? status : to->ReadChunk(input);
    }

    CZFrameworkStub framework;
    CZClock* clock = nullptr;
    CZBehavior* behavior = nullptr;
};
