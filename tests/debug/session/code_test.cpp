// The scripts of the second machine under a debugger.
#include <gtest/gtest.h>

#include <cstdlib>
#include <random>
#include <regex>
#include <thread>

#include "player/core/script_run.h"
#include "tests/debug/profiler/profile_reader.h"
#include "tests/debug/session/debugger_fixture.h"

namespace {

// Bits for the last word of a kDump request. They can be joined: kWithMembers | kWithoutMethods
// sends 6.
constexpr uint32_t kByName = 1, kWithMembers = 2, kWithoutMethods = 4;

// Sets up the debugger fixture for these scripts and wraps the two requests that most tests here
// need. A test sends them while the script waits at a stop, and the script goes on when the test
// sends a command such as kContinue.
class CodeDebuggerTest : public DebuggerTest {
  protected:
    // While the base class is being built, a virtual call cannot reach the override below, so it
    // is run here by name.
    CodeDebuggerTest() { CodeDebuggerTest::anew(); }

    // Also called in the middle of a test to start over with a new player. The form must then be
    // set again, since it belongs to the player.
    void anew() override {
        DebuggerTest::anew();
        player->form = "#movie 9 100x100 20\n#debug\n";
    }

    // Type and value travel as text, and the player converts them to what the variable holds. With
    // object 0 the name is that of a variable in the function where the script waits.
    void set(uint32_t object, const char* name, const char* type, const char* value) {
        ask(Command::kSetVariable, bodyOf({object}, {name, type, value}));
    }
    // The order in the body is fixed: object, name, flags. Object 0 again means the names in reach
    // at the stop, and an id from an earlier answer means that object.
    PeerMessage dump(uint32_t object, const char* name, uint32_t flags) {
        ByteWriter body = bodyOf({object}, {name});
        body.writeU32(flags);
        return ask(Command::kDump, body);
    }

    // Needs a stop where self is a Point with x still 5, and leaves x at 7. The change has to come
    // last, because twice is expected to be 10.
    void showAndChangePoint() {
        const PeerMessage point = dump(0, "self", kWithMembers | kWithoutMethods);
        // The id lies behind 4 bytes, the name with its terminating zero, which sizeof counts too,
        // and 6 bytes more: for self at 4 + 5 + 6 = 15.
        const uint32_t id = point.word(4 + sizeof "self" + 6);
        EXPECT_NE(valuesIn(point, 0).find("x=5 "), std::string::npos) << valuesIn(point, 0);
        // Put on the prototype and made not enumerable by the script, and listed all the same.
        EXPECT_NE(valuesIn(point, 0).find("hidden=9 "), std::string::npos) << valuesIn(point, 0);
        EXPECT_EQ(valuesIn(dump(id, "twice", kByName), 0), "twice=10 ");
        // The class calls it secret and makes it private: neither the case of the name nor the
        // access rule keeps it from being read.
        EXPECT_EQ(valuesIn(dump(id, "SECRET", kByName), 0), "SECRET=s ");
        // After twice the time it is another error: a busy machine needs some room between the two.
        const PeerMessage limit = ask(Command::kSetOption, bodyOf({}, {"getter_timeout", "1000"}));
        EXPECT_EQ(limit.text(sizeof "getter_timeout"), "1000");
        // This getter loops forever, so an answer comes back only because the limit ends it, and
        // the error takes the place of the value.
        const std::string slow = valuesIn(dump(id, "slow", kByName), 0);
        EXPECT_TRUE(slow.starts_with("slow=ScriptTimeoutError: Error #1502")) << slow;
        EXPECT_EQ(dump(id + 8, "x", kByName).word(4 + sizeof "x") & 0xFFFF, 6u);  // nobody has sent that one
        set(id, "x", "string", "7");
    }
};

constexpr const char* kCalls = R"(function inner(n:int):int {
    var twice:int = n * 2;
    return twice;
}
function outer(n:int):int {
    var sum:int = inner(n) + 1;
    return sum;
}
var a:int = outer(1);
var b:int = outer(a);
trace(b);
)";  // its first line is the fourth

TEST_F(CodeDebuggerTest, StepsLeadOverIntoAndOutOfFunctions) {
    using enum Command;
    // Each case has the line of the breakpoint, one command for each stop and the lines of those
    // stops, so the last command must let the script run on or end. In the first, two steps lead
    // from 12 to 13 and 14, and kContinue finishes.
    const Steps kCases[] = {
        {12, {kStepOver, kStepOver, kContinue}, "12 13 14 "},
        // Into both functions, out of the inner one into the middle of a line, and over the end of the outer.
        {12,
         {kStepInto, kStepInto, kStepInto, kStepInto, kStepOut, kStepOver, kStepOver, kStepOver, kContinue},
         "12 8 9 4 5 9 10 12 13 "},
        {5, {kStepOver, kStepOver, kContinue, kContinue}, "5 6 9 5 "},
        {12, {kStepOver, kStepInto, kExit}, "12 13 8 "},
        {9, {kStepOver, kContinue, kContinue}, "9 10 9 "},  // over a call
    };
    expectSteps(kCalls, kCases);
}

TEST_F(CodeDebuggerTest, WhereTheMouseMovesBeforeItHasBegunTheMovieStillWaitsInItsFirstLine) {
    std::string lines;
    // Adds one word for each wait, so the exact text also proves that there was a single wait. A
    // wait without a stop notice would show as nowhere.
    player->onWait = [&](const std::vector<PeerMessage>& messages) {
        const auto stop = std::ranges::find(messages, Notice::kStop, &PeerMessage::kind);
        // The upper 16 bits of the first word are the line: 0x00040001 gives 4.
        lines += (stop == messages.end() ? "nowhere" : std::to_string(stop->word(0) >> 16)) + " ";
        peer.send(Command::kContinue);
    };
    player->show("trace(1);\n");
    player->debuggerSession->connect(false);
    player->mouseMove(5, 5);
    play();
    EXPECT_EQ(lines, "4 ");
    EXPECT_EQ(trace, "1\n");
}

TEST_F(CodeDebuggerTest, AProfileTellsOfCallsAndLines) {
    // With the sampler on, the profile would have no calls.
    globals.config.od3Sampling = false;
    const std::string lines = stops(kCalls, 12, [&](int) {
        peer.send(Command::kProfile, bodyOf({1}));
        peer.send(Command::kContinue);
    });
    EXPECT_EQ(lines, "12 ");
    // Drops what has come so far, so that the loop below sees just what ending the session sends.
    peer.take();
    peer.send(Command::kExitSeen);
    player->debuggerSession->end();
    std::string stream;
    for (const PeerMessage& message : peer.take()) {
        // The first 4 bytes of the message are not part of the stream. What remains is joined
        // before reading, so a chunk may be spread over several messages.
        if (message.kind == Notice::kProfile) stream += message.body.substr(4);
    }
    // The words keep lines and calls but leave out returns and files. The hex digits behind
    // MainTimeline are cut off, so that the expected text need not know them.
    const std::string text = std::regex_replace(ProfileReader(stream).text({"line", "ner", "outer"}),
                                                std::regex("(MainTimeline)_[0-9a-f]+"), "$1");
    EXPECT_TRUE(text.starts_with(
        "line 12\n> script_MainTimeline script_MainTimeline/outer\nline 8\nline 9\n"
        "> script_MainTimeline script_MainTimeline/inner\nline 4\nline 5\nline 6\nline 10\nline 13\n"))
        << text;
}

TEST_F(CodeDebuggerTest, AnEndlessLoopCanBePausedAndLeft) {
    host::useRealClock(true);
    std::thread pause;
    const std::string lines = stops(R"(var go:Boolean = true;
function wait():void {
    var turns:int = 0;
    while (go && turns >= 0) {}
    trace("left " + turns);
}
trace(1);
wait();
trace(2);
)",
                                    10, [&](int stop) {
                                        if (stop == 0) {
                                            peer.send(Command::kClearBreakpoints);
                                            peer.send(Command::kContinue);
                                            // The pause must come from another thread, because the
                                            // script does not run on before this callback has
                                            // returned.
                                            pause = std::thread([this] {
                                                usleep(200000);
                                                peer.send(Command::kPause);
                                            });
                                        } else {
                                            // Joined before anything else is sent, so that the two
                                            // threads do not use the peer at once, and because a
                                            // thread must not be destroyed while it is joinable.
                                            pause.join();
                                            // turns is an int, so -7.5 becomes -7. That fails the
                                            // test for turns >= 0, and the trace shows the number.
                                            const auto set = bodyOf({0}, {"turns", "number", "-7.5"});
                                            peer.send(Command::kSetVariable, set);
                                            peer.send(Command::kContinue);
                                        }
                                    });
    EXPECT_EQ(lines, "10 7 ");
    EXPECT_EQ(trace, "1\nleft -7\n2\n");
}

TEST_F(CodeDebuggerTest, TheUserCanLiftTheTimeLimit) {
    host::useRealClock(true);
    stops(
        "import zindo.utils.getTimer;\nvar end:int = getTimer() + 400;\nwhile (getTimer() < end) "
        "{}\ntrace(1);\n",
        5, [&](int) {
            // The loop lasts 400 and the limit is 100, so without the option below the script
            // would be ended before trace(1).
            player->scriptRun.scriptTimeout = 100;
            ask(Command::kSetOption, bodyOf({}, {"disable_script_stuck", "on"}));
            dump(0, "this", kWithMembers);  // after which the limit counts anew
            peer.send(Command::kContinue);
        });
    EXPECT_EQ(trace, "1\n");
}

TEST_F(CodeDebuggerTest, StopsScriptsThatTakeTooLong) {
    host::useRealClock(true);
    const std::string lines = stops(
        "trace(1);\ntry {\nwhile (true) {}\n} catch (e:Error) { trace(e.errorID); }\n", 5, [&](int stop) {
            if (stop == 0) {
                player->scriptRun.scriptTimeout = 1000;  // long enough to make the error on a busy machine
                ask(Command::kSetOption, bodyOf({}, {"break_on_fault", "on"}));
                dump(0, "this", kWithMembers);  // after which the limit counts anew
            }
            peer.send(Command::kContinue);
        });
    // Going on from the fault hands the error to the catch of the script, which traces its number
    // 1502, so the stop does not swallow it.
    EXPECT_EQ(lines, "5 6 ");
    EXPECT_EQ(trace, "1\n1502\n");
}

// Each register keeps the type that the code relies on.
TEST_F(CodeDebuggerTest, ShowsAndChangesVariables) {
    host::useRealClock(true);  // for the getter that does not end
    const std::string lines =
        stops(R"(class Point {
    public var x:int = 5;
    private var secret:String = "s";
    public function get twice():int { return x * 2; }
    public function get slow():int { while (true) {} return 0; }
}
function f(a:int, text:String, any:*, self:Point):void {
    var frame:Number = a + 1;
    trace(a, text, any, frame, self.x);
    trace(a / 2, text.length, any, frame, self.x);
}
Point.prototype.hidden = 9;
Point.prototype.setPropertyIsEnumerable("hidden", false);
f(3, "abc", null, new Point());
)",
              12, [&](int) {
                  const auto frame = ask(Command::kDumpFrame, bodyOf({0}));
                  EXPECT_EQ(valuesIn(frame, 8), "frame=0 frame=4 $arguments=4 a=3 text=abc $scopechain=0 ");
                  // There is no tenth frame, and the answer says so with all bits set.
                  EXPECT_EQ(ask(Command::kDumpFrame, bodyOf({9})).word(0), 0xFFFFFFFF);
                  showAndChangePoint();
                  set(0, "a", "number", "40.7");
                  set(0, "text", "null", "");
                  set(0, "text", "number", "12");
                  set(0, "any", "string", "thing");
                  set(0, "frame", "string", "undefined");
                  set(0, "self", "number", "1");  // which is no Point
                  // The changes above are made at one stop, so both traces behind it must see
                  // them. The two values that do not fit come last and must leave their variables
                  // as they were.
                  peer.send(Command::kContinue);
              });
    EXPECT_EQ(lines, "12 ");
    // a has become the int 40, whose half is 20, and text the string 12, whose length is 2. frame
    // is still 4, and self is still the Point, with the x that showAndChangePoint() has set.
    EXPECT_EQ(trace, "40 12 thing 4 7\n20 2 thing 4 7\n");
}

// An error that nobody catches is the debugger's to show; the others only when it wants them.
TEST_F(CodeDebuggerTest, StopsAtErrorsAndWatchedValues) {
    std::string thrown;
    const std::string lines = stops(R"(class Holder { public var x:int = 1; public var y:int = 1; }
function f(o:Holder):void {
    trace("start");
    o.y = 2;
    o.x = 2;
    trace("stored");
    try { throw new Error("caught"); } catch (e:Error) {}
    trace("end");
    throw "lost";
}
f(new Holder());
)",
                                    6, [&](int stop) {
                                        if (stop == 0) {
                                            const PeerMessage o = dump(0, "o", 0);
                                            ByteWriter watch = bodyOf({o.word(4 + sizeof "o" + 6)}, {"x"});
                                            watch.writeU16(2);
                                            watch.writeU16(7);
                                            EXPECT_EQ(ask(Command::kWatchLong, watch).word(0), 1u);
                                            ask(Command::kSetOption, bodyOf({}, {"break_on_fault", "ON"}));
                                            ask(Command::kReportCaught, bodyOf({1}));
                                        }
                                        peer.send(Command::kContinue);
                                    });
    EXPECT_EQ(lines, "6 9 10 12 ");
    EXPECT_EQ(trace, "start\nstored\nend\n");
}

// Not only behind it, which may be in another function.
TEST_F(CodeDebuggerTest, StopsAtTheLineThatLogsAnError) {
    const std::string lines = stops(R"(function f():void {
    trace("start");
    try { navigateToURL(new URLRequest("telnet:f")); } catch (e:Error) {}
    trace("end");
}
f();
)",
                                    5, [&](int stop) {
                                        // Unlike the test before, this one does not send
                                        // kReportCaught: the stops are expected for the messages,
                                        // though the script catches the error.
                                        if (stop == 0) {
                                            ask(Command::kSetOption, bodyOf({}, {"console_errors", "on"}));
                                            ask(Command::kSetOption, bodyOf({}, {"break_on_fault", "on"}));
                                        }
                                        peer.send(Command::kContinue);
                                    });
    EXPECT_EQ(lines, "5 6 6 ") << "two messages";
    // The script goes on as usual after both stops.
    EXPECT_EQ(trace, "start\nend\n");
}

TEST_F(CodeDebuggerTest, ListsFunctionsAndRunsCode) {
    stops(R"(class Adder {
    public var base:int;
    public function Adder(b:int) { base = b; }
    public function sum(a:int, b:int):int {
        return base + a + b;
    }
}
function f(o:Adder, type:Class):void {
    trace(o);
}
f(new Adder(1), Adder);
)",
          12, [&](int) {
              const PeerMessage functions = ask(Command::kFunctions, bodyOf({1, 7}));
              EXPECT_EQ(functions.word(4), 1u);
              EXPECT_EQ(functions.word(16), 8u);
              EXPECT_EQ(functions.text(20), "Adder/sum");
              EXPECT_EQ(ask(Command::kFunctions, bodyOf({99, 0})).word(4), 0u);

              // Values are passed as a type and a text, so the ids that the dumps have given are
              // turned into decimal strings.
              const std::string o = std::to_string(dump(0, "o", 0).word(4 + sizeof "o" + 6));
              const std::string type = std::to_string(dump(0, "type", 0).word(4 + sizeof "type" + 6));
              // The order is the object, the method, the number of arguments and then a type and a
              // text for each. base is 1 and the string 3 is converted to the int that sum()
              // wants: 1 + 2 + 3 = 6.
              ByteWriter call = bodyOf({0, 0}, {"object", o.c_str(), "sum"});
              call.writeU32(2);
              for (const char* text : {"number", "2", "string", "3"}) call.writeCString(text);
              EXPECT_EQ(valuesIn(ask(Command::kCall, call), 0), "sum=6 ");
              // The right side is the class Adder in all three. The object o belongs to it under
              // both selectors, while the class is not an Adder itself. The last byte of the
              // answer is the result.
              for (const auto& [selector, left, isAdder] :
                   {std::tuple(0, o, true), std::tuple(0, type, false), std::tuple(1, o, true)}) {
                  ByteWriter is = bodyOf({5});
                  is.writeU8(uint8_t(selector));
                  for (const std::string& text : {std::string("object"), left, std::string("object"), type})
                      is.writeCString(text.c_str());
                  EXPECT_EQ(ask(Command::kOperator, is).body.back(), char(isAdder));
              }
              peer.send(Command::kContinue);
          });
    EXPECT_EQ(trace, "[object Adder]\n");
}

// Every line is stopped at, and nothing else changes.
TEST_F(CodeDebuggerTest, ScriptsDoTheSameUnderADebugger) {
    const std::string script = R"(class Shape {
    protected var sides:int;
    public function Shape(n:int) { sides = n; }
    public function get name():String { return "s" + sides; }
    public function toString():String { return name; }
}
class Square extends Shape { public function Square() { super(4); } }
function fail(n:int):int {
    if (n == 0) throw new RangeError("deep");
    try { return fail(n - 1); } finally { trace("left " + n); }
    return 0;
}
function counter():Function { var n:int = 0; return function():int { return ++n; }; }
var next:Function = counter();
for (var i:int = 0; i < 3; i++) next();
trace([new Square(), new Shape(3)].map(function(s:*, i:int, a:Array):String { return s + "/" + i; }), next());
try { fail(2); } catch (e:RangeError) { trace(e.message); }
with ({inner: 5}) { trace(inner); }
for each (var node:XML in <a><b>1</b><b>2</b></a>.b) trace(node * 1.5);
[3, 1, 2].forEach(function(v:int, i:int, a:Array):void {
    switch (v) { case 1: trace("one"); break; default: trace(v); }
});
)";
    // The first run has no stops and gives the text that the second must repeat.
    player->show(script, "");
    play();
    const std::string alone = trace;
    EXPECT_TRUE(alone.ends_with("3\none\n2\n")) << alone;
    // A new player, so that nothing of the first run is left in the second.
    anew();
    int count = 0;
    stops(script, 18, [&](int) {
        ask(Command::kDumpFrame, bodyOf({0}));
        dump(0, "this", kWithMembers);
        // Each seventh step goes over and the rest go into functions, so both kinds meet calls,
        // errors and closures.
        peer.send(++count % 7 ? Command::kStepInto : Command::kStepOver);
    });
    EXPECT_EQ(trace, alone);
    // Makes sure that the equal text was not reached by hardly stopping at all.
    EXPECT_GT(count, 30);
}

TEST_F(CodeDebuggerTest, ScriptsHearOfCallsOnlyWhileADebuggerIsThere) {
    const std::string script = R"od3(import zindo.trace.*;
class Work {
    public function add(a:int, b:String):String {
        return a + b;
    }
}
var heard:Array = [];
function hear(file:String, line:int, method:String, args:String):void {
    if (method.indexOf("Work") >= 0) heard.push(line + " " + method + "(" + args + ")");
    if (line == 7) throw "nobody hears this";
}
try {
    Trace.setListener({});
} catch (e : ArgumentError) {
    trace(e.errorID);
}
Trace.setListener(hear);
Trace.setLevel(Trace.METHODS_AND_LINES_WITH_ARGS, 5);
trace(new Work().add(3, "x"), Trace.getListener() == hear, Trace.getLevel(Trace.LISTENER));
Trace.setLevel(Trace.OFF, Trace.LISTENER);
new Work().add(4, "y");
trace(heard.join("; "));
Trace.setLevel(Trace.METHODS, Trace.LISTENER);
heard = [];
#frame
new Work().add(5, "z");
trace(heard.length, Trace.getLevel(Trace.LISTENER));
stop();
)od3";
    // The old port is kept and set back before anew(), as the second half needs the debugger
    // again.
    const uint16_t port = std::exchange(debugger::port, 1);  // nobody is there
    player->show(script, "");
    play(2);
    // Without a debugger the listener is not kept and the level stays 0, so even the wrong
    // argument raises no error. The empty line is the join of what was heard.
    EXPECT_EQ(trace, "3x false 0\n\n0 0\n");
    debugger::port = port;

    anew();
    stops(script, 0, [](int) {});
    EXPECT_EQ(trace,
              "1508\n3x true 4\n0 Work(); 5 Work(); 0 Work/add(3,\"x\"); 6 Work/add(); 7 Work/add()\n");
    // The first frame has left the level at METHODS, but the peer goes away before the second. The
    // call there is no longer heard, and the level reads 0 again.
    peer.vanish();
    play();
    EXPECT_TRUE(trace.ends_with("\n0 0\n")) << trace;
}

// The first frame runs f without a debugger. The session begins before the second, whose stops
// must work in the very function that has already run.
TEST_F(CodeDebuggerTest, StopsMethodsThatWereCompiledBeforeItCame) {
    const uint16_t port = std::exchange(debugger::port, 1);  // nobody is there
    player->show(
        "function f(a:int):int {\n    a = a * 2;\n    return "
        "a;\n}\ntrace(f(1));\n#frame\ntrace(f(2));\nstop();\n");
    play();
    EXPECT_EQ(trace, "2\n");
    debugger::port = port;
    std::string lines;
    player->onWait = [&](const std::vector<PeerMessage>& messages) {
        for (const PeerMessage& message : messages) {
            if (message.kind != Notice::kStop) continue;
            lines += std::to_string(message.word(0) >> 16) + " ";
            ask(Command::kSetBreakpoint, bodyOf({0, 5 << 16 | 1}));
            if (message.word(0) >> 16 == 6) {
                EXPECT_EQ(valuesIn(ask(Command::kDumpFrame, bodyOf({0})), 8),
                          "frame=0 $arguments=1 a=4 $scopechain=0 ");
                set(0, "a", "number", "5");
            }
            peer.send(Command::kStepOver);
        }
    };
    player->askedHost = "localhost";
    EXPECT_TRUE(player->debuggerSession->connect(true));
    play(3);
    EXPECT_EQ(lines, "10 5 6 10 11 ");
    EXPECT_EQ(trace, "2\n5\n");
}

TEST_F(CodeDebuggerTest, TheMoviePlaysOnWhateverThePeerDoes) {
    const std::string script = "trace(1);\ntrace(2);\n";
    // The peer goes away while the script waits in its first line. The wait must end by itself,
    // and both traces follow.
    EXPECT_EQ(stops(script, 4, [&](int) { peer.vanish(); }), "4 ");
    EXPECT_FALSE(player->debuggerSession->isAttached());
    EXPECT_EQ(trace, "1\n2\n");

    anew();
    // Here the wait ends without the script going on, so not even the first trace is written.
    stops(script, 4, [&](int) { player->worker.endWait(); });  // the window closes
    EXPECT_EQ(trace, "");
}

TEST_F(CodeDebuggerTest, NoMessageHarmsThePlayer) {
    // A fixed seed gives the same messages in each run, so a failure can be repeated.
    std::mt19937 random(7);
    // Both ends are included, so callers pass the last index of a list and not its size. The 14
    // and 7 below go with the 15 texts and 8 words and must change with them.
    auto upTo = [&random](uint32_t most) { return uint32_t(random() % (most + 1)); };
    const char* const kTexts[] = {"",     "o",  "x",    "a",         "number", "string", "object",     "f",
                                  "this", "12", "null", "uri@12::x", "@",      "::",     "constructor"};
    // The environment can ask for more or fewer rounds than 2000.
    const int rounds = std::getenv("DEBUGGER_ROUNDS") ? std::atoi(std::getenv("DEBUGGER_ROUNDS")) : 2000;
    stops(R"(class Holder { public var x:* = 1; private var y:XML = <a><b/></a>; }
function f(a:int, o:Holder):void {
    trace(a);
}
f(1, new Holder());
)",
          6, [&](int stop) {
              // Starts with 0 so that the draw below and back() always have an element. Ids from
              // answers are added, which lets later messages name objects that exist.
              std::vector<uint32_t> ids = {0};
              for (int i = 0; stop == 0 && i < rounds; ++i) {
                  ByteWriter body;
                  for (uint32_t left = upTo(7); left; --left) {
                      const uint32_t kWords[] = {0,
                                                 1,
                                                 2,
                                                 15,
                                                 ids[upTo(uint32_t(ids.size()) - 1)],
                                                 ids.back() + 4,
                                                 0xFFFFFFFE,
                                                 uint32_t(random())};
                      upTo(1) ? body.writeU32(kWords[upTo(7)]) : body.writeCString(kTexts[upTo(14)]);
                  }
                  // One message in four is cut at a random length, often in the middle of a word
                  // or text.
                  if (!upTo(3)) body.truncate(upTo(uint32_t(body.size())));
                  const auto command = Command(upTo(60));
                  // These let the script go on or end it, while the rounds need it to keep waiting
                  // at this stop.
                  if (command == Command::kExit || command == Command::kContinue ||
                      command == Command::kStepContinue ||
                      (command >= Command::kStepOver && command <= Command::kStepOut))
                      continue;
                  const PeerMessage answer = ask(command, body);
                  // Goes on with a chance of one in ten, so few words are taken from an answer, at
                  // uneven places too. Most are no ids, which serves as well.
                  for (size_t at = 0; at + 4 < answer.body.size() && !upTo(9); at += 1 + upTo(9))
                      ids.push_back(answer.word(at));
              }
              // The random messages may have set breakpoints, so they are cleared before the
              // script runs to its end. Should it stop again, the loop above is skipped.
              ask(Command::kClearBreakpoints, {});
              peer.send(Command::kContinue);
          });
    // It is not enough that the player has survived: the session must still be there after all
    // rounds.
    EXPECT_TRUE(player->debuggerSession->isAttached());
}

}  // namespace
