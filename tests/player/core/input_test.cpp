// Mouse, keys, focus and dragging.
#include "tests/player/core/test_player.h"
#include "text/classic/text_field.h"

namespace {

std::string heard;

class InputTest : public PlayerTest {
  protected:
    void SetUp() override {
        heard.clear();
        player->show(R"(#movie 8 200x100
#box a 20 20 FF0000
#place a - 1 100 10
#text field 4 10 10 40 20
)");
        ork1Hooks.broadcast = [](Player&, const char*, const char* message, const Ork1Atom*, int) {
            heard += std::string(message) + " ";
        };
        ork1Hooks.focusChanged = [](Player&, DisplayObject* from, DisplayObject* to) {
            heard += "focus " + std::to_string(from ? from->depth : 0) + ">" +
                     std::to_string(to ? to->depth : 0) + " ";
        };
    }
    std::string take() { return std::exchange(heard, {}); }

    static KeyEvent key(uint32_t code, bool special, bool shift = false) {
        KeyEvent event;
        event.key = code;
        event.isSpecialKey = special;
        event.shift = shift;
        return event;
    }
};

TEST_F(InputTest, AClickGivesATextFieldTheKeyboard) {
    player->mouseMove(5, 5);
    EXPECT_EQ(take(), "onMouseMove ");
    player->mouseDown(15, 15);
    EXPECT_EQ(take(), "onMouseDown focus 0>4 ");
    const TextField& field = *TextField::of(*player->child(4));
    EXPECT_TRUE(field.mouseSelecting);
    player->mouseMove(150, 90);  // outside the field: it goes on selecting
    player->mouseUp(150, 90);
    EXPECT_EQ(take(), "onMouseMove onMouseUp ");
    EXPECT_FALSE(field.mouseSelecting);
    EXPECT_EQ(player->focusedTextField(), player->child(4));
    player->mouseDown(150, 90);
    EXPECT_EQ(take(), "onMouseDown focus 4>0 ");
}

TEST_F(InputTest, NothingArrivesWhileInputRests) {
    player->inputBlocked = true;
    player->mouseDown(15, 15);
    player->keyDown(key(65, false));
    player->inputBlocked = false;
    player->beginModal();
    player->mouseMove(15, 15);
    player->endModal();
    EXPECT_EQ(take(), "");
    EXPECT_FALSE(player->mouseIsDown);
}

TEST_F(InputTest, TabGoesByIndexThenByPlace) {
    player->show(R"(#movie 8 200x100
#box a 20 20 FF0000
#button b a a a a
#end
#place b - 1 100 10
#place b - 2 10 50
#place b - 3 60 10
#text field 4 10 10 40 20
#place a - 5 0 0
)");
    player->child(2)->setTabIndex(7);
    std::string order;
    for (int i = 0; i < 5; ++i) {
        player->keyDown(key(KeyEvent::tab, true));
        order += std::to_string(player->focus.object->depth);
    }
    EXPECT_EQ(order, "24312");
    player->keyDown(key(KeyEvent::tab, true, true));
    EXPECT_EQ(player->focus.object->depth, 1);

    // A script that moves the focus while the key is handled has the last word.
    ork1Hooks.broadcast = [](Player& p, const char*, const char*, const Ork1Atom*, int) {
        p.setStageFocus(static_cast<TestPlayer&>(p).child(3), Player::kFocusByScript);
    };
    player->keyDown(key(KeyEvent::tab, true));
    EXPECT_EQ(player->focus.object->depth, 3);

    DisplayObject* focused = player->focus.object;
    player->saveFocusForPanel();
    EXPECT_FALSE(player->focus.object);
    player->restoreFocusAfterPanel();
    EXPECT_EQ(player->focus.object, focused);
    player->forgetObject(focused);
    EXPECT_FALSE(player->focus.object);
}

TEST_F(InputTest, KeysRunTheCodeOfButtons) {
    // The button has two blocks: one for "a", one for a click and the left arrow. The second is cut short.
    player->show(R"(#movie 8 200x100
#box a 20 20 FF0000
#tag 34 $keys 00 0A 00 08 $a 01 00 00 00 00 06 00 00 C2 07 00 09 00 08 02 06 00
#place keys - 1
)");
    auto queued = [&](const KeyEvent& event) {
        ActionQueue* queue = player->displayList.actionQueues[DisplayList::kMainQueue];
        queue->clear();
        player->keyDown(event);
        std::string codes;
        for (ActionEntry* e = queue->head; e; e = e->next) codes += std::to_string(e->code[0]) + " ";
        return codes;
    };
    EXPECT_EQ(queued(key('a', false)), "7 ");
    EXPECT_EQ(queued(key('b', false)), "");
    EXPECT_EQ(queued(key(KeyEvent::left, true)), "6 ");
    EXPECT_EQ(queued(key(KeyEvent::f1 + 56, true)), "");  // "a" as a special key's number
}

TEST_F(InputTest, ADraggedClipFollowsTheMouse) {
    DisplayObject* box = player->child(1);  // at 100, 10
    auto at = [&] { return std::to_string(box->matrix.tx / 20) + "," + std::to_string(box->matrix.ty / 20); };
    auto drag = [&](int x, int y) {
        player->mouseMove(x, y);
        player->updateDrag(player->mousePosition);
        return at();
    };
    TimelineThread* clip = gcNew<TimelineThread>(player->gc, 0, player.get());
    clip->displayObject = box;
    box->timeline = clip;
    player->mouseMove(105, 15);
    player->startDrag(clip, false, true, 0, 0, 120, 30);
    EXPECT_EQ(drag(115, 20), "110,15");
    EXPECT_EQ(drag(190, 90), "120,30");  // held at the limits
    EXPECT_EQ(drag(120, 30), "115,25");  // and found where it was taken
    player->stopDrag();
    EXPECT_EQ(drag(0, 0), "115,25");
    player->startDrag(clip, true, false, 0, 0, 0, 0);
    EXPECT_EQ(drag(33, 44), "33,44");
    player->stopDrag();
    box->timeline = player->rootMovie;
}

}  // namespace
