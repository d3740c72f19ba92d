#include <cmath>
#include <gtest/gtest.h>
#include <string>

#include "core/engine_string.h"
#include "core/string_array.h"

namespace {

template <class... TArguments>
std::string Print(const char* format, TArguments... arguments) {
    CZString text;
    text.Printf(format, arguments...);
    return text.c_str();
}

std::string Pieces(const char* text, const char* separator, int max = -1) {
    CZStringPtrFArray pieces;
    pieces.Split(text, separator, max);
    CZString joined;
    pieces.Join("|", &joined);
    return std::to_string(pieces.GetCount()) + ":" + joined.c_str();
}

}  // namespace

TEST(String, TellsNoTextFromAnEmptyOne) {
    CZString text;
    EXPECT_STREQ(text.c_str(), "");
    EXPECT_TRUE(text.EqualsText(nullptr));
    EXPECT_FALSE(text.EqualsText(""));
    text.AssignCStr("");
    EXPECT_TRUE(text.EqualsText(""));
    text.AssignCStr(nullptr);
    EXPECT_EQ(text.GetCapacity(), 0);
}

TEST(String, GrowsByItsRule) {
    CZString text("abc");
    EXPECT_EQ(text.GetCapacity(), 32);
    text.AssignCStr(std::string(40, 'x').c_str());
    EXPECT_EQ(text.GetCapacity(), 64);
    text.AssignCStr(std::string(100, 'x').c_str());
    EXPECT_EQ(text.GetCapacity(), 101);

    CZString full(std::string(31, 'x').c_str());
    full.AddChar('y');
    EXPECT_EQ(full.GetCapacity(), 64);
    EXPECT_EQ(full.GetLength(), 32);
}

TEST(String, TakesPartsOfItself) {
    CZString text("hello world");
    text.AssignSubstring(text.c_str(), 6, -1);
    EXPECT_STREQ(text.c_str(), "worl");
    for (int i = 0; i < 5; ++i) text.AppendString(text);
    EXPECT_EQ(text.GetLength(), 128);
    text.SetMid(text.c_str(), -4, 100);
    EXPECT_STREQ(text.c_str(), "worl");
    text.Append(text.c_str() + 1);
    EXPECT_STREQ(text.c_str(), "worlorl");
}

TEST(String, TakesTheMiddleOfAText) {
    const struct {
        int start, count;
        const char* expected;
    } kCases[] = {{4, 6, "ef"}, {-2, 1, "e"}, {-9, 2, "ab"}, {6, 1, ""}, {2, -1, ""}, {1, 3, "bcd"}};
    for (const auto& c : kCases) {
        CZString text;
        text.SetMid("abcdef", c.start, c.count);
        EXPECT_STREQ(text.c_str(), c.expected) << c.start << " " << c.count;
    }
}

TEST(String, TakesWideTexts) {
    CZString text;
    EXPECT_TRUE(text.AssignWide(u"caf\u00E9 \u4E00"));
    EXPECT_STREQ(text.c_str(), "caf\xE9 ?");
    EXPECT_FALSE(text.AssignWide(nullptr));
    EXPECT_EQ(text.GetLength(), 6);
}

TEST(String, Searches) {
    CZString text("abcbc");
    EXPECT_EQ(text.FindFrom("bc", 2), 3);
    EXPECT_EQ(text.FindFrom("", 9), 5);
    EXPECT_EQ(text.FindFrom("x", 0), -1);
    EXPECT_EQ(text.ReverseFind("bc", 10), 3);
    EXPECT_EQ(text.ReverseFind("bc", 2), 1);
    EXPECT_EQ(text.ReverseFind("abcbcd", 9), -1);
    EXPECT_EQ(text.Find("x"), nullptr);
    EXPECT_EQ(text.Find(""), text.c_str());
    EXPECT_EQ(text.ReverseFindChar('/'), text.c_str());
    EXPECT_EQ(text.ReverseFindChar('c'), text.c_str() + 4);
}

TEST(String, ReplacesWithoutScanningAgain) {
    CZString text("a&&b&&&");
    text.ReplaceAll("&&", "&&&&");
    EXPECT_STREQ(text.c_str(), "a&&&&b&&&&&");
    text.ReplaceAll("&", nullptr);
    EXPECT_STREQ(text.c_str(), "ab");
}

TEST(String, TrimsAsciiSpaceOnly) {
    CZString text(" \t\xA0x \n");
    EXPECT_EQ(text.Trim(), 2);
    EXPECT_STREQ(text.c_str(), "\xA0x");
    text.AssignCStr(
        "\xC4\xE4"
        "aZ");
    text.ToUpper();
    EXPECT_STREQ(text.c_str(),
                 "\xC4\xE4"
                 "AZ");
}

TEST(String, FormatsArgumentsOfEveryWidth) {
    EXPECT_EQ(Print("%5.2f|%-4s|%04s|%s", 3.14159, "ab", "ab", static_cast<const char*>(nullptr)),
              " 3.14|ab  |00ab|(null)");
    EXPECT_EQ(Print("%ld %lld %d %lu %lx %g %s %c%%", -5, -5000000000LL, 7, 4000000000u, 0xFFFFFFFFu, 0.5,
                    "x", 'y'),
              "-5 -5000000000 7 4000000000 ffffffff 0.5 x y%");
    EXPECT_EQ(Print("%.3s|%+d|% d|%#x|%03d|%.0f", "abcdef", 1, 2, 255, 4, 2.5), "abc|+1| 2|0xff|004|2");
    EXPECT_EQ(Print("%s", std::string(5000, 'x').c_str()), std::string(5000, 'x'));
    EXPECT_EQ(Print("a%yb"), "a%yb");
}

TEST(String, StopsAtWhatItCantFormat) {
    for (const char* piece : {"%I64d", "%hd", "%lf", "%5000d", "%n", "%p", "%*d"}) {
        CZString text;
        EXPECT_FALSE(text.Printf((std::string("a") + piece + "b").c_str(), 1, 2)) << piece;
        EXPECT_STREQ(text.c_str(), "a") << piece;
    }
    CZString text;
    EXPECT_TRUE(text.Printf("a%cb", 0));
    EXPECT_STREQ(text.c_str(), "a");
    text.Printf("ab%");
    EXPECT_STREQ(text.c_str(), "ab");
}

TEST(String, ReadsTheNumberAtItsStart) {
    EXPECT_EQ(CZString(" 12abc").ScanLong(), 12);
    EXPECT_EQ(CZString("-99999999999").ScanLong(), INT32_MIN);
    EXPECT_EQ(CZString("-1").ScanULong(), 4294967295u);
    EXPECT_EQ(CZString("+1.5e2x").ScanFloat(), 150);
    EXPECT_EQ(CZString("1e99").ScanFloat(), HUGE_VALF);
    EXPECT_EQ(CZString("1e-99").ScanFloat(), 0);
    float value = 3;
    EXPECT_FALSE(CZString("x1").ToFloat(&value));
    EXPECT_EQ(value, 3);
}

TEST(String, ReadsLinesOfEveryEnding) {
    FILE* file = tmpfile();
    fputs("one\r\ntwo\n\nthree\rlast", file);
    fputs(std::string(3000, 'x').c_str(), file);
    CZString line;
    for (bool keep : {false, true}) {
        rewind(file);
        for (const char* expected : {"one\r\n", "two\n", "\n", "three\r"}) {
            line.ReadLine(file, keep);
            CZString text(expected);
            if (!keep) text.TrimRight();
            EXPECT_STREQ(line.c_str(), text.c_str());
        }
        line.ReadLine(file, keep);
        EXPECT_EQ(line.GetLength(), 3004);
    }
    fclose(file);
}

TEST(StringArray, Splits) {
    EXPECT_EQ(Pieces("a::b", "::"), "2:a|b");
    EXPECT_EQ(Pieces("a,b,", ","), "3:a|b|");
    EXPECT_EQ(Pieces("", ","), "1:");
    EXPECT_EQ(Pieces("a,b,c", ",", 2), "2:a|b");
    EXPECT_EQ(Pieces("a,b,c", ",", 0), "0:");
    EXPECT_EQ(Pieces("a,b", ""), "1:a,b");
    EXPECT_EQ(Pieces(nullptr, ","), "0:");
}

TEST(StringArray, SortsByBytes) {
    CZStringPtrFArray names;
    names.Split("b,\xC4,a,B", ",");
    names.Sort();
    CZString joined;
    names.Join(",", &joined);
    EXPECT_STREQ(joined.c_str(), "B,a,b,\xC4");
}

TEST(Texts, PutNullFirst) {
    EXPECT_EQ(ZCompareStrings(nullptr, nullptr), 0);
    EXPECT_EQ(ZCompareStrings(nullptr, ""), -1);
    EXPECT_EQ(ZCompareStrings("a", nullptr), 1);
    EXPECT_EQ(ZCompareStrings("a", "\xC4"), -1);
    EXPECT_EQ(ZCompareStringsNoCase("ABC", "abd"), -1);
    EXPECT_EQ(ZStrNICmp("ABx", "aby", 2), 0);
    char copy[4] = {'x', 'x', 'x', 'x'};
    ZStrNCopy(copy, "a", 3);
    EXPECT_EQ(std::string(copy, 4), std::string("a\0\0x", 4));
}
