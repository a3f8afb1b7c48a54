/*
 * Plays small scripted movies and listens for what lives on once the page, clip or variable behind
 * it is gone: sounds, served streams, channel names, memory. Some tests demand an end, others that
 * a film or music goes on although no variable names it. Calls of Cinema::play carry the script
 * past its timeouts, and the checks stand before and after these. The level of the tones tells
 * which of them sound: 1000 beside 300 gives 1300, so one sample shows a tone too many or too few.
 */
#include "memory/gc_observer.h"
#include "memory/plain_account.h"
#include "tests/net/streaming/cinema.h"

// What pages leave behind when they go.

namespace {

// Tags at 0, 100 and so on up to 3900 ms make about four seconds, longer than the tests that wait
// for silence run, so that silence there is not just the end of the film.
std::string longTone(int16_t level) {
    std::string tags;
    for (int i = 0; i < 40; ++i) tags += levelSound(i * 100, level);
    return zmsFile(tags);
}

// The page puts what it makes into _global, so that references outlast it and only the unloading
// can end the sound. It reads what and channel from _level0, which has to set them before it loads
// the page.
const std::string kFirstMachinePage = R"(
#file page.zmv
#movie 8 160x100 50
stop();
var nc = new NetConnection();
nc.connect(null);
_global.stream = new NetStream(nc);
if (_level0.what == "stream") _global.stream.play("tone");
_global.sound = new Sound();
if (_level0.what == "song") _global.sound.loadSound("song.mp3", true);
_global.channel = new LocalConnection();
_global.channel.connect(_level0.channel);
#end
#file other.zmv
#movie 8 160x100 50
#end
)";

// The free name tells that the page's connection has gone, too. All programs of a user share these names.
TEST(Unloading, endsWhatAFirstMachinePageHasMadeThoughOthersHoldIt) {
    // 44100 * 4 samples at 44100 a second outlast the 1200 ms that each round plays.
    const odc::File song{"song.mp3", encodeMp3(music(44100 * 4), 44100)};
    // The process number keeps test programs that run side by side from taking each other's name.
    const std::string channel = "page" + std::to_string(getpid());
    for (const char* what : {"stream", "song"}) {
        for (const char* way : {"page.unloadMovie();", "page.loadMovie('other.zmv');",
                                "page.removeMovieClip();", "level('');", "level('other.zmv');"}) {
            // Ways that call level() need the page in _level5, the others act on the clip named
            // page.
            const bool isLevel = std::strstr(way, "level");
            // At 600 ms the page goes. At 700 ms a new LocalConnection tries the same name and
            // traces true if it is free.
            Cinema cinema(
                Cinema::Whole{"#movie 8 160x100 50\nstop(); var what = '" + std::string(what) +
                              "', channel = '" + channel +
                              "';"
                              "function level(url) { %GetURL2(url, '_level5'; 0); }" +
                              (isLevel ? "level('page.zmv');"
                                       : "createEmptyMovieClip('page', 1).loadMovie('page.zmv');") +
                              "setTimeout(function() { " + way +
                              R"( setTimeout(function() { trace(new LocalConnection().connect(channel)); },
                                                       100); }, 600);)" +
                              kFirstMachinePage},
                {file("tone", longTone(1000)), song});
            // Sound before 600 ms proves that the page had started; without it the silence below
            // would say nothing.
            EXPECT_FALSE(side(cinema.play(500)).empty()) << what << way;
            // Leads from 500 to 900 ms, past both timeouts.
            cinema.play(400);
            EXPECT_TRUE(side(cinema.play(300)).empty()) << what << way;
            EXPECT_EQ(StreamingState::of(*cinema.player).served.size(), 0u) << what << way;
            EXPECT_EQ(cinema.trace(), "true ") << what << way;
        }
    }
}

// Functions that a section leaves behind can still be called, but nothing leads to its variables.
TEST(Unloading, keepsNoVariablesOfTheSectionsOfASite) {
    // Each section hangs its function or itself on listeners, intervals, a registered class and
    // objects of the main movie, which outlasts it. WAY gives place to the call that loads the
    // next section over the last. The rising count gives the entries of each section names of
    // their own; under one name a later section would overwrite the earlier one and so hide what
    // is kept.
    constexpr const char* kSite = R"(#movie 8 160x100 50
stop();
var count = 0, caster = {}, loader = new MovieClipLoader();
AsBroadcaster.initialize(caster);
createEmptyMovieClip("holder", 1);
setInterval(function() { ++_level0.count; WAY }, 100);
#file section.zmv
#movie 8 160x100 50
var picture = new zindo.display.BitmapData(600, 600), self = this;
function use() { return picture; }
Key.addListener({onKeyDown: use});
Stage.addListener({onResize: function() { return self.picture; }});
Mouse.addListener(this);
_level0.caster.addListener({onGo: use});
_global["use" + _level0.count] = use;
_level0["use" + _level0.count] = {use: use, section: this};
setInterval(use, 50);
setInterval(this, "use", 50);
var Part = function() {};
Part.prototype = new MovieClip();
Part.prototype.use = use;
Object.registerClass("part" + _level0.count, Part);
stop();
#end
)";
    for (const char* way : {"holder.loadMovie('section.zmv');", "loader.loadClip('section.zmv', holder);",
                            "loadMovieNum('section.zmv', 5);"}) {
        Cinema cinema(Cinema::Whole{std::string(kSite).replace(std::strstr(kSite, "WAY") - kSite, 3, way)},
                      {});
        // Plays and collects four times, as one collection may only release what the next can
        // take. The 80 ms of play count, too: ten loads are due in the first 1000 ms, some thirty
        // more by the second measure.
        const auto heldMemory = [&] {
            for (int i = 0; i < 4; ++i) {
                cinema.play(20);
                cinema.player->gc->collect();
            }
            return PlainAccount::of(cinema.player->gc).bytes();
        };
        cinema.play(1000);
        const int64_t after10 = heldMemory();
        // One picture of 600 * 600 pixels with four bytes each takes 1,440,000 bytes. This lower
        // bound makes sure that the account sees such pictures at all.
        EXPECT_GT(after10, 1'400'000) << way;
        cinema.play(3000);
        // Leaves room for three more pictures, 4,320,000 bytes; thirty kept ones would take
        // 43,200,000.
        EXPECT_LT(heldMemory(), after10 + 5'000'000) << way;
    }
}

// A second machine movie hosts the page and unloads it at 600 ms. The argument false asks for no
// collection, so the unloading itself has to end the stream, although the guest has put it into
// _global.
TEST(Unloading, endsWhatAGuestOfTheFirstMachineHasMade) {
    Cinema cinema(Cinema::Whole{R"(#movie 10 160x100 50 od3
        var loader:Loader = addChild(new Loader()) as Loader;
        loader.load(new URLRequest("guest.zmv"));
        setTimeout(function():void { loader.unloadAndStop(false); }, 600);
#file guest.zmv
#movie 8 160x100 50 od2
        stop();
        var nc = new NetConnection();
        nc.connect(null);
        _global.stream = new NetStream(nc);
        _global.stream.play("tone");
        Stage.addListener(this);
#end
)"},
                  {file("tone", longTone(1000))});
    EXPECT_FALSE(side(cinema.play(500)).empty());
    cinema.play(400);
    EXPECT_TRUE(side(cinema.play(300)).empty());
    EXPECT_EQ(StreamingState::of(*cinema.player).served.size(), 0u);
}

// The variable names the next one, and nobody closes the first.
TEST(Unloading, aStreamThatNoScriptReachesFallsSilent) {
    for (const bool isSecondMachine : {false, true}) {
        // Both scripts below stop inside an open timeout function; this text is valid in either
        // language and closes it.
        const std::string next = R"(ns = new NetStream(nc); ns.play("second"); }, 600);)";
        const std::vector files = {file("first", longTone(1000)), file("second", longTone(300))};
        Cinema cinema(
            Cinema::Whole{isSecondMachine
                              ? R"(#movie 10 160x100 50 od3
                                            var nc:NetConnection = new NetConnection(), ns:NetStream;
                                            nc.connect(null);
                                            ns = new NetStream(nc);
                                            ns.play("first");
                                            setTimeout(function():void { )" +
                                    next
                              : "#movie 8 160x100 50\nvar nc = new NetConnection(), ns; nc.connect(null); "
                                "ns = new NetStream(nc); ns.play('first'); setTimeout(function() { " +
                                    next},
            files);
        cinema.play(300);
        EXPECT_NEAR(cinema.play(200).back(), 1000, 10) << isSecondMachine;
        // No collection is forced here: the player itself has to give up the first stream in the
        // 700 ms between the change at 600 ms and the last sample. If both still played, that
        // sample would be 1300.
        cinema.play(500);
        EXPECT_NEAR(cinema.play(300).back(), 300, 10) << isSecondMachine;
    }
}

// At once, or when the next one has faded in.
TEST(Unloading, aFilmGoesWithTheVideoObjectThatShowedIt) {
    // With 0 the old object goes as soon as the second is shown at 600 ms, with 300 at 900 ms.
    // setTimeout receives the old video as its argument before the variable takes the new one, so
    // the right object is removed.
    for (const char* stays : {"0", "300"}) {
        Cinema cinema(Cinema::Whole{R"(#movie 10 160x100 50 od3
            var nc:NetConnection = new NetConnection(), ns:NetStream, video:Video;
            nc.connect(null);
            function show(film:String):void {
                if (video) setTimeout(removeChild, )" +
                                    std::string(stays) + R"(, video);
                addChild(video = new Video());
                ns = new NetStream(nc);
                video.attachVideo(ns);
                ns.play(film);
            }
            show("first");
            setTimeout(show, 600, "second");)"},
                      {file("first", longTone(1000)), file("second", longTone(300))});
        EXPECT_NEAR(cinema.play(500).back(), 1000, 10) << stays;
        // Ends at 1200 ms, 300 ms after the later of the two removals.
        cinema.play(700);
        EXPECT_NEAR(cinema.play(300).back(), 300, 10) << stays;
    }
}

// Measures how often the collector runs by counting its calls of presweep from the moment the
// observer is made.
struct Collections final : GCObserver {
    using GCObserver::GCObserver;
    void presweep() override { ++count; }
    int count = 0;
};

// A page may keep them to show them again.
TEST(Unloading, tenHiddenFilmsCostNoMoreCollectionsThanOne) {
    // The films are paused at once and leave the stage at 200 ms, but the array kept still holds
    // their video objects.
    const auto countWith = [](int films) {
        Cinema cinema(Cinema::Whole{R"(#movie 10 160x100 50 od3
            var nc:NetConnection = new NetConnection(), kept:Array = [];
            nc.connect(null);
            for (var i:int = 0; i < )" +
                                    std::to_string(films) + R"(; i++) {
                var ns:NetStream = new NetStream(nc), video:Video = new Video();
                video.attachVideo(ns);
                addChild(video);
                ns.play("film");
                ns.pause();
                kept.push(video);
            }
            setTimeout(function():void { for each (video in kept) removeChild(video); }, 200);)"},
                      {file("film", longTone(1000))});
        cinema.play(500);
        // Counting starts at 500 ms, so that collections during loading and removal stay out.
        // Being declared after cinema, the observer is destroyed before the player whose collector
        // it watches.
        const Collections collections(cinema.player->gc);
        cinema.play(5000);
        return collections.count;
    };
    // The comparison is strict, so even one film has to bring at least one collection: 0 < 2 * 0
    // would fail.
    EXPECT_LT(countWith(10), 2 * countWith(1));
}

// Only the page itself knows its stream.
TEST(Unloading, aFirstMachinePageInASecondMachineMovieCanLetItsPausedFilmGoOn) {
    // Once only the variable ns knows the stream, once a video object shows it as well.
    for (const char* attach : {"", "screen.attachVideo(ns);"}) {
        // The new Loader at 600 ms has nothing to unload; what matters is the collection that
        // unloadAndStop asks for by default. It falls into the pause, which the 20th frame begins
        // and the 50th ends, as pause() toggles.
        Cinema cinema(Cinema::Whole{R"(#movie 10 160x100 50 od3
            var loader:Loader = addChild(new Loader()) as Loader;
            loader.load(new URLRequest("page.zmv"));
            setTimeout(function():void { new Loader().unloadAndStop(); }, 600);
#file page.zmv
#movie 8 160x100 50 od2
#tag 60 $video 00 00 40 00 30 00 00 00
#place video screen 2
            stop();
            var nc = new NetConnection(), frames = 0;
            nc.connect(null);
            var ns = new NetStream(nc);
            )" + std::string(attach) +
                                    R"(
            ns.play("tone");
            onEnterFrame = function() { if (++frames == 20 || frames == 50) ns.pause(); };
#end
)"},
                      {file("tone", longTone(1000))});
        EXPECT_NEAR(cinema.play(300).back(), 1000, 10) << attach;
        cinema.play(300);
        // Silent from 600 to 900 ms, and heard again at 1500 ms: the paused stream has to survive
        // the collection in between.
        EXPECT_TRUE(side(cinema.play(300)).empty()) << attach;
        cinema.play(400);
        EXPECT_NEAR(cinema.play(200).back(), 1000, 10) << attach;
    }
}

// Another one begins while only the handler of the first knows it.
TEST(Unloading, aFilmThatWaitsForItsOwnHandlerComesOn) {
    // ns and video are local to prepare, so that only the listener and show, which are nested in
    // it, reach them. The film stays paused until Buffer.Full has come and another 600 ms have
    // passed, and has to last that long.
    Cinema cinema(Cinema::Whole{R"(#movie 10 160x100 50 od3
        var nc:NetConnection = new NetConnection();
        nc.connect(null);
        function prepare(film:String):void {
            var ns:NetStream = new NetStream(nc), video:Video = new Video();
            ns.addEventListener("netStatus", function(e:NetStatusEvent):void {
                if (e.info.code == "NetStream.Buffer.Full") setTimeout(show, 600);
            });
            function show():void {
                addChild(video);
                ns.resume();
            }
            video.attachVideo(ns);
            ns.play(film);
            ns.pause();
        }
        prepare("first");
        setTimeout(prepare, 300, "second");)"},
                  {file("first", longTone(1000)), file("second", longTone(300))});
    cinema.play(750);
    // The first resumes soon after 600 ms and the second, prepared at 300 ms, soon after 900 ms.
    // Hence 1000 at 850 ms and 1000 + 300 at 1250 ms.
    EXPECT_NEAR(cinema.play(100).back(), 1000, 10);
    cinema.play(200);
    EXPECT_NEAR(cinema.play(200).back(), 1300, 10);
}

// Only the handler of the jingle knows the film, and nobody the jingle.
TEST(Unloading, aFilmThatAJingleInterruptsComesOnAgain) {
    // From 600 ms on, the only way to the paused film leads from the playing jingle over its
    // listener. The jingle therefore has to last until its Play.Stop arrives; the listener ignores
    // other codes.
    Cinema cinema(
        Cinema::Whole{R"(#movie 10 160x100 50 od3
        var nc:NetConnection = new NetConnection();
        nc.connect(null);
        function show():void {
            var film:NetStream = new NetStream(nc), video:Video = new Video();
            video.attachVideo(film);
            addChild(video);
            film.play("film");
            setTimeout(function():void {
                film.pause();
                removeChild(video);
                var jingle:NetStream = new NetStream(nc);
                jingle.addEventListener("netStatus", function(e:NetStatusEvent):void {
                    if (e.info.code != "NetStream.Play.Stop") return;
                    addChild(video);
                    film.resume();
                });
                jingle.play("jingle");
            }, 600);
        }
        show();)"},
        {file("film", longTone(1000)), file("jingle", zmsFile(levelSound(0, 300) + levelSound(100, 300)))});
    EXPECT_NEAR(cinema.play(500).back(), 1000, 10);
    // The film sounds at 500 ms, the jingle at 750 ms. With tags at 0 and 100 ms the jingle is
    // over well before 1150 ms, and by 1450 ms the film is back.
    EXPECT_NEAR(cinema.play(250).back(), 300, 10);
    cinema.play(400);
    EXPECT_NEAR(cinema.play(300).back(), 1000, 10);
}

// As on a wall of films whose data come late.
TEST(Unloading, filmsThatTheirOwnHandlersPutOnTheStageAllComeOn) {
    // Two seconds of sound with a call of onCue at 500 ms, placed before the sound of the same
    // time.
    const auto toneWithCue = [](int16_t level) {
        std::string tags;
        for (int i = 0; i < 20; ++i) {
            if (i == 5) tags += zmsTag(18, i * 100, amfString("onCue") + amfString("x"));
            tags += levelSound(i * 100, level);
        }
        return zmsFile(tags);
    };
    // Until its cue a video object is off the stage and known only to the client of the very
    // stream that it shows, a ring that nothing outside names.
    Cinema cinema(Cinema::Whole{R"(#movie 10 160x100 50 od3
        var nc:NetConnection = new NetConnection();
        nc.connect(null);
        function hang(film:String):void {
            var ns:NetStream = new NetStream(nc), video:Video = new Video();
            ns.client = {onCue: function(what:String):void { addChild(video); }};
            video.attachVideo(ns);
            ns.play(film);
        }
        hang("first");
        setTimeout(hang, 100, "second");
        setTimeout(hang, 200, "third");)"},
                  {file("first", toneWithCue(1000)), file("second", toneWithCue(300)),
                   file("third", toneWithCue(100))});
    // Started at 0, 100 and 200 ms, the films reach their cues by about 700 ms, and none has ended
    // at 1300 ms. The levels differ, so the sum 1000 + 300 + 100 would also tell which one is
    // missing.
    cinema.play(1000);
    EXPECT_NEAR(cinema.play(300).back(), 1400, 10);
}

// Nothing names it, whatever comes and goes meanwhile, and what the function starts next is heard beside it.
TEST(Unloading, musicThatAFunctionHasStartedPlaysOn) {
    const std::vector files = {file("first", longTone(1000)), file("second", longTone(300))};
    // Only a local variable of start ever names the stream. The page brings a function of the same
    // name and goes at 300 ms; neither may end the music.
    const std::string od2 = R"(#movie 8 160x100 50
        var nc = new NetConnection(), page = createEmptyMovieClip("page", 1);
        nc.connect(null);
        function start(song) { var ns = new NetStream(nc); ns.play(song); }
        page.loadMovie("page.zmv");
        setTimeout(function() { start("first"); }, 100);
        setTimeout(function() { page.unloadMovie(); }, 300);
        setTimeout(function() { start("second"); }, 1500);
#file page.zmv
#movie 8 160x100 50
        function start() { this.onStatus = null; }
#end
)";
    // The clock is neither on the stage nor in a lasting variable, yet it has to count 35 frames
    // and trace.
    const std::string od3 = R"(#movie 10 160x100 50 od3
        var nc:NetConnection = new NetConnection(), page:Loader = addChild(new Loader()) as Loader;
        nc.connect(null);
        function start(song:String):void { new NetStream(nc).play(song); }
        page.load(new URLRequest("page.zmv"));
        setTimeout(start, 100, "first");
        setTimeout(function():void { page.unloadAndStop(); }, 300);
        setTimeout(function():void {
            var clock:Sprite = new Sprite(), frames:int = 0;
            clock.addEventListener("enterFrame", function(e:Event):void { if (++frames == 35) trace("clock"); });
        }, 1100);
        setTimeout(start, 1500, "second");
#file page.zmv
#movie 10 160x100 50 od3
#end
)";
    for (const auto& [source, trace] : {std::pair(od2, ""), std::pair(od3, "clock ")}) {
        Cinema cinema(Cinema::Whole{source}, files);
        cinema.play(1000);
        // Collects after the page has gone at 300 ms and before the clock is made at 1100 ms.
        cinema.player->gc->collect();
        EXPECT_NEAR(cinema.play(300).back(), 1000, 10) << source;
        cinema.play(500);
        // At 2100 ms the first has played 2000 of its 4000 ms and the second runs since 1500 ms,
        // hence 1000 + 300.
        EXPECT_NEAR(cinema.play(300).back(), 1300, 10) << source;
        if (getenv("ZINDO_GC")) continue;  // which ends clocks that nobody names
        EXPECT_EQ(cinema.trace(), trace);
    }
}

}  // namespace
