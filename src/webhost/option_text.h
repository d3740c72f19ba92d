// Parses the arguments of the page's commands: options joined by "&", and lists of words or macro objects.
//
//     for (const std::string& option : ZSplitOptions("Size=800 600&Camera=Top"))
//         if (const char* name = ZFindOptionValue(option, "Camera=")) ...
#pragma once

#include <string>
#include <string_view>
#include <vector>

class CZObject;
class CZWorld;

// Splits at "&", without changing the parts. An empty text has none.
std::vector<std::string> ZSplitOptions(std::string_view text);
// Splits at blanks.
std::vector<std::string> ZSplitWords(std::string_view text);

// The part of an option after the key, which is compared ignoring case; null if the option has another key.
// The result points into the option's text.
const char* ZFindOptionValue(const char* option, const char* key);
inline const char* ZFindOptionValue(const std::string& option, const char* key) {
    return ZFindOptionValue(option.c_str(), key);
}

// The longest side of a picture that a page can request, in pixels.
constexpr int kZLargestPictureSide = 8192;
constexpr bool ZIsPictureSide(int length) {
    return length >= 1 && length <= kZLargestPictureSide;
}

// Macro objects given by their MOIDs, separated by blanks: "3 5 8".
struct CZMacroObjectList {
    std::vector<CZObject*> objects;  // the existing ones, in order
    bool hasInvalid = false;         // an entry isn't a number, or no macro object has it

    bool IsEmpty() const { return objects.empty() && !hasInvalid; }
};
// Without a world, all entries are invalid.
CZMacroObjectList ZReadMacroObjects(std::string_view text, const CZWorld* world);

// The macro object whose number begins the text; null when there is none.
CZObject* ZReadMacroObject(const char* text, const CZWorld* world);
