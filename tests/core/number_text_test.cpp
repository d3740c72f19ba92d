/*
 * Tests the conversions between numbers, times or bytes and text, along with time stamps and the
 * names and sink of the log. Most tests run a table of inputs with their expected results, chosen
 * at the points where rounding, grouping or padding changes. The Base64 tests go through two
 * helpers that turn the buffer interface into plain strings. The clock and the log are shared by
 * the whole process, so the tests that use them allow for that.
 */
#include "core/number_text.h"

#include <climits>
#include <gtest/gtest.h>
#include <string>

#include "core/base64.h"
#include "core/engine_string.h"
#include "core/log.h"
#include "core/status.h"
#include "core/time_stamp.h"
#include "platform/message_loop.h"

namespace {

std::string Encode(const std::string& bytes) {
    CZByteBuffer holder;
    const char* text;
    int length;
    EXPECT_EQ(ZBase64Encode(&holder, bytes.data(), int(bytes.size()), &text, &length), kZDone);
    // The text is copied before the holder goes out of scope.
    return std::string(text, size_t(length));
}

std::string Decode(const std::string& text) {
    // The copy has no terminator, so that the sanitizer finds a read past the end.
    const std::unique_ptr<char[]> exact(new char[text.size()]);
    text.copy(exact.get(), text.size());
    CZByteBuffer holder;
    const uint8_t* bytes;
    int count;
    if (ZBase64Decode(&holder, exact.get(), int(text.size()), &bytes, &count) != kZDone) {
        // A failure must also clear the pointer, which has no value before the call.
        EXPECT_EQ(bytes, nullptr);
        return "failed";
    }
    return std::string(reinterpret_cast<const char*>(bytes), size_t(count));
}

}  // namespace

TEST(NumberText, GroupsDigits) {
    CZString text;
    const struct {
        uint64_t value;
        const char* expected;
    } kCases[] = {{0, "0"}, {999, "999"}, {1000, "1,000"}, {UINT64_MAX, "18,446,744,073,709,551,615"}};
    for (const auto& c : kCases) {
        ZFormatGroupedUInt64(c.value, &text);
        EXPECT_STREQ(text.c_str(), c.expected);
    }
    ZFormatGroupedInt64(-1234, &text);
    EXPECT_STREQ(text.c_str(), "-1,234");
    // The magnitude of INT64_MIN is one more than an int64_t can hold, so simply negating the
    // value would overflow.
    ZFormatGroupedInt64(INT64_MIN, &text);
    EXPECT_STREQ(text.c_str(), "-9,223,372,036,854,775,808");
}

TEST(NumberText, CutsDecimalsOff) {
    // Digits are dropped, not rounded, and trailing zeros are left out. Nothing is written if no
    // digit other than zero remains, as with 0.004 at two decimals, or if the value is as large as
    // 2^53.
    const struct {
        double value;
        int decimals;
        const char* expected;  // "" if the value isn't written
    } kCases[] = {{1234.5, 2, "1,234.5"},
                  {-0.5, 1, "-0.5"},
                  {2.999, 2, "2.99"},
                  {3, 2, "3"},
                  {0, 2, ""},
                  {0.004, 2, ""},
                  {0.05, 2, "0.05"},
                  {1.75, 0, "1"},
                  {9007199254740992.0, 0, ""}};
    for (const auto& c : kCases) {
        CZString text;
        EXPECT_EQ(ZFormatFixed(c.value, c.decimals, &text), *c.expected != 0);
        EXPECT_STREQ(text.c_str(), c.expected);
    }
}

TEST(NumberText, ShowsDurations) {
    const struct {
        // 69600 ms leave 9.6 seconds, shown as 10. In 119600 ms the 59.6 seconds round up to a
        // full minute, which is carried to give 2 min 0, while 59.4 stays at 59.
        unsigned milliseconds;
        const char* expected;
    } kCases[] = {{5000, " 5.00 secs "},      {65000, " 1 min 5.0 secs "}, {69600, " 1 min 10 secs "},
                  {125000, " 2 min 5 secs "}, {119600, " 2 min 0 secs "},  {179400, " 2 min 59 secs "}};
    for (const auto& c : kCases) {
        CZString text;
        ZFormatDuration(c.milliseconds, &text);
        EXPECT_STREQ(text.c_str(), c.expected);
    }
}

TEST(TimeStamp, MeasuresBothWays) {
    CZTimeStamp a, b, c;
    a.AddMs(10000);
    b.AddMs(8500);
    c.AddMs(8501);
    // The difference is rounded to whole seconds whichever stamp is later: 1500 ms give 2, and
    // 1499 ms give 1.
    EXPECT_EQ(a.ElapsedSeconds(b), 2);
    EXPECT_EQ(b.ElapsedSeconds(a), 2);
    EXPECT_EQ(a.ElapsedSeconds(c), 1);
    EXPECT_EQ(c.ElapsedMs(a), 1499);
    // 8500 - 600 = 7900 ms: the result is the 7 whole seconds, and GetMilliseconds has the other
    // 900. Taking off 8000 more stops at zero.
    EXPECT_EQ(b.AddMs(-600), 7);
    EXPECT_EQ(b.GetMilliseconds(), 900);
    EXPECT_EQ(b.AddMs(-8000), 0);
    CZTimeStamp late;
    late.AddMs(INT_MAX);
    EXPECT_EQ(late.ElapsedMs(b), INT_MAX);
}

TEST(TimeStamp, GoesOnWhenTheTicksWrap) {
    UseManualClock(true);
    // This puts the 32-bit tick count 16 ms before its wrap. The step of 32 ms then ends at 16, a
    // smaller number than the start, and the age must still be 32.
    AdvanceClock(0xFFFFFFF0 - timeGetTime());
    const CZTimeStamp before = CZTimeStamp::Now();
    const double secondsBefore = ZGetTimeSeconds();
    AdvanceClock(32);
    EXPECT_EQ(before.GetAgeMs(), 32u);
    EXPECT_NEAR(ZGetTimeSeconds() - secondsBefore, 0.032, 1e-6);
    UseManualClock(false);
}

TEST(TimeStamp, RoundsToTenths) {
    const struct {
        float value, expected;
    } kCases[] = {
        {0.25f, 0.3f}, {-0.25f, -0.3f}, {1.04f, 1.0f}, {1e30f, 214748364.8f}, {-1e30f, -214748364.8f}};
    for (const auto& c : kCases) EXPECT_FLOAT_EQ(ZRoundToTenth(c.value), c.expected);
}

TEST(Base64, EncodesEveryRemainder) {
    EXPECT_EQ(Encode(""), "");
    EXPECT_EQ(Encode("M"), "TQ==");
    EXPECT_EQ(Encode("M\xFF"), "Tf8=");
    EXPECT_EQ(Encode("Man"), "TWFu");
    // 57 bytes make 19 groups, a full line of 76 characters, and the line break follows at once.
    // One more byte adds a padded group: 76 + 2 + 4 = 82.
    EXPECT_EQ(Encode(std::string(57, 'a')).substr(72), "YWFh\r\n");
    EXPECT_EQ(Encode(std::string(58, 'a')).size(), 82u);
    // No line break follows a padded group, even if that fills the line.
    EXPECT_EQ(Encode(std::string(56, 'a')).size(), 76u);
}

TEST(Base64, DecodesWhatItEncoded) {
    std::string bytes;
    for (int i = 0; i < 300; ++i) {
        EXPECT_EQ(Decode(Encode(bytes)), bytes);
        // As 37 is odd, the first 256 steps produce each byte value once, and the growing length
        // covers all three remainders.
        bytes.push_back(char(i * 37));
    }
}

TEST(Base64, StopsAtTheEnd) {
    EXPECT_EQ(Decode("TWFu\r\nTWFu"), "ManMan");
    EXPECT_EQ(Decode("T\nWF\ru"), "Man");
    // Padding may be missing. A single leftover character, as in TWFuT, has only 6 bits and yields
    // no byte. Whatever follows the padding is ignored, but a foreign character before it fails.
    EXPECT_EQ(Decode("TQ"), "M");
    EXPECT_EQ(Decode("TWFuT"), "Man");
    EXPECT_EQ(Decode("\r\n\r\nTQ"), "M");
    EXPECT_EQ(Decode("TQ==*"), "M");
    EXPECT_EQ(Decode("TW*u"), "failed");
}

TEST(Log, HasRoomForTwentyNames) {
    EXPECT_EQ(ZLogGetThreshold(), kZLogInfo);
    // Names can't be removed, so a repeated test finds them from its first run.
    for (int id = 7; id < 20; ++id) {
        if (*ZLogGetName(id)) continue;
        EXPECT_EQ(ZLogAddUserId("scene"), id);
    }
    // The ids 7 to 19 are taken now, and a full table answers 0.
    EXPECT_EQ(ZLogAddUserId("scene"), 0);
    EXPECT_STREQ(ZLogGetName(6), "Debug");
    EXPECT_STREQ(ZLogGetName(19), "scene");
    // A file that can't be opened must leave the default sink in use.
    ZLogUseFileSink("/no/such/folder/log.txt");
    EXPECT_EQ(ZLogGetSink(), kZLogSinkDefault);
}
