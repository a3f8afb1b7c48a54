/*
 * Drives the script machine from C++ and checks what scripts alone cannot show: member lookup, the
 * collector's work, time limits and the reading of geometry from script objects. Each case builds
 * its own globals and player, in that order. Most compile a short script with odc::buildMovie(),
 * push it into the root movie and finish the load, which runs it; they then look at its trace or
 * fetch its variables and call natives on them directly.
 */
#include <gtest/gtest.h>

#include <string>
#include <utility>

#include "foundation/player_globals.h"
#include "memory/gc_observer.h"
#include "odc/odc.h"
#include "platform/headless/headless.h"
#include "player/core/player.h"
#include "player/core/script_run.h"
#include "player/movie/movie.h"
#include "security/security_manager.h"
#include "vm1/builtins/geometry_objects.h"
#include "vm1/ork1_machine.h"

// What native code asks of the first script machine.

namespace {

// Movies to which case counts and others share objects.
TEST(NativeSide, NamesThatDifferInCaseLiveSideBySide) {
    PlayerGlobals globals;
    Player player(&globals);
    Ork1Machine& machine = *player.ork1;
    player.currentMovie = player.rootMovie;
    auto setCaseSensitive = [&](bool counts) { player.rootMovie->caseSensitive = counts; };

    setCaseSensitive(true);
    Ork1Object* object = machine.newObject();
    for (const char* name : {"Name", "name", "c", "d", "e", "f", "g", "h", "i", "j"}) {
        object->setStringMemberByName(name, name);
    }
    setCaseSensitive(false);
    // Both "Name" and "name" would match now. The exact spelling wins, although "Name" was added
    // first, so "Name" is the one that stays.
    EXPECT_TRUE(object->deleteMember(machine.makeName("name")));
    // The index is built anew for these.
    for (char name[] = "k0"; name[1] <= '9'; ++name[1]) object->setStringMemberByName(name, name);
    // Members stored under either setting are found in any case while case does not count.
    EXPECT_TRUE(object->findPropertyByCString("NAME"));
    EXPECT_TRUE(object->findPropertyByCString("K9"));

    setCaseSensitive(true);
    EXPECT_TRUE(object->findPropertyByCString("Name"));
    EXPECT_FALSE(object->findPropertyByCString("name"));
    player.currentMovie = nullptr;
}

// A counter that a movie shows would fill the memory.
TEST(NativeSide, TheTextsOfNumbersGoWithTheNextCollection) {
    PlayerGlobals globals;
    Player player(&globals);
    // Collecting first leaves only what survives in the baseline, so the difference comes from the
    // names.
    player.gc->collect();
    const uint32_t before = player.gc->pagesInUse();
    for (int32_t i = 0; i < 100000; ++i) player.ork1->indexName(i);
    player.gc->collect();
    EXPECT_LT(player.gc->pagesInUse(), before + 1000);  // they take more than 2000
}

// Counts collections.
class Sweeps final : GCObserver {
  public:
    explicit Sweeps(GC* gc) : GCObserver(gc) {}
    int count = 0;

  private:
    void postsweep() override { ++count; }
};

void play(Player& player, const std::string& source) {
    const odc::Bytes movie = odc::buildMovie(source).bytes;
    player.rootMovie->pushData(movie.data(), uint32_t(movie.size()));
    player.rootMovie->loadComplete(true);
}

TEST(NativeSide, ObjectsThatScriptsDropAtOnceNeedNoCollection) {
    if (getenv("ZINDO_GC")) GTEST_SKIP() << "it collects all the time";
    PlayerGlobals globals;
    Player player(&globals);
    // Made after the player, so collections during its start are not counted, and destroyed before
    // it, since locals go in reverse order.
    const Sweeps sweeps(player.gc);
    // Each round stores a new object in o, which drops the old one and with it the object in its
    // next: two objects a round, 400000 made in all.
    play(player, "#movie 8\nfor (var i = 0; i < 200000; i++) var o = {next: {i: i}};\n");
    EXPECT_EQ(sweeps.count, 0);
}

// Each call counts as much work as the native's own loop, which must not make it miss every pause.
TEST(NativeSide, ACollectionGoesOnWhileANativeCallsSmallFunctions) {
    if (getenv("ZINDO_GC")) GTEST_SKIP() << "it marks all the time";
    // The many objects in heap give the marking enough to do. The list is out of order without
    // equal values, since 2003 is prime: it climbs by 7 to 2002 at i = 286 and goes on with 6.
    const std::string script =
        "#movie 8\nvar heap = []; for (var i = 0; i < 30000; i++) heap[i] = {};\n"
        "var list = []; for (var i = 0; i < 2000; i++) list[i] = i * 7 % 2003;\n"
        "function order(a, b) { return a - b; }\n";
    // One more action shifts where the count of work stands when the sort begins, so that a pause
    // is not met merely by luck.
    for (const char* oneActionMore : {"", "getTimer();\n"}) {
        PlayerGlobals globals;
        Player player(&globals);
        play(player, script + oneActionMore);
        Ork1Atom list, order;
        ASSERT_TRUE(player.ork1->getMemberByName(player.rootMovie->scriptObject, "list", &list));
        ASSERT_TRUE(player.ork1->getMemberByName(player.rootMovie->scriptObject, "order", &order));
        // With a threshold of 0, allocating soon starts a collection. The usual value is put back
        // once marking is under way, so the sort begins in the middle of it.
        const uint32_t usual = std::exchange(player.gc->startThreshold, 0);
        while (!GC::marking()) player.gc->alloc(1000, 0);
        player.gc->startThreshold = usual;
        player.ork1->callMethod(list.object(), "sort", &order, 1);
        EXPECT_FALSE(GC::marking()) << oneActionMore;
    }
}

// What a movie traces; `prepare` may change the player before it runs.
std::string traceOf(const std::string& script, void (*prepare)(Player&) = nullptr) {
    std::string trace;
    PlayerGlobals globals;
    globals.traceSinkContext = &trace;
    globals.traceSink = [](void* to, const char* text) { *static_cast<std::string*>(to) += text; };
    Player player(&globals);
    if (prepare) prepare(player);
    play(player, "#movie 8\n" + script);
    return trace;
}

TEST(NativeSide, AClipThatMayNotBeUsedLeadsToItsParent) {
    auto closeClips = [](Player& player) {
        // The clip's own "close = 1" calls this, so the clip moves to another site's context while
        // its script is running. What follows can still reach _parent, but _name reads as
        // undefined.
        player.ork1->onClipVariable = [](Ork1Object& clip, Ork1Atom, Ork1Atom) {
            Player& player = clip.player();
            const auto movieOf = [&](const char* site) {
                Url url;
                url.set(site);
                return player.securityManager->contextForMovie(url, 8, false,
                                                               SecurityManager::kNetworkSandbox);
            };
            player.rights.asker = movieOf("http://own.test/");
            clip.securityContext = movieOf("http://other.test/");
            player.ork1->domainsDiffer = true;
        };
    };
    EXPECT_EQ(
        traceOf("#clip closed\nclose = 1;\ntrace(_parent);\ntrace(_name);\n#end\n#place closed closed 1\n",
                closeClips),
        "_level0\nundefined\n");
}

// An object that is its own prototype makes every search along the chain endless, whether it
// reads, stores, tests or lists. The last two scripts recurse instead, the second through valueOf,
// which multiplies p again. The scripts must end there, so the last trace never comes.
TEST(NativeSide, EndlessChainsAndCallsEndTheScripts) {
    for (const char* script :
         {"o.missing;", "o.stored = 1;", "o instanceof Array;", "for (var k in o) {}",
          "function f() { f(); } f();", "p.valueOf = function() { return p * 1; }; p * 1;"}) {
        const std::string source = "var o = {}, p = {}; trace(\"before\"); o.__proto__ = o;\n";
        EXPECT_EQ(traceOf(source + script + "\ntrace(\"never\");\n"), "before\n") << script;
    }
}

TEST(NativeSide, EveryEndlessLoopMeetsTheTimeLimit) {
    // Offsets count from behind the action, and each action here takes five bytes: -5 leads a jump
    // to itself, and -10 leads back to the push. The last two loops run inside a native sort, the
    // final one without any script function to call.
    for (const char* script : {"%Jump(; -5);", "while (1 < 2) {}", "%Push(; true); %If(; -10);",
                               "for (;;) with (this) { continue; }", "for (;;) try { throw 1; } catch (e) {}",
                               "function f() {} for (;;) f();", "[1, 2].sort(function() { for (;;) {} });",
                               "var a = []; a.length = 100000; a.sort(isNaN);"}) {
        const std::string source = std::string("trace(\"before\");\n") + script + "\ntrace(\"never\");\n";
        // With a limit of -1, no time at all is already too much, so the first look at the clock
        // ends the script.
        EXPECT_EQ(traceOf(source, [](Player& player) { player.scriptRun.scriptTimeout = -1; }), "before\n")
            << script;
    }
}

TEST(NativeSide, TheTimeLimitBeginsAndHoldsForANativeThatThePlayerCalls) {
    PlayerGlobals globals;
    Player player(&globals);
    // The clock moves by one whenever a clip variable is set, so each call of slow() takes time by
    // setting tick.
    player.ork1->onClipVariable = [](Ork1Object&, Ork1Atom, Ork1Atom) { host::step(1); };
    const odc::Bytes movie =
        odc::buildMovie("#movie 8\nvar list = []; list.length = 70000; function slow() { tick = 1; }").bytes;
    player.rootMovie->pushData(movie.data(), uint32_t(movie.size()));
    player.rootMovie->loadComplete(true);
    Ork1Atom list, slow;
    ASSERT_TRUE(player.ork1->getMemberByName(player.rootMovie->scriptObject, "list", &list));
    ASSERT_TRUE(player.ork1->getMemberByName(player.rootMovie->scriptObject, "slow", &slow));

    // This time passes while no script runs. The join must not be charged for it: its limit begins
    // with its own call. The sort then uses up its limit through the calls of slow().
    host::step(20000);
    player.ork1->callMethod(list.object(), "join");
    EXPECT_FALSE(player.scriptRun.abortScripts);
    player.ork1->callMethod(list.object(), "sort", &slow, 1);
    EXPECT_TRUE(player.scriptRun.abortScripts);
}

TEST(NativeSide, LoopsOverNativeWorkMeetTheTimeLimitSoon) {
    const std::string trace = traceOf("for (;;) trace([2, 1].sort().length);\n",
                                      [](Player& player) { player.scriptRun.scriptTimeout = -1; });
    EXPECT_GT(trace.size(), 0u);
    // Each round traces "2" and a line end, two bytes, so fewer than 100 rounds may pass. Native
    // work must therefore count toward the next look at the clock, not only the actions around it.
    EXPECT_LT(trace.size(), 200u);
}

TEST(NativeSide, ASearchForALongTextMeetsTheTimeLimitSoon) {
    for (const char* method : {"indexOf", "lastIndexOf", "split"}) {
        PlayerGlobals globals;
        Player player(&globals);
        Ork1Machine& machine = *player.ork1;
        // Doubling gives a 65536 characters. The text has 65636 and the wanted string 65537, so it
        // fits at 100 places, and at each one 65536 characters match before the "b" fails: over
        // 6.5 million comparisons in one call. The text is a String object so that methods can be
        // called on it from here.
        const odc::Bytes movie = odc::buildMovie(R"(#movie 8
            var a = "a";
            while (a.length < 65536) a += a;
            var text = new String(a + a.substr(0, 100)), wanted = a + "b";)")
                                     .bytes;
        player.rootMovie->pushData(movie.data(), uint32_t(movie.size()));
        player.rootMovie->loadComplete(true);
        Ork1Atom text, wanted;
        ASSERT_TRUE(machine.getMemberByName(player.rootMovie->scriptObject, "text", &text));
        ASSERT_TRUE(machine.getMemberByName(player.rootMovie->scriptObject, "wanted", &wanted));
        // Set only now, so that the script which builds the texts is not cut short.
        player.scriptRun.scriptTimeout = -1;
        machine.callMethod(text.object(), method, &wanted, 1);
        EXPECT_TRUE(player.scriptRun.abortScripts) << method;
    }
}

TEST(NativeSide, ReadsGeometryFromAnyObject) {
    PlayerGlobals globals;
    Player player(&globals);
    Ork1Machine& machine = *player.ork1;
    auto object = [&](std::initializer_list<std::pair<const char*, double>> members) {
        Ork1Object* made = machine.newObject();
        for (const auto& [name, value] : members) made->setNumberMemberByName(name, value);
        return Ork1Atom::rawObject(made);
    };

    Rect rect;
    EXPECT_TRUE(readRectangleObject(
        machine, object({{"x", 1.9}, {"y", -1.9}, {"width", 10.5}, {"height", 0}}), &rect));
    // Fractions are cut toward zero, and x before the width is added: 1 + 10 = 11, where 1.9 +
    // 10.5 would have given 12. The order is left, right, top, bottom.
    EXPECT_EQ(rect, (Rect{1, 11, -1, -1}));

    Matrix matrix;
    // Without ty the result is false, yet the members that are there have been read. Offsets are
    // stored in twentieths of a pixel: 1.55 * 20 = 31.
    EXPECT_FALSE(
        readMatrixObject(machine, object({{"a", 2}, {"b", 0}, {"c", 0.5}, {"d", 1}, {"tx", 1.55}}), &matrix));
    EXPECT_EQ(matrix.getA(), 2);
    EXPECT_EQ(matrix.getC(), 0.5);
    EXPECT_EQ(matrix.tx, 31);

    Point point;
    const Ork1Atom texts = object({{"y", 3.7}});
    texts.object()->setStringMemberByName("x", "far");
    // A member that is no number does not make the read fail: "far" becomes INT32_MIN. Only a
    // value that is no object at all, like the 3 below, is refused here.
    EXPECT_TRUE(readPointObject(machine, texts, &point));
    EXPECT_EQ(point, (Point{INT32_MIN, 3}));
    EXPECT_FALSE(readPointObject(machine, Ork1Atom::smallInteger(3), &point));
}

}  // namespace
