/*
 * Cuts a command's text into options and words, and looks up the macro objects that words name.
 * The parts are copies, so they outlive the text given. Values found by key aren't: they last only
 * as long as their option.
 */
#include "webhost/option_text.h"

#include <algorithm>

#include "core/engine_string.h"
#include "core/number_text.h"
#include "scene/world.h"

std::vector<std::string> ZSplitOptions(std::string_view text) {
    std::vector<std::string> options;
    if (text.empty()) return options;
    size_t start = 0;
    for (size_t end; (end = text.find('&', start)) != std::string_view::npos; start = end + 1)
        options.emplace_back(text.substr(start, end - start));
    // The rest after the last "&" is an option too, even if it is empty: "a&&b&" gives "a", "",
    // "b" and "".
    options.emplace_back(text.substr(start));
    return options;
}

std::vector<std::string> ZSplitWords(std::string_view text) {
    std::vector<std::string> words;
    for (auto start = text.begin(); start != text.end();) {
        const auto end = std::find_if(start, text.end(), ZIsSpace);
        if (end != start) words.emplace_back(start, end);
        start = std::find_if_not(end, text.end(), ZIsSpace);
    }
    return words;
}

const char* ZFindOptionValue(const char* option, const char* key) {
    const int length = ZStrLen(key);
    return ZStrNICmp(option, key, length) == 0 ? option + length : nullptr;
}

// The number must have been read before it is used, so text without one never reaches the world.
CZObject* ZReadMacroObject(const char* text, const CZWorld* world) {
    int moid = -1;
    return world && ZScanLongs(text, &moid, 1) == 1 ? world->GetMacroObject(moid) : nullptr;
}

CZMacroObjectList ZReadMacroObjects(std::string_view text, const CZWorld* world) {
    CZMacroObjectList list;
    for (const std::string& word : ZSplitWords(text)) {
        if (CZObject* object = ZReadMacroObject(word.c_str(), world))
            list.objects.push_back(object);
        else
            list.hasInvalid = true;
    }
    return list;
}
