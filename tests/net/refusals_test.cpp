#include <sstream>

#include "tests/api/integration/od3_movies.h"

// What the log tells an author whose movie is refused something.
namespace {

class Refusals : public Od3Movies {
  protected:
    Refusals() {
        application.globals.config.errorReportingEnable = true;
        redirect("c/moved.zmv", "$b/closed.zmv");
        serve("b/image.gif", {"GIF89a\1\0\1\0\x80\0\0\xFF\0\0\0\0\0,\0\0\0\0\1\0\1\0\0\2\2D\1\0;", 35});
        serve("b/song.mp3", {"ID3\3\0\0\0\0\0\x0CTIT2\0\0\0\2\0\0\0A\xFF\xFB\x90\0", 26});
    }

    // What the log has said since the line "now".
    std::string refusals() const {
        std::string lines;
        std::istringstream all(trace.substr(std::min(trace.find("now\n"), trace.size())));
        for (std::string line; std::getline(all, line);) {
            if (line.starts_with("[3 3] ") || line.starts_with("[3 7] ")) lines += line + "\n";
        }
        return lines;
    }
};

TEST_F(Refusals, NameTheTwoMoviesConcerned) {
    serve("b/first.zmv", movie("System.security.allowDomain('*');"));
    serve("b/closed.zmv", movie("var secret = 1;"));
    serve("a/helper.zmv", movie("function look(clip) { return clip.secret; }"));
    serve("e/section.zmv", movie("System.security.allowDomain('a.localhost');"
                                 "var picture = new zindo.display.BitmapData(5, 5);"
                                 "function open(socket) { socket.connect('127.0.0.1', 5000); }"));
    const struct {
        const char *script, *line;
    } cases[] = {
        {"closed.secret;", "[3 7] \"$a/main.zmv\" may not use the movie \"$b/closed.zmv\".\n"},
        {"closed instanceof MovieClip;", "[3 7] \"$a/main.zmv\" may not use the movie \"$b/closed.zmv\".\n"},
        {"Object.prototype.isPrototypeOf(closed);",
         "[3 7] \"$a/main.zmv\" may not use the movie \"$b/closed.zmv\".\n"},
        {"helper.look(closed);", "[3 7] \"$a/helper.zmv\" may not use the movie \"$b/closed.zmv\".\n"},
        {"picture.draw(closed);", "[3 7] \"$a/main.zmv\" may not use the movie \"$b/closed.zmv\".\n"},
        {"picture.draw(image);", "[3 3] \"$b/image.gif\" is closed to \"$a/main.zmv\".\n"},
        {"section.picture.draw(image);", "[3 3] \"$b/image.gif\" is closed to \"$e/section.zmv\".\n"},
        {"System.security.allowDomain('*'); section.open(new XMLSocket());",
         "[3 3] \"xmlsocket://127.0.0.1:5000\" is closed to \"$e/section.zmv\".\n"},
        {"song.id3;", "[3 3] \"$b/song.mp3\" is closed to \"$a/main.zmv\".\n"},
    };
    for (const auto& [script, line] : cases) {
        play(std::string(R"(
            var depth = 0;
            function load(name, url) {
                then(function() {
                    loader = new MovieClipLoader();
                    loader.onLoadInit = function() { next(); };
                    loader.loadClip(url, createEmptyMovieClip(name, depth++));
                });
            }
            load("first", "$b/first.zmv"); load("closed", "$c/moved.zmv"); load("helper", "helper.zmv");
            load("section", "$e/section.zmv"); load("image", "$b/image.gif");
            then(function() {
                song = new Sound();
                song.onLoad = function() { next(); };
                song.loadSound("$b/song.mp3");
            });
            then(function() {
                picture = new zindo.display.BitmapData(5, 5);
                trace("now");)") +
             script + "next(); });");
        EXPECT_EQ(refusals(), withSites(line)) << script;
    }

    serve("b/first.zmv", od3(""));
    serve("b/closed.zmv", od3(""));
    playOd3(R"(
        load("$b/first.zmv", function(l:Loader):void {});
        load("$c/moved.zmv", function(l:Loader):void { trace("now"); ids(function():* { return l.content; }); });)");
    EXPECT_EQ(refusals(), withSites("[3 7] \"$a/main.zmv\" may not use the movie \"$b/closed.zmv\".\n"));
}

// "http://name:password@host/" tells who reads the log how to log in.
TEST_F(Refusals, HoldNoPasswords) {
    const std::string site = "me:secret@" + withSites("$b").substr(7);
    const std::string addresses =
        "['http://" + site + "/text', 'http://me:secret@b.localhost:25/text', " +
        "'http://me:secret@b%20.localhost/text', 'file://me:secret@b.localhost/text']";
    play("var all = " + addresses + R"(;
        trace("now");
        for (var i = 0; i < all.length; ++i) { ask(all[i]); getURL(all[i], "_blank"); })");
    EXPECT_TRUE(has(refusals(), "http://b.localhost:25/text")) << trace;
    EXPECT_FALSE(has(trace, "secret")) << trace;

    // Nobody listens to the errors of the first and last ones, and nobody catches those of the others.
    playOd3("var all:Array = " + addresses + R"(;
        trace("now");
        all.push("http://me:secret@" + loaderInfo.url.substr(7) + ".missing");
        for each (var url:String in all) setTimeout(function(url:String):void { new URLLoader(new URLRequest(url)); }, 1, url);
        new Loader().load(new URLRequest(all[0]), new LoaderContext(false, null, SecurityDomain.currentDomain));
        steps.push(function():void { setTimeout(next, 300); });)");
    EXPECT_TRUE(has(trace, "cannot load data from http://b.localhost")) << trace;
    EXPECT_TRUE(has(trace, "Forbidden protocol in URL http://b%20.localhost/text")) << trace;
    EXPECT_TRUE(has(trace, "Stream Error. URL: http://a.localhost")) << trace;
    EXPECT_FALSE(has(trace, "secret")) << trace;

    playUrl(writeFile("local.zmv", od3(R"(
        setTimeout(next, 100);
        new Loader().load(new URLRequest("http://me:secret@b.localhost/"), new LoaderContext(false, null, SecurityDomain.currentDomain));)",
                                       "", "attributes=1")));
    EXPECT_TRUE(has(trace, "attempting to load http://b.localhost/")) << trace;
    EXPECT_FALSE(has(trace, "secret")) << trace;
}

}  // namespace
