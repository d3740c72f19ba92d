/*
 * Checks a value that holds one of several types: how it is parsed and printed, stored as bytes,
 * computed with, compared and converted between units. Small builders make the values, so a test
 * can list its cases as table rows and run one loop over them. Results are judged by their text,
 * their stored bytes or a comparison with a small tolerance, so a change to ToText or NearlyEquals
 * can show up in several tests at once.
 */
#include "core/param_value.h"

#include <climits>
#include <cmath>
#include <gtest/gtest.h>
#include <string>

#include "support/memory_ostream.h"
#include "support/record_fuzzer.h"

namespace {

CZParamValue Bool(bool value) {
    CZParamValue result;
    result.SetBool(value);
    return result;
}
CZParamValue Float(float value) {
    CZParamValue result;
    result.SetFloat(value);
    return result;
}
CZParamValue Long(int value) {
    CZParamValue result;
    result.SetLong(value);
    return result;
}
CZParamValue Vct2(float x, float y) {
    CZParamValue result;
    result.SetVector2({x, y});
    return result;
}
CZParamValue Vct3(float x, float y, float z) {
    CZParamValue result;
    result.SetVector3({x, y, z});
    return result;
}
CZParamValue Vct4(float x, float y, float z, float w) {
    CZParamValue result;
    result.SetVector4({x, y, z, w});
    return result;
}
CZParamValue Quat(float w, float x, float y, float z) {
    CZParamValue result;
    result.SetQuat({w, x, y, z});
    return result;
}
CZParamValue Ori(float x, float y, float z) {
    CZParamValue result;
    result.SetEulerAngles(x, y, z);
    return result;
}
CZParamValue Color(float r, float g, float b, float a) {
    CZParamValue result;
    result.SetColor({r, g, b, a});
    return result;
}
CZParamValue Text(const char* text) {
    CZParamValue result;
    result.SetString(text);
    return result;
}
CZParamValue Box(float low, float high) {
    CZParamValue result;
    result.SetBox({{low, low, low}, {high, high, high}});
    return result;
}
CZParamValue List(std::initializer_list<CZVector3> records) {
    CZPtrArray<CZVector3*> list;
    // The list needs addresses of vectors that aren't const, so they point into this copy. It dies
    // when the function returns, so the value has to hold copies of its own by then.
    std::vector<CZVector3> copies(records);
    for (CZVector3& record : copies) list.Add(&record);
    CZParamValue result;
    result.SetEntityList(list);
    return result;
}

std::string ToText(const CZParamValue& value, bool mark = false) {
    CZString text;
    value.ToText(&text, mark);
    return text.c_str();
}

// Prints the parsed value again, so one expected string covers both directions: "1.239" read as a
// float comes back as "1.24".
std::string Parsed(int type, const char* text) {
    CZParamValue value(type);
    return value.FromText(text) ? ToText(value) : "refused";
}

// In single precision, small angles between rotations are inaccurate.
bool IsNear(const CZParamValue& a, const CZParamValue& b) {
    return a.NearlyEquals(b, a.GetType() == kZParamTypeOri ? 1e-3f : 1e-5f);
}

using Operation = void (CZParamValue::*)(const CZParamValue&);

// A quarter turn in radians.
constexpr float kQuarter = 1.5707964f;

}  // namespace

TEST(ParamValue, ReadsTexts) {
    const struct {
        int type;
        const char* text;
        const char* expected;
    } kCases[] = {
        {kZParamTypeBool, "1", "Yes"},
        {kZParamTypeBool, "2", "refused"},
        {kZParamTypeBool, "yes", "Yes"},
        {kZParamTypeBool, "Nope", "No"},
        {kZParamTypeBool, " no", "refused"},
        {kZParamTypeLong, " -12 apples", "-12"},
        {kZParamTypeFloat, "1.239", "1.24"},
        {kZParamTypeFloat, "nan", "refused"},
        {kZParamTypeVct3, "1 2 3", "1.00 2.00 3.00"},
        {kZParamTypeVct3, "1 2", "refused"},
        {kZParamTypeVct3, "1 2 1e39", "refused"},
        {kZParamTypeOri, "0.5 0 0", "0.50 0.00 0.00"},
        {kZParamTypeColor, "#FF8000", "255 128 0"},
        {kZParamTypeColor, "FF8000", "255 128 0"},
        {kZParamTypeColor, "#FF800", "refused"},
        {kZParamTypeColor, "255 128 0", "255 128 0"},
        {kZParamTypeColor, "1 0 0", "1 0 0"},
        {kZParamTypeColor, "1.0 0 0", "255 0 0"},
        {kZParamTypeColor, "0.5 9 -1 0.5", "128 255 0"},
        {kZParamTypeString, "any", "any"},
        {kZParamTypeBox, "0 0 0 1 2 3", "0.00 0.00 0.00 1.00 2.00 3.00"},
        {kZParamTypeQuat, "1 0 0 0", "refused"},
        {kZParamTypeNone, "1", "refused"},
    };
    for (const auto& c : kCases) EXPECT_EQ(Parsed(c.type, c.text), c.expected) << c.type << " " << c.text;

    CZParamValue value = Vct3(1, 2, 3);
    // Two numbers are too few for three components, and a refused text must leave the former value
    // whole.
    EXPECT_FALSE(value.FromText("7 8"));
    EXPECT_TRUE(value.Equals(Vct3(1, 2, 3)));
    EXPECT_FALSE(value.FromText(nullptr));
}

// With marks, a number that two decimals can't show exactly gets a plus sign, and an exact one
// gets a blank in that place unless it is the last. So 0.126 prints as "0.13+", and so does 0.1 as
// "0.10+", because its float isn't exactly 0.1.
TEST(ParamValue, MarksNumbersWithMoreDecimals) {
    EXPECT_EQ(ToText(Vct3(0.5f, 0.126f, 1), true), "0.50  0.13+ 1.00");
    EXPECT_EQ(ToText(Float(0.1f), true), "0.10+");
    EXPECT_EQ(ToText(Quat(1, 0, 0, 0)), "<UNKNOWN VALUE TYPE>");
}

// Numbers are stored with the low byte first. A list starts with its count in four bytes, a
// rotation has a byte of 1 before its three floats, and a text ends with a zero byte.
TEST(ParamValue, IsStoredBitForBit) {
    const struct {
        CZParamValue value;
        const char* hex;  // the bytes after the type
    } kCases[] = {
        {Bool(true), "01"},
        {Float(1), "0000803f"},
        {Long(-2), "feffffff"},
        {Vct2(1, 2), "0000803f00000040"},
        {Vct3(1, 2, 0), "0000803f0000004000000000"},
        {Vct4(1, 2, 0, 1), "0000803f00000040000000000000803f"},
        {Ori(1, 2, 0), "010000803f0000004000000000"},
        {Color(1, 0, 0, 1), "0000803f00000000000000000000803f"},
        {Text("ab"), "616200"},
        {List({{1, 2, 0}, {0, 0, 1}}), "020000000000803f000000400000000000000000000000000000803f"},
        {Box(0, 1), "0000000000000000000000000000803f0000803f0000803f"},
    };
    for (const auto& c : kCases) {
        CZParamValue value = c.value;
        value.SetQualifier(3);
        MemoryOStream out;
        EXPECT_EQ(value.Write(out), kZDone);
        // The header takes four bytes, with the type in the first and the qualifier in the third.
        const char type[] = {char(value.GetType()), 0, 3, 0};
        EXPECT_EQ(out.GetHex(), HexFromBytes(std::string(type, 4)) + c.hex);

        CZIMemoryStream in;
        out.OpenInput(&in);
        CZParamValue read;
        EXPECT_EQ(read.Read(in), kZDone);
        EXPECT_TRUE(in.IsAtEnd());
        EXPECT_EQ(read.GetQualifier(), 3);
        // Comparing bytes works for the list too, for which Equals is false even against itself.
        MemoryOStream again;
        read.Write(again);
        EXPECT_EQ(again.GetHex(), out.GetHex());
    }

    MemoryOStream out;
    // The header is already in the stream when the write fails, so a failed write still leaves
    // four bytes behind.
    EXPECT_EQ(Quat(1, 0, 0, 0).Write(out), kZFailed);
    EXPECT_EQ(out.GetHex(), "13000000");
}

TEST(ParamValue, SurvivesDamagedStreams) {
    std::string good;
    // Four records of different types in a row, 91 bytes in all, so that damage to one can also
    // shift where the next one starts.
    for (const CZParamValue& value :
         {List({{1, 2, 3}, {4, 5, 6}}), Text("some text"), Ori(1, 2, 3), Box(0, 1)}) {
        MemoryOStream out;
        value.Write(out);
        good += out.GetBytes();
    }
    FuzzLimits limits;
    limits.memory = 1 << 16;
    FuzzRecord(
        good,
        [](const uint8_t* bytes, size_t size) {
            CZIMemoryStream in;
            in.SetView(bytes, int64_t(size));
            CZParamValue value;
            // The same value takes one record after another, so each read has to replace a payload
            // that may be of another type. Running out of bytes makes a read fail, which ends the
            // loop.
            while (!ZFailed(value.Read(in))) {
            }
        },
        limits);
}

TEST(ParamValue, OwnsItsList) {
    const CZParamValue value = List({{1, 2, 3}});
    CZPtrArray<CZVector3*> list;
    value.GetEntityList(&list);
    ASSERT_EQ(list.GetCount(), 1);
    EXPECT_EQ(list[0]->z, 3);
    // The vectors handed out are copies that belong to the caller. If the value shared them, it
    // would free this one a second time.
    delete list[0];
    EXPECT_FALSE(value.Equals(value));
}

// Clear drops only the payload. SetZero then gives a string an empty text in place of null, and
// asking a string for a float gives 0.
TEST(ParamValue, KeepsItsTypeWhenCleared) {
    CZParamValue value = Text("x");
    value.SetQualifier(3);
    value.Clear();
    EXPECT_EQ(value.GetType(), kZParamTypeString);
    EXPECT_EQ(value.GetQualifier(), 3);
    EXPECT_EQ(value.GetString(), nullptr);
    value.SetZero();
    EXPECT_STREQ(value.GetString(), "");
    EXPECT_EQ(Text("x").GetFloat(), 0);
}

// The result mostly keeps the type of the left operand, but a rotation times a vector is a vector,
// and an integer modulo a float is a float. Operands that don't fit leave the left one as it was:
// Long(1) plus Float(1) stays Long(1).
TEST(ParamValue, Computes) {
    const auto kAdd = &CZParamValue::Add, kSubtract = &CZParamValue::Subtract,
               kMultiply = &CZParamValue::Multiply, kDivide = &CZParamValue::Divide,
               kModulo = &CZParamValue::Modulo;
    const CZParamValue kNone;
    // Integer sums and products wrap, as 2^20 times 2^12 gives 0, while division goes to the
    // limits: -2 / 0 is INT_MIN, and INT_MIN / -1 is INT_MAX. A vector times a rotation is turned
    // the opposite way from a rotation times a vector.
    const struct {
        Operation operation;
        CZParamValue a, b, expected;
    } kCases[] = {
        {kAdd, Bool(true), Bool(false), Bool(false)},
        {kAdd, Long(INT_MAX), Long(1), Long(INT_MIN)},
        {kAdd, Long(1), Float(1), Long(1)},
        {kAdd, Vct2(1, 2), Float(1), Vct2(2, 3)},
        {kAdd, Vct3(1, 2, 3), Vct2(1, 1), Vct3(1, 2, 3)},
        {kAdd, Ori(0.5f, 1, 1), Float(1), Ori(1.5f, 2, 2)},
        {kAdd, Ori(kQuarter, 0, 0), Ori(0, 0, kQuarter), Ori(kQuarter, 0, kQuarter)},
        {kAdd, Color(0.5f, 0.5f, 0.5f, 0.5f), Float(0.25f), Color(0.75f, 0.75f, 0.75f, 1)},
        {kAdd, Text("a"), Text("b"), Text("ab")},
        {kSubtract, Color(0.5f, 0.5f, 0.5f, 0.5f), Float(0.25f), Color(0.25f, 0.25f, 0.25f, 0)},
        {kSubtract, Ori(0, 1, 0), Ori(0, 0.25f, 0), Ori(0, 0.75f, 0)},
        {kSubtract, Vct4(1, 2, 3, 4), Vct4(1, 1, 1, 1), Vct4(0, 1, 2, 3)},
        {kMultiply, Long(1 << 20), Long(1 << 12), Long(0)},
        {kMultiply, Vct3(1, 0, 0), Ori(0, 0, kQuarter), Vct3(0, -1, 0)},
        {kMultiply, Ori(0, 0, kQuarter), Vct3(1, 0, 0), Vct3(0, 1, 0)},
        {kMultiply, Ori(0, 0, kQuarter), Vct2(1, 0), Vct2(0, 1)},
        {kMultiply, Ori(0, 0, 0.5f), Float(2), Ori(0, 0, 1)},
        {kMultiply, Color(0.5f, 0.5f, 0.5f, 1), Float(2), Color(1, 1, 1, 1)},
        {kDivide, Float(-2), Float(0), Float(-3.4028235e38f)},
        {kDivide, Long(-2), Long(0), Long(INT_MIN)},
        {kDivide, Long(INT_MIN), Long(-1), Long(INT_MAX)},
        {kDivide, Vct2(4, 2), Vct2(2, 1), Vct2(2, 2)},
        {kDivide, Ori(0, 1, 0), Float(2), Ori(0, 0.5f, 0)},
        {kDivide, Ori(0, 1, 0), Float(0), Ori(0, 1, 0)},
        {kDivide, Ori(0, 1, 0), Ori(0, 0.25f, 0), Ori(0, 0.75f, 0)},
        {kDivide, Color(0.5f, 0.5f, 0.5f, 1), Float(2), Color(0.25f, 0.25f, 0.25f, 0.5f)},
        {kModulo, Long(7), Long(-3), Long(1)},
        {kModulo, Long(INT_MIN), Long(-1), Long(0)},
        {kModulo, Float(-7.5f), Long(2), Float(-1.5f)},
        {kModulo, Long(7), Float(2.5f), Float(2)},
    };
    for (const auto& c : kCases) {
        CZParamValue result = c.a;
        (result.*c.operation)(c.b);
        const int i = int(&c - kCases);
        // The type is part of the expected result, so it is checked apart from the numbers.
        EXPECT_EQ(result.GetType(), c.expected.GetType()) << "case " << i;
        EXPECT_TRUE(IsNear(result, c.expected)) << "case " << i << ": " << ToText(result);
    }

    CZParamValue none = Long(7);
    // Unlike division, an integer modulo zero has no result, and the value loses its type.
    none.Modulo(Long(0));
    EXPECT_EQ(none.GetType(), kZParamTypeNone);
}

TEST(ParamValue, RoundsAndMeasures) {
    const auto kAbs = &CZParamValue::AssignAbs, kCeil = &CZParamValue::AssignCeil,
               kFloor = &CZParamValue::AssignFloor, kRound = &CZParamValue::AssignRound,
               kMagnitude = &CZParamValue::AssignMagnitude;
    // Halves round up, not away from zero: -2.5 gives -2, and -1.5 gives -1. Results too large for
    // an integer stop at INT_MAX. The magnitude of a vector is its length, that of a rotation its
    // angle, and that of a text its number of characters.
    const struct {
        Operation operation;
        CZParamValue value, expected;
    } kCases[] = {
        {kAbs, Long(INT_MIN), Long(INT_MAX)},
        {kAbs, Vct2(-1, 2), Vct2(1, 2)},
        {kCeil, Vct3(0.5f, -0.5f, 1), Vct3(1, 0, 1)},
        {kFloor, Color(0.5f, 1, 0, 1), Color(0, 1, 0, 1)},
        {kRound, Float(-2.5f), Long(-2)},
        {kRound, Float(1e20f), Long(INT_MAX)},
        {kRound, Vct2(1.5f, -1.5f), Vct2(2, -1)},
        {kMagnitude, Bool(true), Long(1)},
        {kMagnitude, Vct3(0, 3, 4), Float(5)},
        {kMagnitude, Ori(0, 1, 0), Float(1)},
        {kMagnitude, Text("abc"), Long(3)},
    };
    for (const auto& c : kCases) {
        CZParamValue result;
        (result.*c.operation)(c.value);
        EXPECT_TRUE(IsNear(result, c.expected)) << "case " << &c - kCases << ": " << ToText(result);
    }

    CZParamValue value = Long(5);
    value.Scale(0.5f);
    // 5 * 0.5 is 2.5, which rounds up to 3.
    EXPECT_EQ(value.GetLong(), 3);
    value = Vct3(0, 3, 4);
    // The sign is ignored: the length goes from 5 to 10, and the direction stays.
    value.SetMagnitude(-10);
    EXPECT_TRUE(value.Equals(Vct3(0, 6, 8)));
    value = Ori(0, 1, 0);
    value.SetMagnitude(0.5f);
    EXPECT_TRUE(IsNear(value, Ori(0, 0.5f, 0)));
    value = Vct3(0, 0, 0);
    // A zero vector has no direction to stretch, so it must stay zero and not become NaN.
    value.SetMagnitude(1);
    EXPECT_TRUE(value.Equals(Vct3(0, 0, 0)));
}

TEST(ParamValue, Compares) {
    // Equal numbers of different types still don't compare as equal.
    EXPECT_EQ(Float(1).Compare(Long(1)), -1);
    EXPECT_EQ(Float(NAN).Compare(Float(1)), 1);
    EXPECT_EQ(Vct3(3, 0, 0).Compare(Vct3(0, 2, 0)), 1);
    // Vectors are ordered by length, so a result of 0 doesn't mean that they are the same.
    EXPECT_EQ(Vct3(0, 2, 0).Compare(Vct3(2, 0, 0)), 0);
    EXPECT_EQ(Text(nullptr).Compare(Text("")), -1);
    EXPECT_FALSE(CZParamValue().Equals(CZParamValue()));
    EXPECT_TRUE(Long(5).NearlyEquals(Long(6), 1.9f));
    EXPECT_FALSE(Long(5).NearlyEquals(Long(7), 1.9f));
    // A difference of exactly the tolerance is too much for a color, but still accepted for a
    // Vct4.
    EXPECT_FALSE(Color(0, 0, 0, 1).NearlyEquals(Color(0.5f, 0, 0, 1), 0.5f));
    EXPECT_TRUE(Vct4(0, 0, 0, 1).NearlyEquals(Vct4(0.5f, 0, 0, 1), 0.5f));
}

// Each component must lie within its own bounds, which are inclusive and aren't swapped when
// reversed. For a box, both corners are tested: with Box(0, 2) and Box(4, 6), the low corner 1
// lies in 0 to 4 and the high corner 5 in 2 to 6.
TEST(ParamValue, LiesBetweenItsBounds) {
    EXPECT_TRUE(Vct4(1, 1, 1, 1).IsBetween(Vct4(0, 0, 0, 1), Vct4(2, 2, 2, 1)));
    EXPECT_FALSE(Vct4(1, 1, 1, 1).IsBetween(Vct4(2, 2, 2, 2), Vct4(0, 0, 0, 0)));
    EXPECT_FALSE(Float(1).IsBetween(Long(0), Long(2)));
    EXPECT_FALSE(Float(NAN).IsBetween(Float(0), Float(2)));
    EXPECT_TRUE(Box(1, 5).IsBetween(Box(0, 2), Box(4, 6)));
    EXPECT_FALSE(Box(1, 5).IsBetween(Box(0, 2), Box(2, 4)));
    EXPECT_FALSE(Bool(true).IsBetween(Bool(false), Bool(true)));
}

TEST(ParamValue, ConvertsToTheUnitsOfPeople) {
    // The kinds with AfterFirst leave the first component alone, and so a plain float as well.
    // Cubed percent turns 50 into 0.5^3 = 0.125, and bytes are divided by 255, so 51 becomes 0.2.
    // A type that a kind doesn't apply to passes through unchanged.
    const struct {
        int kind;
        CZParamValue user, internal;
    } kCases[] = {
        {kZUnitDegreesAfterFirst, Vct3(90, 45, 10), Vct3(90, 0.785398f, 0.174533f)},
        {kZUnitDegrees, Float(180), Float(3.1415927f)},
        {kZUnitDegrees, Ori(90, 0, 0), Ori(kQuarter, 0, 0)},
        {kZUnitPercentAfterFirst, Vct2(50, 50), Vct2(50, 0.5f)},
        {kZUnitPercentAfterFirst, Float(50), Float(50)},
        {kZUnitCubedPercent, Float(50), Float(0.125f)},
        {kZUnitBytesAfterFirst, Vct4(1, 255, 0, 51), Vct4(1, 1, 0, 0.2f)},
        {kZUnitBytesAfterFirst, Vct3(1, 255, 0), Vct3(1, 255, 0)},
        {kZUnitUnconverted, Float(50), Float(50)},
        {kZUnitPercent, Long(50), Long(50)},
    };
    for (const auto& c : kCases) {
        CZParamValue value = c.user;
        ZParamValueFromUserUnits(&value, c.kind);
        EXPECT_TRUE(IsNear(value, c.internal)) << "case " << &c - kCases << ": " << ToText(value);
        ZParamValueToUserUnits(&value, c.kind);
        // Comparing texts with two decimals hides the rounding errors of the way there and back.
        EXPECT_EQ(ToText(value), ToText(c.user)) << "case " << &c - kCases;
    }
}
