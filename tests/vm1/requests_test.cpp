/*
 * These tests build small movies from text, run each one in a player that records requests to the
 * browser and the printer, and compare the record with an expected string. The script runs in a
 * clip named "clip", beside a second clip "other" that serves as a target. Loaded movies reach no
 * override, so they are found afterwards by walking the display tree. Both kinds of result gather
 * in one global string, which is cleared before each movie runs.
 */
#include <gtest/gtest.h>

#include <memory>
#include <string>

#include "display/display_list.h"
#include "display/display_object.h"
#include "foundation/player_globals.h"
#include "odc/odc.h"
#include "player/core/player.h"
#include "player/core/printing.h"
#include "player/core/url_request.h"
#include "player/movie/movie.h"
#include "vm1/ork1_machine.h"

namespace {

// The target is written even when it is empty, so a request without one ends in " > ". Posted data
// is taken by its length, and the " : " part appears only if there is a body.
std::string textOf(const UrlRequest& request) {
    std::string text = std::string(request.url.text()) + " > " + request.target.text();
    if (request.postData)
        text += " : " + std::string((const char*)request.postData.get(), request.postLength);
    return text;
}

std::string asked;  // by the movie that runs

class RequestPlayer : public Player {
  public:
    using Player::Player;
    void openUrlInBrowser(const UrlRequest& request) override { asked += "browser " + textOf(request); }
    // A null session declines the print job after the page range has been noted, so nothing goes
    // to a printer. The clip "other" has one frame and two more from "+2", hence "print 3 pages".
    std::unique_ptr<PrintSession> choosePrinter(PageRange* pages) override {
        asked += "print " + std::to_string(pages->last) + " pages";
        return nullptr;
    }
};

// What a movie asks for when the script runs in a clip of its own, "clip", that has the variables x and y.
std::string requestsOf(const std::string& script, int version) {
    // The clip holds x, y and $z, but the expected requests carry only x and y: a name that starts
    // with a dollar sign is not sent. The space in "a b" shows how values are encoded, as "a+b".
    const std::string source =
        "#movie " + std::to_string(version) + "\n#clip clip\nvar x = 1;\nvar y = \"a b\";\nvar $z = 2;\n" +
        script + "\n#end\n#place clip clip 1\n#clip other\n#frame +2\n#end\n#place other other 2\n";
    const odc::Bytes bytes = odc::buildMovie(source).bytes;
    // The string is shared by all cases, so what an earlier movie asked for must go first.
    asked.clear();
    PlayerGlobals globals;
    RequestPlayer player(&globals);
    Movie* movie = player.openLevel(0);
    movie->setTotalBytes(int32_t(bytes.size()));
    movie->pushData(bytes.data(), uint32_t(bytes.size()));
    movie->loadComplete(true);
    player.processLoadRequests();
    // There are no such files, but their movies have been opened.
    DisplayObject* const stage = player.displayList.stageRoot;
    for (DisplayObject* object = stage->firstChild; object; object = object->nextInTree(stage)) {
        // Only the root timeline of a movie tells where a file was loaded; clips inside it share
        // the same movie and would report it again.
        if (!object->hasOwnTimeline() || object->timeline != object->timeline->movie) continue;
        const Url& url = object->timeline->movie->initialUrl;
        // The movie under test came from memory and has no address, so it is not listed as a load.
        if (!url.hasText()) continue;
        CharBuffer path;
        player.ork1->getTargetPath(object->timeline, '/', &path);
        asked += std::string("load ") + url.text.text() + " > " + path.text();
    }
    return asked;
}

TEST(Requests, SayWhereTheReplyGoes) {
    const struct {
        const char* script;
        const char* expected;
    } cases[] = {
        {R"(%GetURL(; "a.html", "_blank");)", "browser a.html > _blank"},
        {R"(%GetURL(; "b.zmv", "_level2");)", "load b.zmv > _level2"},
        {R"(%GetURL2("a.html", "_self"; 0);)", "browser a.html > _self"},
        {R"(%GetURL2("b.zmv", "/other"; 64);)", "load b.zmv > /other"},
        {R"(%GetURL2("b.zmv", ""; 64);)", "load b.zmv > /clip"},
        {R"(%GetURL2("b.zmv", "/"; 64);)", "load b.zmv > /"},
        {R"(%GetURL2("b.zmv", "_level3"; 64);)", "load b.zmv > _level3"},
        {R"(%GetURL2("b.zmv", "nowhere"; 64);)", ""},
        {R"(%GetURL2("Print:", "/other"; 0);)", "print 3 pages"},
    };
    for (const auto& c : cases) {
        for (int version : {4, 8}) {
            // An empty expected string means that no request was made at all, as for the target
            // "nowhere".
            EXPECT_EQ(requestsOf(c.script, version), c.expected) << c.script << " in version " << version;
        }
    }
}

TEST(Requests, CarryTheVariablesOfTheClip) {
    // The last operand adds up: 1 puts the variables into the query, 2 into the body, and 64 loads
    // into a clip. So 65 loads "b.zmv" into "/other" with a query. A mailto address gets no body
    // even with 2.
    const struct {
        const char* script;
        const char* expected;
    } cases[] = {
        {R"(%GetURL2("a.html", ""; 1);)", "browser a.html?x=1&y=a+b > "},
        {R"(%GetURL2("a.html?q=1", ""; 1);)", "browser a.html?q=1&x=1&y=a+b > "},
        {R"(%GetURL2("http://host", ""; 1);)", "browser http://host/?x=1&y=a+b > "},
        {R"(%GetURL2("a.html", ""; 2);)", "browser a.html >  : x=1&y=a+b"},
        {R"(%GetURL2(" mailto:me", ""; 2);)", "browser  mailto:me > "},
        {R"(%GetURL2("b.zmv", "/other"; 65);)", "load b.zmv?x=1&y=a+b > /other"},
        {R"(%GetURL2("a.html", ""; 5);)", "browser a.html > "},  // no method has that number
    };
    for (const auto& c : cases) EXPECT_EQ(requestsOf(c.script, 8), c.expected) << c.script;
}

}  // namespace
