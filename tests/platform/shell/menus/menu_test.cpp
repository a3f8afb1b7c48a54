// What the user does by menus, shortcuts and the clipboard.
#include "platform/host/clipboard.h"
#include "platform/shell/menus/menus.h"
#include "player/core/file_dialogs.h"
#include "player/core/stage_view.h"
#include "player/movie/movie.h"
#include "tests/platform/shell/program_test.h"
#include "text/classic/editing/clipboard_text.h"
#include "vm1/object/ork1_object.h"

namespace {

using Lines = std::vector<std::string>;

// Runs each test in a program of its own with a menu bar. Tests send menu choices, keys and clicks
// to the host's window, then compare what the host has shown and what the movie has traced.
struct MenuTest : testing::Test {
    MenuTest() {
        // Asking for what was shown also clears it, so nothing from an earlier test is left to be
        // compared.
        host::shown();
        installMenuBar();
    }
    // Writes the source as a movie, opens it and lets it run for a while, so that its script has
    // set up menus and listeners before the test goes on. The window returned is the program's
    // first, and player is the one just opened.
    host::Window* open(const char* name, const std::string& source,
                       odc::Language language = odc::Language::kOd2) {
        player = application.open(makeMovie(name, source, language).c_str());
        host::step(200);
        return host::window(0);
    }
    // Moves the pointer there, then presses and releases button 2, which brings up the context
    // menu of whatever lies at that point.
    void click(int x, int y) {
        host::sendMouse(host::window(0), {.kind = host::MouseInput::kMove, .x = x, .y = y});
        host::sendMouse(host::window(0), {.kind = host::MouseInput::kDown, .x = x, .y = y, .button = 2});
        host::sendMouse(host::window(0), {.kind = host::MouseInput::kUp, .x = x, .y = y, .button = 2});
    }
    // Presses and releases a key with Ctrl held. The press may already close the window, and then
    // there is none to send the release to. A code is needed where the key has no text, as for
    // Return.
    void ctrl(const char* key, uint8_t code = host::kNoKey) {
        host::sendKey(host::window(0), {.key = code, .modifiers = host::kCtrl, .text = key});
        if (!host::window(0)) return;  // it was its last
        host::sendKey(host::window(0), {.key = code, .modifiers = host::kCtrl, .text = key, .down = false});
    }

    Application application;
    // Built from application, so it must be declared after it, and is destroyed before it.
    Traces traces{application};
    StandalonePlayer* player = nullptr;
};

TEST_F(MenuTest, EveryCommandActsFromItsMenuAndByItsShortcut) {
    host::Window* window =
        open("m.zmv", "#movie 8 100x100 20\n#box b 50 50 0000FF\n#place b - 1\n#frame +9\n");
    const Timeline& movie = *player->rootMovie;
    host::sendMenu(window, kViewMenu, 5);  // nothing is zoomed
    EXPECT_TRUE(player->stageView.zoomRectangle.isEmpty());
    host::sendMenu(window, kViewMenu, 4);
    // One step in halves what is visible: 50 of the 100 pixels, counted in twips. An empty
    // rectangle means that nothing is zoomed.
    EXPECT_EQ(player->stageView.zoomRectangle.width(), 50 * kTwipsPerPixel);
    ctrl("-");
    EXPECT_TRUE(player->stageView.zoomRectangle.isEmpty());
    ctrl("=");
    EXPECT_EQ(player->stageView.zoomRectangle.width(), 50 * kTwipsPerPixel);
    ctrl("0");
    EXPECT_EQ(player->stageView.stageMode.scale, StageMode::kNoScale);
    host::sendMenu(window, kViewMenu, 2);
    EXPECT_EQ(player->stageView.stageMode.scale, StageMode::kShowAll);
    host::sendMenu(window, kQualityMenu, 1);
    EXPECT_STREQ(player->qualityName(), "LOW");

    EXPECT_TRUE(movie.state & Timeline::kPlaying);
    ctrl("", 0x24);  // Return
    EXPECT_FALSE(movie.state & Timeline::kPlaying);
    // A stopped movie must stay on its frame while time passes, so the frame is noted, the host
    // goes on and the two are compared.
    const int32_t stoppedAt = movie.currentFrame;
    host::step(200);
    EXPECT_EQ(movie.currentFrame, stoppedAt);
    ctrl("r");
    EXPECT_EQ(movie.currentFrame, 0);
    host::sendMenu(window, kControlMenu, 7);
    EXPECT_FALSE(movie.state & Timeline::kLoop);

    ctrl("f");
    EXPECT_TRUE(player->isFullScreen());
    host::sendKey(window, {.key = 0x35});
    EXPECT_FALSE(player->isFullScreen());
    host::shown();
    host::sendMenu(window, kHelpMenu, 1);
    EXPECT_EQ(host::shown(), Lines{"Zindo Player\nZindo Player 10,0,22,87\n[OK]"});
    // The window must outlive both the shortcut and the menu item. The same Ctrl+W closes it once
    // the flag is off.
    player->trapsAllKeys = true;  // the movie gets them all
    ctrl("w");
    host::sendMenu(window, kFileMenu, 2);
    EXPECT_TRUE(host::window(0));
    player->trapsAllKeys = false;
    ctrl("w");
    EXPECT_FALSE(host::window(0));
}

TEST_F(MenuTest, KeysOfAGameAreNoCommands) {
    // The rule tested here: Ctrl with a letter is no command while the movie is using other keys,
    // nor for as long as Ctrl stays down if it was pressed during such use. Only a Ctrl pressed
    // with nothing else held makes commands. The listener traces each press and release with its
    // code, so a key that was taken as a command is missing from the trace.
    host::Window* window = open("game.zmv", R"(#movie 8 100x100 20
Key.addListener({onKeyDown: function() { trace("+" + Key.getCode()); },
                 onKeyUp: function() { trace("-" + Key.getCode()); }});
)");
    const host::KeyInput w{.key = 0x0D, .text = "w"}, f{.key = 0x03, .text = "f"}, left{.key = 0x7B};
    // The input is a copy, so w, f and left can be used again unchanged. ctrl sets just the
    // modifier that goes with a key; pressing the Ctrl key itself is an event of its own, sent
    // with control below.
    const auto send = [&](host::KeyInput input, bool down, bool ctrl = true, bool repeat = false) {
        input.down = down;
        input.repeat = repeat;
        if (ctrl) input.modifiers = host::kCtrl;
        host::sendKey(window, input);
    };
    send(w, true, false);
    send(w, true, true, true);  // Ctrl shoots while the player walks
    send(f, true);
    send(f, false);
    send(w, false);
    ASSERT_TRUE(host::window(0));
    EXPECT_FALSE(player->isFullScreen());
    // W is 87 and F is 70. The repeated press of W adds no second +87, and F neither fills the
    // screen nor gets lost.
    EXPECT_EQ(traces.take(), "+87 +70 -70 -87 ");

    send(left, true);  // of another player at the same keyboard
    send(w, true);
    send(w, false);
    send(left, false);
    EXPECT_EQ(traces.take(), "+37 +87 -87 -37 ");

    const host::KeyInput control{.key = 0x37};
    // The arrow is down before Ctrl, so Ctrl belongs to the game until it is released. W is
    // therefore traced and the window stays, although the arrow is up by then.
    send(left, true, false);
    send(control, true);  // and holds it while the hand goes from key to key
    send(left, false);
    send(w, true);
    send(w, false);
    send(control, false, false);
    EXPECT_EQ(traces.take(), "+37 +17 -37 +87 -87 -17 ");
    ASSERT_TRUE(host::window(0));

    // This time Ctrl goes down with nothing else held. F fills the screen and leaves no trace,
    // neither when pressed nor when released, and W closes the window in the end.
    send(control, true);
    send(f, true);  // a command, though the next one comes before this key is up
    send({.key = 0x0F, .text = "r"}, true);
    send(f, false);
    EXPECT_TRUE(player->isFullScreen());
    EXPECT_EQ(traces.take(), "+17 +82 ");  // there is nothing to rewind
    send({.key = 0x0F, .text = "r"}, false);
    send(w, true);
    EXPECT_FALSE(host::window(0));
}

TEST_F(MenuTest, KeysOpenTheMenusUnlessTheMovieWantsThem) {
    host::Window* window = open("keys.zmv", R"(#movie 8 100x100 20
createTextField("field", 1, 50, 0, 50, 20);
field.type = "input";
field.text = "abc";
onMouseDown = function() { Selection.setFocus("field"); };
Key.addListener({onKeyDown: function() { trace(Key.getCode()); }});
stop();)");
    const host::KeyInput f10{.key = 0x6D}, shiftF10{.key = 0x6D, .modifiers = host::kShift},
        menu{.key = 0x6E};
    // Nothing has the focus yet: F10 goes to the menu bar, and the menu key opens the movie's own
    // context menu, the one with the zoom items.
    host::sendKey(window, f10);
    host::sendKey(window, menu);
    Lines shown = host::shown();
    ASSERT_EQ(shown.size(), 2u);
    EXPECT_EQ(shown[0], "menu bar");
    EXPECT_NE(shown[1].find("\nZoom In"), std::string::npos);

    // Any click gives the field the focus through the script. This one is at 70, 70, below the
    // field, which ends at 20, so a menu with Paste can come only from the focus and not from the
    // pointer.
    host::sendMouse(window, {.kind = host::MouseInput::kDown, .x = 70, .y = 70, .button = 1});
    host::sendKey(window, shiftF10);
    shown = host::shown();
    ASSERT_EQ(shown.size(), 1u);
    EXPECT_NE(shown[0].find("\nPaste"), std::string::npos);  // of the field, though the mouse is elsewhere
    // A key that opened a menu is not passed on to the movie's listener.
    EXPECT_EQ(traces.take(), "");

    // Now the movie has a claim on every key: no menu opens, and F10 arrives as 121.
    player->trapsAllKeys = true;
    host::sendKey(window, f10);
    EXPECT_EQ(host::shown(), Lines{});
    EXPECT_EQ(traces.take(), "121 ");
}

TEST_F(MenuTest, TheOpenDialogPlaysAMovieOrTellsWhyNot) {
    const std::string second = makeMovie("second.zmv", "#movie 8 70x60\n");
    host::Window* window = open("first.zmv", "#movie 8 50x50\n");
    constexpr int kOpen = 2;
    // The answer has to be waiting before the menu item is chosen, because the dialog asks for it
    // during that call.
    host::answer(kOpen, {"/no/such.zmv"});
    host::sendMenu(window, kFileMenu, 1);
    const Lines shown = host::shown();
    // The dialog, the message and the dialog once more. For the second there is no answer left, so
    // it counts as cancelled and no window opens.
    ASSERT_EQ(shown.size(), 3u);  // asks again after it
    EXPECT_NE(shown[1].find("There is no such file."), std::string::npos);
    EXPECT_FALSE(host::window(1));

    host::answer(kOpen, {second});
    ctrl("o");
    ASSERT_TRUE(host::window(1));
    // The first movie is 50 wide and the chosen one 70, so the width shows which of them is
    // playing.
    EXPECT_EQ(host::frame(host::window(1)).width, 70);
}

// The clip covers the upper left 50 by 50 pixels, so a click at 20, 20 gets its menu and one at
// 80, 80 that of the movie. The movie's items try out the arguments and a caption that a built-in
// item has; the clip's twenty are more than a menu takes.
constexpr char kOrk1Menus[] = R"(#movie 8 100x100 20
#box b 50 50 0000FF
#clip c
#place b - 1
#end
#place c c 1
#frame +2
stop();
menu = new ContextMenu(function(owner, menu) { trace(owner + "<" + (menu == _root.menu)); });
menu.hideBuiltInItems();
menu.builtInItems.quality = true;
menu.customItems.push(new ContextMenuItem("One", function(owner, item) { trace(owner + ">" + item.caption); }));
menu.customItems.push(new ContextMenuItem("Hidden", null, false, true, false));
menu.customItems.push(new ContextMenuItem("Zoom In", null));
menu.customItems.push(new ContextMenuItem("Two", null, true, false));
for (i = 0; i < 20; i++) c["m" + i] = new ContextMenuItem("m" + i, null);
c.menu = new ContextMenu();
for (i = 0; i < 20; i++) c.menu.customItems.push(c["m" + i]);
)";

TEST_F(MenuTest, AMovieThatLaysItselfOutDoesSoWhileTheUserZoomsAndAfterwards) {
    host::Window* window = open("layout.zmv", R"(#movie 8 300x200 20
        Stage.addListener({onResize: function() { trace([Stage.scaleMode, Stage.width]); }});
        Stage.scaleMode = "noScale";)");
    EXPECT_EQ(traces.take(), "");
    ctrl("=");
    host::sendSize(window, 400, 300);
    // The movie is told the full 400 pixels of the window although the user is zoomed in, so its
    // layout does not depend on the zoom.
    EXPECT_EQ(traces.take(), "noScale,400 ");
    // The zoom began when 300 pixels were visible and halved them to 150. One step out doubles
    // that to 300, which is still less than the 400 the window has by now, so it takes a second
    // step to get back.
    ctrl("-");
    EXPECT_FALSE(player->stageView.showsActualSize()) << "300 of 400 pixels are shown";
    ctrl("-");
    EXPECT_TRUE(player->stageView.showsActualSize());
    host::sendSize(window, 500, 300);
    EXPECT_EQ(traces.take(), "noScale,500 ");
}

TEST_F(MenuTest, TheWayBackFromAZoomLeadsToTheWholeMovieInItsPlace) {
    constexpr int kZoomIn = 1;
    host::Window* window = open("corner.zmv", "#movie 8 333x201\n#box b 333 201 0000FF\n#place b - 1\n");
    // For one to eight steps in each mode, zooms in near the lower right corner and goes back by
    // as many. The size does not halve evenly, 333 / 2 being 166.5, so rounding errors that add up
    // over the steps would show.
    for (const StageMode::Scale scale : {StageMode::kShowAll, StageMode::kNoScale}) {
        player->setStageMode({scale});
        for (int steps = 1; steps < 9; ++steps) {
            SCOPED_TRACE(steps);
            for (int i = 0; i < steps; ++i) {
                click(330, 198);
                host::sendMenu(window, kMovieContextMenu, kZoomIn);
                EXPECT_FALSE(player->stageView.zoomRectangle.isEmpty());
            }
            const Rect closest = player->stageView.zoomRectangle;
            for (int i = 0; i < steps; ++i) {
                ctrl("-");
                const Rect shown = player->stageView.zoomRectangle;
                // Each step back must show more than the closest view, without reaching past the
                // right or upper edge of the movie, until the rectangle is empty again.
                EXPECT_TRUE(shown.isEmpty() || shown.width() > closest.width());
                EXPECT_TRUE(shown.isEmpty() || (shown.xmax <= 333 * kTwipsPerPixel && shown.ymin >= 0));
            }
            EXPECT_TRUE(player->stageView.zoomRectangle.isEmpty());
            // The far corner of the window must be the far corner of the movie once more. An
            // offset left over from the zoom would show here even though the rectangle is empty.
            const Point corner = player->stagePoint({333, 201});
            EXPECT_EQ(corner.x, 333 * kTwipsPerPixel);
            EXPECT_EQ(corner.y, 201 * kTwipsPerPixel);
        }
    }
}

TEST_F(MenuTest, AMovieOfTheFirstMachineShapesItsContextMenu) {
    host::Window* window = open("ork1.zmv", kOrk1Menus);
    click(80, 80);
    // The function given to the menu is called before it opens, with the object that was clicked
    // and the very menu that the script had set.
    EXPECT_EQ(traces.take(), "_level0<true ");
    // Hidden is invisible and Zoom In has the caption of a built-in item, so both are missing. Two
    // is disabled but still listed, with the separator it asked for.
    EXPECT_EQ(host::shown(), Lines{"\nOne\n-\nTwo\n-\nQuality\n-\nSettings...\nAbout Zindo Player"});
    host::sendMenu(window, kMovieContextMenu, 1);
    EXPECT_EQ(traces.take(), "_level0>One ");

    click(20, 20);  // the clip has a menu of its own, of which 15 items count
    const Lines shown = host::shown();
    ASSERT_EQ(shown.size(), 1u);
    EXPECT_NE(shown[0].find("\nm14\n-\nZoom In\nZoom Out\n100%"), std::string::npos) << shown[0];
    host::sendMenu(window, kMovieContextMenu, 17);
    EXPECT_FALSE(player->stageView.zoomRectangle.isEmpty());

    ctrl("2");
    click(80, 80);
    application.open(makeMovie("other.zmv", "#movie 8 50x50\n").c_str());
    player->openUrl(makeMovie("next.zmv", "#movie 8 50x50\n").c_str(), true);  // while the menu is open
    // The movie that made the menu has been replaced by now, so choosing One must not run its
    // function. The trace holds just what opening the menu left.
    host::sendMenu(window, kMovieContextMenu, 1);
    EXPECT_EQ(traces.take(), "_level0<true ");
}

TEST_F(MenuTest, AMovieOfTheSecondMachineShapesItsContextMenuAndUsesTheClipboard) {
    host::Window* window = open("ork2.zmv", R"(#movie 10 100x100 20
        var box:Sprite = new Sprite();
        box.graphics.beginFill(255);
        box.graphics.drawRect(0, 0, 50, 50);
        addChild(box);
        var menu:ContextMenu = new ContextMenu();
        menu.hideBuiltInItems();
        var item:ContextMenuItem = new ContextMenuItem("Item");
        menu.customItems.push(item, new ContextMenuItem("Copy"), null, new ContextMenuItem("Off", true, false));
        box.contextMenu = menu;
        menu.addEventListener("menuSelect", function(e:*):void {
          trace(e.type, e.mouseTarget == box, e.contextMenuOwner == box);
          removeChild(box);
          setTimeout(addChild, 1, box);
        });
        item.addEventListener("menuItemSelect", function(e:*):void { trace(e.type, e.target.caption); });
        trace(menu.clone().customItems.length, box.contextMenu.clone().builtInItems.zoom);

        function tell(work:Function):void {
          try { trace(work()); } catch (e:Error) { trace(e.errorID); }
        }
        var board:* = Clipboard.generalClipboard;
        tell(function():* { return new Clipboard(); });
        tell(function():* { return board.getData("tav:text"); });
        tell(function():* { return board.putData("tav:text", "x"); });
        stage.addEventListener("copy", function(e:*):void {
          board.clear();
          board.putData("tav:text", "caf\u00e9");
          board.putData("tav:html", "<b>x</b>");
          board.putData("numbers", [1, 2, 3]);
          board.putData("toString", box);
          board.putData("late", "early");
          board.setHandler("late", function():* { trace("rendering"); return "done"; });
          board.setHandler("tav:html", function():* { throw "not to be had"; });
          tell(function():* { board.putData(null, 1); });
          tell(function():* { return board.formats; });
        });
        stage.addEventListener("paste", function(e:*):void { trace(board.getData("tav:text"), board.getData("tav:rtf"), board.getData("numbers"), board.getData("toString") == box, board.getData("late"), board.getData("tav:html") === ""); });
        )",
                                odc::Language::kOd3);
    // The 4 counts the null that was pushed among the items, and the clone has its zoom item
    // hidden like the original. The three numbers are the errors for making a Clipboard, and for
    // reading and writing outside a paste or copy event.
    EXPECT_EQ(traces.take(), "4 false 2178 2179 2191 ");
    click(20, 20);
    // The null is skipped and Copy is left out for its built-in caption, while Off is listed
    // although disabled.
    EXPECT_EQ(host::shown(), Lines{"\nItem\n-\nOff\n-\nSettings...\nAbout Zindo Player"});
    host::sendMenu(window, kMovieContextMenu, 1);
    // The listener removes the box as soon as the menu is about to open. Choosing Item must reach
    // its listener all the same.
    EXPECT_EQ(traces.take(), "menuSelect true true menuItemSelect Item ");

    ctrl("c");
    // 2007 is the error for a null format, which adds nothing to the list. Formats that were given
    // a value and then a handler are listed once.
    EXPECT_EQ(traces.take(), "2007 tav:text,tav:html,numbers,toString,late ");
    EXPECT_EQ(getClipboardText(), "caf\u00e9");
    host::sendMenu(window, kEditMenu, 3);
    // For late the handler wins over the value set before it, and it runs only when the data is
    // read: "rendering" comes before the line that the paste listener traces. The handler that
    // throws reads as an empty string, and the format that nobody put as null.
    EXPECT_EQ(traces.take(), "rendering caf\u00e9 null 1,2,3 true done true ");
    // Text from elsewhere replaces everything the movie had put there, so all its other formats
    // read as null.
    setClipboardText("other");
    host::sendMenu(window, kEditMenu, 3);
    EXPECT_EQ(traces.take(), "other null null false null false ");
}

TEST_F(MenuTest, ALinkIsOfferedInLocalMoviesTooAndCutWhereSomebodyListens) {
    host::Window* window = open("links.zmv", R"(#movie 10 100x100 20
        function box(x:int):Sprite {
          var made:Sprite = addChild(new Sprite()) as Sprite;
          made.graphics.beginFill(255);
          made.graphics.drawRect(x, 0, 50, 100);
          made.contextMenu = new ContextMenu();
          made.contextMenu.hideBuiltInItems();
          return made;
        }
        box(0).contextMenu.link = new URLRequest("http://site.example/page");
        box(50).addEventListener("cut", function(e:Event):void { trace(e.type); });
        stage.addEventListener("mouseDown", function(e:MouseEvent):void { stage.focus = e.target as InteractiveObject; });)",
                                odc::Language::kOd3);
    // The left box has the link and the right one the listener for cut. With the built-in items
    // hidden, the link alone has to bring Copy Link into the menu.
    click(20, 20);
    const Lines shown = host::shown();
    ASSERT_EQ(shown.size(), 1u) << "the menu, and no error";
    EXPECT_NE(shown[0].find("Copy Link"), std::string::npos) << shown[0];
    // The mouse button moves the focus to the left box and then to the right one. Cut is allowed,
    // and reaches the movie, only where the box in focus has a listener for it.
    for (const bool isHeard : {false, true}) {
        host::sendMouse(window,
                        {.kind = host::MouseInput::kDown, .x = isHeard ? 70 : 20, .y = 20, .button = 1});
        EXPECT_EQ(player->mayEdit(event_calls::EditCommand::kCut), isHeard);
        host::sendMenu(window, kEditMenu, 1);
        EXPECT_EQ(traces.take(), isHeard ? "cut " : "");
    }
}

TEST_F(MenuTest, AMovieSwitchesEditItemsButNotThoseOfATextThatCanBeSelected) {
    host::Window* const window = open("editor.zmv", R"(#movie 10 100x100 20
        var menu:ContextMenu = new ContextMenu();
        menu.clipboardMenu = true;
        menu.clipboardItems.copy = true;
        var page:Sprite = addChild(new Sprite()) as Sprite, field:TextField = addChild(new TextField()) as TextField;
        page.graphics.beginFill(255);
        page.graphics.drawRect(0, 0, 50, 100);
        page.contextMenu = field.contextMenu = menu;
        field.type = "input";
        field.x = 50;
        field.text = "text";
        for each (var type:String in ["copy", "paste"]) page.addEventListener(type, function(e:Event):void { trace(e.type); });
        field.addEventListener("change", function(e:Event):void {
          trace(field.text);
          menu.clipboardItems.copy = menu.clipboardItems.selectAll = false;
        });
        stage.addEventListener("mouseDown", function(e:MouseEvent):void { stage.focus = e.target as InteractiveObject; });)",
                                      odc::Language::kOd3);
    setClipboardText("other ");
    constexpr int kCopyItem = 2, kPasteItem = 3;
    // The left click gives the object the focus through the movie's own listener, and the right
    // click opens the menu there. Returns what the movie traced from the chosen item.
    const auto choose = [&](int x, int item) {
        host::sendMouse(window, {.kind = host::MouseInput::kDown, .x = x, .y = 5, .button = 1});
        host::sendMouse(window, {.kind = host::MouseInput::kUp, .x = x, .y = 5, .button = 1});
        click(x, 5);
        host::sendMenu(window, kTextContextMenu, item);
        return traces.take();
    };
    // The field starts at 50, so 52 puts the caret before its text. That is why the pasted "other
    // " ends up in front of "text".
    constexpr int kOnPage = 20, kOnField = 52;
    EXPECT_EQ(choose(kOnPage, kCopyItem), "copy ");
    // The page listens for paste, but its menu never switched that item on, so nothing happens. In
    // the field the same menu does not hold Paste back, because its text can be selected.
    EXPECT_EQ(choose(kOnPage, kPasteItem), "");
    EXPECT_EQ(choose(kOnField, kPasteItem), "other text ");
    // By now all are off. It is the menu for editing all the same.
    host::shown();
    click(kOnPage, 5);
    EXPECT_NE(host::shown().back().find("Paste"), std::string::npos);
}

TEST_F(MenuTest, AMovieOfTheFirstMachineKeepsItsContextMenuInOneOfTheSecond) {
    makeMovie("guest.zmv", R"(#movie 8
#box b 50 50 0000FF
#place b - 1
createTextField("label", 2, 0, 0, 50, 20);
label.selectable = false;
menu = new ContextMenu();
menu.hideBuiltInItems();
menu.customItems.push(new ContextMenuItem("Guest", function(owner) { trace(owner); }));
)");
    host::Window* window = open("host.zmv", R"(#movie 10 100x100 20
#box c 100 100 FFFFFF
#place c - 1
var loader:Loader = addChild(new Loader()) as Loader;
loader.load(new URLRequest("guest.zmv"));
)",
                                odc::Language::kOd3);
    // Gives the loader time to fetch the guest, whose menu does not exist before that.
    host::step(500);
    // The label is 20 high and cannot be selected, so a click on it must bring up the menu of the
    // guest and not one for text, just as on the box below.
    for (const int y : {10, 40}) {  // on the label, and below it
        click(20, y);
        EXPECT_EQ(host::shown(), Lines{"\nGuest\n-\nSettings...\nAbout Zindo Player"});
    }
    host::sendMenu(window, kMovieContextMenu, 1);
    // In its own function the guest is still _level0, although it plays inside another movie.
    EXPECT_EQ(traces.take(), "_level0 ");
}

// Like a frame or a tint, which clicks go through. A clip with a menu of its own keeps that above them.
TEST_F(MenuTest, TextsAndButtonsBelowAVeilKeepTheirContextMenus) {
    // The veil at depth 5 covers the whole stage and has no menu. Only the group, at 6, lies above
    // it; the knob, the field and the others have to be found through it.
    open("veil.zmv", R"(#movie 8 100x100 20
#box b 20 20 0000FF
#button knob b b b b
#end
#clip card
#place b - 1
#end
#place knob knob 1 0 0
#place card dialog 3 0 30
createTextField("field", 1, 60, 0, 40, 20);
createTextField("covered", 2, 0, 30, 40, 20);
dialog.swapDepths(3);
dialog.onPress = function() {};
createTextField("label", 4, 30, 0, 20, 20);
label.selectable = false;
createEmptyMovieClip("veil", 5);
veil.beginFill(0, 10);
veil.lineTo(100, 0);
veil.lineTo(100, 100);
veil.lineTo(0, 100);
createEmptyMovieClip("group", 6).attachMovie("card", "piece", 1, {_x: 80});
for (var name in {knob: 1, dialog: 1, field: 1, covered: 1, label: 1, group: 1})
    this[name].menu = new ContextMenu(function(owner) { trace(owner); });
menu = knob.menu;
)");
    // The knob and the field keep their menus below the veil. At 40, 10 the label cannot be
    // selected, and at 10, 40 the dialog, which takes presses, lies over the covered field, so
    // both clicks go to the movie, as does the one where there is only the veil.
    const struct {
        int x, y;
        const char* owner;
    } places[] = {{10, 10, "_level0.knob "}, {70, 10, "_level0.field "}, {90, 10, "_level0.group "},
                  {40, 10, "_level0 "},      {10, 40, "_level0 "},       {70, 70, "_level0 "}};
    for (const auto& place : places) {
        host::shown();
        click(place.x, place.y);
        EXPECT_EQ(traces.take(), place.owner);
        // Only the field can be edited at these points, so only there the menu has Paste.
        EXPECT_EQ(host::shown().back().find("Paste") != std::string::npos, place.x == 70 && place.y == 10);
    }
}

// Where it shows something. The empty stage is the main movie's, and so is a level without a menu.
TEST_F(MenuTest, AMovieInALevelHasItsOwnContextMenu) {
    // Builds the script for a menu with a single item, which traces its owner when chosen, so that
    // a test can tell whose menu it got.
    const auto withMenu = [](const std::string& name) {
        return "menu = new ContextMenu();\nmenu.hideBuiltInItems();\nmenu.customItems.push(new "
               "ContextMenuItem(\"" +
               name + "\", function(owner) { trace(owner); }));\n";
    };
    makeMovie("level.zmv", "#movie 8\n#box b 20 50 0000FF\n#place b - 1\n" + withMenu("Level"));
    makeMovie("plain.zmv",  // what it calls its menu is the game's own
              "#movie 8\n#box b 20 50 0000FF\n#place b - 1 40 0\n"
              "menu = {onSelect: function(item) { trace(\"wrong\"); }};\n");
    host::Window* window =
        open("shell.zmv", "#movie 8 100x100 20\n" + withMenu("Shell") +
                              "loadMovieNum(\"level.zmv\", 5);\nloadMovieNum(\"plain.zmv\", 6);\n");
    host::step(500);
    // The box of level 5 covers 0 to 20 and that of level 6 covers 40 to 60, with empty stage
    // between them. Level 6 has a variable called menu that is no ContextMenu, so the main movie's
    // serves there, and its onSelect must not run.
    const struct {
        int x;
        const char *item, *owner;
    } places[] = {{10, "Level", "_level5 "}, {30, "Shell", "_level0 "}, {50, "Shell", "_level0 "}};
    for (const auto& place : places) {
        click(place.x, 20);
        EXPECT_EQ(host::shown(),
                  Lines{std::string("\n") + place.item + "\n-\nSettings...\nAbout Zindo Player"});
        host::sendMenu(window, kMovieContextMenu, 1);
        EXPECT_EQ(traces.take(), place.owner);
    }
}

TEST_F(MenuTest, FileDialogsNameTheSiteThatAsks) {
    open("asks.zmv", "#movie 8 50x50\n");
    const SecurityContext& local = *player->securityContextOfRoot();
    const FileFilter filters[] = {{"Pictures", "*.jpg;*.png"}, {"", "none"}};
    // This answers one dialog only. The next one finds no answer and returns an empty path.
    host::answer(0, {"/a.jpg", "/b.png"});
    EXPECT_EQ(chooseFiles(nullptr, local, Choose::kFiles, filters), (Lines{"/a.jpg", "/b.png"}));
    // The suggested name has several kinds of wide and unbreakable space in a row. The dialog
    // shows them as a single space, which keeps the real ending next to the rest of the name.
    EXPECT_EQ(chooseSavePath(nullptr, local, "my photo.jpg \u00A0\u3000 \u2003  .desktop"), "");  // cancelled
    EXPECT_EQ(host::shown(),
              (Lines{"Choose files for localhost", "Save the file from localhost\nmy photo.jpg .desktop"}));
}

TEST_F(MenuTest, MoviesKnowTheInputMethodAndCanTurnItOff) {
    // Set before the movie opens, because its script asks at once, and turned off at the end, as
    // it belongs to the host and not to this program.
    host::setInputMethod(true);
    open("ime.zmv", R"(#movie 8 50x50
trace(System.capabilities.hasIME + " " + System.IME.getEnabled() + " " + System.IME.getConversionMode());
trace(System.IME.setEnabled(1) + " " + System.IME.setEnabled(false) + " " + System.IME.getEnabled());
trace(System.IME.getConversionMode() + " " + System.IME.setConversionMode("KOREAN") + " " + System.IME.KOREAN);
)");
    // The number 1 is not accepted as true and changes nothing, while false turns the input method
    // off. After that the mode is ALPHANUMERIC_HALF instead of UNKNOWN, and a request for another
    // mode is refused.
    EXPECT_EQ(traces.take(), "true true UNKNOWN false true false ALPHANUMERIC_HALF false KOREAN ");
    host::setInputMethod(false);
}

}  // namespace
