#include "core/string_array.h"

#include <cstring>

#include "core/engine_string.h"

int CZStringPtrFArray::DeleteAll() {
    const int count = GetCount();
    for (CZString* text : *this) delete text;
    RemoveAll();
    return count;
}

int CZStringPtrFArray::Split(const char* text, const char* separator, int maxPieces) {
    // The text may be part of one of the strings that are being replaced.
    CZStringPtrFArray old;
    Swap(&old);
    if (!text || maxPieces == 0) return 0;
    if (!separator || !*separator) {
        Add(new CZString(text));
        return 1;
    }

    const int separatorLength = ZStrLen(separator);
    const auto belowLimit = [&] { return maxPieces < 0 || GetCount() < maxPieces; };
    while (belowLimit()) {
        const char* found = strstr(text, separator);
        if (!found) {
            Add(new CZString(text));
            break;
        }
        Add(new CZString(text, int(found - text)));
        text = found + separatorLength;
    }
    return GetCount();
}

void CZStringPtrFArray::Join(const char* separator, CZString* text) const {
    text->Clear();
    for (int i = 0; i < GetCount(); ++i) {
        if (i) text->Append(separator);
        text->AppendString(*GetAt(i));
    }
}

int CZStringPtrFArray::CompareElements(CZString* const* a, CZString* const* b) const {
    return ZCompareStrings((*a)->c_str(), (*b)->c_str());
}
