#include <gtest/gtest.h>

#include <cstdlib>
#include <functional>
#include <random>
#include <thread>

#include "debug/session/debugger_session.h"
#include "foundation/player_globals.h"
#include "odc/odc.h"
#include "platform/headless/headless.h"
#include "platform/shell/file_system.h"
#include "player/core/player.h"
#include "player/movie/movie_thread.h"
#include "tests/debug/session/test_debugger.h"
#include "vm1/ork1_machine.h"

namespace {

using Message = TestDebugger::Message;

ByteWriter bodyOf(std::initializer_list<uint32_t> words, std::initializer_list<const char*> texts = {}) {
    ByteWriter body;
    for (uint32_t word : words) body.writeU32(word);
    for (const char* text : texts) body.writeCString(text);
    return body;
}

// A player with a movie that allows debugging, and the debugger. Whenever a script waits, `onWait` gets what
// the debugger has been sent, and lets it answer.
class DebuggedPlayer : public Player {
  public:
    using Player::Player;

    void show(const std::string& script, const std::string& head = "#tag 64 00 00 \"secret\" 00\n") {
        odc::Bytes information;
        const odc::Movie movie =
            odc::buildDebugMovie("#movie 8 100x100 20\n" + head + script, &information, ".", "script.od2");
        MovieThread* root = openLevel(0);
        root->setTotalBytes(int32_t(movie.bytes.size()));
        root->pushData(movie.bytes.data(), uint32_t(movie.bytes.size()));
        root->loadComplete(true);
        if (debuggerSession) debuggerSession->takeDebugFile(*root, information);
    }
    void handleEvents() override {
        if (onWait) onWait(peer->take());
    }

    TestDebugger* peer = nullptr;
    std::function<void(std::vector<Message> messages)> onWait;
};

class DebuggerTest : public testing::Test {
  protected:
    DebuggerTest() {
        installOrk1();
        globals.init(files);
        globals.traceSinkContext = &trace;
        globals.traceSink = [](void* to, const char* text) { *static_cast<std::string*>(to) += text; };
        player = std::make_unique<DebuggedPlayer>(&globals);
        player->peer = &peer;
    }
    ~DebuggerTest() override { host::useRealClock(false); }

    void play(int frames = 1) {
        for (; frames > 0; --frames) {
            host::step(1000);
            player->playFrame();
        }
    }

    // Plays the script with a breakpoint in that line (0: none). At each stop `act` answers with commands.
    // The result is the lines in which the script has stopped.
    std::string stops(const std::string& script, uint32_t breakpoint, std::function<void(int stop)> act) {
        std::string lines;
        int count = 0;
        bool started = false;
        player->onWait = [&](const std::vector<Message>& messages) {
            if (!std::exchange(started, true)) {
                if (breakpoint) peer.send(Command::kSetBreakpoint, bodyOf({0, breakpoint << 16 | 1}));
                peer.send(Command::kContinue);
            }
            for (const Message& message : messages) {
                if (message.kind != Notice::kStop) continue;
                lines += std::to_string(message.word(0) >> 16) + " ";
                act(count++);
            }
        };
        player->show(script);
        play();
        return lines;
    }

    PlatformFileSystem files;
    PlayerGlobals globals;
    std::string trace;
    TestDebugger peer;
    std::unique_ptr<DebuggedPlayer> player;
};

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
    const struct {
        uint32_t breakpoint;
        std::vector<Command> commands;
        const char* lines;
    } kCases[] = {
        {11, {kStepOver, kStepOver, kContinue}, "11 12 13 "},
        {11, {kStepInto, kStepInto, kStepOut, kStepOver, kStepOver, kContinue}, "11 8 4 9 12 13 "},
        {4, {kStepOver, kStepOver, kContinue, kContinue}, "4 5 9 4 "},  // over the end of a function
        {11, {kStepOver, kStepInto, kExit}, "11 12 8 "},
    };
    for (const auto& c : kCases) {
        SCOPED_TRACE(c.lines);
        player = std::make_unique<DebuggedPlayer>(&globals);
        player->peer = &peer;
        peer.vanish();
        trace.clear();
        const auto lines =
            stops(kCalls, c.breakpoint, [&](int stop) { peer.send(c.commands.at(size_t(stop))); });
        EXPECT_EQ(lines, c.lines);
        EXPECT_EQ(trace, "7\n");
    }
}

TEST_F(DebuggerTest, AnEndlessLoopCanBePausedAndLeft) {
    host::useRealClock(true);
    std::thread pause;
    const std::string lines =
        stops("var go = true;\ntrace(1);\nwhile (go) {}\ntrace(2);\n", 4, [&](int stop) {
            if (stop == 0) {
                peer.send(Command::kClearBreakpoints);
                peer.send(Command::kContinue);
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

// "NAME=VALUE" for each member with a number or a text.
std::string valuesIn(const Message& dump, size_t at) {
    std::string found;
    while (at + 4 < dump.body.size()) {
        const std::string name = dump.text(at + 4);
        at += 4 + name.size() + 1;
        const uint32_t type = dump.word(at) & 0xFFFF;
        at += 6;
        if (type == 0 || type == 2) {
            const std::string value = dump.text(at);
            found += name + "=" + value + " ";
            at += value.size() + 1;
        } else if (type == 1) {
            ++at;
        } else if (type == 3 || type == 4) {
            at += int32_t(dump.word(at)) == -1 ? 4 : 12 + dump.text(at + 12).size() + 1;
        }
    }
    return found;
}

TEST_F(DebuggerTest, ShowsAndChangesVariables) {
    host::useRealClock(true);  // for the getter that does not end
    std::vector<Message> seen;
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
    for (const Message& message : peer.take()) {
        if (message.kind == Notice::kLocals) {
            EXPECT_EQ(valuesIn(message, 8), "local=4 $arguments=1 a=40 ");
        } else if (message.kind == Notice::kMembers) {
            EXPECT_EQ(valuesIn(message, 0), "x=5 text=five twice=10 ");
        } else {
            continue;
        }
        seen.push_back(message);
    }
    EXPECT_EQ(seen.size(), 2u);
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
                      ByteWriter watch = bodyOf({toWord(o.object())}, {"x"});
                      watch.writeU16(2);
                      watch.writeU16(0);
                      peer.send(Command::kWatchLong, watch);
                  }
                  peer.send(Command::kContinue);
              });
    EXPECT_EQ(lines, "4 6 7 ");
    EXPECT_EQ(trace, "start\nstored\nend\n");
}

TEST_F(DebuggerTest, ThePlayerStandsStillAndNothingElse) {
    Player other(&globals);
    bool hasWaited = false;
    player->onWait = [&](const std::vector<Message>&) {
        if (!std::exchange(hasWaited, true)) return peer.send(Command::kContinue);
        if (!player->worker.waits() || trace != "before\n") return;
        EXPECT_TRUE(player->isHeld());
        EXPECT_FALSE(other.isHeld());
        const Ork1Atom arguments[] = {player->ork1->text("a")};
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
             for (uint8_t byte : {0, 0, 0, 0, 13, 0, 0, 0}) {
                 peer.sendBytes({&byte, 1});
                 player->debuggerSession->drain();
             }
         }},
        {"the older form",
         [&] {
             const char kTag[] = "<exit/>";
             peer.sendBytes({reinterpret_cast<const uint8_t*>(kTag), sizeof kTag});
         }},
    };
    for (const auto& c : kCases) {
        SCOPED_TRACE(c.what);
        player = std::make_unique<DebuggedPlayer>(&globals);
        player->peer = &peer;
        peer.vanish();
        trace.clear();
        EXPECT_EQ(stops("trace(1);\ntrace(2);\n", 4, [&](int) { c.act(); }), "4 ");
        EXPECT_FALSE(player->debuggerSession->isAttached());
        EXPECT_EQ(trace, "1\n2\n");
        play(2);
    }
}

// Any command with any body, damaged debug information between them.
TEST_F(DebuggerTest, NoMessageHarmsThePlayer) {
    std::mt19937 random(7);
    auto upTo = [&random](uint32_t most) { return uint32_t(random() % (most + 1)); };
    const char* const kTexts[] = {"",  "o", "x", "a", "number", "string", "true", "verbose", "break_on_fault",
                                  "on"};
    const int rounds = std::getenv("DEBUGGER_ROUNDS") ? std::atoi(std::getenv("DEBUGGER_ROUNDS")) : 2000;
    stops("var o = {x: 1}; function f(a) {\ntrace(a);\n}\nf(1);\n", 4, [&](int stop) {
        for (int i = 0; stop == 0 && i < rounds; ++i) {
            ByteWriter body;
            for (uint32_t left = upTo(4); left; --left) {
                const uint32_t object = toWord(player->rootMovie->scriptObject.get());
                const uint32_t kWords[] = {0,      1,          2,          upTo(30),
                                           object, object + 4, 0xFFFFFFFE, uint32_t(random())};
                upTo(1) ? body.writeU32(kWords[upTo(7)]) : body.writeCString(kTexts[upTo(9)]);
            }
            if (!upTo(3)) body.truncate(upTo(uint32_t(body.size())));
            const auto command = Command(upTo(60));
            if (command == Command::kExit || command == Command::kContinue ||
                command == Command::kStepContinue ||
                (command >= Command::kStepOver && command <= Command::kStepOut))
                continue;
            peer.send(command, body);
            player->debuggerSession->drain();
            peer.take();
            std::vector<uint8_t> file = {'V', 'M', 'D', 8};
            for (uint32_t left = upTo(60); left; --left) file.push_back(uint8_t(upTo(3) ? 0 : upTo(6)));
            if (!upTo(9)) player->debuggerSession->takeDebugFile(*player->rootMovie, file);
        }
        peer.send(Command::kClearBreakpoints);
        peer.send(Command::kContinue);
    });
    EXPECT_TRUE(player->debuggerSession->isAttached());
}

TEST_F(DebuggerTest, TheWindowClosesWhileAScriptWaits) {
    stops("trace(1);\ntrace(2);\n", 4, [&](int) { player->worker.endWait(); });
    EXPECT_EQ(trace, "1\n");
}

}  // namespace
