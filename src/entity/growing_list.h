// Helpers for the lists of linked entities.
#pragma once

#include <algorithm>
#include <type_traits>
#include <vector>

#include "core/flex_array.h"

// Inserts a value at an index; does nothing beyond the end of the list.
template <class T>
void ZInsert(CZFlexArray<T>* list, const T& value, int index) {
    if (index < 0 || index > list->GetCount()) return;
    list->InsertOneAt(index);
    (*list)[index] = value;
}

// The last index of a value, -1 when not found. Recent links tend to be removed first.
template <class T, class TValue>
int ZFindFromEnd(const CZFlexArray<T>& list, const TValue& value) {
    int index = list.GetCount() - 1;
    while (index >= 0 && list[index] != value) index--;
    return index;
}

// Removes the last occurrence of a value, if there is any.
template <class T>
void ZEraseFromEnd(std::vector<T>* list, const std::type_identity_t<T>& value) {
    const auto found = std::find(list->rbegin(), list->rend(), value);
    if (found != list->rend()) list->erase(std::next(found).base());
}

// Appends a value unless it is already listed. index receives its place in either case.
template <class T>
void ZAppendOnce(CZFlexArray<T>* list, const T& value, int* index = nullptr) {
    const int present = ZFindFromEnd(*list, value);
    if (present < 0)
        list->Append(value, index);
    else if (index)
        *index = present;
}

// Calls a function for each element. The function may remove elements.
template <class T, class TFunction>
void ZForEach(const CZFlexArray<T>& list, const TFunction& function) {
    for (int i = 0; i < list.GetCount();) {
        const T element = list[i];
        function(element);
        if (i < list.GetCount() && list[i] == element) i++;
    }
}

// Calls a function for each element, in reverse order. The function may remove elements.
template <class T, class TFunction>
void ZForEachFromEnd(const CZFlexArray<T>& list, const TFunction& function) {
    for (int i = list.GetCount() - 1; i >= 0; i--)
        if (i < list.GetCount()) function(list[i]);
}
