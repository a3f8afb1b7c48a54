/*
 * Plays small scripted movies from the disk and from the test sites a and b, and then looks at
 * what they could do to the program, its windows and the screen. The fixture plants a shell script
 * that leaves a marker file when it runs, and obeyed() turns that marker and the state of the
 * player into one string to compare. The same attempt is made by a file, by a site's page, by a
 * guest or with a click, so that one result can be held against another. obeyed() takes the marker
 * away, so it has to be asked after each movie whose commands matter.
 */
#include <filesystem>
#include <functional>
#include <thread>

#include "platform/shell/menus/commands.h"
#include "platform/shell/projector.h"
#include "player/core/stage_view.h"
#include "player/movie/movie.h"
#include "tests/api/integration/od3_movies.h"

// What depends on who asks: the movie that the user has opened or a guest in it, one from his disk or from a
// server, in his click or without it. Everything in both machines.
namespace {

namespace fs = std::filesystem;

class Askers : public Od3Movies {
  protected:
    Askers() {
        fs::create_directories(program_.parent_path());
        // The stream is a temporary and is closed at the end of this statement, before the
        // permissions are set. In the script $0 is its own path, so a run of asker.sh leaves the
        // empty file asker.sh.ran, which is ran_.
        std::ofstream(program_) << "#!/bin/sh\n: > \"$0.ran\"\n";
        fs::permissions(program_, fs::perms::owner_all);
    }
    ~Askers() override {
        fs::remove(program_);
        fs::remove(ran_);
    }

    std::string movieOf(int machine, const std::string& script) const {
        return machine == 3 ? od3(script) : movie(script);
    }

    // Since the movie was opened.
    std::string obeyed() {
        // The marker may come late, as the script runs outside the player. The loop ends as soon
        // as it is there. If nothing has run, it makes 50 rounds with 2 ms of sleep in each, and
        // so an empty answer comes after at least 100 ms of real waiting.
        for (int i = 0; i < 50 && !fs::exists(ran_); ++i) {
            host::step(10);
            std::this_thread::sleep_for(std::chrono::milliseconds(2));
        }
        // The words come in this order with a space behind each, so an expected text ends in a
        // space, too.
        std::string all;
        if (player->stageView.stageMode.scale == StageMode::kNoScale) all += "allowscale ";
        if (player->trapsAllKeys) all += "trapallkeys ";
        // Removing tells whether the file was there and also clears it for the next movie.
        if (fs::remove(ran_)) all += "exec ";
        if (application.isQuitting()) all += "quit ";
        return all;
    }

    // Has to stand before ran_, which is made from it.
    const fs::path program_ = fs::path(host::folder(host::Folder::kApplication)) / "fscommand/asker.sh";
    const fs::path ran_ = program_.native() + ".ran";
};

// Each command has a try of its own, so that a refusal does not keep the next one from being
// tried. With quit added, four refusals give four lines of 2149.
const std::string kCommands = R"(
    function give(name, argument) { try { fscommand(name, argument); } catch (e) { trace(e.errorID); } }
    give("allowscale", "false"); give("trapallkeys", "true"); give("exec", "asker.sh");)";

TEST_F(Askers, OnlyTheMovieInTheWindowCommandsTheProgram) {
    const std::string quits = kCommands + " give('quit', '');";
    const std::string loads2 = "createEmptyMovieClip('ad', 1).loadMovie('$b/ad.zmv'); setTimeout(next, 300);";
    const std::string loads3 = "load('$b/ad.zmv', function(loader:Loader):void {}); next();";
    const std::string refused = "2149\n2149\n2149\n2149\n";
    for (const int machine : {2, 3}) {
        SCOPED_TRACE(machine);
        const std::string loads = machine == 3 ? loads3 : loads2;
        serve("b/ad.zmv", movieOf(machine, quits));
        for (const char* lets : {"", "*"}) {  // whom everybody may reach has given nobody this right
            const std::string opens =
                std::string(machine == 3 ? "Security" : "System.security") + ".allowDomain('" + lets + "');";
            // With an empty name the call is left out altogether and not made with an empty
            // domain.
            serve("a/page.zmv", movieOf(machine, (*lets ? opens : "") + loads));
            EXPECT_EQ(playUrl("$a/page.zmv"), machine == 3 ? refused : "");
            EXPECT_EQ(obeyed(), "");
        }
        // Now the page is a file, whose own commands would be obeyed. The guest from site b must
        // not gain anything from that.
        const std::string named = machine == 3 ? od3(loads, "", "attributes=1") : movie(loads);
        application.globals.getOptionFlags().set(1);
        EXPECT_EQ(playUrl(writeFile("named.zmv", named)), machine == 3 ? refused : "");
        EXPECT_EQ(obeyed(), "");

        // Without a guest and without quit: the file gets all three commands, the page from site a
        // only the scale. In machine 3 the other two are traced as 2149.
        EXPECT_EQ(playUrl(writeFile("own.zmv", movieOf(machine, kCommands + "trace('end');"))), "");
        EXPECT_EQ(obeyed(), "allowscale trapallkeys exec ");
        serve("a/page.zmv", movieOf(machine, kCommands + "trace('end');"));
        EXPECT_EQ(playUrl("$a/page.zmv"), machine == 3 ? "2149\n2149\n" : "");
        EXPECT_EQ(obeyed(), "allowscale ");
    }
}

TEST_F(Askers, AMovieFromTheNetworkClosesItsOwnWindowOnly) {
    const std::string quits = "fscommand('quit', '');";
    // Takes window 0, so that the movies from the site open in window 1 and something is left to
    // stay open.
    ASSERT_TRUE(application.open(writeFile("other.zmv", movieOf(2, "")).c_str()));
    for (const int machine : {2, 3}) {
        SCOPED_TRACE(machine);
        serve("a/page.zmv", movieOf(machine, quits));
        ASSERT_TRUE(application.open(withSites("$a/page.zmv").c_str()));
        ASSERT_TRUE(host::window(1));
        EXPECT_TRUE(host::stepUntil([](void*) { return !host::window(1); }, nullptr, 20000));
        EXPECT_TRUE(host::window(0));
        EXPECT_FALSE(application.isQuitting());
    }
    // The same command in a file ends the program. It comes last because the checks above need a
    // program that is not quitting.
    ASSERT_TRUE(application.open(writeFile("own.zmv", movieOf(3, quits)).c_str()));
    const auto isQuitting = [](void* program) { return static_cast<Application*>(program)->isQuitting(); };
    EXPECT_TRUE(host::stepUntil(isQuitting, &application, 20000));
}

TEST_F(Askers, SitesFillTheScreenOnlyWhenTheUserActs) {
    const struct {
        int machine;
        const char *now, *refusal;
    } cases[] = {{2, "fscommand('fullscreen', 'true');", ""},
                 {2, "Stage.displayState = 'fullScreen';", ""},
                 {3, "fscommand('fullscreen', 'true');", ""},
                 {3, "ids(function():void { stage.displayState = 'fullScreen'; });", "2152\n"}};
    for (const auto& [machine, now, refusal] : cases) {
        SCOPED_TRACE(now);
        const std::string clicked = machine == 3
                                        ? "stage.addEventListener('mouseDown', function(e:Event):void { "
                                        : "onMouseDown = function() { ";
        // The attempt stands in the script twice: at once, where it must fail with the given
        // trace, and in the mouse handler, where it must work.
        const std::string script =
            std::string(now) + clicked + now + (machine == 3 ? " });" : " };") + "setTimeout(next, 100);";
        serve("a/film.zmv", movieOf(machine, script));
        // Empties the list, so that the comparison below sees only what this movie has caused.
        host::shown();
        EXPECT_EQ(playUrl("$a/film.zmv"), refusal);
        EXPECT_FALSE(player->isFullScreen());
        click();
        EXPECT_TRUE(player->isFullScreen());
        EXPECT_EQ(host::shown(), std::vector<std::string>{"Press Escape to leave full screen\na.localhost"});

        if (machine == 2) {  // guests hear of clicks that were meant for the page
            serve("b/film.zmv", movie(script));
            serve("a/page.zmv",
                  movie("createEmptyMovieClip('ad', 1).loadMovie('$b/film.zmv'); setTimeout(next, 400);"));
            playUrl("$a/page.zmv");
            click();
            EXPECT_FALSE(player->isFullScreen());
        }

        // For a file the attempt at the start is enough, without a click, and the notice names no
        // site.
        playUrl(writeFile("film.zmv", movieOf(machine, script)));
        EXPECT_TRUE(player->isFullScreen());
        EXPECT_EQ(host::shown(), std::vector<std::string>{"Press Escape to leave full screen"});
    }
}

TEST_F(Askers, SitesDoNotFillTheScreenAgainOnceTheUserHasLeftIt) {
    serve("a/film.zmv", movie(R"(
        function fill() { Stage.displayState = "fullScreen"; }
        Stage.addListener({onFullScreen: function(on) { if (!on) { fill(); setTimeout(fill, 100); } }});
        onMouseDown = fill;
        next();)"));
    constexpr uint8_t kEscape = 0x35;
    const std::function<void()> waysOut[] = {[&] { host::sendKey(player->window(), {.key = kEscape}); },
                                             [&] { run(Command::kFullScreen, *player); },
                                             [&] { host::sendFullScreen(player->window(), false); }};
    playUrl("$a/film.zmv");
    for (const auto& leave : waysOut) {
        click();
        ASSERT_TRUE(player->isFullScreen());
        leave();
        // Longer than the 100 ms after which the movie tries again, so both of its attempts have
        // been made when the screen is checked. The click of the next round shows that the user
        // can still let it in.
        host::step(500);
        EXPECT_FALSE(player->isFullScreen()) << &leave - waysOut;
    }
    host::shown();
}

}  // namespace
