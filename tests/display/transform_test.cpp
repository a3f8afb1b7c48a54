// The matrix of an object, what scripts see of it, and how large objects are.
#include "tests/display/drawing/picture_test.h"

namespace {

class TransformTest : public PictureTest {
  protected:
    void play(int version) {
        show("#movie " + std::to_string(version) + R"( 80x60 12
#box box 20 10 FF0000
#shape star
line 4 0000FF
M 0 0 L 20 0 20 20 0 20 Z
#end
#clip clip
#place box - 1 0 0
#end
#place clip - 1 10 10
#place star - 2 40 10
)");
    }
    DisplayObject& clip() { return *player->child(1); }
    static Matrix matrix(double a, double b, double c, double d) {
        Matrix m;
        m.set(a, b, c, d, 0, 0, true);
        return m;
    }
};

TEST_F(TransformTest, theMatrixTellsScalesAndAngles) {
    const struct {
        double a, b, c, d, xScale, yScale, rotation;
    } cases[] = {
        {1, 0, 0, 1, 100, 100, 0},   {2, 0, 0, 1, 200, 100, 0},     {1, 0, 0, 3, 100, 300, 0},
        {-1, 0, 0, 1, -100, 100, 0}, {-1, 0, 0, -1, 100, 100, 180}, {0, 1, 1, 0, 100, -100, 90},
        {0, 2, -3, 0, 200, 300, 90},
    };
    play(9);
    // Scales are the lengths of the two axes in percent: 0, 2 and -3, 0 give 200 and 300, turned
    // by 90. A mirrored matrix gets one negative scale; if both axes are reversed it is a turn by
    // 180 instead.
    for (const auto& c : cases) {
        clip().setMatrix(matrix(c.a, c.b, c.c, c.d));
        EXPECT_DOUBLE_EQ(clip().xScale, c.xScale) << c.a << c.b << c.c << c.d;
        EXPECT_DOUBLE_EQ(clip().yScale, c.yScale) << c.a << c.b << c.c << c.d;
        EXPECT_DOUBLE_EQ(clip().rotation, c.rotation) << c.a << c.b << c.c << c.d;
    }
    // Older movies keep what their scripts have set.
    play(8);
    clip().setMatrix(matrix(2, 0, 0, 2));
    EXPECT_DOUBLE_EQ(clip().xScale, 100);
}

TEST_F(TransformTest, sizesCountTheRectangleAround) {
    for (int version : {6, 8}) {
        play(version);
        Rect bounds;
        // Sizes come in pixels and are compared in twentieths, with a tenth of a pixel to spare.
        auto expectSize = [&](int32_t width, int32_t height) {
            clip().boundsInParent(&bounds, false, false);
            EXPECT_NEAR(bounds.width(), width * 20, 2) << version;
            EXPECT_NEAR(bounds.height(), height * 20, 2) << version;
        };
        clip().setTransformProperty(DisplayObject::kWidth, 40);
        expectSize(40, 10);
        // The scale of 200 stays with the clip's own axis, so after the turn it stretches the
        // height: 10 by 40.
        clip().setTransformProperty(DisplayObject::kRotation, 90);
        expectSize(10, 40);
        clip().setTransformProperty(DisplayObject::kXScale, 100);
        expectSize(10, 20);
        // Not a number counts as a scale of 0. The turned box loses its width, and setting the
        // height further down must still find a way back from there.
        clip().setTransformProperty(DisplayObject::kYScale, makeNaN());
        expectSize(0, 20);
        clip().setTransformProperty(DisplayObject::kRotation, 0);
        clip().setTransformProperty(DisplayObject::kHeight, 30);
        expectSize(20, 30);
    }
}

TEST_F(TransformTest, boundsKnowStrokesAndTheWindow) {
    play(8);
    DisplayObject& star = *player->child(2);
    Rect bounds;
    star.boundsInParent(&bounds, false, false);
    // The line reaches 2 pixels beyond the square on each side: 800 - 40 = 760 and 1200 + 40 =
    // 1240.
    EXPECT_EQ(bounds, (Rect{760, 1240, 160, 640}));
    player->resize(160, 120);
    paint();
    star.boundsInParent(&bounds, true, false);  // sub-pixels
    // The window doubles the stage and each pixel has four parts: 38 * 2 * 4 = 304. The bounds of
    // the root are in whole pixels and start with the clip at 10 * 2 = 20.
    EXPECT_EQ(bounds, (Rect{304, 496, 64, 256}));
    player->rootMovie->displayObject->pixelBounds(&bounds);
    EXPECT_EQ(bounds, (Rect{20, 124, 16, 64}));

    Matrix toWindow, toRoot;
    clip().matrix.set(0, 1, -1, 0, 0, 0, true);
    clip().matrix.tx = 200;
    // With false the scale of the window is included, so 1 becomes 2 and 200 becomes 400. With
    // true the path ends at the root, and only the clip's own matrix remains.
    clip().concatenatedMatrix(&toWindow, false);
    clip().concatenatedMatrix(&toRoot, true);
    EXPECT_TRUE(toRoot.nearlyEqualFloat(clip().matrix, 1e-4));
    EXPECT_NEAR(toWindow.getB(), 2, 1e-4);
    EXPECT_EQ(toWindow.tx, 400);
}

}  // namespace
