// The values of expressions: operators, types and functions.
#include <ctime>
#include <gtest/gtest.h>

#include "behavior/script_functions.h"
#include "behavior/script_values.h"
#include "core/status.h"
#include "entity/clock.h"
#include "scene/null_object.h"
#include "support/allocation_counter.h"
#include "support/framework_stub.h"
#include "support/memory_ostream.h"
#include "support/record_fuzzer.h"
#include "support/script_parser.h"

namespace {

// An object whose parameter 1 is a rotation by half a turn about z.
class Turned : public CZNullObject {
public:
    int GetParamType(int id) const override {
        return id == 1 ? int(kZParamTypeQuat) : CZNullObject::GetParamType(id);
    }
    // The real part comes first, so half a turn about z is cos(90°) = 0 followed by the axis (0,
    // 0, 1) times sin(90°) = 1.
    void GetParamQuat(int id, int qualifier, CZQuat* value) override { *value = {0, 0, 0, 1}; }
};

// Replaces numbers that are almost zero by 0, in texts of the form "[...]".
std::string ShowZeros(std::string text) {
    // Starts behind the bracket and visits one number at a time. "[1  -4.371e-08  0]" becomes "[1
    // 0  0]", while -0.5 stays, since "-0" must match the whole number. Texts without a bracket,
    // such as single numbers, are returned unchanged.
    for (size_t start = 1, end; text[0] == '[' && start < text.size();
         start = text.find_first_not_of(" ]", end)) {
        end = text.find_first_of(" ]", start);
        const std::string number = text.substr(start, end - start);
        if (number != "-0" && number.find("e-0") == std::string::npos) continue;
        text.replace(start, number.size(), "0");
        // The text has just become shorter, so the old end no longer points behind the number. In
        // "[-4.371e-08  1]" it was 11, beyond the new text "[0  1]", and the numbers that follow
        // would be skipped.
        end = start + 1;
    }
    return text;
}

// Expressions find their operands through names, which maps a word to an entity and a parameter
// id. The framework must stay the first member, because the initializer of object already uses it.
class ScriptExpressions : public testing::Test {
protected:
    ScriptExpressions() {
        framework.clock = framework.Make<CZClock>();
        framework.clock->SetTime(4);
        AddParam("four", kZParamTypeVct4, [](CZParamValue* v) { v->SetVector4({1, 2, 3, 4}); });
        names["quat"] = {framework.Make<Turned>(), 1};
        AddParam("turn", kZParamTypeOri, [](CZParamValue* v) { v->SetEulerAngles(0, 0, kZPi / 2); });
        AddParam("grey", kZParamTypeColor, [](CZParamValue* v) { v->SetColor({0.5f, 0.5f, 0.5f, 1}); });
        AddParam("black", kZParamTypeColor, [](CZParamValue* v) { v->SetColor({0, 0, 0, 1}); });
        // Fits into a float, whose largest value is about 3.403e+38, but is far outside the range
        // of a long: toLong(big) must stop at 2147483647.
        AddParam("big", kZParamTypeFloat, [](CZParamValue* v) { v->SetFloat(3e38f); });
    }

    // The value gets its type before set fills it, so set has to use the setter that belongs to
    // this type. The name is entered last, when the id of the new parameter is known.
    template <class TSet>
    void AddParam(const char* name, int type, const TSet& set) {
        CZParamValue value(type);
        set(&value);
        const int id = object->AddCustomParam(name, type);
        object->SetParamValue(id, value);
        names[name] = {object, id};
    }
    // Returns type and value, such as "long 2" or "vct2 [1  2]"; "none" without a type, "-" without a value.
    std::string Evaluate(const std::string& text, bool userUnits = false) {
        const CZJSNode::Ptr root = ParseScript(text, names);
        CZParamValue value;
        // Two outcomes are kept apart here: an evaluation that fails gives "-", as for "unknown +
        // 1", while one that succeeds with an untyped value gives "none", as for "7 % 0".
        if (!root->Evaluate({&framework, userUnits}, &value)) return "-";
        static const std::map<int, const char*> types = {
            {kZParamTypeNone, "none"},    {kZParamTypeBool, "bool "},  {kZParamTypeFloat, "float "},
            {kZParamTypeLong, "long "},   {kZParamTypeVct2, "vct2 "},  {kZParamTypeVct3, "vct3 "},
            {kZParamTypeVct4, "vct4 "},   {kZParamTypeQuat, "quat "},  {kZParamTypeOri, "ori "},
            {kZParamTypeColor, "color "}, {kZParamTypeString, "text "}};
        CZString result;
        if (value.GetType()) ZScriptFormatValue(value, &result, false);
        // A type that isn't in the table makes at() throw, so a result of an unexpected type fails
        // the test. An untyped value isn't formatted, which leaves just "none".
        return types.at(value.GetType()) + ShowZeros(result.c_str());
    }

    CZFrameworkStub framework;
    CZNullObject* object = framework.Make<CZNullObject>();
    ScriptNames names;
};

}  // namespace

// Each row is an expression and its exact result, type included. Numbers stay long until a float
// takes part: 7 / 2 is 3, but 7 / 2.0 is 3.5. Long sums wrap at 32 bits, and a float division by
// zero gives the largest float. The word unknown isn't in names and has no value: arithmetic
// passes that on, whereas || and ?: go on as if it were false. In a sequence, the last part that
// has a value counts, so "1; unknown" is 1.
TEST_F(ScriptExpressions, GiveWhatTheTableSays) {
    // Sums of rotations combine their angles: half a turn minus a quarter leaves a quarter, with
    // the real part cos(45°) = 0.7071. A rotation on the left turns the vector, and one on the
    // right turns it backwards, so [0, 1] * turn is [1  0]. Colours are shown in steps of 255: 0.5
    // * 0.5 * 255 = 63.75 appears as 64. Rounding sends halves upwards, hence 3 for 2.5 but -2 for
    // -2.5. Comparing vectors looks only at the components that both have.
    static constexpr const char* kCases[][2] = {
        // Numbers and texts
        {"1 + 2 * 3", "long 7"},
        {"(1 + 2) * 3", "long 9"},
        {"true + true", "long 2"},
        {"true + 1.5", "float 2.5"},
        {"1 + 'a'", "text 1a"},
        {"'a' + [1, 2]", "text a[1  2]"},
        {"'2' * 3", "float 6"},
        {"'2' - 'x'", "float 2"},
        {"7 / 2", "long 3"},
        {"7 / 2.0", "float 3.5"},
        {"1.0 / 0", "float 3.403e+38"},
        {"-1 / 0", "long -2147483648"},
        {"-7 % 4", "long -3"},
        {"7.5 % 2", "float 1.5"},
        {"7 % 0", "none"},
        {"2147483647 + 1", "long -2147483648"},
        {"-true", "long -1"},
        {"+'2.5'", "float 2.5"},
        {"-turn", "ori [0  0  -1.571]"},
        {"!0", "bool true"},
        {"!'0'", "bool false"},

        // Vectors, rotations and colours
        {"2 - [1, 2, 3]", "vct3 [1  0  -1]"},
        {"2 * [1, 2, 3]", "vct3 [2  4  6]"},
        {"[1, 2, 3] - 2", "vct3 [-1  0  1]"},
        {"[2, 4] / 2", "vct2 [1  2]"},
        {"[2, 4] / '2'", "vct2 [1  2]"},
        {"2 / [1, 2, 3]", "-"},
        {"[1, 2] % 2", "-"},
        {"[1, 2] + [1, 2, 3]", "vct3 [2  4  3]"},
        {"four + [1, 1]", "vct4 [2  3  3  4]"},
        {"[1, 1] + grey", "vct3 [1.5  1.5  0.5]"},
        {"[1, 0, 0] + quat", "-"},
        {"turn * [1, 0, 0]", "vct3 [0  1  0]"},
        {"[0, 1] * turn", "vct2 [1  0]"},
        {"turn + [1, 0]", "vct3 [1  0  1.571]"},
        {"turn + turn == makeOrientation([0, 0, 1], 3)", "bool false"},
        {"quat - quat", "quat [1  0  0  0]"},
        {"quat - turn", "quat [0.7071  0  0  0.7071]"},
        {"turn + quat", "ori [0  0  -1.571]"},
        {"quat * 0.5", "quat [0.7071  0  0  0.7071]"},
        {"grey + grey", "color [255  255  255]"},
        {"grey * 0.5", "color [64  64  64]"},
        {"[1, '3']", "vct2 [1  3]"},
        {"[1, unknown]", "-"},

        // Comparisons
        {"1 < '2'", "bool true"},
        {"'a' < 'b'", "bool true"},
        {"2 >= 2.0", "bool true"},
        {"2 > 2", "bool false"},
        {"1 <= 0", "bool false"},
        {"[1, 2] == [1, 2, 5]", "bool true"},
        {"quat == [0, 0, 0]", "bool false"},
        {"1 != 1.5", "bool true"},
        {"unknown == 1", "bool true"},
        {"unknown != 1", "bool false"},
        {"unknown < 1", "bool false"},
        {"unknown >= 1", "bool false"},
        {"!unknown", "bool true"},
        {"-unknown", "-"},
        {"unknown + 1", "-"},

        // Logical operators, conditions and sequences
        {"2 || 3", "long 2"},
        {"0 || 'x'", "text x"},
        {"0 && 3", "long 0"},
        {"2 && 3", "long 3"},
        {"unknown || 3", "long 3"},
        {"unknown && 3", "-"},
        {"black ? 1 : 2", "long 2"},
        {"grey ? 1 : 2", "long 1"},
        {"unknown ? 1 : 2", "long 2"},
        {"1; 2", "long 2"},
        {"1; unknown", "long 1"},

        // Conversions
        {"toLong('2.5')", "long 2"},
        {"toLong(-2.7)", "long -2"},
        {"toLong(big)", "long 2147483647"},
        {"toLong(grey)", "long 128"},
        {"toLong(four)", "long 2"},
        {"toBool(quat)", "bool true"},
        {"toLong(quat)", "long 0"},
        {"'' + quat", "text [0  0  0  1]"},
        {"toBool('')", "bool false"},
        {"toBool([0, 0.1])", "bool true"},
        {"toNumber('1')", "float 1"},
        {"toNumber(true)", "long 1"},
        {"toNumber(turn)", "ori [0  0  1.571]"},
        {"toString(1234567)", "text 1,234,567"},
        {"toString(2147483647)", "text Infinity"},
        {"toString(1234.5678)", "text 1,234.567749"},
        {"toString(0)", "text 0"},
        {"toString(0.0)", "text 0"},
        {"toString(1.0 / 0)", "text Infinity"},
        {"toString(-1.0 / 0)", "text -Infinity"},
        {"toString(grey)", "text [128  128  128]"},
        {"'' + 1.0 / 0", "text 3.403e+38"},
        {"'' + 1234567", "text 1234567"},
        {"'' + true", "text true"},

        // Numbers
        {"length(-3)", "long 3"},
        {"length('abc')", "long 3"},
        {"length(true)", "long 1"},
        {"length([3, 4])", "float 5"},
        {"length(quat)", "float 3.142"},
        {"floor(quat)", "vct3 [0  0  3]"},
        {"setLength([3, 4], -10)", "vct2 [6  8]"},
        {"setLength([0, 0], 5)", "vct2 [0  0]"},
        {"setLength(7, 2.5)", "long 3"},
        {"distance([1, 1], [4, 5])", "float 5"},
        {"distance(1, [1, 4])", "float 3"},
        {"dot([1, 2, 3], [4, 5, 6])", "float 32"},
        {"dot([1, 2], [4, 5])", "-"},
        {"cross([1, 0, 0], [0, 1, 0])", "vct3 [0  0  1]"},
        {"randomRange(2, 2)", "float 2"},
        {"randomRange(0, 1) <= 1", "bool true"},
        {"clockTime()", "float 4"},
        {"abs(-2.5)", "float 2.5"},
        {"abs([-1, 2])", "vct2 [1  2]"},
        {"abs(-turn)", "vct3 [0  0  1.571]"},
        {"ceil(1.2)", "float 2"},
        {"floor('-1.2')", "float -2"},
        {"ceil(true)", "long 1"},
        {"round(2.5)", "long 3"},
        {"round(-2.5)", "long -2"},
        {"round([2.5, -2.5])", "vct2 [3  -2]"},
        {"acos(1)", "float 0"},
        {"acos(1.1)", "-"},
        {"asin(1)", "float 1.571"},
        {"asin(-1.1)", "-"},
        {"atan(1)", "float 0.7854"},
        {"atan2(1, -1)", "float 2.356"},
        {"cos(0)", "float 1"},
        {"sin(degToRad(30))", "float 0.5"},
        {"tan(degToRad(45))", "float 1"},
        {"radToDeg(asin(1))", "float 90"},
        {"exp(1)", "float 2.718"},
        {"log(exp(2))", "float 2"},
        {"log(0)", "float -3.403e+38"},
        {"log(-1)", "-"},
        {"sqrt(9)", "float 3"},
        {"sqrt(-1)", "-"},
        {"pow(2, 10)", "float 1024"},
        {"pow(0, -1)", "float 3.403e+38"},
        {"pow(-8, 3)", "float -512"},
        {"pow(-8, 1.0 / 3)", "-"},
        {"max()", "float -3.403e+38"},
        {"min()", "float 3.403e+38"},
        {"max(1, 2.5, true)", "float 2.5"},
        {"min(3, 1, 2)", "long 1"},
        {"max(true)", "long 1"},
        {"max(1, unknown, 3)", "-"},

        // Texts
        {"indexOf('abcabc', 'c', 3)", "long 5"},
        {"indexOf('abc', '', 2)", "long 2"},
        {"indexOf('abc', 'z', 0)", "long -1"},
        {"lastIndexOf('abcabc', 'b', 3)", "long 1"},
        {"replace('a-b-c', '-', '+')", "text a+b+c"},
        {"replace('abc', '', 'x')", "text abc"},
        {"substring('abcdef', 1, 3)", "text bc"},
        {"substring('abcdef', 1, -1)", "text bcde"},
        {"substr('abcdef', -3, 2)", "text de"},
        {"toUpperCase('aB1')", "text AB1"},
        {"toLowerCase(true + 'X')", "text truex"},

        // Rotations
        {"makeOrientation([0, 0, 2], 1)", "ori [0  0  1]"},
        {"makeOrientation(0.1, 0, '1')", "ori [0.1  0  1]"},
        {"makeOrientation(1)", "-"},
        {"makeOrientation(quat, quat)", "ori [0  0  0]"},
    };
    // EXPECT_EQ lets the remaining rows run after a mismatch, and the text names the row that
    // failed. Rows are parsed separately, so none depends on the one before.
    for (const auto& [text, expected] : kCases) EXPECT_EQ(Evaluate(text), expected) << text;
}

TEST_F(ScriptExpressions, ReadPartsOfParameters) {
    const auto expect = [this](const char* name, const char* results) {
        std::string parts;
        // Asks for every selector from 1 to 15, also those that don't suit the type: these give
        // "-". For four, the first four selectors give its components, 5 to 7 give the last three
        // again, and 11 gives the whole value.
        for (int component = 1; component <= 15; component++) {
            names["part"] = names[name];
            names["part"].component = EZComponentSelector(component);
            parts += (component > 1 ? ", " : "") + Evaluate("part");
        }
        EXPECT_EQ(parts, results) << name;
    };
    expect("four",
           "float 1, float 2, float 3, float 4, float 2, float 3, float 4, -, -, -, vct4 [1  2  3  4], -, -, "
           "-, -");
    expect("grey",
           "-, float 0.5, float 0.5, float 0.5, float 0.5, float 0.5, float 0.5, -, -, -, color [128  128  "
           "128], -, -, -, -");
    // Selectors 8 and 9 give the axis and the angle of the rotation. Those from 12 to 14 show
    // where the x, y and z axes end up: a quarter turn takes x to y, y to -x and leaves z alone.
    expect("turn",
           "-, float 0, float 0, float 1.571, float 0, float 0, float 1.571, vct3 [0  0  1], float 1.571, -, "
           "ori [0  0  1.571], vct3 [0  1  0], vct3 [-1  0  0], vct3 [0  0  1], -");
    expect("big", "-, -, -, -, -, -, -, -, -, float 3e+38, float 3e+38, -, -, -, -");

    // With user units, angles are in degrees.
    names["turn"].component = kZComponentZ;
    // The unit of the name matters only if the evaluation asks for user units: the same 1.571 is
    // then given as 90.
    names["turn"].unit = kZUnitDegrees;
    EXPECT_EQ(Evaluate("turn", true), "float 90");
    EXPECT_EQ(Evaluate("turn", false), "float 1.571");
}

TEST_F(ScriptExpressions, RememberValues) {
    const int id = object->AddCustomParam("x", kZParamTypeLong);
    names["x"] = {object, id};
    // These trees are parsed once and evaluated again in each step, because the remembered values
    // live in their nodes. A newly parsed tree would remember nothing.
    const CZJSNode::Ptr caches[] = {ParseScript("previous(x)", names), ParseScript("delta(x)", names),
                                    ParseScript("speed(x)", names), ParseScript("velocity(x)", names)};
    const auto step = [&](int x, float time) {
        object->SetParamLong(id, 0, x);
        framework.clock->SetTime(time);
        std::string results;
        for (const CZJSNode::Ptr& cache : caches) {
            CZParamValue value;
            CZString text;
            EXPECT_TRUE(cache->Evaluate({&framework}, &value));
            ZScriptFormatValue(value, &text, false);
            results += text.c_str() + std::string(" ");
        }
        return results;
    };
    // Without an earlier value, previous(x) is x itself, and the other three are 0 instead of
    // failing.
    EXPECT_EQ(step(5, 1), "5 0 0 0 ");
    // x goes from 5 to 1 in 2 seconds: the difference is -4, the velocity -4 / 2 = -2, and the
    // speed is its absolute value.
    EXPECT_EQ(step(1, 3), "5 -4 2 -2 ");
    EXPECT_EQ(step(9, 3), "1 8 0 0 ");  // the clock isn't running
    for (const CZJSNode::Ptr& cache : caches) cache->ResetCaches();
    EXPECT_EQ(step(7, 5), "7 0 0 0 ");

    // While the clock runs, a second evaluation at the same time returns the same speed and velocity.
    framework.clock->Run();
    EXPECT_EQ(step(8, 5), "7 1 0 0 ");
    // The step before changed x from 7 to 8 without any time passing, and speed and velocity kept
    // 7 at time 5 as their starting point. They now get (9 - 7) / (6 - 5) = 2, although previous
    // and delta count from 8.
    EXPECT_EQ(step(9, 6), "8 1 2 2 ");
    EXPECT_EQ(step(9, 6), "9 0 2 2 ");
}

TEST_F(ScriptExpressions, TellTheLocalTime) {
    // The second may change between reading the time and evaluating the expression: try again then.
    for (int attempt = 0; attempt < 3; attempt++) {
        const time_t now = time(nullptr);
        // Copied at once, since localtime returns a pointer to a buffer that later calls may
        // overwrite.
        const tm local = *localtime(&now);
        char expected[64];
        strftime(expected, sizeof(expected), "text %Y %m %d %H %M %S", &local);
        char given[64];
        int fields[6];
        const std::string text = Evaluate(
            "'' + year() + ' ' + month() + ' ' + day() + ' ' + hours() + ' ' + minutes() + ' ' + seconds()");
        // The script writes numbers without leading zeros, unlike strftime, so they are read back
        // and padded below. All six must have been read, as the fields have no initial values.
        ASSERT_EQ(sscanf(text.c_str(), "text %d %d %d %d %d %d", &fields[0], &fields[1], &fields[2],
                         &fields[3], &fields[4], &fields[5]),
                  6);
        snprintf(given, sizeof(given), "text %d %02d %02d %02d %02d %02d", fields[0], fields[1], fields[2],
                 fields[3], fields[4], fields[5]);
        if (time(nullptr) != now) continue;
        EXPECT_EQ(std::string(given), expected);
        return;
    }
}

TEST_F(ScriptExpressions, KeepTextsShort) {
    const int id = object->AddCustomParam("text", kZParamTypeString);
    names["text"] = {object, id};
    object->SetParamString(id, 0, std::string(600000, 'a').c_str());
    EXPECT_EQ(Evaluate("length(text + 'b')"), "long 600001");
    EXPECT_EQ(Evaluate("text + text"), "-");
    // The 300000 pairs become three letters each, 900000 in all, which is still accepted. Doubling
    // the text to 1200000 letters fails, both by adding and by replacing.
    EXPECT_EQ(Evaluate("length(replace(text, 'aa', 'bbb'))"), "long 900000");
    EXPECT_EQ(Evaluate("replace(text, 'a', 'bb')"), "-");
}

TEST_F(ScriptExpressions, NeedNoMemoryForNumbers) {
    // The clock stands at 4, so max(1, 8) > 3 is true and the right side of && is evaluated too.
    const CZJSNode::Ptr root =
        ParseScript("max(1, clockTime() * 2) > 3 && [1, 2, 3] * sin(big) != turn", names);
    CZParamValue value;
    // Whatever is set up on first use happens here, before the counter exists. Only the second
    // evaluation is measured, into the same value.
    root->Evaluate({&framework}, &value);
    const AllocationCounter allocations;
    root->Evaluate({&framework}, &value);
    EXPECT_EQ(allocations.GetCount(), 0u);
}

// ---- Streams

TEST_F(ScriptExpressions, ComeBackFromStreams) {
    const CZJSNode::Ptr root = ParseScript(
        "[1, 2, 3]; true && 1 + 2.5 * -max(3, 1) < 'a' || previous([1, 2]) == makeOrientation(1, 2, 3) ? "
        "log(1) "
        ": !unknown");
    MemoryOStream written, again;
    ASSERT_EQ(ZScriptWriteNode(written, *root), kZDone);
    CZIMemoryStream stream;
    written.OpenInput(&stream);
    CZJSNode::Ptr copy;
    ASSERT_EQ(ZScriptReadNode(stream, &copy), kZDone);
    EXPECT_TRUE(stream.IsAtEnd());
    // The copy is compared by writing it once more: the same bytes mean that reading lost and
    // changed nothing.
    ZScriptWriteNode(again, *copy);
    EXPECT_EQ(again.GetHex(), written.GetHex());

    // There is no expected result for damaged bytes. Reading may fail, but a tree that was
    // accepted must also get through an evaluation.
    FuzzRecord(written.GetBytes(), [this](const uint8_t* bytes, size_t size) {
        CZIMemoryStream damaged;
        damaged.SetData(bytes, int64_t(size));
        CZJSNode::Ptr node;
        CZParamValue value;
        if (!ZFailed(ZScriptReadNode(damaged, &node))) node->Evaluate({&framework}, &value);
    });
}

TEST_F(ScriptExpressions, HaveALimitedDepth) {
    for (const int depth : {1000, 1001}) {
        CZJSNode::Ptr root = ParseScript("1");
        // The number itself is the first level, so the loop adds depth - 1 minus signs: 999 of
        // them make the deepest tree that can still be read.
        for (int i = 1; i < depth; i++) {
            auto outer = std::make_unique<CZJSNode_UnaryExpr>(kZScriptMinus);
            outer->AddChild(std::move(root));
            root = std::move(outer);
        }
        MemoryOStream written;
        ZScriptWriteNode(written, *root);
        CZIMemoryStream stream;
        written.OpenInput(&stream);
        EXPECT_EQ(ZScriptReadNode(stream, &root), depth == 1000 ? kZDone : kZBadStream);
    }
}
