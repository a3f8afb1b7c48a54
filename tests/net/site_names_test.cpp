#include <clocale>

#include "platform/host/site_name.h"
#include "platform/shell/projector.h"
#include "security/known_sites.h"
#include "tests/api/integration/od3_movies.h"
#include "tests/net/names.h"
#include "tests/support/waiting.h"

// What the name of a site proves, and what it does not.
namespace {

class SiteNames : public Od3Movies {
  protected:
    std::string at(const std::string& name, int port) const {
        return "http://" + name + ":" + std::to_string(port) + "/";
    }
    void serveAt(const std::string& place, const std::string& body) {
        server.set(place, TestServer::response(body));
    }
};

// Its owner lets "evil.test" lead to another machine behind another port.
TEST_F(SiteNames, ASiteThatHasMovedIntoTheUsersNetworkIsAnotherOne) {
    TestServer router(INADDR_LOOPBACK + 1);
    const std::string inside = at("evil.test", router.port), start = at("evil.test", server.port);
    leadName("evil.test");
    leadName("evil.test:" + std::to_string(router.port), "127.0.0.2");
    router.set("evil.test/secret", TestServer::response("secret"));
    router.set("evil.test/order", TestServer::response("done"));
    const std::string image("GIF89a\1\0\1\0\x80\0\0\xFF\0\0\0\0\0,\0\0\0\0\1\0\1\0\0\2\2D\1\0;", 35);
    router.set("evil.test/image.gif", TestServer::response(image));
    const std::string third = od3(R"(
        steps.push(function():void {
            var loader:URLLoader = new URLLoader(new URLRequest(")" +
                                  inside + R"(secret"));
            loader.addEventListener("complete", function(e:Event):void { trace(loader.data); next(); });
            loader.addEventListener("ioError", failed);
            loader.addEventListener("securityError", failed);
            var order:URLRequest = new URLRequest(")" +
                                  inside + R"(order");
            order.method = "POST";
            order.data = "x";
            order.requestHeaders = [new URLRequestHeader("Authorization", "Basic YTph")];
            sendToURL(order);
        });
        load(")" + inside + R"(image.gif", trace); next();)");
    const std::string second = movie("ask('" + inside + "secret'); next();", 6);
    serveAt("evil.test/3.zmv", third);
    serveAt("evil.test/2.zmv", second);
    EXPECT_EQ(playUrl(start + "3.zmv"), "securityError 2048\nioError 2035\n");
    EXPECT_EQ(playUrl(start + "2.zmv"), "secret: failed\n");
    for (const char* place : {"secret", "order", "image.gif"})
        EXPECT_TRUE(router.requestsFor(std::string("evil.test/") + place).empty()) << place;

    // A machine there may let it in.
    router.set("evil.test/crossdomain.xml",
               TestServer::response(policy("<allow-access-from domain='evil.test'/>")));
    EXPECT_EQ(playUrl(start + "3.zmv"), "secret\n[object Loader]\n");
    EXPECT_EQ(playUrl(start + "2.zmv"), "secret: secret\n");
    EXPECT_TRUE(router.requestsFor("evil.test/order").empty());
}

// Some lie in the user's network themselves, on several machines.
TEST_F(SiteNames, ASiteKeepsAllMachinesThatItsNameHadWhenItsMovieCame) {
    TestServer second(INADDR_LOOPBACK + 1);
    const std::string name = "team.test", there = at(name, second.port);
    const std::string image("GIF89a\1\0\1\0\x80\0\0\xFF\0\0\0\0\0,\0\0\0\0\1\0\1\0\0\2\2D\1\0;", 35);
    second.set("team.test/data", TestServer::response("data"));
    second.set("team.test/image.gif", TestServer::response(image));
    second.set("team.test/section.zmv", TestServer::response(movie("trace('section');")));
    serveAt("team.test/2.zmv", movie("createEmptyMovieClip('section', 1).loadMovie('" + there +
                                     "section.zmv'); ask('" + there + "data'); setTimeout(next, 400);"));
    serveAt("team.test/3.zmv",
            od3("load('" + there +
                "image.gif', function(loader:Loader):void {"
                "trace(Bitmap(loader.content).bitmapData.getPixel(0, 0).toString(16)); }); next();"));
    leadName(name + ":" + std::to_string(server.port));
    leadName(name + ":" + std::to_string(second.port), "127.0.0.2");
    const struct {
        const char* addresses;
        int milliseconds;
        bool isOwn;
    } cases[] = {{"127.0.0.1 127.0.0.2", 0, true},
                 {"127.0.0.1 127.0.0.2", 300, true},
                 {"127.0.0.1 127.0.0.3", 0, false},
                 {"127.0.0.2", 0, false},
                 {"127.0.0.1", 0, false}};
    for (const auto& [addresses, milliseconds, isOwn] : cases) {
        SCOPED_TRACE(addresses);
        leadName(name, addresses, milliseconds);
        EXPECT_EQ(playUrl(at(name, server.port) + "2.zmv"),
                  isOwn ? "section\ndata: data 200\n" : "data: failed\n");
        EXPECT_EQ(playUrl(at(name, server.port) + "3.zmv"), isOwn ? "ff0000\n" : "ioError 2035\n");
    }
}

// The projector remembers where its movie came from, as nothing is sent from there again.
TEST_F(SiteNames, AKeptMovieReadsTheUsersNetworkOnlyWhereItCameFromThere) {
    leadName("evil.test");
    serveAt("evil.test/secret", "secret");
    const std::string film = movie("ask('secret'); next();"), path = writeFile("kept.app", film);
    const std::pair<std::string, const char*> places[] = {
        {kFarOrigin, "failed"}, {"127.0.0.2", "failed"}, {"127.0.0.1", "secret 200"}};
    for (const auto& [place, heard] : places) {
        trace.clear();
        StandalonePlayer* const kept = application.openProjector(
            path, {0, uint32_t(film.size()), place + " " + at("evil.test", server.port) + "film.zmv"});
        ASSERT_TRUE(kept);
        host::stepUntil([](void* lines) { return static_cast<std::string*>(lines)->ends_with("end\n"); },
                        &trace, 20000);
        EXPECT_EQ(trace, "secret: " + std::string(heard) + "\nend\n") << place;
        application.close(*kept);
    }
}

// What it imports it could read.
TEST_F(SiteNames, OnlyASiteOutsideNeedsLeaveToImportFromTheUsersNetwork) {
    leadName("game.test");
    serve("b/library.zmv", movie("\n#clip thing\n#end"));
    const std::string film =
        movie("trace(typeof attachMovie('thing', 't', 1)); next();", 8,
              withSites("#tag 71 \"$b/library.zmv\" 00 01 00 01 00 09 00 \"thing\" 00\n"));
    const std::string path = writeFile("kept.app", film);
    const auto open = [&](const std::string& place) {
        trace.clear();
        StandalonePlayer* const kept = application.openProjector(
            path, {0, uint32_t(film.size()), place + " " + at("game.test", server.port) + "film.zmv"});
        host::stepUntil([](void* lines) { return static_cast<std::string*>(lines)->ends_with("end\n"); },
                        &trace, 20000);
        application.close(*kept);
        return trace;
    };
    EXPECT_EQ(open("127.0.0.1"), "movieclip\nend\n");
    EXPECT_EQ(open(kFarOrigin), "undefined\nend\n");
    serve("b/crossdomain.xml", policy("<allow-access-from domain='game.test'/>"));
    EXPECT_EQ(open(kFarOrigin), "movieclip\nend\n");
}

TEST_F(SiteNames, PublicSitesMayChangeTheirAddresses) {
    const auto address = [](const char* text) {
        IpAddress parsed;
        parsed.parse(text, false);
        return parsed;
    };
    KnownSites sites;
    leadName("Far.test", "93.184.216.34 192.168.1.8");
    leadName("near.test.", "192.168.1.5 192.168.1.6 93.184.216.34");
    sites.contentCame("Far.test", address("93.184.216.34"));
    sites.contentCame("near.test.", address("192.168.1.5"));
    ASSERT_TRUE(waitUntil([&] { return !sites.isLearning("near.test"); }));
    const struct {
        const char *host, *address;
        bool isThere;
    } cases[] = {{"far.test", "203.0.113.9", true},  {"far.test", "2001:db8::1", true},
                 {"far.test", "127.0.0.1", false},   {"far.test", "127.8.0.1", false},
                 {"far.test", "192.168.1.8", false}, {"near.test", "192.168.1.6", true},
                 {"far.test", "10.0.0.1", false},    {"far.test", "169.254.169.254", false},
                 {"far.test", "0.0.0.0", false},     {"far.test", "::1", false},
                 {"far.test", "fd00::1", false},     {"far.test", "::ffff:192.168.1.1", false},
                 {"near.test", "192.168.1.5", true}, {"near.test", "192.168.1.1", false},
                 {"near.test", "fe80::1", true},     {"near.test", "203.0.113.9", true},
                 {"other.test", "192.168.1.1", true}};
    for (const auto& [host, place, isThere] : cases)
        EXPECT_EQ(sites.isAt(host, address(place)), isThere) << host << " " << place;
}

// Movies up to version 6 share a superdomain, but not what a registry sells.
TEST_F(SiteNames, NeighboursBelowAPublicSuffixAreStrangers) {
    const char* const pairs[][3] = {{"chat.co.uk", "evil.co.uk", "undefined"},
                                    {"me.github.io", "you.github.io", "undefined"},
                                    {"a.example.com", "b.example.com", "told"},
                                    {"a.co.localhost", "b.co.localhost", "told"}};
    for (const auto& [host, guest, heard] : pairs) {
        SCOPED_TRACE(host);
        leadName(host);
        leadName(guest);
        serveAt(std::string(guest) + "/guest.zmv", movie("trace(_parent.word);", 6));
        serveAt(std::string(host) + "/main.zmv",
                movie("word = 'told'; createEmptyMovieClip('ad', 1).loadMovie('" + at(guest, server.port) +
                          "guest.zmv'); setTimeout(next, 400);",
                      6));
        EXPECT_EQ(playUrl(at(host, server.port) + "main.zmv"), std::string(heard) + "\n");
    }
}

TEST_F(SiteNames, NobodyLearnsThePasswordInAnAddress) {
    const std::string start = withSites("http://name:word@a.localhost:") + std::to_string(server.port) + "/";
    serve("a/data", "data");
    serve("b/3.zmv", od3(R"(
        addEventListener("ping", function(e:Event):void {
            var texts:Array = [loaderInfo.loaderURL, stage.loaderInfo.url];
            for each (var f:Function in [function() { return parent; }, function() { return loaderInfo.loader; },
                                         function() { return stage.getChildAt(0); }])
                try { f(); } catch (e:Error) { texts.push(e.message); }
            trace(texts.length, texts.join().indexOf("word"));
        });
        var asked:Boolean = stage && dispatchEvent(new Event("ping"));)"));
    serve("a/3.zmv", od3(R"(
        load("$b/3.zmv", function(loader:Loader):void {});
        steps.push(function():void {
            var loader:URLLoader = new URLLoader(new URLRequest("data"));
            loader.addEventListener("complete", function(e:Event):void { trace(loader.data); next(); });
        });
        next();)"));
    serve("b/2.zmv", movie("trace([_parent._url, _level0._url].join().indexOf('word'));"));
    serve("a/2.zmv", movie(R"(
        then(function() { createEmptyMovieClip("ad", 1).loadMovie("$b/2.zmv"); setTimeout(next, 400); });
        ask("data"); next();)"));
    EXPECT_EQ(playUrl(start + "3.zmv"), "5 -1\ndata\n");
    EXPECT_EQ(playUrl(start + "2.zmv"), "-1\ndata: data 200\n");
    serve("a/start.zmv", movie("loadMovieNum('2.zmv', 0);"));  // the next one is still let in
    EXPECT_EQ(playUrl(start + "start.zmv"), "-1\ndata: data 200\n");
    for (const char* place : {"a/data", "a/2.zmv"})
        for (const std::string& request : requestsFor(place))
            EXPECT_TRUE(has(request, "Authorization: Basic bmFtZTp3b3Jk")) << request;
    for (const char* place : {"b/2.zmv", "b/3.zmv"})
        EXPECT_FALSE(has(requestsFor(place).at(0), "Authorization")) << place;
}

TEST_F(SiteNames, OfSeveralAlphabetsAreShownInPlainLetters) {
    const char* const cases[][2] = {
        {"my-b\u0430nk.example", "xn--my-bnk-6nf.example"},
        {"\u0430\u0440\u0440\u04CF\u0435.com", "xn--80ak6aa92e.com"},
        {"\u0251pple.com", "xn--pple-p5b.com"},
        {"my-bank.example", "my-bank.example"},
        {"www.my-Iibrary.example", "www.my-iibrary.example"},
        {"\u041F\u041E\u0447\u0442\u0430.\u0440\u0444", "\u043F\u043E\u0447\u0442\u0430.\u0440\u0444"},
        {"fu\u00DFball-b\u00E4lle.example", "fu\u00DFball-b\u00E4lle.example"},
        {"b\u00FCcher.example", "b\u00FCcher.example"},
        {"\u043F\u043E\u0447\u0442\u0430.\u0440\u0444", "\u043F\u043E\u0447\u0442\u0430.\u0440\u0444"},
        {"\u4F8B\u3048.jp", "\u4F8B\u3048.jp"}};
    for (const auto& [name, shown] : cases) EXPECT_EQ(host::shownSiteName(name), shown);

    // In so many bytes.
    const struct {
        const char* name;
        size_t room;
        const char* shown;
    } narrow[] = {{"www.shop.example.co.uk", 22, "www.shop.example.co.uk"},
                  {"www.shop.example.co.uk", 20, "...example.co.uk"},
                  {"www.shop.example.co.uk", 15, "...e...le.co.uk"},
                  {"a-name-as-long-as-a-line.org", 20, "a-name...a-line.org"},
                  {"b\u00FCcher-und-b\u00E4lle.example", 20, "b\u00FCc...lle.example"},
                  {"intranet", 7, "in...et"},
                  {"[2001:db8:1:2:3:4:5:6]", 10, "[20...:6]"}};
    for (const auto& [name, room, shown] : narrow) {
        const std::vector<std::string> names = host::siteNamesToFit(name);
        EXPECT_EQ(*std::ranges::find_if(names, [&](const auto& each) { return each.size() <= room; }), shown);
    }

    const std::string plain = "xn--my-bnk-6nf.test", old = std::setlocale(LC_CTYPE, nullptr);
    std::setlocale(LC_CTYPE, "C.UTF-8");
    leadName(plain);
    serveAt(plain + "/film.zmv",
            movie("onMouseDown = function() { Stage.displayState = 'fullScreen'; }; next();"));
    playUrl(at("my-b\u0430nk.test", server.port) + "film.zmv");
    host::shown();
    click();
    EXPECT_EQ(host::shown(), std::vector<std::string>{"Press Escape to leave full screen\n" + plain});
    EXPECT_EQ(player->title(), at(plain, server.port) + "film.zmv");
    std::setlocale(LC_CTYPE, old.c_str());
}

}  // namespace
