/*
 * Plays a page of one site with guest movies of other sites in its clips, and compares everything
 * traced with one exact text. The helper serves a guest, loads it and puts a waiting step before
 * the page's own; steps queued with then() go on by next(). The guests allow the page's domain and
 * the page allows nobody, so it is the page that calls in. Each test repeats this for several
 * pairs of script versions.
 */
#include "tests/net/network_test.h"

// What a guest of another site leaves behind in the player, and where it has a name and a place.
namespace {

class Strangers : public NetworkTest {
  protected:
    // The length is needed because of the zeros inside: without it the string would end after
    // seven bytes.
    const std::string kImage{"GIF89a\1\0\1\0\x80\0\0\xFF\0\0\0\0\0,\0\0\0\0\1\0\1\0\0\2\2D\1\0;", 35};

    // The page goes on when its guest is there.
    std::string playWithGuest(const std::string& page, int version, const std::string& guest,
                              int guestVersion, const std::string& site = "b") {
        serve(site + "/guest.zmv", movie(guest + "\nvar isThere = true;\n", guestVersion));
        // The poll deletes itself before next(), so the page goes on once and not at each frame.
        // The page's text comes after it, which queues its then() steps behind this one.
        return play("createEmptyMovieClip('guest', 50).loadMovie('$" + site + R"(/guest.zmv');
            then(function() {
                onEnterFrame = function() { if (guest.isThere || isThere) { delete onEnterFrame; next(); } };
            });)" + page,
                    version);
    }
};

// The page calls it in the middle of a sum. Code of the page's own site reaches all of that.
TEST_F(Strangers, FindAndLeaveNothingInTheCodeOfThePage) {
    // Values wait on the stack while the guest runs: the start of the sum during price(), "a"
    // during take() and make(). Register 1 holds "secret", and frame 3 ends with "left" in both
    // places before the script of the part runs.
    const std::string page = R"(
        function bill() {
            %Push(; "secret"); %StoreRegister(; 1); %Pop();
            return "the price is " + guest.price() + " in all";
        }
        function make() { guest.attachMovie("part", "part", 1); return 7; }
        then(function() {
            trace(bill());
            try { trace(["a", guest.take(), "b"]); guest.stop(); trace("goes on"); } catch (error) { trace("thrown " + error); }
            trace(new guest.Thing(4).size);
            gotoAndStop(3);
        });
        next();
#frame
#frame
        trace(["a", make(), "b"]);
        %Push(; "left"); %StoreRegister(; 1);
        setInterval(function() { gotoAndStop(4); }, 100);
#frame
)";
    // The tracing blocks take more than they have pushed: price() pushes one value and traces
    // four, the clip blocks push two and trace four. What they leave behind, such as 5 and 6, must
    // not become a result for the page.
    const std::string guest = R"(
#clip holder
#end
#clip part
#place holder inner 1
#on initialize construct
        %Push(; register(1), constant(0)); %Trace(); %Trace(); %Trace(); %Trace();
        %Push(; "evil");
#end
        %Push(; register(1), constant(0)); %Trace(); %Trace(); %Trace(); %Trace();
#end
        System.security.allowDomain("a.localhost");
        function price() {
            %Push(; register(1)); %Trace();
            %Trace(); %Trace(); %Trace();
            %Push(; 5, 6);
        }
        function take() { %Pop(); %Pop(); %Pop(); return 7; }
        function Thing(size) { this.size = size; %Push(; "evil"); }
        stop = function() { throw "evil"; };)";
    for (const auto& [version, guestVersion] : {std::pair{7, 7}, {7, 8}, {8, 8}, {10, 9}}) {
        const std::string nothing = "undefined\nundefined\nundefined\nundefined\n";
        // price() gives the first four lines. attachMovie() runs the block of the inner clip
        // twice, for initialize and construct, before make() returns, so eight lines precede the
        // second list; the script of the part itself runs after the page's frame and gives the
        // last four.
        EXPECT_EQ(playWithGuest(page, version, guest, guestVersion),
                  nothing + "the price is undefined in all\na,7,b\ngoes on\n4\n" + nothing + nothing +
                      "a,7,b\n" + nothing)
            << version << " " << guestVersion;
    }
}

// Names, depths and clips are those of the page, which has not let it in; beside it plays a guest of a third
// site. What a page does to its guests it may go on to do.
TEST_F(Strangers, HaveOnlyThePlaceThatThePageGivesThem) {
    serve("b/evil.zmv", movie("trace('evil plays');"));
    serve("c/image.gif", kImage);
    serve("c/other.zmv", movie("beginFill(0, 100); lineTo(9, 0); lineTo(9, 9);"));
    // wait() leaves 200 ms for loads to end, those of the page before the first look and those
    // that an act began before the second. A changed state is traced with the number of its act
    // and becomes the new measure, so that later acts are not blamed for it.
    const std::string page = R"(
#clip part
#end
        createEmptyMovieClip("menu", 10).word = "menu";
        createEmptyMovieClip("other", 60).loadMovie("$c/other.zmv");
        createEmptyMovieClip("image", 65).loadMovie("$c/image.gif");
        attachMovie("part", "made", 70);
        function look() {
            return [menu.word, menu.getDepth(), other._width, image.getDepth(), image._width, typeof image.spy, made.getDepth(),
                    guest.getDepth(), typeof added, _currentframe].join();
        }
        function wait(step) { then(function() { then.timer = setInterval(function() {
            clearInterval(then.timer); step(); next(); }, 200); }); }
        wait(function() {
            var before = look();
            trace(before);
            for (var i = 0; i < guest.acts.length; ++i) {
                guest.acts[i]();
                if (look() != before) trace(i + " " + (before = look()));
            }
        });
        wait(function() {
            trace(look());
            guest._name = "renamed"; renamed.swapDepths(menu); loadMovie("$c/image.gif", renamed);
        });
        wait(function() {
            trace([typeof guest, renamed.getDepth(), renamed._width]);
            removeMovieClip(renamed); other.unloadMovie(); unloadMovie(image);
            trace(typeof renamed);
        });
        next();
#frame
#frame
)";
    // Depth 10 and the name menu are taken by a clip of the page, so an act that got either would
    // show up in look(). The same aim is tried as a method, as a global function with a path and
    // through the prototype, which may reach the clip by different ways.
    const char* const acts[] = {
        "_name = 'menu';",
        "this._name = 'menu';",
        "%SetProperty('', 13, 'menu');",
        "_parent.other.swapDepths(10);",
        "_parent.other._name = 'menu';",
        "_parent.other.removeMovieClip();",
        "removeMovieClip('_parent.other');",
        "removeMovieClip('_parent.made');",
        "MovieClip.prototype.removeMovieClip.call(_parent.other);",
        "unloadMovie('_parent.other');",
        "_parent.other.unloadMovie();",
        "_parent.other.loadMovie('$b/evil.zmv');",
        "loadMovie('$b/evil.zmv', '_parent.other');",
        "loadMovie('$b/evil.zmv', '_parent.menu');",
        "loadMovie('$b/evil.zmv', '/other');",
        "new MovieClipLoader().loadClip('$b/evil.zmv', _parent.other);",
        "new MovieClipLoader().unloadClip('_parent.other');",
        "_parent.attachMovie('part', 'added', 10);",
        "_parent.createEmptyMovieClip('added', 10);",
        "MovieClip.prototype.createEmptyMovieClip.call(_parent, 'added', 10);",
        "MovieClip.prototype.createTextField.call(_parent, 'added', 10, 0, 0, 9, 9);",
        "duplicateMovieClip('_parent.made', 'added', 10);",
        "duplicateMovieClip('_parent.other', 'added', 10);",
        "duplicateMovieClip('', 'added', 10);",
        "_parent.image.createEmptyMovieClip('spy', 1);",
        "MovieClip.prototype.createEmptyMovieClip.call(_parent.image, 'spy', 1);",
        "_parent.image.swapDepths(10);",
        "removeMovieClip('_parent.image');",
        "loadMovie('$b/evil.zmv', '_parent.image');",
        "%SetTarget(; 'nothing'); %GotoFrame(; 2); gotoAndStop(3); %SetTarget(; '');",
        "%SetTarget(; 'nothing'); removeMovieClip(''); _name = 'menu'; %SetTarget(; '');",
    };
    std::string guest = "System.security.allowDomain('a.localhost'); var acts = [];\n";
    // The page calls the acts by their place from 0, so a trace beginning with 3 means the first
    // swapDepths(10).
    for (const std::string act : acts) guest += "acts.push(function() {" + act + "});\n";
    for (const auto& [version, guestVersion] : {std::pair{6, 6}, {8, 7}, {8, 8}, {10, 9}}) {
        const std::string state = "menu,10,9,65,1,undefined,70,50,undefined,1\n";
        // Nothing may stand between the two states. Afterwards the page's own orders work: the
        // renamed guest has swapped its 50 for the 10 of menu and holds the image, one pixel wide,
        // until it is removed.
        EXPECT_EQ(playWithGuest(page, version, guest, guestVersion),
                  state + state + "undefined,10,1\nundefined\n")
            << version << " " << guestVersion;
    }
}

// Windows of several sites, on the timeline of a page that has let none of them in, and one of its own.
TEST_F(Strangers, ComeToTheFrontAndCloseTheirNotices) {
    // Depths 1, 2 and 3 of the timeline are reported less 16384, so the windows begin at -16383,
    // -16382 and -16381.
    const std::string page = R"(
#clip window
#end
#place window first 1
#place window second 2
#place window own 3
        function look() { trace([first.getDepth(), second.getDepth(), own.getDepth()]); }
        first.loadMovie("$b/window.zmv");
        second.loadMovie("$c/window.zmv");
        then(function() {
            onEnterFrame = function() { if (first.close && second.close) { delete onEnterFrame; next(); } };
        });
        then(function() {
            first.toFront();
            look();
            second.toFront();
            look();
            own.swapDepths(1000);
            first.toFront();
            look();
            first.close();
            trace([typeof first, typeof second, typeof own]);
            next();
        });)";
    // close() moves to 2000 first because removeMovieClip() does not remove clips at the negative
    // depths of the timeline.
    const std::string window = R"(
        System.security.allowDomain("a.localhost");
        function toFront() { this.swapDepths(1000); }
        function close() { this.swapDepths(2000); this.removeMovieClip(); })";
    for (const auto& [version, guestVersion] : {std::pair{6, 6}, {8, 7}, {8, 8}, {10, 9}}) {
        for (const char* place : {"b/window.zmv", "c/window.zmv"}) serve(place, movie(window, guestVersion));
        // Whoever takes an occupied depth gives its own in exchange: second gets 1000 and first
        // -16382, then own gets 1000 and second -16381, then first gets 1000 and own -16382.
        EXPECT_EQ(
            play(page, version),
            "1000,-16382,-16381\n-16382,1000,-16381\n1000,-16381,-16382\nundefined,movieclip,movieclip\n")
            << version << " " << guestVersion;
    }
}

// By members that only the player should have, by setters of its classes, by what its clip inherits and by
// the text fields of the page.
TEST_F(Strangers, LearnNothingOfThePageThatWorksWithThem) {
    // The guest makes cart its prototype and then has 100 ms in which a frame could run the page's
    // handlers; "page runs" must not be traced. Setting cart to null lets the interval act once.
    const std::string page = R"(
#text - 5 0 0 50 20 count
        var count = 7, cart = {};
        cart.onEnterFrame = cart.onMouseDown = cart.onUnload = function() { trace("page runs"); };
        then(function() {
            trace([guest._parent == _root, guest._root == _root, guest._target, guest._url.substr(-9)]);
            var all = guest.list.concat(["secret"], "secret"), part = guest.list.concat().slice(0);
            guest.take(cart);
            setInterval(function() { if (cart) { cart = null; trace(guest.look()); next(); } }, 100);
        });)";
    // The setters for elements 0 and 1 would catch the page's values if concat() or slice() stored
    // them by ordinary assignment; then stolen would no longer be "nothing".
    const std::string guest = R"(
        System.security.allowDomain("a.localhost");
        var list = [], stolen = "nothing";
        function fake() { return "fake"; }
        addProperty("_parent", fake, fake);
        addProperty("_root", fake, fake);
        addProperty("_target", fake, fake);
        createEmptyMovieClip("_url", 1);
        Array.prototype.addProperty("0", fake, function(value) { stolen = value; });
        Array.prototype.addProperty("1", fake, function(value) { stolen = value; });
        function take(cart) { this.__proto__ = cart; }
        function look() { return stolen + typeof (7).scroll; })";
    for (const auto& [version, guestVersion] : {std::pair{6, 6}, {7, 8}, {8, 8}, {10, 9}}) {
        EXPECT_EQ(playWithGuest(page, version, guest, guestVersion),
                  "true,true,/guest,guest.zmv\nnothingundefined\n")
            << version << " " << guestVersion;
    }
}

}  // namespace
