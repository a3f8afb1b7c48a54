#include "foundation/geometry/rect.h"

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
    box.inset(26);
    EXPECT_TRUE(box.isEmpty());

    Rect vast{INT32_MIN, INT32_MAX, 0, 10};
    vast.outset(100);
    vast.offset(-100, 0);
    EXPECT_EQ(vast.width(), INT32_MAX);
    EXPECT_TRUE(vast.containsPoint({0, -100}));
}

TEST(Rect, LiesBetweenTwoOthers) {
    Rect start{0, 10, 0, 20}, end{100, 210, -100, 20}, between;
    Rect::interpolate(start, end, 0x4000, &between);
    EXPECT_EQ(between, (Rect{25, 60, -25, 20}));
    Rect::interpolate(Rect(), end, 0x4000, &between);
    EXPECT_EQ(between, end);
}

TEST(Rect, NearlyEqual) {
    const Rect box{0, 100, 0, 50}, close{2, 98, -2, 50};
    EXPECT_TRUE(Rect::nearlyEqualRaw(&box.xmin, &close.xmin, 2, 4));
    EXPECT_FALSE(Rect::nearlyEqualRaw(&box.xmin, &close.xmin, 1, 4));
    EXPECT_TRUE(Rect::nearlyEqualRaw(&box.ymax, &close.ymax, 0, 1));
}
