// How children leave, change places and outlive a timeline that goes back.
#include <algorithm>
#include <concepts>
#include <map>
#include <random>

#include "bitmap/filters/filter_list.h"
#include "display/bitmap_cache.h"
#include "display/clip_names.h"
#include "display/graphics.h"
#include "tests/display/display_test.h"

namespace {

class ChildListTest : public DisplayTest {
  protected:
    // What the children look like, without names that count placements.
    std::string looks() {
        // Each child ends in a space, so spaces can be counted as children. Places are in
        // twentieths of a pixel: a tx of 600 reads as 30, and the integer division drops parts of
        // a pixel.
        std::string text;
        for (const DisplayObject* c = root().firstChild; c; c = c->nextSibling) {
            text += std::to_string(c->depth) + ":" + std::to_string(c->character->id) + "@" +
                    std::to_string(c->matrix.tx / 20) + " ";
        }
        return text;
    }
};

TEST_F(ChildListTest, AClipWaitsForItsUnloadHandler) {
    player->show(R"(#movie 8 100x50 30
#clip inner
#end
#clip c
#place inner in 1
#on unload
trace("in");
#end
#end
#place c a 3
#on unload
trace("a");
#end
#place c b 4
#place inner plain 5
)");
    // A clip with an unload handler, its own or that of a clip in it, stays in the list at depth
    // -1 - depth until the handler has run: 3 becomes -4 and 4 becomes -5. The call then returns
    // false, while the plain clip at 5 is gone at once.
    EXPECT_FALSE(root().removeChildAtDepth(3));
    EXPECT_FALSE(root().removeChildAtDepth(4));  // for the sake of what is in it
    EXPECT_TRUE(root().removeChildAtDepth(5));
    EXPECT_FALSE(root().removeChildAtDepth(3));
    EXPECT_EQ(tree(root()), "-5 b [1 in], -4 a [1 in]");
    // Removing a clip that already waits must not run its handlers twice: the traces hold two "in"
    // and one "a", one for each handler.
    EXPECT_FALSE(root().removeChildAtDepth(-4));
    player->runActions(false);
    EXPECT_EQ(traces.taken(), "in a in ");
    EXPECT_EQ(tree(root()), "");
}

TEST_F(ChildListTest, DepthsAreSwapped) {
    player->show(
        "#movie 8 100x50 30\n#clip c\n#end\n#place c a 1\n#place c b 2\n#place c c 3\n#place c d 7\n");
    // The cases build on each other. Where both depths are taken the children change places; where
    // only the first is, its child moves, as b does from 2 to 5; where the first is empty, as 4
    // is, nothing happens.
    struct {
        int from, to;
        const char* result;
    } cases[] = {{1, 2, "1 b, 2 a, 3 c, 7 d"}, {2, 1, "1 a, 2 b, 3 c, 7 d"}, {7, 1, "1 d, 2 b, 3 c, 7 a"},
                 {2, 5, "1 d, 3 c, 5 b, 7 a"}, {4, 1, "1 d, 3 c, 5 b, 7 a"}, {5, 0, "0 b, 1 d, 3 c, 7 a"},
                 {3, 9, "0 b, 1 d, 7 a, 9 c"}};
    for (const auto& c : cases) {
        list().swapDepths(&root(), c.from, &root(), c.to);
        EXPECT_EQ(tree(root()), c.result) << c.from << " to " << c.to;
    }
    // The timeline keeps a depth of its own, which has to follow the object's: c has just gone
    // from 3 to 9.
    EXPECT_EQ(player->child(9)->timeline->depth, 9);
}

// Random orders of the second script machine, against a plain list.
TEST_F(ChildListTest, ListOrderHoldsUnderRandomChanges) {
    player->show("#movie 10 100x50 30\n#clip c\n#end\n#place c a 1\n#place c b 2\n");
    Character* character = player->child(1)->character;
    DisplayObject* containers[] = {player->child(1), player->child(2)};
    std::vector<DisplayObject*> model[2], free;
    for (int i = 0; i < 40; ++i) {
        free.push_back(place(root(), character, 100 + i));
        root().removeChild(free.back(), false);
        ASSERT_TRUE(!free.back()->parent && free.back()->depth == DisplayObject::kScriptListDepth);
    }
    const std::vector<DisplayObject*> all = free;
    // While the objects are in no container only these vectors hold them, so the collector has to
    // be told. The vector is const, which keeps its memory in one place while the region points to
    // it.
    GCRootRegion keep(player->gc, all.data(), all.size() * sizeof all[0]);
    std::mt19937 random(1);
    for (int step = 0; step < 3000; ++step) {
        DisplayObject* child = all[random() % all.size()];
        const int to = random() % 2;
        for (auto& m : model) std::erase(m, child);
        if (random() % 3 == 0) {
            if (child->parent) child->parent->removeChild(child, false);
        } else {
            const size_t index = random() % 50;
            containers[to]->addChildAt(child, static_cast<uint32_t>(index));
            // The index counts the children left once the child itself has been taken out, and one
            // past the end appends. In x, y, z, putting x at 2 gives y, z, x; index 45 in a list
            // of 12 means 12.
            model[to].insert(model[to].begin() + std::min(index, model[to].size()), child);
        }
        for (int i : {0, 1}) {
            DisplayObject& c = *containers[i];
            // Rebuilt only half of the time, so that changes meet both a fresh index and an
            // outdated one.
            if (random() % 2 && c.hasFlag(DisplayObject::kChildrenChanged)) c.rebuildChildIndex();
            std::vector<DisplayObject*> found;
            for (DisplayObject* o = c.firstChild; o; o = o->nextSibling) found.push_back(o);
            ASSERT_EQ(found, model[i]) << step;
            // The index can be compared only while the flag is clear; after a change the linked
            // list alone is right.
            if (c.hasFlag(DisplayObject::kChildrenChanged) || !c.childIndex) continue;
            ASSERT_TRUE(std::equal(found.begin(), found.end(), c.childIndex, c.childIndex + c.childCount));
        }
    }
    // The second call would make a ring of parents and has to be refused, so the first container
    // stays in the root.
    containers[0]->addChildAt(containers[1], 0);
    containers[1]->addChildAt(containers[0], 0);  // would hold itself
    EXPECT_EQ(containers[0]->parent, &root());
}

// Depths and names among many children, against a plain map and a walk along the list.
TEST_F(ChildListTest, DepthsAndNamesAreFoundAmongManyChildren) {
    player->show("#movie 8 100x50 30\n#box b 10 10 FF0000\n#clip c\n#end\n#place c a 1\n#place b - 2\n");
    DisplayObject& container = *player->child(1);
    Character* const character = player->child(2)->character;
    std::map<int32_t, DisplayObject*> model;
    std::mt19937 random(1);
    // More depths than names, so children can share one: those placed at 5 and 405 both start as
    // child5. The lookup then has to find the one with the lower depth.
    constexpr int kDepths = 600, kNames = 400;
    auto name = [&](int i) { return player->ork1->makeName(("child" + std::to_string(i)).c_str()); };
    for (int step = 0; step < 20000; ++step) {
        const int32_t depth = static_cast<int32_t>(random() % kDepths),
                      other = static_cast<int32_t>(random() % kDepths);
        switch (random() % 5) {
            case 0:
            case 1:
                if (model.contains(depth)) break;
                model[depth] = place(container, character, depth);
                setClipName(*model[depth], name(depth % kNames));
                break;
            case 2:
                EXPECT_EQ(container.removeChildAtDepth(depth), model.erase(depth) == 1) << step;
                break;
            case 3:
                list().swapDepths(&container, depth, &container, other);
                if (depth == other || !model.contains(depth)) break;
                if (auto taken = model.extract(other)) {
                    // The extracted entry keeps its key, so swapping the pointers and putting it
                    // back exchanges the children but not the depths: 3:A and 7:B become 3:B and
                    // 7:A.
                    std::swap(model[depth], taken.mapped());
                    model.insert(std::move(taken));
                } else {
                    model[other] = model[depth];
                    model.erase(depth);
                }
                break;
            case 4:
                if (model.contains(depth)) setClipName(*model[depth], name(other % kNames));
                break;
        }
        const DisplayObject* child = container.firstChild;
        const Ork1Atom wanted = name(other % kNames);
        const DisplayObject* named = nullptr;
        // The map runs through rising depths, as the list must, so both are walked in step and the
        // first child with the name is the one to be found. If none has it, the lookup has to
        // return null.
        for (const auto& [at, object] : model) {
            ASSERT_TRUE(child == object && child->depth == at) << step;
            if (!named && child->name.get() == wanted) named = child;
            child = child->nextSibling;
        }
        ASSERT_FALSE(child) << step;
        ASSERT_EQ(container.childByName(wanted), named) << step;
        if (step % 5000 == 4999) {
            // Whatever helps to find depths and names has to cope with an emptied container. The
            // model goes too, as its pointers lead to destroyed children.
            container.destroyChildren();
            model.clear();
        }
    }
}

// One seek forward and one back, with a child for each outcome: held was changed by a script,
// moved by the timeline alone, the box is made anew, gone comes back, late leaves, and the clip at
// 16384 belongs to the script.
TEST_F(ChildListTest, WhatScriptsDidOutlivesASeek) {
    player->show(R"(#movie 8 100x50 30
#box b 10 10 FF0000
#clip c
#end
#clip d
#end
Object.registerClass("c", function() { trace("new " + this._name); });
#place c held 1
#place c moved 2
#place b - 3
#place c gone 4
#frame
#move 1 x=30
#move 2 x=30
#move 3 x=30
#remove 4
#place d late 5
#on unload
trace("end of late");
#end
#frame
)");
    Timeline& timeline = *player->rootMovie;
    DisplayObject *held = player->child(1), *moved = player->child(2), *shape = player->child(3);
    place(root(), held->character, 16384, PlacementRecord::kByScript);
    timeline.gotoFrame(1);
    // Set once frame 1 has put the clip at 30. From here on the timeline no longer places it, so
    // it stays there when the seek back returns moved to 0.
    held->flags |= DisplayObject::kScriptControlled;
    EXPECT_EQ(looks(), "1:2@30 2:2@30 3:1@30 5:3@0 16384:2@0 ");
    player->runActions(false);
    traces.taken();

    timeline.gotoFrame(0);
    EXPECT_EQ(looks(), "-6:3@0 1:2@30 2:2@0 3:1@0 4:2@0 16384:2@0 ");
    EXPECT_TRUE(player->child(1) == held && player->child(2) == moved && player->child(3) != shape);
    EXPECT_FALSE(shape->parent || shape->character);
    player->runActions(false);
    // Only gone is constructed: held and moved are still the same objects, and their names here
    // would mean that the seek had replaced them.
    EXPECT_EQ(traces.taken(), "new gone end of late ");
    EXPECT_EQ(looks(), "1:2@30 2:2@0 3:1@0 4:2@0 16384:2@0 ");
}

TEST_F(ChildListTest, ASeekKeepsItsNewChildrenApartFromManyOldOnes) {
    constexpr int kCount = 300;
    std::string source = "#movie 8 100x50 30\n#box b 10 10 FF0000\n#box e 10 10 00FF00\n";
    for (int i = 1; i <= kCount; ++i) source += "#place b - " + std::to_string(i) + "\n";
    player->show(source + "#frame\n#remove 200\n#frame\n#place e - 200\n#frame\n#remove 5\n");
    for (int32_t depth : {290, 5, 290}) {  // there and back: an index helps from then on
        PlacementRecord record;
        record.depth = depth;
        EXPECT_TRUE(list().modifyPlacedObject(&root(), record));
    }
    player->rootMovie->gotoFrame(3);
    // Depth 5 has to be filled again, and 200 has to end with e, although the first frame puts b
    // there. With one child lost or doubled the count below is wrong.
    player->rootMovie->gotoFrame(2);
    EXPECT_EQ(player->child(200)->character->id, 2);
    EXPECT_EQ(std::ranges::count(looks(), ' '), kCount);
}

TEST_F(ChildListTest, AConstructorMayMoveAClipAndRemoveItWhileASeekMerges) {
    player->show(R"(#movie 8 100x50 30
#box b 10 10 FF0000
#button u b b b b
#end
#clip c
#frame
#frame
#end
#place c a 1
#place u x 2
_global.Button = function() {
    a.gotoAndStop(3);
    a.swapDepths(16384);
    a.removeMovieClip();
    trace(a);
};
#frame
#remove 2
)");
    // Going on removes x, and going back places it again, which runs the Button constructor during
    // the seek. There a changes its frame, moves to a depth where removeMovieClip() works, and
    // goes. The merge must neither use that clip any more nor place a new one, though frame 0 has
    // it at depth 1.
    player->rootMovie->gotoFrame(1);
    player->rootMovie->gotoFrame(0);
    EXPECT_EQ(traces.taken(), "undefined ");
    EXPECT_EQ(looks(), "2:2@0 ");
}

TEST_F(ChildListTest, AClipThatWaitsForItsUnloadHandlerMayStillSeek) {
    player->show(R"(#movie 8 100x50 30
#clip inner
#end
#clip c
#frame
#place inner in 1
#on unload
trace(1);
#end
#end
#place c a 3
)");
    Timeline& timeline = *player->child(3)->timeline;
    timeline.gotoFrame(1);
    player->runActions(false);
    EXPECT_FALSE(root().removeChildAtDepth(3));
    // Frame 0 has no child in, so it leaves a parent that is itself waiting, and waits there in
    // its turn: 1 becomes -2. Once its handler has run, both are gone.
    timeline.gotoFrame(0);
    EXPECT_EQ(tree(root()), "-4 a [-2 in]");
    player->runActions(false);
    EXPECT_EQ(tree(root()), "");
}

// --- All that timelines set

std::string told(const std::integral auto& number) {
    return std::to_string(number);
}
std::string told(const ColorTransform& c) {
    return std::to_string(c.redMultiplier) + "," + std::to_string(c.blueMultiplier) + "," +
           std::to_string(c.alphaMultiplier);
}
std::string told(const Rect& rect) {
    return rect.isEmpty() ? "" : std::to_string(rect.xmin) + "," + std::to_string(rect.ymax);
}
// No cache reads "0,0", just like a cache without uses and filters.
std::string told(BitmapCache* cache) {  // to make one changes nothing
    const auto* filters = cache ? cache->filters() : nullptr;
    return std::to_string(cache ? cache->state.uses : 0) + "," +
           std::to_string(filters ? filters->size() : 0);
}
// Tells only whether something is there, since objects that look alike may hold different
// addresses. A type without a told() of its own ends up here too and has to work as a condition.
std::string told(const auto& pointer) {
    return pointer ? "set" : "";
}

// Its place, and each property that is not as a new object has it.
std::string lookOf(const DisplayObject& object) {
    const Matrix& m = object.matrix;
    std::string text = std::to_string(object.depth) + ": character " + std::to_string(object.character->id);
    for (double part : {m.getA(), m.getB(), m.getC(), m.getD(), m.tx / 20.0, m.ty / 20.0})
        text += " " + std::to_string(part);
    const DisplayObjectExtension usual;
// The included list calls this once for each property, so one that is added there is compared
// without a change here. The texts are compared, not the values: what told() leaves out goes
// unnoticed.
#define PROPERTY(copy, jump, type, name, ...) \
    if (told(object.ext->name) != told(usual.name)) text += " " #name " " + told(object.ext->name);
#include "display/properties.def"
    return text + "\n";
}

// Shapes, clips and buttons that come, change and go at random.
std::string randomTimeline(uint32_t seed, int frames) {
    // The tag for the Tab order below picks the depth from a string of twelve digits, so the two
    // have to agree. It is a single hexadecimal digit, which could not go beyond 15.
    constexpr int kDepths = 12;
    constexpr const char* kOptions[] = {"scale=2,1.5",    "rotate=30", "alpha=0.5", "color=1,1,0,1",
                                        "blend=multiply", "cache=1",   "cache=0",   "filter=blur:4,4,1",
                                        "ratio=5",        "clip=9"};
    std::mt19937 random(seed);
    std::string source = "#movie " + std::to_string(6 + seed % 4) + R"( 100x50 30
#box b 10 10 FF0000
#box e 10 10 00FF00
#clip c
#end
#clip d
#end
#button u b e b b
#end
)";
    // The character at each depth, 0 for none. It keeps the text valid: #place goes only to a free
    // depth, #move and #remove only to a taken one.
    char taken[kDepths] = {};
    for (int i = 0; i < 5 * frames; ++i) {
        // Nothing is written before the first step, so 3 frames take 15 steps and two #frame
        // lines.
        if (i && i % 5 == 0) source += "#frame\n";
        const size_t place = random() % kDepths;
        const std::string depth = std::to_string(place + 1);
        std::string look = " x=" + std::to_string(random() % 50);
        // Up to two options, three apart in the table and so never the same: if first is 4, n = 2
        // gives entry 0, the scale, and n = 1 gives entry 7, the filter.
        for (size_t n = random() % 3, first = random(); n > 0; --n)
            look += std::string(" ") + kOptions[(first + 3 * n) % std::size(kOptions)];
        if (!taken[place]) {
            const char character = "becdu"[random() % 5];
            source += std::string("#place ") + character + " - " + depth + look + "\n";
            taken[place] = character;
        } else if (random() % 2) {
            source += "#move " + depth + look + "\n";
        } else {
            source += "#remove " + depth + "\n";
            taken[place] = 0;
        }
        // Buttons get a place in the order of the Tab key, at first or later.
        if (taken[place] == 'u' && random() % 2)
            source += std::string("#tag 66 0") + "123456789ABC"[place] + " 00 0" +
                      std::to_string(random() % 10) + " 00\n";
    }
    return source;
}

// Whatever way leads to a frame, it looks the same.
TEST_F(ChildListTest, FramesLookTheSameOnEveryWay) {
    constexpr int kFrames = 40, kSeeds = 30, kJumps = 200;
    for (uint32_t seed = 0; seed < kSeeds; ++seed) {
        player->show(randomTimeline(seed, kFrames));
        Timeline& timeline = *player->rootMovie;
        const auto lookAt = [&](int frame) {
            timeline.gotoFrame(frame);
            std::string text;
            for (const DisplayObject* c = root().firstChild; c; c = c->nextSibling) text += lookOf(*c);
            return text;
        };
        std::vector<std::string> straight;
        // The way through all frames one by one is the measure for the jumps, which go forward and
        // back.
        for (int frame = 0; frame < kFrames; ++frame) straight.push_back(lookAt(frame));
        std::mt19937 random(seed);
        for (int i = 0; i < kJumps; ++i) {
            const int frame = random() % kFrames;
            ASSERT_EQ(lookAt(frame), straight[frame]) << "seed " << seed << ", jump " << i << " to " << frame;
        }
    }
}

// What a script duplicates looks like the original, as far as its movie's version goes.
TEST_F(ChildListTest, DuplicatesLookLikeTheirOriginals) {
    for (uint32_t seed = 0; seed < 30; ++seed) {
        player->show(randomTimeline(seed, 1 + seed % 3));
        const bool hasAll = player->movieVersion() >= 9;
        // Collected beforehand, because the loop adds its copies to the same list and would meet
        // them.
        std::vector<DisplayObject*> clips;
        for (DisplayObject* c = root().firstChild; c; c = c->nextSibling)
            if (c->isClip()) clips.push_back(c);
        for (DisplayObject* clip : clips) {
            // Depth 5 gets a grid and a drawing, 3 only a grid, 4 only a drawing, and 6 neither.
            if (clip->depth % 2) clip->setScale9Grid({20, 100, 20, 100});
            if (clip->depth % 3) Graphics::of(*clip).lineTo({100, 100});
            const DisplayObject* copy = player->ork1->duplicateClip(
                clip->timeline, player->ork1->makeName("copy"), 16384 + clip->depth, nullptr);
            ASSERT_TRUE(copy);
            const auto withoutDepth = [](const DisplayObject& o) {
                const std::string look = lookOf(o);
                return look.substr(look.find(':'));
            };
            clip->setTabIndex(-1);  // each has its own
            // Below version 9 the copy comes without blend mode and cache, so the original loses
            // them before the two are compared. The ratio is not copied in the versions tried
            // here.
            if (!hasAll) clip->setBlendMode(kBlendNormal), clip->setCacheState(nullptr);
            clip->setRatio(0);
            EXPECT_EQ(withoutDepth(*copy), withoutDepth(*clip)) << seed;
        }
    }
}

TEST_F(ChildListTest, TenThousandClipsComeMoveAndGo) {
    player->show("#movie 8 100x50 30\n#clip c\n#end\n#place c a 1\n");
    Character* character = player->child(1)->character;
    constexpr int kCount = 10000;
    // Rising, clips are placed at the end and removed from the front; falling, it is the other way
    // round. If each call walked the list from one fixed end, a loop could take 10000 * 10000 / 2,
    // or 50 million, steps.
    for (bool up : {true, false}) {
        for (int i = 0; i < kCount; ++i) place(root(), character, 10 + (up ? i : kCount - i));
        for (int i = 0; i < kCount; ++i) {
            PlacementRecord record;
            record.depth = 10 + (up ? i : kCount - i);
            record.flags = PlacementRecord::kMove | PlacementRecord::kMatrix;
            ASSERT_TRUE(list().modifyPlacedObject(&root(), record));
        }
        for (int i = 0; i < kCount; ++i) {
            ASSERT_TRUE(root().removeChildAtDepth(10 + (up ? i : kCount - i)));
        }
        EXPECT_EQ(tree(root()), "1 a");
    }
}

}  // namespace
