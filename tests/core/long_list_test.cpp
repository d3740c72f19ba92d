/*
 * Compares a list that can look up the index of an element with a plain vector that gets the same
 * changes. Find must keep giving the right index while elements are appended, inserted and removed
 * at both ends and in between. A second test settles which index Find gives for equal elements.
 */
#include "core/long_list.h"

#include <gtest/gtest.h>
#include <random>
#include <vector>

namespace {
using List = CZLongList<CZLongFArray>;

std::vector<int> Elements(const List& list) {
    return {list.GetArray().begin(), list.GetArray().end()};
}
}  // namespace

// Random insertions and removals must give the same order as in a plain vector.
TEST(LongList, KeepsItsOrder) {
    std::mt19937 random(1);
    // Out of four steps, on average one or three ask for a removal. With 1 the list grows to many
    // thousands of elements; with 3 it stays close to 500, as removals only start above that.
    for (const int removals : {1, 3}) {
        List list;
        std::vector<int> expected;
        for (int step = 0; step < 40000; ++step) {
            const int count = int(expected.size()), place = count ? int(random() % unsigned(count)) : 0;
            const bool removes = count > 0 && int(random() % 4) < removals;
            if (removes && count > 500) {
                // Two of three removed elements are the first or the last one.
                const int index = step % 3 == 0 ? 0 : step % 3 == 1 ? count - 1 : place;
                ASSERT_EQ(list.Find(expected[index]), index);
                list.RemoveAt(index);
                expected.erase(expected.begin() + index);
            } else if (step % 1000 == 0) {
                // The step number serves as the element, so all elements differ and Find has just
                // one right answer.
                list.Insert(step, place);
                expected.insert(expected.begin() + place, step);
            } else {
                list.Append(step);
                expected.push_back(step);
            }
        }
        EXPECT_EQ(Elements(list), expected);
        EXPECT_EQ(list.Find(-1), -1);
        while (!expected.empty()) {
            const int index = int(expected.size()) / 3;
            ASSERT_EQ(list.Find(expected[index]), index);
            list.RemoveAt(index);
            expected.erase(expected.begin() + index);
        }
        EXPECT_EQ(list.GetCount(), 0);
        list.Append(7);
        EXPECT_EQ(Elements(list), std::vector{7});
    }
}

TEST(LongList, FindsTheLastOfEqualElements) {
    List list;
    for (int i = 0; i < 2000; ++i) list.Append(i % 1000);
    // Asking again and again must not change the answer. The value 5 is at the indexes 5 and 1005,
    // and the later one counts.
    for (int round = 0; round < 300; ++round) ASSERT_EQ(list.Find(5), 1005);
    list.RemoveAt(1005);
    EXPECT_EQ(list.Find(5), 5);
    // Replacing an element must make the old value unfindable and the new one findable at the same
    // index.
    list.SetAt(5, -5);
    EXPECT_EQ(list.Find(5), -1);
    EXPECT_EQ(list.Find(-5), 5);
}
