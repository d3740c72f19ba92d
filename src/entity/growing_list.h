// What entities do with the lists of those that are linked to them.
#pragma once

#include <algorithm>
#include <type_traits>
#include <vector>

#include "core/flex_array.h"

// Puts a value at an index; nothing when the list doesn't reach that far.
template <class T>
void ZInsert(CZFlexArray<T>* list, const T& value, int index) {
    if (index < 0 || index > list->GetCount()) return;
    list->InsertOneAt(index);
    (*list)[index] = value;
}

// The last index of a value: what came last tends to go first. -1 when it isn't there.
template <class T, class TValue>
int ZFindFromEnd(const CZFlexArray<T>& list, const TValue& value) {
    int index = list.GetCount() - 1;
    while (index >= 0 && list[index] != value) index--;
    return index;
}

// Takes out the value that came last; nothing when it isn't there.
template <class T>
void ZEraseFromEnd(std::vector<T>* list, const std::type_identity_t<T>& value) {
    const auto found = std::find(list->rbegin(), list->rend(), value);
    if (found != list->rend()) list->erase(std::next(found).base());
}

// Appends a value that isn't listed yet; the index of one that is stands in for its new one.
template <class T>
void ZAppendOnce(CZFlexArray<T>* list, const T& value, int* index = nullptr) {
    const int present = ZFindFromEnd(*list, value);
    if (present < 0)
        list->Append(value, index);
    else if (index)
        *index = present;
}

// Calls a function for each element, the last one first. The function may take elements out.
template <class T, class TFunction>
void ZForEachFromEnd(const CZFlexArray<T>& list, const TFunction& function) {
    for (int i = list.GetCount() - 1; i >= 0; i--)
        if (i < list.GetCount()) function(list[i]);
}
