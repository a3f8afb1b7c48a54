/*
 * Plays small movies in a headless player and checks what happens when a script, a picture, a
 * frame or the heap goes past its limit, and whether closed movies and lost clips are really let
 * go. A test writes a movie, opens it through the shared application, lets time pass with
 * host::step or playUntil, and then reads the trace, the captured stderr, the dialogs or the page
 * counts. patience::limit, PlainAccount::budget and the limit of collected pages are global, so
 * the tests that change them put the old values back. The real clock is on only around the stretch
 * that needs it; otherwise the tests move the time themselves.
 */
#include <cstdio>
#include <cstdlib>
#include <utility>

#include "api/integration/enter.h"
#include "api/integration/toplevel.h"
#include "display/display_object.h"
#include "foundation/patience.h"
#include "memory/plain_account.h"
#include "memory/region.h"
#include "memory/root_region.h"
#include "platform/headless/closing.h"
#include "platform/headless/state.h"
#include "player/core/script_run.h"
#include "player/movie/movie.h"
#include "tests/api/integration/od3_movies.h"
#include "tests/media/sound/stage.h"
#include "tests/support/waiting.h"
#include "vm2/core/domain.h"
#include "vm2/core/pool.h"

// The second machine in the player: what ends scripts, and what they leave behind.
namespace {

using namespace ork2;
using namespace std::string_literals;

// Keeps one current movie in player and its output in trace. A test that has lost its player by
// other means must set the pointer to null, because start closes whatever it still finds there.
class Limits : public Od3Movies {
  protected:
    // Replaces the current movie: the trace is emptied, the old player closed, and both files are
    // written anew before the main one opens. A limit of the new player can therefore be set only
    // after this returns.
    void start(const std::string& script, const std::string& directives = "") {
        trace.clear();
        if (player) application.close(*player);
        // The child is made hard to let go: a weak listener on the stage, a stream whose client is
        // the movie itself, a video attached to that stream, and a shared object under a random
        // name. Joining 1000 empty places gives 999 letters, so the ballast is 999 strings, which
        // makes a child that stays show up in the page count.
        writeFile("child.zmv",
                  od3("dynamic class Child extends MovieClip {}\nvar ballast:Array = new "
                      "Array(1000).join('x').split('');\n"
                      "if (stage) stage.addEventListener('mouseMove', next, false, 0, true);\n"
                      "var connection:NetConnection = new NetConnection(); connection.connect(null);\n"
                      "var stream:NetStream = new NetStream(connection); stream.client = this;\n"
                      "Video(addChild(new Video())).attachVideo(stream);\n"
                      "var stored:SharedObject = SharedObject.getLocal('child' + Math.random());",
                      "#class . Child\n#box square 10 10 FF0000\n#place square - 1\n"));
        player = application.open(writeFile("main.zmv", od3(script, directives)).c_str());
        ASSERT_TRUE(player);
    }

    // Looks for the text anywhere in the trace, so a fragment will do, and "\n" waits for whatever
    // line comes first. A miss is recorded with the whole trace, but the test goes on.
    void waitFor(const char* line) {
        EXPECT_TRUE(playUntil([&] { return has(trace, line); })) << line << " is missing in:\n" << trace;
    }
    void waitForClosing() {
        EXPECT_TRUE(playUntil([] { return !host::window(0); }));
    }

    // Collects twice, with some time between: the first round runs finalizers, and what these
    // release can only be counted as free after the second. Comparing two results of this method
    // shows growth that is not mere garbage.
    uint32_t pagesAfterCollection() {
        player->gc->collect();
        host::step(20);  // what the finalizers have let go
        player->gc->collect();
        return player->gc->pagesInUse();
    }

    // Set when the variable exists at all, even if it is empty. The memory tests then run fewer
    // rounds or skip themselves.
    const bool stressed = std::getenv("ZINDO_GC");
};

TEST_F(Limits, AScriptThatNeverEndsIsWarnedAndThenEndedButTheMovieGoesOn) {
    start(R"(
        import zindo.sampler.*;
        var frames:int = 0;
        addEventListener("enterFrame", function(e:Event):void {
            if (++frames == 3) trace("goes on");
            if (frames == 2) startSampling();  // which measures, but lifts no limit
            if (frames == 2) for (;;) try { for (;;) {} } catch (error:ScriptTimeoutError) { trace(error.errorID); }
        });)");
    host::shown();  // the dialogs of other tests
    // The limit is lowered only once the movie is open, and the real clock starts after that, so
    // opening the movie uses up none of it.
    player->scriptRun.scriptTimeout = 200;
    host::useRealClock(true);
    waitFor("goes on");
    host::useRealClock(false);
    // The first error can be caught, and the handler prints 1502. The outer loop then enters the
    // try again, but the second error, 1503, passes the same handler and ends the script. Frame 3
    // can only print its line if the movie survived that.
    EXPECT_TRUE(trace.starts_with("1502\nScriptTimeoutError: Error #1503")) << trace;
    // Only the uncaught 1503 brings up a dialog; the 1502 that the script caught does not.
    EXPECT_EQ(host::shown().size(), 1u);
}

TEST_F(Limits, ScriptsCountTheirTimeOnAComputerThatIsOnForWeeks) {
    const std::string script = "setInterval(function() { trace(getTimer()); }, 100);";
    const odc::Bytes old = odc::buildMovie("#movie 8 100x100 50\n" + script).bytes;
    for (const std::string& movie : {od3(script), std::string(old.begin(), old.end())}) {
        // 2^31 milliseconds, almost 25 days, expressed in microseconds: the point where a signed
        // 32-bit count of milliseconds turns over.
        const uint64_t wrap = (uint64_t(1) << 31) * 1000;
        // Moves the clock to one second before the next multiple of that span. The second movie
        // begins about 59 seconds after the first turn, so it is moved on by nearly a whole span
        // to the following one.
        host::moveClock(wrap - readMicroseconds() % wrap - 1'000'000);
        player = application.open(writeFile("main.zmv", movie).c_str());
        ASSERT_TRUE(player);
        // The minute carries the running movie across the turn. Its timer should then read about
        // 60,000; a count that broke there would be far outside the tolerance of 1000.
        host::moveClock(60'000'000);
        // Emptied after the jump, as atoi reads only the first line and that must come from a tick
        // behind the turn.
        trace.clear();
        host::step(150);
        EXPECT_NEAR(atoi(trace.c_str()), 60'000, 1000) << trace;
        application.close(*player);
    }
    // The loop has closed the last player already, so nothing may close it again through this
    // pointer.
    player = nullptr;
}

TEST_F(Limits, TimersThatNeverEndShareTheirTimeUntilAllScriptsStopForGood) {
    start(R"(
        for (var i:int = 0; i < 100; i++) setInterval(function():void { trace("fires"); for (;;) {} }, 1);
        play();
#frame +20
)");
    // Each of the hundred timers would use up this time alone if it had a limit of its own.
    player->scriptRun.scriptTimeout = 200;
    host::useRealClock(true);
    waitFor("have been stopped");
    host::useRealClock(false);
    // Counts the timer calls by their line in the trace, which each prints before it starts to
    // loop.
    const auto fired = [this] {
        int count = 0;
        for (size_t at = 0; (at = trace.find("fires", at)) != trace.npos; ++at) ++count;
        return count;
    };
    const int before = fired(), frame = player->rootMovie->currentFrame;
    // Of a hundred timers fewer than ten get to run, which shows that they use up one common time
    // rather than one each.
    EXPECT_LT(before, 10);
    // Scripts must stay stopped while the playhead still moves: the count of calls stands still,
    // but the frame changes.
    host::step(200);
    EXPECT_EQ(fired(), before);
    EXPECT_NE(player->rootMovie->currentFrame, frame);
    host::shown();
}

TEST_F(Limits, PrintingTakesNoneOfTheScriptsTime) {
    // Must agree with the 12 in the script below, which is plain text and cannot use the constant.
    constexpr int kPages = 12;
    host::answer(0, {});
    start(R"(
        import zindo.printing.*;
        var noise:BitmapData = new BitmapData(600, 600, false);
        noise.noise(1);
        var job:PrintJob = new PrintJob(), page:Sprite = new Sprite();
        page.addChild(new Bitmap(noise));
        trace("ready");
        addEventListener("enterFrame", function(e:Event):void {
            removeEventListener("enterFrame", arguments.callee);
            job.start();
            try {
                for (var i:int = 0; i < 12; i++) job.addPage(page);
                job.send();
                trace("sent");
            } catch (error:Error) { trace(error); }
        });)");
    player->scriptRun.scriptTimeout = 1000;  // half of what the pages take on a fast machine
    // The bitmap and the page are made before the real clock is on, so that only the printing is
    // measured against the limit.
    waitFor("ready");
    trace.clear();
    host::useRealClock(true);
    // Waits for a line of either kind, so an error ends the wait as well, and the exact comparison
    // below then shows its text.
    waitFor("\n");
    host::useRealClock(false);
    EXPECT_EQ(trace, "sent\n");
    const std::vector<std::string> documents = host::printed();
    ASSERT_EQ(documents.size(), 1u);
    // The printed document states its number of pages in a comment, which shows that none was
    // dropped on the way.
    EXPECT_NE(documents[0].find("%%Pages: " + std::to_string(kPages)), std::string::npos);
    host::shown();
}

TEST_F(Limits, TheUserClosesAWindowWhoseScriptNeverEnds) {
    // A plain loop, a loop that catches the error meant to end it, and a listener that begins anew
    // with each frame. The script limit is left as it is here, since the closing window is what
    // has to end them.
    for (const char* script : {"for (;;) {}", "for (;;) try { for (;;) {} } catch (e) {}",
                               "addEventListener('enterFrame', function(e) { for (;;) {} });"}) {
        start("setTimeout(function():void { " + std::string(script) + " }, 1);");
        host::useRealClock(true);
        // Arranged before the script runs, because the test gets no turn while the script loops.
        host::closeLater(player->window(), 100);
        waitForClosing();
        host::useRealClock(false);
        // The player went with its window, so start must not find it in the next round and close
        // it a second time.
        player = nullptr;
    }
    // The same for a movie of the first machine, whose loop has to give way to the closing window
    // too.
    player = application.open(
        writeFile("old.zmv", movie("onEnterFrame = function() { while (true) {} };")).c_str());
    host::useRealClock(true);
    host::closeLater(player->window(), 100);
    waitForClosing();
    host::useRealClock(false);
    player = nullptr;
}

TEST_F(Limits, APictureThatTakesTooLongEndsTheMovie) {
    host::useRealClock(true);
    // Without any patience the first check while drawing finds the time used up, however fast the
    // machine is. The old value is kept for the tests that follow.
    const uint64_t usual = std::exchange(patience::limit, 0);
    // The multiplications scatter the curves over the whole range instead of letting them follow
    // each other: for i = 8 the first coordinate is 63352 % 60000 = 3352. Ten thousand long curves
    // that cross everywhere are slow to fill.
    start(R"(
        graphics.beginFill(0);
        for (var i:int = 0; i < 10000; i++) graphics.curveTo(i * 7919 % 60000, i * 104729 % 60000, i % 300, i % 200);)");
    testing::internal::CaptureStderr();
    host::step(300);
    host::useRealClock(false);
    // Put back before the checks, so a failure does not leave other tests without patience.
    patience::limit = usual;
    EXPECT_TRUE(has(testing::internal::GetCapturedStderr(), "It is damaged: it takes too long to draw"));
    host::shown();
}

TEST_F(Limits, FramesAndButtonsThatTakeTooLongEndTheMovie) {
    std::string parts, tags;
    // Writes the same load in two forms: 199 parts of one button, and 199 pairs of placing and
    // removing in a frame. Each part carries i as two hexadecimal digits, from 01 to C7 for 199,
    // which still fits one byte.
    for (int i = 1; i < 200; ++i) {
        parts +=
            " 01 $b " + std::string(1, "0123456789ABCDEF"[i / 16]) + "0123456789ABCDEF"[i % 16] + " 00 00 00";
        tags += "#place b - 1\n#remove 1\n";
    }
    // The first movie is slow through the tags of its frame, the second through a single button
    // with many parts. Both must end with the same message.
    for (const std::string& content : {tags, "#tag 34 $many 00 00 00" + parts + " 00\n#place many - 1\n"}) {
        const odc::Bytes bytes =
            odc::buildMovie("#movie 8 100x100 50\n#box b 9 9 000000\n#frame +2\n" + content).bytes;
        player = application.open(writeFile("old.zmv", {bytes.begin(), bytes.end()}).c_str());
        host::step(10);  // the first frame has been painted
        // Taken away only now, because with no patience from the start the movie would not get
        // past its first frame.
        const uint64_t usual = std::exchange(patience::limit, 0);
        host::useRealClock(true);
        testing::internal::CaptureStderr();
        host::step(300);
        host::useRealClock(false);
        patience::limit = usual;
        const std::string told = testing::internal::GetCapturedStderr();
        EXPECT_TRUE(has(told, "It is damaged: its frames take too long")) << told;
        // Closes the player and clears the pointer in one step, so that neither the next round nor
        // the fixture meets a closed player.
        application.close(*std::exchange(player, nullptr));
    }
    host::shown();
}

// All its clips end with it: each has time of its own only where the one before has been quick.
TEST_F(Limits, AGuestThatTakesTooLongHoldsItsHostUpOnce) {
    // One clip with 100,000 pairs of placing and removing, put into the guest 60 times at the
    // depths 2 to 61. One copy alone is meant to be too slow.
    std::string tags, places;
    for (int i = 0; i < 100'000; ++i) tags += "#place b - 1\n#remove 1\n";
    for (int i = 0; i < 60; ++i) places += "#place busy - " + std::to_string(i + 2) + "\n";
    const odc::Bytes guest = odc::buildMovie("#movie 8 100x100 50\n#box b 9 9 000000\n#clip busy\n" + tags +
                                             "#end\n#frame\n" + places)
                                 .bytes;
    writeFile("guest.zmv", {guest.begin(), guest.end()});
    // Read as microseconds this is 20 ms. If each of the 60 clips used it up, the host would stand
    // still for 1200 ms, twice the 600 that its script accepts.
    const uint64_t usual = std::exchange(patience::limit, 20'000);
    host::useRealClock(true);
    trace.clear();
    // The host measures the longest gap between its own frames over 20 frames. It prints a fixed
    // word if the gap was short enough and otherwise the gap itself, so a failure shows by how
    // much it was missed.
    player = application.open(writeFile("old.zmv", movie(R"(
        createEmptyMovieClip("ad", 1).loadMovie("guest.zmv");
        var last = getTimer(), longest = 0, n = 0;
        onEnterFrame = function() {
            longest = Math.max(longest, getTimer() - last);
            last = getTimer();
            if (++n == 20) trace(longest < 600 ? "once" : longest);
        };)"))
                                  .c_str());
    // Stops at the first line, or after 100 steps if the host never gets to its twentieth frame.
    for (int i = 0; i < 100 && trace.empty(); ++i) host::step(20);
    host::useRealClock(false);
    patience::limit = usual;
    EXPECT_EQ(trace, "once\n");
}

// Each of them would work for much longer than its script may.
TEST_F(Limits, ASingleCallEndsWithItsScript) {
    // 16 million pixels; with the 15 by 15 matrix below, whose 225 entries all count, a filter
    // needs 3.6 billion products for a single channel.
    const std::string bitmap = "var b:BitmapData = new BitmapData(4000, 4000), corner:Point = new Point();";
    // Doubling goes on until the limit is passed: 8 letters become 1,048,576 after 17 rounds.
    // Where 8,000,000 are asked for, it ends at 8,388,608.
    const std::string text = "var text:String = 'letters '; while (text.length < 1000000) text += text;";
    const std::string letters = "var text:String = 'a'; while (text.length < 4000000) text += text;";
    // Each pair holds the preparation and the one slow call. The searches are built to fail late:
    // the text has no "x", so a pattern of 4,000,000 matching letters ends in a mismatch, and the
    // expressions look for letters that a text of nothing but "a" does not contain.
    const std::pair<std::string, const char*> kCalls[] = {
        {bitmap + "var matrix:Array = []; while (matrix.length < 225) matrix.push(matrix.length / 7);",
         "b.applyFilter(b, b.rect, corner, new ConvolutionFilter(15, 15, matrix));"},
        {bitmap, "b.perlinNoise(100, 100, 60, 1, true, true);"},
        {bitmap + "var shape:Shape = new Shape(); shape.graphics.lineStyle(50);"
                  "for (var i:int = 0; i < 100000; i++) shape.graphics.lineTo(i * 7919 % 2000, i * 104729 % "
                  "2000);",
         "b.draw(shape);"},
        {text + "import zindo.text.engine.*;",
         "new TextBlock(new TextElement(text, new ElementFormat())).createTextLine(null, 500);"},
        {text + "var field:TextField = new TextField(); field.wordWrap = field.multiline = true; field.width "
                "= 5;",
         "field.text = text; field.textHeight;"},
        {text +
             "while (text.length < 8000000) text += text; var half:String = text.substr(0, 4000000) + 'x';",
         "text.indexOf(half); text.lastIndexOf(half);"},
        {"var lines:Vector.<int> = new Vector.<int>(), ends:Vector.<Number> = new Vector.<Number>();"
         "for (var i:int = 0; i < 4000000; i++) { lines.push(2); ends.push(i * 7919 % 60000, i % 300); }",
         "graphics.drawPath(lines, ends);"},
        {text + "while (text.length < 8000000) text += text; var bytes:ByteArray = new ByteArray();",
         "bytes.writeMultiByte(text, 'windows-1251');"},
        {letters, "/^(?:a(?!a*b))*+$/.test(text);"},
        {letters, "/^(a*)\\1b/.test(text);"},
        {letters, "/(?:a*)*?[cd]/.test(text);"},
        {"var bytes:ByteArray = new ByteArray(); bytes.length = 100000000;", "bytes.compress();"}};
    for (const auto& [before, call] : kCalls) {
        // Not soon, or it would share the time of what comes before.
        start(before + "setTimeout(function():void { trace('begins'); " + call +
              " trace('whole'); }, 1000);");
        player->scriptRun.scriptTimeout = 20;
        // The preparation is over within these 900 ms, before the real clock is on. The call waits
        // until 1000 ms and so meets the limit of 20 with a time of its own.
        host::step(900);
        host::useRealClock(true);
        // The shortened number matches both 1502 and 1503, as either may end the call.
        EXPECT_TRUE(playUntil([&] { return has(trace, "Error #150") || has(trace, "whole"); })) << call;
        host::useRealClock(false);
        // This word follows the call in the script, so it appears only if the call came back
        // instead of being ended inside.
        EXPECT_FALSE(has(trace, "whole")) << call;
    }
}

// The time is up somewhere in the middle: while a line is broken, or another is confirmed.
TEST_F(Limits, ATextBlockIsOfUseAgainAfterLinesThatTookTooLong) {
    // Odd frames lay out lines of changing width until the error comes; even frames lay out the
    // whole text at width 500 and compare the number of lines with the first count. The text is
    // 2048 letters long, the first doubling of 8 beyond 1500.
    start(R"(
        import zindo.text.engine.*;
        var text:String = "letters ", frames:int = 0;
        while (text.length < 1500) text += text;
        var block:TextBlock = new TextBlock(new TextElement(text, new ElementFormat()));
        function layOut(width:Number):int {
            var count:int = 0;
            for (var line:TextLine = null; line = block.createTextLine(line, width); ) count++;
            return count;
        }
        var lines:int = layOut(500);
        addEventListener("enterFrame", function(e:Event):void {
            if (++frames % 2 == 0) return trace(layOut(500) == lines ? "whole" : "broken");
            try {
                for (;;) { layOut(500); block.createTextLine(null, 300 + Math.random() * 500); }
            } catch (error:Error) { trace(error.errorID); }
        });
        trace("ready");)");
    player->scriptRun.scriptTimeout = 100;
    waitFor("ready");
    // Repeated because the moment of the interruption differs from round to round, and a block may
    // be left damaged at one point and not at another.
    for (int i = 0; i < 20; ++i) {
        trace.clear();
        host::useRealClock(true);  // for one frame: the next may take its time on a busy machine
        waitFor("\n");
        host::useRealClock(false);
        playUntil([&] { return has(trace, "whole") || has(trace, "broken"); });
        // The line break in front demands a line before it, so the round counts only if the layout
        // was really interrupted first: "1502\nwhole\n" passes, "whole\n" alone does not.
        ASSERT_TRUE(trace.ends_with("\nwhole\n")) << trace;
    }
}

// Each security domain has a library of its own, which starts with its first movie.
TEST_F(Limits, ALibraryStartsWholeThoughTheTimeIsUp) {
    serve("b/child.zmv", od3("trace('child');"));
    serve("a/main.zmv", od3("load('$b/child.zmv', function(loader:Loader):void {}); next();"));
    player = application.open(withSites("$a/main.zmv").c_str());
    // Once the child has been asked for, the main movie has started under the usual limit. What
    // comes after this is the child, whose domain needs a library of its own.
    ASSERT_TRUE(playUntil([&] { return !requestsFor("b/child.zmv").empty(); }));
    // With no time at all, the start of the library would be cut short at once if it were counted
    // as a script of the movie.
    player->scriptRun.scriptTimeout = 0;
    host::useRealClock(true);
    // The first script behind it hears of the limit, unless it is done before the alarm.
    EXPECT_TRUE(playUntil([&] {
        return has(trace, "ScriptTimeoutError: Error #150") || has(trace, "child");
    })) << trace;
    host::useRealClock(false);
    host::shown();
}

TEST_F(Limits, ListenersThatMultiplyAreEndedAtOnce) {
    // Each call adds one more listener and dispatches again, so every level has more to call than
    // the one above it. The count of frames lets the listeners return at once after the first
    // frame.
    start(R"(
        var frames:int = 0, own:EventDispatcher = new EventDispatcher();
        function listener(e:Event):void {
            if (frames > 1) return;
            own.addEventListener("x", function(e:Event):void { listener(e); });
            own.dispatchEvent(e);
        }
        own.addEventListener("x", listener);
        addEventListener("enterFrame", function(e:Event):void {
            if (++frames == 1) own.dispatchEvent(new Event("x"));
            if (frames == 2) trace("goes on");
        });)");
    player->scriptRun.scriptTimeout = 200;
    host::useRealClock(true);
    waitFor("goes on");
    host::useRealClock(false);
    // If the error ended only the listener it struck, the others would run into the limit in turn
    // and report it again. One single 1503 shows that the whole dispatch ended with it.
    const size_t end = trace.find("Error #1503");
    EXPECT_NE(end, trace.npos);
    EXPECT_EQ(trace.find("Error #1503", end + 1), trace.npos);
    host::shown();
}

TEST_F(Limits, ClipsNestedBeyondTheStackEndTheMovieAndTheUserIsTold) {
    // Every clip is created inside the one before, 60,000 levels deep, and only the innermost has
    // a shape. The script itself comes to its end, which the word "built" proves; the depth is
    // found out afterwards.
    player = application.open(
        writeFile("deep.zmv", movie("var c = this; for (var i = 0; i < 60000; i++) c = "
                                    "c.createEmptyMovieClip('c', 1); c.beginFill(0); c.lineTo(9, 0); "
                                    "c.lineTo(9, 9); trace('built');"))
            .c_str());
    testing::internal::CaptureStderr();
    host::step(100);
    EXPECT_TRUE(
        has(testing::internal::GetCapturedStderr(), "deep.zmv: It is damaged: its clips lie too deep"));
    EXPECT_EQ(trace, "built\n");
    // An ended movie no longer counts its header as read. The other tests recognise the end of a
    // movie by the same sign.
    EXPECT_FALSE(player->rootMovie->headerRead());
    host::shown();
}

TEST_F(Limits, ExhaustedMemoryEndsTheMovieAndTheNextOnePlays) {
    if (stressed) GTEST_SKIP() << "filling the memory takes too long";
    // One item for each kind of thing that can fill the heap: plain objects, arrays, display
    // objects, strings, errors and XML.
    for (const char* item :
         {"{}", "[all]", "new Sprite()", "'text' + all.n++", "new Error()", "<a b='c'/>"}) {
        // Pages in use and pages left together make up the present limit, which is put back after
        // each round.
        const uint32_t allPages = region::collectedPagesInUse() + region::collectedPagesLeft();
        // Allows 32 MiB beyond what is in use now, counted in pages; with pages of 4096 bytes that
        // would be 8192. It is computed anew in each round, since earlier rounds may have changed
        // the use.
        region::limitCollectedPages(region::collectedPagesInUse() + (32 << 20) / region::kPageSize);
        // Each object refers to the one before it, so nothing can be collected and the heap has to
        // fill up. The script catches all errors, and yet the movie must end.
        start("var all = {n: 0}; trace('begins'); for (;;) try { all = {n: 0, before: all, item: " +
              std::string(item) + "}; } catch (e) {}");
        testing::internal::CaptureStderr();
        host::step(100);
        EXPECT_TRUE(has(testing::internal::GetCapturedStderr(), "There is not enough memory for it."))
            << item;
        EXPECT_EQ(trace, "begins\n") << item;
        EXPECT_FALSE(player->rootMovie->headerRead()) << item;
        region::limitCollectedPages(allPages);
    }
    // The same application has to play on after six movies have run out of memory.
    start("trace('next');");
    host::step(100);
    EXPECT_EQ(trace, "next\n");
}

TEST_F(Limits, ATextTooLongToBeJoinedIsNotSearched) {
    const uint32_t allPages = region::collectedPagesInUse() + region::collectedPagesLeft();
    region::limitCollectedPages(region::collectedPagesInUse() + (32 << 20) / region::kPageSize);
    // The doubling ends at 2,097,152 letters, and 99 additions make that 209,715,200. This is far
    // beyond the 32 MiB allowed, yet "begins" still appears, so adding alone does not join the
    // parts; the search is what needs them in one piece.
    player = application.open(
        writeFile("long.zmv", movie("var s = 'ab'; while (s.length < 2000000) s += s; var t = s; "
                                    "for (var i = 0; i < 99; ++i) t += s; trace('begins'); "
                                    "trace(t.indexOf('c', 100000000));"))
            .c_str());
    testing::internal::CaptureStderr();
    host::step(100);
    EXPECT_TRUE(has(testing::internal::GetCapturedStderr(), "There is not enough memory for it."));
    EXPECT_EQ(trace, "begins\n");
    region::limitCollectedPages(allPages);
}

TEST_F(Limits, AMovieThatRemovesItselfEndsInSilence) {
    // The new depth comes first because removeMovieClip takes away only clips at depths meant for
    // scripts, not those of the timeline.
    const odc::Bytes bytes =
        odc::buildMovie("#movie 6 100x100 50\nswapDepths(5); this.removeMovieClip();").bytes;
    // Begins before the movie is opened, so a message at any time of its short life would be seen.
    testing::internal::CaptureStderr();
    player = application.open(writeFile("old.zmv", {bytes.begin(), bytes.end()}).c_str());
    host::step(100);
    EXPECT_EQ(testing::internal::GetCapturedStderr(), "");
    EXPECT_FALSE(player->rootMovie->headerRead());
}

TEST_F(Limits, LoadedPhotosAreHeldOnceAndThoseWithoutRoomFail) {
    // The suffix keeps the zero bytes, at which an ordinary literal would end when turned into a
    // string.
    const std::string size = "\0\4\0\4"s;  // 1024 by 1024 pixels, 4 MiB, of which few are in the file
    writeFile("photo.gif",
              "GIF89a" + size + "\x80\0\0\xFF\0\0\0\0\xFF,\0\0\0\0"s + size + "\0\2\2\x4C\1\0;"s);
    // Photos are loaded one after another, each started by the answer to the last, until 40 have
    // come or been refused. The album keeps the bitmaps alive, and only the first refusal is
    // printed. The delay of 100 ms leaves time to set the budget below before the first one.
    start(R"(
        var album:Array = [], refused:int = 0;
        function more(e:Event):void {
            if (e.type == "complete") album.push(Bitmap(e.target.content).bitmapData);
            else if (!refused++) trace("first", IOErrorEvent(e).text.substr(0, 12));
            if (album.length + refused == 40) trace("end", album.length);
            else loadPhoto();
        }
        function loadPhoto():void {
            var loader:Loader = new Loader();
            loader.contentLoaderInfo.addEventListener("complete", more);
            loader.contentLoaderInfo.addEventListener("ioError", more);
            loader.load(new URLRequest("photo.gif"));
        }
        setTimeout(loadPhoto, 100);)");
    const int64_t usual = PlainAccount::budget;
    // Room for 100 MiB more than the player holds now, which is 25 photos of 4 MiB at the very
    // most. If each were held twice, only 12 would fit, so the bounds of 17 and 24 below tell the
    // two cases apart.
    PlainAccount::budget = PlainAccount::of(player->gc).bytes() + (100 << 20);
    for (int i = 0; i < 1000 && !has(trace, "end"); ++i) host::step(20);
    PlainAccount::budget = usual;
    int shown = 0;
    // Reads the number of photos kept, and fails if the first refusal has another text or never
    // came.
    EXPECT_EQ(std::sscanf(trace.c_str(), "first Error #1000:\nend %d", &shown), 1) << trace;
    EXPECT_GE(shown, 17);
    EXPECT_LE(shown, 24);
    host::shown();
}

TEST_F(Limits, AnUncaughtErrorEndsOneScriptAndAVerifyErrorAllFrameScripts) {
    // The bad instruction sits in a function of its own, which is verified only when frame 2 calls
    // it, so the listener around it can run until then. The plain error of frame 1 stops nothing
    // else, whereas after the VerifyError the script of frame 3 must not run.
    start(R"(
        var frames:int = 0;
        addEventListener("enterFrame", function(e:Event):void {
            if (++frames == 1) throw new Error("first");
            if (frames == 2) (function() { %raw(; 0xFF); })();
        });
        play();
#frame
        trace("goes on");
#frame
        trace("never");)");
    host::step(200);
    EXPECT_TRUE(trace.starts_with("Error: first\n") && has(trace, "goes on") &&
                has(trace, "VerifyError: Error #1011"))
        << trace;
    EXPECT_FALSE(has(trace, "never"));
    host::shown();
}

TEST_F(Limits, AStackOverflowIsReportedWhereItHappens) {
    // First a native method that is its own listener, so that the recursion passes through no
    // function of the movie; then two frames whose scripts send the playhead to each other.
    for (const char* endless :
         {"var own:EventDispatcher = new EventDispatcher();"
          "own.addEventListener('x', own.dispatchEvent); own.dispatchEvent(new Event('x'));",
          "gotoAndPlay(2);\n#frame\ngotoAndPlay(1);"}) {
        start(endless);
        host::step(20);
        EXPECT_TRUE(trace.starts_with("StackOverflowError: Error #1023")) << endless;
        host::shown();
    }
}

TEST_F(Limits, MemoryStaysLevelWhileObjectsAndMoviesComeAndGo) {
    // Each piece of work is paired with the number of rounds measured after the warm-up. The first
    // makes 1000 sprites in a round, 100 of them of the class Ball; the others replace or unload
    // the child in different ways, with and without a domain of its own.
    const std::pair<const char*, int> kWork[] = {{R"(for (var i:int = 0; i < 1000; ++i) {
                var made:Sprite = addChild(i % 10 ? new Sprite() : new Ball()) as Sprite;
                made.addEventListener("click", trace);
                made.addChild(new Shape());
                removeChild(made);
            })",
                                                  100},
                                                 {"loader.load(new URLRequest('child.zmv'));", 1000},
                                                 {R"(loader = new Loader();
            loader.contentLoaderInfo.addEventListener("init", function(e:Event):void { loader.unload(); });
            loader.loadBytes(small);)",
                                                  300},
                                                 {"loader.unloadAndStop(false); loader = new Loader();"
                                                  "loader.loadBytes(small);",
                                                  1000},
                                                 {"loader.unloadAndStop(false); loader = new Loader();"
                                                  "loader.loadBytes(small, new LoaderContext(false, new "
                                                  "ApplicationDomain()));",
                                                  300}};
    for (const auto& [work, rounds] : kWork) {
        // The bytes of the first child are kept, so that later rounds can load from memory. Frames
        // are counted only from then on, and the work is done in every fourth.
        start(std::string(R"(
            class Ball extends MovieClip {}
            var loader:Loader = addChild(new Loader()) as Loader, small:ByteArray, frames:int = 0;
            loader.contentLoaderInfo.addEventListener("complete", function(e:Event):void { small = e.target.bytes; });
            loader.load(new URLRequest("child.zmv"));
            addEventListener("enterFrame", function(e:Event):void {
                if (!small || ++frames % 4) return;
                if (frames == 8) trace("works");)") +
                  work + "});",
              "#box square 10 10 FF0000\n#clip ball\n#place square - 1\n#frame\n#end\n#class ball Ball\n");
        // Four frames of 20 ms each, the distance between two pieces of work.
        constexpr int kRoundMs = 80;
        // Lets the caches and the heap reach their usual size before the first measurement, so
        // that only lasting growth is compared.
        host::step((stressed ? 2 : 10) * kRoundMs);
        const uint32_t before = pagesAfterCollection();
        host::step((stressed ? 2 : rounds) * kRoundMs);
        // The heap keeps pages of its peak, which depends on the machine's load.
        EXPECT_LT(pagesAfterCollection(), before + 1000) << work;
        // Up to 1000 children are loaded, so a list that kept them all would be well past this
        // bound.
        EXPECT_LT(player->loadedMovies.size(), 200u) << work;
        EXPECT_EQ(trace, "works\n");
    }
}

// Stands for an old word on the stack: the first collection after the clip has left the tree finds it there.
class OldWord final : public GCRootRegion, GCObserver {
  public:
    // As a root region the object has its own memory searched for pointers, so clip_ keeps the
    // clip alive like a forgotten word on the stack; as an observer it hears of each sweep.
    OldWord(GC* gc, const DisplayObject* clip) : GCRootRegion(gc), GCObserver(gc), clip_(clip) {}

  private:
    // Runs after the sweep, when clip_ is still valid because this root has just kept the clip
    // alive. Once the clip has no parent the pointer is dropped, so that collection misses it and
    // the next can free it.
    void postsweep() override {
        if (clip_ && !clip_->parent) clip_ = nullptr;
    }

    const DisplayObject* clip_;
};

// Kept out of line so that the address of the clip does not stay behind in the frame of the test,
// where it would be a second old word that never goes away.
[[gnu::noinline]] std::unique_ptr<OldWord> oldWordOf(const Player& player) {
    return std::make_unique<OldWord>(player.gc, player.rootMovie->displayObject->firstChild);
}

TEST_F(Limits, ALostClipEndsThoughTheFirstCollectionMissesIt) {
    start(
        "addEventListener('enterFrame', function(e:Event):void { if (currentFrame == 2) trace('lost'); });\n"
        "play();\n#frame\n#remove 1\nstop();",
        "#clip Player\ntrace('plays');\n#frame\n#end\n#place Player - 1\n");
    // Made while the clip still lies in the tree, since it takes the first child of the root,
    // which frame 2 removes.
    const auto word = oldWordOf(*player);
    host::step(1000);
    EXPECT_TRUE(has(trace, "lost\n"));
    // By now the clip should have been collected. It would print its line at each turn of its two
    // frames if it were still playing.
    trace.clear();
    host::step(200);
    EXPECT_FALSE(has(trace, "plays")) << trace;
}

// Only the button names them.
TEST_F(Limits, TheHiddenStatesOfALostButtonEndWithIt) {
    // 44100 samples a second at 50 frames a second make 882 samples for each frame.
    constexpr int kFramesOfBlock = 44100 / 50;
    const std::string block = "#tag 19" + hex(Samples(kFramesOfBlock, 1000)) + "\n";
    // The dictionary holds its keys weakly, so it prints "stays" only as long as one of the states
    // lives. The loop that fills it runs in a function, so no variable of the timeline is left
    // holding the last state.
    start(R"(
        var states:Dictionary = new Dictionary(true);
        (function():void {
            for each (var state:Object in [button.overState, button.downState, button.hitTestState]) states[state] = 1;
        })();
        addEventListener("enterFrame", function(e:Event):void { for each (var one:int in states) trace("stays"); });
        play();
#frame
#frame
#remove 1
        stop();)",
          "#box square 10 10 FF0000\n#clip Hidden\n#tag 45 0E 0E" + hex(Samples{kFramesOfBlock}) + "\n" +
              block + "trace('plays');\n#frame\n" + block +
              "\n#end\n#button Button square Hidden Hidden Hidden\n#end\n#place Button button 1\n");
    // Discards the sound of earlier tests; the same call further down starts a new stretch to
    // listen to.
    host::heard();
    host::step(100);
    EXPECT_TRUE(has(trace, "plays") && has(trace, "stays")) << trace;
    // The states must first be seen to play and to sound, or the silence at the end would prove
    // nothing.
    EXPECT_FALSE(side(host::heard()).empty());
    host::step(2000);
    trace.clear();
    host::heard();
    host::step(200);
    EXPECT_EQ(trace, "");
    EXPECT_TRUE(side(host::heard()).empty());
}

// Functions that are still named outlive their movie, but do not keep it.
TEST_F(Limits, MoviesOfTheFirstMachineGoThoughTheirFunctionsStay) {
    // The inner function is created only when a key is pressed, long after its movie has gone, so
    // the code of that movie must still be usable. The interval is far too long to fire and only
    // gives the movie one more thing that could hold it.
    writeFile("child.zmv", movie(R"(
        function makeListener(name) {
            return {onKeyDown: function() { var inner = function() { return "hears"; }; trace(name + " " + inner()); }};
        }
        Key.addListener(makeListener("child " + ++_root.made));
        setInterval(makeListener, 1000000);)"));
    player = application.open(writeFile("main.zmv", movie(R"(
        var made = 0, frames = 0;
        createEmptyMovieClip("holder", 1);
        onEnterFrame = function() {
            if (++frames % 4 == 0) holder.loadMovie("child.zmv");
            if (frames % 4 == 3) holder.unloadMovie();
        };)"))
                                  .c_str());
    // By chance a number may look like the address of one, and keep it with others, but hardly again and
    // again.
    constexpr int kPeriods = 4;
    // One period of 4000 ms loads about 50 children, one in four frames. Growth by more than two
    // calls for another period, and only four such periods in a row count as a failure.
    int periods = 0;
    size_t before;
    do {
        before = player->loadedMovies.size();
        host::step(stressed ? 400 : 4000);
        pagesAfterCollection();
    } while (player->loadedMovies.size() > before + 2 && ++periods < kPeriods);
    EXPECT_LT(periods, kPeriods) << "closed movies stay";
    // The first two children were unloaded long ago, but Key still names their listeners, so both
    // must answer, and in the order in which they were added.
    host::sendKey(host::window(0), {.key = 0x04, .text = "a"});
    EXPECT_TRUE(has(trace, "child 1 hears\nchild 2 hears\n")) << trace;
}

// The class stays, with the functions that its instances have. They themselves must go.
TEST_F(Limits, MoviesOfTheFirstMachineInALoaderTakeTheirListenersWithThem) {
    // Only the first guest defines the class; those after it find it in _global and just make an
    // instance. Each instance carries 2000 objects and adds itself to Key, so instances that
    // stayed would be seen in the pages and heard at the key.
    writeFile("guest.zmv", movie(R"(
        if (!_global.Game) {
            _global.Game = function() {
                this.ballast = [];
                for (var i = 0; i < 2000; i++) this.ballast.push({});
                Key.addListener(this);
            };
            Game.prototype.onKeyDown = function() { trace("hears"); };
        }
        new Game();)"));
    start(R"(
        var loader:Loader = addChild(new Loader()) as Loader, frames:int = 0;
        addEventListener("enterFrame", function(e:Event):void {
            if (++frames % 4 == 0) loader.load(new URLRequest("guest.zmv"));
        });)");
    constexpr int kRoundMs = 80;
    host::step(5 * kRoundMs);
    const uint32_t before = pagesAfterCollection();
    host::step((stressed ? 5 : 50) * kRoundMs);
    EXPECT_LT(pagesAfterCollection(), before + 200);
    host::sendKey(host::window(0), {.key = 0x04, .text = "a"});
    // After all these guests a single answer is left, that of the guest now in the loader.
    EXPECT_EQ(trace, "hears\n");
}

TEST_F(Limits, EveryMethodOfBothLibrariesVerifies) {
    start("trace('runs');");
    host::step(40);
    PlayerCodeContext& context = *PlayerCodeContext::of(*player->rootMovie);
    PlayerToplevel& top = context.toplevel();
    enterScripts(top.vm(), nullptr, &context, [&] {
        // The built-in library and that of the player are separate pools, and each is gone through
        // completely.
        for (ConstantPool* pool : {top.vm().builtinPool, &top.vm().playerPool(*player->rootMovie)}) {
            for (Traits* type : pool->instanceTraits) {
                const ScriptEnv* script =
                    top.libraryEnv->getNamedScriptEnv({type->ns, type->name, true}).value;
                // The result is not used: the call is made for what it sets up, ahead of the loop
                // below, which passes over methods whose type has no scope yet.
                if (script) const_cast<ScriptEnv*>(script)->global();
            }
            top.vm().verifyEagerly = true;
            for (MethodInfo* method : pool->methods) {
                const Traits* owner = method ? method->declaringTraits.get() : nullptr;
                // Methods without an owner and those of interfaces are left out, as is a type
                // whose scope is still missing.
                if (owner && owner->scope && !owner->isInterface()) pool->queueMethod(method);
            }
            pool->runPendingVerification(&top);
            // Switched off again inside the loop, so the scripts started for the next pool are not
            // verified eagerly.
            top.vm().verifyEagerly = false;
        }
    });
    // An error from the verification would add a line to the trace.
    EXPECT_EQ(trace, "runs\n");
}

TEST_F(Limits, TheStaticProfileIsPrintedWhenThePlayerCloses) {
    {
        // Lives only in this block: its end closes the player, and the profile is printed then.
        // The checks therefore have to stand behind the block.
        Application own;
        own.globals.config.od3StaticProfile = true;
        // Sends the output to the trace of the fixture, which outlives this application.
        own.globals.traceSink = application.globals.traceSink;
        own.globals.traceSinkContext = application.globals.traceSinkContext;
        own.open(writeFile("main.zmv", od3("")).c_str());
    }
    for (const char* piece : {"verified instructions ", "\ncpool string size ", " %\t returnvoid\n"})
        EXPECT_TRUE(has(trace, piece)) << piece;
    // A size of zero would mean that the method bodies were left out of the sum.
    EXPECT_FALSE(has(trace, "bodies size 0"));
}

}  // namespace
