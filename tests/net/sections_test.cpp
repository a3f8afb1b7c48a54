#include "tests/net/network_test.h"

// Sections of a site hear, read and save the same below a shell of any version as alone.
namespace {

class Sections : public NetworkTest {
  protected:
    Sections() {
        serve("a/news.xml", "<?xml version=\"1.0\" encoding=\"utf-8\"?><news title=\"Größe\">привет</news>");
        serve("a/plain.xml", "<news>Grüße</news>");
        serve("a/guests.txt", "name=K%C3%B6ln&city=Zürich");
        serve("a/looks.css", "p { color: #ff0000; }");
    }

    // In an empty window, or loaded by a shell of that version.
    std::string playSection(int version, const std::string& script, int shell) {
        serve("a/section.zmv", movie(script + "\nnext();", version));
        if (!shell) return playUrl("$a/section.zmv");
        const std::string loads =
            "#movie " + std::to_string(shell) + " 100x100 50\nloadMovieNum('section.zmv', 1);\nstop();\n";
        const odc::Bytes bytes = odc::buildMovie(loads).bytes;
        serve("a/shell.zmv", {bytes.begin(), bytes.end()});
        return playUrl("$a/shell.zmv");
    }
};

TEST_F(Sections, ReadTheirTextsAndWhatTheyHaveSaved) {
    const std::string script = R"(
        function letters(text) {
            for (var i = 0, codes = []; i < text.length; i++) codes.push(text.charCodeAt(i));
            return codes.join(".");
        }
        function read(name) {
            then(function() {
                var tree = new XML();
                tree.ignoreWhite = true;
                tree.onLoad = function(isThere) {
                    trace([name, isThere, letters(this.firstChild.firstChild.nodeValue), letters(this.firstChild.attributes.title)]);
                    next();
                };
                tree.load(name);
            });
        }
        read("news.xml");
        read("plain.xml");
        then(function() {
            var vars = new LoadVars();
            vars.onLoad = function(isThere) { trace([isThere, letters(this.name), letters(this.city)]); next(); };
            vars.load("guests.txt");
        });
        then(function() {
            if (!TextField.StyleSheet) return next();
            var styles = new TextField.StyleSheet();
            styles.onLoad = function(isThere) { trace([isThere, this.getStyle("p").color]); next(); };
            styles.load("looks.css");
        });
        then(function() {
            var saved = SharedObject.getLocal("words", "/");
            trace(letters(saved.data.word));
            saved.data.word = "Größe привет";
            next();
        });
    )";
    for (int version = 6; version <= 8; ++version) {
        // The second visit reads what was saved when the first window closed.
        playSection(version, script, 0);
        const std::string alone = playSection(version, script, 0);
        const std::string large = "71.114.246.223.101", hello = "1087.1088.1080.1074.1077.1090";
        EXPECT_TRUE(alone.starts_with("news.xml,true," + hello + "," + large)) << alone;
        EXPECT_TRUE(alone.ends_with(large + ".32." + hello + "\n")) << alone;
        for (int shell = 5; shell <= 8; ++shell) {
            std::filesystem::remove_all(host::folder(host::Folder::kData));
            playSection(version, script, shell);
            EXPECT_EQ(playSection(version, script, shell), alone) << version << " below " << shell;
        }
    }
}

// Each has let the other in, and no server has a policy file.
TEST_F(Sections, GetTheTextsThatTheirPageLoadsForThemAndGiveItTheirOwn) {
    for (const std::string site : {"a", "b", "c"})
        for (const char number : std::string("0123456789"))
            serve(site + "/text" + number, std::string("word") + number + "=" + site);
    for (const auto& [version, sectionVersion] : {std::pair{6, 6}, {6, 8}, {8, 6}, {8, 8}, {10, 9}}) {
        serve("b/section.zmv", movie(R"(
            System.security.allowDomain("a.localhost");
            createEmptyMovieClip("part", 1);
            _parent.loadVariables("$b/text0");
            loadVariables("$b/text1", _parent.own);
            loadVariablesNum("$b/text2", 5);
            loadVariables("$a/text3", _parent.own);
            loadVariables("$a/text4", this);
            _parent.next();)",
                                     sectionVersion));
        EXPECT_EQ(play(R"(
            System.security.allowDomain("b.localhost");
            createEmptyMovieClip("own", 2);
            then(function() { createEmptyMovieClip("section", 1).loadMovie("$b/section.zmv"); });
            then(function() {
                loadVariables("text5", section);
                loadVariables("text6", "section.part");
                section.loadVariables("$b/text7", "POST");
                loadVariables("$b/text8", own);
                loadVariables("$c/text9", section);
                timer = setInterval(next, 300);
            });
            then(function() {
                clearInterval(timer);
                var places = [_root, own, _level5, section, section.part];
                for (var i = 0; i < places.length; ++i) {
                    for (var n = 0; n < 10; ++n) {
                        var word = places[i]["word" + n];
                        if (word != undefined) trace(places[i] + " " + n + word);
                    }
                }
                next();
            });)",
                       version),
                  "_level0 0b\n_level0.own 1b\n_level5 2b\n_level0.section 5a\n_level0.section 7b\n"
                  "_level0.section.part 6a\n")
            << version << " " << sectionVersion;
    }
}

// The page has named them both, and each section only the page. The page's own module has let nobody in.
TEST_F(Sections, HearWhatAnotherSitesSectionSendsByTheirPage) {
    serve("b/picture.zmv", movie(""));
    for (const auto& [version, sectionVersion] : {std::pair{7, 7}, {7, 8}, {8, 7}, {8, 8}, {10, 9}}) {
        const std::string listens = R"(
            function onNews(text) { trace(name + " hears " + text); }
            function onLoadInit(clip) { trace(name + " sees " + clip._name); }
            _parent.events.addListener(this);
            _parent.loader.addListener(this);
            _parent.next();)";
        const std::string section = "System.security.allowDomain('a.localhost');" + listens;
        serve("a/module.zmv", movie("var name = 'module';" + listens, sectionVersion));
        serve("c/section.zmv", movie("var name = 'c';" + section, sectionVersion));
        serve("b/section.zmv", movie(R"(
            var name = "b";
            function tell() {
                _parent.events.broadcastMessage("onNews", "news");
                _parent.loader.loadClip("$b/picture.zmv", createEmptyMovieClip("picture", 1));
            })" + section,
                                     sectionVersion));
        EXPECT_EQ(play(R"(
            System.security.allowDomain("b.localhost", "c.localhost");
            var events = {}, loader = new MovieClipLoader();
            OdBroadcaster.initialize(events);
            then(function() { createEmptyMovieClip("module", 1).loadMovie("module.zmv"); });
            then(function() { createEmptyMovieClip("c", 2).loadMovie("$c/section.zmv"); });
            then(function() { createEmptyMovieClip("b", 3).loadMovie("$b/section.zmv"); });
            then(function() { b.tell(); timer = setInterval(next, 200); });
            then(function() { clearInterval(timer); next(); });)",
                       version),
                  "module hears news\nc hears news\nb hears news\n"
                  "module sees picture\nc sees picture\nb sees picture\n")
            << version << " " << sectionVersion;
    }
}

// They have let in only the page, which has let nobody in, so they run apart.
TEST_F(Sections, DontTakeAnErrorFromTheSenderThatAListenerBeforeThemHasThrown) {
    serve("b/section.zmv", movie(R"(
        System.security.allowDomain("a.localhost");
        function onNews() { trace("section hears"); })"));
    for (const int version : {7, 8}) {
        EXPECT_EQ(play(R"(
            var events = {}, first = {}, last = {};
            OdBroadcaster.initialize(events);
            first.onNews = function() { trace("first hears"); throw "error"; };
            last.onNews = function() { trace("last hears"); };
            then(function() {
                createEmptyMovieClip("section", 1).loadMovie("$b/section.zmv");
                timer = setInterval(function() { if (section.onNews) next(); }, 20);
            });
            then(function() {
                clearInterval(timer);
                events.addListener(first);
                events.addListener(section);
                events.addListener(last);
                try { events.broadcastMessage("onNews"); } catch (error) { trace("page catches " + error); }
                events.removeListener(first);
                events.broadcastMessage("onNews");
                next();
            });)",
                       version),
                  "first hears\npage catches error\nsection hears\nlast hears\n")
            << version;
    }
}

// For minutes: it is collected meanwhile.
TEST_F(Sections, LeaveThingsWithTheirPageThatWorkOnWhenTheyHaveGone) {
    for (const auto& [version, sectionVersion] : {std::pair{6, 6}, {6, 8}, {7, 7}, {8, 6}, {8, 8}, {10, 9}}) {
        serve("b/section.zmv", movie(R"(
            System.security.allowDomain("a.localhost");
            var left = {date: new Date(12345), list: [3, 1, 2], tree: new XML("<a><b/></a>"), form: new LoadVars(),
                        twice: function(n) { return 2 * n; }};)",
                                     sectionVersion));
        play(R"(
            var left;
            then(function() {
                createEmptyMovieClip("section", 1).loadMovie("$b/section.zmv");
                onEnterFrame = function() {
                    if (!section.left) return;
                    delete onEnterFrame;
                    left = section.left;
                    section.unloadMovie();
                    next();
                };
            });
            function look() {
                left.list.sort();
                left.list.push(4);
                left.form.decode("x=1");
                trace([left.date.getTime(), left.list.join(""), left.tree.firstChild.firstChild.nodeName, left.form.x,
                       left.twice(4), left.date.getTimezoneOffset() == new Date(12345).getTimezoneOffset()]);
                left.list.pop();
            }
            onMouseDown = look;)",
             version);
        for (int i = 0; i < 3; ++i) {
            trace.clear();
            click();
            EXPECT_EQ(trace, "12345,1234,b,1,8,true\n") << version << " " << sectionVersion << " " << i;
            for (int j = 0; j < 3; ++j) player->gc->collect();
        }
    }
}

// The page has let them in, they have not let in the page.
TEST_F(Sections, GiveTheirPageWhatTheyHaveMadeOfItsListsAndTrees) {
    for (const auto& [version, sectionVersion] : {std::pair{6, 6}, {6, 8}, {8, 6}, {8, 8}, {10, 9}}) {
        serve("b/section.zmv", movie(R"(
            var page = _parent;
            page.gone = page.items.splice(0, 1);
            page.items = page.items.slice(1).concat("e", page.items);
            page.add(page.cart.createElement("disc"));
            page.add(page.cart.firstChild.firstChild.cloneNode(true));
            page.show();)",
                                     sectionVersion));
        EXPECT_EQ(play(R"(
            System.security.allowDomain("b.localhost");
            var items = ["a", "b", "c", "d"], cart = new XML("<cart><book id=\"1\"/></cart>"), gone;
            function add(node) { cart.firstChild.appendChild(node); }
            function show() { trace([gone, items.join(""), cart]); next(); }
            then(function() { createEmptyMovieClip("section", 1).loadMovie("$b/section.zmv"); });)",
                       version),
                  "a,cdebcd,<cart><book id=\"1\" /><disc /><book id=\"1\" /></cart>\n")
            << version << " " << sectionVersion;
    }
}

// Whoever may read both figures gets an answer, whichever site's he asks.
TEST_F(Sections, AndTheirPageCalculateWithFiguresOfBothWhereOneHasLetTheOtherIn) {
    const std::string figures = R"(
        var point = new zindo.geom.Point(3, 4), rect = new zindo.geom.Rectangle(0, 0, 10, 20),
            matrix = new zindo.geom.Matrix(2, 0, 0, 2, 5, 5);
        function tell(other) {
            trace([other.point.add(point).x, other.rect.intersection(rect).width, other.rect.union(rect).height,
                   other.rect.containsPoint(point), other.matrix.transformPoint(point).x]);
            other.matrix.concat(matrix);
            other.rect.bottomRight = point;
            trace([other.matrix.a, other.rect.width]);
            next();
        })";
    const std::string wanted = "6,10,20,true,11\n4,3\n";
    const std::string load =
        "then(function() { createEmptyMovieClip('section', 1).loadMovie('$b/section.zmv'); ";
    serve("b/section.zmv", movie(figures + "System.security.allowDomain('a.localhost');", 8));
    EXPECT_EQ(play(figures + load + R"(
        onEnterFrame = function() { if (section.matrix) { delete onEnterFrame; tell(section); } }; });)",
                   8),
              wanted);
    serve("b/section.zmv", movie(figures + "tell(_parent);", 8));
    EXPECT_EQ(play(figures + "System.security.allowDomain('b.localhost');" + load + "});", 8), wanted);
}

}  // namespace
