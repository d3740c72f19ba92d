/*
 * Splits one level of a JSON text into a map of key to raw text and converts a value only when a
 * getter asks for it. Parse cuts the text at its outer commas and hands each piece to AddMember or
 * AddElement, which store copies in m_values. The getters look a key up there through Find, check
 * the form of its text and then convert it. GetColor and GetVector2 parse their value again with a
 * second CZJsonObject, so nested levels cost nothing until they are read.
 */
#include "webhost/json_object.h"

#include <algorithm>
#include <cfloat>
#include <charconv>
#include <cmath>
#include <cstring>

#include "core/color.h"
#include "core/engine_string.h"
#include "core/number_text.h"
#include "core/vectors.h"

// ---- Reading the text

static std::string_view Trim(std::string_view text) {
    while (!text.empty() && ZIsSpace(text.front())) text.remove_prefix(1);
    while (!text.empty() && ZIsSpace(text.back())) text.remove_suffix(1);
    return text;
}

// Finds the closing quote of a text.
static size_t SkipQuoted(std::string_view text, size_t at) {
    // Starts on the opening quote. A backslash also skips the character after it, so an escaped
    // quote doesn't end the text.
    for (++at; at < text.size() && text[at] != '"'; ++at)
        if (text[at] == '\\') ++at;
    return at < text.size() ? at : std::string_view::npos;
}

// Finds the bracket that closes the given one. Inner brackets must be closed in order; closing brackets of
// the wrong kind are ignored.
static size_t SkipBracket(std::string_view text, size_t at) {
    // The first character must be an opening bracket: it puts the first entry here, and back()
    // below needs one.
    std::string open;  // the closing brackets that are still expected
    for (; at < text.size(); ++at) {
        const char c = text[at];
        if (c == '"') {
            // Brackets inside a text don't count, so {"a":"}"} ends at its last character.
            at = SkipQuoted(text, at);
            if (at == std::string_view::npos) break;
        } else if (c == '{' || c == '[') {
            open += c == '{' ? '}' : ']';
        } else if (c == open.back()) {
            open.pop_back();
            if (open.empty()) return at;
        }
    }
    return std::string_view::npos;
}

// The text must not come from GetRaw of the same object, because the map is cleared before the
// text is read. After kZJsonNone, the map can still hold the members read before the failure, so
// check the result before using the getters.
EZJsonKind CZJsonObject::Parse(const char* text) {
    m_values.clear();
    std::string_view rest = Trim(text ? text : "");
    // Both brackets are cut off below, which needs at least two characters.
    if (rest.size() < 2) return kZJsonNone;
    const bool isObject = rest.front() == '{';
    if (!isObject && rest.front() != '[') return kZJsonNone;
    if (rest.back() != (isObject ? '}' : ']')) return kZJsonNone;
    rest = rest.substr(1, rest.size() - 2);

    // Split at the commas outside of texts and brackets.
    size_t start = 0;
    // The loop also runs for the position after the last character, since no comma follows the
    // last item. For "{}" this yields one empty item, which AddMember drops, so the result is an
    // object with a count of 0.
    for (size_t at = 0; at <= rest.size(); ++at) {
        if (at == rest.size() || rest[at] == ',') {
            const std::string_view item = Trim(rest.substr(start, at - start));
            start = at + 1;
            if (isObject)
                AddMember(item);
            else
                AddElement(item);
        } else if (rest[at] == '"') {
            at = SkipQuoted(rest, at);
        } else if (rest[at] == '{' || rest[at] == '[') {
            at = SkipBracket(rest, at);
        }
        // This must come before the loop's increment, which would turn npos into 0 and start over.
        if (at == std::string_view::npos) return kZJsonNone;
    }
    return isObject ? kZJsonObject : kZJsonArray;
}

void CZJsonObject::AddMember(std::string_view item) {
    // The first colon divides the item, so colons in the value, as in "a":{"b":1}, stay part of
    // it.
    const size_t colon = item.find(':');
    if (colon == std::string_view::npos) return;
    std::string_view key = Trim(item.substr(0, colon));
    const std::string_view value = Trim(item.substr(colon + 1));
    if (value.empty()) return;

    // Keys without quotes are accepted as they are.
    if (!key.empty() && key.front() == '"') {
        key.remove_prefix(1);
        if (!key.empty() && key.back() == '"') key.remove_suffix(1);
    }
    // When a key occurs twice, the later value wins.
    m_values.insert_or_assign(std::string(key), std::string(value));
}

void CZJsonObject::AddElement(std::string_view item) {
    // The next index is the current count, so skipped elements leave no gap: [5,,7] gives "0" = 5
    // and "1" = 7.
    if (!item.empty()) m_values.emplace(std::to_string(m_values.size()), item);
}

// ---- Kinds of values

static bool IsQuoted(const std::string& value) {
    // A lone quote is not a text. GetString relies on this when it takes two from the length.
    return value.size() >= 2 && value.front() == '"' && value.back() == '"';
}

static bool IsNumber(const std::string& value) {
    const char* c = value.c_str();
    if (*c == '+' || *c == '-') ++c;
    int digits = 0, points = 0;
    for (; (*c >= '0' && *c <= '9') || *c == '.'; ++c) ++(*c == '.' ? points : digits);
    // Forms such as "+5", ".5" and "5." pass; "-", "." and "1.2.3" don't.
    if (digits == 0 || points > 1) return false;
    if (*c == 'e' || *c == 'E') ++c;
    if (*c == '+' || *c == '-') ++c;
    while (*c >= '0' && *c <= '9') ++c;
    // Anything left over, as in "12px", makes the value no number.
    return c == value.c_str() + value.size();
}

const std::string* CZJsonObject::Find(const char* key) const {
    // The map's std::less<> allows a lookup by view without building a string. The key must not be
    // null.
    const auto found = m_values.find(std::string_view(key));
    return found == m_values.end() ? nullptr : &found->second;
}

// The text points into the map, so it is valid until the next Parse. It is set only for
// kZJsonFound.
EZJsonAnswer CZJsonObject::FindNumber(const char* key, const char** text) const {
    const std::string* value = Find(key);
    if (!value) return kZJsonMissing;
    if (!IsNumber(*value)) return kZJsonUnusable;
    *text = value->c_str();
    return kZJsonFound;
}

bool CZJsonObject::IsBool(const char* key) const {
    const std::string* value = Find(key);
    return value && (*value == "true" || *value == "false");
}

bool CZJsonObject::IsNumberValue(const char* key) const {
    const char* text = nullptr;
    return FindNumber(key, &text) == kZJsonFound;
}

bool CZJsonObject::IsString(const char* key) const {
    const std::string* value = Find(key);
    return value && IsQuoted(*value);
}

// ---- Single values

const char* CZJsonObject::GetRaw(const char* key) const {
    const std::string* value = Find(key);
    return value ? value->c_str() : nullptr;
}

EZJsonAnswer CZJsonObject::GetBool(const char* key, bool* value) const {
    const std::string* text = Find(key);
    if (!text) return kZJsonMissing;
    if (!IsBool(key)) return kZJsonUnusable;
    *value = *text == "true";
    return kZJsonFound;
}

EZJsonAnswer CZJsonObject::GetString(const char* key, CZString* text) const {
    const std::string* value = Find(key);
    if (!value) return kZJsonMissing;
    if (!IsQuoted(*value)) return kZJsonUnusable;
    text->Assign(value->data() + 1, int(value->size()) - 2);
    return kZJsonFound;
}

EZJsonAnswer CZJsonObject::GetFloat(const char* key, float* value) const {
    const char* text = nullptr;
    const EZJsonAnswer answer = FindNumber(key, &text);
    if (answer != kZJsonFound) return answer;
    float read = 0;
    ZScanFloats(text, &read, 1);
    // A number read as infinity is refused, and the caller's value stays as it was.
    if (!std::isfinite(read)) return kZJsonUnusable;
    *value = read;
    return kZJsonFound;
}

EZJsonAnswer CZJsonObject::GetFloatClamped(const char* key, float* value, float low, float high) const {
    const EZJsonAnswer answer = GetFloat(key, value);
    // A default that the caller set for a missing key is not clamped.
    if (answer == kZJsonFound) *value = std::clamp(*value, low, high);
    return answer;
}

EZJsonAnswer CZJsonObject::GetDouble(const char* key, double* value) const {
    const char* text = nullptr;
    const EZJsonAnswer answer = FindNumber(key, &text);
    if (answer != kZJsonFound) return answer;
    // std::from_chars doesn't accept a leading plus sign, but IsNumber does.
    if (*text == '+') ++text;
    const std::from_chars_result result = std::from_chars(text, text + strlen(text), *value);
    return result.ec == std::errc() ? kZJsonFound : kZJsonUnusable;
}

EZJsonAnswer CZJsonObject::GetLong(const char* key, int* value) const {
    const char* text = nullptr;
    const EZJsonAnswer answer = FindNumber(key, &text);
    if (answer != kZJsonFound) return answer;
    return ZScanLongs(text, value, 1) == 1 ? kZJsonFound : kZJsonUnusable;
}

EZJsonAnswer CZJsonObject::GetULong(const char* key, unsigned* value) const {
    const char* text = nullptr;
    const EZJsonAnswer answer = FindNumber(key, &text);
    if (answer != kZJsonFound) return answer;
    // Negative numbers are refused before the scan, so GetULongClamped answers kZJsonUnusable for
    // -5 instead of raising it to its lower limit.
    return *text != '-' && ZScanULong(text, value) ? kZJsonFound : kZJsonUnusable;
}

EZJsonAnswer CZJsonObject::GetULongClamped(const char* key, unsigned* value, unsigned low,
                                           unsigned high) const {
    const EZJsonAnswer answer = GetULong(key, value);
    if (answer == kZJsonFound) *value = std::clamp(*value, low, high);
    return answer;
}

// ---- Colours and vectors

EZJsonAnswer CZJsonObject::GetColor(const char* key, CZColor* color) const {
    const std::string* value = Find(key);
    if (!value) return kZJsonMissing;

    unsigned channels[4];
    // Starting from the present colour lets missing members keep their channel, rounded to the
    // nearest of the 255 steps: 0.501 becomes 128.
    for (int i = 0; i < 4; ++i) channels[i] = unsigned(std::nearbyint((*color)[i] * 255));

    CZJsonObject parts;
    switch (parts.Parse(value->c_str())) {
        case kZJsonObject: {
            const char* names[] = {"r", "g", "b", "a"};
            if (parts.GetCount() == 0) return kZJsonUnusable;
            for (int i = 0; i < 4; ++i)
                if (parts.GetULongClamped(names[i], &channels[i], 0, 255) == kZJsonUnusable)
                    return kZJsonUnusable;
            break;
        }
        case kZJsonArray: {
            const int count = parts.GetCount();
            if (count < 1 || count > 4) return kZJsonUnusable;
            const bool isGrey = count < 3;
            const bool hasAlpha = count % 2 == 0;
            // Names the element for each channel. With two elements, red, green and blue all read
            // "0" and alpha reads "1"; with four, each channel has its own.
            const char* elements[] = {"0", isGrey ? "0" : "1", isGrey ? "0" : "2", isGrey ? "1" : "3"};
            if (!hasAlpha) channels[3] = 0;
            for (int i = 0; i < (hasAlpha ? 4 : 3); ++i)
                parts.GetULongClamped(elements[i], &channels[i], 0, 255);
            break;
        }
        default:
            // Parse answers kZJsonNone for a plain number, so it arrives here. So do texts and
            // broken brackets, which IsNumber turns away.
            if (!IsNumber(*value) || !ZScanULong(value->c_str(), &channels[0])) return kZJsonUnusable;
            channels[1] = channels[2] = channels[0];
            channels[3] = 0;
    }

    // The colour is written only after the last check, so an unusable value leaves it unchanged.
    for (int i = 0; i < 3; ++i) (*color)[i] = float(channels[i]) * (1.f / 255);
    color->SetAlpha(float(channels[3]) / 255);
    return kZJsonFound;
}

EZJsonAnswer CZJsonObject::GetVector2(const char* key, CZVector2* vector, bool normalize) const {
    const std::string* value = Find(key);
    if (!value) return kZJsonMissing;

    // Members are read into a copy, so a bad "y" can't leave the caller with a new x and an old y.
    CZVector2 read = *vector;
    CZJsonObject parts;
    switch (parts.Parse(value->c_str())) {
        case kZJsonObject:
            if (parts.GetCount() == 0) return kZJsonUnusable;
            if (parts.GetFloatClamped("x", &read.x, -FLT_MAX, FLT_MAX) == kZJsonUnusable ||
                parts.GetFloatClamped("y", &read.y, -FLT_MAX, FLT_MAX) == kZJsonUnusable)
                return kZJsonUnusable;
            break;
        case kZJsonArray: {
            const int count = parts.GetCount();
            if (count < 1 || count > 2) return kZJsonUnusable;
            if (parts.GetFloat("0", &read.x) != kZJsonFound) return kZJsonUnusable;
            // One element serves both axes: [2] gives (2, 2), while [2, 3] replaces y in the next
            // step.
            read.y = read.x;
            if (count == 2 && parts.GetFloat("1", &read.y) != kZJsonFound) return kZJsonUnusable;
            break;
        }
        default:
            // The value is no object or array, so the same key is read again as a single number.
            if (GetFloat(key, &read.x) != kZJsonFound) return kZJsonUnusable;
            read.y = read.x;
    }
    *vector = read;
    // Normalizing comes after merging, so a component kept from the old vector counts too.
    if (normalize) vector->Normalize();
    return kZJsonFound;
}
