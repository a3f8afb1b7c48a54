/*
 * Runs scripts of od3 movies that play films, sounds and pictures through NetStream, and compares
 * what they trace, show and sound like with what is expected. source() puts a common prologue
 * before each script, so `nc`, `ns`, `screen` and the table `on` stand when the script starts.
 * Statuses and the script's own traces go into one string in the order they come, so a comparison
 * of that string checks the order of events too.
 */
#include "memory/sanitizers.h"
#include "tests/media/pipeline/container/mp4_files.h"
#include "tests/net/streaming/cinema.h"

namespace {

// As Cinema::source.
std::string source(const std::string& script) {
    // The first 10 characters of a code, "NetStream.", are cut off: NetStream.Play.Stop is traced
    // as Play.Stop, and a script must use that short form as its key in `on`. attempt() traces the
    // errorID of what is thrown, or ok.
    return R"(#movie 10 160x100 50 od3
        import zindo.media.*; import zindo.net.*; import zindo.events.*; import zindo.utils.*;
        var nc = new NetConnection();
        nc.connect(null);
        var ns = new NetStream(nc), screen = new Video(64, 48), on = {};
        ns.addEventListener("netStatus", function(event) {
            var code = event.info.code.substr(10);
            trace(code + (event.info.level == "error" ? "!" : ""));
            if (on[code]) on[code]();
        });
        function attempt(action) { try { action(); trace("ok"); } catch (error) { trace(error.errorID); } }
        addChild(screen);
        screen.attachVideo(ns);
)" + script +
           "\n";
}

TEST(SecondMachine, playsAFilm) {
    Cinema cinema(Cinema::Whole{source(R"(
        ns.client = {onMetaData: function(info) { trace(info.width, info.seekpoints.length, info.trackinfo[0].timescale); }};
        on["Play.Stop"] = function() { trace(screen.videoWidth, ns.totalFrames, ns.info.droppedFrames, ns.bytesLoaded == ns.bytesTotal); };
        ns.play("film.mp4");)")});
    EXPECT_EQ(cinema.picturesDuring(2400), numbers(0, 49));
    EXPECT_EQ(cinema.trace(),
              "Play.Start 64 3 12800 Buffer.Full Buffer.Flush Buffer.Empty Play.Stop 64 50 0 true ");
}

// Old movies get eight places in the mixer, others all.
TEST(SecondMachine, hearsAsManyFilmsAsItsVersionMay) {
    // Ten streams play the same sound of level 100 at once. With eight of them mixed the sum is
    // 800, with all ten 1000, so the level tells how many were heard.
    const std::string script =
        "var films = []; for (var i = 0; i < 10; i++) { films[i] = new NetStream(nc); films[i].play('a'); }";
    std::string tags;
    // The tags start 100 ms apart, the last at 400, so there is still sound when the level is read
    // after 250 + 50 ms.
    for (int i = 0; i < 5; ++i) tags += levelSound(i * 100, 100);
    const std::pair<std::string, int> movies[] = {
        {Cinema::source(script, 7), 800}, {Cinema::source(script, 8), 1000}, {source(script), 1000}};
    for (const auto& [movie, level] : movies) {
        Cinema cinema(Cinema::Whole{movie}, {file("a", zmsFile(tags))});
        cinema.play(250);
        EXPECT_NEAR(side(cinema.play(50)).back(), level, 10);
    }
}

TEST(SecondMachine, seesAPlacedVideoAndOutlivesThoseThatAreCollected) {
    const std::string frame = flatScreenFrame(0x123456);
    // The hundred videos are held by no variable, yet each was attached to `ns`. Collecting them
    // in the middle of the film must leave `screen` attached and showing pictures. The placed
    // video gets its picture from the movie's own tags; it is 16 wide and stands at x 100, so the
    // point 108, 8 lies inside it.
    Cinema cinema(Cinema::Whole{source(R"(
        var placed = getChildAt(0);
        trace(placed is Video, placed.videoWidth);
        for (var i = 0; i < 100; i++) new Video().attachVideo(ns);
        ns.play("a");
#tag 60 $film 01 00 10 00 10 00 00 03
#tag 61 $film 00 00)" + hex(std::vector(frame.begin(), frame.end())) +
                                       "\n#place film - 1 100 0")},
                  {file("a", zmsFile(bluePictures(3)))});
    cinema.play(100);
    cinema.player->gc->collect();
    cinema.play(300);
    EXPECT_EQ(std::pair(cinema.pixel(), cinema.pixel(108, 8)), std::pair(3u, 0x123456u));
    EXPECT_TRUE(cinema.trace().starts_with("true 16 "));
}

TEST(SecondMachine, playsNoLongerThanAMovieThatIsStopped) {
    // The child seeks back to 0 whenever its film stops, so it would never fall silent by itself.
    const odc::Bytes child = odc::buildMovie(source(R"(
        on["Play.Stop"] = function() { ns.seek(0); };
        ns.play("film.mp4");)"),
                                             ".", odc::Language::kOd3, "child.od3")
                                 .bytes;
    Cinema cinema(Cinema::Whole{R"(#movie 10 160x100 50 od3
        var loader:Loader = addChild(new Loader()) as Loader;
        loader.load(new URLRequest("child.zmv"));
        setTimeout(function():void { loader.unloadAndStop(); }, 600);
)"},
                  {{"child.zmv", child}});
    // The unload comes at 600 ms: sound must be there in the first 500, the next 300 contain the
    // unload, and the last 300 must be silent. At 1100 ms the film of about two seconds would
    // still be running, so silence can only come from the unload.
    EXPECT_FALSE(side(cinema.play(500)).empty());
    cinema.play(300);
    EXPECT_TRUE(side(cinema.play(300)).empty());
    EXPECT_EQ(StreamingState::of(*cinema.player).served.size(), 0u);
}

TEST(SecondMachine, hasItsOwnVolume) {
    // The volume set to 1 after the assignment must not reach the stream: 1000 * 0.25 gives the
    // 250 expected below.
    Cinema cinema(Cinema::Whole{source(R"(
        var transform = ns.soundTransform;
        transform.volume = 0.25;
        ns.soundTransform = transform;
        transform.volume = 1;
        ns.play("a");)")},
                  {file("a", zmsFile(levelSound(0, 1000) + levelSound(100, 1000) + levelSound(200, 1000)))});
    EXPECT_NEAR(cinema.play(200).back(), 250, 3);
}

TEST(SecondMachine, callsItsClientWithAnyData) {
#ifdef ZINDO_THREAD_SANITIZER
    constexpr int kDepth = 5000;  // its own record of calls overflows before the stack does
#else
    constexpr int kDepth = 500000;
#endif
    // Each array holds just the next one, and the innermost gets no element. A reader that called
    // itself for each level would use up the stack here.
    std::string nested;
    for (int i = 0; i < kDepth; ++i) nested += fromHex("0A 00000001");
    const std::string values =
        fromHex("0A 00000006 0101 05 06 0B 4000000000000000 0000 070001 08 00000002 000131 0200016B 0000 09");
    // Only the first onCue leaves a trace: the second is cut off after 9 bytes, the third is the
    // deep nest. "unknown" has no function in the client and is passed over without an error.
    const std::string tags =
        zmsTag(18, 0, amfString("onCue") + values) + zmsTag(18, 0, amfString("onCue") + values.substr(0, 9)) +
        zmsTag(18, 0, amfString("onCue") + nested) + zmsTag(18, 0, amfString("unknown")) +
        zmsTag(18, 0, amfString("valueOf")) + zmsTag(18, 0, amfString("onFault"));
    // The error thrown by onFault comes back as asyncError, whose listener starts "b". That file
    // holds a picture, so onImageData is called, and its close() ends the run.
    Cinema cinema(Cinema::Whole{source(R"(
        ns.client = {
            onCue: function(v) { trace(v[0], v[1], v[2], v[3].time, v[4] == v[3], v[5].length, v[5][1]); },
            valueOf: function() { trace("value"); },
            onFault: function() { throw new Error("own"); },
            onImageData: function(info) { trace(info.data.length, info.data[0]); ns.close(); }
        };
        ns.addEventListener("asyncError", function(event) { trace(event.error.message); ns.play("b"); });
        ns.play("a");)")},
                  {file("a", zmsFile(tags)), file("b", mp4File(Track{{entry("png ")}}.bytes()))});
    cinema.play(300);
    EXPECT_EQ(
        cinema.trace(),
        "Play.Start Buffer.Full Buffer.Flush true null undefined 2 true 2 k value own Play.Start Buffer.Full "
        "Buffer.Flush 1 97 ");
}

TEST(SecondMachine, throwsWhatItsClassesPromise) {
    // The six attempts give 2126 to 2028 in their order. Then the pair 2132 2154 comes twice: the
    // listener runs for two statuses, connect() inside it fails each time, and so does play()
    // after close(). A close() of what is closed already brings no third status.
    Cinema cinema(Cinema::Whole{source(R"(
        attempt(function() { new NetStream(new NetConnection()); });
        attempt(function() { new Video(-1); });
        attempt(function() { screen.attachVideo({}); });
        attempt(function() { ns.client = null; });
        attempt(function() { nc.objectEncoding = 1; });
        attempt(function() { ns.play("http://localhost/a"); });
        trace(new Video().width, screen.videoWidth, ns.client == ns, ns.objectEncoding, nc.isConnected, nc.uri);
        nc.addEventListener("netStatus", function(event) {
            attempt(function() { nc.connect(null); });
            nc.close();
            attempt(function() { ns.play("film.mp4"); });
        });)")});
    cinema.play(100);
    EXPECT_EQ(cinema.trace(), "2126 2027 2004 2004 2008 2028 320 0 true 3 true null 2132 2154 2132 2154 ");
}

}  // namespace
