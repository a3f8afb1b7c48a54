// Code that waits: its order, and what becomes of it when its clip goes.
#include "tests/display/display_test.h"

namespace {

class ActionQueueTest : public DisplayTest {
  protected:
    // Appends an entry for each letter: "a" is the clip at depth 1, "b" the one at depth 2.
    void fill(ActionQueue* queue, const std::string& clips) {
        for (char c : clips) {
            auto* entry = gcNew<ActionEntry>(player->gc, 0);
            entry->event = next++;
            entry->setTimeline(player->child(c - 'a' + 1)->timeline);
            queue->append(entry);
        }
    }
    // Lists clip and number of each entry, or "-" for one that has lost its clip, and checks that
    // the last entry is the tail.
    std::string text(const ActionQueue* queue) {
        std::string text;
        for (const ActionEntry* e = queue->head; e; e = e->next) {
            text += e->timeline ? nameOf(*e->timeline->displayObject) + std::to_string(e->event) : "-";
            EXPECT_TRUE(e->next || queue->tail == e);
        }
        return text;
    }
    // Runs on over all queues, so a number shows the order in which the entries were made.
    int next = 0;
};

TEST_F(ActionQueueTest, EntriesMoveInOrderAndFallSilentWithTheirClip) {
    player->show("#movie 8 100x50 30\n#clip c\n#end\n#place c a 1\n#place c b 2\n");
    player->runActions(false);
    auto* from = gcNew<ActionQueue>(player->gc, 0);
    auto* to = gcNew<ActionQueue>(player->gc, 0);
    fill(from, "bb");
    fill(to, "aaa");
    // Moves the entries to the front in their order and leaves the other queue empty.
    to->prependQueue(from);
    EXPECT_EQ(text(from) + " " + text(to), " b0b1a2a3a4");
    from->prependQueue(to);
    EXPECT_EQ(text(from) + " " + text(to), "b0b1a2a3a4 ");
    from->popFront();
    root().removeChildAtDepth(1);
    // The entries of the removed clip keep their places but no longer lead to it.
    EXPECT_EQ(text(from), "b1---");
    while (!from->isEmpty()) from->popFront();
    // A clip that stays must not refer to entries that have left the queue.
    EXPECT_EQ(player->child(2)->timeline->queuedActions, nullptr);
}

}  // namespace
