// What lies under the mouse: by what is painted, not by rectangles.
#include "display/display_list.h"
#include "tests/display/drawing/picture_test.h"

namespace {

constexpr char kShapes[] = R"(#movie 8 80x60 12
#box red 20 20 FF0000
#box wide 40 20 00FF00
#shape ring
fill 0000FF
M 0 0 L 20 0 20 20 0 20 Z
M 5 5 L 15 5 15 15 5 15 Z
#end
#shape line
line 4 FF00FF
M 2 5 L 17 5 17 15 2 15 Z
#end
#clip boxes
#place red - 1
#place ring - 2 20 0
#end
#clip masked
#place ring - 1 clip=3
#place wide - 2
#end
#button button red wide red ring
#end
#button clipArea red red red boxes
#end
)";

class HitTestTest : public PictureTest {
  protected:
    // Ten pixels from point to point: the depth of the object in the root clip that is there, '.' for none.
    template <class Find>
    std::string map(Find find) {
        std::string text = "\n";
        for (int y = 5; y < 25; y += 5) {
            for (int x = 2; x < 80; x += 5) {
                DisplayObject* object = find({x, y});
                while (object && object->parent != player->rootMovie->displayObject) object = object->parent;
                text += object ? static_cast<char>('0' + object->depth) : '.';
            }
            text += '\n';
        }
        return text;
    }
    std::string shapes() {
        return map([&](Point p) { return player->displayList.objectUnderPoint(p); });
    }
    std::string targets() {
        return map([&](Point p) { return player->displayList.mouseTargetAt(p, false); });
    }
};

constexpr char kNothing[] = R"(
................
................
................
................
)";

struct HitCase {
    const char* name;
    const char* places;
    const char *shapes, *targets;
};
class Hits : public HitTestTest, public testing::WithParamInterface<HitCase> {};

// Both before the first picture and after it, with outlines that the picture has left.
TEST_P(Hits, FollowThePicture) {
    show(std::string(kShapes) + GetParam().places);
    for (int pass = 0; pass < 2; ++pass) {
        EXPECT_EQ(shapes(), GetParam().shapes);
        EXPECT_EQ(targets(), GetParam().targets);
        player->displayList.freeAllRenderCaches();
    }
    // What scripts have moved is found where it is now, painted or not.
    player->rootMovie->displayObject->matrix.ty = 40 * 20;
    player->rootMovie->displayObject->invalidate();
    EXPECT_EQ(shapes(), kNothing);
}

INSTANTIATE_TEST_SUITE_P(
    Display, Hits,
    testing::Values(
        HitCase{"holesAndLines", "#place ring - 1\n#place line - 2 40 0\n", R"(
1..1....2222....
1..1....2..2....
1111....2222....
................
)",
                kNothing},
        HitCase{"masks", "#place ring - 1 clip=3\n#place wide - 2\n#place wide - 4 40 0\n", R"(
2..2....44444444
2..2....44444444
2222....44444444
................
)",
                kNothing},
        // A mask that another one covers lies in that, with all that it covers itself.
        HitCase{"masksInMasks",
                "#place ring - 1 clip=3\n#place wide - 3 clip=5\n#place wide - 4\n#place red - 5 30 0\n"
                "#place wide - 6 40 0\n",
                R"(
4..4....66666666
4..4....66666666
4444....66666666
................
)",
                kNothing},
        HitCase{"buttons", "#place button - 1\n#place clipArea - 2 30 0\n", R"(
1111..2222......
1111..2222......
1111..2222......
................
)",
                R"(
1..1..22222..2..
1..1..22222..2..
1111..22222222..
................
)"},
        // All that is seen of a clip with handlers counts. What has none lets the mouse through.
        HitCase{"clips",
                "#place masked a 1\n#on press\n#end\n#place boxes b 2 40 0\n#on "
                "rollOver\n#end\n#place red - 3 50 0\n",
                R"(
1..1....223333.2
1..1....223333.2
1111....22333322
................
)",
                R"(
1..1....22222..2
1..1....22222..2
1111....22222222
................
)"}),
    [](const auto& info) { return info.param.name; });

}  // namespace
