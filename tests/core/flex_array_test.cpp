/*
 * Exercises the growable arrays: capacity, insertion, removal, moving, searching, sorting and
 * alignment. Most tests fill an array, change it and compare a copy of its elements with a literal
 * vector. The sort is also run with subclasses that override CompareElements, once to count the
 * comparisons and once to give answers that contradict each other.
 */
#include "core/flex_array.h"

#include <algorithm>
#include <cmath>
#include <gtest/gtest.h>
#include <random>
#include <vector>

namespace {

std::vector<int> Elements(const CZLongFArray& array) {
    return {array.begin(), array.end()};
}

template <class TArray>
void Fill(TArray* array, std::initializer_list<int> values) {
    for (int value : values) array->Add(value);
}

}  // namespace

TEST(FlexArray, GrowsToExactlyTheSizeAskedFor) {
    CZLongFArray array;
    // The count comes first and the index second, so this puts three elements at index 0, and the
    // next Add lands at index 3.
    array.InsertAt(3, 0);
    EXPECT_EQ(array.GetCapacity(), 3);
    int index = -1;
    array.Add(7, &index);
    EXPECT_EQ(array.GetCapacity(), 4);
    EXPECT_EQ(index, 3);

    // An index of 5 is beyond the four elements, -1 is before them, and a count of 0 adds nothing,
    // so all three calls leave the array as it is.
    array.InsertAt(1, 5);
    array.InsertAt(1, -1);
    array.InsertAt(0, 0);
    EXPECT_EQ(array.GetCount(), 4);

    // Reserve asks for room beyond what is there: 4 + 2 = 6. Neither removal below gives that room
    // back, and RemoveAt on the empty array does nothing.
    array.Reserve(2);
    EXPECT_EQ(array.GetCapacity(), 6);
    array.RemoveAll();
    array.RemoveAt(0);
    EXPECT_EQ(array.GetCount(), 0);
    EXPECT_EQ(array.GetCapacity(), 6);
}

TEST(FlexArray, MovesElements) {
    CZLongFArray array;
    Fill(&array, {0, 1, 2, 3, 4});
    // The second argument is the index where the element ends up, counted after it was taken out:
    // the 1 goes to index 3, behind the 3.
    array.MoveElement(1, 3);
    EXPECT_EQ(Elements(array), (std::vector{0, 2, 3, 1, 4}));
    array.MoveElement(4, 0);
    EXPECT_EQ(Elements(array), (std::vector{4, 0, 2, 3, 1}));
    array.InsertOneAt(2);
    array[2] = 9;
    array.RemoveAt(0);
    EXPECT_EQ(Elements(array), (std::vector{0, 9, 2, 3, 1}));
    array.Add(array[0]);  // the argument is an element of the block that moves
    EXPECT_EQ(array[5], 0);
}

TEST(FlexArray, InsertsInOrder) {
    CZLongFArray array;
    Fill(&array, {1, 5, 9});
    int index = 0;
    // With true, a value that is already present is refused and the index becomes -1. With false,
    // the new 5 goes behind its equal, at index 2.
    array.InsertSortedLong(5, true, &index);
    EXPECT_EQ(index, -1);
    EXPECT_EQ(array.GetCount(), 3);
    array.InsertSortedLong(5, false, &index);
    EXPECT_EQ(index, 2);
    EXPECT_EQ(Elements(array), (std::vector{1, 5, 5, 9}));
}

TEST(FlexArray, NeverFindsNaN) {
    CZFloatFArray array;
    array.Add(NAN);
    array.Add(1);
    // NaN compares unequal even to itself, so a search by equality can't find it.
    EXPECT_EQ(array.IndexOfFloat(NAN), -1);
    EXPECT_EQ(array.IndexOfFloat(1), 1);
}

TEST(FlexArray, SortsEveryOrder) {
    std::mt19937 random(1);
    // Few distinct values make long runs of equal elements. With 1, every element is -50.
    for (int distinct : {1, 2, 3, 100000}) {
        for (int count : {0, 1, 2, 3, 5, 1000}) {
            CZLongFArray array;
            for (int i = 0; i < count; ++i) array.Add(int(random() % unsigned(distinct)) - 50);
            std::vector<int> expected = Elements(array);
            std::sort(expected.begin(), expected.end());
            array.Sort();
            EXPECT_EQ(Elements(array), expected);
        }
    }

    // Sorting a range leaves the other elements in place.
    CZLongFArray array;
    Fill(&array, {9, 3, 1, 2, 0});
    // Both bounds are included: 3, 1, 2 at the indexes 1 to 3 are sorted, and the 9 and the 0
    // around them stay.
    array.Sort(1, 3);
    EXPECT_EQ(Elements(array), (std::vector{9, 1, 2, 3, 0}));
}

// The distances of transparent objects in a ring rise and fall like this, and are sorted in every frame.
TEST(FlexArray, SortsWhatRisesAndFallsWithFewComparisons) {
    struct Counting : CZLongFArray {
        mutable int64_t comparisons = 0;
        int CompareElements(const int* a, const int* b) const override {
            ++comparisons;
            return (*a > *b) - (*a < *b);
        }
    };
    constexpr int kCount = 10000;
    for (const int period : {kCount, kCount / 3, 100}) {
        for (const int sign : {1, -1}) {
            Counting array;
            // With a period of 100 the values fall from 50 to 0 and rise to 49, over and over. A
            // sign of -1 turns the valleys into peaks.
            for (int i = 0; i < kCount; ++i) array.Add(sign * std::abs(i % period - period / 2));
            array.Sort();
            EXPECT_TRUE(std::is_sorted(array.begin(), array.end()));
            // 10000 * log2(10000) is about 133000, so the limit of 250000 leaves less than twice
            // that, while a quadratic sort would need millions.
            EXPECT_LT(array.comparisons, 25 * kCount) << period;
        }
    }
}

// An inconsistent comparison must neither hang the sort nor lose an element.
TEST(FlexArray, SortSurvivesElementsWithoutAnOrder) {
    struct Unordered : CZLongFArray {
        int answer;
        int CompareElements(const int*, const int*) const override { return answer; }
    };
    for (int answer : {-1, 0, 1}) {
        Unordered array;
        array.answer = answer;
        for (int i = 0; i < 100; ++i) array.Add(i);
        array.Sort();
        // The order after the inconsistent sort is arbitrary. Sorting again by value shows whether
        // 0 to 99 are all still there, each once.
        std::sort(array.begin(), array.end());
        for (int i = 0; i < 100; ++i) EXPECT_EQ(array[i], i);
    }
}

TEST(FlexArray, AlignsItsBlocks) {
    const CZAlignment alignment(64);
    CZFlexArray<float> array(&alignment);
    for (int i = 0; i < 100; ++i) {
        array.Add(float(i));
        // Checked after each Add, because growing can move the elements to another block.
        ASSERT_EQ(reinterpret_cast<uintptr_t>(array.GetData()) % 64, 0u);
    }
    for (int i = 0; i < 100; ++i) EXPECT_EQ(array[i], float(i));
}

TEST(PtrArray, KeepsExactlyItsElements) {
    CZPtrArray<int> array;
    for (int i : {1, 2, 3}) array.Add(i);
    array.InsertAt(2, 0);
    array[0] = array[1] = 0;
    EXPECT_EQ(std::vector<int>(array.begin(), array.end()), (std::vector{0, 0, 1, 2, 3}));
    // The second call finds only four elements, so index 4 is past the end and nothing is removed.
    array.RemoveAt(4);
    array.RemoveAt(4);
    EXPECT_EQ(array.GetCount(), 4);
    EXPECT_EQ(array.IndexOfLong(2), 3);
}
