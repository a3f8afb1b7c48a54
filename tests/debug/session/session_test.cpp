/*
 * Plays small scripts against a debugger on a socket in the same process and checks what the
 * player sends, runs and traces. Most tests give `stops` a script, a breakpoint line and a
 * callback; it answers the start of the movie itself and calls back at the later stops. A callback
 * that wants the script to go on must send a command that lets it go. Replies to what it sent last
 * are read with `peer.take()` once the script is through. Lines of a script count from 3, since a
 * movie line and a tag line come before it.
 */
#include <gtest/gtest.h>

#include <cstdlib>
#include <random>
#include <thread>

#include "debug/profiler/profiler_output.h"
#include "player/core/messages.h"
#include "tests/debug/profiler/profile_reader.h"
#include "tests/debug/session/debugger_fixture.h"
#include "vm1/ork1_machine.h"

namespace {

constexpr const char* kCalls = R"(function inner(n) {
    var twice = n * 2;
    return twice;
}
function outer(n) {
    var sum = inner(n) + 1;
    return sum;
}
var a = outer(1);
var b = outer(a);
trace(b);
)";  // its first line is the third

TEST_F(DebuggerTest, StepsLeadOverIntoAndOutOfFunctions) {
    using enum Command;
    const Steps kCases[] = {
        {11, {kStepOver, kStepOver, kContinue}, "11 12 13 "},
        {11, {kStepInto, kStepInto, kStepOut, kStepOver, kStepOver, kContinue}, "11 8 4 9 12 13 "},
        {4, {kStepOver, kStepOver, kContinue, kContinue}, "4 5 9 4 "},  // over the end of a function
        {11, {kStepOver, kStepInto, kExit}, "11 12 8 "},
    };
    expectSteps(kCalls, kCases);
}

TEST_F(DebuggerTest, AListenerOfAnotherUserIsNoDebugger) {
    constexpr uid_t kNobody = 65534;
    if (getuid() != 0) GTEST_SKIP() << "Only root can act as another user.";
    // Listening at another port changes the global one, and the fixture's own debugger can be
    // found again only under the old number.
    const int port = debugger::port;
    // A socket belongs to the effective user that creates it, so the user is changed just around
    // the listening. Root comes back before the movie is shown, and the player then differs from
    // the owner of the listener.
    ASSERT_EQ(seteuid(kNobody), 0);
    const int listener = listenAtFreePort(debugger::port);
    ASSERT_EQ(seteuid(0), 0);
    player->show("trace(1);");
    play();
    EXPECT_FALSE(player->debuggerSession->isAttached());
    EXPECT_EQ(trace, "1\n");
    close(listener);
    debugger::port = port;
    player->askedHost = "localhost";
    // The same player connects once the port leads to a debugger of its own user, which shows that
    // the refusal came from the owner and not from the player's state.
    EXPECT_TRUE(player->debuggerSession->connect(true));
}

TEST_F(DebuggerTest, AnEndlessLoopCanBePausedAndLeft) {
    // The pause comes after 50 real milliseconds, while the script is in its loop and no test code
    // steps the clock.
    host::useRealClock(true);
    std::thread pause;
    const std::string lines =
        stops("var go = true;\ntrace(1);\nwhile (go) {}\ntrace(2);\n", 4, [&](int stop) {
            if (stop == 0) {
                peer.send(Command::kClearBreakpoints);
                peer.send(Command::kContinue);
                // The player's thread goes back into the script when this callback returns and
                // does not leave the loop by itself, so the pause has to come from another thread.
                pause = std::thread([this] {
                    usleep(50000);
                    peer.send(Command::kPause);
                });
            } else {
                pause.join();
                peer.send(Command::kSetVariable, bodyOf({0}, {"go", "boolean", "false"}));
                peer.send(Command::kContinue);
            }
        });
    EXPECT_EQ(lines, "4 5 ");
    EXPECT_EQ(trace, "1\n2\n");
}

TEST_F(DebuggerTest, ShowsAndChangesVariables) {
    host::useRealClock(true);  // for the getter that does not end
    std::vector<PeerMessage> seen;
    stops(R"(var o = {x: 5, text: "five"};
o.addProperty("twice", function() { return this.x * 2; }, null);
o.addProperty("slow", function() { while (true) {} }, null);
function f(a) {
    var local = a + 1;
    trace(a + " " + local + " " + o.x);
}
f(3);
)",
          7, [&](int stop) {
              if (stop == 0) return peer.send(Command::kStepOver);
              peer.send(Command::kSetVariable, bodyOf({0}, {"a", "number", "40"}));
              peer.send(Command::kDumpFrame, bodyOf({0}));
              peer.send(Command::kDumpDeep, bodyOf({0}, {"o"}));
              peer.send(Command::kContinue);
          });
    EXPECT_EQ(trace, "40 4 5\n");
    for (const PeerMessage& message : peer.take()) {
        if (message.kind == Notice::kLocals) {
            // The names start behind two leading words here, but at once in a dump of members.
            EXPECT_EQ(valuesIn(message, 8), "local=4 $arguments=1 a=40 ");
        } else if (message.kind == Notice::kMembers) {
            // `twice` is computed for the dump, 5 * 2. `slow` never returns, so it has no value in
            // the list, and it must not keep the dump from being sent.
            EXPECT_EQ(valuesIn(message, 0), "x=5 text=five twice=10 ");
        } else {
            continue;
        }
        seen.push_back(message);
    }
    // Without this the test would pass if neither dump came, as the loop would then check nothing.
    EXPECT_EQ(seen.size(), 2u);
}

TEST_F(DebuggerTest, NamesTheClassOfEachObject) {
    std::string classes;
    stops(R"(function Ball() {}
function Red() {}
%Extends(Red, Ball);
_global.geom = {Circle: function() {}};
var o = {ball: new Ball(), red: new Red(), circle: new _global.geom.Circle(), plain: {}, list: [1], f: Ball,
         clip: _root, bitmap: new zindo.display.BitmapData(1, 1), blur: new zindo.filters.BlurFilter(),
         color: new zindo.geom.ColorTransform(), corner: new zindo.geom.Point()};
trace(1);
)",
          10, [&](int) {
              // `ask` lets the player answer while the script is still stopped, so the dump is
              // complete before the next command lets it go.
              classes = valuesIn(ask(Command::kDump, bodyOf({0}, {"o"})), 0, true);
              peer.send(Command::kContinue);
          });
    // A class is found by its path from `_global`, as in "geom.Circle", and an instance of a
    // derived class has the name of its own class, "Red". Of the built-in classes here, only
    // `Point` comes with its package.
    EXPECT_EQ(
        classes,
        "o:Object constructor:Function __proto__:Object ball:Ball red:Red circle:geom.Circle plain:Object "
        "list:Array f:Function clip:MovieClip "
        "bitmap:BitmapData blur:BlurFilter color:ColorTransform corner:zindo.geom.Point ");
}

TEST_F(DebuggerTest, StopsAtFaultsAndWatchedValuesWhenAsked) {
    const std::string lines =
        stops(R"(var o = {x: 1};
trace("start");
o.x = 2;
trace("stored");
try { throw "x"; } catch (e) {}
trace("end");
)",
              4, [&](int stop) {
                  if (stop == 0) {
                      peer.send(Command::kSetOption, bodyOf({}, {"break_on_fault", "ON"}));
                      Ork1Atom o;
                      player->ork1->getMemberByName(player->rootMovie->scriptObject, "o", &o);
                      ByteWriter watch;
                      // Only the low 16 bits of the object's word are sent, so the player has to
                      // find the object by these.
                      watch.writeU16(uint16_t(toWord(o.object())));  // as old debuggers have it
                      watch.writeCString("x");
                      watch.writeU16(2);
                      watch.writeU16(0);
                      peer.send(Command::kWatch, watch);
                  }
                  peer.send(Command::kContinue);
              });
    EXPECT_EQ(lines, "4 6 7 ");
    EXPECT_EQ(trace, "start\nstored\nend\n");
}

TEST_F(DebuggerTest, ThePlayerStandsStillAndNothingElse) {
    Player other(&globals);
    bool hasWaited = false;
    player->onWait = [&](const std::vector<PeerMessage>&) {
        // The first wait is the start of the movie and is just continued.
        if (!std::exchange(hasWaited, true)) return peer.send(Command::kContinue);
        // Waits can come at other moments too. Only the one inside `%DebuggerBreak` has "before"
        // as the whole trace, and after the continue it has grown, so the checks run at that stop.
        if (!player->worker.waits() || trace != "before\n") return;
        EXPECT_TRUE(player->isHeld());
        EXPECT_FALSE(other.isHeld());
        const Ork1Atom arguments[] = {player->ork1->text("a")};
        // A call into a held player gives undefined at once and is kept for later: "handler a" is
        // traced after "after", not at the stop.
        EXPECT_TRUE(
            player->ork1->callMethod(player->rootMovie->scriptObject, "handler", arguments, 1).isUndefined());
        peer.send(Command::kContinue);
    };
    player->show(
        "function handler(x) { trace(\"handler \" + x); }\ntrace(\"before\");\n%DebuggerBreak();\n"
        "trace(\"after\");\n#frame\ntrace(\"next frame\");\n");
    play(3);
    EXPECT_EQ(trace, "before\nafter\nhandler a\n");  // the debugger has not asked for another frame
    peer.send(Command::kNextFrame);
    play(1);
    EXPECT_EQ(trace, "before\nafter\nhandler a\nnext frame\n");
}

TEST_F(DebuggerTest, TheMoviePlaysOnWhateverThePeerDoes) {
    const struct {
        const char* what;
        std::function<void()> act;
    } kCases[] = {
        {"it vanishes", [&] { peer.vanish(); }},
        {"it is no debugger", [&] { peer.sendBytes(std::vector<uint8_t>(100, 0xFF)); }},
        {"single bytes",
         [&] {
             // Together these are one header, a body length of 0 and the command 13, with a
             // `drain` after each byte. The session has to keep a partial header between the
             // calls.
             for (uint8_t byte : {0, 0, 0, 0, 13, 0, 0, 0}) {
                 peer.sendBytes({&byte, 1});
                 player->debuggerSession->drain();
             }
         }},
        {"the older form",
         [&] {
             const char kTag[] = "<exit/>";
             // The size includes the closing zero byte, which is sent as well.
             peer.sendBytes({reinterpret_cast<const uint8_t*>(kTag), sizeof kTag});
         }},
    };
    for (const auto& c : kCases) {
        SCOPED_TRACE(c.what);
        anew();
        EXPECT_EQ(stops("trace(1);\ntrace(2);\n", 4, [&](int) { c.act(); }), "4 ");
        EXPECT_FALSE(player->debuggerSession->isAttached());
        EXPECT_EQ(trace, "1\n2\n");
        // Further frames must play without a debugger too.
        play(2);
    }
}

// Any command with any body, damaged debug information between them.
TEST_F(DebuggerTest, NoMessageHarmsThePlayer) {
    // The fixed seed repeats the same choices in each run; only the object's address can differ.
    std::mt19937 random(7);
    // The bound is included, so `upTo(7)` reaches all eight words and `upTo(9)` all ten texts.
    auto upTo = [&random](uint32_t most) { return uint32_t(random() % (most + 1)); };
    const char* const kTexts[] = {"",  "o", "x", "a", "number", "string", "true", "verbose", "break_on_fault",
                                  "on"};
    const int rounds = std::getenv("DEBUGGER_ROUNDS") ? std::atoi(std::getenv("DEBUGGER_ROUNDS")) : 2000;
    stops("var o = {x: 1}; function f(a) {\ntrace(a);\n}\nf(1);\n", 4, [&](int stop) {
        for (int i = 0; stop == 0 && i < rounds; ++i) {
            ByteWriter body;
            for (uint32_t left = upTo(4); left; --left) {
                // The word of a live object, and one 4 beyond it, get past a plain test for zero
                // and reach the lookup of objects.
                const uint32_t object = toWord(player->rootMovie->scriptObject.get());
                const uint32_t kWords[] = {0,      1,          2,          upTo(30),
                                           object, object + 4, 0xFFFFFFFE, uint32_t(random())};
                upTo(1) ? body.writeU32(kWords[upTo(7)]) : body.writeCString(kTexts[upTo(9)]);
            }
            // One body in four is cut, perhaps in the middle of a word or text.
            if (!upTo(3)) body.truncate(upTo(uint32_t(body.size())));
            const auto command = Command(upTo(60));
            // These would let the script go on and end the stop, while the rounds are all meant
            // for this first one.
            if (command == Command::kExit || command == Command::kContinue ||
                command == Command::kStepContinue ||
                (command >= Command::kStepOver && command <= Command::kStepOut))
                continue;
            peer.send(command, body);
            player->debuggerSession->drain();
            peer.take();
            std::vector<uint8_t> file = {'V', 'M', 'D', 8};
            // Three bytes in four are 0 and the others at most 6, so that lengths and counts read
            // from them tend to be small.
            for (uint32_t left = upTo(60); left; --left) file.push_back(uint8_t(upTo(3) ? 0 : upTo(6)));
            if (!upTo(9)) player->debuggerSession->takeDebugFile(*player->rootMovie, file);
        }
        // The random commands may have set breakpoints of their own, which could stop the script
        // again.
        peer.send(Command::kClearBreakpoints);
        peer.send(Command::kContinue);
    });
    EXPECT_TRUE(player->debuggerSession->isAttached());
}

TEST_F(DebuggerTest, AProfileGoesToTheDebuggerWhole) {
    std::string stream;
    // Sends a command with the argument 1, plays a frame and returns the first word of the reply,
    // or "none".
    auto answerTo = [&](Command command, Notice reply) {  // and gathers the profile
        peer.send(command, bodyOf({1}));
        play();
        std::string answer = "none";
        for (const PeerMessage& message : peer.take()) {
            if (message.kind == reply) answer = std::to_string(message.word(0));
            if (message.kind != Notice::kProfile) continue;
            // A piece of the profile starts with its own length, which does not count these 4
            // bytes. They are dropped when the pieces are joined.
            EXPECT_EQ(message.word(0), message.body.size() - 4);
            stream += message.body.substr(4);
        }
        return answer;
    };
    stops("trace(1);\n", 0, [](int) {});
    // `stops` has left a handler that refers to its finished call, so it must be replaced before
    // the next frame.
    player->onWait = [this](const std::vector<PeerMessage>&) { peer.send(Command::kContinue); };
    for (int session = 0; session < 3; ++session) {  // after the second one the debugger is suddenly gone
        stream.clear();
        EXPECT_EQ(answerTo(Command::kProfile, Notice::kProfiling), "1");
        EXPECT_EQ(answerTo(Command::kFrameTimes, Notice::kFrameTimes), "1");
        EXPECT_EQ(answerTo(Command::kContentControl, Notice::kContentControl), "1");
        peer.send(Command::kNextFrame);
        play();
        // The second session is not ended, so its profile stays incomplete and is not read. The
        // third must start cleanly after it.
        if (session != 1) {
            peer.send(Command::kExitSeen);  // what it has been sent is read after the end
            player->debuggerSession->end();
        }
        for (const PeerMessage& message : peer.take()) {
            if (message.kind == Notice::kProfile) stream += message.body.substr(4);
        }
        if (session != 1) {
            const ProfileReader reader(stream);
            // Who controls the details outlives the session.
            const std::string header = session ? "header, scripts control\n" : "header\n";
            EXPECT_TRUE(reader.text().starts_with(header + "movie  VMZ\nframe\n")) << reader.text();
        }
        peer.vanish();
        play();
        // The profiler must stop by itself when its reader is gone.
        EXPECT_FALSE(player->profilerOutput->isEnabled());
        // The answer is used up by one question, so it is set for each new connection.
        player->askedHost = "localhost";
        ASSERT_TRUE(player->debuggerSession->connect(true));
        play();  // the player waits for the first command
    }
}

TEST_F(DebuggerTest, HearsEachLineOfThePolicyLogOnce) {
    stops("trace(1);\n", 0, [](int) {});
    peer.take();
    for (const bool isWritten : {false, true}) {
        // Without the log only the warning is heard, with it the note as well. Four calls thus
        // give three lines, and a warning that is also logged does not come twice.
        globals.config.policyFileLog = isWritten;
        player->logPolicyFile(Player::kInformation, Message::kPolicyFileCounts, "http://a/all.xml");
        player->logPolicyFile(Player::kWarning, Message::kPolicyNoContentType, "http://a/all.xml");
    }
    player->debuggerSession->drain();
    std::string heard;
    for (const PeerMessage& message : peer.take()) heard += message.text(0) + "\n";
    const std::string warning = "[2 62] The policy file http://a/all.xml has no content type.\n";
    EXPECT_EQ(heard, warning + "Note: The policy file http://a/all.xml counts.\n" + warning);
}

TEST_F(DebuggerTest, TheWindowClosesWhileAScriptWaits) {
    stops("trace(1);\ntrace(2);\n", 4, [&](int) { player->worker.endWait(); });
    EXPECT_EQ(trace, "1\n");
}

}  // namespace
