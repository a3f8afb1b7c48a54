/*
 * Checks that an empty Rect changes no union, and that sides count for containment but not for
 * overlap.
 */
#include "foundation/rect.h"

#include <gtest/gtest.h>

TEST(Rect, EmptyIsNeutralAndStaysEmpty) {
    Rect empty, box{0, 100, 0, 50}, out;
    box.unionWith(empty, &out);
    EXPECT_EQ(out, box);
    empty.offset(5, 5);
    empty.outset(10);
    EXPECT_EQ(empty, Rect());
    box.intersect(empty, &box);
    EXPECT_TRUE(box.isEmpty());
}

TEST(Rect, OverlapAndContainmentAtTheSides) {
    Rect box{0, 100, 0, 50}, beside{100, 200, 0, 50};
    EXPECT_FALSE(box.intersects(beside));
    EXPECT_TRUE(box.containsPoint({100, 50}));
    // Taking 26 from both ends of a height of 50 makes them cross.
    box.inset(26);
    EXPECT_TRUE(box.isEmpty());
}
