#include "animation/constraint_info.h"

#include <algorithm>
#include <cstring>
#include <string>
#include <string_view>

#include "core/number_text.h"
#include "core/status.h"

namespace {

// Finds the text between a tag, such as "_TO(", and the next ")". Returns false without the tag, and for an
// empty value. If the bracket isn't closed, the value is empty, but start is still set.
bool FindValue(const char* text, const char* tag, std::string* value, const char** start = nullptr) {
    const char* found = strstr(text, tag);
    if (!found) return false;
    found += strlen(tag);
    if (*found == ')') return false;
    const char* end = strchr(found, ')');
    value->assign(found, end ? end : found);
    if (start) *start = found;
    return true;
}

void ReadText(const char* text, const char* tag, CZString* result) {
    std::string value;
    if (FindValue(text, tag, &value)) result->AssignCStr(value.c_str());
}

// Reads an object's name. Some names stand for the whole room.
void ReadObject(const char* text, const char* tag, CZString* result) {
    ReadText(text, tag, result);
    for (const char* alias : {"Object_FromVRML", "FromVRML", "ItemRoot"})
        if (strcmp(result->c_str(), alias) == 0) result->AssignCStr("FloorItem");
}

void ReadFlag(const char* text, const char* tag, bool* result) {
    std::string value;
    const char* start = nullptr;
    if (FindValue(text, tag, &value, &start)) *result = *start == '1' || *start == 't';
}

bool ReadVector(const char* text, const char* tag, CZVector3* result) {
    std::string value;
    if (!FindValue(text, tag, &value)) return false;
    std::replace_if(
        value.begin(), value.end(), [](char c) { return c == '|' || c == ';'; }, ' ');
    *result = {0, 0, 0};
    ZScanFloats(value.c_str(), &result->x, 3);
    return true;
}

}  // namespace

int CZConstraintInfo::Parse(const char* text) {
    if (!text || text[0] != '_') return kZBadStream;
    ReadText(text, "NAME(", &name);
    std::string value;
    if (FindValue(text, "_RAN(", &value)) {
        range = 0;
        ZScanLongs(value.c_str(), &range, 1);
    }
    ReadObject(text, "_TO(", &to);
    ReadObject(text, "_FROM(", &from);
    ReadFlag(text, "_FREE(", &free);
    hasPosition |= ReadVector(text, "_POS(", &position);
    hasOrientation |= ReadVector(text, "_ORI(", &orientation);
    ReadFlag(text, "_ACT(", &active);
    ReadFlag(text, "_ACTIVE(", &active);
    return kZDone;
}
