// How objects come onto the stage, and what a timeline changes about them.
#include "player/core/playback.h"
#include "tests/display/display_test.h"

namespace {

class PlacementTest : public DisplayTest {};

TEST_F(PlacementTest, ChildrenStandInOrderOfDepthWithTheirNames) {
    player->show(R"(#movie 8 100x50 30
#box b 10 10 FF0000
#clip c
#place b - 1
#end
#place c - 9 20 0
#place b - 5 10 0
#place c ball 2
#place c - 7
)");
    // Numbers for unnamed clips follow the order of placing, not of depth: the clip on 9 came
    // first and is instance1, the one on 7 is instance2. The named ball uses up no number.
    EXPECT_EQ(tree(root()), "2 ball [1 c1], 5 c1 x10, 7 instance2 [1 c1], 9 instance1 x20 [1 c1]");
}

TEST_F(PlacementTest, ATakenDepthIsRefusedFromVersion6On) {
    for (int version : {5, 6}) {
        player->show(
            "#movie " + std::to_string(version) +
            " 100x50 30\n#box a 10 10 FF0000\n#box b 10 10 FF0000\n#place a - 3\n#tag 26 06 03 00 $b 00\n");
        // Version 5 lets both objects stand on depth 3, with the newer one first. The message
        // below comes in both versions, even where the object is let in.
        EXPECT_EQ(tree(root()), version == 5 ? "3 c2, 3 c1" : "3 c1") << version;
        EXPECT_EQ(player->taken(), "message 29 ");
    }
    EXPECT_EQ(place(root(), nullptr, 8), nullptr);
    EXPECT_EQ(player->taken(), "message 30 message 28 ");
    EXPECT_TRUE(player->playback.badContent);
}

TEST_F(PlacementTest, MovesChangeWhatTheyMay) {
    player->show(R"(#movie 8 100x50 30
#box a 10 10 FF0000
#box b 10 10 00FF00
#clip c
#end
#place a - 1
#place c c 2
#place c held 3
#place a - 4
)");
    // This makes the third child refuse the timeline's move below, so it keeps its place and the
    // call returns false.
    player->child(3)->flags |= DisplayObject::kScriptControlled;
    auto move = [&](int32_t depth, uint32_t flags, int id) {
        PlacementRecord record;
        record.depth = depth;
        record.flags = PlacementRecord::kMove | PlacementRecord::kMatrix | flags;
        record.character = player->rootMovie->dictionary.find(id);
        // 100 twentieths of a pixel are the x5 in the tree. The ratio is set in every record, but
        // only the first call passes kRatio.
        record.matrix.tx = 100;
        record.ratio = 7;
        return list().modifyPlacedObject(&root(), record);
    };
    constexpr uint32_t kCharacter = PlacementRecord::kCharacter;
    EXPECT_TRUE(move(1, kCharacter | PlacementRecord::kRatio, 2));
    EXPECT_TRUE(move(2, kCharacter, 2));  // a clip stays one
    EXPECT_FALSE(move(3, kCharacter, 3));
    // A shape does not turn into a clip either: the call succeeds and moves the object, yet it
    // stays c1. The next call fails because nothing stands on depth 5.
    EXPECT_TRUE(move(4, kCharacter, 3));
    EXPECT_FALSE(move(5, 0, 1));
    EXPECT_EQ(tree(root()), "1 c2 x5, 2 c x5, 3 held, 4 c1 x5");
    EXPECT_EQ(player->child(2)->character->kind, kSpriteKind);
    EXPECT_EQ(player->child(1)->ext->ratio, 7);
}

TEST_F(PlacementTest, ClipsThatHoldThemselvesEnd) {
    player->show(R"(#movie 8 100x50 30
#box b 10 10 FF0000
#clip a
#place b - 1
#tag 26 06 02 00 $a 00
#frame
#end
#place a - 1
)");
    EXPECT_EQ(tree(root()), "1 instance1 [1 c1]");

    // A script may build such a tree, one clip after the other.
    DisplayObject* clip = player->child(1);
    Character* character = clip->character;
    // Each new clip becomes the parent of the next, so the same character ends up nested in
    // itself, which the timeline above was not allowed to do.
    for (int i = 0; i < 3; ++i) ASSERT_TRUE(clip = place(*clip, character, 5, PlacementRecord::kByScript));
}

std::string nestedClips(int count) {
    std::string source = "#movie 8 100x50 30\n#box c0 10 10 FF0000\n";
    for (int i = 1; i <= count; ++i) {
        const std::string n = std::to_string(i);
        // Each clip holds the one before it, down to the box c0. With a count of 1000 the chain is
        // 1000 clips and the box, 1001 in all.
        source += "#clip c" + n + "\n#place c" + std::to_string(i - 1) + " - 1\n#end\n";
    }
    return source + "#place c" + std::to_string(count) + " - 1\n";
}

int depthOfTree(const DisplayObject& root) {
    int depth = 0;
    for (const DisplayObject* o = root.firstChild; o; o = o->firstChild) ++depth;
    return depth;
}

TEST_F(PlacementTest, DeepTreesComeAndGo) {
    player->show(nestedClips(1000));
    EXPECT_EQ(depthOfTree(root()), 1001);
    root().removeChildAtDepth(1);
    EXPECT_EQ(depthOfTree(root()), 0);

    // One that scripts build can be far deeper than the native stack allows.
    Character* character = player->rootMovie->dictionary.find(2);
    DisplayObject* inner = &root();
    const int depth = getenv("ZINDO_GC") ? 2000 : 200000;  // the stress modes take their time with each
    // Character 2 is the clip c1, which brings its own box on depth 1. Depth 0 comes before that,
    // so the chain of first children runs through the placed clips, and the box of the innermost
    // adds the one in depth + 1.
    for (int i = 0; i < depth; ++i) inner = place(*inner, character, 0);
    EXPECT_EQ(depthOfTree(root()), depth + 1);
    Rect bounds;
    // The result is not looked at; the call only has to return from this far down.
    inner->pixelBounds(&bounds);
    root().destroyChildren();
    EXPECT_FALSE(root().firstChild || inner->parent);
}

TEST_F(PlacementTest, ConstructorsRunBeforeTheNextScripts) {
    player->show(R"(#movie 8 100x50 30
#clip c
#end
Object.registerClass("c", function() { trace(this._name); });
#frame
#place c a 1
)");
    player->rootMovie->gotoFrame(1);
    // Going to the frame places the clip but leaves its constructor waiting until runActions. The
    // same holds below for a clip that a script places.
    EXPECT_EQ(traces.taken(), "");
    player->runActions(false);
    EXPECT_EQ(traces.taken(), "a ");
    place(root(), player->child(1)->character, 2, PlacementRecord::kByScript);
    EXPECT_EQ(traces.taken(), "");
    player->runActions(false);
    EXPECT_EQ(traces.taken(), "instance1 ");
}

TEST_F(PlacementTest, TheExtensionIsSharedUntilAPropertyIsSet) {
    player->show("#movie 8 100x50 30\n#box b 10 10 FF0000\n#place b - 1\n#place b - 2\n");
    DisplayObject &a = *player->child(1), &b = *player->child(2);
    EXPECT_EQ(a.ext, b.ext);
    a.setBlendMode(kBlendNormal);
    a.setTabIndex(-1);
    a.setColorTransform(ColorTransform());
    // Setting a property to the value it already has must not split the shared extension. Only the
    // blend mode below gives a its own, with defaults in the other fields.
    EXPECT_EQ(a.ext, b.ext);
    a.setBlendMode(kBlendMultiply);
    EXPECT_NE(a.ext, b.ext);
    EXPECT_EQ(b.ext->blendMode, kBlendNormal);
    EXPECT_EQ(a.ext->focusRect, -1);
    EXPECT_TRUE(a.ext->scale9Grid.isEmpty());
}

TEST_F(PlacementTest, MasksBelongToOneObject) {
    player->show(
        "#movie 8 100x50 30\n#box b 10 10 FF0000\n#place b - 1\n#place b - 2\n#place b - 3 clip=9\n");
    DisplayObject &a = *player->child(1), &b = *player->child(2), &mask = *player->child(3);
    auto masks = [](const DisplayObject& m, const DisplayObject& o) {
        // A mask and its object point at each other, and only the mask carries the flag.
        return m.ext->maskLink == &o && o.ext->maskLink == &m && m.hasFlag(DisplayObject::kIsMask) &&
               !o.hasFlag(DisplayObject::kIsMask);
    };
    EXPECT_FALSE(a.setMask(&a));
    EXPECT_TRUE(b.setMask(&mask));
    EXPECT_TRUE(masks(mask, b));
    // As a script's mask it gives up its clip=9 and no longer covers the depths after it.
    EXPECT_EQ(mask.ext->clipDepth, 0);
    EXPECT_TRUE(a.setMask(&mask));
    EXPECT_TRUE(masks(mask, a));
    EXPECT_EQ(b.ext->maskLink, nullptr);

    // This clears kChanged on both, so that the checks below see only what the removal marks: a
    // loses its mask, while b had already lost it to a.
    b.flags = a.flags = DisplayObject::kVisible;
    root().removeChildAtDepth(3);
    EXPECT_EQ(a.ext->maskLink, nullptr);
    EXPECT_TRUE(a.hasFlag(DisplayObject::kChanged));
    EXPECT_FALSE(b.hasFlag(DisplayObject::kChanged));
}

}  // namespace
