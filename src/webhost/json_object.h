// One level of a JSON object or array that the page sent.
//
//     CZJsonObject item;
//     if (item.Parse(text) == kZJsonObject && item.GetString("cmd", &command) == kZJsonFound) ...
//
// It keeps the text of each value as it stands; a nested object or array is parsed when somebody asks
// for it, by another CZJsonObject. Elements of an array are found under "0", "1", "2" and so on. Texts
// aren't unescaped, and what is no JSON between two commas is passed over.
#pragma once

#include <functional>
#include <map>
#include <string>
#include <string_view>

class CZString;
struct CZColor;
struct CZVector2;

enum EZJsonKind : int { kZJsonNone = 0, kZJsonObject = 1, kZJsonArray = 2 };

// What the getters answer. They change their output only when they succeed.
enum EZJsonAnswer : int {
    kZJsonUnusable = 0,  // there is a value, but of another kind
    kZJsonFound = 1,
    kZJsonMissing = 2,
};

class CZJsonObject {
public:
    EZJsonKind Parse(const char* text);
    int GetCount() const { return int(m_values.size()); }

    // The value as it stands, null when there is none. Lives until the next Parse.
    const char* GetRaw(const char* key) const;
    EZJsonAnswer GetBool(const char* key, bool* value) const;
    EZJsonAnswer GetString(const char* key, CZString* text) const;
    EZJsonAnswer GetFloat(const char* key, float* value) const;
    EZJsonAnswer GetFloatClamped(const char* key, float* value, float low, float high) const;
    EZJsonAnswer GetDouble(const char* key, double* value) const;
    EZJsonAnswer GetLong(const char* key, int* value) const;
    EZJsonAnswer GetULong(const char* key, unsigned* value) const;
    EZJsonAnswer GetULongClamped(const char* key, unsigned* value, unsigned low, unsigned high) const;

    // Channels from 0 to 255: an object of "r", "g", "b" and "a" that keeps what it doesn't name; an array
    // of grey, grey and alpha, three or four channels; or one number for all three. Where the alpha isn't
    // named it becomes 0, except by an object.
    EZJsonAnswer GetColor(const char* key, CZColor* color) const;
    // An object of "x" and "y" that keeps what it doesn't name, an array of one or two, or one number.
    EZJsonAnswer GetVector2(const char* key, CZVector2* vector, bool normalize) const;

    bool IsBool(const char* key) const;
    bool IsNumberValue(const char* key) const;
    bool IsString(const char* key) const;

private:
    const std::string* Find(const char* key) const;
    // The value as a number's text.
    EZJsonAnswer FindNumber(const char* key, const char** text) const;
    void AddMember(std::string_view item);
    void AddElement(std::string_view item);

    std::map<std::string, std::string, std::less<>> m_values;
};
