#include <sstream>

#include "player/movie/movie.h"
#include "tests/media/sound/sounds.h"
#include "tests/net/network_test.h"

namespace {

using Loading = NetworkTest;

bool has(const std::string& text, const std::string& part) {
    return text.find(part) != text.npos;
}

// Of a line in a text file.
TEST_F(Loading, LineEndsBehindAnAddressAreNoPartOfIt) {
    for (const char* place : {"a/get.txt", "a/form"}) serve(place, "x=1");
    EXPECT_EQ(play(R"(
        var line = "get.txt\r\n";
        ask(line);
        then(function() { var v = new LoadVars(); v.n = 5; v.sendAndLoad(line, reader("GET"), "GET"); });
        then(function() { var v = new LoadVars(); v.n = 6; v.sendAndLoad("$a/" + line, reader("POST"), "POST"); });
        then(function() {
            var clip = createEmptyMovieClip("clip", 1);
            clip.n = 7;
            clip.loadVariables("form \n", "GET");
            setTimeout(next, 200);
        });)"),
              "get.txt\r\n: x=1 200\nGET: x=1 200\nPOST: x=1 200\n");
    const odc::Bytes second = odc::buildMovie(R"(#movie 9 100x100 50 od3
        var queries:Array = ["", "n=8"];
        function next(e:Event = null):void {
            if (!queries.length) return trace("end");
            var request:URLRequest = new URLRequest("get.txt\r\n"), loader:URLLoader = new URLLoader();
            request.data = queries.shift();
            loader.addEventListener("complete", next);
            loader.load(request);
        }
        next();)")
                                  .bytes;
    serve("a/second.zmv", {second.begin(), second.end()});
    EXPECT_EQ(playUrl("$a/second.zmv"), "");
    std::string asked;
    for (const char* place : {"a/get.txt", "a/form"}) {
        for (const std::string& request : requestsFor(place))
            asked += request.substr(0, request.find(" HTTP")) + "\n";
    }
    EXPECT_EQ(
        asked,
        "GET /get.txt\nGET /get.txt?n=5\nPOST /get.txt\nGET /get.txt\nGET /get.txt?n=8\nGET /form?n=7\n");
}

TEST_F(Loading, RepliesErrorsAndCutBodies) {
    serve("a/plain", "x=1");
    serve("a/marked", "\xEF\xBB\xBF\xC3\xA4");
    serve("a/wide", std::string("\xFF\xFEh\0i\0", 6));
    serve("a/old",
          "Gr\xFC\xDF"
          "e \x96 5 \x80 \xC3\xA4");
    serve("a/with%20blank", "found");
    serve("a/empty", "");
    server.set("a.localhost/cut", "HTTP/1.1 200 OK\r\nContent-Length: 100\r\n\r\nhalf");
    server.set("a.localhost/endless", "HTTP/1.1 200 OK\r\nContent-Length: 99999999999999999999\r\n\r\nhalf");
    server.set("a.localhost/open", "HTTP/1.1 100 Continue\r\n\r\nHTTP/1.0 200 OK\r\n\r\nuntil closed");
    server.set("a.localhost/radio", "ICY 200 OK\r\nicy-name: One\r\n\r\nsound");
    server.set("a.localhost/nothing", "");
    EXPECT_EQ(
        play(
            R"(ask("plain"); ask("/marked"); ask("$a/wide"); ask("old"); ask("with blank"); ask("empty"); ask("missing");
                      ask("cut"); ask("endless"); ask("open"); ask("radio"); ask("nothing"); ask("http://a.localhost:2/closed");)"),
        "plain: x=1 200\nmarked: \xC3\xA4 200\nwide: hi 200\nold: Gr\u00FC\u00DFe \u2013 5 \u20AC \u00E4 "
        "200\nwith blank: found 200\nempty:  200\nmissing: "
        "failed 404\n"
        "cut: failed 200\nendless: failed 0\nopen: until closed 200\nradio: sound 200\nnothing: failed "
        "0\nclosed: failed "
        "0\n");
    EXPECT_EQ(play(R"(ask("plain"); ask("missing");)", 7), "plain: x=1\nmissing: failed\n");
    EXPECT_EQ(play(R"(ask("missing");)", 10), "missing: failed 404\n");
}

TEST_F(Loading, PackedBodiesAreUnpacked) {
    const auto pack = [](const std::string& text) {
        const Bytes packed = filterThrough("gzip -c", std::as_bytes(std::span(text)));
        return std::string(packed.begin(), packed.end());
    };
    const std::string body = pack(std::string(100000, 'x')), gzip = "200 OK\r\ncontent-encoding: gzip";
    serve("a/whole", body, gzip);
    serve("a/round", pack(std::string(1 << 16, 'x')), gzip);
    serve("a/twice", body + body, gzip);
    serve("a/empty", "", gzip);
    serve("a/cut", body.substr(0, body.size() / 2), gzip);
    serve("a/damaged", "plain text", gzip);
    serve("a/misnamed", "plain text", "200 OK\r\nContent-Encoding: UTF-8");
    EXPECT_EQ(play(R"(
        function size(name) {
            then(function() {
                var v = new LoadVars();
                v.onData = function(text) { trace([name, text.length, this.getBytesTotal()]); next(); };
                v.load(name);
            });
        }
        size("whole"); size("round"); size("twice"); size("empty"); size("cut"); size("damaged"); size("misnamed");)"),
              "whole,100000,100000\nround,65536,65536\ntwice,200000,200000\nempty,0,0\n"
              "cut,undefined,undefined\ndamaged,undefined,undefined\nmisnamed,10,10\n");
}

TEST_F(Loading, DocumentsAndVariablesOfClips) {
    std::string items;
    for (int i = 0; i < 30000; ++i) items += "<item/>";
    serve("a/list.xml", "<list>" + items + "</list>");
    serve("a/values", "score=12&name=a+b");
    EXPECT_EQ(play(R"(
        then(function() {
            doc = new XML();
            doc.onLoad = function(ok) {
                trace([ok, this.loaded, this.firstChild.childNodes.length, this.getBytesLoaded(), this.getBytesTotal()]);
                next();
            };
            doc.load("list.xml");
        });
        then(function() {
            var clip = _root.createEmptyMovieClip("clip", 1);
            clip.sent = "x y";
            clip.onData = function() { trace(this.score + this.name); next(); };
            clip.loadVariables("values", "GET");
        });)"),
              "true,true,30000,210013,210013\n12a b\n");
    EXPECT_TRUE(has(requestsFor("a/values").at(0), "sent=x+y"));
}

TEST_F(Loading, VariablesOfOldServersKeepTheirNeighbours) {
    serve("a/child.zmv", movie("trace([off, x]);"));
    serve("a/old", "discount=10%&name=Jos\xE9+M%FCller&age=5");
    serve("a/own", "useCodepage=true&name=Jos\xE9+M%FCller&age=6");
    serve("a/text.xml", "<a b='useCodepage=true'>\u00E9</a>");
    EXPECT_EQ(play(R"(
        function load(url) {
            then(function() {
                var v = new LoadVars();
                v.onLoad = function() { trace([this.discount, this.name, this.age]); next(); };
                v.load(url);
            });
        }
        load("old"); load("own");
        then(function() {
            var clip = _root.createEmptyMovieClip("clip", 1);
            clip.onData = function() { trace([this.name, this.age]); next(); };
            clip.loadVariables("own");
        });
        then(function() {
            var doc = new XML();
            doc.onLoad = function() { trace(this.firstChild.firstChild); next(); };
            doc.load("text.xml");
        });
        then(function() { createEmptyMovieClip("child", 2).loadMovie("child.zmv?off=10%&x=1"); setTimeout(next, 300); });)"),
              "10,Jos\u00E9 M\u00FCller,5\nundefined,Jos\u00E9 M\u00FCller,6\nJos\u00E9 "
              "M\u00FCller,6\n\u00E9\n10,1\n");
}

TEST_F(Loading, WhatIsSent) {
    serve("a/form", "ok");
    serve("a/photo.JPG", "");
    play(R"(
        var v = new LoadVars();
        v.a = "x y";
        v.addRequestHeader(["X-One", "1", "x-one", "2", "X_Two", "3", "Referer", "r", "Content_Length", "9",
                            "X-Bad", "a\r\nHost: b", "X:Y", "z"]);
        then(function() { v.sendAndLoad("form", reader("post")); });
        then(function() { v.sendAndLoad("form", reader("get"), "get"); });
        then(function() {
            var doc = new XML("<a/>");
            doc.addRequestHeader("content-type", "text/xml");
            doc.send("form");
            reader("photo").load("photo.JPG");
        });)");
    ASSERT_TRUE(host::stepUntil(
        [](void* server) {
            return static_cast<TestServer*>(server)->requestsFor("a.localhost/form").size() == 3;
        },
        &server, 20000));
    const auto sent = requestsFor("a/form");
    EXPECT_TRUE(
        has(sent[0],
            withSites("\r\nUser-Agent: Vorel Zindo Player 10\r\nReferer: $a/main.zmv\r\n"
                      "x-zindo-version: 10,0,22,87\r\nContent-Type: application/x-www-form-urlencoded\r\n"
                      "X_Two: 3\r\nX-One: 2\r\nContent-Length: 7\r\n\r\na=x%20y")))
        << sent[0];
    EXPECT_TRUE(sent[1].starts_with("GET /form?a=x%20y ") && !has(sent[1], "X-One")) << sent[1];
    EXPECT_TRUE(has(sent[2], "Content-Type: text/xml\r\n") && sent[2].ends_with("<a />")) << sent[2];
    EXPECT_TRUE(has(requestsFor("a/photo.JPG").at(0), "Cache-Control: no-transform"));
}

TEST_F(Loading, AMovieIsNamedAsItWasAskedFor) {
    serve("a/my%20page.zmv", movie("ask('news'); next();"));
    serve("a/news", "x=1");
    for (const char* address : {"$a/my page.zmv", "$a/my%20page.zmv"}) {
        playUrl(address);
        EXPECT_TRUE(has(requestsFor("a/news").back(), withSites("Referer: $a/my%20page.zmv\r\n"))) << address;
    }
}

// In the last frame of a movie.
TEST_F(Loading, WhatWasSentArrivesThoughThePlayerEnds) {
    serve("a/score", "ok");
    const odc::Bytes second = odc::buildMovie(withSites(R"(#movie 10 100x100 50 od3
        addEventListener("enterFrame", function(e) { sendToURL(new URLRequest("$a/score?n=1")); trace("end"); });
    )"))
                                  .bytes;
    const std::string last = "onEnterFrame = function() { delete onEnterFrame; next(); ";
    const std::string movies[] = {
        movie(last + "var v = new LoadVars(); v.n = 1; v.sendAndLoad('score', new LoadVars()); };"),
        movie(last + "new LoadVars().sendAndLoad('score?n=1', new LoadVars(), 'GET'); };"),
        movie(last + "nc = new NetConnection(); nc.connect('$a/score'); nc.call('save'); };"),
        {second.begin(), second.end()}};
    size_t sent = 0;
    for (const std::string& each : movies) {
        serve("a/main.zmv", each);
        playUrl("$a/main.zmv");
        application.close(*std::exchange(player, nullptr));
        host::step(20);
        EXPECT_EQ(requestsFor("a/score").size(), ++sent);
    }
}

TEST_F(Loading, RedirectsAreCheckedLikeTheFirstAddress) {
    serve("a/sub/goal", "here");
    serve("b/secret", "secret");
    serve("c/public", "public");
    serve("c/crossdomain.xml", policy("<allow-access-from domain='a.localhost'/>"));
    redirect("a/near", "sub/goal");
    redirect("a/foreign", "$b/secret");
    redirect("a/allowed", "$c/public");
    redirect("a/file", "file://" + writeFile("secret", "secret"));
    redirect("a/loop", "loop");
    redirect("a/nowhere", "");
    redirect("a/mail", "http://a.localhost:25/");
    EXPECT_EQ(
        play(
            R"(ask("near"); ask("foreign"); ask("allowed"); ask("file"); ask("loop"); ask("nowhere"); ask("mail");)"),
        "near: here 200\nforeign: failed 0\nallowed: public 200\nfile: failed 0\nloop: failed 0\n"
        "nowhere: failed 0\nmail: failed 0\n");
    EXPECT_EQ(requestsFor("a/loop").size(), 21u);

    // An order is not sent twice, and headers go only where they are wanted.
    redirect("a/see", "sub/goal", "303");
    redirect("a/again", "sub/goal", "307");
    redirect("a/away", "$c/public", "307");
    EXPECT_EQ(play(R"(
        var v = new LoadVars();
        v.order = 1;
        v.addRequestHeader("X-Key", "k");
        function post(url) { then(function() { v.sendAndLoad(url, reader(url)); }); }
        post("see"); post("again"); post("away");)"),
              "see: here 200\nagain: here 200\naway: failed 0\n");
    const auto sent = requestsFor("a/sub/goal");
    EXPECT_TRUE(sent.at(1).starts_with("GET ") && !has(sent[1], "X-Key"));
    EXPECT_TRUE(has(sent.at(2), "X-Key: k") && sent[2].ends_with("order=1"));
    EXPECT_EQ(requestsFor("c/public").size(), 1u);
}

constexpr const char* kLoader = R"(
    var loader = new MovieClipLoader(), depth = 0;
    loader.onLoadError = function(clip, error, status) { trace(error + " " + status); next(); };
    loader.onLoadInit = function(clip) { this.look(clip); next(); };
    function load(url, look) {
        then(function() { loader.look = look; loader.loadClip(url, _root.createEmptyMovieClip("c" + depth, depth++)); });
    })";

TEST_F(Loading, MoviesArriveOrFail) {
    const std::string child = movie("var mine = given;");
    serve("a/child.zmv", child);
    serve("a/page.html", "<html>not a movie</html>");
    redirect("a/moved.zmv", "child.zmv?given=other");
    server.set("a.localhost/cut.zmv", TestServer::response(child).substr(0, 150));
    server.set("a.localhost/slow.zmv", TestServer::kSilence);
    EXPECT_EQ(
        play(std::string(kLoader) + R"(
        createEmptyMovieClip("waits", 100).loadMovie("slow.zmv");
        load("moved.zmv?given=1", function(clip) { trace(clip.mine + " " + clip._url); });
        load("missing.zmv"); load("cut.zmv"); load("page.html");
        then(function() { waits.removeMovieClip(); next(); });)"),
        withSites(
            "1 $a/child.zmv?given=1\nURLNotFound 404\nLoadNeverCompleted 200\nLoadNeverCompleted 200\n"));
    EXPECT_EQ(openLoads(), 0);

    // The root movie belongs to where it came from in the end, and so do its relative addresses.
    redirect("a/start", "$b/in/main.zmv");
    serve("b/in/main.zmv", movie("ask('data'); next();"));
    serve("b/in/data", "of b");
    EXPECT_EQ(playUrl("$a/start"), "data: of b 200\n");
}

// After the script that has asked for what takes its place, and before that one's own news. Who clicks "Next"
// twice, or closes a picture, needs no news of the old one.
TEST_F(Loading, WhoListensHearsWhenSomethingElseTakesTheClip) {
    const std::string child = movie("");
    serve("a/child.zmv", child);
    server.set("a.localhost/never.zmv", TestServer::kSilence);
    server.set("a.localhost/half.zmv", TestServer::response(child).substr(0, 150) + TestServer::kSilence);
    EXPECT_EQ(play(R"(
        var loader = new MovieClipLoader();
        loader.onLoadStart = function(clip) { trace("start " + clip); };
        loader.onLoadInit = function(clip) { trace("init " + clip); };
        loader.onLoadError = function(clip, error, status) { trace([clip, error, status]); };
        function later(step) { then(function() { setTimeout(function() { step(); trace("-"); next(); }, 100); }); }
        function load(url, target) { later(function() { loader.loadClip(url, target); }); }
        function show(url) { later(function() { a.loadMovie(url); }); }
        createEmptyMovieClip("a", 1);
        load("half.zmv", a); show("never.zmv"); load("never.zmv", a); show("child.zmv");
        load("half.zmv", 5); later(function() { loadMovieNum("child.zmv", 5); });
        load("half.zmv", a); later(function() { new MovieClipLoader().loadClip("child.zmv", a); });
        load("half.zmv", a); load("never.zmv", a); load("child.zmv", a);
        load("half.zmv", a); later(function() { loader.unloadClip(a); });
        load("half.zmv", a); later(function() { a.unloadMovie(); });
        load("half.zmv", a); later(function() { a.removeMovieClip(); createEmptyMovieClip("a", 1); });
        load("half.zmv", a); later(function() { loader.loadClip("never.zmv", a); loader.loadClip("half.zmv", a); });
        later(function() {});)"),
              "-\nstart _level0.a\n-\n_level0.a,LoadNeverCompleted,200\n-\n-\n_level0.a,URLNotFound,0\n-\n"
              "start _level5\n-\n_level5,LoadNeverCompleted,200\n-\n"
              "start _level0.a\n-\n_level0.a,LoadNeverCompleted,200\n-\n"
              "start _level0.a\n-\n-\nstart _level0.a\ninit _level0.a\n-\n"
              "start _level0.a\n-\n-\n"
              "start _level0.a\n-\n-\n"
              "start _level0.a\n-\n-\n"
              "start _level0.a\n-\nstart _level0.a\n-\n");
}

// A gallery shows what was asked for last. Its substitute comes where that is missing, and never in its
// place.
TEST_F(Loading, ASubstituteForAFailedLoadLeavesThePlaceToALaterOne) {
    for (const char* name : {"one", "two", "substitute"})
        serve("a/" + std::string(name) + ".zmv", movie("trace('  " + std::string(name) + "'); stop();"));
    server.set("a.localhost/silent.zmv", TestServer::kSilence);
    server.set("a.localhost/half.zmv", TestServer::response(movie("")).substr(0, 150) + TestServer::kSilence);
    EXPECT_EQ(play(R"(
        var loader, errors = 0;
        function hear(clip, error) {
            trace(error);
            ++errors % 2 ? this.loadClip("substitute.zmv", clip) : clip.loadMovie("substitute.zmv");
        }
        function load(url, clip) {
            loader = new MovieClipLoader();
            loader.onLoadError = hear;
            loader.loadClip(url, clip);
        }
        function later(step) { then(function() { step(); setTimeout(function() { trace("-"); next(); }, 100); }); }
        function show(url) { later(function() { load(url, a); }); }
        createEmptyMovieClip("a", 1);
        createEmptyMovieClip("b", 2);
        show("missing.zmv"); show("half.zmv"); show("one.zmv"); show("half.zmv"); show("two.zmv");
        show("half.zmv"); show("missing.zmv");
        later(function() { load("missing.zmv", a); load("two.zmv", a); });
        later(function() { load("half.zmv", a); load("missing.zmv", b); });
        later(function() { load("one.zmv", a); load("two.zmv", b); });
        later(function() { load("half.zmv", 5); }); later(function() { load("one.zmv", 5); });
        then(function() { hear = function(clip) { clip.unloadMovie(); }; next(); });
        show("half.zmv"); show("two.zmv");
        then(function() {
            hear = function(clip) { clip.loadMovie("one.zmv"); this.loadClip("substitute.zmv", clip); };
            next();
        });
        show("missing.zmv"); show("half.zmv"); show("two.zmv");
        then(function() {
            var urls = ["silent.zmv", "silent.zmv", "one.zmv"];
            onEnterFrame = function() { if (urls.length) load(urls.shift(), a); };
            setTimeout(next, 200);
        });
        then(function() { trace(a._url.substr(-7)); next(); });)"),
              "URLNotFound\n  substitute\n-\n"
              "-\nLoadNeverCompleted\n  one\n-\n"
              "-\nLoadNeverCompleted\n  two\n-\n"
              "-\nLoadNeverCompleted\nURLNotFound\n  substitute\n-\n"
              "URLNotFound\n  two\n-\n"
              "URLNotFound\n  substitute\n-\n"
              "LoadNeverCompleted\n  one\n  two\n-\n"
              "-\nLoadNeverCompleted\n  one\n-\n"
              "-\n  two\n-\n"
              "  substitute\n-\n-\n  two\n-\n"
              "  one\none.zmv\n");
}

// It breaks off behind an import whose library is slow, or comes at once.
TEST_F(Loading, ACutMovieIsAnErrorWhateverItImports) {
    const std::string section =
        movie("trace('begins');", 8, "#tag 57 \"library.zmv\" 00 01 00 09 00 \"sign\" 00\n");
    serve("a/cut.zmv", section.substr(0, section.size() - 3));
    server.set("a.localhost/library.zmv", TestServer::kSilence);
    for (const bool isSlow : {true, false}) {
        if (!isSlow) serve("a/library.zmv", movie(""));
        EXPECT_EQ(play(std::string(kLoader) + R"(
            loader.addListener({onLoadComplete: function(clip) { trace("complete"); }});
            load("cut.zmv");)"),
                  "LoadNeverCompleted 200\n");
    }
}

// Stations send without an end.
TEST_F(Loading, AStationThatIsLeftSendsNoMore) {
    const std::string head = "HTTP/1.1 200 OK\r\nContent-Type: audio/mpeg\r\n\r\n";
    const odc::Bytes second = odc::buildMovie(R"(#movie 10 100x100 50 od3
        var sound, channel, station = 0;
        addEventListener("enterFrame", function(e) {
            if (station == 3) return;
            if (channel) channel.stop();
            sound = new Sound();
            sound.addEventListener("complete", function(e) {});
            sound.loadSound(new URLRequest(String(++station)));
            channel = sound.start();
            if (station == 3) trace("end");
        });
    )")
                                  .bytes;
    const std::string movies[] = {movie(R"(
        var s, station = 0;
        onEnterFrame = function() {
            if (station == 3) return;
            s.stop();
            s = new Sound();
            s.loadSound(String(++station), true);
            if (station == 3) trace("end");
        };)"),
                                  {second.begin(), second.end()}};
    for (const std::string& each : movies) {
        for (const char* station : {"1", "2", "3"})
            server.set(std::string("a.localhost/") + station, head + "ID3" + TestServer::kSilence);
        serve("a/main.zmv", each);
        EXPECT_EQ(playUrl("$a/main.zmv"), "");
        using Self = decltype(this);
        const auto hasOnlyTheLast = [](void* test) { return static_cast<Self>(test)->openLoads() == 1; };
        EXPECT_TRUE(host::stepUntil(hasOnlyTheLast, this, 20000)) << openLoads();
        host::step(200);
        EXPECT_EQ(openLoads(), 1);
    }
}

TEST_F(Loading, WhatIsNoMovieIsNotReadToItsEnd) {
    server.set("a.localhost/junk", "HTTP/1.1 200 OK\r\n\r\n" + std::string(100, 'x') + TestServer::kSilence);
    EXPECT_EQ(play(R"(
        var loader = new MovieClipLoader();
        loader.onLoadError = function(clip, why) { trace(why); next(); };
        then(function() { loader.loadClip("junk", createEmptyMovieClip("clip", 1)); });)"),
              "LoadNeverCompleted\n");
    EXPECT_EQ(openLoads(), 0);
    const odc::Bytes second = odc::buildMovie(R"(#movie 10 100x100 50 od3
        var loader = new Loader();
        loader.contentLoaderInfo.addEventListener("ioError", function(e) { trace(e.text.substr(0, 11)); trace("end"); });
        loader.load(new URLRequest("junk"));
    )")
                                  .bytes;
    serve("a/main.zmv", {second.begin(), second.end()});
    EXPECT_EQ(playUrl("$a/main.zmv"), "Error #2124\n");
    EXPECT_EQ(openLoads(), 0);
    application.close(*player);
    player = application.open(withSites("$a/junk").c_str());
    const auto hasFailed = [](void* root) { return static_cast<Movie*>(root)->hasFailed(); };
    EXPECT_TRUE(host::stepUntil(hasFailed, player->rootMovie, 20000));
    EXPECT_EQ(openLoads(), 0);
}

std::string inChunks(const std::string& body) {
    std::ostringstream reply;
    reply << "HTTP/1.1 200 OK\r\nConnection: close\r\nTransfer-Encoding: chunked\r\n\r\n"
          << std::hex << body.size() << "\r\n"
          << body << "\r\n0\r\n\r\n";
    return reply.str();
}

TEST_F(Loading, AServerMayNameNoLength) {
    const std::string child = movie(""), reply = inChunks(child);
    server.set("a.localhost/chunks.zmv", reply);
    server.set("a.localhost/cut.zmv", reply.substr(0, reply.size() - child.size() / 2));
    application.globals.config.errorReportingEnable = true;
    EXPECT_EQ(play(std::string(kLoader) + R"(
        loader.addListener({onLoadStart: function(clip) { trace("start " + clip._name); }});
        load("chunks.zmv", function() { trace("there"); });
        load("cut.zmv"); load("missing.zmv");)"),
              withSites("start c1\nthere\nstart c2\n[3 100] \"$a/cut.zmv\" cannot be loaded: the connection "
                        "has broken off.\n"
                        "LoadNeverCompleted 200\n[3 100] \"$a/missing.zmv\" cannot be loaded: the server has "
                        "no such file.\nURLNotFound 404\n"));
}

// Preloaders wait until everything is there.
TEST_F(Loading, TheLengthIsKnownWhenAllHasCome) {
    const std::string gif("GIF89a\1\0\1\0\x80\0\0\xFF\0\0\0\0\0,\0\0\0\0\1\0\1\0\0\2\2D\1\0;", 35);
    server.set("a.localhost/picture.gif", inChunks(gif));
    server.set("a.localhost/text", inChunks("x=1"));
    EXPECT_EQ(play(std::string(kLoader) + R"(
        function counts(o) { trace(o.getBytesLoaded() + " of " + o.getBytesTotal()); }
        load("picture.gif", counts);
        then(function() {
            var v = new LoadVars();
            v.onLoad = function() { counts(this); next(); };
            v.load("text");
        });)"),
              "35 of 35\n3 of 3\n");

    const odc::Bytes second = odc::buildMovie(R"(#movie 9 100x100 50 od3
        var last:ProgressEvent;
        addEventListener("enterFrame", function(e:Event):void {
            if (!loaderInfo.bytesTotal || loaderInfo.bytesLoaded < loaderInfo.bytesTotal) return;
            removeEventListener("enterFrame", arguments.callee);
            var loader:Loader = new Loader();
            loader.contentLoaderInfo.addEventListener("progress", function(e:ProgressEvent):void { last = e; });
            loader.contentLoaderInfo.addEventListener("complete", function(e:Event):void {
                trace(e.target.bytesLoaded, e.target.bytesTotal, last.bytesLoaded, last.bytesTotal);
                trace("end");
            });
            loader.load(new URLRequest("picture.gif"));
        });)")
                                  .bytes;
    server.set("a.localhost/second.zmv", inChunks({second.begin(), second.end()}));
    EXPECT_EQ(playUrl("$a/second.zmv"), "35 35 35 35\n");
}

// In a gallery pictures arrive in many frames.
TEST_F(Loading, APictureLetsHandlersAndFramesTakeTurnsAsEver) {
    serve("a/image.gif",
          std::string("GIF89a\1\0\1\0\x80\0\0\xFF\0\0\0\0\0,\0\0\0\0\1\0\1\0\0\2\2D\1\0;", 35));
    const char* const clip = R"(#clip turning
_root.log += "frame ";
#frame
_root.log += "frame ";
#end
#place turning turning 1
)";
    serve("a/main.zmv", movie(R"(
        var log = "";
        turning.onEnterFrame = function() { log += "handler "; };
        createEmptyMovieClip("image", 2).loadMovie("image.gif");
        setTimeout(function() { trace(image._width + " " + log.substr(0, 28)); trace(log.indexOf("frame frame")); next(); }, 400);)",
                              8, clip));
    EXPECT_EQ(playUrl("$a/main.zmv"), "1 handler frame handler frame \n-1\n");
}

TEST_F(Loading, WhatCannotBeShownIsAnErrorOnce) {
    const std::string png("\x89PNG\r\n\x1A\n\0\0\0\rIHDR\0\0\0\2\0\0\0\1\x08\2\0\0\0{@\xE8\xDD", 33);
    serve("a/nothing.png", png);
    serve("a/header.jpg", "\xFF\xD8\xFF\xE0 JFIF");
    serve("a/header.gif", "GIF89a");
    application.globals.config.errorReportingEnable = true;
    const std::string log =
        "[3 28] The movie $a/nothing.png is damaged: its pixels.\n"
        "LoadNeverCompleted 200\n"
        "[3 28] The movie $a/header.jpg is damaged: its header.\n"
        "LoadNeverCompleted 200\n"
        "[3 28] The movie $a/header.gif is damaged: its header.\n"
        "LoadNeverCompleted 200\n";
    EXPECT_EQ(play(std::string(kLoader) + "load('nothing.png'); load('header.jpg'); load('header.gif');"),
              withSites(log));

    const odc::Bytes second = odc::buildMovie(R"(#movie 9 100x100 50 od3
        var names:Array = ["nothing.png", "header.jpg", "header.gif", "cut.zmv"];
        function next(e:Event = null):void {
            if (e) trace(e.type);
            if (!names.length) return trace("end");
            var loader:Loader = new Loader();
            for each (var type:String in ["init", "complete", "ioError"])
                loader.contentLoaderInfo.addEventListener(type, next);
            loader.load(new URLRequest(names.shift()));
        }
        next();)")
                                  .bytes;
    application.globals.config.errorReportingEnable = false;
    serve("a/second.zmv", {second.begin(), second.end()});
    serve("a/cut.zmv", {second.begin(), second.begin() + 100});
    EXPECT_EQ(playUrl("$a/second.zmv"), "ioError\nioError\nioError\nioError\n");

    application.globals.config.errorReportingEnable = true;
    const odc::Bytes third = odc::buildMovie(R"(#movie 9 100x100 50 od3
        var loader:Loader = new Loader(), bytes:ByteArray = new ByteArray();
        bytes.writeUTFBytes("GIF89a");
        loader.contentLoaderInfo.addEventListener("ioError", function(e:Event):void { trace("end"); });
        loader.loadBytes(bytes);)")
                                 .bytes;
    serve("a/third.zmv", {third.begin(), third.end()});
    EXPECT_EQ(playUrl("$a/third.zmv"),
              withSites("[3 28] The movie made of bytes by $a/third.zmv is damaged: its header.\n"));
}

// They would mean the page around the movie, not the movie.
TEST_F(Loading, AddressesWithoutAPathAreMissing) {
    EXPECT_EQ(play(R"(
        then(function() {
            var lines = [], a = new LoadVars(), b = new LoadVars(), c = new XML(), d = new Sound();
            function heard(who) {
                return function(success) {
                    if (lines.push(who + " " + success) == 4) { trace(lines.sort()); next(); }
                };
            }
            a.onLoad = heard("load"); a.load("");
            b.onLoad = heard("send"); b.x = 1; b.sendAndLoad("", b, "GET");
            c.onLoad = heard("xml"); c.load("#x");
            d.onLoad = heard("sound"); d.loadSound("", false);
        });)"),
              "load false,send false,sound false,xml false\n");
    const odc::Bytes second = odc::buildMovie(R"(#movie 9 100x100 50 od3
        var lines:Array = [];
        function hear(who:EventDispatcher):* {
            for each (var type:String in ["complete", "ioError"]) who.addEventListener(type, function(e:Event):void {
                if (lines.push(e.type + " " + Object(e).text) == 4) { trace(lines.sort().join("\n")); trace("end"); }
            });
            return who;
        }
        for each (var address:String in ["", "#x"]) {
            var request:URLRequest = new URLRequest(address), loader:Loader = new Loader();
            hear(loader.contentLoaderInfo);
            loader.load(request);
            request.data = "a=1";
            hear(new URLLoader()).load(request);
        })")
                                  .bytes;
    serve("a/second.zmv", {second.begin(), second.end()});
    EXPECT_EQ(playUrl("$a/second.zmv"),
              "ioError Error #2032: Stream Error.\nioError Error #2032: Stream Error. URL: #x\n"
              "ioError Error #2035: URL Not Found.\nioError Error #2035: URL Not Found. URL: #x\n");
}

TEST_F(Loading, MoviesOfTwoSitesAreClosedToEachOther) {
    const std::string script = R"(
        var secret = "child's";
        function f() { return _root.secret; }
        trace([_root.secret, _global.shared, typeof _root.createEmptyMovieClip, _root.own._name]);
        _root.secret = "changed";
        _global.ODSetPropFlags(_root, null, 0x4000);
        Key.addListener({onKeyDown: function() { trace("end"); }});)";
    serve("b/closed.zmv", movie(script));
    serve("b/open.zmv", movie("System.security.allowDomain('a.localhost');" + script));
    redirect("a/own.zmv", "$b/closed.zmv");
    EXPECT_EQ(play(std::string(kLoader) + R"(
        var secret = "parent's";
        _global.shared = 1;
        createEmptyMovieClip("own", 50);
        function look(clip) { clip._x = 5; trace([clip.secret, clip.f(), clip._x, secret]); }
        load("$b/closed.zmv", look); load("own.zmv", look); load("$b/open.zmv", look);)"),
              "undefined,undefined,undefined,undefined\nundefined,undefined,5,parent's\n"
              "undefined,undefined,undefined,undefined\nundefined,undefined,5,parent's\n"
              "undefined,undefined,undefined,undefined\nchild's,undefined,5,parent's\n");
    trace.clear();
    player->keyDown(KeyEvent());
    EXPECT_EQ(trace, "end\nend\nend\n");
}

TEST_F(Loading, AClosedMovieIsNoTargetOfActionsAndOnlyMoves) {
    serve("b/closed.zmv", movie(R"(
        var secret = "child's";
        Key.addListener({onKeyDown: function() { trace(secret + " " + _x); }});)"));
    application.globals.config.errorReportingEnable = true;
    const std::string lines = play(std::string(kLoader) + R"(
        load("$b/closed.zmv");
        then(function() { nextFrame(); });
        next();
#frame
        %SetTarget(; "c1");
        trace("read"); trace(secret); _x = 5;
        secret = "changed";
        var secret = "changed";
        %SetTarget(; "");
        %SetProperty("c1", 0, 3);)");
    EXPECT_EQ(lines.find("child's"), lines.npos) << lines;
    EXPECT_LT(lines.find("[3 2]"), lines.find("read\n")) << lines;
    trace.clear();
    player->keyDown(KeyEvent());
    EXPECT_TRUE(trace.ends_with("child's 3\n")) << trace;
}

TEST_F(Loading, NamesOfAnotherSiteAreNotGivenAway) {
    serve("b/closed.zmv", movie("var secret = 1; createEmptyMovieClip('inner', 1);"));
    serve("a/heard", "reply=1");
    EXPECT_EQ(play(std::string(kLoader) + R"(
        watch("reply", function() { trace("end"); });
        loader.onLoadInit = function(clip) {
            trace(typeof clip.inner);
            %SetTarget2(clip);
            %GetURL2("heard", "_level0"; 0x82);
        };
        load("$b/closed.zmv");)"),
              "undefined\n");
    ASSERT_EQ(requestsFor("a/heard").size(), 1u);
    EXPECT_FALSE(has(requestsFor("a/heard")[0], "secret"));
}

TEST_F(Loading, AFieldIsNotBoundToTheVariablesOfAnotherSite) {
    const std::string spy = movie(R"(
        createTextField("t", 1, 0, 0, 50, 20);
        t.variable = "_level0:secret";
        var before = t.text;
        function onEnterFrame() {
            trace([before, t.text]);
            t.text = "forged";
            delete onEnterFrame;
        })");
    serve("a/spy.zmv", spy);
    serve("b/spy.zmv", spy);
    const std::string script = std::string(kLoader) + R"(
        var secret = "old", frames = 0;
        load(url, function() { secret = "new"; });
        then(function() { _root.onEnterFrame = function() { if (++frames == 3) { trace(secret); next(); } }; });)";
    EXPECT_EQ(play("var url = '$a/spy.zmv';" + script), "old,new\nforged\n");
    EXPECT_EQ(play("var url = '$b/spy.zmv';" + script), ",\nnew\n");
}

TEST_F(Loading, AnImageOfAnotherSiteLendsNobodyItsRights) {
    serve("b/image.gif",
          std::string("GIF89a\1\0\1\0\x80\0\0\xFF\0\0\0\0\0,\0\0\0\0\1\0\1\0\0\2\2D\1\0;", 35));
    serve("b/secret", "secret=1");
    EXPECT_EQ(play(std::string(kLoader) + R"(
        load("$b/image.gif", function(clip) {
            clip.loadVariables("$b/secret");
            clip.createEmptyMovieClip("inner", 5).loadVariables("$b/secret");
            trace(clip.getBytesTotal() + " " + clip.inner);
        });
        ask("$b/secret");)"),
              "35 _level0.c1.inner\nsecret: failed\n");
    EXPECT_TRUE(requestsFor("b/secret").empty());
}

TEST_F(Loading, ImportsHoldTheTimelineUntilTheyHaveEnded) {
    auto importing = [&](const std::string& url, const std::string& script) {
        return movie(script, 8, "#tag 71 \"" + url + "\" 00 01 00 01 00 09 00 \"thing\" 00\n");
    };
    const std::string library = movie("\n#clip thing\ntrace('thing runs');\n#end");
    serve("a/library.zmv", library);
    serve("b/library.zmv", library);
    serve("a/middle.zmv", importing("library.zmv", ""));
    serve("a/circle.zmv", importing("circle.zmv", ""));
    const std::pair<const char*, const char*> cases[] = {{"library.zmv", "movieclip\nthing runs\n"},
                                                         {"middle.zmv", "movieclip\nthing runs\n"},
                                                         {"circle.zmv", "undefined\n"},
                                                         {"missing.zmv", "undefined\n"},
                                                         {"$b/library.zmv", "movieclip\nthing runs\n"}};
    for (const auto& [url, expected] : cases) {
        serve("a/main.zmv",
              importing(url, "trace(typeof attachMovie('thing', 't', 1)); setTimeout(next, 50);"));
        EXPECT_EQ(playUrl("$a/main.zmv"), expected) << url;
    }
}

TEST_F(Loading, EachSandboxHasFilesOrTheNetwork) {
    serve("a/web", "web");
    serve("a/crossdomain.xml", policy("<allow-access-from domain='*'/>"));
    const std::string script =
        "trace(System.security.sandboxType); ask('$a/web'); ask('file://" + writeFile("text", "file") + "');";
    writeFile("Trusted/movie.zmv", movie(script + "next();"));
    const std::string folder = host::folder(host::Folder::kTemporary);
    const std::string trustFolder = host::folder(host::Folder::kData) + "/VovadIdevidTrust";
    std::filesystem::create_directories(trustFolder);
    std::ofstream(trustFolder + "/tests") << folder << "/Trusted\n";

    EXPECT_EQ(play(script), "remote\nweb: web 200\ntext: failed\n");
    host::shown();
    const std::string plain = writeFile("movie.zmv", movie(script + "ask('$a/web'); next();"));
    EXPECT_EQ(playUrl(plain), "localWithFile\nweb: failed\ntext: file\nweb: failed\n");
    const std::vector<std::string> shown = host::shown();
    ASSERT_EQ(shown.size(), 1u);  // the user is told, once
    EXPECT_TRUE(shown[0].ends_with("Line: " + folder + "\nFile: " + trustFolder + "/movies\n[OK]"))
        << shown[0];
    EXPECT_EQ(playUrl(writeFile("net.zmv", movie(script + "next();", 8, "#tag 69 01 00 00 00\n"))),
              "localWithNetwork\nweb: web 200\ntext: failed\n");
    EXPECT_EQ(playUrl(folder + "/trusted/MOVIE.zmv"), "localTrusted\nweb: web 200\ntext: file\n");
    // What lies elsewhere is not trusted for the name it is called by.
    std::filesystem::create_symlink(plain, folder + "/Trusted/link.zmv");
    EXPECT_TRUE(playUrl(folder + "/Trusted/link.zmv").starts_with("localWithFile"));

    Configuration& config = application.globals.config;
    config.preloadMovies = {writeFile("stranger.zmv", movie("trace('stranger');")),
                            writeFile("Trusted/helper.zmv", movie("trace('helper');"))};
    EXPECT_EQ(play("then(function() { setTimeout(next, 200); });"), "helper\n");
    config.preloadMovies.clear();
    config.localFileReadDisable = true;
    EXPECT_EQ(playUrl(folder + "/Trusted/movie.zmv"), "localTrusted\nweb: web 200\ntext: failed\n");
    std::filesystem::remove_all(trustFolder);
}

}  // namespace
