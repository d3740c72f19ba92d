/*
 * Decides whether a text may serve as the address of scene media: it is trimmed, checked for
 * length and characters, split at its scheme, and its extension is looked up in the list for the
 * kind.
 */
#include "entity/media_url.h"

#include <cstring>

#include "core/engine_string.h"
#include "core/paths.h"
#include "core/string_array.h"

namespace {

constexpr int kLongestAddress = 8192;

const char* Extensions(int kind) {
    switch (kind) {
        case kZMediaSceneStream:
            return ".tks|";
        case kZMediaImage:
            return ".jpg|.jpeg|.png|.gif|.bmp|.tif|.tiff|";
        case kZMediaMovie:
            return ".mov|.avi|.mpg|.mpeg|.gif|.swf|.mp4|.mng|.rm|.wmv|";
        case kZMediaSound:
            return ".mp3|.wav|.mid|.midi|.wma|.aif|.aiff|.aac|.ra|.iff|.mpa|";
        default:
            return "";
    }
}

}  // namespace

bool ZIsValidMediaUrl(const char* text, int kind) {
    CZString address(text);
    const int length = address.Trim();
    if (length < 1 || length > kLongestAddress) return false;
    for (int i = 0; i < length; ++i)
        if (address.CharAt(i) < 32 || address.CharAt(i) > 126) return false;

    // A path, or a scheme and a path.
    CZStringPtrFArray pieces;
    // A second "://" anywhere, even in a query, gives three pieces and is refused.
    if (pieces.Split(address.c_str(), "://") > 2) return false;
    if (pieces.GetCount() == 2) {
        const CZString& scheme = *pieces[0];
        if (!scheme.EqualsText("file") && !scheme.EqualsText("http") && !scheme.EqualsText("https"))
            return false;
    }

    CZString extension(CZString(pieces[pieces.GetCount() - 1]->GetFileName()).GetExtension());
    if (extension.GetLength() < 2) return false;
    extension.ToLower();
    // The bar closes the entry, so that "mp" isn't found in ".mp3|". A kind without a list matches
    // nothing.
    extension.AddChar('|');
    return strstr(Extensions(kind), extension.c_str()) != nullptr;
}
