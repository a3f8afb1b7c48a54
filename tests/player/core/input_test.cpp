// Mouse, keys, focus and dragging.
#include "player/core/input.h"
#include "display/display_list.h"
#include "player/core/devices.h"
#include "tests/player/core/test_player.h"
#include "text/classic/text_field.h"

namespace {

class InputTest : public PlayerTest {
  protected:
    // Plays a movie with a box at depth 1 and a text field at depth 4 that covers 10 to 50 across
    // and 10 to 30 down. The three listeners trace a word for what reaches them, so a test reads
    // the order of events from the traces. A test that calls show() again replaces this movie and
    // loses its listeners too.
    void SetUp() override {
        player->show(R"(#movie 8 200x100
#box a 20 20 FF0000
#place a - 1 100 10
#text field 4 10 10 40 20
var listener = {};
listener.onMouseMove = function() { trace("move"); };
listener.onMouseDown = function() { trace("down"); };
listener.onMouseUp = function() { trace("up"); };
listener.onKeyDown = function() { trace("key"); };
listener.onSetFocus = function(from, to) { trace("focus " + from + ">" + to); };
Mouse.addListener(listener);
Key.addListener(listener);
Selection.addListener(listener);
)");
    }

    // Tells characters from special keys: the same number means another key when special is true.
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
    EXPECT_EQ(traces.taken(), "move ");
    player->mouseDown(15, 15);
    // The press reaches the mouse listener before the focus moves, and the order of the two words
    // checks that.
    EXPECT_EQ(traces.taken(), "down focus null>_level0.field ");
    const TextField& field = *TextField::of(*player->child(4));
    EXPECT_TRUE(field.mouseSelecting);
    player->mouseMove(150, 90);  // outside the field: it goes on selecting
    player->mouseUp(150, 90);
    // No focus change is traced here: letting go outside the field ends the selecting but leaves
    // the keyboard with the field.
    EXPECT_EQ(traces.taken(), "move up ");
    EXPECT_FALSE(field.mouseSelecting);
    EXPECT_EQ(player->focusedTextField(), player->child(4));
    // A press, unlike the release before it, takes the focus away when it lands where nothing can
    // have it.
    player->mouseDown(150, 90);
    EXPECT_EQ(traces.taken(), "down focus _level0.field>null ");
}

TEST_F(InputTest, NothingArrivesWhileInputRests) {
    player->input.inputBlocked = true;
    player->mouseDown(15, 15);
    player->keyDown(key(65, false));
    player->input.inputBlocked = false;
    player->beginModal();
    player->mouseMove(15, 15);
    player->endModal();
    EXPECT_EQ(traces.taken(), "");
    // The blocked press is not remembered either, so the player does not take the button as held
    // once input comes back.
    EXPECT_FALSE(player->devices.mouseIsDown);
}

TEST_F(InputTest, TabGoesByIndexThenByPlace) {
    player->show(R"(#movie 8 200x100
#box a 20 20 FF0000
#button b a a a a
#end
#place b - 1 100 10
#place b - 2 10 50
#place b third 3 60 10
#text field 4 10 10 40 20
#place a - 5 0 0
#frame
Key.addListener({onKeyDown: function() { Selection.setFocus("third"); }});
)");
    // An object with an index comes before those without, so depth 2 leads although it lies
    // lowest. The rest follow by place: 4 at x 10, 3 at x 60, 1 at x 100. The plain box at depth 5
    // is no stop, and the fifth Tab goes round to 2 again.
    player->child(2)->setTabIndex(7);
    std::string order;
    for (int i = 0; i < 5; ++i) {
        player->keyDown(key(KeyEvent::kTab, true));
        order += std::to_string(player->input.focus.object->depth);
    }
    EXPECT_EQ(order, "24312");
    // With Shift, Tab goes back from the first stop, 2, to the last, 1.
    player->keyDown(key(KeyEvent::kTab, true, true));
    EXPECT_EQ(player->input.focus.object->depth, 1);

    // A script that moves the focus while the key is handled has the last word.
    player->gotoFrameAndRun(1);
    // Tab by itself would go on to depth 2. The listener's setFocus("third") comes in while the
    // key is handled, and Tab must not overwrite it.
    player->keyDown(key(KeyEvent::kTab, true));
    EXPECT_EQ(player->input.focus.object->depth, 3);

    DisplayObject* focused = player->input.focus.object;
    player->saveFocusForPanel();
    EXPECT_FALSE(player->input.focus.object);
    player->restoreFocusAfterPanel();
    EXPECT_EQ(player->input.focus.object, focused);
    EXPECT_TRUE(player->input.focus.rectShown);
    // Gives the same object the focus by mouse, which shows no rectangle. Restoring has to bring
    // back that state as well as the object, so it may not simply turn the rectangle on.
    player->setStageFocus(nullptr, Player::kFocusByScript);
    player->setStageFocus(focused, Player::kFocusByMouse);
    player->saveFocusForPanel();
    player->restoreFocusAfterPanel();
    EXPECT_FALSE(player->input.focus.rectShown);
    // The focus must let go of an object that the player forgets, or focus.object would go on
    // pointing at it.
    player->forgetObject(focused);
    EXPECT_FALSE(player->input.focus.object);
}

// By their upper edges alone the order would be 4, 2, 1, 5, 3 (at 10, 11, 37, 39 and 40). Edges
// that differ by a few pixels still make one row, and a row is read from left to right: 2 and 4,
// then 5, 3 and 1.
TEST_F(InputTest, TabGoesThroughRowsOfUnequalHeights) {
    player->show(R"(#movie 8 300x200
#box field 60 20 FF0000
#box taller 40 26 FF0000
#button f field field field field
#end
#button b taller taller taller taller
#end
#place b - 1 150 37
#place f - 2 10 11
#place f - 3 80 40
#place f - 4 80 10
#place b - 5 10 39
)");
    std::string order;
    for (int i = 0; i < 5; ++i) {
        player->keyDown(key(KeyEvent::kTab, true));
        order += std::to_string(player->input.focus.object->depth);
    }
    EXPECT_EQ(order, "24531");
}

TEST_F(InputTest, APressedPieceThatTakesTheFocusStaysPressed) {
    player->show(R"(#movie 8 200x100
#box a 20 20 FF0000
#clip piece
#place a - 1
#end
#place piece piece 1 10 10
piece.onPress = function() { trace("press"); Selection.setFocus(this); };
piece.onRelease = function() { trace("release"); };
)");
    player->mouseMove(15, 15);
    player->mouseDown(15, 15);
    // A move within the piece and a key let go come between press and release. Neither may end the
    // press that began before the focus changed, or onRelease would be lost.
    player->mouseMove(16, 16);
    player->keyUp(key(KeyEvent::kShiftKey, true));
    EXPECT_EQ(traces.taken(), "press ");
    player->mouseUp(16, 16);
    EXPECT_EQ(traces.taken(), "release ");
}

// Its press comes before a move or a frame has let the mouse enter the next page's button.
TEST_F(InputTest, TheSecondOfTwoQuickClicksCountsToo) {
    player->show(R"(#movie 8 200x100
#box a 20 20 FF0000
#clip piece
#place a - 1
#end
#place piece next 1 10 10
next.onRelease = function() { trace("first"); nextFrame(); };
stop();
#frame
#remove 1
#place piece last 2 10 10
last.onRollOver = function() { trace("over"); };
last.onPress = function() { trace("press"); };
last.onRelease = function() { trace("second"); };
)");
    // The mouse moves just this once, for the first button. In the second round the new button has
    // appeared under a resting pointer, so mouseDown itself must bring the roll over, and before
    // the press.
    player->mouseMove(15, 15);
    for (const char* expected : {"first ", "over press second "}) {
        player->mouseDown(15, 15);
        player->mouseUp(15, 15);
        EXPECT_EQ(traces.taken(), expected);
    }
}

// A menu has had the press, or it was meant for something else before the keys came to the button.
TEST_F(InputTest, AReleaseAloneIsNoClick) {
    player->show(R"(#movie 8 200x100
#box a 20 20 FF0000
#clip piece
#place a - 1
#end
#place piece next 1 10 10
next.onRelease = function() { trace("clicked"); };
)");
    player->mouseMove(15, 15);
    player->mouseUp(15, 15);
    player->mouseMove(90, 90);
    // This press lies outside the button, which covers 10 to 30 both ways. Tab then moves the
    // keyboard while the mouse is held, and the release over the button still must not complete a
    // click.
    player->mouseDown(90, 90);
    player->keyDown(key(KeyEvent::kTab, true));
    player->mouseUp(15, 15);
    EXPECT_EQ(traces.taken(), "");
}

TEST_F(InputTest, AButtonPressedByKeyIsUpWhenItsPictureComesBack) {
    for (const char* version : {"8", "9"}) {
        SCOPED_TRACE(version);
        player->show("#movie " + std::string(version) + R"( 200x100
#box a 20 20 FF0000
#button b a a a a
#end
stop();
#place b next 1 10 10
next.onPress = function() { gotoAndStop(2); };
#frame
#remove 1
stop();
)");
        player->keyDown(key(KeyEvent::kTab, true));
        // Enter presses the focused button, and its onPress leaves for the second frame, which
        // removes it. The key is let go when there is no button left to hear of it.
        player->keyDown(key(KeyEvent::kEnter, true));
        player->keyUp(key(KeyEvent::kEnter, true));
        ASSERT_FALSE(player->child(1));
        // Frames count from 0 here but from 1 in the script's gotoAndStop, so this is the frame
        // with the button. It must not come back looking pressed.
        player->gotoFrameAndRun(0);
        ASSERT_TRUE(player->child(1));
        EXPECT_EQ(shownButtonState(*player->child(1)), kButtonUp);
    }
}

TEST_F(InputTest, KeysRunTheCodeOfButtons) {
    // The button has two blocks: one for "a", one for a click and the left arrow. The second is cut short.
    // Each traces a letter.
    player->show(R"(#movie 8 200x100
#box a 20 20 FF0000
#tag 34 $keys 00 0A 00 08 $a 01 00 00 00 00 0C 00 00 C2 96 03 00 00 61 00 26 00 0F 00 08 02 96 03 00 00 6C 00 26 00
#place keys - 1
)");
    // Sends a key down without a key up and returns what that traced; taking the traces also
    // empties them for the next key.
    auto run = [&](const KeyEvent& event) {
        player->keyDown(event);
        return traces.taken();
    };
    EXPECT_EQ(run(key('a', false)), "a ");
    EXPECT_EQ(run(key('b', false)), "");
    EXPECT_EQ(run(key(KeyEvent::kLeft, true)), "l ");
    // The number alone does not choose a block: isSpecialKey has to agree as well.
    EXPECT_EQ(run(key(KeyEvent::kF1 + 56, true)), "");  // "a" as a special key's number
}

TEST_F(InputTest, ADraggedClipFollowsTheMouse) {
    DisplayObject* box = player->child(1);  // at 100, 10
    // Matrices hold twips, 20 to a pixel, so 2200 reads as 110. The division drops what is less
    // than a pixel.
    auto at = [&] { return std::to_string(box->matrix.tx / 20) + "," + std::to_string(box->matrix.ty / 20); };
    auto drag = [&](int x, int y) {
        player->mouseMove(x, y);
        return at();
    };
    // The box is a plain shape, but startDrag takes a timeline. This one is tied to the box in
    // both directions for the length of the test.
    Timeline* clip = gcNew<Timeline>(player->gc, 0, player.get());
    clip->displayObject = box;
    box->timeline = clip;
    player->mouseMove(105, 15);
    // Taken at 105,15 with the box at 100,10, the clip keeps a distance of 5,5 from the mouse: at
    // 115,20 it stands at 110,15. The last four numbers limit the clip's position, not the
    // mouse's.
    player->startDrag(clip, false, true, 0, 0, 120, 30);
    EXPECT_EQ(drag(115, 20), "110,15");
    EXPECT_EQ(drag(190, 90), "120,30");  // held at the limits
    EXPECT_EQ(drag(120, 30), "115,25");  // and found where it was taken
    player->stopDrag();
    EXPECT_EQ(drag(0, 0), "115,25");
    // With the second argument true the clip's origin goes to the mouse itself, and with the third
    // false the four limits are not used.
    player->startDrag(clip, true, false, 0, 0, 0, 0);
    EXPECT_EQ(drag(33, 44), "33,44");
    player->stopDrag();

    // A third of each step cannot be kept, but no step adds to what is missing.
    Matrix triple;
    triple.setScaleFloat(3, 3);
    box->parent->setMatrix(triple);
    player->mouseMove(99, 90);
    player->startDrag(clip, false, false, 0, 0, 0, 0);
    // Ninety pixels of mouse are 30 for the box, from 33 to 3. One pixel is 20 twips, or 6 2/3
    // under the scaled parent; adding up steps cut to 6 would move it 540 twips, 27 pixels, and
    // leave it at 6.
    for (int x = 99; x >= 9; --x) drag(x, 90);
    EXPECT_EQ(at(), "3,44");
    player->stopDrag();
    box->timeline = player->rootMovie;
}

}  // namespace
