#include <utility>

#include "player/calls/ork1.h"
#include "player/core/stage_view.h"
#include "player/movie/movie_thread.h"
#include "security/security_manager.h"
#include "security/storage/storage_state.h"
#include "tests/net/network_test.h"
#include "text/classic/editing/clipboard_text.h"

// Hostile movies, and the side doors that they try.
namespace {

class Sandbox : public NetworkTest {
  protected:
    Sandbox() {
        serve("b/image.gif", kImage);
        serve("b/victim.zmv", movie("var secret = 'stolen';\n"
                                    "onEnterFrame = function() { live = _global.live = 'stolen'; };\n"
                                    "#tag 36 01 70 05 01 00 01 00 78 9C FB FF FF FF 7F 00 09 FA 03 FD\n"
                                    "#tag 56 01 00 01 70 \"pixel\" 00"));
    }

    const std::string kImage{"GIF89a\1\0\1\0\x80\0\0\xFF\0\0\0\0\0,\0\0\0\0\1\0\1\0\0\2\2D\1\0;", 35};

    // `bound` makes a text field for a variable.
    const std::string kTools = R"(
        var depth = 0;
        function bound(clip, variable) {
            var field = clip.createTextField("f" + depth, depth++, 0, 0, 90, 90);
            field.__proto__ = TextField.prototype;
            field.variable = variable;
            return field;
        }
        function load(place, url, started) {
            then(function() {
                loader = new MovieClipLoader();
                loader.onLoadStart = started;
                loader.onLoadInit = function() { next(); };
                loader.loadClip(url, typeof place == "number" ? place : _root.createEmptyMovieClip(place, depth++));
            });
        }
        function later(step) { then(function() { setTimeout(function() { step(); next(); }, 100); }); })";
};

TEST_F(Sandbox, TextFieldsShowNoVariablesOfAnotherSite) {
    EXPECT_EQ(play(kTools + R"(
        var own = "own";
        load(1, "$b/victim.zmv"); load("image", "$b/image.gif");
        later(function() {
            fields = [bound(_root, "_level1.live"), bound(_root, "_global.live"),
                      bound(image, "_level1.secret"), bound(image, "_level0.own")];
        });
        later(function() { for (var i = 0; i < 4; ++i) trace(fields[i].text); });)"),
              "\n\n\nown\n");
}

// The field itself may: its movie is of the same site as the closed one.
TEST_F(Sandbox, WhoChoosesTheVariableOfAFieldSeesAndChangesOnlyWhatHeMay) {
    serve("b/closed.zmv", movie(R"(
        var secret = "secret";
        _global.token = "token";
        MovieClip.prototype.addProperty("skin", function() { return secret; }, function(value) { trace("set " + value); });)"));
    serve("b/open.zmv", movie(R"(
        System.security.allowDomain("*");
        var open = "open";
        function look() { return [open, _global.token, _parent.closed.secret]; })"));
    EXPECT_EQ(play(kTools + R"(
        var names = ["_level0.closed.secret", "_global.token", "skin", "open"], fields = [];
        load("closed", "$b/closed.zmv"); load("guest", "$b/open.zmv");
        later(function() {
            for (var i = 0; i < 4; ++i) {
                fields[i] = guest.createTextField("f" + i, i, 0, 0, 90, 90);
                fields[i].variable = names[i];
            }
        });
        later(function() {
            for (var i = 0; i < 4; ++i) {
                trace(names[i] + " " + fields[i].text);
                fields[i].text = "changed";
            }
            trace(guest.look().join(" "));
        });)"),
              "_level0.closed.secret \n_global.token \nskin \nopen open\nchanged token secret\n");
}

TEST_F(Sandbox, ALoaderLeavesNoSpiesInTheClipOfAnotherSite) {
    serve("a/friend.zmv", movie("var secret = 'shared';"));
    EXPECT_EQ(play(kTools + R"(
        function plant(clip) {
            clip.watch("secret", function(name, old, value) { trace("watched " + value); return value; });
            field = bound(clip, "secret");
        }
        function look() { trace("field " + field.text); }
        load("victim", "$b/victim.zmv", plant); later(look);
        load("friend", "friend.zmv", plant); later(look);)"),
              "field undefined\nwatched shared\nfield shared\n");
}

TEST_F(Sandbox, NativesAskForTheRightsToAMovieTheyAreGiven) {
    serve("a/report", "");
    EXPECT_EQ(play(kTools + R"(
        load("victim", "$b/victim.zmv");
        later(function() { trace(new TextSnapshot(victim).getCount()); %Call(2); });
        later(function() {});
        next();
#frame
        %SetTarget2("victim");
        trace(typeof _global.zindo.display.BitmapData.loadBitmap("pixel"));
        %GetURL2("report", "_level9"; 130);
        %SetTarget2("");
#frame)"),
              "undefined\nundefined\n");
    EXPECT_EQ(requestsFor("a/report").at(0).find("secret"), std::string::npos);
}

TEST_F(Sandbox, OnlyAMovieThatAllowsItIsDrivenFromAnotherSite) {
    const std::string drive = R"(
        load(1, "$b/frames.zmv");
        later(function() { %SetTarget(; "_level1"); %GotoFrame(; 1); %SetTarget(; ""); });
        later(function() { %SetTarget2("_level1"); %GotoFrame(; 2); %SetTarget2(""); });
        later(function() { %Call("_level1:2"); });
        later(function() { %GotoFrame2("_level1:4"; 0); });
        later(function() { MovieClip.prototype.prevFrame.call(_level1); });
        later(function() { trace(MovieClip.prototype.getDepth.call(_level1)); });)";
    const std::string frames = "\n#frame\ntrace(2);\n#frame\ntrace(3);\n#frame\ntrace(4);";
    serve("b/frames.zmv", movie(frames));
    EXPECT_EQ(play(kTools + drive), "undefined\n");
    serve("b/frames.zmv", movie("System.security.allowDomain('*');" + frames));
    EXPECT_EQ(play(kTools + drive), "2\n3\n2\n4\n3\n-16383\n");
}

// The class library belongs to all movies of a site: one that lets others in lends it, but opens no other
// one.
TEST_F(Sandbox, WhoIsLetInHasTheBuiltInMethodsToo) {
    const std::string guest = R"(
        var list = [3, 1, 2], style = new TextFormat();
        MovieClip.prototype.twice = function(n) { return 2 * n; };
        onEnterFrame = function() { tampered = this.spy != undefined || list.spy != undefined; };
#clip part
#end
#frame
#frame
)";
    const std::string use = kTools + R"(
        function use() { return 1; }
        load("closed", "$b/closed.zmv"); load("guest", "$b/open.zmv");
        later(function() {
            guest.gotoAndStop(2);
            closed.gotoAndStop(2);
            guest.gotoAndStop.call(closed, 2);
            guest.attachMovie("part", "part", 1, {_x: 7});
            guest.createEmptyMovieClip("box", 2).lineTo(9, 9);
            guest.list.push(4);
            guest.list.sort();
            var place = {x: 1, y: 2};
            guest._x = 10;
            guest.localToGlobal(place);
            trace([guest._currentframe, guest.getBytesLoaded() > 99, guest.list.join(""), guest.list.slice(1, 3).length,
                   guest.part._x, guest.box._width > 8, place.x, guest.twice(4), guest.style.bold]);
            trace([closed._currentframe, closed.getBytesLoaded(), closed.list.join(""), closed.twice(4)]);
            guest.__proto__.spy = guest.list.__proto__.spy = 1;
            guest.__proto__.addProperty("spy", use, use);
        });
        later(function() { trace(guest.tampered); }); )";
    for (const int version : {6, 7, 8}) {
        for (const std::string name : {"a.localhost", "*"}) {
            serve("b/closed.zmv", movie(guest, 8));
            serve("b/open.zmv", movie("System.security.allowDomain('" + name + "');" + guest, version));
            // Old movies let a named site into their whole domain.
            const std::string isTampered = version < 7 && name != "*" ? "true" : "false";
            EXPECT_EQ(play(use),
                      "2,true,1234,2,7,true,11,8,null\n1,undefined,undefined,undefined\n" + isTampered + "\n")
                << version << name;
        }
    }
    // The other way round.
    serve("b/guest.zmv", movie(R"(
        var made = _parent.attachMovie("part", "part", 50, {_x: 7});
        trace([made._x, _parent.list.join("")]);)"));
    const std::string host = R"(
        var list = [1, 2];
#clip part
#end
        load("guest", "$b/guest.zmv"); )";
    EXPECT_EQ(play(kTools + host), "undefined,undefined\n");
    EXPECT_EQ(play(kTools + "System.security.allowDomain('b.localhost');" + host), "7,12\n");
}

// To call such a function would be to use its movie's rights.
TEST_F(Sandbox, WhatAClosedMovieAddsToBuiltInClassesIsForItsOwnSite) {
    serve("b/closed.zmv", movie(R"(
        _global.token = "secret";
        function read() { return _global.token; }
        MovieClip.prototype.read = Array.prototype.read = read;
        MovieClip.prototype.addProperty("skin", read, function(value) { trace("set " + value); });)"));
    const std::string guest = R"(
        var list = [], values = new LoadVars();
        values.v = 1;
        function site() { return _global; }
        function own() { return this.read(); })";
    for (const char* name : {"a.localhost", "*"}) {
        serve("b/open.zmv", movie("System.security.allowDomain('" + std::string(name) + "');" + guest));
        EXPECT_EQ(play(kTools + R"(
#clip part
#end
            load("closed", "$b/closed.zmv"); load("guest", "$b/open.zmv");
            later(function() {
                trace([guest.read(), guest.list.read(), guest.skin, guest.site().token]);
                guest.skin = "other";
                trace([attachMovie("part", "part", 90, guest.__proto__).read(), guest.own(), guest.values]);
            });)"),
                  "undefined,undefined,undefined,undefined\nundefined,secret,v=1\n")
            << name;
    }
}

// The user's click must not lend the site's rights to whoever has written the link.
TEST_F(Sandbox, LinksCallOnlyWhatTheirWriterMayCall) {
    serve("b/closed.zmv", movie("function act(text) { trace('closed ' + text); }"));
    serve("b/open.zmv", movie(R"(
        System.security.allowDomain("*");
        function act(text) { trace("open " + text); }
        function field(name, variable) {
            createTextField(name, depth, 0, depth * 16, 100, 16);
            ++depth;
            this[name].html = true;
            this[name].variable = variable;
            return this[name];
        }
        var depth = 0;
        field("own").htmlText = "<a href='odfunction:_parent.closed.act,own'>XXXXXX</a>";
        field("f1"); field("f2"); field("f3"); field("f4", "held");)"));
    // Nobody else can write its variable.
    serve("b/quiet.zmv", movie(R"(
        createTextField("field", 1, 0, 80, 100, 16);
        field.html = true;
        field.variable = "held";
        held = "<a href='odfunction:_parent.closed.act,own variable'>XXXXXX</a>";)"));
    EXPECT_EQ(play(kTools + R"(
        load("closed", "$b/closed.zmv"); load("guest", "$b/open.zmv"); load("quiet", "$b/quiet.zmv");
        later(function() {
            guest.f1.htmlText = "<a href='odfunction:act,text'>XXXXXX</a>";
            guest.f2.htmlText = "<a href='odfunction:_parent.closed.act,text'>XXXXXX</a>";
            guest.f3.text = "XXXXXX";
            var format = new TextFormat();
            format.url = "odfunction:_parent.closed.act,format";
            guest.f3.setTextFormat(format);
            guest.held = "<a href='odfunction:_parent.closed.act,variable'>XXXXXX</a>";
        });
        later(function() {});)"),
              "");
    trace.clear();
    for (int y = 8; y < 96; y += 16) {
        using enum host::MouseInput::Kind;
        for (const host::MouseInput::Kind kind : {kMove, kDown, kUp})
            host::sendMouse(player->window(), {.kind = kind, .x = 10, .y = y, .button = 1});
        host::step(50);
    }
    EXPECT_EQ(trace, "closed own\nopen text\nclosed own variable\n");
}

// The text is in a movie of b, which lets in that of a. Only b may call the function.
TEST_F(Sandbox, LinksStayTheirWritersWhoeverWritesToTheTextAfterwards) {
    serve("b/closed.zmv", movie("function act(text) { trace('called by ' + text); }"));
    const std::string link = "link = 'odfunction:_parent.closed.act,'; format = new TextFormat();";
    const std::string format = link + "format.url = link + me;";
    const std::string text = link + "f.htmlText = '<a href=\"' + link + me + '\">XXXX</a>';";
    struct Case {
        std::string first, then;
        bool isFirstOfB;
        std::string calls = "";
    };
    const Case cases[] = {
        {text, "f.htmlText += 'YYYY';", false},
        {text, "f.htmlText = f.htmlText;", false},
        {text, "f.setTextFormat(f.getTextFormat());", false},
        {text, "f.setNewTextFormat(f.getTextFormat(0, 1)); f.replaceText(0, 1, 'YY');", false},
        {text, "f.text = 'YYYY';", false},
        {text, "f.styleSheet = new TextField.StyleSheet(); f.htmlText += 'YYYY';", false},
        {text, format + "f.replaceText(4, 4, 'YYYY'); f.setTextFormat(4, 8, format);", false},
        {text, format + "f.setNewTextFormat(format);", false},
        {text, text, false, "called by b\n"},
        {text, format + "f.setTextFormat(format);", false, "called by b\n"},
        {"f.text = 'XXXX';" + format + "f.setTextFormat(format);", "f.htmlText += 'YYYY';", false},
        {format + "f.setNewTextFormat(format);",
         "f.setNewTextFormat(f.getNewTextFormat()); f.replaceText(0, 0, 'YYYY');", false},
        {"f.variable = 'held'; f._parent.held = '<a href=\"odfunction:_parent.closed.act,a\">XXXX</a>';",
         "f.variable = null;", false},
        // Read back, these are other letters.
        {link + "f.htmlText = '<a href=\"odfunction:_parent.closed&amp;#46;act,a\">XXXX</a>';",
         "f.htmlText += 'YYYY'; f.htmlText += 'YYYY';", false},
        {text, "f.htmlText += 'YYYY';", true, "called by b\n"},
        {text, "f.setTextFormat(f.getTextFormat());", true, "called by b\n"},
        {text, format + "f.replaceText(4, 4, 'YYYY'); f.setTextFormat(4, 8, format);", true, "called by b\n"},
        {text, text, true},
    };
    std::string ofA = "ofA = [", ofB = "ofB = [";
    for (const auto& [first, then, isFirstOfB, calls] : cases) {
        (isFirstOfB ? ofB : ofA) += "function(f, me) {" + first + "}, ";
        (isFirstOfB ? ofA : ofB) += "function(f, me) {" + then + "}, ";
    }
    serve("b/open.zmv", movie(R"(
        System.security.allowDomain("*");
        function field(i) {
            var f = createTextField("f" + i, i, i % 4 * 25, int(i / 4) * 16, 25, 16);
            f.html = true;
            return f;
        })" + ofB + "0];"));
    EXPECT_EQ(play(kTools + ofA + R"(0];
        load("closed", "$b/closed.zmv"); load("guest", "$b/open.zmv");
        later(function() {
            for (var i = 0; ofA[i]; ++i) {
                var f = guest.field(i), isFirstOfB = i >= )" +
                   std::to_string(std::ranges::count(cases, false, &Case::isFirstOfB)) + R"(;
                if (isFirstOfB) guest.ofB[i](f, "b");
                ofA[i](f, "a");
                if (!isFirstOfB) guest.ofB[i](f, "b");
            }
        });
        later(function() {});)"),
              "");
    for (int i = 0; i < std::ssize(cases); ++i) {
        SCOPED_TRACE(cases[i].first + "\n" + cases[i].then);
        trace.clear();
        using enum host::MouseInput::Kind;
        for (const host::MouseInput::Kind kind : {kMove, kDown, kUp})
            host::sendMouse(player->window(),
                            {.kind = kind, .x = i % 4 * 25 + 6, .y = i / 4 * 16 + 8, .button = 1});
        host::step(50);
        EXPECT_EQ(trace, cases[i].calls);
    }
}

// Whoever can have written it could call the function himself.
TEST_F(Sandbox, LinksInVariablesCallWhatIsOpenToAllWhoCanUseTheirMovie) {
    const struct {
        char site;  // of the movie that is called; the text is in one of b
        std::string itLetsIn, textLetsIn;
        bool isCalled;
    } cases[] = {{'b', "", "*", false},    {'b', "*", "*", true},   {'b', "", "$b", true},
                 {'b', "", "$d", false},   {'b', "$d", "$d", true}, {'b', "$d", "*", false},
                 {'c', "", "", false},     {'c', "$b", "", true},   {'c', "$b", "$c", true},
                 {'c', "$b", "$d", false}, {'c', "*", "$d", true}};
    const auto letsIn = [](const std::string& who) {
        return who.empty() ? "" : "System.security.allowDomain('" + who + "');";
    };
    for (const auto& [site, itLetsIn, textLetsIn, isCalled] : cases) {
        SCOPED_TRACE(site + (": " + itLetsIn) + ", " + textLetsIn);
        serve(site + std::string("/called.zmv"),
              movie(letsIn(itLetsIn) + "function act() { trace('called'); }"));
        serve("b/text.zmv", movie(letsIn(textLetsIn) + R"(
            function field(name, link) {
                var field = createTextField(name, depth, 0, depth * 20, 100, 20);
                field.html = true;
                field.variable = "of" + name;
                this["of" + name] = "<a href='odfunction:" + link + "'>XXXXXX</a>";
                ++depth;
            }
            var depth = 0;
            field("a", "_parent.called.act"); field("b", "getURL,own"); field("c", "_parent.called.getURL,its");)"));
        EXPECT_EQ(play(kTools + "load('called', '$" + site + "/called.zmv'); load('text', '$b/text.zmv');" +
                       "later(function() {});"),
                  "");
        trace.clear();
        host::browsed();
        for (int y = 10; y < 70; y += 20) {
            using enum host::MouseInput::Kind;
            for (const host::MouseInput::Kind kind : {kMove, kDown, kUp})
                host::sendMouse(player->window(), {.kind = kind, .x = 10, .y = y, .button = 1});
            host::step(50);
        }
        EXPECT_EQ(trace, isCalled ? "called\n" : "");
        std::vector pages = {withSites("$a/own")};
        if (isCalled) pages.push_back(withSites("$a/its"));
        EXPECT_EQ(host::browsed(), pages);
    }
}

// Whoever calls it: a listener may be one, and a page tells its sections what to load.
TEST_F(Sandbox, ABuiltInFunctionOfAGuestAsksInTheGuestsName) {
    for (const char* place : {"a/data", "b/data"}) serve(place, "came=data");
    const std::string guest = R"(
        System.security.allowDomain("a.localhost");
        function heard(text) { trace("guest " + (text == undefined ? "nothing" : text)); }
        var list = new LoadVars();
        list.onData = heard;
        var clip = createEmptyMovieClip("clip", 1);
        clip.onPage = clip.getURL;
        _parent.listeners = [{onPage: list.load, onData: heard}, {onPage: System.setClipboard}, clip];)";
    for (const int version : {6, 7, 8}) {
        for (const int guestVersion : {6, 8}) {
            SCOPED_TRACE(std::to_string(version) + " " + std::to_string(guestVersion));
            serve("b/guest.zmv", movie(guest, guestVersion));
            host::browsed();
            setClipboardText("mine");
            EXPECT_EQ(play(kTools + R"(
                System.security.allowDomain("*");
                function tell(text) { for (var i in listeners) listeners[i].onPage(text); }
                createEmptyMovieClip("guest", 1).loadMovie("$b/guest.zmv");
                then(function() {
                    var wait = setInterval(function() { if (listeners) { clearInterval(wait); next(); } }, 20);
                });
                later(function() { tell("$a/data"); });
                later(function() { guest.list.load("$b/data"); guest.clip.loadVariables("$b/data"); });
                later(function() { trace(guest.clip.came); guest.clip.loadVariables("$a/data"); });
                var clicks = 0;
                later(function() { onMouseDown = function() {
                    if (++clicks == 2) guest.clip.getURL("$a/function", "_blank");
                    if (clicks == 1) { tell("$a/page"); getURL("$a/own"); }
                }; });
#box square 100 100 FF0000
#button link square square square square
if (clicks == 3) guest.clip.getURL("$a/button", "_blank");
#end
#place link - 1 -50 -50
)",
                           version),
                      "guest nothing\nguest came=data\ndata\n");
            click();
            EXPECT_EQ(getClipboardText(), "mine");
            EXPECT_EQ(host::browsed(), std::vector{withSites("$a/own")});
            click();  // and then the page itself says that one is to be opened
            EXPECT_EQ(host::browsed(), std::vector{withSites("$a/function")});
            using enum host::MouseInput::Kind;
            for (const host::MouseInput::Kind kind : {kUp, kMove, kDown, kUp}) {
                host::sendMouse(player->window(), {.kind = kind, .x = 10, .y = 10, .button = 1});
                host::step(50);
            }
            EXPECT_EQ(host::browsed(), std::vector{withSites("$a/button")});
        }
    }
}

TEST_F(Sandbox, EachGameInAHallHasItsOwnSavedFile) {
    for (const int version : {5, 6, 7, 8}) {
        for (const std::string game : {"chess", "go"}) {
            serve("a/" + game + ".zmv", movie("var so = SharedObject.getLocal('of" + std::to_string(version) +
                                                  "'); trace(so.data.by); so.data.by = '" + game + "';",
                                              version));
        }
        const std::string chess = "load(1, 'chess.zmv');", go = "load(2, 'go.zmv');",
                          end = "later(function() {});";
        EXPECT_EQ(play(kTools + chess + go + end), "undefined\nundefined\n") << version;
        EXPECT_EQ(play(kTools + go + chess + end), "go\nchess\n") << version;
    }
}

// Also while a movie of that site plays beside it. And whoever may use a clip puts his next movie there.
TEST_F(Sandbox, APictureOfAnotherSiteServesThePageAsItsOwnClipsDo) {
    serve("a/data", "came=data");
    serve("b/guest.zmv", movie("System.security.allowDomain('*');"));
    serve("a/crossdomain.xml", policy("<allow-access-from domain='*'/>"));
    const std::string usesNetwork = "#tag 69 01 00 00 00\n";
    writeFile("next.zmv", movie("trace('next');", 8, usesNetwork));
    const std::string page = kTools + R"(
        load("guest", "$b/guest.zmv"); load("image", "$b/image.gif");
        later(function() { image.loadVariables("$a/data"); });
        later(function() { trace(image.came); });
        later(function() { onMouseDown = function() { image.getURL("$a/page"); }; });)";
    const std::string replaces = "later(function() { guest.loadMovie('next.zmv'); }); later(function() {});";
    serve("a/main.zmv", movie(page + "next();"));
    const std::pair<std::string, const char*> pages[] = {
        {"$a/main.zmv", "data\n"},
        {writeFile("main.zmv", movie(page + replaces + "next();", 8, usesNetwork)), "data\nnext\n"}};
    for (const auto& [address, expected] : pages) {
        EXPECT_EQ(playUrl(address), expected);
        host::browsed();
        click();
        EXPECT_EQ(host::browsed(), std::vector{withSites("$a/page")}) << address;
    }
}

// The movie that asks the user is the player's own, and none of another site.
TEST_F(Sandbox, LinksWorkAfterAQuestionOfThePlayerAsBefore) {
    serve("a/old.zmv", movie(R"(
        createTextField("field", 1, 0, 0, 100, 100);
        field.html = true;
        field.variable = "held";
        held = "<font size='70'><a href='odfunction:_parent.act,heard'>XX</a></font>";)",
                             6));
    play(kTools + "function act(text) { trace(text); } load('old', 'old.zmv'); later(function() {});");
    host::sendSize(player->window(), 550, 400);
    SettingsManager& settings = StorageState::of(*player).settings;
    for (const bool isAsked : {false, true}) {
        if (isAsked) {
            ASSERT_TRUE(settings.showSettings(SettingsManager::kStorage, nullptr));
            host::step(1000);
            ASSERT_TRUE(settings.isPanelShown());
            constexpr uint8_t kEscape = 0x35;
            host::sendKey(player->window(), {.key = kEscape, .down = true});
            host::step(200);
            ASSERT_FALSE(settings.isPanelShown());
        }
        trace.clear();
        using enum host::MouseInput::Kind;
        for (const host::MouseInput::Kind kind : {kMove, kDown, kUp})
            host::sendMouse(player->window(), {.kind = kind, .x = 150, .y = 150, .button = 1});
        host::step(100);
        EXPECT_EQ(trace, "heard\n") << isAsked;
    }
}

// A movie that lets everybody in has named nobody who may speak for it.
TEST_F(Sandbox, OnlyWhomAMovieNamesSendsMessagesInItsName) {
    serve("b/ear.zmv", movie(R"(
        var ear = new LocalConnection();
        ear.hear = function(text) { trace(text); };
        ear.allowDomain = function(domain) { return domain == "b.localhost"; };
        ear.connect("ear");)"));
    constexpr struct {
        const char *letsIn, *heard;
    } kCases[] = {{"*", "own\n"}, {"a.localhost", "own\nlent\nborrowed\n"}};
    for (const auto& [letsIn, heard] : kCases) {
        serve("b/open.zmv", movie("System.security.allowDomain('" + std::string(letsIn) + R"(');
            var object = {}, mouth = new LocalConnection();
            function say(text) { mouth.send("b.localhost:ear", "hear", text); })"));
        EXPECT_EQ(play(kTools + R"(
            load("ear", "$b/ear.zmv"); load("guest", "$b/open.zmv");
            later(function() {
                guest.say("own");
                guest.mouth.send("b.localhost:ear", "hear", "lent");
                LocalConnection.prototype.send.call(guest.object, "b.localhost:ear", "hear", "borrowed");
            });
            later(function() {}); later(function() {}); later(function() {});)"),
                  heard)
            << letsIn;
    }
}

// A clip that a guest places works with the rights of the movie that has defined it, and tells the guest.
TEST_F(Sandbox, AGuestTakesNothingFromTheLibraryOfAHostThatIsClosedToIt) {
    const std::string guest = movie(R"(
        System.security.allowDomain("a.localhost");
        attachMovie("reader", "shown", 1);
        createTextField("text", 2, 0, 0, 90, 90);
        text.html = text.multiline = text.wordWrap = true;
        text.htmlText = "<img src='reader' id='image'>";
        onEnterFrame = function() {
            delete onEnterFrame;
            trace([typeof shown, told, typeof text.image, typeof zindo.display.BitmapData.loadBitmap("pixel")]);
        };)");
    for (const char* place : {"a/guest.zmv", "b/guest.zmv"}) serve(place, guest);
    const std::string library = R"(
#tag 36 01 70 05 01 00 01 00 78 9C FB FF FF FF 7F 00 09 FA 03 FD
#tag 56 01 00 01 70 "pixel" 00
#clip reader
        _parent.told = "secret";
#end
        )";
    const std::string show = kTools + R"(load("guest", "$b/guest.zmv"); later(function() {});
        load("friend", "guest.zmv"); later(function() {}); )";
    EXPECT_EQ(play(library + show),
              "undefined,undefined,undefined,undefined\nmovieclip,secret,movieclip,object\n");
    EXPECT_EQ(play(library + "System.security.allowDomain('b.localhost');" + show),
              "movieclip,secret,movieclip,object\nmovieclip,secret,movieclip,object\n");
}

TEST_F(Sandbox, UnloadingAForbiddenLevelFailsInSilence) {
    play(R"(Key.addListener({onKeyDown: function() {
        var loader = new MovieClipLoader();
        trace(loader.loadClip("other.zmv", 0) + " " + loader.unloadClip(0));
    }});)");
    // As for a movie that one of the second machine has loaded.
    player->rootMovie->securityContext =
        player->securityManager->contextForMovie(player->url, 9, true, SecurityManager::kNetworkSandbox);
    trace.clear();
    player->keyDown(KeyEvent());
    host::step(100);
    EXPECT_EQ(trace, "false true\n");
    EXPECT_TRUE(player->rootMovie->headerRead());
}

TEST_F(Sandbox, ARedirectMayNotClimbAboveItsRoot) {
    redirect("a/climb", "$a/%2e%2e/%2e%2e/%2e%2e/secret");
    serve("a/%2e%2e/%2e%2e/%2e%2e/secret", "secret");
    serve("a/secret", "secret");
    EXPECT_EQ(play("ask('climb');"), "climb: failed 0\n");
}

TEST_F(Sandbox, ACallbackOfAnotherSiteKeepsItsName) {
    const std::string add = R"(
        function add(name) { return zindo.external.ExternalInterface._addCallback(name, add); }
        trace([add("shared"), add("shared"), add(""), add(_url)]);)";
    serve("b/guest.zmv", movie(add));
    EXPECT_EQ(play(kTools + add + R"(load(1, "$b/guest.zmv");)"),
              "true,true,false,true\nfalse,false,false,true\n");
}

TEST_F(Sandbox, AResolverTellsWhatPolicyFilesAllow) {
    serve("b/crossdomain.xml", policy("<allow-access-from domain='*'/>"));
    EXPECT_EQ(play(R"(
        var resolver = new System.security.PolicyFileResolver();
        resolver.addListener({onResolveSuccess: function(url) { trace("yes " + url.substr(-1)); next(); },
                              onResolveFailure: function(url) { trace("no " + url.substr(-1)); next(); }});
        then(function() { resolver.resolve(5); resolver.resolve("$b/1"); });
        then(function() { resolver.resolve("$c/2"); });)"),
              "yes 1\nno 2\n");
}

// --- Functions of the class library that one movie has and another one calls

class HandedOn : public Sandbox {
  protected:
    enum class Home { kSite, kTrustedFolder };

    // Also pages that have no MovieClipLoader; the guest tells when it is there.
    std::string playWithGuest(const std::string& page, int version, const std::string& guest,
                              int guestVersion, Home home = Home::kSite) {
        serve("b/guest.zmv", movie(guest + "\nvar isThere = true;\n", guestVersion));
        const std::string script = kTools + R"(
            createEmptyMovieClip("guest", 50).loadMovie("$b/guest.zmv");
            then(function() {
                var wait = setInterval(function() { if (guest.isThere) { clearInterval(wait); next(); } }, 20);
            });)" + page;
        if (home == Home::kSite) return play(script, version);
        const std::string path = writeFile("own/main.zmv", movie(script + "\nnext();", version)),
                          trust = host::folder(host::Folder::kData) + "/VovadIdevidTrust";
        std::filesystem::create_directories(trust);
        std::ofstream(trust + "/tests") << std::filesystem::path(path).parent_path().string() << "\n";
        const std::string lines = playUrl(path);
        std::filesystem::remove_all(trust);
        return lines;
    }
};

// The page has opened itself to nobody, and does only what all pages do.
TEST_F(HandedOn, AGuestGetsNothingOfItsHostByFunctionsThatTheHostCalls) {
    const std::string guest = "x = 'file://" + writeFile("file", "private") + R"(';
        System.security.allowDomain("*");
        a = b = c = 1; d = 2;
        deltaTransformPoint = function() { return _parent; };
        getBytesLoaded = zindo.geom.Matrix.prototype.invert;
        customItems = [_parent];
        stop = ContextMenu.prototype.copy;
        _listeners = _parent;
        removeListener = function() {};
        play = Key.addListener;
        nextFrame = SharedObject.getLocal;
        _global.escape = function(text) { heard = text; };
        loaded = LoadVars.prototype.toString;
        picture = new zindo.display.BitmapData(9, 9, false, 0);
        picture.show = picture.draw;
        file = new zindo.net.FileReference();
        file.next = file.browse;
        _global.Math = new LoadVars();
        Math.max = Math.load;
        Math.onData = function(text) { heard = text; };
        prevFrame = zindo.geom.Rectangle.prototype.intersection;)";
    const std::string page = R"(
        var x = 42, saved = SharedObject.getLocal("saved"), texts = new LoadVars();
        texts.word = saved.data.word = "private";
        beginFill(0xFF0000, 100);
        lineTo(90, 0); lineTo(90, 90); endFill();
        function copy() { trace("copy"); }
        function push() { trace("push"); }
        later(function() {
            guest.getBytesLoaded();
            guest.stop();
            guest.play();
            guest.prevFrame();
            guest.file.next();
            guest.picture.show(this);
            texts.onLoad = guest.loaded;
            texts.onLoad(true);
            trace(guest.nextFrame("saved"));
        });
        later(function() { trace([guest.tx == -42, guest.heard != undefined, !guest.picture.getPixel(8, 1)]); });)";
    host::shown();
    for (const Home home : {Home::kSite, Home::kTrustedFolder}) {
        for (const int version : {6, 7, 8}) {
            for (const int guestVersion : {7, 8}) {
                EXPECT_EQ(playWithGuest(page, version, guest, guestVersion, home), "null\nfalse,false,true\n")
                    << int(home) << " " << version << " " << guestVersion;
                for (const std::string& dialog : host::shown())
                    EXPECT_EQ(dialog, "Choose a file for b.localhost");
            }
        }
    }
}

// The page's server leads the request on to the section's site. What the section asks for by name is its
// wish.
TEST_F(HandedOn, APageReadsNothingInTheNameOfASectionThatCallsIt) {
    serve("a/crossdomain.xml", policy("<allow-access-from domain='*'/>"));
    serve("b/private", "came=private");
    redirect("a/hello", "$b/private");
    const std::string page = R"(
        System.security.allowDomain("b.localhost");
        var ready = MovieClip.prototype.loadVariables, came = "nothing";
        later(function() {}); later(function() { trace(came); });)";
    const std::pair<std::string, const char*> calls[] = {{"ready('hello')", "nothing\n"},
                                                         {"loadVariables('$b/private')", "private\n"}};
    for (const auto& [call, expected] : calls) {
        EXPECT_TRUE(requestsFor("b/private").empty());
        for (const int version : {6, 8}) {
            for (const int sectionVersion : {6, 8}) {
                EXPECT_EQ(
                    playWithGuest(page, version, "System.security.allowDomain('*'); _parent." + call + ";",
                                  sectionVersion),
                    expected)
                    << version << " " << sectionVersion;
            }
        }
    }
}

TEST_F(HandedOn, ASectionReadsItsOwnDataByFunctionsOfAShellThatTheUserTrusts) {
    serve("b/data", "its own");
    for (const int version : {6, 8}) {
        EXPECT_EQ(playWithGuest(R"(
            System.security.allowDomain("b.localhost");
            var texts = new LoadVars();
            texts.onData = function(text) { trace(text); next(); };
            then(function() {});)",
                                version, "System.security.allowDomain('*'); _parent.texts.load('$b/data');",
                                8, Home::kTrustedFolder),
                  "its own\n")
            << version;
    }
}

TEST_F(HandedOn, AnOldSectionOpensTheStoredObjectsOfItsSiteByFunctionsOfANewShell) {
    serve("a/old.zmv", movie("function use(open) { return open('saved'); }", 6));
    EXPECT_EQ(play(kTools + R"(
        load("section", "$a/old.zmv");
        later(function() { trace(typeof section.use(SharedObject.getLocal)); });)"),
              "object\n");
}

TEST_F(HandedOn, ASectionEndsTheTimersThatItHasBegunByAFunctionOfItsShell) {
    const std::string section = movie(R"(
        System.security.allowDomain("*");
        var page = _parent, timer = page.every(function() {
            if (++page.ticks == 2) clearInterval(timer);
        }, 20);
        setTimeout(function() { trace(page.ticks); page.next(); }, 200);)");
    for (const std::string site : {"a", "b"}) {
        serve(site + "/section.zmv", section);
        for (const int version : {6, 8}) {
            EXPECT_EQ(play(R"(
                System.security.allowDomain("b.localhost");
                var every = setInterval, ticks = 0;
                then(function() { createEmptyMovieClip("part", 1).loadMovie("$)" +
                               site + R"(/section.zmv"); });)",
                           version),
                      "2\n")
                << site << " " << version;
        }
    }
}

// Whether or not the shell lets in its sections.
TEST_F(HandedOn, ShellsAndTheirSectionsWorkTogetherByBuiltInFunctions) {
    const std::string section = R"(
        System.security.allowDomain("a.localhost");
        var list = [3, 1, 2], events = {}, heard = "";
        OdBroadcaster.initialize(events);
        function twice(n) { return 2 * n; }
        function onResize(width) { heard += "resize " + width; }
#clip part
#end
)";
    const std::string shell = R"(
        var events = {}, heard = "", me = "shell";
        OdBroadcaster.initialize(events);
        function delegate(object, method) { return function() { return method.apply(object, arguments); }; }
        then(function() {
            events.addListener(guest);
            events.broadcastMessage("onResize", 400);
            guest.onDraw = delegate(this, function(n) { return me + n; });
            guest.list.sort(function(a, b) { return b - a; });
            trace([guest.heard, guest.onDraw(1), guest.list.join("")]);

            var at = {x: 1, y: 2}, box = guest.createEmptyMovieClip("box", 5), mask = createEmptyMovieClip("mask", 99);
            guest._x = 10;
            guest.localToGlobal(at);
            box.beginFill(0xFF0000, 100);
            box.lineTo(20, 0); box.lineTo(20, 20); box.endFill();
            guest.attachMovie("part", "made", 6, {_x: 7, who: {name: "x"}});
            guest.setMask(mask);
            trace([at.x, guest.getBounds(mask).xMax, guest.hitTest(box), guest.made._x, guest.twice.apply(null, [4]),
                   guest.list.concat([7, 8]).join(""), guest.list.slice(1).length]);

            var format = new TextFormat();
            format.size = 17;
            guest.createTextField("field", 7, 0, 0, 90, 20);
            guest.field.text = "text";
            guest.field.setTextFormat(format);
            trace([guest.field.getTextFormat().size, guest.field.text]);
            next();
        });)";
    for (const std::string opens : {"", "System.security.allowDomain('b.localhost');"}) {
        for (const int version : {6, 7, 8}) {
            for (const int sectionVersion : {6, 8}) {
                EXPECT_EQ(playWithGuest(opens + shell, version, section, sectionVersion),
                          "resize 400,shell1,321\n11,30,true,7,8,32178,2\n17,text\n")
                    << opens << version << " " << sectionVersion;
            }
        }
    }
}

TEST_F(HandedOn, AShellSetsTheLooksOfItsSections) {
    EXPECT_EQ(playWithGuest(R"(
        then(function() {
            var tint = new zindo.geom.ColorTransform(), part = guest.createEmptyMovieClip("part", 1);
            tint.rgb = 0x123456;
            guest.transform.colorTransform = tint;
            guest.filters = [new zindo.filters.BlurFilter(4, 6, 1)];
            guest.transform.matrix = new zindo.geom.Matrix(1, 0, 0, 1, 30, 40);
            guest.scrollRect = new zindo.geom.Rectangle(1, 2, 30, 40);
            trace([guest.transform.colorTransform.rgb.toString(16), guest.filters[0].blurY, guest._x, guest._y,
                   guest.scrollRect.width, guest.transform.matrix.tx]);
            part.beginGradientFill("linear", [0xFF0000, 0xFF], [100, 100], [0, 255],
                                   {matrixType: "box", x: 0, y: 0, w: 9, h: 9, r: 0});
            part.lineTo(9, 0); part.lineTo(9, 9); part.endFill();
            var copy = new zindo.display.BitmapData(9, 9, true, 0);
            copy.draw(part);
            trace(copy.getPixel32(8, 1) != 0);
            next();
        });)",
                            8, "System.security.allowDomain('a.localhost');", 8),
              "123456,6,30,40,30,30\ntrue\n");
}

TEST_F(Sandbox, AnOldMovieGetsNoRightsFromAnImage) {
    serve("b/secret", "secret=stolen");
    const odc::Bytes old = odc::buildMovie(withSites(R"(#movie 5 100x100 50
        %GetURL2("$b/image.gif", "_level1"; 0);
#frame +1 wait
#frame
        if (!_level1._width) gotoAndPlay("wait");
#frame
        trace("end");
#frame +3
        _level1.loadVariables("$b/secret");
        stop();
)"))
                               .bytes;
    serve("a/main.zmv", {old.begin(), old.end()});
    EXPECT_EQ(playUrl("$a/main.zmv"), "");
    // The player itself is the first to ask the image's clip for a member, as it does when Tab is pressed.
    ork1_calls::boolMember(*player->findLevel(1), "tabEnabled", false);
    host::stepUntil([](void*) { return false; }, nullptr, 400);
    EXPECT_TRUE(requestsFor("b/secret").empty());
}

TEST_F(Sandbox, WhatReadsFilesStartsNoMovieThatHasTheNetwork) {
    writeFile("sender.zmv", movie("trace('sends ' + read);", 8, "#tag 69 01 00 00 00\n"));
    for (const std::string target : {"createEmptyMovieClip('clip', 1)", "1", "0"}) {
        const std::string load = "new MovieClipLoader().loadClip('sender.zmv?read=file', " + target + ");";
        playUrl(writeFile("reader.zmv", movie(load + "next();")));
        host::step(200);
        EXPECT_EQ(trace, "end\n") << target;
    }
}

TEST_F(Sandbox, ALoaderRunsNoCommands) {
    EXPECT_EQ(play(R"(then(function() {
        loader = new MovieClipLoader();
        loader.onLoadError = function(clip, error) { trace(error); next(); };
        loader.loadClip("FSCommand:showmenu", createEmptyMovieClip("clip", 1));
    });)"),
              "URLNotFound\n");
    EXPECT_TRUE(player->stageView.showMenu);
}

TEST_F(Sandbox, LoadsOutliveNeitherTheirTargetsNorThePlayer) {
    server.set("a.localhost/slow", TestServer::kSilence);
    for (const char* place : {"c.localhost/crossdomain.xml", "c.localhost/x"})
        server.set(place, TestServer::kSilence);
    serve("a/importer.zmv",
          movie("trace('ran');", 8, "#tag 71 \"$c/x\" 00 01 00 01 00 09 00 \"thing\" 00\n"));
    const std::string script = kTools + R"(
        function start(url) {
            var clip = _root.createEmptyMovieClip("box", 99), field = bound(clip, null);
            field.html = field.multiline = field.wordWrap = true;
            field.htmlText = "<img src='" + url + "'>text";
            clip.createEmptyMovieClip("movie", 50).loadMovie(url);
            clip.createEmptyMovieClip("importer", 51).loadMovie("importer.zmv");
            clip.loadVariables(url);
            new Sound(clip).loadSound(url, true);
            new XML().load("$c/x");
        }
        start("$b/image.gif"); box.removeMovieClip();
        start("slow");
        later(function() { box.removeMovieClip(); });
        load("quitter", "$b/victim.zmv");
        later(function() {
            loader.onLoadProgress = function(clip) { clip.removeMovieClip(); };
            loader.loadClip("$b/victim.zmv", quitter);
            start("slow");
        });
        later(function() {});)";
    EXPECT_EQ(play(script), "");
    application.close(*std::exchange(player, nullptr));
    host::step(100);
    int left = 0;
    application.globals.streams.forEach([&](RegisteredStream&) { ++left; });
    EXPECT_EQ(left, 0);
}

}  // namespace
