// Argument texts of the page's commands: options joined by "&", lists of words and of macro objects.
//
//     for (const std::string& option : ZSplitOptions("Size=800 600&Camera=Top"))
//         if (const char* name = ZFindOptionValue(option, "Camera=")) ...
#pragma once

#include <string>
#include <string_view>
#include <vector>

class CZObject;
class CZWorld;

// The pieces between the "&", as they stand. An empty text has none.
std::vector<std::string> ZSplitOptions(std::string_view text);
// What stands between blanks.
std::vector<std::string> ZSplitWords(std::string_view text);

// What follows the key, which is compared without regard to case; null when the option has another one.
// The answer stands in the option's own text.
const char* ZFindOptionValue(const char* option, const char* key);
inline const char* ZFindOptionValue(const std::string& option, const char* key) {
    return ZFindOptionValue(option.c_str(), key);
}

// How many pixels long a side of a picture can be that a page asks for.
constexpr int kZLargestPictureSide = 8192;
constexpr bool ZIsPictureSide(int length) {
    return length >= 1 && length <= kZLargestPictureSide;
}

// Macro objects by their MOIDs, with blanks between them: "3 5 8".
struct CZMacroObjectList {
    std::vector<CZObject*> objects;  // those that exist, in order
    bool hasInvalid = false;         // an entry is no number, or no macro object has it

    bool IsEmpty() const { return objects.empty() && !hasInvalid; }
};
// Without a world every entry is invalid.
CZMacroObjectList ZReadMacroObjects(std::string_view text, const CZWorld* world);

// The macro object of the number at the start of a text; null when there is none.
CZObject* ZReadMacroObject(const char* text, const CZWorld* world);
