/*
 * Checks rectangles with a corner, width and height: their conversion to window rows, which count
 * from the other end of the given height, the pixels they contain, and how they combine.
 */
#include "core/rect.h"

#include <gtest/gtest.h>
#include <tuple>

namespace {

std::tuple<int, int, int, int> Fields(const CZRect& r) {
    return {r.x, r.y, r.width, r.height};
}
std::tuple<int, int, int, int> Fields(const RECT& r) {
    return {r.left, r.top, r.right, r.bottom};
}

}  // namespace

TEST(Rect, ConvertsToWindowRowsAndBack) {
    const CZRect rect(10, 20, 100, 50);
    // The rows are 600 - (20 + 50) = 530 and 600 - 20 = 580.
    EXPECT_EQ(Fields(rect.ToWindowRect(600)), std::tuple(10, 530, 110, 580));
    CZRect back;
    back.SetFromWindowRect(600, {10, 530, 110, 580});
    EXPECT_EQ(Fields(back), Fields(rect));
    back.SetFrom16BitWindowRect(600, rect.To16BitWindowRect(600));
    EXPECT_EQ(Fields(back), Fields(rect));
    back.SetFrom16BitCorners(rect.To16BitCorners());
    EXPECT_EQ(Fields(back), Fields(rect));
    back.SetFromWindowRect(600, {10, 10, 5, 20});
    EXPECT_EQ(back.width, 0);

    // The row is computed from the original height, which is clamped afterwards.
    back.SetFlippedClamped(100, {1, 10, -5, -20});
    EXPECT_EQ(Fields(back), std::tuple(1, 110, 0, 0));
}

TEST(Rect, ContainsItsPixels) {
    const CZRect rect(0, 0, 10, 10), backwards(10, 0, -5, 1), empty(3, 3, 0, 5);
    EXPECT_TRUE(rect.Contains(9, 9));
    EXPECT_FALSE(rect.Contains(10, 0) || rect.Contains(0, -1) || empty.Contains(3, 3));
    // The last column is x + width - 1, which is 9 for the first rectangle and 10 - 5 - 1 = 4
    // here, with both ends included. A width of 0 contains nothing.
    for (int x = 2; x < 13; x++) EXPECT_EQ(backwards.Contains(x, 0), x >= 4 && x <= 10) << x;
}

TEST(Rect, UnionsAndIntersections) {
    CZRect r;
    // The empty rectangle adds nothing. If its corner counted, the union would start at (0, 0).
    r.Union({0, 0, 0, 5}, {3, 3, 2, 2});
    EXPECT_EQ(Fields(r), std::tuple(3, 3, 2, 2));
    r.Union({0, 0, 2, 2}, {5, 5, 1, 1});
    EXPECT_EQ(Fields(r), std::tuple(0, 0, 6, 6));
    r.Intersect({0, 0, 4, 4}, {2, 1, 10, 2});
    EXPECT_EQ(Fields(r), std::tuple(2, 1, 2, 2));
    r.Intersect({0, 0, 4, 4}, {4, 0, 10, 10});
    EXPECT_TRUE(r.IsEmpty());
}
