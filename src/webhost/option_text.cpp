#include "webhost/option_text.h"

#include "core/engine_string.h"
#include "core/number_text.h"
#include "scene/world.h"

#include <cstring>

std::vector<std::string> ZSplitOptions(const char* text) {
    std::vector<std::string> options;
    if (!*text) return options;
    while (const char* end = strchr(text, '&')) {
        options.emplace_back(text, end);
        text = end + 1;
    }
    options.emplace_back(text);
    return options;
}

const char* ZFindOptionValue(const char* option, const char* key) {
    const int length = ZStrLen(key);
    return ZStrNICmp(option, key, length) == 0 ? option + length : nullptr;
}

CZObject* ZReadMacroObject(const char* text, const CZWorld* world) {
    int moid = -1;
    return world && ZScanLongs(text, &moid, 1) == 1 ? world->GetMacroObject(moid) : nullptr;
}

CZMacroObjectList ZReadMacroObjects(const char* text, const CZWorld* world) {
    CZMacroObjectList list;
    for (;;) {
        while (ZIsSpace(*text)) ++text;
        if (!*text) return list;
        if (CZObject* object = ZReadMacroObject(text, world))
            list.objects.push_back(object);
        else
            list.hasInvalid = true;
        while (*text && !ZIsSpace(*text)) ++text;
    }
}
