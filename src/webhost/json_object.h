// One level of a JSON object or array from the page.
//
//     CZJsonObject item;
//     if (item.Parse(text) == kZJsonObject && item.GetString("cmd", &command) == kZJsonFound) ...
//
// It keeps each value as text; to read a nested object or array, parse its text with another CZJsonObject.
// Array elements have the keys "0", "1", "2" and so on. Texts aren't unescaped. Members without a value and
// empty elements are skipped.
#pragma once

#include <functional>
#include <map>
#include <string>
#include <string_view>

class CZString;
struct CZColor;
struct CZVector2;

enum EZJsonKind : int { kZJsonNone = 0, kZJsonObject = 1, kZJsonArray = 2 };

// The answers of the getters, which only change their output on success.
enum EZJsonAnswer : int {
    kZJsonUnusable = 0,  // the value has the wrong type
    kZJsonFound = 1,
    kZJsonMissing = 2,
};

class CZJsonObject {
public:
    EZJsonKind Parse(const char* text);
    int GetCount() const { return int(m_values.size()); }

    // The value's original text, null when it is missing. Valid until the next Parse.
    const char* GetRaw(const char* key) const;
    EZJsonAnswer GetBool(const char* key, bool* value) const;
    EZJsonAnswer GetString(const char* key, CZString* text) const;
    EZJsonAnswer GetFloat(const char* key, float* value) const;
    EZJsonAnswer GetFloatClamped(const char* key, float* value, float low, float high) const;
    EZJsonAnswer GetDouble(const char* key, double* value) const;
    EZJsonAnswer GetLong(const char* key, int* value) const;
    EZJsonAnswer GetULong(const char* key, unsigned* value) const;
    EZJsonAnswer GetULongClamped(const char* key, unsigned* value, unsigned low, unsigned high) const;

    // Channels from 0 to 255. The value can be an object with "r", "g", "b" and "a", whose missing members
    // keep their values; an array of grey, of grey and alpha, or of three or four channels; or one number for
    // all three channels. A missing alpha becomes 0, except in an object.
    EZJsonAnswer GetColor(const char* key, CZColor* color) const;
    // An object with "x" and "y", whose missing members keep their values; an array of one or two numbers; or
    // one number.
    EZJsonAnswer GetVector2(const char* key, CZVector2* vector, bool normalize) const;

    bool IsBool(const char* key) const;
    bool IsNumberValue(const char* key) const;
    bool IsString(const char* key) const;

private:
    const std::string* Find(const char* key) const;
    // Finds the text of a number.
    EZJsonAnswer FindNumber(const char* key, const char** text) const;
    void AddMember(std::string_view item);
    void AddElement(std::string_view item);

    std::map<std::string, std::string, std::less<>> m_values;
};
