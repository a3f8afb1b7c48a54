// Where a playhead goes, and what it runs on its way.
#include <gtest/gtest.h>

#include "display/display_list.h"
#include "player/core/ork1_hooks.h"
#include "tests/player/movie/test_movie.h"

namespace {

// Somebody takes the queued code, so it is queued; nothing runs it.
class Timeline : public testing::Test {
  protected:
    void SetUp() override {
        ork1Hooks.runActions = [](Player&, bool) {};
    }
    void TearDown() override { ork1Hooks = {}; }

    // First bytes of the queued code, in order; the queue is empty afterwards.
    static std::string queued(const TestMovie& t, DisplayList::Queue which = DisplayList::kMainQueue) {
        ActionQueue* queue = t.player->displayList.actionQueues[which];
        std::string text;
        for (ActionEntry* e = queue->head; e; e = e->next) {
            EXPECT_TRUE(!e->code || e->code == t.movie().bytes->data() + e->fileOffset);
            text += e->code ? std::to_string(e->code[0]) : "event" + std::to_string(e->event);
            if (e->next) text += " ";
        }
        queue->clear();
        return text;
    }
};

// Frames 0 to 3 each place a box and run an action of their own number.
constexpr const char* kFrames = R"(#movie 8 10x10
#box a 1 1 000000
#place a - 1
#tag 12 0A 00
#frame one
#place a - 2
#tag 12 0B 00
#frame two
#remove 1
#tag 12 0C 00
#frame one
#place a - 3
#tag 12 0D 00
)";

TEST_F(Timeline, StepsLoopsAndStops) {
    TestMovie t(kFrames);
    MovieThread& m = t.movie();
    EXPECT_EQ(queued(t), "10");
    std::string log;
    for (int i = 0; i < 5; ++i) {
        m.step();
        log += std::to_string(m.currentFrame) + "(" + t.children() + ")" + queued(t) + " ";
    }
    EXPECT_EQ(log, "1(1:1 2:1)11 2(2:1)12 3(2:1 3:1)13 0(1:1)10 1(1:1 2:1)11 ");

    m.stop();
    m.step();
    EXPECT_EQ(m.currentFrame, 1);

    m.state &= ~TimelineThread::kLoop;
    m.play();
    for (int i = 0; i < 4; ++i) m.step();
    EXPECT_EQ(m.currentFrame, 3);
    EXPECT_EQ(m.state & (TimelineThread::kPlaying | TimelineThread::kEndSeen), TimelineThread::kEndSeen);
    m.play();  // from the last frame it starts again
    EXPECT_EQ(m.currentFrame, 0);
}

TEST_F(Timeline, SeeksRunOnlyTheFrameTheyReach) {
    TestMovie t(kFrames);
    MovieThread& m = t.movie();
    const struct {
        int32_t to;
        bool silent;
        const char* result;
    } kCases[] = {
        {2, false, "2(2:1)12"},  {2, false, "2(2:1)"},  // there already
        {3, true, "3(2:1 3:1)"}, {1, false, "1(1:1 2:1)11"},
        {-5, false, "0(1:1)10"}, {99, false, "3(2:1 3:1)13"},
    };
    queued(t);
    for (const auto& c : kCases) {
        EXPECT_EQ(m.seekFrame(c.to, c.silent), 0);
        EXPECT_EQ(std::to_string(m.currentFrame) + "(" + t.children() + ")" + queued(t), c.result) << c.to;
    }
    m.gotoFrame(0);
    EXPECT_FALSE(m.state & TimelineThread::kPlaying);
}

TEST_F(Timeline, Labels) {
    TestMovie t(kFrames);
    MovieThread& m = t.movie();
    EXPECT_EQ(m.findFrameLabel("one", 0, true), 1);
    EXPECT_EQ(m.findFrameLabel("ONE", 0, true), -1);
    EXPECT_EQ(m.findFrameLabel("ONE", 2, false), 3);
    EXPECT_EQ(m.findFrameLabel("three", 0, false), -1);
    EXPECT_STREQ(m.currentFrameLabel(2), "two");
    EXPECT_EQ(m.currentFrameLabel(0), nullptr);
    EXPECT_EQ(m.currentFrame, 0);
}

// The constructor of a placed object moves the playhead: what is left of that frame then belongs to the way.
TEST_F(Timeline, MovedWhileAFrameRuns) {
    TestMovie t(R"(#movie 8 10x10
#box a 1 1 000000
#frame
#place a - 1
#text t 3 0 0 5 5
#place a - 2
#tag 12 0B 00
#frame
#tag 12 0C 00
)");
    const struct {
        int32_t to;
        const char* result;
    } kCases[] = {{2, "2(1:1 2:1 3:2)12"}, {0, "0()"}, {1, "1(1:1 2:1 3:2)11"}};
    for (const auto& c : kCases) {
        t.movie().seekFrame(0);
        queued(t);
        static int32_t to;
        to = c.to;
        ork1Hooks.initClipClass = [](TimelineThread& field) {
            field.displayObject->parent->timeline->seekFrame(to);
        };
        t.movie().step();
        ork1Hooks.initClipClass = nullptr;
        EXPECT_EQ(std::to_string(t.movie().currentFrame) + "(" + t.children() + ")" + queued(t), c.result);
    }
}

// The same, and what it does is to remove the clip whose frame runs.
TEST_F(Timeline, RemovedWhileAFrameRuns) {
    TestMovie t(R"(#movie 8 10x10
#box a 1 1 000000
#clip c
#frame
#text t 3 0 0 5 5
#place a - 1
#end
#place c - 5
)");
    ork1Hooks.initClipClass = [](TimelineThread& field) {
        field.displayObject->parent->parent->removeChildAtDepth(5);
    };
    t.movie().displayObject->firstChild->timeline->step();
    ork1Hooks.initClipClass = nullptr;
    EXPECT_EQ(t.children(), "");
}

// Constructors run while a seek backward puts old and new objects together. One of them moves the playhead;
// the other way round another one moves it back.
TEST_F(Timeline, ConstructorsThatMoveTheirParent) {
    const char* source = R"(#movie 8 10x10
#text a 1 0 0 5 5
#frame
#remove 1
#text b 2 0 0 5 5
#frame
#remove 2
#frame
)";
    static bool toAndFro;
    for (bool endless : {false, true}) {
        toAndFro = endless;
        TestMovie t(source);
        t.movie().seekFrame(3);
        ork1Hooks.initClipClass = [](TimelineThread& clip) {
            TimelineThread& parent = *clip.displayObject->parent->timeline;
            parent.seekFrame(!toAndFro ? 2 : parent.currentFrame ? 0 : 1);
        };
        t.movie().seekFrame(0);
        ork1Hooks.initClipClass = nullptr;
        EXPECT_EQ(t.movie().currentFrame == 2, !endless);
        EXPECT_EQ(t.player->abortScripts || t.player->badContent, endless);
    }
}

TEST_F(Timeline, ClipEvents) {
    // Masks: load and key press "a" (97); enterFrame.
    const std::string records =
        "00 00 03 00 02 00 01 00 02 00 03 00 00 00 61 0A 00 02 00 00 00 02 00 00 00 0B 00 00 00 00 00";
    TestMovie t(R"(#movie 8 10x10
#clip c
#end
#tag 26 A6 01 00 01 00 00 63 00 )" +
                records);
    TimelineThread& clip = *t.movie().displayObject->firstChild->timeline;
    queued(t);
    EXPECT_EQ(clip.classEventFlags(), 0x20003u);
    const struct {
        const char* what;
        ClipEvent event;
        uint8_t key;
        bool defer;
        DisplayList::Queue queue;
        const char* code;
    } kCases[] = {
        {"enterFrame", kEnterFrameEvent, 0, false, DisplayList::kMainQueue, "11"},
        {"load, deferred", kLoadEvent, 0, true, DisplayList::kDeferredQueue, "10"},
        {"its key", kKeyPressEvent, 97, false, DisplayList::kMainQueue, "10"},
        {"another key", kKeyPressEvent, 98, false, DisplayList::kMainQueue, ""},
        {"an event without code", kUnloadEvent, 0, false, DisplayList::kMainQueue, ""},
    };
    for (const auto& c : kCases) {
        EXPECT_EQ(clip.dispatchClipEvent(c.event, c.key, c.defer), c.code[0] != 0) << c.what;
        EXPECT_EQ(queued(t, c.queue), c.code) << c.what;
    }
}

}  // namespace
