// Code that would take too long or too much: it ends in an error, or is interpreted.
#include <gtest/gtest.h>

#include <cstdlib>
#include <fstream>

#include "tests/vm2/support/test_machine.h"
#include "vm2/core/domain.h"
#include "vm2/core/pool.h"
#include "vm2/exec/toplevel.h"

namespace ork2 {
namespace {

std::string repeated(int count, const std::string& text) {
    std::string all;
    for (int i = 0; i < count; ++i) all += text;
    return all;
}

// Of one that is called as a value: others may have become part of their callers.
bool isCompiled(TestMachine& machine, const char* function) {
    // The function's script is looked up by its public name, and the traits that declare the
    // script's method serve as those of the global object. The binding's index then picks the
    // method. The name must exist in the machine's domain, as the result is used unchecked.
    OrkCore& core = machine.core();
    const Multiname name(core.publicNamespace, core.internStringUTF8(function));
    const Traits& global = *machine.domainEnv().domain->getNamedScript(name).value->declaringTraits;
    return global.methods()[global.findBinding(name).index()]->is(MethodInfo::kCompiled);
}

// Interrupts the script at the first call of a native: behind every entry, so only a loop can notice.
struct Alarm final : CallObserver {
    // The call of trace inside f sets this off, when f has already been entered. The flag is then
    // pending while the loop runs, and no further call would look at it.
    void entered(CallStackNode& node) override {
        if (node.method()->is(MethodInfo::kNative)) node.env->core->attention = OrkCore::kInterruptDue;
    }
    void leaving(CallStackNode&) override {}
};

TEST(Limits, EveryKindOfLoopCanBeInterrupted) {
    // The loops differ in how they jump back: without a condition, with one, and through a switch.
    // In the switches the first label is the default, so 0 takes the second label and 5, being out
    // of range, takes the first; both lead to top.
    for (const char* loop : {"for (;;) {}", "var i:int = 0; while (i >= 0) i &= 1;", "do {} while (this);",
                             "%label(; top); %lookupswitch(0; out, top); %target(; out);",
                             "%label(; top); %lookupswitch(5; top, out); %target(; out);"}) {
        for (const bool compiled : {false, true}) {
            TestMachine machine({.enabled = compiled});
            Alarm alarm;
            alarm.attach(machine.core());
            const std::string traced =
                machine.run(std::string("function f():void { trace('in');") + loop + "} f()");
            // The "in" proves that the function had started, and the error behind it that the loop
            // was left.
            EXPECT_TRUE(traced.starts_with("in\nuncaught ")) << loop << traced;
            alarm.detach(machine.core());
        }
    }
}

TEST(Limits, AnInterruptWaitsForALibraryThatStarts) {
    for (const bool compiled : {false, true}) {
        TestMachine machine({.enabled = compiled});
        machine.core().attention = OrkCore::kInterruptDue;
        machine.newToplevel();
        // Building the library must neither fail nor use up the interrupt, which is then still due
        // for the next script. That one ends before its trace, so no "in" is expected.
        EXPECT_TRUE(machine.core().attention & OrkCore::kInterruptDue);
        EXPECT_TRUE(machine.run("trace('in'); for (;;) {}").starts_with("uncaught "));
    }
}

TEST(Limits, AMethodOfManyRegistersAndLabelsIsRefusedBeforeItsStatesFillTheMemory) {
    TestMachine machine;
    // There are 400 times 100 bytes, so 40000 labels beside 60000 registers. A state of all
    // registers for each label would need 2.4 billion entries.
    const std::string labels = repeated(400, "%raw(; " + repeated(99, "9, ") + "9);");
    EXPECT_TRUE(machine.run("[Raw(locals=60000)] function f():void {" + labels + "%returnvoid(); } f()")
                    .starts_with("uncaught VerifyError: Error #1107"));
    // The report of the error must stay short as well, below one MiB.
    EXPECT_LT(machine.console.size(), 1u << 20);
}

TEST(Limits, LargeFramesCountForTheStack) {
    for (const bool compiled : {false, true}) {
        TestMachine machine({.enabled = compiled});
        // Each call needs room for 60000 registers, so the endless recursion has to end in the
        // stack error, #1023, both interpreted and compiled.
        EXPECT_TRUE(
            machine.run("[Raw(locals=60000)] function f():void { f(); %returnvoid(); } f()").find("#1023") !=
            std::string::npos);
    }
}

// Their frames have more registers than most instructions can name.
TEST(Limits, TablesMayBeWrittenAsOneLiteral) {
    std::string names;
    for (int i = 0; i < 33000; ++i) names += "k" + std::to_string(i) + ": " + std::to_string(i) + ", ";
    // The sum of 0 to 2999 is 4498500, and the failed read of a property on 0.5 adds its error
    // number 1069, which makes 4499569. The list has 65600 ones and five computed items, thus
    // 65605. These five lie behind all the ones, so their values show whether the registers of the
    // frame survived the large literal.
    const std::string source =
        "function list(n:int, more:* = 0.5):Array { var sum:int = 0; for (var i:int = 0; i < n; i++) sum += "
        "i;"
        "try { more.x.y; } catch (e:Error) { sum += e.errorID; } return [" +
        repeated(65600, "1, ") +
        "sum, sum > 5 ? 'more' : 'less', [more, -sum].length, Math.max(sum, 2.5), function():* { return sum; "
        "}]; }"
        "var table:Array = list(3000), last:Array = table.slice(-5); trace(table.length, last[4](), "
        "last.slice(0, 4));"
        "var object:Object = {" +
        names + "last: {x: [7]}}; trace(object.k32999, object.last.x)";
    for (const bool compiled : {false, true}) {
        TestMachine machine({.enabled = compiled});
        EXPECT_EQ(machine.run(source), "65605 4499569 4499569,more,2,4499569\n32999 7\n");
    }
}

TEST(Limits, WhatTheCompilerHasNoRoomForIsInterpreted) {
    const std::string source =
        "package { public function small(x:*):* { return x + 1; }"
        "public function wide(x:*):* { return [" +
        repeated(9000, "x, ") +
        "x].length; } }"
        "trace([small][0](1), wide(0))";
    TestMachine roomy({.enabled = true});
    // Initializers are compiled too, so that the script's own code takes the same way as the
    // functions it calls.
    roomy.core().compileInitializers = true;
    EXPECT_EQ(roomy.run(source), "2 9001\n");
    EXPECT_TRUE(isCompiled(roomy, "small"));
    // The array of 9001 items is too much for the compiler, yet the result above is right, because
    // the interpreter runs the method.
    EXPECT_FALSE(isCompiled(roomy, "wide"));

    std::ifstream maps("/proc/self/maps");
    // Linux lists the process's memory here, and the machine with compiled code is still alive. No
    // page may be writable and executable at the same time.
    for (std::string line; std::getline(maps, line);) EXPECT_EQ(line.find(" rwx"), std::string::npos) << line;

    // With no room for code at all, the same source must give the same output, even for the small
    // function.
    TestMachine cramped({.enabled = true, .codeLimit = 0});
    cramped.core().compileInitializers = true;
    EXPECT_EQ(cramped.run(source), "2 9001\n");
    EXPECT_FALSE(isCompiled(cramped, "small"));
}

TEST(Limits, SmallMethodsWithinSmallMethodsDoNotAddUpInTheirCaller) {
    // Four levels of 24 calls or assignments would make 24 * 24 * 24 * 24 = 331776 assignments in
    // f if each call were replaced by its body. The limit on code would be a poor match for that,
    // so f compiles only if this growth is stopped.
    TestMachine machine({.enabled = true, .codeLimit = 1 << 20});
    machine.core().compileInitializers = true;
    EXPECT_EQ(
        machine.run("package { public final class Nest { public var n:int;"
                    "public function inner():void {" +
                    repeated(24, "n = 1;") + "} public function middle():void {" + repeated(24, "inner();") +
                    "} public function outer():void {" + repeated(24, "middle();") + "} } }" +
                    "package { public function f(nest:Nest):int {" + repeated(24, "nest.outer();") +
                    "return nest.n; } } trace([f][0](new Nest()))"),
        "1\n");
    EXPECT_TRUE(isCompiled(machine, "f"));
}

struct ReapCounter final : GCWorkHook {
    // The collector names each piece of work as it enters it; only those with this label count.
    void enter(const char* label) override { count += std::string_view(label) == "[reap]"; }
    void leave() override {}
    void tick() override {}
    int count = 0;
};

// While a script makes many objects, and the stack holds so much.
int countReapsBeside(uint32_t bytes) {
    TestMachine machine;
    // The volatile pointer stays on the stack during the script, so the collector finds the block
    // and has to look through it each time.
    void* const volatile held = machine.core().allocRecord(bytes);
    ReapCounter reaps;
    machine.core().gc->workHook = &reaps;
    machine.run("for (var i:int = 0; i < 300000; i++) new Object();");
    // The counter is destroyed before the machine, so the collector must forget it first.
    machine.core().gc->workHook = nullptr;
    return held ? reaps.count : 0;
}

// Each reap looks through all of it: that of a large array takes as long as a collection.
TEST(Limits, ObjectsAreReapedLessOftenWhenThatTakesLong) {
    if (std::getenv("ZINDO_GC")) GTEST_SKIP() << "it reaps when it is told to";
    // Eight MiB are compared with eight bytes for the same 300000 objects, and the large block
    // must at least halve the number of reaps.
    EXPECT_LT(2 * countReapsBeside(8 << 20), countReapsBeside(8));
}

// Each is an address inside some long text.
TEST(Limits, NumbersOnTheStackKeepNoLongTexts) {
    constexpr uint32_t kStep = 1 << 18, kLowMemory = 1u << 31;
    // There are 8192 steps of 256 KiB in the lower 2 GiB, and each gives a number 12 bytes behind
    // its start, followed by a 77. Wherever a long text lies in that range, some number points
    // into it.
    volatile uint32_t numbers[2 * (kLowMemory / kStep)];
    for (uint32_t i = 0; i < std::size(numbers); i += 2) {
        numbers[i] = i / 2 * kStep + 12;
        numbers[i + 1] = 77;
    }
    TestMachine machine;
    // A line has 99 letters, and 200000 of them with 199999 line breaks make 19999999. The text is
    // local to joined, so each of the 60 is garbage on return; keeping them all would take more
    // than a gigabyte.
    EXPECT_EQ(machine.run("var lines:Array = [], line:String = new Array(100).join('x');"
                          "while (lines.length < 200000) lines.push(line);"
                          "function joined():int { var text:String = lines.join('\\n'); return text.length; }"
                          "for (var i:int = 0; i < 60; i++) var length:int = joined();"
                          "trace(length);"),
              "19999999\n");
    EXPECT_EQ(numbers[1], 77u);
}

TEST(Libraries, EveryMethodOfTheCoreLibraryPassesAndCompiles) {
    TestMachine machine({.enabled = true});
    machine.core().compileInitializers = true;
    int compiled = 0;
    for (MethodInfo* method : machine.core().builtinPool->methods) {
        // Native methods, those marked for the interpreter and those without declaring traits are
        // left out, as they cannot be expected to compile here.
        const bool hasCode = !method->is(MethodInfo::kNative) && !method->is(MethodInfo::kInterpretOnly) &&
                             method->declaringTraits;
        if (!hasCode) continue;
        // Methods that already ran while the machine started are compiled; the others are verified
        // now, which compiles them too.
        if (!method->is(MethodInfo::kCompiled)) method->verify(&machine.toplevel());
        EXPECT_TRUE(method->is(MethodInfo::kCompiled)) << method->format()->toUTF8();
        ++compiled;
    }
    // Without this the test would pass if the loop had skipped everything.
    EXPECT_GT(compiled, 100);
}

}  // namespace
}  // namespace ork2
