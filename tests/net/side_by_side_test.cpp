#include "tests/api/integration/od3_movies.h"
#include "text/classic/editing/clipboard_text.h"

// A page and an advertisement of another site in one window: whose the user's clicks, keys and texts are.
namespace {

using Lines = std::vector<std::string>;

constexpr uint8_t kX = 0x07, kTab = 0x30;

// The page has a field on the left, the advertisement a picture on the right, and below it a field of its
// own. Both try to open a page of theirs whenever they hear of the user.
class SideBySide : public Od3Movies {
  protected:
    SideBySide() { host::browsed(); }

    static constexpr const char* kAdvertisement = R"(
#box picture 50 50 FF0000
#place picture - 1
#clip spy
#end
#place spy spy 2
#on key=120
trace("spied x");
#end
        createTextField("own", 3, 0, 50, 50, 20);
        own.type = "input";
        own.border = true;
        function use(what) {
            System.setClipboard("ad " + what);
            getURL("$b/shop" + what, "_blank");
        }
        Mouse.addListener({onMouseDown: function() { use("Click"); }});
        Key.addListener({onKeyDown: function() { use("Key" + Key.getCode()); }});
        onEnterFrame = function() { Selection.setFocus(null); Selection.setFocus(own); };
    )";

    void open(const std::string& page) {
        serve("a/main.zmv", page);
        playUrl("$a/main.zmv");
    }
    void clickAt(int x, int y) {
        for (const auto kind : {host::MouseInput::kDown, host::MouseInput::kUp})
            host::sendMouse(player->window(), {.kind = kind, .x = x, .y = y, .button = 1});
        host::step(100);
    }
    void type(const std::string& letter) {
        for (const bool down : {true, false})
            host::sendKey(player->window(), {.key = kX, .text = letter, .down = down});
        host::step(100);
    }
    // The pages that have been opened.
    Lines pages() {
        Lines found = host::browsed();
        for (std::string& page : found) page.erase(0, std::string("http://").size());
        for (std::string& page : found) page = page[0] + page.substr(page.find('/'));
        return found;
    }
    std::string textOfPage() {
        trace.clear();
        type("?");
        return trace;
    }
    void checkThatEachHasItsOwn() {
        clickAt(10, 10);
        EXPECT_EQ(pages(), Lines{"a/click"});
        type("x");
        EXPECT_EQ(pages(), Lines{});
        EXPECT_EQ(trace.find("spied"), trace.npos);
        EXPECT_EQ(textOfPage(), "x?\n");
        EXPECT_EQ(getClipboardText(), "page");

        clickAt(70, 10);  // now it has the keyboard, too
        EXPECT_EQ(pages(), Lines{"b/shopClick"});
        type("x");
        EXPECT_EQ(pages(), Lines{"b/shopKey88"});
        clickAt(70, 60);
        EXPECT_EQ(pages(), Lines{"b/shopClick"});
        type("x");
        EXPECT_EQ(pages(), Lines{"b/shopKey88"});
        EXPECT_EQ(getClipboardText(), "ad Key88");
    }
};

TEST_F(SideBySide, AnAdvertisementGetsOnlyItsOwnClicksKeysAndTexts) {
    const std::string oldPage = movie(R"(
        createTextField("field", 1, 0, 0, 50, 50);
        field.type = "input";
        field.onChanged = function() { trace(this.text); };
        createEmptyMovieClip("ad", 2)._x = 50;
        then(function() {
            loader = new MovieClipLoader();
            loader.onLoadInit = next;
            loader.loadClip("$b/ad.zmv", ad);
        });
        onMouseDown = function() {
            System.setClipboard("page");
            if (_xmouse < 50) getURL("$a/click", "_blank");
        };
        next();)");
    const std::string page = od3(R"(
        var field:TextField = addChild(new TextField()) as TextField;
        field.width = field.height = 50;
        field.type = "input";
        field.addEventListener("change", function(e:Event):void { trace(field.text); });
        stage.addEventListener("mouseDown", function(e:Event):void {
            Clipboard.generalClipboard.putData(ClipboardFormat.TEXT, "page");
            if (mouseX < 50) navigateToURL(new URLRequest("$a/click"), "_blank");
        });
        load("$b/ad.zmv", function(loader:Loader):void { loader.x = 50; });
        next();)");
    const std::string advertisement = od3(R"(
        var own:TextField = addChild(new TextField()) as TextField;
        own.y = 50; own.width = 50; own.height = 20;
        own.type = "input";
        own.border = true;
        function use(what:String):void {
            try { Clipboard.generalClipboard.putData(ClipboardFormat.TEXT, "ad " + what); } catch (e:Error) {}
            try { navigateToURL(new URLRequest("$b/shop" + what), "_blank"); } catch (e:Error) {}
        }
        addEventListener("mouseDown", function(e:Event):void { use("Click"); });
        addEventListener("keyDown", function(e:KeyboardEvent):void { use("Key" + e.keyCode); });
        addEventListener("enterFrame", function(e:Event):void { stage.focus = null; stage.focus = own; });)",
                                          "#box picture 50 50 FF0000\n#place picture - 1\n");
    const std::string oldAdvertisement = movie(kAdvertisement);
    const struct {
        const char* what;
        const std::string &page, &advertisement;
        int density = 1;
    } cases[] = {{"both of the first machine", oldPage, oldAdvertisement},
                 {"a page of the second machine", page, oldAdvertisement},
                 {"both of the second machine", page, advertisement},
                 {"a scaled screen", oldPage, oldAdvertisement, 2}};
    for (const auto& each : cases) {
        SCOPED_TRACE(each.what);
        host::setScreenDensity(each.density);
        serve("b/ad.zmv", each.advertisement);
        open(each.page);
        checkThatEachHasItsOwn();
    }
    host::setScreenDensity(1);
}

// Some hide while they ask their site, and show themselves again after a wrong password. Or the page does
// that, with a form of a third site.
TEST_F(SideBySide, AnAdvertisementDoesNotGetWhatTheUserTypesIntoAFormThatWasHiddenForAMoment) {
    serve("b/ad.zmv", movie(kAdvertisement));
    const std::string form = R"(
        var field:TextField = addChild(new TextField()) as TextField;
        field.width = field.height = 50;
        field.type = "input";
        field.addEventListener("change", function(e:Event):void { trace(field.text); });)";
    const std::string advertisement = R"(
        load("$b/ad.zmv", function(loader:Loader):void { loader.x = 50; });
        next();)";
    serve("c/form.zmv", od3(form));
    const std::string hidesItself = form + R"(
        field.addEventListener("keyDown", function(e:KeyboardEvent):void {
            field.removeEventListener("keyDown", arguments.callee);
            removeChild(field);
            setTimeout(addChild, 500, field);
        });)";
    const std::string hidesAnother = R"(
        load("$c/form.zmv", function(loader:Loader):void {
            setTimeout(removeChild, 1000, loader);
            setTimeout(addChildAt, 1500, loader, 0);
        });)";
    for (const auto& [page, typed] : {std::pair(hidesItself, "?\n"), std::pair(hidesAnother, "x?\n")}) {
        open(od3(page + advertisement));
        clickAt(10, 10);
        type("x");
        host::step(2000);
        EXPECT_EQ(textOfPage(), typed);
    }
}

// From the name to the password, whatever lies between them.
TEST_F(SideBySide, TheTabKeyPassesNoFieldOfAnotherSiteOnItsWayThroughAForm) {
    serve("b/ad.zmv",
          movie("createTextField('own', 1, 0, 20, 50, 5); own.type = 'input'; own.tabIndex = 1;"));
    open(movie(R"(
        for (var i = 0; i < 2; i++) {
            var field = createTextField("field" + i, i, 0, i * 50, 50, 20);
            field.type = "input";
            field.tabIndex = i + 1;
        }
        Selection.addListener({onSetFocus: function(from, to) { trace(to._name); }});
        createEmptyMovieClip("ad", 2);
        then(function() {
            loader = new MovieClipLoader();
            loader.onLoadInit = next;
            loader.loadClip("$b/ad.zmv", ad);
        });
        next();)"));
    trace.clear();
    for (int i = 0; i < 4; ++i) host::sendKey(player->window(), {.key = kTab});
    EXPECT_EQ(trace, "field0\nfield1\nundefined\nfield0\n");
}

TEST_F(SideBySide, AMovieOfTheNetworkClosesOnlyItsOwnWindow) {
    const std::string own = writeFile("own.zmv", "");
    const odc::Bytes local =
        odc::buildMovie("#movie 8 100x100\nonMouseDown = function() { fscommand('quit'); };\n").bytes;
    writeFile("own.zmv", {local.begin(), local.end()});
    StandalonePlayer* const other = application.open(own.c_str());
    serve("a/main.zmv", movie("fscommand('quit');"));
    ASSERT_TRUE(application.open(withSites("$a/main.zmv").c_str()));
    struct Wait {
        static bool isOver(void*) { return !host::window(1); }
    };
    EXPECT_TRUE(host::stepUntil(Wait::isOver, nullptr, 10000));
    EXPECT_FALSE(application.isQuitting());
    host::sendMouse(other->window(), {.kind = host::MouseInput::kDown, .button = 1});
    host::step(200);
    EXPECT_TRUE(application.isQuitting());
}

}  // namespace
