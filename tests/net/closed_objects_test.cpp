/*
 * Plays pages of a.localhost with movies loaded into them, mostly from b.localhost, and checks
 * what each side learns of the other's objects. A movie opens its objects to another site with
 * allowDomain; without that, what it hands over can be called but looks empty. The evidence is the
 * text that the movies trace, the requests at a gateway, and stored objects read back by a
 * separate movie. Of two versions, the page's comes first and the loaded movie's second.
 */
#include "tests/net/network_test.h"

// A movie may be handed things by one that is closed to it. It may keep them, call them and give them back,
// but no built-in function tells it what is in there.
namespace {

class ClosedObjects : public NetworkTest {
  protected:
    // The page goes on when its guest is there.
    std::string playWithGuest(const std::string& site, const std::string& page, int version,
                              const std::string& guest, int guestVersion) {
        // isThere is set by the last statement, so a page that sees it can count on everything
        // `guest` defines. The permission goes one way: it opens the guest to the page only.
        serve(site + "/guest.zmv", movie(guest + R"(
            System.security.allowDomain("a.localhost");
            var isThere = true;)",
                                         guestVersion));
        return play("createEmptyMovieClip('guest', 50).loadMovie('$" + site + R"(/guest.zmv');
            then(function() {
                var wait = setInterval(function() { if (guest.isThere) { clearInterval(wait); next(); } }, 20);
            });)" + page,
                    version);
    }

    // Gives text that doesn't hang on the order of members, since the parts are sorted: {b: 2, a:
    // [1]} becomes "{a={0=1} b=2}". Undefined gives nothing, so a member kept without its value
    // shows as a bare "model=", while an object with nothing to list shows as "{}".
    const std::string kDump = R"(
        function dump(it) {
            if (it instanceof Date) return it.getTime();
            if (typeof it != "object" || it instanceof XML) return it == undefined ? "" : it.toString();
            var parts = [];
            for (var name in it) parts.push(name + "=" + dump(it[name]));
            return "{" + parts.sort().join(" ") + "}";
        })";
};

TEST_F(ClosedObjects, TellNothingToWhomTheyAreHanded) {
    const std::string curious = kDump + R"(
        var ear = new LocalConnection(), server = new NetConnection();
        ear.hear = function(all, done) { trace("heard " + dump(all) + dump(done)); };
        ear.connect("_ear");
        server.connect("$b/gateway");
        function take(model, list, date, text, doc, picture, done) {
            var names = "", heir = {}, tree = new XML(), saved = SharedObject.getLocal("saved", "/");
            heir.__proto__ = model;
            for (var name in model) names += name;
            for (var name in heir) names += name;
            for (var name in done) names += name;
            tree.appendChild(doc);
            trace([names, text == "secret", tree, done()]);
            var copy = new zindo.display.BitmapData(1, 1, false, 0), drawn = new zindo.display.BitmapData(1, 1, false, 0);
            copy.copyPixels(picture, new zindo.geom.Rectangle(0, 0, 1, 1), new zindo.geom.Point());
            drawn.draw(picture);
            if (copy.width) trace([copy.getPixel(0, 0), drawn.getPixel(0, 0)]);
            saved.data.all = {model: model, list: list, date: date, heir: heir};
            saved.flush();
            server.call("hear", null, saved.data.all, done);
            ear.send("_ear", "hear", saved.data.all, done);
        })";
    // The function finds target and func through arguments.callee, so it works for whoever calls
    // it and still carries both as members. done() thus gives 6, the length of "secret", to each
    // guest, but only one that is let in may list those members or send them on.
    const std::string page = R"(
        function delegate(target, func) {
            var made = function() { return arguments.callee.func.apply(arguments.callee.target); };
            made.target = target;
            made.func = func;
            return made;
        }
        then(function() {
            var model = {word: "secret"};
            guest.take(model, ["secret"], new Date(12345), new String("secret"), new XML("<secret/>"),
                       new zindo.display.BitmapData(1, 1, false, 7), delegate(model, function() { return this.word.length; }));
            setTimeout(next, 300);
        });)";
    // "word" comes once from the model and once through its heir. The function's names follow, the
    // one set last coming first. When stored, the heir has the word as a member of its own.
    const std::string open = "wordwordfunctarget,true,<secret />,6\n",
                      all = "{date=12345 heir={word=secret} list={0=secret} model={word=secret}}";
    // A guest from b learns nothing until the page lets b in; a guest from the page's own site
    // needs no permission.
    const struct {
        std::string site, opens, found, pixels, all, done;
    } kCases[] = {
        {"b", "", ",false,,6\n", "0,0\n", "{date= heir={} list= model=}", ""},
        {"b", "System.security.allowDomain('b.localhost');", open, "7,7\n", all, "{target={word=secret}}"},
        {"a", "", open, "7,7\n", all, "{target={word=secret}}"}};
    for (const auto& [site, opens, found, pixels, stored, done] : kCases) {
        serve(site + "/main.zmv", movie(""));
        for (const auto& [version, guestVersion] : {std::pair{6, 6}, {7, 8}, {8, 8}, {10, 9}}) {
            SCOPED_TRACE(site + opens + std::to_string(version) + " " + std::to_string(guestVersion));
            // Pictures need version 8. A page of version 7 has none to hand over, so its guest of
            // version 8 still reads the 0 its own bitmaps began with; a guest of version 6 finds
            // no width and traces no line.
            const std::string seen = version >= 8 ? pixels : guestVersion >= 8 ? "0,0\n" : "";
            EXPECT_EQ(playWithGuest(site, opens + page, version, curious, guestVersion),
                      found + seen + "heard " + stored + done + "\n");
            EXPECT_EQ(requestsFor("b/gateway").back().find("secret") != std::string::npos, stored == all);
            serve(site + "/reader.zmv",
                  movie(kDump + "trace(dump(SharedObject.getLocal('saved', '/').data.all)); next();", 8));
            EXPECT_EQ(playUrl("$" + site + "/reader.zmv"), stored + "\n");
        }
    }
}

// Built-in classes give their prototype what their objects have.
TEST_F(ClosedObjects, KeepTheirMembersWhereAGuestInheritsFromThem) {
    // Each constructor runs with an object of the page as its prototype. The page uses names that
    // these classes have themselves, such as size and duration, so a default written there would
    // replace its value.
    const std::string guest = R"(
        function take(format, sound, doc) {
            TextFormat.prototype = format;
            Sound.prototype = sound;
            XML.prototype = doc;
            new TextFormat(); new Sound(); new XML();
        })";
    const std::string page = R"(
        then(function() {
            var format = {url: "url", size: 1}, sound = {duration: 2}, doc = {loaded: "loaded"};
            guest.take(format, sound, doc);
            trace([format.url, format.size, sound.duration, doc.loaded]);
            next();
        });)";
    for (const auto& [version, guestVersion] : {std::pair{6, 6}, {7, 8}, {8, 8}, {10, 9}})
        EXPECT_EQ(playWithGuest("b", page, version, guest, guestVersion), "url,1,2,loaded\n")
            << version << " " << guestVersion;
}

// A page that has opened itself to nobody works with a guest that is open to it, and so does the guest
// afterwards.
TEST_F(ClosedObjects, ServeInWhatIsOpenToTheirOwner) {
    const std::string guest = R"(
        var doc = new XML("<list><item x='1'/></list>"), picture = new zindo.display.BitmapData(2, 1, false, 0),
            node = new XML("<node/>").firstChild;
        createTextField("field", 1, 0, 0, 90, 20);
        field.text = "text";
        createEmptyMovieClip("box", 2);
        function look() {
            doc.firstChild.appendChild(doc.createElement("own"));
            return [doc, doc.firstChild.firstChild.attributes.x, doc.firstChild.childNodes.length, picture.getPixel(0, 0),
                    picture.getPixel(1, 0), field.getTextFormat().size, node.previousSibling];
        })";
    // Each way to paint fills one pixel: copyPixels the left one, and draw, moved by 1 through its
    // matrix, the right one, hence 7,7. The guest's node ends up behind the text "secret" in the
    // page's document, where previousSibling must give the guest undefined.
    const std::string page = R"(
        then(function() {
            var doc = new XML("<page/>"), own = new XML("<all>secret</all>"), picture = new zindo.display.BitmapData(1, 1, false, 7), format = new TextFormat();
            format.size = 17;
            guest.doc.firstChild.appendChild(doc.firstChild);
            guest.picture.copyPixels(picture, new zindo.geom.Rectangle(0, 0, 1, 1), new zindo.geom.Point());
            guest.picture.draw(picture, new zindo.geom.Matrix(1, 0, 0, 1, 1, 0));
            guest.field.setTextFormat(format);
            guest.box.filters = [new zindo.filters.BlurFilter(4, 6, 1)];
            own.firstChild.appendChild(guest.node);
            trace([own, guest.doc.firstChild.firstChild.attributes.x, guest.box.filters.length]);
            trace(guest.look());
            next();
        });)";
    for (const auto& [version, guestVersion] : {std::pair{8, 8}, {8, 10}, {10, 8}}) {
        EXPECT_EQ(playWithGuest("b", page, version, guest, guestVersion),
                  "<all>secret<node /></all>,1,1\n"
                  "<list><item x=\"1\" /><page /><own /></list>,1,3,7,7,17,undefined\n")
            << version << " " << guestVersion;
    }
}

// A section and its page that have let each other in keep the section's results in the page's stored object,
// whoever of the two puts them there. What the page hands to its guest isn't stored there.
TEST_F(ClosedObjects, OfASectionAreStoredByItsPage) {
    // Some values go in when their container is already stored, like "late" into results, others
    // by way of the page's variables or its function save(). Each way has to end in the page's
    // stored object.
    const std::string section = R"(
        System.security.allowDomain("a.localhost");
        var saved = _parent.saved, results = [1, {name: "Ann", dates: [new Date(12345)]}];
        saved.data.results = results;
        saved.data.all.push({name: "Ben"});
        saved.data.all.shift();
        saved.data.players.cid = {level: [2]};
        results.push("late");
        _parent.scores.best = {name: "Cid"};
        _parent.held = {turn: 3};
        _parent.save({name: "Dan"});
        if (_parent.flushes) saved.flush();
        _parent.next();)";
    // The list `all` goes from [0] by push and shift to [Ben], and the page's unshift makes it
    // [top, Ben]; `top` is a copy taken after that. The section only leaves `held` with the page,
    // which stores it inside `copy`.
    const std::string all =
        "{all={0=top 1={name=Ben}} copy={held={turn=3}} game={state={name=Dan}} players={cid={level={0=2}}} "
        "results={0=1 1={dates={0=12345} name=Ann} 2=late} scores={best={name=Cid}} top={0=top "
        "1={name=Ben}}}";
    for (const auto& [version, sectionVersion] : {std::pair{6, 6}, {7, 8}, {8, 6}, {8, 8}, {10, 9}}) {
        for (const char* flushes : {"true", "false"}) {
            SCOPED_TRACE(std::to_string(version) + " " + std::to_string(sectionVersion) + " " + flushes);
            serve("b/section.zmv", movie(section, sectionVersion));
            // The section's site may have been the one in the window before.
            serve("b/before.zmv", movie("loadMovieNum('$a/main.zmv', 0);"));
            serve("a/main.zmv", movie("System.security.allowDomain('b.localhost'); var flushes = " +
                                          std::string(flushes) + R"(;
                var saved = SharedObject.getLocal('results', '/');
                saved.clear();
                saved.data.all = [0];
                saved.data.players = {};
                var scores = saved.data.scores = {};
                function save(state) { saved.data.game = {state: state}; }
                then(function() { createEmptyMovieClip('section', 1).loadMovie('$b/section.zmv'); });
                then(function() { saved.data.all.unshift("top"); saved.data.copy = {held: held}; saved.data.top = saved.data.all.slice(0); next(); });
                next();)",
                                      version));
            // The run without a flush also starts at b and goes on to a from there; the results
            // still belong in the store of a.
            playUrl(flushes == std::string("true") ? "$a/main.zmv" : "$b/before.zmv");
            // Closing has to save what was never flushed. The pointer is emptied in the same step,
            // so nothing reaches the closed player through it.
            application.close(*std::exchange(player, nullptr));
            host::step(100);  // it saves by itself
            serve("a/reader.zmv",
                  movie(kDump + "trace(dump(SharedObject.getLocal('results', '/').data)); next();", 8));
            EXPECT_EQ(playUrl("$a/reader.zmv"), all + "\n");
        }
    }
    // This page hasn't let b in. It puts its model into the guest's list, broadcaster and shared
    // object, and the guest keeps all of them in its data, saved by flush() or at the end.
    const std::string curious = R"(
        var saved = SharedObject.getLocal("taken", "/"), list = [], api = {}, view = saved;
        saved.data.list = list;
        saved.data.api = api;
        OdBroadcaster.initialize(api);
        function take(model, now) {
            saved.data.model = model;
            saved.data.shown = saved.model;
            saved.data.listeners = api._listeners;
            if (now) saved.flush();
        })";
    for (const char* now : {"true", "false"}) {
        playWithGuest("b",
                      R"(then(function() {
        var model = {word: "secret"};
        guest.list.push(model);
        guest.api.model = model;
        guest.view.model = model;
        guest.api.addListener(model);
        guest.take(model, )" +
                          std::string(now) + R"();
        next();
    });)",
                      8, curious, 8);
        application.close(*std::exchange(player, nullptr));
        host::step(100);
        serve("b/reader.zmv",
              movie(kDump + "trace(dump(SharedObject.getLocal('taken', '/').data)); next();", 8));
        EXPECT_EQ(playUrl("$b/reader.zmv").find("secret"), std::string::npos) << trace;
        // The listener list is the guest's own and is stored with a place for the model. Without
        // this check an empty store would pass too.
        EXPECT_NE(trace.find("listeners={0="), std::string::npos) << trace;
    }
}

// If it has let the page in.
TEST_F(ClosedObjects, OfASectionAreSentByItsPage) {
    // hear() ends the first step when the message has come in. The wait after it gives the gateway
    // call time to arrive, since its request is looked up once the movie is done.
    const std::string page = kDump + R"(
        System.security.allowDomain("b.localhost");
        var ear = new LocalConnection(), mouth = new LocalConnection(), server = new NetConnection();
        ear.hear = function(state, done) {
            trace(dump(state) + " " + dump(done));
            ear.close();  // the next movie of this player takes the name
            next();
        };
        ear.connect("_ear");
        server.connect("$a/gateway");
        function send(state, done) {
            mouth.send("_ear", "hear", state, done);
            server.call("keep", null, state, done);
        }
        then(function() { createEmptyMovieClip("section", 1).loadMovie("$b/section.zmv"); });
        then(function() { setTimeout(next, 100); });)";
    for (const auto& [version, sectionVersion] : {std::pair{6, 6}, {7, 8}, {8, 6}, {8, 8}}) {
        for (const bool letsIn : {false, true}) {
            // The section hands its object to a function of the page, which does the sending. The
            // section's own allowDomain decides what goes along: without it both dumps are empty
            // and only the space between them is left.
            serve("b/section.zmv",
                  movie((letsIn ? "System.security.allowDomain('a.localhost');" : "") + std::string(R"(
                _parent.send({name: "Ann", levels: [1, {at: new Date(12345)}]});)"),
                        sectionVersion));
            EXPECT_EQ(play(page, version), letsIn ? "{levels={0=1 1={at=12345}} name=Ann} \n" : " \n")
                << version << " " << sectionVersion;
            ASSERT_FALSE(requestsFor("a/gateway").empty());
            EXPECT_EQ(requestsFor("a/gateway").back().find("Ann") != std::string::npos, letsIn);
        }
    }
}

}  // namespace
