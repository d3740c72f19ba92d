/*
 * Checks a reader that splits one JSON object or array into its direct values and keeps nested
 * ones as raw text. Parse comes first and tells the kind. The getters then look up a key, or for
 * arrays an index written as text, and convert the raw text, telling found, missing and unusable
 * values apart. The color and vector tests start from a preset target, so they also show which
 * parts a value leaves as they were.
 */
#include "webhost/json_object.h"

#include <gtest/gtest.h>
#include <string>

#include "core/color.h"
#include "core/engine_string.h"
#include "core/vectors.h"

namespace {

// Lists the kind, the number of values, and the values of the given keys.
std::string Describe(const char* text, std::initializer_list<const char*> keys) {
    CZJsonObject object;
    // The kind is printed as a number: 1 for an object, 2 for an array, 0 for a refused text. A
    // key without a value shows as a dash.
    std::string out = std::to_string(object.Parse(text)) + ",";
    out += std::to_string(object.GetCount());
    for (const char* key : keys) {
        const char* raw = object.GetRaw(key);
        out += std::string(" ") + key + "=" + (raw ? raw : "-");
    }
    return out;
}

}  // namespace

TEST(JsonObject, ReadsOneLevel) {
    EXPECT_EQ(Describe(R"( {"cmd": "Set" ,"name":"N", "value" : 7 } )", {"cmd", "name", "value", "x"}),
              R"(1,3 cmd="Set" name="N" value=7 x=-)");
    EXPECT_EQ(Describe(R"([{"a":1},{"b":[1,2]}, "c,}", "d\",e"])", {"0", "1", "2", "3"}),
              R"(2,4 0={"a":1} 1={"b":[1,2]} 2="c,}" 3="d\",e")");
    EXPECT_EQ(Describe("{ }", {}), "1,0");
    EXPECT_EQ(Describe("[\n]", {}), "2,0");
    // Entries that are empty, have no colon or have no value are dropped without failing the whole
    // text. The second "a" replaces the first and isn't counted again, so two values remain.
    EXPECT_EQ(Describe(R"({"a":1,,b:2,c,"d":,"a":3})", {"a", "b", "c", "d"}), "1,2 a=3 b=2 c=- d=-");
    // A key ends at the first colon, even within quotes: "a:b" is split into the key a and the raw
    // value b":1.
    EXPECT_EQ(Describe(R"({"a:b":1})", {"a", "a:b"}), R"(1,1 a=b":1 a:b=-)");
    // A bracket of the other kind is plain text inside a nested value, so the ] in {a:]} doesn't
    // end the outer array.
    EXPECT_EQ(Describe("[{a:]},2]", {"0", "1"}), "2,2 0={a:]} 1=2");

    // A refused text leaves no values behind, even if some were complete, as in {"a":1} x. In the
    // last text the escaped quote doesn't end the string, so the string never ends.
    for (const char* text :
         {"", " ", "7", "{", "[", "{\"a\":1", "{\"a\":1} x", "[1}", "[\"a]", "[{]", "[\"\\\"]"})
        EXPECT_EQ(Describe(text, {}), "0,0") << text;
    CZJsonObject object;
    EXPECT_EQ(object.Parse(nullptr), kZJsonNone);
}

// Pages can send any text, so nested brackets must not exhaust the stack.
TEST(JsonObject, TakesAnyDepth) {
    constexpr size_t kDepth = 1000000;
    CZJsonObject object;
    EXPECT_EQ(object.Parse(("[" + std::string(kDepth, '[') + std::string(kDepth, ']') + "]").c_str()),
              kZJsonArray);
    // Without closing brackets the text is refused, however deep it goes.
    EXPECT_EQ(object.Parse(std::string(kDepth, '[').c_str()), kZJsonNone);
}

TEST(JsonObject, TellsValuesApart) {
    CZJsonObject object;
    object.Parse(
        R"({"t":true,"qt":"true","s":"a\n","n":-3,"f":+2.5e3,"odd":12+5,"e":1e,"dots":1.2.3,"x":1a,"far":1e39})");
    bool flag = false;
    EXPECT_EQ(object.GetBool("t", &flag), kZJsonFound);
    EXPECT_TRUE(flag);
    EXPECT_EQ(object.GetBool("qt", &flag), kZJsonUnusable);
    EXPECT_EQ(object.GetBool("none", &flag), kZJsonMissing);

    CZString text;
    EXPECT_EQ(object.GetString("s", &text), kZJsonFound);
    // Escapes are handed out as they stand: the result is a, a backslash and n, not a line break.
    EXPECT_STREQ(text.c_str(), "a\\n");
    EXPECT_EQ(object.GetString("n", &text), kZJsonUnusable);

    int number = 0;
    unsigned positive = 1;
    EXPECT_EQ(object.GetLong("n", &number), kZJsonFound);
    EXPECT_EQ(number, -3);
    EXPECT_EQ(object.GetULong("n", &positive), kZJsonUnusable);
    // Only the leading number of 12+5 counts, and 12 is then limited to 10.
    EXPECT_EQ(object.GetULongClamped("odd", &positive, 0, 10), kZJsonFound);
    EXPECT_EQ(positive, 10u);

    const struct {
        const char* key;
        EZJsonAnswer answer;
        double value;
    } numbers[] = {{"f", kZJsonFound, 2500},    {"odd", kZJsonFound, 12}, {"e", kZJsonFound, 1},
                   {"dots", kZJsonUnusable, 0}, {"x", kZJsonUnusable, 0}, {"qt", kZJsonUnusable, 0}};
    float far = 7;
    EXPECT_EQ(object.GetFloat("far", &far), kZJsonUnusable);
    // 1e39 is beyond the range of a float, so the target keeps its 7.
    EXPECT_EQ(far, 7);
    for (const auto& test : numbers) {
        float single = 0;
        double value = 0;
        EXPECT_EQ(object.GetFloat(test.key, &single), test.answer) << test.key;
        EXPECT_EQ(object.GetDouble(test.key, &value), test.answer) << test.key;
        EXPECT_EQ(single, float(test.value)) << test.key;
        EXPECT_EQ(value, test.value) << test.key;
    }
}

TEST(JsonObject, ReadsColors) {
    // One number gives a gray, a second one its alpha, and a missing alpha in a list becomes 0.
    // 300 is limited to 255, but -1 makes the whole value unusable, so even the valid r of that
    // case isn't stored. Unreadable list elements and unnamed channels keep the preset 10, 20, 30,
    // 40.
    const struct {
        const char* value;
        EZJsonAnswer answer;
        int channels[4];
    } cases[] = {
        {"[255,0,0]", kZJsonFound, {255, 0, 0, 0}},
        {"[1,2,3,300]", kZJsonFound, {1, 2, 3, 255}},
        {"[7]", kZJsonFound, {7, 7, 7, 0}},
        {"[7,9]", kZJsonFound, {7, 7, 7, 9}},
        {"[x,2,3]", kZJsonFound, {10, 2, 3, 0}},
        {"{\"r\":200}", kZJsonFound, {200, 20, 30, 40}},
        {"51", kZJsonFound, {51, 51, 51, 0}},
        {"{\"r\":200,\"g\":-1}", kZJsonUnusable, {10, 20, 30, 40}},
        {"{}", kZJsonUnusable, {10, 20, 30, 40}},
        {"[1,2,3,4,5]", kZJsonUnusable, {10, 20, 30, 40}},
        {"\"red\"", kZJsonUnusable, {10, 20, 30, 40}},
    };
    for (const auto& test : cases) {
        CZJsonObject object;
        object.Parse((std::string("{\"c\":") + test.value + "}").c_str());
        CZColor color(10 / 255.f, 20 / 255.f, 30 / 255.f, 40 / 255.f);
        EXPECT_EQ(object.GetColor("c", &color), test.answer) << test.value;
        for (int i = 0; i < 4; ++i) EXPECT_NEAR(color[i] * 255, test.channels[i], 1e-3) << test.value;
    }
}

TEST(JsonObject, ReadsVectors) {
    // A single number fills both coordinates, and an object changes just the named one. Lists that
    // are empty or too long leave the preset 1, 2.
    const struct {
        const char* value;
        EZJsonAnswer answer;
        float x, y;
    } cases[] = {
        {"{\"y\":4}", kZJsonFound, 1, 4}, {"[3,4]", kZJsonFound, 3, 4},      {"[3]", kZJsonFound, 3, 3},
        {"2.5", kZJsonFound, 2.5f, 2.5f}, {"[1,2,3]", kZJsonUnusable, 1, 2}, {"[]", kZJsonUnusable, 1, 2},
    };
    for (const auto& test : cases) {
        CZJsonObject object;
        object.Parse((std::string("{\"v\":") + test.value + "}").c_str());
        CZVector2 vector{1, 2};
        EXPECT_EQ(object.GetVector2("v", &vector, false), test.answer) << test.value;
        EXPECT_EQ(vector.x, test.x) << test.value;
        EXPECT_EQ(vector.y, test.y) << test.value;
    }
    CZJsonObject object;
    object.Parse("{\"v\":[3,4]}");
    CZVector2 vector;
    // The last argument asks for unit length: 3, 4 has the length 5, so x becomes 3 / 5.
    object.GetVector2("v", &vector, true);
    EXPECT_FLOAT_EQ(vector.x, 0.6f);
}
