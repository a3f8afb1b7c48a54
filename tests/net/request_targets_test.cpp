#include "player/core/stage_view.h"
#include "player/movie/movie.h"
#include "tests/api/integration/od3_movies.h"

namespace {

// What happens after a click on the movie: a page, a command, or content that has come to its place.
class RequestTargets : public Od3Movies {
  protected:
    RequestTargets() {
        serve("a/part.zmv", movie("trace('movie in ' + this);"));
        serve("a/vars", "came=1");
    }

    std::string afterClick(const std::string& expected) {
        const int patience = expected.empty() ? 150 : 20000;
        host::browsed();
        trace.clear();
        player->stageView.showMenu = true;
        using enum host::MouseInput::Kind;
        for (const host::MouseInput::Kind kind : {kMove, kDown, kUp})
            host::sendMouse(player->window(), {.kind = kind, .x = 20, .y = 40, .button = 1});
        std::string seen;
        for (int i = 0; i < patience && seen.empty(); ++i) {
            host::stepUntil([](void*) { return false; }, nullptr, 1);
            if (!host::browsed().empty()) seen = "page";
            if (!player->stageView.showMenu) seen = "command";
            if (!trace.empty()) seen = trace.substr(0, trace.find('\n'));
        }
        return seen;
    }
};

std::string link(const char* url, const char* target) {
    return "\"<font size='70'><a href='" + std::string(url) + "' target='" + target + "'>XX</a></font>\"";
}

TEST_F(RequestTargets, AreLevelsClipsWindowsOrNothingForEachWayToAsk) {
    // A guest is its own level 0, and others are closed to it. A link is asked for by a field.
    const struct {
        std::string asks, answer, inGuest;
    } cases[] = {
        {"getURL('part.zmv', '_blank');", "page", "page"},
        {"getURL('part.zmv', 'inner');", "page", "page"},
        {"getURL('part.zmv', '_level0');", "movie in _level0", "movie in _level0"},
        {"inner.getURL('part.zmv', '_level3');", "movie in _level3", ""},
        {"loadMovie('part.zmv', 'inner');", "movie in _level0.inner", "movie in _level0.inner"},
        {"_root.loadMovie('part.zmv');", "movie in _level0", "movie in _level0"},
        {"loadVariables('vars', 'inner');", "variables in _level0.inner", "variables in _level0.inner"},
        {"loadVariablesNum('vars', 0);", "variables in _level0", "variables in _level0"},
        {"loadVariablesNum('vars', 3);", "variables in _level3", ""},
        {"new LoadVars().send('part.zmv', '_self');", "page", "page"},
        {"new LoadVars().send('part.zmv', '_level0');", "movie in _level0", "movie in _level0"},
        {"new XML('<a/>').send('part.zmv', '_level3');", "movie in _level3", ""},
        {"new MovieClipLoader().loadClip('part.zmv', 0);", "movie in _level0", "movie in _level0"},
        {"new MovieClipLoader().loadClip('part.zmv', 3);", "movie in _level3", ""},
        {link("part.zmv", ""), "page", "page"},
        {link("part.zmv", "_level0"), "movie in _level0", "movie in _level0"},
        {link("part.zmv", "_level3"), "movie in _level3", ""},
        // The arguments of a command may look like anything.
        {"fscommand('showmenu', '_level0');", "command", "command"},
        {"fscommand('showmenu', '_level3');", "command", "command"},
        {"new LoadVars().send('FSCommand:showmenu');", "command", "command"},
        {"loadMovie('FSCommand:showmenu', 'inner');", "command", "command"},
        {"loadVariables('FSCommand:showmenu', 'inner');", "", ""},
        {link("FSCommand:showmenu", "_level3"), "command", "command"},
    };
    const std::string start = R"(
        createEmptyMovieClip("inner", 1);
        beginFill(255); lineTo(100, 0); lineTo(100, 100); lineTo(0, 100); endFill();
        setInterval(function() {
            var places = [_root, inner, _level3];
            for (var i in places) if (places[i].came) { trace("variables in " + places[i]); places[i].came = 0; }
        }, 20);)";
    for (const auto& [asks, answer, inGuest] : cases) {
        const bool isLink = asks.starts_with('"');
        const std::string film = movie(
            start +
            (isLink ? "createTextField('t', 2, 0, 0, 100, 100); t.html = true; t.htmlText = " + asks + ";"
                    : "onMouseDown = function() { " + asks + " };") +
            "next();");
        serve("a/main.zmv", film);
        playUrl("$a/main.zmv");
        EXPECT_EQ(afterClick(answer), answer) << asks;
        serve("a/guest.zmv", film);
        serve("a/host.zmv", od3("load('guest.zmv', function(loader:Loader):void {}); next();"));
        playUrl("$a/host.zmv");
        EXPECT_EQ(afterClick(inGuest), inGuest) << asks;
        EXPECT_TRUE(player->rootMovie->usesOrk2()) << asks;
    }
}

// A new main movie, or the end, takes all with it that the old one has not yet begun.
TEST_F(RequestTargets, AreReachedBeforeTheMovieEndsThatHasAsked) {
    for (const std::string ends : {"getURL('part.zmv', '_level0');", "_root.loadMovie('part.zmv');",
                                   "unloadMovieNum(0);", "fscommand('quit');"}) {
        SCOPED_TRACE(ends);
        serve("a/main.zmv", movie("onMouseDown = function() { " + ends +
                                  " saved.send('saved'); getURL('page', '_blank'); }; "
                                  "var saved = new LoadVars(); saved.points = 5; next();"));
        playUrl("$a/main.zmv");
        const size_t saved = requestsFor("a/saved").size();
        host::browsed();
        click();
        EXPECT_EQ(host::browsed(), std::vector{withSites("$a/page")});
        for (int i = 0; i < 20000 && requestsFor("a/saved").size() == saved; ++i)
            host::stepUntil([](void*) { return false; }, nullptr, 1);
        EXPECT_EQ(requestsFor("a/saved").size(), saved + 1);
        if (ends.starts_with("fscommand")) player = nullptr;
    }
}

TEST_F(RequestTargets, OfTheSecondMachineAreWindows) {
    const std::pair<std::string, const char*> cases[] = {
        {"navigateToURL(new URLRequest('part.zmv'), '_level0');", "page"},
        {"fscommand('showmenu', '_level3');", "command"},
        {link("part.zmv", "_blank"), "page"},
        {link("part.zmv", "_level3"), "movie in _level3"},  // but links are those of all texts
    };
    for (const auto& [asks, answer] : cases) {
        const bool isLink = asks.starts_with('"');
        serve("a/main.zmv",
              od3((isLink ? "var t:TextField = new TextField(); t.htmlText = " + asks + "; addChild(t);"
                          : "stage.addEventListener('mouseDown', function(e:Event):void { " + asks + " });") +
                  "next();"));
        playUrl("$a/main.zmv");
        EXPECT_EQ(afterClick(answer), answer) << asks;
    }
}

}  // namespace
