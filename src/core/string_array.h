// A growable array of strings that it owns, for name lists and the pieces of a split text.
#pragma once

#include "core/flex_array.h"

class CZString;

class CZStringPtrFArray : public CZFlexArray<CZString*> {
public:
    CZStringPtrFArray() = default;
    ~CZStringPtrFArray() override { DeleteAll(); }

    // Deletes every string and returns how many there were.
    int DeleteAll();

    // Replaces the strings by the pieces of a text. A negative maximum means no limit; otherwise the text
    // after the last piece is dropped. Returns the number of pieces.
    int Split(const char* text, const char* separator, int maxPieces = -1);
    void Join(const char* separator, CZString* text) const;

    // Compares the texts byte by byte.
    int CompareElements(CZString* const* a, CZString* const* b) const override;
};
