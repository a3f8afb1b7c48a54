/*
 * Paints red up to x = 3.5 over white: pixel 3, half covered, mixes to 0x7F green and blue.
 */
#include <gtest/gtest.h>

#include "tests/raster/canvas.h"

TEST(Paint, PartlyCoveredPixels) {
    Canvas c(8, 8, 4);
    c.raster.setBackground(255, 255, 255);
    c.addRect(1, 1, 3.5, 2, c.solid(0xFFFF0000));
    c.raster.flush();
    EXPECT_EQ(c.at(0, 1), 0xFFFFFFFFu);
    EXPECT_EQ(c.at(1, 1), 0xFFFF0000u);
    EXPECT_EQ(c.at(3, 1), 0xFFFF7F7Fu);
}
