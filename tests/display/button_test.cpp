// Buttons: what they show, run and play while the mouse and the keyboard focus come and go.
#include "display/bitmap_cache.h"
#include "display/display_list.h"
#include "foundation/key_event.h"
#include "player/core/input.h"
#include "player/core/playback.h"
#include "player/movie/sound_information.h"
#include "tests/display/drawing/picture_test.h"
#include "tests/support/playing_sounds.h"

namespace {

constexpr char kBoxes[] = R"(#box red 20 20 FF0000
#box green 20 20 00FF00
#box blue 20 20 0000FF
#box area 20 20 000000
)";

// Code that traces a letter.
std::string tracing(char letter) {
    char code[32];
    snprintf(code, sizeof code, " 96 03 00 00 %02X 00 26 00", letter);
    return code;
}

// A button of 20 by 20 pixels, red, green when the mouse is on it, blue when pressed. It traces each change
// of its state, 1 to 9, and the Enter key as "k". `flags` 1: it is tracked as a menu.
std::string button(const char* name, int flags) {
    auto record = [](const char* uses, const char* what) {
        return std::string(" ") + uses + " $" + what + " 01 00 00 00";
    };
    std::string text = std::string("#tag 34 $") + name + (flags ? " 01" : " 00") + " 1F 00" +
                       record("01", "red") + record("02", "green") + record("04", "blue") +
                       record("08", "area") + " 00";
    char block[32];
    for (int i = 0; i < 9; ++i) {
        snprintf(block, sizeof block, " 0C 00 %02X %02X", 1 << i & 255, 1 << i >> 8);
        text += block + tracing(char('1' + i));
    }
    return text + " 00 00 00 1A" + tracing('k') + "\n";
}

class ButtonTest : public PictureTest {
  protected:
    // Places the buttons "a" at 0, 0 and "b" at 40, 0. The next frame disables "a".
    void showButtons(int version, int flags) {
        show("#movie " + std::to_string(version) + " 80x60 12\n" + kBoxes + button("a", flags) +
             button("b", flags) + "#place a a 1\n#place b b 2 40 0\n#frame\na.enabled = false;\n");
    }

    // What the buttons look like, and the code that has run since the last time.
    std::string state() {
        paint();
        auto letter = [&](int x) {
            return std::string(1, at(x, 5) == 0xFF0000   ? 'R'
                                  : at(x, 5) == 0x00FF00 ? 'G'
                                  : at(x, 5) == 0xFF     ? 'B'
                                                         : '?');
        };
        return letter(5) + letter(45) + " " + traces.taken();
    }
    std::string mouse(const char* action, int x) {
        switch (*action) {
            case 'd':
                player->mouseDown(x, 5);
                break;
            case 'u':
                player->mouseUp(x, 5);
                break;
            default:
                player->mouseMove(x, 5);
        }
        return state();
    }

    Traces traces{&globals};
};

struct MouseStep {
    const char* action;
    int x;
    const char* expected;
};
struct MouseCase {
    const char* name;
    int flags;
    std::vector<MouseStep> steps;
};
class MouseOnButtons : public ButtonTest, public testing::WithParamInterface<MouseCase> {};

TEST_P(MouseOnButtons, ShowAndRunWhatBelongsToEachChange) {
    showButtons(8, GetParam().flags);
    EXPECT_EQ(state(), "RR ");
    for (const MouseStep& step : GetParam().steps)
        EXPECT_EQ(mouse(step.action, step.x), step.expected) << step.action << step.x;
}

INSTANTIATE_TEST_SUITE_P(
    Display, MouseOnButtons,
    testing::Values(
        MouseCase{"click",
                  0,
                  {{"move", 5, "GR 1 "},
                   {"move", 6, "GR "},
                   {"down", 6, "BR 3 "},
                   {"up", 6, "GR 4 "},
                   {"move", 30, "RR 2 "}}},
        MouseCase{"draggedOutAndBack",
                  0,
                  {{"move", 5, "GR 1 "},
                   {"down", 5, "BR 3 "},
                   {"move", 45, "GR 5 "},
                   {"move", 5, "BR 6 "},
                   {"up", 5, "GR 4 "}}},
        MouseCase{"releasedOnTheOther",
                  0,
                  {{"move", 5, "GR 1 "}, {"down", 5, "BR 3 "}, {"move", 45, "GR 5 "}, {"up", 45, "RG 7 1 "}}},
        MouseCase{"fromOneToTheOther", 0, {{"move", 5, "GR 1 "}, {"move", 45, "RG 2 1 "}}},
        // In a menu the pressed mouse goes from item to item.
        MouseCase{"menu",
                  1,
                  {{"move", 5, "GR 1 "},
                   {"down", 5, "BR 3 "},
                   {"move", 45, "RB 9 8 "},
                   {"up", 45, "RG 4 "},
                   {"down", 30, "RR 2 "},
                   {"move", 5, "BR 8 "}}}),
    [](const auto& info) { return info.param.name; });

TEST_F(ButtonTest, DisabledOnesStayUp) {
    showButtons(8, 0);
    mouse("move", 5);
    player->gotoFrameAndRun(1);
    EXPECT_EQ(mouse("down", 5), "RR ");
    EXPECT_EQ(mouse("up", 5), "RR ");
    EXPECT_EQ(mouse("move", 45), "RG 1 ");
}

TEST_F(ButtonTest, AFrameShowsWhereTheKeysAre) {
    KeyEvent tab;
    tab.key = KeyEvent::kTab;
    tab.isSpecialKey = true;
    constexpr uint32_t kYellow = 0xFFFF00;
    for (int version : {8, 9}) {
        showButtons(version, 0);
        player->keyDown(tab);
        paint();
        EXPECT_TRUE(at(1, 1) == kYellow && at(18, 18) == kYellow && at(10, 10) != kYellow) << version;
        player->keyDown(tab);
        paint();
        EXPECT_TRUE(at(1, 1) != kYellow && at(41, 1) == kYellow) << version;
    }
    // It can be switched off for all, and on for one.
    player->displayList.focusRectEnabled = false;
    player->invalidateFocusRect();
    paint();
    EXPECT_NE(at(41, 1), kYellow);
    player->input.focus.object->setFocusRect(1);
    player->invalidateFocusRect();
    paint();
    EXPECT_EQ(at(41, 1), kYellow);
    // It goes along when the content around it scrolls.
    DisplayObject& parent = *player->input.focus.object->parent;
    BitmapCache::ensure(parent)->state = {BitmapCache::kScrollRect, 30 * 20, 0, 60 * 20, 20 * 20};
    parent.invalidate();
    player->invalidateFocusRect();
    paint();
    EXPECT_TRUE(at(11, 1) == kYellow && at(41, 1) != kYellow);
}

TEST_F(ButtonTest, KeysPressTheOneWithTheFocus) {
    showButtons(9, 0);
    KeyEvent tab, enter;
    tab.key = KeyEvent::kTab;
    tab.isSpecialKey = true;
    enter.key = KeyEvent::kEnter;
    enter.isSpecialKey = true;
    player->keyDown(tab);
    EXPECT_EQ(state(), "GR 1 ");
    player->keyDown(enter);
    EXPECT_EQ(state(), "BR k k 3 ");  // the key itself is heard by both
    // The mouse comes and goes on the same button: it stays pressed, and nothing runs twice.
    EXPECT_EQ(mouse("move", 5), "BR ");
    EXPECT_EQ(mouse("move", 30), "BR ");
    player->keyUp(enter);
    EXPECT_EQ(state(), "GR 4 ");
    player->keyDown(tab);
    EXPECT_EQ(state(), "RG 2 1 ");
}

// Up to version 8 both have one button; the keys have left it at "a" while the mouse rests on "b".
TEST_F(ButtonTest, TheMousePressesWhatItPointsAtAfterTheKeysWereElsewhere) {
    showButtons(8, 0);
    KeyEvent tab, enter;
    tab.key = KeyEvent::kTab;
    enter.key = KeyEvent::kEnter;
    tab.isSpecialKey = enter.isSpecialKey = true;
    EXPECT_EQ(mouse("move", 45), "RG 1 ");
    player->keyDown(tab);
    player->keyDown(enter);
    player->keyUp(enter);
    EXPECT_EQ(state(), "GR 2 1 k k 3 4 ");
    EXPECT_EQ(mouse("down", 45), "RB 2 1 3 ");
    EXPECT_EQ(mouse("up", 45), "RG 4 ");
    // What a key holds down is not released and pressed once more.
    player->keyDown(tab);
    player->keyDown(enter);
    EXPECT_EQ(state(), "BR 2 1 k k 3 ");
    EXPECT_EQ(mouse("down", 5), "BR ");
    EXPECT_EQ(mouse("up", 5), "GR 4 ");
    player->keyUp(enter);
    EXPECT_EQ(state(), "GR ");
    // One that is dragged there is not pressed.
    player->keyDown(tab);
    mouse("down", 30);
    player->keyDown(tab);
    state();
    EXPECT_EQ(mouse("move", 45).find('3'), std::string::npos);
}

// A button of the first kind knows only its release. Its area is a clip, which counts with its first frame.
TEST_F(ButtonTest, FirstKindAndSounds) {
    show(std::string("#movie 4 80x60 12\n") + kBoxes + R"(#clip area2
#place area - 1 10 0
#frame
#remove 1
#end
#tag 14 $beep 0C 02 00 00 00 80 80
#tag 7 $old 07 $red 01 00 00 08 $area2 02 00 00 00)" +
         tracing('k') + R"(
#tag 17 $old 00 00 $beep 04 07 00 00 00 $beep 00
#place old - 1
)");
    EXPECT_EQ(mouse("move", 5), "R? ");
    EXPECT_EQ(mouse("move", 15), "R? ");
    EXPECT_EQ(playsOfSounds(globals), "7 ");
    EXPECT_EQ(mouse("down", 15), "R? ");
    EXPECT_EQ(mouse("up", 15), "R? k ");
    EXPECT_EQ(playsOfSounds(globals), "7 1 ");
}

// Offsets, lengths and characters come from the movie and may be anything.
TEST_F(ButtonTest, DamagedOnesDoNoHarm) {
    const char* const buttons[] = {
        "00",                               // nothing at all
        "00 1F 00 0F $red 01 00",           // a record that ends too early
        "00 FF FF 0F $red 01 00 00 00 00",  // code behind the end
        "00 0B 00 0F $red 01 00 00 00 00 01 00 FF FF 01 00 FF FF 01 00 FF FF",  // blocks in one another
        "00 0B 00 0F $self 01 00 00 00 00 00 00 FF FF",                         // itself
        "00 0B 00 0F $loop 01 00 00 00 00 00 00 FF FF",                         // a clip that holds itself
    };
    for (const char* data : buttons) {
        std::string source = "#movie 8 80x60 12\n";
        source += kBoxes;
        source += "#tag 39 $loop 01 00 86 06 06 01 00 $loop 00 40 00 00 00\n#tag 34 $self ";
        source += data;
        source += "\n#tag 17 $self 00 00 $red FF\n#place self - 1\n";
        show(source);
        player->playback.badContent = false;
        mouse("move", 5);
        mouse("down", 5);
        mouse("up", 5);
    }
}

}  // namespace
