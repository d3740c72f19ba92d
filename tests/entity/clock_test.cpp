#include "entity/clock.h"

#include <gtest/gtest.h>

#include "core/status.h"
#include "support/memory_ostream.h"

TEST(Clock, AdvancesWithinItsSpan) {
    const struct {
        float time;
        bool forward;
        bool loop;
        float result;
    } cases[] = {
        {50.0f, true, true, 50.3f},  {119.9f, true, true, 0.2f}, {119.9f, true, false, 120.0f},
        {0.1f, false, true, 119.8f}, {0.1f, false, false, 0.0f},
    };
    for (const auto& test : cases) {
        CZClock clock;
        clock.SetTime(test.time);
        clock.SetForward(test.forward);
        clock.SetLooping(test.loop);
        EXPECT_EQ(clock.Update(), kZNothingToDo);
        clock.Run();
        clock.AddPendingDelta(0.3f);
        EXPECT_EQ(clock.Update(), kZDone);
        EXPECT_NEAR(clock.GetTime(), test.result, 1e-4f) << test.time;
        EXPECT_EQ(clock.GetPendingDelta(), 0.0f);
    }
}

TEST(Clock, KeepsItsPaceAfterHours) {
    CZClock clock;
    clock.SetEnd(100000);
    clock.SetTime(36000);
    clock.Run();
    for (int i = 0; i < 6000; i++) {
        clock.AddPendingDelta(1 / 60.0f);
        clock.Update();
    }
    EXPECT_NEAR(clock.GetTime(), 36100, 0.01f);
}

TEST(Clock, KeepsStartAndEndApart) {
    CZClock clock;
    clock.SetStart(130);
    EXPECT_EQ(clock.GetStart(), 119.0f);
    clock.SetStart(-1);
    EXPECT_EQ(clock.GetStart(), 119.0f);
    clock.SetStart(5);
    clock.SetEnd(0.5f);
    EXPECT_EQ(clock.GetEnd(), 120.0f);
    clock.SetEnd(2);
    EXPECT_EQ(clock.GetEnd(), 6.0f);
}

TEST(Clock, IsReadAsItWasOrOnlyWidened) {
    CZClock written;
    written.SetEnd(200);
    written.SetStart(10);
    written.SetTime(20);
    written.Run();
    MemoryOStream stream;
    ASSERT_EQ(written.WriteData(stream), kZDone);

    for (const bool merge : {false, true}) {
        CZClock clock;
        CZIMemoryStream input;
        stream.OpenInput(&input);
        const CZStreamVersion version = {6, 1, 0, 32};
        input.SetStreamVersion(&version);
        ASSERT_EQ(clock.ReadClock(input, merge), kZDone);
        EXPECT_EQ(clock.GetTime(), merge ? 0.0f : 20.0f);
        EXPECT_EQ(clock.IsRunning(), !merge);
        EXPECT_EQ(clock.GetStart(), merge ? 0.0f : 10.0f);
        EXPECT_EQ(clock.GetEnd(), 200.0f);
    }
}
