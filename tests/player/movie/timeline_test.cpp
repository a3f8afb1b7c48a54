// Where a playhead goes, and what it runs on its way.
#include <gtest/gtest.h>

#include <optional>

#include "display/action_queue.h"
#include "display/display_list.h"
#include "display/page_view.h"
#include "player/core/playback.h"
#include "player/core/script_run.h"
#include "tests/player/movie/test_movie.h"

namespace {

// What the frames that have been reached trace.
std::string run(TestMovie& t) {
    t.player->runActions(false);
    return t.traces.taken();
}

// Each of the frames 0 to 3 traces its letter; three of them place a box.
constexpr const char* kFrames = R"(#movie 8 10x10
#box a 1 1 000000
#place a - 1
trace("a");
#frame one
#place a - 2
trace("b");
#frame two
#remove 1
trace("c");
#frame one
#place a - 3
trace("d");
)";

// Long tables are made of fields: at rest they must not take time in each frame.
TEST(Timeline, StepsNothingWithoutFrames) {
    TestMovie t(R"(#movie 10 10x10 12 od3
for each (var kind:Class in [TextField, Video, SimpleButton, Sprite]) addChild(new kind());
trace(numChildren);
stop();
)");
    EXPECT_EQ(run(t), "4 ");
    SafeList<Timeline>::Iterator all(t.player->displayList.timelines);
    EXPECT_EQ(all.next(), &t.movie());
    EXPECT_FALSE(all.next());
}

TEST(Timeline, StepsLoopsAndStops) {
    TestMovie t(kFrames);
    Movie& m = t.movie();
    EXPECT_EQ(run(t), "a ");
    std::string log;
    for (int i = 0; i < 5; ++i) {
        m.step();
        log += std::to_string(m.currentFrame) + "(" + t.children() + ")" + run(t);
    }
    EXPECT_EQ(log, "1(1:1 2:1)b 2(2:1)c 3(2:1 3:1)d 0(1:1)a 1(1:1 2:1)b ");

    m.stop();
    m.step();
    EXPECT_EQ(m.currentFrame, 1);

    m.state &= ~Timeline::kLoop;
    m.play();
    for (int i = 0; i < 4; ++i) m.step();
    EXPECT_EQ(m.currentFrame, 3);
    EXPECT_EQ(m.state & (Timeline::kPlaying | Timeline::kEndSeen), Timeline::kEndSeen);
    m.play();  // from the last frame it starts again
    EXPECT_EQ(m.currentFrame, 0);
}

TEST(Timeline, SeeksRunOnlyTheFrameTheyReach) {
    TestMovie t(kFrames);
    Movie& m = t.movie();
    const struct {
        int32_t to;
        bool isForPage;
        const char* result;
    } kCases[] = {
        {2, false, "2(2:1)c "},  {2, false, "2(2:1)"},  // there already
        {3, true, "3(2:1 3:1)"}, {1, false, "1(1:1 2:1)b "},
        {-5, false, "0(1:1)a "}, {99, false, "3(2:1 3:1)d "},
    };
    run(t);
    for (const auto& c : kCases) {
        std::optional<PageView> page;
        if (c.isForPage) {
            page.emplace(m).show(c.to);
        } else {
            EXPECT_EQ(m.seekFrame(c.to), 0);
        }
        EXPECT_EQ(std::to_string(m.currentFrame) + "(" + t.children() + ")" + run(t), c.result) << c.to;
    }
    m.gotoFrame(0);
    EXPECT_FALSE(m.state & Timeline::kPlaying);
}

TEST(Timeline, Labels) {
    TestMovie t(kFrames);
    Movie& m = t.movie();
    EXPECT_EQ(m.findFrameLabel("one", 0, true), 1);
    EXPECT_EQ(m.findFrameLabel("ONE", 0, true), -1);
    EXPECT_EQ(m.findFrameLabel("ONE", 2, false), 3);
    EXPECT_EQ(m.findFrameLabel("three", 0, false), -1);
    EXPECT_STREQ(m.currentFrameLabel(2), "two");
    EXPECT_EQ(m.currentFrameLabel(0), nullptr);
    EXPECT_EQ(m.currentFrame, 0);
}

// The constructor of a placed object moves the playhead: what is left of that frame then belongs to the way.
TEST(Timeline, MovedWhileAFrameRuns) {
    const struct {
        const char* to;
        const char* result;
    } kCases[] = {{"3", "2(1:1 2:1 3:2)c "}, {"1", "0()a "}, {"2", "1(1:1 2:1 3:2)b "}};
    for (const auto& c : kCases) {
        TestMovie t(std::string(R"(#movie 8 10x10
#box a 1 1 000000
_global.TextField = function() { gotoAndStop()") +
                    c.to + R"(); };
trace("a");
#frame
#place a - 1
#text t 3 0 0 5 5
#place a - 2
trace("b");
#frame
trace("c");
)");
        run(t);
        t.movie().step();
        EXPECT_EQ(std::to_string(t.movie().currentFrame) + "(" + t.children() + ")" + run(t), c.result);
    }
}

// The same, and what it does is to remove the clip whose frame runs.
TEST(Timeline, RemovedWhileAFrameRuns) {
    TestMovie t(R"(#movie 8 10x10
#box a 1 1 000000
#clip c
#frame
#text t 3 0 0 5 5
#place a - 1
#end
_global.TextField = function() { c.removeMovieClip(); };
attachMovie("c", "c", 1);
)");
    ASSERT_NE(t.children(), "");
    t.movie().displayObject->firstChild->timeline->step();
    EXPECT_EQ(t.children(), "");
}

// Constructors run behind a seek backward. One of them moves the playhead, and both texts go with their
// frames, though it still runs; the other way round another one moves it back.
TEST(Timeline, ConstructorsThatMoveTheirParent) {
    for (const bool endless : {false, true}) {
        TestMovie t(std::string(R"(#movie 8 10x10
#text a 1 0 0 5 5
#frame
#remove 1
#text b 2 0 0 5 5
#frame
#remove 2
#frame
_global.TextField = function() { gotoAndStop()") +
                    (endless ? "_currentframe == 1 ? 2 : 1" : "3") + "); };\n");
        t.movie().seekFrame(3);
        run(t);
        t.movie().seekFrame(0);
        EXPECT_EQ(t.movie().currentFrame == 2, !endless);
        EXPECT_EQ(t.player->scriptRun.abortScripts || t.player->playback.badContent, endless);
        EXPECT_EQ(t.children().empty(), !endless);
    }
}

// The first bytes of the code that waits, in order; it does not run.
std::string queued(const TestMovie& t, Ork1Actions::Queue which) {
    ActionQueue* queue = t.player->displayList.actions.actionQueues[which];
    std::string text;
    for (ActionEntry* e = queue->head; e; e = e->next) {
        EXPECT_EQ(e->code, t.movie().bytes->data() + e->fileOffset);
        text += (text.empty() ? "" : " ") + std::to_string(e->code[0]);
    }
    queue->clear();
    return text;
}

TEST(Timeline, ClipEvents) {
    // Masks: load and key press "a" (97); enterFrame.
    const std::string records =
        "00 00 03 00 02 00 01 00 02 00 03 00 00 00 61 0A 00 02 00 00 00 02 00 00 00 0B 00 00 00 00 00";
    TestMovie t(R"(#movie 8 10x10
#clip c
#end
#tag 26 A6 01 00 01 00 00 63 00 )" +
                records);
    Timeline& clip = *t.movie().displayObject->firstChild->timeline;
    EXPECT_EQ(clip.classEventFlags(), 0x20003u);
    const struct {
        const char* what;
        ClipEvent event;
        uint8_t key;
        bool defer;
        Ork1Actions::Queue queue;
        const char* code;
    } kCases[] = {
        {"enterFrame", kEnterFrameEvent, 0, false, Ork1Actions::kMainQueue, "11"},
        {"load, deferred", kLoadEvent, 0, true, Ork1Actions::kDeferredQueue, "10"},
        {"its key", kKeyPressEvent, 97, false, Ork1Actions::kMainQueue, "10"},
        {"another key", kKeyPressEvent, 98, false, Ork1Actions::kMainQueue, ""},
        {"an event without code", kUnloadEvent, 0, false, Ork1Actions::kMainQueue, ""},
    };
    for (const auto& c : kCases) {
        EXPECT_EQ(clip.dispatchClipEvent(c.event, c.key, c.defer), c.code[0] != 0) << c.what;
        EXPECT_EQ(queued(t, c.queue), c.code) << c.what;
    }
}

}  // namespace
