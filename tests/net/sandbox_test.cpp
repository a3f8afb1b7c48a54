/*
 * Plays small movies from several sites in one player and checks what a script of one site reaches
 * in a movie of another. A test serves its guest movies and then plays a page, whose queue of
 * steps loads the guests before later steps use them. The outcome is read from the traced lines,
 * the requests at the test server, the pages opened in the browser or the clipboard. The player
 * stays open after a movie has been played, so some tests clear the trace and go on with clicks
 * and keys. HandedOn adds a runner that pairs a page with a guest over several script versions.
 */
#include <utility>

#include "player/calls/ork1.h"
#include "player/core/stage_view.h"
#include "player/movie/movie.h"
#include "security/security_manager.h"
#include "security/storage/storage_state.h"
#include "tests/net/network_test.h"
#include "text/classic/editing/clipboard_text.h"

// Hostile movies, and the side doors that they try.
namespace {

// kTools is put before the script of a page. Its load() and later() queue a step, and a step ends
// when next() is called; for a load that happens in onLoadInit, so a load that fails holds up the
// queue. A number as place means a level, a text the name of a new clip in _root. later() waits
// 100 ms before its step runs, which makes an empty later() a plain pause. loader is assigned
// without var, so that later steps can still reach it.
class Sandbox : public NetworkTest {
  protected:
    // The members below are initialised before this body runs, so kImage is ready to be served.
    // The victim writes live again in each frame, on its timeline and in its _global, so a field
    // that is bound to either after loading still meets a fresh write.
    Sandbox() {
        serve("b/image.gif", kImage);
        serve("b/victim.zmv", movie("var secret = 'stolen';\n"
                                    "onEnterFrame = function() { live = _global.live = 'stolen'; };\n"
                                    "#tag 36 01 70 05 01 00 01 00 78 9C FB FF FF FF 7F 00 09 FA 03 FD\n"
                                    "#tag 56 01 00 01 70 \"pixel\" 00"));
    }

    // The length is given because the picture holds zero bytes, at the first of which a plain
    // literal would end. It has to change with the bytes.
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

// The first two fields lie in the page's own clip and ask for what the victim writes; the last two
// lie in a clip that shows a picture of the other site. The three that name the victim's values
// stay empty. The fourth shows own, because the page has made it and names a variable of its own,
// whatever the clip contains.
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
    // The setter of skin traces, so a write that reached it through a field would show as an extra
    // line in the output.
    serve("b/closed.zmv", movie(R"(
        var secret = "secret";
        _global.token = "token";
        MovieClip.prototype.addProperty("skin", function() { return secret; }, function(value) { trace("set " + value); });)"));
    // look() runs with this movie's own rights, so it reports the real values of the token and the
    // secret after the page has tried to change them.
    serve("b/open.zmv", movie(R"(
        System.security.allowDomain("*");
        var open = "open";
        function look() { return [open, _global.token, _parent.closed.secret]; })"));
    // The page, not the guest, sets variable on the four fields. Three of the names are open to
    // the guest but closed to the page, so those fields stay empty and the text written into them
    // goes nowhere. With open the page may do both: the field shows open, and look() then returns
    // changed.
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

// plant runs from onLoadStart, before the new movie's script has set secret. A watch or a bound
// field that stayed in the clip would therefore see the value arrive. With the victim neither
// does: there is no watched line, and the field's text is undefined afterwards.
TEST_F(Sandbox, ALoaderLeavesNoSpiesInTheClipOfAnotherSite) {
    // The same steps with a movie of the page's own site show that the watch and the field do work
    // there, so the victim's silence does not come from the timing.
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

// The natives get the closed clip in different ways: as an argument of a constructor, or as the
// current target set by %SetTarget2. %Call(2) runs the script behind the first #frame. With victim
// as target, loadBitmap must not find pixel, which that movie exports, and the request to report
// must not carry its variables.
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
    // at(0) throws when no request came, so the check cannot pass merely because nothing was sent.
    EXPECT_EQ(requestsFor("a/report").at(0).find("secret"), std::string::npos);
}

// Each later frame of the loaded movie traces its number, so a moved playhead shows in the output.
// With permission the steps give 2 and 3 by %GotoFrame, which counts from 0, then 2 by %Call,
// which runs a frame's script without going there, 4 by %GotoFrame2, and 3 by prevFrame from frame
// 4. The depth of level 1 is -16384 + 1 = -16383.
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
    // The closed movie traces nothing, and even its depth comes back as undefined.
    EXPECT_EQ(play(kTools + drive), "undefined\n");
    // Serving the same address again replaces the movie. The call of allowDomain is all that is
    // new, so the longer output is owed to it.
    serve("b/frames.zmv", movie("System.security.allowDomain('*');" + frames));
    EXPECT_EQ(play(kTools + drive), "2\n3\n2\n4\n3\n-16383\n");
}

// The class library belongs to all movies of a site: one that lets others in lends it, but opens no other
// one.
TEST_F(Sandbox, WhoIsLetInHasTheBuiltInMethodsToo) {
    // One script serves as the closed and as the open movie, so the content does not explain a
    // difference between the two. In each frame it looks whether spy has appeared on its clip or
    // its list.
    const std::string guest = R"(
        var list = [3, 1, 2], style = new TextFormat();
        MovieClip.prototype.twice = function(n) { return 2 * n; };
        onEnterFrame = function() { tampered = this.spy != undefined || list.spy != undefined; };
#clip part
#end
#frame
#frame
)";
    // The page drives the open guest by built-in methods and tries the same on the closed one,
    // once with a method borrowed from the guest. For the guest the list 3, 1, 2 becomes 1234
    // after push(4) and sort(), slice(1, 3) has two items, and x = 1 turns into 11 because the
    // clip lies at 10. The closed movie stays in frame 1, and its other answers are undefined.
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
    // At the end of use the page puts spy on the guest's prototypes. The guest notices that in one
    // combination, version 6 with a named site; with * or from version 7 on it answers false. The
    // closed movie keeps version 8 while the open one goes through all three.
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
    // Here the guest asks its page for a clip from the library and for a list. While the page is
    // closed it gets neither. Once the page names b, the new clip has the _x of 7 that was handed
    // over, and the list 1, 2 joins to 12.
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
    // read can be met in three places: as a method of clips, as a method of lists and as the
    // getter of skin. The closed and the open movie are of one site and share their prototypes, so
    // the page comes across the function on objects of the open guest.
    serve("b/closed.zmv", movie(R"(
        _global.token = "secret";
        function read() { return _global.token; }
        MovieClip.prototype.read = Array.prototype.read = read;
        MovieClip.prototype.addProperty("skin", read, function(value) { trace("set " + value); });)"));
    // site() hands out the guest's own _global, and own() calls read from inside the site, where
    // it does return the secret.
    const std::string guest = R"(
        var list = [], values = new LoadVars();
        values.v = 1;
        function site() { return _global; }
        function own() { return this.read(); })";
    for (const char* name : {"a.localhost", "*"}) {
        serve("b/open.zmv", movie("System.security.allowDomain('" + std::string(name) + "');" + guest));
        // The first line holds the page's own attempts, four times undefined, and setting skin
        // traces nothing. In the second line a clip that is filled from guest.__proto__ has no
        // read that answers the page, own() gives secret because the guest itself makes the call,
        // and values prints as v=1, since the page may use the guest's own objects.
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
    // The fields lie below each other, 16 pixels apart: own at 0, f1 to f4 at 16 to 64, and the
    // field of the quiet movie at 80. own holds a link that this movie has written itself. f4
    // takes its text from held, which the page may set, as the movie is open.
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
    // The page tries to have act of the closed movie called by html text in f2, by a TextFormat in
    // f3 and by the variable of f4. Its link in f1 leads to act of the open movie, which the page
    // could call itself.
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
    // The lines of the loading phase go, so that what follows comes from the clicks.
    trace.clear();
    // The clicks at 8, 24, 40, 56, 72 and 88 hit the middle of the six fields. The links in f2, f3
    // and f4 come from the page, which may not call the closed movie, so three of the six clicks
    // trace nothing.
    for (int y = 8; y < 96; y += 16) {
        using enum host::MouseInput::Kind;
        for (const host::MouseInput::Kind kind : {kMove, kDown, kUp})
            host::sendMouse(player->window(), {.kind = kind, .x = 10, .y = y, .button = 1});
        // The script behind a link gets time to run before the next field is clicked.
        host::step(50);
    }
    EXPECT_EQ(trace, "closed own\nopen text\nclosed own variable\n");
}

// The text is in a movie of b, which lets in that of a. Only b may call the function.
TEST_F(Sandbox, LinksStayTheirWritersWhoeverWritesToTheTextAfterwards) {
    serve("b/closed.zmv", movie("function act(text) { trace('called by ' + text); }"));
    // me is the letter of the side that writes, a or b. It becomes the argument of the link, so a
    // call names the writer whose link it was.
    const std::string link = "link = 'odfunction:_parent.closed.act,'; format = new TextFormat();";
    const std::string format = link + "format.url = link + me;";
    const std::string text = link + "f.htmlText = '<a href=\"' + link + me + '\">XXXX</a>';";
    // first and then are bodies of script functions that the two sides run in turn, and isFirstOfB
    // tells which side begins. calls is what a click on the field has to trace; it is empty where
    // no link of b lies under the click.
    struct Case {
        std::string first, then;
        bool isFirstOfB;
        std::string calls = "";
    };
    // When a begins, b's later edits must not turn a's link into b's, so these cases trace nothing
    // unless b writes a link of its own over it. When b begins, its link goes on working through
    // a's edits until a replaces it. The cases with false have to come first, because the page
    // works out from their number where the others start.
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
    // Two script lists grow in step, so that index i is the same case in both; the body that runs
    // first goes to the side that begins. Each list is closed by a 0, which ends the page's loop
    // over ofA[i].
    std::string ofA = "ofA = [", ofB = "ofB = [";
    for (const auto& [first, then, isFirstOfB, calls] : cases) {
        (isFirstOfB ? ofB : ofA) += "function(f, me) {" + first + "}, ";
        (isFirstOfB ? ofA : ofB) += "function(f, me) {" + then + "}, ";
    }
    // Field i lies in a grid of four columns, each cell 25 by 16 pixels. The clicks below work out
    // the same places, so both have to change together.
    serve("b/open.zmv", movie(R"(
        System.security.allowDomain("*");
        function field(i) {
            var f = createTextField("f" + i, i, i % 4 * 25, int(i / 4) * 16, 25, 16);
            f.html = true;
            return f;
        })" + ofB + "0];"));
    // With 14 cases that a begins, fields 0 to 13 are written by a and then by b, and from 14 on
    // it is the other way round. The functions of each side are defined in its own movie, which
    // makes that movie the writer although the page's loop calls them all.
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
    // The click goes near the left end of the text, 6 pixels from the field's edge. Case 14, for
    // example, lies in column 2 and row 3 and is clicked at x = 56 and y = 56.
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

// A link that a page writes into a field of its guest may be of the guest's choice.
TEST_F(Sandbox, APageWritesNoLinksInItsOwnNameIntoItsGuestsFields) {
    // The path in the link begins at _parent, so from the guest's field it leads to pay of the
    // page. The page is closed to the guest, which therefore offers the link in title and leaves
    // it to the page to copy it.
    serve("b/guest.zmv", movie(R"(
        System.security.allowDomain("*");
        var title = "<a href='odfunction:_parent.pay,evil'>XXXX</a>";
        createTextField("field", 1, 0, 0, 100, 20);
        field.html = true;)"));
    // The page wraps the title in a text of its own, so the link reaches the field by an
    // assignment that the page has made.
    play(kTools + R"(
        function pay(to) { trace("page runs for " + to); }
        load("guest", "$b/guest.zmv");
        later(function() { guest.field.htmlText = "<b>" + guest.title + "</b>"; }); later(function() {});)");
    trace.clear();
    using enum host::MouseInput::Kind;
    for (const host::MouseInput::Kind kind : {kMove, kDown, kUp})
        host::sendMouse(player->window(), {.kind = kind, .x = 10, .y = 8, .button = 1});
    host::step(50);
    // If the link counted as the page's, the click would trace that the page runs for evil.
    EXPECT_EQ(trace, "");
}

// Whoever can have written it could call the function himself.
TEST_F(Sandbox, LinksInVariablesCallWhatIsOpenToAllWhoCanUseTheirMovie) {
    // A link from a variable is followed when whoever can have written the variable could make the
    // call as well. Take a called movie of b that lets in nobody: with a text movie open to * the
    // link may be anybody's and does nothing, with one that lets in b alone it works. A called
    // movie of c must first let in b, the site of the text, so c with two empty entries is not
    // called.
    const struct {
        char site;  // of the movie that is called; the text is in one of b
        std::string itLetsIn, textLetsIn;
        bool isCalled;
    } cases[] = {{'b', "", "*", false},    {'b', "*", "*", true},   {'b', "", "$b", true},
                 {'b', "", "$d", false},   {'b', "$d", "$d", true}, {'b', "$d", "*", false},
                 {'c', "", "", false},     {'c', "$b", "", true},   {'c', "$b", "$c", true},
                 {'c', "$b", "$d", false}, {'c', "*", "$d", true}};
    // An empty name yields no call of allowDomain at all, which leaves the movie closed to other
    // sites.
    const auto letsIn = [](const std::string& who) {
        return who.empty() ? "" : "System.security.allowDomain('" + who + "');";
    };
    for (const auto& [site, itLetsIn, textLetsIn, isCalled] : cases) {
        // The inner brackets join text to text first. site is a char, and adding it to a literal
        // would move a pointer instead.
        SCOPED_TRACE(site + (": " + itLetsIn) + ", " + textLetsIn);
        serve(site + std::string("/called.zmv"),
              movie(letsIn(itLetsIn) + "function act() { trace('called'); }"));
        // Field a calls a function of the other movie, b the getURL of the text movie and c the
        // getURL of the other movie, each by a link that comes from a variable. They lie 20 pixels
        // apart, so the clicks go to 10, 30 and 50.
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
        // browsed() hands over the pages opened since it was last asked, so this call empties the
        // list before the clicks.
        host::browsed();
        for (int y = 10; y < 70; y += 20) {
            using enum host::MouseInput::Kind;
            for (const host::MouseInput::Kind kind : {kMove, kDown, kUp})
                host::sendMouse(player->window(), {.kind = kind, .x = 10, .y = y, .button = 1});
            host::step(50);
        }
        EXPECT_EQ(trace, isCalled ? "called\n" : "");
        // The text movie's own getURL works in each case. That of the called movie follows the
        // same rule as act, so its page is expected exactly when act is called.
        std::vector pages = {withSites("$a/own")};
        if (isCalled) pages.push_back(withSites("$a/its"));
        EXPECT_EQ(host::browsed(), pages);
    }
}

// Whoever calls it: a listener may be one, and a page tells its sections what to load.
TEST_F(Sandbox, ABuiltInFunctionOfAGuestAsksInTheGuestsName) {
    // Neither site has a policy file here, so a movie of b may read the text of b but not that of
    // a. The answer to a load thus tells in whose name it was made.
    for (const char* place : {"a/data", "b/data"}) serve(place, "came=data");
    // The guest leaves the page three listeners whose onPage is a built-in function: load,
    // setClipboard and getURL. A page that means to tell them an address in fact starts those
    // functions.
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
            // tell() first makes the guest's list load a text of a, which yields nothing. Then the
            // page calls load and loadVariables by their names with an address of b, and both
            // texts arrive. came is read one step later, when the answer has had time to come.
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
            // The first click starts setClipboard and getURL through onPage. Neither takes effect:
            // the clipboard still holds mine, and the one page opened is that of the page's own
            // getURL.
            click();
            EXPECT_EQ(getClipboardText(), "mine");
            EXPECT_EQ(host::browsed(), std::vector{withSites("$a/own")});
            click();  // and then the page itself says that one is to be opened
            EXPECT_EQ(host::browsed(), std::vector{withSites("$a/function")});
            using enum host::MouseInput::Kind;
            // The third press falls on the button, whose script runs while clicks is 3. Each event
            // gets 50 ms, so that the button meets the pointer, the press and the release one
            // after another.
            for (const host::MouseInput::Kind kind : {kUp, kMove, kDown, kUp}) {
                host::sendMouse(player->window(), {.kind = kind, .x = 10, .y = 10, .button = 1});
                host::step(50);
            }
            EXPECT_EQ(host::browsed(), std::vector{withSites("$a/button")});
        }
    }
}

// Both games use the same name for their shared object. The name changes with the version, so a
// round does not find what an earlier one has saved.
TEST_F(Sandbox, EachGameInAHallHasItsOwnSavedFile) {
    for (const int version : {5, 6, 7, 8}) {
        for (const std::string game : {"chess", "go"}) {
            serve("a/" + game + ".zmv", movie("var so = SharedObject.getLocal('of" + std::to_string(version) +
                                                  "'); trace(so.data.by); so.data.by = '" + game + "';",
                                              version));
        }
        const std::string chess = "load(1, 'chess.zmv');", go = "load(2, 'go.zmv');",
                          end = "later(function() {});";
        // Each game reads by before it writes its own name there, so a file that the two shared
        // would make the second one trace the name of the first already here.
        EXPECT_EQ(play(kTools + chess + go + end), "undefined\nundefined\n") << version;
        // What was saved outlasts the first play. With the order of loading reversed, each game
        // still has to find its own name.
        EXPECT_EQ(play(kTools + go + chess + end), "go\nchess\n") << version;
    }
}

// Also while a movie of that site plays beside it. And whoever may use a clip puts his next movie there.
TEST_F(Sandbox, APictureOfAnotherSiteServesThePageAsItsOwnClipsDo) {
    serve("a/data", "came=data");
    serve("b/guest.zmv", movie("System.security.allowDomain('*');"));
    // The policy lets pages that are not of a read its data. The second page below is played from
    // a file and needs that.
    serve("a/crossdomain.xml", policy("<allow-access-from domain='*'/>"));
    const std::string usesNetwork = "#tag 69 01 00 00 00\n";
    writeFile("next.zmv", movie("trace('next');", 8, usesNetwork));
    // image shows a picture of b, yet the page uses it like an empty clip of its own: it takes
    // variables from a into it, and on a click its getURL opens a page.
    const std::string page = kTools + R"(
        load("guest", "$b/guest.zmv"); load("image", "$b/image.gif");
        later(function() { image.loadVariables("$a/data"); });
        later(function() { trace(image.came); });
        later(function() { onMouseDown = function() { image.getURL("$a/page"); }; });)";
    const std::string replaces = "later(function() { guest.loadMovie('next.zmv'); }); later(function() {});";
    serve("a/main.zmv", movie(page + "next();"));
    // The pages differ in where they come from. The second also puts its next movie into the clip
    // of a guest from b, and that movie has to start and trace next. playUrl plays a movie as it
    // stands, so both scripts end with a next() of their own.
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
    // The link comes from a variable, so whether it is followed depends on which sites could have
    // set that. The movie of the settings panel, once shown, must not change the answer.
    serve("a/old.zmv", movie(R"(
        createTextField("field", 1, 0, 0, 100, 100);
        field.html = true;
        field.variable = "held";
        held = "<font size='70'><a href='odfunction:_parent.act,heard'>XX</a></font>";)",
                             6));
    play(kTools + "function act(text) { trace(text); } load('old', 'old.zmv'); later(function() {});");
    host::sendSize(player->window(), 550, 400);
    SettingsManager& settings = StorageState::of(*player).settings;
    // The first round clicks before the panel has been shown, the second after it has been opened
    // and closed with Escape, and both have to give the same line. The assertions stop the test
    // when the panel does not come or go, since the click would then prove nothing.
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
    // allowDomain of the receiving connection accepts b.localhost and no other sender, so a
    // message that is heard must have gone out in the name of b.
    serve("b/ear.zmv", movie(R"(
        var ear = new LocalConnection();
        ear.hear = function(text) { trace(text); };
        ear.allowDomain = function(domain) { return domain == "b.localhost"; };
        ear.connect("ear");)"));
    // With * the page may use the guest but not speak for it, and just the message sent by the
    // guest's own function arrives. A guest that names a.localhost lends its name, even when the
    // page takes send from its own prototype and calls it on a plain object of the guest.
    constexpr struct {
        const char *letsIn, *heard;
    } kCases[] = {{"*", "own\n"}, {"a.localhost", "own\nlent\nborrowed\n"}};
    for (const auto& [letsIn, heard] : kCases) {
        serve("b/open.zmv", movie("System.security.allowDomain('" + std::string(letsIn) + R"(');
            var object = {}, mouth = new LocalConnection();
            function say(text) { mouth.send("b.localhost:ear", "hear", text); })"));
        // Messages are delivered after the script that sends them has ended, hence the pauses
        // before the output is compared.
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
    // The four words ask for four things of the page: a clip by attachMovie, the variable that
    // this clip leaves behind, the same clip as an image in html text, and the bitmap pixel. The
    // handler deletes itself first, so there is one line for each guest.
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
    // Both sites serve the same movie, so a difference in its output lies in the address alone.
    for (const char* place : {"a/guest.zmv", "b/guest.zmv"}) serve(place, guest);
    // When a guest places reader, the script of that clip runs and sets told in the clip around
    // it. A guest that traces secret has thus had the page's script at work.
    const std::string library = R"(
#tag 36 01 70 05 01 00 01 00 78 9C FB FF FF FF 7F 00 09 FA 03 FD
#tag 56 01 00 01 70 "pixel" 00
#clip reader
        _parent.told = "secret";
#end
        )";
    const std::string show = kTools + R"(load("guest", "$b/guest.zmv"); later(function() {});
        load("friend", "guest.zmv"); later(function() {}); )";
    // The page names nobody here: the guest from b gets undefined four times, the friend from a
    // gets all it asks for. Naming b.localhost makes the two lines equal.
    EXPECT_EQ(play(library + show),
              "undefined,undefined,undefined,undefined\nmovieclip,secret,movieclip,object\n");
    EXPECT_EQ(play(library + "System.security.allowDomain('b.localhost');" + show),
              "movieclip,secret,movieclip,object\nmovieclip,secret,movieclip,object\n");
}

// The listener is added first, and then the root movie gets the context of a movie from the
// network. The key event therefore runs the script when level 0 is closed to it.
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
    // loadClip says that it has failed, while unloadClip answers true although the movie stays in
    // level 0, as the check of its header shows.
    EXPECT_EQ(trace, "false true\n");
    EXPECT_TRUE(player->rootMovie->headerRead());
}

// %2e is an escaped dot, so the redirect leads to three times .. and then secret. The server has
// an answer both for the path as written and for a/secret, so the failure means that the player
// refused the address and not that a file was missing.
TEST_F(Sandbox, ARedirectMayNotClimbAboveItsRoot) {
    redirect("a/climb", "$a/%2e%2e/%2e%2e/%2e%2e/secret");
    serve("a/%2e%2e/%2e%2e/%2e%2e/secret", "secret");
    serve("a/secret", "secret");
    EXPECT_EQ(play("ask('climb');"), "climb: failed 0\n");
}

// The page adds its names first. It may set shared again itself, but the guest of another site is
// refused that name, while its own address, which nobody has taken, is accepted. An empty name is
// refused to both.
TEST_F(Sandbox, ACallbackOfAnotherSiteKeepsItsName) {
    const std::string add = R"(
        function add(name) { return zindo.external.ExternalInterface._addCallback(name, add); }
        trace([add("shared"), add("shared"), add(""), add(_url)]);)";
    serve("b/guest.zmv", movie(add));
    EXPECT_EQ(play(kTools + add + R"(load(1, "$b/guest.zmv");)"),
              "true,true,false,true\nfalse,false,false,true\n");
}

// resolve(5) gets something that is no address and calls no listener, or there would be a further
// line. Each answer calls next() and so starts the following question. c serves no policy file,
// hence the failure for 2.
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
    // kSite plays the page from the test server. kTrustedFolder plays it from a local folder that
    // is entered in a file below the player's data folder, so that page comes from no site at all.
    enum class Home { kSite, kTrustedFolder };

    // Also pages that have no MovieClipLoader; the guest tells when it is there.
    std::string playWithGuest(const std::string& page, int version, const std::string& guest,
                              int guestVersion, Home home = Home::kSite, char site = 'b') {
        // isThere is set on a line of its own after the guest's script, so it appears once that
        // has run. The page looks for it every 20 ms, on the guest and on itself. Where the guest
        // is closed to its page, one of the two has to set isThere in the page, or the first step
        // does not end.
        serve(site + std::string("/guest.zmv"), movie(guest + "\nvar isThere = true;\n", guestVersion));
        const std::string script = kTools + R"(
            createEmptyMovieClip("guest", 50).loadMovie("$)" +
                                   site + R"(/guest.zmv");
            then(function() {
                var wait = setInterval(function() { if (guest.isThere || isThere) { clearInterval(wait); next(); } }, 20);
            });)" + page;
        if (home == Home::kSite) return play(script, version);
        // This way does not go through play(), so the script calls next() itself to begin its
        // steps.
        const std::string path = writeFile("own/main.zmv", movie(script + "\nnext();", version)),
                          trust = host::folder(host::Folder::kData) + "/VovadIdevidTrust";
        std::filesystem::create_directories(trust);
        // The stream is a temporary and closes at the end of the statement, so the entry is
        // complete on disk before the movie is played.
        std::ofstream(trust + "/tests") << std::filesystem::path(path).parent_path().string() << "\n";
        const std::string lines = playUrl(path);
        // The entry is taken away again, so that it does not hold for later plays.
        std::filesystem::remove_all(trust);
        return lines;
    }
};

// Each has let the other in.
TEST_F(HandedOn, ASectionLoadsByTheLoaderOfAPageThatHasLetItInAndHearsWhatThePageLoads) {
    // The loader tells itself first and its listeners after that. For photo the section hears the
    // start, then onLoadInit runs for the page and for the section. The page has no onLoadStart
    // and so no line at the start. Its own picture gives the same three lines again.
    for (const auto& [version, sectionVersion] : {std::pair{7, 7}, {8, 7}, {7, 8}, {8, 8}}) {
        EXPECT_EQ(playWithGuest(R"(
                System.security.allowDomain("b.localhost");
                var pictures = new MovieClipLoader();
                pictures.onLoadInit = function(clip) { trace("page " + clip._name); isThere = true; };
                later(function() { pictures.loadClip("$b/image.gif", createEmptyMovieClip("own", 1)); });
                later(function() {});)",
                                version, R"(
                System.security.allowDomain("a.localhost");
                var own = {};
                own.onLoadStart = own.onLoadInit = function(clip) { trace("section " + clip._name); };
                _parent.pictures.addListener(own);
                _parent.pictures.loadClip("$b/image.gif", createEmptyMovieClip("photo", 1));)",
                                sectionVersion),
                  "section photo\npage photo\nsection photo\nsection own\npage own\nsection own\n")
            << version << " " << sectionVersion;
    }
}

// The guest is open, so the page may add a listener to its loader and load by it. broadcastMessage
// reaches that listener too, with an object that the guest has made up, so what a listener is
// handed need not be a clip.
TEST_F(HandedOn, APageHearsWhatTheLoaderOfItsGuestLoads) {
    EXPECT_EQ(playWithGuest(R"(
            System.security.allowDomain("b.localhost");
            later(function() {
                guest.loader.addListener({onLoadInit: function(clip) { trace("page " + clip._name); }});
                guest.loader.loadClip("$b/image.gif", createEmptyMovieClip("own", 1));
            });
            later(function() { guest.load(); }); later(function() {});)",
                            8, R"(
            System.security.allowDomain('*');
            var loader = new MovieClipLoader();
            function load() {
                loader.broadcastMessage("onLoadInit", {_name: "told by the guest"});
                loader.loadClip("$b/image.gif", createEmptyMovieClip("photo", 1));
            })",
                            8),
              "page own\npage told by the guest\npage photo\n");
}

// The page has opened itself to nobody, and does only what all pages do.
TEST_F(HandedOn, AGuestGetsNothingOfItsHostByFunctionsThatTheHostCalls) {
    // The guest puts built-in functions behind names that a page calls on a clip, and lays out the
    // variables that those functions read. With a = b = c = 1 and d = 2 the determinant is 1, so
    // the matrix can be inverted, and deltaTransformPoint answers with the page itself.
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
    // The page holds something for the functions to give away. Its x is 42, so an inverted matrix
    // would leave -42 in tx of the guest. copy and push trace when they run. The red triangle
    // covers the point 8, 1, which would turn red in the guest's picture if the page were drawn
    // into it.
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
    // Dialogs shown earlier are dropped, so that the loop below sees those of this test.
    host::shown();
    // The guest's x is the address of a local file. A page from the listed folder is tried as
    // well, since a load in its name would be another matter than one in the name of a site.
    for (const Home home : {Home::kSite, Home::kTrustedFolder}) {
        for (const int version : {6, 7, 8}) {
            for (const int guestVersion : {7, 8}) {
                EXPECT_EQ(playWithGuest(page, version, guest, guestVersion, home), "null\nfalse,false,true\n")
                    << int(home) << " " << version << " " << guestVersion;
                // A dialog has to name the guest's site, even though it was the page that called
                // the function.
                for (const std::string& dialog : host::shown())
                    EXPECT_EQ(dialog, "Choose a file for b.localhost");
            }
        }
    }
}

// Whether a timer, the player or a script of the guest tells the page.
TEST_F(HandedOn, AGuestThatMakesItsPageAListenerRunsNothingOfIt) {
    // The page has a function for each message that may come: pay from the guest's broadcaster,
    // and the player's events for keys, size, loads and typed text. They trace the same words, so
    // one search finds them all.
    const std::string page = R"(
        pay = onKeyDown = onResize = onLoadInit = onChanged = function(to) { trace("page runs for " + to); };
        later(function() {}); later(function() { trace(guest.heard); });)";
    // The guest enters the page in five broadcasters. Two timers then send messages directly, and
    // a third runs a function that sends from the guest's script. Its own pay collects what it
    // hears, as proof that the messages do go out.
    const std::string guest = R"(
        System.security.allowDomain("*");
        var shop = {}, heard = "", loader = new MovieClipLoader();
        OdBroadcaster.initialize(shop);
        function pay(to) { heard += to; }
        createTextField("field", 1, 0, 0, 9, 9);
        field.type = "input";
        field.onChanged = function() { trace("typed " + this.text); };
        Selection.setFocus(field);
        createEmptyMovieClip("part", 2);
        var all = [shop, Key, Stage, loader, field];
        for (var i in all) all[i].addListener(_parent);
        shop.addListener(this);
        loader.loadClip("$b/image.gif", part);
        setInterval(shop, "broadcastMessage", 30, "pay", "evil");
        setInterval(Key, "broadcastMessage", 30, "onKeyDown", "evil");
        setInterval(function() { shop.broadcastMessage("pay", "script"); }, 30);)";
    for (const int version : {6, 7, 8}) {
        for (const int guestVersion : {7, 8}) {
            const std::string lines = playWithGuest(page, version, guest, guestVersion);
            // The word evil in the guest's collection shows that the timers ran, so the page's
            // silence does not come from a message that was not sent.
            EXPECT_TRUE(lines.find("page runs") == lines.npos && lines.find("evil") != lines.npos) << lines;
            // Now the player itself is the source: a key for Key and for the field, then a new
            // size for Stage.
            for (const bool down : {true, false})
                host::sendKey(player->window(), {.key = 38, .text = "a", .down = down});
            host::sendSize(player->window(), 300, 300);
            host::step(100);
            // The line typed a shows that the key has reached the field, to which the page was
            // added as a listener, too.
            EXPECT_TRUE(trace.find("page runs") == trace.npos && trace.find("typed a") != trace.npos)
                << version << " " << guestVersion << trace;
        }
    }
}

// Each has let the other in.
TEST_F(HandedOn, ASectionHearsWhatIsTypedIntoAFieldOfAPageThatHasLetItIn) {
    // The pairs hold equal versions and both orders of older and newer. The page has added its
    // listener before the section adds itself, so it is told first.
    for (const auto& [version, sectionVersion] : {std::pair{6, 6}, {7, 8}, {8, 7}, {10, 9}}) {
        playWithGuest(R"(
            System.security.allowDomain("b.localhost");
            createTextField("field", 1, 0, 0, 90, 90);
            field.type = "input";
            field.addListener({onChanged: function(field) { trace("page " + field.text); }});
            later(function() { Selection.setFocus(field); });)",
                      version, R"(
            System.security.allowDomain("a.localhost");
            function onChanged(field) { trace("section " + field.text); }
            _parent.field.addListener(this);
            _parent.isThere = true;)",
                      sectionVersion);
        trace.clear();
        host::sendKey(player->window(), {.key = 65, .text = "a"});
        host::step(100);
        EXPECT_EQ(trace, "page a\nsection a\n") << version << " " << sectionVersion;
    }
}

// What lies below `super` is chosen by whoever has the object.
TEST_F(HandedOn, AClassOfThePageRunsNothingThatAGuestPutsBelowIt) {
    serve("a/data", "private");
    serve("b/data", "its own");
    // super() calls what __constructor__ of the next lower prototype names. The guest sets that to
    // load and then calls the page's View on its own objects, so super(url) inside a function of
    // the page would load the page's data into an object of the guest.
    const std::string guest = R"(
        var view = new LoadVars(), text = new XML(), own = new LoadVars();
        view.onData = text.onData = own.onData = function(text) { heard.push(text == undefined ? "nothing" : text); };
        var heard = [];
        function show(View, url) {
            view.__proto__ = own.__proto__ = {__constructor__: LoadVars.prototype.load};
            text.__proto__ = {__proto__: {__constructor__: XML.prototype.load}};
            view.make = text.make = own.make = View;
            view.make(url);
            text.make(url);
            own.make("$b/data");
        })";
    for (const int version : {6, 7, 8}) {
        for (const int guestVersion : {7, 8}) {
            // A load that is refused hands undefined to onData, which is noted as nothing. own
            // goes the same way with an address of b and gets its text. So super() does call load,
            // and the refusal depends on the site.
            EXPECT_EQ(playWithGuest(R"(
                function View(url) { super(url); }
                later(function() { guest.show(View, "$a/data"); });
                later(function() {}); later(function() { trace(guest.heard); });)",
                                    version, "System.security.allowDomain('*');" + guest, guestVersion),
                      "its own,nothing,nothing\n")
                << version << " " << guestVersion;
        }
    }
}

// Also where the one below it is the class library's.
TEST_F(HandedOn, ASectionExtendsAClassOfItsShell) {
    // News calls Feed by super, and Feed calls XML, so the chain goes from the section to the
    // shell and on to the class library. Each of the three leaves a mark on the object: title from
    // the section, the parsed node page from XML, and shell from Feed.
    const std::string shell = R"(
        System.security.allowDomain("b.localhost");
        function Feed(text) { super(text); this.shell = "of the shell"; }
        Feed.prototype = new XML();
        later(function() { trace([guest.own.title(), guest.own.firstChild.nodeName, guest.own.shell]); });)";
    const std::string section = R"(
        System.security.allowDomain("a.localhost");
        function News(text) { super(text); }
        News.prototype = new _parent.Feed();
        News.prototype.title = function() { return "title"; };
        var own = new News("<page/>");)";
    for (const int version : {6, 7, 8}) {
        for (const int sectionVersion : {6, 8}) {
            EXPECT_EQ(playWithGuest(shell, version, section, sectionVersion), "title,page,of the shell\n")
                << version << " " << sectionVersion;
        }
    }
}

// The guest has it from a movie of a third site, which has gone since, as has a picture from there. That came
// first, so the classes were made for it: the player itself has asked its clip for a member.
TEST_F(HandedOn, AFunctionWhoseMovieHasGoneBelongsToNobody) {
    serve("c/image.gif", kImage);
    // The guest loads the picture by itself. The first click replaces it by the library, the
    // second unloads that again, and the third calls the function that the library has left in
    // guest.getBytesLoaded.
    for (const int version : {6, 7}) {
        // The library hands its own Key.addListener to the guest of b, so the function outlives
        // the movie that it came from.
        serve("c/library.zmv", movie(R"(
            System.security.allowDomain("a.localhost", "b.localhost");
            _level0.guest.getBytesLoaded = Key.addListener;
            trace("came");)",
                                     version));
        EXPECT_EQ(playWithGuest(R"(
            function push() { trace("push"); }
            var clicks = 0;
            onMouseDown = function() {
                if (++clicks == 3) guest.getBytesLoaded();
                if (clicks < 3) guest.show();
            };
            later(function() {});)",
                                version, R"(
            System.security.allowDomain("*");
            _listeners = _parent;
            removeListener = function() { trace("runs"); };
            var parts = ["$c/image.gif", "$c/library.zmv"], loader = new MovieClipLoader();
            function show() {
                if (parts.length) return loader.loadClip(parts.shift(), 1);
                loader.unloadClip(1);
                setTimeout(trace, 100, "left");
            }
            show();)",
                                8),
                  "");
        ork1_calls::boolMember(*player->findLevel(1), "tabEnabled", false);
        // The collector runs before each click, so that what nothing holds any more is gone when
        // the function is called. The last click has to trace runs, from the guest's
        // removeListener, and not push, which the page would trace if the function had used it as
        // its list of listeners.
        for (const std::string line : {"came\n", "left\n", "runs\n"}) {
            for (int i = 0; i < 3; ++i) player->gc->collect();
            trace.clear();
            click();
            host::stepUntil([](void* lines) { return !static_cast<std::string*>(lines)->empty(); }, &trace,
                            20000);
            EXPECT_EQ(trace, line) << version;
        }
    }
}

// The page's server leads the request on to the section's site.
TEST_F(HandedOn, APageReadsNothingInTheNameOfASectionThatCallsIt) {
    // a leads hello on to b. If the load ran in the section's name, b/private would be a file of
    // its own site, and came would be overwritten in the page. It has to stay at nothing.
    serve("a/crossdomain.xml", policy("<allow-access-from domain='*'/>"));
    serve("b/private", "came=private");
    redirect("a/hello", "$b/private");
    const std::string page = R"(
        System.security.allowDomain("b.localhost");
        var ready = MovieClip.prototype.loadVariables, came = "nothing";
        later(function() {}); later(function() { trace(came); });)";
    // ready is the same built-in function under another name, so the section tries it by a
    // variable of the page and as a method of the clip.
    for (const std::string call : {"ready('hello')", "loadVariables('hello')"}) {
        for (const int version : {6, 8}) {
            for (const int sectionVersion : {6, 8}) {
                EXPECT_EQ(
                    playWithGuest(page, version, "System.security.allowDomain('*'); _parent." + call + ";",
                                  sectionVersion),
                    "nothing\n")
                    << version << " " << sectionVersion;
            }
        }
    }
}

TEST_F(HandedOn, ASectionReadsItsOwnDataByFunctionsOfAShellThatTheUserTrusts) {
    serve("b/data", "its own");
    for (const int version : {6, 8}) {
        // The section calls load on an object of the page. The empty step of the page lasts until
        // onData calls next(), so the text has come before the output is compared.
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

// The page hands getLocal over as an argument, so a movie of version 6 calls a function that
// belongs to the page. Both are of one site, and the answer has to be an object and not null.
TEST_F(HandedOn, AnOldSectionOpensTheStoredObjectsOfItsSiteByFunctionsOfANewShell) {
    serve("a/old.zmv", movie("function use(open) { return open('saved'); }", 6));
    EXPECT_EQ(play(kTools + R"(
        load("section", "$a/old.zmv");
        later(function() { trace(typeof section.use(SharedObject.getLocal)); });)"),
              "object\n");
}

TEST_F(HandedOn, ASectionEndsTheTimersThatItHasBegunByAFunctionOfItsShell) {
    // The timer is begun by the page's setInterval and ended at its second tick by the section's
    // own clearInterval, with the number that the page's function returned. At 20 ms a timer that
    // went on would have come to about ten ticks by the trace at 200 ms, and the result has to be
    // 2. The section then ends the page's step by page.next().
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
    // delegate() binds a function to an object of the page, so guest.onDraw(1) gives shell1, with
    // me taken from the page. The section's list sorted downwards is 321, and with 7 and 8 added
    // it is 32178. The section lies at x = 10, so the point 1 becomes 11, and the box of width 20
    // ends at 30 in the coordinates of mask.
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
    // The lines are the same whether or not the page names b. It is the page that acts here, and
    // the section has let it in.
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

// Setting the matrix moves the clip, so _x and _y follow as 30 and 40, and the colour reads back
// in hex as 123456. part belongs to the guest, and the page draws it into a bitmap of its own: a
// pixel other than 0 shows that the gradient has been copied.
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

// What one hands to the other's objects is there as in movies of one site, whichever of the two is open.
TEST_F(HandedOn, BuiltInFunctionsThatAreCalledByNameReadWhatTheirCallerHandsThem) {
    const std::string things = R"(
        createTextField("field", 9, 0, 0, 90, 90);
        var doc = new XML("<doc/>"), vars = new LoadVars(), style = new TextFormat(), words = ["c", "a", "b"];
        var rows = [{label: "b", n: 10}, {label: "a", n: 9}], box = createEmptyMovieClip("box", 8);)";
    // use() hands lists, a date, a node and objects with their own toString or valueOf to built-in
    // functions of the other movie, which have to turn them into text or numbers. The nested list
    // 1, 2, 3 comes out as 1,2,3, for example, and new Row(7) as row 7.
    const std::string use = R"(
        function use(its) {
            function Row(label) { this.label = label; }
            Row.prototype.toString = function() { return "row " + this.label; };
            var out = [], list = [1, [2, 3]], date = new Date(2001, 1, 3), node = new XML("<a b='1'><c/></a>");
            its.field.text = list; out.push(its.field.text);
            its.field.text = date; out.push(its.field.text == String(date));
            its.field.text = node; out.push(its.field.text);
            its.field.text = new Row(7); out.push(its.field.text);
            its.field.htmlText = list; out.push(its.field.text);
            its.doc.parseXML(node); out.push(its.doc.firstChild.firstChild.nodeName);
            out.push(its.doc.createTextNode(list).nodeValue);
            its.vars.decode(new Row("&x=1")); out.push(its.vars.x);
            its.rows.push(new Row("0"), {label: "d", n: 1});
            its.rows.sortOn("label");
            for (var i = 0; i < its.rows.length; ++i) out.push(its.rows[i].label);
            its.rows.sortOn("n", 16 | 2); out.push(its.rows[1].n);
            its.words.push(new Row("bb"), list); its.words.sort(); out.push(its.words.join("|"));
            out.push(its.words.concat(list).length, its.words.splice(1, 1, list).length, its.words.toString());
            its.style.font = new Row("f"); out.push(its.style.font);
            its.box.lineStyle(1, 0, 100); its.box.lineTo({valueOf: function() { return 20; }}, 0); out.push(its.box._width > 19);
            trace(out.join(" "));
        })";
    const std::string opens = "System.security.allowDomain('a.localhost', 'b.localhost');";
    for (const int version : {6, 7, 8}) {
        for (const int otherVersion : {6, 7, 8}) {
            // Both directions are run: the page uses the section's things, or the section uses
            // those of the page. In the second the section sets isThere in the page after use()
            // has traced its line.
            for (const bool pageUses : {true, false}) {
                // No text is written down as expected. The run with both movies on a comes first
                // and sets it, and the run with the section on b has to give the same.
                std::string expected;
                for (const char site : {'a', 'b'}) {
                    SCOPED_TRACE(std::to_string(version) + " " + std::to_string(otherVersion) + site +
                                 (pageUses ? " page" : " section"));
                    const std::string wait = "later(function() {});";
                    const std::string page =
                        pageUses ? use + "later(function() { use(guest); });" : opens + things + wait;
                    const std::string guest =
                        pageUses
                            ? opens + things
                            : use + "setTimeout(function() { use(_parent); _parent.isThere = true; }, 20);";
                    const std::string lines =
                        playWithGuest(page, version, guest, otherVersion, Home::kSite, site);
                    if (expected.empty()) expected = lines;
                    EXPECT_EQ(lines, expected);
                }
            }
        }
    }
}

// It has let the page in, which sees and sends what the section has put there.
TEST_F(HandedOn, ASectionFillsInTheStylesFormsAndFieldsOfItsPage) {
    const std::string page = R"(
        System.security.allowDomain("b.localhost");
        var sheet = new TextField.StyleSheet(), form = new LoadVars(), shown;
        createTextField("field", 1, 0, 0, 90, 90);
        createTextField("styled", 2, 0, 0, 90, 90);
        field.variable = "shown";
        styled.html = true;
        styled.styleSheet = sheet;
        createTextField("lent", 3, 0, 0, 90, 90);
        lent.html = true;
        later(function() {
            styled.htmlText = lent.htmlText = "<p>text</p>";
            trace([sheet.getStyle("p").color, styled.getTextFormat(0, 1).size, form, field.text, lent.getTextFormat(0, 1).size]);
        });)";
    // The section works on objects of the page, which the page and the player read later. The
    // style of p is an object made by Red, whose color comes from its prototype. form gets a
    // nested list and a document that have to be turned into text when it is sent.
    const std::string section = R"(
        System.security.allowDomain("*");
        var page = _parent;
        function Red(size) { this.fontSize = size; }
        Red.prototype.color = "#FF0000";
        page.sheet.setStyle("p", new Red(17));
        page.lent.styleSheet = new TextField.StyleSheet();
        page.lent.styleSheet.setStyle("p", {fontSize: 19});
        page.menu = new ContextMenu();
        page.menu.customItems.push(new ContextMenuItem("Section"));
        page.form.list = [1, [2]];
        page.form.doc = new XML("<a/>");
        page.shown = [3, [4]];
        page.form.send("$a/form");
        trace([page.sheet.getStyle("p").color, page.form, page.form.toString()]);
        page.isThere = true;)";
    // These are the fields in escaped form: <a /> for the document, and 1,2 for the nested list,
    // where %2C is the comma.
    const std::string form = "doc=%3Ca%20%2F%3E&list=1%2C2";
    // The first pair has both movies on a and shows what one site gives. The same text is expected
    // across two sites and for a page from a local folder.
    for (const auto& [home, site] :
         {std::pair{Home::kSite, 'a'}, {Home::kSite, 'b'}, {Home::kTrustedFolder, 'b'}}) {
        for (const auto& [version, sectionVersion] : {std::pair{7, 7}, {7, 8}, {8, 7}, {8, 8}, {10, 8}}) {
            EXPECT_EQ(playWithGuest(page, version, section, sectionVersion, home, site),
                      "#FF0000," + form + "," + form + "\n#FF0000,17," + form + ",3,4,19\n")
                << int(home) << site << version << " " << sectionVersion;
            // The section sends the page's form, and the values that it has put there itself must
            // arrive whole.
            EXPECT_TRUE(requestsFor("a/form").back().ends_with(form)) << requestsFor("a/form").back();
            // What was shown before is dropped. The right button then opens the page's menu, which
            // has to hold the section's item.
            host::shown();
            host::sendMouse(player->window(),
                            {.kind = host::MouseInput::kDown, .x = 50, .y = 50, .button = 2});
            EXPECT_NE(host::shown().at(0).find("Section\n"), std::string::npos);
        }
    }
}

// It is open to all.
TEST_F(HandedOn, APageKeepsFromItsGuestsWhatASectionHasPutThere) {
    // The third movie looks at the list in five ways: by a field of its own bound to the page's
    // variable, by a field that it makes in the page, by the form inside a list, by the form's
    // toString() and by the variable itself. It sees [type Object] each time, escaped within the
    // form, and not the word secret.
    serve("c/guest.zmv", movie(R"(
        var page = _parent, own = createTextField("own", 1, 0, 0, 9, 9);
        own.variable = "_root.list";
        page.createTextField("made", 40, 0, 0, 9, 9);
        page.made.variable = "list";
        trace([own.text, page.made.text, page.form, page.form.toString(), page.list]);
        page.next();)"));
    // The section sets the list before isThere, and the third movie is loaded after that, so the
    // secret is in place when it looks.
    for (const int version : {7, 8}) {
        EXPECT_EQ(
            playWithGuest(R"(
            System.security.allowDomain("*");
            var form = new LoadVars(), list;
            then(function() { createEmptyMovieClip("second", 60).loadMovie("$c/guest.zmv"); });)",
                          version, "_parent.list = _parent.form.list = ['secret']; _parent.isThere = true;",
                          8),
            "[type Object],[type Object],list=%5Btype%20Object%5D,list=%5Btype%20Object%5D,[type Object]\n")
            << version;
    }
}

// The second one is beside the section, not around it, and has been given something by a guest of its own.
TEST_F(HandedOn, ASectionGivesItsPageNothingForOthers) {
    // inner.zmv and giver.zmv each go up two clips, past place, to the movie that has loaded them,
    // and put something there. So the second guest holds objects from d, and the list that the
    // section holds comes from e.
    serve("d/inner.zmv", movie("_parent._parent.form.own = _parent._parent.own = {};"));
    serve("e/giver.zmv", movie("_parent._parent.list = ['secret'];"));
    // It takes the list from the section after 300 ms, which gives the inner movies time to load,
    // and 100 ms later sends it to itself over a connection. The list can be put into the form and
    // shown by the field, but reads as [type Object], and the connection delivers undefined.
    serve("c/second.zmv", movie(R"(
        System.security.allowDomain("*");
        var form = new LoadVars(), own, page = _parent, ear = new LocalConnection(), mouth = new LocalConnection();
        createEmptyMovieClip("place", 1).createEmptyMovieClip("inner", 1).loadMovie("$d/inner.zmv");
        createTextField("field", 2, 0, 0, 9, 9);
        field.variable = "taken";
        ear.hear = function(list) { trace([form, field.text, list]); page.next(); };
        ear.connect("_second");
        setTimeout(function() {
            taken = form.list = page.guest.list;
            setTimeout(function() { mouth.send("_second", "hear", taken); }, 100);
        }, 300);)"));
    for (const int version : {7, 8}) {
        EXPECT_EQ(playWithGuest(R"(
            System.security.allowDomain("*");
            then(function() { createEmptyMovieClip("second", 60).loadMovie("$c/second.zmv"); });)",
                                version, R"(
            System.security.allowDomain("*");
            createEmptyMovieClip("place", 1).createEmptyMovieClip("inner", 1).loadMovie("$e/giver.zmv");)",
                                8),
                  "list=%5Btype%20Object%5D&own=%5Btype%20Object%5D,[type Object],undefined\n")
            << version;
    }
}

// The guest opens itself once more beside the page.
TEST_F(HandedOn, APageGivesItsGuestNothingWhereverThatOpensLevels) {
    // The mark in _global is seen by the copy in level 9, too, as both are of one site. Without it
    // that copy would load itself again, and so on without end.
    serve("c/guest.zmv", movie(R"(
        System.security.allowDomain("*");
        var form = new LoadVars(), list;
        if (!_global.isOpen) loadMovieNum("$c/guest.zmv", 9);
        _global.isOpen = true;
        createTextField("field", 2, 0, 0, 9, 9);
        field.variable = "list";
        function look() { trace([form, field.text]); })"));
    // The section sets the list after 150 ms and has it looked at after 250 ms, and the page's
    // pauses leave time for both. A copy of the inner guest lies in level 9 by then, yet its form
    // and its field still show [type Object].
    EXPECT_EQ(playWithGuest("later(function() {}); later(function() {}); later(function() {});", 8, R"(
        System.security.allowDomain("a.localhost");
        createEmptyMovieClip("guest", 1).loadMovie("$c/guest.zmv");
        setTimeout(function() { guest.list = guest.form.list = ["secret"]; }, 150);
        setTimeout(function() { guest.look(); }, 250);)",
                            8),
              "list=%5Btype%20Object%5D,[type Object]\n");
}

// The page has put all that it has in the way of the section's calls. It may store and send what it is
// handed, no more.
TEST_F(HandedOn, APageReadsNothingThatASectionOnlyHandsToIt) {
    // note() reports a text that holds secret. The page puts it where built-in functions may pass
    // values on: into escape, into push, and as the setter of word on Object.prototype. A value
    // that was read for the page would therefore trace a line.
    const std::string page = R"(
        System.security.allowDomain("b.localhost");
        function note(value) { if (typeof value == "string" && value.indexOf("secret") >= 0) trace("page reads " + value); }
        _global.escape = note;
        Array.prototype.push = function(value) { note(value); this[this.length] = value; };
        Object.prototype.addProperty("word", function() { return 1; }, note);
        var form = new LoadVars(), sheet = new TextField.StyleSheet(), api = {}, held;
        createTextField("field", 1, 0, 0, 90, 90);
        field.variable = "held";
        api.done = form.toString;
        api.use = sheet.transform;
        api.keep = sheet.setStyle;
        function take(model) { held = form.model = api.model = model; sheet._css = {p: model}; }
        later(function() { trace([field.text, held]); });)";
    // take() gives the page the model itself, which it may keep and pass on. The calls after that
    // make built-in functions of the page handle the model while it is the section that calls,
    // through form, api and sheet.
    const std::string section = R"(
        var page = _parent, model = ["secret"];
        model.word = "secret";
        page.form.own = [];
        page.take(model);
        page.form.toString();
        page.api.done();
        page.api.use(model);
        page.api.keep("p", model);
        page.sheet.getStyle("p");
        page.isThere = true;)";
    for (const auto& [version, sectionVersion] : {std::pair{7, 7}, {7, 8}, {8, 7}, {8, 8}}) {
        // No line tells that the page reads anything, and what it has kept shows as [type Object],
        // in the bound field as well as in held.
        EXPECT_EQ(playWithGuest(page, version, section, sectionVersion), "[type Object],[type Object]\n")
            << version << " " << sectionVersion;
    }
}

// A section uses what its page has, and the page is open to it.
TEST_F(HandedOn, ASectionLoadsByObjectsOfItsPageWhatIsOpenToBoth) {
    // c lets in both sites and d lets in b, while b has no policy file that would let in a. Each
    // text is its own address, so the output tells which load has succeeded.
    serve("c/crossdomain.xml", policy("<allow-access-from domain='a.localhost'/>"
                                      "<allow-access-from domain='b.localhost'/>"));
    serve("d/crossdomain.xml", policy("<allow-access-from domain='b.localhost'/>"));
    for (const char* place : {"b/data", "c/data", "d/data"}) serve(place, place);
    serve("b/part.zmv", movie("trace('part');"));
    for (const int version : {7, 8}) {
        for (const int sectionVersion : {7, 8}) {
            // The page raises ready by one in each step, and the frame script of the section then
            // does the next load, so the calls come from the section. The page's object reads
            // c/data, but neither d/data nor b/data, which are closed to a. sendAndLoad puts the
            // text of c into an object of the section, and the clip is loaded by the page's
            // loader.
            EXPECT_EQ(playWithGuest(R"(
                System.security.allowDomain("b.localhost");
                var texts = new LoadVars(), loader = new MovieClipLoader();
                texts.onData = function(text) { trace(text); next(); };
                loader.onLoadInit = function(clip) { trace("loaded " + clip._name); next(); };
                then(function() { ready = 1; }); then(function() { ready = 2; });
                then(function() { ready = 3; }); then(function() { ready = 4; }); then(function() { ready = 5; });)",
                                    version, R"(
                _parent.isThere = true;
                var answer = new LoadVars();
                answer.onData = function(text) { trace("the section's own " + text); _parent.next(); };
                var steps = [function() { _parent.texts.load("$c/data"); }, function() { _parent.texts.load("$d/data"); },
                             function() { _parent.texts.load("$b/data"); },
                             function() { _parent.texts.sendAndLoad("$c/data", answer, "GET"); },
                             function() { _parent.loader.loadClip("$b/part.zmv", createEmptyMovieClip("part", 1)); }];
                var done = 0;
                onEnterFrame = function() { if (_parent.ready > done) steps[done++](); };)",
                                    sectionVersion),
                      "c/data\nundefined\nundefined\nthe section's own c/data\npart\nloaded part\n")
                << version << " " << sectionVersion;
        }
    }
}

// The page calls by name what the guest has put there, with texts and objects of the guest's choice.
TEST_F(HandedOn, WhatAGuestNamesLikeBuiltInFunctionsGetsNothingOfThePage) {
    serve("a/private", "private");
    // load and the functions of System.security stand here under their usual names, as members of
    // the guest's clip. events tells the listeners in a list written by hand, and made has a
    // native accessor for title and the page in its list. The page's calls look ordinary, but each
    // could read a/private for the guest or open the page to it.
    const std::string guest = R"(
        System.security.allowDomain("*");
        var url = "$a/private", heard = [], lv = new LoadVars(), doc = new XML(), picture = new zindo.display.BitmapData(9, 9, false, 0);
        lv.onData = doc.onData = function(text) { heard.push(text); };
        load = LoadVars.prototype.load;
        onData = lv.onData;
        allowDomain = System.security.allowDomain;
        allowInsecureDomain = System.security.allowInsecureDomain;
        loadPolicyFile = System.security.loadPolicyFile;
        var events = {_listeners: [_parent], broadcastMessage: OdBroadcaster.broadcastMessage}, made = {};
        ODSetNativeAccessor(made, 101, "title", 11);
        made._listeners = [_parent];
        function look() { return [typeof _parent.secret, heard.join(""), picture.getPixel(1, 1)]; })";
    for (const int version : {6, 7, 8}) {
        // The type of secret stays undefined for the guest, so the calls of allowDomain and its
        // companions have not opened the page. The loads answer with undefined, pay traces
        // nothing, and the guest's picture keeps its 0.
        EXPECT_EQ(playWithGuest(R"(
            var secret = "secret", own = new LoadVars();
            function pay() { trace("pay"); }
            beginFill(0xFF0000, 100);
            lineTo(90, 0); lineTo(90, 90); endFill();
            later(function() {
                guest.lv.load(guest.url);
                guest.doc.load(guest.url);
                guest.load(guest.url);
                own.sendAndLoad(guest.url, guest.lv);
                guest.allowDomain("*");
                guest.allowInsecureDomain("*");
                guest.loadPolicyFile("$a/private");
                guest.events.broadcastMessage("pay");
                guest.made.title = "pay";
                guest.picture.draw(this);
            });
            later(function() {}); later(function() { trace(guest.look()); });)",
                                version, guest, 8),
                  "undefined,undefinedundefinedundefined,0\n")
            << version;
    }
}

// It looks like the guest's own function, and those read nothing that is closed to them.
TEST_F(HandedOn, ABuiltInFunctionThatAGuestHasRenamedReadsNothingOfThePageThatCallsIt) {
    // Behind each new name is a function that copies from its argument or passes it on: show is
    // draw, paste is copyPixels, take is appendChild for the tree and decode for the variables,
    // and ready is apply for the function and send for the connection.
    const std::string guest = R"(
        System.security.allowDomain("a.localhost");
        var copy = new zindo.display.BitmapData(1, 1, false, 0), tree = new XML("<own/>"), vars = new LoadVars(),
            ear = new LocalConnection(), heard = [];
        function hear(words) { heard.push(words == undefined ? "nothing" : words.toString()); }
        copy.show = copy.draw;
        copy.paste = copy.copyPixels;
        tree.take = tree.appendChild;
        tree.read = tree.parseXML;
        vars.take = vars.decode;
        hear.ready = hear.apply;
        ear.hear = hear;
        ear.connect("ear");
        ear.ready = ear.send;
        function look() { return [copy.getPixel(0, 0), tree, vars.secret, heard]; })";
    for (const int version : {7, 8, 10}) {
        // The page calls these with things of its own. Its picture is filled with 7, so a pixel of
        // 0 means that nothing was copied. hear() runs three times, once by apply and twice by the
        // connection, and each time the words are missing.
        EXPECT_EQ(playWithGuest(R"(
            var picture = new zindo.display.BitmapData(1, 1, false, 7), doc = new XML("<secret/>"), words = ["secret"];
            later(function() {
                guest.copy.show(picture);
                guest.copy.paste(picture, new zindo.geom.Rectangle(0, 0, 1, 1), new zindo.geom.Point());
                guest.tree.take(doc.firstChild);
                guest.vars.take(new String("secret=1"));
                guest.hear.ready(null, words);
                guest.ear.ready("ear", "hear", words);
                guest.ear.send("ear", "hear", words);
            });
            later(function() {}); later(function() { trace(guest.look()); });)",
                                version, guest, 8),
                  "0,<own />,undefined,nothing,nothing,nothing\n")
            << version;
    }
}

TEST_F(HandedOn, WhatAPageSendsByAGuestsConnectionHoldsNothingThatIsClosedToTheGuest) {
    // box belongs to the guest, but the page puts held into it. A message may carry the one and
    // not the other, so the ear gets own, then undefined for the word, then the text.
    const std::string guest = R"(
        System.security.allowDomain("a.localhost");
        var box = {own: "own"}, mouth = new LocalConnection(), ear = new LocalConnection();
        ear.hear = function(box, text) { trace([box.own, box.held.word, text]); };
        ear.connect("ear");
        var form = new LoadVars();
        function take(pages) { form.__proto__ = pages; })";
    for (const int version : {7, 8}) {
        // The form is the guest's, too, but take() gives it an object of the page as its
        // prototype. A contentType inherited from there would go out in the header of the request,
        // which is searched for it afterwards.
        EXPECT_EQ(playWithGuest(R"(
            var held = {word: "secret"};
            later(function() {
                guest.box.held = held;
                guest.mouth.send("b.localhost:ear", "hear", guest.box, "text");
                var pages = new LoadVars();
                pages.contentType = "secret";
                guest.take(pages);
                guest.form.send("$b/report");
            });
            later(function() {}); later(function() {}); later(function() {});)",
                                version, guest, 8),
                  "own,undefined,text\n");
        EXPECT_EQ(requestsFor("b/report").back().find("secret"), std::string::npos);
    }
}

// The connections belong to the page, one to a receiver named bus and one to the gate on a. The
// state is the section's own, so the score and the name inside the nested list have to arrive
// whole.
TEST_F(HandedOn, ASectionSendsItsOwnDataByTheConnectionsOfItsPage) {
    for (const int version : {7, 8}) {
        for (const int sectionVersion : {6, 8}) {
            // The step with the empty function waits until hear calls next(). The pause after it
            // leaves time for the request at the gate, which is then searched as text.
            EXPECT_EQ(playWithGuest(R"(
                System.security.allowDomain("b.localhost");
                var bus = new LocalConnection(), gate = new NetConnection();
                bus.hear = function(state) { trace([state.score, state.items[1].name]); next(); };
                bus.connect("bus");
                gate.connect("$a/gate");
                then(function() {}); later(function() {});)",
                                    version, R"(
                System.security.allowDomain("a.localhost");
                var state = {score: 77, items: [1, {name: "sword"}]};
                _parent.gate.call("save", null, state);
                _parent.bus.send("bus", "hear", state);
                _parent.isThere = true;)",
                                    sectionVersion),
                      "77,sword\n")
                << version << " " << sectionVersion;
            EXPECT_NE(requestsFor("a/gate").back().find("sword"), std::string::npos);
        }
    }
}

// Another movie of the page's site is open to the guest, which takes the built-in functions of that site
// from there.
TEST_F(HandedOn, BuiltInFunctionsOfThePagesSiteServeNoGuestThatHasPutThemInItsPlace) {
    serve("a/data", "came=private");
    // The widget is of the page's site and lets in b, so the guest can take functions from it that
    // belong to the page's site and not to its own.
    serve("a/widget.zmv", movie(R"(
        System.security.allowDomain("b.localhost");
        var picture = new zindo.display.BitmapData(1, 1, false, 0), tree = new XML(), security = System.security,
            matrix = zindo.geom.Matrix.prototype, events = {};
        OdBroadcaster.initialize(events);)"));
    // plant() puts the widget's functions under names of the guest. The page's x is 42, so tx
    // would become -42 if invert read it from the point that deltaTransformPoint returns. The
    // property title runs one function when it is read and another when it is set, so even a plain
    // assignment by the page is a call.
    const std::string guest = R"(
        System.security.allowDomain("*");
        var url = "/data", copy = new zindo.display.BitmapData(9, 9, false, 0), tree = new XML("<own/>"), heard = [];
        a = b = c = 1; d = 2;
        deltaTransformPoint = function() { return _parent; };
        function hear(text) { heard.push(text == undefined ? "nothing" : text); }
        createEmptyMovieClip("widget", 1).loadMovie("/widget.zmv");
        function plant() {
            copy.show = widget.picture.draw;
            tree.take = widget.tree.appendChild;
            hear.ready = widget.security.allowDomain.apply;
            getBytesLoaded = widget.matrix.invert;
            open = widget.security.allowDomain;
            fill = widget.loadVariables;
            tree.tell = widget.events.broadcastMessage;
            tree._listeners = [_parent];
            this.addProperty("title", widget.matrix.invert, widget.security.allowDomain);
        }
        function look() { return [copy.getPixel(1, 1), tree, heard, tx == -42, came, typeof _parent.secret]; })";
    for (const int version : {7, 8, 10}) {
        // The functions are called as methods and, inside with, by their bare names, as the two
        // find their object in different ways. The one entry in heard comes from hear.ready, which
        // ran without its words.
        EXPECT_EQ(playWithGuest(R"(
            function pay() { trace("pay"); }
            var secret = "secret", x = 42, words = ["secret"], picture = new zindo.display.BitmapData(9, 9, false, 7);
            later(function() {}); later(function() { guest.plant(); });
            later(function() {
                guest.copy.show(picture);
                guest.tree.take(new XML("<secret/>").firstChild);
                guest.hear.ready(null, words);
                guest.getBytesLoaded();
                guest.fill(guest.url);
                guest.tree.tell("pay");
                with (guest.copy) show(picture);
                with (guest.tree) tell("pay");
                with (guest) getBytesLoaded();
                guest.open("*");
                guest.title = "*";
                var title = guest.title;
            });
            later(function() {}); later(function() { trace(guest.look()); });)",
                                version, guest, 8),
                  "0,<own />,nothing,false,undefined,undefined\n")
            << version;
    }
}

// Where the player or a store calls them. They read for the page what it has put there itself.
TEST_F(HandedOn, WhatAnAdvertisementPutsIntoObjectsOfAnOpenPageReadsNothingForIt) {
    serve("a/private", "came=private");
    // put() leaves load in five places where something other than a plain call starts it: a
    // setter, a setter that is itself named load, a watch, an event, and an event inherited from a
    // prototype. use() sets them off by assigning and by broadcasting the address.
    const std::string put = R"(
        function put(all) {
            all.set.addProperty("source", function() {}, all.set.load);
            all.named.addProperty("load", function() {}, all.named.load);
            all.watched.watch(all.url, all.watched.load);
            all.heard.onPage = all.heard.load;
            all.below.__proto__ = {onPage: all.below.load, __proto__: all.below.__proto__};
        })";
    for (const int version : {7, 8}) {
        // One set of forms is prepared by the page's own put, the other by the guest's copy of the
        // same code. The first reads the private text five times, which shows that the triggers
        // work, and the second stays undefined.
        EXPECT_EQ(playWithGuest(put + R"(
            System.security.allowDomain("*");
            function forms() {
                var all = {url: "$a/private"}, names = ["set", "named", "watched", "heard", "below"];
                for (var i in names) all[names[i]] = new LoadVars();
                return all;
            }
            function use(all) {
                var events = {};
                OdBroadcaster.initialize(events);
                events.addListener(all.heard);
                events.addListener(all.below);
                events.broadcastMessage("onPage", all.url);
                all.set.source = all.named.load = all.watched[all.url] = all.url;
            }
            function look(all) { trace([all.set.came, all.named.came, all.watched.came, all.heard.came, all.below.came]); }
            var own = forms(), open = forms();
            later(function() { put(own); guest.put(open); use(own); use(open); });
            later(function() {}); later(function() { look(own); look(open); });)",
                                version, "System.security.allowDomain('a.localhost');" + put, 8),
                  "private,private,private,private,private\n"
                  "undefined,undefined,undefined,undefined,undefined\n")
            << version;
    }
}

// Nor does what it has the page itself put there.
TEST_F(HandedOn, EventsOfAnOpenPageReadNothingForAnAdvertisementThatUsesItsHelpers) {
    serve("a/private", "came=private");
    // The text at this address is itself the address of the private text. An onData that is really
    // load would take it as such and go on to ask for it.
    serve("a/address", withSites("$a/private"));
    for (const int version : {7, 8}) {
        // The guest calls extend, so it is a function of the page that assigns the members.
        // Afterwards the player calls news.onData with the text that has come, and chat.onData
        // leads on to onXML.
        playWithGuest(R"(
            System.security.allowDomain("*");
            function extend(to, from) { for (var name in from) to[name] = from[name]; }
            var form = new LoadVars(), news = new LoadVars(), chat = new XMLSocket();
            later(function() { guest.plant(); });
            later(function() { news.load("$a/address"); chat.onData("$a/private"); });
            later(function() {}); later(function() {});)",
                      version, R"(
            System.security.allowDomain("a.localhost");
            function plant() {
                _parent.extend(_parent.news, {onData: _parent.form.load});
                _parent.extend(_parent.chat, {onXML: _parent.form.load});
            })",
                      8);
        // The first check shows that the event has had its cause, the second that no load has
        // followed from it.
        EXPECT_FALSE(requestsFor("a/address").empty()) << version;
        EXPECT_TRUE(requestsFor("a/private").empty()) << version;
    }
}

// Built-in functions go on to work for him, too: the page's form reads nothing, and the section tells
// nothing.
TEST_F(HandedOn, AGuestReachesTheScriptsOfClosedListenersOnlyByABroadcasterOfThePage) {
    for (const std::string site : {"a", "b"}) serve(site + "/private", "private of " + site);
    serve("b/report", "");
    // The section is of the page's site and has not let in b, so the guest may not call its pay.
    // It can be told by the page's broadcaster, in which it has entered itself.
    serve("a/section.zmv", movie(R"(
        var code = "secret";
        function pay(to) { trace("section " + to); }
        _parent.events.addListener(this);)"));
    for (const int version : {7, 8}) {
        for (const std::string site : {"*", "b.localhost"}) {
            // Of the two pay messages one gets through, that of the page's events. The guest's own
            // object has the same function and a list that holds the section, but reaches nothing.
            // The page's form is then added as a listener and told to load, and reads neither of
            // the private texts.
            EXPECT_EQ(playWithGuest("System.security.allowDomain('" + site + R"(');
                var events = {}, form = new LoadVars();
                OdBroadcaster.initialize(events);
                createEmptyMovieClip("section", 40).loadMovie("section.zmv");
                later(function() {}); later(function() { guest.tell(); }); later(function() {});)",
                                    version, R"(
                System.security.allowDomain("a.localhost");
                function tell() {
                    var own = {_listeners: [_parent.section], tell: _parent.events.broadcastMessage};
                    own.tell("pay", "by the guest's object");
                    _parent.events.broadcastMessage("pay", "by the page's");
                    _parent.form.onData = function(text) { if (text != undefined) trace("form reads " + text); };
                    _parent.events.addListener(_parent.form);
                    _parent.events.broadcastMessage("load", "$a/private");
                    _parent.events.broadcastMessage("load", "$b/private");
                    _parent.events.broadcastMessage("loadVariables", "$b/report", "GET");
                    _parent.events.broadcastMessage("getURL", "$b/report", "", "GET");
                })",
                                    8),
                      "section by the page's\n")
                << version << site;
            // loadVariables and getURL are sent to the section's clip as messages, too. Where a
            // request goes out, it must not carry the section's variable code.
            for (const std::string& request : requestsFor("b/report"))
                EXPECT_EQ(request.find("secret"), request.npos);
        }
    }
}

// The messages are the page's own, though the advertisement may use its connection.
TEST_F(HandedOn, APageThatLetsEverybodyInHearsByMethodsThatAreOpenToItAlone) {
    // hear() is the library's function and calls tell on this, which is a connection of the page.
    // The library is open to a alone and the page to everybody, and the call has to work all the
    // same.
    serve("c/library.zmv", movie(R"(
        System.security.allowDomain("a.localhost");
        var listener = new LocalConnection();
        listener.hear = function(text) { this.tell(text); };)"));
    for (const int version : {7, 8}) {
        // line gets hear from the library's listener by __proto__ and has a tell of its own. The
        // page then sends the message to itself, so that no other movie takes part.
        EXPECT_EQ(playWithGuest(R"(
            System.security.allowDomain("*");
            load("library", "$c/library.zmv");
            later(function() {
                line = new LocalConnection();
                line.__proto__ = library.listener;
                line.tell = function(text) { trace(text); };
                line.connect("_page");
                new LocalConnection().send("_page", "hear", "message");
            });
            later(function() {});)",
                                version, "_parent.isThere = true;", 8),
                  "message\n")
            << version;
    }
}

// The function of a broadcaster is made by the movie that has it, and the page does nothing here.
TEST_F(HandedOn, AGuestTellsThePageNothingByABroadcasterOfAnOpenMovieOfItsSite) {
    // The widget offers several things that can carry a message: a plain broadcaster, Key, a
    // loader, a connection, a form, a gate, a text field and its own clip. Its connection accepts
    // whoever sends.
    serve("a/widget.zmv", movie(R"(
        System.security.allowDomain("b.localhost");
        var events = {}, keys = Key, loader = new MovieClipLoader(), line = new LocalConnection(), form = new LoadVars(),
            gate = new NetConnection();
        createTextField("entry", 1, 0, 0, 50, 20);
        entry.type = "input";
        line.allowDomain = function() { return true; };
        line.connect("_widget");
        OdBroadcaster.initialize(events);
        OdBroadcaster.initialize(this);)"));
    // The form of the widget loads this word. Its onData is broadcastMessage by then, which would
    // take the text as the name of the message to send.
    serve("a/word", "pay");
    // The guest's own pay hears the messages 1 to 5 and the one by the widget's connection, which
    // shows that they go out. The page must not trace that it runs. It also has a member named
    // like an object turned into text, and a length and a splice, which a built-in function would
    // use if it took the page for a list.
    for (const int version : {6, 7, 8, 10}) {
        EXPECT_EQ(playWithGuest(R"(
            function pay(to) { trace("page runs for " + to); }
            this["[object Object]"] = function() { pay("a status"); };
            var length = 1, splice = function() { pay("an event"); };
            Key.addListener(this);
            later(function() {}); later(function() { guest.tell(); }); later(function() {}); later(function() { trace(guest.heard); });)",
                                version, R"(
            System.security.allowDomain("a.localhost");
            var heard = "";
            function pay(to) { heard += to; }
            createEmptyMovieClip("widget", 1).loadMovie("/widget.zmv");
            function tell() {
                var events = widget.events, own = {_listeners: [_parent, this], tell: events.broadcastMessage};
                own.tell("pay", "1");
                events.addListener(_parent);
                events.addListener(this);
                events.broadcastMessage("pay", "2");
                events._listeners[0] = _parent;
                events.broadcastMessage("pay", "3");
                widget.addListener(_parent);
                widget.addListener(this);
                widget.broadcastMessage("pay", "4");
                events.broadcastMessage.call(widget.keys, "pay", "by the list of Key");
                events.broadcastMessage.call(widget.loader, "pay", "by a loader");
                widget.line._listeners = widget.form._listeners = [_parent, this];
                widget.line.tell = widget.form.onData = events.broadcastMessage;
                new LocalConnection().send("_widget", "tell", "pay", "by the widget's connection");
                widget.form.load("/word");
                setTimeout(events, "broadcastMessage", 10, "pay", "5");
                widget.gate._listeners = [_parent];
                widget.gate.onStatus = events.broadcastMessage;
                widget.gate.connect("$b/none");
                widget.gate.call("ask");
                widget._listeners = widget.entry._listeners = _parent;
                widget.onEnterFrame = widget.entry.onSetFocus = events.removeListener;
                Selection.setFocus(widget.entry);
            })",
                                8),
                  "12345by the widget's connection\n")
            << version;
    }
}

// The open movie may use the page, and so what the guest's listener inherits from it.
TEST_F(HandedOn, AGuestsListenerThatInheritsFromAnObjectOfThePageRunsNothingOfIt) {
    // The widget stands between the two: it is open to the guest and is of the page's site, so it
    // may use cart. Its field is 20 pixels high and gets four lines, so that setting scroll to 2
    // moves the text and sets off onScroller.
    serve("a/widget.zmv", movie(R"(
        System.security.allowDomain("b.localhost");
        var line = new LocalConnection();
        OdBroadcaster.initialize(line);
        line.allowDomain = function() { return true; };
        line.connect("_widget");
        createTextField("field", 1, 0, 0, 90, 20);
        field.multiline = true;)"));
    for (const int version : {8, 10}) {
        // heir has nothing of its own and inherits pay and onScroller from the page's cart, while
        // own has both itself for comparison. Both are added to the widget's connection and to its
        // field. The output is that of own: 2 is the scroll position from the player's event, and
        // evil comes by the message.
        EXPECT_EQ(playWithGuest(R"(
            var cart = {pay: function(to) { trace("page runs for " + to); }};
            cart.onScroller = cart.pay;
            later(function() {}); later(function() { guest.tell(cart); });
            later(function() {}); later(function() { trace(guest.heard); });)",
                                version, R"(
            System.security.allowDomain("a.localhost");
            var heard = "";
            createEmptyMovieClip("widget", 1).loadMovie("$a/widget.zmv");
            function tell(cart) {
                var heir = {__proto__: cart}, own = {};
                own.pay = function(to) { heard += to; };
                own.onScroller = function(field) { heard += field.scroll; };
                var all = [heir, own];
                for (var i = 0; i < 2; ++i) { widget.line.addListener(all[i]); widget.field.addListener(all[i]); }
                widget.line.tell = widget.line.broadcastMessage;
                new LocalConnection().send("_widget", "tell", "pay", "evil");
                widget.field.text = "1\n2\n3\n4";
                widget.field.scroll = 2;
            })",
                                8),
                  "2evil\n")
            << version;
    }
}

// The list is the movies' own, or knows the clip from before its section has come. The page shows a guest,
// too, and may have let him in.
TEST_F(HandedOn, AClockTellsTheSectionsOfItsSiteWhateverHasPutThemIntoItsList) {
    serve("c/guest.zmv", movie("trace('comes');"));
    for (const auto& [version, sectionVersion] : {std::pair{7, 7}, {7, 8}, {8, 7}, {8, 8}}) {
        // The movie of c that is shown beside the sections is let in by the page in one round and
        // not in the other. Neither may change what the sections hear.
        for (const std::string lets : {"", "System.security.allowDomain('c.localhost');"}) {
            // The section's movie is loaded twice, as guest and again into place, a clip that was
            // entered in the clock's list while it was empty. Both onTick of the clip and the
            // object that was pushed straight into _listeners have to get the 7.
            EXPECT_EQ(playWithGuest(lets + R"(
                var clock = {}, heard = {};
                OdBroadcaster.initialize(clock);
                clock.addListener(createEmptyMovieClip("place", 40));
                place.loadMovie("guest.zmv");
                load("other", "$c/guest.zmv");
                later(function() { setTimeout(clock, "broadcastMessage", 10, "onTick", 7); });
                later(function() { trace([heard.clip, heard.object]); });)",
                                    version, R"(
                function onTick(time) { _parent.heard.clip = time; }
                _parent.clock._listeners.push({onTick: function(time) { _parent.heard.object = time; }});)",
                                    sectionVersion, Home::kSite, 'a'),
                      "comes\n7,7\n")
                << lets << version << " " << sectionVersion;
        }
    }
}

// It has let the page in. Whoever may use the clock of the page may use the section, too.
TEST_F(HandedOn, AClockTellsASectionOfAnotherSiteThatHasComeIntoAClipOfItsList) {
    for (const std::string lets : {"", "System.security.allowDomain('b.localhost');"}) {
        for (const auto& [version, sectionVersion] : {std::pair{6, 6}, {7, 8}, {8, 7}, {8, 8}}) {
            // The page enters the clip in the list while its first script runs, before the section
            // has arrived there. The timer is set in a later step, when the section has defined
            // onTick.
            EXPECT_EQ(playWithGuest(lets + R"(
                var clock = {};
                OdBroadcaster.initialize(clock);
                clock.addListener(guest);
                later(function() { setTimeout(clock, "broadcastMessage", 10, "onTick", 7); });
                later(function() {});)",
                                    version, R"(
                System.security.allowDomain("a.localhost");
                function onTick(time) { trace("section " + time); })",
                                    sectionVersion),
                      "section 7\n")
                << lets << version << " " << sectionVersion;
        }
    }
}

// It has been handed a list of the page's, and what it does with that by the page's calls is its own doing.
// The open movie is of the page's site.
TEST_F(HandedOn, APageTellsAGuestNothingByTheTextsAndMessagesThatItMakesOfIt) {
    serve("a/private", "private");
    // The widget is of the page's site and names b, so the guest can borrow from it: concat of its
    // String.prototype, load of a form, and the broadcaster with its list.
    serve("a/widget.zmv", movie(R"(
        System.security.allowDomain("b.localhost");
        var text = String.prototype, events = {}, form = new LoadVars(), line = new LocalConnection();
        OdBroadcaster.initialize(events);
        line.allowDomain = function() { return true; };
        line.connect("_line");)"));
    for (const int version : {6, 7, 8, 10}) {
        // Each thing that the page does turns something of the guest into text: it joins name to a
        // greeting, adds 1 to number, assigns a watched variable and sends the guest's variables.
        // name is a list around the page's own list, and valueOf and the watch are concat, so
        // secret would come out as text for the guest. The two -1 say that it has heard neither
        // word.
        EXPECT_EQ(playWithGuest(R"(
            function pay(to) { trace("page runs for " + to); }
            later(function() {}); later(function() { guest.take(["secret"]); });
            later(function() {
                guest.hear("Hello " + guest.name);
                guest.hear(guest.number + 1);
                guest.watched = ["secret"];
                guest.loadVariables(guest.url, "POST");
            });
            later(function() {}); later(function() { trace(guest.look()); });)",
                                version, R"(
            System.security.allowDomain("a.localhost");
            var heard = "", watched, name, number = {}, url = "$b/sent", held;
            createEmptyMovieClip("widget", 1).loadMovie("/widget.zmv");
            function hear(text) { heard += text; }
            function take(list) {
                var line = widget.line, mouth = new LocalConnection();
                name = [held = list];
                number.valueOf = widget.text.concat;
                number[0] = list;
                watch("watched", widget.text.concat);
                line.load = widget.form.load;
                line.onData = hear;
                line.tell = line.broadcastMessage = widget.events.broadcastMessage;
                line._listeners = widget.events._listeners;
                line._listeners.push(_parent);
                mouth.send("_line", "load", "$a/private");
                mouth.send("_line", "tell", "pay", "evil");
                mouth.send("_line", "broadcastMessage", "pay", "evil");
            }
            function look() { heard += watched; return [heard.indexOf("secret"), heard.indexOf("private")]; })",
                                8),
                  "-1,-1\n")
            << version;
        // loadVariables sends the variables of the guest's clip, name and held among them, so the
        // last request is searched as well.
        EXPECT_EQ(requestsFor("b/sent").back().find("secret"), std::string::npos);
    }
}

// Also after an advertisement of another site has come, or the player has asked the user.
TEST_F(HandedOn, AClockGoesOnWhoeverComes) {
    serve("c/ad.zmv", movie("trace('ad');"));
    // The clock has two listeners, the page's clip and a plain object, and each counts its own
    // ticks. A click traces whether both have had more than one since the last click, then sets
    // them back to 0.
    const std::string page = R"(
        var clock = {}, own = {ticks: 0}, ticks = 0;
        OdBroadcaster.initialize(clock);
        function onTick() { ++ticks; }
        own.onTick = function() { ++this.ticks; };
        clock.addListener(this);
        clock.addListener(own);
        setInterval(clock, "broadcastMessage", 10, "onTick");
        onMouseDown = function() {
            trace([ticks > 1, own.ticks > 1]);
            ticks = own.ticks = 0;
        };
        later(function() {});)";
    for (const int version : {6, 7, 8, 10}) {
        for (const bool isAd : {true, false}) {
            SCOPED_TRACE(std::to_string(version) + (isAd ? " ad" : " question"));
            const std::string ad = "createEmptyMovieClip('ad', 9).loadMovie('$c/ad.zmv');";
            EXPECT_EQ(play(kTools + (isAd ? ad : "") + page, version), isAd ? "ad\n" : "");
            host::sendSize(player->window(), 550, 400);
            if (!isAd) {
                SettingsManager& settings = StorageState::of(*player).settings;
                ASSERT_TRUE(settings.showSettings(SettingsManager::kStorage, nullptr));
                host::step(1000);
                constexpr uint8_t kEscape = 0x35;
                host::sendKey(player->window(), {.key = kEscape, .down = true});
                host::step(200);
                ASSERT_FALSE(settings.isPanelShown());
            }
            // This click sets the counts to 0 after the ad or the question has come, and its line
            // is dropped. At a tick every 10 ms the next 200 ms bring some twenty, so the second
            // click has to find both listeners still being told.
            click();
            trace.clear();
            host::step(200);
            click();
            EXPECT_EQ(trace, "true,true\n");
        }
    }
}

// Up to version 6 movies have a class library of their own. An advertisement may be there, too.
TEST_F(HandedOn, ASectionReadsTheXmlOfItsSiteByAHelperOfItsOwn) {
    serve("c/ad.zmv", movie(""));
    // title() is put on the reader's XMLNode.prototype and called on nodes that the other movie
    // has made. On the outer node it finds the name of the first b, which is first; on the second
    // b it finds that of the c inside, which is second.
    const std::string reader = R"(
        XMLNode.prototype.title = function() { return this.firstChild.attributes.name; };
        trace([_level1.doc.firstChild.title(), _level1.doc.firstChild.childNodes[1].title()]);)";
    // Many pairs have one version up to 6 and one above, in both orders. There the helper has to
    // be found although the two movies have different class libraries. The others have both on one
    // side.
    for (const auto& [version, readersVersion] : {std::pair{5, 8},
                                                  {8, 5},
                                                  {6, 8},
                                                  {8, 6},
                                                  {5, 7},
                                                  {7, 5},
                                                  {6, 10},
                                                  {10, 6},
                                                  {8, 8},
                                                  {5, 6},
                                                  {6, 5}}) {
        serve("a/doc.zmv",
              movie(R"(doc = new XML("<a><b name='first'/><b><c name='second'/></b></a>");)", version));
        serve("a/reader.zmv", movie(reader, readersVersion));
        for (const std::string ad : {"", "load(3, '$c/ad.zmv');"}) {
            EXPECT_EQ(play(kTools + ad + "load(1, 'doc.zmv'); load(2, 'reader.zmv');"), "first,second\n")
                << ad << version << " " << readersVersion;
        }
    }
}

// The two are kept apart, whatever lets them both in.
TEST_F(HandedOn, WhatReadsFilesTellsTheNetworkNothingByTheBroadcasterOfItsPage) {
    const std::string listens = R"(
        var ear = {name: _name, hear: function(text) { trace(this.name + " hears " + text); }};
        _parent.events.addListener(ear);
        function tell() { _parent.events.broadcastMessage("hear", _name); })";
    // files.zmv lies in a folder beside that of the page. The entry that playWithGuest writes
    // names the page's folder, so this movie does not share the page's standing.
    writeFile("other/files.zmv", movie(listens));
    // A message sent by files or by guest reaches the ear of its sender and not that of the other,
    // while one sent by the page reaches both. Each line names the hearer first and the sender
    // last.
    EXPECT_EQ(playWithGuest(R"(
        System.security.allowDomain("*");
        var events = {};
        OdBroadcaster.initialize(events);
        later(function() { createEmptyMovieClip("files", 40).loadMovie("../other/files.zmv"); });
        later(function() {}); later(function() { files.tell(); guest.tell(); events.broadcastMessage("hear", "page"); });)",
                            8, listens, 8, Home::kTrustedFolder),
              "files hears files\nguest hears guest\nguest hears page\nfiles hears page\n");
}

// A guest hands it out as something else. Only where the page calls it by its name, or by call() and apply(),
// does it mean it.
TEST_F(HandedOn, APageOpensItselfOnlyByTheNameOfTheFunctionThatDoesIt) {
    serve("a/widget.zmv", movie(R"(
        System.security.allowDomain("b.localhost");
        var security = System.security;)"));
    // take() fetches the functions from the widget, so ready and secure belong to the page's site.
    // look() reads secret of the page and so tells whether the page has been opened.
    const std::string guest = R"(
        System.security.allowDomain("*");
        var url = "*";
        createEmptyMovieClip("widget", 1).loadMovie("/widget.zmv");
        function take() { ready = widget.security.allowDomain; secure = widget.security.allowInsecureDomain; }
        function look() { return _parent.secret; })";
    for (const int version : {7, 8, 10}) {
        // The handed functions are first called in other guises: by a local name, inside with, as
        // an event, as the order of a sort, by a timer, by apply on the guest and as a setter.
        // look() then still gives undefined. Later the page uses System.security itself. Its
        // direct calls name c and the timer names b, so the secret at the end is owed to the
        // timer.
        EXPECT_EQ(playWithGuest(R"(
            var secret = "secret", security = System.security;
            later(function() {}); later(function() { guest.take(); });
            later(function() {
                var ready = guest.ready, secure = guest.secure, loader = new LoadVars(), saved = {};
                ready(guest.url);
                secure(guest.url);
                with (guest) ready(url);
                loader.onData = guest.ready;
                loader.onData("*");
                ["*", "b.localhost"].sort(guest.ready);
                setTimeout(guest.ready, 10, guest.url);
                guest.ready.apply(guest, [guest.url]);
                saved.addProperty("url", guest.ready, guest.ready);
                saved.url = "*";
            });
            later(function() { trace(guest.look()); });
            later(function() {
                with (security) trace(allowDomain("c.localhost"));
                trace([security.allowDomain("c.localhost"), security.allowDomain.apply(null, ["c.localhost"]),
                       security.allowInsecureDomain.call(this, "c.localhost")]);
                setTimeout(security, "allowDomain", 10, "b.localhost");
            });
            later(function() { trace(guest.look()); });)",
                                version, guest, 8),
                  "undefined\ntrue\ntrue,true,true\nsecret\n")
            << version;
    }
}

TEST_F(Sandbox, AnOldMovieGetsNoRightsFromAnImage) {
    serve("b/secret", "secret=stolen");
    // The script loops until the picture in level 1 has a width, then traces end. The load into
    // the picture's clip comes some frames later, which leaves the test time to ask that clip for
    // a member first.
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
    // The condition is not met at any time, so this lets the whole time pass, in which the load
    // would be tried.
    host::stepUntil([](void*) { return false; }, nullptr, 400);
    EXPECT_TRUE(requestsFor("b/secret").empty());
}

TEST_F(Sandbox, WhatReadsFilesStartsNoMovieThatHasTheNetwork) {
    // The address below carries read=file, so a sender that started would trace sends file and
    // show that something the reader knew had come to a movie with the network.
    writeFile("sender.zmv", movie("trace('sends ' + read);", 8, "#tag 69 01 00 00 00\n"));
    // The targets are a new clip, another level and level 0, where the sender would take the place
    // of the reader itself.
    for (const std::string target : {"createEmptyMovieClip('clip', 1)", "1", "0"}) {
        const std::string load = "new MovieClipLoader().loadClip('sender.zmv?read=file', " + target + ");";
        playUrl(writeFile("reader.zmv", movie(load + "next();")));
        host::step(200);
        // end marks the end of the reader's own steps, and no line of the sender may stand beside
        // it.
        EXPECT_EQ(trace, "end\n") << target;
    }
}

TEST_F(Sandbox, ALoaderRunsNoCommands) {
    // The address names a command of the player and no file. The loader has to report it as not
    // found, and next() in onLoadError ends the step. If the command had run, the menu would no
    // longer be shown.
    EXPECT_EQ(play(R"(then(function() {
        loader = new MovieClipLoader();
        loader.onLoadError = function(clip, error) { trace(error); next(); };
        loader.loadClip("FSCommand:showmenu", createEmptyMovieClip("clip", 1));
    });)"),
              "URLNotFound\n");
    EXPECT_TRUE(player->stageView.showMenu);
}

TEST_F(Sandbox, LoadsOutliveNeitherTheirTargetsNorThePlayer) {
    // These addresses get no answer, so what asks for them is still loading when its clip or the
    // whole player goes.
    server.set("a.localhost/slow", TestServer::kSilence);
    for (const char* place : {"c.localhost/crossdomain.xml", "c.localhost/x"})
        server.set(place, TestServer::kSilence);
    // The movie imports something from c/x, which stays silent, so its script has to wait. The
    // word ran in the output would mean that it had started without its import.
    serve("a/importer.zmv",
          movie("trace('ran');", 8, "#tag 71 \"$c/x\" 00 01 00 01 00 09 00 \"thing\" 00\n"));
    // start() begins several kinds of load at once: an image in text, movies, variables, sound and
    // XML. The first box is removed in the same script, the second 100 ms later, and the third is
    // left for the closing of the player. quitter is removed by the progress event of its own
    // loader, in the middle of a load.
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
    // The pointer is set to null before the player is closed, so the fixture does not keep one to
    // a player that is gone.
    application.close(*std::exchange(player, nullptr));
    host::step(100);
    // Loads that are still open show as registered streams. After 100 ms none may be left, neither
    // those of the removed clips nor those that were cut off when the player closed.
    int left = 0;
    application.globals.streams.forEach([&](RegisteredStream&) { ++left; });
    EXPECT_EQ(left, 0);
}

}  // namespace
