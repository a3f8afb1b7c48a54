// What the machine shows of its work: listings, profiles, hooks.
#include <gtest/gtest.h>

#include "tests/vm2/support/test_machine.h"
#include "vm2/core/debugger.h"
#include "vm2/exec/dynamic_profiler.h"
#include "vm2/exec/env.h"
#include "vm2/exec/exception.h"

namespace ork2 {
namespace {

// Looks for the parts in the given order. Each search starts where the last part was found, not
// behind it, so neighbouring parts may overlap. A failed ASSERT leaves only this function, and the
// calling test goes on.
void expectParts(const std::string& text, std::initializer_list<const char*> parts) {
    size_t from = 0;
    for (const char* part : parts) {
        from = text.find(part, from);
        ASSERT_NE(from, std::string::npos) << '"' << part << "\" is missing, or too early, in\n" << text;
    }
}

TEST(Listings, ShowTheStateBeforeEachInstruction) {
    TestMachine machine;
    machine.core().verbose = true;
    // The offsets follow from the sizes: the switch at 2 takes eight bytes, so "first" is at 10.
    // Pushing the text takes two and the pop one, which puts "rest" at 13. The nop at 17 is behind
    // the return and is listed with a dash.
    machine.run(R"([Raw] function f(s:String):* {
                     %lookupswitch(-3; rest, first); %target(; first); %pop("text"); %target(; rest);
                     %returnvalue(%getproperty(s; "length")); %nop(); }
                   f("ab"))");
    // The verifier's listing comes first and shows types; the one behind "interp " shows values.
    // -3 selects no case, so the default leads to the length of "ab", which is 2.
    expectParts(machine.console, {"                        stack: int\n"
                                  "                        scope: [global] \n"
                                  "                         locals: Object String? \n"
                                  "  2:lookupswitch default:13 maxcase:0 10\n",
                                  "B0:\n", "  10:pushstring \"text\"\n", "getproperty length\n", "- 17:nop\n",
                                  "interp ", "                        stack: -3\n", "  2:lookupswitch",
                                  "stack: 2\n", "returnvalue\n", "exit "});
}

TEST(Listings, AFailureListsTheMethodUpToIt) {
    TestMachine machine;
    // The first 34 characters end with the colon after the error's number.
    EXPECT_EQ(
        machine.run("[Raw] function f():void { %pushdouble(; 1.5); %getproperty(; 0); %returnvoid(); } f()")
            .substr(0, 34),
        "uncaught VerifyError: Error #1032:");
    // The push takes two bytes, so the faulty instruction is at 2. The verifier lists it before it
    // gives up, and the return behind it is never reached.
    expectParts(machine.console, {"verify ", "  0:pushdouble 1.5\n", "stack: Number\n",
                                  "  2:getproperty invalid multiname index 0\n"});
    EXPECT_EQ(machine.console.find("returnvoid"), std::string::npos);
}

TEST(Listings, TheCompilerShowsItsRecordsAndStatistics) {
    TestMachine machine({.enabled = true});
    machine.core().compileInitializers = machine.core().verbose = true;
    machine.core().startStaticProfile();
    // 6 ^ 3 is 5, and 5 + 5 is 10. The second a ^ b is found to equal the first, and the sum,
    // which starts as one of doubles, becomes one of integers because the function returns int.
    EXPECT_EQ(machine.run("function f(a:int, b:int):int { return %add(a ^ b, a ^ b); } trace(f([6][0], 3))"),
              "10\n");
    expectParts(machine.console, {"\txor   @", "        \tcse   @", "\tfadd  @", "\tadd   @", "\tret   @",
                                  "generate ", "     \tdead   @", "size profile ", "% in compile during ",
                                  " MIR instructions ", " bytes of stack with "});
    // No code may be made for the sum of doubles. The check relies on "generate " being there,
    // which expectParts has just tested: without it the search would start at npos and find
    // nothing.
    EXPECT_EQ(machine.console.find("fadd", machine.console.find("generate ")), std::string::npos);
}

TEST(Profiles, TheDynamicOneListsOpcodesByFallingTimeAndThenForgetsThem) {
    TestMachine machine;
    DynamicProfiler profiler;
    // An opcode's time runs from its mark to the next one. Nop gets 100 + 100, add 600 and mark
    // 200; pop only ends the time of the nop before it.
    for (const auto& [op, time] : {std::pair(Op::kNop, 1000),
                                   {Op::kAdd, 1100},
                                   {Op::kMark, 1700},
                                   {Op::kNop, 1900},
                                   {Op::kPop, 2000}}) {
        profiler.mark(op, time);
    }
    profiler.report(machine.core().console);
    // Five marks over 1000 cycles give 200 on average. Pop is in the count of five but has no row,
    // as no time passed after it. The 200 cycles of kMark make up the 20% of gc. Emptying the
    // console here lets the second report be checked alone.
    EXPECT_EQ(std::exchange(machine.console, {}),
              "total count=5 cycles=1000 avg CPI=200\n"
              "user     80%\ngc       20%\ndecoder   0%\nverifier  0%\n"
              "count       cycles        %count    %time     CPI       opcode\n"
              "-----       --------      -------   -------   ---       ------\n"
              "1           600           20        60        600       add\n"
              "2           200           40        20        100       nop\n"
              "1           200           20        20        200       mark\n");
    profiler.report(machine.core().console);
    // The second report ends with the rule under its headings, so it has no rows.
    EXPECT_TRUE(machine.console.ends_with("------\n"));
}

TEST(Profiles, CountWhatIsLoadedVerifiedAndRun) {
    TestMachine machine({.enabled = true});
    machine.core().printProfiles();
    // Nothing is printed as long as neither profile has been started.
    EXPECT_EQ(machine.console, "");

    machine.core().startStaticProfile();
    machine.core().startDynamicProfile();
    machine.run("function f(x:*):* { for (var i:int = 0; i < 50000; i++) x = x % 0.75; } f(1)");
    machine.core().printProfiles();
    // The double pool takes 9 bytes: one for its count and eight for 0.75. Of the total only the
    // leading digits are compared, so the few instructions outside the 50000 rounds do not matter.
    expectParts(machine.console, {"verified instructions ", "cpool double size 9\n", "bodies size ", "1 B\t",
                                  " %\t modulo\n", "total count=500"});
}

TEST(Profiles, LeaveOutWhatThePlayerDoesBetweenScripts) {
    for (const char* script : {"var a:int = 1;", "throw 1;"}) {
        TestMachine machine;
        machine.core().startDynamicProfile();
        {
            // Must be gone before the check below, hence the inner block. The profiler has to be
            // back at no opcode both after a normal end and after an uncaught throw.
            const PseudoFrame handler(machine.core(), "[enterFrame]");
            machine.run(script);
        }
        EXPECT_EQ(machine.core().dynamicProfiler->current(), Op{}) << script;
    }
}

// Writes what both interfaces report into one string, so that a test can compare the order of
// calls, lines, breaks and exceptions. Calls arrive through attach, the rest through the core's
// debugger pointer.
struct Watcher final : Debugger, CallObserver {
    bool filterException(Exception*, bool willBeCaught) override {
        seen += willBeCaught ? "caught " : "uncaught ";
        return true;
    }
    void debugLine(CallStackNode& node) override { seen += std::to_string(node.line) + ' '; }
    void breakpoint() override { seen += "break "; }
    void entered(CallStackNode&) override { seen += "( "; }
    void leaving(CallStackNode&) override { seen += ") "; }

    std::string seen;
};

TEST(Hooks, AlsoHearOfCodeThatWasPreparedBeforeTheyCame) {
    for (const bool compiled : {false, true}) {
        TestMachine machine({.enabled = compiled});
        // Run once without hooks, so that f is already prepared, in either mode, when the watcher
        // arrives.
        machine.run(R"(package { public function f(x:*):void {
                         %bkptline(; 7); try { throw x; } catch (e:int) { %debugline(; 8); } } }
                       f(1))");
        Watcher watcher;
        machine.core().debugger = &watcher;
        machine.core().passAllExceptionsToDebugger = true;
        watcher.attach(machine.core());
        machine.run("f(1); f('text')");
        // The first bracket is the script's initializer, the second f(1), whose number the catch
        // clause takes. The text does not match int, so the second call ends uncaught, and neither
        // it nor the initializer reports a leave.
        EXPECT_EQ(watcher.seen, "( ( 7 break caught 8 ) ( 7 break uncaught ") << compiled;
        // The watcher is destroyed before the machine, so the machine must let go of it first, by
        // both ways.
        watcher.detach(machine.core());
        machine.core().debugger = nullptr;
    }
}

TEST(Hooks, HearOfSmallMethodsThatCompiledCallersHaveTakenIn) {
    for (const bool compiled : {false, true}) {
        TestMachine machine({.enabled = compiled});
        machine.run(R"(package { public class Small { public function add(n:int):int { return n + 1; } }
                                 public var small:Small = new Small(); }
                       package { public function f(s:Small):int { return s.add(1); } }
                       f(small))");
        Watcher watcher;
        watcher.attach(machine.core());
        machine.run("f(small)");
        // The initializer, f and add, one inside the other. The inner pair has to appear even
        // where the code of add has become part of f.
        EXPECT_EQ(watcher.seen, "( ( ( ) ) ) ") << compiled;
        watcher.detach(machine.core());
    }
}

}  // namespace
}  // namespace ork2
