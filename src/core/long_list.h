// A long, ordered list from which elements can be removed one by one at little cost.
//
// Removing an element moves only the shorter side of the list. Finding one searches the list, until there
// have been enough searches to make numbering the elements worthwhile. Everyone can read the list as a plain
// array; only its owner changes it.
//
//     CZLongList<CZObjectPtrFArray> m_children;
//     m_children.RemoveAt(m_children.Find(child));
#pragma once

#include <algorithm>
#include <climits>
#include <cstring>
#include <memory>
#include <type_traits>
#include <unordered_map>

#include "core/flex_array.h"

template <class TArray>
class CZLongList : private TArray {
public:
    using Element = std::remove_cvref_t<decltype(std::declval<TArray&>()[0])>;

    CZLongList() = default;
    ~CZLongList() override { TakeFrontBack(); }

    const TArray& GetArray() const { return *this; }
    using TArray::begin;
    using TArray::end;
    using TArray::GetCount;
    const Element& operator[](int index) const { return TArray::GetAt(index); }

    // Makes room for exactly n more elements, whereas Append reserves extra space.
    void Reserve(int n) {
        if (n > TArray::GetCapacity() - GetCount()) TakeFrontBack();
        TArray::Reserve(n);
    }
    void Append(const Element& value, int* index = nullptr) {
        const Element added = value;
        if (GetCount() == TArray::GetCapacity()) {
            const bool hasMuchInFront = m_freeInFront > GetCount() / 2;
            Reserve(hasMuchInFront || GetCount() < 4 ? 1 : GetCount() / 2);
        }
        TArray::Add(added, index);
        if (m_numbers) Number(added, m_numbers->next++);
    }
    // Ignores an index that is negative or beyond the end.
    void Insert(const Element& value, int index) {
        if (index < 0 || index > GetCount()) return;
        if (index == GetCount()) return Append(value);
        const Element added = value;
        if (GetCount() == TArray::GetCapacity()) Reserve(GetCount() < 4 ? 1 : GetCount() / 2);
        TArray::InsertOneAt(index);
        TArray::SetAt(index, added);
        Forget();
    }
    void SetAt(int index, const Element& value) {
        if (index < 0 || index >= GetCount()) return;
        TArray::SetAt(index, value);
        Forget();
    }

    // Ignores indices out of range.
    void RemoveAt(int index) {
        if (index < 0 || index >= GetCount()) return;
        if (m_numbers) m_numbers->of.erase((*this)[index]);
        if (index < GetCount() / 2) {
            memmove(static_cast<void*>(TArray::GetData() + 1), TArray::GetData(),
                    sizeof(Element) * size_t(index));
            TArray::MoveFront(1);
            m_freeInFront++;
            index = GetCount() - 1;
        }
        TArray::RemoveAt(index);
        if (GetCount() == 0) RemoveAll();
    }
    void RemoveAll() {
        TArray::RemoveAll();
        TakeFrontBack();
        Forget();
    }

    // The last index of a value, -1 when it isn't there.
    int Find(const Element& value) const {
        if (m_numbers) return FindByNumber(value);
        int index = GetCount() - 1;
        while (index >= 0 && (*this)[index] != value) index--;

        // Numbering costs about as much as searching the whole list this many times.
        constexpr int kWalks = 64;
        const int steps = GetCount() - index;
        m_steps = steps < INT_MAX - m_steps ? m_steps + steps : INT_MAX;
        if (m_steps / kWalks > GetCount() && GetCount() > kWalks) NumberAll();
        return index;
    }

private:
    // Ascending in the order of the list.
    struct Numbers {
        std::unordered_map<Element, int64_t> of;
        int64_t next = 0;
    };

    void Forget() const {
        m_numbers.reset();
        m_steps = 0;
    }

    void NumberAll() const {
        m_numbers = std::make_unique<Numbers>();
        m_numbers->of.reserve(size_t(GetCount()));
        for (const Element& element : GetArray())
            if (m_numbers) Number(element, m_numbers->next++);
    }

    // Elements that occur twice have no unique number, so the list then stays without numbers.
    void Number(const Element& element, int64_t number) const {
        if (!m_numbers->of.emplace(element, number).second) Forget();
    }

    int FindByNumber(const Element& value) const {
        const auto& numbers = m_numbers->of;
        const auto found = numbers.find(value);
        if (found == numbers.end()) return -1;
        const auto place = std::lower_bound(begin(), end(), found->second,
                                            [&numbers](const Element& element, int64_t number) {
                                                return numbers.find(element)->second < number;
                                            });
        return int(place - begin());
    }

    // Restores the free slots at the front. The base class needs them before it reallocates or frees the
    // block, which it finds by the first slot.
    void TakeFrontBack() {
        if (m_freeInFront == 0) return;
        Element* const first = TArray::GetData();
        TArray::MoveFront(-m_freeInFront);
        memmove(static_cast<void*>(TArray::GetData()), first, sizeof(Element) * size_t(GetCount()));
        m_freeInFront = 0;
    }

    int m_freeInFront = 0;
    mutable int m_steps = 0;
    mutable std::unique_ptr<Numbers> m_numbers;
};
